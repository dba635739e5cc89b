// Frames in, results out, and every picture back exactly once: the fixture tests that at the end of each case.
#include <set>
#include <thread>

#include "sdk/core/heap.h"
#include "sdk/core/memory/utils_mem_inner.h"
#include "tests/sdk/handle/application.h"
#include "tests/support/allocation_count.h"

namespace {

using Frames = Application;

Picture lastPicture(uint32_t camera, uint32_t index) {
  // Static, because the picture carries its address, and the frame may be looked at long after
  // this function has returned.
  static const zqyra_kmt_per_frame_cfg_t kLast = [] {
    zqyra_kmt_per_frame_cfg_t cfg{};
    cfg.type = ZQYRA_KMT_PER_FRAME_CFG_TYPE;
    cfg.last_frame = 1;
    return cfg;
  }();
  Picture frame = picture(camera, index);
  frame.per_frame_cfg = &kLast;
  return frame;
}

class AsyncFrames : public Application {
 protected:
  void SetUp() override {
    Application::SetUp();
    caps.schedule_mode = ZQYRA_KMT_SCHEDULE_ASYNC;
  }

  // Fetches finished results inside the callback, up to four at a time, and releases them at once,
  // so that records come free without the test's help. The function captures nothing and gets the
  // handle as its user pointer, so start() has to come first.
  void releaseWhenDone() {
    zqyra_kmt_cb_info_t done{{}, handle};
    done.func.process_done = [](void *user) {
      auto *const h = static_cast<yra_handle_t *>(user);
      zqyra_kmt_result_t *results[4];
      uint32_t count = 4, end = 0;
      if (h->GetResultsV2(h, &count, results, &end) == 0) h->ReleaseResults(h, count, results);
    };
    ASSERT_EQ(handle->RegProcessDoneCallBack(handle, &done), 0);
  }
};

TEST_F(Frames, AResultHasTheObjectsOnTheGridWithTheirOutlines) {
  caps.support_rel_coordinate = 1;
  detectorKeys += R"(, "output_instanceSegInfo": 1)";
  // The picture of 1920 x 1080 is mapped to a grid of 1024 x 1024 and rounded down: 959 * 1024 /
  // 1920 = 511 and 540 * 1024 / 1080 = 512. The score 0.759 becomes 75 in the same way. An
  // object's two attributes are its base and, because of the key above, its outline.
  detector.objects = {{{{0, 0}, {959, 539}}, 3, 0.759f}, {{{960, 540}, {1919, 1079}}, 4}, {{{0, 0}, {9, 9}}, 13}};
  start();
  Picture frame = picture(7, 42);
  frame.timestamp_low = 5;
  frame.timestamp_hight = 6;
  const zqyra_kmt_result_t &result = process(frame);
  EXPECT_EQ((std::vector<uint32_t>{result.size, result.camera_id, result.frame_id, result.timestamp_low,
                                   result.timestamp_hight, result.obj_num, result.alert_num}),
            (std::vector<uint32_t>{176, 7, 42, 5, 6, 3, 0}));
  EXPECT_EQ(result.pic->buffer_addr1[0], frame.buffer_addr1[0]);

  const zqyra_kmt_obj_info_t &first = result.obj_ptr[0];
  EXPECT_EQ(boxOf(first.rect), (Box{0, 0, 511, 511}));
  EXPECT_EQ((std::vector<int64_t>{first.type, first.sub_type, first.conf, first.attr_num}),
            (std::vector<int64_t>{17, 7, 75, 2}));
  const auto &base = attrOf<zqyra_kmt_attr_base_t>(first, 0);
  EXPECT_EQ((std::vector<uint32_t>{base.head.size, base.head.type, base.move, base.valid, base.in_out}),
            (std::vector<uint32_t>{128, 61, 0, 1, 1}));
  EXPECT_EQ(result.obj_ptr[1].attr_data[0]->type, 90u);
  EXPECT_EQ(result.obj_ptr[2].attr_data[0]->type, 104u);

  const auto &outline = attrOf<zqyra_kmt_attr_instance_seg_t>(result.obj_ptr[1], 1);
  EXPECT_EQ(outline.head.type, 141u);
  EXPECT_EQ(boxOf(outline.rect), (Box{512, 512, 1023, 1023}));
  ASSERT_EQ(outline.polygon->point_num, 4);
  EXPECT_EQ(boxOf({outline.polygon->points[0], outline.polygon->points[1]}), (Box{512, 512, 1023, 512}));
}

// The fixture sees to it for pictures that come back.
TEST_F(Frames, AlgorithmsFindTheFramesArenaWhereTheResultHasTheApplicationsPrivateData) {
  start();
  Picture frame = picture(7, 42), alternate = frame;
  // Gives the alternate private data of its own, to tell the two pictures apart. While a frame is
  // under way the library keeps the address of its slot in that field; in the result the
  // application's pointer is back in place.
  alternate.private_data = &alternate;
  frame.pic_ext = &alternate;
  const zqyra_kmt_result_t &result = process(frame);
  EXPECT_EQ(result.pic->private_data, frame.private_data);
  EXPECT_EQ(result.pic->pic_ext->private_data, &alternate);
  yra::opu::Pools &pools = *yra::opu::ZQYRA_OPU_GetObjFromItf(handle)->pools;
  EXPECT_EQ(detector.lastPicture.private_data, &pools.results.find(&result)->frame->slot);
}

TEST_F(Frames, SynchronousResultsLastUntilTheNextCall) {
  start();
  Results results;
  ASSERT_EQ(feed({picture(0, 0), picture(1, 0), picture(0, 1)}, &results), 0);
  ASSERT_EQ(results.size(), 3u);
  EXPECT_EQ(boxOf(results[2]->obj_ptr[0].rect), (Box{100, 50, 199, 149}));
  EXPECT_EQ(releasedCount(), 0u);
  // Releasing one early must not count it twice: after the next call the three pictures of the
  // first are back, and 3 is the total.
  release({results[1]});
  process(picture(0, 0));
  EXPECT_EQ(releasedCount(), 3u);
}

TEST_F(Frames, WithoutAnOutputSwitchedOnThereAreNoObjects) {
  detectorKeys = R"("is_output": 0)";
  start();
  EXPECT_EQ(process(picture(0, 0)).obj_num, 0u);
  EXPECT_TRUE(log.has("No track result"));
}

TEST_F(Frames, ABadPictureIsGivenBackAndTheOthersGoOn) {
  start();
  // Each function spoils one picture that stands between two good ones. The last gives it index 1,
  // which the first picture of the call has already; the same index in a later call is accepted,
  // as the rounds of the loop show.
  const std::pair<std::function<void(Picture &)>, const char *> cases[] = {
      {[](Picture &p) { p.buffer_addr1[0] = nullptr; }, "buffer_addr1.addr1 is NULL"},
      {[](Picture &p) { p.image_info.width = 0; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.height = 65537; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.stride = 0x80000000; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.uv_stride = 0xFFFFFFFF; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.start_x = -1; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.start_y = 257; }, "width or height is illegal"},
      {[](Picture &p) { p.image_info.color_space = ZQYRA_COLORSPACE_RGB24; }, "Invalid image color space!"},
      {[](Picture &p) { p.image_info.camera_id = 0xFFFFFFFF; }, "chnHandle not found for camera_id:-1"},
      {[](Picture &p) { p.index = 1; }, "Image Input Error"},
  };
  for (const auto &[damage, line] : cases) {
    log.clear();
    Picture bad = picture(0, 2);
    damage(bad);
    Results results;
    ASSERT_EQ(feed({picture(0, 1), bad, picture(1, 1)}, &results), 0);
    EXPECT_EQ(results.size(), 2u) << line;
    EXPECT_TRUE(log.has(line)) << line;
  }
}

TEST_F(Frames, ACallThatIsRefusedAsAWholeTakesNothing) {
  start();
  Picture frame = picture(0, 0);
  // Entry 0 is a picture, the other four are null. A count of five is refused, four is permitted:
  // the last call passes just the null entries and gets an empty list, which starts with a null
  // pointer.
  Picture *pictures[5] = {&frame};
  zqyra_kmt_result_t **results = nullptr;
  EXPECT_EQ(handle->ProcessImageMulti(nullptr, 1, pictures, &results), -2);
  EXPECT_EQ(handle->ProcessImageMulti(handle, 0, pictures, &results), -2);
  EXPECT_EQ(handle->ProcessImageMulti(handle, 5, pictures, &results), -2);
  EXPECT_EQ(handle->ProcessImageMulti(handle, 1, nullptr, &results), -2);
  EXPECT_EQ(handle->ProcessImageMulti(handle, 1, pictures, nullptr), -2);
  EXPECT_EQ(handle->ProcessImageMulti(handle, 4, pictures + 1, &results), 0);
  EXPECT_EQ(results[0], nullptr);
}

TEST_F(Frames, ACameraGivesUpItsPlaceWithItsLastFrameOrWhenDisabled) {
  caps.max_channel_nr = 2;
  start();
  Results results;
  ASSERT_EQ(feed({picture(10, 0), picture(11, 0)}), 0);
  // Camera 12 comes first in the call, while 11 still has the second place, and is refused. The
  // count of 3 is its picture and the two of the call before.
  ASSERT_EQ(feed({picture(12, 0), lastPicture(11, 1)}, &results), 0);
  EXPECT_TRUE(log.has("channel is full(2), add CID(12) failed!"));
  ASSERT_EQ(results.size(), 1u);
  EXPECT_EQ(results[0]->obj_num, 1u);
  EXPECT_EQ(releasedCount(), 3u);

  ASSERT_EQ(feed({picture(10, 1), picture(12, 1)}, &results), 0);
  EXPECT_EQ(results.size(), 2u);
  // Four pictures are back before this: the three above and the last one of camera 11. Disabling
  // camera 10 adds its own, and that of camera 12 stays out.
  EXPECT_EQ(disableCamera(10), 0);
  EXPECT_EQ(releasedCount(), 5u);
  EXPECT_EQ(process(picture(13, 0)).camera_id, 13u);
}

TEST_F(Frames, ACameraEndsWithItsLastFrameWhileItsResultStays) {
  caps.max_channel_nr = 1;
  start();
  const zqyra_kmt_result_t &result = process(lastPicture(0, 0));
  // The camera has no place any more when this is sent. The mask is kept for its return, and
  // because it covers the whole picture, the next frame has no object. The result that is already
  // out keeps its own.
  zqyra_kmt_region_list_t all = rectangle(0, 0, 1920, 1080);
  auto region = PARAMETER_SET(region_filter, REGION_FILTER);
  region.region_mask = &all;
  EXPECT_EQ(send(region), 0);
  const zqyra_kmt_size_range_t range{128, 0, 9999, 0, 9999, 0, {}};
  auto sizes = PARAMETER_SET(size_filter, SIZE_FILTER);
  sizes.bbox_filter = &range;
  sizes.num = 1;
  sizes.camera_id = 1;
  EXPECT_EQ(send(sizes), 0);
  EXPECT_EQ(releasedCount(), 0u);
  EXPECT_EQ(result.obj_num, 1u);
  EXPECT_EQ(disableCamera(1), 0);
  EXPECT_EQ(process(picture(0, 1)).obj_num, 0u);
}

TEST_F(Frames, AnEndedCameraFreesItsBindingAndItsDetector) {
  // With one detector at most and cameras that come one after another, a detector or binding left
  // behind would cost the next camera its object. Even cameras end with a last frame, odd ones are
  // disabled.
  detector.maxAlive = 1;
  for (const uint32_t source : {ZQYRA_KMT_SOURCE_VIDEO, ZQYRA_KMT_SOURCE_PICTURE}) {
    for (const char *const how : {R"("instMode": 1)", R"("runmode": 1)"}) {
      caps.source_mode = source;
      pipeline = R"({"algName": "OPU_ALGID_OD_YRA_CNN", )" + std::string(how) + "}";
      start();
      for (uint32_t camera = 0; camera < 258; ++camera) {
        const bool disable = camera % 2;
        Results results;
        ASSERT_EQ(feed({disable ? picture(camera, 0) : lastPicture(camera, 0)}, &results), 0);
        ASSERT_EQ(results.size(), 1u) << how << camera;
        ASSERT_EQ(results[0]->obj_num, 1u) << how << camera;
        if (disable) {
          ASSERT_EQ(disableCamera(camera), 0);
        }
      }
      destroy();
    }
  }
}

TEST_F(Frames, DisablingReleasesTheLastResultsAndRefusesFrames) {
  start();
  process(picture(0, 0));
  EXPECT_EQ(itf()->SetEnable(itf(), 0), 0);
  EXPECT_EQ(releasedCount(), 1u);
  EXPECT_EQ(feed({picture(0, 1)}), -2003);
  // A value other than 0 enables and is stored as it is, which is why the next call reports 5.
  EXPECT_EQ(itf()->SetEnable(itf(), 5), 0);
  EXPECT_EQ(itf()->SetEnable(itf(), 1), 0);
  EXPECT_TRUE(log.has("Current enable state already be 5"));
  EXPECT_EQ(process(picture(0, 1)).obj_num, 1u);
}

TEST_F(Frames, TheReleaseCallbackRunsWithoutTheHandlesLocks) {
  start();
  int sent = 0;
  // Sending from inside the callback would block if it needed a lock that is held there. Three
  // releases are counted: the second picture, refused for its repeated index, the first when its
  // camera is disabled, and picture 1 during the call for picture 2.
  onRelease = [&](const Picture &) { sent += disableCamera(99) == 0; };
  ASSERT_EQ(feed({picture(0, 0), picture(0, 0)}), 0);
  ASSERT_EQ(disableCamera(0), 0);
  process(picture(0, 1));
  process(picture(0, 2));
  EXPECT_EQ(sent, 3);
  // The last picture is released after sent has gone out of scope, so the callback must no longer
  // refer to it.
  onRelease = [](const Picture &) {};
}

TEST_F(Frames, PicturesThatTheContainerRefusesComeBack) {
  common += R"(, "container_channels": 2)";
  start();
  ASSERT_EQ(feed({picture(0, 0), picture(1, 0)}), 0);
  // The second channel's frames are refused from now on.
  yra::opu::Obj &obj = *yra::opu::ZQYRA_OPU_GetObjFromItf(handle);
  // This goes past the handle, which keeps sending camera 1 to the deleted channel.
  ASSERT_EQ(yra::opu::ChannelRequest(obj, obj.channels[1]).deleteChannel(), 0);
  Results results;
  // One refusal fails the whole call: camera 0 gets no result either, though its picture comes
  // back. That makes 2 + 99 * 2 = 200 releases.
  for (uint32_t i = 1; i < 100; ++i) ASSERT_EQ(feed({picture(1, i), picture(0, i)}, &results), -1);
  EXPECT_TRUE(results.empty());
  EXPECT_EQ(releasedCount(), 200u);
  EXPECT_EQ(process(picture(0, 100)).frame_id, 100u);
}

TEST_F(Frames, AFrameWhosePictureEntryIsLostStillComesBack) {
  pipeline = shared("VPD");
  algorithms.onFrame = [](uint32_t, const zqyra_sdk_metabuf_s &frame) {
    // Entry 0 is where the frame's picture is found; wiping it leaves nothing to make a result
    // from.
    const_cast<zqyra_sdk_metabuf_s &>(frame).data[0] = {};
  };
  start();
  Results results;
  EXPECT_EQ(feed({picture(0, 0)}, &results), 0);
  EXPECT_TRUE(results.empty());
  EXPECT_EQ(releasedCount(), 1u);
}

TEST_F(Frames, EveryWayOfAttachingTheDetectorFindsTheObjects) {
  // Placed between the braces below, this closes the detector's entry and opens a second one for
  // OT, so the pipeline has two algorithms.
  const char *const besideAnother = R"("batchSize": 1}, {"algName": "OPU_ALGID_OT")";
  for (const char *const how : {R"("instMode": 1)", R"("runmode": 1)", R"("runmode": 3)", R"("runmode": 4)",
                                R"("runmode": 5)", R"("runmode": 17)", R"("batchSize": 4)", besideAnother}) {
    pipeline = R"({"algName": "OPU_ALGID_OD_YRA_CNN", )" + std::string(how) + "}";
    start();
    for (uint32_t i = 0; i < 3; ++i) {
      // It may need another detector, while the earlier frame is still on its way to the present one.
      Picture narrower = picture(3, 10 + i);
      narrower.image_info.width = 1280;
      Results results;
      ASSERT_EQ(feed({picture(3, i), picture(4, i), narrower}, &results), 0);
      ASSERT_EQ(results.size(), 3u) << how;
      for (const zqyra_kmt_result_t *const result : results) EXPECT_EQ(result->obj_num, 1u) << how;
      EXPECT_EQ(disableCamera(4), 0);
    }
    destroy();
  }
}

TEST_F(Frames, ADetectorOfEachCameraIsMadeAnewWhenItsPictureChanges) {
  pipeline = perCamera("OD_YRA_CNN");
  common += R"(, "image_type_update_channel": 1)";
  start();
  Picture frame = picture(0, 0);
  const auto madeAfter = [&] { return process(frame), detector.made.size(); };
  EXPECT_EQ(madeAfter(), 1u);
  // A new fps alone keeps the detector. A new width or picture type replaces it, and so does the
  // way back to the old type, which makes the counts 1, 1, 2, 3, 3, 4.
  frame.fps = 30;
  EXPECT_EQ(madeAfter(), 1u);
  frame.image_info.width = 1280;
  EXPECT_EQ(madeAfter(), 2u);
  frame.light = frame.image_type = 1;
  EXPECT_EQ(madeAfter(), 3u);
  EXPECT_EQ(detector.made.back().imageType, 3u);
  EXPECT_EQ(madeAfter(), 3u);
  frame.light = frame.image_type = 0;
  frame.fps = 25;
  EXPECT_EQ(madeAfter(), 4u);

  // Each frame of a call meets a detector of its own type.
  Picture infrared = frame;
  infrared.light = infrared.image_type = infrared.index = 1;
  Results results;
  ASSERT_EQ(feed({frame, infrared}, &results), 0);
  ASSERT_EQ(results.size(), 2u);
  EXPECT_EQ(results[0]->obj_num + results[1]->obj_num, 2u);

  // The first frame gets no detector and brings no result. The failure does not stick: the second
  // frame of the same call has one made.
  detector.refuseCreations = 1;
  ASSERT_EQ(feed({picture(1, 0), picture(1, 1)}, &results), 0);
  ASSERT_EQ(results.size(), 1u);
  EXPECT_EQ(results[0]->obj_num, 1u);
}

TEST_F(Frames, AWarmFrameWithAHundredOutlinedObjectsAllocatesNothing) {
  detectorKeys += R"(, "output_instanceSegInfo": 1)";
  detector.objects.resize(100, detector.objects[0]);
  start();
  const zqyra_kmt_cb_info_t none{};
  handle->RegReleaseImageCallBack(handle, &none);
  Picture frame = picture(0, 0), *pictures[] = {&frame};
  zqyra_kmt_result_t **results = nullptr;
  const auto run = [&] {
    for (int i = 0; i < 100; ++i, ++frame.index) ASSERT_EQ(handle->ProcessImageMulti(handle, 1, pictures, &results), 0);
  };
  run();
  const int before = allocationCount();
  const uint32_t blocks = yra::heapUsage().allocCount;
  run();
  EXPECT_EQ(allocationCount(), before);
  EXPECT_EQ(yra::heapUsage().allocCount, blocks);
  // Two attribute pointers from each of 100 objects must be 200 different ones: memory that is
  // used again may not give two objects the same attribute.
  std::set<const void *> attrs;
  for (uint32_t i = 0; i < 100; ++i)
    attrs.insert(results[0]->obj_ptr[i].attr_data, results[0]->obj_ptr[i].attr_data + 2);
  EXPECT_EQ(attrs.size(), 200u);
}

TEST_F(AsyncFrames, ResultsAreTakenInPortions) {
  start();
  static std::atomic<int> done;
  // The counter is static because the callback captures nothing, so it has to start from 0 again
  // when the test is repeated.
  done = 0;
  const zqyra_kmt_cb_info_t count{{[](void *) { ++done; }}, nullptr};
  handle->RegProcessDoneCallBack(handle, &count);
  zqyra_kmt_result_t **list = nullptr, *mine[5];
  uint32_t num = 3, end = 7;
  EXPECT_EQ(handle->GetResults(handle, &num, &list), -107);
  EXPECT_EQ(num, 0u);
  EXPECT_EQ(handle->GetResultsV2(handle, &(num = 5), mine, &end), -107);
  EXPECT_EQ(end, 7u);

  for (uint32_t i = 0; i < 8; ++i) ASSERT_EQ(feed({picture(0, i)}), 0);
  ASSERT_TRUE(eventually([] { return done == 8; }));
  ASSERT_EQ(handle->GetResults(handle, &(num = 2), &list), 0);
  EXPECT_EQ((std::vector<uint32_t>{num, list[0]->frame_id, list[1]->frame_id}), (std::vector<uint32_t>{2, 0, 1}));
  // Room, number given, end flag. Six results are left: a room of 0 or 0xFFFFFFFF gets none, 2
  // gets two, and 5 gets the remaining four, with the flag set because nothing is left.
  const std::array<uint32_t, 3> portions[] = {{0, 0, 0}, {0xFFFFFFFF, 0, 0}, {2, 2, 0}, {5, 4, 1}};
  for (const auto [room, given, ended] : portions) {
    EXPECT_EQ(handle->GetResultsV2(handle, &(num = room), mine, &end), 0);
    EXPECT_EQ(num, given);
    EXPECT_EQ(end, ended);
  }
}

TEST_F(AsyncFrames, OnlyResultsThatAreOutAreReleased) {
  start();
  ASSERT_EQ(feed({picture(0, 0)}), 0);
  zqyra_kmt_result_t *const result = take(1).at(0);
  zqyra_kmt_result_t copy = *result;
  // An address within a result that is out is still not a result. Of the five pointers one
  // releases; null, the copy, this one and the repetition make the four lines in the log.
  auto *const inside = reinterpret_cast<zqyra_kmt_result_t *>(&result->obj_ptr);
  // What the application writes into a result must not lead the release astray.
  result->obj_num = result->obj_ptr[0].attr_num = 1000;
  result->pic = nullptr;
  release({nullptr, &copy, inside, result, result});
  EXPECT_EQ(releasedCount(), 1u);
  EXPECT_EQ(log.count("is not out, passed over"), 4);
}

TEST_F(AsyncFrames, TheAlternatePictureIsCopied) {
  common += R"(, "alg_scene_sub_func": 16)";
  start();
  detector.hold();
  ASSERT_EQ(feed({picture(1, 0)}), 0);
  detector.awaitFrame();
  {
    // The alternate lives in this block alone and is gone before the detector goes on. The first
    // frame, held in the detector, keeps the second from being looked at until then.
    const auto alternate = std::make_unique<Picture>(picture(0, 1));
    alternate->image_info.width = 640;
    Picture infrared = picture(1, 1);
    infrared.image_type = 2;
    infrared.pic_ext = alternate.get();
    ASSERT_EQ(feed({infrared}), 0);
  }
  detector.letGo();
  EXPECT_EQ(take(2).at(1)->obj_num, 1u);
  EXPECT_EQ(detector.lastPicture.image_info.width, 640u);
  EXPECT_EQ(detector.lastPicture.image_info.camera_id, 1u);  // region and size filters go by it
}

TEST_F(AsyncFrames, DestructionReleasesWhatIsInFlightWaitingAndHeld) {
  pipeline = R"({"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN", "runmode": 4})";
  start();
  // Of these 40 frames 3 are taken and 37 wait to be fetched. The 8 that follow are stopped by the
  // held detector, which makes 48 pictures in three states.
  for (uint32_t i = 0; i < 40; ++i) ASSERT_EQ(feed({picture(i % 4, i)}), 0);
  take(3);
  const yra::opu::Pools &pools = *yra::opu::ZQYRA_OPU_GetObjFromItf(handle)->pools;
  ASSERT_TRUE(eventually([&] { return pools.waiting.count() == 37; }));
  detector.hold();
  for (uint32_t i = 40; i < 48; ++i) ASSERT_EQ(feed({picture(i % 4, i)}), 0);
  std::thread later([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(30));
    detector.letGo();
  });
  destroy();
  later.join();
  EXPECT_EQ(releasedCount(), 48u);
}

