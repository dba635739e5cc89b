// Suppression of overlapping YOLO candidates.
#include <algorithm>
#include <cmath>
#include <iterator>

#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

namespace {

yra::Bounds boundsOf(const yra::Box &box, float cosine = 1, float sine = 0) {
  // Half the extent of the upright rectangle around the turned box. A box of 4 by 2 after a
  // quarter turn reaches 1 to each side and 2 up and down.
  const float reachX = (box.width * std::abs(cosine) + box.height * std::abs(sine)) / 2;
  const float reachY = (box.width * std::abs(sine) + box.height * std::abs(cosine)) / 2;
  return {box.x - reachX, box.x + reachX, box.y - reachY, box.y + reachY};
}

struct RotatedBox {
  explicit RotatedBox(const yolo_candidate &candidate)
      : numbers{candidate.box.x, candidate.box.y, candidate.box.width, candidate.box.height, candidate.angle} {}
  float numbers[5];
};

// Worked out once for each candidate, as the bounds are asked for in many pairs.
YoloShape shapeOf(const yolo_candidate &candidate, uint32_t type) {
  const yra::Box &box = candidate.box;
  switch (type) {
    case ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly:
      return {yra::boundsOf(candidate.corners, 4), 0, 0, 0, 0};
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180: {
      float bounds[4];
      rotated_box_bounds(RotatedBox(candidate).numbers, bounds);
      return {{bounds[0], bounds[1], bounds[2], bounds[3]}, 0, 0, 0, 0};
    }
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB: {
      // The box as a normal distribution.
      const float a = box.width * box.width / 12, b = box.height * box.height / 12;
      const float cosine = std::cos(candidate.angle), sine = std::sin(candidate.angle);
      // The spreads are the variances along x and y and their covariance, turned with the box. A
      // box of 12 by 6 without a turn has 12, 3 and 0.
      return {boundsOf(box, cosine, sine), a * cosine * cosine + b * sine * sine, a * sine * sine + b * cosine * cosine,
              (a - b) * cosine * sine, 0};
    }
    default:
      return {boundsOf(box), 0, 0, 0, 0};
  }
}

// How alike the distributions of two boxes are.
float probabilisticIou(const yra::Box &a, const YoloShape &shapeA, const yra::Box &b, const YoloShape &shapeB) {
  constexpr float kEpsilon = 1e-7f;
  const auto determinant = [](float x, float y, float xy) { return x * y - xy * xy; };
  // Rounding can push the determinant of a very thin box below 0, which the square root below
  // would turn into NaN.
  const auto own = [&](const YoloShape &s) { return std::max(determinant(s.spreadX, s.spreadY, s.spreadXY), 0.0f); };
  // Sums, not means, of the two spreads; the divisions by 4 and 2 below make up for it. For equal
  // boxes the determinant of the sum is 4 times their own, so the logarithm is about 0.
  const float x = shapeA.spreadX + shapeB.spreadX, y = shapeA.spreadY + shapeB.spreadY;
  const float xy = shapeA.spreadXY + shapeB.spreadXY, both = determinant(x, y, xy);
  const float dx = b.x - a.x, dy = a.y - b.y;
  const float distance = (x * dy * dy + y * dx * dx) / (both + kEpsilon) / 4 + xy * dx * dy / (both + kEpsilon) / 2 +
                         std::log(both / (4 * std::sqrt(own(shapeA) * own(shapeB)) + kEpsilon) + kEpsilon) / 2;
  // Equal boxes give a little less than 1, distant ones about 0. The lower limit and the epsilon
  // keep the root's argument positive.
  return 1 - std::sqrt(1 - std::exp(-std::clamp(distance, kEpsilon, 100.0f)) + kEpsilon);
}

// The candidates of one image in one output of the network.
struct CellGrid {
  // With row equal to rows it gives the end of the grid. With 80 columns and 3 anchors, row 2 and
  // column 5 begin at 165 * 3 = 495.
  int32_t *at(int row, int col) const { return candidates + (int64_t{row} * cols + col) * anchors; }

  int32_t *candidates;  // for each anchor of each cell an index, or -1
  int rows, cols, anchors;
  bool isCoarse;  // in the output with the fewest rows
};

// Compares the candidates of one group. What is dropped gets the score 0.
class Suppression {
 public:
  explicit Suppression(YoloCall &call)
      : call_(call),
        type_(call.config.proc_type),
        candidates_(call.candidates),
        shapes_(call.shapes),
        count_(call.count) {
    // All shapes must be there before the first comparison.
    for (int i = 0; i < count_; ++i) shapes_[i] = shapeOf(candidates_[i], type_);
  }

  void yolo_nms();
  void yolo_nms_multi();
  // The same for many candidates: compares those of one cell, of cells near by, and of one band of the picture.
  void yolo_nms_near(int firstImage);

 private:
  // Also takes the -1 of an empty place in a grid.
  bool isAlive(int i) const { return i >= 0 && candidates_[i].alive != 0; }
  bool meet(int i, int j) const { return shapes_[i].bounds.meet(shapes_[j].bounds); }
  float yolo_box_iou(int i, int j) const;
  bool compareClasses(int i, int j);
  template <class Concerns>
  void compareAll(const Concerns &concerns);
  void keepBestClasses();

