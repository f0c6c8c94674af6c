#include "system/hostinfoHypervisor.h"

#include <string.h>

#include <algorithm>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "platform/log.h"
#include "system/hostinfoInt.h"

namespace {

constexpr uint32_t vendorLeaf = 0x40000000;
constexpr uint32_t interfaceLeaf = 0x40000001;
constexpr uint32_t channelLeaf = 0x40000010;

// How programs speak to our own hypervisor.
constexpr char ownSignature[] = "ZandorZandor";
constexpr uint32_t channelMagic = 0x5A4E4452;
constexpr uint16_t channelPort = 0x5A4E;

enum ChannelCommand : uint32_t {
    channelGetVersion = 10,
    channelGetVcpuInfo = 68,
    channelGetNestedBuild = 100,
    channelGetNesting = 0x2003F,
};

enum class Channel {
    Port = 1,
    Vmcall,
    Vmmcall,
};

struct Answer {
    uint32_t eax;
    uint32_t ebx;
};

bool HasHypervisor() {
    static const bool has = (ReadCpuid(1).ecx >> 31 & 1) != 0;
    return has;
}

std::string Signature(const Cpuid& vendor) {
    const uint32_t words[] = {vendor.ebx, vendor.ecx, vendor.edx};
    return {reinterpret_cast<const char*>(words), sizeof words};
}

bool IsOwnGuest() {
    return HasHypervisor() && Signature(ReadCpuid(vendorLeaf)) == ownSignature;
}

Channel FindChannel() {
    if (IsOwnGuest() && ReadCpuid(vendorLeaf).eax >= channelLeaf) {
        const uint32_t offered = ReadCpuid(channelLeaf).ecx;
        if ((offered & 2) != 0) {
            return Channel::Vmmcall;
        }
        if ((offered & 1) != 0) {
            return Channel::Vmcall;
        }
    }
    return Channel::Port;
}

Channel TheChannel() {
    static const Channel channel = FindChannel();
    return channel;
}

// Everywhere but in our own guests these instructions would end the process.
Answer Ask(ChannelCommand command) {
    if (!IsOwnGuest()) {
        return {};
    }
    uint32_t eax = channelMagic;
    uint32_t ebx = 0;
    uint32_t ecx = command;
    uint32_t edx = 0;
    switch (TheChannel()) {
        case Channel::Port:
            edx = channelPort;
            asm volatile("inl %%dx, %%eax"
                         : "+a"(eax), "+b"(ebx), "+c"(ecx), "+d"(edx)
                         :
                         : "rsi", "rdi", "memory");
            break;
        case Channel::Vmcall:
            asm volatile("vmcall"
                         : "+a"(eax), "+b"(ebx), "+c"(ecx), "+d"(edx)
                         :
                         : "rsi", "rdi", "memory");
            break;
        case Channel::Vmmcall:
            asm volatile("vmmcall"
                         : "+a"(eax), "+b"(ebx), "+c"(ecx), "+d"(edx)
                         :
                         : "rsi", "rdi", "memory");
            break;
    }
    return {eax, ebx};
}

void LogNoVendor() {
    Log("HOSTINFO: CPUID hypervisor bit is set, but no hypervisor vendor signature is present.\n");
}

// The instruction for such guests is an invalid one for all others, those that Xen virtualises in
// hardware included.
bool IsParavirtualXenGuest() {
    return ReadSystemFile("/sys/hypervisor/type").value_or("").starts_with("xen") &&
           ReadSystemFile("/sys/hypervisor/guest_type").value_or("") == "PV\n";
}

}  // namespace

char* Hostinfo_HypervisorCPUIDSig() {
    if (!HasHypervisor()) {
        return nullptr;
    }
    const Cpuid vendor = ReadCpuid(vendorLeaf);
    if (vendor.eax < vendorLeaf) {
        LogNoVendor();
    }
    const std::string signature = Signature(vendor);
    auto* text = static_cast<char*>(UtilSafeCalloc0(1, 16));
    memcpy(text, signature.data(), signature.size());
    return text;
}

char* Hostinfo_HypervisorInterfaceSig() {
    if (!HasHypervisor()) {
        return nullptr;
    }
    if (ReadCpuid(vendorLeaf).eax < interfaceLeaf) {
        Log("HOSTINFO: CPUID hypervisor bit is set, but no hypervisor interface signature is "
            "present.\n");
        return nullptr;
    }
    const uint32_t signature = ReadCpuid(interfaceLeaf).eax;
    if (signature == 0) {
        return nullptr;
    }
    auto* text = static_cast<char*>(UtilSafeCalloc0(1, 8));
    memcpy(text, &signature, sizeof signature);
    return text;
}

void Hostinfo_LogHypervisorCPUID() {
    if (!HasHypervisor()) {
        Log("HOSTINFO: Hypervisor not found. CPUID hypervisor bit is not set.\n");
        return;
    }
    const uint32_t highest = ReadCpuid(vendorLeaf).eax;
    if (highest < vendorLeaf) {
        LogNoVendor();
        return;
    }
    Log("CPUID level   %10s   %10s   %10s   %10s\n", "EAX", "EBX", "ECX", "EDX");
    for (uint32_t leaf = vendorLeaf; leaf <= std::min(highest, vendorLeaf + 0xFF); leaf++) {
        const Cpuid answer = ReadCpuid(leaf);
        Log("0x%08x    0x%08x   0x%08x   0x%08x   0x%08x\n", leaf, answer.eax, answer.ebx,
            answer.ecx, answer.edx);
    }
}

bool Hostinfo_HyperV() {
    const Owned<char> signature(Hostinfo_HypervisorCPUIDSig());
    return signature != nullptr && strcmp(signature.get(), "Microsoft Hv") == 0;
}

bool Hostinfo_TouchXen() {
    if (!IsParavirtualXenGuest()) {
        return false;
    }
    Cpuid answer = {vendorLeaf, 0, 0, 0};
    asm volatile("ud2a; .ascii \"xen\"; cpuid"
                 : "+a"(answer.eax), "=b"(answer.ebx), "+c"(answer.ecx), "=d"(answer.edx));
    if (Signature(answer) == "XenVMMXenVMM") {
        return true;
    }
    Log("Xen detected but hypervisor unrecognized (Xen variant?)\n");
    Log("CPUID 0x4000 0000: eax=%x ebx=%x ecx=%x edx=%x\n", answer.eax, answer.ebx, answer.ecx,
        answer.edx);
    return false;
}

bool Hostinfo_TouchVirtualPC() {
    return false;
}

bool Hostinfo_TouchBackDoor() {
    return TheChannel() != Channel::Port || Ask(channelGetVersion).ebx == channelMagic;
}

bool Hostinfo_NestingSupported() {
    const uint32_t answer = Ask(channelGetNesting).eax;
    return answer > 1 && answer != UINT32_MAX;
}

bool Hostinfo_VCPUInfoBackdoor(uint32_t bit) {
    const auto answer = static_cast<int32_t>(Ask(channelGetVcpuInfo).eax);
    return answer >= 0 && bit < 32 && (answer >> bit & 1) != 0;
}

uint32_t Hostinfo_GetNestedBuildNum() {
    return Ask(channelGetNestedBuild).eax;
}
