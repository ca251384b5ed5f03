/*
 * Pins down how parameter structs turn text into typed fields and back, down to the exact error
 * messages. Set gives a single key to AllParam and returns either the field's text or the error,
 * so one table can cover values and another refusals. RequiredParam and TwiceParam serve the cases
 * of missing, unknown and doubly declared keys. The last test reads environment variables, which
 * follow the same parsing rules and share the format of the messages.
 */
#include <gtest/gtest.h>
#include <kestro/parameter.h>

#include <cstdint>
#include <cstdlib>
#include <functional>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "kestro/comma_locale.h"
#include "testing.h"

namespace {

using kestro::parameter::KeyValues;

// Has a field for each supported kind of value. Every field has a default, so Init succeeds with
// just the one key under test.
struct AllParam : kestro::Parameter<AllParam> {
  int i;
  uint32_t u;
  uint64_t size;
  float f;
  double d;
  bool b;
  std::string s;
  kestro::optional<int> oi;
  kestro::optional<float> of;
  int mode;
  kestro::optional<int> dtype;
  int small;
  float positive;

  KESTRO_DECLARE_PARAMETER(AllParam) {
    KESTRO_DECLARE_FIELD(i).set_default(-1).describe("An integer.");
    KESTRO_DECLARE_FIELD(u).set_default(2);
    KESTRO_DECLARE_FIELD(size).set_default(3);
    KESTRO_DECLARE_FIELD(f).set_default(0.5F);
    KESTRO_DECLARE_FIELD(d).set_default(1e-5);
    KESTRO_DECLARE_FIELD(b).set_default(false);
    KESTRO_DECLARE_FIELD(s).set_default("csv");
    KESTRO_DECLARE_FIELD(oi).set_default(kestro::optional<int>());
    KESTRO_DECLARE_FIELD(of).set_default(kestro::optional<float>());
    KESTRO_DECLARE_FIELD(mode).add_enum("max", 0).add_enum("avg", 1).set_default(0);
    KESTRO_DECLARE_FIELD(dtype).add_enum("a", 0).add_enum("b", 1).set_default(
        kestro::optional<int>());
    // The default 0 lies outside the range. Setting some other field still succeeds, so the bounds
    // hold for given texts and not for the default.
    KESTRO_DECLARE_FIELD(small).set_range(1, 10).set_default(0);
    KESTRO_DECLARE_FIELD(positive).set_lower_bound(0).set_default(1);
  }
};

// The fields are declared against the alphabet, which tells the two orders apart: the
// documentation lists b first, while the error for missing keys names a first.
struct RequiredParam : kestro::Parameter<RequiredParam> {
  float b;
  int a;
  KESTRO_DECLARE_PARAMETER(RequiredParam) {
    KESTRO_DECLARE_FIELD(b);
    KESTRO_DECLARE_FIELD(a).describe("The first.");
  }
};

// Compiles in spite of the repeated key. The error comes when __MANAGER__ is called.
struct TwiceParam : kestro::Parameter<TwiceParam> {
  int a;
  KESTRO_DECLARE_PARAMETER(TwiceParam) {
    KESTRO_DECLARE_FIELD(a);
    KESTRO_DECLARE_FIELD(a);
  }
};

// Catches only ParamError, so an empty result means success and any other exception fails the
// test.
std::string ErrorOf(const std::function<void()>& f) {
  try {
    f();
  } catch (const kestro::ParamError& e) {
    return e.what();
  }
  return "";
}

/*! \brief The field's text after it was set to a text, or the error. */
std::string Set(const std::string& key, const std::string& value) {
  AllParam param;
  const std::string error = ErrorOf([&] { param.Init(KeyValues{{key, value}}); });
  // Reading through __DICT__ takes the value from text to field and back to text, so " 3 " comes
  // out as "3".
  return error.empty() ? param.__DICT__().at(key) : error;
}

std::string Malformed(const std::string& key, const std::string& type, const std::string& value) {
  return "Invalid Parameter format for " + key + " expect " + type + " but value='" + value + "'";
}

}  // namespace

