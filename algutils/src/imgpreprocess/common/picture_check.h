// The steps of which the checks of all entries are made. Each answers 0, or logs and answers the entry's result.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/include/img_preprocess.h"

namespace yra {

// In whose name a line is logged. Checked entries and portable bodies belong to different modules of the log.
struct Caller {
  const char *module;
  Where where;
};

#define PICTURE_CALLER (::yra::Caller{ALG_LOG_TAG, YRA_HERE})
#define PICTURE_LOG_ERR(caller, ...)                                                                        \
  do {                                                                                                      \
    if (ZQYRA_ALG_Log_GetModuleLevel((caller).module) >= ZQYRA_ALG_LOG_ERROR)                               \
      ZQYRA_ALG_Log_Print((caller).module, "Error", __FILE__, (caller).where.line, (caller).where.function, \
                          __VA_ARGS__);                                                                     \
  } while (0)

// -2: there are no pictures.
int checkLists(const Caller &caller, const zqyra_pic_tag *src, const zqyra_pic_tag *dst, int32_t num);
// -5: the rectangle, which may be null, leaves the picture. which: "src" or "dst".
int checkRect(const Caller &caller, const char *which, const zqyra_rect_tag *rect, const zqyra_pic_tag &pic);
// -2: a plane has no CPU address.
int checkCpuPlanes(const Caller &caller, const zqyra_pic_tag &src, const zqyra_pic_tag &dst);
// All of these and image_valid_check, for pairs whose sizes and colour spaces need not agree.
int checkWholePairs(const Caller &caller, const zqyra_pic_tag *src, const zqyra_rect_tag *srcRects,
                    const zqyra_pic_tag *dst, const zqyra_rect_tag *dstRects, int32_t num);

}  // namespace yra
