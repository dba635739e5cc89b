// Colour conversions: one template for each way to convert, and the table that says which pairs there are.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/imgpreprocess/common/colorspace.h"

#include <array>

#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/color_steps.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using yra::Conversion;
using yra::isPlanarRgb;
using yra::Keep;
using yra::PlaneLayout;
using yra::SourceRow;
using yra::TargetRow;
using yra::Write;
using yra::quad::bytesOf;
using yra::quad::isYuv;

constexpr uint32_t I420 = ZQYRA_COLORSPACE_I420, I422 = ZQYRA_COLORSPACE_I422, GRAY = ZQYRA_COLORSPACE_GRAY,
                   I444 = ZQYRA_COLORSPACE_I444, RGB24 = ZQYRA_COLORSPACE_RGB24, NV12 = ZQYRA_COLORSPACE_NV12,
                   ARGB = ZQYRA_COLORSPACE_ARGB, NV21 = ZQYRA_COLORSPACE_NV21, RGB24P = ZQYRA_COLORSPACE_RGB24P,
                   BGR24 = ZQYRA_COLORSPACE_BGR24, BGR24P = ZQYRA_COLORSPACE_BGR24P, YUYV = ZQYRA_COLORSPACE_YUYV,
                   RGBA = ZQYRA_COLORSPACE_RGBA, ABGR = ZQYRA_COLORSPACE_ABGR, BGRA = ZQYRA_COLORSPACE_BGRA;

constexpr bool isNv(uint32_t space) {
  return space == NV12 || space == NV21;
}
// Bytes of a pixel in the first plane.
constexpr int packed(uint32_t space) {
  return yra::planeLayout(space).plane[0].channels;
}

// Borrows the arrays of planes and strides from the caller of the conversion and owns nothing.
template <class Byte>
struct Picture {
  Byte *const *planes;
  const uint32_t *strides;
};

struct Job {
  Picture<const uint8_t> src;
  Picture<uint8_t> dst;
  int width;
  int height;
};

// ---- Ways to convert a picture

// Which pixel gives the chroma that several have in common: the first of them, or the last one in reading order.
constexpr Write chromaFrom(uint32_t from, uint32_t to) {
  // The first pixel counts for YUV sources, for three packed bytes to NV12 or NV21, and for four
  // packed bytes to YUYV. The last one counts for the rest, such as RGB24 to I420 or planar RGB to
  // NV12.
  const bool first = isYuv(from) || (packed(from) == 3 && isNv(to)) || (packed(from) == 4 && to == YUYV);
  return first ? Write::withLeftChroma : Write::withRightChroma;
}

// Walks the picture row by row. The formats and the source of the chroma are fixed at compile
// time, so only the choice between rows with and without chroma is left in the loop.
template <uint32_t kFrom, uint32_t kTo, class Step>
void convertRows(const Job &job, const Step &step) {
  constexpr Write chroma = chromaFrom(kFrom, kTo);
  constexpr bool halfRows = yra::planeLayout(kTo).plane[1].rowDivisor == 2;
  constexpr bool onlyRgb = !isYuv(kFrom) && !isYuv(kTo);
  for (int y = 0; y < job.height; ++y) {
    const SourceRow src = yra::rowAt<kFrom>(job.src.planes, job.src.strides, y, onlyRgb);
    const TargetRow dst = yra::rowAt<kTo>(job.dst.planes, job.dst.strides, y, onlyRgb);
    // With chroma from the left the even rows give it, otherwise the odd ones. An odd height
    // leaves the last row without a partner, so it gives its own: for a height of 5 these are rows
    // 1, 3 and 4.
    const bool givesChroma = chroma == Write::withLeftChroma ? y % 2 == 0 : y % 2 == 1 || y + 1 == job.height;
    // Targets with a chroma sample for every row write it each time; the others write luma alone
    // in the rows that give none.
    if (!halfRows || givesChroma) {
      yra::convertRow<kFrom, kTo, chroma>(src, dst, job.width, step);
    } else if constexpr (halfRows) {
      yra::convertRow<kFrom, kTo, Write::luma>(src, dst, job.width, step);
    }
  }
}

using Bytes = uint8_t __attribute__((vector_size(16)));