TEST_F(AsyncFrames, AFeederWaitsUntilAResultIsReleased) {
  caps.max_channel_nr = 1;
  common += R"(, "extend_queue_len": 1)";
  start();
  std::thread feeder([&] {
    for (uint32_t i = 0; i < 3; ++i) EXPECT_EQ(feed({picture(0, i)}), 0);
  });
  const Results first = take(2);
  EXPECT_TRUE(eventually([&] { return log.has("qOPUPicQue is empty"); }));
  release(first);
  EXPECT_EQ(take(1).at(0)->frame_id, 2u);
  feeder.join();
}

TEST_F(AsyncFrames, AWaitingFeederHoldsUpNeitherASetNorTheDisabling) {
  caps.max_channel_nr = 2;
  common += R"(, "extend_queue_len": 0)";
  start();
  ASSERT_EQ(feed({picture(0, 0)}), 0);
  const Results held = take(1);
  // It gets the record for its first picture, and waits for the second.
  std::thread feeder([&] { EXPECT_EQ(feed({picture(0, 1), picture(1, 1)}), -2003); });
  EXPECT_TRUE(eventually([&] { return log.has("qOPUPicQue is empty"); }));
  auto region = PARAMETER_SET(region_filter, REGION_FILTER);
  EXPECT_EQ(send(region), 0);
  std::thread disabler([&] { EXPECT_EQ(itf()->SetEnable(itf(), 0), 0); });
  // The feeder is joined before the held result is released: it has to be woken by the disabling
  // and not by a free record. The disabling itself may wait for that result.
  feeder.join();
  release(held);
  disabler.join();

  EXPECT_EQ(itf()->SetEnable(itf(), 1), 0);
  // Needs both records, so the one that the refused call had taken must be back.
  ASSERT_EQ(feed({picture(0, 1), picture(1, 1)}), 0);
  EXPECT_EQ(take(2).size(), 2u);
}

