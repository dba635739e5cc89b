// A context from the caller's sizes, formats and flags.
#include <cmath>
#include <new>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;

constexpr uint32_t kEvenTapsToo = 0x08000000;
constexpr int32_t kHorizontalUnity = 16384, kVerticalUnity = 4092;
// kUnit is a step of one source pixel: steps have 16 fraction bits.
constexpr int32_t kBt601 = 5, kUnit = 65536;

// A full-range format has the same layout as its limited twin. The context keeps only the twin;
// scaler_context_create passes the difference on as a range flag of the colour details.
int32_t limitedTwin(int32_t format) {
  switch (format) {
    case SCALER_FMT_YUV420P_FULL:
      return SCALER_FMT_YUV420P;
    case SCALER_FMT_YUV422P_FULL:
      return SCALER_FMT_YUV422P;
    case SCALER_FMT_YUV444P_FULL:
      return SCALER_FMT_YUV444P;
    case SCALER_FMT_YUV440P_FULL:
      return SCALER_FMT_YUV440P;
    default:
      return format;
  }
}

bool accepts(int32_t format, FormatTraits role) {
  if (describe(format).is(role)) return true;
  // The log gets no context because the formats are checked before one exists.
  scaler_log(nullptr, SCALER_LOG_REFUSAL,
             role == kSource ? "scaler: source format %s refused\n" : "scaler: destination format %s refused\n",
             scaler_format_name(format));
  return false;
}

// Some formats have a same-size path only, and full-width chroma of RGB is neither read nor written.
bool canFilter(const scaler_context &c) {
  // ARGB and BGRA fail whatever the flags. Other RGB formats fail only if the flag of their own
  // side asks for full-width chroma, which setGeometry would otherwise halve.
  const auto lacksRows = [&](int32_t format, uint32_t wideChroma) {
    return format == SCALER_FMT_ARGB || format == SCALER_FMT_BGRA ||
           (describe(format).is(kRgb) && c.flags & wideChroma);
  };
  if (!lacksRows(c.src_format, zq_wide_chroma_in) && !lacksRows(c.dst_format, zq_wide_chroma_out)) return true;
  scaler_log(nullptr, SCALER_LOG_REFUSAL, "scaler: no filtered path from format %d to format %d with flags 0x%x\n",
             c.src_format, c.dst_format, c.flags);
  return false;
}

// Source pixels per destination pixel, rounded to the nearest: 1920 to 1280 gives 98304, which is
// 1.5. The product needs 64 bits from a source size of 32768 on. dstSize must not be 0.
int32_t stepOf(int64_t srcSize, int32_t dstSize) {
  return static_cast<int32_t>((srcSize * kUnit + dstSize / 2) / dstSize);
}

// Two pixels of RGB share their chroma on the way, except those that come from a palette.
void setGeometry(scaler_context &c) {
  const FormatDesc &src = describe(c.src_format), &dst = describe(c.dst_format);
  // Two flag bits, 0 to 3, thin out the chroma rows of the source: each step halves their number
  // once more. With a vShift of 1 and a drop of 1, one chroma row serves four luma rows.
  c.chroma_v_drop = c.flags >> 16 & 3;
  c.chroma_src_h_shift = src.is(kRgb) && !src.is(kIndexed) && !(c.flags & zq_wide_chroma_in) ? 1 : src.hShift;
  c.chroma_dst_h_shift = dst.is(kRgb) && !(c.flags & zq_wide_chroma_out) ? 1 : dst.hShift;
  c.chroma_src_v_shift = src.vShift + c.chroma_v_drop;
  c.chroma_dst_v_shift = dst.vShift;
  // Rows between the two filter passes are already as wide as the destination but still numbered
  // like the source, so they take one shift from each side.
  c.chroma_mid_h_shift = c.chroma_dst_h_shift;
  c.chroma_mid_v_shift = c.chroma_src_v_shift;
  // The sizes follow from the shifts above and the steps from the sizes, so this order must stay.
  c.chroma_src_width = shrink(c.src_width, c.chroma_src_h_shift);
  c.chroma_src_height = shrink(c.src_height, c.chroma_src_v_shift);
  c.chroma_dst_width = shrink(c.dst_width, c.chroma_dst_h_shift);
  c.chroma_dst_height = shrink(c.dst_height, c.chroma_dst_v_shift);
  c.luma_x_step = stepOf(c.src_width, c.dst_width);
  c.luma_y_step = stepOf(c.src_height, c.dst_height);
  c.chroma_x_step = stepOf(c.chroma_src_width, c.chroma_dst_width);
  c.chroma_y_step = stepOf(c.chroma_src_height, c.chroma_dst_height);
}

