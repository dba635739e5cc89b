// Pictures of 1920 x 1080 through the scaler library and ScaleConvert, beside the same work in OpenCV, on one thread.
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "algutils/include/scaler/scaler.h"
#include "algutils/include/scaler/scaler_api.h"
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"
#include "bench/beside_opencv.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
constexpr int I420 = SCALER_FMT_YUV420P, NV12 = SCALER_FMT_NV12, YUYV = SCALER_FMT_YUYV422, RGB = SCALER_FMT_RGB24;

class Picture {
 public:
  // The planes in set point into memory_, so a Picture has to be passed by reference: a copy would
  // still point at the first one's bytes. The noise is written to targets as well as sources,
  // which touches their pages before they are timed.
  explicit Picture(int format_, int width_ = kWidth, int height_ = kHeight)
      : format(format_), width(width_), height(height_), memory_(scale_plane_bytes(format, width, height)) {
    cv::randu(memory_, 0, 256);
    scale_plane_layout(&set, memory_.data(), format, width, height);
  }

  SCALE_picture record() const {
    SCALE_picture picture{{set.plane[0], set.plane[1], set.plane[2]},
                          {set.line_size[0], set.line_size[1], set.line_size[2]}};
    // line_size counts bytes, as plane() relies on, while the scaler's record counts pixels.
    scale_stride_to_pixels(format, picture.stride);
    return picture;
  }
  // A header over the picture's own memory, not a copy, so the Picture must outlive it. The
  // channel count comes from the bytes of a row: plane 1 of NV12 has 1920 bytes for 960 columns,
  // which makes 2 channels, and RGB has 5760 for 1920, which makes 3. This holds only while rows
  // have no padding.
  cv::Mat plane(int p) const {
    const int cols = p ? width / 2 : width;
    return {p ? height / 2 : height, cols, CV_8UC(set.line_size[p] / cols), set.plane[p]};
  }
  // As cvtColor takes it.
  cv::Mat whole() const { return set.plane[1] ? cv::Mat(height * 3 / 2, width, CV_8UC1, set.plane[0]) : plane(0); }

  // These stand before memory_ because members are initialised in the order of declaration, and
  // the size of memory_ is computed from them.
  const int format, width, height;
  scale_plane_set set;

 private:
  std::vector<uint8_t> memory_;
};

// OpenCV has no conversions among the YUV layouts, and none from RGB to NV12 or YUYV. They are put together from its
// channel operations, in their cheapest form.
class OpenCvConversion {
 public:
  void operator()(const Picture &src, const Picture &dst) {
    if (dst.format == RGB) {
      const int code = src.format == I420   ? cv::COLOR_YUV2RGB_I420
                       : src.format == NV12 ? cv::COLOR_YUV2RGB_NV12
                                            : cv::COLOR_YUV2RGB_YUYV;
      cv::cvtColor(src.whole(), dst.whole(), code);
    } else if (src.format == RGB) {
      cv::cvtColor(src.whole(), (dst.format == I420 ? dst : planar_).whole(), cv::COLOR_RGB2YUV_I420);
      // planar_ now holds the picture as I420, so the second call takes one of the YUV branches
      // and goes no deeper.
      if (dst.format != I420) (*this)(planar_, dst);
    } else if (src.format == YUYV) {
      // Both targets already have the size and type that split wants, so it writes into them
      // without allocating. chroma_ then holds U V U V for each of the 1080 rows.
      cv::Mat both[] = {dst.plane(0), chroma_};
      cv::split(src.plane(0), both);
      // A step of two rows over chroma_ makes this header see rows 0, 2, 4 and so on as 540 rows
      // of 960 pairs. The chroma of the odd rows is dropped, not averaged.
      putChroma(cv::Mat(kHeight / 2, kWidth / 2, CV_8UC2, chroma_.data, 2 * kWidth), dst);
    } else if (dst.format == YUYV) {
      if (src.format == I420) cv::merge(std::vector{src.plane(1), src.plane(2)}, pairs_);
      const cv::Mat rows = (src.format == I420 ? pairs_ : src.plane(1)).reshape(1);
      // Seen as 540 rows of 3840 bytes, a row of chroma_ spans two picture rows. Repeating the
      // 1920 bytes of chroma twice sideways therefore gives both picture rows the same chroma,
      // with no loop over rows.
      cv::repeat(rows, 1, 2, chroma_.reshape(1, kHeight / 2));
      cv::merge(std::vector{src.plane(0), chroma_}, dst.plane(0));
    } else {
      src.plane(0).copyTo(dst.plane(0));
      src.format == I420 ? cv::merge(std::vector{src.plane(1), src.plane(2)}, dst.plane(1))
                         : putChroma(src.plane(1), dst);
    }
  }

