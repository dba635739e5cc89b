// The node that makes a network's input of images.
#include "algutils/include/kepo_image.h"
#include "algutils/include/records/network.h"
#include "sdk/core/load_fault.h"
#include "tests/graph/support/node_bench.h"

using namespace KEPO::GRV;

namespace {

using Corners = std::array<int32_t, 4>;

// Stands behind a network and wants to know of its pictures.
struct Listener : INode {
  using INode::INode;
  int32_t create() override { return 0; }
  int32_t destroy() override { return 0; }
  int32_t run() override { return 0; }
  int32_t control(uint32_t command, void *param) override {
    commands.push_back(command);
    // A copy of the structure, but its pointers still lead to the memory of the sender. They are
    // good only while that node lives.
    info = *static_cast<kepo_grv_preproc_info_t *>(param);
    // Tests set the status to make the listener fail.
    return status;
  }

  std::vector<uint32_t> commands;
  kepo_grv_preproc_info_t info{};
  int32_t status = 0;
};

class PreprocNode : public NodeBench {
 protected:
  // The images last as long as the test, so a handle stays good over several runs and nodes.
  ~PreprocNode() override {
    for (const kepo_image_t each : images_) KEPO_Image_Destroy(each);
  }

  // The parameters and members given come first, and so hold over those of a grey input of 4 by 2.
  INode *make(const std::string &params = "", const std::string &members = "") {
    // "billier" is the spelling the node knows; "bilinear" is refused, as the last test shows. An
    // argument that is not empty must end with a comma, and the first of two equal keys holds.
    return construct(std::make_unique<CPreprocNodeDef>(
        json("{" + members + R"("name": "pre", "type": "Preproc", "bottom": ["image"], "top": ["data"], "param": {)" +
             params + R"("resize_mode": "billier", "fixed_scale": 0, "fill_color": [9, 9, 9], "csc_mode": "jpeg",
                         "color_space": "gray", "resize_width": 4, "resize_height": 2}})")));
  }
  INode *create(const std::string &params = "", const std::string &members = "") {
    // A failed create is noted but the node is still returned, so the test goes on.
    INode *const node = make(params, members);
    EXPECT_EQ(node->create(), 0);
    return node;
  }

