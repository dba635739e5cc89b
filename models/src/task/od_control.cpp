// Serves the control commands of detection models and applies the debug settings of a detection
// task. Threshold commands enter at od_control_set_thresh, which turns the sub command into a
// sensity and a curve; setThresholds then reads the model's heads, fills one value per class and
// sends the heads back in a single call. od_debug_param_copy takes a snapshot of the shared
// odSettings under their lock and works on that snapshot from then on. A threshold asked for on
// the console goes from there through the same od_control_set_thresh as one asked for by the
// program.
#define ALG_LOG_TAG "drov_od"
#include <algorithm>
#include <atomic>
#include <cmath>

#include "algutils/include/numbers.h"
#include "graph/include/inner/node/commands.h"
#include "models/include/drov_od_control.h"
#include "models/src/common/base_io.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"
#include "models/src/task/debug_commands.h"

using namespace yra::models;

namespace {

// What a model tells about its detection heads. The arrays have a fixed size, so an object counts
// as filled once readHeads has accepted num.
struct Heads {
  int32_t num = 0;
  kepo_grv_yolo_det_params_t params[DROV_OX_MAX_MULTI_DET_NUM] = {};
};

int readHeads(drov_ox_model_t *model, Heads &heads) {
  DROV_CALL(drov_ox_model_control(model, KEPO_CMD_GET_MULTI_DET_NUM, &heads.num));
  // The next call hands over a bare pointer, so a count beyond the array has to be refused before
  // it.
  DROV_REQUIRE(heads.num <= DROV_OX_MAX_MULTI_DET_NUM, "multi_det_num >(DROV_OX_MAX_MULTI_DET_NUM)");
  DROV_CALL(drov_ox_model_control(model, KEPO_CMD_GET_MODEL_DET_PARAMS, heads.params));
  return 0;
}

void printThresholds(const char *title, int32_t head, const float *thresh, uint32_t classes) {
  printf(DROV_YELLOW("[thresh]%s_show_det_%d_class(%d)---------------------------\n"), title, head, classes);
  for (uint32_t c = 0; c < classes; ++c) printf(DROV_YELLOW("[thresh_%d(%f)  "), c, thresh[c]);
  printf(DROV_YELLOW("\n[thresh]----------------------------------------------------------------------\n"));
}

int showThresholds(drov_ox_model_t *model) {
  Heads heads;
  ALG_CHECK_STATUS(readHeads(model, heads));
  for (int32_t i = 0; i < heads.num; ++i)
    printThresholds("-----------------det_params", i, heads.params[i].thresh, heads.params[i].classes);
  return 0;
}

// Gives one threshold for all classes. On the line, 70 becomes 0.7. On the other curves 0 and 50
// to 60 give the usual 0.24, and the rest falls as the sensity rises: 1 gives 0.9924, 49 gives
// 0.6276, 80 gives 0.392 and 100 is back at 0.24. The steps at 50 and 61 (0.5364) are therefore
// jumps.
float thresholdOf(int32_t sensity, uint32_t curve) {
  constexpr float kUsual = 0.24f;
  const int32_t s = std::clamp(sensity, 0, 100);
  // The floor keeps the threshold above zero at sensity 0.
  if (curve == DROV_OD_CURVE_LINE) return std::max(s / 100.0f, 0.0001f);
  return s == 0 || (s >= 50 && s <= 60) ? kUsual : kUsual + 0.76f * (100 - s) / 100;
}

// Works in three passes: read the heads, build the values, send them. The head count and the class
// counts come from the model and are sent back unchanged; the scores alone are new.
int setThresholds(drov_ox_model_t *model, int32_t sensity, uint32_t curve) {
  Heads heads;
  ALG_CHECK_STATUS(readHeads(model, heads));
  drov_ox_src_thresh_t source[DROV_OX_MAX_MULTI_DET_NUM] = {};
  // With the other curves this array stays zeroed, so its num is 0 and the copy below takes
  // nothing from it.
  if (curve == DROV_OD_CURVE_SOURCE) DROV_CALL(drov_ox_model_control(model, KEPO_CMD_GET_SRC_THRESH, source));
  // Owns the numbers that thresh points to, so it has to live until the model has been given them.
  std::vector<float> values[DROV_OX_MAX_MULTI_DET_NUM];
  kepo_grv_thresh_params_t thresh[DROV_OX_MAX_MULTI_DET_NUM] = {};
  for (int32_t i = 0; i < heads.num; ++i) {
    const uint32_t classes = heads.params[i].classes;
    values[i].assign(classes, thresholdOf(sensity, curve));
    // Source thresholds replace the first values and the rest keep the default: with 3 source
    // values and 5 classes, the last two stay at 0.24. The smaller count bounds both the read and
    // the write.
    std::copy_n(source[i].thresh, std::min(source[i].num, classes), values[i].begin());
    thresh[i] = {classes, values[i].data()};
    printThresholds("---------------thresh_param", i, thresh[i].thresh, classes);
  }
  DROV_CALL(drov_ox_model_control(model, KEPO_CMD_SET_MODEL_THRESH, thresh));
  return 0;
}

// What holds for one call, or for so many, wears off.
void wearOff(drov_debug_model_param_t &settings) {
  // A thresh_e of 1 to 9 holds for one call; from 10 on it stays until the console changes it.
  if (settings.thresh_e > -10 && settings.thresh_e < 10) settings.thresh_e = 0;
  // Counts down by one for each call and rests at 0.
  if (settings.profile_e >= 1) --settings.profile_e;
}

// Works on the task's own copy, so the clamped value does not get back into the shared record.
void applyThresholdSetting(drov_ox_model_t *model, drov_debug_model_param_t &settings) {
  if (settings.thresh_e == 0) return;
  settings.thresh_100 = std::clamp(settings.thresh_100, 0, 100);
  // The last digit is the sub command and the tens merely make it last: 12 asks for the same as 2,
  // but wearOff leaves it in place.
  const uint32_t sub_cmd = settings.thresh_e % 10;
  if (sub_cmd == ZQYRA_OD_SET_THRESH_SHOW || sub_cmd == ZQYRA_OD_SET_THRESH_EXT_DSGIGN ||
      sub_cmd == ZQYRA_OD_SET_THRESH_SRC_THRESH) {
    // thresh_100 is read as the sensity by the line command; the other two ignore the pointer.
    od_control_set_thresh(model, sub_cmd, &settings.thresh_100);
  }
}

}  // namespace

