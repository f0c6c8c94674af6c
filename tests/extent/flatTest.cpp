/*
 * Checks how flat extents are named, created, read and written, partly by calling the extent
 * interface directly and partly through disks opened from a hand-written descriptor. The direct
 * path turns an extent line into an open extent, whose own interface then reads, describes and
 * closes it. The disk path writes the descriptor, opens it and moves data with the disk calls,
 * through an I/O manager chosen by name. Backing files have to exist before either kind of open,
 * and several tests compare their bytes afterwards to see what reached them.
 */
#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>

#include "base/iov.h"
#include "base/owned.h"
#include "disk/diskLinkInt.h"
#include "extent/extentInterfacesInt.h"
#include "object/objLib.h"
#include "platform/cryptoSector.h"
#include "support/diskFixture.h"
#include "support/keys.h"
#include "support/outcome.h"
#include "support/testAIOMgr.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;

class FlatTest : public DiskTest {
protected:
    // The size is in sectors, and 0 leaves it to the extent to work out from its file. The caller
    // closes the extent through its own interface.
    DiskLibError OpenExtent(const std::string& line, uint64_t size, DiskLibOpenFlags flags,
                            Extent** extent, CryptoSectorCipherCtx* cipher = nullptr) {
        ExtentOpenParams params = {};
        params.openFlags = flags | OPEN_NO_LOCK_RETRY;
        params.access = EXTENT_RW;
        params.size = size;
        params.type = EXTENT_FLAT;
        return flatExtentInterface.Open(&params, line.c_str(), folder.path().c_str(), cipher,
                                        extent);
    }

    std::string ReadExtent(Extent* extent) {
        // Starts as question marks, so bytes that a read leaves alone differ from both the zeros
        // and the letters that the tests expect.
        std::string data(extent->params.size * sectorSize, '?');
        IOVector vector;
        struct iovec entry;
        IOV_MakeSingleIOV(&vector, &entry, 0, extent->params.size, sectorSize, data.data(), true);
        Accounted all(data.size());
        // The outcome arrives through the record, not as a result here. The vector, its entry and
        // the buffer are locals, so they have to stay in scope until Wait returns.
        extent->interface->DoRWv(extent, {nullptr, &all.record}, &vector);
        EXPECT_DISK_OK(all.Wait());
        return data;
    }

    // A disk over the given lines, without anything else in its descriptor.
    DiskLibHandle OpenLines(const std::string& lines, const char* manager = nullptr) {
        const std::string path = folder / "disk.qld";
        WriteFile(path,
                  "# Disk DescriptorFile\nversion=1\nCID=12345678\nparentCID=ffffffff\n"
                  "createType=\"custom\"\n\n" +
                      lines);
        DiskLibOpenParam param = {};
        param.fileName = path.c_str();
        param.flags = OPEN_LOCK | OPEN_NO_LOCK_RETRY;
        param.aioMgrName = manager;
        DiskLibHandle disk = nullptr;
        // An ASSERT can't be used in a function that returns a value, so a failed open is only
        // noted here and the callers check for a null handle before going on.
        EXPECT_DISK_OK(DiskLib_OpenEx(&param, &disk));
        return disk;
    }
};

