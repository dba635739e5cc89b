/*
 * Checks how an image is built from matrices that serve as its planes: their layout for a colour
 * space, row steps, regions of interest, matrices supplied by the caller, and the translation
 * between two numberings of colour spaces. The tests are largely tables; a loop releases the
 * previous image with clear(), creates one for the row and compares it with the expected text or
 * numbers. The fixture's planes() turns the matrices into a short string, while openImage() gives
 * the view through which pixels are written and checked.
 */
#include "algutils/include/kepo_image.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "algutils/include/alg_sync.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_buffer.h"
#include "algutils/include/kepo_matrix.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

class Image : public testing::Test {
 protected:
  ~Image() override { clear(); }
  // Has to run before image_ is passed to a creating call again, or the handle of the previous
  // image would be overwritten. It is also harmless when no image exists.
  void clear() {
    EXPECT_EQ(image_ ? KEPO_Image_Destroy(image_) : 0, 0);
    image_ = nullptr;
  }

  // Sizes, channels and row steps of the planes, such as "8x24c1/24 4x12c2/24".
  std::string planes() const {
    std::string text;
    // Without an image the loop does not run and the text stays empty, which is how a refused
    // creation is compared.
    for (int i = 0; image_ && i < KEPO_Image_MatrixNumber(image_); ++i) {
      kepo_matrix_t const plane = KEPO_Image_Matrix(image_, i);
      text += i ? " " : "";
      const int ndims = KEPO_Matrix_Ndims(plane);
      for (int d = 0; d < ndims; ++d) text += (d ? "x" : "") + std::to_string(KEPO_Matrix_Size(plane, d));
      text += "c" + std::to_string(KEPO_MATRIX_TYPE_CHANNEL(KEPO_Matrix_Type(plane)));
      // The dimension before the last one holds the rows, so this is the distance between rows in
      // bytes: index 0 for 8x24 and index 1 for 3x8x24.
      text += "/" + std::to_string(KEPO_Matrix_Stepi(plane, ndims - 2));
    }
    return text;
  }

  const DataTypes services_;
  AlgLogCapture log_;
  kepo_image_t image_ = nullptr;
};

// 24 x 8 pixels: the planes, and the single matrix that can hold them.
struct Layout {
  // Colour spaces listed together must give identical layouts.
  std::vector<int> color_spaces;
  const char *planes;
  // Equal to the planes where asking for a single matrix changes nothing.
  const char *single;
};
// A single matrix keeps the luma width and adds rows for the chroma. Two planes of 4x12 are 96
// bytes, four rows of 24, so 8 rows become 12; two of 8x12 make it 16.
const Layout kLayouts[] = {
    {{0, 19}, "8x24c1/24 4x12c1/12 4x12c1/12", "12x24c1/24"},
    {{1}, "8x24c1/24 8x12c1/12 8x12c1/12", "16x24c1/24"},
    {{2, 20}, "8x24c2/48", "8x24c2/48"},
    {{3, 4, 5, 9, 10, 11, 25}, "8x24c1/24", "8x24c1/24"},
    {{6, 26}, "8x24c1/24 8x24c1/24", "8x24c1/24 8x24c1/24"},
    {{7, 16, 18}, "8x24c1/24 8x24c1/24 8x24c1/24", "3x8x24c1/24"},
    {{8, 17}, "8x24c3/72", "8x24c3/72"},
    {{12, 15}, "8x24c1/24 4x12c2/24", "12x24c1/24"},
    {{13, 180}, "8x24c1/48", "8x24c1/48"},
    {{14, 21, 22, 23}, "8x24c4/96", "8x24c4/96"},
    {{27}, "8x24c1/24 4x6c1/6 4x6c1/6", "8x24c1/24 4x6c1/6 4x6c1/6"},
    {{28}, "8x24c1/24 8x6c1/6 8x6c1/6", "8x24c1/24 8x6c1/6 8x6c1/6"},
    {{39}, "8x24c1/24 4x24c1/24 4x24c1/24", "8x24c1/24 4x24c1/24 4x24c1/24"},
    {{188}, "8x24c1/24 4x24c1/24 8x24c1/24", "8x24c1/24 4x24c1/24 8x24c1/24"},
    {{24, 74, 113, 150, 189}, "", ""},
};

