// The detection algorithm logs under the tag of the handles, whose algorithm it is. Include this first.
#pragma once

#define PIPELINE_LOG_TAG "[ZQYRA_OPU] "
#include "sdk/pipeline/log.h"
