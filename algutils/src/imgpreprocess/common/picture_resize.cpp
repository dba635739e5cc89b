// Resizes pictures plane by plane, fitting each source into its target and painting what stays
// free around it. resizePictures makes one Resize for each pair: its constructor settles the
// placement and the planes, prepare() makes the checks and reserves work memory, and only then may
// run() paint and resize. The resizer passed in supplies the functions, so the same steps serve
// bilinear and area mode. paint() also does the work of fill_image. Pairs before a failing one are
// already written.
#define ALG_LOG_TAG "vorpane"
#include <algorithm>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/letterbox.h"
#include "algutils/src/imgpreprocess/common/image.h"
#include "algutils/src/imgpreprocess/common/picture_walk.h"
#include "algutils/src/imgpreprocess/common/quad.h"

namespace {

using yra::Plane;
using yra::PlaneResizer;
using yra::Planes;
using yra::Region;
using yra::Where;

// The place of one picture in another.
struct Placement {
  // The source region is the whole source; the target region is the box that the resized source
  // covers.
  Region src, dst;
  bool leavesBorder;
};

Region wholeOf(const zqyra_pic_tag &pic) {
  return {0, 0, static_cast<int32_t>(pic.image_info.width), static_cast<int32_t>(pic.image_info.height)};
}

Placement place(const zqyra_pic_tag &src, const zqyra_pic_tag &dst, uint32_t mode) {
  const Region from = wholeOf(src), to = wholeOf(dst);
  const bool even = yra::pictureLayout(src.image_info.color_space).gridCols > 1;
  // Cross-multiplied in 64 bits, with no rounding: 1920x1080 to 640x360 gives 691200 on both
  // sides, so no border; to 640x640 it gives 1228800 against 691200, so a border is left if mode
  // is not 0.
  const bool sameShape = int64_t{to.height} * from.width == int64_t{to.width} * from.height;
  const bool leavesBorder = mode != 0 && !sameShape;
  // An empty source is not handed to letterbox(). With leavesBorder set, the target is then only
  // painted; else prepare() refuses the size.
  if (from.width <= 0 || from.height <= 0) return {from, to, leavesBorder};
  const yra::Letterbox box = yra::letterbox(mode, even, from.width, from.height, to.width, to.height);
  return {from, {box.x, box.y, box.width, box.height}, leavesBorder};
}

// Both directions need two samples in every plane.
bool sizesAreUsable(Where where, uint32_t srcSpace, uint32_t dstSpace, const Placement &at) {
  const int width = std::min(at.src.width, at.dst.width), height = std::min(at.src.height, at.dst.height);
  const long sizes[] = {at.src.width, at.src.height, at.dst.width, at.dst.height};
  const yra::PlaneLayout &layout = yra::pictureLayout(dstSpace);
  // Chroma has half the rows here, so 4 rows of luma leave it the 2 it needs. The target's space
  // is asked, because a gray target of a YUV source needs no chroma.
  const bool halfRows = layout.planes > 1 && layout.plane[1].rowDivisor == 2;
  if (halfRows && std::min(width, height) < 4) {
    ALG_LOG_ERR_AT(
        where,
        "src_cs:%d dst_cs:%d src width:%ld src height:%ld dst width:%ld dst height:%ld, must be greater than "
        "or equal to 4\n",
        srcSpace, dstSpace, sizes[0], sizes[1], sizes[2], sizes[3]);
    return false;
  }
  if (dstSpace == ZQYRA_COLORSPACE_I422 && (width < 4 || height < 2)) {
    ALG_LOG_ERR_AT(where,
                   "src_cs:%d dst_cs:%d src width:%ld src height:%ld dst width:%ld dst height:%ld, height must be "
                   "greater than or equal to 2, width must be greater than or equal to 4\n",
                   srcSpace, dstSpace, sizes[0], sizes[1], sizes[2], sizes[3]);
    return false;
  }
  if (std::min(width, height) < 2) {
    ALG_LOG_ERR_AT(
        where,
        "src_cs:%d dst_cs:%d src_width:%ld src_height:%ld dst_width:%ld dst_height:%ld, must be greater than "
        "or equal to 2\n",
        srcSpace, dstSpace, sizes[0], sizes[1], sizes[2], sizes[3]);
    return false;
  }
  return true;
}

// A colour's byte for each sample of the space; a byte without meaning is 0.
void paint(const zqyra_pic_tag &pic, uint32_t color) {
  const uint32_t space = pic.image_info.color_space;
  const Planes planes = yra::planesOf(pic, space, wholeOf(pic));
  for (int k = 0; k < planes.count; ++k) {
    const Plane &plane = planes.plane[k];
    const int pixelBytes = space == ZQYRA_COLORSPACE_YUYV ? 4 : plane.channels;
    uint8_t pixel[4] = {};
    for (int byte = 0; byte < pixelBytes; ++byte) {
      const int channel = yra::quad::contentOf(space, k, byte).channel;
      // The lowest byte of the colour is channel 0: 0x112233 gives 0x33, 0x22 and 0x11 for
      // channels 0, 1 and 2.
      pixel[byte] = channel < 0 ? 0 : color >> 8 * channel;
    }
    // With equal bytes it does not matter where a pixel ends, so the row is filled to
    // bytesTouched; otherwise only cols * channels bytes are written.
    const bool uniform = std::all_of(pixel, pixel + pixelBytes, [&](uint8_t byte) { return byte == pixel[0]; });
    const int bytes = uniform ? plane.bytesTouched : plane.cols * plane.channels;
    // Keeps a negative count from reaching memcpy, where it would become a huge size.
    if (plane.rows <= 0 || bytes <= 0) continue;
    for (int i = 0; i < bytes; ++i) plane.data[i] = pixel[i % pixelBytes];
    for (int y = 1; y < plane.rows; ++y) memcpy(plane.row(y), plane.data, bytes);
  }
}

class Resize {
 public:
  Resize(Where where, const zqyra_pic_tag &src, const zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param,
         const PlaneResizer &resizer)
      : where_(where),
        dst_(dst),
        param_(param),
        resizer_(resizer),
        at_(place(src, dst, param.is_fixed_scale)),
        srcSpace_(src.image_info.color_space),
        dstSpace_(dst.image_info.color_space),
        from_(yra::planesOf(src, srcSpace_, at_.src)),
        to_(yra::planesOf(dst, srcSpace_, at_.dst)) {
    // Both pictures are laid out in the source's space, so for a gray target the chroma planes
    // have to be left out by cutting the count to 1.
    if (yra::isGrayOfYuv(srcSpace_, dstSpace_)) from_.count = to_.count = 1;
  }

