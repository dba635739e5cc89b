#include "sdk/core/utils/utils_bitbuf.h"

#include <algorithm>
#include <cstdio>

#include "sdk/core/core.h"
#include "sdk/core/heap.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_que.h"
#include "sdk/core/osa/osa_time.h"

namespace {

constexpr size_t kHomeOffset = 68;
constexpr uint32_t kPeekableQueues = 10;

struct QueueDeleter {
  void operator()(zqyra_osa_que_obj_s *queue) const { ZQYRA_SDK_Osa_QueDelete(queue); }
};
using Queue = std::unique_ptr<zqyra_osa_que_obj_s, QueueDeleter>;

// The empty queue that a buffer was taken from last.
uint32_t &homeOf(void *buffer) {
  return *reinterpret_cast<uint32_t *>(static_cast<uint8_t *>(buffer) + kHomeOffset);
}

}  // namespace

struct zqyra_utils_bitbuf_s : yra::ModuleObject {
  std::vector<Queue> empty;
  Queue full;
};

namespace {

yra::Module<zqyra_utils_bitbuf_s> module("Module_BitBuf", "ZQYRA_SDK_Utils_BitBufPrintObjName");

Queue makeQueue(const zqyra_utils_bitbuf_prm_s &prm, const char *kind) {
  zqyra_osa_que_prm_s quePrm{};
  quePrm.maxLen = prm.depth;
  quePrm.statFlag = prm.statFlag;
  snprintf(quePrm.name, sizeof quePrm.name, "%.127s_%s", prm.name, kind);
  zqyra_osa_que_obj_s *queue = nullptr;
  ZQYRA_SDK_Osa_QueCreate(&queue, &quePrm);
  return Queue(queue);
}

bool makeQueues(zqyra_utils_bitbuf_s &bitbuf, const zqyra_utils_bitbuf_prm_s &prm) {
  for (uint32_t i = 0; i < prm.emptyQueues; ++i) {
    char kind[24];
    snprintf(kind, sizeof kind, "emptyQ%2d", i);
    bitbuf.empty.push_back(makeQueue(prm, kind));
    if (!bitbuf.empty.back()) return false;
  }
  bitbuf.full = makeQueue(prm, "fullQ");
  return bitbuf.full != nullptr;
}

int take(const Queue &queue, void **out, uint32_t timeout) {
  uint64_t value = 0;
  const int status = ZQYRA_SDK_Osa_QueGet(queue.get(), &value, timeout);
  *out = status == 0 ? reinterpret_cast<void *>(value) : nullptr;
  return status;
}

int put(const Queue &queue, void *buffer) {
  return ZQYRA_SDK_Osa_QuePut(queue.get(), reinterpret_cast<uint64_t>(buffer), yra::kNoWait);
}

bool takeList(const Queue &queue, zqyra_utils_bitbuf_list_s &list, uint32_t timeout) {
  const uint32_t wanted = timeout == yra::kNoWait ? uint32_t{ZQYRA_UTILS_BITBUF_LIST_SIZE} : list.count;
  if (wanted > ZQYRA_UTILS_BITBUF_LIST_SIZE) return false;
  list.count = 0;
  while (list.count < wanted && take(queue, &list.buffers[list.count], timeout) == 0) ++list.count;
  return true;
}

// queueOf tells where a buffer goes.
template <class F>
bool putList(zqyra_utils_bitbuf_list_s &list, F queueOf) {
  void **const end = list.buffers + list.count;
  void **const refused =
      std::find_if(list.buffers, end, [&](void *buffer) { return put(queueOf(buffer), buffer) != 0; });
  if (refused == end) return true;
  list.count = std::copy(refused, end, list.buffers) - list.buffers;
  return false;
}

void *peek(const Queue &queue) {
  uint64_t value = 0;
  return ZQYRA_SDK_Osa_QuePeek(queue.get(), &value) == 0 ? reinterpret_cast<void *>(value) : nullptr;
}

bool hasHome(const zqyra_utils_bitbuf_s &bitbuf, void *buffer) {
  return buffer && homeOf(buffer) < bitbuf.empty.size();
}

// Nothing is counted that could be reset or shown.
void reportObjects(const zqyra_utils_bitbuf_s *one, const char *function, bool numbered) {
  uint32_t objects = 0;
  module.each(one, [&](const zqyra_utils_bitbuf_s &) { ++objects; });
  for (uint32_t i = 0; i < objects; ++i) {
    if (numbered) printf("%d ", i);
    LOG_WARN_AT((yra::Where{function, __LINE__}), "FIXME Support later...\n");
  }
}

}  // namespace

