/*
 * Checks encrypted files both through the EncFile calls and as raw bytes on disk, which Decipher
 * takes apart without those calls. The fixture holds one path and one key, and Create, Open and
 * OpenError all use them, so a test that replaces the key changes what they open with. Tests that
 * look at the stored bytes let go of the handle first, because closing is what completes the file.
 * Larger tests keep a string beside the file as a model of what it should hold.
 */
#include "object/encFile.h"

#include <errno.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "io/file.h"
#include "support/keys.h"
#include "support/logCapture.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
constexpr size_t blockSize = 4096;
// The other 32 bytes are 16 for the initialization vector and 16 for the authentication code, in
// this order behind the data.
constexpr size_t dataSize = 4064;  // of a block

// Closing may still have to write, so its result is checked wherever an owner lets go.
struct Closer {
    void operator()(EncFile* file) const {
        EXPECT_EQ(EncFile_Close(file), 0);
    }
};
using OwnedEncFile = std::unique_ptr<EncFile, Closer>;

class EncFileTest : public testing::Test {
protected:
    OwnedEncFile Create(uint32_t flags = 0) {
        EncFile* file;
        // Replaces a file that is already there, so a test can start over on the same path.
        EXPECT_EQ(EncFile_Create(&file, path.c_str(), readWrite, FILEIO_OPEN_REPLACE, 0640, flags,
                                 key.get()),
                  FILEIO_SUCCESS);
        return OwnedEncFile(file);
    }
    OwnedEncFile Open(uint32_t access = readWrite) {
        EncFile* file;
        EXPECT_EQ(EncFile_Open(&file, path.c_str(), access, FILEIO_OPEN, key.get()),
                  FILEIO_SUCCESS);
        return OwnedEncFile(file);
    }
    // The result of an open that should fail.
    EncFileError OpenError(const CryptoKey* other) {
        EncFile* file;
        const EncFileError error =
            EncFile_Open(&file, path.c_str(), FILEIO_OPEN_ACCESS_READ, FILEIO_OPEN, other);
        // A failed open leaves null here, and closing accepts that. Should the open succeed
        // against expectation, the handle is still released.
        EncFile_Close(file);
        return error;
    }

    TempDir folder;
    std::string path = folder / "file";
    OwnedCryptoKey key = GenerateKey("AES-256");
};

void Write(EncFile* file, const std::string& data) {
    uint64_t written;
    ASSERT_EQ(EncFile_Write(file, data.data(), data.size(), &written), FILEIO_SUCCESS);
    ASSERT_EQ(written, data.size());
}

// From the start to the end, in pieces of the given size.
std::string ReadAll(EncFile* file, size_t piece = 100000) {
    // Negative positions end up at 0. A compressed file can be rewound in this way too, while it
    // refuses a seek to exactly 0.
    EncFile_Seek(file, -1, SEEK_SET);
    std::string data;
    for (;;) {
        std::string more(piece, '?');
        uint64_t bytes;
        const EncFileError error = EncFile_Read(file, more.data(), piece, &bytes);
        // The last piece comes together with FILEIO_END_OF_FILE, so its bytes have to be taken
        // before the error is looked at. If the size is a multiple of the piece, one more read
        // returns no bytes and ends the loop.
        data.append(more, 0, bytes);
        if (error != FILEIO_SUCCESS) {
            EXPECT_EQ(error, FILEIO_END_OF_FILE);
            return data;
        }
    }
}

std::string Text(size_t length, uint32_t seed) {
    std::minstd_rand random(seed);
    std::string text(length, '\0');
    for (char& c : text) {
        c = static_cast<char>('a' + random() % 26);
    }
    return text;
}

