// Turns colour space codes into picture geometry, pixel access and picture memory. A table row
// gives a code its name, its plane count and two functions: one finds a pixel in the planes, the
// next finds its channels there, and reading and writing a pixel go through both. Sizes, strides
// and offsets come from the plane layouts instead, limited by the rules a code supports and by
// what a signed 32-bit field can hold. Creating a picture works out its size, takes memory and
// then lays the planes into it; private_data records whether a release may free that memory.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/imgpreprocess/common/image.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <utility>

#include "algutils/include/alg_log.h"
#include "algutils/include/rgb_yuv.h"
#include "sdk/core/memory/utils_mem.h"

namespace {

using yra::PlaneLayout;
using yra::PlaneShape;

// Null stays null, so a plane that a picture lacks does not turn into a small address that looks
// valid.
uint8_t *at(uint8_t *base, int64_t offset) {
  return base ? base + offset : nullptr;
}

template <uint32_t kColorSpace>
void pixelAddress(uint8_t *const planes[3], const uint32_t strides[3], int32_t x, int32_t y, uint8_t *out[3]) {
  // Dividing before multiplying lands on the shared chroma sample. For NV12 at x = 5, y = 3 with
  // strides of 640, the first plane gives 5 + 3 * 640 = 1925 and the second 5 / 2 * 2 + 3 / 2 *
  // 640 = 644.
  constexpr const PlaneLayout &layout = yra::planeLayout(kColorSpace);
  for (int k = 0; k < 3; ++k) {
    const PlaneShape &shape = layout.plane[k];
    out[k] = k < layout.planes
                 ? at(planes[k], x / shape.colDivisor * shape.channels + int64_t{y} / shape.rowDivisor * strides[k])
                 : nullptr;
  }
  if constexpr (kColorSpace == ZQYRA_COLORSPACE_YUYV) {
    // Two pixels share the bytes Y U Y V. From the first Y, U is 1 and V is 3 bytes on; from the
    // second Y, U is 1 byte back and V 1 byte on.
    out[1] = at(out[0], x % 2 ? -1 : 1);
    out[2] = at(out[0], x % 2 ? 1 : 3);
  }
}

// Where the samples of one pixel stand: in which of its planes and how many bytes further.
template <uint32_t kColorSpace>
void channelAddress(uint8_t *const pixel[3], uint8_t *out[3]) {
  constexpr const PlaneLayout &layout = yra::planeLayout(kColorSpace);
  const char *sample = yra::sampleOrder(kColorSpace);
  for (int k = 0; k < layout.planes; ++k) {
    for (int byte = 0; byte < layout.plane[k].channels; ++byte, ++sample) {
      // The order string has a letter for each byte, plane after plane. Results go by meaning, not
      // by place: slot 0 takes Y or R, slot 1 U or G, slot 2 V or B. If V comes before U in a
      // plane, slot 2 gets the first byte and slot 1 the next.
      const int channel = *sample == 'Y' || *sample == 'R' ? 0 : *sample == 'U' || *sample == 'G' ? 1 : 2;
      if (*sample != 'x') out[channel] = at(pixel[k], byte);
    }
  }
  // The chroma of YUYV depends on whether x is odd, which is not known here, so the addresses
  // found by pixelAddress are passed on.
  if constexpr (kColorSpace == ZQYRA_COLORSPACE_YUYV) {
    out[1] = pixel[1];
    out[2] = pixel[2];
  }
}

template <uint32_t kColorSpace>
constexpr cs_base_info described(const char *name) {
  // Derives the row from the layout, so the two cannot disagree. Channels are summed over the
  // planes, which makes 1 + 2 = 3 for NV12, and a first sample of Y marks the space as YUV.
  const PlaneLayout &layout = yra::planeLayout(kColorSpace);
  uint32_t channels = 0;
  for (int k = 0; k < layout.planes; ++k) channels += layout.plane[k].channels;
  return {kColorSpace,
          name,
          static_cast<uint32_t>(layout.planes),
          channels,
          yra::sampleOrder(kColorSpace)[0] == 'Y',
          pixelAddress<kColorSpace>,
          channelAddress<kColorSpace>};
}

// Reads a pixel of code 14 as R, G, B, x, though the conversions have the alpha byte first.
constexpr cs_base_info rgb32(const char *name) {
  cs_base_info info = described<ZQYRA_COLORSPACE_RGBA>(name);
  info.id = ZQYRA_COLORSPACE_ARGB;
  return info;
}

// Keeps a code known without describing it: the lookup succeeds, but name and functions are null
// and the plane count is 0. Test pixel_addr before calling it.
constexpr cs_base_info unnamed(uint32_t id) {
  return {id, nullptr, 0, 0, 0, nullptr, nullptr};
}

// The first row of a code or name holds.
constexpr cs_base_info s_cs_base_info[] = {
    described<ZQYRA_COLORSPACE_I420>("i420"),
    described<ZQYRA_COLORSPACE_I422>("i422"),
    unnamed(2),
    described<ZQYRA_COLORSPACE_GRAY>("gray"),
    unnamed(4),
    unnamed(5),
    unnamed(6),
    described<ZQYRA_COLORSPACE_I444>("i444"),
    described<ZQYRA_COLORSPACE_RGB24>("rgb24"),
    unnamed(9),
    unnamed(10),
    unnamed(11),
    described<ZQYRA_COLORSPACE_NV12>("nv12"),
    unnamed(13),
    rgb32("rgb32"),
    rgb32("argb"),
    described<ZQYRA_COLORSPACE_NV21>("nv21"),
    described<ZQYRA_COLORSPACE_RGB24P>("rgb24p"),
    described<ZQYRA_COLORSPACE_BGR24>("bgr24"),
    described<ZQYRA_COLORSPACE_BGR24P>("bgr24p"),
    unnamed(19),
    described<ZQYRA_COLORSPACE_YUYV>("yuyv"),
    described<ZQYRA_COLORSPACE_RGBA>("rgba"),
    described<ZQYRA_COLORSPACE_ABGR>("abgr"),
    described<ZQYRA_COLORSPACE_BGRA>("bgra"),
};

// The row for the caller, who logs a missing one under its own name too.
const cs_base_info *baseInfo(yra::Where where, uint32_t color_space) {
  const cs_base_info *info = nullptr;
  if (Image_GetBaseInfo(color_space, &info) != 0) {
    ALG_LOG_ERR_AT(where, "current color_space[%d] is not in s_cs_base_info \n", color_space);
  }
  return info;
}

// Finds the pixel's place in each plane, counted from the given bases. start_x and start_y are not
// added, and x and y are not compared with the size, so the caller must keep them inside. On
// failure out is left as it was.
int planeAddress(yra::Where where, const zqyra_pic_tag &pic, const zqyra_pic_addr_tag &bases, int32_t x, int32_t y,
                 zqyra_pic_addr_tag &out) {
  if (x < 0 || y < 0) return -1;
  const uint32_t color_space = pic.image_info.color_space;
  const cs_base_info *info = nullptr;
  // The second test catches codes that have a row but no address functions.
  if (Image_GetBaseInfo(color_space, &info) != 0 || !info->pixel_addr) {
    ALG_LOG_ERR_AT(where, "not support color space:%d\n", color_space);
    return -1;
  }
  uint32_t strides[4];
  Image_Stride(&pic, strides);
  uint8_t *const planes[3] = {static_cast<uint8_t *>(bases.addr1), static_cast<uint8_t *>(bases.addr2),
                              static_cast<uint8_t *>(bases.addr3)};
  uint8_t *pixel[3];
  info->pixel_addr(planes, strides, x, y, pixel);
  out = {pixel[0], pixel[1], pixel[2]};
  return 0;
}

// Call it after planeAddress has succeeded for the same picture: the lookup is not checked again
// here.
void channelAddresses(const zqyra_pic_tag &pic, const zqyra_pic_addr_tag &pixel, zqyra_pic_addr_tag &out) {
  const cs_base_info *info = nullptr;
  Image_GetBaseInfo(pic.image_info.color_space, &info);
  uint8_t *const planes[3] = {static_cast<uint8_t *>(pixel.addr1), static_cast<uint8_t *>(pixel.addr2),
                              static_cast<uint8_t *>(pixel.addr3)};
  // Starts as null, so channels that the colour space lacks stay null; for gray those are the
  // second and third.
  uint8_t *channels[3] = {};
  info->channel_addr(planes, channels);
  out = {channels[0], channels[1], channels[2]};
}

// The colour space's layout for one of the rules; null, and logged, where the rule does not know it.
const PlaneLayout *layoutFor(yra::Where where, yra::LayoutRule rule, uint32_t color_space) {
  if (yra::layoutRules(color_space) & rule) return &yra::planeLayout(color_space);
  ALG_LOG_ERR_AT(where, "Not support color space:%d\n", color_space);
  return nullptr;
}

// Bytes and distances. What a signed field of 32 bits cannot hold stays too large, whatever it is multiplied with.
class Extent {
 public:
  // Capping at 2^31 keeps the next step within 64 bits, as 2^31 * 2^31 is 2^62. The operators
  // build a new Extent from their result and so cap it again: 65536 * 32768 no longer fits.
  constexpr Extent(uint64_t value) : value_(std::min<uint64_t>(value, kTooLarge)) {}

