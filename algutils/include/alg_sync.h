// The older functions on buffers, matrices and images. Handles are the same as in kepo_buffer.h, kepo_matrix.h and
// kepo_image.h, and so are the meanings; colour spaces of images are zqyra_colorspace_e here.
#pragma once

#include "algutils/include/kepo_types.h"

// Declares a C interface in three layers that share the handles of the newer functions: an image
// gives out its matrices, and a matrix gives out its buffer. A Create function hands the new
// handle back through its first argument and answers a status. Access to elements is announced
// through the Read and Write families before they are touched. An image's colour space decides
// which planes, matrix shapes and region corners fit it.
enum : uint32_t { ZQYRA_ALG_SYNCMAT_TYPE_MASK = 15, ZQYRA_ALG_SYNCMAT_16U = KEPO_MATRIX_16U };
// Forwards to the newer form, so that a type word made here means the same to both sets of
// functions. It can stand in constant expressions.
constexpr uint32_t ZQYRA_ALG_SYNCMAT_MAKETYPE(uint32_t base, uint32_t channels) {
  return KEPO_MATRIX_MAKETYPE(base, channels);
}

extern "C" {

int ZQYRA_ALG_SyncBuffer_Create(kepo_buffer_t *sync_buffer, uint64_t size, void *ptr, void *ptr_HW, uint32_t flag);
// The handle is passed by value, so the caller's variable keeps the old value afterwards and must
// not be used again. The same holds for matrices and images below.
int ZQYRA_ALG_SyncBuffer_Destroy(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_AddMemHandle(kepo_buffer_t sync_buffer, zqyra_utils_mem_hndl_s *mem_handle);
int ZQYRA_ALG_SyncBuffer_Is_Valid(kepo_buffer_t sync_buffer);
// The result has 64 bits: stored in a uint32_t, a size of 4294967296 would become 0.
uint64_t ZQYRA_ALG_SyncBuffer_Size(kepo_buffer_t sync_buffer);
void *ZQYRA_ALG_SyncBuffer_Ptr(kepo_buffer_t sync_buffer);
void *ZQYRA_ALG_SyncBuffer_Ptr_HW(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_Discard(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_Read(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_Write(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_ReadWrite(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_Read_HW(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_Write_HW(kepo_buffer_t sync_buffer);
int ZQYRA_ALG_SyncBuffer_ReadWrite_HW(kepo_buffer_t sync_buffer);
void *ZQYRA_ALG_SyncBuffer_ReadPtr(kepo_buffer_t sync_buffer);
void *ZQYRA_ALG_SyncBuffer_WritePtr(kepo_buffer_t sync_buffer);
void *ZQYRA_ALG_SyncBuffer_ReadWritePtr(kepo_buffer_t sync_buffer);

int ZQYRA_ALG_SyncMatrix_Create(kepo_matrix_t *sync_matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type,
                                void *ptr, void *ptr_HW, uint32_t flag);
// Steps must fall from the first dimension to the last.
int ZQYRA_ALG_SyncMatrix_Create2(kepo_matrix_t *sync_matrix, int32_t ndims, const int32_t sizes[],
                                 const int32_t steps[], uint32_t type, void *ptr, void *ptr_HW, uint32_t flag);
int ZQYRA_ALG_SyncMatrix_Destroy(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_Is_Valid(kepo_matrix_t sync_matrix);
kepo_buffer_t ZQYRA_ALG_SyncMatrix_GetBuffer(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_AddMemHandle(kepo_matrix_t sync_matrix, zqyra_utils_mem_hndl_s *mem_handle);
uint32_t ZQYRA_ALG_SyncMatrix_Type(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_ElementSize(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Rows(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Cols(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Step(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Ndims(kepo_matrix_t sync_matrix);
// The pointer carries no length; SyncMatrix_Ndims gives the bound for reading it, as it does for
// the steps.
const int32_t *ZQYRA_ALG_SyncMatrix_Sizes(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Size(kepo_matrix_t sync_matrix, int32_t index);
const int32_t *ZQYRA_ALG_SyncMatrix_Steps(kepo_matrix_t sync_matrix);
int32_t ZQYRA_ALG_SyncMatrix_Stepi(kepo_matrix_t sync_matrix, int32_t index);
int ZQYRA_ALG_SyncMatrix_Discard(kepo_matrix_t sync_matrix);
// Comes before the CPU uses the elements, as Write comes before it fills them.
int ZQYRA_ALG_SyncMatrix_Read(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_Write(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_ReadWrite(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_Read_HW(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_Write_HW(kepo_matrix_t sync_matrix);
int ZQYRA_ALG_SyncMatrix_ReadWrite_HW(kepo_matrix_t sync_matrix);
// A null index gives the first element here, and null from the three functions below.
void *ZQYRA_ALG_SyncMatrix_Ptr(kepo_matrix_t sync_matrix, const int32_t index[]);
void *ZQYRA_ALG_SyncMatrix_Ptr_HW(kepo_matrix_t sync_matrix, const int32_t index[]);
void *ZQYRA_ALG_SyncMatrix_ReadPtr(kepo_matrix_t sync_matrix, const int32_t index[]);
void *ZQYRA_ALG_SyncMatrix_WritePtr(kepo_matrix_t sync_matrix, const int32_t index[]);
void *ZQYRA_ALG_SyncMatrix_ReadWritePtr(kepo_matrix_t sync_matrix, const int32_t index[]);

// num_matrix need not be the number of planes. For I420 at 640 x 480 the planes have 480, 240 and
// 240 rows, the last two with 320 columns; one stacked matrix has 720 rows, three halves of the
// height.
int ZQYRA_ALG_SyncImage_Create(kepo_image_t *sync_image, int width, int height, int color_space, int type,
                               kepo_matrix_t sync_matrix[], int num_matrix, int owned);
int ZQYRA_ALG_SyncImage_Destroy(kepo_image_t sync_image);
int ZQYRA_ALG_SyncImage_Is_Valid(kepo_image_t sync_image);
int ZQYRA_ALG_SyncImage_Width(kepo_image_t sync_image);
int ZQYRA_ALG_SyncImage_Height(kepo_image_t sync_image);
int ZQYRA_ALG_SyncImage_Type(kepo_image_t sync_image);
int ZQYRA_ALG_SyncImage_MatrixNumber(kepo_image_t sync_image);
// Not to be mixed with kepo_yra_colorspace_e, which is coarser: GRAY and GRAY16 both have
// KEPO_YRA_COLORSPACE_Y there, and looking that code up leads back to GRAY, the first row.
int ZQYRA_ALG_SyncImage_ColorSpace(kepo_image_t sync_image);
// Take the bound of i from SyncImage_MatrixNumber, not from the colour space: an NV12 image may
// have two matrices or a single stacked one.
kepo_matrix_t ZQYRA_ALG_SyncImage_Matrix(kepo_image_t sync_image, int i);
// Rectangles are ul.x, ul.y, lr.x, lr.y. The caller's values are aligned in place.
int ZQYRA_ALG_SyncImage_SetROI(kepo_image_t sync_image, int16_t rect[4]);
// The 4 in the parameter is not enforced by the language; the caller must provide room for four
// values.
int ZQYRA_ALG_SyncImage_GetROI(kepo_image_t sync_image, int16_t rect[4]);
int ZQYRA_ALG_SyncImage_HasValidROI(kepo_image_t sync_image);
// The rectangle is const, so unlike SetROI this leaves the caller's corners as they are.
int ZQYRA_ALG_SyncImage_CheckROI(kepo_image_t sync_image, const int16_t rect[4]);

}  // extern "C"
