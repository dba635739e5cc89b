#include "sdk/core/stdout_redirect.h"

#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <type_traits>

#include "sdk/core/file.h"
#include "sdk/core/sync.h"
#include "sdk/core/utils_log.h"

namespace yra {

namespace {

std::recursive_mutex turns;
static_assert(std::is_trivially_destructible_v<std::recursive_mutex>);

// While the standard output is closed, a file that is being opened has its descriptor for a moment, in which it must
// not be taken for the output. Nobody waits for anything under this lock.
Mutex descriptors;

// -1 when the file can't be opened.
int openAtEnd(const char *path) {
  if (!path || !path[0]) return -1;
  const std::lock_guard<Mutex> guard(descriptors);
  return keepOffStreams(open(path, O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0644));
}

thread_local FILE *fileOfThisThread = nullptr;
thread_local StdoutRedirect *ofThisThread = nullptr;  // the active one

// To no descriptor: closes it. False when the output has had an error where it was until now. It then has its error
// mark as told, which belongs to where it goes.
bool moveOutput(int to, bool isMarked) {
  flockfile(stdout);  // Each line of another thread goes wholly to one side.
  const bool isWritten = fflush(stdout) == 0 && !ferror(stdout);
  clearerr(stdout);
  if (isMarked) stdout->_flags |= _IO_ERR_SEEN;  // clearerr has no opposite
  if (to >= 0) {
    dup2(to, STDOUT_FILENO);
  } else {
    close(STDOUT_FILENO);
  }
  funlockfile(stdout);
  return isWritten;
}

}  // namespace

// The turn is kept when the file can't be opened: a part of the command that tries again may hold locks by then.
StdoutRedirect::StdoutRedirect(const char *path) : path_(path) {
  if (!path || !path[0] || ofThisThread) return;
  turn_ = std::unique_lock<std::recursive_mutex>(turns);
  const int file = openAtEnd(path);
  if (file < 0) return;
  flockfile(stdout);  // Each line of another thread goes wholly to one side.
  fflush(stdout);
  wasMarked_ = ferror(stdout) != 0;
  {
    const std::lock_guard<Mutex> guard(descriptors);
    saved_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, kFirstOwn);
    const bool wasClosed = saved_ < 0 && errno == EBADF;
    active_ = (saved_ >= 0 || wasClosed) && dup2(file, STDOUT_FILENO) >= 0;
  }
  if (active_) clearerr(stdout);
  funlockfile(stdout);
  close(file);
  if (active_) ofThisThread = this;
}

StdoutRedirect::~StdoutRedirect() {
  if (active_) {
    ofThisThread = nullptr;
    if (!moveOutput(saved_, wasMarked_)) isCut_ = true;
  }
  if (saved_ >= 0) close(saved_);
  if (isCut_) LOG_ERR("Failed to write file %s\n", path_);
}

bool StdoutRedirect::inThisThread() {
  return ofThisThread != nullptr;
}

StdoutRedirect::Pause::Pause() {
  if (!ofThisThread || ofThisThread->saved_ < 0) return;
  file_ = fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, kFirstOwn);
  if (file_ >= 0 && !moveOutput(ofThisThread->saved_, ofThisThread->wasMarked_)) ofThisThread->isCut_ = true;
}

StdoutRedirect::Pause::~Pause() {
  if (file_ < 0) return;
  ofThisThread->wasMarked_ = !moveOutput(file_, false);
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
