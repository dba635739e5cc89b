/*
 * Builds and combines filter vectors, which are added about their centre, index (length - 1) / 2.
 * A new vector stays with an owning Vector while it is filled and is then released to the caller;
 * a failed allocation gives null. Functions that may change a vector's length build a second one
 * and swap it in, so the caller's record keeps its address. A preset filter is four such vectors,
 * freed together.
 */
#include "algutils/include/scaler/vectors.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "algutils/include/numbers.h"
#include "algutils/include/scaler/utils.h"

namespace {

using namespace yra::scaler;
using Vector = std::unique_ptr<scaler_vector, FreedBy<scaler_vector_free>>;

// Callers add into the coefficients and rely on their starting at 0.
Vector zeros(int64_t length) {
  if (length < 1) return nullptr;
  Block<double> coeff = makeBlock<double>(length);
  Block<scaler_vector> record = makeBlock<scaler_vector>(1);
  if (!coeff || !record) return nullptr;
  record[0] = {coeff.release(), static_cast<int32_t>(length)};
  return Vector(record.release());
}

// The centre of the summand lands so far before that of the sum.
void addCentred(scaler_vector &sum, const scaler_vector &summand, double factor, int32_t shift = 0) {
  // A sum of 7 takes a summand of 3 at index 3 - 1 = 2, or at index 0 with a shift of 2. The sum
  // must be long enough for that.
  double *const first = sum.coeff + ((sum.length - 1) / 2 - (summand.length - 1) / 2 - shift);
  for (int32_t i = 0; i < summand.length; ++i) first[i] += factor * summand.coeff[i];
}

Vector combined(const scaler_vector &a, const scaler_vector &b, double factorOfB) {
  Vector sum = zeros(std::max(a.length, b.length));
  if (!sum) return nullptr;
  addCentred(*sum, a, 1);
  addCentred(*sum, b, factorOfB);
  return sum;
}

// Null contents give -1 and leave the vector as it was. Otherwise the old coefficients move into
// contents and are freed with it.
int replace(scaler_vector *a, Vector contents) {
  if (!contents) return -1;
  std::swap(*a, *contents);
  return 0;
}

scaler_vector *presetVector(float blur, float sharpen, float shift) {
  Vector vector(blur != 0 ? scaler_vector_gauss(blur, 3.0) : scaler_vector_unit());
  if (!vector) return nullptr;
  // The vector becomes the unit minus sharpen times the blur. The unit lives on the stack and is
  // only read, so nothing frees it.
  if (sharpen != 0) {
    double one = 1;
    const scaler_vector unit{&one, 1};
    scaler_vector_mul(vector.get(), -sharpen);
    addCentred(*vector, unit, 1);
  }
  if (shift != 0 && scaler_vector_offset(vector.get(), yra::saturate<int32_t>(shift + 0.5)) != 0) return nullptr;
  scaler_vector_norm(vector.get(), 1);
  return vector.release();
}

}  // namespace

scaler_vector *scaler_vector_fill(int32_t length, double value) {
  Vector vector = zeros(length);
  if (vector) std::fill_n(vector->coeff, length, value);
  return vector.release();
}

scaler_vector *scaler_vector_unit(void) {
  return scaler_vector_fill(1, 1);
}

scaler_vector *scaler_vector_gauss(double width, double quality) {
  // Setting the lowest bit makes the length odd, so that there is a middle coefficient: width 2
  // and quality 3 give 6.5 and then 7.
  Vector vector = width > 0 ? zeros(yra::saturate<int32_t>(width * quality + 0.5) | 1) : nullptr;
  if (!vector) return nullptr;
  for (int32_t i = 0; i < vector->length; ++i) {
    const double x = i - (vector->length - 1) / 2;
    // The constant divisor cancels out in the normalising below.
    vector->coeff[i] = std::exp(-x * x / (2 * width * width)) / std::sqrt(2 * M_PI * width);
  }
  scaler_vector_norm(vector.get(), 1);
  return vector.release();
}

scaler_vector *scaler_vector_copy(const scaler_vector *a) {
  Vector copy = zeros(a->length);
  if (copy) std::copy_n(a->coeff, a->length, copy->coeff);
  return copy.release();
}

