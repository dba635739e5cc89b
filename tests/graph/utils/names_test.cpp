/*
 * Checks the translations between names and codes for node kinds, element types, colour spaces and
 * devices, and the switches that come from environment variables. Many of the cases go both ways,
 * so an entry changed on one side only shows. The answer to an unknown name differs from function
 * to function, and some of them also write a message. A switch is unset again in its test, since a
 * value left behind would reach the tests after it.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "algutils/include/fyn_inference.h"
#include "graph/src/utils/Datatype.h"
#include "graph/src/utils/Env.h"
#include "sdk/core/env.h"
#include "tests/support/alg_log_capture.h"

using namespace KEPO::GRV;

TEST(Names, NodeKinds) {
  AlgLogCapture log;
  EXPECT_EQ(convertStringToNodeType("Inference"), NodeTypeInference);
  // Both functions answer NodeTypeInvaild to an unknown name, but this one does so without a
  // message. Upper and lower case count.
  EXPECT_EQ(findNodeType("Detr"), NodeTypeDetr);
  EXPECT_EQ(findNodeType("detr"), NodeTypeInvaild);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(convertStringToNodeType("preproc"), NodeTypeInvaild);
  EXPECT_NE(log.take().find("this nodetype preproc is no support now \n"), std::string::npos);
  EXPECT_STREQ(convertNodeTypeToString(NodeTypeROIAlign), "RoiAlign");
  for (const int32_t none : {-1, 24, 0xEFFF}) EXPECT_EQ(convertNodeTypeToString(none), nullptr);
}

TEST(Names, ElementTypes) {
  struct Case {
    const char *text;
    int32_t type;
    const char *back;
    int32_t bytes;
    uint32_t infer;
    int32_t yolo;
  };
  AlgLogCapture log;
  // text and back differ where a name is another word for a type: "mix" gives 3, which is "int16".
  // 0xC004 is type 4 with 12 in the bits from 12 up, which makes it int32_q12.
  for (const Case &c : {Case{"uint8", 0, "uint8", 1, FYN_DT_UINT8, -1},
                        {"FP32", 5, "fp32", 4, FYN_DT_FLOAT32, 0},
                        {"fp16", 7, "fp16", 2, FYN_DT_FLOAT16, 1},
                        {"mix", 3, "int16", 2, FYN_DT_INT16, -1},
                        {"int32_q12", 0xC004, "int32_q12", 4, FYN_DT_INT32_Q12, 2},
                        {"fp64", 6, "fp64", 8, FYN_DT_UNSUPPORTED, -1},
                        {"float", -1, "", -1, FYN_DT_UNSUPPORTED, -1}}) {
    EXPECT_EQ(convertStrToMatDt(c.text), c.type) << c.text;
    EXPECT_EQ(convertMatDtToStr(c.type), c.back) << c.text;
    EXPECT_EQ(GetMatDtSize(c.type), c.bytes) << c.text;
    EXPECT_EQ(syncMatDtToInferDt(c.type), c.infer) << c.text;
    EXPECT_EQ(syncMatDtToYoloPostDt(c.type), c.yolo) << c.text;
    EXPECT_EQ(inferDtToSyncMatDt(c.infer), c.infer == FYN_DT_UNSUPPORTED ? -1 : c.type) << c.text;
  }
  EXPECT_EQ(convertMatDtToStr(KEPO_MATRIX_8UC4), "8uc4");
  EXPECT_EQ(syncMatDtToInferDt(KEPO_MATRIX_16SC3), FYN_DT_INT16);
  EXPECT_EQ(getKepoDataTypeSize(8), 0u);
}

TEST(Names, ColorSpaces) {
  AlgLogCapture log;
  for (const char *const text : {"i420", "y", "nv12", "nv21", "rgb", "rgbp", "bgr", "bgrp", "argb", "rgba", "bgra"}) {
    const uint32_t code = convertStrToCs(text);
    EXPECT_STREQ(convertCsToStr(zqyraCsToKepoCs(code)), text);
    EXPECT_EQ(kepoCsToZqyraCs(zqyraCsToKepoCs(code)), code) << text;
  }
  EXPECT_EQ(convertStrToCs("GRAY"), uint32_t{ZQYRA_COLORSPACE_GRAY});
  EXPECT_EQ(convertStrToCs("Rgb"), uint32_t{GRV_COLORSPACE_NONE});
  EXPECT_STREQ(convertCsToStr(9), "unknown");
  EXPECT_EQ(zqyraCsToKepoCs(1), uint32_t{KEPO_YRA_COLORSPACE_NR});
  EXPECT_EQ(kepoCsToZqyraCs(103), uint32_t{GRV_COLORSPACE_NONE});
}

TEST(Names, DevicesAndModes) {
  AlgLogCapture log;
  // An empty name picks a default without a message, unlike an unknown one, which gives 0 and is
  // logged.
  EXPECT_EQ(convertStrToInferDevices(""), 7);
  EXPECT_EQ(convertStrToInferDevices("npu1"), 6);
  EXPECT_EQ(convertStrToDevices(""), 10);
  EXPECT_EQ(convertStrToDevices("DVPP"), 7);
  EXPECT_EQ(log.take(), "");
  EXPECT_EQ(convertStrToInferDevices("NPU"), 0);
  EXPECT_NE(log.take().find("Invalid run_device: NPU\n"), std::string::npos);
  EXPECT_EQ(convertStrToMemType("DEVICE"), 1);
  EXPECT_EQ(convertStrToMemType("pool"), 2);
  EXPECT_EQ(kepoScaleToGrvScale(3), 3);
  EXPECT_EQ(kepoScaleToGrvScale(-1), -1);
  EXPECT_EQ(grvScaleToKepoScale(7), 4);
  // The smallest value has no positive counterpart in 64 bits, so turning the sign first would
  // overflow.
  EXPECT_EQ(int_to_string(INT64_MIN), "-9223372036854775808");
}

TEST(Switches, Values) {
  struct Case {
    const char *text;
    int32_t value;
  };
  // Digits are read up to the first other character, and a result of 0 becomes 1: "0x10" stops
  // after the 0 and so counts as 1, while " 12x" gives 12.
  for (const Case &c : {Case{"3", 3}, {"0", 1}, {"-2", -2}, {" 12x", 12}, {"abc", 1}, {"0x10", 1}}) {
    yra::env::set("ZQGRV_PROFILE_COUNT", c.text);
    EXPECT_EQ(get_env_profile_count(), c.value) << c.text;
  }
  yra::env::unset("ZQGRV_PROFILE_COUNT");
  EXPECT_EQ(get_env_profile_count(), 1);

  EXPECT_EQ(get_env_dump_path(), "./");
  yra::env::set("ZQGRV_DUMP_PATH", "");
  // Set but empty is not the same as unset: no default takes its place.
  EXPECT_EQ(get_env_dump_path(), "");
  yra::env::unset("ZQGRV_DUMP_PATH");
}

TEST(Switches, ListShowsRawValues) {
  yra::env::set("ZQGRV_NODE_DUMP_FORMAT", "5");
  testing::internal::CaptureStdout();
  print_all_env();
  const std::string list = testing::internal::GetCapturedStdout();
  yra::env::unset("ZQGRV_NODE_DUMP_FORMAT");
  EXPECT_EQ(std::count(list.begin(), list.end(), '\n'), 13);
  EXPECT_EQ(list.find("------------------- [ZQGRV_DUMP_PATH]: ./ -------------------\n"), 0u);
  EXPECT_NE(list.find("[ZQGRV_NODE_DUMP_FORMAT]: 5 "), std::string::npos);
  // The list shows 0 for the unset count, where get_env_profile_count answers 1.
  EXPECT_NE(list.find("[ZQGRV_PROFILE_COUNT]: 0 "), std::string::npos);
}
