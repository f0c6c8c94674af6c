// Changing the filters of a disk, which may go on after the call that began it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "disk/diskLibFilters.h"
#include "disk/ioFiltersInt.h"
#include "filter/filtLibInt.h"
#include "system/msgList.h"

// Gives a disk that isn't open with its filters a context for as long as this lives, so that they
// can be asked and told something; sidecars too, where it has none.
class BorrowedFilters {
public:
    explicit BorrowedFilters(DiskLibHandle handle, const DiskLibInfo* info = nullptr);
    ~BorrowedFilters();
    BorrowedFilters(const BorrowedFilters&) = delete;
    BorrowedFilters& operator=(const BorrowedFilters&) = delete;

    DiskLibError error = DISKLIB_SUCCESS;
    bool keep = false;  // for good

private:
    DiskLibHandle mHandle;
    bool mHadSidecars;
    bool mHadFilters;
};

// Messages that go to nobody unless they are passed on.
struct FilterMessages {
    FilterMessages() = default;
    ~FilterMessages() {
        MsgList_Free(list);
    }
    FilterMessages(const FilterMessages&) = delete;
    FilterMessages& operator=(const FilterMessages&) = delete;

    MsgList* list = nullptr;
};

// A change on its way. With a completion function it belongs to whoever calls that.
struct FilterChange {
    DiskLibHandle disk;
    OwnedFiltLibConfig config;
    DiskLibProgressFunc progress;
    void* progressData;
    DiskLibMessageCB completion;
    void* completionData;

    // Of objects that have another policy already, to go back to.
    struct Policy {
        std::string objectID;
        std::string policy;
    };
    std::vector<Policy> policies;
    ObjProgress objProgress;
    ObjPolicyCompletion objCompletion;
};

// Whether the disk may have the filters. The configuration is NULL for none; `scrubbedPolicy` may
// be NULL.
DiskLibError DiskLibValidateFilterConfig(DiskLibHandle handle, const DiskLibInfo* info,
                                         size_t numLinks, const char* policy, const char* specList,
                                         OwnedFiltLibConfig* config, Owned<char>* scrubbedPolicy,
                                         MsgList** messages);
// Takes the change when the result is DISKLIB_ASYNC.
DiskLibError DiskLibApplyFilterConfig(std::unique_ptr<FilterChange>* change, MsgList** messages);
// Gives the objects back their policies.
void DiskLibRevertPolicies(const FilterChange& change);
// The outcome of an operation with a completion function, which gets it unless it is to come later,
// or without one. The messages are passed on.
DiskLibError DiskLibFinishWithMessages(DiskLibError error, FilterMessages* own,
                                       DiskLibMessageCB completion, void* completionData,
                                       MsgList** messages);
