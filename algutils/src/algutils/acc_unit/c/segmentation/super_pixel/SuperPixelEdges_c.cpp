/*
 * Measures how strongly a picture's channels change from pixel to pixel, for use as an edge map.
 * For each direction, DetectChEdges has sobel_inner filter every channel plane and square the
 * response, and adds the squares up over the channels. The two directional sums then make up the
 * edge plane, which holds squared magnitudes, as no root is taken.
 */
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/SuperPixel.h"
#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/include/kepo_access.h"
#include "algutils/src/algutils/common/copyMakeBorder.h"

namespace {

// The sum may be one of the two.
int addPlanes(kepo_matrix_t a, kepo_matrix_t b, kepo_matrix_t sum) {
  const auto first = yra::readView<float>(a), second = yra::readView<float>(b);
  const auto result = yra::writeView<float>(sum);
  if (!first || !second || !result) return -1;
  // The result sets the size, so both inputs must be at least as large.
  for (int y = 0; y < result.rows(); ++y) {
    std::transform(first.row(y), first.row(y) + result.cols(), second.row(y), result.row(y), std::plus<>());
  }
  return 0;
}

}  // namespace

int getSobelKernels(std::vector<double> &kx, std::vector<double> &ky, int dx, int dy) {
  if (std::min(dx, dy) < 0 || std::max(dx, dy) > 1) {
    ALG_LOG_ERR(" dx/dy should be less than ksize !!\r\n");
    return -1;
  }
  // Order 0 gives a single tap of 1, which leaves that direction unsmoothed: dx = 1, dy = 0 makes
  // a kernel three wide and one high.
  const auto taps = [](int order) { return order == 1 ? std::vector<double>{-1, 0, 1} : std::vector<double>{1}; };
  kx = taps(dx);
  ky = taps(dy);
  return 0;
}

int sobel_inner(kepo_matrix_t src, kepo_matrix_t dst, int kx_length, int ky_length, const double *kx,
                const double *ky) {
  yra::OwnedMatrix padded;
  // Half a kernel of border lets the taps start at the output's own coordinates and still be
  // centred. The mirror skips the edge pixel, so in column 0 both outer taps read column 1 and the
  // response is 0.
  if (copyMakeBorder(&src, padded.slot(), ky_length / 2, ky_length / 2, kx_length / 2, kx_length / 2,
                     ZQYRA_ALG_UTILS_BORDER_REFLECT_101, nullptr) != 0) {
    ALG_LOG_ERR("copyMakeBorder failed.\n");
    return -1;
  }
  const auto in = yra::readView<uint8_t>(padded);
  const auto out = yra::writeView<float>(dst);
  if (!in || !out) return -1;
  const int cols = out.cols();
  for (int y = 0; y < out.rows(); ++y) {
    float *__restrict const sums = out.row(y);
    std::fill_n(sums, cols, 0.0f);
    for (int tap = 0; tap < kx_length * ky_length; ++tap) {
      const double weight = ky[tap / kx_length] * kx[tap % kx_length];
      const uint8_t *const samples = in.row(y + tap / kx_length) + tap % kx_length;
      for (int x = 0; x < cols; ++x) sums[x] += weight * samples[x];
    }
    // Squaring drops the sign, so opposite changes in two channels can't cancel out when they are
    // added.
    for (int x = 0; x < cols; ++x) sums[x] *= sums[x];
  }
  return 0;
}

int DetectChEdges(const SuperPixelHandle &handle) {
  for (const bool horizontal : {true, false}) {
    std::vector<double> kx, ky;
    if (getSobelKernels(kx, ky, horizontal, !horizontal) != 0) {
      ALG_LOG_ERR("The kernel size get fail !!\r\n");
      return -1;
    }
    const kepo_matrix_t sum = horizontal ? handle.m_sum_dx : handle.m_sum_dy;
    const kepo_matrix_t squares = horizontal ? handle.m_dx : handle.m_dy;
    for (int c = 0; c < handle.channels; ++c) {
      // The first channel overwrites the sum, which therefore needs no clearing; later ones go
      // through the squares plane and are added.
      if (sobel_inner(handle.chvec[c], c == 0 ? sum : squares, kx.size(), ky.size(), kx.data(), ky.data()) != 0) {
        ALG_LOG_ERR("sobel_inner failed\n");
        return -1;
      }
      if (c > 0) ALG_CHECK_STATUS(addPlanes(sum, squares, sum));
    }
  }
  return addPlanes(handle.m_sum_dx, handle.m_sum_dy, handle.m_edgemag);
}
