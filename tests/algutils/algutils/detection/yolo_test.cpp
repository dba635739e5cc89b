// YOLO post-processing: each family with one worked-out detection, and what all of them share.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "platform/host/device_memory.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"
#include "tests/support/tensor.h"

namespace {

using Row = zqyra_alg_utils_yolopost_result_t;
using PolygonRow = zqyra_alg_utils_yolopost_poly_result_t;
using Floats = std::vector<float>;

// The sigmoid of -20 is about 2e-9, far below the thresholds used with it, and it still fits the
// 16-bit forms.
constexpr float kNothing = -20;  // no class, no object
// Width and height differ so that swapped axes show: a cell is a quarter of the picture wide but
// half of it high.
constexpr int kWidth = 4, kHeight = 2;

// The axes from the outermost in memory to the innermost. The second entry, 1 or 2, tells the two
// orders apart in the traces.
const Tensor::Index kByChannels{0, 1, 2, 3}, kByCells{0, 2, 3, 1};

// How the network's numbers may arrive.
struct Form {
  uint32_t type;
  float scale;
};
// The decoding tests put only multiples of one half into these forms, which each of them holds
// exactly. One set of expected results therefore serves them all, within the same tolerance.
constexpr Form kForms[] = {{KEPO_MATRIX_32F, 1},
                           {KEPO_MATRIX_16F, 1},
                           {KEPO_MATRIX_32S_Q12, 1},
                           {KEPO_MATRIX_16S | 8 << 12, 1},
                           {KEPO_MATRIX_16S, 1.0f / 128}};

// A test changes config_, calls run() and reads the outcome through rows(). The configuration
// holds bare pointers into the vectors of the fixture, so thresholds and limits are set through
// the two setters, which renew pointer and contents together.
class Yolo : public testing::Test {
 protected:
  Yolo() {
    config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV3;
    config_.coords = 4;
    setThresholds({0.3f, 0.3f, 0.3f});
    // An overlap cannot exceed 1, so by default nothing is suppressed and a test sees each
    // candidate it made.
    config_.nms_all = 1;
    config_.orig_width = config_.orig_height = config_.net_width = config_.net_height = 64;
    config_.maxObjectNum = 10;
  }

  // The numbers are copied into the fixture because config_ keeps only a pointer; a braced list of
  // the caller would be gone by the time of run(). The number of classes follows from the length.
  void setThresholds(const Floats &thresholds) {
    thresholds_ = thresholds;
    config_.thresh = thresholds_.data();
    config_.classes = static_cast<int>(thresholds.size());
  }
  void setNms(float all, const Floats &ofClass) {
    nms_ = ofClass;
    config_.nms_all = all;
    // Without limits of its own for each class the pointer is null, and nms_all alone decides.
    config_.nms_class = nms_.empty() ? nullptr : nms_.data();
  }

  // Channels of a cell, from the given one on.
  static void put(Tensor &layer, int image, int channel, int row, int col, const Floats &values) {
    for (const float value : values) layer.set({image, channel++, row, col}, value);
  }

  // Gives each layer the same anchors and the same number of them. The result is made anew for
  // each run, so rows of an earlier run cannot be mistaken for new ones, even after a refusal.
  int run(const std::vector<kepo_matrix_t> &layers, unsigned anchors = 1) {
    std::vector<float *> biases(layers.size(), anchors_);
    std::vector<uint32_t> counts(layers.size(), anchors);
    const bool isPolygon = config_.proc_type == ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly;
    // A row is 19 words, or 23 for polygons, and one more word for each user channel.
    const int words = (isPolygon ? 23 : 19) + static_cast<int>(config_.user_data_chn_num);
    // The number of rows is independent of maxObjectNum, which lets a test ask for more objects
    // than there is room for.
    result_ = std::make_unique<Tensor>(Tensor::Index{resultRows_, words});
    return unit_.YoloPostProcess(&config_, layers.data(), biases.data(), layers.size(), counts.data(), *result_);
  }
  template <class AnyRow = Row>
  std::vector<AnyRow> rows() const {
    // The active rows are those the last run wrote. They are copied bytewise from the matrix into
    // the struct, so AnyRow has to match the family that was run.
    std::vector<AnyRow> rows(result_->activeRows());
    for (size_t i = 0; i < rows.size(); ++i) memcpy(&rows[i], KEPO_Matrix_Ptr(*result_, i, 0), sizeof(AnyRow));
    return rows;
  }

