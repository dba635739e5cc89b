// Definitions of the kinds that turn a network's outputs into detections.
#include "graph/src/core/NodeDefRead.h"

#include <cstdio>

namespace KEPO::GRV {

namespace {

// The number is the model's own word, and lists are made as long as it says.
constexpr int32_t kMaxClasses = 65536;

// A list of one value holds for all classes.
void expand(std::vector<float> &list, int32_t classes) {
  // With 3 classes, {0.5} becomes {0.5, 0.5, 0.5}; with 0 classes a single value becomes an empty
  // list. Lists that are empty or have several values stay as they are. The new vector is complete
  // before it replaces the old one, so list[0] can still be read. Callers must have checked
  // classes first, since a negative number would turn into a huge length.
  if (list.size() == 1) list = std::vector<float>(classes, list[0]);
}

}  // namespace

// Reads the required members first and stops at the first that fails; the optional ones at the end
// keep their initial values when missing. Thresholds are not stretched by expand here, so the
// model has to write one for each class.
CYoloPostNodeDef::CYoloPostNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/yolo_type", m_str_proc_type);
  GRV_READ("param/nms", m_nms_all);
  GRV_READ("param/activate_type", m_str_activate_type);
  GRV_READ("param/multi_objects", m_multi_objects);
  GRV_READ("param/batch_group_size", m_batch_group_size);
  GRV_READ("param/max_object_num", m_max_obj_num);
  GRV_READ("param/classes/num", m_class_num);
  // Must come before the test of the threshold list: with a negative number of classes, a list of
  // any length would pass that test.
  GRV_REQUIRE(m_class_num >= 0 && m_class_num <= kMaxClasses, "param/classes/num", "must be 0 to 65536");
  GRV_READ("param/classes/activation_thresh", m_thresh);
  // Extra thresholds are accepted, and with 0 classes an empty list passes. The size is cast so
  // that both sides are compared as signed numbers, and the log gets the shorter text instead of
  // the condition with its cast.
  GRV_REQUIRE_TEXT(static_cast<int64_t>(m_thresh.size()) >= m_class_num, "m_thresh.size() >= m_class_num",
                   "param/classes/activation_thresh", "needs a value for each of the classes/num");
  GRV_READ("param/anchors/num", m_layer_num);
  GRV_READ("param/anchors/boxes", m_anchors);
  // Replaces the word "default" by a real activation, which depends on the type read above: "v5"
  // gives "smooth_logistic", and a type outside the four listed gives "logistic". Any other word
  // from the model is kept without a check.
  if (m_str_activate_type == "default") {
    const std::string &type = m_str_proc_type;
    const bool smooth = type == "v4" || type == "v5" || type == "v5_rot180" || type == "v7";
    m_str_activate_type = smooth ? "smooth_logistic" : "logistic";
    printf("yolo node param/activate_type is default , %s use default activate_type:%s\n", type.c_str(),
           m_str_activate_type.c_str());
  }
  GRV_READ_OPTIONAL("param/classes/nms_thresh", m_nms_thresh);
  GRV_READ_OPTIONAL("param/net_w", m_net_w);
  GRV_READ_OPTIONAL("param/net_h", m_net_h);
  GRV_READ_OPTIONAL("param/user_data_chn_num", m_user_data_chn_num);
  GRV_READ_OPTIONAL("param/input_protocol", m_input_protocol);
  GRV_READ_OPTIONAL("param/opt_mode", m_opt_mode);
}

// After a complete construction the activation shown is the one chosen, not the word "default".
void CYoloPostNodeDef::dump_kind_params() const {
  printf("yolo type\t:%s\n", m_str_proc_type.c_str());
  printf("activa type\t:%s\n", m_str_activate_type.c_str());
  printf("multi objs\t:%d\n", m_multi_objects);
  printf("nms all\t\t:%0.2f\n", m_nms_all);
  printf("class num\t:%d\n", m_class_num);
  printf("max obj num\t:%d\n", m_max_obj_num);
  printf("batch group size:%d\n", m_batch_group_size);
  printf("layer num\t:%d\n", m_layer_num);
  printNumbers("thresh\t\t:", "%0.2f,", m_thresh);
  printNumbers("nms class\t:", "%0.2f, ", m_nms_thresh);
  // The first layer gets the label and later ones only an indent, so that the rows line up below
  // each other. Without layers nothing is printed, not even the label.
  const char *label = "anchors\t\t:";
  for (const std::vector<float> &layer : m_anchors) {
    printNumbers(label, "%0.2f, ", layer);
    label = "\t\t ";
  }
}

