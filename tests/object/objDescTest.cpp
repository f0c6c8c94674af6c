// Objects in persistent memory, and the descriptors that stand for them.
#include "object/objDesc.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "base/owned.h"
#include "io/fileIO.h"
#include "object/objLibVec.h"
#include "platform/kernelCalls.h"
#include "support/simulatedKernel.h"
#include "thread/poll.h"
#include "thread/vThread.h"
#include "thread/worker.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
// An error keeps its kind in the low 16 bits and a detail, here an errno, above them. With ENOENT
// as 2 this is 0x20000 combined with the kind.
constexpr ObjLibError notFound = OBJLIB_ERRNO | ENOENT << 16;

// Gives a test a simulated kernel with one persistent-memory volume, and a running object library
// on top of it. The kernel must exist before the library starts and must outlast its exit.
class ObjDescTest : public testing::Test {
protected:
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "mounting isn't allowed here";
        }
        kernel = std::make_unique<SimulatedKernel>();
        volume = kernel->AddVolume("memory", "PMEM");
        path = volume + "/machine.vswp";
        ASSERT_TRUE(ObjLib_Init());
    }
    // This also runs after a skipped setup. The kernel is null then and the library was never
    // started, so there is nothing to end.
    void TearDown() override {
        if (kernel != nullptr) {
            ObjLib_Exit();
        }
    }

    ObjLibError Create() {
        return ObjDescLib_Create(path.c_str(), nullptr, OBJ_CLASS_SWAP, OBJ_ALLOC_ZEROED_THICK,
                                 8192);
    }
    // The pointer starts as null, so a failed call gives an empty string instead of reading an
    // unset pointer.
    std::string Uri() {
        char* text = nullptr;
        EXPECT_EQ(ObjDescLib_GetObjectURI(path.c_str(), &text), OBJLIB_SUCCESS);
        const Owned<char> uri(text);
        return uri != nullptr ? uri.get() : "";
    }
    void Write(const std::string& text) {
        std::ofstream(path) << text;
    }
    std::string Read() {
        std::ifstream file(path);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }
    // Counts whatever lies in the volume's folder, so lock files count as well as descriptors.
    size_t Files() {
        return std::distance(std::filesystem::directory_iterator(volume),
                             std::filesystem::directory_iterator());
    }

    std::unique_ptr<SimulatedKernel> kernel;
    std::string volume;
    std::string path;
};

