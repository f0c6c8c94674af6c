// The services of an open disk: its database, identity, sizes, properties and keys.
#include "disk/diskLib.h"

#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "base/dynArray.h"
#include "base/hashTable.h"
#include "disk/diskLibConvertInt.h"
#include "disk/diskLibDBInt.h"
#include "disk/diskLibIdentityInt.h"
#include "disk/diskLibInt.h"
#include "disk/diskLibSizeInt.h"
#include "io/fileIO.h"
#include "object/keySafe.h"
#include "object/objLib.h"
#include "quellix/quellix.h"
#include "support/chainFixture.h"

namespace {

// Takes over a malloc'ed text.
std::string Take(char* text) {
    // NULL becomes a text of its own, so tests can compare a missing value like any other. Freeing
    // NULL does nothing.
    const std::string result = text != nullptr ? text : "(none)";
    free(text);
    return result;
}

// Adds to the chain fixture a pair of disks to work on and two views of a database: Get asks the
// library through an open handle, while Text reads the descriptor file behind its back.
class DiskLibTest : public ChainTest {
protected:
    // A disk named "base" and its child "child", both closed.
    void CreatePair() {
        CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
        DiskLibHandle base = OpenChain("base");
        ASSERT_DISK_OK(CreateChild(base, "child"));
        EXPECT_DISK_OK(DiskLib_Close(base));
    }
    std::string Get(DiskLibHandle disk, const char* key) {
        char* value = nullptr;
        const DiskLibError error = DiskLib_DBGet(disk, key, &value);
        // The name of the error stands in for the value. "(none)" therefore means success without
        // a value, and "PARTIALCHAIN" means that the question was refused.
        return DiskLibOk(error) ? Take(value) : DiskLib_Err2Name(error);
    }
    std::string Text(const std::string& name) {
        // Binary mode keeps the line ends as they are. A file that can't be opened gives an empty
        // text.
        std::ifstream file(Path(name), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};

// An error keeps its code in the low byte and the details of the failing layer above it. For
// example, third-party failure 14 becomes 14 << 8 | 0x2C, which is 0xE2C. Failures with a general
// meaning, such as a missing file or a full file system, become the same plain code whichever
// layer reports them.
TEST(DiskLibErrorTest, FailuresOfEveryLayerBecomeOneCode) {
    const struct {
        DiskLibError error;
        DiskLibError expected;
        const char* name;
        const char* text;
    } cases[] = {
        {DiskLib_MakeError(DISKLIB_SYSTEM, ENOENT), DISKLIB_FILENOTFOUND, "FILENOTFOUND",
         "The system cannot find the file specified"},
        {DiskLib_MakeError(DISKLIB_SYSTEM, EIO), 0x50009, "SYSTEM", "Input/output error"},
        {DiskLib_MakeErrorFromFileIO(FILEIO_LOCK_FAILED), 0x4008, "FILEIO", nullptr},
        {DiskLib_MakeErrorFromFileIO(FILEIO_QUOTA_EXCEEDED), DISKLIB_NOSPACE, "NOSPACE",
         "There is not enough space on the file system for the selected operation"},
        {DiskLib_MakeErrorFromObj(ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_EXISTS)),
         DISKLIB_FILEEXISTS, "FILEEXISTS", "The file already exists"},
        {DiskLib_MakeErrorFromObj(OBJLIB_TOO_MANY_SNAPSHOTS), 0x148, "SNAPSHOT",
         "The number of snapshots for this file has exceeded supported limits"},
        {DiskLib_MakeErrorFromAIOMgr(1), 0x107, "IOMGR", nullptr},
        {DiskLib_MakeErrorFromFiltLib(25), DISKLIB_NOPERMISSION, "NOPERMISSION", nullptr},
        {DiskLib_MakeErrorFromFiltLib(33), 0x214E, "FILTLIB", "Stun required"},
        {DiskLib_MakeError(DISKLIB_CHANGETRACK, 0), 60, "CHANGETRACK", nullptr},
        {DiskLib_MakeErrorFromChangeTracker(0), DISKLIB_SUCCESS, "SUCCESS",
         "The operation completed successfully"},
        {DiskLib_MakeErrorFromPlugin(0x10000), 62, "PLUGIN", "Unknown error"},
        {DiskLib_MakeErrorFromPlugin(4), 0x43E, "PLUGIN", "A file was not found"},
        {DiskLib_MakeError(DISKLIB_THIRDPARTY, 14), 0xE2C, "THIRDPARTY", "invalid V2IErr"},
        {81, 81, "UNKNOWN", "Invalid Disklib error"},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.error, one.expected);
        EXPECT_STREQ(DiskLib_Err2Name(one.error), one.name);
        // A row without a text leaves the message unchecked.
        if (one.text != nullptr) {
            EXPECT_STREQ(DiskLib_Err2String(one.error), one.text);
        }
    }
    // Tries each code, with and without a known name, with no detail, a small one and the largest
    // that fits above the low byte. A caller that prints the result must never get NULL.
    for (uint32_t code = 0; code <= DISKLIB_X_FS; code++) {
        for (const uint32_t subError : {0U, 1U, 0xFFFFFFU}) {
            EXPECT_NE(DiskLib_Err2MsgString(code | subError << 8), nullptr);
        }
    }
    // With errno at 0 there is no system error to pass on, and taking it over as it is would lose
    // the reason. The result is the same as for EIO.
    errno = 0;
    EXPECT_EQ(DiskLib_MakeErrorFromFileIO(FILEIO_ERROR), 0x50009U);  // a failure stays one
}

// --- Disk database

TEST_F(DiskLibTest, AChainAnswersForItsParents) {
    CreatePair();
    DiskLibHandle disk = OpenChain("base");
    // Only the base gets these values, so whatever the child answers for them comes from its
    // parent.
    for (const char* key : {"hostKey", "iofilters", "hrb.snap.1"}) {
        EXPECT_DISK_OK(DiskLib_DBSet(disk, key, "base's"));
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // For each key, the table has the child's answer with its parent open, its answer alone, and
    // the result of writing to it alone. Keys such as hostKey are looked up in the parent, while
    // iofilters and the hrb keys speak for one link only. For grain, reading needs the parent but
    // writing doesn't.
    const struct {
        const char* key;
        const char* whole;          // with the parent
        const char* partial;        // without
        DiskLibError setOnPartial;  // and writing there
    } cases[] = {
        {"hostKey", "base's", "PARTIALCHAIN", DISKLIB_PARTIALCHAIN},
        {"iofilters", "(none)", "(none)", DISKLIB_SUCCESS},
        {"hrb.snap.1", "(none)", "(none)", DISKLIB_SUCCESS},
        {"hrb.other", "(none)", "(none)", DISKLIB_SUCCESS},
        {"deletable", "(none)", "(none)", DISKLIB_SUCCESS},
        {"grain", "(none)", "PARTIALCHAIN", DISKLIB_SUCCESS},
        {"unknown", "(none)", "PARTIALCHAIN", DISKLIB_PARTIALCHAIN},
    };
    disk = OpenChain("child", OPEN_NOIO | OPEN_RDONLY);
    for (const auto& one : cases) {
        EXPECT_EQ(Get(disk, one.key), one.whole) << one.key;
        // A read-only disk refuses the write whatever the key is, even one that could be set on
        // the child alone.
        EXPECT_EQ(DiskLib_DBSet(disk, one.key, "new"), DISKLIB_RDONLY) << one.key;
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
    // Opened without its parent, the child can't tell a value that is missing from one that the
    // parent holds. For inherited keys it reports that instead of claiming there is none.
    disk = Open(Path("child"));
    for (const auto& one : cases) {
        EXPECT_EQ(Get(disk, one.key), one.partial) << one.key;
        char* value = nullptr;
        // This call with false takes the missing value as the answer and gives success for the
        // same keys.
        EXPECT_DISK_OK(DiskLibDBGet(disk, one.key, false, &value)) << one.key;
        EXPECT_EQ(value, nullptr) << one.key;
        // Writing comes last, because it would change what the two reads of the same key find.
        EXPECT_EQ(DiskLib_DBSet(disk, one.key, "new"), one.setOnPartial) << one.key;
    }
    // One key that isn't allowed keeps the whole batch out.
    const DiskLibDBEntry batch[] = {{"hrb.batch", "1"}, {"unknown", "1"}};
    EXPECT_EQ(DiskLib_DBEntriesSet(disk, batch, 2), DISKLIB_PARTIALCHAIN);
    // This key alone would have been accepted, as the table shows, so its absence proves that the
    // batch is checked before anything is set.
    EXPECT_EQ(Get(disk, "hrb.batch"), "(none)");
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("base", OPEN_LOCK | OPEN_PARENT | OPEN_NOFILTERS);
    // The child's own value was set above and didn't reach the parent.
    EXPECT_EQ(Get(disk, "iofilters"), "base's");
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// Delayed changes wait in memory until another change is written or the disk is closed. The test
// reads the file itself, because the open handle would show the new values either way.
TEST_F(DiskLibTest, ChangesOfTheDatabaseReachTheFileOnce) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("base");
    const auto written = [&](const std::string& line) {
        // Looks for a whole entry up to the end of its line, for example ddb.later = "1" with the
        // line break after it.
        return Text("base").find("ddb." + line + '\n') != std::string::npos;
    };
    EXPECT_DISK_OK(DiskLib_DBSetDelayed(disk, "later", "1"));
    EXPECT_FALSE(written("later = \"1\""));
    const DiskLibDBEntry batch[] = {{"a", "1"}, {"b", "two words"}};
    // Writing the batch takes the delayed change along.
    EXPECT_DISK_OK(DiskLib_DBEntriesSet(disk, batch, 2));
    EXPECT_TRUE(written("later = \"1\""));
    EXPECT_TRUE(written("b = \"two words\""));
    EXPECT_DISK_OK(DiskLib_DBRemoveDelayed(disk, "a"));
    const char* const keys[] = {"b", "never there"};
    // The removal of "a" is still waiting, so the file shows the old entry until the next call
    // writes.
    EXPECT_TRUE(written("a = \"1\""));
    // A key that isn't there is no error, and the one that is there still goes.
    EXPECT_DISK_OK(DiskLib_DBEntriesRemove(disk, keys, 2));
    EXPECT_FALSE(written("a = \"1\""));

    // An unchanged value isn't written: the file keeps what somebody does to it.
    const std::string before = Text("base");
    // Sets a time that no write of today would give, so even a rewrite with the same contents
    // would be noticed.
    std::filesystem::last_write_time(Path("base"), {});
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "later", "1"));
    EXPECT_DISK_OK(DiskLib_DBRemove(disk, "never there"));
    EXPECT_DISK_OK(DiskLib_DBEntriesSet(disk, nullptr, 0));
    EXPECT_EQ(std::filesystem::last_write_time(Path("base")), std::filesystem::file_time_type());

    const std::string tooLong(9000, 'x');
    // An entry takes one line of the descriptor in the form key = "value". Line breaks in either
    // part or an equals sign in the key would change how that line reads. The names of the
    // descriptor's own fields are refused in any case of letters, as "PARENTfilename" shows.
    const DiskLibDBEntry refused[] = {
        {nullptr, "1"},           {"key", nullptr},        {"key", "two\nlines"},
        {"key", "two\rlines"},    {"ke\ny", "1"},          {"k=y", "1"},
        {"createType", "custom"}, {"PARENTfilename", "x"}, {"key", tooLong.c_str()},
    };
    for (const DiskLibDBEntry& entry : refused) {
        // The good entry stands first, so it would be kept if the entries were checked one by one
        // while being set. The end of the test looks for it in the file.
        const DiskLibDBEntry pair[] = {{"good", "1"}, entry};
        EXPECT_EQ(DiskLib_DBSetDelayed(disk, entry.key, entry.value), DISKLIB_INVAL);
        EXPECT_EQ(DiskLib_DBEntriesSet(disk, pair, 2), DISKLIB_INVAL);
    }
    // Nothing else is written after this change, so only closing can bring it to the file.
    EXPECT_DISK_OK(DiskLib_DBSetDelayed(disk, "last", "1"));
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_TRUE(written("last = \"1\""));
    EXPECT_FALSE(written("good = \"1\""));
}

// A copied database must not give the new disk the identity of the old one or its links to other
// files. Such keys are left out unless the caller's flag lets them through, and the test first
// checks the rule key by key and then a real copy.
TEST_F(DiskLibTest, ACopyOfTheDatabaseLeavesOutWhatIsTheDisksOwn) {
    const struct {
        const char* key;
        uint32_t flag;  // that lets it through; 0: none does
    } guarded[] = {
        {"thinProvisioned", 0x1},
        {"uuid", 0x2},
        {"hrb.uuid", 0x2},
        {"hrb.name", 0x2},
        {"hrb.createTime", 0x2},
        {"digestFilename", 0x4},
        {"digestType", 0x4},
        {"nativeParentHint", 0x8},
        {"nativeParentCID", 0x8},
        {"nativeDeltaBytes", 0x10},
        {"objectParentUri", 0x20},
        {"isNativeLinkedClone", 0x40},
        {"sidecars", 0x80},
        {"iofilters", 0x100},
        {"iofilters.dirty", 0x200},
        {"iofilters.copy", 0},
        {"nativeUnmanagedLinkedClone", 0},
    };
    for (const auto& one : guarded) {
        // Setting the other bits must not help. For uuid with flag 0x2 this passes 0xFFFFFFFD.
        // Where the flag is 0, it passes all bits, and the key is still left out.
        EXPECT_TRUE(DiskLib_DBCopyIgnoreKey(one.key, ~one.flag)) << one.key;
        EXPECT_EQ(DiskLib_DBCopyIgnoreKey(one.key, one.flag), one.flag == 0) << one.key;
    }
    // Case doesn't matter for the names, and a missing name counts as one to leave out.
    EXPECT_TRUE(DiskLib_DBCopyIgnoreKey("UUID", 0));
    EXPECT_TRUE(DiskLib_DBCopyIgnoreKey(nullptr, ~0U));
    EXPECT_FALSE(DiskLib_DBCopyIgnoreKey("adapterType", 0));

    CreateBase("from", DISKLIB_CREATE_MONOLITHIC_FLAT);
    CreateBase("to", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle from = OpenChain("from");
    DiskLibHandle to = OpenChain("to");
    // Kept to show that the first copy leaves the target's identity alone.
    const std::string uuid = Get(to, "uuid");
    EXPECT_DISK_OK(DiskLib_DBSet(from, "adapterType", "ide"));
    EXPECT_DISK_OK(DiskLib_DBSet(from, "hostKey", "value"));
    EXPECT_DISK_OK(DiskLib_DBSet(from, "grain", "16"));
    EXPECT_DISK_OK(DiskLib_DBSet(from, "hrb.name", "name"));
    EXPECT_DISK_OK(DiskLib_DBCopy(from, to, 0));
    EXPECT_EQ(Get(to, "hostKey"), "value");
    EXPECT_EQ(Get(to, "adapterType"), "lsilogic");  // its own
    EXPECT_EQ(Get(to, "grain"), "16");              // it had none
    EXPECT_EQ(Get(to, "hrb.name"), "(none)");
    EXPECT_EQ(Get(to, "uuid"), uuid);
    // Flag 2 opens the whole group of identity keys at once, so the name and the UUID both come
    // over now, and the two disks end up with the same UUID.
    EXPECT_DISK_OK(DiskLib_DBCopy(from, to, 2));
    EXPECT_EQ(Get(to, "hrb.name"), "name");
    EXPECT_EQ(Get(to, "uuid"), Get(from, "uuid"));
    EXPECT_EQ(DiskLib_DBCopy(nullptr, to, 0), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(from));
    EXPECT_DISK_OK(DiskLib_Close(to));
}

// Numbers are read as decimal and must take up the whole text, apart from blanks and a sign in
// front. Lists are kept as one text with separators, and changing an item also tidies the rest.
TEST_F(DiskLibTest, ListsAndNumbersInTheDatabase) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("base");
    // Values that don't fit 32 bits wrap around: 4294967297 is 2^32 + 1 and gives 1, and -1 gives
    // the largest number. They aren't refused.
    const struct {
        const char* text;  // NULL: no value
        bool isNumber;
        uint32_t number;
    } numbers[] = {{"12", true, 12},  {" +7", true, 7},   {"4294967297", true, 1},
                   {"-1", true, ~0U}, {"12x", false, 0},  {"", false, 0},
                   {" ", false, 0},   {"0x10", false, 0}, {nullptr, false, 0}};
    for (const auto& one : numbers) {
        EXPECT_DISK_OK(one.text != nullptr ? DiskLib_DBSet(disk, "number", one.text)
                                           : DiskLib_DBRemove(disk, "number"));
        // The odd start value shows that a text that is no number leaves the caller's variable
        // alone.
        uint32_t value = 4711;
        EXPECT_EQ(DiskLib_DBGetUint32(disk, "number", &value), one.isNumber);
        EXPECT_EQ(value, one.isNumber ? one.number : 4711U);
    }

    // Splits the stored text at its commas. The order of items is free, so they go into a
    // multiset, which still notices doubled and empty ones. With "a,c", the first round takes "a"
    // and erases two characters; the second finds no comma, takes "c" and erases the rest.
    const auto list = [&] {
        std::multiset<std::string> items;
        std::string text = Get(disk, "list");
        for (size_t end = 0; !text.empty(); text.erase(0, end == text.npos ? end : end + 1)) {
            end = text.find(',');
            items.insert(text.substr(0, end));
        }
        return items;
    };
    using Items = std::multiset<std::string>;
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "list", ",a,, b ,"));
    // Matching ignores case and blanks, so "B" is already there as " b ". The empty items
    // disappear along the way, which leaves two.
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, true, "list", ',', "B"));
    EXPECT_EQ(list().size(), 2U);
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, true, "list", ',', "c"));
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, false, "list", ',', "b"));
    EXPECT_EQ(list(), (Items{"a", "c"}));
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, false, "list", ',', "A"));
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, false, "list", ',', "c"));
    // Taking out the last item removes the key itself and doesn't leave an empty value.
    EXPECT_EQ(Get(disk, "list"), "(none)");
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "list", "a,b"));
    // Without an item, the whole list goes, even though the call is otherwise the one for adding.
    EXPECT_DISK_OK(DiskLib_DBSetDelimited(disk, true, "list", ',', nullptr));
    EXPECT_EQ(Get(disk, "list"), "(none)");

    // Starts as true, so the false below must have come from the call.
    bool dirty = true;
    EXPECT_DISK_OK(DiskLib_IsDirty(disk, &dirty));
    EXPECT_FALSE(dirty);
    // The prefix "spif:" and the blank aren't part of the filters' names, and case doesn't count:
    // "ONE" finds the first one.
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "iofilters.dirty", "spif:one, two"));
    EXPECT_DISK_OK(DiskLib_IsDirty(disk, &dirty));
    EXPECT_TRUE(dirty);
    for (const auto& [filter, expected] :
         std::map<const char*, bool>{{"ONE", true}, {"two", true}, {"three", false}}) {
        EXPECT_DISK_OK(DiskLibIsDirtyByFilter(disk, filter, &dirty));
        EXPECT_EQ(dirty, expected) << filter;
    }
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

