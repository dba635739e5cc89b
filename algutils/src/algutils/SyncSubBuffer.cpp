#include <algorithm>
#include <cstring>

#include "algutils/src/algutils/SyncBuffer.h"
#include "sdk/core/osa/osa_mutex.h"

namespace {

// The lock of the buffer whose state or memory several views use. It is missing when the core was not started.
class ViewLock {
 public:
  explicit ViewLock(zqyra_osa_mutex_obj_s *mutex) : mutex_(mutex) {
    if (mutex_) ZQYRA_SDK_Osa_MutexLock(mutex_);
  }
  ~ViewLock() {
    if (mutex_) ZQYRA_SDK_Osa_MutexUnlock(mutex_);
  }
  ViewLock(const ViewLock &) = delete;
  ViewLock &operator=(const ViewLock &) = delete;

 private:
  zqyra_osa_mutex_obj_s *const mutex_;
};

}  // namespace

SubBuffer::SubBuffer(SyncBuffer *parent, uint64_t offset, uint64_t size, bool share)
    : SyncBuffer(size, nullptr, nullptr, 0) {
  attach_parent(parent, offset, size, share);
}

int SubBuffer::attach_parent(SyncBuffer *parent, uint64_t offset, uint64_t size, bool share) {
  for (const SyncBuffer *above = parent; above; above = above->parent()) {
    if (above == this) return -1;
  }
  m_parent = parent;
  m_offset = offset;
  m_flag = share ? 0u : KEPO_BUFFER_F_SUB;
  // Steps times sizes may pass the parent's last row.
  // NOLINTNEXTLINE(clang-analyzer-core.NullDereference): a view always has a parent.
  m_size = std::min(size, parent->m_size - std::min(offset, parent->m_size));
  parent->refresh_sub_buffer(*this, offset);
  if (!parent->m_mutex) {
    zqyra_osa_mutex_prm_s prm{};
    strcpy(prm.name, "SyncBufferMutex");
    ZQYRA_SDK_Osa_MutexCreate(&parent->m_mutex, &prm);
  }
  set_extent(m_size);
  if (!share) sync_sub(0);
  return 0;
}

SyncBuffer &SubBuffer::state_owner(uint64_t &offset) {
  if (!shares()) return *this;
  offset += m_offset;
  return m_parent->state_owner(offset);
}

int SubBuffer::sync_sub(int mode) {
  if (shares()) return -1;
  if (mode == 2 && is_sim()) {
    if (!m_ptr || !m_ptr_hw) return 0;  // the only copy stays the newest
    const int status = synchronise(whole(), m_sync_state, kWriteBackInvalidate);
    return status == 0 ? discard() : status;
  }
  uint64_t offset = m_offset;
  SyncBuffer &owner = m_parent->state_owner(offset);
  {
    const ViewLock lock(owner.m_mutex);
    const int status = owner.copy_sync_state(*this, offset, mode);
    if (mode != 0) return status;
  }
  // The newest side may have got its memory since this view was made.
  if (m_sync_state == kCpu) ensure_ptr();
  if (m_sync_state == kDevice) ensure_ptr_hw();
  return 0;
}

int SubBuffer::announce(Access access, ByteRange) {
  if (!(access < kReadHw ? ensure_ptr() : ensure_ptr_hw())) return -1;
  if (!shares()) return SyncBuffer::announce(access, whole());
  uint64_t offset = 0;
  SyncBuffer &owner = state_owner(offset);
  const ViewLock lock(owner.m_mutex);
  // The parent's active range may have been narrowed to something else.
  return owner.announce(access, hull(owner.active(), {offset, offset + m_extent}));
}

// Only of the view: what else the parent holds is still needed.
int SubBuffer::discard() {
  if (!shares() && is_sim()) set_state(kBoth);
  return 0;
}

void *SubBuffer::ensure_ptr() {
  if (!m_ptr) take_addresses(&SyncBuffer::ensure_ptr);
  return m_ptr;
}

void *SubBuffer::ensure_ptr_hw() {
  if (!m_ptr_hw) take_addresses(&SyncBuffer::ensure_ptr_hw);
  return m_ptr_hw;
}

// Both that the parent has, since synchronising needs both.
void SubBuffer::take_addresses(void *(SyncBuffer::*ensure)()) {
  const ViewLock lock(m_parent->m_mutex);
  (m_parent->*ensure)();
  m_parent->refresh_sub_buffer(*this, m_offset);
}

int SubBuffer::make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation operation) {
  return m_parent->make_equal(ptr, ptr_hw, length, newest, operation);
}