TEST_F(AsyncFrames, AFeederThatOutrunsTheDetectorHoldsUpNoSet) {
  start();
  releaseWhenDone();
  detector.hold();
  std::atomic<bool> feeding{true};
  std::thread feeder([&] {
    for (uint32_t i = 0; feeding; ++i) ASSERT_EQ(feed({picture(0, i), picture(1, i)}), 0);
  });
  zqyra_sdk_container_s *const container = yra::opu::ZQYRA_OPU_GetObjFromItf(handle)->container;
  // Putdata without data is tried until it returns something other than 0, which is taken as the
  // sign that the container is full and the feeder has outrun the detector.
  EXPECT_TRUE(eventually([&] { return container->Putdata(container, nullptr, 1, nullptr) != 0; }));
  std::atomic<int> done{0};
  std::thread setter([&] {
    auto region = PARAMETER_SET(region_filter, REGION_FILTER);
    for (region.camera_id = 0; region.camera_id < 4; ++region.camera_id, ++done) EXPECT_EQ(send(region), 0);
  });
  EXPECT_TRUE(eventually([&] { return done == 4; }));
  // The flag has to fall before the detector goes on, and the detector has to go on before the
  // join, since the feeder may be waiting inside a call.
  feeding = false;
  detector.letGo();
  setter.join();
  feeder.join();
}

