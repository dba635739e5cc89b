#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/tensor/shared_rows.h"
#include "algutils/src/algutils/common/tensor/strided_copy.h"

namespace {

using yra::Element;
using yra::kElementTypes;
using yra::MatrixWindow;
using yra::SharedAxis;

// value * factor + offset, rounded once. With an offset of -0.0 this is the plain product; 0.0 would lose its sign.
struct Linear {
  float factor;
  float offset;

  template <class S>
  auto operator()(S value) const {
    using Work = std::conditional_t<std::is_same_v<S, double>, double, float>;
    return std::fma(yra::saturate<Work>(value), Work{factor}, Work{offset});
  }
};

// The three rules of how an element becomes one of another type.
struct Direct {
  template <class D, class S>
  static D convert(S value, Linear) {
    return yra::roundTo<D>(value);
  }
};

struct Scaled {
  template <class D, class S>
  static D convert(S value, Linear linear) {
    return yra::roundTo<D>(linear(value));
  }
};

// For elements of one channel: all values pass through single precision, and between integers the fraction is dropped.
struct ScaledSingle {
  template <class D, class S>
  static D convert(S value, Linear linear) {
    const float single = static_cast<float>(linear(value));
    return std::is_integral_v<S> ? yra::saturate<D>(single) : yra::roundTo<D>(single);
  }
};

template <class Rule, class S, class D>
void convertRow(const uint8_t *src, uint8_t *dst, const SharedAxis &row, Linear linear) {
  const auto convert = [=](int64_t from, int64_t to) {
    yra::store(dst + to, Rule::template convert<D>(yra::load<S>(src + from), linear));
  };
  const auto [count, srcStep, dstStep] = row;  // a copy, or every store might change it
  if (srcStep == sizeof(S) && dstStep == sizeof(D)) {
    // Rows overlap only where a matrix is converted in place, each element onto itself.
#pragma GCC ivdep
    for (int64_t i = 0; i < count; ++i) convert(i * sizeof(S), i * sizeof(D));
  } else {
    for (int64_t i = 0; i < count; ++i) convert(i * srcStep, i * dstStep);
  }
}

using RowFunction = void (*)(const uint8_t *, uint8_t *, const SharedAxis &, Linear);
// By source and destination base type.
using RowTable = std::array<std::array<RowFunction, kElementTypes>, kElementTypes>;

template <class Rule, class S, size_t... dst>
constexpr std::array<RowFunction, kElementTypes> rowsFrom(std::index_sequence<dst...>) {
  return {convertRow<Rule, S, Element<dst>>...};
}
template <class Rule, size_t... src>
constexpr RowTable rowTable(std::index_sequence<src...> bases) {
  return {rowsFrom<Rule, Element<src>>(bases)...};
}
template <class Rule>
constexpr RowTable kRows = rowTable<Rule>(std::make_index_sequence<kElementTypes>());

// Into another storage order, as the outputs of a network go: a tile is converted along the source's rows, then turned.
void convertPlane(const uint8_t *src, uint8_t *dst, const SharedAxis &srcRow, const SharedAxis &dstRow,
                  RowFunction convert, Linear linear) {
  constexpr int64_t kRowsOfTile = 32, kColsOfTile = 128, kWord = sizeof(uint32_t);
  alignas(64) uint8_t tile[kRowsOfTile][kColsOfTile * kWord];
  for (int64_t x = 0; x < srcRow.count; x += kColsOfTile) {
    const SharedAxis row{std::min(kColsOfTile, srcRow.count - x), srcRow.srcStep, kWord};
    for (int64_t y = 0; y < dstRow.count; y += kRowsOfTile) {
      const int64_t rows = std::min(kRowsOfTile, dstRow.count - y);
      for (int64_t i = 0; i < rows; ++i)
        convert(src + (y + i) * dstRow.srcStep + x * row.srcStep, tile[i], row, linear);
      yra::transposeWords(tile[0], sizeof tile[0], dst + x * srcRow.dstStep + y * kWord, srcRow.dstStep, rows,
                          row.count);
    }
  }
}

template <class Rule>
int convertRows(const MatrixWindow &src, const MatrixWindow &dst, Linear linear) {
  const RowFunction convert = kRows<Rule>[KEPO_MATRIX_TYPE_BASE(src.type)][KEPO_MATRIX_TYPE_BASE(dst.type)];
  yra::SharedAxes shared(src, dst);
  if (shared.dstSize == sizeof(uint32_t) && shared.crossRows(16)) {
    shared.forEachPlane(src.data, dst.data, [=](auto... plane) { convertPlane(plane..., convert, linear); });
  } else {
    shared.forEachRow(src.data, dst.data, [=](auto... row) { convert(row..., linear); });
  }
  return 0;
}

// One matrix of a pair.
struct Side {
  Side(kepo_matrix_t matrix, yra::Access access) : window(yra::openMatrix(matrix, access, yra::Extent::active)) {
    if (!window.data) return;
    start = yra::activeRange(matrix, 0).start;
    KEPO_Matrix_GetScaleAndBias(matrix, &scale, &bias);
  }
  bool quantised() const { return !(scale == 1 && bias == 0); }

