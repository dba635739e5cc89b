// The matrix product and its entry point.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Index = Tensor::Index;

struct MatrixMultiplyTest : TensorFixture {
  // The number of results is not passed on: it follows from the longer list of factors, so c must
  // have that many entries. param keeps its values from one call to the next within a test.
  int multiply(std::vector<kepo_matrix_t> a, std::vector<kepo_matrix_t> b, std::vector<kepo_matrix_t> c) {
    return ZQYRA_ALG_Utils_MatrixMultiply(handle, a.data(), a.size(), b.data(), b.size(), c.data(), &param);
  }
  zqyra_alg_utils_matrix_multiply_param_tag param{0, 0, 1, 0, {}};
};

// Bit for bit the plain loop: whole tiles, every remainder of rows, and a K so deep that A needs several blocks.
TEST_F(MatrixMultiplyTest, SumsInAscendingOrderWhateverTheLayout) {
  struct Shape {
    int m, k, n;
  };
  std::uniform_real_distribution<float> values(-1, 1);
  for (const auto [m, k, n] : {Shape{1, 1, 1}, {13, 9, 35}, {2, 3, 16}, {3, 70, 5}, {4, 4, 17}, {11, 5500, 2}}) {
    for (uint32_t form = 0; form < 8; ++form) {
      // Bit 0 of form transposes A, bit 1 transposes B and bit 2 reverses the storage order of all
      // three. Form 5 is a transposed A with a plain B, in reversed order.
      param = {form & 1, form >> 1 & 1, 0.3f, -1.7f, {}};
      const Index order = form & 4 ? Index{1, 0} : Index{0, 1};
      const auto inA = [&](int i, int j) { return param.transA ? Index{j, i} : Index{i, j}; };
      const auto inB = [&](int i, int j) { return param.transB ? Index{j, i} : Index{i, j}; };
      Tensor a(inA(m, k), KEPO_MATRIX_32F, order), b(inB(k, n), KEPO_MATRIX_32F, order),
          c({m, n}, KEPO_MATRIX_32F, order);
      for (Tensor *tensor : {&a, &b, &c}) tensor->forEach([&](const Index &at) { tensor->set(at, values(random)); });
      Values expected;
      // This must run before the call, which overwrites c. Each fma rounds once, and beta * c is
      // rounded before alpha * sum joins it, so another grouping could change the last bit. depth
      // copies k because a lambda cannot capture a structured binding before C++20.
      c.forEach([&, depth = k](const Index &at) {
        float sum = 0;
        for (int i = 0; i < depth; ++i) sum = std::fma(a.at(inA(at[0], i)), b.at(inB(i, at[1])), sum);
        expected.push_back(std::fma(param.alpha, sum, param.beta * c.at(at)));
      });
      ASSERT_EQ(multiply({a}, {b}, {c}), 0);
      EXPECT_EQ(c.stored(), expected) << m << " x " << k << " x " << n << ", form " << form;
    }
  }
}

TEST_F(MatrixMultiplyTest, IntegersRoundAwayFromZeroAndSaturate) {
  Tensor a({1, 2}, {1, 5}, KEPO_MATRIX_8S), b({2, 4}, {0, 0, 0, 0, -80, 120, 1, -1}, KEPO_MATRIX_8S);
  Tensor bytes({1, 4}, KEPO_MATRIX_8S), words({1, 4}, {1, 2, 3, 4}, KEPO_MATRIX_32S);
  param.alpha = 0.5f;
  ASSERT_EQ(multiply({a}, {b}, {bytes}), 0);
  // The sums are -400, 600, 5 and -5. Halved they are -200, 300, 2.5 and -2.5, which saturate or
  // round to these values.
  EXPECT_EQ(bytes.stored(), (Values{-128, 127, 3, -3}));
  param.beta = 10;
  ASSERT_EQ(multiply({a}, {b}, {words}), 0);
  // Ten times the old value is added before rounding: -2.5 + 40 = 37.5 gives 38, where rounding
  // first would give 37.
  EXPECT_EQ(words.stored(), (Values{-190, 320, 33, 38}));
  param.alpha = 1e8f;
  ASSERT_EQ(multiply({a}, {b}, {words}), 0);
  EXPECT_EQ(words.stored({0, 0}), INT32_MIN);
  EXPECT_EQ(words.stored({0, 1}), INT32_MAX);
}

TEST_F(MatrixMultiplyTest, ActiveRowsOnlyAndAResultThatIsNotRead) {
  for (const uint32_t transposed : {0, 1}) {
    Tensor a(transposed ? Index{1, 4} : Index{4, 1}, {1, 2, 3, 4}), b({1, 2}, {10, 100}), c({4, 2});
    // With beta at 0 the old result must not be read at all, since 0 * NaN is still NaN. The
    // active rows of c start with NaN and infinity to show this.
    c.assign({7, 7, kNan, kInfinity, kNan, 7, 7, 7});
    // Picks 3 and 4 along the rows of the product's left factor, which is dimension 1 when A is
    // stored transposed.
    a.activate(transposed, 2, 2);
    c.activate(0, 1, 2);
    param.transA = transposed;
    ASSERT_EQ(multiply({a}, {b}, {c}), 0);
    EXPECT_EQ(c.stored(), (Values{7, 7, 30, 300, 40, 400, 7, 7}));
    // Calls the entry point directly because the vectors that multiply() takes would allocate.
    expectNoAllocationOnceWarm(
        [&] { return ZQYRA_ALG_Utils_MatrixMultiply(handle, a.list(), 1, b.list(), 1, c.list(), &param); });
  }
}