  const DataTypes services_;
  AlgLogCapture log_;
  // unit_ is given the address of context_, so the context has to be declared first: it is then
  // built before the unit and destroyed after it.
  AlgUtilsUnitContext context_;
  AlgUtilsACCUnit_ARM unit_{&context_};
  zqyra_alg_utils_yolopost_config_tag config_{};
  Floats thresholds_, nms_;
  // Two anchors as width and height. Tests that use the second, 6 by 10, notice when the first is
  // taken by mistake or the two sides are swapped.
  float anchors_[4] = {1, 1, 6, 10};
  int resultRows_ = 40;
  std::unique_ptr<Tensor> result_;
};

// The object sits in image 1, at the second anchor, in row 1 and column 2, so an index that is
// lost or swapped changes the result. Cell 6 is 1 * 4 + 2.
TEST_F(Yolo, DecodesEveryFamilyInEveryForm) {
  // The Gaussian families give an uncertainty behind each coordinate. The sigmoid of -2 is
  // 0.119203, and the score is multiplied by 1 - 0.119203: 0.839025 becomes 0.739010.
  const Floats plain{1, 0, 1, 0}, varied{1, -2, 0, -2, 1, -2, 0, -2};
  // With activation 0, x is (2 + sigmoid(1)) / 4 = 0.682765; with 1 it is (2 + 2 * sigmoid(1) -
  // 0.5) / 4 = 0.740529. YoloV3 takes the width as 6 * e / 64 = 0.254839, YoloV2 as 6 * e / 4
  // because its anchors count in cells, YoloV4, V5 and V7 as 6 * (2 * sigmoid(1))² / 64 =
  // 0.200417. YoloX has no anchors: its width is e cells of 16 pixels, over 64.
  const struct {
    uint32_t family, activation;
    Floats box;
    float x, y, width, height, score;
  } cases[] = {
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV2, 0, plain, 0.682765f, 0.75f, 4.077423f, 5, 0.771226f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV2_Gaussian, 0, varied, 0.682765f, 0.75f, 4.077423f, 5, 0.679294f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, 0, plain, 0.682765f, 0.75f, 0.254839f, 0.15625f, 0.839025f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, 1, plain, 0.740529f, 0.75f, 0.254839f, 0.15625f, 0.839025f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Gaussian, 0, varied, 0.682765f, 0.75f, 0.254839f, 0.15625f, 0.739010f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3_Softmax, 0, plain, 0.682765f, 0.75f, 0.254839f, 0.15625f, 0.771226f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV4, 0, plain, 0.682765f, 0.75f, 0.200417f, 0.15625f, 0.839025f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 1, plain, 0.740529f, 0.75f, 0.200417f, 0.15625f, 0.839025f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV7, 1, plain, 0.740529f, 0.75f, 0.200417f, 0.15625f, 0.839025f},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloX, 0, plain, 0.75f, 0.5f, 0.679570f, 0.5f, 0.839025f},
  };
  for (const auto &each : cases) {
    for (const Form &form : kForms) {
      for (const Tensor::Index &order : {kByChannels, kByCells}) {
        SCOPED_TRACE(testing::Message() << "family " << each.family << " type " << form.type << " order " << order[1]);
        config_.proc_type = each.family;
        config_.activate_type = each.activation;
        config_.coords = static_cast<uint32_t>(each.box.size());
        // Four or eight coordinates, the objectness and three classes. The layer has twice as many
        // channels, and the second anchor starts at this offset.
        const int channels = static_cast<int>(config_.coords) + 1 + 3;
        Tensor layer({2, 2 * channels, kHeight, kWidth}, form.type, order, form.scale);
        layer.fill(kNothing);
        put(layer, 1, channels, 1, 2, each.box);
        // Objectness 2 and best class 3 give sigmoid(2) * sigmoid(3) = 0.839025. With softmax the
        // class counts e³ / (e + e³ + e⁻²) = 0.875599 instead, hence 0.771226.
        put(layer, 1, channels + config_.coords, 1, 2, {2, 1, 3, -2});

        ASSERT_EQ(run({layer}, 2), 0);
        ASSERT_EQ(rows().size(), 1u);
        const Row row = rows()[0];
        EXPECT_NEAR(row.x, each.x, 1e-5);
        EXPECT_NEAR(row.y, each.y, 1e-5);
        EXPECT_NEAR(row.width, each.width, 1e-5);
        EXPECT_NEAR(row.height, each.height, 1e-5);
        EXPECT_NEAR(row.score, each.score, 1e-5);
        EXPECT_EQ(row.class_id, 1u);
        EXPECT_EQ(row.image, 1u);
        EXPECT_EQ(row.cell, 1u * kWidth + 2);
        EXPECT_EQ(row.anchor, 1u);
        EXPECT_EQ(row.angle, 0);
      }
    }
  }
}

// These families give the distances from the centre of a cell to the left, top, right and bottom
// of the box, and no objectness. The number of bins for a side follows from the channels that
// classes and angle leave: eight make two bins, four are the distances themselves.
TEST_F(Yolo, DecodesDistancesToTheSides) {
  // Two bins become the mean of their positions 0 and 1, weighted by softmax: {0, 0} gives 0.5,
  // {0, 1} gives 0.731059, {1, 0} gives 0.268941. The width is then (0.5 + 0.268941) / 4 =
  // 0.192235, and the centre is (2.5 + (0.268941 - 0.5) / 2) / 4 = 0.596118.
  const Floats bins{0, 0, 0, 1, 1, 0, 0, 0}, distances{0.5f, 1, 0.25f, 0.5f};
  // The angle is (value - 0.25) * 180 degrees, so 0.75 means 90. The offset of the box's centre
  // from the cell's centre turns with it: -0.11553 cells in x become +0.11553, which moves x from
  // 0.596118 to 0.653882.
  const struct {
    uint32_t family;
    Floats sides, angle;
    float x, y, width, height, degrees;
  } cases[] = {
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, bins, {}, 0.596118f, 0.692235f, 0.192235f, 0.615529f, 0},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV8, distances, {}, 0.59375f, 0.625f, 0.1875f, 0.75f, 0},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV26, distances, {}, 0.59375f, 0.625f, 0.1875f, 0.75f, 0},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB, bins, {0.25f}, 0.596118f, 0.692235f, 0.192235f, 0.615529f, 0},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB, bins, {0.75f}, 0.653882f, 0.692235f, 0.192235f, 0.615529f, 90},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV10, bins, {}, 0.596118f, 0.692235f, 0.192235f, 0.615529f, 0},
  };
  for (const auto &each : cases) {
    for (const Tensor::Index &order : {kByChannels, kByCells}) {
      SCOPED_TRACE(testing::Message() << &each - cases << " order " << order[1]);
      config_.proc_type = each.family;
      const int sides = static_cast<int>(each.sides.size());
      Tensor layer({2, sides + 3 + static_cast<int>(each.angle.size()), kHeight, kWidth}, KEPO_MATRIX_32F, order);
      layer.fill(kNothing);
      put(layer, 1, 0, 1, 2, each.sides);
      put(layer, 1, sides, 1, 2, {-1, 2, 2});
      put(layer, 1, sides + 3, 1, 2, each.angle);
      // YoloV10 takes its input by channels only; the other order has to end in an error and a
      // message, not in rows.
      if (each.family == ZQYRA_ALG_UTILS_YOLOPOST_YoloV10 && order == kByCells) {
        EXPECT_EQ(run({layer}), -1);
        EXPECT_NE(log_.take().find("data_order = 2 is not supported\n"), std::string::npos);
        continue;
      }
      ASSERT_EQ(run({layer}), 0);
      ASSERT_EQ(rows().size(), 1u);
      const Row row = rows()[0];
      EXPECT_NEAR(row.x, each.x, 1e-5);
      EXPECT_NEAR(row.y, each.y, 1e-5);
      EXPECT_NEAR(row.width, each.width, 1e-5);
      EXPECT_NEAR(row.height, each.height, 1e-5);
      EXPECT_NEAR(row.score, 0.880797f, 1e-5);
      EXPECT_EQ(row.class_id, 1u) << "the first of two equal ones";
      EXPECT_EQ(row.image, 1u);
      EXPECT_EQ(row.cell, 1u * kWidth + 2);
      EXPECT_NEAR(row.angle, each.degrees, 1e-4);
    }
  }
}

