// The entry point of a network's input.
#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/include/input_colors.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcNormalize_c.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

using yra::Where;

// Tests how the rectangles and the filling go together. With dst_rect_flag 0 the rectangles are
// optional and a fill flag of 1 is refused; with 1 or 2 the caller places the pictures, so rect is
// required and a fixed scale is refused.
int checkFlags(Where where, const KEPO_Rect_t *rect, const CNNPreProcessParam *param,
               const zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  ALG_CHECK_IN(where, ctrl->dst_rect_flag == 0 || ctrl->dst_rect_flag == 1 || ctrl->dst_rect_flag == 2);
  if (ctrl->dst_rect_flag == 0) {
    ALG_CHECK_IN(where, ctrl->dst_fill_flag == 0 || ctrl->dst_fill_flag == 2);
    return 0;
  }
  ALG_CHECK_IN(where, ctrl->dst_fill_flag == 0 || ctrl->dst_fill_flag == 1 || ctrl->dst_fill_flag == 2);
  ALG_CHECK_IN(where, rect != NULL);
  // A kept shape gives the place that the rectangles give, too.
  if (param->csc_param) {
    ALG_CHECK_IN(where, param->csc_param->is_fixed_scale == 0 && ctrl->dst_rect_flag != 0);
  } else {
    ALG_CHECK_IN(where, param->default_fixed_scale != 1);
  }
  return 0;
}

// Tests the pictures and, where given, the parts to be cut from them. Without rectangles just the
// pictures are tested.
int checkSources(Where where, const kepo_image_t *src_image, uint32_t src_num, const KEPO_Rect_t *src_rect) {
  for (uint32_t i = 0; i < src_num; ++i) {
    ALG_CHECK_IN(where, KEPO_Image_Is_Valid(src_image[i]));
    ALG_CHECK_IN(where, KEPO_Image_Type(src_image[i]) == KEPO_MATRIX_8U);
    if (!src_rect) continue;
    // Both corners belong to the rectangle and must differ in both directions, so a part is at
    // least two pixels wide and high.
    ALG_CHECK_IN(where, src_rect[i].ul.x < src_rect[i].lr.x && src_rect[i].ul.y < src_rect[i].lr.y);
    // Since the lower right corner is included, it may be 639 at most in a picture 640 wide.
    ALG_CHECK_IN(where, src_rect[i].ul.x >= 0 && src_rect[i].lr.x < KEPO_Image_Width(src_image[i]));
    ALG_CHECK_IN(where, src_rect[i].ul.y >= 0 && src_rect[i].lr.y < KEPO_Image_Height(src_image[i]));
  }
  return 0;
}

// Tests whether one matrix has room for all pictures. In 4-D, dimension 0 counts them; in 5-D they
// are spread over dimensions 0 and 2.
int checkMatrix(Where where, kepo_matrix_t dst, uint32_t src_num) {
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(dst) == 4 || KEPO_Matrix_Ndims(dst) == 5);
  if (KEPO_Matrix_Ndims(dst) == 5) {
    // The last group must be full: six pictures fit where dimension 2 is 3 and dimension 0 at
    // least 2, but are refused where dimension 2 is 4, since 6 % 4 leaves 2.
    ALG_CHECK_IN(where, (src_num % KEPO_Matrix_Size(dst, 2)) == 0);
    // Widened to 64 bits so that the product of two large sizes does not overflow.
    ALG_CHECK_AT(where, int64_t{KEPO_Matrix_Size(dst, 0)} * KEPO_Matrix_Size(dst, 2) >= src_num,
                 "KEPO_Matrix_Size(dst, 0) * KEPO_Matrix_Size(dst, 2) >= (int)src_num");
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 0) >= (int)src_num);
  }
  return 0;
}

// The counterpart of checkMatrix for a list with one matrix for each plane. Each matrix holds its
// plane for all pictures, so dimension 0 must reach src_num in each, in 5-D too.
int checkMatrices(Where where, const kepo_matrix_t *mat_array, uint32_t dst_matrix_num, uint32_t src_num) {
  ALG_CHECK_IN(where, mat_array != NULL);
  for (uint32_t i = 0; i < dst_matrix_num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(mat_array[i]));
    ALG_CHECK_IN(where, KEPO_Matrix_Ndims(mat_array[i]) == 4 || KEPO_Matrix_Ndims(mat_array[i]) == 5);
  }
  for (uint32_t i = 0; i < dst_matrix_num; ++i) ALG_CHECK_IN(where, KEPO_Matrix_Size(mat_array[i], 0) >= (int)src_num);
  return 0;
}

