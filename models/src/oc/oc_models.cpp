// Turns raw network outputs into classification records, one zqyra_drov_oc_obj_t for each picture
// or feature vector of the batch. At load, the parse_alg_param overrides read the settings and
// check that the outputs can be read, or that the type tables reach as far as a head's classes, so
// that PostProcess can index the tables without checking again. In a run, PreProcess fills the
// input and PostProcess goes through the heads, with bestClass leaving one entry's scores in the
// shared scores_ for the code right after it. Control answers size and version queries and hands
// commands it doesn't know to the base class.
#define ALG_LOG_TAG "drov_oc"
#include "models/src/oc/oc_models.h"

#include "algutils/include/kepo_matrix.h"
#include "models/src/common/base_io.h"
#include "models/src/common/geometry.h"
#include "models/src/common/log.h"
#include "models/src/oc/features.h"

namespace yra::models {

namespace {

// Stamps the record with the size of its struct on each access. Other fields stay as they are, so
// the attrs and features pointers that PostProcess tests must already be set by the caller.
zqyra_drov_oc_obj_t &resultOf(const drov_ox_output_entry_t &entry) {
  auto &result = recordOf<zqyra_drov_oc_obj_t>(entry);
  result.size = sizeof result;
  return result;
}

}  // namespace

// The results of most reads are dropped on purpose: a missing key leaves the member's default. The
// padding scales are the exception, since with a pad_mode above 0 the pictures can't be placed
// without them. Without bottom names there would be no head to read, hence the check at the end.
int OcBase::parse_alg_param() {
  readBlobsAndClasses();
  read({{"/param/pad_mode", &padding_.mode}});
  if (padding_.mode > 0)
    ALG_CHECK_STATUS(read({{"/param/pad_w_scale", &padding_.w_scale}, {"/param/pad_h_scale", &padding_.h_scale}}));
  read({{"/param/output_mode", &output_mode_},
        {"/param/softmax", &softmax_},
        {"/param/business_resverd", &business_resverd_}});
  if (read({{"/param/oc_type", &oc_type_}}) != 0)
    DROV_LOG_WARN("[drov_oc] model oc_type not exist, use default value 0\n");
  DROV_NEED(!bottom_names_.empty(), "/param/bottom");
  return 0;
}

int OcBase::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  return takeBlock({});
}

// The check covers the highest index that PostProcess can form. A head that starts at class 4 and
// gives 3 values per entry ends at 7, so both type lists need at least 7 items. The sign is tested
// before the sum, because a negative start would wrap to a huge size_t.
int OcBase::checkHead(size_t head, int32_t firstClass) const {
  FloatBlob blob;
  DROV_NEED(blob.read(engine(), bottom_names_[head]) == 0, "/param/bottom");
  DROV_NEED(firstClass >= 0, "/param/pre_class_num");
  const size_t end = size_t{1} * firstClass + blob.valuesPerEntry();  // Any of them may be the best.
  DROV_NEED(end <= obj_type_.size(), "/param/classes/obj_type");
  DROV_NEED(end <= sub_type_.size(), "/param/classes/sub_type");
  return 0;
}

// Overwrites scores_ on each call, so a caller must use the scores before it asks for the next
// entry. The index is refused when negative because callers use it directly in scores_ and in the
// type tables.
int OcBase::bestClass(const FloatBlob &blob, int32_t entry, int32_t &cls_id) {
  blob.copyEntry(entry, scores_);
  cls_id = utils_get_max_cls_with_stride(scores_.data(), blob.sizes, scores_.data(), blob.width());
  DROV_REQUIRE(cls_id >= 0, "get_max_cls_id return must >=0");
  return 0;
}

int OcBase::Show() const {
  showNames("drov_oc");
  printf(DROV_YELLOW("\tpad_mode:%d\n"), padding_.mode);
  printf(DROV_YELLOW("\tpad_w_scale:%f\n"), padding_.w_scale);
  printf(DROV_YELLOW("\tpad_h_scale:%f\n"), padding_.h_scale);
  printf(DROV_YELLOW("\toutput_mode:%d\n"), output_mode_);
  printf(DROV_YELLOW("\tsoftmax:%d\n"), softmax_);
  printf(DROV_YELLOW("\tbusiness_resverd:%d\n"), business_resverd_);
  printf(DROV_YELLOW("\toc_type:%d\n"), oc_type_);
  showLists();
  return 0;
}

int OcGroups::parse_alg_param() {
  ALG_CHECK_STATUS(OcBase::parse_alg_param());
  const size_t heads = bottom_names_.size();
  // A single head with a verdict can do without these keys and then keeps the defaults of one 0
  // each: its classes start at the top of the type lists and its attr_type is 0. With several
  // heads, or without a verdict, the keys are required. Longer lists than there are heads pass,
  // shorter ones fail.
  if (heads > 1 || !givesVerdict_)
    ALG_CHECK_STATUS(read({{"/param/pre_class_num", &pre_class_num_}, {"/param/attr_type", &attr_type_}}));
  DROV_NEED(pre_class_num_.size() >= heads, "/param/pre_class_num");
  DROV_NEED(attr_type_.size() >= heads, "/param/attr_type");
  for (size_t head = 0; head < heads; ++head) ALG_CHECK_STATUS(checkHead(head, pre_class_num_[head]));
  return Show();
}

