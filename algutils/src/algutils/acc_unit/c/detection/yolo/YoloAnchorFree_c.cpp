// Decoding of the YOLO families without anchors. The channels of a cell are the distances from its centre to the left,
// top, right and bottom side of the box, each as a distribution over some bins; then the classes; then perhaps an
// angle.
#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/yolo_channels.h"
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

namespace {

// Bounds the marks that search keeps on the stack, and through workSize the room that one read of
// a class plane may need.
constexpr int kBlock = 1024;  // cells that are searched together

// The mean of a distribution, of which the logarithms are given. A single bin holds the distance itself.
float expectedBin(const float *bins, int count) {
  if (count == 1) return bins[0];
  // With the largest value taken off, no exponent is above 0, so exp cannot overflow, and the
  // largest bin weighs exactly 1, so the sum cannot be 0. Two equal peaks at bins 2 and 3, with
  // the rest far below, give 2.5.
  const float largest = *std::max_element(bins, bins + count);
  float sum = 0, weighted = 0;
  for (int i = 0; i < count; ++i) {
    const float weight = std::exp(bins[i] - largest);
    sum += weight;
    weighted += weight * i;
  }
  return weighted / sum;
}

// Reads cells in two steps: search looks at the class channels alone, and only for cells that pass
// are all channels read, from which classify and setBox then take their parts. Both steps share
// call.work, so a pointer from read holds only until the next read.
class AnchorFreeDecoder {
 public:
  explicit AnchorFreeDecoder(YoloCall &call)
      : call_(call),
        config_(call.config),
        hasAngle_(yra::angleChannels(config_)),
        activeClasses_(config_.active_class_num != 0 ? config_.active_class_num : config_.classes),
        regMax_(yolo_reg_max(call)) {}

  // Logs what is not supported.
  bool accepts(yra::Where where) const;
  // The work room serves two uses, never at once: all channels of one cell, or one value for each
  // cell of a block. With 16 bins and 80 classes a cell has 4 * 16 + 80 = 144 channels, so the
  // block decides.
  uint64_t workSize() const { return std::max(channels(), kBlock); }

  // Calls found(place, channels) for every cell in which the value of some class is above bar(class).
  template <class Bar, class Found>
  void search(int layer, int image, const Bar &bar, const Found &found) const;
  // The value is still a logit. Only the active classes are looked at.
  float bestValue(const float *channels) const {
    const float *const values = channels + 4 * regMax_;
    return values[indexOfLargest(values, activeClasses_)];
  }
  // Calls passed(class, value) for the best class of a cell, or in multi-class mode for all, if above their thresholds.
  template <class Passed>
  void classify(const float *channels, const Passed &passed) const;
  // Needs candidate.place, from which it takes the layer and the cell.
  void setBox(const float *channels, yolo_candidate &candidate) const;

  const float *read(const YoloPlace &place) const {
    const YoloLayer &layer = call_.layers[place.layer];
    return layer.read(layer.at(place.image, 0, place.row, place.col), layer.channelStep(), channels(), call_.work);
  }

 private:
  // Counts all classes, not just the active ones, because the angle stands behind the last of
  // them.
  int channels() const { return 4 * regMax_ + config_.classes + hasAngle_; }
  template <class Bar>
  void markCells(const YoloLayer &layer, const uint8_t *firstClass, int cells, const Bar &bar, int32_t *marks) const;

