/*
 * Checks the scaler's filter builder, the horizontal sum that consumes such coefficients, the
 * coefficient vectors, the presets and the allocator. A Filter builds one table and owns it, and
 * the tests compare its rows with weights worked out by hand, in units where 16384 is one. The
 * horizontal sum is then held against plain inner products in guarded memory. The later tests take
 * vectors through their arithmetic, show what a preset makes of them and end at the size limits of
 * the allocator.
 */
#include <cmath>
#include <numeric>

#include "tests/algutils/algutils/scaler/scaler_fixture.h"

namespace {

using Ints = std::vector<int>;
using Doubles = std::vector<double>;
using Vector = std::unique_ptr<scaler_vector, yra::scaler::FreedBy<scaler_vector_free>>;

struct Filter {
  Filter(int srcSize, int dstSize, uint32_t flags, int alignment = 1, const double *param = nullptr,
         const scaler_vector *vector = nullptr) {
    // The source step per destination sample in 16.16 fixed point, rounded to nearest: 32 to 64
    // gives 32768, half a sample. The shift is done in 64 bits, because 32768 << 16 no longer fits
    // an int.
    const int step = ((int64_t{srcSize} << 16) + dstSize / 2) / dstSize;
    status = scaler_build_filter(&coeffs, &pos, &taps, step, srcSize, dstSize, alignment, 16384, flags, vector, nullptr,
                                 param);
  }
  // After a refusal the pointers may still be null, so both ways of freeing have to accept that. A
  // copy of a Filter would free the same arrays twice.
  ~Filter() {
    scaler_free(coeffs);
    scaler_free_and_null(&pos);
  }
  // The position, then the coefficients.
  Ints row(int i) const {
    // Braces make a list whose one element is the position; parentheses would make that many
    // zeros. i may equal dstSize, as the builder adds a row after the last.
    Ints all{pos[i]};
    all.insert(all.end(), coeffs + i * taps, coeffs + (i + 1) * taps);
    return all;
  }

