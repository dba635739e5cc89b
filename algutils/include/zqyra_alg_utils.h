// The utility operations on matrices and images, by family.
//
// All begin with checks: a bad argument gives -2, and the log shows the condition that failed; nothing was written.
// Otherwise the result is the operation's: 0, -1 when no unit could do it, -3 for an element type that the kernel does
// not take (-1 where the operation tries one unit after the other). A count stands behind an array of so many handles,
// 1 to 1024 where nothing else is said.
//
// Two handles of a call must not share memory when one of them is written. Only ImageCopy, ConvertCS, BilinearResize,
// ResizeWithCS, MatrixResize and GridSample test it: they refuse what would spoil a source. Regions of one picture that
// do not touch are no such thing, nor is a source whose elements are overwritten one by one: RGB by BGR, NV12 by grey.
//
// A utility handle is used by one thread at a time, and so is whatever an operation made with it; what was made is
// destroyed before the handle.
#pragma once

#include "algutils/include/zqyra_alg_utils_types.h"

extern "C" {

struct DewarpMapHandle;
struct FeatureMatchHandle;
struct KcfTrackerHandle;
struct ProposalHandle;
struct RayIntersectAccelHandle;
struct SuperPixelHandle;
struct ThinPlateSplineHandle;

// The handle.
int ZQYRA_ALG_Utils_Create(void **handle, const zqyra_alg_utils_create_param_tag *param);
int ZQYRA_ALG_Utils_Destroy(void *handle);
// Has a unit ("C", "ARM", "NVT_NUE2", "NVT_IVE") run an operation, named as in the statistics ("Hist", "Crc32").
int ZQYRA_ALG_Utils_SetAccUnit(void *handle, const char *opr, const char *unit);
// The calls that a unit served, of one operation or (null) of all; -1 without statistics.
int ZQYRA_ALG_Utils_GetAccUnitRunStat(void *handle, const char *opr, const char *unit);
// While the flag is not 0, a success is the type of the unit that ran the operation.
int ZQYRA_ALG_Utils_SetTestMode(void *handle, uint32_t flag);
int ZQYRA_ALG_Utils_SetStream(void *handle, void *stream);  // -1: no unit has streams
// Writes a table of which unit has a kernel of its own for what; null: to standard output.
int ZQYRA_ALG_Utils_GetOptInfo(void *handle, const char *path);

// Before and behind a network. Of the sources there are 1 to 512, of the layers 1 to 32.
int ZQYRA_ALG_Utils_CnnPreProcess(void *handle, const kepo_image_t *src_image, KEPO_Rect_t *rect, uint32_t src_num,
                                  void *dst, CNNPreProcessParam *param, zqyra_alg_utils_cnnpre_param_tag *ctrl);
// The decoders leave their rows as the active ones of the result. None is active after -1, or when tensors do not fit
// each other; an argument that is wrong in itself (-2) leaves the result as it was. What a network gave as infinite or
// as no number makes no row.
int ZQYRA_ALG_Utils_YoloPostProcess(void *handle, zqyra_alg_utils_yolopost_config_tag *config,
                                    const kepo_matrix_t *layer_data, float **layer_bias, uint32_t layer_num,
                                    uint32_t *numboxes_t, kepo_matrix_t result);
// cls (32S) and cls_score: images, queries; box: images, queries, and x1, y1, x2, y2 in parts of the input.
int ZQYRA_ALG_Utils_Detr(void *handle, zqyra_alg_utils_detr_config_tag *config, kepo_matrix_t cls, kepo_matrix_t box,
                         kepo_matrix_t cls_score, kepo_matrix_t result);
// For each of up to 30 layers: the logits (images, cells, words), the distances to the anchors (images, 4, H, W), the
// centerness (images, 1, H, W) or (images, cells), and the anchors' corners (4, H x W). alt_logits replace the logits;
// they and the centerness may be null.
int ZQYRA_ALG_Utils_VL_Fusion_Head(void *handle, zqyra_alg_utils_vl_fusion_head_config_tag *config,
                                   const kepo_matrix_t *dot_product_logits, const kepo_matrix_t *alt_logits,
                                   const kepo_matrix_t *box_regression, const kepo_matrix_t *centerness,
                                   const kepo_matrix_t *anchor, uint32_t layer_num, kepo_matrix_t result);
// Joins the inputs of each image, splits them in the given proportions, and writes a topn_result_row for each split.
int ZQYRA_ALG_Utils_TopN_process(void *handle, const kepo_matrix_t *in_data, int32_t in_num, uint32_t split_num,
                                 const uint32_t *split_array, const uint32_t *top_number, const float *score_thresh,
                                 kepo_matrix_t result_mat);
// Finds one row of the result; the addresses point into the matrix.
int ZQYRA_ALG_Utils_TopN_result(kepo_matrix_t result_mat, uint32_t batchIndex, uint32_t splitIndex, uint32_t *topNumber,
                                float **topValues, int32_t **topIndex);
// src: the feature map and the boxes, a row of x1, y1, x2, y2 each, or of five values with the image first.
// dst: boxes, channels, pooled_h, pooled_w.
int ZQYRA_ALG_Utils_RoiAlign(void *handle, const kepo_matrix_t src[2], kepo_matrix_t dst,
                             const zqyra_alg_utils_roialign_param_tag *roi_align_param);
// src: the boxes (images, boxes, 4) and the scores (images, classes, boxes). Rows of dst: class, score, x1, y1, x2, y2.
// Those of an image fall by score; with output_index or an nms_decay below 1 they stand class by class. index counts
// the boxes through all images. -1 when it or dst has too few rows.
int ZQYRA_ALG_Utils_Multiclass_Nms(void *handle, const kepo_matrix_t src[2], kepo_matrix_t dst, kepo_matrix_t index,
                                   const zqyra_alg_utils_multiclass_nms_param_tag *multiclass_param);
// Of each cloud: points (count, 4) of x, y, z and intensity; features (1, pillars, points of a pillar, 10); coords
// (1, 1, pillars, 2) of column and row. Pillars beyond those that were found stay as they are.
// The one element of pillar_nums is of type 32F, but holds the bits of an unsigned integer.
int ZQYRA_ALG_Utils_PointPillars_Points2Features(void *handle, const kepo_matrix_t *points, uint32_t num,
                                                 kepo_matrix_t *features, kepo_matrix_t *coords,
                                                 kepo_matrix_t *pillar_nums,
                                                 zqyra_alg_utils_pointpillars_points2features_param_tag *ctrl);
int ZQYRA_ALG_Utils_PolygonCalcIOU(void *handle, const kepo_matrix_t *polygon_a, const kepo_matrix_t *polygon_b,
                                   uint32_t num, kepo_matrix_t *result_iou);

int ZQYRA_ALG_Proposal_Create(void *handle, ProposalHandle **proposal_handle,
                              zqyra_alg_utils_proposal_param_tag proposal_param);
uint32_t ZQYRA_ALG_Proposal_GetMemSize(const ProposalHandle *proposal_handle);
// Rows of top_roi: image, x1, y1, x2, y2; -1 when it or top_score, which may be null, has too few for all images.
int ZQYRA_ALG_Proposal_Process(void *handle, ProposalHandle *proposal_handle, kepo_matrix_t bottom_score,
                               kepo_matrix_t bottom_anchor, kepo_matrix_t bottom_im_info, kepo_matrix_t top_roi,
                               kepo_matrix_t top_score);
int ZQYRA_ALG_Proposal_Destroy(ProposalHandle *proposal_handle);

// Tensors.
// Between any two element types and storage orders, saturating. The sizes agree; only dimension 0 may be active in
// part, from 0 on. Fixed-point values are rescaled by the fraction bits; a destination with a scale or a bias receives
// x / scale + bias instead, and a source must have neither. Pairs before one that fails stay converted.
int ZQYRA_ALG_Utils_DataTypeConvert(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst);
// C = alpha op(A) op(B) + beta C, for 32F, or 8S into 8S or 32S. A list of one matrix serves every product. The active
// rows of op(A) give the active rows of C, which is neither of its factors. With beta 0, C is not read.
int ZQYRA_ALG_Utils_MatrixMultiply(void *handle, const kepo_matrix_t *matA, uint32_t numA, const kepo_matrix_t *matB,
                                   uint32_t numB, kepo_matrix_t *matC, zqyra_alg_utils_matrix_multiply_param_tag *ctrl);
int ZQYRA_ALG_Utils_WeightedSum(void *handle, const kepo_matrix_t *src, uint32_t src_num, kepo_matrix_t dst,
                                const float *weights, zqyra_alg_utils_weighted_sum_param_tag *ctrl);
// The largest or smallest element along an axis, or its position, from and into any of 8U to 64F. A destination has the
// source's dimensions without the reduced ones; when all are reduced, its first element is the result. Only the active
// part of dimension 0, from 0 on, is read. A value that an integer type cannot hold keeps its low bits.
int ZQYRA_ALG_Utils_Reduce(void *handle, const kepo_matrix_t *ssrc, int32_t num, kepo_matrix_t *dst,
                           zqyra_alg_utils_reduce_param_tag *ctrl);
// The position of the first largest element along the axis, from any of 8U to 64F into 32S or, of up to 254 elements,
// 8U. A destination has the source's other dimensions; both are active as a whole.
int ZQYRA_ALG_Utils_ArgMax(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, uint32_t axis);
// Over all dimensions from axis on as one, from 32F or 32S_Q12 into 32F; also in place. Active ranges do not count.
int ZQYRA_ALG_Utils_Approximate_SoftMax(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                        int32_t axis, zqyra_alg_utils_softmax_approximate_mode_tag mode);
// Dimension j of a destination is dimension axis[j] of its source. For four dimensions and elements of four bytes. What
// is active in the source, from 0 on, becomes what is active in the destination; of one that does not fit, nothing is.
int ZQYRA_ALG_Utils_TransPose(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                              const uint32_t *axis);
int ZQYRA_ALG_Utils_Convolution2D(void *handle, kepo_matrix_t input, kepo_matrix_t output, kepo_matrix_t weight,
                                  kepo_matrix_t scale, kepo_matrix_t bias, zqyra_alg_utils_conv2d_param_tag *ctrl);
// Resizes N x C x H x W of 32F. The destinations have the height and width that the record asks for.
int ZQYRA_ALG_Utils_InterPolate(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                const zqyra_alg_utils_interpolate_param_tag *interpolate_param);
int ZQYRA_ALG_Utils_GridSample(void *handle, const kepo_matrix_t *src_mat, int32_t num, kepo_matrix_t *dst_mat,
                               const kepo_matrix_t *grid_mat, zqyra_alg_utils_gridsample_param_tag *ctrl);
int ZQYRA_ALG_Utils_DataScatter(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                                kepo_matrix_t pos_x, kepo_matrix_t pos_y, zqyra_alg_utils_datascatter_param_tag *ctrl);

// Text. The dictionary lives in the handle; the counts have no upper bound.
// A handle holds one dictionary, in which word ptr[k] has index k. It has room for one added word.
int ZQYRA_ALG_Utils_NLP_DictCreateFromInt(void *handle, const int32_t *ptr, int32_t count);
int ZQYRA_ALG_Utils_NLP_DictDestroy(void *handle);
int ZQYRA_ALG_Utils_NLP_DictExtendSpecial(void *handle, const zqyra_alg_utils_dict_special_tag *specials, int32_t size);
// Rows of words into rows of indices, and one length for each row; all of 32S. Unknown words, and what is behind a
// row's length, get their special token; without one, dst keeps what it held there.
int ZQYRA_ALG_Utils_NLP_WordInDict(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *len, int32_t num,
                                   kepo_matrix_t *dst);
// Integers of 8U to 32S. A destination has the classes as one more dimension; a value outside counts as the nearest.
int ZQYRA_ALG_Utils_NLP_OneHot(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst);
// The best path of tags for each sequence. src (32F): sequences, steps, tags; len (32S): sequences; dst (32S):
// sequences, steps, written up to each length; transitions_net[j][k]: the score from tag j to tag k. A length above the
// number of steps fails the call.
int ZQYRA_ALG_Utils_NLP_Viterbi(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *len,
                                kepo_matrix_t transitions_net, kepo_matrix_t start_transitions,
                                kepo_matrix_t end_transitions, int32_t num, kepo_matrix_t *dst);

// CRC-32 of the bytes, continued from *crc, which is 0 at first.
int ZQYRA_ALG_Utils_CRC32_u64(void *handle, const void *buf, uint64_t len, uint32_t *crc);
int ZQYRA_ALG_Utils_CRC32(void *handle, const void *buf, uint32_t len, uint32_t *crc);

// Elements and neighbourhoods of 2-D matrices, whose rows may be padded but have no gaps between the columns. Of masks,
// references, rectangles and records with a count there is one for all pairs or one for each. A destination may be its
// source.
// Saturating, on 8U to 32F and 8UC2. ABS converts to the destination's type; it and BITNOT need no src2.
int ZQYRA_ALG_Utils_Arithmetic(void *handle, const kepo_matrix_t *src1, const kepo_matrix_t *src2, uint32_t num,
                               kepo_matrix_t *dst, zqyra_alg_utils_arithmetic_param_tag *ctrl);
// 256 counts of 32S for each 8U picture, of the pixels whose mask is not 0.
int ZQYRA_ALG_Utils_CalcHist(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                             uint32_t maskNum, kepo_matrix_t *pHistOut, zqyra_alg_utils_calchist_info_tag *ctrl);
// Up to 32 pairs of one type, 8U to 32F. All five values lie in 0 to 255 (8U), -127 to 127 (8S), 0 to 65535 (16U) or 0
// to 32767.
int ZQYRA_ALG_Utils_Thresh(void *handle, const kepo_matrix_t *src, kepo_matrix_t *dst, uint32_t num,
                           zqyra_alg_utils_thresh_param_tag *ctrl);
// bias + x or bias - x of 8U; a pixel whose mask is 0 is copied. With a bit16_range, no mask and a whole scale: 16U
// into 8U, 16S into 8S, or 16S into 8U, which takes the magnitude unless there is a bias.
int ZQYRA_ALG_Utils_LinearMapping(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                                  uint32_t maskNum, kepo_matrix_t *dst, zqyra_alg_utils_linear_mapping_param_tag *ctrl);
int ZQYRA_ALG_Utils_LutMapping(void *handle, const kepo_matrix_t *src, uint32_t num, const kepo_matrix_t *mask,
                               uint32_t maskNum, kepo_matrix_t *dst, kepo_matrix_t lut);
// Where the mask holds one of up to 8 labels, a pixel is replaced: by that of ref, or else by refValue.
int ZQYRA_ALG_Utils_MaskHideOut(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t mask,
                                kepo_matrix_t *dst, const kepo_matrix_t *ref, uint32_t refNum, const float *refValue,
                                uint32_t refValueNum, kepo_matrix_t maskValue);
// Fills a destination, or a rectangle of it, with the window of the source that begins at src_left and src_top.
int ZQYRA_ALG_Utils_ClipRectangle(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                  zqyra_rect_tag *dst_rect, uint32_t num_rect,
                                  zqyra_alg_utils_clip_rectangle_param_tag *ctrl, uint32_t num_ctrl);
// The active part into an active part of the same lengths and type, in any number of dimensions and storage order.
int ZQYRA_ALG_Utils_MatrixCopy(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst);
int ZQYRA_ALG_Utils_Blur(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                         zqyra_alg_utils_blur_param_tag *ctrl);
int ZQYRA_ALG_Utils_MedianBlur(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                               zqyra_alg_utils_medianblur_param_tag *ctrl);
int ZQYRA_ALG_Utils_Dilate(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                           zqyra_alg_utils_dilate_erode_param_tag *ctrl);
int ZQYRA_ALG_Utils_Erode(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_dilate_erode_param_tag *ctrl);
// The three derivatives go from 8U into 16S. A result that 16 bits cannot hold wraps around.
int ZQYRA_ALG_Utils_Sobel(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst, int32_t dx,
                          int32_t dy, zqyra_alg_utils_sobel_param_tag *ctrl);
int ZQYRA_ALG_Utils_Laplacian(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst,
                              zqyra_alg_utils_laplace_param_tag *param);
int ZQYRA_ALG_Utils_LoG(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *tmp, kepo_matrix_t *dst,
                        zqyra_alg_utils_blur_param_tag *blur_param, zqyra_alg_utils_laplace_param_tag *laplace_param);
int ZQYRA_ALG_Utils_Canny(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_canny_param_tag *ctrl);
int ZQYRA_ALG_Utils_CLAHE(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_CLAHE_param_tag *ctrl);
// The Sobel gradient of 8U: its magnitude as 16U and, unless ang is null, its direction as 8U.
int ZQYRA_ALG_Utils_MagAndAng(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *mag,
                              kepo_matrix_t *ang, zqyra_alg_utils_mag_and_ang_param_tag *ctrl);
// Of 8U, into 32S, 32F or 64F of its size, or with a row and a column of zeros in front. sum or sqsum may be null;
// tilted is ignored.
int ZQYRA_ALG_Utils_Integral(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *sum,
                             kepo_matrix_t *sqsum, kepo_matrix_t *tilted);
// Numbers the regions that are not 0, as many as stats has room for; their records become its active range. Regions
// below min_area get the label 0, max_area has no effect, and the background is not written. Labels have no padding.
int ZQYRA_ALG_Utils_CCL(void *handle, const kepo_matrix_t *src, uint32_t num, int32_t connectivity, int32_t min_area,
                        int32_t max_area, kepo_matrix_t *labels, kepo_buffer_t *stats);
int ZQYRA_ALG_Utils_CCL2(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *labels,
                         kepo_buffer_t *stats, zqyra_alg_utils_ccl2_param_tag *ctrl);
int ZQYRA_ALG_Utils_PlateGrayEdge(void *handle, kepo_matrix_t src, kepo_matrix_t dst,
                                  zqyra_alg_utils_plate_gray_edge_param_tag *ctrl);
int ZQYRA_ALG_Utils_FFT2D(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                          zqyra_alg_utils_fft_param_tag *ctrl);
int ZQYRA_ALG_Utils_GMM2_IVE(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *factor, int32_t num,
                             kepo_matrix_t *fg, kepo_matrix_t *bg, kepo_matrix_t *match_model,
                             kepo_buffer_t *model_info, zqyra_alg_utils_gmm2_ive_param_tag *ctrl);

// Size and colours.
// The region of interest into one of the same size and colour space, of 8U or 16U.
int ZQYRA_ALG_Utils_ImageCopy(void *handle, const kepo_image_t *src, int32_t num, kepo_image_t *dst);
int ZQYRA_ALG_Utils_BilinearResize(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                   int32_t src_roi, int32_t dst_roi);
// Mind the order: destinations first. Null words are "default".
int ZQYRA_ALG_Utils_ResizeWithCS(void *handle, kepo_image_t *dst, const kepo_image_t *src, uint32_t num,
                                 const char *scale_mode, const char *csc_mode);
int ZQYRA_ALG_Utils_MatrixResize(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                 int32_t method);
int ZQYRA_ALG_Utils_MatrixResizeWithLut(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                        int32_t method, kepo_matrix_t pos_x, kepo_matrix_t pos_y);
int ZQYRA_ALG_Utils_MatrixCvtColor(void *handle, const kepo_matrix_t *src, uint32_t num, kepo_matrix_t *dst,
                                   zqyra_alg_utils_cvt_color_param_tag *ctrl);
int ZQYRA_ALG_Utils_ConvertCS(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst, int32_t src_roi,
                              int32_t dst_roi, int32_t csc_mode);
int ZQYRA_ALG_Utils_CustomYuvReorder(void *handle, const kepo_matrix_t *src_mat, int32_t num);
int ZQYRA_ALG_Utils_LElowlight(void *handle, const zqvis_pic_v2_tag *imageSrcVec, zqvis_pic_v2_tag *imageDstVec,
                               uint32_t uiImageNum, zqyra_rect_tag *rectRoi);

// Moving pixels and points.
int ZQYRA_ALG_Utils_ImageFlip(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                              zqyra_alg_utils_image_flip_param_tag *ctrl);
int ZQYRA_ALG_Utils_RotateImage(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                zqyra_alg_utils_rotate_image_param_tag *ctrl);
int ZQYRA_ALG_Utils_TransformImage(void *handle, const kepo_image_t *src, uint32_t num, kepo_image_t *dst,
                                   uint32_t mode);
int ZQYRA_ALG_Utils_WarpAffine(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                               kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl);
int ZQYRA_ALG_Utils_WarpPerspective(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                                    kepo_matrix_t *dst, zqyra_alg_utils_warp_param_tag *ctrl);
int ZQYRA_ALG_Utils_WarpPerspectiveImage(void *handle, const kepo_image_t *src, int32_t num, const kepo_matrix_t *M,
                                         kepo_image_t *dst, zqyra_alg_utils_warp_param_tag *ctrl);
int ZQYRA_ALG_Utils_PerspectiveTransform(void *handle, const kepo_matrix_t *src, int32_t num, const kepo_matrix_t *M,
                                         kepo_matrix_t *dst);
int ZQYRA_ALG_Utils_EstimateTransform(void *handle, kepo_matrix_t src, kepo_matrix_t dst, kepo_matrix_t mask,
                                      kepo_matrix_t M, zqyra_alg_utils_estimate_transform_param_tag *param);
int ZQYRA_ALG_Utils_FacesInterpolation(void *handle, const kepo_matrix_t *vertices_coord,
                                       const kepo_matrix_t *vertices_value, uint32_t num, kepo_matrix_t *dst,
                                       zqyra_alg_utils_faces_interpolation_param_tag *param);
int ZQYRA_ALG_Utils_StereoMapping(void *handle, kepo_matrix_t epis_mat, kepo_matrix_t mid_warp_mat,
                                  kepo_matrix_t epis_num_mat, kepo_matrix_t epi_right_mat, kepo_matrix_t epi_xt1yt1_mat,
                                  const uint16_t *disparity, zqyra_alg_utils_stereo_mapping_param_tag *param);
int ZQYRA_ALG_Utils_OpticalFlowPyrLK(void *handle, const kepo_matrix_t *prev_img, const kepo_matrix_t *next_img,
                                     kepo_matrix_t prev_pts, kepo_matrix_t next_pts, kepo_matrix_t status,
                                     kepo_matrix_t err, zqyra_alg_utils_opticalflow_pyrlk_param_tag *ctrl);
int ZQYRA_ALG_Utils_OpticalFlowFarneback(void *handle, const kepo_image_t *src_prev, uint32_t num,
                                         const kepo_image_t *src_next, kepo_matrix_t *optical_flow,
                                         zqyra_alg_utils_opticalflow_farneback_parm_tag *ctrl);

int ZQYRA_ALG_Utils_CreateDewarpMap(void *handle, DewarpMapHandle **mapHandle,
                                    const zqyra_alg_utils_dewarp_create_param_tag *param);
int ZQYRA_ALG_Utils_DestroyDewarpMap(DewarpMapHandle *mapHandle);
int ZQYRA_ALG_Utils_UpdateDewarpMap(DewarpMapHandle *mapHandle, uint32_t mode, const zqyra_rect_tag *rect, void *param,
                                    kepo_matrix_t *points);
int ZQYRA_ALG_Utils_ImageDewarpProcess(DewarpMapHandle *mapHandle, const kepo_image_t *src, int32_t num,
                                       kepo_image_t *dst);
int ZQYRA_ALG_Utils_GetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in, uint32_t num,
                                      zqyra_alg_utils_point2f_tag *out);
