// The WordPiece tokenizer: from a UTF-8 text to words, to the longest pieces that a vocabulary has, to their indices.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

namespace tkz {

using Vocab = std::unordered_map<std::string, int32_t>;
using Tokens = std::vector<std::string>;

// Splits at white space, and makes each punctuation mark and CJK ideograph a word. Lower-casing also drops accents.
class BasicTokenizer {
 public:
  explicit BasicTokenizer(bool do_lower_case) : do_lower_case_(do_lower_case) {}
  // Appends until there are so many words. False when the text is no UTF-8.
  bool tokenize(const char *text, Tokens &words, size_t max_tokens) const;

 private:
  const bool do_lower_case_;
};

class WordpieceTokenizer {
 public:
  // The vocabulary must outlive it. Words of more bytes than the limit are unknown.
  WordpieceTokenizer(const Vocab *vocab, std::string unk_token, size_t max_input_chars_per_word)
      : vocab_(vocab), unk_token_(std::move(unk_token)), max_input_chars_per_word_(max_input_chars_per_word) {}
  // Appends the word's pieces, or the unknown token if they do not cover it.
  void tokenize(const std::string &word, Tokens &pieces) const;

 private:
  const Vocab *const vocab_;
  const std::string unk_token_;
  const size_t max_input_chars_per_word_;
};

class FullTokenizer {
 public:
  // Throws when the file does not open (std::invalid_argument) or cannot be read to its end.
  explicit FullTokenizer(const std::string &vocab_file, bool do_lower_case = true, const char *unk_token = "[UNK]",
                         size_t max_input_chars_per_word = 200);
  ~FullTokenizer();
  FullTokenizer(const FullTokenizer &) = delete;
  FullTokenizer &operator=(const FullTokenizer &) = delete;

  // A token on each line, whose number from 0 is its index.
  static void load_vocab(const std::string &path, Vocab &vocab);
  bool knows(const std::string &token) const { return vocab_.count(token) != 0; }

  // Appends whole words until there are max_tokens or more. False when the text is no UTF-8.
  bool tokenize(const char *text, Tokens &tokens, size_t max_tokens) const;
  // A token that the vocabulary lacks gives 0.
  void convertTokensToIndices(const Tokens &tokens, uint32_t *indices) const;

 private:
  Vocab vocab_;
  const BasicTokenizer basic_;
  const WordpieceTokenizer wordpiece_;
};

}  // namespace tkz
