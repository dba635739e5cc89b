// What a segmentation mask and a spatial transformer cost: dilation, contours and warps, each beside OpenCV.
#include <opencv2/imgproc.hpp>

#include "algutils/include/kepo_owner.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "bench/beside_opencv.h"
#include "bench/utility.h"

namespace {

// Both sides write into the same dst. It starts as a clone of src, so cv::dilate finds the right
// size and type and doesn't move the memory that the handle was made over.
void measureDilation(void *handle) {
  const cv::Mat src = noise(640, 640, CV_8U), window = cv::Mat::ones(5, 5, CV_8U);
  cv::Mat dst = src.clone();
  yra::OwnedMatrix from = over(src), to = over(dst);
  // The window of 5 x 5 has its centre at 2, 2, which is also OpenCV's default anchor.
  zqyra_alg_utils_dilate_erode_param_tag ctrl{nullptr, 5, 5, 2, 2, 0, {}};
  compare(
      "dilation 5 x 5, 640 x 640", [&] { ZQYRA_ALG_Utils_Dilate(handle, from.slot(), 1, to.slot(), &ctrl); },
      [&] { cv::dilate(src, dst, window); });
}

// Smoothed noise makes blobs of about the size of its kernel. Modes and methods have OpenCV's numbers.
void measureContours(void *handle, const char *what, double blobSize, uint32_t mode, uint32_t method) {
  cv::Mat smooth;
  // blobSize is the sigma, and the empty size lets OpenCV derive the kernel: 321 pixels for 40, 17
  // for 2. The noise is in floats because a wide blur leaves differences too small for bytes.
  cv::GaussianBlur(noise(640, 640, CV_32F), smooth, {}, blobSize);
  const cv::Mat mask = smooth > 128;
  const yra::OwnedMatrix src = over(mask);
  // 8 MiB of working memory, aligned for 64-bit values. It is declared before the buffer made on
  // it and therefore outlives it.
  std::vector<uint64_t> memory(1 << 20);
  yra::OwnedBuffer buffer;
  KEPO_Buffer_Create(buffer.slot(), memory.size() * sizeof memory[0], memory.data(), nullptr, KEPO_BUFFER_F_PTR);
  zqyra_alg_utils_find_contours_param_tag param{mode, method, {}, {}};
  zqyra_alg_utils_find_contours_result_tag result;
  std::vector<std::vector<cv::Point>> contours;
  std::vector<cv::Vec4i> tree;
  compare(
      what, [&] { ZQYRA_ALG_Utils_FindContours(handle, src, buffer, &param, &result); },
      [&] { cv::findContours(mask, contours, tree, mode, method); });
  // Looks at the last run's result, since a time for an empty mask would say nothing about
  // contours.
  if (result.num == 0) printf("  found nothing\n");
}

void measureWarp(void *handle, const char *what, int type, uint32_t border) {
  // The border mode matters here: turned by 20 degrees and scaled by 1.1, a corner of the result
  // comes from about 373 pixels off the centre, where the source ends at 320.
  const cv::Mat src = noise(640, 640, type), M = cv::getRotationMatrix2D({320, 320}, 20, 1.1);
  cv::Mat dst = src.clone();
  yra::OwnedMatrix from = over(src), to = over(dst), map = over(M);
  zqyra_alg_utils_warp_param_tag ctrl{0, border, {}, {}};
  compare(
      what, [&] { ZQYRA_ALG_Utils_WarpAffine(handle, from.slot(), 1, map.slot(), to.slot(), &ctrl); },
      [&] { cv::warpAffine(src, dst, M, dst.size(), cv::INTER_LINEAR, border); });
}

}  // namespace

int main() {
  void *const handle = startPortableUnit();

  measureDilation(handle);
  // A large sigma gives few, long contours and a small one many short ones, so these calls shift
  // the weight from following edges to handling contours and their tree.
  measureContours(handle, "outer contours of a few blobs", 40, cv::RETR_EXTERNAL, cv::CHAIN_APPROX_SIMPLE);
  measureContours(handle, "tree of contours of many blobs", 2, cv::RETR_TREE, cv::CHAIN_APPROX_NONE);
  measureContours(handle, "dominant points of many blobs", 4, cv::RETR_LIST, cv::CHAIN_APPROX_TC89_L1);
  measureWarp(handle, "affine warp, 8UC1", CV_8UC1, cv::BORDER_CONSTANT);
  measureWarp(handle, "affine warp, 8UC1, replicated", CV_8UC1, cv::BORDER_REPLICATE);
  measureWarp(handle, "affine warp, 8UC3", CV_8UC3, cv::BORDER_CONSTANT);
  measureWarp(handle, "affine warp, 32FC1", CV_32FC1, cv::BORDER_CONSTANT);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
