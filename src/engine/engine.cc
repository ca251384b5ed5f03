#include <kestro/logging.h>
#include <kestro/process.h>
#include <quorvel/engine.h>

#include <cstdlib>
#include <string>

#include "common/pool.h"
#include "engine/engine_impl.h"
#include "engine/threaded_engine.h"

namespace quorvel {
namespace engine {

void* AllocateFunction(size_t size) { return common::PoolAllocate(size); }
void FreeFunction(void* memory, size_t size) { common::PoolFree(memory, size); }

Engine* CreateEngine() {
  const char* setting = std::getenv("QUORVEL_ENGINE_TYPE");
  const std::string type = setting == nullptr ? "ThreadedEnginePerDevice" : setting;
  Engine* engine = nullptr;
  if (type == "NaiveEngine") engine = CreateNaiveEngine();
  if (type == "ThreadedEngine") engine = CreateThreadedEnginePooled();
  if (type == "ThreadedEnginePerDevice") engine = CreateThreadedEnginePerDevice();
  if (engine == nullptr) LOG(FATAL) << "Cannot find Engine " << type << " (QUORVEL_ENGINE_TYPE)";
  if (setting != nullptr) LOG(INFO) << "Quorvel start using engine: " << type;
  return engine;
}

}  // namespace engine

std::shared_ptr<Engine> Engine::_GetSharedRef() {
  // Never destroyed: other threads compute, and global objects wait for them, while the process
  // exits.
  static const auto* const engine = new std::shared_ptr<Engine>(engine::CreateEngine());
  static const kestro::AfterFork forget_threads([] {
    auto* const threaded = dynamic_cast<engine::ThreadedEngine*>(engine->get());
    if (threaded != nullptr) threaded->ForgetThreads();
  });
  return *engine;
}

Engine* Engine::Get() {
  static Engine* const engine = _GetSharedRef().get();
  return engine;
}

}  // namespace quorvel
