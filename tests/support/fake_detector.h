// A detector for tests and benches. While one lives, the detection algorithm calls it in place of the model wrappers.
//
//   FakeDetector detector;  // before the algorithm is attached, and until its container is gone
//   detector.find = [](const zqvis_pic_v2_tag &picture, FakeDetector::Objects &out) {
//     out.add({{10, 10}, {50, 80}}, /*type*/ 1, /*score*/ 0.9f);
//     return 0;
//   };
//
// Like the real one it gives every object an outline, which holds until its next call. It allocates nothing per
// picture. Set its members while no frame is under way.
#pragma once

#include <atomic>
#include <functional>
#include <new>

#include "sdk/pipeline/detection/detector_api.h"

class FakeDetector {
 public:
  // The objects of one picture.
  class Objects {
   public:
    // The outline is the box's four corners. The test may change the record further.
    zqyra_od_obj_info_v2_t &add(zqyra_rect_tag rect, int32_t type, float score) {
      const int32_t i = result_->num++;
      polygons_[i] = {4, {rect.ul, {rect.lr.x, rect.ul.y}, rect.lr, {rect.ul.x, rect.lr.y}}};
      outlines_[i] = {
          0, ZQYRA_ALG_STRUCT_POLYGON_ATTR, rect, type, 0, static_cast<int32_t>(score * 100), {}, &polygons_[i], {}};
      lists_[i] = {0, ZQYRA_ALG_STRUCT_ATTR_LIST, {&outlines_[i]}, 1, {}};
      zqyra_od_obj_info_v2_t &object = result_->objects[i];
      object.rect = rect;
      object.bold_type = type;
      object.score = score;
      object.metadata = &lists_[i];
      return object;
    }

   private:
    friend class FakeDetector;
    zqyra_od_result_t *result_ = nullptr;
    zqyra_alg_attr_list_t lists_[DROV_OS_MAX_OBJ_NUM];
    zqyra_alg_polygon_attr_t outlines_[DROV_OS_MAX_OBJ_NUM];
    zqyra_alg_polygon_t polygons_[DROV_OS_MAX_OBJ_NUM];
  };

  FakeDetector() {
    static constexpr yra::pipeline::DetectorApi kApi{init, uninit, checkInfo, create, destroy, process, control};
    current = this;
    yra::pipeline::useDetectorApi(&kApi);
  }
  ~FakeDetector() { yra::pipeline::useDetectorApi(nullptr); }
  FakeDetector(const FakeDetector &) = delete;
  FakeDetector &operator=(const FakeDetector &) = delete;

  // Each answers with the call's status. Without them nothing is found, every creation succeeds, and the commands that
  // the real detector knows are taken.
  std::function<int(const zqvis_pic_v2_tag &picture, Objects &out)> find;
  std::function<int(const zqyra_od_algorithm_info_t &info)> onCreate;
  std::function<int(uint32_t cmd, void *param)> onControl;
  int initStatus = 0;
  int maxAlive = 1000;  // The real interface allows 1.

  std::atomic<int> starts{0};  // without their stop
  std::atomic<int> alive{0};
  std::atomic<int> created{0};
  std::atomic<int> pictures{0};

 private:
  static int init() {
    if (current->initStatus == 0) ++current->starts;
    return current->initStatus;
  }
  static int uninit() { return --current->starts, 0; }
  static int checkInfo(const zqyra_od_algorithm_info_t *) { return 0; }

  static int create(void **out, const zqyra_od_algorithm_info_t *info) {
    if (current->alive >= current->maxAlive) return -1;
    if (const int status = current->onCreate ? current->onCreate(*info) : 0; status != 0) return status;
    *out = new (std::nothrow) Objects;
    if (!*out) return -1;
    ++current->alive;
    ++current->created;
    return 0;
  }

  static int destroy(void *handle) {
    delete static_cast<Objects *>(handle);
    --current->alive;
    return 0;
  }

  static int process(void *handle, const zqyra_od_input_t *input, zqyra_od_result_t *result, int32_t) {
    Objects &objects = *static_cast<Objects *>(handle);
    objects.result_ = result;
    ++current->pictures;
    return current->find ? current->find(*input->pic, objects) : 0;
  }

  static int control(void *, uint32_t cmd, void *param) {
    if (cmd == ZQYRA_ALG_CMD_REG_DEBUG_CMD) return 0;
    if (current->onControl) return current->onControl(cmd, param);
    return cmd == ZQYRA_ALG_CMD_FLUSH || cmd == ZQYRA_ALG_CMD_BBOX_FILTER ? 0 : DROV_UNKNOWN;
  }

  static inline FakeDetector *current = nullptr;
};
