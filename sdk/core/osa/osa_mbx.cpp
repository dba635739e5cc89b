#include "sdk/core/osa/osa_mbx.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <vector>

#include "sdk/core/heap.h"
#include "sdk/core/module_debug.h"
#include "sdk/core/osa/waiters.h"

struct zqyra_osa_mbx_obj_s : yra::ModuleObject {
  zqyra_osa_msgq_obj_s *recv = nullptr;
  zqyra_osa_msgq_obj_s *ack = nullptr;
  std::atomic<uint32_t> statFlag{0};

  // Acknowledgements carry no address, so only one thread at a time waits for those of this mailbox.
  yra::Mutex mutex;
  bool awaitsAck = false;
  yra::Waiters nextSenders;

  // A mailbox from which a thread sends and waits must not be deleted.
  bool inUse() {
    std::lock_guard<yra::Mutex> guard(mutex);
    return awaitsAck || !nextSenders.none();
  }
};

namespace {

constexpr uint32_t kMaxReceivers = 9;
constexpr uint32_t kQuietCmd = 4;  // new data: a full mailbox is no error
constexpr uint32_t kPriority = 0;
constexpr uint32_t kWaitedPriority = 2;

yra::Module<zqyra_osa_mbx_obj_s> module("Module_Mbx", "ZQYRA_SDK_Osa_MbxPrintObjName");

// The right to wait for acknowledgements at a mailbox.
class AckTurn {
 public:
  explicit AckTurn(zqyra_osa_mbx_obj_s &mbx) : mbx_(mbx) {
    std::lock_guard<yra::Mutex> guard(mbx_.mutex);
    taken_ = mbx_.nextSenders.await(
                 mbx_.mutex, yra::kForever, [&] { return !mbx_.awaitsAck; }, [] {}) == 0;
    if (taken_) mbx_.awaitsAck = true;
  }
  ~AckTurn() {
    if (!taken_) return;
    std::lock_guard<yra::Mutex> guard(mbx_.mutex);
    mbx_.awaitsAck = false;
    mbx_.nextSenders.wakeOne();
  }
  AckTurn(const AckTurn &) = delete;
  AckTurn &operator=(const AckTurn &) = delete;

  // False when the thread shall end instead.
  bool taken() const { return taken_; }

