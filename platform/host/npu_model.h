// A network blob in device memory, and the numbers that pass between its buffers and the network.
#pragma once

#include <cstdint>
#include <memory>
#include <opencv2/core.hpp>
#include <vector>

#include "platform/host/blob.h"

namespace nvt_host {

// A blob that has been found whole.
struct Model {
  BlobHeader header;
  std::vector<BlobTensor> inputs;
  std::vector<BlobTensor> outputs;
  const char *description = nullptr;
  const char *weights = nullptr;

  uint32_t batch() const { return header.maxBatch ? header.maxBatch : header.batch; }
  uint32_t buffersPerInput() const { return std::max(1u, header.maxBatch); }
};

// Null, with the reason told, when the device sees no whole blob there.
std::unique_ptr<Model> readModel(const char *function, const nvt_mem_s &memory);

bool isPicture(const BlobTensor &tensor);
uint64_t bytesOfImage(const BlobTensor &tensor);

// The input of a network from the images in a buffer.
cv::Mat readInput(const BlobTensor &tensor, const uint8_t *bytes, uint32_t images);
void writeOutput(const BlobTensor &tensor, const cv::Mat &output, uint8_t *bytes);

}  // namespace nvt_host