// These calls take a path and open the disks themselves, so the pair stays closed throughout.
TEST_F(DiskLibTest, AKeyForTheWholeChain) {
    CreatePair();
    const std::string child = Path("child");
    // Gives the first character of the key's value in the base and then in the child, with "-"
    // where the key is missing. "21" thus means 2 in the base and 1 in the child. The searched
    // text includes the opening quote, so the character after it belongs to the value.
    const auto values = [&](const char* key) {
        std::string found;
        for (const char* name : {"base", "child"}) {
            const std::string line = "ddb." + std::string(key) + " = \"";
            const std::string text = Text(name);
            const size_t place = text.find(line);
            found += place != text.npos ? text.substr(place + line.size(), 1) : "-";
        }
        return found;
    };
    EXPECT_DISK_OK(DiskLib_ChainDBSet(child.c_str(), "hrb.a", "1"));
    EXPECT_EQ(values("hrb.a"), "11");
    // Started from the child, this walks down to the base and changes nothing on the way.
    EXPECT_DISK_OK(DiskLib_BaseDBSet(child.c_str(), "hrb.a", "2"));
    EXPECT_EQ(values("hrb.a"), "21");
    // A key outside the hrb group is refused here.
    EXPECT_EQ(DiskLib_BaseDBSet(child.c_str(), "other", "2"), DISKLIB_NOTSUPPORTED);
    EXPECT_EQ(DiskLib_ChainDBSet(Path("missing").c_str(), "hrb.a", "2"), DISKLIB_FILENOTFOUND);

    // A descriptor that names itself as its parent.
    std::string text = Text("child");
    // The name of the base appears in the child's descriptor as the hint to its parent; its 8
    // characters are replaced.
    const size_t hint = text.find("base.qld");
    ASSERT_NE(hint, text.npos);
    text.replace(hint, 8, "child.qld");
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before the next call reads it.
    std::ofstream(child) << text;
    // Following the hints would go round forever, so the walk has to notice the loop and report a
    // broken disk.
    EXPECT_EQ(DiskLib_ChainDBSet(child.c_str(), "hrb.a", "3"), DISKLIB_INVALIDDISK);
}

