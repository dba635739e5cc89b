// What the packer says of a model, by the description of a trained network that users start from.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <rapidjson/pointer.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>

#include "tests/graph/support/model.h"
#include "tests/tools/trained_network.h"
#include "tools/key_check.h"
#include "tools/model_check.h"
#include "tools/onnx_blob.h"
#include "tools/program.h"

namespace {

using KEPO::GRV::ModelNetwork;
using KEPO::GRV::Verdict;

// A member of the description, such as "/3/param/nms", that is given another value, or taken away.
struct Edit {
  // The member is a JSON pointer, and the value is JSON text, so a string needs its own quotes. An
  // empty value takes the member away.
  std::string member, value;
};

// Applies the edits in their order and writes the description out again. Edits therefore see what
// earlier ones did: an element that is erased from a list moves those behind it.
std::string edited(const std::string &nodes, const std::vector<Edit> &edits) {
  rapidjson::Document json, value;
  json.Parse(nodes.c_str());
  for (const Edit &edit : edits) {
    // The value has to live until the text is written. Set takes over its content, whose memory
    // stays with the value's own allocator.
    const rapidjson::Pointer place(edit.member.c_str());
    if (edit.value.empty()) {
      // Fails when there is nothing to erase, so a case can't pass by a misspelt path.
      EXPECT_TRUE(place.Erase(json)) << edit.member;
    } else {
      EXPECT_FALSE(value.Parse(edit.value.c_str()).HasParseError()) << edit.value;
      place.Set(json, value);
    }
  }
  rapidjson::StringBuffer text;
  rapidjson::Writer<rapidjson::StringBuffer> writer(text);
  json.Accept(writer);
  return text.GetString();
}

// A list for the template's classes, of which only the first is wanted.
std::string forTheFirst(const char *value, const char *others) {
  // Makes 80 elements, one for each class: the given value and then 79 times the other.
  std::string list = std::string("[") + value;
  for (int i = 1; i < 80; ++i) list += std::string(", ") + others;
  return list + ']';
}

class Packing : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(yra::tools::readFile(YRA_TOOLS_FOLDER "/segmentation_nodes.json", nodes_));
    ASSERT_TRUE(yra::tools::readFile(YRA_TOOLS_FOLDER "/segmentation_versions.json", versions_));
    nvt_host::Blob blob;
    ASSERT_EQ(yra::onnx::wrap(networkOfTheTemplate(), 0, blob), "");
    network_ = nvt_host::writeBlob(blob);
  }

  // Goes the packer's way: look for faults, lay out, seal, then check the sealed container. The
  // first step has to find nothing, so a fault in the verdict comes from checkModel and not from
  // an earlier refusal. The network always goes by the name "network", which is that of its node
  // in the template.
  Verdict check(const std::string &network, const std::string &nodes) const {
    const std::vector<ModelNetwork> networks{{"network", network}};
    EXPECT_EQ(faultOfModel(networks, versions_, nodes), "");
    std::string container = layOutModel(networks, versions_, nodes);
    EXPECT_TRUE(yra::tools::withCore([&] { return KEPO::GRV::sealModel(container, kModelKey); }));
    return checkModel(networks, nodes, container, kModelKey);
  }

  std::string nodes_, versions_, network_;
};

TEST_F(Packing, SaysNothingOfAGoodDescription) {
  // Short lists are fine where nothing depends on the rest. An "nms" of 0.5 serves the classes
  // that "nms_thresh" leaves out, an overlap of 1 asks for no suppression at all, and "v10" has
  // none. If only the first class has a threshold below 1, one value in each of the other lists is
  // enough.
  const struct {
    const char *what;
    std::vector<Edit> edits;
  } cases[] = {
      {"the template", {}},
      {"an empty list", {{"/1/param/mean", "[]"}}},
      {"the other classes are suppressed by nms", {{"/3/param/nms", "0.5"}, {"/3/param/classes/nms_thresh", "[0.45]"}}},
      {"no class is suppressed", {{"/3/param/classes/nms_thresh", "[1]"}}},
      {"a family without suppression", {{"/3/param/yolo_type", R"("v10")"}, {"/3/param/classes/nms_thresh", "[0.45]"}}},
      {"a class that is switched off", {{"/3/param/classes/activation_thresh/7", "1.0"}}},
      {"a default that the library prints", {{"/3/param/activate_type", R"("default")"}}},
      {"only the first class is wanted",
       {{"/3/param/classes/activation_thresh", forTheFirst("0.25", "1.0")},
        {"/3/param/classes/nms_thresh", "[0.45]"},
        {"/4/param/classes/obj_type", "[1]"},
        {"/4/param/classes/sub_type", "[0]"}}},
  };
  for (const auto &[what, edits] : cases) {
    for (const std::string &network : {network_, std::string("a network of the chip")}) {
      // Capturing starts before the model is checked, so that lines the library prints while
      // loading would be noticed as well.
      testing::internal::CaptureStdout();
      const Verdict verdict = check(network, edited(nodes_, edits));
      EXPECT_EQ(testing::internal::GetCapturedStdout(), "") << what;
      EXPECT_EQ(verdict.fault, "") << what;
      EXPECT_EQ(verdict.doubts, std::vector<std::string>()) << what;
    }
  }
}

