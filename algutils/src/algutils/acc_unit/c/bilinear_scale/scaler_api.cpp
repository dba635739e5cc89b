/*
 * Scales or converts whole pictures through a handle that is planned once and then reused. Opening
 * checks the sizes and decides which converters, work buffers and scaler context exist; processing
 * takes its path from which of these pointers are set. The longest path runs from the source
 * through in_buffer, the scaler and out_buffer to the destination. Buffers and context state
 * belong to the handle, so two calls on one handle must not overlap.
 */
#include "algutils/include/scaler/scaler_api.h"

#include <algorithm>
#include <cstdio>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/scaler/convert.h"
#include "algutils/include/scaler/scaler.h"
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/planes.h"

using namespace yra::scaler;
using ConvertHandle = std::unique_ptr<CONVERT_handle, FreedBy<CONVERT_close>>;

// Without a context it only converts, with in_convert. With one, each convert handle is a stage, whose buffer holds the
// picture as yuv420p.
struct SCALE_handle {
  SCALE_config config;
  std::unique_ptr<scaler_context, FreedBy<scaler_context_free>> context;
  ConvertHandle in_convert, out_convert;
  // in_buffer has the source size and out_buffer the destination size; either is null where its
  // stage is not needed.
  std::unique_ptr<uint8_t[]> in_buffer, out_buffer;
};

