/*
 * Tests the file layer with real files: opening and locking, plain and vector transfers, sizes,
 * streams and the replacement of a file as a whole. OpenFile opens on construction, keeps the
 * result and closes on destruction if the descriptor is still valid, so a test may close it
 * earlier. Where the hypervisor's kernel is needed, a HypervisorHost installs a table of functions
 * for as long as it lives. Those functions can't capture anything and talk to the tests through
 * kernelLock and swapError. The size limit, the signal setting and the preferences belong to the
 * whole process, so limits and preferences are put back.
 */
#include "io/fileIO.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <numeric>
#include <string>
#include <vector>

#include "support/hypervisorHost.h"
#include "support/logCapture.h"
#include "support/tempDir.h"
#include "system/preference.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

// An open file that the test closes by going.
struct OpenFile : FileIODescriptor {
    explicit OpenFile(const std::string& path, uint32_t access = readWrite,
                      FileIOOpenAction action = FILEIO_OPEN_CREATE) {
        // Gives the descriptor a defined state, so that the destructor can rely on FileIO_IsValid
        // whatever becomes of the open.
        FileIO_Invalidate(this);
        result = FileIO_Open(this, path.c_str(), access, action);
    }
    ~OpenFile() {
        // Several tests close the file themselves, which makes the descriptor invalid. Closing
        // again could hit a number that has been given to another file.
        if (FileIO_IsValid(this)) {
            FileIO_Close(this);
        }
    }
    // Two copies would close the same descriptor.
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;

    FileIOResult result;
};

// A different byte at every place.
std::string Pattern(size_t size) {
    std::string text(size, '\0');
    for (size_t i = 0; i < size; i++) {
        // i * 31 alone repeats every 256 bytes. The second term breaks that: place 0 holds 0 and
        // place 256 holds 1, so data shifted by a whole block is noticed.
        text[i] = static_cast<char>(i * 31 + i / 251);
    }
    return text;
}

TEST(FileIO, ActionsDecideAboutExistingAndMissingFiles) {
    const struct {
        FileIOOpenAction action;
        bool exists;
        FileIOResult result;
        const char* contents;
    } cases[] = {
        {FILEIO_OPEN, true, FILEIO_SUCCESS, "old"},
        {FILEIO_OPEN, false, FILEIO_NOT_FOUND, ""},
        {FILEIO_OPEN_TRUNCATE, true, FILEIO_SUCCESS, ""},
        {FILEIO_OPEN_TRUNCATE, false, FILEIO_NOT_FOUND, ""},
        {FILEIO_OPEN_CREATE, true, FILEIO_SUCCESS, "old"},
        {FILEIO_OPEN_CREATE, false, FILEIO_SUCCESS, ""},
        {FILEIO_OPEN_CREATE_NEW, true, FILEIO_EXISTS, "old"},
        {FILEIO_OPEN_CREATE_NEW, false, FILEIO_SUCCESS, ""},
        {FILEIO_OPEN_REPLACE, true, FILEIO_SUCCESS, ""},
        {FILEIO_OPEN_REPLACE, false, FILEIO_SUCCESS, ""},
    };
    for (const auto& c : cases) {
        const TempDir dir;
        const std::string path = dir / "f";
        if (c.exists) {
            WriteFile(path, "old");
        }
        const OpenFile file(path, readWrite, c.action);
        EXPECT_EQ(file.result, c.result) << c.action << c.exists;
        // A descriptor is valid exactly when the open succeeded.
        EXPECT_EQ(FileIO_IsValid(&file), c.result == FILEIO_SUCCESS) << c.action << c.exists;
        // A missing file reads as empty here, so the check below tells it from an empty one.
        EXPECT_EQ(ReadFile(path), c.contents) << c.action << c.exists;
        EXPECT_EQ(access(path.c_str(), F_OK) == 0, c.result != FILEIO_NOT_FOUND);
    }
}

