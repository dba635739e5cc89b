// What a hostile model file can reach: the container's reader, the node definitions, the graph, an engine with its
// first run, and the questions to a file. Whatever happens, all memory must be back afterwards.
//
// An input that begins with '[' is a description of nodes; any other is a container. It is loaded as it is, and once
// more with sums and key put right, as by somebody who has the key. Only descriptions get an engine: they come with
// sound networks, whose content is the vendor's to read.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <tuple>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_image.h"
#include "graph/include/register_node.h"
#include "platform/host/blob.h"
#include "platform/host/nvt_host.h"
#include "platform/novatek/preprocess_op.h"
#include "platform/novatek/startup.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tests/fuzz/target.h"
#include "tools/model_writer.h"
#include "tools/onnx.h"

using namespace KEPO::GRV;

namespace {

// sealModel and the readers get this same key, so what tryModel seals can be opened again in load
// and ask.
constexpr char kKey[] = "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8gISIjJCUmJygpKissLS4vMDEyMzQ1Njc4OTo7PD0+Pw==";

constexpr char kVersion[] = R"({"version_cfg_file":"1.48.0","version_engines":["npu:1.0.0"],"version_alg":"V2"})";

// For the parsing of many kinds and parameters at once. It is not among descriptionsThatRun, so
// nothing demands that an engine come to results with it. ask looks for the node "const" and its
// "value" by name.
constexpr char kNodes[] = R"([
{"name":"tool","type":"ToolConfig","param":{"alg_name":"a","alg_version":"1"}},
{"name":"const","type":"Constants","param":{"value":[1,2.5,-3],"text":"t","list":["a","b"]}},
{"name":"pre","type":"Preproc","bottom":["img"],"top":["in"],"top_data_type":["fp16"],"param":{"resize_mode":"area",
 "fixed_scale":1,"fill_color":[1,2,3],"csc_mode":"jpeg","color_space":"rgb","resize_width":4,"resize_height":3,
 "mean":[1,2,3],"norm":[0.5]}},
{"name":"net","type":"Inference","bottom":["in"],"top":["out"],"run_device":"npu","param":{"cnn_engine":"npu",
 "dynamic_shape":[{"max":["in:4,3,8,8"]}],"batchsize":2,"map_input_name":["in:data"],"map_output_name":["out:prob"],
 "bottom_no_check":["in:1"],"top_mem_type":["out:host"],"blobname_dim0_diff":["out"],"attr":["x"],"core_num":2}},
{"name":"yolo","type":"Yolo","bottom":["out"],"top":["boxes"],"param":{"yolo_type":"v5","nms":0.5,
 "activate_type":"default","multi_objects":0,"batch_group_size":1,"max_object_num":10,
 "classes":{"num":2,"activation_thresh":[0.5,0.6],"nms_thresh":[0.4]},"anchors":{"num":1,"boxes":[[1,2]]}}},
{"name":"detr","type":"Detr","param":{"nms":1,"batch_group_size":1,"max_object_num":10,
 "classes":{"num":3,"activation_thresh":[0.5]}}},
{"name":"head","type":"VLFusionHead","param":{"nms":1,"batch_group_size":1,"max_object_num":10,"pre_nms_top_n":5,
 "disable_minus_one":0,"score_agg":"MEAN","classes":{"num":3,"activation_thresh":[0.5],"minimum_attr_thresh":[1]}}},
{"name":"perm","type":"Permute","param":{"order":[0,3,1,2]}},
{"name":"split","type":"Split","top":["a","b"],"param":{"top_data_type":["fp32","fp16"]}},
{"name":"own","type":"Register","bottom":["a"],"top":["c"],"param":{"register_name":"pass","value":["x"]}},
{"name":"resize","type":"Resize","param":{"resize_mode":"area","fixed_scale":1,"fill_color":[1],"resize_width":4,
 "resize_height":3}},
{"name":"csc","type":"Convert","param":{"csc_mode":"jpeg","color_space":"rgb"}},
{"name":"mean","type":"Mean","param":{"mean":[1,2e-3]}},{"name":"norm","type":"Norm","param":{"norm":[1]}},
{"name":"flat","type":"Flatten","param":{"axis":1,"end_axis":3}},
{"name":"ssd","type":"ResultTransform","param":{"trans_type":"ssd"}},
{"name":"custom","type":"Custom","param":{"custom_type":"x"}},
{"name":"stn","type":"STN","param":{"theta_1_1":1.5}}])";

