// Matrices and images as files, whole and damaged.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>

#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/numbers.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

namespace {

class BinaryFiles : public testing::Test {
 protected:
  // The process number keeps test programs that run at the same time out of each other's files.
  BinaryFiles() : folder_(testing::TempDir() + "kepo_binary_" + std::to_string(getpid())) {
    std::filesystem::create_directories(folder_);
  }
  ~BinaryFiles() override {
    clear();
    std::filesystem::remove_all(folder_);
  }
  // Leaves matrix_ null, so it may be called again, by make() or by the destructor.
  void clear() {
    EXPECT_EQ(matrix_ ? KEPO_Matrix_Destroy(matrix_) : 0, 0);
    matrix_ = nullptr;
  }

  std::string path(const std::string &name) const { return folder_ + "/" + name; }
  // A file that cannot be opened gives an empty string, so a missing file shows up as a failed
  // comparison.
  std::string content(const std::string &name) const {
    std::ostringstream text;
    text << std::ifstream(path(name), std::ios::binary).rdbuf();
    return text.str();
  }
  void write(const std::string &name, const void *data, size_t size) const {
    // The stream is a temporary and closed at the end of the statement, so the file is complete
    // when the next call reads it.
    std::ofstream(path(name), std::ios::binary).write(static_cast<const char *>(data), size);
  }

  // The samples are given without gaps in index order and reach the matrix through a file,
  // whatever its steps are. There must be enough of them for all sizes, or the loading fails. A
  // matrix made earlier is destroyed first.
  template <class T>
  void make(std::vector<int> sizes, uint32_t type, const std::vector<T> &samples, std::vector<int> steps = {}) {
    clear();
    ASSERT_EQ(KEPO_Matrix_Create2(&matrix_, static_cast<int>(sizes.size()), sizes.data(),
                                  steps.empty() ? nullptr : steps.data(), type, nullptr, nullptr, 0),
              0);
    write("samples", samples.data(), samples.size() * sizeof(T));
    ASSERT_EQ(KEPO_Matrix_LoadBinary(matrix_, path("samples").c_str()), 0);
  }

