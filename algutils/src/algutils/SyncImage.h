// Images: the planes of a picture as matrices, and its region of interest.
#pragma once

#include <cstdint>
#include <memory>

#include "algutils/include/kepo_types.h"
#include "algutils/src/algutils/SyncMatrix.h"

class SyncImage {
 public:
  static constexpr int max_matrix = 4;

  // The colour space is a zqyra_colorspace_e. Takes the matrices over when owned. Checks nothing; null when there is no
  // memory for the object.
  static std::unique_ptr<SyncImage> create(int width, int height, uint32_t color_space, uint32_t type,
                                           SyncMatrix *const matrices[], int num_matrix, bool owned);
  ~SyncImage();
  SyncImage(const SyncImage &) = delete;
  SyncImage &operator=(const SyncImage &) = delete;

  static bool valid(const SyncImage *image) { return image && image->m_magic == kMagic; }
  int width() const { return m_width; }
  int height() const { return m_height; }
  uint32_t color_space() const { return m_color_space; }
  uint32_t type() const { return m_type; }
  bool owned() const { return m_owned; }
  int num_matrix() const { return m_num_matrix; }
  SyncMatrix *sync_matrix(int i) const { return i >= 0 && i < m_num_matrix ? m_sync_matrix[i] : nullptr; }
  void *user_data() const { return m_user_data; }
  void set_user_data(void *user_data) { m_user_data = user_data; }

  // For another picture in the same planes; the region becomes the whole image.
  void describe(int width, int height, uint32_t color_space, uint32_t type);

  const KEPO_Rect_t &roi() const { return m_roi; }
  // Moves the rectangle onto the grid of the colour space and stores it; null: the whole image. -1 when nothing is
  // left, or when it does not lie in the image.
  int set_roi(KEPO_Rect_t *rect);
  bool check_roi(const KEPO_Rect_t &rect) const;

 private:
  static constexpr uint32_t kMagic = 0x579c18ae;

  SyncImage(SyncMatrix *const matrices[], int num_matrix, bool owned);
  bool contains(const KEPO_Rect_t &rect) const;

  uint32_t m_magic = kMagic;
  int32_t m_width = 0;
  int32_t m_height = 0;
  uint32_t m_color_space = 0;
  uint32_t m_type = 0;
  bool m_owned;
  int32_t m_num_matrix;
  SyncMatrix *m_sync_matrix[max_matrix] = {};
  KEPO_Rect_t m_roi{};
  void *m_user_data = nullptr;
};
