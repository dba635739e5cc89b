// The detection classes of DETR networks, whose first output has the class logits of each query and whose second has
// its box. They run one picture at a time.
#pragma once

#include "models/src/common/kepo_engine.h"
#include "models/src/od/OdBase.h"
#include "models/src/od/PromptManager.h"

namespace yra::models {

class QueryDetector : public OdBase {
 protected:
  int setUp() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;
  int PostDecode(Inputs input, Outputs output, int32_t bs);
  Parameter nmsRow();

  std::vector<float> score_thresh_, nms_thresh_;  // the first of each counts
  int32_t do_nms_ = 1;
  // What only prompts bring about.
  int32_t do_score_scale_ = 0;  // the score is the root of the sigmoid
  int32_t fullscreen_filter_ = 0;
  float fullscreen_filter_threshold_ = 0.9f;
  int32_t active_class_num = 0;  // 0: all classes compete
  bool refusesRegions_ = false;  // more than one

 private:
  // In pixels of the network's input.
  struct Candidate {
    float x1, y1, x2, y2;
    float score;
    int32_t index;
  };

  int readOutputs(FloatBlob &logits, FloatBlob &boxes) const;
  void collect(const float *logits, const float *boxes, int32_t queries, int32_t classes, int32_t active);
  void suppress();

  std::vector<float> logits_, boxes_;
  std::vector<Candidate> candidates_;
};

class Detr final : public QueryDetector {
 public:
  int Show() const override;

 private:
  int parse_alg_param() override;
};

// Its classes are the prompts in "prompt_manager.json" beside the model, whose features are the network's second input.
class ConceptDetr final : public QueryDetector {
 public:
  int Control(uint32_t, void *) override { return 0; }

 private:
  int parse_alg_param() override;
  int setUp() override;
  int keepFirstThresholds();
  int loadPrompts();
  void takeTypesFromPrompts();

  PromptManager prompt_manager_;
};

}  // namespace yra::models
