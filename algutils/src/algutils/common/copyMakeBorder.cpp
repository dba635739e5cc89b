/*
 * Makes a larger copy of a matrix, with a border whose elements are derived from the source or
 * given by the caller. copyMakeBorder creates the destination and goes through it row by row:
 * borderIndex tells which source row a destination row repeats, and EndlessRow::copy fills it from
 * left to right, margins included. The row is treated as if it went on without end on both sides,
 * so the copy simply starts at a negative position. Reflecting and wrapping rows go through
 * copyPeriods, the others through runs of one repeated element.
 */
#include "algutils/src/algutils/common/copyMakeBorder.h"

#include <algorithm>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"

namespace {

// What is written already is doubled until it is enough.
void repeat(const void *element, int size, int64_t count, uint8_t *to) {
  const int64_t bytes = count * size;
  // A null element stands for zeros.
  if (!element || size == 1) {
    memset(to, element ? *static_cast<const uint8_t *>(element) : 0, bytes);
    return;
  }
  // Written before the count is looked at, so count must be at least 1 here.
  memcpy(to, element, size);
  // For 5 elements of 4 bytes the pieces are 4, 8 and finally 4 bytes. A piece is at most as long
  // as what is done, so the two ranges do not overlap.
  for (int64_t done = size; done < bytes; done *= 2) memcpy(to + done, to, std::min(done, bytes - done));
}

// From the element at an index down.
void copyBackwards(const yra::EndlessRow &row, int64_t index, int64_t count, uint8_t *to) {
  const int size = row.elementSize;
  const uint8_t *const last = row.data + index * size;
  if (row.reverse) {
    // The function gets the lowest address of the run, not the element it begins with.
    row.reverse(last - (count - 1) * size, to, count);
  } else if (size == 1) {
    std::reverse_copy(last + 1 - count, last + 1, to);
  } else {
    for (int64_t i = 0; i < count; ++i) {
      // Elements change their order but the bytes within each keep theirs.
      for (int byte = 0; byte < size; ++byte) to[i * size + byte] = last[byte - i * size];
    }
  }
}

// A period goes forwards through the row and, unless the row wraps around, back again.
void copyPeriods(const yra::EndlessRow &row, int64_t first, int64_t count, uint8_t *to) {
  const int64_t cols = row.cols, size = row.elementSize;
  const bool repeatsEdge = row.mode == ZQYRA_ALG_UTILS_BORDER_REFLECT;
  // With 4 columns, repeating the edge gives 0 1 2 3 3 2 1 0, a period of 8; without it 0 1 2 3 2
  // 1, a period of 6.
  const int64_t period = row.mode == yra::kBorderWrap ? cols : 2 * cols - (repeatsEdge ? 0 : 2);
  // The remainder of a negative number is negative in C++, so a period is added: -2 with a period
  // of 6 starts at 4.
  for (int64_t at = first % period + (first % period < 0 ? period : 0); count > 0;) {
    const int64_t run = std::min(count, (at < cols ? cols : period) - at);
    if (at < cols) {
      memcpy(to, row.data + at * size, run * size);
    } else {
      // At place 4 of the periods above this is element 3 when the edge repeats (8 - 4 - 1), and
      // element 2 otherwise (6 - 4).
      copyBackwards(row, period - at - repeatsEdge, run, to);
    }
    at = at + run == period ? 0 : at + run;
    count -= run;
    to += run * size;
  }
}

}  // namespace

// The endless row consists of runs: forwards through the row, backwards through it, or of one element again and again.
void yra::EndlessRow::copy(int64_t first, int64_t count, uint8_t *to) const {
  // A row of one element is kept out, since its period without a repeated edge would be 2 - 2 = 0,
  // and the remainder a division by zero.
  if (mode > ZQYRA_ALG_UTILS_BORDER_REPLICATE && isBorderMode(mode) && cols > 1)
    return copyPeriods(*this, first, count, to);
  for (int64_t p = first, end = first + count; p < end;) {
    const int index = borderIndex(p, cols, mode);
    const uint8_t *const element = data + int64_t{std::max(index, 0)} * elementSize;
    // A run ends where the row begins or ends: from -2, 9 elements over 4 columns are runs of 2, 4
    // and 3.
    const int64_t run = std::min(end, p < 0 ? 0 : p < cols ? cols : end) - p;
    if (p < 0 || p >= cols) {
      repeat(index < 0 ? value : element, elementSize, run, to);
    } else {
      memcpy(to, element, run * elementSize);
    }
    p += run;
    to += run * elementSize;
  }
}

int borderInterpolate(int32_t p, int32_t len, int32_t mode) {
  ALG_CHECK(len > 0);
  return yra::borderIndex(p, len, mode);
}

int copyMakeBorder(const kepo_matrix_t *src_mat, kepo_matrix_t *dst_mat, int32_t top, int32_t bottom, int32_t left,
                   int32_t right, int32_t mode, const void *value) {
  ALG_CHECK(src_mat != NULL && dst_mat != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(src_mat[0]) == 1);
  const kepo_matrix_t matrix = src_mat[0];
  const int src_ndims = KEPO_Matrix_Ndims(matrix), src_step = KEPO_Matrix_Step(matrix);
  ALG_CHECK(top >= 0 && bottom >= 0 && left >= 0 && right >= 0 && src_ndims <= 2);
  ALG_CHECK(src_step > 0);
  const auto src = yra::readView<uint8_t>(matrix);
  if (!src) return -1;
  // Added in 64 bits, so that a sum too large for the matrix is seen below instead of overflowing.
  const int64_t rows = int64_t{src.rows()} + top + bottom, cols = int64_t{src.cols()} + left + right;
  const int ret = std::max(rows, cols) > INT32_MAX
                      ? -2
                      : KEPO_Matrix_Create(dst_mat, rows, cols, 0, src.type(), nullptr, nullptr, 0);
  ALG_CHECK(ret == 0);
  const auto dst = yra::writeView<uint8_t>(*dst_mat);
  // Without a border the mode does not matter, so even an unknown one gives a plain copy.
  const uint32_t border = rows == src.rows() && cols == src.cols() ? 0 : yra::borderMode(mode);
  if (!dst || !yra::isBorderMode(border)) return -1;

  const int size = KEPO_Matrix_ElementSize(matrix);
  for (int64_t y = 0; y < rows; ++y) {
    const int from = yra::borderIndex(y - top, src.rows(), border);
    // No source row belongs here, so the whole row, corners included, takes the caller's value, or
    // zeros if that is null.
    if (from < 0) {
      repeat(value, size, cols, dst.row(y));
    } else {
      yra::EndlessRow{src.row(from), src.cols(), size, border, value}.copy(-left, cols, dst.row(y));
    }
  }
  return 0;
}
