/*
 * Drives the thread tracer through its C interface and reads the JSON file it writes back as a
 * list of events. The usual path is that a thread signs in, Init gives the signed-in threads their
 * sample buffers, stamps mark begins and ends, and Report writes the samples followed by the
 * threads' names. The tests sign in from short-lived threads and mostly report after those have
 * been joined, since samples outlast their thread. The tracer's state is shared by the whole
 * process, so the fixture tears it down after each test.
 */
#include "sdk/core/utils/utils_thrtracer.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <nlohmann/json.hpp>
#include <thread>
#include <vector>

#include "sdk/core/env.h"
#include "tests/support/log_capture.h"

namespace {

// Every thread of a test ends in it, so that the next test finds no thread signed in.
class ThrTracer : public testing::Test {
 protected:
  // The result of unlink is ignored because a test may end without having written a report.
  void TearDown() override {
    ZQYRA_SDK_Utils_ThrTracer_DeInit();
    unlink(path_.c_str());
  }

  // The numbers 4, 17 and 3 come back in the report as batchSize, frameId and cameraId of a closed
  // span. The result is handed on so that tests can tell a recorded stamp (0) from a refused one
  // (-1).
  static int stamp(const char *phase, const char *name = "resize") {
    const zqyra_utils_tracer_info_s info{4, 17, name, nullptr, 3};
    return ZQYRA_SDK_Utils_ThrTracer_Stamp("generic", phase, &info);
  }

  // Besides the samples, the list holds one naming event for each thread, so sizes expected by the
  // tests are samples plus threads: four samples of one thread give 5.
  nlohmann::json report() {
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrTracer_Report(path_.c_str()), 0);
    std::ifstream file(path_);
    return nlohmann::json::parse(file).at("traceEvents");
  }

  std::string path_ = testing::TempDir() + "trace" + std::to_string(getpid()) + ".json";
  LogCapture log_;
};

// Of the five stamps, the leading end is discarded because nothing has begun, which leaves B, B, B
// and E as events 0 to 3 and the thread's name as event 4. The quotes in the name check that it is
// escaped in the JSON.
TEST_F(ThrTracer, PairsAnEndWithTheLastBeginOfItsName) {
  std::thread([&] {
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "worker \"1\""), 0);
    ASSERT_EQ(ZQYRA_SDK_Utils_ThrTracer_Init(), 0);
    stamp("E");
    stamp("B");
    // The sleep gives up the processor once between the two begins. If the end were paired with
    // the first begin, its count of voluntary switches would not be 0.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
    stamp("B");
    // A begin of another name lies between the pair and must not be taken for its partner.
    stamp("B", "other");
    stamp("E");
  }).join();

  const nlohmann::json events = report();
  EXPECT_TRUE(log_.has("tracer: 4 events written, 1 discarded, file " + path_)) << log_.all();
  ASSERT_EQ(events.size(), 5u);
  EXPECT_EQ(events[0]["ph"], "B");
  EXPECT_TRUE(events[0]["args"].empty());
  EXPECT_EQ(events[3]["ph"], "E");
  const nlohmann::json &span = events[3]["args"];
  EXPECT_EQ(span["voluntary"], 0) << "the sleep belongs to the first begin";
  EXPECT_EQ(span["batchSize"], 4);
  EXPECT_EQ(span["frameId"], 17);
  EXPECT_EQ(span["cameraId"], 3);
  EXPECT_EQ(events[4]["args"]["name"], "worker \"1\"");
  EXPECT_EQ(events[4]["tid"], events[0]["tid"]);

  // The thread has ended, and with its samples goes its place.
  ZQYRA_SDK_Utils_ThrTracer_Reset();
  EXPECT_EQ(ZQYRA_SDK_Utils_ThrTracer_Report(path_.c_str()), -1);
  EXPECT_TRUE(log_.has("nothing to report"));
}

// About half of the span is spent in a busy loop and half asleep, so wall time reaches at least
// 40000 microseconds while thread time (tts) stays behind it.
TEST_F(ThrTracer, TellsHowMuchOfTheTimeWasComputed) {
  std::thread([&] {
    ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "half asleep");
    ZQYRA_SDK_Utils_ThrTracer_Init();
    stamp("B");
    const auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(20);
    while (std::chrono::steady_clock::now() < until) {
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    stamp("E");
  }).join();

  const nlohmann::json events = report();
  const double wall = events[1]["ts"].get<double>() - events[0]["ts"].get<double>();
  const double computed = events[1]["tts"].get<double>() - events[0]["tts"].get<double>();
  EXPECT_GE(wall, 40000);
  // The tolerance of just over one point leaves room for a duty cycle given as a whole percentage.
  EXPECT_NEAR(events[1]["args"]["dutycycle(%)"].get<double>(), computed * 100 / wall, 1.01);
}

