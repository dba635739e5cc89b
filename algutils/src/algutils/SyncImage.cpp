/*
 * Describes a picture as up to four plane matrices with a size, a colour space, an element type
 * and a region of interest, and offers it to callers through plain functions on a handle. Those
 * functions do the checking of arguments and convert between 16-bit corners and KEPO_Rect_t, since
 * the constructor and describe() take what they are given. Creation first checks the shape, then
 * either has planes made or goes on to check the given ones. The region has inclusive corners and
 * goes back to the whole picture whenever the picture is described anew.
 */
#include "algutils/src/algutils/SyncImage.h"

#include <algorithm>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/alg_sync.h"
#include "algutils/include/colorspace.h"
#include "algutils/src/kepo/image_planes.h"
#include "algutils/src/kepo/plain_functions.h"

SyncImage::SyncImage(SyncMatrix *const matrices[], int num_matrix, bool owned)
    : m_owned(owned), m_num_matrix(num_matrix) {
  // At most max_matrix entries, or the copy would run past the array. Slots beyond num_matrix stay
  // null, so the destructor can delete the whole array without counting.
  std::copy_n(matrices, num_matrix, m_sync_matrix);
}

// The magic is cleared through a volatile pointer because a plain store into a dying object may be
// optimised away, and valid() depends on it.
SyncImage::~SyncImage() {
  if (m_owned) {
    for (SyncMatrix *const matrix : m_sync_matrix) delete matrix;
  }
  *const_cast<volatile uint32_t *>(&m_magic) = 0;
}

std::unique_ptr<SyncImage> SyncImage::create(int width, int height, uint32_t color_space, uint32_t type,
                                             SyncMatrix *const matrices[], int num_matrix, bool owned) {
  // When there is no memory for the image, no destructor runs, so the matrices still belong to the
  // caller even if owned was set.
  std::unique_ptr<SyncImage> image(new (std::nothrow) SyncImage(matrices, num_matrix, owned));
  if (image) image->describe(width, height, color_space, type);
  return image;
}

// The matrices stay as they are, and nothing here tests whether the new shape fits them.
void SyncImage::describe(int width, int height, uint32_t color_space, uint32_t type) {
  m_width = width;
  m_height = height;
  m_color_space = color_space;
  m_type = type;
  m_roi = {{0, 0}, {width - 1, height - 1}};
}

bool SyncImage::contains(const KEPO_Rect_t &rect) const {
  return 0 <= rect.ul.x && rect.ul.x <= rect.lr.x && rect.lr.x < m_width &&  //
         0 <= rect.ul.y && rect.ul.y <= rect.lr.y && rect.lr.y < m_height;
}

bool SyncImage::check_roi(const KEPO_Rect_t &rect) const {
  const yra::PlaneLayout &layout = yra::planeLayout(m_color_space);
  // Corners are inclusive, so a region made of whole grid cells starts on a multiple and ends just
  // before one. With a grid of 2, columns 2 to 5 pass, while 2 to 4 would cut a cell in half.
  const auto onGrid = [](int first, int last, int grid) {
    return grid == 1 || (first % grid == 0 && last % grid != 0);
  };
  return contains(rect) && onGrid(rect.ul.x, rect.lr.x, layout.gridCols) &&
         onGrid(rect.ul.y, rect.lr.y, layout.gridRows);
}

int SyncImage::set_roi(KEPO_Rect_t *rect) {
  if (!rect) {
    m_roi = {{0, 0}, {m_width - 1, m_height - 1}};
    return 0;
  }
  if (!contains(*rect)) {
    ALG_LOG_ERR("rect is not in image, image width[%d], height[%d], rect[%d %d %d %d]\n", m_width, m_height, rect->ul.x,
                rect->ul.y, rect->lr.x, rect->lr.y);
    return -1;
  }

  const yra::PlaneLayout &layout = yra::planeLayout(m_color_space);
  const int cols = layout.gridCols, rows = layout.gridRows;
  // The size is rounded down before the start is moved, so the order matters: the size must come
  // from the corners as given. With a grid of 2, columns 3 to 7 are 5 wide, which becomes 4; the
  // start moves to 2 and the end to 5.
  const int rect_w = (rect->lr.x - rect->ul.x + 1) / cols * cols;
  const int rect_h = (rect->lr.y - rect->ul.y + 1) / rows * rows;
  if (cols == 2 && rows == 2 && (rect_w == 0 || rect_h == 0)) {
    ALG_LOG_ERR("rect_h:%d, rect_w:%d, must be >1 \n", rect_h, rect_w);
    return -1;
  }
  if (rect_w == 0) {
    ALG_LOG_ERR("rect_w:%d, must be > %d \n", rect_w, cols - 1);
    return -1;
  }
  if (rect_h == 0) {
    ALG_LOG_ERR("rect_h:%d, must be > %d \n", rect_h, rows - 1);
    return -1;
  }
  // Never beyond the corner that was given, since neither the start nor the size has grown.
  rect->ul.x -= rect->ul.x % cols;
  rect->ul.y -= rect->ul.y % rows;
  rect->lr.x = rect->ul.x + rect_w - 1;
  rect->lr.y = rect->ul.y + rect_h - 1;
  m_roi = *rect;
  return 0;
}

