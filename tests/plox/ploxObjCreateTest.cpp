// Making, describing and deleting virtual volumes through the object layer.
#include "io/fileIO.h"
#include "object/objLibVec.h"
#include "plox/ploxLibAbandoned.h"
#include "plox/ploxObjFixture.h"
#include "plox/ploxObjInt.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;

class PloxObjCreateTest : public PloxObjTest {
protected:
    // The raw text of the namespace's list of objects that follow its policy. PloxObjReadNPM gives
    // the same list in parsed form.
    std::string Map() const {
        return ReadFile(nameSpace + "/.npm");
    }
    // Looks into the daemon's own folder, so it tells what the array really holds, whatever the
    // object layer has reported.
    bool Exists(const std::string& volume) const {
        return std::filesystem::exists(daemon.folder() + "/volumes/" + volume);
    }
    bool HasLock(const std::string& volume) const {
        return std::filesystem::exists(Beside(volume, ".lck"));
    }
    ObjLibError Unlink(const std::string& volume, uint32_t flags = 0) const {
        return ObjLib_Unlink(Uri(volume).c_str(), flags, nameSpace.c_str());
    }
    // Opens the source without I/O, clones it and cuts the new id out of the returned URI; the
    // result is "" when there is none. It calls Params, so parameters that a test got from there
    // earlier are freed by this.
    std::string Clone(const std::string& source, uint32_t flags,
                      ObjLibError expected = OBJLIB_SUCCESS) {
        ObjHandle handle;
        EXPECT_EQ(Open(source, &handle, OBJ_OPEN_NO_IO), OBJLIB_SUCCESS);
        ObjCloneParams clone = {
            .allocType = OBJ_ALLOC_THIN, .flags = flags, .destination = Params(OBJ_CLASS_VDISK)};
        EXPECT_EQ(ObjLib_Clone(handle, &clone), expected);
        ObjLib_Close(&handle);
        const Owned<char> uri(clone.objectID);
        return uri == nullptr ? "" : std::string(uri.get()).substr(Uri("").size());
    }
};

TEST_F(PloxObjCreateTest, ANewVolumeIsDescribedAndLocked) {
    const OwnedDDB machine(DDBCreate());
    DDBSet(machine.get(), "ZDR_VmID", "%s", "vm1");
    // The folder of a namespace is named after the volume behind it, so the last part of the path
    // is that volume's id.
    const std::string owner = std::filesystem::path(nameSpace).filename();
    // The machine is noted on the namespace's volume alone. The new disk is expected to take it
    // over from there.
    PloxLib_UpdatePloxMetadata(container, owner.c_str(), machine.get());
    const std::string id = Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_THIN), 5 * mebibyte);
    const std::pair<const char*, std::string> expected[] = {{"ZDR_PloxType", "Data"},
                                                            {"ZDR_PloxName", "disk"},
                                                            {"ZDR_VmID", "vm1"},
                                                            {"ZDR_PloxAllocationType", "4"},
                                                            {"ZDR_PloxNamespace", nameSpace}};
    for (const auto& [key, value] : expected) {
        EXPECT_EQ(Metadata(id, key), value);
    }
    EXPECT_NE(PolicyOf(id).find("Zandor thin profile"), std::string::npos);
    EXPECT_TRUE(HasLock(id));
    EXPECT_EQ(Map(), "");  // disks have policies of their own
    // These are still the parameters that Make used, because Params hasn't been called since.
    EXPECT_EQ(ObjLib_CreateFinalize(Uri(id).c_str(), params), OBJLIB_SUCCESS);
    EXPECT_NE(Metadata(id, "ZDR_CreateFinalizeTime"), "");

    ObjExtParams* found = nullptr;
    // The number in the second argument carries a pointer to the namespace's path.
    ASSERT_EQ(
        ObjLib_GetExtParams(Uri(id).c_str(), reinterpret_cast<uint64_t>(nameSpace.c_str()), &found),
        OBJLIB_SUCCESS);
    EXPECT_EQ(found->objClass, OBJ_CLASS_VDISK);
    EXPECT_EQ(found->allocType, OBJ_ALLOC_THIN);
    const Owned<char> name(DDBGet(found->keys, "plox.FriendlyName"));
    EXPECT_STREQ(name.get(), "disk");
    ObjLib_FreeExtParams(&found);
    EXPECT_EQ(Unlink(id), OBJLIB_SUCCESS);
    EXPECT_FALSE(Exists(id));
    EXPECT_FALSE(HasLock(id));
    EXPECT_FALSE(std::filesystem::exists(Beside(id, ".meta")));
}