  YoloCall &call_;
  const zqyra_alg_utils_yolopost_config_tag &config_;
  // Also added to the channel count, so it is a number and not a bool.
  const int hasAngle_;
  // A configured number of 0 means all classes. Classes behind these are read with the cell but
  // never searched.
  const int activeClasses_;
  // Taken from the first layer's channels; accepts then holds every layer against it.
  const int regMax_;
};

bool AnchorFreeDecoder::accepts(yra::Where where) const {
  if (!yra::canReadUserChannels(config_)) {
    ALG_LOG_ERR_AT(where, "userNum = %d  is not supported\n", config_.user_data_chn_num);
    return false;
  }
  // Every layer has to pass, since the offsets of classes and angle are worked out once, from
  // regMax_, for all of them.
  for (int i = 0; i < call_.layerCount; ++i) {
    const YoloLayer &layer = call_.layers[i];
    if (layer.type() != KEPO_MATRIX_32F) {
      ALG_LOG_ERR_AT(where, "data_type = %d is not supported\n", layer.type());
      return false;
    }
    if (!yra::hasDistributions(config_, layer.channels(), regMax_)) {
      ALG_LOG_ERR_AT(where, "%slayer(%d): reg_max|channel|coords|classes(%d_%d_%d_%d) is not supported\n",
                     hasAngle_ ? "[v8_obb] " : "", i, regMax_, layer.channels(), config_.coords, config_.classes);
      return false;
    }
  }
  return true;
}

template <class Bar, class Found>
void AnchorFreeDecoder::search(int layerIndex, int image, const Bar &bar, const Found &found) const {
  int32_t marks[kBlock];
  const YoloLayer &layer = call_.layers[layerIndex];
  // Without a gap between rows the whole plane can be searched as one line, so that blocks run
  // across row ends and small layers need fewer calls of markCells.
  const bool isOneLine = layer.rowStep() == layer.width() * layer.colStep();
  const int lines = isOneLine ? 1 : layer.height(), length = layer.width() * layer.height() / lines;
  for (int line = 0; line < lines; ++line) {
    const uint8_t *const firstClass = layer.at(image, 4 * regMax_, line);
    for (int begin = 0; begin < length; begin += kBlock) {
      const int cells = std::min(kBlock, length - begin);
      // The marks must be complete before the first call of read below, because that may overwrite
      // the work room from which the marks were made.
      markCells(layer, firstClass + begin * layer.colStep(), cells, bar, marks);
      for (int i = 0; i < cells; ++i) {
        if (!marks[i]) continue;
        // In a single line the index counts through all rows: at width 80, index 165 is row 2,
        // column 5. When each row is a line of its own, the division gives 0 and the row is the
        // line.
        const YoloPlace place{layerIndex, image, 0, line + (begin + i) / layer.width(), (begin + i) % layer.width()};
        found(place, read(place));
      }
    }
  }
}

// A mark is not 0 when some class is above its bar. Stored by channels, each class is a plane of cells; else each
// cell has its classes side by side.
template <class Bar>
void AnchorFreeDecoder::markCells(const YoloLayer &layer, const uint8_t *firstClass, int cells, const Bar &bar,
                                  int32_t *marks) const {
  // The planes below are joined by OR into the marks, so these have to start at 0.
  std::fill_n(marks, cells, 0);
  if (layer.order() == yra::NHWC) {
    for (int i = 0; i < cells; ++i) {
      const uint8_t *const first = firstClass + i * layer.colStep();
      const float *const values = layer.read(first, layer.channelStep(), activeClasses_, call_.work);
      int32_t mark = 0;
      // A comparison with NaN is false, so such a value never marks a cell.
      for (int c = 0; c < activeClasses_; ++c) mark |= values[c] > bar(c);
      marks[i] = mark;
    }
    return;
  }
  // Goes class by class so that each read follows one plane through memory. The bar is asked for
  // once a plane, not once a cell.
  for (int c = 0; c < activeClasses_; ++c) {
    const uint8_t *const first = firstClass + c * layer.channelStep();
    const float *const values = layer.read(first, layer.colStep(), cells, call_.work);
    const float logit = bar(c);
    for (int i = 0; i < cells; ++i) marks[i] |= values[i] > logit;
  }
}

template <class Passed>
void AnchorFreeDecoder::classify(const float *channels, const Passed &passed) const {
  const float *const values = channels + 4 * regMax_;
  // Outside multi-class mode the loop runs for the best class alone. If that one misses its own
  // threshold, no other class is tried.
  const int best = call_.isMultiClass ? 0 : indexOfLargest(values, activeClasses_);
  const int end = call_.isMultiClass ? activeClasses_ : best + 1;
  for (int c = best; c < end; ++c) {
    // Compared before the logistic function, which keeps the order, so that exp is spent only on
    // values that pass.
    if (values[c] > call_.logits[c]) passed(c, values[c]);
  }
}

void AnchorFreeDecoder::setBox(const float *channels, yolo_candidate &candidate) const {
  const YoloPlace &place = candidate.place;
  const YoloLayer &layer = call_.layers[place.layer];
  const float cellWidth = static_cast<float>(config_.net_width) / layer.width();
  const float cellHeight = static_cast<float>(config_.net_height) / layer.height();
  const auto side = [&](int i) { return expectedBin(channels + i * regMax_, regMax_); };
  const float left = side(0), top = side(1), right = side(2), bottom = side(3);
  // The offset of the box's centre from the cell's centre, in cells. With left 1 and right 3,
  // column 10 and cells of 8 pixels, the centre is (10 + 0.5 + 1) * 8 = 92 and the width 32, so
  // the box goes from 76 to 108.
  float x = (right - left) / 2, y = (bottom - top) / 2;
  if (hasAngle_) {
    // The channel counts half turns from 0.25 on: 0.25 is no turn, 0.75 a quarter turn. The result
    // is in radians.
    candidate.angle = (channels[4 * regMax_ + config_.classes] - 0.25f) * 3.1415927f;
    const float cosine = std::cos(candidate.angle), sine = std::sin(candidate.angle);
    // The offset is measured along the box's own sides and must be turned with it. The new x waits
    // in a variable because y still needs the old one.
    const float turned = cosine * x - sine * y;
    y = sine * x + cosine * y;
    x = turned;
  }
  candidate.box = {(place.col + 0.5f + x) * cellWidth, (place.row + 0.5f + y) * cellHeight, (left + right) * cellWidth,
                   (top + bottom) * cellHeight};
}

// YoloV10 suppresses nothing: it takes the best cells of a group, then the best of their classes that pass. Until the
// end, scores are values before the logistic function.
void selectBest(YoloCall &call, const AnchorFreeDecoder &decoder, const yra::ImageRange &images) {
  const int limit = call.config.maxObjectNum;
  // The candidates are used as two halves that do not overlap: the final choice in front, the best
  // cells behind. So writing a choice cannot spoil a cell that is still to be read.
  yolo_candidate *const chosen = call.candidates, *const cells = chosen + limit;

  yra::BestPlaces bestCells(&cells->score, sizeof *cells, limit);
  // search asks for values strictly above the bar; one step lower lets a value equal to the lowest
  // logit through. The thresholds of the single classes are left to classify.
  const auto bar = [below = std::nextafter(call.lowestLogit, -INFINITY)](int) { return below; };
  call.forEachOutput(images, [&](int layer, int image) {
    decoder.search(layer, image, bar, [&](const YoloPlace &place, const float *channels) {
      const float value = decoder.bestValue(channels);
      const int64_t i = bestCells.find(value);
      // A negative place means that the value is not among the best so far.
      if (i < 0) return;
      cells[i] = {};
      cells[i].score = value;
      cells[i].place = place;
    });
  });

  yra::BestPlaces bestClasses(&chosen->score, sizeof *chosen, limit);
  std::for_each_n(cells, bestCells.count(), [&](yolo_candidate &cell) {
    // Only the place of a cell was kept, so its channels are read once more.
    const float *const channels = decoder.read(cell.place);
    decoder.setBox(channels, cell);
    if (!cell.isFinite()) return;
    decoder.classify(channels, [&](int class_id, float value) {
      const int64_t i = bestClasses.find(value);
      if (i < 0) return;
      // In multi-class mode one cell may be chosen several times, each time as a copy with another
      // class.
      chosen[i] = cell;
      chosen[i].score = value;
      chosen[i].class_id = class_id;
    });
  });
  call.count = static_cast<int>(bestClasses.count());
  // The logistic function keeps the order, so applying it last changes nothing in the choice.
  for (int i = 0; i < call.count; ++i) chosen[i].score = yra::logistic(chosen[i].score);
}

}  // namespace

