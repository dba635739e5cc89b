// What holds for all filters: hostile arguments do no harm, a failure of the chip is reported, and a second call
// allocates nothing.
#include <deque>

#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

// The arguments of all calls: as given, or each now and then a hostile one.
struct Robustness : FilterFixture {
  static constexpr int kRows = 8, kCols = 12;

  // About one draw in eight is bad, and none is unless hostile is set. Without it a call gets the
  // same good arguments each time.
  bool spoils() { return hostile && random() % 8 == 0; }
  template <class T, size_t kCount>
  T anyOf(const T (&choices)[kCount]) {
    return choices[random() % kCount];
  }
  // The choices cover zero, small odd and even sizes, negative values, and the ends of int32_t,
  // where sums and products overflow.
  int32_t n(int32_t good) {
    return spoils() ? anyOf({0, 1, 2, 3, 4, 7, 11, -1, 256, 8192, INT32_MAX, INT32_MIN}) : good;
  }
  // Drawn by n(), so -1 turns into 4294967295 and INT32_MIN into 2147483648.
  uint32_t u(uint32_t good) { return n(good); }
  // 3e38 and -3e9 are finite but outside int32_t, so converting them without a clamp would be
  // undefined, as it is for infinity and NaN.
  float f(float good) { return spoils() ? anyOf({0.f, -1.f, 0.3f, 300.f, 3e38f, -3e9f, kInfinity, kNan}) : good; }
  // The result serves as a list of one matrix, which fits the counts of 1 in the calls. It points
  // into a tensor of the fixture.
  kepo_matrix_t *m(Tensor &good) { return spoils() ? odd[random() % odd.size()].list() : good.list(); }

  // Fills odd with matrices that differ from the good ones in one respect at a time or in several:
  // nine types at the usual size, six other shapes in two types each, and two unusual layouts.
  Robustness() {
    for (const uint32_t type : {k8U, k8S, k16U, k16S, k32S, k32F, k64F, k16F, uint32_t{KEPO_MATRIX_8UC3}}) {
      odd.emplace_back(Ints{kRows, kCols}, type);
    }
    for (const Ints &sizes : {Ints{1, 1}, {kRows, 1}, {2, kCols}, {5}, {2, kRows, kCols}, {1, 2, 3, 4}}) {
      for (const uint32_t type : {k8U, k32F}) odd.emplace_back(sizes, type);
    }
    // The usual size and type, but stored column by column.
    odd.emplace_back(Ints{kRows, kCols}, k8U, Ints{1, 0});
    // Elements are 4 apart and rows 4 * 12 = 48, so a gap follows each 16-bit element. Code that
    // walks along a row as if it were a dense array would read the wrong values.
    odd.emplace_back(Ints{kRows, kCols}, k16S, Tensor::Steps{{4 * kCols, 4}});
    for (Tensor &tensor : odd) scatter(tensor, -50, 100);
    scatter(a, 0, 255);
    // b is used as a mask, hence its values of 0 and 1.
    scatter(b, 0, 1);
  }

  bool hostile = false;
  // A deque does not move its elements when it grows at the end, so tensors can be constructed in
  // place and stay there.
  std::deque<Tensor> odd;
  Tensor a{{kRows, kCols}, k8U}, b{{kRows, kCols}, k8U}, out{{kRows, kCols}, k8U}, shorts{{kRows, kCols}, k16S};
  Tensor words{{kRows, kCols}, k16U}, ints{{kRows, kCols}, k32S}, lut{{256}, k8U}, bins{{256}, k32S}, labels{{2}, k8U};
  Tensor maps{{1, 2, 3, 4}}, results{{1, 1, 3, 4}}, taps{{1, 2, 3, 4}};
  Array<zqyra_alg_utils_CCL_output_label_info_t> stats{3};
  const Floats weights = Floats(225, 1);
  const std::vector<uint16_t> disparities = std::vector<uint16_t>(4096, 40);
  // LineDetect is given no length for this array. It writes two floats per line, and the 96
  // elements of ints have room for 24 lines of four coordinates, so 48 floats are enough.
  Floats polar = Floats(kRows * kCols, 0);

