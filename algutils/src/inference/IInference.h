// What an inference engine is, and how engines are made by name.
//
// A factory is a static object: it registers itself while the library is loaded and leaves with it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "algutils/include/fyn_inference.h"

namespace fyn {

// The engines' own record for op20.
struct OpRecord {
  uint8_t bytes[64];
};

// Operations with a body are optional. Those with a number mean what an engine makes of them.
class IInference {
 public:
  virtual ~IInference() = default;

  virtual void get_caps(NpuCaps *caps) = 0;
  virtual int run_inference(int batch) = 0;
  virtual void *op4(const std::string &name, uint32_t a) = 0;
  virtual int op5(const std::string &, uint64_t, uint32_t) { return -1; }
  virtual void *op6(const std::string &name, uint32_t a) = 0;
  virtual int fill_input_data(const std::string &name, const void *data, uint32_t size) = 0;
  virtual int op8(const std::string &name, uint64_t a) = 0;
  virtual int op9(uint64_t, uint64_t) { return 0; }
  virtual int op10(const std::string &, uint64_t, uint32_t) { return -1; }
  virtual void *op11(const std::string &, uint32_t, uint32_t) { return nullptr; }
  virtual void op12(uint64_t) {}
  virtual void *op13() { return nullptr; }
  virtual int op14() { return -1; }
  virtual int get_meminfo(uint32_t *, uint32_t) { return -1; }
  virtual int get_create_status() { return 0; }
  virtual void *op17(const std::string &, uint32_t, uint32_t) { return nullptr; }
  virtual int op18(const std::string &, uint64_t, uint32_t) { return -1; }
  virtual int op19(const std::string &, uint64_t, uint32_t, uint32_t) { return -1; }
  virtual int op20(const std::string &, void *, const OpRecord *, uint32_t, uint32_t) { return -1; }
  virtual kepo_matrix_t get_input_matrix(const std::string &) { return nullptr; }
  virtual kepo_matrix_t get_output_matrix(const std::string &) { return nullptr; }
  virtual int set_input_matrix(const std::string &, kepo_matrix_t) { return -1; }
  virtual int set_output_matrix(const std::string &, kepo_matrix_t) { return -1; }
  virtual int op25() { return -1; }
  virtual int op26() { return -1; }
  virtual int op27() { return -1; }
  virtual int get_meminfo_u64(uint64_t *, uint32_t) { return -1; }
  virtual int set_blob_dim0_diff(const std::string &) { return -1; }
  virtual int set_input_shape(const std::string &, const void *, uint32_t) { return -1; }
};

// The arguments of FYN_CreateInferEngine_u64 behind the engine's name.
struct CreateParam {
  uint32_t dev_type;
  uint32_t dev_id;
  uint32_t batch_size;
  uint64_t reserved0;
  uint64_t reserved1;
  const char *weights_file;
  const void *weights_data;
  uint64_t weights_size;
  uint32_t infer_dtype;
  const char *net_type;
  const fyn_infer_cfg_t *cfg;
};

class IInferenceFactory {
 public:
  // Of two factories with one name, the first is used.
  explicit IInferenceFactory(const char *engineName);
  virtual ~IInferenceFactory();
  IInferenceFactory(const IInferenceFactory &) = delete;
  IInferenceFactory &operator=(const IInferenceFactory &) = delete;

  // Null for parameters that no engine can have. An engine that failed to open its network tells by its status.
  virtual std::unique_ptr<IInference> create(const CreateParam &param) = 0;

 private:
  const std::string name_;
};

// Null when no factory has the name or the engine could not open its network.
std::unique_ptr<IInference> createInfernceEngine_u64(const std::string &engineName, const CreateParam &param);

uint32_t getInferEngineVersion(const std::string &engineName, fyn_engine_version_t *version);
int getPlatformVersion();

}  // namespace fyn
