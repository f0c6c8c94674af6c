// Disks that somebody has damaged: they may not work, but nothing else may suffer from them.
#include <algorithm>
#include <chrono>
#include <cstring>
#include <map>

#include "base/bitVector.h"
#include "base/owned.h"
#include "extent/sparseUtil.h"
#include "support/chainFixture.h"
#include "support/largestAllocation.h"

namespace {

constexpr uint64_t sectorSize = DISKLIB_SECTOR_SIZE;
constexpr uint64_t size = 3024;  // of the disks, whole cylinders for the old ones
// The disks here hold 3024 sectors, so a single allocation of 256 MiB points to a damaged number
// that was taken at its word.
constexpr size_t largeAllocation = size_t{1} << 28;

// A test makes its disks with Create and PutOnTop, keeps their files with ReadAll, then damages
// files and calls Use. Use writes the kept files back at its end, so each damage starts from whole
// disks. Calls on a damaged disk may fail; what counts is that the process survives, that no other
// file changes, and that neither time nor memory runs away.
class HostileTest : public ChainTest {
protected:
    HostileTest() {
        diskLibMiscOptions.numGTEsPerGT = 128;         // several tables
        diskLibMiscOptions.objLockOnOpenLock = false;  // locks would take most of the time
    }

    using Files = std::map<std::string, std::string>;

    // The snapshot maps full paths to contents, sorted by path, so that picking the n-th file
    // means the same file each time.
    Files ReadAll() {
        Files files;
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            if (entry.is_regular_file()) {
                const std::string path = entry.path().string();
                files[path] = ReadFile(path);
            }
        }
        return files;
    }

    // Uses a disk in every way, whatever comes of it, and puts the files back.
    void Use(const std::string& name, const Files& files) {
        // The result of this first call is dropped, so that the check at the end is about the
        // allocations made from here on, not those of the caller.
        TakeLargestAllocation();
        const auto start = std::chrono::steady_clock::now();
        DiskLibHandle disk = nullptr;
        if (DiskLibOk(DiskLib_Open(Path(name).c_str(), OPEN_NOIO | OPEN_PARENT | OPEN_NO_LOCK_RETRY,
                                   ring, &disk))) {
            Ask(disk);
            DiskLib_Close(disk);
        }
        // The other flags are added in the call and not to the variable, so that the comparisons
        // with OPEN_RDONLY and OPEN_MULTIWRITER below hold.
        for (const DiskLibOpenFlags flags :
             {OPEN_RDONLY, OPEN_CHECK_REPAIR | OPEN_FORCE_REAPIR, OPEN_MULTIWRITER}) {
            if (DiskLibOk(DiskLib_Open(Path(name).c_str(),
                                       flags | OPEN_LOCK | OPEN_PARENT | OPEN_NO_LOCK_RETRY, ring,
                                       &disk))) {
                Ask(disk);
                ReadAndWrite(disk);
                if (flags == OPEN_RDONLY) {
                    Copy(disk);
                } else if (flags == OPEN_MULTIWRITER) {
                    DiskLib_Defragment(disk, nullptr, nullptr, nullptr);
                    DiskLib_Shrink(disk, nullptr, nullptr, nullptr, nullptr, 1, nullptr);
                    DiskLib_SyncCombine(disk, 0, 2, nullptr, nullptr);
                }
                DiskLib_Close(disk);
            }
        }
        DiskLibCheckResults* results = nullptr;
        if (DiskLibOk(DiskLib_Check(Path(name).c_str(), ring, &results))) {
            DiskLib_Repair(Path(name).c_str(), ring, results);
            DiskLib_CheckResultsFree(results);
        }
        // The limits are expectations, not assertions, so that the files are put back even when
        // one is missed. The callers then stop at HasFailure, with the trace still naming the
        // damage.
        EXPECT_LT(TakeLargestAllocation(), largeAllocation);
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
        // This must come before the files are written back: the snapshot contains the other files
        // too, and writing them first would hide a change.
        ExpectOthersUntouched(files);
        for (const auto& [path, contents] : files) {
            WriteFile(path, contents);
        }
    }

