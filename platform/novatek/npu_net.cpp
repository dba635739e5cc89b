/*
 * Opens a network from a model blob in platform memory, runs it and takes it down again.
 * NovaNpuNet::init translates the caller's settings and hands them to create, which finds the
 * model and then walks through a fixed list of steps, each using what earlier ones stored in
 * members. A run sets the batch and passes each buffer to the vendor before it starts the NPU.
 * Teardown stops and closes the network before any memory is freed; isStarted_ and isOpen_ record
 * how far that has got, so it also works after a half-finished create.
 */
#include "platform/novatek/npu_net.h"

#include <cstdio>
#include <cstring>

#include "platform/novatek/memory.h"
#include "platform/novatek/npu_perf.h"
#include "platform/novatek/print.h"

using nvt::checked;
using nvt::Side;

namespace {

constexpr uint32_t kMaxInputs = 8;
constexpr uint32_t kMaxOutputs = 32;
constexpr uint32_t kPriorityOffset = 132;  // in the blob
constexpr uint32_t kHighPriorityBit = 20;
// Guarantees that findModel can read the whole priority word: 132 + 4 = 136 bytes.
constexpr uint32_t kSmallestModel = kPriorityOffset + sizeof(uint32_t);
// Keeps the model size plus the 64-byte head within 32 bits in findModel.
constexpr uint32_t kLargestModel = UINT32_MAX - sizeof(grv_mem_extend_head_s);

// One float buffer is enough to set the flag for the whole side. The count must be the one that
// the array was allocated for.
bool anyFloatBuffer(Side side, const nvt::Block &infoArray, uint32_t count) {
  const auto *const info = static_cast<const nvt_ai_buf_info_s *>(infoArray.virt());
  for (uint32_t i = 0; i < count; ++i) {
    if (nvt::NpuBlobs::isFloatBuffer(side, info[i].format)) return true;
  }
  return false;
}

// False when the blob has none. Only platform memory is read: in front of a foreign blob there may be no memory at all.
bool readHead(const void *blob, grv_mem_extend_head_s &head) {
  // Computed on integers because the result may lie outside any object. It is dereferenced only
  // once the vendor has confirmed the address.
  void *const address = reinterpret_cast<void *>(reinterpret_cast<uintptr_t>(blob) - sizeof head);
  uint64_t phys = 0;
  uint32_t isCached = 0;
  if (IT_SDK_memGetVirtInfo(address, &phys, &isCached) != 0) return false;
  memcpy(&head, address, sizeof head);
  return head.guard == GRV_MEM_EXTEND_GUARD;
}

double millisecondsSince(double start) {
  return (get_cur_time_us() - start) / 1000;
}

}  // namespace

NovaNpuNetImpl::~NovaNpuNetImpl() {
  destroy();
  // After a successful close, destroy has dealt with the memory itself. Still being open means
  // that closing failed and destroy returned before it freed anything.
  if (!isOpen_) return;
  // The NPU still knows the buffers of a network that would not close: nobody else may get that memory.
  for (nvt::Block *block : {&ioWork_, &readOnly_, &inputInfo_, &outputInfo_}) block->detach();
  inputs_.detach();
  outputs_.detach();
}

