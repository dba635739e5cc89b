/*
 * Keeps 64-bit values in a ring of fixed size that threads fill and empty. The single-value calls
 * go through put or get, which hand a small lambda for the ring to putOne or takeOne of
 * yra::QueueObject, where waiting and the result are settled. Ring and count are shared under the
 * queue's mutex, which the bulk and peek calls lock themselves. ZQYRA_SDK_Osa_QueInit has to run
 * first, since creation asks the module whether it has started.
 */
#include "sdk/core/osa/osa_que.h"

#include <algorithm>

#include "sdk/core/heap.h"
#include "sdk/core/osa/queue_object.h"

// A ring whose oldest value stands at the head.
struct zqyra_osa_que_obj_s : yra::QueueObject {
  uint32_t head = 0;
  yra::HeapArray<uint64_t> slots;

  // Position fromHead, wrapped at the end of the ring: with maxLen 4 and head 3, slot(2) is 5 - 4
  // = index 1. The sum is made in 64 bits, as two 32-bit values could overflow.
  uint64_t &slot(uint32_t fromHead) {
    const uint64_t i = uint64_t{head} + fromHead;
    return slots[i < maxLen ? i : i - maxLen];
  }
};

namespace {

yra::QueueModule module("Module_Que", "ZQYRA_SDK_Osa_QuePrintObjName");

enum class End { Head, Tail };

// Only the usual direction, in at the tail and out at the head, is counted.
inline int put(zqyra_osa_que_obj_s *que, uint64_t value, uint32_t timeout, End end, yra::Where where) {
  if (!que) return FATAL_REPORT_AT(where, -1);
  const auto insert = [&] {
    if (end == End::Tail) {
      // The insert runs before the new value is counted, so count is the first free position
      // behind the tail.
      que->slot(que->count) = value;
    } else {
      // Steps back one slot, from 0 to maxLen - 1; the old values keep their order behind the new
      // one.
      que->head = (que->head == 0 ? que->maxLen : que->head) - 1;
      que->slot(0) = value;
    }
  };
  // Takes the counts of the other direction and is dropped on return.
  yra::QueueStat uncounted{};
  return que->putOne(timeout, end == End::Tail ? que->stat : uncounted, where, insert, [](yra::QueueObject::Lock &) {});
}

inline int get(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout, End end, yra::Where where) {
  if (!que) return FATAL_REPORT_AT(where, -1);
  const auto take = [&] {
    // Here count still includes the value being taken, so the tail is at count - 1. Taking it
    // leaves head alone.
    if (out) *out = que->slot(end == End::Head ? 0 : que->count - 1);
    if (end == End::Head) que->head = que->head + 1 == que->maxLen ? 0 : que->head + 1;
  };
  yra::QueueStat uncounted{};
  return que->takeOne(timeout, end == End::Head ? que->stat : uncounted, where, take);
}

}  // namespace

yra::QueueModule &yra::dataQueues() {
  return module;
}

uint32_t yra::putMany(zqyra_osa_que_obj_s &que, void *const *values, uint32_t count) {
  std::lock_guard<Mutex> guard(que.mutex);
  // Only what fits is stored: with maxLen 8 and 6 values queued, a request for 5 stores 2 and
  // returns 2.
  count = std::min(count, que.maxLen - que.count);
  for (uint32_t i = 0; i < count; ++i) que.slot(que.count + i) = reinterpret_cast<uintptr_t>(values[i]);
  que.count += count;
  que.stat.put += count;
  que.stat.putOk += count;
  // Several values may have come in at once, so one waiting getter would not be enough.
  que.getters.wakeAll();
  return count;
}

uint32_t yra::takeNewest(zqyra_osa_que_obj_s &que, void **values, uint32_t count) {
  std::lock_guard<Mutex> guard(que.mutex);
  count = std::min(count, que.count);
  // Lowering count first makes it the position of the first value to leave: of 5 values, taking 2
  // sets count to 3 and copies positions 3 and 4, the older one first.
  que.count -= count;
  for (uint32_t i = 0; i < count; ++i) values[i] = reinterpret_cast<void *>(que.slot(que.count + i));
  que.stat.get += count;
  que.stat.getOk += count;
  que.putters.wakeAll();
  return count;
}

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
  que->describe(prm->name, prm->maxLen, prm->statFlag);
  // Added only once name, length and slots are set, so the module never lists a half-made queue.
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
  // A null out is refused here, unlike at the tail. It is cleared before the wait, so a get that
  // takes nothing leaves 0.
  if (!out) return FATAL_REPORT(-1);
  *out = 0;
  return get(que, out, timeout, End::Head, YRA_HERE);
}

int ZQYRA_SDK_Osa_QueGetFromTail(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t timeout) {
  return get(que, out, timeout, End::Tail, YRA_HERE);
}

uint32_t ZQYRA_SDK_Osa_QueGetCount(zqyra_osa_que_obj_s *que) {
  return que ? que->countNow() : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePeek(zqyra_osa_que_obj_s *que, uint64_t *out) {
  if (!que) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  if (que->count == 0 || !out) return -1;
  *out = que->slot(0);
  return 0;
}

int ZQYRA_SDK_Osa_QueIsEmpty(zqyra_osa_que_obj_s *que) {
  return que ? que->countNow() == 0 : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QueIsFull(zqyra_osa_que_obj_s *que) {
  // Other threads may change the count at once, so the answer is only a snapshot.
  return que ? que->countNow() >= que->maxLen : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QueReset(zqyra_osa_que_obj_s *que) {
  if (!que) return FATAL_REPORT(-1);
  que->reset();
  return 0;
}

uint32_t ZQYRA_SDK_Osa_QueGetMaxLen(zqyra_osa_que_obj_s *que) {
  return que ? que->maxLen : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePeekAll(zqyra_osa_que_obj_s *que, uint64_t *out, uint32_t *countOut) {
  if (!que || !countOut) return FATAL_REPORT(-1);
  std::lock_guard<yra::Mutex> guard(que->mutex);
  *countOut = que->count;
  // The count is already stored, so a caller may pass a null out to learn it, though the result is
  // then -1.
  if (que->count == 0 || !out) return -1;
  for (uint32_t i = 0; i < que->count; ++i) out[i] = que->slot(i);
  return 0;
}

int ZQYRA_SDK_Osa_QueDebug(zqyra_osa_que_obj_s *que, zqyra_sdk_debug_prm_s *request) {
  return yra::queueDebug(module, que, request, yra::kDataQueueWords, YRA_HERE);
}
