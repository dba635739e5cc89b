// Connected-component labelling, with a scan that looks at a word of elements at a time.
#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/labelling.h"
#include "algutils/src/algutils/common/filter/run_scan.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Element 0 of a loaded word fills its lowest bits, so the flags run in element order from the low
// end up.
static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__, "the first element of a word is its lowest");

template <class T>
struct Word {
  static constexpr int kBytes = sizeof(uint64_t), kElements = kBytes / sizeof(T);

  // Answers a word in which the top bit of an element is set just where that element is not zero.
  static uint64_t flags(const uint8_t *elements) {
    // Division gives a 1 in each element and the shift lifts it to the top: 0x0101...01 becomes
    // 0x8080...80 for bytes.
    constexpr uint64_t kTopBits = UINT64_MAX / std::numeric_limits<T>::max() << (8 * sizeof(T) - 1);
    const uint64_t word = load<uint64_t>(elements);
    // Adding 0x7f to the low seven bits of a byte reaches the top bit unless they are all zero,
    // and cannot carry into the next byte, as 0x7f + 0x7f is 0xfe. The "or" catches 0x80, whose
    // low bits are zero.
    return (((word & ~kTopBits) + ~kTopBits) | word) & kTopBits;
  }
};

int CCL_c(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, int connectivity, int minArea,
          kepo_matrix_t *labels, kepo_buffer_t *stats) {
  // All types are tested before the first matrix is labelled, so a bad one late in the batch
  // leaves no half-done work.
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t type = KEPO_Matrix_Type(src[i]);
    if (type == KEPO_MATRIX_8U || type == KEPO_MATRIX_16U) continue;
    ALG_LOG_ERR("src type support u8c1 and u16c1, %d is not supported\n", type);
    return -1;
  }
  return forEachInBatch({src}, num, labels, [&](uint32_t i) {
    const ScanRuns scan =
        KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U ? scanRuns<Word<uint8_t>> : scanRuns<Word<uint16_t>>;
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
