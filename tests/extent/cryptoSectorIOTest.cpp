/*
 * Reads and writes an encrypted file through CryptoSectorCipherCtxRWv and compares the outcome
 * with a plain copy in memory. OpenFile encrypts that copy into the file one sector after another,
 * and PlainFile decrypts the file likewise, so neither goes through the call that is tested. Run
 * cuts a buffer into pieces, starts one transfer, and waits for it if it was queued. After a
 * successful write a test must update the copy before comparing it with PlainFile.
 */
#include <algorithm>
#include <cstring>

#include "extent/cryptoSectorIOInt.h"
#include "support/diskFixture.h"
#include "support/keys.h"
#include "support/testAIOMgr.h"

namespace {

// Differs from the position in the file, so that mixing up the two numbers would garble the data.
constexpr uint64_t firstSector = 1000;  // what the cipher calls the first sector of the file
constexpr uint8_t untouched = 0xEE;

struct Outcome {
    uint64_t bytes;
    ObjLibError error;
};

class CryptoSectorIOTest : public DiskTest {
protected:
    CryptoSectorIOTest() {
        const uint8_t iv[16] = {};
        cipher = CryptoSector_CipherCtxCreate(GenerateKey("XTS-AES-256").get(), iv, sizeof iv);
        std::ranges::generate(model, [&] { return random(); });
    }
    ~CryptoSectorIOTest() override {
        CryptoSector_CipherCtxRelease(cipher);
    }

    ObjHandle OpenFile(const char* manager) {
        const std::string path = folder / "data";
        std::string encrypted(model.size(), '\0');
        CryptFile(true, model.data(), encrypted.data());
        WriteFile(path, encrypted);
        ObjOpenParams params = {};
        params.objectID = path.c_str();
        params.openFlags = 3;
        params.ioManager = manager;
        ObjHandle handle = 0;
        EXPECT_EQ(ObjLib_Open(&params, &handle), OBJLIB_SUCCESS);
        return handle;
    }

    // The sector number is part of the encryption, so each sector is handled by itself: the third
    // one of the file goes by 1002.
    void CryptFile(bool encrypt, const void* input, void* output) {
        for (uint64_t at = 0; at < model.size(); at += cryptoSectorSize) {
            CryptoSector_Crypt(encrypt, cipher, firstSector + at / cryptoSectorSize,
                               static_cast<const char*>(input) + at,
                               static_cast<char*>(output) + at);
        }
    }

    std::vector<uint8_t> PlainFile() {
        const std::string encrypted = ReadFile(folder / "data");
        std::vector<uint8_t> plain(model.size());
        CryptFile(false, encrypted.data(), plain.data());
        return plain;
    }

    // Moves the buffer's first bytes, in pieces of random lengths, and waits for the outcome.
    Outcome Run(ObjHandle handle, bool write, bool queue, uint64_t sector, uint64_t length,
                std::vector<uint8_t>* buffer) {
        std::vector<struct iovec> entries;
        for (size_t at = 0; at < buffer->size();) {
            // A piece may have length 0, which adds an empty entry. The pieces cover the whole
            // buffer, even where it is longer than the transfer, so the length alone must stop it.
            const size_t piece = std::min<size_t>(random() % 900, buffer->size() - at);
            entries.push_back({buffer->data() + at, piece});
            at += piece;
        }
        Outcome outcome = {length, OBJLIB_SUCCESS};
        const ObjCompletionFn done = [](void* data, uint32_t, uint64_t bytes, ObjLibError error) {
            *static_cast<Outcome*>(data) = {bytes, error};
        };
        const ObjLibError error = CryptoSectorCipherCtxRWv(
            cipher, handle, entries.data(), static_cast<uint32_t>(entries.size()), write,
            sector * cryptoSectorSize, length, queue ? done : nullptr, &outcome,
            firstSector + sector);
        if (!queue) {
            // A direct call returns no byte count, so the length asked for stands in the outcome.
            return {length, error};
        }
        EXPECT_EQ(error, OBJLIB_QUEUED);
        // The same number of entries overwrites the array in place, so a transfer that still
        // looked at it would find null pointers.
        entries.assign(entries.size(), {nullptr, 0});  // which the caller may free by now
        // The callback writes to a local variable, so returning before it has run would leave it a
        // dangling pointer.
        while (ObjLib_Wait(handle, 0, 0) != 0) {
        }
        return outcome;
    }

