// The portable unit's making of a network's input. Pictures and inputs end at pages that nobody may touch.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcNormalize_c.h"
#include "platform/host/device_memory.h"
#include "tests/algutils/imgpreprocess/guarded_picture.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/allocation_count.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

namespace {

using Numbers = std::vector<int>;

// Sources are named in this set of colour spaces, destinations in the KEPO_YRA one. The numbers of
// the two sets must not be mixed.
constexpr uint32_t I420 = ZQYRA_COLORSPACE_I420, GRAY = ZQYRA_COLORSPACE_GRAY, RGB24 = ZQYRA_COLORSPACE_RGB24,
                   NV12 = ZQYRA_COLORSPACE_NV12, NV21 = ZQYRA_COLORSPACE_NV21, RGB24P = ZQYRA_COLORSPACE_RGB24P,
                   BGR24 = ZQYRA_COLORSPACE_BGR24, BGR24P = ZQYRA_COLORSPACE_BGR24P;

class Image : public GuardedPicture {
 public:
  Image(uint32_t space, int width, int height) : GuardedPicture(space, width, height, 4) {
    // The image refers to the guarded samples through a pointer. The destructor below runs before
    // that of the base, so the image goes first and its memory after it.
    EXPECT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image_, &pic, KEPO_BUFFER_F_PTR), 0);
  }
  ~Image() { EXPECT_EQ(KEPO_Image_Destroy(image_), 0); }
  operator kepo_image_t() const { return image_; }

  void paint(const Numbers &samples) const {
    // The first plane decides whether the three values are read as Y, U, V or as R, G, B. A grey
    // picture counts as YUV.
    const char *const channels = strchr(form.planes[0].samples, 'Y') ? "YUV" : "RGB";
    for (uint32_t y = 0; y < pic.image_info.height; ++y) {
      for (uint32_t x = 0; x < pic.image_info.width; ++x) {
        for (int c = 0; c < 3; ++c) {
          // A null means that the format has no such sample, such as chroma in a grey picture, and
          // the value is skipped.
          if (uint8_t *const at = sample(channels[c], x, y)) *at = samples[c];
        }
      }
    }
  }

 private:
  kepo_image_t image_ = nullptr;
};

class Input {
 public:
  // The gap lies behind each row.
  explicit Input(const Numbers &sizes, uint32_t type = KEPO_MATRIX_8U, int gap = 0) : steps_(sizes.size()) {
    int64_t step = KEPO_Matrix_ElementSizeFromType(type), bytes = step;
    for (size_t d = sizes.size(); d-- > 0; step *= sizes[d], step += d + 1 == sizes.size() ? gap : 0) {
      steps_[d] = step;
      bytes += (sizes[d] - 1) * step;
    }
    memory_ = std::make_unique<GuardedMemory>(bytes);
    // The pattern makes elements that were never written recognisable to isOld().
    memset(memory_->data(), kOld, bytes);
    EXPECT_EQ(KEPO_Matrix_Create2(&matrix_, sizes.size(), sizes.data(), steps_.data(), type, memory_->data(), nullptr,
                                  KEPO_BUFFER_F_PTR),
              0);
  }
  // The matrix only points into memory_, which as a member is freed after this body.
  ~Input() { EXPECT_EQ(KEPO_Matrix_Destroy(matrix_), 0); }
  Input(const Input &) = delete;
  Input &operator=(const Input &) = delete;
  operator kepo_matrix_t() const { return matrix_; }

  // Indexes may be left out at the end and then count as 0. The sample is counted in elements of
  // type T within a pixel.
  template <class T = uint8_t>
  T at(const Numbers &index, int sample = 0) const {
    int64_t offset = sample * sizeof(T);
    for (size_t d = 0; d < index.size(); ++d) offset += int64_t{index[d]} * steps_[d];
    T value;
    // Copying the bytes works at any alignment, which a cast pointer would not promise.
    memcpy(&value, memory_->data() + offset, sizeof value);
    return value;
  }
  bool isOld(int64_t begin, int64_t end) const {
    return std::all_of(memory_->data() + begin, memory_->data() + end, [](uint8_t byte) { return byte == kOld; });
  }
  bool isOld() const { return isOld(0, memory_->size()); }
  const Numbers &steps() const { return steps_; }
  // The active range of dimension 0 tells how many indexes the last call declared to be in use.
  int activeLength() const {
    int start = 0, length = 0;
    EXPECT_EQ(KEPO_Matrix_GetActiveRange(matrix_, 0, &start, &length), 0);
    return length;
  }

 private:
  static constexpr uint8_t kOld = 0xEE;

  Numbers steps_;
  std::unique_ptr<GuardedMemory> memory_;
  kepo_matrix_t matrix_ = nullptr;
};

