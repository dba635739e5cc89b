// Entry points around detection networks: the heads of DETR and of vision-language networks, the pillars of a point
// cloud, and the overlap of polygons.
#include "algutils/src/algutils/common/detection/token_logits.h"
#include "algutils/src/algutils/entries/detection/detection_checks.h"

namespace {

using yra::isTensorOf;
using yra::Where;

// Entry i of each array belongs to layer i, and the struct only borrows the caller's arrays.
// alt_logits and centerness may be null as whole arrays; the other three must be non-null before
// one of these is built.
struct FusionLayers {
  const kepo_matrix_t *dot_product_logits, *alt_logits, *box_regression, *centerness, *anchor;
};

// Layer 0 sets the type, batch and storage order that later layers are held to. Call it for i = 0
// first and stop on failure: each later call reads dot_product_logits[0] without testing it again.
int checkFusionLayer(Where where, const FusionLayers &layers, uint32_t i) {
  using yra::order_NCHW, yra::order_NHWC;
  const auto &[dot_product_logits, alt_logits, box_regression, centerness, anchor] = layers;
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(dot_product_logits[i]) == 1);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(dot_product_logits[i]) == 3 || KEPO_Matrix_Ndims(dot_product_logits[i]) == 4);
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(box_regression[i]) == 1);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(box_regression[i]) == 4);
  ALG_CHECK_IN(where, KEPO_Matrix_Is_Valid(anchor[i]) == 1);
  ALG_CHECK_IN(where, KEPO_Matrix_Ndims(anchor[i]) == 2);
  // Anchor values come in fours along dimension 0, with the cells along dimension 1. A size of 4
  // or 8 passes here, 6 does not.
  ALG_CHECK_IN(where, KEPO_Matrix_Size(anchor[i], 0) % 4 == 0);
  const uint32_t data_type = KEPO_Matrix_Type(dot_product_logits[0]);
  const int data_order = yra::storageOrder(dot_product_logits[0]);
  // The reference layer has nothing to be compared with, so only its own type and order are
  // tested.
  if (i == 0) {
    ALG_CHECK_IN(where, data_type == KEPO_MATRIX_32F);
    // Only two orders get past this line, which is why the else branch for later layers can take
    // whatever is not NCHW as NHWC.
    ALG_CHECK_IN(where, data_order == 1 || data_order == 2);
    return 0;
  }
  const int batch = KEPO_Matrix_Size(dot_product_logits[0], 0);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(dot_product_logits[i], 0) == batch);
  ALG_CHECK_IN(where,
               KEPO_MATRIX_TYPE_BASE(data_type) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(dot_product_logits[i])));
  // Equal batch sizes are not enough: the active part of the batch must agree too, because the
  // entry point takes the image range from layer 0 alone.
  ALG_CHECK_STATUS(algutils::checkSameImages(where, dot_product_logits[0], dot_product_logits[i]));
  if (data_order == yra::NCHW) {
    ALG_CHECK_IN(where, KEPO_Matrix_CheckStorageOrder(box_regression[i], order_NCHW));
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_CheckStorageOrder(box_regression[i], order_NHWC));
  }
  return 0;
}

// That the tensors of a layer hold floats for so many images, and for all cells of its boxes.
int checkFusionShapes(Where where, const FusionLayers &layers, uint32_t i, int images) {
  const auto &[dot_product_logits, alt_logits, box_regression, centerness, anchor] = layers;
  ALG_CHECK_IN(where, isTensorOf(box_regression[i], KEPO_MATRIX_32F));
  // The sizes are read as images, box values, then the two cell dimensions. Larger tensors pass,
  // as these are lower bounds.
  ALG_CHECK_IN(where, KEPO_Matrix_Size(box_regression[i], 0) >= images && KEPO_Matrix_Size(box_regression[i], 1) >= 4);
  // Widening the first factor makes the product 64 bits wide: 65536 * 65536 cells would not fit in
  // 32 bits.
  const int64_t cells = int64_t{KEPO_Matrix_Size(box_regression[i], 2)} * KEPO_Matrix_Size(box_regression[i], 3);
  ALG_CHECK_IN(where, isTensorOf(anchor[i], KEPO_MATRIX_32F));
  // One anchor column for each cell: boxes of 80 x 80 need at least 6400 columns.
  ALG_CHECK_IN(where, KEPO_Matrix_Size(anchor[i], 1) >= cells);
  // When alt_logits is given, its tensor is tested here in place of the dot product's.
  const kepo_matrix_t logits = (alt_logits ? alt_logits : dot_product_logits)[i];
  ALG_CHECK_IN(where, isTensorOf(logits, KEPO_MATRIX_32F));
  ALG_CHECK_IN(where, KEPO_Matrix_Size(logits, 0) >= images && TokenLogits::cellsOf(logits) >= cells);
  // Centerness is optional, so a null array ends the checks with success.
  if (!centerness) return 0;
  ALG_CHECK_IN(where, isTensorOf(centerness[i], KEPO_MATRIX_32F));
  ALG_CHECK_IN(where, KEPO_Matrix_Size(centerness[i], 0) >= images);
  return 0;
}

