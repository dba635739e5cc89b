// Files that are written or read through the streams of C.
#pragma once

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

}  // namespace yra
