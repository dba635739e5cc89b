/*
 * Copies, resizes or converts the region of one image into that of another, or does the last two
 * in turn. ScaleConvertSetup first boils the request down to a ScaleConvertParam, and the tables,
 * the resize and the alignment are checked before the planes are opened. The regions then become
 * Planes, on which the steps work without looking at the images again. When both a resize and a
 * conversion are due, a picture in memory kept by the thread lies between them. Refusals come
 * before the first write to the destination.
 */
#include "algutils/src/algutils/common/scale_convert/ScaleConvert.h"

#include <cstdio>
#include <cstring>
#include <iterator>

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/plane_resize.h"
#include "algutils/src/algutils/common/pixels/byte_rows.h"
#include "algutils/src/algutils/common/scale_convert/formats.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using namespace yra::scale_convert;

// ---- Words

constexpr const char *kScaleWords[] = {"default", "bilinear", "nearest", "bicubic", "area"};
// In the order of ScaleConvertCscMode, since an index here becomes csc_mode and picks the entry of
// func and of the range kernels.
constexpr const char *kCscWords[] = {"default", "from_jpeg", "to_jpeg"};

// One less than the index in kScaleWords, so both orders must change together: "nearest" is word 2
// and kNearest is 1.
enum ScaleMode : int32_t { kUnknownScale = -1, kBilinear, kNearest, kBicubic, kArea };

// Null is the first word; -1: none of them.
template <size_t N>
int indexOf(const char *word, const char *const (&words)[N]) {
  for (size_t i = 0; i < N; ++i) {
    if (!word || strcmp(word, words[i]) == 0) return static_cast<int>(i);
  }
  return -1;
}

// Answers -1 so that the checks can return the call itself.
template <size_t N>
int printWords(const char *const (&words)[N]) {
  for (const char *const word : words) printf("%s\t", word);
  printf("\n");
  return -1;
}

// ---- The request

constexpr int kMaxSide = 32767;

// In pixels of the full picture; a plane divides them by its own subsampling.
struct Rect {
  int32_t x, y, width, height;
};

struct ScaleConvertParam {
  // Both point into ScaleConvertFormatTable, so comparing the pointers compares the formats.
  const ScaleConvertFormat *src_format, *dst_format;
  Rect src, dst;
  int32_t x_sub_max, y_sub_max;  // over both formats
  bool need_scale, need_convert;
  int32_t scale_mode, csc_mode;
};

// Null unless the table has the image's colour space, and the image a matrix for each plane.
const ScaleConvertFormat *findFormat(kepo_image_t image) {
  const auto code = static_cast<uint32_t>(KEPO_Image_ColorSpace(image));
  for (const ScaleConvertFormat &format : ScaleConvertFormatTable) {
    if (format.color_space == code) return KEPO_Image_MatrixNumber(image) == format.plane_num ? &format : nullptr;
  }
  return nullptr;
}

// False for a region off the grid of the format's chroma.
bool readRegion(kepo_image_t image, const ScaleConvertFormat &format, Rect &rect) {
  KEPO_Rect_t roi;
  if (KEPO_Image_GetROI(image, &roi) != 0) return false;
  // The lower right corner belongs to the region: columns 0 to 639 are 640 wide.
  rect = {roi.ul.x, roi.ul.y, roi.lr.x + 1 - roi.ul.x, roi.lr.y + 1 - roi.ul.y};
  const ScaleConvertFormat::Plane &grid = coarsestPlane(format);
  return rect.x % grid.x_sub == 0 && rect.width % grid.x_sub == 0 && rect.y % grid.y_sub == 0 &&
         rect.height % grid.y_sub == 0 && std::max(rect.width, rect.height) <= kMaxSide;
}

