/*
 * Keeps up to four detectors in one array of slots, indexed by image type, and tracks which of
 * them is current. Creation fills the slots; afterwards each picture selects its slot, and a
 * change of slot flushes the detector switched to. The array and the current type belong to the
 * caller, who must pass the same pair to both steps. Nothing here locks them.
 */
#include "sdk/pipeline/detection/log.h"

#include "sdk/pipeline/detection/image_type.h"

namespace {

// A filled slot counts as success and keeps its handle. The index is not tested here; the callers
// keep it below four.
int createInSlot(zqyra_sdk_detector_create_fn create, void **slots, const zqyra_sdk_od_yra_cnn_create_s &info) {
  if (slots[info.imageType]) {
    LOG_WARN("Already create handle, image_type=%d.\n", info.imageType);
    return 0;
  }
  const int status = create(&slots[info.imageType], &info);
  if (status != 0) LOG_ERR("Create alg handle failed, image_type=%d!\n", info.imageType);
  return status;
}

}  // namespace

// Pairs not listed fall back to 0: image_type 1 gives 3 with light 1, but 0 with light 0. The
// result is therefore always a valid slot index.
uint32_t ZQYRA_SDK_GetAlgImageType(uint8_t image_type, uint8_t light) {
  if (light == 1 && image_type == 1) return 3;
  if (light == 0 && image_type == 2) return 2;
  if (light == 0 && image_type == 3) return 1;
  return 0;
}

// 1 becomes 3, 2 stays 2, and everything else, 0 included, becomes 1.
uint32_t ZQYRA_SDK_ConvertImageTypeToAlg(uint32_t imageType) {
  if (imageType == 1) return 3;
  return imageType == 2 ? 2 : 1;
}

int ZQYRA_SDK_CreateMultiAlgHandle(zqyra_sdk_detector_create_fn create, void **slots,
                                   zqyra_sdk_od_yra_cnn_create_s *info, uint32_t *curImgType) {
  if (!create || !slots || !info || !curImgType) return REFUSE("Param is error!\n");
  if (info->multiImageType == 0) {
    if (info->imageType >= ZQYRA_SDK_ALG_IMAGE_TYPES)
      return REFUSE("algImageType(%d) is outof range!\n", info->imageType);
    *curImgType = info->imageType;
    return createInSlot(create, slots, *info);
  }
  *curImgType = ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN;
  for (uint32_t type = 0; type < ZQYRA_SDK_ALG_IMAGE_TYPES; ++type) {
    // One bit per type: a mask of 10 (binary 1010) makes types 1 and 3. Bits above the fourth are
    // ignored. The caller's imageType is overwritten on the way.
    if (!(info->multiImageType >> type & 1)) continue;
    info->imageType = type;
    if (const int status = createInSlot(create, slots, *info); status != 0) return status;
  }
  return 0;
}

int ZQYRA_SDK_UpdateImageTypeMultiHandle(const zqvis_pic_v2_tag *picture, zqyra_sdk_detector_flush_fn flush,
                                         void *const *slots, void *flushArg, uint32_t *curImgType) {
  if (!slots || !curImgType) return REFUSE("Param is error!\n");
  const uint32_t old = *curImgType;
  if (!picture) {
    if (old >= ZQYRA_SDK_ALG_IMAGE_TYPES) return REFUSE("curImgType(%d) is outof range!\n", old);
    return slots[old] ? 0 : REFUSE_WARN("algHandle is NULL, with curImgType(%d)!\n", old);
  }
  const uint32_t type = ZQYRA_SDK_GetAlgImageType(picture->image_type, picture->light);
  if (!slots[type]) return REFUSE("algHandle is NULL, with image_type(%d)!\n", type);
  // The first picture after a creation with several types merely settles the type; there is no
  // earlier detector to switch from, so nothing is flushed.
  if (old == type || old == ZQYRA_SDK_ALG_IMAGE_TYPE_UNKNOWN) {
    *curImgType = type;
    return 0;
  }
  if (old >= ZQYRA_SDK_ALG_IMAGE_TYPES) return REFUSE("curImgType(%d) is outof range!\n", old);

  LOG_INFO("Change alg_handle, CID:%d FID:%d old image_type(%d) handle(%p), new image_type(%d) handle(%p).\n",
           picture->image_info.camera_id, picture->index, old, slots[old], type, slots[type]);
  *curImgType = type;
  // The new type is already current, so it stays so even if the flush fails.
  const int status = flush ? flush(slots[type], flushArg) : 0;
  if (status < 0) LOG_ERR("Flush data error, return error code=%d\n", status);
  return status;
}
