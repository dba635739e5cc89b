// Entry points of the dewarp maps. All but the first go straight to the unit that made the map.
#include "algutils/src/algutils/entries/entry.h"

// The sizes of a map are unsigned and at most 8192, so a negative number that is compared with one is too large.
#pragma GCC diagnostic ignored "-Wsign-compare"

namespace {

using yra::Where;

// The arguments of an update. Its checks are functions of their own, which report in the entry point's name.
struct Update {
  // Reads rect without testing it, so it may only run once a rectangle is known to be there. The
  // entry point skips it when rect is null.
  int checkRect() const;
  // Takes param untyped and lets mode alone decide which record it is cast to, so a record that
  // does not belong to the mode would be misread.
  int checkRecord(const void *param) const;

  int check(const zqyra_alg_utils_dewarp_general_param_tag *general) const;
  int check(const zqyra_alg_utils_dewarp_wall_180_param_tag *param_wall_180) const;
  int check(const zqyra_alg_utils_dewarp_part_param_tag *param_part) const;
  int check(const zqyra_alg_utils_dewarp_rotate_param_tag *param_rotate) const;
  int check(const zqyra_alg_utils_dewarp_two_iter_opt_param_tag *param_two_iter_opt) const;
  int check(const zqyra_alg_utils_dewarp_fisheye_rsp_param_tag *param_fisheyeRSP) const;
  int check(const zqyra_alg_utils_dewarp_resize_param_tag *param_resize) const;
  int check(const zqyra_alg_utils_dewarp_equirectangular_param_tag *param_equirectangular) const;
  // Modes that need a source and a destination of equal size call this first.
  int checkSameSizes() const;
  int checkOutline() const;

