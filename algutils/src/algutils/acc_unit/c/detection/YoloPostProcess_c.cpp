/*
 * Prepares a YOLO post-processing call and hands it to the decoder that fits its protocol, family
 * and mode. The entry point opens every layer with its anchor count and biases in one YoloCall,
 * which also carries the thresholds, scratch memory and candidates. Limits must be read before
 * memory is taken, since that step turns the thresholds into logits. Candidates are then handed
 * out by next and confirmed by keep, and one that is not confirmed gives its place to the
 * following one.
 */
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

#include <algorithm>
#include <cmath>

#include "algutils/include/alg_log.h"
#include "algutils/include/yolo_channels.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

// In matrix mode, matrices stand where else arrays do.
const float *floatsOf(const zqyra_alg_utils_yolopost_config_tag &config, const float *arrayOrMatrix, int64_t count) {
  // The count matters only for a matrix. A plain array is passed on as it is, null included.
  if (config.input_protocol != YOLOPOST_INPUT_MATRIX) return arrayOrMatrix;
  return yra::readFloats(reinterpret_cast<kepo_matrix_t>(const_cast<float *>(arrayOrMatrix)), count);
}

// Decides both how many biases a layer needs and which decoders are open to it. A family not
// listed here counts as one with anchors.
bool hasAnchors(uint32_t family) {
  switch (family) {
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV8:
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB:
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV10:
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV26:
      return false;
    default:
      return true;
  }
}

}  // namespace

// An infinite or undefined number makes the sum one.
bool yolo_candidate::isFinite() const {
  // Infinities of opposite sign add up to an undefined number, which is refused as well, so they
  // cannot cancel out.
  float sum = angle + box.x + box.y + box.width + box.height;
  for (const auto &corner : corners) sum += corner.x + corner.y;
  return std::isfinite(sum);
}

bool YoloCall::hasKnownOrders(yra::Where where) const {
  for (int i = 0; i < layerCount; ++i) {
    if (layers[i].order() != yra::UNKNOWN_ORDER) continue;
    const bool isFloat = layers[i].type() == KEPO_MATRIX_32F || layers[i].type() == KEPO_MATRIX_16F;
    ALG_LOG_ERR_AT(where, "data_order = %d is not supported for data_type %s%d.\n", layers[i].order(),
                   isFloat ? "" : "= ", layers[i].type());
    return false;
  }
  return true;
}

bool YoloCall::readLimits(yra::Where where, const char *threshName, const char *nmsName) {
  thresh = floatsOf(config, config.thresh, config.classes);
  if (config.nms_class) nms.ofClass = floatsOf(config, config.nms_class, config.classes);
  // Several classes for one box need limits of suppression for each class. With a single class
  // there is nothing to tell apart, and no table of probabilities is taken.
  isMultiClass = config.multi_objects && nms.ofClass && config.classes != 1;
  // Missing limits for the classes are an error only if the config names some that cannot be read.
  // Without any, the call goes on.
  const char *const missing = !thresh ? threshName : config.nms_class && !nms.ofClass ? nmsName : nullptr;
  if (missing) ALG_LOG_ERR_AT(where, "%s is NULL\n", missing);
  return !missing;
}

bool YoloCall::begin(uint64_t workFloats, uint64_t candidateCount) {
  // Remembered so that takeMemory can be called again with another number of candidates alone.
  workSize = workFloats;
  return openRows() && takeMemory(candidateCount);
}

bool YoloCall::takeMemory(uint64_t candidateCount) {
  // The extra place is the one that next gives out when the others are full. It needs its own
  // probabilities too: 100 candidates of 80 classes take 101 * 80 = 8080 floats.
  const uint64_t classes = config.classes, places = candidateCount + 1;
  if (!yra::takeScratch(unit, yra::span(work, workSize), yra::span(logits, classes), yra::span(candidates, places),
                        yra::span(shapes, candidateCount), yra::span(probs, isMultiClass ? places * classes : 0),
                        yra::span(grid, gridSize()))) {
    return false;
  }
  capacity = static_cast<int>(std::min<uint64_t>(candidateCount, INT32_MAX));
  // The logistic function only rises, so a raw output can be compared with the logit of its
  // threshold, without an exponential for each cell. An output below the lowest of these fails for
  // every class.
  std::transform(thresh, thresh + classes, logits, yra::logit);
  lowestLogit = *std::min_element(logits, logits + classes);
  return true;
}

