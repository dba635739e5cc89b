// The way of a frame from the end of the pipeline to the application and back into the pools.
#pragma once

#include <mutex>
#include <optional>

#include "sdk/handle/handle.h"

namespace yra::opu {

// The container's out-data callback: makes a frame's result, queues it and wakes the application.
int ZQYRA_OPU_PackUpResult(void *channel, zqyra_sdk_metabuf_s *metabuf);

// Takes up to so many waiting results, without waiting, and tells how many there were. They are then out.
uint32_t takeResults(Obj &obj, zqyra_kmt_result_t **results, uint32_t room);

// Gives back a frame that has no result, and all that it holds. It tells nobody.
void recycleFrame(Obj &obj, Frame &frame);

// The functions from here on call the application, so their caller holds no lock.

void releasePicture(Obj &obj, zqvis_pic_v2_tag &picture);
// The end of every frame that was put into the pipeline. The result may be null.
void releaseFrame(Obj &obj, Frame &frame, Result *result);
// Those that wait and those that are out, when no more can come.
void releaseAllResults(Obj &obj);
// Releases the results of the last synchronous call, or those of one camera. Returns with `sync.lock` held and none of
// them in the list.
std::unique_lock<TurnLock> ZQYRA_OPU_Process_ReleaseSyncResults(Obj &obj,
                                                                std::optional<uint32_t> camera = std::nullopt);

}  // namespace yra::opu
