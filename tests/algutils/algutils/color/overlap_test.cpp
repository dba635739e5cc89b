// Pictures that lie in one memory: the result is that of a picture apart, or the call is refused and nothing written.
#include "algutils/include/img_preprocess.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_owner.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

using Memory = std::vector<uint8_t>;

constexpr uint32_t I420 = ZQYRA_COLORSPACE_I420, NV12 = ZQYRA_COLORSPACE_NV12, GRAY = ZQYRA_COLORSPACE_GRAY,
                   RGB = ZQYRA_COLORSPACE_RGB24, BGR = ZQYRA_COLORSPACE_BGR24, RGBP = ZQYRA_COLORSPACE_RGB24P,
                   BGRP = ZQYRA_COLORSPACE_BGR24P, ARGB = ZQYRA_COLORSPACE_ARGB;

// A region of interest, in 24 x 9 pixels: the last row has no chroma of its own. With all rows it is the whole picture.
struct Picture {
  // A case that names just the space gets the left upper 24 x 8 pixels, whose rows all have
  // chroma.
  uint32_t space;
  int x = 0, y = 0, width = 24, height = 8;
};

// Lays an image over the given memory, so that two images made from one Memory share their bytes.
// The memory must outlive the image.
yra::OwnedImage imageOver(Memory &memory, const Picture &picture) {
  zqyra_pic_tag tag{};
  EXPECT_EQ(ZQYRA_ImageInit(&tag, 24, 9, picture.space, memory.data(), nullptr), 0);
  yra::OwnedImage image;
  EXPECT_EQ(KEPO_Image_Create_FromZqyraPicImg(image.slot(), &tag, 0), 0);
  // The far corner belongs to the region, hence the - 1: x 12 and width 12 are the columns 12 to
  // 23.
  const KEPO_Rect_t region{{picture.x, picture.y}, {picture.x + picture.width - 1, picture.y + picture.height - 1}};
  // With 9 rows no region is set, and x, y and width play no part.
  EXPECT_EQ(KEPO_Image_SetROI(image, picture.height < 9 ? &region : nullptr), 0);
  return image;
}

using Operation = int (*)(void *handle, kepo_image_t *src, kepo_image_t *dst);

int copy(void *handle, kepo_image_t *src, kepo_image_t *dst) {
  return ZQYRA_ALG_Utils_ImageCopy(handle, src, 1, dst);
}
int convert(void *handle, kepo_image_t *src, kepo_image_t *dst) {
  return ZQYRA_ALG_Utils_ConvertCS(handle, src, 1, dst, 1, 1, 0);
}
int resize(void *handle, kepo_image_t *src, kepo_image_t *dst) {
  return ZQYRA_ALG_Utils_BilinearResize(handle, src, 1, dst, 1, 1);
}
// This entry takes the destination before the source, unlike the others; the wrapper hides that,
// so one table can serve all four.
int resizeWithCs(void *handle, kepo_image_t *src, kepo_image_t *dst) {
  return ZQYRA_ALG_Utils_ResizeWithCS(handle, dst, src, 1, nullptr, nullptr);
}

struct Overlap : TensorFixture {
  // Must stay declared before handles, which is initialised from it.
  const ChipHandle chip;
  void *const handles[2] = {handle, chip};
};

