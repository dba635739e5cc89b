#include "algutils/include/version_check.h"
#include "graph/include/kepo_grv.h"

int32_t zqgrv_check_version(const char **banner_out) {
  static const yra::VersionCheck check("[zqgrv] V2.2.0.1538781",
                                       {{"[vorpane] V1.0.0.1533138", vorpane_check_version},
                                        {"[zqyra_utils] V2.0.0.398040", zqyra_utils_check_version}});
  return check.answer(banner_out);
}
