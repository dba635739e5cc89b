/*
 * Checks how engine factories enter and leave the list of names, what an engine tells of its
 * version, and how the engine's data types map to matrix element types and back. The list is
 * shared by the whole process and already holds "npu" when the first test starts. Factories
 * created by a test must therefore be gone at its end, or the other names would remain.
 */
#include <gtest/gtest.h>

#include "algutils/src/inference/IInference.h"
#include "tests/support/alg_log_capture.h"

namespace {

using testing::internal::CaptureStdout;
using testing::internal::GetCapturedStdout;

// max must not exceed 3, the room in found. The returned count sets the end of the range, so
// unused null pointers never become strings.
std::vector<std::string> names(int max) {
  const char *found[3] = {};
  const int count = getInferEngineNames(found, max);
  return {found, found + count};
}

// Needed only for its registration by the inherited constructor; it makes no engine.
struct Factory : fyn::IInferenceFactory {
  using IInferenceFactory::IInferenceFactory;
  std::unique_ptr<fyn::IInference> create(const fyn::CreateParam &) override { return nullptr; }
};

TEST(Factories, RegisterWhileTheyLive) {
  using Names = std::vector<std::string>;
  EXPECT_EQ(names(3), Names{"npu"});
  {
    CaptureStdout();
    // "npu" is taken, so second is announced but not added. When it is destroyed, the factory that
    // held the name before must stay listed.
    const Factory other("gpu"), second("npu");
    EXPECT_EQ(GetCapturedStdout(),
              "IInference::IInferenceFactory support inference gpu.\n"
              "IInference::IInferenceFactory support inference npu.\n"
              "IInferenceFactory: inference npu is Existed Already\n");
    EXPECT_EQ(names(3), (Names{"gpu", "npu"}));
    EXPECT_EQ(names(1), Names{"gpu"});
    EXPECT_EQ(names(0), Names{});
  }
  EXPECT_EQ(names(3), Names{"npu"}) << "the second of that name took the first one along";
}

TEST(Factories, TellTheVersionOfAnEngine) {
  AlgLogCapture log;
  // The 7 is an input that must survive the call, while the zero and the null have to be replaced.
  fyn_engine_version_t version{7, 0, nullptr};
  EXPECT_EQ(FYN_GetInferEngineVersion("npu", &version), 0u);
  EXPECT_EQ(version.reserved, 7u);
  EXPECT_EQ(version.major_minor_patch, 0x1000000u);
  EXPECT_NE(version.buf, nullptr);
  EXPECT_EQ(FYN_GetInferEngineVersion("npu", nullptr), UINT32_MAX);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(FYN_GetInferEngineVersion("zqcnn", &version), UINT32_MAX);
  EXPECT_NE(log.take().find("getInferEngineVersion(zqcnn) failed!!!!\n"), std::string::npos);
  EXPECT_EQ(FYN_GetPlatformVersion(), -1);
}

TEST(Factories, DataTypesHaveElementTypes) {
  const uint32_t types[] = {KEPO_MATRIX_32F, KEPO_MATRIX_16F,     KEPO_MATRIX_8S, KEPO_MATRIX_32S,
                            KEPO_MATRIX_8U,  KEPO_MATRIX_32S_Q12, 0x8003};
  // The position in the table is the engine's code, so both directions are checked with one row.
  for (uint32_t code = 0; code < std::size(types); ++code) {
    EXPECT_EQ(dt_infer2matrix(code, 8), int(types[code]));
    EXPECT_EQ(dt_matrix2infer(types[code]), code);
  }
  EXPECT_EQ(dt_infer2matrix(FYN_DT_UNSUPPORTED, 0), -1);
  for (const uint32_t type : {0x13u, uint32_t{KEPO_MATRIX_8UC3}, uint32_t{KEPO_MATRIX_16U}, 0x8004u}) {
    EXPECT_EQ(dt_matrix2infer(type), FYN_DT_UNSUPPORTED) << type;
  }
}

}  // namespace
