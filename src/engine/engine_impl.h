/*!
 * \file engine_impl.h
 * \brief The engines there are. Callers own what these functions return.
 */
#pragma once

#include <quorvel/engine.h>

namespace quorvel::engine {

/*! \brief Runs every function at once on the thread that pushes it, for debugging. */
Engine* CreateNaiveEngine();
/*! \brief Runs everything on one set of 16 threads. */
Engine* CreateThreadedEnginePooled();
/*! \brief Runs the work of each device in order, and urgent work beside it. */
Engine* CreateThreadedEnginePerDevice();

/*! \brief The engine that QUORVEL_ENGINE_TYPE names. */
Engine* CreateEngine();

/*! \brief Whether it is the naive engine, which cannot wait for work on another thread. */
bool IsNaive(const Engine& engine);

/*!
 * \brief Gives the calling thread the turn of the naive engine while it lives, or gives it back.
 *
 * Operations take turns, since those of several threads may share a workspace. A callback of a
 * binding gives the turn back, since it may wait for other threads or fork.
 */
class Turn {
 public:
  explicit Turn(bool has) : had_(Set(has)) {}
  ~Turn() { Set(had_); }

 private:
  /*! \brief Returns whether the thread had it before. */
  static bool Set(bool has);

  const bool had_;
};

}  // namespace quorvel::engine
