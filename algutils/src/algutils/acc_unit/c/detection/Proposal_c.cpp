// The regions that the first stage of a two-stage detector proposes: a box for every anchor at every position of its
// map, and of these the best that do not overlap.
#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/common/detection/detection.h"
#include "algutils/src/algutils/common/detection/kept_boxes.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Param = zqyra_alg_utils_proposal_param_tag;

// A row of the matrix of proposals.
struct ScoredBox {
  // The proposals matrix is written through this type, so the order of the members is the layout
  // of its rows: four corners, then the score.
  yra::Corners box;
  float score;
};

// Keeps a copy of the proposal, because the matrix it comes from is overwritten for the next
// image.
struct Region {
  int image;
  ScoredBox proposal;
};

// Scores and deltas are indexed by image, channel, row and column, with four delta channels for
// each anchor. A map of 38 x 50 with 9 anchors has a count of 17100.
struct Inputs {
  int height() const { return deltas.size(2); }
  int width() const { return deltas.size(3); }
  int64_t count() const { return int64_t{height()} * width() * anchorCount; }

  const Param &param;
  yra::MatrixView<const float> scores, deltas, infos;
  yra::MatrixView<const yra::Corners> anchors;
  int anchorCount, infoLength;
};

// One axis of a picture.
struct Side {
  // An anchor's two ends, moved and stretched. False when they come too close, or are no numbers.
  bool decode(float first, float last, float shift, float growth, float &begin, float &end) const {
    // Both end pixels belong to the anchor: from 0 to 15 it is 16 long with its centre at 8. A
    // shift of 0.25 and a growth of 0 then give centre 12 and the ends 4 and 20.
    const float anchorSize = last - first + 1;
    const float centre = shift * anchorSize + (first + 0.5f * anchorSize),
                half = 0.5f * (anchorSize * std::exp(growth));
    begin = inside(centre - half);
    end = inside(centre + half);
    // The length is taken after clamping, so only the part inside the picture counts. The NaN test
    // needs the unclamped ends, because inside() turns NaN into 0.
    return end - begin + 1 >= leastSize && !std::isunordered(centre - half, centre + half);
  }
  float inside(float pixel) const { return std::max(0.0f, std::min(pixel, size - 1)); }

  float size, leastSize;
};

struct Picture {
  Side x, y;
};

// Where the network gave no numbers for it, the picture is what the map covers.
Picture pictureOf(const Inputs &inputs, int image) {
  const auto info = [&](int i) { return *inputs.infos.at(image, i); };
  const float height = info(0), width = info(1), scaleY = info(2);
  // A fourth value that is negative or NaN fails the comparison, and the vertical scale then
  // serves for both axes.
  const float scaleX = inputs.infoLength == 4 && info(3) >= 0 ? info(3) : scaleY;
  const auto least = static_cast<float>(inputs.param.min_size), stride = static_cast<float>(inputs.param.feat_stride);
  // One infinite or NaN value makes the whole sum non-finite, so a single test covers all four. In
  // the fallback a map 50 wide with a stride of 16 gives a width of 800, and min_size stays
  // unscaled.
  if (std::isfinite(height + width + scaleY + scaleX)) return {{width, least * scaleX}, {height, least * scaleY}};
  return {{static_cast<float>(inputs.width()) * stride, least}, {static_cast<float>(inputs.height()) * stride, least}};
}

