// The largest values of each image, in one or more splits of its joined inputs.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/element_types.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

// Appends the values of one image, and gives their end. The dimensions that the matrix lacks have size and step 0.
template <class T>
float *merge_data_func(const yra::MatrixView<const uint8_t> &input, int image, float *to) {
  // Each call moves the write position of the enclosing function on, so pieces that are appended
  // in turn lie without gaps. The step is in bytes.
  const auto append = [&to](const uint8_t *from, int64_t step, int64_t count) {
    float *const values = to;
    for (int64_t i = 0; i < count; ++i) values[i] = yra::saturate<float>(yra::load<T>(from + i * step));
    to += count;
  };
  // A missing dimension has size 0, which would empty the product below, so it counts as 1: a
  // matrix of two dimensions with 5 channels gives 5 * 1 * 1 = 5 values.
  const int rows = std::max(input.size(2), 1), cols = std::max(input.size(3), 1);
  const int64_t count = int64_t{input.size(1)} * rows * cols;
  // If the values of an image follow one another, one run covers them. Otherwise they are gathered
  // row by row, in the same order of channel, row and column.
  if (yra::elementsInARow(input, 1, sizeof(T)) == count) {
    append(input.at(image), sizeof(T), count);
    return to;
  }
  for (int channel = 0; channel < input.size(1); ++channel) {
    for (int row = 0; row < rows; ++row) append(input.at(image, channel, row), input.step(3), cols);
  }
  return to;
}

// Into a list of falling values, behind those that are equal; gives the new count.
uint32_t topn_insert_sorted(float *values, uint32_t *indices, uint32_t index, uint32_t capacity, uint32_t count,
                            float value) {
  // The first smaller value marks the place, so an equal one goes behind and the lower index stays
  // in front: 7 goes to place 3 of 9, 7, 7, 4.
  const int64_t place = std::find_if(values, values + count, [value](float other) { return other < value; }) - values;
  if (place >= capacity) return count;
  // A full list keeps its length and loses its last value. With capacity 4 and count 4 this is 4,
  // and only the values from the place up to the third one move back.
  const uint32_t longer = std::min(count, capacity - 1) + 1;
  std::copy_backward(values + place, values + longer - 1, values + longer);
  std::copy_backward(indices + place, indices + longer - 1, indices + longer);
  values[place] = value;
  indices[place] = index;
  return longer;
}

// Fills a row whose head has its capacity. The threshold may be null; the values have room for the capacity.
void selectBest(const float *split, int64_t length, const float *threshold, float *values, topn_result_row &row) {
  auto *const indices = reinterpret_cast<uint32_t *>(&row + 1);
  const uint32_t capacity = row.capacity;
  uint32_t count = 0;
  // A comparison with NAN is false, so nothing is skipped on its account until the list is full.
  float worst = NAN;  // of a full list
  for (int64_t i = 0; i < length; ++i) {
    // A value equal to the threshold is kept. The negated test also refuses an undefined value
    // when there is a threshold.
    if (split[i] <= worst || (threshold && !(*threshold <= split[i]))) continue;
    count = topn_insert_sorted(values, indices, static_cast<uint32_t>(i), capacity, count, split[i]);
    if (count == capacity) worst = values[count - 1];
  }
  row.topNumber = count;
  // The values start right behind the indices that were found, not behind the capacity: 3 hits of
  // 5 give the head, 3 indices and 3 values. That is why they wait in scratch memory until the
  // count is known.
  memcpy(indices + count, values, count * sizeof(float));
}

// All inputs must share one type, because a single merge function is chosen for them from the
// first.
bool canBeJoined(yra::Where where, const kepo_matrix_t *in_data, uint32_t in_num) {
  const uint32_t type = KEPO_Matrix_Type(in_data[0]);
  for (uint32_t i = 0; i < in_num; ++i) {
    if (KEPO_Matrix_Type(in_data[i]) != type) {
      ALG_LOG_ERR_AT(where, "Matrix data type not equal (%d != %d).\n", KEPO_Matrix_Type(in_data[i]), type);
      return false;
    }
    if (const int ndims = KEPO_Matrix_Ndims(in_data[i]); ndims < 2 || ndims > 4) {
      ALG_LOG_ERR_AT((yra::Where{"merge_data_func", __LINE__}), "Matrix dims count %d not supported.\n", ndims);
      ALG_LOG_ERR_AT(where, "Matrix merge failed.\n");
      return false;
    }
  }
  if (type == KEPO_MATRIX_32F || type == KEPO_MATRIX_16F) return true;
  ALG_LOG_ERR_AT(where, "Matrix data type(%d) not supported.\n", type);
  return false;
}

}  // namespace

int AlgUtilsACCUnit::TopN(const kepo_matrix_t *in_data, uint32_t in_num, uint32_t split_num,
                          const uint32_t *split_array, const uint32_t *top_number, const float *score_thresh,
                          kepo_matrix_t result_mat) {
  yra::clearRows(result_mat);
  if (!canBeJoined(YRA_HERE, in_data, in_num)) return -1;
  int64_t elements = 0;
  // Channels add up over the inputs, while rows and columns come from the first one: 3 and 5
  // channels of 4 by 6 give 8 * 24 = 192 values for an image.
  for (uint32_t i = 0; i < in_num; ++i) elements += KEPO_Matrix_Size(in_data[i], 1);
  for (int d = 2; d < KEPO_Matrix_Ndims(in_data[0]); ++d) elements *= KEPO_Matrix_Size(in_data[0], d);
  const uint32_t splits = std::max(split_num, 1u);
  // Several splits share the values by weight: 192 values with weights 1 and 3 give a share of 48
  // and lengths of 48 and 144. A remainder of the division belongs to no split. With a single
  // split the weights are not read.
  const int64_t share =
      splits == 1 ? elements : elements / std::accumulate(split_array, split_array + splits, int64_t{0});

  yra::MatrixView<const uint8_t> *inputs;
  float *joined, *values;
  // One list of values serves all splits in turn, so it has room for the largest top number.
  if (!yra::takeScratch(*this, yra::span(inputs, in_num), yra::span(joined, elements),
                        yra::span(values, *std::max_element(top_number, top_number + splits)))) {
    return -1;
  }
  for (uint32_t i = 0; i < in_num; ++i) {
    if (!(inputs[i] = yra::readView<uint8_t>(in_data[i]))) return -1;
  }
  const int images = yra::activeImages(in_data[0]).count();
  const auto rows = yra::writeFirstRows<topn_result_row>(result_mat, int64_t{images} * splits);
  if (!rows) return -1;

  const auto merge = inputs[0].type() == KEPO_MATRIX_32F ? merge_data_func<float> : merge_data_func<yra::Half>;
  for (int image = 0; image < images; ++image) {
    float *end = joined;
    for (uint32_t i = 0; i < in_num; ++i) end = merge(inputs[i], image, end);
    const float *split = joined;
    for (uint32_t s = 0; s < splits; ++s) {
      const int64_t length = splits == 1 ? share : share * split_array[s];
      // The head must be written first, as selectBest takes the capacity from it. Rows go by
      // image, then by split: split 1 of image 2 with 3 splits is row 7.
      topn_result_row &row =
          *rows.row(int64_t{image} * splits + s) = {static_cast<uint32_t>(image), s, 0, top_number[s]};
      // Indices in the row count from the start of the split, not from the start of the joined
      // values.
      selectBest(split, length, score_thresh ? score_thresh + s : nullptr, values, row);
      split += length;
    }
  }
  return 0;
}
