// Background segmentation, stereo mapping and lines.
#include "algutils/include/kepo_buffer.h"
#include "tests/algutils/algutils/arm/twins.h"

namespace {

// Two frames, so that the second meets the samples that the first has moved.
TEST_F(Twins, VibeAndItsModel) {
  widths = {1, 15, 16, 17, 33, 70};
  for (const int channels : {1, 3}) {
    for (const int others : {0, 3, 16, 21}) {
      for (const int radius : {-1, 6, 25, 70, 300}) {
        expectTwins([=](auto &on, Operands &make) {
          // The samples lie in a block of the operands, so the final comparison also covers how
          // the calls changed the model. With no further samples the buffer still gets the size of
          // one.
          const auto model = [&](yra::OwnedBuffer &buffer, int samples) {
            const size_t size = std::max(samples, 1) * 2 * make.width * channels;
            return KEPO_Buffer_Create(buffer.slot(), size, make.bytes(size), nullptr, KEPO_BUFFER_F_PTR);
          };
          yra::OwnedBuffer images, samples;
          // Statuses are joined by OR, so a failure in any step stays nonzero to the end.
          int status = model(images, 4);
          status |= model(samples, others);
          // Of the 4 + others samples, four lie in the first buffer and the rest in the second: 21
          // others make 25.
          vibe_seq_i state{0, make.width, 2,       channels, 4 + others, radius, int(1 + make.random() % 3),
                           0, images,     samples, 2};
          for (int frame = 0; frame < 2; ++frame) {
            const Operand image = make.input({2, make.width}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels));
            status |= on.VibeSeq_Segmentation(&state, image, make.output({2, make.width}, KEPO_MATRIX_8U));
          }
          return status;
        });
      }
    }
  }
}

// The homography is exact in floats, so both units meet the same disparities; the last sum is rounded otherwise.
TEST_F(Twins, StereoMapping) {
  widths = {1, 3, 4, 6, 8, 37, 130};
  for (const float horizon : {2.0f, 0.0f}) {
    expectTwins(
        [=](auto &on, Operands &make) {
          constexpr int kRows = 12, kLines = 3;
          // A line gets room for the larger of the width and the 12 rows: width 3 gives 12 slots,
          // hence 24 point scalars and 12 scores.
          const int slots = std::max(make.width, kRows);
          zqyra_alg_utils_stereo_mapping_param_tag param{make.width,
                                                         kRows,
                                                         40,
                                                         10,
                                                         kLines,
                                                         2,
                                                         2,
                                                         0.25,
                                                         -0.75,
                                                         1,
                                                         3,
                                                         30,
                                                         2,
                                                         5,
                                                         4,
                                                         28,
                                                         31,
                                                         6,
                                                         3,
                                                         {1, 0.25, 0, 0, 1, 0.5, 0, 0, horizon},
                                                         {1, 0.01, 0, 0.5, 0.02, 1, 0, 0, 0, 0.001, 1, 0.1}};
          const uint16_t levels[] = {0, 16, 100, 333, 500, 700, 1200, 2048, 2049, 64, 200};
          std::vector<uint16_t> disparities(kRows * make.width);
          // This vector is not an operand and is not compared; both units see the same levels
          // because their generators have the same seed.
          for (uint16_t &disparity : disparities) disparity = levels[make.random() % std::size(levels)];
          // Must be set before the matrices are made, as it keeps the second round from putting
          // gaps between their rows.
          make.dense = true;
          const Operand points = make.input({kLines, 2 * slots}, KEPO_MATRIX_16S, -3, 16);
          const Operand references = make.input({kLines, 2}, KEPO_MATRIX_16S, -5, 20);
          // One count for each line: a negative one, the width, and one far beyond the slots.
          const Operand counts = make.input({kLines}, KEPO_MATRIX_16S, {-1, double(make.width), 30000});
          const Operand scores = make.output({kLines, slots}, KEPO_MATRIX_32F);
          return on.StereoMapping(points, references, counts, scores, scores, disparities.data(), &param);
        },
        3e-4);
  }
}

