/*
 * Makes one matrix out of the planes that a picture describes. Control runs from checkPicture
 * through readLayout, which finds a single layout covering the planes, to create or reCreate,
 * which apply it to the first plane's addresses. Further planes are reached through that layout
 * alone, so readLayout refuses a picture whose planes lie elsewhere: subsampled chroma must follow
 * as more rows, planes of equal size must be evenly spaced. The entry points differ in whether
 * they make a new matrix, change the given one in place, or choose between the two.
 */
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/kepo/kepo_image_helper/picture_planes.h"
#include "algutils/src/kepo/plain_functions.h"
#include "algutils/src/kepo/plane_places.h"

namespace {

using yra::Where;

// Subtracts as integers, since the two addresses need not belong to one array. The result is
// negative when to lies below from, which the callers then refuse.
int64_t distance(const void *from, const void *to) {
  return static_cast<int64_t>(reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from));
}

// In both views. A device address may be left out beside the CPU's: it follows from the first plane.
bool liesBehind(const yra::PicturePlane &first, const yra::PicturePlane &plane, int64_t bytes) {
  if (first.ptr && distance(first.ptr, plane.ptr) != bytes) return false;
  return !first.ptr_HW || (first.ptr && !plane.ptr_HW) || distance(first.ptr_HW, plane.ptr_HW) == bytes;
}

// Subsampled planes as further rows of the first one.
bool isStacked(const yra::PicturePlanes &planes, const yra::PlaneLayout &layout) {
  const MatrixLayout &first = planes.plane[0].layout;
  int64_t bytes = 0;
  for (int i = 1; i < planes.count; ++i) {
    const MatrixLayout &before = planes.plane[i - 1].layout, &plane = planes.plane[i].layout;
    const yra::PlaneShape &shape = layout.plane[i];
    // Added before the test, so bytes covers the planes ahead of plane i. With 480 rows of stride
    // 640 and chroma of 240 rows with step 320, plane 1 must start at 307200 and plane 2 at 307200
    // + 76800 = 384000.
    bytes += int64_t{before.sizes[0]} * before.steps[0];
    if (!liesBehind(planes.plane[0], planes.plane[i], bytes)) return false;
    // Chroma rows must take their exact share of a full row: 320 * 2 == 640 * 1 for separate
    // planes, 640 * 2 == 640 * 2 for interleaved ones.
    if (int64_t{plane.steps[0]} * shape.colDivisor != int64_t{first.steps[0]} * shape.channels) return false;
  }
  // With an odd height, two chroma planes do not fill whole rows.
  return planes.count == 2 || first.sizes[0] % layout.gridRows == 0;
}

// Planes of one shape at equal distances; the first dimension counts them.
std::optional<MatrixLayout> cubeOf(const yra::PicturePlanes &planes) {
  const yra::PicturePlane &first = planes.plane[0], &second = planes.plane[1];
  const int64_t height = first.layout.sizes[0], stride = first.layout.steps[0];
  const int64_t apart = first.ptr ? distance(first.ptr, second.ptr) : distance(first.ptr_HW, second.ptr_HW);
  if (apart <= 0 || apart > 2 * stride * height) return std::nullopt;
  for (int i = 1; i < planes.count; ++i) {
    // Even spacing puts planes 1 and 2 to each other as 0 and 1 are, so comparing with plane 0
    // covers that pair too. A distance shorter than a plane is still valid if the rows fall into
    // each other's gaps, hence the separate overlap test.
    if (!liesBehind(first, planes.plane[i], i * apart) || planes.overlap(0, i)) return std::nullopt;
  }
  const int64_t sizes[] = {planes.count, height, first.layout.sizes[1]}, steps[] = {apart, stride, 1};
  return MatrixLayout::make(3, sizes, steps, first.layout.type);
}

// The whole picture as one matrix.
int readLayout(Where where, const zqyra_pic_tag &picture, MatrixLayout &whole) {
  const uint32_t color_space = picture.image_info.color_space;
  const yra::ColorSpace &space = yra::colorSpace(color_space);
  if (!(space.picture & yra::kOneMatrix)) {
    ALG_LOG_ERR_AT(where, "unknown color_space = %d.\n", color_space);
    return -1;
  }
  yra::PicturePlanes planes;
  ALG_CHECK_STATUS(planes.read(where, picture));
  whole = planes.plane[0].layout;
  if (planes.count == 1) return 0;
  if (space.layout.gridCols > 1) {
    if (isStacked(planes, space.layout)) {
      // With stackedHalves at 3, 480 rows become 720.
      whole.sizes[0] = whole.sizes[0] * space.layout.stackedHalves / 2;
      return 0;
    }
    ALG_LOG_ERR_AT(where, "color_space = %d not supported with specified addr and stride.\n", color_space);
    return -1;
  }
  if (const auto cube = cubeOf(planes)) {
    whole = *cube;
    return 0;
  }
  ALG_LOG_ERR_AT(where, "color_space = %d not supported with specified stride.\n", color_space);
  return -1;
}