namespace {

bool hasUsableSizes(yra::Where where, const SCALE_config &c) {
  if (std::min({c.src_width, c.src_height, c.src_stride, c.dst_width, c.dst_height, c.dst_stride}) <= 1) {
    ALG_LOG_ERR_AT(where, "[Error: Input/Output buffer width/height/stride should larger than 1]\n");
    return false;
  }
  // The lowest bit of the joined values is set as soon as one is odd: 640, 480, 321 and 240 fail
  // for the 321.
  if ((c.src_width | c.src_height | c.dst_width | c.dst_height) % 2 != 0) {
    ALG_LOG_ERR_AT(where,
                   "Input/Output buffer width/height should be even number <%d %d>-<%d %d> color <%d %d> flag %d \n",
                   c.src_width, c.src_height, c.dst_width, c.dst_height, c.src_format, c.dst_format, c.flags);
    return false;
  }
  // The strides of the config are only checked; processing goes by those of each picture.
  if (c.src_width > c.src_stride || c.dst_width > c.dst_stride) {
    ALG_LOG_ERR_AT(where, "Input/Output buffer width larger than stride]\n");
    return false;
  }
  if (std::max({c.src_width, c.src_height, c.dst_width, c.dst_height}) > kMaxSide) {
    ALG_LOG_ERR_AT(where, "Input/Output buffer width/height larger than %d\n", kMaxSide);
    return false;
  }
  return true;
}

bool openConvert(ConvertHandle &convert, int32_t width, int32_t height, int32_t from, int32_t to) {
  const CONVERT_config config{width, height, scale_format_to_convert(from), scale_format_to_convert(to)};
  CONVERT_handle *opened = nullptr;
  const int status = CONVERT_open(&opened, &config);
  // Taken over before the status is looked at, so that a handle left by a failed open is closed as
  // well.
  convert.reset(opened);
  return status == 0;
}

// A stage is needed where the two formats differ.
bool openStage(ConvertHandle &convert, std::unique_ptr<uint8_t[]> &buffer, int32_t width, int32_t height, int32_t from,
               int32_t to) {
  // Success without converter or buffer, which SCALE_process takes as the sign to use the caller's
  // picture directly.
  if (from == to) return true;
  if (!openConvert(convert, width, height, from, to)) return false;
  buffer.reset(new (std::nothrow) uint8_t[scale_plane_bytes(SCALER_FMT_YUV420P, width, height)]);
  if (!buffer) printf("[Error: Temp buffer alloc Failed]\n");
  return buffer != nullptr;
}

bool openContext(SCALE_handle &handle, int32_t from, int32_t to) {
  const SCALE_config &c = handle.config;
  handle.context.reset(scaler_context_create(c.src_width, c.src_height, from, c.dst_width, c.dst_height, to,
                                             c.flags | zq_simd_a, nullptr, nullptr, nullptr));
  if (!handle.context) {
    printf("[Error:Cannot initialize the conversion context]\n");
    return false;
  }
  // The row code reads this flag to leave chroma out, so it must be set before the first slice.
  handle.context->y_only = c.y_only;
  return true;
}

// NV12 at 640x480 to yuv420p of the same size needs in_convert alone, without a buffer. To NV12 at
// 320x240 it takes both converters with the scaler between them. If a step fails, what was opened
// before it stays in the handle and is freed with it.
bool plan(SCALE_handle &handle) {
  const SCALE_config &c = handle.config;
  if (c.src_width == c.dst_width && c.src_height == c.dst_height) {
    // Luma alone is the same in both formats.
    if (c.src_format == c.dst_format || c.y_only) return openContext(handle, c.src_format, c.src_format);
    return openConvert(handle.in_convert, c.src_width, c.src_height, c.src_format, c.dst_format);
  }
  // SCALE_open lets only yuv420p and NV12 come here, whose luma the scaler handles without a
  // converter.
  if (c.y_only) return openContext(handle, c.src_format, c.dst_format);
  constexpr int32_t kWork = SCALER_FMT_YUV420P;
  return openStage(handle.in_convert, handle.in_buffer, c.src_width, c.src_height, c.src_format, kWork) &&
         openStage(handle.out_convert, handle.out_buffer, c.dst_width, c.dst_height, kWork, c.dst_format) &&
         openContext(handle, kWork, kWork);
}

// Semi-planar formats need one stride for both planes. For yuv420p a luma stride of 642 asks for
// 321 in both chroma planes. Other formats pass.
bool hasRelatedStrides(int32_t format, const int32_t stride[]) {
  if (describe(format).isSemiPlanar() && stride[0] != stride[1]) {
    printf("[Error: dst_format:%d y_stride must be equal uv_stride, current y_stride is [%d], uv_stride is [%d]\n",
           format, stride[0], stride[1]);
    return false;
  }
  if (format == SCALER_FMT_YUV420P && (stride[1] != stride[0] >> 1 || stride[2] != stride[0] >> 1)) {
    printf("[Error dst_format:%d u_stride[%d] and v_stride[%d] must be equal y_stride/2[%d]\n", format, stride[1],
           stride[2], stride[0] >> 1);
    return false;
  }
  return true;
}

bool hasUsablePictures(const SCALE_handle &handle, const SCALE_picture *src, const SCALE_picture *dst) {
  const SCALE_config &c = handle.config;
  // Rows written into the source would spoil those still to be read. Two null first planes are
  // equal too and end here.
  if (src && dst && src->plane[0] == dst->plane[0]) {
    printf("[Error: Please use different Buffers for Input and Output]\n");
    return false;
  }
  if (dst && handle.in_buffer && !hasRelatedStrides(c.dst_format, dst->stride)) return false;
  // A null picture fails here, and luma-only work asks for the first plane alone.
  const auto isWhole = [&](const SCALE_picture *picture, const FormatDesc &format, int32_t width) {
    return picture && holdsRows(*picture, format, c.y_only ? 1 : format.planes, width);
  };
  if (isWhole(src, describe(c.src_format), c.src_width) && isWhole(dst, describe(c.dst_format), c.dst_width))
    return true;
  printf("[Error: Buffer lacks a plane, or its stride is below the width]\n");
  return false;
}

// The size must be the one that plan allocated the buffer for. The picture only points into the
// buffer, which the handle keeps.
SCALE_picture workPicture(uint8_t *buffer, int32_t width, int32_t height) {
  scale_plane_set set;
  scale_plane_layout(&set, buffer, SCALER_FMT_YUV420P, width, height);
  return {{set.plane[0], set.plane[1], set.plane[2]}, {set.line_size[0], set.line_size[1], set.line_size[2]}};
}

bool convert(CONVERT_handle *handle, const SCALE_picture &src, const SCALE_picture &dst, int32_t width,
             int32_t height) {
  const auto record = [=](const SCALE_picture &picture) {
    CONVERT_picture sized{{}, {static_cast<uint32_t>(width)}, {static_cast<uint32_t>(height)}, {}};
    std::copy_n(picture.plane, 4, sized.plane);
    std::copy_n(picture.stride, 4, sized.stride);
    return sized;
  };
  CONVERT_picture from = record(src), to = record(dst);
  return CONVERT_process(handle, &from, &to) == 0;
}

bool scale(scaler_context &context, SCALE_picture src, SCALE_picture dst) {
  // The scaler steps through byte pointers, so the first stride is turned into bytes. The pictures
  // are copies, and the caller's strides stay as they were.
  src.stride[0] *= describe(context.src_format).strideUnit();
  dst.stride[0] *= describe(context.dst_format).strideUnit();
  // One slice from row 0 over the full height, which makes the row code start its rings afresh.
  // Any other count than the full destination height, such as 0 for a refused slice, is a failure.
  return scaler_scale_slice(&context, src.plane, src.stride, 0, context.src_height, dst.plane, dst.stride) ==
         context.dst_height;
}

}  // namespace

