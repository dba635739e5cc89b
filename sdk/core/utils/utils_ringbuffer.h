// Hands byte blocks of any length from one writer to one reader through memory of the caller's, without a copy. A block
// lies in one piece: when it does not fit before the end of the memory, it starts at the beginning.
//
// One thread may write while another reads. Each has at most one block acquired at a time.
#pragma once

#include <cstdint>

extern "C" {

typedef struct zqyra_utils_ringbuf_s zqyra_utils_ringbuf_s;

struct zqyra_utils_ringbuf_prm_s {
  void *base;  // must outlive the ring
  uint32_t size;
  char name[128];
};

int ZQYRA_SDK_Utils_RingBuffer_Init(void);
int ZQYRA_SDK_Utils_RingBufferDeInit(void);
int ZQYRA_SDK_Utils_RingBuffer_Create(zqyra_utils_ringbuf_s **out, const zqyra_utils_ringbuf_prm_s *prm);
int ZQYRA_SDK_Utils_RingBuffer_Delete(zqyra_utils_ringbuf_s *ring);

// A block to write; null when there is no room for it in one piece.
void *ZQYRA_SDK_Utils_RingBuffer_Wacquire(zqyra_utils_ringbuf_s *ring, uint32_t length);
// Passes the first bytes of the block to the reader and gives the rest back. -1, and all is given back, when length is
// more than was acquired.
int ZQYRA_SDK_Utils_RingBuffer_Wrelease(zqyra_utils_ringbuf_s *ring, uint32_t length);

// A block to read; null when there is nothing, or, with *length set to 0, when less than *length lies in one piece.
void *ZQYRA_SDK_Utils_RingBuffer_Racquire(zqyra_utils_ringbuf_s *ring, uint32_t *length);
// Consumes the first bytes of the block; the rest will be read again. -1 as above.
int ZQYRA_SDK_Utils_RingBuffer_Rrelease(zqyra_utils_ringbuf_s *ring, uint32_t length);

// Logs the state. Returns 1.
int ZQYRA_SDK_Utils_RingBuffer_PrintInfo(zqyra_utils_ringbuf_s *ring);

}  // extern "C"
