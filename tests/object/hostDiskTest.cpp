#include "object/hostDisk.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <linux/fs.h>
#include <linux/hdreg.h>
#include <scsi/scsi.h>
#include <string.h>

#include <map>
#include <vector>

#include "base/util.h"
#include "object/hostDiskInt.h"
#include "object/objBackEnd.h"
#include "support/tempDir.h"

namespace {

// What the device answers; it has no others.
std::map<uint32_t, std::vector<char>> answers;
std::vector<char> firstSector;

template <typename Value>
void Answer(uint32_t command, const Value& value) {
    const char* bytes = reinterpret_cast<const char*>(&value);
    answers[command].assign(bytes, bytes + sizeof value);
}

extern const ObjLibBE deviceBE;

ObjLibError DeviceOpen(const ObjOpenParams*, size_t recordSize, ObjLibObject** object) {
    auto* device =
        static_cast<ObjLibObject*>(UtilSafeCalloc0(1, sizeof(ObjLibObject) + recordSize));
    device->backEnd = &deviceBE;
    device->record = reinterpret_cast<ObjLibHandleRecord*>(device + 1);
    *reinterpret_cast<ObjLibObject**>(device + 1) = device;
    *object = device;
    return OBJLIB_SUCCESS;
}

ObjLibError DeviceClose(ObjLibObject* object) {
    free(object);
    return OBJLIB_SUCCESS;
}

ObjLibError DeviceIoctl(ObjLibObject*, const ObjIoctlRequest* request) {
    const auto answer = answers.find(request->command);
    if (answer == answers.end()) {
        return ObjLib_MakeError(OBJLIB_ERRNO, ENOTTY);
    }
    memcpy(request->data, answer->second.data(), answer->second.size());
    return OBJLIB_SUCCESS;
}

ObjLibError DeviceQueue(ObjLibObject*, const ObjIORequest* request) {
    if (firstSector.empty() || request->write != 0 || request->offset != 0 ||
        request->length != firstSector.size()) {
        return OBJLIB_READ_EOF;
    }
    memcpy(request->entries[0].iov_base, firstSector.data(), firstSector.size());
    return OBJLIB_SUCCESS;
}

constexpr ObjLibBEInterface deviceInterface = {
    .Open = DeviceOpen,
    .Close = DeviceClose,
    .GetOpenFlags = [](ObjLibObject*) { return 1U; },
    .Queue = DeviceQueue,
    .Ioctl = DeviceIoctl,
};
const ObjLibBE deviceBE = {.name = "device", .interface = &deviceInterface};

class HostDiskTest : public testing::Test {
protected:
    HostDiskTest() {
        ObjLib_Init();
        EXPECT_TRUE(ObjLib_RegisterDynamicBE(&deviceBE, nullptr));
        const ObjOpenParams open = {.objectID = "device://disk", .openFlags = 1};
        EXPECT_EQ(ObjLib_Open(&open, &mHandle), OBJLIB_SUCCESS);
        answers.clear();
        firstSector.clear();
        Answer(BLKGETSIZE64, uint64_t{20971520} * 512);
    }
    ~HostDiskTest() override {
        ObjLib_Close(&mHandle);
        ObjLib_Exit();
    }

    // "IDE" or "SCSI" with the physical and the BIOS geometry.
    std::string Facts() {
        uint64_t capacity;
        uint32_t logical, physical;
        Geometry disk, bios;
        bool ide;
        EXPECT_EQ(
            HostDiskReadFacts(mHandle, "disk", &capacity, &logical, &physical, &disk, &bios, &ide),
            OBJLIB_SUCCESS);
        EXPECT_EQ(capacity, uint64_t{20971520} * 512);
        EXPECT_EQ(logical, 512U);
        EXPECT_EQ(physical, 512U);
        std::string text = ide ? "IDE" : "SCSI";
        for (const Geometry& geometry : {disk, bios}) {
            text += " " + std::to_string(geometry.cylinders) + "/" +
                    std::to_string(geometry.heads) + "/" + std::to_string(geometry.sectors);
        }
        return text;
    }

    ObjHandle mHandle = 0;
};

TEST_F(HostDiskTest, GeometriesComeFromWhatTheDeviceTells) {
    EXPECT_EQ(Facts(), "SCSI 1305/255/63 1305/255/63");

    uint16_t identity[256] = {};
    Answer(HDIO_GET_IDENTITY, identity);
    EXPECT_EQ(Facts(), "IDE 16383/16/63 1024/255/63");
    identity[1] = 5000;
    identity[3] = 15;
    identity[6] = 62;
    Answer(HDIO_GET_IDENTITY, identity);
    EXPECT_EQ(Facts(), "IDE 5000/15/62 1024/255/63");

    Answer(HDIO_GETGEO, hd_geometry{.heads = 100, .sectors = 50, .cylinders = 4194, .start = 0});
    EXPECT_EQ(Facts(), "IDE 5000/15/62 1024/100/50");
    Answer(SCSI_IOCTL_GET_IDLUN, uint64_t{0});
    EXPECT_EQ(Facts(), "SCSI 4194/100/50 4194/100/50");

    // The partition table has the first word: here one of 16 heads and 63 sectors.
    firstSector.assign(512, 0);
    const unsigned char slot[] = {0, 1, 1, 0, 7, 15, 63, 99, 63, 0, 0, 0, 0x81, 0x89, 1, 0};
    memcpy(&firstSector[446], slot, sizeof slot);
    firstSector[510] = 0x55;
    firstSector[511] = static_cast<char>(0xAA);
    EXPECT_EQ(Facts(), "SCSI 20805/16/63 20805/16/63");
}

TEST_F(HostDiskTest, TheCapacityMayComeInSectors) {
    answers.clear();
    uint64_t capacity;
    uint32_t logical, physical;
    EXPECT_EQ(HostDisk_GetDeviceCapacity(mHandle, &capacity, &logical, &physical),
              ObjLib_MakeError(OBJLIB_ERRNO, ENOTTY));
    Answer(BLKGETSIZE, uint64_t{0xFFFFFFFFFF});
    EXPECT_EQ(HostDisk_GetDeviceCapacity(mHandle, &capacity, &logical, &physical), OBJLIB_SUCCESS);
    EXPECT_EQ(capacity, uint64_t{0xFFFFFFFFFF} * 512);
}

TEST_F(HostDiskTest, OnlyBlockDevicesAreDisks) {
    const TempDir folder;
    WriteFile(folder / "file", "x");
    for (const std::string& path :
         {folder / "file", folder / "missing", std::string("/dev/null")}) {
        uint64_t capacity;
        uint32_t logical, physical;
        Geometry disk, bios;
        bool ide;
        EXPECT_FALSE(HostDisk_IsDisk(path.c_str()));
        EXPECT_EQ(HostDisk_GetDeviceFacts(path.c_str(), &capacity, &logical, &physical, &disk,
                                          &bios, &ide),
                  OBJLIB_INVALID_DEVICE);
    }
    char* path = nullptr;
    EXPECT_EQ(HostDisk_UniqueIDToDevicePath("id", &path), 0xB0004U);
    EXPECT_EQ(HostDisk_DevicePathToUniqueID("/dev/null"), nullptr);
}

}  // namespace
