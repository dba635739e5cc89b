// Background segmentation of grey video by a mixture of a fixed number of Gaussians for each pixel.
#include <cfloat>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/filter/background.h"

namespace {

using namespace yra;
using namespace yra::filter;

// The key of a new component is fixed: it equals weight over standard deviation, as update
// computes it, for a deviation of 30 (0.05 / 30).
constexpr float kNewWeight = 0.05f, kNewKey = 0.0016666667f;

struct Component {
  // A model of zeros therefore counts as one that has learnt nothing.
  bool empty() const { return weight < FLT_EPSILON; }

  // This is also the layout of the model buffer, so a change of the order or the types changes how
  // stored models are read.
  float key, weight, mean, variance;
};

// The components of one pixel, by falling key.
class Mixture {
 public:
  Mixture(const gmm_seq_i &state, Component *components, int count) : state_(state), c_(components), count_(count) {}

  // Reads the model without changing it. With weights 0.6, 0.3, 0.1 and a ratio of 0.7 the sum
  // first exceeds the ratio at j = 1, so components 0 and 1 are background and 2 is not.
  bool isBackground(float pixel) const {
    const int k = find(pixel);
    if (!inUse(k)) return false;
    float cumulative = 0;
    for (int j = 0; j < count_; ++j) {
      if ((cumulative += c_[j].weight) > state_.background_ratio) return k <= j;
    }
    return false;
  }

  // Answers whether the pixel is background in the model that has learnt it.
  bool learn(float pixel, float rate) {
    const int k = find(pixel);
    float total = 0;
    for (int j = 0; j <= std::min(k, count_ - 1); ++j) total += c_[j].weight;
    int hit;
    if (inUse(k)) {
      total -= c_[k].weight;
      hit = update(k, pixel, rate);
      for (int j = k; j < count_; ++j) total += c_[j].weight;
    } else {
      // Nothing matched: the pixel founds a component in the first empty place or, when all are in
      // use, replaces the last.
      hit = std::min(k, count_ - 1);
      total += kNewWeight - c_[hit].weight;
      c_[hit] = {kNewKey, kNewWeight, pixel, state_.init_variance};
    }
    // The place counts from 0 and normalise answers a number of components, so an answer of 0
    // makes no pixel background.
    return hit < normalise(total);
  }

 private:
  bool inUse(int k) const { return k < count_ && !c_[k].empty(); }

  // The first component that matches or is empty; the count when there is none.
  int find(float pixel) const {
    // An empty component ends the search, so those in use must stand before it. inUse tests the
    // index first, which keeps k == count_ from being read.
    int k = 0;
    for (; inUse(k); ++k) {
      const float distance = pixel - c_[k].mean;
      // Compares squares, which spares a root: with a threshold of 4 and a variance of 25,
      // distances below 10 match.
      if (state_.var_threshold * c_[k].variance > distance * distance) break;
    }
    return k;
  }

  // Answers the component's new place.
  int update(int k, float pixel, float rate) {
    const Component old = c_[k];
    const float distance = pixel - old.mean;
    // The variance moves towards the squared distance from the old mean by the share rate, but not
    // below min_variance, since its root divides the weight next.
    const float variance =
        std::max(std::fma(distance * distance - old.variance, rate, old.variance), state_.min_variance);
    // The weight moves towards 1 by the same share: 0.5 at a rate of 0.1 becomes 0.55.
    c_[k] = {old.weight / std::sqrt(variance), std::fma(1 - old.weight, rate, old.weight),
             std::fma(rate, distance, old.mean), variance};
    for (; k > 0 && !(c_[k - 1].key >= c_[k].key); --k) std::swap(c_[k - 1], c_[k]);
    return k;
  }

  // Answers how many components are background; 0 when all together weigh too little.
  int normalise(float total) {
    const float scale = 1 / total;
    float cumulative = 0;
    int background = 0;
    for (int k = 0; k < count_; ++k) {
      cumulative = std::fma(c_[k].weight, scale, cumulative);
      c_[k].weight *= scale;
      // One factor for all keys leaves their order as it is.
      c_[k].key *= scale;
      // Only the first crossing counts; 0 can mean "not yet", because k + 1 is at least 1.
      if (background == 0 && cumulative > state_.background_ratio) background = k + 1;
    }
    return background;
  }

  const gmm_seq_i &state_;
  Component *const c_;
  const int count_;
};

}  // namespace

int AlgUtilsACCUnit::GmmSeq_Segmentation(gmm_seq_i *state, kepo_matrix_t img_data, kepo_matrix_t fg_data,
                                         float learning_rate) {
  ALG_CHECK_TEXT(state != NULL, "gmm_seq_i != NULL");
  const int rows = KEPO_Matrix_Rows(img_data), cols = KEPO_Matrix_Cols(img_data);
  ALG_CHECK(KEPO_Matrix_Rows(fg_data) == rows);
  ALG_CHECK(KEPO_Matrix_Cols(fg_data) == cols);
  ALG_CHECK(KEPO_Matrix_Type(img_data) == KEPO_MATRIX_8U);
  ALG_CHECK(KEPO_Matrix_Type(fg_data) == KEPO_MATRIX_8U);
  Component *bgmodels = openModel<Component>(state->bgmodels);
  ALG_CHECK(bgmodels != NULL);
  ALG_CHECK(state->mixture_num >= 1);
  const int count = saturate<int32_t>(state->mixture_num);
  MatrixWindow from = openMatrix(img_data, Access::read, Extent::whole);
  const MatrixWindow to = openMatrix(fg_data, Access::write, Extent::whole);
  ALG_CHECK_STATUS(preparePair(from, to, InPlace::works));
  // Tested before the first component is touched: 640 x 480 pixels with 3 components of 16 bytes
  // need 14745600 bytes.
  ALG_CHECK(holdsBytes(state->bgmodels, {rows, cols, count, sizeof(Component)}));

  const gmm_seq_i settings = *state;  // which no write to the model can change
  for (int y = 0; y < rows; ++y) {
    const uint8_t *const pixels = GreyView(from).row(y);
    uint8_t *const result = MatrixView<uint8_t>(to).row(y);
    // The model has no gaps between rows: the mixture of (x, y) starts at component (y * cols + x)
    // * count, so the pointer must advance for each pixel.
    for (int x = 0; x < cols; ++x, bgmodels += count) {
      Mixture mixture(settings, bgmodels, count);
      // A rate of zero or less only classifies and leaves the model as it is.
      const bool background =
          learning_rate > 0 ? mixture.learn(pixels[x], learning_rate) : mixture.isBackground(pixels[x]);
      result[x] = background ? kBackground : kForeground;
    }
  }
  return 0;
}
