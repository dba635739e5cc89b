/*
 * Checks the conversions between integers, floats and 16-bit halves: saturate drops the fraction,
 * roundTo rounds halves away from zero, and integer results are clamped to the target's range.
 * Tables of values go through expectIntegers, which converts one value to six integer types in
 * both ways and compares the two sets. The half tests build on each other: toFloat is checked
 * against known bit patterns first, and the walk over the non-negative finite halves then uses
 * toFloat to judge toHalf.
 */
#include "algutils/include/numbers.h"

#include <gtest/gtest.h>

namespace {

using yra::Half;
using yra::roundTo;
using yra::saturate;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

// One value as every integer type, with its fraction dropped and rounded.
template <class From>
void expectIntegers(From value, std::array<int64_t, 6> cut, std::array<int64_t, 6> rounded) {
  // The order of these columns is the order of the numbers in each table row. All are widened to
  // int64_t, which holds UINT32_MAX as well as INT32_MIN.
  const std::array<int64_t, 6> cutNow{saturate<uint8_t>(value), saturate<int8_t>(value),  saturate<uint16_t>(value),
                                      saturate<int16_t>(value), saturate<int32_t>(value), saturate<uint32_t>(value)};
  const std::array<int64_t, 6> roundedNow{roundTo<uint8_t>(value), roundTo<int8_t>(value),  roundTo<uint16_t>(value),
                                          roundTo<int16_t>(value), roundTo<int32_t>(value), roundTo<uint32_t>(value)};
  EXPECT_EQ(cutNow, cut) << value;
  EXPECT_EQ(roundedNow, rounded) << value;
}

template <class Float>
void expectFloatsAsIntegers() {
  constexpr int64_t kMin32 = INT32_MIN, kMax32 = INT32_MAX, kMaxU32 = UINT32_MAX;
  // Cutting and clamping are separate steps: -128.7 is cut to -128, which int8_t holds, but rounds
  // to -129, which int8_t clamps back to -128 while int16_t keeps it. NaN gives 0 in each type.
  const struct {
    double value;
    std::array<int64_t, 6> cut, rounded;
  } rows[] = {
      {2.5, {2, 2, 2, 2, 2, 2}, {3, 3, 3, 3, 3, 3}},
      {-2.5, {0, -2, 0, -2, -2, 0}, {0, -3, 0, -3, -3, 0}},
      {-0.4, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}},
      {127.5, {127, 127, 127, 127, 127, 127}, {128, 127, 128, 128, 128, 128}},
      {-128.7, {0, -128, 0, -128, -128, 0}, {0, -128, 0, -129, -129, 0}},
      {254.5, {254, 127, 254, 254, 254, 254}, {255, 127, 255, 255, 255, 255}},
      {40000, {255, 127, 40000, 32767, 40000, 40000}, {255, 127, 40000, 32767, 40000, 40000}},
      {0x1p31, {255, 127, 65535, 32767, kMax32, 1ll << 31}, {255, 127, 65535, 32767, kMax32, 1ll << 31}},
      {-0x1p31, {0, -128, 0, -32768, kMin32, 0}, {0, -128, 0, -32768, kMin32, 0}},
      {-3e9, {0, -128, 0, -32768, kMin32, 0}, {0, -128, 0, -32768, kMin32, 0}},
      {kInfinity, {255, 127, 65535, 32767, kMax32, kMaxU32}, {255, 127, 65535, 32767, kMax32, kMaxU32}},
      {-kInfinity, {0, -128, 0, -32768, kMin32, 0}, {0, -128, 0, -32768, kMin32, 0}},
      {kNan, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}},
  };
  for (const auto &row : rows) expectIntegers(static_cast<Float>(row.value), row.cut, row.rounded);
  // Adding 0.5 and cutting would fail here, since the sum rounds up to 1 in the same type. The
  // step is taken in Float, so each type gets its own nearest neighbour.
  const Float belowHalf = std::nextafter(Float{0.5}, Float{0});
  expectIntegers(belowHalf, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0});
}

