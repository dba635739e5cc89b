#include "sdk/core/osa/osa_msgq.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/priority_heap.h"
#include "sdk/core/osa/queue_object.h"

namespace {

struct QueDeleter {
  void operator()(zqyra_osa_que_obj_s *que) const { ZQYRA_SDK_Osa_QueDelete(que); }
};

}  // namespace

struct zqyra_osa_msgq_obj_s : yra::QueueObject {
  yra::HeapArray<yra::HeapEntry<zqyra_osa_msg_s *>> entries;
  yra::HeapArray<zqyra_osa_msg_s> messages;
  std::unique_ptr<zqyra_osa_que_obj_s, QueDeleter> pool;  // of the addresses of free messages
  // The owner, each message that is out of the pool, each thread that waits for one, and each hold. So a message may
  // still be on its way home when the queue is deleted.
  std::atomic<uint32_t> users{1};
};

namespace {

yra::QueueModule module("Module_MsgQ", "ZQYRA_SDK_Osa_MsgQPrintObjName");

void release(zqyra_osa_msgq_obj_s *que) {
  if (que->users.fetch_sub(1, std::memory_order_acq_rel) == 1) yra::heapDelete(que);
}

// Message queues know two cases only.
uint32_t waitOrNot(uint32_t timeout) {
  return timeout == yra::kNoWait ? yra::kNoWait : yra::kForever;
}

int send(zqyra_osa_msgq_obj_s &que, zqyra_osa_msg_s *msg, uint32_t timeout, uint32_t priority, yra::Where where,
         yra::Waiters::Sleep sleep = &yra::Condition::sleep) {
  bool reportFailure = false;
  const auto insert = [&] { yra::heapPush(que.entries.get(), que.count, priority, msg); };
  const auto foundFull = [&](yra::QueueObject::Lock &lock) {
    if (timeout == yra::kNoWait) {
      reportFailure = (que.stat.putFail + 1) % 5000 == 0;
      return;
    }
    lock.unlock();
    LOG_WARN_AT(where, "msgq is full!!!,cmd:%d to %s wait until ok! \n", msg->cmd, que.name);
    lock.lock();
  };
  const int status = que.putOne(timeout, que.stat, where, insert, foundFull, sleep);
  if (reportFailure) LOG_ERR_AT(where, "%s full, send msg[%d] failed!\n", que.name, msg->cmd);
  return status;
}

int receive(zqyra_osa_msgq_obj_s &que, zqyra_osa_msg_s **out, uint32_t timeout, yra::Where where,
            yra::Waiters::Sleep sleep = &yra::Condition::sleep) {
  const auto take = [&] { *out = yra::heapPop(que.entries.get(), que.count); };
  return que.takeOne(timeout, que.stat, where, take, sleep);
}

// What becomes of a message that is still in a queue when that is deleted: whoever waits for its answer learns that
// there will be none.
void turnAway(zqyra_osa_msg_s *msg) {
  if ((msg->flags & ZQYRA_OSA_MSG_WAIT_ACK) && ZQYRA_SDK_Osa_MsgQSendAck(msg, -1, 0) == 0) return;
  ZQYRA_SDK_Osa_MsgFreePrm(msg);
  ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg);
}

bool anyCountIsOdd(const char *, uint32_t count, uint32_t) {
  return count != 0;
}

}  // namespace

void yra::MsgQRelease::operator()(zqyra_osa_msgq_obj_s *que) const {
  release(que);
}

yra::HeldMsgQ yra::holdMsgQ(zqyra_osa_msgq_obj_s *que) {
  if (que) que->users.fetch_add(1, std::memory_order_relaxed);
  return HeldMsgQ(que);
}

