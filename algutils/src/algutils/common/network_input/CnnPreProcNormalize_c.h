// The last step towards a network's input: 8-bit samples become its elements. All units take it with these functions.
#pragma once

#include <cstddef>

#include "algutils/include/kepo_types.h"
#include "algutils/include/records/network.h"
#include "sdk/core/utils_log.h"

extern "C" {

// Three of each, in the order of the channels of dst_cs, a KEPO_YRA_COLORSPACE_*. -2: the modes ask for values that are
// null.
int get_mean_and_scale(float mean[3], float scale[3], const CNNPreProcessParam *param, int32_t dst_cs);

// Whole batches, (N, C, H, W) or (N, C, D, H, W), of so many images: (x - mean) * scale of every sample. 0; -2: values
// are null, or the colour space is none of Y, RGB, BGR, RGBP and BGRP; -1: a matrix cannot be accessed. Nothing was
// written then.
int subMeanAndNormalizeU8toF32(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num, const CNNPreProcessParam *param,
                               uint32_t dst_cs);
// With 12 fraction bits, which the dest_data_type of the parameters tells, too.
int subMeanAndNormalizeU8toS32(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num, const CNNPreProcessParam *param,
                               uint32_t dst_cs);
// With the scale and bias of src, which may be dst.
int subMeanAndNormalizeAndQuantizeU8toU8(kepo_matrix_t src, kepo_matrix_t dst, uint32_t src_num,
                                         const CNNPreProcessParam *param, uint32_t dst_cs);

}  // extern "C"

namespace yra {

// What an input of bytes makes of its normalised samples: sample * scale + bias.
struct Quantisation {
  bool keepsSamples() const { return scale == 1 && bias == 0; }  // they are not even normalised

  float scale = 1, bias = 0;
};
// That of the input's matrices, for a dest_data_type of bytes.
Quantisation quantisationOf(const kepo_matrix_t *matrices, uint32_t count, uint32_t dest_data_type);

// (sample - mean) * scale of a row, with a mean and a scale for each channel.
using NormalizeRow = void (*)(const uint8_t *src, uint8_t *dst, size_t pixels, const float *means, const float *scales);

// Makes elements of one type from the samples of pictures of one colour space.
class InputElements {
 public:
  // The type is the input's. 0; -2 as above, an unsupported colour space logged in the caller's name; -1: no such
  // elements. planeRow, if there is one, takes the rows of one channel.
  int init(Where where, const CNNPreProcessParam &param, uint32_t dst_cs, uint32_t type,
           NormalizeRow planeRow = nullptr);
  // (x - mean) * scale becomes (x - mean) * scale * factor + bias.
  void quantise(float factor, float bias);

  size_t size() const { return size_; }
  // The elements' picture has the size that counts; its planes hold elements in place of samples. Samples with a
  // stride of 0 are one row for all.
  void write(const zqyra_pic_tag &samples, const zqyra_pic_tag &elements) const;

 private:
  float mean_[3];
  float scale_[3];
  size_t size_ = 0, pixelSize_ = 0;  // bytes in one plane
  int planes_ = 0;
  NormalizeRow row_ = nullptr;
};

}  // namespace yra
