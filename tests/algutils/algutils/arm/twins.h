// Runs one call on the ARM unit and on the portable unit, and compares what they leave:
//
//   TEST_F(Twins, Invert) {
//     expectTwins([](auto &on, Operands &make) {
//       const Ints sizes{3, make.width};
//       return on.Invert(make.input(sizes, KEPO_MATRIX_8U), 1, make.output(sizes, KEPO_MATRIX_8U));
//     });
//   }
//
// The call is made for widths around the lengths of vectors and blocks. Each operand has a page that may not be touched
// right behind it, and in a second round before it and with gaps between its rows. Both units must answer 0.
#pragma once

#include <deque>
#include <memory>

#include "algutils/include/kepo_owner.h"
#include "tests/algutils/algutils/tensor_fixture.h"

// A matrix, or the list of that one.
struct Operand {
  kepo_matrix_t *list;

  operator kepo_matrix_t() const { return *list; }
  operator kepo_matrix_t *() const { return list; }
};

// The matrices of one call. For the same width and round, the same requests give the same numbers.
class Operands {
 public:
  Operands(int width, bool secondRound);
  ~Operands();

  // Random integers of the type's whole range, or floats from -100 to 100.
  Operand input(const Ints &sizes, uint32_t type);
  Operand input(const Ints &sizes, uint32_t type, double low, double high);
  Operand input(const Ints &sizes, uint32_t type, const Values &values);
  // Is compared. It starts as an input does, so it may be one too; the gaps between its rows must stay.
  Operand output(const Ints &sizes, uint32_t type);
  // Random bytes for what is no matrix; they are compared.
  uint8_t *bytes(size_t count);

  // Elements may differ by the tolerance; with 0 their bits may not, unless both are NaN.
  testing::AssertionResult match(const Operands &other, double tolerance) const;

  const int width;
  bool dense = false;   // set it for a kernel that takes no gaps between rows
  std::mt19937 random;  // for the call's other parameters

 private:
  struct Block;
  Block &take(size_t size);
  Block &makeMatrix(const Ints &sizes, uint32_t type, const std::function<double()> &next);

  const bool secondRound_;
  std::deque<std::unique_ptr<Block>> blocks_;
};

struct Twins : TensorFixture {
  template <class Call>
  void expectTwins(const Call &call, double tolerance = 0) {
    expectSame([&](Operands &make) { return call(arm, make); }, [&](Operands &make) { return call(unit, make); },
               tolerance);
  }
  // For a kernel whose results are not the portable one's: the reference may be a formula.
  using Run = std::function<int(Operands &)>;
  void expectSame(const Run &tested, const Run &reference, double tolerance = 0);

  Ints widths{1, 2, 3, 4, 5, 7, 8, 9, 15, 16, 17, 18, 19, 31, 32, 33, 34, 47, 63, 64, 65, 66, 127, 128, 130, 259};
  AlgUtilsACCUnit_ARM arm{&context};
};
