// A sparse bitmap over all 32-bit numbers: stretches of equal bits take no memory. One thread at a
// time; running out of memory ends the process.
#pragma once

#include <cstddef>
#include <cstdint>

struct Bitmap;

extern "C" {

Bitmap* Bitmap_CreateEmpty();
// Sets the caller's pointer to NULL.
void Bitmap_Free(Bitmap** bitmap);
bool Bitmap_Get(const Bitmap* bitmap, uint32_t bit);
// Returns what the bit was before.
bool Bitmap_Set(Bitmap* bitmap, uint32_t bit, bool value);
// The next bit of this value after `bit`, or `bit` itself when there is none. After the last number
// the search begins at 0.
uint32_t Bitmap_Next(const Bitmap* bitmap, uint32_t bit, bool value);
// The memory that it takes.
size_t Bitmap_Size(const Bitmap* bitmap);
}
