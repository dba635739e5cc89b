// What is found in masks: connected regions and straight lines.
#include "tests/algutils/algutils/filter/filter_fixture.h"

namespace {

using Record = zqyra_alg_utils_CCL_output_label_info_t;

struct Shapes : FilterFixture {
  // minArea is handed over as both area arguments. The default of 0 keeps even regions of a single
  // pixel.
  int label(Picture &src, Picture &labels, Array<Record> &stats, int connectivity, int minArea = 0) {
    return ZQYRA_ALG_Utils_CCL(handle, src.list(), 1, connectivity, minArea, minArea, labels.list(), stats.list());
  }
  // right and bottom are exclusive: a dot at x = 2, y = 0 has the box 2, 0, 3, 1.
  static Ints fields(const Record &r) { return {static_cast<int>(r.label), r.left, r.top, r.right, r.bottom, r.area}; }
};

TEST_F(Shapes, RegionsAreNumberedByTheirSurvivingRoots) {
  // The right arm of the U takes in the rest, so the dot between the arms comes first.
  const Values u = {1, 0, 1, 0, 1, 1, 0, 0, 0, 1, 1, 1, 1, 1, 1};
  for (const uint32_t type : {k8U, k16U, k32S}) {
    // The labels start as 9 to show that background pixels are not written.
    Picture src(3, 5, k8U, u), labels(3, 5, type, {9}, 0);
    Array<Record> stats(4);
    zqyra_alg_utils_ccl2_param_tag param{4, 1, 1, 0, 0};
    ASSERT_EQ(ZQYRA_ALG_Utils_CCL2(handle, src.list(), 1, labels.list(), stats.list(), &param), 0);
    // The U is met first, at its left arm, yet gets number 2. Its area is 2 + 2 pixels in the arms
    // and 5 in the bottom row, 9 in all.
    EXPECT_EQ(labels.values(), (Values{2, 9, 1, 9, 2, 2, 9, 9, 9, 2, 2, 2, 2, 2, 2}));
    const std::vector<Record> records = stats.values();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(fields(records[0]), (Ints{1, 2, 0, 3, 1, 1}));
    EXPECT_EQ(fields(records[1]), (Ints{2, 0, 0, 5, 3, 9}));
  }
}

TEST_F(Shapes, SmallRegionsGetZeroAndThoseWithoutRoomNothing) {
  // 256 has a zero low byte and must still count as foreground. The regions have 1, 2, 1, 2 and 2
  // pixels: those with 1 get label 0, the next two get 1 and 2, and the last finds no free record,
  // so its pixels keep their 9.
  Picture src(1, 12, k16U, {256, 0, 1, 1000, 0, 1, 0, 1, 1, 0, 1, 1}), labels(1, 12, k8U, {9}, 0);
  Array<Record> stats(2);
  ASSERT_EQ(label(src, labels, stats, 8, 2), 0);
  EXPECT_EQ(labels.values(), (Values{0, 9, 1, 1, 9, 0, 9, 2, 2, 9, 9, 9}));
  EXPECT_EQ(stats.values().size(), 2u);
  // An empty mask is served as well, and the count of records goes back to 0.
  src.assign({0});
  ASSERT_EQ(label(src, labels, stats, 8), 0);
  EXPECT_EQ(stats.values().size(), 0u);
}

TEST_F(Shapes, RegionsAreThoseOfAFloodFill) {
  constexpr int kRows = 30;
  for (const int connectivity : {4, 8}) {
    for (const int cols : {24, 45}) {
      Values mask = noise(kRows * cols, -140, 128);
      Picture src(kRows, cols, k8U, mask), labels(kRows, cols, k32S, {0}, 0);
      // One record per pixel, so that no region can go without.
      Array<Record> stats(kRows * cols);
      ASSERT_EQ(label(src, labels, stats, connectivity), 0);
      const Values found = labels.values();
      const std::vector<Record> records = stats.values();
      Ints region;
      const std::function<void(int, int)> flood = [&](int y, int x) {
        if (y < 0 || y >= kRows || x < 0 || x >= cols || mask[y * cols + x] <= 0) return;
        // Clearing the pixel marks it as visited, both for the recursion and for the scan below.
        mask[y * cols + x] = 0;
        EXPECT_EQ(found[y * cols + x], region[0]);
        region = {
            region[0],    std::min(region[1], x), region[2], std::max(region[3], x + 1), std::max(region[4], y + 1),
            region[5] + 1};
        // k counts through a 3 x 3 block by rows. For 4 neighbours it takes 1, 3, 5 and 7, which
        // are up, left, right and down; for 8 it takes all nine, and the centre returns at once
        // because it is already cleared.
        for (int k = connectivity == 4; k < 9; k += connectivity == 4 ? 2 : 1) flood(y + k / 3 - 1, x + k % 3 - 1);
      };
      size_t regions = 0;
      for (int i = 0; i < kRows * cols; ++i) {
        if (mask[i] <= 0) continue;
        // The order is that of fields(). The scan goes row by row, so the first pixel met already
        // gives the top; left starts at cols, beyond any column, and shrinks.
        region = {static_cast<int>(found[i]), cols, i / cols, 0, 0, 0};
        flood(i / cols, i % cols);
        // Labels count from 1 and records from 0. at() throws if a foreground pixel has been given
        // label 0.
        EXPECT_EQ(fields(records.at(region[0] - 1)), region);
        ++regions;
      }
      EXPECT_EQ(records.size(), regions);
    }
  }
}

TEST_F(Shapes, LabelsThatCannotHoldTheResultAreRefused) {
  Picture src(4, 4), bytes(4, 4, k8U, {0}, 0), low(3, 4, k32S, {0}, 0), wide(1, 32768, k8U, {0}, 0);
  Array<Record> many(256), one(1);
  // A byte can tell 255 regions apart, and 256 records would allow one more.
  EXPECT_EQ(refusal(label(src, bytes, many, 4)),
            "buffer_size <= 255 * sizeof(zqyra_alg_utils_CCL_output_label_info_t)");
  // 17 is more than the 16 pixels of the picture.
  EXPECT_EQ(refusal(label(src, bytes, one, 4, 17)),
            "max_area <= (KEPO_Matrix_Rows(src[i]) * KEPO_Matrix_Cols(src[i]))");
  EXPECT_EQ(refusal(label(src, low, one, 4)), "KEPO_Matrix_Rows(src[i]) == KEPO_Matrix_Rows(labels[i])");
  EXPECT_EQ(label(wide, wide, one, 4), -2);
}

struct Lines : FilterFixture {
  // param is a member so that the tests can read back the limit actually used and the number of
  // lines found.
  int detect(Picture &src, Picture &dst, uint32_t mode, uint32_t limit) {
    param = {mode, limit, 0, polar.data()};
    return ZQYRA_ALG_Utils_LineDetect(handle, src, dst, &param);
  }

