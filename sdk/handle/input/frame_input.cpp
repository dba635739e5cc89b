// ProcessImageMulti: pictures are checked, given a channel and a frame record, and put into the container.
#include <mutex>

#include "sdk/handle/cameras.h"
#include "sdk/handle/input/frame_messages.h"
#include "sdk/handle/params/params.h"
#include "sdk/handle/results/results.h"
#include "sdk/handle/slots.h"

using namespace yra;
using namespace yra::opu;

namespace {

using Picture = zqvis_pic_v2_tag;

struct Accepted {
  Picture *given;
  Frame *frame;
  Channel *channel;
  FrameMessages messages;
  AlgMask skip;
  uint32_t batchId;
  uint32_t camera;
  bool isLast;  // of its camera
  bool isPut;   // and may be gone by now
};

// The pictures of one call.
struct Batch {
  Batch(Obj &obj, uint32_t num, Picture *const *pictures) : call(obj.waitingCalls, num, pictures) {}

  WaitingCalls::Call call;           // another thread may change it, so it is not const
  Frame *records[kMaxCameras] = {};  // for the pictures that have passed their check, until they are accepted
  CameraList cameras;                // of the pictures since the last repeated camera
  ShortList<Accepted, kMaxCameras> accepted;
  ShortList<Picture *, kMaxCameras> refused;  // the application gets them back when no lock is held any more
  int putStatus = 0;                          // the first failure of the container
};

int ZQYRA_OPU_Process_GetAndCheckOPUObj(const Obj *obj, uint32_t num) {
  if (!obj) return OPU_FAIL(kBadParam, "pObj is NULL,  please check if create opu handle is correct");
  if (obj->enabled == 0) return OPU_FAIL(kDisabled, "pObj:%p is flawed!", ptr(obj));
  if (!obj->pipelineCreated)
    return OPU_FAIL(kNotReady,
                    "Input data before add container channel, please use UpdateAlgorithmInfo interface first!");
  if (num > static_cast<uint32_t>(obj->caps.max_channel_nr))
    return OPU_FAIL(kBadParam, "input frame num(%d) is out of range:[%d, %d]", num, 1, obj->caps.max_channel_nr);
  return 0;
}

// A new batch begins every batch_size pictures, and where a camera comes again.
void ZQYRA_OPU_CheckCameraIdDuplicates(Obj &obj, Batch &batch, uint32_t index, const Picture *picture) {
  const bool repeated = picture && batch.cameras.contains(picture->image_info.camera_id);
  if (repeated) batch.cameras.clear();
  if (picture) batch.cameras.add(picture->image_info.camera_id);
  if (repeated || index % obj.caps.batch_size == 0) ++obj.batchId;
}

int ZQYRA_OPU_Process_CheckImageInfo(const Picture *picture) {
  if (!picture) return OPU_FAIL(kBadParam, "image is NULL, please check");
  if (!picture->buffer_addr1[0]) return OPU_FAIL(kBadParam, "buffer_addr1.addr1 is NULL, please check");
  const zqyra_image_info_tag &info = picture->image_info;
  const auto within = [](int64_t value, int64_t least, int64_t most) { return value >= least && value <= most; };
  if (!within(info.width, 1, 65536) || !within(info.height, 1, 65536) || !within(info.stride, 1, INT32_MAX) ||
      info.uv_stride > 65536 || !within(info.start_x, 0, 256) || !within(info.start_y, 0, 256))
    return OPU_FAIL(kBadParam, "parameter error! image width or height is illegal!  width=%d height=%d stride = %d!",
                    info.width, info.height, info.stride);
  if (info.color_space != ZQYRA_COLORSPACE_I420 && info.color_space != ZQYRA_COLORSPACE_NV12 &&
      info.color_space != ZQYRA_COLORSPACE_NV21)
    return OPU_FAIL(kBadParam, "Invalid image color space!");
  return 0;
}

// This wait ends when the application releases a result.
int takeFrameRecords(Obj &obj, uint32_t num, Picture *const *pictures, Batch &batch) {
  Pool<Frame> &frames = obj.pools->frames;
  for (uint32_t i = 0; i < num; ++i) {
    if (ZQYRA_OPU_Process_CheckImageInfo(pictures[i]) != 0) continue;
    if (frames.empty()) OPU_ERR("qOPUPicQue is empty");
    while (!(batch.records[i] = frames.take(100)))
      if (obj.enabled == 0) return OPU_FAIL(kDisabled, "Get pic message queue failed with status:%d", kDisabled);
  }
  return 0;
}

AlgMask ZQYRA_OPU_Process_SetAlgMaskAccordingToFrameCfg(const Obj &obj, const Picture &picture) {
  if (!picture.per_frame_cfg || !picture.per_frame_cfg->func_info) return obj.algorithms();
  const uint64_t asked = picture.per_frame_cfg->func_info->func_mask, allowed = obj.caps.func_mask;
  OPU_INFO("per_frame_cfg:func_mask = %llx", bits(asked));
  return ZQYRA_OPU_SetFuncMsk(obj.pipeline.attached, asked && allowed ? asked & allowed : asked | allowed);
}

// Makes the instances of a camera that is new or delivers something else.
int rebuildInstances(Obj &obj, Channel &channel, const zqyra_kmt_image_info_t &camera, bool isNew, bool flush,
                     Update update) {
  if (obj.isVideo() || isNew) {
    if (const int status = ZQYRA_OPU_UpdateChannel(obj, channel, camera, obj.algorithms(), update))
      return OPU_FAIL(status, "Update channel to rebuild alg handle failed, status:%d", status);
  }
  if (const int status = obj.isVideo() && flush ? ZQYRA_OPU_Process_FlushAlgCache(obj, camera.image_info.camera_id) : 0)
    return OPU_FAIL(status, "Changed image lead to flush alg cache failed with status: %d", status);
  ZQYRA_OPU_Process_DistributeCachedConfig(obj, camera.image_info.camera_id);
  ZQYRA_OPU_CheckCamera(obj, channel, camera);  // The container keeps this record for the next frame's check.
  return 0;
}

void ZQYRA_OPU_Process_PutData(Obj &obj, Batch &batch);

int ZQYRA_OPU_Process_CheckAndUpdateChannel(Obj &obj, Batch &batch, const Picture &picture, Accepted &entry) {
  const uint32_t cameraId = picture.image_info.camera_id;
  entry.skip = ZQYRA_OPU_Process_SetAlgMaskAccordingToFrameCfg(obj, picture);
  entry.channel = attachCamera(obj, cameraId);
  if (!entry.channel) return OPU_FAIL(kBadParam, "chnHandle not found for camera_id:%d", cameraId);
  Channel &channel = *entry.channel;

  const zqyra_kmt_image_info_t camera = imageInfoOf(picture);
  // The light comes first: a check that finds a change has the container keep the whole record.
  const bool newLight = obj.cfg.image_type_update_channel == 1 && ZQYRA_OPU_CheckImageLight(obj, channel, camera) != 0;
  const int change = ZQYRA_OPU_CheckCamera(obj, channel, camera);
  if (change < 0) return change;
  if (change != 0 || newLight)
    OPU_WARN(
        "opuHandl:%p, new channel or resolution changed,fps:%d,CID:%d,FID:%d,current width:%d,height:%d,light:%d,"
        "checkRet:%d,imgTypeFlag:%d",
        ptr(&obj.handle), picture.fps, cameraId, picture.index, picture.image_info.width, picture.image_info.height,
        picture.light, change, newLight);
  const bool isNew = change == ZQYRA_SDK_CAMERA_NEW, flush = newLight || change == ZQYRA_SDK_CAMERA_CHANGED;
  if (isNew || flush) {
    // The camera's earlier frames of this call still meet its instances as they are.
    const auto isWaiting = [=](const Accepted &earlier) { return earlier.camera == cameraId && !earlier.isPut; };
    if (std::any_of(batch.accepted.begin(), batch.accepted.end(), isWaiting)) ZQYRA_OPU_Process_PutData(obj, batch);
    const Update update = newLight ? Update::kCreateAnew : Update::kCreate;
    if (const int status = rebuildInstances(obj, channel, camera, isNew, flush, update)) return status;
  }
  const int status =
      entry.skip.isOn(OPU_ALGID_OD_YRA_CNN) ? ZQYRA_OPU_Process_CheckAndBindPartAlg(obj, channel, cameraId) : 0;
  if (status != 0) OPU_ERR("Bind part alg failed");
  if (change != 0 || newLight) ZQYRA_OPU_Channel_UpdateVideoInfo(obj, entry.skip, camera, channel);
  return status;
}

// The copies outlive the call, after which the library follows no pointer of the application's but those to the planes.
void copyPicture(Frame &frame, const Picture &picture) {
  frame.slot = {};
  frame.pic_v2 = picture;
  frame.private_data = std::exchange(frame.pic_v2.private_data, &frame.slot);
  frame.pic_v2.pic_ext = nullptr;
  frame.pic = ZQYRA_OPU_ConvertBaseMapPic(picture);
  frame.pic.private_data = &frame.slot;
  if (!picture.pic_ext || ZQYRA_OPU_Process_CheckImageInfo(picture.pic_ext) != 0) return;
  frame.pic_ext = *picture.pic_ext;
  frame.pic_ext.image_info.camera_id = picture.image_info.camera_id;
  frame.pic_ext.pic_ext = nullptr;
  frame.pic_ext.per_frame_cfg = nullptr;
  frame.pic_v2.pic_ext = &frame.pic_ext;
}

int ZQYRA_OPU_Process_InsertImageToRBTree(Obj &obj, Frame &frame, Channel *channel) {
  if (obj.pools->inFlight.add(frame, channel)) return 0;
  const Picture &picture = frame.pic_v2;
  return OPU_FAIL(kFailed, "Image Input Error return %d! cameral id %d, index %d, addr1 %p", kFailed,
                  picture.image_info.camera_id, picture.index, picture.buffer_addr1[0]);
}

int ZQYRA_OPU_Process_PreprocessInputImage(Obj &obj, const Picture &picture, Accepted &entry) {
  Pools &pools = *obj.pools;
  Frame &frame = *entry.frame;
  copyPicture(frame, picture);
  if (const int status = pools.arenas ? ZQYRA_SDK_Utils_ArenaPool_Get(pools.arenas, &frame.slot.arena) : 0)
    OPU_ERR("Get arena handle failed, arenaPoolHandle:%p pObj:%p CID:%d FID:%d status:%d", ptr(pools.arenas.get()),
            ptr(&obj), picture.image_info.camera_id, picture.index, status);
  if (const int status = copyFrameMessages(obj, frame, entry.messages)) return status;
  if (const int status = ZQYRA_OPU_Process_InsertImageToRBTree(obj, frame, entry.channel)) return status;
  ZQYRA_OPU_Debug_StatisticFrames(obj, frame, FrameEvent::kInput);
  return 0;
}

bool accept(Obj &obj, Picture &picture, Frame &frame, Batch &batch, Where where) {
  const uint32_t camera = picture.image_info.camera_id;
  const bool isLast = picture.per_frame_cfg && picture.per_frame_cfg->last_frame == 1;
  Accepted entry{&picture, &frame, nullptr, {}, {}, obj.batchId, camera, isLast, false};
  if (const int status = guarded([&] { return ZQYRA_OPU_Process_CheckAndUpdateChannel(obj, batch, picture, entry); }))
    return OPU_FAIL_AT(where, false, "CID:%d FID:%d CheckAndUpdateChannel failed, ret:%d", camera, picture.index,
                       status);
  if (const int status = guarded([&] { return ZQYRA_OPU_Process_PreprocessInputImage(obj, picture, entry); }))
    return OPU_FAIL_AT(where, false, "CID:%d FID:%d PreprocessInputImage failed, ret:%d", camera, picture.index,
                       status);
  batch.accepted.add(entry);
  return true;
}

void ZQYRA_OPU_Process_PrepareFrameData(const Accepted &entry, zqyra_sdk_frame_desc_s &desc) {
  desc = {};
  desc.frameId = entry.frame->pic_v2.index;
  desc.cameraId = entry.frame->pic_v2.image_info.camera_id;
  desc.batchId = entry.batchId;
  desc.algMaskLo = entry.skip.words[0];
  std::copy_n(entry.skip.words + 1, 3, desc.algMaskHi);
  const std::pair<uint32_t, void *> data[] = {
      {ZQYRA_SDK_DATA_FRAME, &entry.frame->pic},
      {ZQYRA_SDK_DATA_FRAME_V2, &entry.frame->pic_v2},
      {ZQYRA_SDK_DATA_REGION_FILTER, entry.messages.regions},
      {ZQYRA_SDK_DATA_ALG_COMMON, entry.messages.common},
      {ZQYRA_SDK_DATA_OD_YRA_CNN, entry.messages.detections},
      {ZQYRA_SDK_DATA_OT_YRA_CNN, entry.messages.tracks},
  };
  for (const auto &[type, record] : data)
    if (record) desc.data[desc.numData++] = {type, 0, record};
}

int putChannel(Obj &obj, Batch &batch, Channel &channel) {
  const auto isDue = [&](const Accepted &entry) { return entry.channel == &channel && !entry.isPut; };
  zqyra_sdk_frame_desc_s descs[kMaxCameras];
  uint32_t count = 0;
  for (const Accepted &entry : batch.accepted)
    if (isDue(entry)) ZQYRA_OPU_Process_PrepareFrameData(entry, descs[count++]);
  if (count == 0) return 0;
  for (uint32_t i = 0; i < count; ++i) descs[i].validImgNum = count;
  const int32_t awaited = obj.isSync() ? count : 0;
  obj.sync.unpacked += awaited;
  const int status = obj.container->Putdata(obj.container, &channel, count, descs);
  if (status != 0) return obj.sync.unpacked -= awaited, status;
  for (Accepted &entry : batch.accepted) entry.isPut |= isDue(entry);
  return 0;
}

// When a channel fails, all pictures that are not in the container by then are refused after all.
void ZQYRA_OPU_Process_PutData(Obj &obj, Batch &batch) {
  if (batch.accepted.empty()) return void(OPU_WARN("PutData error,validImgNum(%d)", 0));
  for (uint32_t i = 0; i < obj.channelCount; ++i) {
    Channel &channel = obj.channels[i];
    if (batch.putStatus == 0) batch.putStatus = putChannel(obj, batch, channel);
    if (batch.putStatus == 0) continue;
    OPU_ERR("put data into container %p channel %p Failed!", ptr(obj.container), ptr(&channel));
    return batch.accepted.removeIf([&](const Accepted &entry) {
      if (entry.isPut) return false;
      recycleFrame(obj, *entry.frame);
      batch.refused.add(entry.given);
      return true;
    });
  }
}

bool isWanted(const Batch &batch, const Picture &picture) {
  const uint32_t camera = picture.image_info.camera_id;
  if (!batch.call.hasLost(camera)) return true;
  OPU_WARN("CID:%d FID:%d is refused, the camera was disabled while the call waited", camera, picture.index);
  return false;
}

int acceptAndPut(Obj &obj, uint32_t num, Picture *const *pictures, Batch &batch, Where where) {
  const HandleLock guard(obj.lock);
  // SetEnable may have come between the first checks and the lock.
  if (const int status = ZQYRA_OPU_Process_GetAndCheckOPUObj(&obj, num)) return status;
  for (uint32_t i = 0; i < num; ++i) {
    ZQYRA_OPU_CheckCameraIdDuplicates(obj, batch, i, pictures[i]);
    if (batch.records[i] && isWanted(batch, *pictures[i]) &&
        accept(obj, *pictures[i], *batch.records[i], batch, where)) {
      batch.records[i] = nullptr;
    } else if (pictures[i]) {
      batch.refused.add(pictures[i]);
    }
  }
  ZQYRA_OPU_Process_PutData(obj, batch);
  if (batch.putStatus != 0) OPU_ERR_AT(where, "PutData failed, ret=%d", batch.putStatus);
  return batch.putStatus;
}

// One call feeds at a time, lest two each hold a part of what they need. It waits for the application to release
// results and for the detector to get on before it takes the handle lock, which parameter sets of other threads need.
int feed(Obj &obj, uint32_t num, Picture *const *pictures, Batch &batch, Where where) {
  const std::lock_guard<QueueLock> turn(obj.feedLock);
  int status = takeFrameRecords(obj, num, pictures, batch);
  if (status == 0) {
    ZQYRA_SDK_Container_AwaitRoom(obj.container, num);
    status = acceptAndPut(obj, num, pictures, batch, where);
  }
  for (Frame *const unused : batch.records)
    if (unused) recycleFrame(obj, *unused);
  return status;
}

// Waits for the frames that were put, and keeps their results until the next call. Cameras that have ended are gone by
// then, so that later sets and frames find them new.
void ZQYRA_OPU_Process_PostProcess(Obj &obj, const Batch &batch) {
  SyncResults &sync = obj.sync;
  while (sync.unpacked > 0) ZQYRA_SDK_Osa_SemPend(sync.packed, kForever);
  sync.results[takeResults(obj, sync.results, kMaxCameras)] = nullptr;
  CameraList ended;
  for (const Accepted &entry : batch.accepted)
    if (entry.isLast && !ended.contains(entry.camera)) ended.add(entry.camera);
  if (!ended.empty()) disableEndedCameras(obj, ended);
}

}  // namespace

