#include "base/hostType.h"

#include <string.h>
#include <sys/time.h>
#include <sys/utsname.h>
#include <time.h>
#include <unistd.h>

#include "platform/kernel.h"

namespace {

bool SystemIsMolbane() {
    utsname system;
    return uname(&system) == 0 && strcmp(system.sysname, "Molbane") == 0;
}

}  // namespace

bool HostType_OSIsMlb() {
    static const bool detected = SystemIsMolbane();
    const KernelHost host = Kernel_GetHost();
    return host == KernelHost::Detected ? detected : host == KernelHost::Hypervisor;
}

bool HostType_OSIsSimulator() {
    static const bool marked = access("/etc/zandor/simulatedHost", F_OK) == 0;
    return marked;
}

uint64_t Hostinfo_SystemTimerNS() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec) * 1000000000 + static_cast<uint64_t>(now.tv_nsec);
}

void Hostinfo_GetTimeOfDay(int64_t* microseconds) {
    timeval now;
    gettimeofday(&now, nullptr);
    *microseconds = static_cast<int64_t>(now.tv_sec) * 1000000 + now.tv_usec;
}
