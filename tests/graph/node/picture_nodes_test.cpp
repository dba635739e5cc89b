// The nodes that make a network's picture of another one's.
#include "tests/graph/support/model_run.h"

namespace {

class PictureNodes : public ModelRun {
 protected:
  // Paints the first plane from a function of x and y and leaves other planes as picture() made
  // them.
  template <class Luma>
  kepo_image_t painted(int width, int height, Luma luma) {
    const kepo_image_t image = picture(width, height);
    const yra::ImagePlane plane = yra::openImage(image, yra::Access::write).planes[0];
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) plane.row(y)[x] = luma(x, y);
    }
    return image;
  }
};

TEST_F(PictureNodes, CustomFindsTheEdges) {
  // Opens the whole graph with the given form of the top. The edges are read from "y", the input
  // of the network behind, as the Custom node writes there.
  const auto openEdges = [&](uint32_t channels, uint32_t format) {
    return open({preproc(6, 4, 0, "y"), network("net", {{"input", "seen", 1, 4, 6, NVT_PIXEL_Y8}}),
                 node("Custom", "edges", {"input"}, {"edges"}, R"("custom_type": "PlateGrayEdge")"),
                 network("next", {{"edges", "y", channels, 4, 6, format}})});
  };
  // The first steps up by 100 between columns 1 and 2, the second down by 50 between columns 3 and
  // 4. Both give 255 on the two columns beside the step, and the outermost rows stay 0.
  const kepo_image_t left = painted(6, 4, [](int x, int) { return x < 2 ? 10 : 110; });
  const kepo_image_t right = painted(6, 4, [](int x, int) { return x < 4 ? 50 : 0; });
  const Numbers ofLeft{0, 0, 0, 0, 0, 0, 0, 255, 255, 0, 0, 0, 0, 255, 255, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  // Turned end to end, columns 1 and 2 become 4 and 3, which is where the second picture has its
  // step.
  const Numbers ofRight(ofLeft.rbegin(), ofLeft.rend());
  Numbers both = ofLeft;
  both.insert(both.end(), ofRight.begin(), ofRight.end());

  ASSERT_EQ(openEdges(1, NVT_PIXEL_Y8), 0);
  setPictures({right});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(numbers("y"), ofRight, 1));
  // Two images after one, without opening again: the batch may change from run to run, and each
  // entry has the edges of its own image.
  setPictures({left, right});
  ASSERT_EQ(run(), 0);
  EXPECT_TRUE(near(numbers("y"), both, 1));

  infer_name_type_t colours{"input", {50}, {}};
  EXPECT_TRUE(refused(control("edges", GRV_NODE_SET_INPUT_CS_BY_NAME, colours), "failed cs :50 > 9\n"));
  // Accepted when set, and refused only by the run, which then wants three bottoms and finds one.
  colours.value = KEPO_YRA_COLORSPACE_ARGB;
  ASSERT_EQ(control("edges", GRV_NODE_SET_INPUT_CS_BY_NAME, colours), 0);
  EXPECT_TRUE(refused(run(), "(3 == bottomLength)"));

  ASSERT_EQ(openEdges(2, NVT_PIXEL_FLOAT32), 0);
  setPictures({left});
  EXPECT_TRUE(refused(run(), "(1 == topLength)"));
}

