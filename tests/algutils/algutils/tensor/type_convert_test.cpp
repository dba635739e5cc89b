// The portable unit's conversion of element types, and its checked entry point.
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <numeric>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "algutils/src/algutils/SyncMatrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

// Checks how matrices change their element type, on the portable unit by itself and through the
// library's entry with a handle. Single values go from tables into a helper that fills a source
// row, converts it and demands the same result from all scalars. Other tests lay out whole buffers
// and compare every byte, or watch which pairs of a batch were converted around a failure. The
// fixture with the handle builds on the unit's fixture and reads refused conditions from its log.
constexpr double kInfinity = std::numeric_limits<double>::infinity();
constexpr double kNan = std::numeric_limits<double>::quiet_NaN();

// The count of fraction bits takes bits 12 to 19 of the type, so 8 adds 0x8000. The mask keeps a
// negative count inside them.
constexpr uint32_t fixedPoint(uint32_t type, int bits) {
  return type | (bits & 255) << 12;
}

struct Destroy {
  void operator()(kepo_matrix_t matrix) const { KEPO_Matrix_Destroy(matrix); }
};
using Matrix = std::unique_ptr<SyncMatrix, Destroy>;

// Without steps the library chooses them, and without data it provides the memory. Given data
// stays the caller's and must outlive the matrix.
Matrix make(std::vector<int32_t> sizes, uint32_t type, std::vector<int32_t> steps = {}, void *data = nullptr) {
  kepo_matrix_t matrix = nullptr;
  EXPECT_EQ(
      KEPO_Matrix_Create2(&matrix, static_cast<int>(sizes.size()), sizes.data(), steps.empty() ? nullptr : steps.data(),
                          type, data, nullptr, data ? uint32_t{KEPO_BUFFER_F_PTR} : 0),
      0);
  return Matrix(matrix);
}

// Scalars of a dense matrix.
template <class F>
void withScalar(uint32_t type, void *data, int index, F f) {
  // The callback gets a reference, so it can write as well as read. The index counts scalars:
  // channel 1 of element 4 with three channels is 13.
  const auto at = [&](auto *values) { f(values[index]); };
  switch (KEPO_MATRIX_TYPE_BASE(type)) {
    case KEPO_MATRIX_8U:
      return at(static_cast<uint8_t *>(data));
    case KEPO_MATRIX_8S:
      return at(static_cast<int8_t *>(data));
    case KEPO_MATRIX_16U:
      return at(static_cast<uint16_t *>(data));
    case KEPO_MATRIX_16S:
      return at(static_cast<int16_t *>(data));
    case KEPO_MATRIX_32S:
      return at(static_cast<int32_t *>(data));
    case KEPO_MATRIX_32F:
      return at(static_cast<float *>(data));
    case KEPO_MATRIX_64F:
      return at(static_cast<double *>(data));
    case KEPO_MATRIX_16F:
      return at(static_cast<yra::Half *>(data));
  }
}

// The count includes channels, and the scalars are written one after another, so the matrix must
// be dense.
void fill(kepo_matrix_t matrix, int scalars, double value) {
  void *const data = yra::writeView<uint8_t>(matrix).data();
  for (int i = 0; i < scalars; ++i) {
    withScalar(KEPO_Matrix_Type(matrix), data, i,
               [&](auto &scalar) { scalar = yra::roundTo<std::decay_t<decltype(scalar)>>(value); });
  }
}

struct TypeConvertTest : testing::Test {
  DataTypes dataTypes;
  AlgLogCapture log;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit{&context};

  int run(const Matrix &src, const Matrix &dst) {
    const kepo_matrix_t from = src.get();
    kepo_matrix_t to = dst.get();
    return unit.DataTypeConvert(&from, 1, &to);
  }

  // What a value becomes, in a row with a vector loop and a remainder; all elements must agree.
  double convert(double value, uint32_t srcType, uint32_t dstType, float scale, float bias) {
    // 67 is 64 + 3, so blocks of 4, 8, 16, 32 or 64 elements all leave three over.
    constexpr int kCount = 67;
    // Also used to read the destination, so both types must have the same number of channels.
    const int scalars = kCount * KEPO_MATRIX_TYPE_CHANNEL(srcType);
    const Matrix src = make({kCount}, srcType), dst = make({kCount}, dstType);
    fill(src.get(), scalars, value);
    // Belongs to the destination, whose scalars become value / scale + bias: 200 with a scale of
    // 0.5 gives 400.
    KEPO_Matrix_SetScaleAndBias(dst.get(), scale, bias);
    EXPECT_EQ(run(src, dst), 0);
    void *const data = KEPO_Matrix_ReadPtr2(dst.get(), (const int32_t[]){0});
    std::vector<double> results(scalars);
    for (int i = 0; i < scalars; ++i) {
      withScalar(dstType, data, i, [&](auto scalar) { results[i] = yra::roundTo<double>(scalar); });
      // Bytes are compared because NaN is unequal to itself and -0 would pass for 0.
      EXPECT_EQ(memcmp(&results[i], &results[0], sizeof(double)), 0) << i;
    }
    return results[0];
  }
};

