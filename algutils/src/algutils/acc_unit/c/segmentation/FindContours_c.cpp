// The borders of the non-zero regions of a matrix, as records and points in the caller's buffer.
#include <cstdio>

#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/acc_unit/c/segmentation/contours/ContourScanner_c.h"

namespace {

using namespace yra::contours;

bool isKnown(const zqyra_alg_utils_find_contours_param_tag &param) {
  if (param.mode > ZQYRA_ALG_UTILS_CONTOUR_RETR_TREE) {
    printf("contours: only 8-bit images, modes 0 to 3\n");
    return false;
  }
  if (param.method < ZQYRA_ALG_UTILS_CONTOUR_APPROX_NONE || param.method > ZQYRA_ALG_UTILS_CONTOUR_APPROX_TC89_KCOS) {
    printf("invalid method!\n");
    return false;
  }
  return true;
}

// The address of a buffer that has been grown to the size if need be, or null.
void *openAtLeast(kepo_buffer_t buffer, uint64_t size) {
  // Success of the call alone does not prove the size, so it is measured again below before any
  // address is handed out.
  if (size > KEPO_Buffer_Size(buffer) && KEPO_Buffer_ReCreate(buffer, size, nullptr, nullptr) != 0) {
    printf("Buffer_ReCreate failed!\n");
    return nullptr;
  }
  if (size > KEPO_Buffer_Size(buffer)) {
    printf("ReCreate size error!\n");
    return nullptr;
  }
  return yra::openBuffer(buffer, yra::Access::write);
}

// Adds as unsigned because signed overflow is undefined: INT32_MAX + 1 comes out as INT32_MIN.
int32_t wrappingSum(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}

// Depth first, and the points behind the last record. The index of the frame stays -1.
void flatten(const Tree &tree, KEPO_Point_t offset, zqyra_alg_utils_contour_tag *records) {
  // Numbers all nodes before any record is written, since a record can link to one that comes
  // later. The second walk must visit the nodes in the same order, or the links would name the
  // wrong records.
  int32_t count = 0;
  for (NodeId id = tree.successor(kFrame); id != kFrame; id = tree.successor(id)) tree[id].index = count++;
  // The points start where the records end, so the count has to be final here.
  auto *points = reinterpret_cast<KEPO_Point_t *>(records + count);
  // A link to the frame comes out as -1, which stands for no contour.
  const auto indexOf = [&](NodeId id) { return tree[id].index; };
  for (NodeId id = tree.successor(kFrame); id != kFrame; id = tree.successor(id)) {
    const Node node = tree[id];
    const int32_t num = node.pointCount;
    *records++ = {points, num, indexOf(node.next), indexOf(node.prev), indexOf(node.firstChild), indexOf(node.parent),
                  0};
    const KEPO_Point_t *const found = tree.points(id);
    for (int32_t i = 0; i < num; ++i)
      *points++ = {wrappingSum(found[i].x, offset.x), wrappingSum(found[i].y, offset.y)};
  }
}

}  // namespace

int AlgUtilsACCUnit::FindContours(kepo_matrix_t src, kepo_buffer_t buf, zqyra_alg_utils_find_contours_param_tag *param,
                                  zqyra_alg_utils_find_contours_result_tag *result) {
  *result = {};
  // The result is already cleared, so each early return leaves no contours and a count of 0.
  if (KEPO_Matrix_Type(src) != KEPO_MATRIX_8UC1 || KEPO_Matrix_Step(src) < 1 || !isKnown(*param)) return -1;
  const auto picture = yra::readView<uint8_t>(src);
  Tree tree(scratch_vector);
  if (!picture || !find_contours_core(*this, picture, param->mode, param->method, tree)) return -1;
  // A picture without contours is a success, and the caller's buffer is left as it was.
  if (tree.nodeCount() == 0) return 0;

  using Record = zqyra_alg_utils_contour_tag;
  // Just what flatten writes: two contours of 4 and 6 points take 2 records and 10 points. The
  // number of nodes must match the nodes that its walk visits.
  const uint64_t size = tree.nodeCount() * sizeof(Record) + tree.pointCount() * sizeof(KEPO_Point_t);
  auto *const records = static_cast<Record *>(openAtLeast(buf, size));
  if (!records) return -1;
  flatten(tree, param->offset, records);
  // The records and their points lie in the caller's buffer, so they last only as long as its
  // memory does.
  result->contours = records;
  result->num = tree.nodeCount();
  return 0;
}
