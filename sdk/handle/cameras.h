// A handle's cameras: which channel carries each, and the algorithm instances that each has of its own. The caller
// holds the handle lock.
#pragma once

#include "sdk/handle/container.h"
#include "sdk/handle/create_info.h"

namespace yra::opu {

// Null when no channel carries the camera.
Channel *ZQYRA_OPU_GetChannel(Obj &obj, uint32_t camera);
// Gives the camera to the channel that its earlier frames are in, else to the one with the fewest. Null when the handle
// has all that it can.
Channel *ZQYRA_OPU_AddChannel(Obj &obj, uint32_t camera);
// The first, else the second.
Channel *attachCamera(Obj &obj, uint32_t camera);
int ZQYRA_OPU_DelChannel(Obj &obj, uint32_t camera);

// What the application has told of the camera; else zeros and its id.
zqyra_kmt_image_info_t ZQYRA_OPU_GetImageInfo(const Obj &obj, uint32_t camera);
zqyra_kmt_image_info_t imageInfoOf(const zqvis_pic_v2_tag &picture);
// The version-1 record of a picture, without its private pointer.
zqyra_pic_tag ZQYRA_OPU_ConvertBaseMapPic(const zqvis_pic_v2_tag &picture);

// These ask the container, which keeps what it is shown. One without instances for each camera knows of no change.
// A zqyra_sdk_camera_check_e of width and colour space, else kFrameRateChanged, or a failure.
constexpr int kFrameRateChanged = 3;
int ZQYRA_OPU_CheckCamera(const Obj &obj, Channel &channel, const zqyra_kmt_image_info_t &camera);
int ZQYRA_OPU_CheckImageLight(const Obj &obj, Channel &channel, const zqyra_kmt_image_info_t &camera);
// 0 when the algorithm has an instance for the camera.
int ZQYRA_OPU_CheckAlgStatusByChannel(const Obj &obj, Channel &channel, const zqyra_kmt_image_info_t &camera, AlgId id);
// Whether a camera's first frame is yet to make the first instance of an algorithm that has one for each camera. It
// will be made from the handle's settings of then.
bool isYetToBeMade(Obj &obj, AlgId id);

enum class Update {
  kCreate,      // the instances that are missing, and the detector's anew
  kCreateAnew,  // also that of the scene analysis
  kDelete,
};

int ZQYRA_OPU_UpdateChannel(Obj &obj, Channel &channel, const zqyra_kmt_image_info_t &camera, const AlgMask &mask,
                            Update update);
// Makes the camera's instance of one algorithm unless it has one. -91 when it has none afterwards.
int ZQYRA_OPU_UpdateAlgForChannel(Obj &obj, Channel &channel, AlgId id, const zqyra_kmt_image_info_t &camera);
// Tells the algorithms that care what the camera delivers now.
int ZQYRA_OPU_Channel_UpdateVideoInfo(const Obj &obj, const AlgMask &mask, const zqyra_kmt_image_info_t &camera,
                                      Channel &channel);

// Binds the camera to every detector that serves only the cameras bound to it.
int ZQYRA_OPU_Process_CheckAndBindPartAlg(Obj &obj, Channel &channel, uint32_t camera);
// Frees its place with them, once its frames have come out.
int unbindCamera(Obj &obj, Channel &channel, uint32_t camera);
// Hands a payload to the camera's instances that are addressed by their handle.
int ZQYRA_OPU_UpdateBindPartAlgPrm(Obj &obj, AlgId id, uint32_t camera, AlgControl &payload);

}  // namespace yra::opu
