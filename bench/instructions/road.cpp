// What every frame passes: pictures, the network's input, and the operations on its outputs.
#include <opencv2/imgproc.hpp>

#include "algutils/include/img_preprocess_arm.h"
#include "bench/instructions/rows.h"

namespace instructions {
namespace {

// A picture on memory of its own, filled with random bytes by Matrix. pic points into bytes, so it
// can be used only as long as bytes keeps that memory.
struct Picture {
  // Rows are the picture's size divided by its width: NV12 of 1920 x 1080 takes 3110400 bytes,
  // thus 1620 rows of 1920. The division must leave no remainder, or the matrix would be too
  // small.
  Picture(uint32_t colorSpace, int width, int height)
      : bytes({static_cast<int>(Image_CalSize(colorSpace, width, height)) / width, width}, KEPO_MATRIX_8U) {
    ZQYRA_ImageInit(&pic, width, height, colorSpace, bytes.mat.data, nullptr);
  }
  // As OpenCV has it: the planes of YUV one below the other.
  cv::Mat mat() const {
    // Three bytes for a pixel mean packed RGB or BGR, which OpenCV wants as three channels.
    // Everything else goes out as rows of single bytes. Either way the result shares the memory of
    // bytes and must not outlive the picture.
    const bool packed = pic.image_info.stride == 3 * pic.image_info.width;
    return packed ? cv::Mat(pic.image_info.height, pic.image_info.width, CV_8UC3, bytes.mat.data) : bytes.mat;
  }

