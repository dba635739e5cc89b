/*
 * Takes a snapshot of environment variables and hands it out through getters. env_init fills the
 * snapshot and may run again; a changed variable shows in the getters only after that, while the
 * read functions go to the environment at each call. The numbers are atomics and the path has a
 * lock, so getters may run on other threads during env_init, though they may then meet new values
 * beside old ones.
 */
#include "platform/novatek/environment.h"

#include <algorithm>
#include <atomic>
#include <climits>
#include <cstdlib>
#include <mutex>

#include "platform/novatek/print.h"
#include "sdk/core/env.h"
#include "sdk/core/sync.h"

namespace {

std::atomic<uint32_t> printLevel, profile, utilisation;
std::atomic<int32_t> perfTime, debug, bandwidthLimit, forceNchwFloat, npuId;

yra::Mutex dumpPathLock;
char dumpPath[PATH_MAX];

}  // namespace

int32_t Environment::read(const char *variable) {
  return static_cast<int32_t>(yra::env::number(variable));
}

int32_t Environment::read_cv_npu_id() {
  return static_cast<int32_t>(yra::env::number("SDK_CV_NPU_ID", -1));
}

uint64_t Environment::read_hex(const char *variable) {
  const std::optional<std::string> value = yra::env::get(variable);
  // Parsing stops at the first character that is no hexadecimal digit; text without any gives 0.
  return value ? strtoull(value->c_str(), nullptr, 16) : 0;
}

int Environment::env_init() {
  const int32_t level = read("SDK_NPU_PRINT_LEVEL");
  // A level of 0 looks like an unset variable, so both give 3.
  printLevel = level ? level : 3;
  profile = read("SDK_NPU_PROFILE_ON") == 1;
  utilisation = read("SDK_PERF_UT_ON") == 1;
  perfTime = read("SDK_PERFTIME_DEBUG_ON");
  debug = read("SDK_CTRL_DEBUG");
  bandwidthLimit = read("SDK_NPU_DDR_BW_LIMIT_LEVEL");
  forceNchwFloat = read("SDK_NPU_FORCE_OUTPUT_NCHW_FLOAT");
  // The -1 of an unset variable, like any negative number, becomes 0.
  npuId = std::max(0, read_cv_npu_id());
  {
    std::lock_guard<yra::Mutex> guard(dumpPathLock);
    yra::env::copy("SDK_NPU_DUMP_PATH", dumpPath, sizeof dumpPath);
  }
  NVT_PLAIN("get cv nup id is %d\n\n", get_cv_npu_id());
  return 0;
}

uint32_t Environment::get_npu_print_level() {
  return printLevel;
}
uint32_t Environment::get_npu_profile_switch() {
  return profile;
}
uint32_t Environment::get_perf_ut_switch() {
  return utilisation;
}
int32_t Environment::get_npu_perftime_switch() {
  return perfTime;
}
int32_t Environment::get_sdk_debug_switch() {
  return debug;
}
int32_t Environment::get_ddr_bw_limit_level() {
  return bandwidthLimit;
}
int32_t Environment::get_force_output_nchw_float() {
  return forceNchwFloat;
}
int32_t Environment::get_cv_npu_id() {
  return npuId;
}

std::string Environment::get_npu_dump_path() {
  std::lock_guard<yra::Mutex> guard(dumpPathLock);
  // The string is built before the guard lets go, so the caller gets a copy of its own.
  return dumpPath;
}
