// What the front ends of the platform's video engines share: an object stands for what a back end has made, and the
// back end is chosen by the first word of its own create record.
#pragma once

#include <cstdint>

#include "sdk/core/heap.h"
#include "sdk/core/module.h"

namespace yra {

template <class Operations>
struct FrontEndObject : ModuleObject {
  const Operations *ops = nullptr;
  void *context = nullptr;  // the back end's own
};

// find(type, ops) looks the back end up, undo(ops) reverses its init.
template <class Object, class Find, class Undo>
int createFrontEnd(Module<Object> &module, const char *kind, Object **out, const void *record, Where where, Find find,
                   Undo undo) {
  if (!out || !record) return FATAL_REPORT_AT(where, -1);
  if (!module.requireStarted(where)) return -1;
  HeapPtr<Object> object(heapNew<Object>());
  if (!object) {
    LOG_ERR_AT(where, "Could not allocate memory for %s\n", kind);
    return -1;
  }
  if (find(*static_cast<const uint32_t *>(record), &object->ops) != 0 || !object->ops) {
    return FATAL_REPORT_AT(where, -1);
  }
  if (object->ops->init() != 0) return FATAL_REPORT_AT(where, -1);
  if (object->ops->create(&object->context, record) != 0) {
    undo(*object->ops);
    return FATAL_REPORT_AT(where, -1);
  }
  module.add(object.get());
  *out = object.release();
  return 0;
}

// Hands a call on to the back end; call(ops, context) gives its result.
template <class Object, class Call>
int callBackEnd(Object *object, Where where, Call call) {
  return object && call(*object->ops, object->context) == 0 ? 0 : FATAL_REPORT_AT(where, -1);
}

}  // namespace yra
