// Images resized and converted to the size and colour space of others, region of interest to region of interest. A pair
// takes the first of three roads that leads there: ScaleConvert; for bilinear scaling the picture library; the scaler.
#include <cstring>
#include <map>

#include "algutils/include/colorspace.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/ScaleCcap.h"
#include "algutils/include/scaler/scaler.h"
#include "algutils/src/algutils/common/resize/picture_pair.h"
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"
#include "algutils/src/algutils/common/scratch_spans.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using yra::Where;

bool is(const char *word, const char *other) {
  // A null word equals nothing, so callers may pass optional words straight through.
  return word && strcmp(word, other) == 0;
}

struct Filter {
  const char *word;
  uint32_t flag;
};

// Every other word means the first.
constexpr Filter kFilters[] = {
    {"bilinear", zq_bilinear}, {"fast_bilinear", zq_fast_bilinear}, {"bicubic", zq_bicubic}, {"area", zq_area}};

// Null falls back to the first filter too. The returned reference stays valid, as the table is
// static.
const Filter &filterOf(const char *word) {
  for (const Filter &filter : kFilters) {
    if (is(word, filter.word)) return filter;
  }
  return kFilters[0];
}

// ---- The picture library

// The range word tells of the side that is YUV, where the other one is RGB.
uint32_t cscModeOf(const char *range, uint32_t from, uint32_t to) {
  constexpr uint32_t kLimited = 0, kFull = 2;
  const auto isYuv = [](uint32_t space) { return yra::sampleOrder(space)[0] == 'Y'; };
  // Between two YUV spaces, or two that are not, the word is ignored.
  if (isYuv(from) == isYuv(to)) return kLimited;
  // Each word counts in one direction only: with "to_jpeg", RGB to YUV is full range but YUV to
  // RGB stays limited. Grey as a source is limited whatever the word.
  const bool isFull = isYuv(to) ? is(range, "to_jpeg") : is(range, "from_jpeg") && from != ZQYRA_COLORSPACE_GRAY;
  return isFull ? kFull : kLimited;
}

bool convert(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) {
  return ZQYRA_ImageConvertExt_c(&src, nullptr, &dst, nullptr, 1, &param, nullptr) == 0;
}

// The fallback of resizeThenConvert: a kernel that scales and converts together, for the pairs of
// spaces that have one. False means there is none or it failed.
bool convertInOnePass(const zqyra_pic_tag &src, const zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) {
  const cvt_cs_resize_func combined = find_cvt_cs_resize_func(src.image_info.color_space, dst.image_info.color_space);
  if (!combined) return false;
  const zqyra_pic_tag even = yra::unified(src);  // An odd last row or column has no chroma.
  const zqyra_image_info_tag &from = even.image_info, &to = dst.image_info;
  const yra::KernelPlanes in(even), out(dst);
  return combined(in.data, in.strides, out.data, out.strides, from.width, from.height, to.width, to.height, &param) ==
         0;
}

// Scales in the source's colour space into scratch memory, then converts from there into the
// destination. If any of these steps fails, the one-pass kernel is tried and writes the
// destination itself.
bool resizeThenConvert(AlgUtilsACCUnit &unit, const zqyra_pic_tag &src, zqyra_pic_tag &dst,
                       const zqyra_image_resize_param_tag &param) {
  // A single pixel of YUYV would be converted without its V.
  if (src.image_info.color_space == ZQYRA_COLORSPACE_YUYV && dst.image_info.width == 1) return false;
  // The resize of YUYV writes whole pairs only.
  const uint32_t space = src.image_info.color_space, height = dst.image_info.height;
  // A YUYV destination 5 wide gets an intermediate picture 6 wide.
  const uint32_t width = dst.image_info.width + (space == ZQYRA_COLORSPACE_YUYV ? dst.image_info.width % 2 : 0);
  const uint32_t bytes = Image_CalSize(space, width, height);
  // A size of zero bytes counts as failure, the same as scratch memory that cannot be had.
  uint8_t *const memory = bytes ? unit.scratch<uint8_t>(bytes) : nullptr;
  if (!memory) return false;
  zqyra_pic_tag resized{};
  // The chain stops at the first failure, so nothing is converted from a picture that was not
  // resized.
  return (ZQYRA_ImageInit(&resized, width, height, space, memory, nullptr) == 0 &&
          ZQYRA_ImageResize(&src, &resized, 1, nullptr) == 0 && convert(resized, dst, param)) ||
         convertInOnePass(src, dst, param);
}

