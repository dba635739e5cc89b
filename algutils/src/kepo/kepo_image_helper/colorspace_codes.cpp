/*
 * Translates colour space codes between the public and the zqyra numbering; an unknown code is
 * logged and answered with the NR value of the target numbering.
 */
#include "algutils/include/alg_log.h"
#include "algutils/include/colorspace.h"
#include "algutils/include/kepo_image.h"

// Codes above 100 without a row mean the picture colour space of the same number.
uint32_t KEPO_Image_Colorspace_kepo2zqyra(uint32_t kepo_code) {
  const uint32_t code = yra::kepoColorSpace(static_cast<int>(kepo_code)).code;
  if (code != ZQYRA_COLORSPACE_NR) return code;
  if (kepo_code > 100 && kepo_code < 200) return kepo_code;
  ALG_LOG_ERR("invalid color space %d.\n", kepo_code);
  return ZQYRA_COLORSPACE_NR;
}

uint32_t KEPO_Image_Colorspace_zqyra2kepo(uint32_t sdk_code) {
  for (const yra::ColorSpace &space : yra::kColorSpaces) {
    // Rows without a public code are passed over, so a later row with the same code can still
    // answer.
    if (space.code == sdk_code && space.publicCode != KEPO_YRA_COLORSPACE_NR) return space.publicCode;
  }
  ALG_LOG_ERR("invalid color space %d.\n", sdk_code);
  return KEPO_YRA_COLORSPACE_NR;
}
