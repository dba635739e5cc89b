// Pictures on the chip's image engines: resize, copies, dilation and erosion.
//
// An engine works on physical memory, and the caller has announced its accesses. What an engine cannot do is refused
// with -1 before it starts, so that the caller may have the CPU do it; print level 4 tells why. NUE2 and IVE test a
// whole array first. Where an engine fails, the entries before are done. Any thread may call these.
//
// Regions are {left, top, right, bottom} within their picture, both corners included; null stands for whole pictures.
// Those of resizes and of pictures with chroma begin at even places.
#pragma once

#include <cstddef>
#include <cstdint>

#include "sdk/include/zqyra_kmt.h"

typedef int16_t nvt_roi_t[4];

// Rows of elements.
struct nvt_data_2d_s {
  void *virt;
  uint64_t phys;
  int32_t cols;
  int32_t rows;
  int32_t step;  // bytes
  int32_t element_size;
};
static_assert(sizeof(nvt_data_2d_s) == 32);
static_assert(offsetof(nvt_data_2d_s, element_size) == 28);

extern "C" {

// NV12 or gray, the same on both sides. Also answers the failure of the engine.
int ImageResizeNue2_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                        const nvt_roi_t *dst_roi, uint32_t num);
// Whether the engine can resize the one into the other. scaleup_flag: it makes a side longer.
int NUE2_ResizeCheckParam(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t scaleup_flag);

// NV12, NV21 or gray; both sides have the same size.
int ImageCopyIve_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                     const nvt_roi_t *dst_roi, uint32_t num);
int Data2DCopy_Ive(const nvt_data_2d_s *src, const nvt_data_2d_s *dst, int32_t num);
// Two gray pictures of one size that do not overlap, with a mask of 5 x 5 elements.
int IVE_ImageProc_DilateErode(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, const uint8_t *mask,
                              int32_t is_dilate);

// NV12 or gray. The destination's region tells where the source's goes.
int ImageCopyGfx_ROI(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst,
                     const nvt_roi_t *dst_roi, uint32_t num);
// The chip's pixel format of a zqyra_colorspace_e; 0: there is none.
uint32_t ImageGetHDPXLFMT(uint32_t color_space);

}  // extern "C"

namespace nvt {

// The tests of ImageResizeNue2_ROI and IVE_ImageProc_DilateErode alone, for callers that must know before they write.
int checkResizes(const zqyra_pic_tag *src, const nvt_roi_t *src_roi, const zqyra_pic_tag *dst, const nvt_roi_t *dst_roi,
                 uint32_t num);
int checkDilateErode(const zqyra_pic_tag &src, const zqyra_pic_tag &dst);

}  // namespace nvt
