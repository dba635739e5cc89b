// A camera program's whole road, from the library's start over a frame's outlined object to its stop, when memory runs
// out and when the chip fails.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>

#include "tests/road/failure_walk.h"
#include "tests/support/camera_program.h"

namespace {

constexpr zqyra_rect_tag kBox{{32, 40}, {111, 159}};
Frame frame = Frame(320, 240).paint(Frame::kGreen, kBox);
std::atomic<int> picturesOut;

bool start(CameraProgram &program) {
  const auto release = [](void *, zqvis_pic_v2_tag **, uint32_t count) { picturesOut -= count; };
  return program.create(YRA_SAMPLE, ZQYRA_KMT_SCHEDULE_SYNC, 2) == 0 && program.onRelease(release, nullptr) == 0 &&
         program.loadModel() == 0;
}

// A frame on which the detector fails has no objects, and one that is refused no result.
Outcome look(CameraProgram &program) {
  zqyra_kmt_result_t **results = nullptr;
  ++picturesOut;
  if (program.feed(frame.picture(1, 0), &results) != 0 || !results[0] || results[0]->obj_num == 0)
    return Outcome::refused;
  const zqyra_kmt_obj_info_t &object = results[0]->obj_ptr[0];
  if (results[0]->obj_num != 1 || object.type != Frame::kGreen || !liesAt(object.rect, kBox, 6)) return Outcome::wrong;
  return outlineOf(object) ? Outcome::arrived : Outcome::refused;
}

Outcome road() {
  CameraProgram program;
  const Outcome outcome = start(program) ? look(program) : Outcome::refused;
  return program.stop() == 0 && picturesOut.exchange(0) == 0 ? outcome : Outcome::wrong;
}

TEST(HandleRoad, SurvivesEveryFailedAllocation) {
  walkWithFailingAllocations(road);
}

TEST(HandleRoad, SurvivesEveryFailedVendorCall) {
  walkWithFailingVendorCalls(road);
}

TEST(HandleRoad, EndsInAnExitHandler) {
  static CameraProgram program;
  const auto exitWhileRunning = [] {
    atexit([] { _exit(program.stop() == 0 && picturesOut == 0 ? 0 : 1); });
    if (start(program) && look(program) == Outcome::arrived) exit(2);
    return 3;
  };
  EXPECT_EQ(exitStatusOf(exitWhileRunning), 0);
}

}  // namespace
