// A group that is no plain row of floats is gathered into one, worked on there and scattered.
#include "algutils/src/algutils/common/tensor/softmax.h"

#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"

namespace yra::softmax {

namespace {

// From floats, or from integers with 12 fraction bits.
template <class T>
void toFloats(const uint8_t *src, uint8_t *dst, SharedAxis row) {
  const auto move = [=](int64_t from, int64_t to) {
    const T value = load<T>(src + from);
    // The factor is 1/4096, so the integer 6144 becomes 1.5.
    store<float>(dst + to, std::is_integral_v<T> ? value * 0x1p-12f : value);
  };
  // The same loop with constant steps, which a compiler can turn into vector code.
  if (row.srcStep == sizeof(T) && row.dstStep == sizeof(float)) {
    for (int64_t i = 0; i < row.count; ++i) move(i * sizeof(T), i * sizeof(float));
  } else {
    for (int64_t i = 0; i < row.count; ++i) move(i * row.srcStep, i * row.dstStep);
  }
}

// Whether a group can be handed over as a float array where it lies. From axis inwards the steps
// must be dense; further out they need only keep the start of a group aligned. For sizes {2, 3, 4}
// and axis 1, that is steps of 4 and 16 bytes inside and a multiple of 4 outside.
bool groupsArePlainRows(const MatrixWindow &window, int axis) {
  if (window.type != KEPO_MATRIX_32F || reinterpret_cast<uintptr_t>(window.data) % sizeof(float) != 0) return false;
  int64_t dense = sizeof(float);
  for (int d = window.ndims - 1; d >= 0; dense *= window.sizes[d--]) {
    if (d >= axis ? window.steps[d] != dense : window.steps[d] % sizeof(float) != 0) return false;
  }
  return true;
}

// The softmax of a single value is 1 whatever the value, so it is not even read.
void giveAllToOne(const float *, float *results, int64_t) {
  *results = 1;
}

int normalisePair(AlgUtilsACCUnit &unit, const MatrixWindow &src, const MatrixWindow &dst, int axis,
                  Normalise normalise) {
  int64_t count = 1;
  for (int d = axis; d < src.ndims; ++d) count *= src.sizes[d];
  if (count == 1) normalise = giveAllToOne;
  float *const values = unit.scratch<float>(count);
  if (!values) return -1;

  // row has the sizes of a group but lies densely in the scratch memory. Both layouts are worked
  // out once and serve every group, as only the addresses differ.
  const MatrixWindow srcGroup = withoutDimensions(src, 0, axis), row = denseLike(srcGroup, KEPO_MATRIX_32F, values);
  const SharedAxes gather(srcGroup, row), scatter(row, withoutDimensions(dst, 0, axis));
  const auto read = src.type == KEPO_MATRIX_32F ? toFloats<float> : toFloats<int32_t>;
  // An integer source is never plain, so gathering is also where it is converted.
  const bool gathers = !groupsArePlainRows(src, axis), scatters = !groupsArePlainRows(dst, axis);
  const auto normaliseGroup = [&](const uint8_t *from, uint8_t *to) {
    if (gathers) gather.forEachRow(from, row.data, read);
    // If the group is both gathered and scattered, this works in place on the scratch row.
    normalise(gathers ? values : reinterpret_cast<const float *>(from),
              scatters ? values : reinterpret_cast<float *>(to), count);
    if (scatters) scatter.forEachRow(row.data, to, toFloats<float>);
  };
  // dst keeps its dimensions, but the walk takes only as many as the shortened source has, which
  // are those before axis. For axis 0 there is a single group.
  forEachSharedRow(withoutDimensions(src, axis, src.ndims), dst,
                   [&](const uint8_t *s, uint8_t *d, const SharedAxis &groups) {
                     for (int64_t i = 0; i < groups.count; ++i)
                       normaliseGroup(s + i * groups.srcStep, d + i * groups.dstStep);
                   });
  return 0;
}

}  // namespace

bool takesTypes(kepo_matrix_t src, kepo_matrix_t dst) {
  const uint32_t type = KEPO_Matrix_Type(src);
  return (type == KEPO_MATRIX_32F || type == KEPO_MATRIX_32S_Q12) && KEPO_Matrix_Type(dst) == KEPO_MATRIX_32F;
}

// axis must already count from the front, since the sizes are multiplied from that index on.
int forEachGroup(AlgUtilsACCUnit &unit, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int axis,
                 Normalise normalise) {
  return forEachPair(src, num, dst, [&](const MatrixWindow &from, const MatrixWindow &to) {
    return normalisePair(unit, from, to, axis, normalise);
  });
}

}  // namespace yra::softmax
