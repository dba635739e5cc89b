#include "algutils/src/kepo/image_planes.h"

#include <cstdio>
#include <cstring>
#include <initializer_list>

#include "algutils/src/kepo/plain_functions.h"
#include "algutils/src/kepo/plane_places.h"

namespace yra {
namespace {

int64_t rowStep(const RowSteps &steps, int plane, const PlaneShape &shape, int element_size, int64_t rowBytes) {
  const int stride = steps.stride / shape.colDivisor;
  if (stride > 0) return int64_t{stride} * element_size;
  const int align = steps.align[plane];
  const bool aligns = align > 0 && (align & (align - 1)) == 0 && align < rowBytes;
  if (aligns) return (rowBytes + align - 1) / align * align;
  return align != 0 ? align : rowBytes;
}

struct Planes {
  int count = 0;
  std::unique_ptr<SyncMatrix> matrix[SyncImage::max_matrix];

  // More than one plane at once is a matrix of three dimensions.
  int add(Where where, const ImageShape &image, const RowSteps &steps, const PlaneShape &shape, int64_t rows,
          int planes = 1) {
    const uint32_t base = planeLayout(image.color_space).always16U ? KEPO_MATRIX_16U : image.type;
    const uint32_t type = KEPO_MATRIX_MAKETYPE(base, shape.channels);
    const int64_t element_size = SyncMatrix::element_size(type);
    const int64_t cols = image.width / shape.colDivisor;
    const int64_t step = rowStep(steps, count, shape, element_size, cols * element_size);
    ALG_CHECK_AT(where, step >= cols * element_size, "step >= cols * SyncMatrix::element_size(type)");

    const int64_t sizes[] = {planes, rows, cols};
    const int64_t allSteps[] = {rows * step, step, element_size};
    const int first = planes == 1;
    const auto layout = MatrixLayout::make(3 - first, sizes + first, allSteps + first, type);
    ALG_CHECK_AT(where, layout, "steps[d] <= INT32_MAX");
    matrix[count] = SyncMatrix::create(*layout, nullptr, nullptr, 0);
    return matrix[count++] ? 0 : -1;
  }

  int addAll(Where where, const ImageShape &image, const RowSteps &steps, bool inOne) {
    const PlaneLayout &layout = planeLayout(image.color_space);
    const PlanesInOne form = inOne ? layout.makes : kNever;
    if (form == kStacked) {
      return add(where, image, steps, layout.plane[0], int64_t{image.height} * layout.stackedHalves / 2);
    }
    if (form == kCube) return add(where, image, steps, layout.plane[0], image.height, layout.planes);
    int status = 0;
    for (int i = 0; i < layout.planes && status == 0; ++i) {
      status = add(where, image, steps, layout.plane[i], image.height / layout.plane[i].rowDivisor);
    }
    return status;
  }
};

// One condition on a given matrix: what it has, what it should have, and how the log writes that.
struct Expected {
  const char *field;
  int64_t actual;
  int64_t wanted;
  const char *text;
};

const char *rowsText(int divisor) {
  return divisor == 1 ? "height" : "height / 2";
}
const char *colsText(int divisor) {
  return divisor == 1 ? "width" : divisor == 2 ? "width / 2" : "width / 4";
}
const char *stackedText(int halves) {
  return halves == 3 ? "height * 3 >> 1" : halves == 4 ? "height * 2" : "height * 3";
}

class GivenPlanes {
 public:
  GivenPlanes(Where where, const ConditionTexts &texts, const ImageShape &image, SyncMatrix *const matrix[])
      : where_(where), texts_(texts), image_(image), layout_(planeLayout(image.color_space)), matrix_(matrix) {}

  int check(int num_matrix) const {
    ALG_CHECK_STATUS(checkPlaneCount(where_, layout_, num_matrix));
    if (num_matrix == 1 && layout_.planes > 1) return checkAllInOne();
    if (texts_.interleavedCube && layout_.plane[0].channels == 4 && matrix_[0]->ndim() == 3) {
      return checkInterleavedCube();
    }
    for (int m = 0; m < num_matrix; ++m) {
      const bool chroma = m == 1 && num_matrix < layout_.planes;
      ALG_CHECK_STATUS(chroma ? checkCube(m, 2, layout_.plane[1]) : checkPlane(m, layout_.plane[m]));
    }
    return 0;
  }

