// Snapshots, allocation and operations on many virtual volumes through the object layer.
#include <cstring>

#include "kso/ksoKernelInt.h"
#include "plox/ploxObjFixture.h"
#include "plox/ploxObjInt.h"
#include "system/mlbStatus.h"

namespace {

constexpr uint64_t mebibyte = 1 << 20;
constexpr size_t block = 4096;

class PloxObjSnapshotTest : public PloxObjTest {
protected:
    // Writes one block of 4096 bytes and leaves the rest of the volume unwritten, which the
    // allocation tests rely on.
    void Fill(ObjHandle handle, char fill, uint64_t offset = 0) {
        const std::unique_ptr<void, FreeDeleter> data(aligned_alloc(block, block));
        memset(data.get(), fill, block);
        EXPECT_EQ(ObjLib_Pwrite(handle, data.get(), block, offset), OBJLIB_SUCCESS);
    }
    // Read from the daemon's folder, so it shows what the array holds without going through a
    // handle.
    char FirstByte(const std::string& volume) const {
        return ReadFile(daemon.folder() + "/volumes/" + volume)[0];
    }
    static std::string IdOf(const ObjSnapshotParams& snapshot) {
        return snapshot.objectID == nullptr ? ""
                                            : std::string(snapshot.objectID).substr(Uri("").size());
    }
    // The first step for a snapshot; what it tells goes with the test.
    ObjSnapshotParams Prepare(ObjHandle handle, uint32_t flags = 0, void* context = nullptr) {
        ObjExtParams* ext = nullptr;
        // A copy, because the next call of Params frees its last result, and a test may have
        // several snapshots prepared at once.
        EXPECT_EQ(ObjLib_CopyExtParams(Params(OBJ_CLASS_VDISK), &ext), OBJLIB_SUCCESS);
        extParams.emplace_back(ext);
        ext->backEndLong = reinterpret_cast<uint64_t>(context);
        // The volume that goes on gets the new descriptor, while the snapshot keeps the one that
        // the volume had.
        DDBSet(ext->keys, "plox.Descriptor", "%s", "new.vd");
        DDBSet(ext->keys, "plox.ParentDescriptor", "%s", "old.vd");
        ObjSnapshotParams snapshot = {
            .destination = ext, .flags = flags, .namespacePath = nameSpace.c_str()};
        EXPECT_EQ(ObjLib_PrepareSnapshot(handle, &snapshot), snapshot.result);
        uris.emplace_back(snapshot.objectID);
        sets.emplace_back(snapshot.metadata);
        return snapshot;
    }
    // The copies are freed before the base class shuts the library down.
    void TearDown() override {
        for (ObjExtParams* ext : extParams) {
            ObjLib_FreeExtParams(&ext);
        }
        PloxObjTest::TearDown();
    }

