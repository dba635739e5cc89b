/*
 * Turns a description of a network into the bytes of an ONNX file, and reads the inputs and
 * outputs back out of such bytes. For writing, each message is built as text from the inside out,
 * because its length stands before its content; the Writer appends every finished piece to one
 * graph text, which file() wraps at the end. For reading, Message splits bytes into fields, and
 * each nested message is parsed anew from the content of its field. Messages hold views, so the
 * file's bytes must outlive them, while the ports that are handed out own their names.
 */
#include "tools/onnx.h"

#include <algorithm>
#include <set>

namespace yra::onnx {

namespace {

// The numbers of the fields, by message.
enum : uint32_t { kModelIrVersion = 1, kModelGraph = 7, kModelOpset = 8, kOpsetVersion = 2 };
enum : uint32_t { kGraphNode = 1, kGraphName = 2, kGraphInitializer = 5, kGraphInput = 11, kGraphOutput = 12 };
enum : uint32_t { kNodeInput = 1, kNodeOutput = 2, kNodeOperation = 4, kNodeAttribute = 5 };
enum : uint32_t { kAttributeName = 1, kAttributeInt = 3, kAttributeInts = 8, kAttributeType = 20 };
enum : uint32_t { kTensorDims = 1, kTensorType = 2, kTensorName = 8, kTensorBytes = 9 };
enum : uint32_t { kPortName = 1, kPortType = 2, kTypeTensor = 1, kTypeElement = 1, kTypeShape = 2 };
enum : uint32_t { kShapeDim = 1, kDimValue = 1 };

enum : uint32_t { kFloatElements = 1, kInt64Elements = 7 };
enum : uint32_t { kIntAttribute = 2, kIntsAttribute = 7 };
// From this IR version on, weights need not be listed among the inputs, and the Writer does not
// list them.
constexpr uint64_t kIrVersion = 6, kOpset = 11;

enum WireType : uint32_t { kVarint = 0, kFixed64 = 1, kBytes = 2, kFixed32 = 5 };

// Seven bits to a byte, lowest first; the high bit says that more follow. 300 becomes AC 02. A
// negative number arrives as its 64-bit two's complement and takes ten bytes.
std::string varint(uint64_t value) {
  std::string bytes;
  for (; value >= 0x80; value >>= 7) bytes += static_cast<char>(value | 0x80);
  return bytes + static_cast<char>(value);
}

// The key holds the field's number above three bits of wire type: field 20 as a varint gives 160,
// so the key itself takes two bytes, A0 01.
std::string number(uint32_t field, uint64_t value) {
  return varint(field << 3 | kVarint) + varint(value);
}

std::string bytes(uint32_t field, std::string_view content) {
  return (varint(field << 3 | kBytes) + varint(content.size())).append(content);
}

// Only a view of the vector's memory, so the vector must outlive it. The bytes are in the
// machine's order, and ONNX wants them little-endian.
template <class T>
std::string_view bytesOf(const std::vector<T> &values) {
  return {reinterpret_cast<const char *>(values.data()), values.size() * sizeof(T)};
}

std::string describe(const Port &port) {
  std::string shape;
  // An open size still writes its dimension, with nothing in it, so that the number of dimensions
  // is kept.
  for (const int64_t size : port.shape) shape += bytes(kShapeDim, size > 0 ? number(kDimValue, size) : "");
  const std::string tensor = number(kTypeElement, kFloatElements) + bytes(kTypeShape, shape);
  return bytes(kPortName, port.name) + bytes(kPortType, bytes(kTypeTensor, tensor));
}

// The fields of a message, up to the first that is damaged.
class Message {
 public:
  // An empty message counts as whole. A damaged field ends the loop before it is stored, and what
  // follows it is not looked at.
  explicit Message(std::string_view rest) {
    for (Field field; !rest.empty() && (whole_ = readField(rest, field));) fields_.push_back(field);
  }

