#include "algutils/src/algutils/common/pixels/byte_rows.h"

#include <cstring>

#include "algutils/include/numbers.h"

namespace yra::pixels {

namespace {

// The places of the first Y and of U in four bytes; the second Y and V stand two further.
template <int kY, int kU>
void pack422(const uint8_t *__restrict y, const uint8_t *__restrict u, const uint8_t *__restrict v,
             uint8_t *__restrict dst, ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    dst[4 * i + kY] = y[2 * i];
    dst[4 * i + kU] = u[i];
    dst[4 * i + kY + 2] = y[2 * i + 1];
    dst[4 * i + kU + 2] = v[i];
  }
}

}  // namespace

void interleave(const uint8_t *even, const uint8_t *odd, uint8_t *__restrict dst, ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    dst[2 * i] = even[i];
    dst[2 * i + 1] = odd[i];
  }
}

void deinterleave(const uint8_t *__restrict src, uint8_t *__restrict even, uint8_t *__restrict odd, ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    even[i] = src[2 * i];
    odd[i] = src[2 * i + 1];
  }
}

void takeEven(const uint8_t *__restrict src, uint8_t *__restrict dst, ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) dst[i] = src[2 * i];
}

void swapPairs(const uint8_t *__restrict src, uint8_t *__restrict dst, ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) store(dst + 2 * i, __builtin_bswap16(load<uint16_t>(src + 2 * i)));
}

void packYuyv(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, ptrdiff_t pairs) {
  pack422<0, 1>(y, u, v, dst, pairs);
}

void packUyvy(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint8_t *dst, ptrdiff_t pairs) {
  pack422<1, 0>(y, u, v, dst, pairs);
}

void unpackYuyv(const uint8_t *__restrict src, uint8_t *__restrict y, uint8_t *__restrict u, uint8_t *__restrict v,
                ptrdiff_t pairs) {
  for (ptrdiff_t i = 0; i < pairs; ++i) {
    y[2 * i] = src[4 * i];
    u[i] = src[4 * i + 1];
    y[2 * i + 1] = src[4 * i + 2];
    v[i] = src[4 * i + 3];
  }
}

void copyRows(const uint8_t *src, ptrdiff_t srcStep, uint8_t *dst, ptrdiff_t dstStep, size_t bytes, int rows) {
  if (rows > 0 && srcStep == dstStep && srcStep == static_cast<ptrdiff_t>(bytes)) {
    memmove(dst, src, bytes * rows);
    return;
  }
  for (int y = 0; y < rows; ++y) memmove(dst + y * dstStep, src + y * srcStep, bytes);
}

}  // namespace yra::pixels