// The caller's two filters; each vector may be null.
struct Vectors {
  scaler_filter src, dst;

  // The member pointer picks the same vector out of both filters. A vector of length 1 has no
  // neighbours to draw on and does not count, so it rules out neither the same-size path nor the
  // fast one.
  bool widen(scaler_vector *scaler_filter::*which) const {
    return (src.*which && (src.*which)->length > 1) || (dst.*which && (dst.*which)->length > 1);
  }
  bool widenHorizontally() const { return widen(&scaler_filter::luma_h) || widen(&scaler_filter::chroma_h); }
  bool widenVertically() const { return widen(&scaler_filter::luma_v) || widen(&scaler_filter::chroma_v); }
};

// Must run after setGeometry, whose steps it replaces, and before buildFilters, which bakes the
// steps into coefficients and positions. fast_h_ok is set even without zq_fast_bilinear; the steps
// change only with that flag.
void adjustFastSteps(scaler_context &c, const Vectors &vectors) {
  const bool possible = c.src_width <= c.dst_width && c.src_width % 16 == 0 && !vectors.widenHorizontally();
  c.fast_h_ok = possible && c.dst_width % 32 == 0;
  if (!(c.flags & zq_fast_bilinear)) return;
  if (possible && !c.fast_h_ok && c.flags & zq_verbose) {
    scaler_log(&c, SCALER_LOG_INFO, "Scaler: fast path off, destination width not a multiple of 32\n");
  }
  // With the fast path, 640 to 1280 turns the step 32768 into 32788. Without it, 640 to 1000 gives
  // 638 * 65536 / 998 - 20 = 41875, so that destination pixel 998 falls just short of source pixel
  // 638. Narrow chroma may be only 2 wide, where the division would be by 0, and a step never goes
  // below 0.
  const auto adjusted = [&](int32_t step, int32_t srcWidth, int32_t dstWidth) {
    if (c.fast_h_ok) return step + 20;
    return dstWidth > 2 ? std::max((srcWidth - 2) * kUnit / (dstWidth - 2) - 20, 0) : 0;
  };
  c.luma_x_step = adjusted(c.luma_x_step, c.src_width, c.dst_width);
  c.chroma_x_step = adjusted(c.chroma_x_step, c.chroma_src_width, c.chroma_dst_width);
}

// Makes the four filters in turn and stops at the first failure. What was made until then belongs
// to the context and goes with it.
bool buildFilters(scaler_context &c, const Vectors &vectors) {
  const auto build = [&](Block<int16_t> &coeffs, Block<int16_t> &pos, int32_t &taps, int32_t step, int32_t srcSize,
                         int32_t dstSize, scaler_vector *scaler_filter::*which) {
    const bool isLuma = which == &scaler_filter::luma_h || which == &scaler_filter::luma_v;
    const bool isHorizontal = which == &scaler_filter::luma_h || which == &scaler_filter::chroma_h;
    // Horizontal filters ask for an alignment of 4, vertical ones for 2 if either flag wants even
    // taps, and else for 1.
    const int32_t alignment = isHorizontal ? 4 : c.flags & (zq_even_taps | kEvenTapsToo) ? 2 : 1;
    // The mixed kind is resolved here for each filter: luma gets the bicubic flag added, chroma
    // the bilinear one.
    const uint32_t flags = c.flags & zq_cubic_linear ? c.flags | (isLuma ? zq_bicubic : zq_bilinear) : c.flags;
    int16_t *newCoeffs = nullptr, *newPos = nullptr;
    const int status = scaler_build_filter(&newCoeffs, &newPos, &taps, step, srcSize, dstSize, alignment,
                                           isHorizontal ? kHorizontalUnity : kVerticalUnity, flags, vectors.src.*which,
                                           vectors.dst.*which, c.filter_param);
    // The context takes both arrays before the status is looked at, so whatever a failing builder
    // has handed out is still freed.
    coeffs.reset(newCoeffs);
    pos.reset(newPos);
    return status == 0;
  };
  return build(c.h_luma_coeffs, c.h_luma_pos, c.h_luma_taps, c.luma_x_step, c.src_width, c.dst_width,
               &scaler_filter::luma_h) &&
         build(c.h_chroma_coeffs, c.h_chroma_pos, c.h_chroma_taps, c.chroma_x_step, c.chroma_src_width,
               c.chroma_dst_width, &scaler_filter::chroma_h) &&
         build(c.v_luma_coeffs, c.v_luma_pos, c.v_luma_taps, c.luma_y_step, c.src_height, c.dst_height,
               &scaler_filter::luma_v) &&
         build(c.v_chroma_coeffs, c.v_chroma_pos, c.v_chroma_taps, c.chroma_y_step, c.chroma_src_height,
               c.chroma_dst_height, &scaler_filter::chroma_v);
}

