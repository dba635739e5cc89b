// The tables of ScaleConvert, and the converters that stand in them.
#include "algutils/src/algutils/common/scale_convert/converters.h"

namespace {

using namespace yra::scale_convert;

// ---- Rows that change only their range

template <int kMode>
void chromaRange(uint8_t *dst, const uint8_t *src, int32_t count) {
  // A row that changes only its range has one source, but mapChroma takes two. The same pointer
  // goes in for both, so each output value depends on this row alone.
  mapChroma<kMode, 1, 1>(dst, src, src, count);
}

// The mode is a template argument, so each range has an instance of its own and the choice is made
// once, by picking a pointer, not again for each row or pixel. All the constants here are
// addresses known at compile time. The tables below rely on that: they are constexpr and could not
// hold a pointer found at run time.
constexpr auto ScaleConvert_LumaRow_Copy = mapLuma<kDefault>;
constexpr auto ScaleConvert_LumaRow_FromJpeg = mapLuma<kFromJpeg>;
constexpr auto ScaleConvert_LumaRow_ToJpeg = mapLuma<kToJpeg>;
// A copy does not care what the bytes mean, so chroma shares the luma function. The two
// conversions below cannot be shared: the limited range of luma ends at 235, that of chroma at
// 240, and chroma is scaled around its middle and not from its lower end.
constexpr auto ScaleConvert_ChromaRow_Copy = ScaleConvert_LumaRow_Copy;
constexpr auto ScaleConvert_ChromaRow_FromJpeg = chromaRange<kFromJpeg>;
constexpr auto ScaleConvert_ChromaRow_ToJpeg = chromaRange<kToJpeg>;

// ---- Between layouts of YUV, in the same range

constexpr auto ScaleConvert_Y_To_YUV420 = lumaToYuv<YUV420, kDefault>;
// The template arguments are source, destination and mode. The resulting pointers look alike to
// yuvRow, which takes them as plain ScaleConvertFunc. A wrong format in this list would therefore
// compile and show only in the picture, so the name, the arguments and the row that uses them have
// to be kept in step by hand.
constexpr auto ScaleConvert_YUYV_To_YUV420 = yuvTo420<YUYV, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV444_To_YUV420 = yuvTo420<YUV444, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV422_To_YUV420 = yuvTo420<YUV422, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV440_To_YUV420 = yuvTo420<YUV440, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV411_To_YUV420 = yuvTo420<YUV411, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV410_To_YUV420 = yuvTo420<YUV410, YUV420, kDefault>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420 = yuvTo420<YUV4X2, YUV420, kDefault>;
// This function stands in two rows of ScaleConvertPairTable, the one to YUV420SP and the one to
// YUV420SP_VU. A change made for one of them reaches the other.
constexpr auto ScaleConvert_Y_To_YUV420SP = lumaToYuv<YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV420_To_YUV420SP = yuvTo420<YUV420, YUV420SP, kDefault>;
// With real chroma the order of the two interleaved bytes matters. From here on each source has
// two converters, one for either order, unlike Y above.
constexpr auto ScaleConvert_YUV420_To_YUV420SP_VU = yuvTo420<YUV420, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV444_To_YUV420SP = yuvTo420<YUV444, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV444_To_YUV420SP_VU = yuvTo420<YUV444, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV422_To_YUV420SP = yuvTo420<YUV422, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV422_To_YUV420SP_VU = yuvTo420<YUV422, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV440_To_YUV420SP = yuvTo420<YUV440, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV440_To_YUV420SP_VU = yuvTo420<YUV440, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV411_To_YUV420SP = yuvTo420<YUV411, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV411_To_YUV420SP_VU = yuvTo420<YUV411, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV410_To_YUV420SP = yuvTo420<YUV410, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV410_To_YUV420SP_VU = yuvTo420<YUV410, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420SP = yuvTo420<YUV4X2, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420SP_VU = yuvTo420<YUV4X2, YUV420SP_VU, kDefault>;
constexpr auto ScaleConvert_YUYV_To_YUV420SP = yuvTo420<YUYV, YUV420SP, kDefault>;
constexpr auto ScaleConvert_YUYV_To_YUV420SP_VU = yuvTo420<YUYV, YUV420SP_VU, kDefault>;
// Y is the only source in this group that goes to YUYV. The rows from RGB to YUYV take their
// converters from rgbToYuvRow instead.
constexpr auto ScaleConvert_Y_To_YUYV = lumaToYuv<YUYV, kDefault>;

// ---- The same, from the full range to the limited one

constexpr auto ScaleConvert_Y_To_YUV420_FromJpeg = lumaToYuv<YUV420, kFromJpeg>;
// Layout and range change in one call, so no row in between is needed. This group mirrors the one
// above entry for entry, because yuvRow wants both converters of a pair. A pair added above needs
// its counterpart here, or an explicit nullptr in its row.
constexpr auto ScaleConvert_YUYV_To_YUV420_FromJpeg = yuvTo420<YUYV, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV444_To_YUV420_FromJpeg = yuvTo420<YUV444, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV422_To_YUV420_FromJpeg = yuvTo420<YUV422, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV440_To_YUV420_FromJpeg = yuvTo420<YUV440, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV411_To_YUV420_FromJpeg = yuvTo420<YUV411, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV410_To_YUV420_FromJpeg = yuvTo420<YUV410, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420_FromJpeg = yuvTo420<YUV4X2, YUV420, kFromJpeg>;
constexpr auto ScaleConvert_Y_To_YUV420SP_FromJpeg = lumaToYuv<YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV420_To_YUV420SP_FromJpeg = yuvTo420<YUV420, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV420_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV420, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV444_To_YUV420SP_FromJpeg = yuvTo420<YUV444, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV444_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV444, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV422_To_YUV420SP_FromJpeg = yuvTo420<YUV422, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV422_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV422, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV440_To_YUV420SP_FromJpeg = yuvTo420<YUV440, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV440_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV440, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV411_To_YUV420SP_FromJpeg = yuvTo420<YUV411, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV411_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV411, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV410_To_YUV420SP_FromJpeg = yuvTo420<YUV410, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV410_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV410, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420SP_FromJpeg = yuvTo420<YUV4X2, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUV4X2_To_YUV420SP_VU_FromJpeg = yuvTo420<YUV4X2, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_YUYV_To_YUV420SP_FromJpeg = yuvTo420<YUYV, YUV420SP, kFromJpeg>;
constexpr auto ScaleConvert_YUYV_To_YUV420SP_VU_FromJpeg = yuvTo420<YUYV, YUV420SP_VU, kFromJpeg>;
constexpr auto ScaleConvert_Y_To_YUYV_FromJpeg = lumaToYuv<YUYV, kFromJpeg>;

// ---- Between layouts of packed RGB

constexpr auto ScaleConvert_RGB_To_RGBA = rgbToRgb<RGB, RGBA>;
// rgbToRgb has no mode: these converters move channels and leave the range alone. Their rows in
// the pair table therefore list a single function, and the remaining places become null by
// aggregate initialization.
constexpr auto ScaleConvert_RGB_To_BGRA = rgbToRgb<RGB, BGRA>;
constexpr auto ScaleConvert_RGB_To_ARGB = rgbToRgb<RGB, ARGB>;
constexpr auto ScaleConvert_RGB_To_ABGR = rgbToRgb<RGB, ABGR>;
constexpr auto ScaleConvert_BGR_To_RGBA = rgbToRgb<BGR, RGBA>;
constexpr auto ScaleConvert_BGR_To_BGRA = rgbToRgb<BGR, BGRA>;
constexpr auto ScaleConvert_BGR_To_ARGB = rgbToRgb<BGR, ARGB>;
constexpr auto ScaleConvert_BGR_To_ABGR = rgbToRgb<BGR, ABGR>;
constexpr auto ScaleConvert_ARGB_To_RGB = rgbToRgb<ARGB, RGB>;
constexpr auto ScaleConvert_ARGB_To_BGR = rgbToRgb<ARGB, BGR>;
constexpr auto ScaleConvert_ABGR_To_RGB = rgbToRgb<ABGR, RGB>;
constexpr auto ScaleConvert_ABGR_To_BGR = rgbToRgb<ABGR, BGR>;
constexpr auto ScaleConvert_RGBA_To_RGB = rgbToRgb<RGBA, RGB>;
constexpr auto ScaleConvert_RGBA_To_BGR = rgbToRgb<RGBA, BGR>;
constexpr auto ScaleConvert_BGRA_To_RGB = rgbToRgb<BGRA, RGB>;
constexpr auto ScaleConvert_BGRA_To_BGR = rgbToRgb<BGRA, BGR>;
// Only ARGB and RGBA lead to the 16-bit layout, while all four layouts with alpha can be made from
// it. Five bits for a colour cannot hold eight, so the way there and back does not restore the
// source.
constexpr auto ScaleConvert_ARGB_To_ARGB1555 = rgbToRgb<ARGB, ARGB1555>;
constexpr auto ScaleConvert_RGBA_To_ARGB1555 = rgbToRgb<RGBA, ARGB1555>;
constexpr auto ScaleConvert_ARGB1555_To_ARGB = rgbToRgb<ARGB1555, ARGB>;
constexpr auto ScaleConvert_ARGB1555_To_RGBA = rgbToRgb<ARGB1555, RGBA>;
constexpr auto ScaleConvert_ARGB1555_To_BGRA = rgbToRgb<ARGB1555, BGRA>;
constexpr auto ScaleConvert_ARGB1555_To_ABGR = rgbToRgb<ARGB1555, ABGR>;

// ---- Rows of the pair table

// Adds the converter to the full range.
template <int kFrom, int kTo>
constexpr ScaleConvertPair yuvRow(ScaleConvertFunc sameRange, ScaleConvertFunc fromJpeg) {
  // The choice has to be made with if constexpr. With a plain if, both branches would be
  // instantiated for every row, among them yuvTo420<Y, YUYV>, whose destination is no 4:2:0 layout
  // and whose source has no chroma to read.
  if constexpr (kFrom == Y) {
    // For gray both chroma bytes hold the same middle value, so U before V and V before U give
    // identical memory. With kTo as YUV420SP_VU, kLike is YUV420SP and one instance serves both
    // rows; with YUV420 or YUYV it is kTo itself.
    constexpr int kLike = kTo == YUV420SP_VU ? YUV420SP : kTo;  // neutral chroma has no order
    // The row keeps kTo, not kLike. Otherwise the pair from Y to YUV420SP_VU would be listed as
    // one to YUV420SP, and that format would occur twice. The order of the three functions is
    // fixed: same range, from full to limited, from limited to full, as in each half of
    // ScaleConvertRangeKernels.
    return {kFrom, kTo, {sameRange, fromJpeg, lumaToYuv<kLike, kToJpeg>}};
  } else {
    // Only the last converter is derived from kFrom and kTo. The first two come from the caller,
    // and nothing checks that they belong to the same formats.
    return {kFrom, kTo, {sameRange, fromJpeg, yuvTo420<kFrom, kTo, kToJpeg>}};
  }
}

// All converters of such a row follow from the two formats, so the table names no functions for
// them and they cannot be mixed up.
template <int kFrom, int kTo>
constexpr ScaleConvertPair rgbToYuvRow() {
  // The row for GBRAP to YUV420 thus holds rgbToYuv<GBRP, YUV420, ...> but is still listed under
  // GBRAP. This works only for planes, where alpha lies apart from the colours. In RGBA it sits
  // within the pixel and changes the distance to the next one, so RGBA and RGB need separate
  // instances.
  constexpr int kLike = kFrom == GBRAP ? GBRP : kFrom;  // the plane of alpha is not read
  // The middle place, from full to limited range, is empty. Whoever picks a function by its place
  // has to expect null there, as in the rows between RGB layouts and in the one from YUYV to BGR.
  return {kFrom, kTo, {rgbToYuv<kLike, kTo, kDefault>, nullptr, rgbToYuv<kLike, kTo, kToJpeg>}};
}

}  // namespace

