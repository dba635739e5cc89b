// What the decoders of all detection networks share: the groups of images, score thresholds, suppression of overlapping
// boxes, the picture's place in the network's input, and the rows of the result.
//
// Boxes are in pixels of the network's input until their rows are written.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"

namespace yra {

struct Box {
  float x, y;  // centre
  float width, height;
};

inline bool isFinite(const Box &box) {
  return std::isfinite(box.x) && std::isfinite(box.y) && std::isfinite(box.width) && std::isfinite(box.height);
}

// Intersection over union.
inline float overlap(const Box &a, const Box &b) {
  const float width = std::min({(a.width + b.width) * 0.5f - std::abs(a.x - b.x), a.width, b.width});
  const float height = std::min({(a.height + b.height) * 0.5f - std::abs(a.y - b.y), a.height, b.height});
  if (!(width > 0 && height > 0)) return 0;
  const float both = width * height;
  return both / (a.width * a.height + b.width * b.height - both);
}

inline float logistic(float value) {
  return 1 / (1 + std::exp(-value));
}

// The value whose logistic is the probability. Nothing reaches a probability of 1, and nearly all reach 0.
inline float logit(float probability) {
  if (!(probability < 1)) return 1e6f;
  return probability > 0 ? std::log(probability / (1 - probability)) : -1e6f;
}

// Where the picture's region lies in the network's input when it kept its shape.
class PictureInNet {
 public:
  template <class Config>
  explicit PictureInNet(const Config &config)
      : PictureInNet({config.orig_width, config.orig_height}, {config.net_width, config.net_height},
                     static_cast<int>(config.fixed_scale), config.correct_align_size) {}

  // In parts of the region, 0 to 1.
  float x(float pixel) const { return (pixel - x_.begin) / x_.length; }
  float y(float pixel) const { return (pixel - y_.begin) / y_.length; }
  Box box(const Box &box) const { return {x(box.x), y(box.y), box.width / x_.length, box.height / y_.length}; }

 private:
  struct Size {
    int32_t width, height;
  };
  struct Side {
    float begin, length;
  };
  PictureInNet(Size picture, Size net, int fixedScale, int align);

  Side x_, y_;
};

struct ImageRange {
  int begin, end;

  int count() const { return end - begin; }
  bool operator==(const ImageRange &other) const { return begin == other.begin && end == other.end; }
};

ImageRange activeImages(kepo_matrix_t tensor);

// How a tensor of images, channels, rows and columns is stored. The numbers appear in the log.
enum StorageOrder { UNKNOWN_ORDER = 0, NCHW = 1, NHWC = 2 };
constexpr int32_t order_NCHW[] = {0, 1, 2, 3}, order_NHWC[] = {0, 2, 3, 1};
StorageOrder storageOrder(kepo_matrix_t tensor);

// The images that a call processes, in groups; each group has its own limit of rows.
class ImageGroups {
 public:
  // The images of a configuration, or else the active ones of a tensor.
  template <class Config>
  ImageGroups(const Config &config, kepo_matrix_t tensor)
      : ImageGroups(config.batch_current != 0
                        ? ImageRange{config.batch_start, config.batch_start + config.batch_current}
                        : activeImages(tensor),
                    config.batch_group_size) {}
  // Size 0: all in one group.
  ImageGroups(ImageRange all, int size) : all_(all), size_(size != 0 ? size : all.count()) {}

  const ImageRange &all() const { return all_; }
  int size() const { return size_; }
  int count() const { return size_ > 0 ? static_cast<int>((int64_t{all_.end} - all_.begin + size_ - 1) / size_) : 0; }
  ImageRange operator[](int group) const {
    const int begin = all_.begin + group * size_;
    return {begin, std::min(all_.end - begin, size_) + begin};
  }

 private:
  ImageRange all_;
  int size_;
};

// Overlaps above which one of two boxes goes.
struct NmsLimits {
  float all;
  const float *ofClass;  // for boxes of the same class; may be null

