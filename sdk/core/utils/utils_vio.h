// The front end of video-input engines. It has no back end yet, so nothing can be created.
#pragma once

#include <cstdint>

extern "C" {

typedef struct zqyra_utils_vio_s zqyra_utils_vio_s;

// A back end; each function returns 0 for success.
struct zqyra_utils_vio_ops_s {
  int (*init)(void);
  int (*deinit)(void);
  int (*create)(void **context, const void *record);
  int (*destroy)(void *context);
  int (*config)(void *context, void *configuration);
  int (*sendFrame)(void *context, void *frame);
};

int ZQYRA_SDK_Utils_Vio_Init(void);
int ZQYRA_SDK_Utils_VioDeInit(void);
// The record is the back end's own and begins with a uint32_t, the back end's type.
int ZQYRA_SDK_Utils_Vio_Create(zqyra_utils_vio_s **out, const void *record);
int ZQYRA_SDK_Utils_Vio_Config(zqyra_utils_vio_s *vio, void *configuration);
int ZQYRA_SDK_Utils_Vio_SendFrame(zqyra_utils_vio_s *vio, void *frame);
// Frees the object and returns -1, always.
int ZQYRA_SDK_Utils_Vio_Delete(zqyra_utils_vio_s *vio);
int ZQYRA_SDK_Utils_Vio_GetFunc(uint32_t type, const zqyra_utils_vio_ops_s **out);

}  // extern "C"

namespace yra {

// By type. A back end puts its operations here before the core starts.
extern const zqyra_utils_vio_ops_s *vioBackEnds[2];

}  // namespace yra