// Each case runs twice from the same random bytes: first with the source in a memory of its own,
// which gives the expected result, then with both pictures in one memory. Whole memories are
// compared, so bytes outside the destination's region count too.
TEST_F(Overlap, ThePictureIsRightOrTheCallRefused) {
  // Longer pixels overtake the source: the second RGB pixel would fill bytes 3 to 5, grey pixels
  // not yet read. The last case touches in the chroma alone: NV12 chroma row 3 starts at 216 + 3 *
  // 24 = 288, so its region covers bytes 292 to 295, and row 4 of the RGB region covers 294 to
  // 305.
  const struct {
    Operation run;
    Picture src, dst;
    bool isRefused;
  } cases[] = {
      // Element on element, also where pixels become shorter
      {convert, {RGB}, {BGR}, false},
      {convert, {NV12}, {GRAY}, false},
      {convert, {ARGB}, {RGB}, false},
      {convert, {RGBP}, {GRAY}, false},
      {convert, {RGB, 4, 2, 8, 4}, {BGR, 4, 2, 8, 4}, false},
      {resize, {NV12}, {GRAY}, false},
      {resize, {NV12, 0, 0, 24, 9}, {GRAY, 0, 0, 24, 9}, false},
      {resizeWithCs, {RGB}, {BGR}, false},
      {resizeWithCs, {I420}, {GRAY}, false},
      {copy, {NV12}, {NV12}, false},
      // Planes in other places, longer pixels
      {convert, {NV12}, {I420}, true},
      {convert, {RGBP}, {BGRP}, true},
      {convert, {GRAY}, {RGB}, true},
      {resizeWithCs, {I420}, {NV12}, true},
      // Regions that do not touch, though their rows alternate in memory
      {copy, {NV12, 0, 0, 12, 8}, {NV12, 12, 0, 12, 8}, false},
      {copy, {I420, 0, 0, 24, 4}, {I420, 0, 4, 24, 4}, false},
      {convert, {RGB, 12, 2, 12, 4}, {BGR, 0, 4, 12, 4}, false},
      {resize, {RGB, 0, 0, 16, 8}, {RGB, 16, 2, 8, 6}, false},
      {resizeWithCs, {I420, 16, 0, 8, 8}, {I420, 0, 0, 16, 8}, false},
      // Regions that do
      {copy, {NV12, 0, 0, 24, 6}, {NV12, 0, 2, 24, 6}, true},
      {copy, {I420, 0, 0, 14, 8}, {I420, 10, 0, 14, 8}, true},
      {convert, {RGB, 0, 0, 13, 4}, {BGR, 11, 3, 13, 4}, true},
      {resize, {GRAY}, {GRAY, 4, 2, 8, 4}, true},
      {resizeWithCs, {RGB, 0, 0, 12, 8}, {RGB, 8, 0, 16, 8}, true},
      {convert, {NV12, 4, 6, 4, 2}, {RGB, 2, 4, 4, 2}, true},
  };
  for (const auto &each : cases) {
    for (void *const on : handles) {
      SCOPED_TRACE(testing::Message() << "case " << &each - cases << (on == chip ? " on the chip" : ""));
      // Sized for the longest pixel, the 4 bytes of ARGB, so that each of the spaces fits.
      Memory before(4 * 24 * 9), shared, apart;
      std::generate(before.begin(), before.end(), [&] { return random(); });
      shared = apart = before;
      const auto run = [&](Memory &to) {
        // The run apart reads from before and writes to apart, so before stays the untouched start
        // that a refusal is compared with.
        yra::OwnedImage src = imageOver(&to == &shared ? shared : before, each.src), dst = imageOver(to, each.dst);
        const int status = each.run(on, src.slot(), dst.slot());
        // The matrices are read before the comparison, which looks at the plain memory, also after
        // a run on the chip.
        EXPECT_EQ(KEPO_Image_ForEachMatrix(dst, KEPO_Matrix_Read, 0), 0);
        return status;
      };
      // Must succeed even for the cases refused below: it shows that the overlap alone is the
      // reason for the refusal.
      ASSERT_EQ(run(apart), 0);
      log.take();
      if (each.isRefused) {
        // Just the start is compared, because the entries word the rest of the check differently.
        EXPECT_EQ(refusal(run(shared)).find("!algutils::spoils(dst[i]"), 0u);
        EXPECT_TRUE(shared == before);
      } else {
        EXPECT_EQ(run(shared), 0);
        EXPECT_TRUE(shared == apart);
      }
    }
  }
}

// The luma plane lies exactly on the first source plane, which would do for a single pass, element
// on element. But chroma is computed from the same source planes, so writing luma first would
// spoil it.
TEST_F(Overlap, APlaneThatIsReadTwiceIsNotOverwritten) {
  Memory memory(112);
  const auto imageOf = [&](int space, const std::vector<std::array<int, 3>> &planes) {
    std::vector<kepo_matrix_t> matrices;
    for (const auto &[rows, cols, offset] : planes) {
      matrices.push_back(nullptr);
      EXPECT_EQ(KEPO_Matrix_Create(&matrices.back(), rows, cols, 0, KEPO_MATRIX_8U, &memory[offset], nullptr, 0), 0);
    }
    yra::OwnedImage image;
    EXPECT_EQ(KEPO_Image_Create(image.slot(), 8, 4, space, KEPO_MATRIX_8U, matrices.data(), 3, 1), 0);
    return image;
  };
  yra::OwnedImage src = imageOf(KEPO_YRA_COLORSPACE_GBRP, {{4, 8, 0}, {4, 8, 32}, {4, 8, 64}});
  yra::OwnedImage dst = imageOf(KEPO_YRA_COLORSPACE_YUV420, {{4, 8, 0}, {2, 4, 96}, {2, 4, 104}});
  EXPECT_EQ(refusal(resizeWithCs(handle, src.slot(), dst.slot())), "!algutils::spoils(dst[i], true, src[i], true)");
}

