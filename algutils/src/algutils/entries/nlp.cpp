// Entry points for text models. Shapes that do not fit are reported with the values found, not as a condition.
#include <cinttypes>

#include "algutils/src/algutils/entries/entry.h"

// One line of a report, in the entry point's name.
#define REPORT(...) ALG_LOG_ERR_AT(where, __VA_ARGS__)
// Its last line.
#define REFUSE(...)            \
  do {                         \
    REPORT(__VA_ARGS__);       \
    return KEPO_BAD_PARAMETER; \
  } while (0)

namespace {

using yra::Where;

struct Shape {
  explicit Shape(kepo_matrix_t matrix)
      : type(KEPO_Matrix_Type(matrix)),
        dim(KEPO_Matrix_Ndims(matrix)),
        sizes(KEPO_Matrix_Sizes(matrix)),
        steps(KEPO_Matrix_Steps(matrix)) {}

  // How many of dimension j + 1 have room in a step of dimension j.
  int width(int j) const { return steps[j] / steps[j + 1]; }
  bool packed(int j) const { return width(j) == sizes[j + 1]; }
  // Of dimension j without gaps, for elements of four bytes.
  int64_t denseStep(int j) const { return j + 1 < dim ? denseStep(j + 1) * sizes[j + 1] : 4; }

