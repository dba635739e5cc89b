// The base of the detection classes, which fill a zqyra_od_output_v2_t for each picture.
#pragma once

#include "models/src/base/yolo_rows.h"

namespace yra::models {

enum : int32_t { kMergePersonAndMotor = 1, kFuseRiderAndMotor = 2 };  // bits of the business logic
enum : int32_t { kPersonType = 1, kMotorType = 3, kRiderType = 0x10000, kFusedSubType = 10000 };

// Keeps a rider only where a motor vehicle covers it.
int bond_rider_with_motor_fuse(zqyra_od_output_v2_t *output, int32_t business_logic);

class OdBase : public AlgBase {
 public:
  int Show() const override;
  // One record for each of the first pictures of the last run.
  int GetOdFeat(uint32_t layer_id, zqyra_od_feature_t *feature, uint32_t num) const;

 protected:
  OdBase() : AlgBase("drov_od") {}

  int parse_alg_param() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;
  int BusinessLogic(Inputs input, Outputs output, int32_t bs) override;
  int yolo_base_post(Inputs input, Outputs output, int32_t bs, bool isWarm, bool dropsNegativeTypes) const;

  int32_t maxObjects() const { return static_cast<int32_t>(grv_model_->max_obj_num); }
  Parameter businessLogicRow();
  Parameter ignoreCheckRow();
  int checkClassCount() const;
  // For networks whose classes are prompts: the type lists come to describe the classes that these indices name, or
  // without any are counted from the base.
  int renameClasses(const std::vector<int32_t> &obj_index, int32_t class_base);
  // The engine's second input, zeroed and announced for writing; and the same ready for the runs.
  int openFeatureInput(kepo_matrix_t &matrix, uint8_t *&data) const;
  int closeFeatureInput(kepo_matrix_t matrix) const;

  Names det_names_, feat_names_;
  YoloLayers layers_;
  int32_t business_logic_ = 0;
  int32_t ignore_check_ = 0;
};

}  // namespace yra::models
