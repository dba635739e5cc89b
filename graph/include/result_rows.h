// Rows in the results of nodes, which are matrices of bytes whose active rows are the valid ones. The rows that kernels
// write, those of YOLO, DETR and the vision-language head, are in algutils/include/records/network.h.
#pragma once

#include <cstdint>

enum : int32_t { GRV_RESULT_ROW_SIZE = 64 };  // bytes, of all kinds but YOLO

// NetResultTopN: one of the best entries of a split. They stand by image, then by split, then falling.
struct kepo_grv_topn_result_t {
  int32_t image;
  int32_t split;
  int32_t index;  // within the split
  float value;
  uint32_t reserved[12];
};
static_assert(sizeof(kepo_grv_topn_result_t) == GRV_RESULT_ROW_SIZE);

// NetResultTransform: a detection of a network that decodes its own boxes, in parts of the network's input.
struct kepo_grv_transform_result_t {
  float x, y;  // centre
  float width, height;
  float score;
  uint32_t reserved0;
  int32_t image;
  uint32_t reserved[9];
};
static_assert(sizeof(kepo_grv_transform_result_t) == GRV_RESULT_ROW_SIZE);
