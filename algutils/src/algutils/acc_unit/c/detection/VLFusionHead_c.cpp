// Detections of a vision-language network. For each cell of each layer it gives a logit for every word (token) of the
// prompt, and the distances of a box from the cell's anchor. A class is one or more phrases of these words.
//
// Few words of few cells say anything. So one pass over the logits marks those that could carry their class over its
// threshold, and scores are worked out only there.
#include <tuple>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/src/algutils/acc_unit/c/detection/vl_fusion/VLFusionScores_c.h"
#include "algutils/src/algutils/common/detection/head_decoding.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using Config = zqyra_alg_utils_vl_fusion_head_config_tag;
using Row = zqyra_alg_utils_vl_fusion_head_result_t;

constexpr unsigned MAX_DET_LAYER_NUM = 30;
constexpr int kCellsPerMark = 32;  // the bits of a word

// Has the layout of the start of a result row, up to its reserved part. The assertion below guards
// this, so a field added here must match one there.
struct Candidate {
  yra::Box box;
  float score;  // 0: dropped
  int32_t class_id;
  int32_t image;
  int32_t layer;
};
static_assert(sizeof(Candidate) == offsetof(Row, reserved) && offsetof(Candidate, layer) == offsetof(Row, layer));

// The outputs of one layer.
struct Layer {
  int width() const { return boxes.size(3); }
  int cells() const { return boxes.size(2) * width(); }
  // Rounded up, so that the last cells get a word too: 100 cells need 4 words.
  int marksPerToken() const { return (cells() + kCellsPerMark - 1) / kCellsPerMark; }
  // Else the cells of each image follow one another.
  bool centernessIsAMap() const { return centerness.size(2) == boxes.size(2) && centerness.size(3) == width(); }
  const float *centernessOf(int image, int cell) const {
    // Null tells the scoring to leave the weight out. The flat form may add the cell to the
    // pointer only because openCenterness has checked that the values lie in a row.
    if (!centerness) return nullptr;
    return centernessIsAMap() ? centerness.at(image, 0, cell / width(), cell % width()) : centerness.at(image) + cell;
  }
  bool openCenterness(yra::Where where, kepo_matrix_t matrix);

  TokenLogits logits;
  yra::MatrixView<const float> boxes, anchors, centerness;  // the last may be missing
};

// The boxes of the layer must be open before this, since both accepted shapes are measured against
// their size.
bool Layer::openCenterness(yra::Where where, kepo_matrix_t matrix) {
  centerness = yra::readView<float>(matrix);
  if (!centerness) return false;
  if (centernessIsAMap() || yra::elementsInARow(centerness, 1) >= cells()) return true;
  ALG_LOG_ERR_AT(where, "centerness needs a value for each of %d cells\n", cells());
  return false;
}

// The best classes and cells of one layer and image. A better one takes the place of the first of the worst, as with
// BestPlaces; but these lists have a thousand places and change too often to be searched each time.
class BestCells {
 public:
  // The place is the position in order of arrival. It stays with the slot when the heap moves
  // entries about, and a newcomer inherits it from the entry it replaces.
  struct Entry {
    float score;
    int32_t place;
    int32_t class_id, cell;
  };

  // The entries belong to the caller, and must outlive this object and have room for the capacity.
  BestCells(Entry *entries, int capacity) : entries_(entries), capacity_(capacity) {}

  // The capacity is at least 1.
  void offer(float score, int32_t class_id, int32_t cell) {
    // Used as the "less" of the standard heap functions, this puts the worst entry on top. Among
    // equal scores the lowest place counts as the worst, so the earliest slot is given up first.
    const auto isBetter = [](const Entry &a, const Entry &b) {
      return std::tie(a.score, a.place) > std::tie(b.score, b.place);
    };
    if (count_ < capacity_) {
      entries_[count_] = {score, count_, class_id, cell};
      // The heap is built once, when the last free slot is taken. Until then the entries simply
      // lie in order of arrival.
      if (++count_ == capacity_) std::make_heap(entries_, entries_ + count_, isBetter);
    } else if (score > entries_[0].score) {
      // Moves the worst entry to the end, where the new one overwrites it and takes over its
      // place. With 0.5, 0.2 and 0.2 in places 0 to 2, a score of 0.4 gets place 1. A score equal
      // to the worst changes nothing.
      std::pop_heap(entries_, entries_ + count_, isBetter);
      entries_[count_ - 1] = {score, entries_[count_ - 1].place, class_id, cell};
      std::push_heap(entries_, entries_ + count_, isBetter);
    }
  }
  int count() const { return count_; }
  const Entry *begin() const { return entries_; }
  const Entry *end() const { return entries_ + count_; }

