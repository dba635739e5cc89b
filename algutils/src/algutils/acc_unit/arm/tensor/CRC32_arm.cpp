// The CRC-32 that zlib, Ethernet and PNG use, with the processor's instructions for it.
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

#if defined(__aarch64__)
#include <asm/hwcap.h>
#include <sys/auxv.h>

#include <array>

#include "algutils/include/numbers.h"

namespace {

constexpr uint32_t kPolynomial = 0xEDB88320;  // the lowest bit first
constexpr uint64_t kStream = 1024, kLine = 64, kWord = sizeof(uint64_t);

// Of two polynomials, modulo that of the CRC. The highest bit stands for 1.
constexpr uint32_t product(uint32_t a, uint32_t b) {
  uint32_t sum = 0;
  for (; a != 0; a <<= 1, b = b >> 1 ^ (b & 1 ? kPolynomial : 0)) sum ^= a >> 31 ? b : 0;
  return sum;
}

// Table k: what byte k of the register becomes when a stream of zeros follows.
constexpr auto kShiftTables = [] {
  uint32_t power = 1u << 30;  // x, squared until it has one factor for each bit of a stream
  for (uint64_t bits = 1; bits < 8 * kStream; bits *= 2) power = product(power, power);
  std::array<std::array<uint32_t, 256>, 4> tables{};
  for (int k = 0; k < 4; ++k) {
    for (uint32_t byte = 0; byte < 256; ++byte) tables[k][byte] = product(byte << 8 * k, power);
  }
  return tables;
}();

uint32_t shiftOverStream(uint32_t crc) {
  uint32_t shifted = 0;
  for (int k = 0; k < 4; ++k) shifted ^= kShiftTables[k][crc >> 8 * k & 255];
  return shifted;
}

// Each instruction waits for the one before it, so long buffers go as two streams side by side. The built-in functions
// are those behind <arm_acle.h>, which GCC 9 can't read as C++.
[[gnu::target("+crc")]] uint32_t addBytes(uint32_t crc, const uint8_t *at, uint64_t left) {
  for (; left > 0 && reinterpret_cast<uintptr_t>(at) % kWord != 0; --left) crc = __builtin_aarch64_crc32b(crc, *at++);
  for (; left >= 2 * kStream; left -= 2 * kStream, at += kStream) {
    uint32_t second = 0;
    for (const uint8_t *const end = at + kStream; at != end; at += kLine) {
      __builtin_prefetch(at + kStream + kLine);
      for (uint64_t i = 0; i < kLine; i += kWord) {
        crc = __builtin_aarch64_crc32x(crc, yra::load<uint64_t>(at + i));
        second = __builtin_aarch64_crc32x(second, yra::load<uint64_t>(at + kStream + i));
      }
    }
    crc = shiftOverStream(crc) ^ second;
  }
#pragma GCC unroll 8
  for (; left >= kWord; left -= kWord, at += kWord) crc = __builtin_aarch64_crc32x(crc, yra::load<uint64_t>(at));
  for (; left > 0; --left) crc = __builtin_aarch64_crc32b(crc, *at++);
  return crc;
}

}  // namespace

int AlgUtilsACCUnit_ARM::CRC32(const void *buf, uint64_t len, uint32_t *crc) {
  if (!(getauxval(AT_HWCAP) & HWCAP_CRC32)) return -1;
  *crc = ~addBytes(~*crc, static_cast<const uint8_t *>(buf), len);
  return 0;
}
#else
int AlgUtilsACCUnit_ARM::CRC32(const void *, uint64_t, uint32_t *) {
  return -1;
}
#endif
