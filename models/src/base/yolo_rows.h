// What the classes share that read the rows of YOLO nodes, for detection or for segmentation. Each bottom is the result
// of one such node, and bears its name.
#pragma once

#include "models/src/base/AlgBase.h"

namespace yra::models {

// The detection mode of a bottom whose rows count only once the hidden state has warmed up.
constexpr int32_t kNeedsHiddenState = 2;

// Refuses a bottom that is no result of a YOLO node.
int needYoloResults(const char *tag, kepo_engine_t engine, const Names &bottoms);

struct YoloLayers {
  std::vector<int32_t> pre_class_num;  // of each bottom: its first class
  std::vector<int32_t> pre_layer_num;  // its first layer
  std::vector<int32_t> detmode;
  std::vector<float> max_num_scale;  // its share of the objects
  std::vector<std::vector<float>> src_thresh;

  void setSingle();
  // The first four lists. A single bottom needs no keys.
  int read(const char *tag, void *handle, const std::string &node, size_t bottoms);
  // Refuses offsets that are fewer than the bottoms.
  int check(const char *tag, size_t bottoms) const;
  int answerSourceThresholds(const char *tag, void *prm) const;
};

// Turns the rows of the last run into objects, behind those that the outputs hold.
struct YoloDecoder {
  const char *tag;
  kepo_engine_t engine;
  const Names &bottoms;
  const YoloLayers &layers;
  const std::vector<int32_t> &obj_type, &sub_type;
  int32_t maxObjects;
  bool isWarm = true;
  bool dropsNegativeTypes = true;

  int decode(const drov_ox_input_t *input, const drov_ox_output_entry_t *output, int32_t bs) const;
};

}  // namespace yra::models
