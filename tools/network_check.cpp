#include "tools/network_check.h"

#include <algorithm>

#include "platform/host/blob.h"
#include "platform/novatek/npu_blobs.h"
#include "tools/onnx.h"

namespace KEPO::GRV {

namespace {

// An input or output of a network.
struct Port {
  std::string name;
  BlobShape shape;
  uint32_t format;
};

struct Ports {
  std::vector<Port> inputs, outputs;
};

// Serves any list whose elements have a name. The iterator points into the list, so the list must
// outlive it.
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

// Goes by the magic at the start; the size is tested first, so that a true answer also means a
// whole header can be copied.
bool isForStandIn(const std::string &blob) {
  constexpr nvt_host::BlobHeader header;
  return blob.size() >= sizeof header && blob.compare(0, sizeof header.magic, header.magic, sizeof header.magic) == 0;
}

// None of a network that is not for the stand-in.
Ports portsOf(const std::string &blob) {
  Ports ports;
  if (!isForStandIn(blob)) return ports;
  nvt_host::BlobHeader header;
  memcpy(&header, blob.data(), sizeof header);
  // Widened before adding, so that large counts in a damaged header can't wrap.
  const uint64_t count = uint64_t{header.inputs} + header.outputs;
  // Stops at the last whole entry that the blob has room for, whatever the header claims.
  for (uint64_t i = 0; i < std::min(count, (blob.size() - sizeof header) / sizeof(nvt_host::BlobTensor)); ++i) {
    nvt_host::BlobTensor tensor;
    // The table has the inputs first: with 2 inputs and 3 outputs, entries 0 and 1 are inputs and
    // 2 to 4 outputs. A name may fill its field without a closing zero, hence strnlen.
    memcpy(&tensor, blob.data() + sizeof header + i * sizeof tensor, sizeof tensor);
    (i < header.inputs ? ports.inputs : ports.outputs)
        .push_back({nvt::userName({tensor.name, strnlen(tensor.name, sizeof tensor.name)}),
                    {static_cast<int32_t>(tensor.channels), uint64_t{tensor.height} * tensor.width},
                    tensor.format});
  }
  return ports;
}

std::string faultOfNames(const std::string &network, const std::string &side, const std::vector<Mapping> &wanted,
                         const std::vector<Port> &there) {
  // Looks for the network's own name, the part behind the colon. A node without mappings asks for
  // nothing and passes.
  for (const auto &[blob, name] : wanted) {
    if (find(there, name) != there.end()) continue;
    return "the network " + network + " has no " + side + " \"" + name + "\", which its node's map_" + side +
           "_name asks for; it has: " + listed(there);
  }
  return {};
}

std::string faultOfNetwork(const ModelNetwork &network, const json::Value &node) {
  if (isForStandIn(network.blob)) {
    const Ports ports = portsOf(network.blob);
    const std::string fault =
        faultOfNames(network.name, "input", Description::mappingsOf(node, "param/map_input_name"), ports.inputs);
    if (!fault.empty()) return fault;
    return faultOfNames(network.name, "output", Description::mappingsOf(node, "param/map_output_name"), ports.outputs);
  }
  // A blob of some other kind can't be looked into and passes; only one that reads as ONNX is
  // refused.
  if (!yra::onnx::readInterface(network.blob)) return {};
  return "the network " + network.name + " is a bare ONNX file: wrap it with wrap_onnx first";
}

// Visits the networks' inputs or outputs, each with the blob that the description maps it to.
template <class Visit>
void forEachPort(const std::vector<ModelNetwork> &networks, const Description &description, const char *mappings,
                 std::vector<Port> Ports::*side, Visit visit) {
  for (const ModelNetwork &network : networks) {
    const json::Value *const node = description.nodeNamed(network.name);
    const Ports ports = portsOf(network.blob);
    // Nothing is reported here: networks without a node and mappings without a port are skipped,
    // as faultOfNetworks names them.
    if (!node) continue;
    for (const auto &[blob, name] : Description::mappingsOf(*node, mappings)) {
      const auto port = find(ports.*side, name);
      if (port != (ports.*side).end()) visit(blob, *port);
    }
  }
}

}  // namespace

std::string faultOfNetworks(const std::vector<ModelNetwork> &networks, const Description &description) {
  // Has a name member so that find() and listed() take it like a network or a port.
  struct Node {
    std::string name;
    const json::Value *json;
  };
  std::vector<Node> nodes;
  for (const json::Value *const node : description.nodesOf("Inference")) {
    nodes.push_back({Description::nameOf(*node), node});
  }
  for (const ModelNetwork &network : networks) {
    const auto node = find(nodes, network.name);
    if (node == nodes.end()) {
      return "no Inference node is named \"" + network.name + "\"; the description has: " + listed(nodes);
    }
    if (std::string fault = faultOfNetwork(network, *node->json); !fault.empty()) return fault;
  }
  // The other direction: by now each network has its node, but a node may still lack a network.
  for (const Node &node : nodes) {
    if (find(networks, node.name) == networks.end()) return "the Inference node \"" + node.name + "\" has no network";
  }
  return {};
}

bool areForStandIn(const std::vector<ModelNetwork> &networks) {
  // True for an empty list as well.
  return std::all_of(networks.begin(), networks.end(), [](const auto &network) { return isForStandIn(network.blob); });
}

bool mayTakeBytes(const std::vector<ModelNetwork> &networks, const Description &description, const std::string &blob) {
  // Starts as true when some network's ports can't be read, since it might take bytes.
  bool takesBytes = !areForStandIn(networks);
  forEachPort(networks, description, "param/map_input_name", &Ports::inputs, [&](const auto &own, const Port &port) {
    // One input that takes the blob as something other than floats is enough.
    takesBytes |= own == blob && !nvt::NpuBlobs::isFloatBuffer(nvt::Side::Input, port.format);
  });
  return takesBytes;
}

BlobShapes shapesOf(const std::vector<ModelNetwork> &networks, const Description &description) {
  BlobShapes shapes;
  forEachPort(networks, description, "param/map_output_name", &Ports::outputs,
              [&](const auto &blob, const Port &port) { shapes.emplace(blob, port.shape); });
  return shapes;
}

}  // namespace KEPO::GRV
