// Collects what the core logs while it lives, instead of printing it.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "sdk/core/utils_log.h"

// Gathers formatted log lines in one list that a test can search or join. The writer gets no
// pointer to an object, so the list and its mutex are static and shared by all captures: creating
// one empties what an earlier one gathered. Keep one at a time, since destroying any of them
// restores the writer.
class LogCapture {
 public:
  LogCapture() {
    lines().clear();
    const zqyra_utils_log_write_fn writer = write;
    ZQYRA_SDK_Utils_LogRegister(&writer);
  }
  ~LogCapture() { ZQYRA_SDK_Utils_LogRestoreWriter(); }
  LogCapture(const LogCapture &) = delete;
  LogCapture &operator=(const LogCapture &) = delete;

  // How many lines contain the text.
  int count(const std::string &text) const {
    std::lock_guard<std::mutex> guard(lock());
    int found = 0;
    for (const std::string &line : lines()) found += line.find(text) != std::string::npos;
    return found;
  }
  bool has(const std::string &text) const { return count(text) > 0; }

  std::string all() const {
    std::lock_guard<std::mutex> guard(lock());
    std::string text;
    for (const std::string &line : lines()) text += line;
    return text;
  }

  void clear() {
    std::lock_guard<std::mutex> guard(lock());
    lines().clear();
  }

 private:
  static std::mutex &lock() {
    static std::mutex mutex;
    return mutex;
  }
  static std::vector<std::string> &lines() {
    static std::vector<std::string> all;
    return all;
  }
  // Each call makes one entry, cut after 8191 characters. The mutex is taken once the text is
  // formatted, so logging threads wait only for the append.
  static int write(uint32_t, uint32_t, const char *format, va_list args) {
    char text[8192];
    vsnprintf(text, sizeof text, format, args);
    std::lock_guard<std::mutex> guard(lock());
    lines().push_back(text);
    return 0;
  }
};