// The stamp after the 65536th finds the buffer full, empties it and is itself stored. The report
// therefore has that one sample and the thread's name.
TEST_F(ThrTracer, StartsAgainWhenAThreadsBufferIsFull) {
  std::thread([&] {
    ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "busy");
    ZQYRA_SDK_Utils_ThrTracer_Init();
    for (int i = 0; i < 65537; ++i) ASSERT_EQ(stamp("B"), 0);
  }).join();
  EXPECT_EQ(log_.count("tracer: limit of 65536 samples reached by thread"), 1);
  EXPECT_EQ(report().size(), 2u);
}

// Walks through the missing steps in order: a stamp before SignIn, then one after SignIn but
// before Init. Each is refused with its own message.
TEST_F(ThrTracer, RefusesWhatItCannotRecord) {
  std::thread([&] {
    EXPECT_EQ(stamp("B"), -1);
    EXPECT_TRUE(log_.has("is not registered"));
    ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "early");
    EXPECT_EQ(stamp("B"), -1);
    EXPECT_TRUE(log_.has("no sample buffer"));
    EXPECT_EQ(report().size(), 1u) << "the thread's name alone";
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrTracer_Report("/no such folder/trace.json"), -1);
  }).join();
}

// The variable has to be set before SignIn, which already announces the delay. It is removed at
// the end so that later tests record at once.
TEST_F(ThrTracer, SkipsTheFirstSeconds) {
  yra::env::set("YRA_TRACE_SKIP", "3600");
  std::thread([&] {
    ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "patient");
    EXPECT_TRUE(log_.has("tracer: recording starts after 3600 seconds"));
    ZQYRA_SDK_Utils_ThrTracer_Init();
    EXPECT_EQ(stamp("B"), -1);
    EXPECT_TRUE(log_.has("stamp before recording starts"));
  }).join();
  yra::env::unset("YRA_TRACE_SKIP");
}

// Runs f on threads that have all signed in before the first call of Init.
template <class F>
void record(int threads, F f) {
  std::atomic<int> signedIn{0};
  std::atomic<bool> go{false};
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) {
    // The threads capture f and both flags by reference, which holds because all of them are
    // joined before this function returns.
    all.emplace_back([&] {
      EXPECT_EQ(ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "recorded"), 0);
      ++signedIn;
      while (!go) std::this_thread::yield();
      f();
    });
  }
  while (signedIn < threads) std::this_thread::yield();
  // The threads are let go only after Init, so none of them stamps without a buffer.
  ZQYRA_SDK_Utils_ThrTracer_Init();
  go = true;
  for (std::thread &thread : all) thread.join();
}

// One begin from each of 128 threads gives 128 samples and 128 names, hence 256 events. A single
// new thread then takes all 128 places, and as it is still alive, the next sign-in finds none to
// take over.
TEST_F(ThrTracer, TakesThePlacesOfEndedThreadsAgain) {
  record(128, [] { stamp("B"); });
  std::thread([&] {
    EXPECT_EQ(report().size(), 256u) << "kept until somebody needs the places";
    for (int i = 0; i < 128; ++i) ASSERT_EQ(ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "new"), 0);
    EXPECT_EQ(ZQYRA_SDK_Utils_ThrTracer_SignIn(nullptr, "one too many"), -1);
  }).join();
}

// Results of the stamps are ignored because a stamp may fall between DeInit and Init. The
// debugging thread goes round until the last of the three stamping threads has counted running
// down to 0.
TEST_F(ThrTracer, BuffersComeAndGoWhileThreadsStamp) {
  std::atomic<int> running{3};
  std::thread debugging([&] {
    while (running > 0) {
      ZQYRA_SDK_Utils_ThrTracer_Report(path_.c_str());
      ZQYRA_SDK_Utils_ThrTracer_Reset();
      ZQYRA_SDK_Utils_ThrTracer_DeInit();
      ZQYRA_SDK_Utils_ThrTracer_Init();
    }
  });
  record(3, [&] {
    for (int i = 0; i < 5000; ++i) stamp(i % 2 ? "E" : "B");
    --running;
  });
  debugging.join();
}

}  // namespace
