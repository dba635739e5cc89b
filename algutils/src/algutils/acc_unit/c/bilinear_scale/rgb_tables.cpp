// The tables from YUV to RGB. Chroma only displaces the luma in each component's table; range, contrast, brightness,
// clipping and the component's place in the pixel are folded into its entries.
#include <tuple>

#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;
using Wide = __int128;  // holds the products of whatever details a caller gives

// Index i stands for luma i - 384, so the table covers lumas from -384 to 639; fill() uses the end
// entries for anything beyond.
constexpr int kLumaZero = 384, kLumaEntries = 1024;
constexpr int64_t kLimitedGain = 76309;  // 255 / 219 in 16.16
// Bounds the size of the tables: red and blue span at most 8192 displacements each, and green,
// which adds two, at most 16384.
constexpr int32_t kMaxDisplacement = 4096;

using LumaTable = std::array<uint8_t, kLumaEntries>;

// Contrast is a 16.16 factor, so 65536 changes nothing. Brightness counts 256ths of a luma step
// and is added before the gain.
LumaTable lumaTable(bool fullRange, int32_t brightness, int32_t contrast) {
  const int64_t gain = contrast * (fullRange ? 65536 : kLimitedGain) >> 16, black = fullRange ? 0 : 16 << 16;
  LumaTable table_y;
  for (int i = 0; i < kLumaEntries; ++i) {
    // In 16.16, relative to black: at limited range and brightness 0, luma 16 has i = 400 and
    // level 0.
    const Wide level = (i - kLumaZero) * 65536 - black + 256 * int64_t{brightness};
    // The product of two 16.16 numbers has 32 fraction bits, which the shift removes. The clamp
    // comes before the cast, which would otherwise wrap lumas beyond black and white.
    table_y[i] = static_cast<uint8_t>(std::clamp<Wide>((level * gain - (int64_t{1} << 31)) >> 32, 0, 255));
  }
  return table_y;
}

// The steps of luma by which each value of chroma moves a component.
struct Displacements {
  int32_t steps[256];

  // The steps are proportional to i - 128, so they only rise or only fall and their extremes lie
  // at the two ends. A negative slope swaps the ends.
  int32_t lowest() const { return std::min(steps[0], steps[255]); }
  int32_t highest() const { return std::max(steps[0], steps[255]); }

  // False when one is too large.
  bool compute(int64_t coefficient, bool fullRange, int32_t contrast, int32_t saturation) {
    // The shift by 32 takes out the 16.16 scales of contrast and saturation and leaves the slope
    // in 16.16. Full-range chroma spreads over 255 steps instead of 224, so each step counts for
    // less.
    const Wide slope = Wide{contrast} * (fullRange ? coefficient * 224 / 255 : coefficient) * saturation >> 32;
    for (int i = 0; i < 256; ++i) {
      // Rounding the size and restoring the sign afterwards treats both directions alike. With a
      // slope of 104597, chroma 255 gives (104597 * 127 + 38154) / 76309 = 174 steps, chroma 0
      // gives -175 and chroma 128 gives 0.
      const Wide x = slope * (i - 128), size = ((x < 0 ? -x : x) + kLimitedGain / 2) / kLimitedGain;
      // Tested in the wide type, before the cast to 32 bits could cut off a large value.
      if (size > kMaxDisplacement) return false;
      steps[i] = static_cast<int32_t>(x < 0 ? -size : size);
    }
    return true;
  }
};

// An entry is (level + rounding) / divisor << shift. The level is read so much below the luma, which makes up for the
// mean of the dither.
struct Component {
  int below, rounding, divisor, shift;
};

struct Depth {
  int entryBytes;  // 0: it has no tables
  Component red, green, blue;
};