 private:
  zqyra_osa_mbx_obj_s &mbx_;
  bool taken_ = false;
};

zqyra_osa_msgq_obj_s *makeQueue(const zqyra_osa_mbx_prm_s &prm, const char *name, const char *what) {
  zqyra_osa_msgq_prm_s queue{};
  snprintf(queue.name, sizeof queue.name, "%s_%s", name, what);
  queue.capacity = prm.capacity;
  queue.statFlag = prm.statFlag;
  zqyra_osa_msgq_obj_s *made = nullptr;
  return ZQYRA_SDK_Osa_MsgQCreate(&made, &queue) == 0 ? made : nullptr;
}

// Can be repeated when a queue is still in use.
int deleteQueues(zqyra_osa_mbx_obj_s &mbx) {
  for (zqyra_osa_msgq_obj_s **queue : {&mbx.recv, &mbx.ack}) {
    if (*queue && ZQYRA_SDK_Osa_MsgQDelete(*queue) != 0) return -1;
    std::lock_guard<yra::ModuleBase> guard(module);  // for the table
    *queue = nullptr;
  }
  return 0;
}

void logResult(uint32_t cmd, int status, yra::Where where) {
  LOG_ERR_AT(where, "****************************************cmd %d, result %d\n", cmd, status);
}

int sendAndWait(zqyra_osa_mbx_obj_s &to, zqyra_osa_mbx_obj_s &from, uint32_t cmd, void *prm, uint32_t flags,
                yra::Where where) {
  // The receiver may be deleted at any time from here on, the sender's mailbox once its turn is over.
  char fromName[sizeof from.name], toName[sizeof to.name];
  yra::copyName(fromName, from.name);
  yra::copyName(toName, to.name);
  zqyra_osa_msg_s *msg = nullptr;
  int32_t strayCmd = -1;
  {
    const yra::HeldMsgQ recv = yra::holdMsgQ(to.recv);
    const AckTurn turn(from);
    if (!turn.taken()) return -1;
    const int status = ZQYRA_SDK_Osa_MsgQAllocMsgHndl(recv.get(), from.ack, cmd, prm, flags, &msg, kWaitedPriority);
    if (status != 0) return status;
    // Whatever else comes back, the receiver works with the message and its payload until it has acknowledged it.
    for (zqyra_osa_msg_s *back = nullptr;;) {
      if (ZQYRA_SDK_Osa_MsgQRecvAck(from.ack, &back) != 0) return FATAL_REPORT_AT(where, -1);
      if (back == msg) break;
      strayCmd = static_cast<int32_t>(back->cmd);
      ZQYRA_SDK_Osa_MbxFreeMsg(back);
    }
  }

  int status = msg->status;
  if (status != 0) logResult(cmd, status, where);
  if (strayCmd >= 0) {
    LOG_ERR_AT(where, "acknowledgement out of order: expected %d, received %d\n", msg->cmd, strayCmd);
    status = FATAL_REPORT_AT(where, -1);
  }
  if (status != 0) LOG_ERR_AT(where, "Send From %s To %s\n", fromName, toName);
  ZQYRA_SDK_Osa_MbxFreeMsg(msg);
  return status;
}

// Each mailbox that can take the command gets it, whatever becomes of the others.
int broadcast(zqyra_osa_mbx_obj_s **list, zqyra_osa_mbx_obj_s *from, uint16_t cmd, void *prm, uint32_t flags) {
  int result = 0;
  for (; *list; ++list) {
    const int status =
        ZQYRA_SDK_Osa_MsgQAllocMsgHndl((*list)->recv, from ? from->ack : nullptr, cmd, prm, flags, nullptr, kPriority);
    if (status != 0) result = status;
  }
  return result;
}

int broadcastAndWait(zqyra_osa_mbx_obj_s **list, uint32_t count, zqyra_osa_mbx_obj_s &from, uint16_t cmd, void *prm,
                     uint32_t flags, yra::Where where) {
  std::array<yra::HeldMsgQ, kMaxReceivers> receivers;
  std::transform(list, list + count, receivers.begin(), [](auto *to) { return yra::holdMsgQ(to->recv); });
  const AckTurn turn(from);
  if (!turn.taken()) return -1;
  std::array<zqyra_osa_msg_s *, kMaxReceivers> sent{};
  uint32_t pending = 0;
  int failure = 0;
  for (uint32_t i = 0; i < count; ++i) {
    const int status =
        ZQYRA_SDK_Osa_MsgQAllocMsgHndl(receivers[i].get(), from.ack, cmd, prm, flags, &sent[pending], kPriority);
    if (status != 0) {
      failure = status;
    } else {
      ++pending;
    }
  }

  int result = 0;
  while (pending > 0) {
    zqyra_osa_msg_s *back = nullptr;
    if (ZQYRA_SDK_Osa_MsgQRecvAck(from.ack, &back) != 0) return FATAL_REPORT_AT(where, -1);
    const auto mine = std::find(sent.begin(), sent.end(), back);
    if (mine == sent.end()) {
      ZQYRA_SDK_Osa_MbxFreeMsg(back);
      continue;
    }
    *mine = nullptr;
    --pending;
    if (result == 0) result = back->status;
    ZQYRA_SDK_Osa_MsgQFreeMsgHndl(back);
  }
  if (failure != 0) return failure;
  if ((flags & ZQYRA_OSA_MSG_FREE_PRM) && prm) ZQYRA_SDK_MemFree(prm);
  return result;
}

using Queues = std::array<zqyra_osa_msgq_obj_s *, 2>;

std::vector<Queues> queuesOf(const zqyra_osa_mbx_obj_s *mbx) {
  std::vector<Queues> queues;
  module.each(mbx, [&](zqyra_osa_mbx_obj_s &m) { queues.push_back({m.recv, m.ack}); });
  return queues;
}

void logCount(yra::Where where) {
  LOG_INFO_AT(where, "Total Mbx cnt:%d\n", module.count());
}

void setFlag(const zqyra_osa_mbx_obj_s *mbx, const zqyra_sdk_debug_prm_s &request) {
  logCount({"ZQYRA_SDK_Osa_MbxDebugSetEn", __LINE__});
  yra::setStatFlag(module, mbx, request);
}

// Mailboxes count nothing themselves; their queues do.
void reset(const zqyra_osa_mbx_obj_s *mbx) {
  logCount({"ZQYRA_SDK_Osa_MbxDebugReset", __LINE__});
  const yra::Where asObject{"ZQYRA_SDK_Osa_MbxDebugResetObj", __LINE__};
  for (size_t left = queuesOf(mbx).size(); left > 0; --left) LOG_INFO_AT(asObject, "Do Nothing\n");
}

void print(const zqyra_osa_mbx_obj_s *mbx, zqyra_sdk_debug_prm_s *request) {
  LOG_TABLE("Total Mbx cnt:%d\n", module.count());
  LOG_TABLE("                |en|post  |pend  |pendOK|pendOk |pendOk|pendF |pendF |pendF |\n");
  LOG_TABLE("                |  |      |pend  |      |Immedi |wait  |TmeOut|noWaiT|Other |\n");
  for (const Queues &queues : queuesOf(mbx)) {
    for (zqyra_osa_msgq_obj_s *queue : queues) {
      if (queue) ZQYRA_SDK_Osa_MsgQDebug(queue, request);
    }
  }
}

}  // namespace