    // A disk with some data, and others that it has nothing to do with.
    void Create(const DiskKind& kind, const std::string& name, bool encrypted = false) {
        DiskLibCreateParam param = Param(kind.type, Path(name), size);
        kind.Adjust(&param);
        if (kind.type == DISKLIB_CREATE_LEGACY_SPARSE) {
            param.adapterType = DISKLIB_ADAPTER_IDE;
        }
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = OpenChain(name);
        ASSERT_NE(disk, nullptr);
        DiskModel(size, 1).WriteInOrder(disk, 100);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Written before the caller takes its snapshot, because ExpectOthersUntouched compares
        // just those of them that the snapshot contains.
        for (const std::string& other : others) {
            WriteFile(other, std::string(100000, 'o'));
        }
    }

    // Puts a child on top of a disk, with some data of its own.
    void PutOnTop(const std::string& parent, const std::string& name) {
        DiskLibHandle disk = OpenChain(parent);
        ASSERT_NE(disk, nullptr);
        ASSERT_DISK_OK(CreateChild(disk, name));
        ASSERT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(name);
        ASSERT_NE(disk, nullptr);
        DiskModel(size, 2).WriteRandomly(disk, 5, 50);
        ASSERT_DISK_OK(DiskLib_Close(disk));
    }

    std::string others[2] = {folder / "other.img", folder / "other.qld"};

private:
    // The answers are ignored, so percent may stay unset. The keys come as an array that ends with
    // a null pointer; a null array skips the loop, and free takes it.
    static void Ask(DiskLibHandle disk) {
        DiskLibInfo* info = nullptr;
        if (DiskLibOk(DiskLib_GetInfo(disk, &info))) {
            DiskLib_FreeInfo(info);
        }
        DiskLibSizeInfo sizes = {};
        DiskLib_GetSize(disk, 0, 0, &sizes);
        uint32_t percent;
        DiskLib_GetFragmentation(disk, &percent);
        char** keys = DiskLib_DBEnum(disk);
        for (char** key = keys; key != nullptr && *key != nullptr; key++) {
            free(*key);
        }
        free(keys);
    }

    static void ReadAndWrite(DiskLibHandle disk) {
        std::vector<uint8_t> data(500 * sectorSize, 'x');
        // Starts at 0, 500 and so on to 3000, so the last read asks for sectors up to 3499, past
        // the end of a disk of 3024. An error is as good as data here.
        for (uint64_t sector = 0; sector < size; sector += 500) {
            DiskLib_Read(disk, sector, 500, data.data(), nullptr, nullptr);
        }
        for (uint64_t sector = 7; sector < size; sector += 2500) {
            DiskLib_Write(disk, sector, 100, data.data(), nullptr, nullptr);
        }
    }

    // Clones the disk into a new file and deletes that file again, because ExpectOthersUntouched
    // counts a file that stays as a failure.
    void Copy(DiskLibHandle disk) {
        uint64_t chunkSize = 0;
        BitVector* chunks = nullptr;
        DiskLibInfo* info = nullptr;
        if (!DiskLibOk(DiskLib_GetInfo(disk, &info))) {
            return;
        }
        // The capacity comes from the damaged disk. Up to 6048 sectors are copied; a header that
        // claims billions could take all of the time that Use allows.
        if (info->capacity <= 2 * size) {  // of larger ones there is too much to copy
            if (DiskLibOk(DiskLib_GetAllocatedChunksAll(disk, 0, 0, &chunkSize, &chunks))) {
                BitVector_Free(chunks);
            }
            DiskLibCreateParam param = {};
            const std::string path = folder / "clone";
            if (DiskLibOk(DiskLib_CloneCreateParam(disk, 1, path.c_str(), DISKLIB_ADAPTER_LSILOGIC,
                                                   DISKLIB_CREATE_MONOLITHIC_SPARSE, 0, nullptr,
                                                   &param))) {
                if (DiskLibOk(DiskLib_Clone(disk, &param, nullptr, nullptr))) {
                    EXPECT_DISK_OK(DiskLib_Unlink(path.c_str(), ring));
                }
                DiskLib_CleanupCryptoCreateParams(&param);
            }
        }
        DiskLib_FreeInfo(info);
    }

