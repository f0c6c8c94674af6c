// An XDR stream whose bytes go to a buffer that grows, for values of which nobody knows the size
// before they are encoded.
//
// Any XDR routine can encode into it; nothing can be decoded from it. A stream is used by one
// thread at a time and holds less than 4 GB. Hosts that include this build with libtirpc, too.
#pragma once

#include <rpc/types.h>
#include <rpc/xdr.h>

#include <cstddef>

extern "C" {

// Sets up the caller's handle, or a new one for NULL. NULL when memory runs out.
XDR* DynXdr_Create(XDR* xdrs);
// The data goes, too, unless it was fetched with DynXdr_Get and is to stay: the caller then frees
// it with free(). NULL is ignored.
void DynXdr_Destroy(XDR* xdrs, bool freeData);

// Adds the bytes as they are, without padding.
bool DynXdr_AppendRaw(XDR* xdrs, const void* data, size_t size);

// The bytes written so far; xdr_getpos() tells how many. They move when the stream grows.
void* DynXdr_Get(XDR* xdrs);
// A new copy of them, freed by the caller; NULL when there are none or memory runs out.
void* DynXdr_AllocGet(XDR* xdrs);
}
