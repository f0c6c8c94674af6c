/*
 * Checks the object library on real files in a temporary folder and on a small back end defined
 * here, which is registered at run time. Requests go in through handles and report through
 * completions, which store what they were told for the test to read. The library counts its starts
 * and exits, and the last exit waits for requests and closes open objects. A test that makes this
 * last exit itself must start the library again, because the fixture exits once more.
 */
#include "object/objLib.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/fileIO.h"
#include "io/genericAIOMgr.h"
#include "object/objBackEnd.h"
#include "platform/hostRuntime.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

// Pairs one start with one exit around each test. The folder is a member, so it is destroyed after
// the exit in the destructor's body and files are closed by then.
class ObjLibTest : public testing::Test {
protected:
    ObjLibTest() {
        ObjLib_Init();
    }
    ~ObjLibTest() override {
        ObjLib_Exit();
    }

    // The open action demands a new file, so a name can be used once per test. If creation fails,
    // the returned handle is 0.
    ObjHandle Create(const std::string& name) {
        ObjHandle handle = 0;
        EXPECT_EQ(ObjLib_CreateAndOpen((mFolder / name).c_str(), FILEIO_OPEN_CREATE_NEW, readWrite,
                                       0600, OBJ_CLASS_GENERIC, OBJ_ALLOC_NONE, nullptr, &handle),
                  OBJLIB_SUCCESS);
        return handle;
    }

    TempDir mFolder;
};

// What a completion was told last, and how often it ran. The count separates a repeated call from
// one that merely left the old values.
struct Outcome {
    int calls = 0;
    uint32_t token = 0;
    uint64_t bytes = 0;
    ObjLibError error = 0;

    // The client data must point to an Outcome that outlives the request. The new values are put
    // together before the assignment, so the count goes on from the old one.
    static void Store(void* clientData, uint32_t token, uint64_t bytes, ObjLibError error) {
        auto* outcome = static_cast<Outcome*>(clientData);
        *outcome = {outcome->calls + 1, token, bytes, error};
    }
};