// One place for each anchor of each cell, in every image of a group: 3 anchors on 80 by 80, 40 by
// 40 and 20 by 20 cells make 25200 for an image. It is 0 unless neighbours are compared with
// several classes.
uint64_t YoloCall::gridSize() const {
  uint64_t size = 0;
  for (int i = 0; i < layerCount; ++i) size += uint64_t{anchors[i]} * layers[i].height() * layers[i].width();
  return comparesNeighbours && isMultiClass ? size * groups.size() : 0;
}

// One place behind the capacity serves all that come too late; if any is kept, the group is decoded once more.
yolo_candidate &YoloCall::next(const YoloPlace &place) {
  const int i = std::min(count, capacity);
  yolo_candidate &candidate = candidates[i];
  // The place may still hold a candidate that was not kept, so everything is reset, and the
  // probabilities below too.
  candidate = {};
  candidate.place = place;
  if (isMultiClass) {
    candidate.probs = probs + int64_t{i} * config.classes;
    std::fill_n(candidate.probs, config.classes, 0.0f);
  }
  return candidate;
}

void YoloCall::keep(const yolo_candidate &candidate) {
  // The count goes on past the capacity, and so tells how many places the group really needs.
  if (candidate.isFinite()) ++count;
}

int AlgUtilsACCUnit::YoloPostProcess(zqyra_alg_utils_yolopost_config_tag *config, const kepo_matrix_t *layer_data,
                                     float **layer_bias, uint32_t layer_num, uint32_t *numboxes, kepo_matrix_t result) {
  YoloCall call(*this, *config, layer_data[0], result);
  // Must come before the loop, which fills arrays of fixed size in the call.
  if (layer_num > MAX_YOLO_LAYER_NUM) {
    ALG_LOG_ERR("layer_num = %d > MAX_YOLO_LAYER_NUM = %d ,is not supported.\n", layer_num, MAX_YOLO_LAYER_NUM);
    return -1;
  }
  call.layerCount = static_cast<int>(layer_num);
  for (int i = 0; i < call.layerCount; ++i) {
    call.anchors[i] = numboxes[i];
    // Families with anchors have a pair of numbers for each, so 3 anchors need 6 floats. The
    // others need one.
    call.biases[i] = floatsOf(*config, layer_bias[i], hasAnchors(config->proc_type) ? 2 * int64_t{numboxes[i]} : 1);
    if (!call.biases[i]) {
      ALG_LOG_ERR("layer_bias %d is NULL\n", i);
      return -1;
    }
    // Every layer must hold all the images that the groups cover, as they are read from each layer
    // under the same number.
    if (!call.layers[i].open(layer_data[i]) || call.layers[i].images() < call.groups.all().end) {
      ALG_LOG_ERR("layer(%d) cannot be read\n", i);
      return -1;
    }
  }
  // This protocol has its own decoder and leaves before any limits are read here.
  if (config->input_protocol == YOLOPOST_INPUT_PICO) return yolo_pico_process(call);
  if (hasAnchors(config->proc_type)) {
    if (!call.readLimits(YRA_HERE, "thresh", "nms_class")) return -1;
    return config->opt_mode == YOLOPOST_OPT_NMS_NEAR ? yolo_fast(call) : yolo_anchor_process(call);
  }
  if (config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV26 && !yra::canDecodeBins(*config, yolo_reg_max(call))) {
    ALG_LOG_ERR("yolov26 only support reg_max is 1, now c:%d classNum:%d reg_max:%d\n", call.layers[0].channels(),
                config->classes, yolo_reg_max(call));
    return -1;
  }
  // All other families without anchors, YoloV26 included, share the decoder of YoloV8.
  const bool isV10 = config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV10;
  return isV10 ? yolov10_inner_process(call) : yolov8_inner_process(call);
}
