// The thin-plate spline: the smoothest map of the plane that takes control points to their targets. It is an affine map
// plus a weighted sum of U(r) = r² ln r² over the distances r to the control points.
#include <algorithm>
#include <array>
#include <cfloat>
#include <cmath>
#include <memory>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_owner.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"

namespace {

// The working matrices, in their order in the buffer.
enum Working { C, L, K, P, Pt, WtK, W, Wn, E, kWorkingCount };

// Both are 64-bit because their product is taken directly: at 2^20 points, K alone has 2^40
// elements.
struct Shape {
  int64_t rows, cols;
};

// For n control points.
std::array<Shape, kWorkingCount> shapesOf(int64_t n) {
  // The entries follow the order of Working, since layOut pairs them with the matrices by
  // position, and bufferBytes adds up the same list. For n = 4 they come to 8 + 49 + 16 + 12 + 12
  // + 8 + 14 + 8 + 4 = 131 floats, or 524 bytes.
  return {{{n, 2},          // C: the control points
           {n + 3, n + 3},  // L: [K P; Pt 0]
           {n, n},          // K: U between the control points; the regularisation on the diagonal
           {n, 3},          // P: 1, x, y
           {3, n},          // Pt: P transposed
           {2, n},          // WtK: Wn transposed, times K
           {n + 3, 2},      // W: the targets; then the weights, and the three rows of the affine map
           {n, 2},          // Wn: the weights
           {2, 2}}};        // E: WtK times Wn
}

// More would need a buffer of terabytes.
constexpr uint32_t kMaxPoints = 1 << 20;

// 0 for too many points, which no buffer accepts.
uint64_t bufferBytes(uint32_t points) {
  uint64_t floats = 0;
  // An excessive count is swapped for 0 before the shapes are multiplied, so that n * n cannot
  // overflow.
  for (const Shape &shape : shapesOf(points <= kMaxPoints ? points : 0)) floats += shape.rows * shape.cols;
  return points <= kMaxPoints ? floats * sizeof(float) : 0;
}

}  // namespace

// Create makes it, an estimation fills the matrices, any number of applications read C and W, and
// Destroy frees it. The matrices hold no elements of their own, so they must be let go before the
// buffer is replaced or destroyed.
struct ThinPlateSplineHandle {
  struct {
    // At 0 the spline passes through every target; a larger value lets it miss them in exchange
    // for less bending.
    float regularizationParameter;
    float energy;          // of bending, after an estimation
    uint32_t tpsComputed;  // 0 from a failed estimation on: the handle can only be destroyed
  } tps_param;
  // False until an estimation succeeds. A new handle has tpsComputed at 1 already, so this field
  // is what keeps weights that were never computed from being applied.
  bool estimated;
  // May exceed the number of points in use, which is the row count of matrix C.
  uint32_t capacity;  // control points that the buffer has room for
  yra::OwnedBuffer buffer;
  // Declared after the buffer, so that destruction, which runs in reverse order, reaches the
  // matrices first.
  yra::OwnedMatrix matrices[kWorkingCount];  // on the buffer's memory
  void *algutils_handle;
};

