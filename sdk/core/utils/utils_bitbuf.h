// An exchange of the caller's buffers between producers and a consumer: a producer takes an empty buffer from one of
// several queues and puts it, filled, into the full queue; the consumer returns it to the queue it came from.
//
// The 32-bit word at byte 68 of every buffer belongs to the exchange. Time-outs and the results of single takes and
// puts are those of osa_que.h.
#pragma once

#include <cstdint>

struct zqyra_sdk_debug_prm_s;

extern "C" {

typedef struct zqyra_utils_bitbuf_s zqyra_utils_bitbuf_s;

struct zqyra_utils_bitbuf_prm_s {
  uint32_t emptyQueues;
  uint32_t depth;  // of every queue
  char name[128];
  uint32_t statFlag;
};

enum : uint32_t { ZQYRA_UTILS_BITBUF_LIST_SIZE = 128 };

struct zqyra_utils_bitbuf_list_s {
  void *buffers[ZQYRA_UTILS_BITBUF_LIST_SIZE];
  uint32_t count;
};

int ZQYRA_SDK_Utils_BitBufInit(void);
int ZQYRA_SDK_Utils_BitBufDeInit(void);
int ZQYRA_SDK_Utils_BitBufCreate(zqyra_utils_bitbuf_s **out, const zqyra_utils_bitbuf_prm_s *prm);
int ZQYRA_SDK_Utils_BitBufDelete(zqyra_utils_bitbuf_s *bitbuf);

// Lists. A take without a wait gets what is there; with one it gets up to list->count buffers and waits for each.
// Afterwards the count tells how many came.
int ZQYRA_SDK_Utils_BitBufGetEmpty(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list, uint32_t queue,
                                   uint32_t timeout);
int ZQYRA_SDK_Utils_BitBufGetFull(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list, uint32_t timeout);
// When a put fails, the list keeps the buffers that are still the caller's.
int ZQYRA_SDK_Utils_BitBufPutEmpty(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list);
int ZQYRA_SDK_Utils_BitBufPutFull(zqyra_utils_bitbuf_s *bitbuf, zqyra_utils_bitbuf_list_s *list);

// Single buffers.
int ZQYRA_SDK_Utils_BitBufGetEmptyBuf(zqyra_utils_bitbuf_s *bitbuf, void **out, uint32_t queue, uint32_t timeout);
int ZQYRA_SDK_Utils_BitBufGetFullBuf(zqyra_utils_bitbuf_s *bitbuf, void **out, uint32_t timeout);
int ZQYRA_SDK_Utils_BitBufPutEmptyBuf(zqyra_utils_bitbuf_s *bitbuf, void *buffer);
int ZQYRA_SDK_Utils_BitBufPutFullBuf(zqyra_utils_bitbuf_s *bitbuf, void *buffer);
// The next buffer, which stays in its queue; null when there is none. Of the empty queues only the first ten.
void *ZQYRA_SDK_Utils_BitBufPeekEmpty(zqyra_utils_bitbuf_s *bitbuf, uint32_t queue);
void *ZQYRA_SDK_Utils_BitBufPeekFull(zqyra_utils_bitbuf_s *bitbuf);

int ZQYRA_SDK_Utils_BitBufDebug(zqyra_utils_bitbuf_s *bitbuf, zqyra_sdk_debug_prm_s *request);

}  // extern "C"