// cls sets the number of queries, and box and cls_score must cover at least as many. With 100
// queries, box needs 100 along dimension 1 and 4 along dimension 2. The argument images is the end
// of a range, not a count: a range of 3 images that begins at 2 needs 5 along dimension 0.
int checkDetrShapes(Where where, kepo_matrix_t cls, kepo_matrix_t box, kepo_matrix_t cls_score, int images) {
  const int queries = KEPO_Matrix_Size(cls, 1);
  ALG_CHECK_IN(where, isTensorOf(cls, KEPO_MATRIX_32S));
  ALG_CHECK_IN(where, isTensorOf(box, KEPO_MATRIX_32F));
  ALG_CHECK_IN(where, isTensorOf(cls_score, KEPO_MATRIX_32F));
  ALG_CHECK_IN(where, KEPO_Matrix_Size(box, 0) >= images && KEPO_Matrix_Size(box, 1) >= queries);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(box, 2) >= 4);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(cls_score, 0) >= images && KEPO_Matrix_Size(cls_score, 1) >= queries);
  return 0;
}

// Takes the bare size arrays and reads up to index 1 of points and index 3 of the others, so the
// caller must have tested the numbers of dimensions first. The first mismatch is logged with the
// sizes found, and the later ones are not looked at. The pillar count passes only if all four
// sizes are 1, which makes it a single number.
int checkPillarShapes(Where where, const int32_t *points, const int32_t *features, const int32_t *coords,
                      const int32_t *count) {
  if (points[1] != 4) {
    ALG_LOG_ERR_AT(where, "point_sizes != (x,4), point_sizes == (x,%d)\n", points[1]);
  } else if (features[0] != 1 || features[3] != 10) {
    ALG_LOG_ERR_AT(where, "feature_sizes != (1,x,x,10), feature_sizes == (%d,x,x,%d)\n", features[0], features[3]);
  } else if (coords[0] != 1 || coords[1] != 1 || coords[3] != 2) {
    ALG_LOG_ERR_AT(where, "coord_sizes != (1,1,x,2), coord_sizes == (%d,%d,x,%d)\n", coords[0], coords[1], coords[3]);
  } else if (std::count(count, count + 4, 1) != 4) {
    ALG_LOG_ERR_AT(where, "pillar_num_sizes != (1,1,1,1), pillar_num_sizes == (%d,%d,%d,%d)\n", count[0], count[1],
                   count[2], count[3]);
  } else {
    return 0;
  }
  // Each mismatch branch falls through to this one return; only the final else leaves earlier with
  // 0.
  return KEPO_BAD_PARAMETER;
}

}  // namespace

