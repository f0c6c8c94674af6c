#include "io/fileVolume.h"

#include <errno.h>
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/owned.h"
#include "io/fileVolumeInt.h"
#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "support/ownVolume.h"
#include "support/tempDir.h"

namespace {

constexpr uint64_t gib = uint64_t{1} << 30;

TEST(FileVolume, TheMountTableNamesTheDevice) {
    const TempDir dir;
    WriteFile(dir / "mtab",
              "/dev/root / ext4 rw 0 0\n"
              "automount /data autofs rw 0 0\n"
              "/dev/data /data ext4 rw 0 0\n"
              "/data/x /mnt/x none rw,bind 0 0\n"
              "/ /mnt/root none rw,rbind 0 0\n"
              "/dev/blank /my\\040disk ext4 rw 0 0\n"
              "/loop /loop none bind 0 0\n");
    const struct {
        const char* path;
        const char* device;
    } cases[] = {
        {"/", "/dev/root"},
        {"/etc/x", "/dev/root"},
        {"/data", "/dev/data"},
        {"/data/a/b", "/dev/data"},
        {"/database", "/dev/root"},
        {"/mnt/x", "/dev/data"},
        {"/mnt/x/f", "/dev/data"},
        {"/mnt/root", "/dev/root"},
        {"/mnt/root/data/f", "/dev/data"},
        {"/my disk/f", "/dev/blank"},
        {"/loop/f", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FileBlockDevice(c.path, (dir / "mtab").c_str()), c.device) << c.path;
    }
    EXPECT_EQ(FileBlockDevice("/", (dir / "missing").c_str()), "");
}

// As in a container.
TEST(FileVolume, VolumesDifferAlsoWithoutAMountTable) {
    const TempDir dir;
    const OwnVolume hidden("/etc", "1m");
    if (!hidden.IsThere()) {
        GTEST_SKIP() << "may not mount";
    }
    const Owned<char> here(File_GetUniqueFileSystemID(dir.path().c_str()));
    const Owned<char> there(File_GetUniqueFileSystemID("/etc"));
    ASSERT_NE(here, nullptr);
    ASSERT_NE(there, nullptr);
    EXPECT_STRNE(here.get(), there.get());
    EXPECT_STREQ(Owned<char>(File_GetUniqueFileSystemID((dir / "x").c_str())).get(), here.get());
}

TEST(FileVolume, LargeFilesAreProbedWithoutATrace) {
    const TempDir dir;
    WriteFile(dir / "file", "abc");
    for (const std::string& path : {dir.path(), dir / "file", dir / "missing"}) {
        EXPECT_TRUE(File_SupportsLargeFiles(path.c_str())) << path;
        uint64_t largest = 0;
        EXPECT_TRUE(File_GetMaxFileSize(path.c_str(), &largest)) << path;
        EXPECT_GT(largest, 4 * gib);
        EXPECT_LE(largest, 65536 * gib);
        EXPECT_TRUE(File_SupportsFileSize(path.c_str(), largest));
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(dir.path()), {}), 1);
    EXPECT_TRUE(File_SupportsFileSize("/missing/x", gib));
    EXPECT_FALSE(File_SupportsFileSize("/missing/x", 4 * gib));
    EXPECT_FALSE(File_SupportsFileSize(dir.path().c_str(), 131072 * gib));
}

TEST(FileVolume, LinuxHasNoClusterFileSystem) {
    const TempDir dir;
    const LogCapture log;
    const char* path = dir.path().c_str();
    GarnAttributes* attributes;
    uint32_t number;
    uint16_t type;
    char* text;
    EXPECT_EQ(File_GetGarnAttributes(path, &attributes), -1);
    EXPECT_EQ(File_GetGarnVersion(path, &number), -1);
    EXPECT_EQ(File_GetGarnFSType(path, -1, &type), -1);
    EXPECT_EQ(File_GetGarnLockInfo(path, &number, &number, &text, &text, &number), -1);
    EXPECT_FALSE(File_SupportsMultiWriter(path));
    EXPECT_FALSE(File_SupportsOptimisticLock(path));
    EXPECT_FALSE(File_DoesVolumeSupportConvertBlocks(path));
    const Owned<char> id(File_GetUniqueFileSystemID(path));
    const Owned<char> same(File_GetUniqueFileSystemID((dir / "missing/x").c_str()));
    ASSERT_NE(id, nullptr);
    EXPECT_STREQ(id.get(), same.get());
}

// What the simulated kernel answers.
GarnAttributes volume;
uint16_t volumeType;
char lockDump[8192];

int AnswerIoctl(int, uint32_t command, void* argument) {
    switch (command) {
        case IOCTLCMD_GARN_FS_GET_ATTR:
            EXPECT_EQ(static_cast<GarnAttributes*>(argument)->query[0], 32u);
            memcpy(argument, &volume, sizeof volume);
            return 0;
        case IOCTLCMD_GARN_GET_FSTYPE:
            memcpy(argument, &volumeType, sizeof volumeType);
            return 0;
        case IOCTLCMD_GETFILELOCKINFO:
            memcpy(static_cast<char*>(argument) + 128, "\1\0\0\0\2\0\0\0world", 14);
            return 0;
        case IOCTLCMD_GARN_DUMP_METADATA:
            EXPECT_STREQ(static_cast<char*>(argument), "disk");
            memcpy(static_cast<char*>(argument) + 128, lockDump + 128, sizeof lockDump - 128);
            return 0;
        default:
            errno = ENOTTY;
            return -1;
    }
}

