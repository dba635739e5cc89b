// The matrices of the picture filters. A plane is a 2-D matrix whose rows are plain arrays: no gaps between the
// columns, and every element at an address that suits its type.
#pragma once

#include <cstdint>

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/common/batch.h"

namespace yra::filter {

using GreyView = MatrixView<const uint8_t>;

bool isPlane(const MatrixWindow &window);
// Whether all matrices of a batch are of this type, 2-D and without gaps between their columns. None is opened.
bool arePlanesOf(const kepo_matrix_t *batch, uint32_t num, uint32_t type);
// Whether the elements follow each other without gaps, the last dimension innermost. Dimensions before `first` may have
// any step.
bool isDense(kepo_matrix_t matrix, int first = 0);
int64_t elementCount(kepo_matrix_t matrix);

// Whether two matrices may share a byte. Blocks that stand side by side in a larger one do not.
bool overlap(const MatrixWindow &a, const MatrixWindow &b);
// The same for matrices whose access is not announced, by the addresses of the CPU and by those of the devices.
bool shareMemory(kepo_matrix_t a, kepo_matrix_t b);
// Whether they overlap other than element on element, which work element by element cannot bear.
bool overlapShifted(const MatrixWindow &a, const MatrixWindow &b);

// Lets a plane show a copy of itself. The copy is the thread's, lasts until the next one and is no part of a unit's
// scratch memory. False without memory.
bool detach(MatrixWindow &plane);

// 0 for two planes of one size. Otherwise -1 when one has no address, or -2 with a line in the log.
int checkPlanes(const MatrixWindow &a, const MatrixWindow &b);
// The same for an input beside the source, which is read element by element and has the given type.
int checkSideInput(const MatrixWindow &input, uint32_t type, const MatrixWindow &dst);

// Whether a kernel reads each element of the source before it writes the same of the destination.
enum class InPlace { works, needsCopy };

// checkPlanes, and then a copy of the source where writing the destination would spoil it.
int preparePair(MatrixWindow &src, const MatrixWindow &dst, InPlace inPlace);

// forEachPair for planes of one size: work(from, to, i).
template <class Work>
int forEachPlanePair(const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *dst, InPlace inPlace,
                     const Work &work) {
  return forEachPair(src, num, dst, [&](MatrixWindow from, const MatrixWindow &to, uint32_t i) -> int {
    const int status = preparePair(from, to, inPlace);
    return status != 0 ? status : work(from, to, i);
  });
}

// Of a list with one entry for all pairs of a batch or one for each, the entry of pair i.
template <class T>
const T &entryFor(const T *list, uint32_t count, uint32_t i) {
  return list[count > 1 ? i : 0];
}

// A fill value keeps the low bits of its whole part: 300.5 is the byte 44. For unsigned types a negative one is 0.
template <class T>
T fillValue(float value) {
  return static_cast<T>(saturate<std::conditional_t<std::is_signed_v<T>, int32_t, uint32_t>>(value));
}

// The window of a filter. A negative anchor is its centre.
struct Aperture {
  Aperture(int kernelX, int kernelY, int pointX, int pointY)
      : width(kernelX),
        height(kernelY),
        left(pointX < 0 ? kernelX / 2 : pointX),
        top(pointY < 0 ? kernelY / 2 : pointY) {}

  bool valid() const { return left < width && top < height && width > 0 && height > 0; }
  bool fits(const MatrixWindow &plane) const { return height <= plane.sizes[0] && width <= plane.sizes[1]; }

  int width, height;
  int left, top;  // columns and rows before the anchor
};

// Copies the elements around which the aperture would leave the plane: all of them where it does not fit.
void copyMargins(const MatrixWindow &src, const MatrixWindow &dst, const Aperture &aperture);

}  // namespace yra::filter
