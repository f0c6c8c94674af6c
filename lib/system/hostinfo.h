// Facts about the host and the running process: names, versions, CPUs, memory, load, uptime and
// whether other processes live.
//
// Texts returned as `char*` are new and freed by the caller; those returned as `const char*` stay
// valid for the life of the process. Every function may be called from any thread.
#pragma once

#include <atomic>
#include <cstdint>

enum HostinfoProcessQuery : uint32_t {
    HOSTINFO_PROCESS_GONE = 0,
    HOSTINFO_PROCESS_EXISTS = 1,
    HOSTINFO_PROCESS_UNKNOWN = 2,
};

enum HostinfoCpuVendor : uint32_t {
    HOSTINFO_CPU_OTHER = 0,
    HOSTINFO_CPU_INTEL = 2,
    HOSTINFO_CPU_AMD = 3,
    HOSTINFO_CPU_HYGON = 6,
};

// What the processor says of itself, as it stands there: extended families and models aren't added.
struct HostinfoCpuIdInfo {
    HostinfoCpuVendor vendor;
    uint32_t version;
    uint8_t family;
    uint8_t model;
    uint8_t stepping;
    uint8_t type;
    uint32_t featuresEdx;
    uint32_t featuresEcx;
};

// Whose rights Hostinfo_GetModulePath uses.
enum HostinfoPrivilege : uint32_t {
    HOSTINFO_AS_SUPER_USER = 0,
    HOSTINFO_AS_CALLER = 1,
};

// One field of the detailed data of the operating system. Those without a value are left out of it.
struct HostinfoDetailedDataField {
    const char* name;  // NULL in the last entry
    char value[1024];
};

struct HostinfoProcessSnapshot;

extern "C" {

// --- Operating system

// The full name, a short one that tells versions apart, and all that is known, as "name='value'"
// pairs. NULL when the system doesn't say.
char* Hostinfo_GetOSName();
char* Hostinfo_GetOSGuestString();
char* Hostinfo_GetOSDetailedData();

// What these are copied from, valid while hostinfoCacheValid is set. Clearing that has them made
// anew, which is only safe while no other thread asks.
extern std::atomic<uint8_t> hostinfoCacheValid;
extern char hostinfoCachedOSName[128];
extern char hostinfoCachedOSFullName[512];
extern char hostinfoCachedDetailedData[10240];
extern HostinfoDetailedDataField detailedDataFields[11];

// The numbers of the kernel's version: major, minor, patch and one more; 0 for any other index.
int32_t Hostinfo_OSVersion(uint32_t index);
const char* Hostinfo_OSVersionString();
// 32 or 64, or -1.
int32_t Hostinfo_GetSystemBitness();
// Microseconds since the start of the system, or 0.
int64_t Hostinfo_SystemUpTime();

// --- CPUs

bool Hostinfo_GetCpuid(HostinfoCpuIdInfo* info);
// Leaves of the CPUID instruction, "leaf:EAXEBXECXEDX" in hexadecimal, with "-" between them.
char* Hostinfo_GetCpuidStr();
// -1 when it isn't known.
int32_t Hostinfo_NumCPUs();
bool Hostinfo_GetRatedCpuMhz(int32_t cpu, uint32_t* mhz);
char* Hostinfo_GetCpuDescription(uint32_t cpu);

// --- Memory, in pages of 4096 bytes, and load

// The smallest and the largest amount to plan with, and what is free now; the last may be NULL. The
// first function asks Linux, the second the hypervisor kernel: elsewhere it gives FALSE.
bool HostinfoGetLinuxMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize, uint32_t* currentSize);
bool Hostinfo_GetMemoryInfoInPages(uint32_t* minSize, uint32_t* maxSize, uint32_t* currentSize);
// Either may be NULL.
bool Hostinfo_GetSwapInfoInPages(uint32_t* total, uint32_t* free);
// A hundred times the average of the last minute.
bool Hostinfo_GetLoadAverage(uint32_t* load);
void Hostinfo_LogLoadAverage();
void Hostinfo_LogMemUsage();

// --- Names and paths

// The name of this machine, as the network knows it if it does, or NULL.
char* Hostinfo_HostName();
// The same, looked up once.
const char* Hostinfo_NameGet();
// The name of the real user, or NULL.
char* Hostinfo_GetUser();
// The path of the running program; NULL on the hypervisor kernel.
char* Hostinfo_GetModulePath(HostinfoPrivilege privilege);
// The path of the program or library that this address lies in, or NULL.
char* Hostinfo_GetLibraryPath(const void* address);

// Two numbers that tell this machine from others: a hash of its name, and its hardware address,
// which is 0 when it has none. Either may be NULL: asking for the name can take as long as a name
// server that doesn't answer.
void Hostinfo_MachineID(uint32_t* hostNameHash, uint64_t* hardwareID);

// --- Processes

HostinfoProcessQuery Hostinfo_QueryProcessExistence(int pid);
// Whether the hypervisor kernel still keeps the process; unknown on other hosts.
HostinfoProcessQuery Hostinfo_QueryProcessReaped(int pid);

// For callers that ask for many processes; here every question gets a fresh answer.
HostinfoProcessSnapshot* Hostinfo_AcquireProcessSnapshot();
void Hostinfo_ReleaseProcessSnapshot(HostinfoProcessSnapshot* snapshot);  // NULL does nothing
HostinfoProcessQuery Hostinfo_QueryProcessSnapshot(HostinfoProcessSnapshot* snapshot, int pid);
}