int NovaNpuNetImpl::create(const NovaNpuNetParam *param) {
  if (!param || !param->model_data_va || param->model_data_size < kSmallestModel ||
      param->model_data_size > kLargestModel) {
    NVT_ERROR("param_ or param->model_data_va / param_.model_data_size is Invailed !!\n\n");
    return -1;
  }
  // Copies the parameters, not the model: the network is opened on the caller's own blob.
  param_ = *param;
  int status = findModel();
  if (status != 0) return status;

  // Read once and kept, so that create and later runs agree on whether to take times.
  profile_ = Environment::get_npu_profile_switch();
  const double start = profile_ ? get_cur_time_us() : 0;
  // The order matters. The buffer formats decide the open flags, the flags go into the query for
  // the work buffer sizes, opening needs those buffers, and the blobs and job settings need the
  // network's identifier.
  constexpr int (NovaNpuNetImpl::*steps[])() = {&NovaNpuNetImpl::readVersions,    &NovaNpuNetImpl::readBufferInfo,
                                                &NovaNpuNetImpl::takeWorkBuffers, &NovaNpuNetImpl::openNetwork,
                                                &NovaNpuNetImpl::createBlobs,     &NovaNpuNetImpl::configureJobs};
  for (const auto step : steps) {
    status = (this->*step)();
    if (status == 0) continue;
    // Undoes whatever the earlier steps achieved. Its own result is dropped so that the caller
    // sees the status of the step that failed.
    destroy();
    return status;
  }
  // Set last, because run_inference refuses to work while it is 0.
  created_ = 1;
  if (Environment::get_npu_print_level() >= 4) printOverview();
  if (profile_) NVT_PLAIN("%s novanpu create cost %0.2f ms\n\n", param_.model_name, millisecondsSince(start));
  return 0;
}

// Locates the blob in platform memory through the head in front of it and fills model_, which the
// later vendor calls receive. Nothing is allocated here, so create can return on failure without
// calling destroy.
int NovaNpuNetImpl::findModel() {
  const auto *const data = static_cast<const uint8_t *>(param_.model_data_va);
  grv_mem_extend_head_s head;
  if (!readHead(data, head)) {
    NVT_ERROR_IN("create", "This Platform not found grv_mem_extend_head_s, please check!\n\n");
    return -1;
  }
  const uint32_t blockSize = param_.model_data_size + sizeof head;
  // The CPU wrote the model, and the NPU must see it in memory. The flush starts at the head and
  // covers both parts: a model of 1000 bytes gives 1064.
  if (IT_SDK_memFlush(head.phys, reinterpret_cast<void *>(head.virt), blockSize) != 0) {
    NVT_ERROR_IN("create", "hd_common_mem_flush_cache model_bin fail va=%p\n\n", param_.model_data_va);
    return -1;
  }
  uint32_t isCached = 0;
  const int status = IT_SDK_memGetVirtInfo(const_cast<uint8_t *>(data), &model_.phys, &isCached);
  if (status != 0) {
    NVT_ERROR_IN("create", "IT_SDK_memGetVirtInfo get model_bin phy_addr fail va=%p\n\n", param_.model_data_va);
    return status;
  }
  model_.virt = reinterpret_cast<uint64_t>(data);
  model_.size = param_.model_data_size;
  // An assignment, so the count starts afresh with the model. takeInfoArrays and takeWorkBuffers
  // add to it.
  cmmUsage_ = blockSize;

  uint32_t priority;
  // Copied bytewise, so the blob needs no particular alignment.
  memcpy(&priority, data + kPriorityOffset, sizeof priority);
  // The shift binds tighter than the mask: 0x00100000 gives 1, 0x00080000 gives 0.
  isHighPriority_ = priority >> kHighPriorityBit & 1;
  return 0;
}

int NovaNpuNetImpl::readVersions() {
  nvt_ai_version_s version{};
  const int status =
      checked(NVT_CALL(vendor_ai3_dev_get, NVT_AI_VERSION, &version), "create", "vendor_ai3_dev_get ver fail, %d\n\n");
  if (status != 0) return status;
  printf("vendor_ai version = %.32s\r\n", version.vendorAi);
  printf("kflow_ai  version = %.32s\r\n", version.kflow);
  printf("kdrv_ai   version = %.32s\r\n", version.kdrv);
  return 0;
}

// Asks twice with the same record. The first answer holds only the counts; the arrays are then
// allocated to fit and their addresses put into io_, so that the second call can fill them.
int NovaNpuNetImpl::readBufferInfo() {
  constexpr char failure[] = "vendor_ai3_dev_get io_info fail, %d\n\n";
  io_ = {};
  io_.model = model_;
  int status = checked(NVT_CALL(vendor_ai3_dev_get, NVT_AI_IO_COUNT, &io_), "create", failure);
  if (status == 0) status = takeInfoArrays();
  if (status == 0) status = checked(NVT_CALL(vendor_ai3_dev_get, NVT_AI_IO_INFO, &io_), "create", failure);
  return status;
}

