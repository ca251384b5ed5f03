/*
 * Checks the text and the control flow of the CHECK and LOG macros. MessageOf runs a closure and
 * hands back the text of the kestro::Error it throws, so that a table of failing statements can be
 * compared with their messages. The other tests use a check as the single statement of an if,
 * throw from inside its streamed text, and capture stderr to compare the echo of a fatal message
 * with the exception.
 */
#include <gtest/gtest.h>
#include <kestro/logging.h>

#include <cstdint>
#include <functional>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

// An empty result means that nothing was thrown. Exceptions of other types pass through and fail
// the test.
std::string MessageOf(const std::function<void()>& f) {
  try {
    f();
  } catch (const kestro::Error& e) {
    return e.what();
  }
  return "";
}

}  // namespace

TEST(Check, TellsWhatFailedAndTheValues) {
  const size_t a = 3, b = 4;
  const uint64_t wide = uint64_t{1} << 32;
  const struct {
    std::function<void()> fail;
    const char* text;
  } cases[] = {
      {[&] { CHECK_EQ(a, b); }, ": Check failed: a == b (3 vs. 4) \n\n"},
      {[&] { CHECK_NE(a + 1, b) << "same"; }, ": Check failed: a + 1 != b (4 vs. 4) same\n\n"},
      {[&] { CHECK_EQ(wide, 0U); }, ": Check failed: wide == 0U (4294967296 vs. 0) \n\n"},
      {[&] { CHECK_EQ(65, 'B'); }, ": Check failed: 65 == 'B' (65 vs. B) \n\n"},
      {[&] { CHECK_LT(b, a); }, ": Check failed: b < a (4 vs. 3) \n\n"},
      {[&] { CHECK_LE(b, a); }, ": Check failed: b <= a (4 vs. 3) \n\n"},
      {[&] { CHECK_GT(a, b); }, ": Check failed: a > b (3 vs. 4) \n\n"},
      {[&] { CHECK_GE(a, b); }, ": Check failed: a >= b (3 vs. 4) \n\n"},
      {[&] { CHECK(a > b); }, ": Check failed: a > b \n\n"},
      {[&] { LOG(FATAL) << "no " << a; }, ": no 3\n\n"},
  };
  for (const auto& c : cases) {
    const std::string message = MessageOf(c.fail);
    // The sum is 11 when "[" stands at 0 and the path at 11, so the message must open with a
    // bracketed prefix of eleven characters.
    EXPECT_EQ(message.find("[") + message.find("tests/kestro/logging_test.cc:"), 11U) << message;
    EXPECT_NE(message.find(c.text), std::string::npos) << message;
    EXPECT_NE(message.find("\n\nStack trace returned "), std::string::npos) << message;
    EXPECT_NE(message.find(" entries:\n[bt] (0) "), std::string::npos) << message;
  }
}

TEST(Check, IsOneStatementThatEvaluatesItsOperandsOnce) {
  int calls = 0;
  bool other_branch = false;
  // The braces must stay away: a macro that expands to a bare if would take the else for itself.
  if (calls == 0)
    CHECK_EQ(++calls, 1);
  else
    other_branch = true;
  EXPECT_EQ(calls, 1);
  EXPECT_FALSE(other_branch);
}

TEST(Check, LetsAnErrorInItsTextThrough) {
  const std::vector<int> none;
  EXPECT_THROW(CHECK(none.size() == 1) << none.at(0), std::out_of_range);
}

TEST(Log, WritesOneLineAndEchoesErrors) {
  testing::internal::CaptureStderr();
  LOG(WARNING) << "careful: " << 1;
  const std::string line = testing::internal::GetCapturedStderr();
  EXPECT_EQ(line.substr(line.find(": ")), ": careful: 1\n");

  testing::internal::CaptureStderr();
  const std::string message = MessageOf([] { LOG(FATAL) << "gone"; });
  const std::string echo = testing::internal::GetCapturedStderr();
  // The echo has a prefix of its own that ends in ": ". Behind it comes the whole exception text,
  // which starts with a second bracket.
  EXPECT_EQ(echo.substr(echo.find(": ") + 2), message + "\n");
}
