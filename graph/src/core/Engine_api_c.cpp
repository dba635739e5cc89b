// The plain functions of engines.
#include "graph/src/utils/log.h"

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/src/core/EngineImpl.h"
#include "graph/src/core/NetSerial.h"

using namespace KEPO::GRV;

// Unless the condition holds, logs the line and returns -1.
#define REQUIRE(condition, ...) \
  do {                          \
    if (!(condition)) {         \
      ALG_LOG_ERR(__VA_ARGS__); \
      return -1;                \
    }                           \
  } while (0)

// A handle is handed out only after create has succeeded, so the other functions can count on a
// net that exists. On failure *engine keeps its old value.
int32_t KEPO_GRV_Engine_Create(kepo_engine_t *engine, kepo_graph_t graph, kepo_ctx_t ctx) {
  REQUIRE(engine && graph && ctx, "Create engine failed engine(%p) graph(%p) ctx(%p) someone is null\n", engine, graph,
          ctx);
  return guarded([=] {
    // Owned here until release, so a failed create frees the half-made engine on return.
    auto created = std::make_unique<Engine>();
    if (created->create(graph, ctx) != KEPO_GRV_SOK) return -1;
    *engine = created.release();
    return int{KEPO_GRV_SOK};
  });
}

// The handle is freed only if the engine is valid and its own destroy succeeds. After a refusal
// nothing is deleted and the caller still holds the handle.
int32_t KEPO_GRV_Engine_Destroy(kepo_engine_t engine) {
  REQUIRE(engine, "Destroy engine failed, engine:%p is null\n", engine);
  if (!engine->isValid()) ALG_LOG_ERR("destroyEngine failed!!!! pEngine->isValid():%d someone is 0\n", 0);
  // The order of the two tests matters: destroy is not called on an engine that isValid has turned
  // down.
  REQUIRE(engine->isValid() && engine->destroy() == KEPO_GRV_SOK,
          "Destroy engine(%p) failed, maybe it has been destroyed\n", engine);
  delete engine;
  return KEPO_GRV_SOK;
}

// The return type is unsigned, so the -1 of REQUIRE reaches the caller as 4294967295.
uint32_t KEPO_GRV_Engine_GetBatchSize(kepo_engine_t engine) {
  REQUIRE(engine, "GetBatchSize failed, engine:%p is null\n", engine);
  return (*engine)->batchSize();
}

int32_t KEPO_GRV_Engine_SetInput(kepo_engine_t engine, const char *blob_name, kepo_matrix_t input) {
  REQUIRE(engine && blob_name, "SetInput failed!!!  engine(%p) or blob_name(%p) is null\n", engine, blob_name);
  REQUIRE(KEPO_Matrix_Is_Valid(input) == 1, "SetInput failed!!! input:%p Matrix_Is_Valid\n", input);
  return guarded([=] { return (*engine)->set_input(blob_name, input); });
}

// The images are borrowed from the caller's array, which must hold num handles.
int32_t KEPO_GRV_Engine_SetInputImg(kepo_engine_t engine, const char *blob_name, kepo_image_t *images, int32_t num) {
  REQUIRE(engine && blob_name && images && num != 0,
          "SetInputImg failed!!! param engine(%p) or blob_name(%p) or image(%p) or  num(%d) is null or 0\n", engine,
          blob_name, images, num);
  // Each handle is checked before the first is passed on, so a bad one at index 2 of 4 leaves the
  // engine's input as it was.
  for (int32_t i = 0; i < num; ++i) {
    REQUIRE(KEPO_Image_Is_Valid(images[i]) == 1, "SetInputImg failed!!! image[%d]:%p Image_Is_Valid\n", i, images[i]);
  }
  return guarded([=] { return (*engine)->set_input(blob_name, images, num); });
}

int32_t KEPO_GRV_Engine_GetInput(kepo_engine_t engine, const char *blob_name, kepo_matrix_t *input) {
  REQUIRE(engine && blob_name && input, "GetInput failed!!! param engine(%p) or blob_name(%p) or pInput(%p) is null\n",
          engine, blob_name, input);
  // The answer goes into a local first, so the caller's handle changes only once the matrix has
  // passed the check.
  kepo_matrix_t matrix = nullptr;
  if (const int32_t status = (*engine)->get_input(blob_name, matrix)) return status;
  REQUIRE(KEPO_Matrix_Is_Valid(matrix) == 1, "GetInput failed!!! input:%p Matrix_Is_Valid\n", matrix);
  *input = matrix;
  return KEPO_GRV_SOK;
}

