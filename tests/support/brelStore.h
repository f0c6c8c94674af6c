// Distributed storage for tests: its objects are files in a folder, whose names are the objects'
// ids without "brel://". Snapshots and clones are copies. So are archives, whose ids begin with
// "rero://".
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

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
    std::set<std::string> Objects() const;                           // the ids of all there are
    std::map<std::string, std::map<std::string, std::string>> keys;  // of objects, by their ids

    // Asked before each operation that isn't a read or write, by its name in the back end's table;
    // an error ends the operation.
    std::function<ObjLibError(const std::string& operation)> interfere;
    // What the last such request of the object layer said.
    uint32_t lastFlags = 0;
    uint32_t lastPriority = 0;
    ObjAllocType lastAllocType = 0;
    std::string lastKeys;  // of a snapshot or new object, as "key=value " each
    std::map<std::string, std::string> policies;  // by the objects' ids
    std::vector<std::string> demoted;             // snapshots that can't be written any more
    bool prepares = true;                         // snapshots have two steps
    // The next snapshot is prepared by a thread of its own, as storage does it.
    bool preparesLater = false;

private:
    TempDir mFolder;
};
