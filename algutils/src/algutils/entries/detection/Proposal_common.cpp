// The entry points of region proposals, and their handle.
#include <memory>
#include <new>

#include "algutils/include/kepo_access.h"
#include "algutils/include/numbers.h"
#include "algutils/src/algutils/entries/entry.h"

namespace {

using Param = zqyra_alg_utils_proposal_param_tag;

// The line comes from the caller and the function's name is written out, since both would
// otherwise point at this helper. The result is -1 whether or not the message is logged, so
// callers can return it directly.
int creationFailed(int line, const char *text) {
  constexpr const char *kTag = "vorpane";
  if (ZQYRA_ALG_Log_GetModuleLevel(kTag) >= ZQYRA_ALG_LOG_ERROR) {
    ZQYRA_ALG_Log_Print(kTag, "Error", __FILE__, line, "ZQYRA_ALG_Proposal_Create", "%s", text);
  }
  return -1;
}

// Of one dimension when the columns are 0. Gives its memory, announced for writing, or null.
void *addMatrix(ProposalHandle &proposal, yra::OwnedMatrix &matrix, uint32_t rows, int32_t columns, uint32_t type) {
  const int32_t sizes[] = {static_cast<int32_t>(rows), columns};
  // With columns 0 the matrix is declared with one dimension, and the second size goes unused.
  if (KEPO_Matrix_Create2(matrix.slot(), columns == 0 ? 1 : 2, sizes, nullptr, type, nullptr, nullptr, 0) != 0)
    return nullptr;
  // The sum is formed in 64 bits and stops at the largest uint32_t instead of wrapping. Nine
  // packed rows of four floats add 16 * 9 = 144 bytes.
  proposal.mem_size = yra::saturate<uint32_t>(proposal.mem_size + int64_t{KEPO_Matrix_Stepi(matrix, 0)} * rows);
  return yra::writeView<uint8_t>(matrix).data();
}

// A square reshaped to each ratio at the same area, in whole pixels, and then scaled; all around its centre.
void fillAnchors(const Param &param, float *corner) {
  // The product is taken in 64 bits because base_size may be as large as INT32_MAX.
  const auto area = static_cast<float>(uint64_t{param.base_size} * param.base_size);
  const float centre = static_cast<float>(param.base_size - 1) * 0.5f;
  for (uint32_t r = 0; r < param.ratio_size; ++r) {
    // For base_size 16 and ratio 0.5 the area is 256, the width floor(22.63 + 0.5) = 23 and the
    // height floor(11.5 + 0.5) = 12.
    const float width = std::floor(std::sqrt(area / param.ratio[r]) + 0.5f);
    const float height = std::floor(std::fma(width, param.ratio[r], 0.5f));
    for (uint32_t s = 0; s < param.scale_size; ++s) {
      // Corners are inclusive, so a side of n spans n - 1. Going on with 23 x 12 at scale 8, the
      // sides are 184 and 96, x = 91.5 and y = 47.5; around the centre 7.5 that gives -84, -40,
      // 99, 55.
      const float x = 0.5f * std::fma(width, param.scale[s], -1.0f), y = 0.5f * std::fma(height, param.scale[s], -1.0f);
      for (const float offset : {-x, -y, x, y}) *corner++ = centre + offset;
    }
  }
}

// On false some matrices may already exist in the handle; the caller drops them by destroying it.
bool addMatrices(ProposalHandle &proposal, const Param &param, uint32_t rows) {
  const auto addFloats = [&proposal](yra::OwnedMatrix &matrix, uint32_t count, int32_t columns) {
    return static_cast<float *>(addMatrix(proposal, matrix, count, columns, KEPO_MATRIX_32F));
  };
  float *const ratios = addFloats(proposal.ratios, param.ratio_size, 0);
  float *const scales = addFloats(proposal.scales, param.scale_size, 0);
  float *const anchors = addFloats(proposal.anchors, param.ratio_size * param.scale_size, 4);
  if (!ratios || !scales || !anchors || !addFloats(proposal.proposals, rows, 5)) return false;
  std::copy_n(param.ratio, param.ratio_size, ratios);
  std::copy_n(param.scale, param.scale_size, scales);
  fillAnchors(param, anchors);
  return addMatrix(proposal, proposal.keep, param.post_nms_topn, 0, KEPO_MATRIX_32S) != nullptr;
}

}  // namespace

