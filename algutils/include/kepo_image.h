// Images: a picture of a colour space, held as plane matrices, with a region of interest.
//
// Their pixels are reached through the planes, which are announced like any matrix; kepo_access.h does it for kernels.
#pragma once

#include "algutils/include/kepo_types.h"

extern "C" {

// Over the given planes, which the image destroys when owned is 1, or with planes of its own when matrix is null.
// num_matrix 1 without matrices asks for all planes in one matrix. The type has one channel; the colour space is a
// kepo_yra_colorspace_e. A failed creation leaves *image null.
int KEPO_Image_Create(kepo_image_t *image, int width, int height, int color_space, int type, kepo_matrix_t matrix[],
                      int num_matrix, int owned);
// Own planes with rows `stride` pixels apart.
int KEPO_Image_CreateWithStride(kepo_image_t *image, int width, int height, int stride, int color_space, int type,
                                int num_matrix);
// Own planes with a value per plane: a power of two below the plane's row bytes aligns its rows, any other value is the
// bytes from row to row. The last value holds for the planes that follow.
int KEPO_Image_CreateWithStrides(kepo_image_t *image, int width, int height, int color_space, int type, int num_matrix,
                                 const int *strides, int num_stride);
int KEPO_Image_Destroy(kepo_image_t image);
int KEPO_Image_Is_Valid(kepo_image_t image);
// For all planes; -1 when one has another memory handle.
int KEPO_Image_AddMemHandle(kepo_image_t image, zqyra_utils_mem_hndl_s *mem_handle);

// A bad handle gives -2, from pointer functions null.
int KEPO_Image_Width(kepo_image_t image);
int KEPO_Image_Height(kepo_image_t image);
int KEPO_Image_Type(kepo_image_t image);
int KEPO_Image_MatrixNumber(kepo_image_t image);
int KEPO_Image_ColorSpace(kepo_image_t image);
int KEPO_Image_Stride(kepo_image_t image);  // of the first plane, in elements; -1 when that is no whole number
kepo_matrix_t KEPO_Image_Matrix(kepo_image_t image, int i);
int KEPO_Image_SetUserData(kepo_image_t image, void *user_data);
void *KEPO_Image_GetUserData(kepo_image_t image);

// The region of interest; null sets the whole image. The stored region is aligned to the chroma grid.
int KEPO_Image_SetROI(kepo_image_t image, const KEPO_Rect_t *rect);
int KEPO_Image_GetROI(kepo_image_t image, KEPO_Rect_t *rect);
// 1 when the region lies in the image and on the chroma grid.
int KEPO_Image_HasValidROI(kepo_image_t image);
int KEPO_Image_CheckROI(kepo_image_t image, const KEPO_Rect_t *rect);

// Calls fn for the first max planes (0: all) until one answers below 0; that answer, else 0.
int KEPO_Image_ForEachMatrix(kepo_image_t image, int (*fn)(kepo_matrix_t), int max);

// "<filename>.info" with the description, and "<filename>.m0", ".m1" ... with the planes' elements.
int KEPO_Image_SaveBinary(kepo_image_t image, const char *filename);
int KEPO_Image_LoadBinary(kepo_image_t image, const char *filename);

// From a kepo_yra_colorspace_e to a zqyra_colorspace_e and back; ZQYRA_COLORSPACE_NR and KEPO_YRA_COLORSPACE_NR when
// there is no such code.
uint32_t KEPO_Image_Colorspace_kepo2zqyra(uint32_t kepo_code);
uint32_t KEPO_Image_Colorspace_zqyra2kepo(uint32_t sdk_code);

// An image over a picture's memory, which must outlive it. A picture that does not fit its memory is refused: planes
// that lack an address or have rows longer than their stride. Planes may share memory.
// The flag is a kepo_buffer_flag_e.
//
// Re-creation takes a picture of the same planes and kind of memory. The smart form takes any: it creates when *image
// is null, moves the image where it can and else replaces it, with its user data, by one made with the flag.
int KEPO_Image_Create_FromZqyraPicImg(kepo_image_t *image, const zqyra_pic_tag *yra_img, uint32_t flag);
int KEPO_Image_ReCreate_FromZqyraPicImg(kepo_image_t image, const zqyra_pic_tag *yra_img);
int KEPO_Image_SmartCreate_FromZqyraPicImg(kepo_image_t *image, const zqyra_pic_tag *yra_img, uint32_t flag);
// Pictures with a descriptor, and those of colour space 188, are copied into an image of KEPO_YRA_COLORSPACE_YUV444.
int KEPO_Image_Create_FromZqyraPicV2Img(kepo_image_t *image, const zqvis_pic_v2_tag *yra_img, uint32_t flag);

// Which addresses a picture made from an image or matrix gets.
enum kepo_pic_addr_e : uint32_t {
  KEPO_PIC_ADDR_CPU = 0x01,
  KEPO_PIC_ADDR_HW = 0x02,
  KEPO_PIC_ADDR_PRESENT = 0x10,  // those that the first plane has; not together with the others
};

// Describes an image, or with use_roi its region of interest, as a picture over the image's memory. Announces nothing.
// A failure leaves the picture as it was.
int KEPO_Image_Construct_ZqyraPicImg(kepo_image_t image, zqyra_pic_tag *yra_img, uint32_t flag, int32_t use_roi);
// The same for a rectangle, which becomes the image's region of interest.
int KEPO_Image_Construct_ZqyraPicImg_Rect(kepo_image_t image, zqyra_pic_tag *yra_img, uint32_t flag,
                                          const KEPO_Rect_t *pRect);
int KEPO_Image_Construct_ZqyraPicV2Img(kepo_image_t image, zqvis_pic_v2_tag *yra_img, uint32_t flag, int32_t use_roi);

}  // extern "C"
