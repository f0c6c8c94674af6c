#include "net/quvError.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "base/owned.h"
#include "net/quvTranslate.h"
#include "platform/cryptoError.h"
#include "support/logCapture.h"

namespace {

TEST(QuvError, CodesHaveNamesAndTexts) {
    const struct {
        QuvError error;
        const char* name;
        const char* text;
    } cases[] = {
        {0, "QUV_OK", "The operation was successful"},
        {1, "QUV_E_FAIL", "Unknown error"},
        {0x10004, "QUV_E_FILE_NOT_FOUND", "A file was not found"},
        {25, "QUV_E_OBJECT_NOT_FOUND", "The request refers to an object that does not exist"},
        {25000, "QUV_E_REG_INCORRECT_VALUE_TYPE", "The registry value is of a different type"},
        {3013, "QUV_E_VM_NOT_ENOUGH_CPUS",
         "This virtual machine is configured to run with 2 CPUs, but the host has only 1 CPU.      "
         "                                               The virtual machine cannot be powered "
         "on."},
        {20010, "QUV_E_REG_VALUE_NOT_FOUND", "The registry value was not found"},
        {99, "QUV_E_FAIL", "Unknown error"},
        {16044, "QUV_E_FAIL", "Unknown error"},
    };
    for (const auto& one : cases) {
        EXPECT_STREQ(Quv_GetErrorName(one.error), one.name);
        EXPECT_STREQ(Quv_GetErrorText(one.error, nullptr), one.text);
        EXPECT_EQ(Quv_GetErrorText(one.error, nullptr), Quv_GetErrorText(one.error, nullptr));
        EXPECT_EQ(Quv_GetErrorMsg(one.error),
                  "@&!*@*@(msg.kilneryErrMsgId." + std::string(one.name) + ')' + one.text);
    }
    EXPECT_TRUE(Quv_CheckForFileError(4));
    EXPECT_TRUE(Quv_CheckForFileError(20004));
    EXPECT_FALSE(Quv_CheckForFileError(0x10004));
    EXPECT_FALSE(Quv_CheckForFileError(8));
}

TEST(QuvError, OtherLayersErrorsAreTranslated) {
    const LogCapture log;
    const struct {
        QuvError error;
        QuvError expected;
        const char* logged;
    } cases[] = {
        {Quv_TranslateFileioError(FILEIO_LOCK_FAILED), 15, ""},
        {Quv_TranslateFileioError(FILEIO_QUOTA_EXCEEDED), 8, ""},
        {Quv_TranslateFileioError(FILEIO_NOT_IMPLEMENTED), 1, ""},
        {Quv_TranslateAioError(AIOMGR_ASYNC), 0, ""},
        {Quv_TranslateAioError(AIOMgr_MakeError(AIOMGR_ERRNO, ENOSPC)), 8, "translated to 8\n"},
        {Quv_TranslateAioError(AIOMgr_MakeError(AIOMGR_FILEIO, FILEIO_NOT_FOUND)), 4, ""},
        {Quv_TranslateAioError(AIOMGR_END_OF_FILE), 14005, ""},
        {Quv_TranslateErrno(0), 1, "Success (0), translated to 1\n"},
        {Quv_TranslateSystemError(EIO), 7, "Quv_TranslateErrno: errno = 5\n"},
        {Quv_TranslateNbdError(11), 14010, ""},
        {Quv_TranslateNbdError(21), 14014, "received Nbd Error 21\n"},
        {Quv_TranslateNbdError(22), 1, ""},
        {Quv_TranslateCryptoError(CRYPTO_ERROR_BAD_PASSWORD), 17005, ""},
        {Quv_TranslateCryptoError(-1), 1, ""},
        {Quv_TranslateConnectError(4), 3014, ""},
        {Quv_TranslateConnectError(5), 3008, ""},
        {Quv_TranslateVmStoreError(-62), 3042, ""},
        {Quv_TranslateVmStoreError(2), 0, ""},
        {Quv_TranslateVmStoreError(3), 16, ""},
        {Quv_TranslateVmStoreErrorString("x: Login (username/password) incorrect"), 3014, ""},
        {Quv_TranslateSharedFolderError(6), 7, "Quv_TranslateSharedFolderError"},
        {Quv_TranslateSharedFolderError(14), 20004, ""},
        {Quv_TranslateGuestRegistryError(0), 1, ""},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.error, one.expected) << &one - cases;
        EXPECT_TRUE(log.has(one.logged)) << one.logged;
    }
}

TEST(QuvError, PostedMessagesAreRecognised) {
    const struct {
        const char* text;
        QuvError expected;
        const char* fileName;
    } cases[] = {
        {"I cannot find the virtual disk 'a.qld'. Out of memory.", 4, "a.qld"},
        {"Reason: Failed to lock the file ''.", 15, nullptr},
        {"Reason: Failed to lock the file 'a", 15, nullptr},
        {"Out of memory 'a'", 3011, nullptr},
        {"Busy. Failed to initialize swap file", 15, nullptr},
        {"but the host only has 1 CPU", 0, nullptr},
        {"This virtual machine is configured to run with 2 CPUs, but the host only has 1 CPU.",
         3013, nullptr},
    };
    for (const auto& one : cases) {
        QuvError error = 0;
        char* fileName = nullptr;
        EXPECT_EQ(Quv_TranslateMsgPostError(one.text, &error, &fileName), one.expected != 0);
        const Owned<char> owner(fileName);
        EXPECT_EQ(error, one.expected) << one.text;
        EXPECT_STREQ(fileName, one.fileName) << one.text;
    }
    EXPECT_EQ(Quv_GetFileNameFromMsgPostError("'a'", nullptr), QUV_E_INVALID_ARG);
}

}  // namespace
