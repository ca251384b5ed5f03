/*
 * Turns values into JSON and back, comparing the exact layout of the text and the exact wording of
 * errors. Two helpers put a new writer or reader around a string for each call, so no state passes
 * from one check to the next. Values of type any travel as a pair of registered type name and
 * content. Those names live in one global manager, which the last tests share with the
 * registrations at the top.
 */
#include <gtest/gtest.h>
#include <kestro/any.h>
#include <kestro/json.h>

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <unordered_map>
#include <vector>

#include "kestro/comma_locale.h"
#include "testing.h"

// Both registrations run before the first test and last for the whole process, so the tests below
// can rely on these names.
KESTRO_JSON_ENABLE_ANY("test_list", std::vector<int16_t>);
KESTRO_JSON_ENABLE_ANY("test_map", std::map<std::string, int16_t>);

namespace {

template <typename T>
std::string Written(const T& value) {
  std::ostringstream os;
  kestro::JSONWriter(&os).Write(value);
  return os.str();
}

// Reads one value from the start of the text and does not look at what follows it.
template <typename T>
T Read(const std::string& text) {
  std::istringstream is(text);
  kestro::JSONReader reader(&is);
  T value{};
  reader.Read(&value);
  return value;
}

using Ints = std::vector<int>;
using Map = std::map<std::string, std::string>;

}  // namespace

TEST(JSONWriter, LaysOutLongArraysAndObjectsInLines) {
  // Ten elements still fit on one line and eleven are spread over several. Maps break earlier: one
  // entry stays on the line, two do not.
  const Ints ten(10, 1), eleven(11, 1);
  EXPECT_EQ(Written(Ints()), "[]");
  EXPECT_EQ(Written(ten), "[1, 1, 1, 1, 1, 1, 1, 1, 1, 1]");
  EXPECT_EQ(Written(eleven),
            "[\n  1, \n  1, \n  1, \n  1, \n  1, \n  1, \n  1, \n  1, \n  1, \n  1, \n  1\n]");
  EXPECT_EQ(Written(Map()), "{}");
  EXPECT_EQ(Written(Map{{"a", "x"}}), "{\"a\": \"x\"}");
  EXPECT_EQ(Written(Map{{"a", "x"}, {"b", "y"}}), "{\n  \"a\": \"x\", \n  \"b\": \"y\"\n}");

  std::ostringstream os;
  kestro::JSONWriter writer(&os);
  writer.BeginObject(true);
  writer.WriteObjectKeyValue("nodes", std::vector<Map>(11));
  // This is the largest value of 32 bits, which would come out as -1 if it were written as signed.
  writer.WriteObjectKeyValue("heads", std::vector<std::vector<uint32_t>>{{0, 4294967295}});
  writer.EndObject();
  EXPECT_EQ(os.str().substr(0, 24), "{\n  \"nodes\": [\n    {}, \n");
  // The last 43 characters are exactly the expected text. They show the indent going back from
  // four spaces to two and then to none as the scopes close.
  EXPECT_EQ(os.str().substr(os.str().size() - 43),
            "    {}\n  ], \n  \"heads\": [[0, 4294967295]]\n}");
}

TEST(JSONWriter, RefusesUnbalancedScopes) {
  std::ostringstream os;
  kestro::JSONWriter writer(&os);
  EXPECT_ERROR(writer.EndArray(), "No array or object is open");
}

TEST(JSONReader, ReadsWhatTheWriterWrites) {
  // Besides the escaped characters this holds a bell and two bytes of UTF-8, which must survive
  // the round trip too.
  const Map map = {{"quote \" and \\", "tab\t line\n return\r bell\a \xc3\xa9"}, {"b", ""}};
  EXPECT_EQ(Written(Map{{"\"", "\t\n\r\\"}}), R"({"\"": "\t\n\r\\"})");
  EXPECT_EQ(Read<Map>(Written(map)), map);
  // Reading stops behind the closing bracket, so the rest of the text is no error.
  EXPECT_EQ(Read<Ints>(" [ 1 ,\n-2 ] and more"), (Ints{1, -2}));
  EXPECT_EQ(Read<Ints>("[ ]"), Ints());
  EXPECT_EQ(Read<Map>("{ }"), Map());
  // Of two equal keys the later value stays.
  EXPECT_EQ(Read<Map>(R"({"a": "x", "a": "y"})"), (Map{{"a", "y"}}));
}

TEST(JSONReader, ReadsAndWritesNumbersAlikeInEveryLocale) {
  // String streams take their number format from the global locale. In some locales 12345 would
  // gain a separator, or the comma behind it would be read as part of the number.
  const CommaLocale locale;
  EXPECT_EQ(Written(Ints{12345}), "[12345]");
  EXPECT_EQ(Read<Ints>("[12345, 6]"), (Ints{12345, 6}));
}

