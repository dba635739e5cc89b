#include "sdk/handle/algorithms.h"

#include <cstring>
#include <initializer_list>

#include "sdk/handle/log.h"

#define DEFAULT_INITIALISER(name, desc)                                            \
  __attribute__((weak)) int ZQYRA_SDK_Init_##desc##_Desc(zqyra_sdk_alg_desc_s *) { \
    return OPU_WARN("%s is unimplemented, this is its weak symbol!", __func__), 0; \
  }
OPU_ALGORITHMS(DEFAULT_INITIALISER)

namespace yra::opu {

namespace {

struct zqyra_opu_alg_entry_s {
  const char *name;
  const char *publicName;
  int (*initDesc)(zqyra_sdk_alg_desc_s *desc);
  int (*postProc)(zqyra_sdk_metabuf_list_s *list);
};

#define ENTRY(name, desc) {"OPU_ALGID_" #name, "ZQYRA_KMT_ALGID_" #name, ZQYRA_SDK_Init_##desc##_Desc, nullptr},
constexpr zqyra_opu_alg_entry_s kAlgorithms[OPU_ALGID_COUNT] = {{"0", "0", nullptr, nullptr}, OPU_ALGORITHMS(ENTRY)};

const zqyra_opu_alg_entry_s *ZQYRA_OPU_GetContainerAlgDesc(uint32_t algId) {
  if (algId == OPU_ALGID_NONE || algId >= OPU_ALGID_COUNT) return OPU_FAIL(nullptr, "alg id(%d) is invalid", algId);
  return &kAlgorithms[algId];
}

}  // namespace

AlgMask ZQYRA_OPU_SetFuncMsk(const AlgMask &attached, uint64_t funcMask) {
  if (funcMask == 0) return attached;
  AlgMask mask = AlgMask::only(OPU_ALGID_MOTION_DETECTION);
  if (funcMask & ZQYRA_KMT_FUNC_DETECTION) {
    for (const AlgId id :
         {OPU_ALGID_OD, OPU_ALGID_OT, OPU_ALGID_OD_YRA_CNN, OPU_ALGID_OT_YRA_CNN, OPU_ALGID_OD_CNN_MOV})
      mask.switchOn(id);
  }
  if (funcMask & ZQYRA_KMT_FUNC_SCENE_ANALYSIS) mask.switchOn(OPU_ALGID_FAOA).switchOn(OPU_ALGID_TBA);
  for (int i = 0; i < 4; ++i) mask.words[i] |= attached.words[i];
  return mask;
}

int ZQYRA_OPU_GetAlgDesc(uint32_t algId, zqyra_sdk_alg_desc_s *desc) {
  if (!desc) return OPU_FAIL(kFailed, "Input pAlgDesc is null");
  if (algId >= OPU_ALGID_COUNT) return OPU_FAIL(kFailed, "Input algID(%d) is outof range", algId);
  const zqyra_opu_alg_entry_s *const entry = ZQYRA_OPU_GetContainerAlgDesc(algId);
  if (!entry) return OPU_FAIL(kBadParam, "Get algID(%d) alg desc failed", algId);
  const uint32_t resCount = desc->resCount;
  const int status = entry->initDesc(desc);
  if (resCount != 0) desc->resCount = resCount;
  desc->postProc = entry->postProc;
  return status;
}

bool hasModule(uint32_t algId) {
  zqyra_sdk_alg_desc_s desc{};
  ZQYRA_OPU_GetAlgDesc(algId, &desc);
  return desc.Create && desc.Delete && desc.Process;
}

const char *publicNameOf(uint32_t algId) {
  return kAlgorithms[algId].publicName;
}

int ZQYRA_OPU_GetAlgIdByName(const char *name, uint32_t *algId) {
  if (!name || !algId)
    return OPU_FAIL(kBadParam, "parameter pAlgName(%p) or pAlgID(%p) is null", ptr(name), ptr(algId));
  for (uint32_t id = 0; id < OPU_ALGID_COUNT; ++id) {
    if (strcmp(name, kAlgorithms[id].name) == 0 || strcmp(name, kAlgorithms[id].publicName) == 0) return *algId = id, 0;
  }
  return OPU_FAIL(kBadParam, "Can't search algName(%s)", name);
}

}  // namespace yra::opu
