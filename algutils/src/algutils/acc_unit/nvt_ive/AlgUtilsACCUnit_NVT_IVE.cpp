// Kernels of the chip's image engine. What it cannot do, and what it fails at, answers -1 and is left to another unit.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/spoilt_sources.h"
#include "platform/novatek/image_ops.h"

namespace {

// The region must lie in the image; 0 or -2.
int RectCheck(const KEPO_Rect_t &rect, kepo_image_t image) {
  const int width = KEPO_Image_Width(image), height = KEPO_Image_Height(image);
  // Both corners belong to the region, hence the + 1: x from 0 to 1919 is 1920 wide. A rectangle
  // whose corners are swapped comes out below 1 and is refused by the same test that refuses an
  // empty one.
  const int rectWidth = rect.lr.x - rect.ul.x + 1, rectHeight = rect.lr.y - rect.ul.y + 1;
  if (rectWidth >= 1 && rectWidth <= width && rectHeight >= 1 && rectHeight <= height) return 0;
  ALG_LOG_ERR("roi must be less than [%d*%d], current roi  [%d*%d]\n", width, height, rectWidth, rectHeight);
  return -2;
}

// The image's region of interest as a picture.
int describeRegion(yra::Where where, kepo_image_t image, uint32_t addresses, zqyra_pic_tag &picture) {
  if (!KEPO_Image_HasValidROI(image)) {
    ALG_LOG_ERR_AT(where, "Invalid roi param! left/top need even , and right/bottom need odd \n");
    return -1;
  }
  KEPO_Rect_t region;
  KEPO_Image_GetROI(image, &region);
  if (const int status = RectCheck(region, image)) {
    ALG_LOG_ERR_AT(where, "[%s %d] falied, ret = %d\n", where.function, where.line, status);
    return status;
  }
  // Whatever goes wrong in building the picture becomes -1, while the -2 of the size test above
  // passes through unchanged.
  return KEPO_Image_Construct_ZqyraPicImg(image, &picture, addresses, 1) == 0 ? 0 : -1;
}

// The two colour spaces must be equal, since the copy does not convert: NV12 into NV21 is refused
// although both are on the list.
bool canCopy(const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const uint32_t colorSpace = src.image_info.color_space;
  return colorSpace == dst.image_info.color_space &&
         (colorSpace == ZQYRA_COLORSPACE_GRAY || colorSpace == ZQYRA_COLORSPACE_NV12 ||
          colorSpace == ZQYRA_COLORSPACE_NV21);
}

// The active part of a matrix; false unless it is made of rows whose elements lie side by side.
bool describeRows(kepo_matrix_t matrix, nvt_data_2d_s &data) {
  data.element_size = KEPO_Matrix_ElementSize(matrix);
  // The number of dimensions is tested first, because the step of dimension 1 has a meaning only
  // if there is one. An element step above the element size means gaps between neighbours, which
  // this record cannot express.
  if (KEPO_Matrix_Ndims(matrix) != 2 || KEPO_Matrix_Stepi(matrix, 1) != data.element_size) return false;
  int32_t row = 0, col = 0;
  KEPO_Matrix_GetActiveRange(matrix, 0, &row, &data.rows);
  KEPO_Matrix_GetActiveRange(matrix, 1, &col, &data.cols);
  // Both addresses point at the first active element, but the step stays that of the whole matrix,
  // so the next row is still found when the active part is narrower than the matrix.
  data.virt = KEPO_Matrix_Ptr(matrix, row, col);
  data.phys = reinterpret_cast<uint64_t>(KEPO_Matrix_Ptr_HW(matrix, row, col));
  data.step = KEPO_Matrix_Step(matrix);
  return true;
}

// An 8-bit matrix as a gray picture. All of it must be active, or the engine would see rows that are out of date.
bool describeGray(kepo_matrix_t matrix, zqyra_pic_tag &picture) {
  nvt_data_2d_s data;
  if (KEPO_Matrix_Type(matrix) != KEPO_MATRIX_8U || !describeRows(matrix, data)) return false;
  // The record lies in scratch memory that may hold anything, so what is not set below has to be
  // cleared.
  picture = {};
  picture.image_info.width = data.cols;
  picture.image_info.height = data.rows;
  picture.image_info.stride = data.step;
  picture.image_info.color_space = ZQYRA_COLORSPACE_GRAY;
  picture.buffer_addr1.addr1 = data.virt;
  picture.buffer_addr2.addr1 = reinterpret_cast<void *>(data.phys);
  return data.rows == KEPO_Matrix_Rows(matrix) && data.cols == KEPO_Matrix_Cols(matrix);
}

// The write is announced only after the read has succeeded. Callers come here after their checks
// of the whole batch, so that a refused batch has announced nothing.
bool announce(kepo_matrix_t src, kepo_matrix_t dst) {
  return KEPO_Matrix_Read_HW(src) == 0 && KEPO_Matrix_Write_HW(dst) == 0;
}

// The unit's scratch memory as the records of the sources, followed by those of the destinations.
template <class Record>
Record *recordPairs(AlgUtilsACCUnit &unit, uint32_t num) {
  // One request covers both halves: with num = 3 the sources are records 0 to 2 and the
  // destinations 3 to 5, which is why callers find the second half at from + num.
  return reinterpret_cast<Record *>(unit.update_vector_buffer(2 * sizeof(Record) * num));
}

// Of the five places 0 to 4 along a side of the 5x5 kernel, 2 is the middle; -1 is accepted as
// another way to ask for it.
bool isCentred(int32_t anchor) {
  return anchor == -1 || anchor == 2;
}

}  // namespace

