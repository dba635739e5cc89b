// Pictures of 12 x 6 pixels in every colour space, each plane in memory that ends with its last sample.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "algutils/include/kepo_types.h"

struct PlaneForm {
  int rows;
  int bytes;  // of a row
};

// Colour space codes that share one memory layout, with their planes in address order.
struct PictureForm {
  std::vector<uint32_t> color_spaces;
  std::vector<PlaneForm> planes;
  // Set where the chroma rows take their step from uv_stride.
  bool subsampled = false;
};

inline const PictureForm kPictureForms[] = {
    {{0, 19}, {{6, 12}, {3, 6}, {3, 6}}, true},
    {{1}, {{6, 12}, {6, 6}, {6, 6}}, true},
    {{2, 20}, {{6, 24}}},
    {{3, 4, 5, 9, 10, 11}, {{6, 12}}},
    {{6}, {{6, 12}, {6, 12}}},
    {{7, 16, 18}, {{6, 12}, {6, 12}, {6, 12}}},
    {{8, 17}, {{6, 36}}},
    {{12, 15}, {{6, 12}, {3, 12}}, true},
    {{13, 25, 180}, {{6, 24}}},
    {{14, 21, 22, 23}, {{6, 48}}},
    {{26}, {{6, 24}, {6, 24}}},
};

// Owns the memory its picture points to. The form is held by reference and has to outlive it.
class TestPicture {
 public:
  static constexpr int kGap = 4;  // bytes behind each row but the last

  TestPicture(const PictureForm &form, uint32_t color_space) : form_(form) {
    picture_.image_info.width = 12;
    picture_.image_info.height = 6;
    picture_.image_info.color_space = color_space;
    picture_.image_info.stride = step(0);
    if (form.subsampled) picture_.image_info.uv_stride = step(1);
    void **const addresses[] = {&picture_.buffer_addr1.addr1, &picture_.buffer_addr1.addr2,
                                &picture_.buffer_addr1.addr3};
    for (size_t i = 0; i < form.planes.size(); ++i) {
      const PlaneForm &plane = form.planes[i];
      // The last row has no gap: 6 rows of 12 bytes take 5 * 16 + 12 = 92, so reading a full last
      // step would leave the memory.
      std::vector<uint8_t> memory((plane.rows - 1) * step(i) + plane.bytes);
      // The sequence runs on across planes, so they differ in content. It starts with 7 * 73 + 41
      // = 552, which is 40 as a byte, and repeats only after 256 bytes.
      for (uint8_t &byte : memory) byte = next_ = static_cast<uint8_t>(next_ * 73 + 41);
      // Growth of the outer vector moves the inner ones but not their bytes, so addresses stored
      // earlier stay valid.
      memory_.push_back(std::move(memory));
      *addresses[i] = memory_[i].data();
    }
  }
  // A copy would keep addresses into the memory of the first picture.
  TestPicture(const TestPicture &) = delete;
  TestPicture &operator=(const TestPicture &) = delete;

  operator zqyra_pic_tag &() { return picture_; }
  zqyra_pic_tag *operator->() { return &picture_; }
  zqyra_pic_tag *get() { return &picture_; }
  int step(size_t plane) const { return form_.planes[plane].bytes + kGap; }
  // Without the gaps.
  std::string samples(size_t plane) const {
    std::string text;
    for (int y = 0; y < form_.planes[plane].rows; ++y) {
      text.append(reinterpret_cast<const char *>(&memory_[plane][y * step(plane)]), form_.planes[plane].bytes);
    }
    return text;
  }

 private:
  const PictureForm &form_;
  zqyra_pic_tag picture_{};
  std::vector<std::vector<uint8_t>> memory_;
  uint8_t next_ = 7;
};
