// An equidistant fisheye lens in fixed point, so that a camera's core rebuilds a view quickly: angles are integers,
// their functions come from tables, and sines and the like have 14 fraction bits (Q14).
#pragma once

#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/map.h"

namespace yra::dewarp {

// An angle counts in 1/16384 degree: the index of a table with steps of 1/16 degree, and 10 bits of fraction.
constexpr int32_t kDegree = 16384;
// An elevation counts from 89 degrees below the horizon, where the table of tangents begins.
constexpr int32_t kHorizon = 89 * kDegree;

// Between an entry of a table and the next one, with all bits of the weights.
struct Blend {
  int64_t sum;
  int bits;

  int64_t value() const { return sum >> bits; }
  int64_t half() const { return sum >> (bits + 1); }
  int64_t twice() const { return sum >> (bits - 1); }
};

// Of 0 to 360 degrees.
Blend cosine(int32_t angle);
Blend sine(int32_t angle);
// Beyond 89 degrees either way it stays as it is there.
Blend tangentOfElevation(int32_t elevation);
// A Q14 number times the cosine of the elevation.
int64_t timesCosineOfElevation(int64_t number, int32_t elevation);

// The floor of the square root.
uint32_t isqrt_hi_lo(uint64_t number);
// a / b with n fraction bits, cut towards zero; |a| is at most b.
int64_t fixed_point_divide(int64_t a, int n, int64_t b);

// The angle from one of so many points to the next, when the first and the last are a span apart.
inline int32_t stepOver(int32_t span, int points) {
  return points > 1 ? span / (points - 1) : 0;
}

// In eighths of a pixel of lens space.
struct Point {
  int64_t x, y;
};

class FisheyeLens {
 public:
  FisheyeLens(const DewarpMapHandle &handle, const Lens &lens);

  // How far from the centre a ray lands, by the cosine of its angle to the axis. Times the Q14 component of a direction
  // and shifted by 16, that is an offset.
  int64_t reach(int64_t cosineToAxis) const;
  // For views that hold the axis. Within 2.5 degrees of it, the last step of the arc cosine's table, a cosine tells too
  // little and would put a kink into the picture; there the sine decides.
  int64_t reach(int64_t cosineToAxis, int64_t sineToAxis) const;
  static Point offset(int64_t directionX, int64_t directionY, int64_t reach) {
    return {directionX * reach >> 16, directionY * reach >> 16};
  }

  // Turns an offset from the centre as the lens is turned.
  Point place(Point offset) const {
    return {centre_.x + ((cosine_ * offset.x - sine_ * offset.y) >> 14),
            centre_.y + ((sine_ * offset.x + cosine_ * offset.y) >> 14)};
  }

  Entry entry(Point p) const {
    if (p.x < 0 || p.x > bound_.x || p.y < 0 || p.y > bound_.y) return {};
    return {static_cast<uint16_t>(p.x * ratio_.x >> 10), static_cast<uint16_t>(p.y * ratio_.y >> 10)};
  }

 private:
  int64_t radius_, cosine_, sine_;
  Point centre_, ratio_, bound_;
};

}  // namespace yra::dewarp
