// How the network works. Each colour has a plane that is 1 on its shapes; these are the prototypes, too. On a grid of
// 40 x 40 cells, every cell that a shape touches notes how far that part reaches to each side, and hands the largest
// reach on to its neighbours within the shape, until all of them know the shape's box. The heads then fire on the cells
// that a shape covers, and non-maximum suppression leaves one of them.
#include "tools/sample_model.h"

#include <random>

#include "graph/src/base/Scramble.h"
#include "graph/src/utils/File.h"
#include "platform/host/blob.h"
#include "tools/model_writer.h"
#include "tools/onnx.h"

namespace yra::sample {

namespace {

using Tensor = onnx::Writer::Tensor;
using Weights = std::vector<std::vector<float>>;

constexpr int kInputSize = 320;
constexpr int kPrototypeSize = 160;
constexpr int kGrid = 40;                      // cells on a side of the finest head
constexpr int kCell = kPrototypeSize / kGrid;  // pixels of a prototype on a side of a cell
constexpr int kColours = std::size(kClasses);
constexpr float kSteep = 1000;  // makes a step of a slope

enum Side { kLeft, kTop, kRight, kBottom, kSides };

// A class's logit is linear in how much of a cell its colour covers. The finest head fires from 55 % on. The others,
// whose cells could hold parts of two shapes, fire only well inside one, and then outscore the finer heads.
struct Head {
  int cells;  // of the finest head on a side of one of its own
  float slope, logitWhenCovered;
};
constexpr Head kHeads[] = {{1, 6, 2.7f}, {2, 50, 3.0f}, {4, 50, 3.5f}};

constexpr char kVersions[] =
    R"({"version_cfg_file": "1.48.0", "version_engines": ["npu:1.0.0"], "version_alg": "1.0.0"})";

// The model class reads the heads too, but only what no node reads is a result. So each head has a second top.
constexpr char kNodes[] = R"([
{"name": "tool", "type": "ToolConfig", "param": {"alg_name": "sample", "alg_version": "1.0.0"}},
{"name": "prepare", "type": "Preproc", "bottom": ["picture"], "top": ["input"],
 "param": {"color_space": "rgbp", "csc_mode": "bt601", "resize_width": 320, "resize_height": 320,
           "resize_mode": "billier", "fixed_scale": SCALE_MODE, "fill_color": [114, 114, 114],
           "mean": [0.0], "norm": [0.00392156863]}},
{"name": "network", "type": "Inference", "bottom": ["input"],
 "top": ["head0", "head1", "head2", "grid0", "grid1", "grid2", "coefficients", "prototypes"],
 "param": {"cnn_engine": "npu", "batchsize": 1, "map_input_name": ["input:images"],
           "map_output_name": ["head0", "head1", "head2", "grid0:head0", "grid1:head1", "grid2:head2",
                               "coefficients", "prototypes"]}},
{"name": "boxes", "type": "Yolo", "bottom": ["head0", "head1", "head2"], "top": ["boxes"],
 "param": {"yolo_type": "v8", "nms": 1.0, "activate_type": "logistic", "multi_objects": 0, "batch_group_size": 1,
           "max_object_num": 100, "anchors": {"num": 3, "boxes": [[1.0, 1.0], [1.0, 1.0], [1.0, 1.0]]},
           "classes": {"num": 3, "nms_thresh": [0.45, 0.45, 0.45], "activation_thresh": [0.5, 0.5, 0.5]}}},
{"name": "drov_ox", "type": "Constants",
 "param": {"alg_type": "YoloSeg", "version": "1.0.0.0000001", "description": "red, green and blue shapes",
           "bottom": ["boxes"], "top": ["instances"], "detect": ["grid0", "grid1", "grid2"],
           "masksc": ["coefficients"], "maskkp": ["prototypes"], "max_od_num": 100, "business_logic": 0,
           "classes": {"num": 3, "obj_type": [OBJECT_TYPES], "sub_type": [0, 1, 2]}}}
])";

class Network {
 public:
  nvt_host::Blob build();

