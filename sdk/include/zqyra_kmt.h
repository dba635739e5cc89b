/* Video analytics library: everything an application needs, for C and C++.
 *
 * The calls, in order:
 *
 *   ZQYRA_KMT_SetCfgFile(path);                  or caps.cfg_file, or the environment variable YRA_CFG_FILE
 *   ZQYRA_KMT_Init();
 *   ZQYRA_KMT_GetCap(&caps);                     then choose one schedule_mode, source_mode and pipeline_type
 *   ZQYRA_KMT_CreateHandle(&h, &caps);
 *   h->RegReleaseImageCallBack(h, &release);     and RegProcessDoneCallBack in asynchronous mode
 *   h->common_itf.UpdateAlgorithmInfo(&h->common_itf, &init.head);   a zqyra_kmt_init_t: loads the model
 *   h->ProcessImageMulti(h, n, pictures, &results);                  again and again
 *   h->common_itf.DestoryHandle(&h->common_itf);
 *   ZQYRA_KMT_UnInit();
 *
 * Zero every record before you fill it. What you pass stays yours and is not used after the call has returned, but for
 * the planes of a picture: those are the library's until the release-image callback names the picture. */
#ifndef ZQYRA_KMT_H
#define ZQYRA_KMT_H

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

#define ZQYRA_KMT_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

/* What every function answers. */
typedef enum {
  ZQYRA_KMT_OK = 0,
  ZQYRA_KMT_ERR_FAILED = -1, /* also: no memory */
  ZQYRA_KMT_ERR_PARAM = -2,
  ZQYRA_KMT_ERR_UNSUPPORTED = -7,
  ZQYRA_KMT_ERR_NO_CHANNEL = -15, /* the camera is unknown, or max_channel_nr others are known */
  /* SetEnable and UpdateRuleInfo: no initialisation set has succeeded. UpdateRuleInfo also answers it for a new camera
     when max_channel_nr others are known. */
  ZQYRA_KMT_ERR_NOT_CREATED = -91,
  ZQYRA_KMT_ERR_NOT_READY = -100, /* ProcessImageMulti: no initialisation set has succeeded */
  ZQYRA_KMT_ERR_NO_RESULT = -107,
  ZQYRA_KMT_ERR_DISABLED = -2003 /* SetEnable(0) holds */
} zqyra_opu_status;

/* ---- Pictures ---------------------------------------------------------------------------------------------------- */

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
  int16_t start_x; /* both 0 to 256, and without effect: a frame begins at the addresses of its planes */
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

/* Picture, version 2. Reserved bytes are 0.

   Its type follows from light and image_type: light 0 with image_type 3 is type 1, light 0 with image_type 2 is type 2,
   light 1 with image_type 1 is type 3, and all others are type 0. A detector searches only pictures of its own type,
   and other frames come out without objects, unless their pic_ext is of that type and "alg_scene_sub_func" is 16. The
   detector's type is 0 unless the configuration or an image-type set changes it. */
typedef struct zqvis_pic_v2_tag {
  zqyra_image_info_tag image_info;
  uint32_t timestamp_low;
  uint32_t timestamp_hight;
  uint32_t fps;
  int8_t light;
  uint8_t image_type;
  uint8_t reserved1[2];
  zqyra_rect_tag crop; /* without effect */
  uint8_t reserved2[4];
  const zqyra_pic_desc *desc;             /* read for ZQYRA_COLORSPACE_DESCRIBED only */
  const struct zqvis_pic_v2_tag *pic_ext; /* the same frame as an image of another type, or null */
  uint8_t reserved3[48];
  void *buffer_addr1[4]; /* CPU addresses of the planes */
  uint8_t reserved4[36];
  uint32_t buffer_size1[4]; /* without effect, as is buffer_size2: the planes hold what height and strides tell */
  uint8_t reserved5[44];
  void *buffer_addr2[4]; /* physical addresses of the planes: of all or of none */
  uint8_t reserved6[36];
  uint32_t buffer_size2[4];
  uint8_t reserved7[52];
  void *private_data;                                    /* yours: it comes back with the picture and its result */
  const struct zqyra_kmt_per_frame_cfg_t *per_frame_cfg; /* or null */
  uint32_t size;                                         /* 536 */
  uint32_t index;                                        /* the frame's number in its camera */
  uint8_t reserved8[120];
} zqvis_pic_v2_tag;

/* ---- Regions and rules ------------------------------------------------------------------------------------------- */

/* With support_rel_coordinate, coordinates run from 0 to this on both axes, whatever the picture's size. */
#define ZQYRA_KMT_GRID 1024
#define ZQYRA_KMT_MAX_POLYGON_POINTS 30
#define ZQYRA_KMT_MAX_POLYGONS 10
#define ZQYRA_KMT_MAX_RULE_FUNCS 8

typedef struct zqyra_kmt_polygon_t {
  int32_t point_num;
  zqyra_point_tag points[ZQYRA_KMT_MAX_POLYGON_POINTS];
} zqyra_kmt_polygon_t;

typedef struct zqyra_kmt_region_list_t {
  int32_t polygon_num;
  zqyra_kmt_polygon_t polygons[ZQYRA_KMT_MAX_POLYGONS];
} zqyra_kmt_region_list_t;

typedef enum {
  ZQYRA_KMT_RULE_LINE = 0,   /* zqyra_kmt_rule_shape_t */
  ZQYRA_KMT_RULE_REGION = 1, /* zqyra_kmt_rule_shape_t */
  ZQYRA_KMT_RULE_FENCE = 3,  /* zqyra_kmt_rule_fence_t */
  ZQYRA_KMT_RULE_OTHER = 8   /* UpdateRuleInfo only; handed on unread */
} zqyra_kmt_rule_base_e;

typedef struct zqyra_kmt_rule_shape_t {
  uint32_t byte_size;
  zqyra_kmt_polygon_t shape;
  uint8_t reserved[32];
} zqyra_kmt_rule_shape_t;

typedef struct zqyra_kmt_rule_fence_t {
  uint32_t byte_size;
  zqyra_kmt_polygon_t aboveline;
  zqyra_kmt_polygon_t belowline;
  uint8_t reserved[16];
} zqyra_kmt_rule_fence_t;

/* The start of a rule's function information, which has up to 512 bytes. */
typedef struct zqyra_kmt_rule_func_t {
  int32_t function_info_size;
  uint32_t func_type; /* 0x1xxxx */
  uint32_t reserved[2];
  uint32_t direction;
  uint32_t count; /* of cars in 0x10060, of entries in 0x10097 */
  void *entries;  /* 0x10097: 256 bytes each */
} zqyra_kmt_rule_func_t;

typedef struct zqyra_kmt_rule_t {
  uint32_t byte_size; /* 224 */
  uint32_t rule_id;
  uint32_t base_info_type; /* zqyra_kmt_rule_base_e */
  uint32_t value;          /* this and the extras are the algorithm's */
  void *base_info;
  int32_t function_num;
  zqyra_kmt_rule_func_t *function_info_ptr[ZQYRA_KMT_MAX_RULE_FUNCS];
  uint32_t extra1;
  uint32_t camera_id;
  uint32_t extra2;
  void *extra_ptr;
  uint8_t reserved[104];
} zqyra_kmt_rule_t;

/* ---- Results ----------------------------------------------------------------------------------------------------- */

#define ZQYRA_KMT_MAX_OBJ_ATTRS 16
#define ZQYRA_KMT_MAX_ALERT_OBJS 10
#define ZQYRA_KMT_MAX_ALERT_EXT_OBJS 128

