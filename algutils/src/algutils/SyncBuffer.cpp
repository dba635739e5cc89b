/*
 * Keeps the CPU's and the device's view of one piece of memory consistent, with cache operations
 * run only when an access needs them. m_sync_state names the side that wrote last, and m_apart is
 * a single range outside which the two sides agree. An access passes through announce, which looks
 * up the operation, has synchronise run it and only then updates both fields. Views exchange this
 * state with their parent through copy_sync_state, with offsets translated between the two.
 */
#include "algutils/src/algutils/SyncBuffer.h"

#include <atomic>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/alg_sync.h"
#include "algutils/src/kepo/plain_functions.h"
#include "sdk/core/env.h"
#include "sdk/core/osa/osa_mutex.h"

namespace {

// The process-wide handle, or null. The first buffer that needs it for its data says so in the log, unless quiet.
zqyra_utils_mem_hndl_s *get_global_mem_handle(bool quiet) {
  // The exchange lets exactly one caller see false, even with several threads. Relaxed order is
  // enough because the flag guards no other data.
  static std::atomic<bool> told{false};
  if (!quiet && !told.exchange(true, std::memory_order_relaxed))
    ALG_LOG_WARN("SyncBuffer is using global mem handle.\n");
  zqyra_utils_mem_hndl_s *handle = nullptr;
  if (ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&handle) == 0) return handle;
  ALG_LOG_ERR("Get global mem handle failed\n");
  return nullptr;
}

// The variable is looked up once per process, so setting it after the first buffer has no effect.
bool checkedHandles() {
  static const bool checked = !yra::env::get("DISABLE_MATRIX_HANDLE_CHECK");
  return checked;
}

// Ranges that do not meet give a start behind the end: {0, 64} and {128, 256} give {128, 64}.
// Callers must test empty() before they use the length.
ByteRange intersection(ByteRange a, ByteRange b) {
  return {std::max(a.start, b.start), std::min(a.end, b.end)};
}

// What is left of a range; all of it when the cut lies inside.
ByteRange without(ByteRange range, ByteRange cut) {
  // From {0, 100}, the cut {0, 40} leaves {40, 100} and the cut {60, 100} leaves {0, 60}. The cut
  // {20, 40} leaves {0, 100}, because one range cannot describe two pieces; keeping too much costs
  // an extra cache operation, while dropping too much would lose data.
  if (cut.empty()) return range;
  if (cut.start <= range.start) range.start = std::max(range.start, cut.end);
  if (cut.end >= range.end) range.end = std::min(range.end, cut.start);
  return range;
}

struct AccessNames {
  const char *function;
  const char *failure;
};
constexpr char kInvalidateFailed[] =
    "SDK_Utils_Mem_CacheOpExt operate ZQYRA_SDK_MEMORY_CACHE_OP_INVALIDATE_ONLY fail\n";
constexpr char kCacheFailed[] = "SDK_Utils_Mem_CacheOpExt operate fail\n";
// Indexed by Access, so the rows must follow the order of that enumeration.
constexpr AccessNames kAccessNames[] = {
    {"read", kInvalidateFailed},
    {"write", kInvalidateFailed},
    {"read_hw", kCacheFailed},
    {"write_hw", kCacheFailed},
};

}  // namespace

// With READ_KEEP, the flags are first brought in line with the addresses that were really passed.
// No address clears both pointer flags; a single address sets its own flag; with two addresses and
// both flags, the CPU pointer wins. Two addresses with neither flag leave the flags as they came.
// The result is null when the allocation fails.
std::unique_ptr<SyncBuffer> SyncBuffer::create(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag) {
  constexpr uint32_t kGiven = KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_PTR_HW;
  if (flag & KEPO_BUFFER_F_READ_KEEP) {
    const uint32_t rest = flag & ~(kGiven | KEPO_BUFFER_F_READ_KEEP);
    if (!ptr && !ptr_hw) {
      flag = rest;
    } else if (ptr && (!ptr_hw || flag & KEPO_BUFFER_F_PTR)) {
      flag = rest | KEPO_BUFFER_F_PTR;
    } else if (!ptr || flag & KEPO_BUFFER_F_PTR_HW) {
      flag = rest | KEPO_BUFFER_F_PTR_HW;
    }
  }
  if (flag & KEPO_BUFFER_F_SIM) {
    return std::unique_ptr<SyncBuffer>(new (std::nothrow) SimSyncBuffer(size, ptr, ptr_hw, flag));
  }
  return std::unique_ptr<SyncBuffer>(new (std::nothrow) PlatSyncBuffer(size, ptr, ptr_hw, flag));
}

