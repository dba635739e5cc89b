// Images, or their regions of interest, in another colour space.
#define ALG_LOG_TAG "vorpane"
#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/resize/picture_pair.h"

// Pairs are handled in order and the first failure ends the call, so the destinations before it
// are already written by then.
int AlgUtilsACCUnit::ConvertCS(const kepo_image_t *src, uint32_t num, kepo_image_t *dst, int32_t src_roi,
                               int32_t dst_roi, int32_t csc_mode) {
  zqyra_image_resize_param_tag param{};
  // The struct carries its own size; apart from this and the mode, its fields keep the zeros set
  // by the braces.
  param.size = sizeof param;
  param.csc_mode = csc_mode;
  for (uint32_t i = 0; i < num; ++i) {
    if (!yra::resize::announce(src[i], dst[i])) return -1;
    auto pictures = yra::resize::describe(src[i], src_roi, dst[i], dst_roi);
    if (!pictures) return -1;
    const int status = ZQYRA_ImageConvertExt_c(&pictures->src, nullptr, &pictures->dst, nullptr, 1, &param, nullptr);
    if (status != 0) {
      ALG_LOG_ERR("ConvertCS failed, ret:%d\n", status);
      return status;
    }
  }
  return 0;
}
