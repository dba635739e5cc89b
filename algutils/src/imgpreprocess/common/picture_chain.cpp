// Entries that resize and convert in one call, with pictures of their own between the steps.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/imgpreprocess/common/image.h"
#include "algutils/src/imgpreprocess/common/picture_check.h"
#include "algutils/src/imgpreprocess/common/picture_walk.h"
#include "algutils/src/imgpreprocess/common/work_array.h"

namespace {

using yra::Caller;
using yra::WorkArray;

// Unsigned, as the picture's own fields are, so that the remainders taken below are never
// negative.
struct Size {
  uint32_t width, height;
};

Size sizeOf(const zqyra_pic_tag &pic) {
  return {pic.image_info.width, pic.image_info.height};
}

// The next sizes that a picture of the colour space can have.
Size roundedDown(Size size, uint32_t space) {
  // The grid is what rows and columns must be multiples of: with a grid of 2 by 2, 641x481 becomes
  // 640x480. Both grid numbers are divisors here and must not be 0, for unknown colour spaces too.
  const yra::PlaneLayout &layout = yra::pictureLayout(space);
  return {size.width - size.width % layout.gridCols, size.height - size.height % layout.gridRows};
}
// Adding one less than the grid before rounding down leaves a fitting size as it is: with a grid
// of 2, 640 goes over 641 back to 640, and 641 over 642 to 642.
Size roundedUp(Size size, uint32_t space) {
  const yra::PlaneLayout &layout = yra::pictureLayout(space);
  return roundedDown({size.width + layout.gridCols - 1, size.height + layout.gridRows - 1}, space);
}

// Two arrays, because the output of one step is the input of the next: with a single one, a
// conversion after a resize would write over what it reads. A later chain of the same thread uses
// them again, so nothing in them outlasts a picture.
thread_local WorkArray<uint8_t> resizedMemory, convertedMemory;

// A picture on its way through the steps. Each step answers 0, or logs and answers why it failed.
class Chain {
 public:
  struct Setup {
    Caller caller;
    zqyra_image_resize_param_tag param;
    const char *resizeFailed, *convertFailed;  // lines of the log
    // A given buffer must hold Image_CalSize bytes of the picture between the steps, whose size
    // may be rounded up from that of the destination.
    void *resizeBuffer, *convertBuffer;        // null: memory of the thread
  };

  Chain(const Setup &setup, const zqyra_pic_tag &picture) : setup_(setup), picture_(picture) {}

  // After resize or convert this describes work memory, good until the next step that writes to
  // the same buffer.
  const zqyra_pic_tag &picture() const { return picture_; }

  // The last step of a chain may write to the destination itself.
  int resizeInto(zqyra_pic_tag to) {
    // Both rectangles are null because regions were already made into pictures of their own before
    // the chain began. The destination comes by value, so a caller's const picture can be given to
    // a function that wants a pointer it may write through.
    const int status = ZQYRA_ImageResizeExt_c(&picture_, nullptr, &to, nullptr, 1, &setup_.param, nullptr);
    return advance(to, status, setup_.resizeFailed);
  }
  int convertInto(zqyra_pic_tag to) {
    const int status = ZQYRA_ImageConvertExt_c(&picture_, nullptr, &to, nullptr, 1, &setup_.param, nullptr);
    return advance(to, status, setup_.convertFailed);
  }

  // These two do nothing to a picture that is as wanted.
  int resize(Size size) {
    // Compared with the picture as the steps so far have left it, not with the one the chain began
    // with.
    if (size.width == picture_.image_info.width && size.height == picture_.image_info.height) return 0;
    zqyra_pic_tag to;
    // lay runs first and fills in the description; only if it succeeds is it copied into the step.
    return lay(to, size, picture_.image_info.color_space, setup_.resizeBuffer, resizedMemory) ? resizeInto(to) : -1;
  }
  // An odd last column or row is left out where the colour space cannot have one.
  int convert(uint32_t space) {
    if (space == picture_.image_info.color_space) return 0;
    zqyra_pic_tag to;
    const Size size = roundedDown(sizeOf(picture_), space);
    return lay(to, size, space, setup_.convertBuffer, convertedMemory) ? convertInto(to) : -1;
  }

