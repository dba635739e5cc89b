/*
 * Checks the debug helpers: settings made by command, pictures handed to a callback, and counts of
 * function calls. The fixture registers save and a prefix before each test; save copies what
 * arrives into the global saved, which the tests then inspect. These settings outlive a test, so
 * the destructor takes callback and prefix away and sets the profile period and the log level
 * back.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "algutils/include/img_debug.h"
#include "algutils/include/img_preprocess.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

struct Saved {
  std::string name;
  int flag;
  std::vector<uint8_t> samples;
};
// Global because the callback has no argument for data of its own.
std::vector<Saved> saved;

void save(zqyra_pic_tag *picture, const char *name, int flag) {
  const auto *const data = static_cast<const uint8_t *>(picture->buffer_addr1.addr1);
  // Reads width * height bytes in one go, which suits a gray picture without gaps between its
  // rows.
  saved.push_back({name, flag, {data, data + picture->image_info.width * picture->image_info.height}});
}

class ImageDebug : public testing::Test {
 protected:
  ImageDebug() {
    saved.clear();
    ImageDebug_SetSaveCallback(save);
    ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PREFIX, prefix_);
  }
  ~ImageDebug() override {
    uint32_t off = 0;
    ImageDebug_SetSaveCallback(nullptr);
    ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PREFIX, nullptr);
    ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PROFILE, &off);
    ZQYRA_ALG_Log_SetModuleLevel("vorpane", 3);
  }
  const DataTypes services_;
  AlgLogCapture log_;
  char prefix_[8] = "run7";
};

TEST_F(ImageDebug, Settings) {
  int32_t value = 77;
  EXPECT_EQ(ImageDebug_GetParam2(), 190);
  EXPECT_EQ(ImageDebug_GetParam3(), 4);
  EXPECT_EQ(ImageDebug_GetParam4(), -1);
  EXPECT_EQ(ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PARAM3, &value), 0);
  EXPECT_EQ(ImageDebug_GetParam2(), 190);
  EXPECT_EQ(ImageDebug_GetParam3(), 77);
  EXPECT_EQ(ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PARAM3, nullptr), -1);
  EXPECT_EQ(ZQYRA_ImageDebug(5, &value), -1);
  EXPECT_NE(log_.take().find("invalid cmd:5\n"), std::string::npos);
}

TEST_F(ImageDebug, HandsPicturesOn) {
  uint8_t samples[] = {1, 2, 3, 4};
  zqyra_pic_tag picture;
  ZQYRA_ImageInit(&picture, 2, 2, ZQYRA_COLORSPACE_GRAY, samples, nullptr);
  EXPECT_EQ(ImageDebug_SaveResult(std::string(2000, 'x').c_str(), &picture, ZQYRA_IMAGE_DEBUG_PICTURE), 0);
  ASSERT_EQ(saved.size(), 2u);
  // 5 characters of prefix and 1018 of the name make 1023; the rest of the 2000 is cut off.
  EXPECT_EQ(saved[0].name, "run7_" + std::string(1018, 'x'));
  // One picture is handed on twice, first with flag 1 and then with flag 0.
  EXPECT_EQ(saved[0].flag, 1);
  EXPECT_EQ(saved[1].flag, 0);
  EXPECT_EQ(ImageDebug_SaveResult("a", nullptr, ZQYRA_IMAGE_DEBUG_PICTURE), -1);
  ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PREFIX, nullptr);
  // Without a prefix nothing is saved, and even null arguments give 0.
  EXPECT_EQ(ImageDebug_SaveResult(nullptr, nullptr, ZQYRA_IMAGE_DEBUG_PICTURE), 0);
  EXPECT_EQ(saved.size(), 2u);
}

TEST_F(ImageDebug, SpreadsFloats) {
  // The smallest float becomes 0 and the largest 255. In the first row 0.5 gives (0.5 + 1) / 2 *
  // 255 = 191.25, cut to 191. Equal values have no span to divide by and become 0.
  const struct {
    float in[4];
    std::vector<uint8_t> out;
  } rows[] = {
      {{-1, 0, 1, 0.5f}, {0, 127, 255, 191}},
      {{10, 20, 30, 10}, {0, 127, 255, 0}},
      {{5, 5, 5, 5}, {0, 0, 0, 0}},
  };
  zqyra_pic_tag picture;
  for (const auto &row : rows) {
    ZQYRA_ImageInit(&picture, 2, 2, ZQYRA_COLORSPACE_GRAY, const_cast<float *>(row.in), nullptr);
    saved.clear();
    EXPECT_EQ(ImageDebug_SaveResult("f", &picture, ZQYRA_IMAGE_DEBUG_FLOATS), 0);
    ASSERT_EQ(saved.size(), 1u);
    EXPECT_EQ(saved[0].samples, row.out);
  }
  // Three samples for each pixel do not fit where chroma is shared.
  picture.image_info.color_space = ZQYRA_COLORSPACE_NV12;
  EXPECT_EQ(ImageDebug_SaveResult("f", &picture, ZQYRA_IMAGE_DEBUG_FLOATS), -1);
}

TEST_F(ImageDebug, CountsTheCallsOfAllThreads) {
  uint32_t period = 50;
  ZQYRA_ImageDebug(ZQYRA_IMAGE_DEBUG_PROFILE, &period);
  ZQYRA_ALG_Log_SetModuleLevel("vorpane", 4);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([] {
      for (int i = 0; i < 25; ++i) CFunctionProfile("resize");
    });
  }
  for (std::thread &thread : threads) thread.join();
  const std::string text = log_.take();
  // 4 * 25 = 100 calls with a period of 50 make two reports. A call lost between the threads would
  // leave 99 and so a single report.
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 2);
  EXPECT_NE(text.find("Function: resize total:"), std::string::npos);
  EXPECT_NE(text.find(" count:100\t"), std::string::npos);
}

}  // namespace
