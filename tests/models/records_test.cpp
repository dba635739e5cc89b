// Records as callers carve, convert and print them.
#include <gtest/gtest.h>

#include "models/src/common/base_conver.h"
#include "models/src/common/base_io.h"
#include "models/src/common/base_mem.h"

namespace {

class Records : public testing::Test {
 protected:
  static constexpr uint32_t kObjects = 3;

  // Whatever print writes to stdout lands in the returned string. The capture is ended even if
  // print reports a failure, since EXPECT_EQ does not leave the function.
  template <class Print>
  static std::string printed(Print print) {
    testing::internal::CaptureStdout();
    EXPECT_EQ(print(), 0);
    return testing::internal::GetCapturedStdout();
  }

  std::vector<uint8_t> block_ = std::vector<uint8_t>(1 << 14);
  // The start is one byte off, so the carving functions have to align the records themselves.
  // block_ must stay declared before this member, because members are initialised in that order.
  uint64_t cursor_ = reinterpret_cast<uintptr_t>(block_.data()) + 1;
};

TEST_F(Records, APictureKeepsItsFieldsOnItsWayThroughCarvedInputs) {
  zqyra_od_input_v2_t *inputs = nullptr;
  // This copy is taken before the carving moves cursor_, so that both calls start from the same
  // address and must end at the same one.
  uint64_t calculated = cursor_;
  ASSERT_EQ(base_mem_alloc_od_inputv2(&inputs, 2, kObjects, &cursor_), 0);
  ASSERT_EQ(base_mem_calc_od_inputv2(2, kObjects, &calculated), 0);
  EXPECT_EQ(calculated, cursor_);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(inputs[1].pic_v2) % 32, 0u);
  // The rectangles of the last input end the carved memory, so nothing is reserved behind them.
  EXPECT_EQ(reinterpret_cast<uintptr_t>(inputs[1].rects_s32 + kObjects), cursor_);

  zqyra_pic_tag picture{}, back{};
  picture.image_info.width = 64;
  picture.index = 7;
  picture.buffer_addr1.addr3 = &back;
  picture.buffer_addr2.addr2 = &picture;
  // This leftover must not come through to inputs[1], where 0 is expected below.
  inputs[0].pic_v2->fps = 25;
  ASSERT_EQ(base_conver_picv1toodinputv2(&inputs[0], &picture, 1), 0);
  inputs[0].rect_num = 1;
  inputs[0].rects[0] = {{1, 2}, {3, 4}};
  ASSERT_EQ(base_conver_copy_odinputv2(&inputs[1], &inputs[0], 1), 0);
  ASSERT_EQ(base_conver_odinputv2topicv1(&back, &inputs[1], 1), 0);
  // All bytes are compared, so a field lost in any of the three steps shows, the two buffer
  // addresses included.
  EXPECT_EQ(memcmp(&back, &picture, sizeof back), 0);
  EXPECT_EQ(inputs[1].pic_v2->size, 536u);
  EXPECT_EQ(inputs[1].pic_v2->fps, 0u);
  EXPECT_NE(printed([&] { return base_io_od_inputv2(&inputs[1], 1, 1); }).find("(1,2)(3,4)"), std::string::npos);
}

TEST_F(Records, ObjectsComeBackFromVersion1UpToTheLimit) {
  zqyra_od_output_v2_t *outputs = nullptr;
  ASSERT_EQ(base_mem_alloc_od_outputv2(&outputs, 3, kObjects, &cursor_), 0);
  outputs[0].num = kObjects;
  zqyra_od_obj_info_v2_t &object = outputs[0].objects[1];
  object.rect = {{1, 2}, {3, 4}};
  // 65536, like the cellId of 100000, does not fit into 16 bits, so a narrower field on the way
  // would change it.
  object.bold_type = 0x10000;
  object.sub_type = 10000;
  object.cellId = 100000;
  // Three objects do not fit into a limit of two, and the copy refuses them instead of cutting the
  // list.
  EXPECT_EQ(base_conver_copy_odoutputv2(&outputs[1], &outputs[0], 1, kObjects - 1), DROV_REFUSED);
  ASSERT_EQ(base_conver_copy_odoutputv2(&outputs[1], &outputs[0], 1, kObjects), 0);
  zqyra_od_result_v1_t result{};
  // Unlike the copy, this conversion accepts the lower limit and passes on the first two objects.
  ASSERT_EQ(base_conver_outputv2toresult(&result, &outputs[1], 1, 2), 0);
  ASSERT_EQ(base_conver_resulttooutputv2(&outputs[2], &result, 1, kObjects), 0);
  EXPECT_EQ(outputs[2].num, 2);
  EXPECT_EQ(memcmp(&outputs[2].objects[1], &object, sizeof object), 0);
  const std::string text = printed([&] { return base_io_od_outputv2(&outputs[2], 1, 1); });
  EXPECT_NE(text.find("rect_idx=  1 (   1,   2) (   3,   4), bold_type=65536 sub_type=10000"), text.npos);
}

TEST_F(Records, EachCarvedClassificationHasGroupsAndFeaturesOfItsOwn) {
  // The second feature takes 40 bytes, which are ten values, hence the data + 10 for its end
  // below.
  const zqyra_drov_oc_output_vx_mem_t layout{{}, 2, 2, {4, 40}};
  zqyra_drov_oc_output_vx_t *output = nullptr;
  zqyra_alg_oc_input_t *input = nullptr;
  EXPECT_EQ(base_mem_alloc_oc_outputvx(&output, &layout, 0, &cursor_), DROV_REFUSED);
  ASSERT_EQ(base_mem_alloc_oc_outputvx(&output, &layout, 2, &cursor_), 0);
  const zqyra_drov_oc_obj_t &first = output->objects[0], &second = output->objects[1];
  // The groups of the second object must start behind the last feature of the first, or writing to
  // one object would change the other.
  EXPECT_GE(static_cast<void *>(second.attrs), first.features[1].data + 10);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(second.features[1].data + 10), cursor_);
  ASSERT_EQ(base_mem_alloc_oc_input(&input, 2, &cursor_), 0);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(input->metadata->objects + 2), cursor_);

  output->num = input->metadata->num = 2;
  input->metadata->objects[1].id = 77;
  // With a size of 1 x 1 x 1 there is a single value to print.
  second.features[0].channels = second.features[0].height = second.features[0].width = 1;
  second.features[0].data[0] = 2.5;
  EXPECT_NE(printed([&] { return base_io_oc_input(input, 1, 1); }).find("id=77"), std::string::npos);
  // The values of a feature are printed at level 10, but not at level 1.
  for (const int level : {1, 10})
    EXPECT_EQ(printed([&] { return base_io_oc_output(output, 1, level); }).find("2.500000\n") != std::string::npos,
              level == 10);
}

}  // namespace
