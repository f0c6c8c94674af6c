// What callers of generated XDR routines need beside them (net/guestRpc.h). Hosts that include this
// build with libtirpc, too.
#pragma once

#include <rpc/types.h>
#include <rpc/xdr.h>

#include <cstddef>
#include <cstdint>

extern "C" {

// Makes room for `added` more elements, all zeros, behind those of an array from malloc, and counts
// them. The first of them; NULL, with nothing changed, when memory runs out.
void* XdrUtil_ArrayAppend(void** array, uint32_t* count, size_t elementSize, uint32_t added);

// Decodes into an object that is all zeros. After a failure nothing that was allocated for it is
// left. `routine` is one of the type's, as in (xdrproc_t)xdr_GuestNicProto.
bool XdrUtil_Deserialize(const void* buffer, uint32_t length, xdrproc_t routine, void* object);
}
