/*
 * Applies a row function to one triple of matrices out of a batch. Opening and checking are
 * shared: canCombine stops after them, while combineRows goes on to walk the rows, so both accept
 * the same input.
 */
#include "algutils/src/algutils/common/filter/arithmetic.h"

#include "algutils/include/alg_log.h"

namespace yra::filter {
namespace {

struct Triple {
  MatrixWindow a, b, result;
};

int open(const kepo_matrix_t *src1, const kepo_matrix_t *src2, const kepo_matrix_t *dst, uint32_t i,
         const zqyra_alg_utils_arithmetic_param_tag &ctrl, Triple &triple) {
  auto &[a, b, result] = triple;
  const bool unary =
      ctrl.mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_BITNOT || ctrl.mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ABS;
  a = openMatrix(src1[i], Access::read, Extent::whole);
  ALG_CHECK_TEXT(a.data, "src_1 != NULL");
  // A mode with one operand ignores src2 even when it is given.
  b = unary || !src2 ? MatrixWindow{} : openMatrix(src2[i], Access::read, Extent::whole);
  ALG_CHECK_TEXT(unary || b.data, "src_2 != NULL");
  // Only this mode has a use for the old result, so the others ask for write access alone.
  const bool accumulates = ctrl.mode == ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULACC;
  result = openMatrix(dst[i], accumulates ? Access::readWrite : Access::write, Extent::whole);
  ALG_CHECK_STATUS(preparePair(a, result, InPlace::works));
  // Comes after preparePair, so that b is the same view of a as that call left; the row function
  // then gets a valid second pointer.
  if (unary) b = a;
  return checkSideInput(b, a.type, result);
}

}  // namespace

bool canCombine(const kepo_matrix_t *src1, const kepo_matrix_t *src2, const kepo_matrix_t *dst, uint32_t i,
                const zqyra_alg_utils_arithmetic_param_tag &ctrl) {
  Triple triple;
  return open(src1, src2, dst, i, ctrl, triple) == 0;
}

int combineRows(const kepo_matrix_t *src1, const kepo_matrix_t *src2, const kepo_matrix_t *dst, uint32_t i,
                const zqyra_alg_utils_arithmetic_param_tag &ctrl, ArithmeticRow row) {
  Triple triple;
  ALG_CHECK_STATUS(open(src1, src2, dst, i, ctrl, triple));
  const auto &[a, b, result] = triple;
  for (int y = 0; y < a.sizes[0]; ++y) {
    // The count is in samples, not pixels: 640 columns of 3 channels make 1920.
    row(a.data + y * a.steps[0], b.data + y * b.steps[0], result.data + y * result.steps[0], a.sizes[1] * a.channels,
        ctrl.alpha, ctrl.beta);
  }
  return 0;
}

}  // namespace yra::filter