  bool whole() const { return whole_; }
  std::vector<std::string_view> all(uint32_t wanted) const {
    std::vector<std::string_view> found;
    for (const Field &field : fields_) {
      if (field.number == wanted) found.push_back(field.content);
    }
    return found;
  }
  // Empty or 0 when the field is missing.
  std::string_view content(uint32_t wanted) const { return last(wanted).content; }
  uint64_t value(uint32_t wanted) const { return last(wanted).value; }
  // A missing field gives a message without fields, so a chain of these needs no checks between
  // its steps.
  Message operator[](uint32_t wanted) const { return Message(content(wanted)); }

 private:
  struct Field {
    uint64_t number = 0;
    uint64_t value = 0;
    std::string_view content;
  };

  // At most ten bytes, with shifts from 0 to 63. False when the bytes end, or the ten are used up,
  // before one without the high bit.
  static bool readVarint(std::string_view &rest, uint64_t &value) {
    value = 0;
    for (int shift = 0; shift < 64 && !rest.empty(); shift += 7) {
      const auto byte = static_cast<uint8_t>(rest.front());
      rest.remove_prefix(1);
      value |= uint64_t{byte & 0x7Fu} << shift;
      if (byte < 0x80) return true;
    }
    return false;
  }

  static bool readField(std::string_view &rest, Field &field) {
    uint64_t key = 0;
    if (!readVarint(rest, key)) return false;
    field = {key >> 3, 0, {}};
    const uint64_t type = key & 7;
    if (type == kVarint) return readVarint(rest, field.value);
    uint64_t size = type == kFixed64 ? 8 : 4;
    // A length is read only for kBytes and replaces the 4 set above; wire types without a known
    // size end the parse, as nothing tells where the next field begins.
    if (type == kBytes ? !readVarint(rest, size) : type != kFixed64 && type != kFixed32) return false;
    // Must come before the cut: substr would quietly shorten the content, and remove_prefix may
    // not go past the end.
    if (size > rest.size()) return false;
    field.content = rest.substr(0, size);
    rest.remove_prefix(size);
    return true;
  }

  // Searches from the back, since the last value of a repeated single field is the one that counts
  // in Protocol Buffers.
  Field last(uint32_t wanted) const {
    const auto found =
        std::find_if(fields_.rbegin(), fields_.rend(), [=](const Field &field) { return field.number == wanted; });
    return found == fields_.rend() ? Field{} : *found;
  }

