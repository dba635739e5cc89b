// Networks of the NPU. The blob is read from the device view of its memory, and so are inputs; outputs are written
// there.
#include <sched.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <opencv2/dnn.hpp>
#include <sstream>
#include <vector>

#include "platform/host/call.h"
#include "platform/host/device_memory.h"
#include "platform/host/npu.h"
#include "platform/host/npu_model.h"

namespace nvt_host {
namespace {

constexpr uint32_t kFirstBuffer = 0x100;  // parameters below are those of nvt_ai_net_item_e
// Handed out by vendor_ai_cpu1_get_engine and demanded back when a network is opened.
constexpr uint64_t kEngine = 0x4E50554556;

// One open network. The map and each call that works on it share ownership, so closing it does not
// free it under a call still in progress. Callers are given addresses inside inputIds, outputIds
// and dynamic, so the two lists must not grow after opening.
struct Network {
  std::unique_ptr<Model> model;
  cv::dnn::Net net;
  nvt_mem_s blob{}, ioWork{}, readOnly{};
  std::vector<uint32_t> inputIds;
  std::vector<uint32_t> outputIds;
  std::vector<nvt_ai_buf_s> buffers;  // as set, inputs then outputs
  nvt_ai_dynamic_batch_s dynamic{};
  // Images per run of a network with a dynamic batch; one with a fixed batch takes the number from
  // its header instead.
  uint32_t batch = 1;
  // Only stored and read back; a run does not look at it.
  uint32_t coreMask = UINT32_MAX;
  bool started = false;
};

// Guards the map and the counter below, and is held only briefly: loading and running happen
// outside it.
std::mutex mutex;
std::map<uint32_t, std::shared_ptr<Network>> networks;
uint32_t nextNetwork = 0;

// Returns a share of the network rather than a reference, so it stays valid once the lock is
// released. Null for an unknown id.
std::shared_ptr<Network> find(uint32_t id) {
  std::lock_guard<std::mutex> guard(mutex);
  const auto network = networks.find(id);
  return network == networks.end() ? nullptr : network->second;
}

// Lives wherever OpenCV may start its workers. They would inherit a real-time caller's priority and keep every core
// from all other programs while they spin; so they start at normal priority, and the caller keeps its own.
class NormalWorkers {
 public:
  NormalWorkers() {
    const int policy = sched_getscheduler(0);
    // With this flag Linux starts new threads of a FIFO or round-robin caller under the normal
    // policy. Other callers need no change, and marked_ stays false so that the destructor leaves
    // them alone.
    if (policy == SCHED_FIFO || policy == SCHED_RR) marked_ = setPolicy(policy | SCHED_RESET_ON_FORK);
  }
  ~NormalWorkers() {
    if (marked_) setPolicy(sched_getscheduler(0) & ~SCHED_RESET_ON_FORK);
  }
  NormalWorkers(const NormalWorkers &) = delete;
  NormalWorkers &operator=(const NormalWorkers &) = delete;

 private:
  static bool setPolicy(int policy) {
    // The current priority is read and handed back, because sched_setscheduler sets policy and
    // priority together.
    sched_param param{};
    return sched_getparam(0, &param) == 0 && sched_setscheduler(0, policy, &param) == 0;
  }

