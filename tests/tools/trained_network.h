// A network with the outputs of a trained one, for the description that users start from.
#pragma once

#include <string>
#include <vector>

#include "tools/onnx.h"

// It has 80 classes behind four distances of 16 bins each, and 32 prototypes. Its coarsest head takes a cell of 32 x 32
// that is red all over for an object of class 2, and its last prototype is positive on red.
inline std::string networkOfTheTemplate() {
  yra::onnx::Writer net;
  const std::string images = net.input({"images", {1, 3, 320, 320}});
  const auto planes = [&](int stride, const std::vector<float> &biases, size_t channel, float redness) {
    std::vector<std::vector<float>> weights(biases.size(), {0, 0, 0});
    weights[channel] = {redness, -redness, 0};
    return net.mix(net.pool("AveragePool", images, stride, stride), weights, biases);
  };
  std::vector<float> head(64 + 80, -10), coefficientsOfCell(32), prototypes(32);
  for (int side = 0; side < 4; ++side) head[16 * side] = head[16 * side + 1] = 10;  // half a cell
  coefficientsOfCell[31] = 1;
  prototypes[31] = -0.3f;

  std::vector<std::string> coefficients;
  for (const int level : {0, 1, 2}) {
    const int stride = 8 << level;
    net.output(planes(stride, head, 64 + 2, level == 2 ? 18 : 0), {"head" + std::to_string(level), {}});
    coefficients.push_back(net.reshape(planes(stride, coefficientsOfCell, 0, 0), {1, 32, -1}));
  }
  net.output(net.concat(coefficients, 2), {"coefficients", {}});
  net.output(planes(4, prototypes, 31, 1), {"prototypes", {}});
  return net.file();
}
