// Controls and debug actions for a task that holds a set of detection models and runs them itself.
#pragma once

#include "models/include/drov_ox_model.h"

// Operators behind the models, which get the task's flushes too.
struct drov_od_bond_t {
  int32_t num;
  struct {
    int (*Control)(void *handle, uint32_t cmd, void *prm);
  } OperatorFunc[MAX_MODEL_NUM];
  void *Handle[MAX_MODEL_NUM];
};

struct drov_od_handle_t {
  drov_ox_param_t *p_grv_param;
  drov_debug_param_t *debug_param;
  drov_ox_models_t *p_models;
  drov_od_bond_t *bond;  // may be null
};

// How a sensitivity from 0 to 100 becomes the threshold of every class.
enum drov_od_thresh_curve_e : uint32_t {
  DROV_OD_CURVE_DETECT = 0,  // falls from 1 to 0.24; 0 and 50 to 60 give 0.24 too
  DROV_OD_CURVE_LINE = 1,    // hundredths, and at least 0.0001
  DROV_OD_CURVE_SOURCE = 2,  // the model's own thresholds
};

enum zqyra_od_set_thresh_e : uint32_t {
  ZQYRA_OD_SET_THRESH_SHOW = 1,
  ZQYRA_OD_SET_THRESH_DETECT_FILTER = 2,  // zqyra_od_value_filter_t
  ZQYRA_OD_SET_THRESH_LOWEST = 3,
  ZQYRA_OD_SET_THRESH_EXT_DSGIGN = 4,  // int32_t, by the line
  ZQYRA_OD_SET_THRESH_SRC_THRESH = 5,
  ZQYRA_OD_SET_THRESH_LINE_FILTER = 6,  // zqyra_od_value_filter_t
  ZQYRA_OD_SET_THRESH_DETECT = 7,       // int32_t
};

struct zqyra_od_value_filter_t {
  uint64_t reserved0;
  int32_t value;  // the sensitivity
  uint32_t reserved1;
  uint32_t flag;  // 1: the thresholds stay
};

enum : int32_t { DROV_OX_MAX_MULTI_DET_NUM = 3 };  // detection heads of a model

extern "C" {

int od_control_get_alg_version(zqyra_alg_version_s *alg_version);
// Registers the debug command "drov_od".
int od_control_debug_regfunc(const zqyra_alg_debugcmd_reg_t *debug_reg);
int od_control_get_feature_size(drov_od_handle_t *handle, uint32_t cmd, zqyra_od_get_feature_size_t *p_feat_size);
// Has every model forget its hidden state, and passes the command on to the operators.
int od_control_flash(drov_od_handle_t *handle, uint32_t cmd, zqyra_alg_flush_t *prm);
// sub_cmd: a zqyra_od_set_thresh_e.
int od_control_set_thresh(drov_ox_model_t *model, uint32_t sub_cmd, const void *prm);
int set_thresh_by_detect_sensity(drov_ox_model_t *model, int32_t sensity, uint32_t curve);

// After each call: takes the debug commands' settings over and acts on them. Without inputs it only prints.
int od_debug_param_copy(drov_od_handle_t *handle, drov_ox_model_t *model, const zqyra_od_input_v2_t *inputs,
                        zqyra_od_output_v2_t *outputs, int32_t num);
// Replaces the objects by a grid of boxes that circles from call to call, as a load for what follows.
int od_generate_boxes(zqyra_od_output_v2_t *output, int32_t width, int32_t height, int32_t max_obj_num);

}  // extern "C"