  bool fits() const { return value_ < kTooLarge; }
  uint32_t value() const { return static_cast<uint32_t>(value_); }

  friend Extent operator*(Extent a, Extent b) { return a.value_ * b.value_; }
  friend Extent operator+(Extent a, Extent b) { return a.value_ + b.value_; }
  // A capped value is not divided, since 2^31 / 2 would look like a size that fits.
  friend Extent operator/(Extent a, int divisor) { return a.fits() ? a.value_ / divisor : a; }

 private:
  static constexpr uint64_t kTooLarge = uint64_t{INT32_MAX} + 1;
  uint64_t value_;
};

// Works for any step, not just powers of two, and takes 0 as 1. 1921 aligned to 64 becomes (1921 +
// 63) / 64 * 64 = 1984. Rounding up cannot bring a value that is too large back into range.
Extent alignUp(Extent value, uint32_t alignment) {
  const uint64_t step = std::max(alignment, 1u);
  return (uint64_t{value.value()} + step - 1) / step * step;
}

// Too large a picture counts as unsupported: then all results are 0.
void store(yra::Where where, uint32_t color_space, std::initializer_list<std::pair<uint32_t *, Extent>> results) {
  // Looks at all values before writing one, so a caller does not get a valid stride beside a
  // missing offset.
  const bool fit = std::all_of(results.begin(), results.end(), [](const auto &result) { return result.second.fits(); });
  if (!fit) ALG_LOG_ERR_AT(where, "Not support color space:%d\n", color_space);
  for (const auto &[out, value] : results) *out = fit ? value.value() : 0;
}

// offset2 counts from the second plane, not from the base. I420 of 640x480 has offsets 307200 and
// 76800, which puts the third plane at 384000. An offset of 0 means that there is no such plane,
// and a null base makes all three null.
void setPlanes(zqyra_pic_addr_tag &planes, void *base, uint32_t offset1, uint32_t offset2) {
  auto *const first = static_cast<uint8_t *>(base);
  planes.addr1 = first;
  planes.addr2 = first && offset1 > 0 ? first + offset1 : nullptr;
  planes.addr3 = planes.addr2 && offset2 > 0 ? first + offset1 + offset2 : nullptr;
}

struct Geometry {
  uint32_t stride, uv_stride, offset1, offset2;
};

void initialise(zqyra_pic_tag &pic, uint32_t width, uint32_t height, uint32_t color_space, const Geometry &geometry,
                void *cpu, void *phys) {
  // Wipes the former addresses and private_data too, so whatever is still needed from them must be
  // read before this call.
  pic = {};
  pic.image_info.width = width;
  pic.image_info.height = height;
  pic.image_info.stride = geometry.stride;
  pic.image_info.uv_stride = geometry.uv_stride;
  pic.image_info.color_space = color_space;
  // Image_Channel reads the colour space from the picture, so that field has to be set first.
  pic.image_info.channels = Image_Channel(&pic);
  setPlanes(pic.buffer_addr1, cpu, geometry.offset1, geometry.offset2);
  setPlanes(pic.buffer_addr2, phys, geometry.offset1, geometry.offset2);
}

struct Memory {
  void *cpu;
  void *phys;
  uint32_t *marker;  // of given memory: tells the release to leave it alone
};

// Fills memory only when it returns 0. For given memory the picture must already hold the
// addresses in its first planes; they are copied before initialise clears them. Otherwise the
// picture's old contents are not read.
int takeMemory(yra::Where where, const zqyra_pic_tag &pic, uint32_t size, uint32_t mem_flags, Memory &memory) {
  if (size == 0) {
    ALG_LOG_ERR_AT(where, "create image error. image size is 0\n");
    return -1;
  }
  if (mem_flags == ZQYRA_IMAGE_MEM_GIVEN) {
    auto *const marker = static_cast<uint32_t *>(ZQYRA_SDK_MemAlloc(sizeof(uint32_t)));
    if (!marker) {
      ALG_LOG_ERR_AT(where, "alloc memory for private data failed\n");
      return -1;
    }
    *marker = 1;
    memory = {pic.buffer_addr1.addr1, pic.buffer_addr2.addr1, marker};
    return 0;
  }
  void *cpu = nullptr;
  uint64_t phys = 0;
  const int status = Image_MallocBuffer(&cpu, &phys, size, mem_flags);
  if (status != 0) {
    ALG_LOG_ERR_AT(where, "image mem alloc failed, error: %d\n", status);
    return status;
  }
  memory = {cpu, reinterpret_cast<void *>(phys), nullptr};
  return 0;
}

bool refusesSize(yra::Where where, const zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t color_space) {
  if (!pic) {
    ALG_LOG_ERR_AT(where, "image is null\n");
    return true;
  }
  // The lowest bit of width | height is set if either is odd, so 640x481 is refused.
  if ((color_space == ZQYRA_COLORSPACE_NV12 || color_space == ZQYRA_COLORSPACE_NV21) && (width | height) & 1) {
    ALG_LOG_ERR_AT(where, "for nv21,nv12 color space, width and height must be even. [width:%d height:%d]\n", width,
                   height);
    return true;
  }
  return false;
}

int globalMemory(yra::Where where, zqyra_utils_mem_hndl_s **handle) {
  const int status = ZQYRA_SDK_Utils_Mem_GetGlobalHdl(handle);
  if (status != 0) ALG_LOG_ERR_AT(where, "Get global mem handle failed\n");
  return status;
}

std::string describe(const zqyra_pic_tag &pic, bool addresses) {
  const zqyra_image_info_tag &info = pic.image_info;
  // Null for codes without a name, which must not reach %s.
  const char *const name = Image_CSName(info.color_space);
  char text[512];
  const int length =
      snprintf(text, sizeof text, "[width:%d height:%d cs:%s, stride:%d %d start_x:%d start_y:%d", info.width,
               info.height, name ? name : "(null)", info.stride, info.uv_stride, info.start_x, info.start_y);
  if (addresses) {
    const zqyra_pic_addr_tag &cpu = pic.buffer_addr1, &phys = pic.buffer_addr2;
    snprintf(text + length, sizeof text - length, ", buffer1:%p %p %p, buffer2:%p %p %p]", cpu.addr1, cpu.addr2,
             cpu.addr3, phys.addr1, phys.addr2, phys.addr3);
  }
  return text;
}

}  // namespace

