#include "sdk/core/utils/utils_timestat.h"

#include <algorithm>
#include <cstdio>

#include "sdk/core/heap.h"
#include "sdk/core/module.h"
#include "sdk/core/utils_log.h"

namespace {

constexpr int kExtremes = 5;

struct Cycle {
  uint32_t count = 0;
  uint64_t minimum = UINT64_MAX;
  uint64_t maximum = 0;
  uint64_t sum = 0;

  float average() const { return count ? static_cast<float>(sum) / count : 0; }
};

}  // namespace

struct zqyra_utils_time_s {
  uint32_t cycles;
  uint32_t samplesPerCycle;
  uint32_t printEachCycle;
  char name[128];
  yra::HeapArray<zqyra_utils_time_result_s> results;
  uint32_t index = 0;      // of the running cycle's result
  bool completed = false;  // any cycle
  Cycle running;

  // Of all samples. A sample enters at most one of the lists.
  uint64_t top[kExtremes] = {};
  uint64_t bottom[kExtremes] = {UINT64_MAX, UINT64_MAX, UINT64_MAX, UINT64_MAX, UINT64_MAX};
};

namespace {

void insert(uint64_t (&list)[kExtremes], int at, uint64_t value) {
  std::copy_backward(list + at, list + kExtremes - 1, list + kExtremes);
  list[at] = value;
}

void updateExtremes(zqyra_utils_time_s *time, uint64_t cost) {
  for (int i = 0; i < kExtremes; ++i) {
    if (cost > time->top[i]) return insert(time->top, i, cost);
    if (cost < time->bottom[i]) return insert(time->bottom, i, cost);
  }
}

void printExtremes(const uint64_t (&list)[kExtremes]) {
  for (const uint64_t value : list) printf("[%6lld]  ", static_cast<long long>(value));
  printf("|\n");
}

}  // namespace

int ZQYRA_SDK_Utils_Time_Create(zqyra_utils_time_s **out, const zqyra_utils_time_prm_s *prm) {
  if (!prm) {
    LOG_ERR("zqyra_sdk_utils_Time_Create input param NULL\n");
    return -1;
  }
  if (!out) return FATAL_REPORT(-1);
  yra::HeapPtr<zqyra_utils_time_s> time(yra::heapNew<zqyra_utils_time_s>());
  if (!time) return FATAL_REPORT(-1);
  time->results = yra::heapArray<zqyra_utils_time_result_s>(prm->cycles);
  if (!time->results) return FATAL_REPORT(-1);
  time->cycles = prm->cycles;
  time->samplesPerCycle = prm->samplesPerCycle;
  time->printEachCycle = prm->printEachCycle;
  yra::copyName(time->name, prm->name);
  *out = time.release();
  return 0;
}

int ZQYRA_SDK_Utils_Time_Delete(zqyra_utils_time_s *time) {
  if (!time) {
    LOG_ERR("zqyra_sdk_utils_Time_Delete input param NULL\n");
    return -1;
  }
  yra::heapDelete(time);
  return 0;
}

int ZQYRA_SDK_Utils_Times_Process(zqyra_utils_time_s *time, uint64_t cost) {
  if (!time) {
    LOG_ERR("zqyra_sdk_utils_Times_Process input param NULL\n");
    return -1;
  }
  updateExtremes(time, cost);
  Cycle &running = time->running;
  running.minimum = std::min(running.minimum, cost);
  running.maximum = std::max(running.maximum, cost);
  running.sum += cost;
  if (++running.count < time->samplesPerCycle) return 0;

  time->results[time->index] = {running.minimum, running.maximum, running.average(), {}};
  if (time->printEachCycle) {
    LOG_INFO("%s time cost(us):[cycle/avg/max/min/cur_cost][%5d/%6.2f/%lld/%lld/%lld]\n", time->name, time->index,
             running.average(), static_cast<long long>(running.maximum), static_cast<long long>(running.minimum),
             static_cast<long long>(cost));
  }
  time->index = (time->index + 1) % time->cycles;
  time->completed = true;
  running = {};
  return 0;
}

int ZQYRA_SDK_Utils_Time_GetResult(zqyra_utils_time_s *time, zqyra_utils_time_result_s *out) {
  if (!time || !out) return -1;
  *out = time->results[time->completed ? (time->index + time->cycles - 1) % time->cycles : 0];
  return 0;
}

int ZQYRA_SDK_Utils_Time_Print(zqyra_utils_time_s *time) {
  if (!time) {
    LOG_ERR("zqyra_sdk_utils_Time_Print input param NULL\n");
    return -1;
  }
  const Cycle &running = time->running;
  LOG_TABLE("%s time cost(ms):\n", time->name);
  LOG_TABLE("current cycle: %d, current frameId:%d %d frame per cycle\n", time->index, running.count,
            time->samplesPerCycle);
  LOG_TABLE("|cycle       avg       max       min                        |\n");
  for (uint32_t i = 0; i < time->cycles; ++i) {
    const zqyra_utils_time_result_s &result = time->results[i];
    if (result.maximum == 0) continue;
    LOG_TABLE("|%5d  [%6.2f]  [%6lld]  [%6lld]                        |\n", i, result.average,
              static_cast<long long>(result.maximum), static_cast<long long>(result.minimum));
  }
  LOG_TABLE("|curr     [%6.2f]  [%6lld]  [%6lld]                      |\n", running.average(),
            static_cast<long long>(running.maximum), static_cast<long long>(running.count ? running.minimum : 0));
  LOG_TABLE("|Top-%d    ", kExtremes);
  printExtremes(time->top);
  LOG_TABLE("|Tails-%d  ", kExtremes);
  printExtremes(time->bottom);
  return 0;
}