// What a matrix of pictures needs for the colour space.
struct Layout {
  int channels, rows;
  uint32_t type;
};

// Packed colours put their samples into the element type, planar ones into the second dimension.
// The remaining spaces are 4:2:0, with half as many rows again for chroma: 24 rows of luma take
// 36.
Layout layoutOf(uint32_t dst_cs, int height, uint32_t base = KEPO_MATRIX_8U) {
  switch (dst_cs) {
    case KEPO_YRA_COLORSPACE_Y:
      return {1, height, base};
    case KEPO_YRA_COLORSPACE_RGB:
    case KEPO_YRA_COLORSPACE_BGR:
      return {1, height, KEPO_MATRIX_MAKETYPE(base, 3)};
    case KEPO_YRA_COLORSPACE_RGBP:
    case KEPO_YRA_COLORSPACE_BGRP:
      return {3, height, base};
    case KEPO_YRA_COLORSPACE_RGBA:
    case KEPO_YRA_COLORSPACE_BGRA:
      return {1, height, KEPO_MATRIX_MAKETYPE(base, 4)};
    default:
      return {1, height * 3 / 2, base};
  }
}

struct NetworkInputTest : testing::Test {
  NetworkInputTest() {
    csc.size = sizeof csc;
    param.size = sizeof param;
    param.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
    ctrl.dst_cs = KEPO_YRA_COLORSPACE_RGBP;
    // No fill result has this value, so finding it after a call proves that the call did not write
    // one.
    ctrl.dst_fill_result = 77;
  }

  int run(const std::vector<kepo_image_t> &images, kepo_matrix_t input, std::vector<KEPO_Rect_t> rects = {}) {
    // No rectangles means a null pointer, which is not the same as a list of them.
    return unit.CnnPreProcess(images.data(), rects.empty() ? nullptr : rects.data(), images.size(), input, &param,
                              &ctrl);
  }

  // Services, log and context come before the unit, so they are ready when it is made and outlast
  // it.
  const DataTypes services;
  AlgLogCapture log;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit{&context};
  CNNPreProcessCscParam csc{};
  CNNPreProcessParam param{};
  zqyra_alg_utils_cnnpre_param_tag ctrl{};
};

void expectNear(const uint8_t *samples, const Numbers &expected, int tolerance) {
  for (size_t c = 0; c < expected.size(); ++c) EXPECT_NEAR(samples[c], expected[c], tolerance) << "channel " << c;
}

TEST_F(NetworkInputTest, DrawsEveryColourSpaceIntoEveryOtherOnAColouredGround) {
  const Numbers rgb{200, 90, 30}, yuv{116, 85, 181}, grey{116, 116, 116};
  // The YUV values are those of BT.601 in video range: for the ground, 16 + 0.257 * 10 + 0.504 *
  // 200 + 0.098 * 60 is about 125.
  const Numbers groundRgb{10, 200, 60}, groundYuv{125, 95, 55};
  csc.is_fixed_scale = 1;
  // Red lies in the lowest byte and blue in the third.
  csc.fill_color = 10 | 200 << 8 | 60 << 16;
  param.csc_param = &csc;
  for (const uint32_t from : {I420, GRAY, NV12, NV21, RGB24, BGR24, RGB24P, BGR24P}) {
    const bool fromYuv = from == I420 || from == NV12 || from == NV21;
    const Image image(from, 40, 20);
    image.paint(fromYuv || from == GRAY ? yuv : rgb);
    for (const uint32_t dst_cs : {0, 1, 2, 3, 4, 5, 6, 7, 102, 104}) {
      for (const uint32_t convertsFirst : {0, 1}) {
        SCOPED_TRACE(testing::Message() << from << " to " << dst_cs << (convertsFirst ? ", converted first" : ""));
        const uint32_t to = KEPO_Image_Colorspace_kepo2zqyra(dst_cs);
        const Layout layout = layoutOf(dst_cs, 24);
        // There is room for three pictures, of which two are drawn, and a gap behind each row that
        // must not confuse the steps.
        const Input input({3, layout.channels, layout.rows, 24}, layout.type, 8);
        ctrl.dst_cs = dst_cs;
        csc.is_cvt_first = convertsFirst;
        const int status = run({image, image}, input);
        // Without a conversion the call must fail and write nothing. Equal spaces need none, and
        // YUV to grey is allowed without one because the luma is simply taken.
        if (from != to && !find_cvt_cs_func(from, to) && !(fromYuv && to == GRAY)) {
          EXPECT_EQ(status, -1);
          EXPECT_TRUE(input.isOld());
          continue;
        }
        ASSERT_EQ(status, 0) << log.take();
        // The 8 bytes are the gap missing after the last row, beyond which the memory ends.
        EXPECT_TRUE(input.isOld(2 * input.steps()[0], 3 * input.steps()[0] - 8)) << "there are two pictures only";
        EXPECT_EQ(input.activeLength(), 2);
        zqyra_pic_tag slot;
        // Views the second picture, so a wrong step from one picture to the next would show.
        ASSERT_EQ(KEPO_Matrix_Construct_ZqyraPicImg_Index4d(input, &slot, KEPO_PIC_ADDR_CPU, 1, dst_cs), 0);
        const bool toYuv = dst_cs <= KEPO_YRA_COLORSPACE_YUV420SP_VU;
        const int channels = to == GRAY ? 1 : 3;
        // A grey source has no colour to give back: chroma becomes the neutral 128, or all three
        // of R, G and B become the luma.
        Numbers inside = from == GRAY ? (toYuv ? Numbers{116, 128, 128} : grey) : toYuv ? yuv : rgb;
        Numbers outside = toYuv ? groundYuv : groundRgb;
        inside.resize(channels);
        outside.resize(channels);
        // Rows 6 to 17.
        for (const auto &[x, y, isInside] :
             {std::tuple(0, 5, false), {23, 18, false}, {0, 6, true}, {23, 17, true}, {12, 12, true}}) {
          uint8_t samples[4];
          ASSERT_EQ(Image_GetPixelValue(&slot, x, y, samples), 0);
          // Conversion and scaling may be off by 3, but the ground is a constant and has to be
          // exact.
          expectNear(samples, isInside ? inside : outside, isInside ? 3 : 0);
        }
      }
    }
  }
}

