// The inside of the segmentation task.
#pragma once

#include "models/include/drov_ox_model.h"
#include "models/include/zqyra_alg_os.h"

enum : uint32_t { DROV_OS_HANDLE_MAGIC = 0x140ED9 };

// At the start of the task's block, into which all its pointers but the last lead.
struct drov_os_handle_t {
  uint32_t magic_param;
  void *p_sys_mem;
  uint64_t mem_size;
  zqyra_utils_mem_hndl_s *hMem;
  drov_ox_param_t *p_grv_param;
  drov_debug_param_t *debug_param;
  drov_ox_models_t *p_models;
  zqyra_alg_os_mask_t *selfdata;  // the size of a mask, and room for those of a call, or for its instances
  uint32_t *p_mem_check_magic;    // shows an overrun of what lies before it
  void *results;                  // that room: a second block of the memory handle, as large as the model needs it
};

extern "C" {

// Names the model file: the path itself if it is one, else by function and scene.
int os_select_model(const drov_ox_param_t *p_grv_param, drov_ox_models_t *p_models);
// Which model of a set runs an input: always the first.
int os_select_model_index(const drov_ox_param_t *inner_parma, const zqyra_od_input_v2_t *input_v2, int32_t modle_num);
int drov_ox_model_os_init(drov_ox_model_t *model, drov_ox_inout_t *in_out);

// Runs what the debug commands have asked for after a call. Null outputs: the call failed, and the handle only takes
// the settings over.
int os_debug_param_copy(drov_os_handle_t *handle, drov_ox_model_t *model, const zqyra_od_input_v2_t *inputs,
                        const zqyra_alg_os_output_t *outputs, int32_t num);
// Writes the first picture to a file, when DROV_SEG_DUMP_SWITCH and DROV_SEG_DUMP_DIR are set.
int os_input_dump(const zqyra_od_input_v2_t *inputs);
int debug_mkdir(const char *path);
int debug_mkdirs(const char *muldir);

}  // extern "C"

namespace yra::models {

// ZQYRA_ALG_OS_Process, with at most so many pictures in one run of the model.
int processPictures(void *pHandle, const zqyra_od_input_v2_t *input, zqyra_alg_os_output_t *output, int32_t num,
                    uint32_t largestChunk);

}  // namespace yra::models
