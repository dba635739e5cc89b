// Images, or their regions of interest, stretched to the size of others.
#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/resize/picture_pair.h"

namespace {

constexpr const char *kRegionTag = "vorpane";  // the module under which a bad region is logged

// A region that cannot be read counts as one that does not fit. For a width of 100 a corner
// difference of 99 passes and one of 100 does not.
bool regionFits(kepo_image_t image) {
  KEPO_Rect_t region{};
  return KEPO_Image_GetROI(image, &region) == 0 && region.lr.x - region.ul.x < KEPO_Image_Width(image) &&
         region.lr.y - region.ul.y < KEPO_Image_Height(image);
}

}  // namespace

int AlgUtilsACCUnit::BilinearResize(const kepo_image_t *src, uint32_t num, kepo_image_t *dst, int32_t src_roi,
                                    int32_t dst_roi) {
  // `where` is captured outside the lambda body so that the messages logged inside it carry this
  // method's place.
  return yra::forEachInBatch({src}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    if (!yra::resize::announce(src[i], dst[i])) return -1;
    // A region is checked only if its flag is set, and before describe uses it.
    if ((src_roi && !regionFits(src[i])) || (dst_roi && !regionFits(dst[i]))) {
      if (ZQYRA_ALG_Log_GetModuleLevel(kRegionTag) >= ZQYRA_ALG_LOG_ERROR) {
        ZQYRA_ALG_Log_Print(kRegionTag, "Error", __FILE__, where.line, where.function, "roi_region is invalid\n");
      }
      return -1;
    }
    auto pictures = yra::resize::describe(src[i], src_roi, dst[i], dst_roi);
    if (!pictures) return -1;
    // Pictures of equal size need no interpolation and are copied. This is asked of the described
    // pair, after the regions have been passed in, and not of the whole images.
    const int status = pictures->haveSameSize() ? ZQYRA_ImageCopy_c(&pictures->src, &pictures->dst, 1, nullptr)
                                                : ZQYRA_ImageResize_c(&pictures->src, &pictures->dst, 1, nullptr);
    if (status != 0) ALG_LOG_ERR_AT(where, "BilinearResize c failed, ret:%d\n", status);
    // The status of the copy or resize goes back to the batch loop unchanged, while the failures
    // above give -1.
    return status;
  });
}
