// The nodes that a net inserts where element types or storage orders differ, and what all nodes share.
#include "graph/src/node/NodeSupport.h"
#include "tests/graph/support/node_bench.h"
#include "tests/support/allocation_count.h"

using namespace KEPO::GRV;
using Names = std::vector<std::string>;

namespace {

// Numbers the elements from 0, in the order of the dimensions.
Numbers count(Tensor &tensor) {
  Numbers numbers;
  // The size is read before the element is added, so the first gets 0, the next 1 and so on. The
  // returned list is what a reader going through the dimensions in order must find.
  tensor.forEach([&](const Tensor::Index &index) { tensor.set(index, numbers.emplace_back(numbers.size())); });
  return numbers;
}

using Support = NodeBench;

TEST_F(Support, OwnedMatricesHaveTheirMemoryFromTheStart) {
  OwnedMatrices owned(workspace_->memHandle());
  const int32_t sizes[] = {3, 5};
  const kepo_matrix_t bytes = owned.create(2, sizes, KEPO_MATRIX_8U);
  EXPECT_EQ(KEPO_Matrix_Has_Ptr(bytes), 1);
  // The shape is taken over and the type is not: 3 * 5 floats of 4 bytes make 60.
  EXPECT_EQ(bytesOf(owned.createLike(bytes, KEPO_MATRIX_32F)), 60u);

  nvt_host::failCalls(nullptr);
  EXPECT_FALSE(owned.createLike(bytes, KEPO_MATRIX_32F));
  // A creation that failed must not keep the earlier matrices from being released.
  EXPECT_EQ(owned.destroy(), 0);
}

class DataConvertNode : public NodeBench {
 protected:
  // Runs create() while blob "a" is still empty, so the node may not ask for its source before
  // run().
  DataConvertNode() { EXPECT_EQ(node_->create(), 0); }

