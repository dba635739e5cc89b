// The picture library: pictures are laid out, checked, resized, converted, copied, filled and made into a network's
// input.
//
// Results of functions that answer int: 0 success; -1 failure; -2 null arguments or missing planes; -3 unsupported or
// unequal colour spaces; -4 a size below 1, or an odd one where the colour space needs an even one; -5 a start point,
// stride or rectangle outside the picture. Functions over arrays of pictures stop at the first pair that fails: those
// before it are done, it and those after it are untouched.
//
// Entries without a suffix check their pictures first. Those with the suffix _c take pictures as they are, leave the
// checks to the caller, and take a null record as one of zeros. With a "platform" other than null,
// ZQYRA_ImageResize, ZQYRA_ImageConvert and their Ext forms run the NEON back end (img_preprocess_arm.h); all else runs
// the portable code.
//
// Any threads may work at once on different destinations. Work memory, the pictures between two steps included, stays
// with the thread that needed it until the thread ends, so that frames allocate nothing once it is warm.
//
// Pictures come from the initialisers below: here a uv_stride of 0 does not mean that it follows from the stride.
// Rectangles run parallel to pictures; a null array means none, and a rectangle replaces a picture's own start and
// size.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "algutils/include/records/network.h"
#include "sdk/include/zqyra_kmt.h"

// The planes of the pixel at column x and row y, and the addresses of its channels in them: R, G, B or Y, U, V.
typedef void (*pixel_addr_func)(uint8_t *const planes[3], const uint32_t strides[3], int32_t x, int32_t y,
                                uint8_t *out[3]);
typedef void (*channel_addr_func)(uint8_t *const pixel[3], uint8_t *out[3]);

struct cs_base_info {
  uint32_t id;       // zqyra_colorspace_e
  const char *name;  // may be null, as may the functions
  uint32_t planes;
  uint32_t channels;
  uint32_t is_yuv;
  pixel_addr_func pixel_addr;
  channel_addr_func channel_addr;
};

// mem_flags of new pictures: this value takes the memory to which the record already points; else these bits.
enum : uint32_t {
  ZQYRA_IMAGE_MEM_GIVEN = 0xFFFFFFFF,
  ZQYRA_IMAGE_MEM_PLATFORM = 1u << 0,  // with a physical address; else CPU memory
  ZQYRA_IMAGE_MEM_PRIVATE = 1u << 16,  // an allocation of its own instead of a block of the common pool
};

enum : int32_t { ZQYRA_RESIZE_MODE_BILINEAR = 0, ZQYRA_RESIZE_MODE_AREA = 1 };

// Converts a region of width x height pixels. Planes begin at the region's first pixel; those that a colour space lacks
// are not looked at. Planes of RGB have equal strides. The record tells the csc mode; a mode that the conversion lacks
// is logged, and answers 0 too.
typedef int (*cvt_cs_func)(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
                           const uint32_t dstStrides[3], int32_t width, int32_t height,
                           const zqyra_image_resize_param_tag *param);
// The same with a bilinear resize in one pass.
typedef int (*cvt_cs_resize_func)(const uint8_t *const src[3], const uint32_t srcStrides[3], uint8_t *const dst[3],
                                  const uint32_t dstStrides[3], uint32_t srcWidth, uint32_t srcHeight,
                                  uint32_t dstWidth, uint32_t dstHeight, const zqyra_image_resize_param_tag *param);

struct zqyra_image_cnnpre_param_tag {
  uint32_t size;
  uint32_t mean_mode;       // 1: the first mean for all channels; 2: one mean each; else none
  const float *mean_value;  // R, G, B
  uint32_t norm_mode;       // 1: 1/255; 2: 1/128; 3: the first value for all channels; 4: one value each; else 1.0
  // Work memory for the resized and the converted picture, each with its sizes rounded up to even; may be null.
  void *resize_buffer;
  void *convert_buffer;
  uint32_t fixed_scale;                           // holds without csc_param: 1 keeps the shape, centred on grey
  const zqyra_image_resize_param_tag *csc_param;  // may be null
  const float *norm_value;                        // R, G, B
  uint32_t dest_data_type;  // 2: 8 bits, as prepared; 3: fixed point with 12 fraction bits; else float
  uint32_t reserved[15];
};
static_assert(sizeof(zqyra_image_cnnpre_param_tag) == 128);
static_assert(offsetof(zqyra_image_cnnpre_param_tag, fixed_scale) == 40);
static_assert(offsetof(zqyra_image_cnnpre_param_tag, dest_data_type) == 64);

