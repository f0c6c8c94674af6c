// The object layer on virtual volumes, with a namespace to keep them in.
#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <thread>

#include "object/objLibVec.h"
#include "plox/ploxFixture.h"
#include "plox/ploxLibMetaCache.h"
#include "plox/ploxLibQueries.h"
#include "plox/ploxLibRecordsInt.h"
#include "support/ploxDevices.h"
#include "thread/poll.h"
#include "thread/vThread.h"
#include "thread/worker.h"

// While it lives, nobody has to wait for the array's long tasks: their ends are told by a poll
// loop.
class PloxLongTasks {
public:
    // The poll loop and the worker are ready before the asynchronous part of the object layer
    // starts, and the thread comes last, when everything it serves exists.
    PloxLongTasks() {
        Poll_InitDefault();
        EXPECT_TRUE(Worker_Init(VThread_CreateThreadDefault, VThread_DestroyThread, nullptr));
        EXPECT_TRUE(ObjLib_InitAsync());
        mLoop = std::thread([this] {
            while (!mIsEnding) {
                // The timeout brings the loop back to its flag even when no event comes. Without
                // it the destructor could wait for the thread forever.
                Poll_LoopTimeout(false, nullptr, 0, 10000);
            }
        });
    }
    // Goes backwards: the asynchronous part ends while the loop is still turning, because
    // outstanding tasks are told of their ends by that loop. The worker and the poll loop's own
    // state go after the thread has been joined.
    ~PloxLongTasks() {
        EXPECT_EQ(ObjLib_ExitAsync(), OBJLIB_SUCCESS);
        mIsEnding = true;
        mLoop.join();
        Worker_Exit();
        Poll_Exit();
    }
    // The thread holds a pointer to this object, so it can't be copied.
    PloxLongTasks(const PloxLongTasks&) = delete;
    PloxLongTasks& operator=(const PloxLongTasks&) = delete;

private:
    // Set by the destructor and read by the loop's thread, hence atomic.
    std::atomic<bool> mIsEnding = false;
    std::thread mLoop;
};

class PloxObjTest : public PloxTest {
protected:
    static constexpr uint32_t readWrite = 0x3;
    static constexpr uint32_t exclusive = 0x2000;

    PloxObjTest() : PloxTest(SimulatedKernel::Available() ? "/garn/array" : "") {}

