#include <filesystem>
#include <fstream>

#include "platform/cryptoKey.h"
#include "platform/keyLocator.h"
#include "support/chainFixture.h"

namespace {

using ChildTest = ChainTest;

TEST_F(ChildTest, AChainOfThirtyReadsLikeOneDisk) {
    for (const bool encrypted : {false, true}) {
        const std::string prefix = encrypted ? "e" : "d";
        const int length = encrypted ? 5 : 30;
        CreateBase(prefix + "0", DISKLIB_CREATE_MONOLITHIC_FLAT, encrypted);
        DiskModel model(capacity, 2);
        DiskLibHandle disk = OpenChain(prefix + "0");
        ASSERT_NE(disk, nullptr);
        model.WriteRandomly(disk, 50);
        for (int i = 1; i <= length; i++) {
            ASSERT_DISK_OK(CreateChild(disk, prefix + std::to_string(i)));
            EXPECT_DISK_OK(DiskLib_Close(disk));
            disk = OpenChain(prefix + std::to_string(i));
            ASSERT_NE(disk, nullptr);
            model.WriteRandomly(disk, 10);
        }
        model.ExpectEqual(disk);
        DiskLibInfo* info = nullptr;
        ASSERT_DISK_OK(DiskLib_GetInfo(disk, &info));
        EXPECT_EQ(info->numLinks, length + 1);
        DiskLib_FreeInfo(info);
        EXPECT_DISK_OK(DiskLib_Close(disk));
        disk = OpenChain(prefix + std::to_string(length), OPEN_LOCK | OPEN_RDONLY);
        ASSERT_NE(disk, nullptr);
        model.ExpectEqual(disk);
        EXPECT_DISK_OK(DiskLib_Close(disk));
    }
}

TEST_F(ChildTest, AParentThatChangedIsRefused) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT);
    DiskModel model(capacity, 3);
    DiskLibHandle base = OpenChain("base");
    model.WriteRandomly(base, 3);
    ASSERT_DISK_OK(CreateChild(base, "child"));
    model.WriteRandomly(base, 1);  // through the handle that gave the parent its content ID
    EXPECT_DISK_OK(DiskLib_Close(base));
    DiskLibHandle disk = nullptr;
    EXPECT_EQ(DiskLib_Open(Path("child").c_str(), OPEN_LOCK | OPEN_PARENT, nullptr, &disk),
              DISKLIB_CID_MISMATCH);
}

TEST_F(ChildTest, RefusedChildrenLeaveNothing) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskLibHandle base = OpenChain("base");
    const auto countFiles = [&] {
        const std::filesystem::directory_iterator files(folder.path());
        return std::distance(begin(files), end(files));
    };
    const auto before = countFiles();
    const struct {
        const char* what;
        void (*adjust)(DiskLibCreateParam* param);
        DiskLibError expected;
    } cases[] = {
        {"other sectors",
         [](DiskLibCreateParam* param) {
             param->logicalSectorSize = param->physicalSectorSize = 4096;
         },
         DISKLIB_INVAL},
        {"a type that can't be a child",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_MONOLITHIC_FLAT; },
         DISKLIB_INVAL},
        {"legacy over new",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_LEGACY_SPARSE; },
         DISKLIB_INVAL},
        {"a type that isn't built",
         [](DiskLibCreateParam* param) { param->createType = DISKLIB_CREATE_VHDX; },
         DISKLIB_NOTSUPPORTED},
        {"the storage's own snapshot",
         [](DiskLibCreateParam* param) { param->flags = CREATE_NATIVE_SNAPSHOT; },
         DISKLIB_UNSUPPORTEDFEATURE},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        EXPECT_EQ(CreateChild(base, "child", one.adjust), one.expected);
        EXPECT_EQ(countFiles(), before);
    }
    EXPECT_EQ(CreateChild(base, "base"), DISKLIB_FILEEXISTS);  // in place of its parent
    EXPECT_DISK_OK(DiskLib_Close(base));
    base = OpenChain("base");
    EXPECT_NE(base, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(base));
}