TEST_F(ObjLibTest, AnObjectLivesFromCreationToUnlink) {
    ObjHandle handle = Create("object");
    const std::string text = "0123456789";
    // Ten bytes at offset 5 make a file of 15, whose first five bytes were never written and read
    // as zeros.
    EXPECT_EQ(ObjLib_Pwrite(handle, text.data(), text.size(), 5), OBJLIB_SUCCESS);

    // One request, queued twice: it stays as the caller made it.
    char back[10];
    const iovec entry = {back, sizeof back};
    Outcome outcome;
    const ObjIORequest request = {.entries = &entry,
                                  .count = 1,
                                  .offset = 5,
                                  .length = sizeof back,
                                  .token = 7,
                                  .completion = Outcome::Store,
                                  .clientData = &outcome};
    for (int i = 1; i <= 2; i++) {
        // The result is QUEUED although the completion has already run, as the count right after
        // the call shows. Callers have to expect the completion before this returns.
        EXPECT_EQ(ObjLib_Queue(handle, &request), OBJLIB_QUEUED);
        EXPECT_EQ(outcome.calls, i);
        EXPECT_EQ(outcome.error, OBJLIB_SUCCESS);
        EXPECT_EQ(std::string(back, outcome.bytes), text);
    }
    // Only five of the ten bytes wanted lie between offset 10 and the end at 15, and a short read
    // is reported as an error of its own.
    EXPECT_EQ(ObjLib_Pread(handle, back, sizeof back, 10), OBJLIB_READ_EOF);

    uint64_t size;
    EXPECT_EQ(ObjLib_GetSize(handle, &size), OBJLIB_SUCCESS);
    EXPECT_EQ(size, 15U);
    // Cuts the file to the five zeros and the first three digits, which the check of the file
    // below expects.
    EXPECT_EQ(ObjLib_Truncate(handle, 8, 0), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Sync(handle), OBJLIB_SUCCESS);
    EXPECT_GE(ObjLib_GetPosixFD(handle), 0);

    // With a second reference, the first close only gives one back and leaves the handle valid.
    // The last one closes the object and sets the caller's handle to 0.
    EXPECT_EQ(ObjLib_RefObjectHandle(handle), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_NE(handle, 0U);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_EQ(handle, 0U);

    const std::string path = mFolder / "object";
    EXPECT_EQ(ReadFile(path), std::string(5, '\0') + "012");
    EXPECT_TRUE(ObjLib_Exists(path.c_str()));
    EXPECT_EQ(ObjLib_Unlink(path.c_str(), 0, nullptr), OBJLIB_SUCCESS);
    // The file is gone now, so the errno of the system comes back packed into the library's error.
    EXPECT_EQ(ObjLib_Unlink(path.c_str(), 0, nullptr), ObjLib_MakeError(OBJLIB_ERRNO, ENOENT));
}

TEST_F(ObjLibTest, IdsFindTheirBackEnd) {
    // A known name counts only with "://" after it, so "ploxy" is a file. An unknown scheme is no
    // error either and is taken as a file's name.
    const struct {
        const char* id;
        ObjType type;
    } cases[] = {{"/tmp/disk", OBJ_TYPE_FILE}, {"plox://x", OBJ_TYPE_PLOX},
                 {"brel://x", OBJ_TYPE_BREL},  {"encfile://x", OBJ_TYPE_ENCFILE},
                 {"other://x", OBJ_TYPE_FILE}, {"ploxy", OBJ_TYPE_FILE}};
    for (const auto& c : cases) {
        ObjType type;
        EXPECT_EQ(ObjLib_GetObjType(c.id, &type), OBJLIB_SUCCESS);
        EXPECT_EQ(type, c.type) << c.id;
    }
    ObjHandle handle;
    const ObjOpenParams open = {.objectID = "plox://x", .openFlags = readWrite};
    // The type is known from the id, but no object can be opened through it here, so knowing a
    // type doesn't promise a working back end.
    EXPECT_EQ(ObjLib_Open(&open, &handle), OBJLIB_INVALID);

    ObjBackendNames* names;
    ASSERT_EQ(ObjLib_GetBackendNames(&names), OBJLIB_SUCCESS);
    EXPECT_EQ(
        std::vector<std::string>(names->names, names->names + names->count),
        (std::vector<std::string>{"file", "plox", "brel", "encfile", "rero", "pmem", "encobj"}));
    ObjLib_FreeBackendNames(&names);
}

TEST_F(ObjLibTest, EarlyFailuresReachTheCompletion) {
    Outcome outcome;
    const ObjIORequest request = {.completion = Outcome::Store, .clientData = &outcome};
    // A handle that doesn't exist is reported through the completion, while the call itself says
    // QUEUED.
    EXPECT_EQ(ObjLib_Queue(12345, &request), OBJLIB_QUEUED);
    EXPECT_EQ(outcome.error, OBJLIB_INVALID);

    // An object opened without I/O needs no file behind it, so this path need not exist.
    const ObjOpenParams open = {.objectID = "/nowhere", .openFlags = OBJ_OPEN_NO_IO};
    ObjHandle handle;
    ASSERT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
    // Here the refusal comes as the return value and the completion stays silent, so the count is
    // still 1. Callers have to handle both ways.
    EXPECT_EQ(ObjLib_Queue(handle, &request), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(outcome.calls, 1);
    EXPECT_EQ(ObjLib_GetPosixFD(handle), -1);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
}

TEST_F(ObjLibTest, CopyTakesAllOrLeavesNothing) {
    ObjHandle source = Create("source");
    // The size is 32 * 78125, so copying in blocks of any larger power of two ends with a partial
    // block.
    const std::string contents(2500000, 'x');
    ASSERT_EQ(ObjLib_Pwrite(source, contents.data(), contents.size(), 0), OBJLIB_SUCCESS);

    ObjExtParams* ext;
    ASSERT_EQ(ObjLib_CreateExtParams(mFolder.path().c_str(), OBJ_TYPE_FILE, OBJ_CLASS_VDISK,
                                     OBJ_ALLOC_THIN, nullptr, nullptr, &ext),
              OBJLIB_SUCCESS);
    std::string path = mFolder / "copy";
    ObjCreateParams create = {.objectID = path.data(),
                              .openAction = FILEIO_OPEN_CREATE_NEW,
                              .access = readWrite,
                              .mode = 0600,
                              .extParams = ext};
    EXPECT_EQ(ObjLib_Copy(source, &create), OBJLIB_SUCCESS);
    EXPECT_EQ(ReadFile(path), contents);
    // What was there before stays.
    EXPECT_NE(ObjLib_Copy(source, &create), OBJLIB_SUCCESS);
    // The failed copy must not treat the older file as its own leftover and clean it away.
    EXPECT_EQ(ReadFile(path), contents);

    path = mFolder / "broken";
    // Assigning the string may have moved its characters, so the pointer in the parameters is
    // taken anew.
    create.objectID = path.data();
    // The new file is opened for reading only, so the data can't be written to it. The copy fails
    // and must leave no file behind.
    create.access = FILEIO_OPEN_ACCESS_READ;
    EXPECT_NE(ObjLib_Copy(source, &create), OBJLIB_SUCCESS);
    EXPECT_FALSE(ObjLib_Exists(path.c_str()));

    // The destination's type now differs from the source's, and copying to that back end isn't
    // supported. The type is put back before the parameters are freed.
    ext->objType = OBJ_TYPE_PLOX;
    EXPECT_EQ(ObjLib_Copy(source, &create), OBJLIB_UNSUPPORTED);
    ext->objType = OBJ_TYPE_FILE;
    ObjLib_FreeExtParams(&ext);
    ObjLib_Close(&source);
}

TEST_F(ObjLibTest, ErrorsHaveTexts) {
    EXPECT_STREQ(ObjLib_Err2String(OBJLIB_SUCCESS), "Success");
    EXPECT_STREQ(ObjLib_Err2String(ObjLib_MakeError(OBJLIB_ERRNO, ENOENT)),
                 "No such file or directory");
    // A pending operation hasn't failed, so its code has no text as an error.
    EXPECT_STREQ(ObjLib_Err2String(OBJLIB_PENDING), "Invalid object library error");
    // A back end's own code is wrapped in an error type found by name. "encobj" has a type
    // reserved for it, while "pmem" shares the one for dynamic back ends.
    EXPECT_EQ(ObjLib_GetErrorType(ObjLib_MakeBEError("pmem", 3)), OBJLIB_DYNAMIC);
    EXPECT_EQ(ObjLib_GetBEErrorType("encobj"), OBJLIB_ENCOBJ);
}

// A back end whose objects do nothing but count.
std::atomic<int> openObjects;

struct CountedObject : ObjLibObject {
    ObjHandle inner;
};

// The open function needs the address of the table, and the table's interface needs the open
// function, so one of them has to be declared first.
extern const ObjLibBE countedBE;

// Allocates the object and the library's record, whose size only the caller knows, as one block
// with the record right behind the object. The record begins with a pointer back to the object. A
// single free in the close function therefore releases both.
ObjLibError CountedOpen(const ObjOpenParams*, size_t recordSize, ObjLibObject** object) {
    auto* opened =
        static_cast<CountedObject*>(UtilSafeCalloc0(1, sizeof(CountedObject) + recordSize));
    opened->backEnd = &countedBE;
    opened->record = reinterpret_cast<ObjLibHandleRecord*>(opened + 1);
    *reinterpret_cast<ObjLibObject**>(opened + 1) = opened;
    // Like an encrypted object, it keeps another one open.
    const ObjOpenParams inner = {.objectID = "/inner", .openFlags = OBJ_OPEN_NO_IO};
    // Opens a second object while the library is still in the middle of opening the first, so the
    // library has to bear being entered again from a back end. Closing does the same.
    ObjLib_Open(&inner, &opened->inner);
    openObjects++;
    *object = opened;
    return OBJLIB_SUCCESS;
}

ObjLibError CountedClose(ObjLibObject* object) {
    EXPECT_EQ(ObjLib_Close(&static_cast<CountedObject*>(object)->inner), OBJLIB_SUCCESS);
    openObjects--;
    free(object);
    return OBJLIB_SUCCESS;
}

// Only these calls are provided. The others stay null, and the library has to answer for them
// itself.
constexpr ObjLibBEInterface countedInterface = {
    .Open = CountedOpen,
    .Close = CountedClose,
    .GetOpenFlags = [](ObjLibObject*) { return 0U; },
    .PrepareSnapshot = [](ObjLibObject*, ObjSnapshotParams*, ObjExtParams*) -> ObjLibError {
        return OBJLIB_TOO_MANY_SNAPSHOTS;
    },
};
// The list ends with a null pointer. "vdisk" is a class that the library knows already, while
// "special" is new and gets a number on registration.
const char* const countedClasses[] = {"vdisk", "special", nullptr};
const ObjLibBE countedBE = {"counted", &countedInterface, nullptr, nullptr, countedClasses};

TEST_F(ObjLibTest, TheLastExitClosesWhatIsOpen) {
    ASSERT_TRUE(ObjLib_RegisterDynamicBE(&countedBE, nullptr));
    // The name is found regardless of case, and the first back end added at run time gets the
    // first number set aside for such types.
    EXPECT_EQ(ObjLib_Str2Type("COUNTED"), OBJ_TYPE_FIRST_PLUGIN);
    EXPECT_EQ(ObjLib_StringToObjClass("special"), 16U);
    EXPECT_FALSE(ObjLib_ObjClassValidForBackend(OBJ_CLASS_DIGEST, OBJ_TYPE_FIRST_PLUGIN));

    const ObjOpenParams open = {.objectID = "counted://x", .objClass = OBJ_CLASS_VDISK};
    ObjHandle handles[3];
    for (ObjHandle& handle : handles) {
        ASSERT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
    }
    // The back end has no function for syncing, which is reported as unsupported. Waiting without
    // one simply returns 0.
    EXPECT_EQ(ObjLib_Sync(handles[0]), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Wait(handles[0], 0, 0), 0U);
    // A start and an exit on another thread cancel out. The fixture's own start still counts, so
    // the three objects must stay open.
    std::thread([] { ObjLib_Init(), ObjLib_Exit(); }).join();
    EXPECT_EQ(openObjects, 3);
    // This is the last exit. It closes the three objects, and each of them closes its inner one
    // through the library while the exit is under way.
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    EXPECT_EQ(openObjects, 0);
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_NOT_INITED);
    EXPECT_EQ(ObjLib_Sync(handles[0]), OBJLIB_NOT_INITED);
    // The destructor of the fixture exits once more and needs a start to match.
    ObjLib_Init();
}

// Two threads look up names, classes, errors and lists without pause while 60 back ends are
// registered. The tables may grow during a lookup, and neither the readers nor the final numbers
// may suffer.
TEST_F(ObjLibTest, BackEndsComeWhileOthersWork) {
    constexpr int count = 60;
    std::atomic<bool> done = false;
    std::vector<std::thread> readers;
    for (int i = 0; i < 2; i++) {
        readers.emplace_back([&] {
            while (!done) {
                for (const char* name : {"brel", "new7", "new59"}) {
                    // The name may not be registered yet, so the answers depend on timing and are
                    // not checked. What counts is that the calls return.
                    const ObjType type = ObjLib_Str2Type(name);
                    ObjLib_ObjClassValidForBackend(OBJ_CLASS_VDISK, type);
                    ObjLib_IsCapabilitySupported(OBJ_TYPE_BREL, name);
                    ObjLib_Err2String(ObjLib_MakeBEError(name, 1));
                }
                ObjLib_StringToObjClass("class59");
                ObjBackendNames* names = nullptr;
                ObjLib_GetBackendNames(&names);
                ObjLib_FreeBackendNames(&names);
            }
        });
    }
    // The library gets pointers into these, so they are static and outlive the test. They have
    // their full size from the start, since growing would move the elements and leave those
    // pointers dangling.
    static std::vector<std::string> texts(2 * count);
    static std::vector<std::array<const char*, 2>> classes(count);
    static std::vector<ObjLibBE> backEnds(count, countedBE);
    for (int i = 0; i < count; i++) {
        // The sixth one takes the name of a back end that exists already.
        texts[2 * i] = i == 5 ? "brel" : "new" + std::to_string(i);
        texts[2 * i + 1] = "class" + std::to_string(i);
        classes[i] = {texts[2 * i + 1].c_str(), nullptr};
        backEnds[i].name = texts[2 * i].c_str();
        backEnds[i].classes = classes[i].data();
        EXPECT_TRUE(ObjLib_RegisterDynamicBE(&backEnds[i], nullptr));
    }
    done = true;
    for (std::thread& reader : readers) {
        reader.join();
    }
    // The back end named "brel" uses up no new type, so the last one is at 58 and not 59 after the
    // first. Its class was new all the same, so the classes run without a gap up to 16 + 59 = 75.
    EXPECT_EQ(ObjLib_Str2Type("new59"), OBJ_TYPE_FIRST_PLUGIN + count - 2);
    EXPECT_EQ(ObjLib_StringToObjClass("class59"), 16U + count - 1);
}

TEST_F(ObjLibTest, ASnapshotRefusedAtOnceFailsInItsCompletion) {
    ASSERT_TRUE(ObjLib_RegisterDynamicBE(&countedBE, nullptr));
    const ObjOpenParams open = {.objectID = "counted://x", .objClass = OBJ_CLASS_VDISK};
    ObjHandle handle;
    ASSERT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
    ObjExtParams destination = {};
    // The destination is of the same type as the source, so the request reaches the back end's own
    // function, which refuses it.
    destination.objType = OBJ_TYPE_FIRST_PLUGIN;
    ObjLibError seen = OBJLIB_SUCCESS;
    ObjSnapshotParams params = {};
    params.destination = &destination;
    params.clientData = &seen;
    params.completion = [](ObjSnapshotParams* done) {
        *static_cast<ObjLibError*>(done->clientData) = done->result;
    };
    // The back end refuses at once, yet the caller sees PENDING and learns the reason in the
    // completion, which has already run when this returns. So there is one place to handle a
    // failed snapshot.
    EXPECT_EQ(ObjLib_PrepareSnapshot(handle, &params), OBJLIB_PENDING);
    EXPECT_EQ(seen, OBJLIB_TOO_MANY_SNAPSHOTS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
}

TEST_F(ObjLibTest, SizesHaveLimits) {
    const std::string path = mFolder / "disk";
    uint64_t capacity;
    EXPECT_EQ(ObjLib_GetMaxSizeInfo(path.c_str(), nullptr, &capacity), OBJLIB_SUCCESS);
    EXPECT_GT(capacity, 0U);
    // However large the disk is, the answer stops at 62 TiB.
    EXPECT_LE(capacity, uint64_t{62} << 40);
    // Both results are optional one by one, but asking for neither is an error.
    EXPECT_EQ(ObjLib_GetMaxSizeInfo(path.c_str(), nullptr, nullptr), OBJLIB_INVALID);
    EXPECT_EQ(ObjLib_SupportsSize(path.c_str(), UINT64_MAX), OBJLIB_UNSUPPORTED);
    // A back end that says nothing about sizes takes 2 TiB.
    ASSERT_TRUE(ObjLib_RegisterDynamicBE(&countedBE, nullptr));
    EXPECT_EQ(ObjLib_SupportsSize("counted://x", uint64_t{2} << 40), OBJLIB_SUCCESS);
    // The limit itself is included: 2199023255552 bytes pass and one more doesn't.
    EXPECT_EQ(ObjLib_SupportsSize("counted://x", (uint64_t{2} << 40) + 1), OBJLIB_UNSUPPORTED);
}

// Queues 300 reads on a handle that is never closed and exits the library at once. The exit may
// return only when all completions have run and the data has arrived.
TEST_F(ObjLibTest, TheLastExitWaitsForRequests) {
    constexpr uint32_t count = 300;
    ASSERT_TRUE(HostRuntime_Start());
    ASSERT_TRUE(AIOGeneric_InitEx(4));
    ObjHandle first = Create("object");
    const std::vector<char> data(count * 4096, 'x');
    ASSERT_EQ(ObjLib_Pwrite(first, data.data(), data.size(), 0), OBJLIB_SUCCESS);
    // The file is written through a plain handle and then opened again, because the asynchronous
    // manager is chosen by name when an object is opened.
    ASSERT_EQ(ObjLib_Close(&first), OBJLIB_SUCCESS);

    const std::string path = mFolder / "object";
    const ObjOpenParams open = {.objectID = path.c_str(),
                                .openFlags = readWrite,
                                .openAction = FILEIO_OPEN,
                                .ioManager = "Generic",
                                .objClass = OBJ_CLASS_GENERIC};
    ObjHandle handle = 0;
    ASSERT_EQ(ObjLib_Open(&open, &handle), OBJLIB_SUCCESS);
    std::vector<char> back(data.size());
    // The buffers and entries are sized before the loop and stay in place, because reads may still
    // be under way when later ones are queued.
    std::vector<iovec> entries(count);
    // The completions may run on other threads, so the count is atomic. Only successful reads add
    // to it.
    std::atomic<uint32_t> good = 0;
    for (uint32_t i = 0; i < count; i++) {
        entries[i] = {back.data() + i * 4096, 4096};
        // The request lives for one turn of the loop only, possibly shorter than the read it
        // starts. The entry and the buffer it points to live on in the vectors.
        const ObjIORequest request = {.entries = &entries[i],
                                      .count = 1,
                                      .offset = i * 4096,
                                      .length = 4096,
                                      .completion =
                                          [](void* number, uint32_t, uint64_t, ObjLibError error) {
                                              *static_cast<std::atomic<uint32_t>*>(number) +=
                                                  error == OBJLIB_SUCCESS;
                                          },
                                      .clientData = &good};
        ASSERT_EQ(ObjLib_Queue(handle, &request), OBJLIB_QUEUED);
    }
    EXPECT_EQ(ObjLib_Exit(), OBJLIB_SUCCESS);
    // Nothing else waits for the reads, so a smaller number here would mean that the exit didn't.
    EXPECT_EQ(good, count);
    EXPECT_EQ(back, data);
    HostRuntime_Stop();
    ObjLib_Init();
}

}  // namespace
