// Flips, grid sampling, optical flow and rays.
#include "algutils/include/colorspace.h"
#include "algutils/include/inner/algutils/AlgUtilsPlatform.h"
#include "tests/algutils/algutils/arm/twins.h"
#include "tests/algutils/algutils/color/test_image.h"
#include "tests/algutils/algutils/flow_scene.h"

namespace {

// Compares flips, grid sampling, optical flow and ray tracing between the arm unit and its
// counterpart on generated operands, with a tolerance where sums may be taken in another order.
// Tests on fixed pictures cover refusals and what a failed call leaves behind. channelsLast gives
// the sampling tests the layout they need without moving data, and the flow tests choose their
// points by the distance of the window from the edge.
TEST_F(Twins, ImageFlip) {
  for (const int space :
       {KEPO_YRA_COLORSPACE_Y, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_YRA_COLORSPACE_RGB, KEPO_YRA_COLORSPACE_BGRP}) {
    expectTwins([=](auto &on, Operands &make) {
      const yra::PlaneLayout &layout = yra::kepoColorSpace(space).layout;
      // The width is a multiple of the colour grid, so the division for each plane below leaves
      // whole samples.
      const int width = make.width * layout.gridCols, height = 4;
      yra::OwnedImage images[2];
      for (yra::OwnedImage &image : images) {
        kepo_matrix_t planes[3];
        for (int k = 0; k < layout.planes; ++k) {
          const auto [rowDivisor, colDivisor, channels] = layout.plane[k];
          planes[k] =
              make.output({height / rowDivisor, width / colDivisor}, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_8U, channels));
        }
        EXPECT_EQ(KEPO_Image_Create(image.slot(), width, height, space, KEPO_MATRIX_8U, planes, layout.planes, 0), 0);
      }
      zqyra_alg_utils_image_flip_param_tag ctrl{uint32_t(make.random() % 2), 1, 0, 0, {}};
      return on.ImageFlip(images[0].slot(), 1, images[1].slot(), &ctrl);
    });
  }
}

TEST_F(Twins, ImageFlipRefusesWholeBatches) {
  TestImage grey(KEPO_YRA_COLORSPACE_Y, 2, 1), planar(KEPO_YRA_COLORSPACE_YUV420, 2, 2);
  kepo_image_t batch[] = {grey.fill({{1, 2}}), planar};
  zqyra_alg_utils_image_flip_param_tag ctrl{0, 1, 0, 0, {}};
  EXPECT_EQ(arm.ImageFlip(batch, 2, batch, &ctrl), -2);
  // The batch is flipped in place, so had the grey picture been handled before the planar one was
  // refused, it would read 2, 1.
  EXPECT_EQ(grey.plane(0), (Bytes{1, 2}));
}

// N x H x W x C as N x C x H x W.
yra::OwnedMatrix channelsLast(kepo_matrix_t matrix) {
  const int32_t *const n = KEPO_Matrix_Sizes(matrix), *const step = KEPO_Matrix_Steps(matrix);
  // Sizes and steps are permuted alike. A dense 2 x 4 x 5 x 3 matrix has steps 240, 60, 12 and 4;
  // the view has sizes 2, 3, 4, 5 and steps 240, 4, 60, 12.
  const int32_t sizes[] = {n[0], n[3], n[1], n[2]}, steps[] = {step[0], step[3], step[1], step[2]};
  yra::OwnedMatrix view;
  // The view is built on the matrix's own data pointer, so that memory must stay alive while the
  // view is used.
  EXPECT_EQ(KEPO_Matrix_Create2(view.slot(), 4, sizes, steps, KEPO_MATRIX_32F, yra::updateView<float>(matrix).data(),
                                nullptr, KEPO_BUFFER_F_PTR),
            0);
  return view;
}

// Whole vectors of channels are summed in another order: a few last bits of values up to 100.
TEST_F(Twins, GridSample) {
  // Besides NaN and infinity there are the corners at 1 and -1, and 3e38, which is finite but
  // overflows when scaled to the picture's size.
  const Values wild{kNan, 0, 1, 1, -1, -1, 3e38, 0.5, 1, -kInfinity, 0.99};
  widths = {1, 3, 4, 7, 8, 13, 16, 23};
  expectTwins(
      [&](auto &on, Operands &make) {
        const Ints gridSizes{2, 3, 1 + int(make.random() % 9), 2};
        // Two grids in three are ordinary, with coordinates that go past -1 and 1 and so leave the
        // picture.
        const Operand grid = make.random() % 3 ? make.input(gridSizes, KEPO_MATRIX_32F, -1.3, 1.6)
                                               : make.input(gridSizes, KEPO_MATRIX_32F, wild);
        yra::OwnedMatrix src = channelsLast(make.input({2, 4, 5, make.width}, KEPO_MATRIX_32F));
        yra::OwnedMatrix dst = channelsLast(make.output({2, 3, gridSizes[2], make.width}, KEPO_MATRIX_32F));
        return on.GridSample(src.slot(), 1, dst.slot(), grid, nullptr);
      },
      3e-5);
  // The first matrix keeps its channels apart in planes. The second has them innermost, but 8
  // bytes apart where a float takes 4. Both layouts are refused.
  Tensor planar({1, 2, 2, 2}), padded({1, 2, 2, 2}, KEPO_MATRIX_32F, Tensor::Steps{{64, 8, 32, 16}});
  EXPECT_EQ(arm.GridSample(planar.list(), 1, planar.list(), planar.list(), nullptr), -1);
  EXPECT_EQ(arm.GridSample(padded.list(), 1, padded.list(), planar.list(), nullptr), -1);
}

