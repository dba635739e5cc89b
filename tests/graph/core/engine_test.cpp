// Engines through their plain functions, on nodes that add numbers.
#include <gtest/gtest.h>

#include "algutils/include/kepo_image.h"
#include "tests/graph/support/graph.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

using namespace KEPO::GRV;

namespace {

const std::string kSource = R"("source": 1)";

// Each test starts with a fresh default context and usually calls open() to get a graph and an
// engine, which run(), write() and result() then use. The destructor closes engine and graph
// before the context and then expects no TestNode to be alive, so a node that outlives its engine
// fails the test that made it.
class EngineTest : public testing::Test {
 protected:
  EngineTest() { EXPECT_EQ(KEPO_GRV_Ctx_CreateDefault(&ctx_), 0); }
  ~EngineTest() override {
    close();
    EXPECT_EQ(KEPO_GRV_Ctx_Destroy(ctx_), 0);
    EXPECT_EQ(TestNode::alive, 0);
  }

  // The engine goes first, because a graph refuses to be destroyed while an engine holds it.
  // std::exchange empties each handle before the call is made, so a second close() finds null and
  // does nothing.
  void close() {
    EXPECT_TRUE(!engine_ || KEPO_GRV_Engine_Destroy(std::exchange(engine_, nullptr)) == 0);
    EXPECT_TRUE(!graph_ || KEPO_GRV_Graph_Destroy(std::exchange(graph_, nullptr)) == 0) << log_.take();
  }
  // Joins the node texts with commas, loads them as one graph and returns the status of the
  // engine's creation unchecked, so that a test can also expect a failure. The calls recorded
  // while loading are dropped; what TestNode::takeCalls() yields afterwards comes from the
  // engine's creation.
  int open(const Names &nodes) {
    close();
    std::string text;
    for (const std::string &node : nodes) text += (text.empty() ? "" : ",") + node;
    graph_ = loadGraph(text);
    EXPECT_TRUE(graph_) << log_.take();
    TestNode::takeCalls();
    return KEPO_GRV_Engine_Create(&engine_, graph_, ctx_);
  }
  // x -A-> a -B-> b -C-> c -D-> d -E-> e
  void openChain() {
    // B, C and D hand the number on and E multiplies it by 3, so a 2 written to x comes out of e
    // as 6.
    ASSERT_EQ(open({sumNode("A", {"x"}, {"a"}, kSource), sumNode("B", {"a"}, {"b"}), sumNode("C", {"b"}, {"c"}),
                    sumNode("D", {"c"}, {"d"}), sumNode("E", {"d"}, {"e"}, R"("factor": 3)")}),
              0);
  }