// A ring holds a window, and all that a slice may bring while the window of the other ring is not yet whole.
void sizeRings(scaler_context &c) {
  c.luma_ring_size = c.v_luma_taps;
  c.chroma_ring_size = c.v_chroma_taps;
  for (int32_t y = 0; y < c.dst_height; ++y) {
    const int32_t luma = c.v_luma_pos[y], chroma = c.v_chroma_pos[y >> c.chroma_dst_v_shift];
    // The last source row, counted in luma rows, that must have arrived before output row y can be
    // made. With a chroma shift of 1, luma from row 10 with 2 taps and chroma from row 5 with 4
    // taps, that is max(8 << 1, 11) = 16. Luma must then hold 16 - 10 = 6 rows, while chroma needs
    // 8 - 5 = 3 and stays at its 4 taps.
    const int32_t waiting = std::max((chroma + c.v_chroma_taps - 1) << c.chroma_src_v_shift, luma + c.v_luma_taps - 1);
    c.luma_ring_size = std::max(c.luma_ring_size, waiting - luma);
    c.chroma_ring_size = std::max(c.chroma_ring_size, shrink(waiting, c.chroma_src_v_shift) - chroma);
  }
}

bool makeRing(Block<int16_t *> &ring, Block<int16_t> &lines, int64_t size, int64_t samples, int16_t value) {
  // At least 16 samples are spare after each line, and the length is a multiple of 8: 100 samples
  // take 120.
  const int64_t length = (samples + 16 + 7) / 8 * 8;  // every line is as aligned as the first
  ring = makeBlock<int16_t *>(2 * size);
  lines = makeBlock<int16_t>(size * length);
  if (!ring || !lines) return false;
  std::fill_n(lines.get(), size * length, value);
  for (int64_t i = 0; i < 2 * size; ++i) ring[i] = &lines[i % size * length];
  return true;
}

// The chroma of a gray source is never read, and stays neutral.
bool makeWorkMemory(scaler_context &c) {
  // Reads the taps and positions, so the filters must have been built.
  sizeRings(c);
  // Holds one row of luma, or a row of each of the two chroma channels. The chroma ring likewise
  // keeps both channels in one line, hence twice the chroma width there.
  c.convert_buffer = makeBlock<uint8_t>(std::max(c.src_width, 2 * c.chroma_src_width));
  return c.convert_buffer && makeRing(c.luma_ring, c.luma_lines, c.luma_ring_size, c.dst_width, 0) &&
         makeRing(c.chroma_ring, c.chroma_lines, c.chroma_ring_size, 2 * c.chroma_dst_width, 128 << kLineShift);
}

void logFilters(scaler_context &c) {
  const uint32_t kinds = c.flags & kFilterKinds;
  scaler_log(&c, SCALER_LOG_INFO, "Scaler: %s, %s to %s, taps %d %d %d %d, %dx%d to %dx%d\n",
             kinds ? zq_scaler_flags[1 + __builtin_ctz(kinds)].name : "none", scaler_format_name(c.src_format),
             scaler_format_name(c.dst_format), c.h_luma_taps, c.h_chroma_taps, c.v_luma_taps, c.v_chroma_taps,
             c.src_width, c.src_height, c.dst_width, c.dst_height);
}

// The same-size path is tried first, since some formats have no other, and it needs no filters or
// rings. A vector that reaches over neighbours rules it out even for equal sizes.
bool choosePath(scaler_context &c, const Vectors &vectors) {
  const bool unscaled = c.src_width == c.dst_width && c.src_height == c.dst_height && !vectors.widenHorizontally() &&
                        !vectors.widenVertically();
  c.scale_fn = unscaled ? scaler_unscaled_select(c.src_format, c.dst_format, c.flags) : nullptr;
  if (c.scale_fn) {
    if (c.flags & zq_verbose) {
      scaler_log(&c, SCALER_LOG_INFO, "Scaler: same-size path %s to %s\n", scaler_format_name(c.src_format),
                 scaler_format_name(c.dst_format));
    }
    return true;
  }
  if (!canFilter(c)) return false;
  adjustFastSteps(c, vectors);
  if (!buildFilters(c, vectors) || !makeWorkMemory(c)) return false;
  c.scale_fn = scaler_scale_rows;
  if (c.flags & zq_verbose) logFilters(c);
  return true;
}

}  // namespace

