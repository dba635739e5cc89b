// The CRC-32 that zlib, Ethernet and PNG use.
#include <array>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"

namespace {

constexpr uint32_t kPolynomial = 0xEDB88320;  // the lowest bit first
constexpr int kBlock = 16;

// Table k: what a byte adds to the CRC when k bytes follow it. So the bytes of a block are looked up independently, and
// only one look-up in a block waits for the block before.
using Tables = std::array<std::array<uint32_t, 256>, kBlock>;

constexpr Tables makeTables() {
  Tables tables{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? kPolynomial : 0);
    tables[0][byte] = crc;
  }
  for (int k = 1; k < kBlock; ++k) {
    for (int byte = 0; byte < 256; ++byte) {
      const uint32_t before = tables[k - 1][byte];
      tables[k][byte] = before >> 8 ^ tables[0][before & 255];
    }
  }
  return tables;
}

constexpr Tables kTables = makeTables();

uint32_t addBlock(uint32_t crc, const uint8_t *bytes) {
  uint32_t sum = 0;
  for (int i = 4; i < kBlock; ++i) sum ^= kTables[kBlock - 1 - i][bytes[i]];
  for (int i = 0; i < 4; ++i) sum ^= kTables[kBlock - 1 - i][bytes[i] ^ (crc >> 8 * i & 255)];
  return sum;
}

}  // namespace

int AlgUtilsACCUnit::CRC32(const void *buf, uint64_t len, uint32_t *crc) {
  const uint8_t *at = static_cast<const uint8_t *>(buf);
  const uint8_t *const end = at + len;
  uint32_t value = ~*crc;
  for (; end - at >= kBlock; at += kBlock) value = addBlock(value, at);
  for (; at < end; ++at) value = value >> 8 ^ kTables[0][(value ^ *at) & 255];
  *crc = ~value;
  return 0;
}
