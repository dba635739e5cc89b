// Background segmentation by a mixture of Gaussians whose number adapts for each pixel, with the marking of shadows; of
// grey or colour pictures and of feature maps.
#include <cfloat>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/background.h"

// This operation tells of its failures under a tag of its own.
#define LOG_FAILURE(...)                                                                                \
  do {                                                                                                  \
    if (ZQYRA_ALG_Log_GetModuleLevel("vorpane") >= ZQYRA_ALG_LOG_ERROR)                                 \
      ZQYRA_ALG_Log_Print("vorpane", "Error", __FILE__, __LINE__, "Gmm2Seq_Segmentation", __VA_ARGS__); \
  } while (0)

namespace {

using namespace yra;
using namespace yra::filter;

constexpr int kMostModes = 255;  // a byte counts them

struct Mode {
  float weight, variance;
};

// The modes of all pixels, those of each by falling weight. With kChannels 0 the number of channels is not fixed.
template <int kChannels>
class Model {
 public:
  Model(const gmm2_seq_i &state, int channels, float rate)
      : state_(state),
        channels_(channels),
        capacity_(static_cast<int>(state.mixture_num)),
        rate_(rate),
        shadow_(fillValue<uint8_t>(state.shadow_value)) {}

  int open() {
    ALG_CHECK_TEXT(allModes_ = openModel<Mode>(state_.gmm2_models), "gmm2_models != NULL");
    ALG_CHECK_TEXT(allMeans_ = openModel<float>(state_.bg_mean), "bg_mean != NULL");
    ALG_CHECK_TEXT(allCounts_ = openModel<uint8_t>(state_.modes_used), "modes_used != NULL");
    return 0;
  }

  // Learns a value of the pixel with the given raster index, and answers what it is.
  uint8_t learn(int64_t pixel, const float *value) {
    modes_ = allModes_ + pixel * capacity_;
    means_ = allMeans_ + pixel * capacity_ * channels();
    count_ = std::min<int>(allCounts_[pixel], capacity_);
    learnt_ = nullptr;
    const bool background = updateModes(value);
    if (!learnt_ && rate_ > 0) addMode(value);
    allCounts_[pixel] = static_cast<uint8_t>(count_);
    return background ? kBackground : state_.detect_shadows != 0 && isShadow(value) ? shadow_ : kForeground;
  }

  // The mean of the mode that the last value has fitted or founded; null when there is none.
  const float *learnt() const { return learnt_; }

 private:
  int channels() const { return kChannels != 0 ? kChannels : channels_; }
  float *mean(int m) const { return means_ + int64_t{m} * channels(); }

  // Moves a mode up past those that are not heavier than the given weight. Answers its new place.
  int raise(int m, float weight) {
    for (; m > 0 && !(modes_[m - 1].weight > weight); --m) {
      std::swap(modes_[m - 1], modes_[m]);
      std::swap_ranges(mean(m - 1), mean(m), mean(m));
    }
    return m;
  }

  float squaredDistance(int m, const float *value) const {
    float sum = 0;
    for (int c = 0; c < channels(); ++c) sum = std::fma(mean(m)[c] - value[c], mean(m)[c] - value[c], sum);
    return sum;
  }

  void fit(int m, const float *value, float distance, float weight) {
    const float share = weight != 0 ? rate_ / weight : 0, variance = modes_[m].variance;
    float *const means = mean(m);
    for (int c = 0; c < channels(); ++c) means[c] = std::fma(-(means[c] - value[c]), share, means[c]);
    modes_[m].variance =
        std::min(std::max(std::fma(distance - variance, share, variance), state_.min_variance), state_.max_variance);
  }

  // Lets all modes fade and the first that fits grow. Answers whether the value is background.
  bool updateModes(const float *value) {
    const float prune = rate_ * state_.complexity_reduction;
    bool background = false;
    float total = 0;
    for (int m = 0; m < count_; ++m) {
      float weight = std::fma(modes_[m].weight, 1 - rate_, -prune);
      int place = m;
      if (!learnt_) {
        const float distance = squaredDistance(m, value), variance = modes_[m].variance;
        background |= total < state_.background_ratio && state_.var_threshold * variance > distance;
        if (state_.var_threshold_gen * variance > distance) {
          weight += rate_;
          fit(m, value, distance, weight);
          place = raise(m, weight);
          learnt_ = mean(place);
        }
      }
      if (weight < prune) weight = 0, --count_;
      total += modes_[place].weight = weight;
    }
    const float scale = std::abs(total) > FLT_EPSILON ? 1 / total : 0;
    for (int m = 0; m < count_; ++m) modes_[m].weight *= scale;
    return background;
  }

