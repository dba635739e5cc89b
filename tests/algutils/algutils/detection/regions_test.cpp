// The two stages of a two-stage detector: proposals, and the features of their regions.
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

// Runs the two stages on small maps whose results can be worked out by hand. Proposals need a
// handle: it is created from the parameters, used for processing and destroyed, and the parameters
// must agree with the tensors given later. The pooling of regions is a single call on a map and a
// list of boxes. For each stage a fixture owns the tensors, and a call object carries their
// matrices and the parameters, so that a test can swap one of them and run again.
struct ProposalCall {
  int run() {
    ProposalHandle *proposal = nullptr;
    const int created = ZQYRA_ALG_Proposal_Create(handle, &proposal, param);
    // A failed creation must leave the pointer null. If it does not, the 0 returned here makes a
    // test that expects a refusal fail.
    if (created != 0) return proposal ? 0 : created;
    const int status = process(proposal);
    // Destroyed before the status is returned, so that a refused run does not leak the handle.
    EXPECT_EQ(ZQYRA_ALG_Proposal_Destroy(proposal), 0);
    return status;
  }
  // Apart from run(), so that a test can process repeatedly on one handle and observe nothing of
  // its creation.
  int process(ProposalHandle *proposal) const {
    return ZQYRA_ALG_Proposal_Process(handle, proposal, scores, deltas, infos, rois, roiScores);
  }

  void *handle;
  kepo_matrix_t scores, deltas, infos, rois, roiScores;
  zqyra_alg_utils_proposal_param_tag param;
};

// Two images of 32 x 16 pixels. At each of their two positions stand squares of 16 and of 8 pixels.
struct Proposals : TensorFixture {
  Floats scoresFound() {
    EXPECT_EQ(call.run(), 0);
    // Both outputs describe the same regions and must end at the same row.
    EXPECT_EQ(roiScores.activeRows(), rois.activeRows());
    return column(roiScores, 0);
  }

  // The parameters in call point at these two, so they have to live as long as the fixture and
  // stand before call.
  const float ratio = 1, scales[2] = {1, 0.5f};
  // Of the four channels the last two hold the scores of the large and the small square. The nines
  // in the first two show up only once only_positive is set.
  Tensor scores{{2, 4, 1, 2}, {9, 9, 9, 9, 0.8f, 0.6f, 0.7f, 0.1f, 9, 9, 9, 9, 0.2f, 0.3f, 0.05f, 0.04f}};
  Tensor deltas{{2, 8, 1, 2}}, infos{{2, 4}, {16, 32, 1, -1, 16, 32, 1, -1}}, rois{{8, 5}}, roiScores{{8, 1}};
  ProposalCall call{
      handle, scores, deltas, infos, rois, roiScores, {1, 2, &ratio, scales, 16, 16, 0, 100, 4, 0.7f, 0, 2, 1}};
};

TEST_F(Proposals, TheHandleHoldsTheAnchors) {
  const float ratios[] = {0.5f, 1, 2}, sizes[] = {8, 16, 32};
  ProposalHandle *proposal = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Proposal_Create(handle, &proposal, {3, 3, ratios, sizes, 16, 16, 0, 6000, 300, 0.7f, 0, 10, 10}),
            0);
  EXPECT_EQ(ZQYRA_ALG_Proposal_GetMemSize(proposal), 19368u);
  const auto anchors = yra::readView<float>(proposal->anchors);
  // Ratios form the outer loop and sizes the inner one, so row 3 is the first of ratio 1. For
  // ratio 0.5 the width is sqrt(256 / 0.5), rounded to 23, and the height 23 * 0.5, rounded to 12.
  // Times 8 that is 184 x 96, around the centre 7.5 of the base square: -84 to 99 and -40 to 55.
  EXPECT_EQ(Floats(anchors.row(0), anchors.row(1)), (Floats{-84, -40, 99, 55}));
  EXPECT_EQ(Floats(anchors.row(3), anchors.row(4)), (Floats{-56, -56, 71, 71}));
  EXPECT_EQ(Floats(anchors.row(8), anchors.row(9)), (Floats{-168, -344, 183, 359}));
  EXPECT_EQ(ZQYRA_ALG_Proposal_Destroy(proposal), 0);
  EXPECT_EQ(ZQYRA_ALG_Proposal_Destroy(nullptr), -2);
}

