#include "algutils/src/algutils/acc_unit/c/segmentation/contours/ContourScanner_c.h"

#include <algorithm>
#include <new>

#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/segmentation/contours/DominantPoints_c.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::contours {

NodeId Tree::successor(NodeId id) const {
  const Tree &tree = *this;
  if (tree[id].firstChild != kFrame) return tree[id].firstChild;
  while (id != kFrame && tree[id].next == kFrame) id = tree[id].parent;
  return tree[id].next;
}

NodeId Tree::open(NodeId parent, bool isHole) {
  reserve(1);
  Tree &tree = *this;
  tree[end_] = {parent, kFrame, kFrame, kFrame, 0, -1, isHole};
  if (end_ == kFrame) return kFrame;
  const NodeId sibling = tree[end_].next = tree[parent].firstChild;
  if (sibling != kFrame) tree[sibling].prev = end_;
  ++nodeCount_;
  return tree[parent].firstChild = end_;
}

uint64_t Tree::reserve(uint64_t points) {
  constexpr uint64_t kMost = UINT32_MAX;
  const uint64_t begin = uint64_t{end_} + sizeof(Node), needed = begin + points * sizeof(KEPO_Point_t);
  if (needed > kMost) throw std::bad_alloc();
  if (needed > memory_.size()) memory_.resize(std::min(2 * needed, kMost));
  return (std::min<uint64_t>(memory_.size(), kMost) - begin) / sizeof(KEPO_Point_t);
}

void Tree::close(uint32_t points) {
  (*this)[end_].pointCount = points;
  pointCount_ += points;
  end_ += sizeof(Node) + points * sizeof(KEPO_Point_t);
}

namespace {

// The pixels of the scanner's copy of the picture.
enum : int8_t {
  kBackground = 0,
  kUnvisited = 1,
  kVisited = 2,
  kRightEdge = -1,  // visited by the border that runs between it and the background to its right
};

constexpr int kRunBlock = 32;

// The first column from x on that holds another value, or any from the end on. Reads up to a block past the end.
int64_t endOfRun(const int8_t *row, int64_t x, int64_t end, int8_t value) {
  const uint64_t same = static_cast<uint8_t>(value) * 0x0101010101010101u;
  for (; x < end; x += kRunBlock) {
    for (int word = 0; word < kRunBlock; word += 8) {
      const uint64_t differs = load<uint64_t>(reinterpret_cast<const uint8_t *>(row + x + word)) ^ same;
      if (differs) return x + word + __builtin_ctzll(differs) / 8;
    }
  }
  return x;
}

class Scanner {
 public:
  Scanner(int cols, int rows, uint32_t mode, uint32_t method, Tree &tree)
      : cols_(cols), rows_(rows), pitch_(int64_t{cols} + 2), mode_(mode), method_(method), tree_(tree) {
    for (int code = 0; code < 16; ++code) {
      toNeighbour_[code] = contour_chain_deltas[code & 7].y * pitch_ + contour_chain_deltas[code & 7].x;
    }
  }

  // The copy has a frame of background, so that every pixel has eight neighbours.
  bool load(AlgUtilsACCUnit &unit, const MatrixView<const uint8_t> &picture) {
    const int64_t area = pitch_ * (int64_t{rows_} + 2), cols = cols_;
    if (!takeScratch(unit, span(pixels_, area + kRunBlock), span(owners_, nests() ? area : 0))) return false;
    std::fill_n(pixels_, pitch_, kBackground);
    for (int y = 0; y < rows_; ++y) {
      const uint8_t *const __restrict from = picture.row(y);
      int8_t *const __restrict to = rowAt(y);
      for (int64_t x = 0; x < cols; ++x) to[x] = std::min<uint8_t>(from[x], kUnvisited);
      to[-1] = to[cols] = kBackground;
    }
    std::fill_n(rowAt(rows_) - 1, pitch_ + kRunBlock, kBackground);
    return true;
  }

  void scanRow(int y) {
    int8_t *const row = rowAt(y);
    int64_t lastBorder = -1;  // the column of the last visited pixel, or of the frame
    for (int64_t x = 0; (x = endOfRun(row, x, cols_, row[x - 1])) < cols_; ++x) {
      const bool isOuter = row[x - 1] == kBackground && row[x] == kUnvisited;
      const bool isHole = row[x - 1] >= kUnvisited && row[x] == kBackground;
      if (isHole && row[x - 1] == kVisited) lastBorder = x - 1;
      const bool wanted =
          mode_ == ZQYRA_ALG_UTILS_CONTOUR_RETR_EXTERNAL ? isOuter && row[lastBorder] != kVisited : isOuter || isHole;
      if (wanted) {
        const NodeId parent = lastBorder < 0 ? kFrame : parentOf(row + lastBorder, isHole);
        lastBorder = x - isHole;
        addBorder({static_cast<int32_t>(lastBorder), y}, isHole, parent);
      } else if (row[x] == kVisited || row[x] == kRightEdge) {
        lastBorder = x;
      }
    }
  }

