/*
 * Keeps the books of a byte ring whose memory belongs to the caller, under one mutex. Each byte
 * before the ring's end is free, held by the writer, readable, or held by the reader, and moves
 * through these in that order. An acquire takes bytes out of free or readable; a release passes
 * them on or gives them back. Positions are offsets and become pointers only when a block is
 * returned. The public functions run each step through change(), which hands back copies of the
 * state, so that they log after the lock is released.
 */
#include "sdk/core/utils/utils_ringbuffer.h"

#include <optional>
#include <utility>

#include "sdk/core/heap.h"
#include "sdk/core/module.h"
#include "sdk/core/osa/osa_mutex.h"

namespace {

// The place behind the last byte is the beginning again: with an end of 100, a block of 30 at 70
// leaves the position 0.
uint32_t wrapped(uint32_t position, uint32_t end) {
  return position >= end ? 0 : position;
}

// The writer's or the reader's place in the ring.
struct Side {
  uint32_t next = 0;      // where its next block starts
  uint32_t acquired = 0;  // length of the block it has; 0: none
  uint32_t released = 0;  // how far it has released
  uint32_t acquires = 0, releases = 0, cancels = 0;

  void acquire(uint32_t at, uint32_t length, uint32_t end) {
    next = wrapped(at + length, end);
    acquired = length;
    ++acquires;
  }

  // Counts what is released as passed on, the rest of the block as given back. Too long a release passes on nothing.
  void release(uint32_t length, uint32_t end, uint32_t *passedOn, uint32_t *givenBack) {
    // Without a block, a length above 0 fails this test and the next one, so nothing changes.
    if (length <= acquired) {
      acquired -= length;
      released = wrapped(released + length, end);
      *passedOn += length;
      ++releases;
    }
    if (acquired > 0) {
      // Steps back over what was not passed on, across the end if need be. In a ring of 100, a
      // block of 30 at 70 has set next to 0; releasing 10 leaves 20, and 0 - 20 + 100 gives 80,
      // which is also the new value of released.
      next = next - acquired + (acquired > next ? end : 0);
      *givenBack += acquired;
      acquired = 0;
      ++cancels;
    }
  }
};

// free, readable and the two acquired lengths add up to end, and each step has to keep that sum.
// Whatever shortens or restores end must change free by the same amount.
struct State {
  uint32_t size;
  uint32_t end;  // below size while the bytes behind it are cut off
  uint32_t free;
  uint32_t readable = 0;
  Side writer, reader;

  explicit State(uint32_t bytes) : size(bytes), end(bytes), free(bytes) {}

  // Where a block can be written.
  std::optional<uint32_t> place(uint32_t length) {
    // With nothing in use both sides start over at 0, so that a block as long as the whole ring
    // fits again.
    if (reader.acquired == 0 && free == end) {
      writer.next = writer.released = reader.next = reader.released = 0;
    } else if (writer.next < reader.released) {
      // The writer has wrapped and the reader has not, so the room ends at the first byte that the
      // reader has not released.
      if (length > reader.released - writer.next) return std::nullopt;
      return writer.next;
    }
    const uint32_t roomAtEnd = end - writer.next;
    if (length <= roomAtEnd) return writer.next;
    // The block may fill the gap exactly. writer.next then equals reader.released, as in an empty
    // ring, and free tells the two apart.
    if (length > reader.released) return std::nullopt;

    // Cuts off the bytes that are too few for the block. With size 100, the writer at 70, the
    // reader at 50 and 80 bytes free, a block of 40 does not fit into the last 30: free drops to
    // 50, end to 70, and the block starts at 0.
    free -= roomAtEnd;
    end = writer.next;
    writer.released = 0;
    // A reader that has already reached the cut goes on at 0, where the new block lies.
    reader.next = wrapped(reader.next, end);
    reader.released = wrapped(reader.released, end);
    return 0;
  }

  std::optional<uint32_t> write(uint32_t length) {
    if (writer.acquired > 0 || free == 0) return std::nullopt;
    const std::optional<uint32_t> at = place(length);
    if (!at) return std::nullopt;
    // place() may have moved the end, and the wrap has to use the new one.
    writer.acquire(*at, length, end);
    free -= length;
    return at;
  }

