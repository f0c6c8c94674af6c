// Disks that are being made, and links that are being deleted.
//
// A draft has a record of its own, tentative and under an identity that no disk has. When its maker
// ends before the disk is whole, the catalog's validator finds that record and deletes the files.
// These all have the name of the draft, with different ends, in one folder.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "hrb/diskRecordsInt.h"

namespace HrbLib {

// The record of a link. Without a datastore there is none.
class LinkRecord {
public:
    LinkRecord(std::shared_ptr<DatastorePath> datastore, std::shared_ptr<DiskPath> link)
        : mDatastore(std::move(datastore)), mLink(std::move(link)) {}

protected:
    ECode Add(const std::shared_ptr<DiskUuid>& uuid);
    ECode Remove();

    const std::shared_ptr<DatastorePath> mDatastore;
    const std::shared_ptr<DiskPath> mLink;

private:
    std::shared_ptr<DiskUuid> mUuid;
    std::optional<CopyMark> mMark;  // while there is a record: its host is alive
};

class Draft : protected LinkRecord {
public:
    using LinkRecord::LinkRecord;

    // Before the first file is made. The disk has a new name that the library gave it.
    ECode Begin();
    // When the disk is whole, and before the catalog knows it: from then on its files tell whose
    // they are. After a failure some may be gone: another host has taken this process for dead.
    ECode Finish() {
        return Remove();
    }
};

// A link that its disk is about to do without. It has such a record too, from before anything leads
// past it until it is deleted. What its host leaves undone is up to the validator: it deletes the
// link, unless the disk still leads to it.
class OldLink : LinkRecord {
public:
    using LinkRecord::LinkRecord;

    ECode Begin();
    // Lets the disk have the link. After a failure another host, which has taken this process for
    // dead, may be deleting it.
    ECode TakeBack() {
        return Remove();
    }
    // With the result of its deletion. Only after a failure may the disk go on with the link: else
    // it has gone, or may be about to.
    ECode End(ECode deleted);
};

// Whether this is the identity of a draft or an old link.
bool IsDraft(const DiskUuid& uuid);
bool IsOldLink(const DiskUuid& uuid);
// Whether the file belongs to a draft right now.
bool IsDraft(const std::shared_ptr<DatastorePath>& datastore, const std::string& link);

// The descriptors of the links below the uppermost one, which has the name of the draft.
ECode NameDraftLink(const std::shared_ptr<DiskPath>& draft, size_t offset,
                    std::shared_ptr<DiskPath>& link);

// Only while it is one. A link in use stays, and so do those below it.
ECode DeleteDraftFiles(const std::string& draft);
// What a deletion that broke off has left of a link. Nothing while its descriptor is there.
void DeleteRemains(const std::string& link);

}  // namespace HrbLib
