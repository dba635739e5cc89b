// What happens to the colours of a quad between reading and writing it.
#pragma once

#include "algutils/include/rgb_yuv.h"
#include "algutils/src/imgpreprocess/common/quad.h"

namespace yra {

// The matrix is copied once when the step is built, and the call changes nothing in it, so one
// step serves all rows of a picture.
class ToRgb {
 public:
  explicit ToRgb(CscSet set) : lumaOffset_(lumaOffset(set)) { memcpy(matrix_, yuv2rgb_coef[set], sizeof matrix_); }

  Quad operator()(const Quad &yuv) const {
    Quad rgb;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      // Y loses the offset of its set, and U and V are centred on zero before the matrix is
      // applied; grey has zero for both.
      const float y = static_cast<int>(yuv.channel[0][i]) - lumaOffset_;
      const float u = static_cast<int>(yuv.channel[1][i]) - kChromaOffset;
      const float v = static_cast<int>(yuv.channel[2][i]) - kChromaOffset;
      rgb.channel[0][i] = sampleOf(redOf(matrix_, y, u, v));
      rgb.channel[1][i] = sampleOf(greenOf(matrix_, y, u, v));
      rgb.channel[2][i] = sampleOf(blueOf(matrix_, y, u, v));
    }
    return rgb;
  }

 private:
  float matrix_[3][4];
  float lumaOffset_;
};

// The counterpart of ToRgb, with the coefficients for the other direction and the same use: build
// it once, then call it for each quad.
class ToYuv {
 public:
  explicit ToYuv(CscSet set) { memcpy(matrix_, rgb2yuv_coef[set], sizeof matrix_); }

  Quad operator()(const Quad &rgb) const {
    Quad yuv;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i) {
      const float r = static_cast<int>(rgb.channel[0][i]), g = static_cast<int>(rgb.channel[1][i]),
                  b = static_cast<int>(rgb.channel[2][i]);
      // No matrix lets Y leave the range of a sample.
      yuv.channel[0][i] = static_cast<int>(yuvChannel(matrix_[0], r, g, b));
      // U and V go through sampleOf, unlike Y, because they are not covered by the promise above.
      yuv.channel[1][i] = sampleOf(yuvChannel(matrix_[1], r, g, b));
      yuv.channel[2][i] = sampleOf(yuvChannel(matrix_[2], r, g, b));
    }
    return yuv;
  }

 private:
  float matrix_[3][4];
};

// For conversions that only move samples. It returns its argument by reference, so the result
// lives only as long as the quad passed in.
struct Keep {
  const Quad &operator()(const Quad &quad) const { return quad; }
};

}  // namespace yra
