// Memory handles over CPU, pool and platform memory. Blocks go back through the handle that gave them.
// The plain accounted heap is in heap.h.
#pragma once

#include <cstdint>

#include "sdk/core/heap.h"

struct zqyra_sdk_debug_prm_s;
struct zqyra_utils_rbtree_s;

enum zqyra_sdk_memory_type_e : uint32_t {
  ZQYRA_SDK_MEMORY_TYPE_HOST_CPU = 0,
  ZQYRA_SDK_MEMORY_TYPE_POOL = 1,
  ZQYRA_SDK_MEMORY_TYPE_HW_HOST = 2,  // platform memory, seen by the chip's engines
  ZQYRA_SDK_MEMORY_TYPE_HW_SUB = 3,   // no back end
  ZQYRA_SDK_MEMORY_TYPE_ANY = 0xFFFFFFFF,
};

enum zqyra_sdk_copy_direct_e : uint32_t { ZQYRA_SDK_COPY_DIRECT_HTOH = 0 };

enum zqyra_sdk_cache_op_e : uint32_t {
  ZQYRA_SDK_CACHE_FLUSH = 0,
  ZQYRA_SDK_CACHE_INVALIDATE = 1,
  ZQYRA_SDK_CACHE_FLUSH_INVALIDATE = 2,
};

