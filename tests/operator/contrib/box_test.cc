#include "operator/contrib/box.h"

#include "testing.h"

TEST(NonMaximumSuppression, RemembersEveryBoxThatStayed) {
  // More boxes than are compared at once, each half over the one before.
  quorvel::op::NonMaximumSuppression<float> suppression(0.3f, 0);
  for (float x = 0; x < 200; ++x) EXPECT_EQ(suppression.Offer({x, 0, x + 2, 1}), int(x) % 2 == 0);
  for (float x = 0; x < 200; x += 2) EXPECT_FALSE(suppression.Offer({x, 0, x + 2, 1})) << x;
}
