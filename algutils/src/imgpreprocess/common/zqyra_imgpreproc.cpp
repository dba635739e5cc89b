// The checked entries, and the version.
#include <atomic>
#include <cstdio>

#include "algutils/include/img_preprocess_arm.h"
#include "algutils/src/imgpreprocess/common/picture_check.h"
#include "algutils/src/imgpreprocess/common/picture_normalize.h"

namespace {

// Logs under the place of the entry that calls it, since where is built there, and hands the
// status back, so that an entry can log and leave in one return statement.
int refused(yra::Where where, int status) {
  ALG_LOG_ERR_AT(where, "param invalid\n");
  return status;
}

}  // namespace

// The arguments are checked once, before a back end is chosen, so both back ends get pictures that
// have passed the same check. Here platform serves as a switch: anything but null selects the NEON
// function.
int ZQYRA_ImageResize(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_resize_param_check(src, nullptr, dst, nullptr, num);
  if (status != 0) return refused(YRA_HERE, status);
  return (platform ? ZQYRA_ImageResize_arm : ZQYRA_ImageResize_c)(src, dst, num, platform);
}

int ZQYRA_ImageResizeExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                         const void *platform) {
  // A null param gives -2 without a look at the pictures, so when both are wrong the caller sees
  // -2 and not the status of the check.
  const int status = param ? image_resize_param_check(src, src_rects, dst, dst_rects, num) : -2;
  if (status != 0) return refused(YRA_HERE, status);
  // The back end reads this copy, so a change to the caller's structure during the call can't
  // reach it. The copy lives only until the return.
  const zqyra_image_resize_param_tag own = *param;
  if (platform) return ZQYRA_ImageResizeExt_arm(src, src_rects, dst, dst_rects, num, &own);
  return ZQYRA_ImageResizeExt_c(src, src_rects, dst, dst_rects, num, &own, platform);
}

// There is one copy routine for both cases, so platform is passed on and doesn't select a function
// as it does for resize and convert.
int ZQYRA_ImageCopy(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_copy_param_check(src, nullptr, dst, nullptr, num);
  return status != 0 ? refused(YRA_HERE, status) : ZQYRA_ImageCopy_c(src, dst, num, platform);
}

int ZQYRA_ImageCopyExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                       const zqyra_rect_tag *dst_rects, int32_t num, const void *platform) {
  const int status = image_copy_param_check(src, src_rects, dst, dst_rects, num);
  if (status != 0) return refused(YRA_HERE, status);
  return ZQYRA_ImageCopyExt_c(src, src_rects, dst, dst_rects, num, platform);
}

int ZQYRA_ImageConvert(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  const int status = image_convert_param_check(src, nullptr, dst, nullptr, num);
  if (status != 0) return refused(YRA_HERE, status);
  return (platform ? ZQYRA_ImageConvert_arm : ZQYRA_ImageConvert_c)(src, dst, num, platform);
}

int ZQYRA_ImageConvertExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                          const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                          const void *platform) {
  // The same order as in ZQYRA_ImageResizeExt: param first, because it is dereferenced below, then
  // the pictures and rectangles.
  const int status = param ? image_convert_param_check(src, src_rects, dst, dst_rects, num) : -2;
  if (status != 0) return refused(YRA_HERE, status);
  const zqyra_image_resize_param_tag own = *param;
  if (platform) return ZQYRA_ImageConvertExt_arm(src, src_rects, dst, dst_rects, num, &own, platform);
  // Reached only when platform is null, so the literal passes on the same value.
  return ZQYRA_ImageConvertExt_c(src, src_rects, dst, dst_rects, num, &own, nullptr);
}

int ZQYRA_ImageResizeAndConvert(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  ALG_CHECK_STATUS(yra::checkWholePairs(PICTURE_CALLER, src, nullptr, dst, nullptr, num));
  return ZQYRA_ImageResizeAndConvert_c(src, dst, num, platform);
}

int ZQYRA_ImageResizeAndConvertExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                                   const zqyra_rect_tag *dst_rects, int32_t num,
                                   const zqyra_image_resize_param_tag *param, const void *platform) {
  // Here the pictures are checked before param, the reverse of ZQYRA_ImageResizeExt. With both
  // wrong, the status of the pictures is the one returned.
  ALG_CHECK_STATUS(yra::checkWholePairs(PICTURE_CALLER, src, src_rects, dst, dst_rects, num));
  if (!param) return refused(YRA_HERE, -2);
  const zqyra_image_resize_param_tag own = *param;
  return ZQYRA_ImageResizeAndConvertExt_c(src, src_rects, dst, dst_rects, num, &own, platform);
}

int ZQYRA_ImageCNNPreProcess(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst, int32_t num,
                             const zqyra_image_cnnpre_param_tag *param, const void *platform) {
  const yra::Caller caller = PICTURE_CALLER;
  // This entry takes no destination rectangles, so null stands in their place.
  ALG_CHECK_STATUS(yra::checkWholePairs(caller, src, src_rects, dst, nullptr, num));
  if (!param) return refused(YRA_HERE, -2);
  const zqyra_image_cnnpre_param_tag own = *param;
  // Mean and norm values, and the room for floats, are checked only when the output isn't 8-bit.
  // Whoever adds a data type gets these checks for it without a change here.
  if (own.dest_data_type != CNN_PREPROCESS_DEST_8BIT) {
    ALG_CHECK_STATUS(yra::checkNormalizeValues(caller, own.mean_value, own.mean_mode, own.norm_value, own.norm_mode));
    for (int32_t i = 0; i < num; ++i) {
      // The room is asked for in elements of a float, not in bytes: a picture 224 wide passes 224
      // and 4, which is 896 bytes.
      ALG_CHECK_STATUS(yra::checkRowHolds(caller, dst[i], dst[i].image_info.width, sizeof(float)));
    }
  }
  return ZQYRA_ImageCNNPreProcess_c(src, src_rects, dst, num, &own, platform);
}

// Fills in the version and returns 0, or returns -1 for a null pointer. A null pointer is also a
// way to have the revision and the build time logged.
int ZQYRA_ImagePreProcGetVersion(zqyra_image_version_tag *version) {
  constexpr int kRevision = 1539239;
  if (!version) {
    static std::atomic<bool> logged{false};
    // exchange returns the former value, so just one call sees false, even when several threads
    // arrive together. A separate load and store could let two of them log.
    if (!logged.exchange(true)) {
      ZQYRA_ALG_Log_Print(ALG_LOG_TAG, "Version", __FILE__, __LINE__, __func__,
                          "Svn revision = %d, Build time = %s, %s\n", kRevision, __DATE__, __TIME__);
    }
    // Every call with null ends here, whether it logged or not.
    return -1;
  }
  *version = zqyra_image_version_tag{520, kRevision, "", __DATE__, __TIME__};
  // This comes after the assignment, which overwrites the whole structure, name included. snprintf
  // cuts a text that is too long for the field and still ends it with a zero.
  snprintf(version->name, sizeof version->name, "vorpane v%s", "1.1.0.r1539239");
  return 0;
}