  // The place in the entry point that failed checks are reported at, so that a message names the
  // public function and not a helper.
  Where where;
  // The names of this field and of the check parameters end up in the messages, because REQUIRE
  // turns its condition into text. Renaming one changes what is reported.
  const DewarpMapHandle *handle_inner;
  int32_t mode;
  const zqyra_rect_tag *rect;
  // Optional. Both a null array and a null first element mean that no outline is wanted, and the
  // checks look at no element but the first.
  const kepo_matrix_t *points;
};

// Needs a variable called where in scope, which the field supplies inside the members of Update.
#define REQUIRE(condition) ALG_CHECK_AT(where, condition, #condition)
// Needs reserved to be a true array, since std::size takes the count from its type. The message
// shows the letter i and not the index that failed.
#define REQUIRE_RESERVED(RECORD) \
  for (size_t i = 0; i < std::size((RECORD)->reserved); ++i) REQUIRE(RECORD->reserved[i] == 0)

// Corners may coincide but not be swapped. The first two checks also prove that lr is not
// negative, which the comparisons with the unsigned sizes below depend on.
int Update::checkRect() const {
  REQUIRE(rect->ul.x >= 0 && rect->ul.x <= rect->lr.x);
  REQUIRE(rect->ul.y >= 0 && rect->ul.y <= rect->lr.y);
  // Modes up to ZQYRA_DEWARP_RESET may let the lower right corner lie on the size itself, the
  // later ones must stay below it. With a dst_width of 1920, lr.x may be 1920 in the first group
  // and at most 1919 in the second.
  if (mode <= ZQYRA_DEWARP_RESET) {
    REQUIRE(rect->lr.x <= handle_inner->dst_width);
    REQUIRE(rect->lr.y <= handle_inner->dst_height);
  } else {
    REQUIRE(rect->lr.x < handle_inner->dst_width);
    REQUIRE(rect->lr.y < handle_inner->dst_height);
  }
  return 0;
}

int Update::checkSameSizes() const {
  REQUIRE(handle_inner->src_width == handle_inner->dst_width && handle_inner->src_height == handle_inner->dst_height);
  return 0;
}

// Runs only for modes whose rectangle is required and has passed checkRect, so rect can be read
// here and the sum below stays far from overflowing.
int Update::checkOutline() const {
  if (!points || !points[0]) return 0;
  REQUIRE(KEPO_Matrix_Is_Valid(points[0]));
  // Two values for each of the 2 * (width + height) steps round the rectangle. Corners (0, 0) and
  // (1919, 1079) give 4 * (1919 + 1079) = 11992 values of 16 bits.
  const int mat_size = KEPO_Matrix_Size(points[0], 0), size = 4 * (rect->lr.x - rect->ul.x + rect->lr.y - rect->ul.y);
  REQUIRE(mat_size >= size);
  REQUIRE(KEPO_Matrix_Ndims(points[0]) == 1 && KEPO_Matrix_Type(points[0]) == KEPO_MATRIX_16S);
  return 0;
}

// Also serves as the last step for the wall and part records, which embed this one.
int Update::check(const zqyra_alg_utils_dewarp_general_param_tag *general) const {
  REQUIRE(general->heightDistortionRatio > 0 && general->heightDistortionRatio <= 1024);
  REQUIRE(general->widthDistortionRatio > 0 && general->widthDistortionRatio <= 1024);
  // The ratio counts in units of 1024, and the smaller it is, the further out the centre may lie.
  // A src_width of 1920 with a ratio of 512 gives 1920 * 1024 / 512 = 3840, so center_x must be
  // below 3840. The ratio checks have to come first, as they keep the divisor from being zero.
  REQUIRE(general->center_x > 0 && general->center_x < handle_inner->src_width * 1024 / general->widthDistortionRatio);
  REQUIRE(general->center_y > 0 &&
          general->center_y < handle_inner->src_height * 1024 / general->heightDistortionRatio);
  REQUIRE(general->lens_rotate >= 0 && general->lens_rotate < 360);
  REQUIRE(general->radius > 0);
  REQUIRE_RESERVED(general);
  return 0;
}

// The two ranges exclude 90 from either side, so the start is below the end without a check of its
// own.
int Update::check(const zqyra_alg_utils_dewarp_wall_180_param_tag *param_wall_180) const {
  REQUIRE(param_wall_180->startDegree > 0 && param_wall_180->startDegree < 90);
  REQUIRE(param_wall_180->endDegree > 90 && param_wall_180->endDegree < 180);
  REQUIRE_RESERVED(param_wall_180);
  return check(&param_wall_180->general);
}

int Update::check(const zqyra_alg_utils_dewarp_part_param_tag *param_part) const {
  REQUIRE(param_part->horizontal_angle >= 0 && param_part->horizontal_angle < 180);
  REQUIRE(param_part->vertical_angle >= 0 && param_part->vertical_angle < 180);
  REQUIRE(param_part->theta > -90 && param_part->theta < 90);
  REQUIRE(param_part->phi >= 0 && param_part->phi <= 360);
  REQUIRE(param_part->len > 0);
  REQUIRE_RESERVED(param_part);
  // Comes before the general part, so a bad outline is reported ahead of a bad centre or radius.
  ALG_CHECK_STATUS(checkOutline());
  return check(&param_part->general);
}

int Update::check(const zqyra_alg_utils_dewarp_rotate_param_tag *param_rotate) const {
  REQUIRE(param_rotate->degree >= 0 && param_rotate->degree < 360);
  REQUIRE_RESERVED(param_rotate);
  return 0;
}

int Update::check(const zqyra_alg_utils_dewarp_two_iter_opt_param_tag *param_two_iter_opt) const {
  ALG_CHECK_STATUS(checkSameSizes());
  REQUIRE((param_two_iter_opt->distort_param_size == 3 || param_two_iter_opt->distort_param_size == 2) &&
          param_two_iter_opt->distort_param != NULL);
  REQUIRE_RESERVED(param_two_iter_opt);
  // The rectangle has to start at the origin, but its lower right corner may be anywhere that
  // checkRect allows.
  REQUIRE(rect->ul.x == 0 && rect->ul.y == 0);
  return 0;
}

// Spells out param_fisheyeRSP, so it works only where a parameter has that name. The last line has
// no semicolon because the caller writes it.
#define FOR_EACH_MATRIX(CHECK) \
  CHECK(param_fisheyeRSP->K);  \
  CHECK(param_fisheyeRSP->D);  \
  CHECK(param_fisheyeRSP->R);  \
  CHECK(param_fisheyeRSP->P)
#define REQUIRE_GIVEN(MATRIX) REQUIRE(MATRIX != NULL)
#define REQUIRE_VALID(MATRIX) REQUIRE(KEPO_Matrix_Is_Valid(MATRIX))
#define REQUIRE_FLOATS(MATRIX) REQUIRE(KEPO_Matrix_Type(MATRIX) == KEPO_MATRIX_32F)
#define REQUIRE_3X3(MATRIX) REQUIRE(KEPO_Matrix_Cols(MATRIX) == 3 && KEPO_Matrix_Rows(MATRIX) == 3)

int Update::check(const zqyra_alg_utils_dewarp_fisheye_rsp_param_tag *param_fisheyeRSP) const {
  ALG_CHECK_STATUS(checkSameSizes());
  // Each pass covers all four matrices before the next begins. No matrix is therefore asked
  // whether it is valid until all are known to be non-null, and no type is read from an invalid
  // one.
  FOR_EACH_MATRIX(REQUIRE_GIVEN);
  FOR_EACH_MATRIX(REQUIRE_VALID);
  FOR_EACH_MATRIX(REQUIRE_FLOATS);
  REQUIRE_3X3(param_fisheyeRSP->K);
  // Any shape with four elements will do, such as 1x4, 4x1 or 2x2. The product is taken in 64 bits
  // because 4 * 1073741825 would wrap to 4 in 32 bits and pass. The text is written by hand to
  // keep the cast out of the message.
  ALG_CHECK_AT(where, int64_t{KEPO_Matrix_Cols(param_fisheyeRSP->D)} * KEPO_Matrix_Rows(param_fisheyeRSP->D) == 4,
               "KEPO_Matrix_Cols(param_fisheyeRSP->D) * KEPO_Matrix_Rows(param_fisheyeRSP->D) == 4");
  REQUIRE_3X3(param_fisheyeRSP->R);
  REQUIRE_3X3(param_fisheyeRSP->P);
  REQUIRE_RESERVED(param_fisheyeRSP);
  REQUIRE(rect->ul.x == 0 && rect->ul.y == 0);
  // As the upper left corner is at zero, this asks for a rectangle with some width and height as
  // soon as points is given, even if its first element is null.
  REQUIRE(points == NULL || (rect->lr.x > 0 && rect->lr.y > 0));
  return checkOutline();
}

int Update::check(const zqyra_alg_utils_dewarp_resize_param_tag *param_resize) const {
  ALG_CHECK_STATUS(checkSameSizes());
  REQUIRE(param_resize->src_act_height <= handle_inner->src_height);
  REQUIRE(param_resize->src_act_width <= handle_inner->src_width);
  REQUIRE(param_resize->dst_act_height <= handle_inner->dst_height);
  // The bound is src_width, which checkSameSizes has already shown to equal dst_width. If that
  // call were dropped, this line would no longer limit the destination.
  REQUIRE(param_resize->dst_act_width <= handle_inner->src_width);
  // The entry point lets this mode through without a rectangle, and one that is given is refused
  // here.
  REQUIRE(rect == NULL);
  REQUIRE_RESERVED(param_resize);
  return 0;
}

int Update::check(const zqyra_alg_utils_dewarp_equirectangular_param_tag *param_equirectangular) const {
  const auto &view = *param_equirectangular;
  REQUIRE(param_equirectangular->complete_width > 0);
  REQUIRE(param_equirectangular->complete_height > 0);
  // The source has to fit inside the complete picture at its offset. A complete_width of 4096 and
  // a src_width of 1920 allow offsets from 0 to 2176. The 64-bit difference can go negative when
  // the source is the wider one, and then no offset passes, whereas an unsigned difference would
  // become a huge limit.
  ALG_CHECK_AT(where, view.offset_x >= 0 && view.offset_x <= int64_t{view.complete_width} - handle_inner->src_width,
               "param_equirectangular->offset_x >= 0 && param_equirectangular->offset_x <= "
               "param_equirectangular->complete_width - handle_inner->src_width");
  ALG_CHECK_AT(where, view.offset_y >= 0 && view.offset_y <= int64_t{view.complete_height} - handle_inner->src_height,
               "param_equirectangular->offset_y >= 0 && param_equirectangular->offset_y <= "
               "param_equirectangular->complete_height - handle_inner->src_height");
  REQUIRE(param_equirectangular->fovx >= 0 && param_equirectangular->fovx < 180);
  REQUIRE(param_equirectangular->fovy >= 0 && param_equirectangular->fovy < 180);
  REQUIRE(param_equirectangular->start_longitude >= -180 && param_equirectangular->start_longitude <= 180);
  REQUIRE(param_equirectangular->view_mode < ZQYRA_EQUIRECTANGULAR_VIEW_NUMBER);
  REQUIRE_RESERVED(param_equirectangular);
  return 0;
}

// The cast picks the overload of check. Apart from the reset mode, the entry point has already
// refused a null param, so the overloads read it without a test.
int Update::checkRecord(const void *param) const {
  switch (mode) {
    case ZQYRA_DEWARP_WALL_180_SINE:
    case ZQYRA_DEWARP_WALL_180:
      return check(static_cast<const zqyra_alg_utils_dewarp_wall_180_param_tag *>(param));
    case ZQYRA_DEWARP_PANORAMA_TOP_RIM:
    case ZQYRA_DEWARP_PANORAMA_BOTTOM_RIM:
    case ZQYRA_DEWARP_DOUBLE_PANORAMA_TOP_RIM:
    case ZQYRA_DEWARP_DOUBLE_PANORAMA_BOTTOM_RIM:
      return check(static_cast<const zqyra_alg_utils_dewarp_general_param_tag *>(param));
    case ZQYRA_DEWARP_PTZ_UPRIGHT:
    case ZQYRA_DEWARP_PTZ_RIM_UP:
    case ZQYRA_DEWARP_PTZ_RIM_DOWN:
      return check(static_cast<const zqyra_alg_utils_dewarp_part_param_tag *>(param));
    case ZQYRA_DEWARP_ROTATE_DOUBLE_PANORAMA:
    case ZQYRA_DEWARP_ROTATE_PANORAMA:
      return check(static_cast<const zqyra_alg_utils_dewarp_rotate_param_tag *>(param));
    case ZQYRA_DEWARP_RESET:
      // A reset takes neither a record nor a rectangle, so leftovers from another mode are refused
      // and not ignored.
      REQUIRE(param == NULL);
      REQUIRE(rect == NULL);
      return 0;
    case ZQYRA_DEWARP_UNDISTORT:
      return check(static_cast<const zqyra_alg_utils_dewarp_two_iter_opt_param_tag *>(param));
    case ZQYRA_DEWARP_FISHEYE_RECTIFY:
      return check(static_cast<const zqyra_alg_utils_dewarp_fisheye_rsp_param_tag *>(param));
    case ZQYRA_DEWARP_RESIZE:
      return check(static_cast<const zqyra_alg_utils_dewarp_resize_param_tag *>(param));
    case ZQYRA_DEWARP_EQUIRECTANGULAR:
      return check(static_cast<const zqyra_alg_utils_dewarp_equirectangular_param_tag *>(param));
    default:  // The unit refuses it.
      if (ZQYRA_ALG_Log_GetModuleLevel("vorpane") < ZQYRA_ALG_LOG_WARNING) return 0;
      ZQYRA_ALG_Log_Print("vorpane", "Warning", __FILE__, __LINE__, where.function,
                          "unknown dewarp mode: %d, please check!\n", mode);
      // Zero lets the call go on, so the caller receives the status of the unit and this function
      // only adds the warning.
      return 0;
  }
}

// The message says handle_inner whatever the argument is called.
#define ALG_CHECK_UNIT(HANDLE) ALG_CHECK_TEXT((HANDLE)->accunit != NULL, "handle_inner->accunit != NULL")

// The two packs are deduced apart, one from the signature of the kernel and one from the
// arguments, so an argument may convert to the parameter type. With a single pack, any difference
// between the two would stop the deduction.
template <class... Params, class... Args>
int runOnOwnUnit(int (AlgUtilsACCUnit::*kernel)(DewarpMapHandle *, Params...), DewarpMapHandle *map, Args... args) {
  return algutils::guarded([&] { return (map->accunit->*kernel)(map, args...); });
}

}  // namespace

