// Linear mapping, mapping by a table, and the hiding of labelled regions, for bytes. Each operation runs on one unit
// only, so a batch with wider elements is handed to the portable kernel.
#include <climits>

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/ParamChecker_arm.h"
#include "algutils/src/algutils/acc_unit/arm/element_vectors.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/filter/mapping.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;
using Bytes = Vector<uint8_t>;
using LinearParam = zqyra_alg_utils_linear_mapping_param_tag;

constexpr uint32_t kSaturate = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE;
constexpr uint32_t kTruncate = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_TRUNCATE;
constexpr uint32_t kZigzag = ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG;

// The type codes begin with 8U, 8S, 16U and 16S.
bool typesUpTo(uint32_t lastType, const kepo_matrix_t *matrices, uint32_t num) {
  return std::all_of(matrices, matrices + num,
                     [=](kepo_matrix_t matrix) { return uint32_t(KEPO_Matrix_Type(matrix)) <= lastType; });
}

// dst = formula(src, planes...)
template <class Formula, class... Planes>
void mapPlanes(const MaskedPair &pair, const Formula &formula, const Planes &...planes) {
  for (int y = 0; y < pair.src.sizes[0]; ++y) {
    mapRow(MatrixView<uint8_t>(pair.dst).row(y), pair.src.sizes[1], formula, GreyView(pair.src).row(y),
           GreyView(planes).row(y)...);
  }
}

// Where the mask is 0 the source stays. A costly map is not asked for a vector of such pixels.
template <bool kCostly, class Map>
void mapUnderMask(const MaskedPair &pair, Map map) {
  if (!pair.mask.data) return mapPlanes(pair, map);
  const auto masked = [map](auto pixels, auto mask) mutable -> decltype(map(pixels)) {
    if constexpr (kCostly && sizeof mask > 1) {
      if (isZero(mask)) return pixels;
    }
    return mask == 0 ? pixels : map(pixels);
  };
  mapPlanes(pair, masked, pair.mask);
}

// Brings a value back into a byte. The zigzag takes off as many periods of 510 as leave less than one and a half.
template <uint32_t kWrapMode>
uint8_t wrap(int16_t value) {
  if (kWrapMode == kSaturate) return saturate<uint8_t>(value);
  if (kWrapMode == kTruncate) return static_cast<uint8_t>(value);
  const int magnitude = std::abs(value), rest = magnitude - (magnitude >> 9) * 510;
  return static_cast<uint8_t>(std::min(std::abs(510 - rest), rest));
}

#if defined(__ARM_NEON)
template <uint32_t kWrapMode>
Bytes wrap(int16x8_t low, int16x8_t high) {
  if (kWrapMode == kSaturate) return vqmovun_high_s16(vqmovun_s16(low), high);
  const auto fold = [](int16x8_t value) {
    if (kWrapMode == kTruncate) return vreinterpretq_u8_s16(value);
    const int16x8_t magnitude = vabsq_s16(value), period = vdupq_n_s16(510);
    const int16x8_t rest = vmlsq_s16(magnitude, magnitude >> 9, period);
    return vreinterpretq_u8_s16(vminq_s16(vabdq_s16(period, rest), rest));
  };
  return vuzp1q_u8(fold(low), fold(high));
}
#endif

// For lines whose values are whole numbers of 16 bits.
template <uint32_t kWrapMode>
struct IntegerLine {
  uint8_t operator()(uint8_t x) const { return wrap<kWrapMode>(static_cast<int16_t>(bias + scale * x)); }
#if defined(__ARM_NEON)
  Bytes operator()(Bytes x) const {
    const auto at = [this](uint16x8_t wide) {
      return vreinterpretq_s16_u16(vmlaq_n_u16(vdupq_n_u16(bias), wide, scale));
    };
    return wrap<kWrapMode>(at(vmovl_u8(vget_low_u8(x))), at(vmovl_high_u8(x)));
  }
#endif

  int16_t scale, bias;
};

// The fraction is dropped before the value is wrapped; the portable unit drops it afterwards.
template <uint32_t kWrapMode>
struct FloatLine {
  uint8_t operator()(uint8_t x) const {
    const auto whole = saturate<int32_t>(std::fma(scale, static_cast<float>(x), bias));
    return wrap<kWrapMode>(kWrapMode == kSaturate ? saturate<int16_t>(whole) : static_cast<int16_t>(whole));
  }
#if defined(__ARM_NEON)
  Bytes operator()(Bytes x) const {
    const Floats16 wide = loadAsFloats<uint8_t>(reinterpret_cast<const uint8_t *>(&x));
    const auto four = [&](int i) { return vcvtq_s32_f32(vfmaq_n_f32(vdupq_n_f32(bias), wide.val[i], scale)); };
    const auto eight = [&](int i) {
      if (kWrapMode == kSaturate) return vqmovn_high_s32(vqmovn_s32(four(i)), four(i + 1));
      return vmovn_high_s32(vmovn_s32(four(i)), four(i + 1));
    };
    return wrap<kWrapMode>(eight(0), eight(2));
  }
#endif

