/*
 * Checks that environment variables are read as numbers or text, and that reading stays correct
 * during writes by another thread.
 */
#include "sdk/core/env.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

namespace env = yra::env;

// A leading zero does not mean octal, and the default of 99 serves unset names, not unreadable
// text.
TEST(Env, ReadsNumbersAsTheirWritersMeanThem) {
  const struct {
    const char *text;
    int64_t value;
  } cases[] = {{"12", 12},   {"-3", -3}, {"7 s", 7}, {"010", 10}, {"0x1F", 31},
               {"0X10", 16}, {"0x", 0},  {"on", 0},  {"", 0}};
  for (const auto &c : cases) {
    ASSERT_TRUE(env::set("YRA_TEST_NUMBER", c.text));
    EXPECT_EQ(env::number("YRA_TEST_NUMBER", 99), c.value) << '"' << c.text << '"';
  }
  env::unset("YRA_TEST_NUMBER");
  EXPECT_EQ(env::number("YRA_TEST_NUMBER", 99), 99);
  EXPECT_FALSE(env::get("YRA_TEST_NUMBER"));
  EXPECT_FALSE(env::set("NO=NAME", "1"));
}

TEST(Env, StaysReadableWhileItChanges) {
  env::set("YRA_TEST_STEADY", "steady");
  std::thread writer([] {
    // 200 names are rewritten with changing lengths while the main thread reads.
    for (int i = 0; i < 2000; ++i) env::set(("YRA_TEST_" + std::to_string(i % 200)).c_str(), std::string(i % 50, 'x'));
  });
  for (int i = 0; i < 2000; ++i) ASSERT_EQ(env::get("YRA_TEST_STEADY"), "steady");
  writer.join();
}

}  // namespace
