// Turns 8-bit gray or RGB samples into floats or scaled integers, with a mean and a scale for each
// colour. The entries settle the modes into one triple of means and one of scales; normalize tests
// each pair and normalizePicture writes it at once, so a failing pair leaves the ones before it
// written. ZQYRA_SubmeanNormalize checks modes, pointers and strides first and then goes on to
// ZQYRA_SubmeanNormalize_c; the _c entries leave those checks to their caller.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/imgpreprocess/common/picture_normalize.h"

#include <algorithm>
#include <array>

#include "algutils/include/normalize.h"
#include "algutils/include/numbers.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using yra::Caller;
using Values = std::array<float, 3>;  // R, G, B

// Mode 0 and the last mode of either list read no values; they give a mean of 0 and a scale of 1.
enum : uint32_t { kOneMean = 1, kThreeMeans = 2, kLastMeanMode = 3 };
enum : uint32_t { kBy255 = 1, kBy128 = 2, kOneScale = 3, kThreeScales = 4, kLastNormMode = 5 };

bool readsMeans(uint32_t mode) {
  return mode == kOneMean || mode == kThreeMeans;
}
bool readsScales(uint32_t mode) {
  return mode == kOneScale || mode == kThreeScales;
}

Values all(float value) {
  return {value, value, value};
}

Values meansOf(const float *values, uint32_t mode) {
  if (!values || !readsMeans(mode)) return all(0);
  return mode == kOneMean ? all(values[0]) : Values{values[0], values[1], values[2]};
}

// The factor for kBy255 is passed in because the float and the fixed-point entry use different
// ones. Null values give a scale of 1 in the modes that would read them.
Values scalesOf(const float *values, uint32_t mode, float by255) {
  if (!values || !readsScales(mode)) return all(mode == kBy255 ? by255 : mode == kBy128 ? 1.0f / 128 : 1);
  return mode == kOneScale ? all(values[0]) : Values{values[0], values[1], values[2]};
}

bool canBeNormalized(uint32_t space) {
  return space == ZQYRA_COLORSPACE_GRAY || yra::isPackedRgb(space) || yra::isPlanarRgb(space);
}

template <class Element>
void normalizePicture(const zqyra_pic_tag &src, const zqyra_pic_tag &dst, Values means, Values scales) {
  const zqyra_image_info_tag &info = src.image_info;
  // Values come in the order R, G, B, so for samples that begin with B the outer two are swapped:
  // {10, 20, 30} becomes {30, 20, 10}. They are passed by value, so the next picture starts from
  // the original order.
  if (yra::sampleOrder(info.color_space)[0] == 'B') {
    std::swap(means[0], means[2]);
    std::swap(scales[0], scales[2]);
  }
  const auto store = [](float value) { return yra::roundTo<Element>(value); };
  // The source's size and colour space are used for both pictures; a width that turns negative as
  // int32_t is treated as empty.
  const yra::Region whole{0, 0, std::max<int32_t>(info.width, 0), static_cast<int32_t>(info.height)};
  const yra::Planes from = yra::planesOf(src, info.color_space, whole),
                    to = yra::planesOf(dst, info.color_space, whole);
  for (int k = 0; k < from.count; ++k) {
    for (int y = 0; y < whole.height; ++y) {
      const uint8_t *const samples = from.plane[k].row(y);
      uint8_t *const elements = to.plane[k].row(y);
      // Packed pixels take all three values from one plane. Otherwise plane k takes the k-th value
      // alone, and gray, with its one plane, the first.
      if (from.plane[k].channels == 3) {
        yra::normalizeRow<3>(samples, elements, whole.width, means.data(), scales.data(), store);
      } else {
        yra::normalizeRow<1>(samples, elements, whole.width, &means[k], &scales[k], store);
      }
    }
  }
}

template <class Element>
int normalize(const Caller &caller, const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num,
              const Values &means, const Values &scales) {
  for (int32_t i = 0; i < num; ++i) {
    const uint32_t space = src[i].image_info.color_space;
    if (space != dst[i].image_info.color_space) {
      PICTURE_LOG_ERR(caller, "Not same color space. src:%d dst:%d\n", space, dst[i].image_info.color_space);
      return -3;
    }
    if (!canBeNormalized(space)) {
      PICTURE_LOG_ERR(caller, "Not support color space:%d\n", space);
      return -1;
    }
    ALG_CHECK_STATUS(yra::checkCpuPlanes(caller, src[i], dst[i]));
    normalizePicture<Element>(src[i], dst[i], means, scales);
  }
  return 0;
}

}  // namespace

