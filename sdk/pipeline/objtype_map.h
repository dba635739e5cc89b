// The object-type map file, which pairs the algorithms' object types with an application's own numbers.
//
//   {"ObjTypeMap": [{"Key": 1, "Type": "body", "Label": "person",
//                    "Alias": [{"AppType": "KMT", "AppKey": 7, "AppLabel": "human"}]}]}
#pragma once

#include <cstdint>

enum : uint32_t { ZQYRA_SDK_OBJ_MAP_KEYS = 65536 };

extern "C" {

// Fills two zeroed tables of ZQYRA_SDK_OBJ_MAP_KEYS words from each entry's first alias whose "AppType" begins with
// pro_app_type. An entry with a value of the wrong type or range is named in the log and passed over.
// -1: JSON without "ObjTypeMap"; -2: a null argument, no such file, no JSON, or not one valid pair.
int ZQYRA_SDK_ParseAppObjMapJson(const char *obj_map_file, uint32_t *app_to_alg, uint32_t *alg_to_app,
                                 uint32_t *valid_obj_map_num, const char *pro_app_type);

}  // extern "C"
