/*
 * Writes refusals and failed calls to the log when the tag's level lets errors through. Statuses
 * are handed back, so that the macros of log.h can return them. A refused model is also noted as a
 * load fault, which endLoading picks up when loading has failed.
 */
#include "models/src/common/log.h"

#include "sdk/core/load_fault.h"

namespace yra::models {

namespace {

bool logsErrors(const char *tag) {
  return ZQYRA_ALG_Log_GetModuleLevel(tag) >= ZQYRA_ALG_LOG_ERROR;
}

}  // namespace

void logRefusal(const char *tag, int line, const char *condition, const char *message) {
  if (logsErrors(tag))
    ZQYRA_ALG_Log_Print(tag, "Error", "File", line, "function", " %s failed. %s\n", condition, message);
}

// Positive statuses pass unlogged, whereas endLoading takes anything but 0 for a failure.
int logged(const char *tag, int line, const char *call, int status) {
  if (status < 0 && logsErrors(tag)) {
    ZQYRA_ALG_Log_Print(tag, "Error", "File", line, "function", "%s return error! code:%d\n", call, status);
  }
  return status;
}

int refuseModel(const char *tag, int line, const char *key, const char *message) {
  logRefusal(tag, line, key, message);
  noteLoadFault("%s: %s", key, message);
  return DROV_REFUSED;
}

int endLoading(const char *tag, int status) {
  if (const LoadFault fault = loadFault(); status != 0 && fault)
    DROV_LOG(tag, ZQYRA_ALG_LOG_ERROR, "Error", "cannot load the model: %s\n", fault.text);
  return status;
}

void logException(const char *what) {
  logRefusal("drov_ox", __LINE__, "call", what);
}

}  // namespace yra::models