namespace yra {

// Tells which calculations a code takes part in, a bit for each; 0 means none. Code 13, for
// example, gets offsets from a width but not from a given stride, and code 180 gets just its
// strides. Codes without kSize have a size of 0, so creating a picture of them fails.
unsigned layoutRules(uint32_t color_space) {
  switch (color_space) {
    case 2:
      return kAllRules & ~kSize;
    case 4:
    case 5:
    case 9:
    case 10:
    case 11:
      return kAllRules & ~(kSize | kPlaneSizes);
    case 13:
      return kAllRules & ~kOffsetsOfStride;
    case 180:
      return kStrides;
    default:
      return color_space <= ZQYRA_COLORSPACE_BGRA && color_space != 6 ? unsigned{kAllRules} : 0;
  }
}

int pixelBytes(uint32_t color_space) {
  const PlaneLayout &layout = planeLayout(color_space);
  // Wide samples take two bytes. Otherwise the first plane decides: 1 for NV12, 3 for RGB24, and 1
  // where the layout has no planes.
  const bool wide = layout.always16U || color_space == ZQYRA_COLORSPACE_GRAY16 || color_space == 26;
  return wide ? 2 : layout.planes ? layout.plane[0].channels : 1;
}

Planes planesOf(const zqyra_pic_tag &pic, uint32_t color_space, const Region &region) {
  const PlaneLayout &layout = planeLayout(color_space);
  // The test for planes avoids a division by the channels of a plane that does not exist.
  const int sampleBytes = layout.planes ? pixelBytes(color_space) / layout.plane[0].channels : 1;
  void *const bases[3] = {pic.buffer_addr1.addr1, pic.buffer_addr1.addr2, pic.buffer_addr1.addr3};
  Planes planes;
  planes.count = layout.planes;
  for (int k = 0; k < layout.planes; ++k) {
    const PlaneShape &shape = layout.plane[k];
    // uv_stride belongs to planes of reduced width. Chroma of full width, as in I444, uses the
    // stride of the first plane.
    const uint32_t stride = shape.colDivisor > 1 ? pic.image_info.uv_stride : pic.image_info.stride;
    const int channels = shape.channels * sampleBytes;
    // The region should lie on the chroma grid, or the divisions shift it. For the second plane of
    // NV12, x = 4 and y = 2 with a uv_stride of 640 give 1 * 640 + 2 * 2 = 644.
    const int64_t offset = int64_t{region.y / shape.rowDivisor} * stride + region.x / shape.colDivisor * channels;
    planes.plane[k] = {at(static_cast<uint8_t *>(bases[k]), offset),
                       stride,
                       channels,
                       region.width / shape.colDivisor,
                       region.height / shape.rowDivisor,
                       region.width * channels / shape.colDivisor};
  }
  return planes;
}

}  // namespace yra