// The checks build on each other: pointers, then each layer, then the configuration against the
// active images, then the result, and last the shapes, which need a tested configuration.
// alt_logits and centerness have no null check because both are optional.
int ZQYRA_ALG_Utils_VL_Fusion_Head(void *handle, zqyra_alg_utils_vl_fusion_head_config_tag *config,
                                   const kepo_matrix_t *dot_product_logits, const kepo_matrix_t *alt_logits,
                                   const kepo_matrix_t *box_regression, const kepo_matrix_t *centerness,
                                   const kepo_matrix_t *anchor, uint32_t layer_num, kepo_matrix_t result) {
  const Where where = YRA_HERE;
  ALG_CHECK(handle != NULL);
  ALG_CHECK(config != NULL);
  ALG_CHECK(dot_product_logits != NULL);
  ALG_CHECK(box_regression != NULL);
  ALG_CHECK(anchor != NULL);
  ALG_CHECK(layer_num > 0 && layer_num <= 32);
  ALG_CHECK(KEPO_Matrix_Is_Valid(result));
  const FusionLayers layers{dot_product_logits, alt_logits, box_regression, centerness, anchor};
  for (uint32_t i = 0; i < layer_num; ++i) ALG_CHECK_STATUS(checkFusionLayer(where, layers, i));
  // Layer 0 can speak for the others, since checkFusionLayer has made sure that their active
  // images are the same.
  const yra::ImageRange images = yra::activeImages(dot_product_logits[0]);
  ALG_CHECK_STATUS(algutils::checkDetectionConfig(where, config, images));
  // Each group of images gets its own maxObjectNum rows: 100 objects and 2 groups need at least
  // 200 rows.
  ALG_CHECK_STATUS(algutils::checkResultRows(where, config, images, result));

  // A check that fails below this line returns with the rows already cleared, while one that fails
  // above leaves the result as it was.
  yra::clearRows(result);
  // A row only has to reach up to the reserved field, so a result without room for that field
  // still passes.
  ALG_CHECK_STATUS(algutils::checkRowSize(where, result, offsetof(zqyra_alg_utils_vl_fusion_head_result_t, reserved)));
  // This is the end of the range of images. Tensors are indexed by image from 0, so the end and
  // not the count is what their dimension 0 must cover.
  const int imagesRead = yra::ImageGroups(*config, box_regression[0]).all().end;
  for (uint32_t i = 0; i < layer_num; ++i) ALG_CHECK_STATUS(checkFusionShapes(where, layers, i, imagesRead));
  return algutils::run(handle, &AlgUtilsPlatform::VL_Fusion_Head, config, dot_product_logits, alt_logits,
                       box_regression, centerness, anchor, layer_num, result);
}

int ZQYRA_ALG_Utils_Detr(void *handle, zqyra_alg_utils_detr_config_tag *config, kepo_matrix_t cls, kepo_matrix_t box,
                         kepo_matrix_t cls_score, kepo_matrix_t result) {
  const Where where = YRA_HERE;
  ALG_CHECK(handle != NULL);
  ALG_CHECK(config != NULL);
  ALG_CHECK(cls != NULL);
  ALG_CHECK(box != NULL);
  ALG_CHECK(cls_score != NULL);
  ALG_CHECK(KEPO_Matrix_Is_Valid(result));
  ALG_CHECK(KEPO_Matrix_Is_Valid(cls) == 1);
  // The least numbers of dimensions follow from the sizes that checkDetrShapes reads: two of cls
  // and cls_score, three of box.
  ALG_CHECK(KEPO_Matrix_Ndims(cls) >= 2);
  ALG_CHECK(KEPO_Matrix_Is_Valid(box) == 1);
  ALG_CHECK(KEPO_Matrix_Ndims(box) >= 3);
  ALG_CHECK(KEPO_Matrix_Is_Valid(cls_score) == 1);
  ALG_CHECK(KEPO_Matrix_Ndims(cls_score) >= 2);
  // The text replaces the condition in the log, so the caller reads a short name and not the call.
  ALG_CHECK_TEXT(KEPO_Matrix_Type(cls) == KEPO_MATRIX_32S, "cls_data_type == KEPO_MATRIX_32S");
  ALG_CHECK_TEXT(KEPO_Matrix_Type(box) == KEPO_MATRIX_32F, "box_data_type == KEPO_MATRIX_32F");
  ALG_CHECK_TEXT(KEPO_Matrix_Type(cls_score) == KEPO_MATRIX_32F, "cls_score_data_type == KEPO_MATRIX_32F");
  const yra::ImageRange images = yra::activeImages(cls);
  ALG_CHECK_STATUS(algutils::checkDetectionConfig(where, config, images));
  ALG_CHECK_STATUS(algutils::checkResultRows(where, config, images, result));

  yra::clearRows(result);
  // Here a row must hold the full result struct, unlike the fusion head, where the part before
  // reserved is enough.
  ALG_CHECK_STATUS(algutils::checkRowSize(where, result, sizeof(zqyra_alg_utils_detr_result_t)));
  ALG_CHECK_STATUS(checkDetrShapes(where, cls, box, cls_score, yra::ImageGroups(*config, cls).all().end));
  return algutils::run(handle, &AlgUtilsPlatform::Detr, config, cls, box, cls_score, result);
}

