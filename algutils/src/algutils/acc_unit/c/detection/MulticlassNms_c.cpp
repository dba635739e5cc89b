// Suppression of overlapping boxes within each class.
//
// A call that wants indices or a shrinking threshold is a general one, any other a direct one. Callers rely on how they
// differ: in the scores that count, the area of a box that is inside out, the rounding of the overlap and the order of
// the rows.
#include <tuple>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/detection/kept_boxes.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Param = zqyra_alg_utils_multiclass_nms_param_tag;

constexpr int kColumns = 6;

struct Entry {
  float score;
  int32_t image, class_id, box;
};

// Of equal scores the earlier class and box.
constexpr auto nms_score_greater = [](const Entry &a, const Entry &b) {
  return std::tie(b.score, a.class_id, a.box) < std::tie(a.score, b.class_id, b.box);
};

constexpr auto inOrderOfClasses = [](const Entry &a, const Entry &b) {
  return a.class_id != b.class_id ? a.class_id < b.class_id : nms_score_greater(a, b);
};

int64_t atMost(int32_t limit, int64_t count) {
  return limit < 0 ? count : std::min<int64_t>(limit, count);
}

struct Selection {
  int64_t mostCandidates() const { return atMost(param.pre_nms_topn, boxCount); }
  int64_t mostOfClass() const { return atMost(param.post_nms_topn, mostCandidates()); }
  int64_t mostOfImage() const { return mostOfClass() * scores.size(1); }
  yra::Corners corners(const Entry &entry) const {
    const auto corner = [&](int i) { return *boxes.at(entry.image, entry.box, i); };
    return {corner(0), corner(1), corner(2), corner(3)};
  }
  Entry *findCandidates(int image, int class_id) const;
  // Append what stays, and give its end.
  Entry *selectOfClass(int image, int class_id, Entry *to) const;
  Entry *selectOfImage(int image, Entry *to) const;

  const Param &param;
  const bool isDirect;
  const yra::MatrixView<const float> boxes, scores;
  const int boxCount;

  // In the unit's scratch memory.
  Entry *candidates = nullptr;  // twice as many as enter the suppression
  float *work = nullptr;
};

// A low threshold lets nearly every box pass. So a full list is cut to its better half, and a later box has to beat the
// best one that went.
Entry *Selection::findCandidates(int image, int class_id) const {
  const int64_t most = mostCandidates();
  float threshold = isDirect && !(param.score_thresh > 0) ? -INFINITY : param.score_thresh;
  const float *const row = scores.at(image, class_id);
  const int64_t step = scores.step(2) / sizeof(float);
  Entry *end = candidates;
  for (int box = 0; most > 0 && box < boxCount; ++box) {
    const Entry entry{row[box * step], image, class_id, box};
    if (!(entry.score > threshold)) continue;
    const auto [x1, y1, x2, y2] = corners(entry);
    if (std::isfinite(entry.score) && yra::isFinite({x1, y1, x2, y2})) *end++ = entry;
    if (end - candidates < 2 * most) continue;
    std::nth_element(candidates, candidates + most, end, nms_score_greater);
    end = candidates + most;
    threshold = end->score;
  }
  return yra::sortBest(candidates, end, most, nms_score_greater);
}

Entry *Selection::selectOfClass(int image, int class_id, Entry *to) const {
  const Entry *const end = findCandidates(image, class_id);
  const float border = param.coords_normalized ? 0 : 1;
  const int64_t most = mostOfClass();
  yra::KeptBoxes kept(work, most, border);
  float limit = param.nms_thresh;
  for (const Entry *entry = candidates; entry != end && kept.count() < most; ++entry) {
    const yra::Corners box = corners(*entry);
    const auto byQuotient = [limit](float both, float either) { return (both != 0) & (both / either > limit); };
    const auto byProduct = [limit](float both, float either) { return (both != 0) & (either * limit < both); };
    const bool stays = isDirect ? kept.offer(box, box.area(border), byQuotient)
                                : kept.offer(box, box.x1 > box.x2 || box.y1 > box.y2 ? 0 : box.area(border), byProduct);
    if (!stays) continue;
    *to++ = *entry;
    if (param.nms_decay < 1 && limit > 0.5f) limit *= param.nms_decay;
  }
  return to;
}

