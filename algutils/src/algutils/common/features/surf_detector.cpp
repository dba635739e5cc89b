/*
 * Finds blobs in scale space in two passes over one HessianStack. The builder slides box filters
 * over the integral image and writes each layer's determinant and trace. The finder then marks the
 * peaks within a layer, tests them against the layers below and above, and fits a parabola to
 * place them between cells. The layers next to a searched one must therefore be built before it is
 * searched. Both passes use the stack's workRows as scratch, and the finder appends to a shared
 * list without a lock, so ranges over one stack must not run at the same time.
 */
#include "algutils/src/algutils/common/features/surf_detector.h"

#include <Eigen/LU>

#include "algutils/src/algutils/common/features/haar.h"

namespace algutils {
namespace {

using namespace yra::features;

// Each box is two corners, the second exclusive, and a weight, on the grid of 9. Weights of 1, -2
// and 1 over equal areas cancel, so even brightness gives no response.
constexpr HaarBox kDx[] = {{0, 2, 3, 7, 1}, {3, 2, 6, 7, -2}, {6, 2, 9, 7, 1}};
constexpr HaarBox kDy[] = {{2, 0, 7, 3, 1}, {2, 3, 7, 6, -2}, {2, 6, 7, 9, 1}};
constexpr HaarBox kDxy[] = {{1, 1, 4, 4, 1}, {5, 1, 8, 4, -1}, {1, 5, 4, 8, -1}, {5, 5, 8, 8, 1}};
constexpr HaarBox kWholeFilter[] = {{0, 0, 9, 9, 1}};

// With a step that the compiler knows to be 1, the loop is vectorised.
template <size_t kCount, class Step>
void respondAlongRow(const std::array<ScaledBox, kCount> boxes, const uint32_t *origin, Step step, int count,
                     float *__restrict responses) {
  for (int64_t j = 0; j < count; ++j) responses[j] = boxResponse(boxes, origin + j * step);
}

// The determinants around a cell: in the layers below, at and above it, each 3 x 3 by rows.
struct Neighbourhood {
  // The layer pointer needs a neighbour on both sides, and the cell must lie at least one from the
  // edges of each. Afterwards n[1][4] is the centre, n[0] the layer below and n[2] the one above.
  Neighbourhood(const HessianLayer *layer, int i, int j) {
    for (int l = 0; l < 3; ++l) {
      for (int r = 0; r < 3; ++r) std::copy_n(layer[l - 1].det.row<float>(i + r - 1) + j - 1, 3, n[l] + 3 * r);
    }
  }

  // The centre is never below itself, so a count of 1 means that the 26 others are strictly
  // smaller. An equal neighbour makes it 2 and a plateau is refused, as is a NaN.
  bool hasPeakInCentre() const {
    int notBelow = 0;
    for (const auto &layer : n) notBelow += std::count_if(layer, layer + 9, [&](float v) { return !(v < n[1][4]); });
    return notBelow == 1;
  }

  // Where the parabola through the cells has its peak, in cells and layers from the centre.
  Eigen::Vector3f peakOffset() const {
    // Solves a * offset = b, where b is the negated gradient by central differences and a holds
    // the second derivatives. With 2, 6, 4 along a row and no mixed terms, b is -1 and a is -6, so
    // the peak lies 1/6 of a cell to the right.
    const Eigen::Vector3f b(-(n[1][5] - n[1][3]) / 2, -(n[1][7] - n[1][1]) / 2, -(n[2][4] - n[0][4]) / 2);
    Eigen::Matrix3f a;
    a(0, 0) = n[1][3] - 2 * n[1][4] + n[1][5];
    a(1, 1) = n[1][1] - 2 * n[1][4] + n[1][7];
    a(2, 2) = n[0][4] - 2 * n[1][4] + n[2][4];
    a(0, 1) = a(1, 0) = (n[1][8] - n[1][6] - n[1][2] + n[1][0]) / 4;
    a(0, 2) = a(2, 0) = (n[2][5] - n[2][3] - n[0][5] + n[0][3]) / 4;
    a(1, 2) = a(2, 1) = (n[2][7] - n[2][1] - n[0][7] + n[0][1]) / 4;
    return a.fullPivLu().solve(b);
  }

