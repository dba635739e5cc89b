// Runs the two halves of a CLIP model, which share the reading of parameters and the copying of
// the embedding in ClipBase. ClipImage binds pictures to the network's input, while ClipText turns
// each string into a row of 512 token indices, stored as floats, and writes it to the input
// matrix. ClipText::setUp must succeed before PreProcess, because it finds that matrix and loads
// the vocabulary.
#define ALG_LOG_TAG "drov_clip"
#include "models/src/clip/clip_models.h"

#include <fstream>

#include "algutils/include/kepo_matrix.h"
#include "models/src/common/log.h"
#include "models/src/oc/features.h"

namespace yra::models {

int string_to_tokens(const tkz::FullTokenizer &tokenizer, const char *text, TokenRow &out) {
  constexpr uint32_t kLastIndex = 102;  // "[SEP]" in the vocabularies that the networks were trained with
  tkz::Tokens tokens;
  DROV_REQUIRE(tokenizer.tokenize(text, tokens, MAX_TOKEN_NUM), "text is not valid UTF-8");
  // The tokenizer finishes the word it is in and may return more than 512 tokens. Cutting to 510
  // leaves room for both markers; a text of 3 tokens ends up as 5 with them and gets 507 of
  // padding.
  tokens.resize(std::min(tokens.size(), MAX_TOKEN_NUM - 2));
  tokens.insert(tokens.begin(), "[CLS]");
  tokens.push_back("[SEP]");
  tokens.resize(MAX_TOKEN_NUM, "[PAD]");
  uint32_t indices[MAX_TOKEN_NUM];
  tokenizer.convertTokensToIndices(tokens, indices);
  out = {};
  // Copies up to and including the first 102 and leaves the rest at 0, whatever index "[PAD]" has.
  // The search stops one short of the end, so without a 102 it yields the last element, and the +
  // 1 then takes in exactly all 512 instead of running past them.
  std::copy(indices, std::find(indices, indices + MAX_TOKEN_NUM - 1, kLastIndex) + 1, out.begin());
  return 0;
}

int ClipBase::parse_alg_param() {
  ALG_CHECK_STATUS(read({{"/param/bottom", &bottom_names_}, {"/param/top", &top_names_}}));
  // A padding key that cannot be read is logged and parsing goes on, unlike the name lists above,
  // whose failure ends it.
  const auto readOrKeep = [this](const Parameter &parameter, const char *message) {
    if (read({parameter}) != 0) logRefusal("drov_oc", __LINE__, parameter.key, message);
  };
  readOrKeep({"/param/pad_mode", &padding_.mode}, "kepo_get_value get pad_mode failed");
  readOrKeep({"/param/pad_w_scale", &padding_.w_scale}, "kepo_get_value get pad_w_scale failed");
  readOrKeep({"/param/pad_h_scale", &padding_.h_scale}, "kepo_get_value get pad_h_scale failed\n");
  // Opens the blob that PostProcess will need, merely to refuse an unusable name now instead of at
  // the first run.
  DROV_NEED(FloatBlob().read(engine(), bottom_names_.back()) == 0, "/param/bottom");
  return Show();
}

int ClipBase::Show() const {
  showNames("drov_clip");
  printf(DROV_YELLOW("\tpad_mode:%d\n"), padding_.mode);
  printf(DROV_YELLOW("\tpad_w_scale:%f\n"), padding_.w_scale);
  printf(DROV_YELLOW("\tpad_h_scale:%f\n"), padding_.h_scale);
  showLists();
  return 0;
}

// Of several bottoms the last one is the result.
int ClipBase::PostProcess(Inputs, Outputs output, int32_t bs) {
  FloatBlob blob;
  DROV_CALL(blob.read(engine(), bottom_names_.back(), bs));
  // Entry i of the blob belongs to output i. The first failure ends the loop, so later outputs are
  // then not written.
  for (int32_t i = 0; i < bs; ++i)
    ALG_CHECK_STATUS(copyFeature(log_tag_, blob, i, recordOf<zqyra_drov_oc_feature_t>(output[i])));
  return 0;
}

int ClipBase::Control(uint32_t cmd, void *prm) {
  if (cmd == KEPO_CMD_GET_FEATURE_VERSION)
    return drov_ox_model_version(grv_model_, static_cast<zqyra_feature_version_array_t *>(prm));
  if (cmd == KEPO_CMD_GET_OC_MEM_INFO) return acu_feat_data(log_tag_, engine(), bottom_names_, prm);
  return AlgBase::Control(cmd, prm);
}

int ClipImage::setUp() {
  ALG_CHECK_STATUS(needPictureInput());
  return takeBlock({});
}

int ClipText::init_kepo_data() const {
  DROV_REQUIRE_TEXT(KEPO_Matrix_Type(textualInMat_) == KEPO_MATRIX_32F, "(kepo_data.data_type == KEPO_MATRIX_32F)",
                    "input type must be KEPO_MATRIX_32F");
  for (int32_t d = 0; d < std::min(KEPO_Matrix_Ndims(textualInMat_), 4); ++d) {
    DROV_LOG_INFO("[PreProcess]input:%s, size[%d]=%d, step[%d]=%d \n", grv_model_->input_names[0].c_str(), d,
                  sizeOf(textualInMat_, d), d, KEPO_Matrix_Stepi(textualInMat_, d));
  }
  // PreProcess writes a full TokenRow for each text, 512 floats or 2048 bytes, and a smaller entry
  // could not hold it.
  DROV_REQUIRE(bytesPerEntry(textualInMat_) >= sizeof(TokenRow), "input must hold 512 tokens for each text");
  return 0;
}

int ClipText::setUp() {
  ALG_CHECK_STATUS(takeBlock({}));
  DROV_CALL(KEPO_GRV_Engine_GetInput(engine(), grv_model_->input_names[0].c_str(), &textualInMat_));
  DROV_CALL(init_kepo_data());
  const std::string vocab_file = sideFile("vocab.txt");
  // The tokenizer's constructor throws when the file does not open, so testing first turns that
  // case into an error code.
  if (!std::ifstream(vocab_file)) DROV_FAIL(DROV_FAILED, "vocab_file:%s not exists\n", vocab_file.c_str());
  tokenizer_.emplace(vocab_file);
  // A marker that the vocabulary lacks would silently become index 0 in every row but for a line
  // on standard error, so it is refused here.
  for (const char *token : {"[CLS]", "[SEP]"}) DROV_REQUIRE_TEXT(tokenizer_->knows(token), token, "vocab.txt lacks it");
  return 0;
}

int ClipText::PreProcess(Inputs input, int32_t bs) {
  ALG_CHECK_STATUS(openInput(textualInMat_, bs));
  for (int32_t i = 0; i < bs; ++i) {
    DROV_REQUIRE_TEXT(input[i].extinput, "(input[i].extinput!=NULL)", "text is null");
    TokenRow tokens;
    DROV_CALL(string_to_tokens(*tokenizer_, static_cast<const char *>(input[i].extinput), tokens));
    ALG_CHECK_STATUS(fillInput(textualInMat_, i, tokens.data(), sizeof tokens));
  }
  DROV_CALL(KEPO_Matrix_Read_HW(textualInMat_));
  return 0;
}

}  // namespace yra::models
