// Commands to the nodes of an engine, and the records that travel with them.
//
// A command is a number and a payload, which must not be null. It goes to a node by its name, or with no name to the
// net as a whole (KEPO_GRV_Node_Control, INetBase::control, INodeBase::control).
//
// Records are in the caller's memory and zeroed as a whole before they are filled. Texts in them end with a zero byte.
#pragma once

#include <cstddef>
#include <cstdint>

#include "algutils/include/kepo_types.h"

namespace KEPO::GRV {
class INode;
}

enum kepo_grv_node_cmd_e : uint32_t {
  // Yolo. "Matmul with YOLO segmentation" takes command 0 as well.
  yolo_set_rectify_params = 0,                // kepo_grv_preproc_info_t
  KEPO_GRV_NODE_YOLO_GET_DET_PARAMS = 1,      // kepo_grv_yolo_det_params_t
  KEPO_GRV_NODE_YOLO_UPDATE_THRESH = 2,       // kepo_grv_thresh_params_t
  KEPO_GRV_NODE_YOLO_UPDATE_MAX_DET_NUM = 3,  // uint32_t
  KEPO_GRV_NODE_YOLO_SET_ACTIVE_CLASS_NUM = 4,
  KEPO_GRV_NODE_YOLO_SET_OPT_MODE = 5,

  // Pre-processing.
  KEPO_GRV_NODE_PREPROC_GET_OUTPUT_SIZE = 0x100,  // kepo_grv_reso_t
  KEPO_GRV_NODE_PREPROC_GET_COLOR_SPACE = 0x101,  // uint32_t: a kepo_yra_colorspace_e
  KEPO_GRV_NODE_PREPROC_GET_SCALE_MODE = 0x102,   // int32_t
  KEPO_GRV_NODE_PREPROC_ALIGN_RECT = 0x103,       // kepo_grv_align_rect_t
  KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO = 0x104,  // infer_name_type_t: first top, its kepo_yra_colorspace_e
  KEPO_GRV_NODE_PREPROC_GET_CNN_PARAM = 0x105,    // CNNPreProcessParam that points to 3 + 3 floats and a record to fill
  KEPO_GRV_NODE_PREPROC_SET_DST_ROI = 0x106,      // kepo_grv_dst_roi_t
  KEPO_GRV_NODE_SET_DEPTH = 0x207,                // uint32_t: images in one entry of the batch; before the first run

  // Inference.
  KEPO_GRV_NODE_INFER_GET_NET_RESO = 0x200,  // kepo_grv_reso_t
  KEPO_GRV_NODE_INFER_GET_INPUT_CS = 0x201,  // uint32_t: a kepo_yra_colorspace_e
  KEPO_GRV_NODE_INFER_SET_INPUT_CS = 0x202,
  KEPO_GRV_NODE_INFER_GET_CUDA_STREAM = 0x203,      // refused
  GRV_NODE_INFER_GET_INPUTS_NAME_AND_RESO = 0x205,  // infer_name_type_list_t: width in the low half, height above
  KEPO_GRV_NODE_INFER_GET_INPUT_DEPTH = 0x206,      // uint32_t[4]
  KEPO_GRV_NODE_INFER_SET_INPUT_SHAPE = 0x208,      // infer_shape_list_t; the engine "npu" refuses: its sizes are fixed

  // Vision-language fusion head.
  KEPO_GRV_NODE_VLFUSION_SET_RECTIFY_PARAMS = 0x300,     // kepo_grv_preproc_info_t
  KEPO_GRV_NODE_VLFUSION_UPDATE_THRESH = 0x302,          // kepo_grv_thresh_params_t
  KEPO_GRV_NODE_VLFUSION_UPDATE_MAX_DET_NUM = 0x303,     // uint32_t
  KEPO_GRV_NODE_VLFUSION_SET_CLASS_TOKEN_INDEX = 0x304,  // kepo_grv_vlfusion_class_token_param_t

