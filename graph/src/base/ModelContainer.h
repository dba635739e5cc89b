// Model containers: files of a header, JSON sections and networks.
//
// All comes from outside, so every offset and size is tested against the file before it is used. Functions that return
// a status answer 0, or -1 with the reason in the log.
#pragma once

#include <cstddef>
#include <cstdint>

#include "graph/src/utils/File.h"

namespace KEPO::GRV {

enum : uint32_t {
  MODEL_MAGIC = 0x5A514E4E,  // "NNQZ"
  MODEL_VERSION_MAJOR = 1,
  MODEL_VERSION_MINOR = 2,
  MODEL_MAX_SECTS = 16,
};

enum model_sect_type_e : uint32_t {
  MODEL_SECT_CNN = 0,         // a model_cnn_desc_t
  MODEL_SECT_VERSION = 1,     // JSON
  MODEL_SECT_NET_CONFIG = 2,  // JSON
  MODEL_SECT_EXT = 4,         // never read
};

struct model_sect_desc_t {
  uint32_t type;
  uint32_t offset_lo;  // 31 bits
  int32_t size;
  uint32_t offset_hi;

  uint64_t offset() const { return uint64_t{offset_hi} << 31 | (offset_lo & 0x7FFFFFFF); }
};

struct model_header_t {
  uint32_t magic;
  uint32_t version;  // major in bits 16 to 23, minor in bits 8 to 15
  uint32_t header_size;
  uint32_t total_size_lo;
  uint32_t num_sects;
  uint32_t crc_en;  // of this header with both of these 0, and of all sections and networks as they stand in the file
  uint32_t crc_or;  // the same with the descrambled ones
  uint32_t encrypt_type;
  uint32_t reserved0;
  uint32_t total_size_hi;
  uint8_t reserved1[472];
  model_sect_desc_t sect_descs[MODEL_MAX_SECTS];
  uint8_t reserved2[1024];

  uint64_t totalSize() const { return uint64_t{total_size_hi} << 32 | total_size_lo; }
};
static_assert(sizeof(model_header_t) == 1792);
static_assert(offsetof(model_header_t, sect_descs) == 512);

struct model_cnn_desc_t {
  uint32_t reserved0;
  uint32_t data_offset_lo;
  uint32_t data_size_lo;
  char name[32];  // ends within the field
  uint32_t data_offset_hi;
  uint32_t data_size_hi;
  uint8_t reserved1[1996];

  uint64_t dataOffset() const { return uint64_t{data_offset_hi} << 32 | data_offset_lo; }
  uint64_t dataSize() const { return uint64_t{data_size_hi} << 32 | data_size_lo; }
};
static_assert(sizeof(model_cnn_desc_t) == 2048);

// A file, or an image of one in the caller's memory.
class ModelSource {
 public:
  int32_t openFile(const char *path);
  void openMemory(const void *memory, uint64_t size);

  uint64_t size() const { return size_; }
  // Whether so many bytes stand at this offset.
  bool holds(uint64_t offset, uint64_t count) const { return count <= size_ && offset <= size_ - count; }
  // The same as a status. Ask before memory is taken for them.
  int32_t checkRange(uint64_t offset, uint64_t count) const;
  int32_t readFileSize(uint64_t offset, uint64_t count, void *buffer);

 private:
  File file_;
  const uint8_t *memory_ = nullptr;
  uint64_t size_ = 0;
};

// Whether this is a container, of a version that can be read, with sections that have a size.
int32_t check_model_header(const model_header_t &header);

}  // namespace KEPO::GRV
