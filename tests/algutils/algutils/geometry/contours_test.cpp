/*
 * Checks ZQYRA_ALG_Utils_FindContours on pictures written as strings, where a dot is background.
 * Contours::find() turns a picture into a padded matrix, runs the search and copies the points
 * out; links() then reads the tree from the same result. Small cases compare exact points and
 * links. Random pictures are compared with Regions, which finds borders and nesting independently
 * by flood fill. The result lies in the buffer of the fixture, so it has to be read before the
 * next run.
 */
#include <map>
#include <set>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_owner.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Picture = std::vector<std::string>;
using Point = std::pair<int, int>;
using Points = std::vector<Point>;

enum : uint32_t { kExternal, kList, kTwoLevel, kTree };
enum : uint32_t { kAll = 1, kSimple, kL1, kCosine };

// The regions of a picture in a frame of background: 8-connected foreground and 4-connected background.
class Regions {
 public:
  // Scans row by row, including a frame one pixel wide, so region 0 is the outside. The left
  // neighbour of a new region's first pixel is already labelled and belongs to the region around
  // it. around must grow before flood(), which takes the new index as its label.
  explicit Regions(const Picture &picture) : picture_(picture) {
    for (int y = -1; y <= rows(); ++y) {
      for (int x = -1; x <= cols(); ++x) {
        if (labels_.count({x, y})) continue;
        around.push_back(around.empty() ? -1 : labels_.at({x - 1, y}));
        isForeground.push_back(isSet({x, y}));
        flood({x, y}, around.size() - 1);
      }
    }
    borders.resize(around.size());
    for (const auto &[at, label] : labels_) {
      for (int k = 0; k < 4 && isSet(at); ++k) {
        const Point next = neighbour(at, k);
        // If the background next to the pixel is what surrounds its region, the pixel is on the
        // outer border of that region. Otherwise the background is a hole, and the pixel is on the
        // border of the hole. borders[0] therefore stays empty.
        if (!isSet(next)) borders[labels_.at(next) == around[label] ? label : labels_.at(next)].insert(at);
      }
    }
  }

  // By region, in the raster order of their first pixels; region 0 is the outside.
  std::vector<int> around;
  std::vector<bool> isForeground;
  std::vector<std::set<Point>> borders;  // the foreground pixels between a region and the one around it

 private:
  int rows() const { return picture_.size(); }
  int cols() const { return picture_[0].size(); }
  bool isInside(Point p, int margin) const {
    return p.first >= -margin && p.first < cols() + margin && p.second >= -margin && p.second < rows() + margin;
  }
  // Pixels outside the picture count as background, which makes the frame work without extra
  // storage.
  bool isSet(Point p) const { return isInside(p, 0) && picture_[p.second][p.first] != '.'; }
  static Point neighbour(Point p, int k) {
    // The four direct neighbours must come first, since callers that want 4-connectivity stop at k
    // = 4.
    constexpr Point kSteps[] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {1, 1}, {1, -1}, {-1, 1}, {-1, -1}};
    return {p.first + kSteps[k].first, p.second + kSteps[k].second};
  }
  void flood(Point seed, int label) {
    // Uses a list of open pixels instead of recursion, so large regions do not fill the call
    // stack. emplace() fails for a pixel that already has a label, which ends the walk there.
    for (Points open{seed}; !open.empty();) {
      const Point at = open.back();
      open.pop_back();
      if (!isInside(at, 1) || isSet(at) != isSet(seed) || !labels_.emplace(at, label).second) continue;
      for (int k = 0; k < (isSet(seed) ? 8 : 4); ++k) open.push_back(neighbour(at, k));
    }
  }

  // Refers to the caller's picture, which must outlive this object.
  const Picture &picture_;
  std::map<Point, int> labels_;
};

struct Contours : TensorFixture {
  // Starts with a single byte, so the first contour found makes the buffer grow.
  Contours() { EXPECT_EQ(KEPO_Buffer_Create(buffer.slot(), 1, nullptr, nullptr, 0), 0); }

  int run(kepo_matrix_t src) { return ZQYRA_ALG_Utils_FindContours(handle, src, buffer, &param, &result); }

  std::vector<Points> find(const Picture &picture, uint32_t mode, uint32_t method) {
    const int rows = picture.size(), cols = picture[0].size();
    // Each row is followed by 5 unused bytes, so code that takes cols for the distance between
    // rows goes wrong.
    Tensor src({rows, cols}, KEPO_MATRIX_8U, Tensor::Steps{{cols + 5, 1}});
    // Any value from 1 to 255 is foreground, not just one fixed value.
    src.forEach([&](const Ints &at) { src.set(at, picture[at[0]][at[1]] == '.' ? 0 : 1 + random() % 255); });
    param.mode = mode;
    param.method = method;
    EXPECT_EQ(run(src), 0);
    std::vector<Points> contours(result.num);
    for (int i = 0; i < result.num; ++i) {
      const auto &contour = result.contours[i];
      for (int k = 0; k < contour.num; ++k) contours[i].emplace_back(contour.points[k].x, contour.points[k].y);
    }
    return contours;
  }

