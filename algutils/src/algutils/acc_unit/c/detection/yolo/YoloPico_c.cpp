// YOLO networks that decode and filter their boxes themselves: the first output holds how many there are, the second
// their table, with a row each for x1, y1, x2, y2, score and class.
#include <algorithm>

#include "algutils/include/alg_log.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

namespace {

// The least height the table may have, and the number of values read for each box.
constexpr int kFields = 6;

// Runs before the result is opened, so a refused call has written no rows. YoloV5 must also have
// the smooth logistic activation; for the other families activate_type is not looked at.
int pico_param_check(const YoloCall &call) {
  static constexpr uint32_t kFamilies[] = {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, ZQYRA_ALG_UTILS_YOLOPOST_YoloV4,
                                           ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, ZQYRA_ALG_UTILS_YOLOPOST_YoloV7,
                                           ZQYRA_ALG_UTILS_YOLOPOST_YoloV8};
  const auto &config = call.config;
  if (std::find(std::begin(kFamilies), std::end(kFamilies), config.proc_type) == std::end(kFamilies)) {
    ALG_LOG_ERR("pico yolo proc_type:%d not supported\n", config.proc_type);
    return -1;
  }
  if (config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV5 &&
      config.activate_type != ZQYRA_ALG_UTILS_YOLOPOST_ACT_SMOOTH_LOGISTIC) {
    ALG_LOG_ERR("pico yolov5 not support activation type:%d\n", config.activate_type);
    return -1;
  }
  const YoloLayer *const layers = call.layers;
  // The height is tested because writeImage reads kFields values down each column of the table
  // without a test of its own.
  if (call.layerCount < 2 || layers[0].type() != KEPO_MATRIX_32F || layers[1].type() != KEPO_MATRIX_32F ||
      layers[1].height() < kFields) {
    ALG_LOG_ERR("pico yolo needs the counts and a table of boxes\n");
    return -1;
  }
  return 0;
}

// Reads one image's boxes straight from the table and hands each to writeRow, with no candidate
// list and no suppression between.
void writeImage(YoloCall &call, int image) {
  const YoloLayer &counts = call.layers[0], &table = call.layers[1];
  int64_t boxes = 0;
  for (int i = 0; i < counts.width(); ++i) {
    float number;
    counts.copy(counts.at(image, 0, 0, i), 0, 1, &number);
    // The sum is 64 bits wide, as several saturated counts could overflow an int.
    boxes += yra::saturate<int32_t>(number);
  }
  // Counts of 3 and 2 make 5 boxes, but a table 4 wide gives only 4. A negative sum reads none.
  boxes = std::min<int64_t>(boxes, table.width());

  for (int i = 0; i < boxes; ++i) {
    float fields[kFields];
    // A box is a column, so its fields lie a row step apart.
    table.copy(table.at(image, 0, 0, i), table.rowStep(), kFields, fields);
    const auto [x1, y1, x2, y2, score, class_id] = fields;
    // Written as a negation so that NaN is skipped too, and tested before the cast, which is
    // undefined for values out of range. With 80 classes 79.9 becomes 79, and -0.5 becomes 0.
    if (!(class_id > -1 && class_id < static_cast<float>(call.config.classes))) continue;
    // Zeroing leaves probs null, so writeRow writes one row with class_id and score.
    yolo_candidate candidate{};
    // Corners 10, 20, 30, 60 become the centre 20, 40 and the size 20 by 40.
    candidate.box = {(x1 + x2) / 2, (y1 + y2) / 2, x2 - x1, y2 - y1};
    candidate.score = score;
    candidate.class_id = static_cast<int32_t>(class_id);
    candidate.place.image = image;
    if (candidate.isFinite() && std::isfinite(score)) call.writeRow(candidate);
  }
}

}  // namespace

int yolo_pico_process(YoloCall &call) {
  if (pico_param_check(call) != 0 || !call.openRows()) return -1;
  for (int group = 0; group < call.groups.count(); ++group) {
    const auto [begin, end] = call.groups[group];
    call.rows.beginGroup();
    for (int image = begin; image < end; ++image) writeImage(call, image);
  }
  return call.rows.publish();
}
