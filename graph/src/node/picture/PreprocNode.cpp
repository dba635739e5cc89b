/*
 * Turns a batch of images into a network's input with one call that crops, scales, converts
 * colours and normalises. create() translates the description into the operation's records;
 * check_sizes() and each run() then adapt colour space and element type to the platform and
 * compare the picture size with the matrix. A run copies the image handles, gathers source and
 * target rectangles, calls the operation and then tells the listeners how the pictures were
 * placed. The array of handles is made in the first run from batch and depth, so the depth is
 * fixed from then on. The records hold pointers into the definition and into the node itself.
 */
#include "graph/src/utils/log.h"

#include "graph/src/node/picture/PreprocNode.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <cstdio>

#include "algutils/include/input_colors.h"
#include "algutils/include/kepo_image.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/include/zqyra_alg_utils.h"
#include "graph/include/inner/core/Context.h"
#include "graph/include/inner/core/Workspace.h"
#include "graph/src/core/NodeDef.h"
#include "graph/src/node/NodeSupport.h"
#include "sdk/core/load_fault.h"
#include "sdk/core/memory/utils_mem.h"

namespace KEPO::GRV {

namespace {

constexpr int64_t kMaxImages = 512;    // that the operation takes
constexpr uint32_t kFillAll = 2;       // a dst_fill_flag: nothing is drawn
constexpr uint32_t kBothRectSets = 2;  // a dst_rect_flag

// The place of the text in the list, or -1.
int32_t modeOf(const std::string &text, std::initializer_list<const char *> names, const char *what) {
  // The place is used as the operation's code, so the order of the names is part of the meaning.
  const auto found = std::find(names.begin(), names.end(), text);
  if (found != names.end()) return static_cast<int32_t>(found - names.begin());
  ALG_LOG_ERR("unSupport %s %s \n", what, text.c_str());
  ALG_LOG_ERR("0\n");
  return -1;
}

// An absolute tolerance of about 1.2e-7. It takes up the rounding of 1/255 to a float, which is
// far smaller.
bool isNear(double a, double b) {
  return std::abs(a - b) < FLT_EPSILON;
}

// Being near doesn't carry over from pair to pair: 0, 1e-7 and 2e-7 are near their neighbours, yet
// the ends are not. Hence the third comparison.
bool areAlike(const float (&values)[3]) {
  return isNear(values[0], values[1]) && isNear(values[1], values[2]) && isNear(values[0], values[2]);
}

// The modes are those of CNNPreProcessParam.
uint32_t meanMode(const float (&mean)[3], uint32_t count) {
  // A count other than 1 or 3 is treated as no mean. Three differing values such as 104, 117, 123
  // give 2, three times 128 gives 1, and zeros give 0.
  if (count != 1 && count != 3) return 0;
  if (count == 3 && !areAlike(mean)) return 2;
  return isNear(mean[0], 0) ? 0 : 1;
}

uint32_t normMode(const float (&norm)[3], uint32_t count) {
  // Three differing factors give 4, whatever they are. Otherwise the first one stands for all:
  // 1/255 gives 1, 1/128 gives 2, 1 gives 0 as nothing is scaled, and another value such as 0.017
  // gives 3.
  if (count != 1 && count != 3) return 0;
  if (count == 3 && !areAlike(norm)) return 4;
  if (isNear(norm[0], 1.0 / 255)) return 1;
  if (isNear(norm[0], 1.0 / 128)) return 2;
  return std::abs(norm[0] - 1.0) <= FLT_EPSILON ? 0 : 3;
}

// Has a span begin on an even place and end on an odd one, as chroma for two samples asks.
void alignSpan(int32_t &first, int32_t &last, int32_t size, uint32_t mode) {
  // A span from 5 to 10 becomes 6 to 11 with UP, 6 to 9 with INSIDE and 4 to 11 with OUTSIDE; the
  // remaining mode gives 4 to 9.
  const bool first_up = mode == KEPO_GRV_ALIGN_UP || mode == KEPO_GRV_ALIGN_INSIDE;
  const bool last_up = mode == KEPO_GRV_ALIGN_UP || mode == KEPO_GRV_ALIGN_OUTSIDE;
  first = (first_up ? first + 1 : first) & ~1;
  // The end is also held inside the even part of the picture: at a size of 21 the last place is
  // 19, since place 20 has no partner.
  last = std::min((last_up ? last : last - 1) | 1, (size & ~1) - 1);
}

// Both corners belong to the rectangle, so lr must stay below the size. The strict comparison of
// ul with lr asks for at least two pixels each way.
int32_t checkRect(const KEPO_Rect_t &rect, int32_t width, int32_t height) {
  const auto &[ul, lr] = rect;
  if (0 <= ul.x && ul.x < lr.x && lr.x < width && 0 <= ul.y && ul.y < lr.y && lr.y < height) return KEPO_GRV_SOK;
  ALG_LOG_ERR("Invalid rect[ul(%d,%d), lr(%d,%d)] with image wxh(%d_%d)\n", ul.x, ul.y, lr.x, lr.y, width, height);
  return -1;
}

// Moves a rectangle onto chroma borders when the image needs it. The rectangle is checked before
// anything else, so one that lies outside is refused even for images that need no alignment.
int32_t alignRect(kepo_image_t image, uint32_t output_color_space, uint32_t mode, KEPO_Rect_t &rect) {
  const int32_t width = KEPO_Image_Width(image);
  const int32_t height = KEPO_Image_Height(image);
  if (checkRect(rect, width, height) != KEPO_GRV_SOK) return -1;
  const bool subsampled =
      isOneOf(KEPO_Image_ColorSpace(image),
              {KEPO_YRA_COLORSPACE_YUV420, KEPO_YRA_COLORSPACE_YUV420SP, KEPO_YRA_COLORSPACE_YUV420SP_VU});
  // Alignment matters only where chroma is shared between pixels and is used. A gray output or an
  // image of another layout keeps the rectangle, and the mode isn't looked at.
  if (!subsampled || output_color_space == ZQYRA_COLORSPACE_GRAY) return KEPO_GRV_SOK;
  if (mode > KEPO_GRV_ALIGN_OUTSIDE) {
    ALG_LOG_ERR("Invalid align mode:%d\n", mode);
    return -1;
  }
  // A narrow span can turn inside out: 5 to 6 with INSIDE becomes 6 to 5, which the last check
  // refuses.
  alignSpan(rect.ul.x, rect.lr.x, width, mode);
  alignSpan(rect.ul.y, rect.lr.y, height, mode);
  return checkRect(rect, width, height);  // nothing may be left of a small one
}

}  // namespace

// The node passes its input through when bottom and top name the same blob. The names are tested
// for presence first, because their number is checked only in create().
CPreprocNode::CPreprocNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace)
    : INode(node_def, graph, context, workspace),
      m_def(*static_cast<const CPreprocNodeDef *>(node_def)),
      m_pass_through(!m_bottom_name.empty() && !m_top_name.empty() && m_bottom_name[0] == m_top_name[0]) {}

