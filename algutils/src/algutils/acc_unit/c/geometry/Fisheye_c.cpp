// Dewarp maps: their life, their update by mode, single entries, and images through them. The builders are in dewarp/.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/map.h"
#include "sdk/core/memory/utils_mem.h"

namespace {

using namespace yra::dewarp;

// Keeps, for each output pixel, the source position it is taken from, as two 16-bit numbers in
// eighths of a pixel. CreateDewarpMap makes the map in its reset state, UpdateDewarpMap has the
// builder for a mode fill it, and single entries can be read or replaced afterwards.
// ImageDewarpProcess passes the map on for each image. A handle may also hold a second, resized
// handle, which takes its place while use_resize_map is set and is destroyed along with it.
int ResetMap(const DewarpMapHandle &handle) {
  const bool isMap = KEPO_Matrix_Ndims(handle.map) == 3 && KEPO_Matrix_Type(handle.map) == KEPO_MATRIX_16S;
  const Map map = isMap ? yra::writeView<Entry>(handle.map) : Map();
  if (!map) {
    ALG_LOG_ERR("map matrix reset failed, please check\n");
    return -1;
  }
  for (int y = 0; y < map.rows(); ++y) std::fill_n(map.row(y), map.cols(), Entry{});
  return 0;
}

// The source pixels along the rectangle's edge: left and right of each row, then top and bottom of each column.
int GetPartDewarpRectPoint(const zqyra_rect_tag &rect, kepo_matrix_t map, kepo_matrix_t *out,
                           zqyra_utils_mem_hndl_s *memory) {
  // A null out means that no outline is wanted. A null *out asks for a new matrix, and any other
  // is filled in place and needs room for as many numbers as a new one would have.
  if (!out) return 0;
  ALG_CHECK(map != NULL);
  const Area area(rect);
  yra::OwnedMatrix made;
  if (!*out) {
    // Each row and each column gives two points of two numbers. A rectangle of 10 columns and 6
    // rows has 20 + 12 = 32 points, so 64 numbers; the corners come twice.
    const int32_t size = (area.width + area.height) * 4;
    const int status = KEPO_Matrix_Create2(made.slot(), 1, &size, nullptr, KEPO_MATRIX_16S, nullptr, nullptr, 0);
    if (status != 0) {
      ALG_LOG_ERR("mat matrix create fail\n");
      return status;
    }
    KEPO_Matrix_AddMemHandle(made, memory);
  }
  const auto entries = yra::readView<Entry>(map);
  const auto outline = yra::updateView<uint16_t>(*out ? *out : made.get());
  if (!entries || !outline) return -1;
  int next = 0;
  // The shift drops the fraction: an entry of 45 stands for 5.625 and is written as 5. next runs
  // on through both loops, so their order is the layout of the outline.
  const auto add = [&](int x, int y) {
    *outline.at(next++) = entries.row(y)[x].x >> 3;
    *outline.at(next++) = entries.row(y)[x].y >> 3;
  };
  for (int y = rect.ul.y; y < rect.lr.y; ++y) add(rect.ul.x, y), add(rect.lr.x - 1, y);
  for (int x = rect.ul.x; x < rect.lr.x; ++x) add(x, rect.ul.y), add(x, rect.lr.y - 1);
  // The caller gets the matrix only once it is filled. On the earlier returns made still owns it
  // and *out stays null.
  if (!*out) *out = made.release();
  return 0;
}

// Becomes the record that a builder takes.
struct AnyRecord {
  // The parameter type of the builder chosen in build decides what Record is, so the mode must
  // agree with what param points to. A reset never converts it, so there param may be null.
  template <class Record>
  operator const Record &() const {
    return *static_cast<const Record *>(address);
  }
  const void *address;
};

int build(yra::Where where, DewarpMapHandle &handle, int32_t mode, const zqyra_rect_tag *rect, AnyRecord param) {
  switch (mode) {
    case ZQYRA_DEWARP_WALL_180_SINE:
      return GetWall180SineMap(handle, *rect, param);
    case ZQYRA_DEWARP_PANORAMA_TOP_RIM:
      return GetPanoramaTopRimMap(handle, *rect, param);
    case ZQYRA_DEWARP_PANORAMA_BOTTOM_RIM:
      return GetPanoramaBottomRimMap(handle, *rect, param);
    case ZQYRA_DEWARP_WALL_180:
      return GetWall180Map(handle, *rect, param);
    case ZQYRA_DEWARP_DOUBLE_PANORAMA_TOP_RIM:
      return GetDoublePanoramaTopRimMap(handle, *rect, param);
    case ZQYRA_DEWARP_DOUBLE_PANORAMA_BOTTOM_RIM:
      return GetDoublePanoramaBottomRimMap(handle, *rect, param);
    case ZQYRA_DEWARP_PTZ_UPRIGHT:
    case ZQYRA_DEWARP_PTZ_RIM_UP:
    case ZQYRA_DEWARP_PTZ_RIM_DOWN:
      // Passes 0 for upright and the distance from it for the other two. This and the range test
      // in hasOutline need the three modes to keep neighbouring values.
      return GetPtzViewMap(handle, *rect, param, mode - ZQYRA_DEWARP_PTZ_UPRIGHT);
    case ZQYRA_DEWARP_ROTATE_DOUBLE_PANORAMA:
      return RotateDoublePanoramaMap(handle, *rect, param);
    case ZQYRA_DEWARP_ROTATE_PANORAMA:
      return RotatePanoramaMap(handle, *rect, param);
    case ZQYRA_DEWARP_RESET:
      return ResetMap(handle);
    case ZQYRA_DEWARP_UNDISTORT:
      return GetUndistortMap(handle, param);
    case ZQYRA_DEWARP_FISHEYE_RECTIFY:
      return GetFisheyeRectifyMap(handle, param);
    case ZQYRA_DEWARP_RESIZE:
      return GetResizeMap(handle, param);
    case ZQYRA_DEWARP_EQUIRECTANGULAR:
      return GetEquirectangularMap(handle, *rect, param);
    default:
      ALG_LOG_WARN_AT(where, "unknown dewarp mode, please check\n");
      return -2;
  }
}

bool hasOutline(int32_t mode) {
  return (mode >= ZQYRA_DEWARP_PTZ_UPRIGHT && mode <= ZQYRA_DEWARP_PTZ_RIM_DOWN) ||
         mode == ZQYRA_DEWARP_FISHEYE_RECTIFY;
}

// As unsigned numbers, negative coordinates are too large.
int checkPoint(yra::Where where, const DewarpMapHandle &handle, KEPO_Point_t in) {
  // A coordinate of -1 becomes 4294967295 and fails the same comparison as one past the end.
  ALG_CHECK_AT(where, static_cast<uint32_t>(in.x) < handle.dst_width, "in->x < handle_inner->dst_width");
  ALG_CHECK_AT(where, static_cast<uint32_t>(in.y) < handle.dst_height, "in->y < handle_inner->dst_height");
  return 0;
}

int reported(yra::Where where, int status, const char *failure) {
  if (status != 0) ALG_LOG_ERR_AT(where, "%s\n", failure);
  return status;
}

}  // namespace

