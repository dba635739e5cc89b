// Sums, differences, weighted sums, AND and OR of integers, with NEON's saturating instructions.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/element_vectors.h"
#include "algutils/src/algutils/acc_unit/arm/elementwise.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/arithmetic.h"

namespace {

using namespace yra;
using namespace yra::arm;
using namespace yra::filter;

#if defined(__ARM_NEON)
// The distance of two signed numbers saturates, as their difference does.
#define SATURATING(VECTOR, SUFFIX, DISTANCE) \
  VECTOR sum(VECTOR a, VECTOR b) {           \
    return vqaddq_##SUFFIX(a, b);            \
  }                                          \
  VECTOR difference(VECTOR a, VECTOR b) {    \
    return vqsubq_##SUFFIX(a, b);            \
  }                                          \
  VECTOR distance(VECTOR a, VECTOR b) {      \
    return DISTANCE;                         \
  }
// Unsigned distances fit their type, as |3 - 250| = 247. Signed ones may not: for -100 and 100 the
// difference stops at -128, and its saturating absolute value is 127, where a plain one would stay
// at -128.
SATURATING(uint8x16_t, u8, vabdq_u8(a, b))
SATURATING(uint16x8_t, u16, vabdq_u16(a, b))
SATURATING(int8x16_t, s8, vqabsq_s8(difference(a, b)))
SATURATING(int16x8_t, s16, vqabsq_s16(difference(a, b)))
SATURATING(int32x4_t, s32, vqabsq_s32(difference(a, b)))
#undef SATURATING
#endif

template <uint32_t kMode, class T>
struct Formula {
  // One object carries the form for single elements and the form for vectors, and both must agree
  // on the result, since mapRow gets them as one formula.
  T operator()(T a, T b) const { return combine<kMode, T>(a, b, 0, 0, 0); }
#if defined(__ARM_NEON)
  Vector<T> operator()(Vector<T> a, Vector<T> b) const {
    // The mode is a template argument, so the choice is made at compile time. OR is the default
    // branch: a new mode in rowOfMode needs its own case here, or it would be computed as OR.
    switch (kMode) {
      case ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD:
        return sum(a, b);
      case ZQYRA_ALG_UTILS_ARITHMETIC_MODE_SUBTRACT:
        return difference(a, b);
      case ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABSDIFF:
        return distance(a, b);
      case ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITAND:
        return a & b;
      default:
        return a | b;
    }
  }
#endif
};

// The two unnamed weights are there only to share a signature with weightedRow.
template <uint32_t kMode, class T>
void integerRow(const void *a, const void *b, void *result, int count, float, float) {
  mapRow(static_cast<T *>(result), count, Formula<kMode, T>(), static_cast<const T *>(a), static_cast<const T *>(b));
}

template <class T>
void weightedRow(const void *first, const void *second, void *result, int count, float alpha, float beta) {
  const auto *a = static_cast<const uint8_t *>(first), *b = static_cast<const uint8_t *>(second);
  auto *out = static_cast<uint8_t *>(result);
#if defined(__ARM_NEON)
  // Takes 16 elements a round, whatever their size: of 37 elements two rounds do 32, and 5 are
  // left for combineRow.
  for (constexpr int kBytes = 16 * sizeof(T); count >= 16; count -= 16, a += kBytes, b += kBytes, out += kBytes) {
    const Floats16 left = loadAsFloats<T>(a), right = loadAsFloats<T>(b);
    // The second product is rounded first, then the first is added to it with a single rounding.
    // Swapping the two would change last bits.
    const auto weigh = [&](int i) { return vfmaq_n_f32(right.val[i] * beta, left.val[i], alpha); };
    storeSaturated<T>(out, {{weigh(0), weigh(1), weigh(2), weigh(3)}});
  }
#endif
  // Finishes the rest of the row, or does the whole row where NEON is absent.
  combineRow<ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED, T>(a, b, out, count, alpha, beta);
}

// Null for a mode that is left to the portable unit.
template <class T>
ArithmeticRow rowOfMode(uint32_t mode) {
#define MODE(NAME) \
  if (mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_##NAME) return integerRow<ZQYRA_ALG_UTILS_ARITHMETIC_MODE_##NAME, T>
  MODE(ADD);
  MODE(SUBTRACT);
  MODE(ABSDIFF);
  MODE(BITAND);
  MODE(BITOR);
#undef MODE
  // ABS and unknown modes end here as null, which Arithmetic turns into -1.
  return mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED ? weightedRow<T> : nullptr;
}

constexpr auto arithmetic_u8_arm = rowOfMode<uint8_t>;

// The same for a type.
ArithmeticRow rowOf(uint32_t type, uint32_t mode) {
  // These operations treat channels independently, so two interleaved byte channels can use the
  // rows for single bytes.
  if (type == KEPO_MATRIX_8UC2) return arithmetic_u8_arm(mode);
  // Stays null if visitElement does not call back for the type, so an unsupported type is refused
  // like an unsupported mode.
  ArithmeticRow row = nullptr;
  visitElement<KEPO_MATRIX_32S>(type, [&](auto zero) { row = rowOfMode<decltype(zero)>(mode); });
  return row;
}

}  // namespace

int AlgUtilsACCUnit_ARM::Arithmetic(const kepo_matrix_t *src1, const kepo_matrix_t *src2, uint32_t num,
                                    kepo_matrix_t *dst, zqyra_alg_utils_arithmetic_param_tag *ctrl) {
  // The loop below would refuse this mode too, but a batch of 0 never enters it.
  if (ctrl->mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABS) return -1;
  // The next unit gets the whole batch, and would do a triple that works in place a second time.
  for (uint32_t i = 0; i < num; ++i) {
    const uint32_t type = KEPO_Matrix_Type(src1[i]);
    // Checks the whole batch before any output is written; source and result must have the same
    // type.
    if (!rowOf(type, ctrl->mode) || type != uint32_t(KEPO_Matrix_Type(dst[i]))) return -1;
    if (!canCombine(src1, src2, dst, i, *ctrl)) return -1;
  }
  // The row function is looked up again for each triple, because types may differ within a batch.
  // Any failure is reported as -1.
  return forEachInBatch({src1, src2}, num, dst, [&](uint32_t i) {
    return combineRows(src1, src2, dst, i, *ctrl, rowOf(KEPO_Matrix_Type(src1[i]), ctrl->mode)) == 0 ? 0 : -1;
  });
}
