// Encrypted files as objects.
#include <errno.h>
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/fileIO.h"
#include "object/encFile.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "support/keys.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;

// A null key gives an empty ring, which the tests tell apart from having no ring at all.
OwnedKeySafeUserRing NewRing(const CryptoKey* key) {
    KeySafeUserRing* ring;
    KeySafeUserRing_Create(&ring);
    if (key != nullptr) {
        KeySafeUserRing_AddKey(ring, key);
    }
    return OwnedKeySafeUserRing(ring);
}

class EncFileBETest : public testing::Test {
protected:
    // The members are built before this body runs and destroyed after that of the destructor, so
    // the ring exists before ObjLib_Init and still after ObjLib_Exit. Handles, however, must be
    // closed within the test.
    EncFileBETest() {
        ObjLib_Init();
    }
    ~EncFileBETest() override {
        ObjLib_Exit();
    }

    // The id of a new object, or the reason why there is none.
    ObjLibError Create(const std::string& path, KeySafeUserRing* keys, DDB* extraKeys,
                       std::string* id) {
        ObjExtParams* ext;
        EXPECT_EQ(ObjLib_CreateExtParams(folder.path().c_str(), OBJ_TYPE_ENCFILE, OBJ_CLASS_GENERIC,
                                         OBJ_ALLOC_NONE, nullptr, extraKeys, &ext),
                  OBJLIB_SUCCESS);
        // ObjLib_CreateExtParams has no parameter for the ring, so it is set by hand. Freeing the
        // parameters later takes neither the ring nor the extra keys along: the tests go on using
        // the one and destroy the other themselves.
        ext->keyRing = keys;
        ObjCreateParams create = {.objectID = UtilSafeStrdup0(path.c_str()),
                                  .openAction = FILEIO_OPEN_CREATE_NEW,
                                  .access = readWrite,
                                  .mode = 0600,
                                  .extParams = ext};
        const ObjLibError error = ObjLib_Create(&create);
        *id = create.objectID;
        free(create.objectID);
        ObjLib_FreeExtParams(&ext);
        return error;
    }

    ObjLibError Open(const std::string& id, KeySafeUserRing* keys, ObjHandle* handle,
                     uint32_t flags = readWrite) {
        *handle = 0;
        // The flags replace the default instead of adding to it, so a caller that passes
        // OBJ_OPEN_NO_IO asks for no access at all.
        const ObjOpenParams open = {.objectID = id.c_str(),
                                    .openFlags = flags,
                                    .keyRing = keys,
                                    .objClass = OBJ_CLASS_GENERIC};
        return ObjLib_Open(&open, handle);
    }

    // The order matters: path needs the folder, and the ring needs the key.
    TempDir folder;
    std::string path = folder / "object";
    OwnedCryptoKey key = GenerateKey("XTS-AES-256");
    OwnedKeySafeUserRing ring = NewRing(key.get());
};

std::string Contents(ObjHandle handle) {
    uint64_t size = 0;
    EXPECT_EQ(ObjLib_GetSize(handle, &size), OBJLIB_SUCCESS);
    // Reads exactly as many bytes as the object has, since one more would give OBJLIB_READ_EOF
    // instead of success.
    std::string contents(size, '?');
    EXPECT_EQ(ObjLib_Pread(handle, contents.data(), size, 0), OBJLIB_SUCCESS);
    return contents;
}

// Every thread has pieces of its own, several of which share a block with those of others, and does
// the same to both objects.
void UseBoth(ObjHandle encrypted, ObjHandle plain, uint64_t thread, uint64_t threads,
             uint32_t seed) {
    // A write starts at most 99 bytes into its piece and has at most 800 bytes, so it ends by 899
    // and never reaches the next piece of 900. That keeps the threads apart without a lock, though
    // their pieces lie side by side.
    constexpr uint64_t pieceSize = 900;
    constexpr uint64_t pieces = 600;
    std::mt19937 random(seed);
    for (int i = 0; i < 60; i++) {
        // With 4 threads, thread 1 gets the pieces 1, 5, 9 and so on up to 597.
        const uint64_t piece = random() % (pieces / threads) * threads + thread;
        const uint64_t start = piece * pieceSize + random() % 100;
        std::string data(1 + random() % (pieceSize - 100), static_cast<char>('a' + random() % 26));
        // Marks the data with a word that the test later looks for in the stored file. Data
        // shorter than five bytes gets only the start of it, so the length stays the same.
        data.replace(0, 5, "plain", std::min<size_t>(data.size(), 5));
        if (random() % 3 != 0) {
            // The encrypted object has to come first. The plain one is then never longer, so
            // whenever a read of the plain one succeeds below, the encrypted one reaches as far,
            // even while other threads make both grow.
            ASSERT_EQ(ObjLib_Pwrite(encrypted, data.data(), data.size(), start), OBJLIB_SUCCESS);
            ASSERT_EQ(ObjLib_Pwrite(plain, data.data(), data.size(), start), OBJLIB_SUCCESS);
        }
        std::string expected(data.size(), '?');
        // Fails when nobody has written that far yet, and then there is nothing to compare.
        if (ObjLib_Pread(plain, expected.data(), expected.size(), start) == OBJLIB_SUCCESS) {
            ASSERT_EQ(ObjLib_Pread(encrypted, data.data(), data.size(), start), OBJLIB_SUCCESS);
            ASSERT_EQ(data, expected);
        }
    }
}

