#include "graph/src/node/NodeSupport.h"

#include <cstdio>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"

namespace KEPO::GRV {

std::optional<ActiveBatch> activeBatch(kepo_matrix_t matrix) {
  ActiveBatch batch{};
  if (KEPO_Matrix_GetActiveRange(matrix, 0, &batch.start, &batch.length) != 0) return std::nullopt;
  return batch;
}

int32_t setActiveBatch(kepo_matrix_t matrix, int32_t length) {
  return KEPO_Matrix_SetActiveRange(matrix, 0, 0, length);
}

int32_t followBatch(kepo_matrix_t matrix, kepo_matrix_t leader) {
  const std::optional<ActiveBatch> batch = activeBatch(leader);
  return batch ? setActiveBatch(matrix, batch->length) : -1;
}

int32_t viewBatch(yra::OwnedMatrix &view, kepo_matrix_t matrix, ActiveBatch batch) {
  const int32_t start[KEPO_MATRIX_MAX_DIMS] = {batch.start};
  int32_t sizes[KEPO_MATRIX_MAX_DIMS];
  std::copy_n(KEPO_Matrix_Sizes(matrix), KEPO_Matrix_Ndims(matrix), sizes);
  sizes[0] = batch.length;
  return KEPO_Matrix_CreateSubMatrix(view.slot(), matrix, start, sizes, 1);
}

uint64_t bytesOf(kepo_matrix_t matrix) {
  return int64_t{KEPO_Matrix_Size(matrix, 0)} * KEPO_Matrix_Stepi(matrix, 0);
}

Layout layoutOf(kepo_matrix_t matrix) {
  static constexpr int32_t kFirst[KEPO_MATRIX_MAX_DIMS] = {0, 1, 2, 3, 4};
  static constexpr int32_t kLastOf3[] = {0, 2, 1};
  static constexpr int32_t kLastOf4[] = {0, 2, 3, 1};
  if (KEPO_Matrix_CheckStorageOrder(matrix, kFirst) == 1) return Layout::channelsFirst;
  const int32_t ndims = KEPO_Matrix_Ndims(matrix);
  const int32_t *const last = ndims == 3 ? kLastOf3 : ndims == 4 ? kLastOf4 : nullptr;
  return last && KEPO_Matrix_CheckStorageOrder(matrix, last) == 1 ? Layout::channelsLast : Layout::other;
}

bool hasChromaRows(uint32_t color_space) {
  return isOneOf(color_space, {ZQYRA_COLORSPACE_I420, ZQYRA_COLORSPACE_NV12, ZQYRA_COLORSPACE_NV21});
}

kepo_matrix_t OwnedMatrices::create(int32_t ndims, const int32_t sizes[], uint32_t type) {
  yra::OwnedMatrix matrix;
  if (KEPO_Matrix_Create2(matrix.slot(), ndims, sizes, nullptr, type, nullptr, nullptr, KEPO_BUFFER_F_READ_KEEP) != 0) {
    return nullptr;
  }
  if (KEPO_Matrix_AddMemHandle(matrix, m_memory) != 0 || !KEPO_Matrix_Ptr2(matrix, nullptr)) return nullptr;
  return m_matrices.emplace_back(std::move(matrix));
}

kepo_matrix_t OwnedMatrices::createLike(kepo_matrix_t shape, uint32_t type) {
  return create(KEPO_Matrix_Ndims(shape), KEPO_Matrix_Sizes(shape), type);
}

int32_t OwnedMatrices::destroy() {
  auto next = m_matrices.begin();
  while (next != m_matrices.end() && next->destroy() == 0) ++next;
  m_matrices.erase(m_matrices.begin(), next);
  return m_matrices.empty() ? 0 : -1;
}

int32_t BatchConverter::convert(void *utils_handle, kepo_matrix_t src, kepo_matrix_t dst) {
  const std::optional<ActiveBatch> batch = activeBatch(src);
  if (!batch) return -1;
  if (batch->length == 0) return 0;
  if (batch->start != 0) {  // which the operation refuses
    if (viewBatch(m_view, src, *batch) != 0) return -1;
    src = m_view;
  }
  return ZQYRA_ALG_Utils_DataTypeConvert(utils_handle, &src, 1, &dst);
}

int32_t answerText(void *field, size_t size, const std::string &text) {
  snprintf(static_cast<char *>(field), size, "%s", text.c_str());
  return 0;
}

}  // namespace KEPO::GRV
