/*
 * Creates images, over given matrices or with planes of their own, and answers questions about
 * them. The three create functions share one path: the result is set to null, size, kind and grid
 * are tested in this order, the public colour code becomes a zqyra one, and an ImageShape goes to
 * the code that makes the planes. Only KEPO_Image_Create accepts matrices; the other two differ in
 * how they state the row strides. The remaining functions test the handle and then pass the work
 * to the image or its matrices.
 */
#include "algutils/include/kepo_image.h"

#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/image_planes.h"
#include "algutils/src/kepo/plain_functions.h"

namespace {

using yra::Where;

// The entries are positional, so their order has to match the fields of ConditionTexts.
constexpr yra::ConditionTexts kTexts{
    "matrix",
    "matrix[m] != NULL",
    "KEPO_Matrix_Is_Valid(matrix[m]) != 0",
    "KEPO_MATRIX_TYPE_BASE(((SyncMatrix *)matrix[m])->type()) == type",
    "KEPO_MATRIX_MAKETYPE",
    "KEPO_MATRIX_16U",
    true,
};

int checkSize(Where where, int width, int height) {
  ALG_CHECK_AT(where, width > 0, "width > 0");
  ALG_CHECK_AT(where, height > 0, "height > 0");
  return 0;
}

int checkKind(Where where, int color_space, int type) {
  // Codes 101 to 199 pass without being in the public list; the colour space conversion hands them
  // on by number where it has no row for them.
  ALG_CHECK_AT(where,
               (color_space >= 0 && color_space < KEPO_YRA_COLORSPACE_NR) || (color_space > 100 && color_space < 200),
               "(color_space >= 0 && color_space < KEPO_YRA_COLORSPACE_NR) || "
               "(color_space > 100 && color_space < 200)");
  // The type describes a single sample. How many samples a pixel has follows from the colour
  // space, so a type with several channels is refused.
  ALG_CHECK_AT(where, KEPO_MATRIX_TYPE_CHANNEL(type) == 1, "KEPO_MATRIX_TYPE_CHANNEL(type) == 1");
  ALG_CHECK_AT(where, SyncMatrix::element_size(type) > 0, "SyncMatrix::element_size(type) > 0");
  return 0;
}

// The strides that a colour space's planes need of each other, where as many are given as it has planes.
int checkStrides(Where where, uint32_t color_space, int width, const int *strides, int num_stride) {
  const yra::PlaneLayout &layout = yra::planeLayout(color_space);
  const bool subsampled = layout.gridCols > 1;
  // A count that fits no branch, such as one stride for three planes, passes untested here; the
  // caller has already compared strides[0] with the width.
  if (num_stride == 3 && layout.chromaInOne) {
    ALG_CHECK_AT(where, strides[1] == strides[2], "strides[1] == strides[2]");
    // The chroma rows need half the width, rounded down: 320 for a width of 640, and also for 641.
    ALG_CHECK_AT(where, strides[1] >= width >> 1, "strides[1] >= (width >> 1)");
  } else if (num_stride == 3 && color_space == ZQYRA_COLORSPACE_I444) {
    ALG_CHECK_AT(where, strides[1] >= width, "strides[1] >= width");
    ALG_CHECK_AT(where, strides[1] == strides[2], "strides[1] == strides[2]");
  } else if (num_stride == 3 && layout.planes == 3 && layout.makes == yra::kCube) {
    ALG_CHECK_AT(where, strides[0] == strides[1], "strides[0] == strides[1]");
    // The line before has made strides[0] equal to strides[1], so this amounts to the condition in
    // the text.
    ALG_CHECK_AT(where, strides[0] == strides[2], "strides[1] == strides[2]");
  } else if (num_stride == 2 && layout.planes == 2 && subsampled) {
    ALG_CHECK_AT(where, strides[1] >= width, "strides[1] >= width");
  } else if (num_stride == 1 && layout.planes == 1) {
    // Held in 64 bits so that the product with the width cannot overflow: 1000000000 pixels of 4
    // channels need 4000000000, too much for an int. It is also the index into texts, which ends
    // at 4.
    const int64_t channels = layout.plane[0].channels;
    const char *const texts[] = {"", "strides[0] >= width", "strides[0] >= width * 2", "strides[0] >= width * 3",
                                 "strides[0] >= width * 4"};
    ALG_CHECK_AT(where, strides[0] >= width * channels, texts[channels]);
  }
  return 0;
}

}  // namespace