int ZQYRA_SDK_Osa_MbxInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_MbxDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_MbxCreate(zqyra_osa_mbx_obj_s **out, const zqyra_osa_mbx_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  yra::HeapPtr<zqyra_osa_mbx_obj_s> mbx(yra::heapNew<zqyra_osa_mbx_obj_s>());
  if (!mbx) return FATAL_REPORT(-1);
  yra::copyName(mbx->name, prm->name);
  mbx->statFlag = prm->statFlag;
  mbx->recv = makeQueue(*prm, mbx->name, "recv");
  mbx->ack = mbx->recv ? makeQueue(*prm, mbx->name, "ack ") : nullptr;
  if (!mbx->ack) {
    deleteQueues(*mbx);
    return FATAL_REPORT(-1);
  }
  module.add(mbx.get());
  *out = mbx.release();
  return 0;
}

int ZQYRA_SDK_Osa_MbxDelete(zqyra_osa_mbx_obj_s *mbx) {
  if (!mbx || mbx->inUse() || deleteQueues(*mbx) != 0) return FATAL_REPORT(-1);
  module.remove(mbx);
  yra::heapDelete(mbx);
  return 0;
}

int ZQYRA_SDK_Osa_MbxSendMsg(zqyra_osa_mbx_obj_s *to, zqyra_osa_mbx_obj_s *from, uint32_t cmd, void *prm,
                             uint32_t flags) {
  if (!to) {
    LOG_ERR(" pMbxTo is NULL!\n");
    return FATAL_REPORT(-1);
  }
  const bool wait = flags & ZQYRA_OSA_MSG_WAIT_ACK;
  if (wait && !from) return FATAL_REPORT(-1);
  const int status =
      wait ? sendAndWait(*to, *from, cmd, prm, flags, YRA_HERE)
           : ZQYRA_SDK_Osa_MsgQAllocMsgHndl(to->recv, from ? from->ack : nullptr, cmd, prm, flags, nullptr, kPriority);
  const bool ended = wait && yra::shallEnd();
  if (status != 0 && cmd != kQuietCmd && !ended) logResult(cmd, status, YRA_HERE);
  return status;
}

int ZQYRA_SDK_Osa_MbxBroadcastMsg(zqyra_osa_mbx_obj_s **list, zqyra_osa_mbx_obj_s *from, uint16_t cmd, void *prm,
                                  uint32_t flags) {
  const bool wait = flags & ZQYRA_OSA_MSG_WAIT_ACK;
  if (!list || (wait && !from)) return FATAL_REPORT(-1);
  uint32_t receivers = 0;
  while (receivers <= kMaxReceivers && list[receivers]) ++receivers;
  if (receivers > kMaxReceivers) return FATAL_REPORT(-1);
  if (receivers == 0) return 0;
  // Each receiver would free the one payload.
  if (!wait && receivers > 1 && (flags & ZQYRA_OSA_MSG_FREE_PRM)) return FATAL_REPORT(-1);
  return wait ? broadcastAndWait(list, receivers, *from, cmd, prm, flags, YRA_HERE)
              : broadcast(list, from, cmd, prm, flags);
}

