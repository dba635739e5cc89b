/*
 * Checks a network blob in device memory and converts samples between device buffers and the float
 * matrices of OpenCV. A blob is accepted only after its header, total size and tensor names have
 * been checked; its description and weights are then pointed to in place, so that memory must stay
 * taken while they are used. Inputs become planar floats, from pictures by colour conversion and
 * from float data by rounding to the tensor's format, and outputs are rounded the same way.
 */
#include "platform/host/npu_model.h"

#include <algorithm>
#include <cmath>

#include "platform/host/call.h"
#include "platform/host/device_memory.h"

namespace nvt_host {
namespace {

// The NPU computes in its own formats: what passes through one is rounded and cut to it.
float passThrough(uint32_t format, float value) {
  if (format == NVT_PIXEL_FLOAT32) return value;
  // With 8 bits, 4 of them fraction, one is 16 and limit is 128: 1.3 becomes 20.8, then 21, and
  // returns as 1.3125, while 10 is cut to 127 and returns as 7.9375.
  const float one = std::ldexp(1.0f, nvtFractionBits(format));
  const float limit = std::ldexp(1.0f, static_cast<int>(nvtBitWidth(format)) - 1);
  return std::clamp(std::nearbyint(value * one), -limit, limit - 1) / one;
}

void readPicture(const BlobTensor &tensor, const uint8_t *luma, float *planes) {
  const uint32_t width = tensor.width, height = tensor.height;
  const uint8_t *const chroma = luma + size_t(width) * height;
  for (uint32_t y = 0; y < height; ++y) {
    for (uint32_t x = 0; x < width; ++x) {
      const float l = luma[y * width + x];
      float values[3] = {l, l, l};
      if (tensor.format == NVT_PIXEL_NV12 && tensor.channels == 3) {
        // Each 2 x 2 block of pixels shares one U and V pair: the pixel at x = 5, y = 3 uses bytes
        // 4 and 5 of chroma row 1.
        const uint8_t *const uv = &chroma[y / 2 * width + x / 2 * 2];
        const float u = uv[0] - 128.0f, v = uv[1] - 128.0f;
        values[0] = std::clamp(l + 1.402f * v, 0.0f, 255.0f);
        values[1] = std::clamp(l - 0.344136f * u - 0.714136f * v, 0.0f, 255.0f);
        values[2] = std::clamp(l + 1.772f * u, 0.0f, 255.0f);
      }
      // Channels past the third keep the zeros that readInput filled the matrix with.
      for (uint32_t c = 0; c < std::min(3u, tensor.channels); ++c) {
        planes[(c * height + y) * width + x] = (values[c] - tensor.mean[c]) * tensor.scale;
      }
    }
  }
}

bool isSound(const BlobTensor &tensor) {
  if (tensor.format == NVT_PIXEL_NV12 && (tensor.width % 2 != 0 || tensor.height % 2 != 0)) return false;
  // Both names are used as C strings later, so each must end within its array.
  return memchr(tensor.name, 0, sizeof tensor.name) && memchr(tensor.layer, 0, sizeof tensor.layer);
}

}  // namespace

std::unique_ptr<Model> readModel(const char *function, const nvt_mem_s &memory) {
  const auto *next = reinterpret_cast<const char *>(deviceView(memory.phys, memory.size));
  auto model = std::make_unique<Model>();
  BlobHeader &header = model->header;
  if (!next || memory.size < sizeof header) return refuse(function, "no blob in device memory"), nullptr;
  memcpy(&header, next, sizeof header);
  next += sizeof header;
  const uint64_t tensors = uint64_t(header.inputs) + header.outputs;
  const uint64_t size = sizeof header + tensors * sizeof(BlobTensor) + header.descriptionSize + header.weightsSize;
  // The weights are also compared alone, so that a huge size cannot pass by wrapping the sum
  // around.
  if (memcmp(header.magic, BlobHeader().magic, sizeof header.magic) != 0 || header.weightsSize > memory.size ||
      size > memory.size) {
    return refuse(function, "what the device sees is no whole blob"), nullptr;
  }
  // The blob holds the header, all inputs, all outputs, the description and the weights, in this
  // order, and next moves through it.
  for (auto [list, count] : {std::pair(&model->inputs, header.inputs), std::pair(&model->outputs, header.outputs)}) {
    list->resize(count);
    for (BlobTensor &tensor : *list) {
      memcpy(&tensor, next, sizeof tensor);
      next += sizeof tensor;
      if (!isSound(tensor)) return refuse(function, "an input or output of the blob is damaged"), nullptr;
    }
  }
  model->description = next;
  model->weights = next + header.descriptionSize;
  return model;
}

bool isPicture(const BlobTensor &tensor) {
  return tensor.format == NVT_PIXEL_Y8 || tensor.format == NVT_PIXEL_NV12;
}

uint64_t bytesOfImage(const BlobTensor &tensor) {
  const uint64_t samples = uint64_t(tensor.height) * tensor.width;
  if (tensor.format == NVT_PIXEL_Y8) return samples;
  if (tensor.format == NVT_PIXEL_NV12) return samples * 3 / 2;
  // Data takes four bytes per number whatever the tensor's format, because buffers hold floats and
  // the format only sets the rounding.
  return samples * tensor.channels * sizeof(float);
}

cv::Mat readInput(const BlobTensor &tensor, const uint8_t *bytes, uint32_t images) {
  const int shape[] = {int(images), int(tensor.channels), int(tensor.height), int(tensor.width)};
  cv::Mat input(4, shape, CV_32F, cv::Scalar(0));
  const size_t samples = input.total() / images;
  for (uint32_t n = 0; n < images; ++n, bytes += bytesOfImage(tensor)) {
    float *const to = input.ptr<float>() + n * samples;
    if (isPicture(tensor)) {
      readPicture(tensor, bytes, to);
    } else {
      const auto *const from = reinterpret_cast<const float *>(bytes);
      std::transform(from, from + samples, to, [&](float value) { return passThrough(tensor.format, value); });
    }
  }
  return input;
}

// Writes as many floats as output holds; the caller must have compared that with the room at
// bytes.
void writeOutput(const BlobTensor &tensor, const cv::Mat &output, uint8_t *bytes) {
  const float *const from = output.ptr<float>();
  std::transform(from, from + output.total(), reinterpret_cast<float *>(bytes),
                 [&](float value) { return passThrough(tensor.format, value); });
}

}  // namespace nvt_host