/* The kinds of attribute and their records. Every detected object has one of the five base attributes first. */
typedef enum {
  ZQYRA_KMT_ATTR_FEATURE = 44,       /* zqyra_kmt_attr_feature_t */
  ZQYRA_KMT_ATTR_QBIC = 46,          /* zqyra_kmt_attr_qbic_t */
  ZQYRA_KMT_ATTR_PLATE = 53,         /* zqyra_kmt_attr_plate_t */
  ZQYRA_KMT_ATTR_BASE_TYPE2 = 58,    /* zqyra_kmt_attr_base_t of object type 2 */
  ZQYRA_KMT_ATTR_BASE_TYPE1 = 59,    /* zqyra_kmt_attr_base_t of object type 1 */
  ZQYRA_KMT_ATTR_BASE_TYPE17 = 61,   /* zqyra_kmt_attr_base_t of object type 17 */
  ZQYRA_KMT_ATTR_MEASURE = 66,       /* zqyra_kmt_attr_measure_t */
  ZQYRA_KMT_ATTR_BASE_TYPE8 = 90,    /* zqyra_kmt_attr_base_short_t of object type 8 */
  ZQYRA_KMT_ATTR_TEXT = 91,          /* zqyra_kmt_attr_text_t */
  ZQYRA_KMT_ATTR_BASE_OTHER = 104,   /* zqyra_kmt_attr_base_other_t of all other types */
  ZQYRA_KMT_ATTR_CUSTOM = 112,       /* zqyra_kmt_attr_custom_t */
  ZQYRA_KMT_ATTR_RV_FUSION = 135,    /* zqyra_kmt_attr_rv_fusion_t */
  ZQYRA_KMT_ATTR_TRAJECTORY = 137,   /* zqyra_kmt_attr_trajectory_t */
  ZQYRA_KMT_ATTR_INSTANCE_SEG = 141, /* zqyra_kmt_attr_instance_seg_t: the object's outline */
  ZQYRA_KMT_ATTR_ALARM_FILTER = 171, /* zqyra_kmt_attr_alarm_filter_t */
  ZQYRA_KMT_ATTR_SHIP_CARGO = 190,   /* zqyra_kmt_attr_cargo_t */
  ZQYRA_KMT_ATTR_VEHICLE_CARGO = 196 /* zqyra_kmt_attr_cargo_t */
} zqyra_kmt_attr_type_e;

/* The start of every attribute and of every entry of the scene information. */
typedef struct zqyra_kmt_attr_t {
  uint32_t size;
  uint32_t type;
} zqyra_kmt_attr_t;

/* Of a detected object, state is 0, in_out is 1, and move is 1 when it lies outside its regions and was kept. */
typedef struct zqyra_kmt_attr_base_t {
  zqyra_kmt_attr_t head;
  uint32_t reserved1[2];
  zqyra_rect_tag rect;
  uint32_t state;
  uint32_t move;
  uint32_t valid;        /* 1 */
  uint32_t in_out_type1; /* of object type 1 */
  uint32_t in_out;       /* of the types 2 and 17 */
  uint8_t reserved2[84];
} zqyra_kmt_attr_base_t;

typedef struct zqyra_kmt_attr_base_short_t {
  zqyra_kmt_attr_t head;
  zqyra_rect_tag rect;
  uint32_t state;
  uint32_t move;
  uint32_t valid;
  uint8_t reserved[100];
} zqyra_kmt_attr_base_short_t;

typedef struct zqyra_kmt_attr_base_other_t {
  zqyra_kmt_attr_t head;
  uint32_t state;
  uint32_t move;
  uint32_t in_out; /* of objects of the scene analysis only */
  uint8_t reserved[108];
} zqyra_kmt_attr_base_other_t;

/* With "output_instanceSegInfo" 1. Rectangle and points are in the coordinates of the object's rectangle. An outline is
   a rough one, of about ten points. */
typedef struct zqyra_kmt_attr_instance_seg_t {
  zqyra_kmt_attr_t head;
  zqyra_rect_tag rect;
  int32_t type; /* as the model numbers it */
  int32_t sub_type;
  int32_t score; /* percent */
  uint32_t reserved1[3];
  zqyra_kmt_polygon_t *polygon;
  uint32_t reserved2[2];
  uint32_t extra;
  uint8_t reserved3[68];
} zqyra_kmt_attr_instance_seg_t;

/* The attributes from here on come from algorithms beyond the detector. */
typedef struct zqyra_kmt_attr_custom_t {
  zqyra_kmt_attr_t head;
  int8_t light;
  uint8_t image_type;
  uint8_t reserved[118];
} zqyra_kmt_attr_custom_t;

typedef struct zqyra_kmt_plate_t {
  uint8_t block[16];
  uint8_t text[64];
  uint8_t codes[3];
  uint8_t reserved;
  uint8_t extra[8];
  uint32_t words[3];
  zqyra_rect_tag rect;
} zqyra_kmt_plate_t;

typedef struct zqyra_kmt_attr_plate_t {
  zqyra_kmt_attr_t head;
  zqyra_kmt_plate_t plate;
  uint8_t reserved[72];
} zqyra_kmt_attr_plate_t;

typedef struct zqyra_kmt_attr_rv_fusion_t {
  zqyra_kmt_attr_t head;
  uint32_t words[8];
  uint8_t reserved[216];
} zqyra_kmt_attr_rv_fusion_t;

typedef struct zqyra_kmt_attr_text_t {
  zqyra_kmt_attr_t head;
  uint32_t score;
  uint32_t text_size; /* bytes */
  uint32_t words[2];
  uint16_t *text; /* room for 64 characters */
  uint8_t reserved[224];
} zqyra_kmt_attr_text_t;

typedef struct zqyra_kmt_attr_measure_t {
  zqyra_kmt_attr_t head;
  uint32_t values[4];
  uint32_t obj_id;
  uint8_t reserved[100];
} zqyra_kmt_attr_measure_t;

typedef struct zqyra_kmt_attr_feature_t {
  zqyra_kmt_attr_t head;
  uint32_t obj_type;
  uint32_t sub_type;
  void *feature;
  uint32_t feature_size; /* bytes */
  void *description;     /* 16 bytes */
  zqyra_rect_tag rect;
  uint8_t reserved[80];
} zqyra_kmt_attr_feature_t;

typedef struct zqyra_kmt_qbic_result_t {
  uint32_t byte_size;
  int32_t entry_num;
  void *entries; /* 64 bytes each */
  uint8_t reserved[48];
} zqyra_kmt_qbic_result_t;

typedef struct zqyra_kmt_attr_qbic_t {
  zqyra_kmt_attr_t head;
  zqyra_kmt_qbic_result_t *result;
} zqyra_kmt_attr_qbic_t;

typedef struct zqyra_kmt_wide_point_t {
  int32_t x;
  int32_t y;
} zqyra_kmt_wide_point_t;

typedef struct zqyra_kmt_attr_trajectory_t {
  zqyra_kmt_attr_t head;
  zqyra_point_tag *center_point;
  zqyra_kmt_wide_point_t *size;
  uint32_t point_num;
  uint8_t reserved[100];
} zqyra_kmt_attr_trajectory_t;

typedef struct zqyra_kmt_attr_alarm_filter_t {
  zqyra_kmt_attr_t head;
  int32_t status;
  float similarity;
  uint32_t db_id;
  uint32_t id;
  int32_t obj_type;
  int32_t sub_type;
  uint8_t reserved[96];
} zqyra_kmt_attr_alarm_filter_t;

typedef struct zqyra_kmt_attr_cargo_t {
  zqyra_kmt_attr_t head;
  int32_t state;
  uint8_t reserved[116];
} zqyra_kmt_attr_cargo_t;

typedef struct zqyra_kmt_obj_info_t {
  uint32_t size;       /* 216 */
  uint32_t obj_id;     /* of a detection: its number in the frame */
  zqyra_rect_tag rect; /* on the grid with support_rel_coordinate, else in pixels */
  uint32_t type;
  uint32_t state; /* of a track: 1 to 4; else 0 */
  int32_t conf;   /* percent */
  uint32_t sub_type;
  uint32_t reserved[13];
  uint32_t attr_num;
  zqyra_kmt_attr_t *attr_data[ZQYRA_KMT_MAX_OBJ_ATTRS]; /* type is a zqyra_kmt_attr_type_e */
} zqyra_kmt_obj_info_t;

/* With "alert_obj_policy" 0 an alert has one object, in obj_info; with 1 it has all of its objects in obj_info_ext. */
typedef struct zqyra_kmt_alert_info_t {
  uint32_t size;
  uint32_t index;
  uint32_t obj_nr;
  zqyra_kmt_obj_info_t *obj_info[ZQYRA_KMT_MAX_ALERT_OBJS];
  zqyra_kmt_rule_t *rule_info;
  uint32_t function_num;
  zqyra_kmt_rule_func_t *function_info_ptr[ZQYRA_KMT_MAX_RULE_FUNCS];
  uint32_t extra[2];
  uint32_t obj_nr_ext;
  zqyra_kmt_obj_info_t **obj_info_ext;
  uint8_t reserved[112];
} zqyra_kmt_alert_info_t;