  // Where there is no room, in place of the lightest.
  void addMode(const float *value) {
    count_ = std::min(count_ + 1, capacity_);
    const int last = count_ - 1;
    for (int m = 0; m < last; ++m) modes_[m].weight *= 1 - rate_;
    modes_[last] = {last == 0 ? 1 : rate_, state_.init_variance};
    std::copy_n(value, channels(), mean(last));
    learnt_ = mean(raise(last, rate_));
  }

  // A shadow is a background mode made darker alike in all channels.
  bool isShadow(const float *value) const {
    float total = 0;
    for (int m = 0; m < count_; ++m) {
      const float *const means = mean(m);
      float along = 0, length = 0;
      for (int c = 0; c < channels(); ++c) along += value[c] * means[c], length += means[c] * means[c];
      if (length == 0) return false;
      if (along <= length && along >= state_.shadow_threshold * length) {
        const float brightness = along / length;
        float distance = 0;
        for (int c = 0; c < channels(); ++c) {
          const float off = brightness * means[c] - value[c];
          distance += off * off;
        }
        if (distance < state_.var_threshold * modes_[m].variance * brightness * brightness) return true;
      }
      if ((total += modes_[m].weight) > state_.background_ratio) return false;
    }
    return false;
  }

  const gmm2_seq_i state_;
  const int channels_, capacity_;
  const float rate_;
  const uint8_t shadow_;
  Mode *allModes_ = nullptr;
  float *allMeans_ = nullptr;
  uint8_t *allCounts_ = nullptr;
  // Of the pixel in hand.
  Mode *modes_ = nullptr;
  float *means_ = nullptr;
  int count_ = 0;
  const float *learnt_ = nullptr;
};

// What is not given has no address.
struct Frame {
  int rows, cols, channels;
  MatrixWindow image, foreground, background, mask;
};

template <int kChannels>
int Gmm2Seq_Seg_Image(const gmm2_seq_i &state, const Frame &frame, float rate) {
  Model<kChannels> model(state, kChannels, rate);
  ALG_CHECK_STATUS(model.open());
  for (int64_t y = 0; y < frame.rows; ++y) {
    const auto rowOf = [y](const MatrixWindow &plane) {
      return plane.data ? plane.data + y * plane.steps[0] : nullptr;
    };
    const uint8_t *const pixels = rowOf(frame.image), *const excluded = rowOf(frame.mask);
    uint8_t *const foreground = rowOf(frame.foreground), *const background = rowOf(frame.background);
    for (int64_t x = 0, cols = frame.cols; x < cols; ++x) {
      float value[kChannels];
      std::copy_n(pixels + x * kChannels, kChannels, value);
      const uint8_t result = excluded && excluded[x] != 0 ? kBackground : model.learn(y * cols + x, value);
      if (foreground) foreground[x] = result;
      if (!background || !model.learnt()) continue;
      for (int c = 0; c < kChannels; ++c) background[x * kChannels + c] = saturate<uint8_t>(model.learnt()[c]);
    }
  }
  return 0;
}

int Gmm2Seq_Seg_Feature(AlgUtilsACCUnit &unit, const gmm2_seq_i &state, const Frame &frame, float rate) {
  Model<0> model(state, frame.channels, rate);
  ALG_CHECK_STATUS(model.open());
  float *const value = unit.scratch<float>(frame.channels);
  if (!value) return -1;
  const GreyView features(frame.image);
  for (int64_t y = 0; y < frame.rows; ++y) {
    for (int64_t x = 0; x < frame.cols; ++x) {
      for (int c = 0; c < frame.channels; ++c) value[c] = load<float>(features.at(0, c, y, x));
      MatrixView<uint8_t>(frame.foreground).row(y)[x] = model.learn(y * frame.cols + x, value);
    }
  }
  return 0;
}

// Draws the rectangles into the state's own mask, which is made when it is first needed.
int drawMask(gmm2_seq_i &state, const zqyra_rect_tag *rects, int count, Frame &frame) {
  const int rows = frame.rows, cols = frame.cols;
  const uint64_t size = uint64_t{1} * rows * cols;
  const int status = state.mask_buffer ? 0 : KEPO_Buffer_Create(&state.mask_buffer, size, nullptr, nullptr, 0);
  if (status != 0) {
    LOG_FAILURE("create mask failed, ret = %d \n", status);
    return -1;
  }
  ALG_CHECK(holdsBytes(state.mask_buffer, {rows, cols}));
  uint8_t *const mask = openModel<uint8_t>(state.mask_buffer, Access::write);
  if (!mask) return -1;
  memset(mask, 0, size);
  for (const zqyra_rect_tag *rect = rects; rect < rects + count; ++rect) {
    const int left = std::max<int>(rect->ul.x, 0), width = std::min<int>(rect->lr.x, cols - 1) - left + 1;
    for (int64_t y = std::max<int>(rect->ul.y, 0); width > 0 && y <= std::min<int>(rect->lr.y, rows - 1); ++y) {
      memset(mask + y * cols + left, 255, width);
    }
  }
  frame.mask = {mask, 2, KEPO_MATRIX_8U, 1, {rows, cols}, {cols, 1}};
  return 0;
}

// Finds the frame's size and tests the matrices against it. Only a picture with a mask may go without a result.
int measure(kepo_matrix_t img_data, kepo_matrix_t fg_data, kepo_matrix_t bg_data, kepo_matrix_t mask, bool masked,
            Frame &frame) {
  const int32_t *const sizes = KEPO_Matrix_Sizes(img_data);
  if (KEPO_Matrix_Ndims(img_data) == 4) {
    frame = {sizes[2], sizes[3], sizes[1], {}, {}, {}, {}};
    ALG_CHECK(KEPO_Matrix_Type(img_data) == KEPO_MATRIX_32F);
  } else {
    frame = {sizes[0], sizes[1], masked || KEPO_Matrix_Type(img_data) == KEPO_MATRIX_8UC3 ? 3 : 1, {}, {}, {}, {}};
    ALG_CHECK(isPicture(img_data, frame.rows, frame.cols, frame.channels));
  }
  ALG_CHECK((masked && !fg_data) || isPicture(fg_data, frame.rows, frame.cols, 1));
  ALG_CHECK(!bg_data || isPicture(bg_data, frame.rows, frame.cols, frame.channels));
  ALG_CHECK(!mask || isPicture(mask, frame.rows, frame.cols, 1));
  return 0;
}

// A buffer that is missing altogether fails later, when it is opened.
int checkModel(const gmm2_seq_i &state, const Frame &frame) {
  ALG_CHECK(state.mixture_num >= 1 && state.mixture_num < kMostModes + 1);
  const int64_t pixels = int64_t{frame.rows} * frame.cols, modes = static_cast<int>(state.mixture_num);
  ALG_CHECK(!state.gmm2_models || holdsBytes(state.gmm2_models, {pixels, modes, sizeof(Mode)}));
  ALG_CHECK(!state.bg_mean || holdsBytes(state.bg_mean, {pixels, modes, frame.channels, sizeof(float)}));
  ALG_CHECK(!state.modes_used || holdsBytes(state.modes_used, {pixels}));
  return 0;
}

int openFrame(kepo_matrix_t img_data, kepo_matrix_t fg_data, kepo_matrix_t bg_data, kepo_matrix_t mask, Frame &frame) {
  const auto open = [](kepo_matrix_t matrix, Access access, MatrixWindow &window) {
    if (matrix) window = openMatrix(matrix, access, Extent::whole);
    return !matrix || window.data;
  };
  if (!open(img_data, Access::read, frame.image) || !open(mask, Access::read, frame.mask)) return -1;
  if (!open(fg_data, Access::write, frame.foreground) || !open(bg_data, Access::readWrite, frame.background)) return -1;
  ALG_CHECK(!fg_data ||
            !(overlapShifted(frame.image, frame.foreground) || overlapShifted(frame.mask, frame.foreground)));
  ALG_CHECK(!bg_data || !overlapShifted(frame.image, frame.background));
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::Gmm2Seq_Segmentation(gmm2_seq_i *state, kepo_matrix_t img_data, kepo_matrix_t fg_data,
                                          kepo_matrix_t bg_data, float learning_rate, kepo_matrix_t mask,
                                          zqyra_rect_tag *rects, int32_t rect_num) {
  ALG_CHECK_TEXT(state != NULL, "gmm2_seq_i != NULL");
  const int ndims = KEPO_Matrix_Ndims(img_data);
  if (ndims != 2 && ndims != 4) {
    LOG_FAILURE("img_data ndims is support 2 or 4, current is %d\n", ndims);
    return -1;
  }
  // A feature map has no mask, and only a picture without one has a picture of its background.
  const bool features = ndims == 4, draws = !features && rects && rect_num > 0;
  if (features) mask = nullptr;
  if (features || draws || mask) bg_data = nullptr;
  Frame frame{};
  ALG_CHECK_STATUS(measure(img_data, fg_data, bg_data, mask, draws || mask, frame));
  ALG_CHECK_STATUS(checkModel(*state, frame));
  if (draws) ALG_CHECK_STATUS(drawMask(*state, rects, rect_num, frame));
  ALG_CHECK_STATUS(openFrame(img_data, fg_data, bg_data, mask, frame));

  const int status = features              ? Gmm2Seq_Seg_Feature(*this, *state, frame, learning_rate)
                     : frame.channels == 3 ? Gmm2Seq_Seg_Image<3>(*state, frame, learning_rate)
                                           : Gmm2Seq_Seg_Image<1>(*state, frame, learning_rate);
  if (status == 0) return 0;
  LOG_FAILURE("ret = %d \n", status);
  return -1;
}
