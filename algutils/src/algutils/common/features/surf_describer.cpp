/*
 * Gives keypoints a direction and a descriptor. For a keypoint whose window side is not zero,
 * wavelet responses on the integral image are summed in sectors to find the direction; then a
 * square window is sampled along it, shrunk to a small patch, and turned into gradient sums per
 * cell, scaled to unit length. The direction must come first, because sampling reads the angle. A
 * keypoint that cannot be handled gets size -1, which the caller uses to drop it. The window and
 * the taps belong to the job, so calls that share a job must not overlap in time.
 */
#include "algutils/src/algutils/common/features/surf_describer.h"

#include <cfloat>
#include <numeric>
#include <utility>

#include "algutils/src/algutils/common/features/haar.h"

namespace algutils {
namespace {

using namespace yra::features;
using yra::roundTo;

// A gradient needs a pixel and its right and lower neighbours, hence one less than the patch.
// kGradients must be a multiple of kCell, or the last cells would reach past the arrays.
constexpr int kGradients = kSurfPatch - 1, kCell = 5;
using Gradients = float[kGradients][kGradients];

constexpr int kWaveletBase = 4;
// Right half minus left half.
constexpr HaarBox kWaveletX[] = {{0, 0, 2, 4, -1}, {2, 0, 4, 4, 1}};
// Upper half minus lower half, so a picture that brightens upwards responds positively.
constexpr HaarBox kWaveletY[] = {{0, 0, 4, 2, 1}, {0, 2, 4, 4, -1}};

// The taps lie evenly about the centre, which for an even count falls between two of them: four
// taps sit at -1.5, -0.5, 0.5 and 1.5. Dividing by the sum makes the weights add up to 1.
template <int kTaps>
std::array<float, kTaps> makeGaussianKernel(double sigma) {
  std::array<float, kTaps> kernel;
  for (int k = 0; k < kTaps; ++k) {
    const double x = k - (kTaps - 1) * 0.5;
    kernel[k] = static_cast<float>(std::exp(-0.5 / (sigma * sigma) * x * x));
  }
  const double scale = 1 / std::accumulate(kernel.begin(), kernel.end(), 0.0);
  for (float &tap : kernel) tap = static_cast<float>(tap * scale);
  return kernel;
}

// The Gaussian scale that a filter size stands for.
float scaleOf(float size) {
  return size * 1.2f / 9;
}

float waveletSide(float size) {
  // Rounding before doubling keeps the side even, so both halves of a wavelet are equally large.
  // Size 9 has scale 1.2 and gives 2 * round(2.4) = 4; size 15 has scale 2 and gives 8.
  return 2 * std::round(2 * scaleOf(size));
}

// Sums of gradients in 72 sectors, which are 5 degrees apart and reach less than 30 degrees to either side.
class Sectors {
  using Vector = float __attribute__((vector_size(8)));

 public:
  void add(float x, float y) {
    // A full turn is added, so that the divisions round down.
    const int angle = roundTo<int32_t>(atan2deg(y, x)) + 360;
    // A gradient at 0 degrees becomes 360: first is 330 / 5 + 1 = 67 and count is 389 / 5 + 1 - 67
    // = 11, the sectors from -25 to 25 degrees.
    const int first = (angle - kReach) / kStep + 1, count = (angle + kReach - 1) / kStep + 1 - first;
    // Splits a run that passes the last sector: 11 sectors from 67 on become 67 to 71 and then 0
    // to 5.
    const int begin = first % kCount, beyond = std::max(begin + count - kCount, 0);
    for (int i = begin; i < begin + count - beyond; ++i) sums_[i] += Vector{x, y};
    for (int i = 0; i < beyond; ++i) sums_[i] += Vector{x, y};
  }
  // The direction of the longest sum. The gradients' y points up, the angle's down, as the picture's does.
  float dominantDirection() const {
    // Squared lengths are enough for comparing. The first of equal sums wins, and if all are zero
    // the direction is 0 degrees.
    float best = 0, bestX = 0, bestY = 0;
    for (const Vector sum : sums_) {
      const float x = sum[0], y = sum[1];
      const float length = y * y + x * x;
      if (length > best) std::tie(best, bestX, bestY) = std::tuple(length, x, y);
    }
    return atan2deg(-bestY, bestX);
  }

