// The calls that bring pictures and may have to wait. A camera that is disabled meanwhile must not come back with them.
#pragma once

#include <cstdint>

#include "sdk/core/sync.h"
#include "sdk/handle/storage.h"
#include "sdk/include/zqyra_kmt.h"

namespace yra::opu {

constexpr uint32_t kMaxCameras = ZQYRA_KMT_MAX_CHANNELS;
using CameraList = ShortList<uint32_t, kMaxCameras>;

class WaitingCalls {
 public:
  // Lives on the stack of its thread, from the call's start to its end.
  class Call {
   public:
    Call(WaitingCalls &calls, uint32_t num, const zqvis_pic_v2_tag *const *pictures);
    ~Call();
    Call(const Call &) = delete;
    Call &operator=(const Call &) = delete;

    // Whether the camera has been disabled since the call's start. The caller holds the handle lock.
    bool hasLost(uint32_t camera) const { return !cameras_.contains(camera); }

   private:
    friend class WaitingCalls;
    WaitingCalls &calls_;
    CameraList cameras_;  // of its pictures, without those that it has lost
    Call *next_;
  };

  // All calls that have begun lose the camera. The caller holds the handle lock.
  void lose(uint32_t camera);

 private:
  Mutex lock_;  // guards the list
  Call *first_ = nullptr;
};

}  // namespace yra::opu