  void fillGrid(int firstImage);
  template <class Visit>
  void forEachGrid(const Visit &visit) const;
  void compareWithinCells(const CellGrid &grid);
  void compareWithNeighbours(const CellGrid &grid, int row, int col);

  YoloCall &call_;
  const uint32_t type_;
  yolo_candidate *const candidates_;
  YoloShape *const shapes_;
  const int count_;
};

float Suppression::yolo_box_iou(int i, int j) const {
  const yolo_candidate &a = candidates_[i], &b = candidates_[j];
  switch (type_) {
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB:
      return probabilisticIou(a.box, shapes_[i], b.box, shapes_[j]);
    case ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly:
      return polygon_iou(a.corners, b.corners, 4, 4);
    case ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180:
      return rotated_box_iou(RotatedBox(a).numbers, RotatedBox(b).numbers);
    default:
      return yra::overlap(a.box, b.box);
  }
}

void Suppression::yolo_nms() {
  yra::suppress(
      candidates_, count_, [this](int i, int j) { return meet(i, j); },
      [this](int i, int j) {
        return call_.nms.exceeded(yolo_box_iou(i, j), candidates_[i].class_id, candidates_[j].class_id);
      });
}

// Takes from two candidates what they may not both have: all from the lower one, or single classes. Whether the first
// one lost all at once.
bool Suppression::compareClasses(int i, int j) {
  // Distributions reach beyond the bounds of their boxes.
  if (type_ != ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB && !meet(i, j)) return false;
  const float overlap = yolo_box_iou(i, j);
  // Boxes that do not overlap leave each other alone whatever the thresholds; NaN ends here, too.
  if (!(overlap > 0)) return false;
  yolo_candidate &a = candidates_[i], &b = candidates_[j];
  // Above this threshold the classes do not matter and the lower candidate goes as a whole. With
  // equal scores it is the second one.
  if (overlap > call_.nms.all) {
    yolo_candidate &lower = a.score >= b.score ? b : a;
    lower.score = 0;
    lower.alive = 0;
    return &lower == &a;
  }
  for (int c = 0; c < call_.config.classes; ++c) {
    // A class counts only if both candidates still have it, so one that was taken away can no
    // longer take it from others.
    if (!(overlap > call_.nms.ofClass[c]) || a.probs[c] == 0 || b.probs[c] == 0) continue;
    yolo_candidate &lower = a.probs[c] >= b.probs[c] ? b : a;
    lower.probs[c] = 0;
    // alive counts the classes left; without any, the candidate is dropped. The result is still
    // false then, so callers have to ask isAlive again.
    if (--lower.alive == 0) lower.score = 0;
  }
  return false;
}

template <class Concerns>
void Suppression::compareAll(const Concerns &concerns) {
  for (int i = 0; i < count_; ++i) {
    // Candidate i can itself be dropped on the way, which ends its row of comparisons.
    for (int j = i + 1; j < count_ && isAlive(i); ++j) {
      if (concerns(i, j) && isAlive(j)) compareClasses(i, j);
    }
  }
}

void Suppression::yolo_nms_multi() {
  compareAll([](int, int) { return true; });
  // Comes last, since the comparisons above need all classes.
  keepBestClasses();
}

// Several classes for one box are only of use when boxes of different classes may cover each other.
void Suppression::keepBestClasses() {
  if (!(call_.nms.all < 1)) return;
  for (int i = 0; i < count_; ++i) {
    yolo_candidate &candidate = candidates_[i];
    if (candidate.alive <= 1) continue;
    const int best = indexOfLargest(candidate.probs, call_.config.classes);
    // Saved first, because the next line clears it.
    const float score = candidate.probs[best];
    std::fill_n(candidate.probs, call_.config.classes, 0.0f);
    candidate.probs[best] = score;
    candidate.alive = 1;
  }
}

template <class Visit>
void Suppression::forEachGrid(const Visit &visit) const {
  int fewestRows = INT32_MAX, coarse = 0;
  for (int i = 0; i < call_.layerCount; ++i) {
    // The index also sets coarse. Among outputs with equally few rows the first one is taken.
    if (call_.layers[i].height() < fewestRows) fewestRows = call_.layers[coarse = i].height();
  }
  // The grids stand one behind the other, by output and then by image. Each call goes the same
  // way, so later passes find what fillGrid has stored.
  int32_t *begin = call_.grid;
  for (int i = 0; i < call_.layerCount; ++i) {
    const YoloLayer &layer = call_.layers[i];
    CellGrid grid{begin, layer.height(), layer.width(), static_cast<int>(call_.anchors[i]), i == coarse};
    for (int image = 0; image < call_.groups.size(); ++image) {
      visit(grid, i, image);
      grid.candidates = grid.at(grid.rows, 0);
    }
    begin = grid.candidates;
  }
}

void Suppression::fillGrid(int firstImage) {
  // Runs on from grid to grid, so one pass over the candidates fills them all. A candidate out of
  // order would hold back all those behind it.
  int next = 0;
  // Candidates stand in the order of outputs and images.
  forEachGrid([&](const CellGrid &grid, int layer, int image) {
    std::fill(grid.at(0, 0), grid.at(grid.rows, 0), -1);
    for (; next < count_; ++next) {
      const YoloPlace &place = candidates_[next].place;
      // The place counts images from the start of the batch, the grid from the start of the group:
      // with firstImage 4, image 5 belongs to grid 1.
      if (place.layer != layer || place.image != firstImage + image) break;
      grid.at(place.row, place.col)[place.anchor] = next;
    }
  });
}

void Suppression::compareWithinCells(const CellGrid &grid) {
  for (int32_t *cell = grid.at(0, 0); cell != grid.at(grid.rows, 0); cell += grid.anchors) {
    for (int a = 0; a < grid.anchors; ++a) {
      for (int b = a + 1; b < grid.anchors; ++b) {
        // Asked anew for each pair, as an earlier pair may have dropped either one.
        if (isAlive(cell[a]) && isAlive(cell[b])) compareClasses(cell[a], cell[b]);
      }
    }
  }
}

// The first candidate of a cell meets those around it, anchor by anchor. When it has lost its last class the next one
// takes its place, but not when it lost all at once.
void Suppression::compareWithNeighbours(const CellGrid &grid, int row, int col) {
  struct Offset {
    int8_t x, y;
  };
  static constexpr Offset kTwoRings[] = {{-2, 0}, {-2, -1}, {-2, -2}, {-1, -2}, {0, -2}, {1, -2}, {2, -2}, {2, -1},
                                         {2, 0},  {2, 1},   {2, 2},   {1, 2},   {0, 2},  {-1, 2}, {-2, 2}, {-2, 1},
                                         {-1, 0}, {-1, -1}, {0, -1},  {1, -1},  {1, 0},  {1, 1},  {0, 1},  {-1, 1}};
  // The first 16 offsets are the outer ring, the last 8 the inner one. The coarse output looks at
  // the inner ring only.
  const Offset *const firstOffset = grid.isCoarse ? kTwoRings + 16 : kTwoRings;

  const int32_t *const cell = grid.at(row, col);
  const auto aliveFrom = [&](int anchor) {
    while (anchor < grid.anchors && !isAlive(cell[anchor])) ++anchor;
    return anchor;
  };
  int centre = aliveFrom(0);
  for (int anchor = 0; anchor < grid.anchors && centre < grid.anchors; ++anchor) {
    for (const Offset *offset = firstOffset; offset != std::end(kTwoRings) && isAlive(cell[centre]); ++offset) {
      // At the border the offsets are pulled back into the grid, so a neighbour may come up twice
      // and the cell may meet itself, which the test for the same index below catches.
      const int y = std::clamp(row + offset->y, 0, grid.rows - 1), x = std::clamp(col + offset->x, 0, grid.cols - 1);
      const int32_t other = grid.at(y, x)[anchor];
      if (isAlive(other) && other != cell[centre] && compareClasses(cell[centre], other)) return;
    }
    // A successor meets the neighbours only from the next anchor on; the earlier anchors are not
    // gone through again.
    centre = aliveFrom(centre);
  }
}

// Goes from near to far, so that the cheap comparisons through the grid thin out the candidates
// before the pairs of a band are compared.
void Suppression::yolo_nms_near(int firstImage) {
  fillGrid(firstImage);
  forEachGrid([this](const CellGrid &grid, int, int) {
    if (!grid.isCoarse) compareWithinCells(grid);
  });
  forEachGrid([this](const CellGrid &grid, int, int) {
    for (int row = 0; row < grid.rows; ++row) {
      for (int col = 0; col < grid.cols; ++col) compareWithNeighbours(grid, row, col);
    }
  });
  for (int i = 0; i < count_; ++i) {
    // The left side decides the band, one of four: a position of 0.3 gives 1.2 and so band 1.
    // Boxes that begin outside the picture go to the first or last band.
    shapes_[i].band = static_cast<int>(std::clamp(4 * call_.picture.x(shapes_[i].bounds.left), 0.0f, 3.0f));
  }
  // Boxes that begin in different bands are not compared here even if they overlap.
  compareAll([this](int i, int j) { return shapes_[i].band == shapes_[j].band; });
  keepBestClasses();
}

}  // namespace

void YoloCall::suppress(int firstImage) {
  if (nms.areOpen(config.classes)) return;
  Suppression suppression(*this);
  // At least one candidate for every 100 pixels of the network's input: 4096 at 640 by 640. The
  // products are made in 64 bits to avoid overflow.
  const bool isCrowded = 100 * int64_t{count} >= int64_t{config.net_width} * config.net_height;
  if (!isMultiClass) {
    suppression.yolo_nms();
  } else if (comparesNeighbours && isCrowded) {
    suppression.yolo_nms_near(firstImage);
  } else {
    suppression.yolo_nms_multi();
  }
}
