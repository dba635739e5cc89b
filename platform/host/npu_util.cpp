// The vendor's conversions on the CPU.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/host/call.h"
#include "platform/novatek/novatek_api.h"

using namespace nvt_host;

namespace {

// Fixed-point numbers of 8, 16 or 32 bits, little-endian like the machine.
int64_t readFixed(const uint8_t *bytes, uint32_t size) {
  // The bytes go to the top of the number, and the shift back down carries the sign along: the
  // single byte 0xFE becomes -2.
  int64_t number = 0;
  memcpy(reinterpret_cast<uint8_t *>(&number) + sizeof number - size, bytes, size);
  return number >> (64 - 8 * size);
}

}  // namespace

int vendor_ai_cpu_util_float2fixed(const void *src, void *dst, uint32_t dstFormat, uint32_t count, uint32_t,
                                   float scale) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const uint32_t size = nvtBitWidth(dstFormat) / 8;
  // For one byte this is 128, so results are held between -128 and 127.
  const double limit = std::ldexp(1.0, static_cast<int>(size) * 8 - 1);
  for (size_t i = 0; i < count; ++i) {
    const double value = std::ldexp(double(static_cast<const float *>(src)[i]) * scale, nvtFractionBits(dstFormat));
    // Clamping comes before the cast, since converting a double beyond the range of int64_t is
    // undefined. With 4 fraction bits and scale 1, 1.5 becomes 24, while 100 would be 1600 and
    // ends as 127 in one byte.
    const auto number = static_cast<int64_t>(std::clamp(std::nearbyint(value), -limit, limit - 1));
    // Copies the low bytes, which come first on a little-endian machine.
    memcpy(static_cast<uint8_t *>(dst) + i * size, &number, size);
  }
  return 0;
}

int vendor_ai_cpu_util_fixed2float(const void *src, uint32_t srcFormat, void *dst, uint32_t count, uint32_t zero,
                                   float scale) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const uint32_t size = nvtBitWidth(srcFormat) / 8;
  for (size_t i = 0; i < count; ++i) {
    // The subtraction is done in 64 bits, so it can go below zero: 10 with a zero point of 128
    // gives -118.
    const int64_t number = readFixed(static_cast<const uint8_t *>(src) + i * size, size) - zero;
    static_cast<float *>(dst)[i] = static_cast<float>(std::ldexp(double(number), -nvtFractionBits(srcFormat)) * scale);
  }
  return 0;
}
