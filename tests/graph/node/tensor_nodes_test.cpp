// The nodes that copy, reshape, add up and select from tensors.
#include "graph/include/result_rows.h"
#include "tests/graph/support/model_run.h"

namespace {

using TensorNodes = ModelRun;

TEST_F(TensorNodes, SplitSharesOrConverts) {
  // The one input feeds both outputs. "same" keeps the type and goes on into another network,
  // whose y shows that the values arrive there; "bytes" needs a conversion.
  ASSERT_EQ(open({network("net", {given("x", 2)}),
                  node("Split", "split", {"x", "x"}, {"same", "bytes"}, R"("top_data_type": ["fp32", "uint8"])"),
                  network("next", {{"same", "y", 2, 1, 1}})}),
            0);
  // Two values make one image, so the second round runs a smaller batch than the first. The
  // outputs must shrink with it and not keep the tail of the round before.
  for (const Numbers &x : {Numbers{1, 300, -4, 7}, Numbers{9, 8}}) {
    assign("x", x);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(numbers("same"), x);
    EXPECT_EQ(numbers("y"), x);
    // Conversion to bytes clamps: 300 becomes 255 and -4 becomes 0. The values 9 and 8 fit as they
    // are.
    EXPECT_EQ(numbersOf<uint8_t>(result("bytes")), x.size() == 4 ? (Numbers{1, 255, 0, 7}) : x);
  }
}

// The weighted sum lets two passes go by, so the second network is there before the Split node has a matrix to share.
TEST_F(TensorNodes, SplitFeedsANetworkThatWasCreatedBeforeIt) {
  ASSERT_EQ(open({network("net", {given("a", 2), given("b", 2)}),
                  node("Algutils", "add", {"a", "b"}, {"sum"}, R"("alg_type": "weights_sum", "weights": [2.0, -1.0])"),
                  node("Split", "split", {"sum"}, {"shared"}), network("next", {{"shared", "y", 2, 1, 1}})}),
            0);
  assign("a", {1, 2, 3, 4});
  assign("b", {10, 1, 0, 8});
  ASSERT_EQ(run(), 0);
  // Each value is 2a - b: 2 * 1 - 10 = -8, 2 * 2 - 1 = 3, 2 * 3 - 0 = 6 and 2 * 4 - 8 = 0.
  EXPECT_EQ(numbers("y"), (Numbers{-8, 3, 6, 0}));
  // One image instead of two: the smaller batch has to travel through the sum and the Split node
  // into the network.
  assign("a", {5, 6});
  assign("b", {1, 1});
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(numbers("y"), (Numbers{9, 11}));
  EXPECT_EQ(numbers("shared"), (Numbers{9, 11}));
}

TEST_F(TensorNodes, PermuteReordersTheAxes) {
  // Axis i of the output is axis order[i] of the input, with the batch as axis 0.
  const auto openPermute = [&](const std::string &order) {
    return open({network("net", {given("x", 2, 1, 3)}), node("Permute", "turn", {"x"}, {"y"}, "\"order\": " + order)});
  };
  ASSERT_EQ(openPermute("[0, 2, 3, 1]"), 0);
  const int32_t *const sizes = KEPO_Matrix_Sizes(result("y"));  // before the first run
  // The input is 2 x 2 x 1 x 3, so the order 0, 2, 3, 1 gives 2, 1, 3, 2. These are the full
  // sizes, set when the graph is opened.
  EXPECT_EQ(std::vector(sizes, sizes + 4), (std::vector{2, 1, 3, 2}));
  assign("x", {1, 2, 3, 4, 5, 6});
  ASSERT_EQ(run(), 0);
  // The channels {1, 2, 3} and {4, 5, 6} move to the last axis, so their values alternate: 1, 4,
  // then 2, 5, then 3, 6.
  EXPECT_EQ(numbers("y"), (Numbers{1, 4, 2, 5, 3, 6}));
  assign("x", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11});
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(numbers("y"), (Numbers{0, 3, 1, 4, 2, 5, 6, 9, 7, 10, 8, 11}));

