// A log line below the mask, beside the same line formatted by a writer that throws it away.
#include <algorithm>
#include <chrono>
#include <cstdio>

#include "sdk/core/utils_log.h"

namespace {

constexpr int kRounds = 30;
constexpr int kLines = 100'000;

int formatOnly(uint32_t, uint32_t, const char *format, va_list args) {
  char line[256];
  return vsnprintf(line, sizeof line, format, args);
}

// Nanoseconds for one line.
double measure(uint32_t mask) {
  const zqyra_utils_log_ctrl_s ctrl{ZQYRA_LOG_CTRL_MASK, &mask};
  ZQYRA_SDK_Utils_Log2File_init(&ctrl);
  double best = 1e9;
  for (int round = 0; round < kRounds; ++round) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kLines; ++i) LOG_INFO("frame %d of %s took %.2f ms\n", i, "camera", i * 0.01);
    const std::chrono::duration<double, std::nano> took = std::chrono::steady_clock::now() - start;
    best = std::min(best, took.count() / kLines);
  }
  return best;
}

}  // namespace

int main() {
  const zqyra_utils_log_write_fn writer = formatOnly;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  printf("best of %d rounds, one line\n", kRounds);
  printf("formatted       %6.1f ns\n", measure(0xF));
  printf("below the mask  %6.1f ns\n", measure(0x3));
}
