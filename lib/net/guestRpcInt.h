// What the routines that rpcgen makes for the guest's messages share with those written by hand.
#pragma once

#include "net/guestRpc.h"

// In place of xdr_string and xdr_bytes, which allocate whatever length a guest claims.
bool_t GuestRpcString(XDR* xdrs, char** text, u_int maximum);
bool_t GuestRpcBytes(XDR* xdrs, char** bytes, u_int* size, u_int maximum);

// The generated routine, which follows folders into folders without an end.
bool_t GuestRpcMenuItemOfAnyDepth(XDR* xdrs, GHILaunchMenuItem* item);