  std::vector<Field> fields_;
  bool whole_ = true;
};

// A dimension that has a name instead of a number reads as 0, which a Port takes for open.
Port readPort(std::string_view content) {
  const Message message(content);
  Port port{std::string(message.content(kPortName)), {}};
  for (const std::string_view dim : message[kPortType][kTypeTensor][kTypeShape].all(kShapeDim)) {
    port.shape.push_back(static_cast<int64_t>(Message(dim).value(kDimValue)));
  }
  return port;
}

}  // namespace

std::optional<Interface> readInterface(std::string_view file) {
  const Message model(file);
  const Message graph = model[kModelGraph];
  // The version is asked for because empty bytes parse as a whole message, too.
  if (!model.whole() || !graph.whole() || model.value(kModelIrVersion) == 0) return std::nullopt;
  std::set<std::string_view> weights;
  for (const std::string_view tensor : graph.all(kGraphInitializer))
    weights.insert(Message(tensor).content(kTensorName));

  Interface interface;
  for (const std::string_view input : graph.all(kGraphInput)) {
    if (Port port = readPort(input); weights.count(port.name) == 0) interface.inputs.push_back(std::move(port));
  }
  for (const std::string_view output : graph.all(kGraphOutput)) interface.outputs.push_back(readPort(output));
  if (interface.inputs.empty() || interface.outputs.empty()) return std::nullopt;
  return interface;
}

// The port's name becomes the tensor's, so it must differ from the names t0, t1 and so on that
// newName() gives.
Writer::Tensor Writer::input(const Port &port) {
  graph_ += bytes(kGraphInput, describe(port));
  return port.name;
}

void Writer::output(const Tensor &tensor, const Port &port) {
  // A tensor has its name from the node that made it, so a copying node carries it over to the
  // output's name. One tensor can thus feed several outputs.
  addNode("Identity", {tensor}, port.name, {});
  graph_ += bytes(kGraphOutput, describe(port));
}

Writer::Tensor Writer::initializer(const Shape &shape, uint32_t type, std::string_view content) {
  const Tensor name = newName();
  std::string tensor;
  for (const int64_t size : shape) tensor += number(kTensorDims, size);
  tensor += number(kTensorType, type) + bytes(kTensorName, name) + bytes(kTensorBytes, content);
  graph_ += bytes(kGraphInitializer, tensor);
  return name;
}

Writer::Tensor Writer::constant(const Shape &shape, const std::vector<float> &values) {
  return initializer(shape, kFloatElements, bytesOf(values));
}

// The type written last tells a reader which field holds the value: "axis" {1} becomes one
// kAttributeInt, "strides" {4, 4} two kAttributeInts. Nodes stand in the order of the calls, which
// suits ONNX, where a tensor must be made before it is used.
void Writer::addNode(const std::string &operation, const std::vector<Tensor> &inputs, const Tensor &output,
                     const std::vector<Attribute> &attributes) {
  std::string node;
  for (const Tensor &input : inputs) node += bytes(kNodeInput, input);
  node += bytes(kNodeOutput, output) + bytes(kNodeOperation, operation);
  for (const auto &[name, ints] : attributes) {
    const bool isOne = name == "axis";
    std::string attribute = bytes(kAttributeName, name);
    for (const int64_t value : ints) attribute += number(isOne ? kAttributeInt : kAttributeInts, value);
    node += bytes(kNodeAttribute, attribute + number(kAttributeType, isOne ? kIntAttribute : kIntsAttribute));
  }
  graph_ += bytes(kGraphNode, node);
}

Writer::Tensor Writer::node(const std::string &operation, const std::vector<Tensor> &inputs,
                            const std::vector<Attribute> &attributes) {
  const Tensor output = newName();
  addNode(operation, inputs, output, attributes);
  return output;
}

// Needs at least one row, and rows as long as the tensor has channels. Six rows of three weights
// become a constant of {6, 3, 1, 1} with 18 values, beside six biases.
Writer::Tensor Writer::mix(const Tensor &tensor, const std::vector<std::vector<float>> &weights,
                           const std::vector<float> &biases) {
  std::vector<float> all;
  for (const std::vector<float> &row : weights) all.insert(all.end(), row.begin(), row.end());
  const auto outputs = static_cast<int64_t>(weights.size()), inputs = static_cast<int64_t>(weights[0].size());
  return node("Conv", {tensor, constant({outputs, inputs, 1, 1}, all), constant({outputs}, biases)},
              {{"kernel_shape", {1, 1}}});
}

// Strides equal to the window keep the windows apart: 160 cells under a window of 4 give 40. A
// remainder too small for a window is dropped.
Writer::Tensor Writer::pool(const std::string &operation, const Tensor &tensor, int64_t height, int64_t width) {
  return node(operation, {tensor}, {{"kernel_shape", {height, width}}, {"strides", {height, width}}});
}

// The operator takes the new shape as a second tensor, not as an attribute: {1, 3, 1600} is stored
// as three int64 values with the shape {3}.
Writer::Tensor Writer::reshape(const Tensor &tensor, const Shape &shape) {
  return node("Reshape", {tensor, initializer({static_cast<int64_t>(shape.size())}, kInt64Elements, bytesOf(shape))});
}

std::string Writer::file() const {
  return number(kModelIrVersion, kIrVersion) + bytes(kModelGraph, bytes(kGraphName, "network") + graph_) +
         bytes(kModelOpset, number(kOpsetVersion, kOpset));
}

}  // namespace yra::onnx