  uint32_t type;
  int dim;
  const int32_t *sizes;
  const int32_t *steps;
};

int checkWords(Where where, int i, const Shape &src, const Shape &len, const Shape &dst) {
  if (src.type != KEPO_MATRIX_32S || dst.type != KEPO_MATRIX_32S || len.type != KEPO_MATRIX_32S) {
    REFUSE("src_type or dst_type or len_type != MATRIX_32S, src_type: %d, dst_type: %d, len_type: %d\n", src.type,
           dst.type, len.type);
  }
  if (src.dim != 2 || dst.dim != 2)
    REFUSE("src_dim != 2 or dst_dim != 2, src_dim: %d, dst_dim: %d\n", src.dim, dst.dim);
  if (src.sizes[0] != dst.sizes[0]) {
    REFUSE("src_sizes[0] != dst_sizes[0], src_sizes[0]: %d, dst_sizes[0]: %d\n", src.sizes[0], dst.sizes[0]);
  }
  if (len.dim != 1 || len.sizes[0] != src.sizes[0]) {
    REFUSE("len_dim != 1 or len_sizes[0] != src_sizes[0], len_dim: %d, len_sizes[0]: %d, src_sizes[0]: %d\n", len.dim,
           len.sizes[0], src.sizes[0]);
  }
  if (!src.packed(0) || !dst.packed(0)) {
    REPORT("src_strides != src_width or dst_strides != dst_width, i: %d\n", i);
    REPORT("src_strides[0]: %d, src_strides[1]: %d, src_sizes[1]: %d\n", src.steps[0], src.steps[1], src.sizes[1]);
    REFUSE("dst_strides[0]: %d, dst_strides[1]: %d, dst_sizes[1]: %d\n", dst.steps[0], dst.steps[1], dst.sizes[1]);
  }
  return 0;
}

int checkIntegers(Where where, int i, const char *name, const Shape &shape) {
  if (shape.type <= KEPO_MATRIX_32S) return 0;
  REPORT("%s_type must be MATRIX_32S or MATRIX_16S or MATRIX_16U or MATRIX_8S or MATRIX_8U\n", name);
  REFUSE("i: %d, %s_type: %d\n", i, name, shape.type);
}

int checkPacked(Where where, int i, const char *name, const Shape &shape) {
  for (int j = 0; j + 1 < shape.dim; ++j) {
    if (shape.packed(j)) continue;
    REPORT("%s_stride != %s_width, i: %d, j: %d\n", name, name, i, j);
    REFUSE("%s_stride[j] / %s_stride[j + 1]: %d, %s_sizes[j +1]: %d\n", name, name, shape.width(j), name,
           shape.sizes[j + 1]);
  }
  return 0;
}

int checkOneHot(Where where, int i, const Shape &src, const Shape &dst) {
  ALG_CHECK_STATUS(checkIntegers(where, i, "src", src));
  ALG_CHECK_STATUS(checkIntegers(where, i, "dst", dst));
  if (src.dim + 1 != dst.dim) REFUSE("src_dim + 1 != dst_dim, i: %d, src_dim: %d, dst_dim: %d\n", i, src.dim, dst.dim);
  for (int j = 0; j < src.dim; ++j) {
    if (src.sizes[j] == dst.sizes[j]) continue;
    REFUSE("src_sizes[j] != dst_sizes[j], i: %d, j: %d, src_sizes[j]: %d, dst_sizes[j]: %d\n", i, j, src.sizes[j],
           dst.sizes[j]);
  }
  ALG_CHECK_STATUS(checkPacked(where, i, "src", src));
  return checkPacked(where, i, "dst", dst);
}

int checkTransitions(Where where, const Shape &net, const Shape &start, const Shape &end) {
  if (net.dim != 2 || start.dim != 1 || end.dim != 1) {
    REPORT("transitions_net_dim != 2 || start_transitions_dim != 1 || end_transitions_dim != 1\n");
    REFUSE("transitions_net_dim: %d, start_transitions_dim: %d, end_transitions_dim:%d\n", net.dim, start.dim, end.dim);
  }
  const int tags = net.sizes[0];
  if (net.sizes[1] != tags || start.sizes[0] != tags || end.sizes[0] != tags) {
    REPORT("transitions_net_sizes[0] != transitions_net_sizes[1] or");
    REPORT(
        "transitions_net_sizes[0] != start_transitions_sizes[0] or transitions_net_sizes[0] != "
        "end_transitions_sizes[0]\n");
    REFUSE(
        "transitions_net_sizes[0]: %d, transitions_net_sizes[1]: %d, start_transitions_sizes[0]: %d, "
        "end_transitions_sizes[0]: %d\n",
        tags, net.sizes[1], start.sizes[0], end.sizes[0]);
  }
  if (net.type != KEPO_MATRIX_32F || start.type != KEPO_MATRIX_32F || end.type != KEPO_MATRIX_32F) {
    REPORT("transitions_net_dim or start_transitions_dim or end_transitions_dim != MATRIX_32F, MATRIX_32F: %d\n",
           KEPO_MATRIX_32F);
    REFUSE("transitions_net_type: %d, start_transitions_type: %d, end_transitions_type:%d\n", net.type, start.type,
           end.type);
  }
  if (net.steps[0] != net.denseStep(0)) {
    REPORT("transitions_net_stride != transitions_net_sizes[1]\n");
    REFUSE("transitions_net_stride[0]: %d, transitions_net_sizes[1]:%d\n", net.steps[0], net.sizes[1]);
  }
  return 0;
}

int checkSequences(Where where, int i, const Shape &src, const Shape &len, const Shape &dst, int tags) {
  if (src.dim != 3 || dst.dim != 2) {
    REFUSE("src_dim != 3 or dst_dim != 2, i: %d, src_dim: %d, dst_dim: %d\n", i, src.dim, dst.dim);
  }
  if (src.sizes[0] != dst.sizes[0] || src.sizes[1] != dst.sizes[1]) {
    REPORT("src_sizes[0] != dst_sizes[0], src_sizes[0]: %d, dst_sizes[0]: %d", src.sizes[0], dst.sizes[0]);
    REFUSE("or src_sizes[1] != dst_sizes[1], src_sizes[1]: %d, dst_sizes[1]: %d\n", src.sizes[1], dst.sizes[1]);
  }
  if (src.sizes[2] != tags) {
    REFUSE("src_sizes[2] != transitions_net_sizes[0], src_sizes[2]: %d, transitions_net_sizes[0]: %d", src.sizes[2],
           tags);
  }
  if (len.dim != 1 || len.sizes[0] != src.sizes[0]) {
    REPORT("len_dim != 1 or len_sizes[0] != src_sizes[0],i: %d\n", i);
    REFUSE("len_dim: %d, len_sizes[0]: %d, src_sizes[0]: %d\n", len.dim, len.sizes[0], src.sizes[0]);
  }
  if (src.type != KEPO_MATRIX_32F || dst.type != KEPO_MATRIX_32S) {
    REPORT("src_type != MATRIX_32F or dst_type != MATRIX_32S, i: %d\n", i);
    REFUSE("src_type: %d, MATRIX_32F: %d, dst_type: %d, MATRIX_32S: %d\n", src.type, KEPO_MATRIX_32F, dst.type,
           KEPO_MATRIX_32S);
  }
  if (src.steps[0] != src.denseStep(0) || src.steps[1] != src.denseStep(1)) {
    REPORT("src_strides != src_width, i: %d\n", i);
    REPORT("src_strdies[0]: %d, src_sizes[1] * src_sizes[2] * float32_size: %" PRId64 "\n", src.steps[0],
           src.denseStep(0));
    REFUSE("src_strdies[1]: %d, src_sizes[2] * float32_size: %" PRId64 "\n", src.steps[1], src.denseStep(1));
  }
  if (dst.steps[0] != dst.denseStep(0)) {
    REPORT("dst_strides != dst_width, i: %d\n", i);
    REFUSE("dst_strdies[0]: %d, dst_sizes[1] * float32_size: %" PRId64 "\n", dst.steps[0], dst.denseStep(0));
  }
  return 0;
}

}  // namespace

