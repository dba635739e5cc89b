// The configuration sub-commands of a base link: instances, their cameras and their CPUs.
#include "sdk/pipeline/log.h"

#include <algorithm>
#include <mutex>

#include "sdk/pipeline/base_link/instances.h"

namespace yra::pipeline {

namespace {

using TableLock = std::lock_guard<Mutex>;

// Both are values of an `op` field, but in different requests. Any other value means unbind in the
// one and create in the other.
constexpr uint32_t kBind = 1;
constexpr uint32_t kDelete = 1;
constexpr uint32_t kPoolCpus = 16;  // A pool refuses the jobs of any higher one.

Channel *findChannel(Link &link, void *chnHandle, Where where) {
  Channel *const channel = link.chnKvMap.find(chnHandle);
  if (!channel) LOG_ERR_AT(where, "%s chnHandle %p could not found!!!\n", link.name(), chnHandle);
  return channel;
}

const Algorithm *ZQYRA_BaseLink_GetAlgTsk(const Link &link, uint32_t algId) {
  const Algorithm *const alg = link.algKvMap.find(algId);
  if (!alg) LOG_ERR("%s can't find algId:%d\n", link.name(), algId);
  return alg;
}

// The instance is found by its handle alone; cfg.algId only goes into the messages.
int ZQYRA_BaseLink_BindCpu(Link &link, const zqyra_sdk_cfg_bind_cpu_s &cfg) {
  Channel *const channel = findChannel(link, cfg.chnHandle, YRA_HERE);
  if (!channel) return -1;
  Instance *const instance = channel->withHandle(cfg.handle);
  if (!instance) return REFUSE("%s Can't find algHdl:%p for algId:%d\n", link.name(), cfg.handle, cfg.algId);
  // Checked before anything is stored, so a refused CPU leaves the old binding: 15 passes, 16 does
  // not.
  REQUIRE(cfg.cpuId < kPoolCpus || cfg.cpuId == ZQYRA_SDK_ANY_CPU);
  {
    // The camera table prints the CPU of each instance under this lock.
    const TableLock guard(link.tableLock);
    instance->boundCpu = cfg.cpuId;
  }
  LOG_INFO("%s bind algHdl:%p of alg:%d  to cpu:%d\n", link.name(), cfg.handle, cfg.algId, cfg.cpuId);
  // Slots carry the instance's CPU with them, but an exclusive pool has to be told separately. For
  // ZQYRA_SDK_ANY_CPU just the stored value changes.
  if (!instance->exclusivePool || cfg.cpuId == ZQYRA_SDK_ANY_CPU) return 0;
  return ZQYRA_SDK_Utils_ThrPool_BindCpu(instance->exclusivePool.get(), 0, cfg.cpuId) == 0 ? 0 : -1;
}

// A camera is in the list of one instance of an algorithm at most.
int ZQYRA_BaseLink_CheckBindCamera(const Link &link, Channel &channel, const Algorithm &alg,
                                   const zqyra_sdk_cfg_bind_camera_s &cfg) {
  // The whole request is checked before a list is touched, so a conflict at the third camera also
  // keeps the first two from being bound.
  for (uint32_t i = 0; i < cfg.camNum; ++i) {
    const uint32_t camera = cfg.cameras[i];
    // The holder may be another instance of the algorithm than the one in cfg.handle; for an
    // unbind, ZQYRA_BaseLink_UnBindCamera checks the instance itself.
    const Instance *const holder =
        channel.first([&](const Instance &instance) { return instance.alg == &alg && instance.lists(camera); });
    if (cfg.op != kBind && !holder) return REFUSE("algId:%d Can't unbind camera which not binded!\n", alg.algId);
    if (cfg.op != kBind || !holder) continue;
    LOG_WARN("algId:%d cameraId:%d already map to algHndl:%p\n", alg.algId, camera, holder->handle);
    // Both ways refuse; only the message differs, by whether the algorithm follows another one in
    // its chain.
    if (alg.prev) {
      return REFUSE("%s Dont Support bind same camera for alg(%s) which depend prev alg !=NULL\n", link.name(),
                    alg.name);
    }
    return REFUSE("%s Dont Support bind same camera for non-multicam alg(%s)  !=NULL\n", link.name(), alg.name);
  }
  return 0;
}

// Goes over the cameras twice: the first pass makes sure that this instance lists them all, so
// that the second removes either all or none.
int ZQYRA_BaseLink_UnBindCamera(Link &link, Instance &instance, const zqyra_sdk_cfg_bind_camera_s &cfg) {
  for (uint32_t i = 0; i < cfg.camNum; ++i) {
    if (instance.lists(cfg.cameras[i])) continue;
    return REFUSE("%s Unbind cameraId:%d of algId:%d algHdl:%p failed!\n", link.name(), cfg.cameras[i], cfg.algId,
                  cfg.handle);
  }
  for (uint32_t i = 0; i < cfg.camNum; ++i) {
    {
      // Held for each change and released before the logging. The camera table reads the list and
      // its length under the same lock, so it sees both from before or both from after.
      const TableLock guard(link.tableLock);
      uint32_t *const list = instance.cameras.get();
      // std::remove moves the cameras that stay to the front, in their order, and returns their
      // end; its distance from the start is the new count. From 4, 7, 9 without 7 comes 4, 9 and
      // camNum 2. The array keeps its size, and the instance stays Serves::List even when the list
      // is empty.
      instance.camNum = static_cast<uint32_t>(std::remove(list, list + instance.camNum, cfg.cameras[i]) - list);
    }
    LOG_INFO("%s Unbind cameraId:%d of algId:%d algHdl:%p ok!\n", link.name(), cfg.cameras[i], cfg.algId, cfg.handle);
    LOG_WARN("%s alg:%d algHdl:%p UnBind cameraId:%d\n", link.name(), cfg.algId, cfg.handle, cfg.cameras[i]);
  }
  return 0;
}

int addCameras(Link &link, Instance &instance, const zqyra_sdk_cfg_bind_camera_s &cfg) {
  // Compared with the room that is left and not as a sum, since the sum of a very large cfg.camNum
  // and camNum could wrap around and pass.
  if (cfg.camNum > ZQYRA_SDK_CONTAINER_MAX_CAMERAS - instance.camNum) {
    return REFUSE_WARN("Bind too many camera, %d +%d > %d\n ", instance.camNum, cfg.camNum,
                       ZQYRA_SDK_CONTAINER_MAX_CAMERAS);
  }
  for (uint32_t i = 0; i < cfg.camNum; ++i) {
    {
      const TableLock guard(link.tableLock);
      // Made at the first binding and at full size, so later bindings only append and never have
      // to move the list.
      if (!instance.cameras) instance.cameras = link.memHdl.array<uint32_t>(ZQYRA_SDK_CONTAINER_MAX_CAMERAS);
      instance.cameras[instance.camNum++] = cfg.cameras[i];
      // From the first binding on, the list decides which cameras the instance serves, also if it
      // served all before.
      instance.algHdlType = Serves::List;
    }
    LOG_INFO("%s algId:%d algHdl:%p bind cameraId:%d\n", link.name(), cfg.algId, cfg.handle, cfg.cameras[i]);
  }
  return 0;
}

int ZQYRA_BaseLink_BindCamera(Link &link, const zqyra_sdk_cfg_bind_camera_s &cfg) {
  // Must answer 0, not an error: on these links ZQYRA_BaseLink_AddAlgChl takes the camera from the
  // same bindCamera request, which bindNewInstance then passes on to here. A failure would stop it
  // before the CPU is bound.
  if (link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) {
    LOG_WARN("multicam bind cmaeraId should at create time!!!\n");
    return 0;
  }
  REQUIRE(cfg.cameras || cfg.camNum == 0);
  Channel *const channel = findChannel(link, cfg.chnHandle, YRA_HERE);
  // A link with a single algorithm has no camera lists, so the null here turns the request down.
  const Algorithm *const alg = link.single ? nullptr : link.algKvMap.find(cfg.algId);
  if (!channel || !alg || ZQYRA_BaseLink_CheckBindCamera(link, *channel, *alg, cfg) != 0) return -1;
  Instance *const instance = channel->withHandle(cfg.handle);
  if (!instance) return REFUSE("%s Can't find algHdl:%p for algId:%d\n", link.name(), cfg.handle, cfg.algId);
  return cfg.op == kBind ? addCameras(link, *instance, cfg) : ZQYRA_BaseLink_UnBindCamera(link, *instance, cfg);
}

// Reports the first camera of the list only, through the caller's array. ZQYRA_SDK_NO_CAMERA
// stands for an empty list; for an unknown handle the array is left as it was and the answer is
// still 0.
int ZQYRA_BaseLink_GetBindCamera(Link &link, const zqyra_sdk_cfg_bind_camera_s &cfg) {
  REQUIRE(cfg.cameras);
  Channel *const channel = findChannel(link, cfg.chnHandle, YRA_HERE);
  if (!channel) return -1;
  const Instance *const instance = channel->withHandle(cfg.handle);
  if (!instance) return 0;
  cfg.cameras[0] = instance->camNum > 0 ? instance->cameras[0] : ZQYRA_SDK_NO_CAMERA;
  LOG_INFO("%s algId:%d algHdl:%p get bind cameraId:%d\n", link.name(), cfg.algId, cfg.handle, cfg.cameras[0]);
  return 0;
}

int destroy(Link &link, Channel &channel, Instance &instance, zqyra_sdk_cfg_add_algchl_s &cfg) {
  // Fetched before the position may be cleared, because the messages below still need the name.
  const char *const algName = instance.alg->name;
  const int status = deleteInstance(link, channel, instance);
  // A successful delete that is the first half of a replacement keeps the position, so that create
  // can reuse it and its cameraId. A plain delete or a failure frees it.
  if (status != 0 || cfg.op == kDelete) clearPosition(link, instance);
  if (status == 0) {
    LOG_INFO("%s %s destroy algHdl ok for algId:%d\n", link.name(), algName, cfg.algId);
    return 0;
  }
  LOG_ERR("%s %s destroy algHdl:%p failed for algId:%d,ret:%d.\n", link.name(), algName, cfg.handle, cfg.algId, status);
  // The position that had this handle is cleared by now, so the caller must not go on using it.
  cfg.handle = nullptr;
  return -1;
}

bool namesCamera(const zqyra_sdk_cfg_add_algchl_s &cfg) {
  return cfg.bindCamera && cfg.bindCamera->cameras;
}

// Nothing could address a position whose instance was not made, so it is freed.
int create(Link &link, Channel &channel, Instance &position, const Algorithm &alg, zqyra_sdk_cfg_add_algchl_s &cfg) {
  // Outside multi-camera links the instance works by its camera list, which bindNewInstance fills
  // after the creation.
  InstanceRequest request{alg, cfg.param, Serves::List, ZQYRA_SDK_NO_CAMERA, cfg.thread, cfg.exclusive};
  if (link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM)) {
    request.algHdlType = Serves::One;
    // Without a named camera the position's own is kept, which happens only when an instance is
    // replaced: ZQYRA_BaseLink_AddAlgChl refuses a new one that names none.
    request.cameraId = namesCamera(cfg) ? cfg.bindCamera->cameras[0] : position.cameraId;
  }
  const int status = createInstance(link, channel, position, request);
  // Copied out before clearPosition can run, and on failure too, so the old handle of a replaced
  // instance does not stay in cfg.
  cfg.handle = position.handle;
  if (status != 0) {
    clearPosition(link, position);
    return REFUSE("%s  %s createalgHdl failed for algId:%d,ret:%d.\n", link.name(), alg.name, alg.algId, status);
  }
  LOG_INFO("%s %s create  algHdl:%p ok for algId:%d\n", link.name(), alg.name, cfg.handle, alg.algId);
  return 0;
}

// The caller cannot know the new handle beforehand, so it is written into the nested requests;
// their chnHandle and algId are used as given. If a binding fails, the instance stays and
// cfg.handle still names it.
int bindNewInstance(Link &link, const zqyra_sdk_cfg_add_algchl_s &cfg) {
  if (cfg.bindCamera) {
    cfg.bindCamera->handle = cfg.handle;
    if (const int status = ZQYRA_BaseLink_BindCamera(link, *cfg.bindCamera); status != 0) return status;
  }
  if (!cfg.bindCpu) return 0;
  cfg.bindCpu->handle = cfg.handle;
  return ZQYRA_BaseLink_BindCpu(link, *cfg.bindCpu);
}

void setScheduleType(Link &link, uint32_t type) {
  const TableLock guard(link.tableLock);
  // Whatever is not by instance becomes by type, so no third value is ever stored here.
  link.scheduleType = type == ZQYRA_SDK_SCHEDULE_BY_INSTANCE ? type : ZQYRA_SDK_SCHEDULE_BY_TYPE;
}

// With a handle the instance is deleted or, for any other op, replaced at its position; without
// one a new instance is made at a free position. The checks all come before destroy, so a refused
// request changes nothing.
int ZQYRA_BaseLink_AddAlgChl(Link &link, zqyra_sdk_cfg_add_algchl_s &cfg) {
  Channel *const channel = findChannel(link, cfg.chnHandle, YRA_HERE);
  if (!channel) return -1;
  Instance *const position = cfg.handle ? channel->withHandle(cfg.handle) : channel->freePosition();
  if (!position) {
    return REFUSE("%s Can't add algchl for algId:%d %p algCnt:%d idx:%d\n", link.name(), cfg.algId, cfg.handle,
                  channel->algChlNum, kMaxInstances);
  }
  const Algorithm *const alg = ZQYRA_BaseLink_GetAlgTsk(link, cfg.algId);
  if (!alg) return -1;
  // A replacement has to be of the same algorithm as the instance that the handle names.
  REQUIRE(!cfg.handle || position->alg == alg);
  if (!cfg.handle && cfg.op == kDelete) return REFUSE("delete algHdl is null.\n");
  if (!cfg.handle && link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) && !namesCamera(cfg)) {
    return REFUSE_WARN("Should use pPrm->bindCamera->cameraId to set cameraId\n");
  }

