/*
 * Checks how matrices derive steps, buffer size and active range from a shape, how views share a
 * parent's memory, and how data moves between the CPU and device sides. Apart from the index test
 * at the end, the tests work on a fixture that owns one matrix and one view and destroys them
 * afterwards. Creating functions write into these handles, and later calls on the same handle
 * reuse or move what it holds. Refusals show as a negative status, in several tests together with
 * the failed condition taken from the captured log.
 */
#include "algutils/include/kepo_matrix.h"

#include <gtest/gtest.h>

#include <vector>

#include "algutils/include/alg_sync.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/src/algutils/SyncMatrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"

namespace {

using Ints = std::vector<int>;

class Matrix : public testing::Test {
 protected:
  // The view goes first because it refers to the matrix it was cut from. Handles still null are
  // skipped, so a test that stops at an ASSERT before creating anything adds no second failure
  // here.
  ~Matrix() override {
    for (kepo_matrix_t matrix : {view_, matrix_}) EXPECT_EQ(matrix ? KEPO_Matrix_Destroy(matrix) : 0, 0);
  }

  // The steps pointer covers as many entries as there are dimensions, so the copy ends there.
  Ints steps() const {
    return Ints(KEPO_Matrix_Steps(matrix_), KEPO_Matrix_Steps(matrix_) + KEPO_Matrix_Ndims(matrix_));
  }
  uint64_t bytes() const { return KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(matrix_)); }
  // Start and length are in bytes from the beginning of the matrix's own buffer, which for a view
  // is not that of its parent.
  static std::pair<uint64_t, uint64_t> active(kepo_matrix_t matrix) {
    uint64_t start = 0, length = 0;
    KEPO_Buffer_GetActiveRange(KEPO_Matrix_GetBuffer(matrix), &start, &length);
    return {start, length};
  }
  using Range = std::pair<uint64_t, uint64_t>;

  // Members outlive the destructor body, so the services and the log are still there while the
  // handles are destroyed.
  const DataTypes services_;
  AlgLogCapture log_;
  kepo_matrix_t matrix_ = nullptr;
  kepo_matrix_t view_ = nullptr;
};

TEST_F(Matrix, StepsAndExtentFollowFromTheShape) {
  ASSERT_EQ(KEPO_Matrix_SmartCreate(&matrix_, 2, 3, 0, KEPO_MATRIX_8UC3, nullptr, nullptr, 0), 0);
  // Three elements of 3 bytes make a row of 9, and two such rows 18 bytes.
  EXPECT_EQ(steps(), (Ints{9, 3}));
  EXPECT_EQ(bytes(), 18u);
  EXPECT_EQ(active(matrix_), Range(0, 18));

  ASSERT_EQ(KEPO_Matrix_SmartCreate(&matrix_, 2, 3, 16, KEPO_MATRIX_8UC3, nullptr, nullptr, 0), 0);
  // With a row step of 16 the buffer counts 2 * 16 bytes, but the last element ends at 16 + 9 =
  // 25.
  EXPECT_EQ(bytes(), 32u);
  EXPECT_EQ(active(matrix_), Range(0, 25)) << "without what follows the last row";

  const int cube[] = {2, 3, 4};
  // Null steps ask for dense packing, computed from the last dimension outwards: 4, then 4 * 4 =
  // 16, then 3 * 16 = 48, and 2 * 48 = 96 bytes in total.
  ASSERT_EQ(KEPO_Matrix_SmartCreate2(&matrix_, 3, cube, nullptr, KEPO_MATRIX_32F, nullptr, nullptr, 0), 0);
  EXPECT_EQ(steps(), (Ints{48, 16, 4}));
  EXPECT_EQ(bytes(), 96u);
  // Rows and the address by two indexes exist for two dimensions only, so a cube answers -1 and
  // null.
  EXPECT_EQ(KEPO_Matrix_Rows(matrix_), -1);
  EXPECT_EQ(KEPO_Matrix_Ptr(matrix_, 0, 0), nullptr);

  // Elements of 4 bytes lie 8 apart, so a row step alone cannot describe this plane and Step
  // answers -1. Element (1, 2) is at 64 + 2 * 8 = 80.
  const int plane[] = {4, 4}, gaps[] = {64, 8};
  ASSERT_EQ(KEPO_Matrix_SmartCreate2(&matrix_, 2, plane, gaps, KEPO_MATRIX_32F, nullptr, nullptr, 0), 0);
  EXPECT_EQ(KEPO_Matrix_Cols(matrix_), 4);
  EXPECT_EQ(KEPO_Matrix_Step(matrix_), -1);
  auto *const first = static_cast<uint8_t *>(KEPO_Matrix_Ptr(matrix_, 0, 0));
  EXPECT_EQ(KEPO_Matrix_Ptr(matrix_, 1, 2), first + 80);
  // Valid rows are 0 to 3, so row 4 is refused and no address past the end is given.
  EXPECT_EQ(KEPO_Matrix_Ptr(matrix_, 4, 0), nullptr);
  // A null index stands for the first element in both plain address functions, while the reading
  // one gives null.
  EXPECT_EQ(KEPO_Matrix_Ptr2(matrix_, nullptr), first);
  EXPECT_EQ(ZQYRA_ALG_SyncMatrix_Ptr(matrix_, nullptr), first);
  EXPECT_EQ(KEPO_Matrix_ReadPtr2(matrix_, nullptr), nullptr);
}

