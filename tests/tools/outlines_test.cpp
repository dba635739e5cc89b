// From a picture to outlined objects through the detection interface: with the sample model, and with the description
// of a trained network that users start from.
#include <fstream>

#include "models/include/zq_od_yra_cnn.h"
#include "platform/novatek/preprocess_op.h"
#include "tests/graph/support/model.h"
#include "tests/support/data_types.h"
#include "tests/tools/shapes.h"
#include "tests/tools/trained_network.h"
#include "tools/onnx_blob.h"
#include "tools/program.h"
#include "tools/sample_model.h"

namespace {

struct Object {
  int32_t type, subType;
  zqyra_alg_polygon_t outline;
};

// By the number of edges to the left of the pixel's centre.
bool holds(const zqyra_alg_polygon_t &polygon, int x, int y) {
  bool inside = false;
  for (uint32_t i = 0; i < polygon.point_num; ++i) {
    const zqyra_point_tag a = polygon.points[i], b = polygon.points[(i + 1) % polygon.point_num];
    if ((a.y > y) != (b.y > y) && a.x + (y + 0.5 - a.y) * (b.x - a.x) / (b.y - a.y) < x + 0.5) inside = !inside;
  }
  return inside;
}

// Intersection over union, of every eighth pixel of every eighth row.
double overlap(const Shape &shape, const zqyra_alg_polygon_t &polygon, kepo_image_t image) {
  int both = 0, either = 0;
  for (int y = 3; y < KEPO_Image_Height(image); y += 8) {
    for (int x = 3, width = KEPO_Image_Width(image); x < width; x += 8) {
      const int count = shape.holds(x, y) + holds(polygon, x, y);
      both += count == 2;
      either += count > 0;
    }
  }
  return static_cast<double>(both) / either;
}

class Outlines : public testing::Test {
 protected:
  void TearDown() override {
    EXPECT_TRUE(!detector_ || ZQ_OD_YRA_CNN_Destroy(detector_) == 0);
    EXPECT_EQ(Del_Op_ProcId(NVT_OP_RELEASE_ALL), 0);
  }

  // The key lies beside the model.
  int create(const std::string &path) {
    kepo_grv_platform_config_t platform{};
    platform.platform_type = PLATFORM_TYPE;
    platform.batch_size = 1;
    zqyra_alg_scene_t scene{};
    scene.size = sizeof scene;
    zqyra_od_algorithm_info_t info{};
    info.size = sizeof info;
    info.weight_path = path.c_str();
    info.platform_config_ptr = &platform;
    info.scene = &scene;
    info.max_det_num = DROV_OS_MAX_OBJ_NUM;
    return ZQ_OD_YRA_CNN_Create(&detector_, &info);
  }

  std::vector<Object> detect(kepo_image_t image) {
    // As a frame of a camera, it must be in memory and not only in the cache.
    EXPECT_EQ(KEPO_Image_ForEachMatrix(image, KEPO_Matrix_Read_HW, 0), 0);
    zqvis_pic_v2_tag picture{};
    EXPECT_EQ(KEPO_Image_Construct_ZqyraPicV2Img(image, &picture, KEPO_PIC_ADDR_PRESENT, 0), 0);
    const zqyra_od_input_t input{sizeof input, &picture, nullptr, {}};
    std::vector<zqyra_od_obj_info_v2_t> found(DROV_OS_MAX_OBJ_NUM);
    zqyra_od_result_t result{sizeof result, 0, found.data(), {}};
    EXPECT_EQ(ZQ_OD_YRA_CNN_ProcessV3(detector_, &input, &result, 1), 0);

    std::vector<Object> objects;
    for (int i = 0; i < result.num; ++i) {
      const auto *const attributes = static_cast<const zqyra_alg_attr_list_t *>(found[i].metadata);
      const auto *const outline = static_cast<const zqyra_alg_polygon_attr_t *>(attributes->attrs[0]);
      objects.push_back({found[i].bold_type, found[i].sub_type, *outline->polygon});
    }
    return objects;
  }

  void expectOutlines(int width, int height, int colorSpace, const std::vector<Shape> &shapes) {
    const yra::OwnedImage image = paint(width, height, colorSpace, shapes);
    const std::vector<Object> objects = detect(image);
    EXPECT_EQ(objects.size(), shapes.size());
    for (const Shape &shape : shapes) {
      double best = 0;
      for (const Object &object : objects) {
        if (object.subType != shape.colour || object.type != yra::sample::kClasses[shape.colour].objectType) continue;
        best = std::max(best, overlap(shape, object.outline, image));
      }
      EXPECT_GE(best, 0.9) << "the shape at " << shape.left << ", " << shape.top;
    }
  }

  DataTypes services_;
  void *detector_ = nullptr;
};

class SampleOutlines : public Outlines, public testing::WithParamInterface<int> {};

// A box in place of the outline would overlap the triangles by 0.5 and the corners by 0.64.
TEST_P(SampleOutlines, FollowTheShapesOfAFlatAndOfAnUprightPicture) {
  ASSERT_EQ(create(yra::sample::writeSampleModel(testing::TempDir(), GetParam())), 0);
  expectOutlines(1920, 1080, KEPO_YRA_COLORSPACE_YUV420SP,
                 {{Shape::kRectangle, 0, 60, 80, 420, 300},
                  {Shape::kEllipse, 1, 640, 120, 560, 520},
                  {Shape::kTriangle, 2, 1300, 400, 560, 600},
                  {Shape::kCorner, 0, 100, 560, 500, 520}});
  expectOutlines(720, 1280, KEPO_YRA_COLORSPACE_RGB,
                 {{Shape::kTriangle, 1, 40, 60, 420, 400},
                  {Shape::kCorner, 2, 320, 500, 400, 360},
                  {Shape::kEllipse, 0, 30, 880, 380, 360}});
  expectOutlines(640, 360, KEPO_YRA_COLORSPACE_YUV420SP, {});
}

INSTANTIATE_TEST_SUITE_P(ScaleMode, SampleOutlines, testing::Range(0, 4));

// The steps of wrap_onnx and pack_model.
TEST_F(Outlines, ComeWithTheTemplateAsItStands) {
  std::string nodes, versions;
  ASSERT_TRUE(yra::tools::readFile(YRA_TOOLS_FOLDER "/segmentation_nodes.json", nodes));
  ASSERT_TRUE(yra::tools::readFile(YRA_TOOLS_FOLDER "/segmentation_versions.json", versions));
  nvt_host::Blob blob;
  ASSERT_EQ(yra::onnx::wrap(networkOfTheTemplate(), 0, blob), "");
  const std::vector<KEPO::GRV::ModelNetwork> networks{{"network", nvt_host::writeBlob(blob)}};
  std::ofstream(testing::TempDir() + "own.key") << kModelKey << '\n';
  ASSERT_EQ(create(writeModel("own.grv", layOutModel(networks, versions, nodes))), 0);

  // The picture lies 64 rows down in the network's input, at a quarter of its size.
  const Shape square{Shape::kRectangle, 0, 6 * 128, 2 * 128, 128, 128};
  const yra::OwnedImage image = paint(1280, 768, KEPO_YRA_COLORSPACE_YUV420SP, {square});
  const std::vector<Object> objects = detect(image);
  ASSERT_EQ(objects.size(), 1u);
  EXPECT_EQ(objects[0].type, 2);
  EXPECT_EQ(objects[0].subType, 2);
  EXPECT_GE(overlap(square, objects[0].outline, image), 0.7);
}

}  // namespace
