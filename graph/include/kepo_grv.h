// The graph framework: runs the model of a container file.
//
//   KEPO_GRV_Ctx_Create(&ctx, &platform);
//   KEPO_GRV_Graph_Create(&graph, "det.grv", key);
//   KEPO_GRV_Engine_Create(&engine, graph, ctx);      // one engine at a time for a graph
//   for each frame:
//     KEPO_GRV_Engine_SetInputImg(engine, "image", images, n);
//     KEPO_GRV_Engine_Run(engine);
//     KEPO_GRV_Engine_GetResult(engine, "boxes", &type, &matrix);
//   KEPO_GRV_Engine_Destroy(engine); KEPO_GRV_Graph_Destroy(graph); KEPO_GRV_Ctx_Destroy(ctx);
//
// Functions return KEPO_GRV_SOK or -1 where nothing else is said; the reason is in the log. One thread at a time uses a
// handle.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algutils/include/kepo_types.h"
#include "platform/novatek/kepo_grv_platform_config.h"

namespace KEPO::GRV {
class Context;
class IGraph;
class Engine;
class JsonParser;
}  // namespace KEPO::GRV

typedef KEPO::GRV::Context *kepo_ctx_t;
typedef KEPO::GRV::IGraph *kepo_graph_t;
typedef KEPO::GRV::Engine *kepo_engine_t;
typedef KEPO::GRV::JsonParser *kepo_grv_json_t;

struct graph_register_node_param_t;  // graph/include/register_node.h

enum : int32_t {
  KEPO_GRV_SOK = 0,
  // Only from KEPO_GRV_Graph_GetNodeValue and KEPO_GRV_Utils_JsonRead, whose -1 tells a caller to take its default.
  KEPO_GRV_NO_MEMORY = -15,
};

enum kepo_grv_value_type_e : uint32_t {
  KEPO_ValueString = 0,
  KEPO_ValueFloat = 1,
  KEPO_ValueInt = 2,
  KEPO_ValueArrayFloat = 3,
  KEPO_ValueArrayInt = 4,  // also an empty array
  KEPO_ValueArrayString = 5,
};

// A value out of a JSON document. Who owns what it points to depends on the function that filled it.
struct node_value_t {
  uint32_t type;
  uint32_t count;  // elements of an array, else 1
  union {
    const char *string;
    float f32;
    int32_t i32;
    float *floats;
    int32_t *ints;
    const char **strings;
    void *address;
  } data;
  uint64_t reserved[4];
};
static_assert(sizeof(node_value_t) == 48);
static_assert(offsetof(node_value_t, data) == 8);

// What the matrix of a result holds.
enum NetResultType : uint32_t {
  NetResultTensor = 0,
  NetResultYolo = 1,
  NetResultTopN = 2,
  NetResultTransform = 3,
  NetResultYoloPoly = 4,
  NetResultVLFusionHead = 5,
  NetResultDetr = 6,
};

enum kepo_grv_graph_opt_e : int32_t {
  KEPO_GRV_GRAPH_OPT_SET_CLOSE_OUTBLOB_TRANSPOSE = 0,  // outputs keep the network's layout and element type
  KEPO_GRV_GRAPH_OPT_MAX = 1,
};

enum kepo_grv_device_type_e : uint32_t {
  GRV_SPP_NPU = 0x500,
  GRV_DEVICE_ARM = 0x100,
  GRV_DEVICE_NUE2 = 0x600,
  GRV_DEVICE_GFX = 0x601,
  GRV_DEVICE_IVE = 0x602,
  GRV_DEVICE_DSP = 0x300,
};

enum : uint32_t { NPU_SCHED_POLICY_MASK = 1 };