  // Of each contour: next, previous, first child, parent.
  std::vector<Ints> links() const {
    std::vector<Ints> all;
    for (const auto *c = result.contours; c != result.contours + result.num; ++c) {
      all.push_back({c->next, c->prev, c->first_child, c->parent});
    }
    return all;
  }

  // percent is whole, so a fraction passed in is cut off.
  Picture noise(int rows, int cols, unsigned percent) {
    Picture picture(rows, std::string(cols, '.'));
    for (std::string &row : picture) {
      for (char &pixel : row) pixel = random() % 100 < percent ? '#' : '.';
    }
    return picture;
  }

  yra::OwnedBuffer buffer;
  zqyra_alg_utils_find_contours_param_tag param{kList, kAll, {}, {}};
  zqyra_alg_utils_find_contours_result_tag result{};
};

TEST_F(Contours, MethodsChooseThePoints) {
  const Picture square{"###", "###", "###"}, box(6, "########");
  const struct {
    Picture picture;
    uint32_t method;
    Points points;
  } cases[] = {{square, kAll, {{0, 0}, {0, 1}, {0, 2}, {1, 2}, {2, 2}, {2, 1}, {2, 0}, {1, 0}}},
               {square, kSimple, {{0, 0}, {0, 2}, {2, 2}, {2, 0}}},
               {{"####"}, kAll, {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {2, 0}, {1, 0}}},
               {{"####"}, kSimple, {{0, 0}, {3, 0}}},
               {box, kL1, {{0, 0}, {0, 5}, {7, 5}, {7, 0}}},
               {box, kCosine, {{0, 0}, {0, 5}, {7, 5}, {7, 0}}},
               // Equal neighbours with a support of 1: each gives way to the next.
               {{"##"}, kL1, {{1, 0}}},
               {{"##", "##"}, kCosine, {{1, 0}}}};
  for (const auto &[picture, method, points] : cases) {
    EXPECT_EQ(find(picture, kList, method), std::vector<Points>{points}) << picture[0] << " " << method;
  }
  // find() sets mode and method but leaves the offset in force: the pixel at (2, 1) is reported at
  // (2 - 5, 1 + 10).
  param.offset = {-5, 10};
  for (const uint32_t method : {kAll, kSimple, kL1, kCosine}) {
    EXPECT_EQ(find({"...", "..#"}, kList, method), std::vector<Points>{(Points{{-3, 11}})});
  }
}

TEST_F(Contours, ModesChooseTheTree) {
  const Picture picture{"#####.#", "#...#..", "#.#.#..", "#...#..", "#####.."};
  // A contour is known by its first point. For the hole this is the foreground pixel (0, 1), left
  // of the hole's first pixel.
  const Point ring{0, 0}, dot{6, 0}, hole{0, 1}, island{2, 2};
  const struct {
    uint32_t mode;
    Points origins;
    std::vector<Ints> links;
  } cases[] = {
      {kExternal, {dot, ring}, {{1, -1, -1, -1}, {-1, 0, -1, -1}}},
      {kList, {island, hole, dot, ring}, {{1, -1, -1, -1}, {2, 0, -1, -1}, {3, 1, -1, -1}, {-1, 2, -1, -1}}},
      {kTwoLevel, {island, dot, ring, hole}, {{1, -1, -1, -1}, {2, 0, -1, -1}, {-1, 1, 3, -1}, {-1, -1, -1, 2}}},
      {kTree, {dot, ring, hole, island}, {{1, -1, -1, -1}, {-1, 0, 2, -1}, {-1, -1, 3, 1}, {-1, -1, -1, 2}}}};
  for (const auto &expected : cases) {
    Points origins;
    for (const Points &contour : find(picture, expected.mode, kAll)) origins.push_back(contour[0]);
    EXPECT_EQ(origins, expected.origins) << expected.mode;
    EXPECT_EQ(links(), expected.links) << expected.mode;
  }
}

