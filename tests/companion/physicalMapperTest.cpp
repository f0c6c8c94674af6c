// Where blocks lie: the host's service, the names of devices, and walks over disks and objects.
#include <cerrno>
#include <cstring>
#include <functional>

#include "base/owned.h"
#include "companion/diskId.h"
#include "companion/physicalMapper.h"
#include "platform/kernelCalls.h"
#include "support/brelStore.h"
#include "support/garnFixture.h"

namespace {

// Checks how storage is named and located, from single identifiers up to walks over whole disks.
// The first tests feed fixed arguments and hand-made SCSI pages to plain functions. The later ones
// start a mapper on a disk, an object or a file, step through it with Walk and compare the
// mappings as text, while the fixture's kernel or a test's own ioctl handler supplies the layout.
// A mapper is released before the object under it is closed.
TEST(BlkListTest, HandsRequestsOnToTheHostsService) {
    EXPECT_EQ(BlkList_GetSize(1), BLKLIST_NOT_INITIALIZED);
    EXPECT_STREQ(BlkList_Err2String(23), "Backend is not initialized");
    EXPECT_STREQ(BlkList_Err2String(28), "I/O Operation failed");
    EXPECT_STREQ(BlkList_Err2String(29), "Unknown error code");
    static constexpr BlkListFunction* echo = [](uint64_t a, uint64_t b, uint64_t c, uint64_t d,
                                                uint64_t e, uint64_t f) {
        // Makes each argument one decimal digit, so the result shows which argument landed in
        // which place. This reads well only for arguments below 10.
        return ((((a * 10 + b) * 10 + c) * 10 + d) * 10 + e) * 10 + f;
    };
    static constexpr BlkListFunction* other = [](uint64_t, uint64_t, uint64_t, uint64_t, uint64_t,
                                                 uint64_t) -> uint64_t { return 7; };
    // Only the functions expected to get echoed arguments have echo in their place; a call that
    // went to a wrong entry would mostly give 7.
    constexpr BlkListInterface service = {echo,  other, echo, echo,  other, other, other,
                                          other, other, echo, other, other, other};
    const BlkListInterface* before = blkListService;
    blkListService = &service;
    // The leading 9 isn't handed on, and places without an argument are filled with 0: 1, 2, 3, 4,
    // 0, 0.
    EXPECT_EQ(BlkList_ConnectToServer(9, 1, 2, 3, 4), 123400U);
    EXPECT_EQ(BlkList_Done(9, 1), 100000U);
    // The true arrives as 1 in the fourth place.
    EXPECT_EQ(BlkList_Init(1, 2, 3, true, 5, 6), 123156U);
    EXPECT_EQ(BlkList_PerformIO(1, 2, 3, 4, 5, 6), 123456U);
    EXPECT_EQ(BlkList_GetProperty(1, 2, 3), 7U);
    // The table lives on this test's stack, so the global pointer must be set back before the test
    // ends.
    blkListService = before;
}

// Takes over the string. The result is built before text is destroyed, so the characters are still
// there while they are copied.
std::string Text(char* made) {
    const Owned<char> text(made);
    return made != nullptr ? made : "(none)";
}

TEST(DiskIdTest, NamesDevices) {
    const uint8_t id[] = {0x60, 0x05, 0x08};
    const uint8_t high[] = {0xFF};
    EXPECT_EQ(Text(DiskId_MakeSCSIId(DISKID_NAA, 3, id, 7, nullptr)), "NAA:600508");
    // The legacy form adds the logical unit in five digits, which the plain form leaves out for
    // this type.
    EXPECT_EQ(Text(DiskId_MakeLegacySCSIId(DISKID_NAA, 3, id, 7, nullptr)), "NAA:600508/00007");
    EXPECT_EQ(Text(DiskId_MakeSCSIId(0x41, 1, high, 7, nullptr)), "UNKNOWN_41:ff/00007");
    EXPECT_EQ(Text(DiskId_MakeSCSIId(DISKID_NONE, 1, high, 7, nullptr)), "(none)");
    const auto* text = reinterpret_cast<const uint8_t*>("a disk");
    // The length of 40 goes beyond the literal, so the name has to end at its NUL.
    EXPECT_EQ(Text(DiskId_MakeSCSIId(DISKID_TEXT, 40, text, 1, nullptr)), "a disk/00001");
    const std::string zero = Text(DiskId_MakeZeroDeviceId(nullptr));
    EXPECT_EQ(zero, "<ZERO>/00000");
    EXPECT_TRUE(DiskId_IsZeroDeviceId(zero.c_str()));
    // A mere beginning of the zero name doesn't count.
    EXPECT_FALSE(DiskId_IsZeroDeviceId("<ZER"));
    // The first two groups are little-endian 32-bit numbers and the third a 16-bit one; the next
    // six bytes are printed in order. The GARN name stops after these 16 bytes. The LVID name also
    // prints the last four as a number without leading zeros, here ab.
    const uint8_t volume[20] = {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 4, 5, 6, 7, 8, 9, 0xAB, 0, 0, 0};
    EXPECT_EQ(Text(DiskId_MakeGarnId(volume, nullptr)), "GARN:00000001-00000002-0003-040506070809");
    EXPECT_EQ(Text(DiskId_MakeLVMId(volume, volume, nullptr)),
              "LVID:00000001-00000002-0003-040506070809/00000001-00000002-0003-040506070809/ab");
}

// What a SCSI disk says of itself.
struct ScsiDisk {
    // Lays the data out as SCSI does: the vendor in the eight inquiry bytes from 8, the product
    // from 16. Page 0 lists the pages the disk offers, with their count in byte 3 and the codes
    // from byte 4.
    explicit ScsiDisk(const std::string& vendor, const std::string& pages) {
        memcpy(inquiry + 8, vendor.data(), vendor.size());
        memcpy(inquiry + 16, "PRODUCT NAME", 12);
        page00[3] = static_cast<uint8_t>(pages.size());
        memcpy(page00 + 4, pages.data(), pages.size());
    }
    uint32_t Identify() {
        return DiskId_CreateDiskId("disk", inquiry, page00, page83, page80, id, &length);
    }
    // The length has to fit into byte 3, so size is at most 255. With the 4 header bytes that
    // fills the 259 bytes of the page.
    void SetSerial(size_t size) {
        page80[1] = 0x80;
        page80[3] = static_cast<uint8_t>(size);
        memset(page80 + 4, 's', size);
    }
    uint8_t inquiry[136] = {};
    uint8_t page00[259] = {};
    uint8_t page83[259] = {0, 0x83};
    uint8_t page80[259] = {};
    uint8_t id[diskIdSize] = {};
    uint32_t length = 0;
};

TEST(DiskIdTest, IdentifiesScsiDisks) {
    ScsiDisk named("MAKER   ", "\x80\x83");
    // Two designators, each with a 4-byte header whose last byte is the length: a vendor one
    // holding "xx", then an NAA one of 16 bytes, filled in below. The second has to be chosen
    // although it comes later.
    const uint8_t designators[] = {2, 1, 0, 2, 'x', 'x', 1, 3, 0, 16};
    memcpy(named.page83 + 4, designators, sizeof designators);
    memset(named.page83 + 4 + sizeof designators, 0x61, 16);
    named.page83[3] = sizeof designators + 16;
    EXPECT_EQ(named.Identify(), DISKID_NAA);
    // 16 bytes of the designator and the first 6 of the product name.
    EXPECT_EQ(named.length, 22);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(named.id)), std::string(16, 'a') + "PRODUC");
    EXPECT_TRUE(scsi_zandor_disk_id_equal(named.id, 22, named.id, 22));
    // A designator that says to be longer than its page.
    named.page83[3] = sizeof designators + 4;
    // The page now ends 4 bytes into a designator that claims 16, so it must not be used. Page
    // 0x80 is listed too, but is left all zero and offers no serial number.
    EXPECT_EQ(named.Identify(), DISKID_NONE);

    constexpr struct {
        const char* vendor;
        size_t serial;
        uint32_t length;
        size_t kept;
    } serials[] = {{"MAKER   ", 50, 44, 38}, {"MAKER   ", 10, 16, 10}, {"NVMe    ", 40, 44, 40}};
    for (const auto& c : serials) {
        SCOPED_TRACE(c.serial);
        ScsiDisk disk(c.vendor, "\x80");
        disk.SetSerial(c.serial);
        EXPECT_EQ(disk.Identify(), DISKID_SERIAL_NUM);
        EXPECT_EQ(disk.length, c.length);
        // Vendor and product have no small s, so this counts only what is left of the serial
        // number.
        EXPECT_EQ(std::count(disk.id, disk.id + diskIdSize, 's'), c.kept);
    }

    ScsiDisk nameless("MAKER   ", "");
    EXPECT_EQ(nameless.Identify(), DISKID_NONE);
    EXPECT_EQ(nameless.length, 1);
    // A disk without an identity doesn't even equal itself, so two nameless disks are never taken
    // for one.
    EXPECT_FALSE(scsi_zandor_disk_id_equal(nameless.id, 1, nameless.id, 1));

    EXPECT_EQ(scsi_zandor_filter_lun(named.inquiry), 0);
    // The top three bits are 3 and the lower five 0x1F, which is how SCSI says that there is no
    // device at this unit.
    named.inquiry[0] = 0x7F;
    EXPECT_EQ(scsi_zandor_filter_lun(named.inquiry), 1);
}

