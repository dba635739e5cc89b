// The scaler: a context fixes the sizes, formats and filters of one resize, and pictures go through it in slices.
//
//   scaler_context *context = scaler_context_create(1920, 1080, SCALER_FMT_YUV420P, 1280, 720, SCALER_FMT_NV12,
//                                                   zq_bicubic, nullptr, nullptr, nullptr);
//   const int rows = scaler_scale_slice(context, src, src_stride, 0, 1080, dst, dst_stride);  // 720
//   scaler_context_free(context);
//
// Source rows are filtered horizontally into rings of lines; a destination row is the vertical filter over a window of
// them. Strides count bytes. A context belongs to one thread at a time. Refusals go to the scaler's log.
#pragma once

#include <cstdint>

#include "algutils/include/scaler/formats.h"
#include "algutils/include/scaler/utils.h"
#include "algutils/include/scaler/vectors.h"

// The flag word. Without a kind of filter it means zq_bilinear. Bits 16 and 17 halve the rows of the source's chroma so
// many times more.
enum : uint32_t {
  zq_fast_bilinear = 0x1,
  zq_bilinear = 0x2,
  zq_bicubic = 0x4,        // parameters B and C: 0 and 0.6
  zq_raised_cosine = 0x8,  // parameter: the exponent, 1
  zq_nearest = 0x10,
  zq_area = 0x20,
  zq_cubic_linear = 0x40,
  zq_gauss = 0x80,  // parameter: the steepness, 3
  zq_sinc = 0x100,
  zq_lanczos = 0x200,  // parameter: the lobes, 3
  zq_spline = 0x400,
  zq_verbose = 0x1000,
  zq_wide_chroma_out = 0x2000,
  zq_wide_chroma_in = 0x4000,
  zq_even_taps = 0x40000,
  zq_simd_a = 0x80000000,
  zq_simd_b = 0x20000000,
  zq_simd_c = 0x40000000,
  zq_simd_d = 0x10000000,
  zq_simd_e = 0x1000000,
};

struct scaler_option {
  const char *name, *help;
  int32_t offset;  // of the value in the context
  int32_t type;    // 0: the flag word; 128: a constant of it
  double default_value, minimum, maximum;
  int32_t flags;
  const char *unit;
};

struct scaler_option_class {
  const char *class_name;
  const char *(*item_name)(void);
  const scaler_option *option;
};

struct scaler_context;

// Works on the source rows from slice_y on, at which the source planes begin; those of the destination begin at its
// first row. Answers the rows written. It may change the source's planes and strides.
typedef int (*scaler_slice_fn)(scaler_context *context, const uint8_t *src[], int32_t src_stride[], int32_t slice_y,
                               int32_t slice_h, uint8_t *const dst[], const int32_t dst_stride[]);

struct scaler_context {
  template <class T>
  using Block = yra::scaler::Block<T>;

  uint32_t flags;
  const scaler_option_class *option_class;
  scaler_slice_fn scale_fn;
  int32_t y_only;  // the caller may set it: chroma is neither read nor written

  int32_t src_format, dst_format;  // formats of the full range have become their twins
  int32_t src_width, src_height, dst_width, dst_height;
  int32_t chroma_src_width, chroma_src_height, chroma_dst_width, chroma_dst_height;
  int32_t chroma_src_h_shift, chroma_src_v_shift;  // the latter includes chroma_v_drop
  int32_t chroma_mid_h_shift, chroma_mid_v_shift;  // of the lines in the ring
  int32_t chroma_dst_h_shift, chroma_dst_v_shift;
  int32_t chroma_v_drop;
  int32_t luma_x_step, chroma_x_step, luma_y_step, chroma_y_step;  // source samples for each one written, in 16.16
  int32_t fast_h_ok;

  // For each destination sample a row of coefficients, and the source sample at which it begins.
  double filter_param[2];
  Block<int16_t> h_luma_coeffs, h_luma_pos, h_chroma_coeffs, h_chroma_pos;
  Block<int16_t> v_luma_coeffs, v_luma_pos, v_chroma_coeffs, v_chroma_pos;
  int32_t h_luma_taps, h_chroma_taps, v_luma_taps, v_chroma_taps;