// Two that run: from a picture through both networks, and from a caller's matrix through the second.
constexpr char kPictureNodes[] = R"([
{"name":"pre","type":"Preproc","bottom":["img"],"top":["in"],"param":{"resize_mode":"billier","fixed_scale":1,
 "fill_color":[1,2,3],"csc_mode":"jpeg","color_space":"rgbp","resize_width":4,"resize_height":4,"mean":[1],
 "norm":[0.5],"is_cvt_first":0}},
{"name":"net","type":"Inference","bottom":["in"],"top":["mid"],"run_device":"x86","param":{"cnn_engine":"npu",
 "batchsize":2,"map_input_name":["in:data"],"map_output_name":["mid:out"],"top_mem_type":["mid:host"]}},
{"name":"own","type":"Register","bottom":["mid"],"top":["copy"],"param":{"register_name":"pass","value":1}},
{"name":"next","type":"Inference","bottom":["mid"],"top":["out"],"top_data_type":["int16"],"param":{
 "cnn_engine":"npu","dynamic_shape":[{"max":["mid:3,3,4,4"]}],"map_input_name":["mid:data"],
 "map_output_name":["out:out"],"core_num":1,"model_priority":0}}])";

constexpr char kMatrixNodes[] = R"([
{"name":"next","type":"Inference","bottom":["in"],"top":["out"],"bottom_data_type":["uint8"],"top_data_type":["fp16"],
 "param":{"cnn_engine":"npu","batchsize":2,"map_input_name":["in:data"],"map_output_name":["out:out"],
 "bottom_no_check":["in:1"],"top_origin":["x"],"blobname_dim0_diff":["x"],"infer_type":"fp32"}}])";

// Further ones that run: the beginning, and then each list of nodes behind it. Together they have every kind.
constexpr char kHeads[] = R"([
{"name":"pre","type":"Preproc","bottom":["img"],"top":["in"],"param":{"resize_mode":"billier","fixed_scale":1,
 "fill_color":[1,2,3],"csc_mode":"jpeg","color_space":"rgbp","resize_width":4,"resize_height":4}},
{"name":"heads","type":"Inference","bottom":["in"],"top":["c1","c2","c3","c4","c5","tokens","ssd","q","corners"],
 "param":{"cnn_engine":"npu","batchsize":1,"map_input_name":["in:data"],
 "map_output_name":["c1","c2","c3","c4","c5","tokens","ssd","q","corners"]}},)";

