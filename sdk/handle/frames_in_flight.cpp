#include "sdk/handle/frames_in_flight.h"

#include "sdk/handle/pools.h"

namespace yra::opu {

template <class Match>
FramesInFlight::Entry *FramesInFlight::find(Match match) {
  Entry *const end = entries_.get() + count_;
  Entry *const entry = std::find_if(entries_.get(), end, match);
  return entry == end ? nullptr : entry;
}

int FramesInFlight::create(const Memory &memory, uint32_t frames) {
  entries_ = memory.alloc<Entry>(frames);
  return entries_ ? lock_.create("OPURBTreeLock") : kFailed;
}

bool FramesInFlight::add(Frame &frame, zqyra_opu_channel_obj_s *channel) {
  const zqvis_pic_v2_tag &pic = frame.pic_v2;
  const Entry added{pic.image_info.camera_id, pic.index, pic.buffer_addr1[0], &frame, channel, Stage::kInPipeline};
  const OsaLock guard(lock_);
  const auto isTwin = [&](const Entry &entry) {
    return entry.camera == added.camera && entry.frameId == added.frameId && entry.stage != Stage::kLeaving;
  };
  if (find(isTwin)) return false;
  entries_[count_++] = added;
  return true;
}

Frame *FramesInFlight::claim(uint32_t camera, uint32_t frameId) {
  const OsaLock guard(lock_);
  Entry *const found = find([&](const Entry &entry) {
    return entry.camera == camera && entry.frameId == frameId && entry.stage == Stage::kInPipeline;
  });
  if (!found) return nullptr;
  found->stage = Stage::kPacked;
  return found->frame;
}

void FramesInFlight::setLeaving(const Frame &frame) {
  const OsaLock guard(lock_);
  if (Entry *const found = find([&](const Entry &entry) { return entry.frame == &frame; }))
    found->stage = Stage::kLeaving;
}

void FramesInFlight::remove(const Frame &frame) {
  const OsaLock guard(lock_);
  if (Entry *const found = find([&](const Entry &entry) { return entry.frame == &frame; })) *found = entries_[--count_];
}

bool FramesInFlight::empty() {
  const OsaLock guard(lock_);
  return count_ == 0;
}

std::optional<FramesInFlight::Entry> FramesInFlight::anyOf(uint32_t camera) {
  const OsaLock guard(lock_);
  const Entry *const found = find([&](const Entry &entry) { return entry.camera == camera; });
  return found ? std::optional(*found) : std::nullopt;
}

zqyra_opu_channel_obj_s *FramesInFlight::channelOf(uint32_t camera) {
  const OsaLock guard(lock_);
  const Entry *const found =
      find([&](const Entry &entry) { return entry.camera == camera && entry.stage == Stage::kInPipeline; });
  return found ? found->channel : nullptr;
}

}  // namespace yra::opu
