/*
 * Makes the input in two passes over the batch. The first settles the kind of elements, opens the
 * targets for writing, and plans and rehearses the pictures one by one: the slot in the input, the
 * region of the source and the place within the slot. The second draws these plans with one block
 * of scratch memory. The resize parameters exist twice: one copy decides the placement, the other
 * goes to the drawing tools with the fixed scale switched off, so that nothing is placed twice.
 */
#include "algutils/src/algutils/common/network_input/network_input.h"

#include <algorithm>

#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"
#include "algutils/src/algutils/common/network_input/input_drawing.h"

namespace {

using yra::InputDrawing;
using yra::InputElements;
using yra::InputPainter;
using yra::InputRects;
using yra::NetworkInputCall;
using yra::PictureTools;
using yra::Where;

constexpr uint32_t kDrawNothing = 2;  // a dst_fill_flag

// What holds without a csc_param.
CNNPreProcessCscParam default_csc_param(uint32_t default_fixed_scale) {
  CNNPreProcessCscParam options{};
  options.size = sizeof options;
  if (default_fixed_scale == 1) {
    options.is_fixed_scale = 1;
    options.fill_color = 0x808080;
  }
  return options;
}

// Whether a picture can be narrowed to begin at another pixel than its first.
bool canBeCropped(const zqyra_pic_tag &picture) {
  // Tried out on a copy: where crop_picture() leaves the first address alone, a place away from
  // the origin would be drawn in the wrong spot.
  zqyra_pic_tag part = picture;
  crop_picture(&part, 1, 0, 1, 1);
  return part.buffer_addr1.addr1 != picture.buffer_addr1.addr1;
}

// The pass that makes the elements of an input, as the log names it.
const char *passOf(uint32_t dest_data_type) {
  switch (dest_data_type) {
    case CNN_PREPROCESS_DEST_32F:
      return "subMeanAndNormalizeU8toF32";
    case CNN_PREPROCESS_DEST_32S_Q12:
      return "subMeanAndNormalizeU8toS32";
    case CNN_PREPROCESS_DEST_16F:
      return "subMeanAndNormalizeU8toF16";
    // Only the two byte types are left here, as chooseElements() has refused the rest.
    default:
      return "subMeanAndNormalizeAndQuantizeU8toU8";
  }
}

// The input's matrix, or one for each of its planes.
class Targets {
 public:
  // The caller's pointer is one matrix handle, or an array of them when dst_matrix_num is not 0.
  // An array of one still counts as a list.
  explicit Targets(const NetworkInputCall &call)
      : single_(static_cast<kepo_matrix_t>(call.dst)),
        list_(call.ctrl->dst_matrix_num ? static_cast<const kepo_matrix_t *>(call.dst) : &single_),
        count_(std::max(call.ctrl->dst_matrix_num, 1u)) {}
  // list_ may point to the object's own single_, so a copy would refer to the original.
  Targets(const Targets &) = delete;
  Targets &operator=(const Targets &) = delete;

  const kepo_matrix_t *begin() const { return list_; }
  const kepo_matrix_t *end() const { return list_ + count_; }
  int32_t count() const { return static_cast<int32_t>(count_); }
  bool isList() const { return list_ != &single_; }

 private:
  const kepo_matrix_t single_;
  const kepo_matrix_t *const list_;
  const uint32_t count_;
};

class NetworkInput {
 public:
  NetworkInput(AlgUtilsACCUnit &unit, PictureTools &tools, const NetworkInputCall &call)
      : unit_(unit),
        tools_(tools),
        call_(call),
        ctrl_(*call.ctrl),
        targets_(call),
        rects_(call.rect, call.src_num, ctrl_.dst_rect_flag),
        options_(call.param->csc_param ? *call.param->csc_param : default_csc_param(call.param->default_fixed_scale)),
        toolOptions_(options_) {
    toolOptions_.is_fixed_scale = 0;  // pictures are placed here
  }

