// The detection algorithm's work on frames: which picture of each it takes, and which objects it keeps.
#include "sdk/pipeline/detection/log.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "sdk/pipeline/detection/od_instance.h"
#include "sdk/pipeline/detection/region_filter.h"

namespace yra::pipeline {

namespace {

using CreateInfo = zqyra_sdk_od_yra_cnn_create_s;
using Result = zqyra_sdk_od_yra_cnn_result_s;
using Object = zqyra_sdk_od_yra_cnn_obj_s;

// Objects of these types pass whatever their size.
constexpr uint32_t kUnsizedTypes[] = {6, 13};

// A frame that the instance will process, with what it brings.
struct Work {
  Frame *frame;
  uint32_t entry;                   // where its result goes
  const zqvis_pic_v2_tag *own;      // the frame's, in whose pixels regions and results are
  const zqvis_pic_v2_tag *picture;  // the detector's
  // From the last region entry before the result's own; null when there is none. The table still
  // belongs to the frame.
  const zqyra_sdk_region_table_s *regions;
  zqyra_opu_alg_comm_s common;  // zeros when it has none
};

// The array can't overflow: Process refuses longer frame lists, and a frame adds at most one item
// to one list.
struct WorkList {
  Work items[ZQYRA_SDK_METABUF_MAX_BUFS];
  uint32_t count = 0;
};

uint32_t imageTypeOf(const zqvis_pic_v2_tag &picture) {
  return ZQYRA_SDK_GetAlgImageType(picture.image_type, picture.light);
}

// The frame's picture or its alternate, whichever is of a type that the instance serves; null when neither is.
const zqvis_pic_v2_tag *pictureOf(const OdInstance &instance, const CreateInfo &info, const zqvis_pic_v2_tag *picture) {
  if (!picture) {
    LOG_WARN("pic was not found\n");
    return nullptr;
  }
  // An instance for several types takes the frame's own picture whatever its type. One for
  // imageType 1 serves a frame of type 0 only through an alternate of type 1.
  if (info.multiImageType != 0 || imageTypeOf(*picture) == info.imageType) return picture;
  if (instance.usePicExt && picture->pic_ext && imageTypeOf(*picture->pic_ext) == info.imageType) {
    LOG_INFO("use pic_ext, pic_ext->image_type=%d\n", picture->pic_ext->image_type);
    return picture->pic_ext;
  }
  LOG_INFO("skipped image_type:%d, algImageType:%d\n", imageTypeOf(*picture), info.imageType);
  return nullptr;
}

// Of several entries of one type the last holds. Those from the result's own on are left to algorithms that run beside.
Work workOf(Frame &frame, uint32_t entry, const zqvis_pic_v2_tag *own, const zqvis_pic_v2_tag *picture) {
  Work work{&frame, entry, own, picture, nullptr, {}};
  // numData bounds the search when the result's place lies beyond the filled entries: entry 5 with
  // three entries reads 0 to 2, entry 2 with four reads 0 and 1.
  for (uint32_t i = 0; i < std::min(entry, frame.numData); ++i) {
    const zqyra_sdk_metabuf_data_s &data = frame.data[i];
    // The test uses the parameter and not work.picture, so a later entry can still replace an
    // earlier one, while an alternate picture stays.
    if (data.type == ZQYRA_SDK_DATA_FRAME_V2 && data.pData && picture == own)
      work.picture = static_cast<zqvis_pic_v2_tag *>(data.pData);
    if (data.type == ZQYRA_SDK_DATA_REGION_FILTER) work.regions = static_cast<zqyra_sdk_region_table_s *>(data.pData);
    if (data.type == ZQYRA_SDK_DATA_ALG_COMMON && data.pData)
      work.common = *static_cast<zqyra_opu_alg_comm_s *>(data.pData);
  }
  return work;
}

// Gives back what a frame's result holds, perhaps after Delete. It must not take the instance's
// lock: a detector call can wait for an arena while holding it, and this is what brings arenas
// back.
void ZQYRA_SDK_ALG_OD_YRA_CNN_Release(uint32_t type, void *data, void *handle) {
  if (type != ZQYRA_SDK_DATA_OD_YRA_CNN) {
    LOG_WARN("%s,%d, unexpected metadata type:%d!\n", __func__, __LINE__, type);
    return;
  }
  OdInstance &instance = *static_cast<OdInstance *>(handle);
  Result &result = *static_cast<Result *>(data);
  if (result.arena) {
    const int status = ZQYRA_SDK_Utils_ArenaPool_Put(instance.arenaPool.get(), std::exchange(result.arena, nullptr));
    if (status != 0) LOG_ERR("Put arena handle failed! status: %d\n", status);
  }
  for (zqyra_sdk_od_feature_s &feature : result.features) {
    for (void *block : {feature.block0, feature.block1, feature.block2}) {
      if (block) ZQYRA_SDK_MemFree(block);
    }
    feature = {};
  }
  // The queue belongs to the instance, so the result goes back before letGo, which may free both.
  if (instance.freeResults.put(&result)) return letGo(instance);
  FATAL_REPORT(void());
}

// Hangs an empty result on the frame, which from then on sees to its return. Null when the thread shall end.
Result *attachResult(OdInstance &instance, const Work &work) {
  Result *result = instance.freeResults.take(kNoWait);
  if (!result) {
    LOG_WARN("ZQYRA_SDK_ALG_OD_YRA_CNN_Process pObj->ODResultQue is empty! line : %d\n", __LINE__);
    result = instance.freeResults.take(kForever);
  }
  if (!result) return nullptr;
  // Counted before the frame gets the result, so that the instance outlives it even if Delete
  // comes first.
  ++instance.users;
  // A reused result still has its former objects, and the detector expects zeros.
  memset(result, 0, sizeof *result);
  work.frame->data[work.entry] = {ZQYRA_SDK_DATA_OD_YRA_CNN, 0, result, &instance, ZQYRA_SDK_ALG_OD_YRA_CNN_Release};
  return result;
}

// Control takes the instance's lock, so this is called before processBatch takes it. A failure is
// only logged, and the frame still goes to the detector.
void ZQYRA_SDK_ALG_OD_YRA_CNN_UpdateRule(OdInstance &instance, zqyra_opu_frame_rule_cfg_s *rules) {
  zqyra_sdk_alg_od_control_s control{sizeof control, ZQYRA_SDK_OD_CONTROL_COMMAND, ZQYRA_SDK_OD_CMD_UPDATE_RULE, 0,
                                     rules};
  if (const int status = ZQYRA_SDK_ALG_OD_YRA_CNN_Control(&instance, &control); status != 0) {
    LOG_ERR("Update rule failed, status:%d\n", status);
  } else {
    LOG_INFO("Update rule success\n");
  }
}

int16_t scale(int16_t value, uint32_t from, uint32_t to) {
  // Rounds to the nearest: 101 from a width of 1920 to 640 gives (64640 + 960) / 1920 = 34. A
  // value of 1920 gives 640 and is held at 639, the last pixel. Both sizes must be above 0, which
  // moveToFrame checks.
  const int64_t scaled = (int64_t{value} * to + from / 2) / from;
  return static_cast<int16_t>(std::clamp<int64_t>(scaled, 0, std::min<int64_t>(to - 1, INT16_MAX)));
}

// From the pixels of the picture that the detector had to those of the frame's own.
void moveToFrame(Result &result, const zqyra_image_info_tag &from, const zqyra_image_info_tag &to) {
  if (from.width == to.width && from.height == to.height) return;
  if (from.width == 0 || from.height == 0 || to.width == 0 || to.height == 0) return;
  const auto move = [&](zqyra_point_tag &point) {
    point = {scale(point.x, from.width, to.width), scale(point.y, from.height, to.height)};
  };
  const auto moveBox = [&](zqyra_rect_tag &rect) { move(rect.ul), move(rect.lr); };
  for (Object *object = result.objects; object < result.objects + result.count; ++object) {
    moveBox(object->rect);
    // Each attribute is read as an outline, so the list may hold no other kind. Box and points
    // move along, or they would no longer match the object's rectangle.
    for (uint32_t i = 0; object->attrs && i < object->attrs->count; ++i) {
      auto &outline = *static_cast<zqyra_alg_polygon_attr_t *>(object->attrs->attrs[i]);
      moveBox(outline.rect);
      std::for_each_n(outline.polygon->points, outline.polygon->point_num, move);
    }
  }
}

bool isTooSmall(const Object &object, const CreateInfo &info) {
  if (std::count(std::begin(kUnsizedTypes), std::end(kUnsizedTypes), object.type) > 0) return false;
  // Sides equal to the limit pass: x from 10 to 30 is 20 wide and stays with minWidth 20. The
  // limits are cast to signed, so that a negative difference isn't compared as a huge number.
  return object.rect.lr.x - object.rect.ul.x < static_cast<int32_t>(info.minWidth) ||
         object.rect.lr.y - object.rect.ul.y < static_cast<int32_t>(info.minHeight);
}

void filterObjects(Result &result, const Work &work, const CreateInfo &info) {
  // A frame without a common record has mode 0 and so counts as video.
  const bool video = work.common.mode == 0 || work.common.mode == ZQYRA_OPU_FRAME_MODE_VIDEO;
  const bool keepOutside = video && info.saveOutRegionObj == 1;
  // kept never passes i, so objects move down in place and none is overwritten unread. If the
  // second of three is dropped, the third takes its place and count becomes 2.
  uint32_t kept = 0;
  for (uint32_t i = 0; i < result.count; ++i) {
    Object &object = result.objects[i];
    if (isTooSmall(object, info)) continue;
    object.outsideRegion = ZQYRA_SDK_RegionFilterByType(work.regions, &object.rect, object.type);
    if (!object.outsideRegion || keepOutside) result.objects[kept++] = object;
  }
  result.count = kept;
}

void describeScene(Result &result, const CreateInfo &info) {
  result.imageType = info.imageType;
  result.sceneSize = sizeof(zqyra_alg_scene_t);
  result.sceneType = info.sceneType;
  result.funcType = info.funcType;
  result.subFuncType = info.subFuncType;
  result.subScene = info.subScene;
}

int chooseDetector(OdInstance &instance, const zqvis_pic_v2_tag *picture) {
  const std::lock_guard<NamedMutex> guard(instance.lock);
  return ZQYRA_SDK_UpdateImageTypeMultiHandle(picture, nullptr, instance.detectors, nullptr, &instance.curImgType);
}

// One call of the detector. The frames get their results even when it fails.
int processBatch(OdInstance &instance, const CreateInfo &info, const Work *batch, uint32_t count) {
  zqyra_sdk_od_yra_cnn_input_s input{count, {}, {}, instance.arenaPool.get()};
  Result *results[ZQYRA_SDK_METABUF_MAX_BUFS];
  for (uint32_t i = 0; i < count; ++i) {
    input.pictures[i] = batch[i].picture;
    input.extValues[i] = batch[i].common.ext_value;
    results[i] = attachResult(instance, batch[i]);
    REQUIRE(results[i]);
    describeScene(*results[i], info);
  }
  // The command carries the rules of a single frame, so a larger batch sends none.
  if (info.updateRule == 1 && info.sourceCode == 1 && count == 1) {
    ZQYRA_SDK_ALG_OD_YRA_CNN_UpdateRule(instance, batch->common.rule_cfg);
  }

  // The first frame's flag decides for the whole batch, and the time is added to that frame alone.
  zqyra_sdk_alg_time_s time{batch->frame->time[0].valid, 0, 0, 0};
  std::unique_lock<NamedMutex> guard(instance.lock);
  void *const detector =
      instance.curImgType < ZQYRA_SDK_ALG_IMAGE_TYPES ? instance.detectors[instance.curImgType] : nullptr;
  // The lock keeps a restart from deleting the detector during the call.
  const int status = detectorOps.GetMetadata(detector, &input, results, &time);
  // What follows touches only this batch's results and the caller's copy of the record, so
  // commands need not wait for it.
  guard.unlock();
  if (time.valid) ZQYRA_SDK_Utils_MetaBufAddAlgTime(batch->frame, batch->entry, &time);
  for (uint32_t i = 0; i < count; ++i) {
    // Scaling comes before the filter, because regions and smallest sizes are applied in the
    // pixels of the frame's own picture. Both run after a failure too, as other pictures of the
    // batch may have objects.
    moveToFrame(*results[i], batch[i].picture->image_info, batch[i].own->image_info);
    filterObjects(*results[i], batch[i], info);
  }
  return status;
}

// The frames of one image type. The first failure is the result.
int ZQYRA_SDK_ALG_OD_YRA_CNN_Process_Ext(OdInstance &instance, const CreateInfo &info, const WorkList &list) {
  LOG_INFO("========= %s In\n", __func__);
  // The list holds one image type, so its first frame can choose for all. A failure here comes
  // before any result is attached, and these frames get no entry.
  if (info.multiImageType != 0) {
    if (const int status = chooseDetector(instance, list.items[0].own); status < 0) return status;
  }
  const uint32_t batchSize = std::clamp<uint32_t>(info.platformConfig.batch_size, 1, ZQYRA_SDK_METABUF_MAX_BUFS);
  int failure = 0;
  // Ten frames with a batch size of 4 go as 4, 4 and 2; a batch size of 0 counts as 1. Later
  // batches run even after a failure.
  for (uint32_t first = 0; first < list.count; first += batchSize) {
    const int status = processBatch(instance, info, &list.items[first], std::min(batchSize, list.count - first));
    if (failure == 0) failure = status;
  }
  LOG_INFO("========= %s Out\n", __func__);
  return failure;
}

// A copy, so that a restart halfway through a Process call can't change the record under its
// frames.
CreateInfo currentInfo(OdInstance &instance) {
  const std::lock_guard<NamedMutex> guard(instance.lock);
  return instance.createInfo;
}

}  // namespace

int ZQYRA_SDK_ALG_OD_YRA_CNN_Process(void *handle, uint32_t dataStart, FrameList *list,
                                     const zqyra_sdk_metabuf_clone_s *services) {
  REQUIRE(handle && list && list->numBufs <= ZQYRA_SDK_METABUF_MAX_BUFS);
  OdInstance &instance = *static_cast<OdInstance *>(handle);
  const CreateInfo info = currentInfo(instance);
  WorkList byType[ZQYRA_SDK_ALG_IMAGE_TYPES];
  for (Frame *frame : *list) {
    const uint32_t entry = services ? frame->numData : dataStart;  // A diff-inout link counts the entry afterwards.
    // All frames are sorted before the first is processed, so a refusal here leaves the whole list
    // without results.
    if (entry >= ZQYRA_SDK_METABUF_MAX_DATA) return REFUSE("parameter error! startIdx(%u) is out of range\n", entry);
    const auto *const own = static_cast<const zqvis_pic_v2_tag *>(findData(*frame, ZQYRA_SDK_DATA_FRAME_V2));
    const zqvis_pic_v2_tag *const picture = pictureOf(instance, info, own);
    if (!picture) continue;
    // Grouped by type, since each batch goes to a single detector and a detector serves one image
    // type.
    WorkList &same = byType[imageTypeOf(*picture)];
    same.items[same.count++] = workOf(*frame, entry, own, picture);
  }
  int status = 0;
  for (uint32_t type = 0; type < ZQYRA_SDK_ALG_IMAGE_TYPES; ++type) {
    LOG_INFO("OD CNN Process Ext image_type:%d, AlgDataList[%d].numBufs:%d\n", type, type, byType[type].count);
    if (byType[type].count > 0) status |= ZQYRA_SDK_ALG_OD_YRA_CNN_Process_Ext(instance, info, byType[type]);
  }
  return status;
}

}  // namespace yra::pipeline
