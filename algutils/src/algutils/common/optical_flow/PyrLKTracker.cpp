/*
 * Tracks points from one picture to the next, coarse to fine. A run checks the lists, opens the
 * full pictures, lowers the top level until the window fits, and only then takes scratch memory
 * and fills both pyramids. Each level overwrites the one derivative buffer and then moves the
 * points, starting from where the level above left them. The statuses of tracked points are
 * written at level 0 alone.
 */
#include "algutils/src/algutils/common/optical_flow/PyrLKTracker.h"

#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"
#include "algutils/src/algutils/common/geometry/point_list.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::flow {

namespace {

// Without data when the access is refused or there are gaps between the columns.
ImagePlane readPlane(kepo_matrix_t matrix) {
  const MatrixWindow window = openMatrix(matrix, Access::read, Extent::whole);
  if (!window.data || !filter::isPlane(window)) return {};
  return {window.data, window.sizes[0], window.sizes[1], 1, window.steps[0]};
}

}  // namespace

PyrLKTracker::PyrLKTracker(AlgUtilsACCUnit &unit, const zqyra_alg_utils_opticalflow_pyrlk_param_tag &ctrl)
    : winSize{ctrl.winSizeX, ctrl.winSizeY},
      unit_(unit),
      maxLevel(std::clamp(ctrl.maxLevel, 0, kMaxLevel)),
      inputIsPyramid(ctrl.inputIsPyramid != 0),
      maxIters(ctrl.maxIters > 0 ? ctrl.maxIters : 30),
      epsilon(ctrl.epsilon > 0 ? ctrl.epsilon : 0.01f),
      minEigThreshold(ctrl.minEigThreshold > 0 ? ctrl.minEigThreshold : 0) {}

void PyrLKTracker::downsample(const ImagePlane &src, const ImagePlane &dst) {
  for (int64_t y = 0, cols = dst.cols; y < dst.rows; ++y) {
    const uint8_t *const top = src.row(2 * y), *const bottom = src.row(2 * y + 1);
    uint8_t *const out = dst.row(y);
    // The 2 rounds the quarter: 10, 11, 12 and 13 add up to 46, and (46 + 2) >> 2 gives 12. An odd
    // last row or column of the source is left out.
    for (int64_t x = 0; x < cols; ++x)
      out[x] = (top[2 * x] + top[2 * x + 1] + bottom[2 * x] + bottom[2 * x + 1] + 2) >> 2;
  }
}

int PyrLKTracker::calcDeriv(const ImagePlane &image, const ImagePlane &derivatives) {
  const int64_t cols = image.cols;
  // Two rows of sums, each with a spare entry at both ends: for 4 columns smooth takes the entries
  // 0 to 5 and diff 6 to 11, which are the 2 * 4 + 4 that takeMemory() asks for.
  int16_t *const smooth = columnSums_ + 1, *const diff = smooth + cols + 2;
  for (int y = 0; y < image.rows; ++y) {
    const uint8_t *const above = image.row(borderIndex(y - 1, image.rows, ZQYRA_ALG_UTILS_BORDER_REFLECT_101));
    const uint8_t *const below = image.row(borderIndex(y + 1, image.rows, ZQYRA_ALG_UTILS_BORDER_REFLECT_101));
    const uint8_t *const row = image.row(y);
    for (int64_t x = 0; x < cols; ++x) {
      const int up = above[x], down = below[x];
      smooth[x] = (up + down) * 3 + row[x] * 10;
      diff[x] = down - up;
    }
    for (int16_t *const sums : {smooth, diff}) {
      // The sides repeat the outermost sums, while the rows above and below are reflected. At the
      // left edge dx is thus smooth[1] - smooth[0].
      sums[-1] = sums[0];
      sums[cols] = sums[cols - 1];
    }
    int16_t *__restrict const out = derivatives.row<int16_t>(y);
    for (int64_t x = 0; x < cols; ++x) {
      const int16_t dx = smooth[x + 1] - smooth[x - 1], dy = (diff[x - 1] + diff[x + 1]) * 3 + diff[x] * 10;
      out[2 * x] = dx;
      out[2 * x + 1] = dy;
    }
  }
  return 0;
}

void PyrLKTracker::trackLevel(const Level &level, const Tracks &tracks) {
  // Three buffers of one window each share samples_: a window of 21 x 21 puts them at 0, 441 and
  // 882.
  const int64_t area = int64_t{winSize.x} * winSize.y;
  Window window{winSize, winSize.x, samples_, samples_ + area, samples_ + 2 * area};
  trackPoints(level, tracks, window);
}

