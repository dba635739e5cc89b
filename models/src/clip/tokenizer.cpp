/*
 * Cuts a text into words, the words into pieces that a vocabulary knows, and maps the pieces to
 * indices. FullTokenizer owns the vocabulary and fills it in its constructor; its tokenize sends
 * the text through BasicTokenizer and then each word through WordpieceTokenizer, which looks into
 * that same map by pointer. Bad UTF-8 is reported by false, a vocabulary file that does not open
 * by an exception.
 */
#include "models/src/clip/tokenizer.h"

#include <utf8proc.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <memory>
#include <stdexcept>

namespace tkz {

namespace {

using Range = std::pair<int32_t, int32_t>;

bool isWithin(int32_t cp, std::initializer_list<Range> ranges) {
  return std::any_of(ranges.begin(), ranges.end(),
                     [=](Range range) { return cp >= range.first && cp <= range.second; });
}

bool is_whitespace(int32_t cp) {
  return cp == '\t' || cp == '\n' || cp == '\r' || utf8proc_category(cp) == UTF8PROC_CATEGORY_ZS;
}

bool is_control(int32_t cp) {
  // Tab, line feed and carriage return are in a control category of Unicode too, but they must
  // separate words and not vanish. Format characters, such as U+200D, count as control here.
  return utf8proc_category_string(cp)[0] == 'C' && !is_whitespace(cp);
}

bool is_punctuation(int32_t cp) {
  // The ASCII ranges are needed for marks like '$', '+' and '^', which Unicode files under symbols
  // and not under punctuation.
  return isWithin(cp, {{33, 47}, {58, 64}, {91, 96}, {123, 126}}) || utf8proc_category_string(cp)[0] == 'P';
}

bool isIdeograph(int32_t cp) {
  return isWithin(cp, {{0x4E00, 0x9FFF},
                       {0x3400, 0x4DBF},
                       {0x20000, 0x2A6DF},
                       {0x2A700, 0x2CEAF},
                       {0xF900, 0xFAFF},
                       {0x2F800, 0x2FA1F}});
}

// utf8proc allocates its result with malloc, so it has to go back through free and not delete.
struct Free {
  void operator()(void *memory) const { free(memory); }
};

}  // namespace

bool BasicTokenizer::tokenize(const char *text, Tokens &words, size_t max_tokens) const {
  constexpr int32_t kReplacement = 0xFFFD;
  const auto *next = reinterpret_cast<const utf8proc_uint8_t *>(text);
  // Decomposition splits an accented letter into the letter and a combining mark, which the loop
  // can then drop. It gives null for a text that it cannot decode.
  const std::unique_ptr<utf8proc_uint8_t, Free> decomposed(do_lower_case_ ? utf8proc_NFD(next) : nullptr);
  if (do_lower_case_) next = decomposed.get();
  if (!next) return false;

  const auto *const end = next + strlen(reinterpret_cast<const char *>(next));
  bool startsWord = true;
  while (next < end && words.size() < max_tokens) {
    utf8proc_int32_t cp = 0;
    const utf8proc_ssize_t length = utf8proc_iterate(next, end - next, &cp);
    if (length <= 0) return false;
    next += length;
    if (do_lower_case_) cp = utf8proc_tolower(cp);
    // Skipped characters leave startsWord alone, so a soft hyphen inside a word does not split it.
    if (cp == kReplacement || is_control(cp) || (do_lower_case_ && utf8proc_category(cp) == UTF8PROC_CATEGORY_MN))
      continue;
    if (is_whitespace(cp)) {
      startsWord = true;
      continue;
    }
    const bool standsAlone = is_punctuation(cp) || isIdeograph(cp);
    // "ab,cd" becomes "ab", "," and "cd": the comma opens a word of its own and sets startsWord,
    // so that 'c' opens another. As startsWord is true at first, back() below has a word to refer
    // to.
    if (startsWord || standsAlone) words.emplace_back();
    utf8proc_uint8_t bytes[4];
    words.back().append(reinterpret_cast<const char *>(bytes), utf8proc_encode_char(cp, bytes));
    startsWord = standsAlone;
  }
  return true;
}

void WordpieceTokenizer::tokenize(const std::string &word, Tokens &pieces) const {
  const size_t before = pieces.size();
  size_t start = 0;
  // Takes the longest known piece at each place. With "play" and "##ing" in the vocabulary,
  // "playing" loses bytes from its end until "play" matches, and the rest is then looked up as
  // "##ing". A word over the limit skips the loop and ends as unknown.
  while (start < word.size() && word.size() <= max_input_chars_per_word_) {
    const size_t prefix = start > 0 ? 2 : 0;
    std::string piece = std::string(prefix, '#') + word.substr(start);
    while (piece.size() > prefix && vocab_->count(piece) == 0) piece.pop_back();
    if (piece.size() == prefix) break;
    start += piece.size() - prefix;
    pieces.push_back(std::move(piece));
  }
  if (start == word.size()) return;
  // Pieces found before the gap are taken back, so a word is either covered completely or stands
  // as one unknown token.
  pieces.resize(before);
  pieces.push_back(unk_token_);
}

FullTokenizer::FullTokenizer(const std::string &vocab_file, bool do_lower_case, const char *unk_token,
                             size_t max_input_chars_per_word)
    : basic_(do_lower_case), wordpiece_(&vocab_, unk_token, max_input_chars_per_word) {
  // wordpiece_ holds the address of vocab_, so filling the map after both were constructed is
  // enough.
  load_vocab(vocab_file, vocab_);
}

FullTokenizer::~FullTokenizer() {
  printf("FullTokenizer delete\n");
}

void FullTokenizer::load_vocab(const std::string &path, Vocab &vocab) {
  constexpr char kSpace[] = " \t\n\v\f\r";
  std::ifstream file(path);
  if (!file) throw std::invalid_argument("Unable to open vocab file");
  file.exceptions(std::ios::badbit);  // A failed read, or no memory for a line, must not pass for the end.
  std::string line;
  for (int32_t index = 0; index < INT32_MAX && std::getline(file, line); ++index) {
    // On a blank line the first search gives npos, and npos + 1 is 0, which empties the line. Such
    // a line still uses up an index, so later tokens keep their line numbers.
    line.erase(line.find_last_not_of(kSpace) + 1).erase(0, line.find_first_not_of(kSpace));
    // A token that occurs twice keeps the index of its last line.
    vocab[line] = index;
  }
}

bool FullTokenizer::tokenize(const char *text, Tokens &tokens, size_t max_tokens) const {
  Tokens words;
  if (!basic_.tokenize(text, words, max_tokens)) return false;
  for (const std::string &word : words) {
    wordpiece_.tokenize(word, tokens);
    if (tokens.size() >= max_tokens) break;
  }
  return true;
}

void FullTokenizer::convertTokensToIndices(const Tokens &tokens, uint32_t *indices) const {
  // The caller's array must have room for as many indices as there are tokens.
  for (const std::string &token : tokens) {
    const auto found = vocab_.find(token);
    if (found == vocab_.end()) fprintf(stderr, "vocab missing key: %s\n", token.c_str());
    *indices++ = found == vocab_.end() ? 0 : found->second;
  }
}

}  // namespace tkz
