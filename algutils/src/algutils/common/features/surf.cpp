/*
 * Runs SURF inside one unit's scratch memory. Preparation opens the matrices, sizes and takes the
 * memory in one go, and integrates the picture and the mask. Detection then builds the layers one
 * after another and searches a middle layer as soon as the layer above it is ready, because its
 * planes are soon reused. Description packs the keypoints that succeed to the front and publishes
 * them. Preparation must succeed first, since the builder and the describer work on the stack and
 * the description that it fills.
 */
#include "algutils/src/algutils/common/features/surf.h"

#include "algutils/src/algutils/common/filter/integral.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace yra::features {
namespace {

using algutils::SURFInvoker;

// The search needs three layers at a time, so the layers take turns on the planes of three.
constexpr int kLiveLayers = 3;

MatrixWindow windowOf(const Mat &plane, int elementSize) {
  return {plane.data, 2, static_cast<uint32_t>(plane.type), 1, {plane.rows, plane.cols}, {plane.step, elementSize}};
}

void integrate(const Mat &picture, const Mat &sum) {
  filter::integrate(windowOf(picture, 1), windowOf(sum, sizeof(uint32_t)), false);
}

}  // namespace

SurfRun::SurfRun(AlgUtilsACCUnit &unit, const SurfParam &param, const FeatureCall &call)
    : unit_(unit), param_(param), call_(call), results_(call), keypoints_(unit) {}

// visit(filter size, octave). Filters that are larger than the picture are left out, and so are octaves that are then
// without a middle layer.
template <class Visit>
void SurfRun::forEachLayer(const Visit &visit) const {
  // Given keypoints need no search, so the stack stays empty and no planes are taken.
  if (call_.useProvidedKeypoints) return;
  const int side = std::min(description_.image.rows, description_.image.cols);
  // Filters grow by 6 from layer to layer in octave 0, by 12 in octave 1, by 24 in octave 2. The
  // layer is 64 bits wide so that a large layer count cannot overflow the product.
  const auto sizeOf = [](int octave, int64_t layer) { return (algutils::kHessianBase + 6 * layer) << octave; };
  for (int octave = 0; octave < param_.nOctaves && sizeOf(octave, 2) <= side; ++octave) {
    // An octave has two layers more than nOctaveLayers, as the first and the last serve just as
    // neighbours: 3 gives layers 0 to 4, with 1 to 3 in the middle. Subtracting 2 from the layer
    // avoids an overflow at a huge parameter.
    for (int layer = 0; layer - 2 < param_.nOctaveLayers && sizeOf(octave, layer) <= side; ++layer)
      visit(static_cast<int>(sizeOf(octave, layer)), octave);
  }
}

bool SurfRun::prepare() {
  const Mat image = readPlane(call_.src);
  // The limits keep (cols + 1) * 4 and rows + 1 within an int.
  if (!results_ || !image.data || image.cols >= INT32_MAX / 4 || image.rows == INT32_MAX) return false;
  if (call_.useProvidedKeypoints) {
    if (!readKeypoints(call_.keypoints, keypoints_)) return false;
  } else if (call_.mask && !(mask_ = readPlane(call_.mask)).data) {
    return false;
  }
  // The sums have one row and one column more than the picture. Their rows are packed, because the
  // describer uses sum.cols as the pitch of its box offsets.
  stack_.sum = {image.rows + 1, image.cols + 1, KEPO_MATRIX_32S, nullptr, (image.cols + 1) * 4};
  description_ = {image, {}, results_.descriptors(), param_.extended != 0, param_.upright != 0, nullptr, nullptr};
  if (!takeMemory()) return false;
  // Copied after takeMemory, which gives the sum its data pointer.
  description_.sum = stack_.sum;
  integrate(image, stack_.sum);
  if (mask_.data) integrateMask();
  return true;
}

