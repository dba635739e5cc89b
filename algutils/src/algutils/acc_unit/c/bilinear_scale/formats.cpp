/*
 * Keeps one constant table that describes the pixel formats, indexed by the format value, and a
 * second one that ties the ConvertFormat numbering to it. Lookups go through describe, which
 * answers an empty description for values outside the table, so callers can test its fields
 * without checking the format first. The name functions fall back to a fixed text, and the two
 * translation functions to a NONE value. Nothing here changes at run time, so no order of calls is
 * needed.
 */
#include "algutils/include/scaler/formats.h"

namespace {

using namespace yra::scaler;

constexpr const char *kUnknown = "Unknown format";

// Evaluated at compile time, so a format value outside the 54 entries would not compile. Entries
// that are not assigned keep a null name, no planes and no flags.
constexpr std::array<FormatDesc, 54> describeAll() {
  std::array<FormatDesc, 54> table{};
  table[SCALER_FMT_YUV420P] = {"yuv420p", 3, 8, 1, 1, kBoth | kPlanarYuv};
  table[SCALER_FMT_YUV422P] = {"yuv422p", 3, 8, 1, 0, kBoth | kPlanarYuv};
  table[SCALER_FMT_YUV444P] = {"yuv444p", 3, 8, 0, 0, kBoth | kPlanarYuv};
  table[SCALER_FMT_YUV410P] = {"yuv410p", 3, 8, 2, 2, kBoth | kPlanarYuv};
  table[SCALER_FMT_YUV411P] = {"yuv411p", 3, 8, 2, 0, kBoth | kPlanarYuv};
  table[SCALER_FMT_YUV440P] = {"yuv440p", 3, 8, 0, 1, kSource | kPlanarYuv};
  table[SCALER_FMT_YUVA420P] = {"yuva420p", 3, 8, 1, 1, kSource};  // its alpha is not read
  table[SCALER_FMT_NV12] = {"nv12", 2, 8, 1, 1, kBoth | kPlanarYuv};
  table[SCALER_FMT_NV21] = {"nv21", 2, 8, 1, 1, kBoth | kPlanarYuv};
  // The scaler takes these for their twins of the limited range.
  table[SCALER_FMT_YUV420P_FULL] = {"yuv420p full", 3, 8, 1, 1};
  table[SCALER_FMT_YUV422P_FULL] = {"yuv422p full", 3, 8, 1, 0};
  table[SCALER_FMT_YUV444P_FULL] = {"yuv444p full", 3, 8, 0, 0};
  // A null name makes scaler_format_name answer the text for unknown formats, although the rest of
  // the entry is valid.
  table[SCALER_FMT_YUV440P_FULL] = {nullptr, 3, 8, 0, 1};

  table[SCALER_FMT_YUYV422] = {"yuyv422", 1, 16, 1, 0, kBoth | kPackedYuv};
  table[SCALER_FMT_UYVY422] = {"uyvy422", 1, 16, 1, 0, kBoth | kPackedYuv};
  table[SCALER_FMT_PACKED411] = {"packed411", 1, 12};

  table[SCALER_FMT_GRAY8] = {"gray8", 1, 8, 1, 1, kBoth | kGray};
  table[SCALER_FMT_GRAY16BE] = {"gray16be", 1, 16, 1, 1, kBoth | kGray, 16};
  table[SCALER_FMT_GRAY16LE] = {"gray16le", 1, 16, 1, 1, kBoth | kGray, 16};
  table[SCALER_FMT_MONO_WHITE] = {"mono white", 1, 1};
  table[SCALER_FMT_MONO_BLACK] = {"mono black", 1, 1, 0, 0, kTarget | kRgb | kRedHigh, 1};
  // Indexed but not marked as RGB: its samples are read through a palette.
  table[SCALER_FMT_PALETTE] = {"Palette", 1, 8, 0, 0, kSource | kIndexed};

  table[SCALER_FMT_RGB24] = {"rgb24", 1, 24, 0, 0, kBoth | kRgb, 24};
  table[SCALER_FMT_BGR24] = {"bgr24", 1, 24, 0, 0, kBoth | kRgb | kRedHigh, 24};
  table[SCALER_FMT_ARGB] = {nullptr, 1, 32, 0, 0, kBoth | kRgb, 32};
  table[SCALER_FMT_BGRA] = {nullptr, 1, 32, 0, 0, kBoth | kRgb | kRedHigh, 32};
  table[SCALER_FMT_RGBA] = {nullptr, 1, 32, 0, 0, 0, 32};
  table[SCALER_FMT_ABGR] = {nullptr, 1, 32, 0, 0, 0, 32};
  table[SCALER_FMT_RGB32] = {"rgb32", 1, 32, 0, 0, kBoth | kRgb | kRedHigh};
  table[SCALER_FMT_BGR32] = {"bgr32", 1, 32, 0, 0, kBoth | kRgb};
  // The last number tells the 16-bit layouts apart: rgbReaderOf takes 16 for the 565 readers and
  // leaves 15 to the 555 ones, while the pixel size is 16 for both.
  table[SCALER_FMT_RGB565] = {"rgb565", 1, 16, 0, 0, kBoth | kRgb, 16};
  table[SCALER_FMT_BGR565] = {"bgr565", 1, 16, 0, 0, kBoth | kRgb | kRedHigh, 16};
  table[SCALER_FMT_RGB555] = {"rgb555", 1, 16, 0, 0, kBoth | kRgb, 15};
  table[SCALER_FMT_BGR555] = {"bgr555", 1, 16, 0, 0, kBoth | kRgb | kRedHigh, 15};
  // Carries both the RGB and the indexed flag. Readers must test for indexed first, or these
  // pixels would go to the direct RGB path.
  table[SCALER_FMT_RGB8] = {"rgb8", 1, 8, 0, 0, kBoth | kRgb | kIndexed, 8};
  table[SCALER_FMT_BGR8] = {"bgr8", 1, 8, 0, 0, kBoth | kRgb | kRedHigh | kIndexed, 8};
  table[SCALER_FMT_RGB4_BYTE] = {"rgb4 wide", 1, 8, 0, 0, kBoth | kRgb | kIndexed, 4};
  table[SCALER_FMT_BGR4_BYTE] = {"bgr4 wide", 1, 8, 0, 0, kBoth | kRgb | kRedHigh | kIndexed, 4};
  table[SCALER_FMT_RGB4] = {"rgb4", 1, 4, 0, 0, kTarget | kRgb, 4};
  table[SCALER_FMT_BGR4] = {"bgr4", 1, 4, 0, 0, kTarget | kRgb | kRedHigh, 4};

  table[SCALER_FMT_RESERVED15] = {"reserved15"};
  table[SCALER_FMT_RESERVED16] = {"reserved16"};
  table[SCALER_FMT_RESERVED32] = {"reserved32", 1, 32};
  table[SCALER_FMT_RESERVED34] = {"reserved34", 1, 32};
  return table;
}

// By ConvertFormat.
constexpr struct {
  const char *name;
  ScalerPixFmt format;
} kConvertFormats[] = {
    {"argb", SCALER_FMT_ARGB},       {"bgra", SCALER_FMT_BGRA},       {"rgb", SCALER_FMT_RGB24},
    {"yuv420p", SCALER_FMT_YUV420P}, {"yuyv422", SCALER_FMT_YUYV422}, {"rgb565", SCALER_FMT_RGB565},
    {"nv12", SCALER_FMT_NV12},       {"rgb555", SCALER_FMT_RGB555},   {"bgr", SCALER_FMT_BGR24},
    {"nv21", SCALER_FMT_NV21},       {"rgba", SCALER_FMT_RGBA},       {"abgr", SCALER_FMT_NONE},
};

bool isConvertFormat(int32_t format) {
  // The cast turns negative values into large ones, so a single comparison covers both ends.
  return static_cast<uint32_t>(format) < std::size(kConvertFormats);
}

}  // namespace

