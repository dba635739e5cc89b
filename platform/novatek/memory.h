// Platform memory: physically contiguous blocks that the CPU and the chip's engines see, each through an address of its
// own. Any thread may call these. They fail while the platform is not started.
#pragma once

#include <cstdint>

enum it_sdk_mem_kind_e : uint32_t {
  IT_SDK_MEM_POOL_BLOCK = 0,  // a block of the common pool, uncached
  IT_SDK_MEM_NAMED = 1,       // an allocation of its own, cached
};

extern "C" {

// 0 with both addresses set, or -1.
int IT_SDK_memAlloc(uint64_t *phys, void **virt, uint32_t size, uint32_t kind, const char *name);
int IT_SDK_memFree(uint64_t phys, void *virt, uint32_t size);
// Brings the CPU's writes to the engines and the engines' writes to the CPU.
int IT_SDK_memFlush(uint64_t phys, void *virt, uint32_t size);
int IT_SDK_memInvalidate(uint64_t phys, void *virt, uint32_t size);
int IT_SDK_memGetVirtInfo(void *virt, uint64_t *phys, uint32_t *isCached);
void *IT_SDK_memMap(uint64_t phys, uint32_t size);
int IT_SDK_memUnMap(void *virt, uint32_t size);
int IT_SDK_memFreeVa(void *virt);

}  // extern "C"
