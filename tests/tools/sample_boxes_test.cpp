// The sample model up to its boxes. Since its network looks at the picture, this also shows that the YOLO node undoes
// just what the pre-processing did.
#include <algorithm>
#include <set>

#include "algutils/include/records/network.h"
#include "graph/include/kepo_grv.h"
#include "platform/novatek/preprocess_op.h"
#include "tests/graph/support/model.h"
#include "tests/support/data_types.h"
#include "tests/tools/shapes.h"
#include "tools/sample_model.h"

namespace {

using Row = zqyra_alg_utils_yolopost_result_t;

// The parameter is the scale mode.
class SampleBoxes : public testing::TestWithParam<int> {
 protected:
  // The engine needs both the graph and the context, so it is made last and destroyed first. A
  // failed step ends the set-up, and the handles behind it stay null.
  void SetUp() override {
    kepo_grv_platform_config_t platform{};
    platform.platform_type = PLATFORM_TYPE;
    const std::string path = writeModel("sample_boxes.grv", yra::sample::layOutSampleModel(GetParam()));
    ASSERT_EQ(KEPO_GRV_Ctx_Create(&context_, &platform), 0);
    ASSERT_EQ(KEPO_GRV_Graph_Create(&graph_, path.c_str(), kModelKey.c_str()), 0);
    ASSERT_EQ(KEPO_GRV_Engine_Create(&engine_, graph_, context_), 0);
  }
  void TearDown() override {
    KEPO_GRV_Engine_Destroy(engine_);
    KEPO_GRV_Graph_Destroy(graph_);
    KEPO_GRV_Ctx_Destroy(context_);
    Del_Op_ProcId(NVT_OP_RELEASE_ALL);
  }

  // That these shapes are found and nothing else, each side within so many pixels. Gives the heads that found them.
  std::set<uint32_t> expectBoxes(kepo_image_t image, const std::vector<Shape> &shapes, double tolerance) {
    uint32_t type = 0;
    kepo_matrix_t boxes = nullptr;
    EXPECT_EQ(KEPO_GRV_Engine_SetInputImg(engine_, "picture", &image, 1), 0);
    EXPECT_EQ(KEPO_GRV_Engine_Run(engine_), 0);
    EXPECT_EQ(KEPO_GRV_Engine_GetResult(engine_, "boxes", &type, &boxes), 0);
    const auto rows = yra::readView<Row>(boxes, yra::Extent::active);
    // As many rows as shapes: together with the search below, this leaves no room for boxes that
    // belong to nothing.
    EXPECT_EQ(rows.rows(), static_cast<int>(shapes.size()));

    const double width = KEPO_Image_Width(image), height = KEPO_Image_Height(image);
    std::set<uint32_t> heads;
    for (const Shape &shape : shapes) {
      // Stays infinite if no box has the shape's colour as its class, so the expectation below
      // fails.
      double best = INFINITY;
      for (int i = 0; i < rows.rows(); ++i) {
        const Row &row = *rows.row(i);
        // A row has its centre and size as fractions of the picture. These are the distances of
        // the left and top edges in pixels. Adding the box's size and taking off the shape's gives
        // those of the right and bottom edges: for a shape from 400 to 610 and a box from 398 to
        // 612, left is -2 and the right edge is off by -2 + 214 - 210 = 2. The largest of the four
        // counts.
        const double left = (row.x - row.width / 2) * width - shape.left;
        const double top = (row.y - row.height / 2) * height - shape.top;
        const double error = std::max({std::abs(left), std::abs(left + row.width * width - shape.width), std::abs(top),
                                       std::abs(top + row.height * height - shape.height)});
        if (static_cast<int>(row.class_id) == shape.colour) best = std::min(best, error);
        heads.insert(row.layer);
      }
      EXPECT_LE(best, tolerance) << "the shape at " << shape.left << ", " << shape.top;
    }
    return heads;
  }

  DataTypes services_;
  kepo_ctx_t context_ = nullptr;
  kepo_graph_t graph_ = nullptr;
  kepo_engine_t engine_ = nullptr;
};

// A pixel of a prototype is 4 of the picture.
TEST_P(SampleBoxes, LieOnTheShapesOfAPictureAndOfItsRegion) {
  // These three lie within the region that is set below, from 340 to 629 across. The two that are
  // added next end at 216 and so fall outside it.
  const std::vector<Shape> right{{Shape::kCorner, 0, 360, 40, 120, 140},
                                 {Shape::kEllipse, 1, 400, 220, 210, 110},
                                 {Shape::kRectangle, 0, 560, 60, 34, 34}};
  std::vector<Shape> all = right;
  all.insert(all.end(), {{Shape::kRectangle, 2, 0, 0, 150, 200}, {Shape::kRectangle, 1, 150, 100, 66, 66}});
  std::vector<Shape> painted = all;
  // Yellow is painted but not expected, so the network must not take it for an object.
  painted.push_back({Shape::kEllipse, 3, 60, 240, 200, 100});
  const yra::OwnedImage image = paint(640, 358, KEPO_YRA_COLORSPACE_YUV420SP, painted);
  // The sizes differ enough for at least two heads to be used, so the boxes of more than one head
  // are checked.
  EXPECT_GE(expectBoxes(image, all, 6).size(), 2u);

  // The region is higher than wide, unlike the picture, so it is scaled differently. The boxes are
  // still expected at the same places of the whole picture.
  const KEPO_Rect_t upright{{340, 10}, {629, 349}};
  ASSERT_EQ(KEPO_Image_SetROI(image, &upright), 0);
  expectBoxes(image, right, 4);
}

// All four scale modes, 0 to 3, must lead to the same boxes.
INSTANTIATE_TEST_SUITE_P(ScaleMode, SampleBoxes, testing::Range(0, 4));

}  // namespace