TEST_F(Contours, BordersAndTheirNestingAreThoseOfAFloodFill) {
  using Nesting = std::multiset<std::pair<std::set<Point>, std::set<Point>>>;  // a border, and that of its parent
  for (int round = 0; round < 40; ++round) {
    // The density rises from 25 to 83 percent, from scattered dots to a surface with holes.
    const Picture picture = noise(1 + random() % 50, 1 + random() % 70, 25 + round * 1.5);
    const Regions regions(picture);
    for (const uint32_t mode : {kExternal, kList, kTwoLevel, kTree}) {
      Nesting expected, found;
      for (size_t r = 1; r < regions.around.size(); ++r) {
        // The tree gives each border its surrounding one as parent, the two-level mode does so for
        // holes alone, and the other modes for none. borders[0] is empty and so stands for having
        // no parent, just as pixelsOf(-1) does.
        const bool nested = mode == kTree || (mode == kTwoLevel && !regions.isForeground[r]);
        if (mode != kExternal || regions.around[r] == 0) {
          expected.emplace(regions.borders[r], regions.borders[nested ? regions.around[r] : 0]);
        }
      }
      const std::vector<Points> contours = find(picture, mode, kAll);
      const auto pixelsOf = [&](int i) {
        // The set drops the repeats of pixels that a contour passes more than once.
        return i < 0 ? std::set<Point>{} : std::set(contours[i].begin(), contours[i].end());
      };
      for (int i = 0; i < result.num; ++i) found.emplace(pixelsOf(i), pixelsOf(result.contours[i].parent));
      ASSERT_TRUE(found == expected) << "round " << round << ", mode " << mode;
    }
  }
}

TEST_F(Contours, DominantPointsAreSomeOfTheTurnsInTheirOrder) {
  for (int round = 0; round < 20; ++round) {
    const Picture picture = noise(30, 30, 30 + 3 * round);
    const std::vector<Points> turns = find(picture, kList, kSimple);
    for (const uint32_t method : {kL1, kCosine}) {
      const std::vector<Points> dominant = find(picture, kList, method);
      ASSERT_EQ(dominant.size(), turns.size());
      for (size_t i = 0; i < turns.size(); ++i) {
        Points closed = turns[i];
        // The start is added again at the end because the dominant points may begin later on the
        // contour and finish with it.
        closed.push_back(closed[0]);
        size_t matched = 0;
        // Advances when the next dominant point turns up, so matched reaches the full size just if
        // the points occur among the turns in the same order.
        for (const Point &turn : closed) matched += matched < dominant[i].size() && turn == dominant[i][matched];
        ASSERT_GT(matched, 0u);
        ASSERT_EQ(matched, dominant[i].size());
      }
    }
  }
}

TEST_F(Contours, BufferGrowsToWhatIsNeededIfItCan) {
  EXPECT_TRUE(find({"..."}, kList, kAll).empty());
  EXPECT_EQ(result.contours, nullptr);
  find({"#.##"}, kList, kAll);
  // Two contours at 32 bytes and their 1 + 2 points at 8 bytes, 88 in all.
  EXPECT_EQ(KEPO_Buffer_Size(buffer), 2 * 32 + 3 * 8u);
  EXPECT_EQ(result.contours, KEPO_Buffer_Ptr(buffer));

  Tensor src({1, 3}, {1, 0, 1}, KEPO_MATRIX_8U);
  expectNoAllocationOnceWarm([&] { return run(src); });
  expectAnnouncements({src}, {}, [&] { return run(src); });
  // The two single-pixel contours need 2 * 32 + 2 * 8 = 80 bytes, and this array has 72. A buffer
  // over the caller's memory cannot grow, so the run fails and reports no contours.
  uint64_t tooSmall[9];
  buffer.reset();
  ASSERT_EQ(KEPO_Buffer_Create(buffer.slot(), sizeof tooSmall, tooSmall, nullptr, KEPO_BUFFER_F_PTR), 0);
  EXPECT_EQ(run(src), -1);
  EXPECT_EQ(result.num, 0);
}

TEST_F(Contours, Refusals) {
  Tensor src({2, 2}, KEPO_MATRIX_8U), words({2, 2}, KEPO_MATRIX_16U), cube({2, 2, 2}, KEPO_MATRIX_8U);
  // Pixels 2 bytes apart are refused, whereas the gaps between rows that find() makes are
  // accepted.
  Tensor gaps({2, 2}, KEPO_MATRIX_8U, Tensor::Steps{{8, 2}});
  EXPECT_EQ(refusal(run(words)), "KEPO_Matrix_Type(src) == KEPO_MATRIX_8UC1");
  for (const Tensor *each : {&gaps, &cube}) EXPECT_EQ(refusal(run(*each)), "KEPO_Matrix_Step(src) > 0");
  // Point serves here as a pair of mode and method, one of them just outside its range.
  for (const auto &[mode, method] : {Point{4, kAll}, Point{kList, 0}, Point{kList, 5}}) {
    param.mode = mode;
    param.method = method;
    EXPECT_EQ(run(src), -2);
    EXPECT_TRUE(logged(mode == 4 ? "param->mode" : "param->method"));
  }
  param.reserved[3] = 1;
  // The method is still 5 from the loop above, so this also shows that the reserved fields are
  // checked before it.
  EXPECT_EQ(refusal(run(src)), "param->reserved[i] == 0");
}

}  // namespace
