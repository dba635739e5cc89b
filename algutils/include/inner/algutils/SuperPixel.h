// The edge filter of the super-pixels, whose seeds move off edges.
#pragma once

#include <vector>

#include "algutils/include/kepo_types.h"

struct SuperPixelHandle;

// The taps of a derivative without smoothing: (-1, 0, 1) for order 1, (1) for order 0. -1 for any other order.
int getSobelKernels(std::vector<double> &kx, std::vector<double> &ky, int dx, int dy);

// Filters a plane of 8U, mirrored at its edges, and stores the squares in a plane of 32F. 0 or -1.
int sobel_inner(kepo_matrix_t src, kepo_matrix_t dst, int kx_length, int ky_length, const double *kx, const double *ky);

// From the handle's channel planes to m_edgemag: the squared gradient, summed over the channels.
int DetectChEdges(const SuperPixelHandle &handle);