// kHeads leaves its array open after a comma, so each of these lists continues it and has to close
// it with the bracket. Their nodes may use "in" and the outputs of "heads", whose shapes are set
// in headsNetwork. Names of Inference nodes have to be those of the networks in tryModel.
constexpr const char *kBehindHeads[] = {
    R"(
{"name":"yolo","type":"Yolo","bottom":["c5"],"top":["boxes"],"param":{"yolo_type":"v8","nms":0.5,"net_w":4,"net_h":4,
 "activate_type":"default","multi_objects":0,"batch_group_size":1,"max_object_num":10,"user_data_chn_num":0,
 "classes":{"num":1,"activation_thresh":[0.5],"nms_thresh":[0.4]},"anchors":{"num":1,"boxes":[[1,2]]}}},
{"name":"masks","type":"Algutils","bottom":["boxes","c3","c3"],"top":["m"],
 "param":{"alg_type":"matmul_with_yoloseg","class_label":[0]}},
{"name":"split","type":"Split","bottom":["m","boxes"],"top":["a","b"],"param":{"top_data_type":["fp16","uint8"]}},
{"name":"rows","type":"ResultTransform","bottom":["ssd"],"top":["r"],"param":{"trans_type":"ssd"}}])",
    R"(
{"name":"whole","type":"Split","bottom":["q"],"top":["labels"],"param":{"top_data_type":["int32"]}},
{"name":"detr","type":"Detr","bottom":["labels","corners","q"],"top":["d"],"param":{"nms":1,"batch_group_size":1,
 "max_object_num":10,"classes":{"num":3,"activation_thresh":[0.5],"nms_thresh":[0.5]}}},
{"name":"head","type":"VLFusionHead","top":["h"],
 "bottom":["c4","c4","c4","c4","c4","c1","c1","c1","c1","c1","tokens","tokens","tokens","tokens","tokens"],
 "param":{"nms":1,"batch_group_size":1,"max_object_num":10,"pre_nms_top_n":5,"disable_minus_one":0,"score_agg":"MEAN",
 "enable_centerness":1,"classes":{"num":3,"activation_thresh":[0.5],"minimum_attr_thresh":[1]}}}])",
    R"(
{"name":"rpn","type":"Proposal","bottom":["c2","c4"],"top":["rois","scores"],"param":{"ratio":[1],"scale":[2],
 "feat_stride":16,"base_size":8,"min_size":1,"pre_nms_topn":9,"post_nms_topn":5,"nms_thresh":0.7,"only_positive":0}},
{"name":"deal","type":"Algutils","bottom":["rois","scores"],"top":["l0","l1","l2","l3","ranks"],
 "param":{"alg_type":"proposal_map_level","kmin":3,"kmax":4,"s0":40,"topN":4}},
{"name":"best","type":"Algutils","bottom":["rois","scores"],"top":["b"],
 "param":{"alg_type":"proposal_box_topN","topN":3}},
{"name":"r0","type":"RoiAlign","bottom":["c3","l0"],"top":["p0"],
 "param":{"pooled_w":2,"pooled_h":2,"spatial_scale":0.25,"sampling_ratio":2}},
{"name":"r1","type":"RoiAlign","bottom":["l1","c3"],"top":["p1"],
 "param":{"pooled_w":2,"pooled_h":2,"spatial_scale":0.125}},
{"name":"join","type":"Algutils","bottom":["p0","p1","ranks"],"top":["f"],
 "param":{"alg_type":"roialign_feature_concat_with_level"}}])",
    R"(
{"name":"top","type":"TopN","bottom":["c1","c2"],"top":["t0","t1"],
 "param":{"top_num":[2,3],"split_num":[1,2],"threshold":[0.5,0.1]}},
{"name":"soft","type":"Algutils","bottom":["c3"],"top":["s"],"param":{"alg_type":"softmax","axis":1}},
{"name":"sum","type":"Algutils","bottom":["s","c3"],"top":["w"],"param":{"alg_type":"weights_sum","weights":[1.5,2.0]}},
{"name":"turn","type":"Permute","bottom":["w"],"top":["p"],"param":{"order":[0,1,3,2]}},
{"name":"flatten","type":"Flatten","bottom":["p"],"top":["f"],"param":{"axis":2,"end_axis":3}},
{"name":"flat","type":"Inference","bottom":["f"],"top":["o"],"param":{"cnn_engine":"npu","batchsize":1,
 "map_input_name":["f:data"],"map_output_name":["o:out"]}},
{"name":"tile","type":"Algutils","bottom":["s"],"top":["t"],"param":{"alg_type":"tile","axis":0,"tiles":3}},
{"name":"next","type":"Inference","bottom":["t"],"top":["u"],"param":{"cnn_engine":"npu","batchsize":3,
 "map_input_name":["t:data"],"map_output_name":["u:out"]}}])",
    R"(
{"name":"edge","type":"Custom","bottom":["in"],"top":["e"],"param":{"custom_type":"PlateGrayEdge"}},
{"name":"gray","type":"Inference","bottom":["e"],"top":["g"],"param":{"cnn_engine":"npu","batchsize":1,
 "map_input_name":["e:data"],"map_output_name":["g:out"]}},
{"name":"stn","type":"STN","bottom":["g","q"],"top":["w"],"param":{"theta_1_2":0.0,"theta_2_1":0.5}},
{"name":"net","type":"Inference","bottom":["w"],"top":["o"],"param":{"cnn_engine":"npu","batchsize":2,
 "map_input_name":["w:data"],"map_output_name":["o:out"]}}])",
};