TEST_F(Proposals, DecodesAndClipsInEitherOrder) {
  // The small square at the second position, 20 to 27 and 4 to 11: 2 to the left, half as wide, 8 down.
  for (const Tensor::Index &order : {Tensor::Index{0, 1, 2, 3}, {0, 2, 3, 1}}) {
    Tensor moved({2, 8, 1, 2}, KEPO_MATRIX_32F, order);
    // Channels 4 to 7 belong to the small square. Shifts are in units of its size 8, so -0.25 is 2
    // pixels and 1 is 8, while the width goes through the exponential.
    moved.set({0, 4, 0, 1}, -0.25f);
    moved.set({0, 5, 0, 1}, 1);
    moved.set({0, 6, 0, 1}, std::log(0.5f));
    call.deltas = moved;
    // Sorted within an image only: the 0.3 of the second image follows the 0.1 of the first.
    ASSERT_EQ(scoresFound(), (Floats{0.8f, 0.7f, 0.6f, 0.1f, 0.3f, 0.2f, 0.05f, 0.04f}));
    expectRow(rois, 0, {0, 0, 0, 16, 15});
    // The centre (24, 8) moves to (22, 16). Half the new width of 4 gives 20 to 24, and half the
    // height of 8 gives 12 to 20, cut to 15 at the lower border.
    expectRow(rois, 3, {0, 20, 12, 24, 15});
    expectRow(rois, 4, {1, 16, 0, 31, 15});
  }
}

TEST_F(Proposals, LimitsSizesAndOverlaps) {
  scores.activate(0, 0, 1);
  // The small squares are 9 x 9, the large ones 17 x 16 and 16 x 16.
  call.param.nms_thresh = 81.0f / 272;
  // The small square at the first position covers exactly 81 / 272 of the large one and stays,
  // since only more than the threshold suppresses. At the second position it is 81 / 256, and the
  // 0.1 goes.
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0.7f, 0.6f}));
  call.param.pre_nms_topn = 2;
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0.7f}));
  call.param.pre_nms_topn = 4;
  call.param.post_nms_topn = 2;
  call.param.nms_thresh = 0.2f;
  // Suppression comes before the limit of two: 0.7 falls to 0.8, and 0.6 moves up into its place.
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0.6f}));

  call.param.post_nms_topn = 4;
  call.param.nms_thresh = 1;
  call.param.min_size = 9;
  // Squares of 9 x 9 pass a min_size of 9, so the limit is inclusive.
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0.7f, 0.6f, 0.1f}));
  // The fourth value scales the size limit: 9 * 1.8 is 16.2, too much for the 16 x 16 square.
  // Boxes lost to the size limit appear as scores of 0, whereas suppressed ones shorten the list.
  infos.set({0, 3}, 1.8f);
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0, 0, 0}));
  infos.fill(kNan);
  call.param.min_size = 10;
  EXPECT_EQ(scoresFound(), (Floats{0.8f, 0.6f, 0, 0}));
  // Even with NaN in infos the box ends at 31 and 15, which fits a map of 2 x 1 cells of 16
  // pixels.
  expectRow(rois, 1, {0, 16, 0, 31, 15});
  call.param.only_positive = 1;
  EXPECT_EQ(scoresFound(), (Floats{9, 9, 0, 0}));
  scores.activate(0, 0, 0);
  EXPECT_EQ(scoresFound(), Floats{});
}