enum : int32_t { ZQYRA_IMAGE_REGION_MAX = 10 };

// Rectangles, each of 4 points: upper left, upper right, lower right, lower left, all within it.
struct zqyra_image_region_tag {
  int32_t region_nr;
  struct {
    int32_t point_num;
    zqyra_point_tag point[30];
  } region[ZQYRA_IMAGE_REGION_MAX];
};
static_assert(sizeof(zqyra_image_region_tag) == 1244);

struct zqyra_image_version_tag {
  uint32_t version;
  uint32_t revision;
  char name[32];
  char build_date[32];
  char build_time[32];
};
static_assert(sizeof(zqyra_image_version_tag) == 104);

extern "C" {

// ---- Colour spaces

int Image_GetBaseInfo(uint32_t color_space, const cs_base_info **out);
uint32_t Image_Channel(const zqyra_pic_tag *pic);  // 0: unknown colour space
int Image_Plane(const zqyra_pic_tag *pic);         // -1: unknown colour space
const char *Image_CSName(uint32_t color_space);    // may be null
uint32_t Image_CSFromName(const char *name);       // ZQYRA_COLORSPACE_NR: unknown

// ---- Layout. Unknown colour spaces are logged and give 0 everywhere.

// Strides of the planes; the array has four words, whatever the number of planes.
int Image_Stride(const zqyra_pic_tag *pic, uint32_t strides[4]);
// Bytes of a tightly packed picture.
uint32_t Image_CalSize(uint32_t color_space, uint32_t width, uint32_t height);
uint32_t ZQYRA_ImageCalSize(uint32_t width, uint32_t height, uint32_t color_space);
int Image_CalPlaneSize(const zqyra_pic_tag *pic, uint32_t *size0, uint32_t *size1, uint32_t *size2);
// Strides and plane distances of a new picture. offset1 leads from plane 0 to 1, offset2 from plane 1 to 2. Alignments
// are at least 1.
int Image_CalStride_Offset_align(uint32_t color_space, uint32_t width, uint32_t width_align, uint32_t height,
                                 uint32_t height_align, uint32_t *stride, uint32_t *uv_stride, uint32_t *offset1,
                                 uint32_t *offset2);
int Image_CalStride_Offset(uint32_t color_space, uint32_t width, uint32_t height, uint32_t *stride, uint32_t *uv_stride,
                           uint32_t *offset1, uint32_t *offset2);
// The same for a stride that is given.
int Image_CalStride_Offset2(uint32_t color_space, uint32_t width, uint32_t height, uint32_t stride, uint32_t *uv_stride,
                            uint32_t *offset1, uint32_t *offset2);

// ---- Pixels. x and y count from the begin of the planes, not from the picture's start. _HW: in physical addresses.

int Image_GetPlaneAddr(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out);
int Image_GetPlaneAddr_HW(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out);
// Of the channels R, G, B or Y, U, V.
int Image_GetPixelAddr(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out);
int Image_GetPixelAddr_HW(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out);
int Image_GetPixelValue(const zqyra_pic_tag *pic, int32_t x, int32_t y, uint8_t out[4]);
int Image_SetPixelValue(const zqyra_pic_tag *pic, int32_t x, int32_t y, const uint8_t in[3]);
// A colour, R in the lowest byte, as the picture's channels.
void Image_ColorToPixelValue(const zqyra_pic_tag *pic, uint32_t color, uint8_t out[3]);

// ---- Pictures

// Lays a picture over memory. The bases, CPU and physical, may be null.
int ZQYRA_ImageInit(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t color_space, void *cpu, void *phys);
int ZQYRA_ImageInitAlign(zqyra_pic_tag *pic, uint32_t width, uint32_t width_align, uint32_t height,
                         uint32_t height_align, uint32_t color_space, void *cpu, void *phys);
int ZQYRA_ImageInitWithStride(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t stride,
                              uint32_t color_space, void *cpu, void *phys);
// Takes the memory as well, from the process-wide memory handle (the core runs then). A failure leaves the record as it
// was.
int ZQYRA_ImageCreateEmpty(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t color_space,
                           uint32_t mem_flags);
int ZQYRA_ImageCreateEmpty2(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t stride, uint32_t color_space,
                            uint32_t mem_flags);
// Only for pictures of the two functions above, and once for each: it follows private_data, in which other pictures
// carry something else. Memory that was given stays.
int ZQYRA_ImageRelease(zqyra_pic_tag *pic);

int Image_MallocBuffer(void **cpu, uint64_t *phys, int64_t size, uint32_t mem_flags);
int Image_FreeBuffer(void *cpu, uint64_t phys, uint64_t size);
// Makes what the CPU wrote to plane 0 visible to devices. mode 1: platform memory.
int Image_Flush(const zqyra_pic_tag *pic, int32_t mode);

// Whether every plane of the picture's colour space has an address.
bool check_buffer_addr(const zqyra_pic_tag *pic, const zqyra_pic_addr_tag *addresses);
// A pair of pictures. Physical addresses are enough for it: who works on the CPU tests those of the CPU too.
int image_valid_check(const zqyra_pic_tag *src, const zqyra_pic_tag *dst);

// The picture's region, or a rectangle of the planes, as a picture of its own: its planes begin at the first pixel.
// Odd corners and sizes are rounded down where chroma is shared. The rectangle is not tested.
int convert_to_unified_image(const zqyra_pic_tag *in, const zqyra_rect_tag *rect, zqyra_pic_tag *out);
// The same, but without a rectangle the picture's start is dropped instead of applied.
int unify_image_in_place(zqyra_pic_tag *pic, const zqyra_rect_tag *rect);

// ---- Resize, conversion, copy

int ZQYRA_ImageResize(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageResizeExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                         const void *platform);
int ZQYRA_ImageResize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageResizeExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                           const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                           const void *platform);