int ZQYRA_ALG_Utils_SetDewarpMapPoint(DewarpMapHandle *mapHandle, const KEPO_Point_t *in,
                                      const zqyra_alg_utils_point2f_tag *pos, uint32_t num);

int ZQYRA_ALG_Utils_RayIntersect_AccelBuild(void *handle, RayIntersectAccelHandle **accel_handle,
                                            const kepo_matrix_t *input_mats, int32_t num,
                                            zqyra_alg_utils_ray_intersect_build_type build_type, void *build_param);
int ZQYRA_ALG_Utils_RayIntersect_Trace(RayIntersectAccelHandle *accel_handle, kepo_matrix_t orig_mat,
                                       kepo_matrix_t dir_mat, kepo_matrix_t dst_mat, void *param);
int ZQYRA_ALG_Utils_RayIntersect_AccelDestroy(RayIntersectAccelHandle *accel_handle);

int ZQYRA_ALG_Utils_ThinPlateSpline_Create(ThinPlateSplineHandle **tps_handle, uint32_t matchsize,
                                           void *algutils_handle, float regularizationParameter);
int ZQYRA_ALG_Utils_ThinPlateSpline_EstimateTransformation(ThinPlateSplineHandle *tps_handle, kepo_matrix_t mat_point);
int ZQYRA_ALG_Utils_ThinPlateSpline_applyTransformation(ThinPlateSplineHandle *tps_handle, kepo_matrix_t mat_point);
int ZQYRA_ALG_Utils_ThinPlateSpline_Destroy(ThinPlateSplineHandle *tps_handle);