// Gives a pointer into the static table, which must not be freed. On failure *out is not touched;
// baseInfo relies on this to return its null.
int Image_GetBaseInfo(uint32_t color_space, const cs_base_info **out) {
  if (!out) return -1;
  for (const cs_base_info &info : s_cs_base_info) {
    if (info.id != color_space) continue;
    *out = &info;
    return 0;
  }
  ALG_LOG_ERR("current color_space[%d] is not in s_cs_base_info \n", color_space);
  return -1;
}

uint32_t Image_Channel(const zqyra_pic_tag *pic) {
  const cs_base_info *const info = baseInfo(YRA_HERE, pic->image_info.color_space);
  return info ? info->channels : 0;
}

// An unknown code gives -1, while a code that is known but not described gives 0.
int Image_Plane(const zqyra_pic_tag *pic) {
  const cs_base_info *const info = baseInfo(YRA_HERE, pic->image_info.color_space);
  return info ? static_cast<int>(info->planes) : -1;
}

const char *Image_CSName(uint32_t color_space) {
  const cs_base_info *const info = baseInfo(YRA_HERE, color_space);
  return info ? info->name : nullptr;
}

// The comparison minds upper and lower case. Both "rgb32" and "argb" give the same code, whose
// name reads back as "rgb32". No match gives ZQYRA_COLORSPACE_NR, which image_valid_check refuses.
uint32_t Image_CSFromName(const char *name) {
  for (const cs_base_info &info : s_cs_base_info) {
    if (name && info.name && !strcmp(info.name, name)) return info.id;
  }
  return ZQYRA_COLORSPACE_NR;
}