TEST_F(Matrix, SizesBeyond4GiBKeepTheirBytes) {
  // 65536 * 65536 is 2^32, which becomes 0 in 32 bits. Creation succeeds because memory is only
  // requested on first use, here by the write.
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 65536, 65536, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  EXPECT_EQ(bytes(), uint64_t{1} << 32);
  EXPECT_EQ(KEPO_Matrix_Write(matrix_), -1) << "more than the chip can give";
  // The last offset is 65535 * 65536 + 65535, one less than 2^32, and needs a 64-bit result.
  EXPECT_EQ(matrix_->offset(65535, 65535), (int64_t{1} << 32) - 1);
}

TEST_F(Matrix, ActiveRangeSpansFromTheFirstToTheLastActiveElement) {
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 10, 10, 16, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  // Rows 2 to 4 start at 2 * 16 = 32. The range ends with the last of 10 elements in row 4, so it
  // is 2 * 16 + 10 = 42 long.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, 0, 2, 3), 0);
  EXPECT_EQ(active(matrix_), Range(32, 42));
  // Limiting columns to 4 and 5 keeps the row limit. The first element is at 32 + 4 = 36 and the
  // last at 64 + 5 = 69, which makes 34 bytes, including the inactive ones in between.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, 1, 4, 2), 0);
  EXPECT_EQ(active(matrix_), Range(36, 34));
  // The view has the exact rectangle, 3 by 2 from element (2, 4), although the byte range behind
  // it is contiguous.
  const auto view = yra::writeView<uint8_t>(matrix_, yra::Extent::active);
  ASSERT_TRUE(view);
  EXPECT_EQ(view.data(), KEPO_Matrix_Ptr(matrix_, 2, 4));
  EXPECT_EQ(view.rows(), 3);
  EXPECT_EQ(view.cols(), 2);
  // A size of zero is accepted and leaves a range of no bytes.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, 0, 2, 0), 0);
  EXPECT_EQ(active(matrix_), Range(36, 0));
}