  using Call = std::function<int()>;
  // Built anew for each call, so that hostile values are drawn afresh. The values are positional
  // and must follow the order of the declaration.
  zqyra_alg_utils_blur_param_tag blurParam() { return {weights.data(), u(3), n(3), n(3), n(1), n(1), n(9), 1, {}}; }
  // An entry sets up its own arguments and can be run again and again. Unless hostile is set it
  // has to return 0, because the test of the failing chip starts from a call that works. Adding an
  // entry here subjects it to all tests that loop over the list.
  const std::vector<Call> calls = {
      [&] {
        auto p = blurParam();
        // In hostile rounds the regular destination is the source itself, so blurring in place is
        // tried too.
        return ZQYRA_ALG_Utils_Blur(handle, m(a), 1, m(hostile ? a : out), &p);
      },
      [&] {
        zqyra_alg_utils_medianblur_param_tag p{nullptr, 2, n(3), n(5), n(1), n(-1), {}};
        return ZQYRA_ALG_Utils_MedianBlur(handle, m(a), 1, m(a), &p);
      },
      [&] {
        zqyra_alg_utils_sobel_param_tag p{n(31), f(1), f(0), u(4)};
        return ZQYRA_ALG_Utils_Sobel(handle, m(a), 1, m(shorts), n(1), n(0), &p);
      },
      [&] {
        auto blur = blurParam();
        zqyra_alg_utils_laplace_param_tag p{n(3), f(1), f(0), u(2)};
        return ZQYRA_ALG_Utils_LoG(handle, m(a), 1, m(out), m(shorts), &blur, &p);
      },
      [&] {
        zqyra_alg_utils_canny_param_tag p{f(5), f(90), n(5), n(1)};
        return ZQYRA_ALG_Utils_Canny(handle, m(a), 1, m(out), &p);
      },
      [&] {
        zqyra_alg_utils_mag_and_ang_param_tag p{0, 0, n(3), u(1), u(1)};
        return ZQYRA_ALG_Utils_MagAndAng(handle, m(a), 1, m(words), m(out), &p);
      },
      [&] {
        zqyra_alg_utils_conv2d_param_tag p{n(1), n(1), n(1), n(1), n(1), n(1), n(1), {}};
        return ZQYRA_ALG_Utils_Convolution2D(handle, *m(maps), *m(results), *m(taps), nullptr, nullptr, &p);
      },
      [&] {
        zqyra_alg_utils_arithmetic_param_tag p{hostile ? static_cast<uint32_t>(random() % 13) : 0, f(1), f(0), {}};
        // One draw serves both sources and, unless spoiled, the destination. Separate draws would
        // seldom agree in size and type, and fewer hostile calls would get past the checks.
        kepo_matrix_t *const both = m(a);
        return ZQYRA_ALG_Utils_Arithmetic(handle, both, spoils() ? m(b) : both, 1, spoils() ? m(out) : both, &p);
      },
      [&] {
        zqyra_alg_utils_thresh_param_tag p{u(6), f(9), f(3), f(0), f(1), f(2), {}};
        return ZQYRA_ALG_Utils_Thresh(handle, m(a), m(out), 1, &p);
      },
      [&] {
        zqyra_alg_utils_linear_mapping_param_tag p{f(1), f(9), 0, u(2), {}};
        return ZQYRA_ALG_Utils_LinearMapping(handle, m(a), 1, m(b), 1, m(out), &p);
      },
      [&] {
        zqyra_alg_utils_linear_mapping_param_tag p{f(1), f(9), u(3), 0, {}};
        return ZQYRA_ALG_Utils_LinearMapping(handle, m(shorts), 1, nullptr, 0, m(out), &p);
      },
      [&] { return ZQYRA_ALG_Utils_LutMapping(handle, m(a), 1, m(b), 1, m(out), *m(lut)); },
      [&] { return ZQYRA_ALG_Utils_MaskHideOut(handle, m(a), 1, *m(b), m(out), m(b), 1, nullptr, 0, *m(labels)); },
      [&] {
        zqyra_alg_utils_calchist_info_tag p{u(1), u(2), {}};
        return ZQYRA_ALG_Utils_CalcHist(handle, m(a), 1, m(b), 1, m(bins), &p);
      },
      [&] {
        zqyra_alg_utils_CLAHE_param_tag p{n(0), n(255), u(12), u(2), u(100), f(2), {}};
        return ZQYRA_ALG_Utils_CLAHE(handle, m(a), 1, m(out), &p);
      },
      [&] { return ZQYRA_ALG_Utils_Integral(handle, m(a), 1, m(ints), spoils() ? m(ints) : nullptr, nullptr); },
      [&] { return ZQYRA_ALG_Utils_CCL(handle, m(b), 1, n(4), n(1), n(9), m(ints), stats.list()); },
      [&] {
        zqyra_alg_utils_line_detect_info_param_tag p{u(0), u(9), 0, polar.data()};
        return ZQYRA_ALG_Utils_LineDetect(handle, *m(a), *m(ints), &p);
      },
      [&] {
        zqyra_alg_utils_clip_rectangle_param_tag p{n(-3), n(4), u(4), {}};
        // The cast keeps the low 16 bits: 8192 stays as it is, INT32_MAX becomes -1 and INT32_MIN
        // becomes 0.
        const auto corner = [&](int good) { return static_cast<int16_t>(n(good)); };
        zqyra_rect_tag rect{{corner(0), corner(0)}, {corner(5), corner(1)}};
        return ZQYRA_ALG_Utils_ClipRectangle(handle, m(a), 1, m(out), &rect, 1, &p, 1);
      },
      [&] {
        zqyra_alg_utils_datascatter_param_tag p{f(1), f(0), f(0), {}};
        return ZQYRA_ALG_Utils_DataScatter(handle, m(a), 1, m(out), nullptr, nullptr, &p);
      },
      [&] {
        // The last two arrays are matrices stored by rows: a 3 x 3 one with 0.01, 0.01 and 1 on
        // its diagonal, and a 3 x 4 one with 1 at indices 0, 5 and 10, an identity without
        // translation.
        zqyra_alg_utils_stereo_mapping_param_tag p{n(6),
                                                   n(4),
                                                   u(9),
                                                   u(9),
                                                   n(4),
                                                   f(1),
                                                   f(1),
                                                   f(0),
                                                   f(0),
                                                   f(0),
                                                   f(0),
                                                   f(9),
                                                   f(1),
                                                   f(0),
                                                   f(0),
                                                   f(1),
                                                   f(1),
                                                   0,
                                                   0,
                                                   {f(0.01), 0, 0, 0, f(0.01), 0, 0, 0, f(1)},
                                                   {f(1), 0, 0, 0, 0, f(1), 0, 0, 0, 0, f(1), 0}};
        return ZQYRA_ALG_Utils_StereoMapping(handle, *m(shorts), *m(a), *m(a), *m(ints), a, disparities.data(), &p);
      }};
};

