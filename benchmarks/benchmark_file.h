/*! \file benchmark_file.h
 *  \brief The input of benchmarks that read. */
#pragma once

#include <kestro/io.h>

#include <filesystem>
#include <memory>
#include <string>

/*! \brief A file that is written once and stays in the page cache. */
class BenchmarkFile {
 public:
  template <typename Write>
  BenchmarkFile(const char* name, const Write& write)
      : path_((std::filesystem::temp_directory_path() / name).string()) {
    const std::unique_ptr<kestro::Stream> stream = kestro::Stream::Create(path_, "w");
    write(stream.get());
  }
  ~BenchmarkFile() { std::filesystem::remove(path_); }
  const std::string& path() const { return path_; }

 private:
  std::string path_;
};
