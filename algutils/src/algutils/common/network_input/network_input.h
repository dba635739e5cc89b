// The kernel that makes a network's input on the processor: a batch of pictures is cut, resized, converted, placed and
// normalised. A unit runs it with its own resize and conversion:
//
//   class Tools : public yra::PictureTools { ... };
//
//   int AlgUtilsACCUnit_X::CnnPreProcess(...) {
//     Tools tools;
//     return yra::makeNetworkInput(*this, tools, {src_image, rect, src_num, dst, param, ctrl});
//   }
#pragma once

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/network_input/CnnPreProcNormalize_c.h"

namespace yra {

// Works on one picture at a time, from its first pixel to its last, and without the unit's scratch memory, which the
// kernel holds meanwhile. Results: 0, or no usable picture.
class PictureTools {
 public:
  // Stretches the picture, within one colour space.
  virtual int resize(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) = 0;
  // Converts the picture into one of the same size.
  virtual int convert(const zqyra_pic_tag &src, zqyra_pic_tag &dst, const zqyra_image_resize_param_tag &param) = 0;
  // The unit's own way from the samples of one channel to elements of a type. Null: the shared one.
  virtual NormalizeRow planeRowFor(uint32_t /*baseType*/) const { return nullptr; }
  // False for units whose failures another unit makes good.
  virtual bool logsFailures() const = 0;

 protected:
  ~PictureTools() = default;
};

// The arguments of the operation, as its entry point has checked them.
struct NetworkInputCall {
  const kepo_image_t *src_image;
  const KEPO_Rect_t *rect;
  uint32_t src_num;
  void *dst;
  const CNNPreProcessParam *param;
  zqyra_alg_utils_cnnpre_param_tag *ctrl;
};

// 0; -2: the input cannot be normalised as the parameters say; -1: anything else. All that can be refused is refused
// before the first write. Only inputs of plain 8-bit samples keep what the pictures before a refused one gave them.
int makeNetworkInput(AlgUtilsACCUnit &unit, PictureTools &tools, const NetworkInputCall &call);

}  // namespace yra