int ZQYRA_ALG_Proposal_Create(void *handle, ProposalHandle **proposal_handle,
                              zqyra_alg_utils_proposal_param_tag proposal_param) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(proposal_handle != NULL);
  ALG_CHECK(proposal_param.base_size > 0);
  ALG_CHECK(proposal_param.feat_stride > 0);
  ALG_CHECK(proposal_param.pre_nms_topn > 0);
  ALG_CHECK(proposal_param.post_nms_topn > 0);
  ALG_CHECK(proposal_param.only_positive == 0 || proposal_param.only_positive == 1);
  ALG_CHECK(proposal_param.ratio_size > 0);
  ALG_CHECK(proposal_param.scale_size > 0);
  ALG_CHECK(proposal_param.bottom_item_w > 0);
  ALG_CHECK(proposal_param.bottom_item_h > 0);
  ALG_CHECK(proposal_param.ratio != NULL);
  ALG_CHECK(proposal_param.scale != NULL);
  ALG_CHECK(proposal_param.base_size <= INT32_MAX);
  const uint64_t anchors = uint64_t{proposal_param.ratio_size} * proposal_param.scale_size;
  const uint64_t positions = uint64_t{proposal_param.bottom_item_w} * proposal_param.bottom_item_h;
  // Dividing avoids a product that could overflow; positions is not 0, as both its factors were
  // checked. 9 anchors on a 60 x 40 map make 21600 rows. More than INT32_MAX positions give a
  // quotient of 0, which no anchor count meets.
  ALG_CHECK(anchors <= INT32_MAX / positions);

  std::unique_ptr<ProposalHandle> proposal(new (std::nothrow) ProposalHandle{});
  if (!proposal) return creationFailed(__LINE__, "ALG_Proposal_Create create handle error!\n");
  proposal->param = proposal_param;
  proposal->param.ratio = proposal->param.scale = nullptr;  // they are the caller's
  // The cast is exact thanks to the limit above. On failure the unique_ptr destroys the handle,
  // and *proposal_handle keeps its old value.
  if (!addMatrices(*proposal, proposal_param, static_cast<uint32_t>(anchors * positions)))
    return creationFailed(__LINE__, "error!\n");
  *proposal_handle = proposal.release();
  static_cast<AlgUtilsPlatform *>(handle)->lazy_bind_Proposal();
  return 0;
}

uint32_t ZQYRA_ALG_Proposal_GetMemSize(const ProposalHandle *proposal_handle) {
  return proposal_handle ? proposal_handle->mem_size : 0;
}

// The anchors computed at creation go along with the handle's keep and proposals matrices. Calls
// that use one handle at the same time would therefore share those matrices. A null top_score is
// passed on as it is.
int ZQYRA_ALG_Proposal_Process(void *handle, ProposalHandle *proposal_handle, kepo_matrix_t bottom_score,
                               kepo_matrix_t bottom_anchor, kepo_matrix_t bottom_im_info, kepo_matrix_t top_roi,
                               kepo_matrix_t top_score) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(proposal_handle != NULL);
  ALG_CHECK(bottom_score != NULL);
  ALG_CHECK(bottom_anchor != NULL);
  ALG_CHECK(bottom_im_info != NULL);
  ALG_CHECK(top_roi != NULL);
  return algutils::run(handle, &AlgUtilsPlatform::Proposal, proposal_handle, bottom_score, bottom_anchor,
                       bottom_im_info, top_roi, top_score, proposal_handle->anchors.get(), proposal_handle->keep.get(),
                       proposal_handle->proposals.get());
}

// The pointer comes by value, so the caller's own copy dangles afterwards and must not be used
// again.
int ZQYRA_ALG_Proposal_Destroy(ProposalHandle *proposal_handle) {
  if (!proposal_handle) return KEPO_BAD_PARAMETER;
  delete proposal_handle;
  return 0;
}