TEST_F(EncFileBETest, ThreadsShareAnObjectLikeAPlainOne) {
    constexpr uint64_t threads = 4;
    std::string id;
    ASSERT_EQ(Create(path, ring.get(), nullptr, &id), OBJLIB_SUCCESS);
    EXPECT_EQ(id, "encfile://" + path);
    WriteFile(folder / "plain", "");
    ObjHandle plain;
    ASSERT_EQ(Open(folder / "plain", nullptr, &plain), OBJLIB_SUCCESS);
    std::mt19937 random(1);
    // The encrypted object is closed and opened again in each round, while the plain one stays
    // open. What a round leaves behind must therefore come back from the stored file.
    for (int round = 0; round < 12; round++) {
        ObjHandle encrypted;
        ASSERT_EQ(Open(id, ring.get(), &encrypted), OBJLIB_SUCCESS);
        std::vector<std::thread> running;
        for (uint64_t i = 0; i < threads; i++) {
            // The seeds are drawn here, in the starting thread, so each thread makes the same
            // choices in every run; only their interleaving differs.
            running.emplace_back(UseBoth, encrypted, plain, i, threads, random());
        }
        for (std::thread& thread : running) {
            thread.join();
        }
        // The pieces end at 540000, so the new size may cut off data as well as add zeros behind
        // it.
        const uint64_t size = random() % 700000;
        for (const ObjHandle handle : {encrypted, plain}) {
            ASSERT_EQ(ObjLib_Truncate(handle, size, 0), OBJLIB_SUCCESS);
        }
        // Half of the rounds compare without a sync before, when changes may not be in the file
        // yet.
        if (round % 2 == 0) {
            ASSERT_EQ(ObjLib_Sync(encrypted), OBJLIB_SUCCESS);
        }
        ASSERT_TRUE(Contents(encrypted) == Contents(plain));
        ASSERT_EQ(ObjLib_Close(&encrypted), OBJLIB_SUCCESS);
        // Reads the file below the object, after the close has written what was left. Finding the
        // mark would mean that data was stored unencrypted.
        ASSERT_EQ(ReadFile(path).find("plain"), std::string::npos);
    }
    EXPECT_EQ(ObjLib_Close(&plain), OBJLIB_SUCCESS);
}

TEST_F(EncFileBETest, KeysComeFromTheRing) {
    constexpr ObjLibError noKey = 0x110003;
    const OwnedKeySafeUserRing empty = NewRing(nullptr);
    std::string id;
    // Both refused creations must leave no file behind, because the third one uses the same path
    // and FILEIO_OPEN_CREATE_NEW.
    EXPECT_EQ(Create(path, nullptr, nullptr, &id), noKey);
    EXPECT_EQ(Create(path, empty.get(), nullptr, &id), noKey);
    ASSERT_EQ(Create(path, ring.get(), nullptr, &id), OBJLIB_SUCCESS);
    ObjHandle handle;
    EXPECT_EQ(Open(id, nullptr, &handle), noKey);
    EXPECT_EQ(Open(id, empty.get(), &handle), noKey);
    EXPECT_STREQ(ObjLib_Err2String(noKey), "Encryption operation failed.");
    // The temporary key and ring live until the end of the whole statement, and so through the
    // open. A ring with some key gets further than an empty one: the error now comes from the
    // check of the file.
    const ObjLibError wrongKey = Open(id, NewRing(GenerateKey("AES-256").get()).get(), &handle);
    EXPECT_STREQ(ObjLib_Err2String(wrongKey), "Message authentication code mismatch.");
    EXPECT_EQ(Open("encfile:///nowhere", ring.get(), &handle),
              ObjLib_MakeError(OBJLIB_FILEIO, FILEIO_NOT_FOUND));
}

