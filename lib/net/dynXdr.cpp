/*
 * Puts a DynBuf behind an XDR handle. DynXdr_Create hangs a Stream on x_private, where the
 * operations in the table find it again. PutLong and PutBytes append through DynXdr_AppendRaw,
 * while Inline reserves a place that its caller fills. The position is the buffer's size, so going
 * back drops what follows.
 */
#include "net/dynXdr.h"

#include <arpa/inet.h>
#include <stdlib.h>

#include "base/dynBuf.h"
#include "base/owned.h"
#include "base/util.h"

namespace {

struct Stream {
    DynBuf buffer;
    bool ownsHandle;
};

Stream* StreamOf(XDR* xdrs) {
    return static_cast<Stream*>(xdrs->x_private);
}

// Positions have 32 bits.
bool Fits(const DynBuf& buffer, size_t size) {
    // Subtracts instead of adding, as a sum could wrap around and seem to fit.
    return size <= UINT32_MAX - buffer.size;
}

bool_t PutBytes(XDR* xdrs, const char* data, u_int size) {
    return DynXdr_AppendRaw(xdrs, data, size);
}

bool_t PutLong(XDR* xdrs, const long* value) {
    // XDR words have 32 bits, while a long may have 64; the upper half is dropped, and -1 becomes
    // 0xFFFFFFFF.
    const uint32_t word = htonl(static_cast<uint32_t>(*value));
    return DynXdr_AppendRaw(xdrs, &word, sizeof word);
}

u_int GetPosition(XDR* xdrs) {
    return static_cast<u_int>(StreamOf(xdrs)->buffer.size);
}

bool_t SetPosition(XDR* xdrs, u_int position) {
    DynBuf& buffer = StreamOf(xdrs)->buffer;
    if (position > buffer.allocated) {
        return FALSE;
    }
    buffer.size = position;
    return TRUE;
}

int32_t* Inline(XDR* xdrs, u_int size) {
    DynBuf& buffer = StreamOf(xdrs)->buffer;
    if (size > buffer.allocated - buffer.size &&
        (!Fits(buffer, size) || !DynBuf_Enlarge(&buffer, buffer.size + size))) {
        return nullptr;
    }
    // Taken after the buffer may have moved, and good until it grows again.
    char* place = buffer.data + buffer.size;
    buffer.size += size;
    return reinterpret_cast<int32_t*>(place);
}

constexpr XDR::xdr_ops operations = {
    .x_getlong = nullptr,
    .x_putlong = PutLong,
    .x_getbytes = nullptr,
    .x_putbytes = PutBytes,
    .x_getpostn = GetPosition,
    .x_setpostn = SetPosition,
    .x_inline = Inline,
    .x_destroy = nullptr,
    .x_control = nullptr,
};

}  // namespace

XDR* DynXdr_Create(XDR* xdrs) {
    // The zeros make an empty buffer and a handle that belongs to the caller.
    Owned<Stream> stream(static_cast<Stream*>(calloc(1, sizeof(Stream))));
    if (stream == nullptr) {
        return nullptr;
    }
    if (xdrs == nullptr) {
        xdrs = static_cast<XDR*>(malloc(sizeof *xdrs));
        if (xdrs == nullptr) {
            return nullptr;
        }
        stream->ownsHandle = true;
    }
    *xdrs = {.x_op = XDR_ENCODE, .x_ops = &operations, .x_private = stream.release()};
    return xdrs;
}

void DynXdr_Destroy(XDR* xdrs, bool freeData) {
    if (xdrs == nullptr) {
        return;
    }
    // Fetched before the handle is freed below; the Stream itself goes at the end of the scope.
    const Owned<Stream> stream(StreamOf(xdrs));
    if (freeData) {
        DynBuf_Destroy(&stream->buffer);
    }
    if (stream->ownsHandle) {
        free(xdrs);
    }
}

bool DynXdr_AppendRaw(XDR* xdrs, const void* data, size_t size) {
    DynBuf& buffer = StreamOf(xdrs)->buffer;
    return Fits(buffer, size) && DynBuf_Append(&buffer, data, size);
}

void* DynXdr_Get(XDR* xdrs) {
    return StreamOf(xdrs)->buffer.data;
}

void* DynXdr_AllocGet(XDR* xdrs) {
    const DynBuf& buffer = StreamOf(xdrs)->buffer;
    return Util_Memdup(buffer.data, buffer.size);
}
