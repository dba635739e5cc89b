/*
 * Gives access to byte ranges of a model container, which lies in a file or in the caller's
 * memory, and judges its header. openFile or openMemory comes first, since it sets the size
 * against which checkRange tests what readFileSize is asked for. Ranges count from the start of
 * the container, so reads can come in any order. check_model_header works on a header that has
 * been read already.
 */
#include "graph/src/utils/log.h"

#include "graph/src/base/ModelContainer.h"

#include <sys/stat.h>

#include <cstring>

namespace KEPO::GRV {

namespace {
using ull = unsigned long long;
}

int32_t ModelSource::openFile(const char *path) {
  if (path) file_ = KEPO::GRV::openFile(path, "rb");
  struct stat status;
  // A directory can be opened for reading on Linux, so it is refused by its mode. With a null path
  // nothing is opened, and a fresh source fails here too.
  if (!file_ || fstat(fileno(file_.get()), &status) != 0 || S_ISDIR(status.st_mode)) {
    ALG_LOG_ERR("open model file fail : %s\n", path ? path : "");
    return -1;
  }
  setvbuf(file_.get(), nullptr, _IONBF, 0);  // what is read goes straight to its place
  const off_t end = fseeko(file_.get(), 0, SEEK_END) == 0 ? ftello(file_.get()) : -1;
  if (end < 0) {
    ALG_LOG_ERR("fseek end failed\n");
    return -1;
  }
  size_ = static_cast<uint64_t>(end);
  return 0;
}

void ModelSource::openMemory(const void *memory, uint64_t size) {
  memory_ = static_cast<const uint8_t *>(memory);
  size_ = size;
}

int32_t ModelSource::checkRange(uint64_t offset, uint64_t count) const {
  GRV_CHECK_TEXT(size_ > 0, "file size is illegal");
  // With 100 bytes, offset 90 and count 20 fail because 90 > 100 - 20. No sum is formed that could
  // wrap around.
  if (holds(offset, count)) return 0;
  ALG_LOG_ERR(
      "offset(%llu) + size(%llu) is over than file size(%lld), suggestion:1.you can try to check whether the key "
      "file is right!2.check whether has bound violation problems\n",
      ull{offset}, ull{count}, static_cast<long long>(size_));
  return -1;
}

int32_t ModelSource::readFileSize(uint64_t offset, uint64_t count, void *buffer) {
  GRV_CHECK_TEXT(file_ || memory_, "input file handle is NULL  and  mem is NULL");
  if (!buffer) {
    ALG_LOG_ERR("input pBuffer is NULL with offset %llu\n", ull{offset});
    return -1;
  }
  if (checkRange(offset, count) != 0) return -1;
  if (!file_) {
    memcpy(buffer, memory_ + offset, count);
    return 0;
  }
  // The position is wherever openFile or the last read left it.
  if (fseeko(file_.get(), static_cast<off_t>(offset), SEEK_SET) != 0) {
    ALG_LOG_ERR("offset(%llu) is out of file size\n", ull{offset});
    return -1;
  }
  const size_t arrived = fread(buffer, 1, count, file_.get());
  if (arrived == count) return 0;
  ALG_LOG_ERR("Read %lld bytes which is expected %llu bytes \n", static_cast<long long>(arrived), ull{count});
  return -1;
}

int32_t check_model_header(const model_header_t &header) {
  // 0x00010200 gives major 1 and minor 2. The highest and the lowest byte are ignored.
  const uint32_t major = header.version >> 16 & 255;
  const uint32_t minor = header.version >> 8 & 255;
  if (header.magic != MODEL_MAGIC || header.header_size != sizeof header) {
    ALG_LOG_ERR("Eror: Model header Error \n");
    return -1;
  }
  if (major != MODEL_VERSION_MAJOR) {
    ALG_LOG_ERR("Error: Model Header Versiion check fail. grv_packet major: %d, in grv major: %d\n ", major,
                MODEL_VERSION_MAJOR);
    return -1;
  }
  if (minor > MODEL_VERSION_MINOR) {
    ALG_LOG_ERR(
        "Error: Model Header Version check fail. model minor: %d should not be great than GRVframwork version minor: "
        "%d\n ",
        minor, MODEL_VERSION_MINOR);
    return -1;
  }
  // Has to precede the loop, which would otherwise run past the 16 descriptors.
  if (header.num_sects > MODEL_MAX_SECTS) {
    ALG_LOG_ERR("Error: Model Header Version check fail. section num(%d) should not be over than %d\n ",
                header.num_sects, MODEL_MAX_SECTS);
    return -1;
  }
  for (uint32_t i = 0; i < header.num_sects; ++i) {
    // The size is signed, so negative ones are refused as well. Later casts to unsigned types rely
    // on that.
    if (header.sect_descs[i].size >= 1) continue;
    ALG_LOG_ERR("Error: Model Header Version check fail. section size(%d) is illegal for region %d\n ",
                header.sect_descs[i].size, i);
    return -1;
  }
  return 0;
}

}  // namespace KEPO::GRV
