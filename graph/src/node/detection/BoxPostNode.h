// What the nodes have in common that turn a network's outputs into rows of detections: YOLO, DETR and the
// vision-language head.
//
// The pre-processing node tells the pictures of each run. Their images are decoded in groups that share a letterbox,
// the rows of all groups are gathered in the top, and their boxes are moved from the region of interest into the whole
// picture. A kind adds its configuration, its kernel and its commands.
#pragma once

#include "graph/include/inner/node/Node.h"
#include "graph/src/node/NodeSupport.h"
#include "graph/src/node/SourcePicture.h"

namespace KEPO::GRV {

class CBoxPostNode : public INode {
 public:
  int32_t create() final;
  int32_t destroy() final;
  int32_t run() final;
  // The commands that have the same number for all kinds.
  int32_t control(uint32_t command, void *param) override;

 protected:
  struct Size {
    int32_t width, height;
  };
  // Images that the kernel decodes in one call.
  struct Group {
    int32_t start, count;
  };

  CBoxPostNode(INodeDef *node_def, IGraph *graph, Context *context, CWorkspace *workspace, int32_t max_object_num,
               int32_t batch_group_size);

  // The kind's share of create, which calls init_workspace.
  virtual int32_t init_params() = 0;
  // Whether a run can begin.
  virtual int32_t check_run() const;
  virtual void print_runtime_params() const = 0;
  // Leaves the detections of a group as the active rows of the result. m_bottoms holds the run's matrices.
  virtual int32_t decode(Group group, kepo_matrix_t result) = 0;
  // Moves a row into its picture. This one is for rows that begin with box, score, class and image.
  virtual int32_t rectify(void *row) const;

  // Makes the result matrices and publishes the top.
  int32_t init_workspace(int64_t row_size);
  // A matrix of the node's own with these values; null when there is no memory.
  kepo_matrix_t make_floats(std::initializer_list<int64_t> sizes, const std::vector<float> &values);
  // The kernels read an IoU limit of the non-maximum suppression for each class. Those left out get nms_all.
  static std::vector<float> overlaps_of(std::vector<float> given, int32_t classes, float nms_all);
  // Null, with a line in the log, when the run has no such image.
  const SourcePicture *picture_of(uint32_t image) const;
  void count_memory();

  // The commands that each kind has under a number of its own.
  int32_t store_pictures(const kepo_grv_preproc_info_t *pParam);
  int32_t update_max_det_num(uint32_t max_det_num);
  static int32_t update_thresh(const kepo_grv_thresh_params_t *pParam, int32_t classes, kepo_matrix_t thresh);

  // The kernels' configurations have the same names for these.
  template <class Config>
  static int32_t init_config(Config &config, int32_t classes, float nms_all);
  template <class Config>
  void set_group(Config &config, Group group, Size net) const;

  // For the lines of print_runtime_params: a value that a short list lacks is shown as 0.
  static float shown(const float *values, size_t count, size_t index) { return index < count ? values[index] : 0; }
  static void print_overlaps(const std::vector<float> &overlaps);

  Size m_net_size{1, 1};
  int32_t m_max_det_num;  // of each image
  std::vector<kepo_matrix_t> m_bottoms;
  OwnedMatrices m_owned_mats;
  uint64_t m_list_bytes = 0;  // what the kind holds beside its matrices

  // What the last rectify parameters have told.
  std::vector<SourcePicture> m_pictures;  // empty until the first
  uint32_t m_scale_mode = 0;
  int32_t m_correct_align_size = 0;

 private:
  struct ResultMatrices {
    kepo_matrix_t of_group = nullptr;  // the kernel's
    kepo_matrix_t top = nullptr;
  };

  static int32_t check_classes(int32_t classes, float nms_all);
  int32_t make_results(int64_t max_det_num);
  void drop(ResultMatrices results);
  int32_t reinit_workspace(int32_t max_det_num);
  int32_t notify_listeners();
  int32_t group_size(int32_t batch) const;
  int32_t append_rows(int32_t &count);

  const int32_t m_batch_group_size;
  int64_t m_alg_result_size = 0;  // bytes of a row
  ResultMatrices m_results;
  std::vector<kepo_grv_listener_t> m_listeners;
  bool m_listeners_lag = false;  // one of them has not followed the top; the next run tells them again
};

template <class Config>
int32_t CBoxPostNode::init_config(Config &config, int32_t classes, float nms_all) {
  config.classes = classes;
  config.nms_all = nms_all;
  config.orig_width = config.orig_height = config.net_width = config.net_height = 1;
  return check_classes(classes, nms_all);
}

template <class Config>
void CBoxPostNode::set_group(Config &config, Group group, Size net) const {
  const SourcePicture &picture = m_pictures[group.start];
  config.net_width = net.width;
  config.net_height = net.height;
  config.orig_width = m_scale_mode != 0 ? picture.x.region_size : net.width;
  config.orig_height = m_scale_mode != 0 ? picture.y.region_size : net.height;
  config.maxObjectNum = m_max_det_num;
  config.batch_group_size = std::min(m_batch_group_size, group.count);
  config.batch_current = group.count;
  config.batch_start = group.start;
  config.correct_align_size = m_correct_align_size;
  config.fixed_scale = m_scale_mode;
}

}  // namespace KEPO::GRV
