#include "platform/novatek/npu_perf.h"

#include <sys/time.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "platform/novatek/novatek_api.h"
#include "platform/novatek/print.h"
#include "sdk/core/sync.h"

namespace {

constexpr uint32_t kMode = 1;

nvt_ai_util_s table;
yra::Mutex tableLock;

void printUtilisation(const nvt_ai_util_s &util, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) {
    char name[sizeof util.entries[i].name + 1] = {};
    memcpy(name, util.entries[i].name, sizeof util.entries[i].name);
    NVT_PRINT_IN("perf_end", Info, "%8s: time(us) = %7d, util(%%) = %6.2f\r\n\n", name, util.entries[i].timeUs,
                 util.entries[i].util / 100.0f);
  }
}

}  // namespace

double get_cur_time_us(void) {
  timeval now;
  return gettimeofday(&now, nullptr) == 0 ? now.tv_sec * 1000000.0 + now.tv_usec : 0.0;
}

double get_cur_time_ms(void) {
  return get_cur_time_us() / 1000.0;
}

int perf_begin(void) {
  NVT_CALL(vendor_ai3_dev_perf_begin, kMode);
  return 0;
}

int perf_end(const char *, uint32_t) {
  nvt_ai_util_s util{};
  NVT_CALL(vendor_ai3_dev_perf_end, kMode, &util);
  const uint32_t count = std::min(util.count, NVT_AI_UTIL_ENTRIES);
  if (Environment::get_npu_print_level() >= 5) printUtilisation(util, count);
  if (count == 0) return 0;

  std::lock_guard<yra::Mutex> guard(tableLock);
  table.count = util.count;
  for (uint32_t i = 0; i < count; ++i) {
    table.entries[i] = util.entries[i];
    table.entries[i].name[sizeof table.entries[i].name - 1] = 0;
  }
  return 0;
}

uint32_t get_npu_util(uint32_t engine) {
  std::lock_guard<yra::Mutex> guard(tableLock);
  return engine < NVT_AI_UTIL_ENTRIES - 1 ? table.entries[engine + 1].util : 0;
}
