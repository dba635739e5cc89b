/*
 * Exercises the buffer API by announcing CPU accesses and device accesses (the calls ending in
 * _HW) on one handle and checking status, addresses, bytes and the number of cache flushes. Tests
 * get their buffer from make(), or pass the address of buffer_ to another creating call, so that
 * clear() can release it through the same member. Flush counts, memory usage and injected failures
 * come from nvt_host and carry over from step to step within a test. With KEPO_BUFFER_F_SIM the
 * two sides are separate memory the test can dereference, so bytes are compared instead of
 * flushes.
 */
#include "algutils/include/kepo_buffer.h"

#include <gtest/gtest.h>

#include <string>

#include "algutils/include/alg_sync.h"
#include "algutils/include/kepo_access.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

class Buffer : public testing::Test {
 protected:
  // The body runs before the members are destroyed, so the buffer is released while services_ and
  // log_ still exist.
  ~Buffer() override { clear(); }

  // Releasing the previous buffer first lets loops call this once a row. The returned handle is
  // the one kept in buffer_, so callers must not destroy it.
  kepo_buffer_t make(uint64_t size, void *ptr, void *ptr_hw, uint32_t flag) {
    clear();
    EXPECT_EQ(KEPO_Buffer_Create(&buffer_, size, ptr, ptr_hw, flag), 0);
    return buffer_;
  }
  // A null handle counts as success without a call to Destroy. Resetting it keeps the destructor
  // from destroying the same buffer again after a test has called clear() itself.
  void clear() {
    EXPECT_EQ(buffer_ ? KEPO_Buffer_Destroy(buffer_) : 0, 0);
    buffer_ = nullptr;
  }

  // The count grows during a test: compare two readings, or rely on it having started at zero, as
  // the tests with fixed counts do.
  static uint32_t flushes() { return nvt_host::calls("hd_common_mem_flush_cache"); }

  const DataTypes services_;
  AlgLogCapture log_;
  kepo_buffer_t buffer_ = nullptr;
};

// The rows form one sequence, so moving a row changes what the later ones expect. The first
// Read_HW costs a flush because the CPU wrote before it, the second costs none. Discard costs
// nothing itself, but the CPU read after it still pays for the device access before it.
TEST_F(Buffer, SharedMemoryIsFlushedOnlyWhereAnAccessNeedsIt) {
  const struct {
    int (*access)(kepo_buffer_t);
    uint32_t flushes;
  } steps[] = {
      {KEPO_Buffer_Write, 0},        {KEPO_Buffer_Read, 0},         {KEPO_Buffer_Read_HW, 1},
      {KEPO_Buffer_Read_HW, 0},      {KEPO_Buffer_Read, 0},         {KEPO_Buffer_Write_HW, 1},
      {KEPO_Buffer_Read_HW, 0},      {KEPO_Buffer_ReadWrite_HW, 0}, {KEPO_Buffer_Read, 1},
      {KEPO_Buffer_Read, 0},         {KEPO_Buffer_Write_HW, 1},     {KEPO_Buffer_ReadWrite, 1},
      {KEPO_Buffer_ReadWrite_HW, 1}, {KEPO_Buffer_Discard, 0},      {KEPO_Buffer_Read, 1},
  };
  make(100, nullptr, nullptr, 0);
  EXPECT_EQ(nvt_host::usage().blocks, 0u) << "memory comes with the first access";
  for (size_t i = 0; i < std::size(steps); ++i) {
    const uint32_t before = flushes();
    EXPECT_EQ(steps[i].access(buffer_), 0);
    EXPECT_EQ(flushes() - before, steps[i].flushes) << "step " << i;
  }
  // Both sides have been used by now, yet there is one block: without simulation they share one
  // allocation.
  EXPECT_EQ(nvt_host::usage().blocks, 1u);
  clear();
  EXPECT_EQ(nvt_host::usage().blocks, 0u);
}

