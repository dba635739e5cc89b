/*
 * Relates the network's input to the picture, reads the layout and the active images of tensors,
 * checks tensors of floats and fills a result matrix. A result starts without active rows; open
 * checks its size and takes its memory, each group then calls beginGroup before place, and publish
 * activates what was written. Without publish, the destructor leaves the result empty.
 */
#include "algutils/src/algutils/common/detection/detection.h"

#include <utility>

#include "algutils/include/alg_log.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/letterbox.h"

yra::PictureInNet::PictureInNet(Size picture, Size net, int fixedScale, int align) {
  const bool isExact = align != 1 && align != 2, isEven = align == 2;
  const uint32_t mode = std::max(fixedScale, 1);
  const Letterbox box = letterbox(mode, isEven, picture.width, picture.height, net.width, net.height);
  const auto side = [&](int32_t begin, int32_t scaled, int32_t whole, bool isCentred) -> Side {
    // The minimum length keeps the divisions in x, y and box from dividing by zero. An exact
    // centred side keeps half pixels: 427 of 640 begins at 106.5.
    const int32_t length = std::max(scaled, isEven ? 2 : 1);
    return {isExact && isCentred ? (whole - length) * 0.5f : begin, static_cast<float>(length)};
  };
  x_ = side(box.x, box.width, net.width, mode <= 2);
  y_ = side(box.y, box.height, net.height, mode == 1);
}

yra::ImageRange yra::activeImages(kepo_matrix_t tensor) {
  const auto [start, length] = activeRange(tensor, 0);
  return {start, start + length};
}

yra::StorageOrder yra::storageOrder(kepo_matrix_t tensor) {
  if (KEPO_Matrix_CheckStorageOrder(tensor, order_NCHW)) return NCHW;
  return KEPO_Matrix_CheckStorageOrder(tensor, order_NHWC) ? NHWC : UNKNOWN_ORDER;
}

// Free places go first, in order. Once full, the lowest place is searched for and remembered while
// scores are refused. Taking it forgets it, since the caller then overwrites that score. NaN fails
// the comparison, so a full list refuses it.
int64_t yra::BestPlaces::find(float score) {
  if (count_ < capacity_) return count_++;
  if (capacity_ <= 0) return -1;
  if (lowest_ < 0) {
    lowest_ = 0;
    for (int64_t i = 1; i < capacity_; ++i) {
      if (scoreAt(i) < scoreAt(lowest_)) lowest_ = i;
    }
  }
  if (!(score > scoreAt(lowest_))) return -1;
  return std::exchange(lowest_, -1);
}

yra::ResultRows::ResultRows(kepo_matrix_t result) : result_(result) {
  clearRows(result_);
}

yra::ResultRows::~ResultRows() {
  if (data_) clearRows(result_);
}

bool yra::ResultRows::open(int64_t rowSize, int64_t scoreOffset, int rowsOfGroup, int groups) {
  const int64_t step = KEPO_Matrix_Step(result_);
  if (step < 0) {
    ALG_LOG_ERR("Fatal Error: KEPO_Matrix_Step(result) < 0");
    return false;
  }
  const int64_t rowsNeeded = int64_t{rowsOfGroup} * groups;
  const int64_t rowBytes = int64_t{KEPO_Matrix_Cols(result_)} * KEPO_Matrix_ElementSize(result_);
  // Scores are read as floats one step apart, so the step must be a multiple of their size.
  if (KEPO_Matrix_Rows(result_) < rowsNeeded || rowBytes < rowSize || step % sizeof(float) != 0) {
    ALG_LOG_ERR("the result needs %lld rows of %lld bytes\n", static_cast<long long>(rowsNeeded),
                static_cast<long long>(rowSize));
    return false;
  }
  KEPO_Matrix_SetActiveRange(result_, 0, 0, KEPO_Matrix_Rows(result_));
  KEPO_Matrix_Discard(result_);
  data_ = writeView<uint8_t>(result_).data();
  // The destructor clears only while data_ is set, so a failed view is cleared here.
  if (!data_) clearRows(result_);
  step_ = step;
  scoreOffset_ = scoreOffset;
  rowsOfGroup_ = rowsOfGroup;
  return data_ != nullptr;
}

int yra::ResultRows::publish() {
  // Keeps the destructor from clearing the published rows.
  data_ = nullptr;
  return KEPO_Matrix_SetActiveRange(result_, 0, 0, static_cast<int32_t>(written()));
}

void yra::ResultRows::beginGroup() {
  // Must come before places_ is replaced, as written() uses its count. If a first group with a
  // limit of 100 filled 30 rows, the next begins at row 30, without a gap.
  begin_ = written();
  const auto *const firstScore = reinterpret_cast<const float *>(data_ + begin_ * step_ + scoreOffset_);
  places_ = BestPlaces(firstScore, step_, rowsOfGroup_);
}

void *yra::ResultRows::place(float score) {
  const int64_t place = places_.find(score);
  return place < 0 ? nullptr : data_ + (begin_ + place) * step_;
}

bool yra::isTensorOf(kepo_matrix_t matrix, uint32_t type) {
  if (!KEPO_Matrix_Is_Valid(matrix) || KEPO_Matrix_Type(matrix) != type) return false;
  const int32_t *const steps = KEPO_Matrix_Steps(matrix);
  const int32_t size = KEPO_Matrix_ElementSize(matrix);
  return std::all_of(steps, steps + KEPO_Matrix_Ndims(matrix), [size](int32_t step) { return step % size == 0; });
}

const float *yra::readFloats(kepo_matrix_t matrix, int64_t count) {
  if (!isTensorOf(matrix, KEPO_MATRIX_32F)) return nullptr;
  const auto view = readView<float>(matrix);
  // A gap between elements ends the count, so a padded matrix may give null though it holds enough
  // numbers.
  return view && elementsInARow(view) >= count ? view.data() : nullptr;
}
