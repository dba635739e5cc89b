// The addresses in pictures that the library makes of its images and matrices.
#pragma once

#include "algutils/include/alg_log.h"
#include "algutils/src/kepo/plane_places.h"

namespace yra {

// A kepo_pic_addr_e, or several.
int checkAddressFlag(Where where, uint32_t flag);
// -1 when a plane has no such address.
int fillAddresses(Where where, SyncMatrix *const matrix[], const PlanePlaces &places, uint32_t flag,
                  zqyra_pic_tag &picture);

}  // namespace yra
