// Brightens a rectangle of an NV21 picture: in RGB, five rounds of a curve that lifts a pixel the more, the darker its
// brightest channel is.
#include <cstdio>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/numbers.h"

namespace {

using yra::saturate;

// Copies an NV21 picture and lightens a rectangle of it. IE_lowLight checks all pictures before it
// writes to the first; enhance then copies the surroundings and goes through the area by pairs of
// rows, in pieces of at most kStrip columns. Two Strip objects read, brighten and write the luma
// of a piece, then share one row of chroma. Their order of calls is fixed, because writeLuma
// replaces the u_ and v_ from read with the new ones that writeChroma averages.
constexpr int kRounds = 5;
// Must be even, since read and writeChroma step by two columns.
constexpr int kStrip = 256;  // columns at a time

struct Picture {
  // A uv_stride of 0 means that chroma rows lie as far apart as luma rows. That fallback reads the
  // member stride, which therefore has to be declared before chromaStride.
  explicit Picture(const zqvis_pic_v2_tag &picture)
      : width(picture.image_info.width),
        height(picture.image_info.height),
        stride(picture.image_info.stride),
        chromaStride(picture.image_info.uv_stride != 0 ? picture.image_info.uv_stride : stride),
        lumaPlane(static_cast<uint8_t *>(picture.buffer_addr1[0])),
        chromaPlane(static_cast<uint8_t *>(picture.buffer_addr1[1])) {}

  bool holds(const Picture &other) const {
    return lumaPlane && chromaPlane && std::min({width, stride, chromaStride}) >= other.width && height >= other.height;
  }
  uint8_t *luma(int64_t y) const { return lumaPlane + y * stride; }
  // Two luma rows share a chroma row: y = 6 and y = 7 both give row 3.
  uint8_t *chroma(int64_t y) const { return chromaPlane + y / 2 * chromaStride; }  // V, then U

  int64_t width, height, stride, chromaStride;
  uint8_t *lumaPlane, *chromaPlane;
};

struct Area {
  // In whole blocks of 2 x 2.
  Area aligned() const { return {x & ~1, y & ~1, width & ~1, height & ~1}; }

  int64_t x, y, width, height;
};

int check(const Picture &src, const Picture &dst, const Area &area) {
  // Testing src against itself makes sure that its planes exist and that neither stride is below
  // its width.
  ALG_CHECK(src.holds(src) && dst.holds(src));
  ALG_CHECK(src.width % 2 == 0 && src.height % 2 == 0);
  ALG_CHECK(area.x >= 0 && area.width > 0 && area.x + area.width <= src.width);
  ALG_CHECK(area.y >= 0 && area.height > 0 && area.y + area.height <= src.height);
  return 0;
}

void copyAround(const Picture &src, const Picture &dst, const Area &area) {
  for (int64_t y = 0; y < src.height; ++y) {
    const int64_t gap = y >= area.y && y < area.y + area.height ? area.width : 0;
    const auto copy = [&](const uint8_t *from, uint8_t *to) {
      // memmove, because source and destination are the same bytes when a picture is its own
      // destination.
      memmove(to, from, area.x);
      memmove(to + area.x + gap, from + area.x + gap, src.width - area.x - gap);
    };
    copy(src.luma(y), dst.luma(y));
    // The gap of the even luma row also suits the chroma row, as the area is aligned to blocks of
    // two rows.
    if (y % 2 == 0) copy(src.chroma(y), dst.chroma(y));
  }
}

// A piece of one row, through RGB and back.
class Strip {
 public:
  void read(const uint8_t *luma, const uint8_t *chroma, int count) {
    count_ = count;
    for (int x = 0; x < count; x += 2) {
      v_[x] = v_[x + 1] = chroma[x];
      u_[x] = u_[x + 1] = chroma[x + 1];
    }
    for (int x = 0; x < count; ++x) {
      const double y = luma[x], u = u_[x] - 128, v = v_[x] - 128;
      r_[x] = sample(std::fma(1.4075, v, y));
      g_[x] = sample(std::fma(-0.7169, v, std::fma(-0.3455, u, y)));
      b_[x] = sample(std::fma(1.779, u, y));
    }
  }

