// The background models, over several frames.
#include "algutils/include/inner/algutils/operation_handles.h"
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

using Bytes = std::vector<uint8_t>;

struct Background : FilterFixture {
  // Compares as many values as are expected and ignores further ones; too few values throw.
  static void expectNear(const Floats &values, const Floats &expected) {
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(values.at(i), expected[i], 1e-4) << "value " << i;
  }
};

TEST_F(Background, AMixtureLearnsWhatStays) {
  // Two pixels with two components of four floats each: a sort key, weight, mean and variance.
  Array<float> model(2 * 2 * 4);
  gmm_seq_i state{2, 100, 0, 64, 6.25, 0.7, model};
  Picture frame(2, 1, k8U, {100}), fg(2, 1);
  const auto run = [&](const Values &pixels, float rate) {
    frame.assign(pixels);
    EXPECT_EQ(unit.GmmSeq_Segmentation(&state, frame, fg, rate), 0);
    return fg.values();
  };
  // Rate 0 learns nothing, so the empty model calls both pixels foreground. The next run founds a
  // component of full weight, which counts as background at once.
  EXPECT_EQ(run({100}, 0), (Values{255, 255}));
  EXPECT_EQ(run({100}, 0.5), (Values{0, 0}));
  expectNear(model.values(), {1 / 30.0, 1, 100, 100, 0, 0, 0, 0});
  // The first pixel matches, and its variance of 58 is raised; the second founds a component.
  EXPECT_EQ(run({104, 200}, 0.5), (Values{0, 255}));
  const Floats learnt = model.values();
  // The variance would be 100 + 0.5 * (16 - 100) = 58 but stops at 64, and the key becomes 1 /
  // sqrt(64) = 0.125. The new component starts at 0.05, and both weights are divided by 1.05.
  expectNear(learnt, {0.125, 1, 102, 64, 0, 0, 0, 0, 1 / 31.5, 1 / 1.05, 100, 100, 1 / 630.0, 0.05 / 1.05, 200, 100});
  // The limit is 6.25 * 64 = 400 and must not be reached: 121 is 19 from the mean, 361, and
  // matches; 122 gives exactly 400 and does not.
  EXPECT_EQ(run({121, 200}, 0), (Values{0, 255}));
  EXPECT_EQ(run({122, 100}, 0), (Values{255, 0}));
  EXPECT_EQ(model.values(), learnt);
  for (int k = 0; k < 10; ++k) run({102, 200}, 0.5);
  EXPECT_EQ(run({102, 200}, 0), (Values{0, 0}));
  // Value 10 is the mean of the first component of the second pixel. Components are sorted by key,
  // and the one at 200 has overtaken the one at 100.
  EXPECT_EQ(model.values()[10], 200) << "the new component has moved up";

  // Zero, NaN, more components than the model has room for, and a count beyond the int range.
  for (const float count : {0.f, kNan, 3.f, 1e30f}) {
    state.mixture_num = count;
    EXPECT_EQ(unit.GmmSeq_Segmentation(&state, frame, fg, 0.5), -2);
  }
}

struct AdaptiveMixture : Background {
  // The buffer lives in the state from call to call, so it can be released only after the last
  // run.
  ~AdaptiveMixture() override { yra::OwnedBuffer mask(state.mask_buffer); }
  int run(kepo_matrix_t image, float rate, kepo_matrix_t bg = nullptr) {
    return unit.Gmm2Seq_Segmentation(&state, image, fg, bg, rate, nullptr, nullptr, 0);
  }

  // Two pixels of two modes and up to three channels.
  Array<float> modes{2 * 2 * 2}, means{2 * 2 * 3};
  Array<uint8_t> used{2};
  gmm2_seq_i state{2, 16, 75, 4, 16, 9, 0.85, 0, 0.05, 0.5, 127, 0, {}, modes, means, used, nullptr};
  Picture fg{2, 1};
};

TEST_F(AdaptiveMixture, ModesComeGrowAndGo) {
  Picture frame(2, 1, k8U, {100}), bg(2, 1);
  // At rate 0 no mode is founded, and used stays 0.
  ASSERT_EQ(run(frame, 0, bg), 0);
  EXPECT_EQ(used.values(), (Bytes{0, 0}));
  EXPECT_EQ(bg.values(), (Values{77, 77}));
  ASSERT_EQ(run(frame, 0.1), 0);
  EXPECT_EQ(fg.values(), (Values{255, 255}));

  // The fitted mode weighs 0.995 before it is normalised.
  frame.assign({110, 200});
  ASSERT_EQ(run(frame, 0.1, bg), 0);
  EXPECT_EQ(fg.values(), (Values{0, 255}));
  // The second pixel shows the mean of its new mode, 200, although the old mode at 100 weighs 0.9.
  EXPECT_EQ(bg.values(), (Values{101, 200}));
  EXPECT_EQ(used.values(), (Bytes{1, 2}));
  // The update step is 0.1 / 0.995 = 1 / 9.95. The squared difference is 100, so the variance
  // grows by (100 - 16) / 9.95 and the mean by 10 / 9.95.
  expectNear(modes.values(), {1, 16 + 84 / 9.95, 0, 0, 0.9, 16, 0.1, 16});
  expectNear(means.values(), {100 + 10 / 9.95, 0, 100, 200});

  // The mode at 100 is no longer seen and loses weight until it is dropped; the one at 200 then
  // moves to the first place.
  for (int k = 0; k < 40; ++k) ASSERT_EQ(run(frame, 0.1), 0);
  EXPECT_EQ(fg.values(), (Values{0, 0}));
  EXPECT_EQ(used.values(), (Bytes{1, 1}));
  EXPECT_EQ(means.values()[2], 200);
}