class PhysicalMapperTest : public GarnDiskTest {
protected:
    void SetUp() override {
        GarnDiskTest::SetUp();
        if (IsSkipped()) {
            return;
        }
        const std::string path = volume + "/disk.qld";
        DiskLibCreateParam param = Param(DISKLIB_CREATE_GARN, path, capacity);
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        disk = Open(path);
        ASSERT_NE(disk, nullptr);
    }
    // Closes the disk however the test ended. It is still null if SetUp skipped or failed before
    // opening it.
    ~PhysicalMapperTest() override {
        if (disk != nullptr) {
            EXPECT_DISK_OK(DiskLib_Close(disk));
        }
    }

    // Each mapping as "type name logical+length>physical".
    static std::string Walk(QlxMapperHandle* mapper) {
        std::string walk;
        const QlxMapping* mapping = nullptr;
        BlkListError error = BLKLIST_SUCCESS;
        // Goes on until the first result other than success and appends that as a number without a
        // newline. So the newlines count the mappings, and a walk that reaches the end finishes
        // with 20.
        while ((error = QlxMapper_NextMapping(mapper, &mapping)) == BLKLIST_SUCCESS) {
            walk += std::to_string(mapping->type) + " " + mapping->deviceId + " " +
                    std::to_string(mapping->logicalOffset) + "+" + std::to_string(mapping->length) +
                    ">" + std::to_string(mapping->physicalOffset) + "\n";
        }
        return walk + std::to_string(error);
    }