// --- Types and conversions

TEST_F(DiskLibTest, TypesConvertBetweenDisksAndObjects) {
    EXPECT_EQ(DiskLibStr2AdapterType("LSIlogic"), DISKLIB_ADAPTER_LSILOGIC);
    EXPECT_EQ(DiskLibStr2AdapterType("scsi"), 0U);
    EXPECT_EQ(DiskLibStr2CreateType("SESPARSE"), DISKLIB_CREATE_SE_SPARSE);
    EXPECT_EQ(DiskLibStr2CreateType(""), DISKLIB_CREATE_INVALID);
    // Type 29 is the invalid type and has a name, while 15 has no meaning and gives NULL. Callers
    // that print the name must be ready for that.
    EXPECT_STREQ(DiskLib_CreateTypeStr(29), "INVALID");
    EXPECT_EQ(DiskLib_CreateTypeStr(15), nullptr);
    // Each object type must survive the way to the disk's numbering and back.
    for (const uint32_t type : {1U, 2U, 3U, 4U}) {
        EXPECT_EQ(DiskLib_DiskToObjAllocType(DiskLib_ObjToDiskAllocType(type)), type);
    }
    // The order within a pair matters, and so does the exact type: 26 may stand over another 26,
    // but neither 2 nor 27 may. Type 3 isn't even allowed over itself.
    const struct {
        DiskLibCreateType child;
        DiskLibCreateType parent;
        bool allowed;
    } pairs[] = {{26, 12, false}, {26, 16, true},  {26, 26, true}, {26, 40, false},
                 {27, 11, true},  {27, 26, false}, {2, 26, false}, {2, 27, false},
                 {2, 2, true},    {3, 3, false},   {4, 2, true},   {29, 2, false}};
    for (const auto& one : pairs) {
        EXPECT_EQ(DiskLib_AllowedAsChildOf(one.child, one.parent), one.allowed)
            << one.child << " over " << one.parent;
    }
    // Whether a type can be stored depends on the kind of object below it. Type 27 works on object
    // type 3 but not on 1, and type 2 the other way works on 1 but not on 2. An object type of 0
    // or an invalid disk type is refused.
    const struct {
        DiskLibCreateType type;
        uint32_t objType;
        bool supported;
    } backings[] = {{27, 1, false}, {27, 3, true}, {11, 6, true},  {12, 6, false},
                    {2, 2, false},  {12, 2, true}, {11, 4, false}, {11, 7, false},
                    {2, 1, true},   {2, 0, false}, {0, 1, false},  {29, 1, false}};
    for (const auto& one : backings) {
        EXPECT_EQ(DiskLibIsObjTypeSupported(one.type, one.objType), one.supported)
            << one.type << " on " << one.objType;
    }
    EXPECT_EQ(DiskLibFlagsToObjFlags(OPEN_LOCK), 0x22U);
    // With this option off, OPEN_LOCK no longer asks the object layer for a lock, and a read-only
    // open is left without flags.
    diskLibMiscOptions.objLockOnOpenLock = false;
    EXPECT_EQ(DiskLibFlagsToObjFlags(OPEN_RDONLY | OPEN_LOCK), 0U);
    // Combines flags to check that each is translated by itself and that those without a
    // counterpart add nothing.
    EXPECT_EQ(DiskLibFlagsToObjFlags(OPEN_RDONLY | OPEN_SYNC | OPEN_DIRECT | OPEN_NOIO |
                                     OPEN_SESSION_LOCK | OPEN_PARENT),
              0x1020014U);
}

