/*
 * Checks how disk descriptors are read, rewritten, moved and copied, by working on real files in a
 * temporary folder. A typical test writes a text to the file "d", opens it into the fixture's one
 * descriptor, alters that in memory, writes it out, and then compares the bytes or opens the file
 * again. The fixture owns the current descriptor together with its lock, so the order in which it
 * is replaced matters wherever a test locks. Later groups put a failing open in place of the
 * platform's, encrypt the text, embed it in a sparse extent, or feed in older formats and randomly
 * damaged texts.
 */
#include <fcntl.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <thread>

#include "base/owned.h"
#include "base/unicode.h"
#include "disk/descriptorInt.h"
#include "disk/diskLinkInt.h"
#include "extent/sparseUtil.h"
#include "object/keySafe.h"
#include "platform/kernel.h"
#include "support/diskFixture.h"
#include "support/hypervisorHost.h"

namespace {

using OwnedDescriptor = std::unique_ptr<Descriptor, void (*)(Descriptor*)>;

// Holds one descriptor at a time. Open and OpenExtents replace it, while Entry and Write work on
// it and so need an open that succeeded before them.
class DescriptorTest : public DiskTest {
protected:
    // A descriptor with two flat extents, whose files exist, and more lines.
    std::string Text(const std::string& more = "") {
        // The sizes match the lines below exactly, 100 and 50 sectors of 512 bytes. Tests of
        // lengths count on that, such as the one that asks for 51 sectors of b.img.
        WriteFile(folder / "a.img", std::string(100 * 512, 'a'));
        WriteFile(folder / "b.img", std::string(50 * 512, 'b'));
        return "version=1\nCID=0000000a\nparentCID=ffffffff\ncreateType=\"twoGbMaxExtentFlat\"\n"
               "RW 100 FLAT \"a.img\" 0\nRW 50 FLAT \"b.img\" 0\n" +
               more;
    }
    // Reads the text alone, since no place for extents is passed. The old descriptor is freed only
    // after the new open has returned, so a test that needs its lock released first must use
    // OpenExtents.
    DiskLibError Open(const std::string& path, DiskLibOpenFlags flags = OPEN_NOIO,
                      KeySafeUserRing* keys = nullptr) {
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = flags | OPEN_NO_LOCK_RETRY;
        request.cryptoParams = keys;
        // Starts as null, so that a failed open which sets nothing leaves the fixture empty
        // instead of with the descriptor of an earlier text.
        Descriptor* opened = nullptr;
        const DiskLibError error = DescriptorOpen(&request, nullptr, &opened, nullptr);
        descriptor.reset(opened);
        return error;
    }
    DiskLibError Parse(const std::string& text) {
        WriteFile(folder / "d", text);
        return Open(folder / "d");
    }
    // With its extents, which are closed again.
    DiskLibError OpenExtents(const std::string& path, DiskLibOpenFlags flags) {
        descriptor.reset();  // with its lock
        DiskLibOpenParam request = {};
        request.fileName = path.c_str();
        request.flags = flags | OPEN_NO_LOCK_RETRY;
        Descriptor* opened = nullptr;
        Extent* extents = nullptr;
        const DiskLibError error = DescriptorOpen(&request, nullptr, &opened, &extents);
        descriptor.reset(opened);
        DiskLinkCloseExtents(extents);
        return error;
    }
    // The value returned belongs to the caller and is freed here. A missing key gives "(none)",
    // which keeps it apart from an empty value.
    std::string Entry(const char* key) const {
        const Owned<char> value(DDBGet(descriptor->ddb, key));
        return value != nullptr ? value.get() : "(none)";
    }
    // Marks the descriptor as changed first, so that a write is due even when the test altered
    // nothing. Tests that check the flag itself call DescriptorWrite directly.
    DiskLibError Write() {
        descriptor->changed = true;
        return DescriptorWrite(descriptor.get(), nullptr, false);
    }

