// Disks and file servers behind plug-ins.
#include <sys/socket.h>
#include <sys/un.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "base/iov.h"
#include "base/owned.h"
#include "extent/diskPlugin.h"
#include "extent/nasPluginInt.h"
#include "net/quvError.h"
#include "support/diskFixture.h"
#include "support/simulatedKernel.h"

namespace {

constexpr char library[] = TEST_PLUGINS "/testDiskPlugin.so";
// In sectors. It has to agree with the size that the plug-in reports for its disks, which
// DisksAreReadAndWritten compares.
constexpr uint64_t capacity = 8192;

class DiskPluginTest : public DiskTest {};

TEST_F(DiskPluginTest, OnlyGoodRecordsAreRegistered) {
    EXPECT_EQ(DiskLib_PluginLoadFromPath(nullptr), DISKLIB_INVAL);
    EXPECT_EQ(DiskLib_PluginLoadFromPath("/no/plugin"), DISKLIB_INVAL);
    // These three names are there without any plug-in, so the expectation holds only while none is
    // registered.
    EXPECT_STREQ(DiskLib_TransportPluginGetList(), "file:nbdssl:nbd");
    // Text under a library's name can't be loaded. Next to a good library in the same directory it
    // must be passed over without failing the whole call.
    std::ofstream(folder / "broken.so") << "nothing";
    symlink(library, (folder / "good.so").c_str());
    // A directory may be given in place of a file. The link in it leads to the real library, whose
    // two names then join the end of the list.
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath((folder / ".").c_str()));
    EXPECT_STREQ(DiskLib_TransportPluginGetList(), "file:nbdssl:nbd:lazymem:mem");
    EXPECT_DISK_OK(DiskLib_PluginLoadFromPath(library));  // all its names are taken
    EXPECT_STREQ(DiskLib_TransportPluginGetList(), "file:nbdssl:nbd:lazymem:mem");
}

TEST_F(DiskPluginTest, DisksAreReadAndWritten) {
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(library));
    for (const std::string path : {"mem://rw", "lazymem://rw2"}) {
        SCOPED_TRACE(path);
        DiskModel model(capacity, 1);
        DiskLibHandle disk = Open(path);
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 100);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // Opened anew, so what is read here was kept by the plug-in across the close and not by
        // the first handle.
        disk = Open(path, OPEN_LOCK | OPEN_RDONLY);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->capacity, capacity);
        EXPECT_EQ(info->createType, DISKLIB_CREATE_PLUGIN);
        DiskLib_FreeInfo(info);
        ASSERT_DISK_OK(DiskLib_Close(disk));
        // The disk belongs to the plug-in; the library has no file of its own to delete.
        EXPECT_EQ(DiskLib_Unlink(path.c_str(), nullptr), DISKLIB_NOTSUPPORTED);
    }
    DiskLibHandle disk = nullptr;
    // The plug-in's own error code comes back wrapped, so callers can tell it from the library's
    // errors.
    EXPECT_EQ(DiskLib_Open("mem://missing", OPEN_LOCK, nullptr, &disk),
              DiskLib_MakeErrorFromPlugin(QUV_E_FILE_NOT_FOUND));
    // A scheme that no plug-in has claimed is reported like a missing file, while a name in the
    // form disk@server:port goes to NBD and brings back an NBD error.
    EXPECT_EQ(DiskLib_Open("unknown://disk", OPEN_LOCK, nullptr, &disk), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(DiskLib_Open("disk@server:902", OPEN_LOCK, nullptr, &disk),
              DiskLib_MakeErrorFromNBD(18));
    EXPECT_STREQ(DiskLib_Err2String(DiskLib_MakeErrorFromNBD(18)), "NBD_ERR_NOT_IMPLEMENTED");
}

