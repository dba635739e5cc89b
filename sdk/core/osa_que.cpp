#include "sdk/core/osa_que.h"

#include <algorithm>
#include <cstring>

#include "sdk/core/heap.h"
#include "sdk/core/osa_time.h"
#include "sdk/core/queue_object.h"

// A ring: the next value goes to the tail, the oldest leaves at the head.
struct zqyra_osa_que_obj_s : yra::QueueObject {
  uint32_t head = 0;
  uint32_t tail = 0;
  yra::HeapArray<uint64_t> slots;

  uint32_t after(uint32_t slot) const { return slot + 1 == maxLen ? 0 : slot + 1; }
  uint32_t before(uint32_t slot) const { return slot == 0 ? maxLen - 1 : slot - 1; }
};

namespace {

yra::QueueModule module("Module_Que", "ZQYRA_SDK_Osa_QuePrintObjName");

enum class End { Head, Tail };

// Only the usual direction, in at the tail and out at the head, is counted.
inline int put(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout, End end, yra::Where where) {
  if (!que) return FATAL_REPORT_AT(where, -1);
  std::unique_lock<yra::Mutex> lock(que->mutex);
  yra::QueueStat uncounted{};
  yra::QueueStat &stat = end == End::Tail ? que->stat : uncounted;
  ++stat.put;
  const int status = que->putters.await(
      que->mutex, timeout, [&] { return !que->full(); }, [&] { ++stat.full; });
  if (status != 0) {
    ++stat.putFail;
    lock.unlock();
    return yra::waitResult(status, timeout, where);
  }
  if (end == End::Tail) {
    que->slots[que->tail] = value;
    que->tail = que->after(que->tail);
  } else {
    que->head = que->before(que->head);
    que->slots[que->head] = value;
  }
  ++que->count;
  ++stat.putOk;
  que->getters.wakeOne();
  return 0;
}

inline int get(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout, End end, yra::Where where) {
  if (!que) return FATAL_REPORT_AT(where, -1);
  std::unique_lock<yra::Mutex> lock(que->mutex);
  yra::QueueStat uncounted{};
  yra::QueueStat &stat = end == End::Head ? que->stat : uncounted;
  ++stat.get;
  const int status = que->getters.await(
      que->mutex, timeout, [&] { return !que->empty(); }, [&] { ++stat.empty; });
  if (status != 0) {
    ++stat.getFail;
    lock.unlock();
    return yra::waitResult(status, timeout, where);
  }
  uint32_t slot = que->head;
  if (end == End::Head) {
    que->head = que->after(que->head);
  } else {
    slot = que->tail = que->before(que->tail);
  }
  if (out) *out = que->slots[slot];
  --que->count;
  ++stat.getOk;
  que->putters.wakeOne();
  return 0;
}

// A queue of empty buffers should be full, one of filled buffers empty, and any other one or the other.
bool countIsOdd(const char *name, uint32_t count, uint32_t maxLen) {
  if (strstr(name, "emptyQ")) return count != maxLen;
  if (strstr(name, "fullQ")) return count != 0;
  return count != 0 && count != maxLen;
}

}  // namespace

int ZQYRA_SDK_Osa_QueInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_QueDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_QueCreate(zqyra_osa_que_obj_s **out, const zqyra_osa_que_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  yra::HeapPtr<zqyra_osa_que_obj_s> que(yra::heapNew<zqyra_osa_que_obj_s>());
  if (!que) return FATAL_REPORT(-1);
  que->slots = yra::heapArray<uint64_t>(prm->maxLen);
  if (!que->slots) return FATAL_REPORT(-1);
  yra::copyName(que->name, prm->name);
  que->maxLen = prm->maxLen;
  que->statFlag = prm->statFlag;
  que->stampMs = ZQYRA_SDK_Osa_GetCurMsTime64();
  module.add(que.get());
  *out = que.release();
  return 0;
}

int ZQYRA_SDK_Osa_QueDelete(zqyra_osa_que_obj_s *que) {
  if (!que || que->inUse()) return FATAL_REPORT(-1);
  module.remove(que);
  yra::heapDelete(que);
  return 0;
}

int ZQYRA_SDK_Osa_QuePut(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout) {
  return put(que, value, timeout, End::Tail, YRA_HERE);
}

int ZQYRA_SDK_Osa_QuePutToHead(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout) {
  return put(que, value, timeout, End::Head, YRA_HERE);
}

int ZQYRA_SDK_Osa_QueGet(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout) {
  if (!out) return FATAL_REPORT(-1);
  *out = 0;
  return get(que, out, timeout, End::Head, YRA_HERE);
}

int ZQYRA_SDK_Osa_QueGetFromTail(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout) {
  return get(que, out, timeout, End::Tail, YRA_HERE);
}

uint32_t ZQYRA_SDK_Osa_QueGetCount(zqyra_osa_que_obj_s *que) {
  if (!que) return FATAL_REPORT(0);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  return que->count;
}

int ZQYRA_SDK_Osa_QuePeek(zqyra_osa_que_obj_s *que, uint64_t *out) {
  if (!que) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  if (que->empty() || !out) return -1;
  *out = que->slots[que->head];
  return 0;
}

int ZQYRA_SDK_Osa_QueIsEmpty(zqyra_osa_que_obj_s *que) {
  return ZQYRA_SDK_Osa_QueGetCount(que) == 0;
}

int ZQYRA_SDK_Osa_QueIsFull(zqyra_osa_que_obj_s *que) {
  if (!que) return FATAL_REPORT(0);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  return que->full();
}

int ZQYRA_SDK_Osa_QueReset(zqyra_osa_que_obj_s *que) {
  if (!que) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  que->head = que->tail = que->count = 0;
  que->putters.wakeAll();
  return 0;
}

uint32_t ZQYRA_SDK_Osa_QueGetMaxLen(zqyra_osa_que_obj_s *que) {
  return que ? que->maxLen : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePeekAll(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t *countOut) {
  if (!que || !countOut) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  *countOut = que->count;
  if (que->empty() || !out) return -1;
  const uint32_t toEnd = std::min(que->count, que->maxLen - que->head);
  std::copy_n(&que->slots[que->head], toEnd, out);
  std::copy_n(&que->slots[0], que->count - toEnd, out + toEnd);
  return 0;
}

int ZQYRA_SDK_Osa_QueDebug(zqyra_osa_que_obj_s *que, zqyra_sdk_debug_prm_s *request) {
  static constexpr yra::QueueWords words{"que", "Que", nullptr, 6, "", countIsOdd};
  return yra::queueDebug(module, que, request, words, YRA_HERE);
}
