/*
 * Scrambles and unscrambles whole files, held in memory in between. scrambleFile makes a key of 64
 * bytes out of the caller's, XORs the content with it from offset 0 and writes two files: the
 * result, and a C header with the made key. unscrambleFile takes that made key, not the caller's
 * first one, and applies the same XOR.
 */
#include "graph/src/base/ScrambleFile.h"

#include <sys/stat.h>

#include <cstring>
#include <string>

#include "graph/src/utils/File.h"

namespace KEPO::GRV {

namespace {

// Added to the caller's key, byte by byte.
constexpr uint8_t saltOf(size_t i) {
  // Gives 91, 2 and 169 for 0, 1 and 2, as the cast keeps the lowest byte. Since 167 is odd, no
  // two of the 64 places get the same number, so a short key that repeats doesn't give a repeating
  // result.
  return static_cast<uint8_t>(i * 167 + 91);
}

// Outputs are opened only after this, so that a file can take its own place.
bool readAll(FILE *file, std::string &content) {
  // A file that could not be opened arrives as null and fails here, so callers need no test of
  // their own.
  const int64_t length = file ? fileLength(file) : -1;
  if (length < 0) return false;
  content.resize(static_cast<size_t>(length));
  return fread(content.data(), 1, content.size(), file) == content.size();
}

int32_t writeAll(File file, const std::string &content) {
  const bool written = fwrite(content.data(), 1, content.size(), file.get()) == content.size();
  // The file is closed even after a failed write. The result of fclose counts because buffered
  // bytes may reach the file only then.
  return fclose(file.release()) == 0 && written ? 0 : -1;
}

std::string keyHeader(const std::string &name, const uint8_t (&key)[kModelKeySize]) {
  std::string text = "#ifndef __" + name + "__H__\n#define __" + name + "__H__\nstatic kepo_uint8_t " + name +
                     "_encrypt[" + std::to_string(kModelKeySize) + "] = {";
  for (size_t i = 0; i < kModelKeySize; ++i) {
    char byte[8];
    snprintf(byte, sizeof byte, "0x%0x", key[i]);
    text += byte;
    // Breaks the line after places 0, 10, 20 and so on, so the first line has one number and the
    // next ones ten.
    text += i + 1 == kModelKeySize ? "};\n#endif\n" : i % 10 == 0 ? ",\n" : ",";
  }
  return text;
}

}  // namespace

int64_t fileLength(FILE *file) {
  struct stat status;
  // Pipes and devices have no length that could be relied on, so they count as failures.
  return fstat(fileno(file), &status) == 0 && S_ISREG(status.st_mode) ? status.st_size : -1;
}

int32_t scrambleWithDerivedKey(const uint8_t *source, uint64_t source_size, const uint8_t *key, size_t key_size,
                               uint8_t *destination, uint64_t destination_size, uint8_t *derived_key,
                               size_t derived_key_size) {
  if (!source || !key || key_size == 0 || !destination || !derived_key) {
    printf("param is null\n");
    return -1;
  }
  if (derived_key_size != kModelKeySize || source_size != destination_size) {
    printf("data size:%llu key_size:%d\n", static_cast<unsigned long long>(source_size),
           static_cast<int>(derived_key_size));
    return -1;
  }
  // A shorter key starts over: with 3 bytes, place 4 takes key[1] and adds 247. Of a longer one
  // only the first 64 bytes count.
  for (size_t i = 0; i < kModelKeySize; ++i) derived_key[i] = static_cast<uint8_t>(key[i % key_size] + saltOf(i));
  grv_model_xor(source, source_size, derived_key, kModelKeySize, destination, destination_size, 0);
  return 0;
}

int32_t scrambleFile(const char *in_file, const char *key, size_t key_size, const char *out_file,
                     const char *header_file) {
  if (!in_file || !out_file || !header_file) {
    printf("file is NULL");
    return -1;
  }
  std::string content;
  const File fp = openFile(in_file, "rb");
  const bool read = readAll(fp.get(), content);
  uint8_t derived[kModelKeySize];
  // Not null even for an empty file, which therefore passes the test for null below.
  auto *const bytes = reinterpret_cast<uint8_t *>(content.data());
  if (scrambleWithDerivedKey(bytes, content.size(), reinterpret_cast<const uint8_t *>(key), key_size, bytes,
                             content.size(), derived, sizeof derived) != 0) {
    return -1;
  }
  // Each file is opened only if the step before succeeded, so a failed read empties neither
  // output. The one test below catches a failure of any step.
  File header = read ? openFile(header_file, "w") : nullptr;
  File en_fp = header ? openFile(out_file, "wb") : nullptr;
  // The mode is narrowed while the header is still empty, before the key goes into it.
  if (!en_fp || fchmod(fileno(header.get()), S_IRUSR | S_IWUSR) != 0) {
    printf("open file error. fp:<%p> en_fp:<%p>\n", static_cast<void *>(fp.get()), static_cast<void *>(en_fp.get()));
    return -1;
  }
  // The header is written only once the scrambled file is complete and closed.
  if (writeAll(std::move(en_fp), content) != 0) return -1;
  // strnlen copes with a key that has no terminator.
  return writeAll(std::move(header), keyHeader(std::string(key, strnlen(key, key_size)), derived));
}

int32_t unscrambleFile(const char *in_en_file, const uint8_t *key, size_t key_size, const char *out_file) {
  if (!in_en_file || !out_file) {
    printf("file is NULL");
    return -1;
  }
  printf("in_en_file:%s out_file:%s\n", in_en_file, out_file);
  if (!key || key_size == 0) {
    printf("param is null\n");
    return -1;
  }
  std::string content;
  const File in_en_fp = openFile(in_en_file, "rb");
  File out_fp = readAll(in_en_fp.get(), content) ? openFile(out_file, "wb") : nullptr;
  if (!out_fp) {
    printf("open file error. in_en_fp:<%p> out_fp:<%p>\n", static_cast<void *>(in_en_fp.get()),
           static_cast<void *>(out_fp.get()));
    return -1;
  }
  auto *const bytes = reinterpret_cast<uint8_t *>(content.data());
  // The key is used as it is, at whatever length it has.
  grv_model_xor(bytes, content.size(), key, key_size, bytes, content.size(), 0);
  return writeAll(std::move(out_fp), content);
}

}  // namespace KEPO::GRV
