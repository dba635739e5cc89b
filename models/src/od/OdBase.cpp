// Decodes detection outputs into one object list per picture and then reworks the lists by the
// business logic bits. At load, parse_alg_param collects layer settings, types and thresholds and
// checks them against the outputs; networks with prompts as classes can have their type lists
// rebuilt by renameClasses. PostProcess clears and fills the records, and BusinessLogic changes
// the same records afterwards. GetOdFeat copies detection features on request, reached from
// outside through the C function at the end.
#define ALG_LOG_TAG "drov_od"
#include "models/src/od/OdBase.h"

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "models/src/common/base_io.h"
#include "models/src/common/geometry.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"
#include "models/src/od/od_feature.h"

namespace yra::models {

// Flags the objects that take part in a rider and motor match, then packs the list in place. The
// count is checked first because matches has exactly DROV_OD_MAX_DETECT_NUM places.
int bond_rider_with_motor_fuse(zqyra_od_output_v2_t *output, int32_t business_logic) {
  DROV_REQUIRE(output->num <= DROV_OD_MAX_DETECT_NUM,
               "bond_rider_with_motor_fuse detect num is more than DROV_OD_MAX_DETECT_NUM\n");
  constexpr drov_merge_info_t kRiderOnMotor{kMotorType, kRiderType, DROV_OVERLAP_SECOND, 0.9f};
  int32_t matches[DROV_OD_MAX_DETECT_NUM] = {};
  DROV_CALL(utils_merge_object_match_flag(output, &kRiderOnMotor, matches));
  // Needs both bits, that is a business_logic of 3. BusinessLogic then turns motors into persons,
  // and the sub type set here is what still tells them apart.
  const bool marksMotors = (business_logic & kMergePersonAndMotor) && (business_logic & kFuseRiderAndMotor);
  int32_t kept = 0;
  for (int32_t i = 0; i < output->num; ++i) {
    zqyra_od_obj_info_v2_t &object = output->objects[i];
    // Riders without a match are dropped, other types are kept. For an unmatched rider, a motor
    // and a matched rider, kept ends at 2 and the motor moves to place 0. As kept never runs ahead
    // of i, no object is overwritten before it has been looked at.
    if (object.bold_type == kRiderType && !matches[i]) continue;
    if (object.bold_type == kRiderType) object.cellId = object.layerid = object.anchorId = 0;
    if (object.bold_type == kMotorType && marksMotors) object.sub_type = kFusedSubType;
    drov_utils_copy_obj_info_v2(&output->objects[kept++], &object);
  }
  output->num = kept;
  return 0;
}

Parameter OdBase::businessLogicRow() {
  return {"/param/business_logic", &business_logic_,
          "/param/business_logic please check grv json config default set business_logic_=0"};
}

Parameter OdBase::ignoreCheckRow() {
  return {"/param/ignore_check", &ignore_check_, "/param/ignore_check not set, default set ignore_check=0"};
}

// Tells whether both type lists have exactly class_num_ items, unless ignore_check is set. The
// failure isn't final for parse_alg_param: 4 types for 3 classes are logged here and still
// accepted there, because class 2 has its types.
int OdBase::checkClassCount() const {
  const auto types = static_cast<int32_t>(obj_type_.size()), subTypes = static_cast<int32_t>(sub_type_.size());
  if (ignore_check_ || (types == class_num_ && subTypes == class_num_)) return 0;
  DROV_FAIL(DROV_FAILED, "obj_type_ %d or sub_type_ %d size not match class_num_ %d\n", types, subTypes, class_num_);
}

// Of the keys that are missing, only those fail which the decoding uses.
int OdBase::parse_alg_param() {
  // The bottom names come first, since the layer settings are read and checked against their
  // number.
  readBlobsAndClasses();
  layers_.read(log_tag_, get_kepo_handle(), node_name_, bottom_names_.size());
  read({{"/param/det", &det_names_, "not support /param/det check grv json config "},
        {"/param/feat", &feat_names_, "not support /param/feat please check grv json config"},
        businessLogicRow(),
        ignoreCheckRow()});
  ALG_CHECK_STATUS(needTypes());
  ALG_CHECK_STATUS(layers_.check(log_tag_, bottom_names_.size()));
  // A class count that differs is logged, but the decoding needs no more than types for all classes.
  DROV_NEED(checkClassCount() == 0 || class_num_ < 1 || hasTypes(class_num_ - 1), "/param/classes/num");
  ALG_CHECK_STATUS(needYoloResults(log_tag_, engine(), bottom_names_));
  DROV_NEED(kepo_get_model_src_thresh(engine(), &bottom_names_, &layers_.src_thresh) == 0, "/param/bottom");
  return Show();
}

// Leaves both lists indexed by the network's class number, as the decoder uses them. It reads the
// old lists by position and replaces them, so a second call with the same indices would map what
// is already mapped.
int OdBase::renameClasses(const std::vector<int32_t> &obj_index, int32_t class_base) {
  constexpr int32_t kMostClasses = 1 << 20;
  // The upper limit keeps a wrong count in the configuration from asking for huge lists.
  DROV_NEED(class_num_ >= 1 && class_num_ <= kMostClasses, "/param/classes/num");
  const auto classes = static_cast<size_t>(class_num_);
  // Without indices, lists of the right length are kept. Otherwise both are rebuilt: a base of 100
  // and 3 classes give the types 100, 101 and 102 with sub type 0. The sum is made in 64 bits and
  // saturated, so a base near INT32_MAX can't overflow.
  if (obj_index.empty()) {
    if (obj_type_.size() == classes && sub_type_.size() == classes) return 0;
    obj_type_.resize(classes);
    sub_type_.assign(classes, 0);
    for (int32_t k = 0; k < class_num_; ++k) obj_type_[k] = saturate<int32_t>(int64_t{class_base} + k);
    return 0;
  }
  // Item j of the old lists moves to class obj_index[j]. With 3 classes, indices {2, 0} and types
  // {5, 6}, the result is {6, -1, 5}: a class that no index names keeps -1. If an index comes
  // twice, the later item wins.
  std::vector<int32_t> types(classes, -1), subTypes(classes, -1);
  for (int32_t j = 0; j < static_cast<int32_t>(obj_index.size()); ++j) {
    const int32_t k = obj_index[j];
    if (k < 0 || k >= class_num_ || !hasTypes(j))
      DROV_FAIL(DROV_FAILED, "Modify class name failed, obj_index[%d] = %d, class_num_ = %d\n", j, k, class_num_);
    types[k] = obj_type_[j];
    subTypes[k] = sub_type_[j];
  }
  // Swapped in only after each index has passed, so a refused list leaves the old types untouched.
  obj_type_.swap(types);
  sub_type_.swap(subTypes);
  return 0;
}

// On success data points at the zeroed matrix, and the caller writes its features there before it
// calls closeFeatureInput. Rows it doesn't write stay zero.
int OdBase::openFeatureInput(kepo_matrix_t &matrix, uint8_t *&data) const {
  DROV_NEED(grv_model_->input_names.size() >= 2, "input_names[1]");
  DROV_CALL(KEPO_GRV_Engine_GetInput(engine(), grv_model_->input_names[1].c_str(), &matrix));
  data = zeroMatrix(matrix);
  return 0;
}

int OdBase::closeFeatureInput(kepo_matrix_t matrix) const {
  DROV_CALL(KEPO_Matrix_Read_HW(matrix));
  DROV_CALL(KEPO_Matrix_SetActiveRange(matrix, 0, 0, 1));
  return 0;
}

// The decoder is made anew for each call, so it works with the type lists as they are now, also
// after renameClasses.
int OdBase::yolo_base_post(Inputs input, Outputs output, int32_t bs, bool isWarm, bool dropsNegativeTypes) const {
  DROV_CALL(output_clear_by_type(output, bs));
  const YoloDecoder decoder{log_tag_,  engine(),     bottom_names_, layers_,           obj_type_,
                            sub_type_, maxObjects(), isWarm,        dropsNegativeTypes};
  return DROV_LOGGED(decoder.decode(input, output, bs), "OdBase::yolo_base_post(input, output, bs)");
}

int OdBase::PostProcess(Inputs input, Outputs output, int32_t bs) {
  return yolo_base_post(input, output, bs, true, true);
}

// The order matters: the rider fusion looks for kMotorType, which the loop at the end replaces by
// kPersonType. With only kFuseRiderAndMotor set, motors keep their type; with only
// kMergePersonAndMotor, riders aren't touched by the fusion.
int OdBase::BusinessLogic(Inputs, Outputs output, int32_t bs) {
  constexpr drov_merge_info_t kPersonInMotor{kMotorType, kPersonType, DROV_OVERLAP_CONTAINED, 0.4f};
  print_before_business_od(output, bs);
  for (int32_t i = 0; i < bs; ++i) {
    auto &list = recordOf<zqyra_od_output_v2_t>(output[i]);
    if (business_logic_ & kFuseRiderAndMotor) DROV_CALL(bond_rider_with_motor_fuse(&list, business_logic_));
    if (!(business_logic_ & kMergePersonAndMotor)) continue;
    DROV_CALL(person_motor_merge(&list, &kPersonInMotor));
    for (int32_t k = 0; k < list.num; ++k) {
      if (list.objects[k].bold_type == kMotorType) list.objects[k].bold_type = kPersonType;
    }
  }
  return 0;
}

// The feature array must hold num records, and num isn't checked here but by the C function below.
// Without det names any layer_id is accepted, and each record gets the default copy with a
// warning.
int OdBase::GetOdFeat(uint32_t layer_id, zqyra_od_feature_t *feature, uint32_t num) const {
  DROV_REQUIRE(feature != NULL, "feature is null error");
  DROV_REQUIRE(det_names_.empty() || layer_id < det_names_.size(), "layer_id >= det_names_.size()");
  for (uint32_t i = 0; i < num; ++i) {
    if (det_names_.empty()) {
      DROV_LOG_WARN("det_names_.size()=0, img_idx(%d), layer_id(%d)\n", i, layer_id);
      DROV_CALL(od_feat_default_copy(*grv_model_, feature[i]));
    } else {
      DROV_CALL(od_feat_frame_copy({*grv_model_, bottom_names_, obj_type_, sub_type_, business_logic_},
                                   det_names_[layer_id], layer_id, i, feature[i]));
    }
  }
  return 0;
}

int OdBase::Show() const {
  showNames("drov_od");
  printf(DROV_YELLOW("\tbusiness_logic_:%d\n"), business_logic_);
  printf(DROV_YELLOW("\tmax_od_num:%d\n"), maxObjects());
  printList("bold_type", obj_type_);
  printList("sub_type", sub_type_);
  printList("zqyra_od_detmode_e: detmode", layers_.detmode);
  printList("pre_class_num", layers_.pre_class_num);
  printList("pre_layer_num", layers_.pre_layer_num);
  printList("max_num_scale", layers_.max_num_scale);
  printf(DROV_YELLOW("\t%s(%zu)\n"), "src_thresh", layers_.src_thresh.size());
  for (const std::vector<float> &layer : layers_.src_thresh) {
    printf(DROV_YELLOW("\t(size:%zu):"), layer.size());
    for (const float value : layer) printf(DROV_YELLOW("\t %f"), value);
    printf(DROV_YELLOW("\n"));
  }
  printList("det_names", det_names_);
  printList("feat_names", feat_names_);
  printList("bottom_name", bottom_names_);
  printList("top_name", top_names_);
  return 0;
}

}  // namespace yra::models

// Limits num by the batch size before GetOdFeat loops over it. The dynamic_cast refuses models of
// other kinds, such as classifiers, which share AlgBase but have no detection features.
int drov_ox_model_get_od_feat(drov_ox_model_t *model, uint32_t layer_id, zqyra_od_feature_t *feature, uint32_t num) {
  DROV_REQUIRE(model != NULL && num <= model->batch_size, "get feature num must be <= model->batch_szie");
  if (!model->alg) DROV_FAIL(DROV_FAILED, "[drov_grv]%s model->alg is null\n", __func__);
  const auto *const detector = dynamic_cast<const yra::models::OdBase *>(model->alg);
  DROV_REQUIRE(detector != NULL, "the model does not detect");
  return detector->GetOdFeat(layer_id, feature, num);
}