// Away from the edge of the picture only the order of the sums differs, and with a large window nothing.
TEST_F(Twins, OpticalFlow) {
  widths = {3, 5, 7, 9, 11, 13, 15, 17};
  const auto call = [](auto &on, Operands &make) {
    const int rows = 60, cols = 66 + make.width;
    const Operand prev = make.input({rows, cols}, KEPO_MATRIX_8U, shiftedTexture<double>(rows, cols, 0, 0));
    const Operand next = make.input({rows, cols}, KEPO_MATRIX_8U, shiftedTexture<double>(rows, cols, 1.3, -0.8));
    zqyra_alg_utils_opticalflow_pyrlk_param_tag ctrl{make.width, 5 + 2 * int(make.random() % 6), 1, 0, 3, 1e-9f, 0, 0};
    // The points lie between 22 and 38. The widest window reaches eight pixels sideways, so it
    // stays at least 14 columns from the left edge at full size.
    return on.OpticalFlowPyrLK(prev, next, make.input({12}, KEPO_MATRIX_32FC2, 22, 38),
                               make.output({12}, KEPO_MATRIX_32FC2), make.output({12}, KEPO_MATRIX_8U), nullptr, &ctrl);
  };
  expectTwins(call, 0.005);
  widths = {17};
  // The widest window is run again without a tolerance, as here the results must agree exactly.
  expectTwins(call);
}

// Windows slide along the last rows of pictures that do not move.
TEST_F(Twins, OpticalFlowReadsNothingBehindThePicture) {
  widths = {4, 5, 9, 17, 40};
  expectTwins([](auto &on, Operands &make) {
    const Operand picture = make.input({12, make.width}, KEPO_MATRIX_8U);
    Values points;
    // Four points go to each column, in rows 7 to 10: i = 9 is column 2, row 8. A window three
    // rows high around row 10 ends at row 11, the last of the twelve.
    for (int i = 0; i < 4 * make.width; ++i) points.insert(points.end(), {double(i / 4), 7.0 + i % 4});
    const Ints count{4 * make.width};
    // The window is nine wide only where the picture is wider than that; narrower ones get three.
    const int side = make.width > 9 ? 9 : 3;
    zqyra_alg_utils_opticalflow_pyrlk_param_tag ctrl{side, 3, 0, 0, 0, 0, 0, 0};
    return on.OpticalFlowPyrLK(picture, picture, make.input(count, KEPO_MATRIX_32FC2, points),
                               make.output(count, KEPO_MATRIX_32FC2), make.output(count, KEPO_MATRIX_8U), nullptr,
                               &ctrl);
  });
}

TEST_F(Twins, AFailureInTheMiddleOfABatchFlipsNothingTwice) {
  zqyra_alg_utils_image_flip_param_tag ctrl{0, 1, 0, 0, {}};
  // Each round lets one more call succeed before the failure. The loop ends with the first round
  // in which nothing failed, so every point of failure has been tried by then.
  for (uint32_t good = 0, failed = 1; failed != 0; ++good) {
    TestImage first(KEPO_YRA_COLORSPACE_Y, 2, 1), second(KEPO_YRA_COLORSPACE_Y, 2, 1);
    kepo_image_t batch[] = {first.fill({{1, 2}}), second.fill({{1, 2}})};
    for (const kepo_image_t image : batch) ASSERT_EQ(KEPO_Matrix_ReadWrite_HW(KEPO_Image_Matrix(image, 0)), 0);
    nvt_host::reset();
    nvt_host::failCalls(nullptr, good);
    // When the first unit fails, the other repeats the whole batch in place. A picture the first
    // had already flipped would be turned back to 1, 2.
    EXPECT_TRUE(arm.ImageFlip(batch, 2, batch, &ctrl) == 0 || unit.ImageFlip(batch, 2, batch, &ctrl) == 0);
    failed = nvt_host::failedCalls();
    nvt_host::reset();
    // The very first round must meet a failure, or the test would pass without having tried one.
    EXPECT_TRUE(good > 0 || failed != 0);
    EXPECT_EQ(first.plane(0), (Bytes{2, 1})) << good;
    EXPECT_EQ(second.plane(0), (Bytes{2, 1})) << good;
  }
}

TEST_F(Twins, RayIntersect) {
  context.mem_handle = static_cast<AlgUtilsPlatform *>(handle)->memHandle();
  expectTwins([](auto &on, Operands &make) {
    RayIntersectAccelHandle *accel = nullptr;
    if (on.RayIntersect_AccelBuild(&accel, make.input({make.width, 3, 3}, KEPO_MATRIX_32F), 1, {}, nullptr) != 0)
      return -1;
    const Operand origins = make.input({40, 3}, KEPO_MATRIX_32F, -20, 20),
                  directions = make.input({40, 3}, KEPO_MATRIX_32F);
    const int status =
        on.RayIntersect_Trace(accel, origins, directions, make.output({40, 3}, KEPO_MATRIX_32F), nullptr);
    // The bitwise or, unlike ||, runs the destruction even after a failed trace, and keeps a
    // nonzero status from either call.
    return status | on.RayIntersect_AccelDestroy(accel);
  });
}

}  // namespace