SyncBuffer::SyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag)
    : m_flag(flag), m_size(size), m_ptr(ptr), m_ptr_hw(ptr_hw), m_active_length(size), m_extent(size) {
  if (!checkedHandles()) return;
  if (zqyra_utils_mem_hndl_s *const global = get_global_mem_handle(true)) {
    m_check_ptr = ZQYRA_SDK_Utils_Mem_AllocCpu(global, 8);
  }
}

SyncBuffer::~SyncBuffer() {
  if (m_mutex) ZQYRA_SDK_Osa_MutexDelete(m_mutex);
  check_free();
  // Through a volatile access, which the compiler keeps: a handle used after its end is refused while its memory lasts.
  *const_cast<volatile uint32_t *>(&m_magic) = 0;
}

void SyncBuffer::check_free() {
  if (!m_check_ptr) return;
  zqyra_utils_mem_hndl_s *const global = get_global_mem_handle(true);
  if (global && ZQYRA_SDK_Utils_Mem_FreeCpu(global, m_check_ptr) == 0) {
    m_check_ptr = nullptr;
  } else {
    ALG_LOG_ERR("m_check_ptr free fail\n");
  }
}

// Adding the same handle again is accepted, but a buffer never changes from one handle to another.
int SyncBuffer::add_mem_handle(zqyra_utils_mem_hndl_s *handle) {
  if (m_mem_handle && m_mem_handle != handle) return -1;
  m_mem_handle = handle;
  return 0;
}

zqyra_utils_mem_hndl_s *SyncBuffer::mem_handle() const {
  return m_mem_handle ? m_mem_handle : get_global_mem_handle(false);
}

// Example: the device wrote last, and the active range and m_apart are both {0, 100}. Setting {0,
// 200} widens m_apart to {0, 200}, whereas setting {20, 40} leaves it alone.
void SyncBuffer::set_active(ByteRange range) {
  // Writers may set the range after they have written, so what becomes active counts as written, too.
  if (m_sync_state != kBoth && !active().covers(range)) m_apart = hull(m_apart, range);
  m_active_start = range.start;
  m_active_length = range.length();
}

// set_state comes last because it marks the whole buffer as apart, which has to mean the new
// length. m_size keeps its value.
void SyncBuffer::set_extent(uint64_t length) {
  m_extent = m_active_length = length;
  m_active_start = 0;
  set_state(m_sync_state);
}

void SyncBuffer::set_state(Newest state) {
  m_sync_state = state;
  m_apart = state == kBoth ? ByteRange{} : whole();
}

std::unique_ptr<SyncBuffer> SyncBuffer::make_sub_buffer(uint64_t offset, uint64_t size, bool share) {
  return std::unique_ptr<SyncBuffer>(new (std::nothrow) SubBuffer(this, offset, size, share));
}

int SyncBuffer::attach_parent(SyncBuffer *, uint64_t, uint64_t, bool) {
  return -1;
}

int SyncBuffer::sync_sub(int) {
  return -1;
}

// A buffer that is no view owns its state, so the offset is left untouched; for the same reason
// the two functions above refuse.
SyncBuffer &SyncBuffer::state_owner(uint64_t &) {
  return *this;
}

// The cause is worked out after the failure: a missing address on the side of the access is
// reported first, and otherwise the cache operation is blamed. The comparison relies on the device
// accesses standing behind the CPU ones in Access.
int SyncBuffer::access(Access access, ByteRange range) {
  const int status = announce(access, range);
  if (status == 0) return 0;
  const AccessNames &names = kAccessNames[access];
  const yra::Where where{names.function, __LINE__};
  if (access >= kReadHw && !m_ptr_hw) {
    ALG_LOG_ERR_AT(where, "ptr_hw is NULL with ptr=%p\n", m_ptr);
  } else if (access < kReadHw && !m_ptr) {
    ALG_LOG_ERR_AT(where, "ptr is NULL with ptr_hw=%p\n", m_ptr_hw);
  } else {
    ALG_LOG_ERR_AT(where, "%s", names.failure);
  }
  return status;
}

int SyncBuffer::synchronise(ByteRange range, Newest newest, Operation operation) {
  if (range.empty()) return 0;
  return make_equal(advance(m_ptr, range.start), advance(m_ptr_hw, range.start), range.length(), newest, operation);
}