// The tracks get a copy of the previous points, which the caller may keep in the matrix of the next.
bool PyrLKTracker::takeMemory(const ImagePlane &full, Tracks &tracks) {
  uint64_t levelBytes = 0;
  // Two pyramids, each level with half the rows and columns of the one before. Pyramids that the
  // caller supplies need no memory here.
  for (int l = 1; l <= maxLevel && !inputIsPyramid; ++l)
    levelBytes += uint64_t{2} * (full.rows >> l) * (full.cols >> l);
  Point *prev;
  if (!takeScratch(unit_, span(levels_, levelBytes), span(derivatives_, uint64_t{2} * full.rows * full.cols),
                   span(columnSums_, uint64_t{2} * full.cols + 4), span(samples_, uint64_t{3} * winSize.x * winSize.y),
                   span(prev, tracks.count))) {
    return false;
  }
  std::copy_n(tracks.prev, tracks.count, prev);
  tracks.prev = prev;
  return true;
}

int PyrLKTracker::buildPyramids(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img) {
  uint8_t *memory = levels_;
  for (const auto &[pyramid, given] : {std::pair(+prevPyramid, prev_img), std::pair(+nextPyramid, next_img)}) {
    for (int l = 1; l <= maxLevel; ++l) {
      const int rows = pyramid[0].rows >> l, cols = pyramid[0].cols >> l;
      pyramid[l] = inputIsPyramid ? readPlane(given[l]) : ImagePlane{memory, rows, cols, 1, cols};
      if (!pyramid[l].data) return -1;
      if (inputIsPyramid) continue;
      memory += int64_t{rows} * cols;
      downsample(pyramid[l - 1], pyramid[l]);
    }
  }
  return 0;
}

int PyrLKTracker::calc(const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img, kepo_matrix_t prev_pts,
                       kepo_matrix_t next_pts, kepo_matrix_t status, kepo_matrix_t err) {
  const int64_t num_pts = get_matrix_elem_num(prev_pts);
  ALG_CHECK(is_matrix_continuous(prev_pts));
  ALG_CHECK(is_matrix_continuous(next_pts));
  ALG_CHECK(get_matrix_elem_num(next_pts) == num_pts);
  ALG_CHECK(is_matrix_continuous(status));
  ALG_CHECK(get_matrix_elem_num(status) == num_pts);
  if (err) {
    ALG_CHECK(is_matrix_continuous(err));
    ALG_CHECK(get_matrix_elem_num(err) == num_pts);
  }
  if (num_pts == 0) return 0;

  const ImagePlane full = prevPyramid[0] = readPlane(prev_img[0]);
  nextPyramid[0] = readPlane(next_img[0]);
  if (!full.data || !nextPyramid[0].data) return -1;
  Tracks tracks{readView<Point>(prev_pts).data(), writeView<Point>(next_pts).data(), writeView<uint8_t>(status).data(),
                num_pts};
  if (!tracks.prev || !tracks.next || !tracks.status || (err && !writeView<float>(err))) return -1;
  if (!fits(full.cols, full.rows)) {
    // A window that is not smaller than the picture can track nothing, so the points stay put and
    // count as lost, and the call succeeds. Both lists may be the same memory, which memmove()
    // allows.
    memmove(tracks.next, tracks.prev, num_pts * sizeof(Point));
    std::fill_n(tracks.status, num_pts, 0);
    return 0;
  }

  while (!fits(full.cols >> maxLevel, full.rows >> maxLevel)) --maxLevel;
  // maxLevel must be final here, as it sizes the memory: a window of 21 x 21 in 640 x 480 does not
  // fit the 20 x 15 of level 5, so the run starts at level 4 with 40 x 30.
  if (!takeMemory(full, tracks) || buildPyramids(prev_img, next_img) != 0) return -1;
  for (int l = maxLevel; l >= 0; --l) {
    const ImagePlane &prev = prevPyramid[l];
    const ImagePlane derivatives{reinterpret_cast<uint8_t *>(derivatives_), prev.rows, prev.cols, 2,
                                 int64_t{4} * prev.cols};
    if (calcDeriv(prev, derivatives) != 0) {
      // The next unit tries again, and with points that are tracked in place it must find them as they came.
      std::copy_n(tracks.prev, num_pts, tracks.next);
      return -1;
    }
    trackLevel({l, prev, nextPyramid[l], derivatives}, tracks);
  }
  return 0;
}

}  // namespace yra::flow