  // The blob is both input and output: the node reads the matrix of the producer and fills those
  // that other nodes have put there.
  INode *const node_ =
      construct(std::make_unique<CDataConvertNodeDef>(NodeTypeDataConvert, "dataConvert_1", Names{"a"}, Names{"a"}));
};

TEST_F(DataConvertNode, FillsEveryConsumersMatrixWithTheActiveEntries) {
  // 300 doesn't fit into a byte and shows further down that the conversion stops at 255.
  const Tensor source({4, 2}, {0, 1, 2, 3, 4, 5, 6, 300});
  const Tensor bytes({4, 2}, KEPO_MATRIX_8U), halves({3, 2}, KEPO_MATRIX_16F);
  put("a", source);
  EXPECT_EQ(node_->run(), 0);  // nobody asks for anything
  put("a", bytes, "one");
  put("a", halves, "two");

  // Three of the four rows are active, just as many as "two" has room for.
  KEPO_Matrix_SetActiveRange(source, 0, 0, 3);
  ASSERT_EQ(node_->run(), 0);
  EXPECT_EQ(numbersOf<uint8_t>(bytes), (Numbers{0, 1, 2, 3, 4, 5}));
  EXPECT_EQ(numbersOf<yra::Half>(halves), (Numbers{0, 1, 2, 3, 4, 5}));
  // The fourth row lies outside the active range and must not be written.
  EXPECT_EQ(bytes.at<uint8_t>({3, 1}), 0);

  // Only row 1 of the source is active, and it lands at the start of each target: 2 and 3.
  KEPO_Matrix_SetActiveRange(source, 0, 1, 1);
  ASSERT_EQ(node_->run(), 0);
  EXPECT_EQ(numbersOf<uint8_t>(bytes), (Numbers{2, 3}));
  KEPO_Matrix_SetActiveRange(source, 0, 2, 2);
  // Counted after two runs, so this one has to manage without any new memory.
  const int before = allocationCount();
  ASSERT_EQ(node_->run(), 0);
  EXPECT_EQ(allocationCount(), before);
  EXPECT_EQ(numbersOf<uint8_t>(bytes), (Numbers{4, 5, 6, 255}));
  EXPECT_EQ(bytes.activeRows(), 2);

  // No active rows is not an error; the consumers are left with none as well.
  KEPO_Matrix_SetActiveRange(source, 0, 2, 0);
  EXPECT_EQ(node_->run(), 0);
  EXPECT_EQ(halves.activeRows(), 0);
}

TEST_F(DataConvertNode, Refusals) {
  EXPECT_TRUE(refused(node_->run(), "KEPO_Matrix_Is_Valid(matrix1)"));
  const Tensor source({4, 2}), fewer({3, 2}), wider({4, 3});
  put("a", source);
  // Four active rows don't fit into three. The next matrix has enough rows but a different width,
  // which fails at another check.
  put("a", fewer, "consumer");
  EXPECT_TRUE(refused(node_->run(), "s32Ret == 0"));
  put("a", wider, "consumer");
  EXPECT_TRUE(refused(node_->run(), "data Convert error"));

  // Starts with ones, so the zeros expected below must have been written by the node.
  kepo_grv_meminfo_t memory{1, 1, 1, 1, {}};
  EXPECT_EQ(node_->control(KEPO_GRV_NODE_GET_MEMINFO, &memory), 0);
  EXPECT_EQ(memory.host_mem_size + memory.dev_mem_size, 0u);
  EXPECT_TRUE(refused(node_->control(KEPO_GRV_NODE_GET_MEMINFO, nullptr), "(NULL != (param))"));
  EXPECT_TRUE(refused(node_->control(0x100, &memory), "unsupport cmd : 256"));
}

class TransposeNode : public NodeBench {
 protected:
  INode *make(const Names &blobs, const std::string &name = "net_transpose_inner") {
    // The inner blobs must be in the workspace before create() can put matrices there.
    for (const std::string &blob : blobs) addBlob(blob + "_transpose_inner");
    return construct(std::make_unique<CTransposeNodeDef>(NodeTypeTranspose, name, blobs, blobs));
  }
  // Makes a node on the input side: the caller fills a matrix of the declared type, and the
  // network reads one of the given type. Both types have to be told before create(), which decides
  // from them whether a conversion is needed.
  INode *makeInFront(int32_t declared, int32_t type) {
    INode *const node = make({"a"});
    node->m_output_side = 0;
    EXPECT_EQ(tell(node, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE, "a", declared), 0);
    EXPECT_EQ(tell(node, NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE, "a", type), 0);
    EXPECT_EQ(node->create(), 0);
    return node;
  }
  // The list points to a local record, so it is only good during the call. The name is copied
  // without a check and must fit into the record.
  static int32_t tell(INode *node, uint32_t command, const char *blob, int32_t type) {
    infer_name_type_t record{};
    strcpy(record.name, blob);
    record.value = type;
    infer_name_type_list_t list{&record, 1};
    return node->control(command, &list);
  }
  // The record carries the blob's name in and the inner name out; an empty result means that none
  // was found.
  static std::string innerName(INode *node, const std::string &blob) {
    transpose_inner_name_t record{};
    strcpy(record.name, blob.c_str());
    EXPECT_EQ(node->control(NODE_CMD_TRANSPOSE_GET_INNER_NAME, &record), 0);
    return record.found ? record.name : "";
  }
};

TEST_F(TransposeNode, OutputsComeInTheDeclaredTypeWithChannelsFirst) {
  // kShared is no element type: it says that the result must be the very matrix of the network.
  constexpr int32_t kBytes = KEPO_MATRIX_8U, kFloats = KEPO_MATRIX_32F, kShared = -1;
  const struct {
    Tensor::Index sizes, order;
    int32_t type, declared, copy;
  } cases[] = {
      {{2, 3, 2, 2}, {}, kFloats, kFloats, kShared},
      {{2, 3, 2, 2}, {}, kBytes, -1, kShared},
      {{2, 3, 2, 2, 2}, {}, kBytes, -1, kShared},
      {{2, 3}, {1, 0}, kBytes, -1, kShared},
      {{2, 3, 2, 2}, {0, 2, 3, 1}, kBytes, -1, kFloats},
      {{2, 3, 2, 2}, {0, 2, 3, 1}, kBytes, kBytes, kFloats},
      {{2, 3, 2}, {0, 2, 1}, kFloats, -1, kFloats},
      {{2, 3, 2, 2}, {}, kBytes, kFloats, kFloats},
      {{2, 3, 2, 2}, {0, 3, 1, 2}, kFloats, kBytes, kBytes},
  };
  for (const auto &[sizes, order, type, declared, copy] : cases) {
    SCOPED_TRACE(testing::PrintToString(std::tie(sizes, order, type, declared)));
    reset();
    Tensor output(sizes, type, order);
    put("a", output);
    INode *const node = make({"a"});
    ASSERT_EQ(tell(node, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE, "a", declared), 0);
    ASSERT_EQ(node->create(), 0);
    EXPECT_EQ(node->m_created, 1);
    EXPECT_EQ(node->m_input_name_state, 0);
    EXPECT_EQ(node->m_output_name_state, copy == kShared ? -1 : 1);

    const kepo_matrix_t result = matrixOf(innerName(node, "a"));
    // Filled after create() and before run(), so a copy can only get its numbers in run(). The
    // largest case has 48 elements, which fit into bytes.
    const Numbers numbers = count(output);
    ASSERT_EQ(node->run(), 0);
    ASSERT_EQ(result == output, copy == kShared);
    if (copy == kShared) continue;
    ASSERT_EQ(KEPO_Matrix_Type(result), static_cast<uint32_t>(copy));
    EXPECT_EQ(layoutOf(result), Layout::channelsFirst);
    EXPECT_EQ(copy == kBytes ? numbersOf<uint8_t>(result) : numbersOf(result), numbers);
  }
}

TEST_F(TransposeNode, EachBlobKeepsItsOwnBatch) {
  // A long name, to see that it passes whole through the records and comes back with its ending.
  const std::string shared(100, 's');
  const Tensor converted({5, 1}, {1, 2, 3, 4, 5}, KEPO_MATRIX_8U), plain({5, 1});
  put("a", converted);
  put(shared, plain);
  INode *const node = make({"a", shared});
  ASSERT_EQ(tell(node, NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE, "a", KEPO_MATRIX_32F), 0);
  ASSERT_EQ(node->create(), 0);
  EXPECT_EQ(innerName(node, shared), shared + "_transpose_inner");
  // One converted blob is enough for 1, although the other is shared.
  EXPECT_EQ(node->m_output_name_state, 1);

  KEPO_Matrix_SetActiveRange(converted, 0, 2, 3);
  KEPO_Matrix_SetActiveRange(plain, 0, 1, 2);
  ASSERT_EQ(node->run(), 0);
  // Rows 2 to 4 of the converted blob give 3, 4 and 5, while the shared one keeps its own 2 active
  // rows.
  EXPECT_EQ(numbersOf(matrixOf("a_transpose_inner")), (Numbers{3, 4, 5}));
  EXPECT_EQ(plain.activeRows(), 2);
}

TEST_F(TransposeNode, InputsAreConvertedUntilTheCallerSetsAMatrix) {
  Tensor input({2, 2});
  put("a", input, "net");
  INode *const node = makeInFront(KEPO_MATRIX_8U, KEPO_MATRIX_32F);
  EXPECT_EQ(node->m_input_name_state, 1);
  const kepo_matrix_t given = matrixOf(innerName(node, "a"));
  ASSERT_EQ(KEPO_Matrix_Type(given), KEPO_MATRIX_8U);
  memcpy(yra::writeView<uint8_t>(given).data(), "\1\2\3\4", 4);
  // One active row of two columns: only 1 and 2 may reach the network, although four bytes were
  // written.
  KEPO_Matrix_SetActiveRange(given, 0, 0, 1);
  ASSERT_EQ(node->run(), 0);
  EXPECT_EQ(numbersOf(input), (Numbers{1, 2}));

  infer_set_input_matrix_t set{"b", nullptr, {}};
  EXPECT_TRUE(refused(node->control(NODE_CMD_INFER_SET_INPUT_MATRIX, &set), "blob_name:b is not in the map"));
  strcpy(set.blob_name, "a");
  ASSERT_EQ(node->control(NODE_CMD_INFER_SET_INPUT_MATRIX, &set), 0);
  // From here the node must leave the input alone. Had it converted again, the 1 and 2 still in
  // the given matrix would replace the sevens.
  input.fill(7);
  ASSERT_EQ(node->run(), 0);
  EXPECT_EQ(numbersOf(input), (Numbers{7, 7}));
}

TEST_F(TransposeNode, AnInputOfTheDeclaredTypeIsTheNetworksOwn) {
  const Tensor input({2, 2});
  put("a", input, "net");
  INode *const node = makeInFront(KEPO_MATRIX_32F, KEPO_MATRIX_32F);
  EXPECT_EQ(innerName(node, "a"), "");
  // With nothing to convert, the inner blob holds the network's matrix itself, and no inner name
  // is reported.
  EXPECT_EQ(matrixOf("a_transpose_inner"), input);
  EXPECT_EQ(node->m_input_name_state, -1);
  EXPECT_EQ(node->run(), 0);
}

TEST_F(TransposeNode, Refusals) {
  // The names that get past this check contain "_transpose_inner".
  EXPECT_TRUE(refused(make({"a"}, "by hand")->create(), "transpose node can't support admin set"));
  EXPECT_TRUE(
      refused(construct(std::make_unique<CTransposeNodeDef>(NodeTypeTranspose, "_transpose_inner", Names{"a"}, Names{}))
                  ->create(),
              "m_top_name.size():0 can't != m_bottom_name.size():1"));

  INode *const node = make({"a"});
  EXPECT_TRUE(refused(node->create(), "KEPO_Matrix_Is_Valid(matrix1)"));
  // The same order is accepted above when another type is declared. Without a declaration it is
  // refused, and the node doesn't count as created.
  const Tensor odd({2, 3, 2, 2}, KEPO_MATRIX_32F, {0, 3, 1, 2});
  put("a", odd);
  EXPECT_TRUE(refused(node->create(), "order only support n c h w    or    n h w c"));
  EXPECT_EQ(node->m_created, 0);
  EXPECT_TRUE(refused(tell(node, NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE, "b", 0),
                      "[net_transpose_inner] NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE failed can't match b in "
                      "m_map_infer_bottom_matrix_type"));
  EXPECT_TRUE(refused(tell(node, 0x200, "a", 0), "unsupport cmd : 0x200"));
}

}  // namespace
