// The table of colour conversions, for the sources of this library.
#pragma once

#include "algutils/include/img_preprocess.h"

namespace yra {

struct Conversion {
  uint32_t from;
  uint32_t to;
  cvt_cs_func convert;
  uint32_t modes;  // a bit for each csc mode that it offers

  bool offers(uint32_t mode) const { return mode < ZQYRA_CSC_MODE_NUM ? modes >> mode & 1 : modes == kAnyMode; }

  static constexpr uint32_t kAnyMode = ~0u;  // it does not look at the mode
};

// Null: there is none.
const Conversion *findConversion(uint32_t from, uint32_t to);

}  // namespace yra