    CryptoSectorCipherCtx* cipher;
    std::mt19937 random{1};
    std::vector<uint8_t> model = std::vector<uint8_t>(100 * cryptoSectorSize);
};

TEST_F(CryptoSectorIOTest, OnlyTheGivenBytesChange) {
    const TestAIOMgr manager;
    for (const char* name : {"Simple", TestAIOMgr::name}) {
        ObjHandle handle = OpenFile(name);
        for (int i = 0; i < 400; i++) {
            const bool queue = random() % 2 != 0;
            const uint64_t sector = random() % 90;
            // Arbitrary lengths alternate with multiples of 512. From sector 89 at most ten
            // sectors are touched, which stays within the 100 of the file.
            const uint64_t length = i % 2 == 0 ? 1 + random() % 5000 : 512 * (1 + random() % 10);
            const size_t start = sector * cryptoSectorSize;
            std::vector<uint8_t> buffer(length + 700, untouched);
            if (random() % 2 != 0) {
                std::generate_n(buffer.begin(), length, [&] { return random(); });
                const std::vector<uint8_t> before = buffer;
                ASSERT_EQ(Run(handle, true, queue, sector, length, &buffer).error, OBJLIB_SUCCESS);
                // The encryption may not take place in the caller's buffer.
                ASSERT_EQ(buffer, before);
                std::copy_n(buffer.begin(), length, model.begin() + start);
                // The whole file is compared, so damage to the rest of a partly written last
                // sector shows as well.
                ASSERT_EQ(PlainFile(), model) << "sector " << sector << ", length " << length;
            } else {
                const Outcome outcome = Run(handle, false, queue, sector, length, &buffer);
                ASSERT_EQ(outcome.error, OBJLIB_SUCCESS);
                ASSERT_EQ(outcome.bytes, length);
                ASSERT_EQ(memcmp(buffer.data(), model.data() + start, length), 0);
                ASSERT_TRUE(std::all_of(buffer.begin() + length, buffer.end(),
                                        [](uint8_t byte) { return byte == untouched; }));
            }
        }
        ObjLib_Close(&handle);
    }
}

TEST_F(CryptoSectorIOTest, WhatWasNotReadIsNeitherDeliveredNorWrittenBack) {
    bool failReads = false;
    uint64_t limit = UINT64_MAX;
    // Both variables are captured by reference, so changing them affects the requests that follow.
    const TestAIOMgr manager([&](TestRequest& request) {
        request.bytes = std::min(request.bytes, limit);
        return failReads && !request.write ? AIOMGR_CORRUPT : AIOMGR_SUCCESS;
    });
    ObjHandle handle = OpenFile(TestAIOMgr::name);
    std::vector<uint8_t> buffer(4096, untouched);
    limit = 1100;
    // Of the 1100 bytes that arrive, two sectors make 1024. The other 76 are part of a sector that
    // can't be decrypted, so they are neither counted nor delivered.
    EXPECT_EQ(Run(handle, false, true, 0, 4096, &buffer).bytes, 1024);
    EXPECT_TRUE(std::equal(buffer.begin(), buffer.begin() + 1024, model.begin()));
    EXPECT_EQ(std::count(buffer.begin() + 1024, buffer.end(), untouched), 3072);
    limit = UINT64_MAX;

    // The end of its last sector can't be kept.
    failReads = true;
    for (const bool queue : {false, true}) {
        // 700 bytes are one sector and 188 bytes of the next, whose other 324 must be read first.
        // As that fails, not even the complete sector may be written.
        EXPECT_NE(Run(handle, true, queue, 0, 700, &buffer).error, OBJLIB_SUCCESS);
        EXPECT_EQ(PlainFile(), model);
    }
    ObjLib_Close(&handle);
}

}  // namespace
