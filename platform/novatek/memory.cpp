/*
 * Hands out platform memory in two kinds and takes it back. An allocation asks for the highest DDR
 * number, then either makes a cached private allocation or fetches a block of the common pool,
 * finds its physical address and maps it. Freeing, flushing and address queries first ask the
 * vendor where the virtual address lies; the cached flag in the answer tells free which way back
 * to take and flush whether there is work to do. Four of the functions are also registered as the
 * back end of the SDK's memory utilities during static initialisation.
 */
#include "platform/novatek/memory.h"

#include <cstdio>

#include "platform/novatek/novatek_api.h"
#include "platform/novatek/print.h"
#include "sdk/core/memory/utils_mem_backend.h"

namespace {

// Tries the DDR that the vendor names for the pool, then every other one.
template <class Take>
bool takeFromSomeDdr(uint32_t preferred, uint32_t highest, Take take) {
  if (take(preferred)) return true;
  // The counter is wider than highest, so the loop ends even when highest is UINT32_MAX. With
  // preferred 1 and highest 2 the order of tries is 1, 0, 2.
  for (uint64_t ddr = 0; ddr <= highest; ++ddr) {
    if (ddr != preferred && take(static_cast<uint32_t>(ddr))) return true;
  }
  return false;
}

int allocNamed(uint64_t *phys, void **virt, uint32_t size, const char *name, uint32_t highestDdr) {
  uint32_t preferred = 0;
  if (NVT_CALL(vendor_common_get_ddrid, NVT_POOL_PRIVATE, 0, &preferred) != 0) {
    NVT_ERROR_IN("IT_SDK_memAlloc", "vendor_common_get_ddrid pool_type(%d) fail, please check hd_common_mem_init\n\n",
                 NVT_POOL_PRIVATE);
    return -1;
  }
  const bool taken = takeFromSomeDdr(preferred, highestDdr, [&](uint32_t ddr) {
    // A null name reaches the vendor as an empty string. The first DDR that answers 0 ends the
    // search.
    return NVT_CALL(hd_common_mem_alloc, name ? name : "", phys, virt, size, ddr) == 0;
  });
  if (taken) return 0;
  NVT_ERROR_IN("IT_SDK_memAlloc", "hd_common_mem_alloc size=%d fail with all ddr\n\n", size);
  return -1;
}

// Turns a block handle into its two addresses. The caller's pointers are written only after both
// steps have succeeded, so a failure leaves them untouched. The block still belongs to
// allocPoolBlock, which gives it back on failure.
int mapPoolBlock(uint64_t block, uint64_t *phys, void **virt, uint32_t size) {
  const uint64_t address = NVT_CALL_OR(0, hd_common_mem_blk2pa, block);
  if (address == 0) {
    NVT_ERROR_IN("IT_SDK_memAlloc", "hd_common_mem_blk2pa fail\n\n");
    return -1;
  }
  void *const mapped = NVT_CALL_OR(nullptr, hd_common_mem_mmap, NVT_MAP_BLOCK, address, size);
  if (!mapped) {
    NVT_ERROR_IN("IT_SDK_memAlloc", "hd_common_mem_mmap addr 0x%x failed\n\n", static_cast<uint32_t>(block));
    return -1;
  }
  *virt = mapped;
  *phys = address;
  return 0;
}

int allocPoolBlock(uint64_t *phys, void **virt, uint32_t size, uint32_t highestDdr) {
  uint32_t preferred = 0;
  if (NVT_CALL(vendor_common_get_ddrid, NVT_POOL_COMMON, 0, &preferred) != 0) {
    printf("vendor_common_get_ddrid pool_type(%d) fail,please dts config\n", NVT_POOL_COMMON);
    return -1;
  }
  // Lives outside the lambda because the handle from the successful try is needed for the mapping
  // afterwards.
  uint64_t block = NVT_INVALID_BLOCK;
  const bool taken = takeFromSomeDdr(preferred, highestDdr, [&](uint32_t ddr) {
    block = NVT_CALL_OR(NVT_INVALID_BLOCK, hd_common_mem_get_block, NVT_POOL_COMMON, size, ddr);
    return block != NVT_INVALID_BLOCK;
  });
  if (!taken) {
    NVT_ERROR_IN("IT_SDK_memAlloc", "hd_common_mem_get_block size=%d fail with all ddr\n\n", size);
    return -1;
  }
  const int status = mapPoolBlock(block, phys, virt, size);
  // The caller gets no address to free the block by, so it would stay taken without this. The
  // release's own result is not looked at: the mapping's failure is what gets reported.
  if (status != 0) NVT_CALL(hd_common_mem_release_block, block);
  return status;
}

// Undoes allocPoolBlock backwards: unmap, find the handle, release. The handle was not kept at
// allocation, so the vendor derives it from the physical address, which lookUp has to fetch while
// the mapping still exists.
int freePoolBlock(const nvt_mem_virt_s &where, void *virt, uint32_t size) {
  if (NVT_CALL(hd_common_mem_munmap, virt, size) != 0) {
    NVT_ERROR_IN("IT_SDK_memFree", "unmap virtual addr %p with size(0x%x)failed\n\n", virt, size);
    return -1;
  }
  nvt_mem_block_s block{where.phys, 0};
  if (NVT_CALL(vendor_common_mem_get, NVT_MEM_PHYS_TO_BLOCK, &block) != 0) {
    NVT_ERROR_IN("IT_SDK_memFree", "vendor_common_mem_get pa %p to blk failed\n\n",
                 reinterpret_cast<void *>(where.phys));
    return -1;
  }
  if (NVT_CALL(hd_common_mem_release_block, block.block) != 0) {
    NVT_ERROR_IN("IT_SDK_memFree", "hd_common_mem_release_block blk %x failed\n\n", static_cast<uint32_t>(block.block));
    return -1;
  }
  return 0;
}

// Where a virtual address lies.
int lookUp(const char *function, void *virt, nvt_mem_virt_s &where) {
  where = {reinterpret_cast<uint64_t>(virt), 0, 0, 0};
  const int status = NVT_CALL(hd_common_mem_get, NVT_MEM_VIRT_INFO, &where);
  if (status == 0) return 0;
  NVT_ERROR_IN(function, "hd_common_mem_get(va:%p) failed with ret(%d)\n\n", virt, status);
  return -1;
}

const zqyra_utils_mem_platform_s backEnd = {IT_SDK_memAlloc, IT_SDK_memFree, IT_SDK_memFlush, IT_SDK_memInvalidate};
// The initialiser runs for its side effect, the registration. The table has static lifetime, so
// the pointer handed over stays valid after the call.
[[maybe_unused]] const int registered = ZQYRA_SDK_Utils_Mem_RegPlatform(&backEnd);

}  // namespace

