// The plain functions. Each leads to an operation of the engine.
#include <cstring>
#include <type_traits>

#include "algutils/include/alg_log.h"
#include "algutils/src/inference/IInference.h"
#include "sdk/core/guard.h"

using fyn::IInference;

namespace {

void logException(const char *what) {
  ALG_LOG_ERR("Standard exception: %s\n", what);
}
constexpr yra::Guard guarded(logException);

// A name as callers hand it over; null is a name that nothing has.
struct Name {
  const char *text;
  operator std::string() const { return text ? text : ""; }
};

// Without an engine, and when the operation throws, the answer is -1 or null.
template <class Result, class... Params, class... Args>
Result call(IInference *engine, Result (IInference::*operation)(Params...), Args... args) {
  if (engine) return guarded([&] { return (engine->*operation)(args...); });
  if constexpr (std::is_pointer_v<Result>) return nullptr;
  if constexpr (std::is_same_v<Result, int>) return -1;
}

}  // namespace

void FYN_GetCaps(IInference *engine, NpuCaps *caps) {
  if (caps) call(engine, &IInference::get_caps, caps);
}

int FYN_RunInference(IInference *engine, int batch) {
  return call(engine, &IInference::run_inference, batch);
}

void *FYN_Op4(IInference *engine, const char *name, uint32_t a) {
  return call(engine, &IInference::op4, Name{name}, a);
}

int FYN_Op5(IInference *engine, const char *name, uint64_t a, uint32_t b) {
  return call(engine, &IInference::op5, Name{name}, a, b);
}

void *FYN_Op6(IInference *engine, const char *name, uint32_t a) {
  return call(engine, &IInference::op6, Name{name}, a);
}

void *FYN_Op17(IInference *engine, const char *name, uint32_t a, uint32_t b) {
  return call(engine, &IInference::op17, Name{name}, a, b);
}

int FYN_FillInputData(IInference *engine, const char *name, const void *data, uint32_t size) {
  return call(engine, &IInference::fill_input_data, Name{name}, data, size);
}

int FYN_Op19(IInference *engine, const char *name, uint64_t a, uint32_t b, uint32_t c) {
  return call(engine, &IInference::op19, Name{name}, a, b, c);
}

int FYN_Op20(IInference *engine, const char *name, void *p, const void *record, uint32_t a, uint32_t b) {
  if (!p || !record) return -1;
  fyn::OpRecord copy;
  memcpy(&copy, record, sizeof copy);
  return call(engine, &IInference::op20, Name{name}, p, &copy, a, b);
}

int FYN_Op8(IInference *engine, const char *name, uint64_t a) {
  return call(engine, &IInference::op8, Name{name}, a);
}

int FYN_Op18(IInference *engine, const char *name, uint64_t a, uint32_t b) {
  return call(engine, &IInference::op18, Name{name}, a, b);
}

int FYN_Op9(IInference *engine, uint64_t a, uint64_t b) {
  return call(engine, &IInference::op9, a, b);
}

int FYN_Op10(IInference *engine, const char *name, uint64_t a, uint32_t b) {
  return call(engine, &IInference::op10, Name{name}, a, b);
}

void *FYN_Op11(IInference *engine, const char *name, uint32_t a, uint32_t b) {
  return call(engine, &IInference::op11, Name{name}, a, b);
}

kepo_matrix_t FYN_GetInputMatrix(IInference *engine, const char *name) {
  return call(engine, &IInference::get_input_matrix, Name{name});
}

kepo_matrix_t FYN_GetOutputMatrix(IInference *engine, const char *name) {
  return call(engine, &IInference::get_output_matrix, Name{name});
}

int FYN_SetInputMatrix(IInference *engine, const char *name, kepo_matrix_t matrix) {
  return call(engine, &IInference::set_input_matrix, Name{name}, matrix);
}

int FYN_SetOutputMatrix(IInference *engine, const char *name, kepo_matrix_t matrix) {
  return call(engine, &IInference::set_output_matrix, Name{name}, matrix);
}

int FYN_SetInputShape(IInference *engine, const char *name, const void *shape, uint32_t count) {
  return call(engine, &IInference::set_input_shape, Name{name}, shape, count);
}

int FYN_SetBlobDim0Diff(IInference *engine, const char *name) {
  return call(engine, &IInference::set_blob_dim0_diff, Name{name});
}

void FYN_Op12(IInference *engine, uint64_t a) {
  return call(engine, &IInference::op12, a);
}

void *FYN_Op13(IInference *engine) {
  return call(engine, &IInference::op13);
}

int FYN_get_meminfo(IInference *engine, uint32_t *size, uint32_t type) {
  return call(engine, &IInference::get_meminfo, size, type);
}

int FYN_get_meminfo_u64(IInference *engine, uint64_t *size, uint32_t type) {
  return call(engine, &IInference::get_meminfo_u64, size, type);
}

IInference *FYN_CreateInferEngine_u64(const char *engine_name, uint32_t dev_type, uint32_t dev_id, uint32_t batch_size,
                                      uint64_t reserved0, uint64_t reserved1, const char *weights_file,
                                      const void *weights_data, uint64_t weights_size, uint32_t infer_dtype,
                                      const char *net_type, const fyn_infer_cfg_t *cfg) {
  const fyn::CreateParam param{dev_type,     dev_id,       batch_size,  reserved0, reserved1, weights_file,
                               weights_data, weights_size, infer_dtype, net_type,  cfg};
  return guarded([&] { return fyn::createInfernceEngine_u64(Name{engine_name}, param).release(); });
}

IInference *FYN_CreateInferEngine(const char *engine_name, uint32_t dev_type, uint32_t dev_id, uint32_t batch_size,
                                  uint64_t reserved0, uint64_t reserved1, const char *weights_file,
                                  const void *weights_data, uint32_t weights_size, uint32_t infer_dtype,
                                  const char *net_type, const fyn_infer_cfg_t *cfg) {
  return FYN_CreateInferEngine_u64(engine_name, dev_type, dev_id, batch_size, reserved0, reserved1, weights_file,
                                   weights_data, weights_size, infer_dtype, net_type, cfg);
}

void FYN_DestroyInferEngine(IInference *engine) {
  delete engine;
}

uint32_t FYN_GetInferEngineVersion(const char *engine_name, fyn_engine_version_t *version) {
  return fyn::getInferEngineVersion(Name{engine_name}, version);
}

int FYN_GetPlatformVersion(void) {
  return fyn::getPlatformVersion();
}

int FYN_ReturnOne(void) {
  return 1;
}

int FYN_GetInferEngineNames(const char **names, int max) {
  return getInferEngineNames(names, max);
}
