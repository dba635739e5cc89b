// Prints the rows that the arguments choose. It counts only when the script beside it has started it.
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "bench/instructions/plugin/mark.h"
#include "bench/instructions/rows.h"
#include "platform/novatek/startup.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"

namespace instructions {

namespace {

// Measures the registered rows and prints the instructions per item of the ARM unit, the portable
// unit and OpenCV beside the limit. The constructors of the rows fill the list before main starts;
// being local to a function, it exists at its first use, whatever order the files are initialised
// in. For each chosen row, print has measure fill a Count, whose perItem puts the work between two
// calls of executed. The exit code is 2 without a counter, 1 after a failure or a broken limit,
// otherwise 0.
std::vector<const Row *> &allRows() {
  static std::vector<const Row *> rows;
  return rows;
}

// Since the last call.
uint64_t executed(bool asks) {
  // Stays 0 when nobody answers, as the kernel ignores the arguments of getpid; main recognises a
  // missing counter by this.
  uint64_t count = 0;
  syscall(SYS_getpid, kCountMark, asks ? &count : nullptr);
  return count;
}

void printCell(double value) {
  value == 0 ? fprintf(stderr, "%10s", "") : fprintf(stderr, "%10.2f", value);
}

// Answers whether the row keeps its limit.
bool print(const Row &row) {
  Count count;
  row.measure(count);
  // One of the two parts is usually 0: a share of 2/3 with a portable count of 9 allows 6. A sum
  // of 0 means that the row has no limit.
  const double limit = row.limit.instructions + row.limit.shareOfPortable * count.portable;
  // NAN from either unit survives the addition, so one test finds both failures.
  const bool failed = std::isnan(count.arm + count.portable), over = limit != 0 && count.arm > limit;
  fprintf(stderr, "%-56s %-14s", row.name, row.item);
  for (const double value : {count.arm, count.portable, count.theirs, limit}) printCell(value);
  fprintf(stderr, "%s\n", failed ? "  FAILED" : over ? "  OVER" : "");
  return !failed && !over;
}

}  // namespace

// OpenCV has the same codes for the base types.
Matrix::Matrix(const std::vector<int> &sizes, uint32_t type, double low, double high)
    : mat(sizes, CV_MAKETYPE(KEPO_MATRIX_TYPE_BASE(type), KEPO_MATRIX_TYPE_CHANNEL(type))) {
  cv::theRNG() = cv::RNG(mat.total());
  // As a single channel, so that the range holds for each channel; high itself is excluded for
  // whole numbers.
  cv::randu(mat.reshape(1), low, high);
  KEPO_Matrix_Create2(matrix_.slot(), sizes.size(), sizes.data(), nullptr, type, mat.data, nullptr, KEPO_BUFFER_F_PTR);
}

double Count::perItem(const Work &work) const {
  // The first run is not counted, so work done only once, such as filling caches or tables, stays
  // out of the figure.
  work();
  executed(false);
  const int status = work();
  const uint64_t count = executed(true);
  return status == 0 ? count / items_ : NAN;
}

void Count::sides(double items, const Work &onArm, const Work &onPortable) {
  // Set before the first perItem divides by it; openCv later relies on the same value.
  items_ = items;
  arm = perItem(onArm);
  portable = perItem(onPortable);
}

void Count::openCv(const std::function<void()> &work) {
  theirs = perItem([&] {
    work();
    return 0;
  });
}

Row::Row(const char *rowName, const char *itemName, Limit rowLimit, std::function<void(Count &)> work)
    : name(rowName), item(itemName), limit(rowLimit), measure(std::move(work)) {
  // Stores the address, so a row has to stay in place until main has finished.
  allRows().push_back(this);
}

}  // namespace instructions

int main(int argc, char **argv) {
  using namespace instructions;
  if (executed(true) == 0) {
    fprintf(stderr, "Nothing counts here: start bench/instructions/run.\n");
    return 2;
  }
  cv::setNumThreads(0);  // only the calling thread is counted
  if (IT_SDK_Init() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Init() + ZQYRA_SDK_Osa_MutexInit() + ZQYRA_SDK_Utils_RbTreeInit() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Postinit() != 0) return 1;

  fprintf(stderr, "%-56s %-14s%10s%10s%10s%10s\n", "instructions of", "for each", "ARM", "portable", "OpenCV",
          "at most");
  bool kept = true;
  for (const Row *row : allRows()) {
    const auto isInName = [row](const char *word) { return strstr(row->name, word) != nullptr; };
    // An argument chooses each row whose name contains it. The &= lets the remaining rows run
    // after one has failed.
    if (argc == 1 || std::any_of(argv + 1, argv + argc, isInName)) kept &= print(*row);
  }
  return kept ? 0 : 1;
}
