/* Picture files, which stand in for a camera's sensor and its display. */
#ifndef PICTURE_H
#define PICTURE_H

#include <zqyra_kmt.h>

/* Of even width and height, as NV12 needs them: an odd last column or row of the file is left out. */
typedef struct {
  int width, height;
  int stride; /* bytes */
  uint8_t *rgb;
} Picture;

/* Reads a JPEG or PNG file, and answers the same picture as NV12 without gaps, for the caller to free. Null, after a
   line on standard error, when it can't; the picture then needs no freeing. */
uint8_t *readPicture(Picture *picture, const char *path);
void freePicture(Picture *picture);

/* A closed line through the points, in the colour 0xRRGGBB. */
void drawPolygon(Picture *picture, const zqyra_point_tag *points, int count, uint32_t colour);

/* As PNG. 0, or -1 after a line on standard error. */
int writePicture(const Picture *picture, const char *path);

#endif
