// A handle's container, its channels, and the requests through which the algorithms in them are reached. The caller
// holds the handle lock, or is the only one who knows the handle.
#pragma once

#include "sdk/handle/handle.h"

namespace yra::opu {

// What an algorithm's Control takes. The detector reads its first 24 bytes.
struct AlgControl : zqyra_sdk_alg_od_control_s {
  uint32_t subCmd;
  uint32_t reserved;
};
static_assert(sizeof(AlgControl) == 32);

// The algorithms only read what a parameter points to, but for the answers to queries.
inline AlgControl control(uint32_t size, uint32_t type, uint32_t cmd, const void *param, uint32_t subCmd = 0) {
  return {{size, type, cmd, 0, const_cast<void *>(param)}, subCmd, 0};
}

// A command in the record that does not tell its size.
inline AlgControl command(uint32_t cmd, const void *param, uint32_t subCmd = 0) {
  return control(0, ZQYRA_SDK_OD_CONTROL_COMMAND, cmd, param, subCmd);
}

inline AlgControl detectorCommand(uint32_t cmd, const void *param) {
  return control(sizeof(zqyra_sdk_alg_od_control_s), ZQYRA_SDK_OD_CONTROL_COMMAND, cmd, param);
}

// Entries for the algorithms of one channel. What they point to must last until the request has been sent.
class ChannelRequest {
 public:
  ChannelRequest(const Obj &obj, Channel &channel);

  // There is room for every algorithm several times over.
  zqyra_sdk_chl_alg_info_s &add(uint32_t algId, uint32_t camera, void *param, uint32_t oldCamera = ZQYRA_SDK_NO_CAMERA);
  bool empty() const { return info_.reqNum == 0; }

  // Each is the container's operation, or -2 while there is no container.
  int config() { return send(&zqyra_sdk_container_s::ConfigChannel); }
  int update() { return send(&zqyra_sdk_container_s::Updatechannel); }
  int addChannel() { return send(&zqyra_sdk_container_s::Addchannel); }
  int deleteChannel() { return send(&zqyra_sdk_container_s::Delchannel); }
  int flushChannel() { return send(&zqyra_sdk_container_s::Flushchannel); }
  // A zqyra_sdk_camera_check_e, or a failure.
  int checkCamera(zqyra_sdk_camera_compare_fn differ);

 private:
  using Operation = int (*zqyra_sdk_container_s::*)(zqyra_sdk_container_s *, zqyra_sdk_chl_info_s *);
  int send(Operation operation);

  zqyra_sdk_container_s *const container_;
  zqyra_sdk_chl_info_s info_{};
};

// Makes the container and attaches the algorithms of the pipeline file. After a failure the container may still be
// there.
int ZQYRA_OPU_CreateContainer(Obj &obj);
int ZQYRA_OPU_DeleteContainer(Obj &obj);

// With the instances of the algorithms that serve all of its cameras. A failure leaves no channel.
int ZQYRA_OPU_AddContainerChl(Obj &obj, Channel &channel);
// Deletes the first so many. Their frames come out without objects.
void deleteContainerChannels(Obj &obj, uint32_t count, Where where);
// Returns when the channel's frames have come out.
int flushContainerChannel(const Obj &obj, Channel &channel);

// Instances that are addressed by their handle. createInstance replaces the one that *handle names, if any.
int createInstance(const Obj &obj, Channel &channel, uint32_t algId, void *createInfo, void **handle);
int deleteInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle);
int bindInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, uint32_t camera);
int unbindInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, uint32_t camera);
int controlInstance(const Obj &obj, Channel &channel, uint32_t algId, void *handle, AlgControl &payload);

}  // namespace yra::opu