int IT_SDK_memAlloc(uint64_t *phys, void **virt, uint32_t size, uint32_t kind, const char *name) {
  if (!phys || !virt || size == 0) {
    NVT_ERROR("invalid params pa(%p), va(%p), size(0x%x)\n\n", phys, virt, size);
    return -1;
  }
  uint32_t highestDdr = 0;
  const int status = NVT_CALL(vendor_common_mem_get, NVT_MEM_MAX_DDR, &highestDdr);
  if (status != 0) {
    NVT_ERROR("vendor_common_mem_get failed max_ddr_id with ret(%d)\n\n", status);
    return -1;
  }
  // Any kind other than IT_SDK_MEM_POOL_BLOCK goes the private way, and only that way uses the
  // name.
  return kind == IT_SDK_MEM_POOL_BLOCK ? allocPoolBlock(phys, virt, size, highestDdr)
                                       : allocNamed(phys, virt, size, name, highestDdr);
}

// The physical address passed in is ignored; the one the vendor reports for virt is used instead.
int IT_SDK_memFree(uint64_t, void *virt, uint32_t size) {
  if (!virt) {
    NVT_ERROR("invalid params va(%#llx)\n\n", 0ULL);
    return -1;
  }
  nvt_mem_virt_s where;
  if (lookUp(__func__, virt, where) != 0) return -1;
  // Pool blocks are mapped uncached and private allocations cached, so the flag stands in for the
  // kind, which the caller does not pass.
  if (!where.cached) return freePoolBlock(where, virt, size);

  const int status = NVT_CALL(hd_common_mem_free, where.phys, virt);
  // Only a negative status is a failure here; a positive one is passed on unchanged.
  if (status >= 0) return status;
  NVT_ERROR("mem free(pa:%#x, va:%p) failed with ret(%#x)\n\n", static_cast<uint32_t>(where.phys), virt, status);
  return -1;
}

