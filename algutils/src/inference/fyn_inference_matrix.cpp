#include "algutils/src/inference/fyn_inference_matrix.h"

#include <algorithm>
#include <initializer_list>

#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_matrix.h"

namespace fyn {

namespace {

constexpr int kMaxDims = KEPO_MATRIX_MAX_DIMS;

// What does not fit becomes a size or step that no matrix can have.
int32_t narrow(int64_t value) {
  return value >= 0 && value <= INT32_MAX ? static_cast<int32_t>(value) : -1;
}

// Null steps are dense.
kepo_matrix_t create(int32_t ndims, const int32_t sizes[], const int32_t steps[], uint32_t type, void *va,
                     uint64_t pa) {
  kepo_matrix_t matrix = nullptr;
  const int status = KEPO_Matrix_Create2(&matrix, ndims, sizes, steps, type, va, reinterpret_cast<void *>(pa),
                                         KEPO_BUFFER_F_READ_KEEP);
  if (status != 0) ALG_LOG_ERR("Matrix_Create2 failed !!!! ret:%d\n", status);
  return matrix;
}

kepo_matrix_t create(std::initializer_list<int64_t> sizes, std::initializer_list<int64_t> steps, uint32_t type,
                     void *va, uint64_t pa) {
  int32_t narrowSizes[kMaxDims], narrowSteps[kMaxDims];
  std::transform(sizes.begin(), sizes.end(), narrowSizes, narrow);
  std::transform(steps.begin(), steps.end(), narrowSteps, narrow);
  return create(static_cast<int32_t>(sizes.size()), narrowSizes, narrowSteps, type, va, pa);
}

// Bytes of a pixel whose channels lie side by side; 0 for other colour spaces.
int packedChannels(uint32_t colorSpace) {
  switch (colorSpace) {
    case ZQYRA_COLORSPACE_RGB24:
    case ZQYRA_COLORSPACE_BGR24:
      return 3;
    case ZQYRA_COLORSPACE_ARGB:
    case ZQYRA_COLORSPACE_RGBA:
    case ZQYRA_COLORSPACE_BGRA:
      return 4;
    default:
      return 0;
  }
}

bool haveSameDimensionCount(kepo_matrix_t a, kepo_matrix_t b) {
  const int32_t dimsA = KEPO_Matrix_Ndims(a), dimsB = KEPO_Matrix_Ndims(b);
  if (dimsA != dimsB) ALG_LOG_ERR("matrix1:%p nDim:%d is != matrix2:%p nDim:%d\n", a, dimsA, b, dimsB);
  return dimsA == dimsB;
}

bool areValid(kepo_matrix_t a, kepo_matrix_t b) {
  return KEPO_Matrix_Is_Valid(a) && KEPO_Matrix_Is_Valid(b);
}

}  // namespace

kepo_matrix_t create_matrix_from_dims_cs(const InferDims &dims, void *va, uint64_t pa, uint32_t cs, uint32_t layout) {
  const int type = dt_infer2matrix(dims.dtype, 0);
  if (type < 0) {
    ALG_LOG_ERR("dt_infer2matrix failed !!!!\n");
    return nullptr;
  }
  const int64_t n = dims.n, c = dims.c, h = dims.h, w = dims.w;
  const int64_t pixel = KEPO_Matrix_ElementSizeFromType(type);
  const int64_t row = pixel * dims.w_stride, plane = row * dims.h_stride;
  if (yra::isZqyraYuv420(cs))
    return create({n, 1, h * 3 / 2, w}, {plane * 3 / 2, plane * 3 / 2, row, pixel}, type, va, pa);
  if (const int channels = packedChannels(cs)) {
    const int64_t packedRow = int64_t{channels} * dims.w_stride, picture = packedRow * dims.h_stride;
    return create({n, 1, h, w}, {picture, picture, packedRow, channels}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels),
                  va, pa);
  }
  if (layout == FYN_LAYOUT_NHWC) return create({n, c, h, w}, {plane * c, pixel, row * c, pixel * c}, type, va, pa);
  return create({n, c, h, w}, {plane * c, plane, row, pixel}, type, va, pa);
}

kepo_matrix_t create_matrix_from_dims_cs_ext(const InferDimsExt &dims, void *va, uint64_t pa, uint32_t cs) {
  if (!yra::isZqyraYuv420(cs) && !packedChannels(cs)) {
    InferDimsExt input = dims;
    input.q = 0;  // only outputs have fraction bits
    return create_matrix_from_dims(input, va, pa, FYN_LAYOUT_NCHW);
  }
  const uint32_t *const s = dims.sizes, *const aligned = dims.aligned;
  return create_matrix_from_dims_cs({s[0], s[1], s[2], s[3], aligned[3], aligned[2], dims.dtype, s[1], 0}, va, pa, cs,
                                    FYN_LAYOUT_NCHW);
}

kepo_matrix_t create_matrix_from_dims(const InferDims &dims, void *va, uint64_t pa, uint32_t layout) {
  const InferDimsExt ext{
      4, {dims.n, dims.c, dims.h, dims.w}, {dims.n, dims.c_stride, dims.h_stride, dims.w_stride}, dims.dtype, dims.q};
  return create_matrix_from_dims(ext, va, pa, layout);
}

