// Pictures of 1920 x 1080 resized and converted, beside the same work in OpenCV, on one thread.
#include <cstdio>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "algutils/include/img_preprocess.h"
#include "bench/beside_opencv.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// A picture and the memory behind it. picture holds addresses inside memory_, so a copy of this
// object would still point at the memory of the first.
class Picture {
 public:
  Picture(uint32_t color_space, int width, int height) : memory_(Image_CalSize(color_space, width, height)) {
    cv::randu(memory_, 0, 256);
    ZQYRA_ImageInit(&picture, width, height, color_space, memory_.data(), nullptr);
  }

  // Plane 0 takes its channels from the bytes in a row: RGB24 with 5760 for 1920 pixels has 3,
  // RGBA 4 and YUYV 2. This needs rows without padding. Plane 1 is right only for NV12, with its
  // half-sized pairs of chroma.
  cv::Mat plane(int index) {
    const zqyra_pic_addr_tag &planes = picture.buffer_addr1;
    const zqyra_image_info_tag &info = picture.image_info;
    const int width = info.width, height = info.height;
    if (index) return {height / 2, width / 2, CV_8UC2, planes.addr2};
    return {height, width, CV_8UC(static_cast<int>(info.stride) / width), planes.addr1};
  }
  // All of a 4:2:0 picture in one matrix.
  cv::Mat stacked() {
    // 1080 rows of luma and 540 for both chroma planes make 1620, provided that the planes follow
    // each other in memory_.
    return {int(picture.image_info.height) * 3 / 2, int(picture.image_info.width), CV_8UC1, memory_.data()};
  }

  zqyra_pic_tag picture;

 private:
  std::vector<uint8_t> memory_;
};

void resize(int width, int height, int mode) {
  const zqyra_image_resize_param_tag param{128, 0, 0, 0, 0, mode, {}};
  // OpenCV gets the matching method, or the two sides would do different work.
  const int interpolation = mode == ZQYRA_RESIZE_MODE_AREA ? cv::INTER_AREA : cv::INTER_LINEAR;
  const struct {
    const char *name;
    uint32_t color_space;
  } kinds[] = {{"gray", ZQYRA_COLORSPACE_GRAY},
               {"nv12", ZQYRA_COLORSPACE_NV12},
               {"rgb24", ZQYRA_COLORSPACE_RGB24},
               {"rgba", ZQYRA_COLORSPACE_RGBA}};
  for (const auto &kind : kinds) {
    Picture src(kind.color_space, kWidth, kHeight), dst(kind.color_space, width, height);
    char what[64];
    // Any mode but 0 is labelled as area, so a third mode would need a label of its own.
    snprintf(what, sizeof what, "%s to %dx%d%s", kind.name, width, height, mode ? ", area" : "");
    // Kept outside the timed work, so that OpenCV allocates its results only once.
    cv::Mat out[2];
    compare(
        what, [&] { ZQYRA_ImageResizeExt(&src.picture, nullptr, &dst.picture, nullptr, 1, &param, nullptr); },
        [&] {
          cv::resize(src.plane(0), out[0], {width, height}, 0, 0, interpolation);
          // Other formats are done after one plane. NV12 needs a second call for chroma at half
          // the size, 208 x 117 for 416 x 234, so width and height must be even.
          if (kind.color_space != ZQYRA_COLORSPACE_NV12) return;
          cv::resize(src.plane(1), out[1], {width / 2, height / 2}, 0, 0, interpolation);
        });
  }
}

// code has to describe the same conversion as from and to; nothing here checks it. OpenCV writes
// to out, and dst is left to the library.
void convert(const char *what, uint32_t from, uint32_t to, int code) {
  Picture src(from, kWidth, kHeight), dst(to, kWidth, kHeight);
  const zqyra_image_resize_param_tag param{};
  cv::Mat out;
  compare(
      what, [&] { ZQYRA_ImageConvertExt(&src.picture, nullptr, &dst.picture, nullptr, 1, &param, nullptr); },
      [&] {
        // OpenCV wants NV12 as two matrices, I420 as one tall matrix, and packed formats as one
        // matrix with channels.
        if (from == ZQYRA_COLORSPACE_NV12) {
          cv::cvtColorTwoPlane(src.plane(0), src.plane(1), out, code);
        } else {
          cv::cvtColor(from == ZQYRA_COLORSPACE_I420 ? src.stacked() : src.plane(0), out, code);
        }
      });
}

}  // namespace

int main() {
  // Set before any measurement, as OpenCV would otherwise spread its work over several threads.
  cv::setNumThreads(1);
  // Covers whole ratios (3 for 640 x 360, 2 for 960 x 540), broken ones (4.6 for 416 x 234), a
  // changed shape (3 across and 1.69 down for 640 x 640) and one enlargement.
  const cv::Size sizes[] = {{416, 234}, {640, 360}, {640, 640}, {960, 540}, {1000, 600}, {1280, 720}, {2560, 1440}};
  for (const cv::Size &size : sizes) resize(size.width, size.height, ZQYRA_RESIZE_MODE_BILINEAR);
  for (const cv::Size &size : {sizes[0], sizes[1]}) resize(size.width, size.height, ZQYRA_RESIZE_MODE_AREA);

  convert("nv12 to rgb24", ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_RGB24, cv::COLOR_YUV2RGB_NV12);
  convert("nv12 to rgba", ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_RGBA, cv::COLOR_YUV2RGBA_NV12);
  convert("i420 to rgb24", ZQYRA_COLORSPACE_I420, ZQYRA_COLORSPACE_RGB24, cv::COLOR_YUV2RGB_I420);
  convert("yuyv to rgb24", ZQYRA_COLORSPACE_YUYV, ZQYRA_COLORSPACE_RGB24, cv::COLOR_YUV2RGB_YUYV);
  convert("rgb24 to i420", ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_I420, cv::COLOR_RGB2YUV_I420);
  // The nearest that OpenCV has: the same number of values, but interleaved where I444 has three
  // planes.
  convert("rgb24 to i444", ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_I444, cv::COLOR_RGB2YUV);
  convert("rgb24 to gray", ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_GRAY, cv::COLOR_RGB2GRAY);
  convert("gray to rgb24", ZQYRA_COLORSPACE_GRAY, ZQYRA_COLORSPACE_RGB24, cv::COLOR_GRAY2RGB);
  convert("rgb24 to bgr24", ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_BGR24, cv::COLOR_RGB2BGR);
  convert("rgb24 to rgba", ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_RGBA, cv::COLOR_RGB2RGBA);
  convert("rgba to rgb24", ZQYRA_COLORSPACE_RGBA, ZQYRA_COLORSPACE_RGB24, cv::COLOR_RGBA2RGB);
  return 0;
}