  bool marked_ = false;
};

// An ONNX network lies wholly in the description; any other kind is read as Darknet, with the
// configuration in the description and the weights apart. OpenCV reports a bad network by
// throwing, so callers must catch.
cv::dnn::Net load(const Model &model) {
  const NormalWorkers normalWorkers;
  if (model.header.kind == BlobNetwork::Onnx) {
    return cv::dnn::readNetFromONNX(model.description, model.header.descriptionSize);
  }
  return cv::dnn::readNetFromDarknet(model.description, model.header.descriptionSize, model.weights,
                                     model.header.weightsSize);
}

// The tensor that a buffer belongs to.
const BlobTensor &tensorOf(const Network &network, uint32_t buffer) {
  const uint32_t inputs = static_cast<uint32_t>(network.inputIds.size());
  // Each input has buffersPerInput buffers in a row, each output just one. With two inputs and a
  // maxBatch of 4, buffers 0 to 3 belong to input 0, 4 to 7 to input 1, and 8 is the first output.
  return buffer < inputs ? network.model->inputs[buffer / network.model->buffersPerInput()]
                         : network.model->outputs[buffer - inputs];
}

// How much of a set buffer one run touches.
uint64_t bytesOfBuffer(const Network &network, uint32_t buffer) {
  const Model &model = *network.model;
  // With a dynamic batch an input buffer holds one image, but an output buffer holds the results
  // of the whole current batch. At maxBatch 8 and batch 3 that is one image against three; with a
  // fixed batch of 4 it is four for both.
  const bool oneImage = buffer < network.inputIds.size() && model.header.maxBatch;
  const uint32_t images = oneImage ? 1 : model.header.maxBatch ? network.batch : model.header.batch;
  return images * bytesOfImage(tensorOf(network, buffer));
}

// A size of 0 means that the network needs no such memory, so whatever was given passes.
bool isUsable(const nvt_mem_s &memory, uint32_t size) {
  return size == 0 || (memory.size >= size && deviceView(memory.phys, size));
}

std::vector<std::string> outputLayers(const Network &network) {
  const std::vector<std::string> ends = network.net.getUnconnectedOutLayersNames();
  std::vector<std::string> layers;
  for (size_t i = 0; i < network.model->outputs.size(); ++i) {
    const char *const layer = network.model->outputs[i].layer;
    // A layer named in the blob wins. Otherwise the i-th output takes the i-th layer that feeds no
    // other, so the order of the blob's outputs matters.
    layers.push_back(*layer || i >= ends.size() ? layer : ends[i]);
  }
  return layers;
}

void setInput(Network &network, const BlobTensor &tensor, const uint8_t *bytes, uint32_t images) {
  // The tensor's own name stands in for a missing layer name. Either is passed on only when the
  // network has several inputs.
  const char *const layer = *tensor.layer ? tensor.layer : tensor.name;
  network.net.setInput(readInput(tensor, bytes, images), network.model->inputs.size() > 1 ? layer : "");
}

// The inputs must have been set before. The results come in the order of the model's outputs,
// which runImages and measureOutputs rely on.
std::vector<cv::Mat> forward(Network &network) {
  const NormalWorkers normalWorkers;
  std::vector<cv::Mat> results;
  network.net.forward(results, outputLayers(network));
  return results;
}

// Runs some images of the batch; of a network with a fixed batch, all.
int runImages(const char *function, Network &network, uint32_t first, uint32_t images) {
  const Model &model = *network.model;
  for (size_t i = 0; i < model.inputs.size(); ++i) {
    const BlobTensor &tensor = model.inputs[i];
    // first picks the image's own buffer: image 2 of input 1 at maxBatch 4 is buffer 1 * 4 + 2 =
    // 6. A fixed batch has one buffer per input and a first of 0.
    const nvt_ai_buf_s &buffer = network.buffers[i * model.buffersPerInput() + first];
    setInput(network, tensor, deviceView(buffer.phys, images * bytesOfImage(tensor)), images);
  }
  const std::vector<cv::Mat> results = forward(network);
  for (size_t i = 0; i < model.outputs.size(); ++i) {
    const BlobTensor &tensor = model.outputs[i];
    const uint64_t size = images * bytesOfImage(tensor);
    // Compared before writing, since writeOutput goes by the size of the result and not by that of
    // the buffer.
    if (results[i].total() * sizeof(float) != size) {
      return refuse(function, "output %s has %zu numbers", tensor.name, results[i].total());
    }
    // The images of a dynamic batch share one output buffer, one behind the other: at 4000 bytes
    // per image, image 2 is written from byte 8000.
    const uint64_t phys = network.buffers[network.inputIds.size() + i].phys + first * bytesOfImage(tensor);
    writeOutput(tensor, results[i], deviceView(phys, size));
  }
  return 0;
}

int run(const char *function, Network &network) {
  // All buffers are checked before anything is computed, so runImages can use their device views
  // without a test.
  for (uint32_t i = 0; i < network.buffers.size(); ++i) {
    const bool isInput = i < network.inputIds.size();
    // Input buffers beyond the current batch may stay unset: at batch 2 of 4, the third and fourth
    // buffer of each input are skipped.
    if (isInput && i % network.model->buffersPerInput() >= network.batch) continue;
    const nvt_ai_buf_s &buffer = network.buffers[i];
    const uint64_t size = bytesOfBuffer(network, i);
    if (buffer.size < size || !deviceView(buffer.phys, size)) {
      return refuse(function, "buffer %u of %s has %u of %zu bytes", i, tensorOf(network, i).name, buffer.size, size);
    }
  }
  // A fixed batch goes through the network at once; a dynamic one goes image by image, so the
  // network sees a batch of 1 each time. A failure leaves the outputs of earlier images written.
  if (network.model->header.maxBatch == 0) return runImages(function, network, 0, network.model->header.batch);
  for (uint32_t image = 0; image < network.batch; ++image) {
    if (const int failure = runImages(function, network, image, 1)) return failure;
  }
  return 0;
}

void describe(const Network &network, uint32_t buffer, nvt_ai_buf_s &record) {
  const BlobTensor &tensor = tensorOf(network, buffer);
  record = {};
  record.format = tensor.format;
  record.width = tensor.width;
  record.height = tensor.height;
  record.channels = tensor.channels;
  // This is the largest batch, not the one set at present.
  record.batch = network.model->batch();
  strcpy(record.layout, "nchw");
  // Points into the network's own tensor, so it holds only while the network is open.
  record.name = tensor.name;
}

// array is an address in the caller's memory, with room for tensors.size() * times entries, the
// numbers that NVT_AI_IO_COUNT reports.
void fillInfo(const std::vector<BlobTensor> &tensors, uint32_t times, uint64_t array) {
  auto *info = reinterpret_cast<nvt_ai_buf_info_s *>(array);
  for (const BlobTensor &tensor : tensors) {
    for (uint32_t i = 0; i < times; ++i) *info++ = {tensor.format, {}};
  }
}

// Builds a network that is never entered in the map and has no buffers. Its model points into
// blob, which must outlive the call. The two sizes are filled in before load, which reads them.
std::vector<cv::Mat> runOnZeros(const Blob &blob, uint32_t images) {
  Network network;
  network.model = std::make_unique<Model>(
      Model{blob, blob.inputTensors, blob.outputTensors, blob.description.data(), blob.weights.data()});
  network.model->header.descriptionSize = static_cast<uint32_t>(blob.description.size());
  network.model->header.weightsSize = blob.weights.size();
  network.net = load(*network.model);
  for (const BlobTensor &tensor : blob.inputTensors) {
    setInput(network, tensor, std::vector<uint8_t>(images * bytesOfImage(tensor)).data(), images);
  }
  return forward(network);
}

// OpenCV's messages have several lines, some of them quoted with ">".
std::string oneLine(const std::string &text) {
  std::istringstream words(text);
  std::string line;
  for (std::string word; words >> word;) {
    // Splitting at white space also drops line breaks and double spaces: "error:", a new line and
    // "> bad layer" become "error: bad layer".
    if (word != ">") line += (line.empty() ? "" : " ") + word;
  }
  return line;
}

}  // namespace

// Runs the blob once on zeros to learn the shapes of its outputs and stores them in outputTensors,
// which must already have an entry for each output. Returns an empty text on success, otherwise
// the reason.
std::string measureOutputs(Blob &blob) {
  const uint32_t images = blob.maxBatch ? 1 : blob.batch;
  std::vector<cv::Mat> results;
  try {
    results = runOnZeros(blob, images);
  } catch (const std::exception &error) {
    return oneLine(error.what());
  }
  for (size_t i = 0; i < results.size(); ++i) {
    BlobTensor &tensor = blob.outputTensors[i];
    const cv::Mat &result = results[i];
    if (result.depth() != CV_32F || result.empty() || result.size[0] != static_cast<int>(images)) {
      return std::string("the output ") + tensor.name + " must hold floats, and the batch in its first dimension";
    }
    tensor.channels = result.size[1];
    tensor.height = result.dims > 2 ? result.size[2] : 1;
    // Dimensions after the height are folded into the width: 1 x 3 x 80 x 80 x 85 gives 3
    // channels, height 80 and width 6800. A result of 1 x 1000 gives 1000 channels of 1 x 1.
    tensor.width = static_cast<uint32_t>(result.total() / images / tensor.channels / tensor.height);
  }
  return {};
}

uint32_t networksOpen() {
  std::lock_guard<std::mutex> guard(mutex);
  return static_cast<uint32_t>(networks.size());
}

int queryModel(const char *function, uint32_t item, void *record) {
  // The record begins with the blob's memory on entry and is overwritten below, so the blob must
  // be read first.
  const std::unique_ptr<Model> model = readModel(function, *static_cast<const nvt_mem_s *>(record));
  if (!model) return -1;
  if (item == NVT_AI_MODEL_INFO) {
    auto &info = *static_cast<nvt_ai_model_info_s *>(record);
    info.ioWorkSize = model->header.ioWorkSize;
    info.readOnlySize = model->header.readOnlySize;
    return 0;
  }
  auto &io = *static_cast<nvt_ai_io_s *>(record);
  if (item == NVT_AI_IO_COUNT) {
    // Two inputs at a maxBatch of 4 count as 8 buffers.
    io.inputBuffers = model->header.inputs * model->buffersPerInput();
    io.outputBuffers = model->header.outputs;
    return 0;
  }
  fillInfo(model->inputs, model->buffersPerInput(), io.inputInfo);
  fillInfo(model->outputs, 1, io.outputInfo);
  return 0;
}

}  // namespace nvt_host