// Shapes and features.
int ZQYRA_ALG_Utils_FindContours(void *handle, kepo_matrix_t src, kepo_buffer_t buf,
                                 zqyra_alg_utils_find_contours_param_tag *param,
                                 zqyra_alg_utils_find_contours_result_tag *result);
int ZQYRA_ALG_Utils_BoundingRect(void *handle, kepo_matrix_t src, zqyra_rect_tag *rect);
int ZQYRA_ALG_Utils_MinAreaRect(void *handle, kepo_matrix_t src, zqyra_alg_utils_rotated_rect_tag *rrect);
int ZQYRA_ALG_Utils_FitEllipse(void *handle, kepo_matrix_t points_coord, kepo_matrix_t points_num, kepo_matrix_t result,
                               zqyra_alg_utils_fitellipse_param_tag *param);
// Four 32S for each line of an 8U edge picture: x1, y1, x2, y2. HOUGH keeps the strongest lines and gives two points on
// each, which differ from unit to unit; HOUGHP gives the ends of segments.
int ZQYRA_ALG_Utils_LineDetect(void *handle, kepo_matrix_t src, kepo_matrix_t dst,
                               zqyra_alg_utils_line_detect_info_param_tag *line_detect_param);
int ZQYRA_ALG_Utils_FeatureDetect(void *handle, kepo_matrix_t src, kepo_matrix_t mask, kepo_matrix_t keypoints,
                                  kepo_matrix_t descriptors, zqyra_alg_utils_feature_detect_param_tag *param);
