#include "sdk/pipeline/log.h"

void yra::pipeline::logException(const char *what) {
  LOG_ERR("Standard exception: %s\n", what);
}

void yra::pipeline::printBanner(const char *title) {
  LOG_TABLE(
      "|-------------------------------------------------------------------%s"
      "-----------------------------------------------------------------|\n",
      title);
}
