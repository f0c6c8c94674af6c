#include "plox/ploxLibAbandoned.h"

#include <filesystem>
#include <memory>

#include "plox/ploxFixture.h"
#include "support/simulatedKernel.h"

namespace {

class PloxAbandonedTest : public PloxTest {
protected:
    PloxAbandonedTest() : PloxTest(SimulatedKernel::Available() ? "/garn/array" : "") {}

    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "no right to mount";
        }
        kernel = std::make_unique<SimulatedKernel>();
        std::filesystem::create_directories(kernel->AddVolume("data", "plox") + "/vm/disks");
        path = "/garn/volumes/data/vm/disks";
        list = "/garn/volumes/data/vm/.ploxObjList";
    }

    // The objects listed, with blanks between them.
    std::string List(const char* keyword) {
        FileIODescriptor file;
        EXPECT_TRUE(PloxLib_OpenObjectTrackingFile(&file, path.c_str(), false, false));
        uint32_t count;
        char** objects;
        PloxLib_GetAbandonedObjects(&file, path.c_str(), keyword, &count, &objects);
        PloxLib_CloseObjectTrackingFile(&file);
        std::string text;
        for (uint32_t i = 0; i < count; i++) {
            text += (i == 0 ? "" : " ") + std::string(objects[i]);
            free(objects[i]);
        }
        free(objects);
        return text;
    }
    void Remove(const std::vector<const char*>& objects, const char* keyword) {
        FileIODescriptor file;
        ASSERT_TRUE(PloxLib_OpenObjectTrackingFile(&file, path.c_str(), false, false));
        PloxLib_UntrackAbandonedObjects(&file, static_cast<uint32_t>(objects.size()),
                                        objects.data(), keyword);
        PloxLib_CloseObjectTrackingFile(&file);
    }

    std::unique_ptr<SimulatedKernel> kernel;
    std::string path;
    std::string list;
};

TEST_F(PloxAbandonedTest, NobodyForgetsAVolume) {
    PloxLib_TrackAbandonedObject(path.c_str(), "one");
    EXPECT_EQ(PloxLib_DeletePloxAsync(path.c_str(), "two"), PLOXLIB_SUCCESS);
    EXPECT_EQ(ReadFile(list), "Abandoned: one\nAsyncDelete: two\n");
    const std::vector<PloxdRequest> requests = daemon.TakeRequests();
    ASSERT_EQ(requests.size(), 2u);
    const auto scan =
        requests[1].As(ploxd__proto__queue_namespace_for_abandoned_scan_request__init);
    EXPECT_TRUE(scan->async_delete);
    EXPECT_STREQ(scan->plox, "two");

    EXPECT_EQ(List(nullptr), "one two");
    EXPECT_EQ(List("AsyncDelete"), "two");
    Remove({"one", "two"}, "AsyncDelete");
    EXPECT_EQ(List(nullptr), "one");
    Remove({"one"}, nullptr);
    EXPECT_FALSE(std::filesystem::exists(list));  // nor its temporary companion
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator("/garn/volumes/data/vm"), {}), 1);
}

TEST_F(PloxAbandonedTest, StrangeLinesStay) {
    WriteFile(list, "Abandoned:one\nAbandoned:   two\nnonsense\nOther: three\n");
    EXPECT_EQ(List(nullptr), "one two");
    EXPECT_TRUE(log.has("Unparseable line in tracking file"));
    Remove({"one", "three"}, nullptr);
    EXPECT_EQ(ReadFile(list), "Abandoned:   two\nnonsense\nOther: three\n");

    // A list that can't be read to its end is none, and nothing is removed from it.
    WriteFile(list, "Abandoned: one\n" + std::string(400, 'x') + "\n");
    EXPECT_EQ(List(nullptr), "");
    Remove({"one"}, nullptr);
    EXPECT_EQ(ReadFile(list).size(), 416u);
}

TEST_F(PloxAbandonedTest, OnlyNamespacesHaveLists) {
    for (const char* outside : {"/tmp", "/garn/volumes/data", "/garn/volumes/missing/vm"}) {
        EXPECT_EQ(PloxLib_ObjectTrackingFile(outside), nullptr) << outside;
    }
    PloxLib_TrackAbandonedObject("/tmp", "one");
    EXPECT_TRUE(log.has("Failed to open tracking file...leaking one"));
    EXPECT_EQ(daemon.TakeRequests().size(), 1u);
    EXPECT_EQ(PloxLib_DeletePloxAsync("/tmp", "one"), PLOXLIB_SYSTEM);
}

}  // namespace
