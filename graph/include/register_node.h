// Node kinds made of plain functions: those of the library and those that an application registers with a graph.
//
// All functions get the node's record and return 0 or a negative status. NodeParse runs when the model is loaded; the
// others run for an engine, create again and again until it has set `created`.
#pragma once

#include "graph/include/inner/node/commands.h"
#include "graph/include/kepo_grv.h"

struct register_node_share_t {
  void *private_data;          // the functions' own: made by NodeParse, freed and set to null by destroy
  kepo_matrix_t *input_blob;   // a null handle: not there yet
  kepo_matrix_t *output_blob;  // made by create
  int32_t input_num;
  int32_t output_num;
  uint32_t batch_size;
  uint32_t created;
  void *node_def;  // first argument of get_param_value
  // A value of the node's "param" object, by a path such as "/pooled_w". It lives as long as the model.
  int32_t (*get_param_value)(void *node_def, const char *key, node_value_t *value);
  const kepo_grv_platform_config_t *platform_config;
  zqyra_utils_mem_hndl_s *memory_handle;
  void *utils_handle;
  uint32_t print_switch;  // not 0: print parameters at every run
  uint32_t cmd;           // for control, one of kepo_grv_node_cmd_e
  void *control_param;
  kepo_grv_meminfo_t meminfo;  // bytes that the node holds
  uint64_t reserved[12];
};
static_assert(sizeof(register_node_share_t) == 256);
static_assert(offsetof(register_node_share_t, input_num) == 24);
static_assert(offsetof(register_node_share_t, node_def) == 40);
static_assert(offsetof(register_node_share_t, platform_config) == 56);
static_assert(offsetof(register_node_share_t, meminfo) == 96);

typedef int32_t (*register_node_fn)(register_node_share_t *share);

struct graph_register_node_param_t {
  char name[128];                // "register_name" of a Register node's parameters
  register_node_fn NodeParse;    // may be null
  register_node_fn dump_params;  // may be null
  register_node_fn create;
  register_node_fn destroy;
  register_node_fn process;
  register_node_fn control;  // may be null
  uint64_t reserved[10];
};
static_assert(sizeof(graph_register_node_param_t) == 256);

extern "C" {

// The library's own kinds: zero both records and fill the second.
int32_t TopNNode_Register(register_node_share_t *share, graph_register_node_param_t *param);
int32_t ProposalNode_Register(register_node_share_t *share, graph_register_node_param_t *param);
int32_t RoiAlignNode_Register(register_node_share_t *share, graph_register_node_param_t *param);
int32_t AlgutilsNode_Register(register_node_share_t *share, graph_register_node_param_t *param);

}  // extern "C"