 private:
  Entry *const entries_;  // once full, a heap with the worst on top
  const int capacity_;
  int count_ = 0;
};

// Of one axis: the distances of the centre and of the size from an anchor's. False when no box is left.
bool decodeSide(float first, float last, float shift, float growth, int netSize, int leastSize, float &centre,
                float &size) {
  constexpr float kMostGrowth = 4.1351666f;  // 62.5 times
  // The last pixel belongs to the anchor, so one from 0 to 15 is 16 wide.
  const float anchorSize = last - first + 1;
  // For an anchor from 0 to 15, a shift of 1 and a growth of 0, the middle is 0.1 * 16 + 7.5 = 9.1
  // and the length 16 - 1 = 15. This gives a box from 1.6 to 16.6, of size 16.
  const float middle = static_cast<float>(shift * 0.1) * anchorSize + (first + last) * 0.5f;
  const float length = std::exp(std::min(static_cast<float>(growth * 0.2), kMostGrowth)) * anchorSize - 1;
  // The negated test catches an undefined length as well as a negative one, which comes from a
  // side under one pixel. The sum catches an infinite or undefined middle.
  if (!(length >= 0) || !std::isfinite(middle + length)) return false;
  const auto inside = [netSize](float pixel) { return std::clamp(pixel, 0.0f, static_cast<float>(netSize - 1)); };
  // The ends are clipped first, and centre and size are taken from what is left. A middle of 2
  // with length 9 runs from -2.5 to 6.5, is cut to begin at 0, and gives centre 3.25 and size 7.5.
  // The least size is therefore tested on the visible part.
  const float begin = inside(middle - length / 2), end = inside(middle + length / 2);
  centre = (begin + end) / 2;
  size = end - begin + 1;
  return size >= static_cast<float>(leastSize);
}

// Decodes the images group by group. takeMemory must succeed before the first decodeGroup, because
// it sets the buffers and the floors that all groups reuse. The config, scores and layers are only
// referred to and must outlive the decoder.
class Decoder {
 public:
  Decoder(const Config &config, const VLFusionScores &scores, const Layer *layers, int layerCount)
      : config_(config), scores_(scores), layers_(layers), layerCount_(layerCount) {}

  bool takeMemory(AlgUtilsACCUnit &unit, int imagesOfGroup);
  void decodeGroup(yra::ImageRange images, const yra::NmsLimits &limits, yra::ResultRows &rows);

 private:
  // No more entries than there are pairs of cell and class: 100 cells and 3 classes need at most
  // 300, even if the config asks for 1000. A negative setting gives 0, and so does a list without
  // classes.
  int capacityOf(const Layer &layer) const {
    const int64_t possible = int64_t{layer.cells()} * scores_.classCount();
    return static_cast<int>(std::clamp<int64_t>(config_.pre_nms_top_n, 0, possible));
  }
  void mark(const Layer &layer, int image);
  void offerClass(const Layer &layer, int image, int listed, BestCells &best) const;
  bool decodeBox(const Layer &layer, int image, int cell, yra::Box &box) const;

  const Config &config_;
  const VLFusionScores &scores_;
  const Layer *const layers_;
  const int layerCount_;

  // In the unit's scratch memory.
  float *floors_ = nullptr;    // for each token
  uint32_t *marks_ = nullptr;  // for each run of cells and each token: the cells in which it reaches its floor
  BestCells::Entry *entries_ = nullptr;
  Candidate *candidates_ = nullptr;
  float *work_ = nullptr;
};

// Marks and entries serve one layer and image at a time, so the largest layer sets their size.
// Candidates of all layers and images of a group are held together until suppression, so theirs is
// a sum. The scores must be open already, since they give the counts of tokens and classes.
bool Decoder::takeMemory(AlgUtilsACCUnit &unit, int imagesOfGroup) {
  uint64_t marks = 0, entries = 0, candidates = 0;
  for (const Layer *layer = layers_; layer != layers_ + layerCount_; ++layer) {
    marks = std::max<uint64_t>(marks, layer->marksPerToken());
    entries = std::max<uint64_t>(entries, capacityOf(*layer));
    candidates += static_cast<uint64_t>(capacityOf(*layer)) * imagesOfGroup;
  }
  const uint64_t tokens = scores_.tokenCount();
  if (!yra::takeScratch(unit, yra::span(floors_, tokens), yra::span(marks_, marks * tokens),
                        yra::span(entries_, entries), yra::span(candidates_, candidates),
                        yra::span(work_, candidates * yra::kFloatsToSuppressABox))) {
    return false;
  }
  scores_.findFloors(floors_);
  return true;
}

