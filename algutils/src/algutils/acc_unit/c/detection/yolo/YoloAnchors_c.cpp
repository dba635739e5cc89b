// Decoding of the YOLO families with anchors: every cell holds a group of channels for each anchor, namely the box, the
// objectness, the classes, and then angles or what the user added.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/yolo_channels.h"
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

namespace {

enum class Centre {
  logistic,   // from the cell's corner on
  activated,  // the same, or from half a cell before to half a cell behind, as the configuration says
  plain,
};
enum class Size {
  anchorsInCells,
  anchorsInPixels,
  squares,  // anchors in pixels, up to four times as large
  cells,    // no anchors
  none,     // corners, as offsets from the cell
};

// What sets one family apart from another. The decoder asks these fields and, for a few special
// cases, the configured type.
struct Family {
  uint32_t type;
  bool isSoftmax;     // the classes compete
  bool hasVariances;  // a variance behind every box channel
  Centre centre;
  Size size;
};

constexpr Family kFamilies[] = {
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV2, true, false, Centre::logistic, Size::anchorsInCells},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian, true, true, Centre::logistic, Size::anchorsInCells},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, false, false, Centre::activated, Size::anchorsInPixels},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian, false, true, Centre::activated, Size::anchorsInPixels},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Softmax, true, false, Centre::activated, Size::anchorsInPixels},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV4, false, false, Centre::activated, Size::squares},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, false, false, Centre::activated, Size::squares},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180, false, false, Centre::activated, Size::squares},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloV7, false, false, Centre::activated, Size::squares},
    {ZQYRA_ALG_UTILS_YOLOPOST_YoloX, false, false, Centre::plain, Size::cells},
    {ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly, false, false, Centre::plain, Size::none},
};

constexpr int kAngles = 180;  // a channel for each degree

// Goes through the objectness of a layer first and reads the whole group of an anchor only where
// that is high enough. A group is the box, the objectness at index coords, the classes, the angles
// and last the user's channels.
class AnchorDecoder {
 public:
  AnchorDecoder(YoloCall &call, const Family &family)
      : call_(call),
        config_(call.config),
        family_(family),
        angles_(config_.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 ? kAngles : 0),
        readChannels_(int64_t{config_.coords} + 1 + config_.classes + angles_) {}

  bool accepts() const;
  int run() {
    // The room has two parts: one group in front, used by decode, and behind it one line of
    // objectness, used by search.
    if (!call_.begin(readChannels_ + longestLine())) return -1;
    return call_.run([this](int layer, int image) { search(layer, image); });
  }

 private:
  // The distance from one anchor to the next, so it includes the user's channels although they are
  // not read here.
  int64_t groupChannels() const { return readChannels_ + config_.user_data_chn_num; }
  int longestLine() const;
  void search(int layer, int image);
  void decode(const YoloPlace &place);
  bool scoreBestClass(const float *values, float objectness, yolo_candidate &candidate) const;
  bool scoreAllClasses(const float *values, float objectness, yolo_candidate &candidate) const;
  void setBox(const float *t, yolo_candidate &candidate) const;
  void setCorners(const float *offsets, yolo_candidate &candidate) const;

  YoloCall &call_;
  const zqyra_alg_utils_yolopost_config_tag &config_;
  const Family &family_;
  const int angles_;
  const int64_t readChannels_;  // without the user's
};

bool AnchorDecoder::accepts() const {
  if (!yra::canReadUserChannels(config_)) {
    ALG_LOG_ERR("userNum = %d  is not supported\n", config_.user_data_chn_num);
    return false;
  }
  // setCorners applies no activation to the offsets.
  if (family_.size == Size::none && config_.activate_type != ZQYRA_ALG_UTILS_YOLOPOST_ACT_LOGISTIC) {
    ALG_LOG_ERR("activate_type = %d is not supported.\n", config_.activate_type);
    return false;
  }
  for (int i = 0; i < call_.layerCount; ++i) {
    const YoloLayer &layer = call_.layers[i];
    if (!layer.hasKnownType()) {
      ALG_LOG_ERR("data_type = %d is not supported.\n", layer.type());
      return false;
    }
    // With 4 coords, 80 classes and nothing added, a group has 4 + 1 + 80 = 85 channels, so 3
    // anchors need 255. More channels than that are accepted.
    if (layer.channels() < call_.anchors[i] * groupChannels()) {
      ALG_LOG_ERR("layer(%d): %d channels are too few for %u anchors\n", i, layer.channels(), call_.anchors[i]);
      return false;
    }
  }
  return call_.hasKnownOrders(YRA_HERE);
}

// A line in search runs along the columns or along the anchors, depending on the storage order;
// the larger of both fits either.
int AnchorDecoder::longestLine() const {
  int longest = 0;
  for (int i = 0; i < call_.layerCount; ++i) {
    longest = std::max({longest, call_.layers[i].width(), static_cast<int>(call_.anchors[i])});
  }
  return longest;
}

