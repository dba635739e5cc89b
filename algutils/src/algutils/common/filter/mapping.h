// The walks of the operations that replace elements under a mask. A unit brings the loops along a row.
#pragma once

#include <bitset>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

// Planes of one size, the first two of one type. The destination may be any of the others.
struct MaskedPair {
  MatrixWindow src, dst;
  MatrixWindow mask;  // 8U, or without an address
};

// work(pair, i), with no mask, one for all pairs, or one for each.
template <class Work>
int forEachMaskedPair(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask, uint32_t maskNum,
                      const kepo_matrix_t *dst, const Work &work) {
  const auto masked = [&](const MatrixWindow &from, const MatrixWindow &to, uint32_t i) -> int {
    if (from.type != to.type) return -3;
    MaskedPair pair{from, to, {}};
    if (maskNum != 0) {
      pair.mask = openMatrix(entryFor(mask, maskNum, i), Access::read, Extent::whole);
      ALG_CHECK_STATUS(checkSideInput(pair.mask, KEPO_MATRIX_8U, to));
    }
    return work(pair, i);
  };
  return forEachPlanePair(src, num, dst, InPlace::works, masked);
}

constexpr int kMappingStrip = 2048;

// strip(y, first column, count) for pieces of the rows that fit on the stack.
template <class Strip>
void forEachStrip(const MatrixWindow &plane, const Strip &strip) {
  for (int y = 0; y < plane.sizes[0]; ++y) {
    for (int64_t x = 0; x < plane.sizes[1]; x += kMappingStrip) {
      strip(y, x, static_cast<int>(std::min<int64_t>(plane.sizes[1] - x, kMappingStrip)));
    }
  }
}

// The result may be any of the inputs.
template <class T>
void chooseByMask(const uint8_t *mask, const T *set, const T *clear, T *result, int count) {
#pragma GCC ivdep
  for (int x = 0; x < count; ++x) {
    const T yes = set[x], no = clear[x];
    result[x] = mask[x] != 0 ? yes : no;
  }
}

// map(from, to, count) maps elements, also in place. Where the mask is 0, the source is copied instead.
template <class T, class Map>
void mapElements(const MaskedPair &pair, const Map &map) {
  forEachStrip(pair.src, [&](int y, int64_t x, int count) {
    const T *const from = MatrixView<const T>(pair.src).row(y) + x;
    T *const to = MatrixView<T>(pair.dst).row(y) + x;
    T mapped[kMappingStrip];
    map(from, pair.mask.data ? mapped : to, count);
    if (pair.mask.data) chooseByMask(GreyView(pair.mask).row(y) + x, mapped, from, to, count);
  });
}

// The entries of a table with one for each value of the pair's type, from its smallest on. 0, -1 without access, or -2.
inline int openTable(kepo_matrix_t lut, const MaskedPair &pair, const uint8_t *&entries) {
  ALG_CHECK(KEPO_Matrix_Type(lut) == pair.src.type && isDense(lut) && elementCount(lut) >= 1 << 8 * pair.src.steps[1]);
  entries = readView<uint8_t>(lut).data();
  return entries ? 0 : -1;
}

// What is hidden of a pair, and by what.
struct HideOut {
  uint8_t labels[256];  // each once, ascending
  int labelCount = 0;
  MatrixWindow reference;  // a plane like the source; without an address the fill value stands in
  float fill = 0;
};

// work(pair, hideOut) for the arguments of MaskHideOut.
template <class Work>
int forEachHideOut(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask, const kepo_matrix_t *dst,
                   const kepo_matrix_t *ref, uint32_t refNum, const float *refValue, uint32_t refValueNum,
                   kepo_matrix_t maskValue, const Work &work) {
  const auto values = readView<uint8_t>(maskValue);
  if (!values) return -1;
  std::bitset<256> chosen;
  for (int k = 0; k < values.size(0); ++k) chosen.set(*values.at(k));
  HideOut hideOut;
  for (size_t label = 0; label < chosen.size(); ++label) {
    if (chosen[label]) hideOut.labels[hideOut.labelCount++] = static_cast<uint8_t>(label);
  }
  return forEachMaskedPair(src, num, &mask, 1, dst, [&](const MaskedPair &pair, uint32_t i) -> int {
    if (refNum != 0) {
      hideOut.reference = openMatrix(entryFor(ref, refNum, i), Access::read, Extent::whole);
      ALG_CHECK_STATUS(checkSideInput(hideOut.reference, pair.src.type, pair.dst));
    } else if (refValueNum != 0) {
      hideOut.fill = entryFor(refValue, refValueNum, i);
    }
    return work(pair, hideOut);
  });
}

}  // namespace yra::filter