  // The nodes that ran, or "failed".
  std::string run() {
    // Calls left from creation or an earlier run are dropped first. Each recorded call reads like
    // "A.create", and the part before the dot is the node, so a full run of the chain gives
    // "ABCDE" and a run in which no node took part gives an empty string.
    TestNode::takeCalls();
    if (KEPO_GRV_Engine_Run(engine_) != 0) return "failed";
    std::string nodes;
    for (const std::string &call : TestNode::takeCalls()) nodes += call.substr(0, call.find('.'));
    return nodes;
  }
  // Sets the first element of the engine's own input matrix. A failed ASSERT leaves just this
  // helper, and the calling test goes on.
  void write(const char *blob, float value) {
    kepo_matrix_t matrix = nullptr;
    ASSERT_EQ(KEPO_GRV_Engine_GetInput(engine_, blob, &matrix), 0);
    *static_cast<float *>(KEPO_Matrix_WritePtr(matrix, 0, 0)) = value;
  }
  // -1: refused.
  float result(const char *blob) {
    // Starts at a value that the comparison below would not accept, so a call that succeeds
    // without filling in the type is noticed.
    uint32_t type = 99;
    kepo_matrix_t matrix = nullptr;
    if (KEPO_GRV_Engine_GetResult(engine_, blob, &type, &matrix) != 0) return -1;
    EXPECT_EQ(type, NetResultTensor);
    return TestNode::firstOf(matrix);
  }
  // The status is wide enough for signed and unsigned returns alike: -1 given back as a uint32_t
  // arrives as 4294967295 and the cast turns it into -1 again. The log is taken on each call, so
  // the expected line must have been written since the last take, and a success also uses the log
  // up.
  testing::AssertionResult refused(int64_t status, const std::string &line) {
    const std::string log = log_.take();
    if (static_cast<int32_t>(status) == -1 && log.find(line) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << status << ", " << log;
  }

  // Members are built before the constructor's body and destroyed after the destructor's, so the
  // services and the log capture are in place for as long as context, graph and engine exist.
  DataTypes services_;
  AlgLogCapture log_;
  kepo_ctx_t ctx_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  kepo_engine_t engine_ = nullptr;
};

}  // namespace

TEST_F(EngineTest, RunsItsNodesInOrderOnItsOwnInputOrTheCallers) {
  openChain();
  write("x", 2);
  EXPECT_EQ(run(), "ABCDE");
  EXPECT_EQ(result("e"), 6);

  // The caller's matrix replaces the engine's own: its first element 5 times E's factor 3 gives
  // 15. What the engine hands back later is the same handle, not a copy.
  const Tensor own({1, 2}, {5, 0});
  ASSERT_EQ(KEPO_GRV_Engine_SetInput(engine_, "x", own), 0);
  EXPECT_EQ(run(), "ABCDE");
  EXPECT_EQ(result("e"), 15);
  kepo_matrix_t inputs[2] = {};
  // Goes in as the room in the array and comes back as the number of matrices.
  uint32_t num = 2;
  ASSERT_EQ(KEPO_GRV_Engine_GetInputAllMat(engine_, "x", inputs, &num), 0);
  EXPECT_EQ(num, 1u);
  EXPECT_EQ(inputs[0], own);
}

TEST_F(EngineTest, AGraphHasOneEngineAtATime) {
  openChain();
  kepo_engine_t second = nullptr;
  // The refusal must leave the new handle null and the first engine usable, which the full run
  // below confirms.
  EXPECT_TRUE(refused(KEPO_GRV_Engine_Create(&second, graph_, ctx_), "one graph only support one engine now\n"));
  EXPECT_EQ(second, nullptr);
  EXPECT_EQ(KEPO_GRV_Graph_Destroy(graph_), -1);
  EXPECT_EQ(run(), "ABCDE");

  // Once its engine is gone the graph may serve another. The batch size is put into the context
  // before the engine is created, since that is when the engine takes it over.
  ASSERT_EQ(KEPO_GRV_Engine_Destroy(engine_), 0);
  ASSERT_EQ(KEPO_GRV_Ctx_SetBatchSize(ctx_, 3), 0);
  ASSERT_EQ(KEPO_GRV_Engine_Create(&engine_, graph_, ctx_), 0);
  ASSERT_EQ(KEPO_GRV_Ctx_Destroy(ctx_), 0);  // the engine has its own
  // A new context for the destructor to destroy.
  ASSERT_EQ(KEPO_GRV_Ctx_CreateDefault(&ctx_), 0);
  EXPECT_EQ(KEPO_GRV_Engine_GetBatchSize(engine_), 3u);
  write("x", 1);
  EXPECT_EQ(run(), "ABCDE");
  EXPECT_EQ(result("e"), 3);
}

TEST_F(EngineTest, NodesAreAskedAgainUntilTheyAreReady) {
  // B stands before A but reads what A makes. It is not ready when first asked, A is created next,
  // and then B is asked a second time.
  ASSERT_EQ(open({sumNode("B", {"a"}, {"b"}), sumNode("A", {"x"}, {"a"}, kSource)}), 0);
  EXPECT_EQ(TestNode::takeCalls(), (Names{"B.create", "A.create", "B.create"}));
  // Each one's waiting counts anew.
  EXPECT_EQ(
      open({sumNode("A", {"x"}, {"a"}, kSource + R"(, "wait": 15)"), sumNode("B", {"a"}, {"b"}, R"("wait": 15)")}), 0);
}

TEST_F(EngineTest, OneThatFailsHalfMadeLeavesNothing) {
  const std::string first = sumNode("A", {"x"}, {"a"}, kSource);
  // B fails in three ways: by never getting ready, by an error from its create function, and by
  // being of a kind whose node cannot be made. A has been handled before it in each case.
  const std::pair<std::string, const char *> cases[] = {
      {sumNode("B", {"a"}, {"b"}, R"("wait": -1)"), "node B never gets ready"},
      {sumNode("B", {"a"}, {"b"}, R"("create": -3)"), "KEPO_GRV_SOK == ret"},
      {R"({"name": "B", "type": "Mean", "bottom": ["a"], "top": ["b"], "param": {"mean": [1.0]}})", "pnode != NULL"},
  };
  for (const auto &[second, line] : cases) {
    EXPECT_TRUE(refused(open({first, second}), line));
    EXPECT_EQ(engine_, nullptr);
    // The half-made engine must have let go of the graph; otherwise the close() at the start of
    // the next open() could not destroy it.
    EXPECT_EQ(graph_->getRef(), 0u);
  }
}

TEST_F(EngineTest, ANodeEndsARunWithOneAndFailsItWithAnythingElse) {
  // With 1 the run stops after A and still counts as a success, so B is missing from the list. 2
  // and -1 make the run itself return an error.
  for (const auto &[answer, nodes] : {std::pair("1", "A"), std::pair("2", "failed"), std::pair("-1", "failed")}) {
    ASSERT_EQ(open({sumNode("A", {"x"}, {"a"}, kSource + R"(, "process": )" + answer), sumNode("B", {"a"}, {"b"})}), 0);
    EXPECT_EQ(run(), nodes);
  }
  // The log is not taken inside the loop, so it holds what all three cases wrote.
  EXPECT_NE(log_.take().find("GRV runtime failure\n"), std::string::npos);
}

TEST_F(EngineTest, BreakPointsCutRunsIntoRanges) {
  openChain();
  // Neither the order of the break points nor the repeated D matters: B and D cut the chain into
  // A, BC and DE. Each run does one range, stopping before the break point, and after the last
  // range the next run begins at A again.
  for (const char *const node : {"D", "B", "D"}) ASSERT_EQ(KEPO_GRV_Engine_BreakPointRunConfig(engine_, node), 0);
  EXPECT_EQ(run(), "A");
  // A refused name changes neither the ranges nor the place reached, so the next run is BC.
  EXPECT_TRUE(refused(KEPO_GRV_Engine_BreakPointRunConfig(engine_, "F"), "node_name:F is not in the model"));
  for (const char *const nodes : {"BC", "DE", "A"}) EXPECT_EQ(run(), nodes);

  ASSERT_EQ(KEPO_GRV_Engine_BreakPointRunConfig(engine_, "A"), 0);  // begins anew, with a range of no node
  for (const char *const nodes : {"", "A", "BC"}) EXPECT_EQ(run(), nodes);
  // A null name removes all break points.
  ASSERT_EQ(KEPO_GRV_Engine_BreakPointRunConfig(engine_, nullptr), 0);
  EXPECT_EQ(run(), "ABCDE");
}

TEST_F(EngineTest, BreakPointsAndStagesEndEachOther) {
  openChain();
  ASSERT_EQ(KEPO_GRV_Engine_BreakPointRunConfig(engine_, "C"), 0);
  // Setting a stage drops the break point at C, so the run goes through to E. The run uses the
  // fresh input up, and the next one finds nothing to compute.
  ASSERT_EQ(KEPO_GRV_Engine_StageRunConfig(engine_, "x", 0), 0);
  EXPECT_EQ(run(), "ABCDE");
  EXPECT_EQ(run(), "");
  // The other way round, a break point ends stage running: the run no longer needs a fresh input
  // and stops before E.
  ASSERT_EQ(KEPO_GRV_Engine_BreakPointRunConfig(engine_, "E"), 0);
  EXPECT_EQ(run(), "ABCD");
}

TEST_F(EngineTest, StageRunsComputeWhatDependsOnFreshInputs) {
  // C needs both a and b, while ax depends on x alone and can be read before y has arrived.
  ASSERT_EQ(open({sumNode("A", {"x"}, {"a", "ax"}, kSource), sumNode("B", {"y"}, {"b"}, kSource),
                  sumNode("C", {"a", "b"}, {"c"})}),
            0);
  const auto stage = [&](const char *blob, uint32_t reset = 0) {
    EXPECT_EQ(KEPO_GRV_Engine_StageRunConfig(engine_, blob, reset), 0);
    return run();
  };
  write("x", 1);
  write("y", 10);
  EXPECT_EQ(stage("a"), "");  // no input
  EXPECT_EQ(stage("x"), "A");
  EXPECT_EQ(result("ax"), 1);
  // C has not run yet, so its result is refused.
  EXPECT_EQ(result("c"), -1);
  // A's result from the previous stage is still held, so C can run with 1 + 10 = 11.
  EXPECT_EQ(stage("y"), "BC");
  EXPECT_EQ(result("c"), 11);

  write("x", 2);
  // With reset set, b from the stage before still serves this run, so C gives 2 + 10 = 12.
  // Afterwards the held results are dropped, which is why y alone then runs B but not C.
  EXPECT_EQ(stage("x", 1), "AC");
  EXPECT_EQ(result("c"), 12);  // forgotten, but to be read until the next run
  EXPECT_EQ(stage("y"), "B");
  EXPECT_EQ(result("c"), -1);
  // A null blob ends stage running, and the whole graph runs again.
  EXPECT_EQ(stage(nullptr), "ABC");
  EXPECT_EQ(result("c"), 12);
}

TEST_F(EngineTest, ImagesComeBackAsTheyWereSet) {
  // The node never looks at its input.
  graph_register_node_param_t kind = TestNode::kind();
  kind.create = [](register_node_share_t *share) { return share->created = 1, 0; };
  graph_ = loadGraph(sumNode("A", {"x"}, {"a"}), {kind});
  ASSERT_EQ(KEPO_GRV_Engine_Create(&engine_, graph_, ctx_), 0);
  kepo_image_t images[3] = {}, back[3] = {};
  // The third image stays null, so that setting three of them is refused at image[2].
  for (int i = 0; i < 2; ++i)
    ASSERT_EQ(KEPO_Image_Create(&images[i], 4, 4, KEPO_YRA_COLORSPACE_Y, 0, nullptr, 0, 0), 0);

  uint32_t num = 3;
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInputImg(engine_, "x", back, &num), "m_images is empty"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInputImg(engine_, "x", images, 3), "image[2]"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInputImg(engine_, "x", images, 0), "is null or 0"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInputImg(engine_, "x", images, -1), "((num) > (0))"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInputImg(engine_, "a", images, 2), "error:a is not input blob name"));
  ASSERT_EQ(KEPO_GRV_Engine_SetInputImg(engine_, "x", images, 2), 0);
  // Too little room shortens the answer instead of failing: room for 1 gives 1 image, room for 3
  // gives the 2 that were set. The smaller room comes first because back[1] must still be null
  // then. The assignment inside the call resets num, which the previous call overwrote.
  for (const auto &[room, count] : {std::pair(1u, 1u), std::pair(3u, 2u)}) {
    ASSERT_EQ(KEPO_GRV_Engine_GetInputImg(engine_, "x", back, &(num = room)), 0);
    EXPECT_EQ(num, count);
    EXPECT_TRUE(std::equal(back, back + count, images));
    EXPECT_EQ(back[count], nullptr);
  }
  // The images remain the caller's to destroy after the engine has been given them.
  for (int i = 0; i < 2; ++i) KEPO_Image_Destroy(images[i]);
}

