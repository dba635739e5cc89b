// From an object's mask coefficients and the prototypes to its outline: mask, enlargement, closing, contour,
// simplification. It allocates only while sizes grow.
#pragma once

#include "algutils/include/kepo_owner.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/placement.h"
#include "models/src/os/polygon.h"

namespace yra::models {

class MaskOutliner {
 public:
  static constexpr size_t kMaxPoints = 10;

  // Whether prototypes of this size can be enlarged, and their points held in 16 bits.
  static bool takesGrid(int32_t width, int32_t height) {
    return std::min(width, height) >= 2 && std::max(width, height) <= INT16_MAX / 2;
  }

  // Both handles must outlive it.
  MaskOutliner(void *utils_handle, zqyra_utils_mem_hndl_s *memory) : utils_handle_(utils_handle), memory_(memory) {}

  // The coefficients are one for each plane of the prototypes, whose rows have no gaps. The box and the outline are in
  // pixels of the picture; an empty mask gives no points.
  int closing_morphology_delete_vertex(const float *coefficients, const FloatBlob &prototypes,
                                       const Placement &placement, const zqyra_rect_tag &box, Polygon &outline);

 private:
  struct Span {
    int32_t begin, end;
    int32_t size() const { return end - begin; }
  };
  struct Window {
    Span x, y;
  };

  int create_inner_img_first_frames(int32_t width, int32_t height);
  bool drawMask(const float *coefficients, const FloatBlob &prototypes, const Window &box);
  int enlarge(const Placement &placement);
  int close(const Window &window);
  int traceLargest(const Window &window, Polygon &largest);
  Polygon simplify(const KEPO_Point_t *points, int32_t count);

  void *const utils_handle_;
  zqyra_utils_mem_hndl_s *const memory_;
  int32_t width_ = 0, height_ = 0;  // of the prototypes
  std::vector<float> logits_;       // of a row
  std::vector<uint8_t> mask_;
  std::vector<uint8_t> enlarged_, dilated_;  // of twice the size each way
  OwnedMatrix enlargedWindow_, dilatedWindow_;
  OwnedBuffer contours_;
  std::vector<int32_t> kept_, pending_;
};

}  // namespace yra::models