int NovaNpuNetImpl::takeInfoArrays() {
  // The array and address members are references, so the loop writes straight into the class's
  // blocks and into io_, even though the table is const.
  const struct {
    nvt::Block &array;
    uint32_t count;
    const char *name;
    uint64_t &address;
  } arrays[] = {{inputInfo_, io_.inputBuffers, "inbuf_info", io_.inputInfo},
                {outputInfo_, io_.outputBuffers, "outbuf_info", io_.outputInfo}};
  for (const auto &[array, count, name, address] : arrays) {
    // Multiplied in 64 bits, since a 32-bit count times 40 may not fit in 32. Three buffers need
    // 120 bytes.
    const uint64_t size = uint64_t(count) * sizeof(nvt_ai_buf_info_s);
    const int status = array.allocate(size, name);
    if (status != 0) {
      NVT_ERROR_IN("create", "IT_SDK_memAlloc %s fail size=%d\n\n", name, static_cast<uint32_t>(size));
      return status;
    }
    address = array.memory().virt;
    cmmUsage_ += array.memory().size;
  }
  return 0;
}

// Needs the arrays that readBufferInfo filled. The values are combined by OR and may share bits:
// float inputs and outputs with timing give 0x3012, and debugging on top of that gives 0x3017.
uint32_t NovaNpuNetImpl::openFlags() const {
  uint32_t flags = 0;
  if (anyFloatBuffer(Side::Input, inputInfo_, io_.inputBuffers)) flags |= NVT_AI_FLOAT_INPUT;
  if (anyFloatBuffer(Side::Output, outputInfo_, io_.outputBuffers)) flags |= NVT_AI_FLOAT_OUTPUT;
  if (const int32_t on = Environment::get_npu_perftime_switch(); on == 1) {
    flags |= NVT_AI_PERF_TIME;
    NVT_PRINT_IN("create", Plain, "Environment::get_npu_perftime_switch()=%d\n\n", on);
  }
  if (const int32_t on = Environment::get_sdk_debug_switch(); on != 0) {
    flags |= NVT_AI_CTRL_DEBUG;
    NVT_PRINT_IN("create", Plain, "Environment::get_sdk_debug_switch()=%d\n\n", on);
  }
  return flags;
}

int NovaNpuNetImpl::takeWorkBuffers() {
  nvt_ai_model_info_s info{};
  info.model = model_;
  // The same flags are kept for openNetwork, so the network is opened with those its buffer sizes
  // were asked for.
  info.flags = flags_ = openFlags();
  int status = checked(NVT_CALL(vendor_ai3_dev_get, NVT_AI_MODEL_INFO, &info), "create",
                       "vendor_ai3_dev_get MODEL_INFO fail, %d\n\n");
  if (status != 0) return status;

  const struct {
    nvt::Block &buffer;
    uint32_t size;
    const char *name;
  } buffers[] = {{readOnly_, info.readOnlySize, "ronly_buf"}, {ioWork_, info.ioWorkSize, "io_workbuf"}};
  for (const auto &[buffer, size, kind] : buffers) {
    if (size == 0) continue;  // not every network needs both
    char name[64];
    // A longer name is cut to 63 characters and still ends in a zero.
    snprintf(name, sizeof name, "%s_%s", param_.model_name, kind);
    status = buffer.allocate(size, name);
    if (status != 0) {
      NVT_ERROR_IN("create", "IT_SDK_memAlloc %s fail size=%d\n\n", kind, size);
      return status;
    }
    cmmUsage_ += size;
  }
  return 0;
}

