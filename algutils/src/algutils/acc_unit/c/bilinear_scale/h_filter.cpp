// The horizontal filter, where most of a resize's time goes.
#include "algutils/src/algutils/acc_unit/c/bilinear_scale/stages.h"

namespace {

using namespace yra::scaler;
using yra::load;

int16_t filterOne(const uint8_t *in, const int16_t *coeffs, int32_t taps) {
  int32_t sum = 0;
  for (int32_t j = 0; j < taps; ++j) sum += in[j] * coeffs[j];
  return yra::saturate<int16_t>(sum >> kLineShift);
}

}  // namespace

void scaler_h_filter(int16_t *out, int32_t width, const uint8_t *in, const int16_t *coeffs, const int16_t *pos,
                     int32_t taps) {
  for (int32_t x = 0; x < width; ++x) out[x] = filterOne(in + pos[x], coeffs + x * taps, taps);
}