int ZQYRA_ALG_Utils_ImageFeaturePointMatch(void *handle, const kepo_image_t *src1, const kepo_image_t *src2,
                                           kepo_matrix_t *result,
                                           zqyra_alg_utils_image_feature_point_match_param_tag *param);

int ZQYRA_ALG_Utils_FeatureMatch(void *handle, kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                 kepo_matrix_t scores, zqyra_alg_utils_feature_match_param_tag *ctrl);
int ZQYRA_ALG_Utils_FeatureMatchWithTopN(void *handle, kepo_matrix_t query, kepo_matrix_t base, kepo_matrix_t table,
                                         kepo_matrix_t *top_scores, kepo_matrix_t *top_index,
                                         zqyra_alg_utils_feature_match_param_tag *ctrl, uint32_t top_number,
                                         float score_thresh);
int ZQYRA_ALG_Utils_FeatureMatch_Create(FeatureMatchHandle **fm_handle,
                                        zqyra_alg_utils_feature_match_create_param_tag *param, void *algutils_handle);
int ZQYRA_ALG_Utils_FeatureMatch_Destroy(FeatureMatchHandle *fm_handle);
int ZQYRA_ALG_Utils_FeatureMatch_AddBase(FeatureMatchHandle *fm_handle, kepo_matrix_t base, uint32_t count,
                                         uint32_t *id);
