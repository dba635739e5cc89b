#include "sdk/pipeline/log.h"

#include "sdk/pipeline/base_link/link_statistics.h"

#include <algorithm>
#include <iterator>
#include <mutex>

#include "sdk/core/env.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_time.h"
#include "sdk/core/stdout_redirect.h"
#include "sdk/pipeline/base_link/base_link.h"

namespace yra::pipeline {

namespace {

using Times = zqyra_sdk_metabuf_time_s;
using StatLock = std::lock_guard<NamedMutex>;

bool printIsDue(LinkStatistics &stat) {
  const int64_t interval = env::number("YRA_FRAMEWORK_LOG_INTERVAL");
  const uint32_t received = stat.recv;
  if (interval < 1 || received - stat.recvAtPeriodicPrint < interval) return false;
  stat.recvAtPeriodicPrint = received;
  return true;
}

// The figures so far; the next period begins.
std::array<RunStatistics, kMaxInstances> takeRuns(LinkStatistics &stat) {
  const StatLock guard(stat.statLock);
  const std::array<RunStatistics, kMaxInstances> runs = stat.runs;
  for (RunStatistics &run : stat.runs) {
    run.num = run.sumMs = run.maxMs = 0;
    run.minMs = RunStatistics::kNoMinimum;
  }
  return runs;
}

void printStatistics(Link &link) {
  const std::string path = env::get("YRA_FRAMEWORK_LOG_FILE").value_or("");
  static Mutex printLock;  // keeps the lines of two links apart
  const std::lock_guard<Mutex> guard(printLock);
  const LogToFile file(path.c_str());

  LinkStatistics &stat = link.stat;
  zqyra_osa_datetime_s now{};
  const auto millisecond = static_cast<uint32_t>(ZQYRA_SDK_Osa_GetDateTime64(&now) % 1000);
  LOG_TABLE("\n");
  LOG_TABLE("[STATSTIC]--------- [%u-%02u-%02u:%02u:%02u:%02u:%03u][%s] stastic----------------\n", now.year, now.month,
            now.day, now.hour, now.minute, now.second, millisecond, link.name());
  LOG_TABLE("[STATSTIC]Total: Recv:%u Invalid:%u Bypass:%u Send(Orig):%u Send(Cloned):%u\n", stat.recv.load(),
            stat.invalid.load(), stat.bypass.load(), stat.sendOrig.load(), stat.sendCloned.load());
  for (const RunStatistics &run : takeRuns(stat)) {
    if (!run.alg) continue;
    LOG_TABLE(
        "[STATSTIC][ID %u:%s]: [CameraId:%d TotalNum:%u TotalTime:%ums Err:%u] num:%u Max:%ums Min:%ums Avg:%ums.\n",
        run.alg->algId, run.alg->name, run.cameraId, run.totalNum, run.totalMs, run.errNum, run.num, run.maxMs,
        run.minimum(), run.num ? run.sumMs / run.num : 0);
  }
  LOG_TABLE("[STATSTIC]------------end---------------------\n");
  LOG_TABLE("\n");
}

// Marks the frame's entries that have entered a queue and not yet left it.
void markLeft(Frame &frame, uint32_t Times::*entered, uint32_t Times::*left, uint32_t now) {
  for (uint32_t i = 0; i < frame.numData; ++i) {
    if (frame.time[i].*entered && !(frame.time[i].*left)) frame.time[i].*left = now;
  }
}

// Which of them this link's algorithms will write is not known yet.
void markUnusedEntries(Frame &frame, uint32_t Times::*word, uint32_t now) {
  for (uint32_t i = frame.numData; i < ZQYRA_SDK_METABUF_MAX_DATA; ++i) frame.time[i].*word = now;
}

uint32_t Times::*wordOfSlotMark(Mark mark) {
  switch (mark) {
    case Mark::Queued:
      return &Times::Pool_in;
    case Mark::Started:
      return &Times::Pool_Out;
    case Mark::Called:
      return &Times::Alg_In;
    case Mark::Returned:
      return &Times::Alg_Out;
    default:
      return &Times::Out_In;
  }
}

}  // namespace

void ZQYRA_BaseLink_Debug_StasticEnd(Link &link, const Instance &instance, uint32_t frames, int status,
                                     uint32_t startMs) {
  const uint32_t now = ZQYRA_SDK_Osa_GetCurMsTime();
  const StatLock guard(link.stat.statLock);
  RunStatistics &run = link.stat.runs[instance.index];
  run.alg = instance.alg;
  run.cameraId = link.runs(ZQYRA_SDK_RUNMODE_MULTI_CAM) ? instance.cameraId : ZQYRA_SDK_NO_CAMERA;
  run.totalNum += frames;
  if (status != 0) {
    run.errNum += frames;
    return;
  }
  const uint32_t elapsed = now - startMs;
  run.minMs = std::min(run.minMs, elapsed / frames);
  run.maxMs = std::max(run.maxMs, elapsed / frames);
  run.num += frames;
  run.sumMs += elapsed;
  run.totalMs += elapsed;
}

void ZQYRA_BaseLink_Debug_CreateTime(Link &link, void *handle, uint32_t ms, const char *algName, uint32_t cameraId) {
  const StatLock guard(link.stat.statLock);
  for (CreationTime &entry : link.stat.creations) {
    if (entry.handle) continue;
    entry = {algName, cameraId, ms, handle};
    return;
  }
}

void ZQYRA_BaseLink_PrintStastic(Link &link, bool force) {
  guarded([&] {
    if (force || printIsDue(link.stat)) printStatistics(link);
  });
}

void ZQYRA_BaseLink_GetDebugTime(Link &link, zqyra_sdk_debug_time_s &out) {
  auto *run = std::find_if(std::begin(out.run), std::end(out.run), [](const auto &entry) { return entry.algId == 0; });
  auto *create =
      std::find_if(std::begin(out.create), std::end(out.create), [](const auto &entry) { return !entry.handle; });
  const StatLock guard(link.stat.statLock);
  for (const RunStatistics &from : link.stat.runs) {
    if (!from.alg || run == std::end(out.run)) continue;
    const uint32_t average = from.totalNum ? from.totalMs / from.totalNum : 0;
    *run = {{}, from.alg->algId, from.cameraId, from.minimum(), from.maxMs, average, {}};
    copyName(run++->algName, from.alg->name);
  }
  for (const CreationTime &from : link.stat.creations) {
    if (!from.handle || create == std::end(out.create)) continue;
    *create = {{}, from.cameraId, from.createMs, from.handle, {}};
    copyName(create++->algName, from.algName);
  }
}

void ZQYRA_BaseLink_DebugFillMs(const FrameList &frames, Mark mark) {
  for (Frame *frame : frames) {
    if (!frame->timed) continue;
    const uint32_t now = ZQYRA_SDK_Osa_GetCurMsTime();
    if (mark == Mark::LeftInQueue) markLeft(*frame, &Times::Frame_In, &Times::Frame_out, now);
    if (mark == Mark::Pending) markUnusedEntries(*frame, &Times::ChList_in, now);
    if (mark == Mark::Batched) markUnusedEntries(*frame, &Times::ChlList_out, now);
    if (mark == Mark::LeftOutQueue) markLeft(*frame, &Times::Out_In, &Times::Out_out, now);
  }
}

void ZQYRA_BaseLink_DebugFillMs(const Slot &slot, Mark mark) {
  for (FrameSet rest = slot.frames; rest != 0; rest &= rest - 1) {
    Frame &frame = *slot.job->list.bufs[__builtin_ctz(rest)];
    if (!frame.timed) continue;
    for (uint32_t i = 0; i < slot.instance->alg->resCount; ++i) {
      Times &times = frame.time[slot.dataStart + i];
      times.valid = 1;
      times.*wordOfSlotMark(mark) = ZQYRA_SDK_Osa_GetCurMsTime();
      if (mark != Mark::Called) continue;
      times.bath = __builtin_popcount(slot.frames);
      times.bath_idx = frame.batchId;
    }
  }
}

}  // namespace yra::pipeline
