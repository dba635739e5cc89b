// Detections of a DETR network, which gives a class, a score and a box for each of its queries.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/head_decoding.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Row = zqyra_alg_utils_detr_result_t;

// Has the size of Row and image at the same offset. The rows are opened with the size and score
// offset of Row, so change the two layouts together.
struct detr_candidate {
  yra::Box box;
  float score;
  int32_t class_id;
  int32_t image;
};
static_assert(sizeof(detr_candidate) == sizeof(Row) && offsetof(detr_candidate, image) == offsetof(Row, image));

// All three are read with the same image and query number, and the second dimension of classes
// says how many queries there are. Boxes have a third index for the corner.
struct Queries {
  yra::MatrixView<const int32_t> classes;
  yra::MatrixView<const float> boxes, scores;
};

// The candidates of one image, and how many they are.
int getRect_cls_INT32(const zqyra_alg_utils_detr_config_tag &config, const Queries &queries, int image,
                      const float *thresh, detr_candidate *candidates) {
  const auto netWidth = static_cast<float>(config.net_width), netHeight = static_cast<float>(config.net_height);
  int count = 0;
  for (int query = 0; query < queries.classes.size(1); ++query) {
    const int32_t class_id = *queries.classes.at(image, query);
    // Together with the test for negative ids below, this keeps class_id a valid index into
    // thresh. A bad class costs only its own query.
    if (class_id >= config.classes) {
      ALG_LOG_ERR("[%d] tmp_cls:%d is >= class_num:%d\n", query, class_id, config.classes);
      continue;
    }
    const float score = *queries.scores.at(image, query);
    // The negated condition also drops a NaN score, since comparisons with NaN are false. A score
    // equal to its threshold stays, but 0 goes even if the threshold is 0.
    if (class_id < 0 || !(score >= thresh[class_id] && score > 0 && std::isfinite(score))) continue;
    const auto corner = [&](int i) { return *queries.boxes.at(image, query, i); };
    const float x1 = corner(0), y1 = corner(1), x2 = corner(2), y2 = corner(3);
    // Turns two corners, scaled by the net's size, into centre and size: x from 0.25 to 0.75 at a
    // width of 640 gives centre 320 and width 320.
    const yra::Box box{(x1 + x2) * netWidth * 0.5f, (y1 + y2) * netHeight * 0.5f, (x2 - x1) * netWidth,
                       (y2 - y1) * netHeight};
    if (yra::isFinite(box)) candidates[count++] = {box, score, class_id, image};
  }
  return count;
}

}  // namespace

int AlgUtilsACCUnit::Detr(zqyra_alg_utils_detr_config_tag *config, kepo_matrix_t cls, kepo_matrix_t box,
                          kepo_matrix_t cls_score, kepo_matrix_t result) {
  yra::ResultRows rows(result);
  yra::ClassLimits limits;
  if (!limits.read(YRA_HERE, *config, 1)) return -1;
  const Queries queries{yra::readView<int32_t>(cls), yra::readView<float>(box), yra::readView<float>(cls_score)};
  if (!queries.classes || !queries.boxes || !queries.scores) return -1;

  const yra::ImageGroups groups(*config, cls);
  const uint64_t most = static_cast<uint64_t>(groups.size()) * queries.classes.size(1);
  detr_candidate *candidates;
  float *work;
  if (!yra::takeScratch(*this, yra::span(candidates, most), yra::span(work, most * yra::kFloatsToSuppressABox)) ||
      !rows.open(sizeof(Row), offsetof(Row, score), config->maxObjectNum, groups.count())) {
    return -1;
  }

  // A network of this kind needs no suppression unless its description asks for one by class.
  const bool suppresses = limits.nms.ofClass && !limits.nms.areOpen(config->classes);
  const yra::PictureInNet picture(*config);
  for (int group = 0; group < groups.count(); ++group) {
    int64_t count = 0;
    // The images of a group are packed without gaps: after 3 candidates from the first, the second
    // writes from index 3. The next group starts again at 0.
    for (int image = groups[group].begin; image < groups[group].end; ++image) {
      count += getRect_cls_INT32(*config, queries, image, limits.firstRow, candidates + count);
    }
    if (suppresses) yra::suppressBoxes(candidates, count, limits.nms, work);
    yra::writeGroup(candidates, count, picture, rows);
  }
  return rows.publish();
}
