/*
 * Checks the levels that decide what is logged, the exact form of a printed line, and the
 * replacement of the output function while another thread prints. Levels and output are shared by
 * the whole process. The tests therefore put the default level back, capture the text or
 * unregister their own output when they are done.
 */
#include "algutils/include/alg_log.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/support/alg_log_capture.h"

namespace {

// The level is read before the test body runs and put back afterwards, even if an ASSERT ends the
// test early.
struct DefaultLevel : testing::Test {
  const uint32_t before = ZQYRA_ALG_Log_GetLevel();
  ~DefaultLevel() override { ZQYRA_ALG_Log_SetModuleLevel("Vorpane", before); }
};

TEST_F(DefaultLevel, HoldsForModulesWithoutALevelOfTheirOwn) {
  EXPECT_EQ(ZQYRA_ALG_Log_GetLevel(), 3u);
  // Setting returns the level that was in force until then: first the default 3, then the 4 of
  // this call.
  EXPECT_EQ(ZQYRA_ALG_Log_SetModuleLevel("of its own", 4), 3u);
  EXPECT_EQ(ZQYRA_ALG_Log_SetModuleLevel("of its own", 2), 4u);
  EXPECT_EQ(ZQYRA_ALG_Log_SetModuleLevel("vorpane", 5), 3u) << "another module than \"Vorpane\"";
  // "Vorpane" holds the default, so the module that was never set follows it to 1 while the two
  // with their own levels keep them.
  EXPECT_EQ(ZQYRA_ALG_Log_SetModuleLevel("Vorpane", 1), 3u);
  EXPECT_EQ(ZQYRA_ALG_Log_GetModuleLevel("never set"), 1u);
  EXPECT_EQ(ZQYRA_ALG_Log_GetModuleLevel("of its own"), 2u);
  EXPECT_EQ(ZQYRA_ALG_Log_GetModuleLevel("vorpane"), 5u);

  AlgLogCapture log;
  EXPECT_EQ(ALG_BAD_PARAMETER("x > 0"), -2) << "whether it is printed or not";
  EXPECT_EQ(log.take(), "");
}

TEST(AlgLog, LineHasModuleLevelAndTheEndOfThePath) {
  // The path has 10 + 50 characters. Its last 50 are printed after three dots, so the first ten
  // vanish entirely.
  const std::string path = "/ten chars" + std::string(50, 'p');
  const std::string place = "..." + std::string(50, 'p') + ":7 in f] ";
  // Levels are padded on the left to seven characters, giving two more spaces before "Error",
  // while the nine of "Statistic" are not cut.
  const struct {
    const char *level;
    std::string prefix;
  } rows[] = {
      {"Error", "[\033[1;31mzqgrv   Error\033[0m][" + place},
      {"Fatal", "[\033[1;31mzqgrv   Fatal\033[0m][" + place},
      {"Warning", "[\033[1;33mzqgrv Warning\033[0m][" + place},
      {"Statistic", "[\033[1;32mzqgrv Statistic\033[0m][" + place},
  };
  AlgLogCapture log;
  for (const auto &row : rows) {
    EXPECT_EQ(ZQYRA_ALG_Log_Print("zqgrv", row.level, path.c_str(), 7, "f", "%d%%\n", 5), 0);
    EXPECT_EQ(log.take(), row.prefix + "5%\n");
  }

  ZQYRA_ALG_Log_Print("zqgrv", "Error", "a", 7, "f", "%s", "");
  EXPECT_EQ(log.take(), "") << "no prefix without a message";
  ZQYRA_ALG_Log_Print("zqgrv", "Error", "a", 7, "f", "%s", std::string(5000, 'm').c_str());
  // The limit holds for the whole line, prefix included, so the message loses its end.
  EXPECT_EQ(log.take().size(), 4095u);
}

TEST(AlgLog, HiddenPlaceChangesLettersOnly) {
  AlgLogCapture log;
  ZQYRA_ALG_Log_Print("zqgrv", "_Error", "ab-Z", 7, "f", "ab\n");
  // The leading underscore asks for the hidden place and is not printed itself. The line number
  // and the message stay readable.
  const std::string line = log.take();
  EXPECT_EQ(line.rfind("[\033[1;31mzqgrv   Error\033[0m][", 0), 0u) << line;
  EXPECT_EQ(line.find("ab-Z"), std::string::npos) << line;
  EXPECT_NE(line.find(":7 "), std::string::npos) << line;
  EXPECT_EQ(line.substr(line.size() - 5), "] ab\n");
}

// A function must never be called with the context of another one.
TEST(AlgLog, OutputAndContextChangeTogether) {
  // Static, because the lambda below may not capture if it is to become a plain function pointer,
  // and because the addresses serve as template arguments.
  static std::atomic<int> mixed{0};
  static int first, second;
  // Each context type yields a function of its own that knows its one right context at compile
  // time. A pair put together from two registrations is counted in mixed.
  const auto checker = [](auto context) {
    return zqyra_alg_log_output_s{[](void *c, int, const char *, va_list) {
                                    if (c != decltype(context)::value) ++mixed;
                                    return 0;
                                  },
                                  decltype(context)::value};
  };
  const zqyra_alg_log_output_s outputs[] = {checker(std::integral_constant<int *, &first>()),
                                            checker(std::integral_constant<int *, &second>())};
  // Registered before the thread starts, so every line it prints reaches one of the two checkers.
  ZQYRA_ALG_Log_RegOutput(&outputs[0]);
  std::thread printer([] {
    for (int i = 0; i < 20000; ++i) ZQYRA_ALG_Log_Print("m", "Info", "f", 1, "f", "x");
  });
  for (int i = 0; i < 20000; ++i) ZQYRA_ALG_Log_RegOutput(&outputs[i & 1]);
  printer.join();
  // Only after the join, when nobody prints any more, and before outputs goes out of scope.
  ZQYRA_ALG_Log_RegOutput(nullptr);
  EXPECT_EQ(mixed, 0);
}

}  // namespace