    std::vector<ObjExtParams*> extParams;
    std::vector<Owned<char>> uris;
    std::vector<OwnedDDB> sets;
};

TEST_F(PloxObjSnapshotTest, ASnapshotKeepsWhatTheVolumeHeld) {
    const std::string id = Add("disk");
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    Fill(handle, 'a');
    ObjSnapshotParams snapshot = Prepare(handle);
    ASSERT_EQ(snapshot.result, OBJLIB_SUCCESS);
    EXPECT_EQ(snapshot.logicalSize, mebibyte);
    // Each stage has a letter of its own: a before the preparation, b between it and the snapshot,
    // c afterwards. The snapshot must hold b, so its moment is the second step and not the first.
    Fill(handle, 'b');
    EXPECT_EQ(ObjLib_Snapshot(handle, &snapshot), OBJLIB_SUCCESS);
    Fill(handle, 'c');
    const std::string taken = IdOf(snapshot);
    EXPECT_EQ(FirstByte(taken), 'b');
    EXPECT_TRUE(std::filesystem::exists(Beside(taken, ".lck")));
    EXPECT_EQ(Metadata(taken, "ZDR_PloxDescriptor"), "old.vd");
    EXPECT_EQ(Metadata(taken, "ZDR_PloxParentUUID"), id);
    EXPECT_EQ(Metadata(id, "ZDR_PloxDescriptor"), "new.vd");

    void* found = nullptr;
    ASSERT_EQ(ObjLib_GetSnapshotList(Uri(id).c_str(), &found), OBJLIB_SUCCESS);
    const auto* list = static_cast<ObjLibSnapshotList*>(found);
    ASSERT_EQ(list->count, 1u);
    EXPECT_EQ(list->entries[0].objectID, Uri(taken));
    EXPECT_EQ(list->entries[0].params->objClass, OBJ_CLASS_VDISK);
    EXPECT_EQ(ObjLib_FreeSnapshotList(&found, 0), OBJLIB_SUCCESS);

    ObjHandle old;
    ASSERT_EQ(Open(taken, &old, OBJ_OPEN_NO_IO), OBJLIB_SUCCESS);
    // Both handles are open for this. The volume held c by now and gets back the b of the
    // snapshot.
    EXPECT_EQ(ObjLib_RevertSnapshot(handle, old, 0), OBJLIB_SUCCESS);
    EXPECT_EQ(FirstByte(id), 'b');
    ObjLib_Close(&old);
    ObjLib_Close(&handle);
}

// The volume moves on, the snapshot stays. A failure brings everything back.
TEST_F(PloxObjSnapshotTest, AVolumeMovesWhenItIsSnapshotted) {
    const std::string id = Add("disk");
    const std::string target = AddNamespace("other");
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    const size_t before = VolumeCount();
    // The failure comes first, on the same handle, so the second round also shows that nothing was
    // left behind that would stand in the way of another attempt.
    for (const bool fails : {true, false}) {
        ObjSnapshotParams snapshot = Prepare(handle);
        snapshot.namespacePath = target.c_str();
        if (fails) {
            // A folder with something in it takes the place of the lock file in the new namespace,
            // so the lock file can't be moved there.
            std::filesystem::create_directories(target + "/." + id + ".lck/x");
        }
        EXPECT_EQ(ObjLib_Snapshot(handle, &snapshot), fails ? OBJLIB_INVALID : 0);
        EXPECT_EQ(std::filesystem::exists(Beside(id, ".lck")), fails);
        EXPECT_EQ(std::filesystem::exists(Beside(IdOf(snapshot), ".lck")), !fails);
        EXPECT_EQ(Metadata(id, "ZDR_PloxNamespace"), fails ? nameSpace : target);
        // Nobody had given this volume a descriptor. After the failure it has the old name that
        // Prepare passed as the parent's.
        EXPECT_EQ(Metadata(id, "ZDR_PloxDescriptor"), fails ? "old.vd" : "new.vd");
        // After the failure the volume that was prepared for the snapshot is gone from the array
        // too.
        EXPECT_EQ(VolumeCount(), before + (fails ? 0 : 1));
        if (fails) {
            std::filesystem::remove_all(target + "/." + id + ".lck");
        }
    }
    // The lock has moved with the volume.
    EXPECT_EQ(ObjLib_SetOpenFlags(handle, readWrite | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK, false),
              OBJLIB_SUCCESS);
    ObjLib_Close(&handle);
}

TEST_F(PloxObjSnapshotTest, APreparedSnapshotMayBeUnwanted) {
    const std::string id = Add("disk");
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    const size_t before = VolumeCount();
    // The preparation still tells the size, but the volume made for it isn't kept.
    EXPECT_EQ(Prepare(handle, OBJ_SNAPSHOT_DISCARD).logicalSize, mebibyte);
    EXPECT_EQ(VolumeCount(), before);
    daemon.Refuse(PLOX_FUNCTION(PrepareToSnapshotVirtualVolume), PLOX_FAULT(SNAPSHOT_TOO_MANY));
    const ObjSnapshotParams refused = Prepare(handle);
    EXPECT_EQ(refused.result, OBJLIB_TOO_MANY_SNAPSHOTS);
    EXPECT_EQ(refused.objectID, nullptr);
    // Nobody can be told later without the means for it.
    ObjSnapshotParams later = refused;
    // Clears its own client data as a sign that it has run.
    later.completion = [](ObjSnapshotParams* params) { params->clientData = nullptr; };
    later.clientData = &later;
    // This fixture has no poll loop to report a later end. The call says pending all the same, and
    // the completion has already run with an error when it returns, so a caller who waits for it
    // isn't left hanging.
    EXPECT_EQ(ObjLib_PrepareSnapshot(handle, &later), OBJLIB_PENDING);
    EXPECT_EQ(later.clientData, nullptr);
    EXPECT_NE(later.result, OBJLIB_SUCCESS);
    ObjLib_Close(&handle);
}

// The disks of a virtual machine are snapshotted at one moment.
TEST_F(PloxObjSnapshotTest, SeveralVolumesAreTakenTogether) {
    const std::string ids[] = {Add("one"), Add("two")};
    ObjHandle handles[2];
    for (int i = 0; i < 2; i++) {
        ASSERT_EQ(Open(ids[i], &handles[i]), OBJLIB_SUCCESS);
    }
    kernel->sysInfo = [](uint32_t number, const uint64_t* arguments) {
        if (number == KSO_SYSCALL_GET) {  // an option that is on
            auto* block = reinterpret_cast<KsoGetBlock*>(arguments[5]);
            static_cast<char*>(block->output)[24] = 1;
        }
        return MLB_OK;
    };
    // In both rounds the snapshots end up taken; the second shows the way back when the common
    // request fails.
    for (const bool succeeds : {true, false}) {
        void* context = nullptr;
        // The context gathers the snapshots that are prepared with it until ObjLib_NotifySnapshot
        // takes them all with one request. It is valid until ObjLib_NotifySnapshotDone.
        ASSERT_EQ(ObjLib_NotifySnapshotPrepare(&context), OBJLIB_SUCCESS);
        ObjSnapshotParams snapshots[2];
        for (int i = 0; i < 2; i++) {
            snapshots[i] = Prepare(handles[i], 0, context);
        }
        // Forgets the preparations, so that the count below sees nothing but how the snapshots
        // were taken.
        daemon.TakeRequests();
        if (!succeeds) {
            daemon.Refuse(PLOX_FUNCTION(VectoredSnapshotVirtualVolume), PLOX_FAULT(TIMEOUT));
        }
        EXPECT_EQ(ObjLib_NotifySnapshot(context) == OBJLIB_SUCCESS, succeeds);
        for (int i = 0; i < 2; i++) {
            // Needed for each volume in either case. After a common success it finishes the
            // snapshot, with its lock file, and sends no snapshot request; after a failure it
            // takes the snapshot itself, which makes two requests for two volumes.
            EXPECT_EQ(ObjLib_Snapshot(handles[i], &snapshots[i]), OBJLIB_SUCCESS);
            EXPECT_TRUE(std::filesystem::exists(Beside(IdOf(snapshots[i]), ".lck")));
        }
        // What wasn't taken together is taken one by one.
        EXPECT_EQ(CountRequests(PLOX_FUNCTION(SnapshotVirtualVolume)), succeeds ? 0u : 2u);
        const std::string config = std::filesystem::path(nameSpace).filename();
        // Between the two notifications the metadata of the namespace's volume is held in memory,
        // and the second one drops it. A longer life would risk outdated answers.
        EXPECT_TRUE(PloxLibMetaCache_MemIsCached(config.c_str()));
        ObjLib_NotifySnapshotDone(context);
        EXPECT_FALSE(PloxLibMetaCache_MemIsCached(config.c_str()));
    }
    for (ObjHandle& handle : handles) {
        ObjLib_Close(&handle);
    }
}

// --- Without waiting

class PloxObjAsyncTest : public PloxObjSnapshotTest {
protected:
    void SetUp() override {
        PloxObjSnapshotTest::SetUp();
        // A skipped set-up has left no kernel, and then there is no library for the tasks to work
        // with.
        if (kernel != nullptr) {
            tasks = std::make_unique<PloxLongTasks>();
        }
    }
    void TearDown() override {
        // The loop and its tasks have to end before the base class shuts down the library that
        // they call.
        tasks.reset();
        PloxObjSnapshotTest::TearDown();
    }
    // The result comes from another thread, so this looks for it every millisecond. Taking it puts
    // the marker back in the same step, or the next wait would return at once with the old result.
    static ObjLibError Result() {
        while (result == notYet) {
            usleep(1000);
        }
        return result.exchange(notYet);
    }

