/*
 * Gives the decoders floats from a tensor of floats, half floats or fixed-point integers. Opening
 * a layer picks the conversion and its factor once, by the element type; every later read uses
 * them, or skips the copy where the floats can be used in place.
 */
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloLayer_c.h"

#include <cmath>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"

namespace {

template <class T>
void convertElements(const uint8_t *from, int64_t step, int count, float factor, float *to) {
  // Called with a constant distance for elements side by side, so that this common case can be
  // compiled into a faster loop. The memcpy allows any alignment.
  const auto convert = [=](int64_t distance) {
    for (int i = 0; i < count; ++i) {
      T element;
      memcpy(&element, from + i * distance, sizeof element);
      to[i] = yra::saturate<float>(element) * factor;
    }
  };
  step == sizeof(T) ? convert(sizeof(T)) : convert(step);
}

// Of 16-bit integers: by the fraction bits of their type, or else by the scale of their matrix.
float yolo_dequant_scale(kepo_matrix_t matrix, uint32_t type) {
  // For example 12 fraction bits give 1 / 4096.
  if (const int fractionBits = KEPO_MATRIX_TYPE_QVAL(type)) return std::ldexp(1.0f, -fractionBits);
  float scale = 1, bias = 0;
  KEPO_Matrix_GetScaleAndBias(matrix, &scale, &bias);
  return scale;
}

}  // namespace

bool YoloLayer::open(kepo_matrix_t matrix) {
  view_ = yra::readView<uint8_t>(matrix);
  if (!view_ || view_.ndims() != 4) return false;
  order_ = yra::storageOrder(matrix);
  if (type() == KEPO_MATRIX_32F) {
    convert_ = convertElements<float>;
  } else if (type() == KEPO_MATRIX_16F) {
    convert_ = convertElements<yra::Half>;
  } else if (type() == KEPO_MATRIX_32S_Q12) {
    convert_ = convertElements<int32_t>;
    factor_ = 1.0f / 4096;
  } else if (KEPO_MATRIX_TYPE_BASE(type()) == KEPO_MATRIX_16S) {
    convert_ = convertElements<int16_t>;
    factor_ = yolo_dequant_scale(matrix, type());
  }
  return true;
}

const float *YoloLayer::read(const uint8_t *from, int64_t step, int count, float *room) const {
  const bool isAligned = reinterpret_cast<uintptr_t>(from) % alignof(float) == 0;
  // The caller may thus get the tensor's memory and must not expect its room to be filled.
  if (type() == KEPO_MATRIX_32F && step == sizeof(float) && isAligned) return reinterpret_cast<const float *>(from);
  copy(from, step, count, room);
  return room;
}