typedef enum {
  ZQYRA_KMT_SCENE_HEAT_MAP = 1,       /* zqyra_kmt_heat_map_t */
  ZQYRA_KMT_SCENE_MOVING_OBJECTS = 49 /* zqyra_kmt_scene_objects_t */
} zqyra_kmt_scene_type_e;

typedef struct zqyra_kmt_heat_map_t {
  zqyra_kmt_attr_t head;
  uint32_t width;
  uint32_t height;
  uint8_t *map;
  uint8_t reserved[104];
} zqyra_kmt_heat_map_t;

typedef struct zqyra_kmt_scene_objects_t {
  zqyra_kmt_attr_t head;
  zqyra_kmt_obj_info_t *obj_ptr;
  uint32_t obj_num;
  uint8_t reserved[108];
} zqyra_kmt_scene_objects_t;

typedef struct zqyra_kmt_scene_info_t {
  uint32_t size;
  uint32_t entry_num;
  zqyra_kmt_attr_t *entries[15]; /* type is a zqyra_kmt_scene_type_e */
} zqyra_kmt_scene_info_t;

/* What was found in one frame. It is the library's: read it and all it points to until it is released. A frame that
   could not be processed has a result too, without objects; the log tells why. */
typedef struct zqyra_kmt_result_t {
  uint32_t size; /* 176 */
  uint32_t reserved1[3];
  uint32_t alert_num;
  zqyra_kmt_alert_info_t *alert_info_ptr;
  uint32_t obj_num;
  zqyra_kmt_obj_info_t *obj_ptr;
  uint32_t camera_id;
  uint32_t frame_id;     /* the picture's index */
  zqvis_pic_v2_tag *pic; /* the library's copy, but per_frame_cfg is your own record and may be gone */
  uint32_t timestamp_low;
  uint32_t timestamp_hight;
  uint32_t reserved2[2];
  zqyra_kmt_scene_info_t *scene_info_ptr; /* or null */
  uint8_t reserved3[88];
  uint32_t ext_obj_num; /* the objects that the alerts share with "alert_obj_policy" 1 */
  zqyra_kmt_obj_info_t *ext_obj_ptr[ZQYRA_KMT_MAX_ALERT_EXT_OBJS];
} zqyra_kmt_result_t;

/* ---- Parameter sets ---------------------------------------------------------------------------------------------- */

/* The codes of UpdateAlgorithmInfo and their records. The detector is the one algorithm that the library has; the sets
   for the others are checked and have no effect. An unknown code is logged and answered with 0.

   A size-filter, scene, image-type or sensitivity set gives its camera_id one of the max_channel_nr places, also where
   it counts for all cameras, so name a camera of your own in it. */
typedef enum {
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT = 0x2000,                /* zqyra_kmt_init_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_SIZE_FILTER = 0x2001,         /* zqyra_kmt_size_filter_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_REGION_FILTER = 0x2002,       /* zqyra_kmt_region_filter_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ALG_SCENE = 0x2004,           /* zqyra_kmt_alg_scene_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ENABLE_CHANNEL = 0x2006,      /* zqyra_kmt_enable_channel_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_IMAGE_TYPE = 0x200C,          /* zqyra_kmt_image_type_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ALG_SENSITIVITY = 0x200D,     /* zqyra_kmt_sensitivity_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_FLUSH_ALG_CACHE = 0x200F,     /* zqyra_kmt_flush_cache_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_MULTIPLE_ALG_PARAMS = 0x201C, /* zqyra_kmt_multi_params_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_IMAGE_INFO = 0x201F,          /* zqyra_kmt_set_image_info_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_OBJ_CONVERT_FUNC = 0x2026,    /* zqyra_kmt_obj_convert_t */

  /* Accepted, and nothing is done. */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_CALIBRATE_HANDLE = 0x2007, /* 64 bytes */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_NO_OPERATION = 0x2010,     /* 64 bytes */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_FUNCTION_MASK = 0x2014,    /* 128 bytes */

  /* For other algorithms. */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_CALIBRATE = 0x2003,              /* zqyra_kmt_camera_block_t: a calibration */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_TEST_CALIBRATE = 0x2005,         /* zqyra_kmt_test_calibrate_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_HEATMAP_OUTPUT = 0x200A,         /* zqyra_kmt_heatmap_output_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ACTIVE_DB = 0x200E,              /* zqyra_kmt_active_db_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_QBIC_HANDLE = 0x2012,            /* zqyra_kmt_camera_block_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_REBUILD_BACKGROUND = 0x2015,     /* zqyra_kmt_rebuild_background_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_BASE_MAP_INFO = 0x2018,          /* zqyra_kmt_base_map_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_MAX_OBJECT_NUM = 0x201B,         /* zqyra_kmt_max_object_num_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_SOT_OBJ_ID = 0x201D,             /* zqyra_kmt_sot_obj_id_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_CALIBRATE_RECT = 0x2028,         /* zqyra_kmt_calibrate_rect_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_VERIFY_CALIBRATE_RECT = 0x2029,  /* zqyra_kmt_verify_calibrate_rect_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_RT_OBJ_IN_REGION = 0x2035,       /* zqyra_kmt_rt_obj_in_region_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_PRESET_INFO = 0x2038,            /* zqyra_kmt_preset_info_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_TRANS_DATA_CALLBACK = 0x2039,    /* zqyra_kmt_trans_data_cb_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_RV_FUSION = 0x2057,              /* zqyra_kmt_rv_fusion_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_ACCURATE_MODE = 0x2058,          /* zqyra_kmt_accurate_mode_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_SOLUTION_FUNC_CONF = 0x206A,     /* zqyra_kmt_solution_func_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_FEATURE_EXTRACT_HANDLE = 0x206C, /* zqyra_kmt_camera_block_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_CAMERA_PARAM = 0x3006,           /* zqyra_kmt_camera_block_t */
  ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_MEASURE_CAL_PARAM = 0x3007       /* zqyra_kmt_camera_block_t */
} zqyra_kmt_algorithm_type_e;

/* The start of every parameter set. */
typedef struct zqyra_kmt_algorithm_t {
  uint32_t byte_size; /* of the whole set: its sizeof */
  uint32_t AlgType;   /* zqyra_kmt_algorithm_type_e */
} zqyra_kmt_algorithm_t;

typedef enum {
  ZQYRA_KMT_MAX_NUM_OBJECTS = 0,
  ZQYRA_KMT_MAX_NUM_BODIES = 1,
  ZQYRA_KMT_MAX_NUM_FACES = 6
} zqyra_kmt_max_num_kind_e;

typedef struct zqyra_kmt_max_num_t {
  uint32_t byte_size;
  uint32_t kind;    /* zqyra_kmt_max_num_kind_e */
  uint32_t max_num; /* of a frame: 1 to 100 */
  uint8_t reserved[52];
} zqyra_kmt_max_num_t;

typedef struct zqyra_kmt_filter_info_t {
  uint8_t reserved1[400];
  uint32_t value;
  uint8_t reserved2[108];
} zqyra_kmt_filter_info_t;

/* The first set of a handle: starts the chip, builds the pipeline and loads the model. All but the head may be 0. One
   that fails can be repeated; after one that succeeded, further ones change nothing. */
typedef struct zqyra_kmt_init_t {
  zqyra_kmt_algorithm_t head;
  const zqyra_kmt_filter_info_t *filter_info;
  uint8_t reserved1[8];
  const zqyra_kmt_max_num_t *max_obj_num; /* without it: 100 objects */
  int32_t max_obj_num_nr;                 /* 0 to 213 */
  const char *path_prefix;                /* folder of the configuration's model and platform files */
  uint8_t reserved2[80];
} zqyra_kmt_init_t;

#define ZQYRA_KMT_MAX_SIZE_FILTERS 10

/* The sizes that an object may have, always on the grid. */
typedef struct zqyra_kmt_size_range_t {
  uint32_t byte_size;
  int32_t min_width;
  int32_t max_width;
  int32_t min_height;
  int32_t max_height;
  int32_t off; /* other than 0: the range is ignored */
  uint8_t reserved[104];
} zqyra_kmt_size_range_t;

