/*
 * Creates and destroys containers, attaches algorithms to their chain of links, and fills the
 * record of functions through which an owner calls them. Creation starts the module and then the
 * host link, which ends the chain; an attachment either joins the last link or puts a new one
 * between that and the host link. All slots but Putdata run under the container's controlLock, so
 * those operations exclude one another. Destruction deletes the channels while the links still
 * run, stops the links, frees the container and gives back its count on the module.
 */
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <cstring>

#include "sdk/core/osa/osa_system.h"
#include "sdk/pipeline/container/container_priv.h"

using namespace yra::pipeline;

namespace {

using Slots = zqyra_sdk_container_s;
using Descriptor = zqyra_sdk_alg_desc_s;
using Attach = zqyra_sdk_alg_attach_s;

constexpr uint32_t kMaxPoolThreads = 10000;
constexpr uint32_t kAlgIdLimit = 256;
constexpr int kMaxNamedCpus = 15;

// ---- Attaching

int checkAttachment(const Container &container, const Descriptor &desc, const Attach &attach) {
  const bool parallel = attach.linkmode == ZQYRA_SDK_LINKMODE_PARALLEL;
  // With 32 CPUs online this is 15, so that 0 to 14 can be named; with 4 it is 0 to 3.
  const auto cpus = static_cast<uint32_t>(std::min(ZQYRA_SDK_Osa_System_GetCpuNum(), kMaxNamedCpus));
  if (container.algCount == kMaxAlgorithms) return REFUSE("Container total algs count is over limits.\n");
  if (desc.algId == 0 || desc.algId >= kAlgIdLimit) {
    return REFUSE("algId[%u] is over limits[%u] or invalid.\n", desc.algId, kAlgIdLimit);
  }
  // Code for these run modes addresses a link by its one algorithm, as link.single or firstAlgId,
  // so they cannot share a link with others.
  if (parallel && (attach.runmode & (ZQYRA_SDK_RUNMODE_MULTI_CAM | ZQYRA_SDK_RUNMODE_DIFF_INOUT))) {
    return REFUSE("Only single alg can support this runmode.\n");
  }
  if ((attach.runmode & ZQYRA_SDK_RUNMODE_UNIFIED_POST) && (!parallel || !desc.postProc)) {
    return REFUSE("Only parrallel mode use unified post process and postprocess must be not NULL.\n");
  }
  if (attach.cpuId != ZQYRA_SDK_ANY_CPU && attach.cpuId >= cpus) {
    return REFUSE("Invalid cpuId %d(Range: 0-%d or 0xFFFFFFFFUL).\n", attach.cpuId, cpus - 1);
  }
  return 0;
}

// Starts from the container's defaults; a 0 in the attachment keeps them. With a default batchSize
// of 16, an attachment with 8 gets 8 and one with 0 gets 16.
zqyra_sdk_baselink_prm_s linkSettings(const Container &container, uint32_t id, const Descriptor &desc,
                                      const Attach &attach) {
  zqyra_sdk_baselink_prm_s prm = container.linkDefaults;
  prm.linkIdx = id;
  snprintf(prm.name, sizeof prm.name, "Baselink[%s]_%s_%.127s", container.name,
           attach.linkmode == ZQYRA_SDK_LINKMODE_PARALLEL ? "Parallel" : "Single", desc.name);
  if ((attach.runmode & ZQYRA_SDK_RUNMODE_DIFF_INOUT) && container.diffInoutFactor != 0) {
    prm.bufFactorB = container.diffInoutFactor;
  }
  if (attach.batchSize != 0) prm.batchSize = attach.batchSize;
  if (attach.minSize != 0) prm.minSize = attach.minSize;
  prm.poolQueFlag = attach.poolQueFlag;
  return prm;
}

// The neighbours learn of the link only when it runs.
int appendLink(Container &container, LinkNode *last, const Descriptor &desc, const Attach &attach) {
  // The node stays local until the link runs. A return before that leaves the container's chain
  // and counts as they were.
  LinkNode node{{}, {}, attach.linkmode, attach.runmode, desc.algId};
  if (!node.id.ZQYRA_Container_allocLinkId()) return -1;
  const zqyra_sdk_baselink_prm_s prm = linkSettings(container, node.id, desc, attach);
  Link *link = nullptr;
  if (ZQYRA_SDK_BaseLink_Create(&prm, &link) != 0) return -1;
  node.link.reset(link);
  if (ZQYRA_BaseLink_AlgAttach(*link, desc, attach) != 0) return -1;
  if (last) link->prevLinkId = last->id;
  link->nextLinkId = container.hostLinkId;
  link->isLast = true;
  REQUIRE(ZQYRA_SDK_Link_SendCreate(node.id, nullptr, 0) == 0);

  // A chain A, host becomes A, B, host: B already points back to A and on to the host link, and
  // now A points on to B and the host link back to B.
  if (last) {
    last->link->isLast = false;
    last->link->nextLinkId = node.id;
  }
  setPreviousLink(*container.hostLink, node.id);
  if (node.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) container.multiCamera = true;
  container.linkNodes[container.linkCount] = std::move(node);
  ++container.linkCount;
  ++container.algCount;
  return 0;
}

// A parallel attachment joins the last link if that is parallel too and the run mode does not ask
// for a new link. Parallel A, parallel B, single C and parallel D thus give three links: A with B,
// C, and D. Only the last link is looked at, so D does not go back to the first.
int ZQYRA_Container_Alg_Attach(Container &container, const Descriptor *desc, const Attach *attach) {
  REQUIRE(desc && attach && attach->linkmode <= ZQYRA_SDK_LINKMODE_PARALLEL);
  LinkNode *const last = container.linkCount > 0 ? container.links().end() - 1 : nullptr;
  const bool joins = last && last->linkmode == ZQYRA_SDK_LINKMODE_PARALLEL &&
                     attach->linkmode == ZQYRA_SDK_LINKMODE_PARALLEL && !(attach->runmode & ZQYRA_SDK_RUNMODE_NEW_LINK);
  if (joins && last->link->algKvMap.size() == kMaxAlgorithms) return REFUSE("Link total algs count is over limits.\n");
  if (checkAttachment(container, *desc, *attach) != 0) return -1;
  if (!joins) return appendLink(container, last, *desc, *attach);
  if (ZQYRA_BaseLink_AlgAttach(*last->link, *desc, *attach) != 0) return -1;
  // An algorithm with unified post processing that joins a link does not count towards the
  // container's limit. The link's own limit, checked above, still holds for it.
  if (!(attach->runmode & ZQYRA_SDK_RUNMODE_UNIFIED_POST)) ++container.algCount;
  return 0;
}

// ---- The interface record

template <auto Operation, class... Args>
int unlockedSlot(Slots *self, Args... args) {
  REQUIRE(self && self->priv);
  return guarded([&] { return Operation(*self->priv, args...); });
}

// Holds controlLock for the whole operation, including its waits for frames. Putdata uses
// unlockedSlot instead: it may wait for room in the first link, and would meanwhile keep all other
// operations out.
template <auto Operation, class... Args>
int slot(Slots *self, Args... args) {
  REQUIRE(self && self->priv);
  const std::lock_guard<yra::Mutex> guard(self->priv->controlLock);
  return unlockedSlot<Operation>(self, args...);
}

// The functions are placed by position and must follow the order of members in
// zqyra_sdk_container_s. Addchannel and Delchannel, for one, have the same signature, so a swap
// would compile.
Slots slotsOf(Container *container) {
  return {container,
          slot<ZQYRA_Container_Alg_Attach>,
          slot<ZQYRA_Container_Addchannel>,
          slot<ZQYRA_Container_Delchannel>,
          slot<ZQYRA_Container_Updatechannel>,
          unlockedSlot<ZQYRA_Container_Putdata>,
          slot<ZQYRA_Container_ConfigChannel>,
          slot<ZQYRA_Container_CheckCameraInfo>,
          slot<ZQYRA_Container_Flushchannel>,
          slot<ZQYRA_Container_Config>};
}

// ---- Making and destroying

zqyra_sdk_baselink_prm_s linkDefaultsOf(const zqyra_sdk_container_init_s &init) {
  zqyra_sdk_baselink_prm_s prm{};
  prm.bufFactorA = init.bufFactorA;
  prm.bufFactorB = init.bufFactorB;
  prm.poolThreads = init.poolThreads;
  prm.poolThreadsPerCpu = init.poolThreadsPerCpu;
  prm.poolPolicy = init.poolPolicy;
  // With policy 0 the caller's poolPriority is ignored.
  prm.poolPriority = init.poolPolicy == 0 ? yra::middlePriority() : init.poolPriority;
  prm.batchSize = init.batchSize;
  prm.minSize = init.minSize;
  prm.instBusy = init.instBusy;
  prm.statEnable = init.statEnable;
  prm.tskPolicy = init.tskPolicy;
  prm.tskPriority = init.tskPriority;
  // The record itself is copied; without one, the field stays zeroed.
  if (init.watchdog) prm.watchdog = *init.watchdog;
  return prm;
}

// Called before this container makes a link, and so before it can have made the shared pool. A
// refusal is logged, and creation goes on.
void delayCpuWorkers() {
  uint32_t on = 1;
  zqyra_sdk_debug_prm_s request{};
  request.cmd = ZQYRA_SDK_DEBUG_THRPOOL_LATE_BINDING;
  request.args = &on;
  request.argCount = 1;
  if (ZQYRA_SDK_Utils_ThrPoolDebug(nullptr, &request) != 0)
    LOG_ERR("pls check utils version if support this function\n");
}

int startHostLink(Container &container, zqyra_sdk_out_data_fn outData) {
  if (!container.hostLinkId.ZQYRA_Container_allocLinkId()) return -1;
  zqyra_sdk_baselink_prm_s prm = container.linkDefaults;
  prm.linkIdx = container.hostLinkId;
  snprintf(prm.name, sizeof prm.name, "Hostlink[%s]", container.name);
  zqyra_sdk_hostlink_s *link = nullptr;
  REQUIRE(ZQYRA_SDK_HostLink_Create(&prm, &link) == 0);
  container.hostLink.reset(link);
  zqyra_sdk_hostlink_out_s out{&container, ZQYRA_SDK_Container_OutCallback, outData};
  // The callback is set by a command to the link, so the link has to be started first.
  if (ZQYRA_SDK_Link_SendCreate(prm.linkIdx, nullptr, 0) != 0) return -1;
  return ZQYRA_SDK_Link_Control(prm.linkIdx, ZQYRA_SDK_LINK_CMD_SET_OUT_CALLBACK, &out, sizeof out, true);
}

int create(const zqyra_sdk_container_init_s &init, Slots **out) {
  REQUIRE(ZQYRA_SDK_Container_CheckVersion(init.version) == 0);
  REQUIRE(init.poolThreads < kMaxPoolThreads);
  if (init.bindPoolThreads == 1) delayCpuWorkers();
  yra::HeapPtr<Container> container = makeOnHeap<Container>(init);
  if (startHostLink(*container, init.outDataCb) != 0) return -1;
  // Comes after the last step that returns an error, so that a container freed by an early return
  // is not in the list.
  enlist(*container);
  *out = &container.release()->slots;
  return 0;
}

// Takes the first channel each time, as the map shrinks under the loop. Delchannel removes the
// channel from the map before it asks the links to delete theirs, so a link's refusal is logged
// and the loop still ends.
void deleteChannels(Container &container) {
  while (container.channels.size() > 0) {
    zqyra_sdk_chl_info_s chl{};
    chl.chnHandle = (*container.channels.begin()).chnHandle;
    if (container.slots.Delchannel(&container.slots, &chl) == 0) continue;
    LOG_WARN("[%s] delete channel %p failed!\n", container.name, chl.chnHandle);
  }
}

// Each link takes frames from the queues of the one before it, so the consumers stop first.
void stopLinks(Container &container) {
  if (ZQYRA_SDK_Link_SendDelete(container.hostLinkId) != 0) {
    LOG_ERR("[%s] delete host link %d failed!\n", container.name, uint32_t{container.hostLinkId});
  }
  // Three links stop in the order 2, 1, 0. The test comes before the decrement, so the unsigned
  // index is never used after wrapping.
  for (uint32_t i = container.linkCount; i-- > 0;) {
    const uint32_t id = container.linkNodes[i].id;
    if (ZQYRA_SDK_Link_SendDelete(id) != 0) LOG_ERR("[%s] delete base link %d failed!\n", container.name, id);
  }
}

}  // namespace