int Image_Stride(const zqyra_pic_tag *pic, uint32_t strides[4]) {
  const zqyra_image_info_tag &info = pic->image_info;
  // Unused entries stay 0, and so do all four for an unsupported code, where the result is still
  // 0.
  std::fill_n(strides, 4, 0);
  if (!(yra::layoutRules(info.color_space) & yra::kStrides)) {
    ALG_LOG_ERR("error color_space[%d]\n", info.color_space);
    return 0;
  }
  const PlaneLayout &layout = yra::planeLayout(info.color_space);
  for (int k = 0; k < layout.planes; ++k) {
    strides[k] = layout.plane[k].colDivisor > 1 ? info.uv_stride : info.stride;
  }
  return 0;
}

uint32_t Image_CalSize(uint32_t color_space, uint32_t width, uint32_t height) {
  const PlaneLayout *const layout = layoutFor(YRA_HERE, yra::kSize, color_space);
  if (!layout) return 0;
  Extent size = Extent(width) * yra::pixelBytes(color_space) * height;
  if (layout->planes > 1) {
    const PlaneShape &chroma = layout->plane[1];
    const Extent row = Extent(width) * chroma.channels / chroma.colDivisor;
    // The planes after the first are taken as alike. NV12 of 640x480 adds 640 * 480 / 2 = 153600
    // to 307200, and I420 adds 320 * 2 * 480 / 2, the same amount.
    size = size + row * (layout->planes - 1) * height / chroma.rowDivisor;
  }
  uint32_t result = 0;
  store(YRA_HERE, color_space, {{&result, size}});
  return result;
}

// The colour space comes last here but first in Image_CalSize. All three are uint32_t, so the
// compiler does not notice a mix-up.
uint32_t ZQYRA_ImageCalSize(uint32_t width, uint32_t height, uint32_t color_space) {
  return Image_CalSize(color_space, width, height);
}

int Image_CalPlaneSize(const zqyra_pic_tag *pic, uint32_t *size0, uint32_t *size1, uint32_t *size2) {
  const zqyra_image_info_tag &info = pic->image_info;
  *size0 = *size1 = *size2 = 0;
  const PlaneLayout *const layout = layoutFor(YRA_HERE, yra::kPlaneSizes, info.color_space);
  if (!layout) return 0;
  uint32_t strides[4];
  Image_Stride(pic, strides);
  Extent sizes[3] = {0, 0, 0};
  for (int k = 0; k < layout->planes; ++k) {
    // Counts whole strides, padding included: NV12 with both strides 704 and 480 rows gives 337920
    // and 168960.
    sizes[k] = Extent(strides[k]) * info.height / layout->plane[k].rowDivisor;
  }
  store(YRA_HERE, info.color_space, {{size0, sizes[0]}, {size1, sizes[1]}, {size2, sizes[2]}});
  return 0;
}