 private:
  Tensor scaled(const Tensor &tensor, int channels, float factor, float offset);
  Tensor ramp(const Tensor &tensor, float factor, float offset);
  Tensor forEachSide(const Tensor &tensor) { return net_.concat({tensor, tensor, tensor, tensor}, 1); }
  Tensor coarser(const char *pooling, const Tensor &tensor, int cells) {
    return cells == 1 ? tensor : net_.pool(pooling, tensor, cells, cells);
  }
  template <class Value>
  Tensor planesOfSides(int planesOfSide, int size, Value value);

  Tensor findColours(const Tensor &picture);
  Tensor findReaches(const Tensor &colours);
  Tensor reachOfCoveringColour(const Tensor &reaches, const Tensor &coverage);
  Tensor distances(const Tensor &reach, int cells);
  void addOutput(const Tensor &tensor, const std::string &name, const onnx::Shape &shape);

  onnx::Writer net_;
  nvt_host::Blob blob_;
};

Tensor Network::scaled(const Tensor &tensor, int channels, float factor, float offset) {
  Weights diagonal(channels, std::vector<float>(channels));
  for (int c = 0; c < channels; ++c) diagonal[c][c] = factor;
  return net_.mix(tensor, diagonal, std::vector<float>(channels, offset));
}

// factor * x + offset for each colour, kept between 0 and 1.
Tensor Network::ramp(const Tensor &tensor, float factor, float offset) {
  const Tensor belowOne = net_.node("Relu", {scaled(tensor, kColours, -factor, 1 - offset)});
  return net_.node("Relu", {scaled(belowOne, kColours, -1, 1)});
}

// A constant whose value(side, place) depends on the column for left and right, and on the row for top and bottom.
template <class Value>
Tensor Network::planesOfSides(int planesOfSide, int size, Value value) {
  std::vector<float> values;
  for (int plane = 0; plane < kSides * planesOfSide; ++plane) {
    const auto side = static_cast<Side>(plane / planesOfSide);
    for (int i = 0; i < size * size; ++i) values.push_back(value(side, side % 2 == 0 ? i % size : i / size));
  }
  return net_.constant({1, kSides * planesOfSide, size, size}, values);
}

// How far each channel lies above the larger of the other two, where max(a, b) = a + relu(b - a). From 0.25 to 0.35
// that becomes 0 to 1.
Tensor Network::findColours(const Tensor &picture) {
  const Tensor rgb = coarser("AveragePool", picture, kInputSize / kPrototypeSize);
  const Tensor parts = net_.node(
      "Relu",
      {net_.mix(rgb, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, -1, 1}, {1, 0, -1}, {-1, 1, 0}}, {0, 0, 0, 0, 0, 0})});
  const Tensor lead = net_.mix(parts, {{1, -1, 0, -1, 0, 0}, {0, 1, -1, 0, -1, 0}, {-1, 0, 1, 0, 0, -1}}, {0, 0, 0});
  return ramp(lead, 10, -2.5f);
}

// For each side and colour, how far the shape in a cell reaches to that side: in cells from the opposite border of the
// picture, so that the largest is the shape's.
Tensor Network::findReaches(const Tensor &colours) {
  const Tensor shapes = ramp(colours, kSteep, 0);
  const Tensor touched = forEachSide(net_.pool("MaxPool", shapes, kCell, kCell));
  const Tensor columns = net_.pool("AveragePool", net_.pool("MaxPool", shapes, kCell, 1), 1, kCell);
  const Tensor rows = net_.pool("AveragePool", net_.pool("MaxPool", shapes, 1, kCell), kCell, 1);
  const Tensor cellsPassed = planesOfSides(kColours, kGrid, [](Side side, int place) {
    return static_cast<float>(side >= kRight ? place : kGrid - 1 - place);
  });
  Tensor reaches =
      net_.node("Add", {net_.node("Mul", {touched, cellsPassed}), net_.concat({columns, rows, columns, rows}, 1)});
  for (int step = 0; step < kGrid; ++step) {
    const Tensor ofNeighbours = net_.node("MaxPool", {reaches}, {{"kernel_shape", {3, 3}}, {"pads", {1, 1, 1, 1}}});
    reaches = net_.node("Mul", {ofNeighbours, touched});
  }
  return reaches;
}

