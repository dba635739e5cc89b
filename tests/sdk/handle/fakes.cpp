#include "tests/sdk/handle/fakes.h"

#include <utility>

#include "sdk/pipeline/detection/detector_api.h"

namespace {

FakeDetector *detector;
FakeAlgorithms *algorithms;

// What a detector keeps of its last picture.
struct Outlines {
  zqyra_alg_attr_list_t lists[DROV_OS_MAX_OBJ_NUM];
  zqyra_alg_polygon_attr_t attrs[DROV_OS_MAX_OBJ_NUM];
  zqyra_alg_polygon_t polygons[DROV_OS_MAX_OBJ_NUM];
};

int create(void **out, const zqyra_od_algorithm_info_t *info) {
  std::lock_guard guard(detector->lock);
  if (detector->refuseCreations > 0) return --detector->refuseCreations, -1;
  if (detector->alive == detector->limit) return -1;
  const zqyra_alg_scene_t scene = info->scene ? *info->scene : zqyra_alg_scene_t{};
  detector->made.push_back({info->weight_path, info->scene_type, scene.sub_scene, scene.func, scene.sub_func,
                            info->image_type, info->sensity, info->max_det_num, *info->platform_config_ptr});
  ++detector->alive;
  *out = new Outlines{};
  return 0;
}

int destroy(void *handle) {
  std::lock_guard guard(detector->lock);
  --detector->alive;
  delete static_cast<Outlines *>(handle);
  return 0;
}

int process(void *handle, const zqyra_od_input_t *input, zqyra_od_result_t *result, int32_t) {
  std::unique_lock guard(detector->lock);
  ++detector->waiting;
  detector->changed.notify_all();
  detector->changed.wait(guard, [] { return !detector->held; });
  --detector->waiting;
  detector->lastPicture = *input->pic;
  Outlines &outlines = *static_cast<Outlines *>(handle);
  for (const FakeObject &object : detector->objects) {
    const int i = result->num++;
    const auto [ul, lr] = object.rect;
    outlines.polygons[i] = {3, {ul, {lr.x, ul.y}, lr}};
    outlines.attrs[i] = {128, ZQYRA_ALG_STRUCT_POLYGON_ATTR, object.rect, object.type, 7, 75,
                         {},  &outlines.polygons[i],         {}};
    outlines.lists[i] = {128, ZQYRA_ALG_STRUCT_ATTR_LIST, {&outlines.attrs[i]}, 1, {}};
    zqyra_od_obj_info_v2_t &found = result->objects[i] = {};
    found.rect = object.rect;
    found.score = object.score;
    found.bold_type = object.type;
    found.sub_type = 7;
    found.metadata = &outlines.lists[i];
  }
  return 0;
}

int command(void *handle, uint32_t cmd, void *prm) {
  if (!handle) return 0;
  std::lock_guard guard(detector->lock);
  detector->commands.push_back(cmd);
  if (cmd != ZQYRA_ALG_CMD_BBOX_FILTER) return cmd == ZQYRA_ALG_CMD_FLUSH ? 0 : DROV_UNKNOWN;
  const auto &filter = *static_cast<const zqyra_alg_bbox_filter_t *>(prm);
  detector->sizeFilter.assign(filter.entries, filter.entries + filter.num);
  return 0;
}

constexpr yra::pipeline::DetectorApi kApi{
    [] { return 0; }, [] { return 0; }, [](const zqyra_od_algorithm_info_t *) { return 0; }, create, destroy,
    process,          command};

uint32_t idOf(void *handle) {
  return *static_cast<uint32_t *>(handle);
}

template <uint32_t kId>
int describe(zqyra_sdk_alg_desc_s *desc) {
  desc->resCount = 1;
  desc->Create = [](void **out, void *info) {
    if (algorithms->refuseCreations > 0) return --algorithms->refuseCreations, -1;
    if (algorithms->onCreate) algorithms->onCreate(kId, *static_cast<const yra::opu::CreateInfo *>(info));
    ++algorithms->alive[kId];
    *out = new uint32_t(kId);
    return 0;
  };
  desc->Delete = [](void *handle) {
    --algorithms->alive[idOf(handle)];
    delete static_cast<uint32_t *>(handle);
    return 0;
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

FakeDetector::FakeDetector() {
  detector = this;
  yra::pipeline::useDetectorApi(&kApi);
}

FakeDetector::~FakeDetector() {
  yra::pipeline::useDetectorApi(nullptr);
  detector = nullptr;
}

void FakeDetector::hold() {
  std::lock_guard guard(lock);
  held = true;
}

void FakeDetector::letGo() {
  std::lock_guard guard(lock);
  held = false;
  changed.notify_all();
}

void FakeDetector::awaitFrame() {
  std::unique_lock guard(lock);
  changed.wait(guard, [&] { return waiting > 0; });
}

FakeAlgorithms::FakeAlgorithms() {
  algorithms = this;
}

FakeAlgorithms::~FakeAlgorithms() {
  algorithms = nullptr;
}
