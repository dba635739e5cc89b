#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "algutils/src/kepo/matrix_files.h"

namespace {

using yra::load;

// Relative to the smaller number, when that is above 1. A number and NaN could not be further apart.
template <class Float>
float floatDifference(const uint8_t *file, const uint8_t *element) {
  const Float a = load<Float>(file), b = load<Float>(element);
  const Float apart = std::fabs(a - b), smaller = std::min(std::fabs(a), std::fabs(b));
  const Float result = smaller > 1 ? apart / smaller : apart;
  if (std::isnan(result)) return std::isnan(a) && std::isnan(b) ? 0 : std::numeric_limits<float>::infinity();
  return static_cast<float>(result);
}

template <class Integer>
float integerDifference(const uint8_t *file, const uint8_t *element) {
  const uint32_t apart = static_cast<uint32_t>(load<Integer>(file)) - static_cast<uint32_t>(load<Integer>(element));
  return static_cast<float>(std::min(apart, 0 - apart));
}

struct BaseType {
  int size;
  float (*difference)(const uint8_t *file, const uint8_t *element);
};
constexpr BaseType kBaseTypes[] = {
    {1, integerDifference<uint8_t>},  {1, integerDifference<int8_t>},
    {2, integerDifference<uint16_t>}, {2, integerDifference<int16_t>},
    {4, integerDifference<int32_t>},  {4, floatDifference<float>},
    {8, floatDifference<double>},     {2, nullptr},
};

float element_compare(const uint8_t *file, const uint8_t *element, uint32_t type) {
  const uint32_t base = KEPO_MATRIX_TYPE_BASE(type);
  const BaseType &baseType = kBaseTypes[base];
  float largest = 0;
  for (int c = 0; c < KEPO_MATRIX_TYPE_CHANNEL(type); ++c, file += baseType.size, element += baseType.size) {
    if (memcmp(file, element, baseType.size) == 0) continue;
    if (baseType.difference) {
      largest = std::max(largest, baseType.difference(file, element));
    } else {
      ALG_LOG_WARN("data type not supported %d.\n", base);
    }
  }
  return largest;
}

}  // namespace

float KEPO_Matrix_CompareWithBinary(kepo_matrix_t mat, const char *filename) {
  ALG_CHECK(KEPO_Matrix_Is_Valid(mat));
  ALG_CHECK_TEXT(filename != nullptr, "filename != NULL");
  const int32_t element_size = mat->element_size();
  ALG_CHECK(element_size > 0 && element_size <= 256);
  const yra::File file = yra::openFile(YRA_HERE, filename, "rbe");
  if (!file) return -1;
  const yra::MatrixWindow window = yra::openMatrix(mat, yra::Access::read, yra::Extent::whole);
  if (!window.data) return -1;

  float largest = 0;
  const bool complete = yra::visitElements(window, [&](const uint8_t *data, int64_t count) {
    uint8_t piece[4096];
    for (const uint8_t *const end = data + count * element_size; data < end;) {
      const size_t size = std::min<size_t>(sizeof piece / element_size * element_size, end - data);
      if (fread(piece, 1, size, file.get()) != size) return false;
      if (memcmp(piece, data, size) != 0) {
        for (size_t i = 0; i < size; i += element_size) {
          largest = std::max(largest, element_compare(piece + i, data + i, window.type));
        }
      }
      data += size;
    }
    return true;
  });
  if (complete) return largest;
  ALG_LOG_ERR("fread failed with element_size=%d\n", element_size);
  return -1;
}
