// The definition of a node that runs a network.
#include "graph/src/core/NodeDefRead.h"

#include <rapidjson/document.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace KEPO::GRV {

namespace {

// The batch in "input:4,3,224,224"; -1 when there is none.
int64_t batchOf(const std::vector<std::string> &shapes) {
  // Works in two cuts: the first text is split at ':' and its second piece at ','.
  // "input:4,3,224,224" gives "4,3,224,224", then "4", and so 4. Later texts in the list are not
  // looked at.
  std::vector<std::string> pieces;
  if (!shapes.empty()) UtilsFunc::split_string(shapes[0], pieces, ":");
  std::vector<std::string> sizes;
  if (pieces.size() >= 2) UtilsFunc::split_string(pieces[1], sizes, ",");
  // A first size that is no number comes back as 0, since strtoll finds no digits. One too large
  // for 64 bits comes back as the largest int64_t, which the caller's upper bound then refuses.
  return sizes.empty() ? -1 : strtoll(sizes[0].c_str(), nullptr, 10);
}

// "blob:name" for each name that the network has for the blob; a text without ':' is both.
void addNames(CInferenceNodeDef::NameMap &map, const std::vector<std::string> &texts) {
  // Appends and never replaces, so "a:x" and "a:y" leave a with the names x and y in that order.
  // An entry made here has at least one name, and the constructor relies on that when it takes the
  // first one.
  for (const std::string &text : texts) {
    const size_t colon = text.find(':');
    // Cuts at the first ':' only, so "a:b:c" maps a to "b:c". Without a colon, find gives npos and
    // substr(0, npos) is the whole text, so "data" maps to "data".
    map[text.substr(0, colon)].push_back(colon == std::string::npos ? text : text.substr(colon + 1));
  }
}

constexpr char kNeedsPairs[] = "needs a text such as \"blob:value\"";

// Succeeds from two pieces up and ignores those after the second, so "a:b:c" gives a and b, unlike
// addNames. On failure name and value keep what they held before.
bool splitPair(const std::string &text, std::string &name, std::string &value) {
  std::vector<std::string> pieces;
  UtilsFunc::split_string(text, pieces, ":");
  if (pieces.size() < 2) return false;
  name = pieces[0];
  value = pieces[1];
  return true;
}

}  // namespace