// The only call here that takes a library handle, because no map exists yet to name a unit.
int ZQYRA_ALG_Utils_CreateDewarpMap(void *handle, DewarpMapHandle **mapHandle,
                                    const zqyra_alg_utils_dewarp_create_param_tag *param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(param != NULL);
  ALG_CHECK(param->color_space == KEPO_YRA_COLORSPACE_YUV420 || param->color_space == KEPO_YRA_COLORSPACE_YUV420SP);
  ALG_CHECK(param->mode == ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR);
  // This limit also keeps size * 1024 within 32 bits in the check of the centre, since 8192 * 1024
  // is 8388608.
  ALG_CHECK(param->src_width <= 8192 && param->src_height <= 8192);
  ALG_CHECK_RESERVED(param);
  ALG_CHECK(mapHandle != NULL);
  ALG_CHECK(param->src_width > 0 && param->src_height > 0);
  ALG_CHECK(param->dst_width > 0 && param->dst_width <= 8192 && param->dst_height > 0 && param->dst_height <= 8192);
  return algutils::run(handle, &AlgUtilsPlatform::CreateDewarpMap, mapHandle, param);
}

int ZQYRA_ALG_Utils_DestroyDewarpMap(DewarpMapHandle *mapHandle) {
  ALG_CHECK(mapHandle != NULL);
  ALG_CHECK_UNIT(mapHandle);
  return runOnOwnUnit(&AlgUtilsACCUnit::DestroyDewarpMap, mapHandle);
}

