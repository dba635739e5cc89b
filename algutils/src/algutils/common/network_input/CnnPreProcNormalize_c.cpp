// Normalises 8-bit samples into the elements of a network's input, as (x - mean) * scale.
// InputElements::init picks a row function by element type and colour layout and takes its means
// and scales from get_mean_and_scale; quantise may then fold a second scale and bias into them,
// and write runs the row function over planes and rows. The extern "C" batch functions follow the
// same order and let writeBatch hand write one picture at a time.
#define ALG_LOG_TAG "vorpane"
#include "algutils/src/algutils/common/network_input/CnnPreProcNormalize_c.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/normalize.h"
#include "algutils/include/numbers.h"

namespace {

using yra::MatrixWindow;
using yra::Where;

template <int kChannels, class Element>
void writeRow(const uint8_t *src, uint8_t *dst, size_t pixels, const float *means, const float *scales) {
  const auto store = [](float value) { return yra::saturate<Element>(value); };
  yra::normalizeRow<kChannels>(src, dst, pixels, means, scales, store);
}

struct ElementType {
  uint32_t base;
  size_t size;
  yra::NormalizeRow planar, packed;
};

template <uint32_t base, class Element>
constexpr ElementType elementType() {
  return {base, sizeof(Element), writeRow<1, Element>, writeRow<3, Element>};
}

// init takes the entry whose base matches and answers -1 when none does, so an element type is
// supported exactly when it is listed here.
constexpr ElementType kElementTypes[] = {elementType<KEPO_MATRIX_32F, float>(), elementType<KEPO_MATRIX_32S, int32_t>(),
                                         elementType<KEPO_MATRIX_8U, uint8_t>(), elementType<KEPO_MATRIX_8S, int8_t>(),
                                         elementType<KEPO_MATRIX_16F, yra::Half>()};

bool isBgr(uint32_t colorSpace) {
  return colorSpace == KEPO_YRA_COLORSPACE_BGR || colorSpace == KEPO_YRA_COLORSPACE_BGRP;
}

// One value for all channels, or one for each.
bool take(const float *values, bool each, float out[3]) {
  if (!values) return false;
  for (int c = 0; c < 3; ++c) out[c] = values[each ? c : 0];
  return true;
}

// An image of a batch. Its width and height are those of the batch.
zqyra_pic_tag imageOf(const MatrixWindow &batch, int64_t n, int64_t d) {
  // The index of the height: 2 for (N, C, H, W) and 3 for (N, C, D, H, W); the width follows it.
  const int rows = batch.ndims - 2;
  zqyra_pic_tag image{};
  image.image_info.width = batch.sizes[rows + 1];
  image.image_info.height = batch.sizes[rows];
  image.image_info.stride = static_cast<uint32_t>(batch.steps[rows]);
  // The depth step is added only with five dimensions, because steps[2] is the row step with four.
  // The planes lie one channel step apart.
  uint8_t *const first = batch.data + n * batch.steps[0] + (batch.ndims == 5 ? d * batch.steps[2] : 0);
  image.buffer_addr1 = {first, first + batch.steps[1], first + 2 * batch.steps[1]};
  return image;
}

int writeBatch(const yra::InputElements &elements, kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num) {
  const MatrixWindow from = yra::openMatrix(src, yra::Access::read, yra::Extent::whole);
  const MatrixWindow to = yra::openMatrix(dst, yra::Access::write, yra::Extent::whole);
  if (!from.data || !to.data) return -1;
  if (from.ndims != 4 && from.ndims != 5) return 0;
  // src_num counts every depth slice: 10 images with a depth of 5 are 2 groups of the first
  // dimension.
  const uint32_t depth = from.ndims == 5 ? from.sizes[2] : 1, groups = src_num / depth;
  const bool sameShape = from.ndims == to.ndims && std::equal(from.sizes + 1, from.sizes + from.ndims, to.sizes + 1);
  // The first dimensions may differ as long as both hold all groups; the others must be equal.
  if (!sameShape || groups > static_cast<uint32_t>(std::min(from.sizes[0], to.sizes[0]))) return -1;
  for (uint32_t i = 0; i < groups * depth; ++i) {
    // The depth runs fastest: with a depth of 5, i = 7 is slice 2 of group 1.
    elements.write(imageOf(from, i / depth, i % depth), imageOf(to, i / depth, i % depth));
  }
  return 0;
}

}  // namespace

int get_mean_and_scale(float mean[3], float scale[3], const CNNPreProcessParam *param, int32_t dst_cs) {
  constexpr float kByMode[] = {1, 0.00392157f, 0.0078125f};
  std::fill_n(mean, 3, 0.0f);
  std::fill_n(scale, 3, param->norm_mode < std::size(kByMode) ? kByMode[param->norm_mode] : 1);
  const bool hasMeans = param->mean_mode == 1 || param->mean_mode == 2;
  const bool hasScales = param->norm_mode == 3 || param->norm_mode == 4;
  if (hasMeans && !take(param->mean, param->mean_mode == 2, mean)) return -2;
  if (hasScales && !take(param->normalize_value, param->norm_mode == 4, scale)) return -2;
  if (param->dest_data_type == CNN_PREPROCESS_DEST_32S_Q12) {
    for (int c = 0; c < 3; ++c) scale[c] *= 4096;
  }
  // The parameters list their values with R first, so the BGR orders swap the outer two, once
  // every other step has filled them.
  if (isBgr(dst_cs)) {
    std::swap(mean[0], mean[2]);
    std::swap(scale[0], scale[2]);
  }
  return 0;
}