TEST(JSONReader, TellsWhatItExpectedAndWhere) {
  const struct {
    // Each read is wrapped in a function so that it throws only inside the check. Lines count from
    // zero and \r\n counts once. The quoted text is what was still unread on the line: for [1.5]
    // the reader has consumed up to the dot, which leaves 5].
    std::function<void()> read;
    const char* error;
  } cases[] = {
      {[] { Read<Map>("[1, 2"); }, "Error at Line 0, around ^`1, 2`, Expect '{' but get '['"},
      {[] { Read<Ints>("\r\n\r\n{}"); }, "Error at Line 2, around ^`}`, Expect '[' but get '{'"},
      {[] { Read<Ints>("[1, 2"); },
       "Error at Line 0, around ^``, JSON array expect ']' or ','. Get 'the end' instead"},
      {[] { Read<Ints>("[1.5]"); },
       "Error at Line 0, around ^`5]`, JSON array expect ']' or ','. Get '.' instead"},
      {[] { Read<Ints>("["); }, "Error at Line 0, around ^``, Expect number"},
      {[] { Read<Ints>("[99999999999]"); }, "Error at Line 0, around ^``, Expect number"},
      {[] { Read<Map>(R"({"a": "b")"); },
       "Error at Line 0, around ^``, JSON object expect '}' or ',' 'the end'"},
      {[] { Read<Map>(R"({"a" "b"})"); },
       "Error at Line 0, around ^`b\"}`, Expect ':' but get '\"'"},
      {[] { Read<std::string>("x"); }, R"(Error at Line 0, around ^``, Expect '"' but get 'x')"},
      {[] { Read<std::string>("\"x\ny\""); },
       "Error at Line 0, around ^`y\"`, Expect '\"' but reach end of line "},
      {[] { Read<std::string>(R"("\u0041")"); },
       "unknown string escape \\u, error at Line 0, around ^`0041\"`"},
  };
  for (const auto& c : cases) EXPECT_ERROR(c.read(), c.error);
}

TEST(JSONObjectReadHelper, ReadsTheDeclaredFields) {
  int a = 0, b = 5;
  std::string c;
  // The helper writes through the addresses it is given, so one declaration serves all the reads
  // below and the variables must outlive it.
  kestro::JSONObjectReadHelper helper;
  helper.DeclareField("a", &a);
  helper.DeclareOptionalField("b", &b);
  helper.DeclareField("c", &c);
  const auto read = [&](const std::string& text) {
    std::istringstream is(text);
    kestro::JSONReader reader(&is);
    helper.ReadAllFields(&reader);
  };
  // The order of keys is free, and the second value of a wins. The optional b is missing and keeps
  // its 5.
  read(R"({"c": "x", "a": 1, "a": 2})");
  EXPECT_EQ(a, 2);
  EXPECT_EQ(b, 5);
  EXPECT_EQ(c, "x");
  EXPECT_ERROR(read(R"({"d": 1})"),
               "JSONReader: Unknown field d, candidates are: \n\"a\"\n\"b\"\n\"c\"\n");
  // Missing fields are looked for after the closing brace, which is why the position points at the
  // rest. Only a is named, although c is missing as well.
  EXPECT_ERROR(read(R"({"b": 1} rest)"),
               "JSONReader: Missing field \"a\"\n"
               " At  Line 0, around ^` rest`");
  EXPECT_ERROR(helper.DeclareField("a", &b), "Adding duplicate field a");
}

TEST(AnyInJSON, TravelsWithTheNameOfItsType) {
  using List = std::vector<int16_t>;
  using Attrs = std::unordered_map<std::string, std::shared_ptr<kestro::any>>;
  const Attrs attrs = {{"x", std::make_shared<kestro::any>(List{1, 2})}};
  const std::string text = R"({"x": ["test_list", [1, 2]]})";
  EXPECT_EQ(Written(attrs), text);
  EXPECT_EQ(kestro::get<List>(*Read<Attrs>(text).at("x")), (List{1, 2}));
  // Inside the pair the map is indented by four spaces, and its closing brace follows the last
  // entry directly, unlike in a map written alone.
  EXPECT_EQ(Written(kestro::any(std::map<std::string, int16_t>{{"a", 1}, {"b", 2}})),
            "[\"test_map\", {\n    \"a\": 1, \n    \"b\": 2}]");

  // This returns a function and reads nothing yet, so the error arises inside the check. The
  // captured pointer stays valid because it leads to a string literal.
  const auto read = [](const char* json) { return [json] { Read<kestro::any>(json); }; };
  const struct {
    std::function<void()> f;
    const char* error;
  } cases[] = {
      {read("[]"), "invalid any json format"},
      {read(R"(["test_list"])"), "invalid any json format"},
      {read(R"(["test_list", [1], 2])"), "invalid any json format"},
      {read(R"(["foo", 1])"), "Typename foo has not been registered via KESTRO_JSON_ENABLE_ANY"},
      {[] { Written(kestro::any()); }, "Type v has not been registered via KESTRO_JSON_ENABLE_ANY"},
  };
  for (const auto& c : cases) EXPECT_ERROR(c.f(), c.error);
}

TEST(AnyInJSON, RefusesTwoNamesOrTypesForOne) {
  auto& manager = kestro::json::AnyJSONManager::Global();
  // Repeating a registration with the same name and type is accepted. A second name for the type
  // or a second type for the name is refused, since a lookup from either side must have one
  // answer.
  manager.EnableType<std::vector<int16_t>>("test_list");
  EXPECT_ERROR(manager.EnableType<std::vector<int16_t>>("other"),
               "Type has already been registered as another typename test_list");
  EXPECT_ERROR(manager.EnableType<std::vector<int8_t>>("test_list"),
               "Type name test_list already registered in registry");
}