int yolo_reg_max(const YoloCall &call) {
  return static_cast<int>(yra::yoloBins(call.config, call.layers[0].channels()));
}

int yolov8_inner_process(YoloCall &call) {
  const AnchorFreeDecoder decoder(call);
  if (!decoder.accepts(YRA_HERE) || !call.hasKnownOrders(YRA_HERE)) return -1;
  if (!call.readLimits(YRA_HERE, "thresh ptr", "nms_class ptr") || !call.begin(decoder.workSize())) return -1;
  return call.run([&](int layer, int image) {
    // The same limits as in classify, but for any class, while classify may look at the best one
    // only.
    const auto bar = [logits = call.logits](int class_id) { return logits[class_id]; };
    decoder.search(layer, image, bar, [&](const YoloPlace &place, const float *channels) {
      yolo_candidate &candidate = call.next(place);
      decoder.classify(channels, [&](int class_id, float value) {
        const float score = yra::logistic(value);
        if (candidate.probs) {
          candidate.addClass(class_id, score);
        } else {
          candidate.score = score;
          candidate.class_id = class_id;
        }
      });
      // A marked cell can still end without a class: with values 1 and 0.5 and bars 2 and 0, the
      // second class marks it, but the best is the first, which fails. A score of 0 also stands
      // for a dropped candidate later on.
      if (candidate.score == 0) return;
      decoder.setBox(channels, candidate);
      call.keep(candidate);
    });
  });
}

int yolov10_inner_process(YoloCall &call) {
  const AnchorFreeDecoder decoder(call);
  for (int i = 0; i < call.layerCount; ++i) {
    if (call.layers[i].order() != yra::NCHW) {
      ALG_LOG_ERR("data_order = %d is not supported\n", call.layers[i].order());
      return -1;
    }
  }
  // Asks for twice maxObjectNum candidates, for the two halves in selectBest.
  if (!decoder.accepts(YRA_HERE) || !call.readLimits(YRA_HERE, "thresh ptr", "nms_class ptr") ||
      !call.begin(decoder.workSize(), 2 * int64_t{call.config.maxObjectNum})) {
    return -1;
  }
  // Each group uses the same candidates again, so its rows must be written before the next group
  // begins.
  for (int group = 0; group < call.groups.count(); ++group) {
    selectBest(call, decoder, call.groups[group]);
    call.writeRows();
  }
  return call.rows.publish();
}