TEST_F(Proposals, RefusesWhatDoesNotFitBeforeItWrites) {
  using Call = ProposalCall;
  const Tensor fewRows({7, 5}), narrow({8, 4}), twoChannels({2, 2, 1, 2}), wider({2, 8, 1, 3}), oneImage({1, 4}),
      half({2, 8, 1, 2}, KEPO_MATRIX_16F);
  expectRefusals(
      call, -2,
      {
          {"proposal_param.base_size > 0", [](Call &c) { c.param.base_size = c.param.feat_stride = 0; }},
          {"proposal_param.only_positive == 0 || ", [](Call &c) { c.param.only_positive = 2; }},
          {"proposal_param.scale != NULL", [](Call &c) { c.param.scale = nullptr; }},
          {"anchors <= INT32_MAX / positions", [](Call &c) { c.param.bottom_item_w = c.param.bottom_item_h = 65536; }},
          {"bottom_im_info != NULL", [](Call &c) { c.infos = nullptr; }},
      });
  expectRefusals(call, -1,
                 {{"ZQYRA_ALG_Proposal_Create] error!\n", [](Call &c) { c.param.post_nms_topn = UINT32_MAX; }}});
  // Creation succeeds with these, and processing finds the mismatch. Two images with up to 4
  // regions each need 8 rows, whatever is found in the end.
  expectRefusals(call, -1,
                 {
                     {"need 8 rows", [&](Call &c) { c.rois = fewRows; }},
                     {"need 8 rows", [&](Call &c) { c.roiScores = fewRows; }},
                     {"five for a region", [&](Call &c) { c.rois = narrow; }},
                     {"a map of 2 x 1 is larger", [](Call &c) { c.param.bottom_item_w = 1; }},
                     {"do not fit", [&](Call &c) { c.scores = twoChannels; }},
                     {"do not fit", [&](Call &c) { c.deltas = wider; }},
                     {"do not fit", [&](Call &c) { c.deltas = half; }},
                     {"do not fit", [&](Call &c) { c.infos = oneImage; }},
                 },
                 &Call::rois);
  // The 7 rows of 5 values would have held part of the result, so a refusal after the first write
  // would show here.
  EXPECT_EQ(fewRows.stored(), Values(35, 0));
}

TEST_F(Proposals, AnnouncesItsAccesses) {
  ProposalHandle *proposal = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Proposal_Create(handle, &proposal, call.param), 0);
  expectAnnouncements({scores, deltas, infos}, {rois, roiScores}, [&] { return call.process(proposal); });
  EXPECT_EQ(ZQYRA_ALG_Proposal_Destroy(proposal), 0);
}

TEST_F(Proposals, StandsAnyNumbers) {
  ProposalHandle *proposal = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Proposal_Create(handle, &proposal, call.param), 0);
  // The output of scores is optional; processing still has to succeed without it.
  call.roiScores = nullptr;
  for (int round = 0; round < 200; ++round) {
    for (Tensor *const tensor : {&scores, &deltas, &infos}) spoil(*tensor);
    ASSERT_EQ(call.process(proposal), 0);
    for (const double value : rois.stored()) ASSERT_TRUE(std::isfinite(value));
  }
  expectNoAllocationOnceWarm([&] { return call.process(proposal); });
  EXPECT_EQ(ZQYRA_ALG_Proposal_Destroy(proposal), 0);
}

struct AlignCall {
  int run() { return ZQYRA_ALG_Utils_RoiAlign(handle, src, dst, &param); }

  void *handle;
  kepo_matrix_t src[2], dst;
  zqyra_alg_utils_roialign_param_tag param{1, 2, 0.5f, 2};
};

struct RoiAlign : TensorFixture {
  RoiAlign() { slope(map); }
  // Bilinear samples of a plane are exact.
  static void slope(Tensor &tensor) {
    tensor.forEach([&](const Tensor::Index &at) { tensor.set(at, 1000 * at[0] + 100 * at[1] + 10 * at[2] + at[3]); });
  }

  // One row more than there are regions, so that the number of active rows has to come from the
  // regions.
  Tensor map{{2, 5, 4, 6}}, rois{{2, 5}, {1.9f, 2, 2, 10, 4, 0, 0, 0, 4, 4}}, dst{{3, 5, 1, 2}};
  AlignCall call{handle, {map, rois}, dst};
};

TEST_F(RoiAlign, PoolsEveryChannelInEveryLayout) {
  Values expected;
  // Region 0 is of image 1, as 1.9 is cut to 1. Scaled by 0.5 its box runs from 1 to 5 and from 1
  // to 2, so the two bins have their centres at x = 2 and 4, y = 1.5: 1000 + 15 + 2 and 1000 + 15
  // + 4.
  for (const Values &bins : {Values{1017, 1019}, {10.5, 11.5}}) {
    for (int channel = 0; channel < 5; ++channel) {
      for (const double bin : bins) expected.push_back(bin + 100 * channel);
    }
  }
  Tensor byCells({2, 5, 4, 6}, KEPO_MATRIX_32F, {0, 2, 3, 1});
  slope(byCells);
  for (const Tensor *const source : {&map, &byCells}) {
    // A region may lie in one row of 5 * 1 * 2 values, or with gaps: a channel takes 8 bytes but
    // starts every 16, and a region starts every 96.
    const Tensor flat({2, 10}), padded({2, 5, 1, 2}, KEPO_MATRIX_32F, Tensor::Steps{{96, 16, 12, 4}});
    for (const Tensor *const result : {&flat, &padded}) {
      ASSERT_EQ((AlignCall{handle, {*source, rois}, *result}.run()), 0);
      EXPECT_EQ(result->stored(), expected);
    }
  }
  rois.activate(0, 0, 1);
  ASSERT_EQ(call.run(), 0);
  EXPECT_EQ(dst.activeRows(), 1);
}

