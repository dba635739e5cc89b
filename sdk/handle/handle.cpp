// The creation and the destruction of a handle.
#include "sdk/handle/handle.h"

#include <mutex>

#include "sdk/handle/container.h"
#include "sdk/handle/library.h"
#include "sdk/handle/results/results.h"
#include "sdk/handle/slots.h"

namespace yra::opu {

namespace {

// A slot's function behind the guard against exceptions.
template <auto kFunction, class... Args>
int slot(Args... args) {
  return guarded([&] { return kFunction(args...); });
}

void fillSlots(yra_handle_t &handle) {
  zqyra_common_interface_t &itf = handle.common_itf;
  itf.UpdateVideoInfo = slot<ZQYRA_OPU_UpdateVideoInfo>;
  itf.SetEnable = slot<ZQYRA_OPU_SetEnable>;
  itf.SetParamConsole = slot<ZQYRA_OPU_SetParamConsole>;
  itf.UpdateRuleInfo = slot<ZQYRA_OPU_UpdateRuleInfo>;
  itf.UpdateSceneInfo = slot<ZQYRA_OPU_UpdateSceneInfo>;
  itf.UpdateAlgorithmInfo = slot<ZQYRA_OPU_UpdateAlgorithmInfo>;
  itf.DestoryHandle = slot<ZQYRA_OPU_DestoryHandle>;
  itf.DebugRt = slot<ZQYRA_OPU_DebugRt>;
  itf.RegDebugCb = slot<ZQYRA_OPU_RegDebugCb>;
  itf.GetVersion = slot<ZQYRA_OPU_GetVersion>;
  itf.RegLogWrite = slot<ZQYRA_OPU_RegLogWrite>;
  handle.ProcessImageMulti = slot<ZQYRA_OPU_ProcessImageMulti>;
  handle.RegProcessDoneCallBack = slot<ZQYRA_OPU_RegProcessDoneCallBack>;
  handle.RegReleaseImageCallBack = slot<ZQYRA_OPU_RegReleaseImageCallBack>;
  handle.RegInputSignalCallBack = slot<ZQYRA_OPU_RegInputSignalCallBack>;
  handle.GetResults = slot<ZQYRA_OPU_GetResults>;
  handle.ReleaseResults = slot<ZQYRA_OPU_ReleaseResults>;
  handle.GetResultsV2 = slot<ZQYRA_OPU_GetResultsV2>;
  handle.RegResultMemCallBack = slot<ZQYRA_OPU_RegResultMemCallBack>;
  handle.RegInputSPCallBack = slot<ZQYRA_OPU_RegInputSPCallBack>;
}

int ZQYRA_OPU_CheckCaps(zqyra_kmt_caps_t &caps) {
  if (!ZQYRA_OPU_GetGlobal().inited) return OPU_FAIL(kBadParam, "Not initialized yet, call ZQYRA_KMT_Init first!");
  if (caps.batch_size < 1 || caps.batch_size > kMaxBatch)
    return OPU_FAIL(kBadParam, "pCap->batch_size %d must between (0, %d]! ", caps.batch_size, kMaxBatch);
  if (caps.max_channel_nr < 1 || caps.max_channel_nr > ZQYRA_KMT_MAX_CHANNELS)
    return OPU_FAIL(kBadParam, "pCap->max_channel_nr %d must > 0 and < %d ", caps.max_channel_nr, kMaxCameras);
  if (caps.byte_size != sizeof caps)
    return OPU_FAIL(kBadParam, "input param byte_size %d of pCap is illegal", caps.byte_size);
  if (caps.max_rule_nr < 1 || caps.max_rule_nr > kMaxRules) {
    OPU_WARN("max rule(%d) error, use default:%d", caps.max_rule_nr, kMaxRules);
    caps.max_rule_nr = kMaxRules;
  }
  if (caps.max_alert_nr < 1 || caps.max_alert_nr > kMaxAlerts) {
    OPU_WARN("max alert(%d) error, use default:%d", caps.max_alert_nr, kMaxAlerts);
    caps.max_alert_nr = kMaxAlerts;
  }
  caps.caps_checked = 1;
  const int status = guarded([&] { return ZQYRA_OPU_CheckCapsWithCfg(caps.cfg_file, caps); });
  if (status != 0) OPU_ERR("Check caps with cfg failed, status:%d", status);
  return status;
}

// Takes one of the process's places for a handle, and tells the serial number.
std::optional<uint32_t> takePlace() {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  const OsaLock guard(global.lock);
  if (global.handleCount == kMaxHandles) return std::nullopt;
  ++global.handleCount;
  return global.handle_serial;
}

void freePlace() {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  const OsaLock guard(global.lock);
  --global.handleCount;
}

void list(Obj &obj) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  const OsaLock guard(global.lock);
  ++global.handle_serial;
  global.handles[global.listed++] = &obj;
  registerHandleCommands(obj);
}

// Null for an interface that is no living handle's; it is not followed.
Obj *unlist(const zqyra_common_interface_t *itf) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  if (!global.inited) return nullptr;
  const OsaLock guard(global.lock);
  Obj **const end = global.handles + global.listed;
  Obj **const found = std::find_if(global.handles, end, [=](Obj *obj) { return &obj->handle.common_itf == itf; });
  if (found == end) return nullptr;
  Obj *const obj = *found;
  std::move(found + 1, end, found);
  unregisterHandleCommands(*obj, --global.listed == 0);
  return obj;
}

