// A fast LZ77 compressor of bytes, for the records of compressed encrypted files.
//
// Compressed data is a row of runs and matches. A first byte b below 32 begins a run: b + 1 bytes
// follow as they are. Any other begins a match: its upper three bits and, for 7, the bytes behind
// it give the length, the rest and the next byte the distance back to where the bytes were before.
// There are two levels, told apart by the upper bits of the very first byte, which is always that
// of a run; the second knows longer matches and distances.
#pragma once

#include <cstddef>

extern "C" {

// Returns the size of the compressed data, 0 for a length below 1. The output has room for the
// length, a 32nd of it and 2 bytes more. Without a level short inputs get level 1, others level 2.
int encfile_fastlz_compress(const void* input, int length, void* output);
int encfile_fastlz_compress_level(int level, const void* input, int length, void* output);

// The same with a table of the caller's, of encfile_fastlz_scratch_size() bytes and aligned as from
// malloc, in place of one on the stack.
int encfile_fastlz_compress_scratch(const void* input, int length, void* output, void* scratch);
int encfile_fastlz_compress_level_scratch(int level, const void* input, int length, void* output,
                                          void* scratch);
size_t encfile_fastlz_scratch_size(void);

// Returns the size of the data, 0 when the input is damaged or the output has too little room.
// Nothing outside either is touched.
int encfile_fastlz_decompress(const void* input, int length, void* output, int outputSize);
}
