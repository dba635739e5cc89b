// A unit's dictionary: from the identifiers of words to their indices.
#include <algorithm>
#include <new>

#include "algutils/include/alg_log.h"
#include "algutils/include/inner/algutils/AlgUtilsACCUnit.h"
#include "algutils/include/kepo_access.h"
#include "algutils/include/kepo_matrix.h"
#include "algutils/src/algutils/common/element_types.h"
#include "sdk/core/memory/utils_mem.h"

// Look-ups are binary searches, so the first count pairs must be sorted by id whenever a method of
// the unit returns successfully. The object lies in memory from the unit's handle, not from the
// ordinary heap.
struct nlp_dict {
  struct Pair {
    uint32_t index;
    uint32_t id;

    // Only the id counts, so a probe with any index finds its word. Among equal ids the order
    // after sorting, and with it the index found, is not fixed.
    bool operator<(const Pair &other) const { return id < other.id; }
  };
  struct Special {
    uint32_t index = 0;
    bool enabled = false;
    bool searchable = false;  // it becomes one of the pairs
    uint32_t id = 0;
  };
  // The caller's slot numbers index the specials directly, so the order here has to match the
  // initialiser of specials, where only kAdded is searchable.
  enum Slot { kUnknown, kPadding, kAdded, kSlots };

  yra::OwnedMatrix pairs;  // a Pair in each row: the words, and room for one more
  Special specials[kSlots] = {{}, {}, {0, false, true, 0}};
  uint32_t count = 0;  // of the pairs in use, which are sorted
};

namespace {

using Pair = nlp_dict::Pair;
using Input = yra::MatrixView<const uint8_t>;
using yra::load;

int fill(nlp_dict &dict, const int32_t *ids, int32_t size, zqyra_utils_mem_hndl_s *memory) {
  // One row more than the words is created, and size + 1 must not overflow.
  ALG_CHECK(size < INT32_MAX);
  ALG_CHECK_STATUS(KEPO_Matrix_Create(dict.pairs.slot(), size + 1, 2, 0, KEPO_MATRIX_32S, nullptr, nullptr, 0));
  KEPO_Matrix_AddMemHandle(dict.pairs, memory);
  Pair *const pairs = yra::writeView<Pair>(dict.pairs).data();
  if (!pairs) return -1;
  for (int32_t k = 0; k < size; ++k) pairs[k] = {static_cast<uint32_t>(k), static_cast<uint32_t>(ids[k])};
  // The spare row lies beyond count, so neither the sorting nor a search sees it until a word is
  // added.
  pairs[size] = {INT32_MAX, INT32_MAX};
  // The ids 30, 10, 20 have the indices 0, 1, 2 and end up as 10, 20, 30 with the indices 1, 2, 0.
  std::sort(pairs, pairs + size);
  dict.count = size;
  return 0;
}

// Checks all the specials before DictExtendSpecial changes anything, so a refused call leaves the
// dictionary as it was. The room is 1 after creation and 0 once a word has been added; unknown and
// padding take none.
bool hasRoomFor(const nlp_dict &dict, const zqyra_alg_utils_dict_special_tag *specials, int32_t size) {
  int64_t room = int64_t{KEPO_Matrix_Rows(dict.pairs)} - dict.count;
  for (int32_t k = 0; k < size; ++k) {
    const int32_t slot = specials[k].slot;
    if (slot < 0 || slot >= nlp_dict::kSlots) {
      ALG_LOG_ERR("specials[%d]: there is no slot %d.\n", k, slot);
      return false;
    }
    if (dict.specials[slot].searchable && --room < 0) {
      ALG_LOG_ERR("specials[%d]: only one word can be added.\n", k);
      return false;
    }
  }
  return true;
}

// How many words of a row are looked up; the rest is padding.
int wordsOf(const Input &lengths, int row, int width) {
  // A negative length counts as 0 and one beyond the width as the full width, so the result can
  // bound a loop over the columns.
  return std::clamp(load<int32_t>(lengths.at(row)), 0, width);
}

// The rows of the destination may be longer than those of the source, but not the sequences.
bool holdsWords(kepo_matrix_t src, kepo_matrix_t len, kepo_matrix_t dst) {
  const Input lengths = yra::readView<uint8_t>(len);
  if (!lengths) return false;
  const int srcWidth = KEPO_Matrix_Cols(src), dstWidth = KEPO_Matrix_Cols(dst);
  for (int r = 0; r < lengths.size(0); ++r) {
    // With 5 source columns and 8 in the destination, a length of 5 passes and leaves 3 columns of
    // padding. A length of 10 is cut to 8 and refused, as only 5 words could be read.
    if (wordsOf(lengths, r, dstWidth) <= srcWidth) continue;
    ALG_LOG_ERR("len[%d] is above the %d columns of src.\n", r, srcWidth);
    return false;
  }
  return true;
}

void translate(const nlp_dict &dict, const Pair *pairs, const Input &ids, const Input &lengths,
               const yra::MatrixView<uint8_t> &indices) {
  const nlp_dict::Special &unknown = dict.specials[nlp_dict::kUnknown], &padding = dict.specials[nlp_dict::kPadding];
  const Pair *const end = pairs + dict.count;
  for (int r = 0; r < indices.rows(); ++r) {
    const int words = wordsOf(lengths, r, indices.cols());
    for (int j = 0; j < words; ++j) {
      // The ids are compared as unsigned numbers, just as fill stored them, so -1 sorts behind all
      // the positive ones.
      const Pair word{0, load<uint32_t>(ids.at(r, j))};
      const Pair *const found = std::lower_bound(pairs, end, word);
      // lower_bound gives the first id that is not smaller, which may be another word or the end.
      // A missing word gets the unknown index, or its element stays unchanged when that special is
      // not enabled.
      if (found != end && found->id == word.id) {
        yra::store(indices.at(r, j), found->index);
      } else if (unknown.enabled) {
        yra::store(indices.at(r, j), unknown.index);
      }
    }
    // Without a padding index the rest of the row keeps its old contents.
    if (!padding.enabled) continue;
    for (int j = words; j < indices.cols(); ++j) yra::store(indices.at(r, j), padding.index);
  }
}

}  // namespace