TEST_F(Yolo, DecodesPolygonsAndAngles) {
  for (const Form &form : kForms) {
    for (const Tensor::Index &order : {kByChannels, kByCells}) {
      SCOPED_TRACE(testing::Message() << "type " << form.type << " order " << order[1]);
      config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly;
      config_.coords = 8;
      config_.user_data_chn_num = 2;
      Tensor corners({1, 8 + 1 + 3 + 2, kHeight, kWidth}, form.type, order, form.scale);
      corners.fill(kNothing);
      // The eight corner numbers are offsets from the cell, added without a sigmoid: x is (2 - 1)
      // / 4 = 0.25 and (2 + 1) / 4 = 0.75, y is 1 / 2 and 1.5 / 2. These fractions are exact in
      // binary, so the points are compared without tolerance.
      put(corners, 0, 0, 1, 2, {-1, 0, 1, 0, 1, 0.5f, -1, 0.5f, 2, 3, 1, -2, 7, -3});
      ASSERT_EQ(run({corners}), 0);
      ASSERT_EQ(rows<PolygonRow>().size(), 1u);
      const PolygonRow polygon = rows<PolygonRow>()[0];
      const zqyra_alg_utils_point2f_tag expected[] = {{0.25f, 0.5f}, {0.75f, 0.5f}, {0.75f, 0.75f}, {0.25f, 0.75f}};
      for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(polygon.points[i].x, expected[i].x);
        EXPECT_EQ(polygon.points[i].y, expected[i].y);
      }
      EXPECT_NEAR(polygon.score, 0.839025f, 1e-5);
      // The offset counts bytes, so 76 is word 19, where the two user channels are read below.
      ASSERT_EQ(polygon.user_data_offset, 76u);
      EXPECT_EQ(result_->at({0, 19}), 7);
      EXPECT_EQ(result_->at({0, 20}), -3);

      config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180;
      config_.coords = 4;
      // The configuration outlives the loop, so what the polygon half set has to be taken back;
      // its next turn sets it again.
      config_.user_data_chn_num = 0;
      Tensor angles({1, 4 + 1 + 3 + 180, kHeight, kWidth}, form.type, order, form.scale);
      angles.fill(kNothing);
      put(angles, 0, 0, 1, 2, {0, 0, 0, 0, 2, 3, 1, -2});
      // The 180 channels of the angle start behind 4 + 1 + 3 = 8 others, and the strongest gives
      // the degrees. Channels 45 and 46 are equal here, and the first one wins.
      put(angles, 0, 8 + 45, 1, 2, {1, 1});
      ASSERT_EQ(run({angles}), 0);
      ASSERT_EQ(rows().size(), 1u);
      EXPECT_EQ(rows()[0].angle, 45);
      EXPECT_EQ(rows()[0].x, 0.625f);
      EXPECT_EQ(rows()[0].width, 1 / 64.0f);
    }
  }
}

TEST_F(Yolo, CopiesUserChannels) {
  config_.user_data_chn_num = 2;
  for (const Form &form : kForms) {
    Tensor layer({1, 2 * (4 + 1 + 3 + 2), kHeight, kWidth}, form.type, kByCells, form.scale);
    layer.fill(kNothing);
    // The second anchor starts at channel 10. Its last two numbers reach the row as they are, in
    // units of the network whatever the form, and without a sigmoid.
    put(layer, 0, 10, 1, 1, {0, 0, 0, 0, 5, 5, 0, 0, 1.5f, -2});
    ASSERT_EQ(run({layer}, 2), 0);
    ASSERT_EQ(rows().size(), 1u);
    EXPECT_EQ(rows()[0].user_data_offset, 76u);
    EXPECT_EQ(result_->at({0, 19}), 1.5f);
    EXPECT_EQ(result_->at({0, 20}), -2);
  }
}

// Outputs that hold boxes as they are: the cells of a network of 32 x 32 pixels are as large as a pixel.
class YoloBoxes : public Yolo {
 protected:
  static constexpr int kSide = 32;

  // A box by its corners in pixels.
  struct Object {
    float x1, y1, x2, y2;
    Floats scores;  // of the classes
  };

  YoloBoxes() {
    // This family reads distances directly, so detect() can encode any corners exactly, and its
    // scores depend on the classes alone.
    config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV26;
    config_.orig_width = config_.orig_height = config_.net_width = config_.net_height = kSide;
    setThresholds({0.1f, 0.1f});
  }
  // The objects, in the order of their candidates.
  int detect(const std::vector<Object> &objects, int images = 1) {
    Tensor layer({images, 4 + config_.classes, kSide, kSide});
    layer.fill(kNothing);
    int cell = 0;
    for (const Object &object : objects) {
      const int image = cell % images, row = cell / kSide, col = cell % kSide;
      ++cell;
      // The distances may be negative, as a box need not contain its cell. An object from x 4 to
      // 14 in column 1 has 1.5 - 4 = -2.5 to its left side and 14 - 1.5 = 12.5 to its right.
      put(layer, image, 0, row, col,
          {col + 0.5f - object.x1, row + 0.5f - object.y1, object.x2 - col - 0.5f, object.y2 - row - 0.5f});
      for (size_t c = 0; c < object.scores.size(); ++c) {
        // The inverse of the sigmoid, so that the row shows the score that was asked for. A score
        // of 0 becomes minus infinity; classes without a score keep kNothing. A score must stay
        // below 1.
        put(layer, image, 4 + static_cast<int>(c), row, col, {std::log(object.scores[c] / (1 - object.scores[c]))});
      }
    }
    return run({layer});
  }
  Floats scores() const {
    Floats scores;
    // Rounding to three digits removes the error of going through logarithm and sigmoid, so lists
    // can be compared for equality.
    for (const Row &row : rows()) scores.push_back(std::round(row.score * 1000) / 1000);
    return scores;
  }
};