// False is not an error for the batch; it sends the pair on to the scaler.
bool resizePictures(AlgUtilsACCUnit &unit, kepo_image_t srcImage, kepo_image_t dstImage, const char *range) {
  auto pictures = yra::resize::describe(srcImage, true, dstImage, true);
  if (!pictures) return false;
  // These refer into pictures, which must stay alive while they are used.
  auto &[src, dst] = *pictures;
  const zqyra_image_info_tag &from = src.image_info, &to = dst.image_info;
  if (from.color_space == to.color_space) return ZQYRA_ImageResize(&src, &dst, 1, nullptr) == 0;
  // Looked up before any pixel is touched, so a pair of spaces without a converter goes to the
  // scaler at no cost.
  if (!find_cvt_cs_func(from.color_space, to.color_space)) return false;

  zqyra_image_resize_param_tag param{};
  param.csc_mode = cscModeOf(range, from.color_space, to.color_space);
  const bool isSameSize = from.width == to.width && from.height == to.height;
  // With equal sizes the intermediate picture is skipped.
  return isSameSize ? convert(src, dst, param) : resizeThenConvert(unit, src, dst, param);
}

// ---- The scaler

// The handles of one call; null where the open has failed.
using Handles = std::map<ScaleParam, std::unique_ptr<SCALE_handle, yra::scaler::FreedBy<SCALE_close>>>;

int process(Where where, AlgUtilsACCUnit &unit, SCALE_handle *handle, ScaleParam &param, kepo_image_t src,
            kepo_image_t dst) {
  const yra::ImageView from = yra::openImage(src, yra::Access::read), to = yra::openImage(dst, yra::Access::write);
  if (!from || !to) return -1;
  uint8_t *tightInput = nullptr, *tightOutput = nullptr;
  const size_t inputBytes = param.input.tightBytes(), outputBytes = param.output.tightBytes();
  // If neither side needs a tight buffer, no scratch memory is asked for and both pointers stay
  // null.
  if (inputBytes + outputBytes > 0 &&
      !yra::takeScratch(unit, yra::span(tightInput, inputBytes), yra::span(tightOutput, outputBytes))) {
    return -1;
  }
  // Has to come before SCALE_process, which reads the two pictures out of param.
  if (!param.getInputParam(from, tightInput) || !param.getOutputParam(to, tightOutput)) return -2;
  const int status = SCALE_process(handle, &param.input.picture, &param.output.picture);
  if (status != 0) {
    ALG_LOG_ERR_AT(where, "scale failed, src_cs:%d dst_cs:%d\n", param.input.colorSpace, param.output.colorSpace);
    return status;
  }
  // Reached only after a successful scale, as finishing works on the output just produced.
  param.finishOutput();
  return 0;
}

int scale(Where where, AlgUtilsACCUnit &unit, Handles &handles, kepo_image_t src, kepo_image_t dst,
          const Filter &filter) {
  ScaleParam param(src, dst, filter.flag);
  if (!param.valid()) {
    ALG_LOG_ERR_AT(where, "scale_flag %s's io format is not support! %d-%d return %d\n", filter.word,
                   param.input.colorSpace, param.output.colorSpace, -2);
    return -2;
  }
  // Pairs with equal parameters share one handle, opened by the first of them. The map keeps its
  // own copy of param as the key, so what process later does to param does not disturb the order
  // of the map.
  const auto [entry, isNew] = handles.try_emplace(param);
  if (isNew) entry->second.reset(SCALE_open(&param.config));
  if (!entry->second) {
    ALG_LOG_ERR_AT(where, "handle is NULL\n");
    return -1;
  }
  return process(where, unit, entry->second.get(), param, src, dst);
}

}  // namespace

int AlgUtilsACCUnit::ResizeWithCS(kepo_image_t *dst, const kepo_image_t *src, uint32_t num, const char *scale_mode,
                                  const char *csc_mode) {
  const Filter &filter = filterOf(scale_mode);
  // Any other word, null included, becomes "default", so range is never null from here on.
  const char *const range = is(csc_mode, "to_jpeg") || is(csc_mode, "from_jpeg") ? csc_mode : "default";
  // Owns the handles until the method returns, so they are closed on the error paths as well.
  Handles handles;
  for (uint32_t i = 0; i < num; ++i) {
    // A status other than 0 only means that the next road is tried. It gets the caller's own
    // scale_mode, not the word of the chosen filter.
    if (ScaleConvert(src[i], dst[i], scale_mode, range) == 0) continue;
    // Tests the chosen filter, so an unknown or missing scale_mode also goes through the picture
    // library.
    if (filter.flag == zq_bilinear) {
      // Unlike a refusal by resizePictures, a failure here ends the whole call.
      if (!yra::resize::announce(src[i], dst[i])) return -1;
      if (resizePictures(*this, src[i], dst[i], range)) continue;
    }
    // No road is left after the scaler, so its status ends the batch; pairs already done stay
    // written.
    ALG_CHECK_STATUS(scale(YRA_HERE, *this, handles, src[i], dst[i], filter));
  }
  return 0;
}
