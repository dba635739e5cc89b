// The paths between two formats at one size, which need no filter. Each writes exactly the rows and bytes of the
// destination's own planes.
#include "algutils/include/scaler/row_converters.h"
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/planes.h"
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"
#include "algutils/src/algutils/common/pixels/byte_rows.h"

namespace {

using namespace yra::pixels;
using namespace yra::scaler;

// The planes of both pictures begin at the slice.
struct Slice {
  scaler_context &context;
  const FormatDesc &from, &to;
  Planes<const uint8_t> src;
  Planes<uint8_t> dst;
  int32_t y, width, height;
  int planes;  // those that are written

  RowRange rowsOf(const FormatDesc &format, int plane) const {
    // Plane 0 has every row, whatever the format's chroma shift is.
    return rowsOfSlice(context, y, height, plane ? format.vShift : 0);
  }
  void copyPlane(int p) const {
    // Bytes and rows are those of the destination, so the source plane must have the same layout.
    copyRows(src.data[p], src.step[p], dst.data[p], dst.step[p], to.rowBytes(p, width), rowsOf(to, p).count());
  }
  void fillChroma() const {
    for (int p = 1; p < planes; ++p) {
      for (int32_t r = 0; r < rowsOf(to, p).count(); ++r) memset(dst.at(p, r), kNeutralChroma, to.rowBytes(p, width));
    }
  }
  // Of a row of the slice in the source's chroma planes.
  int32_t chromaRow(int32_t r) const { return std::max(((y + r) >> from.vShift) - rowsOf(from, 1).first, 0); }
};

// A path answers whether it has written.
template <bool (*kPath)(const Slice &)>
int run(scaler_context *context, const uint8_t *src[], int32_t src_stride[], int32_t slice_y, int32_t slice_h,
        uint8_t *const dst[], const int32_t dst_stride[]) {
  const FormatDesc &from = describe(context->src_format), &to = describe(context->dst_format);
  // With y_only set, only the luma plane counts as written, and the paths leave the chroma
  // pointers alone.
  Slice slice{*context, from, to, {}, {}, slice_y, context->src_width, slice_h, context->y_only ? 1 : to.planes};
  for (int p = 0; p < from.planes; ++p) {
    slice.src.data[p] = src[p];
    slice.src.step[p] = src_stride[p];
  }
  for (int p = 0; p < slice.planes; ++p) {
    // The caller's dst begins at the picture while src already begins at the slice, so only the
    // destination is moved, by the first row of the slice in that plane.
    slice.dst.data[p] = dst[p] + ptrdiff_t{slice.rowsOf(to, p).first} * dst_stride[p];
    slice.dst.step[p] = dst_stride[p];
  }
  return kPath(slice) ? slice_h : 0;
}

bool unscaled_plane_copy(const Slice &s) {
  // A gray source has fewer planes than a planar destination, and a gray destination fewer than a
  // planar source; the smaller count keeps both within bounds. Missing chroma is then filled with
  // the neutral value.
  for (int p = 0; p < std::min(s.planes, s.from.planes); ++p) s.copyPlane(p);
  if (s.from.is(kGray)) s.fillChroma();
  return true;
}

bool unscaled_rgb_repack(const Slice &s) {
  // Only a difference in the order of red and blue asks for a swap, whichever of the two comes
  // first.
  const RepackRow *const repack = findRepack(s.from.depth, s.to.depth, s.from.is(kRedHigh) != s.to.is(kRedHigh));
  if (!repack) {
    scaler_log(&s.context, SCALER_LOG_REFUSAL, "scaler: no repack %s to %s\n", scaler_format_name(s.context.src_format),
               scaler_format_name(s.context.dst_format));
    return false;
  }
  const long bytes = s.from.rowBytes(0, s.width);
  // Without padding on either side the slice is one run of pixels, so a single call converts all
  // its rows. Otherwise padding must be skipped row by row.
  const bool isDense = s.src.step[0] == bytes && s.dst.step[0] == s.to.rowBytes(0, s.width);
  for (int32_t r = 0; r < (isDense ? 1 : s.height); ++r) {
    repack->convert(s.src.at(0, r), s.dst.at(0, r), isDense ? bytes * s.height : bytes);
  }
  return true;
}

// Feeds the converter one row at a time with strides of 0, because it counts chroma rows from its
// own start and takes one stride for U and V. chromaRow() supplies the row that fits the position
// in the picture.
template <auto kRows>
bool packRows(const Slice &s) {
  for (int32_t r = 0; r < s.height; ++r) {
    kRows(s.src.at(0, r), s.src.at(1, s.chromaRow(r)), s.src.at(2, s.chromaRow(r)), s.dst.at(0, r), s.width, 1, 0, 0,
          0);
  }
  return true;
}
constexpr auto unscaled_yuv420p_to_yuyv422 = packRows<yuv420p_rows_to_yuyv422>;
constexpr auto unscaled_yuv420p_to_uyvy422 = packRows<yuv420p_rows_to_uyvy422>;

// Row by row, since U and V have a stride each and a slice may begin at an odd row.
bool unscaled_bgr24_to_yuv420p(const Slice &s) {
  for (int32_t r = 0; r < s.height; ++r) {
    // Parity is that of the picture's row, not the slice's: in a slice that begins at row 3, the
    // second row gives chroma. Null pointers make the converter write luma only.
    const bool givesChroma = s.planes > 1 && (s.y + r) % 2 == 0;
    const int32_t row = (s.y + r) / 2 - s.rowsOf(s.to, 1).first;
    bgr24_rows_to_yuv420p(s.src.at(0, r), s.dst.at(0, r), givesChroma ? s.dst.at(1, row) : nullptr,
                          givesChroma ? s.dst.at(2, row) : nullptr, s.width, 1, 0, 0, 0);
  }
  return true;
}

// The chroma of each slice is doubled as a plane of its own.
bool unscaled_yuv410p_to_yuv420p(const Slice &s) {
  s.copyPlane(0);
  for (int p = 1; p < s.planes; ++p) {
    // A short slice may have no chroma row of its own in the source's count, and upscalePlane
    // writes nothing for a height of 0; the minimum of 1 still fills the destination rows.
    upscalePlane(s.src.data[p], s.from.rowBytes(p, s.width), std::max(s.rowsOf(s.from, p).count(), 1), s.src.step[p],
                 s.dst.data[p], s.to.rowBytes(p, s.width), s.rowsOf(s.to, p).count(), s.dst.step[p]);
  }
  return true;
}

bool unscaled_yuv420p_to_nv(const Slice &s) {
  s.copyPlane(0);
  if (s.planes == 1) return true;
  // NV12 stores U before V and the other order starts with V, so the two source planes change
  // places: 1 and 2, or 2 and 1.
  const int first = s.context.dst_format == SCALER_FMT_NV12 ? 1 : 2, second = 3 - first;
  interleave_byte_planes(s.src.data[first], s.src.data[second], s.dst.data[1], s.from.rowBytes(1, s.width),
                         s.rowsOf(s.to, 1).count(), s.src.step[first], s.src.step[second], s.dst.step[1]);
  return true;
}

bool unscaled_to_gray16(const Slice &s) {
  // Writing each byte twice turns 0xAB into 0xABAB, which reaches the full 16-bit range and reads
  // the same in either byte order.
  for (int32_t r = 0; r < s.height; ++r) repeatSamples(s.src.at(0, r), s.dst.at(0, r), s.width);
  return true;
}

bool unscaled_gray16_swap(const Slice &s) {
  // Equal formats were copied before this path is considered, so the two sides differ in byte
  // order alone.
  for (int32_t r = 0; r < s.height; ++r) swapPairs(s.src.at(0, r), s.dst.at(0, r), s.width);
  return true;
}

bool unscaled_gray16_to_8bit(const Slice &s) {
  // The high byte comes second in little-endian samples, so reading starts at byte 1 there and at
  // byte 0 otherwise; every other byte from there is the luma, and the low bytes are dropped.
  const int highByte = s.context.src_format == SCALER_FMT_GRAY16LE;
  for (int32_t r = 0; r < s.height; ++r) takeEven(s.src.at(0, r, highByte), s.dst.at(0, r), s.width);
  s.fillChroma();
  return true;
}

// Fewer bits call for a dither, which only the filtered path has; the crude filters do without.
bool repacks(const FormatDesc &from, const FormatDesc &to, bool isCrude) {
  if (!from.is(kRgb) || !to.is(kRgb)) return false;
  // 24 to 16 bits needs a dither and so passes only with a crude filter; 16 to 24 bits, or 32-bit
  // pixels to 24, loses nothing and passes with any.
  const bool needs_dither = to.depth < 24 && from.depth > to.depth;
  return needs_dither ? isCrude : from.pixelBits > 8 && to.pixelBits > 8;
}

}  // namespace

