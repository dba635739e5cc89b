#include <algorithm>
#include <cstdio>
#include <iterator>
#include <map>

#include "algutils/include/alg_log.h"
#include "algutils/src/inference/IInference.h"
#include "platform/novatek/startup.h"
#include "sdk/core/immortal.h"

namespace fyn {

namespace {

using Factories = std::map<std::string, IInferenceFactory *>;

Factories &s_inference_factories() {
  static yra::Immortal<Factories> factories;
  return *factories;
}

}  // namespace

IInferenceFactory::IInferenceFactory(const char *engineName) : name_(engineName) {
  printf("IInference::IInferenceFactory support inference %s.\n", engineName);
  const bool isNew = s_inference_factories().emplace(name_, this).second;
  if (!isNew) printf("IInferenceFactory: inference %s is Existed Already\n", engineName);
}

IInferenceFactory::~IInferenceFactory() {
  Factories &factories = s_inference_factories();
  const auto entry = factories.find(name_);
  if (entry != factories.end() && entry->second == this) factories.erase(entry);
}

std::unique_ptr<IInference> createInfernceEngine_u64(const std::string &engineName, const CreateParam &param) {
  const Factories &factories = s_inference_factories();
  const auto factory = factories.find(engineName);
  std::unique_ptr<IInference> engine = factory != factories.end() ? factory->second->create(param) : nullptr;
  if (!engine) {
    ALG_LOG_ERR("createInfernceEngine failed!!!!!!\n");
    ALG_LOG_ERR("pInference is null~~~~~~~~~~~~~!!!\n");
    return nullptr;
  }
  if (engine->get_create_status() != 0) {
    ALG_LOG_ERR("createInfernceEngine failed!!!!!!\n");
    return nullptr;
  }
  return engine;
}

uint32_t getInferEngineVersion(const std::string &engineName, fyn_engine_version_t *version) {
  constexpr uint32_t failure = -1;
  if (!version) return failure;
  uint32_t number = 0, innerCheck = 0;
  const char *text = nullptr;
  if (engineName != "zqcnn") kepo_get_platform_sdk_version(&number, &text, &innerCheck);
  if (!text) {
    ALG_LOG_ERR("getInferEngineVersion(%s) failed!!!!\n", engineName.c_str());
    return failure;
  }
  version->major_minor_patch = number;
  version->buf = text;
  return innerCheck == 1 ? FYN_VERSION_UNCHECKED : 0;
}

int getPlatformVersion() {
  ALG_LOG_ERR("getPlatformVersion failed!!!!\n");
  return -1;
}

}  // namespace fyn

int getInferEngineNames(const char **names, int max) {
  int count = 0;
  for (const auto &[name, factory] : fyn::s_inference_factories()) {
    if (!names || count >= max) break;
    names[count++] = name.c_str();
  }
  return count;
}

// By fyn_data_type_e.
static constexpr uint32_t kMatrixTypes[] = {KEPO_MATRIX_32F, KEPO_MATRIX_16F,     KEPO_MATRIX_8S, KEPO_MATRIX_32S,
                                            KEPO_MATRIX_8U,  KEPO_MATRIX_32S_Q12, KEPO_MATRIX_16S};
static_assert(std::size(kMatrixTypes) == FYN_DT_UNSUPPORTED);

int dt_infer2matrix(uint32_t infer_type, uint8_t fraction_bits) {
  if (infer_type >= FYN_DT_UNSUPPORTED) return -1;
  const uint32_t fraction = infer_type == FYN_DT_INT16 ? fraction_bits << 12 : 0;
  return static_cast<int>(kMatrixTypes[infer_type] | fraction);
}

uint32_t dt_matrix2infer(uint32_t matrix_type) {
  constexpr uint32_t baseAndChannels = 0xFFF;
  if ((matrix_type & baseAndChannels) == KEPO_MATRIX_16S) return FYN_DT_INT16;
  return std::find(std::begin(kMatrixTypes), std::end(kMatrixTypes), matrix_type) - kMatrixTypes;
}