int NovaNpuNetImpl::openNetwork() {
  nvt_ai_open_config_s config{};
  config.model = model_;
  // A buffer that takeWorkBuffers skipped for its size of 0 is handed over as its block stands,
  // without an allocation.
  config.ioWork = ioWork_.memory();
  config.readOnly = readOnly_.memory();
  config.flags = flags_;
  // Where the process lacks this function, the engine is 0 and opening goes on.
  config.engine = NVT_CALL_OR(0, vendor_ai_cpu1_get_engine, &config.engineSlot);
  int status = checked(NVT_CALL(vendor_ai3_net_open, &proc_id_, &config, &result_), "create",
                       "vendor_ai3_net_open fail s32Ret=%d\n\n");
  if (status != 0) return status;
  // Set before the start is tried, so that destroy closes the network if starting fails.
  isOpen_ = true;
  status = checked(NVT_CALL(vendor_ai3_net_start, proc_id_), "create", "vendor_ai3_net_start fail s32Ret=%d\n\n");
  if (status != 0) return status;
  isStarted_ = true;

  const nvt_ai_dynamic_batch_s *const dynamic = NVT_CALL_OR(nullptr, vendor_ais_get_auto_dybatch_info_head, proc_id_);
  isDynamicBatch_ = dynamic != nullptr;
  // A network of fixed batch counts as one with a maximum of 1, which lets the input code treat
  // both alike.
  max_dynamic_batchsize_ = dynamic ? dynamic->maxBatch : 1;
  const uint32_t inputs = dynamic ? dynamic->inputs : result_.inputs;
  // A maximum of 0 must not get through: setInput divides by it.
  if (inputs > kMaxInputs || result_.outputs > kMaxOutputs || max_dynamic_batchsize_ == 0) {
    NVT_ERROR_IN("create", "in_buf_cnt=%d or out_buf_cnt=%d invalid!\n\n", result_.inputs, result_.outputs);
    return -1;
  }
  return 0;
}

int NovaNpuNetImpl::createBlobs() {
  if (create_inputs() != 0) {
    NVT_ERROR_IN("create", "create_inputs failed\n");
    return -1;
  }
  if (create_outputs() != 0) {
    NVT_ERROR_IN("create", "create_outputs failed\n");
    return -1;
  }
  return 0;
}

int NovaNpuNetImpl::create_inputs() {
  NVT_INFO("blobin_num_:%d, max_dynamic_batchsize_:%d !\n\n", result_.inputs, max_dynamic_batchsize_);
  int status = 0;
  // The vendor counts one buffer per input and batch. With a maximum batch of 4 and 8 buffers, i
  // takes 0 and 1 and stops at 2, as 2 x 4 is not below 8. Only batch 0 of each input is asked
  // for, since setInput cuts the single buffer into its batches.
  for (uint32_t i = 0; status == 0 && i < kMaxInputs && i * max_dynamic_batchsize_ < io_.inputBuffers; ++i) {
    status = inputs_.add(proc_id_, inputId(i, 0));
  }
  return status;
}

int NovaNpuNetImpl::create_outputs() {
  NVT_INFO("Outputs num:%d !\n\n", result_.outputs);
  int status = 0;
  for (uint32_t i = 0; status == 0 && i < result_.outputs; ++i) status = outputs_.add(proc_id_, outputId(i));
  return status;
}

int NovaNpuNetImpl::configureJobs() {
  const uint32_t priority = 0;
  int status = checked(NVT_CALL(vendor_ai3_net_set, proc_id_, NVT_AI_JOB_PRI, &priority), "create",
                       "vendor_ai3_net_set JOB_PRI fail s32Ret=%d\n\n");
  if (status != 0) return status;

  uint32_t cores = UINT32_MAX;
  // Only the low four bits are replaced: an affinity of 2 gives 0xFFFFFFF2. With -1 the mask stays
  // all ones.
  if (param_.affinity != -1) cores = (cores & 0xFFFFFFF0) | param_.affinity;
  status = NVT_CALL(vendor_ai3_net_set, proc_id_, NVT_AI_CORE_MASK, &cores);
  if (status != 0) {
    NVT_ERROR_IN("create", "vendor_ai3_net_set CORE_MASK fail s32Ret=%d, affinity=%d\n\n", status, param_.affinity);
    return status;
  }
  // Reads the mask back so that the log shows what the vendor holds, not what was asked for. A
  // failure here also fails create.
  status = checked(NVT_CALL(vendor_ai3_net_get, proc_id_, NVT_AI_CORE_MASK, &cores), "create",
                   "vendor_ai3_net_get CORE_MASK fail s32Ret=%d\n\n");
  if (status == 0 && Environment::get_npu_print_level() >= 4) {
    NVT_PRINT_IN("create", Info, "model %s proc_id %d is_high_pri %d, is_dynamic_batch_ %d run core_mask 0x%x\r\n\n",
                 param_.model_name, proc_id_, isHighPriority_, isDynamicBatch_, cores);
  }
  return status;
}