// Whatever the sides and the order of the steps, a picture of one colour is refused or covers all of the input.
TEST_F(NetworkInputTest, OddAndTinySidesAreDrawnWholeOrNotAtAll) {
  param.csc_param = &csc;
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  const Numbers rgb{200, 90, 30}, yuv{116, 85, 181};
  int drawn = 0;
  for (const Form &form : forms()) {
    // A grey picture cannot carry the colour that is looked for.
    if (form.space == GRAY) continue;
    for (const auto &[srcWidth, srcHeight] : {std::pair(2, 2), {4, 6}, {20, 18}}) {
      const Image image(form.space, srcWidth, srcHeight);
      image.paint(strchr(form.planes[0].samples, 'Y') ? yuv : rgb);
      for (const auto &[width, height] : {std::pair(1, 8), {2, 2}, {3, 4}, {6, 17}, {7, 18}, {9, 33}, {20, 18}}) {
        for (const uint32_t order : {0, 1, 2}) {
          SCOPED_TRACE(testing::Message() << form.space << ", " << srcWidth << " to " << width << ", order " << order);
          csc.is_cvt_first = order;
          const Input input({1, 3, height, width}, KEPO_MATRIX_32F);
          // A refusal is accepted for any of these sizes, but not a half-written input.
          if (run({image}, input) != 0) {
            EXPECT_TRUE(input.isOld());
            continue;
          }
          ++drawn;
          int wrong = 0;
          for (int i = 0; i < 3 * height * width; ++i) {
            // The number runs over columns, then rows, then the planes R, G and B.
            const int c = i / width / height;
            // The negated comparison also counts NaN as wrong.
            wrong += !(std::abs(input.at<float>({0, c, i / width % height, i % width}) - rgb[c]) <= 3);
          }
          EXPECT_EQ(wrong, 0);
        }
      }
    }
  }
  // Without a lower bound the test would pass even if all calls were refused.
  EXPECT_GT(drawn, 300);
}

// Of each type, for a sample and its number in the order R, G, B.
struct Element {
  uint32_t dest, base;
  float scale = 1, bias = 0;

  // Repeats the arithmetic in float first, as the precision of the order of steps is part of the
  // expected result.
  double of(int sample, float mean, float factor) const {
    const float value = (sample - mean) * factor;
    switch (base) {
      case KEPO_MATRIX_32F:
        return value;
      case KEPO_MATRIX_16F:
        return yra::toFloat(yra::toHalf(value));
      case KEPO_MATRIX_32S_Q12:
        // The factor is scaled to 1/4096 steps before it is multiplied, and the fraction is then
        // cut off toward zero.
        return std::trunc((sample - mean) * (factor * 4096));
      default:
        break;
    }
    // In whole steps, so that rounding on the way makes no difference.
    const double low = base == KEPO_MATRIX_8S ? -128 : 0, exact = double(value) * scale + bias;
    // Cuts off the fraction and then limits to the range of the type. With scale 2 and bias 10, a
    // value of 40 gives 90 and one of 200 gives 410, stored as 255.
    return std::min(std::max(std::trunc(exact), low), low + 255);
  }
};