// What another program would need to read a block.
std::string Decipher(const CryptoKey* key, const std::string& file, uint64_t number) {
    const std::string block = file.substr(number * blockSize, blockSize);
    const CryptoKeyedHash* hash;
    CryptoKeyedHash_FromString("HMAC-SHA-1-128", &hash);
    // The code covers the number of the block, then the encrypted data and the vector. With the
    // number in it, a valid block that was moved to another place would no longer match.
    const std::string authenticated =
        std::string(reinterpret_cast<const char*>(&number), sizeof number) +
        block.substr(0, dataSize + 16);
    const std::string keyData = KeyData(key);
    char mac[16];
    CryptoKeyedHash_Compute(hash, keyData.data(), keyData.size(), authenticated.data(),
                            authenticated.size(), mac, sizeof mac);
    EXPECT_EQ(block.substr(dataSize + 16), std::string(mac, sizeof mac));
    std::string plain(dataSize, '\0');
    const auto* bytes = reinterpret_cast<const uint8_t*>(block.data());
    // Each block is decrypted on its own with the vector behind its data, so no other block is
    // needed.
    CryptoKey_CBCDecrypt(key, bytes + dataSize, 16, bytes, plain.data(), dataSize);
    return plain;
}

TEST_F(EncFileTest, BlocksLieWhereOthersLookForThem) {
    // The handle is dropped at once, so the empty file is complete when it is read.
    Create();
    std::string stored = ReadFile(path);
    ASSERT_EQ(stored.size(), blockSize);
    // The header is twelve words, 48 bytes, of which a new file sets only the first five. Further
    // down the tests find the size at offset 24 and the flags at offset 40.
    const uint32_t expected[12] = {0x8943DD9E, 1, dataSize, 16, 16};
    EXPECT_EQ(memcmp(stored.data(), expected, sizeof expected), 0);
    // Up to its code the header block is zeros, even where other blocks have their vector, because
    // it isn't encrypted.
    EXPECT_EQ(stored.substr(48, dataSize + 16 - 48), std::string(dataSize + 16 - 48, '\0'));
    // Called only for the check of the code, which the header has like the others; what it
    // decrypts means nothing.
    Decipher(key.get(), stored, 0);

    // One byte far behind the end: all before it becomes zeros.
    OwnedEncFile file = Open();
    EXPECT_EQ(EncFile_Seek(file.get(), 3 * dataSize + 1, SEEK_SET), 3 * dataSize + 1);
    Write(file.get(), "x");
    EXPECT_EQ(EncFile_GetSize(file.get()), 3 * dataSize + 2);
    file.reset();
    stored = ReadFile(path);
    // Position 12193 is 3 * 4064 + 1, the second byte of the fourth data block. With the header in
    // front that is block 4 of 5.
    ASSERT_EQ(stored.size(), 5 * blockSize);
    uint64_t size;
    memcpy(&size, &stored[24], sizeof size);
    EXPECT_EQ(size, 3 * dataSize + 2);
    // The skipped blocks are really written, as encrypted zeros, and aren't left as a hole.
    EXPECT_EQ(Decipher(key.get(), stored, 3), std::string(dataSize, '\0'));
    EXPECT_EQ(Decipher(key.get(), stored, 4).substr(0, 3), std::string("\0x\0", 3));

    file = Open(FILEIO_OPEN_ACCESS_READ);
    EXPECT_EQ(ReadAll(file.get()), std::string(3 * dataSize + 1, '\0') + "x");
    uint64_t bytes;
    char byte;
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 1, &bytes), FILEIO_END_OF_FILE);
    EXPECT_EQ(bytes, 0U);
    // Reading nothing succeeds even at the end, where one byte already gives FILEIO_END_OF_FILE.
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 0, nullptr), FILEIO_SUCCESS);
    EXPECT_EQ(EncFile_Write(file.get(), "x", 1, nullptr), FILEIO_ERROR);
    EXPECT_FALSE(EncFile_Truncate(file.get(), 0));
}

