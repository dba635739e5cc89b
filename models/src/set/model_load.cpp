// How models are loaded and given back.
#define ALG_LOG_TAG "drov_ox"
#include <cstring>

#include "graph/include/inner/node/commands.h"
#include "models/src/common/log.h"
#include "models/src/set/factory.h"
#include "models/src/set/graph_checks.h"
#include "models/src/set/model_debug.h"
#include "models/src/set/model_files.h"
#include "sdk/core/env.h"
#include "sdk/core/load_fault.h"

using namespace yra::models;

namespace {

// Creates the context, the graph and the engine, in this order because the engine is made from the
// other two. Each handle goes straight into the model, so that unload can give back what exists if
// a later step fails.
int openEngine(drov_ox_model_t *model, const char *model_file, std::string key) {
  // With KEY_FILE set, the key file's first line replaces the caller's key, even when it is empty;
  // the caller's key stays only if the file doesn't open.
  if (yra::env::get("KEY_FILE")) key = keyBeside(model_file).value_or(key);
  kepo_grv_platform_config_t plat_config = model->grv_param->plat_config;
  DROV_CALL(KEPO_GRV_Ctx_Create(&model->hCtx, &plat_config));
  DROV_CALL(KEPO_GRV_Graph_Create(&model->hGraph, model_file, key.c_str()));
  // The option goes to the graph before the engine is made from it.
  DROV_CALL(drov_graph_set_opt(model->hGraph));
  DROV_CALL(KEPO_GRV_Engine_Create(&model->hEngine, model->hGraph, model->hCtx));
  return 0;
}

// The answer to a question for names.
struct NameQuery {
  const char *names[20] = {};
  // Goes in as the room in the array, 20, and comes back as the number of names found.
  uint32_t num = std::size(names);
  int status = 0;
};

// A failed query leaves the list empty and still gives 0, so it is up to the caller whether a
// failure matters.
int push_back_blob_names(Names &list, const NameQuery &query) {
  list.clear();
  for (uint32_t i = 0; query.status == 0 && i < query.num; ++i) {
    // A std::string must not be made from a null pointer.
    if (!query.names[i])
      DROV_FAIL(DROV_FAILED, "KEPO_GRV_Graph_GetInputBlobNames gives a NULL char*: of Index:%d\n", i);
    list.emplace_back(query.names[i]);
  }
  return 0;
}

// Inputs and outputs share this code, as their two query functions have the same signature. Unlike
// nodes, a side without any blob ends the load.
int readBlobNames(kepo_graph_t graph, decltype(KEPO_GRV_Graph_GetInputBlobNames) ask, const char *side, Names &list) {
  NameQuery query;
  query.status = ask(graph, query.names, &query.num);
  if (query.status != 0 || query.num == 0) {
    DROV_FAIL(DROV_UNKNOWN, "Get %s blob num failed(ret=%d, in_out_num(%d)==0)\n", side, query.status, query.num);
  }
  return push_back_blob_names(list, query);
}

// Missing nodes are only logged here and leave their list empty; just a null name is an error. An
// empty inference list is refused later by readSizes, and create_alg_inner has a default name for
// the constants node.
int readNodeNames(drov_ox_model_t &model) {
  const auto ask = [&](const char *type) {
    // A fresh record for each question resets the count to 20, which the answer before has
    // overwritten.
    NameQuery query;
    query.status = KEPO_GRV_Graph_GetNodeNamesByType(model.hGraph, type, query.names, &query.num);
    return query;
  };
  NameQuery query = ask("Preproc");
  if (query.status != 0 || query.num == 0)
    DROV_LOG_ERR("Get Preproc blob num failed(ret = %d, in_out_num(%d)!=1)\n", query.status, query.num);
  ALG_CHECK_STATUS(push_back_blob_names(model.preproc_names, query));
  query = ask("Inference");
  if (query.status != 0 || query.num != 1)
    DROV_LOG_WARN("Get Inference blob num failed(ret = %d, in_out_num(%d)!= 1)\n", query.status, query.num);
  ALG_CHECK_STATUS(push_back_blob_names(model.inference_names, query));
  query = ask("Constants");
  if (query.status != 0)
    DROV_LOG_ERR("Get Constants blob num failed(ret = %d, in_out_num(%d)==0)\n", query.status, query.num);
  return push_back_blob_names(model.constants_names, query);
}

int readSizes(drov_ox_model_t &model) {
  constexpr uint32_t kLargestBatch = 4096;  // a model file may claim any
  kepo_grv_reso_t reso{};
  // The empty list is tested first so that its element 0 is not touched.
  const int status = model.inference_names.empty()
                         ? DROV_FAILED
                         : KEPO_GRV_Node_Control(model.hEngine, model.inference_names[0].c_str(),
                                                 KEPO_GRV_NODE_INFER_GET_NET_RESO, &reso);
  if (status != 0) DROV_FAIL(DROV_UNKNOWN, "INFER_GET_NET_RESO(ret= %d)\n", status);
  model.width = reso.width;
  model.height = reso.height;
  model.batch_size = KEPO_GRV_Engine_GetBatchSize(model.hEngine);
  printf(DROV_YELLOW("[drov_ox]net input width:%d, height:%d, batch_size:%d\n"), model.width, model.height,
         model.batch_size);
  // The lower bound matters to drov_ox_model_process, whose loop advances by at most the batch
  // size and would not end with 0.
  DROV_NEED(model.batch_size >= 1 && model.batch_size <= kLargestBatch, "batchsize");
  return 0;
}

int drov_grv_kepo_json_create(kepo_grv_json_t *hJson, const char *model_file) {
  const std::string path = siblingOf(model_file, ".json");
  const kepo_grv_json_param_t param{path.c_str(), {}};
  return KEPO_GRV_Utils_JsonCreate(hJson, &param);
}

// Reads the class name, version and description, creates the model object and lets it set itself
// up. The parameters come from the graph's constants node or, in mode 1, from the JSON file beside
// the model.
int create_alg_inner(drov_ox_model_t *model, const char *model_file, int mode) {
  // With no constants node, or with several, the default name is used.
  std::string node_name = model->constants_names.size() == 1 ? model->constants_names[0] : "drov_ox";
  if (mode == 1) {
    DROV_CALL_TEXT(drov_grv_kepo_json_create(&model->hJson, model_file),
                   "drov_grv_kepo_json_create(&hJson, model_file)");
    node_name = kJsonNode;
  }
  // The node name decides which handle is asked, so the reader below works for both sources.
  void *const handle = node_name == kJsonNode ? static_cast<void *>(model->hJson) : model->hGraph;
  const auto readText = [&](const char *key, char *text) {
    return kepo_get_value(handle, node_name.c_str(), key, KEPO_ValueString, text, 0);
  };

  char str_alg_type[DROV_OX_TEXT_SIZE] = {};
  // A failed read is only logged; the load ends below if no class goes by the name in the buffer.
  if (readText("/param/alg_type", str_alg_type) != 0)
    logRefusal(ALG_LOG_TAG, __LINE__, "get_alg_type", "alg_type get failed");
  // The model owns the object from here on. It is stored before Create runs, so unload also
  // destroys an object whose Create has failed.
  AlgBase *const alg = model->alg = createAlg(str_alg_type).release();
  if (!alg) yra::noteLoadFault("/param/alg_type: there is no model class \"%s\"", str_alg_type);
  DROV_REQUIRE(alg != NULL, "please check class /alg_type: ****  in register_table");
  for (const auto &[key, text] :
       {std::pair{"/param/version", model->version}, {"/param/description", model->description}}) {
    const int status = readText(key, text);
    // Both texts are optional, but a refusal is not the same as a missing entry and ends the load.
    if (status == DROV_REFUSED) return status;
    if (status != 0) printf(DROV_YELLOW("cannot find %s please check grv json config \n"), key);
  }
  // Comes last because the object gets the whole model, with names, sizes and texts already filled
  // in.
  DROV_CALL(alg->Create(str_alg_type, node_name, model));
  return 0;
}

int create_alg(drov_ox_model_t *model, const char *model_file) {
  // Any number other than 1 means mode 0.
  const int mode = yra::env::number("PARSE_CONST_PARAM_MODE") == 1;
  printf(DROV_YELLOW("[%s]mode:%d\n"), "get_mode", mode);
  DROV_CALL(create_alg_inner(model, model_file, mode));
  return 0;
}

// Runs take the whole net, whose sizes stay as they are from here on. A node that they don't fit would fail them all.
int checkSizes(kepo_engine_t engine) {
  uint32_t unread = 0;
  DROV_CALL(KEPO_GRV_Node_Control(engine, nullptr, NODE_CMD_NET_CHECK_SIZES, &unread));
  return 0;
}

// The order matters: the names come from the graph, readSizes needs the inference node's name,
// create_alg the constants node's name, and the sizes are checked once the object's Create has
// run.
int load(drov_ox_model_t *model, const char *model_file, const char *key) {
  ALG_CHECK_STATUS(openEngine(model, model_file, key));
  ALG_CHECK_STATUS(readBlobNames(model->hGraph, KEPO_GRV_Graph_GetInputBlobNames, "Input", model->input_names));
  ALG_CHECK_STATUS(readBlobNames(model->hGraph, KEPO_GRV_Graph_GetOutputBlobNames, "Output", model->output_names));
  ALG_CHECK_STATUS(readNodeNames(*model));
  ALG_CHECK_STATUS(readSizes(*model));
  DROV_CALL(create_alg(model, model_file));
  ALG_CHECK_STATUS(checkSizes(model->hEngine));
  printModel(*model);
  printf(DROV_YELLOW("-----------------------------------------------------------------------\n"));
  return 0;
}

// Gives back whatever the model has.
int unload(drov_ox_model_t *model) {
  // Taken off the list first, so that no entry outlives the model's parts.
  unlistModel(model);
  // The engine goes before the graph and the context it was made from. Each handle is cleared once
  // it is destroyed, so a repeated call skips it.
  if (model->hEngine) DROV_CALL(KEPO_GRV_Engine_Destroy(model->hEngine));
  model->hEngine = nullptr;
  if (model->hGraph) DROV_CALL(KEPO_GRV_Graph_Destroy(model->hGraph));
  model->hGraph = nullptr;
  if (model->hCtx) DROV_CALL(KEPO_GRV_Ctx_Destroy(model->hCtx));
  model->hCtx = nullptr;
  if (model->alg) DROV_CALL(model->alg->Destroy());
  delete model->alg;
  model->alg = nullptr;
  // Closed after the object, which may have been set up from it. The reset that follows also
  // empties the name lists and texts.
  if (model->hJson) DROV_CALL(KEPO_GRV_Utils_JsonDestroy(model->hJson));
  *model = {};
  return 0;
}

// The outputs are checked and the model is listed only on this path; a model made by
// drov_ox_model_create alone gets neither. Listing comes last, so that a refused model never
// appears.
int addToSet(drov_ox_model_t *model, const char *model_file, const char *key, const drov_ox_param_t *param) {
  DROV_CALL(drov_ox_model_create(model, model_file, key, param));
  DROV_CALL(drov_output_data_check(model));
  listModel(model_file, model);
  return 0;
}

}  // namespace