// Which byte of 16 that were read stands at a place of 16 that are written; 16: none, a zero.
template <uint32_t kFrom, uint32_t kTo>
constexpr uint8_t sourceByte(int byte) {
  // As many pixels as fit both sides: 16 bytes hold 5 pixels of three bytes, but only 4 when one
  // side has four.
  const int pixels = 16 / std::max(packed(kFrom), packed(kTo));
  // Places behind the last whole pixel carry no pixel of their own, and the next vector writes
  // over them.
  if (byte >= pixels * packed(kTo)) return byte;
  const yra::quad::Content content = yra::quad::contentOf(kTo, 0, byte % packed(kTo));
  // A byte of the target that belongs to no colour channel is filled from the vector of zeros.
  if (content.channel < 0) return 16;
  // Byte 4 of a target with three bytes per pixel belongs to pixel 1. In a source with four bytes
  // it is therefore among bytes 4 to 7, at the place its channel has there.
  return byte / packed(kTo) * packed(kFrom) + yra::quad::placeOf(kFrom, content.channel, 0).byte;
}

// Works out one source place for each of the 16 bytes at compile time, so a conversion is a single
// shuffle.
template <uint32_t kFrom, uint32_t kTo, int... kByte>
Bytes reorder(Bytes in, std::integer_sequence<int, kByte...>) {
  return yra::shuffle<sourceByte<kFrom, kTo>(kByte)...>(in, Bytes{});
}

// Whole vectors are read and written; of 5 pixels in 16 bytes the last byte is overwritten by the next ones.
template <uint32_t kFrom, uint32_t kTo>
void reorderPacked(const Job &job) {
  constexpr int in = packed(kFrom), out = packed(kTo);
  // Step is how far a vector advances, reach how many pixels must be left so that 16 bytes fit
  // both rows. From three to four bytes these are 4 and 6, since 5 pixels of three bytes are only
  // 15 bytes.
  constexpr int step = 16 / std::max(in, out), reach = (15 + std::min(in, out)) / std::min(in, out);
  for (int y = 0; y < job.height; ++y) {
    const uint8_t *src = yra::rowAt<kFrom>(job.src.planes, job.src.strides, y).plane[0];
    uint8_t *dst = yra::rowAt<kTo>(job.dst.planes, job.dst.strides, y).plane[0];
    int rest = job.width;
#pragma GCC unroll 4
    // Stopping at reach keeps reads and writes inside the rows. With step 4 and reach 6 a width of
    // 10 takes two vectors and leaves 2 pixels.
    for (; rest >= reach; rest -= step, src += step * in, dst += step * out) {
      Bytes pixels;
      memcpy(&pixels, src, sizeof pixels);
      pixels = reorder<kFrom, kTo>(pixels, std::make_integer_sequence<int, 16>());
      memcpy(dst, &pixels, sizeof pixels);
    }
    // Finishes what is left pixel by pixel from where the pointers stopped. The step keeps the
    // colours, as the chroma choice has no effect between packed RGB formats.
    yra::convertRow<kFrom, kTo, Write::withLeftChroma>({{src}}, {{dst}}, rest, Keep());
  }
}

// The 16 bytes from kFirst on, of 16 grey pixels that have three bytes each.
template <int kFirst, int... kByte>
Bytes tripled(Bytes gray, std::integer_sequence<int, kByte...>) {
  // Byte n of the 48 comes from pixel n / 3. In the second vector bytes 16 and 17 thus come from
  // pixel 5 and byte 18 from pixel 6.
  return yra::shuffle<(kFirst + kByte) / 3 ...>(gray, gray);
}

void replicate(const Job &job) {
  constexpr auto bytes = std::make_integer_sequence<int, 16>();
  // The 64-bit row number keeps the product with the stride from wrapping in large pictures.
  for (int64_t y = 0; y < job.height; ++y) {
    const uint8_t *src = job.src.planes[0] + y * job.src.strides[0];
    uint8_t *dst = job.dst.planes[0] + y * job.dst.strides[0];
    int rest = job.width;
    for (; rest >= 16; rest -= 16, src += 16, dst += 48) {
      Bytes gray;
      memcpy(&gray, src, sizeof gray);
      const Bytes first = tripled<0>(gray, bytes), second = tripled<16>(gray, bytes), third = tripled<32>(gray, bytes);
      memcpy(dst, &first, 16);
      memcpy(dst + 16, &second, 16);
      memcpy(dst + 32, &third, 16);
    }
    // Up to 15 pixels are left when the width is no multiple of 16.
    for (; rest > 0; --rest, dst += 3) memset(dst, *src++, 3);
  }
}

void copyPlane(const Job &job, int from, int to) {
  const uint32_t srcStride = job.src.strides[0], dstStride = job.dst.strides[0];
  const uint32_t width = job.width;
  const uint8_t *src = job.src.planes[from];
  uint8_t *dst = job.dst.planes[to];
  // Without gaps between the rows the plane is one stretch of memory and is copied at once. The
  // size is widened before the product so that it does not overflow 32 bits.
  if (width == srcStride && width == dstStride) {
    memcpy(dst, src, size_t{width} * job.height);
    return;
  }
  for (int y = 0; y < job.height; ++y, src += srcStride, dst += dstStride) memcpy(dst, src, width);
}

