// Turns the result rows of YOLO nodes into objects in one output list for each picture. YoloLayers
// holds the offsets that set the bottoms apart; decode walks the bottoms in order and hands each
// usable row to addObject, which applies the offsets, looks up the types and appends to the list
// of the picture that the row names. The count in each list is where the next object goes, and
// decode does not reset it, so the caller must have set it beforehand.
#define ALG_LOG_TAG tag
#include "models/src/base/yolo_rows.h"

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/include/zqyra_alg_utils_types.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"

namespace yra::models {

namespace {

using Row = zqyra_alg_utils_yolopost_result_t;

// From a centre and a size in fractions of the picture to the first and the last pixel.
void spanOf(float centre, float size, uint32_t pixels, int16_t &first, int16_t &last) {
  // A centre of 0.5 and a size of 0.25 on 1920 pixels give 720 to 1200. A centre of 0.0625 with
  // the same size would start at -120, so the first pixel becomes 0 and the last is 360.
  first = std::max<int16_t>(saturate<int16_t>((centre - 0.5f * size) * pixels), 0);
  last = std::max(first, saturate<int16_t>((centre + 0.5f * size) * pixels));
  // This cap comes last, so the end can fall below the start when the whole span lies beyond the
  // picture: 2000 to 2100 on 1920 pixels becomes 2000 to 1919.
  last = std::min(last, saturate<int16_t>(pixels - 1));
}

void addObject(const YoloDecoder &decoder, size_t bottom, const Row &row, const zqyra_image_info_tag &picture,
               zqyra_od_output_v2_t &list) {
  const char *const tag = decoder.tag;
  // The sum is formed in 64 bits so that it cannot wrap before the range test below. With an
  // offset of 80, class 3 of this bottom is class 83 of the tables.
  const int64_t classId = int64_t{decoder.layers.pre_class_num[bottom]} + row.class_id;
  if (list.num >= decoder.maxObjects) return;
  // The class indexes both tables, so the shorter one sets the bound.
  if (classId < 0 || static_cast<size_t>(classId) >= std::min(decoder.obj_type.size(), decoder.sub_type.size())) return;
  const int32_t type = decoder.obj_type[classId], subType = decoder.sub_type[classId];
  if (decoder.dropsNegativeTypes && (type < 0 || subType < 0)) {
    DROV_LOG_INFO("classId(%d): obj_type_[classId]:%d, sub_type_[classId]:%d, skip it\n", static_cast<int>(classId),
                  type, subType);
    return;
  }

  // The slot is filled in place, but it counts only once num is raised at the end. A rectangle
  // without area leaves num alone, and the next accepted row overwrites the slot.
  zqyra_od_obj_info_v2_t &object = list.objects[list.num];
  auto &[ul, lr] = object.rect;
  spanOf(row.x, row.width, picture.width, ul.x, lr.x);
  spanOf(row.y, row.height, picture.height, ul.y, lr.y);
  object.score = row.score;
  object.bold_type = type;
  object.sub_type = subType;
  object.cellId = static_cast<int32_t>(row.cell);
  object.anchorId = static_cast<int32_t>(row.anchor);
  object.layerid = saturate<int32_t>(int64_t{decoder.layers.pre_layer_num[bottom]} + row.layer);
  object.det_type = decoder.layers.detmode[bottom];
  object.index = list.num;
  object.detmode = 0;
  object.word_after_score = object.words_after_sub_type[0] = object.words_after_sub_type[1] = object.word_after_index =
      0;
  if (utils_zqyra_rect_area(&object.rect) > 0) {
    ++list.num;
  } else {
    DROV_LOG_WARN("[drov_od] rect (%d, %d), (%d, %d) is not correct\n", ul.x, ul.y, lr.x, lr.y);
  }
}

}  // namespace

int needYoloResults(const char *tag, kepo_engine_t engine, const Names &bottoms) {
  for (const std::string &name : bottoms) {
    uint32_t type = NetResultTensor;
    kepo_matrix_t matrix = nullptr;
    DROV_NEED_TEXT(KEPO_GRV_Engine_GetResult(engine, name.c_str(), &type, &matrix) == 0 && type == NetResultYolo,
                   "/param/bottom", "each must be the result of a Yolo node");
  }
  return 0;
}

void YoloLayers::setSingle() {
  // One element for each list: no offset, mode 0 and the full share of the objects. src_thresh
  // stays as it is.
  pre_class_num = pre_layer_num = detmode = {0};
  max_num_scale = {1.0f};
}

int YoloLayers::read(const char *tag, void *handle, const std::string &node, size_t bottoms) {
  setSingle();
  if (bottoms <= 1) return 0;
  // The modes are not among the keys read here, so the added bottoms get 0, which makes decode
  // take their rows without waiting for a warm state.
  detmode.resize(bottoms);
  return readParameters(tag, handle, node.c_str(),
                        {{"/param/pre_class_num", &pre_class_num},
                         {"/param/pre_layer_num", &pre_layer_num},
                         {"/param/max_object_num_scale", &max_num_scale}});
}

int YoloLayers::check(const char *tag, size_t bottoms) const {
  // decode indexes the offsets by bottom without a test of its own, so this has to hold before it
  // runs. Longer lists pass.
  DROV_NEED(pre_class_num.size() >= bottoms, "/param/pre_class_num");
  DROV_NEED(pre_layer_num.size() >= bottoms, "/param/pre_layer_num");
  return 0;
}

int YoloLayers::answerSourceThresholds(const char *tag, void *prm) const {
  DROV_REQUIRE(prm != NULL, "Control prm is null");
  auto *entry = static_cast<drov_ox_src_thresh_t *>(prm);
  // prm must have room for one entry per list in src_thresh. The entries point into those vectors
  // and hold only until the vectors change.
  for (const std::vector<float> &values : src_thresh)
    *entry++ = {static_cast<uint32_t>(values.size()), values.data(), {}};
  return 0;
}

int YoloDecoder::decode(const drov_ox_input_t *input, const drov_ox_output_entry_t *output, int32_t bs) const {
  // Any bottom may have rows for any picture of the batch, so all the lists are tested before the
  // first object is written.
  for (int32_t i = 0; i < bs; ++i)
    DROV_REQUIRE(recordOf<zqyra_od_output_v2_t>(output[i]).objects != NULL, "objects is null");
  for (size_t bottom = 0; bottom < bottoms.size(); ++bottom) {
    if (layers.detmode[bottom] == kNeedsHiddenState && !isWarm) continue;
    uint32_t type = NetResultTensor;
    kepo_matrix_t matrix = nullptr;
    DROV_CALL(KEPO_GRV_Engine_GetResult(engine, bottoms[bottom].c_str(), &type, &matrix));
    DROV_REQUIRE(NetResultYolo == type, "NetResultYolo != type error");
    // A node that found nothing is a normal result and is passed over here, whereas rows that
    // cannot be read end the call with an error.
    if (activeRange(matrix, 0).length == 0) continue;
    const auto rows = readView<uint8_t>(matrix, Extent::active);
    // A whole Row is loaded from the start of each line, so the distance between lines must be at
    // least its size.
    DROV_REQUIRE(rows && rows.step() >= int64_t{sizeof(Row)}, "the rows cannot be read");
    for (int r = 0; r < rows.rows(); ++r) {
      const auto row = load<Row>(rows.row(r));
      // The row itself names its picture. One outside the batch is dropped before it can index the
      // inputs and outputs.
      if (row.image >= static_cast<uint32_t>(bs)) continue;
      addObject(*this, bottom, row, input[row.image].pic_v2->image_info,
                recordOf<zqyra_od_output_v2_t>(output[row.image]));
    }
  }
  return 0;
}

}  // namespace yra::models
