// Encrypted objects through the object layer.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/fileIO.h"
#include "object/keySafeUserRing.h"
#include "object/objLib.h"
#include "platform/kernel.h"
#include "support/keys.h"
#include "support/tempDir.h"

namespace {

constexpr uint32_t readWrite = FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE;
constexpr size_t block = 4096;
constexpr uint64_t dataStart = 2 * block;

OwnedKeySafeUserRing NewRing(const CryptoKey* key) {
    KeySafeUserRing* ring;
    KeySafeUserRing_Create(&ring);
    if (key != nullptr) {
        KeySafeUserRing_AddKey(ring, key);
    }
    return OwnedKeySafeUserRing(ring);
}

class EncObjTest : public testing::Test {
protected:
    EncObjTest() {
        ObjLib_Init();
    }
    ~EncObjTest() override {
        ObjLib_Exit();
    }

    ObjLibError Create(const std::string& name, KeySafeUserRing* keys, uint64_t size = 0,
                       FileIOOpenAction action = FILEIO_OPEN_CREATE_NEW) {
        ObjExtParams* ext;
        EXPECT_EQ(ObjLib_CreateExtParams(folder.path().c_str(), OBJ_TYPE_FILE, OBJ_CLASS_GENERIC,
                                         OBJ_ALLOC_NONE, nullptr, nullptr, &ext),
                  OBJLIB_SUCCESS);
        ext->keyRing = keys;
        ext->objType = keys == nullptr ? OBJ_TYPE_ENCOBJ : OBJ_TYPE_FILE;
        ObjCreateParams create = {.objectID = UtilSafeStrdup0(name.c_str()),
                                  .size = size,
                                  .openAction = action,
                                  .access = readWrite,
                                  .mode = 0600,
                                  .extParams = ext};
        const ObjLibError error = ObjLib_Create(&create);
        EXPECT_EQ(create.objectID, name);
        EXPECT_EQ(ext->keyRing, keys);
        free(create.objectID);
        ObjLib_FreeExtParams(&ext);
        return error;
    }

    ObjLibError Open(const std::string& id, KeySafeUserRing* keys, ObjHandle* handle,
                     uint32_t flags = readWrite, uint32_t action = 0) {
        *handle = 0;
        const ObjOpenParams open = {.objectID = id.c_str(),
                                    .openFlags = flags,
                                    .openAction = action,
                                    .keyRing = keys,
                                    .objClass = OBJ_CLASS_GENERIC};
        return ObjLib_Open(&open, handle);
    }

    std::string Stored() {
        std::ifstream file(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(file), {});
    }

    void Patch(off_t offset, const std::string& bytes) {
        const int file = open(path.c_str(), O_WRONLY | O_CLOEXEC);
        EXPECT_EQ(pwrite(file, bytes.data(), bytes.size(), offset),
                  static_cast<ssize_t>(bytes.size()));
        close(file);
    }

