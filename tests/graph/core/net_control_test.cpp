// What a net does beside running: its own commands, profiles, dumps, and a caller's inputs for one node.
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "algutils/include/kepo_image.h"
#include "tests/graph/support/fake_net.h"
#include "tests/support/allocation_count.h"

using namespace KEPO::GRV;

namespace {

// Each test works on a net of two nodes, net turning x and y into a and turn turning a into b,
// unless it opens one of its own. It puts the net into a state by commands, environment variables
// or a script for the nodes, runs it, and then reads answers from command records, the log or
// files. Those files land in a folder of this fixture, which lives exactly as long as one test.
class NetControl : public FakeNet {
 protected:
  // folder_ is set by its initializer before this body runs, so the directory can be made first
  // thing.
  NetControl() {
    std::filesystem::create_directories(folder_);
    // The profile test finds this 3 again as the batch of its performance record.
    KEPO_GRV_Ctx_SetBatchSize(ctx_, 3);
    load({{"Inference", "net", {"x", "y"}, {"a"}}, {"Permute", "turn", {"a"}, {"b"}}});
  }
  // This runs before the destructor of FakeNet, so the folder goes while the base's members still
  // exist.
  ~NetControl() override { std::filesystem::remove_all(folder_); }

  // A failed assertion leaves only this helper, not the test that called it. The log is taken, and
  // so emptied, only on failure; after a good run a test can still search it.
  void run(int times = 1) {
    for (int i = 0; i < times; ++i) ASSERT_EQ(KEPO_GRV_Engine_Run(engine()), 0) << log_.take();
  }
  // "Output_0.a" for each file since the last call.
  Names takeDumps() {
    Names names;
    for (const auto &file : std::filesystem::directory_iterator(folder_)) {
      const std::string name = file.path().filename();
      // Both Input_ and Output_ contain "put_", and starting there skips the dot of a prefix. In
      // "t.Input_0.x" the next dot is at 9, so 11 characters stay: the blob is cut to its first
      // letter. A name without "put_" shrinks to one letter, as npos + 2 wraps round to 1; a stray
      // profile file would show up as "p".
      names.push_back(name.substr(0, name.find('.', name.find("put_")) + 2));
      std::filesystem::remove(file);
    }
    // A directory is listed in no particular order, so expected lists must be written in sorted
    // order.
    std::sort(names.begin(), names.end());
    return names;
  }
  // Gives the whole text, or an empty string if there is no such file, because a stream that
  // failed to open is at its end at once.
  std::string profileFile() const {
    std::ifstream file(folder_ + "/profile.fake.json");
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Uses EXPECT because a fatal assertion can't stand in a function that returns a value.
  kepo_grv_perfinfo_t performance() const {
    kepo_grv_perfinfo_t info;
    EXPECT_EQ(control(nullptr, KEPO_GRV_NODE_GET_PERFINFO, &info), 0);
    return info;
  }
  // A null node name addresses the net itself. The switch comes by value, so callers can pass
  // braces, and plain {} switches off.
  void switchProfile(kepo_grv_perf_switch_t to) { ASSERT_EQ(control(nullptr, KEPO_GRV_NODE_SET_PERF_SWITCH, &to), 0); }
  void switchDumps(kepo_grv_dump_switch_t to) { ASSERT_EQ(control(nullptr, KEPO_GRV_NODE_SET_DUMP_SWITCH, &to), 0); }

  // The process id keeps test processes that run side by side out of each other's files.
  const std::string folder_ = testing::TempDir() + "net_control_" + std::to_string(getpid());
};

}  // namespace

TEST_F(NetControl, SumsUpMemoryInKilobytes) {
  ASSERT_EQ(start(), 0);
  kepo_grv_meminfo_t info;
  // Stale bits in every field show that the net overwrites the record instead of adding to it.
  memset(&info, 0xFF, sizeof info);
  ASSERT_EQ(control(nullptr, KEPO_GRV_NODE_GET_MEMINFO, &info), 0);
  EXPECT_EQ(std::tuple(info.host_mem_size_high, info.host_mem_size, info.dev_mem_size_high, info.dev_mem_size),
            std::tuple(1u, 3u, 0u, 1u));
  // A node that refuses is left out and the command still succeeds. What remains is 0x80000001, so
  // turn had added 0x80000002; together they make 0x100000003, which is the high word 1 and the
  // low word 3 above.
  script_.refusals = {{"turn", KEPO_GRV_NODE_GET_MEMINFO}};
  ASSERT_EQ(control(nullptr, KEPO_GRV_NODE_GET_MEMINFO, &info), 0);
  EXPECT_EQ(std::tuple(info.host_mem_size_high, info.host_mem_size), std::tuple(0u, 0x80000001u));
}

TEST_F(NetControl, TellsItsNameAndWhichInputsAreOnlyPreprocessed) {
  ASSERT_EQ(open({{"Preproc", "one", {"alone"}, {"a"}},
                  {"Preproc", "two", {"shared"}, {"b"}},
                  {"Inference", "net", {"a", "b", "shared", "tensor"}, {"out"}}}),
            0);
  // One record serves all questions. "alone" comes first and leaves a 1 behind, which the later
  // answers must clear, also for the unknown "none". "shared" doesn't count because the network
  // takes it directly as well.
  infer_name_type_t record{};
  for (const char *const blob : {"alone", "shared", "tensor", "none"}) {
    strcpy(record.name, blob);
    ASSERT_EQ(control(nullptr, NODE_CMD_NET_IS_PREPROC_INPUT, &record), 0);
    EXPECT_EQ(record.value, blob == std::string("alone")) << blob;
  }
  ASSERT_EQ(control(nullptr, NODE_CMD_NET_GET_NAME, &record), 0);
  EXPECT_STREQ(record.name, "fake");
}

TEST_F(NetControl, ProfilesWindowsOfRuns) {
  // A level to recognize later: once profiling is off, it must be back.
  ZQYRA_ALG_Log_SetModuleLevel("zqgrv", ZQYRA_ALG_LOG_ERROR);
  ASSERT_EQ(start(), 0);
  EXPECT_EQ(performance().ratio, 100);
  // usleep returns 0, which the node passes on as success. With at least 1 ms in each of the two
  // nodes, the total must exceed the inference time by 1 ms or more.
  script_.run = [](FakeNode &) { return usleep(1000); };
  switchProfile({1, 10, 1, folder_.c_str(), {}});
  // After every run, also the window's last: the means of one run.
  for (int i = 1; i <= 20; ++i) {
    run();
    EXPECT_EQ(logged("net fake profile"), i % 10 == 0) << i;
    const kepo_grv_perfinfo_t info = performance();
    EXPECT_EQ(info.batch, 3);
    EXPECT_GE(info.infer_ms, 1);
    EXPECT_GE(info.total_ms, info.infer_ms + 1);
    EXPECT_FLOAT_EQ(info.ratio, info.infer_ms / info.total_ms);
  }
  EXPECT_NE(profileFile().find("\"turn\":{"), std::string::npos);

  // Without a profile the next run is not measured, so its total reads 0.
  switchProfile({});
  EXPECT_EQ(ZQYRA_ALG_Log_GetModuleLevel("zqgrv"), ZQYRA_ALG_LOG_ERROR);
  run();
  EXPECT_EQ(performance().total_ms, 0);
}

TEST_F(NetControl, AWindowThatWasSwitchedOffLeavesNoCpuTimeToTheNext) {
  ASSERT_EQ(start(), 0);
  // Spins for 50 ms of processor time per node; sleeping would use none.
  script_.run = [](FakeNode &) {
    for (const clock_t start = clock(); clock() - start < CLOCKS_PER_SEC / 20;) continue;
    return 0;
  };
  // The window needs two runs but gets one, so it is cut off with its time already collected.
  // Carried over, that time alone would lift the next report to 50 ms or more.
  switchProfile({1, 2, 0, nullptr, {}});
  run();
  switchProfile({});
  script_.run = nullptr;
  switchProfile({1, 1, 0, nullptr, {}});
  log_.take();
  run();
  const std::string log = log_.take();
  EXPECT_LT(std::stod(log.substr(log.find("cpu_latency:") + 12)), 50) << log;
}

TEST_F(NetControl, TheEnvironmentChoosesWhichNetProfiles) {
  setEnv("ZQGRV_LOG_PRINT_LEVEL", "4");
  setEnv("ZQGRV_PROFILE_SWITCH", "1");
  setEnv("ZQGRV_PROFILE_NOT_COVER_SWITCH", "1");
  setEnv("ZQGRV_DUMP_PATH", folder_);
  // The environment is read anew at each start. Only "other" keeps this net, named fake, from
  // reporting, and the report comes before any run, with a cost of zero.
  for (const std::string name : {"other", "", "fake"}) {
    setEnv("ZQGRV_PROFILE_CHOOSE_NAME", name);
    ASSERT_EQ(start(), 0);
    EXPECT_EQ(logged("Node [ 1    - turn                ], average cost 0.000    ms"), name != "other");
  }
  EXPECT_EQ(profileFile(), "");  // the one before the first run doesn't count
  // A refused memory query is logged but doesn't keep the profile from being written.
  script_.refusals = {{"turn", KEPO_GRV_NODE_GET_MEMINFO}};
  run();
  EXPECT_TRUE(logged("get mem failed!!!!\n"));
  EXPECT_EQ(profileFile().substr(0, 14), "[\n{\"run_batch\"");
}

TEST_F(NetControl, DumpsSoManyNodeRuns) {
  ASSERT_EQ(start(), 0);
  switchDumps({1, 3, 0, 0, folder_.c_str(), nullptr, {}});
  // The limit of 3 counts nodes, not runs: two in the first run, one in the second, none left for
  // the third.
  for (const Names &dumps : {Names{"Output_0.a", "Output_1.b"}, Names{"Output_0.a"}, Names{}}) {
    run();
    EXPECT_EQ(takeDumps(), dumps);
  }
  // Without a path the dumps still go to the folder given before. The fourth number picks the
  // side: 0 outputs, 1 inputs, 2 both.
  switchDumps({1, 1, 0, 1, nullptr, "t", {}});
  run();
  EXPECT_EQ(takeDumps(), (Names{"t.Input_0.x", "t.Input_0.y"}));

  switchDumps({1, -1, 0, 2, nullptr, "", {}});
  // Takes the inputs of this node out of the dump, so x and y are missing below while its output
  // stays.
  node("net").m_input_name_state = -1;
  run();
  EXPECT_EQ(takeDumps(), (Names{"Input_1.a", "Output_0.a", "Output_1.b"}));
  switchDumps({});
  run();
  EXPECT_EQ(takeDumps(), Names{});
}

TEST_F(NetControl, DumpsEachImageAndTheCopyOfATransposeNode) {
  setEnv("ZQGRV_NODE_DUMP_SWITCH", "1");
  setEnv("ZQGRV_NODE_DUMP_DIRECTION", "2");
  setEnv("ZQGRV_DUMP_PATH", folder_);
  ASSERT_EQ(open({{"Preproc", "pre", {"i"}, {"x"}}, {"Inference", "net", {"x"}, {"a"}}}), 0);
  node("net").m_input_name_state = node("net").m_output_name_state = -1;
  node("net_out_transpose_inner").m_output_name_state = 1;
  kepo_image_t images[2];
  ASSERT_EQ(KEPO_Image_Create(images, 4, 4, KEPO_YRA_COLORSPACE_Y, 0, nullptr, 0, 0), 0);
  // Both entries are the same image, which is why it is destroyed once. The second one is dumped
  // as Input_16.
  images[1] = images[0];
  ASSERT_EQ(KEPO_GRV_Engine_SetInputImg(engine(), "i", images, 2), 0);
  run();
  // The full name has to be checked first, since takeDumps cuts it to one letter and deletes the
  // file.
  const std::filesystem::directory_iterator files(folder_);
  EXPECT_TRUE(std::any_of(begin(files), end(files), [](const auto &file) {
    return file.path().string().find("Output_2.a_transpose_inner") != std::string::npos;
  }));
  EXPECT_EQ(takeDumps(), (Names{"Input_0.i", "Input_16.i", "Input_2.a", "Output_0.x", "Output_2.a"}));
  KEPO_Image_Destroy(images[0]);
}

TEST_F(NetControl, DebugBottomsReplaceANodesActiveRows) {
  ASSERT_EQ(start(), 0);
  // Records without a name ask for all bottoms in order, and the count comes back as the 2 that
  // exist. A record with a name gets just that one, and the same matrix as before.
  grv_debug_bottom_t all[3] = {}, named{"y", {}};
  grv_debug_bottom_list_t list{all, 3};
  ASSERT_EQ(control("net", GRV_NODE_GET_DEBUG_BOTTOM_MATRIX, &list), 0);
  EXPECT_EQ(list.num, 2u);
  EXPECT_STREQ(all[1].name, "y");
  ASSERT_EQ(control("net", GRV_NODE_GET_DEBUG_BOTTOM_MATRIX, &(list = {&named, 1})), 0);
  EXPECT_EQ(named.matrix[0], all[1].matrix[0]);

  const kepo_matrix_t own = node("net").matrixOf("y");
  const auto row = [&](int index) { return *static_cast<float *>(KEPO_Matrix_ReadPtr(own, index, 0)); };
  float value = 0;
  for (const auto &[first, length] : {std::pair(0, 3), std::pair(0, 1), std::pair(1, 2)}) {
    ++value;
    // Filling both rows leaves open which of them the node copies from. The last round writes 3
    // and runs on rows 1 and 2, so row 0 keeps the 2 of the round before.
    for (const int i : {0, first}) *static_cast<float *>(KEPO_Matrix_WritePtr(named.matrix[0], i, 0)) = value;
    ASSERT_EQ(KEPO_Matrix_SetActiveRange(own, 0, first, length), 0);
    run();
    EXPECT_EQ(row(first), value);
    std::pair<int32_t, int32_t> range;
    KEPO_Matrix_GetActiveRange(own, 0, &range.first, &range.second);
    EXPECT_EQ(range, std::pair(first, length));
  }
  EXPECT_EQ(row(0), 2);  // it took no part in the last run
}

TEST_F(NetControl, ARefusedRequestForDebugBottomsChangesNothing) {
  ASSERT_EQ(open({{"Preproc", "pre", {"i"}, {"x"}},
                  {"Inference", "net", {"x"}, {"a"}},
                  {"Permute", "turn", {"a", "empty"}, {"b"}}}),
            0);
  const Tensor taken({1, 2});
  // Each case breaks one rule: node type, no records, too few, a matrix already filled in, too
  // many, a name that is no bottom of the node, and a bottom without matrices.
  struct {
    const char *node;
    std::vector<grv_debug_bottom_t> records;
    const char *line;
  } cases[] = {
      {"pre", {{}}, "node_type:Preproc is not support \n"},
      {"turn", {}, "infos is null\n"},
      {"turn", {{}}, "pParam->num:1 should more than  m_bottom_name num:2\n"},
      {"turn", {{}, {"", {nullptr, taken}}}, "infos[1].matrix[1] is not null"},
      {"turn", {{"a", {}}, {"a", {}}, {"a", {}}}, "name_cnt:3 should not more than  m_bottom_name num:2\n"},
      {"turn", {{"a", {}}, {"b", {}}}, "name:b is not correct\n"},
      {"turn", {{}, {}}, "m_mats is empty"},
  };
  for (auto &[name, records, line] : cases) {
    grv_debug_bottom_list_t list{records.data(), static_cast<uint32_t>(records.size())};
    EXPECT_EQ(control(name, GRV_NODE_GET_DEBUG_BOTTOM_MATRIX, &list), -1);
    EXPECT_TRUE(logged(line)) << line;
    // Holds also where the first record was acceptable and only the second failed: nothing half
    // done stays behind.
    EXPECT_TRUE(node(name).m_debug_bottoms.empty());
  }
}

TEST_F(NetControl, AWarmFrameAllocatesNothing) {
  const std::string picture(40, 'p'), tensor(40, 't'), result(40, 'r');  // too long to lie within a std::string
  ASSERT_EQ(open({{"Preproc", std::string(40, 'a'), {picture}, {"x"}},
                  {"Inference", std::string(31, 'b'), {"x", tensor}, {result}}}),
            0);
  kepo_image_t image = nullptr;
  ASSERT_EQ(KEPO_Image_Create(&image, 4, 4, KEPO_YRA_COLORSPACE_Y, 0, nullptr, 0, 0), 0);
  script_.deaf = true;
  for (const bool staged : {false, true}) {
    int before = 0;
    for (int i = 0; i < 2; ++i) {
      // Taken anew in each round, so the first round may allocate as it warms up and only the
      // second is compared. Everything in between counts, the checks too, hence pointers to the
      // strings and no copies.
      before = allocationCount();
      uint32_t type = 0;
      kepo_matrix_t matrix = nullptr;
      EXPECT_EQ(KEPO_GRV_Engine_SetInputImg(engine(), picture.c_str(), &image, 1), 0);
      EXPECT_EQ(KEPO_GRV_Engine_GetInput(engine(), tensor.c_str(), &matrix), 0);
      EXPECT_EQ(KEPO_GRV_Engine_SetInput(engine(), tensor.c_str(), matrix), 0);
      for (const std::string *const blob : {&picture, &tensor}) {
        KEPO_GRV_Engine_StageRunConfig(engine(), staged ? blob->c_str() : nullptr, 0);
      }
      EXPECT_EQ(KEPO_GRV_Engine_Run(engine()), 0);
      EXPECT_EQ(KEPO_GRV_Engine_GetResult(engine(), result.c_str(), &type, &matrix), 0);
    }
    EXPECT_EQ(allocationCount(), before);
  }
  KEPO_Image_Destroy(image);
}