// *num works both ways: on entry the room in inputs, at least 1, and after success the number of
// handles stored, which is also what the check loop runs over.
int32_t KEPO_GRV_Engine_GetInputAllMat(kepo_engine_t engine, const char *blob_name, kepo_matrix_t *inputs,
                                       uint32_t *num) {
  REQUIRE(engine && blob_name && inputs && num,
          "GetInputAllMat failed!!! param engine(%p) or blob_name(%p) or pInput(%p) or num(%p) null\n", engine,
          blob_name, inputs, num);
  REQUIRE(*num >= 1, "GetInputAllMat failed!!! *num(%d) might be 0\n", *num);
  if (const int32_t status = (*engine)->get_all_input(blob_name, inputs, *num)) return status;
  // The handles are already in the caller's array here. If one fails the check the call returns
  // -1, and neither the array nor *num is put back.
  for (uint32_t i = 0; i < *num; ++i) {
    REQUIRE(KEPO_Matrix_Is_Valid(inputs[i]) == 1, "GetInputAllMat failed!!! input[%d]:%p Matrix_Is_Valid\n", i,
            inputs[i]);
  }
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Engine_GetInputImg(kepo_engine_t engine, const char *blob_name, kepo_image_t *images, uint32_t *num) {
  REQUIRE(engine && blob_name && images && num,
          "GetInputImg failed!!! param engine(%p) or blob_name(%p) or pImage(%p) or num(%p) is null\n", engine,
          blob_name, images, num);
  // Compared as signed, so 0 is refused and so is a count above 2147483647: 0x80000000 turns into
  // a negative number.
  REQUIRE(static_cast<int32_t>(*num) >= 1, "GetInputImg failed!!! *num(%d) might be 0\n", *num);
  return guarded([=] { return (*engine)->get_input(blob_name, images, *num); });
}

// input_blob_name is not checked here, so even a null one goes on to the engine's stageRunConfig.
int32_t KEPO_GRV_Engine_StageRunConfig(kepo_engine_t engine, const char *input_blob_name, uint32_t reset) {
  REQUIRE(engine, "stage run config failed!!! engine(%p)  is null\n", engine);
  return guarded([=] { return (*engine)->stageRunConfig(input_blob_name, static_cast<int32_t>(reset)); });
}

// Goes past the engine straight to its net, unlike the neighbouring functions, and hands on
// node_name unchecked.
int32_t KEPO_GRV_Engine_BreakPointRunConfig(kepo_engine_t engine, const char *node_name) {
  REQUIRE(engine, "breakpoint failed!!!  engine(%p)  is null\n", engine);
  return guarded([=] { return (*engine)->net().add_break_point(node_name); });
}

int32_t KEPO_GRV_Engine_Run(kepo_engine_t engine) {
  REQUIRE(engine, "run failed!!! engine failed, engine(%p)  is null\n", engine);
  return guarded([=] { return (*engine)->run(); });
}

// type and result are passed by reference, so the engine writes straight into the caller's
// variables. Unlike GetInput there is no local between and no check of the matrix afterwards.
int32_t KEPO_GRV_Engine_GetResult(kepo_engine_t engine, const char *blob_name, uint32_t *type, kepo_matrix_t *result) {
  REQUIRE(engine && blob_name && result && type,
          "GetResult failed!!! param engine(%p) or name(%p) or pResult(%p) or type(%p)  is null or 0\n", engine,
          blob_name, result, type);
  return (*engine)->get_output(blob_name, *type, *result);
}

// param must not be null, even for a command that has no use for it. Valid commands run from 0 to
// GRV_NODE_CMD_MAX_NUM - 1; node_name is passed on unchecked.
int32_t KEPO_GRV_Node_Control(kepo_engine_t engine, const char *node_name, uint32_t cmd, void *param) {
  REQUIRE(engine && param && cmd < GRV_NODE_CMD_MAX_NUM,
          "GRV_Node_Control failed!!! param engine(%p) or param(%p) is null     or cmd:0x%x "
          ">=0x%x(GRV_NODE_CMD_MAX_NUM)\n",
          engine, param, cmd, GRV_NODE_CMD_MAX_NUM);
  return guarded([=] { return (*engine)->control(node_name, cmd, param); });
}