TEST_F(DiskPluginTest, AnswersInAnyOrderServeScatteredRequests) {
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(library));
    const DiskLibHandle disk = Open("lazymem://scattered");
    ASSERT_NE(disk, nullptr);
    char data[2][512];
    memset(data[0], 'a', 512);
    memset(data[1], 'b', 512);
    // The order in memory is turned round on purpose: sector 8 gets the b's and sector 9 the a's.
    // Handling the buffers as one piece, or in the wrong order, would show when reading.
    struct iovec entries[] = {{data[1], 512}, {data[0], 512}};
    IOVector vector = {.startSector = 8,
                       .numSectors = 2,
                       .numBytes = 1024,
                       .numEntries = 2,
                       .read = false,
                       .entries = entries,
                       .ownedEntries = nullptr};
    ASSERT_DISK_OK(DiskLib_RWv(disk, &vector, nullptr, nullptr));
    // Filled with question marks so that a buffer left untouched is noticed. The vector mustn't
    // grow while requests are under way, since they write into its strings.
    std::vector<std::string> read(64, std::string(1024, '?'));
    // Atomic because the callback may run on another thread than the loop that waits below.
    std::atomic<int> left = 64;
    for (std::string& buffer : read) {
        EXPECT_EQ(DiskLib_Read(
                      disk, 8, 2, buffer.data(),
                      [](void* counter, DiskLibError error) {
                          EXPECT_DISK_OK(error);
                          --*static_cast<std::atomic<int>*>(counter);
                      },
                      &left),
                  DISKLIB_ASYNC);
    }
    // One wait needn't finish all 64 requests, so it is repeated until the last callback has run.
    // Closing before that would pull the disk away from under them.
    while (left != 0) {
        ASSERT_DISK_OK(DiskLib_Wait(disk));
    }
    EXPECT_EQ(read, std::vector<std::string>(64, std::string(512, 'b') + std::string(512, 'a')));
    // The vector still points at these entries. Its 512 + 100 = 612 bytes no longer match 2
    // sectors, and the refusal comes back as a plug-in error.
    entries[1].iov_len = 100;
    vector.numBytes = 612;
    EXPECT_EQ(DiskLib_RWv(disk, &vector, nullptr, nullptr),
              DiskLib_MakeErrorFromPlugin(QUV_E_DISK_INVAL));
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(DiskPluginTest, AChainMayStandOnAPluginsDisk) {
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(library));
    DiskModel model(capacity, 2);
    DiskLibHandle disk = Open("lazymem://base");
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 30);
    std::string path = folder / "child.qld";
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
    // The parameters are derived from the open parent. The type is set by hand, since the child is
    // an ordinary file and no plug-in disk.
    param.createType = DISKLIB_CREATE_MONOLITHIC_SPARSE;
    ASSERT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Only the child is named; the plug-in's disk below it is found through the child. The model
    // holds the writes to both, so reads must combine the two layers.
    disk = Open(path, OPEN_LOCK | OPEN_PARENT);
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 30);
    model.ExpectEqual(disk);
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(DiskPluginTest, ThePluginKeepsTheDatabase) {
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(library));
    DiskLibHandle disk = Open("lazymem://database");
    ASSERT_NE(disk, nullptr);
    // Takes the disk by reference, so after the reopening below it asks the new handle. An unknown
    // key is no error: the call succeeds with a null text, shown here as "none".
    const auto value = [&](const char* key) {
        char* text = nullptr;
        EXPECT_DISK_OK(DiskLib_DBGet(disk, key, &text));
        const Owned<char> owner(text);
        return std::string(text != nullptr ? text : "none");
    };
    EXPECT_EQ(value("owner"), "test");
    EXPECT_EQ(value("geometry.cylinders"), "16");
    EXPECT_EQ(value("adapterType"), "lsilogic");
    EXPECT_EQ(value("virtualHWVersion"), "7");
    EXPECT_EQ(value("unknown"), "none");
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "owner", "other"));
    EXPECT_DISK_OK(DiskLib_DBSet(disk, "new", "value"));
    ASSERT_DISK_OK(DiskLib_Close(disk));
    // Read-only and through a new handle, so both values must come from what the plug-in stored.
    disk = Open("lazymem://database", OPEN_LOCK | OPEN_RDONLY);
    ASSERT_NE(disk, nullptr);
    EXPECT_EQ(value("owner") + value("new"), "othervalue");
    ASSERT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(DiskPluginTest, FileServersDoTheWork) {
    EXPECT_EQ(DiskLibNasPluginClone("/etc/passwd", (folder / "copy").c_str(), 0, nullptr),
              DISKLIB_NOTSUPPORTED);  // no such server here
    if (!SimulatedKernel::Available()) {
        GTEST_SKIP() << "no rights to mount";
    }
    SimulatedKernel kernel;
    const std::string volume = kernel.AddVolume("share", "NFS41");
    ASSERT_DISK_OK(DiskLib_PluginLoadFromPath(library));
    std::ofstream(volume + "/source") << "contents";
    // Bits set beforehand show that the call adds its own bits and leaves the others alone.
    uint32_t flags = 0xF0;
    EXPECT_DISK_OK(DiskLibNasPluginGetNelkSupportStatus(volume.c_str(), &flags));
    EXPECT_EQ(flags, 0xF0u | NAS_SUPPORTS_CLONE | NAS_SUPPORTS_EXT_STATS);
    EXPECT_DISK_OK(DiskLibNasPluginClone((volume + "/source").c_str(), (volume + "/copy").c_str(),
                                         0, nullptr));
    std::stringstream copied;
    copied << std::ifstream(volume + "/copy").rdbuf();
    EXPECT_EQ(copied.str(), "contents");
    NasExtStats stats = {};
    EXPECT_DISK_OK(DiskLibNasPluginGetExtStats((volume + "/copy").c_str(), &stats));
    EXPECT_EQ(stats.allocatedBytes, 20u);
    // Reserving space isn't among the abilities reported above, so it is refused.
    EXPECT_EQ(DiskLibNasPluginReserveSpace((volume + "/copy").c_str(), 100, nullptr),
              DISKLIB_NOTSUPPORTED);
}