// Goes through the objectness of all anchors in the order of the tensor's memory.
void AnchorDecoder::search(int layerIndex, int image) {
  const YoloLayer &layer = call_.layers[layerIndex];
  struct Axis {
    int count;
    int64_t step;
  };
  const Axis anchors{static_cast<int>(call_.anchors[layerIndex]), groupChannels() * layer.channelStep()};
  const Axis rows{layer.height(), layer.rowStep()}, cols{layer.width(), layer.colStep()};
  const bool byChannels = layer.order() == yra::NCHW;
  // The innermost loop takes the axis whose elements lie closest together: columns when stored by
  // channels, anchors when stored by cells.
  const Axis outer = byChannels ? anchors : rows, middle = byChannels ? rows : cols, line = byChannels ? cols : anchors;

  const uint8_t *const first = layer.at(image, config_.coords);
  // Lies behind the part that decode fills, because decode is called while this line is still
  // being gone through.
  float *const room = call_.work + readChannels_;
  for (int i = 0; i < outer.count; ++i) {
    for (int j = 0; j < middle.count; ++j) {
      const float *const objectness = layer.read(first + i * outer.step + j * middle.step, line.step, line.count, room);
      for (int k = 0; k < line.count; ++k) {
        // The later factors are at most 1, so a score can never exceed its objectness and nothing
        // that could pass is lost here. Written with a negation so that NaN is skipped, too.
        if (!(objectness[k] > call_.lowestLogit)) continue;
        // Stored by cells, the loops count rows, columns and anchors; the place wants the anchor
        // first.
        decode(byChannels ? YoloPlace{layerIndex, image, i, j, k} : YoloPlace{layerIndex, image, k, i, j});
      }
    }
  }
}

void AnchorDecoder::decode(const YoloPlace &place) {
  const YoloLayer &layer = call_.layers[place.layer];
  const uint8_t *const group = layer.at(place.image, place.anchor * groupChannels(), place.row, place.col);
  const float *const box = layer.read(group, layer.channelStep(), static_cast<int>(readChannels_), call_.work);
  const float *const values = box + config_.coords + 1, *const angles = values + config_.classes;

  float objectness = yra::logistic(box[config_.coords]);
  if (family_.hasVariances) {
    // Value and variance alternate, so the variances are at 1, 3, 5 and 7.
    const auto variance = [box](int i) { return yra::logistic(box[2 * i + 1]); };
    // The less certain the box, the lower the score: with a mean variance of 0.2 the objectness
    // keeps 80 percent.
    objectness *= 1 - (variance(0) + variance(1) + variance(2) + variance(3)) / 4;
  }
  yolo_candidate &candidate = call_.next(place);
  if (!(call_.isMultiClass ? scoreAllClasses(values, objectness, candidate)
                           : scoreBestClass(values, objectness, candidate))) {
    // Leaves without keep, as does a group without a best angle below.
    return;
  }
  if (angles_ != 0) {
    const int angle = indexOfLargest(angles, angles_);
    if (angle < 0) return;
    // The index of the channel is the angle in degrees, unlike the radians of the decoder without
    // anchors.
    candidate.angle = static_cast<float>(angle);
  }
  family_.size == Size::none ? setCorners(box, candidate) : setBox(box, candidate);
  call_.keep(candidate);
}

bool AnchorDecoder::scoreBestClass(const float *values, float objectness, yolo_candidate &candidate) const {
  const int classes = config_.classes;
  const int best = classes == 1 ? 0 : indexOfLargest(values, classes);
  if (best < 0) return false;
  candidate.class_id = best;
  candidate.score = objectness;
  if (family_.isSoftmax) {
    // The softmax of a single class is 1, which leaves the objectness alone.
    if (classes == 1) return objectness > call_.thresh[best];
    float sum = 0;
    // The best class itself adds 1, so the division below gives its softmax without overflow. Two
    // classes with equal values give a sum of 2 and half the objectness.
    for (int i = 0; i < classes; ++i) sum += std::exp(values[i] - values[best]);
    candidate.score /= sum;
  } else {
    // A class that fails alone fails all the more once multiplied by the objectness, so this saves
    // the logistic function.
    if (!(values[best] > call_.logits[best])) return false;
    // Even then the class value had to pass its logit above; it just does not enter the score.
    const bool isObjectnessAlone = classes == 1 && config_.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV7;
    if (!isObjectnessAlone) candidate.score *= yra::logistic(values[best]);
  }
  return candidate.score > call_.thresh[best];
}

