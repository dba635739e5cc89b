// The CLIP classes, which fill a zqyra_drov_oc_feature_t with the embedding of a picture's region or of a text.
#pragma once

#include <array>

#include "models/src/base/AlgBase.h"
#include "models/src/clip/tokenizer.h"

namespace yra::models {

constexpr size_t MAX_TOKEN_NUM = 512;
using TokenRow = std::array<float, MAX_TOKEN_NUM>;

// The indices of "[CLS]", of the text's first 510 tokens and of "[SEP]", then padding. Refuses a text that is no UTF-8.
int string_to_tokens(const tkz::FullTokenizer &tokenizer, const char *text, TokenRow &out);

class ClipBase : public AlgBase {
 public:
  int Control(uint32_t cmd, void *prm) override;
  int Show() const override;

 protected:
  ClipBase() : AlgBase("drov_clip") {}

  int parse_alg_param() override;
  int PostProcess(Inputs input, Outputs output, int32_t bs) override;

  Padding padding_;
};

class ClipImage final : public ClipBase {
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override { return bindPictures(input, bs, &padding_); }
};

// Encodes the text at each input's `extinput`, with the vocabulary in "vocab.txt" beside the model.
class ClipText final : public ClipBase {
  int setUp() override;
  int PreProcess(Inputs input, int32_t bs) override;
  int init_kepo_data() const;

  kepo_matrix_t textualInMat_ = nullptr;
  std::optional<tkz::FullTokenizer> tokenizer_;
};

}  // namespace yra::models