namespace {

using Spline = ThinPlateSplineHandle;
using View = yra::MatrixView<float>;
using Views = std::array<View, kWorkingCount>;

// The point matrices have four columns: x and y of a point, and of its image.
constexpr int kPointColumns = 4;

float coordinate(const uint8_t *element) {
  return yra::load<float>(element);
}

// U for the squared distance, with no square root needed. The epsilon keeps the logarithm finite
// where the points coincide, so the result there is 0 and not NaN. At a distance of (3, 4) it
// gives 25 * ln 25, about 80.5.
float radialBasis(const float *point, float x, float y) {
  const float dx = point[0] - x, dy = point[1] - y, squared = dx * dx + dy * dy;
  return squared * std::log(squared + FLT_EPSILON);
}

// Gives the matrices their shapes for so many points, back to back in the buffer.
bool layOut(Spline &spline, int points) {
  auto *elements = static_cast<float *>(yra::openBuffer(spline.buffer, yra::Access::readWrite));
  if (!elements) return false;
  yra::OwnedMatrix *matrix = spline.matrices;
  for (const auto [rows, cols] : shapesOf(points)) {
    if (KEPO_Matrix_SmartCreate((matrix++)->slot(), rows, cols, 0, KEPO_MATRIX_32F, elements, nullptr,
                                KEPO_BUFFER_F_PTR) != 0) {
      return false;
    }
    // No gap is left between matrices, which is what bufferBytes counted on.
    elements += rows * cols;
  }
  return true;
}

// Three cases: more points than ever before replace the buffer, a different number within the
// capacity only lays the matrices out anew, and the same number keeps everything. With capacity
// 10, 6 points reuse the buffer and 12 replace it. Views taken earlier may be stale afterwards.
bool makeRoom(const yra::Where &where, Spline &spline, int points) {
  if (spline.capacity < static_cast<uint32_t>(points)) {
    for (yra::OwnedMatrix &matrix : spline.matrices) matrix.reset();
    // Raised before the new buffer exists. If that fails, the estimation fails with it and the
    // handle is refused from then on, so the figure is not relied upon.
    spline.capacity = points;
    if (KEPO_Buffer_ReCreate(spline.buffer, bufferBytes(points), nullptr, nullptr) != 0) {
      ALG_LOG_ERR_AT(where, "Buffer_ReCreate failed!\n");
      return false;
    }
  } else if (KEPO_Matrix_Rows(spline.matrices[C]) == points) {
    return true;
  }
  if (layOut(spline, points)) return true;
  ALG_LOG_ERR_AT(where, "create matrix failed\n");
  return false;
}

// Writes the linear system L * W = targets, and keeps K apart because solve destroys L while the
// energy still needs K.
void setUpSystem(const yra::MatrixView<const uint8_t> &pairs, float regularisation, const Views &m) {
  const int n = pairs.rows();
  // The loops below never write the lower right 3 by 3 block of L or the last three rows of W, so
  // their zeros come from here. They demand that the weights sum to zero, also when multiplied by
  // x or by y, which leaves the affine part to the last three rows.
  std::fill_n(m[L].data(), int64_t{n + 3} * (n + 3), 0.0f);
  std::fill_n(m[W].data(), 2 * (n + 3), 0.0f);
  for (int i = 0; i < n; ++i) {
    for (int c = 0; c < 2; ++c) {
      m[C].row(i)[c] = coordinate(pairs.at(i, c));
      m[W].row(i)[c] = coordinate(pairs.at(i, 2 + c));
    }
  }
  // A second pass, because each row of K needs all the control points in C.
  for (int i = 0; i < n; ++i) {
    const float affine[] = {1, m[C].row(i)[0], m[C].row(i)[1]};
    for (int j = 0; j < n; ++j)
      m[L].row(i)[j] = m[K].row(i)[j] = i == j ? regularisation : radialBasis(m[C].row(j), affine[1], affine[2]);
    for (int k = 0; k < 3; ++k) m[L].row(i)[n + k] = m[L].row(n + k)[i] = m[P].row(i)[k] = m[Pt].row(k)[i] = affine[k];
  }
}

// Gaussian elimination with partial pivoting. The solution replaces the two columns of b.
bool solve(const View &a, const View &b) {
  constexpr float kSmallestPivot = 10 * FLT_EPSILON;
  const int size = a.rows();
  for (int k = 0; k < size; ++k) {
    // Pivoting is essential here: without regularisation the diagonal of K is zero, so even the
    // first step would divide by zero.
    int pivot = k;
    for (int r = k + 1; r < size; ++r) {
      if (std::abs(a.row(r)[k]) > std::abs(a.row(pivot)[k])) pivot = r;
    }
    // Written as a negation so that NaN fails too. Control points on one line make L singular, as
    // do repeated ones without regularisation, and such systems tend to end here.
    if (!(std::abs(a.row(pivot)[k]) >= kSmallestPivot)) {
      ALG_LOG_ERR("value less than eps, i:%d k:%d vale:%f eps:%f\n", k, pivot, a.row(pivot)[k], kSmallestPivot);
      return false;
    }
    float *const top = a.row(k);
    if (pivot != k) {
      // Columns left of k are finished and not read again, so they stay unswapped.
      std::swap_ranges(top + k, top + size, a.row(pivot) + k);
      std::swap_ranges(b.row(k), b.row(k) + 2, b.row(pivot));
    }
    for (int r = k + 1; r < size; ++r) {
      float *const row = a.row(r);
      const float factor = -row[k] / top[k];
      // Starts right of the pivot column: the entries below the pivot count as zero from now on
      // but are not overwritten.
      for (int c = k + 1; c < size; ++c) row[c] += factor * top[c];
      for (int j = 0; j < 2; ++j) b.row(r)[j] += factor * b.row(k)[j];
    }
  }
  // Back substitution from the last row up, so the rows of b below r already hold solved values.
  for (int r = size - 1; r >= 0; --r) {
    for (int j = 0; j < 2; ++j) {
      float known = 0;
      for (int c = r + 1; c < size; ++c) known += a.row(r)[c] * b.row(c)[j];
      b.row(r)[j] = (b.row(r)[j] - known) / a.row(r)[r];
    }
  }
  // Catches overflow that passed the pivot test.
  return std::all_of(b.data(), b.data() + 2 * size, [](float value) { return std::isfinite(value); });
}

bool multiply(Spline &spline, Working a, uint32_t transA, Working b, Working product) {
  zqyra_alg_utils_matrix_multiply_param_tag param{transA, 0, 1, 0, {}};
  yra::OwnedMatrix *const m = spline.matrices;
  return ZQYRA_ALG_Utils_MatrixMultiply(spline.algutils_handle, m[a].slot(), 1, m[b].slot(), 1, m[product].slot(),
                                        &param) >= 0;
}

// Room is made before the views are taken, as it may move the memory under them. The steps then
// depend on each other: solve turns the targets in W into weights, Wn copies them, and the energy
// is computed from Wn and K.
bool estimate(const yra::Where &where, Spline &spline, kepo_matrix_t mat_point) {
  const auto pairs = yra::readView<uint8_t>(mat_point);
  if (!pairs || !makeRoom(where, spline, pairs.rows())) return false;
  Views m;
  for (int i = 0; i < kWorkingCount; ++i) {
    if (!(m[i] = yra::updateView<float>(spline.matrices[i]))) return false;
  }
  setUpSystem(pairs, spline.tps_param.regularizationParameter, m);
  if (!solve(m[L], m[W])) {
    ALG_LOG_ERR_AT(where, "solve failed\n");
    return false;
  }
  // The weights are the first n rows of W; for 4 points, 8 of its 14 floats.
  std::copy_n(m[W].data(), 2 * pairs.rows(), m[Wn].data());
  if (!multiply(spline, Wn, 1, K, WtK) || !multiply(spline, WtK, 0, Wn, E)) {
    ALG_LOG_ERR_AT(where, "matrixmultiply faield\n");
    return false;
  }
  const auto bending = yra::readView<float>(spline.matrices[E]);
  // The diagonal of E holds one bending term for x and one for y; their product is kept, and the
  // other two elements are ignored.
  if (bending) spline.tps_param.energy = std::abs(*bending.at(0, 0) * *bending.at(1, 1));
  return static_cast<bool>(bending);
}

// Costs one logarithm per control point. The rows of w after the n weights are the constant, the x
// and the y terms: with zero weights and rows (5, -2), (1, 0), (0, 1), the point (3, 4) goes to
// (8, 2).
std::array<float, 2> evaluate(const yra::MatrixView<const float> &controls, const yra::MatrixView<const float> &w,
                              float x, float y) {
  const int n = controls.rows();
  std::array<float, 2> bent{}, image;
  for (int j = 0; j < n; ++j) {
    const float u = radialBasis(controls.row(j), x, y);
    for (int c = 0; c < 2; ++c) bent[c] += w.row(j)[c] * u;
  }
  for (int c = 0; c < 2; ++c) image[c] = w.row(n)[c] + w.row(n + 1)[c] * x + w.row(n + 2)[c] * y + bent[c];
  return image;
}

// Passes for a new handle as well, so applying a spline needs the further test of estimated.
int checkUsable(const yra::Where &where, const Spline *spline, kepo_matrix_t mat_point) {
  ALG_CHECK_AT(where, mat_point, "mat_point != NULL");
  ALG_CHECK_AT(where, spline, "tps_handle != NULL");
  ALG_CHECK_AT(where, spline->algutils_handle, "tps_h->algutils_handle != NULL");
  ALG_CHECK_AT(where, spline->tps_param.tpsComputed == 1, "tps_h->tps_param.tpsComputed == 1");
  return 0;
}

bool isQueryMatrix(const yra::Where &where, kepo_matrix_t mat_point) {
  if (KEPO_Matrix_Ndims(mat_point) != 2) {
    ALG_LOG_ERR_AT(where, "mat_point ndims must be equal 2, current is %d", KEPO_Matrix_Ndims(mat_point));
  } else if (KEPO_Matrix_Type(mat_point) != KEPO_MATRIX_32F) {
    ALG_LOG_ERR_AT(where, "mat_point type must be equal KEPO_MATRIX_32F, current is %d\n", KEPO_Matrix_Type(mat_point));
  } else if (KEPO_Matrix_Cols(mat_point) != kPointColumns) {
    ALG_LOG_ERR_AT(where, "mat_point cols must be equal 4, current is %d", KEPO_Matrix_Cols(mat_point));
  } else {
    return true;
  }
  return false;
}

}  // namespace

