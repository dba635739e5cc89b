/*
 * Lays an array of several dimensions over a SyncBuffer and translates between indices and bytes.
 * A MatrixLayout is worked out first, from sizes and optional steps or as a block of a parent; it
 * gives the buffer its size, and describe() then copies it into the matrix and tells the buffer
 * how far the data reaches. Changes to the active region or the row tail are turned into one byte
 * range, which the buffer uses when an access is announced. The members rely on checked arguments,
 * and the plain functions at the end do checks before they create anything.
 */
#include "algutils/src/algutils/SyncMatrix.h"

#include <algorithm>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/alg_sync.h"
#include "algutils/src/kepo/plain_functions.h"

template <class Int>
std::optional<MatrixLayout> MatrixLayout::make(int32_t ndims, const Int sizes[], const Int steps[], uint32_t type) {
  MatrixLayout layout;
  layout.ndims = ndims;
  layout.type = type;
  layout.element_size = SyncMatrix::element_size(type);
  // Runs from the innermost dimension outwards; dense is the step the next outer one gets when no
  // steps are given. Sizes {4, 6} with 2-byte elements give steps {12, 2}.
  int64_t dense = layout.element_size;
  for (int d = ndims - 1; d >= 0; --d) {
    const int64_t step = steps ? steps[d] : dense;
    // Checked before the product below, so that two 31-bit factors cannot overflow 64 bits. Sizes
    // {2, 65536, 65536} of single bytes fail here, as the outermost step would be 2^32.
    if (sizes[d] > INT32_MAX || step > INT32_MAX) return std::nullopt;
    layout.sizes[d] = static_cast<int32_t>(sizes[d]);
    layout.steps[d] = static_cast<int32_t>(step);
    dense = step * sizes[d];
  }
  return layout;
}
// The template is defined in this source file, so other files can link only against the types
// instantiated here.
template std::optional<MatrixLayout> MatrixLayout::make(int32_t, const int32_t[], const int32_t[], uint32_t);
template std::optional<MatrixLayout> MatrixLayout::make(int32_t, const int64_t[], const int64_t[], uint32_t);

std::optional<MatrixLayout> MatrixLayout::make(int32_t rows, int32_t cols, int32_t step, uint32_t type) {
  const int32_t sizes[] = {rows, cols};
  const int32_t steps[] = {step, SyncMatrix::element_size(type)};
  // A step of 0 stands for rows without gaps; the column step is one element in either case.
  return make(2, sizes, step != 0 ? steps : nullptr, type);
}

uint64_t MatrixLayout::buffer_size() const {
  int64_t size = extent();  // the larger one where planes lie in the gaps between each other's rows
  // Counts the gap after the last row too: 3 rows of 4 bytes with step 16 need 48 bytes, though
  // the data ends at 36.
  for (int d = 0; d < ndims; ++d) size = std::max(size, int64_t{sizes[d]} * steps[d]);
  return size;
}

uint64_t MatrixLayout::extent() const {
  // The offset of the last element plus its own size. For 3 rows of 4 bytes with step 16 that is 1
  // + 2 * 16 + 3 = 36. Sizes must be at least 1, or a step would be subtracted.
  int64_t last = element_size;
  for (int d = 0; d < ndims; ++d) last += int64_t{sizes[d] - 1} * steps[d];
  return last;
}

int32_t SyncMatrix::element_size(uint32_t type) {
  // Entries without an initialiser are 0, which makes the element size 0; the creating functions
  // refuse such a type by testing for a size above 0.
  static constexpr uint8_t kBytes[16] = {1, 1, 2, 2, 4, 4, 8, 2};
  return kBytes[KEPO_MATRIX_TYPE_BASE(type)] * KEPO_MATRIX_TYPE_CHANNEL(type);
}

SyncMatrix::SyncMatrix(const MatrixLayout &layout, std::unique_ptr<SyncBuffer> buffer)
    : m_sync_buffer(std::move(buffer)) {
  // Needs the buffer in place already, because describe() passes the extent on to it.
  describe(layout);
}

SyncMatrix::~SyncMatrix() {
  *const_cast<volatile uint32_t *>(&m_magic) = 0;
}

std::unique_ptr<SyncMatrix> SyncMatrix::create(const MatrixLayout &layout, void *ptr, void *ptr_hw, uint32_t flag) {
  auto buffer = SyncBuffer::create(layout.buffer_size(), ptr, ptr_hw, flag);
  if (!buffer) return nullptr;
  return std::unique_ptr<SyncMatrix>(new (std::nothrow) SyncMatrix(layout, std::move(buffer)));
}