  Floats polar = Floats(8, 0);
  zqyra_alg_utils_line_detect_info_param_tag param{};
};

TEST_F(Lines, TheStrongestComeByFallingAngle) {
  // 180 pixels in column 30, 150 in row 50, and 100, which are too few, in row 190.
  const auto drawn = [](int y, int x) {
    return (x == 30 && y < 180) || (y == 50 && x >= 40 && x < 190) || (y == 190 && x >= 60 && x < 160);
  };
  Picture src(200, 200, k8U, table(200, 200, drawn)), dst(3, 4, k32S, {7});
  // Times the four coordinates of a line this limit is 2^32, which is zero in 32 bits. It has to
  // come down to 3, the lines that the 12 elements of dst can hold.
  ASSERT_EQ(detect(src, dst, ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH, 0x40000000), 0);
  EXPECT_EQ(param.max_line_number, 3u);
  ASSERT_EQ(param.detected_line_number, 2u);
  // The end points lie 1000 to either side of the point of the line nearest to the origin. The
  // line at 90 degrees comes before the one at 0 although it has fewer pixels, and the unused
  // third row keeps its 7s.
  EXPECT_EQ(dst.values(), (Values{-1000, 50, 1000, 50, 30, 1000, 30, -1000, 7, 7, 7, 7}));
  EXPECT_EQ(polar, (Floats{50, 90 * 0.017453292f, 30, 0, 0, 0, 0, 0}));

  // Strength decides which lines are kept, and the angle just orders them: with room for one, the
  // column of 180 pixels wins.
  ASSERT_EQ(detect(src, dst, ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGH, 1), 0);
  EXPECT_EQ(param.detected_line_number, 1u);
  EXPECT_EQ(polar[0], 30);
}

TEST_F(Lines, SegmentsEndWhereTheirPixelsDo) {
  const auto drawn = [](int y, int x) { return (x == 3 && y >= 10 && y < 70) || (x == y + 20 && y < 90); };
  Picture src(100, 120, k8U, table(100, 120, drawn)), dst(3, 4, k32S, {0});
  // Notes what rand() yields first after this seed, then seeds again. The same number after the
  // call proves that the detection has not drawn from rand() or reseeded it.
  srand(5);
  const int next = rand();
  srand(5);
  ASSERT_EQ(detect(src, dst, ZQYRA_ALG_UTILS_LINE_DETECT_TYPE_HOUGHP, 3), 0);
  EXPECT_EQ(rand(), next) << "the application's generator";
  ASSERT_EQ(param.detected_line_number, 2u);
  // Which of the segments is found first is left open, so the two are compared as a smaller and a
  // larger one.
  const Values ends = dst.values(), first(&ends[0], &ends[4]), second(&ends[4], &ends[8]);
  EXPECT_EQ(std::min(first, second), (Values{3, 69, 3, 10}));
  EXPECT_EQ(std::max(first, second), (Values{20, 0, 109, 89}));
}

TEST_F(Lines, AResultWithoutRoomIsRefused) {
  Picture src(10, 10), tiny(1, 3, k32S), bytes(2, 4), large(100, 400, k32S);
  // Three elements cannot hold the four coordinates of a line, so the limit drops to 0.
  EXPECT_EQ(refusal(detect(src, tiny, 0, 1)), "line_detect_param->max_line_number > 0");
  EXPECT_EQ(refusal(detect(src, bytes, 1, 1)), "KEPO_Matrix_Type(dst) == KEPO_MATRIX_32S");
  // The 40000 elements would hold all 10000 lines, but the limit is still cut to 7200.
  EXPECT_EQ(detect(src, large, 0, 10000), 0);
  EXPECT_EQ(param.max_line_number, 7200u);
}

}  // namespace