    static constexpr uint64_t capacity = 4096;  // 2 MiB
    DiskLibHandle disk = nullptr;
};

TEST_F(PhysicalMapperTest, ObjectsTellWhatTheyHold) {
    BrelStore store;
    // One MiB of data and one of zeros, the same size as the disk.
    const std::string id = store.Add(std::string(1 << 20, 'x') + std::string(1 << 20, '\0'));
    const ObjOpenParams open = {
        .objectID = id.c_str(), .openFlags = 1, .objClass = OBJ_CLASS_VDISK};
    ObjHandle object = 0;
    ASSERT_EQ(ObjLib_Open(&open, &object), OBJLIB_SUCCESS);
    const std::string held = "3 GARN:00000000-00000000-0000-000000000000 ";
    for (const bool tellsHoles : {false, true}) {
        QlxMapperHandle* mapper = nullptr;
        // With an object given, its layout is walked instead of the disk's own; the other test
        // passes 0 to get the disk.
        ASSERT_EQ(QlxMapper_StartDiskMapping(disk, object, tellsHoles, 0, &mapper),
                  BLKLIST_SUCCESS);
        // The zero half is either a hole of type 1 with an empty device name, hence the two
        // spaces, or a mapping of type 2 on the zero device.
        EXPECT_EQ(Walk(mapper), held + "0+1048576>0\n" + (tellsHoles ? "1 " : "2 <ZERO>/00000") +
                                    " 1048576+1048576>0\n20");
        // Offsets are in bytes, and 2 MiB is the first one past the end.
        EXPECT_EQ(QlxMapper_SetMapStart(mapper, 2 << 20), BLKLIST_OUT_OF_RANGE);
        // Going back is allowed after a walk has ended. This is the last byte of the data, so the
        // first mapping is 1 byte long.
        EXPECT_EQ(QlxMapper_SetMapStart(mapper, (1 << 20) - 1), BLKLIST_SUCCESS);
        // The 60 characters reach just to the end of the first mapping's line: 43 for the type and
        // name, 17 for the numbers. What follows isn't compared.
        EXPECT_EQ(Walk(mapper).substr(0, 60), (held + "1048575+1>1048575\n").substr(0, 60));
        QlxMapper_ReleaseMapping(mapper);
    }
    QlxMapperHandle* mapper = nullptr;
    ASSERT_EQ(QlxMapper_StartDiskMapping(disk, object, false, 65536, &mapper), BLKLIST_SUCCESS);
    const std::string walk = Walk(mapper);
    // The fourth argument limits the length of a mapping: 2 MiB in pieces of 64 KiB make 32.
    EXPECT_EQ(std::count(walk.begin(), walk.end(), '\n'), 32);
    QlxMapper_ReleaseMapping(mapper);
    ObjLib_Close(&object);
}