// Fills exactly inputs.count() entries, by row, column and anchor. A box that fails gets score 0
// instead of being left out, so the number of entries is the same for every image.
void proposal_decode_anchors(const Inputs &inputs, int image, ScoredBox *proposal) {
  const Picture picture = pictureOf(inputs, image);
  // Unless there are only positive scores, those used follow a first block of anchorCount
  // channels: with 9 anchors, anchor 2 is read from channel 11.
  const int firstScore = inputs.param.only_positive ? 0 : inputs.anchorCount;
  const auto stride = static_cast<float>(inputs.param.feat_stride);
  for (int row = 0; row < inputs.height(); ++row) {
    for (int col = 0; col < inputs.width(); ++col) {
      const float x = static_cast<float>(col) * stride, y = static_cast<float>(row) * stride;
      for (int a = 0; a < inputs.anchorCount; ++a, ++proposal) {
        const yra::Corners &anchor = *inputs.anchors.row(a);
        const auto delta = [&](int i) { return *inputs.deltas.at(image, 4 * a + i, row, col); };
        yra::Corners &box = proposal->box;
        // Both axes are decoded before their results are combined. Joined in one && expression, a
        // failure in x would leave y1 and y2 with values from before.
        const bool isWide = picture.x.decode(anchor.x1 + x, anchor.x2 + x, delta(0), delta(2), box.x1, box.x2);
        const bool isHigh = picture.y.decode(anchor.y1 + y, anchor.y2 + y, delta(1), delta(3), box.y1, box.y2);
        const float score = *inputs.scores.at(image, firstScore + a, row, col);
        // A NaN must not reach the sort, whose comparison would no longer give a consistent order.
        proposal->score = isWide && isHigh && std::isfinite(score) ? score : 0;
      }
    }
  }
}

// Gives how many are in order.
int64_t proposal_partial_sort(ScoredBox *proposals, int64_t count, int64_t pre_nms_topn) {
  // Sorts in place, so the indices that suppress() gives later refer to the sorted order.
  const auto isBetter = [](const ScoredBox &a, const ScoredBox &b) { return a.score > b.score; };
  return yra::sortBest(proposals, proposals + count, pre_nms_topn, isBetter) - proposals;
}

// The indices of those that stay, at most so many, and their count.
int64_t suppress(const ScoredBox *proposals, int64_t count, float limit, int64_t most, float *work, int32_t *keep) {
  // A quotient equal to the limit does not count as too much, nor does 0 / 0, which is NaN.
  const auto tooMuch = [limit](float both, float either) { return both / either > limit; };
  yra::KeptBoxes kept(work, most, 1);
  // Goes from the best score down, so a box competes only with better or equal ones kept before
  // it. The bound on kept.count() also matches the room in work and keep.
  for (int32_t i = 0; i < count && kept.count() < most; ++i) {
    if (kept.offer(proposals[i].box, proposals[i].box.area(1), tooMuch)) *keep++ = i;
  }
  return kept.count();
}

// Sizes are minimums. For a single column the second dimension is not looked at.
bool holdsFloats(kepo_matrix_t matrix, int64_t rows, int64_t columns) {
  return yra::isTensorOf(matrix, KEPO_MATRIX_32F) && KEPO_Matrix_Size(matrix, 0) >= rows &&
         (columns == 1 || KEPO_Matrix_Size(matrix, 1) >= columns);
}

bool haveFittingShapes(const Param &param, kepo_matrix_t scores, kepo_matrix_t deltas, kepo_matrix_t infos,
                       int64_t anchors) {
  if (!holdsFloats(scores, 1, param.only_positive ? anchors : 2 * anchors)) return false;
  // The end of the active range, not its length, because images are addressed by their own number:
  // if images 2 and 3 are active, deltas and infos need 4 rows.
  const int images = yra::activeImages(scores).end;
  return holdsFloats(deltas, images, 4 * anchors) && KEPO_Matrix_Ndims(deltas) == 4 &&
         KEPO_Matrix_Size(scores, 2) == KEPO_Matrix_Size(deltas, 2) &&
         KEPO_Matrix_Size(scores, 3) == KEPO_Matrix_Size(deltas, 3) && holdsFloats(infos, images, 3) &&
         yra::activeRange(infos, 1).length >= 3;
}