// Blocks of one tensor, 4 columns wide at the source, are resized into other columns of it. The
// rows of such blocks alternate in memory, so comparing their first and last addresses would not
// tell whether they touch.
TEST_F(Overlap, MatricesAndTheirBlocks) {
  constexpr const char *kSpoils = "!algutils::spoils(dst[i], src[i])";
  Tensor whole({3, 4, 8}, KEPO_MATRIX_8U);
  const auto resizeBlock = [&](void *on, int method, int from, int to, int toWidth) {
    // Each call starts from fresh numbers, 32 * plane + 8 * row + column, since the call before
    // may have written into them.
    number(whole);
    const int32_t srcStart[] = {0, 0, from}, srcSizes[] = {3, 4, 4}, dstStart[] = {0, 0, to};
    const int32_t dstSizes[] = {3, 4, toWidth};
    yra::OwnedMatrix src, dst;
    EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(src.slot(), whole, srcStart, srcSizes, 1), 0);
    EXPECT_EQ(KEPO_Matrix_CreateSubMatrix(dst.slot(), whole, dstStart, dstSizes, 1), 0);
    return ZQYRA_ALG_Utils_MatrixResize(on, src.slot(), 1, dst.slot(), method);
  };
  for (void *const on : handles) {
    for (const int method : {ZQYRA_ALG_UTILS_INTERP_MODE_BILINEAR, ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST}) {
      // Same place and same size: each element is written onto itself.
      EXPECT_EQ(resizeBlock(on, method, 2, 2, 4), 0);
      whole.forEach([&](const Ints &at) { EXPECT_EQ(whole.stored(at), 32 * at[0] + 8 * at[1] + at[2]); });
      // Columns 0 to 3 go to 4 to 7, hence the remainder by 4 below.
      EXPECT_EQ(resizeBlock(on, method, 0, 4, 4), 0);
      whole.forEach([&](const Ints &at) { EXPECT_EQ(whole.stored(at), 32 * at[0] + 8 * at[1] + at[2] % 4); });
      // Source columns 4 to 7 and target columns 2 and 3 are neighbours without a common byte.
      EXPECT_EQ(resizeBlock(on, method, 4, 2, 2), 0);
      // The same start is not enough when the sizes differ; below, column 3 alone is shared.
      EXPECT_EQ(refusal(resizeBlock(on, method, 2, 2, 2)), kSpoils);
      EXPECT_EQ(refusal(resizeBlock(on, method, 0, 3, 4)), kSpoils);
    }
  }

  // Two channels, stored last, may lie on the positions at which they are sampled: all in the last corner.
  Tensor tensor({1, 2, 3, 3}, KEPO_MATRIX_32F, {0, 2, 3, 1}), grid({1, 3, 3, 2}, Floats(18, 1));
  // Steps in bytes that lay two channels of 3 x 3 floats over the grid: a channel is 4 bytes on, a
  // column 8, a row 24. Each output pair thus falls on the pair of coordinates it was sampled
  // with.
  const int32_t sizes[] = {1, 2, 3, 3}, steps[] = {72, 4, 24, 8}, first[] = {0, 0, 0, 0};
  yra::OwnedMatrix overGrid;
  ASSERT_EQ(KEPO_Matrix_Create2(overGrid.slot(), 4, sizes, steps, KEPO_MATRIX_32F, KEPO_Matrix_ReadPtr2(grid, first),
                                nullptr, 0),
            0);
  number(tensor);
  zqyra_alg_utils_gridsample_param_tag ctrl{0, 0, 1};
  EXPECT_EQ(refusal(ZQYRA_ALG_Utils_GridSample(handle, tensor.list(), 1, tensor.list(), grid.list(), &ctrl)),
            "!yra::filter::shareMemory(dst_mat[i], src_mat[i])");
  EXPECT_EQ(ZQYRA_ALG_Utils_GridSample(handle, tensor.list(), 1, overGrid.slot(), grid.list(), &ctrl), 0);
  // The last corner is element 8 of the first channel and 9 + 8 = 17 of the second.
  grid.forEach([&](const Ints &at) { EXPECT_EQ(grid.at(at), 8 + 9 * at[3]); });
}

}  // namespace