TEST(Numbers, FloatsAsIntegers) {
  expectFloatsAsIntegers<float>();
  expectFloatsAsIntegers<double>();
  // The value is 2147483647.25: above INT32_MAX, yet it rounds to it.
  EXPECT_EQ(roundTo<int32_t>(0x1p31 - 0.75), INT32_MAX);
  // At this size neighbouring floats are 1 apart, so adding or subtracting 0.5 lands on a tie and
  // moves to the even neighbour, here -16777216 and 8388610 below.
  EXPECT_EQ(roundTo<int32_t>(-16777215.0f), -16777215) << "no room for a fraction";
  EXPECT_EQ(roundTo<int32_t>(8388609.0f), 8388609);
}

TEST(Numbers, IntegersAsIntegers) {
  expectIntegers(int16_t{-5}, {0, -5, 0, -5, -5, 0}, {0, -5, 0, -5, -5, 0});
  expectIntegers(uint16_t{40000}, {255, 127, 40000, 32767, 40000, 40000}, {255, 127, 40000, 32767, 40000, 40000});
  expectIntegers(int64_t{1} << 40, {255, 127, 65535, 32767, INT32_MAX, UINT32_MAX},
                 {255, 127, 65535, 32767, INT32_MAX, UINT32_MAX});
  // A plain conversion would wrap to INT32_MIN here, and to UINT32_MAX in the next line.
  EXPECT_EQ(saturate<int32_t>(uint32_t{1} << 31), INT32_MAX);
  EXPECT_EQ(saturate<uint32_t>(int8_t{-1}), 0u);
}

TEST(Numbers, HalvesAsFloats) {
  // Bits 0x0001 to 0x03FF are subnormal multiples of 2^-24, 0x0400 is the smallest normal half and
  // 0x7BFF the largest finite one.
  const struct {
    uint16_t bits;
    float value;
  } rows[] = {{0x0000, 0},         {0x0001, 0x1p-24f},      {0x03FF, 1023 * 0x1p-24f}, {0x0400, 0x1p-14f},
              {0x3C00, 1},         {0x3C01, 1.0009765625f}, {0xC100, -2.5f},           {0x7BFF, 65504},
              {0x7C00, kInfinity}, {0xFC00, -kInfinity}};
  for (const auto &row : rows) EXPECT_EQ(yra::toFloat(Half{row.bits}), row.value);
  // Minus zero equals zero, so only the sign bit can tell them apart.
  EXPECT_TRUE(std::signbit(yra::toFloat(Half{0x8000})));
  EXPECT_TRUE(std::isnan(yra::toFloat(Half{0x7E01})));
}

TEST(Numbers, FloatsAsNearestHalf) {
  // Every half comes back, and so does all that lies nearer to it than to the next one; the middle goes away from zero.
  for (uint16_t bits = 0; bits < 0x7C00; ++bits) {
    const float value = yra::toFloat(Half{bits});
    // Infinity follows 0x7BFF, so 65536 takes its place to give a finite middle: 65504 + 16 =
    // 65520 is the first value that becomes 0x7C00.
    const float next = bits == 0x7BFF ? 65536 : yra::toFloat(Half{static_cast<uint16_t>(bits + 1)});
    const float middle = value + (next - value) / 2;
    ASSERT_EQ(yra::toHalf(value).bits, bits);
    ASSERT_EQ(yra::toHalf(std::nextafter(middle, 0.f)).bits, bits);
    ASSERT_EQ(yra::toHalf(middle).bits, bits + 1);
    ASSERT_EQ(yra::toHalf(-middle).bits, (bits + 1) | 0x8000);
  }
  EXPECT_EQ(yra::toHalf(1e30f).bits, 0x7C00);
  EXPECT_EQ(yra::toHalf(-kInfinity).bits, 0xFC00);
  EXPECT_TRUE(std::isnan(yra::toFloat(yra::toHalf(kNan))));
}

TEST(Numbers, HalvesAsElements) {
  EXPECT_EQ(roundTo<uint8_t>(yra::toHalf(2.5f)), 3);
  EXPECT_EQ(saturate<uint8_t>(yra::toHalf(2.5f)), 2);
  // 70000 lies above 65520, so a half gets infinity here and is not clamped to 65504.
  EXPECT_EQ(roundTo<Half>(70000).bits, 0x7C00);
  EXPECT_EQ(roundTo<double>(Half{0x3C00}), 1.0);
}

}  // namespace