// Of the two cameras that are disabled, one has a place already.
TEST_F(AsyncFrames, ACallThatWaitedBringsNoDisabledCameraBack) {
  caps.max_channel_nr = 3;
  common += R"(, "extend_queue_len": 0)";
  start();
  ASSERT_EQ(feed({picture(0, 0), picture(2, 0)}), 0);
  Results held = take(2);
  std::thread feeder([&] { EXPECT_EQ(feed({picture(0, 1), picture(1, 1), picture(2, 1)}), 0); });
  EXPECT_TRUE(eventually([&] { return log.has("qOPUPicQue is empty"); }));
  // The two results may arrive in either order. Camera 2's goes back first, because disabling that
  // camera would wait for it; camera 0's is kept to hold up the call until both cameras are
  // disabled.
  if (held[0]->camera_id == 0) std::swap(held[0], held[1]);
  release({held[0]});
  EXPECT_EQ(disableCamera(1), 0);
  EXPECT_EQ(disableCamera(2), 0);
  release({held[1]});
  feeder.join();
  held = take(1);
  EXPECT_EQ(held[0]->camera_id, 0u);
  EXPECT_EQ(releasedCount(), 4u);
  release(held);

  // There is room for two others, and later for the disabled ones.
  ASSERT_EQ(feed({picture(3, 0), picture(4, 0)}), 0);
  // Camera 0 has one of the three places. Were 1 or 2 back in another, there would be no room for
  // both of these cameras.
  release(take(2));
  EXPECT_EQ(disableCamera(3), 0);
  ASSERT_EQ(feed({picture(1, 2)}), 0);
  EXPECT_EQ(take(1)[0]->camera_id, 1u);
}