// Sets only the given bytes of each row and leaves whatever lies between them and the stride.
void fillPlane(const Job &job, int plane, uint8_t value, int bytes, int rows) {
  uint8_t *dst = job.dst.planes[plane];
  for (int y = 0; y < rows; ++y, dst += job.dst.strides[plane]) memset(dst, value, bytes);
}

// Chroma in one plane, as pairs, and in two.
template <uint32_t kNv>
void splitChroma(const Job &job) {
  // The place of U in a pair: 0 for NV12 and 1 for NV21. V takes the other one, 1 - u.
  constexpr int u = kNv == NV12 ? 0 : 1;
  for (int64_t y = 0; y < job.height / 2; ++y) {
    const uint8_t *const pairs = job.src.planes[1] + y * job.src.strides[1];
    uint8_t *const us = job.dst.planes[1] + y * job.dst.strides[1];
    uint8_t *const vs = job.dst.planes[2] + y * job.dst.strides[2];
#pragma GCC ivdep
    for (int i = 0; i < job.width / 2; ++i) {
      us[i] = pairs[2 * i + u];
      vs[i] = pairs[2 * i + 1 - u];
    }
  }
}

template <uint32_t kNv>
void joinChroma(const Job &job) {
  constexpr int u = kNv == NV12 ? 0 : 1;
  // Rounded up, so an odd size keeps its last chroma: a picture of 5 by 5 has 3 by 3 pairs.
  for (int64_t y = 0; y < (job.height + 1) / 2; ++y) {
    const uint8_t *const us = job.src.planes[1] + y * job.src.strides[1];
    const uint8_t *const vs = job.src.planes[2] + y * job.src.strides[2];
    uint8_t *const pairs = job.dst.planes[1] + y * job.dst.strides[1];
#pragma GCC ivdep
    for (int i = 0; i < (job.width + 1) / 2; ++i) {
      pairs[2 * i + u] = us[i];
      pairs[2 * i + 1 - u] = vs[i];
    }
  }
}

// ---- The kernels

// What becomes of the destination when a conversion lacks the csc mode.
enum class Unoffered { untouched, zeros, zeroChroma };

// What conversions of one kind have in common: the name they log, a bit for each csc mode they
// offer, and what a refused mode does to the destination.
struct Family {
  const char *name;
  uint32_t modes;
  Unoffered result;
};

constexpr Family familyOf(uint32_t from, uint32_t to) {
  // Bit m stands for mode m, so the first mask offers modes 0 to 3 and the second one only 0 to 2.
  constexpr uint32_t all = 0b1111, withoutBt709 = 0b0111;
  // Samples are only moved here, or grey is spread, so no matrix is used and the mode does not
  // matter.
  if (from == GRAY || isYuv(from) == isYuv(to)) return {"", Conversion::kAnyMode, Unoffered::untouched};
  if (!isYuv(from)) {
    if (isNv(to)) return {"rgb2yuvsp", all, Unoffered::zeroChroma};
    return {to == GRAY ? "rgb2yuvsp" : "rgb2yuv", all, Unoffered::untouched};
  }
  const bool wide = packed(to) == 4;
  if (from == I444) return {wide ? "yuv4442rgba" : "yuv4442rgb", withoutBt709, Unoffered::zeros};
  // The order of the tests counts: I444 is already gone, which leaves I420, YUYV and I422 for this
  // line and NV12 and NV21 for those below.
  if (!isNv(from)) return {wide ? "yuv2rgb32" : "yuv2rgb", wide ? withoutBt709 : all, Unoffered::zeros};
  if (isPlanarRgb(to)) return {"yuvsp2rgbp", withoutBt709, Unoffered::untouched};
  return {wide ? "yuvsp2rgb32" : "yuvsp2rgb", wide ? withoutBt709 : all, Unoffered::zeros};
}

template <uint32_t kTo>
void refuseMode(const Family &family, uint32_t mode, const Job &job) {
  ALG_LOG_ERR_AT((yra::Where{family.name, __LINE__}), "not support csc mode: %d\n", mode);
  if (family.result == Unoffered::untouched) return;
  constexpr const PlaneLayout &layout = yra::planeLayout(kTo);
  // The comparison gives 0 or 1 as the first plane, so zeroChroma skips plane 0 and leaves the
  // luma as it was.
  for (int k = family.result == Unoffered::zeroChroma; k < layout.planes; ++k) {
    const int rowDivisor = layout.plane[k].rowDivisor;
    // Rows are rounded up: a height of 5 with a divisor of 2 clears 3 rows.
    fillPlane(job, k, 0, bytesOf(kTo, k, job.width), (job.height + rowDivisor - 1) / rowDivisor);
  }
}

