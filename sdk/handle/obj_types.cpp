/*
 * Translates object types and track states between the algorithms' numbers and the application's,
 * through fixed tables or through a map loaded from JSON. The loaded map exists once per process:
 * it is parsed into scratch tables, published under the configuration lock, and then read without
 * a lock by the two functions handed out. Stopping the library frees the map, so no conversion may
 * be running at that time.
 */
#include "sdk/handle/obj_types.h"

#include <atomic>
#include <utility>

#include "sdk/core/heap.h"
#include "sdk/handle/library.h"
#include "sdk/handle/log.h"
#include "sdk/pipeline/detection/region_filter.h"
#include "sdk/pipeline/objtype_map.h"

namespace yra::opu {

// A conversion reads one word, so one that meets a load gets the old answer or the new.
struct ObjTypeMaps {
  using Table = std::atomic<uint32_t>[ZQYRA_SDK_OBJ_MAP_KEYS];
  // Each is indexed by the number that it converts from.
  Table appToAlg, algToApp;
};

namespace {

// The member pointer picks the direction. Without a map the answer is 0; a type beyond the table
// comes back unchanged.
uint32_t convert(ObjTypeMaps::Table ObjTypeMaps::*table, uint32_t type, Where where) {
  const ObjTypeMaps *const maps = ZQYRA_OPU_GetGlobal().objTypeMaps;
  if (!maps) return OPU_FAIL_AT(where, 0, "Please check if get convert func correctly");
  return type < ZQYRA_SDK_OBJ_MAP_KEYS ? (maps->*table)[type].load(std::memory_order_relaxed) : type;
}

uint32_t ZQYRA_OPU_UpdateAlgorithm_ObjTypeProAppToAlg(void *, uint32_t type) {
  return convert(&ObjTypeMaps::appToAlg, type, YRA_HERE);
}

uint32_t ZQYRA_OPU_UpdateAlgorithm_ObjTypeAlgToProApp(void *, uint32_t type) {
  return convert(&ObjTypeMaps::algToApp, type, YRA_HERE);
}

// A later load overwrites the existing tables in place, since readers hold no lock and might still
// be using them. A new block is filled before its pointer is stored, so no reader sees it empty.
int publish(const uint32_t *appToAlg, const uint32_t *algToApp) {
  zqyra_opu_global_s &global = ZQYRA_OPU_GetGlobal();
  const OsaLock guard(global.cfgLock);
  ObjTypeMaps *const maps = global.objTypeMaps ? global.objTypeMaps.load() : heapNew<ObjTypeMaps>();
  if (!maps) return kFailed;
  for (uint32_t type = 0; type < ZQYRA_SDK_OBJ_MAP_KEYS; ++type) {
    maps->appToAlg[type].store(appToAlg[type], std::memory_order_relaxed);
    maps->algToApp[type].store(algToApp[type], std::memory_order_relaxed);
  }
  global.objTypeMaps = maps;
  return 0;
}

}  // namespace

uint32_t ZQYRA_OPU_Result_ConvObjType(uint32_t algType) {
  return pipeline::resultObjectType(algType);
}

// Searches for the type whose forward conversion gives appType, so the two directions can't drift
// apart. The first match wins.
uint32_t ZQYRA_OPU_ConvAppObjType(int32_t appType) {
  // An application can hand in these types; each comes back in a result as the number that it went in with.
  static constexpr uint8_t kAlgTypes[] = {1,  2,  3,  4,  6,  7,  8,  9,  10, 11, 12, 13,  14,  15,  16, 17,
                                          18, 19, 20, 21, 22, 23, 25, 26, 27, 52, 72, 108, 192, 203, 204};
  for (const uint32_t algType : kAlgTypes)
    if (ZQYRA_OPU_Result_ConvObjType(algType) == static_cast<uint32_t>(appType)) return algType;
  return 0;
}

// Swaps 3 and 4 and keeps 1 and 2, so applying it twice gives the state back: 3 becomes 4, then 3.
uint32_t ZQYRA_OPU_ConvObjState(int32_t state) {
  static constexpr uint32_t kStates[] = {1, 2, 4, 3};
  return state >= 1 && state <= 4 ? kStates[state - 1] : 0;
}

// A missing file name or a file without a valid map still answers 0, so callers must test the two
// function pointers, which are set only after a successful publish.
int ZQYRA_OPU_UpdateAlgorithm_GetAppObjConvertFunc(zqyra_kmt_obj_convert_t &set) {
  set.app_to_alg = set.alg_to_app = nullptr;
  if (!set.obj_map_file) return OPU_WARN("Both obj map file in parameter and config file is null, please check"), 0;
  const HeapArray<uint32_t> tables = heapArray<uint32_t>(2 * ZQYRA_SDK_OBJ_MAP_KEYS);
  if (!tables) return kFailed;
  uint32_t *const appToAlg = &tables[0], *const algToApp = &tables[ZQYRA_SDK_OBJ_MAP_KEYS];
  uint32_t pairs = 0;
  if (ZQYRA_SDK_ParseAppObjMapJson(set.obj_map_file, appToAlg, algToApp, &pairs, set.pro_app_type) != 0)
    return OPU_FAIL(0, "No valid obj map in json %s", set.obj_map_file);
  if (const int status = publish(appToAlg, algToApp)) return status;
  set.app_to_alg = ZQYRA_OPU_UpdateAlgorithm_ObjTypeProAppToAlg;
  set.alg_to_app = ZQYRA_OPU_UpdateAlgorithm_ObjTypeAlgToProApp;
  return 0;
}

void freeObjTypeMaps() {
  heapDelete(ZQYRA_OPU_GetGlobal().objTypeMaps.exchange(nullptr));
}

}  // namespace yra::opu
