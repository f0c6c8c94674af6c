// The routines of the guest's messages that rpcgen can't make: those with limits that the messages
// themselves don't have, so that a guest can't use up its host's memory or stack.
#include <algorithm>

#include "base/dynBuf.h"
#include "net/guestRpcInt.h"

namespace {

constexpr u_int anyLength = ~0U;
constexpr u_int partSize = 65536;  // whole words, as only the last part may have padding

constexpr int maximumLevels = 1000;
thread_local int levels = 0;

// Takes memory as the bytes come. There is always room for one more.
bool ReadBytes(XDR* xdrs, char** bytes, u_int* size) {
    if (!xdr_u_int(xdrs, size)) {
        return false;
    }
    DynBuf read;
    DynBuf_Init(&read);
    bool done;
    do {
        const u_int part = std::min<size_t>(*size - read.size, partSize);
        done = (read.allocated - read.size > part || DynBuf_Enlarge(&read, read.size + part + 1)) &&
               xdr_opaque(xdrs, read.data + read.size, part);
        read.size += part;
    } while (done && read.size < *size);
    if (!done) {
        DynBuf_Destroy(&read);
        return false;
    }
    *bytes = static_cast<char*>(DynBuf_Detach(&read));
    return true;
}

}  // namespace

bool_t GuestRpcString(XDR* xdrs, char** text, u_int maximum) {
    if (xdrs->x_op != XDR_DECODE || maximum != anyLength) {
        return xdr_string(xdrs, text, maximum);
    }
    u_int size;
    if (!ReadBytes(xdrs, text, &size)) {
        return FALSE;
    }
    (*text)[size] = '\0';
    return TRUE;
}

bool_t GuestRpcBytes(XDR* xdrs, char** bytes, u_int* size, u_int maximum) {
    return xdrs->x_op != XDR_DECODE || maximum != anyLength ? xdr_bytes(xdrs, bytes, size, maximum)
                                                            : ReadBytes(xdrs, bytes, size);
}

bool_t xdr_GHILaunchMenuItem(XDR* xdrs, GHILaunchMenuItem* item) {
    if (levels == maximumLevels) {
        return xdrs->x_op == XDR_FREE;  // nothing was decoded this deep
    }
    levels++;
    const bool_t done = GuestRpcMenuItemOfAnyDepth(xdrs, item);
    levels--;
    return done;
}