// slots points back to this object, so the container must stay at the address where it was built.
zqyra_sdk_container_priv_s::zqyra_sdk_container_priv_s(const zqyra_sdk_container_init_s &init)
    : slots(slotsOf(this)),
      linkDefaults(linkDefaultsOf(init)),
      diffInoutFactor(init.diffInoutFactor),
      memory(init.name[0] ? nameOf("%.127s", init.name).c_str() : "Container"),
      chnLock(nameOf("Mutex_Chn_%.127s", init.name), init.statEnable),
      putLock(nameOf("Mutex_OutQue_%.127s", init.name), init.statEnable),
      channels("Container_chnKvMap", init.statEnable) {
  yra::copyName(name, init.name);
}

// Asks the link's table and not firstAlgId, so that algorithms which joined a parallel link are
// found too.
bool LinkNode::holds(uint32_t algId) const {
  const std::lock_guard<Mutex> guard(link->tableLock);
  return link->algKvMap.find(algId) != nullptr;
}

// Searches in chain order: if two links hold the algorithm, the earlier one is answered.
LinkNode *yra::pipeline::ZQYRA_Container_FindLink(Container &container, uint32_t algId) {
  for (LinkNode &node : container.links()) {
    if (node.holds(algId)) return &node;
  }
  return nullptr;
}

