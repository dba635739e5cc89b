// Definitions of the kinds that prepare images and reshape tensors.
#include "graph/src/core/NodeDefRead.h"

#include <cstdio>

namespace KEPO::GRV {

namespace {

// Takes the array by reference with its length, so an array of any size but 3 does not compile.
void printColor(const char *label, const int32_t (&color)[3]) {
  printf("%s%d,%d,%d\n", label, color[0], color[1], color[2]);
}

// Copies the values into a vector because printNumbers loops over a container. The array must hold
// at least count values; with 0 just the label and the line end are printed.
void printFloats(const char *label, const char *format, const float *values, uint32_t count) {
  printNumbers(label, format, std::vector<float>(values, values + count));
}

}  // namespace

CCnnProfileNodeDef::CCnnProfileNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  // The status is kept and tested here, while the other optional reads of this file drop it.
  // Anything but KEPO_GRV_SOK refuses the node.
  int32_t ret = GRV_READ_OPTIONAL("param/alg_name", m_alg_name);
  GRV_REQUIRE(ret == KEPO_GRV_SOK, "param/alg_name", "must be a text");
  ret = GRV_READ_OPTIONAL("param/alg_version", m_alg_version);
  GRV_REQUIRE(ret == KEPO_GRV_SOK, "param/alg_version", "must be a text");
}

void CCnnProfileNodeDef::dump_kind_params() const {
  printf("algName\t\t:%s\n", m_alg_name.c_str());
}

// Scaling, fill colour, colour conversion and target size are required. Mean and norm are optional
// here, whereas CMeanNodeDef and CNormNodeDef cannot do without theirs.
CPreprocNodeDef::CPreprocNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/resize_mode", m_strResizeMode);
  GRV_READ("param/fixed_scale", m_iIsFixedScale);
  // Tells the read how many values the colour array has room for.
  uint32_t size = 3;
  GRV_READ("param/fill_color", m_aFillColorRGB, size);
  GRV_READ("param/csc_mode", m_strCscMode);
  GRV_READ("param/color_space", m_color_space);
  GRV_READ("param/resize_width", m_resize_width);
  GRV_READ("param/resize_height", m_resize_height);
  // m_mean_size goes into the read together with the array and is later the count that the dump
  // prints, so the two must stay in step. The same holds for m_norm_size.
  GRV_READ_OPTIONAL("param/mean", m_mean, m_mean_size);
  GRV_READ_OPTIONAL("param/norm", m_norm, m_norm_size);
  GRV_READ_OPTIONAL("param/is_cvt_first", m_is_cvt_first);
  // Has no "param/" in front: this member stands beside "param" in the node, while CSplitNodeDef
  // looks for its type inside "param".
  GRV_READ_OPTIONAL("top_data_type", m_preproc_top_data_type);
}

void CPreprocNodeDef::dump_kind_params() const {
  printf("resize mode\t:%s\n", m_strResizeMode.c_str());
  printf("scale mode\t:%d\n", m_iIsFixedScale);
  printColor("fill color\t:", m_aFillColorRGB);
  printf("csc mode\t:%s\n", m_strCscMode.c_str());
  printf("is_cvt_first\t:%d\n", m_is_cvt_first);
  printFloats("mean value\t:", "%0.2f,", m_mean, m_mean_size);
  // Six decimals, because norm values are often small: 0.003922 would show as 0.00 in the format
  // used for the mean.
  printFloats("norm value\t:", "%0.6f,", m_norm, m_norm_size);
  printf("colorspace\t:%s\n", m_color_space.c_str());
  printf("resize width\t:%d\n", m_resize_width);
  printf("resize height\t:%d\n", m_resize_height);
}

// Needs the fill colour just for a fixed scale, so the scale must be read before it.
// CPreprocNodeDef asks for the colour in both cases.
CResizeNodeDef::CResizeNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/resize_mode", m_strResizeMode);
  GRV_READ("param/fixed_scale", m_iIsFixedScale);
  if (m_iIsFixedScale != 0) {
    uint32_t len = 3;
    GRV_READ("param/fill_color", m_aFillColorRGB, len);
  }
  GRV_READ("param/resize_width", m_iWidth);
  GRV_READ("param/resize_height", m_iHeight);
}