Entry *Selection::selectOfImage(int image, Entry *to) const {
  Entry *end = to;
  for (int class_id = 0; class_id < scores.size(1); ++class_id) {
    if (class_id != param.background_class) end = selectOfClass(image, class_id, end);
  }
  end = yra::sortBest(to, end, atMost(param.post_nms_topn, end - to), nms_score_greater);
  if (!isDirect) std::sort(to, end, inOrderOfClasses);
  return end;
}

// The index matrix may be null.
int writeRows(const Selection &selection, const Entry *entries, int64_t count, kepo_matrix_t dst, kepo_matrix_t index) {
  yra::MatrixView<float> rows;
  yra::MatrixView<int32_t> indices;
  if (!yra::writeFirstRows(dst, index, count, rows, indices)) return -1;
  for (int64_t r = 0; r < count; ++r) {
    const Entry &entry = entries[r];
    const auto [x1, y1, x2, y2] = selection.corners(entry);
    const float values[kColumns] = {static_cast<float>(entry.class_id), entry.score, x1, y1, x2, y2};
    for (int i = 0; i < kColumns; ++i) *rows.at(r, i) = values[i];
    if (index) *indices.at(r) = static_cast<int32_t>(entry.box + int64_t{entry.image} * selection.boxCount);
  }
  return 0;
}

bool haveFittingShapes(kepo_matrix_t boxes, kepo_matrix_t scores, kepo_matrix_t dst, kepo_matrix_t index) {
  return yra::isTensorOf(boxes, KEPO_MATRIX_32F) && yra::isTensorOf(scores, KEPO_MATRIX_32F) &&
         KEPO_Matrix_Size(boxes, 0) >= yra::activeImages(scores).end && yra::isTensorOf(dst, KEPO_MATRIX_32F) &&
         KEPO_Matrix_Cols(dst) >= kColumns && (!index || yra::isTensorOf(index, KEPO_MATRIX_32S));
}

}  // namespace

int AlgUtilsACCUnit::Multiclass_Nms(const kepo_matrix_t *src, kepo_matrix_t dst, kepo_matrix_t index,
                                    const zqyra_alg_utils_multiclass_nms_param_tag *multiclass_param) {
  if (!multiclass_param->output_index) index = nullptr;
  yra::clearRows(dst);
  if (index) yra::clearRows(index);
  if (KEPO_Matrix_Size(src[0], 2) != 4) {
    ALG_LOG_WARN("only support box_dim=4");
    return -1;
  }
  if (!haveFittingShapes(src[0], src[1], dst, index)) {
    ALG_LOG_ERR("needs boxes for every image, and a result with %d columns of floats\n", kColumns);
    return -1;
  }
  const int boxCount = yra::activeRange(src[1], 2).length;
  const bool isDirect = !index && multiclass_param->nms_decay >= 1;
  if (!isDirect && boxCount != KEPO_Matrix_Size(src[1], 2)) return -1;
  Selection selection{*multiclass_param, isDirect, yra::readView<float>(src[0]), yra::readView<float>(src[1]),
                      boxCount};
  if (!selection.boxes || !selection.scores) return -1;

  // All rows are found before one is written, so that a result that is too small stays as it is.
  const yra::ImageRange images = yra::activeImages(src[1]);
  const int64_t room = std::min(KEPO_Matrix_Rows(dst), index ? KEPO_Matrix_Size(index, 0) : INT32_MAX);
  Entry *entries;
  if (!yra::takeScratch(*this, yra::span(entries, room + selection.mostOfImage()),
                        yra::span(selection.candidates, 2 * selection.mostCandidates()),
                        yra::span(selection.work, selection.mostOfClass() * yra::KeptBoxes::kFloatsPerBox))) {
    return -1;
  }
  Entry *end = entries;
  for (int image = images.begin; image < images.end; ++image) {
    end = selection.selectOfImage(image, end);
    if (end - entries > room) {
      ALG_LOG_ERR("the result needs more than %lld rows\n", static_cast<long long>(room));
      return -1;
    }
  }
  return writeRows(selection, entries, end - entries, dst, index);
}