// The matrix of scores may be null.
int writeRegions(yra::Where where, const Region *regions, int64_t count, kepo_matrix_t top_roi,
                 kepo_matrix_t top_score) {
  // Both results are checked before either is written.
  if (!holdsFloats(top_roi, count, 5) || (top_score && !holdsFloats(top_score, count, 1))) {
    ALG_LOG_ERR_AT(where, "the results need %lld rows of floats, five for a region\n", static_cast<long long>(count));
    return -1;
  }
  yra::MatrixView<float> rois, scores;
  if (!yra::writeFirstRows(top_roi, top_score, count, rois, scores)) return -1;
  for (int64_t r = 0; r < count; ++r) {
    const auto &[box, score] = regions[r].proposal;
    const float values[] = {static_cast<float>(regions[r].image), box.x1, box.y1, box.x2, box.y2};
    for (int i = 0; i < 5; ++i) *rois.at(r, i) = values[i];
    if (top_score) *scores.at(r) = score;
  }
  return 0;
}

}  // namespace

// Clears the results, checks the inputs, then decodes, sorts and suppresses image by image, and
// writes at the end. The deltas come in bottom_anchor, the anchors themselves in anchors.
int AlgUtilsACCUnit::Proposal(ProposalHandle *proposal_handle, kepo_matrix_t bottom_score, kepo_matrix_t bottom_anchor,
                              kepo_matrix_t bottom_im_info, kepo_matrix_t top_roi, kepo_matrix_t top_score,
                              kepo_matrix_t anchors, kepo_matrix_t keep, kepo_matrix_t proposals) {
  yra::clearRows(top_roi);
  if (top_score) yra::clearRows(top_score);
  const Param &param = proposal_handle->param;
  const int anchorCount = yra::activeRange(anchors, 0).length;
  if (!haveFittingShapes(param, bottom_score, bottom_anchor, bottom_im_info, anchorCount)) {
    ALG_LOG_ERR("scores, deltas and image information do not fit each other and %d anchors\n", anchorCount);
    return -1;
  }
  const Inputs inputs{param,
                      yra::readView<float>(bottom_score),
                      yra::readView<float>(bottom_anchor),
                      yra::readView<float>(bottom_im_info),
                      yra::readView<yra::Corners>(anchors),
                      anchorCount,
                      yra::activeRange(bottom_im_info, 1).length};
  if (!inputs.scores || !inputs.deltas || !inputs.infos || !inputs.anchors) return -1;
  // The proposals matrix takes one row for each anchor at each position of the map, before
  // anything is dropped.
  if (inputs.count() > KEPO_Matrix_Rows(proposals)) {
    ALG_LOG_ERR("a map of %d x %d is larger than that of the handle\n", inputs.width(), inputs.height());
    return -1;
  }
  // Boxes and kept are working memory in the matrices passed in, and are used again for each
  // image.
  ScoredBox *const boxes = yra::writeFirstRows<ScoredBox>(proposals, inputs.count()).data();
  int32_t *const kept = yra::writeView<int32_t>(keep).data();

  // All regions are found before one is written, so that results that are too small stay as they are.
  const yra::ImageRange images = yra::activeImages(bottom_score);
  // No image can keep more than the smallest of the three: with 17100 boxes and limits of 6000 and
  // 300, room for 300 is enough.
  const int64_t most = std::min<int64_t>({inputs.count(), param.pre_nms_topn, param.post_nms_topn});
  Region *regions;
  float *work;
  if (!boxes || !kept ||
      !yra::takeScratch(*this, yra::span(regions, most * images.count()),
                        yra::span(work, most * yra::KeptBoxes::kFloatsPerBox))) {
    return -1;
  }
  int64_t total = 0;
  for (int image = images.begin; image < images.end; ++image) {
    proposal_decode_anchors(inputs, image, boxes);
    const int64_t sorted = proposal_partial_sort(boxes, inputs.count(), param.pre_nms_topn);
    const int64_t count = suppress(boxes, sorted, param.nms_thresh, most, work, kept);
    // Appends behind the regions of earlier images and copies each box now, as the next decoding
    // overwrites boxes.
    for (int64_t i = 0; i < count; ++i) regions[total++] = {image, boxes[kept[i]]};
  }
  return writeRegions(YRA_HERE, regions, total, top_roi, top_score);
}