  ASSERT_EQ(openPermute("[1, 0, 2, 3]"), 0);
  // Once the batch is no longer the first axis of the output, a part batch cannot be expressed
  // there. One image of the possible two is therefore refused.
  fill("x", 1);
  EXPECT_TRUE(refused(run(), "when m_axis[0]:1 != 0    size[0]:2 need = active size[0]:1\n"));
  assign("x", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11});
  ASSERT_EQ(run(), 0);
  // The first channel of both images comes first, {0, 1, 2} and {6, 7, 8}, then the second channel
  // of both.
  EXPECT_EQ(numbers("y"), (Numbers{0, 1, 2, 6, 7, 8, 3, 4, 5, 9, 10, 11}));
}

// The weighted sum has no output in the first two passes, and the Split node waits for that of the Permute node.
TEST_F(TensorNodes, PermuteWaitsForItsBottom) {
  ASSERT_EQ(open({network("net", {given("x", 2, 1, 2)}),
                  node("Algutils", "double", {"x"}, {"sum"}, R"("alg_type": "weights_sum", "weights": [2.0])"),
                  node("Permute", "turn", {"sum"}, {"turned"}, R"("order": [0, 2, 3, 1])"),
                  node("Split", "split", {"turned"}, {"y"})}),
            0);
  assign("x", {1, 2, 3, 4});
  ASSERT_EQ(run(), 0);
  // The doubled channels are {2, 4} and {6, 8}; moved to the last axis they interleave to 2, 6, 4,
  // 8.
  EXPECT_EQ(numbers("y"), (Numbers{2, 6, 4, 8}));
}