// Does the same random steps to the file and to a string and compares what they give. The position
// is kept by hand as well: reads and writes move it, a truncation doesn't, so it may lie behind
// the end.
TEST_F(EncFileTest, TakesWhatAPlainFileTakes) {
    std::mt19937 random(1);
    for (const uint32_t flags : {0U, ENCFILE_NO_MAC}) {
        OwnedEncFile file = Create(flags);
        std::string model;
        uint64_t position = 0;
        for (int i = 0; i < 800; i++) {
            // One step in ten may be longer than a megabyte, the others stay below 10000 bytes, so
            // both long rows of blocks and parts of one occur.
            const uint64_t length = random() % (random() % 10 == 0 ? 1200000 : 10000);
            switch (random() % 10) {
                case 0:
                    // Without this the assignment would open the file a second time before the old
                    // handle is closed and its changes are written.
                    file.reset();
                    file = Open();
                    position = 0;
                    break;
                case 1:
                    ASSERT_EQ(EncFile_Commit(file.get()), FILEIO_SUCCESS);
                    break;
                case 2:
                case 3: {
                    const uint64_t size = random() % (model.size() + 20000);
                    // Sizes of 3000000 and more are skipped, here as in the writes, to keep the
                    // model small.
                    if (size < 3000000) {
                        ASSERT_TRUE(EncFile_Truncate(file.get(), size));
                        model.resize(size);
                    }
                    break;
                }
                case 4:
                case 5:
                case 6: {
                    if (position + length > 3000000) {
                        position = 0;
                        ASSERT_EQ(EncFile_Seek(file.get(), 0, SEEK_SET), 0U);
                    }
                    const std::string data = Text(length, random());
                    Write(file.get(), data);
                    // Writing nothing behind the end doesn't make the file longer, but resizing
                    // the model would.
                    if (length > 0) {
                        model.resize(std::max<size_t>(model.size(), position + length));
                        model.replace(position, length, data);
                    }
                    position += length;
                    break;
                }
                case 7:
                    // Up to 9999 bytes behind the end, so that a later write leaves a gap, which
                    // the model fills with zeros.
                    position = random() % (model.size() + 10000);
                    ASSERT_EQ(EncFile_Seek(file.get(), static_cast<int64_t>(position), SEEK_SET),
                              position);
                    break;
                default: {
                    std::string data(length, '?');
                    uint64_t bytes;
                    const EncFileError error =
                        EncFile_Read(file.get(), data.data(), length, &bytes);
                    data.resize(bytes);
                    // The test of the position is needed because substr throws when it starts
                    // behind the end.
                    const std::string expected =
                        position < model.size() ? model.substr(position, length) : "";
                    // A read that gets less than it asked for says so, also when it got nothing. A
                    // length of 0 is always met.
                    ASSERT_EQ(error,
                              expected.size() < length ? FILEIO_END_OF_FILE : FILEIO_SUCCESS);
                    ASSERT_TRUE(data == expected) << "step " << i;
                    position += bytes;
                }
            }
            ASSERT_EQ(EncFile_GetSize(file.get()), model.size());
        }
        ASSERT_TRUE(ReadAll(file.get()) == model);
        // Closed and opened again, so that the comparison is with what was stored and not with
        // what the handle remembers.
        file.reset();
        ASSERT_TRUE(ReadAll(Open(FILEIO_OPEN_ACCESS_READ).get()) == model);
    }
}

TEST_F(EncFileTest, OldDataStaysHiddenWhenAFileGrowsAgain) {
    OwnedEncFile file = Create();
    Write(file.get(), std::string(3 * dataSize, 'x'));
    file.reset();
    // The block with the new end may be in the cache or not, and growth begins in it or behind it.
    for (const bool cached : {false, true}) {
        // With the new end at 100, growth to 200 stays in its block, 8128 ends one block later,
        // and 12192 is the old size again.
        for (const uint64_t grownTo : {uint64_t{200}, 2 * dataSize, 3 * dataSize}) {
            file = Open();
            char byte;
            // Reading at 0 brings in the block that will hold the new end, reading at 8128 a
            // different one.
            EncFile_Seek(file.get(), cached ? 0 : 2 * dataSize, SEEK_SET);
            EncFile_Read(file.get(), &byte, 1, nullptr);
            EXPECT_TRUE(EncFile_Truncate(file.get(), 100));
            EXPECT_TRUE(EncFile_Truncate(file.get(), grownTo));
            // The x from 100 on are still in the stored block after the cut, so they have to be
            // cleared before they can become part of the file again.
            EXPECT_EQ(ReadAll(file.get()),
                      std::string(100, 'x') + std::string(grownTo - 100, '\0'));
            // Fills the file again for the next case, and the close behind it makes that case
            // start without cached blocks.
            EncFile_Seek(file.get(), 0, SEEK_SET);
            Write(file.get(), std::string(3 * dataSize, 'x'));
            file.reset();
        }
    }
}

