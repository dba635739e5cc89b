// What a zqyra_sdk_debug_prm_s means to the pipeline.
#pragma once

#include <cstdint>

#include "sdk/core/core.h"

namespace yra::pipeline {

// The request's layer.
enum : uint32_t { kLinkManagerLayer = 3, kContainerLayer = 6 };

// Its subModule. With kThreadTracer, ZQYRA_SDK_DEBUG_SET_FLAG switches trace events instead of timing marks.
enum : uint32_t { kThreadTracer = 2, kPipeline = 6, kMetaBufs = 7 };

// A command of base links beside the common ones: the first argument word becomes the link's minSize.
constexpr uint32_t kSetMinSize = 3;

// The first argument word of ZQYRA_SDK_DEBUG_PRINT.
enum Report : uint32_t {
  kTopology = 0,
  kChannels = 1,
  kCommands = 2,
  kToggleTiming = 3,
  kCameras = 5,
  kAlgorithms = 6,      // the request's object is an algorithm's id, or kAllAlgorithms
  kTimingInterval = 7,  // a second word is the interval, in frames
};

constexpr uint32_t kAllAlgorithms = 0xFFFFFFFF;

inline uint32_t valueOf(const zqyra_sdk_debug_prm_s &request) {
  return request.args ? request.args[0] : 0;
}

inline uint32_t algorithmOf(const zqyra_sdk_debug_prm_s &request) {
  return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(request.object));
}

}  // namespace yra::pipeline