    // Files that don't belong to the disk are as they were, and no new ones stay.
    void ExpectOthersUntouched(const Files& files) {
        // Directories pass, among them the link to one in the chain test, since is_directory
        // follows links. The disk's own files aren't compared: a write or a repair may change
        // them.
        for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
            EXPECT_TRUE(entry.is_directory() || files.contains(entry.path().string()))
                << entry.path();
        }
        for (const std::string& path : others) {
            if (files.contains(path)) {
                EXPECT_EQ(ReadFile(path) == files.at(path), true) << path;
            }
        }
    }
};

// A number in a file, and the values that are tried in its place.
struct Field {
    const char* name;
    uint64_t offset;
    size_t width;
};

#define HEADER_FIELD(name) \
    { #name, offsetof(SparseHeader, name), sizeof(SparseHeader::name) }

// The offsets of the directories are taken from the file itself and index it unchecked, so the
// file must be a whole one. The test therefore passes the snapshot's contents, not the changed
// ones.
std::vector<Field> FieldsOf(const std::string& file) {
    std::vector<Field> fields = {
        HEADER_FIELD(magicNumber),    HEADER_FIELD(version),
        HEADER_FIELD(flags),          HEADER_FIELD(capacity),
        HEADER_FIELD(grainSize),      HEADER_FIELD(descriptorOffset),
        HEADER_FIELD(descriptorSize), HEADER_FIELD(numGTEsPerGT),
        HEADER_FIELD(rgdOffset),      HEADER_FIELD(gdOffset),
        HEADER_FIELD(overHead),       HEADER_FIELD(uncleanShutdown),
        HEADER_FIELD(lineEnds),       HEADER_FIELD(compressAlgorithm),
    };
    SparseHeader header;
    memcpy(&header, file.data(), sizeof header);
    for (const auto& [name, directory] :
         {std::pair("directory", uint64_t{header.gdOffset}),
          std::pair("second directory", uint64_t{header.rgdOffset})}) {
        // The first entry of a directory is the sector of a table. With sectors of 512 bytes, a
        // directory in sector 4 whose first entry is 6 gives the places 2048, 2052, 3072 and 3076:
        // two entries of the directory and two of the table.
        uint32_t table;
        memcpy(&table, &file[directory * sectorSize], sizeof table);
        for (const uint64_t place : {directory * sectorSize, directory * sectorSize + 4,
                                     table * sectorSize, table * sectorSize + 4}) {
            fields.push_back({name, place, sizeof(uint32_t)});
        }
    }
    return fields;
}

TEST_F(HostileTest, AnyNumberOfASparseFileMayBeWrong) {
    Create(diskKinds[0], "base");
    PutOnTop("base", "child");
    const Files files = ReadAll();
    for (const auto& [damaged, file] : files) {
        uint32_t magic;
        memcpy(&magic, file.data(), sizeof magic);
        if (magic != SPARSE_MAGIC) {
            continue;
        }
        for (const Field& field : FieldsOf(file)) {
            uint64_t value = 0;
            memcpy(&value, &file[field.offset], field.width);
            // On a little-endian machine the low bytes of these end up in the file. For a width of
            // 4 and a value of 128 the tries are 0, 129, 256, 0x80000000 and 0xFFFFFFFF.
            for (const uint64_t wrong : {uint64_t{0}, value + 1, value * 2,
                                         uint64_t{1} << (field.width * 8 - 1), UINT64_MAX}) {
                SCOPED_TRACE(damaged + ", " + field.name + " at " + std::to_string(field.offset) +
                             ": " + std::to_string(wrong));
                std::string changed = file;
                memcpy(&changed[field.offset], &wrong, field.width);
                if (changed == file) {
                    continue;
                }
                WriteFile(damaged, changed);
                // The child is used even when the base is damaged, since opening with OPEN_PARENT
                // reaches the base through it.
                Use("child", files);
                ASSERT_FALSE(HasFailure());
            }
        }
    }
}

TEST_F(HostileTest, AnyLineOfADescriptorMayBeWrong) {
    Create(diskKinds[1], "base");
    PutOnTop("base", "child");
    const Files files = ReadAll();
    for (const char* damaged : {"base", "child"}) {
        const std::string& text = files.at(Path(damaged));
        for (size_t start = 0, end; start < text.size(); start = end + 1) {
            // The line ends before its newline. Without a further newline find returns npos, and
            // the minimum makes the last character the end, so start goes past the text and the
            // loop stops.
            end = std::min(text.find('\n', start), text.size() - 1);
            const std::string line = text.substr(start, end - start);
            const size_t digit = line.find_first_of("0123456789");
            // An emptied line, a doubled one, and the first number replaced by 0 or the largest
            // int64_t. In 'RW 3024 FLAT' digit is 3 and after is 7, so it turns into 'RW 0 FLAT';
            // of 'CID=12ab' just the 12 is replaced.
            std::vector<std::string> wrong = {"", line + '\n' + line};
            if (digit != std::string::npos) {
                for (const char* number : {"0", "9223372036854775807"}) {
                    const size_t after = line.find_first_not_of("0123456789", digit);
                    wrong.push_back(line.substr(0, digit) + number +
                                    (after == std::string::npos ? "" : line.substr(after)));
                }
            }
            for (const std::string& replacement : wrong) {
                SCOPED_TRACE(std::string(damaged) + ", " + line + ": " + replacement);
                WriteFile(Path(damaged), text.substr(0, start) + replacement + text.substr(end));
                Use("child", files);
                ASSERT_FALSE(HasFailure());
            }
        }
    }
}

TEST_F(HostileTest, AChainMayLeadBackToItself) {
    Create(diskKinds[1], "base");
    PutOnTop("base", "child");
    const Files files = ReadAll();
    const std::string& child = files.at(Path("child"));
    const std::string& base = files.at(Path("base"));
    // The newline in front keeps this from finding parentCID. The base gets this ID as that of its
    // parent, so the loop isn't given away by an ID that doesn't match.
    const std::string contentID = child.substr(child.find("\nCID=") + 5, 8);
    std::filesystem::create_directory(folder / "sub");
    std::filesystem::create_directory_symlink(".", folder / "link");
    // All of these lead to the same folder, as link points to the folder itself. A loop has to be
    // noticed even where the paths of one file differ as strings.
    for (const std::string way : {"", "./", "sub/../", "link/", "link/sub/.././"}) {
        SCOPED_TRACE(way);
        std::string text = base;
        text.replace(text.find("parentCID=ffffffff"), 18,
                     "parentCID=" + contentID + "\nparentFileNameHint=\"" + way + "child.qld\"");
        WriteFile(Path("base"), text);
        for (const char* name : {"base", "child"}) {
            DiskLibHandle disk = nullptr;
            EXPECT_EQ(DiskLib_Open(Path(name).c_str(), OPEN_LOCK | OPEN_PARENT | OPEN_NO_LOCK_RETRY,
                                   nullptr, &disk),
                      DISKLIB_INVALIDDISK);
            EXPECT_FALSE(DiskLibOk(DiskLib_ChainDBSet(Path(name).c_str(), "key", "value")));
            EXPECT_FALSE(DiskLibOk(DiskLib_BaseDBSet(Path(name).c_str(), "key", "value")));
        }
        Use("child", files);
    }
}

// Changes something where it is likely to matter.
void Damage(std::string* file, std::mt19937_64& random) {
    constexpr uint64_t values[] = {0,         1,         2,          0x7F,       0x80,
                                   0xFFFF,    0x10000,   0x80000000, UINT32_MAX, uint64_t{1} << 55,
                                   INT64_MAX, UINT64_MAX};
    // An earlier change may have cut the file this short. Below, size() - 7 would be zero or wrap
    // around.
    if (file->size() < sizeof(uint64_t)) {
        return;
    }
    // One limit of four is picked, so most places fall near the start, where headers are. The
    // minimum with size() - 7 leaves room for 8 bytes: in a file of 100 bytes the last place is
    // 92.
    const uint64_t reach[] = {sizeof(SparseHeader), 16384, 131072, file->size()};
    uint64_t place = random() % std::min<uint64_t>(reach[random() % 4], file->size() - 7);
    if (random() % 8 == 0) {  // the end, where streams have their directory
        place = file->size() - 8 - random() % std::min<uint64_t>(4096, file->size() - 7);
    }
    const uint64_t value = random() % 2 == 0 ? values[random() % std::size(values)] : random();
    switch (random() % 8) {
        case 0:
            file->resize(place);
            break;
        case 1:
            file->resize(file->size() + random() % 100000);
            break;
        case 2:
            (*file)[place] ^= static_cast<char>(1 << random() % 8);
            break;
        case 3:
            file->replace(place & ~(sectorSize - 1), sectorSize, sectorSize, '\0');
            break;
        default:
            memcpy(&(*file)[place & ~uint64_t{3}], &value, random() % 2 == 0 ? 4 : 8);
            break;
    }
}

TEST_F(HostileTest, RandomDamageHarmsNothingElse) {
    const char* wanted = getenv("HOSTILE_TEST_SECONDS");  // for a long run by hand
    const std::chrono::seconds time(wanted != nullptr ? atoi(wanted) : 4);
    std::vector<DiskKind> kinds(std::begin(diskKinds), std::end(diskKinds));
    kinds.push_back({"legacySparse", DISKLIB_CREATE_LEGACY_SPARSE, 0, 0, 0});
    std::random_device source;
    int numDamaged = 0;
    for (const bool encrypted : {false, true}) {
        for (const DiskKind& kind : kinds) {
            if (encrypted && kind.type == DISKLIB_CREATE_LEGACY_SPARSE) {
                continue;
            }
            Create(kind, "disk", encrypted);
            std::string top = "disk";
            if (kind.type != DISKLIB_CREATE_LEGACY_SPARSE) {
                top = "top";
                PutOnTop("disk", top);
            }
            const Files files = ReadAll();
            // Each kind gets a share of the time, once plain and once encrypted. The divisor is a
            // double because whole seconds would round the share down to 0: with 8 kinds, 4
            // seconds give 0.25 for each.
            const auto end = std::chrono::steady_clock::now() + time / (2.0 * kinds.size());
            while (std::chrono::steady_clock::now() < end) {
                // The seed in the trace is enough to draw the same changes again, as long as the
                // folder holds the same files.
                const uint64_t seed = source();
                std::mt19937_64 random(seed);
                SCOPED_TRACE(std::string(kind.name) + (encrypted ? ", encrypted" : "") + ", seed " +
                             std::to_string(seed));
                for (uint64_t changes = 1 + random() % 3; changes > 0; changes--) {
                    // The file is read from the folder and not from the snapshot, so that several
                    // changes to one file add up. A draw that hits one of the other files does
                    // nothing.
                    const auto file = std::next(files.begin(), random() % files.size());
                    if (file->first != others[0] && file->first != others[1]) {
                        std::string contents = ReadFile(file->first);
                        Damage(&contents, random);
                        WriteFile(file->first, contents);
                    }
                }
                Use(top, files);
                ASSERT_FALSE(HasFailure());
                numDamaged++;
            }
            for (const auto& [path, contents] : files) {
                std::filesystem::remove(path);
            }
        }
    }
    printf("%d damaged disks\n", numDamaged);
}

}  // namespace
