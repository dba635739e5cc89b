/*
 * Refreshes, on each run, the further matrices of every bottom blob from the one the blob gives by
 * default. The node has no tops: source and targets are entries of the same buffer, and the first
 * failure ends the run.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/tensor/DataConvertNode.h"

#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/kepo_grv.h"

namespace KEPO::GRV {

int32_t CDataConvertNode::destroy() {
  m_hUtils = nullptr;
  return KEPO_GRV_SOK;
}

int32_t CDataConvertNode::run() {
  for (const std::string &name : m_bottom_name) {
    if (convert(name) != KEPO_GRV_SOK) return -1;
  }
  return KEPO_GRV_SOK;
}

int32_t CDataConvertNode::convert(const std::string &blob_name) {
  const Buffer *const buffer = buffer_of(blob_name);
  GRV_CHECK_TEXT(buffer, "0 == ret");
  const kepo_matrix_t matrix1 = buffer->matrixOf({});
  GRV_CHECK(KEPO_Matrix_Is_Valid(matrix1));
  for (const Buffer::Entry &entry : buffer->entries) {
    const kepo_matrix_t matrix2 = entry.matrix;
    // The entries may include the source itself, which must not be converted onto itself, and
    // empty places.
    if (!matrix2 || matrix2 == matrix1) continue;
    GRV_CHECK(KEPO_Matrix_Is_Valid(matrix2));
    const int32_t s32Ret = followBatch(matrix2, matrix1);
    GRV_CHECK(s32Ret == 0);
    GRV_CHECK_TEXT(m_converter.convert(m_hUtils, matrix1, matrix2) == 0, "data Convert error");
  }
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