  // Passes on a non-zero status of chooseElements() unchanged, and gives -1 for the failures after
  // it.
  int run() {
    const int status = chooseElements();
    if (status != 0) return status;
    for (kepo_matrix_t target : targets_) {
      if (KEPO_Matrix_Write(target) != 0) return -1;
    }
    const InputPainter painter(tools_, toolOptions_, isPlain_ ? nullptr : &elements_);
    const uint32_t count = call_.src_num;
    auto *const drawings =
        reinterpret_cast<InputDrawing *>(unit_.update_vector_buffer(uint64_t{count} * sizeof(InputDrawing)));
    // Counts the pictures up to the first that is refused. If the third of five is, two are ready:
    // a plain input gets these two drawn and the call still gives -1, while an input of elements
    // is left undrawn.
    uint32_t ready = 0;
    while (ready < count && plan(ready, drawings[ready]) && painter.rehearse(drawings[ready])) ++ready;
    if (ready < count && !isPlain_) return -1;
    if (!draw(painter, drawings, ready) || ready < count) return -1;

    set_dst_fill_flag(call_.src_image, call_.param, &ctrl_);
    // The range covers the groups up to that of the last picture: 7 pictures at a depth of 4 end
    // in group 1, which makes 2.
    for (kepo_matrix_t target : targets_) KEPO_Matrix_SetActiveRange(target, 0, 0, placeOf(count - 1).group + 1);
    return 0;
  }

 private:
  // Of a picture in the dimensions 0 and 2 of an input with five of them; else the second is 0.
  struct Index {
    int32_t group, depth;
  };

  // With a depth of 4, picture 6 goes to group 1, depth 2. With a depth of 1 the group is the
  // picture's number.
  Index placeOf(uint32_t i) const {
    const kepo_matrix_t target = *targets_.begin();
    const uint32_t depth = KEPO_Matrix_Ndims(target) == 5 ? KEPO_Matrix_Size(target, 2) : 1;
    return {static_cast<int32_t>(i / depth), static_cast<int32_t>(i % depth)};
  }

  int chooseElements();
  bool plan(uint32_t i, InputDrawing &drawing);
  bool openSlot(uint32_t i, zqyra_pic_tag &slot);
  bool openSource(uint32_t i, bool align, zqyra_pic_tag &src);
  bool place(uint32_t i, bool align, InputDrawing &drawing);
  bool keepShape(bool align, InputDrawing &drawing);
  bool hasUsableSides(const InputDrawing &drawing);
  bool draw(const InputPainter &painter, const InputDrawing *drawings, uint32_t count);

