#include "system/uuid.h"

#include <gtest/gtest.h>

#include <string>

#include "base/owned.h"
#include "support/hypervisorHost.h"

namespace {

TEST(UUID, BytesArePrintedInTheirOrder) {
    uint8_t id[16];
    for (int i = 0; i < 16; i++) {
        id[i] = static_cast<uint8_t>(i * 17);
    }
    EXPECT_STREQ(Owned<char>(UUID_ConvertToText(id)).get(),
                 "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff");
}

TEST(UUID, AHostHasOneIdentity) {
    const std::string made = Owned<char>(UUID_ProperHostUUID()).get();
    EXPECT_EQ(made.size(), 47u);
    EXPECT_TRUE(made.starts_with("52 "));
    const std::string host = Owned<char>(UUID_GetHostUUID()).get();
    EXPECT_TRUE(host == made || host.size() == 8) << host;
    EXPECT_EQ(Owned<char>(UUID_GetHostUUID()).get(), host);
}

TEST(UUID, TheKernelKnowsTheFirmware) {
    const KernelInterface kernel = {
        .Syscall = [](uint32_t number, const uint64_t arguments[6], int32_t*) {
            EXPECT_EQ(number, 1209u);
            *reinterpret_cast<char*>(arguments[0]) = 'a';
            return uint32_t{0};
        }};
    const HypervisorHost host(&kernel);
    EXPECT_STREQ(Owned<char>(UUID_GetHostUUID()).get(),
                 "61 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00");
}

}  // namespace