TEST_F(FlatTest, ALineSaysWhereTheDataIs) {
    WriteFile(folder / "a b", std::string(10 * sectorSize, '\0'));
    WriteFile(folder / "empty", "");
    // The size asked for and the real size are in sectors; "a b" has 10. In the second row |20 is
    // the escaped space, and size 0 at offset 2 gives 10 - 2 = 8. Offset 1 with 10 sectors ends at
    // 11, which only a filler extent may do. 36028797018963967 is 2^55 - 1, so with 512-byte
    // sectors its end no longer fits 64 bits as a byte count, and even a filler is refused. The
    // next number doesn't fit 64 bits at all.
    constexpr struct {
        const char* line;
        DiskLibOpenFlags flags;
        uint64_t size;
        DiskLibError error;
        uint64_t realSize;
    } cases[] = {
        {"\"a b\" 0", 0, 10, DISKLIB_SUCCESS, 10},
        {"a|20b\t2 later words", 0, 0, DISKLIB_SUCCESS, 8},
        {"\"a b\" 3x", 0, 7, DISKLIB_SUCCESS, 7},
        {"\"a b\" 1", 0, 10, DISKLIB_INVALIDDISK, 0},
        {"\"a b\" 1", OPEN_FILLER_EXTENTS, 10, DISKLIB_SUCCESS, 10},
        {"\"a b\" 36028797018963967", OPEN_FILLER_EXTENTS, 10, DISKLIB_INVALIDDISK, 0},
        {"\"a b\" 99999999999999999999", 0, 10, DISKLIB_INVALIDDISK, 0},
        {"\"empty\" 0", 0, 5, DISKLIB_SUCCESS, 5},
        {"\"missing\" 0", 0, 5, DISKLIB_FILENOTFOUND, 0},
        {"\"a b\" 0 partitionUUID x", OPEN_INFO_ONLY, 10, DISKLIB_SUCCESS, 10},
        {"\"a b\" 0 partitionUUID", OPEN_INFO_ONLY, 10, DISKLIB_INVALIDDISK, 0},
        {"\"a b\"", 0, 10, DISKLIB_INVALIDDISK, 0},
        {"\"a b\" -1", 0, 10, DISKLIB_INVALIDDISK, 0},
        {"\"a b 0", 0, 10, DISKLIB_INVALIDDISK, 0},
        {" ", 0, 10, DISKLIB_INVALIDDISK, 0},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.line);
        Extent* extent = nullptr;
        // Has to end the test on a mismatch, because the extent is used right after it.
        ASSERT_EQ(OpenExtent(row.line, row.size, row.flags, &extent), row.error);
        if (row.error == DISKLIB_SUCCESS) {
            EXPECT_EQ(extent->params.size, row.realSize);
            EXPECT_DISK_OK(extent->interface->Close(extent));
        }
    }
}

TEST_F(FlatTest, EveryNameSurvivesItsLine) {
    // The third name holds a line break and also the text |20, which must come back as those three
    // characters and not as a space. The last name is nothing but a carriage return.
    for (const char* name : {"plain", "with \"quotes\"", "line\nend |20", "\r"}) {
        SCOPED_TRACE(name);
        std::string path = folder / name;
        WriteFile(path, std::string(sectorSize, 'x'));
        DiskLibExtentCreateParam param = {};
        param.backingFile = path.data();
        char* text = nullptr;
        ASSERT_DISK_OK(
            flatExtentInterface.WriteDescriptorLine(&param, folder.path().c_str(), &text));
        const std::string line = Owned<char>(text).get();
        // The file lies in the descriptor's own folder, so the line names it without that folder.
        EXPECT_EQ(line.find(folder.path()), std::string::npos);
        // The first line break has to be the final character; one from the name would cut the line
        // in two when a descriptor is read.
        EXPECT_EQ(line.find_first_of("\r\n"), line.size() - 1);

        Extent* extent = nullptr;
        // Open takes the line without its type and line break: 5 characters for "FLAT " at the
        // front and 1 at the end, hence the length less 6.
        ASSERT_DISK_OK(OpenExtent(line.substr(5, line.size() - 6), 1, 0, &extent));
        EXPECT_EQ(ReadExtent(extent), std::string(sectorSize, 'x'));
        // GetExtentLine leaves out the type and the line break that WriteDescriptorLine puts in,
        // so both are added before comparing.
        EXPECT_EQ("FLAT " +
                      std::string(Owned<char>(extent->interface->GetExtentLine(extent)).get()) +
                      "\n",
                  line);
        // Seen from another folder it needs its own.
        ExtentInfo info = {};
        info.descriptorPath = "/elsewhere/disk.qld";
        EXPECT_DISK_OK(extent->interface->SetInfo(extent, &info));
        const Owned<char> moved(extent->interface->GetExtentLine(extent));
        // The opposite of the check above: a bare file name would now be looked for in the wrong
        // folder.
        EXPECT_NE(std::string(moved.get()).find(folder.path()), std::string::npos);
        EXPECT_DISK_OK(extent->interface->Close(extent));
    }
}