int drov_ox_model_create(drov_ox_model_t *model, const char *model_file, const char *key,
                         const drov_ox_param_t *param) {
  DROV_REQUIRE(model != NULL, "drov_ox_model_create model is null");
  DROV_REQUIRE(model_file != NULL, "drov_ox_model_create model_file is null");
  DROV_REQUIRE(key != NULL, "drov_ox_model_create key is null");
  DROV_REQUIRE(param != NULL, "drov_ox_model_create param is null");
  // siblingOf cuts four characters off this path.
  DROV_REQUIRE(strlen(model_file) >= 4, "drov_ox_model_create model_file is too short");
  yra::forgetLoadFault();
  // The caller's pointer is kept, not a copy, so the parameters have to stay alive while the model
  // refers to them.
  model->grv_param = param;
  model->max_obj_num = param->max_obj_num;
  const int status = guarded([=] { return load(model, model_file, key); });
  // An early failure leaves later handles as the caller passed them, so the record must come in
  // zeroed. The load's own status is the one returned.
  if (status != 0) unload(model);
  return endLoading(ALG_LOG_TAG, status);
}

int drov_ox_model_destroy(drov_ox_model_t *model) {
  DROV_REQUIRE(model != NULL, "drov_ox_model_destroy model is null");
  // Read now because unload resets the record. A model without an object is still given back
  // before the failure is reported, which is also what a second destroy meets.
  const bool hadObject = model->alg != nullptr;
  ALG_CHECK_STATUS(unload(model));
  if (!hadObject) DROV_FAIL(DROV_FAILED, "[drov_grv]%s model->alg is null\n", __func__);
  return 0;
}

int drov_ox_models_create(drov_ox_models_t *hModels, const char *key, const drov_ox_param_t *param) {
  DROV_REQUIRE(hModels != NULL && hModels->num <= MAX_MODEL_NUM, "drov_ox_models_create has no models or too many");
  for (int32_t i = 0; i < hModels->num; ++i) {
    const int status = guarded([=] { return addToSet(&hModels->models[i], hModels->model_names[i], key, param); });
    if (status == 0) continue;
    // Starts at i itself, since that model may have been created and then failed the output check.
    // If its creation failed, it is already reset and unload finds nothing to destroy.
    for (int32_t k = i; k >= 0; --k) unload(&hModels->models[k]);
    return status;
  }
  return 0;
}

int drov_ox_models_destroy(drov_ox_models_t *hModels) {
  // An empty set is refused here, although creating one succeeds.
  DROV_REQUIRE_TEXT(hModels && hModels->num > 0 && hModels->num <= MAX_MODEL_NUM, "(hModels->num != 0)",
                    "drov_ox_models_destroy is null");
  for (int32_t i = 0; i < hModels->num; ++i)
    DROV_CALL_TEXT(drov_ox_model_destroy(&hModels->models[i]), "destroy_model(hModel)");
  return 0;
}