// Follows one object through its life: creation, data, size, device, a change of its URI, and
// removal. The steps build on each other and share one descriptor file.
TEST_F(ObjDescTest, AnObjectLivesAndGoesWithItsDescriptor) {
    ASSERT_EQ(Create(), OBJLIB_SUCCESS);
    // The whole text is compared, so the spacing, the order of keys and the lock's path next to
    // the descriptor are fixed as the format on disk.
    EXPECT_EQ(Read(),
              "# Object DescriptorFile\nversion = \"1\"\n\nobjectID = \"pmem://object-1\"\n"
              "object.class = \"vmswap\"\n\nswapObj.lock = \"" +
                  path + ".lck\"\n");
    // A second creation must not replace the descriptor. The error names the file layer in its low
    // half and the reason above it.
    EXPECT_EQ(Create(), OBJLIB_FILEIO | FILEIO_EXISTS << 16);
    EXPECT_TRUE(std::filesystem::exists(path + ".lck"));

    alignas(4096) char data[4096] = "contents";
    ObjHandle handle = 0;
    ASSERT_EQ(ObjDescLib_Open(path.c_str(), readWrite, &handle), OBJLIB_SUCCESS);
    // The object has 8192 bytes, so this fills its second page and the one at offset 0 stays as
    // created.
    EXPECT_EQ(ObjLib_Pwrite(handle, data, sizeof data, 4096), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    // Closing the handle also removes the device under which the object was reached.
    EXPECT_TRUE(std::filesystem::is_empty("/garn/devices/PMemDisk"));
    ASSERT_EQ(ObjDescLib_Open(path.c_str(), readWrite, &handle), OBJLIB_SUCCESS);
    // Without this the old buffer would satisfy the comparison even if the read brought nothing.
    data[0] = '\0';
    EXPECT_EQ(ObjLib_Pread(handle, data, sizeof data, 4096), OBJLIB_SUCCESS);
    EXPECT_STREQ(data, "contents");
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);

    EXPECT_EQ(ObjDescLib_SetSize(path.c_str(), 16384), OBJLIB_SUCCESS);
    uint64_t size = 0;
    EXPECT_EQ(ObjDescLib_GetSize(path.c_str(), &size), OBJLIB_SUCCESS);
    EXPECT_EQ(size, 16384u);
    EXPECT_EQ(ObjDescLib_CheckAccessibility(path.c_str()), OBJLIB_SUCCESS);

    char* device = nullptr;
    DDB* keys = nullptr;
    EXPECT_EQ(ObjDescLib_CreateIODevice(path.c_str(), OBJ_CLASS_SWAP, &device, &keys),
              OBJLIB_SUCCESS);
    EXPECT_STREQ(Owned<char>(device).get(), "/garn/devices/PMemDisk/object-1");
    // The lock's path comes back as a key beside the device, so whoever uses the device learns of
    // the lock too. Both strings are the caller's to free.
    EXPECT_EQ(Owned<char>(DDBGet(keys, "swapObj.lock")).get(), path + ".lck");
    DDBDestroy(keys);
    EXPECT_EQ(ObjDescLib_DestroyIODevice(path.c_str()), OBJLIB_SUCCESS);

    EXPECT_EQ(ObjDescLib_SetObjectURI(path.c_str(), "pmem://other", true), OBJLIB_SUCCESS);
    EXPECT_EQ(Uri(), "pmem://other");
    // The URI has to name the real object again, because unlinking deletes the object that the
    // descriptor names, and the kernel's list must be empty afterwards.
    EXPECT_EQ(ObjDescLib_SetObjectURI(path.c_str(), "pmem://object-1", false), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjDescLib_Unlink(path.c_str(), false, nullptr), OBJLIB_SUCCESS);
    EXPECT_TRUE(kernel->objects.empty());
    EXPECT_EQ(Files(), 0u);
    EXPECT_EQ(ObjDescLib_Unlink(path.c_str(), false, nullptr), notFound);
    // The same missing file is an error for plain unlinking and a success here.
    EXPECT_EQ(ObjDescLib_UnlinkIfExists(path.c_str(), false, nullptr), OBJLIB_SUCCESS);
}

TEST_F(ObjDescTest, AFailedStepLeavesNothingBehind) {
    for (const uint32_t call : {SYSCALL_PMEM_CREATE, SYSCALL_PMEM_FINALIZE}) {
        // The hook is asked with the number of a system call; a nonzero answer becomes its failure
        // and 0 lets it through. So each round breaks one step of the creation.
        kernel->interfere = [&](uint32_t number) { return number == call ? 0xBAD0001u : 0; };
        EXPECT_NE(Create(), OBJLIB_SUCCESS);
        kernel->interfere = nullptr;
        EXPECT_EQ(Files(), call == SYSCALL_PMEM_FINALIZE ? 1u : 0u);  // the store's own lock file
        EXPECT_TRUE(kernel->objects.empty());
        // Clears the leftover file, so that the later creation and the final count start with an
        // empty folder.
        for (const auto& entry : std::filesystem::directory_iterator(volume)) {
            std::filesystem::remove(entry.path());
        }
    }
    // This volume is of another type, which can't hold such objects. The refusal must come without
    // leaving a descriptor or a lock.
    const std::string plain = kernel->AddVolume("plain", "GARN") + "/machine.vswp";
    EXPECT_EQ(ObjDescLib_Create(plain.c_str(), nullptr, OBJ_CLASS_SWAP, OBJ_ALLOC_THICK, 1),
              OBJLIB_UNSUPPORTED);
    EXPECT_FALSE(std::filesystem::exists(plain));
    EXPECT_FALSE(std::filesystem::exists(plain + ".lck"));

    // An object that can't be deleted keeps its descriptor, one that is gone doesn't.
    ASSERT_EQ(Create(), OBJLIB_SUCCESS);
    kernel->interfere = [](uint32_t number) {
        return number == SYSCALL_PMEM_REMOVE ? 0xBAD0001u : 0;
    };
    EXPECT_NE(ObjDescLib_Unlink(path.c_str(), false, nullptr), OBJLIB_SUCCESS);
    // The descriptor is still readable after the failed deletion. Removing it first would lose the
    // only name under which the object can be found.
    EXPECT_EQ(Uri(), "pmem://object-1");
    kernel->interfere = nullptr;
    kernel->objects.clear();
    EXPECT_EQ(ObjDescLib_Unlink(path.c_str(), false, nullptr), OBJLIB_SUCCESS);
    EXPECT_EQ(Files(), 0u);
}