  float n[3][9];
};

// Moves a keypoint to the peak. False when that lies beyond the neighbours, or is not to be told from the centre.
bool refine(const Neighbourhood &cells, int step, int sizeStep, KeyPoint &keypoint) {
  const Eigen::Vector3f offset = cells.peakOffset();
  // The second test is written as a negation so that a NaN from the solver is refused too; an
  // offset of exactly 1 still passes.
  if ((offset.array() == 0).all() || !(offset.array().abs() <= 1).all()) return false;
  keypoint.x += offset[0] * step;
  keypoint.y += offset[1] * step;
  // The offset in layers becomes pixels of filter size: size 15, a sizeStep of 6 and an offset of
  // 0.4 give 17.4, rounded to 17.
  keypoint.size = std::round(keypoint.size + offset[2] * sizeStep);
  return true;
}

// Marks the cells above the threshold and their eight neighbours in the layer, which are few.
void markLayerPeaks(const Mat &det, int i, int first, int count, float threshold, uint8_t *__restrict marks) {
  // The comparisons read one cell to the left of first and one past the last, so the caller leaves
  // a margin of at least 1.
  const float *const above = det.row<float>(i - 1) + first, *const below = det.row<float>(i + 1) + first;
  const float *const row = det.row<float>(i) + first;
  for (int64_t j = 0; j < count; ++j) {
    const float v = row[j];
    // The & operators evaluate every comparison, which leaves the loop without branches. A mark is
    // exactly 0 or 1, as the finder's memchr looks for the 1.
    marks[j] = (v > threshold) & (v > row[j - 1]) & (v > row[j + 1]) & (v > above[j - 1]) & (v > above[j]) &
               (v > above[j + 1]) & (v > below[j - 1]) & (v > below[j]) & (v > below[j + 1]);
  }
}

}  // namespace

void SURFBuildInvoker::operator()(const Range &range) const {
  for (int i = range.start; i < range.end; ++i) {
    const HessianLayer &layer = stack_.layers[i];
    buildHessianLayer(layer.size, layer.step, layer.det, layer.trace);
  }
}

SURFBuildInvoker::Grid SURFBuildInvoker::gridOf(int size, int sampleStep) const {
  const Mat &sum = stack_.sum;
  // The integral image has one row and column more than the picture, so a filter as large as the
  // picture still fits. For 101 rows of sums, size 9 and step 2 there are 1 + 91 / 2 = 46 rows and
  // a margin of 2. An empty grid keeps the builder's loop from running.
  if (size >= sum.rows || size >= sum.cols) return {};
  return {1 + (sum.rows - 1 - size) / sampleStep, 1 + (sum.cols - 1 - size) / sampleStep, size / 2 / sampleStep};
}

void SURFBuildInvoker::buildHessianLayer(int size, int sampleStep, const Mat &det, const Mat &trace) const {
  const Mat &sum = stack_.sum;
  const Grid grid = gridOf(size, sampleStep);
  const auto boxesX = scaleHaarPattern(kDx, kHessianBase, size, sum.cols);
  const auto boxesY = scaleHaarPattern(kDy, kHessianBase, size, sum.cols);
  const auto boxesXY = scaleHaarPattern(kDxy, kHessianBase, size, sum.cols);
  // The scratch rows hold floats here: one row of responses for each of the three filters.
  float *const dx = reinterpret_cast<float *>(stack_.workRows), *const dy = dx + sum.cols, *const dxy = dy + sum.cols;
  for (int i = 0; i < grid.rows; ++i) {
    const uint32_t *const origin = sum.row<uint32_t>(i * sampleStep);
    const auto respond = [&](auto step) {
      respondAlongRow(boxesX, origin, step, grid.cols, dx);
      respondAlongRow(boxesY, origin, step, grid.cols, dy);
      respondAlongRow(boxesXY, origin, step, grid.cols, dxy);
    };
    sampleStep == 1 ? respond(std::integral_constant<int, 1>()) : respond(sampleStep);
    // A filter is addressed by its upper left corner, but its result belongs to the cell at its
    // centre, hence the shift by the margin.
    float *const dets = det.row<float>(i + grid.margin) + grid.margin;
    float *const traces = trace.row<float>(i + grid.margin) + grid.margin;
    for (int j = 0; j < grid.cols; ++j) {
      dets[j] = std::fma(dy[j], dx[j], -(dxy[j] * kMixedWeight * dxy[j]));
      traces[j] = dx[j] + dy[j];
    }
  }
}

void SURFFindInvoker::operator()(const Range &range) const {
  for (int i = range.start; i < range.end; ++i) findLayerMaxima(stack_.layers[i].octave, i, stack_.layers[i].step);
}

void SURFFindInvoker::findLayerMaxima(int octave, int layer, int sampleStep) const {
  const HessianLayer *const at = stack_.layers + layer;
  const Mat &maskSum = stack_.maskSum;
  const auto maskBox = scaleHaarPattern(kWholeFilter, kHessianBase, at->size, maskSum.cols);
  // The cells around the searched ones are written in all three layers.
  const int margin = at[1].size / 2 / sampleStep + 1, count = at->det.cols - 2 * margin;
  // A filter too large for the layer makes count negative; the clamp keeps end from lying before
  // marks.
  auto *const marks = reinterpret_cast<uint8_t *>(stack_.workRows), *const end = marks + std::max(count, 0);
  for (int i = margin; i < at->det.rows - margin; ++i) {
    markLayerPeaks(at->det, i, margin, count, threshold_, marks);
    // Peaks are rare, so memchr leaps from one mark to the next instead of testing each cell.
    for (auto *mark = marks; (mark = static_cast<uint8_t *>(memchr(mark, 1, end - mark))); ++mark) {
      const int j = margin + static_cast<int>(mark - marks);
      // Undoes the builder's margin to get the filter's corner in the picture. With size 15 and
      // step 2 the margin is 3, so cell 10 has its corner at 14 and its centre at 21.
      const int top = sampleStep * (i - at->size / 2 / sampleStep), left = sampleStep * (j - at->size / 2 / sampleStep);
      if (maskSum.data && boxResponse(maskBox, maskSum.row<uint32_t>(top) + left) < 0.5f) continue;
      const Neighbourhood cells(at, i, j);
      // The marks compare within one layer only; the test across three layers is left to these few
      // survivors.
      if (!cells.hasPeakInCentre()) continue;
      const float size = at->size, toCentre = (size - 1) * 0.5f, trace = at->trace.row<float>(i)[j];
      // The last value is the sign of the trace: 1 for a dark blob on light ground, -1 for a light
      // one on dark.
      KeyPoint keypoint{left + toCentre, top + toCentre, size, -1, cells.n[1][4], octave, (trace > 0) - (trace < 0)};
      // The distance to the layer below serves as the size step in both directions, so sizes
      // within an octave have to grow evenly.
      if (refine(cells, sampleStep, at->size - at[-1].size, keypoint)) keypoints_.push_back(keypoint);
    }
  }
}

}  // namespace algutils
