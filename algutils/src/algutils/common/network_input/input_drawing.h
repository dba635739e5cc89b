// Draws single pictures into a network's input, for the kernel that makes it.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcNormalize_c.h"
#include "algutils/src/algutils/common/network_input/network_input.h"

// Whichever function finds a fault, the log names the kernel.
#define LOG_INPUT_FAULT(tools, ...)                                                                     \
  do {                                                                                                  \
    if ((tools).logsFailures()) ALG_LOG_ERR_AT((::yra::Where{"CnnPreProcess", __LINE__}), __VA_ARGS__); \
  } while (0)

namespace yra {

struct Area {
  uint32_t x, y;
  uint32_t width, height;
};

struct InputDrawing {
  zqyra_pic_tag src;   // what is taken of the picture
  zqyra_pic_tag slot;  // its image of the input; the planes hold elements in place of samples
  Area place;          // in the slot
  bool isPainted;      // all around the place, with the colour of the parameters
  bool isDrawn;
};

class InputPainter {
 public:
  // Without elements the input holds plain samples.
  InputPainter(PictureTools &tools, const zqyra_image_resize_param_tag &param, const InputElements *elements)
      : tools_(tools), param_(param), elements_(elements) {}

  // Whether the drawing will succeed. Writes nothing to the slot.
  bool rehearse(const InputDrawing &drawing) const;
  bool draw(const InputDrawing &drawing, uint8_t *scratch) const;
  // Bytes of scratch memory that it takes.
  uint64_t scratchSize(const InputDrawing &drawing) const;

 private:
  enum Step { kConvert, kResize };
  struct Steps {
    Step step[2];
    int count;
  };
  class Scratch;

  Steps stepsOf(const InputDrawing &drawing) const;
  bool keepsResult(const Steps &steps, int index) const;
  bool run(Step step, const zqyra_pic_tag &src, zqyra_pic_tag &dst) const;
  bool copy(const zqyra_pic_tag &src, const zqyra_pic_tag &dst) const;
  bool paintAround(zqyra_pic_tag &picture, const Area &area) const;
  bool paintElementsAround(const zqyra_pic_tag &slot, const Area &area, Scratch scratch) const;
  bool carry(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const Steps &steps, Scratch scratch) const;
  bool convertToElements(const zqyra_pic_tag &src, const zqyra_pic_tag &dst, Scratch scratch) const;

  PictureTools &tools_;
  const zqyra_image_resize_param_tag &param_;
  const InputElements *const elements_;
};

}  // namespace yra
