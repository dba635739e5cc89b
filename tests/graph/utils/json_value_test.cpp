/*
 * Checks two ways to read values from JSON by a path of keys: UtilsFunc fills a variable of a
 * given C++ type and refuses what does not fit it, while NodeValueReader picks the type itself and
 * fills a node_value_t. The fixture parses one document anew for each test. The tests look not
 * only at the answer, 0 for success, but also at what the target holds after a refusal and at
 * which refusals reach the log.
 */
#include <gtest/gtest.h>
#include <rapidjson/document.h>

#include <cstring>

#include "graph/src/utils/Utils.h"
#include "tests/support/alg_log_capture.h"

using namespace KEPO::GRV;

namespace {

class JsonValue : public testing::Test {
 protected:
  JsonValue() {
    // Some values sit just outside a range: 2147483648 is one more than an int32_t holds, and 1e39
    // is beyond a float. The text has a zero character inside.
    document_.Parse(R"({"param": {
      "width": 5, "exact": 5.0, "half": -2.5, "wide": 2147483648, "huge": 1e39, "text": "ab\u0000c", "flag": true,
      "color": [1, 2, 3], "mixed": [1, 2.5], "words": ["a", "b"], "odd": [1, "a"], "nested": [[1], 2], "none": [],
      "boxes": [[1, 2.5], [], [3]], "shapes": [{"max": 1}, {"max": 2}],
      "a": {"b": {"c": {"d": {"e": 7}, "f": 8}}}}})");
    EXPECT_FALSE(document_.HasParseError());
  }

  template <class T>
  int32_t get(const char *path, T &out) {
    return utils_.get_value(document_, path, out);
  }

  // The value that a reader finds, as text; empty: refused.
  std::string read(const char *path) {
    node_value_t value{};
    value.reserved[0] = 1;
    if (reader_.read(document_, path, &value) != 0) return {};
    EXPECT_EQ(value.reserved[0], 1u);
    // The text is the number of the type, the count and the items: "4:3 1 2 3" is an array of
    // three integers. An empty array still gives "4:0", so empty text can only mean a refusal.
    std::string text = std::to_string(value.type) + ":" + std::to_string(value.count);
    for (uint32_t i = 0; i < value.count; ++i) {
      char item[32] = {};
      if (value.type == KEPO_ValueString) snprintf(item, sizeof item, " %s", value.data.string);
      if (value.type == KEPO_ValueFloat) snprintf(item, sizeof item, " %g", value.data.f32);
      if (value.type == KEPO_ValueInt) snprintf(item, sizeof item, " %d", value.data.i32);
      if (value.type == KEPO_ValueArrayFloat) snprintf(item, sizeof item, " %g", value.data.floats[i]);
      if (value.type == KEPO_ValueArrayInt) snprintf(item, sizeof item, " %d", value.data.ints[i]);
      if (value.type == KEPO_ValueArrayString) snprintf(item, sizeof item, " %s", value.data.strings[i]);
      text += item;
    }
    return text;
  }

  json::Document document_;
  UtilsFunc utils_;
  NodeValueReader reader_;
  AlgLogCapture log_;
};

}  // namespace

TEST_F(JsonValue, Scalars) {
  int32_t number = 0;
  EXPECT_EQ(get("//param/width/", number), 0);
  EXPECT_EQ(number, 5);
  // An int32_t takes neither 5.0 nor a number out of range, and these paths do not index into
  // arrays, as those of the reader do. A refusal leaves the 5 from before.
  for (const char *const path : {"param/exact", "param/wide", "param/text", "param", "param/color/0", "width"}) {
    EXPECT_EQ(get(path, number), -1) << path;
  }
  EXPECT_EQ(number, 5);

  float real = 0;
  EXPECT_EQ(get("param/width", real), 0);
  EXPECT_EQ(real, 5);
  EXPECT_EQ(get("param/half", real), 0);
  for (const char *const path : {"param/wide", "param/huge", "param/flag"}) EXPECT_EQ(get(path, real), -1) << path;
  EXPECT_EQ(real, -2.5f);

  std::string text;
  EXPECT_EQ(get("param/text", text), 0);
  EXPECT_EQ(text, "ab");
  EXPECT_EQ(log_.take(), "");
}

