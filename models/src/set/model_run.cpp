// What a loaded model is asked to do.
#define ALG_LOG_TAG "drov_ox"
#include <cstring>
#include <string_view>

#include "models/src/base/AlgBase.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"

using namespace yra::models;

namespace {

// Only the header is reset; the entries behind it keep their old content.
void clearDetections(const drov_ox_output_entry_t &entry) {
  auto &output = recordOf<zqyra_od_output_v2_t>(entry);
  output.size = sizeof output;
  output.num = 0;
  output.extension = 0;
}

void clearSegmentation(const drov_ox_output_entry_t &entry) {
  auto &output = recordOf<zqyra_alg_os_output_t>(entry);
  output.size = sizeof output;
  output.num_instances = 0;
}

// The kinds of output records.
constexpr struct {
  std::string_view name;
  void (*clear)(const drov_ox_output_entry_t &);
} alg_name_map_out[] = {{"od", clearDetections}, {"os", clearSegmentation}};

}  // namespace

// Cuts the range from start to end into batches and runs each through the callback and the model.
// With a batch size of 4, start 0 and end 10, the callback sees 0 to 4, 4 to 8 and 8 to 10, with
// sizes 4, 4 and 2. On success start has reached the old end; an empty range runs nothing and
// gives 0.
int drov_ox_model_process(drov_ox_model_t *model, drov_ox_inout_t *in_out, drov_ox_convert_fn in_out_convert) {
  DROV_REQUIRE(model != NULL && in_out != NULL && in_out_convert != NULL, "drov_ox_model_process argument is null");
  // Success is reported without a call of the callback, so the outputs stay as they were.
  if (in_out->debug_param && in_out->debug_param->disforward) {
    DROV_LOG_WARN("set in_out->debug_param->disforward, now pass model forward:%d\n", in_out->debug_param->disforward);
    return 0;
  }
  // The end is copied first, because each pass overwrites in_out->end with the end of its own
  // batch.
  for (const int64_t end = in_out->end; in_out->start < end;) {
    const auto bs = static_cast<int32_t>(std::min<int64_t>(model->batch_size, end - in_out->start));
    in_out->end = static_cast<int32_t>(in_out->start) + bs;
    // Comes before the forward call, so that the callback can prepare model->input and
    // model->output for this batch.
    DROV_CALL(in_out_convert(model, in_out));
    DROV_CALL(drov_ox_model_forward(model->alg, model->input, model->output, bs));
    in_out->start += bs;
  }
  return 0;
}

// Takes the object rather than the model, so it tests the pointer itself.
int drov_ox_model_forward(AlgBase *basealg, drov_ox_input_t *input, drov_ox_output_entry_t *output, int32_t bs) {
  if (!basealg) DROV_FAIL(DROV_FAILED, "[drov_grv]%s basealg is null\n", __func__);
  return DROV_LOGGED(guarded([=] { return basealg->Forward(input, output, bs); }),
                     "basealg->Forward(input, output, bs)");
}

int drov_ox_model_control(drov_ox_model_t *model, uint32_t cmd, void *prm) {
  if (!model || !model->alg) DROV_FAIL(DROV_FAILED, "[drov_grv]%s model->alg is null\n", __func__);
  return DROV_LOGGED(guarded([=] { return model->alg->Control(cmd, prm); }), "alg->Control(cmd, prm)");
}

int drov_ox_model_version(const drov_ox_model_t *model, zqyra_feature_version_array_t *payload) {
  DROV_REQUIRE(model != NULL && payload != NULL && payload->entries != NULL, "drov_ox_model_version argument is null");
  payload->entry_num = 1;
  // The first reserved field carries the entry's size. It and the count are written before the
  // length is tested, so they are set even on refusal.
  payload->entries->reserved[0] = sizeof(zqyra_feature_version_t);
  DROV_REQUIRE(strlen(model->version) == 13, "model version len must bu 13");
  auto *byte = reinterpret_cast<uint8_t *>(payload->entries->name);
  // Each place keeps the larger byte, so calls for several models merge into one entry: '3' there
  // and '5' here leave '5'. Over a zeroed name the result is the version itself. Places are
  // compared one by one, and no terminator is written.
  for (const char *own = model->version; *own; ++own, ++byte) *byte = std::max(*byte, static_cast<uint8_t>(*own));
  return 0;
}

int drov_ox_model_init_hid(drov_ox_model_t *model, const Names *hid_in_names) {
  DROV_REQUIRE(model != NULL && hid_in_names != NULL, "drov_ox_model_init_hid argument is null");
  for (const std::string &name : *hid_in_names) DROV_CALL(kepo_engine_input_memset(model->hEngine, name.c_str()));
  return 0;
}

// Pairs hidden inputs and outputs by their index, so both lists must have the same order; surplus
// outputs are ignored.
int drov_ox_model_set_hid(void *utils_hdl, drov_ox_model_t *model, const Names *hid_in_names,
                          const Names *hid_out_names) {
  DROV_REQUIRE(model != NULL && hid_in_names != NULL && hid_out_names != NULL,
               "drov_ox_model_set_hid argument is null");
  // Without this the loop could index past the shorter list.
  DROV_NEED(hid_out_names->size() >= hid_in_names->size(), "/param/hid_out");
  for (size_t i = 0; i < hid_in_names->size(); ++i) {
    uint32_t type = NetResultTensor;
    kepo_matrix_t in_mat = nullptr, out_mat = nullptr;
    DROV_CALL(KEPO_GRV_Engine_GetInput(model->hEngine, (*hid_in_names)[i].c_str(), &in_mat));
    DROV_CALL(KEPO_GRV_Engine_GetResult(model->hEngine, (*hid_out_names)[i].c_str(), &type, &out_mat));
    DROV_CALL(kepo_matrix_data_conver(utils_hdl, in_mat, out_mat));
  }
  return 0;
}

// The first entry's name decides the kind for the whole array, so all entries must be of that
// kind. That entry is read even when num is 0 and has to exist.
int output_clear_by_type(const drov_ox_output_entry_t *entries, int32_t num) {
  DROV_REQUIRE(entries != NULL, "output_clear_by_type entries is null");
  // The length is bounded by the field, so a name that fills it without a terminator is read
  // correctly.
  const std::string_view key_name(entries[0].name, strnlen(entries[0].name, sizeof entries[0].name));
  DROV_REQUIRE(key_name.size() != 0, "please init name");
  for (const auto &kind : alg_name_map_out) {
    if (kind.name != key_name) continue;
    for (int32_t i = 0; i < num; ++i) {
      // Entries before the null one have been cleared by then.
      DROV_REQUIRE(entries[i].output != NULL, "output record is null");
      kind.clear(entries[i]);
    }
    return 0;
  }
  return DROV_REFUSAL("(alg_name_map_out.count(key_name) != 0)", "please init name");
}
