// Results are taken and released.
#include "sdk/handle/results/results.h"

#include "sdk/handle/slots.h"

namespace yra::opu {

namespace {

// False for anything but a result that is out; the address is not followed before that is known.
bool release(Obj &obj, const zqyra_kmt_result_t *record) {
  Result *const result = obj.pools->results.find(record);
  if (!result || &result->record != record || !result->out.exchange(false)) return false;
  releaseFrame(obj, *result->frame, result);
  return true;
}

// Null while there can be no results.
Obj *objWithResults(yra_handle_t *handle, Where where) {
  Obj *const obj = ZQYRA_OPU_GetObjFromItf(handle);
  return obj && obj->pipelineCreated ? obj : OPU_FAIL_AT(where, nullptr, "pObj is NULL!");
}

bool anyWaiting(const Obj &obj) {
  return obj.pools->waiting.count() > 0;
}

void returnArena(Obj &obj, Frame &frame) {
  zqyra_utils_arena_s *const arena = std::exchange(frame.slot.arena, nullptr);
  if (const int status = arena ? ZQYRA_SDK_Utils_ArenaPool_Put(obj.pools->arenas, arena) : 0)
    OPU_ERR("Put CID:%d FID:%d arena handle(%p) to pool_handle(%p) failed! ret: %d", frame.pic.image_info.camera_id,
            frame.pic.index, ptr(arena), ptr(obj.pools->arenas.get()), status);
}

}  // namespace

uint32_t takeResults(Obj &obj, zqyra_kmt_result_t **results, uint32_t room) {
  uint32_t count = 0;
  for (Result *next; count < room && (next = obj.pools->waiting.take(kNoWait)); ++count) {
    Result &result = *next;
    const zqyra_kmt_result_t &record = result.record;
    OPU_INFO("[Result] CID:%d, FID:%d, image addr1:%p, pResult[%d]:addr:%p, objNum:%d, alertNum:%d", record.camera_id,
             record.frame_id, record.pic->buffer_addr1[0], count, ptr(&record), record.obj_num, record.alert_num);
    ZQYRA_OPU_Debug_StatisticFrames(obj, *result.frame, FrameEvent::kGot);
    results[count] = &result.record;
    result.out = true;
  }
  return count;
}

void recycleFrame(Obj &obj, Frame &frame) {
  frame.messages.giveBack();
  returnArena(obj, frame);
  obj.pools->inFlight.remove(frame);
  obj.pools->frames.put(frame);
}

void releasePicture(Obj &obj, zqvis_pic_v2_tag &picture) {
  const zqyra_kmt_cb_info_t callback = obj.releaseImage.get();
  zqvis_pic_v2_tag *pictures[] = {&picture};
  if (callback.func.release_image) guarded([&] { callback.func.release_image(callback.user_data, pictures, 1); });
}

// The result record goes after its attributes, since packing waits for an attribute only while a result is out. The
// frame record goes last: while a frame can be had, so can everything else that it needs.
void releaseFrame(Obj &obj, Frame &frame, Result *result) {
  obj.pools->inFlight.setLeaving(frame);
  releasePicture(obj, frame.pic_v2);
  OPU_INFO("Release Result CID:%d, FID:%d, result:%p", frame.pic.image_info.camera_id, frame.pic.index, ptr(result));
  ZQYRA_OPU_Debug_StatisticFrames(obj, frame, FrameEvent::kReleased);
  frame.findings.giveBack();
  if (result) obj.pools->results.put(*result);
  recycleFrame(obj, frame);
}

void releaseAllResults(Obj &obj) {
  Pools &pools = *obj.pools;
  takeResults(obj, pools.taken.get(), pools.results.depth());
  for (uint32_t i = 0; i < pools.results.depth(); ++i) release(obj, &pools.results[i].record);
}

std::unique_lock<TurnLock> ZQYRA_OPU_Process_ReleaseSyncResults(Obj &obj, std::optional<uint32_t> camera) {
  // Another thread's call may fill the list again while the lock is open.
  for (;;) {
    std::unique_lock<TurnLock> turn(obj.sync.lock);
    ShortList<zqyra_kmt_result_t *, kMaxCameras> going;
    zqyra_kmt_result_t **kept = obj.sync.results;
    for (zqyra_kmt_result_t **next = kept; next < obj.sync.results + kMaxCameras && *next; ++next) {
      if (camera && (*next)->camera_id != *camera) {
        *kept++ = *next;
      } else {
        going.add(*next);
      }
    }
    if (going.empty()) return turn;
    *kept = nullptr;
    turn.unlock();
    ZQYRA_OPU_ReleaseResults(&obj.handle, going.size(), going.begin());
  }
}

}  // namespace yra::opu

using namespace yra::opu;

int ZQYRA_OPU_GetResults(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t ***results) {
  if (!handle || !num || !results)
    return OPU_FAIL(kBadParam, "parameter itf(%p) or nums(%p) or pResult(%p) is null", ptr(handle), ptr(num),
                    ptr(results));
  Obj *const obj = objWithResults(handle, YRA_HERE);
  if (!obj) return kBadParam;
  Pools &pools = *obj->pools;
  const uint32_t all = pools.results.depth();
  *num = takeResults(*obj, pools.taken.get(), *num == 0 ? all : std::min(*num, all));
  if (*num == 0) return OPU_INFO("no result now!!!"), kNoResult;
  *results = pools.taken.get();
  return 0;
}

int ZQYRA_OPU_GetResultsV2(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t **results, uint32_t *end) {
  if (!handle || !num || !results || !end)
    return OPU_FAIL(kBadParam, "parameter itf(%p) or nums(%p) or pResult(%p) or end(%p) is null", ptr(handle), ptr(num),
                    ptr(results), ptr(end));
  Obj *const obj = objWithResults(handle, YRA_HERE);
  if (!obj) return kBadParam;
  const auto room = static_cast<int32_t>(*num);
  *num = takeResults(*obj, results, std::max(room, 0));
  if (*num == 0 && (room > 0 || !anyWaiting(*obj))) return OPU_INFO("no result now!!!"), kNoResult;
  if (room < 0) OPU_WARN("total result(%d) in queue is not equals to valid result(%d)", room, 0);
  *end = !anyWaiting(*obj);
  return 0;
}

int ZQYRA_OPU_ReleaseResults(yra_handle_t *handle, uint32_t num, zqyra_kmt_result_t *const *results) {
  if (!handle || !results) return OPU_FAIL(kBadParam, "invalid input param");
  Obj *const obj = objWithResults(handle, YRA_HERE);
  if (!obj) return kBadParam;
  for (int32_t i = 0; i < static_cast<int32_t>(num); ++i)
    if (!release(*obj, results[i])) OPU_WARN("result(%p) is not out, passed over", ptr(results[i]));
  return 0;
}