int ScaleConvertSetup(kepo_image_t src, kepo_image_t dst, const char *scale_mode, const char *csc_mode,
                      ScaleConvertParam *param) {
  ScaleConvertParam &p = *param;
  p.src_format = findFormat(src);
  p.dst_format = findFormat(dst);
  if (!p.src_format || !p.dst_format) return -1;
  if (!readRegion(src, *p.src_format, p.src) || !readRegion(dst, *p.dst_format, p.dst)) return -1;
  p.x_sub_max = std::max(coarsestPlane(*p.src_format).x_sub, coarsestPlane(*p.dst_format).x_sub);
  p.y_sub_max = std::max(coarsestPlane(*p.src_format).y_sub, coarsestPlane(*p.dst_format).y_sub);

  // The first two words mean the same.
  const bool isKnown = algutils::CheckScaleMode(scale_mode) == 0;
  // "default" gives -1 and is raised to kBilinear. An unknown word is kept as kUnknownScale, for
  // it matters only if the sizes turn out to differ.
  p.scale_mode = isKnown ? std::max(indexOf(scale_mode, kScaleWords) - 1, 0) : kUnknownScale;
  // Holds also where no resize follows. ScaleConvert answers -1 for this -6.
  if (p.scale_mode == kBicubic && std::min({p.src.width, p.src.height, p.dst.width, p.dst.height}) < 4) return -6;
  if (p.scale_mode == kArea && (p.dst.width > p.src.width || p.dst.height > p.src.height)) return -1;
  if (algutils::CheckCscMode(csc_mode) != 0) return -1;
  p.csc_mode = indexOf(csc_mode, kCscWords);

  p.need_scale = p.src.width != p.dst.width || p.src.height != p.dst.height;
  // One format on both sides still needs work when the range changes.
  p.need_convert = p.src_format != p.dst_format || p.csc_mode != SCALE_CONVERT_CSC_DEFAULT;
  if (p.need_scale && p.scale_mode == kUnknownScale) return -1;
  // Two YUYV pixels share their chroma in one group of four bytes, which an odd width would split.
  if (p.src_format->color_space == YUYV && p.src.width % 2 != 0) return -1;
  if (p.dst_format->color_space == YUYV && p.dst.width % 2 != 0) return -1;
  return 0;
}

// Null either when the table lacks the pair or when the pair lacks the mode; ScaleConvert then
// sees whether a change of range is enough.
ScaleConvertFunc findConverter(const ScaleConvertParam &p) {
  const int from = p.src_format->color_space, to = p.dst_format->color_space;
  for (const ScaleConvertPair &pair : ScaleConvertPairTable) {
    if (pair.src_cs == from && pair.dst_cs == to) return pair.func[p.csc_mode];
  }
  return nullptr;
}

// Whether the first plane is luma and all others are chroma.
bool hasYuvPlanes(const ScaleConvertFormat &format) {
  // YUYV is left out because its one plane mixes luma and chroma, while ConvertYuvRange picks one
  // kernel per plane.
  constexpr int kCodes[] = {YUV420, Y, YUV420SP, YUV420SP_VU, YUV444, YUV422, YUV440, YUV411, YUV410, YUV4X2};
  return std::count(std::begin(kCodes), std::end(kCodes), static_cast<int>(format.color_space)) != 0;
}

// Their channels are fields of a word, which a resize of bytes would tear apart.
bool hasWordPixels(const ScaleConvertFormat &format) {
  return format.color_space == ARGB1555 || format.color_space == PACKED16;
}

// The format in which the picture is resized.
const ScaleConvertFormat &resizedFormat(const ScaleConvertParam &p) {
  return hasWordPixels(*p.src_format) ? *p.dst_format : *p.src_format;
}

// ---- Planes

struct Planes {
  // A region in a given format; the pixels belong to the image or to the thread. Width and height
  // are in pixels, so with a subsampling of 2 x 2 a region of 640 x 360 has chroma of 320 x 180.
  const ScaleConvertFormat *format;
  int32_t width, height;
  uint8_t *ptrs[4] = {};
  int32_t strides[4] = {};

  int32_t cols(int p) const { return width / format->plane[p].x_sub; }
  int32_t rows(int p) const { return height / format->plane[p].y_sub; }
  int32_t rowBytes(int p) const { return cols(p) * format->plane[p].pixel_bytes; }
  uint8_t *row(int p, ptrdiff_t y) const { return ptrs[p] + y * strides[p]; }
};