    OwnedDescriptor descriptor{nullptr, DescriptorFree};
};

// The text mixes line ends, upper and lower case, both kinds of quotes and stray characters after
// values. What is read from it must come out in one fixed form.
TEST_F(DescriptorTest, IsReadInAllItsFormsAndWrittenInOne) {
    ASSERT_DISK_OK(
        Parse("# comment\r\n \t\r\nversion=1\rCID=ABCDEF012\nparentcid = 'ffffffff' x\n"
              "createType=monolithicFlat\n"
              "  rw\t100 flat  \"a b.img\" 0 \n"
              "NOACCESS 7 ZERO\n"
              "unknown=1\n"
              "DDB.b = \"say \"hi\"  \" !\n"
              "ddb.b2=1\nddb.b2=2\nddb.B=\"x\"\n"
              "parentFileNameHint=\"../parent.qld\"" +
              std::string("\0ddb.c=1\n", 9)));
    // Eight hex digits are taken and the ninth is dropped: ABCDEF012 gives ABCDEF01.
    EXPECT_EQ(descriptor->CID, 0xABCDEF01);
    ASSERT_EQ(descriptor->numExtents, 2);
    // An extent keeps whatever follows its type as it stands, with quotes and the trailing blank.
    // ZERO has nothing after it and so gets null, not an empty string.
    EXPECT_STREQ(descriptor->extents[0].text, "\"a b.img\" 0 ");
    EXPECT_EQ(descriptor->extents[1].text, nullptr);
    // The text ends at its first NUL byte, so the ddb.c line behind it is not read. The string
    // above is built with a length of 9 because it would otherwise stop at that NUL itself.
    EXPECT_EQ(Entry("c"), "(none)");
    EXPECT_FALSE(descriptor->changed);

    ASSERT_DISK_OK(Write());
    // The comment and the unknown key are gone, and the entries are sorted by bytes, with B before
    // b. The second ddb.b2 has replaced the first, and ddb.b runs to its last quote with the
    // blanks before that trimmed.
    const std::string written =
        "# Disk DescriptorFile\nversion=1\nCID=abcdef01\nparentCID=ffffffff\n"
        "createType=\"monolithicFlat\"\nparentFileNameHint=\"../parent.qld\"\n"
        "# Extent description\nRW 100 FLAT \"a b.img\" 0 \nNOACCESS 7 ZERO \n"
        "\n# The Disk Data Base \n#DDB\n\n"
        "ddb.B = \"x\"\nddb.b = \"say \"hi\"\"\nddb.b2 = \"2\"\nddb.encoding = \"UTF-8\"\n";
    EXPECT_EQ(ReadFile(folder / "d"), written);
    // Reading the written form and writing it again must change nothing, or a disk's text would
    // drift with every write.
    ASSERT_DISK_OK(Open(folder / "d"));
    ASSERT_DISK_OK(Write());
    EXPECT_EQ(ReadFile(folder / "d"), written);
    // Only "d" may be left in the folder, so a write has to clean up any file it made on the way.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

TEST_F(DescriptorTest, BadTextsAreRefused) {
    const std::string longLine(9000, 'x');
    // Each line is appended to a text that is valid by itself, so it alone causes the error. That
    // makes version, CID and parentCID second occurrences here. The large length is 2^55 - 1
    // sectors, which still fits 64 bits when counted in bytes; the 150 sectors of the other
    // extents push the sum over.
    const struct {
        std::string line;
        DiskLibError error;
    } cases[] = {
        {"no equals sign", DISKLIB_INVALIDDISK},
        {"key=\"open", DISKLIB_INVALIDDISK},
        {"RW 5 NBD \"x\"", DISKLIB_INVALIDDISK},
        {"RW -1 FLAT \"x\" 0", DISKLIB_INVALIDDISK},
        {"RW 36028797018963967 FLAT \"x\" 0", DISKLIB_INVALIDDISK},  // with the others too large
        {"version=1", DISKLIB_INVALIDDISK},
        {"CID=a", DISKLIB_INVALIDDISK},
        {"parentCID=a", DISKLIB_INVALIDDISK},
        {"ddb.createType=custom", DISKLIB_INVALIDDISK},
        {"encoding=klingon", DISKLIB_ENCODING},
        {"encoding=UTF-16LE", DISKLIB_ENCODING},
        {"ddb.encoding=klingon", DISKLIB_ENCODING},
        {"RW 5 FLAT \"\xFF.img\" 0", DISKLIB_ENCODING},
        {"encryptionKeys=\"nonsense\"", DISKLIB_KEYSAFE},
        {longLine, DISKLIB_INVALIDDISK},
    };
    ASSERT_DISK_OK(Parse(Text()));
    for (const auto& c : cases) {
        // Only the low byte of the codes is compared, so further detail in the higher bits does
        // not matter.
        EXPECT_EQ(Parse(Text(c.line)) & 0xFF, c.error & 0xFF) << c.line;
    }
    // Version 7 can still be read, as TheVersionFollowsTheContents shows, so 8 is reported as
    // unsupported, while 0 is simply invalid.
    EXPECT_EQ(Parse("version=8\nRW 5 ZERO\n"), DISKLIB_UNSUPPORTEDDISKVERSION);
    EXPECT_EQ(Parse("version=0\nRW 5 ZERO\n"), DISKLIB_INVALIDDISK);
    EXPECT_EQ(Parse("version=1\nCID=1\n"), DISKLIB_INVALIDDISK) << "no extents";
    EXPECT_EQ(Parse(""), DISKLIB_INVALIDDISK);
    EXPECT_EQ(Parse(longLine), DISKLIB_INVALIDDISK);
    EXPECT_EQ(Open(folder / "missing"), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(Open("scheme://rest"), DISKLIB_FILENOTFOUND);
    EXPECT_EQ(Open("user@host:disk"), DiskLib_MakeErrorFromNBD(18));  // no client for them

    // An encrypted disk whose keys were taken away would store plain data.
    ASSERT_DISK_OK(Parse(Text("keyID=5\n")));
    // The same file has just been opened with OPEN_NOIO, so it is the flags that decide: a key ID
    // without keys is tolerated as long as no data is read or written.
    EXPECT_EQ(Open(folder / "d", OPEN_LOCK), DISKLIB_NEEDKEY);
}

TEST_F(DescriptorTest, OldPlacesOfHeaderKeysAreMovedByTheNextWrite) {
    ASSERT_DISK_OK(Parse("version=1\nddb.createtype=custom\nddb.parentFileName=p\nRW 5 ZERO\n"));
    EXPECT_TRUE(descriptor->changed);
    EXPECT_EQ(descriptor->createType, DISKLIB_CREATE_CUSTOM);
    // Called directly because Write would set the changed flag itself. Here the flag must come
    // from the open that found the keys in their old places.
    ASSERT_DISK_OK(DescriptorWrite(descriptor.get(), nullptr, false));
    EXPECT_NE(ReadFile(folder / "d").find("\nparentFileNameHint=\"p\"\n"), std::string::npos);
}

TEST_F(DescriptorTest, TextsStayInTheirEncodingWhileItCanHoldThem) {
    ASSERT_DISK_OK(
        Parse("version=1\nencoding=\"ISO-8859-1\"\nparentFileNameHint=\"\xE9\"\n"
              "RW 5 FLAT \"\xE8\" 0\n"));
    // In memory the texts are UTF-8 whatever the file's encoding: the single byte E9 has become
    // the two bytes of U+00E9.
    EXPECT_STREQ(descriptor->parentFileNameHint, "\u00e9");
    ASSERT_DISK_OK(Write());
    EXPECT_NE(ReadFile(folder / "d").find("Hint=\"\xE9\""), std::string::npos);

    free(descriptor->extents[0].text);
    // ISO-8859-1 has no U+4E2D, so the write has to switch the whole text to UTF-8, including the
    // hint that the old encoding could hold. The new string comes from strdup because the old one
    // was released with free.
    descriptor->extents[0].text = strdup("\"\u4e2d\" 0");
    ASSERT_DISK_OK(Write());
    ASSERT_DISK_OK(Open(folder / "d"));
    EXPECT_NE(ReadFile(folder / "d").find("\nencoding=\"UTF-8\"\n"), std::string::npos);
    EXPECT_STREQ(descriptor->parentFileNameHint, "\u00e9");
    EXPECT_STREQ(descriptor->extents[0].text, "\"\u4e2d\" 0");
}

TEST_F(DescriptorTest, TheVersionFollowsTheContents) {
    // The version can fall as well as rise: 5 with nothing but a changeTrackPath becomes 3, yet 4
    // with the same line stays 4. A text of version 7 can be read but not written.
    const struct {
        int32_t before;
        const char* lines;
        int32_t after;  // 0: can't be written
    } cases[] = {
        {2, "", 1},
        {1, "changeTrackPath=t\n", 3},
        {4, "changeTrackPath=t\n", 4},
        {5, "changeTrackPath=t\n", 3},
        {1, "ddb.sidecars=s\n", 5},
        {1, "ddb.iofilters.copy=f\nddb.physicalSectorSize=4096\n", 6},
        {5, "RW 1 FLAT \"encfile://x\" 0\n", 4},
        {7, "", 0},
    };
    for (const auto& c : cases) {
        ASSERT_DISK_OK(Parse("version=" + std::to_string(c.before) + "\nRW 5 ZERO\n" + c.lines));
        EXPECT_EQ(DiskLibOk(Write()), c.after != 0) << c.before << c.lines;
        // A refused write leaves the version as it was read.
        EXPECT_EQ(descriptor->version, c.after != 0 ? c.after : c.before) << c.before << c.lines;
    }
}

TEST_F(DescriptorTest, WhatCannotBeReadBackIsNotWritten) {
    ASSERT_DISK_OK(Parse(Text()));
    const std::string before = ReadFile(folder / "d");
    // Tries one entry and takes it out again, so that a bad one can't make the next case fail. The
    // removal comes after the write, so a successful write leaves the entry in the file.
    const auto set = [&](const char* key, const std::string& value) {
        DDBSet(descriptor->ddb, key, "%s", value.c_str());
        const DiskLibError error = Write();
        DDBEntryRemove(descriptor->ddb, key);
        return error;
    };
    // The frame is 11 bytes with its line break, so a value of 8182 bytes makes a line of 8193,
    // one too many. The 8181 bytes tried at the end make 8192, which is written and read back
    // whole.
    const size_t frame = strlen("ddb.k = \"\"\n");
    EXPECT_EQ(set("k", std::string(8193 - frame, 'v')), DISKLIB_INVAL);
    // With its quote and line break this value would end its own line and add an extent to the
    // disk when read back.
    EXPECT_EQ(set("k", "v\"\nRW 5 FLAT \"/etc/passwd\" 0"), DISKLIB_INVAL);
    EXPECT_EQ(set("k=x", "v"), DISKLIB_INVAL);
    // A lone carriage return ends a line too, so it would cut the hint in two.
    descriptor->parentFileNameHint = strdup("p\rq");
    EXPECT_EQ(Write(), DISKLIB_INVAL);
    // The flag survives a failed write, so the change still counts as unsaved.
    EXPECT_TRUE(descriptor->changed);
    EXPECT_EQ(ReadFile(folder / "d"), before);

    // Opening the file again drops the bad hint, which would otherwise make the next write fail as
    // well.
    ASSERT_DISK_OK(Open(folder / "d"));
    EXPECT_DISK_OK(set("k", std::string(8192 - frame, 'v')));
    ASSERT_DISK_OK(Open(folder / "d"));
    EXPECT_EQ(Entry("k").size(), 8192 - frame);
}

TEST_F(DescriptorTest, AFileRewrittenInPlaceHoldsTheNewTextAlone) {
    // The comment is not written back. With 5000 bytes of it the new text is much shorter than the
    // old, and with none it is longer, so both a leftover tail and a file that has to grow are
    // covered.
    for (const size_t padding : {0, 5000}) {
        ASSERT_DISK_OK(Parse(Text("#" + std::string(padding, 'x') + "\nddb.k=v\n")));
        descriptor->directWrite = true;
        ASSERT_DISK_OK(Write());
        const std::string written = ReadFile(folder / "d");
        EXPECT_TRUE(written.ends_with("\nddb.k = \"v\"\n"));
        EXPECT_EQ(written.find('\0'), std::string::npos);
    }
}

TEST_F(DescriptorTest, ExtentsAreOpenedAsTheirLinesSay) {
    WriteFile(folder / "d", Text());
    ASSERT_DISK_OK(OpenExtents(folder / "d", OPEN_LOCK));
    EXPECT_FALSE(descriptor->changed);

    const struct {
        const char* name;
        std::string lines;
        DiskLibOpenFlags flags;
        DiskLibError error;
    } cases[] = {
        {"a flat file of the hypervisor's", "RW 50 GARN \"b.img\"\n", OPEN_LOCK, DISKLIB_SUCCESS},
        {"a missing file", "RW 5 FLAT \"c\" 0\n", OPEN_LOCK, DISKLIB_FILENOTFOUND},
        {"a stand-in for it", "RW 5 FLAT \"c\" 0\n", OPEN_NOIO | OPEN_FILLER_EXTENTS,
         DISKLIB_SUCCESS},
        {"a stand-in for I/O", "", OPEN_LOCK | OPEN_FILLER_EXTENTS, DISKLIB_INVAL},
        {"no name", "RW 5 FLAT\n", OPEN_LOCK, DISKLIB_INVAL},
        {"another maker's file", "RW 5 PARALLELSSPARSE \"a.img\"\n", OPEN_LOCK,
         DISKLIB_NOTSUPPORTED},
        {"an old backup", "RW 5 TIB \"a.img\"\n", OPEN_LOCK,
         DiskLib_MakeError(DISKLIB_THIRDPARTY, 10)},
        {"a file that is too short", "RW 51 FLAT \"b.img\" 0\n", OPEN_LOCK, DISKLIB_INVALIDDISK},
    };
    for (const auto& c : cases) {
        WriteFile(folder / "d", Text(c.lines));
        EXPECT_EQ(OpenExtents(folder / "d", c.flags), c.error) << c.name;
    }
}

TEST_F(DescriptorTest, ALengthMayDifferInTheLastExtentAlone) {
    // A length of 0 is that of the file.
    WriteFile(folder / "d", Text("RW 0 FLAT \"b.img\" 10\n"));
    ASSERT_DISK_OK(OpenExtents(folder / "d", OPEN_LOCK));
    EXPECT_TRUE(descriptor->changed);
    EXPECT_EQ(descriptor->extents[2].size, 40U);
    // The same line is refused once another extent follows, since a length taken from the file
    // would shift where that one begins on the disk.
    WriteFile(folder / "d", Text("RW 0 FLAT \"b.img\" 10\nRW 50 FLAT \"b.img\" 0\n"));
    EXPECT_EQ(OpenExtents(folder / "d", OPEN_LOCK), DISKLIB_INVALIDDISK);
}

TEST_F(DescriptorTest, WhoeverWaitsForTheLockSeesWhatWasWrittenMeanwhile) {
    WriteFile(folder / "d", Text());
    ASSERT_DISK_OK(OpenExtents(folder / "d", OPEN_LOCK));
    // Moving the descriptor out leaves the fixture empty, so the reset in OpenExtents on the other
    // thread does not release this lock. From here until the join, only that thread may touch the
    // fixture's descriptor.
    const OwnedDescriptor first = std::move(descriptor);
    std::thread waiting([&] { EXPECT_DISK_OK(OpenExtents(folder / "d", OPEN_LOCK)); });
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    first->CID = 0xB;
    first->changed = true;
    EXPECT_DISK_OK(DescriptorWrite(first.get(), nullptr, false));
    // The lock goes with the descriptor, so this must come before the join: the other thread can't
    // finish its open until then.
    const_cast<OwnedDescriptor&>(first).reset();
    waiting.join();
    // The new CID shows that the text was read under the lock and not before the wait.
    EXPECT_EQ(descriptor->CID, 0xBU);
}

// --- On the hypervisor

int locked;  // how many times still

// Stands in for the hypervisor's open. An open for reading and writing that asks for a lock fails
// with EBUSY as long as the counter is above zero, and each failure takes one off. Opens for
// reading only go through, so the file can be compared while it is "locked".
int LockedOpen(const char* path, int flags, uint32_t lock, mode_t mode) {
    if (lock != 0 && (flags & O_RDWR) != 0 && locked > 0) {
        locked--;
        errno = EBUSY;
        return -1;
    }
    return open(path, flags, mode);
}

TEST_F(DescriptorTest, TheHypervisorSkipsAWriteThatAnotherHostHasDone) {
    const KernelInterface kernel = {.Ioctl =
                                        [](int, uint32_t, void*) {
                                            errno = ENOTTY;
                                            return -1;
                                        },
                                    .Open = LockedOpen};
    diskLibMiscOptions.lockRetries = 1;
    for (const bool same : {true, false}) {
        ASSERT_DISK_OK(Parse(Text("ddb.k=v\n")));
        // Made only after Parse, so the file is set up by ordinary means, and gone again at the
        // end of each round.
        const HypervisorHost host(&kernel);
        descriptor->changed = true;
        descriptor->CID = same ? 0xA : 0xB;
        const std::string before = ReadFile(folder / "d");
        // Just the first open fails. If the file already holds the same contents, the write is
        // dropped and counts as done; otherwise the retry gets through and writes.
        locked = 1;
        EXPECT_DISK_OK(DescriptorWriteCompareDDB(descriptor.get(), nullptr));
        // Comparing bytes is enough to tell the two apart: the file still has the unformatted line
        // ddb.k=v, which a write would have turned into ddb.k = "v".
        EXPECT_EQ(ReadFile(folder / "d") == before, same);

        locked = 100;
        // This CID differs from the file's in both rounds, so the write can't be dropped as
        // already done.
        descriptor->CID = 0xC;
        descriptor->changed = true;
        EXPECT_EQ(DescriptorWriteCompareDDB(descriptor.get(), nullptr), DISKLIB_LOCKED);
        // One attempt and the one retry set above take the counter from 100 to 98.
        EXPECT_EQ(locked, 98);
    }
}

// --- Encrypted texts

TEST_F(DescriptorTest, AnEncryptedTextOpensWithItsKeyAlone) {
    DiskLibExtentCreateParam extent = {};
    extent.extentType = EXTENT_ZERO;
    extent.perm = EXTENT_RW;
    extent.length = 8;
    const std::string path = folder / "d";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_CUSTOM, path, 0);
    param.descriptorCreateType = DISKLIB_CREATE_CUSTOM;
    param.numExtents = 1;
    param.extents = &extent;
    Encrypt(&param);
    bool created = false;
    ASSERT_DISK_OK(DescriptorWriteFromCreateParam(&param, nullptr, nullptr, ring, false, &created));
    EXPECT_TRUE(created);
    // The file from the first call is in the way now. The flag must go back to false, so that a
    // caller can tell a file it made from one that was there before.
    EXPECT_EQ(DescriptorWriteFromCreateParam(&param, nullptr, nullptr, ring, false, &created),
              DISKLIB_FILEEXISTS);
    EXPECT_FALSE(created);

    EXPECT_EQ(Open(path), DISKLIB_NEEDKEY);
    KeySafeUserRing* other = nullptr;
    KeySafeUserRing_Create(&other);
    KeySafeUserRing_AddPassphrase(other, "wrong", "AES-256");
    // A ring with the wrong passphrase gives the same error as no ring at all.
    EXPECT_EQ(Open(path, OPEN_NOIO, other), DISKLIB_NEEDKEY);
    KeySafeUserRing_Destroy(other);

    ASSERT_DISK_OK(Open(path, OPEN_NOIO, ring));
    EXPECT_EQ(descriptor->type, DESCRIPTOR_ENCRYPTED);
    DDBSet(descriptor->ddb, "adapterType", "lsilogic");
    ASSERT_DISK_OK(Write());
    const std::string written = ReadFile(path);
    EXPECT_EQ(written.substr(4, 8), "lsilogic") << "readable without a key";
    // The entries themselves must not show up in plain text; only the adapter type stands in the
    // clear, at byte 4.
    EXPECT_EQ(written.find("ddb."), std::string::npos);

    const std::string moved = folder / "e";
    ASSERT_DISK_OK(DescriptorMove(descriptor.get(), path.c_str(), moved.c_str()));
    ASSERT_DISK_OK(Open(moved, OPEN_NOIO, ring));
    EXPECT_EQ(Entry("adapterType"), "lsilogic");

    std::string damaged = ReadFile(moved);
    // Flipping one bit at the end damages the contents but not the keys, so the error is about
    // repair and no longer about a missing key.
    damaged.back() ^= 1;
    WriteFile(moved, damaged);
    EXPECT_EQ(Open(moved, OPEN_NOIO, ring), DISKLIB_NEEDSREPAIR);
}

// --- Moves

TEST_F(DescriptorTest, AMoveKeepsTheWayToTheParent) {
    std::filesystem::create_directory(folder / "sub");
    ASSERT_DISK_OK(Parse(Text("parentFileNameHint=\"p\"\nddb.nativeParentHint=n\n")));
    const std::string from = folder / "d";
    const std::string to = folder / "sub/d";
    // A relative hint counts from the descriptor's own folder, so "p" would mean sub/p after the
    // move. Both hints therefore become full paths.
    ASSERT_DISK_OK(DescriptorMove(descriptor.get(), from.c_str(), to.c_str()));
    EXPECT_FALSE(std::filesystem::exists(from));
    EXPECT_EQ(descriptor->fileName, to);
    // Writes through the moved descriptor, which must now reach the new place.
    ASSERT_DISK_OK(Write());
    ASSERT_DISK_OK(Open(to));
    EXPECT_EQ(descriptor->parentFileNameHint, folder / "p");
    EXPECT_EQ(Entry("nativeParentHint"), folder / "n");

    // Back beside the parent, the full paths turn into the short names again.
    ASSERT_DISK_OK(DescriptorMove(descriptor.get(), to.c_str(), from.c_str()));
    ASSERT_DISK_OK(Open(from));
    EXPECT_STREQ(descriptor->parentFileNameHint, "p");
    EXPECT_EQ(Entry("nativeParentHint"), "n");
}

TEST_F(DescriptorTest, AMoveThatWouldLoseAFileIsRefused) {
    const std::string from = folder / "d";
    const std::string to = folder / "e";
    ASSERT_DISK_OK(Parse(Text("changeTrackPath=track\n")));
    EXPECT_EQ(DescriptorMove(descriptor.get(), from.c_str(), to.c_str()), DISKLIB_INVAL)
        << "what tracks its changes goes first";
    WriteFile(to, "another file");
    // The descriptor still has its changeTrackPath, so this error shows that an existing target is
    // noticed before the tracking is.
    EXPECT_EQ(DescriptorMove(descriptor.get(), from.c_str(), to.c_str()), DISKLIB_FILEEXISTS);
    EXPECT_EQ(ReadFile(to), "another file");
    EXPECT_TRUE(std::filesystem::exists(from));

    const std::string sparse = folder / "s";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_STREAM_OPTIMIZED, sparse, 5000);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    // Renamed without the library's help, so the name inside the file can't have been updated. The
    // open has to go by the file's real name.
    std::filesystem::rename(sparse, folder / "t");
    ASSERT_DISK_OK(Open(folder / "t"));
    EXPECT_STREQ(descriptor->extents[0].text, "\"t\"") << "the file that holds this text";
    EXPECT_EQ(DescriptorMove(descriptor.get(), (folder / "t").c_str(), sparse.c_str()),
              DISKLIB_NOTSUPPORTED);
    EXPECT_TRUE(std::filesystem::exists(folder / "t"));
}

TEST_F(DescriptorTest, ATextInsideAnExtentStaysInItsRoom) {
    const std::string path = folder / "s";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_STREAM_OPTIMIZED, path, 5000);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    std::string before = ReadFile(path);
    ASSERT_DISK_OK(Open(path));
    // Kept from before the write, to cut the text's room out of both copies of the file. What
    // remains must be equal byte for byte.
    const uint64_t offset = descriptor->embeddedOffset;
    const uint64_t size = descriptor->embeddedSize;
    DDBSet(descriptor->ddb, "k", "v");
    ASSERT_DISK_OK(Write());
    std::string after = ReadFile(path);
    EXPECT_NE(after, before);
    ASSERT_EQ(after.size(), before.size());
    EXPECT_EQ(after.replace(offset, size, ""), before.replace(offset, size, ""));
    ASSERT_DISK_OK(Open(path));
    EXPECT_EQ(Entry("k"), "v");