double valueAt(const Input &input, const Numbers &index, int sample, uint32_t base) {
  // Taking the base reduces the Q12 type to plain 32-bit integers, so it shares their case.
  switch (KEPO_MATRIX_TYPE_BASE(base)) {
    case KEPO_MATRIX_32F:
      return input.at<float>(index, sample);
    case KEPO_MATRIX_16F:
      return yra::toFloat(input.at<yra::Half>(index, sample));
    case KEPO_MATRIX_32S:
      return input.at<int32_t>(index, sample);
    case KEPO_MATRIX_8S:
      return input.at<int8_t>(index, sample);
    default:
      return input.at(index, sample);
  }
}

TEST_F(NetworkInputTest, MakesElementsOfAllSamplesAndOfTheGround) {
  // The same pictures are first drawn as plain bytes, and each other type is then compared with
  // the arithmetic of Element applied to those bytes. Scaling and conversion therefore need no
  // reference of their own here.
  const float means[] = {123.675f, 116.25f, 103.5f}, factors[] = {0.017f, 0.0175f, 0.018f};
  // These factors are powers of two, which a float holds exactly.
  const float wholeMeans[] = {120, 110, 100}, wholeFactors[] = {0.5f, 0.25f, 2};
  const Element elements[] = {{CNN_PREPROCESS_DEST_32F, KEPO_MATRIX_32F},
                              {CNN_PREPROCESS_DEST_16F, KEPO_MATRIX_16F},
                              {CNN_PREPROCESS_DEST_32S_Q12, KEPO_MATRIX_32S_Q12},
                              {CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8U, 2, 10},
                              {CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8S, 0.5f, -4}};
  // Mode 2 takes a mean for each channel, and mode 4 below a factor for each.
  param.mean_mode = 2;
  param.norm_mode = 4;
  csc.is_fixed_scale = 1;
  // Red is 0x10, green 0x20 and blue 0x30, so swapped channels show on the ground as well.
  csc.fill_color = 0x302010;
  param.csc_param = &csc;
  for (const uint32_t from : {NV12, RGB24, GRAY}) {
    // Wider, higher and of the input's size.
    for (const auto &[width, height] : {std::pair(64, 40), {38, 70}, {42, 36}}) {
      const Image image(from, width, height);
      for (const uint32_t dst_cs : {1, 4, 5, 6, 7}) {
        const Layout plain = layoutOf(dst_cs, 36);
        const Input samples({2, plain.channels, 36, 42}, plain.type);
        param.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
        ctrl.dst_cs = dst_cs;
        ASSERT_EQ(run({image, image}, samples), 0);
        for (const Element &element : elements) {
          SCOPED_TRACE(testing::Message() << from << " to " << dst_cs << " of type " << element.base << ", " << width);
          const bool isWhole = element.dest == CNN_PREPROCESS_DEST_8BIT;
          param.mean = isWhole ? wholeMeans : means;
          param.normalize_value = isWhole ? wholeFactors : factors;
          param.dest_data_type = element.dest;
          const int count = KEPO_MATRIX_TYPE_CHANNEL(plain.type);
          // The number of samples less one goes into the bits from 4 upwards, so three samples add
          // 2 << 4 = 32 to the type.
          const Input input({2, plain.channels, 36, 42}, element.base | (count - 1) << 4, 8);
          // Has to come before the call, which reads scale and bias from the matrix.
          KEPO_Matrix_SetScaleAndBias(input, element.scale, element.bias);
          ASSERT_EQ(run({image, image}, input), 0) << log.take();
          const bool isBgr = dst_cs >= KEPO_YRA_COLORSPACE_BGR;
          int wrong = 0;
          for (int i = 0; i < plain.channels * 36 * 42 * count; ++i) {
            // Means and factors are in the order R, G, B even when the destination is BGR, so its
            // first sample uses number 2. Of channel and plane one is always 0, which is why they
            // can be added.
            const int plane = i / count / 42 / 36, channel = plane + i % count, c = isBgr ? 2 - channel : channel;
            // Looks at the second picture of the batch.
            const Numbers index{1, plane, i / count / 42 % 36, i / count % 42};
            const double expected = element.of(samples.at(index, i % count), param.mean[c], param.normalize_value[c]);
            wrong += valueAt(input, index, i % count, element.base) != expected;
          }
          EXPECT_EQ(wrong, 0);
        }
      }
    }
  }
}