template <uint32_t kFrom, uint32_t kTo>
void convertColors(const Job &job, uint32_t mode) {
  constexpr Family family = familyOf(kFrom, kTo);
  // The range is tested first because a shift by a mode of 32 or more would be undefined. No
  // matrix is looked up for a refused mode.
  if (mode >= ZQYRA_CSC_MODE_NUM || !(family.modes >> mode & 1)) {
    refuseMode<kTo>(family, mode, job);
  } else if constexpr (isYuv(kFrom)) {
    convertRows<kFrom, kTo>(job, yra::ToRgb(yra::cscSet(mode)));
  } else {
    convertRows<kFrom, kTo>(job, yra::ToYuv(yra::cscSet(mode)));
  }
}

template <uint32_t kTo>
void convertGray(const Job &job) {
  if constexpr (isPlanarRgb(kTo)) {
    // The grey plane serves as red, green and blue alike.
    for (int k = 0; k < 3; ++k) copyPlane(job, 0, k);
  } else if constexpr (!isYuv(kTo)) {
    replicate(job);
  } else {
    // Grey is taken over as luma, and 128 in U and V is the middle of their range, which means no
    // colour.
    copyPlane(job, 0, 0);
    if constexpr (isNv(kTo)) {
      fillPlane(job, 1, 128, job.width, (job.height + 1) / 2);
    } else {
      for (const int k : {1, 2}) fillPlane(job, k, 128, job.width / 2, job.height / 2);
    }
  }
}

// Converts between formats of the same side, RGB or YUV, by moving samples. Planes or chroma are
// handled whole where the layout allows it, and the rest goes through convertRows.
template <uint32_t kFrom, uint32_t kTo>
void rearrange(const Job &job) {
  if constexpr (isPlanarRgb(kFrom) && isPlanarRgb(kTo)) {
    // The two planar formats hold the same planes in opposite order, so 0 and 2 change places and
    // 1 stays.
    for (int k = 0; k < 3; ++k) copyPlane(job, k, 2 - k);
  } else if constexpr (!isYuv(kFrom) && packed(kFrom) > 1 && packed(kTo) > 1) {
    reorderPacked<kFrom, kTo>(job);
  } else if constexpr (!isYuv(kFrom) || kFrom == YUYV) {
    convertRows<kFrom, kTo>(job, Keep());
  } else {
    // NV12, NV21 and I420 get here, each with a luma plane of its own. For a grey target this copy
    // is the whole conversion.
    copyPlane(job, 0, 0);
    if constexpr (kTo == I420) splitChroma<kFrom>(job);
    if constexpr (isNv(kTo)) joinChroma<kTo>(job);
  }
}

template <uint32_t kFrom, uint32_t kTo>
int convert(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
            const uint32_t dstStrides[3], int32_t width, int32_t height, const zqyra_image_resize_param_tag *param) {
  // An empty picture counts as done, and neither planes nor param are touched.
  if (width < 1 || height < 1) return 0;
  const Job job{{src, srcStrides}, {dst, dstStrides}, width, height};
  if constexpr (kFrom == GRAY) {
    convertGray<kTo>(job);
  } else if constexpr (isYuv(kFrom) == isYuv(kTo)) {
    rearrange<kFrom, kTo>(job);
  } else {
    // The only use of param, so the mode has no influence on grey sources or on conversions within
    // RGB or YUV.
    convertColors<kFrom, kTo>(job, param->csc_mode);
  }
  // Also the answer when a mode was refused: that shows only in the log and in what its family
  // does to the destination.
  return 0;
}

// ---- The table

// Where a conversion does the same as another one, both are one kernel.
template <uint32_t kFrom, uint32_t kTo>
constexpr Conversion conversion() {
  constexpr uint32_t modes = familyOf(kFrom, kTo).modes;
  // Exchanging the first and the third channel undoes itself, so the kernel for the opposite
  // direction does the same work. The table row still names its own formats.
  if constexpr ((kFrom == BGR24 && kTo == RGB24) || (kFrom == BGR24P && kTo == RGB24P)) {
    return {kFrom, kTo, convert<kTo, kFrom>, modes};
  } else if constexpr (kFrom == GRAY && kTo == BGR24) {
    // Three equal samples look the same in either order.
    return {kFrom, kTo, convert<kFrom, RGB24>, modes};
  } else if constexpr (kFrom == GRAY && kTo == BGR24P) {
    return {kFrom, kTo, convert<kFrom, RGB24P>, modes};
  } else if constexpr (kFrom == GRAY && kTo == NV21) {
    // All chroma is 128, so it makes no difference which of U and V comes first.
    return {kFrom, kTo, convert<kFrom, NV12>, modes};
  } else {
    return {kFrom, kTo, convert<kFrom, kTo>, modes};
  }
}

