// What the units share of the edge map of number plates: where the planes of a batch lie, and how the magnitudes of
// the gradient are brought into the range of the result.
#pragma once

#include <cfloat>
#include <cmath>

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/include/records/feature.h"

namespace yra::plate_edge {

constexpr float kRedWeight = 0.299f, kGreenWeight = 0.587f, kBlueWeight = 0.114f;

inline float grayOf(float red, float green, float blue) {
  return kRedWeight * red + kGreenWeight * green + kBlueWeight * blue;
}

// At row[1].
inline float magnitudeAt(const float *above, const float *row, const float *below) {
  const float gy = above[1] - below[1], gx = row[0] - row[2];
  return std::sqrt(gy * gy + gx * gx);
}

struct Plane {
  uint8_t *data;
  int64_t rowStep, colStep;  // bytes

  uint8_t *row(int64_t y) const { return data + y * rowStep; }
};

// One image of the batch. Where the edges come from a single plane, all three colours are that plane.
struct Image {
  Plane red, green, blue;
  Plane edges;
};

// Of the magnitudes inside an image's frame.
struct Range {
  float min = FLT_MAX, max = 0;
};

// A result is (magnitude - offset) * scale, held between low and high.
struct Scaling {
  float offset, scale;
  float low, high;

  template <class T>
  T apply(float magnitude) const {
    const float value = (magnitude - offset) * scale;
    if constexpr (std::is_integral_v<T>) return saturate<T>(value);
    const float raised = select(value > low, value, low);
    return select(raised < high, raised, high);
  }
};

class Batch {
 public:
  // Announces the accesses. False when one is refused, and for bytes without a source.
  bool open(kepo_matrix_t src, kepo_matrix_t dst, const zqyra_alg_utils_plate_gray_edge_param_tag &ctrl);

  int width() const { return dst_.sizes[3]; }
  int height() const { return dst_.sizes[2]; }
  bool holdsFloats() const { return dst_.type == KEPO_MATRIX_32F; }
  bool isColoured() const;
  bool hasDenseRows() const;
  Scaling scalingFor(Range range) const;

  // For each active image: copies the colours where the result has room for them, calls fillInterior(image) if there is
  // an interior, and clears the frame of one pixel around it.
  template <class Fill>
  void forEachImage(const Fill &fillInterior) const {
    for (int n = images_.start; n < images_.start + images_.length; ++n) {
      const Image image = imageAt(n);
      copyColours(n);
      if (width() > 2 && height() > 2) fillInterior(image);
      clearFrame(image.edges);
    }
  }

 private:
  Image imageAt(int n) const;
  void copyColours(int n) const;
  void clearFrame(const Plane &plane) const;

  MatrixWindow src_, dst_;
  ActiveRange images_;
  zqyra_alg_utils_plate_gray_edge_param_tag ctrl_{};
};

}  // namespace yra::plate_edge