int createSemaphore(Obj &obj) {
  zqyra_osa_sem_prm_s prm{};
  prm.statFlag = 1;
  prm.maxCount = 1;
  copyName(prm.name, "OPU_sem");
  return ZQYRA_SDK_Osa_SemCreate(obj.sync.packed.slot(), &prm);
}

int build(Obj &obj, const zqyra_kmt_caps_t &caps, uint32_t serial, Where where) {
  char name[64];
  snprintf(name, sizeof name, "OpuHandle%d.Scene0x%x", serial, caps.pipeline_type);
  if (const int status = obj.memory.create(name))
    return OPU_FAIL_AT(where, status, "create OPU mem handle failed, status:%d", status);
  if (const int status = obj.lock.create("Mutex_opu_channel1"))
    return OPU_FAIL_AT(where, status, "create OPU obj lock failed, status:%d", status);
  if (const int status = obj.feedLock.create("Mutex_opu_feed"))
    return OPU_FAIL_AT(where, status, "create OPU feed lock failed, status:%d", status);
  if (const int status = createSemaphore(obj))
    return OPU_FAIL_AT(where, status, "create OPU sem failed, status:%d", status);
  if (const int status = guarded([&] { return ZQYRA_OPU_GetCfgs(caps.cfg_file, obj.cfgAsRead); }))
    return OPU_FAIL_AT(where, status, "get cfg failed, status:%d", status);
  obj.cfg = obj.cfgAsRead;
  obj.sensitivity = obj.cfg.alg_sensitivity;
  obj.caps = caps;
  const zqyra_utils_log_ctrl_s levels{ZQYRA_LOG_CTRL_MASK, &obj.cfg.loglevel};
  ZQYRA_SDK_Utils_Log2File_init(&levels);

  obj.handle.obj = &obj;
  fillSlots(obj.handle);
  obj.channelCount = obj.cfg.container_channels;
  for (Channel &channel : obj.channels) channel.obj = &obj;
  if (obj.cfg.debug == 1) startDebugging(obj);
  return 0;
}

// The pipeline goes before the results, so that none is packed after the last has been released.
void endFrames(Obj &obj, Where where) {
  deleteContainerChannels(obj, obj.channelCount, where);
  if (const int status = ZQYRA_OPU_DeleteContainer(obj))
    OPU_ERR_AT(where, "delete container(%p) failed, status:%d", ptr(obj.container), status);
  releaseAllResults(obj);
  ZQYRA_OPU_FreeResultQues(obj);
}

void ZQYRA_OPU_FreeKMTHandleMemory(Obj *obj) {
  if (obj) stopDebugging(*obj);
  heapDelete(obj);
  freePlace();
}

}  // namespace

void Callback::set(const zqyra_kmt_cb_info_t &callback) {
  std::lock_guard<Mutex> guard(lock_);
  callback_ = callback;
}

zqyra_kmt_cb_info_t Callback::get() const {
  std::lock_guard<Mutex> guard(lock_);
  return callback_;
}

}  // namespace yra::opu

using namespace yra::opu;

int ZQYRA_KMT_CreateHandle(yra_handle_t **handle, zqyra_kmt_caps_t *caps) {
  if (!handle || !caps)
    return OPU_FAIL(kBadParam, "parameter ppInterface(%p) or pCap(%p) is null", ptr(handle), ptr(caps));
  if (const int status = ZQYRA_OPU_CheckCaps(*caps))
    return *handle = nullptr, OPU_FAIL(status, "Check caps failed, status:%d", status);
  const std::optional<uint32_t> serial = takePlace();
  if (!serial) return *handle = nullptr, OPU_WARN("create OPU handle nums over!"), kFailed;

  Obj *const obj = yra::heapNew<Obj>();
  const int status = obj ? guarded([&, where = YRA_HERE] { return build(*obj, *caps, *serial, where); })
                         : OPU_FAIL(kFailed, "malloc for OPU Obj failed");
  if (status != 0) return ZQYRA_OPU_FreeKMTHandleMemory(obj), status;
  OPU_WARN(
      "create OPU handle with pipeline:0x%x source_mode:%d,schedule_mode:%d,sub_solu_type:%x max channel nr:%d, "
      "container channel num:%d, max alert nr:%d, max rule nr:%d chip_id:%d sucess!\n\t OPU handle:%p , common_itf:%p, "
      "pObj:%p, channel:%p",
      caps->pipeline_type, caps->source_mode, caps->schedule_mode, caps->sub_solu_type, caps->max_channel_nr,
      obj->channelCount, caps->max_alert_nr, caps->max_rule_nr, caps->chip_id, ptr(&obj->handle),
      ptr(&obj->handle.common_itf), ptr(obj), ptr(&obj->channels[0]));
  guarded([=] { list(*obj); });
  *handle = &obj->handle;
  return 0;
}

int ZQYRA_OPU_DestoryHandle(zqyra_common_interface_t *itf) {
  if (!itf) return OPU_FAIL(kBadParam, "parameter itf  is NULL! Destroy OPU handle fail");
  Obj *const obj = unlist(itf);
  if (!obj) return OPU_FAIL(0, "Destroy when uncreate!");
  if (obj->pipelineCreated) endFrames(*obj, YRA_HERE);
  ZQYRA_OPU_FreeKMTHandleMemory(obj);
  return 0;
}
