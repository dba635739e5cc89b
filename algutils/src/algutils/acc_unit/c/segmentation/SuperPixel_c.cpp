// Super-pixels by SLICO: simple linear iterative clustering, in which each cluster weighs colour by its own spread.
#include <cfloat>
#include <cstdlib>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/SuperPixel.h"
#include "algutils/include/inner/algutils/operation_handles.h"
#include "algutils/src/algutils/common/filter/planes.h"
#include "algutils/src/algutils/common/scratch_spans.h"

namespace {

using yra::MatrixView;
using Labels = MatrixView<int32_t>;

// Sizes the arrays of Scene and Cluster, so a handle must not have more channels than this.
constexpr int kMostChannels = 3;
// Goes round the pixel from the left one. The order decides between equally weak edges in
// putSeedOffEdge, where the first one wins.
constexpr struct { int x, y; } kNeighbours[] = {{-1, 0}, {-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}};

// The picture and the seeds of a handle, opened for one call.
struct Scene {
  // Holds bare addresses into the handle's matrices, so these must outlive it. The constructor
  // cannot report a failure; callers must test isOpen before they touch a seed or a plane.
  explicit Scene(const SuperPixelHandle &handle)
      : width(handle.width),
        height(handle.height),
        channels(handle.channels),
        step(handle.region_size),
        seedX(yra::updateView<float>(handle.kseedsx).data()),
        seedY(yra::updateView<float>(handle.kseedsy).data()),
        isOpen(seedX && seedY) {
    for (int c = 0; c < channels; ++c) {
      planes[c] = yra::readView<uint8_t>(handle.chvec[c]);
      seedColour[c] = handle.kseeds_data[c];
      // The view serves only to open the matrix and test it; the address in use is the one from
      // kseeds_data.
      isOpen = isOpen && planes[c] && yra::updateView<float>(handle.kseeds[c]);
    }
  }

  bool holds(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }
  // Tests nothing: (x, y) must lie in the picture and n within the seed matrices. It is const
  // because it writes through the addresses, not to the members.
  void putSeed(int n, int x, int y) const {
    seedX[n] = x;
    seedY[n] = y;
    for (int c = 0; c < channels; ++c) seedColour[c][n] = planes[c].row(y)[x];
  }

  const int width, height, channels, step;
  float *const seedX, *const seedY;
  // Must be declared after seedX and seedY, because members are initialised in the order of
  // declaration and this one reads both.
  bool isOpen;
  float *seedColour[kMostChannels] = {};
  MatrixView<const uint8_t> planes[kMostChannels];
};

// Takes interleaved samples apart into one plane for each channel. With a pixel step of 3, channel
// 1 of pixel 2 is read at offset 7 of the row. The planes set the bounds, so the picture must be
// at least as large.
int splitChannels(kepo_matrix_t src, const SuperPixelHandle &handle) {
  const auto picture = yra::readView<uint8_t>(src);
  for (int c = 0; c < handle.channels; ++c) {
    const auto plane = yra::writeView<uint8_t>(handle.chvec[c]);
    if (!picture || !plane) return -1;
    for (int y = 0; y < plane.rows(); ++y) {
      const uint8_t *const from = picture.row(y) + c;
      uint8_t *const to = plane.row(y);
      for (int64_t x = 0, cols = plane.cols(), step = picture.step(1); x < cols; ++x) to[x] = from[x * step];
    }
  }
  return 0;
}

// Seed n goes to the neighbour of (x, y) with the weakest edge if that is a diagonal one, and else stays at (x, y).
void putSeedOffEdge(const Scene &scene, const MatrixView<const float> &edges, int n, int x, int y) {
  int bestX = x, bestY = y;
  for (const auto &[dx, dy] : kNeighbours) {
    // Strictly weaker than the best so far, so on a flat area the seed stays. The bounds are
    // tested first, as a seed may lie on the border of the picture.
    if (!scene.holds(x + dx, y + dy) || !(*edges.at(y + dy, x + dx) < *edges.at(bestY, bestX))) continue;
    bestX = x + dx;
    bestY = y + dy;
  }
  // Both coordinates must differ. If the weakest neighbour is a straight one, the seed stays even
  // where a diagonal one was weaker than the centre.
  const bool moves = bestX != x && bestY != y;
  scene.putSeed(n, moves ? bestX : x, moves ? bestY : y);
}

// On a grid whose odd rows are shifted by half a step. Answers how many there are.
int placeSeeds(const Scene &scene, const MatrixView<const float> &edges, int room) {
  // With a step of 10 the rows lie at y = 5, 15, 25; even rows start at x = 5 and odd ones at x =
  // 10. The step must be positive, since both loops advance by it.
  const int offset = scene.step / 2;
  int count = 0;
  for (int row = 0, y = offset; y < scene.height; ++row, y += scene.step) {
    // Stops at the room in the seed matrices; rows that follow then add nothing.
    for (int x = offset << (row & 1); x < scene.width && count < room; x += scene.step) {
      putSeedOffEdge(scene, edges, count++, x, y);
    }
  }
  return count;
}

// Sums over the pixels of a cluster, and the largest colour distance that it has met.
struct Cluster {
  // Comes first because sumClusters carries it over by position when it clears the sums.
  double maxlab;
  float colour[kMostChannels], x, y;
  int32_t pixels;
};

// The number of channels is a constant here, which gives the loops over channels inside each pixel
// a fixed length.
template <int kChannels>
class Clustering {
 public:
  Clustering(const Scene &scene, Cluster *clusters, int count, const Labels &labels, const MatrixView<float> &distances,
             const MatrixView<float> &colourDistances)
      : scene_(scene),
        clusters_(clusters),
        count_(count),
        labels_(labels),
        distances_(distances),
        colourDistances_(colourDistances) {}

