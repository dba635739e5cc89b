// What carries out the memory service's requests: one table of operations for each memory type.
#pragma once

#include <cstdint>

#include "sdk/core/memory/utils_mem.h"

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

// The operations of one memory type. b is what create has stored; flush and cacheOp may be null. Each returns 0 or an
// error.
struct zqyra_utils_mem_ops_s {
  int (*init)(void);    // before each create
  int (*deinit)(void);  // after each destroy
  int (*create)(void **b, const zqyra_utils_mem_prm_s *prm);
  int (*destroy)(void *b);
  int (*alloc)(void *b, zqyra_utils_mem_blk_s *blk);
  int (*free)(void *b, void *virt, uint64_t phys, uint64_t size);
  int (*copy)(void *b, const void *src, void *dst, uint64_t size, uint32_t direction);
  int (*map)(void *b, uint64_t address, uint64_t address2);
  int (*unmap)(void *b, uint64_t address);
  void (*reserved[2])(void);
  int (*flush)(void *b, uint64_t size, void *virt, uint64_t phys);
  int (*cacheOp)(void *b, uint64_t size, void *virt, uint64_t phys, uint32_t operation);
};

int ZQYRA_SDK_Utils_Mem_RegBackends(void);
// Stores null for a type from 0 to 3 that has no back end; refuses other types.
int ZQYRA_SDK_Utils_Mem_GetFunc(int32_t memType, const zqyra_utils_mem_ops_s **out);

}  // extern "C"
