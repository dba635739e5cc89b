// Conversion of element types beside memcpy, and the CRC-32 beside zlib's, each through the checked entry points. A
// conversion reads and writes five bytes for an element; the copy beside it moves as many.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"

#ifdef HAS_ZLIB
#include <zlib.h>
#endif

namespace {

// The best of many runs, in bytes per nanosecond.
template <class F>
double speed(size_t bytes, F run) {
  const size_t runs = 20 + 400'000'000 / bytes;
  double best = 1e18;
  for (size_t i = 0; i < runs; ++i) {
    const auto begin = std::chrono::steady_clock::now();
    run();
    const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - begin;
    best = std::min(best, elapsed.count());
  }
  return bytes / best;
}

void compare(const char *what, size_t bytes, double ours, double theirs) {
  printf("%-24s %9zu bytes %6.2f GB/s beside %6.2f GB/s: %3.0f %%\n", what, bytes, ours, theirs, 100 * ours / theirs);
}

// Equal bytes would keep to one entry of each table, and to one side of each branch.
std::vector<uint8_t> noise(size_t count) {
  std::vector<uint8_t> bytes(count);
  std::generate(bytes.begin(), bytes.end(), std::mt19937());
  return bytes;
}

kepo_matrix_t over(void *data, int rows, int cols, uint32_t type) {
  kepo_matrix_t matrix = nullptr;
  KEPO_Matrix_Create(&matrix, rows, cols, 0, type, data, nullptr, KEPO_BUFFER_F_PTR);
  return matrix;
}

void measureConversion(void *handle, int rows, int cols) {
  const size_t count = size_t(rows) * cols;
  std::vector<uint8_t> bytes = noise(count);
  std::vector<float> floats(count);
  kepo_matrix_t a = over(bytes.data(), rows, cols, KEPO_MATRIX_8U);
  kepo_matrix_t b = over(floats.data(), rows, cols, KEPO_MATRIX_32F);

  const size_t moved = 5 * count;
  std::vector<uint8_t> from(moved / 2, 1), to(moved / 2, 2);
  const double copy = speed(moved, [&] { memcpy(to.data(), from.data(), moved / 2); });
  compare("8U to 32F", moved, speed(moved, [&] { ZQYRA_ALG_Utils_DataTypeConvert(handle, &a, 1, &b); }), copy);
  compare("32F to 8U", moved, speed(moved, [&] { ZQYRA_ALG_Utils_DataTypeConvert(handle, &b, 1, &a); }), copy);
  KEPO_Matrix_Destroy(a);
  KEPO_Matrix_Destroy(b);
}

void measureCrc(void *handle, size_t size) {
  std::vector<uint8_t> data = noise(size);
  uint32_t crc = 0;
  const double ours = speed(size, [&] { ZQYRA_ALG_Utils_CRC32_u64(handle, data.data(), size, &crc); });
#ifdef HAS_ZLIB
  compare("CRC-32", size, ours, speed(size, [&] { crc = crc32(crc, data.data(), size); }));
#else
  printf("CRC-32 %zu bytes %6.2f GB/s; no zlib here\n", size, ours);
#endif
}

}  // namespace

int main() {
  if (ZQYRA_SDK_Utils_Mem_Init() + ZQYRA_SDK_Osa_MutexInit() + ZQYRA_SDK_Utils_RbTreeInit() != 0) return 1;
  if (ZQYRA_SDK_Utils_Mem_Postinit() != 0) return 1;
  kepo_grv_platform_config_t config{};
  zqyra_alg_utils_create_param_tag param{&config, "bench", nullptr, 0, 0, {}};
  void *handle = nullptr;
  if (ZQYRA_ALG_Utils_Create(&handle, &param) != 0) return 1;
  measureConversion(handle, 160, 160);  // stays in the cache, where a copy costs next to nothing
  measureConversion(handle, 640, 640 * 3);
  measureConversion(handle, 1080, 1920 * 3);
  measureCrc(handle, 1 << 12);
  measureCrc(handle, 1 << 24);
  return ZQYRA_ALG_Utils_Destroy(handle);
}