  if (cfg.handle && destroy(link, *channel, *position, cfg) != 0) return -1;
  if (cfg.op == kDelete) return 0;
  if (create(link, *channel, *position, *alg, cfg) != 0) return -1;
  // Planning by type gives all frames to the first instance of each algorithm, so a second one, or
  // one with a camera list, gets its proper frames only when planned by instance.
  setScheduleType(link, ZQYRA_SDK_SCHEDULE_BY_INSTANCE);
  return bindNewInstance(link, cfg);
}

// A handle picks one instance; a null handle means all instances of cfg.algId in the channel, and
// finding none of them is no error.
int ZQYRA_BaseLink_SetAlgEn(Link &link, const zqyra_sdk_cfg_alg_en_s &cfg) {
  Channel *const channel = findChannel(link, cfg.chnHandle, YRA_HERE);
  if (!channel) return -1;
  if (cfg.handle && !channel->withHandle(cfg.handle)) {
    return REFUSE("%s Invalid algHdl:%p of algId:%d \n", link.name(), cfg.handle, cfg.algId);
  }
  for (Instance &instance : *channel) {
    if (cfg.handle ? instance.handle != cfg.handle : !instance.is(cfg.algId)) continue;
    setBypass(link, instance, !cfg.enable);
    LOG_WARN("%s set instance:%p of algId:%d En:%d!\n", link.name(), instance.handle, cfg.algId, cfg.enable);
  }
  if (!cfg.handle) LOG_WARN("%s  bypass[%d] all alghdl of algId:%d !\n", link.name(), !cfg.enable, cfg.algId);
  return 0;
}