TEST_F(Packing, RefusesWhatTheLibraryRefuses) {
  // Each case has a single edit, so its fault has one cause. The sizes come from the network: its
  // input is 320 wide, and its heads have 144 channels, 64 for the sides of a box and 80 for the
  // classes. With 79 classes 65 channels would be left, which four sides can't share evenly.
  const struct {
    Edit edit;
    const char *fault;
  } cases[] = {
      {{"/3/param/nms", ""}, "the node \"boxes\": \"param/nms\" is missing"},
      {{"/3/param/nms", "-1"}, "the node \"boxes\": \"param/nms\" is too small"},
      {{"/3/param/multi_objects", "2"}, "the node \"boxes\": \"param/multi_objects\" must be 0 or 1"},
      {{"/2/param/cnn_engine", R"("gpu")"},
       "the node \"network\": \"param/cnn_engine\" names none of the \"version_engines\" that this library has"},
      {{"/3/type", R"("Yola")"}, "no node can have the \"type\" \"Yola\""},
      {{"/3/param/classes/activation_thresh", "[0.25]"},
       "the node \"boxes\": \"param/classes/activation_thresh\" needs a value for each of the classes/num"},
      {{"/3/bottom/1", R"("haed1")"}, "the node \"boxes\" reads the blob \"haed1\", which no node before it makes"},
      {{"/2/top/0", R"("haed0")"}, "the node \"network\": \"param/map_output_name\" lacks its blob \"haed0\""},
      {{"/1/param/resize_width", "640"}, "the node \"prepare\" has the resize_width 640, but its network takes 320"},
      {{"/1/param/color_space", R"("rgb")"},
       "the node \"prepare\" has the color_space \"rgb\", which its network's input can't take"},
      {{"/3/param/classes/num", "79"},
       "the node \"boxes\" has the classes/num 79, which does not suit the 144 channels of \"head0\""},
      {{"/4/param/masksc", ""}, "/param/masksc: the model lacks it, or it does not fit the rest"},
      {{"/4/param/alg_type", R"("YoloCommon")"}, "/param/alg_type: the model does not segment"},
  };
  for (const auto &[edit, fault] : cases) EXPECT_EQ(check(network_, edited(nodes_, {edit})).fault, fault);
}

TEST_F(Packing, RefusesWhatTheLibraryWouldPassOver) {
  const std::string boxes = "the node \"boxes\": ", prepare = "the node \"prepare\": ",
                    model = "the node \"drov_ox\": ";
  // The start of a message for a value of the wrong kind. The hint below follows where the kind is
  // wrong, but not where a list has too many elements, as the mean with four.
  const auto unread = [](const std::string &node, const std::string &key) {
    return node + "the library can't read its \"param/" + key + "\"";
  };
  const std::string hint = "; a list needs brackets, a text quotes, and a whole number no point";
  // Where a description has several faults, the first that is found counts. "[45]" is both too
  // short and a percentage, and is reported as covering 1 of 80 classes, because the length is
  // compared first. Only a list for all classes gets as far as the remark on percent.
  const struct {
    std::vector<Edit> edits;
    std::string fault;
  } cases[] = {
      {{{"/1/param/norm", "0.0039"}}, unread(prepare, "norm") + hint},
      {{{"/1/param/mean", "[0, 0, 0, 0]"}}, unread(prepare, "mean")},
      {{{"/1/param/norm", "[0.0039, 0.0039]"}}, prepare + "\"param/norm\" needs one value or three"},
      {{{"/1/param/mean", "[127, 127]"}}, prepare + "\"param/mean\" needs one value or three"},
      {{{"/4/param/detect", R"("grid0")"}}, unread(model, "detect") + hint},
      {{{"/3/param/classes/nms_thresh", "0.45"}}, unread(boxes, "classes/nms_thresh") + hint},
      {{{"/4/param/business_logic", "1.0"}}, unread(model, "business_logic") + hint},
      {{{"/3/param/classes/nms_thresh", "[0.45]"}},
       boxes + "\"param/classes/nms_thresh\" covers 1 of 80 classes, and \"nms\" 1.0 suppresses nothing in the others"},
      {{{"/3/param/classes/nms_thresh", "[45]"}},
       boxes + "\"param/classes/nms_thresh\" covers 1 of 80 classes, and \"nms\" 1.0 suppresses nothing in the others"},
      {{{"/3/param/classes/activation_thresh", forTheFirst("25", "25")}},
       boxes + "\"param/classes/activation_thresh\" lets nothing through: scores are fractions, not percent"},
      {{{"/3/param/classes/nms_thresh", forTheFirst("45", "45")}},
       boxes + "\"param/classes/nms_thresh\" suppresses nothing: overlaps are fractions, not percent"},
      {{{"/3/param/classes/activation_thresh/79", "1.0"}, {"/4/param/classes/obj_type", "[1]"}},
       model + "\"param/classes/obj_type\" covers 1 of 80 classes, and objects of the others are dropped"},
      {{{"/4/param/classes/obj_type/79", ""}},
       model + "\"param/classes/obj_type\" covers 79 of 80 classes, and objects of the others are dropped"},
      {{{"/4/param/classes/sub_type", "[1]"}},
       model + "\"param/classes/sub_type\" covers 1 of 80 classes, and objects of the others are dropped"},
      {{{"/4/param/detect", R"(["grid2", "grid1", "grid0"])"}},
       model + "\"param/detect\" has \"grid2\" where the node \"boxes\" has \"head0\", which is another head of the "
               "network"},
  };
  for (const auto &[edits, fault] : cases) EXPECT_EQ(check(network_, edited(nodes_, edits)).fault, fault);
}

