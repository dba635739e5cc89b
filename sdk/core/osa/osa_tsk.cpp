#include "sdk/core/osa/osa_tsk.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "sdk/core/core.h"
#include "sdk/core/heap.h"
#include "sdk/core/module.h"

struct zqyra_osa_tsk_obj_s : yra::ModuleObject {
  zqyra_osa_mbx_obj_s *mbx = nullptr;
  zqyra_osa_thr_obj_s *thr = nullptr;
  zqyra_osa_mutex_obj_s *mutex = nullptr;
  std::atomic<uint64_t> userData{0};
  zqyra_osa_tsk_handler_fn handler = nullptr;
};

namespace {

using Task = zqyra_osa_tsk_obj_s;

constexpr uint32_t kMailboxCapacity = 256;
constexpr size_t kMaxReceivers = 9;

yra::Module<Task> module("Module_Tsk", "ZQYRA_SDK_Osa_TskPrintObjName");

// The entry of every task's thread.
void *ZQYRA_SDK_Osa_TskThrMain(void *arg) {
  auto *const tsk = static_cast<Task *>(arg);
  const uint32_t pid = ZQYRA_SDK_Osa_GetPid();
  const uint32_t tid = ZQYRA_SDK_Osa_GetTid();
  ZQYRA_SDK_Osa_ThrSetPid(tsk->thr, pid);
  ZQYRA_SDK_Osa_ThrGetAttributes(tsk->thr, tid);
  LOG_INFO("zqyra_sdk Thread:%s pid:%d tid:%d \n", tsk->name, pid, tid);

  zqyra_osa_msg_s *msg = nullptr;
  while (ZQYRA_SDK_Osa_MbxRecvMsg(tsk->mbx, &msg) == 0) tsk->handler(tsk, msg);
  return nullptr;
}

int makeMailbox(Task *tsk, uint32_t statFlag) {
  zqyra_osa_mbx_prm_s prm{};
  yra::copyName(prm.name, tsk->name);
  prm.capacity = kMailboxCapacity;
  prm.statFlag = statFlag;
  return ZQYRA_SDK_Osa_MbxCreate(&tsk->mbx, &prm);
}

int makeMutex(Task *tsk, uint32_t statFlag) {
  zqyra_osa_mutex_prm_s prm{};
  snprintf(prm.name, sizeof prm.name, "%s_tsk", tsk->name);
  prm.statFlag = statFlag;
  return ZQYRA_SDK_Osa_MutexCreate(&tsk->mutex, &prm);
}

int makeThread(Task *tsk, const zqyra_osa_tsk_prm_ex_s &from) {
  zqyra_osa_thr_prm_s prm{};
  yra::copyName(prm.name, tsk->name);
  prm.entry = ZQYRA_SDK_Osa_TskThrMain;
  prm.arg = tsk;
  prm.ctx = from.ctx;
  prm.policy = from.policy;
  prm.priority = from.priority;
  prm.stackSize = from.stackSize;
  prm.reserved = from.statFlag;
  return ZQYRA_SDK_Osa_ThrCreate(&tsk->thr, &prm);
}

// Deletes a part that the task still has. The table reads the parts under the module lock.
template <class Part, class Delete>
bool deletePart(Part *&part, Delete deleteIt) {
  if (part && deleteIt(part) != 0) return false;
  std::lock_guard<yra::ModuleBase> guard(module);
  part = nullptr;
  return true;
}

// Can be repeated when a part is still in use.
bool deleteParts(Task &tsk) {
  return deletePart(tsk.thr, [](zqyra_osa_thr_obj_s *thr) { return ZQYRA_SDK_Osa_ThrDelete(thr, 1); }) &&
         deletePart(tsk.mbx, ZQYRA_SDK_Osa_MbxDelete) && deletePart(tsk.mutex, ZQYRA_SDK_Osa_MutexDelete);
}

int create(Task **out, const zqyra_osa_tsk_prm_ex_s &prm, void *userData, yra::Where where) {
  if (!prm.handler) return FATAL_REPORT_AT(where, -1);
  yra::HeapPtr<Task> tsk(yra::heapNew<Task>());
  if (!tsk) return FATAL_REPORT_AT(where, -1);
  yra::copyName(tsk->name, prm.name);
  tsk->handler = prm.handler;
  tsk->userData = reinterpret_cast<uintptr_t>(userData);

  if (makeMailbox(tsk.get(), prm.statFlag) != 0 || makeMutex(tsk.get(), prm.statFlag) != 0 ||
      makeThread(tsk.get(), prm) != 0) {
    deleteParts(*tsk);
    return FATAL_REPORT_AT(where, -1);
  }
  module.add(tsk.get());
  *out = tsk.release();
  return 0;
}

zqyra_osa_mbx_obj_s *mailboxOf(Task *tsk) {
  return tsk ? tsk->mbx : nullptr;
}

}  // namespace

int ZQYRA_SDK_Osa_TskInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Osa_TskDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Osa_TskCreate(zqyra_osa_tsk_obj_s **out, const zqyra_osa_tsk_prm_s *prm) {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  zqyra_osa_tsk_prm_ex_s ex{};
  ex.handler = prm->handler;
  ex.priority = prm->priority;
  ex.stackSize = prm->stackSize;
  ex.statFlag = prm->statFlag;
  ex.ctx = prm->ctx;
  yra::copyName(ex.name, prm->name);
  return create(out, ex, prm->userData, YRA_HERE);
}

