// As much of the ONNX file format as the tools need: to write a small network, and to read what goes into and comes out
// of any. The format is Protocol Buffers, of which these few fields are written and read by hand.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace yra::onnx {

using Shape = std::vector<int64_t>;

// An input or output of a network.
struct Port {
  std::string name;
  Shape shape;  // 0 or less: a size that the file leaves open
};

struct Interface {
  std::vector<Port> inputs;  // without the weights, which older files list among them
  std::vector<Port> outputs;
};

// Nothing when the bytes are no ONNX file.
std::optional<Interface> readInterface(std::string_view file);

// Writes a network of floats, node by node. Tensors go by their names, which the functions return.
class Writer {
 public:
  using Tensor = std::string;
  struct Attribute {
    std::string name;
    Shape ints;  // of "axis" one, which is written as a number
  };

  Tensor input(const Port &port);
  // Gives a tensor the name of an output.
  void output(const Tensor &tensor, const Port &port);
  Tensor constant(const Shape &shape, const std::vector<float> &values);

  Tensor node(const std::string &operation, const std::vector<Tensor> &inputs,
              const std::vector<Attribute> &attributes = {});
  // A convolution of 1 x 1: a row of weights, and a bias, for each channel of the result.
  Tensor mix(const Tensor &tensor, const std::vector<std::vector<float>> &weights, const std::vector<float> &biases);
  // "MaxPool" or "AveragePool" over windows that do not overlap.
  Tensor pool(const std::string &operation, const Tensor &tensor, int64_t height, int64_t width);
  Tensor concat(const std::vector<Tensor> &tensors, int64_t axis) {
    return node("Concat", tensors, {{"axis", {axis}}});
  }
  Tensor reshape(const Tensor &tensor, const Shape &shape);

  std::string file() const;

 private:
  Tensor newName() { return "t" + std::to_string(tensors_++); }
  Tensor initializer(const Shape &shape, uint32_t type, std::string_view bytes);
  void addNode(const std::string &operation, const std::vector<Tensor> &inputs, const Tensor &output,
               const std::vector<Attribute> &attributes);

  std::string graph_;
  int tensors_ = 0;
};

}  // namespace yra::onnx
