/*
 * Keeps one block of memory that the CPU and the device reach by two addresses, so making the two
 * sides equal is a cache operation and not a copy. The block comes from the caller, or is
 * allocated by the first ensure_ptr() or ensure_ptr_hw() that finds neither address set.
 * m_ptr_alloc tells the two cases apart: it holds the handle of an own block and is null for given
 * memory, and both the exchange and the release of addresses go by it. Whenever addresses are
 * taken, the flags set the state anew.
 */
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/SyncBuffer.h"

namespace {

uint64_t physical(const void *address) {
  return reinterpret_cast<uintptr_t>(address);
}

}  // namespace

PlatSyncBuffer::PlatSyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag)
    : SyncBuffer(size, ptr, ptr_hw, flag) {
  if (ptr_hw && !ptr) ALG_LOG_ERR("ptr = %p, ptr_hw = %p\n", ptr, ptr_hw);
  take(ptr, ptr_hw);
}

PlatSyncBuffer::~PlatSyncBuffer() {
  free_block();
}

void PlatSyncBuffer::take(void *ptr, void *ptr_hw) {
  m_ptr = ptr;
  m_ptr_hw = ptr_hw;
  // A device write named in the flags outranks KEPO_BUFFER_F_PTR when both are set; with neither,
  // the sides start as equal.
  set_state(m_flag & KEPO_BUFFER_F_HW_WRITTEN ? kDevice : m_flag & KEPO_BUFFER_F_PTR ? kCpu : kBoth);
}

int PlatSyncBuffer::replace_ptrs(void *ptr, void *ptr_hw) {
  if (!ptr || m_ptr_alloc) {
    ALG_LOG_ERR("ptr = %p, ptr_hw = %p\n", ptr, ptr_hw);
    return -1;
  }
  take(ptr, ptr_hw);
  return 0;
}

// Both addresses, the CPU's alone, or none for the buffer's own memory.
bool PlatSyncBuffer::can_take(const void *ptr, const void *ptr_hw) const {
  // An own block counts as not given: a buffer that allocated its memory takes two nulls only, and
  // one that holds a CPU address alone must get a CPU address alone again.
  const bool given = m_ptr && !m_ptr_alloc;
  const bool given_hw = m_ptr_hw && !m_ptr_alloc;
  return (ptr != nullptr) == given && (ptr_hw != nullptr) == given_hw && (ptr || !ptr_hw);
}

int PlatSyncBuffer::re_create(uint64_t size, void *ptr, void *ptr_hw) {
  if (!can_take(ptr, ptr_hw)) {
    ALG_LOG_ERR("ptr = %p, ptr_hw = %p, m_ptr = %p, m_ptr_hw = %p, m_ptr_alloc = %d\n", ptr, ptr_hw, m_ptr, m_ptr_hw,
                m_ptr_alloc != nullptr);
    return -1;
  }
  if (m_ptr_alloc && size == m_size) {
    // An own block of the same size stays. Lines of it that the CPU cache holds must not outlive the old state.
    if (synchronise(m_apart, m_sync_state, kWriteBackInvalidate) != 0) return -1;
    take(m_ptr, m_ptr_hw);
  } else {
    // The block is released by its old addresses, so this must come before take() overwrites them.
    free_block();
    take(ptr, ptr_hw);
  }
  m_size = size;
  set_extent(size);
  return 0;
}

void *PlatSyncBuffer::ensure_ptr() {
  if (!m_ptr && !m_ptr_hw) check_ptr();
  return m_ptr;
}

void *PlatSyncBuffer::ensure_ptr_hw() {
  if (!m_ptr && !m_ptr_hw) check_ptr();
  return m_ptr_hw;
}

void PlatSyncBuffer::check_ptr() {
  zqyra_utils_mem_hndl_s *const handle = mem_handle();
  zqyra_utils_mem_blk_s block{};
  block.platformKind = 1;
  strcpy(block.name, "PlatSyncBuffer");
  block.memType = ZQYRA_SDK_MEMORY_TYPE_HW_HOST;
  block.size64 = m_size;
  // On failure both addresses stay null, so the next ensure call tries again.
  if (!handle || ZQYRA_SDK_Utils_Mem_Alloc(handle, &block) != 0) return;
  m_ptr = block.virt;
  m_ptr_hw = reinterpret_cast<void *>(static_cast<uintptr_t>(block.phys));
  m_ptr_alloc = handle;
  if (!m_ptr_hw) {
    ALG_LOG_ERR("alloc type is HOST_HW, but m_ptr_hw is NULL, please check mem_handle create type.\n");
  }
}

void PlatSyncBuffer::free_block() {
  if (!m_ptr_alloc) return;
  if (ZQYRA_SDK_Utils_Mem_FreeExt(m_ptr_alloc, m_ptr, physical(m_ptr_hw), ZQYRA_SDK_MEMORY_TYPE_HW_HOST) != 0) {
    ALG_LOG_ERR("m_ptr free fail\n");
  }
  m_ptr_alloc = nullptr;
}

int PlatSyncBuffer::make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest, Operation operation) {
  if (!ptr) return 0;  // memory that the CPU does not see is not in its cache
  zqyra_utils_mem_hndl_s *const handle = mem_handle();
  if (!handle) return -1;
  return ZQYRA_SDK_Utils_Mem_CacheOpExt(handle, length, ptr, physical(ptr_hw), operation,
                                        ZQYRA_SDK_MEMORY_TYPE_HW_HOST);
}
