#include "sdk/handle/waiting_calls.h"

#include <mutex>

namespace yra::opu {

WaitingCalls::Call::Call(WaitingCalls &calls, uint32_t num, const zqvis_pic_v2_tag *const *pictures) : calls_(calls) {
  for (uint32_t i = 0; i < num; ++i)
    if (pictures[i]) cameras_.add(pictures[i]->image_info.camera_id);
  const std::lock_guard<Mutex> guard(calls_.lock_);
  next_ = calls_.first_;
  calls_.first_ = this;
}

WaitingCalls::Call::~Call() {
  const std::lock_guard<Mutex> guard(calls_.lock_);
  Call **place = &calls_.first_;
  while (*place != this) place = &(*place)->next_;
  *place = next_;
}

void WaitingCalls::lose(uint32_t camera) {
  const std::lock_guard<Mutex> guard(lock_);
  for (Call *call = first_; call; call = call->next_)
    call->cameras_.removeIf([=](uint32_t brought) { return brought == camera; });
}

}  // namespace yra::opu
