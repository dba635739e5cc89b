// A network's input, with the NEON resize and conversions where they know the colour spaces.
#include "algutils/include/img_preprocess_arm.h"
#include "algutils/src/algutils/acc_unit/arm/element_vectors.h"
#include "algutils/src/algutils/common/network_input/network_input.h"
#include "algutils/src/imgpreprocess/platform/arm/back_end.h"

namespace {

// Writes (sample - mean) * scale for a row of one plane, so just the first mean and the first
// scale are read. A sample of 130 with mean 120 and scale 0.5 gives 5, which is then stored as an
// Element.
template <class Element>
void normalizePlaneRow(const uint8_t *src, uint8_t *dst, size_t pixels, const float *means, const float *scales) {
  const float mean = *means, scale = *scales;
  yra::arm::convertThroughFloats<uint8_t, Element>(src, dst, pixels,
                                                   [=](auto sample) { return (sample - mean) * scale; });
}

// It asks first, since the NEON entries log what they refuse.
struct NeonTools final : yra::PictureTools {
  int resize(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) override {
    // The NEON call gets no param, so it cannot see the resize mode; CnnPreProcess has already
    // turned away a csc_param that asks for anything but bilinear. If the call fails, the C
    // version does the whole picture again.
    if (yra::neon::canResize(src.image_info.color_space) && ZQYRA_ImageResize_arm(&src, &dst, 1, nullptr) == 0)
      return 0;
    return ZQYRA_ImageResizeExt_c(&src, nullptr, &dst, nullptr, 1, &param, nullptr);
  }

  int convert(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) override {
    const yra::Conversion *const row =
        yra::neon::findConversion(src.image_info.color_space, dst.image_info.color_space);
    // The lookup may find no row for the two colour spaces, hence the test for null. A row that is
    // found must also offer the matrix chosen by csc_mode, or the C version converts.
    const bool isOffered = row && row->offers(param.csc_mode);
    if (isOffered && ZQYRA_ImageConvertExt_arm(&src, nullptr, &dst, nullptr, 1, &param, nullptr) == 0) return 0;
    return ZQYRA_ImageConvertExt_c(&src, nullptr, &dst, nullptr, 1, &param, nullptr);
  }

  // Each type is answered with its own instance of normalizePlaneRow. Null means that there is
  // none for this type, so the caller has to test the answer before calling it.
  yra::NormalizeRow planeRowFor(uint32_t baseType) const override {
    switch (baseType) {
      case KEPO_MATRIX_8U:
        return normalizePlaneRow<uint8_t>;
      case KEPO_MATRIX_8S:
        return normalizePlaneRow<int8_t>;
      case KEPO_MATRIX_32S:
        return normalizePlaneRow<int32_t>;
      case KEPO_MATRIX_16F:
        return normalizePlaneRow<yra::Half>;
      default:
        return nullptr;
    }
  }

  bool logsFailures() const override { return false; }
};

}  // namespace

int AlgUtilsACCUnit_ARM::CnnPreProcess(const kepo_image_t *src_image, KEPO_Rect_t *rect, uint32_t src_num, void *dst,
                                       CNNPreProcessParam *param, zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  // Without a csc_param there is no mode to object to, and the call goes on.
  if (param->csc_param && param->csc_param->resize_mode != ZQYRA_RESIZE_MODE_BILINEAR) return -1;
  NeonTools tools;
  // The tools live on this stack frame and serve this one call. Any failure is reported as -1.
  return yra::makeNetworkInput(*this, tools, {src_image, rect, src_num, dst, param, ctrl}) == 0 ? 0 : -1;
}