// --- Identity

TEST_F(DiskLibTest, ContentIDsAndUUIDs) {
    CreatePair();
    DiskLibHandle disk = OpenChain("base");
    uint32_t first = 0;
    uint32_t second = 0;
    EXPECT_DISK_OK(DiskLib_SetContentID(disk, 0x12345678));
    // The long content ID is written as 32 hex digits, and the last 8 are the short ID. Setting
    // the short one must change both, or they would contradict each other.
    EXPECT_EQ(Get(disk, "longContentID").substr(24), "12345678");
    EXPECT_NE(Text("base").find("CID=12345678\n"), std::string::npos);
    EXPECT_DISK_OK(DiskLib_UpdateContentID(disk));
    EXPECT_DISK_OK(DiskLib_GetContentID(disk, &first));
    EXPECT_DISK_OK(DiskLib_SetContentID(disk, 0));
    EXPECT_DISK_OK(DiskLib_GetContentID(disk, &second));
    EXPECT_NE(first, second);
    // A value with all bits set can't be used as a content ID.
    EXPECT_EQ(DiskLib_SetContentID(disk, 0xFFFFFFFF), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_GetContentID(disk, nullptr), DISKLIB_INVAL);
    const std::string old = Get(disk, "uuid");
    EXPECT_DISK_OK(DiskLib_Close(disk));

    const std::string given = Take(DiskLib_GenerateUUID());
    // Generated UUIDs share a fixed beginning, and the rest differs.
    EXPECT_EQ(given.substr(0, 10), "60 0D 7E 1");
    EXPECT_TRUE(DiskLibIsValidUUIDText(given.c_str()));
    const std::string base = Path("base");
    // Opens the disk anew each time, so the answer comes from the file and not from a handle that
    // remembers an older value. It also closes the disk again before SetUUID needs it.
    const auto uuid = [&] {
        DiskLibHandle handle = Open(base, OPEN_NOIO | OPEN_RDONLY);
        const std::string text = Get(handle, "uuid");
        EXPECT_DISK_OK(DiskLib_Close(handle));
        return text;
    };
    // Without force, an existing UUID stays, and the call still counts as a success.
    EXPECT_DISK_OK(DiskLib_SetUUID(base.c_str(), given.c_str(), false));
    EXPECT_EQ(uuid(), old);
    EXPECT_DISK_OK(DiskLib_SetUUID(base.c_str(), given.c_str(), true));
    EXPECT_EQ(uuid(), given);
    // Forced but without a text, the call makes up a new UUID.
    EXPECT_DISK_OK(DiskLib_SetUUID(base.c_str(), nullptr, true));
    EXPECT_NE(uuid(), given);
    // A child doesn't get a UUID of its own this way.
    EXPECT_EQ(DiskLib_SetUUID(Path("child").c_str(), nullptr, true), DISKLIB_INVAL);
    // Cutting off the first character makes the text malformed. The file doesn't exist either, so
    // the error shows that the text is checked before the file is opened.
    EXPECT_EQ(DiskLib_SetUUID("/missing", given.substr(1).c_str(), true), DISKLIB_INVAL);
}