  float scale, bias;
};

// Whether the whole parts of the line's values at 0 and at 255, and so all between them, have 16 bits.
bool fitsShorts(float scale, float bias) {
  return std::abs(bias) < SHRT_MAX + 1 && std::abs(std::fma(scale, 255.0f, bias)) < SHRT_MAX + 1;
}

template <uint32_t kWrapMode>
void mapLinearly(const MaskedPair &pair, float scale, float bias) {
  if (std::trunc(scale) == scale && std::trunc(bias) == bias && fitsShorts(scale, bias)) {
    mapUnderMask<false>(pair, IntegerLine<kWrapMode>{saturate<int16_t>(scale), saturate<int16_t>(bias)});
  } else {
    mapUnderMask<true>(pair, FloatLine<kWrapMode>{scale, bias});
  }
}

constexpr decltype(&mapLinearly<kSaturate>) LinearMappingKernelTable_arm[] = {
    mapLinearly<kSaturate>, mapLinearly<kTruncate>, mapLinearly<kZigzag>};

int ParamCheck_LinearMapping_arm(std::string *text, int describe, ...) {
  CheckList list(text, describe);
  va_list arguments;
  va_start(arguments, describe);
  const auto src = list.next<const kepo_matrix_t *>(arguments);
  const auto num = list.next<uint32_t>(arguments);
  list.next<const kepo_matrix_t *>(arguments);
  list.next<uint32_t>(arguments);
  list.next<kepo_matrix_t *>(arguments);
  const auto ctrl = list.next<const LinearParam *>(arguments);
  va_end(arguments);
  list.forEach(num, [&](uint32_t i) { PARAM_REQUIRE(list, KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U); });
  PARAM_IF(list, ctrl->wrap_mode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG, [&] {
    list.require("ctrl->bias >= -SHRT_MAX && ctrl->bias <= SHRT_MAX", [&] { return std::abs(ctrl->bias) <= SHRT_MAX; });
    list.require("(ctrl->scale*255+ctrl->bias) >= -SHRT_MAX && (ctrl->scale*255+ctrl->bias) <= SHRT_MAX",
                 [&] { return std::abs(std::fma(ctrl->scale, 255.0f, ctrl->bias)) <= SHRT_MAX; });
  });
  return list.status();
}

const RegisterParamChecker_arm register_LinearMapping_checker_arm("LinearMapping", ParamCheck_LinearMapping_arm);

// The table starts at a multiple of 256, so a pixel in the low byte of its address makes the address of the entry.
class Gather {
 public:
  explicit Gather(const uint8_t *table) : table_(table) { std::fill_n(entries_, kWord, table); }

  uint8_t operator()(uint8_t x) const { return table_[x]; }
#if defined(__ARM_NEON)
  [[gnu::always_inline]] Bytes operator()(Bytes x) {
    const uint64x2_t words = vreinterpretq_u64_u8(x);
    constexpr auto kBytes = std::make_integer_sequence<int, kWord>();
    return gather<kWord>(words[1], gather<0>(words[0], x, kBytes), kBytes);
  }
#endif

 private:
  static constexpr int kWord = 8;

#if defined(__ARM_NEON)
  // The compiler would extract the byte and add it: two instructions.
  template <int kByte>
  static void insert(const uint8_t *&address, uint64_t word) {
    asm("bfxil %0, %1, %2, 8" : "+r"(address) : "r"(word), "n"(8 * kByte));
  }

  // All addresses come first, so that no load waits for its own.
  template <int kFirstLane, int... kByte>
  [[gnu::always_inline]] Bytes gather(uint64_t word, Bytes lanes, std::integer_sequence<int, kByte...>) {
    (insert<kByte>(entries_[kByte], word), ...);
    ((lanes = vld1q_lane_u8(entries_[kByte], lanes, kFirstLane + kByte)), ...);
    return lanes;
  }
#endif

  const uint8_t *table_, *entries_[kWord];
};

int lookUpBytes(const MaskedPair &pair, kepo_matrix_t lut) {
  const uint8_t *given = nullptr;
  ALG_CHECK_STATUS(openTable(lut, pair, given));
  alignas(256) uint8_t table[256];
  std::copy_n(given, sizeof table, table);
  mapUnderMask<false>(pair, Gather(table));
  return 0;
}

// Of labels that ascend, each named once: whether they are a range without gaps.
bool check_mask_value_range_arm(const uint8_t *values, int count, uint8_t &maximum, uint8_t &minimum) {
  maximum = count > 0 ? values[count - 1] : 0;
  minimum = count > 0 ? values[0] : 255;
  return maximum - minimum == count - 1;
}