TEST_F(Robustness, HostileArgumentsAreServedOrRefused) {
  hostile = true;
  // Keeps what the calls print out of the test's output. Up to the release below there are EXPECTs
  // but no ASSERT, which would return with stdout still captured.
  testing::internal::CaptureStdout();
  for (size_t k = 0; k < calls.size(); ++k) {
    int served = 0;
    for (int round = 0; round < 150; ++round) {
      const int status = calls[k]();
      EXPECT_TRUE(status <= 0 && status >= -3) << "call " << k << ": " << status;
      served += status == 0;
    }
    // Otherwise the test would also pass if everything were refused. A call with ten arguments
    // stays wholly good in (7/8)^10 = 26% of the rounds, about 39 of 150, and bad values that do
    // no harm add to that.
    EXPECT_GT(served, 15) << "call " << k;
    log.take();
  }
  testing::internal::GetCapturedStdout();
}

TEST_F(Robustness, AWarmCallAllocatesNothing) {
  for (size_t k = 0; k < calls.size(); ++k) {
    SCOPED_TRACE(k);
    // hostile is false here, so the repeated call has the same sizes as the first and can live on
    // the memory kept from it.
    expectNoAllocationOnceWarm(calls[k]);
  }
}

TEST_F(Robustness, AnAccessThatFailsFailsTheCall) {
  for (size_t k = 0; k < calls.size(); ++k) {
    ASSERT_EQ(calls[k](), 0);  // a chip that fails would not take back scratch memory that has become too small
    // Lets the first good calls of the chip succeed and the rest fail, with one more success per
    // round, until a round sees no failure. If a filter needs 5 calls, the rounds 0 to 4 must fail
    // and round 5 ends the loop. failed starts at 1 to let the first round in.
    for (uint32_t good = 0, failed = 1; failed != 0; ++good) {
      for (Tensor *const tensor :
           {&a, &b, &out, &shorts, &words, &ints, &lut, &bins, &labels, &maps, &results, &taps}) {
        // Comes before failCalls(), as it would otherwise be hit by the failures itself. It is
        // repeated in each round because the previous call has used the tensors.
        ASSERT_EQ(KEPO_Matrix_Write_HW(*tensor), 0);
      }
      nvt_host::reset();
      nvt_host::failCalls(nullptr, good, UINT32_MAX);
      const int status = calls[k]();
      // Has to be read before reset(), which ends the injected failures.
      failed = nvt_host::failedCalls();
      nvt_host::reset();
      // Checks both directions: a failure of the chip must not be swallowed, and a call without
      // one must succeed.
      ASSERT_EQ(status < 0, failed != 0) << "call " << k << " after " << good << " good calls of the chip";
    }
  }
}

