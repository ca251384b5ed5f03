// The single-threaded OpenBLAS hands out workspace without a lock, so that two threads may get the
// same. The linker calls these functions in place of its own; vexil/CMakeLists.txt asks it to.
#include <kestro/logging.h>
#include <kestro/thread_local.h>
#include <sys/mman.h>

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

// Not hidden: some linkers take them for functions that the BLAS behind OpenCV calls, too.
#pragma GCC visibility push(default)
extern "C" {

void* __wrap_blas_memory_alloc(int) { return kestro::ThreadLocalStore<Workspace>::Get()->data; }
void __wrap_blas_memory_free(void*) {}
// It would take the kernels away when the library's destructors run, while threads still multiply.
void __wrap_gotoblas_dynamic_quit() {}

}  // extern "C"
#pragma GCC visibility pop