TEST_F(EncFileTest, AFullDiskTakesChangesInPlace) {
    const std::string text = Text(300000, 1);
    OwnedEncFile file = Create();
    Write(file.get(), text);
    ASSERT_EQ(EncFile_Commit(file.get()), FILEIO_SUCCESS);
    // The limit on the file size stands in for a full disk. Writing beyond it raises SIGXFSZ,
    // which would end the process; ignored, it lets the write fail with an error instead.
    const auto signalled = signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Leaves two blocks to grow. The hard limit stays as it is, since without privileges it
    // couldn't be raised again.
    const rlimit tight = {FileIO_GetSizeByPath(path.c_str()) + 2 * blockSize, limit.rlim_max};
    std::string expected = text;
    const auto change = [&](uint64_t start, size_t length) {
        EncFile_Seek(file.get(), static_cast<int64_t>(start), SEEK_SET);
        Write(file.get(), std::string(length, 'X'));
        expected.resize(std::max<size_t>(expected.size(), start + length));
        expected.replace(start, length, length, 'X');
    };
    change(5, 10000);  // still has room elsewhere
    setrlimit(RLIMIT_FSIZE, &tight);
    // Touches about 25 blocks, far more than the two that could be added, so they can't all be
    // written to new places first.
    change(50, 100000);
    change(200000, 10);
    EXPECT_EQ(EncFile_Commit(file.get()), FILEIO_SUCCESS);
    change(20000, 20000);
    // Ends at 301990, while the 74 data blocks of the text hold 300736 bytes, so this change needs
    // one more block.
    change(text.size() - 10, 2000);
    EXPECT_EQ(ReadAll(file.get()), expected);
    // What doesn't fit at all costs nothing of the rest, and no space.
    EXPECT_FALSE(EncFile_Truncate(file.get(), 1000000));
    EXPECT_EQ(errno, ENOSPC);
    file.reset();
    // At most the old size and the one block by which the file grew: the space used in between was
    // given back.
    EXPECT_LE(ReadFile(path).size(), tight.rlim_cur - blockSize);
    // Limit and signal belong to the whole process, so both are put back for what follows.
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, signalled);
    EXPECT_EQ(ReadAll(Open().get()), expected);
}

TEST_F(EncFileTest, DamageIsNoticedAndNamed) {
    OwnedEncFile file = Create();
    // Three data blocks behind the header, the last with 100 bytes in use.
    Write(file.get(), Text(2 * dataSize + 100, 1));
    file.reset();
    const std::string stored = ReadFile(path);
    EXPECT_EQ(OpenError(nullptr), ENCFILE_NEED_KEY);
    EXPECT_EQ(OpenError(GenerateKey("AES-256").get()), ENCFILE_BAD_MAC);

    // Reads all of the contents in one call, so that damage in any of the blocks is met. It opens
    // for writing as well, to show below that even then nothing is written.
    const auto readError = [&] {
        EncFile* opened;
        EncFileError error = EncFile_Open(&opened, path.c_str(), readWrite, FILEIO_OPEN, key.get());
        char data[2 * dataSize + 100];
        if (error == FILEIO_SUCCESS) {
            error = EncFile_Read(opened, data, sizeof data, nullptr);
        }
        EncFile_Close(opened);
        return error;
    };
    std::mt19937 random(1);
    // Tries each byte of the header and then goes on in random steps of up to 50. Each round
    // starts from the intact bytes and flips a single bit.
    for (size_t i = 0; i < stored.size(); i += i < 48 ? 1 : 1 + random() % 50) {
        std::string changed = stored;
        changed[i] = static_cast<char>(changed[i] ^ (1 << random() % 8));
        WriteFile(path, changed);
        const EncFileError error = readError();
        // Damage in the first 32 bytes may be refused for the value of a field before the code is
        // checked. From byte 32 on, only the code can tell.
        EXPECT_TRUE(error == ENCFILE_BAD_MAC ||
                    (i < 32 && (error == ENCFILE_BAD_MAGIC || error == ENCFILE_BAD_VERSION ||
                                error == ENCFILE_CORRUPT)))
            << "byte " << i << ": " << error;
    }
    // Nothing was written to the damaged file.
    EXPECT_EQ(ReadFile(path).size(), stored.size());

    // One byte less already contradicts the size in the header, as does a header without the
    // blocks it speaks of. With 47 bytes even the 48 of the header can't be read, which is a
    // different error.
    const struct {
        size_t size;
        EncFileError error;
    } cuts[] = {{stored.size() - 1, ENCFILE_CORRUPT},
                {blockSize, ENCFILE_CORRUPT},
                {blockSize - 1, ENCFILE_CORRUPT},
                {47, FILEIO_END_OF_FILE}};
    for (const auto& cut : cuts) {
        WriteFile(path, stored.substr(0, cut.size));
        EXPECT_EQ(readError(), cut.error) << cut.size << " bytes left";
    }
    WriteFile(path, "");
    EXPECT_EQ(OpenError(key.get()), ENCFILE_BAD_MAGIC);

    // Cut while it is open.
    WriteFile(path, stored);
    file = Open(FILEIO_OPEN_ACCESS_READ);
    // The open had found everything in order, so the read itself has to notice that its block is
    // gone.
    ASSERT_EQ(truncate(path.c_str(), blockSize), 0);
    char byte;
    EXPECT_EQ(EncFile_Read(file.get(), &byte, 1, nullptr), ENCFILE_CORRUPT);
}