TEST_F(PloxObjCreateTest, SizesAreWholeMegabytes) {
    // A disk must have a size that is a whole number of megabytes and not zero, while its extra
    // size is rounded up: 5 MiB and 100 bytes make 6. Other classes are rounded themselves: 1.5
    // MiB become 2 for the sidecar, and the empty swap object gets 1.
    const struct {
        ObjClass objClass;
        uint64_t size;
        uint64_t extra;
        uint64_t megabytes;  // 0: refused
    } cases[] = {{OBJ_CLASS_SWAP, 0, 0, 1},
                 {OBJ_CLASS_VDISK, 0, 0, 0},
                 {OBJ_CLASS_VDISK, mebibyte * 3 / 2, 0, 0},
                 {OBJ_CLASS_VDISK, 5 * mebibyte, 100, 6},
                 {OBJ_CLASS_SIDECAR, mebibyte * 3 / 2, 0, 2}};
    for (const auto& c : cases) {
        ObjCreateParams create = {
            .size = c.size, .extraSize = c.extra, .extParams = Params(c.objClass)};
        EXPECT_EQ(ObjLib_Create(&create) == OBJLIB_SUCCESS, c.megabytes != 0);
        const Owned<char> uri(create.objectID);
        // A refused creation leaves no URI, so there is no size to ask for.
        if (uri != nullptr) {
            ObjAllocSizeInfo info = {};
            EXPECT_EQ(ObjLib_GetAllocSizeByPath(uri.get(), 0, &info), OBJLIB_SUCCESS);
            EXPECT_EQ(info.logicalSize, c.megabytes * mebibyte);
        }
    }
}

// A policy that the array doesn't understand isn't insisted on, but for a cancelled creation.
TEST_F(PloxObjCreateTest, TheBuiltInPolicyIsASuggestion) {
    // The refusal holds for one request. The creation is tried again without the built-in policy,
    // which is why the volume ends up with none.
    daemon.Refuse(PLOX_FUNCTION(CreateVirtualVolume), PLOX_FAULT(INVALID_PROFILE));
    const std::string id = Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_THIN), mebibyte);
    EXPECT_EQ(PolicyOf(id), "");
    // Forgets the requests so far, so that the count below covers the creation that times out and
    // nothing else.
    daemon.TakeRequests();
    daemon.Refuse(PLOX_FUNCTION(CreateVirtualVolume), PLOX_FAULT(TIMEOUT));
    EXPECT_EQ(Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_THIN), mebibyte,
                   ObjLib_MakeError(OBJLIB_PLOX, PLOXLIB_TIMEOUT)),
              "");
    // One request means that there was no second attempt. After a timeout the policy isn't to
    // blame, and trying again could make a second volume.
    EXPECT_EQ(CountRequests(PLOX_FUNCTION(CreateVirtualVolume)), 1u);
    // The rule is added to a policy that has none, and must fit one that has.
    EXPECT_EQ(PolicyOf(Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_THIN, "a=b;"), mebibyte)),
              "a=b;space=thin;");
    // Thin allocation was asked for, but the given policy says thick, so the creation is refused
    // instead of one of them winning.
    Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_THIN, "space=thick;"), mebibyte, OBJLIB_INVALID);
}