// The four lists run in parallel: entry i of points, features, coords and pillar_nums forms one
// cloud, and each cloud is tested in full before the next.
int ZQYRA_ALG_Utils_PointPillars_Points2Features(void *handle, const kepo_matrix_t *points, uint32_t num,
                                                 kepo_matrix_t *features, kepo_matrix_t *coords,
                                                 kepo_matrix_t *pillar_nums,
                                                 zqyra_alg_utils_pointpillars_points2features_param_tag *ctrl) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(points != NULL);
  ALG_CHECK(features != NULL);
  ALG_CHECK(coords != NULL);
  ALG_CHECK(pillar_nums != NULL);
  ALG_CHECK(ctrl != NULL);
  ALG_CHECK(num > 0 && num <= 1024);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(points[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(features[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(coords[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(pillar_nums[i]));
    // The numbers of dimensions must be settled before checkPillarShapes, which indexes the size
    // arrays without asking how long they are.
    ALG_CHECK(2 == KEPO_Matrix_Ndims(points[i]));
    ALG_CHECK(4 == KEPO_Matrix_Ndims(features[i]));
    ALG_CHECK(4 == KEPO_Matrix_Ndims(coords[i]));
    ALG_CHECK(4 == KEPO_Matrix_Ndims(pillar_nums[i]));
    ALG_CHECK(KEPO_Matrix_Type(points[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Type(features[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Type(coords[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Type(pillar_nums[i]) == KEPO_MATRIX_32F);
    // YRA_HERE is taken in the entry point and handed down, so that the helper logs in this
    // function's name.
    ALG_CHECK_STATUS(checkPillarShapes(YRA_HERE, KEPO_Matrix_Sizes(points[i]), KEPO_Matrix_Sizes(features[i]),
                                       KEPO_Matrix_Sizes(coords[i]), KEPO_Matrix_Sizes(pillar_nums[i])));
  }
  return algutils::run(handle, &AlgUtilsPlatform::PointPillars_Points2Features, points, num, features, coords,
                       pillar_nums, ctrl);
}

int ZQYRA_ALG_Utils_PolygonCalcIOU(void *handle, const kepo_matrix_t *polygon_a, const kepo_matrix_t *polygon_b,
                                   uint32_t num, kepo_matrix_t *result_iou) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(polygon_a != NULL);
  ALG_CHECK(polygon_b != NULL);
  ALG_CHECK(result_iou != NULL);
  // The upper end is open: 1023 matrices pass and 1024 do not, whereas the pillar entry point
  // admits 1024.
  ALG_CHECK(num > 0 && num < 1024);
  for (uint32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(polygon_a[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(polygon_b[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(result_iou[i]));
    ALG_CHECK(KEPO_Matrix_Type(polygon_a[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Type(polygon_b[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Type(result_iou[i]) == KEPO_MATRIX_32F);
    ALG_CHECK(KEPO_Matrix_Ndims(polygon_a[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(polygon_b[i]) == 2);
    ALG_CHECK(KEPO_Matrix_Ndims(result_iou[i]) == 2);
    const int32_t *const a_sizes = KEPO_Matrix_Sizes(polygon_a[i]), *const b_sizes = KEPO_Matrix_Sizes(polygon_b[i]);
    const int32_t *const iou_sizes = KEPO_Matrix_Sizes(result_iou[i]);
    // The polygons and the result must agree in their number of rows, so 50 rows in polygon_a need
    // 50 in both others.
    ALG_CHECK(a_sizes[0] == b_sizes[0] && a_sizes[0] == iou_sizes[0]);
    // Together with the ranges below, evenness leaves just 6 or 8 columns, that is three or four
    // corners of two coordinates; 7 fails here. The two sides are tested apart, so triangles may
    // be compared with quadrilaterals.
    ALG_CHECK((a_sizes[1] % 2 == 0) && (b_sizes[1] % 2 == 0));
    ALG_CHECK((a_sizes[1] >= 6) && (a_sizes[1] <= 8));
    ALG_CHECK((b_sizes[1] >= 6) && (b_sizes[1] <= 8));
    // The step must be a positive multiple of the element size: for 32-bit floats 32 bytes pass,
    // 30 do not, and neither does the -1 of a matrix with gaps.
    ALG_CHECK_ROWS(polygon_a[i]);
    ALG_CHECK_ROWS(polygon_b[i]);
    ALG_CHECK_ROWS(result_iou[i]);
  }
  return algutils::run(handle, &AlgUtilsPlatform::PolygonCalcIOU, polygon_a, polygon_b, num, result_iou);
}