 private:
  bool nests() const { return mode_ >= ZQYRA_ALG_UTILS_CONTOUR_RETR_TWO_LEVEL; }
  int8_t *rowAt(int64_t y) const { return pixels_ + (y + 1) * pitch_ + 1; }

  // The border that the scan crossed last is the parent of one of the other kind, and the sibling of one of its own.
  NodeId parentOf(const int8_t *lastBorder, bool isHole) const {
    if (!nests() || (mode_ == ZQYRA_ALG_UTILS_CONTOUR_RETR_TWO_LEVEL && !isHole)) return kFrame;
    const NodeId crossed = owners_[lastBorder - pixels_];
    return tree_[crossed].isHole == isHole ? tree_[crossed].parent : crossed;
  }

  void addBorder(KEPO_Point_t origin, bool isHole, NodeId parent) {
    const NodeId id = tree_.open(parent, isHole);
    uint32_t count = nests() ? follow<true>(origin, isHole, id) : follow<false>(origin, isHole, id);
    if (method_ >= ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_L1) {
      tree_.reserve(dominantPointsRoom(count));
      count = keepDominantPoints(tree_.points(id), count, method_ == ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_KCOS);
    }
    tree_.close(count);
  }

  // Walks once around a border, marks its pixels and gives the open node its points. Answers their number.
  template <bool kNests>
  uint32_t follow(KEPO_Point_t point, bool isHole, NodeId id) {
    // Local, since for the compiler a write to a pixel may change any member.
    int8_t *const pixels = pixels_, *const first = rowAt(point.y) + point.x;
    NodeId *const owners = owners_;
    const bool keepsAll = method_ != ZQYRA_ALG_UTILS_CONTOUR_APPROX_SIMPLE;
    const auto mark = [=](int8_t *pixel, int8_t value) {
      *pixel = value;
      if (kNests) owners[pixel - pixels] = id;
    };

    // The walk will end with the first neighbour clockwise from the background.
    const unsigned outside = isHole ? 0 : 4;
    unsigned back = (outside - 1) & 7;
    while (back != outside && first[toNeighbour_[back]] == kBackground) back = (back - 1) & 7;
    uint64_t count = 0, room = tree_.reserve(1);
    KEPO_Point_t *points = tree_.points(id);
    if (back == outside) {
      mark(first, kRightEdge);
      points[0] = point;
      return 1;
    }

    const int8_t *const last = first + toNeighbour_[back];
    for (int8_t *pixel = first;;) {
      unsigned code = back + 1;
      while (pixel[toNeighbour_[code]] == kBackground) ++code;
      if (code > 8) {  // the search has passed the right neighbour
        mark(pixel, kRightEdge);
      } else if (*pixel == kUnvisited) {
        mark(pixel, kVisited);
      }
      code &= 7;
      if (count == room) {
        room = tree_.reserve(count + 1);
        points = tree_.points(id);
      }
      points[count] = point;
      count += keepsAll || code != (back ^ 4);
      point = {point.x + contour_chain_deltas[code].x, point.y + contour_chain_deltas[code].y};
      if (pixel == last && pixel + toNeighbour_[code] == first) return count;
      pixel += toNeighbour_[code];
      back = code ^ 4;
    }
  }

  const int cols_, rows_;
  const int64_t pitch_;
  const uint32_t mode_, method_;
  Tree &tree_;
  int64_t toNeighbour_[16];  // by chain code, twice around
  int8_t *pixels_ = nullptr;
  NodeId *owners_ = nullptr;  // for each visited pixel, the border that has marked it
};

}  // namespace

bool find_contours_core(AlgUtilsACCUnit &unit, const MatrixView<const uint8_t> &picture, uint32_t mode, uint32_t method,
                        Tree &tree) {
  Scanner scanner(picture.cols(), picture.rows(), mode, method, tree);
  if (!scanner.load(unit, picture)) return false;
  tree.open(kFrame, true);
  tree.close(0);
  for (int y = 0; y < picture.rows(); ++y) scanner.scanRow(y);
  return true;
}

}  // namespace yra::contours