scaler_vector *scaler_vector_convolved(const scaler_vector *a, const scaler_vector *b) {
  // Lengths 3 and 5 give 7. After a failed allocation the loop's test of product skips the work,
  // and null is returned.
  Vector product = zeros(int64_t{a->length} + b->length - 1);
  for (int32_t i = 0; product && i < a->length; ++i) {
    for (int32_t j = 0; j < b->length; ++j) product->coeff[i + j] += a->coeff[i] * b->coeff[j];
  }
  return product.release();
}

scaler_vector *scaler_vector_summed(const scaler_vector *a, const scaler_vector *b) {
  return combined(*a, *b, 1).release();
}

void scaler_vector_free(scaler_vector *a) {
  if (a) scaler_free(a->coeff);
  scaler_free(a);
}

double scaler_vector_total(const scaler_vector *a) {
  return std::accumulate(a->coeff, a->coeff + std::max(a->length, 0), 0.0);
}

void scaler_vector_mul(scaler_vector *a, double factor) {
  for (int32_t i = 0; i < a->length; ++i) a->coeff[i] *= factor;
}

void scaler_vector_norm(scaler_vector *a, double target) {
  const double total = scaler_vector_total(a);
  // A total of 0 cannot be scaled to a target, so such a vector stays as it is.
  if (total != 0) scaler_vector_mul(a, target / total);
}

// Room for the shift is added on both sides. A length of 7 shifted by 2 becomes 11, and the old
// centre lands at index 3, two before the new one at 5.
int scaler_vector_offset(scaler_vector *a, int32_t shift) {
  Vector moved = zeros(a->length + 2 * std::abs(int64_t{shift}));
  if (moved) addCentred(*moved, *a, 1, shift);
  return replace(a, std::move(moved));
}

int scaler_vector_add(scaler_vector *a, const scaler_vector *b) {
  return replace(a, combined(*a, *b, 1));
}

int scaler_vector_sub(scaler_vector *a, const scaler_vector *b) {
  return replace(a, combined(*a, *b, -1));
}

int scaler_vector_conv(scaler_vector *a, const scaler_vector *b) {
  // The product is complete before the swap, so both arguments may be the same vector.
  return replace(a, Vector(scaler_vector_convolved(a, b)));
}

void scaler_vector_dump(const scaler_vector *a) {
  constexpr int kColumns = 60;
  // Starting from 0 keeps zero within the range of the graph: for 0.25, 0.5, 0.25 the peak gets 60
  // blanks and its neighbours about 30.
  double min = 0, max = 0;
  for (int32_t i = 0; i < a->length; ++i) {
    min = std::min(min, a->coeff[i]);
    max = std::max(max, a->coeff[i]);
  }
  for (int32_t i = 0; i < a->length; ++i) {
    scaler_log(nullptr, SCALER_LOG_DETAIL, "%1.3f ", a->coeff[i]);
    // A vector of zeros gives NaN, and so no blanks.
    const int blanks = std::min(yra::saturate<int32_t>((a->coeff[i] - min) * kColumns / (max - min) + 0.5), kColumns);
    for (int k = 0; k < blanks; ++k) scaler_log(nullptr, SCALER_LOG_DETAIL, " ");
    scaler_log(nullptr, SCALER_LOG_DETAIL, "|\n");
  }
}

scaler_filter *scaler_filter_preset(int32_t verbose, float luma_blur, float chroma_blur, float luma_sharpen,
                                    float chroma_sharpen, float chroma_h_shift, float chroma_v_shift) {
  std::unique_ptr<scaler_filter, FreedBy<scaler_filter_free>> filter(makeBlock<scaler_filter>(1).release());
  if (!filter) return nullptr;
  *filter = {presetVector(luma_blur, luma_sharpen, 0), presetVector(luma_blur, luma_sharpen, 0),
             presetVector(chroma_blur, chroma_sharpen, chroma_h_shift),
             presetVector(chroma_blur, chroma_sharpen, chroma_v_shift)};
  // On this return the owner frees the vectors that were made; scaler_vector_free accepts the null
  // ones.
  if (!filter->luma_h || !filter->luma_v || !filter->chroma_h || !filter->chroma_v) return nullptr;
  if (verbose) {
    scaler_vector_dump(filter->chroma_h);
    scaler_vector_dump(filter->luma_h);
  }
  return filter.release();
}

void scaler_filter_free(scaler_filter *filter) {
  if (!filter) return;
  for (scaler_vector *vector : {filter->luma_h, filter->luma_v, filter->chroma_h, filter->chroma_v}) {
    scaler_vector_free(vector);
  }
  scaler_free(filter);
}
