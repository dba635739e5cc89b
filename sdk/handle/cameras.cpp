#include "sdk/handle/cameras.h"

#include <cstring>

namespace yra::opu {

namespace {

using ImageInfo = zqyra_kmt_image_info_t;

bool ZQYRA_OPU_CmpCameraFormat(const ImageInfo &a, const ImageInfo &b) {
  return a.image_info.width != b.image_info.width || a.image_info.color_space != b.image_info.color_space;
}

bool ZQYRA_OPU_CmpCameraFps(const ImageInfo &a, const ImageInfo &b) {
  return a.fps != b.fps;
}

bool ZQYRA_OPU_CmpCameraLight(const ImageInfo &a, const ImageInfo &b) {
  return a.light != b.light;
}

bool ZQYRA_OPU_CmpCameraId(const ImageInfo &a, const ImageInfo &b) {
  return a.image_info.camera_id != b.image_info.camera_id;
}

template <bool (*kDiffer)(const ImageInfo &, const ImageInfo &)>
int ask(const Obj &obj, Channel &channel, ImageInfo camera, AlgId id = OPU_ALGID_NONE) {
  ChannelRequest request(obj, channel);
  request.add(id, camera.image_info.camera_id, &camera).infoSize = sizeof camera;
  return request.checkCamera([](const void *stored, const void *now) -> int {
    return kDiffer(*static_cast<const ImageInfo *>(stored), *static_cast<const ImageInfo *>(now));
  });
}

CreateOptions optionsFor(const Obj &obj, AlgId id, const ImageInfo &camera) {
  const bool followsLight =
      id == OPU_ALGID_TBA || id == OPU_ALGID_OD_YRA_CNN || id == OPU_ALGID_OD_CNN_MOV || id == OPU_ALGID_OT_YRA_CNN;
  return {1, true, camera, followsLight && obj.cfg.multil_alg_need_light_type != 0};
}

int updateLinkInstances(Obj &obj, Channel &channel, const ImageInfo &camera, const AlgMask &mask, Update update) {
  static constexpr AlgId kOrder[] = {OPU_ALGID_OT,         OPU_ALGID_OD,         OPU_ALGID_TBA,
                                     OPU_ALGID_OD_YRA_CNN, OPU_ALGID_OD_CNN_MOV, OPU_ALGID_OT_YRA_CNN,
                                     OPU_ALGID_FAOA,       OPU_ALGID_RVFUSION,   OPU_ALGID_OBJECT_MEASURE};
  const uint32_t cameraId = camera.image_info.camera_id;
  ChannelRequest request(obj, channel);
  CreateInfo infos[std::size(kOrder)];
  for (size_t i = 0; i < std::size(kOrder); ++i) {
    const AlgId id = kOrder[i];
    const bool isDetector = id == OPU_ALGID_OD || id == OPU_ALGID_OD_YRA_CNN;
    if (!mask.isOn(id) || (isDetector && !obj.pipeline.isPerCamera(id))) continue;
    if (update == Update::kDelete) {
      if (obj.pipeline.isPerCamera(id)) request.add(id, ZQYRA_SDK_NO_CAMERA, &(infos[i] = {}), cameraId);
    } else if (id == OPU_ALGID_OD_YRA_CNN || (id == OPU_ALGID_TBA && update == Update::kCreateAnew) ||
               ZQYRA_OPU_CheckAlgStatusByChannel(obj, channel, camera, id) != 0) {
      setCreateInfo(obj, id, optionsFor(obj, id, camera), infos[i]);
      request.add(id, cameraId, &infos[i]);
    }
  }
  return request.empty() ? 0 : request.update();
}

// Motion detection has an instance for each camera too, but in a link that knows nothing of cameras.
int ZQYRA_OPU_UpdateChannel_CreateAndBindPartAlg(Obj &obj, Channel &channel, const ImageInfo &camera, Update update) {
  constexpr AlgId kId = OPU_ALGID_MOTION_DETECTION;
  const uint32_t cameraId = camera.image_info.camera_id;
  const auto isCameras = [=](const Channel::PartAlg &part) { return part.algId == kId && part.camera == cameraId; };
  Channel::PartAlg *part = std::find_if(channel.partAlgs.begin(), channel.partAlgs.end(), isCameras);
  const bool known = part != channel.partAlgs.end();
  if (update == Update::kDelete) {
    void *const handle = known ? part->handle : nullptr;
    channel.partAlgs.removeIf(isCameras);  // The link forgets an instance even when its end fails.
    if (!handle) return OPU_WARN("alg handle for %d is NULL for channel %d", kId, cameraId), 0;
    const int status = deleteInstance(obj, channel, kId, handle);
    if (status != 0) OPU_ERR("delete alg %d in channel %d failed, status:%d", kId, cameraId, status);
    return status;
  }
  if (!known && channel.partAlgs.full()) return OPU_FAIL(kFailed, "no room for alg %d of channel %d", kId, cameraId);
  if (!known) part = &channel.partAlgs.add({kId, nullptr, cameraId});
  CreateInfo info;
  setCreateInfo(obj, kId, optionsFor(obj, kId, camera), info);
  if (const int status = createInstance(obj, channel, kId, &info, &part->handle))
    return OPU_FAIL(status, "create alg %d handle for channel %d failed, status:%d", kId, cameraId, status);
  if (const int status = bindInstance(obj, channel, kId, part->handle, cameraId))
    return OPU_FAIL(status, "bind alg %d handle %p with channel %d failed, status:%d", kId, part->handle, cameraId,
                    status);
  return 0;
}

bool isBound(const zqyra_sdk_part_alg_s &part, uint32_t camera) {
  return std::count(part.cameras, part.cameras + part.cameraNum, camera) > 0;
}

int ZQYRA_OPU_BindAlgHandleToCamera(const Obj &obj, Channel &channel, zqyra_sdk_part_alg_s &part, uint32_t camera) {
  if (part.cameraNum == std::size(part.cameras)) return kFailed;
  if (const int status = bindInstance(obj, channel, part.algId, part.handle, camera))
    return OPU_FAIL(status, "Bind alg handle %p to camrea id %d failed, status:%d", part.handle, camera, status);
  part.cameras[part.cameraNum++] = camera;
  return 0;
}

}  // namespace

Channel *ZQYRA_OPU_GetChannel(Obj &obj, uint32_t camera) {
  for (Channel &channel : obj.channels)
    if (channel.cameras.contains(camera)) return &channel;
  return OPU_FAIL(nullptr, "Cannot find CameraID %d", camera);
}

Channel *ZQYRA_OPU_AddChannel(Obj &obj, uint32_t camera) {
  Channel *emptiest = &obj.channels[0];
  int32_t cameras = 0;
  for (uint32_t i = 0; i < obj.channelCount; ++i) {
    cameras += obj.channels[i].cameras.size();
    if (obj.channels[i].cameras.size() < emptiest->cameras.size()) emptiest = &obj.channels[i];
  }
  if (cameras >= obj.caps.max_channel_nr)
    return OPU_FAIL(nullptr, "channel is full(%d), add CID(%d) failed!", obj.caps.max_channel_nr, camera);
  // A camera that comes back must not overtake its earlier frames.
  Channel *const earlier = obj.pools ? obj.pools->inFlight.channelOf(camera) : nullptr;
  Channel *const channel = earlier ? earlier : emptiest;
  channel->cameras.add(camera);
  return channel;
}

Channel *attachCamera(Obj &obj, uint32_t camera) {
  if (camera == ZQYRA_SDK_NO_CAMERA) return OPU_FAIL(nullptr, "camera_id(%d) is invaild", camera);
  Channel *const channel = ZQYRA_OPU_GetChannel(obj, camera);
  return channel ? channel : ZQYRA_OPU_AddChannel(obj, camera);
}

int ZQYRA_OPU_DelChannel(Obj &obj, uint32_t camera) {
  Channel *const channel = ZQYRA_OPU_GetChannel(obj, camera);
  if (!channel) return OPU_FAIL(kBadParam, "CameraID %d not in process", camera);
  channel->cameras.removeIf([=](uint32_t carried) { return carried == camera; });
  return 0;
}

ImageInfo ZQYRA_OPU_GetImageInfo(const Obj &obj, uint32_t camera) {
  for (const ImageInfo &info : obj.imageInfos)
    if (info.image_info.camera_id == camera) return info;
  ImageInfo unknown{};
  unknown.image_info.camera_id = camera;
  return unknown;
}

ImageInfo imageInfoOf(const zqvis_pic_v2_tag &picture) {
  return {picture.image_info,
          picture.timestamp_low,
          picture.timestamp_hight,
          picture.fps,
          picture.light,
          picture.image_type,
          {}};
}

zqyra_pic_tag ZQYRA_OPU_ConvertBaseMapPic(const zqvis_pic_v2_tag &picture) {
  const auto planes = [](void *const *addresses) {
    return zqyra_pic_addr_tag{addresses[0], addresses[1], addresses[2]};
  };
  return {picture.image_info,
          picture.index,
          planes(picture.buffer_addr1),
          planes(picture.buffer_addr2),
          picture.timestamp_low,
          picture.timestamp_hight,
          nullptr};
}

int ZQYRA_OPU_CheckCamera(const Obj &obj, Channel &channel, const ImageInfo &camera) {
  const int format = ask<ZQYRA_OPU_CmpCameraFormat>(obj, channel, camera);
  const int rate = ask<ZQYRA_OPU_CmpCameraFps>(obj, channel, camera);
  return format == 0 && rate == ZQYRA_SDK_CAMERA_CHANGED ? kFrameRateChanged : format;
}

int ZQYRA_OPU_CheckImageLight(const Obj &obj, Channel &channel, const ImageInfo &camera) {
  return ask<ZQYRA_OPU_CmpCameraLight>(obj, channel, camera);
}

int ZQYRA_OPU_CheckAlgStatusByChannel(const Obj &obj, Channel &channel, const ImageInfo &camera, AlgId id) {
  return ask<ZQYRA_OPU_CmpCameraId>(obj, channel, camera, id);
}

bool isYetToBeMade(Obj &obj, AlgId id) {
  if (!obj.pipeline.isPerCamera(id)) return false;
  for (Channel &channel : obj.channels)
    for (const uint32_t camera : channel.cameras)
      if (ZQYRA_OPU_CheckAlgStatusByChannel(obj, channel, ZQYRA_OPU_GetImageInfo(obj, camera), id) == 0) return false;
  return true;
}

int ZQYRA_OPU_UpdateChannel(Obj &obj, Channel &channel, const ImageInfo &camera, const AlgMask &mask, Update update) {
  if (!obj.container) return OPU_INIT_FIRST(kBadParam);
  OPU_INFO("KMT_UpdataChannel ObjMsk:0x%llx, AlgMsk:0x%llx", bits(obj.caps.func_mask), bits(mask.words[0]));
  if (const int status = updateLinkInstances(obj, channel, camera, mask, update))
    return OPU_WARN("update channel failed, status:%d", status), status;
  if (!mask.isOn(OPU_ALGID_MOTION_DETECTION)) return 0;
  const int status = ZQYRA_OPU_UpdateChannel_CreateAndBindPartAlg(obj, channel, camera, update);
  if (status != 0) OPU_ERR("config MD failed, status:%d, isDelete:%d", status, update == Update::kDelete);
  return status;
}

int ZQYRA_OPU_UpdateAlgForChannel(Obj &obj, Channel &channel, AlgId id, const ImageInfo &camera) {
  if (!obj.container) return OPU_INIT_FIRST(kBadParam);
  if (ZQYRA_OPU_CheckAlgStatusByChannel(obj, channel, camera, id) == 0) return 0;
  CreateInfo info;
  setCreateInfo(obj, id, {1, true, camera}, info);
  ChannelRequest request(obj, channel);
  request.add(id, camera.image_info.camera_id, &info);
  if (const int status = request.update()) return OPU_WARN("update channel failed, status:%d", status), status;
  if (ZQYRA_OPU_CheckAlgStatusByChannel(obj, channel, camera, id) == 0) return 0;
  OPU_WARN("alg %d may not create yet", id);
  return kNotCreated;
}

int ZQYRA_OPU_Channel_UpdateVideoInfo(const Obj &obj, const AlgMask &mask, const ImageInfo &camera, Channel &channel) {
  struct {
    zqyra_image_info_tag picture;
    uint32_t fps, timestamp, reserved[4];
  } video{camera.image_info, camera.fps, camera.timestamp_low, {}};
  struct {
    uint8_t picture[offsetof(zqyra_image_info_tag, start_x)];
    uint32_t fps;
  } brief{{}, camera.fps};
  memcpy(brief.picture, &camera.image_info, sizeof brief.picture);
  std::pair<AlgId, AlgControl> payloads[] = {{OPU_ALGID_TBA, command(1025, &video, 9)},
                                             {OPU_ALGID_OD_CNN_MOV, command(5, &video)},
                                             {OPU_ALGID_OT_YRA_CNN, command(14, &brief)}};
  ChannelRequest request(obj, channel);
  for (auto &[id, payload] : payloads)
    if (mask.isOn(id)) request.add(id, camera.image_info.camera_id, &payload);
  const int status = request.empty() ? 0 : request.config();
  if (status != 0) OPU_ERR("update video info failed, status:%d", status);
  return status;
}

int ZQYRA_OPU_Process_CheckAndBindPartAlg(Obj &obj, Channel &channel, uint32_t camera) {
  for (zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) {
    if (part.algId != OPU_ALGID_OD_YRA_CNN || !part.handle || isBound(part, camera)) continue;
    if (const int status = ZQYRA_OPU_BindAlgHandleToCamera(obj, channel, part, camera))
      return OPU_FAIL(status, "Bind od cnn handle(%p) to camera %d failed, status:%d", part.handle, camera, status);
  }
  return 0;
}

int unbindCamera(Obj &obj, Channel &channel, uint32_t camera) {
  for (zqyra_sdk_part_alg_s &part : obj.pipeline.parts()) {
    if (!isBound(part, camera)) continue;
    if (const int status = unbindInstance(obj, channel, part.algId, part.handle, camera)) return status;
    part.cameraNum = std::remove(part.cameras, part.cameras + part.cameraNum, camera) - part.cameras;
  }
  return 0;
}

int ZQYRA_OPU_UpdateBindPartAlgPrm(Obj &obj, AlgId id, uint32_t camera, AlgControl &payload) {
  if (const AlgMask mask = obj.algorithms(); !mask.isOn(id))
    return OPU_WARN("ObjMsk:0x%llx, algMsk:0x%llx, alg_id:%d not found ", bits(obj.caps.func_mask), bits(mask.words[0]),
                    id),
           0;
  Channel *const channel = ZQYRA_OPU_GetChannel(obj, camera);
  if (!channel) return OPU_FAIL(kNoChannel, "chnHanle is NULL!");
  ShortList<void *, 64 + ZQYRA_SDK_PIPELINE_TABLE_ROWS> handles;
  for (const Channel::PartAlg &part : channel->partAlgs)
    if (part.algId == id && part.camera == camera) handles.add(part.handle);
  for (const zqyra_sdk_part_alg_s &part : obj.pipeline.parts())
    if (part.algId == id && (part.cameraNum == 0 || isBound(part, camera))) handles.add(part.handle);
  for (void *const handle : handles) {
    if (!handle) {
      OPU_WARN("alg handle for %d is NULL for channel %d", id, camera);
    } else if (const int status = controlInstance(obj, *channel, id, handle, payload)) {
      return OPU_FAIL(status, "config alg_id:%d in camera_id: %d failed, ret:%d", id, camera, status);
    }
  }
  return 0;
}

}  // namespace yra::opu
