// The steps that the sets for a camera's algorithms share.
#pragma once

#include <optional>

#include "sdk/handle/cameras.h"

namespace yra::opu {

// Payloads for the algorithms of one camera, sent in one go. Its lines are logged in the name of the handler.
class CameraRequest {
 public:
  // Gives the camera a channel if it has none, and that lasts.
  CameraRequest(Obj &obj, uint32_t camera, Where where);

  // False when there is no place for the camera; nothing else may be called then.
  explicit operator bool() const { return channel_; }
  Channel &channel() const { return *channel_; }
  bool isOn(AlgId id) const { return obj_.algorithms().isOn(id); }

  // 0 when the algorithm has an instance for the camera.
  int instanceStatus(AlgId id) const;
  // Both make it: among the camera's other instances, or by itself.
  int create(AlgId id) const;
  int createAlone(AlgId id) const;
  // -91 when it is not there.
  int expectInstance(AlgId id) const;

  void add(AlgId id, void *payload) { request_->add(id, camera_, payload); }
  bool empty() const { return request_->empty(); }
  int send() { return request_->config(); }
  int sendAlone(AlgId id, void *payload) const;

 private:
  Obj &obj_;
  const uint32_t camera_;
  const Where where_;
  Channel *const channel_;
  std::optional<ChannelRequest> request_;
};

// What must happen before a payload can go to a camera's instance: nothing, or create() or createAlone() if it is
// missing.
enum class Before { kNothing, kCreateIfMissing, kCreateAlone };

struct Delivery {
  bool sent;   // else there was a failure before, or the algorithm is off
  int status;  // of the container or that failure
};

// The whole way of one payload to one algorithm.
Delivery deliver(Obj &obj, uint32_t camera, AlgId id, Before before, void *payload, Where where);

// The zeroed block of 128 bytes in which many commands carry their values. The first field is its size.
template <class Fields>
struct SubRecord : Fields {
  SubRecord(const Fields &fields) : Fields(fields) {}
  uint8_t reserved[128 - sizeof(Fields)] = {};
};

// What the area-occupancy algorithm takes in place of an AlgControl.
struct FaoaControl {
  uint32_t cmd;
  uint32_t reserved;
  const void *param;
  uint64_t kind;
};

// Writes into the camera's node of kept sets, if the handle has any yet.
template <class Keep>
int keepSet(Obj &obj, uint32_t camera, Where where, Keep keep) {
  if (!obj.pools || obj.pools->keptSets.withNew(camera, keep)) return 0;
  return OPU_FAIL_AT(where, kFailed, "malloc for channel info rbtree node failed");
}

}  // namespace yra::opu