// Candidates are compared in their given order, not sorted by score. With right, middle, left at
// limit 0.4, middle drops right and is then dropped by left, so only 0.9 remains; in the opposite
// order middle goes first and right survives.
TEST_F(YoloBoxes, SuppressesTheLowerOfTwoThatOverlap) {
  const Floats none{}, loose{0.999f, 0.999f}, tight{0.3f, 0.3f};
  const Object left{0, 0, 10, 10, {0.9f, 0}}, middle{4, 0, 14, 10, {0.8f, 0}}, right{8, 0, 18, 10, {0.7f, 0}};
  const Object next{10, 0, 20, 10, {0.6f, 0}}, other{4, 0, 14, 10, {0, 0.8f}}, equal{4, 0, 14, 10, {0.9f, 0}};
  // left and middle: 60 of 140, as middle and right; left and right: 20 of 180.
  const struct {
    float all;
    Floats ofClass;
    std::vector<Object> objects;
    Floats expected;
  } cases[] = {
      {0.4f, none, {left, middle, right}, {0.9f, 0.7f}},  // what is dropped drops nothing
      {0.4f, none, {right, middle, left}, {0.9f}},        // but it may have before
      {0.43f, none, {left, middle}, {0.9f, 0.8f}},
      {0.9f, none, {left, middle}, {0.9f, 0.8f}},
      {0.9f, tight, {left, middle}, {0.9f}},
      {0.9f, tight, {left, other}, {0.9f, 0.8f}},
      {0.4f, tight, {left, other}, {0.9f}},
      {0, none, {left, next}, {0.9f, 0.6f}},  // they only touch
      {0.4f, none, {equal, left}, {0.9f}},
      {1, loose, {left, left}, {0.9f, 0.9f}},
      {0.9999f, none, {left, left}, {0.9f}},
  };
  for (const auto &each : cases) {
    setNms(each.all, each.ofClass);
    ASSERT_EQ(detect(each.objects), 0);
    EXPECT_EQ(scores(), each.expected) << &each - cases;
  }
}

// With multi_objects a box gives a candidate for each class above its threshold. Two candidates of
// one box overlap entirely, so nms_all below 1 leaves just the better of them, while at 1 both
// stay.
TEST_F(YoloBoxes, GivesARowForEachClassThatIsLeft) {
  config_.multi_objects = 1;
  const Floats tight{0.3f, 0.3f};
  const Object left{0, 0, 10, 10, {0.9f, 0.8f}}, middle{4, 0, 14, 10, {0.5f, 0.85f}}, far{20, 20, 30, 30, {0.2f, 0.3f}};
  // In the third case 0.9 beats 0.5 in class 0 and 0.85 beats 0.8 in class 1. In the fourth,
  // 0.4286 exceeds nms_all, so the best candidate drops everything else.
  const struct {
    float all;
    std::vector<Object> objects;
    Floats expected;
  } cases[] = {
      {1, {far}, {0.2f, 0.3f}},
      {0.99f, {far}, {0.3f}},
      {1, {left, middle}, {0.9f, 0.85f}},  // each loses one class
      {0.4f, {left, middle}, {0.9f}},
  };
  for (const auto &each : cases) {
    setNms(each.all, tight);
    ASSERT_EQ(detect(each.objects), 0);
    EXPECT_EQ(scores(), each.expected) << &each - cases;
  }
  // The best class of the second box goes, two others are left: the better of them stays.
  setThresholds({0.1f, 0.1f, 0.1f});
  setNms(0.99f, {0.3f, 0.3f, 0.3f});
  // 0.8 falls to 0.9 in class 0, as 0.4286 exceeds 0.3. The remaining 0.4 and 0.5 belong to other
  // classes, so 0.9 does not touch them, but they share one box.
  ASSERT_EQ(detect({{0, 0, 10, 10, {0.9f, 0, 0}}, {4, 0, 14, 10, {0.8f, 0.4f, 0.5f}}}), 0);
  EXPECT_EQ(scores(), (Floats{0.9f, 0.5f}));
  // Classes that are not active are no classes.
  config_.active_class_num = 1;
  ASSERT_EQ(detect({{0, 0, 10, 10, {0.2f, 0.9f, 0.9f}}, {20, 0, 30, 10, {0, 0.9f, 0.9f}}}), 0);
  EXPECT_EQ(scores(), Floats{0.2f});
}

// Rows come in the order of their places in the list, not by score. When 0.6 meets the full list
// of 0.5 and 0.7 it takes over the first place, hence 0.6 before 0.7.
TEST_F(YoloBoxes, KeepsTheBestOfEveryGroup) {
  const Object first{0, 0, 5, 5, {0.5f}}, second{10, 0, 15, 5, {0.7f}}, third{20, 0, 25, 5, {0.6f}};
  config_.maxObjectNum = 2;
  ASSERT_EQ(detect({first, second, third}), 0);
  EXPECT_EQ(scores(), (Floats{0.6f, 0.7f})) << "a better one takes the place of the worst";
  ASSERT_EQ(detect({third, second, third}), 0);
  EXPECT_EQ(scores(), (Floats{0.6f, 0.7f}));

  // Images 0 and 1 form a group and image 2 another. Each group may keep two objects, so the three
  // survive, and the row still names the image within the whole batch.
  config_.batch_group_size = 2;
  ASSERT_EQ(detect({first, second, third}, 3), 0);
  EXPECT_EQ(scores(), (Floats{0.5f, 0.7f, 0.6f}));
  EXPECT_EQ(rows()[2].image, 2u);
  // One image from image 1 on is looked at, which leaves out the objects of images 0 and 2.
  config_.batch_current = 1;
  config_.batch_start = 1;
  ASSERT_EQ(detect({first, second, third}, 3), 0);
  EXPECT_EQ(scores(), Floats{0.7f});
}