int ZQYRA_ImageCopy(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageCopyExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                       const zqyra_rect_tag *dst_rects, int32_t num, const void *platform);
int ZQYRA_ImageCopy_c(const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageCopyExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                         const zqyra_rect_tag *dst_rects, int32_t num, const void *platform);

// Without a record the environment variable IMAGE_DECODE_CSC_MODE gives the csc mode: JPEG, BT601 or BT709.
int ZQYRA_ImageConvert(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageConvertExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                          const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                          const void *platform);
int ZQYRA_ImageConvert_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageConvertExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                            const zqyra_rect_tag *dst_rects, int32_t num, const zqyra_image_resize_param_tag *param,
                            const void *platform);

int image_resize_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, int32_t num);
int image_convert_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                              const zqyra_rect_tag *dst_rects, int32_t num);
int image_copy_param_check(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                           const zqyra_rect_tag *dst_rects, int32_t num);

// Paints a unified picture. The colour's bytes, the lowest first, are R, G, B or Y, U, V.
int fill_image(const zqyra_pic_tag *pic, uint32_t color);

// ---- Planes. Sizes in pixels, strides in bytes, those of 16-bit planes in elements. Bad sizes are logged, and the
// destination is untouched.

void Image_PlaneResizeCommon(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                             size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channels, size_t resize_mode);
void ResizeBilinear(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                    size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount);
void ResizeBilinear_c(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                      size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount);
void ResizeBilinear_16u(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                        size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount);
void ResizeBilinear_16u_c(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                          size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channelCount);
void ResizeBilinear_yuyv(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                         size_t dstWidth, size_t dstHeight, size_t dstStride);
void ResizeArea(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst, size_t dstWidth,
                size_t dstHeight, size_t dstStride, size_t channelCount);
// For each destination position and channel the offset of the first sample, and the weight of the second out of range.
// Both arrays have dstSize * channels entries; srcSize is at least 2.
void ComputeResizeIndexAlpha(size_t srcSize, size_t dstSize, uint32_t index[], uint32_t weight[], size_t channels,
                             uint32_t range);

