/*
 * Checks base64 key texts, the XOR that scrambles model data, and the scrambling of whole files.
 * The XOR is compared with a plain byte by byte formula, in which the offset in the file picks the
 * key's byte. The file test follows one round trip: scrambling writes the output and a C header
 * with the key, the key is read back from the header's text, and unscrambling with it must restore
 * the input.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <numeric>
#include <random>

#include "graph/src/base/ScrambleFile.h"

using namespace KEPO::GRV;

namespace {

using Bytes = std::vector<uint8_t>;

// The decoder gets the room of a full key, 64 bytes, and its result cuts the buffer to what it
// wrote.
Bytes decoded(const char *text) {
  Bytes bytes(64);
  bytes.resize(base64_decode(text, bytes.data(), bytes.size()));
  return bytes;
}

std::string content(const std::string &path) {
  std::ifstream file(path, std::ios::binary);
  return std::string(std::istreambuf_iterator<char>(file), {});
}

}  // namespace

// Padding may be missing, and leftover bits are dropped: "AQ" has 12 bits and gives one byte, "A"
// has 6 and gives none. Decoding ends at a space.
TEST(Scramble, KeyTexts) {
  EXPECT_EQ(decoded("AQID"), (Bytes{1, 2, 3}));
  EXPECT_EQ(decoded("AQI="), (Bytes{1, 2}));
  EXPECT_EQ(decoded("AQ"), (Bytes{1}));
  EXPECT_EQ(decoded("A"), (Bytes{}));
  EXPECT_EQ(decoded("AQID AQID"), (Bytes{1, 2, 3}));
  EXPECT_EQ(decoded("+/+/"), (Bytes{0xFB, 0xFF, 0xBF}));
  for (size_t size = 0; size <= 64; ++size) {
    Bytes bytes(size);
    std::iota(bytes.begin(), bytes.end(), 200);
    EXPECT_EQ(decoded(base64_encode(bytes.data(), size).c_str()), bytes);
  }
  // 85 characters have 510 bits, 63 full bytes; one more makes 516 bits and completes the 64.
  EXPECT_FALSE(ModelKey(std::string(85, 'A').c_str()).complete());  // 63 bytes
  EXPECT_TRUE(ModelKey(std::string(86, 'A').c_str()).complete());
}

TEST(Scramble, PlaceInTheFileChoosesTheKeysByte) {
  std::minstd_rand random(1);
  Bytes key(64), source(300), destination(300);
  for (Bytes *const bytes : {&key, &source}) std::generate(bytes->begin(), bytes->end(), random);
  for (const size_t keySize : {64u, 7u}) {
    for (const size_t size : {0u, 1u, 63u, 64u, 127u, 128u, 129u, 290u}) {
      // Moves source and destination in opposite directions, at 3 to place 4 for example, so that
      // their alignments differ. The longest run, 290 + 7, stays within the 300 bytes.
      for (size_t at = 0; at < 8; ++at) {
        const int64_t offset = static_cast<int64_t>(random() % 1000);
        grv_model_xor(&source[at], size, key.data(), keySize, &destination[7 - at], size, offset);
        for (size_t i = 0; i < size; ++i) {
          ASSERT_EQ(destination[7 - at + i], source[at + i] ^ key[(offset + i) % keySize]) << size << " " << offset;
        }
      }
    }
  }
  // Too little room, 8 bytes for 9, or a negative offset must leave the destination untouched.
  const Bytes before = destination;
  grv_model_xor(source.data(), 9, key.data(), 64, destination.data(), 8, 0);
  grv_model_xor(source.data(), 9, key.data(), 64, destination.data(), 9, -1);
  EXPECT_EQ(destination, before);
}

TEST(Scramble, Files) {
  const std::string folder = testing::TempDir();
  const std::string in = folder + "in", out = folder + "out", header = folder + "key.h", back = folder + "back";
  std::ofstream(in) << "some text that is longer than one key, so that the key begins again somewhere in it";
  ASSERT_EQ(scrambleFile(in.c_str(), "mykey", 5, out.c_str(), header.c_str()), 0);
  EXPECT_EQ(content(out).size(), content(in).size());
  EXPECT_NE(content(out), content(in));

  const std::string text = content(header);
  EXPECT_EQ(text.find("#ifndef __mykey__H__\n#define __mykey__H__\nstatic kepo_uint8_t mykey_encrypt[64] = {0x"), 0u);
  struct stat status;
  EXPECT_EQ(stat(header.c_str(), &status), 0);
  // The header holds the key, so only its owner may read or write it.
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  Bytes key;
  // Each step moves past the "0" just found, or the search would find the same number for ever.
  // strtoul stops at the comma.
  for (size_t at = text.find('{'); (at = text.find("0x", at)) != text.npos; ++at) {
    key.push_back(static_cast<uint8_t>(strtoul(&text[at], nullptr, 16)));
  }
  ASSERT_EQ(key.size(), 64u);
  ASSERT_EQ(unscrambleFile(out.c_str(), key.data(), key.size(), back.c_str()), 0);
  EXPECT_EQ(content(back), content(in));

  // Refusals leave the output as it was, and a file can take its own place.
  EXPECT_EQ(unscrambleFile("/nowhere", key.data(), key.size(), back.c_str()), -1);
  EXPECT_EQ(unscrambleFile(out.c_str(), key.data(), 0, back.c_str()), -1);
  EXPECT_EQ(scrambleFile(in.c_str(), "", 0, back.c_str(), header.c_str()), -1);
  // Input and output are one file here. The result equals the earlier output, so the same key text
  // gives the same key again.
  EXPECT_EQ(scrambleFile(back.c_str(), "mykey", 5, back.c_str(), header.c_str()), 0);
  EXPECT_EQ(content(back), content(out));
  EXPECT_EQ(unscrambleFile(back.c_str(), key.data(), key.size(), back.c_str()), 0);
  EXPECT_EQ(content(back), content(in));
}
