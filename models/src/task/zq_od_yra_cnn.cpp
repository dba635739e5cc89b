// Offers the segmentation task under the ZQ_OD_YRA_CNN calls, with one detector in the process at
// a time. Create claims the place, allocates the scratch and hands out the task's own handle.
// ProcessV3 lends the task inputs, outputs and masks from the scratch, then turns its instances
// into detection objects. The metadata of those objects points into the scratch, so it holds only
// until the next ProcessV3 or Destroy. ProcessV3 takes no lock, so it must not overlap with itself
// or with Destroy.
#define ALG_LOG_TAG "drov_od"
#include "models/include/zq_od_yra_cnn.h"

#include <atomic>
#include <memory>
#include <new>

#include "algutils/include/numbers.h"
#include "models/src/common/base_io.h"
#include "models/src/common/log.h"
#include "models/src/task/os_task.h"
#include "sdk/core/load_fault.h"

namespace {

// The list points to the detail beside it, so a filled one must stay where it is: a copy would
// still lead to the old detail.
struct Attribute {
  zqyra_alg_attr_list_t list;
  zqyra_alg_polygon_attr_t detail;
};

// What the results of a call point to, beside the task's polygons.
struct Scratch {
  alignas(32) Attribute attributes[DROV_OX_MAX_BATCH_SIZE][DROV_OS_MAX_OBJ_NUM];
  zqyra_od_input_v2_t inputs[DROV_OX_MAX_BATCH_SIZE];
  zqyra_alg_os_output_t outputs[DROV_OX_MAX_BATCH_SIZE];
  zqyra_alg_os_mask_t masks[DROV_OX_MAX_BATCH_SIZE];
};

// The one detector of the process. Whoever sets `isTaken` makes it; the scratch is there as long as the task.
std::atomic<bool> isTaken{false};
std::atomic<void *> liveTask{nullptr};
Scratch *scratch = nullptr;

// A null handle is ruled out first, since it would equal liveTask while there is no detector.
bool isDetector(const void *handle) {
  return handle && handle == liveTask;
}

int create(void **ppHandle, const zqyra_od_algorithm_info_t &info) {
  std::unique_ptr<Scratch> block(new (std::nothrow) Scratch);
  DROV_REQUIRE(block != NULL, "ZQ_OD_YRA_CNN_Create malloc fail");
  const zqyra_alg_os_create_t os_create{0,          info.weight_path, info.platform_config_ptr,
                                        info.scene, info.max_det_num, {}};
  DROV_CALL(ZQYRA_ALG_OS_Create(ppHandle, &os_create));
  // Up to here the block frees itself if the task cannot be made. The scratch is set before
  // liveTask, so that a handle which isDetector accepts has its scratch.
  scratch = block.release();
  liveTask = *ppHandle;
  return 0;
}

void printOutline(uint32_t index, const zqyra_alg_polygon_t &polygon) {
  printf(DROV_YELLOW("seg_points ID(%2d) has N(%2d)points {"), index, polygon.point_num);
  for (uint32_t i = 0; i < polygon.point_num; ++i) {
    printf(DROV_YELLOW("(%4d,%4d)") "%s", polygon.points[i].x, polygon.points[i].y,
           i + 1 < polygon.point_num ? DROV_YELLOW(",") : "");
  }
  printf(DROV_YELLOW("}\n"));
}

// Clears what an earlier call left, then links the detail into the list, whose address becomes the
// object's metadata. The polygon stays the task's own.
void *fullfill_attr_from_instance(const zqyra_alg_os_instance_t &instance, Attribute &attribute) {
  auto &[list, detail] = attribute = {};
  list.struct_type = ZQYRA_ALG_STRUCT_ATTR_LIST;
  list.attrs[0] = &detail;
  list.count = 1;
  detail.struct_type = ZQYRA_ALG_STRUCT_POLYGON_ATTR;
  detail.rect = instance.rect;
  detail.type = instance.obj_type;
  detail.sub_type = instance.sub_type;
  // In hundredths, unlike the object's own score: 0.5 becomes 50.
  detail.score = yra::saturate<int32_t>(instance.score * 100);
  detail.polygon = instance.polygon;
  return &list;
}

// Objects beyond DROV_OS_MAX_OBJ_NUM are dropped, as the row of attributes ends there, though the
// printed count includes them. The caller's objects need room for that many, and each instance
// needs a polygon, since it is printed through its pointer.
void report(const zqyra_alg_os_output_t &output, Attribute *attributes, zqyra_od_result_t &result) {
  printf(DROV_YELLOW("ZQYRA_ALG_OS_Process seg_ment region :%d \n"), output.num_instances);
  for (uint32_t i = 0; i < output.num_instances && i < DROV_OS_MAX_OBJ_NUM; ++i) {
    const zqyra_alg_os_instance_t &instance = output.instances[i];
    zqyra_od_obj_info_v2_t &object = result.objects[i];
    object.rect = instance.rect;
    object.score = instance.score;
    object.bold_type = instance.obj_type;
    object.sub_type = instance.sub_type;
    printOutline(i, *instance.polygon);
    object.metadata = fullfill_attr_from_instance(instance, attributes[i]);
    ++result.num;
  }
}

int refuseEarlierForm() {
  DROV_FAIL(DROV_FAILED, "Only support ZQ_OD_YRA_CNN_ProcessV3,please change api\n");
}

}  // namespace

