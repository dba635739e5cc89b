// The limits of what a create record may ask for.
#define ALG_LOG_TAG "drov_ox"
#include "models/src/common/base_conver.h"
#include "models/src/common/log.h"

namespace {

uint32_t withinOrOne(const char *function, const char *what, uint32_t value, uint32_t limit) {
  // A value above the limit becomes 1 and is not cut to the limit: of at most 128 cameras, 128
  // stays and 200 gives 1, as does 0.
  if (value >= 1 && value <= limit) return value;
  DROV_LOG_WARN("[%s] actual %s(=%d) is invalid,has been changed as %d\n", function, what, value, 1);
  return 1;
}

}  // namespace

uint32_t base_cap_get_batch_size(uint32_t batch_size) {
  // Passing __func__ makes the warning name this function and not the helper.
  return withinOrOne(__func__, "batch_size", batch_size, DROV_OX_MAX_BATCH_SIZE);
}

uint32_t base_cap_get_camera_num(uint32_t channels) {
  constexpr uint32_t kMaxCameras = 128;
  return withinOrOne(__func__, "channels", channels, kMaxCameras);
}

uint32_t base_cap_get_max_det_num(uint32_t max_det_num) {
  constexpr uint32_t kDefault = 100;
  // Too high a number also falls back to 100, not to the maximum.
  if (max_det_num >= 1 && max_det_num <= DROV_OD_MAX_DETECT_NUM) {
    printf("max_od_num is set pParam->max_det_num(%d)\n\n\n", max_det_num);
    return max_det_num;
  }
  printf("warnign pParam->max_det_num: %d is error and set as default %d \n\n\n", max_det_num, kDefault);
  return kDefault;
}
