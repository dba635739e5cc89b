// Connected-component labelling, with a scan that looks at a word of elements at a time.
#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/labelling.h"

namespace {

using namespace yra;
using namespace yra::filter;

static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "the first element of a word is its lowest");

template <class T>
int16_t *scanRow(const uint8_t *row, int width, int16_t *bounds) {
  constexpr int kBits = 8 * sizeof(T), kPerWord = 64 / kBits;
  // The division puts a 1 at the bottom of each element and the shift moves it to the top: for 8
  // bits 0x0101...01 becomes 0x8080...80.
  constexpr uint64_t kTopBits = UINT64_MAX / std::numeric_limits<T>::max() << (kBits - 1);
  uint64_t before = 0;  // the flag of the element before the word, in the place of the first
  const auto scanWord = [&](uint64_t word, int x) {
    // Adding 0x7F to the low seven bits of a byte sets its top bit unless they are 0; it gives at
    // most 0xFE, so nothing carries into the next element. The OR catches 0x80, whose low bits are
    // 0.
    const uint64_t flags = (((word & ~kTopBits) + ~kTopBits) | word) & kTopBits;  // the top bit of what is not 0
    // A flag that differs from the one before it marks a bound. Elements 0, 5, 7, 0 give bounds 1
    // and 3: a run's first element and the one after its last.
    for (uint64_t changes = flags ^ (flags << kBits | before); changes != 0; changes &= changes - 1) {
      *bounds++ = static_cast<int16_t>(x + static_cast<unsigned>(__builtin_ctzll(changes)) / kBits);
    }
    before = flags >> (64 - kBits);
  };
  int x = 0;
  for (; x + kPerWord <= width; x += kPerWord) scanWord(load<uint64_t>(row + x * sizeof(T)), x);
  // The zeros behind the last elements end a run that reaches the edge.
  uint64_t rest = 0;
  memcpy(&rest, row + x * sizeof(T), (width - x) * sizeof(T));
  // Fewer than kPerWord elements are left, perhaps none, so this word has at least one zero at its
  // end and the bounds of a row come in pairs.
  scanWord(rest, x);
  return bounds;
}

// The bounds of all rows lie back to back, and only counts tells where a row begins. A row of 5
// elements can hold 3 runs, so bounds needs room for 6 entries there, one more than the width.
template <class T>
void scanRuns(const uint8_t *src, int width, int rows, int64_t step, int32_t *counts, int16_t *bounds) {
  for (int y = 0; y < rows; ++y) {
    int16_t *const end = scanRow<T>(src + y * step, width, bounds);
    counts[y] = static_cast<int32_t>(end - bounds) / 2;
    bounds = end;
  }
}

int CCL_c(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, int connectivity, int minArea,
          kepo_matrix_t *labels, kepo_buffer_t *stats) {
  // All types are checked before the first picture is labelled, so an unsuited one leaves the
  // whole batch untouched.
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t type = KEPO_Matrix_Type(src[i]);
    if (type == KEPO_MATRIX_8U || type == KEPO_MATRIX_16U) continue;
    ALG_LOG_ERR("src type support u8c1 and u16c1, %d is not supported\n", type);
    return -1;
  }
  return forEachInBatch(num, [&](uint32_t i) {
    const ScanRuns scan = KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U ? scanRuns<uint8_t> : scanRuns<uint16_t>;
    return labelRegions(unit, src[i], labels[i], stats[i], {scan, connectivity, minArea});
  });
}

}  // namespace

int AlgUtilsACCUnit::CCL(const kepo_matrix_t *src, uint32_t num, int32_t connectivity, int32_t min_area, int32_t,
                         kepo_matrix_t *labels, kepo_buffer_t *stats) {
  return CCL_c(*this, src, num, connectivity, min_area, labels, stats);
}

int AlgUtilsACCUnit::CCL2(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *labels, kepo_buffer_t *stats,
                          zqyra_alg_utils_ccl2_param_tag *ctrl) {
  return CCL_c(*this, src, num, ctrl->connectivity, ctrl->min_area, labels, stats);
}
