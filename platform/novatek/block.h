// An owner of one named allocation of platform memory.
#pragma once

#include <cstdint>

#include "platform/novatek/memory.h"
#include "platform/novatek/novatek_api.h"

namespace nvt {

class Block {
 public:
  Block() = default;
  Block(Block &&other) noexcept : memory_(other.memory_) { other.detach(); }
  Block &operator=(Block &&) = delete;
  ~Block() { release(); }

  // For an owner that holds nothing. 0, or the allocation's failure.
  int allocate(uint64_t size, const char *name) {
    if (size > UINT32_MAX) return -1;
    void *virt = nullptr;
    const int status = IT_SDK_memAlloc(&memory_.phys, &virt, static_cast<uint32_t>(size), IT_SDK_MEM_NAMED, name);
    if (status != 0) return status;
    memory_.virt = reinterpret_cast<uint64_t>(virt);
    memory_.size = static_cast<uint32_t>(size);
    return 0;
  }

  // 0 also when it holds nothing; after a failure it still holds the block.
  int release() {
    if (memory_.virt == 0) return 0;
    const int status = IT_SDK_memFree(memory_.phys, virt(), memory_.size);
    if (status == 0) memory_ = {};
    return status;
  }

  // Somebody else owns the block from now on.
  void detach() { memory_ = {}; }

  const nvt_mem_s &memory() const { return memory_; }
  void *virt() const { return reinterpret_cast<void *>(memory_.virt); }

 private:
  nvt_mem_s memory_{};
};

}  // namespace nvt
