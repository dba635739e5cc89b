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
#include <memory>

#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/register_node.h"
#include "graph/src/base/Scramble.h"
#include "graph/src/utils/File.h"
#include "platform/novatek/startup.h"
#include "sdk/core/memory/utils_mem.h"
#include "sdk/core/osa/osa_mutex.h"
#include "sdk/core/utils/utils_rbtree.h"
#include "tools/model_writer.h"

using namespace KEPO::GRV;

namespace {

// Sealing, the plain XOR and loading all use this one key.
const std::string kKey(86, 'K');

void require(bool condition, const char *what) {
  if (condition) return;
  fprintf(stderr, "%s failed\n", what);
  exit(1);
}

template <class F>
double microseconds(F work) {
  // A steady clock measures elapsed time, so page faults and waiting count, and setting the
  // system's clock has no effect.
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

// Like loading, it takes its memory and gives it back.
void readSumAndXor(const std::string &path, size_t size, void *utils) {
  // This form of new leaves the bytes uninitialised. std::make_unique would first write zeros over
  // the whole 100 MB, a further pass that would flatter the loader.
  const std::unique_ptr<uint8_t[]> bytes(new uint8_t[size]);
  require(fread(bytes.get(), 1, size, openFile(path, "rb").get()) == size, "reading");
  uint32_t crc = 0;
  require(ZQYRA_ALG_Utils_CRC32_u64(utils, bytes.get(), size, &crc) == 0, "the first sum");
  // The XOR works in place on the whole file, so the second sum runs over changed bytes. Just the
  // statuses matter here, and the sums themselves are dropped.
  ModelKey(kKey.c_str()).grv_model_decrypt(bytes.get(), size, 0);
  require(ZQYRA_ALG_Utils_CRC32_u64(utils, bytes.get(), size, &crc) == 0, "the second sum");
}

void load(const std::string &path) {
  // Creation and destruction are both inside the measured time, to match the buffer that
  // readSumAndXor allocates and frees.
  kepo_graph_t graph = nullptr;
  require(KEPO_GRV_Graph_Create(&graph, path.c_str(), kKey.c_str()) == 0, "loading");
  KEPO_GRV_Graph_Destroy(graph);
}

size_t writeContainer(const std::string &path) {
  std::string container = layOutModel({{"net", std::string(100'000'000, 'n')}}, "", "[]");
  // Sealing comes before writing, and the size is taken afterwards, so the caller gets the length
  // of the file as it lies on the disk.
  require(sealModel(container, kKey) && writeFile(path, container.data(), container.size()) == 0, "writing");
  return container.size();
}

// The file is in the system's cache: a slow disk would only flatter the ratio.
void measureLoading() {
  // The process number keeps two benchmarks that run at once from overwriting each other's file.
  const std::string path = std::filesystem::temp_directory_path() / ("bench_graph_" + std::to_string(getpid()));
  const size_t size = writeContainer(path);
  zqyra_utils_mem_hndl_s *memory = nullptr;
  ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&memory);
  void *const utils = utilsHandle(memory);

  const auto compare = [&](const char *pages) {
    double plain = 1e18, loading = 1e18;
    // The two works take turns, so a slow spell of the machine hits both and not one side of the
    // ratio. The minimum of nine rounds is kept for each.
    for (int round = 0; round < 9; ++round) {
      plain = std::min(plain, microseconds([&] { readSumAndXor(path, size, utils); }));
      loading = std::min(loading, microseconds([&] { load(path); }));
    }
    printf("100 MB into %s pages: read, summed twice and XORed %.1f ms, loaded %.1f ms, %.2f times that\n", pages,
           plain / 1000, loading / 1000, loading / plain);
  };
  compare("fresh");
  // Page faults are a large part of both figures, and the chip's platform memory has none. So once more with a heap
  // that keeps its pages.
  mallopt(M_MMAP_MAX, 0);
  // Without mmap, large blocks come from the heap, and with this threshold its top is not given
  // back on free, so later rounds find their pages mapped; the minimum drops the first, which
  // still faults. The settings hold for the whole process, so the fresh pages have to be measured
  // before them.
  mallopt(M_TRIM_THRESHOLD, INT_MAX);
  compare("mapped");

  ZQYRA_ALG_Utils_Destroy(utils);
  std::filesystem::remove(path);
}

// A node that has its matrices and does nothing with them.
graph_register_node_param_t idleKind() {
  graph_register_node_param_t kind{"idle", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, {}};
  // The lambdas capture nothing, which lets them convert to the plain function pointers of the
  // structure. Creation makes the output matrix that the destroy function gives back.
  kind.create = [](register_node_share_t *share) {
    share->created = 1;
    return KEPO_Matrix_Create(share->output_blob, 1, 1000, 0, KEPO_MATRIX_32F, nullptr, nullptr, 0);
  };
  kind.destroy = [](register_node_share_t *share) { return KEPO_Matrix_Destroy(share->output_blob[0]); };
  kind.process = kind.control = [](register_node_share_t *) { return 0; };
  return kind;
}

void measureRuns(int nodes) {
  // The nodes form a chain: node i reads blob i and writes blob i + 1. With 4 nodes the input is
  // blob 0 and the result blob 4.
  const auto blob = [](int i) { return "a_blob_with_a_long_name_" + std::to_string(i); };
  std::string text;
  for (int i = 0; i < nodes; ++i) {
    // The first node opens the JSON list and the others put a comma before themselves; the closing
    // bracket is added when the container is laid out.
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
    // This is repeated for each frame, as setting the input is, so its cost is part of the figure
    // for stage runs.
    if (stage) KEPO_GRV_Engine_StageRunConfig(engine, stage, 0);
    return KEPO_GRV_Engine_SetInput(engine, first.c_str(), input) == 0 && KEPO_GRV_Engine_Run(engine) == 0 &&
           KEPO_GRV_Engine_GetResult(engine, last.c_str(), &type, &result) == 0;
  };
  // Null stands for a run of the whole graph. The cast gives both entries one type, without which
  // the list could not be deduced.
  for (const char *const stage : {static_cast<const char *>(nullptr), first.c_str()}) {
    constexpr int kFrames = 20000;
    double best = 1e18;
    for (int round = 0; round < 5; ++round) {
      // One frame is too short to time by itself, so a round times 20000 and the result is divided
      // by that number. The checks of the statuses are included.
      best = std::min(best, microseconds([&] {
                        for (int i = 0; i < kFrames; ++i) require(frame(stage), "a frame");
                      }));
    }
    printf("%2d idle nodes, input set, %s run, result read: %.2f us\n", nodes, stage ? "stage" : "whole",
           best / kFrames);
  }
  // The engine was created from the graph and the context, so it goes first.
  KEPO_GRV_Engine_Destroy(engine);
  KEPO_GRV_Graph_Destroy(graph);
  KEPO_GRV_Ctx_Destroy(ctx);
  KEPO_Matrix_Destroy(input);
}

}  // namespace

int main() {
  require(IT_SDK_Init() == 0, "the platform");
  // The && keeps the order and stops at the first failure: memory first, then mutexes and trees,
  // and the second step of the memory last.
  require(ZQYRA_SDK_Utils_Mem_Init() == 0 && ZQYRA_SDK_Osa_MutexInit() == 0 && ZQYRA_SDK_Utils_RbTreeInit() == 0 &&
              ZQYRA_SDK_Utils_Mem_Postinit() == 0,
          "the core");
  measureLoading();
  // Two lengths separate the fixed cost from that of a node: if 4 nodes take 1 us and 32 take 3.8
  // us, a node adds 2.8 / 28 = 0.1 us.
  for (const int nodes : {4, 32}) measureRuns(nodes);
  return IT_SDK_DeInit();
}