  Matrix bytes;
  zqyra_pic_tag pic{};
};

// Gives back the work and doesn't run it. The lambda copies its parameters, because it is called
// from a Row long after this function has returned.
auto networkInput(int side, uint32_t type, uint32_t destination, float scale = 1) {
  return [=](Count &count) {
    const Picture frame(ZQYRA_COLORSPACE_NV12, 1920, 1080);
    yra::OwnedImage image;
    KEPO_Image_Create_FromZqyraPicImg(image.slot(), &frame.pic, KEPO_BUFFER_F_PTR);
    Matrix input({1, 3, side, side}, type, 0, 1);
    // With these means and scales the results lie between about -2.12 (red 0) and 2.64 (blue 255).
    // Multiplied by the 40 of the 8S row that is -85 to 106, which fits into a signed byte.
    KEPO_Matrix_SetScaleAndBias(input, scale, 0);
    const float means[] = {123.675f, 116.28f, 103.53f}, scales[] = {0.01712475f, 0.017507f, 0.01742919f};
    // Filled by position, so the order of the fields matters. bench/netinput.cpp sets the same
    // modes, means and scales by name.
    CNNPreProcessParam param{sizeof param, 2, means, 4, 0, 0, 1, nullptr, scales, destination, {}};
    zqyra_alg_utils_cnnpre_param_tag ctrl{KEPO_YRA_COLORSPACE_RGBP, 0, 0, 0, 0, 0, {}};
    // Matrix converts to a handle and to a list of one; the type named here picks the handle.
    const kepo_matrix_t dst = input;
    // One item is a pixel of the result with all three of its channels: 640 x 640 makes 409600
    // items, not 1228800.
    count.units(side * side,
                [&](auto &unit) { return unit.CnnPreProcess(image.slot(), nullptr, 1, dst, &param, &ctrl); });
  };
}

// Limits are for each item: atMost(12) at 640 x 640 allows 4915200 instructions for a whole
// picture.
const Row inputs[] = {{"NV12 1080p into 640 x 640 planar floats, letterboxed", "result pixel", atMost(8),
                       networkInput(640, KEPO_MATRIX_32F, CNN_PREPROCESS_DEST_32F)},
                      {"NV12 1080p into 640 x 640 quantised 8S", "result pixel", atMost(12),
                       networkInput(640, KEPO_MATRIX_8S, CNN_PREPROCESS_DEST_8BIT, 40)},
                      {"NV12 1080p into 640 x 640 halves", "result pixel", atMost(12),
                       networkInput(640, KEPO_MATRIX_16F, CNN_PREPROCESS_DEST_16F)},
                      {"NV12 1080p into 640 x 640 Q12", "result pixel", atMost(12),
                       networkInput(640, KEPO_MATRIX_32S_Q12, CNN_PREPROCESS_DEST_32S_Q12)},
                      {"NV12 1080p into 416 x 416 floats", "result pixel", atMost(11),
                       networkInput(416, KEPO_MATRIX_32F, CNN_PREPROCESS_DEST_32F)}};

// Both sides and OpenCV write into the same dst. Its mat() already has the size and type that
// cvtColor needs, so OpenCV fills that memory and allocates none.
auto colours(uint32_t from, uint32_t to, int openCvCode) {
  return [=](Count &count) {
    Picture src(from, 1280, 720), dst(to, 1280, 720);
    count.sides(
        1280 * 720, [&] { return ZQYRA_ImageConvert_arm(&src.pic, &dst.pic, 1, nullptr); },
        [&] { return ZQYRA_ImageConvert_c(&src.pic, &dst.pic, 1, nullptr); });
    // Has no number of items of its own: it uses the one given to sides(), and so has to come
    // after it.
    count.openCv([&] { cv::cvtColor(src.mat(), dst.mat(), openCvCode); });
  };
}

// An empty limit sets no bound. OpenCV's I420 stands in for NV12 because both take 1.5 bytes a
// pixel and so fit the same 1080 x 1280 matrix; only the order of the chroma bytes differs.
const Row conversions[] = {
    {"NV12 to RGB", "pixel", atMost(2.7),
     colours(ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_RGB24, cv::COLOR_YUV2RGB_NV12)},
    {"RGB to NV12 (OpenCV: I420)",
     "pixel",
     {},
     colours(ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_NV12, cv::COLOR_RGB2YUV_I420)},
    {"RGB to BGR", "pixel", {}, colours(ZQYRA_COLORSPACE_RGB24, ZQYRA_COLORSPACE_BGR24, cv::COLOR_RGB2BGR)}};

// For grey and packed RGB only. The mat() of NV12 has half as many rows again as the picture, so
// {width, height} would not fit dst.
auto resize(uint32_t colorSpace, int width, int height) {
  return [=](Count &count) {
    Picture src(colorSpace, 1920, 1080), dst(colorSpace, width, height);
    count.sides(
        width * height, [&] { return ZQYRA_ImageResize_arm(&src.pic, &dst.pic, 1, nullptr); },
        [&] { return ZQYRA_ImageResize_c(&src.pic, &dst.pic, 1, nullptr); });
    count.openCv([&] { cv::resize(src.mat(), dst.mat(), {width, height}); });
  };
}

// Items are pixels of the result, though the source stays at 1080p: each stands for 21.3 source
// pixels at 416 x 234, for 9 at 640 x 360 and for 129.6 at 160 x 100.
const Row resizes[] = {
    {"grey 1080p to 416 x 234", "result pixel", atMost(8), resize(ZQYRA_COLORSPACE_GRAY, 416, 234)},
    {"grey 1080p to 640 x 360", "result pixel", atMost(4.4), resize(ZQYRA_COLORSPACE_GRAY, 640, 360)},
    {"grey 1080p to 160 x 100", "result pixel", {}, resize(ZQYRA_COLORSPACE_GRAY, 160, 100)},
    {"RGB 1080p to 416 x 234", "result pixel", {}, resize(ZQYRA_COLORSPACE_RGB24, 416, 234)}};

auto fromFloats(uint32_t type) {
  return [=](Count &count) {
    Matrix src({256, 256}, KEPO_MATRIX_32F), dst({256, 256}, type);
    count.units(256 * 256, [&](auto &unit) { return unit.DataTypeConvert(src, 1, dst); });
    // OpenCV knows no fixed point, so the scale is given to it: for Q12 it is 4096, and 1.5
    // becomes 6144. Values below 256 stay below 1048576, far from overflowing 32 bits.
    count.openCv([&] { src.mat.convertTo(dst.mat, dst.mat.type(), 1 << KEPO_MATRIX_TYPE_QVAL(type)); });
  };
}

const Row types[] = {{"32F to 8U", "element", atMost(1.4), fromFloats(KEPO_MATRIX_8U)},
                     {"32F to Q12", "element", atMost(2), fromFloats(KEPO_MATRIX_32S_Q12)}};

// A limit below one instruction for a byte rules out any loop that takes single bytes: the million
// bytes may cost 350000.
const Row crc("CRC-32", "byte", atMost(0.35), [](Count &count) {
  const Matrix bytes({1000, 1000}, KEPO_MATRIX_8U);
  uint32_t value = 0;
  count.units(bytes.mat.total(), [&](auto &unit) { return unit.CRC32(bytes.mat.data, bytes.mat.total(), &value); });
});

const Row transposition("transposition of 64 x 40 x 40 to channels last", "element", {}, [](Count &count) {
  Matrix src({1, 64, 40, 40}, KEPO_MATRIX_32F), dst({1, 40, 40, 64}, KEPO_MATRIX_32F);
  // Entry i names the source axis that becomes axis i of the result: {1, 64, 40, 40} read in the
  // order 0, 2, 3, 1 gives {1, 40, 40, 64}.
  const uint32_t axis[] = {0, 2, 3, 1};
  count.units(src.mat.total(), [&](auto &unit) { return unit.Transpose(src, 1, dst, axis); });
});

// 300 rows of 80 scores between -8 and 8, whose exponentials run from about 0.0003 to 2981.
auto softmax(zqyra_alg_utils_softmax_approximate_mode_tag mode) {
  return [=](Count &count) {
    Matrix src({300, 80}, KEPO_MATRIX_32F, -8, 8), dst({300, 80}, KEPO_MATRIX_32F);
    count.units(300 * 80, [&](auto &unit) { return unit.Approximate_SoftMax(src, 1, dst, 1, mode); });
  };
}

// The limit is relative: the ARM unit may take half of what the portable unit takes in the same
// mode.
const Row softmaxes[] = {
    {"softmax of 80 classes, exact", "element", ofPortable(0.5), softmax(ZQYRA_ALG_UTILS_SOFTMAX_EXACT_EXPF)},
    {"softmax of 80 classes, by squaring", "element", ofPortable(0.5), softmax(ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256)},
    {"softmax of 80 classes, by bits", "element", ofPortable(0.5), softmax(ZQYRA_ALG_UTILS_SOFTMAX_APPRO_POW2)}};

const Row roiAlign("ROI align, 100 of 64 x 38 x 50 to 7 x 7, 2 x 2 samples", "result element", ofPortable(0.5),
                   [](Count &count) {
                     Matrix map({1, 64, 38, 50}, KEPO_MATRIX_32F), rois({100, 4}, KEPO_MATRIX_32F, 0, 300),
                         dst({100, 64, 7, 7}, KEPO_MATRIX_32F);
                     // Turns two random pairs into a corner and the corner opposite, so that no
                     // box is inverted: (100, 50, 40, 20) becomes (100, 50, 140, 70). Corners stay
                     // below 600, which at 1/16 is 37.5 cells and inside the map of 38 x 50.
                     rois.mat.colRange(2, 4) += rois.mat.colRange(0, 2);
                     const kepo_matrix_t src[] = {map, rois};
                     const zqyra_alg_utils_roialign_param_tag param{7, 7, 1 / 16.f, 2};
                     count.units(dst.mat.total(), [&](auto &unit) { return unit.RoiAlign(src, dst, &param); });
                   });

}  // namespace
}  // namespace instructions
