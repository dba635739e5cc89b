// Blobs and profiles as files.
#include <gtest/gtest.h>
#include <rapidjson/document.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <functional>
#include <numeric>

#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/include/kepo_grv.h"
#include "graph/src/utils/Dump.h"
#include "graph/src/utils/Json.h"
#include "tests/support/alg_log_capture.h"
#include "tests/support/data_types.h"

using namespace KEPO::GRV;

namespace {

struct MatrixFree {
  void operator()(SyncMatrix *matrix) const { KEPO_Matrix_Destroy(matrix); }
};
using Matrix = std::unique_ptr<SyncMatrix, MatrixFree>;

class Dumps : public testing::Test {
 protected:
  // A matrix over values of the caller's.
  template <class T>
  static Matrix matrix(std::vector<int32_t> sizes, uint32_t type, std::vector<T> &values,
                       const std::vector<int32_t> &steps = {}) {
    // The matrix only points to the values (KEPO_BUFFER_F_PTR), so the vector must outlive it, and
    // a write through the matrix shows in the vector.
    kepo_matrix_t matrix = nullptr;
    EXPECT_EQ(
        KEPO_Matrix_Create2(&matrix, static_cast<int32_t>(sizes.size()), sizes.data(),
                            steps.empty() ? nullptr : steps.data(), type, values.data(), nullptr, KEPO_BUFFER_F_PTR),
        0);
    return Matrix(matrix);
  }

  std::string content(const std::string &name) const {
    std::ifstream file(prefix_ + name, std::ios::binary);
    // A missing file reads as "no file", which tells it from one that exists but is empty.
    return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "no file";
  }

  DataTypes services_;
  AlgLogCapture log_;
  const std::string folder_ = testing::TempDir();
  const std::string prefix_ = folder_ + testing::UnitTest::GetInstance()->current_test_info()->name();
};

}  // namespace

TEST_F(Dumps, Rows) {
  // Two rows of three numbers in steps of four bytes; the 99s are the gaps, which only the formats
  // that keep the stride may show.
  std::vector<uint8_t> bytes = {1, 2, 3, 99, 40, 50, 60, 99};
  const Matrix m = matrix({2, 3}, KEPO_MATRIX_8U, bytes, {4, 1});
  for (const uint32_t format : {DUMP_TEXT, DUMP_TEXT_STRIDE, DUMP_BINARY, DUMP_BINARY_DENSE, DUMP_TEXT_COLUMN}) {
    dump_matrix(prefix_, m.get(), format);
  }
  EXPECT_EQ(content(".1_1_2_3_8U.txt"), "1   2   3   \n40  50  60  \n");
  EXPECT_EQ(content(".1_1_2_3_8U_stride.txt"), "1   2   3   99  \n40  50  60  99  \n");
  EXPECT_EQ(content(".1_1_2_3_8U_col.txt"), "1   \n2   \n3   \n\n40  \n50  \n60  \n\n");
  EXPECT_EQ(content(".1_1_2_3_8U.bin"), std::string(bytes.begin(), bytes.end()));
  EXPECT_EQ(content(".1_1_2_3_8U_nostride.bin"), "\1\2\3\x28\x32\x3c");
}

TEST_F(Dumps, ActivePart) {
  std::vector<float> values(24);
  std::iota(values.begin(), values.end(), 0.f);
  const Matrix m = matrix({4, 1, 2, 3}, KEPO_MATRIX_32F, values);
  // Along the first of the four sizes the range starts at 1 and is 1 long, so the text has the
  // values 6 to 11. The binary file still holds all 24 floats, 96 bytes.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(m.get(), 0, 1, 1), 0);
  dump_matrix(prefix_, m.get(), DUMP_BINARY_AND_TEXT);
  EXPECT_EQ(content(".4_1_2_3_32F.txt"),
            "6.000000     7.000000     8.000000     \n9.000000     10.000000    11.000000    \n");
  EXPECT_EQ(content(".4_1_2_3_32F_nostride.bin").size(), 96u);
  // A range of length 0 leaves nothing to print, and then no text file is made at all.
  EXPECT_EQ(KEPO_Matrix_SetActiveRange(m.get(), 0, 0, 0), 0);
  dump_matrix(prefix_ + "none", m.get(), DUMP_TEXT);
  EXPECT_EQ(content("none.4_1_2_3_32F.txt"), "no file");
}