/* An object of the camera is reported when it fits a range; one range with off 1 takes the filter away. The detector
   holds one such set: another camera's replaces it, and the end of its camera doesn't. It goes with the detector, which
   is made anew at every scene set and for another image type. With an odd "runmode" it also goes with the camera, and
   when the pictures' width or colour space changes, or their light with "image_type_update_channel" 1. */
typedef struct zqyra_kmt_size_filter_t {
  zqyra_kmt_algorithm_t head;
  const zqyra_kmt_size_range_t *bbox_filter;
  uint32_t num; /* 1 to 10 */
  int32_t camera_id;
  uint8_t reserved[104];
} zqyra_kmt_size_filter_t;

/* An object of the camera is reported when its centre lies in a detect region, if there is any, and in no mask region.
   Points are on the grid with support_rel_coordinate, else in pixels. A camera holds six filters of different types.
   With an odd "runmode" all are reported, and the base attribute's move marks the others, unless "saveOutRegionObj"
   is 0. */
typedef struct zqyra_kmt_region_filter_t {
  zqyra_kmt_algorithm_t head;
  zqyra_kmt_region_list_t *region_detect; /* or null */
  zqyra_kmt_region_list_t *region_mask;   /* or null */
  uint32_t camera_id;
  uint32_t reserved1[3];
  uint32_t filter_type; /* the type of the objects that it is for; 0: all, and it replaces the camera's other filters */
  uint8_t reserved2[84];
} zqyra_kmt_region_filter_t;

/* Restarts the detector for another scene, for all cameras. */
typedef struct zqyra_kmt_alg_scene_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  int32_t scene;
  int32_t sub_scene;
  uint8_t reserved[108];
} zqyra_kmt_alg_scene_t;

/* Frees a camera's place and forgets its region filters and image information. Its results of the last synchronous call
   are released, and that call's list closes up, so no other thread may be reading it. For the camera's other frames the
   call waits up to 10 seconds, until their results are released, and then fails with the camera kept. */
typedef struct zqyra_kmt_enable_channel_t {
  zqyra_kmt_algorithm_t head;
  uint32_t reserved1;
  int32_t camera_id;
  uint32_t disable; /* 1; anything else does nothing */
  uint8_t reserved2[108];
} zqyra_kmt_enable_channel_t;

/* Restarts the detector for another image type, for all cameras. Frames in flight come out without objects. */
typedef struct zqyra_kmt_image_type_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  int32_t image_type; /* 0 to 3, a type as told at zqvis_pic_v2_tag; not the picture's field image_type */
  uint8_t reserved[112];
} zqyra_kmt_image_type_t;

/* The detector takes it at its next restart. */
typedef struct zqyra_kmt_sensitivity_t {
  zqyra_kmt_algorithm_t head;
  uint32_t value; /* 0 to 100 */
  int32_t camera_id;
  uint8_t reserved[112];
} zqyra_kmt_sensitivity_t;

typedef struct zqyra_kmt_flush_cache_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  uint32_t option; /* 0, or a value with bit 1 */
  uint8_t reserved[48];
} zqyra_kmt_flush_cache_t;

typedef enum {
  ZQYRA_KMT_PARAM_SENSITIVITY = 1,   /* int32_t */
  ZQYRA_KMT_PARAM_DETECT_REGION = 3, /* zqyra_kmt_region_filter_t */
  ZQYRA_KMT_PARAM_CAMERA_INFO = 5,   /* zqyra_kmt_camera_info_t */
  ZQYRA_KMT_PARAM_DETECT_ORDER = 8   /* zqyra_kmt_detect_order_t */
} zqyra_kmt_param_type_e;

typedef struct zqyra_kmt_camera_info_t {
  uint32_t reserved[2];
  int32_t camera_id;
  int32_t camera_height;
} zqyra_kmt_camera_info_t;

typedef struct zqyra_kmt_detect_order_t {
  uint32_t byte_size;
  uint32_t value;
  void *rects;
  uint32_t rect_num;
} zqyra_kmt_detect_order_t;

typedef struct zqyra_kmt_alg_param_t {
  uint32_t reserved1[2];
  const char *alg_name; /* such as "ZQYRA_KMT_ALGID_OD_YRA_CNN" */
  void *param;
  uint32_t param_type; /* zqyra_kmt_param_type_e */
  uint8_t reserved2[100];
} zqyra_kmt_alg_param_t;

/* The set answers with the status of its last parameter; the log tells of the others. None of the four types has an
   effect on the detector: it ignores ZQYRA_KMT_PARAM_SENSITIVITY, and refuses the others. */
typedef struct zqyra_kmt_multi_params_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  int32_t param_num;
  const zqyra_kmt_alg_param_t *params;
  uint8_t reserved[104];
} zqyra_kmt_multi_params_t;

/* What a camera delivers; laid out like the start of a version-2 picture. */
typedef struct zqyra_kmt_image_info_t {
  zqyra_image_info_tag image_info;
  uint32_t timestamp_low;
  uint32_t timestamp_hight;
  uint32_t fps;
  int8_t light;
  uint8_t lens; /* the picture's image_type */
  uint8_t reserved[78];
} zqyra_kmt_image_info_t;

typedef struct zqyra_kmt_set_image_info_t {
  zqyra_kmt_algorithm_t head;
  const zqyra_kmt_image_info_t *pimage;
  uint8_t reserved[112];
} zqyra_kmt_set_image_info_t;

/* For any thread, until the last ZQYRA_KMT_UnInit. The context is not used. */
typedef uint32_t (*zqyra_kmt_obj_convert_fn)(void *context, uint32_t type);

/* Loads an object-type map for the whole process. When it can't, the call answers 0 and both functions are null. With
   the pro_app_type "KMT" and this file, app_to_alg turns 200 into 3, and alg_to_app turns 3 into 200:

     {"ObjTypeMap": [{"Key": 3, "Alias": [{"AppType": "KMT", "AppKey": 200}]}]} */
typedef struct zqyra_kmt_obj_convert_t {
  zqyra_kmt_algorithm_t head;
  const char *pro_app_type;
  const char *obj_map_file;
  zqyra_kmt_obj_convert_fn app_to_alg; /* out */
  zqyra_kmt_obj_convert_fn alg_to_app; /* out */
  uint8_t reserved[88];
} zqyra_kmt_obj_convert_t;

/* Hands an algorithm of the camera a block or a handle of its own kind. */
typedef struct zqyra_kmt_camera_block_t {
  zqyra_kmt_algorithm_t head;
  void *block;
  int32_t camera_id;
  uint8_t reserved[44];
} zqyra_kmt_camera_block_t;

/* The start of a calibration block. */
typedef struct zqyra_kmt_calibration_t {
  uint32_t byte_size;
  int32_t cali_nr;
  int32_t src_width;
  int32_t src_height;
} zqyra_kmt_calibration_t;

typedef struct zqyra_kmt_test_calibrate_t {
  zqyra_kmt_algorithm_t head;
  zqyra_point_tag start;
  zqyra_point_tag end;
  uint32_t test_type;
  uint32_t reserved1;
  int32_t camera_id;
  uint8_t reserved2[36];
} zqyra_kmt_test_calibrate_t;

typedef struct zqyra_kmt_heatmap_output_t {
  zqyra_kmt_algorithm_t head;
  int32_t skip;
  int32_t camera_id;
  uint32_t disable;
  uint8_t reserved[108];
} zqyra_kmt_heatmap_output_t;

typedef struct zqyra_kmt_active_db_t {
  zqyra_kmt_algorithm_t head;
  void *db_info;
  int32_t db_num;
  int32_t camera_id;
  uint8_t reserved[104];
} zqyra_kmt_active_db_t;

typedef struct zqyra_kmt_rebuild_background_t {
  zqyra_kmt_algorithm_t head;
  uint32_t reserved1;
  int32_t camera_id;
  uint8_t reserved2[112];
} zqyra_kmt_rebuild_background_t;

typedef struct zqyra_kmt_base_map_t {
  zqyra_kmt_algorithm_t head;
  const zqvis_pic_v2_tag *pic;
  uint8_t reserved[112];
} zqyra_kmt_base_map_t;

