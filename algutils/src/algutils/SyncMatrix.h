// Matrices: the description of an array of 1 to 5 dimensions, and the buffer that holds its elements.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "algutils/include/kepo_types.h"
#include "algutils/src/algutils/SyncBuffer.h"

// Dimension 0 is the outermost. Entries from ndims on are 0; steps are in bytes.
struct MatrixLayout {
  int32_t ndims = 0;
  uint32_t type = 0;
  int32_t element_size = 0;
  int32_t sizes[KEPO_MATRIX_MAX_DIMS] = {};
  int32_t steps[KEPO_MATRIX_MAX_DIMS] = {};

  // Null steps are dense. Nothing when a size or a step does not fit its field; the rest is the caller's to have
  // tested.
  template <class Int>
  static std::optional<MatrixLayout> make(int32_t ndims, const Int sizes[], const Int steps[], uint32_t type);
  // A step of 0 is dense.
  static std::optional<MatrixLayout> make(int32_t rows, int32_t cols, int32_t step, uint32_t type);

  uint64_t buffer_size() const;
  // From the first byte of the first element to the last byte of the last one.
  uint64_t extent() const;
};

class SyncMatrix {
 public:
  static constexpr int max_dim = KEPO_MATRIX_MAX_DIMS;
  // Of all channels; 0 for an invalid type.
  static int32_t element_size(uint32_t type);

  // Check nothing. Null when there is no memory for the objects.
  static std::unique_ptr<SyncMatrix> create(const MatrixLayout &layout, void *ptr, void *ptr_hw, uint32_t flag);
  static std::unique_ptr<SyncMatrix> create(SyncMatrix &parent, const int32_t start[], const int32_t lengths[],
                                            bool share);
  ~SyncMatrix();
  SyncMatrix(const SyncMatrix &) = delete;
  SyncMatrix &operator=(const SyncMatrix &) = delete;

  // 0, or the buffer's refusal, which leaves the matrix as it was.
  int re_create(const MatrixLayout &layout, void *ptr, void *ptr_hw);
  int re_create(SyncMatrix &parent, const int32_t start[], const int32_t lengths[], bool share);

  static bool valid(const SyncMatrix *matrix) { return matrix && matrix->m_magic == kMagic; }
  int32_t ndim() const { return m_ndims; }
  uint32_t type() const { return m_type; }
  int32_t element_size() const { return m_element_size; }
  const int32_t *sizes() const { return m_sizes; }
  const int32_t *steps() const { return m_steps; }
  int32_t size(int32_t i) const { return has(i) ? m_sizes[i] : -1; }
  int32_t stepi(int32_t i) const { return has(i) ? m_steps[i] : -1; }
  // -1 unless there are two dimensions; the step also when there are gaps between the columns.
  int32_t rows() const { return m_rows; }
  int32_t cols() const { return m_cols; }
  int32_t step() const { return m_step; }

  float scale() const { return m_scale; }
  float bias() const { return m_bias; }
  void set_scale_and_bias(float scale, float bias);
  int32_t active_start(int32_t i) const { return m_active_starts[i]; }
  int32_t active_length(int32_t i) const { return m_active_lengths[i]; }
  void set_active(int32_t i, int32_t start, int32_t length);
  // This many bytes behind the last element of a row hold data too, and are synchronised with it. Until re-creation.
  void set_row_tail(int32_t bytes);
  void *user_data() const { return m_user_data; }
  void set_user_data(void *user_data) { m_user_data = user_data; }

  SyncBuffer &buffer() const { return *m_sync_buffer; }
  SyncBuffer *buffer_handle() const { return m_sync_buffer.get(); }

  // In bytes; -1 outside the sizes. A null index is the first element.
  int64_t offset(int32_t row, int32_t col) const;
  int64_t offset(const int32_t index[]) const;

  // The address of the element at offset(at...), by the buffer's operation of the same name. Null outside the sizes.
  template <class... At>
  void *ptr(At... at) const {
    return element(offset(at...), &SyncBuffer::ensure_ptr);
  }
  template <class... At>
  void *ptr_hw(At... at) const {
    return element(offset(at...), &SyncBuffer::ensure_ptr_hw);
  }
  template <class... At>
  void *read_ptr(At... at) const {
    return element(offset(at...), &SyncBuffer::read_ptr);
  }
  template <class... At>
  void *write_ptr(At... at) const {
    return element(offset(at...), &SyncBuffer::write_ptr);
  }
  template <class... At>
  void *readwrite_ptr(At... at) const {
    return element(offset(at...), &SyncBuffer::readwrite_ptr);
  }

 private:
  static constexpr uint32_t kMagic = 0x579c9a1c;

  SyncMatrix(const MatrixLayout &layout, std::unique_ptr<SyncBuffer> buffer);
  void describe(const MatrixLayout &layout);
  // A block of this matrix, without its dimensions of length 0.
  MatrixLayout block(const int32_t lengths[]) const;
  void update_active_range();
  void *element(int64_t offset, void *(SyncBuffer::*address)()) const {
    return offset >= 0 ? advance((buffer().*address)(), offset) : nullptr;
  }
  bool has(int32_t dimension) const { return dimension >= 0 && dimension < m_ndims; }

  uint32_t m_magic = kMagic;
  int32_t m_ndims;
  uint32_t m_type;
  int32_t m_element_size;
  int32_t m_rows;
  int32_t m_cols;
  int32_t m_step;
  int32_t m_sizes[max_dim];
  int32_t m_steps[max_dim];
  float m_scale = 1;
  float m_bias = 0;
  int32_t m_active_starts[max_dim];
  int32_t m_active_lengths[max_dim];
  std::unique_ptr<SyncBuffer> m_sync_buffer;
  void *m_user_data = nullptr;
  int32_t m_row_tail;
};

// Moves an index on in storage order, the last dimension fastest. False behind the last element.
bool matrix_index_next(int32_t index[], const int32_t sizes[], int32_t ndims);
