// Pictures for tests. Every plane ends at a page that nobody may touch, so that a read or write behind it ends the
// test.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstring>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include "algutils/include/img_preprocess.h"

constexpr uint32_t I420 = 0, I422 = 1, GRAY = 3, I444 = 7, RGB24 = 8, NV12 = 12, ARGB = 14, NV21 = 15, RGB24P = 16,
                   BGR24 = 17, BGR24P = 18, YUYV = 20, RGBA = 21, ABGR = 22, BGRA = 23;

class GuardedMemory {
 public:
  explicit GuardedMemory(size_t size) : size_(size) {
    const size_t page = sysconf(_SC_PAGESIZE);
    mapped_ = (size + page - 1) / page * page + page;
    void *const base = mmap(nullptr, mapped_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (base == MAP_FAILED) throw std::bad_alloc();
    base_ = static_cast<uint8_t *>(base);
    mprotect(base_ + mapped_ - page, page, PROT_NONE);
    data_ = base_ + mapped_ - page - size;
  }
  ~GuardedMemory() { munmap(base_, mapped_); }
  GuardedMemory(const GuardedMemory &) = delete;
  GuardedMemory &operator=(const GuardedMemory &) = delete;

  uint8_t *data() const { return data_; }
  size_t size() const { return size_; }

 private:
  size_t size_, mapped_;
  uint8_t *base_, *data_;
};

// How a colour space lies in memory: the samples of a column of each plane, and the pixels and lines that it stands
// for.
struct PlaneForm {
  const char *samples;  // x: an alpha byte
  int pixels = 1;
  int lines = 1;
};

struct Form {
  uint32_t space;
  std::vector<PlaneForm> planes;
};

inline const std::vector<Form> &forms() {
  static const std::vector<Form> all = {
      {ZQYRA_COLORSPACE_I420, {{"Y"}, {"U", 2, 2}, {"V", 2, 2}}},
      {ZQYRA_COLORSPACE_I422, {{"Y"}, {"U", 2}, {"V", 2}}},
      {ZQYRA_COLORSPACE_GRAY, {{"Y"}}},
      {ZQYRA_COLORSPACE_I444, {{"Y"}, {"U"}, {"V"}}},
      {ZQYRA_COLORSPACE_RGB24, {{"RGB"}}},
      {ZQYRA_COLORSPACE_NV12, {{"Y"}, {"UV", 2, 2}}},
      {ZQYRA_COLORSPACE_ARGB, {{"xRGB"}}},
      {ZQYRA_COLORSPACE_NV21, {{"Y"}, {"VU", 2, 2}}},
      {ZQYRA_COLORSPACE_RGB24P, {{"R"}, {"G"}, {"B"}}},
      {ZQYRA_COLORSPACE_BGR24, {{"BGR"}}},
      {ZQYRA_COLORSPACE_BGR24P, {{"B"}, {"G"}, {"R"}}},
      {ZQYRA_COLORSPACE_YUYV, {{"YUYV", 2}}},
      {ZQYRA_COLORSPACE_RGBA, {{"RGBx"}}},
      {ZQYRA_COLORSPACE_ABGR, {{"xBGR"}}},
      {ZQYRA_COLORSPACE_BGRA, {{"BGRx"}}},
  };
  return all;
}

inline const Form &formOf(uint32_t space) {
  for (const Form &form : forms()) {
    if (form.space == space) return form;
  }
  throw std::out_of_range("no such colour space");
}

class GuardedPicture {
 public:
  // gap_: bytes between a row and the next one. The samples are random, and the same for a seed.
  GuardedPicture(uint32_t space, int width, int height, int gap_ = 0, uint32_t seed = 1)
      : form(formOf(space)), gap(gap_) {
    ZQYRA_ImageInit(&pic, width, height, space, nullptr, nullptr);
    void **const addresses[] = {&pic.buffer_addr1.addr1, &pic.buffer_addr1.addr2, &pic.buffer_addr1.addr3};
    for (size_t k = 0; k < form.planes.size(); ++k) {
      const PlaneForm &plane = form.planes[k];
      const int columns = (width + plane.pixels - 1) / plane.pixels, rows = (height + plane.lines - 1) / plane.lines;
      // An odd row of YUYV ends in the middle of a column.
      const int bytes = space == ZQYRA_COLORSPACE_YUYV ? 2 * width : columns * static_cast<int>(strlen(plane.samples));
      uint32_t &stride = plane.pixels > 1 && k ? pic.image_info.uv_stride : pic.image_info.stride;
      stride = bytes + gap;
      memory_.push_back(std::make_unique<GuardedMemory>(stride * (rows - 1) + bytes));
      const GuardedMemory &memory = *memory_.back();
      *addresses[k] = memory.data();
      for (size_t i = 0; i < memory.size(); ++i) memory.data()[i] = (seed = seed * 1103515245 + 12345) >> 20;
    }
  }

  // The sample of a channel (Y, U, V, R, G, B or x) for a pixel. Null where there is none.
  uint8_t *sample(char channel, int x, int y) const {
    for (size_t k = 0; k < form.planes.size(); ++k) {
      const PlaneForm &plane = form.planes[k];
      const char *at = strchr(plane.samples, channel);
      if (!at) continue;
      if (channel == 'Y' && x % plane.pixels) at = strchr(at + 1, channel);
      const uint32_t stride = plane.pixels > 1 && k ? pic.image_info.uv_stride : pic.image_info.stride;
      return memory_[k]->data() + y / plane.lines * stride + x / plane.pixels * strlen(plane.samples) +
             (at - plane.samples);
    }
    return nullptr;
  }

  // Of all planes, for comparisons.
  std::string bytes() const {
    std::string all;
    for (const auto &plane : memory_) all.append(reinterpret_cast<const char *>(plane->data()), plane->size());
    return all;
  }
  void copyFrom(const GuardedPicture &other) {
    for (size_t k = 0; k < memory_.size(); ++k)
      memcpy(memory_[k]->data(), other.memory_[k]->data(), memory_[k]->size());
  }

  const Form &form;
  const int gap;
  zqyra_pic_tag pic{};

 private:
  std::vector<std::unique_ptr<GuardedMemory>> memory_;
};

inline std::string channelsOf(uint32_t space) {
  return space == GRAY ? "Y" : *formOf(space).planes[0].samples == 'Y' ? "YUV" : "RGB";
}

inline void paint(const GuardedPicture &picture, const uint8_t (&samples)[3]) {
  const std::string channels = channelsOf(picture.form.space);
  for (uint32_t y = 0; y < picture.pic.image_info.height; ++y) {
    for (uint32_t x = 0; x < picture.pic.image_info.width; ++x) {
      for (size_t c = 0; c < channels.size(); ++c) *picture.sample(channels[c], x, y) = samples[c];
    }
  }
}

inline zqyra_pic_tag onlyPhysical(zqyra_pic_tag pic) {
  pic.buffer_addr2 = pic.buffer_addr1;
  pic.buffer_addr1 = {};
  return pic;
}
