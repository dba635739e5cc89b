// How links form batches, which instances get them, and how frames leave.
#include <algorithm>

#include "sdk/pipeline/link_manager.h"
#include "tests/sdk/pipeline/pipeline_fixture.h"

namespace pipeline_test {
namespace {

using Batches = std::vector<Ids>;
using Scheduling = Pipeline;

// Ten frames at four to a batch give 4, 4 and a remainder of 2, which goes out although it is not
// full.
TEST_F(Scheduling, BatchesAreCutAtTheirSize) {
  init.batchSize = 4;
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  ASSERT_EQ(put(frames(Ids(10, 0))), 0);
  // Waiting for the outputs comes first, because the batches are read without their lock.
  EXPECT_EQ(outputs(10).back().types, (Ids{1, 101}));
  EXPECT_EQ(scripts[1].batches, (Batches{{0, 1, 2, 3}, {4, 5, 6, 7}, {8, 9}}));
}

// Two frames stay below the minimum of eight, so they are passed over for three turns and then go
// anyway. Two frames times three turns make the 6 in the report.
TEST_F(Scheduling, TooFewFramesWaitThreeTurns) {
  init.minSize = 8;
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  ASSERT_EQ(put(frames({0, 0})), 0);
  outputs(2);
  ASSERT_EQ(command({"pl", "cmd"}), 0);
  EXPECT_TRUE(log.has("skipMetaBufInChlList 6 which is(BatchSize[8,0],NO_ORDER:0):")) << log.all();
}

// Were they to start anew, two busy channels could keep each other's turns going for as long as their jobs run.
TEST_F(Scheduling, TooFewFramesBehindAJobWaitTheirTurnsOnce) {
  init.minSize = 8;
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  Gate running;
  scripts[1].onProcess = [&](auto &&...) { return running.pass(), 0; };
  ASSERT_EQ(put(frames({0})), 0);
  // The first frame has had its own waiting turns by now, so they are not part of `before`.
  ASSERT_TRUE(running.reached());
  const auto turns = [] { return ZQYRA_SDK_Osa_TskGetRunCnt(ZQYRA_SDK_Link_GetTskHndl(1)); };
  const uint32_t before = turns();
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(put(frames({0})), 0);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  // Each of the five puts may cause one turn, and the waiting frames may add their three once: at
  // most 8.
  EXPECT_LE(turns() - before, 5u + 3u);
  running.open = true;
  // The gate is a local that the jobs use, so all six frames must be through before the body ends.
  outputs(6);
}

TEST_F(Scheduling, OnlyMasksOfTheLinksOwnAlgorithmsSplitABatch) {
  ASSERT_EQ(attach(1, kParallel), 0);
  ASSERT_EQ(attach(70, kParallel), 0);
  ASSERT_EQ(addChannel({{1}, {70}}), 0);
  auto group = frames(Ids(5, 0));
  // Bit n stands for algorithm n. Bits 0 and 9 belong to none that is attached, so frame 1 stays
  // in the batch with frame 0.
  group[1].algMaskLo = 1 | 1 << 9;
  // The high words start at algorithm 64, so 70 is bit 6 of the first. Frame 2 is left with
  // algorithm 1, and frame 3, masked for both, with none.
  group[2].algMaskHi[0] = group[3].algMaskHi[0] = 1 << (70 - 64);
  group[3].algMaskLo = 1 << 1;
  ASSERT_EQ(put(group), 0);
  const std::vector<Output> out = outputs(5);
  EXPECT_EQ(scripts[1].batches, (Batches{{0, 1}, {2}, {4}}));
  EXPECT_EQ(scripts[70].batches, (Batches{{0, 1}, {4}}));
  EXPECT_EQ(out[0].types, (Ids{1, 101, 170}));
  EXPECT_EQ(out[2].types, (Ids{1, 101}));
  EXPECT_EQ(out[3].types, (Ids{1}));
}

TEST_F(Scheduling, AChainRunsInTurnBesideTheOthersAndTheUnifiedPostProcessLast) {
  // Static, because the post-process callbacks are plain function pointers and cannot capture. The
  // value would outlast a repeated run, hence the reset.
  static std::atomic<int> postProcessed;
  postProcessed = 0;
  zqyra_sdk_alg_desc_s first = describe(3), unified = describe(9);
  first.postProc = [](FrameList *) { return ++postProcessed, 0; };
  // Adds 10 if the chain's second entry is already in place, otherwise 100. With the 1 from
  // algorithm 3 the right total is 11.
  unified.postProc = [](FrameList *list) { return postProcessed += list->bufs[0]->data[3].type == 102 ? 10 : 100, 0; };
  ASSERT_EQ(attach(first, {kParallel, 0, 0, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}}), 0);
  ASSERT_EQ(attach(2, kParallel, 0, 3), 0);
  ASSERT_EQ(attach(1, kParallel), 0);
  ASSERT_EQ(attach(unified, {kParallel, 0, ZQYRA_SDK_RUNMODE_UNIFIED_POST, ZQYRA_SDK_ANY_CPU, 0, 0, 0, 0, {}}), 0);
  // Algorithms 3 and 1 both stop at this gate, so two arrivals show that they run side by side;
  // run one after the other, the second would not arrive.
  Gate both;
  scripts[3].onProcess = scripts[1].onProcess = [&](auto &&...) { return both.pass(), 0; };
  scripts[2].onProcess = [](auto &&...) {
    // Algorithm 2 follows 3, whose post-process must have run by then.
    EXPECT_EQ(postProcessed, 1);
    return 0;
  };
  ASSERT_EQ(addChannel({{1}, {2}, {3}, {9}}), 0);
  // A unified post-process gets no instance, even when the channel asks for one.
  EXPECT_EQ(scripts[9].alive, 0);
  ASSERT_EQ(put(frames({0})), 0);
  EXPECT_TRUE(both.reached(2));
  both.open = true;
  // Entry 1 is algorithm 1's, and the chain of 3 and 2 takes entries 2 and 3.
  EXPECT_EQ(outputs(1)[0].types, (Ids{1, 101, 103, 102}));
  EXPECT_EQ(postProcessed, 11);
}

TEST_F(Scheduling, DataIsReleasedAfterTheCallbackByTheLastLinkOnly) {
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(attach(2), 0);
  ASSERT_EQ(addChannel({{1}, {2}}), 0);
  Gate callback;
  onOutput = [&](Frame &) { callback.pass(); };
  ASSERT_EQ(put(frames({0})), 0);
  EXPECT_TRUE(callback.reached());
  // The callback is still running, so the entries of both links must still be there.
  EXPECT_EQ(scripts[1].entriesOut + scripts[2].entriesOut, 2);
  callback.open = true;
  // onOutput replaces the record that outputs() waits on, so the flush serves as the wait for the
  // release.
  EXPECT_EQ(flushChannel(), 0);
  EXPECT_EQ(scripts[1].entriesOut + scripts[2].entriesOut, 0);
}

TEST_F(Scheduling, EachCameraMeetsItsOwnInstanceAndBatchIdsStayApart) {
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({{1, 7}, {1, 8}}), 0);
  scripts[1].onProcess = [&](Instance &instance, FrameList &list, Services) {
    // handles[0] was requested for camera 7 and handles[1] for camera 8.
    for (Frame *frame : list) EXPECT_EQ(&instance, handles[frame->cameraId - 7]);
    return 0;
  };
  auto group = frames({7, 8, 7, 7});
  // Frames 0, 2 and 3 are all of camera 7, but the different batch id keeps 3 out of the batch of
  // 0 and 2.
  group[3].batchId = 5;
  ASSERT_EQ(put(group), 0);
  EXPECT_EQ(outputIds(4), (Ids{0, 1, 2, 3}));
  // The batches may run in any order on the pool; only the order of the outputs is fixed.
  std::sort(scripts[1].batches.begin(), scripts[1].batches.end());
  EXPECT_EQ(scripts[1].batches, (Batches{{0, 2}, {1}, {3}}));
}