// Its output is its input.
std::string network(uint32_t maxBatch, uint32_t channels = 3, uint32_t height = 4, uint32_t width = 4) {
  nvt_host::Blob blob;
  blob.maxBatch = maxBatch;
  // A pool of size 1 and stride 1 takes the maximum of a single number, which is that number. It
  // has nothing to learn, so the weights below are made from an empty list.
  blob.description = "[net]\nwidth=" + std::to_string(width) + "\nheight=" + std::to_string(height) +
                     "\nchannels=" + std::to_string(channels) + "\n[maxpool]\nsize=1\nstride=1\n";
  blob.weights = nvt_host::darknetWeights({});
  blob.inputTensors = {{"data", NVT_PIXEL_FLOAT32, channels, height, width}};
  blob.outputTensors = {{"out", NVT_PIXEL_FLOAT32, channels, height, width}};
  return nvt_host::writeBlob(blob);
}

// Outputs of the shapes that the kinds of nodes want, all with numbers a little above 1.
std::string headsNetwork() {
  nvt_host::Blob blob;
  blob.kind = nvt_host::BlobNetwork::Onnx;
  blob.maxBatch = 1;
  blob.inputTensors = {{"data", NVT_PIXEL_FLOAT32, 3, 4, 4}};
  yra::onnx::Writer net;
  const std::string data = net.input({"data", {1, 3, 4, 4}});
  // Makes an output with as many numbers as the declared shape has; only the count agrees, not the
  // shape inside the network. From 16 numbers on, planes of 4 x 4 are used: "tokens" has 16 * 3 *
  // 1 = 48 numbers, thus 3 planes. Such a count must be a multiple of 16, or the division loses
  // the rest. Below 16 the picture is first pooled to 1 x 1, so "q" gets its 4 numbers from 4
  // planes.
  const auto add = [&](const char *name, uint32_t channels, uint32_t height, uint32_t width) {
    const uint32_t numbers = channels * height * width, planes = numbers < 16 ? numbers : numbers / 16;
    // Each plane is 1 plus a thousandth of the first channel, so 100 there becomes 1.1. The
    // results depend on the picture and still stay above the descriptions' thresholds of 0.5.
    const std::string mixed = net.mix(numbers < 16 ? net.pool("MaxPool", data, 4, 4) : data, {planes, {0.001f, 0, 0}},
                                      std::vector<float>(planes, 1));
    net.output(mixed, {name, {}});
    blob.outputTensors.emplace_back(name, NVT_PIXEL_FLOAT32, channels, height, width, name);
  };
  for (uint32_t channels = 1; channels <= 5; ++channels) add(("c" + std::to_string(channels)).c_str(), channels, 4, 4);
  add("tokens", 16, 3, 1);
  add("ssd", 1, 16, 7);
  add("q", 4, 1, 1);
  add("corners", 4, 4, 1);
  // For this kind of blob the description is the ONNX file itself, so it is taken only after every
  // output has been added.
  blob.description = net.file();
  return nvt_host::writeBlob(blob);
}

// A kind of the application's, whose outputs are its first input.
graph_register_node_param_t passKind() {
  graph_register_node_param_t kind{"pass", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, {}};
  // Asks for "value" and returns the status of that search, which is why the "own" nodes of the
  // descriptions carry this parameter.
  kind.NodeParse = [](register_node_share_t *share) {
    node_value_t value;
    return share->get_param_value(share->node_def, "/value", &value);
  };
  // Every output gets the first input's blob itself, not a copy. Therefore process has nothing to
  // compute and destroy nothing to free. With no blob in the first input, created stays false
  // although the status is 0.
  kind.create = [](register_node_share_t *share) {
    std::fill_n(share->output_blob, share->output_num, share->input_blob[0]);
    share->created = share->input_blob[0] != nullptr;
    return 0;
  };
  kind.process = kind.destroy = [](register_node_share_t *) { return 0; };
  return kind;
}

int quiet(uint32_t, uint32_t, const char *, va_list) {
  return 0;
}

void start() {
  // Static, so that the registered address stays good after start returns. It is registered before
  // the initialization, whose messages are then dropped as well.
  static const zqyra_utils_log_write_fn writer = quiet;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  ZQYRA_ALG_Log_SetModuleLevel("zqgrv", 0);
  // The calls run from left to right and stop at the first failure. Nothing an input does could be
  // judged without these parts, so a failure ends the process.
  if (IT_SDK_Init() != 0 || ZQYRA_SDK_Utils_Mem_Init() != 0 || ZQYRA_SDK_Osa_MutexInit() != 0 ||
      ZQYRA_SDK_Utils_RbTreeInit() != 0 || ZQYRA_SDK_Utils_Mem_Postinit() != 0) {
    abort();
  }
}

