// What a disk lets its storage do with whole objects: snapshots, copies, going back to one, and
// copying what two of them differ in.
//
// Nobody may read or write the disk meanwhile. A new disk comes as a record of the type "custom"
// with one extent, whose object the storage makes and names in `backingName`.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "disk/descriptorInt.h"
#include "disk/diskChainInt.h"

// --- Of a chain, whose uppermost link it is about. Storage knows nothing of the others.

// A new disk with an object of its own.
DiskLibError DiskChainNativeClone(DiskChain* chain, DiskLibCreateParam* request,
                                  DiskLibProgressFunc progress, void* progressData);
// Disk and snapshot read the same afterwards, each from an object of its own. They exchange
// objects, as storage goes on writing the one that was there: the disk gets the new one. With
// CREATE_NATIVE_KEEP_OBJECT they don't. After a failure the disk is as it was, and what this call
// made is gone.
DiskLibError DiskChainNativeSnap(DiskChain* chain, DiskLibCreateParam* request,
                                 DiskLibProgressFunc progress, void* progressData);
// Does what takes its time ahead: the next snapshot with the same name is finished in an instant.
// With `done` the result may be DISKLIB_ASYNC; until it is called the disk stays open, and the
// record stays, but for its encryption.
DiskLibError DiskChainPrepareNativeSnap(DiskChain* chain, DiskLibCreateParam* request,
                                        DiskLibCompletionCB done, void* doneData,
                                        DiskLibProgressFunc progress, void* progressData);
// The disk goes back to the object that it had before its last snapshot, and the snapshot gets the
// disk's: then deleting the snapshot takes nothing from the disk. Does nothing when they haven't
// exchanged any.
DiskLibError DiskChainReturnObject(DiskChain* chain, const char* snapshot, KeySafeUserRing* ring);
// The contents of another disk, whose snapshot or child this one is. Bit 0 of the flags: the disk
// takes over the other one's parent; bit 1: the descriptor stays as it is.
DiskLibError DiskChainRevert(DiskChain* chain, DiskChain* target, DiskLibProgressFunc progress,
                             void* progressData, uint32_t flags);
// Everything that can refuse a revert before anything changes.
DiskLibError DiskChainCheckRevert(const DiskChain* chain, const DiskChain* target, uint32_t flags);

constexpr uint32_t NATIVE_CLONE_LAZY = 0x1;
constexpr uint32_t NATIVE_CLONE_DRY_RUN = 0x4;
constexpr uint32_t NATIVE_CLONE_SKIP_ZEROS = 0x8;
constexpr uint32_t NATIVE_CLONE_KEEP_SOURCE = 0x10;  // the source can't be deleted any more

// File servers copy the disk's files: into those of an open disk of the same shape, or with a path
// into a new disk there.
DiskLibError DiskChainNativeGarnClone(DiskChain* chain, DiskChain* destination, const char* path,
                                      uint32_t flags, const DiskLibCryptoCreateParam* crypto,
                                      DiskLibProgressFunc progress, void* progressData);

// --- Of a link

// Into a copy of the source's parent what the source has changed.
DiskLibError DiskLinkCopyDiffs(DiskLink* source, DiskLink* destination,
                               DiskLibProgressFunc progress, void* progressData);
// The link was filled while its object was only lent to it: gives it a snapshot of its own, and the
// object its former contents. A link with an object of its own stays as it is.
DiskLibError DiskLinkFinalizeCreateNativeChild(DiskLink* link, DiskLibCreateFlags flags,
                                               DiskLibProgressFunc progress, void* progressData);
// Lets a disk that is open without I/O, or the one at the path, name another object, and tells its
// object where the descriptor lies. Either may be NULL.
DiskLibError DiskLinkUpdateBackendInfo(DiskLink* link, const char* path, KeySafeUserRing* ring,
                                       const char* objectID, const char* descriptorPath);

// --- Steps that these share

// The kernel's node of a chain shows the objects as they were when it was made.
DiskLibError DiskChainWithoutNode(DiskChain* chain, const std::function<DiskLibError()>& function);

struct DiskLinkInfoDeleter {
    void operator()(DiskLinkInfo* info) const {
        DiskLinkFreeInfo(info);
    }
};
using OwnedDiskLinkInfo = std::unique_ptr<DiskLinkInfo, DiskLinkInfoDeleter>;
using OwnedDescriptor = std::unique_ptr<Descriptor, void (*)(Descriptor*)>;

// A request for a snapshot or a copy, with what is known of its source.
class NativeRequest {
public:
    NativeRequest(DiskLink* link, DiskLibCreateParam* record);
    ~NativeRequest();
    NativeRequest(const NativeRequest&) = delete;
    NativeRequest& operator=(const NativeRequest&) = delete;

    // Refuses what storage can't do, and a name that is taken.
    DiskLibError Read(DiskLibProgressFunc function, void* functionData);

    const char* Path() const {
        return param->fileName;
    }
    ObjType Type() const;
    KeySafeUserRing* Ring() const;
    DiskLibError FailExisting() const;
    // A descriptor for the new disk, in memory. Its extent is still the source's.
    DiskLibError MakeDescriptor(bool isLinkedClone, OwnedDescriptor* result) const;
    // What the descriptor's line says of the object that was made.
    DiskLibError ComposeLine(Owned<char>* line) const;
    void NameObject(const char* objectID) const;

    DiskLink* source;
    DiskLibCreateParam* param;
    DiskLibExtentCreateParam* extent;
    OwnedDiskLinkInfo info;
    Owned<char> directory;
    std::unique_ptr<DiskLibProgressRecord> progress;
};

// Lets an open link go on with another object. What isn't committed is taken back at the end. The
// caller has the link's lock.
class ObjectChange {
public:
    explicit ObjectChange(DiskLink* link);
    ~ObjectChange();
    ObjectChange(const ObjectChange&) = delete;
    ObjectChange& operator=(const ObjectChange&) = delete;

    // Opens the object that the line says, as the link has its old one.
    DiskLibError Open(Owned<char> line);
    // Writes the descriptor, with what was changed in its database since the start.
    DiskLibError Write();
    DiskLibError Commit();  // and keeps it
    // FALSE: the file may still name the new object, which mustn't be deleted then.
    bool TakeBack();
    // The other way, when the old object can't be kept: closing the disk tries to write it again.
    void Keep();

private:
    bool IsStored() const;

    DiskLink* mLink;
    Owned<char> mOldLine;
    DDB* mOldDatabase;
    bool mWasChanged;
    Extent* mOpened = nullptr;
    bool mIsWritten = false;  // or was tried to be
    bool mIsOver = false;
};

// Where a descriptor lies as long as another disk names its object, too: if the process ends then,
// nobody takes it for a disk. Another name each time.
std::string DescriptorPathAside(const char* path);
void DescriptorPutAside(Descriptor* descriptor);  // that isn't written yet
DiskLibError DescriptorRename(Descriptor* descriptor, const std::string& path);

// A copy that storage makes holds the source's data as it is, so that it has the source's key,
// whatever else the record asks for. Seals it for those who may open the copy.
DiskLibError DiskLinkNativeUpdateCrypto(const DiskLibCryptoCreateParam* crypto,
                                        const Descriptor* source, Descriptor* copy);
void DiskLinkNativeUpdateDigest(Descriptor* descriptor);
void DescriptorReplaceLine(Descriptor* descriptor, Owned<char> line);
// The running object of a snapshot goes back to that snapshot, for a new disk. What it holds stays
// in an object of its own.
DiskLibError DiskLinkNestedNativeSnap(NativeRequest* request, const char* parentID);