Depth depthOf(int bits, bool redHigh) {
  // The outer components, red and blue, differ only in their shift: red gets the high place if
  // redHigh is set, otherwise blue does.
  const auto placed = [=](int entryBytes, Component outer, Component green, int high) {
    const Component raised{outer.below, outer.rounding, outer.divisor, high};
    return Depth{entryBytes, redHigh ? raised : outer, green, redHigh ? outer : raised};
  };
  switch (bits) {
    case 32:
      return placed(4, {0, 0, 1, 0}, {0, 0, 1, 8}, 16);
    case 24:
      return placed(1, {0, 0, 1, 0}, {0, 0, 1, 0}, 0);
    case 16:
      return placed(2, {0, 0, 8, 0}, {0, 0, 4, 5}, 11);
    case 15:
      return placed(2, {0, 0, 8, 0}, {0, 0, 8, 5}, 10);
    case 8:
      // Red has three bits and blue two, so placed() does not fit. The rounding lets level 255
      // reach the top of each field: (255 + 18) / 36 = 7 and (255 + 43) / 85 = 3.
      return {1, {16, 18, 36, redHigh ? 5 : 0}, {16, 18, 36, redHigh ? 2 : 3}, {37, 43, 85, redHigh ? 0 : 6}};
    case 4:
      return placed(1, {110, 0, 128, 0}, {37, 43, 85, 1}, 3);
    case 1:
      return placed(1, {110, 0, 128, 0}, {110, 0, 128, 0}, 0);
    default:
      return {};
  }
}

// The entries of a component: one for every index that luma, chroma and dither can form.
struct Extent {
  int32_t lowest, highest;  // displacements

  // The indices run from lowest to highest + 255 + kMaxDither with both ends included, hence the
  // 1.
  int32_t count() const { return highest + 255 + kMaxDither + 1 - lowest; }
};

// Answers the entry of index 0, and moves `next` behind the last one.
const uint8_t *fill(uint8_t *&next, Extent extent, Component component, int entryBytes, const LumaTable &table_y) {
  // Chroma 128 displaces by 0, so lowest is never positive and index 0 lies within the table: with
  // lowest at -175 it is entry 175.
  const uint8_t *const base = next - extent.lowest * entryBytes;
  for (int32_t i = 0; i < extent.count(); ++i, next += entryBytes) {
    // Entry i belongs to index lowest + i. With lowest at -175 and nothing below, the first entry
    // reads table_y[209].
    const int level = table_y[std::clamp(kLumaZero - component.below + extent.lowest + i, 0, kLumaEntries - 1)];
    const uint32_t entry = (level + component.rounding) / component.divisor << component.shift;
    // Entries of one or two bytes take the first bytes of the integer, which are its low ones on a
    // little-endian machine.
    memcpy(next, &entry, entryBytes);
  }
  return base;
}

bool hasColourDetails(const scaler_context &context) {
  return describe(context.dst_format).is(kRgb);
}

}  // namespace

constexpr int32_t scaler_coeff_table[8][4] = {
    {117504, 138453, 13954, 34903}, {117504, 138453, 13954, 34903}, {104597, 132201, 25675, 53279},
    {104597, 132201, 25675, 53279}, {104448, 132798, 24759, 53109}, {104597, 132201, 25675, 53279},
    {104597, 132201, 25675, 53279}, {117579, 136230, 16907, 35559},
};

