/*
 * Implements the function tables behind the memory types: the C heap, a pool over a given range,
 * and memory from functions that the platform registers. A registry maps a type number to its
 * table, and callers fetch the table once and then call through it, passing back the pointer that
 * its create gave them. The heap needs no such pointer, the pool keeps its bookkeeping there, and
 * the platform back end keeps the registered functions there. Platform functions may be registered
 * or withdrawn at any time, so the shared pointers are atomic.
 */
#include "sdk/core/memory/utils_mem_backend.h"

#include <errno.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "sdk/core/heap.h"
#include "sdk/core/memory/utils_mem_inner.h"
#include "sdk/core/memory/utils_mem_pool.h"
#include "sdk/core/utils_log.h"

namespace {

std::atomic<const zqyra_utils_mem_platform_s *> platform{nullptr};
// Indexed by memory type. An entry is null until it is registered, and the last one is not set by
// any function here.
std::atomic<const zqyra_utils_mem_ops_s *> registry[4] = {};

int nothing(void) {
  return 0;
}

// Every back end's copy, whatever the direction: all memory has an address for the processor.
int copy(void *, const void *src, void *dst, uint64_t size, uint32_t) {
  memcpy(dst, src, size);
  return 0;
}

// For back ends without a handle of their own.
int createNothing(void **b, const zqyra_utils_mem_prm_s *) {
  *b = nullptr;
  return 0;
}

int destroyNothing(void *) {
  return 0;
}

// Aligned allocation through posix_memalign, which returns its error code instead of setting
// errno.
int allocAligned(zqyra_utils_mem_blk_s &blk, uint64_t size) {
  // A power of two shares no bit with the number below it: 64 & 63 is 0, but 48 & 47 is 32, so 48
  // is refused.
  const bool powerOfTwo = (blk.align & (blk.align - 1)) == 0;
  const size_t align = blk.align < sizeof(void *) ? sizeof(void *) : blk.align;  // less is refused by the system
  const int status = powerOfTwo ? posix_memalign(&blk.virt, align, size) : EINVAL;
  if (status != 0) {
    // The pointer can't be relied on after a failure, so it is reset before it is printed and
    // returned.
    blk.virt = nullptr;
    LOG_ERR_AT((yra::Where{"ZQYRA_SDK_Utils_Mem_Cpu_Alloc", __LINE__}),
               "failed:%d virt:%p align:%d(align must be power of 2) size:%zu EINVAL[%d],ENOMEM[%d]!\n ", status,
               blk.virt, blk.align, size, EINVAL, ENOMEM);
  }
  return status;
}

int ZQYRA_SDK_Utils_Mem_Cpu_Alloc(void *, zqyra_utils_mem_blk_s *blk) {
  const uint64_t size = yra::blockSize(*blk);
  // Cleared up front, so a failed request leaves no old address in the record.
  blk->virt = nullptr;
  blk->phys = 0;
  if (blk->align != 0) return allocAligned(*blk, size);
  blk->virt = malloc(size);
  return blk->virt ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_Mem_Cpu_Free(void *, void *virt, uint64_t, uint64_t) {
  // Right for both ways of allocating: memory from posix_memalign is released with free() too.
  free(virt);
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Cpu_Map(void *, uint64_t, uint64_t) {
  LOG_WARN("Don't Support");
  return -1;
}

int ZQYRA_SDK_Utils_Mem_Cpu_UnMap(void *, uint64_t) {
  LOG_WARN("Don't Support");
  return -1;
}

// The entries go by position, so a change in the order of the struct must be followed in all three
// tables. The two nulls at the end are the cache functions: processor-only memory needs none.
constexpr zqyra_utils_mem_ops_s kCpuOps = {nothing,
                                           nothing,
                                           createNothing,
                                           destroyNothing,
                                           ZQYRA_SDK_Utils_Mem_Cpu_Alloc,
                                           ZQYRA_SDK_Utils_Mem_Cpu_Free,
                                           copy,
                                           ZQYRA_SDK_Utils_Mem_Cpu_Map,
                                           ZQYRA_SDK_Utils_Mem_Cpu_UnMap,
                                           {},
                                           nullptr,
                                           nullptr};

// One range with up to two start addresses. The bookkeeping works on the processor's address if
// there is one, otherwise on the device address, and the other is computed when a block is given
// out.
struct Pool {
  explicit Pool(const zqyra_utils_mem_prm_s &prm)
      : virt(prm.poolVirtual), phys(prm.poolPhysical), blocks(virt ? virt : phys, prm.poolSize) {}

  const uint64_t virt;  // where the range begins for the processor and for devices; one may be 0
  const uint64_t phys;
  // Must stay below the two addresses: members are initialised in this order, and its start is
  // taken from them.
  yra::MemPool blocks;
};

// The range needs at least one start address and must be larger than one block head, or no block
// could fit. Running out of memory during construction becomes -1, so that no exception leaves
// through the C interface.
int ZQYRA_SDK_Utils_Mem_Pool_Create(void **b, const zqyra_utils_mem_prm_s *prm) try {
  const bool placed = prm->poolVirtual || prm->poolPhysical;
  if (!placed || prm->poolSize <= yra::MemPool::kBlockHead) return FATAL_REPORT(-1);
  *b = yra::heapNew<Pool>(*prm);
  return *b ? 0 : FATAL_REPORT(-1);
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_Mem_Pool_Destroy(void *b) {
  yra::heapDelete(static_cast<Pool *>(b));
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Pool_Alloc(void *b, zqyra_utils_mem_blk_s *blk) try {
  auto &pool = *static_cast<Pool *>(b);
  const uint64_t size = yra::blockSize(*blk);
  blk->virt = nullptr;
  blk->phys = 0;
  // The limit is 2147483647 bytes, even when the request came in the 64-bit field.
  if (size > INT32_MAX) {
    LOG_ERR("unsupported size :%zu\n", size);
    return -1;
  }
  uint64_t address = 0;
  // A query passes no place for the address, so it stays 0 and the status alone says whether the
  // block would fit. An alignment of 0 becomes 1, which is no restriction.
  const int status =
      pool.blocks.alloc(size, blk->align ? blk->align : 1, blk->poolWaitMs, blk->poolQuery == 1 ? nullptr : &address);
  if (address == 0) return status;
  if (pool.virt) blk->virt = reinterpret_cast<void *>(address);
  // Both ranges run in parallel, so the offset is carried over: with starts 0x10000 and
  // 0x80000000, address 0x10400 gives 0x80000400. With only a device range the address already is
  // the device's.
  if (pool.phys) blk->phys = pool.virt ? address - pool.virt + pool.phys : address;
  return status;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_Mem_Pool_Free(void *b, void *virt, uint64_t phys, uint64_t) {
  auto &pool = *static_cast<Pool *>(b);
  // Must choose as the constructor did, because the pool knows its blocks only by that address.
  const uint64_t address = pool.virt ? reinterpret_cast<uintptr_t>(virt) : phys;
  const int status = pool.blocks.free(address);
  if (status != 0) LOG_ERR("AV free point illegal %p\n\r", reinterpret_cast<void *>(address));
  return status;
}

int ZQYRA_SDK_Utils_Mem_Pool_Map(void *, uint64_t, uint64_t) {
  LOG_WARN("Don't Support");
  return -1;
}

int ZQYRA_SDK_Utils_Mem_Pool_UnMap(void *, uint64_t) {
  LOG_WARN("Don't Support");
  return -1;
}

constexpr zqyra_utils_mem_ops_s kPoolOps = {nothing,
                                            nothing,
                                            ZQYRA_SDK_Utils_Mem_Pool_Create,
                                            ZQYRA_SDK_Utils_Mem_Pool_Destroy,
                                            ZQYRA_SDK_Utils_Mem_Pool_Alloc,
                                            ZQYRA_SDK_Utils_Mem_Pool_Free,
                                            copy,
                                            ZQYRA_SDK_Utils_Mem_Pool_Map,
                                            ZQYRA_SDK_Utils_Mem_Pool_UnMap,
                                            {},
                                            nullptr,
                                            nullptr};

// The platform's functions take sizes of 32 bits.
bool refuseLarge(uint64_t size, yra::Where where) {
  // 4294967295 still passes; 4294967296 would turn into 0 when cast down to 32 bits.
  if (size <= UINT32_MAX) return false;
  LOG_ERR_AT(where, "unsupported size :%zu\n", size);
  return true;
}

// The functions that were handed down when the handle was made stay its own.
int createPlatform(void **b, const zqyra_utils_mem_prm_s *) {
  *b = const_cast<zqyra_utils_mem_platform_s *>(platform.load(std::memory_order_acquire));
  // Null when the platform was withdrawn after its table had been looked up; creation then fails.
  return *b ? 0 : -1;
}

// The back end's pointer is the registered table itself. The const that createPlatform had to cast
// away for the void pointer is put back here.
const zqyra_utils_mem_platform_s &platformOf(void *b) {
  return *static_cast<const zqyra_utils_mem_platform_s *>(b);
}

int ZQYRA_SDK_Utils_Mem_Novatek_Alloc(void *b, zqyra_utils_mem_blk_s *blk) {
  const uint64_t size = yra::blockSize(*blk);
  blk->virt = nullptr;
  blk->phys = 0;
  if (refuseLarge(size, YRA_HERE)) return -1;
  char name[31];
  // The block's name may fill its 16 bytes without a terminator, so the precision bounds the
  // reading. Prefix, name and terminator take at most 21 of the 31 bytes.
  snprintf(name, sizeof name, "%s_%.*s", "YRA", static_cast<int>(sizeof blk->name), blk->name);
  void *virt = nullptr;
  uint64_t phys = 0;
  const int status = platformOf(b).alloc(&phys, &virt, static_cast<uint32_t>(size), blk->platformKind, name);
  // Success without both addresses counts as a failure too. The record is filled only after this
  // test, from the local variables.
  if (status != 0 || !virt || !phys) return FATAL_REPORT(-1);
  blk->virt = virt;
  blk->phys = phys;
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Novatek_Free(void *b, void *virt, uint64_t phys, uint64_t size) {
  // The cast loses nothing for a block from the function above, which refuses larger sizes.
  const int status = platformOf(b).free(phys, virt, static_cast<uint32_t>(size));
  return status == 0 ? 0 : FATAL_REPORT(status);
}

int acceptMap(void *, uint64_t, uint64_t) {
  return 0;
}

int acceptUnMap(void *, uint64_t) {
  return 0;
}

int ZQYRA_SDK_Utils_Mem_Novatek_CacheOpt(void *b, uint64_t size, void *virt, uint64_t phys, uint32_t operation) {
  // Relies on the combined operation having the highest number, 2.
  if (operation > ZQYRA_SDK_CACHE_FLUSH_INVALIDATE) {
    LOG_ERR("unsupport cache op:%d\n", operation);
    return -1;
  }
  if (refuseLarge(size, YRA_HERE)) return -1;
  const auto length = static_cast<uint32_t>(size);
  // Without the flush the invalidation would throw away what the processor has written.
  if (operation != ZQYRA_SDK_CACHE_INVALIDATE) {
    const int status = platformOf(b).flush(phys, virt, length);
    // A plain flush ends here. For the combined operation a failed flush ends it as well, since
    // invalidating then would lose the data that was not written back.
    if (status != 0 || operation == ZQYRA_SDK_CACHE_FLUSH) return status;
  }
  return platformOf(b).invalidate(phys, virt, length);
}

// Fits the table's flush slot, which has no parameter for the operation.
int flushPlatform(void *b, uint64_t size, void *virt, uint64_t phys) {
  return ZQYRA_SDK_Utils_Mem_Novatek_CacheOpt(b, size, virt, phys, ZQYRA_SDK_CACHE_FLUSH);
}

// The function table is borrowed, not owned, so there is nothing to destroy.
constexpr zqyra_utils_mem_ops_s kPlatformOps = {nothing,
                                                nothing,
                                                createPlatform,
                                                destroyNothing,
                                                ZQYRA_SDK_Utils_Mem_Novatek_Alloc,
                                                ZQYRA_SDK_Utils_Mem_Novatek_Free,
                                                copy,
                                                acceptMap,
                                                acceptUnMap,
                                                {},
                                                flushPlatform,
                                                ZQYRA_SDK_Utils_Mem_Novatek_CacheOpt};

}  // namespace

// Takes a complete set of functions, or null to withdraw the platform. Only the pointer is kept,
// so the struct must live as long as handles use it, even after a withdrawal.
int ZQYRA_SDK_Utils_Mem_RegPlatform(const zqyra_utils_mem_platform_s *functions) {
  if (functions && !(functions->alloc && functions->free && functions->flush && functions->invalidate)) {
    return FATAL_REPORT(-1);
  }
  // Stored before the registry entry, so whoever finds the newly registered table also finds the
  // functions.
  platform.store(functions, std::memory_order_release);
  registry[ZQYRA_SDK_MEMORY_TYPE_HW_HOST] = functions ? &kPlatformOps : nullptr;
  return 0;
}

// Runs at every module start and stores the same values again, which does no harm. The platform's
// entry is left alone, so a platform registered earlier stays.
int ZQYRA_SDK_Utils_Mem_RegBackends(void) {
  registry[ZQYRA_SDK_MEMORY_TYPE_HOST_CPU] = &kCpuOps;
  registry[ZQYRA_SDK_MEMORY_TYPE_POOL] = &kPoolOps;
  return 0;
}

int ZQYRA_SDK_Utils_Mem_GetFunc(int32_t memType, const zqyra_utils_mem_ops_s **out) {
  // Only a bad number or a null out is an error. A type without a back end also gives 0, with null
  // stored, so callers must test the pointer and not just the status.
  if (!out || memType < 0 || memType >= static_cast<int32_t>(std::size(registry))) return FATAL_REPORT(-1);
  *out = registry[memType];
  return 0;
}
