#include "sdk/handle/params/camera_request.h"

namespace yra::opu {

namespace {

const char *nameOf(AlgId id) {
  if (id == OPU_ALGID_TBA) return "TBA";
  if (id == OPU_ALGID_RVFUSION) return "RVFusion";
  return id == OPU_ALGID_OBJECT_MEASURE ? "ObjectMeasure" : "OD_YRA_CNN";
}

int prepare(const CameraRequest &request, AlgId id, Before before) {
  if (before == Before::kCreateAlone) return request.createAlone(id);
  if (before == Before::kNothing || request.instanceStatus(id) == 0) return 0;
  const int status = request.create(id);
  return status != 0 ? status : request.expectInstance(id);
}

}  // namespace

CameraRequest::CameraRequest(Obj &obj, uint32_t camera, Where where)
    : obj_(obj), camera_(camera), where_(where), channel_(attachCamera(obj, camera)) {
  if (channel_) {
    request_.emplace(obj, *channel_);
  } else {
    OPU_ERR_AT(where, "chnHanle is NULL!");
  }
}

int CameraRequest::instanceStatus(AlgId id) const {
  return ZQYRA_OPU_CheckAlgStatusByChannel(obj_, *channel_, ZQYRA_OPU_GetImageInfo(obj_, camera_), id);
}

int CameraRequest::create(AlgId id) const {
  const int status = ZQYRA_OPU_UpdateChannel(obj_, *channel_, ZQYRA_OPU_GetImageInfo(obj_, camera_), AlgMask::only(id),
                                             Update::kCreate);
  if (status != 0) OPU_ERR_AT(where_, "Update channel to create alg handle failed, status:%d", status);
  return status;
}

int CameraRequest::createAlone(AlgId id) const {
  const int status = ZQYRA_OPU_UpdateAlgForChannel(obj_, *channel_, id, ZQYRA_OPU_GetImageInfo(obj_, camera_));
  if (status != 0) OPU_ERR_AT(where_, "UpdateAlgForChannel failed with status:%d!", status);
  return status;
}

int CameraRequest::sendAlone(AlgId id, void *payload) const {
  ChannelRequest alone(obj_, *channel_);
  alone.add(id, camera_, payload);
  return alone.config();
}

int CameraRequest::expectInstance(AlgId id) const {
  if (instanceStatus(id) == 0) return 0;
  OPU_WARN_AT(where_, "%s may not create yet", nameOf(id));
  return kNotCreated;
}

Delivery deliver(Obj &obj, uint32_t camera, AlgId id, Before before, void *payload, Where where) {
  CameraRequest request(obj, camera, where);
  if (!request) return {false, kNoChannel};
  if (!request.isOn(id)) return {false, 0};
  if (const int status = prepare(request, id, before)) return {false, status};
  request.add(id, payload);
  return {true, request.send()};
}

}  // namespace yra::opu