TEST_F(Image, EveryColourSpaceHasItsPlanes) {
  for (const Layout &layout : kLayouts) {
    for (const int color_space : layout.color_spaces) {
      for (const int single : {0, 1}) {
        SCOPED_TRACE(testing::Message() << color_space << (single ? " in one" : ""));
        clear();
        ASSERT_EQ(ZQYRA_ALG_SyncImage_Create(&image_, 24, 8, color_space, KEPO_MATRIX_8U, nullptr, single, 0), 0);
        // The text covers steps as well as sizes, so a change in row padding fails here too.
        EXPECT_EQ(planes(), single ? layout.single : layout.planes);
        EXPECT_EQ(ZQYRA_ALG_SyncImage_ColorSpace(image_), color_space);
      }
    }
  }
}

// The planes that a kernel gets are the same ones however the image holds them, and no two share a byte.
TEST_F(Image, ViewShowsThePlanesInEveryForm) {
  for (const Layout &layout : kLayouts) {
    for (const int color_space : layout.color_spaces) {
      // One text for separate matrices and one for a single matrix, compared after both rounds.
      std::string shapes[2];
      for (const int single : {0, 1}) {
        SCOPED_TRACE(testing::Message() << color_space << (single ? " in one" : ""));
        clear();
        ASSERT_EQ(ZQYRA_ALG_SyncImage_Create(&image_, 24, 8, color_space, KEPO_MATRIX_8U, nullptr, single, 0), 0);
        const yra::ImageView view = yra::openImage(image_, yra::Access::write);
        EXPECT_EQ(static_cast<bool>(view), *layout.planes != 0);
        for (int i = 0; i < view.count; ++i) {
          const yra::ImagePlane &plane = view.planes[i];
          shapes[single] += testing::PrintToString(std::vector<int64_t>{plane.rows, plane.cols, plane.channels});
          // Each plane gets its own number, i + 1, in its visible bytes; padding is left alone.
          for (int y = 0; y < plane.rows; ++y) memset(plane.row(y), i + 1, plane.cols * plane.channels);
        }
        // A second loop is needed: the check must start after the last plane is filled. Within one
        // loop, plane 0 would be compared before plane 1 had a chance to overwrite it.
        for (int i = 0; i < view.count; ++i) {
          const yra::ImagePlane &plane = view.planes[i];
          const std::string filled(plane.cols * plane.channels, i + 1);
          for (int y = 0; y < plane.rows; ++y) EXPECT_EQ(std::string(plane.row<char>(y), filled.size()), filled);
        }
      }
      EXPECT_EQ(shapes[0], shapes[1]);
    }
  }
}

// A stride in pixels is scaled for each plane. 64 gives 64 bytes for luma and 32 for half-width
// chroma, or 64 again when two chroma channels are interleaved. For three channels of 32F, 32
// pixels are 32 * 3 * 4 = 384 bytes.
TEST_F(Image, StridesGiveRowSteps) {
  const struct {
    int color_space, type;
    std::vector<int> strides;  // one: in pixels, for all planes
    // Selects the creating call: one stride for the whole image, or an array that may hold one for
    // each plane.
    bool one;
    const char *planes;
  } rows[] = {
      {KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, {64}, true, "8x24c1/64 4x12c1/32 4x12c1/32"},
      {KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, {64}, true, "8x24c1/64 4x12c2/64"},
      {KEPO_YRA_COLORSPACE_RGB, KEPO_MATRIX_32F, {32}, true, "8x24c3/384"},
      {KEPO_YRA_COLORSPACE_YUV4X2, KEPO_MATRIX_8U, {32}, true, "8x24c1/32 4x6c1/8 4x6c1/8"},
      {KEPO_YRA_COLORSPACE_1P16, KEPO_MATRIX_8U, {32}, true, "8x24c1/64"},
      {KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, {128, 32}, false, "8x24c1/128 4x12c2/32"},
      {KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, {24}, false, "8x24c1/24 4x12c2/24"},
      {KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_32F, {64}, false, "8x24c1/128"},
      {KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_32F, {120}, false, "8x24c1/120"},
      {KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_16U, {40}, false, nullptr},
      {KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, {24, -1}, false, nullptr},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::PrintToString(row.strides));
    clear();
    const int status = row.one
                           ? KEPO_Image_CreateWithStride(&image_, 24, 8, row.strides[0], row.color_space, row.type, 0)
                           : KEPO_Image_CreateWithStrides(&image_, 24, 8, row.color_space, row.type, 0,
                                                          row.strides.data(), static_cast<int>(row.strides.size()));
    // A row without planes expects -2, and the handle must then still be null for the next
    // comparison to find an empty text.
    ASSERT_EQ(status, row.planes ? 0 : -2);
    EXPECT_EQ(planes(), row.planes ? row.planes : "");
  }
}