TEST(Parameter, ReadsTheTextOfEveryType) {
  // Integers allow blanks on both sides, and an unsigned field wraps "-1" to 4294967295.
  // Floating-point fields stop at the first character that does not fit, so "1e-3x" gives 0.001.
  // Strings keep their blanks, and an optional takes "None" only at the very start. A nan passes
  // the lower bound.
  const struct {
    const char *key, *text, *value;
  } cases[] = {
      {"i", " 3 ", "3"},
      {"i", "+4", "4"},
      {"u", "7", "7"},
      {"u", "-1", "4294967295"},
      {"size", "5000000000", "5000000000"},
      {"f", "1e-3x", "0.001"},
      {"f", " 1000000", "1e+06"},
      {"d", "0x10", "16"},
      {"b", "TRUE", "True"},
      {"b", "0", "False"},
      {"s", " a b ", " a b "},
      {"oi", "None", "None"},
      {"oi", "None  ", "None"},
      {"oi", " 4L", "4"},
      {"of", "2.5 ", "2.5"},
      {"of", "None", "None"},
      {"mode", "avg", "avg"},
      {"dtype", "b", "b"},
      {"dtype", "None", "None"},
      {"small", "10", "10"},
      {"positive", "0", "0"},
      {"positive", "nan", "nan"},
  };
  for (const auto& c : cases) EXPECT_EQ(Set(c.key, c.text), c.value) << c.key << "=" << c.text;
}

TEST(Parameter, RefusesWhatItCannotRead) {
  // Integers refuse trailing characters and values that do not fit, such as 4294967296, which is
  // 2^32. For a float, 1e39 is above the largest value, about 3.4e38, and 1e-40 is below the
  // smallest normal one, about 1.2e-38. The optional float has an empty type name, which the
  // expected message repeats.
  const struct {
    const char *key, *type;
    std::vector<std::string> texts;
  } malformed[] = {
      {"i", "int", {"7.0", "7x", "", " ", "4294967296", "1 2"}},
      {"u", "int (non-negative)", {"4294967296", "x"}},
      {"size", "long (non-negative)", {"18446744073709551616"}},
      {"f", "float", {"abc", "", "1e39", "1e-40"}},
      {"d", "double", {"1e400"}},
      {"b", "boolean", {" true", "yes", ""}},
      {"oi", "int or None", {" None", "none", "Nonesense", "Non", "4LL"}},
      {"of", "", {"x", "5L"}},
  };
  for (const auto& c : malformed) {
    for (const std::string& text : c.texts)
      EXPECT_EQ(Set(c.key, text), Malformed(c.key, c.type, text));
  }
  // An enum field takes its names only. The number 1 is refused although it is the value behind
  // "avg".
  EXPECT_EQ(Set("mode", "1"), "Invalid Input: '1', valid values are: {'avg', 'max'}");
  EXPECT_EQ(Set("dtype", "1"), "Invalid Input: '1', valid values are: {None, 'a', 'b'}");
  EXPECT_EQ(Set("small", "0"), "value 0 for Parameter small exceed bound [1,10]");
  EXPECT_EQ(Set("small", "11"), "value 11 for Parameter small exceed bound [1,10]");
  EXPECT_EQ(Set("positive", "-0.5"),
            "value -0.5 for Parameter positive should be greater equal to 0");
}

TEST(Parameter, DocumentsItsFieldsInTheirOrder) {
  // Fields appear in the order of declaration, but the names within an enum are sorted: "avg"
  // comes before "max" although it was added later.
  std::ostringstream os;
  AllParam::__MANAGER__()->PrintDocString(os);
  EXPECT_EQ(os.str(),
            "i : int, optional, default='-1'\n"
            "    An integer.\n"
            "u : int (non-negative), optional, default=2\n"
            "size : long (non-negative), optional, default=3\n"
            "f : float, optional, default=0.5\n"
            "d : double, optional, default=1e-05\n"
            "b : boolean, optional, default=False\n"
            "s : string, optional, default='csv'\n"
            "oi : int or None, optional, default='None'\n"
            "of : , optional, default=None\n"
            "mode : {'avg', 'max'},optional, default='max'\n"
            "dtype : {None, 'a', 'b'},optional, default='None'\n"
            "small : int, optional, default='0'\n"
            "positive : float, optional, default=1\n");
}

