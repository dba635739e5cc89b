// Timing marks, statistics and the debug commands.
#include <algorithm>
#include <cstring>
#include <fstream>
#include <sstream>

#include "sdk/core/env.h"
#include "sdk/pipeline/metabuf_tracer.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {
namespace {

std::string contentOf(const std::string &path) {
  std::stringstream text;
  text << std::ifstream(path).rdbuf();
  std::remove(path.c_str());
  return text.str();
}

class Debug : public Pipeline {
 protected:
  // The chain 1, 2 beside 3, then 4 for each camera.
  Debug() {
    EXPECT_EQ(attach(1, kParallel) | attach(2, kParallel, 0, 1) | attach(3, kParallel), 0);
    zqyra_sdk_alg_desc_s last = describe(4);
    last.Debug = [](void *) { return -3; };
    EXPECT_EQ(attach(last, {kSingle, 0, kMultiCam, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}}), 0);
    EXPECT_EQ(addChannel({{1}, {2}, {3}, {4, 7}}), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(2));  // The clock begins at 0, which is no mark.
  }

  // Returns when the host link is done with them.
  void run(uint32_t count) {
    ASSERT_EQ(put(frames(Ids(count, 7))), 0);
    if (!onOutput) outputs(total_ += count);
    EXPECT_TRUE(eventually([&] { return scripts[4].entriesOut == 0; }));
  }

  const std::string file = testing::TempDir() + "pipeline_debug.txt";

 private:
  size_t total_ = 0;
};

TEST_F(Debug, MarksFollowAFrameThroughAllLinksWhileTheyAreOn) {
  std::vector<Frame> seen(3);
  std::atomic<size_t> count{0};
  onOutput = [&](Frame &frame) { seen[count] = frame, ++count; };
  for (const char *on : {"0", "1", "0"}) {
    const size_t before = count;
    ASSERT_EQ(command({"pl", "en", on}), 0);
    run(1);
    ASSERT_TRUE(eventually([&] { return count > before; }));
  }
  const zqyra_sdk_metabuf_time_s &in = seen[1].time[0], &first = seen[1].time[1], &last = seen[1].time[4];
  const Ids marks{1,
                  in.recv,
                  in.Frame_In,
                  in.Frame_out,
                  first.ChList_in,
                  first.ChlList_out,
                  first.Pool_in,
                  first.Pool_Out,
                  first.Alg_In,
                  first.Alg_Out,
                  first.Out_In,
                  first.Out_out,
                  last.ChList_in,
                  last.Alg_In,
                  last.Out_out,
                  last.Cb_Out};
  EXPECT_TRUE(std::is_sorted(marks.begin(), marks.end())) << testing::PrintToString(marks);
  EXPECT_EQ(first.bath, 1u);
  const Frame blank{};
  for (size_t i : {0, 2}) EXPECT_EQ(memcmp(seen[i].time, blank.time, sizeof blank.time), 0) << i;
}

TEST_F(Debug, TimingTablesComeAtTheirIntervalAndTheStatisticsAtTheStop) {
  scripts[1].onProcess = [](auto &&...) { return std::this_thread::sleep_for(std::chrono::milliseconds(2)), 0; };
  ASSERT_EQ(command({"general", "start"}), 0);
  ASSERT_EQ(command({"pl", "time_inval", "4"}), 0);
  run(9);
  EXPECT_EQ(log.count("frame_id:"), 3);
  EXPECT_TRUE(log.has("frame_id:8 | Total_Cb_Out(ms):"));
  ASSERT_EQ(command({"metabuf", "print"}), 0);
  ASSERT_EQ(command({"general", "stop"}), 0);
  ASSERT_EQ(command({"metabuf", "print"}), 0);
  EXPECT_EQ(log.count("-vpd_seq time cost"), 2);  // the name of type 101
}

TEST_F(Debug, TheDrawingShowsLinksChainsAndCameras) {
  ASSERT_EQ(command({"pl", "0", file}), 0);
  const std::string drawing = contentOf(file);
  for (const char *line :
       {"|--alg1(1) --> alg2(2)\n|--alg3(3)\n", "|--alg4(id:4 runmode:0x1)  multi-cam \n", "|--Hostlink[Test] \n"}) {
    EXPECT_NE(drawing.find(line), std::string::npos) << line;
  }
  EXPECT_TRUE(log.has("Container:Test algCnt:4 linkThreadCnt:2"));
  EXPECT_TRUE(log.has("alg4|     4| AlgType| 1|0xffffffff|   7                |"));
  run(3);
  ASSERT_EQ(command({"all", file}), 0);
  contentOf(file);
  EXPECT_TRUE(log.has("alg2| AlgType| 1|     2|     0|       3|     idle|"));
}

TEST_F(Debug, RunTimesCountFailuresApart) {
  scripts[3].onProcess = [](auto &&...) { return -1; };
  run(2);
  EXPECT_FALSE(log.has("[STATSTIC]"));
  ASSERT_EQ(command({"alg", "2"}), 0);
  run(1);
  yra::env::unset("YRA_FRAMEWORK_LOG_INTERVAL");
  EXPECT_TRUE(log.has("[ID 3:alg3]: [CameraId:-1 TotalNum:2 TotalTime:0ms Err:2] num:0 Max:0ms Min:0ms Avg:0ms."));
  EXPECT_TRUE(log.has("[ID 4:alg4]: [CameraId:7 TotalNum:2 "));

  const auto times = std::make_unique<zqyra_sdk_debug_time_s>();
  ASSERT_EQ(ZQYRA_SDK_Container_GetDebugTime(container, times.get()), 0);
  EXPECT_EQ(times->run[2].minTimeMs, 0u);
  EXPECT_STREQ(times->run[3].algName, "alg4");
  EXPECT_EQ(times->run[4].algId, 0u);
  EXPECT_EQ(times->create[3].handle, handles[3]);
}

