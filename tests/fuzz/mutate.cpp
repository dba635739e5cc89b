// Runs a fuzz target without libFuzzer: mutations of its seeds, the same ones every time.
//
//   fuzz_model [RUNS]
//   fuzz_model seeds FOLDER    writes the seeds, for libFuzzer to start from
#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <random>

#include "tests/fuzz/target.h"

namespace {

std::minstd_rand random_;

size_t below(size_t limit) {
  return random_() % limit;
}

// The first text in quotes from a place on, with them; of no length when there is none.
std::pair<size_t, size_t> quoted(const std::string &text, size_t from) {
  size_t begin = text.find('"', from);
  if (begin != text.npos && std::count(text.begin(), text.begin() + begin, '"') % 2 != 0) {
    begin = text.find('"', begin + 1);
  }
  const size_t end = begin == text.npos ? begin : text.find('"', begin + 1);
  return end == text.npos ? std::pair<size_t, size_t>(0, 0) : std::pair(begin, end + 1 - begin);
}

// Puts an element of one list of texts in the place of another's, or in front of it: so nodes get each other's blobs.
void exchangeNames(std::string &input) {
  const auto [at, length] = quoted(input, input.find('[', below(input.size())));
  const auto [from, size] = quoted(input, input.find('[', below(input.size())));
  const std::string name = input.substr(from, size);
  below(4) == 0 ? input.insert(at, name + ",") : input.replace(at, length, name);
}

void mutate(std::string &input, const std::string &other) {
  static constexpr uint32_t kNumbers[] = {0, 1, 0x7F, 0xFF, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 64, 2048};
  const size_t at = below(input.size());
  switch (below(12)) {
    case 0:
      input[at] = static_cast<char>(random_());
      break;
    case 1:  // a number where one may be
      for (size_t i = 0; i < 4 && at / 4 * 4 + i < input.size(); ++i) {
        input[at / 4 * 4 + i] = static_cast<char>(kNumbers[below(std::size(kNumbers))] >> 8 * i);
      }
      break;
    case 2:
      input.erase(at, below(20));
      break;
    case 3:
      input.insert(at, input.substr(below(input.size()), below(40)));
      break;
    case 4:
      input.insert(at, other.substr(below(other.size()), below(40)));
      break;
    case 5:
      input[at] = "[]{}\",:0-.eE"[below(12)];
      break;
    case 6:
    case 7:
    case 8:
      exchangeNames(input);
      break;
    default:  // another number in a text, which stays JSON and so gets further than the others
      if (const size_t digit = input.find_first_of("0123456789", at); digit != input.npos) {
        const size_t length = input.find_first_not_of("0123456789", digit) - digit;
        input.replace(digit, length, std::to_string(static_cast<int32_t>(kNumbers[below(std::size(kNumbers))])));
      }
      break;
  }
}

int run(const std::string &input) {
  return LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t *>(input.data()), input.size());
}

}  // namespace

int main(int argc, char **argv) {
  const std::vector<std::string> seeds = fuzzSeeds();
  if (argc == 3) {
    for (size_t i = 0; i < seeds.size(); ++i) std::ofstream(argv[2] + ("/seed" + std::to_string(i))) << seeds[i];
    return 0;
  }
  for (const std::string &seed : seeds) run(seed);
  for (int runs = argc == 2 ? atoi(argv[1]) : 10000; runs > 0; --runs) {
    std::string input = seeds[below(seeds.size())];
    for (size_t count = 1 + below(4); count > 0 && !input.empty(); --count) mutate(input, seeds[below(seeds.size())]);
    run(input);
  }
  return 0;
}