    // The three values alone fill the room to within two bytes, so their keys and quotes, let
    // alone the rest of the text, no longer fit.
    for (const char* key : {"a", "b", "c"}) {
        DDBSet(descriptor->ddb, key, "%s", std::string(size / 3, 'v').c_str());
    }
    EXPECT_EQ(Write(), DISKLIB_INVAL);

    // A header that puts the text where other things are.
    after = ReadFile(path);
    SparseHeader header;
    memcpy(&header, after.data(), sizeof header);
    // The first size runs past the room that was set aside. The second is 2^55 - 1 sectors, which
    // as bytes is 512 short of 2^64, so adding an offset of one sector wraps to zero. The third
    // overflows already when it is turned into bytes.
    for (const uint64_t sectors : {header.descriptorSize + 1000, UINT64_MAX / 512, UINT64_MAX}) {
        header.descriptorSize = sectors;
        memcpy(after.data(), &header, sizeof header);
        WriteFile(path, after);
        EXPECT_EQ(Open(path), DISKLIB_INVALIDDISK) << sectors;
    }
}

TEST_F(DescriptorTest, ACopyLeavesCompanionsBehind) {
    ASSERT_DISK_OK(
        Parse(Text("ddb.sidecars=s\nddb.iofilters=f\nddb.iofilters.copy=f\n"
                   "ddb.hrb.snap.1=x\nddb.hrb.running.point.a=x\nddb.hrb.uuid=u\n")));
    Descriptor* copy = nullptr;
    ASSERT_DISK_OK(DescriptorDuplicate(descriptor.get(), &copy));
    // Frees the original, so the checks below also show that the copy does not lean on its memory.
    descriptor.reset(copy);
    std::string keys;
    for (const DDBEntry* entry = copy->ddb->entries; entry != nullptr; entry = entry->next) {
        keys += std::string(entry->key) + ' ';
    }
    // The sidecars, the filters and the hrb entries for snapshots and running points are dropped.
    // The match is not by a bare prefix, since iofilters.copy and hrb.uuid stay.
    EXPECT_EQ(keys, "encoding hrb.uuid iofilters.copy ");
    EXPECT_EQ(copy->numExtents, 2);
}