// The class is named in the call because a destructor doesn't dispatch to overrides of derived
// classes.
CPreprocNode::~CPreprocNode() {
  CPreprocNode::destroy();
}

int32_t CPreprocNode::create() {
  if (m_bottom_name.size() != 1 || m_top_name.size() != 1) {
    ALG_LOG_ERR("preproc node(input:%ld & output:%ld) only support one input & one output\n", m_bottom_name.size(),
                m_top_name.size());
    return m_def.noteFault(m_bottom_name.size() != 1 ? "bottom" : "top", "must name one blob");
  }
  const int32_t ret = init_params();
  GRV_CHECK(ret == KEPO_GRV_SOK);
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::init_params() {
  // The place in this list is the code itself, so "bt709" gives 3. A new name belongs at the place
  // of its code.
  const int32_t csc_mode = modeOf(m_def.m_strCscMode, {"default", "bt601", "jpeg", "bt709"}, "CscParm");
  if (csc_mode < 0) return m_def.noteFault("param/csc_mode", "is unknown");
  const int32_t resize_mode = modeOf(m_def.m_strResizeMode, {"billier", "area"}, "ResizeMode");
  if (resize_mode < 0) return m_def.noteFault("param/resize_mode", "is unknown");
  const auto fill = [this](int channel) { return static_cast<uint32_t>(m_def.m_aFillColorRGB[channel]) & 0xFF; };
  m_csc_param.size = sizeof m_csc_param;
  m_csc_param.csc_mode = csc_mode;
  m_csc_param.is_cvt_first = m_def.m_is_cvt_first;
  m_csc_param.is_fixed_scale = m_def.m_iIsFixedScale;
  // Red goes to the lowest byte: 1, 2, 3 gives 0x030201. The mask in fill keeps a number outside 0
  // to 255 from spilling into its neighbours.
  m_csc_param.fill_color = fill(0) | fill(1) << 8 | fill(2) << 16;
  m_csc_param.resize_mode = resize_mode;

  const std::vector<std::string> &types = m_def.m_preproc_top_data_type;
  // Kept apart from m_param.dest_data_type, which adapt_to_platform may replace. get_cnn_param
  // reports this declared type.
  m_declared_data_type = !types.empty() && types[0] == "fp16" ? CNN_PREPROCESS_DEST_16F : CNN_PREPROCESS_DEST_8BIT;
  m_param.size = sizeof m_param;
  m_param.mean_mode = meanMode(m_def.m_mean, m_def.m_mean_size);
  // Points into the definition instead of copying, as normalize_value does too, so the definition
  // must outlive the node.
  m_param.mean = m_def.m_mean;
  m_param.norm_mode = normMode(m_def.m_norm, m_def.m_norm_size);
  m_param.normalize_value = m_def.m_norm;
  m_param.default_fixed_scale = m_def.m_iIsFixedScale;
  // Ties m_param to this object's address: a plain copy of the node would still point to the
  // colour settings of the first.
  m_param.csc_param = &m_csc_param;
  m_param.dest_data_type = m_declared_data_type;

  // Set before any size check, since adapt_to_platform starts from this colour space and
  // picture_size depends on the result.
  if (!m_def.m_color_space.empty()) m_colorSpace = convertStrToCs(m_def.m_color_space);
  m_platform_type = m_context->m_platform_config.platform_type;
  m_ctrl = {};
  m_dst_roi = {};
  return take_utils_handle();
}

// Frees the array of handles and not the images in it. The pointer is cleared so that a second
// call, such as the destructor's after an explicit one, does nothing.
int32_t CPreprocNode::destroy() {
  if (!m_pInput) return KEPO_GRV_SOK;
  GRV_CHECK(0 == ZQYRA_SDK_Utils_Mem_FreeCpu(m_hMem, m_pInput));
  m_pInput = nullptr;
  m_host_mem_size = 0;
  return KEPO_GRV_SOK;
}

// Each step feeds the next: prepare() fills m_pInput, set_dst_roi() reads the rectangles from it,
// and process() uses both.
int32_t CPreprocNode::run() {
  if (m_pass_through) return KEPO_GRV_SOK;
  // Made at the first run and not in create(), because KEPO_GRV_NODE_SET_DEPTH may still change
  // the depth until then.
  if (!m_pInput && init_input() != KEPO_GRV_SOK) return -1;
  const int32_t imageNum = get_bottom_batch();
  GRV_CHECK(imageNum > 0);
  int32_t s32Ret = prepare(imageNum);
  GRV_CHECK(s32Ret == 0);
  if (m_print_params) print_params();

  kepo_matrix_t output = nullptr;
  s32Ret = m_workspace->get_buffer_matrix(m_top_name[0], m_name, output);
  GRV_CHECK(s32Ret == 0);
  GRV_CHECK_TEXT(set_dst_roi(imageNum) == KEPO_GRV_SOK, "PreprocLayer CNNPreProcess Failed!!!");
  // The listeners come after the operation, as they are sent its dst_fill_result. A listener that
  // fails makes the run fail.
  if (process(imageNum, output) != KEPO_GRV_SOK || notify(imageNum) != KEPO_GRV_SOK) return -1;
  // With five dimensions the images of one clip share a batch entry: 16 images at a depth of 8
  // leave a batch of 2.
  s32Ret = setActiveBatch(output, KEPO_Matrix_Ndims(output) == 5 ? imageNum / m_depth : imageNum);
  GRV_CHECK(s32Ret == 0);
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::init_input() {
  GRV_CHECK_TEXT(static_cast<int32_t>(m_batch_size) >= 1, "((m_batch_size) >= (1))");
  GRV_CHECK(((m_depth) >= (1)));
  // Multiplied in 64 bits so that the product can't wrap before it is cut: a batch of 128 with a
  // depth of 16 would be 2048 and becomes 512. check_output refuses larger runs.
  m_input_capacity = std::min(int64_t{m_batch_size} * m_depth, kMaxImages);  // a model file may claim any batch
  const uint64_t bytes = m_input_capacity * sizeof(kepo_image_t);
  m_pInput = static_cast<kepo_image_t *>(ZQYRA_SDK_Utils_Mem_CallocCpu(m_hMem, bytes));
  GRV_CHECK_NOT_NULL(m_pInput);
  m_host_mem_size = bytes;
  // Room for a source and a target rectangle for each image, so later runs needn't allocate.
  m_rects.reserve(2 * m_input_capacity);
  return KEPO_GRV_SOK;
}

// check_output goes first because it holds imageNum to the capacity of m_pInput. Together with the
// comparison against the number of images given, this keeps the copy below within the array.
int32_t CPreprocNode::prepare(int32_t imageNum) {
  if (check_output(imageNum) != KEPO_GRV_SOK) return -1;
  const std::vector<kepo_image_t> *const images = m_workspace->get_buffer(m_bottom_name[0])->imagesOf(m_name);
  GRV_CHECK_TEXT(images, "m_images is empty, please call set_image first");
  const auto num = static_cast<int32_t>(images->size());
  GRV_CHECK(imageNum == num);
  // Only the handles are copied, so the images must stay alive until the run and its listeners are
  // done.
  std::copy(images->begin(), images->end(), m_pInput);
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::check_output(int32_t num) {
  kepo_matrix_t syncMatrix = nullptr;
  m_workspace->get_buffer_matrix(m_top_name[0], m_name, syncMatrix);
  // The result of the call above isn't looked at; a matrix that stayed null or is otherwise
  // invalid is caught here.
  GRV_CHECK(KEPO_Matrix_Is_Valid(syncMatrix));
  // Five dimensions mean a clip, with its depth at place 2. It must equal the node's depth, as
  // run() divides the batch by that.
  const bool has_depth = KEPO_Matrix_Ndims(syncMatrix) == 5;
  const int32_t d = has_depth ? KEPO_Matrix_Size(syncMatrix, 2) : 1;
  if (has_depth) GRV_CHECK(((d) == (m_depth)));
  // A network that does not lead the net's batch may take more images than this node.
  GRV_CHECK_TEXT(num <= std::min(int64_t{KEPO_Matrix_Size(syncMatrix, 0)} * d, m_input_capacity),
                 "((num) <= (batch * d))");
  // Must come before picture_size, because the platform may switch the colour space and with it
  // the number of rows for a picture.
  adapt_to_platform(KEPO_Matrix_Type(syncMatrix));
  const auto [new_w, new_h] = picture_size(syncMatrix);
  if (m_def.m_resize_width == new_w && m_def.m_resize_height == new_h) return KEPO_GRV_SOK;
  ALG_LOG_ERR(
      "m_colorSpace:%d  m_resize_width:%d(json) != new_w:%d(prototxt)   or   m_resize_height(json):%d != "
      "new_h:%d(prototxt)\n",
      m_colorSpace, m_def.m_resize_width, new_w, m_def.m_resize_height, new_h);
  ALG_LOG_ERR(" [new_w new_h] please check prototxt input layer w and h\n");
  ALG_LOG_ERR(
      " [m_resize_width m_resize_height] please check model json Preproc node resize_width and resize_height\n");
  return -1;
}

// Reports at load what check_output would otherwise find in the first run. A node that passes its
// input through, or one whose output has no matrix, has nothing to compare.
int32_t CPreprocNode::check_sizes() {
  const kepo_matrix_t output = m_pass_through ? nullptr : find_matrix(m_top_name[0]);
  if (!output) return KEPO_GRV_SOK;
  adapt_to_platform(KEPO_Matrix_Type(output));
  const auto [width, height] = picture_size(output);
  // When chroma has a matrix of its own, the single output doesn't hold all the colours, so the
  // colour test is left out. This is asked after adapt_to_platform, which may have switched to
  // NV12. A colour fault is reported ahead of a size fault.
  std::string fault = has_chroma_matrix() ? "" : faultOfColors(m_def, output, m_ctrl.dst_cs);
  if (fault.empty()) fault = faultOfSize(m_def, width, height);
  if (fault.empty()) return KEPO_GRV_SOK;
  yra::noteLoadFault("%s", fault.c_str());
  return -1;
}

std::string CPreprocNode::faultOfColors(const CPreprocNodeDef &def, kepo_matrix_t input, uint32_t color_space) {
  if (yra::takesColorSpace(input, color_space)) return {};
  return "the node \"" + def.m_name + "\" has the color_space \"" + def.m_color_space +
         "\", which its network's input can't take";
}

std::string CPreprocNode::faultOfSize(const CPreprocNodeDef &def, int32_t width, int32_t height) {
  const auto fault = [&](const char *key, int32_t own, int32_t taken) {
    return "the node \"" + def.m_name + "\" has the " + key + ' ' + std::to_string(own) + ", but its network takes " +
           std::to_string(taken);
  };
  // Width is compared first, so when both are wrong only the width is named.
  if (def.m_resize_width != width) return fault("resize_width", def.m_resize_width, width);
  return def.m_resize_height == height ? "" : fault("resize_height", def.m_resize_height, height);
}

// Some platforms take other colour spaces and element types than their models name.
void CPreprocNode::adapt_to_platform(uint32_t matrix_type) {
  // The order counts: the platform rules below override the engine's choice. Running this again on
  // its own result changes nothing, which matters as it runs at load and again in each run.
  if (m_infer_engine == "extnpu" && m_colorSpace == ZQYRA_COLORSPACE_RGB24P) m_colorSpace = ZQYRA_COLORSPACE_BGR24P;
  if (m_platform_type == 32 && m_colorSpace != ZQYRA_COLORSPACE_GRAY) m_colorSpace = ZQYRA_COLORSPACE_NV21;
  if (m_platform_type == 37 && m_colorSpace != ZQYRA_COLORSPACE_GRAY) m_colorSpace = ZQYRA_COLORSPACE_NV12;
  m_ctrl.dst_cs = zqyraCsToKepoCs(m_colorSpace);

  // Matrix types that no rule here names leave the element type as it stands, at first the
  // declared one.
  if (matrix_type == KEPO_MATRIX_32S_Q12) m_param.dest_data_type = CNN_PREPROCESS_DEST_32S_Q12;
  if (matrix_type == KEPO_MATRIX_32F) m_param.dest_data_type = CNN_PREPROCESS_DEST_32F;
  if ((matrix_type == KEPO_MATRIX_16S && isOneOf(m_platform_type, {25, 46})) ||
      (matrix_type == KEPO_MATRIX_8U && m_platform_type == 78)) {
    m_param.dest_data_type = CNN_PREPROCESS_DEST_8U_ONLY;
  }
}

// Width and height of the pictures in the node's output.
std::pair<int32_t, int32_t> CPreprocNode::picture_size(kepo_matrix_t output) const {
  // On these platforms a gray picture still lies in a matrix with chroma rows, so its height is
  // worked out as for YUV.
  const bool gray_as_yuv =
      m_colorSpace == ZQYRA_COLORSPACE_GRAY && isOneOf(m_platform_type, {12, 24, 29, 36, 38, 39, 40, 68});
  // Stacked pictures carry half as many chroma rows below the luma: 1080 rows hold a picture 720
  // high. Where chroma has its own matrix, the rows are luma alone.
  const bool stacked = (hasChromaRows(m_colorSpace) || gray_as_yuv) && !has_plane_matrices();
  // Rows sit at dimension 2, or at 3 when a depth comes before them; the width follows directly.
  const int32_t first = KEPO_Matrix_Ndims(output) == 5 ? 3 : 2;
  const int32_t rows = KEPO_Matrix_Size(output, first);
  return {KEPO_Matrix_Size(output, first + 1), static_cast<int32_t>(stacked ? int64_t{rows} * 2 / 3 : rows)};
}

// Whether networks take chroma in a matrix of its own.
bool CPreprocNode::has_plane_matrices() const {
  return isOneOf(m_platform_type, {11, 58, 88, 102});
}

// The platform alone isn't enough: the second matrix is used only when the colour space, after
// adapt_to_platform, is NV12.
bool CPreprocNode::has_chroma_matrix() const {
  return has_plane_matrices() && m_colorSpace == ZQYRA_COLORSPACE_NV12;
}

// Checks the stored rectangles against this run, since the number of images wasn't known when they
// were stored.
int32_t CPreprocNode::check_dst_roi(int32_t num) const {
  const int32_t count = m_dst_roi.num;
  if (count < 0 || static_cast<uint32_t>(count) > m_batch_size) {
    ALG_LOG_ERR("input dst_roi_num[%d] must be equal inputNum[%d], and greater than or equal to 0\n", count, num);
    return -1;
  }
  // Either one rectangle serves all images or each image has its own. For 4 images, 0, 1 or 4 pass
  // and 2 is refused.
  if (count > 1 && count < num) {
    ALG_LOG_ERR("input dst_roi_num[%d] is not 0 or 1, must be greater thane or equal current batch[%d]\n", count, num);
    return -1;
  }
  const int32_t width = m_def.m_resize_width;
  const int32_t height = m_def.m_resize_height;
  for (int32_t i = 0; i < count; ++i) {
    const auto &[ul, lr] = m_dst_roi.rects[i];
    // Corners are inclusive and may coincide here, so a target of a single pixel is allowed,
    // unlike in checkRect.
    if (0 <= ul.x && ul.x <= lr.x && lr.x < width && 0 <= ul.y && ul.y <= lr.y && lr.y < height) continue;
    ALG_LOG_ERR("%d dst roi[%d %d %d %d] not in dst width height[%d %d]\n", i, ul.x, ul.y, lr.x, lr.y, width, height);
    return -1;
  }
  return KEPO_GRV_SOK;
}

// Gathers the rectangles of a run.
int32_t CPreprocNode::set_dst_roi(int32_t num) {
  if (check_dst_roi(num) != KEPO_GRV_SOK) return -1;
  // Cuts off the target rectangles of the last run; the loop then overwrites what is left.
  m_rects.resize(num);
  m_ctrl.disable_roi = 0;
  for (int32_t i = 0; i < num; ++i) {
    GRV_CHECK_TEXT(KEPO_Image_GetROI(m_pInput[i], &m_rects[i]) == 0,
                   "PreprocLayer CNNPreProcess get src roi Failed!!!");
    const auto &[ul, lr] = m_rects[i];
    // Corners are inclusive, so an image of 640 by 480 is whole from (0,0) to (639,479).
    const bool whole = ul.x == 0 && ul.y == 0 && lr.x == KEPO_Image_Width(m_pInput[i]) - 1 &&
                       lr.y == KEPO_Image_Height(m_pInput[i]) - 1;
    if (!whole) m_ctrl.disable_roi = 1;
  }
  const std::vector<KEPO_Rect_t> &places = m_dst_roi.rects;
  // The targets follow all the sources in the same list. Two images sharing one place give source
  // 0, source 1, place, place. check_dst_roi has made sure that i stays within the list when there
  // are several.
  for (int32_t i = 0; i < num && !places.empty(); ++i) m_rects.push_back(places[places.size() == 1 ? 0 : i]);
  // Tells the operation that a second set of rectangles follows. It is written in each run, so
  // removing the places takes effect at the next one.
  m_ctrl.dst_rect_flag = places.empty() ? 0 : kBothRectSets;
  m_ctrl.dst_fill_flag = m_dst_roi.fill_flag;
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::process(int32_t num, kepo_matrix_t output) {
  kepo_matrix_t planes[] = {output, nullptr};
  void *dst = output;
  // Here dst changes its meaning from one matrix to an array of two, and dst_matrix_num is what
  // tells the operation so. Both must be set together.
  if (has_chroma_matrix()) {
    const int32_t s32Ret = m_workspace->get_buffer_secondary_matrix(m_top_name[0], m_name, planes[1]);
    GRV_CHECK(((s32Ret) == (0)));
    m_ctrl.dst_matrix_num = 2;
    dst = planes;
  }
  const int status = ZQYRA_ALG_Utils_CnnPreProcess(m_hUtils, m_pInput, m_rects.data(), num, dst, &m_param, &m_ctrl);
  GRV_CHECK_TEXT(status == 0, "PreprocLayer CNNPreProcess Failed!!!");
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::notify(int32_t num) const {
  for (const auto &[command, node] : m_listeners) {
    // Listeners register with a command, and it is also what they are sent. Those with other
    // commands are passed over, because the record below suits only these three.
    if (!isOneOf(command, {yolo_set_rectify_params, KEPO_GRV_NODE_VLFUSION_SET_RECTIFY_PARAMS, set_rectify_params})) {
      continue;
    }
    kepo_grv_preproc_info_t info{};
    info.imgNum = num;
    info.fix_mode = m_csc_param.is_fixed_scale;
    // Lent for the call: the next run overwrites this array, so a listener that needs the handles
    // for longer has to copy them.
    info.pImage = m_pInput;
    info.correct_align_size = m_ctrl.dst_fill_result;
    const int32_t s32Ret = node->control(command, &info);
    GRV_CHECK(KEPO_GRV_SOK == s32Ret);
  }
  return KEPO_GRV_SOK;
}

void CPreprocNode::print_params() const {
  printf("***************preproc(%s) runtime params**************\n", m_name.c_str());
  printf("m_use_algutils_flag:1\n");
  printf("mean_mode:%d\n", m_param.mean_mode);
  printf("mean_value:%f,%f,%f\n", m_def.m_mean[0], m_def.m_mean[1], m_def.m_mean[2]);
  printf("norm_mode:%d\n", m_param.norm_mode);
  printf("norm_value:");
  for (uint32_t i = 0; i < m_def.m_norm_size; ++i) printf("%s%f", i == 0 ? "" : ",", m_def.m_norm[i]);
  printf("\nis_fixed_scale:%d\n", m_csc_param.is_fixed_scale);
  printf("is_cvt_first:%d\n", m_csc_param.is_cvt_first);
  printf("fill_color:0x%x\n", m_csc_param.fill_color);
  printf("****************************************************\n");
}

// As the type of param follows from the command alone, a wrong pairing can't be noticed here.
// Questions are answered from the definition or the current state, and unknown commands fail.
int32_t CPreprocNode::control(uint32_t command, void *param) {
  GRV_CHECK_NOT_NULL(param);
  switch (command) {
    case KEPO_GRV_NODE_PREPROC_GET_OUTPUT_SIZE:
      return answer(param, kepo_grv_reso_t{static_cast<uint16_t>(m_def.m_resize_width),
                                           static_cast<uint16_t>(m_def.m_resize_height)});
    case KEPO_GRV_NODE_PREPROC_GET_COLOR_SPACE:
      // The current value, which is the description's until adapt_to_platform has run and may
      // differ afterwards.
      return answer(param, zqyraCsToKepoCs(m_colorSpace));
    case KEPO_GRV_NODE_PREPROC_GET_SCALE_MODE:
      return answer(param, grvScaleToKepoScale(m_def.m_iIsFixedScale));
    case KEPO_GRV_NODE_PREPROC_ALIGN_RECT:
      return align_rects(static_cast<const kepo_grv_align_rect_t *>(param));
    case KEPO_GRV_NODE_PREPROC_GET_OUTPUT_INFO:
      return get_output_info(*static_cast<infer_name_type_t *>(param));
    case KEPO_GRV_NODE_PREPROC_GET_CNN_PARAM:
      return get_cnn_param(*static_cast<CNNPreProcessParam *>(param));
    case KEPO_GRV_NODE_PREPROC_SET_DST_ROI:
      return store_dst_roi(*static_cast<const kepo_grv_dst_roi_t *>(param));
    case KEPO_GRV_NODE_SET_DEPTH:
      return set_depth(*static_cast<const int32_t *>(param));
    case KEPO_GRV_NODE_ADD_LISTENER:
      GRV_CHECK_TEXT(static_cast<const kepo_grv_listener_t *>(param)->node, "(NULL != (node))");
      // The record is copied, but the node in it is borrowed and must stay alive as long as this
      // one may run.
      m_listeners.push_back(*static_cast<const kepo_grv_listener_t *>(param));
      return KEPO_GRV_SOK;
    case KEPO_GRV_NODE_SET_INFER_ENGINE:
      // Counts from the next adapt_to_platform, so it should arrive before the sizes are checked.
      m_infer_engine = static_cast<const char *>(param);
      return KEPO_GRV_SOK;
    case KEPO_GRV_NODE_GET_MEMINFO:
      return get_meminfo(param);
    default:
      ALG_LOG_ERR("unsupport cmd : 0x%x\n", command);
      return -1;
  }
}

int32_t CPreprocNode::align_rects(const kepo_grv_align_rect_t *pAligns) const {
  GRV_CHECK_NOT_NULL(pAligns->image);
  GRV_CHECK_NOT_NULL(pAligns->pRectIn);
  GRV_CHECK_NOT_NULL(pAligns->pRectOut);
  GRV_CHECK(((pAligns->num) > (0)));
  for (int32_t i = 0; i < pAligns->num; ++i) {
    // Works on a copy, so pRectIn and pRectOut may be the same array and a refused rectangle is
    // not written. Those before it have been written by then.
    KEPO_Rect_t rect = pAligns->pRectIn[i];
    const int32_t ret = alignRect(pAligns->image[i], m_colorSpace, pAligns->align_mode, rect);
    GRV_CHECK(((ret) == (0x0)));
    pAligns->pRectOut[i] = rect;
  }
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::get_output_info(infer_name_type_t &record) const {
  GRV_CHECK(!m_top_name.empty());
  record.value = static_cast<int32_t>(zqyraCsToKepoCs(m_colorSpace));
  return answerText(record.name, sizeof record.name, m_top_name[0]);
}

// Fills a record whose three pointers the caller has already set to memory of its own. The values
// are copied there, so nothing in the record points back into the node.
int32_t CPreprocNode::get_cnn_param(CNNPreProcessParam &out) const {
  GRV_CHECK_TEXT(out.mean, "CNNPreProcess Param mean can't be empty!!!");
  GRV_CHECK_TEXT(out.normalize_value, "CNNPreProcess Param normalize_value can't be empty!!!");
  GRV_CHECK_TEXT(out.csc_param, "CNNPreProcess Param csc_param can't be empty!!!");
  out.size = sizeof out;
  out.mean_mode = m_param.mean_mode;
  out.norm_mode = m_param.norm_mode;
  out.reserved0 = out.reserved1 = 0;
  // The type from the description, even when the platform or the matrix has made the node use
  // another.
  out.dest_data_type = m_declared_data_type;
  // The record is the operation's, which only reads these.
  std::copy_n(m_def.m_mean, m_def.m_mean_size, const_cast<float *>(out.mean));
  // Copies as many values as the description has, so the caller's arrays need room for that many,
  // as for the mean above.
  std::copy_n(m_def.m_norm, m_def.m_norm_size, const_cast<float *>(out.normalize_value));
  *out.csc_param = m_csc_param;
  return KEPO_GRV_SOK;
}

// Keeps the rectangles for the coming runs, until another call replaces them. They are checked
// against size and batch only in check_dst_roi.
int32_t CPreprocNode::store_dst_roi(const kepo_grv_dst_roi_t &roi) {
  static constexpr KEPO_Rect_t kAnyRect{{0, 0}, {1, 1}};
  // With kFillAll the caller's rectangles are ignored, but one is still needed for the flag to
  // take effect. This one passes the check for any output of at least 2 by 2.
  const KEPO_Rect_t *const rects = roi.mode == kFillAll ? &kAnyRect : roi.rect;
  // Without rectangles the count becomes 0 whatever the caller says, which takes back earlier
  // places and clears the fill flag.
  m_dst_roi.num = roi.mode == kFillAll ? 1 : rects ? roi.num : 0;
  m_dst_roi.fill_flag = m_dst_roi.num != 0 ? roi.mode : 0;
  // A negative count gives an empty list here but stays in num, so that check_dst_roi refuses the
  // next run.
  m_dst_roi.rects.assign(rects, rects + std::max(m_dst_roi.num, 0));
  return KEPO_GRV_SOK;
}

int32_t CPreprocNode::set_depth(int32_t depth) {
  // The capacity of m_pInput was worked out from the depth. Setting the same depth again is
  // accepted at any time.
  GRV_CHECK_TEXT(!m_pInput || depth == m_depth, "the depth can't change after the first run");
  m_depth = depth;
  return KEPO_GRV_SOK;
}

}  // namespace KEPO::GRV