TEST_F(EncFileTest, CompressedFilesAreRowsOfRecords) {
    std::mt19937 random(1);
    std::string model;
    OwnedEncFile file = Create(ENCFILE_COMPRESSED);
    for (int i = 0; i < 60; i++) {
        // Nine of ten records stay below 300 bytes, and every tenth may have up to 299999, so that
        // small and large ones follow each other.
        const size_t length = random() % (i % 10 == 0 ? 300000 : 300);
        const std::string data = random() % 2 == 0 ? Text(length, i) : std::string(length, 'x');
        Write(file.get(), data);
        model += data;
    }
    EXPECT_EQ(EncFile_GetSize(file.get()), model.size());
    // Pieces of 777 bytes start and end inside records, while the large ones take many records at
    // once.
    EXPECT_TRUE(ReadAll(file.get(), 777) == model);
    EXPECT_TRUE(ReadAll(file.get()) == model);
    // At the end it goes on, elsewhere the records behind would become unreadable.
    Write(file.get(), "end");
    file.reset();
    file = Open();
    // After opening the position is at the start, where a write would go over existing records.
    // ESPIPE says that the place is wrong, not the file.
    EXPECT_EQ(EncFile_Write(file.get(), "x", 1, nullptr), FILEIO_ERROR);
    EXPECT_EQ(errno, ESPIPE);
    EXPECT_TRUE(ReadAll(file.get()) == model + "end");

    // Only the two ends can be reached: the end directly, and the start by a negative result such
    // as this far step back. Other targets give UINT64_MAX.
    EXPECT_EQ(EncFile_Seek(file.get(), 0, SEEK_SET), UINT64_MAX);
    EXPECT_EQ(EncFile_Seek(file.get(), 0, SEEK_END), model.size() + 3);
    EXPECT_EQ(EncFile_Seek(file.get(), -1000000000, SEEK_CUR), 0U);
    EXPECT_FALSE(EncFile_Truncate(file.get(), 5));
    file.reset();

    // What is stored: short records as they are, others compressed where that helps.
    file = Create(ENCFILE_COMPRESSED);
    // Closing isn't needed between the two writes: each write of its own makes a record.
    Write(file.get(), std::string(15, 'x'));
    Write(file.get(), std::string(4096, '\0'));
    file.reset();
    const std::string stored = ReadFile(path);
    const std::string plain = Decipher(key.get(), stored, 1);
    uint64_t records[2][2];
    // A record starts with two numbers of 8 bytes, the length of the data and the length as
    // stored. The first record has 16 + 15 bytes, so the second starts at 31.
    memcpy(records[0], &plain[0], 16);
    memcpy(records[1], &plain[31], 16);
    EXPECT_EQ(records[0][0], 15U);
    EXPECT_EQ(records[0][1], 15U);
    EXPECT_EQ(records[1][0], 4096U);
    // 4096 zeros shrink to less than 100 bytes, while the 15 bytes before were too few to be
    // compressed.
    EXPECT_LT(records[1][1], 100U);
    // 15 + 4096 = 4111 = 0x100F, stored with the lowest byte first. The header keeps this length
    // at offset 32, apart from the size of the stored records at 24.
    EXPECT_EQ(memcmp(&stored[32], "\x0F\x10\0\0\0\0\0\0\1\0\0\0", 12), 0)
        << "4111 bytes and the flag";
}