// More groups than there are job records, through a link that has room for a part of a group only.
TEST_F(Scheduling, FramesWithoutAnInstancePassAndUseNothingUp) {
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({}), 0);
  for (int i = 0; i < 150; ++i) ASSERT_EQ(put(frames({1, 2, 3, 1, 2, 3, 1})), 0);
  // 150 groups of 7 make 1050 frames, each with just the entry it came with.
  EXPECT_EQ(outputs(1050).back().types, Ids{1});
  EXPECT_TRUE(log.has("Could not find algHdl, cameraIdx 3 [Baselink[Test]_Single_alg1]."));
}

TEST_F(Scheduling, ABusyInstanceHoldsUpItsOwnCameraOnly) {
  init.instBusy = 1;
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({{1, 7}, {1, 8}}), 0);
  Gate slow;
  // The instance for camera 7 stops at the gate, the one for camera 8 returns at once.
  scripts[1].onProcess = [&](Instance &instance, auto &&...) { return &instance == handles[0] ? (slow.pass(), 0) : 0; };
  ASSERT_EQ(put(frames({7, 8})), 0);
  EXPECT_TRUE(slow.reached());
  ASSERT_EQ(put(frames({7, 8})), 0);
  // Frames 0 and 2 are camera 7's: 0 is in the blocked job and 2 waits behind it, while 1 and 3 of
  // camera 8 pass.
  EXPECT_EQ(outputIds(2), (Ids{1, 3}));
  slow.open = true;
  EXPECT_EQ(outputIds(4), (Ids{1, 3, 0, 2}));
}

