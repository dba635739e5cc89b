// The matrix product beside OpenCV's, of whose time a quarter is meant for 512 x 512; transposition and conversion into
// another storage order beside memcpy; and the operations on class scores. Each goes through its checked entry point.
#include <chrono>
#include <cstdio>
#include <cstring>
#include <opencv2/core.hpp>
#include <vector>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "bench/utility.h"

namespace {

using Sizes = std::vector<int32_t>;

// Numbers from -1 to 1, or their bits.
struct Matrix {
  // The memory is always that of 32-bit floats, whatever the type, so narrower elements use only
  // its first part: labels of 8U fill a quarter. Without an order no steps are passed. The handle
  // refers to the memory of values and does not copy it.
  explicit Matrix(const Sizes &sizes, uint32_t type = KEPO_MATRIX_32F, const int32_t *order = nullptr)
      : values(static_cast<int>(sizes.size()), sizes.data(), CV_32F) {
    cv::randu(values, -1, 1);
    int32_t steps[KEPO_MATRIX_MAX_DIMS];
    if (order) KEPO_Matrix_CalcSteps(steps, sizes.data(), order, type, sizes.size());
    KEPO_Matrix_Create2(&handle, sizes.size(), sizes.data(), order ? steps : nullptr, type, values.data, nullptr,
                        KEPO_BUFFER_F_PTR);
  }
  ~Matrix() { KEPO_Matrix_Destroy(handle); }
  // A copy would hold the same handle, and both destructors would destroy it.
  Matrix(const Matrix &) = delete;
  Matrix &operator=(const Matrix &) = delete;

  cv::Mat values;
  kepo_matrix_t handle = nullptr;
};

// The best of half a second of runs, in milliseconds. A run answers its status.
template <class F>
double best(F run) {
  using Clock = std::chrono::steady_clock;
  // Starts far above any expected run, so that the first run replaces it.
  std::chrono::duration<double, std::milli> shortest = std::chrono::hours(1);
  for (const auto end = Clock::now() + std::chrono::milliseconds(500); Clock::now() < end;) {
    const auto begin = Clock::now();
    if (run() != 0) exit(1);
    // The type is spelled out because the clock's difference is in whole ticks while shortest is
    // in fractional milliseconds, and min could not deduce one type from the two.
    shortest = std::min<decltype(shortest)>(shortest, Clock::now() - begin);
  }
  return shortest.count();
}

// The last figure is our time over the other's, so below 1 means that ours is faster.
void compare(const char *what, double ours, const char *other, double theirs) {
  printf("%-44s %8.3f ms beside %-6s %8.3f ms: %5.2f times\n", what, ours, other, theirs, ours / theirs);
}

void measureProduct(void *handle, const char *what, int m, int k, int n, uint32_t transB) {
  // With transB the second matrix is stored turned: for 1 x 512 x 2000 it has 2000 rows of 512,
  // and the product still has 1 x 2000 elements.
  Matrix a({m, k}), b(transB ? Sizes{n, k} : Sizes{k, n}), c({m, n});
  zqyra_alg_utils_matrix_multiply_param_tag param{0, transB, 1, 0, {}};
  cv::Mat theirs;
  compare(what,
          best([&] { return ZQYRA_ALG_Utils_MatrixMultiply(handle, &a.handle, 1, &b.handle, 1, &c.handle, &param); }),
          "gemm", best([&] {
            cv::gemm(a.values, b.values, 1, cv::noArray(), 0, theirs, transB ? cv::GEMM_2_T : 0);
            return 0;
          }));
  // Compares the results that the last runs left behind, so that a fast but wrong product ends the
  // program instead of giving a good figure. The limit is on the largest single difference.
  if (cv::norm(c.values, theirs, cv::NORM_INF) > 1e-3) exit(1);
}

// The yardstick is a copy of as many floats as the source has elements, even if those are
// narrower. For 1 x 144 x 80 x 80 of 16S that is 3686400 bytes, twice the source's data but
// exactly the size of the 32F result.
template <class F>
void besideCopy(const char *what, const Matrix &src, F run) {
  // Cloning allocates and fills the target beforehand, so that memcpy is not charged for fresh
  // pages.
  cv::Mat copy = src.values.clone();
  compare(what, best(run), "memcpy", best([&] {
            memcpy(copy.data, src.values.data, copy.total() * sizeof(float));
            return 0;
          }));
}

void measureTranspose(void *handle, const char *what, const Sizes &sizes, const std::vector<uint32_t> &axis) {
  // Axis i of the result is axis[i] of the source: {1, 80, 80, 144} with {0, 3, 1, 2} gives {1,
  // 144, 80, 80}. Four axes are required.
  Matrix src(sizes), dst({sizes[axis[0]], sizes[axis[1]], sizes[axis[2]], sizes[axis[3]]});
  besideCopy(what, src, [&] { return ZQYRA_ALG_Utils_TransPose(handle, &src.handle, 1, &dst.handle, axis.data()); });
}

// The sizes are given channels first for both matrices; only the source's steps differ, which put
// the channels of a cell side by side. Its integers are the bits of random floats, which is
// harmless because any bit pattern is a valid integer.
void measureConversion(void *handle, const char *what, const Sizes &sizes, uint32_t type) {
  static constexpr int32_t kChannelsLast[] = {0, 2, 3, 1};
  Matrix src(sizes, type, kChannelsLast), dst(sizes);
  besideCopy(what, src, [&] { return ZQYRA_ALG_Utils_DataTypeConvert(handle, &src.handle, 1, &dst.handle); });
}

void measureScores(void *handle) {
  // The labels lack the axis of 21 planes, over which the maximum is sought.
  Matrix planes({1, 21, 256, 256}), labels({1, 256, 256}, KEPO_MATRIX_8U), scores({64, 1000}), shares({64, 1000});
  besideCopy("arg-max of 21 planes of 256 x 256", planes,
             [&] { return ZQYRA_ALG_Utils_ArgMax(handle, &planes.handle, 1, &labels.handle, 1); });
  for (const auto &[what, mode] : {std::pair{"softmax of 64 x 1000, exact", ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF},
                                   {"softmax of 64 x 1000, by squaring", ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256},
                                   {"softmax of 64 x 1000, by bits", ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2}}) {
    // mode is captured by a copy of its own, since a structured binding cannot be captured by
    // reference before C++20.
    besideCopy(what, scores, [&, mode = mode] {
      return ZQYRA_ALG_Utils_Approximate_SoftMax(handle, &scores.handle, 1, &shares.handle, 1, mode);
    });
  }
}

}  // namespace

