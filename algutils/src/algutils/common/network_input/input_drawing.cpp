/*
 * Draws one picture into its slot in at most two steps, a conversion and a resize, in the order
 * that the parameters choose. A drawing can first be rehearsed on a tiny corner; the real run then
 * paints the surroundings before it fills the place. A result between two steps lies in scratch
 * memory, and the last one ends in the slot as samples or as elements. The sizing and the run must
 * agree on what is kept, so a change to one must reach the other.
 */
#include "algutils/src/algutils/common/network_input/input_drawing.h"

#include <algorithm>

#include "algutils/include/img_preprocess.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPadFill_c.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcPlacement_c.h"

namespace {

// Rows that are converted and normalised at a time: few enough to stay in the cache, and an even number, as rows may
// share their chroma.
constexpr uint32_t kBandRows = 16;

struct Shape {
  uint32_t colorSpace, width, height;
};

Shape shapeOf(const zqyra_pic_tag &picture) {
  return {picture.image_info.color_space, picture.image_info.width, picture.image_info.height};
}

// The picture's rows from one on.
zqyra_pic_tag rowsOf(const zqyra_pic_tag &picture, uint32_t y, uint32_t rows) {
  zqyra_pic_tag part = picture;
  Image_GetPlaneAddr(&picture, 0, static_cast<int32_t>(y), &part.buffer_addr1);
  part.image_info.height = rows;
  return part;
}

zqyra_pic_tag placeIn(const zqyra_pic_tag &slot, const yra::Area &area, size_t elementSize) {
  zqyra_pic_tag place = slot;
  // Only x is scaled, as the planes hold elements that can be wider than a sample: with a size of
  // 4, x = 10 crops from sample 40. The width still counts elements.
  crop_picture(&place, static_cast<uint32_t>(area.x * elementSize), area.y, area.width, area.height);
  return place;
}

}  // namespace

namespace yra {

// Hands out pictures one behind the other.
class InputPainter::Scratch {
 public:
  explicit Scratch(uint8_t *memory) : next_(memory) {}

  static uint64_t sizeOf(const Shape &shape) {
    constexpr uint64_t kAlign = 64;
    // Rounded up to whole blocks of 64 bytes, so 100 becomes 128 and the next picture keeps the
    // alignment of the memory.
    const uint64_t size = Image_CalSize(shape.colorSpace, shape.width, shape.height);
    return size ? (size + kAlign - 1) / kAlign * kAlign : kTooMuch;
  }

  zqyra_pic_tag picture(const Shape &shape) {
    const uint64_t size = sizeOf(shape);
    zqyra_pic_tag picture;
    ZQYRA_ImageInit(&picture, shape.width, shape.height, shape.colorSpace, size < kTooMuch ? next_ : nullptr, nullptr);
    if (size < kTooMuch) next_ += size;
    return picture;
  }

 private:
  // Far beyond what memory can hold, yet the three sizes that may be added for one drawing stay
  // below 2^64.
  static constexpr uint64_t kTooMuch = uint64_t{1} << 60;  // for a picture that the library does not lay out

