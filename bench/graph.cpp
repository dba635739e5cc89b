// Loading a container of 100 MB, beside the work that can't be done without: reading the file, two passes of our CRC-32
// and one XOR. At most 1.5 times that is meant. Then what an engine adds to the runs of its nodes; under 10
// microseconds are meant.
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdio>
#include <filesystem>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/register_node.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/base/ZQModeParser.h"
#include "platform/novatek/startup.h"
#include "sdk/core/osa_mutex.h"
#include "sdk/core/utils_mem.h"
#include "sdk/core/utils_rbtree.h"
#include "tools/model_writer.h"

using namespace KEPO::GRV;

namespace {

const std::string kKey(86, 'K');

void require(bool condition, const char *what) {
  if (condition) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

template <class F>
double microseconds(F work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

void *utilsHandle(zqyra_utils_mem_hndl_s *memory) {
  kepo_grv_platform_config_t platform{};
  platform.platform_type = PLATFORM_TYPE;
  zqyra_alg_utils_create_param_tag param{};
  param.platform_config = &platform;
  param.name = "bench";
  param.mem_handle = memory;
  void *utils = nullptr;
  require(ZQYRA_ALG_Utils_Create(&utils, &param) == 0, "the utility handle");
  return utils;
}

void readSumAndXor(const std::string &path, std::string &bytes, void *utils) {
  require(fread(bytes.data(), 1, bytes.size(), openFile(path, "rb").get()) == bytes.size(), "reading");
  uint32_t crc = 0;
  ZQYRA_ALG_Utils_CRC32_u64(utils, bytes.data(), bytes.size(), &crc);
  ModelKey(kKey.c_str()).grv_model_decrypt(reinterpret_cast<uint8_t *>(bytes.data()), bytes.size(), 0);
  ZQYRA_ALG_Utils_CRC32_u64(utils, bytes.data(), bytes.size(), &crc);
}

void load(const std::string &path) {
  kepo_graph_t graph = nullptr;
  require(KEPO_GRV_Graph_Create(&graph, path.c_str(), kKey.c_str()) == 0, "loading");
  KEPO_GRV_Graph_Destroy(graph);
}

void measureLoading() {
  // The chip's platform memory is there before anybody asks. The stand-in takes three copies of it from the heap, whose
  // page faults would hide all else; so the heap keeps its pages, and both sides work on memory that is mapped.
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, INT_MAX);

  constexpr size_t kBytes = 100'000'000;
  const std::string path = std::filesystem::temp_directory_path() / ("bench_graph_" + std::to_string(getpid()));
  std::string container = layOutModel({{"net", std::string(kBytes, 'n')}}, "", "[]");
  require(sealModel(container, kKey) && writeFile(path, container.data(), container.size()) == 0, "writing");
  zqyra_utils_mem_hndl_s *memory = nullptr;
  ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&memory);
  void *const utils = utilsHandle(memory);

  double plain = 1e18, loading = 1e18, block = 1e18;
  for (int round = 0; round < 9; ++round) {
    plain = std::min(plain, microseconds([&] { readSumAndXor(path, container, utils); }));
    loading = std::min(loading, microseconds([&] { load(path); }));
    block = std::min(block, microseconds([&] { require(alloc_mem_cnn(memory, kBytes) != nullptr, "the block"); }));
  }
  printf("100 MB read, summed twice and XORed: %.1f ms\n", plain / 1000);
  printf("100 MB loaded: %.1f ms, %.2f times that; without the %.1f ms in which the stand-in fills its block %.2f\n",
         loading / 1000, loading / plain, block / 1000, (loading - block) / plain);
  ZQYRA_ALG_Utils_Destroy(utils);
  std::filesystem::remove(path);
}

// A node that has its matrices and does nothing with them.
graph_register_node_param_t idleKind() {
  graph_register_node_param_t kind{"idle", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, {}};
  kind.create = [](register_node_share_t *share) {
    share->created = 1;
    return KEPO_Matrix_Create(share->output_blob, 1, 1000, 0, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  };
  kind.destroy = [](register_node_share_t *share) { return KEPO_Matrix_Destroy(share->output_blob[0]); };
  kind.process = kind.control = [](register_node_share_t *) { return 0; };
  return kind;
}

void measureRuns(int nodes) {
  const auto blob = [](int i) { return "a_blob_with_a_long_name_" + std::to_string(i); };
  std::string text;
  for (int i = 0; i < nodes; ++i) {
    text += std::string(i == 0 ? "[" : ", ") + R"({"name": "node)" + std::to_string(i) + R"(", "bottom": [")" +
            blob(i) + R"("], "top": [")" + blob(i + 1) +
            R"("], "type": "Register", "param": {"register_name": "idle"}})";
  }
  std::string container = layOutModel({}, "", text + "]");
  graph_register_node_param_t kind = idleKind();
  kepo_ctx_t ctx = nullptr;
  kepo_graph_t graph = nullptr;
  kepo_engine_t engine = nullptr;
  kepo_matrix_t input = nullptr;
  require(sealModel(container, kKey) && KEPO_GRV_Ctx_CreateDefault(&ctx) == 0, "the context");
  KEPO_GRV_Graph_Create_inner(&graph, nullptr, kKey.c_str(), container.data(), container.size(), &kind, 1);
  require(KEPO_GRV_Engine_Create(&engine, graph, ctx) == 0, "the engine");
  KEPO_Matrix_Create(&input, 1, 1000, 0, KEPO_MATRIX_32F, nullptr, nullptr, 0);

  const std::string first = blob(0), last = blob(nodes);
  const auto frame = [&](const char *stage) {
    uint32_t type = 0;
    kepo_matrix_t result = nullptr;
    if (stage) KEPO_GRV_Engine_StageRunConfig(engine, stage, 0);
    return KEPO_GRV_Engine_SetInput(engine, first.c_str(), input) == 0 && KEPO_GRV_Engine_Run(engine) == 0 &&
           KEPO_GRV_Engine_GetResult(engine, last.c_str(), &type, &result) == 0;
  };
  for (const char *const stage : {static_cast<const char *>(nullptr), first.c_str()}) {
    constexpr int kFrames = 20000;
    double best = 1e18;
    for (int round = 0; round < 5; ++round) {
      best = std::min(best, microseconds([&] {
                        for (int i = 0; i < kFrames; ++i) require(frame(stage), "a frame");
                      }));
    }
    printf("%2d idle nodes, input set, %s run, result read: %.2f us\n", nodes, stage ? "stage" : "whole",
           best / kFrames);
  }
  KEPO_GRV_Engine_Destroy(engine);
  KEPO_GRV_Graph_Destroy(graph);
  KEPO_GRV_Ctx_Destroy(ctx);
  KEPO_Matrix_Destroy(input);
}

}  // namespace

int main() {
  require(IT_SDK_Init() == 0, "the platform");
  require(ZQYRA_SDK_Utils_Mem_Init() == 0 && ZQYRA_SDK_Osa_MutexInit() == 0 && ZQYRA_SDK_Utils_RbTreeInit() == 0 &&
              ZQYRA_SDK_Utils_Mem_Postinit() == 0,
          "the core");
  measureLoading();
  for (const int nodes : {4, 32}) measureRuns(nodes);
  return IT_SDK_DeInit();
}