int ZQYRA_BaseLink_SetSchedule(Link &link, uint32_t type) {
  LOG_WARN(" %s Change schedule type from %d to %d (0:by algType 1: by algHdl)\n", link.name(), link.scheduleType,
           type);
  setScheduleType(link, type);
  return 0;
}

// A null cfg.handle addresses all instances of the algorithm. The answer is that of the last one
// configured, or -1 when none matched.
int ZQYRA_BaseLink_ConfigAlgHdl(Link &link, const zqyra_sdk_cfg_alghdl_s &cfg) {
  if (cfg.algId == 0) return REFUSE("%s invalid algId:%d\n", link.name(), cfg.algId);
  Channel *const channel = link.chnKvMap.find(cfg.chnHandle);
  if (!channel) return REFUSE("chnHandle %p could not found!!!\n", cfg.chnHandle);
  int status = -1;
  for (Instance &instance : *channel) {
    if (!instance.is(cfg.algId) || (cfg.handle && instance.handle != cfg.handle)) continue;
    // Ends the whole command; instances at earlier positions have been configured by then.
    if (!instance.handle) return REFUSE("%s invalid algHdl:%p for algId:%d\n", link.name(), instance.handle, cfg.algId);
    status = controlInstance(instance, cfg.param);
    if (instance.alg->Control) continue;
    LOG_ERR("%s Configure failed for algId[%u] algHdl[%p]!\n", link.name(), cfg.algId, instance.handle);
  }
  return status;
}

}  // namespace