// With padded rows, the last row of chroma lies behind the last column of the matrix that holds all planes.
TEST_F(Image, AllChromaOfOneMatrixIsSynchronised) {
  // Three rows of 16 bytes: two of luma and one shared by the two chroma planes. The matrix is 4
  // columns wide, so 12 bytes of each row are padding.
  char cpu[3 * 16] = {}, device[3 * 16] = {};
  kepo_matrix_t matrix = nullptr;
  ASSERT_EQ(KEPO_Matrix_Create(&matrix, 3, 4, 16, KEPO_MATRIX_8U, cpu, device, KEPO_BUFFER_F_SIM), 0);
  ASSERT_EQ(KEPO_Image_Create(&image_, 4, 2, KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, &matrix, 1, 1), 0);
  // The second chroma plane starts half a step into row 2, at byte 2 * 16 + 8 = 40, beyond column
  // 3. Synchronising just the visible columns would miss it.
  memcpy(yra::openImage(image_, yra::Access::write).planes[2].row(0), "vv", 2);
  // The write was announced through the image, but the read goes through the matrix, so both must
  // refer to the same state.
  EXPECT_EQ(KEPO_Matrix_Read_HW(matrix), 0);
  EXPECT_STREQ(device + 2 * 16 + 8, "vv");
}

