// The logits that a vision-language network gives to the words (tokens) of its prompt.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"

// The logits of one layer. After the images come the cells, in one or two dimensions, then the tokens; a fourth
// dimension of size 1 does not count.
class TokenLogits {
 public:
  struct Cell {
    float operator[](int token) const { return first[token * step]; }

    const float *first;
    int64_t step;  // floats
  };

  // Of a valid matrix of three or four dimensions.
  static int64_t cellsOf(kepo_matrix_t matrix);

  bool open(yra::Where where, kepo_matrix_t matrix);
  int tokens() const { return view_.size(tokenDimension_); }
  Cell cell(int image, int cell) const {
    const float *const first =
        tokenDimension_ == 2 ? view_.at(image, cell) : view_.at(image, cell / view_.size(2), cell % view_.size(2));
    return {first, view_.step(tokenDimension_) / int64_t{sizeof(float)}};
  }

 private:
  yra::MatrixView<const float> view_;
  int tokenDimension_ = 2;
};