// Both numbers are scalars as stored: 640 with 8 fraction bits means 2.5.
struct Case {
  uint32_t src, dst;
  double value, result;
  float scale = 1, bias = 0;
};

#define T(name) KEPO_MATRIX_##name
constexpr double k24 = 1 << 24;  // from here on not every integer is a float

// Values beyond the target's range stop at its limit, halves go away from zero, and NaN becomes
// the integer 0. 65520 lies halfway between 65504, the largest half-precision number, and 65536,
// and so becomes infinite. Between integers the fraction bits are dropped toward zero: -3 with one
// bit is -1.5 and gives -1. Into fixed point a float is multiplied before it is rounded: 1.25 * 2
// = 2.5 gives 3.
const Case kOneChannel[] = {
    {T(16S), T(8U), 300, 255},
    {T(16S), T(8U), -1, 0},
    {T(16U), T(16S), 40000, 32767},
    {T(8S), T(16U), -5, 0},
    {T(8U), T(8S), 200, 127},
    {T(32F), T(8U), 2.5, 3},
    {T(32F), T(8U), kNan, 0},
    {T(32F), T(8S), -2.5, -3},
    {T(32F), T(32S), 0x1p31, 0x7FFFFFFF},
    {T(16F), T(8U), 0.5, 1},
    {T(16F), T(64F), -1.5, -1.5},
    {T(8U), T(16F), 77, 77},
    {T(32F), T(16F), 65520, kInfinity},
    // Through single precision.
    {T(32S), T(32F), k24 + 1, k24},
    {T(32S), T(64F), k24 + 1, k24},
    {T(64F), T(32F), 0.1, 0.1f},
    {T(64F), T(32F), 1e300, kInfinity},
    {T(64F), T(8U), 1e300, 255},
    {T(64F), T(32S), k24 + 1, k24},
    // Copies keep all.
    {T(32S), T(32S), k24 + 1, k24 + 1},
    {T(64F), T(64F), 1e300, 1e300},
    // Fixed point: integers lose their fraction, floats are rounded.
    {fixedPoint(T(16S), 8), T(8U), 640, 2},
    {fixedPoint(T(8S), 1), T(8S), 3, 1},
    {fixedPoint(T(8S), 1), T(8S), -3, -1},
    {T(8U), fixedPoint(T(16S), 8), 3, 768},
    {T(32F), fixedPoint(T(8U), 1), 1.25, 3},
    {T(32S_Q12), T(32F), 1024, 0.25},
    {T(32F), T(32S_Q12), 0.25, 1024},
    {T(64F), fixedPoint(T(64F), 40), 3, 3 * 0x1p40},
};

// Several channels differ from one. Plain 32S and 64F keep 16777217 whole here, and fraction bits
// between integers are rounded: 640 / 256 = 2.5 gives 3, where one channel gives 2. Half of
// 16777217 needs one bit more than a float holds, so with a fraction bit 8388608 is expected, even
// in 64F.
const Case kChannels[] = {
    {T(8UC3), T(8SC3), 200, 127},
    {T(32FC2), T(8SC2), -0.5, -1},
    {T(32FC2), T(16SC2), -40000, -32768},
    {T(32FC2), T(8SC2), -kInfinity, -128},
    {T(16FC3), T(8UC3), 2.5, 3},
    {T(32SC2), T(64FC2), k24 + 1, k24 + 1},
    {T(64FC2), T(32SC2), k24 + 1, k24 + 1},
    {fixedPoint(T(16UC3), 8), T(8UC3), 640, 3},
    {fixedPoint(T(16UC3), 8), T(8UC3), 65535, 255},
    {fixedPoint(T(16SC3), 8), T(8UC3), -8, 0},
    {fixedPoint(T(32SC2), 1), T(32SC2), k24 + 1, k24 / 2},
    {fixedPoint(T(32SC2), 1), T(64FC2), k24 + 1, k24 / 2},
};