  // All samples are value + x * slope.
  kepo_image_t image(int width, int height, int value, int slope = 0, int colorSpace = KEPO_YRA_COLORSPACE_Y) {
    // The reference is good until the next image is added, as the vector may move. Callers get the
    // handle by value for that reason.
    kepo_image_t &made = images_.emplace_back();
    EXPECT_EQ(KEPO_Image_Create(&made, width, height, colorSpace, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
    const yra::ImageView view = yra::openImage(made, yra::Access::write);
    for (const yra::ImagePlane &plane : view.planes) {
      for (int y = 0; y < plane.rows; ++y) {
        // Counts samples, not pixels: in an interleaved plane the slope goes on from channel to
        // channel.
        for (int x = 0; x < plane.cols * plane.channels; ++x) plane.row(y)[x] = static_cast<uint8_t>(value + x * slope);
      }
    }
    return made;
  }
  int32_t run(INode *node, const std::vector<kepo_image_t> &images) {
    // The images stay in the workspace, so a later node->run() by itself takes the same ones
    // again.
    EXPECT_EQ(workspace_->set_buffer_image("image", "pre", images.data(), images.size()), 0);
    return node->run();
  }
  static void place(INode *node, const KEPO_Rect_t *rects, int32_t num, uint32_t mode) {
    // A null rects is allowed, and the number then says whether there is a picture to draw.
    kepo_grv_dst_roi_t roi{rects, num, mode};
    EXPECT_EQ(node->control(KEPO_GRV_NODE_PREPROC_SET_DST_ROI, &roi), 0);
  }

  std::vector<kepo_image_t> images_;
};

TEST_F(PreprocNode, NormalisesTheRegionOfEachImageIntoTheNetworksType) {
  const kepo_image_t wide = image(8, 2, 10, 2);
  // Corners are inclusive, so this is 4 by 2. Its samples are 18, 20, 22, 24, and (18 - 10) * 0.5
  // = 4 begins the expected row.
  const KEPO_Rect_t right{{4, 0}, {7, 1}};
  ASSERT_EQ(KEPO_Image_SetROI(wide, &right), 0);
  const std::vector<kepo_image_t> images{wide, image(16, 6, 30)};
  const std::string params = R"("mean": [10], "norm": [0.5],)";
  // Two images, so two of the four entries: the batch of the matrix is cut to what was written.
  // The second image is 30 all over, which makes 10 at any scale.
  const Numbers expected{4, 5, 6, 7, 4, 5, 6, 7, 10, 10, 10, 10, 10, 10, 10, 10};

  const Tensor floats({4, 1, 2, 4}), halves({4, 1, 2, 4}, KEPO_MATRIX_16F), fixed({4, 1, 2, 4}, KEPO_MATRIX_32S_Q12);
  put("data", floats);
  ASSERT_EQ(run(create(params), images), 0);
  EXPECT_EQ(numbersOf(floats), expected);
  put("data", halves);
  ASSERT_EQ(run(create(params, R"("top_data_type": ["fp16"],)"), images), 0);
  EXPECT_EQ(numbersOf<yra::Half>(halves), expected);
  put("data", fixed);
  ASSERT_EQ(run(create(params), images), 0);
  // In this fixed point 1 is 4096. The type of the matrix was enough for it, without a
  // "top_data_type".
  EXPECT_EQ(numbersOf<int32_t>(fixed).at(1), 5 * 4096);
}

TEST_F(PreprocNode, ModesFollowFromTheValues) {
  // For the mean, 0 is none, 1 the same for all and 2 differing values; two values count as none.
  // For the norm, 1 is about 1/255, 2 is 1/128, 3 another single value and 4 differing ones.
  const struct {
    const char *params;
    uint32_t mean, norm;
  } cases[] = {
      {"", 0, 0},
      {R"("mean": [0.5, 0.5, 0.5], "norm": [0.00392157],)", 1, 1},
      {R"("mean": [1, 2, 3], "norm": [0.0078125, 0.0078125, 0.0078125],)", 2, 2},
      {R"("mean": [0.0], "norm": [0.5],)", 0, 3},
      {R"("mean": [1, 1], "norm": [0.5, 0.25, 0.25],)", 0, 4},
  };
  for (const auto &[params, mean, norm] : cases) {
    SCOPED_TRACE(params);
    float means[3] = {}, norms[3] = {};
    CNNPreProcessCscParam csc{};
    CNNPreProcessParam param{};
    // The caller provides the arrays and the node writes into them, so they need room for three
    // values.
    param.mean = means;
    param.normalize_value = norms;
    INode *const node = create(params + std::string(R"("fill_color": [1, 258, 3], "resize_mode": "area",)"));
    // Asked once without csc_param, which must be refused and not written through.
    EXPECT_TRUE(refused(node->control(KEPO_GRV_NODE_PREPROC_GET_CNN_PARAM, &param), "csc_param can't be empty"));
    param.csc_param = &csc;
    ASSERT_EQ(node->control(KEPO_GRV_NODE_PREPROC_GET_CNN_PARAM, &param), 0);
    EXPECT_EQ(std::tie(param.mean_mode, param.norm_mode), std::tie(mean, norm));
    // The first colour lies in the lowest byte, and each is cut to 8 bits: 258 becomes 2, so 1,
    // 258, 3 gives 0x030201.
    EXPECT_EQ(std::tie(csc.fill_color, csc.csc_mode, csc.resize_mode), std::tuple(0x030201u, 2u, 1));
    EXPECT_EQ(means[2] == 3, mean == 2);
    EXPECT_EQ(norms[2] == 0.25f, norm == 4);
  }
}

TEST_F(PreprocNode, ListenersHearHowThePicturesWerePlaced) {
  const Tensor data({4, 1, 2, 4}, KEPO_MATRIX_8U);
  put("data", data);
  INode *const node = create(R"("fixed_scale": 1,)");
  // The node keeps the address of the listener, which therefore has to live through each run
  // below.
  Listener listener(node->m_node_def, &graph_, context_, &*workspace_);
  // Adding succeeds for any of these, but the run passes over 7. The others are called in the
  // order in which they were added, not by number.
  for (const uint32_t command : {0x500, 7, 0, 0x300}) {
    kepo_grv_listener_t entry{command, &listener};
    ASSERT_EQ(node->control(KEPO_GRV_NODE_ADD_LISTENER, &entry), 0);
  }
  const kepo_image_t square = image(6, 6, 50);
  ASSERT_EQ(run(node, {square}), 0);
  // At a fixed scale the square becomes 2 by 2 in the middle of the 4 by 2, with the fill colour
  // of 9 on both sides.
  EXPECT_EQ(numbersOf<uint8_t>(data), (Numbers{9, 50, 50, 9, 9, 50, 50, 9}));
  EXPECT_EQ(listener.commands, (std::vector<uint32_t>{0x500, 0, 0x300}));
  const kepo_grv_preproc_info_t &info = listener.info;
  EXPECT_EQ(std::tie(info.imgNum, info.fix_mode, info.pImage[0], info.correct_align_size),
            std::tuple(1u, 1u, square, 1u));

  // The failure of a listener makes the whole run fail, although the picture itself could be
  // written.
  listener.status = -5;
  EXPECT_TRUE(refused(node->run(), "KEPO_GRV_SOK == s32Ret"));
  kepo_grv_meminfo_t memory{};
  EXPECT_EQ(node->control(KEPO_GRV_NODE_GET_MEMINFO, &memory), 0);
  // The memory is that of four image handles, though the run had one image.
  EXPECT_EQ(memory.host_mem_size, 4 * sizeof(kepo_image_t));
}

TEST_F(PreprocNode, DestinationRectangles) {
  const Tensor data({4, 1, 2, 4}, KEPO_MATRIX_8U);
  put("data", data);
  INode *const node = create();
  const std::vector<kepo_image_t> images{image(6, 6, 1), image(6, 6, 2)};
  // The last two are there so that a number of 5 stays within the array.
  const KEPO_Rect_t rects[] = {{{0, 0}, {1, 1}}, {{2, 0}, {3, 1}}, {{2, 0}, {4, 1}}, {}, {}};
  // Runs and takes the first and last sample of the first row of both entries. An entry has 8
  // samples, so the second begins at 8.
  const auto firstRows = [&] {
    EXPECT_EQ(run(node, images), 0);
    const Numbers all = numbersOf<uint8_t>(data);
    return Numbers{all[0], all[3], all[8], all[11]};
  };
  // Mode 1 fills around the rectangle: the first image lies in the left half, the second in the
  // right, and the other halves are 9.
  place(node, rects, 2, 1);
  EXPECT_EQ(firstRows(), (Numbers{1, 9, 9, 2}));
  // The result depends on the run before: the left halves still hold its 1 and 9, and the right
  // ones now have the images.
  place(node, rects + 1, 1, 0);  // for all images, and the rest stays
  EXPECT_EQ(firstRows(), (Numbers{1, 1, 9, 2}));
  // No rectangle at all in mode 2 leaves the fill colour alone, without any image.
  place(node, nullptr, 0, 2);
  EXPECT_EQ(firstRows(), (Numbers{9, 9, 9, 9}));
  // Null with a number, in contrast, means the whole picture for each image.
  place(node, nullptr, 2, 1);
  EXPECT_EQ(firstRows(), (Numbers{1, 1, 2, 2}));

  // Corners are inclusive, so in a width of 4 the last column is 3 and a corner at 4 is outside.
  place(node, rects + 2, 1, 1);
  EXPECT_TRUE(refused(node->run(), "0 dst roi[2 0 4 1] not in dst width height[4 2]"));
  // The number has to be 1 or that of the images. Neither a negative one nor one too large may be
  // used as a length.
  place(node, rects, -1, 1);
  EXPECT_TRUE(refused(node->run(), "dst_roi_num[-1] must be equal inputNum[2]"));
  place(node, rects, 5, 1);
  EXPECT_TRUE(refused(node->run(), "dst_roi_num[5] must be equal inputNum[2]"));
  // Two rectangles suited the two images before; with three images in the next run they no longer
  // do.
  place(node, rects, 2, 1);
  EXPECT_TRUE(refused(run(node, {images[0], images[0], images[0]}), "equal current batch[3]"));
}

TEST_F(PreprocNode, AnEntryWithADepthTakesSeveralImages) {
  const Tensor data({4, 1, 2, 2, 4}, KEPO_MATRIX_8U);
  put("data", data);
  const std::vector<kepo_image_t> images{image(4, 2, 1), image(4, 2, 2), image(4, 2, 3), image(4, 2, 4)};
  // The matrix has a depth of 2 that this node was not told of, so it refuses.
  EXPECT_TRUE(refused(run(create(), images), "((d) == (m_depth))"));

  INode *const node = create();
  node->m_batch_size = 2;
  uint32_t depth = 2;
  ASSERT_EQ(node->control(KEPO_GRV_NODE_SET_DEPTH, &depth), 0);
  ASSERT_EQ(run(node, images), 0);
  // Four images at two to an entry fill two entries. The third image is the first of the second
  // entry.
  EXPECT_EQ(data.activeRows(), 2);
  EXPECT_EQ(data.at<uint8_t>({1, 0, 0, 0, 0}), 3);
  // The matrix has room for more than the node.
  EXPECT_TRUE(refused(run(node, std::vector<kepo_image_t>(6, images[0])), "((num) <= (batch * d))"));
  // Raising the depth to 3 is refused.
  EXPECT_EQ(node->control(KEPO_GRV_NODE_SET_DEPTH, &++depth), -1);
}

TEST_F(PreprocNode, PlatformsDecideWhereChromaGoes) {
  const kepo_image_t picture = image(4, 2, 77, 0, KEPO_YRA_COLORSPACE_YUV420SP);
  const Tensor stacked({1, 1, 3, 4}, KEPO_MATRIX_8U), luma({1, 1, 2, 4}, KEPO_MATRIX_8U),
      chroma({1, 1, 1, 4}, KEPO_MATRIX_8U);
  put("data", stacked);
  context_->m_platform_config.platform_type = 37;
  // The JSON asks for rgb, but the platform takes the picture as NV12, and the node must report
  // what it takes.
  INode *node = create(R"("color_space": "rgb",)");
  ASSERT_EQ(run(node, {picture}), 0) << log_.take();
  EXPECT_EQ(numbersOf<uint8_t>(stacked), Numbers(12, 77));
  infer_name_type_t output{};
  EXPECT_EQ(node->control(KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO, &output), 0);
  EXPECT_STREQ(output.name, "data");
  EXPECT_EQ(output.value, KEPO_YRA_COLORSPACE_YUV420SP);

  context_->m_platform_config.platform_type = 58;
  node = create(R"("color_space": "nv12",)");
  // The stacked matrix is still in the blob, and its 3 rows are not the 2 of the JSON.
  EXPECT_TRUE(refused(node->run(), "m_resize_height(json):2 != new_h:3(prototxt)"));
  put("data", luma);
  // Luma alone is not enough: until the blob has a secondary matrix there is no place for chroma.
  EXPECT_TRUE(refused(node->run(), "((s32Ret) == (0))"));
  ASSERT_EQ(workspace_->set_buffer_secondary_matrix("data", "", chroma), 0);
  ASSERT_EQ(node->run(), 0) << log_.take();
  EXPECT_EQ(numbersOf<uint8_t>(chroma), Numbers(4, 77));
}

TEST_F(PreprocNode, PlatformsAndEnginesThatTakeOtherColours) {
  const struct {
    int32_t platform;
    std::string engine, colorSpace;
    Tensor::Index sizes;
    uint32_t taken;
  } cases[] = {
      {PLATFORM_TYPE, "npu", "rgbp", {1, 3, 2, 4}, KEPO_YRA_COLORSPACE_RGBP},
      {PLATFORM_TYPE, "extnpu", "rgbp", {1, 3, 2, 4}, KEPO_YRA_COLORSPACE_BGRP},
      {32, "extnpu", "rgbp", {1, 1, 3, 4}, KEPO_YRA_COLORSPACE_YUV420SP_VU},
      {32, "npu", "gray", {1, 1, 2, 4}, KEPO_YRA_COLORSPACE_Y},
      {68, "npu", "gray", {1, 1, 3, 4}, KEPO_YRA_COLORSPACE_Y},  // with rows for chroma all the same
  };
  const kepo_image_t picture = image(4, 2, 77, 0, KEPO_YRA_COLORSPACE_YUV420SP_VU);
  // Copies and not references, since the command takes a pointer that is not const and the table
  // is const.
  for (auto [platform, engine, colorSpace, sizes, taken] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::tie(platform, engine, colorSpace)));
    const Tensor data(sizes, KEPO_MATRIX_8U);
    put("data", data);
    context_->m_platform_config.platform_type = platform;
    INode *const node = create(R"("color_space": ")" + colorSpace + "\",");
    // The engine becomes known after create, so the colour space can be settled only later. It is
    // asked for after the run.
    ASSERT_EQ(node->control(KEPO_GRV_NODE_SET_INFER_ENGINE, engine.data()), 0);
    ASSERT_EQ(run(node, {picture}), 0) << log_.take();
    uint32_t answer = 0;
    EXPECT_EQ(node->control(KEPO_GRV_NODE_PREPROC_GET_COLOR_SPACE, &answer), 0);
    EXPECT_EQ(answer, taken);
  }
}