int ZQYRA_SDK_Osa_MsgQInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_MsgQDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_MsgQCreate(zqyra_osa_msgq_obj_s **out, const zqyra_osa_msgq_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  yra::HeapPtr<zqyra_osa_msgq_obj_s> que(yra::heapNew<zqyra_osa_msgq_obj_s>());
  if (!que) return FATAL_REPORT(-1);
  que->entries = yra::heapArray<yra::HeapEntry<zqyra_osa_msg_s *>>(uint64_t{prm->capacity} + 1);
  que->messages = yra::heapArray<zqyra_osa_msg_s>(prm->capacity);
  if (!que->entries || !que->messages) return FATAL_REPORT(-1);

  que->describe(prm->name, prm->capacity, prm->statFlag);
  zqyra_osa_que_prm_s poolPrm{prm->capacity, {}, 1};
  yra::copyName(poolPrm.name, que->name);
  zqyra_osa_que_obj_s *pool = nullptr;
  if (ZQYRA_SDK_Osa_QueCreate(&pool, &poolPrm) != 0) return FATAL_REPORT(-1);
  que->pool.reset(pool);
  for (uint32_t i = 0; i < prm->capacity; ++i) {
    ZQYRA_SDK_Osa_QuePut(pool, reinterpret_cast<uintptr_t>(&que->messages[i]), yra::kNoWait);
  }
  module.add(que.get());
  *out = que.release();
  return 0;
}

int ZQYRA_SDK_Osa_MsgQDelete(zqyra_osa_msgq_obj_s *que) {
  if (!que) return FATAL_REPORT(-1);
  {
    yra::QueueObject::Lock lock(que->mutex);
    const char *const busy = !que->getters.none() ? "condRd" : !que->putters.none() ? "condWr" : nullptr;
    if (busy) {
      lock.unlock();
      LOG_ERR("pthread_cond_destroy %s failed:%d [EBUSY:%d EINVAL:%d]\n", busy, EBUSY, EBUSY, EINVAL);
      return FATAL_REPORT(-1);
    }
    que->closed = true;
  }
  for (zqyra_osa_msg_s *msg = nullptr; receive(*que, &msg, yra::kNoWait, YRA_HERE) == 0;) turnAway(msg);
  module.remove(que);
  release(que);
  return 0;
}

int ZQYRA_SDK_Osa_MsgQAllocMsgHndl(zqyra_osa_msgq_obj_s *que, zqyra_osa_msgq_obj_s *ackQueue, uint32_t cmd, void *prm,
                                   uint32_t flags, zqyra_osa_msg_s **out, uint32_t priority) {
  if (!que) return FATAL_REPORT(-1);
  const uint32_t timeout = flags & ZQYRA_OSA_MSG_WAIT_ACK ? yra::kForever : yra::kNoWait;
  que->users.fetch_add(1, std::memory_order_relaxed);
  uint64_t address = 0;
  if (ZQYRA_SDK_Osa_QueGet(que->pool.get(), &address, timeout) != 0) {
    release(que);
    return timeout == yra::kNoWait || yra::shallEnd() ? -1 : FATAL_REPORT(-1);
  }

  auto *const msg = reinterpret_cast<zqyra_osa_msg_s *>(static_cast<uintptr_t>(address));
  *msg = {que, ackQueue, prm, 0, cmd & 0xFFFF, flags & 0xFFFF};
  const int status = send(*que, msg, timeout, priority, YRA_HERE);
  if (status != 0) {
    ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg);
    return status;
  }
  if (out) *out = msg;
  return 0;
}

int ZQYRA_SDK_Osa_MsgQFreeMsgHndl(zqyra_osa_msg_s *msg) {
  if (!msg || !msg->owner) return FATAL_REPORT(-1);
  // A free message has no owner, so that it can't be released a second time. The pool has room for all.
  zqyra_osa_msgq_obj_s *const owner = std::exchange(msg->owner, nullptr);
  if (ZQYRA_SDK_Osa_QuePut(owner->pool.get(), reinterpret_cast<uintptr_t>(msg), yra::kNoWait) != 0) {
    return FATAL_REPORT(-1);
  }
  release(owner);
  return 0;
}