TEST_F(ObjDescTest, ReadsWhatPeopleWrite) {
    struct Case {
        const char* text;
        const char* uri;  // NULL: refused
    };
    // The value alone has 8192 characters. The overlong line stands between two object ids, and
    // the first one must still be the answer.
    const std::string longLine =
        "objectID=\"pmem://a\"\nkey = \"" + std::string(8192, 'x') + "\"\nobjectID=\"pmem://b\"\n";
    // Comments, blank lines, tabs and text after a closing quote are accepted, and the first
    // objectID wins. A version may be missing or unquoted, but 2 is refused. An objectID must be
    // there and in quotes, and an empty value spoils the whole file even when the id was fine.
    const Case cases[] = {
        {"#c\n \t\nversion=1\nobjectID   =\t\"pmem://a\"\nobjectID=\"pmem://b\"\n", "pmem://a"},
        {"version = \"1\"\n\"a key\" = \"value\"\nobjectID = \"x\" rest\n", "x"},
        {longLine.c_str(), "pmem://a"},
        {"version = \"2\"\nobjectID = \"x\"\n", nullptr},
        {"version = \"1\"\n", nullptr},
        {"objectID = \"x\"\nkey = \"\"\n", nullptr},
        {"objectID = x\n", nullptr},
        {"", nullptr},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.text);
        Write(one.text);
        char* text = nullptr;
        const ObjLibError error = ObjDescLib_GetObjectURI(path.c_str(), &text);
        const Owned<char> uri(text);
        EXPECT_EQ(error, one.uri != nullptr ? OBJLIB_SUCCESS : OBJLIB_INVALID);
        // For a refused text both sides are null, which this comparison counts as equal.
        EXPECT_STREQ(uri.get(), one.uri);
    }
    // A lock is only ever a lock file.
    const std::string victim = volume + "/victim";
    std::ofstream(victim) << "data";
    // The descriptor names an ordinary file as its lock and an object that doesn't exist.
    // Unlinking still succeeds, but it must not delete a file merely because a descriptor points
    // to it.
    Write("objectID = \"pmem://gone\"\nobject.class=\"vmswap\"\nswapObj.lock = \"" + victim +
          "\"\n");
    EXPECT_EQ(ObjDescLib_Unlink(path.c_str(), true, nullptr), OBJLIB_SUCCESS);
    EXPECT_TRUE(std::filesystem::exists(victim));

    // A swap file may carry a number after its extension, even an empty one, but not a letter.
    // Case counts, so the name in capitals falls into class 5.
    constexpr std::pair<const char*, ObjClass> names[] = {
        {"a.vswp", 4}, {"a.vswp.12", 4}, {"a.vswp.", 4}, {"a.vswp.x", 5},
        {"A.VSWP", 5}, {"a.vmem", 6},    {"a.vmfd", 8},  {"a.psf", 9},
    };
    for (const auto& [name, objClass] : names) {
        EXPECT_EQ(ObjDescLib_PathToClass(name), objClass) << name;
    }
}