int main() {
  // One handle serves all the measurements, and its destruction gives the program's exit status.
  void *const handle = startPortableUnit();
  measureProduct(handle, "product 512 x 512 x 512", 512, 512, 512, 0);
  measureProduct(handle, "product 20 x 32 x 25600 (masks)", 20, 32, 25600, 0);
  measureProduct(handle, "product 1 x 512 x 2000 (a gallery's rows)", 1, 512, 2000, 1);
  measureTranspose(handle, "1 x 80 x 80 x 144 to channels first", {1, 80, 80, 144}, {0, 3, 1, 2});
  measureTranspose(handle, "1 x 144 x 80 x 80 to channels last", {1, 144, 80, 80}, {0, 2, 3, 1});
  measureTranspose(handle, "1 x 160 x 160 x 32 to channels first", {1, 160, 160, 32}, {0, 3, 1, 2});
  measureTranspose(handle, "1 x 32 x 160 x 160 to channels last", {1, 32, 160, 160}, {0, 2, 3, 1});
  measureTranspose(handle, "1 x 3 x 640 x 640 to channels last", {1, 3, 640, 640}, {0, 2, 3, 1});
  measureTranspose(handle, "1 x 1 x 1024 x 1024 turned", {1, 1, 1024, 1024}, {0, 1, 3, 2});
  measureConversion(handle, "1 x 80 x 80 x 144 of Q12 to 32F planes", {1, 144, 80, 80}, KEPO_MATRIX_32S_Q12);
  measureConversion(handle, "1 x 80 x 80 x 144 of 16S to 32F planes", {1, 144, 80, 80}, KEPO_MATRIX_16S);
  measureScores(handle);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
