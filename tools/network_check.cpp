#include "tools/network_check.h"

#include <rapidjson/document.h>

#include <algorithm>
#include <map>

#include "algutils/include/kepo_owner.h"
#include "algutils/src/inference/fyn_inference_matrix.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/detection/YoloPostProcNode.h"
#include "graph/src/node/picture/PreprocNode.h"
#include "platform/host/blob.h"
#include "platform/novatek/npu_blobs.h"
#include "tools/onnx.h"

namespace KEPO::GRV {

namespace {

using Names = std::vector<std::string>;

// A "blob:name" of an Inference node, where the name is the network's.
struct Mapping {
  std::string blob, name;
};

struct NetworkNode {
  std::string name;
  std::vector<Mapping> inputs, outputs;
};

// An input or output of a network.
struct Port {
  std::string name;
  nvt_host::BlobTensor shape;
};

// By the description's blobs.
using Shapes = std::map<std::string, nvt_host::BlobTensor>;

template <class List>
auto find(const List &list, const std::string &name) {
  return std::find_if(list.begin(), list.end(), [&](const auto &each) { return each.name == name; });
}

template <class List>
std::string listed(const List &list) {
  std::string text;
  for (const auto &each : list) text += (text.empty() ? "" : ", ") + each.name;
  return text.empty() ? "none" : text;
}

// A text without a colon is both.
std::vector<Mapping> mappingsOf(const json::Value &node, const char *path) {
  Names texts;
  UtilsFunc().get_value(node, path, texts);
  std::vector<Mapping> mappings;
  for (const std::string &text : texts) {
    const size_t colon = text.find(':');
    mappings.push_back({text.substr(0, colon), text.substr(colon + 1)});
  }
  return mappings;
}

std::vector<const json::Value *> nodesOf(const json::Document &description, const char *type) {
  std::vector<const json::Value *> nodes;
  for (const json::Value &node : description.GetArray()) {
    std::string own;
    if (UtilsFunc().get_value(node, "type", own) == 0 && own == type) nodes.push_back(&node);
  }
  return nodes;
}

std::vector<NetworkNode> networkNodes(const json::Document &description) {
  std::vector<NetworkNode> nodes;
  for (const json::Value *const node : nodesOf(description, "Inference")) {
    std::string name;
    UtilsFunc().get_value(*node, "name", name);
    nodes.push_back({name, mappingsOf(*node, "param/map_input_name"), mappingsOf(*node, "param/map_output_name")});
  }
  return nodes;
}

// The inputs and outputs of a network of the stand-in. False for any other.
bool readPorts(const std::string &blob, std::vector<Port> &inputs, std::vector<Port> &outputs) {
  nvt_host::BlobHeader header;
  if (blob.size() < sizeof header || blob.compare(0, sizeof header.magic, header.magic, sizeof header.magic) != 0) {
    return false;
  }
  memcpy(&header, blob.data(), sizeof header);
  const uint64_t count = uint64_t{header.inputs} + header.outputs;
  for (uint64_t i = 0; i < std::min(count, (blob.size() - sizeof header) / sizeof(nvt_host::BlobTensor)); ++i) {
    nvt_host::BlobTensor tensor;
    memcpy(&tensor, blob.data() + sizeof header + i * sizeof tensor, sizeof tensor);
    (i < header.inputs ? inputs : outputs)
        .push_back({nvt::userName({tensor.name, strnlen(tensor.name, sizeof tensor.name)}), tensor});
  }
  return true;
}

// Gives the mapped blobs their shapes.
std::string faultOfNames(const std::string &network, const std::string &side, const std::vector<Mapping> &wanted,
                         const std::vector<Port> &there, Shapes &shapes) {
  for (const auto &[blob, name] : wanted) {
    const auto port = find(there, name);
    if (port == there.end()) {
      return "the network " + network + " has no " + side + " \"" + name + "\", which its node's map_" + side +
             "_name asks for; it has: " + listed(there);
    }
    shapes.emplace(blob, port->shape);
  }
  return {};
}

std::string faultOfNetwork(const ModelNetwork &network, const NetworkNode &node, Shapes &inputs, Shapes &outputs) {
  std::vector<Port> inputPorts, outputPorts;
  if (readPorts(network.blob, inputPorts, outputPorts)) {
    const std::string fault = faultOfNames(network.name, "input", node.inputs, inputPorts, inputs);
    return fault.empty() ? faultOfNames(network.name, "output", node.outputs, outputPorts, outputs) : fault;
  }
  if (!yra::onnx::readInterface(network.blob)) return {};
  return "the network " + network.name + " is a bare ONNX file: wrap it with wrap_onnx first";
}

// An input as the engine lays it out.
yra::OwnedMatrix matrixOf(const nvt_host::BlobTensor &input) {
  const auto &[c, h, w] = std::tie(input.channels, input.height, input.width);
  const bool isFloat = nvt::NpuBlobs::isFloatBuffer(nvt::Side::Input, input.format);
  const uint32_t colorSpace = input.format == NVT_PIXEL_NV12 ? ZQYRA_COLORSPACE_NV12 : ZQYRA_COLORSPACE_NR;
  const fyn::InferDims dims{1, isFloat ? c : 1, h, w, w, h, isFloat ? FYN_DT_FLOAT32 : FYN_DT_UINT8, 1, 0};
  return yra::OwnedMatrix(fyn::create_matrix_from_dims_cs(dims, nullptr, 0, colorSpace, FYN_LAYOUT_NCHW));
}

// Compares what the nodes around the networks say of their blobs.
std::string faultOfSizes(const json::Document &description, const Shapes &inputs, const Shapes &outputs) {
  for (const json::Value *const node : nodesOf(description, "Preproc")) {
    const CPreprocNodeDef def(*node);
    if (def.m_error_code != 0 || def.m_top.empty() || def.m_top == def.m_bottom) continue;
    const auto input = inputs.find(def.m_top[0]);
    if (input == inputs.end()) continue;
    const auto width = static_cast<int32_t>(input->second.width), height = static_cast<int32_t>(input->second.height);
    const yra::OwnedMatrix matrix = matrixOf(input->second);
    std::string fault = CPreprocNode::faultOfColors(def, matrix, zqyraCsToKepoCs(convertStrToCs(def.m_color_space)));
    if (fault.empty()) fault = CPreprocNode::faultOfSize(def, width, height);
    if (!fault.empty()) return fault;
  }
  for (const json::Value *const node : nodesOf(description, "Yolo")) {
    const CYoloPostNodeDef def(*node);
    for (size_t i = 0; def.m_error_code == 0 && i < def.m_bottom.size(); ++i) {
      const auto head = outputs.find(def.m_bottom[i]), known = outputs.find(def.m_bottom[0]);
      if (head == outputs.end()) continue;
      const auto &first = known == outputs.end() ? head : known;
      std::string fault = CYoloPostProcNode::faultOfHead(def, i, static_cast<int32_t>(head->second.channels),
                                                         static_cast<int32_t>(first->second.channels));
      if (!fault.empty()) return fault;
    }
  }
  return {};
}

}  // namespace

std::string faultOfNetworks(const std::vector<ModelNetwork> &networks, const std::string &net_config) {
  json::Document description;
  if (parseJson(net_config.data(), net_config.size(), description) != 0 || !description.IsArray()) {
    description.SetArray();
  }
  const std::vector<NetworkNode> nodes = networkNodes(description);
  Shapes inputs, outputs;
  for (const ModelNetwork &network : networks) {
    const auto node = find(nodes, network.name);
    if (node == nodes.end()) {
      return "no Inference node is named \"" + network.name + "\"; the description has: " + listed(nodes);
    }
    if (std::string fault = faultOfNetwork(network, *node, inputs, outputs); !fault.empty()) return fault;
  }
  for (const NetworkNode &node : nodes) {
    if (find(networks, node.name) == networks.end()) return "the Inference node \"" + node.name + "\" has no network";
  }
  return faultOfSizes(description, inputs, outputs);
}

}  // namespace KEPO::GRV