TEST_F(PloxObjCreateTest, WhatCantBeFinishedIsDeleted) {
    const size_t before = VolumeCount();
    // The new disk's descriptor path points into this folder. Once it is gone the lock file can't
    // be made, although the array has already created the volume.
    const std::string lost = nameSpace + "/lost";
    std::filesystem::create_directory(lost);
    ObjExtParams* ext = Params(OBJ_CLASS_VDISK);
    DDBSet(ext->keys, "plox.descriptorPath", "%s", lost.c_str());
    kernel->interfere = [&](uint32_t) {  // between the creation and the lock file
        std::filesystem::remove(lost);
        return 0u;
    };
    Make(ext, mebibyte, ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_NOT_FOUND));
    // The function refers to local variables of this test, while the simulated kernel lives on in
    // the fixture, so it must not be called after the test's body.
    kernel->interfere = nullptr;
    // The volume that the array had already made was deleted again, and the namespace's list
    // doesn't mention it either.
    EXPECT_EQ(VolumeCount(), before);
    EXPECT_EQ(Map(), "");
}

TEST_F(PloxObjCreateTest, ObjectsWithTheNamespacesPolicyAreListed) {
    const std::string owner = std::filesystem::path(nameSpace).filename();
    const std::string first = Make(Params(OBJ_CLASS_MEMORY, OBJ_ALLOC_THIN), mebibyte);
    const std::string second = Make(Params(OBJ_CLASS_SIDECAR, OBJ_ALLOC_THICK), mebibyte);
    EXPECT_EQ(params->policy, nullptr);
    // The rule is simply appended. The namespace's policy has no semicolon at its end, so the two
    // run together.
    EXPECT_EQ(PolicyOf(first), "profilespace=thin;");  // that of the namespace, with the rule
    PloxObjNPM map;
    ASSERT_EQ(PloxObjReadNPM(Uri(owner), &map), OBJLIB_SUCCESS);
    ASSERT_EQ(map.entries.size(), 2u);
    EXPECT_EQ(map.policy, "profile");
    EXPECT_EQ(map.entries[0].uri, Uri(first));
    EXPECT_EQ(map.entries[0].allocType, OBJ_ALLOC_THIN);
    EXPECT_EQ(map.entries[1].allocType, OBJ_ALLOC_THICK);
    // Let go before the calls below change the same list.
    map.Close();

    // The policy of the namespace is changed for all or for none.
    EXPECT_EQ(ObjLib_SetPolicy(Uri(owner).c_str(), "new", nullptr, nullptr, nullptr),
              OBJLIB_SUCCESS);
    EXPECT_EQ(PolicyOf(first), "new");
    EXPECT_EQ(PolicyOf(second), "new");
    daemon.TakeRequests();
    const auto change = PLOX_FUNCTION(UpdateProfileForVirtualVolume);
    // Three volumes are changed: the namespace's own and the two objects. Two requests are let
    // through, so the refusal hits the third, when the others already have the newer policy and
    // have to be set back.
    for (int i = 0; i < 2; i++) {
        daemon.Behave({.function = change, .times = 1});
    }
    daemon.Refuse(change, PLOX_FAULT(STORAGE_FAULT));
    EXPECT_NE(ObjLib_SetPolicy(Uri(owner).c_str(), "newer", nullptr, nullptr, nullptr),
              OBJLIB_SUCCESS);
    for (const std::string& id : {owner, first, second}) {
        EXPECT_EQ(PolicyOf(id), "new");
    }
    // The list and the metadata have to agree with the array after the failure, or the next object
    // would be made with a policy that was never accepted.
    EXPECT_NE(Map().find("nsPolicy = \"new\""), std::string::npos);
    EXPECT_EQ(Metadata(owner, "ZDR_PloxProfile"), "new");

    // Volumes that are gone don't stand in the way.
    EXPECT_EQ(PloxLib_DeletePlox(container, second.c_str(), false), PLOXLIB_SUCCESS);
    EXPECT_EQ(ObjLib_SetPolicy(Uri(owner).c_str(), "newer", nullptr, nullptr, nullptr),
              OBJLIB_SUCCESS);
    EXPECT_EQ(Map().find(second), std::string::npos);
    EXPECT_EQ(Unlink(first), OBJLIB_SUCCESS);
    // With its last entry gone the list is removed as a file, not left empty.
    EXPECT_FALSE(std::filesystem::exists(nameSpace + "/.npm"));
}