TEST_F(YoloBoxes, FindsRoomForMoreThanTheUsualNumber) {
  // The result needs as many rows as maxObjectNum allows, or the run would be refused.
  config_.maxObjectNum = resultRows_ = 2000;
  for (const unsigned multi : {0, 1}) {
    config_.multi_objects = multi;
    // Limits of 1 keep boxes that are all alike, so the count shows capacity and not suppression.
    setNms(1, {1, 1});
    ASSERT_EQ(detect(std::vector<Object>(1024, {1, 2, 3, 4, {0.5f}}), 2), 0);
    EXPECT_EQ(rows().size(), 1024u);
    // Two classes over 1024 cells make 2048 candidates with multi_objects, which maxObjectNum cuts
    // to 2000; otherwise a cell gives one row.
    ASSERT_EQ(detect(std::vector<Object>(1024, {1, 2, 3, 4, {0.5f, 0.6f}}), 1), 0);
    EXPECT_EQ(rows().size(), multi ? 2000u : 1024u);
  }
}

// Behind the objects stands a cell that is looked at, and then found wanting.
TEST_F(Yolo, AFullListKeepsItsLastCandidate) {
  setThresholds({0.3f});
  config_.maxObjectNum = resultRows_ = 2000;
  // The sizes lie just below, at and above 1024, and well beyond it.
  for (const int objects : {1023, 1024, 1025, 1500}) {
    Tensor layer({1, 4 + 1 + 1, 1, objects + 1});
    // The last cell has a good objectness but no class, so it is rejected only once its score is
    // known. It must not overwrite the object before it, whose cell number is checked below.
    for (int col = 0; col <= objects; ++col) put(layer, 0, 4, 0, col, {3, col < objects ? 3 : kNothing});
    ASSERT_EQ(run({layer}), 0);
    ASSERT_EQ(result_->activeRows(), objects);
    EXPECT_EQ(rows().back().cell, objects - 1u);
  }
}

TEST_F(YoloBoxes, V10TakesTheBestCellsAndThenTheirClasses) {
  config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV10;
  config_.maxObjectNum = 2;
  // Limits this low would drop all but one of the equal boxes if this family suppressed anything.
  setNms(0.1f, {0.1f, 0.1f});
  const auto objects = [](const std::vector<Floats> &cells) {
    std::vector<Object> all;
    for (const Floats &classes : cells) all.push_back({0, 0, 9, 9, classes});
    return all;
  };
  // In the second case the cells with 0.7 and 0.6 are chosen by their best class. Then 0.7 misses
  // the 0.9 its class demands, and the 0.5 that was left out does not return. In the third both
  // cells are chosen, and of 0.5, 0.8 and 0.7 the best two remain.
  const struct {
    unsigned multi;
    Floats thresholds;
    std::vector<Floats> cells;
    Floats expected;
  } cases[] = {
      {0, {0.1f, 0.1f}, {{0.5f, 0}, {0, 0.7f}, {0.6f, 0.2f}, {0.6f, 0}}, {0.6f, 0.7f}},  // nothing is suppressed
      {0, {0.1f, 0.9f}, {{0.5f, 0}, {0, 0.7f}, {0.6f, 0}}, {0.6f}},  // a cell that fails has taken a place
      {1, {0.1f, 0.1f}, {{0.5f, 0}, {0.8f, 0.7f}}, {0.7f, 0.8f}},    // two classes of one cell
  };
  for (const auto &each : cases) {
    config_.multi_objects = each.multi;
    setThresholds(each.thresholds);
    ASSERT_EQ(detect(objects(each.cells)), 0);
    EXPECT_EQ(scores(), each.expected) << &each - cases;
  }
}

// Rows that are longer than they look, in a second output.
TEST_F(Yolo, NumbersCellsByTheStepsOfTheirOutput) {
  for (const uint32_t family : {ZQYRA_ALG_UTILS_YOLOPOST_YoloX, ZQYRA_ALG_UTILS_YOLOPOST_YoloV26}) {
    config_.proc_type = family;
    const int channels = family == ZQYRA_ALG_UTILS_YOLOPOST_YoloX ? 8 : 7;
    // A row of the second output has four cells but a step of 24 bytes, which is six floats. The
    // cell number counts by the step: 1 * 6 + 3 = 9, not 7.
    Tensor first({1, channels, 1, 1}), second({1, channels, 2, 4}, KEPO_MATRIX_32F, Tensor::Steps{{512, 64, 24, 4}});
    first.fill(kNothing);
    second.fill(kNothing);
    // Both families put the centre at (3.5 / 4, 1.5 / 2): YoloX adds the offsets of 0.5, and
    // YoloV26 has equal distances around the middle of the cell.
    put(second, 0, 0, 1, 3, {0.5f, 0.5f, 0.5f, 0.5f, 3, 3});
    ASSERT_EQ(run({first, second}), 0);
    ASSERT_EQ(rows().size(), 1u);
    const Row row = rows()[0];
    EXPECT_EQ((Floats{row.x, row.y}), (Floats{0.875f, 0.75f}));
    EXPECT_EQ(row.layer, 1u);
    EXPECT_EQ(row.cell, 6u + 3);
  }
}

