// What the checked entries ask before samples are normalised. Both answer 0, or log and answer the entry's result.
#pragma once

#include "algutils/src/imgpreprocess/common/picture_check.h"

namespace yra {

// -2: a mode lacks the values that it reads.
int checkNormalizeValues(const Caller &caller, const float *mean_value, uint32_t mean_mode, const float *norm_value,
                         uint32_t norm_mode);
// -5: a row of the picture cannot hold the samples of so many pixels, each of so many bytes.
int checkRowHolds(const Caller &caller, const zqyra_pic_tag &pic, uint32_t pixels, uint32_t sampleBytes);

}  // namespace yra
