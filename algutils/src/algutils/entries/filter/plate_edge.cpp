// The entry point of the edge map of number plates.
#include <array>

#include "algutils/src/algutils/entries/entry.h"

namespace {

using Sizes = std::array<int64_t, 4>;

// A dimension that the matrix lacks has the size -1.
Sizes sizesOf(kepo_matrix_t matrix) {
  // Asks for four sizes whatever the matrix has, so a source with fewer dimensions can still be
  // compared entry by entry.
  return {KEPO_Matrix_Size(matrix, 0), KEPO_Matrix_Size(matrix, 1), KEPO_Matrix_Size(matrix, 2),
          KEPO_Matrix_Size(matrix, 3)};
}

// Without a source, the type and the sizes of the source are those of the destination.
struct Layouts {
  yra::Where where;
  // Null when the caller gave no source. The checks must test this field for that, because
  // src_type and src_sizes are filled in either case.
  kepo_matrix_t src;
  uint32_t src_type;
  Sizes src_sizes, dst_sizes;
  const zqyra_alg_utils_plate_gray_edge_param_tag *ctrl;

  // Covers Y and the YUV420 layouts, and needs a real source with a single plane.
  int checkLuma() const {
    ALG_CHECK_IN(where, src != NULL);
    ALG_CHECK_IN(where, src_type == KEPO_MATRIX_8U);
    ALG_CHECK_IN(where, src_sizes[1] == 1 && dst_sizes[1] == 1);
    ALG_CHECK_IN(where, ctrl->normalize_range == 0);
    if (ctrl->src_cs == KEPO_YRA_COLORSPACE_Y) {
      ALG_CHECK_IN(where, src_sizes[2] == dst_sizes[2]);
    } else {
      // In 4:2:0 the chroma adds half the luma height below it. Multiplying both sides avoids a
      // rounded division: a destination of 480 rows needs a source of 720, as 720 * 2 == 480 * 3.
      ALG_CHECK_IN(where, src_sizes[2] * 2 == dst_sizes[2] * 3);
    }
    return 0;
  }

  int checkPlanar() const {
    ALG_CHECK_IN(where, (src_type == KEPO_MATRIX_32F) || (src_type == KEPO_MATRIX_8U));
    ALG_CHECK_IN(where, ctrl->normalize_range == 0 || ctrl->normalize_range == 1);
    // The sizes are then those of the destination, so comparing the two would prove nothing;
    // instead the destination itself must have 4 planes. With a source, 3 planes go in and 1 or 4
    // come out.
    if (!src) {
      ALG_CHECK_IN(where, dst_sizes[1] == 4);
      return 0;
    }
    ALG_CHECK_IN(where, src_sizes[1] == 3);
    ALG_CHECK_IN(where, dst_sizes[1] == 1 || dst_sizes[1] == 4);
    ALG_CHECK_IN(where, src_sizes[2] == dst_sizes[2]);
    return 0;
  }

  int checkRgb() const {
    ALG_CHECK_IN(where, src_type == KEPO_MATRIX_8U || src_type == KEPO_MATRIX_8UC3);
    if (!src) return 0;
    // The three colours are either separate planes of 8U or interleaved in one plane of 8UC3.
    if (src_type == KEPO_MATRIX_8U) {
      ALG_CHECK_IN(where, src_sizes[1] == 3);
    } else {
      ALG_CHECK_IN(where, src_sizes[1] == 1);
    }
    ALG_CHECK_IN(where, dst_sizes[1] == 1);
    ALG_CHECK_IN(where, src_sizes[2] == dst_sizes[2]);
    return 0;
  }

  int checkArgb() const {
    ALG_CHECK_IN(where, src != NULL);
    ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(src_type) == KEPO_MATRIX_8U);
    // Accepts four planes of one channel or one plane of four channels, but no mixture such as 4 x
    // 4.
    ALG_CHECK_IN(where, (src_sizes[1] == 4 && KEPO_MATRIX_TYPE_CHANNEL(src_type) == 1) ||
                            (src_sizes[1] == 1 && KEPO_MATRIX_TYPE_CHANNEL(src_type) == 4));
    ALG_CHECK_IN(where, src_sizes[2] == dst_sizes[2]);
    return 0;
  }

  // Tests what all colour spaces share, then leaves the planes and rows to the check for the
  // layout.
  int check(uint32_t dst_type) const {
    // The base type is compared with the full destination type, so an 8UC3 source goes with an 8U
    // destination.
    ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(src_type) == dst_type);
    ALG_CHECK_IN(where, src_sizes[0] == dst_sizes[0]);
    // Also refuses a source of fewer than four dimensions: its last size is -1, which no size of
    // the four-dimensional destination equals.
    ALG_CHECK_IN(where, src_sizes[3] == dst_sizes[3]);
    switch (ctrl->src_cs) {
      case KEPO_YRA_COLORSPACE_RGBP:
      case KEPO_YRA_COLORSPACE_BGRP:
        return checkPlanar();
      case KEPO_YRA_COLORSPACE_RGB:
        return checkRgb();
      case KEPO_YRA_COLORSPACE_ARGB:
        return checkArgb();
      // Takes Y and the three YUV420 variants. A colour space newly admitted by the entry point
      // would land here too unless it gets its own case.
      default:
        return checkLuma();
    }
  }
};

}  // namespace

int ZQYRA_ALG_Utils_PlateGrayEdge(void *handle, kepo_matrix_t src, kepo_matrix_t dst,
                                  zqyra_alg_utils_plate_gray_edge_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(ctrl->src_cs == KEPO_YRA_COLORSPACE_Y || ctrl->src_cs == KEPO_YRA_COLORSPACE_YUV420 ||
            ctrl->src_cs == KEPO_YRA_COLORSPACE_YUV420SP || ctrl->src_cs == KEPO_YRA_COLORSPACE_YUV420SP_VU ||
            ctrl->src_cs == KEPO_YRA_COLORSPACE_RGBP || ctrl->src_cs == KEPO_YRA_COLORSPACE_BGRP ||
            ctrl->src_cs == KEPO_YRA_COLORSPACE_RGB || ctrl->src_cs == KEPO_YRA_COLORSPACE_ARGB);
  ALG_CHECK_RESERVED(ctrl);
  ALG_CHECK(src == NULL || KEPO_Matrix_Is_Valid(src));
  ALG_CHECK(KEPO_Matrix_Is_Valid(dst));
  ALG_CHECK(KEPO_Matrix_Ndims(dst) == 4);
  // Gives the type and size queries a valid matrix when src is null. The call to run still passes
  // src itself, so PlateGrayEdge can tell that there was no source.
  const kepo_matrix_t input = src ? src : dst;
  const Layouts layouts{YRA_HERE, src, KEPO_Matrix_Type(input), sizesOf(input), sizesOf(dst), ctrl};
  ALG_CHECK_STATUS(layouts.check(KEPO_Matrix_Type(dst)));
  return algutils::run(handle, &AlgUtilsPlatform::PlateGrayEdge, src, dst, ctrl);
}
