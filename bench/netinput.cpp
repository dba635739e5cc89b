// A camera picture made into a network's input, beside the same work in OpenCV, on one thread: 1920 x 1080 in NV12
// becomes 640 x 640 floats for each of red, green and blue; it keeps its shape on grey and is normalised.
#include <algorithm>
#include <cstdio>
#include <opencv2/imgproc.hpp>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "bench/beside_opencv.h"
#include "bench/utility.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kSide = 640;
constexpr float kMeans[] = {123.675f, 116.28f, 103.53f}, kScales[] = {0.01712475f, 0.017507f, 0.01742919f};

cv::Mat planeOf(const yra::ImagePlane &plane) {
  return {plane.rows, plane.cols, CV_8UC(plane.channels), plane.data, static_cast<size_t>(plane.step)};
}

// The shortest way that it has: the picture is resized before its colours are converted, and split while it is bytes.
void makeInputWithOpenCv(const yra::ImageView &image, float *input) {
  static cv::Mat luma, chroma, rgb, planes[3];
  constexpr int height = kSide * kHeight / kWidth, top = (kSide - height) / 2;
  cv::resize(planeOf(image.planes[0]), luma, {kSide, height});
  cv::resize(planeOf(image.planes[1]), chroma, {kSide / 2, height / 2});
  cv::cvtColorTwoPlane(luma, chroma, rgb, cv::COLOR_YUV2RGB_NV12);
  cv::split(rgb, planes);
  for (int c = 0; c < 3; ++c) {
    cv::Mat whole(kSide, kSide, CV_32F, input + c * kSide * kSide), place = whole.rowRange(top, top + height);
    const float grey = (128 - kMeans[c]) * kScales[c];
    whole.rowRange(0, top).setTo(grey);
    whole.rowRange(top + height, kSide).setTo(grey);
    planes[c].convertTo(place, CV_32F, kScales[c], -kMeans[c] * kScales[c]);
  }
}

int measure() {
  kepo_image_t image = nullptr;
  kepo_matrix_t input = nullptr;
  const int sizes[] = {1, 3, kSide, kSide};
  if (KEPO_Image_Create(&image, kWidth, kHeight, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 1) != 0 ||
      KEPO_Matrix_Create2(&input, 4, sizes, nullptr, KEPO_MATRIX_32F, nullptr, nullptr, 0) != 0) {
    return 1;
  }
  const yra::ImageView view = yra::openImage(image, yra::Access::write);
  for (int i = 0; i < view.count; ++i) {
    cv::Mat plane = planeOf(view.planes[i]);
    cv::randu(plane, 16, 240);
  }
  cv::Mat other(3 * kSide, kSide, CV_32F);

  CNNPreProcessParam param{};
  param.size = sizeof param;
  param.mean_mode = 2;
  param.mean = kMeans;
  param.norm_mode = 4;
  param.normalize_value = kScales;
  param.default_fixed_scale = 1;
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  zqyra_alg_utils_cnnpre_param_tag ctrl{};
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_RGBP;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit(&context);
  int status = 0;
  compare(
      "nv12 to 640x640 planes of floats",
      [&] { status |= unit.CnnPreProcess(&image, nullptr, 1, input, &param, &ctrl); },
      [&] { makeInputWithOpenCv(view, other.ptr<float>()); });

  const cv::Mat own(3 * kSide, kSide, CV_32F, yra::updateView<float>(input).data());
  printf("largest difference: %.3f\n", cv::norm(own, other, cv::NORM_INF));
  return status + KEPO_Image_Destroy(image) + KEPO_Matrix_Destroy(input);
}

}  // namespace

int main() {
  startServices();
  return measure();
}
