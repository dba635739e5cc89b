// Where the planes of a picture lie in its matrices: each in one of its own, or several in one.
#pragma once

#include <cstdint>

#include "algutils/include/colorspace.h"
#include "algutils/src/algutils/SyncImage.h"

namespace yra {

struct PlanePlace {
  int matrix = 0;
  int64_t offset = 0;  // bytes from the matrix's first element
  int64_t step = 0;    // bytes from row to row
  int rows = 0;
  int cols = 0;
  int channels = 0;  // samples of a column
};

struct PlanePlaces {
  int count = 0;
  PlanePlace plane[SyncImage::max_matrix];
};

// In the order of the image's colour space. None when there are gaps between the columns, and for matrices of other
// than two or three dimensions.
PlanePlaces findPlanes(const SyncImage &image);

// Planes one below the other in what was found as a single one.
void unstack(const PlaneLayout &layout, int width, int height, PlanePlaces &places);

// For a matrix with all planes one below the other. Two rows of a chroma plane share one of its rows, the second from
// half the step on, so that with padded rows it ends behind the matrix's columns. These bytes become part of the data.
void coverStackedChroma(const PlaneLayout &layout, SyncMatrix &matrix);

}  // namespace yra