// Calls use with each name that get reports, and not at all if get fails. count goes in as the
// room in names, here 8, and comes back as the number of names filled in. The getters for inputs
// and for outputs share one signature, so either fits.
template <class Use>
void eachName(decltype(KEPO_GRV_Graph_GetInputBlobNames) get, kepo_graph_t graph, Use use) {
  const char *names[8];
  uint32_t count = std::size(names);
  if (get(graph, names, &count) == 0) std::for_each_n(names, count, use);
}

// What a model's class would tell the detectors, if there are any of these names.
void sendCommands(kepo_engine_t engine) {
  // One class with one phrase of one token. The entry only points to these locals, which live
  // until sendCommands returns. The statuses of all three commands are ignored, because a model
  // need not have such nodes.
  const int32_t token = 1, *const phrase = &token, length = 1;
  const kepo_grv_vlfusion_class_token_entry_t entry{1, 1, &length, &phrase, nullptr};
  kepo_grv_vlfusion_class_token_param_t classes{1, &entry};
  KEPO_GRV_Node_Control(engine, "head", KEPO_GRV_NODE_VLFUSION_SET_CLASS_TOKEN_INDEX, &classes);
  // More than the max_object_num of 10 in the descriptions, so the limit is raised after the
  // engine was created and before it runs.
  uint32_t detections = 12;
  KEPO_GRV_Node_Control(engine, "yolo", KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM, &detections);
  KEPO_GRV_Node_Control(engine, "detr", KEPO_GRV_NODE_DETR_UPDATE_MAX_DET_NUM, &detections);
}

// Whether it came to results.
bool runEngine(kepo_graph_t graph) {
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  kepo_ctx_t context = nullptr;
  kepo_image_t image = nullptr;
  // Neither the context nor the image depends on the model, so a failure here is not a matter of
  // the input and aborts.
  if (KEPO_GRV_Ctx_Create(&context, &platform) != 0 ||
      KEPO_Image_Create(&image, 16, 16, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0) != 0) {
    abort();
  }
  bool ran = false;
  kepo_engine_t engine = nullptr;
  // A model may be refused here, and then there is no engine to destroy. What a refused creation
  // had already taken must be back all the same, as the comparison at the end of
  // LLVMFuzzerTestOneInput demands.
  if (KEPO_GRV_Engine_Create(&engine, graph, context) == 0) {
    // Every input is offered the same picture, whatever it expects; a refusal is ignored and left
    // for the run to deal with.
    eachName(KEPO_GRV_Graph_GetInputBlobNames, graph,
             [&](const char *name) { KEPO_GRV_Engine_SetInputImg(engine, name, &image, 1); });
    sendCommands(engine);
    ran = KEPO_GRV_Engine_Run(engine) == 0;
    // Asked even after a failed run, so that reading results from an engine without any is tried
    // too.
    eachName(KEPO_GRV_Graph_GetOutputBlobNames, graph, [&](const char *name) {
      uint32_t type;
      kepo_matrix_t result;
      KEPO_GRV_Engine_GetResult(engine, name, &type, &result);
    });
    KEPO_GRV_Engine_Destroy(engine);
  }
  KEPO_Image_Destroy(image);
  KEPO_GRV_Ctx_Destroy(context);
  Del_Op_ProcId(NVT_OP_RELEASE_ALL);  // the resize engine's block is the thread's, not the model's
  return ran;
}

// Whether an engine came to results.
bool load(const std::string &container, bool withEngine) {
  // A local that outlasts the graph: it goes only when load returns, after the graph has been
  // destroyed.
  graph_register_node_param_t kind = passKind();
  kepo_graph_t graph = nullptr;
  if (KEPO_GRV_Graph_Create_inner(&graph, nullptr, kKey, container.data(), container.size(), &kind, 1) != 0) {
    return false;
  }
  // Without withEngine the model is only read into a graph and destroyed again, and the answer is
  // false.
  const bool ran = withEngine && runEngine(graph);
  if (KEPO_GRV_Graph_Destroy(graph) != 0) abort();
  return ran;
}

