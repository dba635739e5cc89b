// Instance segmentation: a YOLO network whose cells also give mask coefficients, and one blob of mask prototypes. Each
// object becomes an instance with an outline. It runs one picture at a time.
#pragma once

#include <array>

#include "models/src/base/yolo_rows.h"
#include "models/src/os/MaskOutliner.h"
#include "models/src/os/OsBase.h"

namespace yra::models {

constexpr int32_t kMaxInstances = 200;

// The instances of one picture with their polygons.
struct InstanceStorage {
  zqyra_alg_os_instance_t instances[kMaxInstances];
  Polygon polygons[kMaxInstances];
};

// Merges all instances into one rotated rectangle, starting from the first of type 0; without such a one none stays.
int elevator_segment_postprocess(zqyra_alg_os_output_t *output, const drov_ox_input_t *input);

class YoloSeg final : public OsBase {
 public:
  int Control(uint32_t cmd, void *prm) override;
  int Destroy() override;

 private:
  int parse_alg_param() override;
  int setUp() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;
  int BusinessLogic(Inputs input, Outputs output, int32_t bs) override;

  int measureHeads();
  int readMaskBlobs(FloatBlob &coefficients, FloatBlob &prototypes) const;
  int yolo_base_post(Inputs input, zqyra_od_output_v2_t &detections);
  bool get_cof_from_mat_new(const FloatBlob &blob, const zqyra_od_obj_info_v2_t &object);
  void setSizeFilter(const zqyra_alg_bbox_filter_t *filter);
  bool passesSizeFilter(const zqyra_rect_tag &box, const zqyra_image_info_tag &picture) const;
  void addInstance(const zqyra_od_obj_info_v2_t &object, const Polygon &polygon, zqyra_alg_os_output_t &result);

  Names masksc_, maskkp_, det_names_;
  YoloLayers layers_;
  int32_t business_logic_ = 0;
  int32_t max_od_num_ = 0;

  std::vector<int64_t> first_cells_;  // of each head among the coefficients, and behind the last
  std::vector<float> coefficients_;   // of the object at hand
  std::optional<MaskOutliner> outliner_;
  std::array<zqyra_alg_bbox_filter_entry_t, DROV_MAX_SIZE_FILTERS> filter_entries_{};
  zqyra_alg_bbox_filter_t bbox_filter{};
  std::array<zqyra_od_obj_info_v2_t, kMaxInstances> objects_{};
  InstanceStorage storage_{};  // holds until the next picture
};

}  // namespace yra::models