TEST_F(ChildTest, SiblingsShareTheirParent) {
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_SPARSE);
    DiskModel model(capacity, 4);
    DiskLibHandle disk = OpenChain("base");
    model.WriteRandomly(disk, 20);
    ASSERT_DISK_OK(CreateChild(disk, "one"));
    const std::string path = Path("two");
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
    EXPECT_EQ(DiskLib_CreateSibling(disk, &param, nullptr, nullptr), DISKLIB_INVAL);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    disk = Open(Path("one"));
    EXPECT_EQ(DiskLib_CreateSibling(disk, &param, nullptr, nullptr), DISKLIB_PARTIALCHAIN);
    EXPECT_DISK_OK(DiskLib_Close(disk));

    DiskModel other = model;
    disk = OpenChain("one");
    other.WriteRandomly(disk, 20);
    EXPECT_DISK_OK(DiskLib_CreateSibling(disk, &param, nullptr, nullptr));
    other.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("two");
    ASSERT_NE(disk, nullptr);
    model.ExpectEqual(disk);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

TEST_F(ChildTest, AChainHasALastLink) {
    std::string last = "0";
    DiskLibCreateParam param = Param(DISKLIB_CREATE_MONOLITHIC_SPARSE, Path(last), 128);
    ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    const auto add = [&](const std::string& name, DiskLibOpenFlags flags, bool extra) {
        DiskLibHandle parent = Open(Path(last), OPEN_NOIO | flags);
        const std::string path = Path(name);
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(parent, path.c_str(), &param));
        param.allowExtraLink = extra;
        const DiskLibError error = DiskLib_CreateChild(parent, &param, nullptr, nullptr);
        EXPECT_DISK_OK(DiskLib_Close(parent));
        if (DiskLibOk(error)) {
            last = name;
        }
        return error;
    };
    ASSERT_DISK_OK(add("1", OPEN_PARENT, false));
    std::ifstream file(Path("1"));
    const std::string first(std::istreambuf_iterator<char>(file), {});
    const size_t hint = first.find("\"0.qld\"");
    ASSERT_NE(hint, std::string::npos);
    for (int i = 2; i < 254; i++) {  // copies of the first child, one over the other
        std::string text = first;
        text.replace(hint + 1, 1, last);
        last = std::to_string(i);
        std::ofstream(Path(last)) << text;
    }
    EXPECT_EQ(add("254", 0, false), DiskLib_MakeError(DISKLIB_SUCCESS, 1));
    EXPECT_EQ(add("255", 0, false), DISKLIB_TOOMANYREDO);
    EXPECT_EQ(add("255", OPEN_PARENT, false), DISKLIB_TOOMANYREDO);
    EXPECT_EQ(add("255", 0, true), DISKLIB_SUCCESS);
    EXPECT_EQ(add("256", 0, true), DISKLIB_TOOMANYREDO);
}

TEST_F(ChildTest, AChildIsEncryptedLikeItsParent) {
    const CryptoCipher* cipher = nullptr;
    static CryptoKey* key;
    ASSERT_EQ(CryptoCipher_FromString("AES-256", &cipher), CRYPTO_ERROR_SUCCESS);
    ASSERT_EQ(CryptoKey_Generate(cipher, &key), CRYPTO_ERROR_SUCCESS);
    ASSERT_EQ(KeySafeUserRing_Create(&ring), KEYSAFE_ERROR_SUCCESS);
    ASSERT_EQ(KeySafeUserRing_AddFQID(ring, "provider", "key", key), KEYSAFE_ERROR_SUCCESS);
    KeyLocator_SetSource([](const KeyLocator*, CryptoKey** found) {
        *found = CryptoKey_Clone(key);
        return KEYLOC_ERROR_SUCCESS;
    });
    CreateBase("base", DISKLIB_CREATE_MONOLITHIC_FLAT, true);
    DiskModel model(capacity, 13);
    DiskLibHandle disk = OpenChain("base");
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 5);
    const std::string path = Path("child");
    DiskLibCreateParam param = {};
    ASSERT_DISK_OK(DiskLib_CreateChildCreateParam(disk, path.c_str(), &param));
    EXPECT_DISK_OK(DiskLib_CreateChild(disk, &param, nullptr, nullptr));
    EXPECT_EQ(param.crypto, nullptr);
    KeyLocator_SetSource(nullptr);
    CryptoKey_Free(key);
    EXPECT_DISK_OK(DiskLib_Close(disk));
    disk = OpenChain("child");
    ASSERT_NE(disk, nullptr);
    model.WriteRandomly(disk, 5);
    model.ExpectEqual(disk);
    const CryptoCipher* used = nullptr;
    EXPECT_DISK_OK(DiskLib_GetCipher(disk, &used));
    EXPECT_NE(used, nullptr);
    EXPECT_DISK_OK(DiskLib_Close(disk));
}

}  // namespace
