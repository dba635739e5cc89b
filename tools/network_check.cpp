#include "tools/network_check.h"

#include <rapidjson/document.h>

#include <algorithm>

#include "graph/src/utils/Utils.h"
#include "platform/host/blob.h"
#include "platform/novatek/npu_blobs.h"
#include "tools/onnx.h"

namespace KEPO::GRV {

namespace {

using Names = std::vector<std::string>;

struct NetworkNode {
  std::string name;
  Names inputs, outputs;  // as the network has them
};

bool has(const Names &names, const std::string &name) {
  return std::find(names.begin(), names.end(), name) != names.end();
}

std::string listed(const Names &names) {
  std::string text;
  for (const std::string &name : names) text += (text.empty() ? "" : ", ") + name;
  return text.empty() ? "none" : text;
}

// What stands behind the colon of each "blob:name", or all of it.
Names mappedNames(const json::Value &node, const char *path) {
  Names names;
  UtilsFunc().get_value(node, path, names);
  for (std::string &name : names) name.erase(0, name.find(':') + 1);
  return names;
}

std::vector<NetworkNode> networkNodes(const std::string &net_config) {
  std::vector<NetworkNode> nodes;
  json::Document document;
  if (parseJson(net_config.data(), net_config.size(), document) != 0 || !document.IsArray()) return nodes;
  for (const json::Value &node : document.GetArray()) {
    std::string type, name;
    if (UtilsFunc().get_value(node, "type", type) != 0 || type != "Inference") continue;
    UtilsFunc().get_value(node, "name", name);
    nodes.push_back({name, mappedNames(node, "param/map_input_name"), mappedNames(node, "param/map_output_name")});
  }
  return nodes;
}

// The inputs and outputs of a network of the stand-in. False for any other.
bool readPorts(const std::string &blob, NetworkNode &ports) {
  nvt_host::BlobHeader header;
  if (blob.size() < sizeof header || blob.compare(0, sizeof header.magic, header.magic, sizeof header.magic) != 0) {
    return false;
  }
  memcpy(&header, blob.data(), sizeof header);
  const uint64_t count = uint64_t{header.inputs} + header.outputs;
  for (uint64_t i = 0; i < std::min(count, (blob.size() - sizeof header) / sizeof(nvt_host::BlobTensor)); ++i) {
    const char *const name = blob.data() + sizeof header + i * sizeof(nvt_host::BlobTensor);
    (i < header.inputs ? ports.inputs : ports.outputs)
        .push_back(nvt::userName({name, strnlen(name, sizeof(nvt_host::BlobTensor::name))}));
  }
  return true;
}

std::string faultOfNames(const std::string &network, const std::string &side, const Names &wanted, const Names &there) {
  for (const std::string &name : wanted) {
    if (has(there, name)) continue;
    return "the network " + network + " has no " + side + " \"" + name + "\", which its node's map_" + side +
           "_name asks for; it has: " + listed(there);
  }
  return {};
}

std::string faultOfNetwork(const ModelNetwork &network, const NetworkNode &node) {
  NetworkNode ports;
  if (readPorts(network.blob, ports)) {
    const std::string fault = faultOfNames(network.name, "input", node.inputs, ports.inputs);
    return fault.empty() ? faultOfNames(network.name, "output", node.outputs, ports.outputs) : fault;
  }
  if (!yra::onnx::readInterface(network.blob)) return {};
  return "the network " + network.name + " is a bare ONNX file: wrap it with wrap_onnx first";
}

}  // namespace

std::string faultOfNetworks(const std::vector<ModelNetwork> &networks, const std::string &net_config) {
  const std::vector<NetworkNode> nodes = networkNodes(net_config);
  Names nodeNames, networkNames;
  for (const NetworkNode &node : nodes) nodeNames.push_back(node.name);
  for (const ModelNetwork &network : networks) {
    const size_t index = std::find(nodeNames.begin(), nodeNames.end(), network.name) - nodeNames.begin();
    if (index == nodes.size()) {
      return "no Inference node is named \"" + network.name + "\"; the description has: " + listed(nodeNames);
    }
    if (std::string fault = faultOfNetwork(network, nodes[index]); !fault.empty()) return fault;
    networkNames.push_back(network.name);
  }
  for (const std::string &name : nodeNames) {
    if (!has(networkNames, name)) return "the Inference node \"" + name + "\" has no network";
  }
  return {};
}

}  // namespace KEPO::GRV