// Lets the model write one threshold for all classes. Both lists are therefore stretched at the
// end, once the number of classes is known to be in range.
CDetrNodeDef::CDetrNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/nms", m_nms_all);
  GRV_READ("param/batch_group_size", m_batch_group_size);
  GRV_READ("param/max_object_num", m_max_obj_num);
  GRV_READ("param/classes/num", m_class_num);
  GRV_REQUIRE(m_class_num >= 0 && m_class_num <= kMaxClasses, "param/classes/num", "must be 0 to 65536");
  GRV_READ("param/classes/activation_thresh", m_thresh);
  GRV_READ_OPTIONAL("param/classes/nms_thresh", m_nms_thresh);
  // Goes through pointers because expand has to change the members themselves; a list of vectors
  // would hold copies. A missing nms_thresh that is still empty stays empty.
  for (auto *const list : {&m_nms_thresh, &m_thresh}) expand(*list, m_class_num);
}

void CDetrNodeDef::dump_kind_params() const {
  printf("nms all\t\t:%0.2f\n", m_nms_all);
  printf("class num\t:%d\n", m_class_num);
  printf("max obj num\t:%d\n", m_max_obj_num);
  printf("batch group size:%d\n", m_batch_group_size);
  printNumbers("thresh\t\t:", "%0.2f,", m_thresh);
  printNumbers("nms class\t:", "%0.2f, ", m_nms_thresh);
}

// Follows the same pattern as CDetrNodeDef, with a third list that may hold one value for all
// classes.
CVLFusionHeadNodeDef::CVLFusionHeadNodeDef(const json::Value &CfgValue) : INodeDef(CfgValue) {
  GRV_READ("param/nms", m_nms_all);
  GRV_READ("param/batch_group_size", m_batch_group_size);
  GRV_READ("param/max_object_num", m_max_obj_num);
  GRV_READ("param/pre_nms_top_n", m_pre_nms_top_n);
  GRV_READ("param/classes/num", m_class_num);
  // Guards the expand calls at the end, which use this number as a vector length: -1 would become
  // an enormous size.
  GRV_REQUIRE(m_class_num >= 0 && m_class_num <= kMaxClasses, "param/classes/num", "must be 0 to 65536");
  GRV_READ("param/classes/activation_thresh", m_thresh);
  GRV_READ("param/disable_minus_one", m_disable_minus_one);
  GRV_READ("param/score_agg", m_score_agg);
  GRV_READ_OPTIONAL("param/classes/nms_thresh", m_nms_thresh);
  GRV_READ_OPTIONAL("param/classes/minimum_attr_thresh", m_minimum_attr_thresh);
  GRV_READ_OPTIONAL("param/enable_centerness", m_enable_centerness);
  // With 3 classes, a minimum_attr_thresh of [0.1] becomes three times 0.1. An absent list stays
  // empty, and the dump takes that as the sign to leave its line out.
  for (auto *const list : {&m_nms_thresh, &m_thresh, &m_minimum_attr_thresh}) expand(*list, m_class_num);
}

void CVLFusionHeadNodeDef::dump_kind_params() const {
  printf("score_agg\t:%s\n", m_score_agg.c_str());
  printf("disable_minus_one\t:%d\n", m_disable_minus_one);
  printf("nms all\t\t:%0.2f\n", m_nms_all);
  printf("class num\t:%d\n", m_class_num);
  printf("max obj num\t:%d\n", m_max_obj_num);
  printf("batch group size:%d\n", m_batch_group_size);
  printf("pre_nms_top_n\t:%d\n", m_pre_nms_top_n);
  printNumbers("thresh\t\t:", "%0.2f,", m_thresh);
  printNumbers("nms class\t:", "%0.2f, ", m_nms_thresh);
  // Differs from the two lists above, whose labels are printed even when there are no values.
  if (!m_minimum_attr_thresh.empty()) printNumbers("minimum_attr_thresh\t:", "%0.2f, ", m_minimum_attr_thresh);
}

}  // namespace KEPO::GRV