TEST_F(Matrix, StepsMayHaveAnyDimensionInnermostButNoneOverlap) {
  // Steps {4, 12, 48} put the first dimension innermost, which the older function refuses since 4
  // < 12 * 4. With {4, 12, 40} the outermost step is below 12 * 4 = 48, so elements would overlap.
  // In the last row 4 * 2^30 is 2^32, which would wrap to 0 in 32 bits and let the overlap
  // through.
  const struct {
    Ints sizes, steps;
    // The condition that each function is expected to log when it refuses, where an empty text
    // means success.
    const char *create, *reCreate, *older;
  } rows[] = {
      {{3, 4, 2}, {32, 8, 4}, "", "", ""},
      {{3, 4, 2}, {4, 12, 48}, "", "", "steps[d] >= steps[d + 1] * sizes[d + 1]"},
      {{3, 4, 2},
       {4, 12, 40},
       "steps[storage_order[d]] >= steps[d1] * sizes[d1]",
       "steps[storage_order[d]] >= steps[d1] * sizes[d1]",
       "steps[d] >= steps[d + 1] * sizes[d + 1]"},
      {{1, 3}, {12, 12}, "", "steps[d] >= steps[d + 1] * sizes[d + 1]", "steps[d] >= steps[d + 1] * sizes[d + 1]"},
      {{2, 2},
       {8, 2},
       "steps[ndims - 1] >= SyncMatrix::element_size(type)",
       "steps[ndims - 1] >= SyncMatrix::element_size(type)",
       "steps[ndims - 1] >= SyncMatrix::element_size(type)"},
      {{2, 2},
       {2, 8},
       "steps[storage_order[ndims - 1]] >= SyncMatrix::element_size(type)",
       "steps[storage_order[ndims - 1]] >= SyncMatrix::element_size(type)",
       "steps[d] >= steps[d + 1] * sizes[d + 1]"},
      {{3, 1 << 30},
       {1 << 30, 4},
       "steps[d] >= steps[d + 1] * sizes[d + 1]",
       "steps[d] >= steps[d + 1] * sizes[d + 1]",
       "steps[d] >= steps[d + 1] * sizes[d + 1]"},
  };
  // One matrix serves for re-creation in all rows, so it has to stay usable after a refused
  // attempt.
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 1, 1, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::PrintToString(row.steps));
    const int ndims = static_cast<int>(row.sizes.size());
    const int *const sizes = row.sizes.data(), *const steps = row.steps.data();
    // The function is a parameter, so the current and the older creator pass through the same
    // checks. A refused creation has to leave the handle null, and a successful one is destroyed
    // at once.
    const auto made = [&](auto create, const char *refusal) {
      kepo_matrix_t matrix = nullptr;
      const int status = create(&matrix, ndims, sizes, steps, KEPO_MATRIX_32F, nullptr, nullptr, 0);
      EXPECT_EQ(log_.failedCheck(), refusal);
      EXPECT_EQ(status, *refusal ? -2 : 0);
      EXPECT_EQ(matrix == nullptr, status != 0);
      if (matrix) KEPO_Matrix_Destroy(matrix);
    };
    made(KEPO_Matrix_Create2, row.create);
    made(ZQYRA_ALG_SyncMatrix_Create2, row.older);
    EXPECT_EQ(KEPO_Matrix_ReCreate2(matrix_, ndims, sizes, steps, KEPO_MATRIX_32F, nullptr, nullptr),
              *row.reCreate ? -2 : 0);
    EXPECT_EQ(log_.failedCheck(), row.reCreate);
  }
}

TEST_F(Matrix, StorageOrderGivesSteps) {
  // An order names dimensions from outermost to innermost. For {2, 1, 0}, dimension 0 gets the
  // element size 4, dimension 1 gets 3 * 4 = 12 and dimension 2 gets 4 * 12 = 48.
  const int sizes[] = {3, 4, 2}, order[] = {2, 1, 0}, twice[] = {0, 0, 1};
  int steps[3] = {};
  EXPECT_EQ(KEPO_Matrix_CalcSteps(steps, sizes, order, KEPO_MATRIX_32F, 3), 0);
  EXPECT_EQ(Ints(steps, steps + 3), (Ints{4, 12, 48}));
  // Dimensions 0, 0 and 1 set only the bits 1 and 2, so the mask is 3 and not the 7 that three
  // distinct dimensions give.
  EXPECT_EQ(KEPO_Matrix_CalcSteps(steps, sizes, twice, KEPO_MATRIX_32F, 3), -2);
  EXPECT_EQ(log_.failedCheck(), "mask == (1 << ndims) - 1");

  // These are the steps from the first call, which the refused one must have left alone.
  ASSERT_EQ(KEPO_Matrix_Create2(&matrix_, 3, sizes, steps, KEPO_MATRIX_32F, nullptr, nullptr, 0), 0);
  const int outer[] = {0, 1, 2};
  EXPECT_TRUE(KEPO_Matrix_CheckStorageOrder(matrix_, order));
  EXPECT_FALSE(KEPO_Matrix_CheckStorageOrder(matrix_, outer));
  EXPECT_FALSE(KEPO_Matrix_CheckStorageOrder(matrix_, twice));
}

TEST_F(Matrix, RefusedReCreationKeepsTheDescription) {
  uint8_t memory[64];
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 4, 4, 16, KEPO_MATRIX_8U, memory, nullptr, KEPO_BUFFER_F_PTR), 0);
  // The new shape needs 100 * 100 * 4 = 40000 bytes and the caller's memory has 64. The old
  // description has to survive, as it still matches that memory.
  EXPECT_EQ(KEPO_Matrix_ReCreate(matrix_, 100, 100, 0, KEPO_MATRIX_32F, nullptr, nullptr), -1);
  EXPECT_EQ(KEPO_Matrix_Rows(matrix_), 4);
  EXPECT_EQ(KEPO_Matrix_Type(matrix_), KEPO_MATRIX_8U);
  // Three steps of 16 and a last row of 4 bytes.
  EXPECT_EQ(active(matrix_), Range(0, 52));
}