TEST_F(Buffer, FailedAccessIsReportedAndCanBeRepeated) {
  make(100, nullptr, nullptr, 0);
  // The failure has to last through the four accesses and the Ptr and openBuffer calls below,
  // until reset().
  nvt_host::failCalls("hd_common_mem_alloc", 0, 100);
  for (auto access : {KEPO_Buffer_Read, KEPO_Buffer_Write, KEPO_Buffer_Read_HW, KEPO_Buffer_Write_HW}) {
    EXPECT_EQ(access(buffer_), -1);
  }
  EXPECT_EQ(KEPO_Buffer_Ptr(buffer_), nullptr);
  EXPECT_EQ(yra::openBuffer(buffer_, yra::Access::write), nullptr);
  nvt_host::reset();

  // The same handle is used again, so the failed allocations must not have left it unusable.
  auto *const data = static_cast<uint8_t *>(yra::openBuffer(buffer_, yra::Access::write));
  ASSERT_TRUE(data);
  data[5] = 42;
  nvt_host::failCalls("hd_common_mem_flush_cache");
  EXPECT_NE(KEPO_Buffer_Read_HW(buffer_), 0);
  EXPECT_NE(log_.take().find("SDK_Utils_Mem_CacheOpExt operate fail\n"), std::string::npos);
  // Both attempts count, the failed one and this one, hence 2 below. Had the failure marked the
  // data as synchronised, this call would skip the flush and the count would stay at 1.
  EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
  EXPECT_EQ(flushes(), 2u) << "the data is still to be written back";
}

TEST_F(Buffer, CallersMemoryWithoutADeviceAddressIsNoneForDevices) {
  uint8_t memory[16];
  make(sizeof memory, memory, nullptr, KEPO_BUFFER_F_PTR);
  EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
  EXPECT_EQ(KEPO_Buffer_WritePtr(buffer_), memory);
  // Empties the log so that the search below finds what Write_HW reports and nothing older.
  log_.take();
  EXPECT_EQ(KEPO_Buffer_Write_HW(buffer_), -1);
  EXPECT_NE(log_.take().find(" in write_hw] ptr_hw is NULL with ptr=0x"), std::string::npos);
  EXPECT_EQ(KEPO_Buffer_Ptr_HW(buffer_), nullptr);
  EXPECT_EQ(flushes(), 0u);
}

// What is written behind the active range counts once the range is set, and a range that was not synchronised stays
// so.
TEST_F(Buffer, ActiveRangeMayGrowAfterAnAccess) {
  make(256, nullptr, nullptr, KEPO_BUFFER_F_SIM);
  auto *const cpu = static_cast<uint8_t *>(KEPO_Buffer_Ptr(buffer_));
  auto *const device = static_cast<uint8_t *>(KEPO_Buffer_Ptr_HW(buffer_));
  // An empty range at the time of the announcement. The CPU must still be remembered as the side
  // that wrote, or the 256 bytes set below would be lost to the device.
  EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 0), 0);
  EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
  memset(cpu, 1, 256);
  EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 256), 0);
  // The arguments are start and length, so this covers bytes 10 to 29.
  EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 10, 20), 0);
  // Clearing the device side makes the copy visible: what stays 0 was not synchronised. The
  // expected string is 10 + 20 + 226 = 256 bytes.
  memset(device, 0, 256);
  EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
  EXPECT_EQ(std::string(device, device + 256), std::string(10, 0) + std::string(20, 1) + std::string(226, 0))
      << "only the active range is synchronised";
  EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 256), 0);
  EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
  // Both ends hold 1, so the sum is 2. Synchronising the middle part earlier must not have marked
  // the whole buffer as done.
  EXPECT_EQ(device[0] + device[255], 2);
}

TEST_F(Buffer, WhatANarrowRangeLeftOutComesWhenItGrows) {
  for (const bool replaced : {false, true}) {
    SCOPED_TRACE(replaced ? "other memory" : "written");
    char cpu[] = "00000000", device[] = "00000000", other[] = "11111111";
    // The size of 8 leaves out the terminators at index 8, so the arrays stay valid strings
    // whatever is copied.
    make(8, cpu, device, KEPO_BUFFER_F_SIM | KEPO_BUFFER_F_PTR);
    // Brings both sides level over the full size, so that what is pending later stems from the
    // write or the replacement alone.
    EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 2), 0);
    EXPECT_EQ(replaced ? KEPO_Buffer_ReplacePtrs(buffer_, other, device) : KEPO_Buffer_Write(buffer_), 0);
    // Fills all eight bytes although two are active. The next Read_HW copies two, giving 11000000,
    // and the other six must follow once the range is 8.
    if (!replaced) strcpy(cpu, other);
    EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    EXPECT_STREQ(device, "11000000");
    EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 8), 0);
    EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    EXPECT_STREQ(device, "11111111");
  }
}