int ZQYRA_SDK_Osa_MsgQSend(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s *msg, uint32_t timeout, uint32_t priority) {
  if (!que || !msg) return FATAL_REPORT(-1);
  return send(*que, msg, waitOrNot(timeout), priority, YRA_HERE);
}

int ZQYRA_SDK_Osa_MsgQRecv(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out, uint32_t timeout) {
  if (!que || !out) return FATAL_REPORT(-1);
  if (timeout != yra::kNoWait && yra::shallEnd()) return -1;
  return receive(*que, out, waitOrNot(timeout), YRA_HERE);
}

int ZQYRA_SDK_Osa_MsgQRecvAck(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out) {
  if (!que || !out) return FATAL_REPORT(-1);
  return receive(*que, out, yra::kForever, YRA_HERE, &yra::Condition::sleepThroughStop);
}

int ZQYRA_SDK_Osa_MsgQRecvExpected(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out, const uint32_t *cmds,
                                   uint32_t count) {
  if (!que || !out || (!cmds && count > 0)) return FATAL_REPORT(-1);
  yra::QueueObject::Lock lock(que->mutex);
  if (que->count == 0) return -1;
  const uint32_t cmd = que->entries[1].value->cmd;
  if (std::find(cmds, cmds + count, cmd) == cmds + count) return -1;
  *out = yra::heapPop(que->entries.get(), que->count--);
  ++que->stat.get;
  ++que->stat.getOk;
  que->putters.wakeOne();
  return 0;
}

int ZQYRA_SDK_Osa_MsgQPeek(zqyra_osa_msgq_obj_s *que, zqyra_osa_msg_s **out) {
  if (!que || !out) return FATAL_REPORT(-1);
  yra::QueueObject::Lock lock(que->mutex);
  if (que->count == 0) return -1;
  *out = que->entries[1].value;
  return 0;
}

int ZQYRA_SDK_Osa_MsgQSendAck(zqyra_osa_msg_s *msg, int32_t status, uint32_t priority) {
  if (!msg || !msg->ackQueue) return FATAL_REPORT(-1);
  msg->status = status;
  return send(*msg->ackQueue, msg, yra::kForever, priority, YRA_HERE, &yra::Condition::sleepThroughStop);
}

uint32_t ZQYRA_SDK_Osa_MsgQGetCount(zqyra_osa_msgq_obj_s *que) {
  return que ? que->countNow() : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_MsgGetCmd(const zqyra_osa_msg_s *msg) {
  return msg ? msg->cmd : FATAL_REPORT(0);
}

void *ZQYRA_SDK_Osa_MsgGetPrm(const zqyra_osa_msg_s *msg) {
  return msg ? msg->prm : FATAL_REPORT(nullptr);
}

int32_t ZQYRA_SDK_Osa_MsgGetStatus(const zqyra_osa_msg_s *msg) {
  return msg ? msg->status : FATAL_REPORT(-1);
}

uint32_t ZQYRA_SDK_Osa_MsgGetFlags(const zqyra_osa_msg_s *msg) {
  return msg ? msg->flags : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_MsgFreePrm(zqyra_osa_msg_s *msg) {
  if (!msg) return FATAL_REPORT(-1);
  if (!(msg->flags & ZQYRA_OSA_MSG_FREE_PRM) || !msg->prm) return 0;
  void *const prm = std::exchange(msg->prm, nullptr);
  return ZQYRA_SDK_MemFree(prm);
}

int ZQYRA_SDK_Osa_MsgQDebug(zqyra_osa_msgq_obj_s *que, zqyra_sdk_debug_prm_s *request) {
  static constexpr yra::QueueWords words{"msgq", "MsgQ", "ZQYRA_SDK_Osa_MsgQDebugSetEn", 3, "\n", anyCountIsOdd};
  return yra::queueDebug(module, que, request, words, YRA_HERE);
}