IMAGE_FUNCTIONS(KEPO_Image_, image)

int KEPO_Image_Create(kepo_image_t *image, int width, int height, int color_space, int type, kepo_matrix_t matrix[],
                      int num_matrix, int owned) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  *image = nullptr;
  ALG_CHECK_STATUS(checkSize(YRA_HERE, width, height));
  ALG_CHECK_STATUS(checkKind(YRA_HERE, color_space, type));
  ALG_CHECK(num_matrix >= 0 && num_matrix <= SyncImage::max_matrix);

  uint32_t zqyra_color = KEPO_Image_Colorspace_kepo2zqyra(color_space);
  // Two-byte luma has a colour space of its own. The switch comes before the grid test and the
  // shape, so that both see the final code.
  if (color_space == KEPO_YRA_COLORSPACE_Y && SyncMatrix::element_size(type) == 2)
    zqyra_color = ZQYRA_COLORSPACE_GRAY16;
  ALG_CHECK_STATUS(yra::checkGrid(YRA_HERE, yra::GridCheck::size, zqyra_color, width, height));
  const yra::ImageShape shape{width, height, zqyra_color, static_cast<uint32_t>(type)};
  // A null array or a count of 0 is enough to get new planes; owned then plays no part.
  if (!matrix || num_matrix == 0) return yra::createWithOwnPlanes(YRA_HERE, image, shape, num_matrix, {});

  ALG_CHECK_STATUS(yra::checkMatrices(YRA_HERE, kTexts, shape, matrix, num_matrix));
  if (yra::planeLayout(zqyra_color).planes > 0) {
    ALG_CHECK_STATUS(yra::checkPlanes(YRA_HERE, kTexts, shape, matrix, num_matrix));
  } else {
    // Nobody knows what such planes look like, so the image only keeps them.
    ALG_CHECK((zqyra_color > 100 && zqyra_color < 200) || zqyra_color == ZQYRA_COLORSPACE_GBRP);
    // Exactly 1 is required here, whereas images with a known layout also accept 0 and take other
    // values as owned.
    ALG_CHECK(owned == 1);
  }
  return yra::createImage(image, shape, matrix, num_matrix, owned != 0);
}

int KEPO_Image_CreateWithStride(kepo_image_t *image, int width, int height, int stride, int color_space, int type,
                                int num_matrix) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  *image = nullptr;
  ALG_CHECK_STATUS(checkSize(YRA_HERE, width, height));
  ALG_CHECK(stride >= width);
  ALG_CHECK_STATUS(checkKind(YRA_HERE, color_space, type));
  const uint32_t zqyra_color = KEPO_Image_Colorspace_kepo2zqyra(color_space);
  ALG_CHECK_STATUS(yra::checkGrid(YRA_HERE, yra::GridCheck::sizeAndStride, zqyra_color, width, height, stride));
  const yra::ImageShape shape{width, height, zqyra_color, static_cast<uint32_t>(type)};
  return yra::createWithOwnPlanes(YRA_HERE, image, shape, num_matrix, {stride, {}});
}

int KEPO_Image_CreateWithStrides(kepo_image_t *image, int width, int height, int color_space, int type, int num_matrix,
                                 const int *strides, int num_stride) {
  ALG_CHECK_TEXT(image != nullptr, "image != NULL");
  *image = nullptr;
  ALG_CHECK_STATUS(checkSize(YRA_HERE, width, height));
  ALG_CHECK_STATUS(checkKind(YRA_HERE, color_space, type));
  // Tested before the strides are read, since strides[0] and strides[num_stride - 1] must exist
  // below.
  ALG_CHECK_TEXT(strides && num_stride >= 1, "strides != NULL && num_stride >= 1");
  const uint32_t zqyra_color = KEPO_Image_Colorspace_kepo2zqyra(color_space);
  ALG_CHECK_STATUS(yra::checkGrid(YRA_HERE, yra::GridCheck::sizeAtOnce, zqyra_color, width, height));
  ALG_CHECK(strides[0] >= width);
  ALG_CHECK_STATUS(checkStrides(YRA_HERE, zqyra_color, width, strides, num_stride));

  yra::RowSteps steps;
  // The last stride given is repeated for the remaining entries: {640, 320} becomes 640, 320, 320
  // and so on. Strides beyond max_matrix are ignored.
  for (int i = 0; i < SyncImage::max_matrix; ++i) steps.align[i] = strides[std::min(i, num_stride - 1)];
  const yra::ImageShape shape{width, height, zqyra_color, static_cast<uint32_t>(type)};
  return yra::createWithOwnPlanes(YRA_HERE, image, shape, num_matrix, steps);
}