// A unit holds one dictionary at a time. Index k stands for the word at ptr[k].
int AlgUtilsACCUnit::DictCreateFromInt(const int32_t *ptr, int32_t size) {
  if (dictionary) {
    ALG_LOG_ERR("dict is alerady created, please destroy before dict, first. use DictDestroy function");
    return -1;
  }
  void *const place = ZQYRA_SDK_Utils_Mem_AllocCpu(unitContext->mem_handle, sizeof(nlp_dict));
  if (!place) {
    ALG_LOG_ERR("nlp_dict alloc fail\n");
    return -1;
  }
  dictionary = new (place) nlp_dict;
  const int status = fill(*dictionary, ptr, size, unitContext->mem_handle);
  // Gives back the matrix and the block, so that a later call does not find a half-built
  // dictionary.
  if (status != 0) DictDestroy();
  return status;
}

int AlgUtilsACCUnit::DictDestroy() {
  if (!dictionary) return -1;
  // The block is freed as plain memory and no destructor runs, so the matrix it owns has to be
  // released first.
  dictionary->pairs.reset();
  const int status = ZQYRA_SDK_Utils_Mem_FreeCpu(unitContext->mem_handle, dictionary);
  if (status != 0) {
    ALG_LOG_ERR("nlp_dict free fail\n");
    return status;
  }
  dictionary = nullptr;
  return 0;
}

int AlgUtilsACCUnit::DictExtendSpecial(const zqyra_alg_utils_dict_special_tag *specials, int32_t size) {
  if (!dictionary || !hasRoomFor(*dictionary, specials, size)) return -1;
  Pair *const pairs = yra::writeView<Pair>(dictionary->pairs).data();
  if (!pairs) return -1;
  const uint32_t before = dictionary->count;
  for (int32_t k = 0; k < size; ++k) {
    nlp_dict::Special &special = dictionary->specials[specials[k].slot];
    special.enabled = true;
    special.id = specials[k].word_id;
    // An index of -1 asks for the next one after the words: with 100 pairs, the specials at
    // positions 0 and 2 of the call get 100 and 102. The position counts even when the specials
    // between have an index of their own.
    special.index = specials[k].index == -1 ? before + k : specials[k].index;
    if (special.searchable) pairs[dictionary->count++] = {special.index, special.id};
  }
  // The added pair went to the end, and translate needs the order by id again.
  std::sort(pairs, pairs + dictionary->count);
  return 0;
}

int AlgUtilsACCUnit::WordInDict(const kepo_matrix_t *src, const kepo_matrix_t *len, uint32_t num, kepo_matrix_t *dst) {
  if (!dictionary) {
    ALG_LOG_ERR("dic is NULL, please Create Dic first, use CreateDicFromInt");
    return -1;
  }
  const Pair *const pairs = yra::readView<Pair>(dictionary->pairs).data();
  if (!pairs) return -1;
  // The lengths of all matrices are checked first, so one that is too long is found before any
  // destination is written.
  for (uint32_t i = 0; i < num; ++i) {
    if (!holdsWords(src[i], len[i], dst[i])) return -1;
  }
  for (uint32_t i = 0; i < num; ++i) {
    const Input ids = yra::readView<uint8_t>(src[i]), lengths = yra::readView<uint8_t>(len[i]);
    const auto indices = yra::writeView<uint8_t>(dst[i]);
    if (!ids || !lengths || !indices) return -1;
    translate(*dictionary, pairs, ids, lengths, indices);
  }
  return 0;
}