bool AnchorDecoder::scoreAllClasses(const float *values, float objectness, yolo_candidate &candidate) const {
  const int classes = config_.classes;
  float largest = 0, sum = 1;
  if (family_.isSoftmax) {
    largest = *std::max_element(values, values + classes);
    sum = 0;
    for (int i = 0; i < classes; ++i) sum += std::exp(values[i] - largest);
  }
  for (int i = 0; i < classes; ++i) {
    // Softmax values mean something only relative to each other, so they cannot be held against a
    // logit.
    if (!family_.isSoftmax && !(values[i] > call_.logits[i])) continue;
    const float probability = family_.isSoftmax ? std::exp(values[i] - largest) / sum : yra::logistic(values[i]);
    const float score = objectness * probability;
    // A probability of 0 marks a class as absent in the suppression, so a score of 0 must not be
    // added even if the threshold is negative.
    if (score > std::max(call_.thresh[i], 0.0f)) candidate.addClass(i, score);
  }
  return candidate.alive > 0;
}

void AnchorDecoder::setBox(const float *t, yolo_candidate &candidate) const {
  const YoloPlace &place = candidate.place;
  const YoloLayer &layer = call_.layers[place.layer];
  // Two numbers for each anchor, width and height: anchor 2 has those at 4 and 5.
  const float *const anchor = call_.biases[place.layer] + 2 * int64_t{place.anchor};
  const float cellWidth = static_cast<float>(config_.net_width) / layer.width();
  const float cellHeight = static_cast<float>(config_.net_height) / layer.height();
  const bool isSmooth =
      family_.centre == Centre::activated && config_.activate_type == ZQYRA_ALG_UTILS_YOLOPOST_ACT_SMOOTH_LOGISTIC;

  const auto offset = [&](float value) {
    if (family_.centre == Centre::plain) return value;
    // The smooth form reaches from -0.5 to 1.5, so a centre may lie in the next cell. A value of 0
    // gives 0.5, the middle of the cell, in both forms.
    return isSmooth ? 2 * yra::logistic(value) - 0.5f : yra::logistic(value);
  };
  const auto extent = [&](float value, float anchorSize, float cellSize) {
    // Lies between 0 and 2, its square between 0 and 4. A value of 0 gives exactly the anchor's
    // size.
    const float twice = 2 * yra::logistic(value);
    switch (family_.size) {
      case Size::squares:
        return twice * twice * anchorSize;
      case Size::cells:
        return std::exp(value) * cellSize;
      case Size::anchorsInCells:
        // Anchors in cells need the cell size to become pixels: 3 cells of 32 pixels with a value
        // of 0 give 96.
        return std::exp(value) * anchorSize * cellSize;
      default:
        return std::exp(value) * anchorSize;
    }
  };
  // Steps over the variances, so that the box is read from 0, 2, 4 and 6.
  const int next = family_.hasVariances ? 2 : 1;
  candidate.box = {(place.col + offset(t[0])) * cellWidth, (place.row + offset(t[next])) * cellHeight,
                   extent(t[2 * next], anchor[0], cellWidth), extent(t[3 * next], anchor[1], cellHeight)};
}

void AnchorDecoder::setCorners(const float *offsets, yolo_candidate &candidate) const {
  const YoloPlace &place = candidate.place;
  const YoloLayer &layer = call_.layers[place.layer];
  const float cellWidth = static_cast<float>(config_.net_width) / layer.width();
  const float cellHeight = static_cast<float>(config_.net_height) / layer.height();
  for (int i = 0; i < 4; ++i) {
    // Offsets count from the cell's upper left corner, in cells: column 10 with -1.5 and cells of
    // 8 pixels gives 68.
    candidate.corners[i] = {(place.col + offsets[2 * i]) * cellWidth, (place.row + offsets[2 * i + 1]) * cellHeight};
  }
}

}  // namespace

int yolo_anchor_process(YoloCall &call) {
  const auto family = std::find_if(std::begin(kFamilies), std::end(kFamilies),
                                   [&](const Family &each) { return each.type == call.config.proc_type; });
  // A type that is not in the table ends here without a line in the log.
  if (family == std::end(kFamilies)) return -1;
  AnchorDecoder decoder(call, *family);
  return decoder.accepts() ? decoder.run() : -1;
}

int yolo_fast(YoloCall &call) {
  if (call.layers[0].order() == yra::UNKNOWN_ORDER) {
    ALG_LOG_ERR("not support data_order:%d\n", call.layers[0].order());
    return -1;
  }
  // Must be set before the decoding, which chooses by it between one class and all. The comparison
  // by classes also reads ofClass.
  call.isMultiClass = call.config.multi_objects && call.nms.ofClass;  // with a single class, too
  // Allows YoloCall::suppress to compare by neighbouring cells when there are many candidates.
  call.comparesNeighbours = true;
  return yolo_anchor_process(call);
}
