// 8-bit RGB or BGR pixels to CIE Lab and to HSV, and HSV back to them.
#include <array>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"

namespace {

using yra::saturate;
using Pixel = std::array<uint8_t, 3>;
using Source = yra::MatrixView<const uint8_t>;
using Destination = yra::MatrixView<uint8_t>;

// Weights and quotients carry 12 fraction bits; adding kHalf before the shift rounds to the
// nearest integer instead of down.
constexpr int kShift = 12, kHalf = 1 << (kShift - 1);

// The two may be one matrix.
template <class Convert>
void convertPixels(const Source &src, const Destination &dst, const Convert convert) {
  const int cols = src.cols();
  for (int y = 0; y < src.rows(); ++y) {
    const uint8_t *from = src.row(y);
    uint8_t *to = dst.row(y);
    for (int x = 0; x < cols; ++x, from += 3, to += 3) {
      const Pixel pixel = convert(Pixel{from[0], from[1], from[2]});
      for (int c = 0; c < 3; ++c) to[c] = pixel[c];
    }
  }
}

// ---- Lab

constexpr float kRgbToXyz[] = {0.412453f, 0.357580f, 0.180423f, 0.212671f, 0.715160f,
                               0.072169f, 0.019334f, 0.119193f, 0.950227f};
// The default rows each add up to the white value of the same index, so after the division a white
// pixel gives about 1.0 in X, Y and Z.
constexpr float kD65[] = {0.950456f, 1.0f, 1.088754f};

struct LabTables {
  // Entry i stands for i / 2040, so the table reaches about 1.5 and leaves room above white for
  // matrices whose rows add up to more than one.
  static constexpr int kRoots = 3072;
  uint16_t gamma[256];        // sRGB to linear light, of which white has 2040
  uint16_t cubeRoot[kRoots];  // with 15 fraction bits