TEST_F(Matrix, SubMatrixEndsWithItsParent) {
  // The caller's memory ends with the last element, as that of a cropped picture does.
  std::vector<uint8_t> memory(9 * 16 + 10);
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 10, 10, 16, KEPO_MATRIX_8U, memory.data(), nullptr,
                               KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_SIM),
            0);
  KEPO_Matrix_SetScaleAndBias(matrix_, 0.5f, 3);
  const int start[] = {7, 6}, sizes[] = {3, 4};
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, matrix_, start, sizes, 0), 0);
  // The view's buffer is what remains of the parent's 160 bytes after offset 118, which is 42. The
  // caller's memory has only 154, so copying must go by the active range: 118 + 2 * 16 + 4 is
  // exactly 154.
  EXPECT_EQ(KEPO_Buffer_Size(KEPO_Matrix_GetBuffer(view_)), 160u - (7 * 16 + 6));
  EXPECT_EQ(active(view_), Range(0, 36));
  EXPECT_EQ(KEPO_Matrix_Ptr(view_, 2, 3), &memory.back());
  float scale = 0, bias = 0;
  KEPO_Matrix_GetScaleAndBias(view_, &scale, &bias);
  // The view took both values over from its parent when it was created.
  EXPECT_EQ(scale + bias, 3.5f);
  // Under the address sanitiser: both directions stay within the memory.
  EXPECT_EQ(KEPO_Matrix_Read_HW(view_), 0);
  EXPECT_EQ(KEPO_Matrix_Write_HW(view_), 0);
  EXPECT_EQ(KEPO_Matrix_Read(view_), 0);
  EXPECT_EQ(KEPO_Matrix_SyncSubMatrix(view_, 2), 0);

  EXPECT_EQ(KEPO_Matrix_ReadPtr(view_, 0, 0), nullptr) << "views give addresses without announcing";
  // A view cannot be given a new shape this way, only moved by creating it again on its handle.
  EXPECT_EQ(KEPO_Matrix_ReCreate(view_, 1, 1, 0, KEPO_MATRIX_8U, nullptr, nullptr), -1);

  const int row[] = {1, 4};
  // The handle is reused. With a size of 0 the first dimension disappears, and the former second
  // one becomes dimension 0.
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, matrix_, start, (Ints{0, 4}).data(), 1), 0);
  EXPECT_EQ(KEPO_Matrix_Ndims(view_), 1) << "moved, and one dimension dropped";
  EXPECT_EQ(KEPO_Matrix_Size(view_, 0), 4);
  EXPECT_EQ(KEPO_Matrix_SyncSubMatrix(view_, 0), -1) << "it has no state of its own";
  // A matrix that is not a view cannot be turned into one, and a view cannot become its own
  // parent.
  EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&matrix_, view_, start, row, 0), -2);
  EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, view_, (Ints{0}).data(), (Ints{4}).data(), 0), -1);
}

TEST_F(Matrix, ViewsOfAParentWithoutMemoryTakeTheParents) {
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 8, 8, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  const int start[] = {2, 0}, sizes[] = {2, 8};
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, matrix_, start, sizes, 0), 0);
  // While allocation fails, writing through the view fails too. The failure must not stick, since
  // the same call succeeds after the reset.
  nvt_host::failCalls("hd_common_mem_alloc", 0, 100);
  EXPECT_EQ(KEPO_Matrix_Write(view_), -1);
  nvt_host::reset();
  EXPECT_EQ(KEPO_Matrix_Write(view_), 0);
  EXPECT_EQ(KEPO_Matrix_Ptr(view_, 0, 0), KEPO_Matrix_Ptr(matrix_, 2, 0));
  // A single block shows that view and parent share memory, with the view starting at the parent's
  // row 2.
  EXPECT_EQ(nvt_host::usage().blocks, 1u);
}