    static constexpr ObjLibError notYet = UINT64_MAX;
    // Static, because the completions are plain functions without captures and can't reach the
    // fixture. The marker has to be a value that no operation returns.
    static inline std::atomic<ObjLibError> result;
    std::unique_ptr<PloxLongTasks> tasks;
};

TEST_F(PloxObjAsyncTest, SnapshotsArePreparedAndPoliciesChangedMeanwhile) {
    const std::string id = Add("disk");
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    // Has to stay alive until Result returns, since the completion reads it and the new volume's
    // URI and metadata are left in it.
    ObjSnapshotParams snapshot = {.destination = Params(OBJ_CLASS_VDISK),
                                  .completion = [](ObjSnapshotParams* p) { result = p->result; }};
    result = notYet;
    EXPECT_EQ(ObjLib_PrepareSnapshot(handle, &snapshot), OBJLIB_PENDING);
    EXPECT_EQ(Result(), OBJLIB_SUCCESS);
    const Owned<char> uri(snapshot.objectID);
    const OwnedDDB metadata(snapshot.metadata);
    EXPECT_TRUE(ObjLib_Exists(uri.get()));
    ObjLib_Close(&handle);

    ObjPolicyCompletion completion = {
        .function = [](void*, uint32_t, uint64_t, MsgList*, ObjLibError error) { result = error; }};
    const std::string owner = std::filesystem::path(nameSpace).filename();
    // Once for a single volume and once for the namespace itself, whose change also goes to the
    // objects in its list.
    for (const std::string& volume : {id, owner}) {
        EXPECT_EQ(ObjLib_SetPolicy(Uri(volume).c_str(), "new", nullptr, &completion, nullptr),
                  OBJLIB_PENDING);
        EXPECT_EQ(Result(), OBJLIB_SUCCESS);
        EXPECT_EQ(PolicyOf(volume), "new");
        daemon.Refuse(PLOX_FUNCTION(UpdateProfileForVirtualVolume), PLOX_FAULT(STORAGE_FAULT));
        EXPECT_EQ(ObjLib_SetPolicy(Uri(volume).c_str(), "newer", nullptr, &completion, nullptr),
                  OBJLIB_PENDING);
        // The refusal isn't visible in the call, which says pending as before. It arrives with the
        // completion, and the metadata keeps the policy that is in force.
        EXPECT_NE(Result(), OBJLIB_SUCCESS);
        EXPECT_EQ(Metadata(volume, "ZDR_PloxProfile"), "new");
    }
}

// --- Allocation

class PloxObjBitmapTest : public PloxObjSnapshotTest {
protected:
    std::vector<uint64_t> Allocated(ObjHandle handle, uint64_t offset, uint64_t length,
                                    uint64_t chunk) {
        // What lies behind the vector would be found by the sanitizer.
        const OwnedBitVector bits(BitVector_Alloc((length + chunk - 1) / chunk));
        // Set beforehand, so a call that sets bits but doesn't clear the others would report a
        // chunk 0 that isn't allocated.
        BitVector_SetBit(bits.get(), 0, true);
        EXPECT_EQ(ObjLib_GetAllocatedBitmap(handle, offset, length, chunk, bits.get(), 0),
                  OBJLIB_SUCCESS);
        std::vector<uint64_t> set;
        for (uint64_t i = 0; i < bits->numBits; i++) {
            if (BitVector_GetBit(bits.get(), i)) {
                set.push_back(i);
            }
        }
        return set;
    }
};

TEST_F(PloxObjBitmapTest, UnitsOfTheArrayBecomeChunksOfTheCaller) {
    const std::string id = Add("disk", 4);
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    auto blockSize = PloxMessage(ploxd__proto__block_size_for_virtual_volume_response__init);
    blockSize.block_size = 16384;
    daemon.Reply(PLOX_FUNCTION(BlockSizeForVirtualVolume), blockSize);
    // One block is written, but the array allocates its whole unit of 16 KiB, the bytes from 16384
    // up to 32768.
    Fill(handle, 'x', 16384);
    using Chunks = std::vector<uint64_t>;
    // 16384 / 4096 = 4, so the unit fills the chunks 4 to 7.
    EXPECT_EQ(Allocated(handle, 0, 65536, 4096), (Chunks{4, 5, 6, 7}));
    // Starts inside the unit, whose remaining 12288 bytes make three chunks. Numbers count from
    // the given offset and not from the start of the volume.
    EXPECT_EQ(Allocated(handle, 20480, 65536, 4096), (Chunks{0, 1, 2}));
    EXPECT_EQ(Allocated(handle, 28672, 4096, 4096), (Chunks{0}));
    EXPECT_EQ(Allocated(handle, 12288, 8192, 4096), (Chunks{1}));
    // A chunk is larger than the unit here, and one allocated part is enough to mark it.
    EXPECT_EQ(Allocated(handle, 0, mebibyte, 65536), (Chunks{0}));
    // Ranges that start at the end of the 4 MiB volume, or reach past it, are no error; nothing is
    // allocated there.
    EXPECT_EQ(Allocated(handle, 4 * mebibyte, 65536, 4096), Chunks{});
    EXPECT_EQ(Allocated(handle, 4 * mebibyte - 4096, mebibyte, 4096), Chunks{});

    const std::string other = Add("other", 4);
    ObjHandle base;
    ASSERT_EQ(Open(other, &base), OBJLIB_SUCCESS);
    const OwnedBitVector bits(BitVector_Alloc(2));
    // The other volume is empty, so what is allocated here is the difference. The range begins
    // with the unit's last 4096 bytes, which gives chunk 0, and goes on behind the unit, where
    // chunk 1 stays clear.
    EXPECT_EQ(ObjLib_DiffAllocatedChunksBV(handle, base, 28672, 8192, 4096, bits.get()),
              OBJLIB_SUCCESS);
    EXPECT_TRUE(BitVector_GetBit(bits.get(), 0));
    EXPECT_FALSE(BitVector_GetBit(bits.get(), 1));
    ObjLib_Close(&base);

    // The range has four chunks of 1 MiB, but an answer covers three, so a second request has to
    // go on from there. Each answer counts one unshared chunk, which makes two.
    auto chunks = PloxMessage(ploxd__proto__unshared_chunks_for_virtual_volume_response__init);
    chunks.chunk_size_bytes = mebibyte;
    chunks.unshared_chunks = 1;
    chunks.scanned_chunks = 3;
    uint64_t size = 0;
    uint64_t count = 0;
    const auto count64 = [&] {
        return ObjLib_DiffAllocatedChunks(handle, 0, 0, 4 * mebibyte,
                                          reinterpret_cast<uint64_t>(&size), &count);
    };
    daemon.Reply(PLOX_FUNCTION(UnsharedChunksForVirtualVolume), chunks, 2);
    EXPECT_EQ(count64(), OBJLIB_SUCCESS);
    EXPECT_EQ(count, 2u);
    EXPECT_EQ(size, mebibyte);
    // Such an answer makes no progress, and asking again from the same place would repeat it, so
    // the call has to give up with an error.
    chunks.scanned_chunks = 0;  // which would never end
    daemon.Reply(PLOX_FUNCTION(UnsharedChunksForVirtualVolume), chunks);
    EXPECT_EQ(count64(), ObjLib_MakeError(OBJLIB_PLOX, PLOXLIB_BAD_RESPONSE));
    ObjLib_Close(&handle);
}

// While the device records what is written, the array is asked once.
TEST_F(PloxObjBitmapTest, AnswersHoldUntilSomethingIsWritten) {
    const std::string id = Add("disk", 4);
    ObjHandle handle;
    ASSERT_EQ(Open(id, &handle), OBJLIB_SUCCESS);
    using Chunks = std::vector<uint64_t>;
    Fill(handle, 'x', mebibyte);
    EXPECT_EQ(ObjLib_StartBlockAllocTracking(handle, 0), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_StartBlockAllocTracking(handle, 0), OBJLIB_INVALID);
    // The block lies at 1 MiB, which is chunk 1 in steps of 1 MiB and chunk 256 in steps of 4096
    // bytes.
    EXPECT_EQ(Allocated(handle, 0, 4 * mebibyte, mebibyte), Chunks{1});
    EXPECT_EQ(Allocated(handle, 0, 4 * mebibyte, 4096), Chunks{256});
    daemon.TakeRequests();
    // The same range, and then a part of it, are answered from what is already known; the second
    // counts from its own offset.
    EXPECT_EQ(Allocated(handle, 0, 4 * mebibyte, 4096), Chunks{256});
    EXPECT_EQ(Allocated(handle, mebibyte, mebibyte, 4096), Chunks{0});
    EXPECT_TRUE(daemon.TakeRequests().empty());
    Fill(handle, 'y', 2 * mebibyte + 4096);
    // The simulated device has to be told where the write went. The place is 2 MiB and one block,
    // so chunk 512 + 1 = 513 joins the answer after one fresh request.
    devices->written = 2 * mebibyte + 4096;
    EXPECT_EQ(Allocated(handle, 0, 4 * mebibyte, 4096), (Chunks{256, 513}));
    EXPECT_EQ(CountRequests(PLOX_FUNCTION(AllocatedBitmapForVirtualVolume)), 1u);
    // Without the device's word the array is asked again each time.
    devices->refusedCommand = 13;
    devices->refusal = EIO;
    EXPECT_EQ(Allocated(handle, 0, 4 * mebibyte, 4096), (Chunks{256, 513}));
    EXPECT_EQ(CountRequests(PLOX_FUNCTION(AllocatedBitmapForVirtualVolume)), 1u);
    // Ending fails because of the device, but the tracking is over nevertheless: it can be started
    // again, which was refused while it was running.
    EXPECT_NE(ObjLib_EndBlockAllocTracking(handle), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_StartBlockAllocTracking(handle, 0), OBJLIB_SUCCESS);
    ObjLib_Close(&handle);
}

// --- Many volumes

TEST_F(PloxObjSnapshotTest, VolumesChangeTheirHostTogether) {
    // Two volumes that exist, one that doesn't, one in another container and one URI that names no
    // volume. The first three share a container and can go in one request.
    const std::string ids[] = {Uri(Add("one")), Uri(Add("two")), Uri(volumeA), "plox://x/y",
                               "plox://x"};
    const char* const uris[] = {ids[0].c_str(), ids[1].c_str(), ids[2].c_str(), ids[3].c_str(),
                                ids[4].c_str()};
    // The progress function has no captures, so what it records has to be static and is cleared by
    // hand.
    static std::vector<uint64_t> reports;
    reports.clear();
    ObjProgress progress = {.isUsed = 1, .total = 300, .function = [](ObjProgress* p) {
                                reports.push_back(p->done);
                                return true;
                            }};
    ObjLibBatchResult* result = nullptr;
    ASSERT_EQ(ObjLib_GlidoraHintBegin(uris, 3, "host", &progress, &result), OBJLIB_SUCCESS);
    EXPECT_EQ(result->errors[0], OBJLIB_SUCCESS);
    // A missing volume fails by itself. The call succeeds, and the other volumes have results of
    // their own.
    EXPECT_EQ(result->errors[2], Errno(ENOENT));
    EXPECT_EQ(reports.back(), 300u);
    ObjLib_FreeBatchResult(result);
    // Of several containers, one after the other.
    reports.clear();
    progress.total = 500;
    ASSERT_EQ(ObjLib_GlidoraHintBegin(uris, 5, "host", &progress, &result), OBJLIB_SUCCESS);
    EXPECT_EQ(result->errors[1], OBJLIB_SUCCESS);
    EXPECT_EQ(result->errors[2], Errno(ENOENT));
    EXPECT_EQ(result->errors[4], OBJLIB_INVALID);
    EXPECT_TRUE(std::is_sorted(reports.begin(), reports.end()));
    // Each volume has a share of 100. The malformed URI is sorted out before any work is done and
    // leaves its share unreported, so the end is 400 and not 500.
    EXPECT_EQ(reports.back(), 400u);
    ObjLib_FreeBatchResult(result);
    // An answer may tell of fewer volumes than were asked about.
    auto told = PloxMessage(ploxd__proto__batch_result__init);
    told.unique_id = PloxText("one");
    Ploxd__Proto__BatchResult* list[] = {&told};
    auto response = PloxMessage(ploxd__proto__cancel_binding_change_response__init);
    response.n_result = 1;
    response.result = list;
    daemon.Reply(PLOX_FUNCTION(CancelBindingChange), response);
    ASSERT_EQ(ObjLib_GlidoraHintCancel(uris, 2, &result), OBJLIB_SUCCESS);
    ASSERT_EQ(result->count, 2u);
    EXPECT_EQ(result->errors[0], OBJLIB_SUCCESS);
    // Nothing was told about the second volume. It must not pass for a success, and its place in
    // the result must still be filled.
    EXPECT_EQ(result->errors[1], OBJLIB_UNKNOWN);
    ObjLib_FreeBatchResult(result);
}

TEST_F(PloxObjSnapshotTest, VolumesAreBoundBeforeTheyAreOpened) {
    const std::string ids[] = {Add("one"), Add("two")};
    const std::string uris[] = {Uri(ids[0]), Uri(ids[1])};
    // Room for 4097 entries from the start, so the last check can raise the count without a new
    // allocation.
    const Owned<ObjPreOpenList> list(static_cast<ObjPreOpenList*>(
        calloc(1, sizeof(ObjPreOpenList) + 4097 * sizeof(ObjPreOpenEntry))));
    list->count = 2;
    for (uint32_t i = 0; i < 2; i++) {
        list->entries[i] = {uris[i].c_str(), OBJ_CLASS_VDISK};
    }
    ObjBatchProgress progress = {};
    ObjLibBatchResult* result = nullptr;
    ASSERT_EQ(ObjLib_PreOpenVec(list.get(), &result, &progress), OBJLIB_SUCCESS);
    for (uint32_t i = 0; i < 2; i++) {
        EXPECT_EQ(result->errors[i], OBJLIB_SUCCESS);
        // The devices are bound although nobody has opened the volumes yet.
        EXPECT_TRUE(devices->IsBound(ids[i]));
    }
    ObjLib_FreeBatchResult(result);
    // An id of 45 digits is too long to be accepted. Unlike a missing volume in the batch above, a
    // malformed URI fails the whole call.
    const std::string tooLong = Uri(std::string(45, '0'));
    for (const char* uri : {"plox://x", tooLong.c_str()}) {
        list->entries[1].objectID = uri;
        EXPECT_EQ(ObjLib_PreOpenVec(list.get(), &result, &progress), OBJLIB_INVALID);
    }
    list->count = 4097;
    // Each entry names the same valid volume, so the number of entries is the one thing left to
    // refuse.
    for (uint32_t i = 0; i < list->count; i++) {
        list->entries[i].objectID = uris[0].c_str();
    }
    EXPECT_EQ(ObjLib_PreOpenVec(list.get(), &result, &progress), OBJLIB_INVALID);
}

}  // namespace