  MatrixWindow window;
  int32_t start = 0;
  float scale = 1;
  float bias = 0;
};

bool sameView(const MatrixWindow &a, const MatrixWindow &b) {
  return a.data == b.data && a.type == b.type && std::equal(a.steps, a.steps + a.ndims, b.steps);
}

int convert(yra::Where where, const Side &from, const Side &to) {
  const MatrixWindow &src = from.window, &dst = to.window;
  const uint32_t srcBase = KEPO_MATRIX_TYPE_BASE(src.type), dstBase = KEPO_MATRIX_TYPE_BASE(dst.type);
  if (srcBase >= kElementTypes || dstBase >= kElementTypes) {
    ALG_LOG_ERR_AT(where, "invalid src data type: %u or dst data type %u.%s\n", srcBase, dstBase,
                   to.quantised() ? " " : "");
    return -3;
  }
  // Elements of one channel may go to the first of several.
  if (src.channels > 1 && src.channels != dst.channels) {
    ALG_LOG_ERR_AT(where, "src has %d channels, dst %d.\n", src.channels, dst.channels);
    return -1;
  }
  if (from.start != 0 || to.start != 0) return -1;
  if (to.quantised()) return convertRows<Scaled>(src, dst, {1 / to.scale, to.bias});
  if (src.type == dst.type) {
    yra::copy_strided_dims(src, dst);
    return 0;
  }

  const int shift = KEPO_MATRIX_TYPE_QVAL(dst.type) - KEPO_MATRIX_TYPE_QVAL(src.type);
  const bool throughSingle = src.channels == 1;
  const bool exactInSingle = srcBase != KEPO_MATRIX_32S && srcBase != KEPO_MATRIX_64F;
  if (shift == 0 && (!throughSingle || exactInSingle)) return convertRows<Direct>(src, dst, {});
  const Linear rescale{std::ldexp(1.0f, shift), -0.0f};
  return throughSingle ? convertRows<ScaledSingle>(src, dst, rescale) : convertRows<Scaled>(src, dst, rescale);
}

}  // namespace

// A matrix that is not quantised is its own conversion. A pair whose types or channels do not suit is left out. A
// matrix without access, or a source that is itself quantised, ends the call.
int AlgUtilsACCUnit::DataTypeConvert(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst) {
  bool ended = false;
  return yra::forEachInBatch({src}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    if (ended) return -1;
    const Side from(src[i], yra::Access::read);
    const Side to(dst[i], yra::Access::write);
    ended = !from.window.data || !to.window.data;
    if (ended) return -1;
    if (!from.quantised() && !to.quantised() && sameView(from.window, to.window)) return 0;
    ended = from.quantised();
    if (!ended) return convert(where, from, to);
    ALG_LOG_ERR_AT(where, "Not support scale with src matrix! \n");
    return -1;
  });
}