TEST_F(Matrix, ViewWithItsOwnStateLosesNothing) {
  char cpu[] = "abcdefgh";
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 2, 4, 0, KEPO_MATRIX_8U, cpu, nullptr, KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_SIM),
            0);
  const int start[] = {1, 0}, sizes[] = {1, 4};
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, matrix_, start, sizes, 0), 0);
  // This must not mark the device side as current, or the copy below would be skipped.
  EXPECT_EQ(KEPO_Matrix_SyncSubMatrix(view_, 2), 0) << "there is no second copy yet";
  // If this limit to one column counted, only the first of the four bytes would be copied.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(view_, 1, 0, 1), 0) << "which does not count for a view";
  EXPECT_EQ(KEPO_Matrix_Read_HW(view_), 0);
  // Row 0 of the view is row 1 of the parent. The length is given because device memory has no
  // terminator.
  EXPECT_EQ(std::string(static_cast<char *>(KEPO_Matrix_Ptr_HW(view_, 0, 0)), 4), "efgh");
}

TEST_F(Matrix, ViewMovesToOtherParentsButNotBelowItself) {
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 4, 4, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  const int start[] = {0, 0}, sizes[] = {2, 2};
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, matrix_, start, sizes, 0), 0);
  kepo_matrix_t inner = nullptr, simulated = nullptr;
  ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&inner, view_, start, sizes, 0), 0);
  // The inner view already depends on this one, so the move would close a circle of parents.
  EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&view_, inner, start, sizes, 1), -1);

  char cpu[] = "abcd", device[] = "----";
  ASSERT_EQ(KEPO_Matrix_Create(&simulated, 2, 2, 0, KEPO_MATRIX_8U, cpu, device, KEPO_BUFFER_F_PTR | KEPO_BUFFER_F_SIM),
            0);
  // The inner view leaves its old parent for a matrix with other memory, and the copy has to reach
  // the new device side.
  EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&inner, simulated, start, sizes, 0), 0);
  EXPECT_EQ(KEPO_Matrix_Read_HW(inner), 0);
  EXPECT_STREQ(device, "abcd");
  // The inner view is destroyed before the matrix it now refers to.
  for (kepo_matrix_t matrix : {inner, simulated}) EXPECT_EQ(KEPO_Matrix_Destroy(matrix), 0);
}

TEST_F(Matrix, ViewOfAllElementsIsFreshBeyondTheActiveRange) {
  char cpu[] = "----", device[] = "abcd";
  ASSERT_EQ(
      KEPO_Matrix_Create(&matrix_, 2, 2, 0, KEPO_MATRIX_8U, cpu, device, KEPO_BUFFER_F_PTR_HW | KEPO_BUFFER_F_SIM), 0);
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(matrix_, 0, 0, 1), 0);
  // Only row 0 is active, so 2 of the 4 bytes are copied. The next view covers all elements and
  // must not take that partial copy for a complete one.
  EXPECT_STREQ(yra::readView<char>(matrix_, yra::Extent::active).data(), "ab--");
  EXPECT_STREQ(yra::readView<char>(matrix_).data(), "abcd");
}

TEST_F(Matrix, ReCreationInAnyStorageOrderAllocatesNothing) {
  // Dimension 1 is innermost with step 1, then dimension 3 with 3, dimension 2 with 4 * 3 = 12 and
  // dimension 0 with 4 * 12 = 48.
  const int sizes[] = {1, 3, 4, 4}, channelsLast[] = {48, 1, 12, 3};
  ASSERT_EQ(KEPO_Matrix_SmartCreate2(&matrix_, 4, sizes, channelsLast, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  // Counted after the first creation, so that only the repeated one is measured.
  const int allocations = allocationCount();
  EXPECT_EQ(KEPO_Matrix_SmartCreate2(&matrix_, 4, sizes, channelsLast, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
  EXPECT_EQ(allocationCount(), allocations);
}

TEST(MatrixIndex, RunsThroughAllElementsWithTheLastDimensionFastest) {
  const int sizes[] = {2, 2};
  int index[] = {0, 0};
  std::vector<Ints> seen;
  // The starting index is itself an element, so it is recorded before the first advance. The loop
  // ends when advancing from {1, 1} finds nothing further.
  do {
    seen.push_back({index[0], index[1]});
  } while (matrix_index_next(index, sizes, 2));
  EXPECT_EQ(seen, (std::vector<Ints>{{0, 0}, {0, 1}, {1, 0}, {1, 1}}));
}

}  // namespace