int ZQYRA_ALG_Utils_UpdateDewarpMap(DewarpMapHandle *mapHandle, uint32_t mode, const zqyra_rect_tag *rect, void *param,
                                    kepo_matrix_t *points) {
  ALG_CHECK(mapHandle != NULL);
  if (mode != ZQYRA_DEWARP_RESET) ALG_CHECK(param != NULL);
  if (mode != ZQYRA_DEWARP_RESET && mode != ZQYRA_DEWARP_RESIZE) ALG_CHECK(rect != NULL);
  ALG_CHECK_UNIT(mapHandle);
  // YRA_HERE is taken here and not in a helper, so all checks of the update report this function.
  const Update update{YRA_HERE, mapHandle, static_cast<int32_t>(mode), rect, points};
  // Must come before checkRecord, whose outline check computes with the corners.
  if (rect) ALG_CHECK_STATUS(update.checkRect());
  ALG_CHECK_STATUS(update.checkRecord(param));
  return runOnOwnUnit(&AlgUtilsACCUnit::UpdateDewarpMap, mapHandle, update.mode, rect, param, points);
}

int ZQYRA_ALG_Utils_ImageDewarpProcess(DewarpMapHandle *mapHandle, const kepo_image_t *src, int32_t num,
                                       kepo_image_t *dst) {
  ALG_CHECK(mapHandle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(num > 0);
  ALG_CHECK(dst != NULL);
  ALG_CHECK_UNIT(mapHandle);
  // All pairs are checked before the unit starts, so one bad image rejects the whole batch with no
  // output written.
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Image_Is_Valid(src[i]) != 0);
    ALG_CHECK(KEPO_Image_Is_Valid(dst[i]) != 0);
    ALG_CHECK_TEXT(KEPO_Image_ColorSpace(src[i]) == mapHandle->color_space,
                   "src_colorspace == handle_inner->color_space");
    ALG_CHECK_TEXT(KEPO_Image_ColorSpace(dst[i]) == mapHandle->color_space,
                   "dst_colorspace == handle_inner->color_space");
    ALG_CHECK(KEPO_Image_Type(src[i]) == KEPO_MATRIX_8U && KEPO_Image_Type(dst[i]) == KEPO_MATRIX_8U);
  }
  return runOnOwnUnit(&AlgUtilsACCUnit::ImageDewarpProcess, mapHandle, src, num, dst);
}

int ZQYRA_ALG_Utils_GetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in, uint32_t num,
                                      zqyra_alg_utils_point2f_tag *out) {
  ALG_CHECK(mapHandle != NULL);
  ALG_CHECK(in != NULL);
  ALG_CHECK(out != NULL);
  ALG_CHECK_UNIT(mapHandle);
  // Keeps the count within a signed 32-bit integer. A count of zero passes.
  ALG_CHECK(num <= INT32_MAX);
  return runOnOwnUnit(&AlgUtilsACCUnit::GetDewarpMapPoint, mapHandle, in, num, out);
}

int ZQYRA_ALG_Utils_SetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in,
                                      const zqyra_alg_utils_point2f_tag *pos, uint32_t num) {
  ALG_CHECK(mapHandle != NULL);
  ALG_CHECK(in != NULL);
  ALG_CHECK(pos != NULL);
  ALG_CHECK_UNIT(mapHandle);
  ALG_CHECK(num <= INT32_MAX);
  return runOnOwnUnit(&AlgUtilsACCUnit::SetDewarpMapPoint, mapHandle, in, pos, num);
}
