// What the debug commands of a task set. A task takes the record over at the end of each call, so that printing follows
// at once, and timing, region and skipping with the next call.
#pragma once

#include <cstdint>

#include "sdk/include/zqyra_kmt.h"

enum drov_debug_roi_mode_e : uint32_t { DROV_DEBUG_ROI_OFF = 0, DROV_DEBUG_ROI_GRID = 1, DROV_DEBUG_ROI_PIXELS = 2 };

struct drov_debug_roi_t {
  uint32_t mode;  // drov_debug_roi_mode_e
  zqyra_rect_tag rect;
};

struct drov_debug_model_param_t {
  int32_t result_e;
  int32_t show_e;
  int32_t profile_e;  // above 0: on, with this value; below: off
  int32_t mem_e;
  int32_t thresh_e;  // detection only: a threshold sub-command, plus 10 if it is to be repeated after every call
  int32_t thresh_100;
};

struct drov_debug_param_t {
  int32_t time_e;
  int32_t input_e;
  int32_t param_e;
  int32_t feature_e;  // detection only, like the last three
  int32_t output_e;
  drov_debug_model_param_t model_param;
  drov_debug_roi_t roi;  // for every picture
  int32_t cnnmd_out;
  int32_t generate;    // above 0: made-up boxes replace the results
  int32_t disforward;  // not 0: no model runs
};
