// The plain functions on buffers, matrices and images exist under two families of names, KEPO_... and ZQYRA_ALG_Sync...
// Here stands what both have in common. Each function reports failed tests in its own name.
#pragma once

#include <type_traits>

#include "algutils/include/alg_log.h"
#include "algutils/src/algutils/SyncBuffer.h"
#include "algutils/src/algutils/SyncImage.h"
#include "algutils/src/algutils/SyncMatrix.h"

#define CHECK_HANDLE(prefix, handle)                       \
  ALG_CHECK_TEXT((handle) != nullptr, #handle " != NULL"); \
  ALG_CHECK_TEXT(prefix##Is_Valid(handle) != 0, #prefix "Is_Valid(" #handle ") != 0")

// A function that tests its handle and passes on, and one that answers a bad handle with 0 or null.
#define TESTED(result, name, prefix, type, handle, answer) \
  result prefix##name(type handle) {                       \
    CHECK_HANDLE(prefix, handle);                          \
    return (handle)->answer;                               \
  }
#define UNTESTED(result, name, prefix, type, handle, answer) \
  result prefix##name(type handle) {                         \
    return prefix##Is_Valid(handle) ? (handle)->answer : 0;  \
  }

#define OBJECT_FUNCTIONS(prefix, type, handle)         \
  int prefix##Is_Valid(type handle) {                  \
    return std::remove_pointer_t<type>::valid(handle); \
  }                                                    \
  int prefix##Destroy(type handle) {                   \
    CHECK_HANDLE(prefix, handle);                      \
    delete (handle);                                   \
    return 0;                                          \
  }

// path leads from the object to its buffer.
#define ACCESS_FUNCTIONS(prefix, type, handle, path)             \
  TESTED(int, Discard, prefix, type, handle, path discard())     \
  TESTED(int, Read, prefix, type, handle, path read())           \
  TESTED(int, Write, prefix, type, handle, path write())         \
  TESTED(int, ReadWrite, prefix, type, handle, path readwrite()) \
  TESTED(int, Read_HW, prefix, type, handle, path read_hw())     \
  TESTED(int, Write_HW, prefix, type, handle, path write_hw())   \
  TESTED(int, ReadWrite_HW, prefix, type, handle, path readwrite_hw())

#define BUFFER_FUNCTIONS(prefix, handle)                                               \
  OBJECT_FUNCTIONS(prefix, kepo_buffer_t, handle)                                      \
  ACCESS_FUNCTIONS(prefix, kepo_buffer_t, handle, )                                    \
  int prefix##AddMemHandle(kepo_buffer_t handle, zqyra_utils_mem_hndl_s *mem_handle) { \
    CHECK_HANDLE(prefix, handle);                                                      \
    return (handle)->add_mem_handle(mem_handle);                                       \
  }                                                                                    \
  UNTESTED(uint64_t, Size, prefix, kepo_buffer_t, handle, size())                      \
  UNTESTED(void *, Ptr, prefix, kepo_buffer_t, handle, ensure_ptr())                   \
  UNTESTED(void *, Ptr_HW, prefix, kepo_buffer_t, handle, ensure_ptr_hw())             \
  UNTESTED(void *, ReadPtr, prefix, kepo_buffer_t, handle, read_ptr())                 \
  UNTESTED(void *, WritePtr, prefix, kepo_buffer_t, handle, write_ptr())               \
  UNTESTED(void *, ReadWritePtr, prefix, kepo_buffer_t, handle, readwrite_ptr())

#define MATRIX_FUNCTIONS(prefix, handle)                                             \
  OBJECT_FUNCTIONS(prefix, kepo_matrix_t, handle)                                    \
  ACCESS_FUNCTIONS(prefix, kepo_matrix_t, handle, buffer().)                         \
  UNTESTED(kepo_buffer_t, GetBuffer, prefix, kepo_matrix_t, handle, buffer_handle()) \
  TESTED(uint32_t, Type, prefix, kepo_matrix_t, handle, type())                      \
  TESTED(int32_t, ElementSize, prefix, kepo_matrix_t, handle, element_size())        \
  TESTED(int32_t, Rows, prefix, kepo_matrix_t, handle, rows())                       \
  TESTED(int32_t, Cols, prefix, kepo_matrix_t, handle, cols())                       \
  TESTED(int32_t, Step, prefix, kepo_matrix_t, handle, step())                       \
  TESTED(int32_t, Ndims, prefix, kepo_matrix_t, handle, ndim())                      \
  UNTESTED(const int32_t *, Sizes, prefix, kepo_matrix_t, handle, sizes())           \
  UNTESTED(const int32_t *, Steps, prefix, kepo_matrix_t, handle, steps())           \
  int32_t prefix##Size(kepo_matrix_t handle, int32_t index) {                        \
    CHECK_HANDLE(prefix, handle);                                                    \
    return (handle)->size(index);                                                    \
  }                                                                                  \
  int32_t prefix##Stepi(kepo_matrix_t handle, int32_t index) {                       \
    CHECK_HANDLE(prefix, handle);                                                    \
    return (handle)->stepi(index);                                                   \
  }

#define IMAGE_FUNCTIONS(prefix, handle)                                   \
  OBJECT_FUNCTIONS(prefix, kepo_image_t, handle)                          \
  TESTED(int, Width, prefix, kepo_image_t, handle, width())               \
  TESTED(int, Height, prefix, kepo_image_t, handle, height())             \
  TESTED(int, Type, prefix, kepo_image_t, handle, type())                 \
  TESTED(int, MatrixNumber, prefix, kepo_image_t, handle, num_matrix())   \
  kepo_matrix_t prefix##Matrix(kepo_image_t handle, int i) {              \
    return prefix##Is_Valid(handle) ? (handle)->sync_matrix(i) : nullptr; \
  }

// The address of an element. A null index is the first one or none.
#define ELEMENT_BY_INDEX(name, prefix, handle, null_is_first, member)                                  \
  void *prefix##name(kepo_matrix_t handle, const int32_t index[]) {                                    \
    return prefix##Is_Valid(handle) && (index || (null_is_first)) ? (handle)->member(index) : nullptr; \
  }

namespace yra {

// The dimensions from the largest step to the smallest. One of size 1 stands behind others of its step.
void sortByStep(int32_t order[], int32_t ndims, const int32_t sizes[], const int32_t steps[]);

// The flag of a creation, and the addresses that it asks for.
int checkFlag(Where where, uint32_t flag);
int checkAddresses(Where where, const void *ptr, const void *ptr_HW, uint32_t flag);
// The last dimension is the innermost, and none overlaps another.
int checkFallingSteps(Where where, int32_t ndims, const int32_t sizes[], const int32_t steps[], uint32_t type);

// From the tests behind the first one on.
int createBuffer(Where where, kepo_buffer_t *buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag);
int createMatrix(Where where, kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                 void *ptr_HW, uint32_t flag);
// Without tests but for steps that do not fit their field.
int createMatrix(Where where, kepo_matrix_t *matrix, const std::optional<MatrixLayout> &layout, void *ptr, void *ptr_HW,
                 uint32_t flag);

}  // namespace yra
