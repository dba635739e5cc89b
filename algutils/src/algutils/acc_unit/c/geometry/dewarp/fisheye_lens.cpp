/*
 * Turns the angle between a ray and the lens axis into a distance from the image centre, with
 * integer arithmetic at run time. Floating point serves only to fill the tables, once, at the
 * first lookup; after that they are read and shared by all lenses. A lookup keeps its unshifted
 * weights in a Blend, and the caller picks the scale. A lens takes its turn, centre and bounds at
 * construction; then reach gives the distance, and offset, place and entry of the header carry it
 * on to a map position.
 */
#include "algutils/src/algutils/acc_unit/c/geometry/dewarp/fisheye_lens.h"

#include <algorithm>
#include <cmath>

namespace yra::dewarp {
namespace {

constexpr int32_t kOne = 16384;
constexpr int kStepsOfTurn = 360 * 16, kHorizonStep = kHorizon >> 10, kStepsOfArcCosine = 2048;

// Q14, cut towards zero. Behind the last entry stands a copy of it, for its interpolation.
template <class T, int kSteps>
class Table {
 public:
  template <class Function>
  explicit Table(const Function &function) {
    for (int k = 0; k <= kSteps; ++k) {
      const double value = function(k) * kOne;
      entries_[k] = static_cast<T>(value + std::copysign(1e-6, value));  // The sine of 30 degrees is not below a half.
    }
    entries_[kSteps + 1] = entries_[kSteps];
  }

  Blend at(int index, int64_t fraction, int bits) const {
    return {entries_[index] * ((1 << bits) - fraction) + entries_[index + 1] * fraction, bits};
  }
  Blend at(int32_t angle) const { return at(angle >> 10, angle & 1023, 10); }

 private:
  T entries_[kSteps + 2];
};

double radiansOf(int step) {
  return step * (M_PI / 180 / 16);
}

struct Tables {
  Table<int16_t, kStepsOfTurn> cosine{[](int k) { return std::cos(radiansOf(k)); }};
  Table<int16_t, kStepsOfTurn> sine{[](int k) { return std::sin(radiansOf(k)); }};
  // Needs 32 bits: the tangent of 89 degrees is about 57, far beyond what Q14 leaves in 16.
  Table<int32_t, 2 * kHorizonStep> tangent{[](int k) { return std::tan(radiansOf(k - kHorizonStep)); }};
  Table<int16_t, kStepsOfArcCosine> arcCosine{[](int k) { return std::acos((k - 1024) / 1024.0) / M_PI; }};
};

const Tables &tables() {
  static const Tables all;
  return all;
}

// In parts of half a turn.
int64_t arcCosine(int64_t number) {
  // Moves -1..1 to 0..32768, so that the index ends at 2048. A cosine of 0 gives index 1024 and
  // the answer 8192, a quarter turn.
  const int q = std::clamp<int64_t>(number, -kOne, kOne) + kOne;
  return tables().arcCosine.at(q >> 4, q & 15, 4).value();
}

// Digit by digit, two bits of the number in a step.
template <class Unsigned>
uint32_t isqrt(Unsigned rest) {
  Unsigned root = 0;
  for (Unsigned bit = Unsigned{1} << (8 * sizeof rest - 2); bit != 0; bit >>= 2) {
    const bool fits = rest >= root + bit;
    if (fits) rest -= root + bit;
    root = (root >> 1) + (fits ? bit : 0);
  }
  return root;
}
constexpr auto isqrt_32 = isqrt<uint32_t>;
constexpr auto isqrt_64 = isqrt<uint64_t>;

}  // namespace

Blend cosine(int32_t angle) {
  return tables().cosine.at(angle);
}

Blend sine(int32_t angle) {
  return tables().sine.at(angle);
}

Blend tangentOfElevation(int32_t elevation) {
  return tables().tangent.at(std::clamp(elevation, 0, 2 * kHorizon));
}

int64_t timesCosineOfElevation(int64_t number, int32_t elevation) {
  const int64_t factor = tables().cosine.at(std::abs((elevation >> 10) - kHorizonStep), elevation & 1023, 10).value();
  // Divides by the reciprocal of the cosine: at 60 degrees the factor 8192 gives 32768, and 10000
  // becomes 5000. A zero factor would leave no reciprocal.
  return factor == 0 ? 0 : number * kOne / (kOne * kOne / factor);
}

uint32_t isqrt_hi_lo(uint64_t number) {
  return number >> 32 == 0 ? isqrt_32(number) : isqrt_64(number);
}

int64_t fixed_point_divide(int64_t a, int n, int64_t b) {
  // With |a| at most b, a zero b comes only with a zero a, which is answered before the division.
  return a == 0 ? 0 : a * (int64_t{1} << n) / b;
}

// bound_ reads ratio_, so ratio_ must stay declared before it. A ratio of 1024 means one, and zero
// is not allowed.
FisheyeLens::FisheyeLens(const DewarpMapHandle &handle, const Lens &lens)
    : radius_(lens.radius),
      centre_{int64_t{lens.center_x} * 8, int64_t{lens.center_y} * 8},
      ratio_{lens.widthDistortionRatio, lens.heightDistortionRatio},
      bound_{(handle.src_width * 1024 / ratio_.x - 2) * 8, (handle.src_height * 1024 / ratio_.y - 2) * 8} {
  const int32_t turn = (static_cast<int32_t>(lens.lens_rotate * 1024) >> 6) << 10;  // whole steps of the table
  cosine_ = cosine(turn).value();
  sine_ = sine(turn).value();
}

int64_t FisheyeLens::reach(int64_t cosineToAxis) const {
  // At a right angle the arc cosine is 8192, so a radius of 500 gives 16000; offset takes a
  // quarter of that, 4000 eighths or 500 pixels.
  return arcCosine(cosineToAxis) * radius_ >> 8;
}

int64_t FisheyeLens::reach(int64_t cosineToAxis, int64_t sineToAxis) const {
  return cosineToAxis > kOne - 16 ? (kOne / 2 - arcCosine(sineToAxis)) * radius_ >> 8 : reach(cosineToAxis);
}

}  // namespace yra::dewarp
