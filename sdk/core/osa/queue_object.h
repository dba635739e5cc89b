// What data queues, priority queues and message queues have in common: the waits, the counters and the table.
#pragma once

#include <atomic>
#include <mutex>

#include "sdk/core/core.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/waiters.h"

namespace yra {

struct QueueStat {
  uint32_t put, putOk, putFail;
  uint32_t get, getOk, getFail;
  uint32_t full;   // times that a putter found no room
  uint32_t empty;  // times that a getter found nothing
};

// What the tables show of a queue.
struct QueueFigures : ModuleObject {
  Mutex *guard = nullptr;  // of the four below
  uint64_t stampMs = 0;    // when the counters were last shown or reset
  uint32_t maxLen = 0;
  uint32_t count = 0;
  QueueStat stat{};
  std::atomic<uint32_t> statFlag{0};

  void describe(const char *queueName, uint32_t queueMaxLen, uint32_t queueStatFlag);
};

// A queue without its values: how they are kept is up to the kind of queue.
struct QueueObject : QueueFigures {
  using Lock = std::unique_lock<Mutex>;

  Mutex mutex;          // guards the figures and everything below
  bool closed = false;  // takes nothing more
  Waiters getters;
  Waiters putters;

  QueueObject() { guard = &mutex; }

  // Waits for room, then has insert() put a value behind the `count` that are there. Each time that there is no room,
  // foundFull(lock) is called, which may let go of the lock in between. Answers as plain functions do, and reports in
  // the name of `where`.
  template <class Insert, class FoundFull>
  int putOne(uint32_t timeout, QueueStat &counted, Where where, Insert insert, FoundFull foundFull,
             Waiters::Sleep sleep = &Condition::sleep) {
    LateWake wake;
    Lock lock(mutex);
    ++counted.put;
    const auto noRoom = [&] {
      ++counted.full;
      foundFull(lock);
    };
    int status = putters.await(
        mutex, timeout, [&] { return closed || count < maxLen; }, noRoom, sleep);
    if (closed) status = ECANCELED;
    if (status != 0) {
      ++counted.putFail;
      lock.unlock();
      return waitResult(status, timeout, where);
    }
    insert();
    ++count;
    ++counted.putOk;
    getters.wakeOne(wake);
    return 0;
  }

  // Waits for a value, then has take() remove one of the `count` that are there.
  template <class Take>
  int takeOne(uint32_t timeout, QueueStat &counted, Where where, Take take, Waiters::Sleep sleep = &Condition::sleep) {
    Lock lock(mutex);
    ++counted.get;
    const int status = getters.await(
        mutex, timeout, [&] { return count > 0; }, [&] { ++counted.empty; }, sleep);
    if (status != 0) {
      ++counted.getFail;
      lock.unlock();
      return waitResult(status, timeout, where);
    }
    take();
    --count;
    ++counted.getOk;
    putters.wakeOne();
    return 0;
  }

  uint32_t countNow();
  // Drops all values and lets those in who wait for room.
  void reset();
  // A queue at which somebody waits must not be deleted.
  bool inUse();
};

using QueueModule = Module<QueueFigures>;

// The lists of data queues and of priority queues. Thread pools enter the queues that they keep themselves.
QueueModule &dataQueues();
QueueModule &priorityQueues();

// The words in which the tables differ.
struct QueueWords {
  const char *kind;       // in the banners
  const char *plural;     // in the count lines
  const char *setFlagAs;  // function that reports a change of the statistics flag as information; null: a debug line
  int idWidth;
  const char *bannerEnd;
  bool (*countIsOdd)(const char *name, uint32_t count, uint32_t maxLen);  // shown in red
};

extern const QueueWords kDataQueueWords;  // of data queues and priority queues

// Answers a debug request for one queue, or for all when it is null.
int queueDebug(QueueModule &module, const QueueFigures *que, const zqyra_sdk_debug_prm_s *request,
               const QueueWords &words, Where where);

}  // namespace yra