using namespace nvt_host;

uint64_t vendor_ai_cpu1_get_engine(uint32_t *) {
  return Call(__func__, Service::Npu).fault == 0 ? kEngine : 0;
}

int vendor_ai3_net_open(uint32_t *id, const nvt_ai_open_config_s *config, nvt_ai_open_result_s *result) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  auto network = std::make_shared<Network>();
  network->model = readModel(__func__, config->model);
  if (!network->model) return -1;
  const Model &model = *network->model;
  if (!isUsable(config->ioWork, model.header.ioWorkSize) || !isUsable(config->readOnly, model.header.readOnlySize)) {
    return refuse(__func__, "a work buffer is missing or too small");
  }
  const auto isData = [](const BlobTensor &tensor) { return !isPicture(tensor); };
  const bool dataIn = std::any_of(model.inputs.begin(), model.inputs.end(), isData);
  // Float input is demanded only if some input is no picture; float output is demanded in every
  // case.
  const uint32_t flags = (dataIn ? NVT_AI_FLOAT_INPUT : 0u) | NVT_AI_FLOAT_OUTPUT;
  if ((config->flags & flags) != flags || config->engine != kEngine) {
    return refuse(__func__, "flags 0x%x: data is handed over as floats here", config->flags);
  }
  try {
    network->net = load(model);
  } catch (const std::exception &error) {
    return refuse(__func__, "%s", error.what());
  }
  network->blob = config->model;
  network->ioWork = config->ioWork;
  network->readOnly = config->readOnly;
  network->dynamic = {model.header.inputs, 0, model.header.maxBatch};
  uint32_t next = kFirstBuffer;
  // Ids run on from inputs to outputs, so an id minus kFirstBuffer is an index into buffers. One
  // input at maxBatch 4 and two outputs give 0x100 to 0x103 and then 0x104 and 0x105.
  for (uint32_t i = 0; i < model.header.inputs * model.buffersPerInput(); ++i) network->inputIds.push_back(next++);
  for (uint32_t i = 0; i < model.header.outputs; ++i) network->outputIds.push_back(next++);
  network->buffers.resize(next - kFirstBuffer);

  result->inputs = static_cast<uint32_t>(network->inputIds.size());
  result->outputs = model.header.outputs;
  // The caller gets addresses of the network's own lists, which hold until it is closed.
  result->inputIds = reinterpret_cast<uint64_t>(network->inputIds.data());
  result->outputIds = reinterpret_cast<uint64_t>(network->outputIds.data());
  // The network is entered last, when nothing can be refused any more, so a failed open leaves no
  // entry behind.
  std::lock_guard<std::mutex> guard(mutex);
  *id = nextNetwork++;
  networks[*id] = network;
  return 0;
}

