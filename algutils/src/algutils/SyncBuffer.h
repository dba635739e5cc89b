// Buffers: one block of bytes with a CPU address and a device address, and the record of which side was written last.
// Whoever touches the bytes announces it; the buffer then moves only what this access needs.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "algutils/include/kepo_types.h"
#include "sdk/core/memory/utils_mem.h"

struct zqyra_osa_mutex_obj_s;

struct ByteRange {
  uint64_t start = 0;
  uint64_t end = 0;

  bool empty() const { return start >= end; }
  uint64_t length() const { return empty() ? 0 : end - start; }
  bool covers(ByteRange other) const { return start <= other.start && other.end <= end; }
};

inline ByteRange hull(ByteRange a, ByteRange b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  return {std::min(a.start, b.start), std::max(a.end, b.end)};
}

// Null stays null.
inline void *advance(void *address, uint64_t bytes) {
  return address ? static_cast<uint8_t *>(address) + bytes : nullptr;
}

class SyncBuffer {
 public:
  enum Access { kRead, kWrite, kReadHw, kWriteHw };

  // Checks nothing. Null when there is no memory for the object.
  static std::unique_ptr<SyncBuffer> create(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag);

  virtual ~SyncBuffer();
  SyncBuffer(const SyncBuffer &) = delete;
  SyncBuffer &operator=(const SyncBuffer &) = delete;

  // The handle may be damaged, which the sanitisers must not mind here.
  __attribute__((no_sanitize("vptr"))) static bool valid(const SyncBuffer *buffer) {
    return buffer && buffer->m_magic == kMagic;
  }
  uint64_t size() const { return m_size; }
  void *ptr() const { return m_ptr; }
  void *ptr_hw() const { return m_ptr_hw; }
  void *user_data() const { return m_user_data; }
  void set_user_data(void *user_data) { m_user_data = user_data; }
  // -1 when another handle is held.
  int add_mem_handle(zqyra_utils_mem_hndl_s *handle);

  // The bytes that an announcement synchronises.
  ByteRange active() const { return {m_active_start, m_active_start + m_active_length}; }
  void set_active(ByteRange range);
  // After each creation and re-creation: the bytes behind are no part of the data and never touched.
  void set_extent(uint64_t length);

  virtual int replace_ptrs(void *ptr, void *ptr_hw) = 0;
  // Whether re_create takes these addresses: memory is exchanged only with memory of the same kind.
  virtual bool can_take(const void *ptr, const void *ptr_hw) const = 0;
  virtual int re_create(uint64_t size, void *ptr, void *ptr_hw) = 0;
  // A view of a range of this buffer, which shares this buffer's state or starts with a copy of it. Null when there is
  // no memory for the object.
  std::unique_ptr<SyncBuffer> make_sub_buffer(uint64_t offset, uint64_t size, bool share);
  // Of views; -1 for other buffers.
  virtual int attach_parent(SyncBuffer *parent, uint64_t offset, uint64_t size, bool share);
  virtual int sync_sub(int mode);

  // Before every access. 0, or the access must not happen and the state is as it was.
  int read() { return access(kRead, active()); }
  int write() { return access(kWrite, active()); }
  int readwrite() { return write(); }
  int read_hw() { return access(kReadHw, active()); }
  int write_hw() { return access(kWriteHw, active()); }
  int readwrite_hw() { return write_hw(); }
  // The CPU will also read or write what is not active.
  int read_whole() { return access(kRead, whole()); }
  int write_whole() { return access(kWrite, whole()); }
  virtual int discard() = 0;

  // Announce a CPU access and give the address, or null. A simulated buffer gives the side that was used last.
  virtual void *read_ptr() = 0;
  virtual void *write_ptr() = 0;
  void *readwrite_ptr() { return write_ptr(); }

  virtual bool is_sim() const = 0;

  // The address, with memory taken when there is none; null when there is none to be had.
  virtual void *ensure_ptr() = 0;
  virtual void *ensure_ptr_hw() = 0;

 protected:
  enum Newest : uint32_t { kBoth, kCpu, kDevice };
  // In the memory service's codes.
  enum Operation : uint32_t {
    kWriteBack = ZQYRA_SDK_CACHE_FLUSH,
    kWriteBackInvalidate = ZQYRA_SDK_CACHE_FLUSH_INVALIDATE,
    kNothing = 0xFFFFFFFF,
  };

  SyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag);

  ByteRange whole() const { return {0, m_extent}; }
  // For all of the data.
  void set_state(Newest state);
  // Does what the access needs within the range. Logs nothing, since views call it under a lock.
  virtual int announce(Access access, ByteRange range);
  // Makes both sides of a piece equal, by the operation or by copying from the newest side.
  virtual int make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation operation) = 0;
  int synchronise(ByteRange range, Newest newest, Operation operation);
  // The buffer whose state holds for this one, and where this one begins in it.
  virtual SyncBuffer &state_owner(uint64_t &offset);
  // Null for a buffer that is no view.
  virtual const SyncBuffer *parent() const { return nullptr; }
  // Gives a view the addresses that this buffer has now.
  void refresh_sub_buffer(SyncBuffer &child, uint64_t offset) const;
  // Mode 0: the view at this offset takes this buffer's state; any other: this buffer takes the view's.
  int copy_sync_state(SyncBuffer &view, uint64_t offset, int mode);

  zqyra_utils_mem_hndl_s *mem_handle() const;

  void *m_check_ptr = nullptr;
  uint32_t m_magic = kMagic;
  uint32_t m_flag;
  uint64_t m_size;
  void *m_ptr;
  void *m_ptr_hw;
  uint64_t m_active_start = 0;
  uint64_t m_active_length;
  zqyra_osa_mutex_obj_s *m_mutex = nullptr;        // of the first view made on this buffer
  zqyra_utils_mem_hndl_s *m_mem_handle = nullptr;  // null: the process-wide one
  void *m_user_data = nullptr;

  uint64_t m_extent;
  Newest m_sync_state = kBoth;  // becomes kBoth only when all of the data was synchronised
  ByteRange m_apart;            // what is still to be synchronised; empty with kBoth
  Newest m_last_side = kBoth;

 private:
  static constexpr uint32_t kMagic = 0x579cbffe;

  int access(Access access, ByteRange range);
  int take_state(const SyncBuffer &part, uint64_t offset);
  void check_free();

  friend class SubBuffer;
};

// One block that the CPU and the devices share, kept coherent with cache operations.
class PlatSyncBuffer final : public SyncBuffer {
 public:
  PlatSyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag);
  ~PlatSyncBuffer() override;

  int replace_ptrs(void *ptr, void *ptr_hw) override;
  bool can_take(const void *ptr, const void *ptr_hw) const override;
  int re_create(uint64_t size, void *ptr, void *ptr_hw) override;
  int discard() override { return 0; }
  void *read_ptr() override { return read() == 0 ? m_ptr : nullptr; }
  void *write_ptr() override { return write() == 0 ? m_ptr : nullptr; }
  bool is_sim() const override { return false; }
  void *ensure_ptr() override;
  void *ensure_ptr_hw() override;

 private:
  int make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation operation) override;
  void take(void *ptr, void *ptr_hw);
  void check_ptr();
  void free_block();

  zqyra_utils_mem_hndl_s *m_ptr_alloc = nullptr;  // where the block came from; null: it is the caller's
};

// Two blocks of plain memory, kept equal by copying.
class SimSyncBuffer final : public SyncBuffer {
 public:
  SimSyncBuffer(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag);
  ~SimSyncBuffer() override;

  int replace_ptrs(void *ptr, void *ptr_hw) override;
  bool can_take(const void *ptr, const void *ptr_hw) const override;
  int re_create(uint64_t size, void *ptr, void *ptr_hw) override;
  int discard() override;
  void *read_ptr() override;
  void *write_ptr() override;
  bool is_sim() const override { return true; }
  void *ensure_ptr() override;
  void *ensure_ptr_hw() override;

 private:
  int make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation operation) override;
  bool accepts(void *ptr, void *ptr_hw, const char *function) const;
  void take(void *ptr, void *ptr_hw);
  Newest current_side() const;
  void allocate(void *&copy, zqyra_utils_mem_hndl_s *&from);
  void free_copies(const char *function);

  zqyra_utils_mem_hndl_s *m_ptr_alloc = nullptr;  // where the copy came from; null: it is the caller's, or none
  zqyra_utils_mem_hndl_s *m_ptr_hw_alloc = nullptr;
};

// A view of a range of another buffer, which must outlive it. It shares the parent's state, so that every access counts
// as one of the parent, or carries a state of its own for its range (KEPO_BUFFER_F_SUB). Its own active range takes no
// part in synchronisation.
class SubBuffer final : public SyncBuffer {
 public:
  SubBuffer(SyncBuffer *parent, uint64_t offset, uint64_t size, bool share);

  int replace_ptrs(void *, void *) override { return -1; }
  bool can_take(const void *, const void *) const override { return false; }
  int re_create(uint64_t, void *, void *) override { return -1; }
  int attach_parent(SyncBuffer *parent, uint64_t offset, uint64_t size, bool share) override;
  // 0: takes the parent's state; 1: the parent takes this one; 2: makes the copies of a simulated buffer equal.
  int sync_sub(int mode) override;
  int discard() override;
  void *read_ptr() override { return nullptr; }
  void *write_ptr() override { return nullptr; }
  bool is_sim() const override { return m_parent->is_sim(); }
  void *ensure_ptr() override;
  void *ensure_ptr_hw() override;

 private:
  int announce(Access access, ByteRange range) override;
  int make_equal(void *ptr, void *ptr_hw, uint64_t length, Newest newest, Operation operation) override;
  SyncBuffer &state_owner(uint64_t &offset) override;
  const SyncBuffer *parent() const override { return m_parent; }
  bool shares() const { return !(m_flag & KEPO_BUFFER_F_SUB); }
  void take_addresses(void *(SyncBuffer::*ensure)());

  SyncBuffer *m_parent = nullptr;
  uint64_t m_offset = 0;
};