 private:
  int checkPlane(int m, const PlaneShape &shape) const {
    return checkMatrix(m, shape.channels,
                       {{"rows()", matrix_[m]->rows(), image_.height / shape.rowDivisor, rowsText(shape.rowDivisor)},
                        {"cols()", matrix_[m]->cols(), image_.width / shape.colDivisor, colsText(shape.colDivisor)}});
  }

  // Planes of one shape in a matrix of three dimensions.
  int checkCube(int m, int planes, const PlaneShape &shape) const {
    return checkMatrix(m, 1,
                       {{"ndim()", matrix_[m]->ndim(), 3, "3"},
                        {"size(0)", matrix_[m]->size(0), planes, planes == 2 ? "2" : "3"},
                        {"size(1)", matrix_[m]->size(1), image_.height / shape.rowDivisor, rowsText(shape.rowDivisor)},
                        {"size(2)", matrix_[m]->size(2), image_.width / shape.colDivisor, colsText(shape.colDivisor)}});
  }

  int checkAllInOne() const {
    const SyncMatrix &matrix = *matrix_[0];
    if (layout_.accepts & kCube && matrix.ndim() != 2) return checkCube(0, layout_.planes, layout_.plane[0]);
    const int64_t rows = int64_t{image_.height} * layout_.stackedHalves / 2;
    const bool subsampled = layout_.gridCols > 1;
    return checkMatrix(0, 1,
                       {{subsampled ? "rows()" : "size(0)", matrix.rows(), rows, stackedText(layout_.stackedHalves)},
                        {subsampled ? "cols()" : "size(1)", matrix.cols(), image_.width, "width"}});
  }

  // Pixels of four samples, described with the samples as the first dimension.
  int checkInterleavedCube() const {
    const int32_t *const sizes = matrix_[0]->sizes(), *const steps = matrix_[0]->steps();
    const int height = image_.height, width = image_.width, element_size = matrix_[0]->element_size();
    ALG_CHECK_AT(where_, sizes[0] == 4 && sizes[1] == height && sizes[2] == width,
                 "sizes[0] == 4 && sizes[1] == height && sizes[2] == width");
    ALG_CHECK_AT(where_, steps[0] == element_size && steps[2] == element_size * 4,
                 "steps[0] == element_size && steps[2] == element_size * 4");
    return checkMatrix(0, 1, {});
  }

  int checkMatrix(int m, int channels, std::initializer_list<Expected> shape) const {
    for (const Expected &expected : shape) ALG_CHECK_STATUS(checkOne(m, expected));
    if (layout_.always16U) return checkOne(m, {"type()", matrix_[m]->type(), KEPO_MATRIX_16U, texts_.type16U});
    char text[64] = "type";
    if (channels > 1) snprintf(text, sizeof text, "%s(type, %d)", texts_.maketype, channels);
    return checkOne(m, {"type()", matrix_[m]->type(), KEPO_MATRIX_MAKETYPE(image_.type, channels), text});
  }

  int checkOne(int m, const Expected &expected) const {
    if (expected.actual == expected.wanted) return 0;
    char text[128];
    snprintf(text, sizeof text, "((SyncMatrix *)%s[%d])->%s == %s", texts_.matrix, m, expected.field, expected.text);
    return ALG_BAD_PARAMETER_AT(where_, text);
  }