// Tests just that the corners are in order. Whether they lie inside the picture is left to
// checkPlaces, once the layout and with it the picture's height are known.
int checkRects(Where where, const KEPO_Rect_t *dst_rect, uint32_t src_num) {
  for (uint32_t i = 0; i < src_num; ++i) {
    ALG_CHECK_IN(where, dst_rect[i].ul.x < dst_rect[i].lr.x && dst_rect[i].ul.y < dst_rect[i].lr.y);
  }
  return 0;
}

// Planes in matrices of their own.
int checkYuvPlanes(Where where, const kepo_matrix_t *mat_array, const zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  for (uint32_t i = 0; i < ctrl->dst_matrix_num; ++i) {
    ALG_CHECK_IN(where, KEPO_Matrix_Size(mat_array[i], 1) == 1);
    // Chroma has half the columns of luma, so an odd width could not be halved.
    ALG_CHECK_IN(where, KEPO_Matrix_Size(mat_array[i], 3) % 2 == 0);
  }
  // YUV420 has U and V apart and so needs three matrices; the other formats that come here have
  // them interleaved and need two.
  if (ctrl->dst_cs == KEPO_YRA_COLORSPACE_YUV420) {
    ALG_CHECK_IN(where, ctrl->dst_matrix_num == 3);
  } else {
    ALG_CHECK_IN(where, ctrl->dst_matrix_num == 2);
  }
  return 0;
}

// The rows of chroma stand below those of luma.
int checkYuvStack(Where where, kepo_matrix_t dst) {
  ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 1) == 1);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 3) % 2 == 0);
  // The matrix is one and a half pictures high. 720 rows give a height of 480, and 480 * 3 / 2 is
  // 720 again; 722 rows give 481, which leads back to 721 and is refused. Counting from the last
  // dimension finds the rows in 4-D and in 5-D.
  const int64_t dst_height15 = KEPO_Matrix_Size(dst, KEPO_Matrix_Ndims(dst) - 2), dst_height = dst_height15 * 2 / 3;
  ALG_CHECK_IN(where, (dst_height * 3 / 2) == dst_height15 && dst_height % 2 == 0);
  return 0;
}

// A list of matrices has no dst; the colour spaces that want one refuse it.
int checkLayout(Where where, kepo_matrix_t dst, uint32_t dst_cs, uint32_t dst_mat_type) {
  switch (dst_cs) {
    case KEPO_YRA_COLORSPACE_YUV420:
    case KEPO_YRA_COLORSPACE_YUV420SP:
    case KEPO_YRA_COLORSPACE_YUV420SP_VU:
      ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 1);
      return 0;
    case KEPO_YRA_COLORSPACE_Y:
      ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 1) == 1);
      ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 1);
      return 0;
    case KEPO_YRA_COLORSPACE_RGB:
    case KEPO_YRA_COLORSPACE_BGR:
      // The three colours may stand as planes or within the element: size 3 with one channel and
      // size 1 with three channels both pass.
      ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 1) * KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 3);
      return 0;
    case KEPO_YRA_COLORSPACE_RGBP:
    case KEPO_YRA_COLORSPACE_BGRP:
      // The planar forms need one channel for each element, and may have more planes than the
      // three that are used.
      ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 1) >= 3);
      ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 1);
      return 0;
    case KEPO_YRA_COLORSPACE_RGBA:
    case KEPO_YRA_COLORSPACE_BGRA:
      // As for RGB, with alpha: four planes of one channel, or one plane of four.
      ALG_CHECK_IN(where, KEPO_Matrix_Size(dst, 1) * KEPO_MATRIX_TYPE_CHANNEL(dst_mat_type) == 4);
      return 0;
    default:
      return 0;
  }
}

// Keeps the places inside the picture. Corners are included, so lr.x may reach dst_width - 1.
// dst_height is the height of the picture, which for stacked YUV is less than the rows of the
// matrix.
int checkPlaces(Where where, const KEPO_Rect_t *dst_rect, uint32_t src_num, int dst_width, int dst_height) {
  for (uint32_t i = 0; i < src_num; ++i) {
    ALG_CHECK_IN(where, dst_rect[i].ul.x >= 0 && dst_rect[i].lr.x < dst_width);
    ALG_CHECK_IN(where, dst_rect[i].ul.y >= 0 && dst_rect[i].lr.y < dst_height);
  }
  return 0;
}

