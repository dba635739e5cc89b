// A network blob in platform memory with its head, as the graph puts it there.
#pragma once

#include <cstring>
#include <new>
#include <string>

#include "platform/host/blob.h"
#include "platform/novatek/memory.h"
#include "platform/novatek/network_records.h"

// Copies a blob's bytes into one block of platform memory and gives the block back on destruction.
// The block begins with a head that records its own virtual and physical address and a guard
// value. The bytes follow directly behind, where data() points, and size() counts them without the
// head.
class ModelBlob {
 public:
  explicit ModelBlob(const nvt_host::Blob &blob) : ModelBlob(nvt_host::writeBlob(blob)) {}
  explicit ModelBlob(const std::string &bytes) : size_(static_cast<uint32_t>(bytes.size())) {
    uint64_t phys = 0;
    const int status =
        IT_SDK_memAlloc(&phys, &block_, size_ + sizeof(grv_mem_extend_head_s), IT_SDK_MEM_NAMED, "model");
    if (status != 0) throw std::bad_alloc();
    const grv_mem_extend_head_s head{reinterpret_cast<uint64_t>(block_), phys, GRV_MEM_EXTEND_GUARD, {}};
    memcpy(block_, &head, sizeof head);
    memcpy(data(), bytes.data(), bytes.size());
  }
  ~ModelBlob() { IT_SDK_memFree(0, block_, size_); }
  ModelBlob(const ModelBlob &) = delete;
  ModelBlob &operator=(const ModelBlob &) = delete;

  uint8_t *data() const { return static_cast<uint8_t *>(block_) + sizeof(grv_mem_extend_head_s); }
  uint32_t size() const { return size_; }

 private:
  void *block_ = nullptr;
  uint32_t size_;
};

// Output channel 0 is 2 * input + 1, channel 1 is -input; both of one row of two numbers.
inline nvt_host::Blob lineNetwork(uint32_t maxBatch = 0) {
  nvt_host::Blob blob;
  blob.maxBatch = maxBatch;
  blob.description =
      "[net]\nwidth=2\nheight=1\nchannels=1\n"
      "[convolutional]\nfilters=2\nsize=1\nstride=1\npad=0\nactivation=linear\n";
  // Two biases come first, then one weight for each filter: the input {3, 5} gives {7, 11} in
  // channel 0 and {-3, -5} in channel 1.
  blob.weights = nvt_host::darknetWeights({1, 0, 2, -1});
  blob.inputTensors = {{"1_data_Y", NVT_PIXEL_FLOAT32, 1, 1, 2}};
  blob.outputTensors = {{"out", NVT_PIXEL_FLOAT32, 2, 1, 2}};
  return blob;
}