// Sets one bit for each cell and token whose logit reaches the floor. The words of all tokens for
// one run of 32 cells lie together: cell 70 is bit 6 in run 2.
void Decoder::mark(const Layer &layer, int image) {
  const int tokens = scores_.tokenCount();
  const float *const floors = floors_;
  // The marks still hold those of the previous layer or image, and the loop below only adds bits.
  std::fill_n(marks_, int64_t{layer.marksPerToken()} * tokens, 0);
  for (int cell = 0; cell < layer.cells(); ++cell) {
    const TokenLogits::Cell logits = layer.logits.cell(image, cell);
    uint32_t *const marks = marks_ + int64_t{cell / kCellsPerMark} * tokens;
    const uint32_t bit = 1u << cell % kCellsPerMark;
    const auto markTokens = [&](int64_t step) {
      for (int t = 0; t < tokens; ++t) marks[t] |= logits.first[t * step] >= floors[t] ? bit : 0;
    };
    // Both calls give the same marks. The first passes a constant step, which lets the compiler
    // treat adjacent logits as a plain array.
    logits.step == 1 ? markTokens(1) : markTokens(logits.step);
  }
}

// Scores only the cells in which at least one word of the first phrase reached its floor. Where
// none did, the class cannot reach its threshold, so skipping the cell loses nothing.
void Decoder::offerClass(const Layer &layer, int image, int listed, BestCells &best) const {
  const VLFusionScores::Class scored = scores_.listedClass(listed);
  for (int run = 0; run < layer.marksPerToken(); ++run) {
    const uint32_t *const marks = marks_ + int64_t{run} * scores_.tokenCount();
    uint32_t marked = 0;
    for (int i = 0; i < scored.first.length; ++i) marked |= marks[scored.first[i]];
    // Each round takes the lowest marked cell and then clears its bit, so __builtin_ctz never sees
    // 0, for which it is undefined. In run 2 the bits 1 and 3 give the cells 65 and 67.
    for (; marked != 0; marked &= marked - 1) {
      const int cell = run * kCellsPerMark + __builtin_ctz(marked);
      const float score = scores_.score(scored, layer.logits.cell(image, cell), layer.centernessOf(image, cell));
      // A negative score means that a threshold was missed. The order of the offers matters, as an
      // equal score that comes later does not push out an earlier one.
      if (score >= 0) best.offer(score, scored.index, cell);
    }
  }
}

bool Decoder::decodeBox(const Layer &layer, int image, int cell, yra::Box &box) const {
  // The first index of the anchors selects the edge: 0 and 2 are the first and last x, 1 and 3 the
  // first and last y.
  const auto anchor = [&](int i) { return *layer.anchors.at(i, cell); };
  const auto distance = [&](int i) { return *layer.boxes.at(image, i, cell / layer.width(), cell % layer.width()); };
  return decodeSide(anchor(0), anchor(2), distance(0), distance(2), config_.net_width, config_.min_box_w, box.x,
                    box.width) &&
         decodeSide(anchor(1), anchor(3), distance(1), distance(3), config_.net_height, config_.min_box_h, box.y,
                    box.height);
}

