// Whoever reads after an announcement sees what was written last, whichever side wrote it, through whichever view.
#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "platform/host/device_memory.h"
#include "tests/support/data_types.h"

namespace {

// A step of 128 for 100 columns leaves 28 bytes of padding after each row.
constexpr int kRows = 12, kCols = 100, kStep = 128;
// The block covers rows 3 to 8 and columns 17 to 57. Its edges fall inside cache lines, so
// neighbouring bytes of the parent share lines with it and must survive its synchronisation.
constexpr int kViewRow = 3, kViewCol = 17, kViewRows = 6, kViewCols = 41;

// Starts and counts, so the end is exclusive. The row count may be 0.
struct Window {
  int row, col, rows, cols;
};

// A matrix and two blocks of it, one with the parent's state and one with its own, and a block of the former with a
// state of its own, beside a plain array that tells what they must hold.
class World {
 public:
  // The last argument of CreateSubMatrix is 1 for a view that shares the parent's state and 0 for
  // one with its own. The seed makes a failing run repeatable.
  World(uint32_t flag, uint32_t seed) : simulated_(flag & KEPO_BUFFER_F_SIM), random_(seed) {
    EXPECT_EQ(KEPO_Matrix_Create(&parent_, kRows, kCols, kStep, KEPO_MATRIX_8U, nullptr, nullptr, flag), 0);
    const int start[] = {kViewRow, kViewCol}, sizes[] = {kViewRows, kViewCols};
    EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&shared_, parent_, start, sizes, 1), 0);
    EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&own_, parent_, start, sizes, 0), 0);
    const int corner[] = {0, 0}, part[] = {2, 30};
    EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(&nested_, shared_, corner, part, 0), 0);
    // Fills the whole parent and expected_ together. Until then expected_ is uninitialised, so no
    // read may come before this.
    write(parent_, {0, 0, kRows, kCols}, false);
  }
  ~World() {
    // Views go before the matrix they were made from: nested_ before shared_, and parent_ last.
    for (kepo_matrix_t matrix : {nested_, own_, shared_, parent_}) EXPECT_EQ(KEPO_Matrix_Destroy(matrix), 0);
  }

  // One random access: perhaps a new row range for the parent, then a checked read or a recorded
  // write on one matrix by one side.
  void step() {
    if (pick(4) == 0) {
      const int start = pick(kRows);
      // The length may reach the last row or be 0. A start of 9 allows 0 to 3 rows.
      KEPO_Matrix_SetActiveRange(parent_, 0, start, pick(kRows - start + 1));
    }
    kepo_matrix_t const choice[] = {parent_, parent_, parent_, shared_, own_, nested_}, matrix = choice[pick(6)];
    const bool ownState = matrix == own_ || matrix == nested_;
    // A view with its own state must take over the parent's before the access (0) and hand its own
    // back afterwards (1). Otherwise one of them would not know that the other's data is newer.
    ASSERT_EQ(ownState ? KEPO_Matrix_SyncSubMatrix(matrix, 0) : 0, 0);
    const bool device = pick(2);
    if (pick(2)) {
      read(matrix, active(matrix), device);
    } else {
      // The announcement covers the active range but just a random part of it is written, so the
      // untouched rest has to keep its newest content.
      write(matrix, part(active(matrix)), device);
    }
    ASSERT_EQ(ownState ? KEPO_Matrix_SyncSubMatrix(matrix, 1) : 0, 0);
  }

 private:
  // The upper bound of the distribution is inclusive, hence the subtraction. The argument must be
  // at least 1.
  int pick(int below) { return std::uniform_int_distribution<int>(0, below - 1)(random_); }

  static Window active(kepo_matrix_t matrix) {
    Window window;
    KEPO_Matrix_GetActiveRange(matrix, 0, &window.row, &window.rows);
    KEPO_Matrix_GetActiveRange(matrix, 1, &window.col, &window.cols);
    return window;
  }

  Window part(Window all) {
    // No rows would mean pick(0), which has no valid result. Columns need no such check because
    // step() narrows rows alone.
    if (all.rows == 0) return all;
    const int row = pick(all.rows), col = pick(all.cols);
    // Braces evaluate left to right, which fixes the order of the random draws. With rows 3 to 7
    // and row = 4, one row is left to pick from, row 7.
    return {all.row + row, all.col + col, 1 + pick(all.rows - row), 1 + pick(all.cols - col)};
  }

  // A row as the side sees it.
  uint8_t *at(kepo_matrix_t matrix, int row, int col, int cols, bool device) {
    if (!device) return static_cast<uint8_t *>(KEPO_Matrix_Ptr(matrix, row, col));
    void *const address = KEPO_Matrix_Ptr_HW(matrix, row, col);
    // A simulated device address is an ordinary pointer. A real one is a number that has to be
    // translated for the bytes to be reached.
    return simulated_ ? static_cast<uint8_t *>(address)
                      : nvt_host::deviceView(reinterpret_cast<uintptr_t>(address), cols);
  }

  // One offset serves the three views because nested_ starts at the corner of shared_. Row 2,
  // column 5 of a view is expected_[5][22].
  uint8_t *expected(kepo_matrix_t matrix, int row, int col) {
    const bool view = matrix != parent_;
    return &expected_[row + (view ? kViewRow : 0)][col + (view ? kViewCol : 0)];
  }

  // Announces first and compares row by row, since the padding is not tracked. A failed assertion
  // leaves this function but not step(), so the test has to check for it.
  void read(kepo_matrix_t matrix, Window window, bool device) {
    ASSERT_EQ(device ? KEPO_Matrix_Read_HW(matrix) : KEPO_Matrix_Read(matrix), 0);
    for (int row = window.row; row < window.row + window.rows; ++row) {
      const uint8_t *const actual = at(matrix, row, window.col, window.cols, device);
      ASSERT_TRUE(actual);
      ASSERT_EQ(memcmp(actual, expected(matrix, row, window.col), window.cols), 0) << "row " << row;
    }
  }

  void write(kepo_matrix_t matrix, Window window, bool device) {
    ASSERT_EQ(device ? KEPO_Matrix_Write_HW(matrix) : KEPO_Matrix_Write(matrix), 0);
    for (int row = window.row; row < window.row + window.rows; ++row) {
      uint8_t *const to = at(matrix, row, window.col, window.cols, device);
      ASSERT_TRUE(to);
      // The same random byte goes to the chosen side and to the record.
      for (int i = 0; i < window.cols; ++i) to[i] = expected(matrix, row, window.col)[i] = pick(256);
    }
  }

  const bool simulated_;
  std::mt19937 random_;
  kepo_matrix_t parent_ = nullptr, shared_ = nullptr, own_ = nullptr, nested_ = nullptr;
  uint8_t expected_[kRows][kCols];
};

