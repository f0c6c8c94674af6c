#include "system/mlbStatus.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <string>

namespace {

TEST(MlbStatus, EveryNumberHasItsMeaning) {
    const std::string message = "@&!*@*@(msg.mlb.status.";
    const struct {
        MLB_ReturnStatus status;
        std::string text;
        const char* name;
        int32_t errorNumber;
        std::string message;
    } cases[] = {
        {0, "Success", "MLB_OK", 0, message + "MLB_OK)Success"},
        {0x2BAD0000, "Success", "MLB_OK", 0, message + "MLB_OK)Success"},
        {0xBAD0001, "Failure", "MLB_FAILURE", EINVAL, message + "MLB_FAILURE)Failure"},
        {0xBAD0132, "Device is permanently unavailable", "MLB_PERM_DEV_LOSS", EIO,
         message + "MLB_PERM_DEV_LOSS)Device is permanently unavailable"},
        {0xBAD016D, "Generic service console error", "MLB_GENERIC_LINUX_ERROR", EIO,
         message + "MLB_GENERIC_LINUX_ERROR)Generic service console error"},
        {0x2BAD0000 + ENOSPC, "No space left on device", "MLB_GENERIC_LINUX_ERROR", ENOSPC,
         "No space left on device"},
        {0x2BAD0000 + 4095, "Unknown error 4095", "MLB_GENERIC_LINUX_ERROR", 4095,
         "Unknown error 4095"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(MLB_ReturnStatusToString(c.status), c.text);
        EXPECT_STREQ(MLB_ReturnStatusToCodeStr(c.status), c.name);
        EXPECT_EQ(MLB_ReturnStatusToErrno(c.status), c.errorNumber) << c.text;
        EXPECT_EQ(MLB_ReturnStatusToMsg(c.status), c.message);
    }
    for (const MLB_ReturnStatus status :
         {1u, 0xBAD0000u, 0xBAD016Eu, 0x2BACFFFFu, 0x2BAD1000u, 0xABAD0000u, 0xFFFFFFFFu}) {
        EXPECT_STREQ(MLB_ReturnStatusToString(status), "Unknown status") << status;
        EXPECT_STREQ(MLB_ReturnStatusToCodeStr(status), "UNKNOWN") << status;
        EXPECT_EQ(MLB_ReturnStatusToErrno(status), EINVAL) << status;
        EXPECT_EQ(MLB_ReturnStatusToMsg(status), message + "MLB_FAILURE)Failure") << status;
    }
}

// A name missing from the list would shift all that follow.
TEST(MlbStatus, NamesStandAtTheKernelsNumbers) {
    EXPECT_EQ(MLB_NO_MEMORY, 0xBAD0014);
    EXPECT_EQ(MLB_NO_PERMISSION, 0xBAD005B);
    EXPECT_EQ(MLB_STORAGE_RETRY_OPERATION, 0xBAD00BE);
    EXPECT_EQ(MLB_KSO_DATA_LENGTH_MISMATCH, 0xBAD0122);
    EXPECT_EQ(MLB_GENERIC_LINUX_ERROR, 0xBAD016D);
}

}  // namespace
