// The plain functions that need no graph: questions to model files, and JSON files.
#include "graph/src/utils/log.h"

#include <cstdlib>

#include "graph/include/kepo_grv.h"
#include "graph/src/base/ModelQuery.h"
#include "graph/src/utils/JsonParser.h"

using KEPO::GRV::guarded;
using KEPO::GRV::JsonParser;

namespace {

// Takes the caller's position, so that the log names the function that got the empty key and not
// this helper. A null key and an empty one are treated alike.
bool hasKey(const char *key, yra::Where where) {
  if (key && *key) return true;
  ALG_LOG_ERR_AT(where, "en_key is empty\n");
  return false;
}

}  // namespace

int32_t KEPO_GRV_Utils_GetAlgVersion(const char *model_file, const char *key, char *version, uint32_t len) {
  if (!hasKey(key, YRA_HERE)) return -1;
  if (!version || len == 0) {
    ALG_LOG_ERR("version buff is NULL\n");
    return -1;
  }
  // Leaves an empty text in the buffer if the query fails before it writes anything. The test of
  // len above makes sure that there is room for this one byte.
  version[0] = 0;
  const int32_t status = KEPO::GRV::getModelAlgVersion(model_file, key, version, len);
  // model_file is not tested before the query, so the message guards against null itself; printing
  // a null pointer with %s is undefined.
  if (status != 0) ALG_LOG_ERR("get the version of %s failed\n", model_file ? model_file : "");
  return status;
}

// The old content of value is overwritten and not freed. A value that still owns memory must go
// through KEPO_GRV_Utils_FreeNodeValue before it is used again.
int32_t KEPO_GRV_Utils_GetNodeValue(const char *model_file, const char *key, const char *node_name,
                                    const char *node_key, node_value_t *value) {
  if (!hasKey(key, YRA_HERE)) return -1;
  if (!node_key || !value || !node_name) {
    ALG_LOG_ERR("input is null\n");
    return -1;
  }
  *value = {};
  const int32_t status = KEPO::GRV::getModelNodeValue(model_file, key, node_name, node_key, value);
  if (status != 0) {
    ALG_LOG_ERR("get %s of node %s in %s failed\n", node_key, node_name, model_file ? model_file : "");
  }
  return status;
}

// Writes into the caller's buffer, so there is nothing to free afterwards. A length of 0 is
// refused like a null pointer.
int32_t KEPO_GRV_Utils_GetNodeJsonStr(const char *model_file, const char *key, const char *node_name,
                                      const char *node_key, char *buffer, uint32_t len) {
  if (!hasKey(key, YRA_HERE)) return -1;
  if (!node_name || len == 0 || !buffer || !node_key) {
    ALG_LOG_ERR("input is null\n");
    return -1;
  }
  const int32_t status = KEPO::GRV::getModelNodeJsonStr(model_file, key, node_name, node_key, buffer, len);
  if (status != 0) {
    ALG_LOG_ERR("get the text of %s of node %s in %s into %p of %u bytes failed\n", node_key, node_name,
                model_file ? model_file : "", static_cast<void *>(buffer), len);
  }
  return status;
}

// Frees what a value points to, but not the node_value_t itself. The address is not reset, so the
// same value must not be passed twice without being filled again.
int32_t KEPO_GRV_Utils_FreeNodeValue(node_value_t *value) {
  // A number lies in the value itself. These kinds must leave before the address is looked at, or
  // the number would be taken for a pointer.
  if (!value || value->type == KEPO_ValueFloat || value->type == KEPO_ValueInt) return KEPO_GRV_SOK;
  // Types beyond KEPO_ValueArrayString are left alone. A new kind that owns memory therefore has
  // to come before it in the enum, or this test has to change.
  if (value->type > KEPO_ValueArrayString || !value->data.address) return KEPO_GRV_SOK;
  // The texts go first, because the array is needed to reach them. With a count of 2 there are
  // three calls of free: two texts, then the array.
  if (value->type == KEPO_ValueArrayString) {
    for (uint32_t i = 0; i < value->count; ++i) free(const_cast<char *>(value->data.strings[i]));
  }
  free(value->data.address);
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Utils_JsonCreate(kepo_grv_json_t *handle, const kepo_grv_json_param_t *param) {
  if (!handle) {
    ALG_LOG_ERR("handle is null\n");
    return -1;
  }
  if (!param) {
    ALG_LOG_ERR("param is null\n");
    return -1;
  }
  if (!param->json_path) {
    ALG_LOG_ERR("param json_path is null\n");
    return -1;
  }
  // The caller must set all reserved fields to zero, for instance by clearing the whole struct
  // before filling in json_path.
  for (uint32_t i = 0; i < std::size(param->reserved); ++i) {
    if (param->reserved[i] == 0) continue;
    ALG_LOG_ERR("reserved size:%d [%u] != 0\n", static_cast<int>(std::size(param->reserved)), i);
    return -1;
  }
  // Owns the parser until the file has been read, so a failure deletes it. The caller's handle is
  // written last, by release, and from then on the caller must end it with
  // KEPO_GRV_Utils_JsonDestroy.
  std::unique_ptr<JsonParser> parser;
  const int32_t status = guarded([&] {
    parser = std::make_unique<JsonParser>();
    return parser->create_json(param->json_path);
  });
  GRV_CHECK_TEXT(status == 0, "create_jsonh failed");
  *handle = parser.release();
  return KEPO_GRV_SOK;
}

int32_t KEPO_GRV_Utils_JsonRead(kepo_grv_json_t handle, const char *key, node_value_t *value) {
  if (!handle || !key || !value) {
    // Prints all three so that the log shows which one was missing; a null key appears as an empty
    // text.
    ALG_LOG_ERR("handle:%p or key:%s or value:%p is null\n", static_cast<void *>(handle), key ? key : "",
                static_cast<void *>(value));
    return -1;
  }
  *value = {};
  const int32_t status = guarded(KEPO_GRV_NO_MEMORY, [&] { return handle->get_json_value(key, value); });
  if (status != 0) ALG_LOG_ERR("get json value failed with key(%s)\n", key);
  return status;
}

int32_t KEPO_GRV_Utils_JsonDestroy(kepo_grv_json_t handle) {
  // Deleting a null handle does nothing, so that is a success too. Any other handle must come from
  // KEPO_GRV_Utils_JsonCreate and is invalid afterwards.
  delete handle;
  return KEPO_GRV_SOK;
}
