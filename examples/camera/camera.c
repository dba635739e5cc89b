/* A camera program in small: feeds pictures to the library as the NV12 frames of one or more cameras, prints the
 * objects that it finds, and draws them into the pictures. The library's log goes to standard error. */
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>
#include <zqyra_kmt.h>

#include "picture.h"

static const char kUsage[] =
    "usage: camera [-c CAMERAS] [-o FOLDER] CONFIGURATION PICTURE...\n"
    "  The pictures, JPEG or PNG, go to the cameras in turn: 1 to 16, and 1 unless told.\n"
    "  Picture number N is written to FOLDER/objects_N.png with its boxes and outlines.\n";

static FILE *report;
static uint8_t **planes; /* of each frame, by its number; null when they have come back */

static int failed(const char *call, int status) {
  if (status != ZQYRA_KMT_OK) fprintf(stderr, "camera: %s failed with %d; the log above tells why\n", call, status);
  return status != ZQYRA_KMT_OK;
}

/* The planes are the library's from the call that feeds them until it names their frame here. */
static void releaseFrames(void *user_data, zqvis_pic_v2_tag **frames, uint32_t count) {
  (void)user_data;
  for (uint32_t i = 0; i < count; ++i) {
    free(planes[frames[i]->index]);
    planes[frames[i]->index] = NULL;
  }
}

static int createHandle(yra_handle_t **handle, int cameras) {
  zqyra_kmt_caps_t caps = {.byte_size = sizeof caps};
  if (failed("GetCap", ZQYRA_KMT_GetCap(&caps))) return -1;
  if (!(caps.schedule_mode & ZQYRA_KMT_SCHEDULE_SYNC)) {
    fputs("camera: the configuration must allow synchronous calls, with \"schedule_mode\" 1 or 3\n", stderr);
    return -1;
  }
  caps.schedule_mode = ZQYRA_KMT_SCHEDULE_SYNC;
  caps.source_mode = ZQYRA_KMT_SOURCE_VIDEO;
  caps.pipeline_type = ZQYRA_KMT_PIPELINE_ALERT;
  caps.max_channel_nr = cameras;
  caps.support_rel_coordinate = 0; /* Results come in pixels. */
  return failed("CreateHandle", ZQYRA_KMT_CreateHandle(handle, &caps)) ? -1 : 0;
}

static int loadModel(yra_handle_t *handle) {
  const zqyra_kmt_cb_info_t release = {.func.release_image = releaseFrames};
  zqyra_kmt_init_t init = {.head = {sizeof init, ZQYRA_KMT_ALGORITHM_STRUCT_TYPE_INIT}};
  if (failed("RegReleaseImageCallBack", handle->RegReleaseImageCallBack(handle, &release))) return -1;
  return failed("loading the model", handle->common_itf.UpdateAlgorithmInfo(&handle->common_itf, &init.head)) ? -1 : 0;
}

/* On the chip a frame has physical addresses as well, in buffer_addr2, with which the image engines can read it. */
static zqvis_pic_v2_tag describeFrame(uint8_t *nv12, const Picture *picture, uint32_t camera, uint32_t index) {
  const uint32_t width = picture->width, height = picture->height;
  const zqvis_pic_v2_tag frame = {
      .size = sizeof frame,
      .index = index,
      .image_info = {.width = width,
                     .height = height,
                     .stride = width,
                     .color_space = ZQYRA_COLORSPACE_NV12,
                     .camera_id = camera},
      .buffer_addr1 = {nv12, nv12 + (size_t)width * height},
      .buffer_size1 = {width * height, width * height / 2},
  };
  return frame;
}

static const zqyra_kmt_polygon_t *outlineOf(const zqyra_kmt_obj_info_t *object) {
  for (uint32_t i = 0; i < object->attr_num; ++i) {
    if (object->attr_data[i]->type != ZQYRA_KMT_ATTR_INSTANCE_SEG) continue;
    return ((const zqyra_kmt_attr_instance_seg_t *)object->attr_data[i])->polygon;
  }
  return NULL;
}

