// Copies an entry of a feature blob to the caller and reports how many bytes blobs take, logging
// under the tag that each function is given.
#define ALG_LOG_TAG tag
#include "models/src/oc/features.h"

#include "algutils/include/numbers.h"
#include "models/src/common/log.h"

namespace yra::models {

int copyFeature(const char *tag, const FloatBlob &blob, int32_t entry, zqyra_drov_oc_feature_t &feature) {
  DROV_REQUIRE(feature.data != NULL, "feature data is null");
  blob.copyEntry(entry, feature.data);
  feature.size = sizeof feature;
  feature.height = blob.height();
  feature.width = blob.width();
  feature.channels = blob.channels();
  feature.feature_type = feature.feature_norm = feature.reserved1 = 0;
  return 0;
}

int acu_feat_data(const char *tag, kepo_engine_t engine, const Names &blobs, void *prm) {
  DROV_REQUIRE(prm != NULL, "Control prm is null");
  auto &memory = *static_cast<zqyra_drov_oc_output_vx_mem_t *>(prm);
  // Sizes are appended behind those already counted, so the limit covers both and is checked
  // before the first write.
  DROV_REQUIRE(memory.feature_num + blobs.size() <= DROV_OC_MAX_FEATURES, "too many features");
  for (const std::string &name : blobs) {
    FloatBlob blob;
    ALG_CHECK_STATUS(blob.read(engine, name));
    // The batch counts too: 2 by 128 by 1 by 1 floats give 4 * 2 * 128 = 1024 bytes.
    memory.feature_size[memory.feature_num++] =
        saturate<uint32_t>(sizeof(float) * blob.sizes[0] * blob.valuesPerEntry());
  }
  return 0;
}

}  // namespace yra::models