TEST_F(EncFileBETest, ExtraKeysChooseTheForm) {
    const struct {
        const char* name;
        const char* value;
        uint8_t flags;
    } cases[] = {{"encfile.compressed", "TRUE", ENCFILE_COMPRESSED},
                 {"encfile.compressed", "yes", 0},
                 {"encfile.nosha", "true", ENCFILE_NO_MAC}};
    for (const auto& c : cases) {
        DDB* keys = DDBCreate();
        DDBSet(keys, c.name, "%s", c.value);
        std::string id;
        EXPECT_EQ(Create(path, ring.get(), keys, &id), OBJLIB_SUCCESS);
        // Offset 40 is where the flags are stored, in a part of the file that isn't encrypted.
        // "TRUE" and "true" both count, "yes" doesn't and leaves 0.
        EXPECT_EQ(ReadFile(path)[40], c.flags) << c.name << " is " << c.value;
        DDBDestroy(keys);
        // The next case creates the same path and would fail if the file were still there.
        EXPECT_EQ(ObjLib_Unlink(id.c_str(), 0, nullptr), OBJLIB_SUCCESS);
    }
}

TEST_F(EncFileBETest, AnswersForItsObjects) {
    std::string id;
    ASSERT_EQ(Create(path, ring.get(), nullptr, &id), OBJLIB_SUCCESS);
    ObjHandle handle;
    ASSERT_EQ(Open(id, ring.get(), &handle), OBJLIB_SUCCESS);
    char text[] = "0123456789";
    EXPECT_EQ(ObjLib_Pwrite(handle, text, 10, 0), OBJLIB_SUCCESS);
    // Only 9 of the 10 bytes exist from offset 1 on.
    EXPECT_EQ(ObjLib_Pread(handle, text, 10, 1), OBJLIB_READ_EOF);

    // One buffer, and nobody to call back.
    const iovec entries[] = {{text, 4}, {text, 6}};
    // Each request breaks one rule: first two buffers, then one buffer of 4 bytes for a length of
    // 10, then a fitting length but with a completion. That callback must not run, and the
    // contents below show that no refused write got through.
    ObjIORequest request = {.entries = entries, .count = 2, .write = 1, .length = 10};
    EXPECT_EQ(ObjLib_Queue(handle, &request), OBJLIB_INVALID);
    request.count = 1;
    EXPECT_EQ(ObjLib_Queue(handle, &request), OBJLIB_INVALID);
    request.length = 4;
    request.completion = [](void*, uint32_t, uint64_t, ObjLibError) { ADD_FAILURE(); };
    EXPECT_EQ(ObjLib_Queue(handle, &request), OBJLIB_INVALID);
    EXPECT_EQ(Contents(handle), "0123456789");

    // Starts as true, so that false can only come from the call. The handle is synchronous from
    // the start: forcing that succeeds, undoing it doesn't.
    bool async = true;
    EXPECT_EQ(ObjLib_IsHandleAsync(handle, &async), OBJLIB_SUCCESS);
    EXPECT_FALSE(async);
    EXPECT_EQ(ObjLib_ForceSyncMode(handle, true), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_ForceSyncMode(handle, false), OBJLIB_INVALID);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);

    EXPECT_TRUE(ObjLib_Exists(id.c_str()));
    Owned<char> uniqueID;
    char* found = nullptr;
    EXPECT_EQ(ObjLib_GetUniqueID(id.c_str(), &found), OBJLIB_SUCCESS);
    uniqueID.reset(found);
    EXPECT_EQ(found, path);
    ObjAllocSizeInfo info = {};
    EXPECT_EQ(ObjLib_GetAllocSizeByPath(id.c_str(), 0, &info), OBJLIB_SUCCESS);
    // Two blocks of 4096, one for the header and one for the ten bytes. The logical size is that
    // of the stored file as well, not the 10 bytes that a handle would report.
    EXPECT_EQ(info.allocatedSize, 8192U);
    EXPECT_EQ(info.logicalSize, 8192U);
    EXPECT_EQ(ObjLib_SupportsSize(id.c_str(), uint64_t{3} << 30), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_SupportsSize(id.c_str(), UINT64_MAX), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_SetPolicy(id.c_str(), "", nullptr, nullptr, nullptr), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_SetPolicy(id.c_str(), "gold", nullptr, nullptr, nullptr), OBJLIB_UNSUPPORTED);

    // A handle without storage behind it needs no key, and answers for nothing in the file.
    ASSERT_EQ(Open(id, nullptr, &handle, OBJ_OPEN_NO_IO), OBJLIB_SUCCESS);
    uint64_t size;
    EXPECT_EQ(ObjLib_GetSize(handle, &size), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Pread(handle, text, 1, 0), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Truncate(handle, 0, 0), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Sync(handle), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);

    EXPECT_EQ(ObjLib_Unlink(id.c_str(), 0, nullptr), OBJLIB_SUCCESS);
    EXPECT_FALSE(ObjLib_Exists(id.c_str()));
    // The error of the system comes through inside the object error, so callers can tell a missing
    // file from other failures.
    EXPECT_EQ(ObjLib_Unlink(id.c_str(), 0, nullptr), ObjLib_MakeError(OBJLIB_ERRNO, ENOENT));
}

}  // namespace