TEST_F(PloxObjCreateTest, ADiskJoinsTheReplicationOfItsNamespace) {
    const std::string owner = std::filesystem::path(nameSpace).filename();
    // A group made up of f digits in either case asks for the group of the namespace. As long as
    // the namespace has none the creation is refused; afterwards the new disk gets g1 in its
    // place.
    const char* automatic = "group=FFFFFFFF-ffff-ffff-ffff-ffffffffffff;";
    Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_NONE, automatic), mebibyte, OBJLIB_UNSUPPORTED);
    ASSERT_EQ(ObjLib_SetPolicy(Uri(owner).c_str(), "group=g1;", nullptr, nullptr, nullptr),
              OBJLIB_SUCCESS);
    const std::string id = Make(Params(OBJ_CLASS_VDISK, OBJ_ALLOC_NONE, automatic), mebibyte);
    EXPECT_EQ(PolicyOf(id), "group=g1;");
    EXPECT_EQ(ObjLib_SetPolicy(Uri(id).c_str(), "x=y;", nullptr, nullptr, nullptr), OBJLIB_SUCCESS);
    EXPECT_EQ(PolicyOf(id), "x=y;");
    EXPECT_EQ(Metadata(id, "ZDR_PloxProfile"), "x=y;");
    daemon.Refuse(PLOX_FUNCTION(UpdateProfileForVirtualVolume), PLOX_FAULT(STORAGE_FAULT));
    EXPECT_NE(ObjLib_SetPolicy(Uri(id).c_str(), "z=z;", nullptr, nullptr, nullptr), OBJLIB_SUCCESS);
    // The metadata names the policy that is in force, so a refused change must leave it as it was.
    EXPECT_EQ(Metadata(id, "ZDR_PloxProfile"), "x=y;");
}

TEST_F(PloxObjCreateTest, ClonesAreVolumesOfTheirOwn) {
    const std::string source = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    const std::string full = Clone(source, 0);
    const std::string fast = Clone(source, OBJ_CLONE_FAST);
    EXPECT_TRUE(HasLock(full) && HasLock(fast));
    // A fast clone shares data with its source and records it as its parent. A full clone stands
    // alone and has no such key.
    EXPECT_EQ(Metadata(fast, "ZDR_PloxParentUUID"), source);
    EXPECT_EQ(Metadata(full, "ZDR_PloxParentUUID"), "");
    Clone(source, OBJ_CLONE_UNMANAGED, OBJLIB_UNSUPPORTED);
    const size_t before = VolumeCount();
    daemon.Refuse(PLOX_FUNCTION(CloneVirtualVolume), PLOX_FAULT(OUT_OF_RESOURCE));
    // The array's lack of space is told as the system's own error number, and nothing is left
    // behind.
    Clone(source, 0, Errno(ENOSPC));
    EXPECT_EQ(VolumeCount(), before);
    // The array can't resize what shares its data.
    EXPECT_EQ(ObjLib_TruncateByObjID(Uri(source).c_str(), 2 * mebibyte, 1, 0), OBJLIB_INVALID);
    EXPECT_EQ(ObjLib_TruncateByObjID(Uri(fast).c_str(), 2 * mebibyte, 1, 0), OBJLIB_INVALID);
}

TEST_F(PloxObjCreateTest, VolumesStayAsLongAsOthersNeedThem) {
    const std::string source = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    const std::string clone = Clone(source, OBJ_CLONE_FAST);
    // Success, although the volume stays in the array: the fast clone still needs its data. The
    // namespace gives up the lock file, and the mark notes that the volume may go once nobody
    // needs it.
    EXPECT_EQ(Unlink(source), OBJLIB_SUCCESS);
    EXPECT_TRUE(Exists(source));
    EXPECT_FALSE(HasLock(source));
    EXPECT_EQ(Metadata(source, "ZDR_UnreferencedObj"), "1");
    // What isn't marked belongs to others.
    EXPECT_EQ(Unlink(clone, 0x4), OBJLIB_SUCCESS);
    EXPECT_TRUE(Exists(clone));
    const OwnedDDB mark(DDBCreate());
    DDBSet(mark.get(), "ZDR_UnreferencedObj", "%d", 1);
    PloxLib_UpdatePloxMetadata(container, clone.c_str(), mark.get());
    EXPECT_EQ(Unlink(clone, 0x4), OBJLIB_SUCCESS);
    EXPECT_FALSE(Exists(clone));
    EXPECT_FALSE(Exists(source));  // went with the last that needed it
}

