// Configuration files, parameter sets and rules into a handle, which then gets frames and is destroyed. An input is the
// main file, the pipeline file and the sets, with a line "--" between them. Whatever they hold, every picture must come
// back once and the library must stop with nothing left.
#include <unistd.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <string_view>

#include "tests/fuzz/target.h"
#include "tests/support/camera_program.h"
#include "tests/support/fake_detector.h"

namespace {

constexpr std::string_view kBreak = "\n--\n";
constexpr size_t kSetBytes = 128;  // of the input, for each set

// Takes the text before the next break and moves input past the break: "a\n--\nb" gives "a" and
// leaves "b". Without a break find returns npos, so the whole input is the part, and min keeps
// remove_prefix within the input. A further cut then gives an empty part.
std::string_view cut(std::string_view &input) {
  const std::string_view part = input.substr(0, input.find(kBreak));
  input.remove_prefix(std::min(input.size(), part.size() + kBreak.size()));
  return part;
}

// A set whose numbers are the input's. A pointer is null where the input has 0, and else leads to the input's bytes as
// well, and on to as many zeroes as any accepted count can need.
class HostileSet {
 public:
  explicit HostileSet(std::string_view input) {
    input.copy(reinterpret_cast<char *>(set_), kSetBytes);
    // Up to 4096 bytes that follow the set in the input land behind its pointers; the rest of the
    // 32768 bytes there stays zero. copy throws if it starts past the end, hence the min for an
    // input shorter than a set.
    input.copy(reinterpret_cast<char *>(behind_.data()) + 4, 4096, std::min(input.size(), kSetBytes));
    memcpy(behind_.data(), &set_[15], 4);
    switch (head()->AlgType) {
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT:
        point({1, 3, 5});
        break;
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_REGION_FILTER:
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_OBJ_CONVERT_FUNC:
        point({1, 2});
        break;
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_SIZE_FILTER:
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_IMAGE_INFO:
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_CALIBRATE:
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ACTIVE_DB:
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_BASE_MAP_INFO:
        point({1});
        break;
      case ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_MULTIPLE_ALG_PARAMS:
        pointAtParameters();
        break;
      default:  // Their pointers are handed on unread, if they have any.
        break;
    }
  }

  zqyra_kmt_algorithm_t *head() { return reinterpret_cast<zqyra_kmt_algorithm_t *>(set_); }

 private:
  // The numbers are positions of 8-byte words, so point({1, 3, 5}) takes the bytes from 8, 24 and
  // 40 on as pointers. The input's own number must not stay there as an address, or the library
  // would crash on any read through it.
  void point(std::initializer_list<int> words) {
    for (const int word : words) set_[word] = set_[word] ? reinterpret_cast<uintptr_t>(behind_.data()) : 0;
  }

  void pointAtParameters() {
    auto &set = *reinterpret_cast<zqyra_kmt_multi_params_t *>(set_);
    const char *const names[] = {nullptr, "ZQYRA_KMT_ALGID_OD_YRA_CNN", "OPU_ALGID_FAOA", "0"};
    filter_.region_detect = filter_.region_mask = reinterpret_cast<zqyra_kmt_region_list_t *>(behind_.data());
    // Word 3 picks the name: 5 gives 5 % 4 = 1, the second one, and 0 gives a null name.
    parameter_ = {{}, names[set_[3] % std::size(names)], &filter_, static_cast<uint32_t>(set_[4]), {}};
    // There is one parameter to point at, so a larger count would lead past it. Zero and negative
    // counts go through as they are.
    set.param_num = std::min(set.param_num, 1);
    set.params = set.params ? &parameter_ : nullptr;
  }