  // All that may fail.
  int prepare() const {
    if (!isOnlyBorder() && !sizesAreUsable(where_, srcSpace_, dstSpace_, at_)) return -1;
    const bool isYuyv = srcSpace_ == ZQYRA_COLORSPACE_YUYV;
    if (isYuyv && param_.resize_mode == ZQYRA_RESIZE_MODE_AREA) {
      ALG_LOG_ERR_AT(where_, "color_space YUYV not support resize_mode ZQYRA_RESIZE_MODE_AREA\n");
      return -1;
    }
    if (!yra::isKnownPicture(srcSpace_) || (isYuyv && !resizer_.resizeYuyv)) {
      ALG_LOG_ERR_AT(where_, "Not support color space:%d\n", dstSpace_);
      return -1;
    }
    // The target is asked apart from to_, since to_ follows the source's space while paint() goes
    // through the planes of the target's own.
    if (!from_.complete() || !to_.complete() || !yra::hasCpuPlanes(dst_)) {
      ALG_LOG_ERR_AT(where_, "picture without CPU address. src color:%d dst color:%d\n", srcSpace_, dstSpace_);
      return -2;
    }
    // Work memory for each plane is reserved before run() paints anything, so that a shortage
    // leaves the target untouched.
    for (int k = 0; k < from_.count && !isOnlyBorder(); ++k) {
      if (resizer_.reserve(plane(k), from_.plane[k].channels)) continue;
      ALG_LOG_ERR_AT(where_, "no work memory\n");
      return -1;
    }
    return 0;
  }

  void run() const {
    // The whole target is painted and the box is then overwritten by the resize, so the order
    // matters.
    if (at_.leavesBorder) paint(dst_, param_.fill_color);
    for (int k = 0; k < from_.count && !isOnlyBorder(); ++k) {
      if (srcSpace_ == ZQYRA_COLORSPACE_YUYV) {
        resizer_.resizeYuyv(plane(k));
      } else {
        resizer_.resize(plane(k), from_.plane[k].channels);
      }
    }
  }