// Setting, getting and running need a started network, and closing needs a stopped one. Starting
// twice is refused.
int vendor_ai3_net_start(uint32_t id) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || network->started) return refuse(__func__, "network %u", id);
  network->started = true;
  return 0;
}

int vendor_ai3_net_stop(uint32_t id) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || !network->started) return refuse(__func__, "network %u", id);
  network->started = false;
  return 0;
}

int vendor_ai3_net_close(uint32_t id) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || network->started) return refuse(__func__, "network %u", id);
  // Locked only after find, which takes the same mutex; it is not recursive.
  std::lock_guard<std::mutex> guard(mutex);
  networks.erase(id);
  return 0;
}

const nvt_ai_dynamic_batch_s *vendor_ais_get_auto_dybatch_info_head(uint32_t id) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return nullptr;
  const auto network = find(id);
  // Null also for a network with a fixed batch. The address holds until the network is closed.
  return network && network->dynamic.maxBatch ? &network->dynamic : nullptr;
}

int vendor_ai3_net_set(uint32_t id, uint32_t item, const void *value) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || !network->started) return refuse(__func__, "network %u", id);
  // Whatever the item, its value begins with a 32-bit number: the batch, the mask or the signature
  // of a buffer record.
  const uint32_t number = *static_cast<const uint32_t *>(value);
  switch (item) {
    case NVT_AI_BATCH_N_IMM:
      // With a fixed batch maxBatch is 0, so any number is refused.
      if (number == 0 || number > network->dynamic.maxBatch) return refuse(__func__, "batch %u", number);
      network->batch = number;
      return 0;
    case NVT_AI_JOB_PRI:
      return 0;
    case NVT_AI_CORE_MASK:
      network->coreMask = number;
      return 0;
  }
  if (item < kFirstBuffer || item - kFirstBuffer >= network->buffers.size() || number != NVT_AI_BUF_SIGNATURE) {
    return refuse(__func__, "item %u", item);
  }
  // Only the record is kept here; its size and address are checked at each run.
  network->buffers[item - kFirstBuffer] = *static_cast<const nvt_ai_buf_s *>(value);
  return 0;
}