 private:
  static constexpr int kStep = 5, kReach = 30, kCount = 360 / kStep;
  Vector sums_[kCount] = {};
};

// Takes 64 bits because window coordinates far from the picture may leave the range of an int.
int clampIndex(int64_t index, int count) {
  return static_cast<int>(std::clamp<int64_t>(index, 0, count - 1));
}

// Bilinear inside the picture, the nearest pixel outside.
uint8_t sampleAt(const Mat &image, double x, double y) {
  // Interpolation also reads the next column and row, so the last ones take the nearest pixel.
  // Written as a negation, the test sends a NaN this way too.
  if (!(x >= 0 && x < image.cols - 1 && y >= 0 && y < image.rows - 1))
    return image.row(clampIndex(roundTo<int32_t>(y), image.rows))[clampIndex(roundTo<int32_t>(x), image.cols)];
  const int ix = static_cast<int>(x), iy = static_cast<int>(y);
  const auto a = static_cast<float>(x - ix), b = static_cast<float>(y - iy);
  const uint8_t *const top = image.row(iy) + ix, *const bottom = top + image.step;
  const float value = top[1] * a * (1 - b) + top[0] * (1 - a) * (1 - b) + bottom[0] * (1 - a) * b + bottom[1] * a * b;
  return static_cast<uint8_t>(value + 0.5);  // exact in a double
}

// Answers the number of taps: at most twice the source size, by growing destination.
int buildAreaResizeTable(int sourceSize, int destinationSize, AreaTap *table, double scale) {
  AreaTap *tap = table;
  // Three pixels reduced to two have scale 1.5: destination 0 takes source 0 with weight 2/3 and
  // source 1 with 1/3, destination 1 takes source 1 with 1/3 and source 2 with 2/3.
  for (int d = 0; d < destinationSize; ++d) {
    const double from = d * scale, to = from + scale, cell = std::min(scale, sourceSize - from);
    // Rounding to float first absorbs the small error of d * scale, so a bound just below a whole
    // number counts as that number. Slivers up to 0.001 of a pixel are left out below for the same
    // reason.
    const int last = std::min(static_cast<int>(std::floor(static_cast<float>(to))), sourceSize - 1);
    const int first = std::min(static_cast<int>(std::ceil(static_cast<float>(from))), last);
    if (first - from > 0.001) *tap++ = {first - 1, d, static_cast<float>((first - from) / cell)};
    for (int s = first; s < last; ++s) *tap++ = {s, d, static_cast<float>(1 / cell)};
    if (to - last > 0.001) *tap++ = {last, d, static_cast<float>(std::min({to - last, 1.0, cell}) / cell)};
  }
  return static_cast<int>(tap - table);
}

// For a window side that is a multiple of kSurfPatch. Twice the patch size averages blocks of 2 by
// 2 with scale 1/4; an equal size copies the pixels.
void averageBlocks(const Mat &window, const Mat &patch) {
  const int side = window.cols / kSurfPatch;
  const float scale = 1.0f / static_cast<float>(side * side);
  for (int r = 0; r < kSurfPatch; ++r) {
    uint32_t sums[kSurfPatch] = {};
    for (int y = r * side; y < (r + 1) * side; ++y) {
      for (int x = 0; x < side; ++x) {
        for (int c = 0; c < kSurfPatch; ++c) sums[c] += window.row(y)[c * side + x];
      }
    }
    for (int c = 0; c < kSurfPatch; ++c) patch.row(r)[c] = roundTo<uint8_t>(static_cast<float>(sums[c]) * scale);
  }
}

// The window is square, so one table serves rows and columns.
void averageAreas(const Mat &window, const Mat &patch, AreaTap *taps) {
  const AreaTap *const end =
      taps + buildAreaResizeTable(window.cols, kSurfPatch, taps, static_cast<double>(window.cols) / kSurfPatch);
  float sums[kSurfPatch] = {}, reduced[kSurfPatch] = {};
  int reducedRow = -1;
  for (const AreaTap *y = taps; y != end; ++y) {
    // Two destination rows can share a source row, whose taps are then neighbours in the table.
    // The row reduced last is kept, so it is not reduced twice.
    if (y->source != reducedRow) {
      reducedRow = y->source;
      const uint8_t *const pixels = window.row(reducedRow);
      std::fill_n(reduced, kSurfPatch, 0.0f);
      for (const AreaTap *x = taps; x != end; ++x) reduced[x->destination] += x->weight * pixels[x->source];
    }
    for (int c = 0; c < kSurfPatch; ++c) sums[c] += reduced[c] * y->weight;
    // The table is ordered by destination, so a patch row is complete when the next tap belongs to
    // another one. Writing it also clears the sums for the next row.
    if (y + 1 != end && y[1].destination == y->destination) continue;
    uint8_t *const row = patch.row(y->destination);
    for (int c = 0; c < kSurfPatch; ++c) row[c] = roundTo<uint8_t>(std::exchange(sums[c], 0));
  }
}

// Σdx, Σdy, Σ|dx|, Σ|dy|
void sumCell(const Gradients &dx, const Gradients &dy, int top, int left, float *values) {
  float sums[4] = {};
  for (int r = top; r < top + kCell; ++r) {
    for (int c = left; c < left + kCell; ++c) {
      sums[0] += dx[r][c];
      sums[1] += dy[r][c];
      sums[2] += std::abs(dx[r][c]);
      sums[3] += std::abs(dy[r][c]);
    }
  }
  std::copy_n(sums, 4, values);
}

// Σdx and Σ|dx| for either sign of dy, then Σdy and Σ|dy| for either sign of dx.
void sumCellBySigns(const Gradients &dx, const Gradients &dy, int top, int left, float *values) {
  std::fill_n(values, 8, 0.0f);
  for (int r = top; r < top + kCell; ++r) {
    for (int c = left; c < left + kCell; ++c) {
      // Zero counts as positive. A gradient of dx = 3, dy = -2 adds 3 to values 2 and 3, -2 to
      // value 4 and 2 to value 5.
      float *const ofX = values + (dy[r][c] >= 0 ? 0 : 2), *const ofY = values + (dx[r][c] >= 0 ? 4 : 6);
      ofX[0] += dx[r][c];
      ofX[1] += std::abs(dx[r][c]);
      ofY[0] += dy[r][c];
      ofY[1] += std::abs(dy[r][c]);
    }
  }
}

void normalise(float *values, int count) {
  double squares = 0;
  for (int i = 0; i < count; ++i) squares += values[i] * values[i];
  // The epsilon avoids a division by zero: a flat patch keeps a descriptor of zeros.
  const auto scale = static_cast<float>(1 / (std::sqrt(squares) + FLT_EPSILON));
  for (int i = 0; i < count; ++i) values[i] *= scale;
}

}  // namespace

// Both weight tables are computed once here and serve all keypoints. The orientation samples are
// the 113 points of a 13 by 13 grid within 6 steps of the centre; orient spreads them by the
// keypoint's scale.
SURFInvoker::SURFInvoker(const SurfDescription &job, KeyPoint *keypoints) : job_(job), keypoints_(keypoints) {
  constexpr int kRadius = 6;
  const auto wide = makeGaussianKernel<2 * kRadius + 1>(2.5);
  OrientationSample *sample = orientationSamples_.data();
  for (int x = -kRadius; x <= kRadius; ++x) {
    for (int y = -kRadius; y <= kRadius; ++y) {
      if (x * x + y * y <= kRadius * kRadius)
        *sample++ = {static_cast<float>(x), static_cast<float>(y), wide[x + kRadius] * wide[y + kRadius]};
    }
  }
  const auto weights = makeGaussianKernel<kGradients>(3.3f);
  for (int r = 0; r < kGradients; ++r) {
    for (int c = 0; c < kGradients; ++c) descriptorWeights_[r][c] = weights[c] * weights[r];
  }
}

// The side of the square to sample, or 0 when the scale is below 1 (a size under about 7.5) or the
// wavelet is larger than the integral image. SurfRun::takeMemory sizes the window and the taps
// with this same function, so a change here carries over to both.
int SURFInvoker::windowSide(float size, const Mat &sum) {
  const float side = scaleOf(size) * kSurfPatch;
  const bool fits = side >= kSurfPatch && waveletSide(size) <= static_cast<float>(std::min(sum.rows, sum.cols));
  return fits ? static_cast<int>(side) : 0;
}

// The descriptor goes to row k, the keypoint's own index, so the caller must move a keypoint to
// its final place before this call.
void SURFInvoker::operator()(const Range &range) const {
  for (int k = range.start; k < range.end; ++k) {
    KeyPoint &keypoint = keypoints_[k];
    const int side = windowSide(keypoint.size, job_.sum);
    if (side == 0 || !orient(keypoint)) {
      keypoint.size = -1;
    } else if (job_.descriptors.data) {
      describe(keypoint, side, job_.descriptors.row<float>(k));
    }
  }
}

// False when no wavelet around the keypoint lies in the picture.
bool SURFInvoker::orient(KeyPoint &keypoint) const {
  // The angle of an upright keypoint. It makes the oriented sampling run along the same axes as
  // sampleUprightPatch.
  keypoint.angle = 270;
  if (job_.upright) return true;
  const Mat &sum = job_.sum;
  const auto side = static_cast<int>(waveletSide(keypoint.size));
  // From the centre of the wavelet to the centre of its first pixel: 1.5 for a side of 4.
  const float scale = scaleOf(keypoint.size), toCorner = (side - 1) * 0.5f;
  const auto waveletX = scaleHaarPattern(kWaveletX, kWaveletBase, side, sum.cols);
  const auto waveletY = scaleHaarPattern(kWaveletY, kWaveletBase, side, sum.cols);
  Sectors sectors;
  bool sampled = false;
  for (const OrientationSample &sample : orientationSamples_) {
    const int x = roundTo<int32_t>(std::fma(sample.x, scale, keypoint.x) - toCorner);
    const int y = roundTo<int32_t>(std::fma(sample.y, scale, keypoint.y) - toCorner);
    // The far corners of the boxes are read at y + side and x + side, which must still be inside
    // the integral image. Samples beyond are skipped, so near a border the direction rests on
    // fewer of them.
    if (y < 0 || y >= sum.rows - side || x < 0 || x >= sum.cols - side) continue;
    const uint32_t *const origin = sum.row<uint32_t>(y) + x;
    sectors.add(boxResponse(waveletX, origin) * sample.weight, boxResponse(waveletY, origin) * sample.weight);
    sampled = true;
  }
  keypoint.angle = sectors.dominantDirection();
  return sampled;
}

void SURFInvoker::describe(const KeyPoint &keypoint, int side, float *descriptor) const {
  if (job_.upright) {
    sampleUprightPatch(job_.window, side, keypoint);
  } else {
    // The sine is negated because angles turn with y upwards while the picture's y grows
    // downwards.
    const float radians = keypoint.angle * kRadiansPerDegree;
    sampleOrientedPatch(job_.window, side, keypoint, -std::sin(radians), std::cos(radians));
  }
  uint8_t p[kSurfPatch][kSurfPatch];
  describePatch({side, side, KEPO_MATRIX_8U, job_.window, side},
                {kSurfPatch, kSurfPatch, KEPO_MATRIX_8U, &p[0][0], kSurfPatch});

  Gradients dx, dy;
  for (int r = 0; r < kGradients; ++r) {
    for (int c = 0; c < kGradients; ++c) {
      // The sum of two neighbouring differences. Rows of 10, 20 and 10, 20 give dx = 20 and dy = 0
      // before the Gaussian weight, which favours the middle of the patch.
      dx[r][c] = static_cast<float>(p[r][c + 1] - p[r][c] + p[r + 1][c + 1] - p[r + 1][c]) * descriptorWeights_[r][c];
      dy[r][c] = static_cast<float>(p[r + 1][c] - p[r][c] + p[r + 1][c + 1] - p[r][c + 1]) * descriptorWeights_[r][c];
    }
  }
  float *values = descriptor;
  // Cells are written row by row, with 8 values each when extended and 4 otherwise; the distance
  // that values has moved is then the descriptor's length.
  for (int top = 0; top < kGradients; top += kCell) {
    for (int left = 0; left < kGradients; left += kCell, values += job_.extended ? 8 : 4)
      (job_.extended ? sumCellBySigns : sumCell)(dx, dy, top, left, values);
  }
  normalise(descriptor, static_cast<int>(values - descriptor));
}

// The rows of the window are columns of the picture, read upwards.
void SURFInvoker::sampleUprightPatch(uint8_t *window, int side, const KeyPoint &keypoint) const {
  const Mat image = job_.image;
  const float toCorner = (side - 1) * 0.5f;
  // Window row i is picture column left + i, and window column j is picture row bottom - j.
  // Outside the picture the clamped index repeats the border pixels.
  const int64_t left = roundTo<int32_t>(keypoint.x - toCorner), bottom = roundTo<int32_t>(keypoint.y + toCorner);
  for (int64_t j = 0; j < side; ++j) {
    const uint8_t *const row = image.row(clampIndex(bottom - j, image.rows));
    for (int64_t i = 0; i < side; ++i) window[i * side + j] = row[clampIndex(left + i, image.cols)];
  }
}

// The position of the window's first pixel. For sin_dir 1 and cos_dir 0 it is half a side left of
// the keypoint and half a side below it, the corner where sampleUprightPatch starts.
SURFInvoker::Corner SURFInvoker::cornerOf(int side, const KeyPoint &keypoint, float sin_dir, float cos_dir) {
  const float offset = -(side - 1) * 0.5f;
  return {std::fma(offset, sin_dir, std::fma(offset, cos_dir, keypoint.x)),
          std::fma(offset, cos_dir, std::fma(-offset, sin_dir, keypoint.y))};
}

void SURFInvoker::sampleOrientedPatch(uint8_t *window, int side, const KeyPoint &keypoint, float sin_dir,
                                      float cos_dir) const {
  const Mat image = job_.image;
  Corner start = cornerOf(side, keypoint, sin_dir, cos_dir);
  // A new window row moves by (sin_dir, cos_dir) and a new column by (cos_dir, -sin_dir). These
  // steps are perpendicular and one pixel long, so the window is turned but not scaled.
  for (int i = 0; i < side; ++i, start.x += sin_dir, start.y += cos_dir) {
    double x = start.x, y = start.y;
    for (int j = 0; j < side; ++j, x += cos_dir, y -= sin_dir) *window++ = sampleAt(image, x, y);
  }
}

void SURFInvoker::describePatch(const Mat &window, const Mat &patch) const {
  // Whole blocks need no fractional weights and no table; other sides share border pixels between
  // neighbouring patch pixels.
  if (window.cols % kSurfPatch == 0) return averageBlocks(window, patch);
  averageAreas(window, patch, job_.taps);
}

}  // namespace algutils
