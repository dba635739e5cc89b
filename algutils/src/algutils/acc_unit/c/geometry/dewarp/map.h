// The builders of dewarp maps, and the remap through one. A builder answers 0, or the status of the update.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"

namespace yra::dewarp {

// A position in the source, in eighths of a pixel. (0, 0) also stands for a pixel that has no source.
struct Entry {
  uint16_t x, y;
};
using Map = MatrixView<Entry>;

// For builders that leave the rest of the map as it is.
inline Map updateMap(const DewarpMapHandle &handle) {
  return updateView<Entry>(handle.map);
}

// A rectangle without its last row and column, which is how the fisheye builders and the outline take it.
struct Area {
  explicit Area(const zqyra_rect_tag &rect)
      : left(rect.ul.x), top(rect.ul.y), width(rect.lr.x - rect.ul.x), height(rect.lr.y - rect.ul.y) {}

  bool empty() const { return width < 1 || height < 1; }
  Entry *row(const Map &map, int y) const { return map.row(top + y) + left; }

  int left, top, width, height;
};

using Lens = zqyra_alg_utils_dewarp_general_param_tag;
using Wall = zqyra_alg_utils_dewarp_wall_180_param_tag;
using PtzView = zqyra_alg_utils_dewarp_part_param_tag;
using Rotation = zqyra_alg_utils_dewarp_rotate_param_tag;

// panorama.cpp: all around the axis of a fisheye lens.
int GetPanoramaTopRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens);
int GetPanoramaBottomRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens);
int GetDoublePanoramaTopRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens);
int GetDoublePanoramaBottomRimMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Lens &lens);
int RotatePanoramaMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Rotation &rotation);
int RotateDoublePanoramaMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Rotation &rotation);

// grid_views.cpp: views of a fisheye lens that are computed on a coarse grid.
int GetWall180SineMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Wall &wall);
int GetWall180Map(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const Wall &wall);
int GetPtzViewMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect, const PtzView &view, int orientation);

// camera_models.cpp: maps in floating point.
int GetUndistortMap(DewarpMapHandle &handle, const zqyra_alg_utils_dewarp_two_iter_opt_param_tag &param);
int GetFisheyeRectifyMap(DewarpMapHandle &handle, const zqyra_alg_utils_dewarp_fisheye_rsp_param_tag &param);
int GetEquirectangularMap(DewarpMapHandle &handle, const zqyra_rect_tag &rect,
                          const zqyra_alg_utils_dewarp_equirectangular_param_tag &param);

// resize_map.cpp
int GetResizeMap(DewarpMapHandle &handle, const zqyra_alg_utils_dewarp_resize_param_tag &param);

// remap.cpp. Of the handle or of its resize map.
int ALG_DeWarpGeneral(const DewarpMapHandle *mapHandle, kepo_image_t src, kepo_image_t dst);

}  // namespace yra::dewarp