int ZQYRA_ALG_Utils_FeatureMatch_Update(FeatureMatchHandle *fm_handle, kepo_matrix_t base, kepo_matrix_t idx);
int ZQYRA_ALG_Utils_FeatureMatch_Search(FeatureMatchHandle *fm_handle, kepo_matrix_t query, kepo_matrix_t table,
                                        kepo_matrix_t *top_scores, kepo_matrix_t *top_index,
                                        zqyra_alg_utils_feature_match_param_tag *ctrl, uint32_t top_number,
                                        float score_thresh);
int ZQYRA_ALG_Utils_FeatureMatch_GetFeatures(FeatureMatchHandle *fm_handle, kepo_matrix_t idx, kepo_matrix_t feature);

int ZQYRA_ALG_Utils_SuperPixel_Create(SuperPixelHandle **superpixel_handle, kepo_matrix_t src_mat,
                                      zqyra_alg_utils_super_pixel_param_tag *ctrl, void *algutils_handle);
int ZQYRA_ALG_Utils_SuperPixel_Process(SuperPixelHandle *superpixel_handle, uint32_t num_iterations,
                                       kepo_matrix_t label, kepo_matrix_t mask, uint32_t *label_num);
int ZQYRA_ALG_Utils_SuperPixel_Destroy(SuperPixelHandle *superpixel_handle);

// No unit has the tracker.
int ZQYRA_ALG_Utils_KCF_Create(void *arg1, void *arg2, void *algutils_handle);
int ZQYRA_ALG_Utils_KCF_Process(KcfTrackerHandle *tracker, void *arg1, void *arg2, void *arg3, int32_t arg4, void *arg5,
                                int32_t arg6);
int ZQYRA_ALG_Utils_KCF_Destroy(KcfTrackerHandle *tracker);

}  // extern "C"
