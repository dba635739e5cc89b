// A thread whose waits end by a stop request, as those of the core's own threads do.
#pragma once

#include <atomic>
#include <thread>
#include <utility>

#include "sdk/core/sync.h"

class StoppableThread {
 public:
  template <class F>
  explicit StoppableThread(F work)
      : thread_([this, work = std::move(work)]() mutable {
          yra::StopRequest::bind(&stop_);
          work();
          ended_ = true;
        }) {}
  ~StoppableThread() { stop(); }
  StoppableThread(const StoppableThread &) = delete;
  StoppableThread &operator=(const StoppableThread &) = delete;

  bool ended() const { return ended_; }
  void requestStop() { stop_.request(); }
  void stop() {
    requestStop();
    join();
  }
  void join() {
    if (thread_.joinable()) thread_.join();
  }

 private:
  yra::StopRequest stop_;
  std::atomic<bool> ended_{false};
  std::thread thread_;
};