// Every format named in ScaleConvertPairTable has its entry here. The reverse does not hold: RGBP,
// BGRP and PACKED16 are described but occur in no pair. The tables stand outside the unnamed
// namespace, yet a constexpr variable is visible to other files only if an earlier declaration
// makes it extern.
constexpr ScaleConvertFormat ScaleConvertFormatTable[] = {
    formatOf(YUV420), formatOf(Y),        formatOf(YUV420SP), formatOf(YUV420SP_VU), formatOf(YUYV),   formatOf(YUV444),
    formatOf(YUV422), formatOf(YUV440),   formatOf(YUV411),   formatOf(YUV410),      formatOf(YUV4X2), formatOf(RGB),
    formatOf(RGBP),   formatOf(BGR),      formatOf(BGRP),     formatOf(RGBA),        formatOf(BGRA),   formatOf(ARGB),
    formatOf(ABGR),   formatOf(ARGB1555), formatOf(PACKED16), formatOf(GBRP),        formatOf(GBRAP),
};

// These entries carry no key, so their position is all that tells them apart: luma first, then
// chroma, each as copy, from full and to full range. Entry 4, for instance, takes chroma from the
// full range to the limited one. Entries 0 and 3 are the same function. Reordering them would
// silently exchange conversions.
constexpr ScaleConvertRangeFunc ScaleConvertRangeKernels[] = {
    ScaleConvert_LumaRow_Copy,   ScaleConvert_LumaRow_FromJpeg,   ScaleConvert_LumaRow_ToJpeg,
    ScaleConvert_ChromaRow_Copy, ScaleConvert_ChromaRow_FromJpeg, ScaleConvert_ChromaRow_ToJpeg,
};