// As a node does with a batch that is not full.
TEST_F(Buffer, ANarrowRangeIsFlushedOnceAFrame) {
  make(4096, nullptr, nullptr, 0);
  EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 100), 0);
  for (uint32_t frame = 1; frame <= 3; ++frame) {
    EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
    for (int reader = 0; reader < 2; ++reader) {
      // Setting the range it already has must not make the data stale again: six device reads in
      // three frames cost three flushes.
      EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer_, 0, 100), 0);
      EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    }
    EXPECT_EQ(flushes(), frame);
  }
}

TEST_F(Buffer, MemoryThatOnlyDevicesSeeNeedsNoFlush) {
  // The address is passed on as a number and is not dereferenced here. With no CPU address, the
  // CPU read at the end has to fail.
  make(64, nullptr, reinterpret_cast<void *>(0x4000), KEPO_BUFFER_F_READ_KEEP);
  EXPECT_EQ(KEPO_Buffer_Write_HW(buffer_), 0);
  EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
  EXPECT_EQ(KEPO_Buffer_Read(buffer_), -1);
}

TEST_F(Buffer, SimulatedPointerIsTheSideUsedLast) {
  uint8_t memory[16] = {7};
  make(sizeof memory, nullptr, memory, KEPO_BUFFER_F_SIM);
  // Nothing has been announced yet, so the side whose address was given is returned.
  EXPECT_EQ(KEPO_Buffer_ReadPtr(buffer_), memory);
  EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
  auto *const cpu = static_cast<uint8_t *>(KEPO_Buffer_ReadPtr(buffer_));
  ASSERT_NE(cpu, memory);
  // The announcement of a write has carried the device's content over to the newly provided CPU
  // side.
  EXPECT_EQ(cpu[0], 7);
  cpu[0] = 8;
  EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
  EXPECT_EQ(memory[0], 8);
  // This call also announces a write for the device side. Without that, the Read below would find
  // the CPU side current and leave 8 in it instead of fetching 9.
  EXPECT_EQ(KEPO_Buffer_WritePtr(buffer_), memory);
  memory[0] = 9;
  EXPECT_EQ(KEPO_Buffer_Read(buffer_), 0);
  EXPECT_EQ(cpu[0], 9);
}

