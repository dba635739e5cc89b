#include "algutils/src/inference/novanpu_v2/inference_novanpu_v2.h"

#include <cstdio>
#include <cstring>
#include <set>

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_matrix.h"
#include "sdk/core/immortal.h"

namespace fyn {

namespace {

class NPUInferenceFactory : public IInferenceFactory {
 public:
  NPUInferenceFactory() : IInferenceFactory("npu") {}

  std::unique_ptr<IInference> create(const CreateParam &param) override {
    if (param.weights_size > UINT32_MAX) {
      printf("IInference: %s not support weights_size: %llu.\n", "npu",
             static_cast<unsigned long long>(param.weights_size));
      return nullptr;
    }
    return param.cfg ? std::make_unique<NPUInference>(param) : nullptr;
  }
};

yra::Immortal<NPUInferenceFactory> factory;

// The caller's matrix of a blob, else the engine's; null when there is none yet.
kepo_matrix_t inUse(const InferMatrixMap &matrices, const std::string &name) {
  const auto entry = matrices.find(name);
  if (entry == matrices.end()) return nullptr;
  return entry->second.user_matrix ? entry->second.user_matrix : entry->second.matrix.get();
}

kepo_matrix_t enter(InferMatrixMap &matrices, const std::string &name, kepo_matrix_t matrix) {
  if (matrix) matrices.emplace(name, InferMatrixEntry{yra::OwnedMatrix(matrix), nullptr});
  return matrix;
}

}  // namespace

int fill_dim(const NpuTensorDesc &tensor, InferDims &dims) {
  const bool isPicture = yra::isZqyraYuv420(tensor.cs) || tensor.cs == ZQYRA_COLORSPACE_I422;
  if (!isPicture && tensor.layout > FYN_LAYOUT_NHWC) return -1;
  const bool channelsLast = !isPicture && tensor.layout == FYN_LAYOUT_NHWC;
  const int c = channelsLast ? 3 : 1, h = channelsLast ? 1 : 2, w = channelsLast ? 2 : 3;
  const auto &shape = tensor.shape, &stride = tensor.stride;
  dims = {shape[0], shape[c], shape[h], shape[w], stride[w], stride[h], tensor.dtype, stride[c], 0};
  if (isPicture) dims.c = dims.c_stride = 1;
  return 0;
}

NPUInference::NPUInference(const CreateParam &param) {
  if (const auto *const platform = param.cfg->platform_config) {
    memcpy(name_, platform->engine_graph_name, sizeof name_ - 1);
  }
  set_algutils_handle(param.cfg->algutils_handle);
  capm_.support_set_input = 1;
  status_ = open(param);
}

NPUInference::~NPUInference() {
  NPUInference::get_create_status();
  release_matrix_map(input_matrices_);
  release_matrix_map(output_matrices_);
}

int NPUInference::open(const CreateParam &param) {
  if (param.cfg->outputDatatype > 1) {
    ALG_LOG_ERR("outputDatatype is %d not support!\n", param.cfg->outputDatatype);
    return -1;
  }
  const auto weightsSize = static_cast<uint32_t>(param.weights_size);
  if (net_.init(param.dev_type, param.dev_id, param.batch_size, param.reserved0, param.reserved1, param.weights_file,
                param.weights_data, weightsSize, param.infer_dtype, param.net_type, param.cfg) != 0) {
    ALG_LOG_ERR("%s net->init failed\n", name_);
    return -1;
  }
  ALG_LOG_WARN("model(%s) weights_data:%p, weights_size:%d  batch size %d, name:%s, dev_id:%d, algutils_handle:%p\n",
               name_, param.weights_data, weightsSize, param.batch_size, name_, param.dev_id, get_algutils_handle());

  std::vector<std::string> inputNames, outputNames;
  const char *const failed = net_->get_caps(&caps_) != 0               ? "get_caps"
                             : net_->get_input_name(inputNames) != 0   ? "get_input_name"
                             : net_->get_output_name(outputNames) != 0 ? "get_output_name"
                                                                       : nullptr;
  if (failed) {
    ALG_LOG_ERR("%s net->%s failed\n", name_, failed);
    return -1;
  }
  for (const std::string &name : inputNames) {
    if (describe(nvt::Side::Input, name) != 0) return -1;
  }
  for (const std::string &name : outputNames) {
    if (describe(nvt::Side::Output, name) != 0) return -1;
  }
  return 0;
}

int NPUInference::describe(nvt::Side side, const std::string &name) {
  const bool isInput = side == nvt::Side::Input;
  const auto address = [&](int physical) {
    return isInput ? net_->get_input_data(name, physical) : net_->get_output_data(name, physical);
  };
  NpuTensorDesc tensor{};
  tensor.va = reinterpret_cast<void *>(address(0));
  tensor.pa = address(1);
  tensor.cs = ZQYRA_COLORSPACE_NR;
  const char *const failed = net_->get_blob_layout(name, &tensor.layout, side) != 0  ? "layout"
                             : net_->get_blob_shape(name, tensor.shape, side) != 0   ? "shape"
                             : net_->get_blob_stride(name, tensor.stride, side) != 0 ? "stride"
                             : net_->get_blob_dtype(name, &tensor.dtype, side) != 0  ? "dtype"
                             : isInput && net_->get_blob_cs(name, &tensor.cs) != 0   ? "cs"
                                                                                     : nullptr;
  if (failed) {
    ALG_LOG_ERR("%s net->get_blob_%s %s failed\n", name_, failed, name.c_str());
    return -1;
  }
  (isInput ? inputs_ : outputs_).emplace(name, std::move(tensor));
  return 0;
}

int NPUInference::get_create_status() {
  if (status_ != 0) {
    ALG_LOG_ERR("??????????? %s cnn_create_handle failed check create info or check bin exist!\n", name_);
  }
  return status_;
}

void NPUInference::get_caps(NpuCaps *caps) {
  if (status_ == 0) {
    *caps = caps_;
    return;
  }
  ALG_LOG_ERR("??????????? %s cnn_create_handle failed\n", name_);
  ALG_LOG_ERR("??????????? check create info or check bin exist!\n");
}

int NPUInference::get_meminfo(uint32_t *size, uint32_t type) {
  if (get_create_status() != 0) return -6;
  if (!size) {
    ALG_LOG_ERR("???? get_meminfo mem_size is null\n");
    return -1;
  }
  return net_->get_meminfo(size, type);
}

int NPUInference::run_inference(int batch) {
  if (get_create_status() != 0) return -6;
  if (set_in_matrix_map(batch, KEPO_Matrix_Read_HW) != 0) {
    ALG_LOG_ERR("???? :  set_in_matrix_map(in matrix) failed!!!!\n");
    return -1;
  }
  if (set_out_matrix_map(batch, KEPO_Matrix_Write_HW) != 0) {
    ALG_LOG_ERR("???? :  set_out_matrix_map(in matrix) failed!!!!\n");
    return -1;
  }
  if (net_->run_inference(batch) != 0) {
    ALG_LOG_ERR("???? cnn_process failed\n");
    return -1;
  }
  if (out_matrix_map_post_proc(batch) != 0) {
    ALG_LOG_ERR("???? :  out_matrix_map_post_proc(in matrix) failed!!!!\n");
    return -1;
  }
  return 0;
}

kepo_matrix_t NPUInference::get_input_matrix(const std::string &name) {
  if (kepo_matrix_t const matrix = inUse(input_matrices_, name)) return matrix;
  InferDims dims;
  const NpuTensorDesc *const tensor = find(inputs_, name, "%s is not the input name, name list :\n", dims);
  if (!tensor) return nullptr;
  return enter(input_matrices_, name,
               create_matrix_from_dims_cs(dims, tensor->va, tensor->pa, tensor->cs, tensor->layout));
}

kepo_matrix_t NPUInference::get_output_matrix(const std::string &name) {
  if (kepo_matrix_t const matrix = inUse(output_matrices_, name)) return matrix;
  InferDims dims;
  const NpuTensorDesc *const tensor = find(outputs_, name, "%s is not the output name, name list :\n", dims);
  if (!tensor) return nullptr;
  int32_t fractionBits = 0;
  if (get_blob_qvalue(name, &fractionBits) != 0) {
    ALG_LOG_ERR("get blob %s  q_value failed!!!!\n", name.c_str());
    return nullptr;
  }
  dims.q = fractionBits;
  return enter(output_matrices_, name, create_matrix_from_dims(dims, tensor->va, tensor->pa, tensor->layout));
}

int NPUInference::set_input_matrix(const std::string &name, kepo_matrix_t matrix) {
  return InferenceUtils::set_input_matrix(name, matrix);
}

int NPUInference::set_output_matrix(const std::string &name, kepo_matrix_t matrix) {
  return InferenceUtils::set_output_matrix(name, matrix);
}

const NpuTensorDesc *NPUInference::find(const Tensors &tensors, const std::string &name, const char *unknown,
                                        InferDims &dims) const {
  const auto found = tensors.find(name);
  if (found == tensors.end()) {
    ALG_LOG_ERR(unknown, name.c_str());
    printNames();
    return nullptr;
  }
  const NpuTensorDesc &tensor = found->second;
  if (!tensor.va && tensor.pa == 0) return nullptr;
  if (fill_dim(tensor, dims) == 0) return &tensor;
  ALG_LOG_ERR("fill_dim %s failed!!!!\n", name.c_str());
  return nullptr;
}

void NPUInference::printNames() const {
  std::set<std::string> names;
  for (const Tensors *side : {&inputs_, &outputs_}) {
    for (const auto &[name, tensor] : *side) names.insert(name);
  }
  for (const std::string &name : names) printf("  %s\n", name.c_str());
}

}  // namespace fyn
