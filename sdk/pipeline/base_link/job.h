// A job is one batch on its way through a link's algorithms. It has a slot for every call of an instance; the slots of
// a chain run one after the other, and the chains side by side. When the last chain has ended, the batch is handed on.
#pragma once

#include <cstdint>

#include "sdk/pipeline/base_link/channel.h"

struct zqyra_sdk_baselink_prm_s;
struct zqyra_sdk_baselink_s;

namespace yra::pipeline {

constexpr uint32_t kMaxSlots = 256;

// Some frames of a batch: bit i stands for its frame i.
using FrameSet = uint16_t;

struct zqyra_sdk_baselink_slot_s {
  Job *job;
  Instance *instance;
  uint32_t cpuId;
  FrameSet frames;
  uint8_t dataStart;
  bool startsChain;  // else it follows the slot before it
};

struct zqyra_sdk_baselink_job_s {
  Slot *begin() { return slots; }
  Slot *end() { return slots + slotNum; }
  FrameList framesOf(FrameSet set) const;

  zqyra_sdk_baselink_s *link;
  Channel *channel;
  FrameList list;
  Counter chainsLeft;
  Job *nextInFlight;  // this and the next under the channel's jobsLock
  bool done;
  uint32_t slotNum;
  Slot slots[kMaxSlots];
};

// A link's share in the thread pool and the job records that all links of the process use. The first link makes them
// with its own settings, the last one deletes them.
class SharedPool {
 public:
  explicit SharedPool(const zqyra_sdk_baselink_prm_s &prm);
  ~SharedPool();
  SharedPool(const SharedPool &) = delete;
  SharedPool &operator=(const SharedPool &) = delete;

  zqyra_utils_thrpool_s *threads() const;
  // Has the workers of each CPU started, once in the pool's life.
  void requestCpuWorkers();

  // Waits for a record; null when the thread shall end.
  Job *takeJob();
  void giveBack(Job &job);
};

// Fill the slots of a job that has its link, its channel and its batch, and raise the frames' numData by what the slots
// will write. A job that would overflow either gets no slots.
void ZQYRA_BaseLink_AsyncProc(Job &job);        // by type: the first instance of each algorithm takes all frames
void ZQYRA_BaseLink_AsyncMultiProc(Job &job);   // by type, on a multi-camera link: a chain for each camera
void ZQYRA_BaseLink_AsyncProcAlgObj(Job &job);  // by instance: each takes the frames that it wants

// Queues the job's chains. From here on it is the workers', and may be done and in other use when this returns.
void ZQYRA_BaseLink_SubmitTask(Job &job);

}  // namespace yra::pipeline
