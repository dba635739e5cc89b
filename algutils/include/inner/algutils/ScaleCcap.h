// A pair of images as the scaler library wants it: its configuration, and its regions of interest as pictures.
#pragma once

#include <cstring>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/scaler/scaler_api.h"

class ScaleParam {
 public:
  // The source or the destination.
  class Side {
   public:
    Side(kepo_image_t image, bool isOutput) : colorSpace(KEPO_Image_ColorSpace(image)) {
      for (const Format &each : kFormats) {
        if (each.colorSpace != colorSpace || (!isOutput && each.use == kUnknownAsInput)) continue;
        name = each.name;
        format = each.format;
        accepted = each.use == kBoth || (isOutput && each.use != kNeither);
      }
      KEPO_Rect_t roi{};
      KEPO_Image_GetROI(image, &roi);
      x = roi.ul.x;
      y = roi.ul.y;
      width = roi.lr.x - x + 1;
      height = roi.lr.y - y + 1;
      const kepo_matrix_t first = KEPO_Image_Matrix(image, 0);
      const int32_t step = accepted ? KEPO_Matrix_Stepi(first, KEPO_Matrix_Ndims(first) - 2) : 0;
      isRagged_ = step % desc().strideUnit() != 0;
      stride = isRagged_ ? width : step / desc().strideUnit();
    }

    // The scaler counts strides in pixels. A region whose rows are no whole pixels apart goes through a copy without
    // gaps, of so many bytes; 0 for others.
    size_t tightBytes() const { return isRagged_ ? size_t{1} * desc().rowBytes(0, width) * height : 0; }

    // False for planes that are not those of the format.
    bool layOut(const yra::ImageView &view, uint8_t *tight) {
      if (view.count != desc().planes) return false;
      picture = {};
      for (int p = 0; p < view.count; ++p) {
        picture.plane[p] = view.planes[p].row(p ? y >> desc().vShift : y) + desc().rowBytes(p, x);
        picture.stride[p] = p ? static_cast<int32_t>(view.planes[p].step) : stride;
      }
      region_ = picture.plane[0];
      step_ = view.planes[0].step;
      if (isRagged_) picture.plane[0] = tight;
      return true;
    }

    void copyTight(bool toRegion) const {
      const size_t bytes = desc().rowBytes(0, width);
      for (int32_t r = 0; isRagged_ && r < height; ++r) {
        uint8_t *const inRegion = region_ + r * step_, *const inCopy = picture.plane[0] + r * bytes;
        memcpy(toRegion ? inRegion : inCopy, toRegion ? inCopy : inRegion, bytes);
      }
    }

    const char *name = "unknown";
    int32_t colorSpace, format = SCALER_FMT_NONE;
    bool accepted = false;
    int32_t x, y, width, height, stride;  // of the region of interest
    SCALE_picture picture{};

   private:
    const yra::scaler::FormatDesc &desc() const { return yra::scaler::describe(format); }

    bool isRagged_;
    uint8_t *region_ = nullptr;
    int64_t step_ = 0;
  };

  ScaleParam(kepo_image_t src, kepo_image_t dst, int32_t flags) : input(src, false), output(dst, true) {
    config = {input.width,   input.height, input.stride, output.width,  output.height,
              output.stride, flags,        input.format, output.format, 0};
    if (!output.accepted) {
      ALG_LOG_INFO("[ERROR] ResizeWithCS Output Format is %d %s . This Format is not supported.\n", output.format,
                   output.name);
    }
    if (!input.accepted) {
      ALG_LOG_INFO("[ERROR] ResizeWithCS Input Format is %d %s . This Format is not supported.\n", input.format,
                   input.name);
    }
  }

  bool valid() const { return input.accepted && output.accepted; }

  // Fill the pictures of the two sides from the opened images. `tight` has the side's tightBytes.
  bool getInputParam(const yra::ImageView &src, uint8_t *tight) {
    if (!input.layOut(src, tight)) return false;
    input.copyTight(false);
    return true;
  }
  bool getOutputParam(const yra::ImageView &dst, uint8_t *tight) {
    return output.format != SCALER_FMT_ABGR && output.layOut(dst, tight);
  }
  // After the scaler has written the output's picture.
  void finishOutput() const { output.copyTight(true); }

  // Pairs that are equal in this order can share a handle.
  bool operator<(const ScaleParam &other) const { return memcmp(&config, &other.config, sizeof config) < 0; }

  Side input, output;
  SCALE_config config;

 private:
  enum Use { kNeither, kBoth, kOutput, kUnknownAsInput };

  struct Format {
    int32_t colorSpace;
    const char *name;
    int32_t format;
    Use use;
  };

  static constexpr Format kFormats[] = {
      {KEPO_YRA_COLORSPACE_YUV420, "yuv420", SCALER_FMT_YUV420P, kBoth},
      {KEPO_YRA_COLORSPACE_Y, "y", SCALER_FMT_GRAY8, kNeither},
      {KEPO_YRA_COLORSPACE_YUV420SP, "nv12", SCALER_FMT_NV12, kBoth},
      {KEPO_YRA_COLORSPACE_YUV420SP_VU, "nv21", SCALER_FMT_NV21, kBoth},
      {KEPO_YRA_COLORSPACE_RGB, "rgb24", SCALER_FMT_RGB24, kBoth},
      {KEPO_YRA_COLORSPACE_RGBP, "rgbp", SCALER_FMT_NONE, kNeither},
      {KEPO_YRA_COLORSPACE_BGR, "bgr24", SCALER_FMT_BGR24, kOutput},
      {KEPO_YRA_COLORSPACE_BGRP, "bgrp", SCALER_FMT_NONE, kNeither},
      {KEPO_YRA_COLORSPACE_ARGB, "argb", SCALER_FMT_ARGB, kBoth},
      {KEPO_YRA_COLORSPACE_RGBA, "rgba", SCALER_FMT_RGBA, kUnknownAsInput},
      {KEPO_YRA_COLORSPACE_ABGR, "abgr", SCALER_FMT_ABGR, kUnknownAsInput},
      {KEPO_YRA_COLORSPACE_BGRA, "bgra", SCALER_FMT_BGRA, kBoth},
      {KEPO_YRA_COLORSPACE_1P16, "rgb565", SCALER_FMT_RGB565, kBoth},
      {KEPO_YRA_COLORSPACE_ARGB1555, "rgb555", SCALER_FMT_RGB555, kBoth},
      {KEPO_YRA_COLORSPACE_YUYV, "yuyv422", SCALER_FMT_YUYV422, kBoth},
  };
};