void CResizeNodeDef::dump_kind_params() const {
  printf("resize width\t:%d\n", m_iWidth);
  printf("resize height\t:%d\n", m_iHeight);
  printf("resize mode\t:%s\n", m_strResizeMode.c_str());
  printf("scale mode\t:%d\n", m_iIsFixedScale);
  // Follows the condition in the constructor, since without a fixed scale no colour was read.
  if (m_iIsFixedScale != 0) printColor("fill color: ", m_aFillColorRGB);
}

CConvertNodeDef::CConvertNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/csc_mode", m_strCscMode);
  GRV_READ("param/color_space", m_color_space);
}

void CConvertNodeDef::dump_kind_params() const {
  printf("cscMode\t\t:%s\n", m_strCscMode.c_str());
  printf("colorspace\t:%s\n", m_color_space.c_str());
}

// The read gets the array and its size together, and m_iMeanSize then limits what the dump prints.
CMeanNodeDef::CMeanNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/mean", m_pfMean, m_iMeanSize);
}

void CMeanNodeDef::dump_kind_params() const {
  printFloats("mean value\t:", "%0.2f,", m_pfMean, m_iMeanSize);
}

CNormNodeDef::CNormNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/norm", m_pfNormalValue, m_iNormalSize);
}

void CNormNodeDef::dump_kind_params() const {
  printFloats("norm value\t:", "%0.6f,", m_pfNormalValue, m_iNormalSize);
}

// Its one member is optional, so a node without it is still valid and keeps the initial type.
CSplitNodeDef::CSplitNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ_OPTIONAL("param/top_data_type", m_split_top_data_type);
}

CPermuteNodeDef::CPermuteNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/order", m_order);
  // [0,2,3,1] passes, while a list of 3 or 5 values is refused.
  GRV_REQUIRE(m_order.size() == 4, "param/order", "needs 4 values");
}

void CPermuteNodeDef::dump_kind_params() const {
  printf("order nums\t: %d\n", static_cast<int>(m_order.size()));
  // The format has no separator, so the order 0,2,3,1 appears as 0231.
  printNumbers("order\t\t:", "%d", m_order);
}

CFlattenNodeDef::CFlattenNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/axis", m_axis);
  GRV_READ("param/end_axis", m_end_axis);
}

void CFlattenNodeDef::dump_kind_params() const {
  printf("axis\t\t: %d\n", m_axis);
  printf("end_axis\t: %d\n", m_end_axis);
}

namespace {
// Row by row, in the order of m_theta: "theta_2_1" is at index 3 and belongs to m_theta[3]. The
// constructor and the dump both use this table, so a change of order affects reading and printing
// alike.
constexpr const char *kThetaNames[] = {"theta_1_1", "theta_1_2", "theta_1_3", "theta_2_1", "theta_2_2", "theta_2_3"};
}

CSTNNodeDef::CSTNNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  // Each value is optional by itself, and a missing one keeps its initial value. The std::string
  // is needed because two plain character pointers cannot be added.
  for (int i = 0; i < 6; ++i) GRV_READ_OPTIONAL(std::string("param/") + kThetaNames[i], m_theta[i]);
}

void CSTNNodeDef::dump_kind_params() const {
  for (int i = 0; i < 6; ++i) printf("%s\t: %f\n", kThetaNames[i], m_theta[i]);
  printf("\n");
}

// Requires the text but does not compare it with a list of known types, so an unknown word does
// not make the definition faulty here.
CResultTransformNodeDef::CResultTransformNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/trans_type", m_trans_type);
}

void CResultTransformNodeDef::dump_kind_params() const {
  printf("trans_type\t: %s\n\n", m_trans_type.c_str());
}

// As with trans_type, the text must be there but its value is not checked here.
CCustomNodeDef::CCustomNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/custom_type", m_custom_type);
}

void CCustomNodeDef::dump_kind_params() const {
  printf("custom_type\t: %s\n\n", m_custom_type.c_str());
}

}  // namespace KEPO::GRV