static void showObject(const zqyra_kmt_obj_info_t *object, Picture *picture) {
  const zqyra_rect_tag box = object->rect;
  const zqyra_point_tag corners[] = {box.ul, {box.lr.x, box.ul.y}, box.lr, {box.ul.x, box.lr.y}};
  const zqyra_kmt_polygon_t *const outline = outlineOf(object);
  fprintf(report, "  type %u.%u, %3d %%, box (%d, %d)-(%d, %d)", object->type, object->sub_type, object->conf, box.ul.x,
          box.ul.y, box.lr.x, box.lr.y);
  drawPolygon(picture, corners, 4, 0xFFFFFF);
  if (outline) {
    fprintf(report, ", outline of %d points", outline->point_num);
    drawPolygon(picture, outline->points, outline->point_num, 0xFFFF00);
  }
  fprintf(report, "\n");
}

static int showResult(const zqyra_kmt_result_t *result, Picture *picture, const char *name, const char *folder) {
  fprintf(report, "%s, camera %u: %u objects\n", name, result->camera_id, result->obj_num);
  for (uint32_t i = 0; i < result->obj_num; ++i) showObject(&result->obj_ptr[i], picture);
  char path[4096];
  snprintf(path, sizeof path, "%s/objects_%u.png", folder, result->frame_id + 1);
  if (writePicture(picture, path) != 0) return -1;
  fprintf(report, "  drawn in %s\n", path);
  return 0;
}

/* One frame of each of so many cameras, in one call. Frames are numbered by their place in the list of names. */
static int analyse(yra_handle_t *handle, char **names, int first, int count, const char *folder) {
  Picture pictures[ZQYRA_KMT_MAX_CHANNELS];
  zqvis_pic_v2_tag frames[ZQYRA_KMT_MAX_CHANNELS], *list[ZQYRA_KMT_MAX_CHANNELS];
  int loaded = 0;
  for (uint8_t *nv12; loaded < count && (nv12 = readPicture(&pictures[loaded], names[first + loaded])); ++loaded) {
    planes[first + loaded] = nv12;
    frames[loaded] = describeFrame(nv12, &pictures[loaded], loaded, first + loaded);
    list[loaded] = &frames[loaded];
  }

  zqyra_kmt_result_t **results = NULL;
  int shown = 0;
  if (loaded == count && !failed("ProcessImageMulti", handle->ProcessImageMulti(handle, count, list, &results))) {
    for (; *results; ++results) {
      shown += showResult(*results, &pictures[(*results)->camera_id], names[(*results)->frame_id], folder) == 0;
    }
  }
  for (int i = 0; i < loaded; ++i) freePicture(&pictures[i]);
  return shown == count ? 0 : -1;
}

static int run(int cameras, char **names, int count, const char *folder) {
  yra_handle_t *handle = NULL;
  if (createHandle(&handle, cameras) != 0) return -1;
  int status = loadModel(handle);
  for (int first = 0; first < count && status == 0; first += cameras) {
    status = analyse(handle, names, first, count - first < cameras ? count - first : cameras, folder);
  }
  return failed("DestoryHandle", handle->common_itf.DestoryHandle(&handle->common_itf)) ? -1 : status;
}

int main(int argc, char **argv) {
  int cameras = 1;
  const char *folder = ".";
  for (int option; (option = getopt(argc, argv, "c:o:")) != -1;) {
    if (option == 'o') {
      folder = optarg;
    } else if (option == 'c') {
      cameras = atoi(optarg);
    } else {
      return fputs(kUsage, stderr), 2;
    }
  }
  if (argc - optind < 2 || cameras < 1 || cameras > ZQYRA_KMT_MAX_CHANNELS) return fputs(kUsage, stderr), 2;

  /* The library logs to standard output, which this program keeps for its report. */
  report = fdopen(dup(STDOUT_FILENO), "w");
  if (!report || dup2(STDERR_FILENO, STDOUT_FILENO) < 0) return perror("camera"), 1;
  setvbuf(stdout, NULL, _IOLBF, 0);

  if (failed("SetCfgFile", ZQYRA_KMT_SetCfgFile(argv[optind])) || failed("Init", ZQYRA_KMT_Init())) return 1;
  const int count = argc - optind - 1;
  planes = calloc(count, sizeof *planes);
  const int status = planes ? run(cameras, argv + optind + 1, count, folder) : -1;
  /* What is left, a failed call has not taken: the handle gave back all that it had when it was destroyed. */
  for (int i = 0; planes && i < count; ++i) free(planes[i]);
  free(planes);
  return failed("UnInit", ZQYRA_KMT_UnInit()) || status != 0;
}