 private:
  bool lay(zqyra_pic_tag &pic, Size size, uint32_t space, void *given, WorkArray<uint8_t> &own) const {
    // A picture without samples needs an address only: the step that gets it tells what is wrong.
    const bool hasSamples = yra::isKnownPicture(space) && size.width != 0 && size.height != 0;
    // The 1 keeps a picture without samples apart from a size of 0 out of Image_CalSize, which
    // counts as a failure below, even if the caller gave a buffer.
    const uint32_t bytes = hasSamples ? Image_CalSize(space, size.width, size.height) : 1;
    void *const memory = bytes == 0 ? nullptr : given ? given : own.get(bytes);
    if (!memory) {
      PICTURE_LOG_ERR(setup_.caller, "no work memory for [%dx%d] with color space: %d\n", size.width, size.height,
                      space);
      return false;
    }
    ZQYRA_ImageInit(&pic, size.width, size.height, space, memory, nullptr);
    return true;
  }

  // The chain moves on even if the step failed, and its picture is then one that was not properly
  // written. Callers must therefore stop at any status other than 0.
  int advance(const zqyra_pic_tag &to, int status, const char *failed) {
    if (status != 0) PICTURE_LOG_ERR(setup_.caller, "%s", failed);
    picture_ = to;
    return status;
  }

