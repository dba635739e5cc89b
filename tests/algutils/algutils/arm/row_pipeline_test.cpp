/*
 * Random chains of one to three row stages run through the row pipeline, and the same stages run
 * one after another on whole pictures; both must leave the same bytes. Both ways share one digest,
 * which mixes the bytes of each input window, so a wrong row, column or border value shows in the
 * output. A chain draws its shape and pictures from the generator of its operands, so two operands
 * with the same seed give equal chains. Further tests check that repeated runs do not allocate and
 * that stages or calls that do not fit are refused.
 */
#include "algutils/src/algutils/acc_unit/arm/filter/RowPipeline_arm.h"
#include "tests/algutils/algutils/arm/twins.h"

namespace {

using namespace yra::arm;
using Picture = std::vector<uint8_t>;

// Byte b of each output depends on every byte of every window, and on its place there.
template <class Read>
uint8_t digest(const RowPipelineStageDesc &stage, int x, int y, uint32_t seed, const Read &read) {
  for (uint32_t j = 0; j < stage.inputs.size(); ++j) {
    const RowPipelineInputDesc &in = stage.inputs[j];
    for (uint32_t k = 0; k < in.kernel_width * in.kernel_height; ++k) {
      // The sums are unsigned and wrap below zero; the int parameters of the reader turn them back
      // into negative places.
      const uint8_t *const element =
          read(j, x + k % in.kernel_width - in.anchor_x, y + k / in.kernel_width - in.anchor_y);
      // As 31 is odd, multiplying by it loses nothing modulo 256, so a change of one byte survives
      // the cut to eight bits.
      for (uint32_t b = 0; b < in.elem_size; ++b) seed = seed * 31 + element[b];
    }
  }
  return seed;
}

void digestRow(const RowTable *inputs, const RowTable *outputs, int x0, int y, int n, void *context) {
  const auto &stage = *static_cast<const RowPipelineStageDesc *>(context);
  // Both the start and the count are whole blocks, so a picture one pixel wide with a block of 4
  // is still asked for at least four columns.
  ASSERT_TRUE(n > 0 && x0 % stage.column_block == 0 && n % stage.column_block == 0);
  // The element size is cast to int because a column left of the picture is negative, and an
  // unsigned product would become a huge offset.
  const auto read = [&](int j, int col, int row) { return inputs[j][row] + col * int(stage.inputs[j].elem_size); };
  for (uint32_t j = 0; j < stage.output_elem_sizes.size(); ++j) {
    const int size = stage.output_elem_sizes[j];
    for (int x = x0; x < x0 + n; ++x) {
      // The index of the output is the seed, so two outputs of one stage differ although they read
      // the same windows.
      const uint8_t first = digest(stage, x, y, j, read);
      for (int b = 0; b < size; ++b) outputs[j][y][x * size + b] = first + b;
    }
  }
}

// A random chain, with its pictures.
struct Chain {
  explicit Chain(Operands &make) : width(make.width), height(1 + make.random() % 7), stages(1 + make.random() % 3) {
    std::mt19937 &random = make.random;
    const auto size = [&] { return std::array{1u, 2u, 3u, 4u, 8u}[random() % 5]; };
    const auto sizes = [&] { return random() % 2 ? Ports<uint32_t>{size()} : Ports<uint32_t>{size(), size()}; };
    const auto input = [&](uint32_t bytes) {
      // The anchor is drawn below the kernel size, so it lies inside the window.
      const uint32_t cols = 1 + random() % 7, rows = 1 + random() % 4, x = random() % cols, y = random() % rows;
      // The border text has eight characters, enough for the largest element of 8 bytes.
      return RowPipelineInputDesc{bytes, cols, rows, x, y, uint32_t(random() % 2), random() % 3 ? "constant" : nullptr};
    };
    Ports<uint32_t> from = sizes();
    for (uint32_t j = 0; j < from.size(); ++j) {
      srcSteps.push_back(width * from[j]);
      srcs.push_back(make.bytes(height * srcSteps[j]));
    }
    for (RowPipelineStageDesc &stage : stages) {
      // The context points at the stage's own place in the vector, so the stages must not move and
      // a chain must not be copied. The column block is 4, 8, 16 or 32.
      stage = {digestRow, 4u << random() % 4, &stage, {input(from[0])}, sizes()};
      if (from.size() == 2) stage.inputs = {input(from[0]), input(from[1])};
      // The next stage takes its element sizes from these outputs, which is what makes the chain
      // fit together.
      from = stage.output_elem_sizes;
    }
    for (uint32_t j = 0; j < from.size(); ++j) {
      dstSteps.push_back(width * from[j]);
      dsts.push_back(make.bytes(height * dstSteps[j]));
    }
  }

