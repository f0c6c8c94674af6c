// The place where a datastore keeps its catalog, or its disks.
#pragma once

#include <string>

#include "system/tse.h"

namespace HrbLib {

class IObj {
public:
    virtual ~IObj() = default;
    // Whether opening a file there can lock it for all hosts.
    virtual bool SupportsLocks() const = 0;
    virtual std::string GetRootDirectory() const = 0;
    virtual ECode Ensure() = 0;  // creates what is missing
    virtual ECode Clear() = 0;   // there is one afterwards, and it is empty
    virtual ECode Erase() = 0;
    virtual bool Exists() = 0;
};

}  // namespace HrbLib
