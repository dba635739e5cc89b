// The segmentation classes, which fill a zqyra_alg_os_output_t, and the semantic one among them.
#pragma once

#include "models/src/base/AlgBase.h"

namespace yra::models {

class OsBase : public AlgBase {
 public:
  int Show() const override;

 protected:
  OsBase() : AlgBase("drov_os") {}
  int parse_alg_param() override { return readBlobsAndClasses(); }
};

// For a task, which takes these classes only: another would write its objects through the output's pointer to the mask.
// 0, or notes the fault of the loading.
int needSegmentation(const AlgBase *alg);

// Gives each pixel of the network's output the class with the highest score.
class OsSem final : public OsBase {
 public:
  int Control(uint32_t cmd, void *prm) override;

 private:
  int parse_alg_param() override;
  int setUp() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;

  std::vector<float> best_;  // the highest scores of a row
};

}  // namespace yra::models
