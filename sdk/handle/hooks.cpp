// The slots that register callbacks, switch the handle on and off and report versions, and those that are not
// supported.
#include <cstring>
#include <mutex>

#include "algutils/include/alg_log.h"
#include "sdk/core/debug_cmd.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/utils/utils_thrpool.h"
#include "sdk/handle/container.h"
#include "sdk/handle/library.h"
#include "sdk/handle/results/results.h"
#include "sdk/handle/slots.h"

using namespace yra;
using namespace yra::opu;

namespace {

int registerCallback(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback, Callback Obj::*which, const char *name,
                     Where where) {
  if (!handle || !callback)
    return OPU_FAIL_AT(where, kBadParam, "parameter itf(%p) or cbInfo(%p) is null", ptr(handle), ptr(callback));
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(handle);
  if (!obj) return OPU_FAIL_AT(where, kBadParam, "OPU Obj cannot be null");
  OPU_WARN_AT(where, "register %s callback, kmt interface %p, opu obj %p, func ptr %p", name, ptr(handle), ptr(obj),
              ptr(callback->func.process_done));
  (obj->*which).set(*callback);
  return 0;
}

template <class T>
T readSetting(T zqyra_opu_global_s::*setting) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  std::lock_guard<Mutex> guard(global.settingsLock);
  return global.*setting;
}

int ZQYRA_OPU_LogWrite(uint32_t, uint32_t colour, const char *format, va_list args) {
  const zqyra_kmt_log_cb_t log = readSetting(&zqyra_opu_global_s::logWriter);
  if (!log.writer) return kBadParam;
  va_list copy;
  va_copy(copy, args);
  const int status = guarded([&] { return log.writer(log.context, colour, format, copy); });
  va_end(copy);
  // The core sends what is logged from inside a writer to the console.
  if (status != 0) OPU_ERR("log write callback function calls failed, status:%d", status);
  return status;
}

int ZQYRA_Debug_ExceptCbAdapter(void *, zqyra_osa_except_info_s *report) {
  const zqyra_kmt_except_cb_t saved = readSetting(&zqyra_opu_global_s::exceptCb);
  zqyra_kmt_except_info_t info{report->pid, report->tid, report->jobId, report->jobName, report->elapsedMs, {}};
  return saved.callback ? guarded([&] { return saved.callback(saved.arg, &info); }) : 0;
}

int ZQYRA_Debug_RegCb(const zqyra_kmt_except_cb_t &record) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  {
    std::lock_guard<Mutex> guard(global.settingsLock);
    global.exceptCb = record;
  }
  OPU_WARN("Please Use zqyra_common_interface_t::RegisterExceptionCb() instead!");
  const zqyra_osa_except_cb_s adapter{ZQYRA_Debug_ExceptCbAdapter, nullptr, record.interval_ms, record.timeout_ms, {}};
  return ZQYRA_SDK_Utils_ThrPool_RegExceptCb(&adapter);
}

int drain(Obj &obj, Where where) {
  OPU_WARN_AT(where, "Start flush data...");
  for (uint32_t i = 0; i < obj.channelCount; ++i) {
    OPU_WARN_AT(where, "Flush container(%p) channel (%d/%p)...", ptr(obj.container), i, ptr(&obj.channels[i]));
    if (const int status = flushContainerChannel(obj, obj.channels[i]); status < 0)
      return OPU_FAIL_AT(where, status, "Flush channel failed, status:%d", status);
  }
  if (obj.isSync()) ZQYRA_OPU_Process_ReleaseSyncResults(obj);
  // Frames that come after another thread has enabled the handle again are none of this call's business.
  while (!obj.pools->inFlight.empty() && obj.enabled == 0) ZQYRA_SDK_Osa_Msleep(100);
  OPU_INFO_AT(where, "Flush data end!");
  return 0;
}

int queryFeatureVersions(Obj &obj, Where where) {
  constexpr uint32_t kGetFeatureVersions = 15;
  zqyra_feature_version_array_t answer{};
  answer.byte_size = sizeof answer;
  AlgControl control = command(kGetFeatureVersions, &answer);
  ChannelRequest request(obj, obj.channels[0]);
  request.add(OPU_ALGID_CBIR_P, 0, &control);
  if (const int status = request.config()) {
    if (status < 0) OPU_WARN_AT(where, "Get feature version failed status=%d", status);
    return status;
  }
  const int32_t count = answer.entries ? std::max(answer.entry_num, 0) : 0;
  obj.featureVersionEntries = obj.memory.alloc<zqyra_feature_version_t>(count);
  zqyra_feature_version_t *const kept = obj.featureVersionEntries.get();
  if (!kept) return OPU_FAIL_AT(where, kFailed, "malloc for feature version failed");
  const auto isNamed = [](const zqyra_feature_version_t &entry) { return entry.name[0] != 0; };
  const auto named = static_cast<int32_t>(std::copy_if(answer.entries, answer.entries + count, kept, isNamed) - kept);
  obj.featureVersions = {sizeof answer, kept, named, {}};
  return 0;
}

}  // namespace

int ZQYRA_OPU_RegProcessDoneCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback) {
  return registerCallback(handle, callback, &Obj::processDone, "processdone", YRA_HERE);
}

int ZQYRA_OPU_RegReleaseImageCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback) {
  return registerCallback(handle, callback, &Obj::releaseImage, "release image", YRA_HERE);
}

