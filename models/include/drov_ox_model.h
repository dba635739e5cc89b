// The model set: loads model files, makes for each the model class that it names, and runs pictures through it.
//
//   drov_ox_model_t model{};
//   drov_ox_model_create(&model, "det.grv", key, &param);
//   *model.input[0].pic_v2 = picture;
//   model.output[0] = {"od", &result};
//   drov_ox_model_forward(model.alg, model.input, model.output, 1);
//   drov_ox_model_destroy(&model);
//
// Functions answer 0 or a negative status (DROV_...). One thread at a time uses a model. A zero-filled model or set is
// an empty one, and one that has been destroyed holds no memory.
#pragma once

#include <string>
#include <vector>

#include "graph/include/kepo_grv.h"
#include "models/include/drov_debug_param.h"
#include "models/include/model_inputs.h"
#include "models/include/model_outputs.h"

namespace yra::models {
class AlgBase;
using Names = std::vector<std::string>;
}  // namespace yra::models

enum : int32_t { MAX_MODEL_NUM = 12, DROV_OX_PATH_SIZE = 256, DROV_OX_TEXT_SIZE = 128 };

struct drov_ox_param_t {
  uint32_t scene_type;
  uint32_t sub_scene_type;
  uint32_t image_type;
  uint32_t func_type;
  uint32_t sub_func_type;
  uint32_t channels;
  uint32_t channels_enable;
  uint32_t batch_size;
  uint32_t sensity;
  uint32_t clip_mode;
  uint32_t max_obj_num;  // of one picture
  kepo_grv_platform_config_t plat_config;
  char p_model_path[DROV_OX_PATH_SIZE];  // a model file, or the folder of the models and their side files
};

// One entry of a batch. The model's own entries come with room for the pictures and the rectangles.
struct drov_ox_input_t {
  zqvis_pic_v2_tag *pic_v2;
  zqvis_pic_v2_tag *pic_v2_bg;  // the background, for change detection
  const void *extinput;         // a text or a feature vector, for the classes that take no picture
  zqyra_rect_tag *roi_rect;     // pixels; only the first one counts
  int32_t roi_nr;
};

struct drov_ox_output_entry_t {
  char name[DROV_OX_TEXT_SIZE];  // "od" or "os"; not read for classifications
  void *output;                  // the caller's record of that kind
};

struct drov_ox_model_t {
  const drov_ox_param_t *grv_param;  // the caller's
  kepo_ctx_t hCtx;
  kepo_graph_t hGraph;
  kepo_engine_t hEngine;
  uint32_t batch_size;
  uint32_t width, height;  // of the network's input
  uint32_t max_obj_num;
  yra::models::Names input_names, output_names;
  yra::models::Names preproc_names, inference_names, constants_names;
  // These two and `input` and `output` have batch_size entries, and lie in the block of `alg`.
  kepo_image_t *sync_image;
  kepo_image_t *refer_image;
  yra::models::AlgBase *alg;
  drov_ox_input_t *input;
  drov_ox_output_entry_t *output;
  kepo_grv_json_t hJson;  // null: the parameters are the graph's
  char version[DROV_OX_TEXT_SIZE];
  char description[DROV_OX_TEXT_SIZE];
};

struct drov_ox_models_t {
  int32_t num;
  drov_ox_model_t models[MAX_MODEL_NUM];
  char model_names[MAX_MODEL_NUM][DROV_OX_PATH_SIZE];
};

// The caller's records of one call, and the part of them that is to be run.
struct drov_ox_inout_t {
  const zqyra_od_input_v2_t *input;
  void *output;  // records of 128 bytes
  uint32_t start;
  int32_t end;                            // behind the last
  const drov_debug_param_t *debug_param;  // may be null
  uint64_t reserved;
};

