/*
 * Carries out the matrix work that nodes have in common. The active range of dimension 0 serves as
 * the batch throughout: it is read, set, copied to a follower or cut out as a view, and
 * BatchConverter builds on these steps. OwnedMatrices allocates up front and keeps a matrix in its
 * list until its destruction has succeeded. Failures come back as a null, an empty optional or a
 * nonzero code, and are not logged here.
 */
#include "graph/src/utils/log.h"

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

// Takes over the length but not the start: a leader active from 2 with 3 entries makes entries 0
// to 2 active here, which is what BatchConverter::convert expects of its destination.
int32_t followBatch(kepo_matrix_t matrix, kepo_matrix_t leader) {
  const std::optional<ActiveBatch> batch = activeBatch(leader);
  return batch ? setActiveBatch(matrix, batch->length) : -1;
}

// Sizes of {8, 3, 4, 4} with a batch of {2, 3} give a view that starts at {2, 0, 0, 0} with sizes
// {3, 3, 4, 4}.
int32_t viewBatch(yra::OwnedMatrix &view, kepo_matrix_t matrix, ActiveBatch batch) {
  const int32_t start[KEPO_MATRIX_MAX_DIMS] = {batch.start};
  int32_t sizes[KEPO_MATRIX_MAX_DIMS];
  std::copy_n(KEPO_Matrix_Sizes(matrix), KEPO_Matrix_Ndims(matrix), sizes);
  sizes[0] = batch.length;
  return KEPO_Matrix_CreateSubMatrix(view.slot(), matrix, start, sizes, 1);
}

// Multiplies in 64 bits, so that a large matrix does not overflow. The step includes any padding
// between entries.
uint64_t bytesOf(kepo_matrix_t matrix) {
  return int64_t{KEPO_Matrix_Size(matrix, 0)} * KEPO_Matrix_Stepi(matrix, 0);
}

// With whole-element steps, a caller can walk the data with a typed pointer: for elements of 4
// bytes a step of 12 passes and one of 10 does not.
bool isTensor(kepo_matrix_t matrix, uint32_t type, int32_t least_ndims) {
  if (!matrix || KEPO_Matrix_Is_Valid(matrix) != 1 || KEPO_Matrix_Type(matrix) != type) return false;
  const int32_t ndims = KEPO_Matrix_Ndims(matrix), size = KEPO_Matrix_ElementSize(matrix);
  const int32_t *const steps = KEPO_Matrix_Steps(matrix);
  return ndims >= least_ndims && std::all_of(steps, steps + ndims, [=](int32_t step) { return step % size == 0; });
}

// Works from the innermost dimension outwards. Sizes {2, 3, 4} with 4-byte elements, from
// dimension 1: the steps must be 4 and then 16, and the result is 12. The step of a dimension of
// size 1 is ignored, since nothing ever moves along it.
int64_t denseElements(kepo_matrix_t matrix, int32_t first_dimension) {
  int64_t count = 1;
  for (int32_t d = KEPO_Matrix_Ndims(matrix) - 1; d >= first_dimension; --d) {
    const int32_t size = KEPO_Matrix_Size(matrix, d);
    if (size > 1 && KEPO_Matrix_Stepi(matrix, d) != count * KEPO_Matrix_ElementSize(matrix)) return 0;
    count *= size;
  }
  return count;
}

Layout layoutOf(kepo_matrix_t matrix) {
  static constexpr int32_t kFirst[KEPO_MATRIX_MAX_DIMS] = {0, 1, 2, 3, 4};
  static constexpr int32_t kLastOf3[] = {0, 2, 1};
  static constexpr int32_t kLastOf4[] = {0, 2, 3, 1};
  // Tested first, so a matrix that fits both orders counts as channelsFirst.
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
  // The memory handle is added before the pointer is requested. On a failure the local owner still
  // holds the matrix, and the list has not changed.
  if (KEPO_Matrix_AddMemHandle(matrix, m_memory) != 0 || !KEPO_Matrix_Ptr2(matrix, nullptr)) return nullptr;
  return guarded([&]() -> kepo_matrix_t { return m_matrices.emplace_back(std::move(matrix)); });
}

kepo_matrix_t OwnedMatrices::createLike(kepo_matrix_t shape, uint32_t type) {
  return create(KEPO_Matrix_Ndims(shape), KEPO_Matrix_Sizes(shape), type);
}

// Takes 64-bit sizes so that a product too large for a dimension is refused, not wrapped: 70000 *
// 70000 gives null. At most KEPO_MATRIX_MAX_DIMS sizes may be passed.
kepo_matrix_t OwnedMatrices::create(std::initializer_list<int64_t> sizes, uint32_t type) {
  int32_t narrow[KEPO_MATRIX_MAX_DIMS] = {};
  int32_t ndims = 0;
  for (const int64_t size : sizes) {
    if (size < 1 || size > INT32_MAX) return nullptr;
    narrow[ndims++] = static_cast<int32_t>(size);
  }
  return create(ndims, narrow, type);
}

