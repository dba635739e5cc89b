// A metadata buffer ("metabuf") carries one frame through the pipeline: whose it is, the pictures, and the results that
// the algorithms append. Metabufs travel in lists, and rest in queue sets: empty queues and one full queue.
#pragma once

#include <cstddef>
#include <cstdint>

enum : uint32_t {
  ZQYRA_SDK_METABUF_MAX_BUFS = 16,  // in a list
  ZQYRA_SDK_METABUF_MAX_DATA = 32,  // data entries of a frame
  ZQYRA_SDK_NO_CAMERA = 0xFFFFFFFF,
};

// The types of data entries that the library itself reads or writes.
enum zqyra_sdk_data_type_e : uint32_t {
  ZQYRA_SDK_DATA_NONE = 0,
  ZQYRA_SDK_DATA_FRAME = 1,  // begins with a zqyra_pic_tag
  ZQYRA_SDK_DATA_PRIVATE = 13,
  ZQYRA_SDK_DATA_REGION_FILTER = 55,  // zqyra_sdk_region_table_s
  ZQYRA_SDK_DATA_OD_YRA_CNN = 61,     // zqyra_sdk_od_yra_cnn_result_s
  ZQYRA_SDK_DATA_OT_YRA_CNN = 62,
  ZQYRA_SDK_DATA_FRAME_V2 = 63,     // zqvis_pic_v2_tag
  ZQYRA_SDK_DATA_ALG_COMMON = 131,  // zqyra_opu_alg_comm_s
};