// 16 x 16 pixels and three candidates, which is more than one for a hundred pixels.
TEST_F(Yolo, ComparesOnlyNeighboursOfMany) {
  config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloX;
  config_.orig_width = config_.orig_height = config_.net_width = config_.net_height = 16;
  config_.multi_objects = 1;
  setThresholds({0.3f});
  setNms(0.4f, {0.4f});
  // A cell of the fine output is one pixel, so this makes boxes of 8 by 8 pixels.
  const float size = std::log(8.0f);
  // The first box begins at 7.8 - 4 = 3.8. One centred at 8.2 begins at 4.2, across the border at
  // 4, and one at 7.9 begins at 3.9. The overlap at 8.2 is 7.6 / 8.4 = 0.90, far above 0.4, so a
  // third row means the pair was not compared.
  const struct {
    int otherCol;
    float otherX;  // of the centre
    unsigned mode;
    size_t expected;
  } cases[] = {
      {8, 8.2f, YOLOPOST_OPT_COMMON, 2},
      {8, 8.2f, YOLOPOST_OPT_NMS_NEAR, 3},  // begins in another quarter of the picture
      {8, 7.9f, YOLOPOST_OPT_NMS_NEAR, 2},
      {4, 8.2f, YOLOPOST_OPT_NMS_NEAR, 2},  // two cells away
      {2, 8.2f, YOLOPOST_OPT_NMS_NEAR, 2},  // another anchor of the same cell
  };
  for (const auto &each : cases) {
    Tensor fine({1, 2 * 6, 16, 16}), coarse({1, 2 * 6, 2, 2});
    fine.fill(kNothing);
    coarse.fill(kNothing);
    put(fine, 0, 0, 5, 2, {7.8f - 2, 0, size, size, 5, 5});
    put(fine, 0, 6, 5, each.otherCol, {each.otherX - each.otherCol, 0, size, size, 4, 4});
    // The third candidate is tiny and lies below the other two. It brings the number of candidates
    // up and is expected to survive in each case.
    put(coarse, 0, 0, 1, 1, {0, 0.5f, -5, -5, 5, 5});
    config_.opt_mode = each.mode;
    ASSERT_EQ(run({fine, coarse}, 2), 0);
    EXPECT_EQ(rows().size(), each.expected) << &each - cases;
  }
}

// Boxes of 100 x 20 pixels at 45 degrees, side by side in a wide picture. Their overlap is 0.51 at a distance of 12
// pixels, 0.26 at 20.
TEST_F(Yolo, ComparesRotatedBoxesInPixels) {
  config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB;
  setThresholds({0.3f});
  config_.nms_all = 0.4f;
  config_.net_width = config_.net_height = 640;
  config_.orig_width = 1280;
  config_.orig_height = 720;
  for (const int distance : {12, 20}) {
    // The single row of 160 cells makes a cell 4 pixels wide and 640 high in a network of 640 by
    // 640, so 12.5 cells to each side are 100 pixels across and 10 / 640 above and below are 20
    // pixels.
    Tensor layer({1, 4 + 1 + 1, 1, 160});
    layer.fill(kNothing);
    // A quarter of the distance is the number of columns between the boxes. Equal distances on
    // opposite sides keep each centre on its cell when the box turns by (0.5 - 0.25) * 180 = 45
    // degrees.
    for (const int col : {80, 80 + distance / 4})
      put(layer, 0, 0, 0, col, {12.5f, 10 / 640.0f, 12.5f, 10 / 640.0f, 3, 0.5f});
    ASSERT_EQ(run({layer}), 0);
    EXPECT_EQ(rows().size(), distance == 12 ? 1u : 2u);
  }
}

// The distributions of two equal boxes that touch have an overlap of 0.119.
TEST_F(Yolo, ComparesRotatedBoxesThatOnlyTouchByTheirClasses) {
  config_.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8_OBB;
  Tensor layer({1, 4 + 3 + 1, 1, 2});
  for (const int col : {0, 1}) put(layer, 0, 0, 0, col, {0.5f, 0.5f, 0.5f, 0.5f, 3, kNothing, kNothing, 0.25f});
  // At a limit of 0.11 an overlap of 0.119 costs a row only with multi_objects; otherwise both
  // boxes stay. At 0.13 both stay there too. The class limits are 1, so nms_all decides.
  for (const auto &[multi, limit, expected] : {std::tuple(0, 0.11f, 2), {1, 0.11f, 1}, {1, 0.13f, 2}}) {
    config_.multi_objects = multi;
    setNms(limit, {1, 1, 1});
    ASSERT_EQ(run({layer}), 0);
    EXPECT_EQ(result_->activeRows(), expected) << multi << ", " << limit;
  }
}

