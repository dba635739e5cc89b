// What the instruction FRSQRTE gives, for machines that lack it.
#pragma once

#include <array>

#include "algutils/include/numbers.h"

namespace yra::arm {

// The estimate's eight fraction bits, by the lowest bit of a number's exponent and its seven highest fraction bits.
constexpr std::array<uint8_t, 256> makeRootEstimates() {
  std::array<uint8_t, 256> estimates{};
  for (int index = 0; index < 256; ++index) {
    // The middle of the interval, from 1/4 to 1 in units of 1/512.
    const int middle = (257 + 2 * (index & 127)) * (index < 128 ? 2 : 1);
    int root = 512;
    while (middle * (root + 1) * (root + 1) < 1 << 28) ++root;
    estimates[index] = static_cast<uint8_t>((root + 1) / 2);
  }
  return estimates;
}

// 1 / sqrt(value) to about eight bits, for a positive normal number.
inline float reciprocalRootEstimate(float value) {
  static constexpr std::array<uint8_t, 256> kEstimates = makeRootEstimates();
  const uint32_t bits = bitCast<uint32_t>(value), exponent = (380 - (bits >> 23)) / 2;
  return bitCast<float>(exponent << 23 | uint32_t{kEstimates[bits >> 16 & 255]} << 15);
}

}  // namespace yra::arm