TEST_F(Dumps, ElementTypes) {
  struct Case {
    uint32_t type;
    const char *file;
    const char *expected;
  };
  // The bits from 12 up hold the binary point: with 8 fraction bits 384 is 384 / 256 = 1.5, and
  // 0xFE, read as -2, multiplies by 4, so 384 becomes 1536. Both cases write the same file, so the
  // second also shows that a dump replaces the one before.
  std::vector<int16_t> values = {384, -3};
  for (const Case &c : {Case{KEPO_MATRIX_16S | 8 << 12, ".1_1_1_2_16S.txt", "1.500000     -0.011719    \n"},
                        {KEPO_MATRIX_16S | 0xFE << 12, ".1_1_1_2_16S.txt", "1536.000000  -12.000000   \n"},
                        {KEPO_MATRIX_16F, ".1_1_1_2_16F.txt", ""}}) {
    dump_matrix(prefix_, matrix({2}, c.type, values).get(), DUMP_TEXT);
    EXPECT_EQ(content(c.file), c.expected) << c.type;
  }
  EXPECT_NE(log_.take().find("Unsupported save datatype 7\n"), std::string::npos);
  std::vector<int8_t> pixels = {1, -2, 3, -4};
  dump_matrix(prefix_, matrix({1, 2}, KEPO_MATRIX_8SC2, pixels).get(), DUMP_TEXT);
  EXPECT_EQ(content(".1_1_1_2_8S.txt"), "1    -2   3    -4   \n");
}

TEST_F(Dumps, NodeBlobs) {
  std::vector<uint8_t> bytes = {7};
  const Matrix m = matrix({1}, KEPO_MATRIX_8U, bytes);
  // Slashes in the node's name turn into underscores, so the ".." cannot lead out of the folder.
  dump_node_blob(folder_, 3, "../conv/1", m.get(), DUMP_TEXT, true, "");
  std::ifstream file(folder_ + "/Output_3..._conv_1.1_1_1_1_8U.txt");
  EXPECT_TRUE(file.good());
  dump_node_blob(folder_, 3, "none", kepo_matrix_t{}, DUMP_TEXT, true, "");

  kepo_image_t image = nullptr;
  // The second plane of a 4 x 2 picture in YUV420SP has one row of two colour pairs, hence 1_1_1_2
  // for plane 1.
  ASSERT_EQ(KEPO_Image_Create(&image, 4, 2, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_MATRIX_8U, nullptr, 0, 0), 0);
  dump_node_blob(folder_, 19, "pic", image, DUMP_TEXT, false, "run");
  EXPECT_TRUE(std::ifstream(folder_ + "/run.Input_19.pic.1.1_1_1_2_8U.txt").good());
  EXPECT_EQ(KEPO_Image_Destroy(image), 0);
}

TEST_F(Dumps, BinaryFiles) {
  const std::string text = "12345678";
  EXPECT_EQ(dump_bin(prefix_, text.data(), 8), 0);
  // The ninth byte is there to show that a load of 8 bytes stops in time. A buffer larger than the
  // file is refused before it is touched.
  std::string back(9, 'x');
  EXPECT_EQ(load_bin(prefix_, back.data(), 9), -1);
  EXPECT_NE(log_.take().find("Please Check input file! bufferSize:9 fileSize:8\n"), std::string::npos);
  EXPECT_EQ(back, "xxxxxxxxx");
  EXPECT_EQ(load_bin(prefix_, back.data(), 8), 0);
  EXPECT_EQ(back, "12345678x");
  EXPECT_EQ(dump_bin("/nowhere/file", text.data(), 8), -1);
}

