// The planes of new images: given ones are tested against the colour space, others are made. Failed tests are logged in
// the name of the calling function and answered with -2.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/SyncImage.h"

namespace yra {

struct ImageShape {
  int width;
  int height;
  uint32_t color_space;  // zqyra_colorspace_e
  uint32_t type;
};

// Distances between rows: a stride in pixels, or for each plane a value as KEPO_Image_CreateWithStrides takes it. All
// 0: dense.
struct RowSteps {
  int stride = 0;
  int align[SyncImage::max_matrix] = {};
};

// Sizes that do not keep to the grid of the colour space. The conditions are those of KEPO_Image_Create,
// KEPO_Image_CreateWithStride and KEPO_Image_CreateWithStrides.
enum class GridCheck { size, sizeAndStride, sizeAtOnce };
int checkGrid(Where where, GridCheck check, uint32_t color_space, int width, int height, int stride = 0);

int createImage(kepo_image_t *image, const ImageShape &shape, SyncMatrix *const matrix[], int num_matrix, bool owned);
// Takes the planes over, unless it fails.
int createImage(kepo_image_t *image, const ImageShape &shape, std::unique_ptr<SyncMatrix> planes[], int count);
// num_matrix 1 asks for all planes in one matrix.
int createWithOwnPlanes(Where where, kepo_image_t *image, const ImageShape &shape, int num_matrix,
                        const RowSteps &steps);

// How a family of functions writes its conditions on given matrices.
struct ConditionTexts {
  const char *matrix;
  const char *notNull;
  const char *valid;
  const char *baseType;
  const char *maketype;
  const char *type16U;
  bool interleavedCube;  // pixels of four samples may be described with the samples as the first dimension
};

// Whether this many matrices can hold the planes of the layout.
int checkPlaneCount(Where where, const PlaneLayout &layout, int num_matrix);
// Their handles, and their base type where the colour space is one that pictures have.
int checkMatrices(Where where, const ConditionTexts &texts, const ImageShape &shape, SyncMatrix *const matrix[],
                  int num_matrix);
// For colour spaces with a layout.
int checkPlanes(Where where, const ConditionTexts &texts, const ImageShape &shape, SyncMatrix *const matrix[],
                int num_matrix);

}  // namespace yra
