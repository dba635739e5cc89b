// The planes of 8-bit and 16-bit matrices, resized bilinearly or by nearest neighbour.
#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/plane_resize.h"
#include "algutils/src/algutils/common/batch.h"
#include "algutils/src/algutils/common/resize/matrix_planes.h"

namespace {

using namespace yra::resize;
using yra::MatrixWindow;
using yra::Where;

// Takes the source sample under the centre of the destination sample: from 8 to 4, index 1 gives
// 1.5 * 2 = 3. The minimum catches a float product rounded up to srcSize.
int nearestIndex(size_t i, size_t srcSize, size_t dstSize) {
  const float scale = static_cast<float>(srcSize) / static_cast<float>(dstSize);
  return std::min(static_cast<size_t>((static_cast<float>(i) + 0.5f) * scale), srcSize - 1);
}

// In strips of columns, so that the table of their offsets fits on the stack.
template <class Sample>
void resizeNearest(const yra::PlaneResize<Sample> &p, size_t channels) {
  // 2048 offsets of four bytes take 8 KiB of stack, whatever the width of the destination.
  constexpr size_t kStrip = 2048;
  const size_t pixelBytes = channels * sizeof(Sample);
  int32_t offsets[kStrip];
  for (size_t left = 0; left < p.dstWidth; left += kStrip) {
    const size_t count = std::min(kStrip, p.dstWidth - left);
    // The offsets count from the start of the source row, not of the strip, since the scale
    // applies to the full column left + x.
    for (size_t x = 0; x < count; ++x) offsets[x] = nearestIndex(left + x, p.srcWidth, p.dstWidth) * pixelBytes;
    for (size_t y = 0; y < p.dstHeight; ++y) {
      // Strides are counted in samples here, not bytes, because the pointers are typed.
      const Sample *const from = p.src + nearestIndex(y, p.srcHeight, p.dstHeight) * p.srcStride;
      // Only the destination moves on with the strip; the source offsets already include it.
      Sample *const to = p.dst + y * p.dstStride + left * channels;
      gatherRow(reinterpret_cast<const uint8_t *>(from), offsets, reinterpret_cast<uint8_t *>(to), count, pixelBytes);
    }
  }
}

// Has the same signature as ResizeBilinear_c, which lets resizePair choose between them in one
// expression. The 16-bit pair is matched in the same way.
void ResizeNearest_c(const uint8_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint8_t *dst,
                     size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channels) {
  resizeNearest<uint8_t>({src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride}, channels);
}

void ResizeNearest_16u_c(const uint16_t *src, size_t srcWidth, size_t srcHeight, size_t srcStride, uint16_t *dst,
                         size_t dstWidth, size_t dstHeight, size_t dstStride, size_t channels) {
  resizeNearest<uint16_t>({src, srcWidth, srcHeight, srcStride, dst, dstWidth, dstHeight, dstStride}, channels);
}

// Calls resize on each pair of planes, turning byte steps into steps of samples. The division must
// leave no remainder, which is why resizePair checks the rows beforehand. A result of resize would
// be dropped, so whatever can be refused has to be refused before.
template <class Sample, class Resize>
void resizePlanes(const MatrixWindow &src, const MatrixWindow &dst, Resize resize) {
  forEachPlane(src, dst, [&](const Plane &from, const Plane &to) {
    resize(reinterpret_cast<const Sample *>(from.data), from.cols, from.rows, from.rowStep / sizeof(Sample),
           reinterpret_cast<Sample *>(to.data), to.cols, to.rows, to.rowStep / sizeof(Sample), src.channels);
  });
}

// Looks at the source alone; planesMatch later holds the destination against it. The index serves
// only the messages.
bool isResizable(Where where, kepo_matrix_t src, uint32_t index) {
  const int ndims = KEPO_Matrix_Ndims(src);
  if (ndims < 2 || ndims > 4) {
    ALG_LOG_ERR_AT(where, "MatrixResize support dims [2,3,4], current matrix %d dims is %d\n", index, ndims);
    return false;
  }
  const uint32_t base = KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(src));
  if (base != KEPO_MATRIX_8U && base != KEPO_MATRIX_16U) {
    ALG_LOG_ERR_AT(where, "MatrixResize support base_datatype 8u and 16u, current matrix %d base_datatype is %d\n",
                   index, base);
    return false;
  }
  return true;
}