int Image_CalStride_Offset_align(uint32_t color_space, uint32_t width, uint32_t width_align, uint32_t height,
                                 uint32_t height_align, uint32_t *stride, uint32_t *uv_stride, uint32_t *offset1,
                                 uint32_t *offset2) {
  *stride = *uv_stride = *offset1 = *offset2 = 0;
  const PlaneLayout *const layout = layoutFor(YRA_HERE, yra::kOffsets, color_space);
  if (!layout) return 0;
  const int bytes = yra::pixelBytes(color_space);
  // Alignment counts pixels, not bytes: RGB24 of width 100 aligned to 16 has 112 columns and a
  // stride of 336.
  const Extent cols = alignUp(width, width_align), rows = alignUp(height, height_align);
  const PlaneShape &chroma = layout->plane[layout->planes > 1];
  // Chroma rows are aligned on their own. I420 of width 100 aligned to 64 has a stride of 128 and
  // a uv_stride of 64, from 50. Pixels of more than one byte get a uv_stride of 0.
  const Extent row = bytes > 1 ? 0 : alignUp(Extent(width) * chroma.channels / chroma.colDivisor, width_align);
  store(YRA_HERE, color_space,
        {{stride, cols * bytes},
         {uv_stride, row},
         {offset1, layout->planes > 1 ? cols * rows : 0},
         {offset2, layout->planes > 2 ? row * (rows / chroma.rowDivisor) : 0}});
  return 0;
}

int Image_CalStride_Offset(uint32_t color_space, uint32_t width, uint32_t height, uint32_t *stride, uint32_t *uv_stride,
                           uint32_t *offset1, uint32_t *offset2) {
  return Image_CalStride_Offset_align(color_space, width, 1, height, 1, stride, uv_stride, offset1, offset2);
}

int Image_CalStride_Offset2(uint32_t color_space, uint32_t /*width*/, uint32_t height, uint32_t stride,
                            uint32_t *uv_stride, uint32_t *offset1, uint32_t *offset2) {
  *uv_stride = *offset1 = *offset2 = 0;
  const PlaneLayout *const layout = layoutFor(YRA_HERE, yra::kOffsetsOfStride, color_space);
  if (!layout) return 0;
  const PlaneShape &chroma = layout->plane[layout->planes > 1];
  // Derived from the stride, so its padding carries over: 704 gives 352 for I420 and 704 for NV12.
  const Extent row = yra::pixelBytes(color_space) > 1 ? 0 : Extent(stride) * chroma.channels / chroma.colDivisor;
  store(YRA_HERE, color_space,
        {{uv_stride, row},
         {offset1, layout->planes > 1 ? Extent(stride) * height : 0},
         {offset2, layout->planes > 2 ? row * (Extent(height) / chroma.rowDivisor) : 0}});
  return 0;
}

int Image_GetPlaneAddr(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out) {
  return planeAddress(YRA_HERE, *pic, pic->buffer_addr1, x, y, *out);
}

int Image_GetPlaneAddr_HW(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out) {
  return planeAddress(YRA_HERE, *pic, pic->buffer_addr2, x, y, *out);
}

int Image_GetPixelAddr(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out) {
  zqyra_pic_addr_tag pixel;
  if (Image_GetPlaneAddr(pic, x, y, &pixel) != 0) return -1;
  channelAddresses(*pic, pixel, *out);
  return 0;
}

int Image_GetPixelAddr_HW(const zqyra_pic_tag *pic, int32_t x, int32_t y, zqyra_pic_addr_tag *out) {
  if (x < 0 || y < 0) {
    ALG_LOG_ERR("x:%d\n", x);
    return -1;
  }
  zqyra_pic_addr_tag pixel;
  if (Image_GetPlaneAddr_HW(pic, x, y, &pixel) != 0) {
    ALG_LOG_ERR("y:%d\n", y);
    return -1;
  }
  channelAddresses(*pic, pixel, *out);
  return 0;
}

// Reads through the CPU addresses. Missing channels give 0, and so does out[3], even where the
// pixel has a fourth byte. On failure out is not written.
int Image_GetPixelValue(const zqyra_pic_tag *pic, int32_t x, int32_t y, uint8_t out[4]) {
  zqyra_pic_addr_tag channels;
  if (Image_GetPixelAddr(pic, x, y, &channels) != 0) return -1;
  const void *const samples[4] = {channels.addr1, channels.addr2, channels.addr3, nullptr};
  for (int i = 0; i < 4; ++i) out[i] = samples[i] ? *static_cast<const uint8_t *>(samples[i]) : 0;
  return 0;
}

