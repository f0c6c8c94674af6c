// The boundary to the hypervisor kernel: every call that only this kernel answers goes through one
// table.
//
// On Linux there is no such kernel. The default table then refuses every call, so that none of its
// numbers and flags, which mean other things there, reaches Linux. A host that runs on the
// hypervisor, and a test that simulates one, installs its own table. All functions may be called
// from any thread; install a table and choose a host type before other threads use the library.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <type_traits>

// Commands of the cluster file system, for Kernel_Ioctl on a file, a folder or a device.
enum KernelIoctlCommand : uint32_t {
    IOCTLCMD_GARN_START = 3000,
    IOCTLCMD_GARN_GET_FREE_SPACE = 3001,
    IOCTLCMD_GARN_FS_GET_ATTR = 3002,
    IOCTLCMD_GARN_GET_FILE_HANDLE = 3003,
    IOCTLCMD_GARN_SET_FILE_LENGTH = 3004,
    IOCTLCMD_GARN_DUMP_METADATA = 3012,
    IOCTLCMD_GARN_QUERY_RAW_DISK = 3014,
    IOCTLCMD_GARN_QUERY_VIRTUALDISK = 3020,
    IOCTLCMD_GARN_DISCONNECT_FH = 3024,
    IOCTLCMD_GARN_GET_PHYS_LAYOUT_EXT = 3027,
    IOCTLCMD_GARN_CHANGE_LAYOUT_1 = 3028,
    IOCTLCMD_GARN_CHANGE_LAYOUT_2 = 3029,
    IOCTLCMD_GARN_MOVEDATA = 3030,
    IOCTLCMD_GARN_DELTADISKS = 3033,
    IOCTLCMD_GARN_CHANGE_TRACKING = 3035,
    IOCTLCMD_GARN_MIRROR = 3044,
    IOCTLCMD_GARN_GET_UNMAP_GRANULARITY = 3048,
    IOCTLCMD_GARN_BLOCK_UNMAP = 3049,
    IOCTLCMD_GARN_SHRINK_DISK = 3050,
    IOCTLCMD_GARN_GET_UNIQUE_BLOCKS = 3052,
    IOCTLCMD_GARN_SWAP_FILES = 3054,
    IOCTLCMD_GARN_PLOX = 3059,
    IOCTLCMD_GARN_GET_MAX_FILE_SIZE = 3065,
    IOCTLCMD_GARN_SET_LOCK_FID = 3066,
    IOCTLCMD_GARN_GET_FSTYPE = 3070,
    IOCTLCMD_GARN_FILTERS = 3073,  // of kernelFiltersInt.h
    IOCTLCMD_GARN_XCOPY_TRANSFER_SIZE = 3077,
    IOCTLCMD_GARN_DEL_MULTIWRITER_LOCK_AT_CLOSE = 3079,
    IOCTLCMD_GARN_ALLOW_LENGTH_CHANGE = 3082,
    IOCTLCMD_GARN_SET_FILE_TYPE = 3102,
    IOCTLCMD_GARN_CONVERT_ALLOCATION = 3119,
    IOCTLCMD_GETFILELOCKINFO = 3122,
    IOCTLCMD_GARN_END = 3129,
    IOCTLCMD_SCSI = 0x2285,  // for a disk: as SG_IO of Linux, but for several commands at once
};

// What the library and its kernel compare to see that they fit together: the checksum of the
// system-call interface and the digest of the sys-info definitions.
constexpr uint32_t kernelApiChecksum = 0x5158A0C3;
constexpr char kernelDefinitionsDigest[] = "7d1f0c52a9be4e36b84c60f3ed29571a";

// The file system of flash volumes in the sys-info tree.
constexpr uint32_t kernelFlashFileSystem = 0x4D4C5254;

struct KernelInterface {
    // Returns the kernel's status. *errorNumber is 0 on entry; what is stored there becomes, with
    // its sign turned, the caller's errno.
    uint32_t (*Syscall)(uint32_t number, const uint64_t arguments[6], int32_t* errorNumber);

    // As ioctl(), for the commands above only.
    int (*Ioctl)(int descriptor, uint32_t command, void* argument);

    // As open(). `lock` is 0 or the flag of the lock that the kernel grants with the file: these
    // flags overlap those of Linux and are never part of `flags`.
    int (*Open)(const char* path, int flags, uint32_t lock, mode_t mode);
};

// Which host type the library takes itself to run on.
enum class KernelHost {
    Detected,    // by the name of the running system
    Linux,       // never the hypervisor
    Hypervisor,  // always the hypervisor
    // Linux whose files can be locked as they are opened, by flock(), as catalogs of first-class
    // disks need it. It holds among the processes that choose this.
    LockingLinux,
};

extern "C" {

// The table stays in use until the next call and belongs to the caller; NULL brings the default
// back.
void Kernel_Install(const KernelInterface* table);

void Kernel_SetHost(KernelHost host);
KernelHost Kernel_GetHost();

// Calls the kernel and sets errno when it names an error; Kernel_Syscall below is easier to call.
uint32_t Kernel_SyscallWithArguments(uint32_t number, const uint64_t arguments[6]);

// As ioctl(): -1 with errno after a failure. The commands above go to the table, all others to the
// operating system.
int Kernel_Ioctl(int descriptor, uint32_t command, void* argument);

// As open(); see KernelInterface for `lock`. On plain Linux the file is opened without.
int Kernel_Open(const char* path, int flags, uint32_t lock, mode_t mode);
}

// The kernel's status for a raw system call with up to six integers and pointers. Signed arguments
// are widened with their sign.
template <typename... Arguments>
uint32_t Kernel_Syscall(uint32_t number, Arguments... arguments) {
    static_assert(sizeof...(arguments) <= 6);
    [[maybe_unused]] const auto word = [](auto argument) {
        if constexpr (std::is_pointer_v<decltype(argument)>) {
            return static_cast<uint64_t>(reinterpret_cast<uintptr_t>(argument));
        } else {
            return static_cast<uint64_t>(argument);
        }
    };
    const uint64_t words[6] = {word(arguments)...};
    return Kernel_SyscallWithArguments(number, words);
}
