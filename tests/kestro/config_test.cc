/*
 * Parses short configuration texts and prints the result back as one "key : value" line per pair,
 * so that order, quoting and dropped input can be seen in one string.
 */
#include <kestro/config.h>

#include <sstream>
#include <string>

#include "testing.h"

using kestro::Config;

TEST(Config, ReadsAssignments) {
  // A quoted string that breaks off, or a quoted key, ends the parse without an error: pairs
  // before it stay, while c = 2 behind it is lost.
  const struct {
    const char* text;
    const char* printed;
  } cases[] = {
      {"a=1 b = 2", "a : 1\nb : 2\n"},
      {"a\n=\n1\nb=2 # note = 3\nc=4#note", "a : 1\nb : 2\nc : 4\n"},
      {"a", "a : \n"},
      {"a b c", "a : c\n"},
      {"a = b=c", "a : b\n= : \n"},
      {"a = \"x y\" b = x\"y \\\" z\"", "a : \"x y\"\nb : \"xy \\\" z\"\n"},
      {"a = \"\" b = \"x\"y = 1", "a : \"\"\nb : \"x\"\ny : 1\n"},
      {"a = 1 b = \"x\n\" c = 2", "a : 1\n"},
      {"a = 1 b = \"x\\n\" c = 2", "a : 1\n"},
      {"a = 1 \"\" = 2 c = 3", "a : 1\n"},
  };
  for (const auto& c : cases) {
    std::istringstream is(c.text);
    EXPECT_EQ(Config(is).ToProtoString(), c.printed) << c.text;
  }
}

TEST(Config, KeepsTheLastValueOrAll) {
  for (bool all : {false, true}) {
    std::istringstream is("a = 1 b = 2 a = 3");
    Config config(is, all);
    // Without the flag, a = 3 not only replaces a = 1 but also takes the later place, so b comes
    // first.
    EXPECT_EQ(config.ToProtoString(), all ? "a : 1\nb : 2\na : 3\n" : "b : 2\na : 3\n");
    EXPECT_EQ(config.GetParam("a"), "3");
    EXPECT_ERROR(config.GetParam("c"), "key \"c\" not found in configure");
    config.Clear();
    EXPECT_TRUE(config.begin() == config.end());
  }
}
