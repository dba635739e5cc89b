// Outside its box a mask is empty, so only the enlargement, whose phases depend on the whole, works on all of it.
#define ALG_LOG_TAG "drov_os"
#include "models/src/os/MaskOutliner.h"

#include <cmath>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "models/src/common/log.h"

namespace yra::models {

namespace {

constexpr int32_t kClosingSize = 5;
constexpr uint64_t kContourBytes = 32768;  // grows where it must
constexpr double kFirstTolerance = 5;

// A row of the matrix product, summed in the order of ZQYRA_ALG_Utils_MatrixMultiply and so with its bits.
void addProducts(float coefficient, const float *__restrict prototype, int32_t count, float *__restrict logits) {
  for (int32_t x = 0; x < count; ++x) logits[x] = std::fma(coefficient, prototype[x], logits[x]);
}

bool binarise(const float *__restrict logits, int32_t count, uint8_t *__restrict mask) {
  uint8_t any = 0;
  for (int32_t x = 0; x < count; ++x) any |= mask[x] = logits[x] > 0 ? 255 : 0;
  return any != 0;
}

void scale_polygon(Polygon &polygon, const Placement &placement, int32_t width, int32_t height) {
  const auto scale = [](int64_t value, const AxisPlacement &axis, int32_t size) {
    return saturate<int16_t>(axis.firstPixel + value * axis.pixels / size);
  };
  for (uint32_t i = 0; i < polygon.point_num; ++i) {
    zqyra_point_tag &point = polygon.points[i];
    point = {scale(point.x, placement.x, width), scale(point.y, placement.y, height)};
  }
}

}  // namespace

int MaskOutliner::closing_morphology_delete_vertex(const float *coefficients, const FloatBlob &prototypes,
                                                   const Placement &placement, const zqyra_rect_tag &box,
                                                   Polygon &outline) {
  outline = {};
  DROV_CALL(create_inner_img_first_frames(prototypes.width(), prototypes.height()));
  const Window cells{{placement.x.cellOf(box.ul.x), placement.x.cellOf(box.lr.x)},
                     {placement.y.cellOf(box.ul.y), placement.y.cellOf(box.lr.y)}};
  if (cells.x.size() <= 0 || !drawMask(coefficients, prototypes, cells)) return 0;
  ALG_CHECK_STATUS(enlarge(placement));

  // The interpolation reaches one cell beyond the box, and the closing must see empty pixels beyond its own reach.
  const auto around = [](Span span, const AxisPlacement &axis, int64_t size) {
    const int64_t begin = (span.begin - axis.firstCell - 1) * size / axis.cells - kClosingSize;
    const int64_t end = (span.end - axis.firstCell + 1) * size / axis.cells + kClosingSize;
    return Span{static_cast<int32_t>(std::max<int64_t>(begin, 0)), static_cast<int32_t>(std::min(end, size))};
  };
  const Window window{around(cells.x, placement.x, 2 * width_), around(cells.y, placement.y, 2 * height_)};
  ALG_CHECK_STATUS(close(window));
  ALG_CHECK_STATUS(traceLargest(window, outline));
  scale_polygon(outline, placement, 2 * width_, 2 * height_);
  return 0;
}

int MaskOutliner::create_inner_img_first_frames(int32_t width, int32_t height) {
  if (width == width_ && height == height_) return 0;
  if (width_ != 0) DROV_FAIL(DROV_UNKNOWN, "Feature images's size changed, ERROR!!!\n");
  DROV_REQUIRE(takesGrid(width, height), "mat check failed\n");
  const size_t cells = size_t{1} * width * height;
  logits_.resize(width);
  mask_.resize(cells);
  enlarged_.resize(4 * cells);
  dilated_.resize(4 * cells);
  DROV_CALL(KEPO_Buffer_SmartCreate(contours_.slot(), kContourBytes, nullptr, nullptr, 0));
  DROV_CALL(KEPO_Buffer_AddMemHandle(contours_, memory_));
  width_ = width;
  height_ = height;
  return 0;
}

// False when the mask is empty.
bool MaskOutliner::drawMask(const float *coefficients, const FloatBlob &prototypes, const Window &box) {
  std::fill(mask_.begin(), mask_.end(), 0);
  bool any = false;
  for (int32_t y = box.y.begin; y < box.y.end; ++y) {
    std::fill_n(logits_.data(), box.x.size(), 0.0f);
    for (int32_t c = 0; c < prototypes.channels(); ++c)
      addProducts(coefficients[c], prototypes.at(0, c, y, box.x.begin), box.x.size(), logits_.data());
    any |= binarise(logits_.data(), box.x.size(), &mask_[y * width_ + box.x.begin]);
  }
  return any;
}

// The cells that the picture covers fill the enlarged mask.
int MaskOutliner::enlarge(const Placement &placement) {
  zqyra_pic_tag src{}, dst{};
  uint8_t *const first = &mask_[placement.y.firstCell * width_ + placement.x.firstCell];
  DROV_CALL(ZQYRA_ImageInitWithStride(&src, placement.x.cells, placement.y.cells, width_, ZQYRA_COLORSPACE_GRAY, first,
                                      nullptr));
  DROV_CALL(ZQYRA_ImageInitWithStride(&dst, 2 * width_, 2 * height_, 2 * width_, ZQYRA_COLORSPACE_GRAY,
                                      enlarged_.data(), nullptr));
  const zqyra_image_resize_param_tag param{};
  DROV_CALL(ZQYRA_ImageResizeAndConvertExt(&src, nullptr, &dst, nullptr, 1, &param, nullptr));
  return 0;
}

// Once is enough: a closing leaves what is closed as it is.
int MaskOutliner::close(const Window &window) {
  const int32_t step = 2 * width_;
  const auto view = [&](OwnedMatrix &matrix, std::vector<uint8_t> &pixels) {
    return KEPO_Matrix_SmartCreate(matrix.slot(), window.y.size(), window.x.size(), step, KEPO_MATRIX_8U,
                                   &pixels[window.y.begin * step + window.x.begin], nullptr, KEPO_BUFFER_F_READ_KEEP);
  };
  DROV_CALL(view(enlargedWindow_, enlarged_));
  DROV_CALL(view(dilatedWindow_, dilated_));
  DROV_CALL(KEPO_Matrix_Write(enlargedWindow_));
  zqyra_alg_utils_dilate_erode_param_tag param{};
  param.kernel_x = param.kernel_y = kClosingSize;
  param.point_x = param.point_y = kClosingSize / 2;
  DROV_CALL(ZQYRA_ALG_Utils_Dilate(utils_handle_, enlargedWindow_.slot(), 1, dilatedWindow_.slot(), &param));
  DROV_CALL(ZQYRA_ALG_Utils_Erode(utils_handle_, dilatedWindow_.slot(), 1, enlargedWindow_.slot(), &param));
  return 0;
}

int MaskOutliner::traceLargest(const Window &window, Polygon &largest) {
  zqyra_alg_utils_find_contours_param_tag param{ZQYRA_ALG_UTILS_CONTOUR_RETR_EXTERNAL,
                                                ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_L1,
                                                {window.x.begin, window.y.begin},
                                                {}};
  zqyra_alg_utils_find_contours_result_tag found{};
  DROV_CALL(ZQYRA_ALG_Utils_FindContours(utils_handle_, enlargedWindow_, contours_, &param, &found));
  double largestArea = -1;
  for (int32_t i = 0; i < found.num; ++i) {
    if (found.contours[i].num < 1) continue;
    const Polygon polygon = simplify(found.contours[i].points, found.contours[i].num);
    const double area = polygon_abs_area(polygon);
    if (area <= largestArea) continue;
    largestArea = area;
    largest = polygon;
  }
  return 0;
}

Polygon MaskOutliner::simplify(const KEPO_Point_t *points, int32_t count) {
  double tolerance = kFirstTolerance;
  do {
    douglas_peucker(points, count, tolerance++, kept_, pending_);
  } while (kept_.size() > kMaxPoints);
  Polygon polygon{};
  for (const int32_t i : kept_)
    polygon.points[polygon.point_num++] = {static_cast<int16_t>(points[i].x), static_cast<int16_t>(points[i].y)};
  return polygon;
}

}  // namespace yra::models