extern "C" {

// 0 when the libraries below are new enough; without that no graph can be made. The text lists all versions.
int32_t zqgrv_check_version(const char **banner_out);

// Contexts: the platform that an engine runs on. An engine copies its context, which may then change or go.

// A platform type of 10 becomes 9 in the caller's record.
int32_t KEPO_GRV_Ctx_Create(kepo_ctx_t *ctx, kepo_grv_platform_config_t *config);
int32_t KEPO_GRV_Ctx_CreateDefault(kepo_ctx_t *ctx);
int32_t KEPO_GRV_Ctx_Destroy(kepo_ctx_t ctx);
kepo_grv_platform_config_t *KEPO_GRV_Ctx_GetCfg(kepo_ctx_t ctx);
int32_t KEPO_GRV_Ctx_SetBatchSize(kepo_ctx_t ctx, int32_t batch_size);
// The mask has a bit for each chip.
int32_t KEPO_GRV_Ctx_SetDevice(kepo_ctx_t ctx, uint32_t device_type, uint32_t switch_flag, uint32_t mask);
// Not 0: the device is on for this chip. -1: no such device.
int32_t KEPO_GRV_Ctx_GetDeviceStatus(kepo_ctx_t ctx, uint32_t device_type, uint32_t chip_index);
int32_t KEPO_GRV_Ctx_SetChipId(kepo_ctx_t ctx, uint32_t chip_id);
int32_t KEPO_GRV_Ctx_GetChipId(kepo_ctx_t ctx, uint32_t *chip_id);
int32_t KEPO_GRV_Ctx_SetNpuType(kepo_ctx_t ctx, uint32_t npu_type);
int32_t KEPO_GRV_Ctx_SetNpuSchedPolicy(kepo_ctx_t ctx, uint32_t policy);
int32_t KEPO_GRV_Ctx_SetNpuMask(kepo_ctx_t ctx, uint32_t mask);

// Graphs: loaded models. The key is the text that the container was scrambled with.

int32_t KEPO_GRV_Graph_Create(kepo_graph_t *graph, const char *model_file, const char *key);
int32_t KEPO_GRV_Graph_CreateFromMem(kepo_graph_t *graph, const void *mem, uint32_t len, const char *key);
int32_t KEPO_GRV_Graph_CreateFromMem64(kepo_graph_t *graph, const void *mem, uint64_t len, const char *key);
// With node kinds of the caller's own; the records are copied.
int32_t KEPO_GRV_Graph_CreateWithNodes(kepo_graph_t *graph, const char *model_file, const char *key,
                                       graph_register_node_param_t *nodes, uint32_t num);
int32_t KEPO_GRV_Graph_Create_inner(kepo_graph_t *graph, const char *model_file, const char *key, const void *mem,
                                    uint64_t len, graph_register_node_param_t *nodes, uint32_t num);
// Refused while an engine uses the graph.
int32_t KEPO_GRV_Graph_Destroy(kepo_graph_t graph);
// Before the first engine.
int32_t KEPO_GRV_Graph_SetOpt(kepo_graph_t graph, int32_t opt);

// Null names: *num becomes their number. Else at most *num are stored, and *num tells how many. They live as long as
// the graph; those by type until the next such question.
int32_t KEPO_GRV_Graph_GetInputBlobNames(kepo_graph_t graph, const char **names, uint32_t *num);
int32_t KEPO_GRV_Graph_GetOutputBlobNames(kepo_graph_t graph, const char **names, uint32_t *num);
int32_t KEPO_GRV_Graph_GetNodeNamesByType(kepo_graph_t graph, const char *type_name, const char **names, uint32_t *num);
// A parameter of a Constants node, by a path such as "/alg_type". What the value points to is the graph's.
int32_t KEPO_GRV_Graph_GetNodeValue(kepo_graph_t graph, const char *node_name, const char *value_key,
                                    node_value_t *value);

// Engines. Matrices and images stay their owners': those set as inputs the caller's, results the engine's.

int32_t KEPO_GRV_Engine_Create(kepo_engine_t *engine, kepo_graph_t graph, kepo_ctx_t ctx);
int32_t KEPO_GRV_Engine_Destroy(kepo_engine_t engine);
uint32_t KEPO_GRV_Engine_GetBatchSize(kepo_engine_t engine);  // 0xFFFFFFFF: refused
int32_t KEPO_GRV_Engine_SetInput(kepo_engine_t engine, const char *blob_name, kepo_matrix_t input);
int32_t KEPO_GRV_Engine_SetInputImg(kepo_engine_t engine, const char *blob_name, kepo_image_t *images, int32_t num);
int32_t KEPO_GRV_Engine_GetInput(kepo_engine_t engine, const char *blob_name, kepo_matrix_t *input);
// *num is the arrays' length, then the number of handles stored.
int32_t KEPO_GRV_Engine_GetInputAllMat(kepo_engine_t engine, const char *blob_name, kepo_matrix_t *inputs,
                                       uint32_t *num);
int32_t KEPO_GRV_Engine_GetInputImg(kepo_engine_t engine, const char *blob_name, kepo_image_t *images, uint32_t *num);
int32_t KEPO_GRV_Engine_Run(kepo_engine_t engine);
// type: a NetResultType.
int32_t KEPO_GRV_Engine_GetResult(kepo_engine_t engine, const char *blob_name, uint32_t *type, kepo_matrix_t *result);

// From now on a run computes only what depends on inputs named here since the last run; reset: it then forgets all
// results. Null: runs are whole again.
int32_t KEPO_GRV_Engine_StageRunConfig(kepo_engine_t engine, const char *input_blob_name, uint32_t reset);
// From now on a run stops before this node, and the next one goes on with it. Null: runs are whole again.
int32_t KEPO_GRV_Engine_BreakPointRunConfig(kepo_engine_t engine, const char *node_name);

// Commands and their records: graph/include/inner/node/commands.h. Null name: to the net as a whole.
int32_t KEPO_GRV_Node_Control(kepo_engine_t engine, const char *node_name, uint32_t cmd, void *param);

// Model files without a graph.

// "<model_dir>/<alg_name>_<platform>_<engine>-<batch>.grv". Tests no file.
int32_t KEPO_GRV_Utils_GetModelPath(const char *model_dir, const char *alg_name, char *model_path, uint32_t len,
                                    const kepo_grv_platform_config_t *platform_config);
int32_t KEPO_GRV_Utils_GetAlgVersion(const char *model_file, const char *key, char *version, uint32_t len);
// A parameter of a Constants node. The value is the caller's: KEPO_GRV_Utils_FreeNodeValue.
int32_t KEPO_GRV_Utils_GetNodeValue(const char *model_file, const char *key, const char *node_name,
                                    const char *node_key, node_value_t *value);
// The same as JSON text; "/" stands for all parameters of the node.
int32_t KEPO_GRV_Utils_GetNodeJsonStr(const char *model_file, const char *key, const char *node_name,
                                      const char *node_key, char *buffer, uint32_t len);
int32_t KEPO_GRV_Utils_FreeNodeValue(node_value_t *value);

// JSON files with parameters.

struct kepo_grv_json_param_t {
  const char *json_path;
  uint32_t reserved[30];  // must be 0
};
static_assert(sizeof(kepo_grv_json_param_t) == 128);

int32_t KEPO_GRV_Utils_JsonCreate(kepo_grv_json_t *handle, const kepo_grv_json_param_t *param);
// By a path from the root, such as "/param/classes/num". Strings are the caller's, each to be given to free(); arrays
// are the handle's and are filled anew when the same key is read.
int32_t KEPO_GRV_Utils_JsonRead(kepo_grv_json_t handle, const char *key, node_value_t *value);
int32_t KEPO_GRV_Utils_JsonDestroy(kepo_grv_json_t handle);

}  // extern "C"
