#include "sdk/core/utils/utils_cfg.h"

#include <iniparser.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "sdk/core/heap.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils_log.h"

namespace {

constexpr uint32_t kMagic = 0x20180919;

struct DictionaryDeleter {
  void operator()(dictionary *items) const { iniparser_freedict(items); }
};
using Dictionary = std::unique_ptr<dictionary, DictionaryDeleter>;

}  // namespace

struct zqyra_utils_cfg_s {
  uint32_t magic = kMagic;
  zqyra_osa_mutex_obj_s *lock = nullptr;
  Dictionary items;
  char itemName[512] = {};  // the last one asked for
};

namespace {

bool isValid(const zqyra_utils_cfg_s *cfg, yra::Where where) {
  if (cfg && cfg->magic == kMagic) return true;
  LOG_ERR_AT(where, "Invalid hndl\n");
  return false;
}

// The first one whose name begins with the text; null when there is none.
const char *findSection(const dictionary *items, int sections, const char *text) {
  for (int i = 0; i < sections; ++i) {
    const char *const section = iniparser_getsecname(items, i);
    if (strncmp(section, text, strlen(text)) == 0) return section;
  }
  return nullptr;
}

// The text of an item; null when it is missing.
const char *findText(zqyra_utils_cfg_s &cfg, const char *section, const char *key) {
  const size_t needed = snprintf(cfg.itemName, sizeof cfg.itemName, "%s:%s", section, key);
  return needed < sizeof cfg.itemName ? iniparser_getstring(cfg.items.get(), cfg.itemName, nullptr) : nullptr;
}

int readValue(const char *text, zqyra_utils_cfg_item_s &item) {
  if (item.type == ZQYRA_UTILS_CFG_STRING) {
    item.value.string = text;
    return text ? 0 : -1;
  }
  const int64_t number = text ? strtoll(text, nullptr, 0) : -1;
  if (item.type == ZQYRA_UTILS_CFG_I64) {
    item.value.i64 = number;
    return number == -1 ? -1 : 0;
  }
  item.value.i32 = static_cast<int32_t>(number);
  return item.value.i32 == -1 ? -1 : 0;
}

}  // namespace

int ZQYRA_SDK_Utils_Cfg_Init(void) {
  LOG_WARN("Do nothing!\n");
  return 0;
}

int ZQYRA_SDK_Utils_Cfg_DeInit(void) {
  LOG_WARN("Do nothing!\n");
  return 0;
}

int ZQYRA_SDK_Utils_Cfg_Create(zqyra_utils_cfg_s **out, const zqyra_utils_cfg_prm_s *prm) {
  if (!out) return FATAL_REPORT(-1);
  *out = nullptr;
  if (!prm) {
    LOG_ERR("prm is null!\n");
    return -1;
  }
  if (!prm->cfgFile) {
    LOG_ERR("cfgFile is null!\n");
    return -1;
  }
  LOG_INFO("cfgFile:%s\n", prm->cfgFile);
  Dictionary items(iniparser_load(prm->cfgFile));
  if (!items) {
    LOG_ERR("Can't load cfgFile:%s\n", prm->cfgFile);
    return -1;
  }

  yra::HeapPtr<zqyra_utils_cfg_s> cfg(yra::heapNew<zqyra_utils_cfg_s>());
  if (!cfg) return FATAL_REPORT(-1);
  zqyra_osa_mutex_prm_s lock{};
  snprintf(lock.name, sizeof lock.name, "cfg_%s", prm->cfgFile);
  lock.statFlag = 1;
  const int status = ZQYRA_SDK_Osa_MutexCreate(&cfg->lock, &lock);
  if (status != 0) return FATAL_REPORT(status);
  cfg->items = std::move(items);
  *out = cfg.release();
  return 0;
}

int ZQYRA_SDK_Utils_Cfg_Get(zqyra_utils_cfg_s *cfg, zqyra_utils_cfg_item_s *item) {
  if (!isValid(cfg, YRA_HERE)) return -1;
  if (!item || !item->section || !item->key) return FATAL_REPORT(-1);
  const bool knownType = item->type <= ZQYRA_UTILS_CFG_I64;
  int sections = 0;
  const char *section = nullptr;
  int result = -1;
  {
    const yra::OsaLock guard(cfg->lock);
    sections = iniparser_getnsec(cfg->items.get());
    section = findSection(cfg->items.get(), sections, item->section);
    if (knownType) result = readValue(section ? findText(*cfg, section, item->key) : nullptr, *item);
  }
  if (sections <= 0) LOG_WARN("cfgFile sectNum is 0\n");
  if (section && !knownType) LOG_ERR("invalid item_type:%d\n", item->type);
  return result;
}

int ZQYRA_SDK_Utils_Cfg_Delete(zqyra_utils_cfg_s *cfg) {
  if (!isValid(cfg, YRA_HERE)) return -1;
  {
    const yra::OsaLock guard(cfg->lock);
    cfg->items.reset();
  }
  const int status = ZQYRA_SDK_Osa_MutexDelete(cfg->lock);
  if (status != 0) return FATAL_REPORT(status);
  cfg->magic = 0;
  yra::heapDelete(cfg);
  return 0;
}