typedef struct zqyra_kmt_max_object_num_t {
  zqyra_kmt_algorithm_t head;
  uint32_t max_num;
  int32_t camera_id;
  uint64_t value;
  uint8_t reserved[104];
} zqyra_kmt_max_object_num_t;

typedef struct zqyra_kmt_sot_obj_id_t {
  zqyra_kmt_algorithm_t head;
  int32_t obj_id;
  int32_t camera_id;
  uint32_t enable;
  uint8_t reserved[108];
} zqyra_kmt_sot_obj_id_t;

typedef struct zqyra_kmt_calibrate_rect_t {
  zqyra_kmt_algorithm_t head;
  uint8_t values1[32];
  void *pcalibrate_rect;
  uint8_t values2[12];
  int32_t camera_id;
  uint8_t reserved[64];
} zqyra_kmt_calibrate_rect_t;

typedef struct zqyra_kmt_verify_calibrate_rect_t {
  zqyra_kmt_algorithm_t head;
  uint8_t values[24];
  int32_t camera_id;
  uint8_t reserved[28];
} zqyra_kmt_verify_calibrate_rect_t;

typedef struct zqyra_kmt_rt_obj_in_region_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  zqyra_kmt_polygon_t region;
  int32_t obj_type; /* out, as are limit and obj_num */
  int32_t limit;
  uint32_t reserved1[2];
  int32_t obj_num;
  uint8_t reserved2[100];
} zqyra_kmt_rt_obj_in_region_t;

typedef struct zqyra_kmt_preset_info_t {
  zqyra_kmt_algorithm_t head;
  uint32_t values[2];
  int32_t camera_id;
  uint8_t reserved[108];
} zqyra_kmt_preset_info_t;

typedef struct zqyra_kmt_trans_data_cb_t {
  zqyra_kmt_algorithm_t head;
  int (*callback)(void *context, void *data);
  void *context;
  int32_t camera_id;
  uint8_t reserved[36];
} zqyra_kmt_trans_data_cb_t;

typedef struct zqyra_kmt_rv_fusion_t {
  zqyra_kmt_algorithm_t head;
  int32_t camera_id;
  uint32_t command; /* 1, 3 or 4 */
  void *value;
  uint8_t reserved[40];
} zqyra_kmt_rv_fusion_t;

typedef struct zqyra_kmt_accurate_mode_t {
  zqyra_kmt_algorithm_t head;
  int32_t mode;
  int32_t camera_id;
  uint32_t value;
  uint8_t reserved[108];
} zqyra_kmt_accurate_mode_t;

typedef struct zqyra_kmt_solution_func_t {
  zqyra_kmt_algorithm_t head;
  int32_t solu_func; /* 0x1000 to 0x1FFF */
  int32_t func_type; /* 1 to 15 */
  int32_t enable;
  int32_t camera_id;
  uint8_t reserved[40];
} zqyra_kmt_solution_func_t;

/* ---- Messages that travel with one frame ------------------------------------------------------------------------- */

/* Bits of a function mask; the mask 0 switches nothing off. */
#define ZQYRA_KMT_FUNC_DETECTION (UINT64_C(1) << 0)
#define ZQYRA_KMT_FUNC_SCENE_ANALYSIS (UINT64_C(1) << 50)

typedef struct zqyra_kmt_func_info_t {
  uint32_t reserved[2];
  uint64_t func_mask;
} zqyra_kmt_func_info_t;

typedef struct zqyra_kmt_radar_obj_t {
  uint8_t data[128];
} zqyra_kmt_radar_obj_t;

typedef struct zqyra_kmt_radar_objs_t {
  uint32_t reserved[2];
  uint32_t value;
  int32_t obj_num; /* up to 128 */
  const zqyra_kmt_radar_obj_t *objs;
} zqyra_kmt_radar_objs_t;

#define ZQYRA_KMT_RADAR_HAS_OBJECTS (1u << 4)

typedef struct zqyra_kmt_radar_info_t {
  uint32_t reserved1[2];
  uint32_t flags;
  uint32_t reserved2;
  uint32_t value;
  uint32_t reserved3[7];
  const zqyra_kmt_radar_objs_t *obj_list;
} zqyra_kmt_radar_info_t;

typedef struct zqyra_kmt_tracked_obj_t {
  int32_t type;
  zqyra_rect_tag rect;
  uint32_t conf; /* percent */
  uint32_t track_id;
  int32_t state; /* 1 to 4 */
  uint32_t value;
  uint8_t reserved[1124];
} zqyra_kmt_tracked_obj_t;

typedef struct zqyra_kmt_ext_value_t {
  uint64_t reserved;
  uint64_t value;
  uint32_t word;
} zqyra_kmt_ext_value_t;

typedef struct zqyra_kmt_ext_info_t {
  uint64_t reserved[4];
  const zqyra_kmt_ext_value_t *ext;
} zqyra_kmt_ext_info_t;

typedef struct zqyra_kmt_rule_info_t {
  uint32_t byte_size;
  uint32_t value;
  const zqyra_kmt_rule_t *rules;
  int32_t rule_num;
} zqyra_kmt_rule_info_t;

#define ZQYRA_KMT_ALG_RESULT_DETECTION 5

typedef struct zqyra_kmt_alg_result_t {
  uint32_t byte_size;
  uint32_t kind;
  const zqyra_kmt_obj_info_t *objs;
  int32_t obj_num; /* up to 100 */
} zqyra_kmt_alg_result_t;

#define ZQYRA_KMT_PER_FRAME_CFG_TYPE 2

/* Every pointer may be null. Tracks and detections made elsewhere are taken as "perframe_result_alg_mask" says. */
typedef struct zqyra_kmt_per_frame_cfg_t {
  uint32_t byte_size;
  uint32_t type; /* ZQYRA_KMT_PER_FRAME_CFG_TYPE */
  const zqyra_kmt_func_info_t *func_info;
  const zqyra_kmt_radar_info_t *radar_info;
  const void *ot_result; /* 8 bytes, then ot_num zqyra_kmt_tracked_obj_t */
  int32_t ot_num;
  uint32_t last_frame; /* 1, in synchronous mode: the camera ends with this call; its results stay until the next */
  const zqyra_kmt_region_filter_t *region_filter; /* in place of the camera's filters */
  uint8_t reserved1[8];
  const zqyra_kmt_ext_info_t *ext_info;
  uint8_t reserved2[8];
  const zqyra_kmt_rule_info_t *rule_info;
  const zqyra_kmt_alg_result_t *const *alg_result;
  int32_t alg_result_num;
  uint8_t reserved3[36];
} zqyra_kmt_per_frame_cfg_t;

/* ---- Callbacks --------------------------------------------------------------------------------------------------- */

/* A result waits. Asynchronous mode only; called on a thread of the library, which hands out no further result until it
   returns. It may take and release results and must call nothing else of the handle. */
typedef void (*zqyra_kmt_process_done_fn)(void *user_data);

/* The library is done with the planes of count pictures. Called exactly once for every picture of a ProcessImageMulti
   that got past its checks of the call as a whole, on the thread that gives the picture up: in ProcessImageMulti for a
   refused one, else where its result is released. The record may be a copy and is valid during the call: know a picture
   by private_data, camera_id, index or plane address. It must not feed frames, send sets to, disable or destroy the
   handle. */
typedef void (*zqyra_kmt_release_image_fn)(void *user_data, zqvis_pic_v2_tag **pictures, uint32_t count);

/* A null function switches the callback off. */
typedef struct zqyra_kmt_cb_info_t {
  union {
    zqyra_kmt_process_done_fn process_done;
    zqyra_kmt_release_image_fn release_image;
    void (*input_signal)(void *user_data); /* kept, never called */
  } func;
  void *user_data;
} zqyra_kmt_cb_info_t;

/* Takes the log lines of the whole process, from any thread and several at once, until the last ZQYRA_KMT_UnInit. It
   answers 0 and calls nothing of the library. colour is 1 for errors and 8 for warnings; lines of the model have 0, and
   name their level in the text. What is printed on standard output doesn't come here: the outlines of each frame, and
   what the chip's start says, such as why the lock file could not be opened. */
