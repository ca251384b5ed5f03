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

}  // namespace quorvel::engine