int ZQYRA_SDK_Utils_BitBufInit(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Utils_BitBufDeInit(void) {
  return module.stop(YRA_HERE);
}

int ZQYRA_SDK_Utils_BitBufCreate(zqyra_utils_bitbuf_s **out, const zqyra_utils_bitbuf_prm_s *prm) try {
  if (!out || !prm) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  yra::HeapPtr<zqyra_utils_bitbuf_s> bitbuf(yra::heapNew<zqyra_utils_bitbuf_s>());
  if (!bitbuf || !makeQueues(*bitbuf, *prm)) return FATAL_REPORT(-1);
  yra::copyName(bitbuf->name, prm->name);
  module.add(bitbuf.get());
  *out = bitbuf.release();
  return 0;
} catch (const std::bad_alloc &) {
  return FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_BitBufDelete(zqyra_utils_bitbuf_s *bitbuf) {
  if (!bitbuf) return FATAL_REPORT(-1);
  module.remove(bitbuf);
  yra::heapDelete(bitbuf);
  return 0;
}

int ZQYRA_SDK_Utils_BitBufGetEmpty(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list, uint32_t queue,
                                   uint32_t timeout) {
  if (!bitbuf || !list || queue >= bitbuf->empty.size()) return FATAL_REPORT(-1);
  if (!takeList(bitbuf->empty[queue], *list, timeout)) return FATAL_REPORT(-1);
  for (uint32_t i = 0; i < list->count; ++i) homeOf(list->buffers[i]) = queue;
  return 0;
}

int ZQYRA_SDK_Utils_BitBufGetFull(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list, uint32_t timeout) {
  if (!bitbuf || !list || !takeList(bitbuf->full, *list, timeout)) return FATAL_REPORT(-1);
  return 0;
}

int ZQYRA_SDK_Utils_BitBufPutEmpty(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list) {
  if (!bitbuf || !list || list->count > ZQYRA_UTILS_BITBUF_LIST_SIZE) return FATAL_REPORT(-1);
  const bool allKnown =
      std::all_of(list->buffers, list->buffers + list->count, [&](void *buffer) { return hasHome(*bitbuf, buffer); });
  const auto home = [&](void *buffer) -> const Queue & { return bitbuf->empty[homeOf(buffer)]; };
  return allKnown && putList(*list, home) ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_BitBufPutFull(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list) {
  if (!bitbuf || !list || list->count > ZQYRA_UTILS_BITBUF_LIST_SIZE) return FATAL_REPORT(-1);
  const auto full = [&](void *) -> const Queue & { return bitbuf->full; };
  return putList(*list, full) ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_BitBufGetEmptyBuf(zqyra_utils_bitbuf_s *bitbuf, void **out, uint32_t queue, uint32_t timeout) {
  if (!bitbuf || !out || queue >= bitbuf->empty.size()) return FATAL_REPORT(-1);
  const int status = take(bitbuf->empty[queue], out, timeout);
  if (status == 0) homeOf(*out) = queue;
  return status;
}

int ZQYRA_SDK_Utils_BitBufGetFullBuf(zqyra_utils_bitbuf_s *bitbuf, void **out, uint32_t timeout) {
  if (!bitbuf || !out) return FATAL_REPORT(-1);
  return take(bitbuf->full, out, timeout);
}

int ZQYRA_SDK_Utils_BitBufPutEmptyBuf(zqyra_utils_bitbuf_s *bitbuf, void *buffer) {
  if (!bitbuf || !hasHome(*bitbuf, buffer)) return FATAL_REPORT(-1);
  return put(bitbuf->empty[homeOf(buffer)], buffer) == 0 ? 0 : FATAL_REPORT(-1);
}

int ZQYRA_SDK_Utils_BitBufPutFullBuf(zqyra_utils_bitbuf_s *bitbuf, void *buffer) {
  if (!bitbuf || !buffer) return FATAL_REPORT(-1);
  const int status = put(bitbuf->full, buffer);
  if (status != 0) {
    LOG_ERR("%llu: %s()failed !!!\n", static_cast<unsigned long long>(ZQYRA_SDK_Osa_GetCurMsTime64()), __func__);
  }
  return status;
}

void *ZQYRA_SDK_Utils_BitBufPeekEmpty(zqyra_utils_bitbuf_s *bitbuf, uint32_t queue) {
  if (!bitbuf || queue >= kPeekableQueues || queue >= bitbuf->empty.size()) return FATAL_REPORT(nullptr);
  return peek(bitbuf->empty[queue]);
}

void *ZQYRA_SDK_Utils_BitBufPeekFull(zqyra_utils_bitbuf_s *bitbuf) {
  return bitbuf ? peek(bitbuf->full) : FATAL_REPORT(nullptr);
}

int ZQYRA_SDK_Utils_BitBufDebug(zqyra_utils_bitbuf_s *bitbuf, zqyra_sdk_debug_prm_s *request) {
  if (!request) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  switch (request->cmd) {
    case ZQYRA_SDK_DEBUG_SET_FLAG:
      LOG_TABLE("Total framBuf Obj cnt:%d\n", module.count());
      break;
    case ZQYRA_SDK_DEBUG_RESET:
      LOG_INFO_AT((yra::Where{"ZQYRA_SDK_Utils_BitBufDebugReset", __LINE__}), "BitBuf cnt:%d\n", module.count());
      reportObjects(bitbuf, "ZQYRA_SDK_Utils_BitBufDebugResetObj", false);
      break;
    case ZQYRA_SDK_DEBUG_PRINT:
      LOG_INFO_AT((yra::Where{"ZQYRA_SDK_Utils_BitBufDebugPrint", __LINE__}), "BitBuf cnt:%d\n", module.count());
      reportObjects(bitbuf, "ZQYRA_SDK_Utils_BitBufDebugPrintObj", !bitbuf);
      break;
    default:
      LOG_ERR("Invalid cmd:0x%x\n", request->cmd);
  }
  return 0;
}
