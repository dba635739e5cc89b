// The operations of an "Algutils" node that carry the proposals of a two-stage detector through a feature pyramid.
//
// "proposal_map_level" takes the best proposals and deals them out to four levels by their size, for one RoiAlign node
// each; its fifth output has their ranks. "roialign_feature_concat_with_level" puts the pooled features back into the
// order of those ranks. "proposal_box_topN" gives the boxes in that same order.
#include "graph/src/utils/log.h"

#include <cmath>

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "graph/src/node/registered/AlgutilsOperation.h"

namespace KEPO::GRV {

namespace {

// The order is the column order of the box rows, both read and written, because the copies go by
// index. BOX_FIELDS comes out as 5, the width of such a row.
enum BoxField { BOX_IMAGE, BOX_X1, BOX_Y1, BOX_X2, BOX_Y2, BOX_FIELDS };  // both corners belong to the box

// The best proposals of the inputs, which come in pairs of boxes and their scores.
class BestProposals {
 public:
  struct Proposal {
    float box[BOX_FIELDS];
    float score;
    int32_t position;  // among all that were gathered
  };

  // Checks the inputs and makes room for all that they can hold.
  int32_t prepare(const Share &share);
  // Falling by score, equal ones in the order of the inputs. None has a score of 0 or less.
  int32_t select(const Share &share);

  // The index in this list is the rank of a proposal. The next select clears and refills the list,
  // so references into it last only until then.
  const std::vector<Proposal> &selected() const { return m_proposals; }
  uint64_t bytes() const { return bytesOf(m_proposals); }

  // Set by the Parse step of the owning operation and checked in prepare. It bounds the selection
  // and also gives the number of output rows.
  int32_t topN = 0;

 private:
  static int32_t checkPair(kepo_matrix_t boxes, kepo_matrix_t scores);
  int32_t gather(kepo_matrix_t box_matrix, kepo_matrix_t score_matrix);

  std::vector<Proposal> m_proposals;
};

// Rows wider than five values are accepted, and gather reads only the first five. The check runs
// in prepare and again for each pair in gather, before the data is read.
int32_t BestProposals::checkPair(kepo_matrix_t boxes, kepo_matrix_t scores) {
  GRV_CHECK(isTensor(boxes, KEPO_MATRIX_32F, 2) && KEPO_Matrix_Size(boxes, 1) >= BOX_FIELDS);
  GRV_CHECK(isTensor(scores, KEPO_MATRIX_32F, 1));
  return KEPO_GRV_SOK;
}

int32_t BestProposals::prepare(const Share &share) {
  GRV_CHECK(topN > 0);
  GRV_CHECK_TEXT(share.input_num >= 2, "p_shared->input_num >= 2");
  size_t capacity = 0;
  // Steps over whole pairs, so an odd input at the end is left out: with five inputs, i takes the
  // values 0 and 2.
  for (int32_t i = 0; i + 1 < share.input_num; i += 2) {
    if (checkPair(share.input_blob[i], share.input_blob[i + 1]) != KEPO_GRV_SOK) return -1;
    capacity += KEPO_Matrix_Size(share.input_blob[i], 0);
  }
  // Room for all rows of all inputs, not just topN, because select gathers everything before it
  // cuts. Clearing and erasing keep the capacity, so later runs need no new memory while the
  // inputs keep their sizes.
  m_proposals.reserve(capacity);
  return KEPO_GRV_SOK;
}

int32_t BestProposals::gather(kepo_matrix_t box_matrix, kepo_matrix_t score_matrix) {
  if (checkPair(box_matrix, score_matrix) != KEPO_GRV_SOK) return -1;
  const auto [start, length] = yra::activeRange(box_matrix, 0);
  const auto boxes = yra::readView<float>(box_matrix), scores = yra::readView<float>(score_matrix);
  GRV_CHECK_TEXT(boxes && scores, "ret == 0");
  // The active range of the boxes also indexes the scores. With start 2 and length 3, rows 2 to 4
  // are read, so at least five scores are needed.
  GRV_CHECK_TEXT(start + length <= scores.size(0), "each box needs a score");
  for (int32_t r = start; r < start + length; ++r) {
    Proposal proposal{{}, *scores.at(r), static_cast<int32_t>(m_proposals.size())};
    // Written as a negation so that a NaN score is dropped too. A NaN in the list would break the
    // strict order that the sort relies on.
    if (!(proposal.score > 0)) continue;
    for (int32_t i = 0; i < BOX_FIELDS; ++i) proposal.box[i] = *boxes.at(r, i);
    m_proposals.push_back(proposal);
  }
  return KEPO_GRV_SOK;
}

int32_t BestProposals::select(const Share &share) {
  m_proposals.clear();
  for (int32_t i = 0; i + 1 < share.input_num; i += 2) {
    if (gather(share.input_blob[i], share.input_blob[i + 1]) != KEPO_GRV_SOK) return -1;
  }
  // With fewer proposals than topN the end is that of the list: 30 proposals and a topN of 100
  // sort all 30 and erase none.
  const auto end = m_proposals.begin() + std::min<int64_t>(topN, countOf(m_proposals));
  // partial_sort is not stable, so the position settles equal scores. This makes the order
  // repeatable, and two nodes that select separately from the same inputs agree on the ranks.
  std::partial_sort(m_proposals.begin(), end, m_proposals.end(), [](const Proposal &a, const Proposal &b) {
    return a.score != b.score ? a.score > b.score : a.position < b.position;
  });
  m_proposals.erase(end, m_proposals.end());
  return KEPO_GRV_SOK;
}

// Makes an output of rows of floats, or checks the one that a node behind has brought.
int32_t provideRows(OwnedMatrices &mats, kepo_matrix_t &output, int32_t rows, int32_t values, const char *failure) {
  // The output is a reference to the slot in the share, so a matrix made here is at once visible
  // there.
  if (!output) output = mats.create({rows, values, 1, 1}, KEPO_MATRIX_32F);
  GRV_CHECK_TEXT(output, failure);
  GRV_CHECK(isTensor(output, KEPO_MATRIX_32F, 2));
  // A matrix that was already there may be larger than needed, but not smaller. The Process steps
  // mark how many of its rows count.
  GRV_CHECK(KEPO_Matrix_Size(output, 0) >= rows && KEPO_Matrix_Size(output, 1) >= values);
  return KEPO_GRV_SOK;
}

struct MapLevel : algutils_handle_t {
  // Used in two ways: as the number of level outputs, and in levelOf as the level of a box whose
  // side is s0. Changing it for one purpose also changes the other.
  static constexpr int32_t kLevels = 4;