  // "Matmul with YOLO segmentation".
  KEPO_GRV_NODE_ALGUTILS_SET_SKIP = 0x400,  // uint32_t: 1 leaves the masks out

  // DETR.
  set_rectify_params = 0x500,                     // kepo_grv_preproc_info_t
  KEPO_GRV_NODE_DETR_UPDATE_THRESH = 0x501,       // kepo_grv_thresh_params_t
  KEPO_GRV_NODE_DETR_UPDATE_MAX_DET_NUM = 0x502,  // uint32_t

  // Between the net, the engine and the nodes.
  KEPO_GRV_NODE_ADD_LISTENER = 0xF0000000,       // kepo_grv_listener_t
  KEPO_GRV_NODE_SET_INFER_ENGINE = 0xF0000001,   // text
  NODE_CMD_INFER_GET_INFER_NAME = 0xF0000002,    // char[GRV_NODE_TEXT_SIZE]: the engine's name
  NODE_CMD_INFER_SET_INPUT_MATRIX = 0xF0000003,  // infer_set_input_matrix_t
  // With infer_name_type_list_t: blobs and their element types, as the network has them or as the model declares them.
  NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_TYPE = 0xF0000004,
  NODE_CMD_INFER_SET_BOTTOM_DATA_NAME_AND_TYPE = 0xF0000005,
  NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE = 0xF0000006,
  NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_BOTTOM_DATA_TYPE = 0xF0000007,
  NODE_CMD_INFER_GET_NODE_NAME_AND_JSON_TOP_DATA_TYPE = 0xF0000008,
  NODE_CMD_INFER_SET_NODE_NAME_AND_JSON_TOP_DATA_TYPE = 0xF0000009,
  NODE_CMD_INFER_GET_INPUT_CS_BY_NAME = 0xF000000A,  // infer_name_type_list_t: 1 for a plain tensor, 0 for an image
  NODE_CMD_INFER_GET_INFER_TYPE = 0xF000000C,        // char[GRV_NODE_TEXT_SIZE]
  NODE_CMD_INFER_GET_WEIGHT_SIZE = 0xF000000D,       // uint64_t
  NODE_CMD_INFER_GET_BOTTOM_DATA_NAME_AND_MARTIX = 0xF000000E,  // infer_name_type_list_t
  NODE_CMD_INFER_GET_TOP_DATA_NAME_AND_MARTIX = 0xF000000F,
  NODE_CMD_INFER_GET_BATCH = 0xF0000010,           // uint32_t
  NODE_CMD_INFER_GET_INFER_VERSION = 0xF0000011,   // char[GRV_NODE_NAME_SIZE]
  NODE_CMD_NET_GET_NAME = 0xF0000012,              // infer_name_type_t; to the net
  NODE_CMD_NET_IS_PREPROC_INPUT = 0xF0000013,      // infer_name_type_t; to the net
  NODE_CMD_TRANSPOSE_GET_INNER_NAME = 0xF0000014,  // transpose_inner_name_t
  KEPO_GRV_NODE_INPUT_CHANGED = 0xF0000015,        // text: the blob whose matrix is another now
  NODE_CMD_NET_CHECK_SIZES = 0xF0000016,           // not read; to the net: INode::check_sizes of all its nodes

  // Of the framework. The first asks a node for bytes; the net, asked without a name, sums them up in kilobytes.
  KEPO_GRV_NODE_GET_MEMINFO = 0xFFFF1000,         // kepo_grv_meminfo_t
  KEPO_GRV_NODE_SET_NET_INPUT_SIZE = 0xFFFF1001,  // kepo_grv_reso_t
  GRV_NODE_SET_INPUT_CS_BY_NAME = 0xFFFF1002,     // infer_name_type_t: a bottom, its kepo_yra_colorspace_e
  KEPO_GRV_NODE_GET_PERFINFO = 0xFFFF1003,        // kepo_grv_perfinfo_t; to the net
  KEPO_GRV_NODE_SET_PERF_SWITCH = 0xFFFF1004,     // kepo_grv_perf_switch_t; to the net
  KEPO_GRV_NODE_SET_DUMP_SWITCH = 0xFFFF1005,     // kepo_grv_dump_switch_t; to the net
  GRV_NODE_GET_DEBUG_BOTTOM_MATRIX = 0xFFFF1006,  // grv_debug_bottom_list_t; the net answers for the node
  GRV_NODE_CMD_MAX_NUM = 0xFFFF1007,