TEST(FileIO, AFailedOpenLeavesNothingBehind) {
    const TempDir dir;
    // The link's target doesn't exist. ELOOP in place of ENOENT therefore shows that the link
    // itself was refused and not followed.
    symlink("f", (dir / "link").c_str());
    const struct {
        std::string path;
        uint32_t access;
        FileIOResult result;
        int error;
    } cases[] = {
        {dir / std::string(300, 'x'), FILEIO_OPEN_ACCESS_READ, FILEIO_NAME_TOO_LONG, ENAMETOOLONG},
        {dir.path(), FILEIO_OPEN_ACCESS_WRITE, FILEIO_ERROR, EISDIR},
        {dir / "link", FILEIO_OPEN_ACCESS_NOFOLLOW, FILEIO_ERROR, ELOOP},
    };
    const LogCapture log;
    for (const auto& c : cases) {
        const OpenFile file(c.path, c.access, FILEIO_OPEN);
        EXPECT_EQ(file.result, c.result) << c.path;
        // errno must still be that of the failed open after the layer has logged and cleaned up.
        EXPECT_EQ(errno, c.error) << c.path;
        EXPECT_FALSE(FileIO_IsValid(&file));
        EXPECT_EQ(FileIO_Filename(&file), nullptr);
    }
    EXPECT_TRUE(log.has("FILE:open error on " + dir.path() + ": Is a directory\n"));
}

TEST(FileIO, ANamelessFileStaysUsable) {
    const TempDir dir;
    // The name is removed right after opening. The data stays reachable through the descriptor
    // until that is closed.
    OpenFile file(dir / "f", readWrite | FILEIO_OPEN_ACCESS_UNLINK);
    ASSERT_EQ(file.result, FILEIO_SUCCESS);
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));
    char back[4] = {};
    EXPECT_EQ(FileIO_Pwrite(&file, "data", 4, 0), FILEIO_SUCCESS);
    EXPECT_EQ(FileIO_Pread(&file, back, 4, 0), FILEIO_SUCCESS);
    EXPECT_EQ(std::string(back, 4), "data");
}

TEST(FileIO, AFailedCloseIsReportedAndStillEndsTheFile) {
    const TempDir dir;
    OpenFile file(dir / "f");
    // Closes the number behind the layer's back, so that its own close fails with EBADF.
    close(file.descriptor);
    EXPECT_EQ(FileIO_Close(&file), FILEIO_ERROR);
    EXPECT_EQ(errno, EBADF);
    // The descriptor is given up even after an error, which also keeps the destructor from closing
    // it again.
    EXPECT_FALSE(FileIO_IsValid(&file));

    OpenFile other(dir / "f");
    EXPECT_EQ(FileIO_CloseAndUnlink(&other), FILEIO_SUCCESS);
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));
}

TEST(FileIO, ALockLastsAsLongAsTheFileIsOpen) {
    const TempDir dir;
    constexpr uint32_t lockedRead = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_LOCK;
    const std::string lock = dir / "f.lck";
    // The temporary closes at the end of the statement. Since there is no file, the lock that was
    // taken for the open must be gone again, folder included.
    EXPECT_EQ(OpenFile(dir / "f", lockedRead, FILEIO_OPEN).result, FILEIO_NOT_FOUND);
    EXPECT_FALSE(std::filesystem::exists(lock));
    {
        const OpenFile writer(dir / "f", readWrite | FILEIO_OPEN_ACCESS_LOCK);
        ASSERT_EQ(writer.result, FILEIO_SUCCESS);
        const LogCapture log;
        const OpenFile reader(dir / "f", lockedRead);  // waits for 7 seconds
        EXPECT_EQ(reader.result, FILEIO_LOCK_FAILED);
        EXPECT_TRUE(log.has("FILE: FileIO_Lock on '" + (dir / "f") + "' failed: Lock timed out\n"));
        const std::filesystem::directory_iterator members(lock);
        // The lock is a folder with one member for each holder or waiter. The reader that gave up
        // must have removed its own, leaving that of the writer.
        EXPECT_EQ(std::distance(begin(members), end(members)), 1);
    }
    // The writer has gone with its block, so both readers get the lock, which they can share.
    const OpenFile first(dir / "f", lockedRead);
    OpenFile second(dir / "f", lockedRead);
    EXPECT_EQ(first.result, FILEIO_SUCCESS);
    EXPECT_EQ(second.result, FILEIO_SUCCESS);
    EXPECT_EQ(FileIO_CloseAndUnlink(&second), FILEIO_SUCCESS);
    // The second reader has deleted the file, but the first still holds its lock, so the lock's
    // folder must stay.
    EXPECT_TRUE(std::filesystem::exists(lock));
}

uint32_t kernelLock;