  AlgUtilsACCUnit &unit_;
  PictureTools &tools_;
  const NetworkInputCall &call_;
  zqyra_alg_utils_cnnpre_param_tag &ctrl_;
  const Targets targets_;
  const InputRects rects_;
  const zqyra_image_resize_param_tag options_;
  zqyra_image_resize_param_tag toolOptions_;
  InputElements elements_;
  bool isPlain_ = false;  // samples stay as they are
};

// For byte types the quantisation of the matrices decides. If it keeps the samples as they are,
// elements_ is left without init() and run() hands the painter none; otherwise its scale and bias
// are added after init().
int NetworkInput::chooseElements() {
  const uint32_t dest = call_.param->dest_data_type;
  const bool isByte = dest == CNN_PREPROCESS_DEST_8BIT || dest == CNN_PREPROCESS_DEST_8U_ONLY;
  if (!isByte && (dest < CNN_PREPROCESS_DEST_32F || dest > CNN_PREPROCESS_DEST_16F)) return -1;
  const kepo_matrix_t first = *targets_.begin();
  const uint32_t type = KEPO_Matrix_Type(first);
  yra::Quantisation quantisation;
  if (isByte) {
    quantisation = yra::quantisationOf(targets_.begin(), targets_.count(), dest);
    isPlain_ = quantisation.keepsSamples();
    if (isPlain_) return 0;
  }
  const char *const pass = passOf(dest);
  const int status = elements_.init(Where{pass, __LINE__}, *call_.param, ctrl_.dst_cs, type,
                                    tools_.planeRowFor(KEPO_MATRIX_TYPE_BASE(type)));
  if (status != 0) {
    LOG_INPUT_FAULT(tools_, "%s failed, ret:%d\n", pass, status);
    LOG_INPUT_FAULT(tools_, "subMeanAndNormalize failed, ret:%d\n", status);
    return status;
  }
  if (isByte) elements_.quantise(quantisation.scale, quantisation.bias);
  return 0;
}

bool NetworkInput::plan(uint32_t i, InputDrawing &drawing) {
  const int32_t colorSpace = KEPO_Image_ColorSpace(call_.src_image[i]);
  uint32_t alignsSource, alignsSlot;
  get_cvt_flags(&alignsSource, &alignsSlot, colorSpace, static_cast<int32_t>(ctrl_.dst_cs), options_.is_cvt_first);
  if (!openSlot(i, drawing.slot) || !openSource(i, alignsSource, drawing.src)) return false;
  const zqyra_image_info_tag &slot = drawing.slot.image_info;
  // The OR has its lowest bit set when either side is odd, so 640 x 481 is refused.
  if (alignsSlot && (slot.width | slot.height) & 1) {
    LOG_INPUT_FAULT(tools_, "dst matrix is not even aligned with color space %d\n", ctrl_.dst_cs);
    return false;
  }
  drawing.isDrawn = ctrl_.dst_fill_flag != kDrawNothing;
  return place(i, alignsSlot, drawing) && (!drawing.isDrawn || hasUsableSides(drawing));
}

bool NetworkInput::openSlot(uint32_t i, zqyra_pic_tag &slot) {
  const kepo_matrix_t *const list = targets_.begin();
  // An input of five dimensions finds a picture by group and depth and must be a single matrix;
  // others may come as a list.
  if (KEPO_Matrix_Ndims(list[0]) != 5) {
    return KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(list, targets_.count(), &slot, KEPO_PIC_ADDR_CPU,
                                                          static_cast<int32_t>(i), ctrl_.dst_cs) == 0;
  }
  if (targets_.isList()) {
    LOG_INPUT_FAULT(tools_, "KEPO_Matrix_Construct_ZqyraPicImg_Index5d not support kepo_matrix_t* !!!\n");
    return false;
  }
  const auto [group, depth] = placeOf(i);
  return KEPO_Matrix_Construct_ZqyraPicImg_Index5d(list[0], &slot, KEPO_PIC_ADDR_CPU, group, depth, ctrl_.dst_cs) == 0;
}

bool NetworkInput::openSource(uint32_t i, bool align, zqyra_pic_tag &src) {
  kepo_image_t const image = call_.src_image[i];
  KEPO_Rect_t rect;
  get_src_rect(&rect, call_.src_image, rects_.src, static_cast<int32_t>(i), static_cast<int32_t>(ctrl_.disable_roi),
               align);
  if (KEPO_Image_Construct_ZqyraPicImg_Rect(image, &src, KEPO_PIC_ADDR_CPU, &rect) != 0) {
    LOG_INPUT_FAULT(tools_, "src_image[%d]_w_h(%d_%d), tmp_Rect_ul_x_y_(%d_%d)_lr_x_y(%d_%d)\n", i,
                    KEPO_Image_Width(image), KEPO_Image_Height(image), rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y);
    return false;
  }
  const int32_t colorSpace = KEPO_Image_ColorSpace(image);
  // For an input of luma alone, the luma of a 4:2:0 picture already is what is wanted, so the
  // source passes as a grey picture.
  const bool isLumaTaken =
      ctrl_.dst_cs == KEPO_YRA_COLORSPACE_Y && (colorSpace == KEPO_YRA_COLORSPACE_Y || yra::isKepoYuv420(colorSpace));
  if (isLumaTaken) src.image_info.color_space = ZQYRA_COLORSPACE_GRAY;
  return KEPO_Image_ForEachMatrix(image, KEPO_Matrix_Read, isLumaTaken) == 0;
}

bool NetworkInput::place(uint32_t i, bool align, InputDrawing &drawing) {
  // The fixed scale goes before the caller's rectangles, which then have no effect. Without
  // either, the picture fills the slot and nothing is painted.
  if (options_.is_fixed_scale != 0) return keepShape(align, drawing);
  const uint32_t width = drawing.slot.image_info.width, height = drawing.slot.image_info.height;
  drawing.place = {0, 0, width, height};
  drawing.isPainted = rects_.dst && ctrl_.dst_fill_flag != 0;
  if (!rects_.dst) return true;
  const KEPO_Rect_t &rect = rects_.dst[i];
  const auto isWithin = [](int32_t first, int32_t last, uint32_t size) {
    // The last pixel belongs to the rectangle, so in a width of 640 the span 0 to 639 passes and 0
    // to 640 does not. First and last must differ, which refuses spans of one pixel.
    return first >= 0 && first < last && static_cast<uint32_t>(last) < size;
  };
  if (!isWithin(rect.ul.x, rect.lr.x, width) || !isWithin(rect.ul.y, rect.lr.y, height)) return false;
  yra::Area &area = drawing.place;
  rect_to_roi(&rect, align, &area.x, &area.y, &area.width, &area.height);
  if (!drawing.isDrawn) area = {};  // all of the slot is painted
  // A place at the origin needs no crop, so it is accepted even in slots that cannot be cropped.
  return (area.x == 0 && area.y == 0) || canBeCropped(drawing.slot);
}

bool NetworkInput::keepShape(bool align, InputDrawing &drawing) {
  const zqyra_image_info_tag &src = drawing.src.image_info, &slot = drawing.slot.image_info;
  const auto mode = static_cast<int32_t>(options_.is_fixed_scale);
  auto &[x, y, width, height] = drawing.place;
  calc_fixed_scale_rect(mode, align, src.width, src.height, slot.width, slot.height, &x, &y, &width, &height);
  // The fill flag has no say here: a place of 640 x 360 in a slot of 640 x 640 leaves 280 rows to
  // paint.
  drawing.isPainted = width < slot.width || height < slot.height;
  if (width > 0 && height > 0) return true;
  LOG_INPUT_FAULT(tools_,
                  "get fisedscale out rect width or height is 0. rect_width:%d  rect_height:%d, rect_left:%d "
                  "rect_top:%d\n",
                  width, height, x, y);
  LOG_INPUT_FAULT(tools_, "src_img_w:%d src_img_h:%d dst_img_w:%d dst_img_h:%d  is_fixed_scale:%d dst_need_align:%d\n",
                  src.width, src.height, slot.width, slot.height, mode, align);
  return false;
}

// A resize needs two samples in each direction.
bool NetworkInput::hasUsableSides(const InputDrawing &drawing) {
  const zqyra_image_info_tag &src = drawing.src.image_info;
  const auto &[x, y, width, height] = drawing.place;
  const bool resizes = src.width != width || src.height != height;
  // A picture that keeps its size may be one pixel wide: 1 x 1 onto 1 x 1 passes, while 1 x 50
  // onto 20 x 20 is refused.
  if (!resizes || std::min({src.width, src.height, width, height}) >= 2) return true;
  const bool converts = src.color_space != drawing.slot.image_info.color_space;
  // The message names the picture between the two steps, if there is one: after a resize it has
  // the size of the place, after a conversion that of the source.
  const bool convertsFirst = converts && options_.is_cvt_first, resizesFirst = converts && !convertsFirst;
  LOG_INPUT_FAULT(tools_, "%s width,height[%d:%d], dst_img width,height[%d:%d], must be greater than or equal to 2\n",
                  resizesFirst    ? "resize_dst_img"
                  : convertsFirst ? "convert_dst_img"
                                  : "src_img",
                  resizesFirst ? width : src.width, resizesFirst ? height : src.height, width, height);
  return false;
}

bool NetworkInput::draw(const InputPainter &painter, const InputDrawing *drawings, uint32_t count) {
  uint64_t size = 0;
  // Each picture is drawn from the start of the same memory, so the largest need counts and not
  // the sum: 1000, 4000 and 2000 bytes take 4000.
  for (uint32_t i = 0; i < count; ++i) size = std::max(size, painter.scratchSize(drawings[i]));
  uint8_t *const scratch = size > 0 ? unit_.scratch<uint8_t>(size) : nullptr;
  if (size > 0 && !scratch) return false;
  return std::all_of(drawings, drawings + count,
                     [&](const InputDrawing &drawing) { return painter.draw(drawing, scratch); });
}

}  // namespace

int yra::makeNetworkInput(AlgUtilsACCUnit &unit, PictureTools &tools, const NetworkInputCall &call) {
  return NetworkInput(unit, tools, call).run();
}
