#define ALG_LOG_TAG "drov_os"
#include "models/src/os/OsBase.h"

#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"

namespace yra::models {

namespace {

constexpr int32_t kMaskDepth = 8, kMaxClasses = 100;

void takeHigher(const float *__restrict scores, size_t step, int32_t width, uint8_t index, float *__restrict best,
                uint8_t *__restrict classes) {
  for (int32_t x = 0; x < width; ++x) {
    const float score = scores[x * step];
    classes[x] = score > best[x] ? index : classes[x];
    best[x] = score > best[x] ? score : best[x];
  }
}

// Of equal scores the first class wins.
void matrix_to_mask(const FloatBlob &blob, int32_t entry, float *best, zqyra_alg_os_mask_t &mask) {
  const int32_t width = blob.width();
  for (int32_t y = 0; y < blob.height(); ++y) {
    uint8_t *const classes = mask.data + int64_t{y} * width;
    std::fill_n(classes, width, 0);
    for (int32_t x = 0; x < width; ++x) best[x] = *blob.at(entry, 0, y, x);
    for (int32_t c = 1; c < std::min(blob.channels(), kMaxClasses); ++c) {
      if (blob.hasDenseRows()) {
        takeHigher(blob.at(entry, c, y), 1, width, c, best, classes);
      } else {
        takeHigher(blob.at(entry, c, y), blob.steps[3] / sizeof(float), width, c, best, classes);
      }
    }
  }
  mask.width = mask.stride = width;
  mask.height = blob.height();
  mask.depth = kMaskDepth;
}

}  // namespace

int OsBase::Show() const {
  showNames("drov_os");
  printf(DROV_YELLOW("\tclass_num:%d\n"), class_num_);
  showLists();
  return 0;
}

int needSegmentation(const AlgBase *alg) {
  DROV_NEED_TEXT(dynamic_cast<const OsBase *>(alg), "/param/alg_type", "the model does not segment");
  return 0;
}

int OsSem::parse_alg_param() {
  DROV_LOGGED(OsBase::parse_alg_param(), "OsBase::parse_alg_param()");  // a mask needs no types
  return Show();
}

int OsSem::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  DROV_NEED(bottom_names_.size() == 1 && FloatBlob().read(engine(), bottom_names_[0]) == 0, "/param/bottom");
  Block block;
  block.leastSize = 1 << 20;
  return takeBlock(block);
}

int OsSem::PostProcess(Inputs, Outputs output, int32_t bs) {
  DROV_CALL(output_clear_by_type(output, bs));
  DROV_REQUIRE(bottom_names_.size() == 1, "bottom_names_.size() !=1 error");
  FloatBlob blob;
  ALG_CHECK_STATUS(blob.read(engine(), bottom_names_[0], bs));
  best_.resize(blob.width());
  for (int32_t i = 0; i < bs; ++i) {
    zqyra_alg_os_mask_t *const mask = recordOf<zqyra_alg_os_output_t>(output[i]).mask;
    DROV_REQUIRE(mask != NULL && mask->data != NULL, "mask is null");
    matrix_to_mask(blob, i, best_.data(), *mask);
  }
  return 0;
}

int OsSem::Control(uint32_t cmd, void *prm) {
  if (cmd != KEPO_COM_GET_MASK_INFO) return OsBase::Control(cmd, prm);
  DROV_REQUIRE(prm != NULL, "Control prm is null");
  DROV_REQUIRE(bottom_names_.size() == 1, "un support multi bottom");
  FloatBlob blob;
  ALG_CHECK_STATUS(blob.read(engine(), bottom_names_[0]));
  auto &mask = *static_cast<zqyra_alg_os_mask_t *>(prm);
  mask.size = sizeof mask;
  mask.height = std::max(mask.height, blob.height());
  mask.width = std::max(mask.width, blob.width());
  mask.depth = std::max(mask.depth, kMaskDepth);
  mask.stride = std::max(mask.stride, mask.width);
  mask.data = nullptr;
  return 0;
}

}  // namespace yra::models
