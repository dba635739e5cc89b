// The classification and CLIP classes, from a model file to their results, and the tokenizer.
#include "models/src/clip/tokenizer.h"
#include "tests/models/wrapped_model.h"

namespace {

const std::string kCommon = R"("pad_mode": 0, "output_mode": 0, "softmax": 0, "business_resverd": 0,
    "classes": {"num": 7, "obj_type": [10, 11, 12, 13, 14, 15, 16], "sub_type": [0, 1, 2, 3, 4, 5, 6]})";
// pre_class_num tells where the classes of each head start: "a" has classes 0 and 1, "b" has 2 to
// 6.
const std::string kTwoHeads = kCommon + R"(, "bottom": ["a", "b"], "pre_class_num": [0, 2], "attr_type": [70, 80])";

class Classification : public WrappedModel {
 protected:
  static std::vector<Node> twoHeads() {
    return {preproc(32, 32, 0), network("net", {kPicture, given("a", 2), given("b", 5)})};
  }
  // Puts a plain picture wherever the test has set none (width 0) and ties the room for groups and
  // features to the results before each run.
  int classify(int bs) {
    for (int i = 0; i < bs; ++i) {
      if (!model_.input[i].pic_v2->image_info.width) *model_.input[i].pic_v2 = rgb(32, 32);
      results_[i].attrs = groups_[i];
      results_[i].features = features_[i];
    }
    return forward("oc", results_, bs);
  }

  zqyra_drov_oc_obj_t results_[2] = {};
  zqyra_drov_oc_attr_t groups_[2][2] = {};
  zqyra_drov_oc_feature_t features_[2][2] = {};
};

TEST_F(Classification, EachHeadFillsItsGroupAndOnlyOcCommonGivesAVerdictAndSwaps) {
  for (const bool isCommon : {false, true}) {
    ASSERT_EQ(load(twoHeads(), isCommon ? "OcCommon" : "OcAttr", replaced(kTwoHeads, "resverd\": 0", "resverd\": 1")),
              0);
    // In a tie the first class wins, so .5 and .5 give type 10. The second picture's row of "b" is
    // 0, 0, 0, .1, .4: its best is index 4, which is class 2 + 4 = 6.
    assign("a", {.3, .7, .5, .5});
    assign("b", {0, .9, .1, 0, .2, 0, 0, 0, .1, .4});
    ASSERT_EQ(classify(2), 0);
    EXPECT_EQ((Ints{groups_[0][0].bold_type, groups_[0][1].bold_type, groups_[1][0].bold_type, groups_[1][1].sub_type}),
              (Ints{11, 13, 10, 6}));
    const zqyra_drov_oc_attr_t &group = groups_[0][1];
    EXPECT_EQ((Ints{group.attr_type, group.class_num, results_[1].attr_num}), (Ints{80, 5, 2}));
    // OcCommon, with the business flag at 1, exchanges the third and the fifth entry of this
    // group; OcAttr keeps their order.
    EXPECT_EQ(Ints(group.out_type, group.out_type + 5),
              (isCommon ? Ints{12, 13, 16, 15, 14} : Ints{12, 13, 14, 15, 16}));
    // The verdict comes from the second head and not from the highest score: the second picture
    // gets 16 for .4, although "a" has .5.
    EXPECT_EQ((Ints{results_[0].type, results_[1].type}), (isCommon ? Ints{13, 16} : Ints{0, 0}));
    zqyra_drov_oc_output_vx_mem_t memory{{}, 1, 0, {}};
    EXPECT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_OC_MEM_INFO, &memory), 0);
    EXPECT_EQ(memory.attr_num, 3u);
  }
  // Starting at 3, the five classes of "b" would need eight types, and there are seven.
  EXPECT_EQ(load(twoHeads(), "OcCommon", replaced(kTwoHeads, "[0, 2]", "[0, 3]")), DROV_REFUSED);
  EXPECT_EQ(load({preproc(32, 32, 0), network("net", {kPicture})}, "OcCommon", kCommon + R"(, "bottom": ["seen"])"),
            DROV_REFUSED)
      << "The head has more scores than there are types.";
}

