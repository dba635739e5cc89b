/* Video analytics library: everything an application needs, for C and C++. */
#ifndef ZQYRA_KMT_H
#define ZQYRA_KMT_H

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Colour spaces of pictures. Samples have 8 bits where nothing else is said. */
typedef enum {
  ZQYRA_COLORSPACE_I420 = 0, /* planes Y, U, V; chroma half width, half height */
  ZQYRA_COLORSPACE_I422 = 1, /* planes Y, U, V; chroma half width */
  ZQYRA_COLORSPACE_GRAY = 3,
  ZQYRA_COLORSPACE_I444 = 7,  /* planes Y, U, V of full size */
  ZQYRA_COLORSPACE_RGB24 = 8, /* bytes R, G, B */
  ZQYRA_COLORSPACE_NV12 = 12, /* plane Y, then U and V in turn; chroma half width, half height */
  ZQYRA_COLORSPACE_ARGB = 14,
  ZQYRA_COLORSPACE_NV21 = 15,   /* as NV12, but V first */
  ZQYRA_COLORSPACE_RGB24P = 16, /* planes R, G, B */
  ZQYRA_COLORSPACE_BGR24 = 17,  /* bytes B, G, R */
  ZQYRA_COLORSPACE_BGR24P = 18, /* planes B, G, R */
  ZQYRA_COLORSPACE_YUYV = 20,   /* bytes Y, U, Y, V for two pixels */
  ZQYRA_COLORSPACE_RGBA = 21,
  ZQYRA_COLORSPACE_ABGR = 22,
  ZQYRA_COLORSPACE_BGRA = 23,
  ZQYRA_COLORSPACE_GRAY16 = 25,     /* 16 bits a sample */
  ZQYRA_COLORSPACE_YUV4X2 = 27,     /* planes Y, U, V; chroma quarter width, half height */
  ZQYRA_COLORSPACE_YUV411 = 28,     /* planes Y, U, V; chroma quarter width */
  ZQYRA_COLORSPACE_YUV440 = 39,     /* planes Y, U, V; chroma half height */
  ZQYRA_COLORSPACE_GBRP = 74,       /* planes G, B, R */
  ZQYRA_COLORSPACE_DESCRIBED = 189, /* version-2 pictures: as their descriptor says */
  ZQYRA_COLORSPACE_NR = 190
} zqyra_colorspace_e;

typedef struct zqyra_point_tag {
  int16_t x;
  int16_t y;
} zqyra_point_tag;

/* Both corners belong to the rectangle. */
typedef struct zqyra_rect_tag {
  zqyra_point_tag ul; /* upper left */
  zqyra_point_tag lr; /* lower right */
} zqyra_rect_tag;

/* The first 36 bytes of both picture records. */
typedef struct zqyra_image_info_tag {
  uint32_t width;  /* 1 to 65536 pixels */
  uint32_t height; /* 1 to 65536 rows */
  uint32_t stride; /* bytes from one row of the first plane to the next */
  uint32_t channels;
  uint32_t color_space; /* zqyra_colorspace_e */
  uint32_t uv_stride;   /* bytes from one chroma row to the next; 0: follows from stride */
  uint32_t camera_id;
  uint32_t reserved;
  int16_t start_x; /* upper left corner of the picture's region in its planes */
  int16_t start_y;
} zqyra_image_info_tag;

typedef struct zqyra_pic_addr_tag {
  void *addr1;
  void *addr2;
  void *addr3;
} zqyra_pic_addr_tag;

/* Picture, version 1. Frames with both kinds of addresses arrive coherent: whoever wrote one, with a device or with the
   CPU, has flushed the CPU's cache for its bytes before handing it over. */
typedef struct zqyra_pic_tag {
  zqyra_image_info_tag image_info;
  uint32_t index;
  zqyra_pic_addr_tag buffer_addr1; /* CPU addresses of the planes */
  zqyra_pic_addr_tag buffer_addr2; /* physical addresses of the planes */
  uint32_t timestamp_low;
  uint32_t timestamp_hight;
  void *private_data;
} zqyra_pic_tag;

