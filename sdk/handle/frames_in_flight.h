// The pictures that a handle has accepted and not yet given back, by camera and frame id. For any thread.
#pragma once

#include <cstdint>
#include <optional>

#include "sdk/handle/storage.h"

namespace yra::opu {

struct zqyra_opu_pic_frame_s;
struct zqyra_opu_channel_obj_s;

// A short array, since a tree would allocate a node for every frame.
class FramesInFlight {
 public:
  enum class Stage {
    kInPipeline,
    kPacked,
    kLeaving  // the application is being told, and may use the frame id again
  };
  struct Entry {
    uint32_t camera;
    uint32_t frameId;
    const void *plane;
    zqyra_opu_pic_frame_s *frame;
    zqyra_opu_channel_obj_s *channel;  // of the container
    Stage stage;
  };

  int create(const Memory &memory, uint32_t frames);

  // False when a frame of that camera and id is in flight.
  bool add(zqyra_opu_pic_frame_s &frame, zqyra_opu_channel_obj_s *channel);
  // The frame that has left the pipeline under this camera and id; null for every call but the first.
  zqyra_opu_pic_frame_s *claim(uint32_t camera, uint32_t frameId);
  // Both pass over a frame that was never added.
  void setLeaving(const zqyra_opu_pic_frame_s &frame);
  void remove(const zqyra_opu_pic_frame_s &frame);

  bool empty();
  std::optional<Entry> anyOf(uint32_t camera);
  // Where the camera's frames are that have not left the pipeline; null when there are none.
  zqyra_opu_channel_obj_s *channelOf(uint32_t camera);

 private:
  template <class Match>
  Entry *find(Match match);

  NamedMutex lock_;
  Block<Entry[]> entries_;
  uint32_t count_ = 0;
};

}  // namespace yra::opu
