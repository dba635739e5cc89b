// The checks of pictures, and regions as pictures of their own.
#define ALG_LOG_TAG "vorpane"
#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using Info = zqyra_image_info_tag;

constexpr int32_t asSigned(uint32_t value) {
  return static_cast<int32_t>(value);
}

bool hasSize(const Info &info) {
  return asSigned(info.width) > 0 && asSigned(info.height) > 0;
}

// Where pixels share their chroma, sizes keep to its grid. A row of YUYV may end in half a pair.
bool keepsToGrid(const Info &info) {
  const yra::PlaneLayout &layout = yra::pictureLayout(info.color_space);
  const bool cols = info.color_space == ZQYRA_COLORSPACE_YUYV || info.width % layout.gridCols == 0;
  return cols && info.height % layout.gridRows == 0;
}

bool strideHoldsRow(const Info &info) {
  const int64_t end = int64_t{info.start_x} + info.width;
  return end * yra::pixelBytes(info.color_space) <= asSigned(info.stride);
}

bool strideHoldsChroma(const Info &info) {
  const yra::PlaneShape &chroma = yra::pictureLayout(info.color_space).plane[1];
  const int64_t end = int64_t{info.start_x} + info.width;
  return chroma.colDivisor < 2 || end / chroma.colDivisor * chroma.channels <= asSigned(info.uv_stride);
}

bool hasAnyPlanes(const zqyra_pic_tag &pic) {
  return yra::hasCpuPlanes(pic) || check_buffer_addr(&pic, &pic.buffer_addr2);
}

yra::Region regionOf(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect) {
  const Info &info = pic.image_info;
  yra::Region region{info.start_x, info.start_y, asSigned(info.width), asSigned(info.height)};
  if (rect) region = {rect->ul.x, rect->ul.y, rect->lr.x - rect->ul.x + 1, rect->lr.y - rect->ul.y + 1};
  const yra::PlaneLayout &layout = yra::pictureLayout(info.color_space);
  const int32_t cols = -layout.gridCols, rows = -layout.gridRows;  // masks: the grid's steps are powers of two
  return {region.x & cols, region.y & rows, region.width & cols, region.height & rows};
}

}  // namespace

bool check_buffer_addr(const zqyra_pic_tag *pic, const zqyra_pic_addr_tag *addresses) {
  const int planes = Image_Plane(pic);
  if (planes > 0 && !addresses->addr1) return false;
  if (planes > 1 && !addresses->addr2) return false;
  return planes < 3 || addresses->addr3;
}

int image_valid_check(const zqyra_pic_tag *src, const zqyra_pic_tag *dst) {
  if (!src || !dst) {
    ALG_LOG_ERR("Null error. src_image:%p dst_image:%p\n", src, dst);
    return -2;
  }
  const Info &s = src->image_info, &d = dst->image_info;
  if (s.color_space >= ZQYRA_COLORSPACE_NR || d.color_space >= ZQYRA_COLORSPACE_NR) {
    ALG_LOG_ERR("not support color. src_color:%d dst_color:%d\n", s.color_space, d.color_space);
    return -3;
  }
  if (!hasSize(s) || !hasSize(d)) {
    ALG_LOG_ERR("invalid size. src:[%dx%d] dst:[%dx%d]\n", s.width, s.height, d.width, d.height);
    return -4;
  }
  if (!keepsToGrid(s)) {
    ALG_LOG_ERR("width/height must be even. src: [%dx%d] with color space: %d\n", s.width, s.height, s.color_space);
    return -4;
  }
  if (!keepsToGrid(d)) {
    ALG_LOG_ERR("width/height must be even. dst: [%dx%d] with color space: %d\n", d.width, d.height, d.color_space);
    return -4;
  }
  if (s.start_x < 0 || s.start_y < 0 || d.start_x < 0 || d.start_y < 0) {
    ALG_LOG_ERR("invalid start point. src xy:[%d, %d] dst xy:[%d ,%d]\n", s.start_x, s.start_y, d.start_x, d.start_y);
    return -5;
  }
  if (!strideHoldsRow(s) || !strideHoldsRow(d)) {
    ALG_LOG_ERR("invalid stride. width,stride,start_x src:[%d,%d,%d] dst:[%d,%d,%d]\n", s.width, s.stride, s.start_x,
                d.width, d.stride, d.start_x);
    return -5;
  }
  if (!strideHoldsChroma(s) || !strideHoldsChroma(d)) {
    ALG_LOG_ERR("invalid uv_stride. src_uv_stride:%d dst_uv_stride:%d\n", s.uv_stride, d.uv_stride);
    return -5;
  }
  if (!hasAnyPlanes(*src)) {
    const zqyra_pic_addr_tag &cpu = src->buffer_addr1;
    ALG_LOG_ERR("invalid src buffer. color:%d buffer:[%p %p %p]\n", s.color_space, cpu.addr1, cpu.addr2, cpu.addr3);
    return -2;
  }
  if (!hasAnyPlanes(*dst)) {
    const zqyra_pic_addr_tag &cpu = dst->buffer_addr1, &phys = dst->buffer_addr2;
    ALG_LOG_ERR("invalid dst buffer. color:%d buffer1:[%p %p %p] buffer2:[%p %p %p]\n", d.color_space, cpu.addr1,
                cpu.addr2, cpu.addr3, phys.addr1, phys.addr2, phys.addr3);
    return -2;
  }
  return 0;
}

int convert_to_unified_image(const zqyra_pic_tag *in, const zqyra_rect_tag *rect, zqyra_pic_tag *out) {
  if (!in || !out) {
    ALG_LOG_ERR("image is null\n");
    return -1;
  }
  const yra::Region region = regionOf(*in, rect);
  zqyra_pic_tag unified = *in;
  unified.buffer_addr1 = unified.buffer_addr2 = {};
  Image_GetPlaneAddr(in, region.x, region.y, &unified.buffer_addr1);
  Image_GetPlaneAddr_HW(in, region.x, region.y, &unified.buffer_addr2);
  unified.image_info.start_x = unified.image_info.start_y = 0;
  unified.image_info.width = region.width;
  unified.image_info.height = region.height;
  *out = unified;
  return 0;
}

int unify_image_in_place(zqyra_pic_tag *pic, const zqyra_rect_tag *rect) {
  pic->image_info.start_x = pic->image_info.start_y = 0;
  return convert_to_unified_image(pic, rect, pic);
}
