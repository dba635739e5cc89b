// Work in place, through the units in turn: what one of them has done, no other repeats.
#include <thread>

#include "algutils/include/kepo_image.h"
#include "tests/algutils/algutils/tensor_fixture.h"

namespace {

constexpr uint32_t kPairs = 3;
constexpr int kWidth = 32;  // the least that the engines take

// The matrices of a call. They grow, so that each may need more memory than the one before.
struct Batch {
  // The constructor puts several handles over the memory of each tensor: a float matrix and, for
  // bytes, a grey image. Whatever an operation does through one of them therefore shows in
  // stored(), which reads the tensors. With grows the matrices have 4, 8 and 12 rows, otherwise 4
  // each.
  Batch(uint32_t type, bool grows)
      : tensors{Tensor({4, kWidth}, type), Tensor({grows ? 8 : 4, kWidth}, type),
                Tensor({grows ? 12 : 4, kWidth}, type)} {
    for (uint32_t i = 0; i < kPairs; ++i) {
      const int rows = KEPO_Matrix_Rows(list[i]);
      const int sizes[] = {rows, kWidth};
      if (type == KEPO_MATRIX_8U) {
        EXPECT_EQ(KEPO_Image_Create(&images[i], kWidth, rows, KEPO_YRA_COLORSPACE_Y, type, list + i, 1, 0), 0);
      }
      // DataTypeConvert is the operation that uses these. Its tensors hold 32-bit integers, so
      // integers and floats then cover the same bytes.
      EXPECT_EQ(KEPO_Matrix_Create2(floats[i].slot(), 2, sizes, nullptr, KEPO_MATRIX_32F,
                                    KEPO_Matrix_Ptr2(list[i], nullptr), nullptr, KEPO_BUFFER_F_PTR),
                0);
    }
  }
  ~Batch() {
    // This body runs before the members are destroyed, in reverse order of declaration: first the
    // images go, then the floats, and last the tensors whose memory both have borrowed. A batch
    // without bytes has null images, which are skipped.
    for (const kepo_image_t image : images) EXPECT_TRUE(!image || KEPO_Image_Destroy(image) == 0);
  }
  std::vector<Values> stored() const { return {tensors[0].stored(), tensors[1].stored(), tensors[2].stored()}; }

  Tensor tensors[kPairs];
  kepo_matrix_t list[kPairs] = {tensors[0], tensors[1], tensors[2]};
  kepo_image_t images[kPairs] = {};  // grey, of bytes
  yra::OwnedMatrix floats[kPairs];   // in the same memory
};

// An operation of which a second run changes the result of the first.
struct Operation {
  const char *name;
  uint32_t type;
  std::function<int(void *chip, Batch &batch)> run;
  // If false, a status other than 0 is accepted even after a single failure. The contents of the
  // matrices are checked all the same.
  bool outlivesFailure = true;  // another unit can serve
  bool grows = true;
};

// The units' softmax differs in its last digits.
bool equal(const Values &a, const Values &b) {
  // Different whole numbers are at least 1 apart, so for integer matrices this comparison is
  // exact. The second range has no end of its own: b must hold at least as many values as a.
  return std::equal(a.begin(), a.end(), b.begin(), [](double x, double y) { return std::abs(x - y) < 1e-3; });
}

struct InPlace : TensorFixture {
  InPlace() {
    const zqyra_alg_log_output_s silent{[](void *, int, const char *, va_list) { return 0; }, nullptr};
    ZQYRA_ALG_Log_RegOutput(&silent);  // the log's capture needs memory
    scatter(table, 0, 255);
    // Factors of ones with an inner size of 2 give a product of 2 in every cell, on the first run
    // as on the second. A repeated MatrixMultiply can differ only by what its target already
    // holds.
    for (Tensor *factor : {&left4, &left8, &left12, &right}) factor->fill(1);
  }

  std::vector<Operation> operations();
  void expectDoneOnce(const Operation &operation, const char *firstUnit);

