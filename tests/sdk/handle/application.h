// A camera program for the tests. At its end every picture that it has fed must have come back exactly once, with its
// private_data, and the library must stop with nothing left over.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "sdk/include/zqyra_kmt.h"
#include "tests/sdk/handle/fakes.h"
#include "tests/support/log_capture.h"

using Picture = zqvis_pic_v2_tag;
using Results = std::vector<zqyra_kmt_result_t *>;
using Box = std::array<int, 4>;

inline Box boxOf(const zqyra_rect_tag &rect) {
  return {rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y};
}

// A zeroed parameter set with its head.
#define PARAMETER_SET(type, code) parameterSet<zqyra_kmt_##type##_t>(ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_##code)
template <class Set>
Set parameterSet(uint32_t code) {
  Set set{};
  set.head = {sizeof set, code};
  return set;
}

template <class Attr>
const Attr &attrOf(const zqyra_kmt_obj_info_t &object, uint32_t index) {
  return *reinterpret_cast<const Attr *>(object.attr_data[index]);
}

// NV12 of 1920 x 1080, whose planes nobody reads, with a private_data that no other picture has.
Picture picture(uint32_t camera, uint32_t index);
zqyra_kmt_region_list_t rectangle(int left, int top, int right, int bottom);
// Writes a file into a folder of the test's own and gives its path.
std::string writeFile(const std::string &name, const std::string &text);
// False after ten seconds.
bool eventually(const std::function<bool()> &condition);

class Application : public testing::Test {
 protected:
  void SetUp() override;
  void TearDown() override;

  // Writes the configuration from the members below.
  void configure();
  void create();
  int initialise();
  // All three.
  void start();
  void destroy();

  template <class Set>
  int send(Set &set) {
    return itf()->UpdateAlgorithmInfo(itf(), &set.head);
  }
  int debug(std::vector<std::string> words);
  int disableCamera(int32_t camera);

  int feed(std::vector<Picture> pictures, Results *results = nullptr);
  // One frame through a synchronous handle.
  const zqyra_kmt_result_t &process(const Picture &frame);
  // Waits for so many results of an asynchronous handle.
  Results take(uint32_t count);
  void release(const Results &results);
  size_t releasedCount();

  zqyra_common_interface_t *itf() const { return &handle->common_itf; }

  // Members of "common", of the detector's section, further entries of "algs", and the entries of the pipeline.
  std::string common = R"("use_alg_scene": 1)";
  std::string detectorKeys = R"("is_output": 1)";
  std::string algs;
  std::string pipeline = R"({"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN"})";
  zqyra_kmt_caps_t caps{};
  zqyra_kmt_init_t init = PARAMETER_SET(init, INIT);

  LogCapture log;
  ScriptedDetector detector;
  FakeAlgorithms algorithms;
  yra_handle_t *handle = nullptr;
  std::function<void(const Picture &)> onRelease;

 private:
  using Key = std::tuple<uint32_t, uint32_t, const void *>;
  static Key keyOf(const Picture &frame) { return {frame.image_info.camera_id, frame.index, frame.private_data}; }
  std::string cfgFile_;
  std::mutex lock_;
  std::vector<Key> fed_, released_;
};

// An entry of the pipeline for an algorithm that has an instance for each camera.
inline std::string perCamera(const std::string &name) {
  return R"({"algName": "ZQYRA_KMT_ALGID_)" + name + R"(", "runmode": 1})";
}

inline std::string shared(const std::string &name) {
  return R"({"algName": "ZQYRA_KMT_ALGID_)" + name + R"("})";
}
