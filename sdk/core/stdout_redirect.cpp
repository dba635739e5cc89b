#include "sdk/core/stdout_redirect.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <type_traits>
#include <utility>

#include "sdk/core/module.h"

namespace yra {

namespace {

constexpr int kFirstOwn = STDERR_FILENO + 1;  // the lowest descriptor that is no standard stream's

std::recursive_mutex turns;
static_assert(std::is_trivially_destructible_v<std::recursive_mutex>);

// While the standard output is closed, a file that is being opened has its descriptor for a moment, in which it must
// not be taken for the output. Nobody waits for anything under this lock.
Mutex descriptors;

// -1 when the file can't be opened.
int openAtEnd(const char *path) {
  if (!path || !path[0]) return -1;
  const std::lock_guard<Mutex> guard(descriptors);
  const int file = open(path, O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0644);
  if (file < 0 || file >= kFirstOwn) return file;
  const int moved = fcntl(file, F_DUPFD_CLOEXEC, kFirstOwn);
  close(file);
  return moved;
}

thread_local FILE *fileOfThisThread = nullptr;
thread_local StdoutRedirect *innermost = nullptr;  // of those that this thread has and that are active

// These two are for whoever has the turn: whether the output had its error mark before it was moved, which is the
// application's then, and the first file that could not take all.
bool wasMarked = false;
char cutFile[PATH_MAX];

// Each line of another thread goes wholly to one side.
struct HeldOutput {
  HeldOutput() { flockfile(stdout); }
  ~HeldOutput() { funlockfile(stdout); }
};

// To no descriptor: closes it.
void moveOutput(int to) {
  fflush(stdout);
  if (to >= 0) {
    dup2(to, STDOUT_FILENO);
  } else {
    close(STDOUT_FILENO);
  }
}

}  // namespace

// The turn is kept when the file can't be opened: a part of the command that tries again may hold locks by then.
StdoutRedirect::StdoutRedirect(const char *path) {
  if (!path || !path[0]) return;
  turn_ = std::unique_lock<std::recursive_mutex>(turns);
  const int file = openAtEnd(path);
  if (file < 0) return;
  {
    const HeldOutput held;
    if (innermost) {
      innermost->flush();
    } else {
      fflush(stdout);
      wasMarked = ferror(stdout) != 0;
    }
    const std::lock_guard<Mutex> guard(descriptors);
    saved_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, kFirstOwn);
    const bool wasClosed = saved_ < 0 && errno == EBADF;
    active_ = (saved_ >= 0 || wasClosed) && dup2(file, STDOUT_FILENO) >= 0;
  }
  close(file);
  if (!active_) return;
  copyName(path_, path);
  outer_ = std::exchange(innermost, this);
}

StdoutRedirect::~StdoutRedirect() {
  if (active_) {
    const HeldOutput held;
    flush();
    moveOutput(saved_);
    innermost = outer_;
  }
  if (saved_ >= 0) close(saved_);
  if (!active_ || outer_ || !cutFile[0]) return;
  LOG_ERR("Failed to write file %s\n", cutFile);
  cutFile[0] = 0;
}

// Into the file. A full disk may have shown before, in the output's error mark, which must not outlast the redirect.
void StdoutRedirect::flush() {
  const bool isWritten = fflush(stdout) == 0;
  if (isWritten && (wasMarked || !ferror(stdout))) return;
  if (!wasMarked) clearerr(stdout);
  if (!cutFile[0]) copyName(cutFile, path_);
}

bool StdoutRedirect::inThisThread() {
  return innermost != nullptr;
}

StdoutRedirect::Pause::Pause() {
  const StdoutRedirect *outermost = innermost;
  while (outermost && outermost->outer_) outermost = outermost->outer_;
  if (!outermost || outermost->saved_ < 0) return;
  file_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, kFirstOwn);
  if (file_ < 0) return;
  const HeldOutput held;
  innermost->flush();
  moveOutput(outermost->saved_);
}

StdoutRedirect::Pause::~Pause() {
  if (file_ < 0) return;
  const HeldOutput held;
  moveOutput(file_);
  wasMarked = ferror(stdout) != 0;
  close(file_);
}

LogToFile::LogToFile(const char *path) : outer_(fileOfThisThread) {
  const int file = openAtEnd(path);
  if (file < 0) return;
  file_ = fdopen(file, "a");
  if (!file_) {
    close(file);
    return;
  }
  setvbuf(file_, buffer_, _IOFBF, sizeof buffer_);
  fileOfThisThread = file_;
}

LogToFile::~LogToFile() {
  if (!file_) return;
  fileOfThisThread = outer_;
  fclose(file_);
}

FILE *LogToFile::ofThisThread() {
  return fileOfThisThread;
}

}  // namespace yra
