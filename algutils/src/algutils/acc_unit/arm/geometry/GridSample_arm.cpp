// Samples float tensors that are stored channels last, eight channels at a time.
#include <algorithm>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/geometry/grid_sample.h"

namespace {

using namespace yra::grid;
using namespace yra::float4;

// Blends the channels of one output pixel from its four corner pixels. The corners come by value,
// so moving their addresses does not affect the caller.
class BlendRuns {
 public:
  BlendRuns(const yra::MatrixWindow &src, const yra::MatrixWindow &) : channels_(src.sizes[1]) {}

  void operator()(Corners corners, uint8_t *out) const {
    const int channels = channels_;
    // Fifteen channels take one step of eight, one of four and three single floats.
    for (int blocks = channels / 8; blocks > 0; --blocks) blendVectors<2>(corners, out);
    if (channels & 4) blendVectors<1>(corners, out);
    // The vector steps have moved all addresses on, so the rest counts from 0 again.
    for (int c = 0; c < (channels & 3); ++c) yra::store(out + c * sizeof(float), corners.blend(c * sizeof(float)));
  }

 private:
  // Moves the addresses on. The sums of the two rows do not wait for each other.
  template <int kVectors>
  static void blendVectors(Corners &corners, uint8_t *&out) {
    Float4 sums[kVectors];
    for (int i = 0; i < kVectors; ++i) {
      const auto ofRow = [&](Corner left, Corner right) {
        // The left product is the addend of the fused step for the right corner, so each row
        // rounds its left product separately but not its right one.
        return fma4(corners.fourValues(right, i * sizeof(Float4)), splat(corners.weight[right]),
                    corners.fourValues(left, i * sizeof(Float4)) * corners.weight[left]);
      };
      sums[i] = ofRow(kBottomLeft, kBottomRight) + ofRow(kTopLeft, kTopRight);
    }
    for (int i = 0; i < kVectors; ++i) storeFloat4(reinterpret_cast<float *>(out) + 4 * i, sums[i]);
    // All four corners and the output advance by the same bytes: 32 for two vectors, 16 for one.
    for (const uint8_t *&pixel : corners.pixel) pixel += sizeof sums;
    out += sizeof sums;
  }

  int channels_;
};

// Vector loads need the channels of a pixel side by side, so neighbouring channels must be exactly
// one float apart.
bool hasChannelRuns(kepo_matrix_t matrix) {
  return KEPO_Matrix_CheckStorageOrder(matrix, kChannelsLast) == 1 && KEPO_Matrix_Stepi(matrix, 1) == sizeof(float);
}

}  // namespace

int AlgUtilsACCUnit_ARM::GridSample(const kepo_matrix_t *src_mat, uint32_t num, kepo_matrix_t *dst_mat,
                                    const kepo_matrix_t *grid_mat, zqyra_alg_utils_gridsample_param_tag *) {
  // One unsuitable matrix, source or destination, turns down the whole call before anything is
  // sampled.
  if (!std::all_of(src_mat, src_mat + num, hasChannelRuns) || !std::all_of(dst_mat, dst_mat + num, hasChannelRuns)) {
    return -1;
  }
  return sampleGrids<BlendRuns>(YRA_HERE, src_mat, num, dst_mat, grid_mat);
}