  // By one column.
  Tensor affine{{2, 3}, {1, 0, 1, 0, 1, 0}}, perspective{{3, 3}, {1, 0, 1, 0, 1, 0, 0, 0, 1}};
  Tensor table{{1, 256}, KEPO_MATRIX_8U};
  Tensor left4{{4, 2}}, left8{{8, 2}}, left12{{12, 2}}, right{{2, kWidth}};
  Batch results{KEPO_MATRIX_16S, true}, next{KEPO_MATRIX_8U, false};
};

std::vector<Operation> InPlace::operations() {
  static constexpr float kTaps[] = {1, 2, 1};
  // Static, since the Blur entry captures nothing and uses it after this function has returned.
  // The taps it points to must live as long.
  static zqyra_alg_utils_blur_param_tag blur{
      kTaps, ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_SRC_BORDER, 3, 1, -1, -1, 4, ZQYRA_ALG_UTILS_BORDER_REPLICATE, {}};
  static constexpr uint8_t kMask[25] = {0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 1, 1, 1, 1, 1};
  const auto erode = [](void *chip, Batch &batch, const uint8_t *mask, int side) {
    zqyra_alg_utils_dilate_erode_param_tag param{mask, side, side, -1, -1, 0, {}};
    return ZQYRA_ALG_Utils_Erode(chip, batch.list, kPairs, batch.list, &param);
  };
  const auto combine = [](void *chip, Batch &batch, uint32_t mode) {
    zqyra_alg_utils_arithmetic_param_tag param{mode, 1, 1, {}};
    return ZQYRA_ALG_Utils_Arithmetic(chip, batch.list, batch.list, kPairs, batch.list, &param);
  };
  const auto warp = [](void *chip, auto *list, kepo_matrix_t map, auto entry) {
    const kepo_matrix_t maps[] = {map, map, map};
    // With an inverse map, pixel (x, y) is fetched from (x + 1, y): one run moves the picture by
    // one column, a repeated one by two.
    zqyra_alg_utils_warp_param_tag param{ZQYRA_ALG_UTILS_WARP_INVERSE_MAP, ZQYRA_ALG_UTILS_BORDER_CONSTANT, {}, {}};
    return entry(chip, list, kPairs, maps, list, &param);
  };
  // Each picture moves on by one.
  const auto shift = [](void *chip, auto *list, auto newest, auto entry, auto... rest) {
    // The order of the pairs matters, as the source of one is the target of the next. From A, B, C
    // and a new N the batch becomes N, A, B. A unit that began again at the first pair after the
    // second was done would put A into list[2], where B belongs.
    const decltype(newest) from[] = {list[1], list[0], newest};
    decltype(newest) to[] = {list[2], list[1], list[0]};
    return entry(chip, from, kPairs, to, rest...);
  };
  return {
      {"Blur", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) { return ZQYRA_ALG_Utils_Blur(chip, batch.list, kPairs, batch.list, &blur); }},
      {"LoG", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) {
         zqyra_alg_utils_laplace_param_tag laplace{1, 1, 0, ZQYRA_ALG_UTILS_BORDER_REPLICATE};
         // The blurred pictures go back into batch.list and the second output into results.list. A
         // unit that fails between the two has already changed its source, so blurring again would
         // spoil it.
         return ZQYRA_ALG_Utils_LoG(chip, batch.list, kPairs, batch.list, results.list, &blur, &laplace);
       }},
      {"DilateErode", KEPO_MATRIX_8U, [=](void *chip, Batch &batch) { return erode(chip, batch, nullptr, 3); }},
      {"DilateErode", KEPO_MATRIX_8U, [=](void *chip, Batch &batch) { return erode(chip, batch, kMask, 5); }, false},
      {"ApproSoftmax", KEPO_MATRIX_32F,
       [](void *chip, Batch &batch) {
         return ZQYRA_ALG_Utils_Approximate_SoftMax(chip, batch.list, kPairs, batch.list, 1,
                                                    ZQYRA_ALG_UTILS_SOFTMAX_APPRO_N256);
       }},
      {"Arithmetic", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) { return combine(chip, batch, ZQYRA_ALG_UTILS_ARITHMETIC_MODE_ADD); }},
      {"Arithmetic", KEPO_MATRIX_32F,
       [=](void *chip, Batch &batch) { return combine(chip, batch, ZQYRA_ALG_UTILS_ARITHMETIC_MODE_MULACC); }, false},
      {"ImageThresh", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) {
         zqyra_alg_utils_thresh_param_tag param{ZQYRA_ALG_UTILS_THRESH_MODE_MIN_MID_MAX, 40, 20, 30, 50, 10, {}};
         return ZQYRA_ALG_Utils_Thresh(chip, batch.list, batch.list, kPairs, &param);
       }},
      {"ImageFlip", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) {
         // A second flip restores the picture. A repeated run thus shows as the old content, which
         // the test accepts only with a failing status.
         zqyra_alg_utils_image_flip_param_tag param{0, 1, 0, 0, {}};
         return ZQYRA_ALG_Utils_ImageFlip(chip, batch.images, kPairs, batch.images, &param);
       }},
      {"WarpAffine", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) { return warp(chip, batch.list, affine, ZQYRA_ALG_Utils_WarpAffine); }},
      {"WarpPerspective", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) { return warp(chip, batch.list, perspective, ZQYRA_ALG_Utils_WarpPerspective); }},
      {"WarpPerspectiveImage", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) {
         return warp(chip, batch.images, perspective, ZQYRA_ALG_Utils_WarpPerspectiveImage);
       }},
      {"MatrixMultiply", KEPO_MATRIX_32F,
       [=](void *chip, Batch &batch) {
         const kepo_matrix_t lefts[] = {left4, left8, left12}, rights[] = {right, right, right};
         zqyra_alg_utils_matrix_multiply_param_tag param{0, 0, 1, 1, {}};
         return ZQYRA_ALG_Utils_MatrixMultiply(chip, lefts, kPairs, rights, kPairs, batch.list, &param);
       }},
      {"DataTypeConvert", KEPO_MATRIX_32S,
       [](void *chip, Batch &batch) {
         // The integer 1 becomes 1.0f, whose bits read as 1065353216. A second conversion would
         // start from that number.
         kepo_matrix_t floats[] = {batch.floats[0], batch.floats[1], batch.floats[2]};
         return ZQYRA_ALG_Utils_DataTypeConvert(chip, batch.list, kPairs, floats);
       }},
      {"MatrixCopy", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) { return shift(chip, batch.list, next.list[0], ZQYRA_ALG_Utils_MatrixCopy); },
       false, false},
      {"MatrixResize", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) {
         return shift(chip, batch.list, next.list[0], ZQYRA_ALG_Utils_MatrixResize,
                      ZQYRA_ALG_UTILS_INTERP_MODE_NEAREST);
       },
       false, false},
      {"ImageCopy", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) { return shift(chip, batch.images, next.images[0], ZQYRA_ALG_Utils_ImageCopy); },
       false, false},
      {"BilinearResize", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) {
         return shift(chip, batch.images, next.images[0], ZQYRA_ALG_Utils_BilinearResize, 0, 0);
       },
       false, false},
      {"MedianBlur", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) {
         zqyra_alg_utils_medianblur_param_tag param{nullptr, ZQYRA_ALG_UTILS_BLUR_BORDER_MODE_COPY, 3, 3, -1, -1, {}};
         return ZQYRA_ALG_Utils_MedianBlur(chip, batch.list, kPairs, batch.list, &param);
       },
       false},
      {"LutMapping", KEPO_MATRIX_8U,
       [=](void *chip, Batch &batch) {
         return ZQYRA_ALG_Utils_LutMapping(chip, batch.list, kPairs, nullptr, 0, batch.list, table);
       },
       false},
      {"LinearMapping", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) {
         zqyra_alg_utils_linear_mapping_param_tag param{1, 5, 0, 0, {}};
         return ZQYRA_ALG_Utils_LinearMapping(chip, batch.list, kPairs, nullptr, 0, batch.list, &param);
       },
       false},
      {"ClipRectangle", KEPO_MATRIX_8U,
       [](void *chip, Batch &batch) {
         zqyra_alg_utils_clip_rectangle_param_tag param{0, 1, ZQYRA_ALG_UTILS_BORDER_REPLICATE, {}};
         return ZQYRA_ALG_Utils_ClipRectangle(chip, batch.list, kPairs, batch.list, nullptr, 0, &param, 1);
       },
       false},
  };
}

