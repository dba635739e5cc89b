// The dictionary, one-hot encoding and Viterbi decoding, and their entry points.
#include <algorithm>
#include <utility>

#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Index = Tensor::Index;
using Steps = Tensor::Steps;
constexpr uint32_t k32S = KEPO_MATRIX_32S, k32F = KEPO_MATRIX_32F;

// The dictionary belongs to the handle, so create(), extend() and lookUp() act on the same one
// within a test, and their order matters.
struct NlpTest : TensorFixture {
  int create(const std::vector<int32_t> &words) {
    return ZQYRA_ALG_Utils_NLP_DictCreateFromInt(handle, words.data(), words.size());
  }
  int extend(const std::vector<zqyra_alg_utils_dict_special_tag> &specials) {
    return ZQYRA_ALG_Utils_NLP_DictExtendSpecial(handle, specials.data(), specials.size());
  }
  int lookUp(Tensor &src, Tensor &len, Tensor &dst) {
    return ZQYRA_ALG_Utils_NLP_WordInDict(handle, src.list(), len.list(), 1, dst.list());
  }
  int oneHot(Tensor &src, Tensor &dst) { return ZQYRA_ALG_Utils_NLP_OneHot(handle, src.list(), 1, dst.list()); }
  // The call under test is an argument and has finished before the log is searched.
  bool refusedWith(int status, const std::string &line) { return logged(line) && status == -2; }
};

TEST_F(NlpTest, WordsAndSpecialTokens) {
  Tensor src({3, 4}, {10, 30, 50, -7, 20, 99, 10, 10, 10, 10, 10, 10}, k32S), len({3}, {9, 2, -1}, k32S),
      dst({3, 4}, k32S);
  // A word's number is its place in this list: 50 is 0, -7 is 1, 10 is 2 and 30 is 3. The length
  // of 9 is cut to the row, and the length of -1 counts as no words.
  ASSERT_EQ(create({50, -7, 10, 30}), 0);
  dst.fill(-1);
  expectNoAllocationOnceWarm([&] { return lookUp(src, len, dst); });
  EXPECT_EQ(dst.stored(), (Values{2, 3, 0, 1, -1, -1, -1, -1, -1, -1, -1, -1}));

  // Each entry is kind, word and number, and -1 asks for the next free place, 4 plus the position
  // in this list. Unknown words thus become 4, as 20 does; cells past the length become the given
  // 77; and the added word 99 becomes 6.
  ASSERT_EQ(extend({{0, 0, -1, {}}, {1, 20, 77, {}}, {2, 99, -1, {}}}), 0);
  ASSERT_EQ(lookUp(src, len, dst), 0);
  EXPECT_EQ(dst.stored(), (Values{2, 3, 0, 1, 4, 6, 77, 77, 77, 77, 77, 77}));

  // The first entry alone would be valid and would change 77 to 5. The whole list is refused
  // because of the second, and the lookup below shows that nothing was applied.
  EXPECT_EQ(extend({{1, 0, 5, {}}, {2, 20, -1, {}}}), -1) << "a second added word";
  EXPECT_EQ(extend({{1, 0, 5, {}}, {3, 20, -1, {}}}), -1);
  EXPECT_EQ(extend({{-1, 20, -1, {}}}), -1);
  ASSERT_EQ(lookUp(src, len, dst), 0);
  EXPECT_EQ(dst.stored(), (Values{2, 3, 0, 1, 4, 6, 77, 77, 77, 77, 77, 77})) << "nothing has changed";
}

TEST_F(NlpTest, RowsOfDifferentWidths) {
  Tensor src({2, 2}, {10, 30, 30, 10}, k32S), len({2}, {2, 2}, k32S), narrow({2, 1}, k32S), wide({2, 3}, k32S);
  ASSERT_EQ(create({50, 10, 30}), 0);
  ASSERT_EQ(lookUp(src, len, narrow), 0);
  EXPECT_EQ(narrow.stored(), (Values{1, 2}));
  // A length is first cut to the width of dst, so 2 was fine for the narrow one. Here 3 fits dst
  // but exceeds the 2 words of a source row, and the call fails before it writes even the valid
  // row 0.
  len.set({1}, 3);
  EXPECT_EQ(lookUp(src, len, wide), -1);
  EXPECT_EQ(wide.stored(), Values(6, 0));
  len.set({1}, 2);
  ASSERT_EQ(lookUp(src, len, wide), 0);
  // Without a padding entry the cells past the length keep what they held, here 0.
  EXPECT_EQ(wide.stored(), (Values{1, 2, 0, 2, 1, 0}));
}