 private:
  // Takes interleaved U V pairs at half size. The target must be NV12 or I420, since the others
  // have no second plane.
  static void putChroma(const cv::Mat &pairs, const Picture &dst) {
    if (dst.format == NV12) return pairs.copyTo(dst.plane(1));
    cv::Mat planes[] = {dst.plane(1), dst.plane(2)};
    cv::split(pairs, planes);
  }

  // Working pictures are members, so that their memory is not allocated anew in each run. Their
  // fixed size ties the converter to pictures of kWidth x kHeight.
  Picture planar_{I420};
  cv::Mat chroma_ = cv::Mat(kHeight, kWidth, CV_8UC1), pairs_;
};

void compareScaler(const std::string &what, const Picture &src, const Picture &dst, uint32_t flags,
                   const std::function<void()> &openCv) {
  const SCALE_config config{src.width, src.height,     src.width,  dst.width,  dst.height,
                            dst.width, int32_t(flags), src.format, dst.format, 0};
  SCALE_handle *const handle = SCALE_open(&config);
  SCALE_picture from = src.record(), to = dst.record();
  // One run ahead of the clock shows whether the scaler accepts this pair of formats, as the timed
  // runs ignore the status. The handle is opened once, so its set-up is not timed either.
  if (SCALE_process(handle, &from, &to) != 0) exit(1);
  compare(
      what.c_str(), [&] { SCALE_process(handle, &from, &to); }, openCv);
  SCALE_close(handle);
}

// The bands of a picture, as ScaleConvert walks them.
void convertBands(ScaleConvertFunc convert, const Picture &src, const Picture &dst) {
  // YUYV has chroma in every row, so it is written row by row. The other targets are written two
  // rows at a time, the height that one row of 4:2:0 chroma covers.
  const int band = dst.format == YUYV ? 1 : 2;
  for (int y = 0; y < kHeight; y += band) {
    uint8_t *from[4] = {}, *to[4] = {};
    for (int p = 0; p < 3; ++p) {
      // Chroma planes advance at half the pace: at y = 6, plane 0 stands at row 6 and the chroma
      // planes at row 3. Planes that a format lacks stay null.
      if (src.set.plane[p]) from[p] = src.set.plane[p] + (p ? y / 2 : y) * src.set.line_size[p];
      if (dst.set.plane[p]) to[p] = dst.set.plane[p] + (p ? y / 2 : y) * dst.set.line_size[p];
    }
    convert(from, src.set.line_size, to, dst.set.line_size, kWidth);
  }
}

void conversions() {
  // Each format by the scaler's code and by the one that ScaleConvert's table uses.
  const std::pair<int, int> formats[] = {{NV12, KEPO_YRA_COLORSPACE_YUV420SP},
                                         {I420, KEPO_YRA_COLORSPACE_YUV420},
                                         {YUYV, KEPO_YRA_COLORSPACE_YUYV},
                                         {RGB, KEPO_YRA_COLORSPACE_RGB}};
  OpenCvConversion openCv;
  for (const auto &from : formats) {
    for (const auto &to : formats) {
      if (from == to) continue;
      const Picture src(from.first), dst(to.first);
      const std::string what = std::string(scaler_format_name(src.format)) + " to " + scaler_format_name(dst.format);
      compareScaler(what, src, dst, zq_bilinear, [&] { openCv(src, dst); });
      // A conversion that the table lacks simply gets no row for ScaleConvert.
      for (const ScaleConvertPair &pair : ScaleConvertPairTable) {
        if (pair.src_cs != from.second || pair.dst_cs != to.second) continue;
        compare((what + ", ScaleConvert").c_str(), [&] { convertBands(pair.func[0], src, dst); },
                [&] { openCv(src, dst); });
      }
    }
  }
}

void scalings() {
  const Picture src(I420), dst(I420, 1280, 720);
  for (const bool isCubic : {true, false}) {
    compareScaler(std::string("yuv420p to 720p, ") + (isCubic ? "bicubic" : "area"), src, dst,
                  isCubic ? zq_bicubic : zq_area, [&] {
                    // OpenCV scales plane by plane, chroma from 960 x 540 to 640 x 360. The
                    // targets already have the size asked for, so resize writes straight into dst.
                    for (int p = 0; p < 3; ++p) {
                      cv::resize(src.plane(p), dst.plane(p), dst.plane(p).size(), 0, 0,
                                 isCubic ? cv::INTER_CUBIC : cv::INTER_AREA);
                    }
                  });
  }
}

}  // namespace

int main() {
  cv::setNumThreads(1);
  conversions();
  scalings();
}