int AlgUtilsACCUnit::CreateDewarpMap(DewarpMapHandle **mapHandle,
                                     const zqyra_alg_utils_dewarp_create_param_tag *param) {
  const int32_t sizes[] = {static_cast<int32_t>(param->dst_height), static_cast<int32_t>(param->dst_width), 2};
  // Owns the matrix until the handle is stored, so that a failed reset or allocation does not leak
  // it.
  yra::OwnedMatrix map;
  const int status = KEPO_Matrix_Create2(map.slot(), 3, sizes, nullptr, KEPO_MATRIX_16S, nullptr, nullptr, 0);
  if (status != 0) return reported(YRA_HERE, status, "map matrix create fail");
  KEPO_Matrix_AddMemHandle(map, unitContext->mem_handle);
  const DewarpMapHandle handle{this,
                               map,
                               param->dst_width,
                               param->dst_height,
                               param->src_width,
                               param->src_height,
                               param->color_space,
                               param->mode,
                               nullptr,
                               0};
  ALG_CHECK_STATUS(ResetMap(handle));
  // The record is allocated after everything else that can fail, so no error path has to free it.
  void *const record = ZQYRA_SDK_Utils_Mem_AllocCpu(unitContext->mem_handle, sizeof handle);
  if (!record) return reported(YRA_HERE, -1, "map handle alloc fail");
  *mapHandle = new (record) DewarpMapHandle(handle);
  map.release();
  return 0;
}

