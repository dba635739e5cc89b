// Stands in for the CRC-32 until it has its own file, whose definition the linker prefers.
#include "algutils/include/zqyra_alg_utils.h"

__attribute__((weak)) int ZQYRA_ALG_Utils_CRC32_u64(void *, const void *buf, uint64_t len, uint32_t *crc) {
  uint32_t sum = ~*crc;
  for (uint64_t i = 0; i < len; ++i) {
    sum ^= static_cast<const uint8_t *>(buf)[i];
    for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xEDB88320 : 0);
  }
  *crc = ~sum;
  return 0;
}
