/*
 * Keeps a table of links by index and passes calls on to them. Commands travel as messages to the
 * mailbox of the link's task, while calls about metabufs go through function pointers in the
 * link's header and run on the caller's thread. Registering and unregistering change a slot under
 * the module lock, but most lookups read it without. So a link has to be registered before it is
 * addressed, and others must have stopped using it before it is unregistered.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/link_manager.h"

#include <atomic>
#include <mutex>

#include "sdk/core/build_info.h"
#include "sdk/core/module_start.h"
#include "sdk/core/osa/osa_time.h"

namespace {

using Header = zqyra_sdk_link_obj_s;

constexpr uint32_t kDebugPauseMs = 10;

// Changes under the module lock. Acknowledgements come back to a mailbox of the slot's own: with one for all, a link
// that loads a model would hold up every other container.
struct Slot {
  std::atomic<Header *> header{nullptr};
  zqyra_osa_mbx_obj_s *sender = nullptr;
};

yra::Module<yra::ModuleObject> module("LinkManager", "ZQYRA_SDK_Link_DeInit");
Slot slots[ZQYRA_SDK_LINK_MAX];

// The top four bits of an id name the processor and the other 28 the slot: 0x10000003 is slot 3 on
// processor 1. Commands are only sent on for processor 0.
uint32_t processorOf(uint32_t linkId) {
  return linkId >> 28;
}

uint32_t indexOf(uint32_t linkId) {
  return linkId & 0x0FFFFFFF;
}

// Null for an empty slot.
Header *headerOf(uint32_t linkId, yra::Where where) {
  // An index beyond the table is reported with the caller's place, whereas an empty slot gives
  // null without a report.
  return indexOf(linkId) < ZQYRA_SDK_LINK_MAX ? slots[indexOf(linkId)].header.load() : FATAL_REPORT_AT(where, nullptr);
}

// The accessor names a function pointer within the header, and a link may leave one null. That, an
// empty slot and a null argument all give -1 without a call, so the caller cannot tell them apart.
template <class Accessor, class Argument>
int forward(uint32_t linkId, Accessor Header::*accessor, uint16_t channel, Argument *argument, yra::Where where) {
  const Header *const header = headerOf(linkId, where);
  return header && header->*accessor && argument ? (header->*accessor)(header->tsk, channel, argument) : -1;
}

}  // namespace

int ZQYRA_SDK_Link_Init(void) {
  return yra::startModule(module, YRA_HERE);
}

int ZQYRA_SDK_Link_DeInit(void) {
  return yra::stopModule(module, YRA_HERE);
}

int ZQYRA_SDK_Link_Register(uint32_t linkId, Header *header) {
  REQUIRE(header && linkId < ZQYRA_SDK_LINK_MAX && indexOf(header->linkId) < ZQYRA_SDK_LINK_MAX && module.started());
  // The slot follows from the id in the header. The id passed alongside is checked for its range
  // and used in messages.
  Slot &slot = slots[indexOf(header->linkId)];
  // Held from the check to the filling, so that two links cannot both find the same slot empty.
  std::unique_lock<yra::ModuleBase> guard(module);
  if (slot.header) {
    guard.unlock();
    LOG_ERR("Already register Link:%d[0x%x] %s\n", linkId, header->linkId, header->name);
    return FATAL_REPORT(-1);
  }
  const zqyra_osa_mbx_prm_s prm{"LinkManager", 1, 1};
  const int status = ZQYRA_SDK_Osa_MbxCreate(&slot.sender, &prm);
  // Stored last, so whoever finds a header in the slot also finds its mailbox. If the mailbox
  // could not be made, the slot stays empty and can be tried again.
  if (status == 0) slot.header = header;
  guard.unlock();
  REQUIRE(status == 0);
  LOG_INFO("register Link:%d name:%s\n", linkId, header->name);
  return 0;
}

int ZQYRA_SDK_Link_UnRegister(uint32_t linkId, Header *header) {
  REQUIRE(header && indexOf(header->linkId) < ZQYRA_SDK_LINK_MAX && module.started());
  Slot &slot = slots[indexOf(header->linkId)];
  Header *registered = header;
  {
    const std::lock_guard<yra::ModuleBase> guard(module);
    // Clears the slot only if it still holds this very header. Otherwise the exchange writes what
    // it found into `registered`, null for an empty slot, and the mailbox stays. The test below
    // and its message rely on that value.
    if (slot.header.compare_exchange_strong(registered, nullptr)) ZQYRA_SDK_Osa_MbxDelete(slot.sender);
  }
  if (registered != header) {
    return REFUSE("unmatch register Link:%d[0x%x] %s, regptr[%p] ptr[%p]\n", linkId, header->linkId, header->name,
                  registered, header);
  }
  LOG_INFO("unregister Link:%d name:%s ptr:%p\n", linkId, header->name, header);
  return 0;
}

zqyra_osa_tsk_obj_s *ZQYRA_SDK_Link_GetTskHndl(uint32_t linkId) {
  const Header *const header = headerOf(linkId, YRA_HERE);
  return header ? header->tsk : nullptr;
}

int ZQYRA_SDK_Link_Control(uint32_t linkId, uint32_t cmd, void *prm, uint32_t size, uint32_t wait) {
  // Only links on this processor can be reached: 0x10000003 is refused, 0x00000003 goes on.
  if (processorOf(linkId) == 0) return ZQYRA_SDK_Link_Control_Local(linkId, cmd, prm, size, wait);
  LOG_ERR("ZQYRA_SDK_SYSTEM: Invalid proc ID ( procID = %d, linkID = 0x%08x, cmd = 0x%08x) \r\n", processorOf(linkId),
          linkId, cmd);
  return REFUSE("Don't Support Send to Remote Chip!\n");
}

int ZQYRA_SDK_Link_Control_Local(uint32_t linkId, uint32_t cmd, void *prm, uint32_t, uint32_t wait) {
  const Header *const header = headerOf(linkId, YRA_HERE);
  if (!header || !header->tsk) return -1;
  // The size is not handed on, so the task gets the bare pointer. With `wait` set, the call blocks
  // until the task has acknowledged through the slot's mailbox.
  return ZQYRA_SDK_Osa_MbxSendMsg(ZQYRA_SDK_Osa_TskGetMbx(header->tsk), slots[indexOf(linkId)].sender, cmd, prm,
                                  wait ? uint32_t{ZQYRA_OSA_MSG_WAIT_ACK} : 0);
}

int ZQYRA_SDK_Link_SendCmd(uint32_t linkId, uint32_t cmd) {
  if (processorOf(linkId) != 0) return REFUSE("Don't Support Send to Remote Chip!\n");
  // Does not wait, so a link may use it from its own task to send itself a command. Waiting there
  // would block the very task that has to answer.
  return ZQYRA_SDK_Link_Control_Local(linkId, cmd, nullptr, 0, false);
}

int ZQYRA_SDK_Link_SendCreate(uint32_t linkId, void *prm, uint32_t size) {
  // Waits, so the link has dealt with its creation before the caller sends it anything else.
  return ZQYRA_SDK_Link_Control(linkId, ZQYRA_SDK_LINK_CMD_CREATE, prm, size, true);
}

int ZQYRA_SDK_Link_SendDelete(uint32_t linkId) {
  return ZQYRA_SDK_Link_Control(linkId, ZQYRA_SDK_LINK_CMD_DELETE, nullptr, 0, true);
}

int ZQYRA_SDK_Link_ControlLinkToLink(uint32_t fromLinkId, uint32_t toLinkId, uint32_t cmd, void *prm, uint32_t wait) {
  // Both tasks must exist, since acknowledgements come back to the sending task here and not to a
  // slot's mailbox.
  zqyra_osa_tsk_obj_s *const from = ZQYRA_SDK_Link_GetTskHndl(fromLinkId);
  zqyra_osa_tsk_obj_s *const to = ZQYRA_SDK_Link_GetTskHndl(toLinkId);
  if (!from || !to) return -1;
  if (!wait) return ZQYRA_SDK_Osa_TskSendMsg(to, from, cmd, prm, 0);
  // Held until the acknowledgement is in, so waiting sends in the name of one task go one at a
  // time and their answers do not mix.
  const yra::OsaLock guard(ZQYRA_SDK_Osa_TskGetMutex(from));
  return ZQYRA_SDK_Osa_TskSendMsg(to, from, cmd, prm, ZQYRA_OSA_MSG_WAIT_ACK);
}

int ZQYRA_SDK_Link_InQueGetEmptyCount(uint32_t linkId, uint16_t channel, uint32_t *count) {
  // When there is no accessor to call, the result is -1 and the count is left as it was.
  return forward(linkId, &Header::InQueGetEmptyCount, channel, count, YRA_HERE);
}

int ZQYRA_SDK_Link_InQueGetEmptyMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list) {
  return forward(linkId, &Header::InQueGetEmptyMetaBufs, channel, list, YRA_HERE);
}

int ZQYRA_SDK_Link_InQuePutFullMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list) {
  return forward(linkId, &Header::InQuePutFullMetaBufs, channel, list, YRA_HERE);
}

int ZQYRA_SDK_Link_GetFullMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list) {
  return forward(linkId, &Header::GetFullMetaBufs, channel, list, YRA_HERE);
}

int ZQYRA_SDK_Link_PutEmptyMetaBufs(uint32_t linkId, uint16_t channel, zqyra_sdk_metabuf_list_s *list) {
  return forward(linkId, &Header::PutEmptyMetaBufs, channel, list, YRA_HERE);
}

int ZQYRA_SDK_Link_DebugObj(uint32_t linkId, const zqyra_sdk_debug_prm_s *request) {
  REQUIRE(request && module.started());
  LOG_WARN("FixMe init prm::data!\n");
  const std::lock_guard<yra::ModuleBase> guard(module);  // The sender does not own the link, which might go meanwhile.
  // Must not wait, as the module lock is held: a slow link would otherwise keep all others from
  // registering or leaving. Three arguments make a size of 12 bytes.
  return ZQYRA_SDK_Link_Control(linkId, request->cmd, request->args, request->argCount * sizeof(uint32_t), false);
}

int ZQYRA_SDK_Link_Debug(uint32_t linkId, const zqyra_sdk_debug_prm_s *request) {
  LOG_INFO("Svn:%d Complied at %s %s \n", yra::kSourceRevision, yra::kBuildDate, yra::kBuildTime);
  // A real id addresses one link, ZQYRA_SDK_LINK_NONE all that are registered.
  if (linkId != ZQYRA_SDK_LINK_NONE) return ZQYRA_SDK_Link_DebugObj(linkId, request);
  int status = 0;
  for (uint32_t id = 0; id < ZQYRA_SDK_LINK_MAX; ++id) {
    // Read without the lock, only to skip empty slots. If the link goes right after this, the
    // lookup made under the lock finds null and gives -1.
    if (!slots[id].header) continue;
    // The result is that of the last link addressed, and 0 when none is registered.
    status = ZQYRA_SDK_Link_DebugObj(id, request);
    ZQYRA_SDK_Osa_Msleep(kDebugPauseMs);
  }
  return status;
}
