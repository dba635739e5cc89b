// A row of the table of instruction counts is one static object in any source of this folder:
//
//   const Row inversion("inversion of 8U", "pixel", atMost(0.5), [](Count &count) {
//     Matrix src({480, 640}, KEPO_MATRIX_8U), dst({480, 640}, KEPO_MATRIX_8U);
//     count.units(480 * 640, [&](auto &unit) { return unit.Invert(src, 1, dst); });
//     count.openCv([&] { cv::bitwise_not(src.mat, dst.mat); });
//   });
//
// Each piece of work runs twice and the second run counts, so that tables and scratch memory are there.
#pragma once

#include <functional>
#include <opencv2/core.hpp>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_owner.h"

namespace instructions {

// A dense matrix, which converts to its handle and to the list of that one. It starts with random numbers: from low up
// to high, or any bytes.
class Matrix {
 public:
  Matrix(const std::vector<int> &sizes, uint32_t type, double low = 0, double high = 256);
  operator kepo_matrix_t() { return matrix_; }
  operator kepo_matrix_t *() { return matrix_.slot(); }

  cv::Mat mat;  // the same memory

 private:
  yra::OwnedMatrix matrix_;
};

// What the ARM unit may take for each item; 0 for no limit.
struct Limit {
  double instructions = 0;
  double shareOfPortable = 0;
};
constexpr Limit atMost(double instructions) {
  return {instructions, 0};
}
constexpr Limit ofPortable(double share) {
  return {0, share};
}

class Count {
 public:
  using Work = std::function<int()>;

  // The call answers 0, and does so many items.
  template <class Call>
  void units(double items, const Call &call) {
    sides(
        items, [&] { return call(armUnit); }, [&] { return call(portableUnit); });
  }
  // For work that is no member of the units.
  void sides(double items, const Work &onArm, const Work &onPortable);
  // After one of those, for as many items.
  void openCv(const std::function<void()> &work);

  AlgUtilsUnitContext context;
  AlgUtilsACCUnit portableUnit{&context};
  AlgUtilsACCUnit_ARM armUnit{&context};
  double arm = 0, portable = 0, theirs = 0;  // for each item; NaN when the call has failed

 private:
  double perItem(const Work &work) const;

  double items_ = 1;
};

struct Row {
  Row(const char *name, const char *item, Limit limit, std::function<void(Count &)> measure);

  const char *name, *item;
  Limit limit;
  std::function<void(Count &)> measure;
};

}  // namespace instructions