TEST_F(DiskLibTest, PathsBetweenDisks) {
    // A parent's name without a directory is taken relative to the directory of the child. An
    // absolute one stays as it is. Without a directory in the child's path there is nothing to
    // start from, and the call is refused.
    const struct {
        const char* child;
        const char* parent;
        const char* expected;  // NULL: refused
    } parents[] = {{"/d/child.qld", "base.qld", "/d/base.qld"},
                   {"/child.qld", "base.qld", "/base.qld"},
                   {"/d/child.qld", "/e/base.qld", "/e/base.qld"},
                   {"child.qld", "base.qld", nullptr},
                   {nullptr, "base.qld", nullptr}};
    for (const auto& one : parents) {
        // Starts as NULL, so a refused call that leaves it alone gives "(none)" below.
        char* path = nullptr;
        const DiskLibError error = DiskLib_GetParentFullPath(one.child, one.parent, &path);
        EXPECT_EQ(error, one.expected != nullptr ? DISKLIB_SUCCESS : DISKLIB_INVAL);
        EXPECT_EQ(Take(path), one.expected != nullptr ? one.expected : "(none)");
    }
    // A remote name can carry a secret after an exclamation mark, which must not be shown. It is
    // cut from the first such mark after the user's part, so the one in "a!b@host" stays. Local
    // paths, other schemes and names without a user keep theirs, because the mark may be part of
    // the name there.
    const struct {
        const char* path;
        const char* shown;
    } names[] = {{"/plain/disk!1.qld", "/plain/disk!1.qld"},
                 {"Doder://user@host:902!secret", "Doder://user@host:902"},
                 {"ha-jptssl://a!b@host:902/x!secret!more", "ha-jptssl://a!b@host:902/x"},
                 {"doder://host:902!shown", "doder://host:902!shown"},
                 {"other://user@host:902!shown", "other://user@host:902!shown"}};
    for (const auto& one : names) {
        EXPECT_EQ(Take(DiskLibSanitizeFileName(one.path)), one.shown);
    }
    std::filesystem::create_directory(folder / "sub");
    char* name = nullptr;
    EXPECT_DISK_OK(DiskLibGetRelativeFilePath(Path("a").c_str(), Path("b").c_str(), &name));
    EXPECT_EQ(Take(name), "b.qld");
    // From another directory, the result isn't a path with "..", but the full one with symbolic
    // links resolved. The expected folder is made canonical for the same reason.
    EXPECT_DISK_OK(
        DiskLibGetRelativeFilePath((folder / "sub/a.qld").c_str(), Path("b").c_str(), &name));
    EXPECT_EQ(Take(name), std::filesystem::canonical(folder.path()) / "b.qld");
    // The name is remembered outside any disk handle. Each query hands out a text that the caller
    // frees, and setting NULL forgets the name.
    DiskLibSetLastBrokenFile("broken");
    EXPECT_EQ(Take(DiskLib_GetLastBrokenFile()), "broken");
    DiskLibSetLastBrokenFile(nullptr);
    EXPECT_EQ(DiskLib_GetLastBrokenFile(), nullptr);
}

