/*
 * Plays the part of the algorithm modules and of the detector, steered by two objects that a test
 * owns. Each MODULE line defines an init function, which fills a description with functions that
 * reach the living FakeAlgorithms through one file-wide pointer, so that object must exist before
 * the library calls them and until it is done. A module's handle is a number on the heap that
 * holds the algorithm's id. ScriptedDetector works through three lambdas; the one that finds
 * objects shares a lock and a condition with the test's thread, which can stop frames there.
 */
#include "tests/sdk/handle/fakes.h"

namespace {

FakeAlgorithms *algorithms;

uint32_t idOf(void *handle) {
  return *static_cast<uint32_t *>(handle);
}

template <uint32_t kId>
int describe(zqyra_sdk_alg_desc_s *desc) {
  // For an absent algorithm this returns 0 with the description left as it came, so no functions
  // are filled in.
  if (algorithms->absent == kId) return 0;
  desc->resCount = 1;
  desc->Create = [](void **out, void *info) {
    // The comma lowers the count and returns -1: with 2, two creations fail and the third
    // succeeds. A refused one is neither reported nor counted as alive.
    if (algorithms->refuseCreations > 0) return --algorithms->refuseCreations, -1;
    if (algorithms->onCreate) algorithms->onCreate(kId, *static_cast<const yra::opu::CreateInfo *>(info));
    ++algorithms->alive[kId];
    *out = new uint32_t(kId);
    return 0;
  };
  desc->Delete = [](void *handle) {
    // The id is read out of the block, so this has to come before the delete.
    --algorithms->alive[idOf(handle)];
    delete static_cast<uint32_t *>(handle);
    return algorithms->deletionStatus;
  };
  desc->Control = [](void *handle, void *param) {
    if (algorithms->onControl) algorithms->onControl(idOf(handle), *static_cast<const yra::opu::AlgControl *>(param));
    return 0;
  };
  desc->Process = [](void *handle, uint32_t start, zqyra_sdk_metabuf_list_s *list, const zqyra_sdk_metabuf_clone_s *) {
    const auto output = algorithms->outputs.find(idOf(handle));
    for (zqyra_sdk_metabuf_s *const frame : *list) {
      if (algorithms->onFrame) algorithms->onFrame(idOf(handle), *frame);
      if (output != algorithms->outputs.end())
        frame->data[start] = {output->second.type, 0, output->second.data, {}, {}};
    }
    return 0;
  };
  return 0;
}

}  // namespace

// OD_TEXT keeps the library's default, so that an algorithm without a module can be tested.
#define MODULE(name, desc)                                      \
  int ZQYRA_SDK_Init_##desc##_Desc(zqyra_sdk_alg_desc_s *out) { \
    return describe<yra::opu::OPU_ALGID_##name>(out);           \
  }
MODULE(OD, OD)
MODULE(OT, OT)
MODULE(FAOA, FAOA)
MODULE(OT_YRA_CNN, OT_YRA_CNN)
MODULE(OD_CNN_MOV, OD_CNN_MOV)
MODULE(MOTION_DETECTION, MD)
MODULE(TBA, TBA)
MODULE(VPD, VPD)
MODULE(VPR, VPR)
MODULE(RVFUSION, RVFusion)
MODULE(TR_KMT, TR_KMT)
MODULE(COMMON_VOTE, Common_Vote)
MODULE(OBJECT_MEASURE, MEASURE)
MODULE(CBIR_P, CBIR_P)

ScriptedDetector::ScriptedDetector() {
  onCreate = [this](const zqyra_od_algorithm_info_t &info) {
    if (refuseCreations > 0) return --refuseCreations, -1;
    const zqyra_alg_scene_t scene = info.scene ? *info.scene : zqyra_alg_scene_t{};
    made.push_back({info.weight_path, info.scene_type, scene.sub_scene, scene.func, scene.sub_func, info.image_type,
                    info.sensity, info.max_det_num, *info.platform_config_ptr});
    return 0;
  };
  find = [this](const zqvis_pic_v2_tag &picture, Objects &out) {
    std::unique_lock guard(lock_);
    ++waiting_;
    changed_.notify_all();
    changed_.wait(guard, [&] { return !held_; });
    --waiting_;
    lastPicture = picture;
    for (const FakeObject &object : objects) out.add(object.rect, object.type, object.score).sub_type = 7;
    return 0;
  };
  onControl = [this](uint32_t cmd, void *param) -> int {
    commands.push_back(cmd);
    if (cmd != ZQYRA_ALG_CMD_BBOX_FILTER) return cmd == ZQYRA_ALG_CMD_FLUSH ? 0 : DROV_UNKNOWN;
    const auto &filter = *static_cast<const zqyra_alg_bbox_filter_t *>(param);
    sizeFilter.assign(filter.entries, filter.entries + filter.num);
    return 0;
  };
}

void ScriptedDetector::hold() {
  std::lock_guard guard(lock_);
  held_ = true;
}

void ScriptedDetector::letGo() {
  std::lock_guard guard(lock_);
  held_ = false;
  changed_.notify_all();
}

void ScriptedDetector::awaitFrame() {
  std::unique_lock guard(lock_);
  // Needs hold() first. Otherwise a frame raises and lowers waiting_ under one lock, and this wait
  // does not see it.
  changed_.wait(guard, [&] { return waiting_ > 0; });
}

FakeAlgorithms::FakeAlgorithms() {
  algorithms = this;
}

FakeAlgorithms::~FakeAlgorithms() {
  algorithms = nullptr;
}
