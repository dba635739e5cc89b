// What a base link keeps of an algorithm, of an instance of it, and of a channel.
//
// Only the link's task changes these records, under the link's tableLock, which debug output takes to read them. It
// changes nothing that a job reads of an instance before the channel's jobs are done. Counters are atomic.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "sdk/core/sync.h"
#include "sdk/core/utils/utils_thrpool.h"
#include "sdk/pipeline/algorithm.h"
#include "sdk/pipeline/channel_commands.h"
#include "sdk/pipeline/owners.h"

namespace yra::pipeline {

using Counter = std::atomic<uint32_t>;
using OwnedPool = Owner<zqyra_utils_thrpool_s, ZQYRA_SDK_Utils_ThrPool_Delete>;

constexpr uint32_t kMaxInstances = 256;

using Algorithm = struct zqyra_sdk_baselink_alg_s;
using Instance = struct zqyra_sdk_baselink_algchl_s;
using Channel = struct zqyra_sdk_baselink_chn_s;
using Slot = struct zqyra_sdk_baselink_slot_s;
using Job = struct zqyra_sdk_baselink_job_s;

struct zqyra_sdk_baselink_alg_s : zqyra_sdk_alg_desc_s {
  zqyra_sdk_baselink_alg_s(const zqyra_sdk_alg_desc_s &desc, const zqyra_sdk_alg_attach_s &attach);
  ~zqyra_sdk_baselink_alg_s();

  const uint32_t cpuId;
  const uint32_t priority;
  const char *traceName;  // lasts as long as the process, as the thread tracer needs it
  bool started = false;   // its ModuleInit has succeeded, and DeInit is due
  Algorithm *prev = nullptr;
  Algorithm *next = nullptr;
};

// Which cameras an instance serves.
enum class Serves { All, List, One };

enum class InstanceState : uint32_t { Idle, Schedule, Waiting, Running, PostProc };

// A position of a channel's table; free while it has no algorithm.
struct zqyra_sdk_baselink_algchl_s {
  bool is(uint32_t algId) const { return alg && alg->algId == algId; }
  bool usable() const { return handle && !bypass; }
  bool lists(uint32_t camera) const;
  bool serves(uint32_t camera) const;
  uint32_t cpuId() const { return boundCpu.value_or(alg->cpuId); }

  uint32_t index = 0;
  const Algorithm *alg = nullptr;
  void *handle = nullptr;  // null in a used position: it could not be made anew
  bool bypass = false;
  Serves algHdlType = Serves::All;
  uint32_t cameraId = ZQYRA_SDK_NO_CAMERA;
  uint32_t camNum = 0;
  Block<uint32_t[]> cameras;
  std::optional<uint32_t> boundCpu;
  OwnedPool exclusivePool;
  std::optional<NamedMutex> algLock;  // around every call of the handle; made when the position is first used

  Counter busy{0};  // its slots in jobs that have not run yet
  Counter bypassCnt{0};
  Counter runCnt{0};
  std::atomic<InstanceState> state{InstanceState::Idle};
};

// Why frames had to stay in a pending list, in the order of the table's columns.
enum Deferral {
  kUnderBatch,
  kOverBatch,
  kDiffBatchId,
  kDiffAlgId,
  kOverMaxBuf,
  kPrevProcDone,
  kPendOnOrig,
  kDeferrals
};

struct zqyra_sdk_baselink_chn_s {
  explicit zqyra_sdk_baselink_chn_s(void *handle);
  ~zqyra_sdk_baselink_chn_s();  // deletes the instances

  // The positions that have ever been used.
  Instance *begin() { return algChl; }
  Instance *end() { return algChl + algChlNum; }

  // Null when there is none.
  template <class Test>
  Instance *first(Test test) {
    for (Instance &instance : *this) {
      if (test(instance)) return &instance;
    }
    return nullptr;
  }
  Instance *withHandle(const void *handle) {
    return first([=](const Instance &instance) { return handle && instance.handle == handle; });
  }
  Instance *ofCamera(uint32_t camera) {
    return first([=](const Instance &instance) { return instance.alg && instance.cameraId == camera; });
  }
  Instance *freePosition();

  uint32_t inflight();

  void *const chnHandle;
  uint32_t algChlNum = 0;
  Instance algChl[kMaxInstances];

  // The task's alone.
  Frame *firstPending = nullptr;
  Frame **pendingEnd = &firstPending;
  uint32_t waitTurns = 0;
  uint32_t lastBatchId = 0;
  bool flushSwitch = false;    // its frames pass unprocessed
  bool mayHoldFrames = false;  // a diff-inout algorithm has run since the channel was last flushed

  Counter pendingNum{0};
  Counter deferred[kDeferrals] = {};

  // Frames wait for the jobs in flight. The task sets this before it looks at the jobs, and a job reads it after it has
  // left their list: so either the task finds the job gone, or the job wakes the task.
  std::atomic<bool> scheduling{false};
  Mutex jobsLock;
  Job *firstJob = nullptr;  // those in flight, the oldest first
};

// Whether the instance takes the frame when the link schedules by instance.
bool ZQYRA_BaseLink_AlgChlWantsFrame(const Channel &channel, const Instance &instance, const Frame &frame);

// Calls the algorithm's Delete for a handle that has left its position.
int deleteHandle(Instance &instance, void *handle);

}  // namespace yra::pipeline