  const Where where_;
  const ConditionTexts &texts_;
  const ImageShape &image_;
  const PlaneLayout &layout_;
  SyncMatrix *const *const matrix_;
};

struct GridTexts {
  int cols;
  int rows;
  struct {
    const char *height;
    const char *width;
  } checks[3];  // by GridCheck
};

constexpr char kEvenSize[] = "width % 2 == 0 && height % 2 == 0";
constexpr char kEvenSizeAndStride[] = "width % 2 == 0 && height % 2 == 0 && stride % 2 == 0";
constexpr char kEvenHeight[] = "height % 2 == 0";
constexpr char kQuarters[] = "width % 4 == 0";
constexpr char kQuartersAndStride[] = "width % 4 == 0 && stride % 4 == 0";
constexpr char kQuartersAndHeight[] = "width % 4 == 0 && height % 2 == 0";

constexpr GridTexts kGridTexts[] = {
    {2, 2, {{kEvenSize, kEvenSize}, {kEvenSizeAndStride, kEvenSizeAndStride}, {kEvenSize, kEvenSize}}},
    {2, 1, {{"", "width % 2 == 0"}, {"", "width % 2 == 0 && stride % 2 == 0"}, {"", "width % 2 == 0"}}},
    {1, 2, {{kEvenHeight, ""}, {kEvenHeight, ""}, {kEvenHeight, ""}}},
    {4, 1, {{"", kQuarters}, {"", kQuartersAndStride}, {"", kQuarters}}},
    {4, 2, {{kEvenHeight, kQuarters}, {kEvenHeight, kQuartersAndStride}, {kQuartersAndHeight, kQuartersAndHeight}}},
};

}  // namespace

int checkGrid(Where where, GridCheck check, uint32_t color_space, int width, int height, int stride) {
  const PlaneLayout &layout = planeLayout(color_space);
  for (const GridTexts &texts : kGridTexts) {
    if (texts.cols != layout.gridCols || texts.rows != layout.gridRows) continue;
    const auto &text = texts.checks[static_cast<int>(check)];
    ALG_CHECK_AT(where, height % texts.rows == 0, text.height);
    ALG_CHECK_AT(where, width % texts.cols == 0 && stride % texts.cols == 0, text.width);
  }
  return 0;
}

int createImage(kepo_image_t *image, const ImageShape &shape, SyncMatrix *const matrix[], int num_matrix, bool owned) {
  *image =
      SyncImage::create(shape.width, shape.height, shape.color_space, shape.type, matrix, num_matrix, owned).release();
  if (!*image) return -1;
  if (num_matrix == 1) coverStackedChroma(planeLayout(shape.color_space), *matrix[0]);
  return 0;
}

int createImage(kepo_image_t *image, const ImageShape &shape, std::unique_ptr<SyncMatrix> planes[], int count) {
  SyncMatrix *matrix[SyncImage::max_matrix] = {};
  for (int i = 0; i < count; ++i) matrix[i] = planes[i].get();
  const int status = createImage(image, shape, matrix, count, true);
  if (status != 0) return status;
  for (int i = 0; i < count; ++i) (void)planes[i].release();
  return 0;
}

int createWithOwnPlanes(Where where, kepo_image_t *image, const ImageShape &shape, int num_matrix,
                        const RowSteps &steps) {
  Planes planes;
  ALG_CHECK_STATUS(planes.addAll(where, shape, steps, num_matrix == 1));
  return createImage(image, shape, planes.matrix, planes.count);
}

int checkPlaneCount(Where where, const PlaneLayout &layout, int num_matrix) {
  char text[80] = "";
  for (int n = 1; n <= layout.planes; ++n) {
    const bool allowed = n == layout.planes || (n == 1 && layout.accepts) || (n == 2 && layout.chromaInOne);
    if (n == num_matrix && allowed) return 0;
    const size_t length = strlen(text);
    if (allowed) snprintf(text + length, sizeof text - length, "%snum_matrix == %d", length ? " || " : "", n);
  }
  return ALG_BAD_PARAMETER_AT(where, text);
}

int checkMatrices(Where where, const ConditionTexts &texts, const ImageShape &shape, SyncMatrix *const matrix[],
                  int num_matrix) {
  for (int m = 0; m < num_matrix; ++m) {
    ALG_CHECK_AT(where, matrix[m], texts.notNull);
    ALG_CHECK_AT(where, SyncMatrix::valid(matrix[m]), texts.valid);
    if (shape.color_space >= ZQYRA_COLORSPACE_NR) continue;
    ALG_CHECK_AT(where, KEPO_MATRIX_TYPE_BASE(matrix[m]->type()) == shape.type, texts.baseType);
  }
  return 0;
}

int checkPlanes(Where where, const ConditionTexts &texts, const ImageShape &shape, SyncMatrix *const matrix[],
                int num_matrix) {
  return GivenPlanes(where, texts, shape, matrix).check(num_matrix);
}

}  // namespace yra