  bool exceeded(float overlap, int classA, int classB) const {
    return overlap > 0 && (overlap > all || (ofClass && classA == classB && overlap > ofClass[classA]));
  }
  // Whether next to nothing could exceed them.
  bool areOpen(int classes) const {
    return std::abs(all - 1.0) < 1e-6 &&
           (!ofClass || std::all_of(ofClass, ofClass + classes, [](float limit) { return limit >= 0.999f; }));
  }
};

// Of every two candidates that clash, the one with the lower score gets the score 0; of equal ones the later. Both
// tests take two indices, the earlier first. mayClash sifts many pairs in one step, so it should be cheap and without
// branches; clash is asked about what is left of them.
template <class Candidate, class MayClash, class Clash>
void suppress(Candidate *candidates, int64_t count, const MayClash &mayClash, const Clash &clash) {
  constexpr int64_t kBlock = 32;
  for (int64_t i = 0; i < count; ++i) {
    float &own = candidates[i].score;
    for (int64_t first = i + 1; first < count && own != 0; first += kBlock) {
      const uint32_t size = static_cast<uint32_t>(std::min(kBlock, count - first));
      uint32_t rivals = 0;
      for (uint32_t k = 0; k < size; ++k) rivals |= static_cast<uint32_t>(mayClash(i, first + k)) << k;
      for (; rivals != 0 && own != 0; rivals &= rivals - 1) {
        const int64_t j = first + __builtin_ctz(rivals);
        float &other = candidates[j].score;
        if (other != 0 && clash(i, j)) (own >= other ? other : own) = 0;
      }
    }
  }
}

// Finds places in a list of limited length: those that are free, then that of the lowest score, for a higher one. The
// list holds a score in each place; whoever is given a place fills it before asking for the next.
class BestPlaces {
 public:
  BestPlaces() = default;
  BestPlaces(const float *firstScore, int64_t step, int64_t capacity)
      : scores_(reinterpret_cast<const uint8_t *>(firstScore)), step_(step), capacity_(capacity) {}

  int64_t count() const { return count_; }
  int64_t find(float score);  // -1: none

 private:
  float scoreAt(int64_t place) const { return *reinterpret_cast<const float *>(scores_ + place * step_); }

  const uint8_t *scores_ = nullptr;
  int64_t step_ = 0;
  int64_t capacity_ = 0;
  int64_t count_ = 0;
  int64_t lowest_ = -1;  // -1: not known
};

inline void clearRows(kepo_matrix_t result) {
  KEPO_Matrix_SetActiveRange(result, 0, 0, 0);
}

// The rows of a result matrix, which is empty until they are published.
class ResultRows {
 public:
  explicit ResultRows(kepo_matrix_t result);
  ~ResultRows();
  ResultRows(const ResultRows &) = delete;
  ResultRows &operator=(const ResultRows &) = delete;

  // Rows of so many bytes, at most so many for each group. False, after a line in the log, when the matrix is too
  // small.
  bool open(int64_t rowSize, int64_t scoreOffset, int rowsOfGroup, int groups);
  void beginGroup();
  // Where a row with this score goes; null when there are enough better ones.
  void *place(float score);
  int publish();  // 0

 private:
  int64_t written() const { return begin_ + places_.count(); }

  kepo_matrix_t result_;
  uint8_t *data_ = nullptr;
  int64_t step_ = 0;
  int64_t scoreOffset_ = 0;
  int64_t rowsOfGroup_ = 0;
  int64_t begin_ = 0;  // of the group
  BestPlaces places_;
};

// For results without groups: makes the first rows the active ones, and announces that they are written. When that is
// refused, no row is active.
template <class T>
MatrixView<T> writeFirstRows(kepo_matrix_t result, int64_t rows) {
  const bool fits = rows <= INT32_MAX && KEPO_Matrix_SetActiveRange(result, 0, 0, static_cast<int32_t>(rows)) == 0;
  const auto view = fits ? writeView<T>(result) : MatrixView<T>();
  if (!view) clearRows(result);
  return view;
}

// The same for a result and a second one, which may be null, with a value for each of its rows: both or neither.
template <class T, class U>
bool writeFirstRows(kepo_matrix_t result, kepo_matrix_t second, int64_t rows, MatrixView<T> &resultView,
                    MatrixView<U> &secondView) {
  resultView = writeFirstRows<T>(result, rows);
  if (!resultView) return false;
  if (!second || (secondView = writeFirstRows<U>(second, rows))) return true;
  clearRows(result);
  return false;
}

// A valid matrix of this type, whose steps are whole elements.
bool isTensorOf(kepo_matrix_t matrix, uint32_t type);

// How many elements stand side by side from the first one on, within the dimensions from the given one on.
template <class T>
int64_t elementsInARow(const MatrixView<T> &view, int outermost = 0, int64_t elementSize = sizeof(T)) {
  int64_t count = 1;
  for (int d = view.ndims() - 1; d >= outermost; --d) {
    if (view.size(d) > 1 && view.step(d) != count * elementSize) break;
    count *= view.size(d);
  }
  return count;
}

// The first numbers of a matrix of floats as one array; null when it has fewer, or gaps between them.
const float *readFloats(kepo_matrix_t matrix, int64_t count);

}  // namespace yra