template <uint32_t kFrom, uint32_t... kTo>
constexpr std::array<Conversion, sizeof...(kTo)> from() {
  return {conversion<kFrom, kTo>()...};
}

// Joins the rows of all sources into one array at compile time, sized by the sum of the parts and
// in the order in which they are passed.
template <size_t... kSize>
constexpr auto joined(const std::array<Conversion, kSize> &...parts) {
  std::array<Conversion, (kSize + ...)> all{};
  size_t end = 0;
  const auto append = [&](const auto &part) {
    for (const Conversion &row : part) all[end++] = row;
  };
  (append(parts), ...);
  return all;
}

// clang-format off
constexpr auto cvt_cs_table = joined(
    from<NV21, RGB24, BGR24, RGB24P, BGR24P, I420, ARGB, GRAY, RGBA, BGRA>(),
    from<NV12, RGB24, BGR24, RGB24P, BGR24P, I420, ARGB, GRAY, RGBA, BGRA>(),
    from<I420, RGB24, BGR24, RGB24P, BGR24P, NV21, NV12, GRAY, ARGB, RGBA>(),
    from<RGB24, RGB24P, BGR24P, NV21, NV12, I420, BGR24, GRAY, ARGB, RGBA, ABGR, BGRA, YUYV, I444, I422>(),
    from<BGR24, RGB24P, BGR24P, NV21, NV12, I420, RGB24, GRAY, ARGB, YUYV, I444, I422>(),
    from<RGB24P, RGB24, BGR24, GRAY, NV21, NV12, I420, BGR24P>(),
    from<BGR24P, RGB24, BGR24, GRAY, NV21, NV12, I420, RGB24P>(),
    from<RGBA, RGB24, NV12, NV21, I420, YUYV>(),
    from<ARGB, RGB24, BGR24, RGB24P, BGR24P, NV12, NV21, I420, YUYV>(),
    from<BGRA, RGB24, NV12, NV21, I420, YUYV>(),
    from<ABGR, NV12, NV21, I420, RGB24, YUYV>(),
    from<GRAY, RGB24, BGR24, RGB24P, BGR24P, NV12, NV21, I420>(),
    from<I444, RGB24, BGR24, RGBA, BGRA, ARGB, ABGR>(),
    from<YUYV, RGB24, BGR24, I420>(),
    from<I422, RGB24, BGR24>());
// clang-format on

}  // namespace

namespace yra {

// Searches the table from the start and answers null for a pair it does not list, which includes
// any format to itself. The row found is part of a constant table and stays valid.
const Conversion *findConversion(uint32_t from, uint32_t to) {
  for (const Conversion &row : cvt_cs_table) {
    if (row.from == from && row.to == to) return &row;
  }
  return nullptr;
}

}  // namespace yra

// Hands out the kernel alone; the modes that the table row offers are not passed on.
cvt_cs_func find_cvt_cs_func(uint32_t src_color_space, uint32_t dst_color_space) {
  const Conversion *const row = yra::findConversion(src_color_space, dst_color_space);
  return row ? row->convert : nullptr;
}

uint32_t cvtColorValue(uint32_t color, uint32_t color_space) {
  switch (color_space) {
    case I420:
    case I422:
    case GRAY:
    case I444:
    case NV12:
    case NV21:
    case 19: {
      // Uses the BT.601 set whatever csc mode a picture has. The colour is taken apart from its
      // lowest byte upwards.
      const yra::Samples yuv = yra::rgb2yuv_pixel(yra::kBt601, color, color >> 8, color >> 16);
      // Packs the result the same way round: Y lowest, then U, then V.
      return yuv[0] | yuv[1] << 8 | yuv[2] << 16;
    }
    case RGB24:
    case RGB24P:
    case BGR24:
    case BGR24P:
      // The value is handed back as it came for all four, with no exchange of channels for the BGR
      // formats.
      return color;
    default:
      ALG_LOG_ERR("unsupport cs:%d\n", color_space);
      return 0xFFFFFFFF;
  }
}