TEST_F(JsonValue, Paths) {
  int32_t number = 0;
  EXPECT_EQ(get("param/a/b/c/f", number), 0);
  // Both paths with six keys fail, but only the one that exists gets a message about its depth; a
  // missing member stays silent.
  EXPECT_EQ(get("param/a/b/c/d/f", number), -1);
  EXPECT_EQ(log_.take(), "");
  EXPECT_EQ(get("param/a/b/c/d/e", number), -1);
  EXPECT_NE(log_.take().find("Unsupported parse depth(6) more than 5\n"), std::string::npos);
  EXPECT_EQ(get("//", number), -1);
  EXPECT_NE(log_.take().find("keys size is 0.\n"), std::string::npos);
  EXPECT_EQ(utils_.has_member(document_, "param/a/b/c/d/e"), 1);
  EXPECT_EQ(utils_.has_member(document_["param"]["text"], "a"), 0);
}

TEST_F(JsonValue, CountedArrays) {
  int32_t color[3] = {9, 9, 9};
  // size goes in as the room and comes out as the count; a refusal does not change it.
  uint32_t size = 2;
  EXPECT_EQ(utils_.get_value(document_, "param/color", color, size), -1);
  EXPECT_NE(log_.take().find("param/color has too many members(3) which is more given(2)\n"), std::string::npos);
  EXPECT_EQ(size, 2u);
  size = 3;
  EXPECT_EQ(utils_.get_value(document_, "param/mixed", color, size), -1);
  EXPECT_EQ(color[0], 9);
  EXPECT_EQ(utils_.get_value(document_, "param/color", color, size), 0);
  EXPECT_EQ(color[2], 3);
  EXPECT_EQ(utils_.get_value(document_, "param/none", color, size), 0);
  EXPECT_EQ(size, 0u);
}

TEST_F(JsonValue, Lists) {
  std::vector<float> numbers;
  EXPECT_EQ(get("param/mixed", numbers), 0);
  for (const char *const path : {"param/none", "param/odd", "param/width"}) EXPECT_EQ(get(path, numbers), -1) << path;
  // A read appends to the vector, and the refused ones before added nothing, hence the two numbers
  // twice.
  EXPECT_EQ(get("param/mixed", numbers), 0);
  EXPECT_EQ(numbers, (std::vector<float>{1, 2.5, 1, 2.5}));

  std::vector<std::vector<float>> rows;
  // The empty second row ends the read with an error, but the first row stays in the result.
  EXPECT_EQ(get("param/boxes", rows), -1);
  EXPECT_EQ(rows, (std::vector<std::vector<float>>{{1, 2.5}}));

  std::vector<const json::Value *> shapes;
  int32_t max = 0;
  ASSERT_EQ(get("param/shapes", shapes), 0);
  EXPECT_EQ(utils_.get_value(*shapes[1], "max", max), 0);
  EXPECT_EQ(max, 2);
}

TEST_F(JsonValue, TypedValues) {
  struct Case {
    const char *path;
    const char *expected;
  };
  // One fraction makes the whole list floats, and an empty list counts as integers. A path has to
  // start with a slash, or with # before it.
  for (const Case &c : {Case{"/param/width", "2:1 5"},
                        {"/param/exact", "1:1 5"},
                        {"/param/text", "0:1 ab"},
                        {"/param/color", "4:3 1 2 3"},
                        {"/param/mixed", "3:2 1 2.5"},
                        {"/param/words", "5:2 a b"},
                        {"/param/none", "4:0"},
                        {"/param/color/1", "2:1 2"},
                        {"#/param/width", "2:1 5"},
                        {"param/width", ""},
                        {"/param/missing", ""},
                        {"/param/flag", ""},
                        {"/param/odd", ""},
                        {"/param/nested", ""},
                        {"/param/wide", ""},
                        {"/param/boxes", ""},
                        {"/param", ""}}) {
    EXPECT_EQ(read(c.path), c.expected) << c.path;
  }
  node_value_t first{}, second{};
  EXPECT_EQ(reader_.read(document_, "/param/color", &first), 0);
  first.data.ints[0] = 9;
  EXPECT_EQ(reader_.read(document_, "/param/color", &second), 0);
  // The reader hands out the same memory for the same path and fills it anew, so a change made
  // through first is gone after the second read.
  EXPECT_EQ(second.data.ints, first.data.ints);
  EXPECT_EQ(second.data.ints[0], 1);
}
