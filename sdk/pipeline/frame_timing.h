// What the host link makes of the timing marks of finished frames: statistics, and tables of single frames.
#pragma once

#include <atomic>
#include <string>

#include "sdk/core/sync.h"
#include "sdk/pipeline/metabuf_tracer.h"
#include "sdk/pipeline/time_statistics.h"

namespace yra::pipeline {

// The host link's task feeds it, and debug commands steer it from any thread.
class FrameTiming {
 public:
  // The name is borrowed.
  explicit FrameTiming(const char *linkName) : linkName_(linkName) {}

  // Takes the list's first frame for all. One that has taken more than a second is printed.
  void ZQYRA_SDK_HostLink_StaticTime(const FrameList &list);
  // While printing is on, prints the first frame and then one in every so many.
  void printIfDue(const Frame &frame);

  // Turning it off prints the statistics and ends them. The path may be null.
  void togglePrinting(const char *path);
  void setInterval(uint32_t frames) { interval_ = frames; }

  static constexpr uint32_t kDefaultInterval = 100;

 private:
  using OwnedTracer = Owner<zqyra_sdk_metabuf_trace_s, ZQYRA_SDK_Utils_MetaBufDebug_Delete>;

  // Empty for the console.
  std::string currentPath();
  OwnedTracer makeTracer() const;

  const char *const linkName_;
  std::atomic<bool> printing_{false};
  std::atomic<uint32_t> interval_{kDefaultInterval};
  std::atomic<uint32_t> printCounter_{0};

  Mutex lock_;  // guards the rest; never held while a table is printed
  bool toFile_ = false;
  std::string path_;  // the last that was given
  TimeStatistics scheduleTime_;
  OwnedTracer tracer_;
};

}  // namespace yra::pipeline
