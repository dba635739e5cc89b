// Flips and turns of 1080p beside OpenCV's, and tracking and super-pixels at several sizes of the picture.
#include <ctime>
#include <opencv2/imgproc.hpp>

#include "bench/beside_opencv.h"
#include "bench/utility.h"

namespace {

struct Picture {
  // The members are initialised in the order of their declaration, and each builds on the one
  // before: the plane on the mat, the image on the plane. Reordering them would use a member
  // before it exists. The image takes its width first, the mat its rows.
  Picture(int rows, int cols, int colorSpace, int channels)
      : mat(noise(rows, cols, CV_8UC(channels))), plane(over(mat)) {
    must(KEPO_Image_Create(image.slot(), cols, rows, colorSpace, KEPO_MATRIX_8U, plane.slot(), 1, 0));
  }

  cv::Mat mat;
  yra::OwnedMatrix plane;
  yra::OwnedImage image;
};

void measureTurns(void *handle, const std::string &name, int colorSpace, int channels) {
  Picture src(1080, 1920, colorSpace, channels), wide(1080, 1920, colorSpace, channels);
  // A quarter turn makes 1920 rows of 1080 pixels from 1080 rows of 1920. With a destination of
  // the right shape and type OpenCV writes in place; otherwise it would allocate, and the image
  // would no longer show the same pixels.
  Picture tall(1920, 1080, colorSpace, channels);
  const auto measure = [&](const char *what, uint32_t mode, Picture &dst, const std::function<void()> &openCv) {
    const auto own = [&] { must(ZQYRA_ALG_Utils_TransformImage(handle, src.image.slot(), 1, dst.image.slot(), mode)); };
    compare((what + name).c_str(), own, openCv, 50);
  };
  measure("horizontal flip of ", ZQYRA_ALG_UTILS_TRANSFORM_FLIP_HORIZONTAL, wide,
          [&] { cv::flip(src.mat, wide.mat, 1); });
  measure("vertical flip of ", ZQYRA_ALG_UTILS_TRANSFORM_FLIP_VERTICAL, wide, [&] { cv::flip(src.mat, wide.mat, 0); });
  measure("half turn of ", ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_180, wide,
          [&] { cv::rotate(src.mat, wide.mat, cv::ROTATE_180); });
  measure("quarter turn of ", ZQYRA_ALG_UTILS_TRANSFORM_ROTATE_90, tall,
          [&] { cv::rotate(src.mat, tall.mat, cv::ROTATE_90_CLOCKWISE); });
}

// Processor time: on a busy machine only the shorter of two works would get through without a pause.
void report(const char *what, cv::Size size, const std::function<int()> &work) {
  // The best of five runs counts. std::clock adds up the time of all threads of the process, so
  // spreading the work over threads does not make it look cheaper.
  double best = 1e9;
  for (int run = 0; run < 5; ++run) {
    const std::clock_t begin = std::clock();
    must(work());
    best = std::min(best, 1e3 * (std::clock() - begin) / CLOCKS_PER_SEC);
  }
  // Milliseconds times 1e6 are nanoseconds: 20.736 ms for the 2073600 pixels of 1920 x 1080 are 10
  // ns a pixel.
  printf("%-24s %4d x %4d %7.3f ms   %6.2f ns a pixel\n", what, size.width, size.height, best,
         best * 1e6 / size.area());
}

cv::Mat texture(cv::Size size, int type) {
  // Blurring with a sigma of 2 ties neighbouring pixels together. Raw noise would have no
  // gradients that hold over a pixel or more, which tracking relies on.
  cv::Mat mat = noise(size.height, size.width, type);
  cv::GaussianBlur(mat, mat, {}, 2);
  return mat;
}

// One point for every thousand pixels.
void measureTracking(void *handle, cv::Size size) {
  cv::Mat prev = texture(size, CV_8U), next, from(size.area() / 1000, 1, CV_32FC2), to(from.size(), CV_32FC2);
  cv::Mat status(from.size(), CV_8U);
  // What is at (100, 100) in the first picture appears at (103.3, 97.4) in the second, so the
  // motion is a fraction of a pixel in both directions. The call also allocates `next`, which must
  // happen before over(next) below.
  cv::warpAffine(prev, next, cv::Matx23d(1, 0, 3.3, 0, 1, -2.6), size);
  cv::randu(from, cv::Scalar(0, 0), cv::Scalar(size.width, size.height));
  yra::OwnedMatrix matrices[] = {over(prev), over(next), over(from), over(to), over(status)};
  zqyra_alg_utils_opticalflow_pyrlk_param_tag ctrl{15, 15, 3, 0, 0, 0, 0, 0};
  report("tracking", size, [&] {
    return ZQYRA_ALG_Utils_OpticalFlowPyrLK(handle, matrices[0].slot(), matrices[1].slot(), matrices[2], matrices[3],
                                            matrices[4], nullptr, &ctrl);
  });
}

void measureSuperPixels(void *handle, cv::Size size) {
  // The const covers the headers, not the pixels: labels and mask are outputs of the process call.
  const cv::Mat picture = texture(size, CV_8UC3), labels(size, CV_32S), mask(size, CV_8U);
  const yra::OwnedMatrix src = over(picture), labelMatrix = over(labels), maskMatrix = over(mask);
  zqyra_alg_utils_super_pixel_param_tag ctrl{ZQYRA_ALG_UTILS_SUPER_PIXEL_SLICO, 20, 0, {}};
  SuperPixelHandle *segments = nullptr;
  report("super-pixels, creation", size, [&] {
    // Each run first drops what the run before created, so from the second run on the time
    // includes a destruction. The segments of the last run stay for the rounds below.
    if (segments) must(ZQYRA_ALG_Utils_SuperPixel_Destroy(segments));
    return ZQYRA_ALG_Utils_SuperPixel_Create(&segments, src, &ctrl, handle);
  });
  uint32_t count = 0;
  report("super-pixels, 10 rounds", size,
         [&] { return ZQYRA_ALG_Utils_SuperPixel_Process(segments, 10, labelMatrix, maskMatrix, &count); });
  must(ZQYRA_ALG_Utils_SuperPixel_Destroy(segments));
}

}  // namespace

int main() {
  void *const handle = startPortableUnit();
  measureTurns(handle, "grey", KEPO_YRA_COLORSPACE_Y, 1);
  measureTurns(handle, "RGB", KEPO_YRA_COLORSPACE_RGB, 3);
  measureTurns(handle, "RGBA", KEPO_YRA_COLORSPACE_RGBA, 4);
  for (const cv::Size size : {cv::Size(960, 540), cv::Size(1920, 1080)}) measureTracking(handle, size);
  for (const cv::Size size : {cv::Size(360, 640), cv::Size(720, 1280), cv::Size(1080, 1920)})
    measureSuperPixels(handle, size);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