 private:
  bool isOnlyBorder() const { return at_.leavesBorder && (at_.src.width <= 0 || at_.src.height <= 0); }

  yra::PlaneResize<uint8_t> plane(int k) const {
    const Plane &from = from_.plane[k], &to = to_.plane[k];
    return {from.data, size_t(from.cols), size_t(from.rows), from.stride,
            to.data,   size_t(to.cols),   size_t(to.rows),   to.stride};
  }

  Where where_;
  // This and the next two members are references, so the target, param and resizer must outlive
  // the object.
  const zqyra_pic_tag &dst_;
  const zqyra_image_resize_param_tag &param_;
  const PlaneResizer &resizer_;
  // Declared before from_ and to_ because members are initialised in this order, and both are
  // worked out from at_ and srcSpace_.
  Placement at_;
  uint32_t srcSpace_, dstSpace_;
  Planes from_, to_;
};

bool hasResizeMode(Where where, size_t mode) {
  if (mode <= ZQYRA_RESIZE_MODE_AREA) return true;
  ALG_LOG_ERR_AT(where, "resize_mode not support, support resize_mode [0,1], current resize_mode:%zu\n", mode);
  return false;
}

constexpr PlaneResizer kBilinear{yra::reserveBilinear, yra::resizeBilinear, yra::resizeBilinearYuyv};
constexpr PlaneResizer kArea{yra::reserveArea, yra::resizeArea, nullptr};

}  // namespace

namespace yra {

int resizePictures(Where where, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects, const zqyra_pic_tag *dst,
                   const zqyra_rect_tag *dstRects, int32_t num, const zqyra_image_resize_param_tag &param,
                   const PlaneResizer &resizer) {
  for (int32_t i = 0; i < num; ++i) {
    const zqyra_pic_tag from = unified(src[i], rectAt(srcRects, i)), to = unified(dst[i], rectAt(dstRects, i));
    const Resize resize(where, from, to, param, resizer);
    ALG_CHECK_STATUS(resize.prepare());
    resize.run();
  }
  return 0;
}

}  // namespace yra

int ZQYRA_ImageResizeExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                           const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                           const void * /*platform*/) {
  // Without param all fields are 0, so is_fixed_scale is off and no border is painted.
  const zqyra_image_resize_param_tag used = param ? *param : zqyra_image_resize_param_tag{};
  if (num > 0 && !hasResizeMode(YRA_HERE, used.resize_mode)) return -1;
  const PlaneResizer &resizer = used.resize_mode == ZQYRA_RESIZE_MODE_AREA ? kArea : kBilinear;
  return yra::resizePictures(YRA_HERE, src, src_rects, dst, dst_rects, num, used, resizer);
}

int ZQYRA_ImageResize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  return ZQYRA_ImageResizeExt_c(src, nullptr, dst, nullptr, num, nullptr, platform);
}

void Image_PlaneResizeCommon(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                             size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channels, size_t resize_mode) {
  // There is no result to answer with: an unknown mode is logged and dst stays as it was.
  if (!hasResizeMode(YRA_HERE, resize_mode)) return;
  const auto resize = resize_mode == ZQYRA_RESIZE_MODE_AREA ? ResizeArea : ResizeBilinear;
  resize(src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride, channels);
}

// The colour is read as paint() reads it, one byte for each channel of the space, which is why
// ZQYRA_ImageFill runs cvtColorValue before it gets here.
int fill_image(const zqyra_pic_tag *pic, uint32_t color) {
  switch (pic->image_info.color_space) {
    case ZQYRA_COLORSPACE_GRAY:
    case ZQYRA_COLORSPACE_I420:
    case ZQYRA_COLORSPACE_NV12:
    case ZQYRA_COLORSPACE_NV21:
    case ZQYRA_COLORSPACE_RGB24:
    case ZQYRA_COLORSPACE_BGR24:
    case ZQYRA_COLORSPACE_RGB24P:
    case ZQYRA_COLORSPACE_BGR24P:
      if (!yra::hasCpuPlanes(*pic)) {
        ALG_LOG_ERR("picture without CPU address. color:%d\n", pic->image_info.color_space);
        return -1;
      }
      paint(*pic, color);
      return 0;
    default:
      ALG_LOG_ERR("Not support color space:%d\n", pic->image_info.color_space);
      return -1;
  }
}
