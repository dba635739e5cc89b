// Several threads feed while channels are added, flushed and deleted, instances made anew and the tables printed.
// YRA_STRESS_FRAMES sets the number of frames for each kind of pipeline.
#include <array>
#include <random>

#include "sdk/core/env.h"
#include "sdk/pipeline/debug_request.h"
#include "sdk/pipeline/pipeline_debug.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {
namespace {

constexpr uint32_t kCameras = 3;

// The place in the list gives the algorithm's number: {kParallel, 0, 1} in second place is
// algorithm 2, which follows algorithm 1.
struct Stage {
  uint32_t linkmode;
  uint32_t runmode = 0;
  uint32_t prevId = 0;
};

// With byInstance a channel opens empty and gets its instances one by one afterwards.
struct Shape {
  const char *name;
  std::vector<Stage> stages;  // of algorithms 1, 2, ...
  bool instBusy = false;
  bool byInstance = false;
};

const Shape kShapes[] = {
    {"Single", {{kSingle}}},
    {"Chains", {{kParallel}, {kParallel, 0, 1}, {kParallel}, {kSingle}}},
    {"NoOrder", {{kParallel, ZQYRA_SDK_RUNMODE_NO_ORDER}, {kParallel, ZQYRA_SDK_RUNMODE_NEW_LINK}}},
    {"MultiCam", {{kSingle, kMultiCam}, {kSingle}}},
    {"DiffInout", {{kSingle}, {kSingle, kDiffInout}, {kSingle, kDiffInout}}},
    {"MultiCamDiffInout", {{kSingle, kMultiCam | kDiffInout}}},
    {"ByInstance", {{kParallel}, {kParallel, 0, 1}}, false, true},
    {"BusyChains", {{kParallel}, {kParallel, 0, 1}}, true},
    {"BusyMultiCam", {{kSingle, kMultiCam}, {kSingle}}, true},
    {"BusyByInstance", {{kParallel}, {kParallel, 0, 1}}, true, true},
};

// One feeder numbers the frames that the container has accepted.
struct Stream {
  // Its feeder alone changes this; the test reads it after that thread has been joined.
  uint32_t accepted = 0;
  uint32_t arrived = 0;
  // Starts at -1 and signed, so that frame 0 counts as later than nothing.
  std::array<int64_t, kCameras> lastOfCamera{-1, -1, -1};
  std::vector<bool> seen;
  void *lastInstance = nullptr;  // of the last algorithm, if the channel came with one
  bool bound = false;            // that instance has a list of cameras, which its successors inherit
};

// The address of a Stream serves as the channel handle, and check() turns it back into the stream.
// The streams must therefore stay in place until the container is destroyed.
class Stress : public Pipeline, public testing::WithParamInterface<Shape> {
 protected:
  void build() {
    init.instBusy = GetParam().instBusy;
    init.batchSize = 5;
    init.minSize = 2;
    uint32_t algId = 0;
    for (const Stage &stage : GetParam().stages) {
      ASSERT_EQ(attach(++algId, stage.linkmode, stage.runmode, stage.prevId), 0);
      // Only a diff-inout link lets a script keep frames back; the others get one that fails now
      // and then.
      scripts[algId].onProcess = stage.runmode & kDiffInout ? delayByOne : misbehave;
      // Each camera then has an instance with its own delay, so frames of different cameras may
      // change places.
      if (stage.runmode == (kMultiCam | kDiffInout)) keepsCamerasApart_ = true;
    }
    // A busy instance holds up its own camera while the others go on.
    keepsCamerasApart_ |= GetParam().instBusy;
    onOutput = [this](Frame &frame) { check(frame); };
  }

