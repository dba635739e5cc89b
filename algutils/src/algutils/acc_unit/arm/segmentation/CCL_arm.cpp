// Connected-component labelling of bytes, with a scan that looks at 16 pixels at a time.
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/blocks.h"
#include "algutils/src/algutils/common/filter/labelling.h"
#include "algutils/src/algutils/common/filter/run_scan.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Labels connected regions of byte images, giving the shared labelling code a scan that tests 16
// pixels at once. Each block becomes a 64-bit word with four bits per pixel, of which the top one
// is set where the pixel isn't zero. The entry point checks the types of the whole batch, then
// labels each image with this scan.
struct SixteenPixels {
  static constexpr int kElements = 16, kBytes = 16;

  static uint64_t flags(const uint8_t *pixels) {
#if defined(__ARM_NEON)
    // The narrowing shift keeps four bits of each pixel's mask.
    const uint8x8_t zeros = vshrn_n_u16(vreinterpretq_u16_u8(vceqzq_u8(vld1q_u8(pixels))), 4);
    // The comparison marked zeros, so the mask is inverted. If only pixels 0 and 2 are set, the
    // word is 0x808.
    return ~vget_lane_u64(vreinterpret_u64_u8(zeros), 0) & 0x8888888888888888;
#else
    uint64_t word = 0;
    // Widened before the shift, as pixel 15 lands on bit 63.
    for (int x = 0; x < kElements; ++x) word |= uint64_t{pixels[x] != 0} << (4 * x + 3);
    return word;
#endif
  }
};

constexpr ScanRuns ccl_scan_runs_arm = scanRuns<SixteenPixels>;

}  // namespace

int AlgUtilsACCUnit_ARM::CCL(const kepo_matrix_t *src, uint32_t num, int32_t connectivity, int32_t min_area, int32_t,
                             kepo_matrix_t *labels, kepo_buffer_t *stats) {
  const auto holdsLabels = [](kepo_matrix_t matrix) { return isLabelType(KEPO_Matrix_Type(matrix)); };
  if (!arePlanesOf(src, num, KEPO_MATRIX_8U) || !std::all_of(labels, labels + num, holdsLabels)) return -1;
  return forEachInBatch({src}, num, labels, [&](uint32_t i) {
    return labelRegions(*this, src[i], labels[i], stats[i], {ccl_scan_runs_arm, connectivity, min_area});
  });
}