// The network gives the vertical scale and shift, then the horizontal ones.
TEST_F(PictureNodes, StnWarpsEachImageByItsOwnMap) {
  // Two of the six numbers of the map are fixed at 0 in the JSON, so the network has to supply the
  // other 4.
  const auto openStn = [&](uint32_t parameters, uint32_t batchBehind = 2) {
    return open({preproc(8, 4, 0, "y"),
                 network("net", {{"input", "seen", 1, 4, 8, NVT_PIXEL_Y8}, given("theta", parameters)}),
                 node("STN", "stn", {"input", "theta"}, {"warped"}, R"("theta_1_2": 0.0, "theta_2_1": 0.0)"),
                 network("next", {{"warped", "y", 1, 2, 4, NVT_PIXEL_Y8}}, batchBehind)});
  };
  // A sample tells where it came from: 123 is row 2, column 3.
  const kepo_image_t numbered = painted(8, 4, [](int x, int y) { return 100 + 10 * y + x; });
  ASSERT_EQ(openStn(4), 0);
  setPictures({numbered});
  assign("theta", {1, 0, 1, 0});  // all of it, so every other pixel
  ASSERT_EQ(run(), 0);
  EXPECT_EQ(numbers("y"), (Numbers{100, 102, 104, 106, 120, 122, 124, 126}));
  setPictures({numbered, numbered});
  assign("theta", {.5, .5, .5, -.5, .5, 0, .5, 1});  // the lower left quarter; the middle rows, half beyond the right
  ASSERT_EQ(run(), 0);
  // In the second entry column i is read from 6 + i, so 6 and 7 exist, and 8 and 9 lie outside and
  // give 0.
  EXPECT_EQ(numbers("y"), (Numbers{120, 121, 122, 123, 130, 131, 132, 133, 116, 117, 0, 0, 126, 127, 0, 0}));

  // Three numbers for four open places, and then room for one image behind where two come. Both
  // graphs open, and the run refuses.
  for (const auto &[parameters, batch, line] : {std::tuple(3, 2, "open_parameters <= "), {4, 1, "batch <= "}}) {
    ASSERT_EQ(openStn(parameters, batch), 0);
    setPictures({numbered, numbered});
    fill("theta", 2);
    EXPECT_TRUE(refused(run(), line));
  }
}

using Stn = NodeBench;

// With theta as the first bottom and in fixed point, and then with another matrix in the blob.
TEST_F(Stn, ShiftsChromaHalfAsFarAsLuma) {
  // A shift of 1 is half the width: two of the four columns of luma, and one of the two pairs of
  // chroma. So 1, 2, 3, 4 becomes 3, 4 and 10, 20, 30, 40 becomes 30, 40. What comes from outside
  // is 128, in both planes.
  Tensor theta({1, 6, 1, 1}, {1, 0, 0, 0, 1, 1}, KEPO_MATRIX_32S_Q12), warped({1, 1, 3, 4}, KEPO_MATRIX_8U);
  Tensor image({1, 1, 3, 4}, {1, 2, 3, 4, 5, 6, 7, 8, 10, 20, 30, 40}, KEPO_MATRIX_8U);
  Tensor other({1, 1, 3, 4}, Numbers(12, 9), KEPO_MATRIX_8U);
  put("theta", theta);
  put("image", image);
  put("warped", warped);
  KEPO::GRV::INode *const stn = construct(std::make_unique<KEPO::GRV::CSTNNodeDef>(
      json(R"({"name": "stn", "type": "STN", "bottom": ["theta", "image"], "top": ["warped"], "param": {}})")));
  infer_name_type_t colours{"image", {KEPO_YRA_COLORSPACE_YUV420SP}, {}};
  // Set before create. Without it the third row would have no claim to be chroma.
  ASSERT_EQ(stn->control(GRV_NODE_SET_INPUT_CS_BY_NAME, &colours), 0);
  ASSERT_EQ(stn->create(), 0);
  ASSERT_EQ(stn->run(), 0) << log_.take();
  EXPECT_EQ(numbersOf<uint8_t>(warped), (Numbers{3, 4, 128, 128, 7, 8, 128, 128, 30, 40, 128, 128}));

  // The blob has a new matrix since create, and the run has to read that one and not the one it
  // first saw.
  put("image", other);
  ASSERT_EQ(stn->run(), 0);
  EXPECT_EQ(numbersOf<uint8_t>(warped), (Numbers{9, 9, 128, 128, 9, 9, 128, 128, 9, 9, 128, 128}));
}

}  // namespace