typedef struct zqyra_kmt_log_cb_t {
  int (*writer)(void *context, int colour, const char *format, va_list args);
  void *context;
} zqyra_kmt_log_cb_t;

typedef struct zqyra_kmt_except_info_t {
  uint32_t pid;
  uint32_t tid;
  uint32_t worker_id;
  const char *name; /* valid during the call */
  uint32_t elapsed_ms;
  uint32_t reserved[27];
} zqyra_kmt_except_info_t;

/* Called on a thread of the library, at every check, while a job runs for longer than the time-out. Another result than
   0 ends the checks. One for the process: a second one counts when the first one's interval is over. */
typedef struct zqyra_kmt_except_cb_t {
  int (*callback)(void *arg, zqyra_kmt_except_info_t *report);
  void *arg;
  uint32_t interval_ms;
  uint32_t timeout_ms;
  uint32_t reserved[28];
} zqyra_kmt_except_cb_t;

/* ---- Capabilities and versions ----------------------------------------------------------------------------------- */

#define ZQYRA_KMT_MAX_CHANNELS 16

typedef enum { ZQYRA_KMT_SCHEDULE_SYNC = 1, ZQYRA_KMT_SCHEDULE_ASYNC = 2 } zqyra_kmt_schedule_mode_e;
typedef enum { ZQYRA_KMT_SOURCE_VIDEO = 1, ZQYRA_KMT_SOURCE_PICTURE = 2 } zqyra_kmt_source_mode_e;

/* Which pipeline of the pipeline file a handle runs. */
typedef enum {
  ZQYRA_KMT_PIPELINE_SCA = 0x4,           /* "KMT_Sca" */
  ZQYRA_KMT_PIPELINE_KMT = 0x8,           /* "KMT_Kmt" */
  ZQYRA_KMT_PIPELINE_ALERT = 0x10,        /* "KMT_Alert" */
  ZQYRA_KMT_PIPELINE_CUSTOM_1 = 0x100000, /* "KMT_Custom_Scene_1" */
  ZQYRA_KMT_PIPELINE_CUSTOM_2 = 0x200000, /* "KMT_Custom_Scene_2" */
  ZQYRA_KMT_PIPELINE_CUSTOM_3 = 0x400000  /* "KMT_Custom_Scene_3" */
} zqyra_kmt_pipeline_type_e;

typedef struct zqyra_kmt_alg_caps_t {
  uint32_t reserved[2];
  int32_t supported_channel_num;
  uint32_t supported_channels[ZQYRA_KMT_MAX_CHANNELS];
} zqyra_kmt_alg_caps_t;

/* ZQYRA_KMT_GetCap fills it with what the configuration allows, the three modes as masks; ZQYRA_KMT_CreateHandle takes
   it with one value of each. */
typedef struct zqyra_kmt_caps_t {
  uint32_t byte_size;     /* 1024 */
  uint32_t schedule_mode; /* zqyra_kmt_schedule_mode_e; any other value becomes asynchronous */
  uint8_t reserved1[8];
  int32_t max_channel_nr; /* cameras, and pictures of one call: 1 to 16 */
  int32_t max_rule_nr;    /* 1 to 20 */
  int32_t max_alert_nr;   /* 1 to 100 */
  uint32_t caps_checked;  /* out */
  uint8_t reserved_block[512];
  uint32_t reserved2;
  uint32_t support_rel_coordinate; /* 1: coordinates are on the grid; 0: in pixels */
  uint32_t chip_id;
  uint8_t reserved3[116];
  uint32_t batch_size;    /* 1 to 16 */
  uint32_t pipeline_type; /* zqyra_kmt_pipeline_type_e */
  uint32_t source_mode;   /* zqyra_kmt_source_mode_e; any other value becomes video */
  uint32_t reserved4;
  uint64_t func_mask;
  uint64_t reserved_word;
  uint8_t reserved5[8];
  const char *cfg_file; /* the main configuration file; null: that of ZQYRA_KMT_SetCfgFile */
  uint32_t sub_solu_type;
  uint32_t reserved6;
  zqyra_kmt_alg_caps_t *alg_caps; /* filled by ZQYRA_KMT_GetCap, or null */
  uint8_t reserved7[288];
} zqyra_kmt_caps_t;

typedef struct zqyra_kmt_version_t {
  uint32_t byte_size; /* in: 520 */
  uint32_t revision;
  char version[32];
  char date[32];
  char time[32];
  uint8_t reserved1[32];
  char alg_package[128];
  uint8_t reserved2[256];
} zqyra_kmt_version_t;

typedef struct zqyra_feature_version_t {
  uint32_t reserved[2];
  char name[120];
} zqyra_feature_version_t;

typedef struct zqyra_feature_version_array_t {
  uint32_t byte_size;
  zqyra_feature_version_t *entries;
  int32_t entry_num;
  uint8_t reserved[108];
} zqyra_feature_version_array_t;

/* The texts live as long as the library, the array as long as the handle. */
typedef struct zqyra_kmt_handle_version_t {
  uint32_t byte_size;
  uint32_t version;
  const char *sdk_version;
  const zqyra_feature_version_array_t *feature_version; /* untouched without the feature algorithm */
  const char *alg_package;
} zqyra_kmt_handle_version_t;

/* ---- The handle -------------------------------------------------------------------------------------------------- */

typedef struct zqyra_common_interface_t zqyra_common_interface_t;
typedef struct yra_handle_t yra_handle_t;

/* Each is called with the address of this record. Any thread may call any operation of a handle, but none while the
   handle is being destroyed. */
struct zqyra_common_interface_t {
  /* Not supported: answers 0. */
  int (*UpdateVideoInfo)(zqyra_common_interface_t *itf, const void *video);
  void *reserved1;
  /* 0: frames are refused from now on, those in flight are hurried through without objects, and the results of the last
     synchronous call are released. Returns when every result has been released, so in asynchronous mode another thread
     or the process-done callback must go on taking them. To lose no objects there, stop feeding first, and wait until
     every picture is back. Other than 0: frames are taken again. */
  int (*SetEnable)(zqyra_common_interface_t *itf, uint32_t enable);
  void *reserved2[2];
  /* A command with "perf_rep" appends a memory and a time report to files in the folder ./PerformanceDataResult, which
     must exist. */
  int (*SetParamConsole)(zqyra_common_interface_t *itf, const char *command);
  /* The rules of one camera. */
  int (*UpdateRuleInfo)(zqyra_common_interface_t *itf, int32_t rule_nr, const zqyra_kmt_rule_t *rules);
  /* Not supported: answers 0. */
  int (*UpdateSceneInfo)(zqyra_common_interface_t *itf, const void *scene);
  /* Takes the head of a parameter set, and returns when the set holds. */
  int (*UpdateAlgorithmInfo)(zqyra_common_interface_t *itf, zqyra_kmt_algorithm_t *set);
  void *reserved3[4];
  /* Ends the frames in flight and releases every result, also those that the application still holds. */
  int (*DestoryHandle)(zqyra_common_interface_t *itf);
  void *reserved4[3];
  /* Runs the debug command argv[0]. Try "help" first: it prints the list of commands on standard output. Most others
     log tables; run "loglevel" with "15" before them, or the log may leave the tables out. "opu" needs "debug": 1 in
     the section "common" of the configuration. Some write to a file: any path that they are given is opened with the
     program's rights, so pass on only what you trust. */
  int (*DebugRt)(zqyra_common_interface_t *itf, uint32_t argc, char **argv);
  int (*RegDebugCb)(zqyra_common_interface_t *itf, zqyra_kmt_except_cb_t *const *record);
  int (*GetVersion)(zqyra_common_interface_t *itf, zqyra_kmt_handle_version_t *version);
  void *reserved5[2];
  int (*RegLogWrite)(zqyra_common_interface_t *itf, const zqyra_kmt_log_cb_t *record);
  void *reserved6[41];
};

/* The operations after common_itf are called with the address of the handle. */
struct yra_handle_t {
  void *obj; /* the library's */
  zqyra_common_interface_t common_itf;