TEST_F(Yolo, TakesBoxesThatTheNetworkDecoded) {
  config_.input_protocol = YOLOPOST_INPUT_PICO;
  config_.net_width = 128;
  config_.maxObjectNum = 2;
  config_.orig_width = 128;
  // Counts arrive as floats and are cut to whole numbers: 2.9 and 1.2 make 2 + 1 = 3 boxes.
  const Tensor counts({1, 1, 1, 2}, {2.9f, 1.2f});
  // Each column is a box: left, top, right, bottom, score and class. The first one spans 16 to 48
  // of 128 pixels and 8 to 24 of 64, so centre and size are 0.25 each, and its class 2.9 is cut to
  // 2.
  const Tensor table({1, 1, 6, 5}, {16, 0, 0, 0, 0, 8,    0, 0,    0, 0, 48,   9, 9, 9, 9,
                                    24, 9, 9, 9, 9, 0.5f, 0, 0.7f, 1, 2, 2.9f, 1, 0, 1, 3});
  ASSERT_EQ(run({counts, table}), 0);
  ASSERT_EQ(rows().size(), 2u) << "one has no score, and the fourth does not count";
  const Row row = rows()[0];
  EXPECT_EQ((Floats{row.x, row.y, row.width, row.height, row.score}), (Floats{0.25f, 0.25f, 0.25f, 0.25f, 0.5f}));
  EXPECT_EQ(row.class_id, 2u);

  // Neither a huge count nor one that is no number may lead beyond the five columns of the table.
  const Tensor tooMany({1, 1, 1, 2}, {1e30f, NAN});
  ASSERT_EQ(run({tooMany, table}), 0);
  EXPECT_EQ(rows().size(), 2u);
  EXPECT_EQ(rows()[0].score, 1) << "in place of the lower one; there is no class 3";
  // Here the batch has two images, each with its own count and its own table.
  const Tensor perImage({2, 1, 1, 1}, {1, 1}), tables({2, 1, 6, 1}, {0, 0, 9, 9, 0.6f, 0, 0, 0, 9, 9, 0.7f, 1});
  ASSERT_EQ(run({perImage, tables}), 0);
  ASSERT_EQ(rows().size(), 2u);
  EXPECT_EQ(rows()[1].image, 1u);
  // A score that is not finite gives no row, so the first image stays empty.
  const Tensor endless({2, 1, 6, 1}, {0, 0, 9, 9, INFINITY, 0, 0, 0, 9, 9, 0.7f, 1});
  config_.user_data_chn_num = 2;
  ASSERT_EQ(run({perImage, endless}), 0);
  ASSERT_EQ(rows().size(), 1u);
  EXPECT_EQ(rows()[0].user_data_offset, 0u) << "the table has no channels to copy";
  // 0.9 is cut to zero boxes, and a negative count gives none either.
  const Tensor none({1, 1, 1, 2}, {0.9f, -3});
  ASSERT_EQ(run({none, table}), 0);
  EXPECT_EQ(rows().size(), 0u);

  const struct {
    uint32_t family, activation;
    std::vector<kepo_matrix_t> layers;
    const char *text;
  } refused[] = {
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloX, 0, {counts, table}, "pico yolo proc_type:11 not supported\n"},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV5, 0, {counts, table}, "pico yolov5 not support activation type:0\n"},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, 0, {counts}, "needs the counts and a table"},
      {ZQYRA_ALG_UTILS_YOLOPOST_YoloV3, 0, {counts, counts}, "needs the counts and a table"},
  };
  for (const auto &each : refused) {
    config_.proc_type = each.family;
    config_.activate_type = each.activation;
    EXPECT_EQ(run(each.layers), -1);
    EXPECT_NE(log_.take().find(each.text), std::string::npos) << each.text;
    EXPECT_EQ(result_->activeRows(), 0);
  }
}

// Each case changes one thing that the configuration and the layers must agree on, and expects -1,
// a message and a result without rows.
TEST_F(Yolo, RefusesWhatDoesNotFit) {
  using Config = zqyra_alg_utils_yolopost_config_tag;
  // The first has exactly 4 + 1 + 3 = 8 channels, so a single user channel is already too many.
  // The second, with 11, reads as two bins for each of four sides and three classes, which YoloV26
  // refuses and YoloV8 then expects of the next layer too.
  const Tensor layer({1, 8, 2, 2}), wide({1, 11, 2, 2}), half({1, 7, 2, 2}, KEPO_MATRIX_16F),
      bytes({1, 8, 2, 2}, KEPO_MATRIX_8U);
  const Tensor turned({1, 8, 2, 2}, KEPO_MATRIX_32F, {0, 3, 2, 1});
  const struct {
    const char *text;
    std::vector<kepo_matrix_t> layers;
    std::function<void(Config &)> change;
  } cases[] = {
      {"layer_num = 11 > MAX_YOLO_LAYER_NUM = 10 ,is not supported.\n", std::vector<kepo_matrix_t>(11, layer), {}},
      {"data_type = 0 is not supported.\n", {layer, bytes}, {}},
      {"data_order = 0 is not supported for data_type 5.\n", {turned}, {}},
      {"not support data_order:0\n", {turned}, [](Config &config) { config.opt_mode = YOLOPOST_OPT_NMS_NEAR; }},
      {"too few", {layer}, [](Config &config) { config.user_data_chn_num = 1; }},
      {"userNum = 1 ",
       {layer},
       [](Config &config) {
         config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV5_Rot180;
         config.user_data_chn_num = 1;
       }},
      {"activate_type",
       {wide, wide},
       [](Config &config) {
         config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_Yolo_Poly;
         config.coords = 8;
         config.activate_type = 1;
       }},
      {"yolov26 only support reg_max is 1, now c:11 classNum:3 reg_max:2\n",
       {wide},
       [](Config &config) { config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV26; }},
      {"data_type = 7 is not supported\n",
       {half},
       [](Config &config) { config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8; }},
      {"layer(1): reg_max|channel|coords|classes(2_8_4_3) is not supported\n",
       {wide, layer},
       [](Config &config) { config.proc_type = ZQYRA_ALG_UTILS_YOLOPOST_YoloV8; }},
      {"the result needs 41 rows of 76 bytes", {layer}, [](Config &config) { config.maxObjectNum = 41; }},
  };
  // Cases start from this copy, so a change made for one does not reach the next. The pointer to
  // the thresholds stays valid, as the vector is not touched in between.
  const Config usual = config_;
  for (const auto &each : cases) {
    config_ = usual;
    if (each.change) each.change(config_);
    EXPECT_EQ(run(each.layers), -1);
    EXPECT_NE(log_.take().find(each.text), std::string::npos) << each.text;
    EXPECT_EQ(result_->activeRows(), 0);
  }
}