// --- Texts from before there were descriptors

TEST_F(DescriptorTest, OldListsOfFilesAreReadAndKeepTheirLines) {
    const std::string text =
        "#vm|VERSION 3\nDRIVETYPE scsi\nCAPACITY 30\nCYLINDERS 1\nHEADS 2\nSECTORS 15\n"
        "ACCESS \"a b.img\" 0 10\nRDONLY c.img 10 20\n";
    ASSERT_DISK_OK(Parse(text));
    EXPECT_EQ(descriptor->createType, DISKLIB_CREATE_LEGACY_PLAIN);
    EXPECT_EQ(descriptor->parentCID, DISKLIB_NO_PARENT);
    ASSERT_EQ(descriptor->numExtents, 2);
    EXPECT_STREQ(descriptor->extents[0].text, "\"a b.img\" 0 ");
    EXPECT_EQ(descriptor->extents[1].access, EXTENT_RDONLY);
    EXPECT_EQ(descriptor->extents[1].size, 20U);
    EXPECT_EQ(Entry("adapterType"), "buslogic");
    DDBSet(descriptor->ddb, "virtualHWVersion", "4");
    ASSERT_DISK_OK(Write());
    // The version line moves from the top to the end with its new number, and the other lines keep
    // their bytes and order.
    EXPECT_EQ(ReadFile(folder / "d"), text.substr(text.find('\n') + 1) + "#vm|VERSION 4\n");

    // The extents above cover sectors 0 to 29, so the next has to start at 30: 31 leaves a gap.
    // The huge length is 2^64 - 1 and overflows when added to 30.
    for (const char* line : {"ACCESS x 31 5", "ACCESS x 30 0", "ACCESS x 30 18446744073709551615",
                             "ACCESS x 30", "WRITE x 30 5", "CAPACITY 0", "ACCESS \"x 30 5"}) {
        EXPECT_EQ(Parse(text + line + '\n'), DISKLIB_INVALIDDISK) << line;
    }
    // What can't be read whole is not replaced by what could.
    const std::string comment = text + '#' + std::string(8191, 'x') + '\n';
    // The comment line has 8193 bytes with its # and line break. It does not stop the text from
    // being read, but a write that keeps the old lines could not give it back.
    ASSERT_DISK_OK(Parse(comment));
    EXPECT_FALSE(DiskLibOk(Write()));
    EXPECT_EQ(ReadFile(folder / "d"), comment);
}