TEST_F(Frames, ACameraThatEndsWithItsLastFrameComesBackWithACallThatWaited) {
  start();
  detector.hold();
  std::thread first([&] { EXPECT_EQ(feed({lastPicture(0, 0)}), 0); });
  detector.awaitFrame();
  std::thread second([&] { EXPECT_EQ(process(picture(0, 1)).obj_num, 1u); });
  // Gives the second call time to arrive behind the first. If it comes late the test still passes,
  // but without having waited.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  detector.letGo();
  first.join();
  second.join();
}

// Eight threads want the lock again at once, so each has seven turns before its own. The scheduler may delay a few.
TEST_F(Frames, TheHandleServesFirstWhoCameFirst) {
  start();
  yra::opu::zqyra_opu_obj_s &obj = *yra::opu::ZQYRA_OPU_GetObjFromItf(handle);
  for (yra::opu::QueueLock *const lock : {&obj.lock, &obj.feedLock}) {
    std::atomic<int> turns{0};
    int overtaken = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 8; ++i) {
      threads.emplace_back([&] {
        for (int own = 0; own < 100; ++own) {
          // Read before the lock is asked for. Up to seven others may finish in between, and 8
          // leaves one to spare. overtaken can be a plain int, because it is changed under the
          // lock. The limit of 20 is for 8 * 100 turns.
          const int arrival = turns;
          const std::lock_guard<yra::opu::QueueLock> turn(*lock);
          overtaken += turns - arrival > 8;
          std::this_thread::sleep_for(std::chrono::microseconds(50));
          ++turns;
        }
      });
    }
    for (std::thread &thread : threads) thread.join();
    EXPECT_LT(overtaken, 20);
  }
}