  int32_t levelOf(const float (&box)[BOX_FIELDS]) const;

  int32_t kmin = 0, kmax = 0;  // the levels of the first and the last output that is used
  int32_t s0 = 0;              // the side of a box that belongs to level 4
  BestProposals best;
};

// The level is counted from kmin. A box without an area belongs to the lowest.
int32_t MapLevel::levelOf(const float (&box)[BOX_FIELDS]) const {
  // The 1 is added because both corners lie inside the box: x1 = 10 and x2 = 19 give a width of
  // 10.
  const float height = box[BOX_Y2] - box[BOX_Y1] + 1, width = box[BOX_X2] - box[BOX_X1] + 1;
  // The negation also catches NaN, which would otherwise reach the logarithm.
  if (!(height > 0 && width > 0)) return 0;
  // With s0 = 224, a box of 112 by 112 has the ratio 0.5, whose log2 is about -1, so its level is
  // 3. With kmin = 2 the result is then 1. The small addend keeps a ratio that rounding has put
  // just under a power of two from falling a level lower.
  const float level = std::floor(std::log2(std::sqrt(height * width) / s0 + 1e-6f) + kLevels);
  // Boxes beyond the range go to the nearest level: with kmin = 2 and kmax = 5, a level of 7
  // becomes 5 and the result is 3. The clamp needs kmin <= kmax, which MP_Create has checked.
  return std::clamp(yra::saturate<int32_t>(level), kmin, kmax) - kmin;
}

int32_t MP_Parse(Share &share, MapLevel &handle) {
  // Stops at the first parameter that is refused. Only the values are read here; their ranges are
  // checked in MP_Create.
  if (requireInt(share, "/kmin", handle.kmin) != 0 || requireInt(share, "/kmax", handle.kmax) != 0 ||
      requireInt(share, "/s0", handle.s0) != 0 || requireInt(share, "/topN", handle.best.topN) != 0) {
    return -1;
  }
  ALG_LOG_INFO("parse proposal_map_level\n");
  return KEPO_GRV_SOK;
}

int32_t MP_Create(Share &share, MapLevel &handle) {
  GRV_CHECK_TEXT(share.output_num == MapLevel::kLevels + 1, "p_shared->output_num == 5");
  // Keeps the results of levelOf within 0 to 3. A kmin of 2 and a kmax of 5 just fit; with a kmax
  // of 6 a box could get index 4, which no level output has. The difference is taken in 64 bits so
  // that extreme values cannot overflow.
  GRV_CHECK_TEXT(handle.kmin <= handle.kmax && int64_t{handle.kmax} - handle.kmin < MapLevel::kLevels,
                 "kmax - kmin must be 0 to 3");
  // levelOf divides by s0.
  GRV_CHECK_TEXT(handle.s0 >= 1, "s0 >= 1");
  // Must come before the outputs are made, because it checks the topN that sizes them.
  if (handle.best.prepare(share) != KEPO_GRV_SOK) return -1;

  OwnedMatrices &mats = handle.mats(share);
  for (int32_t level = 0; level < MapLevel::kLevels; ++level) {
    kepo_matrix_t &output = share.output_blob[level];
    // Each level gets topN rows, since all the selected proposals may fall into the same one.
    if (provideRows(mats, output, handle.best.topN, BOX_FIELDS, "create matrix failed!!!!") != 0) return -1;
  }
  share.output_blob[MapLevel::kLevels] = mats.create({handle.best.topN, 1, 1, 1}, KEPO_MATRIX_32S);
  GRV_CHECK_TEXT(share.output_blob[MapLevel::kLevels], "create MapLevelNode matrix failed!!!!");
  handle.reportMemory(share, handle.best.bytes());
  return KEPO_GRV_SOK;
}

int32_t MP_Process(Share &share, MapLevel &handle) {
  if (handle.best.select(share) != KEPO_GRV_SOK) return -1;
  const auto &selected = handle.best.selected();
  const kepo_matrix_t rank_matrix = share.output_blob[MapLevel::kLevels];
  const auto ranks = yra::writeView<int32_t>(rank_matrix);
  GRV_CHECK_TEXT(ranks, "proposal_map_level p_shared->output_blob[4] ptr is NULL");

  // Runs on through all levels, while rows starts again at each. The ranks therefore stand in the
  // order of the level outputs laid end to end, which is how placeFeatures reads them. If ranks 0,
  // 1 and 2 belong to levels 1, 0 and 1, the list is 1, 0, 2.
  int32_t dealt = 0;
  for (int32_t level = 0; level < MapLevel::kLevels; ++level) {
    const auto boxes = yra::writeView<float>(share.output_blob[level]);
    if (!boxes) {
      ALG_LOG_ERR("proposal_map_level p_shared->output_blob[%d] ptr is NULL\n", level);
      return -1;
    }
    GRV_CHECK_TEXT(countOf(selected) <= boxes.size(0), "the output has too few rows");
    int32_t rows = 0;
    for (int32_t rank = 0; rank < countOf(selected); ++rank) {
      // A box has exactly one level from 0 to 3, so over the four passes each proposal is dealt
      // once. Within a level the rows keep the order of the ranks.
      if (handle.levelOf(selected[rank].box) != level) continue;
      for (int32_t i = 0; i < BOX_FIELDS; ++i) *boxes.at(rows, i) = selected[rank].box[i];
      *ranks.at(dealt++) = rank;
      ++rows;
    }
    // Also done for a level that got no box, so that rows of an earlier run do not still count as
    // active.
    GRV_CHECK_TEXT(setActiveBatch(share.output_blob[level], rows) == 0, "ret == 0");
  }
  GRV_CHECK_TEXT(setActiveBatch(rank_matrix, dealt) == 0, "(ret == 0)");
  return KEPO_GRV_SOK;
}

// The inputs are the features of each level, and last the ranks.
struct FeatureConcat : algutils_handle_t {};

// Checks that the features of all levels have the shape of those in the output.
int32_t checkFeatures(const Share &share) {
  // FC_Create runs this once the output exists, and FC_Process repeats it before copying, because
  // placeFeatures relies on equal shapes.
  const kepo_matrix_t output = share.output_blob[0];
  GRV_CHECK(isTensor(output, KEPO_MATRIX_32F, 4) && KEPO_Matrix_Ndims(output) == 4);
  const int32_t *const sizes = KEPO_Matrix_Sizes(output);
  for (int32_t i = 0; i + 1 < share.input_num; ++i) {
    const kepo_matrix_t features = share.input_blob[i];
    GRV_CHECK(isTensor(features, KEPO_MATRIX_32F, 4) && KEPO_Matrix_Ndims(features) == 4);
    // Compares dimensions 1 to 3 only. Dimension 0 is left out because each level has its own
    // number of rows.
    GRV_CHECK_TEXT(std::equal(sizes + 1, sizes + 4, KEPO_Matrix_Sizes(features) + 1),
                   "the features of all levels and the output must have the same channels, height and width");
  }
  GRV_CHECK_TEXT(isTensor(share.input_blob[share.input_num - 1], KEPO_MATRIX_32S, 1), "the last input must be int32");
  return KEPO_GRV_SOK;
}

int32_t FC_Parse(Share &, FeatureConcat &) {
  ALG_LOG_INFO("parse roialign_feature_concat_with_level\n");
  return KEPO_GRV_SOK;
}

int32_t FC_Create(Share &share, FeatureConcat &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  // One level and the ranks are the least that makes sense; this also ensures that input 0 holds
  // features and not the ranks.
  GRV_CHECK_TEXT(share.input_num >= 2, "p_shared->input_num >= 2");
  if (!share.output_blob[0]) {
    int64_t rows = 0;
    // Adds the full sizes, not the active ones, so the output has room however the proposals are
    // dealt out later. Four levels of 100 rows give 400.
    for (int32_t i = 0; i + 1 < share.input_num; ++i) rows += KEPO_Matrix_Size(share.input_blob[i], 0);
    const auto size = [&](int32_t dimension) { return KEPO_Matrix_Size(share.input_blob[0], dimension); };
    share.output_blob[0] = handle.mats(share).create({rows, size(1), size(2), size(3)}, KEPO_MATRIX_32F);
    GRV_CHECK_TEXT(share.output_blob[0], "create roialign_feature_concat_with_level matrix failed!!!!");
  }
  handle.reportMemory(share);
  return checkFeatures(share);
}

void copyFeature(const yra::MatrixView<const float> &from, int32_t row, const yra::MatrixView<float> &to,
                 int32_t rank) {
  for (int32_t c = 0; c < to.size(1); ++c) {
    for (int32_t y = 0; y < to.size(2); ++y) {
      for (int32_t x = 0; x < to.size(3); ++x) *to.at(rank, c, y, x) = *from.at(row, c, y, x);
    }
  }
}

// Copies the features of one level to the rows that their ranks name. `next` is the place in the list of ranks.
int32_t placeFeatures(const Share &share, int32_t input, const yra::MatrixView<const int32_t> &ranks, int32_t &next) {
  const kepo_matrix_t features = share.input_blob[input], output = share.output_blob[0];
  const auto [start, length] = yra::activeRange(features, 0);
  const auto from = yra::readView<float>(features);
  const auto to = yra::writeView<float>(output);
  if (!from) ALG_LOG_ERR("roialign_feature_concat_with_level  p_shared->input_blob[%d] ptr is NULL\n", input);
  if (!to) ALG_LOG_ERR("roialign_feature_concat_with_level  p_shared->output_blob[0] ptr is NULL\n");
  if (!from || !to) return -1;
  // Both matrices must give a positive count for the fast copy. If either does not, the minimum is
  // not positive and the row is copied element by element.
  const int64_t dense = std::min(denseElements(features, 1), denseElements(output, 1));
  for (int32_t row = start; row < start + length; ++row) {
    // The counter belongs to FC_Process and goes on from level to level, so the levels must be
    // placed in the order of the inputs. The ranks were checked there before the first copy.
    const int32_t rank = *ranks.at(next++);
    if (dense > 0) {
      memmove(to.at(rank), from.at(row), dense * sizeof(float));
    } else {
      copyFeature(from, row, to, rank);
    }
  }
  return KEPO_GRV_SOK;
}

int32_t FC_Process(Share &share, FeatureConcat &) {
  if (checkFeatures(share) != KEPO_GRV_SOK) return -1;
  const int32_t levels = share.input_num - 1;
  int64_t total = 0;
  for (int32_t i = 0; i < levels; ++i) total += yra::activeRange(share.input_blob[i], 0).length;
  // Asks for the active extent, so that ranks left over from a longer run are not counted as
  // present.
  const auto ranks = yra::readView<int32_t>(share.input_blob[levels], yra::Extent::active);
  if (!ranks) {
    ALG_LOG_ERR("roialign_feature_concat_with_level  p_shared->input_blob[%d] ptr is NULL\n", levels);
    return -1;
  }
  GRV_CHECK_TEXT(total <= ranks.size(0), "each feature needs a rank");
  GRV_CHECK_TEXT(total <= KEPO_Matrix_Size(share.output_blob[0], 0), "the output has too few rows");
  // All ranks are checked before anything is copied, so a bad one leaves the output as it was.
  // Each must be less than the number of features: for three features, 0 to 2.
  for (int32_t p = 0; p < total; ++p) {
    GRV_CHECK_TEXT(*ranks.at(p) >= 0 && *ranks.at(p) < total, "a rank lies outside the result");
  }

  int32_t next = 0;
  for (int32_t i = 0; i < levels; ++i) {
    if (placeFeatures(share, i, ranks, next) != KEPO_GRV_SOK) return -1;
  }
  GRV_CHECK_TEXT(setActiveBatch(share.output_blob[0], next) == 0, "ret == 0");
  return KEPO_GRV_SOK;
}

// Rows of the output: x1, y1, x2, y2.
struct BoxTopN : algutils_handle_t {
  // 5 - 1 = 4: the row without its leading BOX_IMAGE.
  static constexpr int32_t kCorners = BOX_FIELDS - BOX_X1;