TEST(Coherence, RandomAccessesSeeWhatWasWrittenLast) {
  const DataTypes services;
  for (const uint32_t flag : {0u, uint32_t{KEPO_BUFFER_F_SIM}}) {
    for (uint32_t seed = 0; seed < 200; ++seed) {
      SCOPED_TRACE(testing::Message() << "flag " << flag << " seed " << seed);
      World world(flag, seed);
      for (int i = 0; i < 60; ++i) {
        SCOPED_TRACE(i);
        world.step();
        // A fatal failure returns from the function it occurs in, so without this check the
        // remaining steps would run on.
        if (HasFatalFailure()) return;
      }
    }
  }
}

// A bare buffer, whose active range begins and ends anywhere in a cache line.
TEST(Coherence, RandomAccessesOfABufferSeeWhatWasWrittenLast) {
  const DataTypes services;
  constexpr uint32_t kSize = 700;
  for (const uint32_t flag : {0u, uint32_t{KEPO_BUFFER_F_SIM}}) {
    kepo_buffer_t buffer = nullptr;
    ASSERT_EQ(KEPO_Buffer_Create(&buffer, kSize, nullptr, nullptr, flag), 0);
    // Both addresses are taken once and used for the whole run, which relies on accesses and range
    // changes not moving the memory.
    auto *const cpu = static_cast<uint8_t *>(KEPO_Buffer_Ptr(buffer));
    auto *device = static_cast<uint8_t *>(KEPO_Buffer_Ptr_HW(buffer));
    if (!flag) device = nvt_host::deviceView(reinterpret_cast<uintptr_t>(device), kSize);
    uint8_t expected[kSize] = {};
    EXPECT_EQ(KEPO_Buffer_Write(buffer), 0);
    memset(cpu, 0, kSize);

    // Indexed by side, then by whether it writes. Writers announce ReadWrite because the old bytes
    // are compared before new ones are stored.
    int (*const announce[2][2])(kepo_buffer_t) = {{KEPO_Buffer_Read, KEPO_Buffer_ReadWrite},
                                                  {KEPO_Buffer_Read_HW, KEPO_Buffer_ReadWrite_HW}};
    std::mt19937 random(flag);
    uint32_t start = 0, length = kSize;
    for (int i = 0; i < 20000 && !HasFailure(); ++i) {
      if (random() % 3 == 0) {
        start = random() % kSize;
        // May reach the end or be 0: a start of 690 allows 0 to 10 bytes. Now and then the next
        // line restores the full range, which checks bytes that narrow ranges left out.
        length = random() % (kSize - start + 1);
        if (random() % 8 == 0) start = 0, length = kSize;
        EXPECT_EQ(KEPO_Buffer_SetActiveRange(buffer, start, length), 0);
      }
      const bool onDevice = random() % 2, writes = random() % 3 == 0;
      EXPECT_EQ(announce[onDevice][writes](buffer), 0);
      uint8_t *const seen = onDevice ? device : cpu;
      EXPECT_EQ(memcmp(seen + start, expected + start, length), 0) << "flag " << flag << " step " << i;
      for (uint32_t at = start; writes && at < start + length; ++at) seen[at] = expected[at] = random() % 256;
    }
    EXPECT_EQ(KEPO_Buffer_Destroy(buffer), 0);
  }
}