int ZQYRA_SDK_Osa_MbxRecvMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out) {
  if (!mbx) return FATAL_REPORT(-1);
  const int status = ZQYRA_SDK_Osa_MsgQRecv(mbx->recv, out, yra::kForever);
  return status == 0 || yra::shallEnd() ? status : FATAL_REPORT(status);
}

int ZQYRA_SDK_Osa_MbxCheckMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out) {
  return mbx ? ZQYRA_SDK_Osa_MsgQRecv(mbx->recv, out, yra::kNoWait) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_MbxCheckExpectedMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out, const uint32_t *cmds,
                                      uint32_t count) {
  return mbx ? ZQYRA_SDK_Osa_MsgQRecvExpected(mbx->recv, out, cmds, count) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_MbxPeekMsg(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out) {
  return mbx ? ZQYRA_SDK_Osa_MsgQPeek(mbx->recv, out) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_MbxAckOrFreeMsg(zqyra_osa_msg_s *msg, int32_t status) {
  if (!msg) return -1;
  if (!(msg->flags & ZQYRA_OSA_MSG_WAIT_ACK)) return ZQYRA_SDK_Osa_MbxFreeMsg(msg);
  if (ZQYRA_SDK_Osa_MsgQSendAck(msg, status, kPriority) == 0) return 0;
  ZQYRA_SDK_Osa_MbxFreeMsg(msg);
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_MbxFreeMsg(zqyra_osa_msg_s *msg) {
  if (!msg) return FATAL_REPORT(-1);
  ZQYRA_SDK_Osa_MsgFreePrm(msg);
  return ZQYRA_SDK_Osa_MsgQFreeMsgHndl(msg);
}

int ZQYRA_SDK_Osa_MbxFlush(zqyra_osa_mbx_obj_s *mbx) {
  if (!mbx) return FATAL_REPORT(-1);
  zqyra_osa_msg_s *msg = nullptr;
  while (ZQYRA_SDK_Osa_MsgQRecv(mbx->recv, &msg, yra::kNoWait) == 0) ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, 0);
  while (ZQYRA_SDK_Osa_MsgQRecv(mbx->ack, &msg, yra::kNoWait) == 0) ZQYRA_SDK_Osa_MbxFreeMsg(msg);
  return 0;
}

int ZQYRA_SDK_Osa_MbxWaitCmd(zqyra_osa_mbx_obj_s *mbx, zqyra_osa_msg_s **out, uint16_t cmd) {
  for (;;) {
    zqyra_osa_msg_s *msg = nullptr;
    const int status = ZQYRA_SDK_Osa_MbxRecvMsg(mbx, &msg);
    if (status != 0) return status;
    const bool found = msg->cmd == cmd;
    if (found && out) {
      *out = msg;
      return 0;
    }
    ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, 0);
    if (found) return 0;
  }
}

uint32_t ZQYRA_SDK_Osa_MbxGetRecvCount(zqyra_osa_mbx_obj_s *mbx) {
  return mbx ? ZQYRA_SDK_Osa_MsgQGetCount(mbx->recv) : FATAL_REPORT(0);
}

uint32_t ZQYRA_SDK_Osa_MbxGetAckCount(zqyra_osa_mbx_obj_s *mbx) {
  return mbx ? ZQYRA_SDK_Osa_MsgQGetCount(mbx->ack) : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_MbxDebug(zqyra_osa_mbx_obj_s *mbx, zqyra_sdk_debug_prm_s *request) {
  return yra::answerDebug(
      module, request, YRA_HERE, [&] { setFlag(mbx, *request); }, [&] { reset(mbx); }, [&] { print(mbx, request); });
}
