// The blobs that a recurrent network carries from one run to the next. The state starts afresh every 2000 frames.
#pragma once

#include "models/include/drov_ox_model.h"

namespace yra::models {

class FrameCounter {
 public:
  bool isAtStart() const { return frames_ == 0; }
  // Whether the state has seen enough frames for results that depend on it.
  bool isWarm() const { return frames_ > 6; }
  void reset() { frames_ = 0; }
  // Says so on standard output, in the name of a module and a step.
  void restart(const char *tag, const char *step);
  // Counts a frame, and restarts behind the last one.
  void advance(const char *tag);

 private:
  int32_t frames_ = 0;
};

struct HiddenState {
  Names hid_in_names, hid_out_names;  // in pairs

  // Refuses lists that differ in length or name blobs which the engine lacks.
  int check(const char *tag, kepo_engine_t engine) const;
  // Gives the inputs zeros or the last run's outputs, makes bs entries of them active, and counts the frame.
  int feed(const char *tag, void *utils_handle, drov_ox_model_t *model, FrameCounter &counter, int32_t bs) const;
  int activate(const char *tag, kepo_engine_t engine, int32_t bs) const;
};

}  // namespace yra::models
