// A way to files that does without what the object layer does for every handle and request.
#pragma once

#include "object/objLib.h"

struct AIOHandle;
struct ObjLibObject;

extern "C" {

// The object behind a handle when it is a file that one of the library's own I/O managers has open,
// else NULL. Such a manager does a request without a completion function on the calling thread, and
// half of one is a failure. The object is there until the handle is closed.
ObjLibObject* ObjLibPlainFile(ObjHandle handle);
// Does a request without a completion function.
ObjLibError ObjLibPlainTransfer(ObjLibObject* file, const ObjIORequest* request);
// What the manager knows it by, for callers that log no failures.
AIOHandle* ObjLibPlainIO(ObjLibObject* file);
}