std::unique_ptr<SyncMatrix> SyncMatrix::create(SyncMatrix &parent, const int32_t start[], const int32_t lengths[],
                                               bool share) {
  const MatrixLayout layout = parent.block(lengths);
  // The caller must have checked that the block lies in the parent. A null start means the
  // parent's first element.
  auto buffer = parent.buffer().make_sub_buffer(parent.offset(start), layout.buffer_size(), share);
  if (!buffer) return nullptr;
  std::unique_ptr<SyncMatrix> matrix(new (std::nothrow) SyncMatrix(layout, std::move(buffer)));
  if (matrix) matrix->set_scale_and_bias(parent.m_scale, parent.m_bias);
  return matrix;
}

int SyncMatrix::re_create(const MatrixLayout &layout, void *ptr, void *ptr_hw) {
  const int status = m_sync_buffer->re_create(layout.buffer_size(), ptr, ptr_hw);
  if (status != 0) {
    ALG_LOG_ERR("m_sync_buffer->re_create failed with ret = %d\n", status);
    return status;
  }
  // Only after the buffer has agreed, so a failure leaves the old shape in force. Scale and bias
  // are kept, unlike when a parent is given.
  describe(layout);
  return 0;
}

int SyncMatrix::re_create(SyncMatrix &parent, const int32_t start[], const int32_t lengths[], bool share) {
  const MatrixLayout layout = parent.block(lengths);
  // Works only for a matrix that is already a view, since other buffers answer -1.
  const int status = m_sync_buffer->attach_parent(&parent.buffer(), parent.offset(start), layout.buffer_size(), share);
  if (status != 0) {
    ALG_LOG_ERR("m_sync_buffer->re_create failed with ret = %d\n", status);
    return status;
  }
  describe(layout);
  set_scale_and_bias(parent.m_scale, parent.m_bias);
  return 0;
}

void SyncMatrix::describe(const MatrixLayout &layout) {
  m_ndims = layout.ndims;
  m_type = layout.type;
  m_element_size = layout.element_size;
  std::copy_n(layout.sizes, max_dim, m_sizes);
  std::copy_n(layout.steps, max_dim, m_steps);
  // Rows and columns are -1 unless there are two dimensions. The step is also -1 when the elements
  // of a row are not adjacent, as one number could not describe that layout.
  m_rows = m_ndims == 2 ? m_sizes[0] : -1;
  m_cols = m_ndims == 2 ? m_sizes[1] : -1;
  m_step = m_ndims == 2 && m_steps[1] == m_element_size ? m_steps[0] : -1;
  m_row_tail = 0;
  std::fill_n(m_active_starts, max_dim, 0);
  std::copy_n(layout.sizes, max_dim, m_active_lengths);
  m_sync_buffer->set_extent(layout.extent());
}

MatrixLayout SyncMatrix::block(const int32_t lengths[]) const {
  MatrixLayout layout;
  layout.type = m_type;
  layout.element_size = m_element_size;
  for (int d = 0; d < m_ndims; ++d) {
    // A length of 0 drops the dimension, so the start index picks one slice of it. From sizes {4,
    // 5, 6}, lengths {0, 5, 6} give a matrix of two dimensions.
    if (lengths[d] == 0) continue;
    layout.sizes[layout.ndims] = lengths[d];
    layout.steps[layout.ndims++] = m_steps[d];
  }
  return layout;
}

void SyncMatrix::set_scale_and_bias(float scale, float bias) {
  m_scale = scale;
  m_bias = bias;
}

void SyncMatrix::set_active(int32_t i, int32_t start, int32_t length) {
  m_active_starts[i] = start;
  m_active_lengths[i] = length;
  update_active_range();
}

void SyncMatrix::set_row_tail(int32_t bytes) {
  if (bytes == m_row_tail) return;
  m_row_tail = bytes;
  // The tail lets the data run on behind the last row, but not past the buffer. With an extent of
  // 36 and a size of 48, a tail of 12 reaches the end and a longer one is cut there.
  m_sync_buffer->set_extent(std::min(block(m_sizes).extent() + bytes, m_sync_buffer->size()));
  update_active_range();
}

// From the first active element to the end of the last one, with the gaps between.
void SyncMatrix::update_active_range() {
  const uint64_t start = offset(m_active_starts);
  const MatrixLayout active = block(m_active_lengths);
  // An active length of 0 makes block() drop a dimension, which shows that nothing is active.
  // Otherwise, with step 16 and single bytes, starts {1, 1} and lengths {2, 2} give bytes 17 to
  // 35, the end excluded.
  const uint64_t length = active.ndims == m_ndims ? active.extent() + m_row_tail : 0;
  m_sync_buffer->set_active({start, std::min(start + length, m_sync_buffer->size())});
}

