// Whole files scrambled from their first byte, for whoever prepares models. Status functions answer 0, or -1 with the
// reason on standard output.
#pragma once

#include <cstdint>
#include <cstdio>

#include "graph/src/base/Scramble.h"

namespace KEPO::GRV {

// Leaves the position as it is; -1 when there is none.
int64_t fileLength(FILE *file);

// Scrambles with a key that is made from the caller's, and hands that key out. Source and destination may be the same.
int32_t scrambleWithDerivedKey(const uint8_t *source, uint64_t source_size, const uint8_t *key, size_t key_size,
                               uint8_t *destination, uint64_t destination_size, uint8_t *derived_key,
                               size_t derived_key_size);

// The same for a file. The made key goes into a C header, for programs that unscramble the file; only the owner can
// read it.
int32_t scrambleFile(const char *in_file, const char *key, size_t key_size, const char *out_file,
                     const char *header_file);
int32_t unscrambleFile(const char *in_en_file, const uint8_t *key, size_t key_size, const char *out_file);

}  // namespace KEPO::GRV