// An imported volume that others need loses its mark, also in the cache.
TEST_F(PloxObjCreateTest, AnImportedVolumeBelongsToTheNamespace) {
    // Made directly in the array, so at first it has neither a lock file nor a place in the
    // namespace.
    const std::string id = Create("foreign");
    ObjExtParams* ext = Params(OBJ_CLASS_VDISK);
    // Naming an existing volume here makes the creation adopt it, so Make gives back the same id
    // and not a new one.
    ext->backEndText = UtilSafeStrdup0(Uri(id).c_str());
    EXPECT_EQ(Make(ext, mebibyte), id);
    EXPECT_TRUE(HasLock(id));
    EXPECT_EQ(Metadata(id, "ZDR_UnreferencedObj"), "0");
    const std::string clone = Clone(id, OBJ_CLONE_FAST);
    // The clone keeps the volume alive, so it can't be deleted. This first call merely takes away
    // the mark that was set at the import; from then on the volume is treated like any other, and
    // the second call marks it as unreferenced.
    EXPECT_EQ(Unlink(id), OBJLIB_SUCCESS);
    EXPECT_EQ(Metadata(id, "ZDR_UnreferencedObj"), "");
    EXPECT_EQ(Unlink(id), OBJLIB_SUCCESS);
    EXPECT_EQ(Metadata(id, "ZDR_UnreferencedObj"), "1");
    EXPECT_EQ(ObjLib_SetObjectId(nullptr), OBJLIB_INVALID);
}

TEST_F(PloxObjCreateTest, WhatCantBeDeletedIsDeletedLater) {
    const std::string id = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    const auto remove = PLOX_FUNCTION(DeleteVirtualVolume);
    daemon.Refuse(remove, PLOX_FAULT(STORAGE_FAULT));
    // With 0x10 the caller wants to know whether the volume is really gone: the failure is
    // reported, and the lock file stays so that the deletion can be tried again.
    EXPECT_NE(Unlink(id, 0x10), OBJLIB_SUCCESS);
    EXPECT_TRUE(HasLock(id));
    daemon.Refuse(remove, PLOX_FAULT(STORAGE_FAULT));
    // Without the flag the same fault counts as success. The lock file goes, and the id is written
    // to the tracking file for a later attempt.
    EXPECT_EQ(Unlink(id), OBJLIB_SUCCESS);
    EXPECT_TRUE(Exists(id));
    EXPECT_FALSE(HasLock(id));
    EXPECT_NE(ReadFile(Owned<char>(PloxLib_ObjectTrackingFile(nameSpace.c_str())).get()).find(id),
              std::string::npos);
    daemon.Refuse(remove, PLOX_FAULT(PERMISSION_DENIED));
    // A missing permission is reported even without the flag, since waiting wouldn't help.
    EXPECT_EQ(Unlink(id), Errno(EPERM));
    EXPECT_EQ(Unlink(id, 0x400), OBJLIB_SUCCESS);
    // Combines 0x1, which removes the lock file and leaves the volume, with 0x4, which deletes
    // marked volumes. The two can't be asked for together.
    EXPECT_EQ(Unlink(id, 0x5), OBJLIB_INVALID);

    // A volume that is open elsewhere keeps its lock file.
    const std::string open = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    ObjHandle handle;
    ASSERT_EQ(Open(open, &handle), OBJLIB_SUCCESS);
    EXPECT_EQ(Unlink(open), ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_LOCK_FAILED));
    // With 0x8 a lock held by somebody else is no error, but neither the lock file nor the volume
    // is touched.
    EXPECT_EQ(Unlink(open, 0x8), OBJLIB_SUCCESS);
    EXPECT_TRUE(HasLock(open));
    ObjLib_Close(&handle);
    // After the handle is closed the lock file can go. The volume stays, because 0x1 is about the
    // lock file alone.
    EXPECT_EQ(Unlink(open, 0x1), OBJLIB_SUCCESS);
    EXPECT_FALSE(HasLock(open));
    EXPECT_TRUE(Exists(open));
}

