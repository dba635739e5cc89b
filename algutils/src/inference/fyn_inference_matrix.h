// Matrices over the blobs of a network, and how matrices differ.
#pragma once

#include <cstdint>
#include <vector>

#include "algutils/include/fyn_inference.h"

namespace fyn {

// A blob of four dimensions.
struct InferDims {
  uint32_t n, c, h, w;
  uint32_t w_stride;  // elements from row to row
  uint32_t h_stride;  // rows from plane to plane
  uint32_t dtype;     // fyn_data_type_e
  uint32_t c_stride;
  uint32_t q;  // fraction bits; of outputs
};

// A blob of up to five dimensions.
struct InferDimsExt {
  uint32_t ndims;
  uint32_t sizes[5];
  uint32_t aligned[5];  // what each dimension takes in memory, when that is more
  uint32_t dtype;
  uint32_t q;
};

// Each makes a matrix over the memory of a blob, or answers null after a line in the log. Without a physical address
// the matrix is the CPU's alone.
//
// Inputs: a picture, by its zqyra_colorspace_e, is one plane of a matrix with its chroma rows or channels.
kepo_matrix_t create_matrix_from_dims_cs(const InferDims &dims, void *va, uint64_t pa, uint32_t cs, uint32_t layout);
kepo_matrix_t create_matrix_from_dims_cs_ext(const InferDimsExt &dims, void *va, uint64_t pa, uint32_t cs);
// Outputs. The channels can be innermost in four dimensions only.
kepo_matrix_t create_matrix_from_dims(const InferDims &dims, void *va, uint64_t pa, uint32_t layout);
kepo_matrix_t create_matrix_from_dims(const InferDimsExt &dims, void *va, uint64_t pa, uint32_t layout);
// Without gaps. There must be as many aligned sizes as sizes; they are not used.
kepo_matrix_t create_matrix_from_dims(const std::vector<int64_t> &sizes, const std::vector<int64_t> &aligned,
                                      uint32_t dtype, void *va);

// 0 when two matrices agree, else -1 after a line in the log.
int check_matrix_sizes(kepo_matrix_t a, kepo_matrix_t b);  // but for the batch
int check_matrix_steps(kepo_matrix_t a, kepo_matrix_t b);
int check_matrix_type(kepo_matrix_t a, kepo_matrix_t b);            // any type agrees with null
int check_matrix_dimensions(kepo_matrix_t ref, kepo_matrix_t cmp);  // any sizes agree with null
// -1: the sizes differ; 1: the matrices are laid out alike; 0: they are not.
int check_matrix_diff(kepo_matrix_t a, kepo_matrix_t b);

}  // namespace fyn
