/*
 * Checks how data keys are kept in a set, exported into a locked key safe, and brought back with
 * the user's ring. Since a cipher context doesn't show its key, the tests compare keys by what
 * they make of the same sector of zeros. The usual path is to fill a set, export it with a ring,
 * lock the key safe, unlock it into an empty set and compare both sets. The last test takes the
 * same matter to real disks, whose key safe is read and set through an open handle.
 */
#include <cstring>

#include "base/owned.h"
#include "disk/diskLibInt.h"
#include "object/keySafe.h"
#include "platform/crypto.h"
#include "platform/cryptoDict.h"
#include "platform/cryptoSector.h"
#include "support/diskFixture.h"
#include "support/keys.h"

namespace {

using OwnedKeys = std::unique_ptr<DiskLibDataKeys, decltype(&DiskLibDataKeysDestroy)>;

// DiskLibDataKeysDestroy is passed along as the deleter, so a set goes away with its owner even
// when an assertion ends the test early.
OwnedKeys NewKeys() {
    return OwnedKeys(DiskLibDataKeysCreate(), DiskLibDataKeysDestroy);
}

// What a key makes of a sector of zeros; empty without the key.
std::string Mark(const DiskLibDataKeys* keys, uint32_t keyID) {
    CryptoSectorCipherCtx* context = DiskLibDataKeysGetCipherCtx(keys, keyID);
    std::string sector(context != nullptr ? cryptoSectorSize : 0, '\0');
    if (context != nullptr) {
        // Works in place and with the same arguments for each key, so two equal results mean equal
        // keys.
        CryptoSector_Crypt(true, context, 1, sector.data(), sector.data());
        // The context was handed out with a reference of its own, which has to be given back.
        CryptoSector_CipherCtxRelease(context);
    }
    return sector;
}

// The set holds on to what it needs, so the caller's context can be released right after adding. A
// failed ASSERT ends only this helper, not the test that called it.
void AddNewKey(DiskLibDataKeys* keys, uint32_t keyID) {
    CryptoSectorCipherCtx* context = nullptr;
    ASSERT_EQ(CryptoSector_CipherCtxGenerate("XTS-AES-256", &context), CRYPTO_ERROR_SUCCESS);
    DiskLibDataKeysAdd(keys, keyID, context);
    CryptoSector_CipherCtxRelease(context);
}

// Without a key the ring stays empty, which serves to test a user who has none. Tests pass keys
// from temporaries that are gone after the statement, so the ring has to work without them.
OwnedKeySafeUserRing RingWith(const CryptoKey* key) {
    KeySafeUserRing* ring = nullptr;
    KeySafeUserRing_Create(&ring);
    if (key != nullptr) {
        KeySafeUserRing_AddKey(ring, key);
    }
    return OwnedKeySafeUserRing(ring);
}

TEST(DiskLibCrypto, DataKeysTravelInAKeySafe) {
    const OwnedKeys keys = NewKeys();
    for (const uint32_t id : {1U, 0xFEDCBA98U, 3U}) {
        AddNewKey(keys.get(), id);
    }
    // The ID is taken, so the second key for it must be dropped and the mark must stay as it was.
    const std::string first = Mark(keys.get(), 1);
    AddNewKey(keys.get(), 1);  // too late
    EXPECT_EQ(Mark(keys.get(), 1), first);

    KeySafe* made = nullptr;
    EXPECT_EQ(DiskLibExportEncryptionKeys(RingWith(nullptr).get(), keys.get(), &made),
              DISKLIB_NOKEY);
    EXPECT_EQ(made, nullptr);
    const OwnedKeySafeUserRing ring = RingWith(GenerateKey("AES-256").get());
    ASSERT_DISK_OK(DiskLibExportEncryptionKeys(ring.get(), keys.get(), &made));
    const OwnedKeySafe keySafe(made);

    const OwnedKeys copy = NewKeys();
    const OwnedKeySafeUserRing other = RingWith(GenerateKey("AES-256").get());
    // Locking first makes sure that the keys come back only through a ring that fits.
    KeySafe_Lock(keySafe.get());
    // The error carries details beside its code, so only the code is compared. A failed try must
    // not spoil the key safe for the right ring below.
    EXPECT_EQ(DiskLibErrorCode(DiskLibUnlockKeySafe(keySafe.get(), other.get(), copy.get())),
              DISKLIB_KEYSAFE);
    ASSERT_DISK_OK(DiskLibUnlockKeySafe(keySafe.get(), ring.get(), copy.get()));
    for (const uint32_t id : {1U, 0xFEDCBA98U, 3U}) {
        EXPECT_EQ(Mark(copy.get(), id), Mark(keys.get(), id));
    }
    DiskLibDataKeysRemove(copy.get(), 3);
    EXPECT_EQ(Mark(copy.get(), 3), "");
}

// Keys are numbered from 1 and read until a number is missing. Of 1, 2, 3 and 5, the second is
// damaged and skipped, and 5 lies behind the gap at 4, which leaves two.
TEST(DiskLibCrypto, ADamagedKeyIsLeftOutAndAGapEndsTheList) {
    CryptoDict* dictionary = nullptr;
    ASSERT_EQ(CryptoDict_Create(&dictionary), CRYPTO_ERROR_SUCCESS);
    for (const int number : {1, 2, 3, 5}) {
        char* keyText = nullptr;
        size_t length = 0;
        CryptoKey_Export(GenerateKey("XTS-AES-256").get(), nullptr, &keyText, &length);
        const uint8_t iv[16] = {};
        const std::string prefix = "dataKey" + std::to_string(number);
        const std::string id = "0000000" + std::to_string(number);
        CryptoDict_Set(dictionary, (prefix + ".keyID").c_str(), id.c_str());
        CryptoDict_Set(dictionary, (prefix + ".key").c_str(), keyText);
        // Number 2 gets an IV that is one byte short of the 16 the others have.
        CryptoDict_SetBase64(dictionary, (prefix + ".iv").c_str(), iv, number == 2 ? 15 : 16);
        Crypto_Free(keyText, length);
    }
    char* text = nullptr;
    size_t length = 0;
    ASSERT_EQ(CryptoDict_Export(dictionary, 1, &text, &length), CRYPTO_ERROR_SUCCESS);
    CryptoDict_Free(dictionary);

    const OwnedKeys keys = NewKeys();
    EXPECT_EQ(DiskLibDataKeysImport(keys.get(), text, length), 2U);
    EXPECT_NE(Mark(keys.get(), 1), "");
    EXPECT_EQ(Mark(keys.get(), 2), "");
    EXPECT_NE(Mark(keys.get(), 3), "");
    EXPECT_EQ(Mark(keys.get(), 5), "");
    char* value = nullptr;
    // A single entry is looked up by its name, so the gap that ends the list of keys doesn't hide
    // number 5.
    EXPECT_TRUE(DiskLibEntryImport(text, length, "dataKey5.keyID", &value));
    EXPECT_STREQ(Owned<char>(value).get(), "00000005");
    EXPECT_FALSE(DiskLibEntryImport(text, length, "dataKey4.keyID", &value));
    // One changed bit costs the whole text, not only the entry it falls into.
    text[length / 2] ^= 1;
    EXPECT_EQ(DiskLibDataKeysImport(keys.get(), text, length), 0U);
    Crypto_Free(text, length);
}

// The source below captures nothing and reads the key from here. It points into a key that the
// test owns.
const CryptoKey* keyOfServer;

TEST(DiskLibCrypto, OneEntryOfAKeySafeChangesForAllItsUsers) {
    const OwnedCryptoKey key = GenerateKey("AES-256");
    keyOfServer = key.get();
    KeyLocator_SetSource([](const KeyLocator*, CryptoKey** found) {
        *found = CryptoKey_Clone(keyOfServer);
        return KEYLOC_ERROR_SUCCESS;
    });
    const OwnedKeySafeUserRing ring = RingWith(nullptr);
    KeySafeUserRing_AddFQID(ring.get(), "provider", "key", key.get());
    const OwnedKeys keys = NewKeys();
    AddNewKey(keys.get(), 7);
    KeySafe* made = nullptr;
    ASSERT_DISK_OK(DiskLibExportEncryptionKeys(ring.get(), keys.get(), &made));
    OwnedKeySafe keySafe(made);
    KeySafe_Lock(keySafe.get());

    // The first round adds an entry, the second removes it by passing NULL. The data key with ID 7
    // must survive both.
    for (const char* value : {"text", static_cast<const char*>(nullptr)}) {
        ASSERT_DISK_OK(DiskLibKeySafeCreateFromKeySafe(keySafe.get(), "entry", value, &made));
        // The new key safe was made from the old one, so the old one may be freed only now.
        keySafe.reset(made);
        KeySafe_Lock(made);
        ASSERT_EQ(KeySafe_Unlock(nullptr, made, ring.get()), KEYSAFE_ERROR_SUCCESS);
        const uint8_t* data = nullptr;
        size_t length = 0;
        KeySafe_GetData(made, &data, &length);
        char* found = nullptr;
        EXPECT_EQ(DiskLibEntryImport(reinterpret_cast<const char*>(data), length, "entry", &found),
                  value != nullptr);
        const Owned<char> owned(found);
        // Locked again, so that the next call has to open it with the ring by itself.
        KeySafe_Lock(made);
        const OwnedKeys copy = NewKeys();
        ASSERT_DISK_OK(DiskLibUnlockKeySafe(made, ring.get(), copy.get()));
        EXPECT_EQ(Mark(copy.get(), 7), Mark(keys.get(), 7));
    }
    // The source is shared by the whole process and would otherwise reach for a key that ends with
    // this test.
    KeyLocator_SetSource(nullptr);
}

TEST_F(DiskTest, TheKeySafeOfADiskCanBeTakenAndGiven) {
    for (const bool encrypted : {false, true}) {
        const std::string path = folder / (encrypted ? "encrypted.qld" : "plain.qld");
        DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_FLAT, path, 100);
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
        DiskLibHandle disk = Open(path, OPEN_LOCK, encrypted ? ring : nullptr);
        ASSERT_NE(disk, nullptr);
        char* text = nullptr;
        uint32_t keyID = 0;
        // A plain disk answers with success too, but with no text and with ID 0.
        EXPECT_DISK_OK(DiskLib_GetEncryptionKey(disk, &text, &keyID));
        const Owned<char> keySafe(text);
        EXPECT_EQ(keySafe != nullptr, encrypted);
        EXPECT_EQ(keyID != 0, encrypted);
        // An empty text or a zero ID is refused as an argument; a text that isn't a key safe fails
        // only when it is read.
        EXPECT_EQ(DiskLib_SetEncryptionKey(disk, "", 1), DISKLIB_INVAL);
        EXPECT_EQ(DiskLib_SetEncryptionKey(disk, "text", 0), DISKLIB_INVAL);
        EXPECT_EQ(DiskLibErrorCode(DiskLib_SetEncryptionKey(disk, "text", 1)), DISKLIB_KEYSAFE);
        if (encrypted) {
            EXPECT_DISK_OK(DiskLib_SetEncryptionKey(disk, keySafe.get(), keyID));
        }
        DiskModel model(100, 1);
        // Written after the key safe was set again, so reading it back after reopening shows that
        // the stored keys still fit the data.
        model.WriteRandomly(disk, 10, 20);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = Open(path, OPEN_LOCK, encrypted ? ring : nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
    EXPECT_EQ(DiskLib_GetEncryptionKey(nullptr, nullptr, nullptr), DISKLIB_INVAL);
}

}  // namespace