TEST_F(EngineTest, RefusesWhatDoesNotFit) {
  // A blob name may have 63 characters when an input is set. The graph still loads with one of 64;
  // the refusal comes from SetInput.
  const std::string longest(63, 'x'), too_long(64, 'x');
  ASSERT_EQ(open({sumNode("A", {longest, too_long}, {"a"}, kSource), sumNode("B", {"a"}, {"b"})}), 0);
  // The first dimension of two is 2, more than the engine's batch allows.
  const Tensor one({1, 2}), two({2, 2});
  kepo_matrix_t matrix = nullptr;
  kepo_image_t image = nullptr;
  uint32_t number = 0;
  EXPECT_EQ(KEPO_GRV_Engine_SetInput(engine_, longest.c_str(), one), 0);
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInput(engine_, too_long.c_str(), one), "blob name is too long!\n"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInput(engine_, longest.c_str(), two), "((m_cur_batch_size) <= (m_batch"));
  // No node reads b, so there is none to give the matrix to. B does read a, so the next call gets
  // as far as checking the matrix itself.
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInput(engine_, "b", one), "node_name != \"\""));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInput(engine_, "a", nullptr), "Matrix_Is_Valid"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInput(engine_, "a", &matrix), "error:a is not input blob name"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetResult(engine_, "a", &number, &matrix), "error:a is not input blob name"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInputAllMat(engine_, "a", &matrix, &number), "might be 0"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInputImg(engine_, "a", &image, &number), "might be 0"));

  EXPECT_EQ(KEPO_GRV_Node_Control(engine_, "A", 77, &number), -7);  // the node's own answer
  EXPECT_TRUE(refused(KEPO_GRV_Node_Control(engine_, "Z", 77, &number), "error node_name:Z  can't find it"));
  // The node name is null as well, but it is the command that the log complains of.
  EXPECT_TRUE(refused(KEPO_GRV_Node_Control(engine_, nullptr, 0xFFFF1006, &number), "Unsupport cmd:0xffff1006"));
  EXPECT_TRUE(refused(KEPO_GRV_Node_Control(engine_, "A", 0xFFFF1007, &number), "GRV_NODE_CMD_MAX_NUM"));
  EXPECT_TRUE(refused(KEPO_GRV_Node_Control(engine_, "A", 77, nullptr), "GRV_Node_Control failed"));
}