constexpr std::array<FormatDesc, 54> scaler_format_desc = describeAll();

const FormatDesc &yra::scaler::describe(int32_t format) {
  static constexpr FormatDesc kNone;
  // A format of -1 becomes 4294967295 and gets the empty description. Either result has static
  // storage, so the reference stays valid.
  return static_cast<uint32_t>(format) < scaler_format_desc.size() ? scaler_format_desc[format] : kNone;
}

const char *scaler_format_name(int32_t format) {
  const char *const name = describe(format).name;
  return name ? name : kUnknown;
}

const char *CONVERT_format_name(int32_t format) {
  return isConvertFormat(format) ? kConvertFormats[format].name : kUnknown;
}

int32_t scale_format_to_convert(int32_t format) {
  // Stops at the rgba entry. The abgr entry after it stands for SCALER_FMT_NONE and would
  // otherwise be found for that value.
  for (int32_t i = 0; i <= CONVERT_FMT_RGBA; ++i) {
    if (kConvertFormats[i].format == format) return i;
  }
  return CONVERT_FMT_NONE;
}

int32_t scale_format_from_convert(int32_t format) {
  // Not an exact inverse: abgr has a name and a valid index, yet gives SCALER_FMT_NONE.
  return isConvertFormat(format) ? kConvertFormats[format].format : SCALER_FMT_NONE;
}