int Image_SetPixelValue(const zqyra_pic_tag *pic, int32_t x, int32_t y, const uint8_t in[3]) {
  zqyra_pic_addr_tag channels;
  if (Image_GetPixelAddr(pic, x, y, &channels) != 0) return -1;
  void *const samples[3] = {channels.addr1, channels.addr2, channels.addr3};
  for (int i = 0; i < 3; ++i) {
    // Where pixels share chroma, this also changes the colour of the neighbours: in NV12 a U and V
    // pair serves 2x2 pixels. Channels without an address are skipped, so gray takes just in[0].
    if (samples[i]) *static_cast<uint8_t *>(samples[i]) = in[i];
  }
  return 0;
}

// Overwrites the whole picture and splits both bases at the same offsets; either may be null. An
// unsupported code still gives 0 as the result, with strides of 0 and no second or third plane.
int ZQYRA_ImageInitAlign(zqyra_pic_tag *pic, uint32_t width, uint32_t width_align, uint32_t height,
                         uint32_t height_align, uint32_t color_space, void *cpu, void *phys) {
  Geometry geometry;
  Image_CalStride_Offset_align(color_space, width, width_align, height, height_align, &geometry.stride,
                               &geometry.uv_stride, &geometry.offset1, &geometry.offset2);
  initialise(*pic, width, height, color_space, geometry, cpu, phys);
  return 0;
}

int ZQYRA_ImageInit(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t color_space, void *cpu, void *phys) {
  return ZQYRA_ImageInitAlign(pic, width, 1, height, 1, color_space, cpu, phys);
}

int ZQYRA_ImageInitWithStride(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t stride,
                              uint32_t color_space, void *cpu, void *phys) {
  // The caller's stride is stored as given; only the other three values are worked out from it.
  Geometry geometry{stride, 0, 0, 0};
  Image_CalStride_Offset2(color_space, width, height, stride, &geometry.uv_stride, &geometry.offset1,
                          &geometry.offset2);
  initialise(*pic, width, height, color_space, geometry, cpu, phys);
  return 0;
}

int ZQYRA_ImageCreateEmpty(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t color_space,
                           uint32_t mem_flags) {
  if (refusesSize(YRA_HERE, pic, width, height, color_space)) return -1;
  Memory memory;
  // Takes the memory before ZQYRA_ImageInit, which clears the addresses that given memory is read
  // from.
  const int status = takeMemory(YRA_HERE, *pic, Image_CalSize(color_space, width, height), mem_flags, memory);
  if (status != 0) return status;
  ZQYRA_ImageInit(pic, width, height, color_space, memory.cpu, memory.phys);
  // Set after ZQYRA_ImageInit, which would clear it. It is null for memory allocated here, and
  // that tells ZQYRA_ImageRelease to free the buffer.
  pic->private_data = memory.marker;
  return 0;
}

int ZQYRA_ImageCreateEmpty2(zqyra_pic_tag *pic, uint32_t width, uint32_t height, uint32_t stride, uint32_t color_space,
                            uint32_t mem_flags) {
  if (refusesSize(YRA_HERE, pic, width, height, color_space)) return -1;
  if (color_space == ZQYRA_COLORSPACE_I422 && width & 1) {
    ALG_LOG_ERR("for yuv422p colorspace, width must be even. [width:%d]\n", width);
    return -1;
  }
  Memory memory;
  const int status = takeMemory(YRA_HERE, *pic, Image_CalSize(color_space, stride, height), mem_flags, memory);
  if (status != 0) return status;
  ZQYRA_ImageInitWithStride(pic, width, height, stride, color_space, memory.cpu, memory.phys);
  pic->private_data = memory.marker;
  return 0;
}

int ZQYRA_ImageRelease(zqyra_pic_tag *pic) {
  if (!pic) return 0;
  auto *const marker = static_cast<uint32_t *>(pic->private_data);
  // Given memory stays with the caller: the marker is freed, while the picture keeps its addresses
  // and sizes.
  if (marker && *marker != 0) {
    ZQYRA_SDK_MemFree(marker);
    pic->private_data = nullptr;
    return 0;
  }
  // Frees the planes as one block, so the first addresses must still be those of the allocation.
  // Do not release a picture whose addresses were moved to a region.
  Image_FreeBuffer(pic->buffer_addr1.addr1, reinterpret_cast<uint64_t>(pic->buffer_addr2.addr1), 0);
  *pic = {};
  return 0;
}

