// The switches of the platform layer. They come from environment variables and are read at every start and stop of the
// platform; until the first one all are 0.
#pragma once

#include <cstdint>
#include <string>

class Environment {
 public:
  static int env_init();

  static uint32_t get_npu_print_level();     // 3 unless SDK_NPU_PRINT_LEVEL says otherwise
  static uint32_t get_npu_profile_switch();  // 1: print what creation, runs and image operations cost
  static uint32_t get_perf_ut_switch();      // 1: read the NPU's utilisation at each run
  static int32_t get_npu_perftime_switch();
  static int32_t get_sdk_debug_switch();
  static int32_t get_ddr_bw_limit_level();
  static int32_t get_force_output_nchw_float();
  static int32_t get_cv_npu_id();
  static std::string get_npu_dump_path();

  // The variable as it is now: unset is 0, "0x..." is hexadecimal.
  static int32_t read(const char *variable);
  static int32_t read_cv_npu_id();                 // -1 when unset
  static uint64_t read_hex(const char *variable);  // with or without "0x"; 0 when unset
};
