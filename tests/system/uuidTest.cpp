#include "platform/kernelCalls.h"
#include "system/uuid.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "base/owned.h"
#include "support/hypervisorHost.h"

namespace {

constexpr char spaced[] = "00 01 02 03 04 05 06 07-08 09 0a 0b 0c 0d 0e 0f";
constexpr char packed[] = "00010203-0405-0607-0809-0a0b0c0d0e0f";

TEST(UUID, ConvertsBetweenItsForms) {
    UUID uuid = {};
    ASSERT_TRUE(UUID_ConvertToBin(&uuid, spaced));
    for (int i = 0; i < 16; i++) {
        EXPECT_EQ(uuid.bytes[i], i);
    }
    EXPECT_STREQ(Owned<char>(UUID_ConvertToText(&uuid)).get(), spaced);

    char buffer[37];
    EXPECT_STREQ(UUID_PackText(spaced, buffer, sizeof buffer), packed);
    EXPECT_STREQ(UUID_PackText(spaced, buffer, 9), "00010203");

    UUID other = {};
    ASSERT_TRUE(UUID_ConvertPackedToUUIDRFC4122(&other, packed));
    EXPECT_EQ(memcmp(&other, &uuid, sizeof uuid), 0);
    ASSERT_TRUE(UUID_ConvertPackedToBin(&other, packed));
    EXPECT_EQ(memcmp(other.bytes, "\3\2\1\0\5\4\7\6\x8\x9", 10), 0);
}

TEST(UUID, RefusesWhatIsNotOne) {
    const std::string text = spaced;
    UUID uuid;
    EXPECT_TRUE(UUID_ConvertToBin(&uuid, (text + "  ").c_str()));
    for (const std::string& bad :
         {text + " 10", text + "x", text.substr(0, 44), "100" + text.substr(2), std::string()}) {
        EXPECT_FALSE(UUID_ConvertToBin(&uuid, bad.c_str())) << bad;
    }
    EXPECT_FALSE(UUID_ConvertToBin(&uuid, nullptr));
    for (const char* bad : {"00010203-0405-0607-0809-0a0b0c0d0e0", "00010203 0405-0607", ""}) {
        EXPECT_FALSE(UUID_ConvertPackedToBin(&uuid, bad)) << bad;
    }
}

TEST(UUID, MarksWhatItCreates) {
    const Owned<char> first(UUID_CreateRandom());
    const Owned<char> second(UUID_CreateRandom());
    EXPECT_STRNE(first.get(), second.get());

    UUID uuid;
    ASSERT_TRUE(UUID_ConvertToBin(&uuid, first.get()));
    EXPECT_EQ(UUID_GetStyle(&uuid), UUID_STYLE_RANDOM);

    const Owned<char> server(UUID_CreateRandomWpqStyle(0x1234, UUID_STYLE_SERVER_P));
    ASSERT_TRUE(UUID_ConvertToBin(&uuid, server.get()));
    EXPECT_TRUE(UUID_IsUUIDGeneratedByThatWpqd(&uuid, 0x34));
    EXPECT_FALSE(UUID_IsUUIDGeneratedByThatWpqd(&uuid, 0x12));

    ASSERT_TRUE(UUID_CreateRandomRFC4122V4(&uuid));
    EXPECT_EQ(uuid.bytes[6] >> 4, 4);
    EXPECT_EQ(uuid.bytes[8] >> 6, 2);
}

TEST(UUID, TellsPathsAndTheHostTheSameEveryTime) {
    const Owned<char> host(UUID_GetHostUUID());
    EXPECT_STREQ(host.get(), Owned<char>(UUID_GetHostUUID()).get());

    const Owned<char> place(UUID_CreateLocation("/tmp", 0));
    EXPECT_STREQ(place.get(), Owned<char>(UUID_CreateLocation("/tmp/.", 0)).get());
    EXPECT_STRNE(place.get(), Owned<char>(UUID_CreateLocation("/tmp", 2)).get());
    EXPECT_EQ(UUID_CreateLocation("/tmp", 3), nullptr);
}

TEST(UUID, TheFirmwareNamesTheHostOnTheHypervisor) {
    const KernelInterface kernel = {
        .Syscall = [](uint32_t number, const uint64_t arguments[6], int32_t*) -> uint32_t {
            if (number == SYSCALL_GET_API_CHECKSUM) {
                *reinterpret_cast<uint32_t*>(arguments[0]) = kernelApiChecksum;
                return 0;
            }
            memset(reinterpret_cast<void*>(arguments[0]), 0xAB, sizeof(UUID));
            return number == SYSCALL_GET_FIRMWARE_UUID ? 0 : 1;
        },
        .Ioctl = nullptr,
        .Open = nullptr,
    };
    const HypervisorHost host(&kernel);
    EXPECT_STREQ(Owned<char>(UUID_GetHostUUID()).get(),
                 "ab ab ab ab ab ab ab ab-ab ab ab ab ab ab ab ab");
}

}  // namespace
