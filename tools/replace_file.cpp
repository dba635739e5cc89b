#include "tools/replace_file.h"

#include <errno.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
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

// Other names of the file and a list of who may use it would not go over to a new one.
bool isReplaceable(const std::string &path, const struct stat &older) {
  return older.st_nlink == 1 && getxattr(path.c_str(), "system.posix_acl_access", nullptr, 0) <= 0;
}

// With the older file's owner and rights; false when the new one can't have them, or not the place. Some folders give
// their files an access list.
bool takePlace(const std::string &fresh, const std::string &path, const struct stat &older) {
  return isReplaceable(fresh, older) && chown(fresh.c_str(), older.st_uid, older.st_gid) == 0 &&
         chmod(fresh.c_str(), older.st_mode & 07777) == 0 && rename(fresh.c_str(), path.c_str()) == 0;
}

}  // namespace

bool replaceFile(const std::string &path, const std::string &content) {
  struct stat older = {};
  if (stat(path.c_str(), &older) != 0) return writeNew(path, content);
  if (!S_ISREG(older.st_mode)) return write(path, content);  // a pipe or a device
  if (access(path.c_str(), W_OK) != 0) return false;

  std::error_code error;
  const std::string target = fs::canonical(path, error);
  std::string fresh = target + ".XXXXXX";
  // A path through /proc may lead to another file when it is spelt out.
  const bool isFound = fs::equivalent(path, target, error);
  const int made = isFound && isReplaceable(path, older) ? mkstemp(fresh.data()) : -1;
  if (made < 0) return overwrite(path, older.st_size, content);
  close(made);
  const bool isWritten = write(fresh, content);
  if (isWritten && takePlace(fresh, target, older)) return true;
  remove(fresh.c_str());
  return isWritten && overwrite(path, older.st_size, content);
}

}  // namespace yra::tools
