// What a base link counts and measures, and the timing marks that it writes into frames. All from any thread.
#pragma once

#include <array>
#include <cstdint>

#include "sdk/pipeline/base_link/job.h"
#include "sdk/pipeline/debug_time.h"

namespace yra::pipeline {

// The calls of the instances in one position, of all channels. Times are per frame.
struct RunStatistics {
  static constexpr uint32_t kNoMinimum = 0xFFFFFFFF;

  uint32_t minimum() const { return minMs == kNoMinimum ? 0 : minMs; }

  const Algorithm *alg = nullptr;  // null: no call so far
  uint32_t cameraId = 0;
  uint32_t errNum = 0;
  uint32_t totalNum = 0;
  uint32_t totalMs = 0;
  // Since the last print.
  uint32_t minMs = kNoMinimum;
  uint32_t maxMs = 0;
  uint32_t num = 0;
  uint32_t sumMs = 0;
};

struct CreationTime {
  const char *algName = nullptr;
  uint32_t cameraId = 0;
  uint32_t createMs = 0;
  void *handle = nullptr;  // null: the entry is free
};

struct LinkStatistics {
  explicit LinkStatistics(const char *linkName) : statLock(nameOf("Mutex_Stastic_%s", linkName)) {}

  // Frames.
  Counter recv{0};
  Counter sendOrig{0};
  Counter sendCloned{0};
  Counter bypass{0};
  Counter invalid{0};  // without an instance
  Counter deferred[kDeferrals] = {};
  // NEW_DATA commands.
  Counter newCmd{0};
  Counter emptyCmd{0};  // that found no frame
  Counter cmdToSelf{0};
  Counter cmdToNext{0};
  Counter success{0};       // batches in which an algorithm had work
  Counter outqueCbLine{0};  // how far the last return of metabufs has come

  Counter recvAtPeriodicPrint{0};
  Counter recvAtChannelPrint{0};
  Counter channelPrintMs{0};

  NamedMutex statLock;  // guards the two tables
  std::array<RunStatistics, kMaxInstances> runs;
  std::array<CreationTime, 256> creations;
};

void ZQYRA_BaseLink_Debug_StasticEnd(zqyra_sdk_baselink_s &link, const Instance &instance, uint32_t frames, int status,
                                     uint32_t startMs);
// The name is the algorithm's own, which lives as long as the link.
void ZQYRA_BaseLink_Debug_CreateTime(zqyra_sdk_baselink_s &link, void *handle, uint32_t ms, const char *algName,
                                     uint32_t cameraId);
// Without force only every YRA_FRAMEWORK_LOG_INTERVAL frames. To YRA_FRAMEWORK_LOG_FILE, if that is set.
void ZQYRA_BaseLink_PrintStastic(zqyra_sdk_baselink_s &link, bool force);
// Adds the link's figures in the record's first free entries.
void ZQYRA_BaseLink_GetDebugTime(zqyra_sdk_baselink_s &link, zqyra_sdk_debug_time_s &out);

// Where a frame is. Only frames that are timed are marked.
enum class Mark {
  // Of whole frames.
  LeftInQueue,
  Pending,
  Batched,
  LeftOutQueue,
  // Of the entries that a slot writes.
  Queued,
  Started,
  Called,
  Returned,
  Finished,
};

void ZQYRA_BaseLink_DebugFillMs(const FrameList &frames, Mark mark);
void ZQYRA_BaseLink_DebugFillMs(const Slot &slot, Mark mark);

}  // namespace yra::pipeline
