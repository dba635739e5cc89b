// The engine "npu": a network on the chip's NPU.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "algutils/src/inference/IInference.h"
#include "algutils/src/inference/InferenceUtils.h"
#include "algutils/src/inference/fyn_inference_matrix.h"
#include "platform/novatek/npu_net.h"

namespace fyn {

// A blob as the network tells of it. Shape and stride have four entries in the order of the layout.
struct NpuTensorDesc {
  uint32_t layout;
  uint32_t dtype;
  uint32_t cs;  // zqyra_colorspace_e; of outputs none
  std::vector<uint32_t> shape;
  std::vector<uint32_t> stride;
  uint64_t pa;
  void *va;
};

class NPUInference : public IInference, public InferenceUtils {
 public:
  // get_create_status tells whether the network is open.
  explicit NPUInference(const CreateParam &param);
  ~NPUInference() override;

  int get_create_status() override;
  void get_caps(NpuCaps *caps) override;
  int run_inference(int batch) override;
  int get_meminfo(uint32_t *size, uint32_t type) override;
  kepo_matrix_t get_input_matrix(const std::string &name) override;
  kepo_matrix_t get_output_matrix(const std::string &name) override;
  int set_input_matrix(const std::string &name, kepo_matrix_t matrix) override;
  int set_output_matrix(const std::string &name, kepo_matrix_t matrix) override;
  int get_blob_qvalue(const std::string &name, int32_t *q) const { return net_->get_blob_qvalue(name, q); }

  void *op4(const std::string &, uint32_t) override { return nullptr; }
  void *op6(const std::string &, uint32_t) override { return nullptr; }
  int fill_input_data(const std::string &, const void *, uint32_t) override { return -1; }
  int op8(const std::string &, uint64_t) override { return -1; }

 private:
  using Tensors = std::map<std::string, NpuTensorDesc>;

  int open(const CreateParam &param);
  int describe(nvt::Side side, const std::string &name);
  // The blob and its dimensions; null when there is no such blob, after the given line in the log, or it has no memory.
  const NpuTensorDesc *find(const Tensors &tensors, const std::string &name, const char *unknown,
                            InferDims &dims) const;
  void printNames() const;

  char name_[16] = {};  // the model's, for the log
  int status_ = 0;
  NovaNpuNet net_;
  NpuCaps caps_{};
  Tensors inputs_;
  Tensors outputs_;
};

// The dimensions of a blob; -1 for an unknown layout.
int fill_dim(const NpuTensorDesc &tensor, InferDims &dims);

}  // namespace fyn