int ZQ_OD_YRA_CNN_Init(void) {
  DROV_CALL(ZQYRA_ALG_OS_Init());
  return 0;
}

int ZQ_OD_YRA_CNN_Uninit(void) {
  printf("[%s]call %s success\n", ALG_LOG_TAG, __func__);
  DROV_CALL(ZQYRA_ALG_OS_DeInit());
  return 0;
}

int ZQ_OD_YRA_CNN_CheckInfo(const zqyra_od_algorithm_info_t *) {
  return 0;
}

int ZQ_OD_YRA_CNN_Create(void **ppHandle, const zqyra_od_algorithm_info_t *info) {
  DROV_REQUIRE(ppHandle != NULL && info != NULL, "ZQ_OD_YRA_CNN_Create argument is null");
  printf(DROV_GREEN("****SelfSeg Init***********\n"));
  print_drov_ox_version();
  printf(DROV_GREEN("***************************\n"));
  // Tests and claims in one step, so that of two threads only one goes on. Null arguments are
  // refused before this and claim nothing.
  if (isTaken.exchange(true)) DROV_FAIL(DROV_FAILED, "Only Support create once\n");
  yra::forgetLoadFault();
  const int status = create(ppHandle, *info);
  if (status != 0) isTaken = false;
  return yra::models::endLoading(ALG_LOG_TAG, status);
}

// Clears everything even if the release fails, and answers with its status. The place is given up
// last, so that a new Create cannot set a scratch which this call would then delete.
int ZQ_OD_YRA_CNN_Destroy(void *pHandle) {
  DROV_REQUIRE(isDetector(pHandle), "ZQ_OD_YRA_CNN_Destroy pHandle is no detector");
  const int status = DROV_LOGGED(ZQYRA_ALG_OS_Release(pHandle), "ZQYRA_ALG_OS_Release(pHandle)");
  liveTask = nullptr;
  delete scratch;
  scratch = nullptr;
  isTaken = false;
  return status;
}

int ZQ_OD_YRA_CNN_ProcessV3(void *pHandle, const zqyra_od_input_t *input, zqyra_od_result_t *result, int32_t num) {
  // A count of zero or less means one picture.
  num = std::max(num, 1);
  DROV_REQUIRE(isDetector(pHandle), "ZQ_OD_YRA_CNN_ProcessV3 pHandle is no detector");
  DROV_REQUIRE(input != NULL && result != NULL, "ZQ_OD_YRA_CNN_ProcessV3 input or result is null");
  DROV_REQUIRE(num <= DROV_OX_MAX_BATCH_SIZE, "ZQ_OD_YRA_CNN_ProcessV3 num is wrong");
  for (int32_t i = 0; i < num; ++i) {
    DROV_REQUIRE(result[i].objects != NULL, "ZQ_OD_YRA_CNN_ProcessV3 objects is null");
    scratch->inputs[i] = {};
    scratch->inputs[i].pic_v2 = const_cast<zqvis_pic_v2_tag *>(input[i].pic);  // the task only reads it
    scratch->outputs[i] = {};
    // Each picture gets an empty mask of its own, at the same index as its input and output.
    scratch->outputs[i].mask = &(scratch->masks[i] = {});
  }
  // One by one, since an instance model takes no more whatever its network's batch is.
  DROV_CALL_TEXT(yra::models::processPictures(pHandle, scratch->inputs, scratch->outputs, num, 1),
                 "ZQYRA_ALG_OS_Process(pHandle, &os_input, &os_output, 1)");
  // Results are filled only after the whole batch has run.
  for (int32_t i = 0; i < num; ++i) report(scratch->outputs[i], scratch->attributes[i], result[i]);
  return 0;
}

int ZQ_OD_YRA_CNN_Control(void *handle, uint32_t cmd, void *prm) {
  if (!isDetector(handle)) handle = nullptr;  // which the commands that need one refuse
  DROV_CALL(ZQYRA_ALG_OS_Control(handle, cmd, prm));
  return 0;
}

int ZQ_OD_YRA_CNN_Process(void *, const void *, void *, int32_t) {
  return refuseEarlierForm();
}

int ZQ_OD_YRA_CNN_ProcessV1(void *, const void *, void *, int32_t) {
  return refuseEarlierForm();
}

int ZQ_OD_YRA_CNN_ProcessV2(void *, const void *, void *, int32_t) {
  return refuseEarlierForm();
}

int ZQ_OD_YRA_CNN_SetConfig(void *, const void *) {
  return 0;
}

int ZQ_OD_YRA_CNN_Reset(void *) {
  return 0;
}
