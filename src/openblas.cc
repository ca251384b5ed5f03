// What OpenBLAS needs to serve several threads at once, and to serve them fast. The linker calls
// these functions in place of its own; vexil/CMakeLists.txt asks it to.
#include <kestro/logging.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

namespace {

/*! \brief The workspace of a thread's products. Only what they touch takes memory. */
struct Workspace {
  /*! \brief The size that OpenBLAS takes for granted. */
  static constexpr size_t kSize = size_t{128} << 20;

  void* data = mmap(nullptr, kSize, PROT_READ | PROT_WRITE,
                    MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);

  Workspace() { CHECK(data != MAP_FAILED) << "no memory for matrix products"; }
  ~Workspace() { munmap(data, kSize); }
};

}  // namespace

extern "C" {

// The single-threaded OpenBLAS hands out workspace without a lock: two threads may get the same.
void* __wrap_blas_memory_alloc(int) {
  thread_local Workspace workspace;
  return workspace.data;
}
void __wrap_blas_memory_free(void*) {}

// Processors that are younger than OpenBLAS count as old ones, without AVX-512. Products then take
// twice as long. An environment variable names the right kernels, but the environment belongs to
// the program that loads us: the variable is there only while OpenBLAS reads it.
void __real_gotoblas_dynamic_init();
void __wrap_gotoblas_dynamic_init() {
  __builtin_cpu_init();
  const bool has_avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512vl") &&
                          __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512dq");
  if (!has_avx512 || getenv("OPENBLAS_CORETYPE") != nullptr) return __real_gotoblas_dynamic_init();
  char variable[] = "OPENBLAS_CORETYPE=SkylakeX";
  std::vector<char*> variables = {variable};
  for (char** v = environ; v != nullptr && *v != nullptr; ++v) variables.push_back(*v);
  variables.push_back(nullptr);
  char** const given = environ;
  environ = variables.data();
  __real_gotoblas_dynamic_init();
  environ = given;
}

}  // extern "C"