  // Each round lets all seeds claim pixels, sums what each one got, and moves it to the mean. The
  // labels are those of the last claim; the seeds have moved once more since.
  void run(uint32_t iterations) {
    // The first spread is a guess. The least one keeps the rounding of a flat cluster's mean from outweighing distance.
    constexpr double kFirstSpread = 100, kLeastSpread = 1;
    // A pixel that no window reaches keeps label 0. Labels index the clusters unchecked, so each
    // must be valid from the start, and there must be at least one cluster.
    fill(labels_, 0);
    fill(colourDistances_, FLT_MAX);
    setSpreads(kFirstSpread);
    for (uint32_t iteration = 0; iteration < iterations; ++iteration) {
      // The seeds have moved, so old distances no longer hold. The labels stay, and a pixel that
      // is out of reach this time keeps its last one.
      fill(distances_, FLT_MAX);
      for (int n = 0; n < count_; ++n) claimWindow(n);
      // Has to stand between claiming and summing: the guess has served its purpose, and the
      // maximum taken in sumClusters could not fall below 100 if it stayed.
      if (iteration == 0) setSpreads(kLeastSpread);
      sumClusters();
      moveSeeds();
    }
  }

 private:
  template <class T>
  static void fill(const MatrixView<T> &plane, T value) {
    // Row by row, because rows need not follow each other without a gap.
    for (int y = 0; y < plane.rows(); ++y) std::fill_n(plane.row(y), plane.cols(), value);
  }

  void setSpreads(double maxlab) {
    for (int n = 0; n < count_; ++n) clusters_[n].maxlab = maxlab;
  }

  // Seed n takes the pixels around it that have no nearer one so far.
  void claimWindow(int n) {
    const int step = scene_.step;
    const float seedX = scene_.seedX[n], seedY = scene_.seedY[n];
    // The window is half open and cut off at the picture: a seed at x = 3.7 with a step of 10
    // covers x from 0 to 12.
    const int left = std::max(int(seedX) - step, 0), right = std::min(int(seedX) + step, scene_.width);
    const int top = std::max(int(seedY) - step, 0), bottom = std::min(int(seedY) + step, scene_.height);
    // Scales the two parts to be comparable. With a step of 10, a pixel 6 across and 8 down is 100
    // * 0.01 = 1 away in space; a colour distance of 50 at a spread of 100 adds 0.5.
    const double invwt = 1.0f / (step * step), maxlab = clusters_[n].maxlab;
    float colour[kChannels];
    for (int c = 0; c < kChannels; ++c) colour[c] = scene_.seedColour[c][n];
    for (int y = top; y < bottom; ++y) {
      const uint8_t *samples[kChannels];
      for (int c = 0; c < kChannels; ++c) samples[c] = scene_.planes[c].row(y);
      float *const nearest = distances_.row(y), *const colourDistances = colourDistances_.row(y);
      int32_t *const labels = labels_.row(y);
      const float dy = y - seedY;
#pragma GCC ivdep
      // Promises the compiler that no pass depends on an earlier one, so the three planes written
      // here must not overlap each other or the samples.
      for (int x = left; x < right; ++x) {
        double inColour = 0;
        for (int c = 0; c < kChannels; ++c) inColour += (samples[c][x] - colour[c]) * (samples[c][x] - colour[c]);
        const float dx = x - seedX, inSpace = dx * dx + dy * dy;
        const double distance = inSpace * invwt + inColour / maxlab;
        // At an equal distance the pixel stays with the seed that claimed it earlier.
        const bool nearer = distance < nearest[x];
        colourDistances[x] = inColour;
        // Stores in both cases rather than branching, which suits vector code.
        nearest[x] = yra::select(nearer, static_cast<float>(distance), nearest[x]);
        labels[x] = nearer ? n : labels[x];
      }
    }
  }