    // Skipping leaves the function before anything is made, but the test framework still calls
    // TearDown. A null kernel is how TearDown and derived fixtures recognise this. Otherwise the
    // order counts: the devices need the kernel, and the library starts once the datastore is
    // there.
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "no right to mount";
        }
        kernel = std::make_unique<SimulatedKernel>();
        devices = std::make_unique<PloxDevices>(kernel.get(), daemon.folder());
        datastore = kernel->AddVolume(std::string("plox:") + container, "plox");
        ASSERT_TRUE(ObjLib_Init());
        nameSpace = AddNamespace("vm");
    }
    void TearDown() override {
        if (kernel != nullptr) {
            // Freed while the library that made them is still initialised.
            ObjLib_FreeExtParams(&params);
            ObjLib_Exit();
        }
    }

    // A folder that is called as the volume behind it; its path.
    std::string AddNamespace(const std::string& name) const {
        const std::string path = datastore + "/" + Create(name, 1, "Config");
        std::filesystem::create_directory(path);
        return path;
    }
    // With an empty volume this gives the part that all URIs of the container share. Its length is
    // used to cut an id out of a URI.
    static std::string Uri(const std::string& volume) {
        return std::string("plox://") + container + "/" + volume;
    }
    std::string Beside(const std::string& volume, const char* kind) const {
        return nameSpace + "/." + volume + kind;
    }
    // A volume that belongs to the namespace.
    std::string Add(const std::string& name, uint64_t sizeMB = 1) {
        const std::string id = Create(name, sizeMB);
        WriteFile(Beside(id, ".lck"), "");
        const OwnedDDB metadata(DDBCreate());
        DDBSet(metadata.get(), "ZDR_PloxNamespace", "%s", nameSpace.c_str());
        EXPECT_EQ(PloxLib_UpdatePloxMetadata(container, id.c_str(), metadata.get()),
                  PLOXLIB_SUCCESS);
        return id;
    }
    // Parameters for a new object of the namespace; freed by the next call.
    ObjExtParams* Params(ObjClass objClass, ObjAllocType allocType = OBJ_ALLOC_NONE,
                         const char* policy = nullptr) {
        ObjLib_FreeExtParams(&params);
        EXPECT_EQ(ObjLib_CreateExtParams((nameSpace + "/disk").c_str(), OBJ_TYPE_PLOX, objClass,
                                         allocType, policy, nullptr, &params),
                  OBJLIB_SUCCESS);
        return params;
    }
    // The volume's id, or "" after a failure.
    std::string Make(ObjExtParams* ext, uint64_t size, ObjLibError expected = OBJLIB_SUCCESS) {
        ObjCreateParams create = {.size = size, .extParams = ext};
        EXPECT_EQ(ObjLib_Create(&create), expected);
        const Owned<char> uri(create.objectID);
        return uri == nullptr ? "" : std::string(uri.get()).substr(Uri("").size());
    }
    // Counts the .info files, so that the data files in the same folder don't make a volume count
    // twice.
    size_t VolumeCount() const {
        size_t count = 0;
        for (const auto& entry :
             std::filesystem::directory_iterator(daemon.folder() + "/volumes")) {
            count += entry.path().extension() == ".info";
        }
        return count;
    }
    OwnedDDB MetadataOf(const std::string& volume) const {
        DDB* found = nullptr;
        PloxLib_GetPloxMetadata(container, volume.c_str(), &found);
        return OwnedDDB(found);
    }
    // Asks the daemon and not the cache; Cached is the counterpart. A missing key and an unknown
    // volume both give "", so a test can't tell them apart by this.
    std::string Metadata(const std::string& volume, const char* key) const {
        const OwnedDDB metadata = MetadataOf(volume);
        const Owned<char> value(DDBGet(metadata.get(), key));
        return value == nullptr ? "" : value.get();
    }
    static std::string PolicyOf(const std::string& volume) {
        char* policy = nullptr;
        EXPECT_EQ(ObjLib_GetPolicy(Uri(volume).c_str(), &policy), OBJLIB_SUCCESS);
        const Owned<char> owned(policy);
        return policy == nullptr ? "" : policy;
    }

    // The URI and the parameters live until the call returns. The defaults open a disk for reading
    // and writing with an exclusive lock, so a second user is kept out until the handle is closed.
    ObjLibError Open(const std::string& volume, ObjHandle* handle,
                     uint32_t flags = readWrite | exclusive, ObjClass objClass = OBJ_CLASS_VDISK,
                     const char* manager = nullptr) const {
        const std::string uri = Uri(volume);
        const ObjOpenParams open = {.objectID = uri.c_str(),
                                    .openFlags = flags,
                                    .ioManager = manager,
                                    .basePath = nameSpace.c_str(),
                                    .objClass = objClass};
        return ObjLib_Open(&open, handle);
    }
    static ObjLibError Errno(int number) {
        return ObjLib_MakeError(OBJLIB_ERRNO, static_cast<uint64_t>(number));
    }
    // Taking the requests also empties the daemon's record. A second call counts what came since,
    // and requests for other functions are lost with the first.
    size_t CountRequests(uint32_t function) const {
        size_t count = 0;
        for (const PloxdRequest& request : daemon.TakeRequests()) {
            count += request.function == function;
        }
        return count;
    }
    // What is cached of a volume; "" for a missing key.
    std::string Cached(const std::string& volume, const char* key) const {
        DDB* found = nullptr;
        PloxLibMetaCache_ReadData(volume.c_str(), nameSpace.c_str(), &found);
        const OwnedDDB cached(found);
        const Owned<char> value(DDBGet(found, key));
        return value == nullptr ? "" : value.get();
    }

    // Declared before the devices, which hold a pointer to it, so that they are destroyed first.
    std::unique_ptr<SimulatedKernel> kernel;
    std::unique_ptr<PloxDevices> devices;
    std::string datastore;
    std::string nameSpace;
    ObjExtParams* params = nullptr;
};