  int16_t *coeffs = nullptr, *pos = nullptr;
  int32_t taps = 0;
  int status;
};

Doubles valuesOf(const scaler_vector *vector) {
  return {vector->coeff, vector->coeff + vector->length};
}

TEST(Filter, WorkedRows) {
  // Sample 5 has its centre at 5.5 / 2 - 0.5 = 2.25 in the source, so samples 2 and 3 weigh 0.75
  // and 0.25.
  EXPECT_EQ(Filter(32, 64, zq_bilinear).row(5), (Ints{2, 12288, 4096}));
  EXPECT_EQ(Filter(32, 64, 0).row(5), (Ints{2, 12288, 4096}));
  EXPECT_EQ(Filter(32, 64, zq_area).row(0), (Ints{0, 16384, 0}));
  EXPECT_EQ(Filter(32, 16, zq_bilinear).row(5), (Ints{9, 2048, 6144, 6144, 2048}));
  // The centre is 30.5, and sample 32 lies outside: its 2048 is added to the 6144 of sample 31,
  // and the window moves back to 28.
  EXPECT_EQ(Filter(32, 16, zq_bilinear).row(15), (Ints{28, 0, 2048, 6144, 8192}));
  // Sample 4 covers 6 to 7.5, the whole of source sample 6 and half of 7: two thirds and one
  // third.
  EXPECT_EQ(Filter(48, 32, zq_area).row(4), (Ints{6, 10923, 5461}));
  EXPECT_EQ(Filter(48, 16, zq_nearest).row(2), (Ints{7, 16384}));
  // At distances of 1.25, 0.25, 0.75 and 1.75 the default cubic is -0.084375, 0.871875, 0.240625 and -0.028125.
  EXPECT_EQ(Filter(32, 64, zq_bicubic).row(9), (Ints{3, -1382, 14284, 3943, -461}));
  // With {1, 0} the cubic is a B-spline without negative lobes. The products are 1152, 10026.67,
  // 5162.67 and 42.67; carrying each rounding remainder on to the next gives 10027, 5162 and 43,
  // so the sum remains 16384.
  const double bSpline[] = {1, 0};
  EXPECT_EQ(Filter(32, 64, zq_bicubic, 1, bSpline).row(9), (Ints{3, 1152, 10027, 5162, 43}));
  EXPECT_EQ(Filter(32, 64, zq_raised_cosine).row(21), (Ints{10, 13985, 2399}));

  // Here the step is 65545, so near 65536 that rows take a single sample. Row 6999 follows the
  // last one and repeats sample 6998; its window of four has to end at 7000, so it starts at 6996
  // with the weight in third place.
  const Filter same(7000, 6999, zq_bicubic, 4);
  EXPECT_EQ(same.row(5), (Ints{5, 16384, 0, 0, 0}));
  EXPECT_EQ(same.row(6999), (Ints{6996, 0, 0, 16384, 0}));
  EXPECT_EQ(Filter(8, 8, zq_bicubic, 2).taps, 1);
  EXPECT_EQ(Filter(640, 320, zq_bicubic, 4).taps, 8);
  const double fourLobes[] = {4, NAN};
  EXPECT_EQ(Filter(64, 128, zq_lanczos, 1, fourLobes).taps, 8);
}

// A kernel that is symmetric, and wide enough, has its centre of gravity where the destination sample lies.
TEST(Filter, EveryKernelIsCentredAndSumsToUnity) {
  for (const uint32_t kind : {zq_bilinear, zq_bicubic, zq_area, zq_gauss, zq_sinc, zq_lanczos, zq_spline}) {
    const Filter filter(200, 100, kind);
    ASSERT_EQ(filter.status, 0);
    for (int i = 0; i <= 100; ++i) {
      const Ints row = filter.row(i);
      EXPECT_EQ(std::accumulate(row.begin() + 1, row.end(), 0), 16384);
      EXPECT_TRUE(row[0] >= 0 && row[0] + filter.taps <= 200);
    }
    // Row 50 has its centre at 50.5 * 2 - 0.5 = 100.5 in the source.
    double centre = 0;
    for (int j = 0; j < filter.taps; ++j) centre += (filter.pos[50] + j) * filter.row(50)[1 + j] / 16384.0;
    EXPECT_NEAR(centre, 100.5, 0.01) << kind;
  }
}

TEST(Filter, VectorsAndRefusals) {
  double blur[] = {1, 2, 1}, zeros[] = {0, 0, 0};
  const scaler_vector blurring{blur, 3}, nothing{zeros, 3};
  EXPECT_EQ(Filter(16, 16, zq_bilinear, 1, nullptr, &blurring).row(5), (Ints{4, 4096, 8192, 4096}));
  // Four taps are more than the two samples, so the position is 0 and the last two weights are 0.
  // The quarter for sample 2 falls on sample 1: 8192 + 4096.
  EXPECT_EQ(Filter(2, 2, zq_bilinear, 4, nullptr, &blurring).row(1), (Ints{0, 4096, 12288, 0, 0}));
  // Weights that add up to 0 cannot be scaled to a sum of 16384.
  EXPECT_EQ(Filter(16, 16, zq_bilinear, 1, nullptr, &nothing).status, -1);
  EXPECT_EQ(printedBy([] { EXPECT_EQ(Filter(2400, 8, zq_area, 4).status, -1); }),
            "[Error Scaler: filter needs 300 taps, fewer than 256 allowed\n");
  // No result is compared: the loop passes if building and freeing come to an end with zero,
  // negative, huge and infinite parameters.
  for (const double hostile : {0.0, -3.0, 1e300, -HUGE_VAL}) {
    const double param[] = {hostile, hostile};
    for (const uint32_t kind : {zq_bicubic, zq_raised_cosine, zq_gauss, zq_lanczos}) Filter(40, 24, kind, 4, param);
  }
}

TEST(Filter, HorizontalSumsSaturateAtEveryLength) {
  for (int taps = 1; taps <= 21; ++taps) {
    for (const int width : {1, 7, 8, 37}) {
      // The source holds just the bytes that the last window needs, so reading one more meets the
      // guard page. The coefficients are random 16-bit values, which can push a sum beyond the
      // range of the output.
      const GuardedPlanes memory({{width + taps - 1, 1, 0}, {2 * width * taps, 1, 0}, {2 * width, 1, 0}}, taps);
      const uint8_t *const in = memory.data[0];
      const auto *const coeffs = reinterpret_cast<const int16_t *>(memory.data[1]);
      std::vector<int16_t> pos(width), out(width);
      std::iota(pos.begin(), pos.end(), 0);
      scaler_h_filter(out.data(), width, in, coeffs, pos.data(), taps);
      for (int x = 0; x < width; ++x) {
        const int sum = std::inner_product(in + x, in + x + taps, coeffs + x * taps, 0);
        ASSERT_EQ(out[x], std::clamp(sum >> 7, -32768, 32767)) << taps << " taps, sample " << x;
      }
    }
  }
}

TEST(Vectors, Arithmetic) {
  const Vector a(scaler_vector_fill(2, 1)), ones(scaler_vector_fill(3, 1)), unit(scaler_vector_unit());
  Vector b(scaler_vector_copy(a.get()));
  b->coeff[1] = 2;
  // If the copy shared its numbers with a, this would be {1, 2} * {1, 2} = {1, 4, 4}.
  ASSERT_EQ(scaler_vector_conv(b.get(), a.get()), 0);
  EXPECT_EQ(valuesOf(b.get()), (Doubles{1, 3, 2}));
  // Vectors of unequal length are aligned at their centres, so the 3 becomes 2. The offset of 1
  // then lengthens the vector by 2, which puts the former last value in the middle.
  ASSERT_EQ(scaler_vector_sub(b.get(), unit.get()), 0);
  ASSERT_EQ(scaler_vector_offset(b.get(), 1), 0);
  EXPECT_EQ(valuesOf(b.get()), (Doubles{1, 2, 2, 0, 0}));
  ASSERT_EQ(scaler_vector_add(unit.get(), ones.get()), 0);
  scaler_vector_norm(unit.get(), 1);
  EXPECT_EQ(valuesOf(unit.get()), (Doubles{0.25, 0.5, 0.25}));
  EXPECT_EQ(scaler_vector_offset(unit.get(), INT32_MIN), -1);

  const Vector gauss(scaler_vector_gauss(2, 3));
  ASSERT_EQ(gauss->length, 7);
  EXPECT_NEAR(scaler_vector_total(gauss.get()), 1, 1e-12);
  // Index 1 is 2 away from the centre at index 3, which is one standard deviation.
  EXPECT_NEAR(gauss->coeff[1] / gauss->coeff[3], std::exp(-0.5), 1e-12);
  EXPECT_EQ(scaler_vector_gauss(0, 3), nullptr);
  EXPECT_EQ(scaler_vector_fill(0, 1), nullptr);
}

TEST(Vectors, Presets) {
  ScalerLog log;
  // The luma is sharpened until nothing is left of it.
  scaler_filter *const filter = scaler_filter_preset(1, 0, 0, 1, 0, 1, 0);
  EXPECT_EQ(valuesOf(filter->chroma_h), (Doubles{1, 0, 0}));
  EXPECT_EQ(valuesOf(filter->chroma_v), Doubles{1});
  EXPECT_EQ(log.take(), "1.000 " + std::string(60, ' ') + "|\n0.000 |\n0.000 |\n0.000 |\n");
  // The luma weights add up to 0, so no context can be made. The filter still belongs to the
  // caller, who frees it.
  EXPECT_EQ(contextFor({SCALER_FMT_GRAY8, 8, 8}, {SCALER_FMT_GRAY8, 16, 8}, zq_bilinear, filter), nullptr);
  scaler_filter_free(filter);
  EXPECT_EQ(scaler_filter_preset(0, 1, -1, 0, 0, 0, 0), nullptr);
}

TEST(ScalerMemory, AlignedAndBounded) {
  // A size of 0 still yields a block, unlike the array of no elements at the end.
  for (const uint32_t size : {0, 1, 100}) {
    void *const block = scaler_malloc_zero(size);
    EXPECT_TRUE(block && reinterpret_cast<uintptr_t>(block) % 16 == 0);
    scaler_free(block);
  }
  char *text = scaler_strdup("scaler");
  EXPECT_STREQ(text, "scaler");
  scaler_free_and_null(&text);
  EXPECT_EQ(text, nullptr);
  EXPECT_EQ(scaler_malloc(0x7fffffe0), nullptr);
  // 0x10000 * 0x8000 is 2147483648, one more than an int32_t holds.
  EXPECT_EQ(scaler_malloc_array(0x10000, 0x8000), nullptr);
  EXPECT_EQ(scaler_alloc_array(1, 0), nullptr);
}

}  // namespace