// Stands in for the kernel's open, which takes the lock as an argument of its own. It notes the
// value and opens the file in the ordinary way.
int RecordLock(const char* path, int flags, uint32_t lock, mode_t mode) {
    kernelLock = lock;
    return open(path, flags, mode);
}

TEST(FileIO, TheHypervisorKernelGrantsLocksWithTheFile) {
    const TempDir dir;
    const KernelInterface kernel = {.Open = RecordLock};
    const struct {
        // The plain and the mandatory lock ask for the same kernel lock. Together with the
        // mandatory flag the multiwriter flag decides, and with the shared flag added a third
        // value results.
        uint32_t access;
        uint32_t lock;
    } cases[] = {
        {FILEIO_OPEN_ACCESS_LOCK, 0x10000000},
        {FILEIO_OPEN_ACCESS_MANDATORY_LOCK, 0x10000000},
        {FILEIO_OPEN_ACCESS_MANDATORY_LOCK | FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK, 0x8000000},
        {FILEIO_OPEN_ACCESS_MULTIWRITER_LOCK | FILEIO_OPEN_ACCESS_SHARED_LOCK, 0x200000},
        {FILEIO_OPEN_ACCESS_OPTIMISTIC_LOCK, 0x400000},
    };
    for (const auto& c : cases) {
        // Lives for one turn of the loop, so the open after the loop runs on plain Linux again.
        const HypervisorHost host(&kernel);
        // Reset so that a value left by the case before can't pass for this one.
        kernelLock = 0;
        EXPECT_EQ(OpenFile(dir / "f", readWrite | c.access).result, FILEIO_SUCCESS);
        EXPECT_EQ(kernelLock, c.lock) << c.access;
    }
    kernelLock = 0;
    EXPECT_EQ(OpenFile(dir / "f", readWrite | FILEIO_OPEN_ACCESS_MANDATORY_LOCK).result,
              FILEIO_SUCCESS);
    EXPECT_EQ(kernelLock, 0U) << "there is no such kernel on Linux";
}

TEST(FileIO, ASettingDecidesAboutExistingOutputOfADevice) {
    ASSERT_TRUE(Preference_Init());
    // The answer is accepted with an underscore in front and a capital letter.
    Preference_SetFromString("answer.msg.port0.file.open=_Replace", true);
    Preference_SetFromString("answer.msg.port1.file.open=append", true);
    Preference_SetFromString("answer.msg.port2.file.open=cancel", true);
    const struct {
        const char* device;
        FileIOResult result;
        const char* contents;
    } cases[] = {
        {"port0", FILEIO_SUCCESS, ""},
        {"port1", FILEIO_SUCCESS, "old"},
        {"port2", FILEIO_CANCELLED, "old"},
        {"port3", FILEIO_SUCCESS, "old"},
    };
    const LogCapture log;
    for (const auto& c : cases) {
        const TempDir dir;
        WriteFile(dir / "f", "old");
        // Not prepared on purpose of any kind: even after a cancelled call FileIO_IsValid is
        // asked, so the call has to set the descriptor itself.
        FileIODescriptor file;
        // The action would fail on an existing file. The answer stored for the device decides
        // instead: replace empties the file, append keeps it, cancel gives up.
        EXPECT_EQ(FileIO_CreateDeviceFileNoPrompt(&file, (dir / "f").c_str(), readWrite,
                                                  FILEIO_OPEN_CREATE_NEW, 0600, c.device),
                  c.result);
        EXPECT_EQ(ReadFile(dir / "f"), c.contents) << c.device;
        if (FileIO_IsValid(&file)) {
            FileIO_Close(&file);
        }
    }
    // Without an answer the output is appended, and the log tells which setting would replace the
    // file.
    EXPECT_TRUE(log.has("Use answer.msg.port3.file.open=\"replace\" to replace file instead."));
    Preference_Exit();
}

TEST(FileIO, TextsOfResults) {
    // This text still carries the message id in front for translation; FileIO_ErrorEnglish returns
    // it without.
    EXPECT_STREQ(FileIO_MsgError(FILEIO_LOCK_FAILED),
                 "@&!*@*@(msg.fileio.lock)Failed to lock the file");
    EXPECT_STREQ(FileIO_ErrorEnglish(FILEIO_LOCK_FAILED), "Failed to lock the file");
    const LogCapture log;
    // A code outside the table gives a fixed text and a log entry, not an access behind the
    // table's end.
    EXPECT_STREQ(FileIO_ErrorEnglish(static_cast<FileIOResult>(77)), "Unknown error");
    EXPECT_TRUE(log.has("FileIO_MsgError: bad code 77\n"));
}

