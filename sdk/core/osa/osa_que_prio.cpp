/*
 * Puts one handle in front of two kinds of queue: a plain ring from osa_que.h, or a heap ordered
 * by priority. The mode is chosen once, at creation, and later calls tell the kinds apart by
 * whether plain is null. Both kinds wait without limit, so the time-out parameters have no name
 * and are not used. The heap shares the locking and waiting of yra::QueueObject with the ring and
 * supplies only how a value goes in and out.
 */
#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/priority_heap.h"
#include "sdk/core/osa/queue_object.h"

struct zqyra_osa_que_pri_obj_s : yra::QueueObject {
  yra::HeapArray<yra::HeapEntry<uint64_t>> entries;
};

namespace {

yra::QueueModule module("Module_Que", "ZQYRA_SDK_Osa_QuePriPrintObjName");

int create(zqyra_osa_que_pri_obj_s **out, const zqyra_osa_que_prio_prm_s &prm, yra::Where where) {
  if (!module.requireStarted(where)) return -1;
  yra::HeapPtr<zqyra_osa_que_pri_obj_s> que(yra::heapNew<zqyra_osa_que_pri_obj_s>());
  if (!que || prm.maxLen == 0) return FATAL_REPORT_AT(where, -1);
  // The sum is made in 64 bits, since a maxLen of 0xFFFFFFFF plus 1 would wrap to 0 in 32.
  que->entries = yra::heapArray<yra::HeapEntry<uint64_t>>(uint64_t{prm.maxLen} + 1);
  if (!que->entries) return FATAL_REPORT_AT(where, -1);
  que->describe(prm.name, prm.maxLen, prm.statFlag);
  module.add(que.get());
  *out = que.release();
  return 0;
}

int put(zqyra_osa_que_pri_obj_s &que, uint64_t value, uint32_t priority, yra::Where where) {
  const auto insert = [&] { yra::heapPush(que.entries.get(), que.count, priority, value); };
  // Logs without the mutex, so that getters can make room meanwhile, and locks again because
  // putOne goes on under the lock it passed in.
  const auto foundFull = [&](yra::QueueObject::Lock &lock) {
    lock.unlock();
    LOG_WARN_AT(where, "msgq is full!!!, %s wait until ok! \n", que.name);
    lock.lock();
  };
  return que.putOne(yra::kForever, que.stat, where, insert, foundFull);
}

int get(zqyra_osa_que_pri_obj_s &que, uint64_t *out, yra::Where where) {
  // Writes out only when a value is taken; the plain queue also clears it to 0 beforehand.
  const auto take = [&] { *out = yra::heapPop(que.entries.get(), que.count); };
  return que.takeOne(yra::kForever, que.stat, where, take);
}

}  // namespace

yra::QueueModule &yra::priorityQueues() {
  return module;
}

int ZQYRA_SDK_Osa_QuePriInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_QuePriDeInit(void) {
  return module.stop(YRA_HERE);
}

// Each kind has its own module: mode 0 needs ZQYRA_SDK_Osa_QueInit to have run, any other mode
// ZQYRA_SDK_Osa_QuePriInit.
int ZQYRA_SDK_Osa_QueCreateWithPrio(zqyra_osa_que_prio_s **out, const zqyra_osa_que_prio_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  yra::HeapPtr<zqyra_osa_que_prio_s> que(yra::heapNew<zqyra_osa_que_prio_s>());
  if (!que) return FATAL_REPORT(-1);
  int status = 0;
  if (prm->prioMode != 0) {
    status = create(&que->byPriority, *prm, YRA_HERE);
  } else {
    // The name starts empty and is copied in next, as an array cannot be initialised from another
    // array.
    zqyra_osa_que_prm_s plain{prm->maxLen, {}, prm->statFlag};
    yra::copyName(plain.name, prm->name);
    status = ZQYRA_SDK_Osa_QueCreate(&que->plain, &plain);
  }
  // On failure the HeapPtr frees the record and the caller's out stays as it was.
  if (status == 0) *out = que.release();
  return status;
}

int ZQYRA_SDK_Osa_QuePutWithPrio(zqyra_osa_que_prio_s *que, uint64_t value, uint32_t, uint32_t priority) {
  if (!que) return FATAL_REPORT(-1);
  return que->plain ? ZQYRA_SDK_Osa_QuePut(que->plain, value, yra::kForever)
                    : put(*que->byPriority, value, priority, YRA_HERE);
}

int ZQYRA_SDK_Osa_QueGetWithPrio(zqyra_osa_que_prio_s *que, uint64_t *out, uint32_t) {
  if (!que || !out) return FATAL_REPORT(-1);
  return que->plain ? ZQYRA_SDK_Osa_QueGet(que->plain, out, yra::kForever) : get(*que->byPriority, out, YRA_HERE);
}

int ZQYRA_SDK_Osa_QueDeleteWithPrio(zqyra_osa_que_prio_s *que) {
  if (!que) return FATAL_REPORT(-1);
  if (que->plain) {
    const int status = ZQYRA_SDK_Osa_QueDelete(que->plain);
    // A plain queue that cannot be deleted keeps its record too, so the handle remains valid and
    // the caller can try again later.
    if (status != 0) return status;
  } else {
    if (que->byPriority->inUse()) return FATAL_REPORT(-1);
    // Leaves the module before its memory is freed, so the module keeps no pointer to a dead
    // queue.
    module.remove(que->byPriority);
    yra::heapDelete(que->byPriority);
  }
  yra::heapDelete(que);
  return 0;
}

uint32_t ZQYRA_SDK_Osa_QuePriGetCount(zqyra_osa_que_pri_obj_s *que) {
  return que ? que->countNow() : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePriIsEmpty(zqyra_osa_que_pri_obj_s *que) {
  return que ? que->countNow() == 0 : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePriIsFull(zqyra_osa_que_pri_obj_s *que) {
  return que ? que->countNow() >= que->maxLen : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_QuePriGetMaxLen(zqyra_osa_que_pri_obj_s *que) {
  return que ? que->maxLen : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_QuePriReset(zqyra_osa_que_pri_obj_s *que) {
  if (!que) return FATAL_REPORT(-1);
  que->reset();
  return 0;
}

int ZQYRA_SDK_Osa_QuePriDebug(zqyra_osa_que_pri_obj_s *que, zqyra_sdk_debug_prm_s *request) {
  return yra::queueDebug(module, que, request, yra::kDataQueueWords, YRA_HERE);
}
