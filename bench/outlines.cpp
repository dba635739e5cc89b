// From 20 detections and 32 prototypes of 160 x 160 to their outlines, beside the same steps with OpenCV.
#include <opencv2/imgproc.hpp>

#include "bench/beside_opencv.h"
#include "bench/utility.h"
#include "models/src/common/base_mem.h"
#include "models/src/os/MaskOutliner.h"

using namespace yra::models;

namespace {

constexpr int kObjects = 20, kPlanes = 32, kSide = 160, kWidth = 1920, kHeight = 1080;

// Each object has a wavy disc in a prototype of its own, and a little of all others.
struct Scene {
  // The fixed seed gives the same scene in each process, so that times and areas can be compared
  // between runs.
  Scene() {
    cv::RNG random(1);
    random.fill(prototypes, cv::RNG::UNIFORM, -1, 1);
    random.fill(coefficients, cv::RNG::UNIFORM, -0.02, 0.02);
    for (int k = 0; k < kObjects; ++k) {
      // The centre keeps a radius away from each border, so the boxes stay inside the picture and
      // their corners fit into int16_t.
      const int radius = random.uniform(60, 260), x = random.uniform(radius, kWidth - radius),
                y = random.uniform(radius, kHeight - radius);
      boxes[k] = {{int16_t(x - radius), int16_t(y - radius)}, {int16_t(x + radius), int16_t(y + radius)}};
      // The other 31 prototypes lie within -1 to 1 and have weights up to 0.02. Together they move
      // a value by at most 0.62, which roughens the edge but leaves the disc's inside positive.
      coefficients.at<float>(k, k) = 1;
      for (int cell = 0; cell < kSide * kSide; ++cell) {
        const float dx = cell % kSide - placement.x.cellOf(x), dy = cell / kSide - placement.y.cellOf(y);
        // Whole numbers divide first: a radius of 120 pixels is 10 cells, and so is 130. The wave
        // then takes 0.65 to 0.95 of it in three lobes, 6.5 to 9.5 cells here, which stays inside
        // the box.
        const float edge = radius * kSide / kWidth * (0.8f + 0.15f * std::sin(3 * std::atan2(dy, dx)));
        // Positive inside the edge, 0 on it and negative outside.
        prototypes.at<float>(k, cell) = std::tanh(edge - std::hypot(dx, dy));
      }
    }
  }

  const Placement placement{{{0, 0}, {kWidth - 1, kHeight - 1}}, 1, kSide, kSide};
  cv::Mat prototypes = cv::Mat(kPlanes, kSide *kSide, CV_32F), coefficients = cv::Mat(kObjects, kPlanes, CV_32F);
  zqyra_rect_tag boxes[kObjects];
};

// The area of all outlines, in pixels of the picture.
double withOpenCv(const Scene &scene) {
  // Static, so that only the first call pays for allocating them; two threads must not run this
  // function at once.
  static cv::Mat logits, mask(kSide, kSide, CV_8U), enlarged;
  static std::vector<std::vector<cv::Point>> contours;
  static std::vector<cv::Point> simple;
  const auto &[x, y] = scene.placement;
  // 20 x 32 times 32 x 25600: one row of logits for each object.
  cv::gemm(scene.coefficients, scene.prototypes, 1, cv::noArray(), 0, logits);
  double sum = 0;
  for (int k = 0; k < kObjects; ++k) {
    const auto [ul, lr] = scene.boxes[k];
    const cv::Rect box(cv::Point(x.cellOf(ul.x), y.cellOf(ul.y)), cv::Point(x.cellOf(lr.x), y.cellOf(lr.y)));
    // The mask is shared by all objects and the comparison writes only inside the box, so the last
    // object has to be wiped out first.
    mask = 0;
    cv::compare(logits.row(k).reshape(1, kSide)(box), 0, mask(box), cv::CMP_GT);
    // Cuts out the cells that the picture covers and stretches them to 320 x 320. The grey rim
    // from interpolation counts as object, since findContours takes any value but 0.
    cv::resize(mask(cv::Rect(x.firstCell, y.firstCell, x.cells, y.cells)), enlarged, {2 * kSide, 2 * kSide});
    cv::morphologyEx(enlarged, enlarged, cv::MORPH_CLOSE, cv::Mat::ones(5, 5, CV_8U));
    cv::findContours(enlarged, contours, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_TC89_L1);
    double largest = 0;
    for (const auto &contour : contours) {
      double tolerance = 5;
      // Tries tolerances of 5, 6, 7 and so on until the outline has few enough points.
      do cv::approxPolyDP(contour, simple, tolerance++, false);
      while (simple.size() > MaskOutliner::kMaxPoints);
      largest = std::max(largest, cv::contourArea(simple));
    }
    sum += largest;
  }
  // Each of the 320 x 320 pixels stands for 1920 x 1080 / 102400 = 20.25 pixels of the picture.
  return sum * kWidth * kHeight / (4 * kSide * kSide);
}

double withOutliner(const Scene &scene, MaskOutliner &outliner) {
  FloatBlob blob;
  // Describes the scene's prototypes without copying them. The last list holds the steps in bytes:
  // 3276800 for an image, 102400 for a plane, 640 for a row and 4 for a float.
  static_cast<kepo_data_t &>(blob) = {scene.prototypes.data,
                                      KEPO_MATRIX_32F,
                                      4,
                                      {1, kPlanes, kSide, kSide},
                                      {4 * kPlanes * kSide * kSide, 4 * kSide * kSide, 4 * kSide, 4}};
  double sum = 0;
  for (int k = 0; k < kObjects; ++k) {
    Polygon outline;
    if (outliner.closing_morphology_delete_vertex(scene.coefficients.ptr<float>(k), blob, scene.placement,
                                                  scene.boxes[k], outline) != 0)
      exit(1);
    sum += polygon_abs_area(repairOutline(outline, kWidth, kHeight));
  }
  return sum;
}

}  // namespace

int main() {
  startServices();
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  zqyra_utils_mem_hndl_s *memory = nullptr;
  void *utils = nullptr;
  // The left call must come first, as it supplies the memory handle that the right one takes; ||
  // guarantees that order.
  if (ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&memory) || base_mem_alg_utils_create(&utils, memory, &platform, "bench"))
    return 1;

  const Scene scene;
  MaskOutliner outliner(utils, memory);
  compare(
      "20 outlines, 32 x 160 x 160", [&] { withOutliner(scene, outliner); }, [&] { withOpenCv(scene); });
  // Nearly equal areas show that the two times were for comparable outlines.
  printf("%-36s %7.0f px   OpenCV %7.0f px\n", "their area", withOutliner(scene, outliner), withOpenCv(scene));
}