// A bit for each label, so that the test costs the same for any number of them.
class LabelSet {
 public:
  explicit LabelSet(const HideOut &hideOut) {
    std::for_each_n(hideOut.labels, hideOut.labelCount, [this](uint8_t label) { bits_[label / 8] |= 1 << label % 8; });
  }

  bool operator()(uint8_t label) const { return bits_[label / 8] >> label % 8 & 1; }
#if defined(__ARM_NEON)
  Bytes operator()(Bytes labels) const {
    const Bytes eight = vqtbl2q_u8({{loadVector(bits_), loadVector(bits_ + 16)}}, labels >> 3);
    return vtstq_u8(eight, vdupq_n_u8(1) << (labels & 7));
  }
#endif

 private:
  uint8_t bits_[32] = {};
};

// Every lane of a vector's mask is all ones or all zeros.
uint8_t choose(bool condition, uint8_t yes, uint8_t no) {
  return condition ? yes : no;
}
template <class Mask>
Bytes choose(Mask mask, Bytes yes, Bytes no) {
  return no ^ ((no ^ yes) & reinterpret_cast<Bytes>(mask));
}

// isHidden answers a truth value for a label, and a mask for a vector of them.
template <class Test>
void hideWhere(const MaskedPair &pair, const HideOut &hideOut, const Test isHidden) {
  const auto replace = [isHidden](auto pixels, auto labels,
                                  auto replacement) -> decltype(choose(isHidden(labels), replacement, pixels)) {
    return choose(isHidden(labels), replacement, pixels);
  };
  if (hideOut.reference.data) return mapPlanes(pair, replace, pair.mask, hideOut.reference);
  const uint8_t fill =
      pair.src.type == KEPO_MATRIX_8S ? fillValue<int8_t>(hideOut.fill) : fillValue<uint8_t>(hideOut.fill);
  const auto cover = [replace, fill](auto pixels, auto labels) -> decltype(replace(pixels, labels, pixels)) {
    return replace(pixels, labels, decltype(pixels)(fill - decltype(pixels){}));
  };
  mapPlanes(pair, cover, pair.mask);
}

int hideBytes(const MaskedPair &pair, const HideOut &hideOut) {
  uint8_t maximum, minimum;
  if (check_mask_value_range_arm(hideOut.labels, hideOut.labelCount, maximum, minimum)) {
    // A label below the range wraps around and comes to lie above it.
    hideWhere(pair, hideOut, [minimum, span = uint8_t(maximum - minimum)](auto labels) {
      return decltype(labels)(labels - minimum) <= span;
    });
  } else {
    hideWhere(pair, hideOut, LabelSet(hideOut));
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit_ARM::LinearMapping(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                                       uint32_t maskNum, kepo_matrix_t *dst, LinearParam *ctrl) {
  const bool wraps = ctrl->wrap_mode < kZigzag || (ctrl->wrap_mode == kZigzag && fitsShorts(ctrl->scale, ctrl->bias));
  if (!wraps || !typesUpTo(KEPO_MATRIX_8U, src, num)) {
    return AlgUtilsACCUnit::LinearMapping(src, num, mask, maskNum, dst, ctrl);
  }
  return forEachMaskedPair(src, num, mask, maskNum, dst, [ctrl](const MaskedPair &pair, uint32_t) {
    LinearMappingKernelTable_arm[ctrl->wrap_mode](pair, ctrl->scale, ctrl->bias);
    return 0;
  });
}

int AlgUtilsACCUnit_ARM::LutMapping(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                                    kepo_matrix_t *dst, kepo_matrix_t lut) {
  if (!typesUpTo(KEPO_MATRIX_16S, src, num)) return -1;
  if (!typesUpTo(KEPO_MATRIX_8U, src, num)) return AlgUtilsACCUnit::LutMapping(src, num, mask, maskNum, dst, lut);
  return forEachMaskedPair(src, num, mask, maskNum, dst,
                           [lut](const MaskedPair &pair, uint32_t) { return lookUpBytes(pair, lut); });
}

int AlgUtilsACCUnit_ARM::MaskHideOut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask, kepo_matrix_t *dst,
                                     const kepo_matrix_t *ref, uint32_t refNum, const float *refValue,
                                     uint32_t refValueNum, kepo_matrix_t maskValue) {
  constexpr int kMostLabels = 16;
  if (!typesUpTo(KEPO_MATRIX_8S, src, num)) {
    return AlgUtilsACCUnit::MaskHideOut(src, num, mask, dst, ref, refNum, refValue, refValueNum, maskValue);
  }
  if (KEPO_Matrix_Size(maskValue, 0) > kMostLabels) return -1;
  return forEachHideOut(src, num, mask, dst, ref, refNum, refValue, refValueNum, maskValue, hideBytes);
}
