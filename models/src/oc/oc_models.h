// The classification classes, which fill a zqyra_drov_oc_obj_t for what lies in each picture's region of interest. Each
// bottom is one head.
#pragma once

#include "models/src/base/AlgBase.h"
#include "models/src/base/HiddenState.h"
#include "models/src/common/kepo_engine.h"

namespace yra::models {

class OcBase : public AlgBase {
 public:
  int Show() const override;

 protected:
  OcBase() : AlgBase("drov_oc") {}

  // Fails only for what the pictures' way into the network needs.
  int parse_alg_param() override;
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override { return bindPictures(input, bs, &padding_); }

  // Refuses a head whose classes, from this one on, lack types.
  int checkHead(size_t head, int32_t firstClass) const;
  // Leaves the scores of the entry in scores_.
  int bestClass(const FloatBlob &blob, int32_t entry, int32_t &cls_id);

  Padding padding_;
  int32_t output_mode_ = 0, softmax_ = 0;  // only shown
  int32_t business_resverd_ = 0;           // 1: classes 2 and 4 change places in the tables
  int32_t oc_type_ = 0;
  std::vector<float> scores_;
};

// The classes that fill an attribute group for each head.
class OcGroups : public OcBase {
 public:
  int Control(uint32_t cmd, void *prm) override;
  int Show() const override;

 protected:
  // With a verdict, the last head's best class is also the result's own.
  explicit OcGroups(bool givesVerdict) : givesVerdict_(givesVerdict) {}

  int parse_alg_param() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;

 private:
  void fillGroup(size_t head, int32_t classes, int32_t best, zqyra_drov_oc_attr_t &group) const;

  const bool givesVerdict_;
  std::vector<int32_t> pre_class_num_{0}, attr_type_{0};  // of each head
};

class OcCommon final : public OcGroups {
 public:
  OcCommon() : OcGroups(true) {}
};

class OcAttr final : public OcGroups {
 public:
  OcAttr() : OcGroups(false) {}
  int Control(uint32_t cmd, void *prm) override;
};

// With hidden state, and without padding.
class OCRNN final : public OcGroups {
 public:
  OCRNN() : OcGroups(true) {}
  int Control(uint32_t cmd, void *prm) override;

 private:
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override;

  HiddenState hidden_;
  FrameCounter frames_;
};

// Hands the heads out as features.
class OcFeature final : public OcBase {
 public:
  int Control(uint32_t cmd, void *prm) override;
  int Show() const override;

 private:
  int parse_alg_param() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;

  std::vector<int32_t> normalize_{0};  // only shown
};

// Classifies the feature vector at each input's `extinput`, which is as long as an entry of the network's input.
class OcFeaCls final : public OcBase {
 public:
  int Control(uint32_t, void *) override { return 0; }

 private:
  int parse_alg_param() override;
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;

  kepo_matrix_t textualInMat_ = nullptr;
};

}  // namespace yra::models
