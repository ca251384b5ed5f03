/*
 * Checks the operator registry: attributes with priority levels, lookup by name or alias, and
 * triggers that run for each operator in a group. The registry is shared by the whole process, so
 * the names used here are distinct from test to test and what one test registers remains for the
 * others. Attribute maps are likewise live views into the registry.
 */
#include <gtest/gtest.h>
#include <kestro/logging.h>
#include <zorbel/op.h>

#include <string>
#include <vector>

using zorbel::Op;

namespace {

Op& Register(const char* name) { return kestro::Registry<Op>::Get()->__REGISTER_OR_GET__(name); }

}  // namespace

TEST(Op, KeepsTheAttributeOfTheHighestLevel) {
  Op& op = Register("_test_levels");
  Op& other = Register("_test_levels_other");
  // The map is fetched before any value is set and has to show the later ones through the same
  // reference.
  const auto& map = Op::GetAttr<std::string>("test_level");
  EXPECT_EQ(map.count(&op), 0);
  EXPECT_THROW(op.set_attr<std::string>("test_level", "none", 0), kestro::Error);
  // The default level lies below 11, as the next line replaces the value without an error.
  op.set_attr<std::string>("test_level", "ten");
  EXPECT_EQ(map[&op], "ten");
  op.set_attr<std::string>("test_level", "eleven", 11);
  // A lower level is ignored silently, whereas the same level again is an error because neither
  // value would win.
  op.set_attr<std::string>("test_level", "five", 5);
  EXPECT_THROW(op.set_attr<std::string>("test_level", "again", 11), kestro::Error);
  EXPECT_EQ(map[&op], "eleven");

  EXPECT_EQ(map.count(&other), 0);
  EXPECT_EQ(map.count(nullptr), 0);
  // `get` falls back to a default where the subscript throws.
  EXPECT_EQ(map.get(&other, "default"), "default");
  EXPECT_THROW(map[&other], kestro::Error);
  EXPECT_THROW(map[nullptr], kestro::Error);
  // The type belongs to the attribute name, not to the operator, so even an operator without a
  // value cannot bring another type.
  EXPECT_THROW(other.set_attr<int>("test_level", 1), kestro::Error);
  EXPECT_THROW(Op::GetAttr<int>("test_level"), kestro::Error);
}

TEST(Op, IsFoundByItsNameAndAliases) {
  Op& op = Register("_test_alias");
  op.add_alias("_test_other_name");
  EXPECT_EQ(Op::Get("_test_alias"), &op);
  EXPECT_EQ(Op::Get("_test_other_name"), &op);
  EXPECT_THROW(Op::Get("_test_no_name"), kestro::Error);
}

TEST(Op, MeetsEveryTriggerOfItsGroupOnce) {
  std::vector<std::string> calls;
  const auto trigger = [&](const std::string& name) {
    // `name` is copied since the returned function outlives the argument, while `calls` is only
    // referred to. No operator may join "test_group" once this test has returned.
    return [&calls, name](Op* op) {
      calls.push_back(name + op->name);
      op->set_attr<int>("test_" + name, 1);
    };
  };
  Op::AddGroupTrigger("test_group", trigger("early"));
  Register("_test_member").include("test_group").include("test_group");
  // The member is already in the group, so this trigger runs at once. "early" ran on joining, and
  // the second `include` did not repeat it.
  Op::AddGroupTrigger("test_group", trigger("late"));
  EXPECT_EQ(calls, (std::vector<std::string>{"early_test_member", "late_test_member"}));
  // The group lives on, and what the triggers refer to does not.
  EXPECT_EQ(Op::GetAttr<int>("test_late").count(Op::Get("_test_member")), 1);
}
