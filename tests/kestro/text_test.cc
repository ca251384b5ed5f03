/*
 * Checks the edge cases of splitting text and of reading a number from its start.
 */
#include <gtest/gtest.h>
#include <kestro/text.h>

#include <stdexcept>
#include <string>
#include <vector>

TEST(Split, KeepsEmptyItemsExceptTheLast) {
  using Items = std::vector<std::string>;
  EXPECT_EQ(kestro::Split("a,b,,c", ','), (Items{"a", "b", "", "c"}));
  EXPECT_EQ(kestro::Split("a,b,", ','), (Items{"a", "b"}));
  // The empty item before the comma counts, the one after it does not.
  EXPECT_EQ(kestro::Split(",", ','), (Items{""}));
  EXPECT_EQ(kestro::Split("", ','), Items());
}

TEST(ParseFloat, ReadsTheLeadingNumberOrThrows) {
  EXPECT_EQ(kestro::ParseFloat(" 1.5abc"), 1.5F);
  EXPECT_EQ(kestro::ParseDouble("0x10"), 16.0);
  EXPECT_THROW(kestro::ParseFloat(""), std::invalid_argument);
  EXPECT_THROW(kestro::ParseDouble("abc"), std::invalid_argument);
  // 1e39 would fit a double, but not a float. Underflow, as in the next line, is reported the same
  // way.
  EXPECT_THROW(kestro::ParseFloat("1e39"), std::out_of_range);
  EXPECT_THROW(kestro::ParseDouble("1e-400"), std::out_of_range);
}