// Announces the access. False also for an image whose planes do not hold the region as the format has it.
bool ScaleConvertGetPlanes(kepo_image_t image, yra::Access access, const Rect &rect, Planes &planes) {
  const yra::ImageView view = yra::openImage(image, access);
  if (view.count != planes.format->plane_num) return false;
  for (int p = 0; p < view.count; ++p) {
    const auto [x_sub, y_sub, pixel_bytes] = planes.format->plane[p];
    const yra::ImagePlane &plane = view.planes[p];
    const uint32_t sampleType = KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(KEPO_Image_Matrix(image, p)));
    const int left = rect.x / x_sub, top = rect.y / y_sub;
    if (plane.channels * KEPO_Matrix_ElementSizeFromType(sampleType) != pixel_bytes) return false;
    if (left + planes.cols(p) > plane.cols || top + planes.rows(p) > plane.rows) return false;
    // With x = 8, x_sub = 2 and pairs of 2 bytes, left is 4 and the region begins 8 bytes into the
    // row.
    planes.ptrs[p] = plane.row(top) + ptrdiff_t{left} * pixel_bytes;
    planes.strides[p] = static_cast<int32_t>(plane.step);
  }
  return true;
}

// The picture between a resize and a conversion. Its memory stays with the thread, so that frames allocate nothing.
bool ScaleConvertAllocPlanes(Planes &planes) {
  // The next call on this thread may hand out the same memory, so only one such picture can be in
  // use at a time.
  thread_local yra::WorkArray<uint8_t> memory;
  size_t offsets[5] = {};
  for (int p = 0; p < planes.format->plane_num; ++p) {
    // Planes follow one another without padding: 640 x 360 in YUV420 starts them at 0, 230400 and
    // 288000 and takes 345600 bytes.
    offsets[p + 1] = offsets[p] + static_cast<size_t>(planes.rowBytes(p)) * planes.rows(p);
  }
  uint8_t *const block = memory.get(offsets[planes.format->plane_num]);
  for (int p = 0; block && p < planes.format->plane_num; ++p) {
    planes.ptrs[p] = block + offsets[p];
    planes.strides[p] = planes.rowBytes(p);
  }
  return block != nullptr;
}

// ---- Steps

void ScaleConvertCopyPlanes(const Planes &src, const Planes &dst) {
  // Reached only when size and format agree, so the destination's row lengths fit the source too.
  for (int p = 0; p < dst.format->plane_num; ++p) {
    yra::pixels::copyRows(src.ptrs[p], src.strides[p], dst.ptrs[p], dst.strides[p], dst.rowBytes(p), dst.rows(p));
  }
}

// After it the resize cannot fail.
bool prepareResize(const ScaleConvertParam &param) {
  const ScaleConvertFormat &format = resizedFormat(param);
  // The resized format has word pixels only when both sides do, and then there is no format of
  // bytes to resize in.
  if (param.scale_mode != kBilinear || format.color_space == YUYV || hasWordPixels(format)) return false;
  // These carry sizes alone, to work out the planes; their pointers stay null.
  const Planes src{&format, param.src.width, param.src.height}, dst{&format, param.dst.width, param.dst.height};
  for (int p = 0; p < format.plane_num; ++p) {
    yra::PlaneResize<uint8_t> plane{};
    plane.dstWidth = dst.cols(p);
    plane.dstHeight = dst.rows(p);
    // Chroma counts as well: a 2 x 2 picture in YUV420 has a single sample in each chroma plane
    // and is refused.
    if (std::min({src.cols(p), src.rows(p), dst.cols(p), dst.rows(p)}) < 2) return false;
    if (!yra::reserveBilinear(plane, format.plane[p].pixel_bytes)) return false;
  }
  return true;
}

// Needs one format on both sides, and prepareResize before it, as it has no way to report a
// failure.
void resizePlanes(const Planes &src, const Planes &dst) {
  for (int p = 0; p < dst.format->plane_num; ++p) {
    ResizeBilinear_c(src.ptrs[p], src.cols(p), src.rows(p), src.strides[p], dst.ptrs[p], dst.cols(p), dst.rows(p),
                     dst.strides[p], dst.format->plane[p].pixel_bytes);
  }
}

int ConvertYuvRange(const Planes &src, const Planes &dst, int32_t csc_mode) {
  if (csc_mode < 0 || csc_mode >= SCALE_CONVERT_CSC_MODES) {
    ALG_LOG_WARN("ConvertYuvRange failed!\n");
    return -1;
  }
  for (int p = 0; p < dst.format->plane_num; ++p) {
    // Kernels 0 to 2 are for luma and 3 to 5 for chroma: mode 2 on plane 1 takes number 5.
    const ScaleConvertRangeFunc map = ScaleConvertRangeKernels[(p == 0 ? 0 : SCALE_CONVERT_CSC_MODES) + csc_mode];
    // The count is in bytes, so interleaved pairs of chroma need no case of their own.
    for (int y = 0; y < dst.rows(p); ++y) map(dst.row(p, y), src.row(p, y), dst.rowBytes(p));
  }
  return 0;
}

