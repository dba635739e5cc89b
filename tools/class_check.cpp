#include "tools/class_check.h"

#include <algorithm>

#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

using Names = std::vector<std::string>;
using Numbers = std::vector<int32_t>;
using Outputs = std::map<std::string, std::string>;  // the network's, by the description's blobs

// One of the detectors whose boxes a model outlines: where its classes and heads begin among the model's.
struct Detector {
  const CYoloPostNodeDef &yolo;
  size_t firstClass, firstHead;
};

template <class List>
List listOf(const json::Value &node, const std::string &key) {
  List list;
  UtilsFunc().get_value(node, "param/" + key, list);
  return list;
}

std::string faultAt(const std::string &node, const std::string &key, const std::string &fault) {
  return "the node \"" + node + "\": \"param/" + key + "\" " + fault;
}

std::string countedFor(size_t values, size_t classes) {
  return "covers " + std::to_string(values) + " of " + std::to_string(classes) + " classes, ";
}

std::string faultOfThresholds(const CYoloPostNodeDef &yolo) {
  const auto classes = static_cast<size_t>(yolo.m_class_num);
  const std::vector<float> &overlaps = yolo.m_nms_thresh, &scores = yolo.m_thresh;
  // Some networks need no suppression, and "v10" has none whatever the list says.
  const bool suppresses = yolo.m_str_proc_type != "v10" &&
                          std::any_of(overlaps.begin(), overlaps.end(), [](float overlap) { return overlap != 1; });
  if (suppresses && overlaps.size() < classes && yolo.m_nms_all >= 1) {
    return faultAt(yolo.m_name, "classes/nms_thresh",
                   countedFor(overlaps.size(), classes) + "and \"nms\" 1.0 suppresses nothing in the others");
  }
  // A single one may switch its class off.
  if (std::all_of(scores.begin(), scores.begin() + classes, [](float score) { return score >= 1; })) {
    return faultAt(yolo.m_name, "classes/activation_thresh", "lets nothing through: scores are fractions, not percent");
  }
  return {};
}

std::string faultOfTypes(const json::Value &model, const Detector &detector) {
  const size_t classes = detector.firstClass + detector.yolo.m_class_num;
  for (const char *const key : {"classes/obj_type", "classes/sub_type"}) {
    const size_t values = listOf<Numbers>(model, key).size();
    if (values >= classes) continue;
    return faultAt(Description::nameOf(model), key,
                   countedFor(values, classes) + "and objects of the others are dropped");
  }
  return {};
}

// The model finds a box's coefficients by the sizes of the heads in "detect". Only blobs that are the network's own can
// be followed.
std::string faultOfHeads(const json::Value &model, const Detector &detector, const Outputs &outputs) {
  const auto outputOf = [&](const std::string &blob) {
    const auto output = outputs.find(blob);
    return output == outputs.end() ? std::string() : output->second;
  };
  const Names detect = listOf<Names>(model, "detect"), &bottoms = detector.yolo.m_bottom;
  Names heads;
  for (const std::string &blob : bottoms) heads.push_back(outputOf(blob));
  for (size_t i = 0; i < heads.size() && detector.firstHead + i < detect.size(); ++i) {
    const std::string &blob = detect[detector.firstHead + i], output = outputOf(blob);
    if (output.empty() || output == heads[i] || std::count(heads.begin(), heads.end(), output) == 0) continue;
    return faultAt(Description::nameOf(model), "detect",
                   "has \"" + blob + "\" where the node \"" + detector.yolo.m_name + "\" has \"" + bottoms[i] +
                       "\", which is another head of the network");
  }
  return {};
}

Outputs outputsOf(const Description &description) {
  Outputs outputs;
  for (const json::Value *const node : description.nodesOf("Inference")) {
    for (const auto &[blob, name] : Description::mappingsOf(*node, "param/map_output_name")) {
      outputs.emplace(blob, Description::nameOf(*node) + '/' + name);
    }
  }
  return outputs;
}

// Of all that the class outlines from this detector's boxes.
std::string faultOfModel(const json::Value &model, const CYoloPostNodeDef &yolo, const Outputs &outputs) {
  std::string type;
  if (UtilsFunc().get_value(model, "param/alg_type", type) != KEPO_GRV_SOK || type != "YoloSeg") return {};
  const Names bottoms = listOf<Names>(model, "bottom");
  const size_t place = std::find(bottoms.begin(), bottoms.end(), yolo.m_top[0]) - bottoms.begin();
  if (place == bottoms.size()) return {};
  // A single detector needs no offsets.
  const auto offset = [&](const char *key) {
    const Numbers offsets = listOf<Numbers>(model, key);
    return static_cast<size_t>(bottoms.size() > 1 && place < offsets.size() ? std::max(offsets[place], 0) : 0);
  };
  const Detector detector{yolo, offset("pre_class_num"), offset("pre_layer_num")};
  std::string fault = faultOfTypes(model, detector);
  return fault.empty() ? faultOfHeads(model, detector, outputs) : fault;
}

}  // namespace

std::string faultOfClasses(const Description &description) {
  const Outputs outputs = outputsOf(description);
  for (const json::Value *const node : description.nodesOf("Yolo")) {
    const CYoloPostNodeDef yolo(*node);
    if (yolo.m_top.empty()) continue;
    if (std::string fault = faultOfThresholds(yolo); !fault.empty()) return fault;
    for (const json::Value *const model : description.nodesOf("Constants")) {
      if (std::string fault = faultOfModel(*model, yolo, outputs); !fault.empty()) return fault;
    }
  }
  return {};
}

std::vector<std::string> unusualBins(const Description &description, const std::map<std::string, int32_t> &channels) {
  std::vector<std::string> lines;
  for (const json::Value *const node : description.nodesOf("Yolo")) {
    const CYoloPostNodeDef yolo(*node);
    const bool hasAngle = yolo.m_str_proc_type == "v8_obb";
    if (!hasAngle && yolo.m_str_proc_type != "v8" && yolo.m_str_proc_type != "v10") continue;
    const auto head = yolo.m_bottom.empty() ? channels.end() : channels.find(yolo.m_bottom[0]);
    if (head == channels.end() || yolo.m_input_protocol == "pico") continue;
    const int32_t sides = head->second - hasAngle, bins = (sides - yolo.m_class_num) / 4;
    if (bins == 1 || bins == 16) continue;
    const int32_t usual = sides > 4 * 16 ? 16 : 1;
    lines.push_back(faultAt(yolo.m_name, "classes/num",
                            std::to_string(yolo.m_class_num) + " leaves " + std::to_string(bins) +
                                " bins for each side of a box; " + std::to_string(sides - 4 * usual) +
                                " classes would leave " + std::to_string(usual)));
  }
  return lines;
}

}  // namespace KEPO::GRV