TEST_F(PhysicalMapperTest, TheKernelNamesDevices) {
    constexpr uint64_t piece = 512 << 10;
    std::vector<KernelPhysicalLayout> pieces(4);
    pieces[0].place = 1;
    // The second byte is the length of the identifier, whose three bytes follow and appear as
    // 600508 in the walk.
    memcpy(pieces[0].device, "\2\3\x60\x05\x08", 5);
    pieces[0].logicalUnit = 3;
    pieces[1].place = 3;
    pieces[2].place = 4;
    const auto volumesIoctl = kernel->deviceIoctl;
    // Captures by reference, so a later change to pieces alters what the next request is told.
    kernel->deviceIoctl = [&](const std::string& path, uint32_t command, void* argument) {
        if (command == IOCTLCMD_GARN_CHANGE_LAYOUT_1) {  // the result is what was asked for
            memcpy(static_cast<char*>(argument) + 17, static_cast<char*>(argument) + 8, 4);
            return 0;
        }
        if (command != IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT) {
            return volumesIoctl(path, command, argument);
        }
        auto* request = static_cast<KernelPhysicalLayout*>(argument);
        // Has to be read first, as the assignment below overwrites the whole request, offset
        // included.
        const uint64_t offset = request->offset;
        *request = pieces[offset / piece];
        request->physicalOffset = offset + 1000;
        // Reaches from the offset to the end of its piece: 524288 at offset 0, but 523288 at
        // offset 1000.
        request->length = piece - offset % piece;
        return 0;
    };
    QlxMapperHandle* mapper = nullptr;
    DiskLibInfo* info = nullptr;
    ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
    const uint32_t contentID = info->CID;
    DiskLib_FreeInfo(info);
    ASSERT_EQ(QlxMapper_StartDiskMapping(disk, 0, false, 0, &mapper), BLKLIST_SUCCESS);
    // Places 1, 3 and 4 become types 2, 3 and 4, with physical offsets 1000 above the logical
    // ones. The last piece has place 0 and turns into the zero device, whose physical offset is 0
    // whatever the kernel said.
    EXPECT_EQ(Walk(mapper),
              "2 NAA:600508/00003 0+524288>1000\n"
              "3 LVID:00000000-00000000-0000-000000000000/00000000-00000000-0000-000000000000/0 "
              "524288+524288>525288\n"
              "4  1048576+524288>1049576\n"
              "2 <ZERO>/00000 1572864+524288>0\n20");

    const QlxKeyValue* pairs = nullptr;
    const uint32_t count = QlxMapper_GetKeyValueList(mapper, &pairs);
    ASSERT_GT(count, 0);
    EXPECT_EQ(std::string(pairs[0].key).substr(0, 4), "ddb.");
    char text[9];
    snprintf(text, sizeof text, "%08x", contentID);
    // CID and KEYID stand behind the counted pairs, so a caller that stops at count doesn't see
    // them.
    EXPECT_STREQ(pairs[count].key, "CID");
    EXPECT_STREQ(pairs[count].value, text);
    EXPECT_STREQ(pairs[count + 1].key, "KEYID");

    EXPECT_EQ(QlxMapper_ChangeBlockLayout(mapper, 1, 5, 6, 0), 0);
    EXPECT_EQ(QlxMapper_ChangeBlockLayout(mapper, 2, 5, 6, 0), 1);
    EXPECT_EQ(QlxMapper_ChangeBlockLayout(mapper, 3, 5, 6, 0), 1);

    // An answer that makes no sense leaves the walk where it is.
    pieces[1].place = 5;
    const QlxMapping* mapping = nullptr;
    // Starts at 524288, the piece that was just given a place the mapper doesn't know.
    ASSERT_EQ(QlxMapper_SetMapStart(mapper, piece), BLKLIST_SUCCESS);
    EXPECT_EQ(QlxMapper_NextMapping(mapper, &mapping), BLKLIST_INVALID_DEVICE_ID);
    EXPECT_EQ(mapping, nullptr);
    pieces[1].place = 2;
    EXPECT_EQ(QlxMapper_NextMapping(mapper, &mapping), BLKLIST_SUCCESS);
    // The failed call didn't move on: the same piece comes once its answer makes sense.
    EXPECT_EQ(mapping->logicalOffset, piece);
    QlxMapper_ReleaseMapping(mapper);
}

