#include "algutils/include/kepo_matrix.h"

#include <algorithm>
#include <functional>

#include "algutils/src/kepo/plain_functions.h"

namespace {

using yra::Where;

// Any dimension may be the innermost.
int checkStorageOrder(Where where, int32_t ndims, const int32_t sizes[], const int32_t steps[], uint32_t type) {
  int32_t order[SyncMatrix::max_dim];
  yra::sortByStep(order, ndims, sizes, steps);
  ALG_CHECK_AT(where, steps[order[ndims - 1]] >= SyncMatrix::element_size(type),
               "steps[storage_order[ndims - 1]] >= SyncMatrix::element_size(type)");
  for (int d = ndims - 2; d >= 0; --d) {
    const int32_t d1 = order[d + 1];
    ALG_CHECK_AT(where, steps[order[d]] >= int64_t{steps[d1]} * sizes[d1],
                 "steps[storage_order[d]] >= steps[d1] * sizes[d1]");
  }
  return 0;
}

template <class Falls>
int checkSteps(Where where, int32_t ndims, const int32_t sizes[], const int32_t steps[], uint32_t type, Falls falls) {
  if (!steps) return 0;
  const bool plain = std::adjacent_find(steps, steps + ndims, std::not_fn(falls)) == steps + ndims;
  return plain ? yra::checkFallingSteps(where, ndims, sizes, steps, type)
               : checkStorageOrder(where, ndims, sizes, steps, type);
}

int checkSizes(Where where, int32_t ndims, const int32_t sizes[], uint32_t type) {
  ALG_CHECK_AT(where, sizes != nullptr, "sizes != NULL");
  ALG_CHECK_AT(where, ndims > 0, "ndims > 0");
  ALG_CHECK_AT(where, 1 <= ndims && ndims <= SyncMatrix::max_dim, "1 <= ndims && ndims <= SyncMatrix::max_dim");
  for (int i = 0; i < ndims; ++i) ALG_CHECK_AT(where, sizes[i] > 0, "sizes[i] > 0");
  ALG_CHECK_AT(where, SyncMatrix::element_size(type) > 0, "SyncMatrix::element_size(type) > 0");
  return 0;
}

int checkSizes(Where where, int32_t rows, int32_t cols, int32_t step, uint32_t type) {
  ALG_CHECK_AT(where, rows > 0, "rows > 0");
  ALG_CHECK_AT(where, cols > 0, "cols > 0");
  ALG_CHECK_AT(where, SyncMatrix::element_size(type) > 0, "SyncMatrix::element_size(type) > 0");
  ALG_CHECK_AT(where, step == 0 || step >= int64_t{cols} * SyncMatrix::element_size(type),
               "step == 0 || step >= cols * SyncMatrix::element_size(type)");
  return 0;
}

int reCreate(Where where, SyncMatrix &matrix, const std::optional<MatrixLayout> &layout, void *ptr, void *ptr_HW) {
  ALG_CHECK_AT(where, layout, "steps[d] <= INT32_MAX");
  return matrix.re_create(*layout, ptr, ptr_HW);
}

}  // namespace

void yra::sortByStep(int32_t order[], int32_t ndims, const int32_t sizes[], const int32_t steps[]) {
  const auto before = [&](int32_t a, int32_t b) {
    return steps[a] != steps[b] ? steps[a] > steps[b] : sizes[a] > 1 && sizes[b] == 1;
  };
  // By insertion, since std::stable_sort would allocate.
  for (int d = 0; d < ndims; ++d) {
    int at = d;
    for (; at > 0 && before(d, order[at - 1]); --at) order[at] = order[at - 1];
    order[at] = d;
  }
}

int yra::checkFallingSteps(Where where, int32_t ndims, const int32_t sizes[], const int32_t steps[], uint32_t type) {
  ALG_CHECK_AT(where, steps[ndims - 1] >= SyncMatrix::element_size(type),
               "steps[ndims - 1] >= SyncMatrix::element_size(type)");
  for (int d = ndims - 2; d >= 0; --d) {
    ALG_CHECK_AT(where, steps[d] >= int64_t{steps[d + 1]} * sizes[d + 1], "steps[d] >= steps[d + 1] * sizes[d + 1]");
  }
  return 0;
}

int yra::createMatrix(Where where, kepo_matrix_t *matrix, const std::optional<MatrixLayout> &layout, void *ptr,
                      void *ptr_HW, uint32_t flag) {
  ALG_CHECK_AT(where, layout, "steps[d] <= INT32_MAX");
  *matrix = SyncMatrix::create(*layout, ptr, ptr_HW, flag).release();
  return *matrix ? 0 : -1;
}

int yra::createMatrix(Where where, kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type,
                      void *ptr, void *ptr_HW, uint32_t flag) {
  *matrix = nullptr;
  ALG_CHECK_STATUS(checkSizes(where, rows, cols, step, type));
  ALG_CHECK_STATUS(checkFlag(where, flag));
  ALG_CHECK_STATUS(checkAddresses(where, ptr, ptr_HW, flag));
  return createMatrix(where, matrix, MatrixLayout::make(rows, cols, step, type), ptr, ptr_HW, flag);
}

