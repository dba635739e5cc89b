// Configuration objects: an ini file, read once, whose items are asked for by section and key.
#pragma once

#include <cstdint>

extern "C" {

typedef struct zqyra_utils_cfg_s zqyra_utils_cfg_s;

struct zqyra_utils_cfg_prm_s {
  const char *cfgFile;
  uint64_t reserved[7];
};

enum zqyra_utils_cfg_item_type_e : uint32_t {
  ZQYRA_UTILS_CFG_I32 = 0,
  ZQYRA_UTILS_CFG_STRING = 1,
  ZQYRA_UTILS_CFG_I64 = 2,
};

struct zqyra_utils_cfg_item_s {
  const char *section;  // the first section counts whose name begins so; names are in lower case
  const char *key;      // in any case
  uint32_t type;
  union {
    int32_t i32;         // decimal, 0x hexadecimal or 0 octal in the file; -1: not found
    const char *string;  // valid as long as the object; null: not found
    int64_t i64;         // as i32
  } value;
};

int ZQYRA_SDK_Utils_Cfg_Init(void);
int ZQYRA_SDK_Utils_Cfg_DeInit(void);
int ZQYRA_SDK_Utils_Cfg_Create(zqyra_utils_cfg_s **out, const zqyra_utils_cfg_prm_s *prm);
// -1 when the item is missing; a number that reads as -1 can't be told from that.
int ZQYRA_SDK_Utils_Cfg_Get(zqyra_utils_cfg_s *cfg, zqyra_utils_cfg_item_s *item);
int ZQYRA_SDK_Utils_Cfg_Delete(zqyra_utils_cfg_s *cfg);

}  // extern "C"