  /* Feeds 1 to max_channel_nr pictures in I420, NV12 or NV21, of any cameras. A call that is refused as a whole (-2:
     wrong arguments, -100: no initialisation set, -2003: a disabled handle) takes no picture. Otherwise each picture
     comes back through the release-image callback, and each has a result unless it is refused: a bad record, one
     camera too many, the camera and index of a frame still in flight, or a camera that was disabled since the call
     began. A refused picture does not fail the call. A call that fails later on (-1) releases all its pictures too; in
     asynchronous mode some may still have results.

     Synchronous mode, for one thread at a time: waits, and stores the address of the handle's list of results, which
     has one for each accepted picture and ends with a null pointer. The next call releases them.

     Asynchronous mode: results may be null. It waits while the pipeline is full, and while all frame records are in
     use. The pipeline takes some 32 frames, or 8 times batch_size if that is more; for a shorter delay keep fewer
     under way. There are 16 records for each of max_channel_nr by default, so 256 with 16 cameras, and a frame has its
     record until its result is released. Take and release results on another thread or in the process-done callback:
     a program that feeds and takes in one thread can hang for good. */
  int (*ProcessImageMulti)(yra_handle_t *handle, uint32_t num, zqvis_pic_v2_tag *const *pictures,
                           zqyra_kmt_result_t ***results);
  int (*RegProcessDoneCallBack)(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
  int (*RegReleaseImageCallBack)(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
  int (*RegInputSignalCallBack)(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
  /* Asynchronous mode: takes up to *num waiting results (0: all) and stores their number and the address of an array
     that the next call overwrites; so for one thread at a time. Never waits: ZQYRA_KMT_ERR_NO_RESULT. */
  int (*GetResults)(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t ***results);
  /* Gives results back, and with them their pictures. One that has been given back already is passed over. */
  int (*ReleaseResults)(yra_handle_t *handle, uint32_t num, zqyra_kmt_result_t *const *results);
  /* As GetResults, into the caller's array of *num places, for any number of threads. *end: 1 when none was left. */
  int (*GetResultsV2)(yra_handle_t *handle, uint32_t *num, zqyra_kmt_result_t **results, uint32_t *end);
  /* Both not supported: they answer 0. */
  int (*RegResultMemCallBack)(yra_handle_t *handle, const zqyra_kmt_cb_info_t *callback);
  int (*RegInputSPCallBack)(yra_handle_t *handle, const void *record);
  void *reserved[42];
};

/* ---- The library ------------------------------------------------------------------------------------------------- */

/* Names the main configuration file, in up to 1023 characters, which are copied; null forgets it. Only before
   ZQYRA_KMT_Init: later calls change nothing. */
ZQYRA_KMT_API int ZQYRA_KMT_SetCfgFile(const char *path);
/* Counted: every start needs a stop. The last stop fails while a handle exists; destroy it and stop again. */
ZQYRA_KMT_API int ZQYRA_KMT_Init(void);
ZQYRA_KMT_API int ZQYRA_KMT_UnInit(void);
/* Reads cfg_file and alg_caps, and fills the rest. */
ZQYRA_KMT_API int ZQYRA_KMT_GetCap(zqyra_kmt_caps_t *caps);
/* Up to 16 handles, of which one can hold a detector. Reads the configuration again for each. What it corrects in the
   capabilities is written back. Look at schedule_mode after the call: it is asynchronous when the configuration doesn't
   allow the mode that you asked for. */
ZQYRA_KMT_API int ZQYRA_KMT_CreateHandle(yra_handle_t **handle, zqyra_kmt_caps_t *caps);
/* These two work at any time. */
ZQYRA_KMT_API int ZQYRA_KMT_GetVersion(zqyra_kmt_version_t *version);
/* Everything is related: writes count ones. */
ZQYRA_KMT_API int ZQYRA_KMT_CheckRelations(const void *first, const void *second, int32_t count, const void *third,
                                           uint32_t *related);

#ifdef __cplusplus
}
#endif

/* The layout of the records is part of the interface. */
#if defined(__cplusplus) && __cplusplus >= 201703L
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

static_assert(sizeof(zqyra_kmt_polygon_t) == 124);
static_assert(sizeof(zqyra_kmt_region_list_t) == 1244);
static_assert(sizeof(zqyra_kmt_rule_shape_t) == 160);
static_assert(sizeof(zqyra_kmt_rule_fence_t) == 268);
static_assert(offsetof(zqyra_kmt_rule_func_t, direction) == 16);
static_assert(sizeof(zqyra_kmt_rule_t) == 224);
static_assert(offsetof(zqyra_kmt_rule_t, base_info) == 16);
static_assert(offsetof(zqyra_kmt_rule_t, function_num) == 24);
static_assert(offsetof(zqyra_kmt_rule_t, function_info_ptr) == 32);
static_assert(offsetof(zqyra_kmt_rule_t, extra1) == 96);
static_assert(offsetof(zqyra_kmt_rule_t, camera_id) == 100);
static_assert(offsetof(zqyra_kmt_rule_t, extra_ptr) == 112);
static_assert(sizeof(zqyra_kmt_attr_base_t) == 128);
static_assert(offsetof(zqyra_kmt_attr_base_t, rect) == 16);
static_assert(offsetof(zqyra_kmt_attr_base_t, state) == 24);
static_assert(sizeof(zqyra_kmt_attr_base_short_t) == 128 && offsetof(zqyra_kmt_attr_base_short_t, state) == 16);
static_assert(sizeof(zqyra_kmt_attr_base_other_t) == 128 && offsetof(zqyra_kmt_attr_base_other_t, state) == 8);
static_assert(sizeof(zqyra_kmt_attr_instance_seg_t) == 128);
static_assert(offsetof(zqyra_kmt_attr_instance_seg_t, rect) == 8);
static_assert(offsetof(zqyra_kmt_attr_instance_seg_t, type) == 16);
static_assert(offsetof(zqyra_kmt_attr_instance_seg_t, score) == 24);
static_assert(offsetof(zqyra_kmt_attr_instance_seg_t, polygon) == 40);
static_assert(offsetof(zqyra_kmt_attr_instance_seg_t, extra) == 56);
static_assert(sizeof(zqyra_kmt_attr_custom_t) == 128);
static_assert(sizeof(zqyra_kmt_attr_plate_t) == 192);
static_assert(sizeof(zqyra_kmt_attr_rv_fusion_t) == 256);
static_assert(sizeof(zqyra_kmt_attr_text_t) == 256 && offsetof(zqyra_kmt_attr_text_t, text) == 24);
static_assert(sizeof(zqyra_kmt_attr_measure_t) == 128 && offsetof(zqyra_kmt_attr_measure_t, obj_id) == 24);
static_assert(sizeof(zqyra_kmt_attr_feature_t) == 128);
static_assert(offsetof(zqyra_kmt_attr_feature_t, feature) == 16);
static_assert(offsetof(zqyra_kmt_attr_feature_t, description) == 32);
static_assert(sizeof(zqyra_kmt_qbic_result_t) == 64 && offsetof(zqyra_kmt_qbic_result_t, entries) == 8);
static_assert(sizeof(zqyra_kmt_attr_qbic_t) == 16);
static_assert(sizeof(zqyra_kmt_attr_trajectory_t) == 128);
static_assert(offsetof(zqyra_kmt_attr_trajectory_t, center_point) == 8);
static_assert(offsetof(zqyra_kmt_attr_trajectory_t, size) == 16);
static_assert(sizeof(zqyra_kmt_attr_alarm_filter_t) == 128);
static_assert(sizeof(zqyra_kmt_attr_cargo_t) == 128);
static_assert(sizeof(zqyra_kmt_obj_info_t) == 216);
static_assert(offsetof(zqyra_kmt_obj_info_t, rect) == 8);
static_assert(offsetof(zqyra_kmt_obj_info_t, type) == 16);
static_assert(offsetof(zqyra_kmt_obj_info_t, conf) == 24);
static_assert(offsetof(zqyra_kmt_obj_info_t, attr_num) == 84);
static_assert(offsetof(zqyra_kmt_obj_info_t, attr_data) == 88);
static_assert(sizeof(zqyra_kmt_alert_info_t) == 312);
static_assert(sizeof(zqyra_kmt_heat_map_t) == 128 && offsetof(zqyra_kmt_heat_map_t, map) == 16);
static_assert(sizeof(zqyra_kmt_scene_objects_t) == 128 && offsetof(zqyra_kmt_scene_objects_t, obj_ptr) == 8);
static_assert(sizeof(zqyra_kmt_scene_info_t) == 128);
static_assert(sizeof(zqyra_kmt_result_t) == 1208);
static_assert(offsetof(zqyra_kmt_result_t, alert_num) == 16);
static_assert(offsetof(zqyra_kmt_result_t, obj_num) == 32);
static_assert(offsetof(zqyra_kmt_result_t, camera_id) == 48);
static_assert(offsetof(zqyra_kmt_result_t, pic) == 56);
static_assert(offsetof(zqyra_kmt_result_t, timestamp_low) == 64);
static_assert(offsetof(zqyra_kmt_result_t, scene_info_ptr) == 80);
static_assert(offsetof(zqyra_kmt_result_t, ext_obj_num) == 176);
static_assert(sizeof(zqyra_kmt_max_num_t) == 64);
static_assert(sizeof(zqyra_kmt_filter_info_t) == 512 && offsetof(zqyra_kmt_filter_info_t, value) == 400);
static_assert(sizeof(zqyra_kmt_init_t) == 128);
static_assert(offsetof(zqyra_kmt_init_t, max_obj_num) == 24);
static_assert(offsetof(zqyra_kmt_init_t, max_obj_num_nr) == 32);
static_assert(offsetof(zqyra_kmt_init_t, path_prefix) == 40);
static_assert(sizeof(zqyra_kmt_size_range_t) == 128 && offsetof(zqyra_kmt_size_range_t, min_width) == 4);
static_assert(sizeof(zqyra_kmt_size_filter_t) == 128 && offsetof(zqyra_kmt_size_filter_t, camera_id) == 20);
static_assert(sizeof(zqyra_kmt_region_filter_t) == 128);
static_assert(offsetof(zqyra_kmt_region_filter_t, camera_id) == 24);
static_assert(offsetof(zqyra_kmt_region_filter_t, filter_type) == 40);
static_assert(sizeof(zqyra_kmt_alg_scene_t) == 128);
static_assert(sizeof(zqyra_kmt_enable_channel_t) == 128 && offsetof(zqyra_kmt_enable_channel_t, camera_id) == 12);
static_assert(sizeof(zqyra_kmt_image_type_t) == 128);
static_assert(sizeof(zqyra_kmt_sensitivity_t) == 128);
static_assert(sizeof(zqyra_kmt_flush_cache_t) == 64);
static_assert(sizeof(zqyra_kmt_alg_param_t) == 128 && offsetof(zqyra_kmt_alg_param_t, param_type) == 24);
static_assert(sizeof(zqyra_kmt_multi_params_t) == 128 && offsetof(zqyra_kmt_multi_params_t, params) == 16);
static_assert(sizeof(zqyra_kmt_image_info_t) == 128);
static_assert(offsetof(zqyra_kmt_image_info_t, fps) == 44);
static_assert(offsetof(zqyra_kmt_image_info_t, lens) == 49);
static_assert(sizeof(zqyra_kmt_set_image_info_t) == 128);
static_assert(sizeof(zqyra_kmt_obj_convert_t) == 128 && offsetof(zqyra_kmt_obj_convert_t, app_to_alg) == 24);
static_assert(sizeof(zqyra_kmt_camera_block_t) == 64 && offsetof(zqyra_kmt_camera_block_t, camera_id) == 16);
static_assert(sizeof(zqyra_kmt_test_calibrate_t) == 64 && offsetof(zqyra_kmt_test_calibrate_t, camera_id) == 24);
static_assert(sizeof(zqyra_kmt_heatmap_output_t) == 128);
static_assert(sizeof(zqyra_kmt_active_db_t) == 128 && offsetof(zqyra_kmt_active_db_t, camera_id) == 20);
static_assert(sizeof(zqyra_kmt_rebuild_background_t) == 128);
static_assert(offsetof(zqyra_kmt_rebuild_background_t, camera_id) == 12);
static_assert(sizeof(zqyra_kmt_base_map_t) == 128);
static_assert(sizeof(zqyra_kmt_max_object_num_t) == 128);
static_assert(sizeof(zqyra_kmt_sot_obj_id_t) == 128);
static_assert(sizeof(zqyra_kmt_calibrate_rect_t) == 128);
static_assert(offsetof(zqyra_kmt_calibrate_rect_t, pcalibrate_rect) == 40);
static_assert(offsetof(zqyra_kmt_calibrate_rect_t, camera_id) == 60);
static_assert(sizeof(zqyra_kmt_verify_calibrate_rect_t) == 64);
static_assert(offsetof(zqyra_kmt_verify_calibrate_rect_t, camera_id) == 32);
static_assert(sizeof(zqyra_kmt_rt_obj_in_region_t) == 256);
static_assert(offsetof(zqyra_kmt_rt_obj_in_region_t, obj_type) == 136);
static_assert(offsetof(zqyra_kmt_rt_obj_in_region_t, obj_num) == 152);
static_assert(sizeof(zqyra_kmt_preset_info_t) == 128 && offsetof(zqyra_kmt_preset_info_t, camera_id) == 16);
static_assert(sizeof(zqyra_kmt_trans_data_cb_t) == 64 && offsetof(zqyra_kmt_trans_data_cb_t, camera_id) == 24);
static_assert(sizeof(zqyra_kmt_rv_fusion_t) == 64);
static_assert(sizeof(zqyra_kmt_accurate_mode_t) == 128);
static_assert(sizeof(zqyra_kmt_solution_func_t) == 64 && offsetof(zqyra_kmt_solution_func_t, camera_id) == 20);
static_assert(offsetof(zqyra_kmt_radar_info_t, obj_list) == 48);
static_assert(sizeof(zqyra_kmt_tracked_obj_t) == 1152 && offsetof(zqyra_kmt_tracked_obj_t, track_id) == 16);
static_assert(sizeof(zqyra_kmt_per_frame_cfg_t) == 128);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, ot_result) == 24);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, last_frame) == 36);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, region_filter) == 40);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, ext_info) == 56);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, rule_info) == 72);
static_assert(offsetof(zqyra_kmt_per_frame_cfg_t, alg_result_num) == 88);
static_assert(sizeof(zqyra_kmt_except_info_t) == 136);
static_assert(sizeof(zqyra_kmt_except_cb_t) == 136);
static_assert(sizeof(zqyra_kmt_caps_t) == 1024);
static_assert(offsetof(zqyra_kmt_caps_t, max_channel_nr) == 16);
static_assert(offsetof(zqyra_kmt_caps_t, reserved_block) == 32);
static_assert(offsetof(zqyra_kmt_caps_t, support_rel_coordinate) == 548);
static_assert(offsetof(zqyra_kmt_caps_t, batch_size) == 672);
static_assert(offsetof(zqyra_kmt_caps_t, func_mask) == 688);
static_assert(offsetof(zqyra_kmt_caps_t, cfg_file) == 712);
static_assert(offsetof(zqyra_kmt_caps_t, alg_caps) == 728);
static_assert(sizeof(zqyra_kmt_version_t) == 520 && offsetof(zqyra_kmt_version_t, alg_package) == 136);
static_assert(sizeof(zqyra_kmt_handle_version_t) == 32);
static_assert(sizeof(zqyra_feature_version_t) == 128);
static_assert(sizeof(zqyra_feature_version_array_t) == 128);
static_assert(sizeof(zqyra_common_interface_t) == 512);
static_assert(offsetof(zqyra_common_interface_t, SetEnable) == 16);
static_assert(offsetof(zqyra_common_interface_t, SetParamConsole) == 40);
static_assert(offsetof(zqyra_common_interface_t, UpdateAlgorithmInfo) == 64);
static_assert(offsetof(zqyra_common_interface_t, DestoryHandle) == 104);
static_assert(offsetof(zqyra_common_interface_t, DebugRt) == 136);
static_assert(offsetof(zqyra_common_interface_t, RegLogWrite) == 176);
static_assert(sizeof(yra_handle_t) == 928);
static_assert(offsetof(yra_handle_t, common_itf) == 8);
static_assert(offsetof(yra_handle_t, ProcessImageMulti) == 520);
static_assert(offsetof(yra_handle_t, GetResults) == 552);
static_assert(offsetof(yra_handle_t, RegInputSPCallBack) == 584);
#endif

#endif
