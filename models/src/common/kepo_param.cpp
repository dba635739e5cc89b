// Reads a model's parameters from a JSON file or from a graph's node, the node's name deciding
// which. Single values and caller's buffers go through readChecked, findAndCopy and
// get_and_check_value, while lists go through Reader::list, which inspects the raw value itself.
// Both ways meet in lookUp, the one place that asks the library. Lack of memory travels as
// std::bad_alloc: the plain functions that take a handle turn it into DROV_REFUSED through
// guarded, but readParameters lets it reach its caller.
#define ALG_LOG_TAG "drov_ox"
#include "models/src/common/kepo_param.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "models/src/common/log.h"
#include "sdk/core/key_reads.h"

using yra::models::guarded;
using yra::models::Names;

// What stands here throws when there is no memory, so that this is never taken for a missing key.
namespace {

// The name must not be null, as strcmp reads it; readRaw, readChecked and Reader::list refuse a
// null name before they get here.
bool isJson(const char *nodeName) {
  return strcmp(nodeName, yra::models::kJsonNode) == 0;
}

// A node's keys lack the "/param" that leads to them in a file.
const char *keyWithin(const char *nodeName, const char *key) {
  // Skips up to six characters without comparing them, so "/param/classes/num" becomes
  // "/classes/num". strnlen stops at the end of a shorter key, which then becomes an empty text.
  return isJson(nodeName) ? key : key + strnlen(key, strlen("/param"));
}

int lookUp(void *handle, const char *nodeName, const char *key, node_value_t *value) {
  const int status = isJson(nodeName) ? KEPO_GRV_Utils_JsonRead(static_cast<kepo_grv_json_t>(handle), key, value)
                                      : KEPO_GRV_Graph_GetNodeValue(static_cast<kepo_graph_t>(handle), nodeName,
                                                                    keyWithin(nodeName, key), value);
  if (status == KEPO_GRV_NO_MEMORY) throw std::bad_alloc();
  return status;
}

int readRaw(void *handle, const char *nodeName, const char *nodeKey, node_value_t *param_value) {
  DROV_REQUIRE(nodeName != NULL && nodeKey != NULL, "get_value_size name is null");
  return DROV_LOGGED(
      lookUp(handle, nodeName, nodeKey, param_value),
      isJson(nodeName) ? "KEPO_GRV_Utils_JsonRead((kepo_grv_json_t)handle, nodeKey, param_value)"
                       : "KEPO_GRV_Graph_GetNodeValue((kepo_graph_t)handle, nodeName, de_param.c_str(), param_value)");
}

// A value that frees the strings which a JSON file has handed out. Their array stays the file's.
class Value : public node_value_t {
 public:
  // The base is value-initialised, so that after a lookup that stored nothing the destructor finds
  // null pointers and a count of 0.
  explicit Value(const char *nodeName) : node_value_t(), ownsStrings_(isJson(nodeName)) {}
  Value(const Value &) = delete;
  Value &operator=(const Value &) = delete;
  ~Value() {
    if (!ownsStrings_) return;
    if (type == KEPO_ValueString) free(const_cast<char *>(data.string));
    for (uint32_t i = 0; type == KEPO_ValueArrayString && i < count; ++i) free(const_cast<char *>(data.strings[i]));
  }

 private:
  const bool ownsStrings_;
};

// Cuts a longer text to DROV_OX_TEXT_SIZE - 1 characters and a terminator, so the field needs room
// for DROV_OX_TEXT_SIZE.
int copyText(void *field, const char *text) {
  DROV_REQUIRE(text != NULL, "no memory for a text");
  snprintf(static_cast<char *>(field), DROV_OX_TEXT_SIZE, "%s", text);
  return 0;
}

int findAndCopy(void *handle, const char *nodeName, const char *nodeKey, uint32_t desireType, void *prm,
                uint32_t verifyArrayLen) {
  // Lives until the function returns, so strings from a JSON file are freed only after prm has its
  // own copy, and on failures too.
  Value value(nodeName);
  // For the messages only: lookUp shortens the key itself, and doing it twice would cut into the
  // name.
  const char *const key = keyWithin(nodeName, nodeKey);
  if (lookUp(handle, nodeName, nodeKey, &value) != KEPO_GRV_SOK) {
    DROV_FAIL(DROV_UNKNOWN, "[%s]can not find key(%s) value ,please check you code nodekey name!\n",
              isJson(nodeName) ? "get_grv_json_value" : "get_grv_graph_value", key);
  }
  return DROV_LOGGED(get_and_check_value(&value, key, desireType, prm, verifyArrayLen),
                     "get_and_check_value(paramValue, nodeKey, desireType, prm, verifyArrayLen)");
}

int readChecked(void *handle, const char *nodeName, const char *nodeKey, uint32_t desireType, void *prm,
                uint32_t verifyArrayLen) {
  DROV_REQUIRE(nodeName != NULL && nodeKey != NULL, "kepo_get_value name is null");
  return DROV_LOGGED(
      findAndCopy(handle, nodeName, nodeKey, desireType, prm, verifyArrayLen),
      isJson(nodeName)
          ? "get_grv_json_value((kepo_grv_json_t)handle, nodeKey, desireType, prm, verifyArrayLen)"
          : "get_grv_graph_value((kepo_graph_t)handle, nodeName, de_param.c_str(), desireType, prm, verifyArrayLen)");
}

// Reads a parameter into a target of any kind.
struct Reader {
  void *handle;
  const char *node;
  const char *key;

