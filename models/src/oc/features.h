// Results that are a network's outputs as they stand, for the classes that make feature vectors.
#pragma once

#include "models/src/common/kepo_engine.h"

namespace yra::models {

int copyFeature(const char *tag, const FloatBlob &blob, int32_t entry, zqyra_drov_oc_feature_t &feature);
// Answers KEPO_CMD_GET_OC_MEM_INFO: appends the bytes of each blob.
int acu_feat_data(const char *tag, kepo_engine_t engine, const Names &blobs, void *prm);

}  // namespace yra::models
