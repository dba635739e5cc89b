// What carries out the memory service's requests: one table of operations for each memory type.
#pragma once

#include <cstdint>

#include "sdk/core/utils_mem.h"

extern "C" {

// Platform memory, handed down by the layer that drives the chip. Each returns 0 or an error; an allocation of 0 has
// set both addresses.
struct zqyra_utils_mem_platform_s {
  int (*alloc)(uint64_t *phys, void **virt, uint32_t size, uint32_t kind, const char *name);
  int (*free)(uint64_t phys, void *virt, uint32_t size);
  int (*flush)(uint64_t phys, void *virt, uint32_t size);
  int (*invalidate)(uint64_t phys, void *virt, uint32_t size);
};

// Memory handles made from now on have platform memory. May be called while static objects are still being made; the
// table is not copied and must stay. Null takes platform memory away from handles made later.
// -1 for a table with a function missing.
int ZQYRA_SDK_Utils_Mem_RegPlatform(const zqyra_utils_mem_platform_s *platform);

}  // extern "C"