TEST_F(PloxObjCreateTest, AnotherVolumeTakesAPlace) {
    const std::string old = Make(Params(OBJ_CLASS_MEMORY), mebibyte);
    const std::string next = Create("replica");
    const std::string from = Uri(old);
    const std::string to = Uri(next);
    // Holds bare pointers into the strings above, which have to outlive each use of it.
    ObjSetIdentityParams identity = {from.c_str(), to.c_str(), nameSpace.c_str()};
    // The lock file and the entry in the namespace's list pass from the old volume to the next.
    // Neither volume's data is looked at here.
    EXPECT_EQ(ObjLib_SetObjectId(&identity), OBJLIB_SUCCESS);
    EXPECT_TRUE(HasLock(next));
    EXPECT_FALSE(HasLock(old));
    EXPECT_NE(Map().find(next), std::string::npos);
    EXPECT_EQ(Map().find(old), std::string::npos);
    // Without a lock file to be moved nothing changes.
    EXPECT_EQ(ObjLib_SetObjectId(&identity), Errno(ENOENT));
    // The id of f digits stands for no volume. Giving the place to it removes the lock file and
    // the list entry without a successor, and deleting it later succeeds with nothing to do.
    const std::string null = Uri("rfc4122.ffffffff-ffff-ffff-ffff-ffffffffffff");
    identity = {to.c_str(), null.c_str(), nameSpace.c_str()};
    EXPECT_EQ(ObjLib_SetObjectId(&identity), OBJLIB_SUCCESS);
    EXPECT_FALSE(HasLock(next));
    EXPECT_EQ(Map(), "");
    EXPECT_EQ(ObjLib_Unlink(null.c_str(), 0, nameSpace.c_str()), OBJLIB_SUCCESS);
}

TEST_F(PloxObjCreateTest, MetadataIsOnlyTrustedWhenTheArrayHasIt) {
    const std::string id = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    const PloxObjId volume = {container, id};
    OwnedDDB metadata;
    // Asking the array also fills the cache file, as the next line shows.
    ASSERT_EQ(PloxObjGetMetadata(volume, nameSpace.c_str(), &metadata), OBJLIB_SUCCESS);
    EXPECT_EQ(Cached(id, "ZDR_PloxName"), "disk");
    const OwnedDDB update(DDBCreate());
    DDBSet(update.get(), "ZDR_PloxName", "%s", "other");
    EXPECT_EQ(PloxObjSetMetadata(volume, nameSpace.c_str(), update.get()), OBJLIB_SUCCESS);
    EXPECT_EQ(Cached(id, "ZDR_PloxName"), "other");
    EXPECT_EQ(Metadata(id, "ZDR_PloxName"), "other");
    DDBSet(update.get(), "ZDR_PloxName", "%s", "third");
    daemon.Refuse(PLOX_FUNCTION(UpdateVirtualVolumeMetadata), PLOX_FAULT(STORAGE_FAULT));
    EXPECT_NE(PloxObjSetMetadata(volume, nameSpace.c_str(), update.get()), OBJLIB_SUCCESS);
    // After a failed update it isn't known what the array holds, so the cached copy is dropped,
    // and the next reader has to ask. It then learns that the old name is still in force.
    EXPECT_EQ(Cached(id, "ZDR_PloxName"), "");
    ASSERT_EQ(PloxObjGetMetadata(volume, nameSpace.c_str(), &metadata), OBJLIB_SUCCESS);
    EXPECT_EQ(PloxObjGet(metadata.get(), "ZDR_PloxName"), "other");
    // The format of the cache has no place for it.
    DDBSet(update.get(), "ZDR_PloxName", "%s", "a \"name\"");
    EXPECT_EQ(PloxObjSetMetadata(volume, nameSpace.c_str(), update.get()), OBJLIB_SUCCESS);
    EXPECT_EQ(Metadata(id, "ZDR_PloxName"), "a \"name\"");
    // The quotes would break the file's lines. The update of the array succeeds all the same, and
    // the cache is left without an entry, not with an outdated one.
    EXPECT_EQ(Cached(id, "ZDR_PloxName"), "");
}

