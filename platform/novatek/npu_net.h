// One network on the NPU, opened from a model blob in platform memory, with a buffer for each input and output. One
// thread at a time uses it. The platform is started before and stopped after it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/novatek/block.h"
#include "platform/novatek/network_records.h"
#include "platform/novatek/novatek_api.h"
#include "platform/novatek/npu_blobs.h"

struct NovaNpuNetParam {
  uint32_t batch;
  char model_name[32];
  const char *weights_file;
  const void *model_data_va;  // directly behind its grv_mem_extend_head_s; stays the caller's
  uint32_t model_data_size;
  uint32_t output_data_type;
  uint32_t dev_id;
  int32_t affinity;  // NPU cores; -1: all
  uint32_t reserved[36];
};
static_assert(sizeof(NovaNpuNetParam) == 216);

// Data of a blob for NovaNpuNetImpl::transform.
struct NovaNpuData {
  uint64_t reserved0;
  uint64_t address;
  uint32_t size;
  uint32_t reserved1;
  uint32_t format;
  float scale;
  uint32_t zeroPoint;
};
static_assert(offsetof(NovaNpuData, format) == 24);
static_assert(offsetof(NovaNpuData, zeroPoint) == 32);

class NovaNpuNetImpl {
 public:
  NovaNpuNetImpl() = default;
  ~NovaNpuNetImpl();
  NovaNpuNetImpl(const NovaNpuNetImpl &) = delete;
  NovaNpuNetImpl &operator=(const NovaNpuNetImpl &) = delete;

  // 0, -1 or the vendor's failure; nothing is kept then.
  int create(const NovaNpuNetParam *param);
  // Ends at the first step that fails, and goes on there when called again.
  int destroy();

  // Runs the first images of the batch. Of input i, image b lies at the input's address + b * (its size / largest
  // batch), and has been made visible to the NPU.
  int run_inference(uint32_t batch);

  // Bytes of device memory for a type other than 0.
  int get_meminfo(uint32_t *size, uint32_t type) const;
  int get_caps(NpuCaps *caps) const;

  // Blobs go by their users' names. Where both an input and an output have it, that of the first side is meant.
  int get_input_name(std::vector<std::string> &names) const;
  int get_output_name(std::vector<std::string> &names) const;
  // The address that the CPU sees, or the physical one; 0 for an unknown name.
  uint64_t get_input_data(const std::string &name, int physical) const;
  uint64_t get_output_data(const std::string &name, int physical) const;
  // Later runs use this memory, which stays the caller's.
  int set_input_data(const std::string &name, uint64_t virt, uint64_t phys);
  int set_output_data(const std::string &name, uint64_t virt, uint64_t phys);
  // Batch, channels, height, width.
  int get_blob_shape(const std::string &name, std::vector<uint32_t> &shape, nvt::Side first = nvt::Side::Output) const;
  int get_blob_stride(const std::string &name, std::vector<uint32_t> &stride,
                      nvt::Side first = nvt::Side::Output) const;
  int get_blob_layout(const std::string &name, uint32_t *layout, nvt::Side first = nvt::Side::Output) const;
  int get_blob_dtype(const std::string &name, uint32_t *dtype, nvt::Side first = nvt::Side::Output) const;
  int get_blob_cs(const std::string &name, uint32_t *colorSpace) const;
  int get_blob_qvalue(const std::string &name, int32_t *fractionBits) const;
  int fill_input_data() const;
  // Direction 1: floats to fixed point, else back.
  int transform(const NovaNpuData &src, const NovaNpuData &dst, int direction) const;

 private:
  // The steps of create, in this order. Each answers 0 or the failure with which create ends.
  int findModel();
  int readVersions();
  int readBufferInfo();
  int takeWorkBuffers();
  int openNetwork();
  int createBlobs();
  int configureJobs();

  int takeInfoArrays();
  uint32_t openFlags() const;
  int create_inputs();
  int create_outputs();
  int setBatch(uint32_t batch) const;
  int setInput(uint32_t input, uint32_t batch) const;
  int setOutput(uint32_t output) const;
  int closeNetwork();

  // The vendor's parameter for a buffer.
  uint32_t inputId(uint32_t input, uint32_t batch) const {
    return reinterpret_cast<const uint32_t *>(result_.inputIds)[input * max_dynamic_batchsize_ + batch];
  }
  uint32_t outputId(uint32_t output) const { return reinterpret_cast<const uint32_t *>(result_.outputIds)[output]; }

  // Null after the failure's text, which takes the name.
  const nvt::NpuBlob *findBlob(const std::string &name, nvt::Side first, const char *function,
                               const char *failure) const;
  void printBlob(const nvt::NpuBlob &blob) const;
  void printOverview() const;

  uint32_t created_ = 0;
  uint32_t profile_ = 0;
  NovaNpuNetParam param_{};
  uint32_t proc_id_ = 0;
  bool isOpen_ = false;
  bool isStarted_ = false;
  nvt_mem_s model_{};
  nvt::Block readOnly_;
  nvt::Block ioWork_;
  nvt::Block inputInfo_;
  nvt::Block outputInfo_;
  nvt_ai_io_s io_{};
  uint32_t flags_ = 0;
  nvt_ai_open_result_s result_{};
  nvt::NpuBlobs inputs_{nvt::Side::Input};
  nvt::NpuBlobs outputs_{nvt::Side::Output};
  uint32_t cmmUsage_ = 0;
  uint32_t isHighPriority_ = 0;
  uint32_t isDynamicBatch_ = 0;
  uint32_t max_dynamic_batchsize_ = 1;
};

class NovaNpuNet {
 public:
  // Opens the network in place of one that was open before. The arguments are those with which an inference engine is
  // made.
  int init(uint32_t dev_type, uint32_t dev_id, uint32_t batch_size, uint64_t reserved0, uint64_t reserved1,
           const char *weights_file, const void *weights_data, uint32_t weights_size, uint32_t infer_dtype,
           const char *net_type, const fyn_infer_cfg_t *cfg);

  NovaNpuNetImpl *operator->() const { return impl_.get(); }

 private:
  std::unique_ptr<NovaNpuNetImpl> impl_ = std::make_unique<NovaNpuNetImpl>();
};