// Two batches that wait for one instance would reach it in either order.
TEST_F(Scheduling, AFrameWaitsForEveryInstanceOfItsCamera) {
  init.instBusy = 1;
  // The previous algorithm is algId - 1, so 1 starts the chain and 2 follows it.
  for (uint32_t algId : {1, 2}) ASSERT_EQ(attach(algId, kParallel, 0, algId - 1), 0);
  ASSERT_EQ(addChannel({{1}, {2}}), 0);
  Gate second;
  scripts[2].onProcess = [&](auto &&...) { return second.pass(), 0; };
  ASSERT_EQ(put(frames({0})), 0);
  ASSERT_TRUE(second.reached());
  ASSERT_EQ(put(frames({0})), 0);
  // Gives the second frame time to enter algorithm 1 if nothing held it back.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  // This is the first frame's entry. Algorithm 1 is idle, but the second frame must wait for
  // algorithm 2 as well, or the count would be 2.
  EXPECT_EQ(scripts[1].entriesOut, 1);
  second.open = true;
  EXPECT_EQ(outputIds(2), (Ids{0, 1}));
  destroy();
}

TEST_F(Scheduling, AFlushIsNotEndedByALaterFrameOfAnotherCamera) {
  init.instBusy = 1;
  ASSERT_EQ(attach(1, kSingle, kMultiCam), 0);
  ASSERT_EQ(addChannel({{1, 7}, {1, 8}}), 0);
  Gate slow;
  scripts[1].onProcess = [&](Instance &instance, auto &&...) { return &instance == handles[0] ? (slow.pass(), 0) : 0; };
  ASSERT_EQ(put(frames({7})), 0);
  ASSERT_TRUE(slow.reached());
  std::atomic<bool> flushed{false};
  std::thread flusher([&] { flushChannel(), flushed = true; });
  // One frame is pending for camera 7. A flush that merely counted departures would take a frame
  // of camera 8 for it and return early.
  for (size_t count = 1; count <= 5; ++count) {
    EXPECT_EQ(put(frames({8})), 0);
    outputs(count);
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_FALSE(flushed);
  slow.open = true;
  flusher.join();
  // Asks for no wait: the five of camera 8 and the held one must be out once the flush has
  // returned.
  EXPECT_EQ(outputs(0).size(), 6u);
}

TEST_F(Scheduling, InstancesThatShareAFrameWriteDifferentEntries) {
  for (uint32_t algId : {1, 2}) ASSERT_EQ(attach(algId, kParallel), 0);
  ASSERT_EQ(attach(3, kParallel), 0);
  ASSERT_EQ(attach(4, kParallel, 0, 2), 0);
  ASSERT_EQ(addChannel({}), 0);
  ASSERT_TRUE(addInstance(1, {1}) && addInstance(2, {1, 2}) && addInstance(3, {2}) && addInstance(4, {1, 2}));
  auto group = frames({1, 2, 9});
  // With algorithm 4 masked on frame 1, algorithms 3 and 4 have no frame in common.
  group[1].algMaskLo = 1 << 4;
  ASSERT_EQ(put(group), 0);
  const std::vector<Output> out = outputs(3);
  // Algorithm 4 uses entry 3 here and algorithm 3 uses it on the next frame. Entry 1 stays empty
  // there, since algorithm 1 serves camera 1 only.
  EXPECT_EQ(out[0].types, (Ids{1, 101, 102, 104}));
  EXPECT_EQ(out[1].types, (Ids{1, 0, 102, 103}));
  // No instance serves camera 9, yet the frame has the same number of entries as its group.
  EXPECT_EQ(out[2].types, (Ids{1, 0, 0, 0}));
  EXPECT_EQ(scripts[2].batches, (Batches{{0, 1}}));
}

TEST_F(Scheduling, FramesGoOnWhenTheirAlgorithmsCannotRun) {
  for (uint32_t algId = 1; algId <= 9; ++algId) ASSERT_EQ(attach(algId, kParallel, 0, algId - 1), 0);
  zqyra_sdk_chl_info_s chl = request({{1}, {2}, {3}, {4}, {5}, {6}, {7}, {8}, {9}});
  chl.req[0].exclusive = 1;  // Its pool has records for a chain of eight.
  ASSERT_EQ(container->Addchannel(container, &chl), 0);
  auto group = frames({0, 0, 0});
  // Frame 0 wants all nine algorithms, one more than the pool can chain; frame 1 wants eight and
  // just fits. Frame 2 wants seven but comes with 26 entries in use.
  group[1].algMaskLo = group[2].algMaskLo = 1 << 9;
  group[2].algMaskLo |= 1 << 8;
  group[2].numData = 26;
  ASSERT_EQ(put(group), 0);
  const std::vector<Output> out = outputs(3);
  // None of the chain runs on this frame, so its nine entries stay empty.
  EXPECT_EQ(out[0].types, (Ids{1, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
  EXPECT_EQ(out[1].types, (Ids{1, 101, 102, 103, 104, 105, 106, 107, 108}));
  EXPECT_EQ(out[2].types.size(), 26u);
  EXPECT_EQ(scripts[1].batches, (Batches{{1}}));
}

TEST_F(Scheduling, FramesOfAChannelThatALinkDoesNotKnowStillComeOut) {
  ASSERT_EQ(attach(1), 0);
  ASSERT_EQ(attach(2, kSingle, kDiffInout), 0);
  ASSERT_EQ(addChannel({{1}, {2}}), 0);
  zqyra_sdk_chl_info_s chl = request({});
  // The links forget the channel while the container still knows it and goes on accepting frames.
  for (uint32_t linkId : {1, 2})
    ASSERT_EQ(ZQYRA_SDK_Link_Control(linkId, ZQYRA_SDK_LINK_CMD_CHL_DELETE, &chl, 0, 1), 0);
  ASSERT_EQ(put(frames(Ids(40, 0))), 0);
  EXPECT_EQ(outputs(40).back().types, Ids{1});
  EXPECT_TRUE(log.has("Wrong chn Handle") && log.has("could not found!!!"));
}

TEST_F(Scheduling, ADiffInoutAlgorithmKeepsFramesUntilTheFlush) {
  init.bufFactorA = 4;
  // 4 times 10 makes the 40 metabufs that the put below exceeds by one.
  init.diffInoutFactor = 10;
  ASSERT_EQ(attach(1, kSingle, kDiffInout), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  std::atomic<int> kept{0};
  scripts[1].onProcess = [&](Instance &instance, FrameList &list, Services) {
    // Taking the frame off the list makes the instance its keeper until flush hands it back.
    instance.held.push_back(list.bufs[--list.numBufs]);
    return ++kept, 0;
  };
  ASSERT_EQ(put(frames(Ids(41, 0))), 0);  // one more than the link has metabufs: it must still serve commands
  // The 41st frame cannot be processed until a held one is given back.
  ASSERT_TRUE(eventually([&] { return kept == 40; }));
  EXPECT_TRUE(outputs(0).empty());
  EXPECT_EQ(flushChannel(), 0);
  const std::vector<Output> out = outputs(0);
  // The flush must return the 40 held frames and also see the last one through, without a further
  // wait.
  ASSERT_EQ(out.size(), 41u);
  EXPECT_EQ(out[39].types, (Ids{1, 101}));
  EXPECT_EQ(out[40].frameId, 40u);
}

// The command goes straight to the link, as when a frame has come in after the container's wait.
TEST_F(Scheduling, AnInstanceGivesBackItsFramesBeforeItIsDeleted) {
  ASSERT_EQ(attach(1, kSingle, kDiffInout), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  scripts[1].onProcess = [](Instance &instance, FrameList &list, Services) {
    return instance.held.push_back(list.bufs[--list.numBufs]), 0;
  };
  ASSERT_EQ(put(frames({0})), 0);
  ASSERT_TRUE(eventually([&] { return scripts[1].entriesOut == 1; }));
  zqyra_sdk_container_cfg_s cfg{sizeof cfg, ZQYRA_SDK_CONTAINER_CMD_ADD_ALGCHL, {}};
  // With an existing handle, no cameras and 1 where addInstance passes 0, the command removes the
  // instance. deleteInstance checks that nothing is held by then.
  cfg.addAlgChl = {&channel, nullptr, handles[0], nullptr, nullptr, 1, 1, nullptr, 0};
  ASSERT_EQ(ZQYRA_SDK_Link_Control(1, ZQYRA_SDK_LINK_CMD_CONFIG, &cfg, sizeof cfg, 1), 0);
  EXPECT_EQ(outputIds(1), Ids{0});
}

TEST_F(Scheduling, ClonesBorrowOrTakeTheFrameAndAreNotCounted) {
  ASSERT_EQ(attach(1, kSingle, kDiffInout), 0);
  ASSERT_EQ(addChannel({{1}}), 0);
  scripts[1].onProcess = [&](Instance &, FrameList &list, Services services) {
    Frame *const source = list.bufs[0];
    Frame *spare = nullptr;
    // 2 is no clone mode, so the call must fail.
    EXPECT_EQ(services->clone(services->link, source, &spare, 2), -1);
    EXPECT_EQ(services->clone(services->link, source, &spare, ZQYRA_SDK_CLONE_BORROW), 0);
    EXPECT_TRUE(spare->data[0].borrowed);
    EXPECT_EQ(services->release(services->link, spare), 0);
    for (uint32_t mode : {ZQYRA_SDK_CLONE_BORROW, ZQYRA_SDK_CLONE_TAKE_FRAME}) {
      // A reference to the list's next place, so the clone call puts its frame straight into the
      // list.
      Frame *&clone = list.bufs[list.numBufs++];
      EXPECT_EQ(services->clone(services->link, source, &clone, mode), 0);
      EXPECT_EQ(clone->data[0].borrowed, mode == ZQYRA_SDK_CLONE_BORROW);
      // Entry 1 is the source's to release; emptied here, it shows as the 0 in {1, 0}.
      clone->data[1] = {};
    }
    return 0;
  };
  ASSERT_EQ(put(frames(Ids(32, 0))), 0);
  const std::vector<Output> out = outputs(96);
  // Each of the 32 frames comes out as three, so the last source is at 31 * 3 = 93. It shows 0
  // first because the second clone, at 95, took its frame entry.
  EXPECT_EQ(out[93].types, (Ids{0, 101}));
  EXPECT_EQ(out[95].types, (Ids{1, 0}));
  EXPECT_TRUE(!out[93].cloned && out[94].cloned && out[95].cloned);
}

}  // namespace
}  // namespace pipeline_test