// Answers one connection with the given replies, and tells what it was asked.
std::string Serve(const std::vector<std::string>& replies, const std::function<void()>& request) {
    // The daemon's side of the talk runs in a thread while the request runs here. The request has
    // to connect once, or accept and with it the join would wait forever. The socket's name is
    // relative, so it appears in the current directory.
    const int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = "NELK_NASD_SOCKET"};
    // A name left over from an earlier call would make bind fail.
    unlink(address.sun_path);
    EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    // Listening starts before the thread and the request, so a connection made before accept is
    // queued and not refused.
    EXPECT_EQ(listen(listener, 1), 0);
    std::string asked;
    std::thread daemon([&] {
        const int client = accept(listener, nullptr, nullptr);
        char buffer[1000];
        asked.assign(buffer, static_cast<size_t>(recv(client, buffer, sizeof buffer, 0)));
        for (const std::string& reply : replies) {
            // The client may hang up early on a bad reply. Without the flag the signal for a
            // broken pipe would end the whole test program.
            send(client, reply.data(), reply.size(), MSG_NOSIGNAL);
            // The first byte is the low one of the type, on a little-endian machine. Type 11 is
            // progress, which the client answers before it reads on; the answer is added to what
            // was asked.
            if (reply[0] == 11) {
                asked.append(buffer, static_cast<size_t>(recv(client, buffer, sizeof buffer, 0)));
            }
        }
        // Ends the stream, so a client that waits for the rest of a short reply sees that nothing
        // more comes.
        close(client);
    });
    request();
    // The thread writes the string, so it has to end before the string is returned.
    daemon.join();
    close(listener);
    unlink(address.sun_path);
    return asked;
}

// A message is two 32-bit words, type and payload length, and then the payload. Progress with 16
// bytes of payload thus takes 24 bytes.
std::string Reply(uint32_t type, const std::string& payload) {
    const uint32_t header[] = {type, static_cast<uint32_t>(payload.size())};
    return std::string(reinterpret_cast<const char*>(header), sizeof header) + payload;
}

TEST_F(DiskPluginTest, TheDaemonIsAskedInItsOwnWords) {
    // Client and Serve use a relative socket name, so they meet in the test's own folder.
    ASSERT_EQ(chdir((folder / ".").c_str()), 0);
    uint32_t flags = 0;
    EXPECT_EQ(NasPluginIpcGetNelkSupportStatus("/tmp", &flags), QUV_E_NOT_SUPPORTED);  // nobody
    std::string asked =
        Serve({Reply(11, std::string(16, '\1')), Reply(99, "?"), Reply(12, std::string(4, '\0'))},
              [] { EXPECT_EQ(NasPluginIpcClone("/tmp", "/new", 9, nullptr), QUV_OK); });
    // The request, then the answer to the progress.
    ASSERT_EQ(asked.size(), 8u + 4 + 4 + 4 + 4 + 4 + 8 + 8 + 8);
    EXPECT_EQ(asked[4], 36);
    EXPECT_EQ(asked.substr(12, 4), "/tmp");
    // The length is given because the text holds zero bytes and would otherwise end at the first
    // one.
    EXPECT_EQ(asked.substr(asked.size() - 8), std::string("\5\0\0\0\1\0\0\0", 8));
    Serve({Reply(14, std::string("\5\0\0\0", 4))},
          [&] { EXPECT_EQ(NasPluginIpcGetNelkSupportStatus("/tmp", &flags), QUV_OK); });
    EXPECT_EQ(flags, 5u);
    // An empty payload, another type, a header cut off after two bytes (octal 14 is 12) and a
    // payload far too long. Each must end in a plain failure.
    for (const std::string& bad : {Reply(12, ""), Reply(13, "short"), std::string("\14\0", 2),
                                   Reply(12, std::string(100, '\0'))}) {
        Serve({bad}, [] { EXPECT_EQ(NasPluginIpcReserveSpace("/tmp", 100, nullptr), QUV_E_FAIL); });
    }
}

}  // namespace