kepo_matrix_t create_matrix_from_dims(const InferDimsExt &dims, void *va, uint64_t pa, uint32_t layout) {
  if (dims.ndims > kMaxDims) {
    ALG_LOG_ERR("create_matrix_from_dims only support dims less than 5!\n");
    return nullptr;
  }
  const int type = dt_infer2matrix(dims.dtype, static_cast<uint8_t>(dims.q));
  if (type < 0) {
    ALG_LOG_ERR("dt_infer2matrix failed !!!!\n");
    return nullptr;
  }
  int32_t sizes[kMaxDims], extents[kMaxDims], steps[kMaxDims];
  for (uint32_t i = 0; i < dims.ndims; ++i) {
    sizes[i] = narrow(dims.sizes[i]);
    extents[i] = narrow(std::max(dims.sizes[i], dims.aligned[i]));
  }
  static constexpr int32_t asCounted[] = {0, 1, 2, 3, 4}, channelsInnermost[] = {0, 2, 3, 1, 4};
  const int status = KEPO_Matrix_CalcSteps(steps, extents, layout == FYN_LAYOUT_NHWC ? channelsInnermost : asCounted,
                                           type, dims.ndims);
  if (status != 0) {
    ALG_LOG_ERR("Matrix_CalcSteps failed !!!! ret:%d\n", status);
    return nullptr;
  }
  return create(dims.ndims, sizes, steps, type, va, pa);
}

kepo_matrix_t create_matrix_from_dims(const std::vector<int64_t> &sizes, const std::vector<int64_t> &aligned,
                                      uint32_t dtype, void *va) {
  if (sizes.size() != aligned.size() || sizes.size() > kMaxDims) return nullptr;
  const int type = dt_infer2matrix(dtype, 0);
  if (type < 0) {
    ALG_LOG_ERR("dt_infer2matrix mat_dt:%d is < 0\n", type);
    return nullptr;
  }
  int32_t narrowSizes[kMaxDims];
  std::transform(sizes.begin(), sizes.end(), narrowSizes, narrow);
  return create(static_cast<int32_t>(sizes.size()), narrowSizes, nullptr, type, va, 0);
}

int check_matrix_sizes(kepo_matrix_t a, kepo_matrix_t b) {
  if (!areValid(a, b) || !haveSameDimensionCount(a, b)) return -1;
  for (int32_t i = 1; i < KEPO_Matrix_Ndims(a); ++i) {
    const int32_t sizeA = KEPO_Matrix_Size(a, i), sizeB = KEPO_Matrix_Size(b, i);
    if (sizeA == sizeB) continue;
    ALG_LOG_ERR("matrix1:%p size_ref:%d != size_cmp::%d\n", a, sizeA, sizeB);
    return -1;
  }
  return 0;
}

int check_matrix_steps(kepo_matrix_t a, kepo_matrix_t b) {
  if (!areValid(a, b) || !haveSameDimensionCount(a, b)) return -1;
  for (int32_t i = 0; i < KEPO_Matrix_Ndims(a); ++i) {
    const int32_t stepA = KEPO_Matrix_Stepi(a, i), stepB = KEPO_Matrix_Stepi(b, i);
    if (stepA == stepB) continue;
    ALG_LOG_WARN("matrix1:%p step1[%d]:%d is != matrix2:%p step2[%d]:%d\n", a, i, stepA, b, i, stepB);
    return -1;
  }
  return 0;
}

int check_matrix_type(kepo_matrix_t a, kepo_matrix_t b) {
  if (!a) return -1;
  if (!b) return 0;
  return areValid(a, b) && KEPO_Matrix_Type(a) == KEPO_Matrix_Type(b) ? 0 : -1;
}

int check_matrix_dimensions(kepo_matrix_t ref, kepo_matrix_t cmp) {
  if (!ref) {
    ALG_LOG_ERR("check_matrix_dimensions ref is null !!!! ref: %p\n", ref);
    return -1;
  }
  if (!cmp) return 0;
  if (!areValid(ref, cmp)) {
    ALG_LOG_ERR("check_matrix_dimensions matrix invaild !!!! ref: %d, cmp: %d\n", KEPO_Matrix_Is_Valid(ref),
                KEPO_Matrix_Is_Valid(cmp));
    return -1;
  }
  const int32_t count = KEPO_Matrix_Ndims(ref);
  if (count != KEPO_Matrix_Ndims(cmp)) {
    ALG_LOG_ERR("check_matrix_dimensions dims diff!!!! ref_ndim1: %d, cmp_ndim2: %d\n", count, KEPO_Matrix_Ndims(cmp));
    return -1;
  }
  for (int32_t i = 0; i < count; ++i) {
    const int32_t refSize = KEPO_Matrix_Size(ref, i), cmpSize = KEPO_Matrix_Size(cmp, i);
    if (refSize == cmpSize) continue;
    ALG_LOG_ERR("[%d/%d] check_matrix_dimensions size diff!!!! ref_size1: %d, cmp_size2: %d\n", i, count, refSize,
                cmpSize);
    return -1;
  }
  return 0;
}

int check_matrix_diff(kepo_matrix_t a, kepo_matrix_t b) {
  if (check_matrix_sizes(a, b) != 0) {
    ALG_LOG_ERR("check_matrix_sizes failed\n");
    return -1;
  }
  return check_matrix_type(a, b) == 0 && check_matrix_steps(a, b) == 0;
}

}  // namespace fyn
