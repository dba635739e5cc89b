// Saturating arithmetic and bit operations, element by element.
#include <cfloat>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/filter/arithmetic.h"

namespace {

using namespace yra;
using namespace yra::filter;

// Each matrix of a batch gets a function that works on one row, chosen from its element types and
// the mode, and combineRows then applies it. ABS goes through arithmetic_abs_convert, where source
// and destination types may differ; the other modes need equal types and go through rowOf. A null
// row function marks an unsupported combination and becomes the status, -1 for ABS and -2
// otherwise.
constexpr uint32_t kLastType = KEPO_MATRIX_32F;

template <class From, class To>
void absoluteRow(const void *source, const void *, void *result, int count, float, float) {
  const From *const from = static_cast<const From *>(source);
  To *const to = static_cast<To *>(result);
  for (int x = 0; x < count; ++x) {
    if constexpr (std::is_floating_point_v<From>) {
      // An infinite element counts as FLT_MAX, so a float result stays finite.
      to[x] = saturate<To>(std::min(std::abs(from[x]), FLT_MAX));
    } else {
      const auto bits = static_cast<uint32_t>(from[x]);
      // Negating as unsigned gives even the smallest int32_t its true magnitude, 2147483648,
      // before it saturates. An int8_t of -128 becomes 128 and, going to int8_t, 127.
      to[x] = saturate<To>(int32_t{from[x]} < 0 ? 0 - bits : bits);
    }
  }
}

// Null for a type that has none.
ArithmeticRow arithmetic_abs_convert(uint32_t srcType, uint32_t dstType) {
  ArithmeticRow row = nullptr;
  visitElement<kLastType>(srcType, [&](auto from) {
    visitElement<kLastType>(dstType, [&](auto to) { row = absoluteRow<decltype(from), decltype(to)>; });
  });
  return row;
}

// Null for a mode that the type has not.
template <class T>
ArithmeticRow rowOf(uint32_t mode) {
#define MODE(NAME) \
  if (mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_##NAME) return combineRow<ZQYRA_ALG_UTILS_ARITHMETIC_MODE_##NAME, T>
  MODE(ADD);
  MODE(ADDWEIGHTED);
  MODE(SUBTRACT);
  MODE(ABSDIFF);
  MODE(MULACC);
  // Floating-point types get no bit operations, so those modes reach the null below.
  if constexpr (std::is_integral_v<T>) {
    MODE(BITAND);
    MODE(BITOR);
    MODE(BITXOR);
    MODE(BITNOT);
  }
#undef MODE
  return nullptr;
}

void logMissingMode(uint32_t type, uint32_t mode) {
  constexpr const char *kWorkers[] = {"arithmetic_operation_u8",  "arithmetic_operation_s8",
                                      "arithmetic_operation_u16", "arithmetic_operation_s16",
                                      "arithmetic_operation_s32", "arithmetic_operation_f32"};
  constexpr const char *kBitModes[] = {"BITAND", "BITOR", "BITXOR", "BITNOT"};
  const Where worker{kWorkers[type], __LINE__};
  // A mode below BITAND wraps round to a huge number, so one comparison rejects both sides. As
  // rowOf has all four for integers, only 32F gets into the first branch.
  const uint32_t bitMode = mode - ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITAND;
  if (bitMode < std::size(kBitModes)) {
    ALG_LOG_ERR_AT(worker,
                   "data_type = KEPO_MATRIX_32F && mode = ZQYRA_ALG_UTILS_ARITHMETIC_MODE_%s is not supported.\n",
                   kBitModes[bitMode]);
  } else {
    ALG_LOG_ERR_AT(worker, "mode = %d is not supported.\n", mode);
  }
}

}  // namespace

int AlgUtilsACCUnit::Arithmetic(const kepo_matrix_t *src1, const kepo_matrix_t *src2, uint32_t num, kepo_matrix_t *dst,
                                zqyra_alg_utils_arithmetic_param_tag *ctrl) {
  const bool accumulates = ctrl->mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULACC;
  // For MULACC the destination is listed among the inputs too.
  return forEachInBatch({src1, src2, accumulates ? dst : nullptr}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    const uint32_t srcType = KEPO_Matrix_Type(src1[i]), dstType = KEPO_Matrix_Type(dst[i]);
    ArithmeticRow row = nullptr;
    if (ctrl->mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABS) {
      row = arithmetic_abs_convert(srcType, dstType);
      return row ? combineRows(src1, src2, dst, i, *ctrl, row) : -1;
    }
    // Two-channel bytes use the row function of plain bytes, but the check below still compares
    // the unchanged types.
    const uint32_t type = srcType == KEPO_MATRIX_8UC2 ? KEPO_MATRIX_8U : srcType;
    const auto choose = [&](auto zero) { row = rowOf<decltype(zero)>(ctrl->mode); };
    if (dstType != srcType || !visitElement<kLastType>(type, choose)) {
      ALG_LOG_ERR_AT(where, "data_type = %d is not supported.\n", srcType);
    } else if (!row) {
      logMissingMode(type, ctrl->mode);
    }
    return row ? combineRows(src1, src2, dst, i, *ctrl, row) : -2;
  });
}