int ZQYRA_SDK_Container_Create(const zqyra_sdk_container_init_s *init, Slots **out) {
  REQUIRE(init && out);
  if (!init->outDataCb) return REFUSE("No out data callback function.\n");
  *out = nullptr;
  // 0 counts as not filled in and passes with a warning; any other value must match.
  if (init->metabufMaxNum == 0) {
    LOG_WARN("please fill item of metabufMaxNum, Now Check ZQYRA_SDK_METABUF_MAX_BUFS used by app, which is must: %d\n",
             ZQYRA_SDK_METABUF_MAX_BUFS);
  } else if (init->metabufMaxNum != ZQYRA_SDK_METABUF_MAX_BUFS) {
    return REFUSE("ZQYRA_SDK_METABUF_MAX_BUFS used by app must be same as core(%d),but now is:%d\n",
                  ZQYRA_SDK_METABUF_MAX_BUFS, init->metabufMaxNum);
  }
  // Init is counted, so a failed creation gives its count back here, and Destroy does the same for
  // a successful one.
  if (ZQYRA_SDK_Container_Init() != 0) return -1;
  if (guarded([&] { return create(*init, out); }) == 0) return 0;
  ZQYRA_SDK_Container_DeInit();
  return -1;
}

int ZQYRA_SDK_Container_Destroy(Slots *slots) {
  REQUIRE(slots && slots->priv);
  Container *const container = slots->priv;
  // Must come before stopLinks: deleting a channel waits for its frames to come out, and then
  // sends commands to the links.
  deleteChannels(*container);
  delist(*container);
  stopLinks(*container);
  // The record behind `slots` is part of the container, so the owner's pointer ends here too.
  yra::heapDelete(container);
  return ZQYRA_SDK_Container_DeInit() == 0 ? 0 : -1;
}

int ZQYRA_SDK_Container_GetDebugTime(Slots *slots, zqyra_sdk_debug_time_s *out) {
  REQUIRE(slots && slots->priv && out);
  memset(out, 0, sizeof *out);
  for (const LinkNode &node : slots->priv->links()) ZQYRA_BaseLink_GetDebugTime(*node.link, *out);
  return 0;
}