// The pictures are 4 by 2.
TEST_F(PreprocNode, RefusesAtLoadingTheColoursThatNoRunCouldWrite) {
  const struct {
    Tensor::Index sizes;
    uint32_t type;
    std::string accepted;
  } cases[] = {
      {{1, 3, 2, 4}, KEPO_MATRIX_32F, " rgbp bgrp"},
      {{1, 3, 2, 4}, KEPO_MATRIX_8U, " rgbp bgrp"},
      {{1, 1, 2, 4}, KEPO_MATRIX_32F, " gray"},
      {{1, 1, 2, 4}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, 3), " rgb bgr"},
      {{1, 1, 3, 4}, KEPO_MATRIX_8U, " i420 nv12 nv21"},
      {{1, 1, 3, 4}, KEPO_MATRIX_32F, ""},
      {{1, 3, 1, 2, 4}, KEPO_MATRIX_32F, " rgbp bgrp"},
  };
  // Two orders of chroma, as a matrix for one of them may not take the other. A colour space
  // counts as writable if either picture succeeds.
  const kepo_image_t nv12 = image(4, 2, 77, 0, KEPO_YRA_COLORSPACE_YUV420SP),
                     nv21 = image(4, 2, 77, 0, KEPO_YRA_COLORSPACE_YUV420SP_VU);
  for (const auto &[sizes, type, expected] : cases) {
    const Tensor data(sizes, type);
    put("data", data);
    std::string accepted;
    for (const std::string name :
         {"i420", "gray", "nv12", "nv21", "rgb", "rgbp", "bgr", "bgrp", "rgba", "argb", "rgb24p"}) {
      SCOPED_TRACE(testing::PrintToString(std::tie(sizes, type, name)));
      // Even the unfit colours pass create, so the refusal has to come from check_sizes.
      INode *const node = create(R"("color_space": ")" + name + "\",");
      // Clears the fault of the round before, or its text would be taken for one of this round.
      yra::forgetLoadFault();
      const bool isAccepted = node->check_sizes() == 0;
      const std::string fault = yra::loadFault().text;
      // Gray fits the matrix of an NV12 picture, but for the height.
      const char *const key = name == "gray" && sizes[2] == 3 ? "resize_height 2" : "color_space \"";
      // The text must name the setting that is at fault, and an accepted colour space must leave
      // no such text.
      EXPECT_EQ(fault.find(key) != fault.npos, !isAccepted) << fault;
      EXPECT_EQ(run(node, {nv12}) == 0 || run(node, {nv21}) == 0, isAccepted) << log_.take();
      if (isAccepted) accepted += ' ' + name;
    }
    EXPECT_EQ(accepted, expected);
  }
  // With the same name for top and bottom nothing is converted, so there is nothing to refuse.
  EXPECT_EQ(create(R"("color_space": "rgb",)", R"("top": ["image"],)")->check_sizes(), 0);    // passes through
  EXPECT_EQ(create(R"("color_space": "rgb",)", R"("top": ["nowhere"],)")->check_sizes(), 0);  // has no matrix
}