// Without a converter only the range changes.
int convertPlanes(const Planes &src, const Planes &dst, const ScaleConvertParam &param, ScaleConvertFunc convert) {
  if (!convert) return ConvertYuvRange(src, dst, param.csc_mode);
  uint8_t *from[4] = {}, *to[4] = {};
  // Source and destination have one size here. Stepping by the larger subsampling keeps the
  // divisions exact: with 2, the band at y = 4 starts at luma row 4 and chroma row 2.
  for (int y = 0; y < dst.height; y += param.y_sub_max) {
    for (int p = 0; p < src.format->plane_num; ++p) from[p] = src.row(p, y / src.format->plane[p].y_sub);
    for (int p = 0; p < dst.format->plane_num; ++p) to[p] = dst.row(p, y / dst.format->plane[p].y_sub);
    convert(from, src.strides, to, dst.strides, dst.width);
  }
  return 0;
}

// The picture between has the size of the side that is converted. YUV420 of 1280 x 720 reaches RGB
// of 640 x 360 through YUV420 of 640 x 360, but ARGB1555 goes through RGB of 1280 x 720.
int resizeAndConvert(const Planes &src, const Planes &dst, const ScaleConvertParam &param, ScaleConvertFunc convert) {
  const bool convertsFirst = hasWordPixels(*src.format);
  const Planes &sized = convertsFirst ? src : dst;
  Planes between{&resizedFormat(param), sized.width, sized.height};
  if (!ScaleConvertAllocPlanes(between)) return -1;
  if (!convertsFirst) {
    resizePlanes(src, between);
    return convertPlanes(between, dst, param, convert);
  }
  ALG_CHECK_STATUS(convertPlanes(src, between, param, convert));
  resizePlanes(between, dst);
  return 0;
}

}  // namespace

int algutils::CheckScaleMode(const char *scale_mode) {
  if (indexOf(scale_mode, kScaleWords) >= 0) return 0;
  // Null has passed as "default" above, so a real string is printed here.
  ALG_LOG_ERR("resize not support %s,only support:", scale_mode);
  return printWords(kScaleWords);
}

int algutils::CheckCscMode(const char *csc_mode) {
  if (indexOf(csc_mode, kCscWords) >= 0) return 0;
  ALG_LOG_ERR("cvt not support %s,only support:", csc_mode);
  return printWords(kCscWords);
}

int ScaleConvert(kepo_image_t src, kepo_image_t dst, const char *scale_mode, const char *csc_mode) {
  ScaleConvertParam param{};
  if (ScaleConvertSetup(src, dst, scale_mode, csc_mode, &param) != 0) return -1;
  if (param.need_scale && !prepareResize(param)) return -1;
  const ScaleConvertFunc convert = findConverter(param);
  const bool changesRangeOnly = param.src_format == param.dst_format && hasYuvPlanes(*param.src_format);
  if (param.need_convert && !convert && !changesRangeOnly) return -1;
  // The destination's own grid is not enough: RGB may be 641 wide, but a converter from YUV420
  // works on whole pairs of columns.
  if (param.dst.width % param.x_sub_max != 0 || param.dst.height % param.y_sub_max != 0) {
    ALG_LOG_WARN("check alignment!\n");
    return -1;
  }

  Planes from{param.src_format, param.src.width, param.src.height};
  Planes to{param.dst_format, param.dst.width, param.dst.height};
  // Opening comes after the checks that need no pixels, so that a request refused by them
  // announces no access.
  if (!ScaleConvertGetPlanes(src, yra::Access::read, param.src, from)) return -1;
  if (!ScaleConvertGetPlanes(dst, yra::Access::write, param.dst, to)) return -1;
  if (param.need_convert) return (param.need_scale ? resizeAndConvert : convertPlanes)(from, to, param, convert);
  (param.need_scale ? resizePlanes : ScaleConvertCopyPlanes)(from, to);
  return 0;
}
