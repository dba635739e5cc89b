/*
 * Turns base64 text into bytes and back, and XORs data with a repeating key. The XOR finds its
 * place in the key from the offset alone, so a file can be handled in pieces and gives the same
 * bytes as in one go. Keys of kModelKeySize bytes go by whole blocks first; the rest, and keys of
 * other lengths, go byte by byte.
 */
#include "graph/src/base/Scramble.h"

#include <cstring>

namespace KEPO::GRV {

namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int valueOf(char character) {
  // strchr would also find the terminator of the alphabet, which would give 64 for the end of the
  // text.
  const char *const found = character ? strchr(kAlphabet, character) : nullptr;
  return found ? static_cast<int>(found - kAlphabet) : -1;
}

using KeyWords = uint64_t[kModelKeySize / 8];

// Whole blocks of the key's length, eight bytes at a time. The key starts with the first byte's.
uint64_t xorBlocks(const uint8_t *source, const KeyWords &key, uint8_t *destination, uint64_t size) {
  uint64_t done = 0;
  for (; size - done >= kModelKeySize; done += kModelKeySize) {
    for (size_t i = 0; i < kModelKeySize / 8; ++i) {
      uint64_t word;
      // memcpy spares the buffers any alignment. The word is complete before it is stored, so both
      // may be the same.
      memcpy(&word, source + done + i * 8, 8);
      word ^= key[i];
      memcpy(destination + done + i * 8, &word, 8);
    }
  }
  return done;
}

}  // namespace

size_t base64_decode(const char *text, uint8_t *out, size_t size) {
  size_t written = 0;
  uint32_t bits = 0;
  int count = 0;
  for (int value; written < size && (value = valueOf(*text)) >= 0; ++text) {
    // "QU" is 16 and 20, so bits is 1044 with 12 bits counted; 1044 >> 4 is 65, "A", and 4 bits
    // wait for the next character. Older bits go out at the top or are cut off by the cast.
    bits = bits << 6 | static_cast<uint32_t>(value);
    count += 6;
    if (count < 8) continue;
    count -= 8;
    out[written++] = static_cast<uint8_t>(bits >> count);
  }
  return written;
}

std::string base64_encode(const uint8_t *bytes, size_t size) {
  std::string text;
  for (size_t i = 0; i < size; i += 3) {
    uint32_t group = 0;
    for (size_t k = 0; k < 3; ++k) group = group << 8 | (i + k < size ? bytes[i + k] : 0);
    // One byte left over gives two characters and "==", two give three and "=".
    for (size_t k = 0; k < 4; ++k) text += i + k <= size ? kAlphabet[group >> (18 - 6 * k) & 63] : '=';
  }
  return text;
}

void grv_model_xor(const uint8_t *source, uint64_t source_size, const uint8_t *key, size_t key_size,
                   uint8_t *destination, uint64_t destination_size, int64_t offset) {
  if (offset < 0 || source_size != destination_size || key_size == 0) return;
  size_t at = static_cast<uint64_t>(offset) % key_size;
  uint64_t done = 0;
  if (key_size == kModelKeySize) {
    // The key turned so that it starts at this offset's byte. For offset 70 that is key[6]
    // onwards, with key[0] to key[5] at the end. Whole blocks leave at unchanged for the loop
    // below.
    KeyWords turned;
    memcpy(turned, key + at, kModelKeySize - at);
    memcpy(reinterpret_cast<uint8_t *>(turned) + kModelKeySize - at, key, at);
    done = xorBlocks(source, turned, destination, source_size);
    // A plain memset of memory that is about to go may be optimized away.
    explicit_bzero(turned, sizeof turned);
  }
  for (; done < source_size; ++done) {
    destination[done] = source[done] ^ key[at];
    at = at + 1 == key_size ? 0 : at + 1;
  }
}

ModelKey::~ModelKey() {
  explicit_bzero(bytes_, sizeof bytes_);
}

}  // namespace KEPO::GRV