  void open(Stream &stream) {
    std::vector<Wanted> wanted;
    for (uint32_t algId = 1; algId <= GetParam().stages.size() && !GetParam().byInstance; ++algId) {
      // A multi-camera stage asks for one instance per camera, any other for a single one without
      // a camera. MultiCam thus makes 3 + 1 requests.
      const bool each = GetParam().stages[algId - 1].runmode & kMultiCam;
      for (uint32_t camera = 0; camera < (each ? kCameras : 1); ++camera)
        wanted.push_back({algId, each ? camera : kNone});
    }
    ASSERT_EQ(addChannel(wanted, &stream), 0);
    // Requests go by rising algorithm number, so the last handle belongs to the last algorithm. By
    // instance there are none, and remakeInstance then does nothing.
    stream.lastInstance = handles.empty() ? nullptr : handles.back();
    stream.bound = false;
    if (!GetParam().byInstance) return;
    // Algorithm 2 has one instance for the three cameras, while algorithm 1 has one for camera 0
    // and another for 1 and 2.
    ASSERT_TRUE(addInstance(2, {0, 1, 2}, &stream) && addInstance(1, {0}, &stream) && addInstance(1, {1, 2}, &stream));
  }

  void feed(Stream &stream, uint32_t total, uint32_t seed) {
    std::mt19937 random(seed);
    while (stream.accepted < total) {
      std::vector<zqyra_sdk_frame_desc_s> group(1 + random() % 20);
      for (uint32_t i = 0; i < group.size(); ++i) {
        // Counted from what was accepted, so a refused group gives its ids to the next try and no
        // gap arises.
        group[i].frameId = stream.accepted + i;
        group[i].cameraId = random() % kCameras;
        // Changes every seven frames: 0 to 6 have batch id 0, 7 to 13 have 1.
        group[i].batchId = group[i].frameId / 7;
        group[i].numData = 1;
        // A frame that skips a delaying algorithm overtakes by design, so only the others are skipped.
        if (random() % 16 == 0 && !(GetParam().stages[0].runmode & kDiffInout)) group[i].algMaskLo = 1 << 1;
      }
      if (put(group, &stream) == 0) {
        // The last group is not shortened, so a stream may end up to 19 frames above the total.
        stream.accepted += group.size();
      } else {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));  // The channel is away.
      }
    }
  }

  // From then on its link schedules by instance.
  void remakeInstance(Stream &stream) {
    if (!stream.lastInstance || (GetParam().stages.back().runmode & kMultiCam)) return;
    const auto algId = static_cast<uint32_t>(GetParam().stages.size());
    zqyra_sdk_container_cfg_s cfg{sizeof cfg, ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL, {}};
    uint32_t cameras[kCameras] = {0, 1, 2};
    zqyra_sdk_cfg_bind_camera_s bind{&stream, nullptr, cameras, kCameras, algId, 1};
    // The first remake gives the list of cameras and later ones inherit it. The exchange sets
    // `bound` in either case; a diff-inout algorithm gets no list.
    const bool needsCameras = !std::exchange(stream.bound, true) && !(GetParam().stages.back().runmode & kDiffInout);
    cfg.addAlgChl = {
        &stream, &scripts.at(algId), stream.lastInstance, needsCameras ? &bind : nullptr, nullptr, algId, 0, nullptr,
        1};
    EXPECT_EQ(container->Config(container, &cfg), 0);
    // The old handle went in with the request and the new one comes back in the same field, for
    // the next remake to replace.
    stream.lastInstance = cfg.addAlgChl.handle;
  }

  void disturb(Stream &stream, uint32_t choice) {
    if (choice == 0) {
      EXPECT_EQ(flushChannel(&stream), 0);
    } else if (choice == 1) {
      EXPECT_EQ(deleteChannel(&stream), 0);
      // The ids run on in the reopened channel, so frames from before the deletion must not turn
      // up after new ones.
      open(stream);
    } else if (choice == 2) {
      remakeInstance(stream);
    } else if (GetParam().stages[0].runmode & kMultiCam) {
      // Choices 3, 4 and 5 name cameras 0, 1 and 2; without a multi-camera first stage they do
      // nothing.
      EXPECT_EQ(update({{1, choice % kCameras}}, &stream), 0);
    }
  }

  static void printTables(uint32_t round) {
    for (uint32_t report : {yra::pipeline::kChannels, yra::pipeline::kCommands, yra::pipeline::kToggleTiming}) {
      const zqyra_sdk_debug_prm_s print{ZQYRA_SDK_DEBUG_PRINT, &report, 1, 0, 0, nullptr, "/dev/null"};
      EXPECT_EQ(ZQYRA_SDK_Container_Debug(&print), 0);
    }
    // Alternates between 0 and 1, so the flag keeps changing while jobs run.
    uint32_t marks = round % 2;
    const zqyra_sdk_debug_prm_s set{ZQYRA_SDK_DEBUG_SET_FLAG, &marks, 1, 0, 0, nullptr, nullptr};
    EXPECT_EQ(ZQYRA_SDK_Container_Debug(&set), 0);
  }

 private:
  // Relies on lists of one frame. The first call keeps frame A and gives out nothing; the second
  // keeps B and gives out A. The one left over comes back through flush.
  static int delayByOne(Instance &instance, FrameList &list, Services) {
    instance.held.push_back(list.bufs[0]);
    list.numBufs = 0;
    if (instance.held.size() == 1) return 0;
    yra::pipeline::append(list, instance.held.front());
    instance.held.erase(instance.held.begin());
    return 0;
  }

  static int misbehave(Instance &, FrameList &list, Services) {
    // Only the first frame of a batch decides: 5 yields, 13 fails, 101 throws, and 0 yields and
    // then throws. The entries are already written, and the frames must come out all the same.
    const uint32_t frameId = list.bufs[0]->frameId;
    if (frameId % 5 == 0) std::this_thread::yield();
    if (frameId % 101 == 0) throw std::runtime_error("scripted");
    return frameId % 13 == 0 ? -1 : 0;
  }

  void check(const Frame &frame) {
    Stream &stream = *static_cast<Stream *>(frame.chnHandle);
    if (!keepsCamerasApart_) {
      // While the whole stream keeps its order, the next id equals the number of frames that have
      // arrived.
      EXPECT_EQ(frame.frameId, stream.arrived);
    }
    EXPECT_GT(frame.frameId, stream.lastOfCamera[frame.cameraId]);
    stream.lastOfCamera[frame.cameraId] = frame.frameId;
    if (stream.seen.size() <= frame.frameId) stream.seen.resize(frame.frameId + 1);
    // Catches a frame that comes out twice; the final comparison of arrived with accepted catches
    // one that is lost.
    EXPECT_FALSE(stream.seen[frame.frameId]);
    stream.seen[frame.frameId] = true;
    ++stream.arrived;
  }

  bool keepsCamerasApart_ = false;  // so that the order holds for each camera only
};

