// The Sobel and Laplace filters, from 8U into 16S, row by row and without any memory but the stack:
//
//   const auto alongX = yra::filter::Derivative::sobel(1, 0, {3, 1, 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE});
//   for (int y = 0; y < picture.rows(); ++y) alongX->row(picture, y, gradients);
//
// A result is the low 16 bits of the whole part of scale * sum + delta.
#pragma once

#include <optional>

#include "algutils/include/records/filter.h"
#include "algutils/src/algutils/common/filter/planes.h"

namespace yra::filter {

class Derivative {
 public:
  // Nothing, and the reason in the log, for a size, an order or a border type that there is not.
  static std::optional<Derivative> sobel(int dx, int dy, const zqyra_alg_utils_sobel_param_tag &param);
  static std::optional<Derivative> laplacian(const zqyra_alg_utils_laplace_param_tag &param);

  // Row y of the result: as many values as the picture has columns, in other memory than the picture's.
  void row(const GreyView &src, int y, int16_t *out) const;

 private:
  static constexpr int kMaxSize = 31, kMaxTerms = 2;

  // The filter is a sum of separable ones.
  struct Term {
    int32_t across[kMaxSize];
    int32_t down[kMaxSize];
  };

  Derivative(int size, float scale, float delta, uint32_t borderType);
  std::optional<Derivative> ifBorderIsKnown() const;
  template <class Sum>
  void sumStrip(const GreyView &src, int y, int first, int count, Sum factor, Sum *sums) const;

  Term terms_[kMaxTerms] = {};
  int termCount_ = 1;
  int size_;
  float scale_, delta_;
  uint32_t border_;
};

}  // namespace yra::filter