// Reads in order and returns at the first fault, so the members after it keep their initial
// values. The base class must have set m_name before the body runs, because the network is looked
// up by it.
CInferenceNodeDef::CInferenceNodeDef(const json::Value &CfgValue, const std::vector<CnnSection> &networks,
                                     const std::map<std::string, std::string> &engine_versions)
    : INodeDef(CfgValue) {
  // The node's name has to equal a section's name exactly. If two sections share a name, the first
  // one wins.
  const auto network =
      std::find_if(networks.begin(), networks.end(), [&](const CnnSection &each) { return each.name == m_name; });
  if (network == networks.end()) {
    ALG_LOG_ERR("can't find node %s in json file!\n", m_name.c_str());
    refuse("name", "is no network's in this model");
    return;
  }
  // Takes the address and the size but copies no weights, so the model's memory must stay in place
  // as long as the pointer is used.
  m_weight_data = network->data;
  m_weight_size = network->size;

  GRV_READ("param/cnn_engine", m_cnn_engin);
  // An engine without an entry here is no fault; m_engine_version then stays as it was.
  const auto version = engine_versions.find(m_cnn_engin);
  if (version != engine_versions.end()) m_engine_version = version->second;

  // A dynamic shape takes the place of "param/batchsize", which is then not read at all. The batch
  // is the first size in "max": "input:8,3,640,640" makes m_batch_size 8.
  if (m_utilsFunc.has_member(CfgValue, "param/dynamic_shape")) {
    std::vector<const json::Value *> dynamic_shape;
    GRV_READ("param/dynamic_shape", dynamic_shape);
    std::vector<std::string> dynamic_shape_max_v;
    GRV_REQUIRE(m_utilsFunc.get_value(*(dynamic_shape[0]), "max", dynamic_shape_max_v) == KEPO_GRV_SOK,
                "param/dynamic_shape", "needs a list \"max\"");
    const int64_t batch = batchOf(dynamic_shape_max_v);
    // Tests the range while the number still has 64 bits, because the cast below would cut a
    // larger one down to some other batch. The -1 for a missing batch fails here too; 0 passes.
    GRV_REQUIRE(batch >= 0 && batch <= INT32_MAX, "param/dynamic_shape", "names no batch in its \"max\"");
    m_batch_size = static_cast<int32_t>(batch);
  } else {
    int32_t batch = 0;
    GRV_READ("param/batchsize", batch);
    GRV_REQUIRE(batch >= 0, "param/batchsize", "is negative");
    m_batch_size = batch;
  }

  std::vector<std::string> map_names;
  GRV_READ("param/map_input_name", map_names);
  addNames(m_map_input_name, map_names);
  // Empties the list between its two uses, so that no input name can end up among the output
  // names.
  map_names.clear();
  GRV_READ("param/map_output_name", map_names);
  addNames(m_map_output_name, map_names);

  GRV_READ_OPTIONAL("param/infer_type", m_infer_type);
  GRV_READ_OPTIONAL("param/recurrent_tmax", m_recurrent_tmax);
  GRV_READ_OPTIONAL("param/net_type", m_net_type);
  GRV_READ_OPTIONAL("param/max_roi_frame_cnt", m_max_roi_frame_cnt);
  GRV_READ_OPTIONAL("param/core_num", m_core_num);
  GRV_READ_OPTIONAL("param/model_priority", m_model_priority);
  GRV_READ_OPTIONAL("param/top_origin", m_top_origin);
  GRV_READ_OPTIONAL("param/attr", m_attr);

  std::vector<std::string> pairs;
  std::string name;
  std::string value;
  // A missing list leaves pairs empty, and the loop then does nothing. A single malformed pair
  // refuses the whole node, though the list itself is optional.
  GRV_READ_OPTIONAL("param/bottom_no_check", pairs);
  for (const std::string &pair : pairs) {
    GRV_REQUIRE(splitPair(pair, name, value), "param/bottom_no_check", kNeedsPairs);
    // A repeated name is only worth a warning: the assignment below overwrites, so the last value
    // counts.
    if (m_bottom_no_check.count(name) != 0) ALG_LOG_WARN("item %s is already existed\n", name.c_str());
    m_bottom_no_check[name] = value;
  }
  // Needed because an optional read leaves its variable alone when the member is missing. Without
  // it the pairs of "param/bottom_no_check" would be taken for memory types.
  pairs.clear();
  GRV_READ_OPTIONAL("param/top_mem_type", pairs);
  for (const std::string &pair : pairs) {
    GRV_REQUIRE(splitPair(pair, name, value), "param/top_mem_type", kNeedsPairs);
    m_top_mem_type[name] = value;
  }

  std::vector<std::string> different;
  GRV_READ_OPTIONAL("param/blobname_dim0_diff", different);
  // Turns the blob's name into the network's own name for it, so this must come after the output
  // names are read. With "feat:conv9" in "param/map_output_name", the text "feat" adds "conv9". A
  // blob with several names contributes its first, and one that is no output is skipped without a
  // message.
  for (const std::string &blob : different) {
    const auto names = m_map_output_name.find(blob);
    if (names != m_map_output_name.end()) m_blobname_dim0_diff.push_back(names->second[0]);
  }
}

void CInferenceNodeDef::dump_kind_params() const {
  printf("infer engine\t:%s\n", m_cnn_engin.c_str());
  printf("infer version\t:%s\n", m_engine_version.c_str());
  printf("weight data\t:%p\n", static_cast<const void *>(m_weight_data));
  printf("wetght size\t:0x%llx\n", static_cast<unsigned long long>(m_weight_size));
  printf("batch size\t:%d\n", m_batch_size);
  printf("infer datatype\t:%s\n", m_infer_type.c_str());
  // Prints both maps with one loop. The pairs hold pointers, so neither map is copied, and a blob
  // with two names appears twice, once for each.
  for (const auto &[label, map] :
       {std::pair{"map input name\t:", &m_map_input_name}, std::pair{"map output name\t:", &m_map_output_name}}) {
    printf("%s", label);
    for (const auto &[blob, names] : *map) {
      for (const std::string &name : names) printf("%s -> %s,  ", blob.c_str(), name.c_str());
    }
    printf("\n");
  }
  printf("output mem type\t:");
  for (const auto &[blob, type] : m_top_mem_type) printf("%s >> %s,  ", blob.c_str(), type.c_str());
  printf("\n");
}

}  // namespace KEPO::GRV