// Creates an extent of 300 sectors, new or behind the 100 that a file has already.
TEST_F(FlatTest, NewExtentsReadAsZerosAndOldDataStays) {
    constexpr uint64_t oldSize = 100;
    constexpr uint64_t added = 300;
    const uint8_t iv[16] = {};
    // One context serves all encrypted runs, so it is released only after the loops, when their
    // extents are closed.
    CryptoSectorCipherCtx* cipher =
        CryptoSector_CipherCtxCreate(GenerateKey("XTS-AES-256").get(), iv, sizeof iv);
    for (const DiskLibAllocateType type :
         {DiskLibAllocateType{0}, DISKLIB_ALLOCATE_ON_DEMAND, DISKLIB_ALLOCATE_SCRUBBED,
          DISKLIB_ALLOCATE_EAGER_ZEROED, DISKLIB_ALLOCATE_ZEROED}) {
        // Each bit of the number is one choice: 1 for a new file, 2 for encryption, 4 for
        // cancelling. So 5 is a new, unencrypted file whose creation is cancelled. With five
        // allocation types that makes 40 runs.
        for (const int kind : {0, 1, 2, 3, 4, 5, 6, 7}) {
            const bool isNew = (kind & 1) != 0;
            const bool encrypted = (kind & 2) != 0;
            const bool cancel = (kind & 4) != 0;
            SCOPED_TRACE("allocation " + std::to_string(type) + (isNew ? ", new" : "") +
                         (encrypted ? ", encrypted" : "") + (cancel ? ", cancelled" : ""));
            std::string path = folder / "data";
            const std::string oldData(isNew ? 0 : oldSize * sectorSize, 'x');
            // Clears away what the previous run left, as a new extent has to start without a file.
            // Removing a file that isn't there is no error.
            std::filesystem::remove(path);
            if (!isNew) {
                WriteFile(path, oldData);
            }
            ObjExtParams objParams = {};
            objParams.objType = OBJ_TYPE_FILE;
            objParams.objClass = OBJ_CLASS_VDISK;
            DiskLibExtentCreateParam param = {};
            param.backingFile = path.data();
            param.length = added;
            param.create = isNew;
            param.extentType = EXTENT_FLAT;
            param.objParams = &objParams;
            param.flat.allocateType = type;
            // In sectors: an extent behind old data starts at sector 100 of the file, a new one at
            // 0.
            param.flat.backingFileOffset = isNew ? 0 : oldSize;
            bool goOn = !cancel;
            // The callback returns the flag that its data points to, and false asks for a stop.
            // The flag is declared first so that it outlives the record.
            const std::unique_ptr<DiskLibProgressRecord> progress(DiskLibProgressRecordCreate(
                added, [](void* data, uint64_t, uint64_t) { return *static_cast<bool*>(data); },
                &goOn));
            CryptoSectorCipherCtx* context = encrypted ? cipher : nullptr;
            const DiskLibError error =
                flatExtentInterface.Create(&param, context, oldSize, progress.get());
            // Done before the outcome is looked at, so that cancelled runs, which leave the loop
            // body early, release the name too.
            free(param.backingName);
            if (cancel) {
                EXPECT_EQ(error, DISKLIB_CANCELLED);
                // Cancelling must undo the work: a new file is gone again, and an old one has its
                // former length as well as its former bytes.
                EXPECT_EQ(std::filesystem::exists(path), !isNew);
                EXPECT_TRUE(isNew || ReadFile(path) == oldData);
                continue;
            }
            ASSERT_DISK_OK(error);
            const std::string contents = ReadFile(path);
            // 300 sectors for a new file, 100 + 300 = 400 for one that had data.
            ASSERT_EQ(contents.size(), oldData.size() + added * sectorSize);
            EXPECT_EQ(contents.compare(0, oldData.size(), oldData), 0);

            Extent* extent = nullptr;
            ExtentOpenParams open = {};
            open.access = EXTENT_RW;
            // The place in the disk, not in the file: it matches the start given to Create and
            // stays at 100 even for a new file, whose data begins at offset 0.
            open.startSector = oldSize;
            open.size = added;
            open.openFlags = OPEN_NO_LOCK_RETRY;
            const std::string line = "\"data\" " + std::to_string(isNew ? 0 : oldSize);
            ASSERT_DISK_OK(flatExtentInterface.Open(&open, line.c_str(), folder.path().c_str(),
                                                    context, &extent));
            // With encryption this needs more than a longer file, since bytes that are zero in the
            // file wouldn't decrypt to zeros.
            EXPECT_EQ(ReadExtent(extent), std::string(added * sectorSize, '\0'));
            EXPECT_DISK_OK(extent->interface->Close(extent));
        }
    }
    CryptoSector_CipherCtxRelease(cipher);
}

