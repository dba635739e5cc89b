// Conversion between the element types 8U to 32F, scaled by the difference of their fraction bits. Fractions are
// dropped here, where the portable unit rounds them.
#include <cmath>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/arm/element_vectors.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

using yra::MatrixWindow;
using yra::SharedAxis;

// The highest type that the visits in convertPair are built for. checkPair turns away a higher
// one, since its convert would stay null.
constexpr uint32_t kLastType = KEPO_MATRIX_32F;

// Without a scale, integers do not pass through a float.
template <class S, class D>
void convertDense(const uint8_t *src, uint8_t *dst, int64_t count, float scale) {
  // The scale is a power of two made by ldexp, so comparing it with 1 is exact: it is 1 just when
  // both types have the same number of fraction bits.
  if (scale != 1) {
    yra::arm::convertThroughFloats<S, D>(src, dst, count, [=](auto value) { return value * scale; });
  } else if constexpr (std::is_integral_v<S> && std::is_integral_v<D>) {
    // A value outside the range of D is clamped: 300 from 16 bits into 8U is stored as 255.
    // Staying in integers also keeps large 32-bit values exact, which a float with its 24
    // significant bits could not.
    for (int64_t i = 0; i < count; ++i)
      yra::store(dst + i * sizeof(D), yra::saturate<D>(yra::load<S>(src + i * sizeof(S))));
  } else {
    yra::arm::convertThroughFloats<S, D>(src, dst, count, [](auto value) { return value; });
  }
}

void convertPair(const MatrixWindow &src, const MatrixWindow &dst) {
  // Equal types have equal fraction bits too, so the scale would be 1 and the bytes can be copied
  // as they are.
  if (src.type == dst.type) return yra::copy_strided_dims(src, dst);
  // From 4 fraction bits to none the scale is 2^(0 - 4) = 1/16, so a stored 40 stands for 2.5 and
  // becomes 2 in an integer type. From none to 3 it is 8.
  const float scale = std::ldexp(1.0f, KEPO_MATRIX_TYPE_QVAL(dst.type) - KEPO_MATRIX_TYPE_QVAL(src.type));
  void (*convert)(const uint8_t *, uint8_t *, int64_t, float) = nullptr;
  // The nested visits use their arguments just for the types, and pick one instance of
  // convertDense for the whole matrix, before the loop over the rows.
  yra::visitElement<kLastType>(KEPO_MATRIX_TYPE_BASE(src.type), [&](auto from) {
    yra::visitElement<kLastType>(KEPO_MATRIX_TYPE_BASE(dst.type),
                                 [&](auto to) { convert = convertDense<decltype(from), decltype(to)>; });
  });
  const yra::SharedAxes shared(src, dst);
  shared.forEachRow(src.data, dst.data, [&](const uint8_t *s, uint8_t *d, const SharedAxis &row) {
    // Steps equal to the element sizes on both sides mean that the row has no gaps, and one call
    // converts it. With a gap on either side, the elements go one by one.
    if (row.srcStep == shared.srcSize && row.dstStep == shared.dstSize) return convert(s, d, row.count, scale);
    for (int64_t i = 0; i < row.count; ++i)
      convert(s + i * row.srcStep, d + i * row.dstStep, 1, scale);  // the rows are short
  });
}

bool isQuantised(kepo_matrix_t matrix) {
  // If the call leaves these untouched, the scale of 0 makes the matrix count as quantised, so
  // that it is turned away.
  float scale = 0, bias = 0;
  KEPO_Matrix_GetScaleAndBias(matrix, &scale, &bias);
  return !(scale == 1 && bias == 0);
}

// Whether the innermost dimension holds so many channels of each element back to back.
bool isPacked(kepo_matrix_t matrix, int channels) {
  // Three channels of a 16-bit type need a step of 3 * 2 = 6 bytes.
  const int size = KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(matrix)));
  return KEPO_Matrix_Stepi(matrix, KEPO_Matrix_Ndims(matrix) - 1) == channels * size;
}

int checkPair(kepo_matrix_t src, kepo_matrix_t dst) {
  if (!KEPO_Matrix_Is_Valid(src) || !KEPO_Matrix_Is_Valid(dst)) return KEPO_BAD_PARAMETER;
  // The order of the checks decides the status: a quantised source gives -1 even where its type
  // alone would give -3.
  if (isQuantised(src)) return -1;
  const uint32_t srcType = KEPO_Matrix_Type(src), dstType = KEPO_Matrix_Type(dst);
  if (isQuantised(dst) || KEPO_MATRIX_TYPE_BASE(srcType) > kLastType || KEPO_MATRIX_TYPE_BASE(dstType) > kLastType)
    return -3;
  const int channels = KEPO_MATRIX_TYPE_CHANNEL(srcType);
  if (KEPO_MATRIX_TYPE_CHANNEL(dstType) != channels || !isPacked(src, channels) || !isPacked(dst, channels)) return -1;
  return yra::activeRange(src, 0).start == 0 && yra::activeRange(dst, 0).start == 0 ? 0 : -1;
}

}  // namespace

int AlgUtilsACCUnit_ARM::DataTypeConvert(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  // A matrix that is its own destination needs no work, and skips the checks and both passes. A
  // quantised one is not exempt, and fails in checkPair.
  const auto isItsOwn = [=](uint32_t i) { return src[i] == dst[i] && !isQuantised(dst[i]); };
  for (uint32_t i = 0; i < num; ++i) {
    if (const int status = isItsOwn(i) ? 0 : checkPair(src[i], dst[i])) return status;
  }
  const auto open = [=](uint32_t i, bool converts) {
    if (isItsOwn(i)) return 0;
    const MatrixWindow from = yra::openMatrix(src[i], yra::Access::read, yra::Extent::active);
    const MatrixWindow to = yra::openMatrix(dst[i], yra::Access::write, yra::Extent::active);
    if (!from.data || !to.data) return -1;
    if (converts) convertPair(from, to);
    return 0;
  };
  // All accesses come first, so that the next unit can serve when one is refused.
  const int status = yra::forEachInBatch(num, [&](uint32_t i) { return open(i, false); });
  return status != 0 ? status : yra::forEachInBatch({src}, num, dst, [&](uint32_t i) { return open(i, true); });
}