int od_control_get_alg_version(zqyra_alg_version_s *alg_version) {
  DROV_REQUIRE(alg_version != NULL, "od_control_get_alg_version alg_version is  null");
  alg_version->version = print_drov_ox_version();
  return 0;
}

int od_control_debug_regfunc(const zqyra_alg_debugcmd_reg_t *debug_reg) {
  return registerDebugCommand(ALG_LOG_TAG, od_debug_cmd, debug_reg);
}

int od_control_get_feature_size(drov_od_handle_t *handle, uint32_t, zqyra_od_get_feature_size_t *p_feat_size) {
  DROV_REQUIRE(handle != NULL && handle->p_models != NULL && p_feat_size != NULL,
               "od_control_get_feature_size argument is null");
  // Cleared first, so that a refused call does not leave the caller's old numbers looking like an
  // answer.
  p_feat_size->layer_num = p_feat_size->reserved0[0] = 0;
  drov_ox_model_t *const model = &handle->p_models->models[0];
  DROV_CALL(drov_ox_model_control(model, KEPO_CMD_GET_FEATURE_SIZE, (void *)p_feat_size));
  return 0;
}

// Resets the task's own models first and then passes the command on to the bonded algorithms. The
// models get KEPO_CMD_HIDX_RESET whatever cmd is; cmd itself reaches the bond alone. Refusals do
// not change the result, which is 0 once the handle has been accepted.
int od_control_flash(drov_od_handle_t *handle, uint32_t cmd, zqyra_alg_flush_t *prm) {
  DROV_REQUIRE(handle != NULL && handle->p_models != NULL, "od_control_flash handle is null");
  for (int32_t i = 0; i < handle->p_models->num; ++i) {
    if (drov_ox_model_control(&handle->p_models->models[i], KEPO_CMD_HIDX_RESET, prm) == 0) continue;
    logRefusal(ALG_LOG_TAG, __LINE__, "drov_ox_model_control(model, cmd, (void *)prm)==ZQYRA_OK",
               "od_control_flash failed");
  }
  const drov_od_bond_t *const bond = handle->bond;
  // A task without a bond skips this loop. Unlike a refusing model above, a negative status here
  // ends the round, and the later bonded algorithms are not asked.
  for (int32_t i = 0; bond && i < bond->num; ++i) {
    if (DROV_LOGGED(bond->OperatorFunc[i].Control(bond->Handle[i], cmd, prm),
                    "bond->OperatorFunc[i].Control(bond->Handle[i], cmd, (void *)prm)") < 0)
      break;
  }
  return 0;
}

int set_thresh_by_detect_sensity(drov_ox_model_t *model, int32_t sensity, uint32_t curve) {
  DROV_REQUIRE(curve <= DROV_OD_CURVE_SOURCE, "set_thresh_by_detect_sensity has no such curve");
  // setThresholds allocates vectors, which can throw, so it runs inside guarded. The model pointer
  // is captured by value and must stay valid for this call.
  return guarded([=] { return setThresholds(model, sensity, curve); });
}

