// The inside of the YOLO post-processing. A YoloCall holds what the steps of a call share. The network's family chooses
// a decoder, which turns the outputs for a group of images into candidates; what follows is the same for all families.
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloLayer_c.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/detection/polygon_geometry.h"
#include "sdk/core/utils_log.h"

enum : unsigned { MAX_YOLO_LAYER_NUM = 10 };

// Where in the outputs a candidate was found.
struct YoloPlace {
  int32_t layer, image, anchor, row, col;
};

struct yolo_candidate {
  yra::Box box;
  float score;  // 0: dropped
  int32_t class_id;
  float *probs;   // in multi-class mode the score of every class; else null
  int32_t alive;  // how many of them are not 0
  float angle;    // YoloV5_Rot180: degrees; YoloV8_OBB: radians; else 0
  YoloPlace place;
  zqyra_alg_utils_point2f_tag corners[4];  // of Yolo_Poly, which has no box

  bool isFinite() const;
  // In multi-class mode.
  void addClass(int index, float prob) {
    if (!(prob > 0)) return;
    probs[index] = prob;
    ++alive;
    if (prob > score) {
      score = prob;
      class_id = index;
    }
  }
};

// What candidates are compared by, measured once for each.
struct YoloShape {
  yra::Bounds bounds;
  float spreadX, spreadY, spreadXY;  // of YoloV8_OBB
  int32_t band;                      // quarter of the picture, from left to right
};

struct YoloCall {
  YoloCall(AlgUtilsACCUnit &owner, const zqyra_alg_utils_yolopost_config_tag &configuration, kepo_matrix_t firstLayer,
           kepo_matrix_t result)
      : unit(owner),
        config(configuration),
        groups(configuration, firstLayer),
        picture(configuration),
        rows(result),
        nms{configuration.nms_all, nullptr} {}

  // Before the decoding. False when the call must end, after a line in the log.
  bool hasKnownOrders(yra::Where where) const;
  bool readLimits(yra::Where where, const char *threshName, const char *nmsName);
  // Opens the result and takes memory: so many floats for the decoder to work with, and candidates.
  bool begin(uint64_t workFloats, uint64_t candidateCount = kUsualCandidates);

  // Has decode(layer, image) append the candidates of each output, suppresses what overlaps and writes the rows, group
  // by group. A group with more candidates than there was room for is decoded once more.
  template <class Decode>
  int run(const Decode &decode) {
    for (int group = 0; group < groups.count(); ++group) {
      do {
        count = 0;
        forEachOutput(groups[group], decode);
      } while (count > capacity && takeMemory(count));
      if (count > capacity) return -1;
      suppress(groups[group].begin);
      writeRows();
    }
    return rows.publish();
  }
  template <class Decode>
  void forEachOutput(const yra::ImageRange &images, const Decode &decode) const {
    for (int layer = 0; layer < layerCount; ++layer) {
      for (int image = images.begin; image < images.end; ++image) decode(layer, image);
    }
  }

  // Room for the next candidate, also when there is no more. It counts when it is kept; one without a finite place
  // never is.
  yolo_candidate &next(const YoloPlace &place);
  void keep(const yolo_candidate &candidate);

  bool openRows();
  void suppress(int firstImage);
  void writeRow(const yolo_candidate &detection);
  void writeRows();  // of all candidates

  AlgUtilsACCUnit &unit;
  const zqyra_alg_utils_yolopost_config_tag &config;
  const yra::ImageGroups groups;
  const yra::PictureInNet picture;
  yra::ResultRows rows;

  YoloLayer layers[MAX_YOLO_LAYER_NUM];
  const float *biases[MAX_YOLO_LAYER_NUM] = {};
  uint32_t anchors[MAX_YOLO_LAYER_NUM] = {};
  int layerCount = 0;

  // Of every class.
  const float *thresh = nullptr;
  yra::NmsLimits nms;
  bool isMultiClass = false;
  bool comparesNeighbours = false;  // where candidates are many, only those of cells near by are compared

  // In the unit's scratch memory.
  float *work = nullptr;
  float *logits = nullptr;  // the classes' thresholds, for values before the logistic function
  float lowestLogit = 0;
  yolo_candidate *candidates = nullptr;
  int count = 0;
  YoloShape *shapes = nullptr;  // as many
  int32_t *grid = nullptr;      // an entry for each anchor of each cell, when neighbours are compared

 private:
  static constexpr uint64_t kUsualCandidates = 1024;  // few cells hold an object

  bool takeMemory(uint64_t candidateCount);
  uint64_t gridSize() const;

  uint64_t workSize = 0;
  int capacity = 0;
  float *probs = nullptr;
};

// The decoders. They return the call's status.
int yolo_anchor_process(YoloCall &call);    // with anchors
int yolo_fast(YoloCall &call);              // the same, but of many candidates only neighbours are compared
int yolov8_inner_process(YoloCall &call);   // without: YoloV8, YoloV8_OBB, YoloV26
int yolov10_inner_process(YoloCall &call);  // without suppression
int yolo_pico_process(YoloCall &call);      // boxes that the network has decoded itself

// Without anchors: the bins of each side of a box, by the channels of the first output.
int yolo_reg_max(const YoloCall &call);

// The entry with the largest value, the first of equal ones; -1 when no value is a number.
inline int indexOfLargest(const float *values, int count) {
  int largest = -1;
  float value = -INFINITY;
  for (int i = 0; i < count; ++i) {
    if (values[i] > value) value = values[largest = i];
  }
  return largest;
}
