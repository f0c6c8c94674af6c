// The growable byte buffer of the library.
//
// The record lies in the caller's storage and the bytes belong to it. Callers may read the fields,
// write into the spare room and raise `size` themselves. A buffer is used by one thread at a time.
// Allocation failures give FALSE and leave the buffer as it was; the Safe forms end the process.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

struct DynBuf {
    char* data;        // from malloc; NULL while nothing is allocated
    size_t size;       // bytes in use
    size_t allocated;  // bytes at `data`
};

void DynBuf_Init(DynBuf* buf);
// Adopt a block from malloc: one to be filled, and a text with its bytes in use.
void DynBuf_InitWithMemory(DynBuf* buf, size_t allocated, void* data);
void DynBuf_InitWithString(DynBuf* buf, char* text);
void DynBuf_Destroy(DynBuf* buf);

// Frees the data and adopts another block, all of it in use.
void DynBuf_Attach(DynBuf* buf, size_t size, void* data);
// The data, now the caller's. `size` keeps telling its length; appending starts anew.
void* DynBuf_Detach(DynBuf* buf);
// The same with a NUL behind the bytes in use.
char* DynBuf_DetachString(DynBuf* buf);

// Always grows the allocation, to at least `minimum`: doubling at first, in fixed steps when large.
bool DynBuf_Enlarge(DynBuf* buf, size_t minimum);
// `offset` must not lie beyond `size`.
bool DynBuf_Insert(DynBuf* buf, size_t offset, const void* data, size_t length);
bool DynBuf_Append(DynBuf* buf, const void* data, size_t length);
// Gives back the spare room.
bool DynBuf_Trim(DynBuf* buf);
// What the destination held is forgotten, not freed.
bool DynBuf_Copy(const DynBuf* source, DynBuf* destination);

void DynBuf_SafeInternalEnlarge(DynBuf* buf, size_t minimum, const char* file, uint32_t line);
void DynBuf_SafeInternalInsert(DynBuf* buf, size_t offset, const void* data, size_t length,
                               const char* file, uint32_t line);
void DynBuf_SafeInternalAppend(DynBuf* buf, const void* data, size_t length, const char* file,
                               uint32_t line);
}

#define DynBuf_SafeAppend(buf, data, length) \
    DynBuf_SafeInternalAppend(buf, data, length, __FILE_NAME__, __LINE__)