// --- Sizes and properties

TEST_F(DiskLibTest, SizesAndLimits) {
    // The suggested size keeps the number of pieces down. 0x10000000 sectors are exactly 32 pieces
    // of 0x800000; one sector more would need a 33rd, so the size grows by 0x10000 instead. A
    // small disk still gets 0x7F0000.
    const struct {
        uint64_t capacity;
        uint64_t size;
    } splits[] = {{0x20000, 0x7F0000}, {0x10000000, 0x800000}, {0x10000001, 0x810000}};
    for (const auto& one : splits) {
        uint64_t size = 0;
        EXPECT_DISK_OK(DiskLib_SuggestSplitExtentSize(Path("x").c_str(), one.capacity, &size));
        EXPECT_EQ(size, one.size);
    }
    // The last row is one sector more than 2^55. In bytes, at 512 a sector, that passes 2^64 and
    // would wrap to a mere 512, so the check mustn't be fooled by the product.
    const struct {
        uint64_t capacity;
        DiskLibError expected;
    } limits[] = {{0xFE03D800, DISKLIB_SUCCESS},
                  {1ULL << 40, DISKLIB_TOOBIGFORFS},
                  {(1ULL << 55) + 1, DISKLIB_TOOBIGFORFS}};
    for (const auto& one : limits) {
        EXPECT_EQ(DiskLibIsCapacitySupported(one.capacity, DISKLIB_CREATE_MONOLITHIC_SPARSE, true,
                                             Path("x").c_str()),
                  one.expected);
    }

    CreatePair();
    DiskLibHandle disk = OpenChain("child");
    DynArray* nodes = nullptr;
    // The chain has two links, so valid positions are 0 and 1. A start at 2 is refused even for no
    // links at all. In the last pair the sum of 1 and 0xFFFFFFFF wraps to 0 in 32 bits, and
    // comparing that sum with the number of links would let it pass.
    for (const auto& [first, count] :
         {std::pair(2U, 0U), std::pair(2U, 1U), std::pair(0U, 3U), std::pair(1U, 0xFFFFFFFFU)}) {
        EXPECT_EQ(DiskLib_DiskSpaceUsed(disk, first, count, true, &nodes), DISKLIB_INVAL);
        EXPECT_EQ(nodes, nullptr);
    }
    // No links from a valid start is a proper question. The answer is an empty array, which has to
    // be freed like a full one.
    EXPECT_DISK_OK(DiskLib_DiskSpaceUsed(disk, 1, 0, true, &nodes));
    EXPECT_EQ(DynArray_Count(nodes), 0U);
    DiskLib_FreeSpaceUsedNodeArray(nodes);
    EXPECT_DISK_OK(DiskLib_DiskSpaceUsed(disk, 0, 2, false, &nodes));
    ASSERT_EQ(DynArray_Count(nodes), 1U);  // one file system
    // The number is copied before the array that holds it is freed.
    const uint64_t both = static_cast<DiskLibSpaceUsedNode*>(DynArray_AddressOf(nodes, 0))->bytes;
    DiskLib_FreeSpaceUsedNodeArray(nodes);
    uint64_t top = 0;
    EXPECT_DISK_OK(DiskLib_BottomLinkSpaceUsed(disk, true, &top));
    EXPECT_GT(top, 0U);
    // The whole chain takes more than its newest link, since the base has files of its own.
    EXPECT_GT(both, top);
    DiskLibSizeInfo size = {};
    EXPECT_DISK_OK(DiskLib_GetSize(disk, 0, 2, &size));
    EXPECT_GT(size.sizes[DISKLIB_SIZE_ALLOCATED], 0U);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(DiskLibTest, PropertiesOfADisk) {
    // A mask of 5 allows 512/512 and 4096/4096 but not the mix of both, and a mask of 1 allows
    // only 512/512. The capacity counts 512-byte sectors, so 3 of them don't fill one sector of
    // 4096 while 8 fill exactly one. With a mask of 0, even a sector size of 1 passes.
    const struct {
        DiskLibCreateType type;
        uint64_t sectors;
        uint32_t logical;
        uint32_t physical;
        uint32_t mask;
        bool accepted;
    } sizes[] = {
        {3, 8, 512, 512, 1, true},    {3, 8, 512, 4096, 5, false},  {3, 8, 4096, 4096, 5, true},
        {3, 8, 4096, 4096, 1, false}, {3, 3, 4096, 4096, 5, false}, {16, 8, 4096, 4096, 5, false},
        {16, 8, 512, 512, 0, true},   {3, 8, 1, 1, 0, true},        {3, 8, 520, 520, 5, false}};
    for (const auto& one : sizes) {
        EXPECT_EQ(DiskLib_CheckSectorSizeSupport(one.type, one.sectors, one.logical, one.physical,
                                                 one.mask, nullptr),
                  one.accepted ? DISKLIB_SUCCESS : DISKLIB_INVAL);
    }

    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskLibHandle disk = OpenChain("base");
    const struct {
        const char* value;
        DiskLibError expected;
        bool deletable;
    } flags[] = {{"false", DISKLIB_SUCCESS, false},
                 {"FALSE", DISKLIB_SUCCESS, false},
                 {"true", DISKLIB_SUCCESS, true},
                 {"no", DISKLIB_INVALIDDISK, true}};
    // Starts as false to show that a disk without the entry counts as deletable.
    bool deletable = false;
    EXPECT_DISK_OK(DiskLib_IsDeletable(disk, &deletable));
    EXPECT_TRUE(deletable);
    // The rows build on each other: the value "no" is an error, and the true expected there is
    // what the row before has left.
    for (const auto& one : flags) {
        EXPECT_DISK_OK(DiskLib_DBSet(disk, "deletable", one.value));
        EXPECT_EQ(DiskLib_IsDeletable(disk, &deletable), one.expected);
        EXPECT_EQ(deletable, one.deletable) << one.value;
    }
    EXPECT_EQ(DiskLibIsDeletable(disk, "uuid", true, &deletable), DISKLIB_INVAL);
    bool digest = true;
    EXPECT_DISK_OK(DiskLib_IsDigest(disk, &digest));
    EXPECT_FALSE(digest);
    EXPECT_FALSE(DiskLib_IsDiskReadOnly(disk));
    char* object = nullptr;
    EXPECT_DISK_OK(DiskLib_GetObjectIdByLinkOffset(disk, 0, &object));
    // The object of a link is its data file and not the descriptor that was opened.
    EXPECT_EQ(Take(object), folder / "base-flat.qld");
    // A disk without a parent has only the link at offset 0.
    EXPECT_EQ(DiskLib_GetObjectIdByLinkOffset(disk, 1, &object), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_SetPerformanceHint(disk, 3));
    EXPECT_EQ(DiskLib_SetPerformanceHint(disk, 4), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_ConvertAllocationType(disk, DISKLIB_ALLOCATE_ON_DEMAND, nullptr, nullptr),
              DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    EXPECT_TRUE(DiskLib_IsDescriptorFile(Path("base").c_str()));
    // Raw data isn't taken for a descriptor, and a missing file gives false as well, not an error.
    EXPECT_FALSE(DiskLib_IsDescriptorFile((folder / "base-flat.qld").c_str()));
    EXPECT_FALSE(DiskLib_IsDescriptorFile(Path("missing").c_str()));
    EXPECT_EQ(DiskLib_GetContentID(disk, nullptr), DISKLIB_INVAL);
}

// --- Keys

TEST_F(DiskLibTest, TheKeysOfADisk) {
    CreateBase("plain", DISKLIB_CREATE_MONOLITHIC_FLAT);
    CreateBase("secret", DISKLIB_CREATE_MONOLITHIC_FLAT, true);
    char* text = nullptr;
    // A plain disk gives success without a key safe and doesn't touch the ID. The text is
    // therefore what tells whether there is a key.
    uint32_t keyID = 4711;
    DiskLibHandle disk = Open(Path("plain"));
    EXPECT_DISK_OK(DiskLib_GetEncryptionKey(disk, &text, &keyID));
    EXPECT_EQ(text, nullptr);
    EXPECT_EQ(keyID, 4711U);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = OpenChain("secret");
    DiskModel model(capacity, 5);
    model.WriteRandomly(disk, 20);
    EXPECT_DISK_OK(DiskLib_GetEncryptionKey(disk, &text, &keyID));
    const std::string keys = Take(text);
    uint32_t sameID = 0;
    EXPECT_DISK_OK(DiskLib_GetKeyID(disk, &sameID));
    EXPECT_EQ(keyID, sameID);
    EXPECT_NE(keyID, 0U);
    // The key safe handed out is the text that stands in the descriptor, letter for letter.
    EXPECT_NE(Text("secret").find(keys), std::string::npos);
    const CryptoCipher* cipher = nullptr;
    EXPECT_DISK_OK(DiskLib_GetCipher(disk, &cipher));
    EXPECT_NE(cipher, nullptr);
    // Refused calls must leave the stored keys alone. The data written above is read back after
    // reopening to show that it can still be decrypted.
    EXPECT_EQ(DiskLib_SetEncryptionKey(disk, "", keyID), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SetEncryptionKey(disk, nullptr, keyID), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_SetEncryptionKey(disk, keys.c_str(), 0), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_SetEncryptionKey(disk, keys.c_str(), keyID));
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Without a ring the disk doesn't open at all; it doesn't hand out encrypted sectors as if
    // they were data.
    EXPECT_EQ(DiskLib_Open(Path("secret").c_str(), OPEN_LOCK, nullptr, &disk), DISKLIB_NEEDKEY);
    disk = OpenChain("secret");
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    // Callers can clean up whatever state they stopped in: no parameters and parameters that were
    // never filled are both fine.
    EXPECT_DISK_OK(DiskLib_CleanupCryptoCreateParams(nullptr));
    DiskLibCreateParam param = {};
    EXPECT_DISK_OK(DiskLib_CleanupCryptoCreateParams(&param));
}

// --- The flat interface

TEST_F(DiskLibTest, TheFlatInterfaceCreatesAndAsks) {
    const auto path = [&](const char* name) { return Path(name); };
    constexpr DiskLibAdapterType ide = DISKLIB_ADAPTER_IDE;
    // The strings live in this array until the end, because the calls below only get pointers into
    // them.
    const std::string names[] = {path("a"), path("b"), path("c"), path("d"), path("e")};
    // Has to come before the other calls of this interface and is paired with Quellix_Exit after
    // the last of them.
    ASSERT_TRUE(Quellix_Init());
    EXPECT_DISK_OK(Quellix_CreateMonoSparse(ide, nullptr, names[0].c_str(), capacity, 16, 4096,
                                            4096, nullptr, nullptr));
    EXPECT_DISK_OK(Quellix_CreateMonoFlat(ide, nullptr, names[1].c_str(), capacity, true, 0, 0,
                                          nullptr, nullptr));
    EXPECT_DISK_OK(Quellix_CreateTwoGBSparse(ide, nullptr, names[2].c_str(), capacity, 0, 0, 0,
                                             nullptr, nullptr));
    EXPECT_DISK_OK(Quellix_CreateTwoGBFlat(ide, nullptr, names[3].c_str(), capacity, false, 0, 0,
                                           nullptr, nullptr));
    EXPECT_DISK_OK(Quellix_CreateStreamOptimized(ide, nullptr, names[4].c_str(), capacity, 0, 0, 0,
                                                 nullptr, nullptr));
    // In the order of the names. The split sparse disk "c" reports the same type as the sparse
    // disk "a".
    const uint32_t types[] = {8, 3, 8, 9, 23};
    for (size_t i = 0; i < std::size(names); i++) {
        SCOPED_TRACE(names[i]);
        DiskLibHandle disk = nullptr;
        ASSERT_DISK_OK(Quellix_Open(names[i].c_str(), OPEN_LOCK, nullptr, &disk));
        uint32_t type = 0;
        EXPECT_DISK_OK(Quellix_GetDiskType(disk, &type));
        EXPECT_EQ(type, types[i]);
        uint64_t size = 0;
        uint64_t used = 0;
        EXPECT_DISK_OK(Quellix_GetSize(disk, &size, &used));
        EXPECT_EQ(size, capacity);
        // Even a disk that nobody has written to takes up some space for its files.
        EXPECT_GT(used, 0U);
        EXPECT_DISK_OK(Quellix_Close(disk));
    }

    DiskLibHandle disk = nullptr;
    ASSERT_DISK_OK(Quellix_Open(names[0].c_str(), OPEN_LOCK, nullptr, &disk));
    const std::string child = path("child");
    EXPECT_DISK_OK(Quellix_CreateChild(disk, ide, nullptr, child.c_str(), nullptr, nullptr));
    EXPECT_DISK_OK(Quellix_Close(disk));
    for (const auto& [name, isChild] : {std::pair(names[0], false), std::pair(child, true)}) {
        // Starts with the wrong answer, so a call that doesn't set it fails the test.
        bool delta = !isChild;
        EXPECT_DISK_OK(Quellix_IsDeltaDisk(name.c_str(), &delta));
        EXPECT_EQ(delta, isChild);
        char* parent = nullptr;
        EXPECT_DISK_OK(Quellix_GetParentFilePath(name.c_str(), &parent));
        // A base has no parent, which is a success without a path and not an error.
        EXPECT_EQ(Take(parent), isChild ? names[0] : "(none)");
    }
    char* parent = nullptr;
    // A bare file name has no directory to resolve the parent's name against, as in
    // PathsBetweenDisks.
    EXPECT_EQ(Quellix_GetParentFilePath("child.qld", &parent), DISKLIB_INVAL);

    ASSERT_DISK_OK(Quellix_Open(names[0].c_str(), OPEN_LOCK, nullptr, &disk));
    // Only the hypervisor's volumes hold such a clone; a parent without a handle counts as none.
    const QuellixDestParent none = {};
    EXPECT_NE(Quellix_CloneChildGarnExt(disk, ide, nullptr, path("clone").c_str(), capacity, 0,
                                        &none, nullptr, nullptr, nullptr, nullptr),
              DISKLIB_SUCCESS);
    // The refused clone must not leave a file that looks like a disk.
    EXPECT_FALSE(std::filesystem::exists(path("clone")));
    EXPECT_DISK_OK(Quellix_Close(disk));

    uint32_t count = 0;
    char** extents = nullptr;
    EXPECT_DISK_OK(Quellix_EnumerateExtents(names[1].c_str(), &count, &extents));
    ASSERT_EQ(count, 1U);
    // Take frees the string. The array that held it is a separate allocation and is freed on its
    // own.
    EXPECT_EQ(Take(extents[0]), folder / "b-flat.qld");
    free(extents);
    EXPECT_NE(Quellix_EnumerateExtents("/missing", &count, &extents), DISKLIB_SUCCESS);
    // The count was 1 from the call before, so a failure has to reset it, or a caller would walk
    // over entries that aren't there.
    EXPECT_EQ(count, 0U);
    free(extents);
    Quellix_Exit();
}

}  // namespace