// Builds the three tables in one block and points the context's chroma lookups into it. Every
// failure returns -1 before the context is touched, so the tables it had remain in use.
int yra::scaler::rgb_tables_build(scaler_context *context, const int32_t inv_coeffs[4], int32_t full_range,
                                  int32_t brightness, int32_t contrast, int32_t saturation) {
  const FormatDesc &format = describe(context->dst_format);
  const int bits = format.pixelBits == 32 ? 32 : format.depth;
  const Depth depth = depthOf(bits, format.is(kRedHigh));
  if (depth.entryBytes == 0) {
    scaler_log(context, SCALER_LOG_REFUSAL, "depth %d has no tables\n", bits);
    return -1;
  }
  Displacements moves[4];
  for (int i = 0; i < 4; ++i) {
    // The two coefficients of green arrive as positive numbers but lower the component, so they
    // are negated here.
    const int64_t coefficient = i < 2 ? inv_coeffs[i] : -int64_t{inv_coeffs[i]};
    if (!moves[i].compute(coefficient, full_range != 0, contrast, saturation)) return -1;
  }
  const auto &[v_to_r, u_to_b, u_to_g, v_to_g] = moves;
  const Extent reds{v_to_r.lowest(), v_to_r.highest()}, blues{u_to_b.lowest(), u_to_b.highest()};
  // U and V displace green together, so its range is the sum of both ranges.
  const Extent greens{u_to_g.lowest() + v_to_g.lowest(), u_to_g.highest() + v_to_g.highest()};
  const int size = depth.entryBytes;
  Block<uint8_t> block = makeBlock<uint8_t>((reds.count() + blues.count() + greens.count()) * size);
  if (!block) return -1;

  const LumaTable table_y = lumaTable(full_range != 0, brightness, contrast);
  uint8_t *next = block.get();
  // Each call leaves `next` where the following table starts; the three counts add up to exactly
  // the size of the block.
  const uint8_t *const red = fill(next, reds, depth.red, size, table_y);
  const uint8_t *const blue = fill(next, blues, depth.blue, size, table_y);
  const uint8_t *const green = fill(next, greens, depth.green, size, table_y);
  for (int i = 0; i < 256; ++i) {
    // Points at the entry for luma 0 under this chroma, so a row only has to add luma and dither.
    // Green is split into a pointer by U and a byte offset by V, which the reader adds.
    context->red_by_v[i] = red + size * v_to_r.steps[i];
    context->green_by_u[i] = green + size * u_to_g.steps[i];
    context->green_offset_by_v[i] = size * v_to_g.steps[i];
    context->blue_by_u[i] = blue + size * u_to_b.steps[i];
  }
  // The context must own the block as long as the pointers above lead into it.
  context->rgb_table_block = std::move(block);
  return 0;
}

int scaler_set_colour_details(scaler_context *context, const int32_t inv_coeffs[4], int32_t src_full_range,
                              const int32_t coeffs[4], int32_t dst_full_range, int32_t brightness, int32_t contrast,
                              int32_t saturation) {
  if (!hasColourDetails(*context)) return -1;
  // The tables come first, so when they cannot be built the stored details still describe those in
  // use. coeffs and dst_full_range do not affect the tables and are only stored.
  if (rgb_tables_build(context, inv_coeffs, src_full_range, brightness, contrast, saturation) != 0) return -1;
  // The rows may be the context's own.
  for (int i = 0; i < 4; ++i) {
    // The pair copies both values before either is assigned, so a caller may hand back the two
    // arrays from scaler_get_colour_details exchanged.
    std::tie(context->yuv_inv_coeffs[i], context->yuv_coeffs[i]) = std::pair(inv_coeffs[i], coeffs[i]);
  }
  context->src_full_range = src_full_range;
  context->dst_full_range = dst_full_range;
  context->brightness = brightness;
  context->contrast = contrast;
  context->saturation = saturation;
  return 0;
}

// Hands out pointers to the context's own coefficient arrays, not copies: they show later changes,
// and writing through them does not rebuild the tables. On -1 no output is set.
int scaler_get_colour_details(scaler_context *context, int32_t **inv_coeffs, int32_t *src_full_range, int32_t **coeffs,
                              int32_t *dst_full_range, int32_t *brightness, int32_t *contrast, int32_t *saturation) {
  if (!hasColourDetails(*context)) return -1;
  *inv_coeffs = context->yuv_inv_coeffs;
  *coeffs = context->yuv_coeffs;
  *src_full_range = context->src_full_range;
  *dst_full_range = context->dst_full_range;
  *brightness = context->brightness;
  *contrast = context->contrast;
  *saturation = context->saturation;
  return 0;
}
