// What data queues, priority queues and message queues have in common: who waits, what is counted, and the table.
#pragma once

#include <atomic>
#include <mutex>

#include "sdk/core/core.h"
#include "sdk/core/module.h"
#include "sdk/core/waiters.h"

namespace yra {

struct QueueStat {
  uint32_t put, putOk, putFail;
  uint32_t get, getOk, getFail;
  uint32_t full;   // times that a putter found no room
  uint32_t empty;  // times that a getter found nothing
};

struct QueueObject : ModuleObject {
  Mutex mutex;  // guards everything below
  uint32_t maxLen = 0;
  uint32_t count = 0;
  Waiters getters;
  Waiters putters;
  QueueStat stat{};
  uint64_t stampMs = 0;  // when the counters were last shown or reset
  std::atomic<uint32_t> statFlag{0};

  bool empty() const { return count == 0; }
  bool full() const { return count >= maxLen; }
  // A queue at which somebody waits must not be deleted.
  bool inUse() {
    std::lock_guard<Mutex> guard(mutex);
    return !getters.none() || !putters.none();
  }
};

using QueueModule = Module<QueueObject>;

// The words in which the tables differ.
struct QueueWords {
  const char *kind;       // in the banners
  const char *plural;     // in the count lines
  const char *setFlagAs;  // function that reports a change of the statistics flag as information; null: a debug line
  int idWidth;
  const char *bannerEnd;
  bool (*countIsOdd)(const char *name, uint32_t count, uint32_t maxLen);  // shown in red
};

// Answers a debug request for one queue, or for all when it is null.
int queueDebug(QueueModule &module, const QueueObject *que, const zqyra_sdk_debug_prm_s *request,
               const QueueWords &words, Where where);

}  // namespace yra
