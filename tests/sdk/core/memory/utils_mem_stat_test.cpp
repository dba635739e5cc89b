/*
 * Checks what the memory service reports about itself: the usage table, the entries per handle,
 * the backtrace of allocations and the leak message at its stop. The debug helper sends a request
 * in which 0 prints the table and 1 switches the backtrace on or off; the results are then looked
 * up in the captured log or in a file. The last test does without the fixture, since it starts and
 * stops the service itself.
 */
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "sdk/core/core.h"
#include "tests/sdk/core/memory/mem_fixture.h"

namespace {

class UtilsMemStat : public MemService {
 protected:
  int debug(zqyra_utils_mem_hndl_s *hndl, uint32_t what, const char *path = nullptr) {
    zqyra_sdk_debug_prm_s request{};
    request.cmd = ZQYRA_SDK_DEBUG_PRINT;
    request.args = &what;
    request.argCount = 1;
    request.path = path;
    return ZQYRA_SDK_Utils_Mem_Debug(hndl, &request);
  }
  // Whether the table has this row, whatever the width of its columns.
  bool hasRow(const std::string &row) const {
    // Strips the spaces from the log, so the row passed in must be written without them too.
    std::string text = log_.all();
    text.erase(std::remove(text.begin(), text.end(), ' '), text.end());
    return text.find(row) != std::string::npos;
  }
};

// A null handle prints the other handles and a TOTAL as well, a given one just its own rows. A
// handle of type ANY has a row per type: the 1000 bytes appear under hw_host while its cpu row
// stays at zero.
TEST_F(UtilsMemStat, TableShowsEachItemAndTheTotals) {
  zqyra_utils_mem_hndl_s *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_ANY, "frames");
  zqyra_utils_mem_blk_s blk{};
  blk.size = 1000;
  blk.memType = ZQYRA_SDK_MEMORY_TYPE_HW_HOST;
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Alloc(hndl, &blk), 0);

  log_.clear();
  EXPECT_EQ(debug(nullptr, 0), 0);
  EXPECT_TRUE(hasRow("|Default|cpu|1|")) << log_.all();
  EXPECT_TRUE(hasRow("|frames|cpu|1|0|0|0|0|0|")) << log_.all();
  EXPECT_TRUE(hasRow("|frames|hw_host|1|1000|0|1000|1|0|")) << log_.all();
  EXPECT_TRUE(hasRow("|TOTAL|hw_host|1|1000|0|1000|1|0|")) << log_.all();

  log_.clear();
  EXPECT_EQ(debug(hndl, 0), 0);
  EXPECT_EQ(log_.count("Utils Debug Start:mem"), 2);  // one for each type of memory
  EXPECT_FALSE(hasRow("|Default|"));
  EXPECT_EQ(debug(hndl, 2), -1);

  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeExt(hndl, blk.virt, blk.phys, blk.memType), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
}

TEST_F(UtilsMemStat, EntriesEndWithTheHeapAndCarryTheirNames) {
  zqyra_utils_mem_hndl_s *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_HOST_CPU, std::string(127, 'n').c_str());
  uint32_t count = 0;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetDebugStats(nullptr, &count), 0);
  EXPECT_EQ(count, 2u);

  zqyra_utils_mem_stat_s entries[3];
  // The count is read as the room in entries and overwritten with the number filled in, so it must
  // be set before each call. The name of 127 letters arrives cut to 87.
  count = 3;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetDebugStats(entries, &count), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(entries[0].name, std::string(87, 'n'));  // outlives the handle
  EXPECT_STREQ(entries[1].name, "Default");

  count = 0;
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_GetDebugStats(entries, &count), 0);
  EXPECT_EQ(count, 0u);
}

