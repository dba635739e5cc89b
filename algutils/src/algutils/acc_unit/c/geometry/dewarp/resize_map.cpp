// The second map of a handle, with which a map that was built for one size of images serves smaller ones.
#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/plane_resize.h"
#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/map.h"
#include "sdk/core/memory/utils_mem.h"

namespace yra::dewarp {
namespace {

using Sizes = zqyra_alg_utils_dewarp_resize_param_tag;

// The sizes are widened to 64 bits, so that signed and unsigned ones compare by value.
bool serves(const DewarpMapHandle &map, const Sizes &sizes) {
  return int64_t{map.src_width} == sizes.src_act_width && int64_t{map.src_height} == sizes.src_act_height &&
         int64_t{map.dst_width} == sizes.dst_act_width && int64_t{map.dst_height} == sizes.dst_act_height;
}

// Gives the handle a resize map with a matrix of the new size. After a failure the old one is still there.
int provide(Where where, DewarpMapHandle &handle, const Sizes &sizes) {
  // A reference to the handle's own pointer, so that a record allocated below is stored in the
  // handle.
  DewarpMapHandle *&resized = handle.resize_map;
  // Only the destination size decides whether the matrix can stay, since it has one entry for each
  // destination pixel. Its contents are left to the caller to refill.
  if (resized && KEPO_Matrix_Rows(resized->map) == sizes.dst_act_height &&
      KEPO_Matrix_Cols(resized->map) == sizes.dst_act_width) {
    return 0;
  }
  zqyra_utils_mem_hndl_s *const memory = handle.accunit->unitContext->mem_handle;
  // The new matrix is created before the old one is destroyed, so a failed creation costs the
  // handle nothing.
  OwnedMatrix matrix;
  int status = KEPO_Matrix_Create(matrix.slot(), sizes.dst_act_height, sizes.dst_act_width, 0,
                                  KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_16U, 2), nullptr, nullptr, 0);
  if (status != 0) {
    ALG_LOG_ERR_AT(where, "resize map create failed\n");
    return status;
  }
  KEPO_Matrix_AddMemHandle(matrix, memory);
  if (!resized) {
    void *const record = ZQYRA_SDK_Utils_Mem_AllocCpu(memory, sizeof handle);
    if (!record) return -1;
    // The copy still names the handle's own matrix in its map. That one must not be destroyed,
    // hence the destroy stands only in the other branch, and the assignment below replaces it.
    resized = new (record) DewarpMapHandle(handle);
  } else if ((status = KEPO_Matrix_Destroy(resized->map)) != 0) {
    ALG_LOG_ERR_AT(where, "pre resize map destroy failed\n");
    return status;
  }
  resized->map = matrix.release();
  return 0;
}

bool resample(const MatrixView<const Entry> &from, const Map &to) {
  if (from.rows() == to.rows() && from.cols() == to.cols()) {
    // Row by row, because the two matrices may differ in their steps.
    for (int y = 0; y < to.rows(); ++y) std::copy_n(from.row(y), to.cols(), to.row(y));
    return true;
  }
  PlaneResize<uint8_t> plane{};
  plane.dstWidth = to.cols();
  plane.dstHeight = to.rows();
  if (!reserveBilinear(plane, 2)) return false;
  // An entry goes through as two interleaved 16-bit channels, x and y, so the steps are halved
  // from bytes to elements.
  ResizeBilinear_16u_c(&from.data()->x, from.cols(), from.rows(), from.step() / 2, &to.data()->x, to.cols(), to.rows(),
                       to.step() / 2, 2);
  return true;
}

// Fits the positions to the new source size; resample has only fitted the number of entries. The
// products are cut towards zero and must fit 16 bits. (0, 0) stays (0, 0), so a pixel without a
// source keeps its mark.
void scaleEntries(const Map &map, float scaleX, float scaleY) {
  for (int y = 0; y < map.rows(); ++y) {
    std::transform(map.row(y), map.row(y) + map.cols(), map.row(y), [=](Entry entry) {
      return Entry{static_cast<uint16_t>(entry.x * scaleX), static_cast<uint16_t>(entry.y * scaleY)};
    });
  }
}

}  // namespace

int GetResizeMap(DewarpMapHandle &handle, const Sizes &param) {
  // The handle's own map fits, so the resize map is switched off but kept for a later call. The
  // assignment also yields the status 0.
  if (serves(handle, param)) return handle.use_resize_map = 0;
  // A set flag means that the resize map exists and is filled, which is why it is tested before
  // the pointer is followed.
  if (handle.use_resize_map && serves(*handle.resize_map, param)) return 0;
  if (std::min({param.src_act_width, param.src_act_height, param.dst_act_width, param.dst_act_height}) < 2) {
    ALG_LOG_ERR("an active size is below 2\n");
    return -1;
  }
  ALG_CHECK_STATUS(provide(YRA_HERE, handle, param));
  // If a later step fails, the flag stays down, and the next call fills the map again instead of
  // taking the early return above.
  handle.use_resize_map = 0;  // until it is filled
  DewarpMapHandle &resized = *handle.resize_map;
  resized.src_width = param.src_act_width;
  resized.src_height = param.src_act_height;
  resized.dst_width = param.dst_act_width;
  resized.dst_height = param.dst_act_height;

  // Starts from the handle's own map each time, not from the last resized one, so rounding does
  // not add up over calls.
  const auto from = readView<Entry>(handle.map);
  const Map to = writeView<Entry>(resized.map);
  if (!from || !to || !resample(from, to)) return -1;
  // From a source 1920 wide to one of 960 the factor is 0.5: an x of 800, pixel 100, becomes 400,
  // pixel 50.
  scaleEntries(to, static_cast<float>(resized.src_width) / handle.src_width,
               static_cast<float>(resized.src_height) / handle.src_height);
  handle.use_resize_map = 1;
  return 0;
}

}  // namespace yra::dewarp