MATRIX_FUNCTIONS(KEPO_Matrix_, matrix)

int KEPO_Matrix_Create(kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                       void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  return yra::createMatrix(YRA_HERE, matrix, rows, cols, step, type, ptr, ptr_HW, flag);
}

int KEPO_Matrix_Create2(kepo_matrix_t *matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                        uint32_t type, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  *matrix = nullptr;
  ALG_CHECK_STATUS(checkSizes(YRA_HERE, ndims, sizes, type));
  ALG_CHECK_STATUS(yra::checkFlag(YRA_HERE, flag));
  ALG_CHECK_STATUS(yra::checkAddresses(YRA_HERE, ptr, ptr_HW, flag));
  ALG_CHECK_STATUS(checkSteps(YRA_HERE, ndims, sizes, steps, type, std::greater<>()));
  return yra::createMatrix(YRA_HERE, matrix, MatrixLayout::make(ndims, sizes, steps, type), ptr, ptr_HW, flag);
}

int KEPO_Matrix_ReCreate(kepo_matrix_t matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                         void *ptr_HW) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_STATUS(checkSizes(YRA_HERE, rows, cols, step, type));
  return reCreate(YRA_HERE, *matrix, MatrixLayout::make(rows, cols, step, type), ptr, ptr_HW);
}

int KEPO_Matrix_ReCreate2(kepo_matrix_t matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                          uint32_t type, void *ptr, void *ptr_HW) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_STATUS(checkSizes(YRA_HERE, ndims, sizes, type));
  ALG_CHECK_STATUS(checkSteps(YRA_HERE, ndims, sizes, steps, type, std::greater_equal<>()));
  return reCreate(YRA_HERE, *matrix, MatrixLayout::make(ndims, sizes, steps, type), ptr, ptr_HW);
}

int KEPO_Matrix_SmartCreate(kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                            void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  return *matrix ? KEPO_Matrix_ReCreate(*matrix, rows, cols, step, type, ptr, ptr_HW)
                 : KEPO_Matrix_Create(matrix, rows, cols, step, type, ptr, ptr_HW, flag);
}

int KEPO_Matrix_SmartCreate2(kepo_matrix_t *matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                             uint32_t type, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  return *matrix ? KEPO_Matrix_ReCreate2(*matrix, ndims, sizes, steps, type, ptr, ptr_HW)
                 : KEPO_Matrix_Create2(matrix, ndims, sizes, steps, type, ptr, ptr_HW, flag);
}

int KEPO_Matrix_CreateSubMatrix(kepo_matrix_t *matrix, kepo_matrix_t parent, const int32_t start[],
                                const int32_t sizes[], int32_t share) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  ALG_CHECK_TEXT(parent != nullptr, "parent != NULL");
  ALG_CHECK(KEPO_Matrix_Is_Valid(parent));
  ALG_CHECK_TEXT(start != nullptr, "start != NULL");
  ALG_CHECK_TEXT(sizes != nullptr, "sizes != NULL");
  ALG_CHECK(share == 0 || share == 1);
  const int32_t *const parent_size = parent->sizes();
  int new_dim = 0;
  for (int i = 0; i < parent->ndim(); ++i) {
    ALG_CHECK(start[i] >= 0 && start[i] < parent_size[i]);
    ALG_CHECK(sizes[i] >= 0 && sizes[i] <= parent_size[i]);
    ALG_CHECK_TEXT(sizes[i] <= parent_size[i] - start[i], "start[i] + sizes[i] <= parent_size[i]");
    new_dim += sizes[i] > 0;
  }
  ALG_CHECK(new_dim > 0);
  if (*matrix) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(*matrix));
    return (*matrix)->re_create(*parent, start, sizes, share != 0);
  }
  *matrix = SyncMatrix::create(*parent, start, sizes, share != 0).release();
  return *matrix ? 0 : -1;
}

int KEPO_Matrix_SyncSubMatrix(kepo_matrix_t matrix, int32_t direction) {
  ALG_CHECK_TEXT(matrix != nullptr, "matrix != NULL");
  ALG_CHECK(KEPO_Matrix_Is_Valid(matrix));
  ALG_CHECK(direction == 0 || direction == 1 || direction == 2);
  return matrix->buffer().sync_sub(direction);
}

int KEPO_Matrix_CalcSteps(int32_t steps[], const int32_t sizes[], const int32_t storage_order[], uint32_t type,
                          int32_t ndims) {
  ALG_CHECK_TEXT(steps != nullptr, "steps != NULL");
  ALG_CHECK_TEXT(sizes != nullptr, "sizes != NULL");
  ALG_CHECK_TEXT(storage_order != nullptr, "storage_order != NULL");
  ALG_CHECK(SyncMatrix::element_size(type) > 0);
  ALG_CHECK(1 <= ndims && ndims <= SyncMatrix::max_dim);
  int mask = 0;
  for (int i = 0; i < ndims; ++i) {
    ALG_CHECK(sizes[i] > 0);
    ALG_CHECK(0 <= storage_order[i] && storage_order[i] < ndims);
    mask |= 1 << storage_order[i];
  }
  ALG_CHECK(mask == (1 << ndims) - 1);

  int32_t dense[SyncMatrix::max_dim];
  int64_t step = SyncMatrix::element_size(type);
  for (int i = ndims - 1; i >= 0; --i) {
    const int32_t d = storage_order[i];
    ALG_CHECK(step <= INT32_MAX);
    dense[d] = static_cast<int32_t>(step);
    step *= sizes[d];
  }
  std::copy_n(dense, ndims, steps);
  return ZQYRA_OK;
}

