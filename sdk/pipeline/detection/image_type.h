// The four kinds of image for which a detector can be made, and an instance's detectors, one for each kind it serves.
#pragma once

#include <cstdint>

#include "sdk/pipeline/detection/od_records.h"

enum : uint32_t { ZQYRA_SDK_ALG_IMAGE_TYPES = 4, ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN = 0xFFFFFFFF };

extern "C" {

// 0 to 3, from the two bytes of a version-2 picture.
uint32_t ZQYRA_SDK_GetAlgImageType(uint8_t image_type, uint8_t light);
// The `imagelight` of a scene record.
uint32_t ZQYRA_SDK_ConvertImageTypeToAlg(uint32_t imageType);

typedef int (*zqyra_sdk_detector_create_fn)(void **out, const zqyra_sdk_od_yra_cnn_create_s *info);
typedef int (*zqyra_sdk_detector_flush_fn)(void *detector, void *arg);

// Fills the empty ones of the four slots that the record asks for, and stops at the first failure; what was made until
// then is the caller's to delete. With several types the current one stays unknown until a frame comes.
int ZQYRA_SDK_CreateMultiAlgHandle(zqyra_sdk_detector_create_fn create, void **slots,
                                   zqyra_sdk_od_yra_cnn_create_s *info, uint32_t *curImgType);
// Makes the picture's type the current one, and flushes its detector when that is a change. -1 when it has none. A null
// picture only tests the current type; flush may be null.
int ZQYRA_SDK_UpdateImageTypeMultiHandle(const zqvis_pic_v2_tag *picture, zqyra_sdk_detector_flush_fn flush,
                                         void *const *slots, void *flushArg, uint32_t *curImgType);

}  // extern "C"