TEST_F(NetworkInputTest, ValuesWorkedOutByHand) {
  const float mean[] = {128, 117, 104}, one[] = {1, 1, 1}, zero[] = {0, 0, 0};
  const struct {
    Element element;
    uint32_t dst_cs, mean_mode, norm_mode;
    const float *means;
    int sample;
    // Mode 2 of the normalisation divides by 128: in Q12, (255 - 128) * 32 = 4064. In BGR the
    // first sample takes the third mean, 110 - 104 = 6. Mean mode 3 with normalisation mode 5
    // changes nothing. Fractions are cut off, so (255 - 128) * 0.5 gives 63. The type for bytes
    // only quantises an unsigned matrix, (100 - 128) * 0.5 + 70 = 56, but leaves the samples of a
    // signed one as they are.
    double expected;
  } rows[] = {
      {{CNN_PREPROCESS_DEST_32F, KEPO_MATRIX_32F}, 1, 0, 1, zero, 255, 1.00000024f},
      {{CNN_PREPROCESS_DEST_32F, KEPO_MATRIX_32F}, 6, 2, 0, mean, 110, 6},
      {{CNN_PREPROCESS_DEST_32F, KEPO_MATRIX_32F}, 4, 2, 0, mean, 110, -18},
      {{CNN_PREPROCESS_DEST_32F, KEPO_MATRIX_32F}, 4, 3, 5, mean, 110, 110},
      {{CNN_PREPROCESS_DEST_32S_Q12, KEPO_MATRIX_32S_Q12}, 1, 1, 2, mean, 0, -4096},
      {{CNN_PREPROCESS_DEST_32S_Q12, KEPO_MATRIX_32S_Q12}, 1, 1, 2, mean, 255, 4064},
      {{CNN_PREPROCESS_DEST_32S_Q12, KEPO_MATRIX_32S_Q12}, 1, 1, 2, mean, 129, 32},
      {{CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8S, 0.5f, 0}, 1, 1, 0, mean, 0, -64},
      {{CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8S, 0.5f, 0}, 1, 1, 0, mean, 255, 63},
      {{CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8U, 2, 10}, 1, 0, 2, zero, 128, 12},
      {{CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8U, 2, 10}, 1, 0, 3, zero, 200, 255},
      {{CNN_PREPROCESS_DEST_8BIT, KEPO_MATRIX_8U}, 1, 1, 1, mean, 200, 200},  // the matrix is not quantised
      {{CNN_PREPROCESS_DEST_8U_ONLY, KEPO_MATRIX_8S, 0.5f, 0}, 1, 1, 0, mean, 77, 77},
      {{CNN_PREPROCESS_DEST_8U_ONLY, KEPO_MATRIX_8U, 0.5f, 70}, 1, 1, 0, mean, 100, 56},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(&row - rows);
    // The picture has the colour space and the size of the input, so neither conversion nor
    // scaling touches the sample.
    const Image image(row.dst_cs == 1 ? GRAY : row.dst_cs == 4 ? RGB24 : BGR24, 19, 4);
    image.paint({row.sample, row.sample, row.sample});
    const Layout layout = layoutOf(row.dst_cs, 4, row.element.base);
    const Input input({1, 1, 4, 19}, layout.type);
    KEPO_Matrix_SetScaleAndBias(input, row.element.scale, row.element.bias);
    param.mean_mode = row.mean_mode;
    param.mean = row.means;
    param.norm_mode = row.norm_mode;
    param.normalize_value = one;
    param.dest_data_type = row.element.dest;
    ctrl.dst_cs = row.dst_cs;
    ASSERT_EQ(run({image}, input), 0) << log.take();
    // A width of 19 is no multiple of 8 or 16, so the last column tests the remainder after whole
    // blocks and the first one a block itself.
    for (const int x : {0, 18}) EXPECT_EQ(valueAt(input, {0, 0, 3, x}, 0, row.element.base), row.expected);
  }
}