TEST_F(Debug, TheTraceNamesAlgorithmsOfContainersThatAreGone) {
  ASSERT_EQ(ZQYRA_SDK_Container_Init(), 0);
  ASSERT_EQ(command({"tracer", "en", "1"}), 0);
  run(1);
  destroy();
  for (const char *path : {"/no such folder/trace", "/dev/full"}) {
    EXPECT_EQ(command({"tracer", path}), -1);
    EXPECT_TRUE(log.has(path)) << "the recording stays for the next try";
  }
  ASSERT_EQ(command({"tracer", file}), 0);
  EXPECT_NE(contentOf(file).find("alg4"), std::string::npos);
  EXPECT_EQ(ZQYRA_SDK_Container_DeInit(), 0);
}

TEST_F(Debug, ACommandOfManyTablesTellsOnceThatItsFileIsCutShort) {
  const std::string full = "/dev/full";
  for (const auto &words : std::vector<std::vector<std::string>>{
           {"all", full}, {"general", "stop", full}, {"pl", "time", full}, {"pl", "time", full}}) {
    log.clear();
    command(words);
    EXPECT_EQ(log.count("Failed to write file /dev/full\n"), 1) << testing::PrintToString(words);
  }
}

TEST_F(Debug, CommandsAnswerOddWords) {
  const struct {
    std::vector<std::string> words;
    int status;
    const char *text;
  } cases[] = {
      {{"pl"}, -1, "Invalid argc:1,must >=2"},
      {{"pl", "en"}, -1, "Invalid argc:2 for en"},
      {{"pl", "9"}, 0, "Invalid param"},
      {{"pl", "7"}, -1, "Invalid param"},
      {{"pl", "time_inval", "0"}, 0, "change 0 to 100"},
      {{"pl", "cmd"}, 0, "running line:"},
      {{"tracer", "file"}, -1, "nothing to report!"},
      {{"tracer", "en", "0"}, 0, "Same en flag!"},
      {{"alg", "1"}, -1, "when en=1"},
      {{"general", "go"}, -1, "Invalid cmd:go"},
      {{"metabuf", "x"}, -1, "only support: metabuf print"},
      {{"algdebug", "x"}, 0, "parameter is not valid!"},
      {{"algdebug", "2"}, 0, "alg[alg2]'s debug is null"},
      {{"algdebug", "9"}, 0, "alg id:9 is not exist"},
      {{"algdebug", "all"}, -3, "Alg Debug End:  alg[alg4]"},
  };
  for (const auto &row : cases) {
    log.clear();
    EXPECT_EQ(command(row.words), row.status) << row.text;
    EXPECT_TRUE(log.has(row.text)) << row.text;
  }
}

// Algorithm 4 holds its second frame until the first is out, as one does that waits for memory of its results. The
// command that waits for the algorithm has the standard output, so the first frame's timing table must do without.
TEST_F(Debug, AFramesTableWaitsForNoCommand) {
  Gate atOutput;
  onOutput = [&](Frame &) { atOutput.pass(); };
  std::atomic<bool> inSecond{false}, firstLeft{false};
  scripts[4].onProcess = [&](Instance &, FrameList &list, Services) {
    if (list.bufs[0]->frameId == 0) return 0;
    inSecond = true;
    firstLeft = eventually([&] { return scripts[4].entriesOut == 1; });
    return 0;
  };
  ASSERT_EQ(command({"pl", "time", file + "2"}), 0);
  ASSERT_EQ(put(frames({7})), 0);
  ASSERT_TRUE(atOutput.reached());
  ASSERT_EQ(put(frames({7})), 0);
  ASSERT_TRUE(eventually([&] { return inSecond.load(); }));

  std::thread console([&] { EXPECT_EQ(command({"algdebug", "all", file}), -3); });
  EXPECT_TRUE(eventually([&] { return std::ifstream(file).is_open(); }));
  atOutput.open = true;
  console.join();
  destroy();
  EXPECT_TRUE(firstLeft);
  std::remove(file.c_str());
  std::remove((file + "2").c_str());
  EXPECT_TRUE(log.has("frame_id:0 | Total_Cb_Out(ms):"));
}

TEST_F(Debug, TheTracerSharesABatchsTimeAmongItsFrames) {
  const zqyra_sdk_metabuf_trace_prm_s prm{"T", 1, 0, 61, 0, 1};
  zqyra_sdk_metabuf_trace_s *tracer = nullptr;
  ASSERT_EQ(ZQYRA_SDK_Utils_MetaBufDebug_Create(&tracer, &prm), 0);
  Frame frame{};
  frame.numData = 2;
  frame.data[1].type = 61;
  frame.time[0].recv = 100;
  zqyra_sdk_metabuf_time_s &time = frame.time[1];
  time.Alg_In = 110, time.Alg_Out = 150, time.bath = 4, time.Out_In = 157, time.algTime = 21, time.algCountAlt = 3;
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufDebug_Process(tracer, &frame), 0);
  EXPECT_EQ(command({"metabuf", "print"}), 0);
  for (const char *text : {"curr     [ 57.00]", "curr     [ 10.00]", "curr     [  7.00]", "100 frame per cycle"}) {
    EXPECT_TRUE(log.has(text)) << text;
  }
  for (uintptr_t i = 1; i <= 256; ++i) {
    frame.chnHandle = reinterpret_cast<void *>(i);
    EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufDebug_ProcessAlg(tracer, &frame), i < 256 ? 0 : -1);
  }
  EXPECT_EQ(ZQYRA_SDK_Utils_MetaBufDebug_Delete(tracer), 0);
}

}  // namespace
}  // namespace pipeline_test