TEST_F(FlatTest, PiecesOfFilesAndHolesMakeADisk) {
    WriteFile(folder / "a", std::string(30 * sectorSize, 'a'));
    const TestAIOMgr manager;
    for (const char* name : {"Simple", TestAIOMgr::name}) {
        // Sectors 0 to 9 are the file's 20 to 29, 10 to 14 are a hole, and 15 to 24 are the file's
        // 0 to 9. The second manager gets the file as the first left it, which does no harm
        // because the whole disk is written first.
        DiskLibHandle disk =
            OpenLines("RW 10 FLAT \"a\" 20\nRW 5 ZERO\nRW 10 FLAT \"a\" 0\n", name);
        ASSERT_NE(disk, nullptr);
        std::string data(25 * sectorSize, 'b');
        EXPECT_DISK_OK(DiskLib_Write(disk, 0, 25, data.data(), nullptr, nullptr));
        // Zeros may be written without being there.
        struct iovec noData = {reinterpret_cast<void*>(iovNoData), 0};
        IOVector zeros = {};
        // Sectors 9 to 15 take in the last sector of the first piece, the whole hole and the first
        // sector of the last piece, so one request is split three ways.
        zeros.startSector = 9;
        zeros.numSectors = 7;
        zeros.numBytes = 7 * sectorSize;
        zeros.numEntries = 1;
        zeros.entries = &noData;
        EXPECT_DISK_OK(DiskLib_RWv(disk, &zeros, nullptr, nullptr));
        zeros.read = true;
        // A read needs somewhere to put its data, and this entry has no memory behind it.
        EXPECT_EQ(DiskLib_RWv(disk, &zeros, nullptr, nullptr), DISKLIB_INVAL);
        EXPECT_DISK_OK(DiskLib_Read(disk, 0, 25, data.data(), nullptr, nullptr));
        EXPECT_EQ(data, std::string(9 * sectorSize, 'b') + std::string(7 * sectorSize, '\0') +
                            std::string(9 * sectorSize, 'b'));
        EXPECT_DISK_OK(DiskLib_Close(disk));
        // Sectors 10 to 19 of the file belong to neither piece, so they must still hold their
        // first contents.
        EXPECT_EQ(ReadFile(folder / "a").substr(10 * sectorSize, 10 * sectorSize),
                  std::string(10 * sectorSize, 'a'));
    }
}

TEST_F(FlatTest, AShortTransferIsAFailure) {
    // Atomic because the manager's callback may run on another thread than the test.
    std::atomic<bool> shorten = false;
    const TestAIOMgr manager([&](TestRequest& request) {
        // Takes one sector off what was transferred while still reporting success, so 8 sectors
        // become 7 and only a check of the count can notice.
        request.bytes -= shorten ? sectorSize : 0;
        return AIOMGR_SUCCESS;
    });
    WriteFile(folder / "a", std::string(30 * sectorSize, 'a'));
    DiskLibHandle disk = OpenLines("RW 30 FLAT \"a\" 0\n", TestAIOMgr::name);
    ASSERT_NE(disk, nullptr);
    std::string data(8 * sectorSize, 'b');
    EXPECT_DISK_OK(DiskLib_Write(disk, 0, 8, data.data(), nullptr, nullptr));
    shorten = true;
    const DiskLibError endOfFile = DiskLib_MakeErrorFromObj(OBJLIB_READ_EOF);
    EXPECT_EQ(DiskLib_Read(disk, 0, 8, data.data(), nullptr, nullptr), endOfFile);
    // A short write gives the same end-of-file error as a short read.
    EXPECT_EQ(DiskLib_Write(disk, 0, 8, data.data(), nullptr, nullptr), endOfFile);
    // Switched off before closing, so that requests made by the close aren't shortened.
    shorten = false;
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // The file itself ends early.
    disk = OpenLines("RW 30 FLAT \"a\" 0\n");
    // Cut only after the open, which could refuse a line reaching past the end of its file. The
    // read then wants 8 sectors where 3 are left.
    std::filesystem::resize_file(folder / "a", 3 * sectorSize);
    EXPECT_FALSE(DiskLibOk(DiskLib_Read(disk, 0, 8, data.data(), nullptr, nullptr)));
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