TEST_F(AdaptiveMixture, ShadowsAreDarkerInAllChannelsAlike) {
  Picture frame(2, 1, KEPO_MATRIX_8UC3, {200, 100, 50, 200, 100, 50});
  ASSERT_EQ(run(frame, 0.1), 0);
  state.detect_shadows = 1;
  // The first pixel is 0.6 of the background in each channel and gets the shadow value 127. The
  // second is darker in one channel alone, so it is foreground.
  frame.assign({120, 60, 30, 120, 100, 50});
  ASSERT_EQ(run(frame, 0.01), 0);
  EXPECT_EQ(fg.values(), (Values{127, 255}));
}

TEST_F(AdaptiveMixture, MaskedPixelsAreNotLearnt) {
  Picture frame(2, 1, KEPO_MATRIX_8UC3), mask(2, 1, k8U, {0, 1}), grey(2, 1);
  zqyra_rect_tag rects[] = {{{-5, -5}, {3, 0}}, {{4, 0}, {2, 9}}};
  // The rectangles keep out the first pixel: it gets 0 and no mode. Their coordinates may lie
  // outside the picture.
  ASSERT_EQ(unit.Gmm2Seq_Segmentation(&state, frame, fg, nullptr, 0.1, nullptr, rects, 2), 0);
  EXPECT_EQ(fg.values(), (Values{0, 255}));
  EXPECT_EQ(used.values(), (Bytes{0, 1}));
  // A given mask takes the place of the rectangles: the first pixel has mask 0 and is now learnt.
  // The foreground output may be left out.
  ASSERT_EQ(unit.Gmm2Seq_Segmentation(&state, frame, nullptr, nullptr, 0.1, mask, rects, 2), 0);
  EXPECT_EQ(used.values(), (Bytes{1, 1}));
  EXPECT_EQ(unit.Gmm2Seq_Segmentation(&state, grey, fg, nullptr, 0.1, mask, nullptr, 0), -2);
}

TEST_F(AdaptiveMixture, FeatureMapsHaveAnyChannelsThatTheModelHolds) {
  Tensor features({1, 2, 2, 1}, {1, 2, 3, 4}), deep({1, 4, 2, 1}), cube({2, 2, 2});
  ASSERT_EQ(run(features, 0.1), 0);
  // Channels lie in separate planes, so the pixels are (1, 3) and (2, 4). Each has room for two
  // modes of two channels, and the second pixel starts at value 4.
  expectNear(means.values(), {1, 3, 0, 0, 2, 4});
  features.assign({1, 2, 3, 40});
  ASSERT_EQ(run(features, 0.1), 0);
  EXPECT_EQ(fg.values(), (Values{0, 255}));
  EXPECT_EQ(run(deep, 0.1), -2);
  EXPECT_EQ(run(cube, 0.1), -1);
  EXPECT_TRUE(logged("img_data ndims is support 2 or 4, current is 3"));
  state.bg_mean = nullptr;
  EXPECT_EQ(run(features, 0.1), -1);
  EXPECT_TRUE(logged("bg_mean != NULL"));
}

