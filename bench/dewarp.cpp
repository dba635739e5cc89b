// A 1080p view of a fisheye picture: what its map costs to build, and a frame through it beside OpenCV's remap.
#include <opencv2/imgproc.hpp>

#include "algutils/include/kepo_access.h"
#include "bench/beside_opencv.h"
#include "bench/utility.h"

namespace {

constexpr int kWidth = 1920, kHeight = 1080;

// Only a header over the plane's own memory: what OpenCV writes through it lands in the image,
// which must outlive it.
cv::Mat matOf(const yra::ImagePlane &plane) {
  return {plane.rows, plane.cols, CV_8UC(plane.channels), plane.data, static_cast<size_t>(plane.step)};
}

// The same positions in OpenCV's fixed point, which is its fastest form, for every pixel or every second one.
struct OpenCvMap {
  // With every = 2 there are 960 x 540 positions, and number 961 asks for pixel (2, 2). A new
  // cv::Mat has no gaps between its rows, so one pointer can run through all of them.
  OpenCvMap(DewarpMapHandle *map, int every) {
    cv::Mat positions(kHeight / every, kWidth / every, CV_32FC2);
    for (int i = 0; i < positions.rows * positions.cols; ++i) {
      const KEPO_Point_t pixel{i % positions.cols * every, i / positions.cols * every};
      must(ZQYRA_ALG_Utils_GetDewarpMapPoint(map, &pixel, 1, positions.ptr<zqyra_alg_utils_point2f_tag>() + i));
    }
    // The positions are in pixels of the full picture. Dividing by 2 brings them to the chroma
    // plane, where (800, 600) becomes (400, 300).
    cv::convertMaps(positions / every, cv::noArray(), whole, fraction, CV_16SC2);
  }
  cv::Mat whole, fraction;
};

void measure(void *handle, const char *what, uint32_t colorSpace) {
  const zqyra_alg_utils_dewarp_create_param_tag param{kWidth, kHeight, kWidth, kHeight, colorSpace, 0, {}};
  DewarpMapHandle *map = nullptr;
  must(ZQYRA_ALG_Utils_CreateDewarpMap(handle, &map, &param));
  const zqyra_rect_tag all{{0, 0}, {kWidth, kHeight}};
  zqyra_alg_utils_dewarp_part_param_tag view{{1024, 1024, 530, 960, 540, 0, {}}, 530, 120, 40, 90, 60, {}};
  const auto begin = std::chrono::steady_clock::now();
  // Only this step is timed, not the creation of the map. It must also come before the OpenCvMaps,
  // which read their positions from the finished map.
  must(ZQYRA_ALG_Utils_UpdateDewarpMap(map, ZQYRA_DEWARP_PTZ_RIM_UP, &all, &view, nullptr));
  const std::chrono::duration<double, std::milli> building = std::chrono::steady_clock::now() - begin;
  printf("%-36s %7.3f ms\n", "the map of a perspective view", building.count());

  yra::OwnedImage src, dst;
  must(KEPO_Image_Create(src.slot(), kWidth, kHeight, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0));
  must(KEPO_Image_Create(dst.slot(), kWidth, kHeight, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0));
  const yra::ImageView from = yra::openImage(src, yra::Access::write), to = yra::openImage(dst, yra::Access::write);
  for (int k = 0; k < from.count; ++k) cv::randu(matOf(from.planes[k]), 0, 256);
  const OpenCvMap luma(map, 1), chroma(map, 2);
  const auto openCv = [&] {
    for (int k = 0; k < from.count; ++k) {
      const OpenCvMap &used = k == 0 ? luma : chroma;
      // A plane of two channels holds interleaved chroma and takes the nearest pixel, for which
      // the whole positions are enough. The other planes are interpolated and need the fractions
      // too.
      const bool nearest = from.planes[k].channels == 2;
      cv::remap(matOf(from.planes[k]), matOf(to.planes[k]), used.whole, nearest ? cv::Mat() : used.fraction,
                nearest ? cv::INTER_NEAREST : cv::INTER_LINEAR);
    }
  };
  compare(
      what, [&] { must(ZQYRA_ALG_Utils_ImageDewarpProcess(map, src.slot(), 1, dst.slot())); }, openCv);
  // The map was created from the handle, so it goes before main destroys that.
  must(ZQYRA_ALG_Utils_DestroyDewarpMap(map));
}

}  // namespace

int main() {
  void *const handle = startPortableUnit();
  measure(handle, "dewarp of NV12", KEPO_YRA_COLORSPACE_YUV420SP);
  measure(handle, "dewarp of I420", KEPO_YRA_COLORSPACE_YUV420);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