// The last two numbers are scale and bias. A scale of zero has an answer too: 1 / 0 is infinite
// and stops at 127, 0 / 0 is NaN and gives 0. 1 + 2^-11 lies halfway between two half-precision
// numbers and takes the upper one. In the last row the value and the inverse scale are both 1 +
// 2^-12, their product is 1 + 2^-11 + 2^-24, and the bias leaves 2^-24 of it.
const Case kQuantised[] = {
    {T(8U), T(8U), 0, 1, 1, 0.5f},
    {T(8U), T(8U), 254, 255, 1, 0.5f},
    {T(8U), T(8U), 200, 255, 0.5f},
    {T(8UC3), T(16UC3), 200, 400, 0.5f},
    {T(8U), T(32F), 200, 400, 0.5f},
    {T(32F), T(8S), -1, -3, 1, -1.5f},
    {T(32F), T(32S), 1.5e9, 0x7FFFFFFF, 0.5f},
    {T(32F), T(32S), -1.5e9, -0x1p31, 0.5f},
    {T(32F), T(8S), kNan, 0, 2},
    {T(32F), T(8S), 1, 127, 0.0f},
    {T(32F), T(8S), 0, 0, 0.0f},
    {T(32F), T(16F), 65519, 65504, 1, 0.25f},
    {T(32F), T(16F), 1, 1 + 0x1p-10, 1, 0x1p-11f},
    {T(64F), T(64F), 1 + 0x1p-50, 2 + 0x1p-49, 0.5f},
    {fixedPoint(T(16S), 8), T(16S), 100, 200, 0.5f},  // fraction bits do not count
    // One rounding: the product alone would lose its last bit, which is all that the sum leaves.
    {T(32F), T(32F), 0x1.001p0, 0x1p-24, 0x1.ffe002p-1f, -0x1.002p0f},
};

TEST_F(TypeConvertTest, ElementsBecomeThoseOfAnotherType) {
  // Numbers are compared here, which can confirm neither NaN nor the sign of a zero, so those two
  // follow separately.
  const auto expectAll = [&](const char *what, const auto &cases) {
    for (const Case &row : cases) {
      EXPECT_EQ(convert(row.value, row.src, row.dst, row.scale, row.bias), row.result)
          << what << ": type " << row.src << " to " << row.dst << ", value " << row.value;
    }
  };
  expectAll("one channel", kOneChannel);
  expectAll("several channels", kChannels);
  expectAll("quantised", kQuantised);
  EXPECT_TRUE(std::isnan(convert(kNan, T(32F), T(16F), 2, 0)));
  EXPECT_TRUE(std::signbit(convert(-0.0, T(32F), fixedPoint(T(32F), 1), 1, 0)));
}

// A table with a row in the wrong place would read or write elements of another size.
TEST_F(TypeConvertTest, EveryPairOfTypesUnderEveryRule) {
  // Relies on consecutive codes from 8U to 16F, with the integers up to 32S.
  for (uint32_t src = T(8U); src <= T(16F); ++src) {
    for (uint32_t dst = T(8U); dst <= T(16F); ++dst) {
      SCOPED_TRACE(testing::Message() << src << " to " << dst);
      const bool whole = dst <= T(32S), cut = whole && src <= T(32S);
      const uint32_t srcPair = KEPO_MATRIX_MAKETYPE(src, 2), dstPair = KEPO_MATRIX_MAKETYPE(dst, 2);
      // 101 fits all of these types and is odd, so that halving it leaves a fraction.
      EXPECT_EQ(convert(101, src, dst, 1, 0), 101);
      EXPECT_EQ(convert(101, srcPair, dstPair, 1, 0), 101);
      // 101 with one fraction bit is 50.5. One channel between integers cuts it to 50, a float
      // source rounds it to 51, and a float destination keeps it.
      EXPECT_EQ(convert(101, fixedPoint(src, 1), dst, 1, 0), cut ? 50 : whole ? 51 : 50.5);
      EXPECT_EQ(convert(101, fixedPoint(srcPair, 1), dstPair, 1, 0), whole ? 51 : 50.5);
      EXPECT_EQ(convert(101, src, dst, 2, 10), whole ? 61 : 60.5);
    }
  }
}