// Chooses by formats and flags alone, so the caller has to make sure that both pictures have one
// size. Null means that no direct path fits and the filtered one is needed. The order matters, as
// the first match wins.
scaler_slice_fn yra::scaler::scaler_unscaled_select(int32_t src_format, int32_t dst_format, uint32_t flags) {
  const FormatDesc &from = describe(src_format), &to = describe(dst_format);
  const bool isCrude = flags & (zq_fast_bilinear | zq_nearest);
  const bool from420 = src_format == SCALER_FMT_YUV420P, to420 = dst_format == SCALER_FMT_YUV420P;
  const auto isGray16 = [](const FormatDesc &format) { return format.is(kGray) && format.pixelBits == 16; };

  if (src_format == dst_format) return run<unscaled_plane_copy>;
  if (from420 && to.isSemiPlanar()) return run<unscaled_yuv420p_to_nv>;
  if (src_format == SCALER_FMT_YUV410P && to420) return run<unscaled_yuv410p_to_yuv420p>;
  if (src_format == SCALER_FMT_BGR24 && to420) return run<unscaled_bgr24_to_yuv420p>;
  if (repacks(from, to, isCrude)) return run<unscaled_rgb_repack>;
  // These paths repeat chroma rows rather than filter them, so they are offered only with the
  // crude filters.
  if (from420 && dst_format == SCALER_FMT_YUYV422 && isCrude) return run<unscaled_yuv420p_to_yuyv422>;
  if (from420 && dst_format == SCALER_FMT_UYVY422 && isCrude) return run<unscaled_yuv420p_to_uyvy422>;

  // The rest goes from a plane of luma to another, and has gray on one side at least.
  if (!from.is(kPlanarYuv | kGray) || !to.is(kPlanarYuv | kGray) || !(from.is(kGray) || to.is(kGray))) return nullptr;
  if (isGray16(from)) return isGray16(to) ? run<unscaled_gray16_swap> : run<unscaled_gray16_to_8bit>;
  // The plane copy covers both directions left: planar to 8-bit gray takes luma alone, and 8-bit
  // gray to planar adds neutral chroma.
  return isGray16(to) ? run<unscaled_to_gray16> : run<unscaled_plane_copy>;
}
