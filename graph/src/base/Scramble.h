// Model containers are scrambled: every byte is XORed with a byte of the model's key, chosen by its place in the file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace KEPO::GRV {

constexpr size_t kModelKeySize = 64;

// Decodes up to the first character that is not of the alphabet, or until out is full. Returns the number of bytes.
size_t base64_decode(const char *text, uint8_t *out, size_t size);
std::string base64_encode(const uint8_t *bytes, size_t size);

// destination[i] = source[i] ^ key[(offset + i) % key_size]; offset is the place of the first byte in the file. In
// place when both are the same. Does nothing for different sizes and for a negative offset.
void grv_model_xor(const uint8_t *source, uint64_t source_size, const uint8_t *key, size_t key_size,
                   uint8_t *destination, uint64_t destination_size, int64_t offset);

// The key of a model, out of its text. Its bytes are wiped when it goes.
class ModelKey {
 public:
  explicit ModelKey(const char *text) : complete_(base64_decode(text, bytes_, sizeof bytes_) == sizeof bytes_) {}
  ~ModelKey();
  ModelKey(const ModelKey &) = delete;
  ModelKey &operator=(const ModelKey &) = delete;

  bool complete() const { return complete_; }

  // Descrambles in place what stands at this offset of the file. The same step scrambles.
  void grv_model_decrypt(void *data, uint64_t size, uint64_t offset) const {
    auto *const bytes = static_cast<uint8_t *>(data);
    grv_model_xor(bytes, size, bytes_, sizeof bytes_, bytes, size, static_cast<int64_t>(offset));
  }

 private:
  uint8_t bytes_[kModelKeySize] = {};
  bool complete_;
};

}  // namespace KEPO::GRV