int AlgUtilsACCUnit::DestroyDewarpMap(DewarpMapHandle *mapHandle) {
  const auto giveBack = [&](void *record) { return ZQYRA_SDK_Utils_Mem_FreeCpu(unitContext->mem_handle, record); };
  ALG_CHECK_STATUS(reported(YRA_HERE, KEPO_Matrix_Destroy(mapHandle->map), "map matrix destroy fail"));
  // The resized handle is reached through the main record, so that record has to be freed last.
  // The first failure ends the call.
  if (DewarpMapHandle *const resized = mapHandle->resize_map) {
    ALG_CHECK_STATUS(reported(YRA_HERE, KEPO_Matrix_Destroy(resized->map), "map reisze map free fail"));
    ALG_CHECK_STATUS(reported(YRA_HERE, giveBack(resized), "map resize free fail"));
  }
  return reported(YRA_HERE, giveBack(mapHandle), "map handle free fail");
}

int AlgUtilsACCUnit::UpdateDewarpMap(DewarpMapHandle *mapHandle, int32_t mode, const zqyra_rect_tag *rect, void *param,
                                     kepo_matrix_t *out) {
  ALG_CHECK_STATUS(build(YRA_HERE, *mapHandle, mode, rect, {param}));
  // The outline is read from the map, so the builder must have run. These modes need rect even
  // where the builder takes none, as for ZQYRA_DEWARP_FISHEYE_RECTIFY.
  if (hasOutline(mode)) ALG_CHECK_STATUS(GetPartDewarpRectPoint(*rect, mapHandle->map, out, unitContext->mem_handle));
  // The handle's own map has just changed, so ImageDewarpProcess must go back to it instead of the
  // resized one.
  if (mode != ZQYRA_DEWARP_RESIZE) mapHandle->use_resize_map = 0;
  return 0;
}

int AlgUtilsACCUnit::ImageDewarpProcess(DewarpMapHandle *mapHandle, const kepo_image_t *src, int32_t num,
                                        kepo_image_t *dst) {
  // This is the interpolation mode given at creation, not the dewarp mode that UpdateDewarpMap
  // takes.
  if (mapHandle->mode != ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR) {
    ALG_LOG_WARN("un support interp mode, please check\n");
    return -1;
  }
  const DewarpMapHandle *const used =
      mapHandle->use_resize_map && mapHandle->resize_map ? mapHandle->resize_map : mapHandle;
  for (int32_t i = 0; i < num; ++i) {
    const int status = ALG_DeWarpGeneral(used, src[i], dst[i]);
    if (status == 0) continue;
    ALG_LOG_ERR("dewarp failed, ret = %d", status);
    return status;
  }
  return 0;
}

int AlgUtilsACCUnit::GetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in, int32_t num,
                                       zqyra_alg_utils_point2f_tag *out) {
  const auto map = yra::readView<Entry>(mapHandle->map);
  if (!map) return -1;
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkPoint(YRA_HERE, *mapHandle, in[i]));
    const Entry entry = map.row(in[i].y)[in[i].x];
    out[i] = {entry.x / 8.0f, entry.y / 8.0f};
    // Such a point is reported but still handed out, and the loop goes on. An index outside the
    // map, by contrast, ends the call, with the points before it already written.
    if (out[i].x > mapHandle->src_width || out[i].y > mapHandle->src_height) {
      ALG_LOG_ERR("the computed coordinate lies outside the source image\n");
    }
  }
  return 0;
}

int AlgUtilsACCUnit::SetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in,
                                       const zqyra_alg_utils_point2f_tag *pos, int32_t num) {
  const Map map = updateMap(*mapHandle);
  if (!map) return -1;
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK_STATUS(checkPoint(YRA_HERE, *mapHandle, in[i]));
    // The subtraction is done in float, so a source narrower than 2 gives a negative bound instead
    // of wrapping around. With a width of 1920, 1917.5 passes and 1918 does not.
    ALG_CHECK_TEXT(pos[i].x < mapHandle->src_width - 2.0f, "pos->x < handle_inner->src_width - 2");
    ALG_CHECK_TEXT(pos[i].y < mapHandle->src_height - 2.0f, "pos->y < handle_inner->src_height - 2");
    // Positions are stored in eighths: 5.625 becomes 45, which GetDewarpMapPoint turns back into
    // 5.625. Negative ones become 0, and the largest that fits is 65535 / 8 = 8191.875. Points set
    // before a failing one stay set.
    map.row(in[i].y)[in[i].x] = {yra::saturate<uint16_t>(pos[i].x * 8), yra::saturate<uint16_t>(pos[i].y * 8)};
  }
  return 0;
}
