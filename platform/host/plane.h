// A plane of bytes in device memory, as the image engines address it.
#pragma once

#include <cstdint>

#include "platform/host/device_memory.h"

namespace nvt_host {

struct Plane {
  uint8_t *bytes = nullptr;  // null: not all of it lies in platform memory
  uint32_t width = 0;        // bytes of a row
  uint32_t height = 0;
  uint64_t stride = 0;

  Plane(uint64_t phys, uint32_t rowBytes, uint32_t rows, uint64_t rowStride)
      : width(rowBytes), height(rows), stride(rowStride) {
    const bool isSound = rowBytes > 0 && rows > 0 && rowStride >= rowBytes;
    if (isSound) bytes = deviceView(phys, (rows - 1) * rowStride + rowBytes);
  }

  explicit operator bool() const { return bytes; }
  uint8_t *row(uint32_t y) const { return bytes + y * stride; }
};

}  // namespace nvt_host
