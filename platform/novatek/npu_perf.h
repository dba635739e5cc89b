// How long work takes, and how busy the NPU was.
#pragma once

#include <cstdint>

extern "C" {

// The real-time clock; 0.0 when it cannot be read.
double get_cur_time_us(void);
double get_cur_time_ms(void);

// Around a run: start the NPU's counters, and keep what they tell in the process's table. Both answer 0.
int perf_begin(void);
int perf_end(const char *network, uint32_t batch);
// Hundredths of a percent, of the table's entry behind the one with this index.
uint32_t get_npu_util(uint32_t engine);

}  // extern "C"