  // Second names, kept for callers. The library writes only the first, so that one search finds sender and node.
  KEPO_GRV_NODE_PREPROC_GET_OUTPUT_RESO = KEPO_GRV_NODE_PREPROC_GET_OUTPUT_SIZE,
  KEPO_GRV_NODE_PREPROC_GET_OUTPUT_CS = KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO,
  KEPO_GRV_NODE_SET_INPUT_DEPTH = KEPO_GRV_NODE_SET_DEPTH,
  NODE_CMD_ATTACH_NODE = KEPO_GRV_NODE_ADD_LISTENER,
  NODE_CMD_PREPROC_SET_CNN_ENGINE = KEPO_GRV_NODE_SET_INFER_ENGINE,
  NODE_CMD_INFER_GET_CNN_ENGINE = NODE_CMD_INFER_GET_INFER_NAME,
  NODE_CMD_INFER_GET_BATCH_SIZE = NODE_CMD_INFER_GET_BATCH,
  NODE_CMD_INFER_GET_AI_SDK_VERSION = NODE_CMD_INFER_GET_INFER_VERSION,
  NODE_CMD_REINIT_WORKSPACE = KEPO_GRV_NODE_INPUT_CHANGED,
  KEPO_GRV_NODE_SET_NET_RESO = KEPO_GRV_NODE_SET_NET_INPUT_SIZE,
};

enum : uint32_t {
  GRV_NODE_NAME_SIZE = 128,     // of a blob's name in a record
  GRV_NODE_TEXT_SIZE = 32,      // of an engine's name and of the type that a network runs in
  GRV_NODE_LIST_CAPACITY = 80,  // records that the net offers in a list
};

struct kepo_grv_reso_t {
  uint16_t width;
  uint16_t height;
};

// A blob and something about it: an element type, a colour space, a flag, a size, or its matrix.
struct infer_name_type_t {
  char name[GRV_NODE_NAME_SIZE];
  union {
    int32_t value;  // -1: none
    kepo_grv_reso_t reso;
    kepo_matrix_t matrix;
  };
  uint64_t reserved[7];
};
static_assert(sizeof(infer_name_type_t) == 192);
static_assert(offsetof(infer_name_type_t, value) == 128);

struct infer_name_type_list_t {
  infer_name_type_t *records;
  uint32_t num;  // in: the records' number; out: of those filled
};

struct infer_set_input_matrix_t {
  char blob_name[64];
  kepo_matrix_t matrix;
  uint64_t reserved[3];
};
static_assert(sizeof(infer_set_input_matrix_t) == 96);

struct infer_shape_t {
  const char *name;   // of a bottom
  const void *shape;  // as the engine takes it
  uint32_t count;
  uint32_t reserved[3];
};

struct infer_shape_list_t {
  infer_shape_t *shape;
  uint32_t num;
};

// In: a blob's name; out: the name that stands for it inside the net.
struct transpose_inner_name_t {
  char name[GRV_NODE_NAME_SIZE];
  uint32_t found;  // 0: the blob has no other name
};

// Who is to be told, and with which command.
struct kepo_grv_listener_t {
  uint32_t command;
  KEPO::GRV::INode *node;
};

// How a run's pictures became the network's input.
struct kepo_grv_preproc_info_t {
  uint32_t imgNum;
  uint32_t fix_mode;            // scale mode, 0 to 3
  kepo_image_t *pImage;         // imgNum images with their regions of interest
  uint32_t correct_align_size;  // 0 exact, 1 whole, 2 even pixels
  uint32_t reserved[11];
};
static_assert(sizeof(kepo_grv_preproc_info_t) == 64);