SCALE_handle *SCALE_open(const SCALE_config *config) {
  if (!config || !hasUsableSizes(YRA_HERE, *config)) return nullptr;
  std::unique_ptr<SCALE_handle> handle(new (std::nothrow) SCALE_handle{*config, {}, {}, {}, {}, {}});
  if (!handle) {
    ALG_LOG_ERR("Can not malloc memory for handle]\n");
    return nullptr;
  }
  const auto suitsLumaOnly = [](int32_t format) { return format == SCALER_FMT_YUV420P || format == SCALER_FMT_NV12; };
  if (config->y_only && !(suitsLumaOnly(config->src_format) && suitsLumaOnly(config->dst_format))) {
    printf(
        "[Error: scale only y, just supported with:\n\tsrc_format(SCALER_FMT_YUV420P | SCALER_FMT_NV12)\n"
        "\tdst_format(SCALER_FMT_YUV420P | SCALER_FMT_NV12)]\n");
    return nullptr;
  }
  // Released only once the whole plan has succeeded; otherwise the unique_ptr closes what was
  // already opened.
  return plan(*handle) ? handle.release() : nullptr;
}

int SCALE_process(SCALE_handle *handle, const SCALE_picture *src, SCALE_picture *dst) {
  if (!handle) {
    printf("[Error: Scale Handler is empty]\n");
    return -1;
  }
  // Must stay ahead of the rest, which dereferences both pictures.
  if (!hasUsablePictures(*handle, src, dst)) return -1;
  const SCALE_config &c = handle->config;
  // This changes the caller's own record: after a luma-only call its chroma pointers are null and
  // their strides 0.
  for (int p = 1; c.y_only && p < 3; ++p) {
    dst->plane[p] = nullptr;
    dst->stride[p] = 0;
  }
  if (!handle->context) return convert(handle->in_convert.get(), *src, *dst, c.src_width, c.src_height) ? 0 : -1;

  const SCALE_picture from = handle->in_buffer ? workPicture(handle->in_buffer.get(), c.src_width, c.src_height) : *src;
  const SCALE_picture to = handle->out_buffer ? workPicture(handle->out_buffer.get(), c.dst_width, c.dst_height) : *dst;
  // The order is fixed: the scaler reads what this fills, and the last conversion reads what the
  // scaler wrote.
  if (handle->in_buffer && !convert(handle->in_convert.get(), *src, from, c.src_width, c.src_height)) return -1;
  if (!scale(*handle->context, from, to)) return -1;
  if (handle->out_buffer && !convert(handle->out_convert.get(), to, *dst, c.dst_width, c.dst_height)) return -1;
  return 0;
}

// Null is allowed. The members free the converters, context and buffers.
void SCALE_close(SCALE_handle *handle) {
  delete handle;
}