TEST_F(PreprocNode, AlignsRectanglesToTheChromaOfAnImage) {
  INode *const color = create(R"("color_space": "rgbp",)");
  const kepo_image_t nv12 = image(20, 20, 0, 0, KEPO_YRA_COLORSPACE_YUV420SP);
  // Gives nothing if the node refuses, and the aligned corners otherwise.
  const auto align = [](INode *node, kepo_image_t picture, uint32_t mode, Corners c) {
    const KEPO_Rect_t in{{c[0], c[1]}, {c[2], c[3]}};
    KEPO_Rect_t out{};
    kepo_grv_align_rect_t request{1, mode, &picture, &in, &out, {}};
    const bool good = node->control(KEPO_GRV_NODE_PREPROC_ALIGN_RECT, &request) == 0;
    return good ? std::optional(Corners{out.ul.x, out.ul.y, out.lr.x, out.lr.y}) : std::nullopt;
  };
  const Corners rect{3, 3, 10, 10};
  // Upper left corners must be even and lower right ones odd, to cover whole pairs of chroma. Down
  // and up move both corners the same way and keep the size of 8; inside shrinks it to 6 and
  // outside grows it to 10.
  EXPECT_EQ(align(color, nv12, KEPO_GRV_ALIGN_DOWN, rect), (Corners{2, 2, 9, 9}));
  EXPECT_EQ(align(color, nv12, KEPO_GRV_ALIGN_UP, rect), (Corners{4, 4, 11, 11}));
  EXPECT_EQ(align(color, nv12, KEPO_GRV_ALIGN_INSIDE, rect), (Corners{4, 4, 9, 9}));
  EXPECT_EQ(align(color, nv12, KEPO_GRV_ALIGN_OUTSIDE, rect), (Corners{2, 2, 11, 11}));
  EXPECT_EQ(align(color, image(20, 20, 0, 0, KEPO_YRA_COLORSPACE_RGB), KEPO_GRV_ALIGN_UP, rect), rect);
  EXPECT_EQ(align(create(), nv12, KEPO_GRV_ALIGN_UP, rect), rect);  // only luma is taken

  uint8_t luma[22 * 20], chroma[22 * 10];
  zqyra_pic_tag odd{};
  // A picture 21 wide with lines of 22. Moving the corner at 20 up would give 21, which is
  // outside, so it goes back to 19 in spite of the mode.
  odd.image_info = {21, 20, 22, 3, ZQYRA_COLORSPACE_NV12, 0, 0, 0, 0, 0};
  odd.buffer_addr1 = {luma, chroma, nullptr};
  ASSERT_EQ(KEPO_Image_Create_FromZqyraPicImg(&images_.emplace_back(), &odd, KEPO_BUFFER_F_READ_KEEP), 0);
  EXPECT_EQ(align(color, images_.back(), KEPO_GRV_ALIGN_UP, {0, 0, 20, 19}), (Corners{0, 0, 19, 19}));

  EXPECT_FALSE(align(color, nv12, 4, rect));
  EXPECT_FALSE(align(color, nv12, KEPO_GRV_ALIGN_DOWN, {3, 3, 20, 10}));
  // Inside, 3 goes up to 4 and 4 goes back to 3, which leaves no rectangle.
  EXPECT_FALSE(align(color, nv12, KEPO_GRV_ALIGN_INSIDE, {3, 3, 4, 4}));
  EXPECT_FALSE(align(color, nullptr, KEPO_GRV_ALIGN_DOWN, rect));
}