int KEPO_Image_AddMemHandle(kepo_image_t image, zqyra_utils_mem_hndl_s *mem_handle) {
  CHECK_HANDLE(KEPO_Image_, image);
  ALG_CHECK_TEXT(mem_handle != nullptr, "mem_handle != NULL");
  for (int i = 0; i < image->num_matrix(); ++i) {
    // The handle goes to the buffer under each matrix in turn, and the first refusal ends the
    // loop.
    if (image->sync_matrix(i)->buffer().add_mem_handle(mem_handle) != 0) return -1;
  }
  return 0;
}

int KEPO_Image_ColorSpace(kepo_image_t image) {
  CHECK_HANDLE(KEPO_Image_, image);
  return KEPO_Image_Colorspace_zqyra2kepo(image->color_space());
}

int KEPO_Image_Stride(kepo_image_t image) {
  CHECK_HANDLE(KEPO_Image_, image);
  const SyncMatrix *const matrix = image->sync_matrix(0);
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  const int32_t element_size = matrix->element_size(), *const steps = matrix->steps();
  const int rows = matrix->ndim() - 2;  // the dimension that steps from row to row
  // The first test has to come first, as it keeps the indices within the steps: two dimensions
  // give rows 0, three give rows 1. Samples must lie side by side and a row must be a whole number
  // of them. Steps of 1280 and 2 with two-byte elements give a stride of 640.
  if ((rows != 0 && rows != 1) || steps[rows + 1] != element_size || steps[rows] % element_size != 0) return -1;
  // With three dimensions the planes must also be a whole number of rows apart, or one stride
  // could not describe them: 307200 bytes with rows of 640 pass, as 480 rows.
  if (rows == 1 && steps[0] % steps[1] != 0) return -1;
  return steps[rows] / element_size;
}

int KEPO_Image_SetUserData(kepo_image_t image, void *user_data) {
  CHECK_HANDLE(KEPO_Image_, image);
  image->set_user_data(user_data);
  return 0;
}

UNTESTED(void *, GetUserData, KEPO_Image_, kepo_image_t, image, user_data())

int KEPO_Image_SetROI(kepo_image_t image, const KEPO_Rect_t *rect) {
  CHECK_HANDLE(KEPO_Image_, image);
  if (!rect) return image->set_roi(nullptr);
  // set_roi takes a pointer through which it may change the rectangle, so it gets a copy and the
  // caller's stays untouched.
  KEPO_Rect_t aligned = *rect;
  return image->set_roi(&aligned);
}

int KEPO_Image_GetROI(kepo_image_t image, KEPO_Rect_t *rect) {
  CHECK_HANDLE(KEPO_Image_, image);
  ALG_CHECK_TEXT(rect != nullptr, "rect != NULL");
  *rect = image->roi();
  return 0;
}

UNTESTED(int, HasValidROI, KEPO_Image_, kepo_image_t, image, check_roi(image->roi()))

int KEPO_Image_CheckROI(kepo_image_t image, const KEPO_Rect_t *rect) {
  // A bad handle or a null rectangle gives plain 0, the same answer as a rectangle that does not
  // fit. The order matters, as both are used by the last call.
  return KEPO_Image_Is_Valid(image) && rect && image->check_roi(*rect);
}

int KEPO_Image_ForEachMatrix(kepo_image_t image, int (*fn)(kepo_matrix_t), int max) {
  ALG_CHECK_TEXT(fn != nullptr, "fn != NULL");
  int n = KEPO_Image_MatrixNumber(image);
  // A max of 0 means all matrices and one above the count changes nothing. Of three matrices, a
  // max of 2 visits the first two; a negative max visits none.
  if (max != 0 && max <= n) n = max;
  for (int i = 0; i < n; ++i) {
    const int status = fn(KEPO_Image_Matrix(image, i));
    // Only a negative status stops the walk and is returned; positive ones are dropped.
    if (status < 0) return status;
  }
  return 0;
}
