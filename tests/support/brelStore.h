// Distributed storage for tests: its objects are files in a folder, whose names are the objects'
// ids without "brel://". Snapshots and clones are copies.
#pragma once

#include <functional>
#include <string>

#include "object/objBackEnd.h"
#include "support/tempDir.h"

// One at a time, in a started library.
class BrelStore {
public:
    BrelStore();
    ~BrelStore();

    // A new object with these contents; its id.
    std::string Add(const std::string& contents);
    std::string FileOf(const std::string& objectID) const;

    // Asked before each operation that isn't a read or write, by its name in the back end's table;
    // an error ends the operation.
    std::function<ObjLibError(const std::string& operation)> interfere;
    // What the last such request of the object layer said.
    uint32_t lastFlags = 0;
    uint32_t lastPriority = 0;
    ObjAllocType lastAllocType = 0;
    // The next snapshot is prepared by a thread of its own, as storage does it.
    bool preparesLater = false;

private:
    TempDir mFolder;
};