TEST_F(EngineTest, RefusesHandlesThatAreNone) {
  kepo_matrix_t matrix = nullptr;
  kepo_image_t image = nullptr;
  uint32_t number = 1;
  EXPECT_TRUE(refused(KEPO_GRV_Engine_Create(&engine_, nullptr, ctx_), "someone is null"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_Destroy(nullptr), "Destroy engine failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetBatchSize(nullptr), "GetBatchSize failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInput(nullptr, "x", matrix), "SetInput failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_SetInputImg(nullptr, "x", &image, 1), "SetInputImg failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInput(nullptr, "x", &matrix), "GetInput failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInputAllMat(nullptr, "x", &matrix, &number), "GetInputAllMat failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetInputImg(nullptr, "x", &image, &number), "GetInputImg failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_StageRunConfig(nullptr, "x", 0), "stage run config failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_BreakPointRunConfig(nullptr, "A"), "breakpoint failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_Run(nullptr), "run failed"));
  EXPECT_TRUE(refused(KEPO_GRV_Engine_GetResult(nullptr, "x", &number, &matrix), "GetResult failed"));
  // Not null, yet no engine was ever made here, so the refusal has to come from the validity check
  // and not from a test for null.
  uint64_t other[2] = {};
  EXPECT_TRUE(refused(KEPO_GRV_Engine_Destroy(reinterpret_cast<kepo_engine_t>(other)), "pEngine->isValid():0"));
}