TEST_F(TensorNodes, FlattenFillsTheNextNetworksInput) {
  // Axes 2 and 3 of the input, 2 x 2, become one axis of 4. length and batch describe the input of
  // the network behind, which the node has to match.
  const auto openFlatten = [&](uint32_t length, uint32_t batch, int axis = 2) {
    return open({network("net", {given("x", 2, 2, 2)}),
                 node("Flatten", "flatten", {"x"}, {"flat"}, R"("end_axis": 3, "axis": )" + std::to_string(axis)),
                 network("next", {{"flat", "y", 2, length, 1}}, batch)});
  };
  ASSERT_EQ(openFlatten(4, 2), 0);
  for (const Numbers &x :
       {Numbers{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, Numbers{8, 7, 6, 5, 4, 3, 2, 1}}) {
    assign("x", x);
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(numbers("y"), x);
  }
  // A length of 5 does not hold 2 * 2 values, a batch of 1 does not hold two images, and axes 1 to
  // 3 are not a supported range.
  const struct {
    uint32_t length, batch;
    int axis;
    const char *line;
  } cases[] = {{5, 2, 2, "bottom <2 2 2 2> top <2 2 5> top_name flat\n"},
               {4, 1, 2, "batch <= KEPO_Matrix_Size(topMatrix, 0)"},
               {4, 2, 1, "not support m_axis:1 m_end_axis:3\n"}};
  for (const auto &[length, batch, axis, line] : cases) {
    // These graphs still open; the mismatch is reported by the run.
    ASSERT_EQ(openFlatten(length, batch, axis), 0);
    fill("x", 2);
    EXPECT_TRUE(refused(run(), line));
  }
}

TEST_F(TensorNodes, SoftmaxHasAsManyEntriesAsTheBatch) {
  ASSERT_EQ(open({network("net", {given("x", 2)}),
                  node("Algutils", "softmax", {"x"}, {"y"}, R"("alg_type": "softmax", "axis": 1)")}),
            0);
  assign("x", {0, std::log(3.0f), 5, 5});
  ASSERT_EQ(run(), 0);
  // The exponentials of 0 and log 3 are 1 and 3, hence 1/4 and 3/4; two equal values share evenly.
  EXPECT_TRUE(near(numbers("y"), {.25, .75, .5, .5}));
  assign("x", {std::log(4.0f), 0});
  ASSERT_EQ(run(), 0);
  // One image now: 4 and 1 give 4/5 and 1/5.
  EXPECT_TRUE(near(numbers("y"), {.8, .2}));
}

TEST_F(TensorNodes, TileMakesItsInputAndRepeatsIt) {
  // No network makes x, so the node has to create it, sized backwards from its output: a batch of
  // 6 with 3 tiles needs 2 entries.
  const auto openTile = [&](int tiles) {
    return open({node("Algutils", "tile", {"x"}, {"tiled"},
                      R"("alg_type": "tile", "axis": 0, "tiles": )" + std::to_string(tiles)),
                 network("net", {{"tiled", "y", 1, 1, 1}}, 6)});
  };
  // 6 is no multiple of 4, and 0 tiles would leave no size to derive.
  EXPECT_TRUE(refused(openTile(4), "a multiple of tiles"));
  EXPECT_TRUE(refused(openTile(0), "(tile_Handle->tiles > 0)"));
  ASSERT_EQ(openTile(3), 0);
  // Only the first of the two entries is overwritten in each pass, the other stays 2. The pair {1,
  // 2}, then {5, 2}, must appear three times in a row, so the copies are made anew in each run.
  for (const float first : {1, 5}) {
    *input("x", 2, 2).data() = first;
    ASSERT_EQ(run(), 0);
    EXPECT_EQ(numbers("y"), (Numbers{first, 2, first, 2, first, 2}));
  }
}

class TopN : public ModelRun {
 protected:
  // Of each row: image, split, index and value.
  Numbers best(const std::string &blob) {
    Numbers numbers;
    for (const auto &row : rows<kepo_grv_topn_result_t>(blob, NetResultTopN)) {
      // Flattening the rows lets a whole result be compared with one list, four numbers to a row.
      numbers.insert(numbers.end(), {float(row.image), float(row.split), float(row.index), row.value});
    }
    return numbers;
  }
};

TEST_F(TopN, ListsTheBestOfEachSplit) {
  const std::string param = R"("top_num": [2, 1], "split_num": [2, 1], "threshold": [0.0, 5.0])";
  // Both nodes get the same inputs and settings. With one top the rows of both inputs go into a
  // common list, with two tops each input has its own.
  ASSERT_EQ(open({network("net", {given("a", 4), given("b", 2)}), node("TopN", "joined", {"a", "b"}, {"all"}, param),
                  node("TopN", "apart", {"a", "b"}, {"first", "second"}, param)}),
            0);
  assign("a", {1, 4, 2, 3, -1, -2, 8, -3});
  assign("b", {6, 7, 1, 2});
  ASSERT_EQ(run(), 0);
  // From a the first image gives 4 at index 1 and 3 at index 3; in the second only 8 is above the
  // threshold 0. From b, with room for one and a threshold of 5, only the 7 of the first image is
  // left. Rows are ordered by image, then by input.
  EXPECT_EQ(best("all"), (Numbers{0, 0, 1, 4, 0, 0, 3, 3, 0, 1, 1, 7, 1, 0, 2, 8}));
  EXPECT_EQ(best("first"), (Numbers{0, 0, 1, 4, 0, 0, 3, 3, 1, 0, 2, 8}));
  // The split column remains 1 for b, although its rows have an output to themselves.
  EXPECT_EQ(best("second"), (Numbers{0, 1, 1, 7}));

  assign("a", {-1, -1, -1, -1});
  assign("b", {9, 0});
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(best("all"), (Numbers{0, 1, 0, 9}));
  // An input with nothing above its threshold yields an empty list, and the run still succeeds.
  EXPECT_EQ(best("first"), Numbers{});
}

// Every description here is refused while the graph is opened, before any run. A node that stays
// unready, be it for a blob nobody makes or an alg_type that is not known, is reported by its
// name, which is why all of them are called n.
TEST_F(TensorNodes, RefuseDescriptionsThatCannotRun) {
  const struct {
    const char *type;
    Names bottom, top;
    // Part of the message that the refusal must log. It tells the cases apart, so that one is not
    // refused for the reason of another. Among the limits, two top_num values of 2000000000 each
    // fit an int32_t, but their sum of 4000000000 does not, and 33 inputs are one more than the
    // sum of weights takes.
    const char *param, *line;
  } cases[] = {
      {"Split", {"x", "x", "x"}, {"a", "b", "c"}, R"("top_data_type": ["fp16", "fp32"])", "m_construct_ret"},
      {"Split", {"x"}, {"a", "b"}, "", "m_bottom_name.size() == m_top_name.size()"},
      {"Split", {"x"}, {"x"}, R"("top_data_type": ["fp16"])", "[0] m_bottom_name:x can't == m_top_name\n"},
      {"Split", {"x"}, {"a"}, R"("top_data_type": ["fp8"])", "s32Ret == KEPO_GRV_SOK"},
      {"Split", {"nobody's"}, {"a"}, "", "node n never gets ready"},
      {"Permute", {"x"}, {"a"}, R"("order": [0, 1, 1, 3])", "each of the axes"},
      {"Permute", {"x"}, {"a"}, R"("order": [0, 1, 2, -1])", "each of the axes"},
      {"Flatten", {"x"}, {"a"}, R"("axis": 0, "end_axis": 3)", "(m_axis > 0) && (m_axis < 3)"},
      {"Flatten", {"x"}, {"a"}, R"("axis": 2, "end_axis": 2)", "(m_end_axis > m_axis)"},
      {"TopN", {"x"}, {"a"}, R"("top_num": 5)", "get_param_value /top_num failed"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [5], "split_num": 5)", "get_param_value /split_num failed"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [5], "threshold": 0.5)", "get_param_value /threshold failed"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [])", "m_top_num.size():0 <=0"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [-1])", "must be above 0"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [2000000000, 2000000000])", "s32Ret == 0"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [5, 3], "split_num": [2])", "!= m_split_num.size():1"},
      {"TopN", {"x"}, {"a"}, R"("top_num": [5, 3], "threshold": [0.5])", "!= m_threshold.size():1"},
      {"TopN", {"x"}, {"a", "b"}, R"("top_num": [1, 1, 1])", "p_shared->output_num == 1"},
      {"Algutils", {"x"}, {"a"}, R"("alg_type": "sqrt")", "node n never gets ready"},
      {"Algutils", {"x"}, {"a"}, R"("alg_type": 1)", "get_param_value /alg_type failed"},
      {"Algutils", {"x"}, {"a"}, R"("alg_type": "softmax")", "get_param_value /axis failed"},
      {"Algutils", {"x"}, {"a"}, R"("alg_type": "softmax", "axis": 4)", "axis < ndim"},
      {"Algutils", {"x", "x"}, {"a"}, R"("alg_type": "softmax", "axis": 1)", "p_shared->input_num == 1"},
      {"Algutils", {"x", "x"}, {"a"}, R"("alg_type": "weights_sum", "weights": [0.5])", "a value for each input"},
      {"Algutils", Names(33, "x"), {"a"}, R"("alg_type": "weights_sum", "weights": [0.5])", "input_num <= 32"},
      {"Custom", {"x"}, {"a"}, R"("custom_type": "Blur")", "Unsupport custom node type:1\n"},
      {"STN", {"x"}, {"a"}, "", "m_bottom_name.size() == 2"},
  };
  // The network offers x with six values per image, so what a node lacks is its own doing.
  const Node net = network("net", {given("x", 6)});
  for (const auto &[type, bottom, top, param, line] : cases) {
    EXPECT_TRUE(refused(open({net, node(type, "n", bottom, top, param)}), line)) << type << ": " << param;
  }
}

}  // namespace