TEST_F(DescriptorTest, OldSparseDisksDescribeThemselves) {
    const std::string path = folder / "s";
    // Twice the most that one file can hold, so the disk is made of two. The cast keeps the
    // product in 64 bits.
    DiskLibCreateParam param =
        Param(DISKLIB_CREATE_LEGACY_SPARSE, path, uint64_t{SPARSE_LEGACY_MAX_COW_SIZE} * 2);
    param.adapterType = DISKLIB_ADAPTER_IDE;
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    ASSERT_DISK_OK(OpenExtents(path, OPEN_LOCK));
    EXPECT_EQ(descriptor->type, DESCRIPTOR_LEGACY_COW);
    EXPECT_EQ(descriptor->numExtents, 2);
    EXPECT_EQ(Entry("adapterType"), "ide");
    EXPECT_EQ(DescriptorMove(descriptor.get(), path.c_str(), (folder / "t").c_str()),
              DISKLIB_NOTSUPPORTED)
        << "the file holds the disk's data";

    std::string file = ReadFile(path);
    // The disk has two files. A count of none, of far too many, or of more than exist must each
    // end in an error.
    for (const uint32_t members : {0U, 1000000000U, 100U}) {
        memcpy(&file[offsetof(SparseLegacyHeader, numDisks)], &members, sizeof members);
        WriteFile(path, file);
        EXPECT_FALSE(DiskLibOk(OpenExtents(path, OPEN_LOCK))) << members;
    }
}