namespace yra {

int checkNormalizeValues(const Caller &caller, const float *mean_value, uint32_t mean_mode, const float *norm_value,
                         uint32_t norm_mode) {
  if ((mean_value || !readsMeans(mean_mode)) && (norm_value || !readsScales(norm_mode))) return 0;
  PICTURE_LOG_ERR(caller, "Null error. mean_value:%p norm_value:%p\n", mean_value, norm_value);
  return -2;
}

int checkRowHolds(const Caller &caller, const zqyra_pic_tag &pic, uint32_t pixels, uint32_t sampleBytes) {
  const zqyra_image_info_tag &info = pic.image_info;
  // Computed in 64 bits so that a large width cannot wrap. 100 pixels of 3 bytes stored as 4-byte
  // floats need a stride of at least 1200.
  const uint64_t rowBytes = uint64_t{pixels} * pixelBytes(info.color_space) * sampleBytes;
  if (rowBytes <= info.stride && info.stride <= INT32_MAX) return 0;
  PICTURE_LOG_ERR(caller, "invalid stride. width:%d stride:%d bytes of a sample:%d\n", pixels, info.stride,
                  sampleBytes);
  return -5;
}

}  // namespace yra

int ZQYRA_SubmeanNormalizeExt_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                                uint32_t mean_mode, const float *norm_value, uint32_t norm_mode,
                                const void * /*platform*/) {
  constexpr float kBelowOne255th = 0.00392156f;  // 255 stays below 1
  return normalize<float>(PICTURE_CALLER, src, dst, num, meansOf(mean_value, mean_mode),
                          scalesOf(norm_value, norm_mode, kBelowOne255th));
}

int ZQYRA_SubmeanNormalizeExt_fixed_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num,
                                      const float *mean_value, uint32_t mean_mode, const float *norm_value,
                                      uint32_t norm_mode, const void * /*platform*/, float q) {
  Values scales = scalesOf(norm_value, norm_mode, 1.0f / 255);
  // Scaling the factors once by q puts it into every element: a scale of 0.5 with q = 1024 becomes
  // 512, and the result is rounded to int32_t.
  for (float &scale : scales) scale *= q;
  return normalize<int32_t>(PICTURE_CALLER, src, dst, num, meansOf(mean_value, mean_mode), scales);
}

int ZQYRA_SubmeanNormalize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                             uint32_t mean_mode, uint32_t norm_mode, const void *platform) {
  return ZQYRA_SubmeanNormalizeExt_c(src, dst, num, mean_value, mean_mode, nullptr, norm_mode, platform);
}

int ZQYRA_SubmeanNormalize(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                           uint32_t mean_mode, uint32_t norm_mode, const void *platform) {
  if (mean_mode > kLastMeanMode) {
    ALG_LOG_ERR("not support mean mode:%d\n", mean_mode);
    return -1;
  }
  if (norm_mode > kLastNormMode || readsScales(norm_mode)) {
    ALG_LOG_ERR("not support normalize mode:%d\n", norm_mode);
    return -1;
  }
  const Caller caller = PICTURE_CALLER;
  ALG_CHECK_STATUS(yra::checkNormalizeValues(caller, mean_value, mean_mode, nullptr, norm_mode));
  // checkLists would refuse a count of 0, which here is a success with nothing done.
  if (num > 0) ALG_CHECK_STATUS(yra::checkLists(caller, src, dst, num));
  for (int32_t i = 0; i < num; ++i) {
    const uint32_t space = src[i].image_info.color_space;
    // Leaving the loop lets normalize write the pairs before this one and then give the proper
    // code; later pairs are not reached, so their strides need no check.
    if (space != dst[i].image_info.color_space || !canBeNormalized(space)) break;  // refused in its turn
    ALG_CHECK_STATUS(yra::checkRowHolds(caller, src[i], src[i].image_info.width, 1));
    ALG_CHECK_STATUS(yra::checkRowHolds(caller, dst[i], src[i].image_info.width, sizeof(float)));
  }
  return ZQYRA_SubmeanNormalize_c(src, dst, num, mean_value, mean_mode, norm_mode, platform);
}