// The start is rounded down to the grid and the size is rounded down separately. For colour space
// 12, x from 3 to 11 is 9 wide: the start becomes 2, the width 8 and the end 2 + 8 - 1 = 9. A size
// that rounds to 0 is refused.
TEST_F(Image, RegionMovesOntoTheChromaGrid) {
  // Both corners are inclusive, so equal corners mean one pixel.
  struct Rect {
    int x1, y1, x2, y2;
  };
  // A negative x1 marks a refusal in the table; the loop tests for just that.
  const Rect refused{-1, -1, -1, -1};
  // The grid depends on the colour space: 1 aligns x alone, 39 aligns y alone, 27 uses 4 across
  // and 2 down, and 3 has no grid. The value 65541 would become 5 if it were cut to 16 bits and
  // would then pass as a valid corner.
  const struct {
    int color_space;
    Rect given, stored;
  } rows[] = {
      {0, {1, 1, 4, 4}, {0, 0, 3, 3}},  {0, {2, 2, 2, 2}, refused},        {12, {3, 2, 11, 7}, {2, 2, 9, 7}},
      {1, {1, 1, 4, 4}, {0, 1, 3, 4}},  {20, {5, 5, 5, 7}, refused},       {39, {1, 1, 4, 4}, {1, 0, 4, 3}},
      {39, {1, 1, 4, 1}, refused},      {27, {1, 0, 11, 3}, {0, 0, 7, 3}}, {27, {1, 1, 11, 1}, refused},
      {28, {5, 3, 9, 3}, {4, 3, 7, 3}}, {28, {5, 3, 7, 3}, refused},       {3, {5, 5, 5, 5}, {5, 5, 5, 5}},
      {3, {0, 0, 12, 7}, refused},      {3, {-1, 0, 3, 3}, refused},       {3, {4, 0, 3, 3}, refused},
      {3, {0, 0, 65541, 7}, refused},
  };
  for (const auto &row : rows) {
    const Rect &given = row.given;
    SCOPED_TRACE(testing::Message() << row.color_space << ": " << given.x1 << " " << given.y1 << " " << given.x2);
    // A new image for each row, since a refused region leaves the earlier one in place.
    clear();
    ASSERT_EQ(ZQYRA_ALG_SyncImage_Create(&image_, 12, 8, row.color_space, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
    KEPO_Rect_t rect{{given.x1, given.y1}, {given.x2, given.y2}};
    const bool stored = row.stored.x1 >= 0;
    EXPECT_EQ(KEPO_Image_SetROI(image_, &rect), stored ? 0 : -1);
    EXPECT_EQ(rect.lr.x, given.x2) << "the caller's rectangle stays";
    ASSERT_EQ(KEPO_Image_GetROI(image_, &rect), 0);
    // After a refusal the region is still the full picture, 12 x 8, with inclusive corners.
    const Rect expected = stored ? row.stored : Rect{0, 0, 11, 7};
    EXPECT_EQ((std::vector<int>{rect.ul.x, rect.ul.y, rect.lr.x, rect.lr.y}),
              (std::vector<int>{expected.x1, expected.y1, expected.x2, expected.y2}));
    EXPECT_TRUE(KEPO_Image_HasValidROI(image_));
  }

  clear();
  ASSERT_EQ(ZQYRA_ALG_SyncImage_Create(&image_, 12, 8, 28, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  // The width is 6 and the start 5. On a grid of 4 they become 4 and 4, so x runs from 4 to 7.
  int16_t aligned[] = {5, 0, 10, 3};
  EXPECT_FALSE(ZQYRA_ALG_SyncImage_CheckROI(image_, aligned));
  // Unlike KEPO_Image_SetROI, this call writes the adjusted region back into the caller's array.
  EXPECT_EQ(ZQYRA_ALG_SyncImage_SetROI(image_, aligned), 0);
  EXPECT_EQ((std::vector<int>(aligned, aligned + 4)), (std::vector<int>{4, 0, 7, 3})) << "in place";
  // A width of 6 passes the check and a width of 5 does not, so the check is not the same as the
  // rounding to multiples of 4 done when a region is set.
  const KEPO_Rect_t good{{0, 0}, {5, 3}}, bad{{0, 0}, {4, 3}};
  EXPECT_TRUE(KEPO_Image_CheckROI(image_, &good));
  EXPECT_FALSE(KEPO_Image_CheckROI(image_, &bad));
}

// The last column is 65535, which an int16_t cannot hold. The call with 16-bit corners must fail
// and leave the array as it was, while the one with KEPO_Rect_t succeeds.
TEST_F(Image, RegionsOfWidePicturesKeepTheirCorners) {
  ASSERT_EQ(KEPO_Image_Create(&image_, 65536, 2, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  KEPO_Rect_t rect;
  EXPECT_EQ(KEPO_Image_GetROI(image_, &rect), 0);
  EXPECT_EQ(rect.lr.x, 65535);
  int16_t narrow[4] = {1, 2, 3, 4};
  EXPECT_EQ(ZQYRA_ALG_SyncImage_GetROI(image_, narrow), -1);
  EXPECT_EQ(narrow[2], 3);
}

TEST_F(Image, GivenPlanesMustFitTheColourSpace) {
  using Sizes = std::vector<int>;
  // The defaults keep the table short. Empty steps are passed as null, which leaves the steps to
  // the library.
  struct Plane {
    Sizes sizes;
    uint32_t type = KEPO_MATRIX_8U;
    Sizes steps = {};
  };
  // The refusal is the text of the failed check as it is logged, so rewording a condition in the
  // library changes the expected string. YUV420 is accepted as three planes, as luma plus both
  // chroma planes stacked in three dimensions, or as one matrix of 12 rows. RGBA may come as
  // 4x8x24 if its steps describe interleaved pixels: 1 byte between channels, 24 * 4 = 96 between
  // rows and 4 between pixels.
  const struct {
    int color_space;
    std::vector<Plane> planes;
    const char *refusal;
  } rows[] = {
      {KEPO_YRA_COLORSPACE_YUV420, {{{8, 24}}, {{4, 12}}, {{4, 12}}}, ""},
      {KEPO_YRA_COLORSPACE_YUV420, {{{8, 24}}, {{2, 4, 12}}}, ""},
      {KEPO_YRA_COLORSPACE_YUV420, {{{12, 24}}}, ""},
      {KEPO_YRA_COLORSPACE_YUV420,
       {{{8, 24}}, {{3, 12}}, {{4, 12}}},
       "((SyncMatrix *)matrix[1])->rows() == height / 2"},
      {KEPO_YRA_COLORSPACE_YUV420, {{{8, 24}}, {{2, 4, 11}}}, "((SyncMatrix *)matrix[1])->size(2) == width / 2"},
      {KEPO_YRA_COLORSPACE_YUV420SP, {{{8, 24}}, {{4, 12}, KEPO_MATRIX_8UC2}}, ""},
      {KEPO_YRA_COLORSPACE_YUV420SP,
       {{{8, 24}}, {{4, 12}}},
       "((SyncMatrix *)matrix[1])->type() == KEPO_MATRIX_MAKETYPE(type, 2)"},
      {KEPO_YRA_COLORSPACE_YUV420SP, {{{8, 24}}, {{4, 12}}, {{4, 12}}}, "num_matrix == 1 || num_matrix == 2"},
      {KEPO_YRA_COLORSPACE_RGBP, {{{24, 24}}}, ""},
      {KEPO_YRA_COLORSPACE_RGBP, {{{3, 8, 24}}}, ""},
      {KEPO_YRA_COLORSPACE_RGBP, {{{23, 24}}}, "((SyncMatrix *)matrix[0])->size(0) == height * 3"},
      {KEPO_YRA_COLORSPACE_RGBP, {{{8, 24}}, {{8, 24}}}, "num_matrix == 1 || num_matrix == 3"},
      {KEPO_YRA_COLORSPACE_YUV411, {{{8, 24}}, {{8, 6}}, {{8, 6}}}, ""},
      {KEPO_YRA_COLORSPACE_YUV411, {{{8, 24}}}, "num_matrix == 3"},
      {KEPO_YRA_COLORSPACE_RGBA, {{{8, 24}, KEPO_MATRIX_8UC4}}, ""},
      {KEPO_YRA_COLORSPACE_RGBA, {{{4, 8, 24}, KEPO_MATRIX_8U, {1, 96, 4}}}, ""},
      {KEPO_YRA_COLORSPACE_RGBA, {{{4, 8, 24}}}, "steps[0] == element_size && steps[2] == element_size * 4"},
      {KEPO_YRA_COLORSPACE_Y,
       {{{8, 24}, KEPO_MATRIX_32F}},
       "KEPO_MATRIX_TYPE_BASE(((SyncMatrix *)matrix[m])->type()) == type"},
      {KEPO_YRA_COLORSPACE_GBRP, {{{8, 24}}}, "owned == 1"},
      {150, {{{8, 24}}}, "owned == 1"},
      {190, {{{8, 24}, KEPO_MATRIX_32F}}, "owned == 1"},
  };
  for (const auto &row : rows) {
    SCOPED_TRACE(testing::Message() << row.color_space << " in " << row.planes.size() << ": " << row.refusal);
    clear();
    std::vector<kepo_matrix_t> planes;
    for (const Plane &plane : row.planes) {
      // The slot must exist before Create2 can store a handle in it. Its address is used within
      // that one call, so later growth of the vector does no harm.
      planes.push_back(nullptr);
      ASSERT_EQ(
          KEPO_Matrix_Create2(&planes.back(), static_cast<int>(plane.sizes.size()), plane.sizes.data(),
                              plane.steps.empty() ? nullptr : plane.steps.data(), plane.type, nullptr, nullptr, 0),
          0);
    }
    const int status = KEPO_Image_Create(&image_, 24, 8, row.color_space, KEPO_MATRIX_8U, planes.data(),
                                         static_cast<int>(planes.size()), 0);
    // Compared even when the row should succeed, so an accepted image must not have failed a check
    // along the way.
    EXPECT_EQ(log_.failedCheck(), row.refusal);
    EXPECT_EQ(status, *row.refusal ? -2 : 0);
    EXPECT_TRUE(!image_ || yra::openImage(image_, yra::Access::read));
    // The image is released before the matrices it refers to. Destroying them afterwards must
    // still succeed, which shows that the image did not take them over.
    clear();
    for (kepo_matrix_t plane : planes) EXPECT_EQ(KEPO_Matrix_Destroy(plane), 0) << "still the caller's";
  }
}

// Every pair is checked in both directions, so no number may occur twice on either side of the
// table.
TEST_F(Image, PublicColourSpacesAndPictureColourSpacesMap) {
  const int pairs[][2] = {{0, 0},   {1, 3},    {2, 12},   {3, 15},   {4, 8},     {5, 16},    {6, 17},   {7, 18},
                          {8, 26},  {101, 14}, {102, 21}, {103, 22}, {104, 23},  {105, 180}, {111, 20}, {112, 7},
                          {113, 1}, {114, 39}, {115, 28}, {116, 74}, {117, 113}, {119, 27}};
  for (const auto &[kepo, sdk] : pairs) {
    EXPECT_EQ(KEPO_Image_Colorspace_kepo2zqyra(kepo), static_cast<uint32_t>(sdk));
    EXPECT_EQ(KEPO_Image_Colorspace_zqyra2kepo(sdk), static_cast<uint32_t>(kepo));
  }
  // Several picture colour spaces may share a public one, so these do not translate back: 1 leads
  // to 3, not 25, and 105 leads to 180, not 13.
  EXPECT_EQ(KEPO_Image_Colorspace_zqyra2kepo(25), 1u);
  EXPECT_EQ(KEPO_Image_Colorspace_zqyra2kepo(13), 105u);
  // A number outside the table comes back unchanged.
  EXPECT_EQ(KEPO_Image_Colorspace_kepo2zqyra(108), 108u);
  // Has to precede the calls below, because translating 188 is logged. The lines so far must have
  // been silent.
  EXPECT_EQ(log_.take(), "");
  EXPECT_EQ(KEPO_Image_Colorspace_kepo2zqyra(9), 190u);
  EXPECT_EQ(KEPO_Image_Colorspace_zqyra2kepo(188), 9u);
  EXPECT_NE(log_.take().find("invalid color space 188.\n"), std::string::npos);

  // The element type matters to one family of names: with 16-bit elements it reports a grey colour
  // space of its own, while the other still reports Y.
  ASSERT_EQ(KEPO_Image_Create(&image_, 3, 3, KEPO_YRA_COLORSPACE_Y, KEPO_MATRIX_16U, nullptr, 0, 0), 0);
  EXPECT_EQ(ZQYRA_ALG_SyncImage_ColorSpace(image_), ZQYRA_COLORSPACE_GRAY16);
  EXPECT_EQ(KEPO_Image_ColorSpace(image_), KEPO_YRA_COLORSPACE_Y);
}

TEST_F(Image, WalksItsPlanesUntilOneRefuses) {
  // Static, so that the lambda can use it without a capture and still convert to a plain function
  // pointer.
  static int calls;
  const auto count = [](kepo_matrix_t) { return ++calls == 3 ? -7 : 0; };
  ASSERT_EQ(KEPO_Image_Create(&image_, 4, 4, KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  // The last argument limits the walk to two of the three planes.
  EXPECT_EQ(KEPO_Image_ForEachMatrix(image_, count, 2), 0);
  EXPECT_EQ(calls, 2);
  // The limit exceeds the number of planes. The first plane brings the third call in total, which
  // returns -7; the walk stops there and passes the value on, so the count ends at 3.
  EXPECT_EQ(KEPO_Image_ForEachMatrix(image_, count, 5), -7);
  // With no image and a limit of 0 the callback is not reached, and the result is success.
  EXPECT_EQ(KEPO_Image_ForEachMatrix(nullptr, count, 0), 0);
  EXPECT_EQ(calls, 3);
}

}  // namespace
