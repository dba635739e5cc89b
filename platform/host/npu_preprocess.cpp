// The pre-processing operations of the NPU: bilinear resizes of 8-bit planes in the device view.
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

#include "platform/host/call.h"
#include "platform/host/npu.h"
#include "platform/host/plane.h"
#include "platform/novatek/novatek_api.h"

namespace nvt_host {
namespace {

// Both the answer of vendor_ai3_op_eval_preprocess and the least size that init accepts; a run
// tests the same number of bytes again.
constexpr uint32_t kWorkSize = 8192;

// Guards the map and the counter below. The resizing itself runs without it.
std::mutex mutex;
std::map<uint32_t, nvt_mem_s> operations;  // with their work buffers
uint32_t nextOperation = 0;

// Where a destination sample lies between two source samples.
struct Tap {
  uint32_t first, second;
  float weight;  // of the second one

  // Maps the centre of a destination sample into the source, hence the two halves. From 4 samples
  // to 2, at = 0 gives 0.5 * 4 / 2 - 0.5 = 0.5, so samples 0 and 1 count equally. From 2 to 4 it
  // gives -0.25, which the clamp lifts to 0 so that no weight is negative. `from` must be at least
  // 1.
  Tap(uint32_t at, uint32_t from, uint32_t to) {
    const float position = std::clamp((at + 0.5f) * from / to - 0.5f, 0.0f, from - 1.0f);
    first = static_cast<uint32_t>(position);
    // The last sample has no successor, so it serves as both.
    second = std::min(first + 1, from - 1);
    weight = position - first;
  }
  float blend(float a, float b) const { return a + (b - a) * weight; }
};

Plane planeOf(const nvt_ai_buf_s &buffer) {
  const uint32_t samples = buffer.format == NVT_PIXEL_UV8 ? 2 : 1;
  return {buffer.phys, buffer.width * samples, buffer.height, buffer.lineOffset};
}

void resize(const nvt_ai_buf_s &src, const nvt_ai_buf_s &dst) {
  const Plane from = planeOf(src), to = planeOf(dst);
  // 2 for interleaved chroma, else 1. checkPlane has turned away a width of 0, by which this would
  // divide.
  const uint32_t samples = from.width / src.width;
  for (uint32_t y = 0; y < dst.height; ++y) {
    const Tap rows(y, src.height, dst.height);
    const uint8_t *const upper = from.row(rows.first), *const lower = from.row(rows.second);
    for (uint32_t x = 0; x < dst.width; ++x) {
      const Tap columns(x, src.width, dst.width);
      for (uint32_t s = 0; s < samples; ++s) {
        const uint32_t left = columns.first * samples + s, right = columns.second * samples + s;
        // Blends along x in both rows, then between the rows. The neighbours are `samples` bytes
        // apart, so U never mixes with V.
        const float value =
            rows.blend(columns.blend(upper[left], upper[right]), columns.blend(lower[left], lower[right]));
        // The cast cuts off the fraction, so the added half rounds to the nearest: 99.6 becomes
        // 100.
        to.row(y)[x * samples + s] = static_cast<uint8_t>(value + 0.5f);
      }
    }
  }
}

// The lower bounds come first and keep the divisions from a zero. The quotients are whole numbers:
// 514 to 4 counts as 128 and passes, 516 to 4 counts as 129 and does not.
bool isInReach(uint32_t from, uint32_t to) {
  return from >= 2 && to >= 2 && from <= 4096 && to <= 4096 && from % 2 == 0 && to % 2 == 0 && from / to <= 128 &&
         to / from <= 128;
}

// Both planes are held against the source's format, so a pair of different formats is refused too.
int checkPlane(const char *function, const nvt_ai_buf_s &src, const nvt_ai_buf_s &dst) {
  for (const nvt_ai_buf_s *plane : {&src, &dst}) {
    if (plane->signature != NVT_AI_BUF_SIGNATURE || plane->format != src.format || !planeOf(*plane)) {
      return refuse(function, "a plane of format 0x%x lies outside platform memory or has no signature", plane->format);
    }
  }
  return 0;
}

}  // namespace

uint32_t operationsOpen() {
  std::lock_guard<std::mutex> guard(mutex);
  return static_cast<uint32_t>(operations.size());
}

}  // namespace nvt_host

using namespace nvt_host;

int vendor_ai3_op_eval_preprocess(nvt_ai_op_mem_s *need) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  need->work.size = kWorkSize;
  return 0;
}

int vendor_ai3_op_init_preprocess(uint32_t *op, const nvt_ai_op_mem_s *memory) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  if (memory->work.size < kWorkSize || !deviceView(memory->work.phys, kWorkSize)) {
    return refuse(__func__, "the work buffer is missing or too small");
  }
  std::lock_guard<std::mutex> guard(mutex);
  *op = nextOperation++;
  // Keeps only the description of the buffer. The memory stays the caller's and has to last as
  // long as the operation is used.
  operations[*op] = memory->work;
  return 0;
}

int vendor_ai3_op_uninit_preprocess(uint32_t op) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  std::lock_guard<std::mutex> guard(mutex);
  // erase answers how many entries went, so closing a handle twice is refused the second time.
  return operations.erase(op) == 1 ? 0 : refuse(__func__, "operation %u", op);
}

int vendor_ai3_op_do_preprocess(uint32_t op, const nvt_ai_op_picture_s *src, const nvt_ai_op_picture_s *dst,
                                const nvt_ai_op_param_s *param) {
  const Call call(__func__, Service::Npu);
  if (call.fault) return call.fault;
  {
    // The lock covers the lookup alone. The buffer is tested again because it may have been freed
    // since init.
    std::lock_guard<std::mutex> guard(mutex);
    const auto open = operations.find(op);
    if (open == operations.end() || !deviceView(open->second.phys, kWorkSize)) {
      return refuse(__func__, "operation %u is not open or has lost its work buffer", op);
    }
  }
  const nvt_ai_buf_s &from = src->planes[0], &to = dst->planes[0];
  if (!isInReach(from.width, to.width) || !isInReach(from.height, to.height) || param->width != to.width ||
      param->height != to.height) {
    return refuse(__func__, "%u x %u to %u x %u", from.width, from.height, to.width, to.height);
  }
  // The source's signature decides whether there is a second plane; checkPlane then demands one of
  // the destination as well.
  const int planes = src->planes[1].signature == NVT_AI_BUF_SIGNATURE ? 2 : 1;
  // All planes are tested before the first is written, so a refusal leaves the destination as it
  // was.
  for (int i = 0; i < planes; ++i) {
    if (const int failure = checkPlane(__func__, src->planes[i], dst->planes[i])) return failure;
  }
  for (int i = 0; i < planes; ++i) resize(src->planes[i], dst->planes[i]);
  return 0;
}
