#include "algutils/src/algutils/common/geometry/rays.h"

#include <new>

#include "sdk/core/memory/utils_mem.h"

namespace yra::rays {

namespace {

int reported(Where where, const char *what, int status) {
  if (status != 0) ALG_LOG_ERR_AT(where, "%s failed, ret = %d\n", what, status);
  return status;
}

int checkOwner(Where where, const AlgUtilsACCUnit &unit, const RayIntersectAccelHandle &handle) {
  ALG_CHECK_AT(where, &unit == handle.accunit, "this == handle_inner->accunit");
  return 0;
}

}  // namespace

int build(Where where, AlgUtilsACCUnit &unit, RayIntersectAccelHandle **handle, kepo_matrix_t triangles,
          uint32_t buildType, int block, void (*pack)(const Mesh &mesh, uint8_t *copy)) {
  zqyra_utils_mem_hndl_s *const memory = unit.unitContext->mem_handle;
  const int64_t room = (int64_t{KEPO_Matrix_Size(triangles, 0)} + block - 1) / block * block;
  ALG_CHECK_AT(where, room <= INT32_MAX, "room <= INT32_MAX");
  const int32_t sizes[] = {static_cast<int32_t>(room), 3, 3};
  OwnedMatrix copy;
  ALG_CHECK_STATUS(reported(where, "Matrix_Create2",
                            KEPO_Matrix_Create2(copy.slot(), 3, sizes, nullptr, KEPO_MATRIX_32F, nullptr, nullptr, 0)));
  if (memory) KEPO_Matrix_AddMemHandle(copy, memory);
  const Mesh mesh = readView<uint8_t>(triangles);
  const auto packed = writeView<uint8_t>(copy);
  if (!mesh || !packed) return -1;
  pack(mesh, packed.data());

  void *const record = ZQYRA_SDK_Utils_Mem_AllocCpu(memory, sizeof **handle);
  if (!record) {
    ALG_LOG_ERR_AT(where, "handle inner memory alloc failed\n");
    ALG_CHECK_STATUS(reported(where, "Matrix_Destroy", copy.destroy()));
    return -1;
  }
  *handle = new (record) RayIntersectAccelHandle{&unit, nullptr, copy.release(), buildType};
  return 0;
}

int trace(Where where, AlgUtilsACCUnit &unit, const RayIntersectAccelHandle &handle, kepo_matrix_t origins,
          kepo_matrix_t directions, kepo_matrix_t hits, Search search) {
  ALG_CHECK_STATUS(checkOwner(where, unit, handle));
  const auto from = readView<uint8_t>(origins), along = readView<uint8_t>(directions);
  const auto copy = readView<uint8_t>(handle.triangles);
  const auto to = writeView<uint8_t>(hits);
  if (!from || !along || !copy || !to) return -1;
  for (int r = 0; r < from.rows(); ++r) {
    const Point o = load<Point>(from.row(r)), d = load<Point>(along.row(r));
    const float nearest = search(copy.data(), copy.size(0), o, d);
    const float t = nearest == kNoHit ? std::numeric_limits<float>::quiet_NaN() : nearest;
    store(to.row(r), Point{std::fma(t, d.x, o.x), std::fma(t, d.y, o.y), std::fma(t, d.z, o.z)});
  }
  return 0;
}

int destroy(Where where, AlgUtilsACCUnit &unit, RayIntersectAccelHandle *handle) {
  ALG_CHECK_STATUS(checkOwner(where, unit, *handle));
  ALG_CHECK_STATUS(reported(where, "Matrix_Destroy", KEPO_Matrix_Destroy(handle->triangles)));
  return reported(where, "map handle free", ZQYRA_SDK_Utils_Mem_FreeCpu(unit.unitContext->mem_handle, handle));
}

}  // namespace yra::rays