int ZQYRA_ALG_Utils_ThinPlateSpline_Create(ThinPlateSplineHandle **tps_handle, uint32_t matchsize,
                                           void *algutils_handle, float regularizationParameter) {
  ALG_CHECK(tps_handle != NULL);
  ALG_CHECK(algutils_handle != NULL);
  // The cast turns counts above the signed range negative, so they are refused along with those
  // below 4.
  ALG_CHECK_TEXT(static_cast<int32_t>(matchsize) > 3, "matchsize > 3");
  ALG_CHECK(regularizationParameter >= 0.f);
  *tps_handle = nullptr;
  // Owns the handle until the end, so each early return frees what was built and leaves the caller
  // with a null pointer.
  std::unique_ptr<Spline> spline(
      new (std::nothrow) Spline{{regularizationParameter, 0, 1}, false, matchsize, {}, {}, algutils_handle});
  if (!spline) {
    ALG_LOG_ERR("ThinPlateSpline calloc fail!!!\n");
    return -1;
  }
  if (KEPO_Buffer_Create(spline->buffer.slot(), bufferBytes(matchsize), nullptr, nullptr, 0) != 0) return -1;
  if (auto *const memory = static_cast<AlgUtilsPlatform *>(algutils_handle)->memHandle())
    KEPO_Buffer_AddMemHandle(spline->buffer, memory);
  if (!layOut(*spline, matchsize)) return -1;
  *tps_handle = spline.release();
  return 0;
}