// Networks that take a picture as it is need no factors, so wrong ones do no harm.
TEST_F(Packing, RefusesTwoFactorsWherePicturesAreNormalised) {
  const std::string chips = "a network of the chip";
  // A wrapped network with nothing but one input of 320 x 320 in the given pixel format, which is
  // all that this check needs of it.
  const auto taking = [](uint32_t format) {
    nvt_host::Blob blob;
    blob.inputTensors = {{"images", format, 1, 320, 320}};
    return nvt_host::writeBlob(blob);
  };
  // Two factors are refused when the picture is turned into numbers for the network. For gray that
  // depends on the network's input: Y8 takes the picture as it is, FLOAT32 doesn't. If the network
  // can't be read, gray gets the benefit of the doubt and bgr does not, unless the node works in
  // place.
  const struct {
    const char *colorSpace, *top;
    std::string network;
    bool isRefused;
  } cases[] = {
      {"nv12", "input", taking(NVT_PIXEL_NV12), false},
      {"nv12", "input", chips, false},
      {"gray", "input", taking(NVT_PIXEL_Y8), false},
      {"gray", "input", chips, false},
      {"gray", "input", taking(NVT_PIXEL_FLOAT32), true},
      {"gray", "part", taking(NVT_PIXEL_FLOAT32), true},  // which another node turns into the input
      {"bgr", "input", chips, true},
      {"bgr", "picture", chips, false},  // in place
  };
  // The edits take JSON text, so a plain name has to get its quotes first.
  const auto quoted = [](const std::string &text) { return '"' + text + '"'; };
  for (const auto &[colorSpace, top, network, isRefused] : cases) {
    for (const char *const factors : {"mean", "norm"}) {
      // Calls faultOfKeys directly instead of check, because these networks have no outputs and
      // would not get through the whole way. Mean and norm are spoilt one at a time, so each has
      // to be refused on its own.
      const KEPO::GRV::Description description(edited(nodes_, {{"/1/param/color_space", quoted(colorSpace)},
                                                               {"/1/top/0", quoted(top)},
                                                               {std::string("/1/param/") + factors, "[16, 128]"}}));
      EXPECT_EQ(faultOfKeys({{"network", network}}, description, {}).empty(), !isRefused) << colorSpace;
    }
  }
}