TEST_F(NetworkInputTest, NormalisesWholeBatches) {
  const float means[] = {10, 20, 30};
  param.mean_mode = 2;
  param.mean = means;
  param.norm_mode = 2;
  // Of three indexes with two pictures each, two are in use.
  const Tensor::Index sizes{3, 3, 2, 2, 17};
  Tensor samples(sizes, KEPO_MATRIX_8U), floats(sizes), fixed(sizes, KEPO_MATRIX_32S_Q12);
  samples.fill(94);
  const auto expectPlanes = [](const Tensor &tensor, const std::vector<double> &planes, double old) {
    // The first two indexes must hold the value of their channel, and the third its old content.
    tensor.forEach([&](const Tensor::Index &at) { ASSERT_EQ(tensor.stored(at), at[0] < 2 ? planes[at[1]] : old); });
  };
  EXPECT_EQ(subMeanAndNormalizeU8toF32(samples, floats, 4, &param, KEPO_YRA_COLORSPACE_YUV420SP), -2);
  EXPECT_NE(log.take().find("Not support color space:2\n"), std::string::npos);
  // Eight pictures would take four indexes, and there are three.
  EXPECT_EQ(subMeanAndNormalizeU8toF32(samples, floats, 8, &param, KEPO_YRA_COLORSPACE_BGRP), -1);
  ASSERT_EQ(subMeanAndNormalizeU8toF32(samples, floats, 4, &param, KEPO_YRA_COLORSPACE_BGRP), 0);
  // The first plane is blue and takes the third mean: (94 - 30) / 128 = 0.5.
  expectPlanes(floats, {0.5, 74 / 128.0, 84 / 128.0}, 0);
  param.dest_data_type = CNN_PREPROCESS_DEST_32S_Q12;
  ASSERT_EQ(subMeanAndNormalizeU8toS32(samples, fixed, 4, &param, KEPO_YRA_COLORSPACE_RGBP), 0);
  // One in Q12 is 4096, and divided by 128 this leaves 32 for each step of the sample.
  expectPlanes(fixed, {84 * 32, 74 * 32, 64 * 32}, 0);
  param.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
  KEPO_Matrix_SetScaleAndBias(samples, 64, 5);
  // Works in place and comes last, because it overwrites the samples that the calls above read.
  // Red gives (94 - 10) / 128 * 64 + 5 = 47.
  ASSERT_EQ(subMeanAndNormalizeAndQuantizeU8toU8(samples, samples, 4, &param, KEPO_YRA_COLORSPACE_RGBP), 0);
  expectPlanes(samples, {47, 42, 37}, 94);
}

TEST_F(NetworkInputTest, DrawsIntoRectangles) {
  const Image image(GRAY, 32, 16);
  image.paint({100});
  csc.fill_color = 0x808080;
  param.csc_param = &csc;
  param.mean_mode = 1;
  const float mean = 28;
  param.mean = &mean;
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_Y;
  // With this flag each picture has two rectangles: first the region of the source, then the place
  // in the input.
  ctrl.dst_rect_flag = 2;
  constexpr int kOld = -1;
  const struct {
    uint32_t fills;
    // Flag 0 leaves the surroundings alone, 1 paints them, and 2 paints the ground over the place
    // as well, without the picture.
    int inside, outside;
  } rows[] = {{0, 100, kOld}, {1, 100, 128}, {2, 128, 128}};
  for (const auto &row : rows) {
    for (const uint32_t dest : {CNN_PREPROCESS_DEST_8BIT, CNN_PREPROCESS_DEST_32F}) {
      SCOPED_TRACE(testing::Message() << "fill flag " << row.fills << ", elements " << dest);
      const bool isFloat = dest == CNN_PREPROCESS_DEST_32F;
      // The second input is never written and supplies the byte that untouched memory holds.
      const Input input({1, 1, 12, 21}, isFloat ? KEPO_MATRIX_32F : KEPO_MATRIX_8U), before({1});
      param.dest_data_type = dest;
      ctrl.dst_fill_flag = row.fills;
      ASSERT_EQ(run({image}, input, {{{4, 2}, {27, 13}}, {{5, 3}, {17, 11}}}), 0);
      EXPECT_EQ(ctrl.dst_fill_result, 0u);
      for (int y = 0; y < 12; ++y) {
        for (int x = 0; x < 21; ++x) {
          // Both corners belong to the place, which is thus 13 wide and 9 high.
          const bool isInside = x >= 5 && x <= 17 && y >= 3 && y <= 11;
          const int expected = isInside ? row.inside : row.outside;
          if (expected == kOld) {
            ASSERT_EQ(input.at({0, 0, y, x}), before.at({0})) << x << ", " << y;
          } else if (isFloat) {
            // The mean is taken off the ground as well: 128 - 28 = 100.
            ASSERT_EQ(input.at<float>({0, 0, y, x}), expected - mean) << x << ", " << y;
          } else {
            ASSERT_EQ(input.at({0, 0, y, x}), expected) << x << ", " << y;
          }
        }
      }
    }
  }
  KEPO_Rect_t region;
  KEPO_Image_GetROI(image, &region);
  // The region of the last call stays set in the image.
  EXPECT_EQ((Numbers{region.ul.x, region.ul.y, region.lr.x, region.lr.y}), (Numbers{4, 2, 27, 13}));

  // Nowhere to draw, and nothing asked for.
  const Input input({1, 1, 12, 20});
  // The fill flag is still 2 from the last row. Without a place to draw into, the call succeeds
  // and leaves even the ground unpainted.
  ctrl.dst_rect_flag = 0;
  ASSERT_EQ(run({image}, input), 0);
  EXPECT_TRUE(input.isOld());
}