// A head has one box for all classes: that of the colour which covers more than half of the cell.
Tensor Network::reachOfCoveringColour(const Tensor &reaches, const Tensor &coverage) {
  Weights sumOfColours(kSides, std::vector<float>(kSides * kColours));
  for (int plane = 0; plane < kSides * kColours; ++plane) sumOfColours[plane / kColours][plane] = 1;
  const Tensor covering = forEachSide(ramp(coverage, kSteep, -kSteep / 2));
  return net_.mix(net_.node("Mul", {reaches, covering}), sumOfColours, std::vector<float>(kSides));
}

// From the centre of each cell of a head to the sides of its box, in those cells.
Tensor Network::distances(const Tensor &reach, int cells) {
  const int size = kGrid / cells;
  const Tensor backToCentre = planesOfSides(1, size, [=](Side side, int place) {
    return -0.5f - static_cast<float>(side >= kRight ? place : size - 1 - place);
  });
  return net_.node("Add", {scaled(coarser("MaxPool", reach, cells), kSides, 1.0f / cells, 0), backToCentre});
}

// The chip tells every output with channels, height and width.
void Network::addOutput(const Tensor &tensor, const std::string &name, const onnx::Shape &shape) {
  net_.output(tensor, {name, shape});
  const auto size = [&](size_t i) { return static_cast<uint32_t>(i < shape.size() ? shape[i] : 1); };
  blob_.outputTensors.emplace_back(name.c_str(), NVT_PIXEL_FLOAT32, size(1), size(2), size(3), name.c_str());
}

nvt_host::Blob Network::build() {
  blob_.kind = nvt_host::BlobNetwork::Onnx;
  blob_.inputTensors = {{"images", NVT_PIXEL_FLOAT32, 3, kInputSize, kInputSize}};
  const Tensor colours = findColours(net_.input({"images", {1, 3, kInputSize, kInputSize}}));
  const Tensor coverage = coarser("AveragePool", colours, kCell);
  const Tensor reach = reachOfCoveringColour(findReaches(colours), coverage);

  // A mask is the prototypes, which are 1 on their colour and -1 elsewhere, weighted by what covers the cell.
  std::vector<Tensor> coefficients;
  int64_t allCells = 0;
  for (const Head &head : kHeads) {
    const int64_t size = kGrid / head.cells;
    const Tensor covered = coarser("AveragePool", coverage, head.cells);
    const Tensor logits = scaled(covered, kColours, head.slope, head.logitWhenCovered - head.slope);
    addOutput(net_.concat({distances(reach, head.cells), logits}, 1), "head" + std::to_string(&head - kHeads),
              {1, kSides + kColours, size, size});
    coefficients.push_back(net_.reshape(covered, {1, kColours, size * size}));
    allCells += size * size;
  }
  addOutput(net_.concat(coefficients, 2), "coefficients", {1, kColours, allCells});
  addOutput(scaled(colours, kColours, 2, -1), "prototypes", {1, kColours, kPrototypeSize, kPrototypeSize});
  blob_.description = net_.file();
  return blob_;
}

void fillIn(std::string &text, const std::string &place, const std::string &value) {
  text.replace(text.find(place), place.size(), value);
}

std::string randomKey() {
  std::random_device random;
  uint8_t bytes[64];
  for (uint8_t &byte : bytes) byte = static_cast<uint8_t>(random());
  return KEPO::GRV::base64_encode(bytes, sizeof bytes);
}

}  // namespace

std::string layOutSampleModel(int scaleMode) {
  std::string nodes = kNodes, objectTypes;
  for (const ShapeClass &each : kClasses)
    objectTypes += (objectTypes.empty() ? "" : ", ") + std::to_string(each.objectType);
  fillIn(nodes, "SCALE_MODE", std::to_string(scaleMode));
  fillIn(nodes, "OBJECT_TYPES", objectTypes);
  return KEPO::GRV::layOutModel({{"network", nvt_host::writeBlob(Network().build())}}, kVersions, nodes);
}

std::string writeSampleModel(const std::string &folder, int scaleMode) {
  const std::string key = randomKey(), path = folder + "/sample.grv";
  std::string container = layOutSampleModel(scaleMode);
  const bool written = KEPO::GRV::sealModel(container, key) &&
                       KEPO::GRV::writeFile(path, container.data(), container.size()) == 0 &&
                       KEPO::GRV::writeFile(folder + "/sample.key", key.data(), key.size()) == 0;
  return written ? path : "";
}

}  // namespace yra::sample
