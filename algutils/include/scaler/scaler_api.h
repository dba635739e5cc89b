// The scaler library's interface for whole pictures: one is resized into another and changes its format on the way.
//
// Opening makes every decision and takes all memory, so a picture allocates nothing. Other formats than yuv420p are
// converted to it before they are scaled, and from it afterwards. A handle belongs to one thread at a time.
#pragma once

#include <cstdint>

#include "algutils/include/scaler/formats.h"

// Sides are even and at most 32767. Unless only the format changes, the source is at least 4 wide, the destination 8.
struct SCALE_config {
  int32_t src_width, src_height, src_stride;  // the strides are only tested; those of the pictures hold
  int32_t dst_width, dst_height, dst_stride;
  int32_t flags;                   // the scaler's flag word
  int32_t src_format, dst_format;  // ScalerPixFmt
  int32_t y_only;                  // other than 0: only the luma of yuv420p or nv12
};
static_assert(sizeof(SCALE_config) == 40);

struct SCALE_picture {
  uint8_t *plane[4];
  int32_t stride[4];  // pixels of a packed format, else bytes
};

struct SCALE_handle;

struct scale_plane_set {
  uint8_t *plane[4];
  int32_t line_size[4];  // bytes
};

extern "C" {

// Null after a line in the log or on the standard output.
SCALE_handle *SCALE_open(const SCALE_config *config);
// 0, or -1 with the destination untouched. A handle with y_only clears planes and strides 1 and 2 of its record.
int SCALE_process(SCALE_handle *handle, const SCALE_picture *src, SCALE_picture *dst);
// Null is ignored.
void SCALE_close(SCALE_handle *handle);

// Three strides of argb, bgra, rgb24, rgb565, rgb555 or yuyv422, in place; those of other formats stay.
void scale_stride_to_bytes(int32_t format, int32_t stride[3]);
void scale_stride_to_pixels(int32_t format, int32_t stride[3]);

// Lays a picture without gaps over the buffer, which may be null, and answers its bytes; -1 for a format without a
// layout or a size that is negative or too large, and then the planes are null.
int scale_plane_layout(scale_plane_set *set, uint8_t *buffer, int32_t format, int32_t width, int32_t height);
int scale_plane_bytes(int32_t format, int32_t width, int32_t height);
// 0, or -1 with the record cleared.
int scale_plane_alloc(scale_plane_set *set, int32_t format, int32_t width, int32_t height);
void scale_plane_release(scale_plane_set *set);

}  // extern "C"
