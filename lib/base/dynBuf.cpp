#include "base/dynBuf.h"

#include <stdlib.h>
#include <string.h>

#include <algorithm>

#include "platform/log.h"

namespace {

constexpr size_t firstAllocation = 128;
constexpr size_t largestStep = 256 * 1024;

void Check(bool done, const char* file, uint32_t line) {
    if (!done) [[unlikely]] {
        Panic("Unrecoverable memory allocation failure at %s:%u\n", file, line);
    }
}

// Detaching leaves the old size behind, of which nothing is here any more.
void ForgetDetached(DynBuf* buf) {
    if (buf->data == nullptr) {
        buf->size = 0;
    }
}

}  // namespace

void DynBuf_Init(DynBuf* buf) {
    *buf = {};
}

void DynBuf_InitWithMemory(DynBuf* buf, size_t allocated, void* data) {
    *buf = {static_cast<char*>(data), 0, allocated};
}

void DynBuf_InitWithString(DynBuf* buf, char* text) {
    *buf = {};
    if (text != nullptr) {
        const size_t length = strlen(text);
        *buf = {text, length, length + 1};
    }
}

void DynBuf_Destroy(DynBuf* buf) {
    free(buf->data);
    *buf = {};
}

void DynBuf_Attach(DynBuf* buf, size_t size, void* data) {
    free(buf->data);
    *buf = {static_cast<char*>(data), size, size};
}

void* DynBuf_Detach(DynBuf* buf) {
    void* data = buf->data;
    buf->data = nullptr;
    buf->allocated = 0;
    return data;
}

char* DynBuf_DetachString(DynBuf* buf) {
    ForgetDetached(buf);
    if (buf->size >= buf->allocated && !DynBuf_Enlarge(buf, buf->size + 1)) {
        Panic("MEM_ALLOC %s:%d\n", __FILE_NAME__, __LINE__);
    }
    buf->data[buf->size] = '\0';
    return static_cast<char*>(DynBuf_Detach(buf));
}

bool DynBuf_Enlarge(DynBuf* buf, size_t minimum) {
    ForgetDetached(buf);
    const size_t grown = buf->allocated == 0
                             ? firstAllocation
                             : buf->allocated + std::min(buf->allocated, largestStep);
    const size_t allocated = std::max(grown, minimum);
    if (allocated < buf->allocated) {
        return false;
    }
    void* data = realloc(buf->data, allocated);
    if (data == nullptr) {
        return false;
    }
    buf->data = static_cast<char*>(data);
    buf->allocated = allocated;
    return true;
}

bool DynBuf_Insert(DynBuf* buf, size_t offset, const void* data, size_t length) {
    if (length == 0) {
        return true;
    }
    ForgetDetached(buf);
    offset = std::min(offset, buf->size);  // an append passed the old size
    size_t size;
    if (__builtin_add_overflow(buf->size, length, &size) ||
        (size > buf->allocated && !DynBuf_Enlarge(buf, size))) {
        return false;
    }
    memmove(buf->data + offset + length, buf->data + offset, buf->size - offset);
    memcpy(buf->data + offset, data, length);
    buf->size = size;
    return true;
}

bool DynBuf_Append(DynBuf* buf, const void* data, size_t length) {
    return DynBuf_Insert(buf, buf->size, data, length);
}

bool DynBuf_Trim(DynBuf* buf) {
    ForgetDetached(buf);
    if (buf->size == 0) {
        DynBuf_Destroy(buf);
        return true;
    }
    void* data = realloc(buf->data, buf->size);
    if (data == nullptr) {
        return false;
    }
    buf->data = static_cast<char*>(data);
    buf->allocated = buf->size;
    return true;
}

bool DynBuf_Copy(const DynBuf* source, DynBuf* destination) {
    destination->data = nullptr;
    if (source->data == nullptr) {
        *destination = {};
        return true;
    }
    char* data = static_cast<char*>(malloc(source->allocated));
    if (data == nullptr) {
        return false;
    }
    memcpy(data, source->data, source->size);
    *destination = {data, source->size, source->allocated};
    return true;
}

void DynBuf_SafeInternalEnlarge(DynBuf* buf, size_t minimum, const char* file, uint32_t line) {
    Check(DynBuf_Enlarge(buf, minimum), file, line);
}

void DynBuf_SafeInternalInsert(DynBuf* buf, size_t offset, const void* data, size_t length,
                               const char* file, uint32_t line) {
    Check(DynBuf_Insert(buf, offset, data, length), file, line);
}

void DynBuf_SafeInternalAppend(DynBuf* buf, const void* data, size_t length, const char* file,
                               uint32_t line) {
    Check(DynBuf_Append(buf, data, length), file, line);
}
