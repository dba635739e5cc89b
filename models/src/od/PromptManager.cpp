// Loads prompts with their feature vectors from a JSON document and copies them into a network's
// input. PromptParser fills a manager in which prompts_ and features_ run in parallel, dimension_
// floats for each prompt; the other methods rely on that. copy_prompt_features checks the room and
// writes the rows, with copyPadded adding or substituting padding rows by the configured mode.
// autoCheck is a printed aid that ranks prompts by similarity and can compare features with those
// of the run before.
#define ALG_LOG_TAG "drov_od"
#include "models/src/od/PromptManager.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <fstream>
#include <stdexcept>

#include "models/src/common/log.h"
#include "sdk/core/env.h"
#include "sdk/core/json.h"

// Prints why the features cannot be copied, and ends the function.
#define COPY_FAILS(format, ...)              \
  do {                                       \
    printf(DROV_RED(format), ##__VA_ARGS__); \
    return DROV_FAILED;                      \
  } while (0)

namespace yra::models {

namespace {

// These read the value that belongs to the key, and throw for one of another kind.

[[noreturn]] void refuseKind(const char *key, const char *kind) {
  throw std::invalid_argument(std::string("JSON type error: \"") + key + "\" must be " + kind);
}

const char *textOf(const Json &value, const char *key) {
  if (!value.text()) refuseKind(key, "text");
  return value.text();
}

// The range is tested in 64 bits before the cast, so 2147483648 is refused and doesn't turn into a
// negative number.
int32_t integerAt(const Json &node, const char *key) {
  const std::optional<int64_t> number = node[key].int64();
  if (!number || *number < INT32_MIN || *number > INT32_MAX) refuseKind(key, "an integer of 32 bits");
  return static_cast<int32_t>(*number);
}

const std::vector<Json> &itemsOf(const Json &list, const char *key) {
  if (!list.isArray()) refuseKind(key, "an array");
  return list.items();
}

// Empty when the node has no such member.
const std::vector<Json> &listAt(const Json &node, const char *key) {
  return node.find(key) ? itemsOf(node[key], key) : node[key].items();
}

void appendFloats(const std::vector<Json> &values, const char *key, std::vector<float> &out) {
  for (const Json &value : values) {
    const std::optional<double> number = value.real();
    // Converting a double beyond float's range is undefined in C++, so a value such as 1e39 is
    // refused first. Values appended before the throw do no harm: they sit in a manager that
    // parse_prompt_config then throws away.
    if (!number || std::abs(*number) > FLT_MAX) refuseKind(key, "made of floats");
    out.push_back(static_cast<float>(*number));
  }
}

}  // namespace

// Throws std::invalid_argument with what is wrong with the document.
class PromptParser {
 public:
  explicit PromptParser(PromptManager &manager) : m_(manager) {}

  // The dimension must be known and positive before the types and the padding are parsed, because
  // each feature row is measured against it and parsePadding divides by it.
  void parse(const Json &root) {
    m_.version_ = root.find("Version") ? textOf(root["Version"], "Version") : "V0.0.0";
    m_.solution_ = root.find("Solution") ? textOf(root["Solution"], "Solution") : "default";
    m_.dimension_ = root.find("FeatureDim") ? integerAt(root, "FeatureDim") : 768;
    if (m_.dimension_ <= 0) throw std::invalid_argument("FeatureDim must be positive");
    for (const Json &type : listAt(root, "ObjTypeMap")) parseType(type);
    if (root.find("FeaturePadding")) parsePadding(root["FeaturePadding"]);
  }

 private:
  // The type's own prompts go in first, with the entry's initial attribute values. The same entry
  // is then reused for the attributes, so their prompts keep the type's label and key and differ
  // in attribute name and key.
  void parseType(const Json &type) {
    concept_objmap_entry entry{"", textOf(type["Label"], "Label"), "rejudge", integerAt(type, "Key"), 0};
    parse_prompt_features(type, entry);
    for (const Json &attribute : listAt(type, "Attribute")) {
      entry.attr_name = textOf(attribute["AttrName"], "AttrName");
      for (const Json &item : listAt(attribute, "AttrMap")) {
        entry.attr_key = integerAt(item, "Key");
        parse_prompt_features(item, entry);
      }
    }
  }

  // Takes the entry by value, so the prompt text set here doesn't reach the caller's copy. A node
  // that lacks features or prompts adds nothing and is no error.
  void parse_prompt_features(const Json &node, concept_objmap_entry entry) {
    if (!node.find("features") || !node.find("prompts")) return;
    const std::vector<Json> &features = listAt(node, "features"), &prompts = listAt(node, "prompts");
    if (features.size() != prompts.size()) throw std::invalid_argument("Mismatched feature/prompt count for node");
    for (size_t i = 0; i < features.size(); ++i) {
      const std::vector<Json> &values = itemsOf(features[i], "features");
      // A row of another length would shift the rows behind it: with a dimension of 768, prompt 2
      // is expected to start at float 1536. Row and entry are therefore appended together, after
      // this check.
      if (values.size() != static_cast<size_t>(m_.dimension_))
        throw std::invalid_argument("Inconsistent feature dimension");
      appendFloats(values, "features", m_.features_);
      entry.prompt = textOf(prompts[i], "prompts");
      m_.prompts_.push_back(entry);
    }
  }

  // Mode and Paddings are stored even when Features is empty; copy_prompt_features then copies
  // without padding. An unknown mode isn't refused here but in copyPadded.
  void parsePadding(const Json &padding) {
    using std::to_string;
    if (!padding.isObject()) refuseKind("FeaturePadding", "an object");
    if (padding.find("Mode")) m_.padding_mode_ = integerAt(padding, "Mode");
    if (padding.find("Paddings")) m_.paddings_ = integerAt(padding, "Paddings");
    if (m_.paddings_ < 0) throw std::invalid_argument("FeaturePadding paddings must not be negative");
    appendFloats(listAt(padding, "Features"), "Features", m_.padding_features_);
    // Features is one flat list of numbers. With a dimension of 768, 1536 values make 2 rows, and
    // APPEND then demands Paddings to be 2. REPEAT accepts more than one row with a warning,
    // because copyPadded uses only the first.
    const size_t count = m_.padding_features_.size(), rows = count / m_.dimension_;
    if (count == 0) return;
    if (count % m_.dimension_ != 0) {
      throw std::invalid_argument("FeaturePadding features length " + to_string(count) +
                                  " is not divisible by feature_dimension " + to_string(m_.dimension_));
    }
    if (m_.padding_mode_ == PromptManager::kAppend && rows != static_cast<size_t>(m_.paddings_)) {
      throw std::invalid_argument("FeaturePadding APPEND mode: N=" + to_string(rows) +
                                  " must equal paddings=" + to_string(m_.paddings_));
    }
    if (m_.padding_mode_ == PromptManager::kRepeat && rows != 1) {
      printf(DROV_YELLOW("FeaturePadding REPEAT mode warning: N=%zu should be 1 for optimal memory usage\n"), rows);
    }
    printf(DROV_GREEN("FeaturePadding: mode=%d, paddings=%d, features_dim=%zux%d\n"), m_.padding_mode_, m_.paddings_,
           rows, m_.dimension_);
  }

  PromptManager &m_;
};

namespace {

constexpr char kLastFeatures[] = "last_feat.bin";

// Sums in double to keep precision over long vectors. For (3, 4) and (4, 3) the result is 24 / (5
// * 5) = 0.96. A vector of zeros leads to 0 / 0, which isn't finite and counts as a similarity of
// 0.
float cosineSimilarity(const float *a, const float *b, int32_t length) {
  double dot = 0, aa = 0, bb = 0;
  for (int32_t i = 0; i < length; ++i) {
    dot += double{a[i]} * b[i];
    aa += double{a[i]} * a[i];
    bb += double{b[i]} * b[i];
  }
  const double similarity = dot / (std::sqrt(aa) * std::sqrt(bb));
  return std::isfinite(similarity) ? static_cast<float>(similarity) : 0;
}

// With the file's next row.
void compareWithLast(std::ifstream &file, const float *feature, int32_t length) {
  // Each call moves the stream on by one row, so prompt i meets row i of the old file, whatever
  // prompt that row belonged to. Once a read falls short the stream stays failed, and later calls
  // report 0 elements.
  std::vector<float> last(length);
  if (file.read(reinterpret_cast<char *>(last.data()), length * sizeof(float))) {
    printf("compare last feat:%f\n", cosineSimilarity(last.data(), feature, length));
    return;
  }
  if (file.is_open()) {
    printf("short read, got %d elements\n", static_cast<int>(file.gcount() / sizeof(float)));
  } else {
    printf("cannot open file\n");
  }
  printf("first nothing to compare\n");
}

}  // namespace

// Empties the manager first and parses into a second one, which is moved in only on success. After
// a missing file, broken JSON or refused content the manager is therefore empty, not half filled
// or still holding the earlier prompts.
int PromptManager::parse_prompt_config(const std::string &path) {
  *this = {};
  Json root;
  std::string why;
  const Json::Load loaded = root.load(path.c_str(), &why);
  if (loaded == Json::Load::kNoFile) {
    printf(DROV_RED("Failed to open file: %s\n"), path.c_str());
    return DROV_REFUSED;
  }
  if (loaded == Json::Load::kNotJson) DROV_FAIL(DROV_REFUSED, "JSON parse error: %s\n", why.c_str());
  try {
    PromptManager parsed;
    PromptParser(parsed).parse(root);
    *this = std::move(parsed);
    return 0;
  } catch (const std::invalid_argument &error) {
    DROV_FAIL(DROV_REFUSED, "%s\n", error.what());
  }
}

// Keeps the first prompts and cuts the features to match: with a dimension of 768, truncate(2)
// leaves 1536 floats. A count above the present number changes nothing, and the padding isn't
// touched.
void PromptManager::truncate(size_t count) {
  prompts_.resize(std::min(count, prompts_.size()));
  features_.resize(prompts_.size() * dimension_);
}

// Scores are negated so that the ascending sort puts the most similar first; equal scores go by
// the lower index. The prompt itself takes part, so rank 1 is normally the prompt with a score
// near 1, and rank 2 shows its closest neighbour. A single prompt gives one rank.
void PromptManager::printNearest(size_t i) const {
  std::vector<std::pair<float, size_t>> ranking;
  for (size_t j = 0; j < prompts_.size(); ++j)
    ranking.emplace_back(-cosineSimilarity(feature(i), feature(j), dimension_), j);
  const int shown = std::min<size_t>(2, ranking.size());
  std::partial_sort(ranking.begin(), ranking.begin() + shown, ranking.end());
  for (int rank = 0; rank < shown; ++rank) {
    const concept_objmap_entry &e = prompts_[ranking[rank].second];
    printf("------------------------------------------------------------\n");
    printf("rank %2d: Score: %.4f | |  MainType: %d  | SubType: %d | Label: %s | Attr: %s | Prompt: %s\n", rank + 1,
           -ranking[rank].first, e.key, e.attr_key, e.label.c_str(), e.attr_name.c_str(), e.prompt.c_str());
  }
}

// Compares each prompt with all the others, so the time grows with the square of their number. It
// fails only without prompts; similar prompts and a file that can't be read or written are just
// printed.
int PromptManager::autoCheck() const {
  DROV_REQUIRE(!prompts_.empty(), "prompts_ is empty");
  const bool compares = env::get("FEAT_COMPARE").has_value();
  std::ifstream last;
  if (compares) last.open(kLastFeatures, std::ios::binary);
  for (size_t i = 0; i < prompts_.size(); ++i) {
    const concept_objmap_entry &e = prompts_[i];
    printf(DROV_GREEN("-------------Prompt: %s-------Label: %d---SubLabel: %d---------------------\n"),
           e.prompt.c_str(), e.key, e.attr_key);
    printNearest(i);
    if (compares) compareWithLast(last, feature(i), dimension_);
    printf("------------------------------------------------------------\n");
  }
  if (!compares) return 0;
  // Opening for writing empties the file, so this has to wait until the loop has read the old
  // rows. The first run finds no file and leaves one for the next.
  std::ofstream next(kLastFeatures, std::ios::binary);
  if (!next.write(reinterpret_cast<const char *>(features_.data()), features_.size() * sizeof(float)))
    printf(DROV_RED("cannot open file\n"));
  return 0;
}

// Expects room for rows * dimension floats. The base rows must fit even in FULL mode, which
// doesn't copy them, and an empty prompt list is refused in any mode. Rows behind the copied ones
// keep what the caller put there.
int PromptManager::copy_prompt_features(float *grv_input_ptr, int32_t rows, int32_t dimension) const {
  const auto count = static_cast<int32_t>(prompts_.size());
  if (!grv_input_ptr) COPY_FAILS("grv_input_ptr is nullptr.\n");
  if (dimension != dimension_)
    COPY_FAILS("Feature dimension mismatch: grv_input_ptr has %d, but expected %d.\n", dimension, dimension_);
  if (rows < 0) COPY_FAILS("Invalid feature_num: %d.\n", rows);
  if (count == 0) COPY_FAILS("Feature data is not initialized.\n");
  if (count > rows) COPY_FAILS("Insufficient space: need %d features, but only %d available.\n", count, rows);
  if (!padding_features_.empty() && padding_mode_ != kNone) return copyPadded(grv_input_ptr, rows);
  std::copy(features_.begin(), features_.end(), grv_input_ptr);
  printf(DROV_GREEN("Copied %d base features in DEFAULT mode.\n"), count);
  return 0;
}

// The names are indexed by the mode, so they must stay in the order of its values; the range check
// comes before the first lookup.
int PromptManager::copyPadded(float *input, size_t rows) const {
  static constexpr const char *kModeNames[] = {"", "FULL", "APPEND", "REPEAT"};
  if (padding_mode_ < kFull || padding_mode_ > kRepeat)
    COPY_FAILS("Unsupported FeaturePadding mode: %d\n", padding_mode_);
  const size_t given = padding_features_.size() / dimension_;
  // Counts the rows of the whole result. With 10 prompts, APPEND with 5 padding rows needs 15,
  // REPEAT with paddings of 5 also needs 15, and FULL needs only its own rows, for instance 80.
  const size_t needed = (padding_mode_ == kFull ? 0 : prompts_.size()) + (padding_mode_ == kRepeat ? paddings_ : given);
  if (padding_mode_ != kFull) {
    // Moves input on to the first row behind the prompts, where the padding goes. The caller has
    // already checked that these rows fit. In FULL mode input stays at the start, so the padding
    // rows take the place of the prompts.
    input = std::copy(features_.begin(), features_.end(), input);
    printf(DROV_GREEN("Copied %zu base features.\n"), prompts_.size());
  }
  if (padding_mode_ == kRepeat && given != 1)
    printf(DROV_YELLOW("REPEAT mode expects one feature vector, but got %zu. Using the first one.\n"), given);
  // Comes before any padding row is written, so a padding that is too long can't run past the
  // buffer.
  if (needed > rows)
    COPY_FAILS("Insufficient space for %s mode: need %zu, but only %zu available.\n", kModeNames[padding_mode_], needed,
               rows);
  if (padding_mode_ == kRepeat) {
    for (int32_t i = 0; i < paddings_; ++i) input = std::copy_n(padding_features_.begin(), dimension_, input);
    printf(DROV_GREEN("Repeated padding feature %d times after base features in REPEAT mode.\n"), paddings_);
    return 0;
  }
  std::copy(padding_features_.begin(), padding_features_.end(), input);
  printf(padding_mode_ == kFull ? DROV_GREEN("Copied %zu features in FULL mode.\n")
                                : DROV_GREEN("Appended %zu features after base features in APPEND mode.\n"),
         given);
  return 0;
}

}  // namespace yra::models
