/*
 * Measures the throughput of reading records and parsing CSV, beside plain reads of the same
 * record file. Each input is written on first use, before a timed loop starts, and stays until the
 * program ends. An iteration opens its file anew and reads it to the end, so the bytes are the
 * size of the file times the iterations.
 */
#include <benchmark/benchmark.h>
#include <kestro/data.h>
#include <kestro/io.h>
#include <kestro/recordio.h>

#include <cstdio>
#include <filesystem>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "benchmark_file.h"

namespace {

/*! \brief 512 MB in records of the size of a small photograph. */
const std::string& RecordFile() {
  static const BenchmarkFile file("quorvel_benchmark.rec", [](kestro::Stream* stream) {
    kestro::RecordIOWriter writer(stream);
    const std::string record(50000, 'x');
    // Makes 10737 records, just under 512 MB of content; what the format adds to each comes on
    // top.
    for (int i = 0; i < (512 << 20) / 50000; ++i) writer.WriteRecord(record);
  });
  return file.path();
}

/*! \brief 256 MB of rows of 28 numbers. */
const std::string& CSVFile() {
  static const BenchmarkFile file("quorvel_benchmark.csv", [](kestro::Stream* stream) {
    // The fixed seed gives the same text in every run.
    std::mt19937 random(1);
    std::string text;
    char number[32];
    while (text.size() < (16 << 20)) {
      for (int i = 0; i < 28; ++i) {
        // Dividing by 2^32 maps the 32-bit numbers to 0 up to 1, so each takes 8 characters and a
        // row of 28 takes 252 bytes with its separators.
        const int size = std::snprintf(number, sizeof(number), "%.6f", random() / 4294967296.0);
        text.append(number, size);
        text += i == 27 ? '\n' : ',';
      }
    }
    // Repeating one block of 16 MB saves formatting the rest. The block ends with a whole row, so
    // the copies join without a broken line.
    for (int i = 0; i < 16; ++i) stream->Write(text.data(), text.size());
  });
  return file.path();
}

void SetBytes(benchmark::State& state, const std::string& path) {
  state.SetBytesProcessed(state.iterations() * std::filesystem::file_size(path));
}

/*! \brief What the others are measured against. */
void BM_PlainRead(benchmark::State& state) {
  const std::string& path = RecordFile();
  std::vector<char> buffer(1 << 20);
  for (auto _ : state) {
    std::FILE* file = std::fopen(path.c_str(), "rb");
    while (std::fread(buffer.data(), 1, buffer.size(), file) != 0) continue;
    std::fclose(file);
  }
  SetBytes(state, path);
}
BENCHMARK(BM_PlainRead)->UseRealTime();

void BM_RecordIOReader(benchmark::State& state) {
  const std::string& path = RecordFile();
  // Outlives the iterations, so that its memory can be used again for later records.
  std::string record;
  for (auto _ : state) {
    const std::unique_ptr<kestro::Stream> stream = kestro::Stream::Create(path, "r");
    // The reader only borrows the stream, which is declared first and therefore destroyed last.
    kestro::RecordIOReader reader(stream.get());
    while (reader.NextRecord(&record)) continue;
  }
  SetBytes(state, path);
}
BENCHMARK(BM_RecordIOReader)->UseRealTime();

void BM_RecordIOSplit(benchmark::State& state) {
  const std::string& path = RecordFile();
  for (auto _ : state) {
    // Part 0 of 1 is the whole file, as SetBytes assumes.
    const auto split = kestro::InputSplit::Create(path, 0, 1, "recordio");
    for (kestro::InputSplit::Blob record; split->NextRecord(&record);) continue;
  }
  SetBytes(state, path);
}
BENCHMARK(BM_RecordIOSplit)->UseRealTime();

void BM_CSVParser(benchmark::State& state) {
  const std::string& path = CSVFile();
  for (auto _ : state) {
    const auto parser = kestro::Parser<unsigned>::Create(path, 0, 1, "csv");
    while (parser->Next()) benchmark::DoNotOptimize(&parser->Value());
  }
  SetBytes(state, path);
}
BENCHMARK(BM_CSVParser)->UseRealTime();

}  // namespace
