// The front end of image-processing engines. It has no back end yet, so nothing can be created.
#pragma once

#include <cstdint>

extern "C" {

typedef struct zqyra_utils_vpp_s zqyra_utils_vpp_s;

// What a process call hands to the back end. The descriptors are the back end's own, apart from what the check of
// rotations reads: words 0 and 1 are width and height, word 7 of the source is the rotate mode.
struct zqyra_utils_vpp_request_s {
  int32_t inNums;
  const uint32_t *source;
  const uint32_t *destination;
};

// A back end; each function returns 0 for success.
struct zqyra_utils_vpp_ops_s {
  int (*init)(void);
  int (*create)(void **context, const void *record);
  int (*process)(void *context, const zqyra_utils_vpp_request_s *request);
  int (*cutImage)(void *context, void *a, void *b, void *c, void *d);
  int (*releaseDstImage)(void *context, void *a, void *b);
};

int ZQYRA_SDK_Utils_Vpp_Init(void);
int ZQYRA_SDK_Utils_VppDeInit(void);
// The record is the back end's own and begins with a uint32_t, the back end's type.
int ZQYRA_SDK_Utils_Vpp_Create(zqyra_utils_vpp_s **out, const void *record);
// Refuses the rotation of a single source when the sizes don't fit it.
int ZQYRA_SDK_Utils_Vpp_Process(zqyra_utils_vpp_s *vpp, int32_t inNums, const uint32_t *source,
                                const uint32_t *destination);
int ZQYRA_SDK_Utils_Vpp_CutImage(zqyra_utils_vpp_s *vpp, void *a, void *b, void *c, void *d);
int ZQYRA_SDK_Utils_Vpp_ReleaseDstImage(zqyra_utils_vpp_s *vpp, void *a, void *b);
// Frees the object and returns -1, always.
int ZQYRA_SDK_Utils_Vpp_Delete(zqyra_utils_vpp_s *vpp);
int ZQYRA_SDK_Utils_Vpp_GetFunc(uint32_t type, const zqyra_utils_vpp_ops_s **out);

}  // extern "C"

namespace yra {

// By type. A back end puts its operations here before the core starts.
extern const zqyra_utils_vpp_ops_s *vppBackEnds[4];

}  // namespace yra
