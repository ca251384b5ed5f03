/*!
 * \file device.h
 * \brief The refusal of devices that this library does not compute on.
 */
#pragma once

#include <kestro/logging.h>
#include <quorvel/base.h>

namespace quorvel::common {

/*! \brief Fails unless the device is a CPU, with this text if it is a GPU. */
inline void CheckCpu(Context ctx, const char* text) {
  if (ctx.dev_mask() == Context::kCPU) return;
  LOG(FATAL) << (ctx.dev_mask() == Context::kGPU ? text : "Unknown device mask");
}

}  // namespace quorvel::common