/* One component of a described picture: width / sampling_ratio_w columns, height / sampling_ratio_h rows. */
typedef struct zqyra_pic_comp_info_tag {
  uint32_t sampling_ratio_w;
  uint32_t sampling_ratio_h;
  uint32_t stride; /* bytes */
  uint32_t reserved[13];
} zqyra_pic_comp_info_tag;

/* Planes of a picture of ZQYRA_COLORSPACE_DESCRIBED. Component i lies at buffer_addr1[i]. */
typedef struct zqyra_pic_desc {
  char magic[4]; /* "ZQIV" */
  int32_t component_num;
  uint32_t format; /* 1: YUV */
  uint32_t reserved;
  zqyra_pic_comp_info_tag comp_info[4];
} zqyra_pic_desc;

struct zqyra_kmt_per_frame_cfg_t;

/* Picture, version 2. Reserved bytes are 0. */
typedef struct zqvis_pic_v2_tag {
  zqyra_image_info_tag image_info;
  uint32_t timestamp_low;
  uint32_t timestamp_hight;
  uint32_t fps;
  int8_t light;
  uint8_t image_type;
  uint8_t reserved1[2];
  zqyra_rect_tag crop;
  uint8_t reserved2[4];
  const zqyra_pic_desc *desc;             /* read for ZQYRA_COLORSPACE_DESCRIBED only */
  const struct zqvis_pic_v2_tag *pic_ext; /* the same frame as an image of another type, or null */
  uint8_t reserved3[48];
  void *buffer_addr1[4]; /* CPU addresses of the planes */
  uint8_t reserved4[36];
  uint32_t buffer_size1[4]; /* bytes of each CPU plane */
  uint8_t reserved5[44];
  void *buffer_addr2[4]; /* physical addresses of the planes */
  uint8_t reserved6[36];
  uint32_t buffer_size2[4]; /* bytes of each physical plane */
  uint8_t reserved7[52];
  void *private_data;
  const struct zqyra_kmt_per_frame_cfg_t *per_frame_cfg; /* or null */
  uint32_t size;                                         /* 536 */
  uint32_t index;
  uint8_t reserved8[120];
} zqvis_pic_v2_tag;

#ifdef __cplusplus
}

static_assert(sizeof(zqyra_rect_tag) == 8);
static_assert(sizeof(zqyra_image_info_tag) == 36);

static_assert(sizeof(zqyra_pic_tag) == 104);
static_assert(offsetof(zqyra_pic_tag, index) == 36);
static_assert(offsetof(zqyra_pic_tag, buffer_addr1) == 40);
static_assert(offsetof(zqyra_pic_tag, buffer_addr2) == 64);
static_assert(offsetof(zqyra_pic_tag, timestamp_low) == 88);
static_assert(offsetof(zqyra_pic_tag, private_data) == 96);

static_assert(offsetof(zqyra_pic_desc, comp_info) == 16);
static_assert(sizeof(zqyra_pic_comp_info_tag) == 64);

static_assert(sizeof(zqvis_pic_v2_tag) == 536);
static_assert(offsetof(zqvis_pic_v2_tag, timestamp_low) == 36);
static_assert(offsetof(zqvis_pic_v2_tag, light) == 48);
static_assert(offsetof(zqvis_pic_v2_tag, crop) == 52);
static_assert(offsetof(zqvis_pic_v2_tag, desc) == 64);
static_assert(offsetof(zqvis_pic_v2_tag, pic_ext) == 72);
static_assert(offsetof(zqvis_pic_v2_tag, buffer_addr1) == 128);
static_assert(offsetof(zqvis_pic_v2_tag, buffer_size1) == 196);
static_assert(offsetof(zqvis_pic_v2_tag, buffer_addr2) == 256);
static_assert(offsetof(zqvis_pic_v2_tag, buffer_size2) == 324);
static_assert(offsetof(zqvis_pic_v2_tag, private_data) == 392);
static_assert(offsetof(zqvis_pic_v2_tag, per_frame_cfg) == 400);
static_assert(offsetof(zqvis_pic_v2_tag, size) == 408);
static_assert(offsetof(zqvis_pic_v2_tag, index) == 412);
#endif

#endif
