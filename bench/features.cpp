// A search of a large gallery beside memchr through as many bytes, of whose time twice is meant; and the detectors at
// two picture sizes, whose cost for each pixel shall not grow. Each goes through its checked entry point.
#include <chrono>
#include <cstdio>
#include <cstring>
#include <opencv2/imgproc.hpp>

#include "algutils/include/kepo_owner.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "bench/utility.h"

namespace {

// OpenCV's codes of these types are the same.
struct Matrix {
  Matrix(const std::vector<int> &sizes, uint32_t type) : values(sizes, type, cv::Scalar(0)) {
    KEPO_Matrix_Create2(handle.slot(), sizes.size(), sizes.data(), nullptr, type, values.data, nullptr,
                        KEPO_BUFFER_F_PTR);
  }
  operator kepo_matrix_t() const { return handle; }

  cv::Mat values;
  yra::OwnedMatrix handle;
};

// The best of a second of runs, and of three at least, in milliseconds. A run answers its status.
template <class F>
double best(F run) {
  using Clock = std::chrono::steady_clock;
  std::chrono::duration<double, std::milli> shortest = std::chrono::hours(1);
  const auto end = Clock::now() + std::chrono::seconds(1);
  for (int runs = 0; runs < 3 || Clock::now() < end; ++runs) {
    const auto begin = Clock::now();
    if (run() != 0) exit(1);
    shortest = std::min<decltype(shortest)>(shortest, Clock::now() - begin);
  }
  return shortest.count();
}

void measureSearch(void *handle) {
  constexpr int kRows = 100000, kLength = 128;
  Matrix rows({kRows, kLength}, KEPO_MATRIX_32F), query({1, kLength}, KEPO_MATRIX_32F);
  Matrix scores({10}, KEPO_MATRIX_32F), indices({10}, KEPO_MATRIX_32S);
  cv::randu(rows.values, -0.1, 0.1);
  cv::randu(query.values, -0.1, 0.1);
  zqyra_alg_utils_feature_match_create_param_tag param{0, kLength, KEPO_MATRIX_32F, 0, kRows};
  FeatureMatchHandle *gallery = nullptr;
  if (ZQYRA_ALG_Utils_FeatureMatch_Create(&gallery, &param, handle) != 0) exit(1);
  if (ZQYRA_ALG_Utils_FeatureMatch_AddBase(gallery, rows, kRows, nullptr) != 0) exit(1);
  zqyra_alg_utils_feature_match_param_tag ctrl{};
  const double search = best([&] {
    return ZQYRA_ALG_Utils_FeatureMatch_Search(gallery, query, nullptr, scores.handle.slot(), indices.handle.slot(),
                                               &ctrl, 10, 0);
  });
  ZQYRA_ALG_Utils_FeatureMatch_Destroy(gallery);

  constexpr size_t kBytes = sizeof(float) * kRows * kLength;
  memset(rows.values.data, 1, kBytes);
  const double scan = best([&] { return memchr(rows.values.data, 2, kBytes) != nullptr; });
  printf("one query against 100,000 rows of 128 floats %8.3f ms beside memchr %8.3f ms: %5.2f times\n", search, scan,
         search / scan);
}

// The picture is enlarged noise, so the keypoints are about as dense at either size. SURF describes them all.
void measureDetector(void *handle, int type, int width, int height) {
  const bool isOrb = type == ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB;
  Matrix picture({height, width}, KEPO_MATRIX_8U), keypoints({50000, 7}, KEPO_MATRIX_32F);
  Matrix descriptors({50000, isOrb ? 32 : 64}, isOrb ? KEPO_MATRIX_8U : KEPO_MATRIX_32F);
  cv::Mat noise(height / 10, width / 10, CV_8U);
  cv::randu(noise, 0, 256);
  cv::resize(noise, picture.values, picture.values.size(), 0, 0, cv::INTER_CUBIC);
  zqyra_alg_utils_feature_detect_param_tag param{type, 0, {}, {{5000, 4, 2, 0, 0}}};
  if (isOrb) param.orb = {};
  const double time =
      best([&] { return ZQYRA_ALG_Utils_FeatureDetect(handle, picture, nullptr, keypoints, descriptors, &param); });
  int32_t start = 0, count = 0;
  KEPO_Matrix_GetActiveRange(keypoints, 0, &start, &count);
  printf("%-4s of %4d x %4d, %5d keypoints %8.3f ms: %5.1f ns for each pixel\n", isOrb ? "ORB" : "SURF", width, height,
         count, time, time * 1e6 / (width * height));
}

}  // namespace

int main() {
  void *const handle = startPortableUnit();
  measureSearch(handle);
  for (const int type : {ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF, ZQYRA_ALG_UTILS_FEATURE_TYPE_ORB}) {
    measureDetector(handle, type, 1920, 1080);
    measureDetector(handle, type, 3840, 2160);
  }
  return ZQYRA_ALG_Utils_Destroy(handle);
}