// The last dictionary goes with the handle; the fixture would see a leak.
TEST_F(NlpTest, LifeOfADictionary) {
  Tensor src({1, 1}, k32S), len({1}, std::vector<float>{1}, k32S), dst({1, 1}, k32S);
  const int32_t word = 0;
  EXPECT_EQ(lookUp(src, len, dst), -1);
  EXPECT_TRUE(logged("dic is NULL, please Create Dic first, use CreateDicFromInt"));
  EXPECT_EQ(extend({{0, 0, 0, {}}}), -1);
  // Only one word stands behind the pointer, so these counts must be refused before the words are
  // read.
  for (const int32_t count : {-1, INT32_MIN, INT32_MAX})
    EXPECT_EQ(ZQYRA_ALG_Utils_NLP_DictCreateFromInt(handle, &word, count), -1);
  // A creation that fails halfway must leave no dictionary, which the failing DictDestroy after
  // the reset confirms.
  nvt_host::failCalls(nullptr, 0, 100);
  EXPECT_EQ(create({1}), -1);
  nvt_host::reset();
  EXPECT_EQ(ZQYRA_ALG_Utils_NLP_DictDestroy(handle), -1);

  // No words at all still make a dictionary: lookups succeed and find nothing, and a second
  // creation is refused until this one is destroyed.
  ASSERT_EQ(ZQYRA_ALG_Utils_NLP_DictCreateFromInt(handle, &word, 0), 0);
  dst.fill(-1);
  EXPECT_EQ(lookUp(src, len, dst), 0);
  EXPECT_EQ(dst.stored({0, 0}), -1);
  EXPECT_EQ(create({1}), -1);
  EXPECT_TRUE(logged("dict is alerady created"));
  EXPECT_EQ(ZQYRA_ALG_Utils_NLP_DictDestroy(handle), 0);
  EXPECT_EQ(create({1}), 0);
}

// A unit without a memory handle can neither take nor give back the record.
TEST_F(NlpTest, DictionaryWhoseMemoryServiceRefuses) {
  Tensor src({1, 1}, k32S), len({1}, k32S);
  const int32_t word = 0;
  const zqyra_alg_utils_dict_special_tag unknown{};
  EXPECT_EQ(unit.DictCreateFromInt(&word, 1), -1);
  EXPECT_TRUE(logged("nlp_dict alloc fail\n"));

  ASSERT_EQ(ZQYRA_SDK_Utils_Mem_GetGlobalHdl(&context.mem_handle), 0);
  ASSERT_EQ(unit.DictCreateFromInt(&word, 1), 0);
  // Without the memory handle the first destroy drops the words but cannot free the record, so
  // later lookups fail. The handle is put back at the end so that a second destroy can free it.
  auto *const memory = std::exchange(context.mem_handle, nullptr);
  EXPECT_EQ(unit.DictDestroy(), -1);
  EXPECT_TRUE(logged("nlp_dict free fail\n"));
  EXPECT_EQ(unit.WordInDict(src.list(), len.list(), 1, src.list()), -1) << "the words are gone";
  EXPECT_EQ(unit.DictExtendSpecial(&unknown, 1), -1);
  context.mem_handle = memory;
  EXPECT_EQ(unit.DictDestroy(), 0);
}

TEST_F(NlpTest, WordRefusals) {
  Tensor src({2, 3}, k32S), len({2}, k32S), floats({2}), three({3}, k32S), tall({3, 3}, k32S),
      padded({2, 3}, k32S, Steps{{16, 4}});
  EXPECT_TRUE(refusedWith(lookUp(src, floats, src), "src_type: 4, dst_type: 4, len_type: 5\n"));
  EXPECT_TRUE(refusedWith(lookUp(src, len, len), "src_dim != 2 or dst_dim != 2, src_dim: 2, dst_dim: 1\n"));
  EXPECT_TRUE(refusedWith(lookUp(src, len, tall), "src_sizes[0]: 2, dst_sizes[0]: 3\n"));
  EXPECT_TRUE(refusedWith(lookUp(src, three, src), "len_dim: 1, len_sizes[0]: 3, src_sizes[0]: 2\n"));
  EXPECT_TRUE(refusedWith(lookUp(src, len, padded), "dst_strides[0]: 16, dst_strides[1]: 4, dst_sizes[1]: 3\n"));
}

