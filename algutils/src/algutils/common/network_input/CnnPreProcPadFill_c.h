// The colour around a picture that does not cover its place in a network's input. All units fill it with this.
#pragma once

#include "algutils/include/records/network.h"
#include "sdk/include/zqyra_kmt.h"

extern "C" {

// Paints the picture outside the rectangle, or with "whole" all of it; the caller has announced the access. The colour
// has R in its lowest byte; YUV pictures get it converted by the csc_mode, or by the one that the environment variable
// IMAGE_DECODE_CSC_MODE names. 0; -300: no such picture is filled; -1: an unknown mode, or a plane without an address.
// Nothing was painted then.
int fillFixedScalePadAreas(zqyra_pic_tag *picture, uint32_t x, uint32_t y, uint32_t w, uint32_t h, uint32_t fill_color,
                           uint32_t csc_mode, uint8_t whole);

// The record's fill_color as Y, U, V from the lowest byte on; for pictures of 24-bit RGB as it is. 0 or -1.
int get_yuv_fill_color(const CNNPreProcessCscParam *param, const zqyra_pic_tag *picture, uint32_t *color);

// The matrix has three rows: factors of R, G and B, and a summand. Answers the third component.
uint32_t convertRgbPixelToYuv(uint8_t r, uint8_t g, uint8_t b, uint8_t *c0, uint8_t *c1, uint8_t *c2,
                              const float matrix[12]);

}  // extern "C"