// Returns a context that the caller must give to scaler_context_free or scaler_context_reuse, or
// null if the formats or sizes are refused, memory runs out or no path fits.
scaler_context *scaler_context_create(int32_t src_width, int32_t src_height, int32_t src_format, int32_t dst_width,
                                      int32_t dst_height, int32_t dst_format, uint32_t flags,
                                      const scaler_filter *src_filter, const scaler_filter *dst_filter,
                                      const double *param) {
  if (!accepts(limitedTwin(src_format), kSource) || !accepts(limitedTwin(dst_format), kTarget)) return nullptr;
  if (src_width < 4 || src_height < 1 || dst_width < 8 || dst_height < 1 ||
      std::max({src_width, src_height, dst_width, dst_height}) > kMaxSide) {
    scaler_log(nullptr, SCALER_LOG_REFUSAL, "scaler: size refused, %dx%d -> %dx%d\n", src_width, src_height, dst_width,
               dst_height);
    return nullptr;
  }
  // The memory comes from the scaler's own allocator, so the context is constructed in place and
  // needs scaler_context_free, not delete. From the next statement on the pointer owns it, and
  // each early return frees it.
  void *const block = scaler_malloc_zero(sizeof(scaler_context));
  if (!block) return nullptr;
  std::unique_ptr<scaler_context, FreedBy<scaler_context_free>> context(new (block) scaler_context{});

  scaler_context &c = *context;
  // The caller has no say in these five bits: three are cleared and two set, whatever was passed.
  c.flags = (flags & ~(zq_simd_c | zq_simd_d | zq_simd_e)) | zq_simd_a | zq_simd_b;
  c.option_class = &scaler_class;
  c.src_format = limitedTwin(src_format);
  c.dst_format = limitedTwin(dst_format);
  c.src_width = src_width;
  c.src_height = src_height;
  c.dst_width = dst_width;
  c.dst_height = dst_height;
  // NAN marks a parameter that was not given.
  for (int i = 0; i < 2; ++i) c.filter_param[i] = param ? param[i] : NAN;
  setGeometry(c);

  const int32_t *const coeffs = scaler_coeff_table[kBt601];
  // A format that differs from its twin was a full-range one, which sets the range flag of that
  // side.
  const int colours = scaler_set_colour_details(&c, coeffs, c.src_format != src_format, coeffs,
                                                c.dst_format != dst_format, 0, kUnit, kUnit);
  // Failing colour details matter only to an RGB destination; for others the context is still
  // made.
  if (colours != 0 && describe(c.dst_format).is(kRgb)) return nullptr;
  const Vectors vectors{src_filter ? *src_filter : scaler_filter{}, dst_filter ? *dst_filter : scaler_filter{}};
  return choosePath(c, vectors) ? context.release() : nullptr;
}

void scaler_context_free(scaler_context *context) {
  // The destructor releases the blocks that the members own; the memory of the context itself goes
  // back separately.
  if (context) context->~scaler_context();
  scaler_free(context);
}

// Gives back old itself or a new context. In the second case old is gone, even if the result is
// null, so the caller must go on with the returned pointer alone.
scaler_context *scaler_context_reuse(scaler_context *old, int32_t src_width, int32_t src_height, int32_t src_format,
                                     int32_t dst_width, int32_t dst_height, int32_t dst_format, uint32_t flags,
                                     const scaler_filter *src_filter, const scaler_filter *dst_filter,
                                     const double *param) {
  if (old && old->src_width == src_width && old->src_height == src_height && old->src_format == src_format &&
      old->dst_width == dst_width && old->dst_height == dst_height && old->dst_format == dst_format &&
      old->flags == flags && param == old->filter_param) {
    return old;
  }
  // The parameters may lie in the old context.
  const double kept[] = {param ? param[0] : NAN, param ? param[1] : NAN};
  scaler_context_free(old);
  return scaler_context_create(src_width, src_height, src_format, dst_width, dst_height, dst_format, flags, src_filter,
                               dst_filter, kept);
}