// Writes and reads one pattern through vectors of many shapes: small entries travel through one
// buffer, others in one call, more than the system takes at once in several.
TEST(FileIO, VectorsMoveEveryByteToItsPlace) {
    // Linux takes at most 1024 entries in one call, so the last two shapes need several. 17000 /
    // 3000 is a whole number division, which makes 3000 entries of 5 bytes.
    const std::vector<size_t> shapes[] = {
        {4096},
        {512, 512, 512, 512, 512},
        {512, 512, 512, 512, 512, 512},
        {0, 1, 0, 0, 70000, 3, 0},
        {20000, 20000, 20000, 20000, 20000, 20000},
        std::vector<size_t>(3000, 17000 / 3000),
        std::vector<size_t>(1500, 20000),
    };
    const TempDir dir;
    for (const auto& shape : shapes) {
        const size_t total = std::accumulate(shape.begin(), shape.end(), size_t{0});
        std::string written = Pattern(total);
        for (const bool positioned : {false, true}) {
            SCOPED_TRACE(testing::Message() << shape.size() << " entries, " << positioned);
            std::string read(total, '\0');
            std::vector<iovec> from;
            std::vector<iovec> to;
            size_t at = 0;
            for (const size_t length : shape) {
                // For an empty entry at the very end, at equals the size; a std::string allows
                // that index.
                from.push_back({&written[at], length});
                to.push_back({&read[at], length});
                at += length;
            }
            const int count = static_cast<int>(shape.size());
            const OpenFile file(dir / "f", readWrite, FILEIO_OPEN_REPLACE);
            size_t done = 0;
            // The positioned calls start at 100 and leave a hole before it, so an offset that was
            // ignored on one side only would show.
            EXPECT_EQ(positioned ? FileIO_Pwritev(&file, from.data(), count, 100, total, &done)
                                 : FileIO_Writev(&file, from.data(), count, total, &done),
                      FILEIO_SUCCESS);
            EXPECT_EQ(done, total);
            // The sequential calls share one file position, which stands behind the data after
            // writing.
            FileIO_Seek(&file, 0, SEEK_SET);
            EXPECT_EQ(positioned ? FileIO_Preadv(&file, to.data(), count, 100, total, &done)
                                 : FileIO_Readv(&file, to.data(), count, total, &done),
                      FILEIO_SUCCESS);
            EXPECT_EQ(done, total);
            EXPECT_TRUE(read == written);
        }
    }
}

TEST(FileIO, ReadsEndWithTheFile) {
    const TempDir dir;
    const std::string contents = Pattern(5000);
    WriteFile(dir / "f", contents);
    const OpenFile file(dir / "f");
    // Ends within an entry, between two entries, and before it has begun; through one buffer too.
    const struct {
        uint64_t offset;
        size_t entry;
        int count;
        size_t done;
    } cases[] = {{4000, 4096, 1, 1000}, {4000, 500, 4, 1000},  {4000, 300, 5, 1000},
                 {5000, 100, 2, 0},     {4000, 300, 10, 1000}, {9000, 100, 10, 0}};
    // With 300 bytes to an entry, the 1000 bytes left at 4000 fill three entries and 100 bytes of
    // the fourth.
    for (const auto& c : cases) {
        for (const bool positioned : {false, true}) {
            SCOPED_TRACE(testing::Message() << c.offset << " " << c.entry << " " << positioned);
            const size_t total = c.entry * c.count;
            std::string read(total, '\0');
            std::vector<iovec> entries;
            for (int i = 0; i < c.count; i++) {
                entries.push_back({&read[i * c.entry], c.entry});
            }
            // Starts at a value that no case expects, so a count that isn't set is noticed, above
            // all where 0 is right.
            size_t done = 99;
            FileIO_Seek(&file, static_cast<int64_t>(c.offset), SEEK_SET);
            EXPECT_EQ(positioned
                          ? FileIO_Preadv(&file, entries.data(), c.count, c.offset, total, &done)
                          : FileIO_Readv(&file, entries.data(), c.count, total, &done),
                      FILEIO_END_OF_FILE);
            EXPECT_EQ(done, c.done);
            // The offset is capped because substr throws behind the end; at 5000 it gives an empty
            // text.
            EXPECT_EQ(read.substr(0, done), contents.substr(std::min<size_t>(5000, c.offset)));
        }
    }
    char byte;
    size_t done = 99;
    FileIO_Seek(&file, 0, SEEK_END);
    EXPECT_EQ(FileIO_Read(&file, &byte, 1, &done), FILEIO_END_OF_FILE);
    EXPECT_EQ(done, 0U);
}