// So many calls of the chip's services fail, or so many allocations from the heap, after so many that work.
struct Failures {
  bool ofHeap;
  int good, times;
};

// Runs an operation without the work memory of earlier calls. Tells whether anything has failed.
bool runWith(const Failures &failures, const Operation &operation, void *chip, Batch &batch, int &status) {
  int allocations = allocationCount();
  nvt_host::reset();
  if (!failures.ofHeap) nvt_host::failCalls(nullptr, failures.good, failures.times);
  // A new thread has fresh thread-local storage, so work memory kept for each thread must be
  // allocated again and can fail. The join comes before the captured locals are read.
  std::thread([&] {
    const NoMemory none(failures.good, failures.ofHeap ? failures.times : 0);
    // Counted from here, so that what the start of the thread allocates is not taken for the
    // operation's.
    allocations = allocationCount();
    status = operation.run(chip, batch);
    allocations = allocationCount() - allocations;
  }).join();
  // The first request to be refused is number good + 1, so a count above good means that the
  // failure was met.
  const bool failed = failures.ofHeap ? allocations > failures.good : nvt_host::failedCalls() > 0;
  // Failures still pending would otherwise hit the calls with which the caller reads the matrices
  // back.
  nvt_host::reset();
  return failed;
}

void InPlace::expectDoneOnce(const Operation &operation, const char *firstUnit) {
  Batch batch(operation.type, operation.grows);
  const auto fill = [&] {
    // The same seed gives the same content in each round. Without it, before and after would not
    // apply to the rounds with failures.
    random.seed(1);
    for (Tensor &tensor : batch.tensors) scatter(tensor, 0, 100);
  };
  fill();
  const std::vector<Values> before = batch.stored();
  ASSERT_EQ(operation.run(ChipHandle(operation.name, firstUnit), batch), 0);
  const std::vector<Values> after = batch.stored();
  ASSERT_EQ(operation.run(ChipHandle(operation.name, firstUnit), batch), 0);
  // If a run changed nothing, or a second run gave what the first did, repeated work would go
  // unnoticed below. For the shifts, the last matrix holds the old second one after one run and
  // the old first one after two.
  ASSERT_FALSE(equal(after[2], before[2]) || equal(after[2], batch.stored()[2]));

  for (const auto &[ofHeap, times] : {std::pair(false, 1), {false, 2}, {false, 3}, {true, 1}, {true, 2}, {true, 3}}) {
    bool failed = true;
    // The failure moves one step further with each round until the operation ends without meeting
    // it. If it makes five calls, good runs from 0 to 5, and the last round is undisturbed.
    for (int good = 0; failed; ++good) {
      SCOPED_TRACE(testing::Message() << times << (ofHeap ? " of the heap" : " of the chip") << " after " << good);
      fill();
      for (const kepo_matrix_t matrix : batch.list) {
        ASSERT_EQ(KEPO_Matrix_Read_HW(matrix), 0);
        ASSERT_EQ(KEPO_Matrix_Write_HW(matrix), 0);
      }
      for (const kepo_matrix_t result : results.list) dropMemory(result);
      int status = 0;
      failed = runWith({ofHeap, good, times}, operation, ChipHandle(operation.name, firstUnit), batch, status);
      // Success is demanded when there is a single failure, no unit has been put first and another
      // unit can serve. Several failures in a row may use up all the units.
      EXPECT_TRUE(status == 0 || times > 1 || firstUnit || !operation.outlivesFailure);
      const std::vector<Values> result = batch.stored();
      for (uint32_t i = 0; i < kPairs; ++i) {
        // Each matrix is judged by itself: a failed call may have finished some and left others
        // alone, but none may be half done or done twice. With status 0 all three must hold the
        // result.
        EXPECT_TRUE(equal(result[i], after[i]) || (status != 0 && equal(result[i], before[i])))
            << "matrix " << i << ", status " << status;
      }
    }
  }
}

// Whatever fails, once or more in a row, and whichever unit comes first.
TEST_F(InPlace, NothingIsDoneTwice) {
  for (const Operation &operation : operations()) {
    for (const char *firstUnit : {"", "C"}) {
      SCOPED_TRACE(testing::Message() << operation.name << " " << firstUnit);
      expectDoneOnce(operation, *firstUnit ? firstUnit : nullptr);
    }
  }
}

}  // namespace
