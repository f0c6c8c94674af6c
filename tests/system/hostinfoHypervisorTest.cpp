#include "system/hostinfoHypervisor.h"

#include <gtest/gtest.h>

#include "base/owned.h"
#include "support/logCapture.h"
#include "system/hostinfoInt.h"

namespace {

// Most of these would end the process if they asked where nobody answers.
TEST(HostinfoHypervisor, ProbesAreSafeEverywhere) {
    const bool isGuest = (ReadCpuid(1).ecx >> 31 & 1) != 0;

    const LogCapture log;
    const Owned<char> signature(Hostinfo_HypervisorCPUIDSig());
    EXPECT_EQ(signature != nullptr, isGuest);
    EXPECT_TRUE(isGuest || !Hostinfo_HyperV());
    Hostinfo_LogHypervisorCPUID();
    EXPECT_EQ(log.has("Hypervisor not found"), !isGuest);

    EXPECT_FALSE(Hostinfo_TouchXen());
    EXPECT_FALSE(Hostinfo_TouchBackDoor());
    EXPECT_FALSE(Hostinfo_NestingSupported());
    EXPECT_FALSE(Hostinfo_VCPUInfoBackdoor(0));
    EXPECT_EQ(Hostinfo_GetNestedBuildNum(), 0u);
}

}  // namespace