// Runs the first batch entries of the inputs. Buffers are handed over anew each time because a
// record may meanwhile name a caller's buffer instead of the blob's own. A failure while setting
// up returns the vendor's status, one of the run itself -1.
int NovaNpuNetImpl::run_inference(uint32_t batch) {
  if (!created_ || batch == 0 || batch > max_dynamic_batchsize_) {
    NVT_ERROR("run_inference input num=%d > max_dynamic_batchsize_=%d! Please use a correct grv model!\n\n", batch,
              max_dynamic_batchsize_);
    return -1;
  }
  double start = profile_ ? get_cur_time_us() : 0;
  int status = setBatch(batch);
  // The status in the condition ends both loops at the first failure, and the NPU is then not
  // started.
  for (uint32_t i = 0; status == 0 && i < inputs_.all().size(); ++i) status = setInput(i, batch);
  for (uint32_t i = 0; status == 0 && i < outputs_.all().size(); ++i) status = setOutput(i);
  if (status != 0) return status;
  if (profile_) {
    NVT_PLAIN("%s  before run inference net-set batch(%u) cost %0.2f ms\n\n", param_.model_name, batch,
              millisecondsSince(start));
    // Restarts the clock, so the second figure leaves out the setup above.
    start = get_cur_time_us();
  }

  const bool countUtilisation = Environment::get_perf_ut_switch();
  if (countUtilisation) perf_begin();
  status = NVT_CALL(vendor_ai3_net_proc, proc_id_);
  if (status != 0) {
    NVT_ERROR("[Alg: %s] vendor_ai3_net_proc Failed! s32Ret=%#x !!\n", param_.model_name, status);
    return -1;
  }
  if (countUtilisation) perf_end(param_.model_name, batch);
  if (profile_) {
    NVT_PLAIN("%s run inference batch(%u) cost %0.2f ms\n\n", param_.model_name, batch, millisecondsSince(start));
  }
  return 0;
}

int NovaNpuNetImpl::setBatch(uint32_t batch) const {
  // A network of fixed batch has nothing to set; run_inference has already limited batch to 1.
  if (!isDynamicBatch_) return 0;
  const int status = NVT_CALL(vendor_ai3_net_set, proc_id_, NVT_AI_BATCH_N_IMM, &batch);
  if (status != 0) {
    NVT_ERROR_IN("run_inference", "vendor_ai3_net_set BATCH_N_IMM %d fail, s32Ret=%d\n\n", batch, status);
  }
  return status;
}

int NovaNpuNetImpl::setInput(uint32_t input, uint32_t batch) const {
  // A copy, because the loop moves its addresses forward while the blob's record must keep
  // pointing at the start.
  nvt_ai_buf_s image = inputs_.all()[input].record;
  // Divides the exact size, not the rounded one. Three batches of 100 bytes have an exact size of
  // 300 and a rounded one of 320; 320 / 3 = 106 would misplace the second batch, while 300 / 3
  // puts it at offset 100.
  image.size = image.exactSize / max_dynamic_batchsize_;
  for (uint32_t b = 0; b < batch; ++b, image.phys += image.size, image.virt += image.size) {
    const int status = checked(NVT_CALL(vendor_ai3_net_set, proc_id_, inputId(input, b), &image), "run_inference",
                               "vendor_ai3_net_set input_blobbuf_ fail s32Ret=%d\n\n");
    if (status != 0) return status;
  }
  return 0;
}

