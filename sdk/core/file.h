// Files that are written or read through the streams of C, and descriptors of one's own.
#pragma once

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <memory>

namespace yra {

struct CloseFile {
  void operator()(FILE *file) const { fclose(file); }
};
using File = std::unique_ptr<FILE, CloseFile>;

// Closes a file that was written. False when not all of it has arrived: a full disk may show only now.
inline bool closeWritten(File file) {
  const bool written = !ferror(file.get());
  return fclose(file.release()) == 0 && written;
}

constexpr int kFirstOwn = STDERR_FILENO + 1;  // the lowest descriptor that is no standard stream's

// Takes a descriptor, or -1, and gives one for the same file that is no standard stream's. Where such a stream is
// closed, a file that is being opened gets its number, and then what is printed.
inline int keepOffStreams(int file) {
  if (file < 0 || file >= kFirstOwn) return file;
  const int moved = fcntl(file, F_DUPFD_CLOEXEC, kFirstOwn);
  close(file);
  return moved;
}

}  // namespace yra