TEST_F(NetworkInputTest, SeveralPicturesShareAnIndexOfFiveDimensions) {
  const Image dark(RGB24, 16, 8), light(NV12, 16, 8);
  dark.paint({10, 20, 30});
  // Luma 235 with neutral chroma is white in video range and becomes 255 in all of R, G and B.
  light.paint({235, 128, 128});
  const Input input({3, 3, 2, 8, 16}, KEPO_MATRIX_32F);
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  // Picture n goes to index n / 2 and place n % 2, so the third picture opens index 1. The mixed
  // order shows any swap of the two.
  ASSERT_EQ(run({dark, light, light, dark}, input), 0);
  EXPECT_EQ(input.activeLength(), 2);
  for (const int c : {0, 1, 2}) {
    EXPECT_EQ(input.at<float>({0, c, 0, 7, 15}), 10 * (c + 1));
    EXPECT_EQ(input.at<float>({0, c, 1, 0, 0}), 255);
    EXPECT_EQ(input.at<float>({1, c, 0, 7, 15}), 255);
    EXPECT_EQ(input.at<float>({1, c, 1, 0, 0}), 10 * (c + 1));
  }
  EXPECT_TRUE(input.isOld(2 * input.steps()[0], 3 * input.steps()[0]));
}

TEST_F(NetworkInputTest, PlanesMayBeMatricesOfTheirOwn) {
  const Image image(NV12, 32, 16);
  image.paint({90, 60, 200});
  const Input y({2, 1, 8, 16}), u({2, 1, 4, 8}), v({2, 1, 4, 8});
  const kepo_matrix_t planes[] = {y, u, v};
  kepo_image_t const images[] = {image, image};
  param.default_fixed_scale = 1;
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_YUV420;
  ctrl.dst_matrix_num = 3;
  const auto runList = [&] {
    // The number of pictures is 1 although two are listed, and the matrices have room for two.
    return unit.CnnPreProcess(images, nullptr, 1, const_cast<kepo_matrix_t *>(planes), &param, &ctrl);
  };
  ASSERT_EQ(runList(), 0) << log.take();
  EXPECT_EQ((Numbers{y.at({0, 0, 7, 15}), u.at({0, 0, 3, 7}), v.at({0, 0, 3, 7})}), (Numbers{90, 60, 200}));
  // Each of the three matrices has its own active range, and each must be set to the one picture.
  EXPECT_EQ(y.activeLength() + u.activeLength() + v.activeLength(), 3);
  EXPECT_EQ(ctrl.dst_fill_result, 2u);
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  // Separate planes can be drawn as bytes, but this colour space cannot be made into float
  // elements.
  EXPECT_EQ(runList(), -2);
  EXPECT_NE(log.take().find("Not support color space:0\n"), std::string::npos);
}

TEST_F(NetworkInputTest, RefusesBeforeItWrites) {
  const Image nv12(NV12, 32, 16), rgb(RGB24, 32, 16), thin(RGB24, 32, 2);
  const Input odd({5, 3, 8, 15}), even({5, 3, 8, 16}), floats({5, 3, 8, 16}, KEPO_MATRIX_32F),
      words({5, 3, 8, 16}, KEPO_MATRIX_16S);
  param.csc_param = &csc;
  // A refusal must leave no trace: besides the status and the log line it checks the old bytes,
  // the fill result of 77 and the active range, which is still all five indexes. Taking the log
  // empties it, so a line cannot serve two cases.
  const auto refused = [&](int status, const Input &input, const char *line) {
    EXPECT_EQ(status, -1) << line;
    EXPECT_NE(log.take().find(line), std::string::npos) << line;
    EXPECT_TRUE(input.isOld()) << line;
    EXPECT_EQ(ctrl.dst_fill_result, 77u);
    EXPECT_EQ(input.activeLength(), 5);
  };
  refused(run({nv12}, odd), odd, "dst matrix is not even aligned with color space 5\n");
  csc.csc_mode = 3;  // there is none for planes of RGB
  refused(run({nv12}, even), even, "ImageConvertExt failed, ret:-1\n");
  // Each setting is put back before the next case, which would otherwise be refused for the old
  // reason.
  csc.csc_mode = 0;
  csc.resize_mode = 7;
  refused(run({rgb}, even), even, "ImageResize failed, ret:-1\n");
  csc.resize_mode = 0;
  refused(run({rgb}, even, {{{3, 3}, {3, 9}}}), even, "tmp_Rect_ul_x_y_(3_3)_lr_x_y(3_9)\n");
  refused(run({rgb}, even, {{{0, 0}, {32, 9}}}), even, "src_image[0]_w_h(32_16)");
  param.dest_data_type = 5;
  // An empty text is found in any log, so no particular message is asked for here.
  refused(run({rgb}, even), even, "");

  // With elements to be made, one bad picture keeps all others away.
  csc.is_fixed_scale = 1;
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  // Scaling 32x2 to a width of 16 leaves one row, which is too low. Float elements are made after
  // all pictures have been drawn as bytes, so none of them reaches the input.
  refused(run({rgb, nv12, thin, rgb, rgb}, floats), floats, "dst_img width,height[16:1], must be greater than or");
  param.dest_data_type = CNN_PREPROCESS_DEST_8BIT;
  EXPECT_EQ(run({rgb, nv12, thin, rgb, rgb}, even), -1);
  // Bytes are drawn straight into the input. The pictures before the bad one are therefore there,
  // and the bad one and those after it are not.
  EXPECT_FALSE(even.isOld(even.steps()[0], 2 * even.steps()[0]));
  EXPECT_TRUE(even.isOld(2 * even.steps()[0], 5 * even.steps()[0]));

  csc.is_fixed_scale = 0;
  ctrl.dst_rect_flag = 1;
  // The four places are left of the input, too wide by one column, too high by one row and
  // reversed.
  for (const KEPO_Rect_t &outside :
       {KEPO_Rect_t{{-2, 0}, {7, 7}}, {{0, 0}, {16, 7}}, {{0, 0}, {7, 8}}, {{5, 5}, {4, 7}}}) {
    refused(run({rgb}, words, {outside}), words, "");
  }
}

