// The network blobs that the stand-in's NPU runs: a header, the network's inputs and outputs as the chip tells of them,
// and a network that OpenCV's dnn module loads.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "platform/novatek/novatek_api.h"

namespace nvt_host {

enum class BlobNetwork : uint32_t { Darknet, Onnx };

// The format of fixed-point data: 8, 16 or 32 bits with a sign, some of them behind the point.
constexpr uint32_t fixedPoint(uint32_t bits, int32_t fractionBits) {
  return 0xA2000000 | bits << 16 | static_cast<uint8_t>(fractionBits);
}

// An input or output. Its shape is that of one image; of an NV12 or Y8 picture, that of the network's own input, which
// gets (sample - mean) * scale, an NV12 picture as R, G, B when it has three channels.
struct BlobTensor {
  char name[64] = {};   // as the chip tells it
  char layer[64] = {};  // as the network has it; empty: inputs are named alike, outputs go by their order
  uint32_t format = NVT_PIXEL_FLOAT32;
  uint32_t channels = 1;
  uint32_t height = 1;
  uint32_t width = 1;
  float mean[3] = {};
  float scale = 1;

  BlobTensor() = default;
  BlobTensor(const char *blobName, uint32_t blobFormat, uint32_t c, uint32_t h, uint32_t w, const char *layerName = "")
      : format(blobFormat), channels(c), height(h), width(w) {
    strncpy(name, blobName, sizeof name - 1);
    strncpy(layer, layerName, sizeof layer - 1);
  }
};
static_assert(sizeof(BlobTensor) == 160);

struct BlobHeader {
  char magic[8] = {'N', 'V', 'T', 'H', 'O', 'S', 'T', '1'};
  BlobNetwork kind = BlobNetwork::Darknet;
  uint32_t maxBatch = 0;  // 0: the batch is fixed
  uint32_t batch = 1;     // the fixed one
  uint32_t inputs = 0;
  uint32_t outputs = 0;
  uint32_t ioWorkSize = 4096;
  uint32_t readOnlySize = 4096;
  uint32_t descriptionSize = 0;
  uint64_t weightsSize = 0;
  uint32_t reserved0[21] = {};
  uint32_t priority = 0;  // bit 20: high
  uint32_t reserved1[30] = {};
};
static_assert(sizeof(BlobHeader) == 256);
static_assert(offsetof(BlobHeader, priority) == 132);

struct Blob : BlobHeader {
  std::vector<BlobTensor> inputTensors;
  std::vector<BlobTensor> outputTensors;
  std::string description;  // Darknet's text, or the ONNX file
  std::string weights;      // Darknet's weights file
};

// A Darknet weights file of these numbers: for each layer its biases, then its weights.
inline std::string darknetWeights(const std::vector<float> &numbers) {
  const int32_t head[5] = {0, 2, 0, 0, 0};  // version 0.2.0 and a 64-bit count of images seen
  std::string file(reinterpret_cast<const char *>(head), sizeof head);
  return file.append(reinterpret_cast<const char *>(numbers.data()), numbers.size() * sizeof(float));
}

inline std::string writeBlob(const Blob &blob) {
  BlobHeader header = blob;
  header.inputs = static_cast<uint32_t>(blob.inputTensors.size());
  header.outputs = static_cast<uint32_t>(blob.outputTensors.size());
  header.descriptionSize = static_cast<uint32_t>(blob.description.size());
  header.weightsSize = blob.weights.size();

  std::string bytes(reinterpret_cast<const char *>(&header), sizeof header);
  for (const auto *tensors : {&blob.inputTensors, &blob.outputTensors}) {
    bytes.append(reinterpret_cast<const char *>(tensors->data()), tensors->size() * sizeof(BlobTensor));
  }
  return bytes + blob.description + blob.weights;
}

// Runs the network once, on zeros, and writes the shapes of its outputs into the blob. What lies behind the batch
// becomes channels, height and width. Gives why it cannot be run, in one line, or an empty text. Needs no service of
// the chip.
std::string measureOutputs(Blob &blob);

}  // namespace nvt_host
