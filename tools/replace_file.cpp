#include "tools/replace_file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "graph/src/utils/File.h"

namespace yra::tools {

namespace {

namespace fs = std::filesystem;

bool write(const std::string &path, const std::string &content) {
  return KEPO::GRV::writeFile(path, content.data(), content.size()) == 0;
}

bool writeNew(const std::string &path, const std::string &content) {
  if (write(path, content)) return true;
  std::error_code error;
  fs::remove(fs::canonical(path, error), error);  // what a link points to, not the link
  return false;
}

// Waits until the disk has that part of the content.
bool writePart(int file, const std::string &content, size_t begin, size_t end) {
  while (begin < end) {
    const ssize_t written = pwrite(file, content.data() + begin, end - begin, begin);
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    begin += written;
  }
  return fsync(file) == 0;
}

// What makes the file longer comes first: when that does not fit, the older content is still whole.
bool overwrite(const std::string &path, size_t olderSize, const std::string &content) {
  const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC);
  if (file < 0) return false;
  const size_t common = std::min(olderSize, content.size());
  const bool fits = writePart(file, content, common, content.size());
  const bool isWritten = fits && writePart(file, content, 0, common);
  const bool isCut = ftruncate(file, fits ? content.size() : olderSize) == 0;
  return close(file) == 0 && isWritten && isCut;
}

}  // namespace

bool replaceFile(const std::string &path, const std::string &content) {
  struct stat older = {};
  if (stat(path.c_str(), &older) != 0) return writeNew(path, content);
  if (!S_ISREG(older.st_mode)) return write(path, content);  // a pipe or a device
  return overwrite(path, older.st_size, content);
}

}  // namespace yra::tools
