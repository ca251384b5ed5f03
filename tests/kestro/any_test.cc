/*
 * Checks that kestro::any keeps exactly one live copy of its value for each filled container,
 * counted with a shared_ptr, and that reading it as another type fails with a message.
 */
#include <gtest/gtest.h>
#include <kestro/any.h>

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <utility>

#include "testing.h"

namespace {

// The padding sets the size, so that one test covers both a value stored inside any and one on the
// heap.
template <size_t kWords>
struct Counted {
  std::shared_ptr<int> owner;
  int64_t padding[kWords] = {};
};

}  // namespace

template <typename T>
class AnyOf : public testing::Test {};
using InlineAndHeap = testing::Types<Counted<1>, Counted<4>>;
TYPED_TEST_SUITE(AnyOf, InlineAndHeap);

TYPED_TEST(AnyOf, CopiesMovesAndDestroysOnce) {
  const auto owner = std::make_shared<int>(7);
  kestro::any a = TypeParam{owner};
  EXPECT_EQ(owner.use_count(), 2);
  kestro::any b = a;
  EXPECT_EQ(owner.use_count(), 3);
  kestro::any c = std::move(a);
  EXPECT_TRUE(a.empty());
  EXPECT_EQ(owner.use_count(), 3);
  EXPECT_EQ(*kestro::get<TypeParam>(c).owner, 7);
  b = std::string("another type");
  EXPECT_EQ(owner.use_count(), 2);
  b.swap(c);
  EXPECT_EQ(kestro::get<std::string>(c), "another type");
  // Self-assignment, written so that compilers do not warn, must keep the value.
  b = *&b;
  EXPECT_EQ(*kestro::get<TypeParam>(b).owner, 7);
  b.clear();
  EXPECT_EQ(owner.use_count(), 1);
}

TEST(Any, MovesValuesThatPointIntoThemselves) {
  // The end node of a list may lie within the list object, so moving its bytes alone would leave
  // pointers to the old place.
  kestro::any a = std::list<int>{1, 2, 3};
  const kestro::any b = std::move(a);
  EXPECT_EQ(kestro::get<std::list<int>>(b), (std::list<int>{1, 2, 3}));
}

TEST(Any, RefusesToReadAnotherType) {
  kestro::any value;
  EXPECT_EQ(value.type(), typeid(void));
  EXPECT_ERROR(kestro::get<int>(value), "The any container is empty requested=i\n");
  value = 1;
  EXPECT_EQ(value.type(), typeid(int));
  EXPECT_ERROR(kestro::get<int64_t>(value), "The stored type mismatch stored=i requested=l\n");
}