TEST_F(Packing, DoubtsWhatMayBeMeant) {
  // With 76 classes 144 - 76 = 68 channels are left, or 17 for each of four sides. That divides
  // evenly and may be meant, so it is a doubt and no fault; 80 classes would leave the usual 16.
  // An unread key is mentioned only if it resembles a known one, so "remark" passes in silence.
  const struct {
    std::vector<Edit> edits;
    std::vector<std::string> doubts;
  } cases[] = {
      {{{"/3/param/classes/num", "76"}},
       {"the node \"boxes\": \"param/classes/num\" 76 leaves 17 bins for each side of a box; 80 classes would leave "
        "16"}},
      {{{"/1/param/norm", ""}, {"/1/param/nrom", "[0.0039]"}},
       {"the node \"prepare\": nothing reads \"param/nrom\"; is \"norm\" meant?"}},
      {{{"/3/param/classes/nms_thresh", ""}, {"/3/param/classes/nms_threshold", "[0.45]"}},
       {"the node \"boxes\": nothing reads \"param/classes/nms_threshold\"; is \"nms_thresh\" meant?"}},
      {{{"/3/param/remark", "7"}}, {}},
  };
  for (const auto &[edits, doubts] : cases) {
    const Verdict verdict = check(network_, edited(nodes_, edits));
    // A doubt must not stop the packing, so the fault stays empty.
    EXPECT_EQ(verdict.fault, "");
    EXPECT_EQ(verdict.doubts, doubts);
  }
}

// Only the shapes of the stand-in's networks can be seen.
TEST_F(Packing, DoubtsHeadsThatGoFromCoarseToFine) {
  // Both cases bring the heads in the order of 10 x 10, 20 x 20 and 40 x 40 cells. The first turns
  // the lists round that read the blobs, the second maps the blobs to other outputs. Each changes
  // "head" and "grid" names alike, because a difference between the two would be a fault instead
  // of a doubt.
  const std::vector<Edit> cases[] = {
      {{"/3/bottom", R"(["head2", "head1", "head0"])"}, {"/4/param/detect", R"(["grid2", "grid1", "grid0"])"}},
      {{"/2/param/map_output_name/0", R"("head0:head2")"},
       {"/2/param/map_output_name/2", R"("head2:head0")"},
       {"/2/param/map_output_name/3", R"("grid0:head2")"},
       {"/2/param/map_output_name/5", R"("grid2:head0")"}},
  };
  for (const std::vector<Edit> &edits : cases) {
    const Verdict verdict = check(network_, edited(nodes_, edits));
    EXPECT_EQ(verdict.fault, "");
    EXPECT_EQ(verdict.doubts,
              std::vector<std::string>{"the node \"drov_ox\": \"param/detect\" goes from coarse to fine heads; "
                                       "\"coefficients\" must follow the same order"});
    // Without readable shapes there are no sizes to compare, so the same edits raise no doubt.
    EXPECT_EQ(check("a network of the chip", edited(nodes_, edits)).doubts, std::vector<std::string>());
  }
}

// Without the right to write the lock file, as on a build server.
TEST_F(Packing, ReadsOnlyTheDescriptionWhereTheLibraryMayNotStart) {
  // Written by the thread and read only after join, so it needs no lock.
  bool isRefused = false;
  std::thread([&] {
    // The kernel keeps this id for each thread and checks access to files by it. The change ends
    // with the thread, and the other tests keep their rights.
    syscall(SYS_setfsuid, 65534);  // for this thread only
    isRefused = open("/var/nova_file.lock", O_RDWR | O_CLOEXEC) < 0;
    // Where the file can still be opened, the situation can't be made, and the test is skipped
    // after the join.
    if (!isRefused) return;
    for (const std::string &network : {network_, std::string("a network of the chip")}) {
      const Verdict verdict = check(network, nodes_);
      EXPECT_EQ(verdict.fault, "");
      EXPECT_EQ(verdict.doubts,
                std::vector<std::string>{"loading was not tried: /var/nova_file.lock can't be written"});
      // A missing "nms" is noticed only by loading, so it passes here. The next check still fails,
      // because it is made from the description alone.
      EXPECT_EQ(check(network, edited(nodes_, {{"/3/param/nms", ""}})).fault, "");
      EXPECT_NE(check(network, edited(nodes_, {{"/4/param/classes/obj_type", "[1]"}})).fault, "");
    }
  }).join();
  if (!isRefused) GTEST_SKIP() << "this user may write the lock file in any case";
}

TEST_F(Packing, NeedsNoStandardStreams) {
  // With a standard stream closed, the next file that is opened gets its number, since the lowest
  // free one is taken. Checking a model has to work all the same.
  for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    // Empties the buffer while the descriptor is still the right one; otherwise the text could end
    // up in a file that has taken its number.
    fflush(stdout);
    // The copy gets a number of at least 3, so it can't fill the gap of another standard stream.
    const int saved = fcntl(stream, F_DUPFD_CLOEXEC, 3);
    close(stream);
    const Verdict verdict = check(network_, nodes_);
    // The stream is put back before the expectation, so that a failure can be printed.
    dup2(saved, stream);
    close(saved);
    EXPECT_EQ(verdict.fault, "") << stream;
  }
}

}  // namespace