  // Run by run, so that the sums of a cluster stay in registers.
  void sumClusters() {
    // Clears the sums but keeps the spread, which thus only grows from one round to the next.
    for (int n = 0; n < count_; ++n) clusters_[n] = {clusters_[n].maxlab, {}, 0, 0, 0};
    for (int y = 0; y < scene_.height; ++y) {
      const int32_t *const labels = labels_.row(y);
      const float *const colourDistances = colourDistances_.row(y);
      for (int x = 0; x < scene_.width;) {
        const int32_t label = labels[x];
        // A copy that is written back at the end of the run, before the next label is loaded, so a
        // label that returns later in the row goes on from the right sums. Labels 7 7 7 2 2 take
        // two loads and two stores.
        Cluster sums = clusters_[label];
        for (; x < scene_.width && labels[x] == label; ++x) {
          sums.maxlab = std::max<double>(sums.maxlab, colourDistances[x]);
          for (int c = 0; c < kChannels; ++c) sums.colour[c] += scene_.planes[c].row(y)[x];
          sums.x += x;
          sums.y += y;
          ++sums.pixels;
        }
        clusters_[label] = sums;
      }
    }
  }

  void moveSeeds() {
    for (int n = 0; n < count_; ++n) {
      const Cluster &sums = clusters_[n];
      // A cluster without pixels divides by 1 instead of 0, and its seed goes to (0, 0) with
      // colour 0. Otherwise it is the mean: 4 pixels with an x sum of 10 give 2.5.
      const float share = 1.0f / std::max(sums.pixels, 1);
      for (int c = 0; c < kChannels; ++c) scene_.seedColour[c][n] = sums.colour[c] * share;
      scene_.seedX[n] = sums.x * share;
      scene_.seedY[n] = sums.y * share;
    }
  }

  const Scene &scene_;
  Cluster *const clusters_;
  const int count_;
  const Labels labels_;
  const MatrixView<float> distances_, colourDistances_;
};

// Marks the pixels with more foreign neighbours than the line is wide. A marked pixel is no neighbour any more.
int GetLabelContourMask(const Scene &scene, const Labels &labels, kepo_matrix_t matrix, int lineWidth) {
  const auto mask = yra::writeView<uint8_t>(matrix);
  if (!mask) return -1;
  if (mask.rows() != scene.height || mask.cols() != scene.width) {
    ALG_LOG_ERR("mask hxw[%d %d] must be equal input image hxw[%d %d]\n", mask.rows(), mask.cols(), scene.height,
                scene.width);
    return -1;
  }
  // The whole mask is cleared first, because the test below also reads neighbours that have not
  // been visited yet.
  for (int y = 0; y < scene.height; ++y) memset(mask.row(y), 0, scene.width);
  for (int y = 0; y < scene.height; ++y) {
    for (int x = 0; x < scene.width; ++x) {
      const int32_t label = labels.row(y)[x];
      int foreign = 0;
      for (const auto &[dx, dy] : kNeighbours) {
        // The bounds come first, so nothing outside the picture is read. On an upright border with
        // a width of 1, the left pixel has 3 foreign neighbours and is marked; the right one then
        // finds at most its lower left neighbour unmarked and stays 0.
        foreign += scene.holds(x + dx, y + dy) && labels.row(y + dy)[x + dx] != label && !mask.row(y + dy)[x + dx];
      }
      if (foreign > lineWidth) mask.row(y)[x] = 255;
    }
  }
  return 0;
}

}  // namespace

