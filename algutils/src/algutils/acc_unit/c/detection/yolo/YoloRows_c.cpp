// The result rows of YOLO detections.
#include <cstring>

#include "algutils/src/algutils/acc_unit/c/detection/yolo/YoloPostProcess_c.h"

namespace {

using Row = zqyra_alg_utils_yolopost_result_t;
using PolygonRow = zqyra_alg_utils_yolopost_poly_result_t;

// openRows makes a row as long as its struct plus the user data, so both structs must be exactly
// this long. With a longer one the user's floats would overwrite fields, with a shorter one they
// would run past the row.
constexpr uint32_t kUserDataOffset = 76;  // in rows of both kinds

bool hasPolygons(const YoloCall &call) {
  return call.config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly;
}

// A table of decoded boxes has none.
uint32_t userChannels(const YoloCall &call) {
  return call.config.input_protocol == YOLOPOST_INPUT_PICO ? 0 : call.config.user_data_chn_num;
}

// The box goes from the network's coordinates to the picture's. Angles leave in degrees for every
// family: 1.5708 radians become 90, while a YoloV5_Rot180 angle is copied as it is.
void setShape(const YoloCall &call, const yolo_candidate &candidate, Row &row) {
  const yra::Box box = call.picture.box(candidate.box);
  row.x = box.x;
  row.y = box.y;
  row.width = box.width;
  row.height = box.height;
  const bool isInRadians = call.config.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB;
  row.angle = isInRadians ? static_cast<float>(candidate.angle * 57.2957779) : candidate.angle;
}

void setShape(const YoloCall &call, const yolo_candidate &candidate, PolygonRow &row) {
  for (int i = 0; i < 4; ++i) {
    row.points[i] = {call.picture.x(candidate.corners[i].x), call.picture.y(candidate.corners[i].y)};
  }
}

// The user's channels stand behind those of the classes.
void yolo_fill_user_data(const YoloCall &call, const YoloPlace &place, uint8_t *row) {
  const YoloLayer &layer = call.layers[place.layer];
  // With 4 coords and 80 classes an anchor has 85 channels of its own. With 2 user channels each
  // anchor takes 87, so the user data of anchor 1 start at channel 85 + 87 = 172.
  const int64_t ownChannels = int64_t{call.config.coords} + 1 + call.config.classes;
  const int64_t first = ownChannels + place.anchor * (ownChannels + call.config.user_data_chn_num);
  layer.copy(layer.at(place.image, first, place.row, place.col), layer.channelStep(), call.config.user_data_chn_num,
             reinterpret_cast<float *>(row + kUserDataOffset));
}

template <class AnyRow>
void writeRow(YoloCall &call, const yolo_candidate &candidate, int class_id, float score) {
  // The rows decide by the score whether there is a place. On null the detection is left out and
  // nothing else changes.
  auto *const place = static_cast<uint8_t *>(call.rows.place(score));
  if (!place) return;
  const YoloLayer &layer = call.layers[candidate.place.layer];
  const bool hasUserData = userChannels(call) != 0;
  // Filled as a local and then copied, so that the place needs no alignment and fields not set
  // here are 0.
  AnyRow row{};
  setShape(call, candidate, row);
  row.score = score;
  row.class_id = class_id;
  row.image = candidate.place.image;
  row.layer = candidate.place.layer;
  // The steps' quotient is the number of cells in a row: with 20 of them, row 2 and column 3 give
  // cell 43.
  row.cell = static_cast<uint32_t>(candidate.place.row * (layer.rowStep() / layer.colStep()) + candidate.place.col);
  row.anchor = candidate.place.anchor;
  // 0 tells the reader that the row has no user data.
  row.user_data_offset = hasUserData ? kUserDataOffset : 0;
  memcpy(place, &row, sizeof row);
  if (hasUserData) yolo_fill_user_data(call, candidate.place, place);
}

void yolo_output_single(YoloCall &call, const yolo_candidate &candidate, int class_id, float score) {
  (hasPolygons(call) ? writeRow<PolygonRow> : writeRow<Row>)(call, candidate, class_id, score);
}

// One candidate can give several rows: scores 0.9, 0 and 0.4 write rows for classes 0 and 2, with
// the same box and place.
void yolo_output_multi(YoloCall &call, const yolo_candidate &candidate) {
  for (int c = 0; c < call.config.classes; ++c) {
    if (candidate.probs[c] > 0) yolo_output_single(call, candidate, c, candidate.probs[c]);
  }
}

}  // namespace

// Must choose the row type by the same test as yolo_output_single, since the size and the score's
// offset given here have to fit what is written later. 3 user channels add 12 bytes to a row.
bool YoloCall::openRows() {
  const int64_t userData = int64_t{userChannels(*this)} * sizeof(float);
  return hasPolygons(*this)
             ? rows.open(sizeof(PolygonRow) + userData, offsetof(PolygonRow, score), config.maxObjectNum,
                         groups.count())
             : rows.open(sizeof(Row) + userData, offsetof(Row, score), config.maxObjectNum, groups.count());
}

void YoloCall::writeRow(const yolo_candidate &detection) {
  // Drops candidates that suppression has set to 0, and a NaN score as well.
  if (!(detection.score > 0)) return;
  if (detection.probs) return yolo_output_multi(*this, detection);
  yolo_output_single(*this, detection, detection.class_id, detection.score);
}

void YoloCall::writeRows() {
  rows.beginGroup();
  for (int i = 0; i < count; ++i) writeRow(candidates[i]);
}