enum kepo_grv_align_mode_e : uint32_t {
  KEPO_GRV_ALIGN_DOWN = 0,    // both corners
  KEPO_GRV_ALIGN_UP = 1,      // both corners
  KEPO_GRV_ALIGN_INSIDE = 2,  // the rectangle shrinks
  KEPO_GRV_ALIGN_OUTSIDE = 3,
};

struct kepo_grv_align_rect_t {
  int32_t num;
  uint32_t align_mode;
  kepo_image_t *image;
  const KEPO_Rect_t *pRectIn;
  KEPO_Rect_t *pRectOut;
  uint32_t reserved[8];
};
static_assert(sizeof(kepo_grv_align_rect_t) == 64);

// Where in the network's input the next runs put their pictures, which must be stretched. Each run judges it.
struct kepo_grv_dst_roi_t {
  const KEPO_Rect_t *rect;  // copied; null: no destination rectangles any more
  int32_t num;              // one for all images, or one each
  uint32_t mode;            // 0: what lies outside stays; 1: it gets the fill colour; 2: all does, and nothing is drawn
};

struct kepo_grv_thresh_params_t {
  uint32_t classNum;
  const float *thresh;  // copied
};

// The pointers lead into the node's memory and hold until the next question.
struct kepo_grv_yolo_det_params_t {
  uint32_t layer_num;
  uint32_t max_det_num;
  uint32_t coords;
  uint32_t classes;
  float *thresh;       // of each class
  uint32_t *numboxes;  // of each layer
  float *anchors;      // of all layers, one after the other: width and height of each box
  uint32_t activate_type;
};
static_assert(offsetof(kepo_grv_yolo_det_params_t, activate_type) == 40);

struct kepo_grv_vlfusion_class_token_entry_t {
  int32_t class_key;
  int32_t list_num;
  const int32_t *list_length;
  const int32_t *const *list;
  const void *reserved;
};

struct kepo_grv_vlfusion_class_token_param_t {
  int32_t count;
  const kepo_grv_vlfusion_class_token_entry_t *entries;
};

// The net zeroes its records as a whole, whatever it fills of them, so they all have this size.
struct kepo_grv_meminfo_t {
  uint32_t host_mem_size;  // the lower halves
  uint32_t dev_mem_size;
  uint32_t host_mem_size_high;
  uint32_t dev_mem_size_high;
  uint32_t reserved[12];
};
static_assert(sizeof(kepo_grv_meminfo_t) == 64);

struct kepo_grv_perfinfo_t {
  int32_t batch;  // means of the runs since the last profile
  float total_ms;
  float infer_ms;
  float ratio;  // of infer_ms in total_ms
  uint32_t reserved[12];
};
static_assert(sizeof(kepo_grv_perfinfo_t) == 64);

struct kepo_grv_perf_switch_t {
  uint32_t on;
  uint32_t count;    // runs of a profile; 0: as it is
  uint32_t save;     // 1: write a file
  const char *path;  // its folder; null: as it is
  uint32_t reserved[10];
};
static_assert(sizeof(kepo_grv_perf_switch_t) == 64);

struct kepo_grv_dump_switch_t {
  uint32_t on;
  int32_t count;  // node runs to dump, -1 without limit; 0: as it is
  uint32_t format;
  uint32_t direction;  // 0 outputs, 1 inputs, 2 both
  const char *path;    // null: as it is
  const char *tag;     // null: as it is
  uint32_t reserved[8];
};
static_assert(sizeof(kepo_grv_dump_switch_t) == 64);

// Matrices for a caller's own inputs of a node. The net keeps them.
struct grv_debug_bottom_t {
  char name[GRV_NODE_NAME_SIZE];  // all names empty: every bottom
  kepo_matrix_t matrix[8];
};
static_assert(sizeof(grv_debug_bottom_t) == 192);

struct grv_debug_bottom_list_t {
  grv_debug_bottom_t *infos;
  uint32_t num;  // in: the records' number; out: of those filled
};