TEST(Parameter, TellsWhichKeyIsUnknownOrMissing) {
  // Starts with the closing quote of the key, so that each case can put its own key in front.
  const std::string unknown =
      "', Possible Arguments:\n----------------\n"
      "b : float, required\na : int, required\n    The first.\n";
  // An unknown key passes when double underscores enclose a name, as in "__lr_mult__". "____"
  // encloses nothing and "__x" lacks the end, so both are refused. A key given twice is no error.
  const struct {
    KeyValues pairs;
    std::string error;
  } cases[] = {
      {{}, "Required parameter a of int is not presented"},
      {{{"a", "1"}}, "Required parameter b of float is not presented"},
      {{{"__lr_mult__", "x"}, {"a", "1"}, {"a", "2"}, {"b", "1"}}, ""},
      {{{"____", "1"}}, "Cannot find argument '____" + unknown},
      {{{"__x", "1"}}, "Cannot find argument '__x" + unknown},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(ErrorOf([&] { RequiredParam().Init(c.pairs); }), c.error);
  }
  RequiredParam param;
  const std::map<std::string, std::string> pairs = {{"a", "2"}, {"b", "1"}, {"c", "3"}};
  param.Init(pairs, kestro::parameter::kIgnoreUnknown);
  EXPECT_EQ(param.a, 2);
  EXPECT_NE(ErrorOf([&] { param.Init(pairs, kestro::parameter::kRejectUnknown); }), "");
  KeyValues others;
  // With a container as second argument, unknown pairs are collected there instead of being
  // refused.
  param.Init(pairs, &others);
  EXPECT_EQ(others, (KeyValues{{"c", "3"}}));
}

TEST(Parameter, RefusesContradictoryDeclarations) {
  EXPECT_ERROR(TwiceParam::__MANAGER__(), "key a has already been registered in TwiceParam\n");
  kestro::parameter::FieldEntry<int> names;
  names.add_enum("a", 0);
  // Names and values must both be unique, since an enum is translated in both directions. The
  // first call repeats a name, the next one a value.
  EXPECT_EQ(ErrorOf([&] { names.add_enum("a", 1); }), "Enum (a: 1 exisit!)\nEnums: (a: 0), ");
  EXPECT_EQ(ErrorOf([&] { names.add_enum("b", 0); }), "Enum (b: 0 exisit!)\nEnums: (a: 0), ");
  // "None" already stands for the empty optional, so it cannot name a value as well.
  EXPECT_THROW(kestro::parameter::FieldEntry<kestro::optional<int>>().add_enum("None", 1),
               kestro::Error);
}

TEST(Parameter, ReadsAndWritesNumbersAlikeInEveryLocale) {
  // Stays alive to the end of the test, so reading, writing and the error text all happen under
  // this locale. They must keep the decimal point and put no separator into 12345.
  const CommaLocale locale;
  EXPECT_EQ(Set("f", "0.05"), "0.05");
  EXPECT_EQ(Set("of", "0.05"), "0.05");
  EXPECT_EQ(Set("i", "12345"), "12345");
  EXPECT_EQ(Set("small", "12345"), "value 12345 for Parameter small exceed bound [1,10]");
}

TEST(GetEnv, ReadsVariablesAsParameters) {
  const char* name = "KESTRO_TEST_VARIABLE";
  unsetenv(name);
  EXPECT_EQ(kestro::GetEnv(name, 5), 5);
  setenv(name, "8 ", 1);
  EXPECT_EQ(kestro::GetEnv(name, 5), 8);
  // As a string the variable keeps its trailing blank, which the integer above ignores.
  EXPECT_EQ(kestro::GetEnv(name, std::string("x")), "8 ");
  setenv(name, "TRUE", 1);
  EXPECT_TRUE(kestro::GetEnv(name, false));
  EXPECT_EQ(ErrorOf([&] { kestro::GetEnv(name, 5); }), Malformed(name, "int", "TRUE"));
  // An empty variable counts as set: it is parsed and refused, and the fallback is not used.
  setenv(name, "", 1);
  EXPECT_EQ(ErrorOf([&] { kestro::GetEnv(name, true); }), Malformed(name, "boolean", ""));
  unsetenv(name);
}
