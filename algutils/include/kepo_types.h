// Handles, type codes, colour spaces and flags of the data types: buffer, matrix and image.
//
// A buffer is one block of bytes with a CPU view and a device view. A matrix is an array of 1 to 5 dimensions on a
// buffer; an image is a picture held as 0 to 4 plane matrices. A handle belongs to one thread at a time.
#pragma once

#include <cstdint>

#include "sdk/include/zqyra_kmt.h"

class SyncBuffer;
class SyncMatrix;
class SyncImage;
struct zqyra_utils_mem_hndl_s;

typedef SyncBuffer *kepo_buffer_t;
typedef SyncMatrix *kepo_matrix_t;
typedef SyncImage *kepo_image_t;

// Results of the data types' functions, and -1: refused by the buffer or the memory service.
enum : int {
  ZQYRA_OK = 0,
  KEPO_BAD_PARAMETER = -2,  // the condition that failed is in the log
};

// How a buffer starts.
enum kepo_buffer_flag_e : uint32_t {
  KEPO_BUFFER_F_PTR = 0x01,         // the CPU address is given and holds the newest data
  KEPO_BUFFER_F_PTR_HW = 0x02,      // the device address is given and holds the newest data
  KEPO_BUFFER_F_SIM = 0x04,         // two blocks of plain memory kept equal by copying, in place of shared memory
  KEPO_BUFFER_F_HW_WRITTEN = 0x08,  // shared memory whose newest data a device wrote
  KEPO_BUFFER_F_READ_KEEP = 0x20,   // the first two flags follow from the addresses given
  KEPO_BUFFER_F_SUB = 0x40,         // set by the library: keeps the state of a part of another buffer
};

// Element type of a matrix: base type in bits 0-3, channels - 1 in bits 4-11, fraction bits of a fixed-point element in
// bits 12-19 (signed).
constexpr uint32_t KEPO_MATRIX_MAKETYPE(uint32_t base, uint32_t channels) {
  return base | (channels - 1) << 4;
}
constexpr uint32_t KEPO_MATRIX_TYPE_BASE(uint32_t type) {
  return type & 15;
}
constexpr int KEPO_MATRIX_TYPE_CHANNEL(uint32_t type) {
  return static_cast<int>(type >> 4 & 255) + 1;
}
constexpr int KEPO_MATRIX_TYPE_QVAL(uint32_t type) {
  return static_cast<int8_t>(type >> 12 & 255);
}

#define KEPO_MATRIX_TYPES(base, code)                                                                \
  base = (code), base##C1 = KEPO_MATRIX_MAKETYPE(code, 1), base##C2 = KEPO_MATRIX_MAKETYPE(code, 2), \
  base##C3 = KEPO_MATRIX_MAKETYPE(code, 3), base##C4 = KEPO_MATRIX_MAKETYPE(code, 4)

enum kepo_matrix_type_e : uint32_t {
  KEPO_MATRIX_TYPES(KEPO_MATRIX_8U, 0),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_8S, 1),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_16U, 2),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_16S, 3),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_32S, 4),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_32F, 5),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_64F, 6),
  KEPO_MATRIX_TYPES(KEPO_MATRIX_16F, 7),  // half precision
  KEPO_MATRIX_32S_Q12 = 0xC004,
};
#undef KEPO_MATRIX_TYPES

enum : int { KEPO_MATRIX_MAX_DIMS = 5 };

// Colour spaces of images. Codes 101 to 199 without a name are images too, of the picture colour space (see
// zqyra_colorspace_e) with the same number.
enum kepo_yra_colorspace_e : int {
  KEPO_YRA_COLORSPACE_YUV420 = 0,
  KEPO_YRA_COLORSPACE_Y = 1,
  KEPO_YRA_COLORSPACE_YUV420SP = 2,     // chroma U, V
  KEPO_YRA_COLORSPACE_YUV420SP_VU = 3,  // chroma V, U
  KEPO_YRA_COLORSPACE_RGB = 4,
  KEPO_YRA_COLORSPACE_RGBP = 5,
  KEPO_YRA_COLORSPACE_BGR = 6,
  KEPO_YRA_COLORSPACE_BGRP = 7,
  KEPO_YRA_COLORSPACE_2P16 = 8,  // two planes of 16-bit samples
  KEPO_YRA_COLORSPACE_NR = 9,    // also the answer for an image whose colour space has no code here
  KEPO_YRA_COLORSPACE_ARGB = 101,
  KEPO_YRA_COLORSPACE_RGBA = 102,
  KEPO_YRA_COLORSPACE_ABGR = 103,
  KEPO_YRA_COLORSPACE_BGRA = 104,
  KEPO_YRA_COLORSPACE_1P16 = 105,      // one plane of 16-bit samples
  KEPO_YRA_COLORSPACE_ARGB1555 = 107,  // 16-bit words: alpha in bit 15, then red, green, blue
  KEPO_YRA_COLORSPACE_PACKED16 = 108,
  KEPO_YRA_COLORSPACE_YUYV = 111,
  KEPO_YRA_COLORSPACE_YUV444 = 112,
  KEPO_YRA_COLORSPACE_YUV422 = 113,
  KEPO_YRA_COLORSPACE_YUV440 = 114,
  KEPO_YRA_COLORSPACE_YUV411 = 115,
  KEPO_YRA_COLORSPACE_GBRP = 116,
  KEPO_YRA_COLORSPACE_GBRAP = 117,
  KEPO_YRA_COLORSPACE_YUV410 = 118,
  KEPO_YRA_COLORSPACE_YUV4X2 = 119,
};

struct KEPO_Point_t {
  int32_t x;
  int32_t y;
};

// Both corners belong to the rectangle.
struct KEPO_Rect_t {
  KEPO_Point_t ul;
  KEPO_Point_t lr;
};