TEST_F(PreprocNode, Refusals) {
  EXPECT_TRUE(refused(make("", R"("top": ["a", "b"],)")->create(), "preproc node(input:1 & output:2) only support"));
  EXPECT_TRUE(refused(make(R"("csc_mode": "bt2020",)")->create(), "unSupport CscParm bt2020"));
  EXPECT_TRUE(refused(make(R"("resize_mode": "bilinear",)")->create(), "unSupport ResizeMode bilinear"));
  // Nothing has been put into the workspace yet: a node that passes through needs neither images
  // nor a matrix.
  EXPECT_EQ(create("", R"("top": ["image"],)")->run(), 0);  // passes through

  INode *const node = create();
  node->m_batch_size = INT32_MAX;  // takes no memory in proportion
  const kepo_image_t picture = image(4, 2, 0);
  // The refusals below come one after the other as each thing missing is supplied: first images,
  // then a matrix, then one of a type that can be written.
  EXPECT_TRUE(refused(node->run(), "imageNum > 0"));
  EXPECT_TRUE(refused(run(node, {picture}), "KEPO_Matrix_Is_Valid(syncMatrix)"));
  const Tensor one({1, 1, 2, 4}), words({1, 1, 2, 4}, KEPO_MATRIX_16S);
  put("data", words);
  EXPECT_TRUE(refused(node->run(), "PreprocLayer CNNPreProcess Failed!!!"));
  put("data", one);
  // The limit is the single entry of the matrix, not the huge batch of the node.
  EXPECT_TRUE(refused(run(node, {picture, picture}), "((num) <= (batch * d))"));
  // The same node still works after all these refusals.
  EXPECT_EQ(run(node, {picture}), 0);
}

}  // namespace