int ZQYRA_OPU_ProcessImageMulti(yra_handle_t *handle, uint32_t num, Picture *const *pictures,
                                zqyra_kmt_result_t ***results) {
  OPU_INFO("Process IN with %d frame(s)", num);
  if (!handle || !pictures || num == 0)
    return OPU_FAIL(kBadParam, "input parameter itf(%p) or/and numImage(%d) or/and pImage(%p) is invalid", ptr(handle),
                    num, ptr(pictures));
  if (const int status = ZQYRA_OPU_Process_GetAndCheckOPUObj(ZQYRA_OPU_GetObjFromItf(handle), num)) return status;
  Obj &obj = *ZQYRA_OPU_GetObjFromItf(handle);
  if (obj.isSync() && !results) return OPU_FAIL(kBadParam, "parameter error! pResult should not be NULL in sync mode!");

  Batch batch(obj, num, pictures);
  int status;
  if (obj.isSync()) {
    const std::unique_lock<TurnLock> turn = ZQYRA_OPU_Process_ReleaseSyncResults(obj);
    status = feed(obj, num, pictures, batch, YRA_HERE);
    ZQYRA_OPU_Process_PostProcess(obj, batch);
    *results = obj.sync.results;
  } else {
    status = feed(obj, num, pictures, batch, YRA_HERE);
  }
  // A call that fails hands out no results.
  if (status != 0 && obj.isSync()) ZQYRA_OPU_Process_ReleaseSyncResults(obj);
  for (Picture *const picture : batch.refused) releasePicture(obj, *picture);
  if (status == 0) OPU_INFO("Process OUT");
  return status;
}