// Works on the scores_ that bestClass has just left for this entry. The class tables of the heads
// lie one after another in the type lists, so with a pre_class_num of 10 and a best class of 3 the
// type comes from obj_type_[13]. class_num tells the network's full count, while the out arrays
// take at most DROV_OC_MAX_CLASSES items and are zero behind them.
void OcGroups::fillGroup(size_t head, int32_t classes, int32_t best, zqyra_drov_oc_attr_t &group) const {
  const int32_t first = pre_class_num_[head], listed = std::min<int32_t>(classes, DROV_OC_MAX_CLASSES);
  group = {};
  group.attr_type = attr_type_[head];
  group.bold_type = obj_type_[first + best];
  group.sub_type = sub_type_[first + best];
  group.conf = scores_[best];
  group.class_num = classes;
  std::copy_n(&obj_type_[first], listed, group.out_type);
  std::copy_n(&sub_type_[first], listed, group.out_sub_type);
  std::copy_n(scores_.begin(), listed, group.out_conf);
  // Only the listed tables change places here. The group's own type, sub type and confidence were
  // taken before with the network's index and stay right.
  if (!givesVerdict_ || business_resverd_ != 1) return;
  std::swap(group.out_type[2], group.out_type[4]);
  std::swap(group.out_sub_type[2], group.out_sub_type[4]);
  std::swap(group.out_conf[2], group.out_conf[4]);
}

// The caller's attrs array must have room for one group per head. Heads run in the outer loop, so
// each blob is read once for the whole batch. With a verdict each head writes the result's own
// type, and the last one stays.
int OcGroups::PostProcess(Inputs, Outputs output, int32_t bs) {
  const auto heads = static_cast<int32_t>(bottom_names_.size());
  for (int32_t head = 0; head < heads; ++head) {
    FloatBlob blob;
    DROV_CALL(blob.read(engine(), bottom_names_[head], bs));
    for (int32_t i = 0; i < bs; ++i) {
      zqyra_drov_oc_obj_t &result = resultOf(output[i]);
      DROV_REQUIRE(result.attrs != NULL, "attribute groups are null");
      int32_t best = 0;
      ALG_CHECK_STATUS(bestClass(blob, i, best));
      zqyra_drov_oc_attr_t &group = result.attrs[head];
      fillGroup(head, blob.channels(), best, group);
      result.attr_num = heads;
      DROV_LOG_INFO("[%s]bi(%d) i(%d) class_num:%d\n", givesVerdict_ ? "OcCommon" : "OcAttr", i, head, blob.channels());
      if (!givesVerdict_) continue;
      result.type = group.bold_type;
      result.sub_type = group.sub_type;
      result.conf = group.conf;
    }
  }
  return 0;
}

// Adds to attr_num instead of setting it, so the caller's starting value counts and several models
// can be summed up in one record.
int OcGroups::Control(uint32_t cmd, void *prm) {
  if (cmd != KEPO_CMD_GET_OC_MEM_INFO) return OcBase::Control(cmd, prm);
  DROV_REQUIRE(prm != NULL, "Control prm is null");
  static_cast<zqyra_drov_oc_output_vx_mem_t *>(prm)->attr_num += bottom_names_.size();
  return 0;
}

int OcGroups::Show() const {
  OcBase::Show();
  printList("pre_class_num", pre_class_num_);
  printList("attr_type", attr_type_);
  return 0;
}

// Takes the two queries that it answers itself and leaves the rest, KEPO_CMD_GET_OC_MEM_INFO among
// them, to OcGroups.
int OcAttr::Control(uint32_t cmd, void *prm) {
  if (cmd == KEPO_CMD_GET_FEATURE_VERSION)
    return drov_ox_model_version(grv_model_, static_cast<zqyra_feature_version_array_t *>(prm));
  if (cmd != KEPO_CMD_GET_OC_INFO) return OcGroups::Control(cmd, prm);
  DROV_REQUIRE(prm != NULL, "Control prm is null");
  auto &info = *static_cast<zqyra_drov_oc_info_t *>(prm);
  info.head_num = bottom_names_.size();
  info.oc_type = oc_type_;
  return 0;
}

// Stands in for OcBase::setUp, because the block must have at least 1 << 20 = 1048576 bytes. The
// names are read before hidden_ checks them, and the utils handle made here is the one PreProcess
// passes to hidden_.feed.
int OCRNN::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  read({{"/param/hid_in", &hidden_.hid_in_names}, {"/param/hid_out", &hidden_.hid_out_names}});
  ALG_CHECK_STATUS(hidden_.check(log_tag_, engine()));
  Block block;
  block.leastSize = 1 << 20;
  ALG_CHECK_STATUS(takeBlock(block));
  return makeUtilsHandle("yolo_md");
}