TEST_F(RoiAlign, SamplesAtTheBorders) {
  // A peak tells how many samples there are.
  map.set({0, 0, 0, 1}, 91);
  // Boxes of four values carry no image number and are taken from image 0. A count of 0 lets the
  // width decide: -0.15 to 2.15 is 2.3 cells wide and gets three samples. The peak weighs 7 / 30,
  // 1 and 7 / 30 in them, 22 / 45 on average.
  const struct {
    Floats box;
    int samples;
    float value;
  } cases[] = {
      {{6, 2, 6, 2}, 1, 18.5f},                        // a cell wide and high
      {{5, -2, 7, 0}, 1, 3},                           // y = -0.5 is row 0
      {{5, -4, 7, 0}, 2, 1.5f},                        // y = -1.5 counts as 0
      {{10, 6, 12, 8}, 1, 35},                         // beyond the last row and column
      {{10, 8, 12, 10}, 1, 0},                         // beyond the map
      {{-0.3f, -1, 4.3f, 1}, 0, 1 + 90 * 22.0f / 45},  // three along x: 7 / 30, 1 and 53 / 30
      {{kNan, 0, 4, 4}, 0, 0},
  };
  call.param.pooled_w = 1;
  for (const auto &each : cases) {
    const Tensor box({1, 4}, each.box), patch({1, 5, 1, 1});
    call.param.sampling_ratio = each.samples;
    ASSERT_EQ((AlignCall{handle, {map, box}, patch, call.param}.run()), 0);
    EXPECT_NEAR(patch.at({0, 0, 0, 0}), each.value, 1e-4) << &each - cases;
  }
}

TEST_F(RoiAlign, RefusesWhatDoesNotFit) {
  using Call = AlignCall;
  const Tensor narrow({2, 3}), oneRegion({1, 5, 1, 2}), small({2, 9});
  expectRefusals(call, -2,
                 {
                     {"4 == KEPO_Matrix_Ndims(src[0])", [](Call &c) { c.src[0] = c.src[1]; }},
                     {"roi_align_param->pooled_h < 57", [](Call &c) { c.param.pooled_h = 57; }},
                     {"roi_align_param->spatial_scale < 1", [](Call &c) { c.param.spatial_scale = 1; }},
                     {"roi_align_param->sampling_ratio < 10", [](Call &c) { c.param.sampling_ratio = -1; }},
                 });
  expectRefusals(call, -1,
                 {
                     {"a region needs 4 values", [&](Call &c) { c.src[1] = narrow; }},
                     {"region 0 is of image 1.9, and there are 1", [&](Call &c) { c.src[0] = oneRegion; }},
                     {"room for 2 x 5 x 1 x 2", [&](Call &c) { c.dst = oneRegion; }},
                     {"room for 2 x 5 x 1 x 2", [&](Call &c) { c.dst = small; }},
                 },
                 &Call::dst);
}

TEST_F(RoiAlign, AnnouncesItsAccesses) {
  expectAnnouncements({map, rois}, {dst}, [&] { return call.run(); });
}

TEST_F(RoiAlign, StandsAnyNumbers) {
  for (int round = 0; round < 400; ++round) {
    spoil(rois);
    // The first region stays valid, so that the image of the second alone decides the outcome.
    rois.set({0, 0}, 1);
    call.param.sampling_ratio = round % 2;
    const float image = rois.at({1, 0});
    // Cutting towards zero makes -0.9 image 0 and 1.9 image 1. NaN fails both comparisons and is
    // refused.
    ASSERT_EQ(call.run(), image > -1 && image < 2 ? 0 : -1);
    for (const double value : dst.stored()) ASSERT_TRUE(std::isfinite(value));
  }
  // The last round may have left an image that is refused, and the warm runs need a call that
  // succeeds.
  rois.fill(1);
  expectNoAllocationOnceWarm([&] { return call.run(); });
}

}  // namespace