TEST_F(Classification, OcrnnFeedsItsStateBackUntilItIsReset) {
  ASSERT_EQ(load({preproc(32, 32, 0), network("net", {kPicture}), counter()}, "OCRNN",
                 kCommon + R"(, "bottom": ["hid_out"], "hid_in": ["hid_in"], "hid_out": ["hid_out"])"),
            0);
  const auto next = [&] { return classify(1) == 0 ? results_[0].conf : -1; };
  // Items in braces are evaluated from left to right, so these are three runs in order; conf is
  // the state that the counter raises.
  EXPECT_EQ((Numbers{next(), next(), next()}), (Numbers{1, 2, 3}));
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_HIDX_RESET, nullptr), 0);
  EXPECT_EQ(next(), 1);
}

TEST_F(Classification, OcFeatureHandsEachPictureItsOwnValues) {
  ASSERT_EQ(load(twoHeads(), "OcFeature", kTwoHeads + R"(, "normalize": [0, 0])"), 0);
  Numbers values[2][2] = {{Numbers(2), Numbers(5)}, {Numbers(2), Numbers(5)}};
  // i / 2 is the picture and i % 2 the head: 3 is head "b" of the second picture.
  for (int i = 0; i < 4; ++i) features_[i / 2][i % 2].data = values[i / 2][i % 2].data();
  assign("a", {1, 2, 3, 4});
  assign("b", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9});
  ASSERT_EQ(classify(2), 0);
  EXPECT_EQ(values[1][0], (Numbers{3, 4}));
  EXPECT_EQ(values[1][1], (Numbers{5, 6, 7, 8, 9}));
  EXPECT_EQ((Ints{results_[1].feature_num, features_[1][1].channels}), (Ints{2, 5}));

  zqyra_feature_version_t version{{}, "0.9"};
  zqyra_feature_version_array_t versions{0, &version, 0, {}};
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_FEATURE_VERSION, &versions), 0);
  EXPECT_STREQ(version.name, "1.9.0.0000001");

  zqyra_drov_oc_output_vx_mem_t memory{{}, 0, 1, {9}};
  ASSERT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_OC_MEM_INFO, &memory), 0);
  // The entry already there is kept and two sizes follow it, 8 bytes for each of the 2 and 5
  // values.
  EXPECT_EQ(Ints(&memory.feature_num, &memory.feature_num + 5), (Ints{3, 9, 16, 40, 0}));
  memory.feature_num = DROV_OC_MAX_FEATURES - 1;
  EXPECT_EQ(drov_ox_model_control(&model_, KEPO_CMD_GET_OC_MEM_INFO, &memory), DROV_REFUSED);
}

TEST_F(Classification, OcFeaClsClassifiesEachVectorOfABatch) {
  ASSERT_EQ(load({network("net", {given("a", 3)})}, "OcFeaCls", kCommon + R"(, "bottom": ["a"])"), 0);
  const Numbers first{1, 5, 2}, second{0, 1, 3};
  model_.input[0].extinput = first.data();
  EXPECT_EQ(classify(2), DROV_REFUSED);
  model_.input[1].extinput = second.data();
  ASSERT_EQ(classify(2), 0);
  EXPECT_EQ((Ints{results_[0].type, results_[1].type, int(results_[1].conf)}), (Ints{11, 12, 3}));
}

TEST_F(Classification, ClipImageSeesThePaddedRegion) {
  ASSERT_EQ(load({preproc(32, 32, 0), network("net", {kPicture})}, "ClipImage",
                 R"("bottom": ["seen"], "pad_mode": 1, "pad_w_scale": 2.0, "pad_h_scale": 2.0)"),
            0);
  *model_.input[0].pic_v2 = rgb(64, 64, 10, 90);
  setRegion(0, {{32, 24}, {47, 39}});
  Numbers values(3 * 32 * 32);
  features_[0][0].data = values.data();
  ASSERT_EQ(forward("oc", features_[0]), 0);
  // The region of 16 x 16 grows to twice its size about its centre, by 8 on each side. Column 7 of
  // the result is then column 31 of the picture, the last of its left half, and column 8 is the
  // first of the right.
  EXPECT_EQ(cornersOf(model_.input[0].roi_rect[0]), (Ints{24, 16, 55, 47}));
  EXPECT_EQ((Numbers{values[7], values[8]}), (Numbers{10, 90}));
}

