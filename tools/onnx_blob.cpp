#include "tools/onnx_blob.h"

#include <algorithm>

#include "tools/onnx.h"

namespace yra::onnx {

namespace {

constexpr int64_t kMostValues = INT32_MAX / sizeof(float);  // of one matrix

// Shorter than the array, so that the closing zero fits.
std::string faultOfName(const Port &port) {
  if (!port.name.empty() && port.name.size() < sizeof(nvt_host::BlobTensor::name)) return {};
  return "the name \"" + port.name + "\" must have 1 to 63 characters";
}

std::string addInput(const Port &port, nvt_host::Blob &blob) {
  if (port.shape.empty() || port.shape.size() > 4) return "the input " + port.name + " must have 1 to 4 dimensions";
  Shape shape = port.shape;
  shape.resize(4, 1);
  shape[0] = std::max<int64_t>(shape[0], 1);  // an open batch is run image by image
  int64_t values = 1;
  for (const int64_t size : shape) {
    if (size < 1) return "the input " + port.name + " has no fixed size: export the network with one";
    // Divides before it multiplies, so the product cannot overflow; the batch counts, too.
    if (size > kMostValues / values) return "the input " + port.name + " is too large";
    values *= size;
  }
  // The first input sets the batch, which the others must match.
  if (!blob.inputTensors.empty() && blob.batch != shape[0]) return "the inputs differ in their batch";
  blob.batch = static_cast<uint32_t>(shape[0]);
  blob.inputTensors.emplace_back(port.name.c_str(), NVT_PIXEL_FLOAT32, shape[1], shape[2], shape[3]);
  return {};
}

}  // namespace

std::string wrap(std::string file, uint32_t maxBatch, nvt_host::Blob &blob) {
  const std::optional<Interface> interface = readInterface(file);
  if (!interface) return "this is no ONNX file";
  blob = {};
  blob.kind = nvt_host::BlobNetwork::Onnx;
  blob.maxBatch = maxBatch;
  // The file can be moved away here, as the interface holds copies of the names.
  blob.description = std::move(file);
  for (const Port &input : interface->inputs) {
    if (std::string fault = faultOfName(input); !fault.empty()) return fault;
    if (std::string fault = addInput(input, blob); !fault.empty()) return fault;
  }
  for (const Port &output : interface->outputs) {
    if (std::string fault = faultOfName(output); !fault.empty()) return fault;
    blob.outputTensors.emplace_back(output.name.c_str(), NVT_PIXEL_FLOAT32, 1, 1, 1, output.name.c_str());
  }
  if (maxBatch > 0 && blob.batch != 1) return "a maximum batch needs a network that was exported for one image";
  const std::string fault = nvt_host::measureOutputs(blob);
  return fault.empty() ? fault : "the stand-in cannot run this network: " + fault;
}

}  // namespace yra::onnx