TEST_F(Dumps, Workspaces) {
  std::vector<uint8_t> bytes = {1, 2, 3, 4};
  const Matrix m = matrix({4}, KEPO_MATRIX_8U, bytes);
  kepo_ctx_t context = nullptr;
  ASSERT_EQ(KEPO_GRV_Ctx_CreateDefault(&context), 0);
  CWorkspace workspace("dumps", context);
  ASSERT_EQ(workspace.init_buffer("a/b"), 0);
  EXPECT_EQ(dump_file({"a/b"}, workspace), -1);
  ASSERT_EQ(workspace.set_buffer_matrix("a/b", "node", m.get()), 0);
  EXPECT_EQ(dump_file({"a/b"}, workspace), 0);
  // Cleared after the dump, so the values can only come back from the file; they reach bytes
  // because the matrix points there.
  std::fill(bytes.begin(), bytes.end(), 0);
  EXPECT_EQ(load_file({"a/b"}, workspace), 0);
  EXPECT_EQ(bytes, (std::vector<uint8_t>{1, 2, 3, 4}));
  EXPECT_EQ(remove("0_a_b.bin"), 0);
  EXPECT_EQ(KEPO_GRV_Ctx_Destroy(context), 0);
}

TEST_F(Dumps, Profiles) {
  // The name with a quotation mark has to be escaped in the file. The sums are cut to whole units:
  // 2048 + 1023 bytes give 2 KB. Five times 2 to the 32nd bytes do not fit into 32 bits and give
  // 20971520 KB.
  const std::vector<NodeProfile> nodes = {{"a\"b", 1500, 2000000, 2048, uint64_t{5} << 32}, {"c", 500, 0, 1023, 0}};
  ASSERT_EQ(dump_profile_result(folder_, "one/net", nodes), 0);
  json::Document document;
  const auto read = [&](const char *file) {
    std::ifstream stream(folder_ + "/" + file);
    document.Parse(std::string(std::istreambuf_iterator<char>(stream), {}).c_str());
    return !document.HasParseError();
  };
  ASSERT_TRUE(read("profile.one_net.json"));
  EXPECT_STREQ(document["profile"]["a\"b"]["latency"].GetString(), "1.500000 ms");
  EXPECT_STREQ(document["profile"]["sum"]["host_mem_size"].GetString(), "2 KB");
  EXPECT_STREQ(document["profile"]["sum"]["dev_mem_size"].GetString(), "20971520 KB");

  // count carries the state of the series from one call to the next. The first call writes no
  // entry, so four calls leave batches 2, 3 and 4.
  uint32_t count = 0;
  for (uint32_t batch = 1; batch <= 4; ++batch) {
    ASSERT_EQ(dump_profile_result_not_cover(folder_, "series", nodes, count, batch), 0);
  }
  ASSERT_TRUE(read("profile.series.json"));
  ASSERT_EQ(document.Size(), 3u);  // the first is skipped
  EXPECT_EQ(document[2]["run_batch"].GetInt(), 4);
  EXPECT_STREQ(document[0]["sum"]["latency(CPU)"].GetString(), "2.000000 ms");
}

TEST_F(Dumps, AFullDiskIsToldOnceWithThePath) {
  std::vector<uint8_t> bytes = {1};
  const Matrix m = matrix({1}, KEPO_MATRIX_8U, bytes);
  // Not 0, as the first call of a series writes nothing and could not fail.
  uint32_t count = 1;
  const std::pair<std::string, std::function<void()>> cases[] = {
      {prefix_ + ".1_1_1_1_8U.txt", [&] { dump_matrix(prefix_, m.get(), DUMP_TEXT); }},
      {folder_ + "/profile.full.json", [&] { EXPECT_EQ(dump_profile_result(folder_, "full", {}), -1); }},
      {folder_ + "/profile.all.json",
       [&] { EXPECT_EQ(dump_profile_result_not_cover(folder_, "all", {}, count, 1), -1); }},
  };
  for (const auto &[path, dump] : cases) {
    // /dev/full opens like a file but refuses what is written, as a full disk does. A file left at
    // the path must go first, or symlink fails.
    unlink(path.c_str());
    ASSERT_EQ(symlink("/dev/full", path.c_str()), 0);
    dump();
    unlink(path.c_str());
    const std::string log = log_.take();
    EXPECT_NE(log.find(path), log.npos) << path;
    // One line break means one message, although more than one write may have failed.
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 1) << log;
  }
}