  int run() const {
    RowPipeline pipeline;
    pipeline.init(stages.data(), stages.size());
    return pipeline.run(srcs.data(), srcSteps.data(), srcs.size(), dsts.data(), dstSteps.data(), dsts.size(), width,
                        height);
  }

  // Computes a stage pixel by pixel from complete pictures, with borders resolved at each read.
  // The pictures have no padding, and the result is laid out the same way, so it can be the input
  // of the next stage.
  std::vector<Picture> apply(const RowPipelineStageDesc &stage, const std::vector<Picture> &inputs) const {
    const auto read = [&](int j, int col, int row) {
      const RowPipelineInputDesc &in = stage.inputs[j];
      const int x = std::clamp(col, 0, width - 1), y = std::clamp(row, 0, height - 1);
      // Mode 1 repeats the nearest edge pixel: column -2 reads column 0. In the other mode a place
      // outside gives the border value.
      if (in.border_mode == 1 || (x == col && y == row)) return &inputs[j][(y * width + x) * in.elem_size];
      // Seven written zeros and the terminator make eight bytes, so a null border value reads as
      // zero for the largest element too.
      return static_cast<const uint8_t *>(in.border_value ? in.border_value : "\0\0\0\0\0\0\0");
    };
    std::vector<Picture> outputs(stage.output_elem_sizes.size());
    for (uint32_t j = 0; j < outputs.size(); ++j) {
      for (int at = 0; at < width * height; ++at) {
        const uint8_t first = digest(stage, at % width, at / width, j, read);
        for (uint32_t b = 0; b < stage.output_elem_sizes[j]; ++b) outputs[j].push_back(first + b);
      }
    }
    return outputs;
  }

  // Works on copies of the sources and writes just the last pictures to the destinations. It
  // returns 0 because the comparison expects that status from both sides.
  int runOnWholePictures() const {
    std::vector<Picture> pictures;
    for (size_t j = 0; j < srcs.size(); ++j) {
      const auto *const bytes = static_cast<const uint8_t *>(srcs[j]);
      pictures.emplace_back(bytes, bytes + height * srcSteps[j]);
    }
    for (const RowPipelineStageDesc &stage : stages) pictures = apply(stage, pictures);
    for (size_t j = 0; j < dsts.size(); ++j) memcpy(dsts[j], pictures[j].data(), pictures[j].size());
    return 0;
  }

  // Members are initialised in this order, so the height is drawn before the number of stages.
  const int width, height;
  std::vector<RowPipelineStageDesc> stages;
  std::vector<void *> srcs, dsts;
  Ints srcSteps, dstSteps;
};

using RowPipelines = Twins;

TEST_F(RowPipelines, GiveWhatTheirStagesGiveOnWholePictures) {
  widths.resize(100);
  std::iota(widths.begin(), widths.end(), 1);
  expectSame([](Operands &make) { return Chain(make).run(); },
             [](Operands &make) { return Chain(make).runOnWholePictures(); });
}

TEST_F(RowPipelines, AllocateNothingOnceWarm) {
  Operands make(40, false);
  const Chain chain(make);
  expectNoAllocationOnceWarm([&] { return chain.run(); });
}

TEST_F(RowPipelines, RefuseWhatDoesNotFit) {
  const RowPipelineInputDesc byte{1, 1, 1, 0, 0, 0};
  const RowPipelineStageDesc good{digestRow, 4, nullptr, {byte}, {1}};
  // The next stage takes one input of one byte; it is offered a 2-byte element, two outputs, and
  // none.
  for (const Ports<uint32_t> &outputs : {Ports<uint32_t>{2}, Ports<uint32_t>{1, 1}, Ports<uint32_t>{}}) {
    const RowPipelineStageDesc stages[] = {{digestRow, 4, nullptr, {byte}, outputs}, good};
    EXPECT_FALSE(RowPipeline(stages).valid());
  }
  const RowPipelineStageDesc stages[] = {good, good};
  const RowPipeline pipeline(stages);
  EXPECT_TRUE(pipeline.valid());
  // The pointers are null, so each refusal has to come before they are read: here for width 0,
  // then for two sources where the chain takes one, then for a pipeline without stages.
  EXPECT_EQ(pipeline.run(nullptr, nullptr, 1, nullptr, nullptr, 1, 0, 4), -1);
  EXPECT_EQ(pipeline.run(nullptr, nullptr, 2, nullptr, nullptr, 1, 4, 4), -1);
  EXPECT_EQ(RowPipeline().run(nullptr, nullptr, 1, nullptr, nullptr, 1, 4, 4), -1);
}

}  // namespace