extern "C" {

struct zqyra_sdk_metabuf_data_s {
  uint32_t type;
  uint32_t borrowed;  // 1: another metabuf owns the data
  void *pData;
  void *releaseCtx;
  // Called when the frame has left the container, after the out-data callback. May be null.
  void (*release)(uint32_t type, void *pData, void *releaseCtx);
};

// When the frame passed each stage on its way to one data entry, in milliseconds of ZQYRA_SDK_Osa_GetCurMsTime.
struct zqyra_sdk_metabuf_time_s {
  uint32_t valid;
  uint32_t recv;                    // Putdata was called
  uint32_t Frame_In, Frame_out;     // the first link's in queue
  uint32_t ChList_in, ChlList_out;  // the channel's pending list
  uint32_t Pool_in, Pool_Out;       // the thread pool's queue
  uint32_t Alg_In, Alg_Out;         // the algorithm
  uint32_t bath, bath_idx;          // the size of its batch, and the frame's batchId
  uint32_t Out_In, Out_out;         // the link's out queue
  uint32_t Cb_Out;                  // the out-data callback
  uint32_t reserved0;
  uint32_t algTime;                // as the algorithm itself reports it,
  uint32_t algCount, algCountAlt;  // for so many frames; the first that is not 0 holds
  uint32_t reserved1[9];
};
static_assert(sizeof(zqyra_sdk_metabuf_time_s) == 28 * 4);

struct zqyra_sdk_metabuf_s {
  zqyra_sdk_metabuf_s *nextPending;  // in its channel's list, inside a link
  void *chnHandle;
  uint32_t frameId;
  uint32_t cameraId;
  uint32_t batchId;  // a multi-camera link keeps frames apart that differ in it; 0 goes with any
  uint32_t validImgNum;
  uint32_t cloned;  // 1: made by an algorithm, and not counted by the container
  uint32_t emptyQueIdx;
  uint32_t serial;     // how many frames of its channel went into the container before it
  uint64_t algMaskLo;  // bit n set: algorithm n skips this frame
  uint32_t numData;
  uint32_t timed;  // 1: the timing blocks are in use; else they are all 0, and are neither copied nor cleared
  zqyra_sdk_metabuf_data_s data[ZQYRA_SDK_METABUF_MAX_DATA];
  uint64_t algMaskHi[3];  // algorithms 64 to 255
  zqyra_sdk_metabuf_time_s time[ZQYRA_SDK_METABUF_MAX_DATA];
};

struct zqyra_sdk_metabuf_list_s {
  zqyra_sdk_metabuf_s *bufs[ZQYRA_SDK_METABUF_MAX_BUFS];
  uint32_t numBufs;  // of a get: how many are wanted, and afterwards how many came

  zqyra_sdk_metabuf_s *const *begin() const { return bufs; }
  zqyra_sdk_metabuf_s *const *end() const { return bufs + numBufs; }
};

// What an algorithm reports of its own time.
struct zqyra_sdk_alg_time_s {
  uint32_t valid;  // the frame is timed
  uint32_t algTime;
  uint32_t algCount;
  uint32_t algCountAlt;
};

typedef struct zqyra_sdk_metabuf_que_s zqyra_sdk_metabuf_que_s;

struct zqyra_sdk_metabuf_que_prm_s {
  uint32_t emptyQueCnt;
  uint32_t capacity;  // of every queue
  char name[128];
  uint32_t queFlag;
};

// Counted. The last stop answers -1 while a queue set lives.
int ZQYRA_SDK_Utils_MetaBufInit(void);
int ZQYRA_SDK_Utils_MetaBufDeInit(void);

// A queue set serves any threads at once. It starts without metabufs, and those that are put in stay the caller's.
int ZQYRA_SDK_Utils_MetaBufCreate(zqyra_sdk_metabuf_que_s **out, const zqyra_sdk_metabuf_que_prm_s *prm);
int ZQYRA_SDK_Utils_MetaBufDelete(zqyra_sdk_metabuf_que_s *set);

enum : uint32_t { ZQYRA_SDK_METABUF_FULL_QUE = 0, ZQYRA_SDK_METABUF_EMPTY_QUE = 1 };
uint32_t ZQYRA_SDK_Utils_MetaBufGetQueCount(zqyra_sdk_metabuf_que_s *set, uint32_t which);
uint32_t ZQYRA_SDK_Utils_MetaBufGetEmptyQueMaxLen(zqyra_sdk_metabuf_que_s *set);

// The time-out, in milliseconds, holds for each metabuf. A list that comes back shorter than asked for is no failure.
int ZQYRA_SDK_Utils_MetaBufGetEmpty(zqyra_sdk_metabuf_que_s *set, zqyra_sdk_metabuf_list_s *list, uint32_t emptyQueIdx,
                                    uint32_t timeout);
int ZQYRA_SDK_Utils_MetaBufGetEmptyBuf(zqyra_sdk_metabuf_que_s *set, zqyra_sdk_metabuf_s **out, uint32_t emptyQueIdx,
                                       uint32_t timeout);
int ZQYRA_SDK_Utils_MetaBufGetFull(zqyra_sdk_metabuf_que_s *set, zqyra_sdk_metabuf_list_s *list, uint32_t timeout);
// Puts never wait. An empty metabuf goes to the queue that it came from.
int ZQYRA_SDK_Utils_MetaBufPutEmpty(zqyra_sdk_metabuf_que_s *set, const zqyra_sdk_metabuf_list_s *list);
int ZQYRA_SDK_Utils_MetaBufPutEmptyBuf(zqyra_sdk_metabuf_que_s *set, zqyra_sdk_metabuf_s *buf);
int ZQYRA_SDK_Utils_MetaBufPutFull(zqyra_sdk_metabuf_que_s *set, const zqyra_sdk_metabuf_list_s *list);

int ZQYRA_SDK_Utils_MetaBufAddAlgTime(zqyra_sdk_metabuf_s *buf, uint32_t entry, const zqyra_sdk_alg_time_s *time);

// Never null: "none" for a type without a name.
const char *ZQYRA_SDK_Utils_MetaBufDebug_GetAlgName(uint32_t type);

}  // extern "C"

namespace yra::pipeline {

using Frame = zqyra_sdk_metabuf_s;
using FrameList = zqyra_sdk_metabuf_list_s;

inline FrameList listOf(Frame *frame) {
  return {{frame}, 1};
}

inline void append(FrameList &list, Frame *frame) {
  list.bufs[list.numBufs++] = frame;
}

// Word 0 to 3 of the skip mask.
inline uint64_t maskWord(const Frame &frame, uint32_t word) {
  return word == 0 ? frame.algMaskLo : frame.algMaskHi[word - 1];
}

inline bool skips(const Frame &frame, uint32_t algId) {
  return algId < 256 && (maskWord(frame, algId / 64) >> (algId % 64) & 1) != 0;
}

// The data of the first entry of that type, or null.
void *findData(const Frame &frame, uint32_t type);

// Copies into an empty metabuf; the timing blocks only when the copy is to be timed.
void copyFrame(const Frame &from, Frame &to, bool timed);
// Calls the release functions of the entries that the frame owns.
void releaseData(Frame &frame);
void clearFrame(Frame &frame);

}  // namespace yra::pipeline
