/*
 * Keeps the records through which a link reaches its algorithms and channels, and matches frames
 * to instances by channel, state, skip marks and camera. A channel that goes away deletes the
 * handles still in its table. Algorithm records must outlive the channels, because a handle is
 * deleted through its instance's algorithm.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/base_link/channel.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <string>

#include "sdk/core/immortal.h"
#include "sdk/pipeline/base_link/job.h"

namespace yra::pipeline {

namespace {

const char *lastingCopy(const char *name) {
  static Mutex lock;
  // Set nodes never move and nothing is erased, so the returned pointer stays valid; equal names
  // share one copy.
  static Immortal<std::set<std::string>> names;
  const std::lock_guard<Mutex> guard(lock);
  return names->insert(name).first->c_str();
}

}  // namespace

zqyra_sdk_baselink_alg_s::zqyra_sdk_baselink_alg_s(const zqyra_sdk_alg_desc_s &desc,
                                                   const zqyra_sdk_alg_attach_s &attach)
    : zqyra_sdk_alg_desc_s(desc), cpuId(attach.cpuId), priority(attach.priority) {
  // Ends the name before it is read as a C string.
  name[sizeof name - 1] = 0;
  traceName = lastingCopy(name);
}

zqyra_sdk_baselink_alg_s::~zqyra_sdk_baselink_alg_s() {
  if (started && DeInit) guarded(DeInit);
}

bool Instance::lists(uint32_t camera) const {
  return std::find(cameras.get(), cameras.get() + camNum, camera) != cameras.get() + camNum;
}

bool Instance::serves(uint32_t camera) const {
  if (algHdlType == Serves::List) return lists(camera);
  return algHdlType == Serves::All || camera == cameraId;
}

zqyra_sdk_baselink_chn_s::zqyra_sdk_baselink_chn_s(void *handle) : chnHandle(handle) {
  for (uint32_t i = 0; i < kMaxInstances; ++i) algChl[i].index = i;
}

zqyra_sdk_baselink_chn_s::~zqyra_sdk_baselink_chn_s() {
  for (Instance &instance : *this) {
    if (instance.handle) deleteHandle(instance, instance.handle);
  }
}

Instance *Channel::freePosition() {
  // With three positions used and 1 cleared, this gives 1; with none cleared, end() is position 3,
  // which counts only once createInstance raises algChlNum.
  if (Instance *const released = first([](const Instance &instance) { return !instance.alg; })) return released;
  return algChlNum < kMaxInstances ? end() : nullptr;
}

uint32_t Channel::inflight() {
  const std::lock_guard<Mutex> guard(jobsLock);
  uint32_t count = 0;
  for (const Job *job = firstJob; job; job = job->nextInFlight) ++count;
  return count;
}

bool ZQYRA_BaseLink_AlgChlWantsFrame(const Channel &channel, const Instance &instance, const Frame &frame) {
  // usable() must precede skips(), since only a position with a handle is sure to have an alg.
  return frame.chnHandle == channel.chnHandle && instance.usable() && !skips(frame, instance.alg->algId) &&
         instance.serves(frame.cameraId);
}

int deleteHandle(Instance &instance, void *handle) {
  const std::lock_guard<NamedMutex> guard(*instance.algLock);
  return guarded([&] { return instance.alg->Delete(handle); });
}

}  // namespace yra::pipeline
