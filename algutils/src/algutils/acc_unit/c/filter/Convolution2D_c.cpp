// The grouped convolution of N x C x H x W tensors of any storage order. Each sum takes its taps by input channel,
// kernel row and kernel column; those of a block of neighbouring columns stay in registers meanwhile.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;

struct Range {
  int64_t begin, end;
};

// Output position o and tap k meet at input position o * stride + k * dilation - pad.
struct Axis {
  Axis(int padding, int step, int spacing) : pad(padding), stride(std::max(step, 1)), dilation(std::max(spacing, 1)) {}

  int64_t input(int64_t output, int64_t tap) const { return output * stride + tap * dilation - pad; }
  // Of so many taps, those that lie inside an input of the given length.
  Range tapsInside(int64_t output, int taps, int length) const {
    return inside(input(output, 0), dilation, taps, length);
  }
  // Of so many output positions, those at which a tap does.
  Range outputsInside(int64_t tap, int outputs, int length) const {
    return inside(input(0, tap), stride, outputs, length);
  }

  static Range inside(int64_t first, int64_t step, int64_t count, int64_t length) {
    const auto stepsTo = [&](int64_t position) {
      return std::min(position <= first ? 0 : (position - first + step - 1) / step, count);
    };
    return {stepsTo(0), stepsTo(length)};
  }

  int64_t pad, stride, dilation;
};

// One row of one output channel.
struct OutputRow {
  int image, channel, y;
  int firstInput;  // channel
  Range kernelRows;
  float scale, bias;
};

using Adjacent = std::integral_constant<int64_t, sizeof(float)>;

struct Convolution {
  // kBlock columns from x on, by the kernel columns that lie inside for all of them. The steps are those from one
  // output column to the next, in the input and in the output.
  template <int kBlock, class Step>
  void fillBlock(const OutputRow &row, int64_t x, Range kernelCols, Step inputStep, Step outputStep) const {
    float sums[kBlock] = {};
    for (int c = 0; c < weights.size(1); ++c) {
      for (int64_t ky = row.kernelRows.begin; ky < row.kernelRows.end; ++ky) {
        const uint8_t *const inputs = input.at(row.image, row.firstInput + c, down.input(row.y, ky));
        const uint8_t *const taps = weights.at(row.channel, c, ky);
        for (int64_t kx = kernelCols.begin; kx < kernelCols.end; ++kx) {
          const uint8_t *const from = inputs + across.input(x, kx) * input.step(3);
          const float weight = load<float>(taps + kx * weights.step(3));
#pragma GCC unroll 64
          for (int k = 0; k < kBlock; ++k) sums[k] = std::fma(load<float>(from + k * inputStep), weight, sums[k]);
        }
      }
    }
    uint8_t *const to = output.at(row.image, row.channel, row.y, x);
    const float scale = row.scale, bias = row.bias;
#pragma GCC unroll 64
    for (int k = 0; k < kBlock; ++k) store(to + k * outputStep, std::fma(scale, sums[k], bias));
  }

  // At least kBlock columns for which the whole kernel row is inside. The last block overlaps the one before.
  template <int kBlock, class Step>
  void fillBlocks(const OutputRow &row, Range columns, Step inputStep, Step outputStep) const {
    for (int64_t x = columns.begin; x < columns.end; x += kBlock) {
      fillBlock<kBlock>(row, std::min(x, columns.end - kBlock), {0, weights.size(3)}, inputStep, outputStep);
    }
  }

  void fillRow(const OutputRow &row) const {
    constexpr int kWide = 64, kNarrow = 8;
    const int cols = output.size(3), taps = weights.size(3), width = input.size(3);
    const int64_t inputStep = across.stride * input.step(3), outputStep = output.step(3);
    const bool adjacent = inputStep == Adjacent{} && outputStep == Adjacent{};
    Range inner{across.outputsInside(0, cols, width).begin, across.outputsInside(taps - 1, cols, width).end};
    if (inner.end - inner.begin < kNarrow) {
      inner = {0, 0};
    } else if (!adjacent) {
      fillBlocks<kNarrow>(row, inner, inputStep, outputStep);
    } else if (inner.end - inner.begin < kWide) {
      fillBlocks<kNarrow>(row, inner, Adjacent{}, Adjacent{});
    } else {
      fillBlocks<kWide>(row, inner, Adjacent{}, Adjacent{});
    }
    for (const Range edge : {Range{0, inner.begin}, Range{inner.end, cols}}) {
      for (int64_t x = edge.begin; x < edge.end; ++x) fillBlock<1>(row, x, across.tapsInside(x, taps, width), 0, 0);
    }
  }

  void fillChannel(int image, int channel, float scale, float bias) const {
    const int firstInput = channel / (output.size(1) / groups) * weights.size(1);
    for (int y = 0; y < output.size(2); ++y) {
      fillRow({image, channel, y, firstInput, down.tapsInside(y, weights.size(2), input.size(2)), scale, bias});
    }
  }

  MatrixView<const uint8_t> input, weights;
  MatrixView<uint8_t> output;
  Axis down, across;
  int groups;
};

}  // namespace

int AlgUtilsACCUnit::Convolution2D(kepo_matrix_t input, kepo_matrix_t output, kepo_matrix_t weight, kepo_matrix_t scale,
                                   kepo_matrix_t bias, zqyra_alg_utils_conv2d_param_tag *ctrl) {
  const auto read = [](kepo_matrix_t matrix) {
    return matrix ? openMatrix(matrix, Access::read, Extent::whole) : MatrixWindow{};
  };
  for (const kepo_matrix_t matrix : {input, output, weight, scale, bias}) {
    if (matrix && KEPO_Matrix_Type(matrix) != KEPO_MATRIX_32F) return -3;
  }
  const MatrixWindow from = read(input), taps = read(weight), scales = read(scale), biases = read(bias);
  const MatrixWindow to = openMatrix(output, Access::write, Extent::whole);
  if (!from.data || !taps.data || !to.data || (scale && !scales.data) || (bias && !biases.data)) return -1;
  for (const MatrixWindow *operand : {&from, &taps, &scales, &biases}) ALG_CHECK(!filter::overlap(*operand, to));
  const ActiveRange images = activeRange(input, 0);
  ALG_CHECK_STATUS(KEPO_Matrix_SetActiveRange(output, 0, images.start, images.length));

  const Convolution convolution{MatrixView<const uint8_t>(from),
                                MatrixView<const uint8_t>(taps),
                                MatrixView<uint8_t>(to),
                                {ctrl->pad_h, ctrl->stride_h, ctrl->dilation_h},
                                {ctrl->pad_w, ctrl->stride_w, ctrl->dilation_w},
                                std::max(ctrl->group_num, 1)};
  for (int image = images.start; image < images.start + images.length; ++image) {
    for (int channel = 0; channel < to.sizes[1]; ++channel) {
      convolution.fillChannel(image, channel, scale ? load<float>(scales.data + channel * scales.steps[0]) : 1,
                              bias ? load<float>(biases.data + channel * biases.steps[0]) : 0);
    }
  }
  return 0;
}