TEST_F(NlpTest, OneHotClampsInAllTypes) {
  // Counting through the types relies on their codes being consecutive from 8U to 32S.
  for (uint32_t srcType = KEPO_MATRIX_8U; srcType <= k32S; ++srcType) {
    for (uint32_t dstType = KEPO_MATRIX_8U; dstType <= k32S; ++dstType) {
      // 3e9 and -3e9 lie outside even a 32-bit integer. Whatever the type, they must end in the
      // last and the first of the four classes. The 7s in dst show that the zeros are written too.
      Tensor src({2, 2}, {1, 2, 3e9f, -3e9f}, srcType), dst({2, 2, 4}, dstType);
      dst.fill(7);
      expectNoAllocationOnceWarm([&] { return oneHot(src, dst); });
      EXPECT_EQ(dst.stored(), (Values{0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 0, 0, 0}));
    }
  }
  // Elements 8 bytes apart are accepted because 16 / 8 equals the 2 classes. The refusal test has
  // 24 / 4 = 6 for 5 classes, which does not match.
  Tensor src({2}, {1, 0}, k32S), spaced({2, 2}, k32S, Steps{{16, 8}});
  spaced.fill(7);
  ASSERT_EQ(oneHot(src, spaced), 0);
  EXPECT_EQ(spaced.stored(), (Values{0, 1, 1, 0}));
}

TEST_F(NlpTest, OneHotRefusals) {
  Tensor src({2, 3}, k32S), floats({2, 3}), dst({2, 3, 5}, k32S), other({2, 4, 5}, k32S),
      padded({2, 3, 5}, k32S, Steps{{72, 24, 4}});
  EXPECT_TRUE(refusedWith(oneHot(floats, dst), "i: 0, src_type: 5\n"));
  EXPECT_TRUE(refusedWith(oneHot(src, floats), "dst_type must be MATRIX_32S or MATRIX_16S"));
  EXPECT_TRUE(refusedWith(oneHot(src, src), "src_dim + 1 != dst_dim, i: 0, src_dim: 2, dst_dim: 2\n"));
  EXPECT_TRUE(refusedWith(oneHot(src, other), "i: 0, j: 1, src_sizes[j]: 3, dst_sizes[j]: 4\n"));
  EXPECT_TRUE(refusedWith(oneHot(src, padded), "dst_stride[j] / dst_stride[j + 1]: 6, dst_sizes[j +1]: 5\n"));

  // Goes to the unit directly, past the type check of the entry point. The first pair fails and
  // the second still writes its 1, but the status stays that of the failure.
  const kepo_matrix_t from[] = {floats, src};
  kepo_matrix_t to[] = {dst, dst};
  EXPECT_EQ(unit.OneHot(from, 2, to), -3) << "a later success hides nothing";
  EXPECT_TRUE(logged("invalid src data type: 5.\n"));
  EXPECT_EQ(dst.stored({0, 0, 0}), 1);
}

struct ViterbiTest : NlpTest {
  static constexpr int kSequences = 4, kSteps = 5, kTags = 3;

  int decode(Tensor &emissions, Tensor &lengths, Tensor &transitions, Tensor &path) {
    return ZQYRA_ALG_Utils_NLP_Viterbi(handle, emissions.list(), lengths.list(), transitions, start, end, 1,
                                       path.list());
  }
  int decode() { return decode(src, len, net, dst); }

  // By trying all.
  Values bestPath(int sequence, int length) {
    Values best;
    double bestScore = -1e30;
    // Each code is a path written in base 3 with the first step as the lowest digit: for length 2,
    // code 5 is tags 2, 1. Length must be at least 1, since front() and back() need a tag.
    for (int code = 0; code < std::pow(kTags, length); ++code) {
      Index tags;
      for (int t = 0, rest = code; t < length; ++t, rest /= kTags) tags.push_back(rest % kTags);
      double score = start.at({tags.front()}) + end.at({tags.back()});
      for (int t = 0; t < length; ++t)
        score += src.at({sequence, t, tags[t]}) + (t ? net.at({tags[t - 1], tags[t]}) : 0);
      // Skipping equal scores keeps the first path found. The last step is the highest digit, so
      // that is the one with the lowest last tag, then the lowest tag before it, and so on.
      if (score <= bestScore) continue;
      bestScore = score;
      best.assign(tags.begin(), tags.end());
    }
    return best;
  }

  Tensor src{{kSequences, kSteps, kTags}}, len{{kSequences}, {5, 3, 1, 0}, k32S}, dst{{kSequences, kSteps}, k32S};
  Tensor net{{kTags, kTags}}, start{{kTags}}, end{{kTags}};
};

