// Short vectors with which a caller blurs, sharpens or shifts what the scaler's filters give.
//
// New vectors and filters are the caller's, and null without memory. Operations in place answer 0, or -1 without
// memory, and then leave the vector as it was.
#pragma once

#include <cstdint>

// Its centre is at (length - 1) / 2.
struct scaler_vector {
  double *coeff;
  int32_t length;
};

// Each may be null.
struct scaler_filter {
  scaler_vector *luma_h, *luma_v, *chroma_h, *chroma_v;
};

extern "C" {

// Null for a length below 1.
scaler_vector *scaler_vector_fill(int32_t length, double value);
scaler_vector *scaler_vector_unit(void);
// A Gaussian of the odd length next to width * quality, with a sum of 1. Null for a width that is not above 0.
scaler_vector *scaler_vector_gauss(double width, double quality);
scaler_vector *scaler_vector_copy(const scaler_vector *a);
scaler_vector *scaler_vector_convolved(const scaler_vector *a, const scaler_vector *b);
// Centre on centre.
scaler_vector *scaler_vector_summed(const scaler_vector *a, const scaler_vector *b);
void scaler_vector_free(scaler_vector *a);

double scaler_vector_total(const scaler_vector *a);
void scaler_vector_mul(scaler_vector *a, double factor);
// A vector whose sum is 0 stays as it is.
void scaler_vector_norm(scaler_vector *a, double target);
// Moves the coefficients toward the front; the vector grows at both ends.
int scaler_vector_offset(scaler_vector *a, int32_t shift);
int scaler_vector_add(scaler_vector *a, const scaler_vector *b);
int scaler_vector_sub(scaler_vector *a, const scaler_vector *b);
int scaler_vector_conv(scaler_vector *a, const scaler_vector *b);
// As a bar chart, to the scaler's log.
void scaler_vector_dump(const scaler_vector *a);

// A 0 leaves a step out. Verbose: the horizontal vectors are dumped.
scaler_filter *scaler_filter_preset(int32_t verbose, float luma_blur, float chroma_blur, float luma_sharpen,
                                    float chroma_sharpen, float chroma_h_shift, float chroma_v_shift);
void scaler_filter_free(scaler_filter *filter);

}  // extern "C"