// Commands to a model. One that its class lacks is logged and answered with 0.
enum kepo_model_cmd_e : uint32_t {
  KEPO_CMD_GET_OC_INFO = 1286,           // zqyra_drov_oc_info_t
  KEPO_CMD_GET_FEATURE_VERSION = 1287,   // zqyra_feature_version_array_t
  KEPO_CMD_GET_OC_MEM_INFO = 1288,       // zqyra_drov_oc_output_vx_mem_t
  KEPO_CMD_GET_FEATURE_SIZE = 2049,      // zqyra_od_get_feature_size_t
  KEPO_CMD_GET_MULTI_DET_NUM = 2050,     // int32_t: the number of detection heads
  KEPO_CMD_GET_MODEL_DET_PARAMS = 2051,  // a kepo_grv_yolo_det_params_t for each head
  KEPO_CMD_SET_MODEL_THRESH = 2052,      // a kepo_grv_thresh_params_t for each head
  KEPO_CMD_GET_SRC_THRESH = 2053,        // a drov_ox_src_thresh_t for each head
  KEPO_CMD_GET_OBJ_TYPE = 2054,          // an int32_t for each class
  KEPO_CMD_HIDX_RESET = 2055,            // zqyra_alg_flush_t
  KEPO_COM_GET_MASK_INFO = 2056,         // zqyra_alg_os_mask_t, which grows to hold this model's masks
};

// The thresholds that a head had when it was loaded.
struct drov_ox_src_thresh_t {
  uint32_t num;
  const float *thresh;  // the model's
  uint64_t reserved[2];
};
static_assert(sizeof(drov_ox_src_thresh_t) == 32);

struct zqyra_drov_oc_info_t {
  uint64_t reserved0;
  uint32_t head_num;
  uint32_t reserved1;
  uint32_t oc_type;
};
static_assert(offsetof(zqyra_drov_oc_info_t, oc_type) == 16);

extern "C" {

// Fills the model's first entries from the records `start` to `end`.
typedef int (*drov_ox_convert_fn)(drov_ox_model_t *model, drov_ox_inout_t *in_out);

// The parameters must outlive the models. A failure gives everything back, the set's earlier models too.
int drov_ox_models_create(drov_ox_models_t *hModels, const char *key, const drov_ox_param_t *param);
int drov_ox_model_create(drov_ox_model_t *model, const char *model_file, const char *key, const drov_ox_param_t *param);
// Stops at the first model that fails.
int drov_ox_models_destroy(drov_ox_models_t *hModels);
int drov_ox_model_destroy(drov_ox_model_t *model);

// Runs the records in chunks of the model's batch. Afterwards `start` stands behind the last chunk that was run.
int drov_ox_model_process(drov_ox_model_t *model, drov_ox_inout_t *in_out, drov_ox_convert_fn in_out_convert);
int drov_ox_model_forward(yra::models::AlgBase *basealg, drov_ox_input_t *input, drov_ox_output_entry_t *output,
                          int32_t bs);
int drov_ox_model_control(drov_ox_model_t *model, uint32_t cmd, void *prm);
// Each of the 13 bytes becomes the larger of itself and the model's.
int drov_ox_model_version(const drov_ox_model_t *model, zqyra_feature_version_array_t *payload);
// The feature maps of the last run, one record for each of its first pictures. For detection models.
int drov_ox_model_get_od_feat(drov_ox_model_t *model, uint32_t layer_id, zqyra_od_feature_t *feature, uint32_t num);

// The hidden state of recurrent networks: zeroed, or taken from the outputs of the last run.
int drov_ox_model_init_hid(drov_ox_model_t *model, const yra::models::Names *hid_in_names);
int drov_ox_model_set_hid(void *utils_hdl, drov_ox_model_t *model, const yra::models::Names *hid_in_names,
                          const yra::models::Names *hid_out_names);

// Empties the records, which are all of the kind that the first entry names.
int output_clear_by_type(const drov_ox_output_entry_t *entries, int32_t num);

}  // extern "C"
