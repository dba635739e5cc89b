// The detection classes whose results are the rows of YOLO nodes.
#pragma once

#include "algutils/include/kepo_owner.h"
#include "models/src/base/HiddenState.h"
#include "models/src/od/OdBase.h"

namespace yra::models {

// The classes that answer commands about their heads and thresholds.
class YoloWithControls : public OdBase {
 public:
  int Control(uint32_t cmd, void *prm) override;

 protected:
  virtual bool tellsFeatureSize() const { return false; }
  virtual int resetHiddenState(const zqyra_alg_flush_t *alg_flush) = 0;
};

class YoloCommon final : public YoloWithControls {
  int setUp() override;
  bool tellsFeatureSize() const override { return true; }
  int resetHiddenState(const zqyra_alg_flush_t *) override;
};

// Compares each picture with its background, the network's second input.
class YoloChange final : public OdBase {
 public:
  int Control(uint32_t, void *) override { return 0; }

 private:
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override;
};

// Its classes are the text features in "text_feature.bin" beside the model, the network's second input.
class YoloWorld final : public OdBase {
  int parse_alg_param() override;
  int setUp() override;
  int readFeatures() const;
};

// The classes with hidden state, on which the rows of their first bottom depend.
class YoloRecurrent : public YoloWithControls {
 protected:
  int parse_alg_param() override;
  int setUpWith(const char *utilsName);

  HiddenState hidden_;
};

// For one camera.
class YoloMd : public YoloRecurrent {
  int setUp() override { return setUpWith("yolo_md"); }
  int PreProcess(Inputs input, int32_t bs) override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;
  int resetHiddenState(const zqyra_alg_flush_t *) override;

  FrameCounter hid_frame_cnt_;
};

class YoloOdMd final : public YoloMd {
  bool tellsFeatureSize() const override { return true; }
};

// For as many cameras as the set's batch size says, each with a state of its own; one picture at a time.
class YoloMMd final : public YoloRecurrent {
 public:
  int Destroy() override;

 private:
  struct Slot {
    std::optional<int32_t> camera;
    FrameCounter frames;              // at its start, the memory is zeroed before use
    std::vector<OwnedMatrix> memory;  // one for each hidden input
  };

  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;
  int resetHiddenState(const zqyra_alg_flush_t *alg_flush) override;

  int Create_feature_Buffer();
  Slot *slotOf(std::optional<int32_t> camera);
  int register_cameraid(int32_t camera);
  int clear_feature();
  int feature_intoModel();
  int feature_fromModel();

  std::vector<Slot> slots_;
  Slot *current_ = nullptr;  // of the picture at hand
};

}  // namespace yra::models
