// Copies what the application has attached to a picture into records that live as long as the frame needs them.
#pragma once

#include "sdk/handle/handle.h"

namespace yra::opu {

// Each is null when the frame has none; the frame's `messages` hold them.
struct FrameMessages {
  zqyra_sdk_region_table_s *regions;
  zqyra_opu_alg_comm_s *common;
  zqyra_sdk_od_yra_cnn_result_s *detections;
  TrackList *tracks;
};

// Under the handle lock. The pools have a record for every frame record, so it does not wait.
// A failure refuses the picture.
int copyFrameMessages(Obj &obj, Frame &frame, FrameMessages &messages);

}  // namespace yra::opu
