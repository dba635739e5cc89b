// Arithmetic element by element: its formulas and the walk over the matrices. A unit chooses a function for the rows.
#pragma once

#include "algutils/include/records/filter.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// So many samples. The result may be one of the operands; b is a in the modes with one operand.
using ArithmeticRow = void (*)(const void *a, const void *b, void *result, int count, float alpha, float beta);

// Triple i of a batch, whose types suit the row function. 0; -2 for an operand without access or shapes that do not
// fit; -1 for a result without access.
int combineRows(const kepo_matrix_t *src1, const kepo_matrix_t *src2, const kepo_matrix_t *dst, uint32_t i,
                const zqyra_alg_utils_arithmetic_param_tag &ctrl, ArithmeticRow row);
// Whether that would succeed. It announces the accesses and writes nothing.
bool canCombine(const kepo_matrix_t *src1, const kepo_matrix_t *src2, const kepo_matrix_t *dst, uint32_t i,
                const zqyra_alg_utils_arithmetic_param_tag &ctrl);

// One element of the result, which was `old` before. For all modes that keep the type.
template <uint32_t kMode, class T>
T combine(T a, T b, T old, float alpha, float beta) {
  using Wide = std::conditional_t<sizeof(T) == 1, int16_t, std::conditional_t<sizeof(T) == 2, int32_t, int64_t>>;
  constexpr bool kFloat = std::is_floating_point_v<T>;
  using Exact = std::conditional_t<kFloat, float, Wide>;
  const auto single = [](T value) { return static_cast<float>(value); };
  // Unsigned numbers saturate within their own width, which keeps more of them in a vector.
  if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD && std::is_unsigned_v<T>) {
    return a + std::min<T>(b, ~a);
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_SUBTRACT && std::is_unsigned_v<T>) {
    return a - std::min(a, b);
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABSDIFF && !kFloat) {
    return saturate<T>(static_cast<std::make_unsigned_t<T>>(Exact{std::max(a, b)} - std::min(a, b)));
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD) {
    return saturate<T, Exact>(static_cast<Exact>(a) + b);
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_SUBTRACT) {
    return saturate<T, Exact>(static_cast<Exact>(a) - b);
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABSDIFF) {
    return std::abs(a - b);
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADDWEIGHTED) {
    return saturate<T>(std::fma(alpha, single(a), beta * single(b)));
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULACC) {
    return saturate<T>(std::fma(single(a) * alpha, single(b), single(old) * beta));
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITAND) {
    return a & b;
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITOR) {
    return a | b;
  } else if constexpr (kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITXOR) {
    return a ^ b;
  } else {
    static_assert(kMode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITNOT);
    return ~a;
  }
}

// The ArithmeticRow of a mode and a type.
template <uint32_t kMode, class T>
void combineRow(const void *first, const void *second, void *result, int count, float alpha, float beta) {
  const T *const a = static_cast<const T *>(first), *const b = static_cast<const T *>(second);
  T *const out = static_cast<T *>(result);
#pragma GCC ivdep
  for (int x = 0; x < count; ++x) out[x] = combine<kMode>(a[x], b[x], out[x], alpha, beta);
}

}  // namespace yra::filter