// Unlike an input, an output is passed once as a whole, whatever the batch.
int NovaNpuNetImpl::setOutput(uint32_t output) const {
  return checked(NVT_CALL(vendor_ai3_net_set, proc_id_, outputId(output), &outputs_.all()[output].record),
                 "run_inference", "vendor_ai3_net_set output_blobbuf_ fail s32Ret=%d\n\n");
}

// Each flag is cleared only after its call has succeeded, so a repeated call resumes where the
// last one failed: once stopped, a network that would not close is only closed again.
int NovaNpuNetImpl::closeNetwork() {
  if (isStarted_) {
    const int status =
        checked(NVT_CALL(vendor_ai3_net_stop, proc_id_), "destroy", "vendor_ai3_net_stop fail s32Ret=%d\n\n");
    if (status != 0) return status;
    isStarted_ = false;
  }
  if (isOpen_) {
    const int status =
        checked(NVT_CALL(vendor_ai3_net_close, proc_id_), "destroy", "vendor_ai3_net_close fail s32Ret=%d\n\n");
    if (status != 0) return status;
    isOpen_ = false;
  }
  return 0;
}

int NovaNpuNetImpl::destroy() {
  const int status = closeNetwork();
  // Nothing is freed while the network may still be open, as the NPU could go on using the
  // buffers.
  if (status != 0) return status;
  for (const auto &[blobs, name] : {std::pair(&outputs_, "destroy_outputs"), std::pair(&inputs_, "destroy_inputs")}) {
    if (blobs->release() == 0) continue;
    NVT_ERROR("%s failed\n", name);
    return -1;
  }
  for (const auto &[block, name] : {std::pair(&ioWork_, "io_workbuf_mem_"), std::pair(&readOnly_, "ronly_mem_"),
                                    std::pair(&inputInfo_, "pinbuf_info_"), std::pair(&outputInfo_, "poutbuf_info_")}) {
    if (block->release() == 0) continue;
    NVT_ERROR("IT_SDK_memFree %s failed, please check!\n\n", name);
    return -1;
  }
  // Silent for a network that never got through create, and on a second call, for instance from
  // the destructor.
  if (created_) NVT_PLAIN("model %s proc_id %d  destroy ok\n\n", param_.model_name, proc_id_);
  created_ = 0;
  return 0;
}

int NovaNpuNet::init(uint32_t, uint32_t dev_id, uint32_t batch_size, uint64_t, uint64_t, const char *weights_file,
                     const void *weights_data, uint32_t weights_size, uint32_t, const char *,
                     const fyn_infer_cfg_t *cfg) {
  NVT_INFO("####weights_file=%s, weights_data=%#x, weights_size=%d ####\n\n", weights_file ? weights_file : "",
           static_cast<uint32_t>(reinterpret_cast<uintptr_t>(weights_data)), weights_size);
  NovaNpuNetParam param{};
  param.batch = batch_size;
  param.weights_file = weights_file;
  param.model_data_va = weights_data;
  param.model_data_size = weights_size;
  param.output_data_type = cfg ? cfg->outputDatatype : 0;
  param.dev_id = dev_id;
  // Stands for no choice of cores, unless the platform settings below ask for one.
  param.affinity = -1;
  const kepo_grv_platform_config_t *const platform = cfg ? cfg->platform_config : nullptr;
  if (platform) {
    // Leaves out the last byte of the source; the zeroed param provides the end of the string.
    memcpy(param.model_name, platform->engine_graph_name, sizeof platform->engine_graph_name - 1);
    if (platform->npu_sched == 1) param.affinity = static_cast<int32_t>(platform->core_mask);
  } else {
    strcpy(param.model_name, "unkonwn");
  }
  // Replacing impl_ destroys a previous network before the new one is created. If create fails,
  // the new object stays in impl_.
  impl_ = std::make_unique<NovaNpuNetImpl>();
  return impl_->create(&param);
}