int AlgUtilsACCUnit::SuperPixel_Create(SuperPixelHandle **superpixel_handle, kepo_matrix_t src_mat) {
  SuperPixelHandle &handle = **superpixel_handle;
  // A handle without seeds cannot be processed, so a failure leaves it without.
  int room = std::exchange(handle.numlabels, 0);
  // The smallest seed matrix sets the room, while each is tested against the original count: with
  // 100 labels and sizes 90, 80 and 95 the room is 80.
  for (int c = 0, most = room; c < handle.channels; ++c) {
    const int size = KEPO_Matrix_Size(handle.kseeds[c], 0);
    if (size <= 0 || size > most) {
      ALG_LOG_ERR("kseeds[%d] size:%d <=0 || > sup_h->numlabels:%d\n", c, size, most);
      return -1;
    }
    room = std::min(room, size);
  }
  // DetectChEdges is given only the handle, so the planes in it have to be filled before.
  ALG_CHECK_STATUS(splitChannels(src_mat, handle));
  if (const int status = DetectChEdges(handle)) {
    ALG_LOG_ERR("DetectChEdges failed, ret:%d\n", status);
    return status;
  }
  if (handle.method != ZQYRA_ALG_UTILS_SUPER_PIXEL_SLICO) {
    ALG_LOG_ERR("not support mode:%d\n", handle.method);
    return -1;
  }
  const Scene scene(handle);
  const auto edges = yra::readView<float>(handle.m_edgemag);
  if (!scene.isOpen || !edges) return -1;
  for (int c = 0; c < handle.channels; ++c) std::fill_n(scene.seedColour[c], room, 0.0f);
  const int count = placeSeeds(scene, edges, room);
  if (count == 0) {
    ALG_LOG_ERR("no seed: the image is too small for region_size %d\n", handle.region_size);
    return -1;
  }
  // Only the first count seeds have been placed, so all seed matrices get a range of that length.
  for (int c = 0; c < handle.channels; ++c) KEPO_Matrix_SetActiveRange(handle.kseeds[c], 0, 0, count);
  KEPO_Matrix_SetActiveRange(handle.kseedsx, 0, 0, count);
  KEPO_Matrix_SetActiveRange(handle.kseedsy, 0, 0, count);
  // Set last, since a positive count is what lets SuperPixel_Process accept the handle.
  handle.numlabels = count;
  return 0;
}

int AlgUtilsACCUnit::SuperPixel_Process(SuperPixelHandle *superpixel_handle, uint32_t num_iterations,
                                        kepo_matrix_t label, kepo_matrix_t mask, uint32_t *num_superpixels) {
  SuperPixelHandle &handle = *superpixel_handle;
  if (handle.numlabels < 1) return -1;
  handle.iterations = num_iterations;
  const Scene scene(handle);
  const auto labels = yra::writeView<int32_t>(label);
  const auto distances = yra::writeView<float>(handle.m_dist), inColour = yra::writeView<float>(handle.m_distchans);
  // Needs no clearing: run sets the spreads, and sumClusters the sums, before either is read.
  Cluster *const clusters = scratch<Cluster>(handle.numlabels);
  if (!scene.isOpen || !labels || !distances || !inColour || !clusters) return -1;
  // Any other number of channels runs as three, so the handle must have 1 or 3.
  if (handle.channels == 1) {
    Clustering<1>(scene, clusters, handle.numlabels, labels, distances, inColour).run(num_iterations);
  } else {
    Clustering<3>(scene, clusters, handle.numlabels, labels, distances, inColour).run(num_iterations);
  }
  *num_superpixels = handle.numlabels;
  // The labels and the count are complete by now, so a failure of the mask is reported but leaves
  // them filled.
  const int status = mask ? GetLabelContourMask(scene, labels, mask, handle.thick_line ? 2 : 1) : 0;
  if (status != 0) ALG_LOG_ERR("GetLabelContourMask failed, ret:%d\n", status);
  return status;
}

int AlgUtilsACCUnit::SuperPixel_Destroy(SuperPixelHandle *superpixel_handle) {
  const SuperPixelHandle &h = *superpixel_handle;
  const auto release = [](std::initializer_list<kepo_matrix_t> matrices) {
    for (const kepo_matrix_t matrix : matrices) {
      // Skips what was never made, so a partly built handle can be destroyed too.
      if (matrix) KEPO_Matrix_Destroy(matrix);
    }
  };
  for (int c = 0; c < h.channels; ++c) release({h.chvec[c], h.kseeds[c]});
  release({h.kseedsx, h.kseedsy, h.m_edgemag, h.m_dx, h.m_dy, h.m_sum_dx, h.m_sum_dy, h.m_dist, h.m_distchans});
  // Comes last, since h refers to this very memory. The handle must stem from malloc or its kin,
  // and the caller's pointer is dead afterwards.
  free(superpixel_handle);
  return 0;
}
