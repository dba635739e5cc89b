#include "sdk/pipeline/log.h"

#include "sdk/pipeline/base_link/base_link.h"

#include <algorithm>
#include <mutex>

#include "sdk/core/module.h"
#include "sdk/core/osa/osa_time.h"

using namespace yra::pipeline;

namespace {

using Message = zqyra_osa_msg_s;
using TableLock = std::lock_guard<yra::Mutex>;

zqyra_sdk_link_obj_s headerFor(const zqyra_sdk_baselink_prm_s &prm) {
  zqyra_sdk_link_obj_s header{};
  yra::copyName(header.name, prm.name);
  offerQueues(header);
  return header;
}

// A product of 2^31 or more counts as negative.
uint32_t metabufCount(const zqyra_sdk_baselink_prm_s &prm) {
  return std::max<int32_t>(ZQYRA_SDK_METABUF_MAX_BUFS, static_cast<int32_t>(prm.bufFactorA * prm.bufFactorB));
}

void waitForWorkers(Link &link) {
  while (link.activeJobs > 0) ZQYRA_SDK_Osa_Msleep(1);
}

int ZQYRA_BaseLink_DrvCreate(Link &link) {
  const TableLock guard(link.tableLock);
  link.outQue.emplace(nameOf("outQ_%s", link.name()), link.metabufNum, link.memHdl);
  if (link.prevLinkId == ZQYRA_SDK_LINK_NONE) {
    link.inQue.emplace(nameOf("inQ_%s", link.name()), link.metabufNum, link.memHdl);
  }
  link.stage = LinkStage::Running;
  return 0;
}

int ZQYRA_BaseLink_DrvDelete(Link &link) {
  waitForWorkers(link);
  const TableLock guard(link.tableLock);
  link.outQue.reset();
  link.inQue.reset();
  link.stage = LinkStage::Deleted;
  return 0;
}

int serveFirst(Link &link, uint32_t cmd) {
  if (cmd != ZQYRA_SDK_LINK_CMD_CREATE) {
    return REFUSE("First cmd must be create,cur cmd is:0x%x LinkName %s !\n", cmd, link.name());
  }
  const int status = guarded([&] { return ZQYRA_BaseLink_DrvCreate(link); });
  if (status != 0) LOG_ERR("Base link create failed[%d] LinkName %s!!!\n", status, link.name());
  return status;
}

template <auto Handler, class Payload = zqyra_sdk_chl_info_s>
int withPayload(Link &link, void *payload) {
  REQUIRE(payload);
  return Handler(link, *static_cast<Payload *>(payload));
}

constexpr std::pair<uint32_t, MsgProc> kHandlers[] = {
    {ZQYRA_SDK_LINK_CMD_CHL_CREATE, withPayload<ZQYRA_BaseLink_MsgChlCreate>},
    {ZQYRA_SDK_LINK_CMD_CHL_DELETE, withPayload<ZQYRA_BaseLink_MsgChlDelete>},
    {ZQYRA_SDK_LINK_CMD_CHL_UPDATE, withPayload<ZQYRA_BaseLink_MsgChlUpdate>},
    {ZQYRA_SDK_LINK_CMD_CHL_FLUSH, withPayload<ZQYRA_BaseLink_MsgChlFlush>},
    {ZQYRA_SDK_LINK_CMD_CHL_CONFIG, withPayload<ZQYRA_BaseLink_MsgChlConfig>},
    {ZQYRA_SDK_LINK_CMD_CONFIG, withPayload<ZQYRA_BaseLink_MsgConfig, zqyra_sdk_container_cfg_s>},
    {ZQYRA_SDK_LINK_CMD_CHECK_CAMERA, withPayload<ZQYRA_BaseLink_MsgCheckCamera>},
    {ZQYRA_SDK_LINK_CMD_NEW_DATA, [](Link &link, void *) { return ZQYRA_BaseLink_MsgNewData(link), 0; }},
};

void ZQYRA_BaseLink_RegMsgProc(Link &link, uint32_t cmd, MsgProc handler) {
  link.msgKvMap.insert(cmd, link.memHdl.make<MsgProc>(handler));
}

// Null for a command without one.
MsgProc ZQYRA_BaseLink_GetMsgProc(const Link &link, uint32_t cmd) {
  const MsgProc *const handler = link.msgKvMap.find(cmd);
  return handler ? *handler : nullptr;
}

int serve(Link &link, uint32_t cmd, void *payload) {
  if (cmd == ZQYRA_SDK_LINK_CMD_DELETE) return ZQYRA_BaseLink_DrvDelete(link);
  const MsgProc handler = ZQYRA_BaseLink_GetMsgProc(link, cmd);
  if (!handler) return REFUSE_WARN("Invalid cmd:%d\n", cmd);
  return guarded([&] { return handler(link, payload); });
}

// New data and statistics are acknowledged before the work, all other commands with its status.
void serveAndAcknowledge(Link &link, Message *message) {
  if (message->cmd == ZQYRA_SDK_LINK_CMD_NEW_DATA) {
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, 0);
    serve(link, ZQYRA_SDK_LINK_CMD_NEW_DATA, nullptr);
  } else if (message->cmd == ZQYRA_SDK_LINK_CMD_STATISTIC) {
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, 0);
    if (link.statEnable) ZQYRA_BaseLink_PrintStastic(link, true);
  } else {
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, serve(link, message->cmd, message->prm));
  }
}

