/*
 * Holds the date and time at which this one source was compiled.
 */
#include "sdk/core/build_info.h"

namespace yra {

const char *const kBuildDate = __DATE__;
const char *const kBuildTime = __TIME__;

}  // namespace yra