namespace yra {

Quantisation quantisationOf(const kepo_matrix_t *matrices, uint32_t count, uint32_t dest_data_type) {
  Quantisation found;
  // Stops at the first matrix that brings a scale other than 1 or a bias other than 0; that pair
  // then stands for the whole input.
  for (uint32_t i = 0; i < count && found.keepsSamples(); ++i) {
    if (dest_data_type == CNN_PREPROCESS_DEST_8U_ONLY && KEPO_Matrix_Type(matrices[i]) != KEPO_MATRIX_8U) continue;
    KEPO_Matrix_GetScaleAndBias(matrices[i], &found.scale, &found.bias);
  }
  return found;
}

int InputElements::init(Where where, const CNNPreProcessParam &param, uint32_t dst_cs, uint32_t type,
                        NormalizeRow planeRow) {
  const bool isPacked = dst_cs == KEPO_YRA_COLORSPACE_RGB || dst_cs == KEPO_YRA_COLORSPACE_BGR;
  const bool isPlanar = dst_cs == KEPO_YRA_COLORSPACE_RGBP || dst_cs == KEPO_YRA_COLORSPACE_BGRP;
  if (!isPacked && !isPlanar && dst_cs != KEPO_YRA_COLORSPACE_Y) {
    ALG_LOG_ERR_AT(where, "Not support color space:%d\n", dst_cs);
    return -2;
  }
  const auto found = std::find_if(std::begin(kElementTypes), std::end(kElementTypes),
                                  [=](const ElementType &each) { return each.base == KEPO_MATRIX_TYPE_BASE(type); });
  if (found == std::end(kElementTypes)) return -1;
  size_ = found->size;
  planes_ = isPlanar ? 3 : 1;
  pixelSize_ = isPacked ? 3 * size_ : size_;
  // A packed row holds three channels, 12 bytes for each pixel of floats, so planeRow, made for
  // one channel, cannot take it.
  row_ = isPacked ? found->packed : planeRow ? planeRow : found->planar;
  return get_mean_and_scale(mean_, scale_, &param, dst_cs);
}

void InputElements::quantise(float factor, float bias) {
  for (int c = 0; c < 3; ++c) {
    // The scale comes first, since the bias moves into the mean divided by the new scale, which
    // must not be 0. Scale 0.5, mean 0, factor 4 and bias 10 give scale 2 and mean -5; a sample of
    // 3 becomes (3 + 5) * 2 = 16, the same as 3 * 0.5 * 4 + 10.
    scale_[c] *= factor;
    mean_[c] -= bias / scale_[c];
  }
}

void InputElements::write(const zqyra_pic_tag &samples, const zqyra_pic_tag &elements) const {
  const zqyra_pic_addr_tag &from = samples.buffer_addr1, &to = elements.buffer_addr1;
  const void *const src[] = {from.addr1, from.addr2, from.addr3};
  void *const dst[] = {to.addr1, to.addr2, to.addr3};
  const size_t width = elements.image_info.width, height = elements.image_info.height;
  for (int plane = 0; plane < planes_; ++plane) {
    for (size_t y = 0; y < height; ++y) {
      uint8_t *const row = static_cast<uint8_t *>(dst[plane]) + y * elements.image_info.stride;
      // With a stride of 0 every row has the same source, so the elements written at y = 0 are
      // copied.
      if (y > 0 && samples.image_info.stride == 0) {
        memcpy(row, dst[plane], width * pixelSize_);
      } else {
        // Plane 2 of a planar picture starts at the third mean and scale; a packed one has only
        // plane 0 and passes all three.
        row_(static_cast<const uint8_t *>(src[plane]) + y * samples.image_info.stride, row, width, mean_ + plane,
             scale_ + plane);
      }
    }
  }
}

}  // namespace yra

int subMeanAndNormalizeU8toF32(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num, const CNNPreProcessParam *param,
                               uint32_t dst_cs) {
  yra::InputElements elements;
  const int status = elements.init(YRA_HERE, *param, dst_cs, KEPO_MATRIX_32F);
  return status == 0 ? writeBatch(elements, src, dst, src_num) : status;
}

int subMeanAndNormalizeU8toS32(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num, const CNNPreProcessParam *param,
                               uint32_t dst_cs) {
  yra::InputElements elements;
  // The element type brings no fraction bits itself; the factor 4096 comes in only when
  // dest_data_type is CNN_PREPROCESS_DEST_32S_Q12.
  const int status = elements.init(YRA_HERE, *param, dst_cs, KEPO_MATRIX_32S);
  return status == 0 ? writeBatch(elements, src, dst, src_num) : status;
}

int subMeanAndNormalizeAndQuantizeU8toU8(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num,
                                         const CNNPreProcessParam *param, uint32_t dst_cs) {
  float scale, bias;
  if (KEPO_Matrix_GetScaleAndBias(src, &scale, &bias) != 0) return -1;
  yra::InputElements elements;
  const int status = elements.init(YRA_HERE, *param, dst_cs, KEPO_Matrix_Type(dst));
  if (status != 0) return status;
  // Must follow init, which sets the means and scales afresh.
  elements.quantise(scale, bias);
  return writeBatch(elements, src, dst, src_num);
}
