// The I/O manager "Http": files that are only read, from web servers. Paths are their URLs.
//
// The host registers it with AIOMgr_AddMgr(&gHttpAIOMgr), and runs the poll loop, which completes
// the reads. Files on one server share its connections, of which there are two at most.
#pragma once

#include "io/aioMgr.h"

extern "C" {
extern const AIOMgrInterface gHttpAIOMgr;
}