  void brighten() {
    for (int round = 0; round < kRounds; ++round) {
      for (int x = 0; x < count_; ++x) {
        // Taken before any channel changes, so all three are lifted by the same amount of
        // darkness.
        const uint16_t darkness = 255 - std::max(std::max(r_[x], g_[x]), b_[x]);
        // Products reach at most 255 * 255 = 65025 and fit 16 bits. If the brightest channel is
        // 100, darkness is 155, rest is 255 - 60 = 195, and the channel becomes 255 - 118 = 137. A
        // value of 255 stays 255.
        const auto lift = [darkness](uint16_t c) -> uint16_t {
          const uint16_t rest = 255 - (static_cast<uint16_t>(c * darkness) >> 8);
          return 255 - (static_cast<uint16_t>(rest * (255 - c)) >> 8);
        };
        r_[x] = lift(r_[x]), g_[x] = lift(g_[x]), b_[x] = lift(b_[x]);
      }
    }
  }

  void writeLuma(uint8_t *__restrict luma) {
    for (int x = 0; x < count_; ++x) {
      const float r = r_[x], g = g_[x], b = b_[x];
      luma[x] = static_cast<uint8_t>(sample(r * 0.2126f + g * 0.7152f + b * 0.0722f + 0.5f));
      u_[x] = sample(0.5 * b - 0.3854 * g - 0.1146 * r + 128.5);
      v_[x] = sample(0.5f * r - 0.4542f * g - 0.0458f * b + 128.5f);
    }
  }

  // After writeLuma of both rows: the means of the blocks.
  void writeChroma(const Strip &below, uint8_t *__restrict chroma) const {
    for (int x = 0; x < count_; x += 2) {
      chroma[x] = (v_[x] + v_[x + 1] + below.v_[x] + below.v_[x + 1]) >> 2;
      chroma[x + 1] = (u_[x] + u_[x + 1] + below.u_[x] + below.u_[x + 1]) >> 2;
    }
  }

 private:
  // Cuts off the fraction before it clamps to 0 to 255, which is why writeLuma adds a half to what
  // it passes.
  template <class Float>
  static uint16_t sample(Float value) {
    return saturate<uint8_t>(static_cast<int32_t>(value));
  }

  uint16_t r_[kStrip], g_[kStrip], b_[kStrip], u_[kStrip], v_[kStrip];
  int count_ = 0;
};

void enhance(const Picture &src, const Picture &dst, const Area &area) {
  copyAround(src, dst, area);
  const auto whole = [](int64_t value) { return static_cast<int>(value); };
  printf("width:%d   height:%d startX:%d startY:%d\n", whole(src.width), whole(src.height), whole(area.x),
         whole(area.y));
  printf("width:%d   height:%d src_stride:%d dst_stride:%d\n", whole(area.width), whole(area.height), whole(src.stride),
         whole(dst.stride));
  Strip rows[2];
  for (int64_t y = area.y; y < area.y + area.height; y += 2) {
    for (int64_t x = area.x, end = area.x + area.width; x < end; x += kStrip) {
      for (int k = 0; k < 2; ++k) {
        rows[k].read(src.luma(y + k) + x, src.chroma(y) + x, std::min<int64_t>(end - x, kStrip));
        rows[k].brighten();
        rows[k].writeLuma(dst.luma(y + k) + x);
      }
      // Chroma waits until both rows have been read, since both take their colour from the same
      // chroma row, which may be the one written here.
      rows[0].writeChroma(rows[1], dst.chroma(y) + x);
    }
  }
}

}  // namespace

// A destination may be its source.
int AlgUtilsACCUnit::IE_lowLight(const zqvis_pic_v2_tag *imageSrcVec, zqvis_pic_v2_tag *imageDstVec,
                                 uint32_t uiImageNum, zqyra_rect_tag *rectRoi) {
  const auto areaOf = [&](uint32_t k) {
    if (!rectRoi) return Area{0, 0, imageSrcVec->image_info.width, imageSrcVec->image_info.height};
    const zqyra_rect_tag &rect = rectRoi[k];
    // The lower right corner belongs to the rectangle: corners at 0 and 639 give a width of 640.
    return Area{rect.ul.x, rect.ul.y, rect.lr.x - rect.ul.x + 1, rect.lr.y - rect.ul.y + 1};
  };
  for (uint32_t k = 0; k < uiImageNum; ++k) {
    ALG_CHECK_STATUS(check(Picture(imageSrcVec[k]), Picture(imageDstVec[k]), areaOf(k)));
  }
  for (uint32_t k = 0; k < uiImageNum; ++k) {
    // Aligning moves an odd start back by one and shortens an odd size, so the checked bounds
    // still hold: x 3 with width 4 becomes columns 2 to 5. A size of 1 becomes 0, which leaves a
    // plain copy.
    enhance(Picture(imageSrcVec[k]), Picture(imageDstVec[k]), areaOf(k).aligned());
  }
  return 0;
}