TEST_F(Robustness, OperationsThatNoUnitHasFailAfterTheirChecks) {
  zqyra_alg_utils_gmm2_ive_param_tag param{};
  const auto gmm = [&] {
    return ZQYRA_ALG_Utils_GMM2_IVE(handle, a.list(), words.list(), 1, b.list(), out.list(), out.list(), stats.list(),
                                    &param);
  };
  // model_num is 0 from the initialization and is refused. With 1 the arguments pass, and the -1
  // below comes from the operation itself.
  EXPECT_EQ(refusal(gmm()), "(ctrl->model_num >= 1 || ctrl->model_num >= 5)");
  param.model_num = 1;
  EXPECT_EQ(gmm(), -1);
  const kepo_image_t none = nullptr;
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_ImageFeaturePointMatch(handle, &none, &none, nullptr, nullptr)),
            "KEPO_Image_Is_Valid(*src1)");
}

TEST_F(Robustness, TheYuvReorderNeedsWholeBlocks) {
  // 7 rows fail the test for even sizes. 6 x 6 passes it but has 6 % 4 = 2 columns left over, so
  // it reaches the second check.
  Tensor oddRows({7, 4}, k8U), narrow({6, 6}, k8U);
  EXPECT_EQ(ZQYRA_ALG_Utils_CustomYuvReorder(handle, oddRows.list(), 1), -2);
  EXPECT_TRUE(logged("src_ws:4 or src_h:7 not Aligned(2), Invalid!, i: 0"));
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_CustomYuvReorder(handle, narrow.list(), 1)),
            "KEPO_Matrix_Cols(src_mat[i]) % 4 == 0");
}

}  // namespace