// Collects the candidates of each layer and image of the group, suppresses them together, and
// writes what remains as one group.
void Decoder::decodeGroup(yra::ImageRange images, const yra::NmsLimits &limits, yra::ResultRows &rows) {
  int64_t count = 0;
  for (int l = 0; l < layerCount_; ++l) {
    const Layer &layer = layers_[l];
    // BestCells needs room for at least one entry, so a layer without any is passed over.
    if (capacityOf(layer) == 0) continue;
    for (int image = images.begin; image < images.end; ++image) {
      mark(layer, image);
      BestCells best(entries_, capacityOf(layer));
      for (int listed = 0; listed < scores_.classCount(); ++listed) offerClass(layer, image, listed, best);
      for (const BestCells::Entry &entry : best) {
        // The heap has shuffled the entries, and the place puts them back into their slots. The
        // places run from 0 to the count without gaps, so every candidate up to the new count is
        // filled.
        Candidate &candidate = candidates_[count + entry.place] = {{}, entry.score, entry.class_id, image, l};
        // A candidate without a usable box keeps its slot, with score 0, so that the slots of the
        // others stay valid.
        if (!decodeBox(layer, image, entry.cell, candidate.box)) candidate.score = 0;
      }
      count += best.count();
    }
  }
  yra::suppressBoxes(candidates_, count, limits, work_);
  // Until here classes count from 0. The number of the first class is added only after
  // suppression, for the result.
  for (int64_t i = 0; i < count; ++i) candidates_[i].class_id += scores_.firstClassNumber();
  yra::writeGroup(candidates_, count, yra::PictureInNet(config_), rows);
}

// Looks at the number of layers and at the matrices of the first layer. The number must be checked
// before the caller fills its array of layers, which has a fixed size.
bool isSupported(yra::Where where, uint32_t layer_num, kepo_matrix_t firstBoxes, kepo_matrix_t firstAnchors) {
  if (layer_num > MAX_DET_LAYER_NUM) {
    ALG_LOG_ERR_AT(where, "layer_num = %d > MAX_DET_LAYER_NUM = %d ,is not supported.\n", layer_num, MAX_DET_LAYER_NUM);
  } else if (KEPO_Matrix_Size(firstAnchors, 0) != 4) {
    ALG_LOG_ERR_AT(where, "anchor c:%d != 4\n", KEPO_Matrix_Size(firstAnchors, 0));
  } else if (KEPO_Matrix_Type(firstBoxes) != KEPO_MATRIX_32F) {
    ALG_LOG_ERR_AT(where, "data_type = %d is not supported.\n", KEPO_Matrix_Type(firstBoxes));
  } else if (const int order = yra::storageOrder(firstBoxes); order != yra::NCHW) {
    ALG_LOG_ERR_AT(where, "data_order = %d is not supported for data_type %d.\n", order, KEPO_MATRIX_32F);
  } else {
    return true;
  }
  return false;
}

}  // namespace

int AlgUtilsACCUnit::VL_Fusion_Head(zqyra_alg_utils_vl_fusion_head_config_tag *config,
                                    const kepo_matrix_t *dot_product_logits, const kepo_matrix_t *alt_logits,
                                    const kepo_matrix_t *box_regression, const kepo_matrix_t *centerness,
                                    const kepo_matrix_t *anchor, uint32_t layer_num, kepo_matrix_t result) {
  yra::ResultRows rows(result);
  yra::ClassLimits limits;
  if (!isSupported(YRA_HERE, layer_num, box_regression[0], anchor[0]) || !limits.read(YRA_HERE, *config, 2)) return -1;

  Layer layers[MAX_DET_LAYER_NUM];
  // Ends as the smallest number of tokens in any layer, so that a token index checked against it
  // can be read in each of them.
  int tokens = INT32_MAX;
  for (uint32_t i = 0; i < layer_num; ++i) {
    Layer &layer = layers[i];
    layer.boxes = yra::readView<float>(box_regression[i]);
    layer.anchors = yra::readView<float>(anchor[i]);
    if (!layer.boxes || !layer.anchors || (centerness && !layer.openCenterness(YRA_HERE, centerness[i]))) return -1;
    // The alternative logits, if given, replace the others for all layers, not one by one.
    if (!layer.logits.open(YRA_HERE, (alt_logits ? alt_logits : dot_product_logits)[i])) return -1;
    tokens = std::min(tokens, layer.logits.tokens());
  }
  VLFusionScores scores(*config, limits);
  // Must come before the decoder takes memory, because this sets the counts of classes and tokens
  // by which the buffers are measured.
  if (!scores.open(YRA_HERE, tokens)) return -1;

  const yra::ImageGroups groups(*config, box_regression[0]);
  Decoder decoder(*config, scores, layers, static_cast<int>(layer_num));
  if (!decoder.takeMemory(*this, groups.size()) ||
      !rows.open(sizeof(Candidate), offsetof(Row, score), config->maxObjectNum, groups.count())) {
    return -1;
  }
  for (int group = 0; group < groups.count(); ++group) decoder.decodeGroup(groups[group], limits.nms, rows);
  return rows.publish();
}