int ZQYRA_ALG_Utils_ThinPlateSpline_EstimateTransformation(ThinPlateSplineHandle *tps_handle, kepo_matrix_t mat_point) {
  ALG_CHECK_STATUS(checkUsable(YRA_HERE, tps_handle, mat_point));
  ALG_CHECK_TEXT(KEPO_Matrix_Rows(mat_point) > 3, "point_rows > 3");
  ALG_CHECK_TEXT(KEPO_Matrix_Type(mat_point) == KEPO_MATRIX_32F, "mat_point_type == KEPO_MATRIX_32F");
  ALG_CHECK_TEXT(KEPO_Matrix_Ndims(mat_point) == 2, "ndims == 2");
  ALG_CHECK_TEXT(KEPO_Matrix_Cols(mat_point) == kPointColumns, "point_cols == 4");
  // A failure may leave the matrices half overwritten, the earlier solution included, so it closes
  // the handle for good. A matrix refused by the checks above does not.
  tps_handle->estimated = estimate(YRA_HERE, *tps_handle, mat_point);
  tps_handle->tps_param.tpsComputed = tps_handle->estimated;
  return tps_handle->estimated ? 0 : -1;
}

int ZQYRA_ALG_Utils_ThinPlateSpline_applyTransformation(ThinPlateSplineHandle *tps_handle, kepo_matrix_t mat_point) {
  ALG_CHECK_STATUS(checkUsable(YRA_HERE, tps_handle, mat_point));
  if (!isQueryMatrix(YRA_HERE, mat_point) || !tps_handle->estimated) return -1;
  // The control points come from the handle's own copy, so the matrix given to the estimation is
  // no longer needed.
  const auto controls = yra::readView<float>(tps_handle->matrices[C]);
  const auto weights = yra::readView<float>(tps_handle->matrices[W]);
  const auto points = yra::updateView<uint8_t>(mat_point);
  if (!controls || !weights || !points) return -1;
  for (int i = 0; i < points.rows(); ++i) {
    const auto image = evaluate(controls, weights, coordinate(points.at(i, 0)), coordinate(points.at(i, 1)));
    // Only columns 2 and 3 are written, so the points survive and the same matrix can be passed
    // again.
    for (int c = 0; c < 2; ++c) yra::store(points.at(i, 2 + c), image[c]);
  }
  return 0;
}

int ZQYRA_ALG_Utils_ThinPlateSpline_Destroy(ThinPlateSplineHandle *tps_handle) {
  ALG_CHECK(tps_handle != NULL);
  // Frees the handle on return even when the buffer reports an error, which is logged but not
  // passed on.
  const std::unique_ptr<Spline> spline(tps_handle);
  for (yra::OwnedMatrix &matrix : spline->matrices) matrix.reset();
  if (const int status = spline->buffer.destroy()) ALG_LOG_ERR("deatroy buffer failed, ret is %d\n", status);
  return 0;
}

// No unit has this operation; the functions above do the work.
int AlgUtilsACCUnit::ThinPlateSpline(ThinPlateSplineHandle *tps_handle, void *, void *) {
  ALG_CHECK(tps_handle != NULL);
  ALG_CHECK_TEXT(tps_handle->tps_param.tpsComputed == 1, "tps_h->tps_param.tpsComputed == 1");
  ALG_LOG_ERR("current not support\n");
  return -1;
}
