// The prompts of a prompt-driven detector: their texts, the types that they stand for, and one text feature each.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace yra::models {

struct concept_objmap_entry {
  std::string prompt, label;
  std::string attr_name;  // "rejudge" for an object type's own prompt
  int32_t key;            // the object type
  int32_t attr_key;       // the sub-type
};

class PromptManager {
 public:
  // Reads a "prompt_manager.json". DROV_REFUSED, with the reason in the log, for a file that is none.
  int parse_prompt_config(const std::string &path);
  // Prints for each prompt the two whose features are most like its own. With FEAT_COMPARE set, also compares the
  // features with those that the last run left in "last_feat.bin".
  int autoCheck() const;
  // Fills the first rows of the network's input with the features and the padding. 0 or -1.
  int copy_prompt_features(float *grv_input_ptr, int32_t rows, int32_t dimension) const;

  const std::vector<concept_objmap_entry> &prompts() const { return prompts_; }
  // Forgets the prompts behind so many.
  void truncate(size_t count);

 private:
  enum PaddingMode : int32_t { kNone, kFull, kAppend, kRepeat };
  friend class PromptParser;

  const float *feature(size_t i) const { return &features_[i * dimension_]; }
  void printNearest(size_t i) const;
  int copyPadded(float *input, size_t rows) const;

  std::string version_, solution_;
  std::vector<concept_objmap_entry> prompts_;
  int32_t dimension_ = 0;
  std::vector<float> features_;  // a row for each prompt
  int32_t padding_mode_ = kNone;
  int32_t paddings_ = 0;
  std::vector<float> padding_features_;
};

}  // namespace yra::models