int ZQYRA_BaseLink_MsgConfig(Link &link, zqyra_sdk_container_cfg_s &cfg) {
  switch (cfg.cfgCmd) {
    case ZQYRA_SDK_CONTAINER_CMD_BIND_CPU:
      return ZQYRA_BaseLink_BindCpu(link, cfg.bindCpu);
    case ZQYRA_SDK_CONTAINER_CMD_BIND_CAMERA:
      return ZQYRA_BaseLink_BindCamera(link, cfg.bindCamera);
    case ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL:
      return ZQYRA_BaseLink_AddAlgChl(link, cfg.addAlgChl);
    case ZQYRA_SDK_CONTAINER_CMD_SET_ALG_EN:
      return ZQYRA_BaseLink_SetAlgEn(link, cfg.algEn);
    case ZQYRA_SDK_CONTAINER_CMD_SET_SCHEDULE:
      return ZQYRA_BaseLink_SetSchedule(link, cfg.scheduleType);
    case ZQYRA_SDK_CONTAINER_CMD_CONFIG_ALGHDL:
      return ZQYRA_BaseLink_ConfigAlgHdl(link, cfg.configAlgHdl);
    case ZQYRA_SDK_CONTAINER_CMD_GET_BIND_CAMERA:
      return ZQYRA_BaseLink_GetBindCamera(link, cfg.bindCamera);
    default:
      LOG_WARN("%s UnSupport cmd:%d\n", link.name(), cfg.cfgCmd);
      // An unknown sub-command is only warned about, so the sender sees success.
      return 0;
  }
}

}  // namespace yra::pipeline
