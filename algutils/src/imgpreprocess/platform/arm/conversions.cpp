// The NEON back end's table of colour conversions.
#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/platform/arm/back_end.h"
#include "algutils/src/imgpreprocess/platform/arm/conversion_kernels.h"

namespace yra::neon {

namespace {

constexpr uint32_t kI420 = ZQYRA_COLORSPACE_I420, kNv12 = ZQYRA_COLORSPACE_NV12, kNv21 = ZQYRA_COLORSPACE_NV21;
constexpr uint32_t kRgb = ZQYRA_COLORSPACE_RGB24, kBgr = ZQYRA_COLORSPACE_BGR24, kArgb = ZQYRA_COLORSPACE_ARGB;
constexpr uint32_t kRgbp = ZQYRA_COLORSPACE_RGB24P, kBgrp = ZQYRA_COLORSPACE_BGR24P;

// Each constant fixes the layouts and factors of one kernel. Being constexpr, it can be a template
// argument of inAnyMode and byMode, so the choice of kernel costs nothing at run time.
constexpr ConversionKernel nv21_to_rgb_bt601_neon = yuvToRgb<kNv21, kRgb, kFromBt601>;
constexpr ConversionKernel nv21_to_rgb_full_neon = yuvToRgb<kNv21, kRgb, kFromFullRange>;
constexpr ConversionKernel nv21_to_bgr_bt601_neon = yuvToRgb<kNv21, kBgr, kFromBt601>;
constexpr ConversionKernel nv21_to_bgr_full_neon = yuvToRgb<kNv21, kBgr, kFromFullRange>;
constexpr ConversionKernel nv21_to_argb_bt601_neon = yuvToRgb<kNv21, kArgb, kFromBt601>;
constexpr ConversionKernel nv21_to_argb_full_neon = yuvToRgb<kNv21, kArgb, kFromFullRange>;
constexpr ConversionKernel nv21_to_rgbp_neon = yuvToRgb<kNv21, kRgbp, kFromBt601>;
constexpr ConversionKernel nv12_to_rgb_neon = yuvToRgb<kNv12, kRgb, kFromBt601>;
constexpr ConversionKernel nv12_to_bgr_neon = yuvToRgb<kNv12, kBgr, kFromBt601>;
constexpr ConversionKernel nv12_to_rgbp_neon = yuvToRgb<kNv12, kRgbp, kFromBt601>;
constexpr ConversionKernel i420_to_rgb_neon = yuvToRgb<kI420, kRgb, kFromBt601>;
constexpr ConversionKernel i420_to_bgr_neon = yuvToRgb<kI420, kBgr, kFromBt601>;
// The only kernel with kFromI420Planar, whose factor of Y is 148 and not 149. With U and V at 128,
// a Y of 235 gives 235 * 148 / 2 - 1192 = 16198, and 253 after the shift by 6; kFromBt601 gives
// 16315 and 254. Merging the two would change output bytes.
constexpr ConversionKernel i420_to_rgbp_neon = yuvToRgb<kI420, kRgbp, kFromI420Planar>;
constexpr ConversionKernel rgb_to_nv12_neon = rgbToNv<kRgb, kNv12, kToBt601>;
constexpr ConversionKernel bgr_to_nv12_neon = rgbToNv<kBgr, kNv12, kToBt601>;
constexpr ConversionKernel rgb_to_nv21_bt601_neon = rgbToNv<kRgb, kNv21, kToBt601>;
constexpr ConversionKernel rgb_to_nv21_full_neon = rgbToNv<kRgb, kNv21, kToFullRange>;
constexpr ConversionKernel bgr_to_nv21_bt601_neon = rgbToNv<kBgr, kNv21, kToBt601>;
constexpr ConversionKernel bgr_to_nv21_full_neon = rgbToNv<kBgr, kNv21, kToFullRange>;
constexpr ConversionKernel rgb_to_rgbp_neon = reorder<kRgb, kRgbp>;
// Swapping the outer channels is its own inverse, so the table uses this kernel for BGR to RGB as
// well.
constexpr ConversionKernel rgb_to_bgr_neon = reorder<kRgb, kBgr>;
constexpr ConversionKernel argb_to_rgb_neon = reorder<kArgb, kRgb>;
constexpr ConversionKernel argb_to_bgr_neon = reorder<kArgb, kBgr>;

enum class Order { kept, reversed };  // of the destination's planes

// Gives a kernel the signature of cvt_cs_func. The parameters are ignored, so null is fine for
// them, and the status is always 0.
template <ConversionKernel kernel, Order kOrder = Order::kept>
int inAnyMode(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
              const uint32_t dstStrides[3], int32_t width, int32_t height, const zqyra_image_resize_param_tag *) {
  // The third plane takes the stride of the second, so U and V of I420 must have equal strides.
  // srcStrides[2] is never read.
  const uint32_t strides[] = {srcStrides[0], srcStrides[1], srcStrides[1]};
  // Swapping the first and third pointers lets a kernel that writes RGB planes fill BGR planes.
  // All three entries of dst are read even if the target has fewer planes, so the array must have
  // three.
  uint8_t *const reversed[] = {dst[2], dst[1], dst[0]};
  // A negative width becomes 0 because convertFrom stops only when x equals the width, and would
  // go on to convertRow with a negative count. A negative height needs no such care: the kernels'
  // row loops then don't run.
  kernel({src, strides, kOrder == Order::reversed ? reversed : dst, dstStrides, std::max(width, 0), height});
  return 0;
}

// The mask has bits 0 to 2 set, one for each mode that byMode converts. Keep it in step with
// kFullRangeMode.
constexpr uint32_t kFullRangeMode = 2, kBt601OrFullRange = 0b111;

// Another mode writes nothing. A converter with a name logs that.
template <ConversionKernel bt601, ConversionKernel fullRange, const char *kName = nullptr>
int byMode(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
           const uint32_t dstStrides[3], int32_t width, int32_t height, const zqyra_image_resize_param_tag *param) {
  // Without parameters the mode is 0, which means BT.601.
  const uint32_t mode = param ? param->csc_mode : 0;
  if (mode <= kFullRangeMode) {
    // Modes 0 and 1 both take the BT.601 kernel, and 2 takes the full-range one.
    const cvt_cs_func convert = mode == kFullRangeMode ? inAnyMode<fullRange> : inAnyMode<bt601>;
    return convert(src, srcStrides, dst, dstStrides, width, height, param);
  }
  // The name goes into the log as the function. The converters from RGB and BGR to NV21 have none,
  // so they stay silent.
  if (const Where where{kName, __LINE__}; where.function) ALG_LOG_ERR_AT(where, "not support csc mode: %d\n", mode);
  return 0;
}

// These are arrays with static storage because a string literal can't be a template argument.
constexpr char kToRgb[] = "cvt_cs_nv21_to_rgb_arm", kToBgr[] = "cvt_cs_nv21_to_bgr_arm";
constexpr char kToArgb[] = "cvt_cs_nv21_to_argb_arm";
constexpr uint32_t kAnyMode = Conversion::kAnyMode;

// Each row holds the source, the destination, the converter and the modes it takes. A BGR source
// reuses the kernel from RGB to planes: its first channel is blue, so the kept order fills BGR
// planes and the reversed order RGB planes. A row that calls byMode needs the mask
// kBt601OrFullRange, and one that calls inAnyMode needs kAnyMode.
constexpr Conversion cvt_cs_table_arm[] = {
    {kNv21, kRgb, byMode<nv21_to_rgb_bt601_neon, nv21_to_rgb_full_neon, kToRgb>, kBt601OrFullRange},
    {kNv21, kBgr, byMode<nv21_to_bgr_bt601_neon, nv21_to_bgr_full_neon, kToBgr>, kBt601OrFullRange},
    {kNv21, kRgbp, inAnyMode<nv21_to_rgbp_neon>, kAnyMode},
    {kNv21, kBgrp, inAnyMode<nv21_to_rgbp_neon, Order::reversed>, kAnyMode},
    {kNv21, kArgb, byMode<nv21_to_argb_bt601_neon, nv21_to_argb_full_neon, kToArgb>, kBt601OrFullRange},
    {kNv12, kRgb, inAnyMode<nv12_to_rgb_neon>, kAnyMode},
    {kNv12, kBgr, inAnyMode<nv12_to_bgr_neon>, kAnyMode},
    {kNv12, kRgbp, inAnyMode<nv12_to_rgbp_neon>, kAnyMode},
    {kNv12, kBgrp, inAnyMode<nv12_to_rgbp_neon, Order::reversed>, kAnyMode},
    {kI420, kRgb, inAnyMode<i420_to_rgb_neon>, kAnyMode},
    {kI420, kBgr, inAnyMode<i420_to_bgr_neon>, kAnyMode},
    {kI420, kRgbp, inAnyMode<i420_to_rgbp_neon>, kAnyMode},
    {kI420, kBgrp, inAnyMode<i420_to_rgbp_neon, Order::reversed>, kAnyMode},
    {kRgb, kRgbp, inAnyMode<rgb_to_rgbp_neon>, kAnyMode},
    {kRgb, kBgrp, inAnyMode<rgb_to_rgbp_neon, Order::reversed>, kAnyMode},
    {kRgb, kNv21, byMode<rgb_to_nv21_bt601_neon, rgb_to_nv21_full_neon>, kBt601OrFullRange},
    {kRgb, kNv12, inAnyMode<rgb_to_nv12_neon>, kAnyMode},
    {kRgb, kBgr, inAnyMode<rgb_to_bgr_neon>, kAnyMode},
    {kBgr, kRgbp, inAnyMode<rgb_to_rgbp_neon, Order::reversed>, kAnyMode},
    {kBgr, kBgrp, inAnyMode<rgb_to_rgbp_neon>, kAnyMode},
    {kBgr, kNv21, byMode<bgr_to_nv21_bt601_neon, bgr_to_nv21_full_neon>, kBt601OrFullRange},
    {kBgr, kNv12, inAnyMode<bgr_to_nv12_neon>, kAnyMode},
    {kBgr, kRgb, inAnyMode<rgb_to_bgr_neon>, kAnyMode},
    {kArgb, kRgb, inAnyMode<argb_to_rgb_neon>, kAnyMode},
    {kArgb, kBgr, inAnyMode<argb_to_bgr_neon>, kAnyMode},
};

}  // namespace

// A linear search through the few rows. The pointer leads into a constant table, so it stays valid
// and nobody frees it. No row has the same layout on both sides, so equal arguments give null.
const Conversion *findConversion(uint32_t from, uint32_t to) {
  for (const Conversion &row : cvt_cs_table_arm) {
    if (row.from == from && row.to == to) return &row;
  }
  return nullptr;
}

}  // namespace yra::neon