int ZQYRA_SDK_Osa_TskCreateEx(zqyra_osa_tsk_obj_s **out, const zqyra_osa_tsk_prm_ex_s *prm) {
  if (!out || !prm || !module.started()) return FATAL_REPORT(-1);
  return create(out, *prm, nullptr, YRA_HERE);
}

int ZQYRA_SDK_Osa_TskDelete(zqyra_osa_tsk_obj_s *tsk) {
  if (!tsk) return FATAL_REPORT(-1);
  LOG_INFO("%s:In progress...\n", __func__);
  if (!deleteParts(*tsk)) return FATAL_REPORT(-1);
  module.remove(tsk);
  yra::heapDelete(tsk);
  LOG_INFO("%s:tsk delete down...\n", __func__);
  return 0;
}

int ZQYRA_SDK_Osa_TskSendMsg(zqyra_osa_tsk_obj_s *to, zqyra_osa_tsk_obj_s *from, uint32_t cmd, void *prm,
                             uint16_t flags) {
  return ZQYRA_SDK_Osa_MbxSendMsg(mailboxOf(to), mailboxOf(from), cmd, prm, flags);
}

int ZQYRA_SDK_Osa_TskBroadcastMsg(zqyra_osa_tsk_obj_s **list, zqyra_osa_tsk_obj_s *from, uint32_t cmd, void *prm,
                                  uint16_t flags) {
  if (!list) return FATAL_REPORT(-1);
  zqyra_osa_mbx_obj_s *receivers[kMaxReceivers + 1] = {};
  size_t count = 0;
  for (; list[count]; ++count) {
    if (count == kMaxReceivers || !list[count]->mbx) return FATAL_REPORT(-1);
    receivers[count] = list[count]->mbx;
  }
  if (count == 0) return 0;
  return ZQYRA_SDK_Osa_MbxBroadcastMsg(receivers, mailboxOf(from), static_cast<uint16_t>(cmd), prm, flags);
}

int ZQYRA_SDK_Osa_TskRecvMsg(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out) {
  return tsk ? ZQYRA_SDK_Osa_MbxRecvMsg(tsk->mbx, out) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_TskCheckMsg(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out) {
  return tsk ? ZQYRA_SDK_Osa_MbxCheckMsg(tsk->mbx, out) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_TskFlush(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? ZQYRA_SDK_Osa_MbxFlush(tsk->mbx) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_TskWaitCmd(zqyra_osa_tsk_obj_s *tsk, zqyra_osa_msg_s **out, uint16_t cmd) {
  return tsk ? ZQYRA_SDK_Osa_MbxWaitCmd(tsk->mbx, out, cmd) : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Osa_TskAckOrFreeMsg(zqyra_osa_msg_s *msg, int32_t status) {
  return ZQYRA_SDK_Osa_MbxAckOrFreeMsg(msg, status);
}

int ZQYRA_SDK_Osa_TskFlushExpectedMsg(zqyra_osa_tsk_obj_s *tsk, const uint32_t *cmds, uint32_t count) {
  if (!tsk) return FATAL_REPORT(-1);
  zqyra_osa_msg_s *msg = nullptr;
  while (ZQYRA_SDK_Osa_MbxCheckExpectedMsg(tsk->mbx, &msg, cmds, count) == 0) ZQYRA_SDK_Osa_TskAckOrFreeMsg(msg, 0);
  return 0;
}

zqyra_osa_mbx_obj_s *ZQYRA_SDK_Osa_TskGetMbx(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? tsk->mbx : FATAL_REPORT(nullptr);
}

zqyra_osa_mutex_obj_s *ZQYRA_SDK_Osa_TskGetMutex(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? tsk->mutex : FATAL_REPORT(nullptr);
}

zqyra_osa_thr_obj_s *ZQYRA_SDK_Osa_TskGetThr(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? tsk->thr : FATAL_REPORT(nullptr);
}

void *ZQYRA_SDK_Osa_TskGetCtx(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? ZQYRA_SDK_Osa_ThrGetCtx(tsk->thr) : FATAL_REPORT(nullptr);
}

int ZQYRA_SDK_Osa_TskIncRunCnt(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? ZQYRA_SDK_Osa_ThrIncRunCnt(tsk->thr) : FATAL_REPORT(-1);
}

uint32_t ZQYRA_SDK_Osa_TskGetRunCnt(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? ZQYRA_SDK_Osa_ThrGetRunCnt(tsk->thr) : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_TskSetUserData(zqyra_osa_tsk_obj_s *tsk, uint32_t value) {
  if (!tsk) return FATAL_REPORT(-1);
  tsk->userData = value;
  return 0;
}

uint32_t ZQYRA_SDK_Osa_TskGetUserData(zqyra_osa_tsk_obj_s *tsk) {
  return tsk ? static_cast<uint32_t>(tsk->userData) : FATAL_REPORT(0);
}

int ZQYRA_SDK_Osa_TskDebug(zqyra_osa_tsk_obj_s *tsk, zqyra_sdk_debug_prm_s *request) try {
  if (!request) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  if (!tsk) LOG_TABLE("Total thread cnt:%d\n", module.count());
  // A task may be deleted meanwhile: both functions pass over handles that are no longer alive.
  std::vector<std::pair<zqyra_osa_thr_obj_s *, zqyra_osa_mbx_obj_s *>> parts;
  module.each(tsk, [&](Task &t) { parts.emplace_back(t.thr, t.mbx); });
  int status = 0;
  for (const auto &[thr, mbx] : parts) {
    if (thr) status |= ZQYRA_SDK_Osa_ThrDebug(thr, request);
    if (mbx) status |= ZQYRA_SDK_Osa_MbxDebug(mbx, request);
  }
  return status;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}