// Under the matrix protocol the pointers to thresholds, class limits and anchors are matrix
// handles, which allows their sizes to be checked. The number of anchors still comes as a plain
// array here.
TEST_F(Yolo, TakesMatricesInPlaceOfArrays) {
  const Tensor thresholds({1, 3}, {0.3f, 0.3f, 0.3f}), nms({1, 3}, {1, 1, 1}), anchors({2, 2}, {1, 1, 6, 10}),
      few({1, 2});
  // The first anchor has objectness -20 and the second has 3, so the row must come from the second
  // line of the anchor matrix, with a width of 6 / 64.
  const Tensor layer({1, 16, 1, 1}, {0, 0, 0, 0, -20, 0, 0, 0, 0, 0, 0, 0, 3, -9, 3, -9});
  const auto runWith = [&](kepo_matrix_t thresh, kepo_matrix_t nmsClass, kepo_matrix_t bias) {
    config_.input_protocol = YOLOPOST_INPUT_MATRIX;
    config_.thresh = reinterpret_cast<float *>(thresh);
    config_.nms_class = reinterpret_cast<float *>(nmsClass);
    const kepo_matrix_t layers[] = {layer};
    float *biases[] = {reinterpret_cast<float *>(bias)};
    uint32_t counts[] = {2};
    result_ = std::make_unique<Tensor>(Tensor::Index{10, 19});
    return unit_.YoloPostProcess(&config_, layers, biases, 1, counts, *result_);
  };
  ASSERT_EQ(runWith(thresholds, nms, anchors), 0);
  ASSERT_EQ(rows().size(), 1u);
  EXPECT_EQ(rows()[0].width, 6 / 64.0f);
  // Class limits are optional: null is accepted, while a matrix that is too small is refused
  // below.
  ASSERT_EQ(runWith(thresholds, nullptr, anchors), 0);
  EXPECT_EQ(rows().size(), 1u);

  EXPECT_EQ(runWith(few, nms, anchors), -1);
  EXPECT_NE(log_.take().find("thresh is NULL\n"), std::string::npos);
  EXPECT_EQ(runWith(thresholds, few, anchors), -1);
  EXPECT_NE(log_.take().find("nms_class is NULL\n"), std::string::npos);
  EXPECT_EQ(runWith(thresholds, nms, few), -1);
  EXPECT_NE(log_.take().find("layer_bias 0 is NULL\n"), std::string::npos);
}

TEST_F(Yolo, SeesWhatADeviceWrote) {
  Tensor layer({1, 8, 1, 1}, {0, 0, 0, 0, 3, 3, 0, 0});
  ASSERT_EQ(run({layer}), 0);
  EXPECT_EQ(rows().size(), 1u);
  // The network runs once more and finds nothing.
  ASSERT_EQ(KEPO_Matrix_Write_HW(layer), 0);
  // With a single cell the channels lie one float apart, so the objectness is four floats behind
  // the start.
  const auto device = reinterpret_cast<uintptr_t>(KEPO_Matrix_Ptr2_HW(layer, nullptr));
  *reinterpret_cast<float *>(nvt_host::deviceView(device + 4 * sizeof(float), sizeof(float))) = kNothing;
  ASSERT_EQ(run({layer}), 0);
  EXPECT_EQ(rows().size(), 0u);
}

// Whatever a network gives, there are only sound rows.
TEST_F(Yolo, StandsAnyNumbers) {
  // The fixed seed gives the same numbers each time, so a round named in a failure can be
  // repeated.
  std::mt19937 random(1);
  const float odd[] = {NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1e-40f, 0, 1e9f, 100, -100};
  // About a third of the numbers are odd ones; the others run from -4 to 5.99, where candidates do
  // pass the thresholds.
  const auto number = [&] {
    return random() % 3 == 0 ? odd[random() % std::size(odd)] : float(random() % 1000) / 100 - 4;
  };
  config_.maxObjectNum = 20;
  config_.orig_width = 1300;
  config_.orig_height = 2;
  for (int round = 0; round < 600; ++round) {
    SCOPED_TRACE(round);
    // The families 2 to 16 take turns, forty rounds each.
    const uint32_t family = 2 + round % 15;
    const bool isAnchorFree = family == 12 || family == 13 || family == 15 || family == 16;
    const Form form = isAnchorFree ? kForms[0] : kForms[random() % std::size(kForms)];
    config_.proc_type = family;
    config_.coords = family == 4 || family == 5 || family == 9 ? 8 : 4;
    // Polygons refuse activation 1, and a refusal would fail the round.
    config_.activate_type = family == 9 ? 0 : random() % 2;
    config_.multi_objects = random() % 2;
    config_.opt_mode = random() % 2;
    config_.fixed_scale = random() % 4;
    config_.correct_align_size = random() % 3;
    // A threshold or a class limit may itself be infinite or no number at all.
    setThresholds({0.0f, 0.2f, number()});
    setNms(random() % 2 ? 0.5f : 0, random() % 2 ? Floats{0.3f, number(), 0.6f} : Floats{});
    // Without anchors there are four distances, or sixteen numbers as four bins a side, then three
    // classes and, for family 15, an angle. The run would be refused if the channels did not match
    // the family.
    const int perAnchor = isAnchorFree ? (family == 16 ? 4 : 16) + 3 + (family == 15)
                                       : int(config_.coords) + 1 + 3 + (family == 8 ? 180 : 0);
    const int anchors = isAnchorFree ? 1 : 2;
    const Tensor::Index &order = family == 13 || random() % 2 ? kByChannels : kByCells;
    Tensor fine({2, anchors * perAnchor, 4, 4}, form.type, order, form.scale);
    Tensor coarse({2, anchors * perAnchor, 2, 3}, form.type, order, form.scale);
    for (Tensor *const layer : {&fine, &coarse}) {
      layer->forEach([&](const Tensor::Index &index) { layer->set(index, number()); });
    }
    ASSERT_EQ(run({fine, coarse}, anchors), 0);
    ASSERT_LE(result_->activeRows(), 20);
    for (int row = 0; row < result_->activeRows(); ++row) {
      const bool isPolygon = family == 9;
      // A polygon has eight corner numbers and a score, a box four numbers and a score. The word
      // behind them is the class, which must be one of the three.
      for (int word = 0; word < (isPolygon ? 9 : 5); ++word) ASSERT_TRUE(std::isfinite(result_->at({row, word})));
      EXPECT_LT(result_->at<uint32_t>({row, isPolygon ? 9 : 5}), 3u);
    }
  }
}

}  // namespace