// haveSamePlanes makes the decision; everything after it only finds the message that fits the
// mismatch.
bool planesMatch(Where where, kepo_matrix_t src, kepo_matrix_t dst) {
  if (haveSamePlanes(src, dst)) return true;
  const int ndims = KEPO_Matrix_Ndims(src);
  if (KEPO_Matrix_Ndims(dst) != ndims || KEPO_Matrix_Type(dst) != KEPO_Matrix_Type(src)) {
    ALG_LOG_ERR_AT(where, "MatrixResize needs a destination with the dims and type of its source\n");
    return false;
  }
  // For three dimensions only the first size is reported, otherwise the first two.
  const int32_t *const from = KEPO_Matrix_Sizes(src), *const to = KEPO_Matrix_Sizes(dst);
  if (ndims == 3) {
    ALG_LOG_ERR_AT(where, "src_size[0]:%d is not equal dst_sizes[0]:%d\n", from[0], to[0]);
  } else {
    ALG_LOG_ERR_AT(where,
                   "src_size[0]:%d is not equal dst_sizes[0]:%d, or src_sizes[1]:%d is not equal dst_sizes[1]:%d\n",
                   from[0], to[0], from[1], to[1]);
  }
  return false;
}

// The bilinear plane functions refuse in silence.
bool prepareBilinear(Where where, const Plane &from, const Plane &to, int channels) {
  if (channels > 4 || std::min({from.rows, from.cols, to.rows, to.cols}) < 2) {
    ALG_LOG_ERR_AT(where,
                   "bilinear MatrixResize needs sides of at least 2 and at most 4 channels: %dx%d to %dx%d, %d\n",
                   from.cols, from.rows, to.cols, to.rows, channels);
    return false;
  }
  // Only the destination's size is filled in. The same 8-bit description is used when the samples
  // have 16 bits.
  yra::PlaneResize<uint8_t> plane{};
  plane.dstWidth = to.cols;
  plane.dstHeight = to.rows;
  return yra::reserveBilinear(plane, channels);
}

// Everything that can fail comes before the first plane is written: shapes, then row layout, then
// access to the memory, then the bilinear preparation.
int resizePair(Where where, kepo_matrix_t src, kepo_matrix_t dst, bool nearest) {
  if (!planesMatch(where, src, dst)) return -1;
  if (!hasDenseRows(src) || !hasDenseRows(dst)) {
    ALG_LOG_ERR_AT(where, "MatrixResize needs rows without gaps and steps of whole samples\n");
    return -1;
  }
  const MatrixWindow from = yra::openMatrix(src, yra::Access::read, yra::Extent::whole);
  const MatrixWindow to = yra::openMatrix(dst, yra::Access::write, yra::Extent::whole);
  if (!from.data || !to.data) return -1;
  // Once is enough for all planes, since they share the sizes of the first.
  if (!nearest && !prepareBilinear(where, firstPlane(from), firstPlane(to), from.channels)) return -1;
  // isResizable has let through only 8U and 16U, so the other branch can only mean 16U.
  if (KEPO_MATRIX_TYPE_BASE(from.type) == KEPO_MATRIX_8U) {
    resizePlanes<uint8_t>(from, to, nearest ? ResizeNearest_c : ResizeBilinear_c);
  } else {
    resizePlanes<uint16_t>(from, to, nearest ? ResizeNearest_16u_c : ResizeBilinear_16u_c);
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::MatrixResize(const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t method) {
  // A separate pass, so that an unsupported source late in the batch is found before any
  // destination has changed.
  for (uint32_t i = 0; i < num; ++i) {
    if (!isResizable(YRA_HERE, src[i], i)) return -1;
  }
  return yra::forEachInBatch({src}, num, dst, [&, where = YRA_HERE](uint32_t i) {
    // Any method other than nearest is treated as bilinear.
    return resizePair(where, src[i], dst[i], method == ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST);
  });
}