void ZQYRA_BaseLink_TskMain(zqyra_osa_tsk_obj_s *tsk, Message *message) {
  Link &link = *static_cast<Link *>(ZQYRA_SDK_Osa_TskGetCtx(tsk));
  if (link.stage != LinkStage::Running) {
    ZQYRA_SDK_Osa_TskAckOrFreeMsg(message, link.stage == LinkStage::Deleted ? -1 : serveFirst(link, message->cmd));
    return;
  }
  zqyra_osa_thr_obj_s *const thread = ZQYRA_SDK_Osa_TskGetThr(tsk);
  ZQYRA_SDK_Osa_ThrMonitorStart(thread);
  ZQYRA_SDK_Osa_TskIncRunCnt(tsk);
  serveAndAcknowledge(link, message);
  ZQYRA_SDK_Osa_ThrMonitorStop(thread);
}

// Whether the algorithm may join those that the link has; previous is the one that it follows, if it names one.
int checkPlace(const Link &link, const zqyra_sdk_alg_desc_s &desc, uint32_t prevId, Algorithm *&previous) {
  if (link.algKvMap.find(desc.algId)) return REFUSE("Alg %.127s[%u] already attached!\n", desc.name, desc.algId);
  if (prevId == 0) return 0;
  previous = link.algKvMap.find(prevId);
  if (!previous) return REFUSE("Previous Alg %u not found!\n", prevId);
  if (previous->next) return REFUSE("Previous Alg %u has already connected to next alg!\n", prevId);
  return 0;
}

}  // namespace

zqyra_sdk_baselink_s::zqyra_sdk_baselink_s(const zqyra_sdk_baselink_prm_s &prm)
    : header(headerFor(prm)),
      metabufNum(metabufCount(prm)),
      batchSize(prm.batchSize),
      minSize(prm.minSize),
      instBusy(prm.instBusy != 0),
      statEnable(prm.statEnable != 0),
      memHdl(name()),
      pool(prm),
      msgKvMap("msgKvMap", prm.statEnable),
      algKvMap("algKvMap", prm.statEnable),
      chnKvMap("chnKvMap", prm.statEnable),
      outQueLock(nameOf("Mutex_OutQue_%s", name())),
      inQueLock(nameOf("Mutex_InQue_%s", name())),
      stat(name()) {
  for (const auto &[cmd, handler] : kHandlers) ZQYRA_BaseLink_RegMsgProc(*this, cmd, handler);
}

zqyra_sdk_baselink_s::~zqyra_sdk_baselink_s() {
  waitForWorkers(*this);
  stopLinkTask(header);
}

int ZQYRA_SDK_BaseLink_Create(const zqyra_sdk_baselink_prm_s *prm, Link **out) {
  REQUIRE(prm && out);
  yra::HeapPtr<Link> link(guarded([&] { return makeOnHeap<Link>(*prm).release(); }));
  REQUIRE(link && startLinkTask(link->header, *prm, ZQYRA_BaseLink_TskMain, link.get()) == 0);
  if (prm->watchdog.callback) {
    REQUIRE(ZQYRA_SDK_Osa_ThrRegMonitor(ZQYRA_SDK_Osa_TskGetThr(link->header.tsk), &prm->watchdog) == 0);
  }
  LOG_INFO("%s[%d] Inited ok!\n", link->name(), link->header.linkId);
  *out = link.release();
  return 0;
}

int ZQYRA_SDK_BaseLink_Destroy(Link *link) {
  REQUIRE(link);
  LOG_INFO("BaseLink deinit!\n");
  yra::heapDelete(link);
  return 0;
}

int yra::pipeline::ZQYRA_BaseLink_AlgAttach(Link &link, const zqyra_sdk_alg_desc_s &desc,
                                            const zqyra_sdk_alg_attach_s &attach) {
  if (link.single) return REFUSE("Already attached single alg[%s]!\n", link.single->name);
  if (attach.runmode & ZQYRA_SDK_RUNMODE_UNIFIED_POST) {
    const TableLock guard(link.tableLock);
    link.runmode |= attach.runmode;
    link.postProc = desc.postProc;
    return 0;
  }
  const bool single = attach.runmode & (ZQYRA_SDK_RUNMODE_MULTI_CAM | ZQYRA_SDK_RUNMODE_DIFF_INOUT);
  REQUIRE(desc.algId != 0 && desc.resCount <= ZQYRA_SDK_METABUF_MAX_DATA && (!single || link.algKvMap.size() == 0));
  Algorithm *previous = nullptr;
  if (!single && checkPlace(link, desc, attach.prevId, previous) != 0) return -1;

  if (attach.cpuId != ZQYRA_SDK_ANY_CPU) link.pool.requestCpuWorkers();
  Block<Algorithm> made = link.memHdl.make<Algorithm>(desc, attach);
  if (const int status = desc.ModuleInit ? guarded(desc.ModuleInit) : 0; status != 0) return status;
  made->started = true;
  {
    const TableLock guard(link.tableLock);
    Algorithm &algorithm = link.algKvMap.insert(desc.algId, std::move(made));
    algorithm.prev = previous;
    if (previous) previous->next = &algorithm;
    if (single) link.single = &algorithm;
    link.runmode |= attach.runmode;
  }
  LOG_INFO("[%s] Attach Alg: algId %d prevId %d cpuId 0x%x.\n", link.name(), desc.algId, attach.prevId, attach.cpuId);
  return 0;
}