// With both addresses and no flag naming the newer side, neither is copied and each keeps its own
// text. With one address, or with a flag that names a side, that side's text reaches the other.
TEST_F(Buffer, NewestSideFollowsFromTheFlagAndTheAddresses) {
  const uint32_t sim = KEPO_BUFFER_F_SIM, keep = KEPO_BUFFER_F_READ_KEEP;
  const struct {
    uint32_t flag;
    bool ptr, ptr_hw;
    const char *seenByCpu, *seenByDevice;
  } rows[] = {
      {sim | KEPO_BUFFER_F_PTR, true, true, "cpu", "cpu"},
      {sim | KEPO_BUFFER_F_PTR_HW, true, true, "hw!", "hw!"},
      {sim, true, true, "cpu", "hw!"},
      {sim, true, false, "cpu", "cpu"},
      {sim, false, true, "hw!", "hw!"},
      {sim | keep, true, false, "cpu", "cpu"},
      {sim | keep, false, true, "hw!", "hw!"},
      {sim | keep | KEPO_BUFFER_F_PTR_HW, true, true, "hw!", "hw!"},
      {sim | keep | KEPO_BUFFER_F_PTR, true, true, "cpu", "cpu"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(row.flag);
    char cpu[] = "cpu", hw[] = "hw!";
    // Four bytes include the terminator, so a copied side is a complete string.
    make(4, row.ptr ? cpu : nullptr, row.ptr_hw ? hw : nullptr, row.flag);
    EXPECT_EQ(KEPO_Buffer_Read_HW(buffer_), 0);
    EXPECT_STREQ(static_cast<char *>(KEPO_Buffer_Ptr_HW(buffer_)), row.seenByDevice);
    EXPECT_EQ(KEPO_Buffer_Read(buffer_), 0);
    EXPECT_STREQ(static_cast<char *>(KEPO_Buffer_Ptr(buffer_)), row.seenByCpu);
  }
}

// A buffer changes its memory only for memory of the same kind, and a refusal leaves it as it was.
TEST_F(Buffer, TakesOtherMemoryOfTheSameKindOnly) {
  uint8_t a[64], b[64];
  enum Result { kRefused, kTaken };
  const struct {
    const char *buffer;  // addresses it was made with: c for the CPU's, d for the device's
    uint32_t flag;
    Result none, cpu, device, both;
  } rows[] = {
      {"", 0, kTaken, kRefused, kRefused, kRefused},
      {"c", 0, kRefused, kTaken, kRefused, kRefused},
      {"cd", 0, kRefused, kRefused, kRefused, kTaken},
      {"", KEPO_BUFFER_F_SIM, kTaken, kRefused, kRefused, kRefused},
      {"c", KEPO_BUFFER_F_SIM, kRefused, kTaken, kRefused, kRefused},
      {"d", KEPO_BUFFER_F_SIM, kRefused, kRefused, kTaken, kRefused},
      {"cd", KEPO_BUFFER_F_SIM, kRefused, kRefused, kRefused, kTaken},
  };
  for (const auto &row : rows) {
    const std::string given = row.buffer;
    SCOPED_TRACE(given + (row.flag ? " simulated" : ""));
    // The npos of a missing letter is not below 2, so that address becomes null. The first half of
    // the array serves the CPU and the second half the device.
    make(32, given.find('c') < 2 ? a : nullptr, given.find('d') < 2 ? a + 32 : nullptr, row.flag);
    // The order must match the bits of i below: bit 0 gives a CPU address and bit 1 a device
    // address, so 3 is both.
    const Result results[] = {row.none, row.cpu, row.device, row.both};
    for (int i = 0; i < 4; ++i) {
      SCOPED_TRACE(i);
      const uint64_t before = KEPO_Buffer_Size(buffer_);
      // Switches between 32 and 48, so the requested size differs from the current one and a
      // refusal can be told from a success. For "c", i = 1 is taken and gives 48; i = 2 then asks
      // for 32 and must leave 48.
      const uint64_t size = before ^ 16;
      const int status = KEPO_Buffer_ReCreate(buffer_, size, i & 1 ? b : nullptr, i & 2 ? b + 32 : nullptr);
      EXPECT_EQ(status, results[i] == kTaken ? 0 : -1);
      EXPECT_EQ(KEPO_Buffer_Size(buffer_), status == 0 ? size : before);
    }
  }
}

TEST_F(Buffer, OwnMemoryStaysForTheSameSize) {
  for (const uint32_t flag : {0u, uint32_t{KEPO_BUFFER_F_SIM}}) {
    make(100, nullptr, nullptr, flag);
    EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
    void *const before = KEPO_Buffer_Ptr(buffer_);
    // The flag is 0 even in the round with a simulated buffer, and the memory must stay in both
    // rounds.
    EXPECT_EQ(KEPO_Buffer_SmartCreate(&buffer_, 100, nullptr, nullptr, 0), 0);
    EXPECT_EQ(KEPO_Buffer_Ptr(buffer_), before);
    EXPECT_EQ(KEPO_Buffer_SmartCreate(&buffer_, 9000, nullptr, nullptr, 0), 0);
    // The larger size drops the old memory, and new memory comes with the call to Ptr below.
    // Filling 9000 bytes would overrun a block still meant for 100.
    EXPECT_FALSE(KEPO_Buffer_Has_Ptr(buffer_));
    memset(KEPO_Buffer_Ptr(buffer_), 0, 9000);
  }
}

TEST_F(Buffer, BothFamiliesOfNamesReachTheSameObjects) {
  // Created under one family of names, used under both and destroyed by the fixture under the
  // other.
  ASSERT_EQ(ZQYRA_ALG_SyncBuffer_Create(&buffer_, 100, nullptr, nullptr, 0), 0);
  EXPECT_TRUE(KEPO_Buffer_Is_Valid(buffer_));
  EXPECT_EQ(KEPO_Buffer_Write(buffer_), 0);
  EXPECT_EQ(ZQYRA_ALG_SyncBuffer_Ptr(buffer_), KEPO_Buffer_Ptr(buffer_));
}

}  // namespace
