// A base link is a stage of a container: a task that copies frames from the stage before it into metabufs of its own,
// has its algorithms run on them, and leaves them in its out queue for the next stage.
//
//   base_link.cpp         the object, its task, attaching algorithms
//   link_queues.cpp       how metabufs come and go
//   link_schedule.cpp     new data: pending lists and batches
//   job_plan.cpp          which instances a batch meets, and where they write
//   job.cpp               running a job, and completing it
//   link_sync.cpp         diff-inout algorithms, which run on the task itself
//   link_channels.cpp     the channel commands
//   link_config.cpp       the configuration sub-commands
//   link_statistics.cpp   run times and timing marks
//   link_debug.cpp        the debug tables
//
// The task does not sleep while it has nothing to do for a frame: it goes on serving commands, and whoever changes the
// state of things sends it NEW_DATA. Functions that take a Link run on its task where nothing else is said.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "sdk/pipeline/base_link/channel.h"
#include "sdk/pipeline/base_link/job.h"
#include "sdk/pipeline/base_link/link_statistics.h"
#include "sdk/pipeline/link_task.h"

namespace yra::pipeline {

// Gets the command's payload, and answers with its status.
using MsgProc = int (*)(zqyra_sdk_baselink_s &link, void *payload);

// A queue set with its metabufs.
class FramePool {
 public:
  FramePool(const std::string &name, uint32_t count, Memory &memory);

  zqyra_sdk_metabuf_que_s *set() const { return set_.get(); }

 private:
  Block<Frame[]> frames_;
  Owner<zqyra_sdk_metabuf_que_s, ZQYRA_SDK_Utils_MetaBufDelete> set_;
};

}  // namespace yra::pipeline

struct zqyra_sdk_baselink_s {
  explicit zqyra_sdk_baselink_s(const zqyra_sdk_baselink_prm_s &prm);
  ~zqyra_sdk_baselink_s();

  const char *name() const { return header.name; }
  bool runs(uint32_t mode) const { return (runmode & mode) != 0; }

  zqyra_sdk_link_obj_s header;
  // The container sets these: the first before CREATE, the others again when it appends a link.
  uint32_t prevLinkId = ZQYRA_SDK_LINK_NONE;  // none: the container feeds the in queue
  std::atomic<uint32_t> nextLinkId{ZQYRA_SDK_LINK_NONE};
  std::atomic<bool> isLast{false};  // of the base links: it releases the frames' data

  const uint32_t metabufNum;
  const uint32_t batchSize;
  std::atomic<uint32_t> minSize;
  const bool instBusy;
  const bool statEnable;

  yra::pipeline::Memory memHdl;
  yra::pipeline::SharedPool pool;
  yra::pipeline::Map<uint32_t, yra::pipeline::MsgProc> msgKvMap;  // by command; complete before the task starts

  yra::Mutex tableLock;  // for changes to what follows, up to the queues, and for readers on other threads
  uint32_t runmode = 0;
  int (*postProc)(zqyra_sdk_metabuf_list_s *list) = nullptr;  // for every batch that leaves
  yra::pipeline::Map<uint32_t, yra::pipeline::Algorithm> algKvMap;
  const yra::pipeline::Algorithm *single = nullptr;  // the only algorithm of a multi-camera or diff-inout link
  yra::pipeline::Map<void *, yra::pipeline::Channel> chnKvMap;
  uint32_t scheduleType = ZQYRA_SDK_SCHEDULE_BY_TYPE;
  std::optional<yra::pipeline::FramePool> outQue;  // from CREATE to DELETE
  std::optional<yra::pipeline::FramePool> inQue;   // likewise, of the first link

  yra::pipeline::NamedMutex outQueLock;  // keeps a list together in the full queue
  yra::pipeline::NamedMutex inQueLock;

  // The task's alone.
  yra::pipeline::LinkStage stage = yra::pipeline::LinkStage::BeforeCreate;
  uint32_t cachedNum = 0;  // frames in pending lists

  // The task has run out of empty metabufs, and the next one that comes back is to wake it.
  std::atomic<bool> starved{false};
  yra::pipeline::Counter returns{0};     // how often some came back
  yra::pipeline::Counter activeJobs{0};  // jobs whose last worker may still touch the link

  yra::pipeline::LinkStatistics stat;
  std::atomic<bool> debugMetabuf{false};
  std::atomic<bool> debugThreadTrace{false};
};

extern "C" {

// The link is registered and its task waits for CREATE.
int ZQYRA_SDK_BaseLink_Create(const zqyra_sdk_baselink_prm_s *prm, zqyra_sdk_baselink_s **out);
// After DELETE has gone to this link and to its neighbours.
int ZQYRA_SDK_BaseLink_Destroy(zqyra_sdk_baselink_s *link);

}  // extern "C"

namespace yra::pipeline {

using Link = zqyra_sdk_baselink_s;

// From the container's thread. Algorithms are attached before frames flow; a refusal leaves the link as it was.
int ZQYRA_BaseLink_AlgAttach(Link &link, const zqyra_sdk_alg_desc_s &desc, const zqyra_sdk_alg_attach_s &attach);
// From any thread.
int ZQYRA_BaseLink_Debug(Link &link, const zqyra_sdk_debug_prm_s &request);

// ---- link_queues.cpp

void offerQueues(zqyra_sdk_link_obj_s &header);
// Copies waiting frames of the previous stage into empty metabufs, as far as there are any. True when more may wait
// and there is room for them; when there is none, the link is woken as soon as there is.
bool fetchFrames(Link &link, FrameList &frames);
zqyra_sdk_metabuf_clone_s servicesOf(Link &link);

// These from any thread.
void postProcess(Link &link, FrameList &list);
void putOut(Link &link, const FrameList &list);
// Both of the above, and with notify the next link is woken.
void ZQYRA_BaseLink_InformDataOut(Link &link, FrameList list, bool notify);
void ZQYRA_BaseLink_SendNewDataToNext(Link &link);
void ZQYRA_BaseLink_SendNewDataToSelf(Link &link);

// ---- link_schedule.cpp

void ZQYRA_BaseLink_MsgNewData(Link &link);
// Hands on the frames of the channel's pending list, unprocessed.
void passPendingFrames(Link &link, Channel &channel);

// ---- link_sync.cpp

void ZQYRA_BaseLink_SyncProcess(Link &link, const FrameList &frames);
// Hands on the frames that the instance holds.
int ZQYRA_BaseLink_FlushDataOut(Link &link, Instance &instance);

// ---- link_channels.cpp

int ZQYRA_BaseLink_MsgChlCreate(Link &link, zqyra_sdk_chl_info_s &chl);
int ZQYRA_BaseLink_MsgChlDelete(Link &link, zqyra_sdk_chl_info_s &chl);
int ZQYRA_BaseLink_MsgChlUpdate(Link &link, zqyra_sdk_chl_info_s &chl);
int ZQYRA_BaseLink_MsgChlFlush(Link &link, zqyra_sdk_chl_info_s &chl);
int ZQYRA_BaseLink_MsgChlConfig(Link &link, zqyra_sdk_chl_info_s &chl);
// 0 when an instance serves the camera, else 1.
int ZQYRA_BaseLink_MsgCheckCamera(Link &link, zqyra_sdk_chl_info_s &chl);

// ---- link_config.cpp

int ZQYRA_BaseLink_MsgConfig(Link &link, zqyra_sdk_container_cfg_s &cfg);

}  // namespace yra::pipeline