int create(Where where, kepo_matrix_t *matrix, const MatrixLayout &layout, const zqyra_pic_tag &picture,
           uint32_t flag) {
  void *const ptr = picture.buffer_addr1.addr1, *const ptr_HW = picture.buffer_addr2.addr1;
  ALG_CHECK_STATUS(yra::checkFlag(where, flag));
  ALG_CHECK_STATUS(yra::checkAddresses(where, ptr, ptr_HW, flag));
  ALG_CHECK_STATUS(yra::createMatrix(where, matrix, layout, ptr, ptr_HW, flag));
  yra::coverStackedChroma(yra::planeLayout(picture.image_info.color_space), **matrix);
  return 0;
}

int reCreate(SyncMatrix &matrix, const MatrixLayout &layout, const zqyra_pic_tag &picture) {
  ALG_CHECK_STATUS(matrix.re_create(layout, picture.buffer_addr1.addr1, picture.buffer_addr2.addr1));
  yra::coverStackedChroma(yra::planeLayout(picture.image_info.color_space), matrix);
  return 0;
}

}  // namespace

int KEPO_Matrix_Create_FromZqyraPicImg(kepo_matrix_t *matrix, const zqyra_pic_tag *yra_img, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  *matrix = nullptr;
  // The handle is already null here, so a failed check does not leave the caller an old value to
  // use or free.
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  MatrixLayout layout;
  ALG_CHECK_STATUS(readLayout(YRA_HERE, *yra_img, layout));
  return create(YRA_HERE, matrix, layout, *yra_img, flag);
}

int KEPO_Matrix_ReCreate_FromZqyraPicImg(kepo_matrix_t matrix, const zqyra_pic_tag *yra_img) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  ALG_CHECK(KEPO_Matrix_Is_Valid(matrix));
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  const uint32_t color_space = yra_img->image_info.color_space;
  const yra::PlaneLayout &planes = yra::planeLayout(color_space);
  // Decided by colour space before the planes are looked at, so even a picture that isStacked
  // would accept is refused here.
  if (planes.planes > 1 && planes.makes == yra::kStacked) {
    ALG_LOG_ERR("color_space = %d not supported.\n", color_space);
    return -1;
  }
  MatrixLayout layout;
  ALG_CHECK_STATUS(readLayout(YRA_HERE, *yra_img, layout));
  return reCreate(*matrix, layout, *yra_img);
}

// The handle must be null or valid on entry, never uninitialised, because its old value picks the
// path. flag has a say only when a new matrix is made.
int KEPO_Matrix_SmartCreate_FromZqyraPicImg(kepo_matrix_t *matrix, const zqyra_pic_tag *yra_img, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  ALG_CHECK_TEXT(yra_img != nullptr, "yra_img != NULL");
  if (!*matrix) return KEPO_Matrix_Create_FromZqyraPicImg(matrix, yra_img, flag);
  ALG_CHECK_TEXT(KEPO_Matrix_Is_Valid(*matrix), "KEPO_Matrix_Is_Valid(matrix)");
  ALG_CHECK_STATUS(yra::checkPicture(YRA_HERE, *yra_img));
  MatrixLayout layout;
  ALG_CHECK_STATUS(readLayout(YRA_HERE, *yra_img, layout));
  void *const ptr = yra_img->buffer_addr1.addr1, *const ptr_HW = yra_img->buffer_addr2.addr1;
  if ((*matrix)->buffer().can_take(ptr, ptr_HW)) return reCreate(**matrix, layout, *yra_img);

  kepo_matrix_t other = nullptr;
  // Built beside the old matrix, so a failure leaves the caller's handle and matrix as they were.
  ALG_CHECK_STATUS(create(YRA_HERE, &other, layout, *yra_img, flag));
  other->set_user_data((*matrix)->user_data());
  other->set_scale_and_bias((*matrix)->scale(), (*matrix)->bias());
  // Deleted only after its user data, scale and bias were read. Other copies of the old handle
  // dangle from here on.
  delete *matrix;
  *matrix = other;
  return 0;
}
