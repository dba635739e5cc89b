// The grouped convolution of N x C x H x W tensors of any storage order, a strip of an output row at a time. Each sum
// takes its taps by input channel, kernel row and kernel column.
#include <array>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace {

using namespace yra;

constexpr int kStrip = 2048;

// Output position o and tap k meet at input position o * stride + k * dilation - pad.
struct Axis {
  Axis(int padding, int step, int spacing) : pad(padding), stride(std::max(step, 1)), dilation(std::max(spacing, 1)) {}

  int64_t input(int64_t output, int64_t tap) const { return output * stride + tap * dilation - pad; }
  // The first output position at which the tap has reached an input position.
  int64_t firstAt(int64_t position, int64_t tap) const {
    const int64_t distance = std::max<int64_t>(position - input(0, tap), 0);
    return stride == 1 ? distance : (distance + stride - 1) / stride;
  }

  int64_t pad, stride, dilation;
};

// kTaps neighbouring taps of a kernel row, whose inputs are `spacing` bytes apart.
template <int kTaps>
void accumulate(const uint8_t *inputs, int64_t step, int64_t spacing, const std::array<float, kTaps> weights,
                float *__restrict sums, int64_t count) {
  const auto run = [&](auto inputStep) {
    for (int64_t x = 0; x < count; ++x) {
      float sum = sums[x];
      for (int k = 0; k < kTaps; ++k)
        sum = std::fma(load<float>(inputs + k * spacing + x * inputStep), weights[k], sum);
      sums[x] = sum;
    }
  };
  step == sizeof(float) ? run(std::integral_constant<int64_t, sizeof(float)>{}) : run(step);
}

void finish(const float *__restrict sums, int count, float scale, float bias, uint8_t *outputs, int64_t step) {
  if (step == sizeof(float)) {
    for (int x = 0; x < count; ++x) store(outputs + x * sizeof(float), std::fma(scale, sums[x], bias));
  } else {
    for (int x = 0; x < count; ++x) store(outputs + x * step, std::fma(scale, sums[x], bias));
  }
}

struct Convolution {
  // Some output columns, and the rows of the input and the weights that are added to them.
  struct Strip {
    int64_t begin, end;
    float *sums;  // of column begin
    const uint8_t *inputs, *weights;
  };

  // Taps from kx on, to the columns from begin up to end, where all of them must lie inside the input.
  template <int kTaps>
  void add(const Strip &strip, int kx, int64_t begin, int64_t end) const {
    if (begin >= end) return;
    std::array<float, kTaps> taps;
    for (int k = 0; k < kTaps; ++k) taps[k] = load<float>(strip.weights + (kx + k) * weights.step(3));
    accumulate<kTaps>(strip.inputs + across.input(begin, kx) * input.step(3), across.stride * input.step(3),
                      across.dilation * input.step(3), taps, strip.sums + (begin - strip.begin), end - begin);
  }

  // Three taps in one pass where all three are inside, and each alone in its other columns.
  void addKernelRow(const Strip &strip) const {
    const auto column = [&](int position, int kx) {
      return std::clamp(across.firstAt(position, kx), strip.begin, strip.end);
    };
    const int width = input.size(3);
    int kx = 0;
    for (; kx + 3 <= weights.size(3) && column(0, kx) < column(width, kx + 2); kx += 3) {
      const int64_t begin = column(0, kx), end = column(width, kx + 2);
      add<3>(strip, kx, begin, end);
      for (int k = kx; k < kx + 3; ++k) {
        add<1>(strip, k, column(0, k), begin);
        add<1>(strip, k, end, column(width, k));
      }
    }
    for (; kx < weights.size(3); ++kx) add<1>(strip, kx, column(0, kx), column(width, kx));
  }

  // Columns from `first` on, of row y of an output channel.
  void sumStrip(int image, int channel, int y, int64_t first, int count, float *sums) const {
    std::fill_n(sums, count, 0.0f);
    const int firstInput = channel / (output.size(1) / groups) * weights.size(1);
    for (int c = 0; c < weights.size(1); ++c) {
      for (int ky = 0; ky < weights.size(2); ++ky) {
        const int64_t row = down.input(y, ky);
        if (row < 0 || row >= input.size(2)) continue;
        addKernelRow({first, first + count, sums, input.at(image, firstInput + c, row), weights.at(channel, c, ky)});
      }
    }
  }

  void fillChannel(int image, int channel, float scale, float bias) const {
    for (int y = 0; y < output.size(2); ++y) {
      for (int64_t x = 0; x < output.size(3); x += kStrip) {
        const int count = static_cast<int>(std::min<int64_t>(output.size(3) - x, kStrip));
        alignas(64) float sums[kStrip];
        sumStrip(image, channel, y, x, count, sums);
        finish(sums, count, scale, bias, output.at(image, channel, y, x), output.step(3));
      }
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