TEST_P(Stress, EveryFrameComesOutOnceAndInOrder) {
  std::array<Stream, 3> streams;
  // By default 3000 frames over three streams, 1000 for each.
  const auto each = static_cast<uint32_t>(yra::env::number("YRA_STRESS_FRAMES", 3000) / streams.size());
  build();
  for (Stream &stream : streams) open(stream);

  // Each feeder takes one off when it is done; at zero the printing and the disturbing end too.
  std::atomic<size_t> feeding{streams.size()};
  std::vector<std::thread> threads;
  for (uint32_t i = 0; i < streams.size(); ++i) {
    threads.emplace_back([&, i] {
      feed(streams[i], each, i);
      --feeding;
    });
  }
  threads.emplace_back([&] {
    for (uint32_t round = 0; feeding > 0; ++round) {
      printTables(round);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  });
  // The log is cleared after each round, or the scripted failures would make it grow throughout
  // the run.
  for (std::mt19937 random(7); feeding > 0; log.clear()) {
    disturb(streams[random() % streams.size()], random() % 6);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  // The threads use the streams and the container, so they must end before either goes.
  for (std::thread &thread : threads) thread.join();
  // Comes before the counts are compared, because frames that are still under way or held come out
  // by then.
  destroy();

  for (const Stream &stream : streams) EXPECT_EQ(stream.arrived, stream.accepted);
  // Shows that algorithm 1 ran at all and the frames did not merely pass by.
  EXPECT_FALSE(scripts[1].batches.empty());
}

// The names become part of the test names, so they may hold only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Pipelines, Stress, testing::ValuesIn(kShapes),
                         [](const auto &shape) { return shape.param.name; });

}  // namespace
}  // namespace pipeline_test