// --- Hostile texts

TEST_F(DescriptorTest, DamageIsNoticedOrHarmless) {
    // The seed is fixed and the standard defines this generator's output, so a failing text turns
    // up again on the next run.
    std::mt19937 random(1);
    const std::string text = Text(
        "encoding=\"UTF-8\"\nparentFileNameHint=\"p\"\nkeyID=0\nchangeTrackPath=\"t\"\n"
        "ddb.adapterType = \"ide\"\n");
    // Characters that mean something to the parser, so that the damage hits its special cases more
    // often than random bytes would.
    const std::string bytes("\0\n\r\" '=#-9A\xFF", 13);
    for (int i = 0; i < 500; i++) {
        std::string damaged = text;
        for (int changes = 1 + random() % 4; changes > 0; changes--) {
            // The size can't reach zero: at most four changes take out at most 19 bytes each, and
            // the text is longer than those 76.
            const size_t place = random() % damaged.size();
            if (random() % 3 == 0) {
                damaged.erase(place, random() % 20);
            } else {
                damaged[place] = bytes[random() % bytes.size()];
            }
        }
        WriteFile(folder / "d", damaged);
        // An error from the open or the write is a fine outcome. What may not happen is that a
        // text is accepted, written out, and then can't be opened.
        if (DiskLibOk(OpenExtents(folder / "d", OPEN_NOIO))) {
            if (DiskLibOk(Write())) {
                ASSERT_DISK_OK(Open(folder / "d")) << damaged;
            }
        }
    }
}

}  // namespace
