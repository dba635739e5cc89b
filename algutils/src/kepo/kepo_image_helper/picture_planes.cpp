/*
 * Turns the fields of a picture into planes with a layout and addresses, and finds out whether two
 * planes share memory. checkPicture comes first, as it bounds the size and stride that
 * PicturePlanes::read computes with. read stores addresses as they are, null included;
 * checkAddresses and overlap work on what it stored and need it to have succeeded.
 */
#include "algutils/src/kepo/kepo_image_helper/picture_planes.h"

#include "algutils/src/kepo/plain_functions.h"

namespace yra {
namespace {

// Returns from the function that uses it and expects a variable called where in its scope.
#define CHECK_PLANE(condition, i, color_space)                                                                   \
  do {                                                                                                           \
    if (!(condition)) {                                                                                          \
      ALG_LOG_ERR_AT(where, "color_space = %d: check \"%s\" of plane %d failed!\n", color_space, #condition, i); \
      return -1;                                                                                                 \
    }                                                                                                            \
  } while (0)

// From row to row of a plane. Subsampled planes have a stride of their own. Where chroma is interleaved and its rows do
// not fit into that, it may have been given in pairs of samples.
int64_t stepOf(const zqyra_image_info_tag &info, const PlaneShape &shape) {
  if (shape.colDivisor == 1) return info.stride;
  // Width 640, stride 640 and uv_stride 320 match: interleaved rows need 320 * 2 = 640 bytes, more
  // than 320. The value is then dropped and the step becomes 640 * 2 / 2 = 640.
  const bool inPairs = shape.channels == 2 && uint64_t{info.uv_stride} * 2 == info.stride &&
                       info.uv_stride < info.width / shape.colDivisor * shape.channels;
  if (info.uv_stride != 0 && !inPairs) return info.uv_stride;
  return int64_t{info.stride} * shape.channels / shape.colDivisor;
}

// The rows of one plane may lie in the gaps between those of the other.
bool shareBytes(const void *ptrA, const MatrixLayout &a, const void *ptrB, const MatrixLayout &b) {
  if (!ptrA || !ptrB) return false;
  auto rowA = reinterpret_cast<uintptr_t>(ptrA), rowB = reinterpret_cast<uintptr_t>(ptrB);
  if (rowA + a.extent() <= rowB || rowB + b.extent() <= rowA) return false;
  const uint64_t bytesA = uint64_t(a.sizes[1]) * a.steps[1], bytesB = uint64_t(b.sizes[1]) * b.steps[1];
  // Walks both planes in address order, passing whichever row ends before the other begins, so the
  // work grows with the sum of the rows, not their product. Two planes with 640-byte rows and step
  // 1280 that start 640 bytes apart end without a hit.
  for (int i = 0, j = 0; i < a.sizes[0] && j < b.sizes[0];) {
    if (rowA + bytesA <= rowB) {
      rowA += a.steps[0];
      ++i;
    } else if (rowB + bytesB <= rowA) {
      rowB += b.steps[0];
      ++j;
    } else {
      return true;
    }
  }
  return false;
}

}  // namespace

int checkPictureSize(Where where, const zqyra_image_info_tag &info) {
  const uint32_t width = info.width, height = info.height;
  // The values are unsigned, so a negative size stored by the caller appears as a huge one and
  // fails here.
  ALG_CHECK_AT(where, width > 0 && width <= 65536, "width > 0 && width <= 65536");
  ALG_CHECK_AT(where, height > 0 && height <= 65536, "height > 0 && height <= 65536");
  return 0;
}

int checkPicture(Where where, const zqyra_pic_tag &picture) {
  const zqyra_image_info_tag &info = picture.image_info;
  ALG_CHECK_STATUS(checkPictureSize(where, info));
  // A lower bound for any colour space; read tests the step again with the real element size.
  ALG_CHECK_AT(where, info.stride >= info.width && info.stride <= INT32_MAX, "yra_img->image_info.stride >= width");
  ALG_CHECK_AT(where, picture.buffer_addr1.addr1 || picture.buffer_addr2.addr1,
               "yra_img->buffer_addr1.addr1 != NULL || yra_img->buffer_addr2.addr1 != NULL");
  return 0;
}

int PicturePlanes::read(Where where, const zqyra_pic_tag &picture) {
  const zqyra_image_info_tag &info = picture.image_info;
  const zqyra_pic_addr_tag &cpu = picture.buffer_addr1, &device = picture.buffer_addr2;
  void *const ptr[] = {cpu.addr1, cpu.addr2, cpu.addr3}, *const ptr_HW[] = {device.addr1, device.addr2, device.addr3};
  const ColorSpace &space = colorSpace(info.color_space);
  const uint32_t base = space.picture & kSamples16 ? KEPO_MATRIX_16U : KEPO_MATRIX_8U;
  for (count = 0; count < space.layout.planes; ++count) {
    const PlaneShape &shape = space.layout.plane[count];
    const uint32_t type = KEPO_MATRIX_MAKETYPE(base, shape.channels);
    // Rounds down, so a width of 641 has 320 chroma columns and a width of 1 has none, which the
    // check below refuses.
    const int64_t rows = info.height / shape.rowDivisor, cols = info.width / shape.colDivisor;
    const int64_t element_size = SyncMatrix::element_size(type), step = stepOf(info, shape);
    CHECK_PLANE(rows > 0 && cols > 0, count, info.color_space);
    CHECK_PLANE(step >= cols * element_size && step <= INT32_MAX, count, info.color_space);
    const int64_t sizes[] = {rows, cols}, steps[] = {step, element_size};
    // The result of make is used without a test, so the checks of size and step must stay ahead of
    // it.
    plane[count] = {*MatrixLayout::make(2, sizes, steps, type), ptr[count], ptr_HW[count]};
  }
  return 0;
}

int PicturePlanes::checkAddresses(Where where, uint32_t color_space) const {
  for (int i = 1; i < count; ++i) {
    // Works in one direction: a further plane may have an address in a view that the first plane
    // lacks.
    CHECK_PLANE(plane[i].ptr || !plane[0].ptr, i, color_space);
    CHECK_PLANE(plane[i].ptr_HW || !plane[0].ptr_HW, i, color_space);
  }
  return 0;
}

bool PicturePlanes::overlap(int a, int b) const {
  return shareBytes(plane[a].ptr, plane[a].layout, plane[b].ptr, plane[b].layout) ||
         shareBytes(plane[a].ptr_HW, plane[a].layout, plane[b].ptr_HW, plane[b].layout);
}

}  // namespace yra