// Draws edge pixels into a picture of 200 rows and 205 columns and returns the detected lines as
// x, y, x, y. Pictures add up within a test, since nothing clears the edges between calls.
struct Lines : Twins {
  // Nothing is clipped, so the whole line has to lie inside the picture.
  void draw(int x, int y, int dx, int dy, int length) {
    for (int k = 0; k < length; ++k) edges.set({y + k * dy, x + k * dx}, 1);
  }
  // The ends of the lines.
  Values detect(uint32_t most) {
    // A limit of 0 does not mean no lines: the test with three lines gets them all with it, while
    // a limit of 1 leaves the strongest.
    zqyra_alg_utils_line_detect_info_param_tag param{ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH, most, 99, table};
    // An EXPECT, because a fatal assertion cannot be used in a function that returns a value.
    EXPECT_EQ(arm.LineDetect(edges, lines, &param), 0);
    Values ends = lines.stored();
    // The matrix has room for eight lines and is reused, so numbers behind the detected ones are
    // cut off.
    ends.resize(4 * param.detected_line_number);
    return ends;
  }

  Tensor edges{{200, 205}, KEPO_MATRIX_8U}, lines{{8, 4}, KEPO_MATRIX_32S};
  float table[16] = {};
};

TEST_F(Lines, NeedMoreThanAHundredVotes) {
  EXPECT_EQ(detect(0), Values{});
  // These 100 edges in one row are one vote short; the single edge at column 204 makes 101.
  draw(104, 50, 1, 0, 100);
  EXPECT_EQ(detect(0), Values{});
  draw(204, 50, 1, 0, 1);
  // The line runs over the full width, from column 0 to 204, although its edges start at 104.
  EXPECT_EQ(detect(0), (Values{0, 50, 204, 50}));
  // The table holds distance and angle: for a level line at row 50, x cos + y sin is 50 at 90
  // degrees.
  EXPECT_EQ(table[0], 50);
  EXPECT_NEAR(table[1], M_PI / 2, 1e-6);
}

TEST_F(Lines, ComeByVotesThenByAngleAndEndAtTheEdges) {
  // This line and the next have 120 edges each and the diagonal has 140, so the diagonal comes
  // first and the angle settles the tie.
  draw(40, 10, 1, 0, 120);
  draw(30, 60, 0, 1, 120);
  draw(60, 20, 1, 1, 140);
  const Values ends = detect(0);
  ASSERT_EQ(ends.size(), 12u);
  // On the diagonal x - y is 40, so the distance at 135 degrees is -40 / 1.414 = -28.3, which is
  // kept as -28.
  EXPECT_EQ(table[0], -28);
  EXPECT_NEAR(table[1], 3 * M_PI / 4, 1e-6);
  // At 135 degrees the last bit of the sine decides at which edges a line ends.
  EXPECT_EQ((Values{ends[0] - ends[1], ends[2] - ends[3]}), (Values{40, 40}));
  // The upright line at angle 0 comes before the level one at 90 degrees.
  EXPECT_EQ(Values(ends.begin() + 4, ends.end()), (Values{30, 0, 30, 199, 0, 10, 204, 10}));
  EXPECT_EQ(detect(1), Values(ends.begin(), ends.begin() + 4));
}

TEST_F(Lines, AreThePortableUnitsWithOtherEnds) {
  draw(30, 20, 0, 1, 150);
  EXPECT_EQ(detect(0), (Values{30, 0, 30, 199}));
  // Room for one distance and angle, which is enough because the limit below is one line.
  float theirs[2] = {};
  zqyra_alg_utils_line_detect_info_param_tag param{ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH, 1, 0, theirs};
  ASSERT_EQ(unit.LineDetect(edges, lines, &param), 0);
  EXPECT_EQ(Floats(table, table + 2), Floats(theirs, theirs + 2));
  // The portable call has overwritten the shared result. Its ends lie 1000 to either side of the
  // foot (30, 0), where the ARM unit ends at rows 0 and 199.
  EXPECT_EQ((Values{lines.stored({0, 0}), lines.stored({0, 1}), lines.stored({0, 2}), lines.stored({0, 3})}),
            (Values{30, 1000, 30, -1000}));
}

TEST_F(Lines, SegmentsAreThePortableUnitsAndNarrowResultsAreRefused) {
  draw(20, 50, 1, 0, 150);
  zqyra_alg_utils_line_detect_info_param_tag param{ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP, 8, 0, nullptr};
  ASSERT_EQ(arm.LineDetect(edges, lines, &param), 0);
  ASSERT_EQ(param.detected_line_number, 1u);
  // The edges cover columns 20 to 169, so the ends are 149 apart; the absolute value leaves open
  // which end comes first.
  EXPECT_EQ(std::abs(lines.stored({0, 2}) - lines.stored({0, 0})), 149);
  param.mode = ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH;
  EXPECT_EQ(arm.LineDetect(edges, Tensor({8, 4}, KEPO_MATRIX_16S), &param), -2);
}

}  // namespace
