// Network block devices: disks with names like "disk@server:port". The library has no client for
// them; this is where one would be called from.
#pragma once

#include <cstdint>

struct Extent;

typedef uint32_t NBDError;
constexpr NBDError NBD_ERR_SUCCESS = 0;
constexpr NBDError NBD_ERR_NOT_IMPLEMENTED = 18;

extern "C" {

bool NbdExtentIsNbdExtent(const char* name);

const char* NBD_Err2MsgString(NBDError error);  // with its message id
const char* NBD_Err2String(NBDError error);
}