TEST_F(EncFileTest, DamagedRecordsAreRefused) {
    // Lengths that would wrap around when the 16 bytes before the data are added, that reach far
    // beyond the file, or of which only one is 0. The pair of 20 and 10 is possible in itself, but
    // the ten bytes of FF behind it aren't valid compressed data.
    const struct {
        uint64_t length;
        uint64_t storedLength;
    } records[] = {{1, UINT64_MAX},
                   {UINT64_MAX, 100},
                   {UINT64_MAX, UINT64_MAX},
                   {uint64_t{1} << 40, 50},
                   {20, 10},
                   {1 << 30, 1 << 30},
                   {10, 0},
                   {0, 10}};
    for (const auto& record : records) {
        // An uncompressed file that says of itself that it is compressed.
        OwnedEncFile file = Create(ENCFILE_NO_MAC);
        Write(file.get(), std::string(reinterpret_cast<const char*>(&record), sizeof record) +
                              std::string(100, '\xFF'));
        file.reset();
        std::string stored = ReadFile(path);
        stored[40] = ENCFILE_NO_MAC | ENCFILE_COMPRESSED;
        WriteFile(path, stored);
        file = Open();
        std::string data(1000, '\0');
        // The second round shows that a refused record stays refused. The reads ask for less than
        // most records claim and for more than the file has.
        for (int i = 0; i < 2; i++) {
            EXPECT_EQ(EncFile_Read(file.get(), data.data(), 5, nullptr), ENCFILE_CORRUPT)
                << record.length << " and " << record.storedLength;
            EXPECT_EQ(EncFile_Read(file.get(), data.data(), data.size(), nullptr), ENCFILE_CORRUPT);
        }
    }
}

TEST_F(EncFileTest, WithoutAKeyAFileIsPlain) {
    WriteFile(path, "plain text");
    EncFile* file;
    ASSERT_EQ(EncFile_Open(&file, path.c_str(), readWrite, FILEIO_OPEN, nullptr), FILEIO_SUCCESS);
    EXPECT_FALSE(EncFile_IsEncrypted(file));
    // Six bytes of "plain text" stay, so the write gives "plain file", and the cut to 8 leaves
    // "plain fi".
    EXPECT_EQ(EncFile_Seek(file, -4, SEEK_END), 6U);
    Write(file, "file");
    EXPECT_TRUE(EncFile_Truncate(file, 8));
    EXPECT_EQ(EncFile_GetSize(file), 8U);
    EXPECT_EQ(EncFile_Close(file), 0);
    EXPECT_EQ(ReadFile(path), "plain fi");
    EXPECT_EQ(EncFile_IsEncFile(path.c_str()), ENCFILE_BAD_MAGIC);
    // With a key the file must be an encrypted one, and its 8 bytes are fewer than a header has.
    // EncFile_IsEncFile gives another error for the same file, so callers can't rely on just one
    // of them.
    EXPECT_EQ(OpenError(key.get()), FILEIO_END_OF_FILE);
    EXPECT_EQ(EncFile_IsEncFile((folder / "missing").c_str()), FILEIO_NOT_FOUND);
    Create();
    EXPECT_EQ(EncFile_IsEncFile(path.c_str()), FILEIO_SUCCESS);
    // Nobody writes text over an encrypted file by mistake.
    EXPECT_EQ(EncFile_Open(&file, path.c_str(), FILEIO_OPEN_ACCESS_WRITE, FILEIO_OPEN, nullptr),
              ENCFILE_NEED_KEY);
    EXPECT_EQ(file, nullptr);
}