// Visits the layers once to count them and find the largest window; placeLayers visits the same
// ones again to fill the array of that length. The count starts at 0 and is added to, so this runs
// once per SurfRun.
bool SurfRun::takeMemory() {
  Mat &sum = stack_.sum;
  // A keypoint that is found is at most as large as the next filter.
  int64_t side = 0;
  const auto admit = [&](float size) { side = std::max<int64_t>(side, SURFInvoker::windowSide(size, sum)); };
  for (const KeyPoint &keypoint : keypoints_) admit(keypoint.size);
  forEachLayer([&](int size, int) {
    admit(size);
    ++stack_.count;
  });
  // Without descriptors no window is sampled, so the window and its taps take no memory.
  if (!description_.descriptors.data) side = 0;

  const int64_t sumBytes = int64_t{sum.rows} * sum.step, pixels = int64_t{sum.rows - 1} * (sum.cols - 1);
  uint8_t *maskSum;
  float *planes;
  // Three live layers with two planes each make 6 * pixels floats. Later octaves have smaller
  // planes and fit in the same space.
  if (!takeScratch(unit_, span(sum.data, sumBytes), span(maskSum, mask_.data ? sumBytes : 0),
                   span(binaryMask_, mask_.data ? pixels : 0), span(stack_.layers, stack_.count),
                   span(planes, stack_.count > 0 ? 2 * kLiveLayers * pixels : 0),
                   span(stack_.workRows, 3 * int64_t{sum.cols}), span(description_.window, side * side),
                   span(description_.taps, 2 * side))) {
    return false;
  }
  stack_.maskSum = sum;
  stack_.maskSum.data = mask_.data ? maskSum : nullptr;
  placeLayers(planes);
  return true;
}

void SurfRun::placeLayers(float *planes) {
  const Mat &image = description_.image;
  int index = 0;
  forEachLayer([&](int size, int octave) {
    const int rows = image.rows >> octave, cols = image.cols >> octave;
    const auto plane = [&](int64_t slot) {
      return Mat{rows, cols, KEPO_MATRIX_32F, reinterpret_cast<uint8_t *>(planes + slot * rows * cols), cols * 4};
    };
    // Layers 0, 1 and 2 take slots 0, 2 and 4, and layer 3 overwrites layer 0. Planes of different
    // octaves may overlap, as a search stays within one octave.
    const int slot = 2 * (index % kLiveLayers);
    stack_.layers[index++] = {size, 1 << octave, octave, plane(slot), plane(slot + 1)};
  });
}

// With the mask reduced to 0 and 1, a box sum counts the pixels that the mask lets through.
void SurfRun::integrateMask() {
  const Mat binary{mask_.rows, mask_.cols, KEPO_MATRIX_8U, binaryMask_, mask_.cols};
  for (int y = 0; y < binary.rows; ++y)
    std::transform(mask_.row(y), mask_.row(y) + binary.cols, binary.row(y), [](uint8_t value) { return value != 0; });
  integrate(binary, stack_.maskSum);
}

void SurfRun::detectSurfKeypoints(const algutils::SURFBuildInvoker &builder) {
  const algutils::SURFFindInvoker finder(stack_, keypoints_, param_.threshold);
  for (int i = 0; i < stack_.count; ++i) {
    builder({i, i + 1});
    // Layer i completes a triple whose middle is i - 1. With five layers per octave, layers 5 and
    // 6 are built without a search, and layer 7 starts the search of octave 1 at layer 6.
    if (i >= 2 && stack_.layers[i - 2].octave == stack_.layers[i].octave) finder({i - 1, i});
  }
  if (mask_.data)
    keypoints_.removeIf([this](const KeyPoint &k) { return !mask_.row(static_cast<int>(k.y))[static_cast<int>(k.x)]; });
  // describe stops when the results are full, so this order makes it drop the weakest.
  std::sort(keypoints_.begin(), keypoints_.end(), algutils::KeypointGreater());
}

// Each keypoint moves up to the next free row before it is described, so its descriptor is written in place.
void SurfRun::describe(const SURFInvoker &describer) {
  int count = 0;
  for (int i = 0; i < keypoints_.size() && count < results_.capacity(); ++i) {
    // A keypoint that fails gets size -1 and does not raise the count, so the next one takes its
    // row: if keypoint 0 fails, keypoint 1 is described in row 0.
    keypoints_[count] = keypoints_[i];
    describer({count, count + 1});
    if (keypoints_[count].size > 0) ++count;
  }
  keypoints_.resize(count);
  results_.publish(keypoints_);
}

}  // namespace yra::features