    TempDir folder;
    std::string path = folder / "object.vmem";
    OwnedCryptoKey key = GenerateKey("XTS-AES-256");
    OwnedKeySafeUserRing ring = NewRing(key.get());
};

uint64_t SizeOf(ObjHandle handle) {
    uint64_t size = 0;
    EXPECT_EQ(ObjLib_GetSize(handle, &size), OBJLIB_SUCCESS);
    return size;
}

std::string Contents(ObjHandle handle) {
    std::string contents(SizeOf(handle), '?');
    EXPECT_EQ(ObjLib_Pread(handle, contents.data(), contents.size(), 0), OBJLIB_SUCCESS);
    return contents;
}

TEST_F(EncObjTest, HoldsWhatAPlainTextHolds) {
    constexpr size_t most = 40 * block;
    std::mt19937 random(5);
    for (int run = 0; run < 6; run++) {
        SCOPED_TRACE(run);
        std::string model(run % 3 * 5000, '\0');
        ASSERT_EQ(Create(path, ring.get(), model.size()), OBJLIB_SUCCESS);
        ObjHandle handle;
        ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
        for (int step = 0; step < 150; step++) {
            const size_t offset = random() % most / (random() % 2 ? 1 : block) * 1;
            const size_t length = random() % (random() % 4 == 0 ? 10 * block : 600);
            switch (random() % 8) {
                case 0: {
                    const size_t size = random() % 3 == 0 ? offset / block * block : offset;
                    ASSERT_EQ(ObjLib_Truncate(handle, size, 0), OBJLIB_SUCCESS);
                    model.resize(size);
                    break;
                }
                case 1:
                    ASSERT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
                    ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
                    break;
                case 2:
                case 3: {
                    std::string read(length, '?');
                    const bool inside = offset + length <= model.size();
                    ASSERT_EQ(ObjLib_Pread(handle, read.data(), length, offset),
                              inside ? OBJLIB_SUCCESS : OBJLIB_READ_EOF);
                    ASSERT_TRUE(!inside || read == model.substr(offset, length));
                    break;
                }
                default: {
                    const std::string data(length, static_cast<char>('a' + step % 26));
                    ASSERT_EQ(ObjLib_Pwrite(handle, data.data(), length, offset), OBJLIB_SUCCESS);
                    if (length > 0) {
                        model.resize(std::max(model.size(), offset + length));
                        model.replace(offset, length, data);
                    }
                }
            }
            ASSERT_EQ(SizeOf(handle), model.size());
        }
        ASSERT_TRUE(Contents(handle) == model);
        EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
        for (const char letter : {'b', 'k', 'z'}) {
            EXPECT_EQ(Stored().find(std::string(12, letter)), std::string::npos);
        }
        EXPECT_EQ(ObjLib_Unlink(("encobj://" + path).c_str(), 0, folder.path().c_str()),
                  OBJLIB_SUCCESS);
    }
}

TEST_F(EncObjTest, ThreadsShareAHandle) {
    constexpr int numThreads = 4;
    ASSERT_EQ(Create(path, ring.get()), OBJLIB_SUCCESS);
    ObjHandle handle;
    ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
    std::vector<std::thread> threads;
    for (int i = 0; i < numThreads; i++) {
        threads.emplace_back([&, i] {  // all of them in the same blocks
            for (uint64_t place = i; place < 3000; place += numThreads) {
                const char value = static_cast<char>('a' + i);
                EXPECT_EQ(ObjLib_Pwrite(handle, &value, 1, place * 7), OBJLIB_SUCCESS);
                char read = 0;
                EXPECT_EQ(ObjLib_Pread(handle, &read, 1, place * 7), OBJLIB_SUCCESS);
                EXPECT_EQ(read, value);
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    const std::string contents = Contents(handle);
    for (uint64_t place = 0; place < 3000; place++) {
        ASSERT_EQ(contents[place * 7], 'a' + place % numThreads);
    }
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
}

TEST_F(EncObjTest, NoticesDamageAndWrongKeys) {
    const auto create = [&] {
        unlink(path.c_str());
        ASSERT_EQ(Create(path, ring.get(), 10000), OBJLIB_SUCCESS);
    };
    ObjHandle handle;
    create();
    const OwnedCryptoKey otherKey = GenerateKey("XTS-AES-256");
    const OwnedKeySafeUserRing other = NewRing(otherKey.get());
    EXPECT_EQ(Open(path, other.get(), &handle), OBJLIB_ENCOBJ);
    EXPECT_EQ(Open("encobj://" + path, nullptr, &handle), OBJLIB_ENCOBJ);
    const OwnedKeySafeUserRing empty = NewRing(nullptr);
    EXPECT_EQ(Create(folder / "none", empty.get()), OBJLIB_ENCOBJ);
    EXPECT_EQ(Create(folder / "none", nullptr), OBJLIB_ENCOBJ);
    EXPECT_NE(access((folder / "none").c_str(), F_OK), 0);

    struct Damage {
        off_t offset;
        std::string bytes;
        ObjLibError expected;
    };
    const Damage damages[] = {
        {0, "X", OBJLIB_ENCOBJ},
        {8, std::string(1, 2), OBJLIB_ENCOBJ},
        {12, std::string("\0\x10\0\0", 4), OBJLIB_ENCOBJ},  // the data begins in the key safe
        {12, std::string("\1\x20\0\0", 4), OBJLIB_ENCOBJ},
        {20, "X", OBJLIB_ENCOBJ},  // the size
        {72, std::string("\1\x10", 2), OBJLIB_INVALID},
        {4200, "XXXX", OBJLIB_ENCOBJ},
    };
    for (const Damage& damage : damages) {
        SCOPED_TRACE(damage.offset);
        create();
        Patch(damage.offset, damage.bytes);
        EXPECT_EQ(Open(path, ring.get(), &handle), damage.expected);
    }
    create();
    ASSERT_EQ(truncate(path.c_str(), dataStart + block), 0);
    ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
    std::string read(5000, '?');
    EXPECT_EQ(ObjLib_Pread(handle, read.data(), 4000, 0), OBJLIB_SUCCESS);
    EXPECT_NE(ObjLib_Pread(handle, read.data(), 5000, 0), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
}

TEST_F(EncObjTest, KeepsHeaderAndKeyThroughEveryOpen) {
    ASSERT_EQ(Create(path, ring.get(), 100), OBJLIB_SUCCESS);
    EXPECT_EQ(Stored().size(), dataStart + block);
    ObjHandle handle;
    ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
    EXPECT_EQ(Contents(handle), std::string(100, '\0'));
    ASSERT_EQ(ObjLib_Pwrite(handle, "data", 4, 4094), OBJLIB_SUCCESS);
    uint64_t length = 5000;
    const ObjIoctlRequest request = {.command = IOCTLCMD_GARN_SET_FILE_LENGTH, .data = &length};
    EXPECT_NE(ObjLib_Ioctl(handle, &request), OBJLIB_SUCCESS);  // no such kernel here
    EXPECT_EQ(length, 5000u);
    EXPECT_EQ(SizeOf(handle), 4098u);
    uint64_t offset = 0;
    EXPECT_EQ(ObjLib_GetDataOffset(handle, &offset), OBJLIB_SUCCESS);
    EXPECT_EQ(offset, dataStart);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);

    ASSERT_EQ(Open("encobj://" + path, ring.get(), &handle, FILEIO_OPEN_ACCESS_READ),
              OBJLIB_SUCCESS);
    EXPECT_EQ(Contents(handle).substr(4094), "data");
    EXPECT_NE(ObjLib_Pwrite(handle, "x", 1, 0), OBJLIB_SUCCESS);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_EQ(Create(path, ring.get(), 0, FILEIO_OPEN_CREATE), OBJLIB_SUCCESS);  // as it is
    ASSERT_EQ(Open(path, ring.get(), &handle, readWrite, FILEIO_OPEN_TRUNCATE), OBJLIB_SUCCESS);
    EXPECT_EQ(SizeOf(handle), 0u);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
    EXPECT_EQ(Create(path, ring.get(), 50, FILEIO_OPEN_REPLACE), OBJLIB_SUCCESS);
    ASSERT_EQ(Open(path, ring.get(), &handle), OBJLIB_SUCCESS);
    EXPECT_EQ(Contents(handle), std::string(50, '\0'));
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);

    ASSERT_EQ(Open(path, ring.get(), &handle, OBJ_OPEN_NO_IO), OBJLIB_SUCCESS);
    char byte = 0;
    EXPECT_EQ(ObjLib_Pread(handle, &byte, 1, 0), OBJLIB_UNSUPPORTED);
    EXPECT_EQ(ObjLib_Close(&handle), OBJLIB_SUCCESS);
}

}  // namespace