  const DataTypes services_;
  AlgLogCapture log_;
  const std::string folder_;
  kepo_matrix_t matrix_ = nullptr;
};

TEST_F(BinaryFiles, HoldEveryElementAndNoGap) {
  const std::vector<uint16_t> samples{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
  // No steps at all, then gaps after each row, then gaps between single elements as well. In the
  // last set the first index moves fastest, so the order in memory is not the order in the file.
  const std::vector<int> steps[] = {{}, {24, 8, 2}, {36, 12, 4}, {2, 4, 8}};
  for (const auto &step : steps) {
    SCOPED_TRACE(testing::PrintToString(step));
    make<uint16_t>({2, 2, 3}, KEPO_MATRIX_16U, samples, step);
    // The narrowed range must have no effect on the file: all 12 elements, 24 bytes, are expected.
    KEPO_Matrix_SetActiveRange(matrix_, 2, 1, 1);
    // A device has written last.
    ASSERT_EQ(KEPO_Matrix_Write_HW(matrix_), 0);
    ASSERT_EQ(KEPO_Matrix_SaveBinary(matrix_, path("matrix").c_str()), 0);
    EXPECT_EQ(content("matrix"), std::string(reinterpret_cast<const char *>(samples.data()), 24));
    EXPECT_EQ(KEPO_Matrix_CompareWithBinary(matrix_, path("matrix").c_str()), 0);
  }
}

TEST_F(BinaryFiles, DescriptionAndTextAreExact) {
  // A row holds two elements of three bytes and takes a step of 8, so two bytes are left over in
  // each row.
  make<uint8_t>({2, 2}, KEPO_MATRIX_8UC3, {1, 2, 3, 10, 20, 30, 0, 0, 0, 4, 5, 255}, {8, 3});
  KEPO_Matrix_SetActiveRange(matrix_, 1, 1, 1);
  const std::string description =
      "Matrix sizes = [2(start:0,end:1), 2(start:1,end:1)]\n"
      "Step sizes = [8, 3 ]\n"
      "data_type = 0x20 (base_type = 8U, q_value = 0, channel = 3)\n";
  ASSERT_EQ(KEPO_Matrix_SaveBinary(matrix_, path("matrix").c_str()), 0);
  EXPECT_EQ(content("matrix.info"), description);
  // The text, unlike the binary file, keeps to the active range and shows only column 1 of both
  // rows.
  ASSERT_EQ(KEPO_Matrix_PrintToFile(matrix_, path("text").c_str()), 0);
  EXPECT_EQ(content("text"), description +
                                 "[0,1] = 0x0a 10\n    (c = 1) 0x14 20\n    (c = 2) 0x1e 30\n"
                                 "[1,1] = 0x04 4\n    (c = 1) 0x05 5\n    (c = 2) 0xff 255\n");

  // The bits from 12 upward hold the number of fractional bits, and 0xFF there counts as -1. So
  // 6144 with 12 bits is 6144 / 4096 = 1.5, and -2 with -1 bits is doubled to -4.
  constexpr uint32_t q12 = KEPO_MATRIX_32S_Q12, qMinus1 = 0xFF << 12 | KEPO_MATRIX_8S;
  const struct {
    uint32_t type;
    // make() is a template over the sample type, so each row wraps its own call.
    std::function<void(uint32_t)> make;
    const char *text;
  } rows[] = {
      {KEPO_MATRIX_8S, [&](uint32_t type) { make<int8_t>({1}, type, {-2}); }, "0xfe -2\n"},
      {qMinus1, [&](uint32_t type) { make<int8_t>({1}, type, {-2}); }, "0xfe -4.000000\n"},
      {KEPO_MATRIX_16S, [&](uint32_t type) { make<int16_t>({1}, type, {-2}); }, "0xfffe -2\n"},
      {KEPO_MATRIX_32S, [&](uint32_t type) { make<int32_t>({1}, type, {-2}); }, "0xfffffffe -2\n"},
      {q12, [&](uint32_t type) { make<int32_t>({1}, type, {6144}); }, "0x00001800 1.500000\n"},
      {KEPO_MATRIX_32F, [&](uint32_t type) { make<float>({1}, type, {1.5f}); }, "0x3fc00000 1.500000\n"},
      {KEPO_MATRIX_64F, [&](uint32_t type) { make<double>({1}, type, {1.5}); }, "0x3ff8000000000000 1.500000\n"},
      {KEPO_MATRIX_16F, [&](uint32_t type) { make<uint16_t>({1}, type, {0xC000}); }, "0xc000 -2.000000\n"},
  };
  for (const auto &row : rows) {
    row.make(row.type);
    ASSERT_EQ(KEPO_Matrix_PrintToFile(matrix_, path("text").c_str()), 0);
    const std::string text = content("text");
    // Skips the description, which was compared in full above.
    EXPECT_EQ(text.substr(text.find("[0] = ")), std::string("[0] = ") + row.text);
  }
}

TEST_F(BinaryFiles, ComparisonGivesTheLargestDifference) {
  const float nan = std::nanf("");
  // The matrix has the same element three times and the file differs in the middle one only, so
  // neither the first nor the last comparison may decide the answer.
  const auto differs = [&](auto file, auto element, uint32_t type) {
    make<decltype(element)>({1, 3}, type, {element, element, element});
    const decltype(file) samples[] = {static_cast<decltype(file)>(element), file, static_cast<decltype(file)>(element)};
    write("other", samples, sizeof samples);
    return KEPO_Matrix_CompareWithBinary(matrix_, path("other").c_str());
  };
  // Floating-point differences are relative to a large matrix value, 1 / 100 here. Below one they
  // stay absolute: the next case gives 0.1, not 0.1 / 0.5 = 0.2.
  EXPECT_FLOAT_EQ(differs(101.0f, 100.0f, KEPO_MATRIX_32F), 0.01f);
  EXPECT_FLOAT_EQ(differs(0.6f, 0.5f, KEPO_MATRIX_32F), 0.1f);
  EXPECT_EQ(differs(nan, 0.5f, KEPO_MATRIX_32F), INFINITY);
  EXPECT_EQ(differs(-INFINITY, INFINITY, KEPO_MATRIX_32F), INFINITY);
  EXPECT_FLOAT_EQ(differs(150.0, 100.0, KEPO_MATRIX_64F), 0.5f);
  EXPECT_EQ(differs(uint8_t{0}, uint8_t{255}, KEPO_MATRIX_8U), 255);
  // The difference of 255 does not fit the element type, and neither does the 2147483648 of the
  // last 32-bit case. It has to be computed in something wider.
  EXPECT_EQ(differs(int8_t{-128}, int8_t{127}, KEPO_MATRIX_8S), 255);
  EXPECT_EQ(differs(int32_t{-7}, int32_t{3}, KEPO_MATRIX_32S), 10);
  EXPECT_EQ(differs(INT32_MIN, int32_t{0}, KEPO_MATRIX_32S), 2147483648.0f);
  EXPECT_EQ(log_.take(), "");
  // Half floats are not compared. The answer 0 looks like equality, and only the log tells.
  EXPECT_EQ(differs(uint16_t{1}, uint16_t{2}, KEPO_MATRIX_16F), 0);
  EXPECT_NE(log_.take().find("in element_compare] data type not supported 7.\n"), std::string::npos);

  // More than is read at once.
  std::vector<int32_t> many(5000);
  make<int32_t>({5000}, KEPO_MATRIX_32S, many);
  // Only the last of 20000 bytes' worth of elements differs, so the comparison must go on to the
  // final piece.
  many.back() = 4;
  write("other", many.data(), many.size() * 4);
  EXPECT_EQ(KEPO_Matrix_CompareWithBinary(matrix_, path("other").c_str()), 4);
}

TEST_F(BinaryFiles, DamagedFilesAndNames) {
  make<uint16_t>({2, 3}, KEPO_MATRIX_16U, {1, 2, 3, 4, 5, 6}, {8, 2});
  const uint16_t fresh[] = {11, 12, 13, 14, 15, 16, 17};
  // Repeated slashes count as one, so this names an ordinary file in the folder that can be
  // opened. Only the name for the description, which is longer still, finds no room.
  const std::string tooLong = folder_ + std::string(1000, '/') + std::string(20, 'x');
  const std::string raw = path("raw"), missing = path("missing/raw"), none = path("none");

  write("raw", fresh, 9);  // four and a half elements
  EXPECT_EQ(KEPO_Matrix_LoadBinary(matrix_, raw.c_str()), -1);
  EXPECT_NE(log_.take().find("fread failed with element_size=2\n"), std::string::npos);
  const auto view = yra::readView<uint16_t>(matrix_);
  // The four whole elements fill the first row and the start of the second; the half one is not
  // taken. The 6 at the end is still the old value, so a failed load leaves a mixture.
  EXPECT_EQ((std::vector<int>{view.row(0)[0], view.row(0)[2], view.row(1)[0], view.row(1)[2]}),
            (std::vector<int>{11, 13, 14, 6}));
  EXPECT_EQ(KEPO_Matrix_CompareWithBinary(matrix_, raw.c_str()), -1);
  // Seven elements where six are needed; the surplus is ignored.
  write("raw", fresh, sizeof fresh);
  EXPECT_EQ(KEPO_Matrix_LoadBinary(matrix_, raw.c_str()), 0) << "more than enough";
  log_.take();

  // A result of -2 means a refused argument and -1 a failure with the file. The calls return float
  // because the comparison does, and the int answers of the others convert to it.
  const struct {
    std::function<float()> call;
    float result;
    const char *text;
  } rows[] = {
      {[&] { return KEPO_Matrix_LoadBinary(nullptr, raw.c_str()); }, -2, "\"KEPO_Matrix_Is_Valid(mat)\""},
      {[&] { return KEPO_Matrix_LoadBinary(matrix_, nullptr); }, -2, "\"filename != NULL\""},
      {[&] { return KEPO_Matrix_LoadBinary(matrix_, none.c_str()); }, -1, "Failed to open file "},
      {[&] { return KEPO_Matrix_LoadBinary(matrix_, folder_.c_str()); }, -1, "fread failed"},
      {[&] { return KEPO_Matrix_CompareWithBinary(nullptr, raw.c_str()); }, -2, "\"KEPO_Matrix_Is_Valid(mat)\""},
      {[&] { return KEPO_Matrix_CompareWithBinary(matrix_, none.c_str()); }, -1, "Failed to open file "},
      {[&] { return KEPO_Matrix_SaveBinary(matrix_, nullptr); }, -2, "\"filename != NULL\""},
      {[&] { return KEPO_Matrix_SaveBinary(matrix_, missing.c_str()); }, -1, "Failed to open file "},
      {[&] { return KEPO_Matrix_SaveBinary(matrix_, "/dev/full"); }, -1, "Failed to write file /dev/full\n"},
      {[&] { return KEPO_Matrix_SaveBinary(matrix_, tooLong.c_str()); }, -1,
       "File name is too long to generate info file.\n"},
      {[&] { return KEPO_Matrix_PrintToFile(nullptr, nullptr); }, -2, "\"KEPO_Matrix_Is_Valid(mat)\""},
      {[&] { return KEPO_Matrix_PrintToFile(matrix_, "/dev/full"); }, -1, "Failed to write file /dev/full\n"},
      {[&] { return KEPO_Image_SaveBinary(nullptr, raw.c_str()); }, -2, "\"image != NULL\""},
  };
  // The log is emptied in every round, so each text must come from its own call.
  for (const auto &row : rows) {
    EXPECT_EQ(row.call(), row.result) << row.text;
    EXPECT_NE(log_.take().find(row.text), std::string::npos) << row.text;
  }
  clear();
  // 65 channels of 4 bytes make 260 bytes per element, more than the 256 that the comparison
  // accepts. Creating such a matrix still works.
  ASSERT_EQ(KEPO_Matrix_Create(&matrix_, 1, 1, 0, KEPO_MATRIX_MAKETYPE(KEPO_MATRIX_32F, 65), nullptr, nullptr, 0), 0);
  EXPECT_EQ(KEPO_Matrix_CompareWithBinary(matrix_, raw.c_str()), -2);
  EXPECT_EQ(log_.failedCheck(), "element_size > 0 && element_size <= 256");
}

TEST_F(BinaryFiles, ImagesHaveAFileForEachPlane) {
  kepo_image_t image = nullptr, copy = nullptr;
  // Three planes result: 8 by 4 for brightness and twice 4 by 2 for colour. The copy has a stride
  // of 32, so loading it shows that the files do not depend on the steps.
  ASSERT_EQ(KEPO_Image_Create(&image, 8, 4, KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  ASSERT_EQ(KEPO_Image_CreateWithStride(&copy, 8, 4, 32, KEPO_YRA_COLORSPACE_YUV420, KEPO_MATRIX_8U, 0), 0);
  const yra::ImageView view = yra::openImage(image, yra::Access::write);
  // Plane 0 is filled with 1, plane 1 with 2 and plane 2 with 3, gaps included, so planes that
  // were swapped would be noticed.
  for (int i = 0; i < 3; ++i) memset(view.planes[i].data, i + 1, view.planes[i].rows * view.planes[i].step);
  const KEPO_Rect_t region{{2, 0}, {5, 3}};
  // The region is written to the description but does not cut the planes: dump.m2 still has all 4
  // * 2 = 8 bytes.
  KEPO_Image_SetROI(image, &region);

  ASSERT_EQ(KEPO_Image_SaveBinary(image, path("dump").c_str()), 0);
  const std::string type = "data_type = 0x0 (base_type = 8U, q_value = 0, channel = 1)\n";
  const std::string chroma = "Matrix sizes = [2(start:0,end:1), 4(start:0,end:3)]\nStep sizes = [4, 1 ]\n" + type;
  EXPECT_EQ(content("dump.info"),
            "width = 8, height = 4, roi ul.x = 2, ul.y = 0, lr.x = 5, lr.y = 3, color_space = YUV420(0), "
            "matrix_number = 3\n"
            "Matrix sizes = [4(start:0,end:3), 8(start:0,end:7)]\nStep sizes = [8, 1 ]\n" +
                type + chroma + chroma);
  EXPECT_EQ(content("dump.m2"), std::string(8, 3));
  ASSERT_EQ(KEPO_Image_LoadBinary(copy, path("dump").c_str()), 0);
  EXPECT_EQ(yra::openImage(copy, yra::Access::read).planes[1].row(1)[3], 2);

  // One file is missing: the others are taken, and the answer tells.
  std::filesystem::remove(path("dump.m1"));
  write("dump.m2", "\7\7\7\7\7\7\7\7", 8);
  EXPECT_EQ(KEPO_Image_LoadBinary(copy, path("dump").c_str()), -1);
  // Plane 2 comes after the missing one and has still been loaded.
  EXPECT_EQ(yra::openImage(copy, yra::Access::read).planes[2].row(1)[3], 7);
  // A directory of that name keeps the file for plane 1 from being opened for writing.
  std::filesystem::create_directory(path("dump.m1"));
  EXPECT_EQ(KEPO_Image_SaveBinary(image, path("dump").c_str()), -1);
  // The 7s written above are replaced by the image's 3s, so saving went on after the failure as
  // well.
  EXPECT_EQ(content("dump.m2"), std::string(8, 3));
  KEPO_Image_Destroy(image);
  KEPO_Image_Destroy(copy);
}

}  // namespace