int ZQYRA_ALG_Utils_NLP_DictCreateFromInt(void *handle, const int32_t *ptr, int32_t count) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(ptr != NULL);
  return algutils::run(handle, &AlgUtilsPlatform::DictCreateFromInt, ptr, count);
}

int ZQYRA_ALG_Utils_NLP_DictDestroy(void *handle) {
  ALG_CHECK(handle != NULL);
  return algutils::run(handle, &AlgUtilsPlatform::DictDestroy);
}

int ZQYRA_ALG_Utils_NLP_DictExtendSpecial(void *handle, const zqyra_alg_utils_dict_special_tag *specials,
                                          int32_t size) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(specials != NULL);
  ALG_CHECK(size > 0);
  return algutils::run(handle, &AlgUtilsPlatform::DictExtendSpecial, specials, size);
}

int ZQYRA_ALG_Utils_NLP_WordInDict(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *len, int32_t num,
                                   kepo_matrix_t *dst) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(len != NULL);
  ALG_CHECK(num > 0);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(len[i]));
    ALG_CHECK_STATUS(checkWords(YRA_HERE, i, Shape(src[i]), Shape(len[i]), Shape(dst[i])));
  }
  return algutils::run(handle, &AlgUtilsPlatform::WordInDict, src, len, num, dst);
}

int ZQYRA_ALG_Utils_NLP_OneHot(void *handle, const kepo_matrix_t *src, int32_t num, kepo_matrix_t *dst) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0);
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK_STATUS(checkOneHot(YRA_HERE, i, Shape(src[i]), Shape(dst[i])));
  }
  return algutils::run(handle, &AlgUtilsPlatform::OneHot, src, num, dst);
}

int ZQYRA_ALG_Utils_NLP_Viterbi(void *handle, const kepo_matrix_t *src, const kepo_matrix_t *len,
                                kepo_matrix_t transitions_net, kepo_matrix_t start_transitions,
                                kepo_matrix_t end_transitions, int32_t num, kepo_matrix_t *dst) {
  ALG_CHECK(handle != NULL);
  ALG_CHECK(src != NULL);
  ALG_CHECK(len != NULL);
  ALG_CHECK(transitions_net != NULL);
  ALG_CHECK(start_transitions != NULL);
  ALG_CHECK(end_transitions != NULL);
  ALG_CHECK(dst != NULL);
  ALG_CHECK(num > 0);
  ALG_CHECK(KEPO_Matrix_Is_Valid(transitions_net));
  ALG_CHECK(KEPO_Matrix_Is_Valid(start_transitions));
  ALG_CHECK(KEPO_Matrix_Is_Valid(end_transitions));
  const Shape net(transitions_net);
  ALG_CHECK_STATUS(checkTransitions(YRA_HERE, net, Shape(start_transitions), Shape(end_transitions)));
  for (int32_t i = 0; i < num; ++i) {
    ALG_CHECK(KEPO_Matrix_Is_Valid(src[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(len[i]));
    ALG_CHECK(KEPO_Matrix_Is_Valid(dst[i]));
    ALG_CHECK_STATUS(checkSequences(YRA_HERE, i, Shape(src[i]), Shape(len[i]), Shape(dst[i]), net.sizes[0]));
    ALG_CHECK(KEPO_Matrix_ElementSize(len[i]) == 4);
  }
  return algutils::run(handle, &AlgUtilsPlatform::Viterbi, src, len, transitions_net, start_transitions,
                       end_transitions, num, dst);
}
