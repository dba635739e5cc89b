/*
 * Tests a real handle through its public entry points: creation, the capability report, binding by
 * name, ownership of memory, call statistics and argument checks. After that, single units are
 * tested without a handle. HandleTest keeps the creation parameters as fields, which a test
 * changes before create(); destroy() clears the handle, so a test can make several in turn.
 * Messages are read from the captured log or from standard output, depending on where the code
 * under test writes them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/entries/entry.h"
#include "sdk/core/env.h"
#include "sdk/core/memory/utils_mem.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"

namespace {

kepo_grv_platform_config_t chip() {
  kepo_grv_platform_config_t config{};
  config.platform_type = PLATFORM_TYPE;
  return config;
}

struct HandleTest : testing::Test {
  DataTypes dataTypes;
  AlgLogCapture log;

  // A handle, and what it takes to make one.
  kepo_grv_platform_config_t config = chip();
  // Points at the config field, so a change made there counts at the next create().
  zqyra_alg_utils_create_param_tag param{&config, "a name", nullptr, 0, 0, {}};
  void *handle = nullptr;

  void create() { ASSERT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), 0); }
  void destroy() {
    if (!handle) return;
    // The field is cleared before the call, so a second destroy(), such as the one in the
    // destructor, does nothing.
    EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(std::exchange(handle, nullptr)), 0);
  }
  ~HandleTest() override { destroy(); }

  // The rows of the capability report, the header first.
  std::vector<std::string> report() {
    testing::internal::CaptureStdout();
    EXPECT_EQ(ZQYRA_ALG_Utils_GetOptInfo(handle, nullptr), 0);
    const std::string text = testing::internal::GetCapturedStdout();
    std::vector<std::string> rows;
    // Cuts the text at each newline, so "a\nb\n" gives "a" and "b"; text after the last newline
    // would be dropped.
    for (size_t begin = 0, end; (end = text.find('\n', begin)) != std::string::npos; begin = end + 1) {
      rows.push_back(text.substr(begin, end - begin));
    }
    return rows;
  }
};

TEST_F(HandleTest, HasTheUnitsThatThePlatformEnables) {
  // The switches count only when device_switch_set is 1: with 0 or 2, platform 92 has the same
  // units whatever they say. Platform 0 has only C even with every switch on. In the fourth row a
  // unit of type 23 is asked for but cannot be made; the handle is still created, and the log
  // tells of it.
  const struct {
    int32_t platform_type;
    uint32_t device_switch_set;
    uint32_t device_switch[5];
    const char *header;
    bool asksForTheMissingOne;
  } rows[] = {
      {0, 1, {1, 1, 1, 1, 1}, "Function,C,", false},
      {92, 0, {0, 0, 1, 1, 0}, "Function,NVT_NUE2,ARM,C,", false},
      {92, 2, {0, 0, 1, 1, 0}, "Function,NVT_NUE2,ARM,C,", false},
      {1, 1, {0, 1, 1, 1, 0}, "Function,NVT_NUE2,NVT_IVE,C,", true},
      {92, 1, {8, 0, 0, 0, 1}, "Function,ARM,C,", false},
  };
  for (const auto &row : rows) {
    config.platform_type = row.platform_type;
    config.device_switch_set = row.device_switch_set;
    std::copy(std::begin(row.device_switch), std::end(row.device_switch), config.device_switch);
    create();
    EXPECT_EQ(report()[0], row.header);
    // Taking the log in each row also empties it, so the message of one row cannot satisfy the
    // next.
    EXPECT_EQ(log.take().find("not support accunit:23\n") != std::string::npos, row.asksForTheMissingOne);
    destroy();
  }
}

TEST_F(HandleTest, ReportTellsWhichUnitHasAKernelOfItsOwn) {
  create();
  const std::string yes = "\"Implemented\",";
  const std::string no = "\xA1\xC1,";
  const std::vector<std::string> rows = report();
  // One header and 83 operations.
  ASSERT_EQ(rows.size(), 84u);
  // The header is left out of the ordering. The comparison goes by bytes, where capitals come
  // before small letters, so the two names in small letters end up last.
  EXPECT_TRUE(std::is_sorted(rows.begin() + 1, rows.end()));
  EXPECT_EQ(rows[82], "calc_hist," + no + yes + yes);
  EXPECT_EQ(rows[83], "img_thresh_base," + no + yes + yes);
  // The cells follow the units of the header: NVT_NUE2, ARM, C. DilateErode, for example, has
  // kernels in ARM and C but none in NVT_NUE2.
  for (const std::string &row : {"CnnPreProcess," + yes + yes + yes, "FFT2D," + no + no + yes,
                                 "DilateErode," + no + yes + yes, "MatrixCopy," + no + no + yes}) {
    EXPECT_NE(std::find(rows.begin(), rows.end(), row), rows.end()) << row;
  }
  const auto named = [&](const std::string &name) {
    // The comma makes the whole name match, not just its beginning, and rfind from position 0
    // looks only at the start of the row.
    return std::any_of(rows.begin(), rows.end(), [&](const std::string &row) { return row.rfind(name + ",", 0) == 0; });
  };
  EXPECT_FALSE(named("WarpPerspectiveImage")) << "not listed, though the unit ARM has it";
}

TEST_F(HandleTest, ReportGoesToAFile) {
  create();
  const std::string path = testing::TempDir() + "capabilities.csv";
  EXPECT_EQ(ZQYRA_ALG_Utils_GetOptInfo(handle, path.c_str()), 0);
  // The file is closed even if the assertion below leaves the test early; fclose is not called on
  // null.
  const std::unique_ptr<FILE, int (*)(FILE *)> file(fopen(path.c_str(), "rb"), fclose);
  ASSERT_TRUE(file);
  // Nine bytes are read into ten zeroed ones, so the text is always terminated.
  char begin[10] = {};
  EXPECT_EQ(fread(begin, 1, 9, file.get()), 9u);
  EXPECT_STREQ(begin, "Function,");
  remove(path.c_str());

  testing::internal::CaptureStdout();
  // A file that cannot be opened is reported on standard output, not in the log.
  EXPECT_EQ(ZQYRA_ALG_Utils_GetOptInfo(handle, "/no such folder/x"), -1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "Error: open /no such folder/x\n");
}

TEST_F(HandleTest, OperationsAreBoundToUnitsByName) {
  // Binding has its own names: Hist is accepted, while calc_hist is not, although the report lists
  // it. An unknown unit name such as GPU is answered with the units to choose from; DSP is a known
  // name, but this handle has no such unit.
  const struct {
    const char *operation;
    const char *unit;
    int result;
    const char *message;
  } rows[] = {
      {"Blur", "C", 0, ""},
      {"Hist", "ARM", 0, ""},
      {"calc_hist", "ARM", -1, "Failed to find operator calc_hist\n"},
      {"Inference", "C", 0, ""},
      {"Inference", "ARM", -1, "Operator Inference is not optimized for accunit ARM\n"},
      {"Blur", "NVT_NUE2", -1, "Operator Blur is not optimized for accunit NVT_NUE2\n"},
      {"FFT", "GPU", -1, "Now Supported accunits: NVT_NUE2/ARM/C.\n"},
      {"FFT", "DSP", -1, "Failed to find accunit EXT_DSP in handle a name\n"},
  };
  create();
  for (const auto &row : rows) {
    EXPECT_EQ(ZQYRA_ALG_Utils_SetAccUnit(handle, row.operation, row.unit), row.result) << row.operation << row.unit;
    const std::string text = log.take();
    EXPECT_NE(text.find(row.message), std::string::npos) << text;
  }

  auto &utils = *static_cast<AlgUtilsPlatform *>(handle);
  // The first row bound Blur to C, and the later refusal for NVT_NUE2 left that binding in place.
  EXPECT_EQ(utils.get_accunit(operation::Blur::id)->unitName, "C");
  EXPECT_EQ(utils.get_accunit(operation::MedianBlur::id)->unitName, "ARM") << "the first that is fit";
  EXPECT_EQ(utils.get_accunit(operation::FFT2D::id)->unitName, "C") << "none is fit";
  EXPECT_EQ(utils.get_accunit(operation::YoloPostProcess::id)->unitName, "C");
  // ARM is not picked for this operation by itself but accepts it when bound.
  EXPECT_EQ(utils.bind_accunit_type(operation::YoloPostProcess::id, ACC_UNIT_ARM), 0);
  EXPECT_EQ(utils.get_accunit(operation::YoloPostProcess::id)->unitName, "ARM");

  testing::internal::CaptureStdout();
  // The handle has no unit of this type, and this message goes to standard output.
  EXPECT_EQ(utils.bind_accunit_type(operation::FFT2D::id, 23), -1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "platform not support accunit_type:23\n");
}

bool hasMemHandle(const std::string &name) {
  uint32_t count = 0;
  // The first call, without a buffer, only asks for the number of entries; the second fills a
  // vector of that size.
  ZQYRA_SDK_Utils_Mem_GetDebugStats(nullptr, &count);
  std::vector<zqyra_utils_mem_stat_s> entries(count);
  ZQYRA_SDK_Utils_Mem_GetDebugStats(entries.data(), &count);
  return std::any_of(entries.begin(), entries.end(), [&](const auto &entry) { return name == entry.nameCopy; });
}

TEST_F(HandleTest, OwnsAMemoryHandleUnlessOneIsGiven) {
  create();
  // The name comes from that of the handle, with the space turned into an underscore: "a name"
  // gives "a_name".
  EXPECT_TRUE(hasMemHandle("AlgUtilsHndl_a_name"));

  zqyra_alg_utils_create_param_tag other = param;
  other.name = "other";
  // The second handle borrows the memory handle of the first, so it must be destroyed before the
  // first one is.
  other.mem_handle = static_cast<AlgUtilsPlatform *>(handle)->memHandle();
  void *second = nullptr;
  EXPECT_EQ(ZQYRA_ALG_Utils_Create(&second, &other), 0);
  EXPECT_FALSE(hasMemHandle("AlgUtilsHndl_other"));
  EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(second), 0);
  // Destroying the borrower leaves the borrowed memory handle alive; it goes with its owner below.
  EXPECT_TRUE(hasMemHandle("AlgUtilsHndl_a_name"));
  destroy();
  EXPECT_FALSE(hasMemHandle("AlgUtilsHndl_a_name"));
}

TEST_F(HandleTest, StatisticsAreSwitchedOnByTheEnvironment) {
  // The run_stat parameter is 0, so the environment alone turns statistics on, and the blank in
  // front and the word behind do not prevent it. It is set before create() because the handle made
  // next is the one to be affected.
  yra::env::set("ZQYRA_ALG_UTILS_RUN_STAT", " 2 calls");
  create();
  // No call was made yet, so the count is 0. With neither an operation nor a unit named, the
  // request is refused with -2.
  EXPECT_EQ(ZQYRA_ALG_Utils_GetAccUnitRunStat(handle, nullptr, "C"), 0);
  EXPECT_EQ(ZQYRA_ALG_Utils_GetAccUnitRunStat(handle, nullptr, nullptr), -2);
  destroy();
  // The statistics are written to the log when the handle is destroyed.
  EXPECT_NE(log.take().find("AlgUtils call statistics for handle a name\n"), std::string::npos);
  yra::env::unset("ZQYRA_ALG_UTILS_RUN_STAT");
  create();
  // Without statistics the answer is -1, which tells it apart from a count of 0.
  EXPECT_EQ(ZQYRA_ALG_Utils_GetAccUnitRunStat(handle, nullptr, "C"), -1);
}

TEST_F(HandleTest, IsNotMadeWithoutMemory) {
  // Starts as something other than null, to show that a failed creation writes null. That also
  // leaves the destructor nothing to destroy.
  handle = &config;
  const NoMemory noMemory;
  param.name = "a name too long to stand within a string";
  EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), -1);
  EXPECT_EQ(handle, nullptr);
}

// Run under the thread sanitiser: handles share nothing that changes.
TEST_F(HandleTest, EightThreadsBeginWithTheSameOperationAtOnce) {
  param.run_stat = 1000;
  param.time_avgnum = 1;
  std::atomic<int> ready{0};
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    // Each thread makes its own handle. The captured parameters are only read, and the locals
    // captured by reference live until the joins below.
    threads.emplace_back([&] {
      void *own = nullptr;
      EXPECT_EQ(ZQYRA_ALG_Utils_Create(&own, &param), 0);
      // Every thread waits here until all eight have a handle, so that their first calls, which
      // bind the operation, fall together.
      ++ready;
      while (ready < 8) std::this_thread::yield();
      uint32_t crc = 0;
      // One byte for each call, with crc carried from one to the next, must give the same as
      // "123456789" in one piece, for which 0xCBF43926 is the well-known CRC-32 check value.
      for (char digit = '1'; digit <= '9'; ++digit) EXPECT_EQ(ZQYRA_ALG_Utils_CRC32(own, &digit, 1, &crc), 0);
      EXPECT_EQ(crc, 0xCBF43926);
      // Nine digits were nine calls. With no unit named, the count is not limited to one of them.
      EXPECT_EQ(algutils::platformOf(own)->get_accunit_run_stat("Crc32", nullptr), 9);
      std::string text;
      EXPECT_EQ(algutils::platformOf(own)->get_opt_info(text), 0);
      EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(own), 0);
    });
  }
  for (std::thread &thread : threads) thread.join();
}

TEST_F(HandleTest, EntryPointsNameTheConditionThatFailed) {
  // Only an address to compare with; nothing may use it as a handle.
  void *const untouched = &config;
  handle = untouched;
  const auto refused = [&](int status, const char *condition) {
    EXPECT_EQ(status, -2) << condition;
    EXPECT_EQ(log.failedCheck(), condition);
  };
  refused(ZQYRA_ALG_Utils_Create(nullptr, &param), "handle != NULL");
  refused(ZQYRA_ALG_Utils_Create(&handle, nullptr), "param != NULL");
  param.reserved[7] = 1;
  refused(ZQYRA_ALG_Utils_Create(&handle, &param), "param->reserved[i] == 0");
  param.platform_config = nullptr;
  // The reserved field set above is still 1, yet the platform configuration is named, so that one
  // is checked first.
  refused(ZQYRA_ALG_Utils_Create(&handle, &param), "param->platform_config != NULL");
  // Refused arguments leave the output as it was, unlike the failure for want of memory, which
  // sets it to null.
  EXPECT_EQ(handle, untouched);
  refused(ZQYRA_ALG_Utils_Destroy(nullptr), "handle != NULL");
  refused(ZQYRA_ALG_Utils_SetStream(handle, nullptr), "stream != NULL");
  refused(ZQYRA_ALG_Utils_SetAccUnit(nullptr, "Blur", "C"), "algutils_handle != NULL");
  handle = nullptr;
}

TEST_F(HandleTest, MatrixIsActiveInPart) {
  kepo_matrix_t matrices[2] = {};
  for (auto &matrix : matrices) ASSERT_EQ(KEPO_Matrix_Create(&matrix, 4, 3, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  // A new matrix is active as a whole, which does not count as a part.
  EXPECT_FALSE(Matrix_Has_Active(matrices, 2));
  KEPO_Matrix_SetActiveRange(matrices[1], 0, 0, 3);
  EXPECT_TRUE(Matrix_Has_Active(matrices, 2));
  // The changed matrix is the second, so a count of 1 does not reach it.
  EXPECT_FALSE(Matrix_Has_Active(matrices, 1));
  KEPO_Matrix_SetActiveRange(matrices[1], 0, 1, 3);
  EXPECT_TRUE(Matrix_Has_Active(matrices, 2));
  for (const auto matrix : matrices) KEPO_Matrix_Destroy(matrix);
}

// Makes units directly from a context, with no platform to choose between them; the context has to
// outlive them.
struct UnitTest : testing::Test {
  DataTypes dataTypes;
  AlgUtilsUnitContext context;
};

TEST_F(UnitTest, IsFitForWhatItsClassHasKernelsFor) {
  const struct {
    uint32_t type;
    // The number of operations marked as supported. The portable unit marks none, so dispatch
    // cannot find it by these flags and takes it as the last resort.
    int fit;
  } rows[] = {{ACC_UNIT_C, 0}, {ACC_UNIT_ARM, 45}, {ACC_UNIT_NVT_NUE2, 1}, {ACC_UNIT_NVT_IVE, 3}};
  for (const auto &row : rows) {
    AlgUtilsACCUnit *const unit = AlgUtilsACCUnit::create(row.type, &context);
    ASSERT_NE(unit, nullptr);
    EXPECT_EQ(std::count(std::begin(unit->supportedOps), std::end(unit->supportedOps), 1), row.fit) << unit->unitName;
    AlgUtilsACCUnit::destroy(unit);
  }
  AlgLogCapture log;
  EXPECT_EQ(AlgUtilsACCUnit::create(2, &context), nullptr);
}

TEST_F(UnitTest, ScratchGrowsByPagesAndNeverShrinks) {
  AlgUtilsACCUnit unit(&context);
  AlgLogCapture log;
  // Zero bytes are refused while there is no buffer yet; once there is one, as in the last row
  // below, zero is allowed and just empties the active range.
  EXPECT_EQ(unit.update_kepo_buffer(0), -2);
  EXPECT_NE(log.take().find("Buffer_Create failed.\n"), std::string::npos);

  const struct {
    // The rows build on each other, since one unit serves them all. 4097 bytes need two pages,
    // 8192; the request for 100 then keeps that size but narrows the active range to one page.
    uint64_t wanted, size, active;
  } rows[] = {{1, 4096, 4096}, {4096, 4096, 4096}, {4097, 8192, 8192}, {100, 8192, 4096}, {0, 8192, 0}};
  for (const auto &row : rows) {
    ASSERT_EQ(unit.update_kepo_buffer(row.wanted), 0);
    // Neither value starts at 0, so a result of 0 was really written by the call.
    uint64_t start = 1, length = 1;
    KEPO_Buffer_GetActiveRange(unit.scratch_buffer, &start, &length);
    EXPECT_EQ(KEPO_Buffer_Size(unit.scratch_buffer), row.size) << row.wanted;
    EXPECT_EQ(start, 0u);
    EXPECT_EQ(length, row.active) << row.wanted;
  }

  uint8_t *const bytes = unit.update_vector_buffer(10);
  // A request for 10 bytes gives a whole page, so 4096 bytes may be written.
  std::fill_n(bytes, 4096, 0xFF);
  EXPECT_EQ(unit.update_vector_buffer(4096), bytes);
  const uint8_t *const more = unit.update_vector_buffer(5000);
  // Growing to two pages gives zeroed memory: none of the 0xFF bytes written before are carried
  // over.
  EXPECT_EQ(std::count(more, more + 8192, 0), 8192);
}

TEST_F(UnitTest, ScratchForElementsIsMemoryOrNull) {
  AlgUtilsACCUnit unit(&context);
  AlgLogCapture log;
  // Even zero elements give a pointer, so null means failure and nothing else.
  EXPECT_NE(unit.scratch<float>(0), nullptr);
  float *const values = unit.scratch<float>(1000);
  ASSERT_NE(values, nullptr);
  std::fill_n(values, 1000, 1.f);
  // At four bytes each, this would take nearly 2^65 bytes, more than a 64-bit size can hold.
  EXPECT_EQ(unit.scratch<float>(UINT64_MAX / 2), nullptr) << "too many to count in bytes";
  // Here the count in bytes still fits, but rounding it up to whole pages would not.
  EXPECT_EQ(unit.scratch<uint8_t>(UINT64_MAX), nullptr);
  EXPECT_NE(unit.scratch<float>(1000), nullptr) << "a request that was too large leaves nothing behind";
}

TEST_F(UnitTest, WhatNoUnitCarriesOutFails) {
  // The base class itself, without a derived unit's kernels. Its defaults return -1 and write to
  // standard output, each operation with its own text.
  AlgUtilsACCUnit unit(&context);
  testing::internal::CaptureStdout();
  EXPECT_EQ(unit.FFT2D(nullptr, 0, nullptr, nullptr), -1);
  EXPECT_EQ(unit.kcf_create(nullptr, nullptr), -1);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "now not support!!!\nnot support C accunit\n");
}

}  // namespace
