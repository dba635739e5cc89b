// The scores of a vision-language network's classes, from the logits of their words (tokens).
#pragma once

#include "algutils/include/records/network.h"
#include "algutils/src/algutils/common/detection/head_decoding.h"
#include "algutils/src/algutils/common/detection/token_logits.h"

class VLFusionScores {
 public:
  struct Phrase {
    int32_t operator[](int i) const { return tokens[i * step]; }

    const int32_t *tokens;
    int64_t step;
    int length;
  };
  struct Class {
    int32_t index;  // from 0
    Phrase first;
  };

  // Both must outlive it.
  VLFusionScores(const zqyra_alg_utils_vl_fusion_head_config_tag &config, const yra::ClassLimits &limits)
      : config_(config), limits_(limits) {}

  // Reads the list of classes and their phrases. False, after a line in the log, when one names a class or a token that
  // is not there.
  bool open(yra::Where where, int tokensOfNetwork);

  int classCount() const { return classCount_; }  // 0 with a method that gives no scores
  int firstClassNumber() const { return config_.disable_minus_one ? 0 : 1; }
  Class listedClass(int position) const;

  int tokenCount() const { return tokenCount_; }  // up to the last one of any first phrase
  // A logit for each of them: a class has no score in a cell where its whole first phrase stays below these.
  void findFloors(float *floors) const;

  // Negative or no number below the class's thresholds. The logit of the cell's centerness may be null.
  float score(const Class &scored, const TokenLogits::Cell &logits, const float *centerness) const;

 private:
  Phrase phrase(int classIndex, int number) const;  // of length 0 behind the last one
  bool checkClass(yra::Where where, int32_t number, int tokensOfNetwork);
  float combinePhrases(const Class &scored, const TokenLogits::Cell &logits) const;

  const zqyra_alg_utils_vl_fusion_head_config_tag &config_;
  const yra::ClassLimits &limits_;
  yra::MatrixView<const int32_t> list_, table_;
  int classCount_ = 0;
  int tokenCount_ = 0;
};
