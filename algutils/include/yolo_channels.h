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

// Whether the user's channels, if there are any, can be told from the family's own.
inline bool canReadUserChannels(const zqyra_alg_utils_yolopost_config_tag &config) {
  return config.user_data_chn_num == 0 ||
         !(isAnchorFree(config) || config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180);
}

// Rotated boxes take one for each degree too, and then no others.
inline bool hasDegreeChannels(const zqyra_alg_utils_yolopost_config_tag &config, int64_t channels, uint32_t boxes) {
  return config.proc_type != ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 ||
         (channels % boxes == 0 && channels / boxes == int64_t{config.coords} + config.classes + 1 + 180);
}

inline int angleChannels(const zqyra_alg_utils_yolopost_config_tag &config) {
  return config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB;
}

// Without anchors each side of a box is a distribution. The channels of the first head tell its bins.
inline int64_t yoloBins(const zqyra_alg_utils_yolopost_config_tag &config, int64_t firstHeadChannels) {
  return (firstHeadChannels - config.classes - angleChannels(config)) / 4;
}

inline bool canDecodeBins(const zqyra_alg_utils_yolopost_config_tag &config, int64_t bins) {
  return config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV26 ? bins == 1 : bins >= 1;
}

// Whether a head without anchors has its four distributions, the classes, perhaps an angle, and no other channels.
inline bool hasDistributions(const zqyra_alg_utils_yolopost_config_tag &config, int64_t channels, int64_t bins) {
  return !isAnchorFree(config) ||
         (canDecodeBins(config, bins) && channels == 4 * bins + config.classes + angleChannels(config));
}

}  // namespace yra
