/*
 * Decodes a picture file into RGB samples, derives from them the NV12 copy that goes to the
 * library, draws lines into the RGB samples and saves those as PNG. The two buffers have separate
 * owners: the RGB samples stay with the Picture until freePicture, the NV12 copy goes to the
 * caller. Drawing thus leaves the NV12 copy as it was.
 */
#include "picture.h"

#include <stdio.h>
#include <stdlib.h>

#define STB_IMAGE_IMPLEMENTATION
#define STBI_ONLY_JPEG
#define STBI_ONLY_PNG
#define STBI_NO_LINEAR
/* Keeps sizes within an int: 3 * 16384 * 16384 is 805306368 bytes. */
#define STBI_MAX_DIMENSIONS 16384
#include <stb/stb_image.h>
#define STB_IMAGE_WRITE_IMPLEMENTATION
#include <stb/stb_image_write.h>

static uint8_t *pixelAt(const Picture *picture, int x, int y) {
  return picture->rgb + (size_t)y * picture->stride + 3 * x;
}

/* BT.601 in the range of video, as cameras deliver it. Each chroma sample is that of the mean of its four pixels. */
static void convertToNv12(const Picture *picture, uint8_t *luma) {
  uint8_t *chroma = luma + (size_t)picture->width * picture->height;
  for (int y = 0; y < picture->height; y += 2) {
    for (int x = 0; x < picture->width; x += 2) {
      /* Sums of four pixels, hence the divisor 1024 for weights out of 256. Pure blue gives Cb
         (112 * 1020 + 131584) / 1024 = 240. */
      int r = 0, g = 0, b = 0;
      for (int i = 0; i < 4; ++i) {
        const int column = x + i % 2, row = y + i / 2;
        const uint8_t *const p = pixelAt(picture, column, row);
        luma[(size_t)row * picture->width + column] = (66 * p[0] + 129 * p[1] + 25 * p[2] + 128) / 256 + 16;
        r += p[0], g += p[1], b += p[2];
      }
      *chroma++ = (112 * b - 74 * g - 38 * r + 128 * 1024 + 512) / 1024;
      *chroma++ = (112 * r - 94 * g - 18 * b + 128 * 1024 + 512) / 1024;
    }
  }
}

uint8_t *readPicture(Picture *picture, const char *path) {
  int width = 0, height = 0;
  /* Rounding down leaves the rows where they are: a file 5 pixels wide gets width 4, but stride
     15. */
  uint8_t *const rgb = stbi_load(path, &width, &height, NULL, 3);
  *picture = (Picture){width & ~1, height & ~1, 3 * width, rgb};
  const size_t pixels = (size_t)picture->width * picture->height;
  uint8_t *const nv12 = rgb && pixels > 0 ? malloc(pixels * 3 / 2) : NULL;
  if (!nv12) {
    fprintf(stderr, "camera: cannot read %s: %s\n", path,
            !rgb     ? stbi_failure_reason()
            : pixels ? "no memory"
                     : "too small");
    freePicture(picture);
    return NULL;
  }
  convertToNv12(picture, nv12);
  return nv12;
}

void freePicture(Picture *picture) {
  stbi_image_free(picture->rgb);
  picture->rgb = NULL;
}

static void drawDot(Picture *picture, int centreX, int centreY, uint32_t colour) {
  /* 1920 x 1080 gives 2, a dot of 5 x 5 pixels; sides that sum to less than 1500 give one pixel. */
  const int radius = (picture->width + picture->height) / 1500;
  for (int y = centreY - radius; y <= centreY + radius; ++y) {
    for (int x = centreX - radius; x <= centreX + radius; ++x) {
      if (x < 0 || x >= picture->width || y < 0 || y >= picture->height) continue;
      for (int c = 0; c < 3; ++c) pixelAt(picture, x, y)[c] = colour >> (16 - 8 * c);
    }
  }
}

void drawPolygon(Picture *picture, const zqyra_point_tag *points, int count, uint32_t colour) {
  for (int i = 0; i < count; ++i) {
    const zqyra_point_tag from = points[i], to = points[(i + 1) % count];
    /* Coincident points give no steps, so nothing is divided by zero. An edge omits its end point,
       where the next one starts. */
    const int dx = to.x - from.x, dy = to.y - from.y, steps = abs(dx) + abs(dy);
    for (int step = 0; step < steps; ++step) {
      drawDot(picture, from.x + dx * step / steps, from.y + dy * step / steps, colour);
    }
  }
}

int writePicture(const Picture *picture, const char *path) {
  if (stbi_write_png(path, picture->width, picture->height, 3, picture->rgb, picture->stride)) return 0;
  fprintf(stderr, "camera: cannot write %s\n", path);
  return -1;
}