  uint8_t *next_;
};

InputPainter::Steps InputPainter::stepsOf(const InputDrawing &drawing) const {
  if (!drawing.isDrawn) return {};
  const Shape src = shapeOf(drawing.src);
  const bool converts = src.colorSpace != drawing.slot.image_info.color_space;
  const bool resizes = src.width != drawing.place.width || src.height != drawing.place.height;
  if (converts && resizes) {
    return param_.is_cvt_first ? Steps{{kConvert, kResize}, 2} : Steps{{kResize, kConvert}, 2};
  }
  // With neither step needed the count is 0, and the step named here is not run.
  return {{converts ? kConvert : kResize}, converts || resizes};
}

// Whether the result of a step goes to scratch memory. Elements are made of what was resized, and of what was converted
// while it is.
bool InputPainter::keepsResult(const Steps &steps, int index) const {
  return index + 1 < steps.count || (elements_ && steps.step[index] == kResize);
}

uint64_t InputPainter::scratchSize(const InputDrawing &drawing) const {
  const Steps steps = stepsOf(drawing);
  const uint32_t colorSpace = drawing.slot.image_info.color_space;
  // The band is as wide as the slot, so it holds the rows of a place within it, and also the
  // single row used for painting.
  uint64_t size = elements_ ? Scratch::sizeOf({colorSpace, drawing.slot.image_info.width, kBandRows}) : 0;
  Shape shape = shapeOf(drawing.src);
  // Follows the shape through the steps as carry() does. When NV12 of 1920 x 1080 becomes RGB of
  // 640 x 360, resized first, only the NV12 picture of 640 x 360 is counted; the conversion after
  // it keeps no whole picture.
  for (int i = 0; i < steps.count; ++i) {
    shape = steps.step[i] == kConvert ? Shape{colorSpace, shape.width, shape.height}
                                      : Shape{shape.colorSpace, drawing.place.width, drawing.place.height};
    if (keepsResult(steps, i)) size += Scratch::sizeOf(shape);
  }
  return size;
}

// What may be refused depends on colour spaces, modes and sides below 4, so the corner of a picture tells.
bool InputPainter::rehearse(const InputDrawing &drawing) const {
  constexpr uint32_t kSide = 4;
  // Blocks of 64 bytes, each enough for 4 x 4 pixels of 4 bytes: one stands in for the slot,
  // another takes the result between two steps.
  alignas(64) uint8_t memory[3 * kSide * kSide * 4];
  Scratch scratch(memory);
  const InputPainter plain(tools_, param_, nullptr);
  zqyra_pic_tag dst = scratch.picture({drawing.slot.image_info.color_space, kSide, kSide});
  if (drawing.isPainted && !plain.paintAround(dst, {})) return false;
  if (!drawing.isDrawn) return true;

  zqyra_pic_tag src = drawing.src;
  src.image_info.width = std::min(src.image_info.width, kSide);
  src.image_info.height = std::min(src.image_info.height, kSide);
  dst.image_info.width = std::min(drawing.place.width, kSide);
  dst.image_info.height = std::min(drawing.place.height, kSide);
  // The steps are those of the full drawing: when 1920 pixels shrink to 640, both sides are cut to
  // 4 here, yet the resize is still tried.
  return plain.carry(src, dst, stepsOf(drawing), scratch);
}

bool InputPainter::draw(const InputDrawing &drawing, uint8_t *memory) const {
  const Scratch scratch(memory);
  zqyra_pic_tag slot = drawing.slot;
  // Painting elements takes its row from the start of the memory, which carry() then uses anew, as
  // each of them gets its own copy of the scratch.
  if (drawing.isPainted &&
      !(elements_ ? paintElementsAround(slot, drawing.place, scratch) : paintAround(slot, drawing.place))) {
    return false;
  }
  if (!drawing.isDrawn) return true;
  zqyra_pic_tag place = placeIn(slot, drawing.place, elements_ ? elements_->size() : 1);
  return carry(drawing.src, place, stepsOf(drawing), scratch);
}

bool InputPainter::carry(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const Steps &steps, Scratch scratch) const {
  zqyra_pic_tag from = src;
  for (int i = 0; i < steps.count; ++i) {
    if (!keepsResult(steps, i)) {
      return elements_ ? convertToElements(from, dst, scratch) : run(steps.step[i], from, dst);
    }
    Shape shape = shapeOf(steps.step[i] == kConvert ? from : dst);
    shape.colorSpace = shapeOf(steps.step[i] == kConvert ? dst : from).colorSpace;
    zqyra_pic_tag to = scratch.picture(shape);
    if (!run(steps.step[i], from, to)) return false;
    from = to;
  }
  // Reached without elements only when there were no steps; otherwise the last one has written to
  // the target and returned.
  if (!elements_) return copy(from, dst);
  elements_->write(from, dst);
  return true;
}

bool InputPainter::convertToElements(const zqyra_pic_tag &src, const zqyra_pic_tag &dst, Scratch scratch) const {
  const auto [colorSpace, width, height] = shapeOf(dst);
  zqyra_pic_tag band = scratch.picture({colorSpace, width, kBandRows});
  for (uint32_t y = 0; y < height; y += kBandRows) {
    const uint32_t rows = std::min(kBandRows, height - y);
    band.image_info.height = rows;
    if (!run(kConvert, rowsOf(src, y, rows), band)) return false;
    elements_->write(band, rowsOf(dst, y, rows));
  }
  return true;
}

bool InputPainter::run(Step step, const zqyra_pic_tag &src, zqyra_pic_tag &dst) const {
  const int status = step == kResize ? tools_.resize(src, dst, param_) : tools_.convert(src, dst, param_);
  if (status == 0) return true;
  if (step == kResize) {
    LOG_INPUT_FAULT(tools_, "ImageResize failed, ret:%d\n", status);
  } else {
    LOG_INPUT_FAULT(tools_, "ImageConvertExt failed, ret:%d\n", status);
  }
  return false;
}

bool InputPainter::copy(const zqyra_pic_tag &src, const zqyra_pic_tag &dst) const {
  const int status = ZQYRA_ImageCopy_c(&src, &dst, 1, nullptr);
  if (status != 0) LOG_INPUT_FAULT(tools_, "ImageCopy failed, ret:%d\n", status);
  return status == 0;
}

bool InputPainter::paintAround(zqyra_pic_tag &picture, const Area &area) const {
  return fillFixedScalePadAreas(&picture, area.x, area.y, area.width, area.height, param_.fill_color, param_.csc_mode,
                                0) == 0;
}

bool InputPainter::paintElementsAround(const zqyra_pic_tag &slot, const Area &area, Scratch scratch) const {
  const auto [colorSpace, width, height] = shapeOf(slot);
  const uint32_t right = area.x + area.width, bottom = area.y + area.height;
  zqyra_pic_tag row = scratch.picture({colorSpace, width, 1});
  if (!paintAround(row, {})) return false;
  row.image_info.stride = 0;  // the same row again and again
  // The top and bottom parts span the slot and the side parts only the rows of the place, so none
  // overlap. A place of 80 x 60 at (10, 20) in 100 x 100 leaves 100 x 20 twice and 10 x 60 twice.
  // An empty place at the origin makes the second part the whole slot.
  const Area parts[] = {{0, 0, width, area.y},
                        {0, bottom, width, height - bottom},
                        {0, area.y, area.x, area.height},
                        {right, area.y, width - right, area.height}};
  for (const Area &part : parts) elements_->write(row, placeIn(slot, part, elements_->size()));
  return true;
}

}  // namespace yra