TEST_F(ObjDescTest, TheKernelMovesData) {
    const std::string folder = kernel->AddVolume("plain", "GARN");
    std::string contents(900000, '\0');
    // The value moves on about every 37 bytes, so neighbouring pages differ: page 0 starts with 0
    // and page 1 with 4096 * 7 >> 8 = 112. A page put in its neighbour's place is noticed.
    for (size_t i = 0; i < contents.size(); i++) {
        contents[i] = static_cast<char>(i * 7 >> 8);
    }
    std::ofstream(folder + "/from") << contents;
    std::ofstream(folder + "/to") << std::string(contents.size(), '-');
    ObjHandle handles[2];
    for (int i = 0; i < 2; i++) {
        const std::string name = folder + (i == 0 ? "/from" : "/to");
        const ObjOpenParams open = {
            .objectID = name.c_str(), .openFlags = readWrite, .objClass = OBJ_CLASS_GENERIC};
        ASSERT_EQ(ObjLib_Open(&open, &handles[i]), OBJLIB_SUCCESS);
    }
    std::vector<ObjMoveDataExtent> extents;
    // Each extent is source offset, length and target offset. The pages arrive in reverse: page 0
    // goes to offset 815104 and page 199 to 0.
    for (uint64_t i = 0; i < 200; i++) {  // in the order of their ends
        extents.push_back({i * 4096, 4096, (199 - i) * 4096});
    }
    // The callback is a plain function pointer, so its lambda can't capture and counts in a
    // static. That outlives the test, hence the reset.
    static int calls;
    calls = 0;
    ObjMoveProgress progress = {0, [](ObjMoveProgress*) { return ++calls < 5; }};
    EXPECT_EQ(
        ObjLib_MoveData(handles[0], handles[1], extents.data(), 200, 0, &progress, 0, 1 << 20),
        OBJLIB_SUCCESS);
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(progress.bytesMoved, 200u * 4096);
    std::ifstream file(folder + "/to");
    const std::string moved(std::istreambuf_iterator<char>(file), {});
    for (size_t i = 0; i < 200; i++) {
        ASSERT_EQ(moved.substr((199 - i) * 4096, 4096), contents.substr(i * 4096, 4096));
    }
    // The extents cover 819200 of the 900000 bytes, and the rest of the target must keep its
    // dashes.
    EXPECT_EQ(moved.substr(200 * 4096), std::string(contents.size() - 200 * 4096, '-'));

    const ObjMoveDataExtent one = {0, 800000, 0};
    // One transfer now moves at most 100000 bytes, so this extent needs several. The counter
    // stands at 2, so the callback agrees twice more and cancels at its next call.
    kernel->transferSize = 100000;
    EXPECT_EQ(ObjLib_MoveData(handles[0], handles[1], &one, 1, 0, &progress, 0, 0),
              OBJLIB_CANCELLED);
    // A transfer that reports success but moves nothing has to end as an I/O error, or the loop
    // would never finish.
    kernel->transferSize = 0;  // nothing would ever move
    EXPECT_EQ(ObjLib_MoveData(handles[0], handles[1], &one, 1, 0, nullptr, 0, 0),
              OBJLIB_ERRNO | EIO << 16);
    for (ObjHandle& handle : handles) {
        EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    }
}

TEST_F(ObjDescTest, ManyObjectsShareOneBackEnd) {
    const char* const mixed[] = {"/a/file", "plox://volume"};
    // The two ids belong to different back ends, which one hint can't serve. With a count of 1
    // only the file is looked at.
    EXPECT_EQ(ObjLib_PlatformHintBegin(mixed, 2, 1), OBJLIB_INVALID);
    EXPECT_EQ(ObjLib_PlatformHintBegin(mixed, 1, 1), OBJLIB_SUCCESS);
    ObjLibBatchResult* result = nullptr;
    EXPECT_EQ(ObjLib_GlidoraHintBegin(mixed, 1, "host", nullptr, &result), OBJLIB_UNSUPPORTED);

    const ObjLibError tolerated[] = {OBJLIB_UNSUPPORTED};
    ObjLib_InitBatchResult(&result, 2, OBJLIB_UNSUPPORTED);
    // The call as a whole succeeded, so the results of the two objects decide, and both carry the
    // tolerated error. The next result carries one that isn't in the list. Without results, the
    // error of the call itself is held against the list.
    EXPECT_TRUE(ObjLib_IsBatchResultSuccess(0, tolerated, 1, mixed, 2, result, "test"));
    ObjLib_InitBatchResult(&result, 2, OBJLIB_INVALID);
    EXPECT_FALSE(ObjLib_IsBatchResultSuccess(0, tolerated, 1, mixed, 2, result, "test"));
    EXPECT_TRUE(
        ObjLib_IsBatchResultSuccess(OBJLIB_UNSUPPORTED, tolerated, 1, mixed, 2, nullptr, "test"));

    void* context = nullptr;
    EXPECT_EQ(ObjLib_NotifySnapshotPrepare(&context), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_NotifySnapshot(context), OBJLIB_SUCCESS);
    ObjLib_NotifySnapshotDone(context);
    // Polling and workers are started before the asynchronous part that is tested here, and all
    // are ended in the opposite order.
    Poll_InitDefault();
    EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
    EXPECT_TRUE(ObjLib_InitAsync());
    EXPECT_EQ(ObjLib_ExitAsync(), OBJLIB_SUCCESS);
    Worker_Exit();
    Poll_Exit();
}

}  // namespace