void ask(const std::string &container) {
  // The questions take a path, not memory, so the container goes into a file in memory that has a
  // name under /proc/self/fd. There is one file for the whole process, and each container
  // overwrites the last.
  static const int file = memfd_create("model", 0);
  static const std::string path = "/proc/self/fd/" + std::to_string(file);
  // Emptied first, since pwrite does not shorten a file: 900 bytes written over 1000 would keep
  // 100 of the former container at the end.
  if (ftruncate(file, 0) != 0 || pwrite(file, container.data(), container.size(), 0) < 0) abort();
  char text[256];
  KEPO_GRV_Utils_GetAlgVersion(path.c_str(), kKey, text, sizeof text);
  KEPO_GRV_Utils_GetNodeJsonStr(path.c_str(), kKey, "const", "/", text, sizeof text);
  node_value_t value;
  // Only a successful call leaves a value to free.
  if (KEPO_GRV_Utils_GetNodeValue(path.c_str(), kKey, "const", "/value", &value) == 0) {
    KEPO_GRV_Utils_FreeNodeValue(&value);
  }
}

// What is taken from the chip, and the core's memory handles with the blocks that they have out.
std::tuple<nvt_host::Usage, uint32_t, uint32_t> taken() {
  zqyra_utils_mem_stat_s handles[16];
  uint32_t count = std::size(handles), blocks = 0;
  if (ZQYRA_SDK_Utils_Mem_GetDebugStats(handles, &count) != 0) abort();
  for (uint32_t i = 0; i < count; ++i) blocks += handles[i].allocCount - handles[i].freeCount;
  return {nvt_host::usage(), count, blocks};
}

// Takes a copy, because a description is replaced by the container laid out from it, and sealing
// changes the container in place.
bool tryModel(std::string container) {
  // The shapes follow the descriptions. "next" takes a batch of 3 because "tile" repeats its input
  // three times. "flat" is 3 x 16 x 1 because "flatten" joins the last two dimensions of 3 x 4 x 4
  // into 4 * 4 = 16. "gray" has the one channel of an edge picture. All are built once, since they
  // are the same for every input.
  static const std::vector<ModelNetwork> networks = {{"net", network(2)},
                                                     {"next", network(3)},
                                                     {"heads", headsNetwork()},
                                                     {"flat", network(1, 3, 16, 1)},
                                                     {"gray", network(1, 1)}};
  // The test for empty comes first, since an empty input has no first character to look at.
  const bool description = !container.empty() && container[0] == '[';
  if (description) {
    container = layOutModel(networks, kVersion, container);
  } else {
    load(container, false);
  }
  bool ran = false;
  // Anything shorter than a header has no place for sums, so it is not sealed and has had its only
  // try above. If sealing is refused, the answer is false too.
  if (container.size() >= sizeof(model_header_t) && sealModel(container, kKey)) {
    ran = load(container, description);
    ask(container);
  }
  return ran;
}

std::vector<std::string> descriptionsThatRun() {
  // Two complete descriptions and five made of kHeads with a list behind it: seven in all, and
  // each must come to results before the first input is tried.
  std::vector<std::string> descriptions{kPictureNodes, kMatrixNodes};
  for (const char *const nodes : kBehindHeads) descriptions.push_back(std::string(kHeads) + nodes);
  return descriptions;
}

}  // namespace

std::vector<std::string> fuzzSeeds() {
  std::vector<std::string> seeds = descriptionsThatRun();
  // The same nodes twice: here inside a container, whose networks are mere filler because a
  // container gets no engine, and below as a bare description, which is laid out with the real
  // networks.
  seeds.push_back(layOutModel({{"net", "network"}, {"other", std::string(300, 'x')}}, kVersion, kNodes));
  seeds.push_back(kNodes);
  return seeds;
}

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  // Runs once, at the first input. The state is taken after the descriptions have run and not
  // straight after start, or whatever the first run leaves for good would count against the first
  // input.
  static const auto idle = [] {
    start();
    // Mutations reach a run only if these do. The first run also makes what the process keeps.
    for (const std::string &description : descriptionsThatRun()) {
      if (!tryModel(description)) abort();
    }
    return taken();
  }();
  tryModel({reinterpret_cast<const char *>(data), size});
  // Any difference counts, so giving back too much is caught like a leak. As this is checked after
  // every input, the process stops at the one that caused it.
  if (taken() != idle) abort();
  return 0;
}