TEST_F(PloxObjCreateTest, VirtualMachinesComeAndGo) {
    const std::string id = Make(Params(OBJ_CLASS_VDISK), mebibyte);
    // Sends a single key and tells which machine is the volume's main one afterwards. The key set
    // belongs to this function, so the parameters that borrow it must not be freed with it.
    const auto change = [&](const char* key, const char* vm) {
        ObjExtParams values = {};
        const OwnedDDB keys(DDBCreate());
        DDBSet(keys.get(), key, "%s", vm);
        values.keys = keys.get();
        EXPECT_EQ(ObjLib_SetExtParams(Uri(id).c_str(), 0x2000, &values, nullptr, nullptr, nullptr),
                  OBJLIB_SUCCESS);
        return Metadata(id, "ZDR_VmID");
    };
    EXPECT_EQ(change("plox.AddVmGuid", "a"), "a");
    // c is added before b on purpose: when a leaves, c has to follow it, which neither sorted
    // order nor the latest arrival would give.
    EXPECT_EQ(change("plox.AddVmGuid", "c"), "a");
    EXPECT_EQ(change("plox.AddVmGuid", "b"), "a");
    EXPECT_EQ(change("plox.RemoveVmGuid", "a"), "c");  // the one that came first
    EXPECT_EQ(Metadata(id, "ZDR_VmID_a"), "");
    daemon.TakeRequests();
    EXPECT_EQ(change("plox.AddVmGuid", "c"), "c");
    // The machine was known already, so nothing is sent to the array.
    EXPECT_EQ(CountRequests(PLOX_FUNCTION(UpdateVirtualVolumeMetadata)), 0u);
}

// Whenever the daemon dies, no lock stays, and nothing is said to be done that isn't.
TEST_F(PloxObjCreateTest, TheDaemonMayDieAtAnyRequest) {
    for (const uint32_t function :
         {PLOX_FUNCTION(QueryVirtualVolumeInfo), PLOX_FUNCTION(QueryReferenceVirtualVolume),
          PLOX_FUNCTION(ResizeVirtualVolume), PLOX_FUNCTION(SpaceStatsForVirtualVolume),
          PLOX_FUNCTION(DeleteVirtualVolume)}) {
        for (const PloxdReaction reaction : {PloxdReaction::DieBefore, PloxdReaction::DieAfter}) {
            SCOPED_TRACE(function);
            const std::string id = Make(Params(OBJ_CLASS_VDISK), mebibyte);
            ObjHandle handle;
            ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
            // The daemon dies once, at the first such request, whether that comes from the
            // resizing, the closing or the deletion. So neither operation is expected to succeed;
            // what counts is that its answer fits what is found afterwards.
            daemon.Behave({.function = function, .times = 1, .reaction = reaction});
            const bool isResized = ObjLib_Truncate(handle, 2 * mebibyte, 0) == OBJLIB_SUCCESS;
            EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
            // With 0x10 a failed deletion is reported and not put off until later, so the result
            // can be compared with what the array holds.
            const bool isDeleted = Unlink(id, 0x10) == OBJLIB_SUCCESS;
            // Restarted whether it has died or not, so the checks below see what it has really
            // stored.
            daemon.Kill();
            daemon.Start();
            // Checked in one direction: the daemon may have deleted the volume and died before it
            // could say so, and then a failure is reported for a volume that is gone.
            EXPECT_TRUE(!isDeleted || !Exists(id));
            EXPECT_EQ(HasLock(id), !isDeleted);
            if (Exists(id)) {
                ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
                uint64_t size;
                EXPECT_EQ(ObjLib_GetSize(handle, &size), OBJLIB_SUCCESS);
                EXPECT_EQ(size, std::filesystem::file_size(daemon.folder() + "/volumes/" + id));
                // Here too a reported success binds, while a reported failure allows either size.
                EXPECT_TRUE(!isResized || size == 2 * mebibyte);
                ObjLib_Close(&handle);
            }
        }
    }
}

}  // namespace