// Threads that use views of one parent, each its own rows. The parent gets its memory meanwhile.
TEST(Coherence, ABufferMadeAnewAtItsSizeStartsAsItsFlagSays) {
  const DataTypes services;
  constexpr uint32_t kSize = 128;
  kepo_buffer_t buffer = nullptr;
  ASSERT_EQ(KEPO_Buffer_Create(&buffer, kSize, nullptr, nullptr, KEPO_BUFFER_F_HW_WRITTEN), 0);
  // Makes the CPU the newer side, against what the flag said at creation.
  ASSERT_EQ(KEPO_Buffer_Write(buffer), 0);
  auto *const cpu = static_cast<uint8_t *>(KEPO_Buffer_Ptr(buffer));
  memset(cpu, 1, kSize);

  ASSERT_EQ(KEPO_Buffer_ReCreate(buffer, kSize, nullptr, nullptr), 0);
  // The device's bytes change without an announcement, so the Read below fetches them only if
  // ReCreate has restored the initial state. Otherwise cpu would still hold 1. The old CPU address
  // is used again, so the memory must have stayed.
  memset(nvt_host::deviceView(reinterpret_cast<uintptr_t>(KEPO_Buffer_Ptr_HW(buffer)), kSize), 2, kSize);
  ASSERT_EQ(KEPO_Buffer_Read(buffer), 0);
  EXPECT_EQ(std::vector<uint8_t>(cpu, cpu + kSize), std::vector<uint8_t>(kSize, 2));
  EXPECT_EQ(KEPO_Buffer_Destroy(buffer), 0);
}

TEST(Coherence, ViewsServeSeveralThreads) {
  const DataTypes services;
  constexpr int kThreads = 4, kWidth = 256;
  for (const int share : {0, 1}) {
    kepo_matrix_t parent = nullptr, views[kThreads] = {};
    ASSERT_EQ(KEPO_Matrix_Create(&parent, kThreads, kWidth, 0, KEPO_MATRIX_8U, nullptr, nullptr, 0), 0);
    std::vector<std::thread> threads;
    for (int row = 0; row < kThreads; ++row) {
      const int start[] = {row, 0}, sizes[] = {1, kWidth};
      ASSERT_EQ(KEPO_Matrix_CreateSubMatrix(&views[row], parent, start, sizes, share), 0);
    }
    for (int row = 0; row < kThreads; ++row) {
      // row is captured by value because the loop changes it while the threads run. The views were
      // created beforehand and are just read here.
      threads.emplace_back([&, row, share] {
        for (int i = 0; i < 100; ++i) {
          EXPECT_EQ(KEPO_Matrix_Write(views[row]), 0);
          memset(KEPO_Matrix_Ptr2(views[row], nullptr), row + i, kWidth);
          EXPECT_EQ(share ? 0 : KEPO_Matrix_Read_HW(views[row]), 0);
        }
      });
    }
    for (std::thread &thread : threads) thread.join();
    for (kepo_matrix_t view : views) {
      // A view that shares the parent's state has none to hand back and is refused. The others
      // must do this after the join and before they are destroyed, so that the parent's read below
      // knows of their writes.
      EXPECT_EQ(KEPO_Matrix_SyncSubMatrix(view, 1), share ? -1 : 0);
      EXPECT_EQ(KEPO_Matrix_Destroy(view), 0);
    }
    EXPECT_EQ(KEPO_Matrix_Read_HW(parent), 0);
    for (int row = 0; row < kThreads; ++row) {
      const auto phys = reinterpret_cast<uintptr_t>(KEPO_Matrix_Ptr_HW(parent, row, 0));
      // The last round has i = 99, so row 3 must end with 102.
      EXPECT_EQ(nvt_host::deviceView(phys, kWidth)[kWidth - 1], row + 99);
    }
    EXPECT_EQ(KEPO_Matrix_Destroy(parent), 0);
  }
}

}  // namespace
