#include "sdk/core/utils/utils_vio.h"

#include "sdk/core/utils/front_end.h"

struct zqyra_utils_vio_s : yra::FrontEndObject<zqyra_utils_vio_ops_s> {};

const zqyra_utils_vio_ops_s *yra::vioBackEnds[2] = {};

namespace {
yra::Module<zqyra_utils_vio_s> module("Module_Vio", "ZQYRA_SDK_Utils_VioPrintObjName");
}

int ZQYRA_SDK_Utils_Vio_Init(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Utils_VioDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Utils_Vio_GetFunc(uint32_t type, const zqyra_utils_vio_ops_s **out) {
  if (!out || type >= std::size(yra::vioBackEnds)) return FATAL_REPORT(-1);
  *out = yra::vioBackEnds[type];
  return 0;
}

int ZQYRA_SDK_Utils_Vio_Create(zqyra_utils_vio_s **out, const void *record) {
  return yra::createFrontEnd(module, "vio", out, record, YRA_HERE, ZQYRA_SDK_Utils_Vio_GetFunc,
                             [](const zqyra_utils_vio_ops_s &ops) { ops.deinit(); });
}

int ZQYRA_SDK_Utils_Vio_Config(zqyra_utils_vio_s *vio, void *configuration) {
  return yra::callBackEnd(vio, YRA_HERE,
                          [&](const auto &ops, void *context) { return ops.config(context, configuration); });
}

int ZQYRA_SDK_Utils_Vio_SendFrame(zqyra_utils_vio_s *vio, void *frame) {
  return yra::callBackEnd(vio, YRA_HERE, [&](const auto &ops, void *context) { return ops.sendFrame(context, frame); });
}

int ZQYRA_SDK_Utils_Vio_Delete(zqyra_utils_vio_s *vio) {
  if (!vio) return FATAL_REPORT(-1);
  module.remove(vio);
  yra::callBackEnd(vio, YRA_HERE, [](const auto &ops, void *context) { return ops.destroy(context); });
  yra::callBackEnd(vio, YRA_HERE, [](const auto &ops, void *) { return ops.deinit(); });
  yra::heapDelete(vio);
  LOG_WARN("FIXME!\n");
  return -1;
}