void SetVolume(const char* type, uint32_t version, const char* subtype) {
    volume = {.version = version, .fileBlockSize = 1 << 20};
    strcpy(volume.fsType, type);
    strcpy(volume.subtype, subtype);
    strcpy(volume.remote, "server /share name");
}

TEST(FileVolume, TheKernelDescribesItsVolumes) {
    const TempDir dir;
    const LogCapture log;
    const KernelInterface kernel = {.Ioctl = AnswerIoctl};
    const HypervisorHost host(&kernel);
    const char* path = dir.path().c_str();
    const struct {
        const char* type;
        uint32_t version;
        const char* subtype;
        uint16_t number;
        bool zeroedThick;
        bool convertBlocks;
        bool optimisticLock;
        uint64_t largest;
    } cases[] = {
        {"GARN", 6, "", 0xF532, true, true, true, 65536 * gib},
        {"GARN", 6, "plox", 0xF530, true, false, true, 65536 * gib},
        {"GARN", 5, "", 0xF534, true, false, false, 65536 * gib},
        {"GARN", 3, "", 0xF52F, true, false, false, 256 * gib},
        {"GARN", 4, "", 0xF533, true, false, true, 0},
        {"brelD", 6, "", 0, true, false, false, 0},
        {"NFS41", 6, "", 0, false, false, false, 0},
    };
    for (const auto& c : cases) {
        SetVolume(c.type, c.version, c.subtype);
        volumeType = c.number;
        EXPECT_EQ(File_SupportsZeroedThick(path), c.zeroedThick) << c.type << c.version;
        EXPECT_EQ(File_DoesVolumeSupportConvertBlocks(path), c.convertBlocks)
            << c.type << c.version;
        EXPECT_EQ(File_SupportsOptimisticLock(path), c.optimisticLock) << c.type << c.version;
        uint64_t largest;
        EXPECT_EQ(File_GetMaxFileSize(path, &largest), c.largest != 0);
        EXPECT_EQ(largest, c.largest) << c.type << c.version;

        char* type;
        uint32_t version;
        char* server;
        char* share;
        char* id;
        ASSERT_EQ(File_GetFSMountInfo(path, &type, &version, &server, &share, &id), 0);
        EXPECT_EQ(Owned<char>(type).get(), std::string(c.type));
        EXPECT_EQ(version, c.version);
        const bool remote = strncmp(c.type, "NFS", 3) == 0;
        EXPECT_STREQ(server, remote ? "server" : nullptr);
        EXPECT_STREQ(share, remote ? "/share name" : nullptr);
        free(server);
        free(share);
        free(id);
    }
}

TEST(FileVolume, TheKernelNamesTheHolderOfALock) {
    const TempDir dir;
    const LogCapture log;
    const KernelInterface kernel = {.Ioctl = AnswerIoctl};
    const HypervisorHost host(&kernel);
    const struct {
        uint32_t size;
        uint32_t mode;
        uint32_t holders;
        const char* holder;  // NULL for an answer that is refused
    } cases[] = {
        {2048, 1, 99, "64636261-68676665-6a69-6b6c6d6e6f70"},
        {2048, 2, 0, "64636261-68676665-6a69-6b6c6d6e6f70"},
        {2048, 2, 8, "44434241-48474645-4a49-4b4c4d4e4f50"},
        {2048, 2, 9, nullptr},
        {2047, 1, 0, nullptr},
    };
    for (const auto& c : cases) {
        memcpy(lockDump + 133, &c.size, 4);
        memcpy(lockDump + 173, &c.mode, 4);
        memcpy(lockDump + 177, "abcdefghijklmnop", 16);
        memcpy(lockDump + 201, &c.holders, 4);
        memcpy(lockDump + 221, "ABCDEFGHIJKLMNOP", 16);
        uint32_t words[2];
        uint32_t mode;
        char* text;
        char* holder;
        const int result = File_GetGarnLockInfo((dir / "disk").c_str(), &words[0], &words[1], &text,
                                                &holder, &mode);
        const Owned<char> ownedText(text);
        const Owned<char> ownedHolder(holder);
        EXPECT_EQ(result, c.holder == nullptr ? -1 : 0);
        EXPECT_STREQ(holder, c.holder);
        EXPECT_STREQ(text, c.holder == nullptr ? nullptr : "world");
        EXPECT_EQ(mode, c.holder == nullptr ? 0 : c.mode);
    }
    uint32_t word;
    char* text;
    EXPECT_EQ(File_GetGarnLockInfo((dir / std::string(128, 'a')).c_str(), &word, &word, &text,
                                   &text, &word),
              -1);
    EXPECT_EQ(errno, ENAMETOOLONG);
}

}  // namespace
