// What a hostile model file can reach: the container's reader, the node definitions and the questions to a file.
//
// An input that begins with '[' is a description of nodes; any other is a container. It is loaded as it is, and once
// more with sums and key put right, as by somebody who has the key.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "algutils/include/alg_log.h"
#include "graph/include/kepo_grv.h"
#include "graph/src/base/ZQModeParser.h"
#include "platform/novatek/startup.h"
#include "sdk/core/osa_mutex.h"
#include "sdk/core/utils_mem.h"
#include "sdk/core/utils_rbtree.h"
#include "tests/fuzz/target.h"
#include "tools/model_writer.h"

using namespace KEPO::GRV;

namespace {

constexpr char kKey[] = "AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8gISIjJCUmJygpKissLS4vMDEyMzQ1Njc4OTo7PD0+Pw==";

constexpr char kVersion[] = R"({"version_cfg_file":"1.48.0","version_engines":["npu:1.2.3"],"version_alg":"V2"})";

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
{"name":"stn","type":"STN","param":{"theta_1_1":1.5}}])";

int quiet(uint32_t, uint32_t, const char *, va_list) {
  return 0;
}

void start() {
  static const zqyra_utils_log_write_fn writer = quiet;
  ZQYRA_SDK_Utils_LogRegister(&writer);
  ZQYRA_ALG_Log_SetModuleLevel("zqgrv", 0);
  if (IT_SDK_Init() != 0 || ZQYRA_SDK_Utils_Mem_Init() != 0 || ZQYRA_SDK_Osa_MutexInit() != 0 ||
      ZQYRA_SDK_Utils_RbTreeInit() != 0 || ZQYRA_SDK_Utils_Mem_Postinit() != 0) {
    abort();
  }
}

void load(const std::string &container) {
  ZQModelParser parser;
  if (parser.create(nullptr, container.data(), container.size(), kKey) != 0) return;
  IParser::NodeDefs node_defs;
  parser.parse(node_defs, {});
}

void ask(const std::string &container) {
  static const int file = memfd_create("model", 0);
  static const std::string path = "/proc/self/fd/" + std::to_string(file);
  if (ftruncate(file, 0) != 0 || pwrite(file, container.data(), container.size(), 0) < 0) abort();
  char text[256];
  KEPO_GRV_Utils_GetAlgVersion(path.c_str(), kKey, text, sizeof text);
  KEPO_GRV_Utils_GetNodeJsonStr(path.c_str(), kKey, "const", "/", text, sizeof text);
  node_value_t value;
  if (KEPO_GRV_Utils_GetNodeValue(path.c_str(), kKey, "const", "/value", &value) == 0) {
    KEPO_GRV_Utils_FreeNodeValue(&value);
  }
}

}  // namespace

std::vector<std::string> fuzzSeeds() {
  return {layOutModel({{"net", "network"}, {"other", std::string(300, 'x')}}, kVersion, kNodes), kNodes};
}

int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static const bool started = (start(), true);
  static_cast<void>(started);
  std::string container(reinterpret_cast<const char *>(data), size);
  if (size > 0 && data[0] == '[') {
    container = layOutModel({{"net", "n"}}, kVersion, container);
  } else {
    load(container);
  }
  if (container.size() < sizeof(model_header_t) || !sealModel(container, kKey)) return 0;
  load(container);
  ask(container);
  return 0;
}
