#include "sdk/core/stdout_redirect.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <mutex>

namespace yra {

namespace {

// Recursive, since a table that is being printed may allocate, and an allocation may print its own backtrace.
std::recursive_mutex &redirectLock() {
  static auto *const lock = new std::recursive_mutex;
  return *lock;
}

}  // namespace

StdoutRedirect::StdoutRedirect(const char *path) {
  if (!path || !path[0]) return;
  redirectLock().lock();
  const int file = open(path, O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
  if (file >= 0) {
    fflush(stdout);
    saved_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 0);
    if (saved_ >= 0) dup2(file, STDOUT_FILENO);
    close(file);
  }
  if (saved_ < 0) redirectLock().unlock();
}

StdoutRedirect::~StdoutRedirect() {
  if (saved_ < 0) return;
  fflush(stdout);
  dup2(saved_, STDOUT_FILENO);
  close(saved_);
  redirectLock().unlock();
}

}  // namespace yra