TEST_F(Background, VibeMovesMatchingSamplesIntoTheHistory) {
  // Four history images of three pixels, then two further samples for each pixel: 200 and 104, 100
  // and 100, 100 and 111.
  Array<uint8_t> images(Bytes{95, 90, 0, 150, 110, 0, 150, 0, 0, 150, 0, 89}),
      samples(Bytes{200, 104, 100, 100, 100, 111});
  vibe_seq_i state{0, 1, 3, 1, 6, 10, 2, 0, images, samples, 3};
  Picture frame(3, 1, k8U, {100}), fg(3, 1);
  ASSERT_EQ(unit.VibeSeq_Segmentation(&state, frame, fg), 0);
  // Two samples within 10, inclusive, make background. The first pixel has 95 and 104, the second
  // 90 and 110. The third has just one 100, as 89 and 111 are 11 away.
  EXPECT_EQ(fg.values(), (Values{0, 0, 255}));
  EXPECT_EQ(state.last_swapped, 0);
  // A match among the further samples changes places with the pixel's entry in history image 0:
  // 104 with 95, and 100 with 0. The second pixel found both matches in the history and stays as
  // it was.
  EXPECT_EQ(images.values(), (Bytes{104, 90, 100, 150, 110, 0, 150, 0, 0, 150, 0, 89}));
  EXPECT_EQ(samples.values(), (Bytes{200, 95, 100, 100, 0, 111}));

  for (const auto &[field, value] : {std::pair{&vibe_seq_i::last_swapped, 4},
                                     {&vibe_seq_i::sample_num, 7},
                                     {&vibe_seq_i::height, 2},
                                     {&vibe_seq_i::match_num, 0},
                                     {&vibe_seq_i::channels, 2}}) {
    // Each value is set in a copy, so one bad field is tested at a time. With four history images,
    // 4 is the first swap position out of range.
    vibe_seq_i bad = state;
    bad.*field = value;
    EXPECT_EQ(unit.VibeSeq_Segmentation(&bad, frame, fg), field == &vibe_seq_i::channels ? -1 : -2);
  }
}

TEST_F(Background, VibeSumsTheDifferencesOfColours) {
  Array<uint8_t> images(4 * 2 * 3, 10);
  vibe_seq_i state{0, 2, 1, 3, 4, 1, 4, 0, images, nullptr, 0};
  // The absolute differences from 10 add up to 3 + 3 + 1 = 7, which still matches, and 3 + 3 + 2 =
  // 8, which does not. Signed ones would partly cancel out.
  Picture frame(1, 2, KEPO_MATRIX_8UC3, {13, 7, 11, 13, 7, 12}), fg(1, 2);
  ASSERT_EQ(unit.VibeSeq_Segmentation(&state, frame, fg), 0);
  EXPECT_EQ(fg.values(), (Values{0, 255}));
}

struct VibePlus : Background {
  Array<uint8_t> samples{3 * 4, 100}, colours{3 * 4 * 3, 100}, matches{3}, thresholds{3};
  Array<float> deviations{Floats{105, 900, 1}};
  Array<int32_t> frames{3};
  vibe_plus_seq_i state{1, 3, 1, 4, 5, 2, 2, 3, samples, colours, deviations, frames, matches, thresholds};
  Picture grey{3, 1, k8U, {120, 139, 104}}, fg{3, 1};
};

TEST_F(VibePlus, AnObjectThatStopsBecomesBackground) {
  for (int k = 0; k < 3; ++k) ASSERT_EQ(unit.VibePlusSeq_Segmentation(&state, grey, nullptr, fg), 0);
  // The differences from the samples are 20, 39 and 4. A match must be below the threshold, so 20
  // against 20 fails while 39 against 40 and 4 against 5 pass.
  EXPECT_EQ(thresholds.values(), (Bytes{20, 40, 5}));
  EXPECT_EQ(matches.values(), (Bytes{0, 2, 2}));
  EXPECT_EQ(fg.values(), (Values{255, 0, 0}));
  // Counts the frames in which a pixel was foreground; it is still too low here for the samples to
  // change.
  EXPECT_EQ(frames.values(), (Ints{3, 0, 0}));
  EXPECT_EQ(samples.values(), Bytes(12, 100));
  for (int k = 0; k < 30; ++k) ASSERT_EQ(unit.VibePlusSeq_Segmentation(&state, grey, nullptr, fg), 0);
  EXPECT_EQ(fg.values(), (Values{0, 0, 0}));
  const Bytes learnt = samples.values();
  // Once the count is high enough, the pixel's own value enters its samples. Two matches make
  // background, so two samples of 120 are enough.
  EXPECT_EQ(std::count(learnt.begin(), learnt.end(), 120), 2);
  state.sample_num = 0;
  EXPECT_EQ(unit.VibePlusSeq_Segmentation(&state, grey, nullptr, fg), -2);
}

TEST_F(VibePlus, AnotherHueIsForegroundAtTheSameGrey) {
  state.channels = 3;
  state.fg_count_threshold = 0;
  grey.assign({100});
  // Brighter only; 19.8 and 21.2 from the grey axis.
  Picture colour(3, 1, KEPO_MATRIX_8UC3, {200, 200, 200, 114, 86, 100, 115, 85, 100});
  ASSERT_EQ(unit.VibePlusSeq_Segmentation(&state, grey, colour, fg), 0);
  EXPECT_EQ(fg.values(), (Values{0, 0, 255}));
  const Bytes learnt = colours.values();
  // With a foreground count threshold of 0, the third pixel's colour enters one sample in its
  // first frame.
  EXPECT_EQ(std::count(learnt.begin(), learnt.end(), 85), 1);
  EXPECT_EQ(unit.VibePlusSeq_Segmentation(&state, grey, nullptr, fg), -2);
}

}  // namespace