int KEPO_Matrix_CheckStorageOrder(kepo_matrix_t matrix, const int32_t storage_order[]) {
  if (!KEPO_Matrix_Is_Valid(matrix) || !storage_order) return 0;
  const int32_t ndims = matrix->ndim();
  int mask = 0;
  for (int i = 0; i < ndims; ++i) {
    if (storage_order[i] < 0 || storage_order[i] >= ndims) return 0;
    mask |= 1 << storage_order[i];
    if (i > 0 && matrix->steps()[storage_order[i - 1]] < matrix->steps()[storage_order[i]]) return 0;
  }
  return mask == (1 << ndims) - 1;
}

int KEPO_Matrix_ReplacePtrs(kepo_matrix_t matrix, void *ptr, void *ptr_HW) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  return matrix->buffer().replace_ptrs(ptr, ptr_HW);
}

int KEPO_Matrix_AddMemHandle(kepo_matrix_t matrix, zqyra_utils_mem_hndl_s *mem_handle) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_TEXT(mem_handle != nullptr, "mem_handle != NULL");
  return matrix->buffer().add_mem_handle(mem_handle);
}

UNTESTED(int, Has_Ptr, KEPO_Matrix_, kepo_matrix_t, matrix, buffer().ptr() != nullptr)
UNTESTED(int, Has_Ptr_HW, KEPO_Matrix_, kepo_matrix_t, matrix, buffer().ptr_hw() != nullptr)

int32_t KEPO_Matrix_ElementSizeFromType(uint32_t type) {
  return SyncMatrix::element_size(type);
}

int KEPO_Matrix_SetScaleAndBias(kepo_matrix_t matrix, float scale, float bias) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  matrix->set_scale_and_bias(scale, bias);
  return 0;
}

int KEPO_Matrix_GetScaleAndBias(kepo_matrix_t matrix, float *scale, float *bias) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_TEXT(scale && bias, "scale != NULL && bias != NULL");
  *scale = matrix->scale();
  *bias = matrix->bias();
  return 0;
}

int KEPO_Matrix_SetActiveRange(kepo_matrix_t matrix, int32_t index, int32_t start, int32_t length) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_TEXT(0 <= index && index < matrix->ndim(), "0 <= index && index < ((SyncMatrix *)matrix)->ndim()");
  const int32_t dim_size = matrix->size(index);
  ALG_CHECK(start < dim_size);
  ALG_CHECK(start >= 0);
  ALG_CHECK(0 <= length && length <= dim_size);
  ALG_CHECK_TEXT(length <= dim_size - start, "start + length >= start && start + length <= dim_size");
  matrix->set_active(index, start, length);
  return 0;
}

int KEPO_Matrix_GetActiveRange(kepo_matrix_t matrix, int32_t index, int32_t *start, int32_t *length) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  ALG_CHECK_TEXT(0 <= index && index < matrix->ndim(), "0 <= index && index < ((SyncMatrix *)matrix)->ndim()");
  ALG_CHECK_TEXT(start && length, "start != NULL && length != NULL");
  *start = matrix->active_start(index);
  *length = matrix->active_length(index);
  return 0;
}

int KEPO_Matrix_SetUserData(kepo_matrix_t matrix, void *user_data) {
  CHECK_HANDLE(KEPO_Matrix_, matrix);
  matrix->set_user_data(user_data);
  return 0;
}

UNTESTED(void *, GetUserData, KEPO_Matrix_, kepo_matrix_t, matrix, user_data())

// The address of an element by row and column.
#define ELEMENT(name, member)                                                 \
  void *KEPO_Matrix_##name(kepo_matrix_t matrix, int32_t row, int32_t col) {  \
    return KEPO_Matrix_Is_Valid(matrix) ? matrix->member(row, col) : nullptr; \
  }
ELEMENT(Ptr, ptr)
ELEMENT(Ptr_HW, ptr_hw)
ELEMENT(ReadPtr, read_ptr)
ELEMENT(WritePtr, write_ptr)
ELEMENT(ReadWritePtr, readwrite_ptr)

ELEMENT_BY_INDEX(Ptr2, KEPO_Matrix_, matrix, true, ptr)
ELEMENT_BY_INDEX(Ptr2_HW, KEPO_Matrix_, matrix, true, ptr_hw)
ELEMENT_BY_INDEX(ReadPtr2, KEPO_Matrix_, matrix, false, read_ptr)
ELEMENT_BY_INDEX(WritePtr2, KEPO_Matrix_, matrix, false, write_ptr)
ELEMENT_BY_INDEX(ReadWritePtr2, KEPO_Matrix_, matrix, false, readwrite_ptr)