std::string vocabulary() {
  // The number of a line is the token's id, counted from 0: the 94 empty lines move [CLS] to 101
  // and [SEP] to 102. The blanks around "un" must be trimmed.
  return "[PAD]\n[UNK]\n  un \r\n##aff\n##able\nhello\n,\n" + std::string(94, '\n') + "[CLS]\n[SEP]\n";
}

TEST_F(Classification, ClipTextFeedsTheNetworkItsTokens) {
  const std::vector<Node> nodes{network("net", {given("tokens", 512)})};
  EXPECT_EQ(load(nodes, "ClipText", R"("bottom": ["tokens"])"), -1);
  writeBeside("vocab.txt", vocabulary().substr(0, 30));
  EXPECT_EQ(load(nodes, "ClipText", R"("bottom": ["tokens"])"), DROV_REFUSED);
  writeBeside("vocab.txt", vocabulary());
  EXPECT_EQ(load({network("net", {given("tokens", 511)})}, "ClipText", R"("bottom": ["tokens"])"), DROV_REFUSED);
  ASSERT_EQ(load(nodes, "ClipText", R"("bottom": ["tokens"])"), 0);

  Numbers values[2] = {Numbers(512), Numbers(512)};
  for (int i = 0; i < 2; ++i) features_[0][i].data = values[i].data();
  // More than fits: 510 commas remain between [CLS] and [SEP], which keeps its place at the very
  // end.
  const std::string commas(2000, ',');
  model_.input[0].extinput = "Héllo, unaffable x";
  model_.input[1].extinput = commas.c_str();
  ASSERT_EQ(forward("oc", features_[0], 2), 0);
  // "Héllo" loses accent and capital and is 5, the comma is 6, "unaffable" splits into 2, 3 and 4,
  // and "x" is unknown, 1. Zeros fill the places behind [SEP].
  EXPECT_EQ(Numbers(&values[0][0], &values[0][9]), (Numbers{101, 5, 6, 2, 3, 4, 1, 102, 0}));
  EXPECT_EQ((Numbers{values[1][510], values[1][511]}), (Numbers{6, 102}));
  model_.input[0].extinput = "cut \xe4\xb8";
  EXPECT_EQ(forward("oc", features_[0]), DROV_REFUSED);
}

TEST(Tokenizer, SplitsWordsAndCoversThemWholeOrNotAtAll) {
  // The zero width space vanishes and joins "a" and "b", while each Chinese character stands
  // alone.
  const std::pair<const char *, tkz::Tokens> texts[] = {{"Hello, World!", {"hello", ",", "world", "!"}},
                                                        {"Ünïcödé", {"unicode"}},
                                                        {"a\u200Bb\tc", {"ab", "c"}},
                                                        {"x\u4E2D\u6587y", {"x", "\u4E2D", "\u6587", "y"}}};
  for (const auto &[text, expected] : texts) {
    tkz::Tokens words;
    EXPECT_TRUE(tkz::BasicTokenizer(true).tokenize(text, words, 512));
    EXPECT_EQ(words, expected);
  }
  const tkz::Vocab vocab{{"a", 0}, {"##a", 1}, {"##aa", 2}};
  tkz::Tokens pieces;
  for (const char *word : {"aaaa", "aab", "aaaaa"}) tkz::WordpieceTokenizer(&vocab, "?", 4).tokenize(word, pieces);
  // The longest piece is taken first: "aaaa" is a, ##aa, ##a. "aab" leaves a rest and "aaaaa" is
  // longer than 4, so each gives one "?" for the whole word.
  EXPECT_EQ(pieces, (tkz::Tokens{"a", "##aa", "##a", "?", "?"}));
}

}  // namespace