// A limit on the size of files stands for a full disk: both cut a write short.
TEST(FileIO, WritesThatAreCutShortFail) {
    const TempDir dir;
    const OpenFile file(dir / "f");
    // Keeps the signal for an exceeded limit from ending the process, so the write returns an
    // error.
    signal(SIGXFSZ, SIG_IGN);
    // The hard limit stays open, so that the soft one can be raised again in this process.
    const rlimit limit = {1000, RLIM_INFINITY};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    std::string data = Pattern(1200);
    const iovec entries[] = {{&data[0], 600}, {&data[600], 600}};
    size_t done = 0;
    // Takes the first entry and 400 bytes of the second. The short count by itself is reported as
    // a lack of space.
    const FileIOResult vector = FileIO_Pwritev(&file, entries, 2, 0, 1200, &done);
    size_t sequentialDone = 0;
    // Starts at 0 too, since the positioned write hasn't moved the file position. It reports the
    // error for a file that is too large, after the same 1000 bytes.
    const FileIOResult sequential = FileIO_Write(&file, data.data(), 1200, &sequentialDone);
    const rlimit none = {RLIM_INFINITY, RLIM_INFINITY};
    // Lifted before the results are checked, because the limit would also hit files that the test
    // framework writes.
    setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_EQ(vector, FILEIO_NO_SPACE);
    EXPECT_EQ(done, 1000U);
    EXPECT_EQ(sequential, FILEIO_FILE_TOO_LARGE);
    EXPECT_EQ(sequentialDone, 1000U);

    FileIODescriptor full = FileIO_CreateFDPosix(open("/dev/full", O_WRONLY), O_WRONLY);
    EXPECT_EQ(FileIO_Write(&full, "x", 1, nullptr), FILEIO_NO_SPACE);
    FileIO_Close(&full);
}

