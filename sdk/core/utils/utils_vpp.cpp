#include "sdk/core/utils/utils_vpp.h"

#include "sdk/core/utils/front_end.h"

struct zqyra_utils_vpp_s : yra::FrontEndObject<zqyra_utils_vpp_ops_s> {};

const zqyra_utils_vpp_ops_s *yra::vppBackEnds[4] = {};

namespace {

yra::Module<zqyra_utils_vpp_s> module("Module_Vpp", "ZQYRA_SDK_Utils_VppPrintObjName");

// Sizes that have no side in common are the back end's to judge.
bool rotationFits(const uint32_t *source, const uint32_t *destination) {
  const uint32_t mode = source[7];
  const uint32_t width = source[0], height = source[1];
  const uint32_t outWidth = destination[0], outHeight = destination[1];
  const bool related = (outHeight != 0 && height == outWidth) || (outWidth != 0 && height == outHeight);
  if (mode == 0 || !related) return true;
  switch (mode) {
    case 1:
    case 2:
    case 4:
      return outWidth == width && outHeight == height;
    case 3:
    case 5:
    case 6:
    case 7:
      return outWidth == height && outHeight == width;
    default:
      LOG_ERR_AT((yra::Where{"ZQYRA_SDK_Utils_Vpp_ProcessCheck", __LINE__}), "UnSupport rotate mode:%d\n", mode);
      return false;
  }
}

}  // namespace

int ZQYRA_SDK_Utils_Vpp_Init(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Utils_VppDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Utils_Vpp_GetFunc(uint32_t type, const zqyra_utils_vpp_ops_s **out) {
  if (!out || type >= std::size(yra::vppBackEnds)) return FATAL_REPORT(-1);
  *out = yra::vppBackEnds[type];
  return type == 0 || *out ? 0 : -1;
}

int ZQYRA_SDK_Utils_Vpp_Create(zqyra_utils_vpp_s **out, const void *record) {
  return yra::createFrontEnd(module, "vpp", out, record, YRA_HERE, ZQYRA_SDK_Utils_Vpp_GetFunc,
                             [](const zqyra_utils_vpp_ops_s &) {});
}

int ZQYRA_SDK_Utils_Vpp_Process(zqyra_utils_vpp_s *vpp, int32_t inNums, const uint32_t *source,
                                const uint32_t *destination) {
  if (!source || !destination) return FATAL_REPORT(-1);
  if (inNums <= 0) {
    LOG_ERR("inNums Can't be 0!\n");
    return FATAL_REPORT(-1);
  }
  if (inNums == 1 && !rotationFits(source, destination)) {
    return FATAL_REPORT_AT((yra::Where{"ZQYRA_SDK_Utils_Vpp_ProcessCheck", __LINE__}), -1);
  }
  const zqyra_utils_vpp_request_s request{inNums, source, destination};
  return yra::callBackEnd(vpp, YRA_HERE,
                          [&](const auto &ops, void *context) { return ops.process(context, &request); });
}

int ZQYRA_SDK_Utils_Vpp_CutImage(zqyra_utils_vpp_s *vpp, void *a, void *b, void *c, void *d) {
  return yra::callBackEnd(vpp, YRA_HERE,
                          [&](const auto &ops, void *context) { return ops.cutImage(context, a, b, c, d); });
}

int ZQYRA_SDK_Utils_Vpp_ReleaseDstImage(zqyra_utils_vpp_s *vpp, void *a, void *b) {
  return yra::callBackEnd(vpp, YRA_HERE,
                          [&](const auto &ops, void *context) { return ops.releaseDstImage(context, a, b); });
}

int ZQYRA_SDK_Utils_Vpp_Delete(zqyra_utils_vpp_s *vpp) {
  if (!vpp) return FATAL_REPORT(-1);
  module.remove(vpp);
  yra::heapDelete(vpp);
  LOG_WARN("FIXME!\n");
  return -1;
}