  LabTables() {
    for (int i = 0; i < 256; ++i) {
      const double x = static_cast<float>(i) / 255.f;
      const double linear = x <= 0.04045 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
      gamma[i] = yra::roundTo<uint16_t>(static_cast<float>(linear) * 2040.f);
    }
    for (int i = 0; i < kRoots; ++i) {
      const float x = static_cast<float>(i) * 0.0004901961f;
      // Near black the cube root is replaced by a straight line, which here covers entries 0 to
      // 18, as 18 / 2040 is 0.00882.
      const float root = x < 0.008856f ? std::fma(x, 7.787f, 0.13793103f) : std::pow(x, 0.33333334f);
      cubeRoot[i] = yra::roundTo<uint16_t>(root * 32768.f);
    }
  }
};

// The rows X, Y and Z relative to the white point, in fixed point and in the order of the source's channels.
bool quantize(const float *matrix, const float *white, int blue, int (&weights)[3][3]) {
  // With blue at 2 (RGB) the places are 0, 1, 2; with blue at 0 (BGR) they are 2, 1, 0.
  const int places[] = {blue ^ 2, 1, blue};
  for (int r = 0; r < 3; ++r) {
    // 64 bits, so that three huge weights cannot wrap round and slip under the limit below.
    int64_t sum = 0;
    for (int c = 0; c < 3; ++c) {
      const float scaled = matrix[3 * r + c] * (1 << kShift) / white[r];
      const int weight = yra::roundTo<int32_t>(scaled);
      // A zero in the white point gives infinity or NaN and is refused here. Negative weights are
      // refused because they could lead to a negative index into cubeRoot.
      if (!std::isfinite(scaled) || weight < 0) return false;
      sum += weights[r][places[c]] = weight;
    }
    // A row must stay below 2.0, that is 8192. The largest sum of products is then 8191 * 2040,
    // about 16.7 million, which fits an int.
    if (sum >= 2 << kShift) return false;
  }
  return true;
}

int rgb2lab_8u(const Source &src, const Destination &dst, int blue, const float *coeffs, const float *whitepoint) {
  // Built once, on the first call, and shared by later ones; being static, it is used by the
  // lambda without being copied into it.
  static const LabTables tables;
  int weights[3][3];
  if (!quantize(coeffs ? coeffs : kRgbToXyz, whitepoint ? whitepoint : kD65, blue, weights)) return -1;
  convertPixels(src, dst, [=](Pixel pixel) {
    const int linear[] = {tables.gamma[pixel[0]], tables.gamma[pixel[1]], tables.gamma[pixel[2]]};
    const auto root = [&](const int(&row)[3]) -> int {
      // For white with the default matrix the weights add up to about 4096, so the index is 2040
      // and the root 32768, which is 1.0.
      const int index = (row[0] * linear[0] + row[1] * linear[1] + row[2] * linear[2] + kHalf) >> kShift;
      // Rows may add up to almost 2.0, which would give an index near 4080, so the end of the
      // table has to be enforced.
      return tables.cubeRoot[std::min(index, LabTables::kRoots - 1)];
    };
    const int x = root(weights[0]), y = root(weights[1]), z = root(weights[2]);
    constexpr int kNeutral = 4210688;  // 128.5 with 15 fraction bits
    // L is scaled to a byte: white has y = 32768 and gives 255, black has y = 4520 and gives 0.
    // For greys x, y and z are about equal, which leaves a and b at 128.
    return Pixel{saturate<uint8_t>((296 * y - 1320550) >> 15), saturate<uint8_t>((500 * (x - y) + kNeutral) >> 15),
                 saturate<uint8_t>((200 * (y - z) + kNeutral) >> 15)};
  });
  return 0;
}

// ---- HSV

using Quotients = std::array<int32_t, 256>;

// Entry i divides by i, in fixed point.
constexpr Quotients quotients(int dividend, int divisor) {
  Quotients table{};
  // Entry 0 stays zero, so black gets saturation 0 and every grey gets hue 0 without a test for
  // division by zero.
  for (int i = 1; i < 256; ++i) table[i] = (dividend << kShift) / (divisor * i);
  return table;
}
constexpr Quotients kSaturation = quotients(255, 1), kHue180 = quotients(180, 6), kHue256 = quotients(256, 6);

template <int kBlue>
void rgb2hsv_8u(const Source &src, const Destination &dst, bool hue_full_range) {
  const int32_t *const hues = (hue_full_range ? kHue256 : kHue180).data();
  const int circle = hue_full_range ? 256 : 180;
  convertPixels(src, dst, [=](Pixel pixel) {
    const int b = pixel[kBlue], g = pixel[1], r = pixel[kBlue ^ 2];
    const int value = std::max(std::max(r, b), g), spread = value - std::min(std::min(r, b), g);
    // Masks, since a branch on the largest channel is mispredicted at every other pixel.
    const int isRed = -(value == r), isBlue = -(value > g);
    // Hue is counted in sixths of the circle, each as long as spread: green starts at 2 and blue
    // at 4. isBlue only matters where red is not the largest, and a tie of green and blue counts
    // as green.
    const int others = ((r - g + 4 * spread) & isBlue) | ((b - r + 2 * spread) & ~isBlue);
    // Pure blue on the circle of 180: 4 * 255 = 1020, times hues[255] = 481, rounded and shifted,
    // gives 120.
    const int hue = ((((g - b) & isRed) | (others & ~isRed)) * hues[spread] + kHalf) >> kShift;
    // Red with more blue than green gives a negative hue, and the sign bits then add one full
    // circle: magenta goes from -30 to 150.
    return Pixel{saturate<uint8_t>(hue + (hue >> 31 & circle)),
                 static_cast<uint8_t>((spread * kSaturation[value] + kHalf) >> kShift), static_cast<uint8_t>(value)};
  });
}

template <int kBlue>
void hsv2rgb_8u(const Source &src, const Destination &dst, bool hue_full_range) {
  // For each sixth of the circle, the levels that blue, green and red take.
  static constexpr uint8_t kSectors[6][3] = {{1, 3, 0}, {1, 0, 2}, {3, 0, 1}, {0, 2, 1}, {0, 1, 3}, {2, 1, 0}};
  // Six divided by the circle, 6 / 256 or 6 / 180, so that the whole part of the angle is the
  // sector.
  const float hueScale = hue_full_range ? 0.0234375f : 0.033333335f;
  convertPixels(src, dst, [=](Pixel pixel) {
    const float s = pixel[1] * 0.003921569f, v = pixel[2] * 0.003921569f, angle = pixel[0] * hueScale;
    const int sixths = static_cast<int>(angle);
    const float h = angle - static_cast<float>(sixths);
    // In order: the full level, the lowest one, the one that falls through the sector and the one
    // that rises.
    const float levels[] = {v, v * (1 - s), v * std::fma(-s, h, 1.f), v * (1 - s * (1 - h))};
    // A hue byte of 255 on the circle of 180 gives 8.5 sixths, so taking six off once is enough to
    // wrap.
    const uint8_t *const sector = kSectors[sixths < 6 ? sixths : sixths - 6];
    const auto channel = [&](int c) { return saturate<uint8_t>(static_cast<int>(levels[sector[c]] * 255.f)); };
    // The sector lists blue, green, red; with kBlue at 2 the first byte written is therefore entry
    // 2, red.
    return Pixel{channel(kBlue), channel(1), channel(kBlue ^ 2)};
  });
}

int convert(const Source &src, const Destination &dst, const zqyra_alg_utils_cvt_color_param_tag &ctrl) {
  if (ctrl.code == ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB || ctrl.code == ZQYRA_ALG_UTILS_CVT_COLOR_BGR2LAB) {
    return rgb2lab_8u(src, dst, ctrl.code == ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB ? 2 : 0, ctrl.coeffs, ctrl.whitepoint);
  }
  constexpr std::array kByCode{rgb2hsv_8u<2>, rgb2hsv_8u<0>, hsv2rgb_8u<2>, hsv2rgb_8u<0>};
  // The subtraction needs the four HSV codes to be consecutive and in the order of the array, and
  // the range check in MatrixCvtColor keeps the index inside it.
  kByCode[ctrl.code - ZQYRA_ALG_UTILS_CVT_COLOR_RGB2HSV](src, dst, ctrl.hue_full_range != 0);
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::MatrixCvtColor(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                    zqyra_alg_utils_cvt_color_param_tag *ctrl) {
  ALG_CHECK(ctrl->code >= ZQYRA_ALG_UTILS_CVT_COLOR_RGB2LAB && ctrl->code <= ZQYRA_ALG_UTILS_CVT_COLOR_HSV2BGR);
  for (uint32_t i = 0; i < num; ++i) {
    const Source from = yra::readView<uint8_t>(src[i]);
    const Destination to = yra::writeView<uint8_t>(dst[i]);
    if (!from || !to) return -1;
    ALG_CHECK_STATUS(convert(from, to, *ctrl));
  }
  return 0;
}
