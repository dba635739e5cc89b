// The inside of a container.
//
//   container.cpp            making and destroying one, attaching algorithms
//   container_frames.cpp     frames in, and the count of those that came out
//   container_channels.cpp   the operations on channels, cameras and instances
//   container_module.cpp     what all containers of the process share
//   container_debug.cpp      debug requests
//   debug_commands.cpp       the console commands that make them
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "sdk/core/module.h"
#include "sdk/pipeline/base_link/base_link.h"
#include "sdk/pipeline/container.h"
#include "sdk/pipeline/host_link.h"

namespace yra::pipeline {

constexpr uint32_t kMaxAlgorithms = 64;

// An id that no other link of the process has, held until this goes.
class LinkId {
 public:
  LinkId() = default;
  LinkId(LinkId &&other) noexcept { *this = std::move(other); }
  LinkId &operator=(LinkId &&other) noexcept {
    std::swap(id_, other.id_);
    return *this;
  }
  ~LinkId();

  // Takes the lowest; false when none is left.
  bool ZQYRA_Container_allocLinkId();
  operator uint32_t() const { return id_; }

 private:
  uint32_t id_ = ZQYRA_SDK_LINK_NONE;
};

struct LinkNode {
  bool runs(uint32_t mode) const { return (runmode & mode) != 0; }
  bool holds(uint32_t algId) const;

  LinkId id;
  Owner<Link, ZQYRA_SDK_BaseLink_Destroy> link;
  uint32_t linkmode = 0;
  uint32_t runmode = 0;  // this and the id are those of the algorithm that opened the link
  uint32_t firstAlgId = 0;
};

struct LinkRange {
  LinkNode *first, *last;

  LinkNode *begin() const { return first; }
  LinkNode *end() const { return last; }
};

// The frames of a channel or of a camera.
struct FrameCount {
  uint32_t in = 0;
  uint32_t out = 0;
  uint32_t awaited = 0;  // of those that were inside when the last wait began, the ones that still are
  bool open = false;     // takes frames
};

struct CameraNode {
  FrameCount frames{0, 0, 0, true};
  Block<uint8_t[]> info;  // the last that CheckCameraInfo was given
  uint32_t infoSize = 0;
};

struct ChannelNode {
  ChannelNode(void *handle, uint32_t statEnable)
      : chnHandle(handle),
        cameraLock(nameOf("Mutex_camera_%p", handle), statEnable),
        cameras("Container_cameraKvMap", statEnable) {}

  void *const chnHandle;
  NamedMutex cameraLock;  // guards the counts, and changes to the map
  FrameCount frames;
  uint32_t waitBeganAt = 0;           // a serial: later frames may overtake those awaited, and do not count for them
  Map<uint32_t, CameraNode> cameras;  // of a multi-camera container
};

}  // namespace yra::pipeline

struct zqyra_sdk_container_priv_s : yra::ModuleObject {
  explicit zqyra_sdk_container_priv_s(const zqyra_sdk_container_init_s &init);

  // The base links, in the order of the frames' way. They are only ever appended, so any thread may walk them.
  yra::pipeline::LinkRange links() { return {linkNodes.data(), linkNodes.data() + linkCount}; }

  zqyra_sdk_container_s slots;
  const zqyra_sdk_baselink_prm_s linkDefaults;
  const uint32_t diffInoutFactor;
  yra::pipeline::Memory memory;

  yra::pipeline::LinkId hostLinkId;
  yra::pipeline::Owner<zqyra_sdk_hostlink_s, ZQYRA_SDK_HostLink_Destroy> hostLink;
  std::array<yra::pipeline::LinkNode, yra::pipeline::kMaxAlgorithms> linkNodes;
  std::atomic<uint32_t> linkCount{0};
  std::atomic<uint32_t> algCount{0};
  std::atomic<bool> multiCamera{false};

  // Every operation but Putdata and AwaitRoom holds the first, also while it waits for frames. The map of channels
  // changes under the first and the second; a channel's own lock comes after both. The third keeps a call's frames
  // together.
  yra::Mutex controlLock;
  yra::pipeline::NamedMutex chnLock;
  yra::pipeline::NamedMutex putLock;
  yra::pipeline::Map<void *, yra::pipeline::ChannelNode> channels;

  std::atomic<bool> debugTime{false};  // Putdata writes timing marks
  std::atomic<uint32_t> visitors{0};   // debug requests, for which its destruction waits
};

namespace yra::pipeline {

using Container = zqyra_sdk_container_priv_s;

// The first link that holds the algorithm, or null.
LinkNode *ZQYRA_Container_FindLink(Container &container, uint32_t algId);

// ---- container_frames.cpp

int ZQYRA_Container_Putdata(Container &container, void *chnHandle, uint32_t count,
                            const zqyra_sdk_frame_desc_s *frames);
int ZQYRA_SDK_Container_OutCallback(Container *container, void *chnHandle, uint32_t cameraId, uint32_t serial);

// ---- container_channels.cpp; all under the controlLock

int ZQYRA_Container_Addchannel(Container &container, zqyra_sdk_chl_info_s *chl);
int ZQYRA_Container_Delchannel(Container &container, zqyra_sdk_chl_info_s *chl);
int ZQYRA_Container_Updatechannel(Container &container, zqyra_sdk_chl_info_s *chl);
int ZQYRA_Container_ConfigChannel(Container &container, zqyra_sdk_chl_info_s *chl);
int ZQYRA_Container_CheckCameraInfo(Container &container, zqyra_sdk_chl_info_s *chl,
                                    zqyra_sdk_camera_compare_fn compare, uint32_t *result);
int ZQYRA_Container_Flushchannel(Container &container, zqyra_sdk_chl_info_s *chl);
int ZQYRA_Container_Config(Container &container, zqyra_sdk_container_cfg_s *cfg);

// ---- container_module.cpp

void enlist(Container &container);
// Returns when no debug request looks at the container any more.
void delist(Container &container);

// The containers that live now, which stay until this goes.
class LiveContainers {
 public:
  LiveContainers();
  ~LiveContainers();
  LiveContainers(const LiveContainers &) = delete;
  LiveContainers &operator=(const LiveContainers &) = delete;

  const std::vector<Container *> &all() const { return containers_; }

 private:
  std::vector<Container *> containers_;
};

// Keeps the pipeline's modules from starting or stopping.
std::unique_lock<Mutex> holdModules();

}  // namespace yra::pipeline