int vendor_ai3_net_get(uint32_t id, uint32_t item, void *value) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || !network->started) return refuse(__func__, "network %u", id);
  if (item == NVT_AI_CORE_MASK) return *static_cast<uint32_t *>(value) = network->coreMask, 0;
  if (item < kFirstBuffer || item - kFirstBuffer >= network->buffers.size()) return refuse(__func__, "item %u", item);
  // Tells what the tensor needs, not what was set for the buffer.
  describe(*network, item - kFirstBuffer, *static_cast<nvt_ai_buf_s *>(value));
  return 0;
}

int vendor_ai3_net_proc(uint32_t id) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  const auto network = find(id);
  if (!network || !network->started) return refuse(__func__, "network %u", id);
  const Model &model = *network->model;
  // Checked at each run, because the caller owns this memory and may have given it back since
  // opening.
  if (!deviceView(network->blob.phys, network->blob.size) || !isUsable(network->ioWork, model.header.ioWorkSize) ||
      !isUsable(network->readOnly, model.header.readOnlySize)) {
    return refuse(__func__, "the blob or a work buffer has been freed");
  }
  const auto start = std::chrono::steady_clock::now();
  int status = 0;
  try {
    status = run(__func__, *network);
  } catch (const std::exception &error) {
    status = refuse(__func__, "%s", error.what());
  }
  // Failed runs count as busy time too; the checks above do not.
  addBusyTime(std::chrono::steady_clock::now() - start);
  return status;
}