// Chroma comes in bytes only.
int checkWideElements(Where where, const zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  ALG_CHECK_IN(where, ctrl->dst_cs != KEPO_YRA_COLORSPACE_YUV420 && ctrl->dst_cs != KEPO_YRA_COLORSPACE_YUV420SP &&
                          ctrl->dst_cs != KEPO_YRA_COLORSPACE_YUV420SP_VU);
  return 0;
}

int checkElements(Where where, const CNNPreProcessParam *param, const zqyra_alg_utils_cnnpre_param_tag *ctrl,
                  uint32_t dst_mat_type) {
  // The caller states the size of the struct it filled; a struct of another size is refused.
  ALG_CHECK_IN(where, param->size == sizeof(*param));
  // Has to be refused by name, since the switch would let it through by its default branch.
  ALG_CHECK_IN(where, param->dest_data_type != CNN_PREPROCESS_DEST_DEFAULT);
  switch (param->dest_data_type) {
    case CNN_PREPROCESS_DEST_8BIT:
      // Bytes may be signed or not. This case returns at once, because the limit on colour spaces
      // below concerns the wider elements.
      ALG_CHECK_IN(where, (KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_8U ||
                           KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_8S));
      return 0;
    case CNN_PREPROCESS_DEST_32F:
      ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_32F);
      break;
    case CNN_PREPROCESS_DEST_32S_Q12:
      // Q12 keeps 12 bits for the fraction, so 1.0 stands as 4096. The matrix has to be marked
      // with the same number of bits, not merely be of 32S.
      ALG_CHECK_IN(where,
                   KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_32S && KEPO_MATRIX_TYPE_QVAL(dst_mat_type) == 12);
      break;
    case CNN_PREPROCESS_DEST_16F:
      ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(dst_mat_type) == KEPO_MATRIX_16F);
      break;
    default:
      // Other destination types, CNN_PREPROCESS_DEST_8U_ONLY among them, make no demand on the
      // matrix here.
      return 0;
  }
  return checkWideElements(where, ctrl);
}

// Bytes are normalised only where they are quantised.
int checkFactors(Where where, const kepo_matrix_t *list, uint32_t count, const CNNPreProcessParam *param) {
  const uint32_t dest = param->dest_data_type;
  const bool isByte = dest == CNN_PREPROCESS_DEST_8BIT || dest == CNN_PREPROCESS_DEST_8U_ONLY;
  // If the samples are kept as they are, mean and norm play no part, and their pointers may be
  // null whatever the modes say.
  if (isByte && yra::quantisationOf(list, count, dest).keepsSamples()) return 0;
  // These modes read the mean from an array, as the two norm modes below do with their factors, so
  // the pointer is needed. Other modes pass without one.
  if (param->mean_mode == 1 || param->mean_mode == 2) ALG_CHECK_IN(where, param->mean != NULL);
  if (param->norm_mode == 3 || param->norm_mode == 4) ALG_CHECK_IN(where, param->normalize_value != NULL);
  return 0;
}

// What the kernel asks of the place of a picture.
int checkSlot(kepo_matrix_t dst, uint32_t dst_cs) {
  constexpr uint32_t flag = KEPO_PIC_ADDR_PRESENT;
  // The description of the first picture is built just to learn whether it can be; it is dropped,
  // and the status is the answer.
  zqyra_pic_tag first;
  return KEPO_Matrix_Ndims(dst) == 5 ? KEPO_Matrix_Construct_ZqyraPicImg_Index5d(dst, &first, flag, 0, 0, dst_cs)
                                     : KEPO_Matrix_Construct_ZqyraPicImg_Index4d(dst, &first, flag, 0, dst_cs);
}

}  // namespace