  // Only a reference: the setup must outlive the chain. The entries keep it as a local for the
  // whole of their loop.
  const Setup &setup_;
  zqyra_pic_tag picture_;
};

// Whichever order is_cvt_first asks for, the last step writes straight to the destination, so one
// picture between the steps is enough. That last step runs even where size or colour space already
// agree.
int resizeAndConvert(const Chain::Setup &setup, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  Chain chain(setup, src);
  if (setup.param.is_cvt_first) {
    ALG_CHECK_STATUS(chain.convert(dst.image_info.color_space));
    return chain.resizeInto(dst);
  }
  // Of a picture that had to be larger than the destination the conversion takes as much as fits.
  if (!yra::sameSize(src, dst)) ALG_CHECK_STATUS(chain.resize(roundedUp(sizeOf(dst), src.image_info.color_space)));
  // For a destination of 101x51 and a source whose grid is 2 by 2, the resize has made 102x52, and
  // 101x51 of it is converted. With equal sizes the source itself is read.
  return chain.convertInto(dst);
}

int convertInOnePass(const Caller &caller, const zqyra_pic_tag &src, const zqyra_pic_tag &dst) {
  const uint32_t from = src.image_info.color_space, to = dst.image_info.color_space;
  // Looked up before the planes are checked, so an unsupported pair answers -3 whatever the
  // addresses are.
  const cvt_cs_resize_func convert = find_cvt_cs_resize_func(from, to);
  if (!convert) {
    PICTURE_LOG_ERR(caller, "Not support color %d -> %d.\n", from, to);
    return -3;
  }
  const zqyra_pic_tag source = yra::unified(src), target = yra::unified(dst);
  ALG_CHECK_STATUS(yra::checkCpuPlanes(caller, source, target));
  const yra::KernelPlanes in(source), out(target);
  // Neither the caller's parameters nor those of the environment reach the kernel on this path.
  const zqyra_image_resize_param_tag param{};
  const int status = convert(in.data, in.strides, out.data, out.strides, source.image_info.width,
                             source.image_info.height, target.image_info.width, target.image_info.height, &param);
  if (status != 0) PICTURE_LOG_ERR(caller, "convert failed. %d -> %d ret:%d\n", from, to, status);
  return status;
}

// ---- Input of networks

zqyra_image_resize_param_tag resizeParamOf(const zqyra_image_cnnpre_param_tag &param) {
  // The caller's own resize parameters replace everything below: fixed_scale is not looked at when
  // they are given.
  if (param.csc_param) return *param.csc_param;
  zqyra_image_resize_param_tag own{};
  own.size = sizeof own;
  if (param.fixed_scale == 1) {
    own.is_fixed_scale = 1;
    own.fill_color = 0x808080;
  }
  return own;
}

// A grey input needs only the first plane of a YUV picture.
zqyra_pic_tag regionFor(zqyra_pic_tag src, const zqyra_rect_tag *rect, uint32_t dstSpace) {
  // Refers to the local copy, so the new colour space is not seen by the caller.
  uint32_t &space = src.image_info.color_space;
  // Must come before isGrayOfYuv is asked, since its list names I420.
  if (space == 19 && dstSpace == ZQYRA_COLORSPACE_GRAY) space = ZQYRA_COLORSPACE_I420;  // their planes are alike
  zqyra_pic_tag region = yra::unified(src, rect);
  // The rectangle has been applied with the YUV layout by now. Once both sides are grey, the
  // convert steps of prepareInput find nothing to do, and no chroma is converted.
  if (yra::isGrayOfYuv(space, dstSpace)) region.image_info.color_space = ZQYRA_COLORSPACE_GRAY;
  return region;
}

// samples may have a column and a row more than the input.
int writeInput(const Caller &caller, zqyra_pic_tag samples, zqyra_pic_tag &dst,
               const zqyra_image_cnnpre_param_tag &param) {
  if (param.dest_data_type == CNN_PREPROCESS_DEST_8BIT) return ZQYRA_ImageCopy_c(&samples, &dst, 1, nullptr);
  // Only this copy of the description shrinks, the samples stay where they are: 102x52 is read as
  // 101x51 if the destination is that size.
  samples.image_info.width = dst.image_info.width;
  samples.image_info.height = dst.image_info.height;
  if (param.dest_data_type == CNN_PREPROCESS_DEST_32S_Q12) {
    // 4096 is 2 to the power of 12, the value of 1.0 in Q12.
    const int status = ZQYRA_SubmeanNormalizeExt_fixed_c(&samples, &dst, 1, param.mean_value, param.mean_mode,
                                                         param.norm_value, param.norm_mode, nullptr, 4096);
    // The parentheses around Caller keep the preprocessor from splitting the macro's argument at
    // the comma within the braces.
    if (status != 0) PICTURE_LOG_ERR((Caller{"Vorpane", caller.where}), "SubmeanNormalizeExt_fixed_c failed\n");
    return status;
  }
  const int status = ZQYRA_SubmeanNormalizeExt_c(&samples, &dst, 1, param.mean_value, param.mean_mode, param.norm_value,
                                                 param.norm_mode, nullptr);
  if (status != 0) PICTURE_LOG_ERR(caller, "ERROR: SubmeanNormalize\n");
  return status;
}

int prepareInput(const Chain::Setup &setup, const zqyra_pic_tag &region, zqyra_pic_tag &dst,
                 const zqyra_image_cnnpre_param_tag &param) {
  const uint32_t space = dst.image_info.color_space;
  // The lowest bit of the combined value is set if either number is odd: 640 and 481 give a
  // warning, 640 and 480 do not. The work goes on regardless.
  if ((dst.image_info.width | dst.image_info.height) & 1) {
    ALG_LOG_WARN_AT(setup.caller.where, "Odd number size not recommended! Resize area may differ for YUV input!\n");
  }
  // Rounded for both colour spaces, since the resize may happen in either: before the conversion
  // in that of the region, after it in that of the destination.
  const Size size = roundedUp(roundedUp(sizeOf(dst), region.image_info.color_space), space);
  Chain chain(setup, region);
  if (setup.param.is_cvt_first == 1) ALG_CHECK_STATUS(chain.convert(space));
  ALG_CHECK_STATUS(chain.resize(size));
  // Does nothing if the conversion came first. If no step was needed at all, writeInput reads the
  // region itself.
  ALG_CHECK_STATUS(chain.convert(space));
  return writeInput(setup.caller, chain.picture(), dst, param);
}

}  // namespace

