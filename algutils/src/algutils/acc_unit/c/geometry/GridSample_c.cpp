// Samples float tensors of any storage order at the positions of a grid.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/geometry/grid_sample.h"

namespace {

using namespace yra::grid;
using namespace yra::float4;

// Blends the corners around one grid position, channel by channel. Channels that lie side by side
// as floats in both tensors are taken four at a time, the others singly.
class BlendChannels {
 public:
  // With 7 adjacent channels inFours_ is 4; with a wider step on either side it is 0, and the
  // single loop does all the work.
  BlendChannels(const yra::MatrixWindow &src, const yra::MatrixWindow &dst)
      : channels_(src.sizes[1]),
        srcStep_(src.steps[1]),
        dstStep_(dst.steps[1]),
        inFours_(srcStep_ == sizeof(float) && dstStep_ == sizeof(float) ? channels_ / 4 * 4 : 0) {}

  void operator()(const Corners &corners, uint8_t *out) const {
    // Local copies, since writes through a byte pointer may alias the members and would force them
    // to be read again.
    const int64_t channels = channels_, srcStep = srcStep_, dstStep = dstStep_, inFours = inFours_;
    // Counts bytes, not channels: 7 channels give one step of 16 bytes, and the loop below takes
    // channels 4 to 6.
    for (int64_t at = 0; at < 4 * inFours; at += sizeof(Float4)) {
      Float4 sum = corners.fourValues(kBottomLeft, at) * corners.weight[kBottomLeft];
      for (const Corner k : kAdded) sum = fma4(corners.fourValues(k, at), splat(corners.weight[k]), sum);
      storeFloat4(reinterpret_cast<float *>(out + at), sum);
    }
    for (int64_t c = inFours; c < channels; ++c) yra::store(out + c * dstStep, corners.blend(c * srcStep));
  }

 private:
  int64_t channels_, srcStep_, dstStep_, inFours_;
};

}  // namespace

int AlgUtilsACCUnit::GridSample(const kepo_matrix_t *src_mat, uint32_t num, kepo_matrix_t *dst_mat,
                                const kepo_matrix_t *grid_mat, zqyra_alg_utils_gridsample_param_tag *) {
  return sampleGrids<BlendChannels>(YRA_HERE, src_mat, num, dst_mat, grid_mat);
}
