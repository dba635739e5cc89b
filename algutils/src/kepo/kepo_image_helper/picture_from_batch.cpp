// One image of a network's input, which holds a batch of them, as a picture.
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/kepo_image_helper/picture_addresses.h"
#include "algutils/src/kepo/plain_functions.h"

// The log shows the condition as it is written here.
#define CHECK(condition) ALG_CHECK_AT(where, condition, #condition)

namespace {

using yra::Where;

// The matrices that hold the batch, (N, C, H, W) or one (N, C, D, H, W), and the index of the image's first element.
struct Batch {
  const kepo_matrix_t *mat;
  int32_t mat_num;
  // Has one entry for each dimension of mat[0]. Entry 0 is the image's number in the batch, which
  // also applies to the further matrices.
  const int32_t *index;
};

// Each plane is a channel of the matrix.
bool isPlanar(const yra::PlaneLayout &layout) {
  return layout.makes == yra::kCube;
}

// Tests the number of matrices and the shape of the first one; checkFurther deals with the rest.
// The samples of a packed pixel may be counted either by dimension 1 or by the element type, but
// not by both: RGB is 3 channels of a 1-channel type or 1 channel of a 3-channel type.
int checkShape(Where where, const yra::PlaneLayout &layout, const Batch &batch) {
  const SyncMatrix &matrix = *batch.mat[0];
  const int32_t mat_num = batch.mat_num, ndims = matrix.ndim(), channel = matrix.size(1);
  const int32_t height = matrix.size(ndims - 2);
  const uint32_t type = matrix.type();
  const int samples = layout.planes == 1 ? layout.plane[0].channels : 1;
  if (layout.planes == 3) CHECK((mat_num == 1) || (mat_num == 3));
  if (layout.planes == 2) CHECK((mat_num == 1) || (mat_num == 2));
  if (layout.planes == 1 && samples == 1) CHECK(mat_num == 1);

  if (isPlanar(layout)) {
    // A matrix of four dimensions may have more channels than the picture needs, since findPlanes
    // takes the first ones; with five dimensions the number must be exact.
    if (ndims == 4) CHECK(channel >= 3 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1);
    if (ndims == 5) CHECK(channel == 3 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1);
  } else if (samples == 2) {
    CHECK((channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 2) ||
          (channel == 2 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1));
  } else if (samples == 3) {
    CHECK((channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 3) ||
          (channel == 3 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1));
  } else if (samples == 4) {
    CHECK((channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 4) ||
          (channel == 4 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1));
  } else if (layout.planes > 0) {
    CHECK(channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 1);
  }
  // One matrix holds luma and half as many rows of chroma below it: 720 rows are 480 + 240. In
  // separate matrices this height is that of luma alone and must be even to be halved for chroma.
  if (layout.isYuv420() && mat_num == 1) CHECK(height % 3 == 0);
  if (layout.isYuv420() && mat_num != 1) CHECK(height % 2 == 0);
  return 0;
}

// The pixels of a picture lie side by side, with their samples inside.
int checkPixels(Where where, const yra::PlaneLayout &layout, const SyncMatrix &matrix) {
  const int32_t *const steps = matrix.steps(), element_size = matrix.element_size(), last = matrix.ndim() - 1;
  const int32_t channel = layout.planes == 1 ? matrix.size(1) : 1;
  // For 8-bit RGB as (N, 3, H, W) this asks for a channel step of 1 and a column step of 3, that
  // is, interleaved samples. If the type has the three channels, size(1) is 1 and the element
  // itself is 3 bytes, so the column step is again 3.
  if (channel > 1) CHECK(steps[1] == element_size);
  CHECK(steps[last] == element_size * channel);
  return 0;
}

// Chroma in matrices of its own.
int checkFurther(Where where, const yra::PlaneLayout &layout, const Batch &batch) {
  // Dimensions 2 and 3 are H and W only in the (N, C, H, W) form. A matrix of five dimensions
  // comes alone, so the loop below does not run for it.
  const int32_t height = batch.mat[0]->size(2), width = batch.mat[0]->size(3);
  // A picture has one stride, and one for subsampled planes.
  const int32_t stride = batch.mat[batch.mat_num > 1 && layout.isYuv420() ? 1 : 0]->stepi(2);
  // For 4:2:0 the stride to match is that of matrix 1, so luma may differ from chroma, but the
  // chroma matrices must agree with each other.
  for (int i = 1; i < batch.mat_num && i < layout.planes; ++i) {
    const SyncMatrix &matrix = *batch.mat[i];
    const int32_t index = batch.index[0], number = matrix.size(0), rows = matrix.size(2);
    const int32_t cols = matrix.size(3) * KEPO_MATRIX_TYPE_CHANNEL(matrix.type());
    const yra::PlaneShape &shape = layout.plane[i];
    // The callers have held the index against the first matrix only, and the others may have
    // smaller batches.
    CHECK(index < number);
    CHECK(rows >= height / shape.rowDivisor);
    // Counted in samples, so interleaved chroma for a width of 640 needs 640 / 2 * 2 = 640, as 320
    // elements of two channels or 640 of one. A separate chroma plane needs 320.
    CHECK(cols >= width / shape.colDivisor * shape.channels);
    CHECK(matrix.stepi(2) == stride);
    ALG_CHECK_STATUS(checkPixels(where, layout, matrix));
  }
  return 0;
}

// KEPO_PIC_ADDR_PRESENT is resolved by the first matrix, as in fillAddresses. The further ones
// must then have the same views; an additional view in one of them is ignored.
int checkPresent(Where where, const Batch &batch, uint32_t flag) {
  const kepo_matrix_t *const mat = batch.mat;
  const bool present = flag & KEPO_PIC_ADDR_PRESENT;
  const bool cpu = flag & KEPO_PIC_ADDR_CPU || (present && KEPO_Matrix_Has_Ptr(mat[0]));
  const bool device = flag & KEPO_PIC_ADDR_HW || (present && KEPO_Matrix_Has_Ptr_HW(mat[0]));
  for (int i = 1; i < batch.mat_num; ++i) {
    if (cpu) CHECK(KEPO_Matrix_Has_Ptr(mat[i]) == 1);
    if (device) CHECK(KEPO_Matrix_Has_Ptr_HW(mat[i]) == 1);
  }
  return 0;
}

yra::PlanePlaces findPlanes(const yra::PlaneLayout &layout, const Batch &batch) {
  const int planes = std::max(layout.planes, 1);
  // Without matrices of their own, the planes are taken from the first matrix.
  const bool apart = batch.mat_num > 1 && planes > 1;
  yra::PlanePlaces places;
  for (; places.count < planes; ++places.count) {
    const int m = apart ? places.count : 0;
    const SyncMatrix &matrix = *batch.mat[m];
    const int rows = matrix.ndim() - 2;
    // Each matrix computes the image's offset with its own steps, so the distance between images
    // may differ among them. In a shared matrix, plane i starts i channel steps further on.
    const int64_t offset = matrix.offset(batch.index) + (apart ? 0 : int64_t{places.count} * matrix.stepi(1));
    places.plane[places.count] = {m, offset, matrix.stepi(rows), matrix.size(rows), matrix.size(rows + 1), 1};
  }
  if (layout.isYuv420() && !apart) {
    // Gives the luma height, 720 / 3 * 2 = 480. It is exact because checkShape has required a
    // multiple of 3.
    yra::unstack(layout, places.plane[0].cols, places.plane[0].rows / 3 * 2, places);
  }
  return places;
}

// From the tests of the colour space on.
int describe(Where where, const Batch &batch, zqyra_pic_tag *yra_img, uint32_t flag, uint32_t color_space) {
  const uint32_t code = KEPO_Image_Colorspace_kepo2zqyra(color_space);
  const yra::PlaneLayout &layout = yra::planeLayout(code);
  if (code == ZQYRA_COLORSPACE_NR) return -1;
  // findPlanes can place several planes only as 4:2:0 or as one channel each, so other layouts end
  // here.
  if (layout.planes > 1 && !layout.isYuv420() && !isPlanar(layout)) {
    ALG_LOG_ERR_AT(where, "unknown color_space = %d.\n", code);
    return -1;
  }
  ALG_CHECK_STATUS(checkShape(where, layout, batch));
  ALG_CHECK_STATUS(checkPixels(where, layout, *batch.mat[0]));
  ALG_CHECK_STATUS(checkFurther(where, layout, batch));
  ALG_CHECK_STATUS(checkPresent(where, batch, flag));

  const yra::PlanePlaces places = findPlanes(layout, batch);
  // Filled locally and handed over at the end, so a failure leaves the caller's picture unchanged.
  zqyra_pic_tag picture{};
  zqyra_image_info_tag &info = picture.image_info;
  info.width = places.plane[0].cols;
  info.height = places.plane[0].rows;
  info.stride = static_cast<uint32_t>(places.plane[0].step);
  // The comparison relies on the numeric order of the colour space values: one added below
  // KEPO_YRA_COLORSPACE_BGRP gets a channel count, one above it gets 0.
  const bool counted = color_space <= KEPO_YRA_COLORSPACE_BGRP || color_space == KEPO_YRA_COLORSPACE_YUV444;
  info.channels = counted ? yra::channelsOf(layout) : 0;
  info.color_space = code;
  if (layout.isYuv420()) info.uv_stride = static_cast<uint32_t>(places.plane[1].step);
  ALG_CHECK_STATUS(yra::fillAddresses(where, batch.mat, places, flag, picture));
  if (batch.mat_num == 1) yra::coverStackedChroma(layout, *batch.mat[0]);
  *yra_img = picture;
  return 0;
}

// The list is passed on as a bare pointer without its length, so it must name every dimension of
// the matrix.
bool hasOrder(kepo_matrix_t mat, std::initializer_list<int32_t> order) {
  return KEPO_Matrix_CheckStorageOrder(mat, order.begin()) != 0;
}

int checkOrder5d(Where where, kepo_matrix_t mat, uint32_t color_space) {
  const int32_t channel = mat->size(1);
  const uint32_t type = mat->type();
  if (hasOrder(mat, {0, 1, 2, 3, 4})) {
    // Here D lies inside the channels, so samples from different channels are whole images apart.
    // Packed RGB or BGR therefore passes only if the element type itself holds the three samples.
    CHECK((KEPO_YRA_COLORSPACE_YUV420 == color_space || KEPO_YRA_COLORSPACE_Y == color_space ||
           KEPO_YRA_COLORSPACE_YUV420SP == color_space || KEPO_YRA_COLORSPACE_YUV420SP_VU == color_space ||
           KEPO_YRA_COLORSPACE_RGBP == color_space || KEPO_YRA_COLORSPACE_BGRP == color_space) ||
          (channel == 1 && KEPO_MATRIX_TYPE_CHANNEL(type) == 3 &&
           ((KEPO_YRA_COLORSPACE_RGB == color_space) || (KEPO_YRA_COLORSPACE_BGR == color_space))));
    return 0;
  }
  if (!hasOrder(mat, {0, 2, 1, 3, 4})) return -2;  // D outside the channels
  CHECK((KEPO_YRA_COLORSPACE_RGB == color_space || KEPO_YRA_COLORSPACE_BGR == color_space));
  return 0;
}

}  // namespace

int KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(const kepo_matrix_t mat[], int32_t mat_num, zqyra_pic_tag *yra_img,
                                                   uint32_t flag, int32_t index, uint32_t color_space) {
  ALG_CHECK_TEXT(mat && mat_num > 0, "mat != NULL && mat_num > 0");
  for (int i = 0; i < mat_num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(mat[i]) != 0);
    ALG_CHECK(KEPO_Matrix_Ndims(mat[i]) == 4);
  }
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkAddressFlag(YRA_HERE, flag));
  // Taken from the first matrix; checkFurther repeats the upper bound for the others.
  const int32_t number = mat[0]->size(0);
  ALG_CHECK(index < number);
  ALG_CHECK(index >= 0);
  const int32_t start[] = {index, 0, 0, 0};
  return describe(YRA_HERE, {mat, mat_num, start}, yra_img, flag, color_space);
}

int KEPO_Matrix_Construct_ZqyraPicImg_Index4d(kepo_matrix_t mat, zqyra_pic_tag *yra_img, uint32_t flag, int32_t index,
                                              uint32_t color_space) {
  return KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(&mat, 1, yra_img, flag, index, color_space);
}

int KEPO_Matrix_Construct_ZqyraPicImg_Index5d(kepo_matrix_t mat, zqyra_pic_tag *yra_img, uint32_t flag, int32_t num,
                                              int32_t d, uint32_t color_space) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(mat) != 0);
  ALG_CHECK(KEPO_Matrix_Ndims(mat) == 5);
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkAddressFlag(YRA_HERE, flag));
  ALG_CHECK_STATUS(checkOrder5d(YRA_HERE, mat, color_space));
  const int32_t number = mat->size(0), depth = mat->size(2);
  ALG_CHECK(num < number);
  ALG_CHECK(d < depth);
  ALG_CHECK(num >= 0 && d >= 0);
  // Selects image d of entry num at channel 0, row 0, column 0. For planar colours, findPlanes
  // reaches the other channels from there by the step of dimension 1.
  const int32_t start[] = {num, 0, d, 0, 0};
  return describe(YRA_HERE, {&mat, 1, start}, yra_img, flag, color_space);
}