int OCRNN::PreProcess(Inputs input, int32_t bs) {
  ALG_CHECK_STATUS(bindPictures(input, bs));
  return hidden_.feed(log_tag_, utils_handle_, grv_model_, frames_, bs);
}

int OCRNN::Control(uint32_t cmd, void *prm) {
  if (cmd == KEPO_CMD_HIDX_RESET) {
    frames_.restart(log_tag_, "Control");
    return 0;
  }
  // An empty optional means that controlHeads doesn't know the command. A status, even a failing
  // one, ends the search.
  const std::optional<int> status = controlHeads(cmd, prm);
  return status ? *status : OcGroups::Control(cmd, prm);
}

// Reads each bottom once at load, so that an output that can't be read is refused here and not in
// the first run. No type tables are needed, since no class is chosen.
int OcFeature::parse_alg_param() {
  ALG_CHECK_STATUS(OcBase::parse_alg_param());
  if (bottom_names_.size() > 1) ALG_CHECK_STATUS(read({{"/param/normalize", &normalize_}}));
  for (const std::string &name : bottom_names_) DROV_NEED(FloatBlob().read(engine(), name) == 0, "/param/bottom");
  return Show();
}

// The caller's features array must have room for one record per head.
int OcFeature::PostProcess(Inputs, Outputs output, int32_t bs) {
  for (size_t head = 0; head < bottom_names_.size(); ++head) {
    FloatBlob blob;
    DROV_CALL(blob.read(engine(), bottom_names_[head], bs));
    for (int32_t i = 0; i < bs; ++i) {
      zqyra_drov_oc_obj_t &result = resultOf(output[i]);
      DROV_REQUIRE(result.features != NULL, "features are null");
      ALG_CHECK_STATUS(copyFeature(log_tag_, blob, i, result.features[head]));
      result.feature_num = bottom_names_.size();
    }
  }
  return 0;
}

int OcFeature::Control(uint32_t cmd, void *prm) {
  if (cmd == KEPO_CMD_GET_FEATURE_VERSION)
    return drov_ox_model_version(grv_model_, static_cast<zqyra_feature_version_array_t *>(prm));
  if (cmd == KEPO_CMD_GET_OC_MEM_INFO) return acu_feat_data(log_tag_, engine(), bottom_names_, prm);
  return OcBase::Control(cmd, prm);
}

int OcFeature::Show() const {
  OcBase::Show();
  printList("normalize", normalize_);
  return 0;
}

// Leaves out OcBase::parse_alg_param, since padding has no meaning without pictures. Each head is
// checked from class 0, which matches PostProcess, where the best class indexes the type lists
// without an offset.
int OcFeaCls::parse_alg_param() {
  ALG_CHECK_STATUS(readBlobsAndClasses());
  for (size_t head = 0; head < bottom_names_.size(); ++head) ALG_CHECK_STATUS(checkHead(head, 0));
  return Show();
}

int OcFeaCls::setUp() {
  ALG_CHECK_STATUS(takeBlock({}));
  DROV_CALL(KEPO_GRV_Engine_GetInput(engine(), grv_model_->input_names[0].c_str(), &textualInMat_));
  return 0;
}

// The size comes from the network's input and not from the caller, so extinput must point to at
// least that many bytes. A null pointer ends the call before the matrix is read into the hardware,
// which happens once, after the last entry is filled.
int OcFeaCls::PreProcess(Inputs input, int32_t bs) {
  ALG_CHECK_STATUS(openInput(textualInMat_, bs));
  const uint64_t buffer_size = bytesPerEntry(textualInMat_);
  DROV_LOG_INFO("buffer_size:%d\n", static_cast<int>(buffer_size));
  for (int32_t i = 0; i < bs; ++i) {
    DROV_REQUIRE_TEXT(input[i].extinput, "(input[i].extinput!=NULL)", "text is null");
    ALG_CHECK_STATUS(fillInput(textualInMat_, i, input[i].extinput, buffer_size));
  }
  DROV_CALL(KEPO_Matrix_Read_HW(textualInMat_));
  return 0;
}

// The last head has the say.
int OcFeaCls::PostProcess(Inputs, Outputs output, int32_t bs) {
  FloatBlob blob;
  DROV_CALL(blob.read(engine(), bottom_names_.back(), bs));
  for (int32_t i = 0; i < bs; ++i) {
    int32_t best = 0;
    ALG_CHECK_STATUS(bestClass(blob, i, best));
    zqyra_drov_oc_obj_t &result = resultOf(output[i]);
    result.type = obj_type_[best];
    result.sub_type = sub_type_[best];
    result.conf = scores_[best];
  }
  return 0;
}

}  // namespace yra::models
