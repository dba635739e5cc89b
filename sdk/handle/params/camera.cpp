// The sets about a camera itself: what it delivers, its regions, its caches and its end.
#include "sdk/core/osa/osa_time.h"
#include "sdk/handle/cameras.h"
#include "sdk/handle/params/params.h"
#include "sdk/handle/results/results.h"

namespace yra::opu {

namespace {

AlgControl flushOf(uint32_t camera) {
  return control(12, ZQYRA_SDK_OD_CONTROL_FLUSH, camera, nullptr);
}

void ZQYRA_OPU_FlushAlgCacheByAlgID(Obj &obj, Channel &channel, uint32_t camera, AlgId id) {
  if (const AlgMask mask = obj.algorithms(); !mask.isOn(id))
    return void(OPU_WARN("ObjMsk:0x%llx, algMsk:0x%llx, alg_id:%d not found ", bits(obj.caps.func_mask),
                         bits(mask.words[0]), id));
  OPU_WARN("flush channel, camera_id: %d, alg_id: %d", camera, id);
  AlgControl payload = flushOf(camera);
  ChannelRequest request(obj, channel);
  request.add(id, camera, &payload);
  if (const int status = request.config()) OPU_WARN("config_channel return error code: %d", status);
}

void flushAlgorithms(Obj &obj, Channel &channel, uint32_t camera, Where where) {
  AlgControl payload = flushOf(camera);
  ChannelRequest request(obj, channel);
  for (uint32_t id = OPU_ALGID_OD; id < OPU_ALGID_COUNT; ++id) {
    if (id != OPU_ALGID_MOTION_DETECTION && !obj.pipeline.hasPartOf(id)) {
      request.add(id, camera, &payload);
    } else if (const int status = ZQYRA_OPU_UpdateBindPartAlgPrm(obj, static_cast<AlgId>(id), camera, payload)) {
      OPU_WARN_AT(where, "flush cmmerd_id: %d alg_id: %d cache failed, ret: %d", camera, id, status);
    }
  }
  if (const int status = request.config()) OPU_WARN_AT(where, "config_channel return error code: %d", status);
}

// What was set for a camera, of which no frame needs to have come.
void forgetSets(Obj &obj, uint32_t camera) {
  if (RegionFilters *const row = ZQYRA_OPU_FindRegionFilterCacheSlot(obj, camera))
    row->table = {ZQYRA_SDK_NO_CAMERA, 0, {}};
  obj.imageInfos.removeIf([=](const zqyra_kmt_image_info_t &info) { return info.image_info.camera_id == camera; });
}

// Only the application can end this wait, and the handle is locked meanwhile, so it has a limit.
bool awaitRelease(Obj &obj, uint32_t camera, Where where) {
  constexpr uint64_t kLimitMs = 10000;
  const uint64_t deadline = ZQYRA_SDK_Osa_GetMonotonicMs() + kLimitMs;
  for (uint32_t look = 0; const auto frame = obj.pools->inFlight.anyOf(camera); ++look) {
    if (look >= 10 && look % 10 == 0)
      OPU_WARN_AT(where, "CID:%d FID:%d addr1:%p  has not been released, wait for img release ...", camera,
                  frame->frameId, frame->plane);
    if (ZQYRA_SDK_Osa_GetMonotonicMs() >= deadline) return false;
    ZQYRA_SDK_Osa_Msleep(100);
  }
  return true;
}

// The end of a camera: its instances, its bindings, its sets and its place go, or it stays as it is. Results hold
// nothing of these, so they may still be out.
int disable(Obj &obj, uint32_t camera, bool afterRelease, Where where) {
  if (!obj.pipelineCreated) return OPU_INIT_FIRST(kFailed);
  Channel *const channel = ZQYRA_OPU_GetChannel(obj, camera);
  if (!channel) return forgetSets(obj, camera), 0;
  ZQYRA_OPU_FlushAlgCacheByAlgID(obj, *channel, camera, OPU_ALGID_OD_YRA_CNN);
  OPU_WARN_AT(where, "delete channel , camera id %d", camera);
  if (afterRelease && !awaitRelease(obj, camera, where))
    return OPU_FAIL_AT(where, kFailed, "camera id %d has results that are not released, it stays", camera);
  if (const int status = ZQYRA_OPU_UpdateChannel(obj, *channel, ZQYRA_OPU_GetImageInfo(obj, camera), obj.algorithms(),
                                                 Update::kDelete))
    return status;
  if (const int status = unbindCamera(obj, *channel, camera)) return status;
  forgetSets(obj, camera);
  obj.pools->keptSets.erase(camera);
  obj.debug.cameras.erase(camera);
  return ZQYRA_OPU_DelChannel(obj, camera);
}

// A filter for all types replaces the others, one for a type that type's. The room's size when there is no place.
uint32_t entryFor(zqyra_sdk_region_table_s &table, uint32_t type) {
  if (type == 0) table.count = 0;
  uint32_t entry = 0;
  while (entry < table.count && table.entries[entry].filter_type != type) ++entry;
  return entry;
}

}  // namespace

int ZQYRA_OPU_UpdateAlgorithm_SetImageInfo(Obj &obj, zqyra_kmt_set_image_info_t &set) {
  if (!set.pimage) return OPU_FAIL(kBadParam, "pimage is NULL!");
  const zqyra_image_info_tag &picture = set.pimage->image_info;
  for (zqyra_kmt_image_info_t &known : obj.imageInfos)
    if (known.image_info.camera_id == picture.camera_id) return known = *set.pimage, 0;
  if (obj.imageInfos.size() == static_cast<uint32_t>(obj.caps.max_channel_nr))
    return OPU_FAIL(kBadParam, "Save too many video info!");
  const zqyra_kmt_image_info_t &info = obj.imageInfos.add(*set.pimage);
  OPU_WARN("Set image info:CID:%d, cp:%d, hw:[%d %d], stri:%d, fps:%d, light:%d, lens%d", picture.camera_id,
           picture.color_space, picture.height, picture.width, picture.stride, info.fps, info.light, info.lens);
  return 0;
}

int ZQYRA_OPU_UpdateAlgorithm_SetRegionFilter(Obj &obj, zqyra_kmt_region_filter_t &set) {
  if (!obj.pipelineCreated) return OPU_INIT_FIRST(kFailed);
  RegionFilters *const row = ZQYRA_OPU_FindRegionFilterCacheSlot(obj, set.camera_id);
  if (!row) return OPU_FAIL(kFailed, "camID error or channel if full ! camID : %d", set.camera_id);
  const uint32_t entry = entryFor(row->table, set.filter_type);
  if (entry == ZQYRA_SDK_MAX_REGION_FILTERS) return OPU_FAIL(kFailed, "camID : %d fltIdx=: %d", set.camera_id, -1);
  OPU_WARN("region filter update, cam id %d filter type == %d", set.camera_id, set.filter_type);
  if (set.region_detect) OPU_WARN("detect region num %d", set.region_detect->polygon_num);
  if (set.region_mask) OPU_WARN("mask region num %d", set.region_mask->polygon_num);
  row->set(entry, set);
  row->table.count = std::max(row->table.count, entry + 1);
  return 0;
}

int ZQYRA_OPU_UpdateAlgorithm_FlushAlgCache(Obj &obj, zqyra_kmt_flush_cache_t &set) {
  if (!obj.container) return OPU_FAIL(kBadParam, "parameter pObj(%p) or pFlushParam(%p) is null", ptr(&obj), ptr(&set));
  Channel *const channel = ZQYRA_OPU_GetChannel(obj, set.camera_id);
  if (!channel) return OPU_FAIL(kNoChannel, "chnHanle is NULL!");
  if (set.camera_id < 0) return OPU_WARN("Flush option for camera id %d invalid", set.camera_id), kBadParam;
  OPU_WARN("flush channel, cam id %d", set.camera_id);
  if (set.option == 0 || set.option & 2) flushAlgorithms(obj, *channel, set.camera_id, YRA_HERE);
  OPU_WARN("Flush finished of camera id %d", set.camera_id);
  return 0;
}

int ZQYRA_OPU_Process_FlushAlgCache(Obj &obj, uint32_t camera) {
  zqyra_kmt_flush_cache_t set{};
  set.head = {sizeof set, ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_FLUSH_ALG_CACHE};
  set.camera_id = camera;
  const int status = ZQYRA_OPU_UpdateAlgorithm_FlushAlgCache(obj, set);
  if (status != 0) OPU_ERR("flush channel(%d) failed, return %d", camera, status);
  return status;
}

int ZQYRA_OPU_UpdateAlgorithm_DisableChannel(Obj &obj, zqyra_kmt_enable_channel_t &set) {
  if (set.disable != 1) return 0;
  const std::unique_lock<TurnLock> turn = ZQYRA_OPU_Process_ReleaseSyncResults(obj, set.camera_id);
  const HandleLock guard(obj.lock);
  const int status = disable(obj, set.camera_id, obj.isVideo(), YRA_HERE);
  if (status == 0) obj.waitingCalls.lose(set.camera_id);
  return status;
}

void disableEndedCameras(Obj &obj, const CameraList &cameras) {
  const HandleLock guard(obj.lock);
  for (const uint32_t camera : cameras) {
    OPU_WARN("camera id %d is last frame, flushing...", camera);
    disable(obj, camera, false, YRA_HERE);
    OPU_WARN("camera id %d is last frame, flush end", camera);
  }
}

}  // namespace yra::opu