// The type behind prm depends on sub_cmd: a bare int32_t for the two plain commands, a
// zqyra_od_value_filter_t for the two filter commands. The other commands do not read it, so it
// may be null for them.
int od_control_set_thresh(drov_ox_model_t *model, uint32_t sub_cmd, const void *prm) {
  DROV_REQUIRE(model != NULL, "od_control_cmd_set_thresh model is  null");
  const bool byLine = sub_cmd == ZQYRA_OD_SET_THRESH_EXT_DSGIGN || sub_cmd == ZQYRA_OD_SET_THRESH_LINE_FILTER;
  const uint32_t curve = byLine ? DROV_OD_CURVE_LINE : DROV_OD_CURVE_DETECT;
  switch (sub_cmd) {
    case ZQYRA_OD_SET_THRESH_SHOW:
      return showThresholds(model);
    case ZQYRA_OD_SET_THRESH_LOWEST:
      return set_thresh_by_detect_sensity(model, 0, DROV_OD_CURVE_LINE);
    case ZQYRA_OD_SET_THRESH_SRC_THRESH:
      // Sensity 0 gives 0.24 here, which is what classes without a source threshold end up with.
      return set_thresh_by_detect_sensity(model, 0, DROV_OD_CURVE_SOURCE);
    case ZQYRA_OD_SET_THRESH_EXT_DSGIGN:
    case ZQYRA_OD_SET_THRESH_DETECT:
      DROV_REQUIRE(prm != NULL, "od_control_cmd_set_thresh prm is null");
      return set_thresh_by_detect_sensity(model, *static_cast<const int32_t *>(prm), curve);
    case ZQYRA_OD_SET_THRESH_DETECT_FILTER:
    case ZQYRA_OD_SET_THRESH_LINE_FILTER: {
      DROV_REQUIRE(prm != NULL, "od_control_cmd_set_thresh prm is null");
      const auto &filter = *static_cast<const zqyra_od_value_filter_t *>(prm);
      // Flag 1 leaves the thresholds as they are and still counts as success.
      return filter.flag == 1 ? 0 : set_thresh_by_detect_sensity(model, filter.value, curve);
    }
    default:
      DROV_FAIL(DROV_UNSUPPORTED, "%s un support set thresh cmd \n", __func__);
  }
}

// Replaces the results with made-up boxes: 14 columns (55 to 965) of 7 rows (55 to 895), so 98
// boxes or max_obj_num if that is less. The caller's objects must have room for that many.
int od_generate_boxes(zqyra_od_output_v2_t *output, int32_t width, int32_t height, int32_t max_obj_num) {
  DROV_REQUIRE(output != NULL && output->objects != NULL, "od_generate_boxes output is null");
  constexpr int32_t kFirst = 55, kEnd = 1035, kStepAcross = 70, kStepDown = 140, kRadius = 35, kSide = 40;
  static std::atomic<uint32_t> calls{0};
  // Turns by 10 degrees a call, so the boxes circle once in 36 calls. The counter is shared by all
  // callers, hence atomic.
  const double angle = calls++ % 16385 * 10 % 360 * M_PI / 180;
  // Scales from the grid to the picture. Half the side is worked out in whole pixels and apart
  // from the centre, and an edge outside the range of int16_t is held at its limit.
  const auto edge = [](double centre, int64_t size, int side) {
    return yra::saturate<int16_t>(static_cast<int64_t>(centre * size / kGrid) + side * (kSide * size / (2 * kGrid)));
  };
  output->num = 0;
  for (int32_t x = kFirst; x < kEnd; x += kStepAcross) {
    for (int32_t y = kFirst; y < kEnd && output->num < max_obj_num; y += kStepDown) {
      const double cx = x + kRadius * std::cos(angle), cy = y + kRadius * std::sin(angle);
      zqyra_od_obj_info_v2_t &object = output->objects[output->num++] = {};
      object.rect = {{edge(cx, width, -1), edge(cy, height, -1)}, {edge(cx, width, 1), edge(cy, height, 1)}};
      object.score = 0.46332f;
      object.bold_type = 1;
    }
  }
  return 0;
}

// With inputs it does the full round and needs a model. Without inputs it just refreshes the
// task's copy and shows parameters and outputs; the model may then be null and no setting wears
// off.
int od_debug_param_copy(drov_od_handle_t *handle, drov_ox_model_t *model, const zqyra_od_input_v2_t *inputs,
                        zqyra_od_output_v2_t *outputs, int32_t num) {
  drov_debug_param_t *const debug_param = handle ? handle->debug_param : nullptr;
  DROV_REQUIRE(debug_param != NULL, "od_debug_param_copy");
  DROV_REQUIRE(outputs != NULL && (model != NULL || inputs == NULL), "od_debug_param_copy");
  // Copying comes before wearing off: a thresh_e of 3 is still seen by this call and is 0 for the
  // next. The console cannot change the copy halfway through the call.
  odSettings.use([=](drov_debug_param_t &shared) {
    *debug_param = shared;
    if (inputs) wearOff(shared.model_param);
  });
  // Runs before the outputs are passed to base_io_od_outputv2, so that gets the generated boxes.
  // An input without a picture keeps its results.
  for (int32_t i = 0; inputs && debug_param->generate > 0 && i < num; ++i) {
    const zqvis_pic_v2_tag *const picture = inputs[i].pic_v2;
    if (picture)
      od_generate_boxes(&outputs[i], picture->image_info.width, picture->image_info.height, model->max_obj_num);
  }
  base_io_grv_param(handle->p_grv_param, debug_param->param_e);
  if (inputs) base_io_od_inputv2(inputs, num, debug_param->input_e);
  base_io_od_outputv2(outputs, num, debug_param->output_e);
  if (!inputs) return 0;
  applyThresholdSetting(model, debug_param->model_param);
  inspectModel(*model, debug_param->model_param);
  return 0;
}
