/*
 * Turns the token logits of a cell into the score of a class, and finds for each token the lowest
 * logit that is worth a closer look. A class is a row of a token table, and its phrases are views
 * into that table, so nothing is copied. open must succeed first: it checks every listed class and
 * its tokens, and the other methods then index without further checks. Thresholds apply to the
 * plain probabilities, before centerness has its say.
 */
#include "algutils/src/algutils/acc_unit/c/detection/vl_fusion/VLFusionScores_c.h"

#include <functional>

#include "algutils/include/alg_log.h"

namespace {

// Lies below every real score, as those come from probabilities, so a caller can tell by the sign.
constexpr float kNoScore = -1;

template <class Combine>
float fold(const VLFusionScores::Phrase &phrase, const TokenLogits::Cell &logits, float start, Combine combine) {
  for (int i = 0; i < phrase.length; ++i) start = combine(start, yra::logistic(logits[phrase[i]]));
  return start;
}

// An empty phrase gives 0 / 0, which is undefined. The negated comparisons of the callers then
// refuse it.
float mean(const VLFusionScores::Phrase &phrase, const TokenLogits::Cell &logits) {
  return fold(phrase, logits, 0, std::plus<>()) / static_cast<float>(phrase.length);
}

float scoreOfPhrase(uint32_t method, const VLFusionScores::Phrase &phrase, const TokenLogits::Cell &logits) {
  switch (method) {
    case ZQYRA_ALG_UTILS_VL_SCORE_MEAN:
      return mean(phrase, logits);
    case ZQYRA_ALG_UTILS_VL_SCORE_SUM:
      return fold(phrase, logits, 0, std::plus<>());
    case ZQYRA_ALG_UTILS_VL_SCORE_POWER:
      // The geometric mean: words of 0.9 and 0.4 give the square root of 0.36, which is 0.6.
      return std::pow(fold(phrase, logits, 1, std::multiplies<>()), 1.0f / static_cast<float>(phrase.length));
    default:
      // The remaining methods take the most probable word.
      return fold(phrase, logits, 0, [](float a, float b) { return std::max(a, b); });
  }
}

}  // namespace

bool VLFusionScores::open(yra::Where where, int tokensOfNetwork) {
  const kepo_matrix_t *const matrices = config_.token_index;
  if (!matrices || !yra::isTensorOf(matrices[0], KEPO_MATRIX_32S) || !yra::isTensorOf(matrices[1], KEPO_MATRIX_32S) ||
      KEPO_Matrix_Ndims(matrices[1]) != 3) {
    ALG_LOG_ERR_AT(where, "token_index is no list of classes with a table of their tokens\n");
    return false;
  }
  list_ = yra::readView<int32_t>(matrices[0], yra::Extent::active);
  table_ = yra::readView<int32_t>(matrices[1]);
  if (!list_ || !table_) return false;
  const uint32_t method = config_.score_cvt_method;
  // With any other method the list counts as empty. Opening still succeeds, but no class is ever
  // scored and no candidate arises.
  const bool givesScores = method >= ZQYRA_ALG_UTILS_VL_SCORE_MEAN && method <= ZQYRA_ALG_UTILS_VL_SCORE_POWER2 &&
                           method != ZQYRA_ALG_UTILS_VL_SCORE_INDEX_SELECT;
  classCount_ = givesScores ? list_.size(0) : 0;
  for (int i = 0; i < classCount_; ++i) {
    if (!checkClass(where, *list_.at(i), tokensOfNetwork)) return false;
  }
  return true;
}

// A number must fit twice: as it is, it selects a row of the table, and less the first class
// number it selects the thresholds. If the first class is 1, class 3 has row 3 and index 2.
bool VLFusionScores::checkClass(yra::Where where, int32_t number, int tokensOfNetwork) {
  if (number < firstClassNumber() || number - firstClassNumber() >= config_.classes || number >= table_.size(0)) {
    ALG_LOG_ERR_AT(where, "class %d of token_index is unknown\n", number);
    return false;
  }
  // Only this method reads the further phrases, so only then must their tokens be valid.
  const int phrases = config_.score_cvt_method == ZQYRA_ALG_UTILS_VL_SCORE_POWER2 ? table_.size(1) : 1;
  for (int p = 0; p < phrases; ++p) {
    const Phrase words = phrase(number - firstClassNumber(), p);
    if (words.length == 0) break;
    for (int i = 0; i < words.length; ++i) {
      if (words[i] < 0 || words[i] >= tokensOfNetwork) {
        ALG_LOG_ERR_AT(where, "token %d of class %d is not among the %d of the network\n", words[i], number,
                       tokensOfNetwork);
        return false;
      }
      // Floors and marks are kept for the words of first phrases alone, so the tokens of further
      // phrases do not enlarge them.
      if (p == 0) tokenCount_ = std::max(tokenCount_, words[i] + 1);
    }
  }
  return true;
}