int SyncBuffer::announce(Access access, ByteRange range) {
  // What the access needs first, by the side that was written last.
  static constexpr Operation kOperations[][3] = {
      // kBoth, kCpu, kDevice
      {kNothing, kNothing, kWriteBackInvalidate},              // kRead
      {kNothing, kNothing, kWriteBackInvalidate},              // kWrite
      {kNothing, kWriteBack, kNothing},                        // kReadHw
      {kWriteBackInvalidate, kWriteBackInvalidate, kNothing},  // kWriteHw
  };
  // In the table above, a device write flushes even when both sides agree, since cached lines
  // could otherwise hide or overwrite what the device writes.
  const bool writes = access == kWrite || access == kWriteHw;
  const Newest side = access < kReadHw ? kCpu : kDevice;
  if (!(side == kCpu ? ensure_ptr() : ensure_ptr_hw())) return -1;

  // A reader needs what is still apart in its range. A writer takes over the whole buffer, so that what the other side
  // wrote outside the range must come, too.
  const Newest newest = m_apart.empty() ? kBoth : m_sync_state;
  // An empty m_apart counts as kBoth even if m_sync_state still names a side, as it may after
  // reads in pieces.
  const Operation operation = kOperations[access][newest];
  if (operation != kNothing) {
    // Say the device wrote {0, 100}. A CPU read of {20, 40} synchronises just {20, 40}, but a CPU
    // write there synchronises {0, 100}. On failure the state stays as it was, so a repeated
    // access tries again.
    const int status = synchronise(writes ? hull(range, m_apart) : intersection(range, m_apart), newest, operation);
    if (status != 0) return status;
  }
  if (writes) {
    // The same side adds to what it has already written: CPU writes to {0, 64} and {128, 192} give
    // {0, 192}. After a change of side the old difference has just been settled, so only the new
    // range is apart.
    m_apart = m_sync_state == side ? hull(m_apart, range) : range;
    m_sync_state = side;
  } else if (m_sync_state != side) {
    // If the CPU wrote {0, 100} and the device reads {0, 40}, {40, 100} stays apart and the CPU
    // remains the newest side.
    m_apart = without(m_apart, range);
    if (m_apart.empty() && range.covers(whole())) m_sync_state = kBoth;
  }
  m_last_side = side;
  return 0;
}

void SyncBuffer::refresh_sub_buffer(SyncBuffer &child, uint64_t offset) const {
  child.m_ptr = advance(m_ptr, offset);
  child.m_ptr_hw = advance(m_ptr_hw, offset);
}

// Mode 0 passes the state down, and the view counts as apart in full unless both sides agree.
// Other modes take the view's state up, which may run cache operations and so can fail.
int SyncBuffer::copy_sync_state(SyncBuffer &view, uint64_t offset, int mode) {
  if (mode != 0) return take_state(view, offset);
  view.set_state(m_sync_state);
  view.m_last_side = m_last_side;
  return 0;
}

// The state of a part becomes this buffer's, as far as the part reaches.
int SyncBuffer::take_state(const SyncBuffer &part, uint64_t offset) {
  const ByteRange place{offset, offset + part.m_extent};
  const ByteRange before{m_apart.start, std::min(m_apart.end, place.start)};
  const ByteRange behind{std::max(m_apart.start, place.end), m_apart.end};
  // True when nothing outside the part is apart, so that the part's state can simply replace this
  // buffer's.
  const bool alone = m_sync_state == kBoth || (before.empty() && behind.empty());
  const ByteRange apart =
      part.m_apart.empty() ? ByteRange{} : ByteRange{part.m_apart.start + offset, part.m_apart.end + offset};

  if (!alone && part.m_sync_state == kBoth) {
    m_apart = without(m_apart, place);
  } else if (!alone && part.m_sync_state == m_sync_state) {
    m_apart = hull(m_apart, apart);
  } else {
    // Two sides cannot be newest at once, so the rest comes to an end first.
    int status = alone ? 0 : synchronise(before, m_sync_state, kWriteBackInvalidate);
    // Example: the CPU is newest here with {0, 300} apart, and a part of length 100 at offset 100
    // has the device newest with {0, 50} apart. {0, 100} and {200, 300} are written back, then the
    // device becomes newest with {100, 150} apart. A failure returns before the state changes.
    if (status == 0 && !alone) status = synchronise(behind, m_sync_state, kWriteBackInvalidate);
    if (status != 0) return status;
    m_sync_state = part.m_sync_state;
    m_apart = apart;
  }
  m_last_side = part.m_last_side;
  return 0;
}

BUFFER_FUNCTIONS(ZQYRA_ALG_SyncBuffer_, sync_buffer)

int ZQYRA_ALG_SyncBuffer_Create(kepo_buffer_t *sync_buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(sync_buffer != nullptr, "sync_buffer != NULL");
  return yra::createBuffer(YRA_HERE, sync_buffer, size, ptr, ptr_HW, flag);
}
