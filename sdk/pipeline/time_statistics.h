// An owner of the core's time statistics.
#pragma once

#include <string>

#include "sdk/core/module.h"
#include "sdk/core/utils/utils_timestat.h"
#include "sdk/pipeline/owners.h"

namespace yra::pipeline {

using TimeStatistics = Owner<zqyra_utils_time_s, ZQYRA_SDK_Utils_Time_Delete>;

// Builds the parameters from plain arguments, copies the name into the struct's own array and
// creates the statistics. The raw pointer reaches its owner only past the check for 0, and the
// owner deletes it with ZQYRA_SDK_Utils_Time_Delete.
inline TimeStatistics makeTimeStatistics(const std::string &name, uint32_t cycles, uint32_t samplesPerCycle,
                                         uint32_t printEachCycle) {
  zqyra_utils_time_prm_s prm{cycles, samplesPerCycle, {}, printEachCycle};
  copyName(prm.name, name.c_str());
  zqyra_utils_time_s *made = nullptr;
  need(ZQYRA_SDK_Utils_Time_Create(&made, &prm) == 0);
  return TimeStatistics(made);
}

}  // namespace yra::pipeline