  BestProposals best;
};

int32_t BT_Parse(Share &share, BoxTopN &handle) {
  return requireInt(share, "/topN", handle.best.topN);
}

int32_t BT_Create(Share &share, BoxTopN &handle) {
  GRV_CHECK_TEXT(share.output_num == 1, "p_shared->output_num == 1");
  // prepare comes first because it refuses a topN that is not positive before provideRows uses it
  // as a size.
  if (handle.best.prepare(share) != KEPO_GRV_SOK ||
      provideRows(handle.mats(share), share.output_blob[0], handle.best.topN, BoxTopN::kCorners,
                  "create FeatureConcatNode matrix failed!!!!") != KEPO_GRV_SOK) {
    return -1;
  }
  handle.reportMemory(share, handle.best.bytes());
  return KEPO_GRV_SOK;
}

int32_t BT_Process(Share &share, BoxTopN &handle) {
  if (handle.best.select(share) != KEPO_GRV_SOK) return -1;
  const auto boxes = yra::writeView<float>(share.output_blob[0]);
  GRV_CHECK_TEXT(boxes, "proposal_box_topN bt_Handle->m_result_mat ptr is NULL");
  GRV_CHECK_TEXT(countOf(handle.best.selected()) <= boxes.size(0), "the output has too few rows");
  int32_t rows = 0;
  for (const BestProposals::Proposal &proposal : handle.best.selected()) {
    // Skips BOX_IMAGE: output column 0 takes field 1, and column 3 takes field 4. The row number
    // equals the rank.
    for (int32_t i = 0; i < BoxTopN::kCorners; ++i) *boxes.at(rows, i) = proposal.box[BOX_X1 + i];
    ++rows;
  }
  GRV_CHECK_TEXT(setActiveBatch(share.output_blob[0], rows) == 0, "ret == 0");
  return KEPO_GRV_SOK;
}

}  // namespace

// The three steps have the same signature, so the compiler does not notice if they are swapped;
// the order must be parse, create, process. The first string is what "/alg_type" must spell.
constexpr AlgutilsOperation kProposalMapLevel = algutilsOperation<MapLevel, MP_Parse, MP_Create, MP_Process>(
    "proposal_map_level", "create proposal_map_level sucess");
constexpr AlgutilsOperation kFeatureConcat = algutilsOperation<FeatureConcat, FC_Parse, FC_Create, FC_Process>(
    "roialign_feature_concat_with_level", "create roialign_feature_concat_with_level sucess");
constexpr AlgutilsOperation kProposalBoxTopN =
    algutilsOperation<BoxTopN, BT_Parse, BT_Create, BT_Process>("proposal_box_topN", "create proposal_box_topN sucess");

}  // namespace KEPO::GRV
