// What a camera program does with the public header alone: frames with coloured boxes for the sample model, and the
// library from its start to its stop.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "sdk/include/zqyra_kmt.h"

// NV12, grey but for its boxes.
class Frame {
 public:
  // By the object type that the sample model gives them.
  enum Colour : uint32_t { kRed = 1, kGreen = 2, kBlue = 6 };

  Frame(int width, int height) : width_(width), height_(height), bytes_(width * height * 3 / 2, 128) {}

  Frame &paint(Colour colour, zqyra_rect_tag box) {
    const uint8_t y = colour == kRed     ? 95
                      : colour == kGreen ? 125
                                         : 83,
                  u = colour == kRed     ? 107
                      : colour == kGreen ? 95
                                         : 198;
    const uint8_t v = colour == kRed ? 202 : colour == kGreen ? 67 : 104;
    for (int row = box.ul.y; row <= box.lr.y; ++row) {
      for (int column = box.ul.x; column <= box.lr.x; ++column) {
        bytes_[row * width_ + column] = y;
        bytes_[(height_ + row / 2) * width_ + column] = column % 2 ? v : u;
      }
    }
    return *this;
  }

  zqvis_pic_v2_tag picture(uint32_t camera, uint32_t index) {
    zqvis_pic_v2_tag picture{};
    picture.size = sizeof picture;
    picture.index = index;
    picture.image_info = {width_, height_, width_, 0, ZQYRA_COLORSPACE_NV12, 0, camera, 0, 0, 0};
    picture.buffer_addr1[0] = bytes_.data();
    picture.buffer_addr1[1] = bytes_.data() + width_ * height_;
    return picture;
  }

 private:
  uint32_t width_, height_;
  std::vector<uint8_t> bytes_;
};

inline bool liesAt(const zqyra_rect_tag &box, const zqyra_rect_tag &expected, int tolerance) {
  return std::max({abs(box.ul.x - expected.ul.x), abs(box.ul.y - expected.ul.y), abs(box.lr.x - expected.lr.x),
                   abs(box.lr.y - expected.lr.y)}) <= tolerance;
}

// Null for an object without one.
inline const zqyra_kmt_polygon_t *outlineOf(const zqyra_kmt_obj_info_t &object) {
  for (uint32_t i = 0; i < object.attr_num; ++i) {
    if (object.attr_data[i]->type != ZQYRA_KMT_ATTR_INSTANCE_SEG) continue;
    return reinterpret_cast<const zqyra_kmt_attr_instance_seg_t *>(object.attr_data[i])->polygon;
  }
  return nullptr;
}

// Results come in pixels. Functions answer 0, or the status of the first call that failed.
struct CameraProgram {
  // By config.json in the folder, which becomes the working one.
  int create(const char *folder, uint32_t scheduleMode, int cameras) {
    if (chdir(folder) != 0) return -1;
    zqyra_kmt_caps_t caps{};
    caps.byte_size = sizeof caps;
    caps.cfg_file = "./config.json";
    int status = ZQYRA_KMT_Init();
    started = status == 0;
    if (status == 0) status = ZQYRA_KMT_GetCap(&caps);
    caps.schedule_mode = scheduleMode;
    caps.source_mode = ZQYRA_KMT_SOURCE_VIDEO;
    caps.max_channel_nr = cameras;
    caps.support_rel_coordinate = 0;
    return status == 0 ? ZQYRA_KMT_CreateHandle(&handle, &caps) : status;
  }

  int onRelease(zqyra_kmt_release_image_fn function, void *userData) {
    zqyra_kmt_cb_info_t callback{{}, userData};
    callback.func.release_image = function;
    return handle->RegReleaseImageCallBack(handle, &callback);
  }

  int loadModel() {
    zqyra_kmt_init_t init{};
    return send(init, ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT);
  }

  template <class Set>
  int send(Set &set, uint32_t code) {
    set.head = {sizeof set, code};
    return handle->common_itf.UpdateAlgorithmInfo(&handle->common_itf, &set.head);
  }

  int feed(zqvis_pic_v2_tag picture, zqyra_kmt_result_t ***results = nullptr) {
    zqvis_pic_v2_tag *const list[] = {&picture};
    return handle->ProcessImageMulti(handle, 1, list, results);
  }

  // Undoes as much as has been done.
  int stop() {
    const int destroyed = handle ? handle->common_itf.DestoryHandle(&handle->common_itf) : 0;
    const int stopped = started ? ZQYRA_KMT_UnInit() : 0;
    *this = {};
    return destroyed != 0 ? destroyed : stopped;
  }

  bool started = false;
  yra_handle_t *handle = nullptr;
};
