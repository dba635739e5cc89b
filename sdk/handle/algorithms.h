// The sixteen algorithms that a pipeline file can name, and the masks that switch them off.
#pragma once

#include <cstdint>

#include "sdk/pipeline/algorithm.h"

// One row for each algorithm, in the order of the ids from 1: its name and that of its descriptor's initialiser.
// The library has a module for OD_YRA_CNN alone; a module for another one defines that one's initialiser, which
// replaces the default.
#define OPU_ALGORITHMS(ROW)     \
  ROW(OD, OD)                   \
  ROW(OT, OT)                   \
  ROW(FAOA, FAOA)               \
  ROW(OD_YRA_CNN, OD_YRA_CNN)   \
  ROW(OT_YRA_CNN, OT_YRA_CNN)   \
  ROW(OD_CNN_MOV, OD_CNN_MOV)   \
  ROW(MOTION_DETECTION, MD)     \
  ROW(TBA, TBA)                 \
  ROW(OD_TEXT, OD_TEXT)         \
  ROW(VPD, VPD)                 \
  ROW(VPR, VPR)                 \
  ROW(RVFUSION, RVFusion)       \
  ROW(TR_KMT, TR_KMT)           \
  ROW(COMMON_VOTE, Common_Vote) \
  ROW(OBJECT_MEASURE, MEASURE)  \
  ROW(CBIR_P, CBIR_P)

#define OPU_DECLARE_INITIALISER(name, desc) extern "C" int ZQYRA_SDK_Init_##desc##_Desc(zqyra_sdk_alg_desc_s *);
OPU_ALGORITHMS(OPU_DECLARE_INITIALISER)
#undef OPU_DECLARE_INITIALISER

namespace yra::opu {

#define OPU_ID(name, desc) OPU_ALGID_##name,
enum AlgId : uint32_t { OPU_ALGID_NONE, OPU_ALGORITHMS(OPU_ID) OPU_ALGID_COUNT };
#undef OPU_ID

// A set bit switches its algorithm off.
struct AlgMask {
  uint64_t words[4];

  static AlgMask allOff() { return {{~0ull, ~0ull, ~0ull, ~0ull}}; }
  static AlgMask only(uint32_t id) { return allOff().switchOn(id); }

  bool isOn(uint32_t id) const { return !(words[id / 64] >> id % 64 & 1); }
  AlgMask &switchOn(uint32_t id) { return words[id / 64] &= ~(1ull << id % 64), *this; }
};

// What is left of the attached algorithms under a function mask.
AlgMask ZQYRA_OPU_SetFuncMsk(const AlgMask &attached, uint64_t funcMask);

// For the reader of the pipeline file.
int ZQYRA_OPU_GetAlgDesc(uint32_t algId, zqyra_sdk_alg_desc_s *desc);
// Whether a module brings the algorithm, so that instances can be made.
bool hasModule(uint32_t algId);
const char *publicNameOf(uint32_t algId);
// Knows "ZQYRA_KMT_ALGID_..." and "OPU_ALGID_...".
int ZQYRA_OPU_GetAlgIdByName(const char *name, uint32_t *algId);

}  // namespace yra::opu