int ZQYRA_OPU_RegInputSignalCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback) {
  return registerCallback(handle, callback, &Obj::inputSignal, "inputsignal", YRA_HERE);
}

int ZQYRA_OPU_UpdateVideoInfo(zqyra_common_interface_t *itf, const void *video) {
  if (!itf || !video) return OPU_FAIL(kBadParam, "parameter itf(%p) or pVideo(%p) is null", ptr(itf), video);
  return OPU_WARN("Not support this function"), 0;
}

int ZQYRA_OPU_UpdateSceneInfo(zqyra_common_interface_t *itf, const void *scene) {
  if (!itf || !scene) return OPU_FAIL(kBadParam, "parameter itf(%p) or pScene(%p) is null", ptr(itf), scene);
  return OPU_WARN("Not support this function"), 0;
}

int ZQYRA_OPU_RegResultMemCallBack(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback) {
  if (!handle || !callback)
    return OPU_FAIL(kBadParam, "parameter itf(%p) or cbInfo(%p) is null", ptr(handle), ptr(callback));
  return OPU_WARN("OPU not support get result memory callback yet"), 0;
}

int ZQYRA_OPU_RegInputSPCallBack(yra_handle_t *handle, const void *record) {
  if (!handle || !record) return OPU_FAIL(kBadParam, "param error!");
  return OPU_WARN("OPU not support sp yet"), 0;
}

int ZQYRA_OPU_RegLogWrite(zqyra_common_interface_t *itf, const zqyra_kmt_log_cb_t *record) {
  if (!itf || !record) return OPU_FAIL(kBadParam, "parameter itf(%p) or pCba(%p) is null", ptr(itf), ptr(record));
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  const OsaLock oneAtATime(global.lock);
  {
    std::lock_guard<Mutex> guard(global.settingsLock);
    global.logWriter = *record;
    global.logWriterSet = true;
  }
  const zqyra_alg_log_output_s output{record->writer, record->context};
  ZQYRA_ALG_Log_RegOutput(&output);
  const zqyra_utils_log_write_fn writer = ZQYRA_OPU_LogWrite;
  return ZQYRA_SDK_Utils_LogRegister(&writer);
}

int ZQYRA_OPU_DebugRt(zqyra_common_interface_t *, uint32_t argc, char **argv) {
  if (argc > INT32_MAX || (argc > 0 && (!argv || std::count(argv, argv + argc, nullptr) > 0)))
    return OPU_FAIL(kBadParam, "parameter argc(%u) or argv(%p) is invalid", argc, ptr(argv));
  return ZQYRA_SDK_DebugRt(argc, argv);
}

int ZQYRA_OPU_RegDebugCb(zqyra_common_interface_t *, zqyra_kmt_except_cb_t *const *record) {
  if (!record || !*record) return OPU_FAIL(kBadParam, "param error!");
  return ZQYRA_Debug_RegCb(**record);
}

int ZQYRA_OPU_SetEnable(zqyra_common_interface_t *itf, uint32_t enable) {
  if (!itf) return OPU_FAIL(kBadParam, "param itf(%p) is null", ptr(itf));
  if (!ZQYRA_OPU_GetGlobal().inited) return OPU_FAIL(kNotCreated, "OPU has not Init!!!");
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(itf);
  if (!obj) return OPU_FAIL(kBadParam, "Get OPU Obj failed");
  if (!obj->pipelineCreated)
    return OPU_FAIL(kNotCreated,
                    "Container haven't create yet, please call updateAlgorithm with cmd "
                    "ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT first");
  {
    const HandleLock guard(obj->lock);
    if (!obj->enabled == !enable) return OPU_WARN("Current enable state already be %d", obj->enabled.load()), 0;
    obj->enabled = enable;
  }
  if (enable == 0) return drain(*obj, YRA_HERE);
  OPU_WARN("Set process enable");
  return 0;
}

int ZQYRA_OPU_SetParamConsole(zqyra_common_interface_t *itf, const char *command) {
  if (!itf || !command) return OPU_FAIL(kBadParam, "parameter itf(%p) or command(%p) is null", ptr(itf), ptr(command));
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(itf);
  if (!obj) return OPU_FAIL(kBadParam, "Get OPU Obj failed");
  if (!strstr(command, "perf_rep")) return 0;
  ZQYRA_OPU_SaveAlgMem(*obj);
  ZQYRA_OPU_SaveAlgTime(*obj);
  return 0;
}

int ZQYRA_OPU_GetVersion(zqyra_common_interface_t *itf, zqyra_kmt_handle_version_t *version) {
  if (!itf || !version) return OPU_FAIL(kBadParam, "parameter itf(%p) or pVersion(%p) is null", ptr(itf), ptr(version));
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(itf);
  if (!obj) return OPU_FAIL(kBadParam, "Get OPU Obj failed");
  version->byte_size = 64;
  version->version = 0x02020000;
  ZQYRA_GetSdkVersion(&version->sdk_version);
  ZQYRA_GetAlgPackageVersion(&version->alg_package);
  if (!obj->pipelineCreated) return OPU_FAIL(kBadParam, "Call alg static param init first!");
  if (!obj->algorithms().isOn(OPU_ALGID_CBIR_P)) return 0;
  const HandleLock guard(obj->lock);
  if (const int status = obj->featureVersions.entries ? 0 : queryFeatureVersions(*obj, YRA_HERE)) return status;
  version->feature_version = &obj->featureVersions;
  return 0;
}