// Works in three passes: describe and test the whole batch, announce the accesses, then hand all
// pairs to the engine in one call. A pair that cannot be copied is thus found before a pixel is
// written.
int AlgUtilsACCUnit_NVT_IVE::ImageCopy(const kepo_image_t *src, uint32_t num, kepo_image_t *dst) {
  auto *const from = recordPairs<zqyra_pic_tag>(*this, num);
  if (!from) {
    ALG_LOG_WARN("Line:%d, get cpu buffer failed\n", __LINE__);
    return -1;
  }
  auto *const to = from + num;
  for (uint32_t i = 0; i < num; ++i) {
    int status = describeRegion(YRA_HERE, src[i], KEPO_PIC_ADDR_PRESENT, from[i]);
    if (status == 0) status = describeRegion(YRA_HERE, dst[i], KEPO_PIC_ADDR_CPU | KEPO_PIC_ADDR_HW, to[i]);
    if (status != 0) return status;
    if (!canCopy(from[i], to[i])) return -1;
  }
  for (uint32_t i = 0; i < num; ++i) {
    if (KEPO_Image_ForEachMatrix(src[i], KEPO_Matrix_Read_HW, 0) != 0) return -1;
    if (KEPO_Image_ForEachMatrix(dst[i], KEPO_Matrix_Write_HW, 0) != 0) return -1;
  }
  const int status = ImageCopyIve_ROI(from, nullptr, to, nullptr, num);
  // The engine answers once for the batch, so after a failure some pairs may be done already. If
  // the copy was in place, their sources are overwritten and another unit must not start from
  // them, hence the report. With a single pair there is no earlier one that could have been done.
  if (status != 0 && num > 1) yra::failedAfterWrite(src, num, dst);
  return status;
}

int AlgUtilsACCUnit_NVT_IVE::MatrixCopy(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  // An empty batch is a success and needs no scratch memory.
  if (num == 0) return 0;
  auto *const from = recordPairs<nvt_data_2d_s>(*this, num), *const to = from + num;
  for (uint32_t i = 0; i < num; ++i) {
    if (!describeRows(src[i], from[i]) || !describeRows(dst[i], to[i])) return -1;
  }
  for (uint32_t i = 0; i < num; ++i) {
    if (!announce(src[i], dst[i])) return -1;
  }
  const int status = Data2DCopy_Ive(from, to, static_cast<int32_t>(num));
  if (status != 0 && num > 1) yra::failedAfterWrite(src, num, dst);
  return status;
}

int AlgUtilsACCUnit_NVT_IVE::DilateErode(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                         zqyra_alg_utils_dilate_erode_param_tag *ctrl, int32_t dilate) {
  // The tests down to the anchor concern the parameters alone, so they come before any matrix is
  // looked at. The size must be tested before element 24 is read, as a smaller kernel need not
  // have one.
  if (ctrl->kernel_x != 5 || ctrl->kernel_y != 5 || !ctrl->templates) return -1;
  // The engine gets 24 elements, and takes the first for the last.
  if (ctrl->templates[24] != ctrl->templates[0]) return -1;
  if (!isCentred(ctrl->point_x) || !isCentred(ctrl->point_y)) return -1;
  auto *const from = recordPairs<zqyra_pic_tag>(*this, num), *const to = from + num;
  for (uint32_t i = 0; i < num; ++i) {
    if (!describeGray(src[i], from[i]) || !describeGray(dst[i], to[i])) return -1;
    // The engine's limits are tested for each pair before the first one runs, so a pair it refuses
    // here leaves the whole batch untouched for another unit.
    if (nvt::checkDilateErode(from[i], to[i]) != 0) return -1;
  }
  for (uint32_t i = 0; i < num; ++i) {
    // Here each pair is an engine call of its own. A failure at i = 2 means that pairs 0 and 1 are
    // written, which is reported; at i = 0 no pair has been completed and there is nothing to
    // report. The engine's own status is replaced by -1.
    if (announce(src[i], dst[i]) && IVE_ImageProc_DilateErode(&from[i], &to[i], ctrl->templates, dilate) == 0) continue;
    if (i > 0) yra::failedAfterWrite(src, num, dst);
    return -1;
  }
  return 0;
}