// Layouts of the same elements, numbered in the order of their indices.
struct Layout {
  const char *name;
  uint32_t srcType, dstType;
  std::vector<int32_t> srcSteps, dstSteps;  // bytes, of sizes {2, 3, 20}
};

TEST_F(TypeConvertTest, EveryLayoutIsWalked) {
  const std::vector<int32_t> sizes{2, 3, 20};
  const Layout layouts[] = {
      {"dense", T(16S), T(32F), {120, 40, 2}, {240, 80, 4}},
      {"padded rows", T(16S), T(32F), {150, 50, 2}, {252, 84, 4}},
      {"gaps between elements", T(16S), T(32F), {240, 80, 4}, {720, 240, 12}},
      {"gaps between pixels", T(8UC3), T(16SC3), {240, 80, 4}, {480, 160, 8}},
      {"the second dimension innermost, in both", T(16S), T(32F), {120, 2, 6}, {240, 4, 12}},
      {"another order in each", T(16S), T(32F), {120, 2, 6}, {240, 80, 4}},
      {"odd steps", T(32F), T(32F), {243, 81, 4}, {249, 83, 4}},
      {"into the first of three channels", T(8U), T(8UC3), {60, 20, 1}, {180, 60, 3}},
  };
  for (const Layout &layout : layouts) {
    SCOPED_TRACE(layout.name);
    // 0xEE marks bytes that must stay. The widest layout ends at byte 1431.
    std::vector<uint8_t> from(1600), to(1600, 0xEE), expected = to;
    const int channels = KEPO_MATRIX_TYPE_CHANNEL(layout.srcType);
    // Run with each side's steps, it writes the same numbers as source and as expected result,
    // without any conversion.
    const auto forEachScalar = [&](const std::vector<int32_t> &steps, uint32_t type, uint8_t *data) {
      const int size = KEPO_Matrix_ElementSizeFromType(KEPO_MATRIX_TYPE_BASE(type));
      int number = 0;
      for (int i = 0; i < 2 * 3 * 20; ++i) {
        for (int c = 0; c < channels; ++c) {
          // Element 85 has the indices 1, 1, 5, so steps of 240, 80 and 4 put it at 240 + 80 + 20
          // = 340.
          const int offset = i / 60 * steps[0] + i / 20 % 3 * steps[1] + i % 20 * steps[2] + c * size;
          // Odd steps give unaligned addresses, so the scalar is formed here and copied as bytes.
          alignas(8) uint8_t scalar[8];
          withScalar(type, scalar, 0,
                     [&](auto &value) { value = yra::roundTo<std::decay_t<decltype(value)>>(number++ % 256); });
          memcpy(data + offset, scalar, size);
        }
      }
    };
    forEachScalar(layout.srcSteps, layout.srcType, from.data());
    forEachScalar(layout.dstSteps, layout.dstType, expected.data());
    EXPECT_EQ(run(make(sizes, layout.srcType, layout.srcSteps, from.data()),
                  make(sizes, layout.dstType, layout.dstSteps, to.data())),
              0);
    EXPECT_EQ(to, expected) << "or bytes between the elements were written";
  }
}

TEST_F(TypeConvertTest, OnlyTheActivePartIsWritten) {
  for (const int length : {3, 0}) {
    std::vector<uint8_t> from(5 * 4, 9);
    std::vector<int16_t> to(5 * 4, -1), expected = to;
    std::fill_n(expected.begin(), length * 4, 9);
    const Matrix src = make({5, 4}, T(8U), {}, from.data()), dst = make({5, 4}, T(16S), {}, to.data());
    for (const auto &matrix : {src.get(), dst.get()}) KEPO_Matrix_SetActiveRange(matrix, 0, 0, length);
    EXPECT_EQ(run(src, dst), 0);
    EXPECT_EQ(to, expected);
    // A range that begins after row 0 is refused, even an empty one.
    KEPO_Matrix_SetActiveRange(dst.get(), 0, 1, length);
    EXPECT_EQ(run(src, dst), -1);
    EXPECT_EQ(to, expected);
  }
}

