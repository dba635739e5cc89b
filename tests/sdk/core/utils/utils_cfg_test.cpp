/*
 * Loads small INI texts and checks what lookups by section, key and type return. load() writes the
 * text to a file, creates the configuration from it and removes the file; get() then fills item_,
 * from which the tests read the value. A test that never calls load() works with a null handle,
 * which TearDown leaves alone.
 */
#include "sdk/core/utils/utils_cfg.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>

#include "sdk/core/osa/osa_mutex.h"
#include "tests/support/log_capture.h"

namespace {

class Cfg : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(ZQYRA_SDK_Osa_MutexInit(), 0); }
  void TearDown() override {
    if (cfg_) {
      EXPECT_EQ(ZQYRA_SDK_Utils_Cfg_Delete(cfg_), 0);
    }
    EXPECT_EQ(ZQYRA_SDK_Osa_MutexDeInit(), 0);
  }

  void load(const char *text) {
    const std::string path = testing::TempDir() + "cfg_test" + std::to_string(getpid()) + ".ini";
    std::ofstream(path) << text;
    const zqyra_utils_cfg_prm_s prm{path.c_str(), {}};
    ASSERT_EQ(ZQYRA_SDK_Utils_Cfg_Create(&cfg_, &prm), 0);
    // The lookups come after this, so creation must have read all that they need.
    unlink(path.c_str());
  }

  int get(uint32_t type, const char *section, const char *key) {
    item_ = {section, key, type, {}};
    return ZQYRA_SDK_Utils_Cfg_Get(cfg_, &item_);
  }

  LogCapture log_;
  zqyra_utils_cfg_s *cfg_ = nullptr;
  zqyra_utils_cfg_item_s item_{};
};

TEST_F(Cfg, ReadsNumbersInTheirBase) {
  load("[Chip]\nHex = 0x10\noctal = 010\nminus = -1\nlarge = 0x1234567890\n");
  // Keys match in either case, 0x10 is 16 and 010 is octal 8. A stored -1 gives the same result
  // and value as a missing key.
  const struct {
    const char *key;
    uint32_t type;
    int result;
    int64_t value;
  } cases[] = {
      {"hex", ZQYRA_UTILS_CFG_I32, 0, 16},      {"HEX", ZQYRA_UTILS_CFG_I64, 0, 16},
      {"octal", ZQYRA_UTILS_CFG_I32, 0, 8},     {"minus", ZQYRA_UTILS_CFG_I32, -1, -1},
      {"missing", ZQYRA_UTILS_CFG_I32, -1, -1}, {"large", ZQYRA_UTILS_CFG_I64, 0, 0x1234567890},
      {"missing", ZQYRA_UTILS_CFG_I64, -1, -1},
  };
  for (const auto &c : cases) {
    EXPECT_EQ(get(c.type, "chip", c.key), c.result) << c.key;
    EXPECT_EQ(c.type == ZQYRA_UTILS_CFG_I32 ? item_.value.i32 : item_.value.i64, c.value) << c.key;
  }
  // The section is looked up first, so the bad type 3 goes unnoticed here.
  EXPECT_EQ(get(3, "board", "hex"), -1);
  EXPECT_FALSE(log_.has("invalid item_type")) << "a missing section is answered in silence";
  EXPECT_EQ(get(3, "chip", "hex"), -1);
  EXPECT_TRUE(log_.has("invalid item_type:3\n"));
}

TEST_F(Cfg, TakesTheFirstSectionThatBeginsWithTheText) {
  load("[network]\nname = long\n[net]\nname = short\nonly = here\n");
  // The text net also begins network, which comes first in the file, so the key that only [net]
  // has is not found.
  EXPECT_EQ(get(ZQYRA_UTILS_CFG_STRING, "net", "name"), 0);
  EXPECT_STREQ(item_.value.string, "long");
  EXPECT_EQ(get(ZQYRA_UTILS_CFG_STRING, "net", "only"), -1);
  EXPECT_EQ(item_.value.string, nullptr);
  // [Chip] answers to chip in the test of numbers, but a capital in the section asked for finds
  // nothing.
  EXPECT_EQ(get(ZQYRA_UTILS_CFG_STRING, "Network", "name"), -1);
}

TEST_F(Cfg, AnswersForAnEmptyFile) {
  load("");
  EXPECT_EQ(get(ZQYRA_UTILS_CFG_I32, "net", "name"), -1);
  EXPECT_TRUE(log_.has("cfgFile sectNum is 0\n"));
}

TEST_F(Cfg, RefusesWhatItCannotLoad) {
  // A value other than null, never followed, so that the reset to null can be seen.
  zqyra_utils_cfg_s *cfg = reinterpret_cast<zqyra_utils_cfg_s *>(8);
  const zqyra_utils_cfg_prm_s missing{"/no/such/file.ini", {}};
  const zqyra_utils_cfg_prm_s unnamed{};
  for (const zqyra_utils_cfg_prm_s *prm : {&missing, &unnamed, static_cast<const zqyra_utils_cfg_prm_s *>(nullptr)}) {
    EXPECT_EQ(ZQYRA_SDK_Utils_Cfg_Create(&cfg, prm), -1);
    EXPECT_EQ(cfg, nullptr);
  }
  EXPECT_TRUE(log_.has("Can't load cfgFile:/no/such/file.ini\n"));
  EXPECT_EQ(get(ZQYRA_UTILS_CFG_I32, "a", "b"), -1);
  EXPECT_TRUE(log_.has("Invalid hndl\n"));
}

}  // namespace
