// The matrix product, feature matching and SURF.
#include <opencv2/imgproc.hpp>

#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// Written as 2.0 / 3 because the integer division 2 / 3 would give 0.
constexpr Limit kTwin = ofPortable(2.0 / 3);

auto product(int m, int k, int n, uint32_t type) {
  // The closure runs after product() has returned, so it copies the sizes. The matrices are made
  // inside it, when the row is measured and not when the table is built.
  return [=](Count &count) {
    // Products of 8-bit values need a wider sum: 256 times 127 x 127 is 4129024, so the output is
    // 32S.
    Matrix a({m, k}, type, -1, 1), b({k, n}, type, -1, 1), c({m, n}, type == KEPO_MATRIX_8S ? KEPO_MATRIX_32S : type);
    zqyra_alg_utils_matrix_multiply_param_tag ctrl{0, 0, 1, 0, {}};
    // One unit is one multiply-add, 16777216 of them for 256 x 256 x 256. The leading 1.0 makes
    // the multiplication one of doubles, which can't overflow an int. The lambda is generic, so
    // the same call fits units of different types.
    count.units(1.0 * m * k * n, [&](auto &unit) { return unit.MatrixMultiply(a, 1, b, 1, c, &ctrl); });
  };
}

const Row products[] = {
    {"product of 32F, 256 x 256 x 256", "multiply-add", atMost(0.42), product(256, 256, 256, KEPO_MATRIX_32F)},
    {"product of 32F, 1 x 32 x 25600", "multiply-add", atMost(0.75), product(1, 32, 25600, KEPO_MATRIX_32F)},
    {"product of 8S, 256 x 256 x 256", "multiply-add", {}, product(256, 256, 256, KEPO_MATRIX_8S)}};

auto match(int queries, int length, int bases, bool euclid) {
  return [=](Count &count) {
    Matrix query({queries, length}, KEPO_MATRIX_32F, -1, 1), base({bases, length}, KEPO_MATRIX_32F, -1, 1);
    Matrix scores({queries, bases}, KEPO_MATRIX_32F);
    zqyra_alg_utils_feature_match_param_tag ctrl{};
    // Each query meets each base in all its elements: 1 x 128 x 4000 makes 512000 pairs.
    count.units(1.0 * queries * length * bases, [&](auto &unit) {
      return euclid ? unit.FeatureMatch_Euclid(query, base, nullptr, scores, &ctrl)
                    : unit.FeatureMatch_Cosdist(query, base, nullptr, scores, &ctrl);
    });
  };
}

// The lengths 18 and 126 and the 4001 bases are not multiples of 4, so work left over after full
// vectors is measured too.
const Row matches[] = {{"cosine match, 1 x 128 against 4000", "element pair", kTwin, match(1, 128, 4000, false)},
                       {"cosine match, 32 x 128 against 1000", "element pair", kTwin, match(32, 128, 1000, false)},
                       {"cosine match, 32 x 18 against 1000", "element pair", kTwin, match(32, 18, 1000, false)},
                       {"cosine match, 15 x 126 against 1000", "element pair", kTwin, match(15, 126, 1000, false)},
                       {"Euclidean match, 1 x 128 against 4000", "element pair", kTwin, match(1, 128, 4000, true)},
                       {"Euclidean match, 1 x 128 against 4001", "element pair", kTwin, match(1, 128, 4001, true)},
                       {"Euclidean match, 32 x 128 against 1000", "element pair", kTwin, match(32, 128, 1000, true)}};

// Blurred noise, which has more keypoints than are asked for.
auto surf(int keypoints) {
  return [=](Count &count) {
    Matrix src({720, 1280}, KEPO_MATRIX_8U), points({keypoints, 7}, KEPO_MATRIX_32F);
    Matrix descriptors({keypoints, 64}, KEPO_MATRIX_32F), coarse({90, 160}, KEPO_MATRIX_8U);
    // The 90 x 160 values are enlarged eight times in each direction. Size and type already fit,
    // so cv::resize fills the memory of src in place.
    cv::resize(coarse.mat, src.mat, src.mat.size(), 0, 0, cv::INTER_CUBIC);
    zqyra_alg_utils_feature_detect_param_tag param{ZQYRA_ALG_UTILS_FEATURE_TYPE_SURF, 0, {}, {{2000, 4, 2, 0, 0}}};
    count.units(720 * 1280, [&](auto &unit) { return unit.FeatureDetect(src, nullptr, points, descriptors, &param); });
  };
}

// Both rows are divided by the same 921600 pixels, so their difference shows what 999 more
// keypoints cost.
const Row surfs[] = {{"SURF of 1280 x 720, 1 keypoint", "pixel", kTwin, surf(1)},
                     {"SURF of 1280 x 720, 1000 keypoints", "pixel", kTwin, surf(1000)}};

}  // namespace
}  // namespace instructions