// Tells beforehand whether a single matrix would be taken with this colour space, by the same
// checks as the entry point and without running anything. The matrix must be valid and have four
// or five dimensions, as that is not tested here.
bool yra::takesColorSpace(kepo_matrix_t input, uint32_t dst_cs) {
  const Where where = YRA_HERE;
  const uint32_t type = KEPO_Matrix_Type(input), base = KEPO_MATRIX_TYPE_BASE(type);
  // checkWideElements reads nothing but the colour space, so the other fields may stay zero.
  zqyra_alg_utils_cnnpre_param_tag ctrl{};
  ctrl.dst_cs = dst_cs;
  if (isKepoYuv420(dst_cs) && checkYuvStack(where, input) != 0) return false;
  // There is no CNNPreProcessParam here to name the destination type, so the matrix's own elements
  // tell whether they are wider than a byte.
  const bool isWide = base == KEPO_MATRIX_32F || base == KEPO_MATRIX_16F || base == KEPO_MATRIX_32S;
  return checkLayout(where, input, dst_cs, type) == 0 && (!isWide || checkWideElements(where, &ctrl) == 0) &&
         checkSlot(input, dst_cs) == 0;
}

// Scales, places and converts pictures into a network's input. The checks build on one another:
// flags give the meaning of rect, then the matrices are found valid, then the layout gives the
// picture's height, against which the places are measured. The caller's arguments reach the kernel
// unchanged.
int ZQYRA_ALG_Utils_CnnPreProcess(void *handle, const kepo_image_t *src_image, KEPO_Rect_t *rect, uint32_t src_num,
                                  void *dst, CNNPreProcessParam *param, zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src_image != NULL);
  ALG_CHECK(src_num > 0 && src_num <= 512);
  ALG_CHECK(param != NULL);
  ALG_CHECK(ctrl != NULL);
  const Where where = YRA_HERE;
  const uint32_t rects = ctrl->dst_rect_flag;
  ALG_CHECK_STATUS(checkFlags(where, rect, param, ctrl));
  // With dst_rect_flag 1 the rectangles are places in the destination, so they must not be
  // measured against the sources, which are then used whole.
  ALG_CHECK_STATUS(checkSources(where, src_image, src_num, rects == 1 ? nullptr : rect));

  // dst is one matrix if dst_matrix_num is 0, and otherwise an array of that many matrices.
  const bool isList = ctrl->dst_matrix_num != 0;
  const auto single = isList ? nullptr : static_cast<kepo_matrix_t>(dst);
  // For one matrix the list points at single, so that the code below can read list[0] in both
  // cases.
  const auto *const list = isList ? static_cast<const kepo_matrix_t *>(dst) : &single;
  ALG_CHECK_STATUS(isList ? checkMatrices(where, list, ctrl->dst_matrix_num, src_num)
                          : checkMatrix(where, single, src_num));
  // With dst_rect_flag 2, rect holds the parts of all sources first and the places after them: for
  // four pictures that is eight rectangles, and the places begin at rect[4].
  const KEPO_Rect_t *const places = rects == 0 ? nullptr : rects == 1 ? rect : rect + src_num;
  if (places) ALG_CHECK_STATUS(checkRects(where, places, src_num));

  const bool isYuv = yra::isKepoYuv420(ctrl->dst_cs);
  const uint32_t type = KEPO_Matrix_Type(list[0]);
  // This reads sizes by index and so relies on the four or five dimensions established above.
  if (isYuv) ALG_CHECK_STATUS(isList ? checkYuvPlanes(where, list, ctrl) : checkYuvStack(where, single));
  ALG_CHECK_STATUS(checkLayout(where, single, ctrl->dst_cs, type));
  ALG_CHECK(ctrl->dst_matrix_num <= 3);
  if (places) {
    // Height and width are the last two dimensions in 4-D and 5-D alike, and in a YUV list the
    // first matrix is the luma. In a stack two thirds of the rows are luma: 720 / 3 * 2 is 480.
    // Dividing first is exact, since checkYuvStack let through just row counts that 3 divides.
    const int last = KEPO_Matrix_Ndims(list[0]) - 1, rows = KEPO_Matrix_Size(list[0], last - 1);
    ALG_CHECK_STATUS(
        checkPlaces(where, places, src_num, KEPO_Matrix_Size(list[0], last), isYuv && !isList ? rows / 3 * 2 : rows));
  }
  ALG_CHECK_STATUS(checkElements(where, param, ctrl, type));
  // A count of 0 stands for the single matrix, so at least one is passed on.
  ALG_CHECK_STATUS(checkFactors(where, list, std::max(ctrl->dst_matrix_num, 1u), param));
  ALG_CHECK(ctrl->disable_roi == 0 || ctrl->disable_roi == 1);
  ALG_CHECK_RESERVED(ctrl);
  return algutils::run(handle, &AlgUtilsPlatform::CnnPreProcess, src_image, rect, src_num, dst, param, ctrl);
}
