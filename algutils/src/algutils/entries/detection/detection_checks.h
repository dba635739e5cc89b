// What the entry points of all detection networks test alike. Their configurations have the same names for it.
#pragma once

#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/entries/entry.h"

namespace algutils {

inline int checkSameImages(yra::Where where, kepo_matrix_t first, kepo_matrix_t other) {
  ALG_CHECK_AT(where, yra::activeImages(first) == yra::activeImages(other),
               "act_start == act_start_1 && act_length == act_length_1");
  return 0;
}

// The images are the active ones of the network's first output.
template <class Config>
int checkDetectionConfig(yra::Where where, const Config *config, yra::ImageRange images) {
  const int batch = images.count();
  ALG_CHECK_IN(where, config->nms_all >= 0.0f);
  ALG_CHECK_IN(where,
               config->orig_width > 0 && config->orig_height > 0 && config->net_width > 0 && config->net_height > 0);
  ALG_CHECK_IN(where, config->classes >= 1);
  ALG_CHECK_IN(where, config->thresh != NULL);
  ALG_CHECK_IN(where, config->maxObjectNum >= 1);
  ALG_CHECK_IN(where, config->batch_group_size >= 0 && config->batch_group_size <= batch);
  const int64_t start = config->batch_start, count = config->batch_current;
  ALG_CHECK_AT(where, (count == 0 && start == 0) || (count > 0 && start >= images.begin && start + count <= images.end),
               "(config->batch_current == 0 && config->batch_start == 0) || (config->batch_current > 0 && "
               "config->batch_start >= act_start && config->batch_start + config->batch_current <= act_start + "
               "act_length)");
  for (size_t i = 0; i < std::size(config->reserved); ++i) ALG_CHECK_IN(where, config->reserved[i] == 0);
  return 0;
}

template <class Config>
int checkResultRows(yra::Where where, const Config *config, yra::ImageRange images, kepo_matrix_t result) {
  const int64_t group_num = yra::ImageGroups(images, config->batch_group_size).count();
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(result) == 2);
  ALG_CHECK_IN(where, KEPO_Matrix_Rows(result) >= config->maxObjectNum * group_num);
  return 0;
}

inline int64_t bytesOfRow(kepo_matrix_t matrix) {
  return int64_t{KEPO_Matrix_Cols(matrix)} * KEPO_Matrix_ElementSize(matrix);
}

// A result of two dimensions whose rows begin with so many bytes of 32-bit words.
inline int checkRowSize(yra::Where where, kepo_matrix_t result, int64_t row_size) {
  ALG_CHECK_IN(where, bytesOfRow(result) >= row_size);
  ALG_CHECK_IN(where, KEPO_Matrix_Step(result) > 0 && KEPO_Matrix_Step(result) % 4 == 0);
  return 0;
}

}  // namespace algutils