namespace {

constexpr yra::ConditionTexts kTexts{
    "sync_matrix",
    "sync_matrix[m] != NULL",
    "ZQYRA_ALG_SyncMatrix_Is_Valid(sync_matrix[m]) != 0",
    "(((SyncMatrix *)sync_matrix[m])->type() & ZQYRA_ALG_SYNCMAT_TYPE_MASK) == type",
    "ZQYRA_ALG_SYNCMAT_MAKETYPE",
    "ZQYRA_ALG_SYNCMAT_16U",
    false,
};

// Colour spaces that came after this family of functions take no given planes here.
bool takesPlanes(uint32_t color_space) {
  return yra::planeLayout(color_space).planes > 0 && color_space != ZQYRA_COLORSPACE_GRAY16 && color_space != 26 &&
         color_space < 180;
}

KEPO_Rect_t widen(const int16_t rect[4]) {
  return {{rect[0], rect[1]}, {rect[2], rect[3]}};
}

// False when a corner lies beyond 16 bits.
bool narrow(const KEPO_Rect_t &from, int16_t to[4]) {
  // Only the upper end is tested, because a stored region has no negative corner. On false the
  // target is left untouched.
  if (from.lr.x > INT16_MAX || from.lr.y > INT16_MAX) return false;
  const int32_t corners[] = {from.ul.x, from.ul.y, from.lr.x, from.lr.y};
  std::copy_n(corners, 4, to);
  return true;
}

}  // namespace

IMAGE_FUNCTIONS(ZQYRA_ALG_SyncImage_, sync_image)
TESTED(int, ColorSpace, ZQYRA_ALG_SyncImage_, kepo_image_t, sync_image, color_space())
UNTESTED(int, HasValidROI, ZQYRA_ALG_SyncImage_, kepo_image_t, sync_image, check_roi(sync_image->roi()))

int ZQYRA_ALG_SyncImage_Create(kepo_image_t *sync_image, int width, int height, int color_space, int type,
                               kepo_matrix_t sync_matrix[], int num_matrix, int owned) {
  // The handle is set to null before the remaining checks, so that a refused argument never leaves
  // an old value in it.
  ALG_CHECK_TEXT(sync_image != nullptr, "sync_image != NULL");
  *sync_image = nullptr;
  ALG_CHECK(width > 0);
  ALG_CHECK(height > 0);
  ALG_CHECK(color_space >= 0 && color_space < ZQYRA_COLORSPACE_NR);
  ALG_CHECK_TEXT((type & ~15) == 0, "(type & ZQYRA_ALG_SYNCMAT_TYPE_MASK) == type");
  ALG_CHECK(SyncMatrix::element_size(type) > 0);
  ALG_CHECK(num_matrix >= 0 && num_matrix <= SyncImage::max_matrix);
  if (color_space != 188) ALG_CHECK_STATUS(yra::checkGrid(YRA_HERE, yra::GridCheck::size, color_space, width, height));

  const yra::ImageShape shape{width, height, static_cast<uint32_t>(color_space), static_cast<uint32_t>(type)};
  // Without given planes there is nothing to hand over, so owned plays no part on this path.
  if (!sync_matrix || num_matrix == 0) return yra::createWithOwnPlanes(YRA_HERE, sync_image, shape, num_matrix, {});
  ALG_CHECK_STATUS(yra::checkMatrices(YRA_HERE, kTexts, shape, sync_matrix, num_matrix));
  ALG_CHECK_TEXT(takesPlanes(color_space), "0");
  ALG_CHECK_STATUS(yra::checkPlanes(YRA_HERE, kTexts, shape, sync_matrix, num_matrix));
  return yra::createImage(sync_image, shape, sync_matrix, num_matrix, owned != 0);
}

int ZQYRA_ALG_SyncImage_SetROI(kepo_image_t sync_image, int16_t rect[4]) {
  CHECK_HANDLE(ZQYRA_ALG_SyncImage_, sync_image);
  if (!rect) return sync_image->set_roi(nullptr);
  KEPO_Rect_t wide = widen(rect);
  const int status = sync_image->set_roi(&wide);
  // A refused rectangle comes back unchanged. An accepted one has no corner larger than before, so
  // it still fits 16 bits and the result needs no test.
  narrow(wide, rect);
  return status;
}

int ZQYRA_ALG_SyncImage_GetROI(kepo_image_t sync_image, int16_t rect[4]) {
  CHECK_HANDLE(ZQYRA_ALG_SyncImage_, sync_image);
  ALG_CHECK_TEXT(rect != nullptr, "rect != NULL");
  // Fails for a region that reaches past column or row 32767, which a wider image can have after a
  // reset to the whole picture.
  return narrow(sync_image->roi(), rect) ? 0 : -1;
}

int ZQYRA_ALG_SyncImage_CheckROI(kepo_image_t sync_image, const int16_t rect[4]) {
  // Answers yes or no, not a status: a bad handle or a null rectangle gives 0, like a region off
  // the grid.
  return ZQYRA_ALG_SyncImage_Is_Valid(sync_image) && rect && sync_image->check_roi(widen(rect));
}
