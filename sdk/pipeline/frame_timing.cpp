/*
 * Condenses the marks of a frame into two sums, time spent waiting and time spent in algorithms.
 * The sums feed two collectors that are made on first use, and a frame with too large a sum is
 * printed at once as a table. Separately, a counter picks frames for regular printing. The lock
 * covers the collectors and the path, and the path is copied out so that tables are printed
 * without it.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/frame_timing.h"

#include <cstring>
#include <mutex>

#include "sdk/core/stdout_redirect.h"

namespace yra::pipeline {

namespace {

constexpr uint32_t kAbnormalMs = 1000;
constexpr uint32_t kEndlessCycle = 0x7fffffff;
constexpr size_t kMaxPathLength = 510;

// 0 when a mark is missing, as on a frame that was under way when the marks were switched on.
uint32_t between(uint32_t from, uint32_t to) {
  // Unsigned subtraction stays right when the clock wraps: from 0xFFFFFFF0 to 0x10 gives 32.
  return from && to ? to - from : 0;
}

struct FrameTimes {
  uint32_t schedule = 0;  // in queues and lists
  uint32_t algorithms = 0;
};

// The way from recv to Frame_out belongs to the frame and is counted once, from the first entry.
// With recv 100, Frame_out 110, ChList_in 110, Alg_In 115, Alg_Out 145 and Out_out 150, a single
// entry gives schedule 10 + 5 + 5 = 20 and algorithms 30.
FrameTimes timesOf(const Frame &frame) {
  FrameTimes sum;
  if (frame.numData > 0) sum.schedule = between(frame.time[0].recv, frame.time[0].Frame_out);
  for (uint32_t i = 0; i < frame.numData; ++i) {
    const zqyra_sdk_metabuf_time_s &time = frame.time[i];
    if (frame.data[i].type == ZQYRA_SDK_DATA_NONE || !time.Alg_In || !time.Alg_Out) continue;
    sum.schedule += between(time.ChList_in, time.Alg_In) + between(time.Alg_Out, time.Out_out);
    sum.algorithms += time.Alg_Out - time.Alg_In;
  }
  return sum;
}

// The host link sets this mark on the last entry only, so it must be read from there.
uint32_t callbackMark(const Frame &frame) {
  return frame.numData > 0 ? frame.time[frame.numData - 1].Cb_Out : 0;
}

void printTable(const Frame &frame) {
  constexpr char kHeader[] =
      "|     chnHandle|camera|idx|            type(code)|      recv|  Frame_In| Frame_out| ChList_in|ChlList_out|"
      "   Pool_in|  Pool_Out|bath|  bath_idx|    Alg_In|   Alg_Out|    Out_In|   Out_out| total|";
  LOG_TABLE("%s\n", kHeader);
  LOG_TABLE("|%s|\n", std::string(strlen(kHeader) - 2, '-').c_str());
  for (uint32_t i = 0; i < frame.numData; ++i) {
    const zqyra_sdk_metabuf_time_s &t = frame.time[i];
    const uint32_t type = frame.data[i].type;
    LOG_TABLE("|%14p|%6d|%3u|%17s(%3u)|%10u|%10u|%10u|%10u|%11u|%10u|%10u|%4u|%10u|%10u|%10u|%10u|%10u|%6u|\n",
              frame.chnHandle, frame.cameraId, i, ZQYRA_SDK_Utils_MetaBufDebug_GetAlgName(type), type, t.recv,
              t.Frame_In, t.Frame_out, t.ChList_in, t.ChlList_out, t.Pool_in, t.Pool_Out, t.bath, t.bath_idx, t.Alg_In,
              t.Alg_Out, t.Out_In, t.Out_out, between(t.ChList_in, t.Out_out));
  }
  LOG_TABLE("|Cb_Out:%10u|\n", callbackMark(frame));
}

}  // namespace

std::string FrameTiming::currentPath() {
  const std::lock_guard<Mutex> guard(lock_);
  return toFile_ ? path_ : "";
}

FrameTiming::OwnedTracer FrameTiming::makeTracer() const {
  zqyra_sdk_metabuf_trace_prm_s prm{};
  copyName(prm.name, linkName_);
  prm.framesPerCycle = kEndlessCycle;
  prm.timeFlag = 1;
  prm.algTrace = 1;
  zqyra_sdk_metabuf_trace_s *tracer = nullptr;
  need(ZQYRA_SDK_Utils_MetaBufDebug_Create(&tracer, &prm) == 0);
  return OwnedTracer(tracer);
}

void FrameTiming::ZQYRA_SDK_HostLink_StaticTime(const FrameList &list) {
  // The list must not be empty: its first frame is read here, and its length is a divisor below.
  const Frame &frame = *list.bufs[0];
  if (!frame.timed) return;
  const FrameTimes times = timesOf(frame);
  if (times.schedule != 0) {
    const std::lock_guard<Mutex> guard(lock_);
    if (!scheduleTime_) scheduleTime_ = makeTimeStatistics(nameOf("%s-scheduleTime", linkName_), 1, kEndlessCycle, 1);
    // The first frame's waiting time is shared out over the list: 80 ms in a list of 4 goes in as
    // 20.
    ZQYRA_SDK_Utils_Times_Process(scheduleTime_.get(), times.schedule / list.numBufs);
  }
  if (times.algorithms != 0) {
    const std::lock_guard<Mutex> guard(lock_);
    if (!tracer_) tracer_ = makeTracer();
    ZQYRA_SDK_Utils_MetaBufDebug_Process(tracer_.get(), &frame);
  }
  // Either sum alone is enough for a printout, but exactly 1000 ms is not.
  if (times.schedule <= kAbnormalMs && times.algorithms <= kAbnormalMs) return;
  const LogToFile file(currentPath().c_str());
  printBanner("Abnormal Info");
  LOG_TABLE("scheduleTime:%u, commAlgConsume:%u\n", times.schedule, times.algorithms);
  printTable(frame);
}

void FrameTiming::printIfDue(const Frame &frame) {
  // The counter moves only while printing is on and is not set back by a toggle. With an interval
  // of 100, counts 0, 100 and 200 print. The interval must not be 0, as it is the divisor here.
  if (!printing_ || printCounter_++ % interval_ != 0) return;
  const LogToFile file(currentPath().c_str());
  printTable(frame);
  LOG_TABLE("frame_id:%d | Total_Cb_Out(ms):%10d|\n", frame.frameId, between(frame.time[0].recv, callbackMark(frame)));
}

void FrameTiming::togglePrinting(const char *path) {
  std::unique_lock<Mutex> guard(lock_);
  if (path) path_.assign(path, strnlen(path, kMaxPathLength));
  toFile_ = path != nullptr;
  // Each toggle brings back the default, so an interval of one's own has to be set after switching
  // on.
  interval_ = kDefaultInterval;
  printing_ = !printing_;
  if (printing_) return;
  const std::string lastPath = path_;
  // Taking both collectors out under the lock leaves the link's task free to start new ones, while
  // the old ones are printed without the lock and deleted on return.
  const TimeStatistics scheduleTime = std::move(scheduleTime_);
  const OwnedTracer tracer = std::move(tracer_);
  guard.unlock();

  if (scheduleTime) ZQYRA_SDK_Utils_Time_Print(scheduleTime.get());
  zqyra_sdk_debug_prm_s request{};
  request.path = lastPath.c_str();
  if (tracer) ZQYRA_SDK_Utils_MetaBufDebug_Print(tracer.get(), &request);
}

}  // namespace yra::pipeline
