/*
 * Reads an object-type map and fills two lookup tables that mirror each other, one from the
 * application's key to the algorithm's and one back. Once the file is loaded, its entries are read
 * one at a time; each yields a pair or nothing, and one that yields nothing costs only itself. One
 * pair is enough for the result 0. The tables and the count belong to the caller, and slots that
 * no pair names are left as they were.
 */
#include "sdk/pipeline/log.h"

#include "sdk/pipeline/objtype_map.h"

#include "sdk/pipeline/json_members.h"

using namespace yra::pipeline;
using yra::Json;

namespace {

constexpr int kBadFile = -2;

struct Pair {
  uint32_t algKey;
  uint32_t appKey;
};

// Converts to an empty optional of whatever type the caller returns, so both readers can refuse an
// entry in one statement.
std::nullopt_t passOver(int entry, const char *key) {
  LOG_WARN("iObjMap:%d has an invalid \"%s\"\n", entry, key);
  return std::nullopt;
}

// The application's key, from the first alias of its type.
std::optional<uint32_t> readAliases(const std::vector<Json> &aliases, int entry, const char *appType) {
  for (int i = 0; i < static_cast<int>(aliases.size()); ++i) {
    JsonMembers members(aliases[i]);
    const char *type = "", *label = "";
    members.readText("AppType", type);
    if (members.badKey()) return passOver(entry, members.badKey());
    // Only the beginning is compared: "KMT" also takes "KMT2", and an empty appType takes the
    // first alias. The first match decides, so if its AppKey is unusable the entry is dropped
    // without trying the later aliases.
    if (strncmp(type, appType, strlen(appType)) != 0) continue;
    std::optional<uint32_t> key;
    members.read("AppKey", key, 0, UINT32_MAX);
    members.readText("AppLabel", label);
    if (!key || members.badKey()) return passOver(entry, key ? members.badKey() : "AppKey");
    LOG_INFO("iObjMap:%d, iAlgAlias:%d, App Key:%d, App type:%s, App label:%s\n", entry, i, *key, appType, label);
    return key;
  }
  return std::nullopt;
}

std::optional<Pair> readEntry(const Json &object, int entry, const char *appType) {
  JsonMembers members(object);
  std::optional<uint32_t> key;
  const char *type = "", *label = "";
  members.read("Key", key, 0, UINT32_MAX);
  members.readText("Type", type);
  members.readText("Label", label);
  const std::vector<Json> &aliases = members.array("Alias");
  if (!key || members.badKey()) return passOver(entry, key ? members.badKey() : "Key");
  LOG_INFO("iObjMap:%d: Alg Key:%d, Alg type:%s, Alg label:%s\n", entry, *key, type, label);
  if (aliases.empty()) LOG_WARN("No relative app obj to alg type %d/%s\n", *key, label);

  const std::optional<uint32_t> appKey = readAliases(aliases, entry, appType);
  if (!appKey) return std::nullopt;
  // Keys beyond the tables convert to themselves, and to nothing else.
  if (*key != *appKey && *appKey >= ZQYRA_SDK_OBJ_MAP_KEYS) return passOver(entry, "AppKey");
  // With tables of 65536 words, Key 70000 with AppKey 70000 passes, Key 70000 with AppKey 7 is
  // refused here, and Key 7 with AppKey 70000 by the test before.
  if (*key != *appKey && *key >= ZQYRA_SDK_OBJ_MAP_KEYS) return passOver(entry, "Key");
  return Pair{*key, *appKey};
}

int readMapFile(const char *path, uint32_t *appToAlg, uint32_t *algToApp, uint32_t &pairs, const char *appType) {
  Json file;
  const Json::Load loaded = file.load(path);
  if (loaded == Json::Load::kNoFile) LOG_ERR("Open obj_map_file file failed, path:%s\n", path);
  if (loaded == Json::Load::kNotJson) LOG_ERR("obj map file %s is not a valid json file\n", path);
  if (loaded != Json::Load::kDone) return kBadFile;
  const Json *const map = file.find("ObjTypeMap");
  if (!map) return REFUSE("obj map file %s has no ObjTypeMap\n", path);
  if (!map->isArray() || map->items().empty()) {
    LOG_WARN("No object map found in file %s \n", path);
    return kBadFile;
  }

  // Set only now, so a file refused above leaves the caller's count as it was.
  pairs = 0;
  for (int i = 0; i < static_cast<int>(map->items().size()); ++i) {
    const std::optional<Pair> pair = readEntry(map->items()[i], i, appType);
    if (!pair) continue;
    ++pairs;
    // Enough for both writes: when appKey is below the limit, readEntry has made sure that algKey
    // is too. An equal pair beyond the tables still counts as valid.
    if (pair->appKey >= ZQYRA_SDK_OBJ_MAP_KEYS) continue;
    // A later entry overwrites: with Key 1 and then Key 2 on AppKey 7, appToAlg[7] ends as 2,
    // while algToApp holds 7 for both.
    appToAlg[pair->appKey] = pair->algKey;
    algToApp[pair->algKey] = pair->appKey;
  }
  return pairs > 0 ? 0 : kBadFile;
}

}  // namespace

int ZQYRA_SDK_ParseAppObjMapJson(const char *obj_map_file, uint32_t *app_to_alg, uint32_t *alg_to_app,
                                 uint32_t *valid_obj_map_num, const char *pro_app_type) {
  if (!obj_map_file || !app_to_alg || !alg_to_app || !valid_obj_map_num || !pro_app_type) {
    LOG_ERR(
        "param obj_map_file(%p) or app_to_alg(%p) or alg_to_app(%p) or valid_obj_map_num(%p) or pro_app_type(%p) is "
        "null!\n",
        obj_map_file, app_to_alg, alg_to_app, valid_obj_map_num, pro_app_type);
    return kBadFile;
  }
  LOG_WARN("obj_map_file path:%s\n", obj_map_file);
  return guarded([&] { return readMapFile(obj_map_file, app_to_alg, alg_to_app, *valid_obj_map_num, pro_app_type); });
}
