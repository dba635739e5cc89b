// Where the model of an algorithm lies, by platform, inference engine and batch size.
#include "graph/src/utils/log.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "algutils/include/fyn_inference.h"
#include "graph/include/kepo_grv.h"
#include "sdk/core/env.h"

namespace {

struct Platform {
  int32_t type;
  const char *name;
  const char *engine;
};

// Of several rows of a type, that of a registered engine holds.
constexpr Platform kPlatforms[] = {
    {0, "x86", "zqcnn"},  {1, "x86", "zqcnn"}, {1, "x86", "npu"},
    {45, "arm", "zqcnn"}, {45, "arm", "npu"},  {PLATFORM_TYPE, "nt98539", "npu"},
};

// names has to be declared before count: members are initialised in that order, and the call that
// sets count also fills names. The other way round, the names would be wiped afterwards.
struct Engines {
  const char *names[3] = {};
  int count = FYN_GetInferEngineNames(names, 3);

  bool has(const char *name) const {
    return std::any_of(names, names + count, [=](const char *each) { return strcmp(each, name) == 0; });
  }
};

const Platform *findPlatform(int32_t type, const Engines &engines) {
  // These types have a row for each of several engines, so the engine has to decide: type 45 with
  // npu alone registered gives the second arm row. For other types the first row of the type
  // holds, whatever is registered.
  const bool byEngine = type == 1 || type == 45;
  const auto row = std::find_if(std::begin(kPlatforms), std::end(kPlatforms), [&](const Platform &each) {
    return each.type == type && (!byEngine || engines.has(each.engine));
  });
  return row == std::end(kPlatforms) ? nullptr : row;
}

void printPlatforms(const Engines &engines) {
  for (int i = 0; i < engines.count; ++i) printf("=====>  engine_name[%d]:%s\n", i, engines.names[i]);
  int i = 0;
  for (const Platform &row : kPlatforms) {
    printf("=====>  suffix_name[%d] platform_type:%d platform_name:%s engine_name:%s\n", i++, row.type, row.name,
           row.engine);
  }
}

int32_t writePath(yra::Where where, const char *model_dir, const char *alg_name, char *model_path, uint32_t len,
                  const kepo_grv_platform_config_t &config) {
  const Engines engines;
  // For these two types exactly one engine must be registered; none is refused just as two are.
  if ((config.platform_type == 0 || config.platform_type == 1) && engines.count != 1) {
    ALG_LOG_ERR_AT(
        where, "For platform none type(x86 windows/linux), one engine should be used simultaneously, please check!\n");
    return -1;
  }
  // Type 10 shares the row of type 9.
  const int32_t type = config.platform_type == 10 ? 9 : config.platform_type;
  const Platform *const platform = findPlatform(type, engines);
  if (!platform) {
    ALG_LOG_ERR_AT(
        where,
        "platform %d is not supported, PLATFORM_TYPE:%d, engine_number:%d, array_size:%d, please update grv lib\n!\n",
        type, PLATFORM_TYPE, engines.count, static_cast<int>(std::size(kPlatforms)));
    printPlatforms(engines);
    return -1;
  }
  // What does not fit is cut two bytes before the end.
  const std::string name = yra::env::get("GRV_CUSTOM_DYNASTY").value_or(platform->name);
  // The result for directory m, algorithm a, type 45, engine npu and batch size 2 is
  // m/a_arm_npu-2.grv, 17 characters. GRV_CUSTOM_DYNASTY, if set, replaces the platform's part,
  // here arm, but not the engine's.
  const int length = snprintf(model_path, len - 1, "%s/%s_%s_%s-%d.grv", model_dir, alg_name, name.c_str(),
                              platform->engine, config.batch_size);
  // With len 1 snprintf is given no room and writes nothing, so this line is what ends the string.
  model_path[len - 1] = 0;
  // One byte for the closing zero and one that stays spare: the 17 characters above need len 19.
  // Counted in 64 bits, so the sum cannot overflow.
  const int64_t needed = int64_t{length} + 2;
  if (length >= 0 && needed <= len) return KEPO_GRV_SOK;
  ALG_LOG_ERR_AT(where, "model_path need %d bytes while len(%d) is too short\n!\n", static_cast<int>(needed), len);
  return -1;
}

}  // namespace

int32_t KEPO_GRV_Utils_GetModelPath(const char *model_dir, const char *alg_name, char *model_path, uint32_t len,
                                    const kepo_grv_platform_config_t *pplatform_config) {
  GRV_CHECK_NOT_NULL(model_dir);
  GRV_CHECK_NOT_NULL(alg_name);
  GRV_CHECK_NOT_NULL(model_path);
  GRV_CHECK_NOT_NULL(pplatform_config);
  // len - 1 is used as a size and an index, and would wrap round for 0.
  GRV_CHECK(len > 0);
  // Taken here and handed down, so that the log lines of writePath carry this place.
  const yra::Where where = YRA_HERE;
  return KEPO::GRV::guarded([&] { return writePath(where, model_dir, alg_name, model_path, len, *pplatform_config); });
}