TEST_F(TypeConvertTest, InPlace) {
  std::vector<float> data(50);
  std::iota(data.begin(), data.end(), -10.f);
  const std::vector<float> before = data;
  const Matrix floats = make({50}, T(32F), {}, data.data()), same = make({50}, T(32F), {}, data.data());
  EXPECT_EQ(run(floats, same), 0);
  EXPECT_EQ(data, before);
  // Same address and type, but the scale means there is work to do: -10 / 0.5 + 1 = -19.
  KEPO_Matrix_SetScaleAndBias(same.get(), 0.5f, 1);
  EXPECT_EQ(run(floats, same), 0) << "the same elements, but quantised";
  for (int i = 0; i < 50; ++i) EXPECT_EQ(data[i], before[i] * 2 + 1);

  // The source matrix has no scale and reads the -19, -17 ... left by the run before, while
  // integers take their place.
  EXPECT_EQ(run(floats, make({50}, T(32S), {}, data.data())), 0);
  int32_t integers[50];
  memcpy(integers, data.data(), sizeof integers);
  for (int i = 0; i < 50; ++i) EXPECT_EQ(integers[i], -19 + 2 * i);
}

TEST_F(TypeConvertTest, BatchesEndWhereTheMatricesRefuse) {
  // The last element is looked at, so a row left half done does not count as converted.
  struct Pair {
    Matrix src = make({40}, T(8U)), dst = make({40}, T(32F));
    Pair() {
      fill(src.get(), 40, 5);
      fill(dst.get(), 40, -1);
    }
    bool converted() const { return yra::readView<float>(dst.get()).data()[39] == 5; }
  };
  const auto convertAll = [&](std::initializer_list<const Pair *> pairs) {
    std::vector<kepo_matrix_t> src, dst;
    for (const Pair *pair : pairs) {
      src.push_back(pair->src.get());
      dst.push_back(pair->dst.get());
    }
    return unit.DataTypeConvert(src.data(), static_cast<uint32_t>(src.size()), dst.data());
  };
  EXPECT_EQ(convertAll({}), 0);
  {
    const Pair first, scaled, third;
    // A scale on the source ends the batch: the pair before it is done, the one after it is not.
    KEPO_Matrix_SetScaleAndBias(scaled.src.get(), 0.5f, 0);
    EXPECT_EQ(convertAll({&first, &scaled, &third}), -1);
    EXPECT_NE(log.take().find("Not support scale with src matrix! \n"), std::string::npos);
    EXPECT_TRUE(first.converted());
    EXPECT_FALSE(third.converted());
  }
  {
    Pair wide, second;
    // Three channels into one fail this pair alone, and the batch goes on.
    wide.src = make({40}, T(8UC3));
    EXPECT_EQ(convertAll({&wide, &second}), -1) << "the first failure counts";
    EXPECT_FALSE(wide.converted());
    EXPECT_TRUE(second.converted());
  }
  {
    Pair unknown, second;
    const SyncMatrix &src = *unknown.src;
    // Type 9 is put in after the layout was made from a valid matrix. The release below hands the
    // new matrix over to Destroy.
    MatrixLayout layout = *MatrixLayout::make(src.ndim(), src.sizes(), src.steps(), src.type());
    layout.type = 9;
    unknown.src.reset(SyncMatrix::create(layout, nullptr, nullptr, 0).release());
    EXPECT_EQ(convertAll({&unknown, &second}), -3);
    EXPECT_TRUE(second.converted());
    EXPECT_NE(log.take().find(" in DataTypeConvert] invalid src data type: 9 or dst data type 5.\n"),
              std::string::npos);
  }
  {
    Pair first, second;
    // Unlike the destination that Pair filled, a new one still has to take its memory, which then
    // fails.
    first.dst = make({40}, T(32F));
    nvt_host::failCalls("hd_common_mem_alloc", 0, 100);
    EXPECT_EQ(convertAll({&first, &second}), -1) << "no memory";
    nvt_host::reset();
    EXPECT_FALSE(second.converted());
  }
}

struct TypeConvertEntryTest : TypeConvertTest {
  TypeConvertEntryTest() {
    kepo_grv_platform_config_t config{};
    config.platform_type = PLATFORM_TYPE;
    zqyra_alg_utils_create_param_tag param{&config, "convert", nullptr, 0, 0, {}};
    EXPECT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), 0);
  }
  ~TypeConvertEntryTest() override { EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle), 0); }

  // One pair is passed whatever the count, so other counts suit only calls refused before the
  // pairs are read.
  int enter(const Matrix &src, const Matrix &dst, uint32_t num = 1) {
    const kepo_matrix_t from = src.get();
    kepo_matrix_t to = dst.get();
    return ZQYRA_ALG_Utils_DataTypeConvert(handle, &from, num, &to);
  }

  void *handle = nullptr;
};