extern "C" {

typedef struct zqyra_utils_mem_hndl_s zqyra_utils_mem_hndl_s;

struct zqyra_utils_mem_prm_s {
  uint32_t treeMode;
  char name[128];  // 1 to 127 characters
  uint32_t memType;
  // Of a pool: the range it manages, seen by the CPU or by devices or both.
  uint64_t poolVirtual;
  uint32_t poolSize;
  uint64_t poolPhysical;
  uint64_t reserved[8];
};

// Zeroed as a whole before it is filled.
struct zqyra_utils_mem_blk_s {
  int32_t size;           // 0: size64 holds it
  uint32_t align;         // a power of two; 0: the back end's own
  uint32_t platformKind;  // platform memory: 0 a block of the common pool, 1 a named allocation
  void *virt;             // out
  uint64_t phys;          // out; 0 for CPU memory
  char name[16];
  uint32_t memType;  // read for handles of any type
  uint64_t size64;
  uint32_t poolWaitMs;  // for room in a pool: 0 not at all, 0xFFFFFFFF without limit
  uint8_t poolQuery;    // 1: only test whether the block would fit
};

// Counted. The plain heap works without; handles need the service, the mutexes and the trees. -1 for a stop without a
// start, and for one that finds a handle alive: the service then stays.
int ZQYRA_SDK_Utils_Mem_Init(void);
int ZQYRA_SDK_Utils_Mem_DeInit(void);
// Make and delete the process-wide handle "global", which is of any type. -1, and it stays, while its blocks are out.
int ZQYRA_SDK_Utils_Mem_Postinit(void);
int ZQYRA_SDK_Utils_Mem_PreDeinit(void);
int ZQYRA_SDK_Utils_Mem_GetGlobalHdl(zqyra_utils_mem_hndl_s **out);

// Of one memory type, or of any: then with CPU memory and all platform memory that there is, but no pool.
int ZQYRA_SDK_Utils_Mem_Create(zqyra_utils_mem_hndl_s **out, const zqyra_utils_mem_prm_s *prm);
// -1, and nothing is deleted, while blocks are out or a thread waits for one.
int ZQYRA_SDK_Utils_Mem_Delete(zqyra_utils_mem_hndl_s *hndl);

// The functions without Ext are for handles of one type; a handle of any type must be told which, by blk->memType or
// the last argument. The Cpu functions serve both.

// 0 with the addresses in the record; -1 for a refusal; of a pool also -2, when nothing became free in time.
int ZQYRA_SDK_Utils_Mem_Alloc(zqyra_utils_mem_hndl_s *hndl, zqyra_utils_mem_blk_s *blk);
// The same, zero-filled; for sizes of 32 bits.
int ZQYRA_SDK_Utils_Mem_CAlloc(zqyra_utils_mem_hndl_s *hndl, zqyra_utils_mem_blk_s *blk);
void *ZQYRA_SDK_Utils_Mem_AllocCpu(zqyra_utils_mem_hndl_s *hndl, uint64_t size);
void *ZQYRA_SDK_Utils_Mem_CallocCpu(zqyra_utils_mem_hndl_s *hndl, uint64_t size);
// Zero-filled and aligned to a power of two; 0: to 64.
void *ZQYRA_SDK_Utils_Mem_CallocAllignCpu(zqyra_utils_mem_hndl_s *hndl, uint64_t size, uint64_t align);
int ZQYRA_SDK_Utils_Mem_Free(zqyra_utils_mem_hndl_s *hndl, void *virt, uint64_t phys);
int ZQYRA_SDK_Utils_Mem_FreeExt(zqyra_utils_mem_hndl_s *hndl, void *virt, uint64_t phys, uint32_t memType);
int ZQYRA_SDK_Utils_Mem_FreeCpu(zqyra_utils_mem_hndl_s *hndl, void *ptr);

int ZQYRA_SDK_Utils_Mem_Copy(zqyra_utils_mem_hndl_s *hndl, const void *src, void *dst, uint64_t size,
                             uint32_t direction);
int ZQYRA_SDK_Utils_Mem_CopyExt(zqyra_utils_mem_hndl_s *hndl, const void *src, void *dst, uint64_t size,
                                uint32_t direction, uint32_t memType);

// Platform memory is always mapped, so these do nothing for it; other memory refuses them.
int ZQYRA_SDK_Utils_Mem_Map(zqyra_utils_mem_hndl_s *hndl, uint64_t address, uint64_t address2);
int ZQYRA_SDK_Utils_Mem_MapExt(zqyra_utils_mem_hndl_s *hndl, uint64_t address, uint64_t address2, uint32_t memType);
int ZQYRA_SDK_Utils_Mem_UnMap(zqyra_utils_mem_hndl_s *hndl, uint64_t address);
int ZQYRA_SDK_Utils_Mem_UnMapExt(zqyra_utils_mem_hndl_s *hndl, uint64_t address, uint32_t memType);

// Operation: a zqyra_sdk_cache_op_e. Memory that devices do not see needs none and answers 0.
int ZQYRA_SDK_Utils_Mem_FlushCache(zqyra_utils_mem_hndl_s *hndl, uint64_t size, void *virt, uint64_t phys);
int ZQYRA_SDK_Utils_Mem_CacheOpExt(zqyra_utils_mem_hndl_s *hndl, uint64_t size, void *virt, uint64_t phys,
                                   uint32_t operation, uint32_t memType);

// The size that a tree of sizes holds for an address, taken out of it if remove is 1; 0 when there is none.
uint64_t ZQYRA_SDK_Utils_Mem_GetSizeFromRbTree(zqyra_utils_rbtree_s *tree, int64_t key, uint32_t remove);

// 128 bytes, so that tables of it keep their step.
struct zqyra_utils_mem_stat_s {
  const char *name;  // points into nameCopy
  uint32_t accounted;
  uint32_t memType;
  uint32_t allocated;
  uint32_t freed;
  uint32_t inUse;
  uint32_t allocCount;
  uint32_t freeCount;
  uint32_t elapsedMs;
  char nameCopy[88];
};
static_assert(sizeof(zqyra_utils_mem_stat_s) == 128);

// Called when the core has started and when its stop begins, so that the last table can tell what the core has not
// freed from what the application has not.
int ZQYRA_SDK_Utils_Mem_RecordCoreUsage(void);
int ZQYRA_SDK_Utils_Mem_RecordAppUsage(void);
// A ZQYRA_SDK_DEBUG_PRINT whose first argument word is 0: print the table; 1: switch the backtraces over. For one
// handle, or for everything when it is null.
int ZQYRA_SDK_Utils_Mem_Debug(zqyra_utils_mem_hndl_s *hndl, zqyra_sdk_debug_prm_s *request);
// Fills at most *count entries, the plain heap's last, and stores their number. With null entries only tells how many
// there are.
int ZQYRA_SDK_Utils_Mem_GetDebugStats(zqyra_utils_mem_stat_s *entries, uint32_t *count);

}  // extern "C"