// cpu and phys are written only on success, and the block is to be returned through
// Image_FreeBuffer.
int Image_MallocBuffer(void **cpu, uint64_t *phys, int64_t size, uint32_t mem_flags) {
  zqyra_utils_mem_hndl_s *handle = nullptr;
  int status = globalMemory(YRA_HERE, &handle);
  if (status != 0) return status;
  zqyra_utils_mem_blk_s block{};
  block.size64 = size;
  block.align = 128;
  block.platformKind = mem_flags & ZQYRA_IMAGE_MEM_PRIVATE ? 1 : 0;
  block.memType = mem_flags & ZQYRA_IMAGE_MEM_PLATFORM ? ZQYRA_SDK_MEMORY_TYPE_HW_HOST : ZQYRA_SDK_MEMORY_TYPE_HOST_CPU;
  status = ZQYRA_SDK_Utils_Mem_Alloc(handle, &block);
  if (status != 0) {
    ALG_LOG_ERR("alloc mem failed, error: %d\n", status);
    return status;
  }
  *cpu = block.virt;
  *phys = block.phys;
  return 0;
}

int Image_FreeBuffer(void *cpu, uint64_t phys, uint64_t /*size*/) {
  if (!cpu && !phys) return 0;
  zqyra_utils_mem_hndl_s *handle = nullptr;
  int status = globalMemory(YRA_HERE, &handle);
  if (status != 0) return status;
  // The kind of memory is not stored with the picture, so it is told from the physical address:
  // any but 0 counts as ZQYRA_SDK_MEMORY_TYPE_HW_HOST.
  const uint32_t type = phys ? ZQYRA_SDK_MEMORY_TYPE_HW_HOST : ZQYRA_SDK_MEMORY_TYPE_HOST_CPU;
  status = ZQYRA_SDK_Utils_Mem_FreeExt(handle, cpu, phys, type);
  if (status != 0) printf("Image_FreeBuffer SDK_Utils_Mem_Free failed\n");
  return status;
}

// Flushes one range from the first address on, so it counts on the planes following each other.
// NV12 with a stride of 704 and 480 rows makes 506880 bytes.
int Image_Flush(const zqyra_pic_tag *pic, int32_t mode) {
  zqyra_utils_mem_hndl_s *handle = nullptr;
  int status = globalMemory(YRA_HERE, &handle);
  if (status != 0) return status;
  const zqyra_image_info_tag &info = pic->image_info;
  // Colour spaces of one plane have as many bytes as their stride says, whatever their pixels.
  const uint64_t size = yra::pixelBytes(info.color_space) > 1
                            ? uint64_t{info.stride} * info.height
                            : Image_CalSize(info.color_space, info.stride, info.height);
  status = ZQYRA_SDK_Utils_Mem_CacheOpExt(handle, size, pic->buffer_addr1.addr1,
                                          reinterpret_cast<uint64_t>(pic->buffer_addr2.addr1), ZQYRA_SDK_CACHE_FLUSH,
                                          mode == 1 ? ZQYRA_SDK_MEMORY_TYPE_HW_HOST : ZQYRA_SDK_MEMORY_TYPE_HOST_CPU);
  if (status != 0) printf("[%s] SDK_Utils_Mem_FlushCache addr1 failed.\n", __func__);
  return status;
}

void Image_ColorToPixelValue(const zqyra_pic_tag *pic, uint32_t color, uint8_t out[3]) {
  const cs_base_info *info = nullptr;
  if (Image_GetBaseInfo(pic->image_info.color_space, &info) != 0) {
    ALG_LOG_ERR("not support color space:%d\n", pic->image_info.color_space);
    return;
  }
  // Red is the lowest byte, so 0x0000FF is pure red; bits 24 to 31 are dropped. For RGB spaces out
  // is in the order R, G, B even if the picture stores B first, which is what Image_SetPixelValue
  // takes. An unknown code leaves out unwritten.
  const uint8_t r = color, g = color >> 8, b = color >> 16;
  const yra::Samples samples = info->is_yuv ? yra::rgb2yuv_pixel(yra::kBt601, r, g, b) : yra::Samples{r, g, b};
  std::copy_n(samples.data(), 3, out);
}

std::string Image_ToString(const zqyra_pic_tag *pic) {
  return pic ? describe(*pic, true) : "NullImage";
}

std::string Image_InfoToString(const zqyra_pic_tag *pic) {
  return pic ? describe(*pic, false) : "NullImageInfo";
}