TEST_F(MatrixMultiplyTest, OneFactorServesAllAndAPairOfWrongTypesIsLeftOut) {
  Tensor two({1, 1}, std::vector<float>{2}), three({1, 1}, std::vector<float>{3}), c({1, 1}), d({1, 1});
  Tensor bytes({1, 1}, KEPO_MATRIX_8S);
  ASSERT_EQ(multiply({two}, {two, three}, {c, d}), 0);
  EXPECT_EQ(Values({c.at({0, 0}), d.at({0, 0})}), (Values{4, 6}));
  ASSERT_EQ(multiply({two, three}, {three}, {c, d}), 0);
  EXPECT_EQ(Values({c.at({0, 0}), d.at({0, 0})}), (Values{6, 9}));
  // Float factors with an 8S result are skipped and logged, yet the second pair is still computed,
  // 2 * 2 = 4, and the status reports the failure.
  EXPECT_EQ(multiply({two, two}, {three, two}, {bytes, d}), -1);
  EXPECT_TRUE(logged("Data type not supported: 5 5 1\n"));
  EXPECT_EQ(Values({bytes.stored({0, 0}), d.at({0, 0})}), (Values{0, 4}));
}

TEST_F(MatrixMultiplyTest, Refusals) {
  Tensor a({2, 3}), b({3, 4}), c({2, 4}), square({3, 3}), tall({3, 4}), line({3});
  EXPECT_EQ(refusal(multiply({a, a}, {b, b, b}, {c, c, c})), "numA == 1 || numB == 1 || numA == numB");
  EXPECT_EQ(refusal(multiply({a}, {line}, {c})), "KEPO_Matrix_Ndims(matB[0]) == 2");
  EXPECT_EQ(refusal(multiply({a, nullptr}, {b}, {c, c})), "KEPO_Matrix_Is_Valid(matA[ia])");
  EXPECT_EQ(refusal(multiply({a}, {b}, {tall})), "lenC == lenA");
  tall.activate(0, 0, 2);
  EXPECT_EQ(refusal(multiply({a}, {b}, {tall})), "(ctrl->transA == 0 ? rowA : colA) == rowC");
  EXPECT_EQ(refusal(multiply({a}, {square}, {c})), "(ctrl->transB == 0 ? colB : rowB) == colC");
  EXPECT_EQ(refusal(multiply({a}, {c}, {c})), "(ctrl->transA == 0 ? colA : rowA) == (ctrl->transB == 0 ? rowB : colB)");
  // The shapes fit, 2 x 3 times 3 x 3 into 2 x 3, so only the shared matrix can be the reason.
  EXPECT_EQ(refusal(multiply({a}, {square}, {a})), "matC[i] != matA[ia] && matC[i] != matB[ib]");
  // The ranges set from here on are not undone. c is still narrowed when b is, and b when a is, so
  // the messages also fix the order: A is checked before B, and B before the start of C.
  c.activate(1, 1, 3);
  EXPECT_EQ(refusal(multiply({a}, {b}, {c})), "startC == 0");
  b.activate(1, 0, 3);
  EXPECT_EQ(refusal(multiply({a}, {b}, {c})), "length == colB");
  a.activate(1, 1, 2);
  EXPECT_EQ(refusal(multiply({a}, {b}, {c})), "length == colA");
  param.transA = param.transB = 1;
  EXPECT_EQ(refusal(multiply({a}, {b}, {c})), "lenB == colB");
  param.reserved[2] = 1;
  EXPECT_EQ(refusal(multiply({a}, {b}, {c})), "ctrl->reserved[i] == 0");
}

TEST_F(MatrixMultiplyTest, SurvivesAnyNumbers) {
  for (const uint32_t type : {KEPO_MATRIX_32F, KEPO_MATRIX_8S, KEPO_MATRIX_32S}) {
    const uint32_t factors = type == KEPO_MATRIX_32F ? type : KEPO_MATRIX_8S;
    Tensor a({7, 5}, factors), b({5, 19}, factors), c({7, 19}, type);
    // -3e38 is close to the lowest float, so products overflow. Only the status is checked, and
    // the tensors are refilled each time because c was overwritten.
    for (const float factor : {kNan, kInfinity, -3e38f, 1.0f}) {
      for (Tensor *tensor : {&a, &b, &c}) spoil(*tensor);
      param.alpha = param.beta = factor;
      EXPECT_EQ(multiply({a}, {b}, {c}), 0);
    }
  }
}

}  // namespace