// A number behind the last phrase gives an empty one, which ends the loops that walk through the
// phrases. A phrase itself ends at the end token or at the full width of the table.
VLFusionScores::Phrase VLFusionScores::phrase(int classIndex, int number) const {
  if (number >= table_.size(1)) return {};
  // The view gives its step in bytes, while the phrase counts in integers.
  Phrase words{table_.at(classIndex + firstClassNumber(), number), table_.step(2) / int64_t{sizeof(int32_t)}, 0};
  while (words.length < table_.size(2) && words[words.length] != ZQYRA_ALG_UTILS_VL_TOKEN_END) ++words.length;
  return words;
}

VLFusionScores::Class VLFusionScores::listedClass(int position) const {
  const int32_t index = *list_.at(position) - firstClassNumber();
  return {index, phrase(index, 0)};
}

// No mean of probabilities is above the largest of them, and no sum above so many times that.
void VLFusionScores::findFloors(float *floors) const {
  // Lowers the floors a little, so that rounding cannot hide a cell that just reaches its
  // threshold. A floor that is too low only costs time.
  constexpr float kForRounding = 0.99f;
  std::fill_n(floors, tokenCount_, INFINITY);
  for (int position = 0; position < classCount_; ++position) {
    const auto [index, words] = listedClass(position);
    if (words.length == 0) continue;
    const int shares = config_.score_cvt_method == ZQYRA_ALG_UTILS_VL_SCORE_SUM ? words.length : 1;
    // With a sum over 2 words and a threshold of 0.5, one word must have at least 0.25. Lowered to
    // 0.2475, this is a logit of about -1.11.
    const float least = limits_.firstRow[index] / static_cast<float>(shares) * kForRounding;
    // A threshold of 0 has no finite logit. Minus infinity lets every cell through.
    const float floor = least <= 0 ? -INFINITY : yra::logit(least);
    // A word shared by several classes takes the lowest of their floors. One that no class uses
    // keeps infinity.
    for (int i = 0; i < words.length; ++i) floors[words[i]] = std::min(floors[words[i]], floor);
  }
}

// The first phrase names the thing and weighs as much as all its attributes, the further phrases, together.
float VLFusionScores::combinePhrases(const Class &scored, const TokenLogits::Cell &logits) const {
  const float threshold = limits_.firstRow[scored.index], thing = mean(scored.first, logits);
  // A single word is compared as a logit, a longer phrase by its mean probability.
  if (!(scored.first.length == 1 ? logits[scored.first[0]] >= yra::logit(threshold) : thing >= threshold))
    return kNoScore;
  float product = 1;
  int attributes = 0;
  for (Phrase words; (words = phrase(scored.index, attributes + 1)).length > 0; ++attributes) {
    const float attribute = mean(words, logits);
    // Each attribute has to reach the second threshold by itself. One that fails drops the class,
    // however high the others are.
    if (!(attribute >= limits_.lastRow[scored.index])) return kNoScore;
    product *= attribute;
  }
  // A thing of 0.9 with attributes of 0.5 and 0.32 gives 0.4 for the attributes together, and the
  // square root of 0.9 * 0.4, which is 0.6.
  return attributes == 0 ? thing : static_cast<float>(std::sqrt(thing * std::pow(double{product}, 1.0 / attributes)));
}

float VLFusionScores::score(const Class &scored, const TokenLogits::Cell &logits, const float *centerness) const {
  const auto weighed = [centerness](float value) { return centerness ? value * yra::logistic(*centerness) : value; };
  const uint32_t method = config_.score_cvt_method;
  if (method == ZQYRA_ALG_UTILS_VL_SCORE_POWER2) {
    const float combined = combinePhrases(scored, logits);
    // Tested before the weighing, which would turn -1 into another negative number. The root is
    // already taken in combinePhrases, so none follows.
    return combined < 0 ? kNoScore : weighed(combined);
  }
  const float value = scoreOfPhrase(method, scored.first, logits);
  // Centerness cannot make a class miss its threshold, it only lowers the score: 0.36 with a
  // centerness logit of 0 becomes 0.18, and its root is about 0.42.
  if (!(value >= limits_.firstRow[scored.index])) return kNoScore;
  // This method only says that the class is present, so all its scores are equal and centerness
  // has no part in them.
  return method == ZQYRA_ALG_UTILS_VL_SCORE_NONZERO ? 1 : std::sqrt(weighed(value));
}
