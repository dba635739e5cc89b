// Feeds a recurrent network its own results by pairing the input and output blobs that stand at
// the same place in two name lists. feed takes either the initial state or the last outputs,
// depending on the caller's FrameCounter, then advances that counter and lets activate fit the
// inputs to the batch. check goes over the same pairs without changing anything.
#define ALG_LOG_TAG tag
#include "models/src/base/HiddenState.h"

#include "algutils/include/kepo_matrix.h"
#include "models/src/common/kepo_engine.h"
#include "models/src/common/log.h"

namespace yra::models {

void FrameCounter::restart(const char *tag, const char *step) {
  frames_ = 0;
  printf(DROV_YELLOW("[%s][%s]hidx memset\n"), tag, step);
}

void FrameCounter::advance(const char *tag) {
  constexpr int32_t kFrames = 2000;
  // The 2000th call takes the count to 2000 and restart puts it back to 0, so the following feed
  // begins with the initial state again.
  if (++frames_ >= kFrames) restart(tag, "PreProcess");
}

int HiddenState::check(const char *tag, kepo_engine_t engine) const {
  DROV_NEED(!hid_in_names.empty(), "/param/hid_in");
  DROV_NEED(hid_out_names.size() == hid_in_names.size(), "/param/hid_out");
  for (size_t i = 0; i < hid_in_names.size(); ++i) {
    kepo_matrix_t input = nullptr;
    DROV_NEED(KEPO_GRV_Engine_GetInput(engine, hid_in_names[i].c_str(), &input) == 0, "/param/hid_in");
    const kepo_matrix_t output = kepo_engine_get_mat(engine, hid_out_names[i].c_str());
    DROV_NEED(output, "/param/hid_out");
    if (elementsOf(input) != elementsOf(output))
      DROV_FAIL(DROV_FAILED, "input hid's size is not match with output hid's size");
  }
  return 0;
}

int HiddenState::feed(const char *tag, void *utils_handle, drov_ox_model_t *model, FrameCounter &counter,
                      int32_t bs) const {
  // The counter has to be read before advance, which makes a first frame count as 1 and so would
  // hide the start.
  if (counter.isAtStart()) {
    DROV_CALL(drov_ox_model_init_hid(model, &hid_in_names));
  } else {
    DROV_CALL(drov_ox_model_set_hid(utils_handle, model, &hid_in_names, &hid_out_names));
  }
  counter.advance(tag);
  return activate(tag, model->hEngine, bs);
}

int HiddenState::activate(const char *tag, kepo_engine_t engine, int32_t bs) const {
  for (const std::string &name : hid_in_names) {
    kepo_matrix_t input = nullptr;
    DROV_CALL(KEPO_GRV_Engine_GetInput(engine, name.c_str(), &input));
    DROV_CALL(KEPO_Matrix_SetActiveRange(input, 0, 0, bs));
  }
  return 0;
}

}  // namespace yra::models
