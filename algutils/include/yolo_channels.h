// The channels of a YOLO network's heads.
#pragma once

#include <cstdint>

#include "algutils/include/records/network.h"

namespace yra {

// In these families a cell has one box, without anchors and without a confidence of its own.
inline bool isAnchorFree(const zqyra_alg_utils_yolopost_config_tag &config) {
  return config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8 || config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV10 ||
         config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB ||
         config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV26;
}

// Whether a head has enough of them for all that its cells' boxes, at least one, must tell. Divides the channels among
// the boxes, since the product of what a model file says may overflow.
inline bool hasYoloChannels(const zqyra_alg_utils_yolopost_config_tag &config, int64_t channels, uint32_t boxes) {
  const int64_t own = int64_t{config.coords} + config.classes + config.user_data_chn_num;
  return isAnchorFree(config) ? channels >= own : channels / boxes >= own + 1;
}

// Rotated boxes take one for each degree too, and then no others.
inline bool hasDegreeChannels(const zqyra_alg_utils_yolopost_config_tag &config, int64_t channels, uint32_t boxes) {
  return config.proc_type != ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 ||
         (channels % boxes == 0 && channels / boxes == int64_t{config.coords} + config.classes + 1 + 180);
}

}  // namespace yra
