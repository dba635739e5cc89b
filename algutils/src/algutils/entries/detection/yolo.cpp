// The entry point of the detections of YOLO networks.
#include "algutils/include/kepo_access.h"
#include "algutils/include/yolo_channels.h"
#include "algutils/src/algutils/entries/detection/detection_checks.h"

namespace {

using Config = zqyra_alg_utils_yolopost_config_tag;
using yra::Where;

// The first numbers of a matrix of 32-bit elements; null when it is none, or has fewer.
uint32_t *countsIn(kepo_matrix_t matrix, uint32_t layer_num) {
  // Validity comes first, so the element size is asked only of a valid matrix.
  if (!KEPO_Matrix_Is_Valid(matrix) || KEPO_Matrix_ElementSize(matrix) != sizeof(uint32_t)) return nullptr;
  const auto view = yra::readView<uint32_t>(matrix);
  // The caller indexes the numbers as a plain array, so at least layer_num of them must lie in a
  // row. The pointer leads into the matrix and copies nothing; const is cast away because the
  // entry point keeps the numbers in a non-const pointer.
  return view && yra::elementsInARow(view) >= layer_num ? const_cast<uint32_t *>(view.data()) : nullptr;
}

// What passes here becomes the reference for the other layers in checkLikeFirstLayer.
int checkFirstLayer(Where where, kepo_matrix_t layer) {
  const uint32_t data_type = KEPO_Matrix_Type(layer);
  // The first three types must match exactly, while 16S is compared by its base alone, so the rest
  // of that type value is free.
  ALG_CHECK_IN(where, data_type == KEPO_MATRIX_32S_Q12 || data_type == KEPO_MATRIX_32F ||
                          data_type == KEPO_MATRIX_16F || KEPO_MATRIX_TYPE_BASE(data_type) == KEPO_MATRIX_16S);
  const int data_order = yra::storageOrder(layer);
  ALG_CHECK_IN(where, data_order == 1 || data_order == 2);
  return 0;
}

// Relies on layer 0 having passed checkFirstLayer: its order is then one of two, and whatever is
// not NCHW is treated as NHWC. Types are compared by base only, so layers may differ in the other
// bits.
int checkLikeFirstLayer(Where where, const kepo_matrix_t *layer_data, uint32_t i) {
  using yra::order_NCHW, yra::order_NHWC;
  const int batch = KEPO_Matrix_Size(layer_data[0], 0);
  const uint32_t data_type = KEPO_Matrix_Type(layer_data[0]);
  ALG_CHECK_IN(where, KEPO_Matrix_Size(layer_data[i], 0) == batch);
  ALG_CHECK_IN(where, KEPO_MATRIX_TYPE_BASE(data_type) == KEPO_MATRIX_TYPE_BASE(KEPO_Matrix_Type(layer_data[i])));
  ALG_CHECK_STATUS(algutils::checkSameImages(where, layer_data[0], layer_data[i]));
  if (yra::storageOrder(layer_data[0]) == yra::NCHW) {
    ALG_CHECK_IN(where, KEPO_Matrix_CheckStorageOrder(layer_data[i], order_NCHW));
  } else {
    ALG_CHECK_IN(where, KEPO_Matrix_CheckStorageOrder(layer_data[i], order_NHWC));
  }
  return 0;
}

// The texts state the rule in the configuration's terms. With 3 boxes, 4 coords, 80 classes and no
// user data, the general rule asks for 3 * (4 + 1 + 80) = 255 channels; an anchor-free type needs
// 4 + 80 = 84, whatever the number of boxes.
int checkChannels(Where where, const Config *config, int64_t channel, uint32_t boxes) {
  ALG_CHECK_AT(where, boxes >= 1, "numboxes[i] >= 1");
  if (config->input_protocol == YOLOPOST_INPUT_GENERAL || config->input_protocol == YOLOPOST_INPUT_MATRIX) {
    ALG_CHECK_AT(where, yra::hasYoloChannels(*config, channel, boxes),
                 yra::isAnchorFree(*config)
                     ? "channel >= config->coords + config->classes + config->user_data_chn_num"
                     : "(yra_uint32_t)channel >= numboxes[i] * (config->coords + 1 + config->classes + "
                       "config->user_data_chn_num)");
  }
  // Asked under every input protocol, as it stands outside the branch. Its text names an exact
  // number and not a minimum: 3 boxes, 4 coords and 16 classes give 3 * (4 + 1 + 16 + 180) = 603.
  ALG_CHECK_AT(where, yra::hasDegreeChannels(*config, channel, boxes),
               "(yra_uint32_t)channel == numboxes[i] * (config->coords + 1 + config->classes + 180)");
  return 0;
}

// Ties the type of network to the number of box coordinates: each type is accepted with either 4
// or 8, not with both. YoloV8 with 8 coords fails, and so does Yolo_Poly with 4.
int checkFamily(Where where, const Config *config) {
  ALG_CHECK_IN(where, (config->activate_type == ZQYRA_ALG_UTILS_YOLOPOST_ACT_LOGISTIC) ||
                          (config->activate_type == ZQYRA_ALG_UTILS_YOLOPOST_ACT_SMOOTH_LOGISTIC));
  ALG_CHECK_IN(where, config->multi_objects == 0 || config->multi_objects == 1);
  // With only 4 and 8 let through, the else branch below stands for 8.
  ALG_CHECK_IN(where, config->coords == 4 || config->coords == 8);
  if (config->coords == 4) {
    // A type missing from both lists is refused, so a new one has to be added to the list for its
    // coords.
    ALG_CHECK_IN(where, config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV2 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV3 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Softmax ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV4 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV5 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV7 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloX ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV10 ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV26);
  } else {
    ALG_CHECK_IN(where, config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian ||
                            config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly);
  }
  return 0;
}

// Zero active classes are accepted for each type of network; any other number needs an anchor-free
// one and may not exceed classes.
int checkActiveClasses(Where where, const Config *config) {
  ALG_CHECK_IN(where, config->active_class_num >= 0 && config->active_class_num <= config->classes);
  ALG_CHECK_AT(where, config->active_class_num == 0 || yra::isAnchorFree(*config),
               "config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8 || config->proc_type == "
               "ZQYRA_ALG_UTILS_YOLOPOST_YoloV10 || config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB || "
               "config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV26");
  return 0;
}

// The step must match to the byte, so rows may have no padding: the result struct is followed by
// user_data_chn_num floats and nothing else. Two such channels mean a step of the struct's size
// and 8 bytes. Yolo_Poly has a struct of its own.
int checkRowStep(Where where, const Config *config, kepo_matrix_t result) {
  // The product is signed and 64 bits wide, so a step too short for the user data gives a negative
  // number, which equals neither struct size.
  const int64_t ownBytes = KEPO_Matrix_Step(result) - config->user_data_chn_num * int64_t{sizeof(float)};
  if (config->proc_type == ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly) {
    ALG_CHECK_AT(where, ownBytes == sizeof(zqyra_alg_utils_yolopost_poly_result_t),
                 "KEPO_Matrix_Step(result) == (int)(sizeof(zqyra_alg_utils_yolopost_poly_result_t) + "
                 "config->user_data_chn_num * sizeof(float))");
  } else {
    ALG_CHECK_AT(where, ownBytes == sizeof(zqyra_alg_utils_yolopost_result_t),
                 "KEPO_Matrix_Step(result) == (int)(sizeof(zqyra_alg_utils_yolopost_result_t) + "
                 "config->user_data_chn_num * sizeof(float))");
  }
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_YoloPostProcess(void *handle, zqyra_alg_utils_yolopost_config_tag *config,
                                    const kepo_matrix_t *layer_data, float **layer_bias, uint32_t layer_num,
                                    uint32_t *numboxes_t, kepo_matrix_t result) {
  const Where where = YRA_HERE;
  ALG_CHECK(handle != NULL);
  ALG_CHECK(config != NULL);
  ALG_CHECK(layer_data != NULL);
  ALG_CHECK(layer_bias != NULL);
  ALG_CHECK(numboxes_t != NULL);
  ALG_CHECK(layer_num > 0 && layer_num <= 32);
  ALG_CHECK(KEPO_Matrix_Is_Valid(result));
  // Under the matrix protocol the argument is really a matrix handle passed as a pointer to
  // numbers, so it is cast back and its data looked up. Under the others it is the array itself.
  uint32_t *const numboxes = config->input_protocol == YOLOPOST_INPUT_MATRIX
                                 ? countsIn(reinterpret_cast<kepo_matrix_t>(numboxes_t), layer_num)
                                 : numboxes_t;
  // numboxes_t has been tested already, so null here means that countsIn refused the matrix.
  ALG_CHECK(numboxes != NULL);
  for (uint32_t i = 0; i < layer_num; ++i) {
    ALG_CHECK(layer_bias[i] != NULL);
    ALG_CHECK(KEPO_Matrix_Is_Valid(layer_data[i]) == 1);
    ALG_CHECK(KEPO_Matrix_Ndims(layer_data[i]) == 4);
    // Layer 0 goes first and a failure ends the loop, so the later layers are compared with a
    // tested one.
    ALG_CHECK_STATUS(i == 0 ? checkFirstLayer(where, layer_data[0]) : checkLikeFirstLayer(where, layer_data, i));
    // Dimension 1 is taken as the channels, whichever storage order the layer has.
    ALG_CHECK_STATUS(checkChannels(where, config, KEPO_Matrix_Size(layer_data[i], 1), numboxes[i]));
  }
  const yra::ImageRange images = yra::activeImages(layer_data[0]);
  ALG_CHECK_STATUS(checkFamily(where, config));
  ALG_CHECK_STATUS(algutils::checkDetectionConfig(where, config, images));
  ALG_CHECK_STATUS(checkActiveClasses(where, config));
  ALG_CHECK_STATUS(algutils::checkResultRows(where, config, images, result));
  ALG_CHECK_STATUS(checkRowStep(where, config, result));
  // Clearing comes after the last check, so a refused call leaves the result as it was.
  yra::clearRows(result);
  // Passes on the numbers found above and not numboxes_t, which may be a matrix handle.
  return algutils::run(handle, &AlgUtilsPlatform::YoloPostProcess, config, layer_data, layer_bias, layer_num, numboxes,
                       result);
}
