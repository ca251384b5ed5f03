/*
 * Checks the exchange of two axes, also with others between them, where an axis left out is 0.
 */
#include "operator/check_operators.h"
#include "operator/infer_shapes.h"
#include "testing.h"

TEST(SwapAxis, ExchangesTwoAxes) {
  CheckOperators({
      {"SwapAxis", "dim2=1", {"(2,3) 1 2 3 4 5 6"}, {"(3,2) 1 4 2 5 3 6"}},
      {"swapaxes", "dim1=2", {"(2,2,2) 0 1 2 3 4 5 6 7"}, {"(2,2,2) 0 4 2 6 1 5 3 7"}},
      {"SwapAxis",
       "dim1=1 dim2=4",
       {"(1,2,1,1,2,2) 0 1 2 3 4 5 6 7"},
       {"(1,2,1,1,2,2) 0 1 4 5 2 3 6 7"}},
      {"SwapAxis", "dim1=1 dim2=3", {"(2,17,3,20)"}, {}},
      {"SwapAxis", "", {"(2,3)"}, Fails("dim1 can not be equal dim2.")},
      {"SwapAxis", "dim1=2", {"(2,3)"}, Fails("an array of shape (2,3) has no axis 2")},
  });
  // Without an input shape there is nothing to check axis 2 against, so inference leaves both
  // shapes unknown.
  EXPECT_EQ(InferShapes("SwapAxis", "dim1=2", {}), (Shapes{{}, {}}));
}
