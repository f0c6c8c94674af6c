// The text of object descriptors.
#pragma once

#include <memory>
#include <string>

#include "base/ddb.h"
#include "object/objLib.h"

struct DDBDeleter {
    void operator()(DDB* keys) const {
        DDBDestroy(keys);
    }
};
using OwnedDDB = std::unique_ptr<DDB, DDBDeleter>;

struct ObjDescriptor {
    std::string objectID;
    std::string className;  // empty: what the file's name implies
    OwnedDDB keys{DDBCreate()};
};

ObjLibError ObjDescLibReadDescriptor(const char* path, ObjDescriptor* descriptor);
// OBJLIB_INVALID for what couldn't be read back.
ObjLibError ObjDescLibComposeDescriptor(const ObjDescriptor& descriptor, std::string* text);
// Replaces the text as a whole.
ObjLibError ObjDescLibUpdateDescriptor(const char* path, const ObjDescriptor& descriptor);