  uint64_t set_[32] = {};
  std::vector<uint64_t> behind_ = std::vector<uint64_t>(4096);
  zqyra_kmt_alg_param_t parameter_{};
  zqyra_kmt_region_filter_t filter_{};  // large enough for a parameter of any type
};

void require(bool condition, const char *what) {
  if (condition) return;
  fprintf(stderr, "%s\n", what);
  abort();
}

// In place of a set: so many copies of one rule.
struct RuleSet {
  // Selects sendRules in send. An input too short to reach AlgType leaves it zero and is taken as
  // rules too.
  static constexpr uint32_t kCode = 0;
  zqyra_kmt_algorithm_t head;
  int32_t count, functions;
  uint32_t camera, baseType, funcType, direction;
};

void sendRules(zqyra_common_interface_t &itf, const RuleSet &set) {
  zqyra_kmt_rule_func_t function{sizeof function, set.funcType, {}, set.direction, 0, nullptr};
  zqyra_kmt_rule_t rule{};
  rule.base_info_type = set.baseType;
  rule.function_num = set.functions;
  rule.camera_id = set.camera;
  // Every slot leads to the same function, since function_num is the input's and may reach any of
  // them. The function is a local, so these pointers hold only until sendRules returns.
  std::fill_n(rule.function_info_ptr, ZQYRA_KMT_MAX_RULE_FUNCS, &function);
  // At least one rule is built, so that data() leads to a real one even if count is not positive,
  // while the call gets the count itself: -3 goes out as -3 with one rule behind it, and 40 as 32
  // with 32 rules.
  const std::vector<zqyra_kmt_rule_t> rules(std::clamp(set.count, 1, 32), rule);
  itf.UpdateRuleInfo(&itf, std::min(set.count, 32), rules.data());
}

void send(zqyra_common_interface_t &itf, std::string_view input) {
  RuleSet rules{};
  input.copy(reinterpret_cast<char *>(&rules), sizeof rules);
  if (rules.head.AlgType == RuleSet::kCode) return sendRules(itf, rules);
  // The temporary set, with the memory its pointers lead to, lives until the call returns and no
  // longer.
  itf.UpdateAlgorithmInfo(&itf, HostileSet(input).head());
}

// Pictures that the library has and has not yet released: feed adds and the release callback
// subtracts. After stop, a number above zero means that one was kept, and one below zero that one
// came back too often.
int picturesOut = 0;

void feed(CameraProgram &program, uint32_t index) {
  static Frame frame(64, 48);
  zqyra_kmt_result_t **results = nullptr;
  // Counted before the call, because a release may come during it. The two states below mean that
  // the picture was not taken, so the old count returns; after any other failure the library still
  // has to release it.
  const int before = picturesOut++;
  const int status = program.feed(frame.picture(index % 3, index), &results);
  if (status == ZQYRA_KMT_ERR_NOT_READY || status == ZQYRA_KMT_ERR_NOT_CREATED) picturesOut = before;
}

template <class Set>
std::string bytesOf(Set set, uint32_t code) {
  // The head holds the size of the whole type, even where only the first kSetBytes bytes go into
  // the seed. Each result is padded to exactly that length, because the loop over the input steps
  // by it.
  set.head = {sizeof set, code};
  std::string bytes(reinterpret_cast<const char *>(&set), std::min(sizeof set, kSetBytes));
  bytes.resize(kSetBytes);
  return bytes;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
  static char folder[] = "fuzz_handle_XXXXXX";
  static const bool hasFolder = mkdtemp(folder) && freopen("/dev/null", "w", stdout);
  require(hasFolder, "no folder for the files");
  std::string_view input(reinterpret_cast<const char *>(data), size);
  // Each stream is a temporary that closes at the end of its statement, so both files are complete
  // before create. Separate statements also keep the order of the cuts.
  std::ofstream(folder + std::string("/config.json")) << cut(input);
  std::ofstream(folder + std::string("/pipeline.json")) << cut(input);

  FakeDetector detector;
  detector.find = [](const zqvis_pic_v2_tag &, FakeDetector::Objects &out) {
    return out.add({{8, 8}, {40, 30}}, 1, 0.9f), 0;
  };
  CameraProgram program;
  if (program.create(folder, ZQYRA_KMT_SCHEDULE_SYNC, 2) == 0) {
    program.onRelease([](void *, zqvis_pic_v2_tag **, uint32_t count) { picturesOut -= count; }, nullptr);
    // At most 12 sets, or 1536 bytes, are sent, with one picture after each. send gets all that is
    // left rather than one set, because HostileSet fills the memory behind its pointers from the
    // bytes that follow.
    for (uint32_t index = 0; index < 12 && !input.empty(); ++index) {
      send(program.handle->common_itf, input);
      input.remove_prefix(std::min(input.size(), kSetBytes));
      feed(program, index);
    }
  }
  require(program.stop() == 0, "the library did not stop");
  require(picturesOut == 0, "a picture was not released exactly once");
  require(detector.alive == 0 && detector.starts == 0, "a detector was left");
  // folder is a relative name, so the next input can write its files only from here.
  require(chdir("..") == 0, "no way back to the folder where libFuzzer has its corpus");
  return 0;
}

std::vector<std::string> fuzzSeeds() {
  const std::string main =
      R"({"config": {"caps": {"pipeline_type": 16, "batch_size": 2, "max_rule_nr": 4, "max_alert_nr": 4},
      "common": {"pipeline_cfg_file": "pipeline.json", "use_alg_scene": 1, "loglevel": 1, "queue_len_factor": 1,
                 "debug": 1, "alg_scene_func": 8, "alg_scene_sub_func": 1, "enable_cfg_self_adaption": 0,
                 "threads_num": 2, "extend_queue_len": 1, "container_channels": 1, "multi_image_type": 0,
                 "scheduleByCamera": 0, "alg_image_type": 0, "perframe_result_alg_mask": 0, "image_type_update_channel": 0},
      "algs": [{"alg_name": "od_yra_cnn", "model_path": "m.grv", "is_output": 1, "output_instanceSegInfo": 1,
                "batch_size": 1, "saveOutRegionObj": 0, "is_update_rule": 1},
               {"alg_name": "tba", "alert_obj_policy": 0, "use_heatmap": 1, "output_attr_type": [44, 53]}]}})";
  const auto pipeline = [](const std::string &keys) {
    return R"({"pipeline": [{"pipelineName": "KMT_Alert", "heterogenous": [{"algBindDev": [[0, 0]]}],
               "alg": [{"algName": "ZQYRA_KMT_ALGID_OD_YRA_CNN", "batchSize": 2, "linkmode": 0, )" +
           keys + "}]}]}";
  };
  // The 1 only marks a pointer as present, for HostileSet to replace where it knows the type.
  // block goes out under two codes: under CALIBRATE its pointer is replaced, under QBIC_HANDLE the
  // 1 stays.
  const auto any = [](auto *&pointer) { pointer = reinterpret_cast<std::decay_t<decltype(pointer)>>(1); };
  zqyra_kmt_size_filter_t sizes{};
  zqyra_kmt_region_filter_t regions{};
  zqyra_kmt_set_image_info_t image{};
  zqyra_kmt_multi_params_t several{{}, 0, 1, nullptr, {1, 0, 0, 0, 0, 0, 0, 0, ZQYRA_KMT_PARAM_DETECT_REGION}};
  any(sizes.bbox_filter), any(regions.region_mask), any(image.pimage), any(several.params);
  sizes.num = 1;
  zqyra_kmt_camera_block_t block{};
  zqyra_kmt_base_map_t baseMap{};
  zqyra_kmt_trans_data_cb_t transData{};
  any(block.block), any(baseMap.pic), any(transData.callback);
// The preprocessor splits a braced initializer at its commas, and __VA_ARGS__ joins it again;
// hence the code comes before it. The type is spelled out because a braced list has none to
// deduce.
#define SET(type, code, ...) bytesOf<zqyra_kmt_##type##_t>(__VA_ARGS__, ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_##code)
  const std::string init = SET(init, INIT, {});
  const std::string sets[] = {
      SET(size_filter, SIZE_FILTER, sizes) + SET(region_filter, REGION_FILTER, regions) +
          SET(flush_cache, FLUSH_ALG_CACHE, {}) + SET(enable_channel, ENABLE_CHANNEL, {{}, 0, 0, 1, {}}),
      SET(alg_scene, ALG_SCENE, {{}, 0, 26, 1, {}}) + SET(sensitivity, ALG_SENSITIVITY, {{}, 50, 0, {}}) +
          SET(image_type, IMAGE_TYPE, {{}, 0, 1, {}}) + SET(set_image_info, IMAGE_INFO, image),
      SET(multi_params, MULTIPLE_ALG_PARAMS, several) + SET(max_object_num, MAX_OBJECT_NUM, {}) +
          SET(solution_func, SOLUTION_FUNC_CONF, {{}, 0x1000, 1, 1, 0, {}}) +
          SET(trans_data_cb, TRANS_DATA_CALLBACK, transData),
      bytesOf(RuleSet{{}, 5, 2, 0, ZQYRA_KMT_RULE_REGION, 0x10003, 0x800}, RuleSet::kCode) +
          SET(camera_block, CALIBRATE, block) + SET(camera_block, QBIC_HANDLE, block) +
          SET(base_map, BASE_MAP_INFO, baseMap) + SET(heatmap_output, HEATMAP_OUTPUT, {}) +
          SET(sot_obj_id, SOT_OBJ_ID, {}),
  };
  // The last entry closes the algorithm's object and opens another, which the text after keys in
  // pipeline closes.
  const char *const links[] = {R"("runmode": 0, "minSize": 1, "skipFrames": 0, "cpuId": -1, "resCount": 1)",
                               R"("runmode": 1, "instMode": 1, "maxObjNum": 10, "imageType": 0)",
                               R"("runmode": 4, "instMode": 2, "hardwareDevice": [[0, 0]], "skipFramesBegin": 0)",
                               // A second algorithm, for which the library has no module.
                               R"("runmode": 0}, {"algName": "OPU_ALGID_TBA", "runmode": 1)"};
  // Four pipelines with four groups of sets give 16 seeds. The longest has 7 sets with its init,
  // so all are within the 12 that are read.
  std::vector<std::string> seeds;
  for (const char *const link : links) {
    for (const std::string &more : sets)
      seeds.push_back(main + kBreak.data() + pipeline(link) + kBreak.data() + init + more);
  }
  return seeds;
}
