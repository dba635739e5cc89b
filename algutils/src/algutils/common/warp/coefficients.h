// From the caller's matrix to the map that leads from a destination pixel (x, y) to its place in the source:
//
//   affine        (c0 x + c1 y + c2, c3 x + c4 y + c5)
//   perspective   the same, divided by c6 x + c7 y + c8
//
// By the flags of the warp, M is that map, or its inverse, or has a row (u, v, x, y) for each of 3 or 4 source points
// (u, v) and the place (x, y) where it must land. A singular M is no failure: an affine one leads every pixel to (0,
// 0), a perspective one counts as the identity.
#pragma once

#include "algutils/include/kepo_types.h"

// M has the element type of the coefficients. 0, or -1 and nothing written when it has not the shape for the flags or
// cannot be read.
int get_warp_affine_coeffs_32f(kepo_matrix_t M, float coeffs[6], uint32_t flags);
int get_warp_affine_coeffs_64f(kepo_matrix_t M, double coeffs[6], uint32_t flags);
int get_warp_perspective_coeffs_32f(kepo_matrix_t M, float coeffs[9], uint32_t flags);
int get_warp_perspective_coeffs_64f(kepo_matrix_t M, double coeffs[9], uint32_t flags);

// Fills M, 2 x 3 of 64F, with the map that turns a source clockwise by so many degrees, scales it and puts its centre
// on that of the destination. Pixel centres lie on whole numbers. 0, or -1 when M cannot be written.
int get_rotate_matrix(int src_width, int src_height, int dst_width, int dst_height, kepo_matrix_t M, double angle,
                      double scale);

namespace yra::warp {

enum class Kind { affine, perspective };

struct Map {
  Kind kind = Kind::affine;
  bool inFloats = false;  // the coefficients are floats, and positions are computed in single precision
  double c[9] = {0, 0, 0, 0, 0, 0, 0, 0, 1};
};

// Whether M is of 32F or 64F and has the shape for the flags. Does not touch its elements.
bool describesMap(kepo_matrix_t M, Kind kind, uint32_t flags);

// In the precision of M. False when it describes none or cannot be read.
bool readMap(kepo_matrix_t M, Kind kind, uint32_t flags, Map &map);

// The same warp between planes of half the size, always in floats. M is a 3 x 3 matrix.
bool readHalfSizeMap(kepo_matrix_t M, uint32_t flags, Map &map);

}  // namespace yra::warp