kepo_matrix_t OwnedMatrices::createRows(int64_t rows, int64_t row_size) {
  const kepo_matrix_t matrix = create({rows, row_size}, KEPO_MATRIX_8U);
  if (void *const data = matrix ? KEPO_Matrix_WritePtr(matrix, 0, 0) : nullptr) {
    memset(data, 0, bytesOf(matrix));
    if (setActiveBatch(matrix, 0) == 0) return matrix;
  }
  drop(matrix);
  return nullptr;
}

uint64_t OwnedMatrices::bytes() const {
  uint64_t sum = 0;
  for (const kepo_matrix_t matrix : m_matrices) sum += bytesOf(matrix);
  return sum;
}

uint64_t OwnedMatrices::deviceBytes() const {
  uint64_t sum = 0;
  for (const kepo_matrix_t matrix : m_matrices) sum += KEPO_Matrix_Has_Ptr_HW(matrix) == 1 ? bytesOf(matrix) : 0;
  return sum;
}

// An entry leaves the list only once it is destroyed; one that refuses stays for a later destroy.
void OwnedMatrices::drop(kepo_matrix_t matrix) {
  const auto found = std::find(m_matrices.begin(), m_matrices.end(), matrix);
  if (found != m_matrices.end() && found->destroy() == 0) m_matrices.erase(found);
}

// Stops at the first refusal: if the second of three refuses, the first is gone, the other two
// stay and the result is -1. A later call resumes there.
int32_t OwnedMatrices::destroy() {
  auto next = m_matrices.begin();
  while (next != m_matrices.end() && next->destroy() == 0) ++next;
  m_matrices.erase(m_matrices.begin(), next);
  return m_matrices.empty() ? 0 : -1;
}

int32_t PlaneViews::show(kepo_matrix_t matrix, int32_t first_row, Shape shape) {
  const int32_t entries = KEPO_Matrix_Size(matrix, 0);
  m_views.resize(entries);
  m_handles.resize(entries);
  for (int32_t entry = 0; entry < entries; ++entry) {
    // The index is entry, channel, row, column, so each view begins in channel 0 at the chosen
    // row.
    const int32_t index[] = {entry, 0, first_row, 0};
    void *const ptr = KEPO_Matrix_Ptr2(matrix, index);
    if (!ptr) return -1;
    yra::OwnedMatrix &view = m_views[entry];
    // A view is rebuilt only when its address or shape has changed, so runs over the same memory
    // create nothing.
    if (view && KEPO_Matrix_Ptr(view, 0, 0) == ptr && KEPO_Matrix_Rows(view) == shape.rows &&
        KEPO_Matrix_Cols(view) == shape.cols && KEPO_Matrix_Step(view) == shape.step &&
        KEPO_Matrix_Type(view) == shape.type) {
      continue;
    }
    void *const ptr_HW = KEPO_Matrix_Has_Ptr_HW(matrix) == 1 ? KEPO_Matrix_Ptr2_HW(matrix, index) : nullptr;
    view.reset();
    if (KEPO_Matrix_Create(view.slot(), shape.rows, shape.cols, shape.step, shape.type, ptr, ptr_HW,
                           KEPO_BUFFER_F_READ_KEEP) != 0) {
      return -1;
    }
    m_handles[entry] = view;
  }
  return 0;
}

int32_t BatchConverter::convert(void *utils_handle, kepo_matrix_t src, kepo_matrix_t dst) {
  const std::optional<ActiveBatch> batch = activeBatch(src);
  if (!batch) return -1;
  // An empty batch is a success with nothing to convert.
  if (batch->length == 0) return 0;
  if (batch->start != 0) {  // which the operation refuses
    if (viewBatch(m_view, src, *batch) != 0) return -1;
    src = m_view;
  }
  return ZQYRA_ALG_Utils_DataTypeConvert(utils_handle, &src, 1, &dst);
}

// Splits each 64-bit sum into two halves: 5368709120 bytes become 1 in the high field and
// 1073741824 in the low one.
void setMeminfo(kepo_grv_meminfo_t &info, uint64_t host_bytes, uint64_t device_bytes) {
  info.host_mem_size = static_cast<uint32_t>(host_bytes);
  info.dev_mem_size = static_cast<uint32_t>(device_bytes);
  info.host_mem_size_high = static_cast<uint32_t>(host_bytes >> 32);
  info.dev_mem_size_high = static_cast<uint32_t>(device_bytes >> 32);
}

int32_t answerText(void *field, size_t size, const std::string &text) {
  snprintf(static_cast<char *>(field), size, "%s", text.c_str());
  return 0;
}

}  // namespace KEPO::GRV
