// The feature maps of a detection model's layers, with what it takes to decode them. A layer's blob must be a result of
// the engine: the top of a Split node, or a second top of the network.
#pragma once

#include "models/include/drov_ox_model.h"

namespace yra::models {

struct FeatureSource {
  const drov_ox_model_t &model;
  const Names &bottoms;
  const std::vector<int32_t> &obj_type, &sub_type;
  int32_t business_logic;
};

int od_feat_size_calc(zqyra_od_get_feature_size_t *size, kepo_engine_t hEngine, const Names &det_names);
// 16 zeros, for a model that names no layers.
int od_feat_default_copy(const drov_ox_model_t &model, zqyra_od_feature_t &feature);
// Writes nothing when it refuses.
int od_feat_frame_copy(const FeatureSource &source, const std::string &blob, uint32_t layer_id, uint32_t img_idx,
                       zqyra_od_feature_t &feature);

}  // namespace yra::models
