/*
 * Builds a network's input from regions of a batch of images by handing the job to a shared
 * builder, which gets resize and convert callbacks that run the portable C picture routines.
 */
#include "algutils/include/img_preprocess.h"
#include "algutils/src/algutils/common/network_input/network_input.h"

namespace {

struct PortableTools final : yra::PictureTools {
  int resize(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) override {
    // The batch holds a single picture, so the status returned is that picture's own.
    return ZQYRA_ImageResizeExt_c(&src, nullptr, &dst, nullptr, 1, &param, nullptr);
  }
  int convert(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) override {
    return ZQYRA_ImageConvertExt_c(&src, nullptr, &dst, nullptr, 1, &param, nullptr);
  }
  bool logsFailures() const override { return true; }
};

}  // namespace

int AlgUtilsACCUnit::CnnPreProcess(const kepo_image_t *src_image, KEPO_Rect_t *rect, uint32_t src_num, void *dst,
                                   CNNPreProcessParam *param, zqyra_alg_utils_cnnpre_param_tag *ctrl) {
  PortableTools tools;
  return yra::makeNetworkInput(*this, tools, {src_image, rect, src_num, dst, param, ctrl});
}