  // Source row r is the line at entry r % size of its ring. Entries i and i + size are the same line, so that a window
  // never wraps. A line holds samples times 128; one of chroma holds U, then V.
  Block<int16_t *> luma_ring, chroma_ring;
  Block<int16_t> luma_lines, chroma_lines;
  int32_t luma_ring_size, chroma_ring_size;
  Block<uint8_t> convert_buffer;  // a source row as planar YUV

  // From slice to slice.
  int32_t slice_direction;  // 0 before the first; 1: top-down; -1: bottom-up
  int32_t last_luma_row, last_chroma_row;
  int32_t next_dst_row;

  // A pixel of RGB is the sum of the entries at its luma in three tables, which its chroma chooses.
  Block<uint8_t> rgb_table_block;
  const uint8_t *red_by_v[256], *green_by_u[256], *blue_by_u[256];
  int32_t green_offset_by_v[256];  // bytes
  int32_t contrast, brightness, saturation;
  int32_t yuv_inv_coeffs[4], yuv_coeffs[4];
  int32_t src_full_range, dst_full_range;
};

extern "C" {

extern const scaler_option zq_scaler_flags[21];
extern const scaler_option_class scaler_class;
const char *scaler_class_name(void);

// By colour standard: V to red, U to blue, U to green and V to green, in 16.16. Rows 0 and 1 are BT.709, 4 is FCC, 7 is
// SMPTE 240M, the others are BT.601.
extern const int32_t scaler_coeff_table[8][4];

// The filters and the two parameters may be null; a parameter of NaN has its default. Null for a source narrower than
// 4, a destination narrower than 8, a side above 32767, formats or flags that the scaler lacks, and without memory.
scaler_context *scaler_context_create(int32_t src_width, int32_t src_height, int32_t src_format, int32_t dst_width,
                                      int32_t dst_height, int32_t dst_format, uint32_t flags,
                                      const scaler_filter *src_filter, const scaler_filter *dst_filter,
                                      const double *param);
void scaler_context_free(scaler_context *context);
// The old context when the arguments are its own fields, filter_param by address; else it is freed and a new one made.
scaler_context *scaler_context_reuse(scaler_context *old, int32_t src_width, int32_t src_height, int32_t src_format,
                                     int32_t dst_width, int32_t dst_height, int32_t dst_format, uint32_t flags,
                                     const scaler_filter *src_filter, const scaler_filter *dst_filter,
                                     const double *param);

// Reads three planes and strides of each picture, and answers the rows that this slice has completed. The first slice
// of a context begins or ends the picture, and so fixes the direction for good. 0 for a slice that is refused.
int scaler_scale_slice(scaler_context *context, const uint8_t *const src[], const int32_t src_stride[], int32_t slice_y,
                       int32_t slice_h, uint8_t *const dst[], const int32_t dst_stride[]);

// For destinations of RGB; contrast and saturation are in 16.16. -1 for others, without memory, and when the tables
// would be too long: then the old details hold.
int scaler_set_colour_details(scaler_context *context, const int32_t inv_coeffs[4], int32_t src_full_range,
                              const int32_t coeffs[4], int32_t dst_full_range, int32_t brightness, int32_t contrast,
                              int32_t saturation);
int scaler_get_colour_details(scaler_context *context, int32_t **inv_coeffs, int32_t *src_full_range, int32_t **coeffs,
                              int32_t *dst_full_range, int32_t *brightness, int32_t *contrast, int32_t *saturation);

// Converts slices of yuv420p or yuv422p to the context's destination format without scaling, in whole blocks of 8
// pixels (of 4 for 24 and 32 bits). Doubles the caller's chroma strides of yuv422p. Null for a format without one.
scaler_slice_fn rgb_slice_converter_for(scaler_context *context);

// One direction of a resize: dst_size + 1 rows of *taps coefficients that sum to the unity, and their positions. The
// arrays are the caller's, for scaler_free. With more taps than source samples, those beyond the source are 0. -1 for
// more than 255 taps, a row that sums to 0, and without memory.
int scaler_build_filter(int16_t **coeffs, int16_t **pos, int32_t *taps, int32_t step, int32_t src_size,
                        int32_t dst_size, int32_t alignment, int32_t unity, uint32_t flags,
                        const scaler_vector *src_vector, const scaler_vector *dst_vector, const double *param);

// Samples times 128, of coefficients that sum to 16384. What overshoots 16 bits is saturated.
void scaler_h_filter(int16_t *out, int32_t width, const uint8_t *in, const int16_t *coeffs, const int16_t *pos,
                     int32_t taps);

}  // extern "C"