int ZQYRA_ImageResizeAndConvertExt_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                                     const zqyra_rect_tag *dst_rects, int32_t num,
                                     const zqyra_image_resize_param_tag *param, const void * /*platform*/) {
  if (num <= 0) return -1;
  const Chain::Setup setup{PICTURE_CALLER,
                           param ? *param : zqyra_image_resize_param_tag{},
                           "ERROR: ImageResizeExt_c\n",
                           "ERROR: ImageConvertExt_c\n",
                           nullptr,
                           nullptr};
  // The first failure ends the call; pictures before it have been written already.
  for (int32_t i = 0; i < num; ++i) {
    // Rectangles are checked before unified turns them into the start and size of a picture, as
    // the chain sees no rectangles any more.
    ALG_CHECK_STATUS(yra::checkRect(setup.caller, "src", yra::rectAt(src_rects, i), src[i]));
    ALG_CHECK_STATUS(yra::checkRect(setup.caller, "dst", yra::rectAt(dst_rects, i), dst[i]));
    ALG_CHECK_STATUS(resizeAndConvert(setup, src_rects ? yra::unified(src[i], &src_rects[i]) : src[i],
                                      dst_rects ? yra::unified(dst[i], &dst_rects[i]) : dst[i]));
  }
  return 0;
}

int ZQYRA_ImageResizeAndConvert_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  // Answered here because the Ext entry would give -1 for an empty list.
  if (num <= 0) return 0;
  const zqyra_image_resize_param_tag param = yra::paramFromEnvironment();
  return ZQYRA_ImageResizeAndConvertExt_c(src, nullptr, dst, nullptr, num, &param, platform);
}

int ZQYRA_ImageConvertAndResize_c(const zqyra_pic_tag *src, zqyra_pic_tag *dst, int32_t num, const void *platform) {
  for (int32_t i = 0; i < num; ++i) {
    // Size is compared first, so a picture that differs in nothing goes to the conversion. Only
    // where both size and colour space differ is a one-pass kernel needed.
    if (yra::sameSize(src[i], dst[i])) {
      ALG_CHECK_STATUS(ZQYRA_ImageConvert_c(&src[i], &dst[i], 1, platform));
    } else if (src[i].image_info.color_space == dst[i].image_info.color_space) {
      ALG_CHECK_STATUS(ZQYRA_ImageResize_c(&src[i], &dst[i], 1, platform));
    } else {
      ALG_CHECK_STATUS(convertInOnePass(PICTURE_CALLER, src[i], dst[i]));
    }
  }
  return 0;
}

int ZQYRA_ImageCNNPreProcess_c(const zqyra_pic_tag *src, const zqyra_rect_tag *src_rects, zqyra_pic_tag *dst,
                               int32_t num, const zqyra_image_cnnpre_param_tag *param, const void * /*platform*/) {
  if (num <= 0) return -1;
  const zqyra_image_cnnpre_param_tag used = param ? *param : zqyra_image_cnnpre_param_tag{};
  // One setup serves all pictures of the call. Its buffers can be shared because each picture has
  // reached its destination before the next one starts.
  const Chain::Setup setup{PICTURE_CALLER,          resizeParamOf(used), "ERROR: ImageResize\n",
                           "ERROR: ImageConvert\n", used.resize_buffer,  used.convert_buffer};
  for (int32_t i = 0; i < num; ++i) {
    const zqyra_rect_tag *const rect = yra::rectAt(src_rects, i);
    ALG_CHECK_STATUS(yra::checkRect(setup.caller, "src", rect, src[i]));
    ALG_CHECK_STATUS(prepareInput(setup, regionFor(src[i], rect, dst[i].image_info.color_space), dst[i], used));
  }
  return 0;
}

int cnn_preprocess_fill_flag(const zqyra_pic_tag *src, const zqyra_rect_tag * /*src_rects*/, const zqyra_pic_tag *dst,
                             const zqyra_rect_tag * /*dst_rects*/, const zqyra_image_cnnpre_param_tag *param) {
  if (!param) return 0;
  const zqyra_image_resize_param_tag *const resize = param->csc_param;
  // The same precedence as in resizeParamOf: csc_param decides if present, fixed_scale otherwise.
  if ((resize ? resize->is_fixed_scale : param->fixed_scale) == 0) return 0;
  // Filling belongs to the resize, so what counts is the colour space the resize works in: that of
  // the destination if the conversion comes first, else that of the source.
  const zqyra_pic_tag *const filled = resize && resize->is_cvt_first ? dst : src;
  return yra::pictureLayout(filled->image_info.color_space).gridRows == 2 ? 2 : 1;
}