TEST_F(UtilsMemStat, BacktraceGoesToItsFileUntilSwitchedOff) {
  ZQYRA_SDK_Utils_LogRestoreWriter();
  const std::string path = testing::TempDir() + "backtrace" + std::to_string(getpid());
  zqyra_utils_mem_hndl_s *const hndl = make(ZQYRA_SDK_MEMORY_TYPE_HOST_CPU);
  EXPECT_EQ(debug(hndl, 1, path.c_str()), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, ZQYRA_SDK_Utils_Mem_AllocCpu(hndl, 77)), 0);
  // The same request again switches the backtrace off, so 77 is found in the file and 78 is not.
  EXPECT_EQ(debug(hndl, 1, path.c_str()), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_FreeCpu(hndl, ZQYRA_SDK_Utils_Mem_AllocCpu(hndl, 78)), 0);
  EXPECT_EQ(ZQYRA_SDK_Utils_Mem_Delete(hndl), 0);

  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  unlink(path.c_str());
  EXPECT_NE(text.str().find("Alloc 77 Bytes, addr_virt 0x"), std::string::npos) << text.str();
  EXPECT_NE(text.str().find("Free addr_virt 0x"), std::string::npos);
  EXPECT_EQ(text.str().find("Alloc 78 Bytes"), std::string::npos);
}

TEST_F(UtilsMemStat, AnApplicationsWriterGetsTheBacktraceToo) {
  EXPECT_EQ(debug(nullptr, 1, "/dev/null"), 0);
  ZQYRA_SDK_MemFree(ZQYRA_SDK_MemAlloc(79));
  EXPECT_EQ(debug(nullptr, 1, "/dev/null"), 0);
  EXPECT_TRUE(log_.has("Alloc 79 Bytes"));
}

// Allocates and creates a handle from inside a log call. It would hang if the service logged while
// holding a lock that these calls need, or recurse without end if its own allocations were traced
// again. The handle is deleted only if its creation returned 0.
int writeWithTheLibrarysMemory(uint32_t, uint32_t, const char *, va_list) {
  ZQYRA_SDK_MemFree(ZQYRA_SDK_MemAlloc(10));
  zqyra_utils_mem_hndl_s *hndl = nullptr;
  const zqyra_utils_mem_prm_s prm{1, "writer", ZQYRA_SDK_MEMORY_TYPE_HOST_CPU, 0, 0, 0, {}};
  return ZQYRA_SDK_Utils_Mem_Create(&hndl, &prm) || ZQYRA_SDK_Utils_Mem_Delete(hndl);
}

TEST_F(UtilsMemStat, LogWriterMayUseTheService) {
  const zqyra_utils_log_write_fn writer = writeWithTheLibrarysMemory;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  EXPECT_EQ(debug(nullptr, 0, "/dev/null"), 0);
  EXPECT_EQ(debug(nullptr, 1, "/dev/null"), 0);
  ZQYRA_SDK_MemFree(ZQYRA_SDK_MemAlloc(10));
  EXPECT_EQ(debug(nullptr, 1, "/dev/null"), 0);
  ZQYRA_SDK_Utils_LogRestoreWriter();
}

// The megabyte is allocated before the first record and the 5000 bytes between the two, so only
// the latter count as the application's. Including the megabyte, or subtracting it when it is
// freed, would throw the number far outside 5000 to 5099. The margin leaves room for the heap's
// own overhead.
TEST(UtilsMemStop, NamesWhatTheApplicationHasNotFreed) {
  LogCapture log;
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_Init(), 0);
  void *const core = ZQYRA_SDK_MemAlloc(1 << 20);
  ZQYRA_SDK_Utils_Mem_RecordCoreUsage();
  void *const application = ZQYRA_SDK_MemAlloc(5000);
  ZQYRA_SDK_Utils_Mem_RecordAppUsage();
  ZQYRA_SDK_MemFree(core);
  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_DeInit(), 0);
  const std::string text = log.all();
  const size_t found = text.find("APP  Maybe memleak[");
  ASSERT_NE(found, std::string::npos) << text;
  const int bytes = atoi(text.c_str() + text.find('[', found) + 1);
  EXPECT_GE(bytes, 5000);
  EXPECT_LT(bytes, 5100);
  ZQYRA_SDK_MemFree(application);
}

}  // namespace
