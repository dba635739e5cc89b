// How often and how long the units of a handle work.
#include <time.h>

#include <algorithm>
#include <cstdio>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "algutils/include/inner/algutils/stopwatch.h"
#include "algutils/src/algutils/operation_vocabulary.h"

// Printed whatever the level: who wants no statistics does not switch them on.
#define LOG_STATISTIC(...) ZQYRA_ALG_Log_Print(ALG_LOG_TAG, "Statistic", __FILE__, __LINE__, __func__, __VA_ARGS__)

namespace {

// Milliseconds with a fraction: 2 s and 500000 ns give 2000.5. This is the wall clock, so setting
// the system time during a call shifts the measured duration.
double get_realtime_ms() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return now.tv_sec * 1000.0 + now.tv_nsec * 1e-6;
}

}  // namespace

// Must run before the work that flush_run_statistic closes, as that subtracts callStartMs_. There
// is one start time per platform, so a second start replaces the first.
void AlgUtilsPlatform::startClock() {
  callStartMs_ = get_realtime_ms();
  if (time_avgnum_ == 1) clock_start(stopwatch_, sizeof stopwatch_);
}

// Books one finished call of an operation on a unit. run_stat_ sets after how many calls the table
// of counts is printed, time_avgnum_ after how many a time is printed; zero switches either off,
// and with both at zero nothing is counted.
void AlgUtilsPlatform::flush_run_statistic(AlgUtilsACCUnit &unit, int opId) {
  if (run_stat_ == 0 && time_avgnum_ == 0) return;
  AlgUtilsACCUnit::CallStatistics &statistics = unit.callStatistics[opId];
  ++statistics.calls;
  // callCounter_ runs over all units and operations together. With run_stat_ 3 each third call
  // prints the table and restarts the counter, while the counts per unit go on growing, so the
  // tables are cumulative.
  if (++callCounter_ == run_stat_) {
    print_run_statistic();
    callCounter_ = 0;
  }
  if (time_avgnum_ == 0) return;

  statistics.elapsedMs += get_realtime_ms() - callStartMs_;
  if (time_avgnum_ == 1) clock_stop(stopwatch_, sizeof stopwatch_);
  // With time_avgnum_ 100, calls 100, 200 and so on of this operation on this unit pass. A
  // negative value becomes a huge divisor through the two casts, so no line is printed here and
  // the time keeps adding up.
  if (statistics.calls % static_cast<uint64_t>(int64_t{time_avgnum_}) != 0) return;
  const char *const name = nameOfOperation(opId);
  if (time_avgnum_ > 1) {
    LOG_STATISTIC("%s on %s: avg = %lf ms(%d times)\n", name, unit.unitName.c_str(),
                  statistics.elapsedMs / time_avgnum_, time_avgnum_);
    // Only the time starts anew; calls goes on, as the remainder above depends on it.
    statistics.elapsedMs = 0;
  } else {
    LOG_STATISTIC("%s on %s cost: %s\n", name, unit.unitName.c_str(), stopwatch_);
  }
}

void AlgUtilsPlatform::print_run_statistic() const {
  LOG_STATISTIC("AlgUtils call statistics for handle %s\n", context_.handle_name.c_str());
  for (const OperationName &operation : s_op_name_to_id) {
    char text[512] = "";
    size_t length = 0;
    uint64_t total = 0;
    for (const auto &unit : units_) {
      const uint64_t calls = unit->callStatistics[operation.opId].calls;
      if (calls == 0) continue;
      total += calls;
      length += snprintf(text + length, sizeof text - length, "%s=%llu, ", unit->unitName.c_str(),
                         static_cast<unsigned long long>(calls));
      // snprintf returns the length it wanted to write, which may exceed the room. Capping at 511
      // keeps the next remaining size at 1 instead of letting it wrap below zero; further units
      // are then cut off, but the text stays terminated.
      length = std::min(length, sizeof text - 1);
    }
    if (total == 0) continue;
    LOG_STATISTIC("    %s called %lld times: %s\n", operation.name, static_cast<long long>(total), text);
  }
}

void AlgUtilsPlatform::print_run_time_average() const {
  for (const OperationName &operation : s_op_name_to_id) {
    for (const auto &unit : units_) {
      const AlgUtilsACCUnit::CallStatistics &statistics = unit->callStatistics[operation.opId];
      const auto calls = static_cast<int32_t>(statistics.calls);
      // Covers the calls not yet averaged. With time_avgnum_ 100 and 250 calls, 200 were printed
      // and their time cleared, so the rest is 50. At 1 or below the time was never cleared, and
      // all calls count.
      const int32_t rest = time_avgnum_ > 1 ? calls % time_avgnum_ : calls;
      if (rest == 0) continue;
      LOG_STATISTIC("%s on %s: avg = %lf ms(%d times)\n", operation.name, unit->unitName.c_str(),
                    statistics.elapsedMs / rest, rest);
    }
  }
}

// Sums the calls over a range of table rows and a choice of units. A null opName leaves the range
// at the whole table, a null unitName leaves only at -1, which takes every unit. Statistics must
// be switched on by run_stat_; timing alone is not enough.
int AlgUtilsPlatform::get_accunit_run_stat(const char *opName, const char *unitName) const {
  if (run_stat_ == 0) {
    ALG_LOG_ERR("Runtime statistic is not enabled for %s\n", context_.handle_name.c_str());
    return -1;
  }
  const OperationName *first = std::begin(s_op_name_to_id);
  const OperationName *last = std::end(s_op_name_to_id);
  if (opName) {
    first = findOperation(opName);
    if (!first) {
      ALG_LOG_ERR("Failed to find operator %s\n", opName);
      return -1;
    }
    last = first + 1;
  }
  const int only = unitName ? positionOfName(unitName) : -1;
  if (unitName && only < 0) {
    ALG_LOG_ERR("Failed to find accunit %s in handle %s\n", unitName, context_.handle_name.c_str());
    return -1;
  }

  uint64_t sum = 0;
  for (; first != last; ++first) {
    for (size_t i = 0; i < units_.size(); ++i) {
      if (only < 0 || i == static_cast<size_t>(only)) sum += units_[i]->callStatistics[first->opId].calls;
    }
  }
  // Capped because the result is an int whose negative value -1 already means failure.
  return static_cast<int>(std::min<uint64_t>(sum, INT32_MAX));
}