// The system cuts a call off 4095 bytes before the largest request.
TEST(FileIO, TheLargestRequestIsWrittenToItsEnd) {
    // Two entries of 2^30 and 2^30 - 1 bytes make 2^31 - 1, while one call moves at most 2^31 -
    // 4096. The last 4095 bytes need another call.
    constexpr size_t half = size_t{1} << 30;
    void* zeros =
        mmap(nullptr, half, PROT_READ, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(zeros, MAP_FAILED);
    const iovec entries[] = {{zeros, half}, {zeros, half - 1}};
    FileIODescriptor sink = FileIO_CreateFDPosix(open("/dev/null", O_WRONLY), O_WRONLY);
    for (const bool positioned : {false, true}) {
        size_t done = 0;
        EXPECT_EQ(positioned ? FileIO_Pwritev(&sink, entries, 2, 0, 2 * half - 1, &done)
                             : FileIO_Writev(&sink, entries, 2, 2 * half - 1, &done),
                  FILEIO_SUCCESS);
        EXPECT_EQ(done, 2 * half - 1);
    }
    FileIO_Close(&sink);
    munmap(zeros, half);
}

// The kernel refuses unaligned entries of an unbuffered file; together they are aligned.
TEST(FileIO, UnalignedEntriesReachAnUnbufferedFile) {
    const TempDir dir;
    const OpenFile file(dir / "f", readWrite | FILEIO_OPEN_ACCESS_UNBUFFERED);
    if (file.result != FILEIO_SUCCESS) {
        GTEST_SKIP() << "no unbuffered files in " << dir.path();
    }
    std::string written = Pattern(8192);
    std::string read(8192, '\0');
    // 100 + 8092 and 5001 + 3191 both make 8192, a whole number of blocks, and the offset 4096
    // fits as well.
    const iovec from[] = {{&written[0], 100}, {&written[100], 8092}};
    const iovec to[] = {{&read[0], 5001}, {&read[5001], 3191}};
    EXPECT_EQ(FileIO_Pwritev(&file, from, 2, 4096, 8192, nullptr), FILEIO_SUCCESS);
    EXPECT_EQ(FileIO_Preadv(&file, to, 2, 4096, 8192, nullptr), FILEIO_SUCCESS);
    EXPECT_TRUE(read == written);
}

TEST(FileIO, SpaceIsReservedWithoutChangingTheLength) {
    const TempDir dir;
    const OpenFile file(dir / "f");
    // Asking for nothing on an empty file succeeds.
    EXPECT_TRUE(FileIO_SetAllocSize(&file, 0));
    // A hole at the start, and as much space taken behind it as is asked for.
    ASSERT_EQ(FileIO_Pwrite(&file, Pattern(65536).data(), 65536, 1 << 20), FILEIO_SUCCESS);
    // A file system may put off choosing blocks until data is written out, so the allocated size
    // is settled first.
    ASSERT_EQ(FileIO_Sync(&file), FILEIO_SUCCESS);
    uint64_t before = 0;
    ASSERT_EQ(FileIO_GetAllocSize(&file, nullptr, &before), FILEIO_SUCCESS);
    EXPECT_TRUE(FileIO_SetAllocSize(&file, before));
    uint64_t size = 0;
    uint64_t after = 0;
    ASSERT_EQ(FileIO_GetAllocSizeByPath((dir / "f").c_str(), &size, &after), FILEIO_SUCCESS);
    // The hole takes no space and isn't filled by the reservation. With 65536 bytes allocated
    // before, at least 131072 are afterwards.
    EXPECT_GE(after, 2 * before);
    EXPECT_EQ(size, (1U << 20) + 65536);
    // The request is measured against the space already taken and not against the length. 4096 is
    // less than that space, and space isn't given back, so the call fails.
    EXPECT_FALSE(FileIO_SetAllocSize(&file, 4096));
    EXPECT_EQ(errno, EINVAL);
}

// Answers the question for the largest file size with 1000 and writes it through the untyped
// argument.
int AnswerMaximumFileSize(int, uint32_t command, void* argument) {
    EXPECT_EQ(command, IOCTLCMD_GARN_GET_MAX_FILE_SIZE);
    const uint64_t maximum = 1000;
    memcpy(argument, &maximum, sizeof maximum);
    return 0;
}

TEST(FileIO, SupportedFileSizes) {
    const TempDir dir;
    const OpenFile file(dir / "f");
    FileIO_Seek(&file, 7, SEEK_SET);
    EXPECT_TRUE(FileIO_SupportsFileSize(&file, uint64_t{1} << 32));
    // 2^63 is one more than a signed 64-bit offset can hold.
    EXPECT_FALSE(FileIO_SupportsFileSize(&file, uint64_t{1} << 63));
    // Whatever the check does to find the answer, the file position has to be the same afterwards.
    EXPECT_EQ(FileIO_Seek(&file, 0, SEEK_CUR), 7);

    const KernelInterface kernel = {.Ioctl = AnswerMaximumFileSize};
    const HypervisorHost host(&kernel);
    // With the hypervisor's kernel the limit comes from its answer, and the limit itself is still
    // allowed.
    EXPECT_TRUE(FileIO_SupportsFileSize(&file, 1000));
    EXPECT_FALSE(FileIO_SupportsFileSize(&file, 1001));
}

TEST(FileIO, AStreamLeavesTheFileOpen) {
    const TempDir dir;
    const OpenFile file(dir / "f", FILEIO_OPEN_ACCESS_WRITE);
    FILE* stream = FileIO_DescriptorToStream(&file, true);
    ASSERT_NE(stream, nullptr);
    fputs("text", stream);
    // The stream gets the access of the file, so one opened for writing can't be read.
    EXPECT_EQ(fgetc(stream), EOF);
    // Closing flushes the text but ends just the stream's own descriptor. The two share one file
    // position, which is why the file stands at 4 below.
    EXPECT_EQ(fclose(stream), 0);
    EXPECT_EQ(FileIO_GetSize(&file), 4);
    EXPECT_EQ(FileIO_Seek(&file, 0, SEEK_CUR), 4);
}

TEST(FileIO, AccessByPath) {
    const TempDir dir;
    WriteFile(dir / "f", "");
    EXPECT_EQ(FileIO_Access((dir / "f").c_str(), FILEIO_ACCESS_EXISTS), FILEIO_SUCCESS);
    // The file has no execute permission for anybody, so this fails for root too.
    EXPECT_EQ(FileIO_Access((dir / "f").c_str(), FILEIO_ACCESS_EXECUTE), FILEIO_ERROR);
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(FileIO_Access((dir / "g").c_str(), FILEIO_ACCESS_EXISTS), FILEIO_ERROR);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(FileIO_Access(nullptr, 0), FILEIO_ERROR);
    EXPECT_EQ(errno, EFAULT);
}

// --- Replacing a file as a whole

TEST(FileIO, AnUpdateReplacesTheFileBehindALink) {
    const TempDir dir;
    std::filesystem::create_directory(dir / "real");
    WriteFile(dir / "real/f", "old");
    // A companion left by an update that was broken off must not get in the way of the next one.
    WriteFile(dir / "real/f~", "left over");
    // An unusual mode, so it can't be mistaken for a default when it is checked on the new file.
    chmod((dir / "real/f").c_str(), 0604);
    ASSERT_EQ(symlink("real/f", (dir / "link").c_str()), 0);

    OpenFile file(dir / "link", readWrite, FILEIO_OPEN);
    FileIODescriptor companion;
    ASSERT_EQ(FileIO_AtomicTempFile(&file, &companion), FILEIO_SUCCESS);
    // The companion lies beside the real file and not beside the link, so it can be renamed over
    // the file within one folder.
    EXPECT_EQ(std::filesystem::canonical(dir / "real/f~"), FileIO_Filename(&companion));
    EXPECT_EQ(FileIO_Write(&companion, "new", 3, nullptr), FILEIO_SUCCESS);
    // Until the update, readers still see the old contents.
    EXPECT_EQ(ReadFile(dir / "link"), "old");

    EXPECT_TRUE(FileIO_AtomicUpdate(&companion, &file));
    // A successful update uses the companion up, while the other descriptor stays open and now
    // reads the new file.
    EXPECT_FALSE(FileIO_IsValid(&companion));
    EXPECT_TRUE(std::filesystem::is_symlink(dir / "link"));
    EXPECT_EQ(ReadFile(dir / "real/f"), "new");
    EXPECT_FALSE(std::filesystem::exists(dir / "real/f~"));
    struct stat status;
    ASSERT_EQ(stat((dir / "real/f").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0604U);
    char contents[3] = {};
    EXPECT_EQ(FileIO_Pread(&file, contents, 3, 0), FILEIO_SUCCESS);
    EXPECT_EQ(std::string(contents, 3), "new");
}

int swapError;

// Claims to swap but leaves the files alone, and fails with the error that the current case asks
// for.
int SwapFiles(int, uint32_t command, void*) {
    EXPECT_EQ(command, IOCTLCMD_GARN_SWAP_FILES);
    errno = swapError;
    return swapError == 0 ? 0 : -1;
}

TEST(FileIO, TheHypervisorSwapsFilesWhereItCan) {
    // Open is filled in as well, because files opened while the host exists go through this table.
    const KernelInterface kernel = {.Ioctl = SwapFiles,
                                    .Open = [](const char* path, int flags, uint32_t, mode_t mode) {
                                        return open(path, flags, mode);
                                    }};
    const HypervisorHost host(&kernel);
    const LogCapture log;
    const struct {
        // ENOTTY and ENOSYS mean that the swap isn't available. Then a rename does the work if it
        // is allowed, and otherwise the result is -1. EIO is a real failure: the result is 0 and
        // no rename is tried.
        int error;
        bool renameAllowed;
        int result;
        const char* contents;
    } cases[] = {
        {0, false, 1, "old"},  // the swap itself is the kernel's
        {ENOTTY, false, -1, "old"},
        {ENOSYS, true, 1, "new"},
        {EIO, true, 0, "old"},
    };
    for (const auto& c : cases) {
        const TempDir dir;
        WriteFile(dir / "f", "old");
        WriteFile(dir / "g", "new");
        OpenFile file(dir / "f");
        OpenFile newer(dir / "g");
        swapError = c.error;
        EXPECT_EQ(FileIO_AtomicUpdateEx(&newer, &file, c.renameAllowed), c.result) << c.error;
        EXPECT_EQ(ReadFile(dir / "f"), c.contents) << c.error;
    }
}

}  // namespace