TEST_F(EncFileTest, CopiesAndNewKeys) {
    const std::string text = Text(600000, 1);
    OwnedEncFile file = Create();
    Write(file.get(), text);
    file.reset();
    const std::string copy = folder / "copy";
    const OwnedCryptoKey newKey = GenerateKey("AES-128");
    // No key for the target gives a plain copy. The last argument allows replacing a file, so the
    // same call without it fails the second time.
    EXPECT_EQ(EncFile_Copy(path.c_str(), key.get(), copy.c_str(), nullptr, false), FILEIO_SUCCESS);
    EXPECT_TRUE(ReadFile(copy) == text);
    EXPECT_EQ(EncFile_Copy(path.c_str(), key.get(), copy.c_str(), nullptr, false), FILEIO_EXISTS);
    EXPECT_TRUE(ReadFile(copy) == text);

    // Onto itself, under whatever name, or with the wrong key.
    const std::string link = folder / "link";
    ASSERT_EQ(symlink(path.c_str(), link.c_str()), 0);
    // Replacing is allowed here, so only the check for the same file keeps the source from being
    // overwritten while it is read. The link shows that comparing names isn't enough.
    for (const std::string& same : {path, link}) {
        EXPECT_EQ(EncFile_Copy(path.c_str(), key.get(), same.c_str(), newKey.get(), true),
                  FILEIO_EXISTS);
    }
    // The source is refused before the target is touched, so the old copy survives.
    EXPECT_EQ(EncFile_Copy(path.c_str(), newKey.get(), copy.c_str(), nullptr, true),
              ENCFILE_BAD_MAC);
    EXPECT_TRUE(ReadFile(copy) == text);

    EncFileRekey* rekey;
    // The keys are in the wrong order, so the old one doesn't fit and there is nothing to commit
    // or abort.
    EXPECT_EQ(EncFile_RekeyStart(path.c_str(), newKey.get(), key.get(), &rekey), ENCFILE_BAD_MAC);
    EXPECT_EQ(rekey, nullptr);
    ASSERT_EQ(EncFile_RekeyStart(path.c_str(), key.get(), newKey.get(), &rekey), FILEIO_SUCCESS);
    // Until the commit the file itself is unchanged and still opens with the old key.
    EncFile_RekeyAbort(rekey);
    EXPECT_TRUE(ReadAll(Open().get()) == text);
    ASSERT_EQ(EncFile_RekeyStart(path.c_str(), key.get(), newKey.get(), &rekey), FILEIO_SUCCESS);
    EXPECT_EQ(EncFile_RekeyCommit(rekey), FILEIO_SUCCESS);
    // Open and OpenError use the member, so it is replaced twice: by a key that has nothing to do
    // with the file, then by a copy of the new one, which is needed again below.
    key = GenerateKey("AES-256");
    EXPECT_EQ(OpenError(key.get()), ENCFILE_BAD_MAC);
    key.reset(CryptoKey_Clone(newKey.get()));
    EXPECT_TRUE(ReadAll(Open().get()) == text);
    struct stat status;
    ASSERT_EQ(stat(path.c_str(), &status), 0);
    // The file still has the mode that Create gave it, although its contents were written anew.
    EXPECT_EQ(status.st_mode & 0777, 0640U);
    // The file, its plain copy and the link.
    EXPECT_EQ(File_ListDirectory(folder.path().c_str(), nullptr), 3);  // and no copy is left

    // A copy that ends early isn't one.
    const auto signalled = signal(SIGXFSZ, SIG_IGN);
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit tight = {300000, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &tight);
    // The text needs more than 600000 bytes, twice the limit. The failure shows at the start,
    // because that is when the new copy is written, and the part of it that did fit is removed.
    EXPECT_EQ(EncFile_RekeyStart(path.c_str(), key.get(), newKey.get(), &rekey), FILEIO_NO_SPACE);
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, signalled);
    EXPECT_EQ(File_ListDirectory(folder.path().c_str(), nullptr), 3);
}

TEST_F(EncFileTest, ErrorsHaveTexts) {
    // The text for the user has the id of the message in front of the English words; the other
    // function gives the words alone.
    EXPECT_STREQ(EncFile_MsgError(ENCFILE_BAD_MAC),
                 "@&!*@*@(msg.encfile.badmac)Message authentication code mismatch.");
    EXPECT_STREQ(EncFile_ErrorEnglish(ENCFILE_NEED_KEY),
                 "Cannot open the encrypted file without a key.");
    // One type holds both kinds of errors, and those of FileIO get the text that FileIO gives
    // them.
    EXPECT_STREQ(EncFile_ErrorEnglish(FILEIO_NO_SPACE), FileIO_ErrorEnglish(FILEIO_NO_SPACE));
}

}  // namespace