int IT_SDK_memFlush(uint64_t phys, void *virt, uint32_t size) {
  if (!phys || !virt || size == 0) {
    NVT_ERROR("invalid params pa(0x%llx), va(%p), size(0x%x)\n\n", static_cast<unsigned long long>(phys), virt, size);
    return -1;
  }
  nvt_mem_virt_s where;
  if (lookUp(__func__, virt, where) != 0) return -1;
  // Uncached memory leaves nothing in the CPU's cache to write back, so this counts as success
  // without a flush.
  if (!where.cached) return 0;

  const int status = NVT_CALL(hd_common_mem_flush_cache, virt, size);
  if (status == 0) return 0;
  NVT_ERROR("mem flush(pa:0x%llx, va:%p, size:0x%x) failed with ret(%d)\n\n", static_cast<unsigned long long>(phys),
            virt, size, status);
  return -1;
}

// The flush has taken the engines' writes along.
int IT_SDK_memInvalidate(uint64_t, void *, uint32_t) {
  return 0;
}

int IT_SDK_memGetVirtInfo(void *virt, uint64_t *phys, uint32_t *isCached) {
  if (!virt || !phys || !isCached) {
    NVT_ERROR("invalid params pa(%p), va(%p), isCached(%p)\n\n", phys, virt, isCached);
    return -1;
  }
  nvt_mem_virt_s where;
  if (lookUp(__func__, virt, where) != 0) return -1;
  *phys = where.phys;
  *isCached = where.cached;
  return 0;
}

void *IT_SDK_memMap(uint64_t phys, uint32_t size) {
  void *const virt = NVT_CALL_OR(nullptr, hd_common_mem_mmap, NVT_MAP_RANGE, phys, size);
  if (!virt) NVT_ERROR("hd_common_mem_mmap addr 0x%llxx failed\n\n", static_cast<unsigned long long>(phys));
  return virt;
}

int IT_SDK_memUnMap(void *virt, uint32_t size) {
  const int status = NVT_CALL(hd_common_mem_munmap, virt, size);
  if (status < 0) NVT_ERROR("unmap virtual addr %p with size(%d)failed\n\n", virt, size);
  return status;
}

// For callers that hold only the virtual address: the physical one, which the vendor's free also
// wants, is looked up first. A null virt is refused by that lookup.
int IT_SDK_memFreeVa(void *virt) {
  uint64_t phys = 0;
  uint32_t isCached = 0;
  int status = IT_SDK_memGetVirtInfo(virt, &phys, &isCached);
  if (status != 0) {
    NVT_ERROR("IT_SDK_memGetVirtInfo virtual addr %p failed\n\n", virt);
    return status;
  }
  status = NVT_CALL(hd_common_mem_free, phys, virt);
  if (status >= 0) return status;
  NVT_ERROR("mem free(pa:%#llx, va:%#llx) failed with ret(%#x)\n\n", static_cast<unsigned long long>(phys),
            static_cast<unsigned long long>(reinterpret_cast<uint64_t>(virt)), status);
  return -1;
}
