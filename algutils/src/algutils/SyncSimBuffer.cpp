/*
 * Simulates memory of a CPU and a device by two separate copies, which make_equal() brings
 * together with memcpy. Either copy may come from the caller or be allocated when its address is
 * first asked for, and each has its own handle that marks it as the buffer's own. read_ptr() and
 * write_ptr() follow the current side: they announce the access for it first, and give its address
 * only when that succeeded. Re-creation at another size drops the own copies, so that later calls
 * allocate them afresh.
 */
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/SyncBuffer.h"

SimSyncBuffer::SimSyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag)
    : SyncBuffer(size, ptr, ptr_hw, flag) {
  take(ptr, ptr_hw);
}

SimSyncBuffer::~SimSyncBuffer() {
  free_copies(__func__);
}

// An absent address leaves that side as it is.
void SimSyncBuffer::take(void *ptr, void *ptr_hw) {
  if (ptr) m_ptr = ptr;
  if (ptr_hw) m_ptr_hw = ptr_hw;
  m_last_side = ptr ? kCpu : ptr_hw ? kDevice : kBoth;
  const bool named = m_flag & (KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_PTR_HW);
  if (named) m_last_side = m_flag & KEPO_BUFFER_F_PTR ? kCpu : kDevice;
  // Two given addresses without a naming flag count as equal, although m_last_side is then the
  // CPU. A single one makes its own side the newest, since the other has nothing to offer yet.
  set_state(ptr && ptr_hw && !named ? kBoth : m_last_side);
}

// Each side exchanges only memory that a caller gave.
bool SimSyncBuffer::can_take(const void *ptr, const void *ptr_hw) const {
  return (ptr != nullptr) == (m_ptr && !m_ptr_alloc) && (ptr_hw != nullptr) == (m_ptr_hw && !m_ptr_hw_alloc);
}

bool SimSyncBuffer::accepts(void *ptr, void *ptr_hw, const char *function) const {
  if (can_take(ptr, ptr_hw)) return true;
  const yra::Where where{function, __LINE__};
  // Only one side is reported; when the CPU's address fits, the device's must be the one that does
  // not.
  if ((ptr != nullptr) != (m_ptr && !m_ptr_alloc)) {
    ALG_LOG_ERR_AT(where, "ptr = %p, m_ptr = %p, m_ptr_alloc = %d\n", ptr, m_ptr, m_ptr_alloc != nullptr);
  } else {
    ALG_LOG_ERR_AT(where, "ptr_hw = %p, m_ptr_hw = %p, m_ptr_hw_alloc = %d\n", ptr_hw, m_ptr_hw,
                   m_ptr_hw_alloc != nullptr);
  }
  return false;
}

int SimSyncBuffer::replace_ptrs(void *ptr, void *ptr_hw) {
  if (!accepts(ptr, ptr_hw, __func__)) return -1;
  take(ptr, ptr_hw);
  return 0;
}

int SimSyncBuffer::re_create(uint64_t size, void *ptr, void *ptr_hw) {
  if (!accepts(ptr, ptr_hw, __func__)) return -1;
  // Two nulls at the old size change nothing: own copies, their contents and the state all stay.
  if (ptr || ptr_hw || size != m_size) {
    if (size != m_size) free_copies(__func__);
    take(ptr, ptr_hw);
  }
  m_size = size;
  set_extent(size);
  return 0;
}

// A copy that cannot be freed is lost rather than used at another size.
void SimSyncBuffer::free_copies(const char *function) {
  const yra::Where where{function, __LINE__};
  if (m_ptr_alloc) {
    if (ZQYRA_SDK_Utils_Mem_FreeCpu(m_ptr_alloc, m_ptr) != 0) ALG_LOG_ERR_AT(where, "m_ptr free fail\n");
    // Address and handle are cleared together, so the copy is not freed twice and the next ensure
    // call allocates at the new size.
    m_ptr = nullptr;
    m_ptr_alloc = nullptr;
  }
  if (m_ptr_hw_alloc) {
    if (ZQYRA_SDK_Utils_Mem_FreeCpu(m_ptr_hw_alloc, m_ptr_hw) != 0) ALG_LOG_ERR_AT(where, "m_ptr_hw free fail\n");
    m_ptr_hw = nullptr;
    m_ptr_hw_alloc = nullptr;
  }
}

int SimSyncBuffer::discard() {
  set_state(kBoth);
  return 0;
}

// The side that was used last; before the first use the device's, when there is one.
SyncBuffer::Newest SimSyncBuffer::current_side() const {
  if (m_last_side != kBoth) return m_last_side;
  return m_ptr && !m_ptr_hw ? kCpu : kDevice;
}

void *SimSyncBuffer::read_ptr() {
  if (current_side() == kCpu) return announce(kRead, active()) == 0 ? m_ptr : nullptr;
  return announce(kReadHw, active()) == 0 ? m_ptr_hw : nullptr;
}

void *SimSyncBuffer::write_ptr() {
  if (current_side() == kCpu) return announce(kWrite, active()) == 0 ? m_ptr : nullptr;
  return announce(kWriteHw, active()) == 0 ? m_ptr_hw : nullptr;
}

void *SimSyncBuffer::ensure_ptr() {
  if (!m_ptr) allocate(m_ptr, m_ptr_alloc);
  return m_ptr;
}

void *SimSyncBuffer::ensure_ptr_hw() {
  if (!m_ptr_hw) allocate(m_ptr_hw, m_ptr_hw_alloc);
  return m_ptr_hw;
}

void SimSyncBuffer::allocate(void *&copy, zqyra_utils_mem_hndl_s *&from) {
  zqyra_utils_mem_hndl_s *const handle = mem_handle();
  copy = handle ? ZQYRA_SDK_Utils_Mem_AllocCpu(handle, m_size) : nullptr;
  // The handle is kept only with a copy to free; after a failure both are null and the next call
  // tries again.
  from = copy ? handle : nullptr;
}

int SimSyncBuffer::make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation) {
  if (!ptr || !ptr_hw) return 0;  // nothing was ever written on the other side
  // The newest side is the source. With kBoth neither line copies.
  if (newest == kCpu) memcpy(ptr_hw, ptr, length);
  if (newest == kDevice) memcpy(ptr, ptr_hw, length);
  return 0;
}
