/*
 * Compares what a YOLO node reports with what the model behind it expects, and words the first
 * fault or the doubts for the user. Each YOLO node is parsed, its thresholds are looked at, and it
 * is then paired with the models that outline its boxes. For such a pair the lists for classes and
 * the order of the heads are compared. Faults need only the description, while doubts also need
 * the shapes of the networks' blobs. A node that does not parse, or has no top, is passed over in
 * both.
 */
#include "tools/class_check.h"

#include <algorithm>
#include <optional>

#include "graph/src/core/NodeDef.h"

namespace KEPO::GRV {

namespace {

using Names = std::vector<std::string>;
using Numbers = std::vector<int32_t>;
using Outputs = std::map<std::string, std::string>;  // the network's, by the description's blobs

// One of the detectors whose boxes a model outlines: where its classes and heads begin among the model's.
struct Detector {
  // Only a reference, so a detector must not outlive the node definition it was made from.
  const CYoloPostNodeDef &yolo;
  size_t firstClass, firstHead;
};

template <class List>
List listOf(const json::Value &node, const std::string &key) {
  // The result of the read is not looked at: a list that is missing counts as empty.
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

// The classes up to the last that can report an object: none does with a threshold of 1. The lists need no values for
// those behind it.
size_t reportingClasses(const CYoloPostNodeDef &yolo) {
  // Relies on a threshold for each class, which is why callers pass over nodes with an error code.
  // Only the end is cut: with 80 classes, a threshold of 1 for class 79 leaves 79, but one for
  // class 7 leaves all 80, because the lists go by position.
  size_t classes = yolo.m_class_num;
  while (classes > 0 && yolo.m_thresh[classes - 1] >= 1) --classes;
  return classes;
}

// Complains only of settings that can't be meant: no class gets through, or suppression is asked
// for but doesn't reach every class that reports.
std::string faultOfThresholds(const CYoloPostNodeDef &yolo) {
  const size_t classes = reportingClasses(yolo);
  if (classes == 0) {
    return faultAt(yolo.m_name, "classes/activation_thresh", "lets nothing through: scores are fractions, not percent");
  }
  std::vector<float> overlaps = yolo.m_nms_thresh;
  // Values for classes behind the last reporting one have no effect, so they must not count as a
  // wish for suppression.
  if (overlaps.size() > classes) overlaps.resize(classes);
  // Some networks need no suppression, and "v10" has none whatever the list says.
  const bool isWanted = yolo.m_str_proc_type != "v10" &&
                        std::any_of(overlaps.begin(), overlaps.end(), [](float overlap) { return overlap != 1; });
  // An "nms" below 1 also suppresses where the list ends, so a short list does no harm then.
  if (!isWanted || yolo.m_nms_all < 1) return {};
  // The length comes before the size of the values: "[45]" for 80 classes is reported as covering
  // 1 of them, not as a percentage.
  if (overlaps.size() < classes) {
    return faultAt(yolo.m_name, "classes/nms_thresh",
                   countedFor(overlaps.size(), yolo.m_class_num) + "and \"nms\" 1.0 suppresses nothing in the others");
  }
  // Here the list is long enough and some value differs from 1, so values that all reach 1 must
  // include larger ones, such as 45 for 45 percent.
  if (std::all_of(overlaps.begin(), overlaps.end(), [](float overlap) { return overlap >= 1; })) {
    return faultAt(yolo.m_name, "classes/nms_thresh", "suppresses nothing: overlaps are fractions, not percent");
  }
  return {};
}

std::string faultOfTypes(const json::Value &model, const Detector &detector) {
  for (const char *const key : {"classes/obj_type", "classes/sub_type"}) {
    // The model has one list for all its detectors. One with 10 reporting classes that begins at
    // class 80 needs 90 values, even if the list is complete for the detector before it.
    const size_t values = listOf<Numbers>(model, key).size();
    if (values >= detector.firstClass + reportingClasses(detector.yolo)) continue;
    return faultAt(
        Description::nameOf(model), key,
        countedFor(values, detector.firstClass + detector.yolo.m_class_num) + "and objects of the others are dropped");
  }
  return {};
}

// The model finds a box's coefficients by the sizes of the heads in "detect". Only blobs that are the network's own can
// be followed.
std::string faultOfHeads(const json::Value &model, const Detector &detector, const Outputs &outputs) {
  // Empty for a blob that no Inference node makes directly.
  const auto outputOf = [&](const std::string &blob) {
    const auto output = outputs.find(blob);
    return output == outputs.end() ? std::string() : output->second;
  };
  const Names detect = listOf<Names>(model, "detect"), &bottoms = detector.yolo.m_bottom;
  Names heads;
  for (const std::string &blob : bottoms) heads.push_back(outputOf(blob));
  // Compares the detector's part of "detect" with its bottoms, place by place. A shorter "detect"
  // ends the comparison without a fault.
  for (size_t i = 0; i < heads.size() && detector.firstHead + i < detect.size(); ++i) {
    const std::string &blob = detect[detector.firstHead + i], output = outputOf(blob);
    // Blobs may have different names and still be the same output, as "grid0" and "head0" are in
    // the template. It is a fault only if the output is another of this detector's heads, which
    // means that the order is mixed up. An output that is none of its heads is left alone.
    if (output.empty() || output == heads[i] || std::count(heads.begin(), heads.end(), output) == 0) continue;
    return faultAt(Description::nameOf(model), "detect",
                   "has \"" + blob + "\" where the node \"" + detector.yolo.m_name + "\" has \"" + bottoms[i] +
                       "\", which is another head of the network");
  }
  return {};
}

// The node's name is put before the output's, so that outputs of two networks with the same name
// stay apart. If a blob is mapped twice, the first mapping counts.
Outputs outputsOf(const Description &description) {
  Outputs outputs;
  for (const json::Value *const node : description.nodesOf("Inference")) {
    for (const auto &[blob, name] : Description::mappingsOf(*node, "param/map_output_name")) {
      outputs.emplace(blob, Description::nameOf(*node) + '/' + name);
    }
  }
  return outputs;
}

// Nothing unless the model outlines this detector's boxes.
std::optional<Detector> detectorOf(const json::Value &model, const CYoloPostNodeDef &yolo) {
  std::string type;
  if (UtilsFunc().get_value(model, "param/alg_type", type) != KEPO_GRV_SOK || type != "YoloSeg") return {};
  const Names bottoms = listOf<Names>(model, "bottom");
  // A model belongs to the detector if it reads its first top, so callers must make sure that
  // there is one. The place among the model's bottoms also picks the offsets.
  const size_t place = std::find(bottoms.begin(), bottoms.end(), yolo.m_top[0]) - bottoms.begin();
  if (place == bottoms.size()) return {};
  // A single detector needs no offsets.
  const auto offset = [&](const char *key) {
    // A missing or negative offset counts as 0, so it can't wrap round when it becomes a size_t.
    const Numbers offsets = listOf<Numbers>(model, key);
    return static_cast<size_t>(bottoms.size() > 1 && place < offsets.size() ? std::max(offsets[place], 0) : 0);
  };
  return Detector{yolo, offset("pre_class_num"), offset("pre_layer_num")};
}

// Empty for usual ones, and where they can't be told.
std::string doubtOfBins(const CYoloPostNodeDef &yolo, const BlobShapes &shapes) {
  const bool hasAngle = yolo.m_str_proc_type == "v8_obb";
  if (!hasAngle && yolo.m_str_proc_type != "v8" && yolo.m_str_proc_type != "v10") return {};
  // The first head stands for all of them.
  const auto head = yolo.m_bottom.empty() ? shapes.end() : shapes.find(yolo.m_bottom[0]);
  if (head == shapes.end() || yolo.m_input_protocol == "pico") return {};
  // An angle takes one channel of its own. Of 144 channels 76 classes leave 68, or 17 for each
  // side.
  const int64_t sides = int64_t{head->second.channels} - hasAngle, bins = (sides - yolo.m_class_num) / 4;
  if (bins == 1 || bins == 16) return {};
  // More than 64 channels leave room for 16 bins a side, so that is suggested, here with 144 - 64
  // = 80 classes. Otherwise it is one bin.
  const int64_t usual = sides > 4 * 16 ? 16 : 1;
  return faultAt(yolo.m_name, "classes/num",
                 std::to_string(yolo.m_class_num) + " leaves " + std::to_string(bins) +
                     " bins for each side of a box; " + std::to_string(sides - 4 * usual) + " classes would leave " +
                     std::to_string(usual));
}

// A box's coefficients are looked for behind those of the heads before its own. Networks mostly have the finest first.
std::string doubtOfOrder(const json::Value &model, const Detector &detector, const BlobShapes &shapes) {
  const Names detect = listOf<Names>(model, "detect"), coefficients = listOf<Names>(model, "masksc");
  // Only this detector's heads are compared with each other, since the next detector may start
  // again with a fine one.
  const size_t end = std::min(detect.size(), detector.firstHead + detector.yolo.m_bottom.size());
  for (size_t i = detector.firstHead + 1; i < end && !coefficients.empty(); ++i) {
    const auto before = shapes.find(detect[i - 1]), head = shapes.find(detect[i]);
    // Heads with 1600, 400 and 100 cells pass, as do equal ones. The first step from fewer cells
    // to more is reported, and unknown shapes are skipped.
    if (before == shapes.end() || head == shapes.end() || before->second.cells >= head->second.cells) continue;
    return faultAt(Description::nameOf(model), "detect",
                   "goes from coarse to fine heads; \"" + coefficients[0] + "\" must follow the same order");
  }
  return {};
}

}  // namespace

// Returns the first fault, or nothing. Thresholds are checked for each YOLO node, even if no model
// outlines its boxes, and before anything that relies on them.
std::string faultOfClasses(const Description &description) {
  const Outputs outputs = outputsOf(description);
  for (const json::Value *const node : description.nodesOf("Yolo")) {
    const CYoloPostNodeDef yolo(*node);
    if (yolo.m_error_code != 0 || yolo.m_top.empty()) continue;
    if (std::string fault = faultOfThresholds(yolo); !fault.empty()) return fault;
    for (const json::Value *const model : description.nodesOf("Constants")) {
      const std::optional<Detector> detector = detectorOf(*model, yolo);
      if (!detector) continue;
      if (std::string fault = faultOfTypes(*model, *detector); !fault.empty()) return fault;
      if (std::string fault = faultOfHeads(*model, *detector, outputs); !fault.empty()) return fault;
    }
  }
  return {};
}

// Collects all doubts, unlike the faults, since none of them stops the packing.
std::vector<std::string> doubtfulHeads(const Description &description, const BlobShapes &shapes) {
  std::vector<std::string> lines;
  // Detectors may share their heads.
  const auto add = [&](const std::string &line) {
    if (!line.empty() && std::count(lines.begin(), lines.end(), line) == 0) lines.push_back(line);
  };
  for (const json::Value *const node : description.nodesOf("Yolo")) {
    const CYoloPostNodeDef yolo(*node);
    if (yolo.m_error_code != 0 || yolo.m_top.empty()) continue;
    add(doubtOfBins(yolo, shapes));
    for (const json::Value *const model : description.nodesOf("Constants")) {
      const std::optional<Detector> detector = detectorOf(*model, yolo);
      if (detector) add(doubtOfOrder(*model, *detector, shapes));
    }
  }
  return lines;
}

}  // namespace KEPO::GRV