  std::optional<uint32_t> read(uint32_t length) {
    if (reader.acquired > 0 || readable == 0) return std::nullopt;
    // The limit is what the writer has released, not what it has acquired. If that place is not
    // ahead of the reader, the readable bytes run up to the end and go on at 0.
    const uint32_t inOnePiece = (reader.next < writer.released ? writer.released : end) - reader.next;
    if (length > inOnePiece) return std::nullopt;
    const uint32_t at = reader.next;
    reader.acquire(at, length, end);
    readable -= length;
    return at;
  }

  void releaseRead(uint32_t length) {
    reader.release(length, end, &free, &readable);
    // Only bytes before the writer are in use: the reader has left the part before the cut.
    if (end < size && end <= uint64_t{free} + writer.next) {
      // With size 100, end 70, the writer at 40 and 30 bytes free, 30 + 40 reaches the end: free
      // becomes 60 and end 100.
      free += size - end;
      end = size;
    }
  }
};

}  // namespace

struct zqyra_utils_ringbuf_s : yra::ModuleObject {
  zqyra_utils_ringbuf_s(const zqyra_utils_ringbuf_prm_s &prm, zqyra_osa_mutex_obj_s *mutex)
      : lock(mutex), base(static_cast<uint8_t *>(prm.base)), state(prm.size) {
    yra::copyName(name, prm.name);
  }

  // The states before and after.
  template <class F>
  std::pair<State, State> change(F f) {
    // Both copies are made under this lock, so they show the same step even while the other side
    // is working.
    const yra::OsaLock guard(lock);
    const State before = state;
    f(state);
    return {before, state};
  }

  zqyra_osa_mutex_obj_s *const lock;
  uint8_t *const base;
  State state;
};

namespace {

yra::Module<zqyra_utils_ringbuf_s> module("Module_RingBuf", "ZQYRA_SDK_Utils_RingBufferPrintObjName");

// Works on a copy and needs no lock. The writer's relSize is the readable bytes, the reader's the
// free ones.
void print(const zqyra_utils_ringbuf_s *ring, const State &state) {
  const yra::Where as{"ZQYRA_SDK_Utils_RingBuffer_PrintInfo", __LINE__};
  const Side &w = state.writer, &r = state.reader;
  LOG_INFO_AT(as, "\n********** RingBuf - %s Info  ***********\n", ring->name);
  LOG_INFO_AT(as, "initDone   :%s\t", "TRUE");
  LOG_INFO_AT(as, "base       :%p\t", static_cast<void *>(ring->base));
  LOG_INFO_AT(as, "totalSize  :%d\t", state.size);
  LOG_INFO_AT(as, "availSize  :%d\n", state.end);
  LOG_INFO_AT(as, "Writer -> acqPtr[%d] acqSize[%d] relPtr[%d] relSize[%d]\t", w.next, w.acquired, w.released,
              state.readable);
  LOG_INFO_AT(as, "Reader -> acqPtr[%d] acqSize[%d] relPtr[%d] relSize[%d]\t", r.next, r.acquired, r.released,
              state.free);
  LOG_INFO_AT(as, "Count   -> writer [%d, %d, %d] reader [%d, %d, %d]\n", w.acquires, w.releases, w.cancels, r.acquires,
              r.releases, r.cancels);
}

// Something else has written into the ring's state.
int reportBroken(const zqyra_utils_ringbuf_s *ring, const State &before, const State &after) {
  const yra::Where as{"ZQYRA_SDK_Utils_RingBuffer_Wcancel", __LINE__};
  LOG_INFO_AT(as, "\n----------------------------------\n");
  LOG_INFO_AT(as, "---- Error, wrAcqPtr[%d] != wrRelPtr[%d] ", after.writer.next, after.writer.released);
  LOG_INFO_AT(as, "Prev State----------- :");
  print(ring, before);
  LOG_INFO_AT(as, "Curr State----------- :");
  print(ring, after);
  LOG_INFO_AT(as, "\n----------------------------------\n");
  return FATAL_REPORT_AT(as, -1);
}

}  // namespace

int ZQYRA_SDK_Utils_RingBuffer_Init(void) {
  return module.start(YRA_HERE);
}

int ZQYRA_SDK_Utils_RingBufferDeInit(void) {
  return module.stop(YRA_HERE);
}

