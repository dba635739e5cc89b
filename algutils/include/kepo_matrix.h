// Matrices: arrays of 1 to 5 dimensions on a buffer. Dimension 0 is the outermost.
//
// Announce every access and look at the answer, then use the address: KEPO_Matrix_Read, then KEPO_Matrix_Ptr. Kernels
// do both steps with kepo_access.h.
#pragma once

#include "algutils/include/kepo_types.h"

extern "C" {

// Steps are in bytes; step 0 or null steps mean dense rows. A failed creation leaves *matrix null. Without addresses
// the matrix takes its own memory at the first access.
int KEPO_Matrix_Create(kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                       void *ptr_HW, uint32_t flag);
int KEPO_Matrix_Create2(kepo_matrix_t *matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                        uint32_t type, void *ptr, void *ptr_HW, uint32_t flag);
// Another shape or other memory for a matrix; scale, bias, user data and flag stay. A refusal changes nothing.
int KEPO_Matrix_ReCreate(kepo_matrix_t matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                         void *ptr_HW);
int KEPO_Matrix_ReCreate2(kepo_matrix_t matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                          uint32_t type, void *ptr, void *ptr_HW);
// Create when *matrix is null, else re-create and ignore the flag.
int KEPO_Matrix_SmartCreate(kepo_matrix_t *matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type, void *ptr,
                            void *ptr_HW, uint32_t flag);
int KEPO_Matrix_SmartCreate2(kepo_matrix_t *matrix, int32_t ndims, const int32_t sizes[], const int32_t steps[],
                             uint32_t type, void *ptr, void *ptr_HW, uint32_t flag);
int KEPO_Matrix_Destroy(kepo_matrix_t matrix);

// A block of another matrix, on the same memory; destroy it before its parent. Dimensions of size 0 are dropped. With
// share 1 it has the parent's state of synchronisation, with 0 its own, which KEPO_Matrix_SyncSubMatrix passes on. When
// *matrix is such a block already, it moves.
int KEPO_Matrix_CreateSubMatrix(kepo_matrix_t *matrix, kepo_matrix_t parent, const int32_t start[],
                                const int32_t sizes[], int32_t share);
// 0: the block takes the parent's state; 1: the parent takes the block's; 2: settles the copies of a simulated block.
int KEPO_Matrix_SyncSubMatrix(kepo_matrix_t matrix, int32_t direction);

// Dense steps of a storage order: the dimensions' indices from the largest step to the smallest.
int KEPO_Matrix_CalcSteps(int32_t steps[], const int32_t sizes[], const int32_t storage_order[], uint32_t type,
                          int32_t ndims);
// 1 when the matrix is stored in this order; the order has one entry per dimension.
int KEPO_Matrix_CheckStorageOrder(kepo_matrix_t matrix, const int32_t storage_order[]);

int KEPO_Matrix_ReplacePtrs(kepo_matrix_t matrix, void *ptr, void *ptr_HW);
// -1 when the matrix has another memory handle.
int KEPO_Matrix_AddMemHandle(kepo_matrix_t matrix, zqyra_utils_mem_hndl_s *mem_handle);
kepo_buffer_t KEPO_Matrix_GetBuffer(kepo_matrix_t matrix);
// Whether there is an address now; takes no memory.
int KEPO_Matrix_Has_Ptr(kepo_matrix_t matrix);
int KEPO_Matrix_Has_Ptr_HW(kepo_matrix_t matrix);

// A bad handle gives -2, from pointer functions null. Rows, columns and step are -1 for other than two dimensions; the
// step also when there are gaps between the columns.
int KEPO_Matrix_Is_Valid(kepo_matrix_t matrix);
uint32_t KEPO_Matrix_Type(kepo_matrix_t matrix);
int32_t KEPO_Matrix_ElementSize(kepo_matrix_t matrix);
int32_t KEPO_Matrix_ElementSizeFromType(uint32_t type);  // all channels; 0 for an invalid type
int32_t KEPO_Matrix_Rows(kepo_matrix_t matrix);
int32_t KEPO_Matrix_Cols(kepo_matrix_t matrix);
int32_t KEPO_Matrix_Step(kepo_matrix_t matrix);
int32_t KEPO_Matrix_Ndims(kepo_matrix_t matrix);
const int32_t *KEPO_Matrix_Sizes(kepo_matrix_t matrix);
int32_t KEPO_Matrix_Size(kepo_matrix_t matrix, int32_t index);  // -1: no such dimension
const int32_t *KEPO_Matrix_Steps(kepo_matrix_t matrix);
int32_t KEPO_Matrix_Stepi(kepo_matrix_t matrix, int32_t index);  // -1: no such dimension

int KEPO_Matrix_SetScaleAndBias(kepo_matrix_t matrix, float scale, float bias);
int KEPO_Matrix_GetScaleAndBias(kepo_matrix_t matrix, float *scale, float *bias);
// The part of a dimension that holds data; at first all of it. Only what is active is synchronised.
int KEPO_Matrix_SetActiveRange(kepo_matrix_t matrix, int32_t index, int32_t start, int32_t length);
int KEPO_Matrix_GetActiveRange(kepo_matrix_t matrix, int32_t index, int32_t *start, int32_t *length);
int KEPO_Matrix_SetUserData(kepo_matrix_t matrix, void *user_data);
void *KEPO_Matrix_GetUserData(kepo_matrix_t matrix);

// Announcements: the CPU, or (_HW) a device, is about to read or write. 0, or nothing was synchronised and the access
// must not happen.
int KEPO_Matrix_Discard(kepo_matrix_t matrix);  // nobody needs the content any more
int KEPO_Matrix_Read(kepo_matrix_t matrix);
int KEPO_Matrix_Write(kepo_matrix_t matrix);
int KEPO_Matrix_ReadWrite(kepo_matrix_t matrix);
int KEPO_Matrix_Read_HW(kepo_matrix_t matrix);
int KEPO_Matrix_Write_HW(kepo_matrix_t matrix);
int KEPO_Matrix_ReadWrite_HW(kepo_matrix_t matrix);

// Addresses of elements; null outside the sizes or when there is no memory to be had. These announce nothing. The
// forms with an index take one entry per dimension, or null for the first element.
void *KEPO_Matrix_Ptr(kepo_matrix_t matrix, int32_t row, int32_t col);
void *KEPO_Matrix_Ptr2(kepo_matrix_t matrix, const int32_t index[]);
void *KEPO_Matrix_Ptr_HW(kepo_matrix_t matrix, int32_t row, int32_t col);
void *KEPO_Matrix_Ptr2_HW(kepo_matrix_t matrix, const int32_t index[]);
// These announce a CPU access and give the address; null when either failed, for a null index and for sub-matrices.
void *KEPO_Matrix_ReadPtr(kepo_matrix_t matrix, int32_t row, int32_t col);
void *KEPO_Matrix_ReadPtr2(kepo_matrix_t matrix, const int32_t index[]);
void *KEPO_Matrix_WritePtr(kepo_matrix_t matrix, int32_t row, int32_t col);
void *KEPO_Matrix_WritePtr2(kepo_matrix_t matrix, const int32_t index[]);
void *KEPO_Matrix_ReadWritePtr(kepo_matrix_t matrix, int32_t row, int32_t col);
void *KEPO_Matrix_ReadWritePtr2(kepo_matrix_t matrix, const int32_t index[]);

// Raw files of all elements without row padding, beside them "<filename>.info" with the description.
int KEPO_Matrix_SaveBinary(kepo_matrix_t mat, const char *filename);
int KEPO_Matrix_LoadBinary(kepo_matrix_t mat, const char *filename);
// The largest difference; -1.0 when the file cannot be read, -2.0 for bad parameters.
float KEPO_Matrix_CompareWithBinary(kepo_matrix_t mat, const char *filename);
int KEPO_Matrix_PrintToFile(kepo_matrix_t mat, const char *filename);  // null: standard output

// One matrix over all planes of a picture, which must outlive it: subsampled planes as further rows, others as a third
// dimension. Re-creation knows no subsampled planes; the smart form takes every picture, if need be with a new handle.
int KEPO_Matrix_Create_FromZqyraPicImg(kepo_matrix_t *matrix, const zqyra_pic_tag *yra_img, uint32_t flag);
int KEPO_Matrix_ReCreate_FromZqyraPicImg(kepo_matrix_t matrix, const zqyra_pic_tag *yra_img);
int KEPO_Matrix_SmartCreate_FromZqyraPicImg(kepo_matrix_t *matrix, const zqyra_pic_tag *yra_img, uint32_t flag);

// Describes one image of a batch (N, C, H, W) or (N, C, D, H, W) as a picture over the matrix's memory. The colour
// space is a kepo_yra_colorspace_e, the flag one of kepo_pic_addr_e.
int KEPO_MatrixArray_Construct_ZqyraPicImg_Index4d(const kepo_matrix_t mat[], int32_t mat_num, zqyra_pic_tag *yra_img,
                                                   uint32_t flag, int32_t index, uint32_t color_space);
int KEPO_Matrix_Construct_ZqyraPicImg_Index4d(kepo_matrix_t mat, zqyra_pic_tag *yra_img, uint32_t flag, int32_t index,
                                              uint32_t color_space);
int KEPO_Matrix_Construct_ZqyraPicImg_Index5d(kepo_matrix_t mat, zqyra_pic_tag *yra_img, uint32_t flag, int32_t num,
                                              int32_t d, uint32_t color_space);

}  // extern "C"