// Scores of a small range make many ties, of which the lowest tags win, from the last step backwards.
TEST_F(ViterbiTest, FindsTheBestPathAndLeavesTheRest) {
  for (int round = 0; round < 20; ++round) {
    for (Tensor *tensor : {&src, &net, &start, &end}) scatter(*tensor, -round, round);
    dst.fill(-1);
    expectNoAllocationOnceWarm([&] { return decode(); });
    Values expected;
    for (int b = 0; b < kSequences; ++b) {
      const int length = len.at<int32_t>({b});
      if (length > 0) {
        for (const double tag : bestPath(b, length)) expected.push_back(tag);
      }
      // Fills the row up with the -1 that dst held before, as cells past the length are not
      // written; a length of 0 leaves the whole row.
      expected.resize((b + 1) * kSteps, -1);
    }
    EXPECT_EQ(dst.stored(), expected);
  }
}

TEST_F(ViterbiTest, AnyScoresGiveTagsThatExist) {
  // Full lengths mean that every cell of dst is written, so no spoiled value can remain there in
  // the rounds below.
  len.fill(kSteps);
  src.fill(-1e10f);
  // Tag 2 is the best at every step although its score is hugely negative. A search that starts
  // from a lowest score of only, say, -1e9 would never pick it.
  for (int t = 0; t < kSteps; ++t) src.set({0, t, 2}, -5e9f);
  ASSERT_EQ(decode(), 0);
  for (int t = 0; t < kSteps; ++t) EXPECT_EQ(dst.stored({0, t}), 2);
  for (int round = 0; round < 50; ++round) {
    for (Tensor *tensor : {&src, &net, &start, &end, &dst}) spoil(*tensor);
    ASSERT_EQ(decode(), 0);
    for (const double tag : dst.stored()) EXPECT_TRUE(tag >= 0 && tag < kTags);
  }
}

TEST_F(ViterbiTest, Refusals) {
  Tensor oblong({3, 4}), longer({4, 6}, k32S), moreTags({4, 5, 4}), fewer({3}, k32S), floats({4, 5}),
      bytes({4}, KEPO_MATRIX_8U);
  // Rows of three 4-byte tags take 12 bytes, so a step of 16 leaves a gap; for the path, 24 is
  // more than the 20 bytes of five steps.
  Tensor paddedNet({3, 3}, k32F, Steps{{16, 4}}), paddedSrc({4, 5, 3}, k32F, Steps{{80, 16, 4}}),
      paddedDst({4, 5}, k32S, Steps{{24, 4}});
  EXPECT_TRUE(refusedWith(decode(src, len, start, dst),
                          "transitions_net_dim: 1, start_transitions_dim: 1, end_transitions_dim:1\n"));
  EXPECT_TRUE(
      refusedWith(decode(src, len, oblong, dst), "transitions_net_sizes[0]: 3, transitions_net_sizes[1]: 4, start"));
  EXPECT_TRUE(
      refusedWith(decode(src, len, paddedNet, dst), "transitions_net_stride[0]: 16, transitions_net_sizes[1]:3\n"));
  EXPECT_TRUE(refusedWith(decode(src, len, net, longer),
                          "or src_sizes[1] != dst_sizes[1], src_sizes[1]: 5, dst_sizes[1]: 6\n"));
  EXPECT_TRUE(refusedWith(decode(moreTags, len, net, dst), "src_sizes[2]: 4, transitions_net_sizes[0]: 3"));
  EXPECT_TRUE(refusedWith(decode(src, fewer, net, dst), "len_dim: 1, len_sizes[0]: 3, src_sizes[0]: 4\n"));
  EXPECT_TRUE(refusedWith(decode(src, len, net, floats), "src_type: 5, MATRIX_32F: 5, dst_type: 5, MATRIX_32S: 4\n"));
  EXPECT_TRUE(refusedWith(decode(paddedSrc, len, net, dst), "src_strdies[1]: 16, src_sizes[2] * float32_size: 12\n"));
  EXPECT_TRUE(refusedWith(decode(src, len, net, paddedDst), "dst_strdies[0]: 24, dst_sizes[1] * float32_size: 20\n"));
  EXPECT_EQ(refusal(decode(src, bytes, net, dst)), "KEPO_Matrix_ElementSize(len[i]) == 4");

  dst.fill(-1);
  // Only the last sequence is too long, 6 for 5 steps, but the call must fail before it writes the
  // paths of the others.
  len.set({3}, kSteps + 1);
  EXPECT_EQ(decode(), -1);
  EXPECT_EQ(dst.stored(), Values(kSequences * kSteps, -1));
}

}  // namespace
