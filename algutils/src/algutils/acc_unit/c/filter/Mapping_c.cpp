// Linear mapping, mapping by a table, and the hiding of labelled regions, for integers of 8 and 16 bits.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/mapping.h"
#include "algutils/src/algutils/common/param_check.h"

namespace {

using namespace yra;
using namespace yra::filter;
using LinearParam = zqyra_alg_utils_linear_mapping_param_tag;

// Maps integer elements of plane pairs, under a mask where one is given. Each public method leaves
// the walk over the batch to a shared helper, and visitElement turns the run-time type into T for
// mapLinearly, lookUp or hide; a type it does not visit gives -3. mapLinearly brings results into
// range through wrapInto, lookUp uses the element as an index, and hide marks the listed labels
// and lets chooseByMask pick between two rows. ParamCheck_LinearMapping accepts only 8U, which is
// narrower than what the kernels handle.
constexpr uint32_t kLastType = KEPO_MATRIX_16S;

// Brings a value into the range of T: as its nearest bound, modulo the range, or reflected at both bounds.
template <class T, uint32_t kWrapMode>
T wrapInto(float value) {
  constexpr float kLow = std::numeric_limits<T>::min(), kSpan = std::numeric_limits<T>::max() - kLow;
  constexpr bool kReflects = kWrapMode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_ZIGZAG;
  if (kWrapMode == ZQYRA_ALG_UTILS_DATA_WRAP_MODE_SATURATE) return saturate<T>(value);
  // For 8 bits the modulo repeats after 256 values but the reflection after 510, because neither
  // bound occurs twice in a row: 255 is followed by 254.
  constexpr float kPeriod = kReflects ? 2 * kSpan : kSpan + 1;
  // floor rather than truncation keeps the phase from going negative. For uint8_t, -3 has phase
  // 253 in the modulo and gives 253; reflected, it has phase 507 and gives 255 - 252 = 3.
  const float phase = value - kLow - std::floor((value - kLow) / kPeriod) * kPeriod;
  return saturate<T>(kLow + (kReflects ? kSpan - std::abs(kSpan - phase) : phase));
}

template <class T, uint32_t kWrapMode>
void mapLinearly(const MaskedPair &pair, const LinearParam &param) {
  mapElements<T>(pair, [&param](const T *from, T *to, int count) {
    const float scale = param.scale, bias = param.bias;
#pragma GCC ivdep
    for (int x = 0; x < count; ++x) to[x] = wrapInto<T, kWrapMode>(std::fma(scale, static_cast<float>(from[x]), bias));
  });
}

template <class T>
int lookUp(const MaskedPair &pair, kepo_matrix_t lut) {
  const uint8_t *table = nullptr;
  ALG_CHECK_STATUS(openTable(lut, pair, table));
  mapElements<T>(pair, [table](const T *from, T *to, int count) {
    // Points at the entry for the value 0, as the table begins with the entry for the lowest value
    // of T. For int8_t that is 128 bytes in, for int16_t 65536 bytes, and for unsigned types the
    // start itself.
    const uint8_t *const zero = table - std::numeric_limits<T>::min() * int{sizeof(T)};
#pragma GCC unroll 8
    // The size is made an int so that a negative element gives a negative offset; multiplied by a
    // plain sizeof it would turn into a huge unsigned number.
    for (int x = 0; x < count; ++x) to[x] = load<T>(zero + from[x] * int{sizeof(T)});
  });
  return 0;
}

template <class T>
void hide(const MaskedPair &pair, const HideOut &hideOut) {
  // Stands in for a row of the reference. All its entries are equal, so it serves a strip at any
  // column without being shifted by first.
  T fill[kMappingStrip];
  std::fill_n(fill, kMappingStrip, fillValue<T>(hideOut.fill));
  forEachStrip(pair.src, [&](int y, int64_t first, int count) {
    const uint8_t *const labels = GreyView(pair.mask).row(y) + first;
    uint8_t hidden[kMappingStrip];
    std::fill_n(hidden, count, 0);
    for (int k = 0; k < hideOut.labelCount; ++k) {
      const uint8_t label = hideOut.labels[k];
      // Marks add up over the labels, so a label listed twice changes nothing, and an empty list
      // leaves the whole strip unmarked.
      for (int x = 0; x < count; ++x) hidden[x] |= labels[x] == label;
    }
    const auto at = [&](const MatrixWindow &plane) { return MatrixView<T>(plane).row(y) + first; };
    chooseByMask<T>(hidden, hideOut.reference.data ? at(hideOut.reference) : fill, at(pair.src), at(pair.dst), count);
  });
}

int ParamCheck_LinearMapping(std::string *text, int describe, ...) {
  CheckList list(text, describe);
  va_list arguments;
  va_start(arguments, describe);
  const auto src = list.next<const kepo_matrix_t *>(arguments);
  const auto num = list.next<uint32_t>(arguments);
  const auto mask = list.next<const kepo_matrix_t *>(arguments);
  const auto maskNum = list.next<uint32_t>(arguments);
  const auto dst = list.next<const kepo_matrix_t *>(arguments);
  const auto ctrl = list.next<const LinearParam *>(arguments);
  va_end(arguments);

  PARAM_REQUIRE(list, ctrl->scale == 1.0f || ctrl->scale == -1.0f);
  PARAM_REQUIRE(list, num > 0 && num <= 1024);
  PARAM_REQUIRE(list, maskNum == 0 || maskNum == 1 || maskNum == num);
  // With a scale of 1 or -1 and 8-bit elements this keeps results whole and within -510 to 510.
  // The test uses trunc where the text has a cast, because casting a float too large for int is
  // undefined.
  list.require("(int)ctrl->bias == ctrl->bias && ctrl->bias >= -255 && ctrl->bias <= 255",
               [&] { return std::trunc(ctrl->bias) == ctrl->bias && std::abs(ctrl->bias) <= 255; });
  PARAM_REQUIRE(list, ctrl->wrap_mode < ZQYRA_ALG_UTILS_DATA_WRAP_MODE_NUMBER);
  PARAM_IF(list, maskNum, [&] { PARAM_REQUIRE(list, mask != NULL); });
  list.forEach(num, [&](uint32_t i) {
    PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(src[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(dst[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Type(src[i]) == KEPO_MATRIX_8U);
    PARAM_REQUIRE(list, KEPO_Matrix_Type(dst[i]) == KEPO_MATRIX_8U);
    PARAM_REQUIRE(list, KEPO_Matrix_Ndims(src[i]) == 2);
    PARAM_REQUIRE(list, KEPO_Matrix_Ndims(dst[i]) == 2);
    PARAM_REQUIRE(list, KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(dst[i]));
    PARAM_REQUIRE(list, KEPO_Matrix_Cols(src[i]) == KEPO_Matrix_Cols(dst[i]));
  });
  // A single mask serves the whole batch, so it is compared with the size of each source.
  PARAM_IF(list, maskNum == 1, [&] {
    PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(mask[0]));
    PARAM_REQUIRE(list, KEPO_Matrix_Type(mask[0]) == KEPO_MATRIX_8U);
    PARAM_REQUIRE(list, KEPO_Matrix_Ndims(mask[0]) == 2);
    list.forEach(num, [&](uint32_t i) {
      PARAM_REQUIRE(list, KEPO_Matrix_Cols(mask[0]) == KEPO_Matrix_Cols(src[i]));
      PARAM_REQUIRE(list, KEPO_Matrix_Rows(mask[0]) == KEPO_Matrix_Rows(src[i]));
    });
  });
  // A count of 1 is left out because the block above has already checked mask[0], also when num is
  // 1.
  PARAM_IF(list, maskNum != 1 && maskNum == num, [&] {
    list.forEach(num, [&](uint32_t i) {
      PARAM_REQUIRE(list, KEPO_Matrix_Is_Valid(mask[i]));
      PARAM_REQUIRE(list, KEPO_Matrix_Type(mask[i]) == KEPO_MATRIX_8U);
      PARAM_REQUIRE(list, KEPO_Matrix_Ndims(mask[i]) == 2);
      PARAM_REQUIRE(list, KEPO_Matrix_Cols(mask[i]) == KEPO_Matrix_Cols(src[i]));
      PARAM_REQUIRE(list, KEPO_Matrix_Rows(mask[i]) == KEPO_Matrix_Rows(src[i]));
    });
  });
  // Of the counts allowed above, only 0 gets here, so a call without masks has to pass a null
  // pointer.
  PARAM_IF(list, maskNum != 1 && maskNum != num, [&] { PARAM_REQUIRE(list, mask == NULL); });
  return list.status();
}

const CheckerRegistration registration("LinearMapping", ParamCheck_LinearMapping);

}  // namespace

int AlgUtilsACCUnit::LinearMapping(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                                   kepo_matrix_t *dst, LinearParam *ctrl) {
  // The mode is an index into kByWrapMode below, so it must be in range before a pair is mapped.
  ALG_CHECK(ctrl->wrap_mode < ZQYRA_ALG_UTILS_DATA_WRAP_MODE_NUMBER);
  return forEachMaskedPair(src, num, mask, maskNum, dst, [ctrl](const MaskedPair &pair, uint32_t) {
    const auto map = [&](auto zero) {
      using T = decltype(zero);
      // Entry n must be the instance for mode n, since wrapInto compares its template argument
      // with the wrap mode constants.
      constexpr decltype(&mapLinearly<T, 0>) kByWrapMode[] = {mapLinearly<T, 0>, mapLinearly<T, 1>, mapLinearly<T, 2>};
      kByWrapMode[ctrl->wrap_mode](pair, *ctrl);
    };
    return visitElement<kLastType>(pair.src.type, map) ? 0 : -3;
  });
}

int AlgUtilsACCUnit::LutMapping(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                                kepo_matrix_t *dst, kepo_matrix_t lut) {
  return forEachMaskedPair(src, num, mask, maskNum, dst, [lut](const MaskedPair &pair, uint32_t) {
    // Stays -3 if no type matches. lookUp can fail by itself when the table does not open, so its
    // status is passed on instead of the plain yes or no of visitElement.
    int status = -3;
    visitElement<kLastType>(pair.src.type, [&](auto zero) { status = lookUp<decltype(zero)>(pair, lut); });
    return status;
  });
}

int AlgUtilsACCUnit::MaskHideOut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask, kepo_matrix_t *dst,
                                 const kepo_matrix_t *ref, uint32_t refNum, const float *refValue, uint32_t refValueNum,
                                 kepo_matrix_t maskValue) {
  const auto work = [](const MaskedPair &pair, const HideOut &hideOut) {
    // hide returns nothing, so whether a type was visited is all there is to report.
    return visitElement<kLastType>(pair.src.type, [&](auto zero) { hide<decltype(zero)>(pair, hideOut); }) ? 0 : -3;
  };
  return forEachHideOut(src, num, mask, dst, ref, refNum, refValue, refValueNum, maskValue, work);
}
