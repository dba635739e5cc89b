#define ALG_LOG_TAG "drov_od"
#include "models/src/od/od_feature.h"

#include <cstring>
#include <numeric>

#include "algutils/include/numbers.h"
#include "graph/include/inner/node/commands.h"
#include "models/src/common/geometry.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"
#include "models/src/od/OdBase.h"

namespace yra::models {

namespace {

constexpr int32_t kDefaultLength = 16, kMarker = 128;

// A layer within the YOLO node that holds it.
struct Layer {
  kepo_grv_yolo_det_params_t node;
  uint32_t index;
  size_t firstClass;  // of the node, among the model's
};

int kepo_mat_get_sizes(kepo_engine_t hEngine, const std::string &name, uint32_t (&sizes)[4]) {
  const kepo_matrix_t mat = kepo_engine_get_mat(hEngine, name.c_str());
  DROV_REQUIRE(mat != NULL, "mat is null error");
  for (int32_t d = 0; d < 4; ++d) sizes[d] = sizeOf(mat, d);
  return 0;
}

int get_engine_sizes(kepo_engine_t hEngine, const Names &blob_names, uint32_t layer_id, uint32_t (&sizes)[4]) {
  sizes[0] = sizes[2] = sizes[3] = 1;
  sizes[1] = kDefaultLength;
  if (blob_names.empty()) return 0;
  DROV_REQUIRE(layer_id < blob_names.size(), "layer_id >= det_names_.size()");
  return kepo_mat_get_sizes(hEngine, blob_names[layer_id], sizes);
}

int findLayer(const FeatureSource &source, uint32_t layer_id, Layer &layer) {
  layer = {{}, layer_id, 0};
  for (const std::string &bottom : source.bottoms) {
    ALG_CHECK_STATUS(getDetParams(source.model.hEngine, bottom, layer.node));
    if (layer.index < layer.node.layer_num) return 0;
    layer.index -= layer.node.layer_num;
    layer.firstClass += layer.node.classes;
  }
  return DROV_REFUSAL("layer_id", "no YOLO node has this layer");
}

int init_roi(const drov_ox_input_t &input, zqyra_od_anchors_data_t &meta) {
  DROV_REQUIRE(input.roi_rect != NULL, "input->roi_rect is null error");
  DROV_REQUIRE(input.roi_nr <= 1, "input->roi_nr equal 1");
  const zqyra_image_info_tag &info = input.pic_v2->image_info;
  meta.roi_enable = input.roi_nr == 1;
  meta.roi_rect = meta.roi_enable ? toGrid(input.roi_rect[0], info.width, info.height)
                                  : zqyra_rect_tag{{0, 0}, {kGrid - 1, kGrid - 1}};
  return 0;
}

int init_meta_anchor_data(const FeatureSource &source, const Layer &layer, zqyra_od_anchors_data_t &meta) {
  const kepo_grv_yolo_det_params_t &node = layer.node;
  const uint32_t anchors = node.numboxes[layer.index];
  DROV_REQUIRE(anchors <= std::size(meta.anchors) && node.classes <= std::size(meta.bold_type),
               "too many anchors or classes");
  DROV_NEED(layer.firstClass + node.classes <= std::min(source.obj_type.size(), source.sub_type.size()),
            "/param/classes");
  meta.anchor_num = anchors;
  meta.class_num = node.classes;
  meta.activate_type = node.activate_type;
  const size_t earlier = std::accumulate(node.numboxes, node.numboxes + layer.index, size_t{0});
  if (node.anchors) memcpy(meta.anchors, node.anchors + 2 * earlier, anchors * sizeof meta.anchors[0]);
  for (uint32_t c = 0; c < node.classes; ++c) {
    const int32_t type = source.obj_type[layer.firstClass + c];
    meta.bold_type[c] = type == kMotorType && meta.merges_motors ? kPersonType : type;
    meta.sub_type[c] = source.sub_type[layer.firstClass + c];
  }
  DROV_CALL(KEPO_GRV_Node_Control(source.model.hEngine, source.model.preproc_names[0].c_str(),
                                  KEPO_GRV_NODE_PREPROC_GET_SCALE_MODE, &meta.scale_mode));
  return 0;
}

// Motor vehicles get the sub-type that both business rules together give them.
void od_feat_reset_bold_sub_type(const FeatureSource &source, const Layer &layer, zqyra_od_anchors_data_t &meta) {
  if (!meta.merges_motors || !(source.business_logic & kFuseRiderAndMotor)) return;
  for (int32_t c = 0; c < meta.class_num; ++c) {
    if (source.obj_type[layer.firstClass + c] == kMotorType && meta.sub_type[c] == 0) meta.sub_type[c] = kFusedSubType;
  }
}

// In the blob's own order.
void copyMap(const FloatBlob &blob, uint32_t entry, bool isNhwc, float *out) {
  if (!isNhwc) return blob.copyEntry(entry, out);
  for (int32_t y = 0; y < blob.height(); ++y) {
    for (int32_t x = 0; x < blob.width(); ++x) {
      for (int32_t c = 0; c < blob.channels(); ++c) *out++ = *blob.at(entry, c, y, x);
    }
  }
}

}  // namespace

int od_feat_size_calc(zqyra_od_get_feature_size_t *size, kepo_engine_t hEngine, const Names &det_names) {
  DROV_REQUIRE(size != NULL, "Control prm is null");
  uint32_t s[4];
  DROV_CALL(get_engine_sizes(hEngine, det_names, size->layer_id, s));
  size->layer_num = det_names.size();
  size->det = size->feat = {s[1] * s[2] * s[3], s[3], s[2], s[1]};
  size->description = {128, 1, 1, 128};
  return 0;
}

int od_feat_default_copy(const drov_ox_model_t &model, zqyra_od_feature_t &feature) {
  for (const int32_t room : {feature.feat_data_len, feature.aux_data_len}) {
    if (room >= kDefaultLength) continue;
    DROV_FAIL(
        DROV_FAILED,
        "[OD][ZQ_OD_GetFeatureByLayerid] INOUT[feat_data_len(%d)] < OD[w_s(%d)_w(%d)*h(%d)*c_s(%d)_c(%d)]return\n",
        room, 1, 1, 1, kDefaultLength, kDefaultLength);
  }
  DROV_REQUIRE(feature.feat_data != NULL && feature.aux_data != NULL, "feature buffer is null error");
  DROV_REQUIRE(feature.anchors_data != NULL, "feature->anchors_data is null error");
  std::fill_n(feature.feat_data, kDefaultLength, 0.0f);
  std::fill_n(feature.aux_data, kDefaultLength, 0.0f);
  feature.h = feature.w = 1;
  feature.c = feature.feat_data_len = kDefaultLength;
  feature.net_width = model.width;
  feature.net_height = model.height;
  feature.anchor_num = feature.layer_num = feature.class_num = feature.coords = 0;
  feature.marker = kMarker;
  feature.thresh = 35;
  *feature.anchors_data = {};
  feature.anchors_data->version = 110;
  return 0;
}

int od_feat_frame_copy(const FeatureSource &source, const std::string &name, uint32_t layer_id, uint32_t img_idx,
                       zqyra_od_feature_t &feature) {
  const drov_ox_model_t &model = source.model;
  const kepo_matrix_t mat = kepo_engine_get_mat(model.hEngine, name.c_str());
  DROV_REQUIRE(mat != NULL, "mat is null error");
  const Order order = orderOf(mat);
  if (order == Order::other) DROV_FAIL(DROV_FAILED, "out mat order not in [nchw, nhwc]\n");
  FloatBlob blob;
  ALG_CHECK_STATUS(blob.read(model.hEngine, name, img_idx + 1));
  DROV_REQUIRE(feature.feat_data != NULL && feature.feat_data_len >= static_cast<int64_t>(blob.valuesPerEntry()),
               "feature buffer is too short");
  DROV_REQUIRE(feature.anchors_data != NULL, "feature->anchors_data is null error");

  Layer layer;
  ALG_CHECK_STATUS(findLayer(source, layer_id, layer));
  zqyra_od_anchors_data_t meta{};
  meta.size = sizeof meta;
  meta.version = 519;
  meta.is_nhwc = order == Order::channelsLast;
  meta.stride = meta.is_nhwc ? blob.steps[3] / blob.steps[1] : blob.steps[2] / blob.steps[3];
  meta.merges_motors = source.business_logic & kMergePersonAndMotor;
  DROV_CALL(init_roi(model.input[0], meta));
  DROV_CALL(init_meta_anchor_data(source, layer, meta));
  od_feat_reset_bold_sub_type(source, layer, meta);

  copyMap(blob, img_idx, meta.is_nhwc, feature.feat_data);
  *feature.anchors_data = meta;
  feature.c = blob.channels();
  feature.h = blob.height();
  feature.w = blob.width();
  feature.feat_data_len = blob.valuesPerEntry();
  feature.net_width = model.width;
  feature.net_height = model.height;
  feature.anchor_num = meta.anchor_num;
  feature.layer_num = layer.node.layer_num;
  feature.class_num = meta.class_num;
  feature.coords = layer.node.coords;
  feature.marker = kMarker;
  feature.thresh = meta.class_num > 0 ? saturate<int32_t>(layer.node.thresh[0] * 100) : 0;
  return 0;
}

}  // namespace yra::models