int64_t SyncMatrix::offset(int32_t row, int32_t col) const {
  // With other than two dimensions m_rows is -1, so every index is refused here.
  if (row < 0 || row >= m_rows || col < 0 || col >= m_cols) return -1;
  return int64_t{row} * m_steps[0] + int64_t{col} * m_steps[1];
}

int64_t SyncMatrix::offset(const int32_t index[]) const {
  int64_t bytes = 0;
  // A null index skips the loop and yields 0, the first element.
  for (int d = 0; index && d < m_ndims; ++d) {
    if (index[d] < 0 || index[d] >= m_sizes[d]) return -1;
    bytes += int64_t{index[d]} * m_steps[d];
  }
  return bytes;
}

// Counts like an odometer, last dimension fastest. With sizes {2, 3}, {0, 2} is followed by {1,
// 0}; after {1, 2} the index is {2, 0} and the result false, because the first dimension never
// wraps. Needs at least one dimension.
bool matrix_index_next(int32_t index[], const int32_t sizes[], int32_t ndims) {
  ++index[ndims - 1];
  for (int d = ndims - 1; d > 0 && index[d] >= sizes[d]; --d) {
    index[d] = 0;
    ++index[d - 1];
  }
  return index[0] < sizes[0];
}

MATRIX_FUNCTIONS(ZQYRA_ALG_SyncMatrix_, sync_matrix)

ELEMENT_BY_INDEX(Ptr, ZQYRA_ALG_SyncMatrix_, sync_matrix, true, ptr)
ELEMENT_BY_INDEX(Ptr_HW, ZQYRA_ALG_SyncMatrix_, sync_matrix, true, ptr_hw)
ELEMENT_BY_INDEX(ReadPtr, ZQYRA_ALG_SyncMatrix_, sync_matrix, false, read_ptr)
ELEMENT_BY_INDEX(WritePtr, ZQYRA_ALG_SyncMatrix_, sync_matrix, false, write_ptr)
ELEMENT_BY_INDEX(ReadWritePtr, ZQYRA_ALG_SyncMatrix_, sync_matrix, false, readwrite_ptr)

int ZQYRA_ALG_SyncMatrix_Create(kepo_matrix_t *sync_matrix, int32_t rows, int32_t cols, int32_t step, uint32_t type,
                                void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(sync_matrix != nullptr, "sync_matrix != NULL");
  return yra::createMatrix(YRA_HERE, sync_matrix, rows, cols, step, type, ptr, ptr_HW, flag);
}

int ZQYRA_ALG_SyncMatrix_Create2(kepo_matrix_t *sync_matrix, int32_t ndims, const int32_t sizes[],
                                 const int32_t steps[], uint32_t type, void *ptr, void *ptr_HW, uint32_t flag) {
  ALG_CHECK_TEXT(sync_matrix != nullptr, "sync_matrix != NULL");
  *sync_matrix = nullptr;
  ALG_CHECK_TEXT(sizes != nullptr, "sizes != NULL");
  ALG_CHECK(SyncMatrix::element_size(type) > 0);
  ALG_CHECK_STATUS(yra::checkFlag(YRA_HERE, flag));
  // Must come before the loop over sizes, and it also keeps MatrixLayout::make within its arrays.
  ALG_CHECK(1 <= ndims && ndims <= SyncMatrix::max_dim);
  for (int i = 0; i < ndims; ++i) ALG_CHECK(sizes[i] > 0);
  ALG_CHECK_STATUS(yra::checkAddresses(YRA_HERE, ptr, ptr_HW, flag));
  // Without steps the layout is dense, so there is no order to check.
  if (steps) ALG_CHECK_STATUS(yra::checkFallingSteps(YRA_HERE, ndims, sizes, steps, type));
  // The layout may be empty here, when a computed step does not fit 32 bits.
  return yra::createMatrix(YRA_HERE, sync_matrix, MatrixLayout::make(ndims, sizes, steps, type), ptr, ptr_HW, flag);
}

int ZQYRA_ALG_SyncMatrix_AddMemHandle(kepo_matrix_t sync_matrix, zqyra_utils_mem_hndl_s *mem_handle) {
  CHECK_HANDLE(ZQYRA_ALG_SyncMatrix_, sync_matrix);
  return sync_matrix->buffer().add_mem_handle(mem_handle);
}