TEST_F(TypeConvertEntryTest, ConvertsThroughTheHandle) {
  const Matrix src = make({2, 3, 4, 5}, T(8U)), dst = make({2, 3, 4, 5}, T(32F));
  fill(src.get(), 120, 200);
  EXPECT_EQ(enter(src, dst), 0);
  EXPECT_EQ(*yra::readView<float>(dst.get()).at(1, 2, 3, 4), 200);
}

TEST_F(TypeConvertEntryTest, ABatchThatFailsIsNotConvertedByOneUnitAfterTheOther) {
  float value = 3;
  const Matrix plain = make({1}, T(32F), {}, &value), doubled = make({1}, T(32F), {}, &value);
  const Matrix scaled = make({1}, T(8U)), other = make({1}, T(32F));
  for (const auto matrix : {doubled.get(), scaled.get()}) KEPO_Matrix_SetScaleAndBias(matrix, 0.5f, 0);
  kepo_matrix_t src[] = {plain.get(), scaled.get()}, dst[] = {doubled.get(), other.get()};
  // The first pair works on the value in place, 3 / 0.5 = 6, and the second fails. Another unit
  // starting the batch again would make it 12.
  EXPECT_EQ(ZQYRA_ALG_Utils_DataTypeConvert(handle, src, 2, dst), -1);
  EXPECT_EQ(value, 6);
}

TEST_F(TypeConvertEntryTest, OnlyAPlainMatrixIsItsOwnConversion) {
  float value = 3;
  const Matrix matrix = make({1}, T(32F), {}, &value), plain = make({1}, T(32F), {}, &value);
  EXPECT_EQ(enter(matrix, matrix), 0);
  EXPECT_EQ(enter(matrix, plain), 0);
  // With a scale on the source, both calls that succeeded above are refused and the value stays.
  KEPO_Matrix_SetScaleAndBias(matrix.get(), 0.5f, 0);
  EXPECT_EQ(enter(matrix, matrix), -1);
  EXPECT_EQ(enter(matrix, plain), -1);
  EXPECT_EQ(value, 3);
}

TEST_F(TypeConvertEntryTest, RefusalsNameTheCondition) {
  const Matrix matrix = make({4, 3, 8}, T(8U)), other = make({4, 3, 8}, T(8U));
  const auto refused = [&](int status, const char *condition) {
    EXPECT_EQ(status, -2) << condition;
    EXPECT_EQ(log.failedCheck(), condition);
  };
  // Source and destination are null as well, yet the handle is named, so it is checked first.
  refused(ZQYRA_ALG_Utils_DataTypeConvert(nullptr, nullptr, 1, nullptr), "handle != NULL");
  refused(ZQYRA_ALG_Utils_DataTypeConvert(handle, nullptr, 1, nullptr), "src != NULL");
  refused(enter(matrix, other, 0), "num > 0 && num <= 1024");
  refused(enter(matrix, other, 1025), "num > 0 && num <= 1024");
  refused(enter(matrix, nullptr), "KEPO_Matrix_Is_Valid(dst[i]) == 1");
  refused(enter(matrix, make({4, 24}, T(8U))), "ndims == KEPO_Matrix_Ndims(dst[i])");
  // The first dimension's step of 8 is smaller than the second's 32, so it is not the outermost in
  // memory.
  refused(enter(matrix, make({4, 3, 8}, T(8U), {8, 32, 1})), "dst_steps[0] >= dst_steps[dim]");
  refused(enter(make({4, 3, 8}, T(8UC3)), matrix), "src_channels == 1 || src_channels == dst_channels");

  testing::internal::CaptureStdout();
  refused(enter(matrix, make({4, 3, 9}, T(8U))), "active_src_length == active_dst_length");
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "ALG_Utils_DataTypeConvert Matrix_Size src [2]:8    dst [2]:9\n"
            "ALG_Utils_DataTypeConvert Matrix_Size src [1]:3    dst [1]:3\n");

  KEPO_Matrix_SetActiveRange(other.get(), 0, 0, 2);
  refused(enter(matrix, other), "active_src_length == active_dst_length");
  KEPO_Matrix_SetActiveRange(other.get(), 0, 1, 2);
  refused(enter(matrix, other), "start == 0");
  // Dimension 1 must be active in full; two of its three are refused.
  KEPO_Matrix_SetActiveRange(other.get(), 1, 0, 2);
  refused(enter(matrix, other), "active_dst_length == KEPO_Matrix_Size(dst[i], dim)");
}

}  // namespace