// A size of 0 is accepted; each Wacquire then finds nothing free and returns null.
int ZQYRA_SDK_Utils_RingBuffer_Create(zqyra_utils_ringbuf_s **out, const zqyra_utils_ringbuf_prm_s *prm) {
  if (!out || !prm || !prm->base) return FATAL_REPORT(-1);
  if (!module.requireStarted(YRA_HERE)) return -1;
  zqyra_osa_mutex_prm_s lock{};
  yra::copyName(lock.name, prm->name);
  lock.statFlag = 1;
  zqyra_osa_mutex_obj_s *mutex = nullptr;
  const int status = ZQYRA_SDK_Osa_MutexCreate(&mutex, &lock);
  LOG_INFO("******* RingBuf %s created %s! ********\n", lock.name, status == 0 ? "Success" : "Failed");
  if (status != 0) return status;

  auto *const ring = yra::heapNew<zqyra_utils_ringbuf_s>(*prm, mutex);
  // The ring would have owned the mutex, so it has to be deleted here.
  if (!ring) {
    ZQYRA_SDK_Osa_MutexDelete(mutex);
    return FATAL_REPORT(-1);
  }
  module.add(ring);
  *out = ring;
  return 0;
}

int ZQYRA_SDK_Utils_RingBuffer_Delete(zqyra_utils_ringbuf_s *ring) {
  if (!ring) return FATAL_REPORT(-1);
  bool alive = false;
  // Looks the handle up among the module's rings before anything in it is touched.
  module.each(ring, [&](zqyra_utils_ringbuf_s &) { alive = true; });
  if (!alive) {
    LOG_WARN("Invalid handle!\n");
    return 0;
  }
  module.remove(ring);
  ZQYRA_SDK_Osa_MutexDelete(ring->lock);
  LOG_INFO("******* RingBuf %s deleted ********\n", ring->name);
  yra::heapDelete(ring);
  return 0;
}

void *ZQYRA_SDK_Utils_RingBuffer_Wacquire(zqyra_utils_ringbuf_s *ring, uint32_t length) {
  if (!ring) return FATAL_REPORT(nullptr);
  std::optional<uint32_t> at;
  // The state before the step tells why it failed. Null without a message means that there are
  // free bytes, but too few in one piece.
  const State before = ring->change([&](State &state) { at = state.write(length); }).first;
  if (before.writer.acquired > 0) LOG_ERR("Pls Wait last write acquire done!\n");
  if (before.free == 0) LOG_ERR("Can't Get Free Mem!\n");
  return at ? ring->base + *at : nullptr;
}

int ZQYRA_SDK_Utils_RingBuffer_Wrelease(zqyra_utils_ringbuf_s *ring, uint32_t length) {
  if (!ring) return FATAL_REPORT(-1);
  const auto [before, after] =
      ring->change([&](State &state) { state.writer.release(length, state.end, &state.readable, &state.free); });
  // No block is left after a release, so both positions must meet, even when the length was too
  // long.
  if (after.writer.next != after.writer.released) return reportBroken(ring, before, after);
  if (length <= before.writer.acquired) return 0;
  LOG_WARN("Write len[%d] must be <= acquire len[%d]\n", length, before.writer.acquired);
  return -1;
}

void *ZQYRA_SDK_Utils_RingBuffer_Racquire(zqyra_utils_ringbuf_s *ring, uint32_t *length) {
  if (!ring || !length) return FATAL_REPORT(nullptr);
  std::optional<uint32_t> at;
  // Asks for exactly *length bytes. It stays as it was when nothing is readable or the last block
  // is still held, so 0 means that a shorter read can succeed.
  const State before = ring->change([&](State &state) { at = state.read(*length); }).first;
  if (before.reader.acquired > 0) {
    LOG_WARN("Pls wait last acquire done!\n");
  } else if (!at && before.readable > 0) {
    *length = 0;
  }
  return at ? ring->base + *at : nullptr;
}

int ZQYRA_SDK_Utils_RingBuffer_Rrelease(zqyra_utils_ringbuf_s *ring, uint32_t length) {
  if (!ring) return FATAL_REPORT(-1);
  const State before = ring->change([&](State &state) { state.releaseRead(length); }).first;
  if (length <= before.reader.acquired) return 0;
  LOG_ERR("read len[%d] must be <= acquire len[%d]\n", length, before.reader.acquired);
  return -1;
}

int ZQYRA_SDK_Utils_RingBuffer_PrintInfo(zqyra_utils_ringbuf_s *ring) {
  if (!ring) return FATAL_REPORT(-1);
  print(ring, ring->change([](State &) {}).first);
  return 1;
}
