#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <cstring>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/kepo/matrix_files.h"

namespace {

// The bits and the number, of fixed-point elements divided by their scale.
template <class T>
void print(FILE *file, const uint8_t *sample, int fraction) {
  T value;
  memcpy(&value, sample, sizeof value);
  uint64_t bits = 0;
  memcpy(&bits, sample, sizeof value);
  fprintf(file, "0x%0*" PRIx64 " ", static_cast<int>(sizeof value * 2), bits);
  if constexpr (std::is_same_v<T, yra::Half>) {
    fprintf(file, "%f\n", yra::toFloat(value));
  } else if constexpr (std::is_floating_point_v<T>) {
    fprintf(file, "%f\n", value);
  } else if (fraction == 0) {
    fprintf(file, "%d\n", value);
  } else {
    fprintf(file, "%f\n", static_cast<float>(value) * static_cast<float>(std::ldexp(1.0, -fraction)));
  }
}

constexpr struct {
  int size;
  void (*print)(FILE *file, const uint8_t *sample, int fraction);
} kBaseTypes[] = {
    {1, print<uint8_t>}, {1, print<int8_t>}, {2, print<uint16_t>}, {2, print<int16_t>},
    {4, print<int32_t>}, {4, print<float>},  {8, print<double>},   {2, print<yra::Half>},
};

void printElement(FILE *file, const uint8_t *element, uint32_t type) {
  const auto &base = kBaseTypes[KEPO_MATRIX_TYPE_BASE(type)];
  for (int c = 0; c < KEPO_MATRIX_TYPE_CHANNEL(type); ++c, element += base.size) {
    if (c > 0) fprintf(file, "    (c = %d) ", c);
    base.print(file, element, KEPO_MATRIX_TYPE_QVAL(type));
  }
}

// The elements of the active range, each with its index.
void printElements(FILE *file, kepo_matrix_t mat, const yra::MatrixWindow &window) {
  if (std::count(window.sizes, window.sizes + window.ndims, 0) > 0) return;
  int32_t index[KEPO_MATRIX_MAX_DIMS] = {};
  do {
    int64_t offset = 0;
    for (int d = 0; d < window.ndims; ++d) {
      fprintf(file, "%s%d", d ? "," : "[", mat->active_start(d) + index[d]);
      offset += index[d] * window.steps[d];
    }
    fputs("] = ", file);
    printElement(file, window.data + offset, window.type);
  } while (matrix_index_next(index, window.sizes, window.ndims));
}

}  // namespace

int KEPO_Matrix_PrintToFile(kepo_matrix_t mat, const char *filename) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(mat));
  yra::File file = filename ? yra::openFile(YRA_HERE, filename, "we") : nullptr;
  if (filename && !file) return -1;
  FILE *const stream = file ? file.get() : stdout;
  save_matrix_info(mat, stream);
  const yra::MatrixWindow window = yra::openMatrix(mat, yra::Access::read, yra::Extent::active);
  if (!window.data) return -1;
  printElements(stream, mat, window);
  return file ? yra::finish(YRA_HERE, std::move(file), filename) : 0;
}