// A row is the source format, the destination format and up to three converters by change of
// range. Each pair occurs once, and no row has the same format on both sides. A pair is directed:
// RGB to YUV420 says nothing about the way back, and YUV420SP and YUV444 show the difference, the
// first being only a destination here, the second both. The row from YUYV to BGR is written out
// because neither helper fits it: it has just the converter in the last place.
constexpr ScaleConvertPair ScaleConvertPairTable[] = {
    yuvRow<Y, YUV420>(ScaleConvert_Y_To_YUV420, ScaleConvert_Y_To_YUV420_FromJpeg),
    yuvRow<YUYV, YUV420>(ScaleConvert_YUYV_To_YUV420, ScaleConvert_YUYV_To_YUV420_FromJpeg),
    yuvRow<YUV444, YUV420>(ScaleConvert_YUV444_To_YUV420, ScaleConvert_YUV444_To_YUV420_FromJpeg),
    yuvRow<YUV422, YUV420>(ScaleConvert_YUV422_To_YUV420, ScaleConvert_YUV422_To_YUV420_FromJpeg),
    yuvRow<YUV440, YUV420>(ScaleConvert_YUV440_To_YUV420, ScaleConvert_YUV440_To_YUV420_FromJpeg),
    yuvRow<YUV411, YUV420>(ScaleConvert_YUV411_To_YUV420, ScaleConvert_YUV411_To_YUV420_FromJpeg),
    yuvRow<YUV410, YUV420>(ScaleConvert_YUV410_To_YUV420, ScaleConvert_YUV410_To_YUV420_FromJpeg),
    yuvRow<YUV4X2, YUV420>(ScaleConvert_YUV4X2_To_YUV420, ScaleConvert_YUV4X2_To_YUV420_FromJpeg),
    yuvRow<Y, YUV420SP>(ScaleConvert_Y_To_YUV420SP, ScaleConvert_Y_To_YUV420SP_FromJpeg),
    yuvRow<Y, YUV420SP_VU>(ScaleConvert_Y_To_YUV420SP, ScaleConvert_Y_To_YUV420SP_FromJpeg),
    yuvRow<YUV420, YUV420SP>(ScaleConvert_YUV420_To_YUV420SP, ScaleConvert_YUV420_To_YUV420SP_FromJpeg),
    yuvRow<YUV420, YUV420SP_VU>(ScaleConvert_YUV420_To_YUV420SP_VU, ScaleConvert_YUV420_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV444, YUV420SP>(ScaleConvert_YUV444_To_YUV420SP, ScaleConvert_YUV444_To_YUV420SP_FromJpeg),
    yuvRow<YUV444, YUV420SP_VU>(ScaleConvert_YUV444_To_YUV420SP_VU, ScaleConvert_YUV444_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV422, YUV420SP>(ScaleConvert_YUV422_To_YUV420SP, ScaleConvert_YUV422_To_YUV420SP_FromJpeg),
    yuvRow<YUV422, YUV420SP_VU>(ScaleConvert_YUV422_To_YUV420SP_VU, ScaleConvert_YUV422_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV440, YUV420SP>(ScaleConvert_YUV440_To_YUV420SP, ScaleConvert_YUV440_To_YUV420SP_FromJpeg),
    yuvRow<YUV440, YUV420SP_VU>(ScaleConvert_YUV440_To_YUV420SP_VU, ScaleConvert_YUV440_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV411, YUV420SP>(ScaleConvert_YUV411_To_YUV420SP, ScaleConvert_YUV411_To_YUV420SP_FromJpeg),
    yuvRow<YUV411, YUV420SP_VU>(ScaleConvert_YUV411_To_YUV420SP_VU, ScaleConvert_YUV411_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV410, YUV420SP>(ScaleConvert_YUV410_To_YUV420SP, ScaleConvert_YUV410_To_YUV420SP_FromJpeg),
    yuvRow<YUV410, YUV420SP_VU>(ScaleConvert_YUV410_To_YUV420SP_VU, ScaleConvert_YUV410_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUV4X2, YUV420SP>(ScaleConvert_YUV4X2_To_YUV420SP, ScaleConvert_YUV4X2_To_YUV420SP_FromJpeg),
    yuvRow<YUV4X2, YUV420SP_VU>(ScaleConvert_YUV4X2_To_YUV420SP_VU, ScaleConvert_YUV4X2_To_YUV420SP_VU_FromJpeg),
    yuvRow<YUYV, YUV420SP>(ScaleConvert_YUYV_To_YUV420SP, ScaleConvert_YUYV_To_YUV420SP_FromJpeg),
    yuvRow<YUYV, YUV420SP_VU>(ScaleConvert_YUYV_To_YUV420SP_VU, ScaleConvert_YUYV_To_YUV420SP_VU_FromJpeg),
    {YUYV, BGR, {nullptr, nullptr, yuyvToBgr}},
    yuvRow<Y, YUYV>(ScaleConvert_Y_To_YUYV, ScaleConvert_Y_To_YUYV_FromJpeg),
    rgbToYuvRow<RGB, YUV420>(),
    rgbToYuvRow<BGR, YUV420>(),
    rgbToYuvRow<RGBA, YUV420>(),
    rgbToYuvRow<BGRA, YUV420>(),
    rgbToYuvRow<RGB, YUV444>(),
    rgbToYuvRow<BGR, YUV444>(),
    rgbToYuvRow<RGBA, YUV444>(),
    rgbToYuvRow<BGRA, YUV444>(),
    rgbToYuvRow<ARGB, YUV420>(),
    rgbToYuvRow<ABGR, YUV420>(),
    rgbToYuvRow<GBRAP, YUV420>(),
    rgbToYuvRow<GBRP, YUV420>(),
    rgbToYuvRow<RGB, YUV420SP>(),
    rgbToYuvRow<RGB, YUV420SP_VU>(),
    rgbToYuvRow<BGR, YUV420SP>(),
    rgbToYuvRow<BGR, YUV420SP_VU>(),
    rgbToYuvRow<RGBA, YUV420SP>(),
    rgbToYuvRow<RGBA, YUV420SP_VU>(),
    rgbToYuvRow<BGRA, YUV420SP>(),
    rgbToYuvRow<BGRA, YUV420SP_VU>(),
    rgbToYuvRow<ARGB, YUV420SP>(),
    rgbToYuvRow<ARGB, YUV420SP_VU>(),
    rgbToYuvRow<ABGR, YUV420SP>(),
    rgbToYuvRow<ABGR, YUV420SP_VU>(),
    rgbToYuvRow<GBRP, YUV420SP>(),
    rgbToYuvRow<GBRP, YUV420SP_VU>(),
    rgbToYuvRow<GBRAP, YUV420SP>(),
    rgbToYuvRow<GBRAP, YUV420SP_VU>(),
    rgbToYuvRow<RGB, YUYV>(),
    rgbToYuvRow<BGR, YUYV>(),
    rgbToYuvRow<RGBA, YUYV>(),
    rgbToYuvRow<BGRA, YUYV>(),
    rgbToYuvRow<ARGB, YUYV>(),
    rgbToYuvRow<ABGR, YUYV>(),
    {RGB, RGBA, {ScaleConvert_RGB_To_RGBA}},
    {RGB, BGRA, {ScaleConvert_RGB_To_BGRA}},
    {RGB, ARGB, {ScaleConvert_RGB_To_ARGB}},
    {RGB, ABGR, {ScaleConvert_RGB_To_ABGR}},
    {BGR, RGBA, {ScaleConvert_BGR_To_RGBA}},
    {BGR, BGRA, {ScaleConvert_BGR_To_BGRA}},
    {BGR, ARGB, {ScaleConvert_BGR_To_ARGB}},
    {BGR, ABGR, {ScaleConvert_BGR_To_ABGR}},
    {ARGB, RGB, {ScaleConvert_ARGB_To_RGB}},
    {ARGB, BGR, {ScaleConvert_ARGB_To_BGR}},
    {ABGR, RGB, {ScaleConvert_ABGR_To_RGB}},
    {ABGR, BGR, {ScaleConvert_ABGR_To_BGR}},
    {RGBA, RGB, {ScaleConvert_RGBA_To_RGB}},
    {RGBA, BGR, {ScaleConvert_RGBA_To_BGR}},
    {BGRA, RGB, {ScaleConvert_BGRA_To_RGB}},
    {BGRA, BGR, {ScaleConvert_BGRA_To_BGR}},
    {ARGB, ARGB1555, {ScaleConvert_ARGB_To_ARGB1555}},
    {RGBA, ARGB1555, {ScaleConvert_RGBA_To_ARGB1555}},
    {ARGB1555, ARGB, {ScaleConvert_ARGB1555_To_ARGB}},
    {ARGB1555, RGBA, {ScaleConvert_ARGB1555_To_RGBA}},
    {ARGB1555, BGRA, {ScaleConvert_ARGB1555_To_BGRA}},
    {ARGB1555, ABGR, {ScaleConvert_ARGB1555_To_ABGR}},
};