  // The target's type picks the overload and with it the stored type that is demanded: an integer
  // in the model is refused for a float target, not converted.
  int operator()(int32_t *out) const { return readChecked(handle, node, key, KEPO_ValueInt, out, 0); }
  int operator()(float *out) const { return readChecked(handle, node, key, KEPO_ValueFloat, out, 0); }
  int operator()(std::vector<int32_t> *out) const {
    return list<int32_t>(KEPO_ValueArrayInt, "(paramValue.type == KEPO_ValueArrayInt)", "type is array int", out);
  }
  int operator()(std::vector<float> *out) const {
    return list<float>(KEPO_ValueArrayFloat, "(paramValue.type == KEPO_ValueArrayFloat)", "type is array float", out);
  }
  int operator()(Names *out) const {
    return list<const char *>(KEPO_ValueArrayString, "(paramValue.type == KEPO_ValueArrayString)",
                              "type is array string", out);
  }

  template <class Stored, class Element>
  int list(uint32_t type, const char *condition, const char *message, std::vector<Element> *out) const {
    DROV_REQUIRE(node != NULL && out != NULL, "list argument is null");
    // Cleared before the read, so that every later failure, returned or thrown, leaves the list
    // empty.
    out->clear();
    Value value(node);
    ALG_CHECK_STATUS(readRaw(handle, node, key, &value));
    DROV_REQUIRE_TEXT(value.type == type, condition, message);
    const auto *const first = static_cast<const Stored *>(value.data.address), *const last = first + value.count;
    if constexpr (std::is_pointer_v<Stored>) {
      // Building a std::string from a null pointer is undefined, so nulls must be ruled out before
      // the list is made.
      if (std::count(first, last, nullptr) != 0) throw std::bad_alloc();  // a text that could not be copied
    }
    *out = std::vector<Element>(first, last);
    return 0;
  }
};

// Reached only when the read returns: one that throws for lack of memory leaves no note of the
// key.
int noted(const char *node, const char *key, int status) {
  if (node && key) yra::noteKeyRead(node, key, status == 0);
  return status;
}

}  // namespace

int get_value_size(void *handle, const char *nodeName, const char *nodeKey, node_value_t *param_value) {
  return guarded([=] { return readRaw(handle, nodeName, nodeKey, param_value); });
}

int kepo_get_value(void *handle, const char *nodeName, const char *nodeKey, uint32_t desireType, void *prm,
                   uint32_t verifyArrayLen) {
  return guarded([=] {
    return noted(nodeName, nodeKey, readChecked(handle, nodeName, nodeKey, desireType, prm, verifyArrayLen));
  });
}

int get_and_check_value(const node_value_t *paramValue, const char *nodeKey, uint32_t desireType, void *prm,
                        uint32_t verifyArrayLen) {
  DROV_REQUIRE(paramValue != NULL && nodeKey != NULL && prm != NULL, "get_and_check_value argument is null");
  const node_value_t &value = *paramValue;
  if (value.type != desireType) {
    DROV_FAIL(DROV_UNKNOWN, "key %s data type:%d is not right, desired type is %d\n", nodeKey, value.type, desireType);
  }
  // This comparison and the next lean on the numeric order of the KEPO_Value types: those above
  // KEPO_ValueArrayString are refused, and those from KEPO_ValueArrayFloat on have their length
  // checked. With verifyArrayLen 0 the caller's array must hold however many elements are stored.
  if (desireType > KEPO_ValueArrayString)
    DROV_FAIL(DROV_UNKNOWN, "key %s desired  type:%d is not support \n", nodeKey, desireType);
  if (desireType >= KEPO_ValueArrayFloat && verifyArrayLen != 0 && value.count != verifyArrayLen) {
    DROV_FAIL(DROV_UNKNOWN, "key %s get array size num(%d) != verifyArrayLen(%d) error\n", nodeKey, value.count,
              verifyArrayLen);
  }
  switch (desireType) {
    case KEPO_ValueString:
      return copyText(prm, value.data.string);
    case KEPO_ValueArrayString:
      for (uint32_t i = 0; i < value.count; ++i)
        ALG_CHECK_STATUS(copyText(static_cast<char **>(prm)[i], value.data.strings[i]));
      return 0;
    case KEPO_ValueFloat:
    case KEPO_ValueInt:
      memcpy(prm, &value.data, sizeof(int32_t));
      return 0;
    default:
      // Integers and floats both take four bytes, so three elements copy 12. The test keeps the
      // address of an empty array, which may be null, away from memcpy.
      if (value.count > 0) memcpy(prm, value.data.address, value.count * sizeof(int32_t));
      return 0;
  }
}

int kepo_get_batch_float_value(void *handle, const char *nodeName, const char *nodeKey, std::vector<float> *out) {
  return guarded([=] { return Reader{handle, nodeName, nodeKey}(out); });
}

int kepo_get_batch_int_value(void *handle, const char *nodeName, const char *nodeKey, std::vector<int32_t> *out) {
  return guarded([=] { return Reader{handle, nodeName, nodeKey}(out); });
}

int kepo_get_batch_string_value(void *handle, const char *nodeName, const char *nodeKey, Names *out) {
  return guarded([=] { return Reader{handle, nodeName, nodeKey}(out); });
}

// If the second row's required key is missing and the fourth row's list has the wrong type, both
// are logged and the second row's DROV_UNKNOWN is returned.
int yra::models::readParameters(const char *tag, void *handle, const char *nodeName,
                                std::initializer_list<Parameter> table) {
  int first = 0;
  for (const Parameter &parameter : table) {
    const int status =
        noted(nodeName, parameter.key, std::visit(Reader{handle, nodeName, parameter.key}, parameter.target));
    if (status == 0) continue;
    // A note excuses every returned failure, a wrong type included, and not just a missing key.
    if (parameter.note) {
      if (*parameter.note) printf(DROV_YELLOW("%s\n"), parameter.note);
      continue;
    }
    logged(tag, __LINE__, parameter.key, status);
    if (first == 0) first = status;
  }
  return first;
}
