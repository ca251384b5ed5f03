/*
 * Follows one registry through registration, aliases and lookup. The entry "b" is registered at
 * namespace scope, before main runs, and "a" inside the test, so that the order of registration
 * differs from the alphabet. Both go into the one registry that Get returns.
 */
#include <gtest/gtest.h>
#include <kestro/registry.h>

#include <functional>
#include <string>
#include <vector>

#include "testing.h"

namespace {

struct Entry : kestro::FunctionRegEntryBase<Entry, std::function<int()>> {};
using Registry = kestro::Registry<Entry>;

KESTRO_REGISTER(Entry, "b")
    .describe("An entry.")
    .set_function([] { return 2; })
    .add_argument("data", "ndarray", "The input.");

}  // namespace

TEST(Registry, FindsEntriesByNameAndAlias) {
  Registry* registry = Registry::Get();
  registry->__REGISTER__("a").describe("Another.");
  registry->AddAlias("b", "c");
  // Repeating an alias for the same entry is allowed.
  registry->AddAlias("b", "c");

  EXPECT_EQ(registry->Find("missing"), nullptr);
  const Entry* b = registry->Find("c");
  ASSERT_EQ(b, registry->Find("b"));
  EXPECT_EQ(b->body(), 2);
  EXPECT_EQ(b->arguments.at(0).type_info_str, "ndarray");
  EXPECT_EQ(&registry->__REGISTER_OR_GET__("c"), b);
  // Entries come in the order of registration and without aliases, whereas the names below are
  // sorted and include them.
  EXPECT_EQ(registry->List(), (std::vector<const Entry*>{b, registry->Find("a")}));
  EXPECT_EQ(registry->ListNamesAndAliases(), (std::vector<std::string>{"a", "b", "c"}));

  EXPECT_ERROR(registry->__REGISTER__("c"), "c already registered\n");
  EXPECT_ERROR(registry->AddAlias("b", "a"),
               ") Entry b already registered under different entry\n");
}
