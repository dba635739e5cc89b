/*
 * Checks CRC-32 sums, first on a unit object that the fixture builds, then through the C entry
 * points on a handle made for one test. The running sum goes in and out through the same pointer,
 * so data can be summed in parts, and the tests compare such parts with the whole. The condition
 * of a refused call is read back from the captured log.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

struct Crc32Test : testing::Test {
  DataTypes dataTypes;
  AlgLogCapture log;
  AlgUtilsUnitContext context;
  AlgUtilsACCUnit unit{&context};

  uint32_t crc(const void *data, size_t size, uint32_t before = 0) {
    EXPECT_EQ(unit.CRC32(data, size, &before), 0);
    return before;
  }
};

TEST_F(Crc32Test, KnownValues) {
  EXPECT_EQ(crc("123456789", 9), 0xCBF43926);
  EXPECT_EQ(crc("The quick brown fox jumps over the lazy dog", 43), 0x414FA339u);
  // No bytes leave the running sum as it was; the entry point, in contrast, refuses a length of 0.
  EXPECT_EQ(crc("", 0, 77), 77u);
}

TEST_F(Crc32Test, DependsOnTheBytesAloneAndNotOnTheirParts) {
  std::vector<uint8_t> data(200);
  std::iota(data.begin(), data.end(), 100);
  for (size_t begin = 0; begin < 9; ++begin) {
    uint32_t byByte = 0;
    for (size_t size = 1; begin + size <= data.size(); ++size) {
      const uint8_t *const at = data.data() + begin;
      byByte = crc(at + size - 1, 1, byByte);
      ASSERT_EQ(crc(at, size), byByte) << begin << " " << size;
      // The split is at a third, 3 + 7 bytes for a size of 10; sizes 1 and 2 give an empty first
      // part.
      ASSERT_EQ(crc(at + size / 3, size - size / 3, crc(at, size / 3)), byByte) << begin << " " << size;
    }
  }
}

TEST_F(Crc32Test, EntryPoints) {
  kepo_grv_platform_config_t config{};
  zqyra_alg_utils_create_param_tag param{&config, "crc", nullptr, 0, 0, {}};
  void *handle = nullptr;
  ASSERT_EQ(ZQYRA_ALG_Utils_Create(&handle, &param), 0);
  uint32_t value = 0;
  EXPECT_EQ(ZQYRA_ALG_Utils_CRC32(handle, "1234", 4, &value), 0);
  // Goes on from the sum of "1234", so the two entry points together must reach the value of
  // "123456789".
  EXPECT_EQ(ZQYRA_ALG_Utils_CRC32_u64(handle, "56789", 5, &value), 0);
  EXPECT_EQ(value, 0xCBF43926);

  const struct {
    void *handle;
    const char *data;
    uint32_t size;
    uint32_t *crc;
    const char *condition;
  } rows[] = {{nullptr, "1", 1, &value, "handle != NULL"},
              {handle, nullptr, 1, &value, "buf != NULL"},
              {handle, "1", 0, &value, "len > 0"},
              {handle, "1", 1, nullptr, "crc != NULL"}};
  for (const auto &row : rows) {
    EXPECT_EQ(ZQYRA_ALG_Utils_CRC32(row.handle, row.data, row.size, row.crc), -2);
    EXPECT_EQ(log.failedCheck(), row.condition);
  }
  EXPECT_EQ(value, 0xCBF43926);
  EXPECT_EQ(ZQYRA_ALG_Utils_Destroy(handle), 0);
}

}  // namespace
