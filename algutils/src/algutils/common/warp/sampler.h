// Fills the tiles of a warp's destination from its source.
#pragma once

#include "algutils/include/kepo_access.h"
#include "algutils/include/records/geometry.h"
#include "algutils/src/algutils/common/warp/tile.h"

namespace yra::warp {

// A source and its destination, of one element type that isServed.
struct Planes {
  ImagePlane src, dst;
  bool holdFloats = false;
};

// One to four channels of 8U, one or three of 32F.
bool isServed(uint32_t type);

// How a tile meets the edge of the source.
enum class Edge {
  clamped,  // positions outside move to the edge; the quick way
  masked,   // each pixel outside has the border value
  outside,  // all have it
};

class Sampler {
 public:
  Sampler(const Planes &planes, const zqyra_alg_utils_warp_param_tag &ctrl);

  // Whether a position takes the pixel it lies in, in place of a blend of four. Floats are always blended. With
  // Edge::clamped, the last column and the last row give way to those before them.
  bool floors() const { return floors_; }
  void sample(const Tile &tile, Edge edge) const;

 private:
  Planes planes_;
  bool floors_;
  uint8_t border_[4 * sizeof(float)];  // one pixel
};

}  // namespace yra::warp