TEST_F(NetworkInputTest, RefusesPicturesAndPlacesThatItCannotReach) {
  const Input input({1, 3, 8, 16});
  zqyra_pic_tag physical = GuardedPicture(NV12, 32, 16).pic;
  // Moves the first address into the second and clears the first, so that the picture has no
  // address for the processor.
  physical.buffer_addr2 = std::exchange(physical.buffer_addr1, {});
  kepo_image_t image = nullptr;
  ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&image, &physical, KEPO_BUFFER_F_PTR_HW), 0);
  EXPECT_EQ(run({image}, input), -1);
  EXPECT_EQ(KEPO_Image_Destroy(image), 0);

  const Image i444(ZQYRA_COLORSPACE_I444, 32, 16);
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_YUV444;
  ctrl.dst_rect_flag = 1;
  // A 4:4:4 picture can be drawn at the origin, as the last call shows, but not at an offset.
  EXPECT_EQ(run({i444}, input, {{{4, 2}, {11, 7}}}), -1);
  EXPECT_TRUE(input.isOld());
  EXPECT_EQ(run({i444}, input, {{{0, 0}, {11, 7}}}), 0);
}

TEST_F(NetworkInputTest, TheNetworkSeesAllOfAGrowingBatch) {
  const Image image(GRAY, 16, 8);
  const Tensor input({3, 1, 8, 16}, KEPO_MATRIX_8U);
  ctrl.dst_cs = KEPO_YRA_COLORSPACE_Y;
  // The batch grows from 1 to 3 and shrinks to 2. An active range kept from the call before would
  // hide pictures from the device.
  for (const int count : {1, 3, 2}) {
    // The colour is the number of pictures, so bytes left over from an earlier round do not pass
    // for new ones.
    image.paint({count});
    ASSERT_EQ(run(std::vector<kepo_image_t>(count, image), input), 0);
    // Hands the written part to the device, whose view is compared below.
    ASSERT_EQ(KEPO_Matrix_Read_HW(input), 0);
    const int bytes = count * 8 * 16;
    const auto *const seen =
        nvt_host::deviceView(reinterpret_cast<uintptr_t>(KEPO_Matrix_Ptr2_HW(input, nullptr)), bytes);
    EXPECT_EQ(std::count(seen, seen + bytes, count), bytes);
  }
}

TEST_F(NetworkInputTest, AWarmCallAllocatesNothing) {
  const Image image(NV12, 96, 54);
  const Input input({1, 3, 64, 64}, KEPO_MATRIX_32F);
  param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  for (const uint32_t convertsFirst : {0, 1}) {
    csc.is_cvt_first = convertsFirst;
    csc.is_fixed_scale = 1;
    param.csc_param = &csc;
    // The list is made before the count is taken, so its own allocation is not included.
    const std::vector<kepo_image_t> images{image};
    // The first call with each order of steps may still allocate its buffers. The second repeats
    // it exactly and must find them ready.
    ASSERT_EQ(run(images, input), 0);
    const int before = allocationCount();
    ASSERT_EQ(run(images, input), 0);
    EXPECT_EQ(allocationCount(), before);
  }
}

}  // namespace