TEST_F(PhysicalMapperTest, FilesAreMappedToo) {
    const std::string path = kernel->AddVolume("other", "GARN") + "/file";
    WriteFile(path, std::string(100000, 'x'));
    const ObjOpenParams open = {
        .objectID = path.c_str(), .openFlags = 1, .objClass = OBJ_CLASS_VDISK};
    ObjHandle object = 0;
    ASSERT_EQ(ObjLib_Open(&open, &object), OBJLIB_SUCCESS);
    QlxMapperHandle* mapper = nullptr;
    ASSERT_EQ(QlxMapper_StartFileMapping(object, true, 65536, &mapper), BLKLIST_SUCCESS);
    EXPECT_EQ(QlxMapper_GetSize(mapper), 100000);
    const std::string walk = Walk(mapper);
    // 100000 bytes in pieces of at most 65536 make two mappings, of 65536 and 34464 bytes.
    EXPECT_EQ(std::count(walk.begin(), walk.end(), '\n'), 2);
    const QlxKeyValue* pairs = nullptr;
    EXPECT_EQ(QlxMapper_GetKeyValueList(mapper, &pairs), 0);
    QlxMapper_ReleaseMapping(mapper);

    volumes->interfere = [](uint32_t) { return ENOTTY; };
    EXPECT_NE(QlxMapper_StartFileMapping(object, true, 0, &mapper), BLKLIST_SUCCESS);
    // The variable still held the released mapper, so a failed start has to set it to null itself.
    EXPECT_EQ(mapper, nullptr);
    ObjLib_Close(&object);
}

TEST_F(DiskTest, DisksOfOtherHostsHaveNoPhysicalLayout) {
    const std::string path = folder / "disk.qld";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 128);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    DiskLibHandle disk = Open(path);
    ASSERT_NE(disk, nullptr);
    QlxMapperHandle* mapper = nullptr;
    // A flat disk in an ordinary folder is refused at the start already, not at the first mapping.
    EXPECT_EQ(QlxMapper_StartDiskMapping(disk, 0, false, 0, &mapper), BLKLIST_NO_FILE_HANDLE);
    EXPECT_EQ(mapper, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
