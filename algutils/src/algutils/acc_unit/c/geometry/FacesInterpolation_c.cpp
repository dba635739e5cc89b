// Paints a raster of floats from triangles with values at their vertices. Each channel is a plane over its triangle,
// and a pixel of several triangles gets the mean of their planes.
#include <array>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Point = zqyra_alg_utils_point2f_tag;
using Triangle = std::array<Point, 3>;

// x = slope y + offset.
struct Edge {
  // Divides by the height, so the edge must not be level. add skips level short edges, and the
  // long one has a height because fitPlanes turns down three vertices of equal y.
  Edge(Point from, Point to) : slope((to.x - from.x) / (to.y - from.y)), offset(from.x - slope * from.y) {}
  float at(float y) const { return slope * y + offset; }

  float slope, offset;
};

// Call clear first, then add for each triangle, then average once. Until then the pixels hold sums
// and counts_ their divisors; a second average would divide again.
class Raster {
 public:
  explicit Raster(const yra::MatrixView<float> &dst)
      : dst_(dst), rows_(dst.size(0)), cols_(dst.size(1)), channels_(dst.size(2)) {}

  // False without memory.
  bool clear(AlgUtilsACCUnit &unit) {
    const uint64_t pixels = uint64_t{1} * rows_ * cols_;
    if (!yra::takeScratch(unit, yra::span(counts_, pixels), yra::span(perX_, channels_), yra::span(perY_, channels_),
                          yra::span(atOrigin_, channels_))) {
      return false;
    }
    std::fill_n(counts_, pixels, 0);
    // Packed pixels are cleared a row at a time, others one by one, so that the gaps between them
    // are left alone.
    const int64_t pixelBytes = channels_ * sizeof(float), run = dst_.step(1) == pixelBytes ? cols_ : 1;
    for (int y = 0; y < rows_; ++y) {
      for (int64_t x = 0; x < cols_; x += run) memset(dst_.at(y, x), 0, run * pixelBytes);
    }
    return true;
  }

  // The values are those of the first vertex, then of the second and the third.
  void add(Triangle face, const float *values) {
    // One vertex outside this frame, or a NaN, drops the whole triangle. The rim of one pixel
    // keeps the spans inside the raster: firstCol is then at least 0, and lastCol, which a span
    // excludes, at most cols_ - 1.
    const auto isInside = [&](Point p) { return p.x >= 1 && p.x < cols_ - 1 && p.y >= 1 && p.y < rows_ - 1; };
    if (!std::all_of(face.begin(), face.end(), isInside) || !fitPlanes(face, values)) return;
    // This has to follow fitPlanes, which pairs the vertices with their values by the order they
    // came in.
    std::sort(face.begin(), face.end(), [](Point a, Point b) { return a.y < b.y; });
    const auto [top, middle, bottom] = face;
    const float firstCol = std::floor(std::min({top.x, middle.x, bottom.x})) - 1;
    const float lastCol = std::ceil(std::max({top.x, middle.x, bottom.x}));
    const Edge longEdge(top, bottom);
    const bool longIsRight = longEdge.at(middle.y) > middle.x;
    for (const auto &[from, to] : {std::pair(top, middle), std::pair(middle, bottom)}) {
      if (from.y == to.y) continue;
      const Edge shortEdge(from, to), &left = longIsRight ? shortEdge : longEdge;
      const Edge &right = longIsRight ? longEdge : shortEdge;
      // The lower end is excluded, so the row of the middle vertex is not painted twice: for y of
      // 2.3, 5 and 7.5 the halves take rows 3 to 4 and 5 to 7.
      for (int y = std::ceil(from.y); y < to.y; ++y) {
        // A nearly level edge has a huge slope, and rounding errors could carry it far past its
        // vertices. The limits hold the span to the triangle's columns.
        addSpan(y, yra::roundTo<int>(std::fmax(left.at(y), firstCol)),
                yra::roundTo<int>(std::fmin(right.at(y), lastCol)));
      }
    }
  }

  void average() {
    const uint32_t *count = counts_;
    for (int y = 0; y < rows_; ++y) {
      for (int x = 0; x < cols_; ++x, ++count) {
        // A single triangle's value is already the mean, and a count of 0 must not become a
        // divisor.
        if (*count < 2) continue;
        float *const pixel = dst_.at(y, x);
        for (int c = 0; c < channels_; ++c) pixel[c] /= *count;
      }
    }
  }

 private:
  // False for vertices on one line, which span no plane.
  bool fitPlanes(const Triangle &face, const float *values) {
    const double x0 = face[0].x, y0 = face[0].y;
    const double x1 = face[1].x - x0, y1 = face[1].y - y0, x2 = face[2].x - x0, y2 = face[2].y - y0;
    const double normalZ = x1 * y2 - y1 * x2;
    if (normalZ == 0) return false;
    // Solves for both slopes by Cramer's rule, relative to the first vertex. Vertices (1,1), (5,1)
    // and (1,5) with values 0, 4 and 8 give normalZ 16, perX 16/16 = 1, perY 32/16 = 2 and
    // atOrigin 0 - 1 - 2 = -3; at (5,1) that is 5 + 2 - 3 = 4 again.
    for (int c = 0; c < channels_; ++c) {
      const double v0 = values[c], v1 = values[channels_ + c] - v0, v2 = values[2 * channels_ + c] - v0;
      const double perX = (v1 * y2 - y1 * v2) / normalZ, perY = (x1 * v2 - v1 * x2) / normalZ;
      perX_[c] = perX;
      perY_[c] = perY;
      atOrigin_[c] = v0 - perX * x0 - perY * y0;
    }
    return true;
  }

  void addSpan(int y, int start, int end) {
    for (int x = start; x < end; ++x) {
      ++counts_[int64_t{y} * cols_ + x];
      float *__restrict const pixel = dst_.at(y, x);
      for (int c = 0; c < channels_; ++c)
        pixel[c] += std::fma(perX_[c], float(x), std::fma(perY_[c], float(y), atOrigin_[c]));
    }
  }

  const yra::MatrixView<float> dst_;
  const int rows_, cols_, channels_;
  uint32_t *counts_ = nullptr;                                     // how many triangles cover each pixel
  float *perX_ = nullptr, *perY_ = nullptr, *atOrigin_ = nullptr;  // the planes of the current triangle
};

}  // namespace

int AlgUtilsACCUnit::FacesInterpolation(const kepo_matrix_t *vertices_coord, const kepo_matrix_t *vertices_value,
                                        uint32_t num, kepo_matrix_t *dst,
                                        zqyra_alg_utils_faces_interpolation_param_tag *) {
  return yra::forEachInBatch(num, [&](uint32_t i) {
    const auto faces = yra::readView<Triangle>(vertices_coord[i]);
    const auto values = yra::readView<float>(vertices_value[i]);
    const auto result = yra::writeView<float>(dst[i]);
    if (!faces || !values || !result) return -1;
    Raster raster(result);
    if (!raster.clear(*this)) return -1;
    for (int f = 0; f < faces.size(0); ++f) raster.add(*faces.at(f), values.at(f));
    raster.average();
    return 0;
  });
}
