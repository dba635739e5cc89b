// The checks of pictures, and regions as pictures of their own.
#define ALG_LOG_TAG "vorpane"
#include "algutils/include/alg_log.h"
#include "algutils/src/imgpreprocess/common/image.h"

namespace {

using Info = zqyra_image_info_tag;

// Sizes and strides are stored unsigned. Read as signed, a value from 2^31 up turns negative and
// fails the comparisons below.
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
  // Summed in 64 bits, so a large start_x cannot overflow. The stride must also cover the pixels
  // left of the region: start_x 10 and width 100 in RGB24 need 110 * 3 = 330 bytes.
  const int64_t end = int64_t{info.start_x} + info.width;
  return end * yra::pixelBytes(info.color_space) <= asSigned(info.stride);
}

bool strideHoldsChroma(const Info &info) {
  const yra::PlaneShape &chroma = yra::pictureLayout(info.color_space).plane[1];
  const int64_t end = int64_t{info.start_x} + info.width;
  // Chroma of full width has no stride of its own to test. For NV12 with start_x 2 and width 6,
  // the row ends at 8 / 2 * 2 = 8 bytes.
  return chroma.colDivisor < 2 || end / chroma.colDivisor * chroma.channels <= asSigned(info.uv_stride);
}

bool hasAnyPlanes(const zqyra_pic_tag &pic) {
  return yra::hasCpuPlanes(pic) || check_buffer_addr(&pic, &pic.buffer_addr2);
}

// On the grid of the chroma.
yra::Region regionOf(const Info &info) {
  const yra::PlaneLayout &layout = yra::pictureLayout(info.color_space);
  // Masks: the grid's steps are powers of two. Of code 2 the pixels are not known.
  const int32_t cols = info.color_space == 2 ? -1 : -layout.gridCols, rows = -layout.gridRows;
  // Start and size are each rounded down. On a grid of 2, x = 5 with width 7 becomes x = 4 with
  // width 6; a mask of -1 changes nothing.
  return {info.start_x & cols, info.start_y & rows, asSigned(info.width) & cols, asSigned(info.height) & rows};
}

}  // namespace

namespace yra {

// The lower right corner belongs to the rectangle, hence the strict comparison with the size.
bool isWithin(const zqyra_rect_tag &rect, const zqyra_pic_tag &pic) {
  return rect.ul.x >= 0 && rect.ul.x <= rect.lr.x && rect.lr.x < asSigned(pic.image_info.width) &&  //
         rect.ul.y >= 0 && rect.ul.y <= rect.lr.y && rect.lr.y < asSigned(pic.image_info.height);
}

// Replaces the start instead of adding to it, and leaves the addresses alone. Both corners count:
// 10 to 19 is a width of 10.
zqyra_pic_tag narrowed(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect) {
  zqyra_pic_tag part = pic;
  if (!rect) return part;
  part.image_info.start_x = rect->ul.x;
  part.image_info.start_y = rect->ul.y;
  part.image_info.width = rect->lr.x - rect->ul.x + 1;
  part.image_info.height = rect->lr.y - rect->ul.y + 1;
  return part;
}

// Moves the region's offset out of start_x and start_y and into the addresses; the strides stay,
// so rows are still found. Both address sets are cleared first, so one that cannot be worked out
// stays null instead of pointing at the old origin.
zqyra_pic_tag unified(const zqyra_pic_tag &pic, const zqyra_rect_tag *rect) {
  const Region region = regionOf(narrowed(pic, rect).image_info);
  zqyra_pic_tag part = pic;
  part.buffer_addr1 = part.buffer_addr2 = {};
  Image_GetPlaneAddr(&pic, region.x, region.y, &part.buffer_addr1);
  Image_GetPlaneAddr_HW(&pic, region.x, region.y, &part.buffer_addr2);
  part.image_info.start_x = part.image_info.start_y = 0;
  part.image_info.width = region.width;
  part.image_info.height = region.height;
  return part;
}

}  // namespace yra

bool check_buffer_addr(const zqyra_pic_tag *pic, const zqyra_pic_addr_tag *addresses) {
  const int planes = Image_Plane(pic);
  if (planes > 0 && !addresses->addr1) return false;
  if (planes > 1 && !addresses->addr2) return false;
  return planes < 3 || addresses->addr3;
}

// The order matters: the colour space is checked before its layout is looked up, and the size
// before the grid, as 0 would pass as a multiple of 2. The stride checks rely on starts that are
// not negative. Results are -2 for null pictures or planes, -3 for the colour space, -4 for sizes,
// -5 for starts and strides.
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

// The result is complete before it is assigned, so in and out may be the same picture.
int convert_to_unified_image(const zqyra_pic_tag *in, const zqyra_rect_tag *rect, zqyra_pic_tag *out) {
  if (!in || !out) {
    ALG_LOG_ERR("image is null\n");
    return -1;
  }
  *out = yra::unified(*in, rect);
  return 0;
}

// Clearing the start matters when rect is null: the region then begins at 0 and the addresses are
// not moved by the old start. With a rect, narrowed replaces the start anyway. pic must not be
// null.
int unify_image_in_place(zqyra_pic_tag *pic, const zqyra_rect_tag *rect) {
  pic->image_info.start_x = pic->image_info.start_y = 0;
  return convert_to_unified_image(pic, rect, pic);
}