// ---- Conversion kernels. Null: there is none for the pair.

cvt_cs_func find_cvt_cs_func(uint32_t src_color_space, uint32_t dst_color_space);
cvt_cs_resize_func find_cvt_cs_resize_func(uint32_t src_color_space, uint32_t dst_color_space);
// A colour, R in the lowest byte, as fill_image takes it; 0xFFFFFFFF for an unsupported colour space.
uint32_t cvtColorValue(uint32_t color, uint32_t color_space);

// ---- Resize and conversion in one call

// The record tells the order; a border is filled in the colour space that is resized. -1 for a num of 0 in the body.
int ZQYRA_ImageResizeAndConvertExt(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                                   const zqyra_rect_tag *dst_rects, int32_t num,
                                   const zqyra_image_resize_param_tag *param, const void *platform);
int ZQYRA_ImageResizeAndConvertExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                                     const zqyra_rect_tag *dst_rects, int32_t num,
                                     const zqyra_image_resize_param_tag *param, const void *platform);
// Stretched and bilinear, then converted in the csc mode of the environment.
int ZQYRA_ImageResizeAndConvert(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
int ZQYRA_ImageResizeAndConvert_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);
// In one pass where size and colour space both differ: BT.601, and only the pairs of find_cvt_cs_resize_func.
int ZQYRA_ImageConvertAndResize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform);

// ---- Input of networks

// (sample - mean) * scale, of grey and 24-bit RGB pictures, with the modes of zqyra_image_cnnpre_param_tag. The
// destination's planes take 4 bytes a sample, its stride counts bytes; the source gives the size. Start points are not
// applied.
int ZQYRA_SubmeanNormalize(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                           uint32_t mean_mode, uint32_t norm_mode, const void *platform);
int ZQYRA_SubmeanNormalize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                             uint32_t mean_mode, uint32_t norm_mode, const void *platform);
int ZQYRA_SubmeanNormalizeExt_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const float *mean_value,
                                uint32_t mean_mode, const float *norm_value, uint32_t norm_mode, const void *platform);
// Multiplied by q and rounded to an int32_t.
int ZQYRA_SubmeanNormalizeExt_fixed_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num,
                                      const float *mean_value, uint32_t mean_mode, const float *norm_value,
                                      uint32_t norm_mode, const void *platform, float q);

// Cuts, resizes and converts to the size and colour space of dst, and normalises into it. -1 for a num of 0 in the
// body.
int ZQYRA_ImageCNNPreProcess(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst, int32_t num,
                             const zqyra_image_cnnpre_param_tag *param, const void *platform);
int ZQYRA_ImageCNNPreProcess_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                               int32_t num, const zqyra_image_cnnpre_param_tag *param, const void *platform);
// Whether the input gets a border: 0 none; 2 in a 4:2:0 colour space; 1 in another one.
int cnn_preprocess_fill_flag(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, const zqyra_pic_tag *dst,
                             const zqyra_rect_tag *dst_rects, const zqyra_image_cnnpre_param_tag *param);

// ---- Fill and version

// Paints the regions, all of the pictures without any, or with is_reverse_fill all but the regions. The colour has R in
// the lowest byte. Sizes and colour spaces of all pictures are equal. Regions count from a picture's start and are
// rounded down where chroma is shared. The reverse fill takes a picture from the process-wide memory handle.
int ZQYRA_ImageFill(zqyra_pic_tag *pics, const zqyra_image_region_tag *regions, uint32_t color, int32_t is_reverse_fill,
                    int32_t num, const void *platform);
// The colour is as fill_image takes it.
int ZQYRA_ImageReverseFill_c(zqyra_pic_tag *pics, const zqyra_image_region_tag *regions, uint32_t color, int32_t num,
                             const void *platform);
// Null: the version is logged, once in the process, and the answer is -1.
int ZQYRA_ImagePreProcGetVersion(zqyra_image_version_tag *version);

}  // extern "C"

// "NullImage" and "NullImageInfo" for null; the second without the addresses.
std::string Image_ToString(const zqyra_pic_tag *pic);
std::string Image_InfoToString(const zqyra_pic_tag *pic);
