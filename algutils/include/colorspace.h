// The one table of colour spaces. The planes that images make, the shapes that they accept, their regions of interest,
// their public codes and how they become pictures and come from them follow from it: a new colour space is one row.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_types.h"

namespace yra {

// The image's rows and columns, divided; a column has this many samples.
struct PlaneShape {
  int rowDivisor;
  int colDivisor;
  int channels;
};

// How one matrix can hold all planes of a picture that has several.
enum PlanesInOne {
  kNever = 0,
  kStacked = 1,  // two dimensions, each plane below the one before
  kCube = 2,     // three dimensions: planes, rows, columns
};

struct PlaneLayout {
  int planes = 0;
  PlaneShape plane[3] = {};
  // Widths, heights and corners of regions keep to this grid.
  int gridCols = 1;
  int gridRows = 1;
  int accepts = kNever;        // PlanesInOne of a matrix that is given
  PlanesInOne makes = kNever;  // and of one that is made when a single matrix is wanted
  int stackedHalves = 0;       // rows of the stacked form, in halves of the height
  bool chromaInOne = false;    // the chroma planes may be one matrix of three dimensions
  bool always16U = false;      // whatever type is asked for

  // Whether four pixels share their chroma, so that one matrix of all planes has three halves of the height.
  constexpr bool isYuv420() const { return stackedHalves == 3; }
};

// What the application's pictures of a colour space are.
enum PictureTraits : uint32_t {
  kNoPicture = 0,
  kFromPicture = 1,  // images are made over them
  kToPicture = 2,    // images are described as such
  kOneMatrix = 4,    // one matrix can hold all planes
  kSamples16 = 8,    // of 16 bits
  kUvStride = 16,    // images fill uv_stride
  kPicture = kFromPicture | kToPicture | kOneMatrix,
  kPictureUv = kPicture | kUvStride,
  kPicture16 = kPicture | kSamples16,
  kImage16 = kFromPicture | kToPicture | kSamples16,
};

struct ColorSpace {
  uint32_t code;   // zqyra_colorspace_e
  int publicCode;  // kepo_yra_colorspace_e; KEPO_YRA_COLORSPACE_NR: none
  const PlaneLayout &layout;
  uint32_t picture = kNoPicture;  // PictureTraits
  // The samples as they follow each other, plane by plane; x: a byte without meaning. Empty where nothing needs it.
  const char *order = "";
};

namespace layouts {

constexpr PlaneShape kFull{1, 1, 1}, kPairs{1, 1, 2}, kTriples{1, 1, 3}, kFours{1, 1, 4};
constexpr PlaneShape kHalfCols{1, 2, 1}, kHalfRows{2, 1, 1}, kHalf{2, 2, 1}, kHalfPairs{2, 2, 2};
constexpr PlaneShape kQuarterCols{1, 4, 1}, kQuarterHalf{2, 4, 1};

constexpr PlaneLayout kUnknown;
constexpr PlaneLayout kOnePlane{1, {kFull}};
constexpr PlaneLayout kOnePlane16U{1, {kFull}, 1, 1, kNever, kNever, 0, false, true};
constexpr PlaneLayout kTwoPlanes{2, {kFull, kFull}, 1, 1, kStacked | kCube, kNever, 4};
constexpr PlaneLayout kTwoPlanesNoCube{2, {kFull, kFull}, 1, 1, kStacked, kNever, 4};
constexpr PlaneLayout kThreePlanes{3, {kFull, kFull, kFull}, 1, 1, kStacked | kCube, kCube, 6};
constexpr PlaneLayout kPacked422{1, {kPairs}, 2, 1};
constexpr PlaneLayout kPacked3{1, {kTriples}};
constexpr PlaneLayout kPacked4{1, {kFours}};
constexpr PlaneLayout kYuv420{3, {kFull, kHalf, kHalf}, 2, 2, kStacked, kStacked, 3, true};
constexpr PlaneLayout kYuv420Sp{2, {kFull, kHalfPairs}, 2, 2, kStacked, kStacked, 3};
constexpr PlaneLayout kYuv422{3, {kFull, kHalfCols, kHalfCols}, 2, 1, kStacked, kStacked, 4, true};
constexpr PlaneLayout kYuv4x2{3, {kFull, kQuarterHalf, kQuarterHalf}, 4, 2};
constexpr PlaneLayout kYuv411{3, {kFull, kQuarterCols, kQuarterCols}, 4, 1};
constexpr PlaneLayout kYuv440{3, {kFull, kHalfRows, kHalfRows}, 1, 2};
constexpr PlaneLayout kHalfSecond{3, {kFull, kHalfRows, kFull}, 1, 2};

}  // namespace layouts

// Where a code has two rows that lead to it, the first one holds.
constexpr ColorSpace kColorSpaces[] = {
    {ZQYRA_COLORSPACE_I420, KEPO_YRA_COLORSPACE_YUV420, layouts::kYuv420, kPictureUv, "YUV"},
    {ZQYRA_COLORSPACE_I422, KEPO_YRA_COLORSPACE_YUV422, layouts::kYuv422, kPictureUv, "YUV"},
    {2, KEPO_YRA_COLORSPACE_NR, layouts::kPacked422, kPicture},
    {ZQYRA_COLORSPACE_GRAY, KEPO_YRA_COLORSPACE_Y, layouts::kOnePlane, kPicture, "Y"},
    {4, KEPO_YRA_COLORSPACE_NR, layouts::kOnePlane, kPictureUv},
    {5, KEPO_YRA_COLORSPACE_NR, layouts::kOnePlane, kPictureUv},
    {6, KEPO_YRA_COLORSPACE_NR, layouts::kTwoPlanes, kPicture},
    {ZQYRA_COLORSPACE_I444, KEPO_YRA_COLORSPACE_YUV444, layouts::kThreePlanes, kPictureUv, "YUV"},
    {ZQYRA_COLORSPACE_RGB24, KEPO_YRA_COLORSPACE_RGB, layouts::kPacked3, kPicture, "RGB"},
    {9, KEPO_YRA_COLORSPACE_NR, layouts::kOnePlane, kPicture},
    {10, KEPO_YRA_COLORSPACE_NR, layouts::kOnePlane, kPicture},
    {11, KEPO_YRA_COLORSPACE_NR, layouts::kOnePlane, kPicture},
    {ZQYRA_COLORSPACE_NV12, KEPO_YRA_COLORSPACE_YUV420SP, layouts::kYuv420Sp, kPictureUv, "YUV"},
    {ZQYRA_COLORSPACE_ARGB, KEPO_YRA_COLORSPACE_ARGB, layouts::kPacked4, kPicture, "xRGB"},
    {ZQYRA_COLORSPACE_NV21, KEPO_YRA_COLORSPACE_YUV420SP_VU, layouts::kYuv420Sp, kPictureUv, "YVU"},
    {ZQYRA_COLORSPACE_RGB24P, KEPO_YRA_COLORSPACE_RGBP, layouts::kThreePlanes, kPicture, "RGB"},
    {ZQYRA_COLORSPACE_BGR24, KEPO_YRA_COLORSPACE_BGR, layouts::kPacked3, kPicture, "BGR"},
    {ZQYRA_COLORSPACE_BGR24P, KEPO_YRA_COLORSPACE_BGRP, layouts::kThreePlanes, kPicture, "BGR"},
    {19, KEPO_YRA_COLORSPACE_NR, layouts::kYuv420, kPictureUv},
    {ZQYRA_COLORSPACE_YUYV, KEPO_YRA_COLORSPACE_YUYV, layouts::kPacked422, kPicture, "YUYV"},
    {ZQYRA_COLORSPACE_RGBA, KEPO_YRA_COLORSPACE_RGBA, layouts::kPacked4, kPicture, "RGBx"},
    {ZQYRA_COLORSPACE_ABGR, KEPO_YRA_COLORSPACE_ABGR, layouts::kPacked4, kPicture, "xBGR"},
    {ZQYRA_COLORSPACE_BGRA, KEPO_YRA_COLORSPACE_BGRA, layouts::kPacked4, kPicture, "BGRx"},
    {ZQYRA_COLORSPACE_GRAY16, KEPO_YRA_COLORSPACE_Y, layouts::kOnePlane, kImage16},
    {26, KEPO_YRA_COLORSPACE_2P16, layouts::kTwoPlanesNoCube, kImage16},
    {ZQYRA_COLORSPACE_YUV4X2, KEPO_YRA_COLORSPACE_YUV4X2, layouts::kYuv4x2},
    {ZQYRA_COLORSPACE_YUV411, KEPO_YRA_COLORSPACE_YUV411, layouts::kYuv411},
    {ZQYRA_COLORSPACE_YUV440, KEPO_YRA_COLORSPACE_YUV440, layouts::kYuv440},
    {ZQYRA_COLORSPACE_GBRP, KEPO_YRA_COLORSPACE_GBRP, layouts::kUnknown},
    {113, KEPO_YRA_COLORSPACE_GBRAP, layouts::kUnknown},
    {180, KEPO_YRA_COLORSPACE_1P16, layouts::kOnePlane16U, kImage16},
    {13, KEPO_YRA_COLORSPACE_1P16, layouts::kOnePlane16U, kPicture16},
    {188, KEPO_YRA_COLORSPACE_NR, layouts::kHalfSecond, kToPicture},
};

constexpr ColorSpace kNoColorSpace{ZQYRA_COLORSPACE_NR, KEPO_YRA_COLORSPACE_NR, layouts::kUnknown};

// kNoColorSpace when the table has no such row.
constexpr const ColorSpace &colorSpace(uint32_t code) {
  for (const ColorSpace &space : kColorSpaces) {
    if (space.code == code) return space;
  }
  return kNoColorSpace;
}

// The row of a kepo_yra_colorspace_e; kNoColorSpace when there is none.
constexpr const ColorSpace &kepoColorSpace(int publicCode) {
  for (const ColorSpace &space : kColorSpaces) {
    if (space.publicCode == publicCode && publicCode != KEPO_YRA_COLORSPACE_NR) return space;
  }
  return kNoColorSpace;
}

// Whether a colour space is YUV 4:2:0, in the pictures' numbering (zqyra_colorspace_e) and in that of images
// (kepo_yra_colorspace_e).
constexpr bool isZqyraYuv420(uint32_t code) {
  return colorSpace(code).layout.isYuv420();
}
constexpr bool isKepoYuv420(int publicCode) {
  return kepoColorSpace(publicCode).layout.isYuv420();
}

constexpr const PlaneLayout &planeLayout(uint32_t code) {
  return colorSpace(code).layout;
}

// Samples of a pixel, those of subsampled planes included.
inline uint32_t channelsOf(const PlaneLayout &layout) {
  uint32_t channels = 0;
  for (int i = 0; i < layout.planes; ++i) channels += layout.plane[i].channels;
  return channels;
}

// The element type of an image over a picture, without channels.
inline uint32_t imageType(const ColorSpace &space) {
  return space.picture & kSamples16 && !space.layout.always16U ? KEPO_MATRIX_16U : KEPO_MATRIX_8U;
}

constexpr const char *sampleOrder(uint32_t code) {
  return colorSpace(code).order;
}

}  // namespace yra
