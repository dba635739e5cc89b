/*
 * Answers what the picture filters must know of their matrices before they run: their layout, and
 * whether two of them share bytes. The overlap tests all come down to extentOf and the recursive
 * meet, which work on byte distances alone. checkSideInput and preparePair build on them: an input
 * in the way of the destination is refused by the first, while the second swaps a source for a
 * copy through detach. That copy's buffer, one for each thread, is the one state kept here.
 * copyMargins serves the filters with an aperture, for the elements their kernel leaves out.
 */
#include "algutils/src/algutils/common/filter/planes.h"

#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace yra::filter {
namespace {

int64_t elementSize(const MatrixWindow &window) {
  return KEPO_Matrix_ElementSizeFromType(window.type);
}

// Bytes from the first element to the end of the last, in the dimensions from `first` on.
int64_t extentOf(const MatrixWindow &window, int first = 0) {
  int64_t bytes = elementSize(window);
  for (int d = first; d < window.ndims; ++d) {
    if (window.sizes[d] == 0) return 0;
    bytes += (window.sizes[d] - 1) * window.steps[d];
  }
  return bytes;
}

// In the dimensions from d on, with b's first element so many bytes behind a's.
bool meet(const MatrixWindow &a, const MatrixWindow &b, int d, int64_t distance) {
  if (distance >= extentOf(a, d) || -distance >= extentOf(b, d)) return false;
  // Only blocks of one larger matrix can stand side by side.
  if (a.ndims != b.ndims || d == a.ndims - 1 || a.steps[d] != b.steps[d]) return true;
  const int64_t step = a.steps[d];
  // Rows longer than the step reach past the next row, so the two candidates below would not be
  // enough, and the answer is a cautious yes. A step of 0 ends here too, before the division.
  if (step < std::max(extentOf(a, d + 1), extentOf(b, d + 1))) return true;
  // Row 0 of b begins in row `row` of a, and may reach into the next.
  const int64_t row = distance / step - (distance % step < 0);
  // The division above rounds down. With a step of 100 and a distance of -30, row is -1: b's row 1
  // starts 70 bytes into a's row 0, and b's row 0 starts 30 bytes before it. If a's rows have 50
  // bytes and b's 20, neither try meets. The tests of r ask whether any row of b falls on a row of
  // a at that shift.
  const auto meetsFrom = [&](int64_t r) {
    return r < a.sizes[d] && -r < b.sizes[d] && meet(a, b, d + 1, distance - r * step);
  };
  return meetsFrom(row) || meetsFrom(row + 1);
}

}  // namespace

bool isPlane(const MatrixWindow &window) {
  if (window.ndims != 2 || window.steps[1] != elementSize(window)) return false;
  // The divisor is the size of one channel, a power of two, so the combined bits divide by it only
  // if both address and row step do.
  return (reinterpret_cast<uintptr_t>(window.data) | window.steps[0]) % (window.steps[1] / window.channels) == 0;
}

bool arePlanesOf(const kepo_matrix_t *batch, uint32_t num, uint32_t type) {
  return std::all_of(batch, batch + num, [type](kepo_matrix_t matrix) {
    return static_cast<uint32_t>(KEPO_Matrix_Type(matrix)) == type && KEPO_Matrix_Ndims(matrix) == 2 &&
           KEPO_Matrix_Stepi(matrix, 1) == KEPO_Matrix_ElementSize(matrix);
  });
}

bool isDense(kepo_matrix_t matrix, int first) {
  int64_t step = KEPO_Matrix_ElementSize(matrix);
  for (int d = KEPO_Matrix_Ndims(matrix) - 1; d >= first; --d) {
    // A dimension of size 1 may have any step, as nothing is ever reached through it.
    if (KEPO_Matrix_Size(matrix, d) > 1 && KEPO_Matrix_Stepi(matrix, d) != step) return false;
    step *= KEPO_Matrix_Size(matrix, d);
  }
  return true;
}

int64_t elementCount(kepo_matrix_t matrix) {
  int64_t count = 1;
  for (int d = 0; d < KEPO_Matrix_Ndims(matrix); ++d) count *= KEPO_Matrix_Size(matrix, d);
  return count;
}

bool overlap(const MatrixWindow &a, const MatrixWindow &b) {
  return a.data && b.data &&
         meet(a, b, 0, static_cast<int64_t>(reinterpret_cast<uintptr_t>(b.data) - reinterpret_cast<uintptr_t>(a.data)));
}

bool shareMemory(kepo_matrix_t a, kepo_matrix_t b) {
  const auto overlapOn = [a, b](Side side) { return overlap(locateMatrix(a, side), locateMatrix(b, side)); };
  return a == b || overlapOn(Side::cpu) || overlapOn(Side::device);
}

bool overlapShifted(const MatrixWindow &a, const MatrixWindow &b) {
  // Sizes are not compared; both callers below have matched them in checkPlanes first.
  return overlap(a, b) && !(a.data == b.data && std::equal(a.steps, a.steps + a.ndims, b.steps));
}

bool detach(MatrixWindow &plane) {
  thread_local WorkArray<uint8_t> memory;
  const int64_t rowBytes = extentOf(plane, 1);
  uint8_t *const copy = memory.get(plane.sizes[0] * rowBytes);
  if (!copy) return false;
  for (int y = 0; y < plane.sizes[0]; ++y) memcpy(copy + y * rowBytes, plane.data + y * plane.steps[0], rowBytes);
  plane.data = copy;
  // The copy drops the padding between rows, so the step shrinks to the bytes of a row.
  plane.steps[0] = rowBytes;
  return true;
}

int checkPlanes(const MatrixWindow &a, const MatrixWindow &b) {
  if (!a.data || !b.data) return -1;
  ALG_CHECK(isPlane(a) && isPlane(b));
  ALG_CHECK(a.sizes[0] == b.sizes[0] && a.sizes[1] == b.sizes[1]);
  return 0;
}

int checkSideInput(const MatrixWindow &input, uint32_t type, const MatrixWindow &dst) {
  ALG_CHECK_STATUS(checkPlanes(input, dst));
  ALG_CHECK(input.type == type);
  ALG_CHECK(!overlapShifted(input, dst));
  return 0;
}

int preparePair(MatrixWindow &src, const MatrixWindow &dst, InPlace inPlace) {
  ALG_CHECK_STATUS(checkPlanes(src, dst));
  const bool spoilt = inPlace == InPlace::works ? overlapShifted(src, dst) : overlap(src, dst);
  // The copy is made only for a spoilt source; src then points to it, and dst is left alone.
  return !spoilt || detach(src) ? 0 : -1;
}

void copyMargins(const MatrixWindow &src, const MatrixWindow &dst, const Aperture &aperture) {
  if (src.data == dst.data) return;
  const int rows = src.sizes[0];
  const int64_t size = src.steps[1], rowBytes = src.sizes[1] * size;
  const int64_t left = aperture.left * size, right = (aperture.width - 1 - aperture.left) * size;
  for (int y = 0; y < rows; ++y) {
    const uint8_t *const from = src.data + y * src.steps[0];
    uint8_t *const to = dst.data + y * dst.steps[0];
    // With height 3, top 1 and 10 rows, rows 1 to 8 lose only their side margins; rows 0 and 9 are
    // copied whole.
    if (aperture.fits(src) && y >= aperture.top && y - aperture.top <= rows - aperture.height) {
      memcpy(to, from, left);
      memcpy(to + rowBytes - right, from + rowBytes - right, right);
    } else {
      memcpy(to, from, rowBytes);
    }
  }
}

}  // namespace yra::filter