TEST_F(Frames, AThreadThatIsCancelledWhileItWaitsForTheHandleTakesItsTurnFirst) {
  start();
  yra::opu::QueueLock &lock = yra::opu::ZQYRA_OPU_GetObjFromItf(handle)->feedLock;
  std::atomic<bool> served{false};
  std::unique_lock<yra::opu::QueueLock> turn(lock);
  std::thread cancelled([&] {
    const std::lock_guard<yra::opu::QueueLock> own(lock);
    served = true;
  });
  // The thread has to be in the queue when the cancellation comes, and the cancellation has to be
  // pending before the lock is free. A thread that gave up its turn would leave served false.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(pthread_cancel(cancelled.native_handle()), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  turn.unlock();
  cancelled.join();
  EXPECT_TRUE(served);
}

TEST_F(Frames, SynchronousCallsInARowLetAWaitingSetGoFirst) {
  start();
  yra::opu::TurnLock &lock = yra::opu::ZQYRA_OPU_GetObjFromItf(handle)->sync.lock;
  log.clear();
  int firsts = 0;
  for (int i = 1; i <= 20; ++i) {
    std::unique_lock<yra::opu::TurnLock> turn(lock);
    std::thread setter([&] { EXPECT_EQ(disableCamera(9), 0); });
    // The line is logged before the setter gets the lock; the pause after it lets the setter queue
    // up. Lines add up over the rounds, hence the comparison with i.
    EXPECT_TRUE(eventually([&] { return log.count("UpdateAlgorithmInfo, AlgType") == i; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    // Unlocking and locking again at once is what calls in a row do. If the setter went first, its
    // complaint about camera 9 is in the log by now. At least 15 of 20 rounds must go that way,
    // which leaves room for the scheduler.
    turn.unlock();
    turn.lock();
    firsts += log.count("Cannot find CameraID 9") == i;
    turn.unlock();
    setter.join();
  }
  EXPECT_GT(firsts, 14);
}

TEST_F(AsyncFrames, DisablingACameraWaitsForItsResults) {
  start();
  ASSERT_EQ(feed({picture(0, 0), picture(1, 0)}), 0);
  const Results results = take(2);
  std::thread disabler([&] {
    EXPECT_EQ(disableCamera(0), 0);
    EXPECT_EQ(releasedCount(), 1u);
  });
  EXPECT_TRUE(eventually([&] { return log.has("delete channel , camera id 0"); }));
  // Picks the result of camera 0 in either order: with camera 0 in front this is results[0], with
  // camera 1 in front results[1]. Camera 1's stays out, hence the count of 1.
  release({results[results[0]->camera_id]});
  disabler.join();
}

TEST_F(AsyncFrames, StillsOnTheirWayKeepTheDetectorOfACameraThatEnds) {
  caps.source_mode = ZQYRA_KMT_SOURCE_PICTURE;
  detector.find = [find = detector.find](const Picture &frame, FakeDetector::Objects &out) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return find(frame, out);
  };
  for (const char *const how : {R"("instMode": 1)", R"("runmode": 1)"}) {
    pipeline = R"({"algName": "OPU_ALGID_OD_YRA_CNN", "batchSize": 1, )" + std::string(how) + "}";
    start();
    for (uint32_t i = 0; i < 4; ++i) ASSERT_EQ(feed({picture(0, i)}), 0);
    // With stills this returns before the results are taken, while slow frames are still under
    // way. They need the detector, so it must not go away with the camera.
    EXPECT_EQ(disableCamera(0), 0);
    for (const zqyra_kmt_result_t *const result : take(4)) EXPECT_EQ(result->obj_num, 1u) << how;
    destroy();
  }
}

// The second channel is the emptier one when the camera comes back, but its earlier frames are in the first.
TEST_F(AsyncFrames, AStillsCameraThatComesBackOvertakesNoneOfItsFrames) {
  caps.source_mode = ZQYRA_KMT_SOURCE_PICTURE;
  common += R"(, "container_channels": 2)";
  pipeline = R"({"algName": "OPU_ALGID_OD_YRA_CNN", "batchSize": 1})";
  detector.find = [find = detector.find](const Picture &frame, FakeDetector::Objects &out) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return find(frame, out);
  };
  start();
  for (uint32_t camera = 0; camera < 3; ++camera) ASSERT_EQ(feed({picture(camera, 0)}), 0);
  EXPECT_EQ(disableCamera(1), 0);
  // At 5 ms or more per picture, these nine keep the first channel busy while the camera is
  // disabled and comes back with frame 10. Altogether 3 + 9 + 1 = 13 results come.
  for (uint32_t i = 1; i < 10; ++i) ASSERT_EQ(feed({picture(0, i)}), 0);
  EXPECT_EQ(disableCamera(0), 0);
  ASSERT_EQ(feed({picture(0, 10)}), 0);
  std::vector<uint32_t> order;
  for (const zqyra_kmt_result_t *const result : take(13)) {
    if (result->camera_id == 0) order.push_back(result->frame_id);
  }
  EXPECT_EQ(order, (std::vector<uint32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
}

TEST_F(AsyncFrames, DisablingHurriesFramesThroughAndWaitsForTheirRelease) {
  start();
  releaseWhenDone();
  detector.hold();
  for (uint32_t i = 0; i < 6; ++i) ASSERT_EQ(feed({picture(0, i)}), 0);
  std::thread disabler([&] {
    EXPECT_EQ(itf()->SetEnable(itf(), 0), 0);
    EXPECT_EQ(releasedCount(), 6u);
  });
  // The flush has begun while the held detector stops the six frames. A new frame is refused from
  // then on, before the old ones are through.
  EXPECT_TRUE(eventually([&] { return log.has("Start flush data..."); }));
  EXPECT_EQ(feed({picture(0, 6)}), -2003);
  detector.letGo();
  disabler.join();
}

TEST_F(AsyncFrames, FourCamerasWhileSettingsChange) {
  common += R"(, "debug": 1, "container_channels": 2, "extend_queue_len": 2)";
  detectorKeys += R"(, "output_instanceSegInfo": 1)";
  start();
  releaseWhenDone();
  std::atomic<int> feeding{4};
  std::vector<std::thread> cameras;
  for (uint32_t camera = 0; camera < 4; ++camera) {
    cameras.emplace_back([&, camera] {
      for (uint32_t i = 0; i < 300; ++i) {
        if (feed({picture(camera, i)}) != 0) std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
      --feeding;
    });
  }
  zqyra_kmt_region_list_t area = rectangle(0, 0, 500, 500);
  auto region = PARAMETER_SET(region_filter, REGION_FILTER);
  region.region_detect = &area;
  auto scene = PARAMETER_SET(alg_scene, ALG_SCENE);
  // Runs once even if the cameras are already through. Camera 2 is disabled in rounds 1, 5, 9 and
  // so on, the handle in 3, 11, 19; the callback registered above keeps releasing the results that
  // they wait for.
  for (uint32_t round = 0; round == 0 || feeding > 0; ++round) {
    region.camera_id = round % 4;
    EXPECT_EQ(send(region), 0);
    EXPECT_EQ(send(scene), 0);
    EXPECT_EQ(debug({"opu", "print", round % 2 ? "frames" : "caps"}), 0);
    if (round % 4 == 1) {
      EXPECT_EQ(disableCamera(2), 0);
    }
    if (round % 8 != 3) continue;
    EXPECT_EQ(itf()->SetEnable(itf(), 0), 0);
    EXPECT_EQ(itf()->SetEnable(itf(), 1), 0);
  }
  for (std::thread &camera : cameras) camera.join();
}

}  // namespace
