// Collects what the in-house libraries log while it lives, instead of printing it.
#pragma once

#include <cstdio>
#include <mutex>
#include <string>

#include "algutils/include/alg_log.h"

class AlgLogCapture {
 public:
  AlgLogCapture() {
    const zqyra_alg_log_output_s output{write, this};
    ZQYRA_ALG_Log_RegOutput(&output);
  }
  ~AlgLogCapture() { ZQYRA_ALG_Log_RegOutput(nullptr); }
  AlgLogCapture(const AlgLogCapture &) = delete;
  AlgLogCapture &operator=(const AlgLogCapture &) = delete;

  // All lines since the last call.
  std::string take() {
    const std::lock_guard<std::mutex> guard(lock_);
    return std::exchange(text_, {});
  }
  // The condition of the one failed parameter check since the last call; empty when there was none.
  std::string failedCheck() {
    std::string text = take();
    const std::string before = "check parameter \"";
    const size_t start = text.find(before);
    const size_t end = text.rfind("\" failed!\n");
    if (start == std::string::npos || end == std::string::npos) return text;
    return text.substr(start + before.size(), end - start - before.size());
  }

 private:
  static int write(void *context, int, const char *format, va_list args) {
    char line[4096];
    const int length = vsnprintf(line, sizeof line, format, args);
    auto &self = *static_cast<AlgLogCapture *>(context);
    const std::lock_guard<std::mutex> guard(self.lock_);
    self.text_ += line;
    return length;
  }

  std::mutex lock_;
  std::string text_;
};
