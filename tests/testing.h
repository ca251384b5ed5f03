/*!
 * \file testing.h
 * \brief What the tests of several folders share.
 */
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <kestro/logging.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

/*! \brief Expects the statement to throw a kestro::Error whose message contains the text. */
#define EXPECT_ERROR(statement, text) \
  EXPECT_THAT([&] { statement; },     \
              ::testing::ThrowsMessage<kestro::Error>(::testing::HasSubstr(text)))

/*! \brief A directory that exists as long as the test. */
class TempDir {
 public:
  TempDir() {
    std::string name = (std::filesystem::temp_directory_path() / "quorvel-XXXXXX").string();
    path_ = mkdtemp(name.data());
  }
  ~TempDir() { std::filesystem::remove_all(path_); }
  TempDir(const TempDir&) = delete;
  TempDir& operator=(const TempDir&) = delete;

  /*! \brief The path of a file in the directory. */
  std::string operator/(const std::string& name) const { return path_ + "/" + name; }
  /*! \brief Makes a file and returns its path. */
  std::string Write(const std::string& name, const std::string& content) const {
    std::ofstream(*this / name, std::ios::binary) << content;
    return *this / name;
  }

 private:
  std::string path_;
};

/*! \brief Sets environment variables as long as it lives. */
class Environment {
 public:
  using Variables = std::map<std::string, std::string>;
  explicit Environment(const Variables& variables) : variables_(variables) {
    for (const auto& [name, value] : variables_) setenv(name.c_str(), value.c_str(), 1);
  }
  Environment(const std::string& name, const std::string& value)
      : Environment(Variables{{name, value}}) {}
  ~Environment() {
    for (const auto& [name, value] : variables_) unsetenv(name.c_str());
  }

 private:
  Variables variables_;
};

/*! \brief Lets no file grow beyond 1 MB as long as it lives, like a disk that is nearly full. */
class FullDisk {
 public:
  FullDisk() : handler_(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &limit_);
    const rlimit full = {1 << 20, limit_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &limit_);
    std::signal(SIGXFSZ, handler_);
  }

 private:
  void (*handler_)(int);
  rlimit limit_;
};

/*! \brief Expects a function to do well in a forked process, which then exits. */
template <typename F>
void ExpectInFork(const F& function) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  // A forked process may find the allocator of the first locked by a thread that it does not have,
  // and the second takes its threads for those of its parent.
  GTEST_SKIP() << "No sanitizer follows a fork";
#endif
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);
    function();
    std::exit(::testing::Test::HasFailure());
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

inline std::string ReadFile(const std::string& path) {
  std::ifstream in(path, std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(in), {});
}
