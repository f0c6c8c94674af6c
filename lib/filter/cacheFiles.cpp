// Files in which filters cache what they read, on the hypervisor's flash volume.
//
// The volume is looked for at each call: it may come and go.
#include <errno.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <string>

#include "base/owned.h"
#include "filter/filtLibInt.h"
#include "io/file.h"
#include "io/fileIO.h"
#include "io/fileVolume.h"
#include "kso/ksoInt.h"
#include "platform/kernelCalls.h"
#include "system/err.h"
#include "system/posix.h"

// In memory of the filter's.
struct FLCacheFile {
    FileIODescriptor file;
    // Where this structure was allocated; FLCacheFileClose gives it back there.
    Heap* heap;
};

namespace {

// Create and Resize take sizes in units of 1 << 20 = 1048576 bytes, and the free space is told in
// them. Unmap works in bytes.
constexpr uint32_t mebibyteShift = 20;

constexpr uint32_t lengthThin = 0x8000;
// Differs from the thin form only by the two added flags, so both kinds go through the same
// request in SetLength.
constexpr uint32_t lengthAllocated = lengthThin | KERNEL_LENGTH_ALLOCATES | KERNEL_LENGTH_ZEROES;

// Logs what the system said, which is the result.
DulseStatus Failed(const std::string& what) {
    // Copied first, since logging may change errno. For the same reason callers come here before
    // they do any cleanup.
    const int error = errno;
    Log("FiltLib: %s: \"%s\" (%d).\n", what.c_str(), Err_Errno2String(error), error);
    return FiltLibErrnoToDULSEStatus(error);
}

// --- The volume

struct __attribute__((packed)) VolumeInfo {
    uint8_t unused1[14];
    // At offset 14, which is no multiple of four: without the packing the compiler would move it
    // to 16 and shift all that follows.
    uint32_t fileSystem;
    // Anything but zero makes FindVolume pass over the volume.
    uint8_t isAway;
    uint8_t unused2[23];
    // May fill the whole array without a final null, so its length is taken with a bound.
    char name[1413];
};
// 14 + 4 + 1 + 23 = 42 bytes come before the name, and 42 + 1413 = 1455. The size is passed to
// KSO_Get along with the buffer, so the layout must not drift.
static_assert(sizeof(VolumeInfo) == 1455 && offsetof(VolumeInfo, name) == 42);

// Takes two steps: the list gives only the key of a volume, and that key is then the argument with
// which the record is asked for. On false, the record's content must not be used.
bool ReadVolume(const KSO_ParamList* volumes, uint32_t index, VolumeInfo* info) {
    const char* key;
    MLB_ReturnStatus status = KSO_ParamListGetString(volumes, index, &key);
    if (status != MLB_OK) {
        Log("FiltLib: Unable to extract string key from vol list: \"%s\" (%d).\n",
            MLB_ReturnStatusToString(status), status);
        return false;
    }
    const OwnedParamList arguments(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 1));
    // A list that couldn't be made becomes a status as well, so that one check and one message
    // below serve all three steps.
    status = arguments == nullptr ? MLB_NO_MEMORY : KSO_ParamListAddString(arguments.get(), key);
    if (status == MLB_OK) {
        status =
            KSO_Get(KSO_NODE_system_fsSwitch_volumes, arguments.get(), info, sizeof(VolumeInfo));
    }
    if (status != MLB_OK) {
        Log("FiltLib: Unable to get volume info using KSO_Get: \"%s\" (%d).\n",
            MLB_ReturnStatusToString(status), status);
    }
    return status == MLB_OK;
}

// Its path; empty when there is none.
std::string FindVolume() {
    if (FiltLibInitKSO() != DULSE_SUCCESS) {
        Log("FiltLib: Unable to initialize KSO.\n");
        return "";
    }
    KSO_ParamList* found;
    const MLB_ReturnStatus status =
        KSO_GetInstanceListAlloc(KSO_NODE_system_fsSwitch_volumes, nullptr, &found);
    if (status != MLB_OK) {
        Log("FiltLib: Unable to get KSO_NODE_system_fsSwitch_volumes: \"%s\" (%d).\n",
            MLB_ReturnStatusToString(status), status);
        return "";
    }
    // Takes over the list, so that every return from here on frees it.
    const OwnedParamList volumes(found);
    // The first volume that fits is taken. One that can't be read is logged and passed over, so it
    // doesn't hide a good one behind it.
    for (uint32_t i = 0; i < KSO_ParamListUsedCount(volumes.get()); i++) {
        VolumeInfo info;
        if (ReadVolume(volumes.get(), i, &info) && info.fileSystem == kernelFlashFileSystem &&
            info.isAway == 0) {
            return "/garn/volumes/" + std::string(info.name, strnlen(info.name, sizeof info.name));
        }
    }
    Log("FiltLib: Unable to find TRELM volume on this host.\n");
    return "";
}

// --- Files

// Empty for names that can't be, and without a volume.
std::string PathOf(const char* name) {
    constexpr size_t longestName = 125;
    // A name of 125 characters passes and one of 126 doesn't. With the suffix that makes at most
    // 128 for the file.
    if (strlen(name) > longestName) {
        Log("FiltLib: Invalid cache name: max length %zu.\n", longestName);
        return "";
    }
    // Without separators the file lies directly in the cache folder and can't be in another.
    if (strpbrk(name, "\\/") != nullptr) {
        Log("FiltLib: Invalid name: \"%s\" contains one of the following \"\\/\" invalid "
            "characters.\n",
            name);
        return "";
    }
    const std::string volume = FindVolume();
    if (volume.empty()) {
        return "";
    }
    const std::string folder = volume + "/.dulse";
    // Made on demand by whichever call comes first, including opening and deleting.
    if (!File_EnsureDirectory(folder.c_str())) {
        Log("FiltLib: Unable to create dulse cache directory: \"%s\".\n", folder.c_str());
        return "";
    }
    // On a volume named flash1, the name index gives /garn/volumes/flash1/.dulse/index.cf.
    return folder + "/" + name + ".cf";
}

DulseStatus OpenFile(const char* name, FileIODescriptor* file) {
    const std::string path = PathOf(name);
    if (path.empty()) {
        // An unsuitable name and an absent volume look the same to the caller; the log tells them
        // apart.
        return DULSE_NOT_FOUND;
    }
    // Neither caller has initialised the descriptor: one passes fresh memory, the other a plain
    // local variable.
    FileIO_Invalidate(file);
    const FileIOResult result =
        FileIO_Open(file, path.c_str(),
                    FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE |
                        FILEIO_OPEN_ACCESS_UNBUFFERED | FILEIO_OPEN_ACCESS_MANDATORY_LOCK,
                    FILEIO_OPEN);
    if (result == FILEIO_SUCCESS) {
        return DULSE_SUCCESS;
    }
    Log("FiltLib:  Failed to open cache file %s: %s\n", path.c_str(), FileIO_ErrorEnglish(result));
    // The file is opened with a mandatory lock, so a failure to get it is told apart as busy,
    // which the caller may try again.
    return result == FILEIO_LOCK_FAILED ? DULSE_BUSY
           : result == FILEIO_NOT_FOUND ? DULSE_NOT_FOUND
                                        : DULSE_FAILURE;
}

// A failure is only logged, and the caller's result stays as it was.
void CloseFile(FileIODescriptor* file) {
    if (FileIO_Close(file) != FILEIO_SUCCESS) {
        Log("FiltLib:  Failed to close cache file cleanly (errno=%u).\n", errno);
    }
}

DulseStatus SetLength(int descriptor, uint64_t mebibytes, bool isThin) {
    // The largest size that passes is 2^44 - 1. One more would become 2^64 bytes when shifted,
    // which wraps to a length of zero.
    if (mebibytes > UINT64_MAX >> mebibyteShift) {
        return DULSE_BAD_PARAM;
    }
    // A size of 3 becomes 3145728 bytes. The flags go with each change of length, so the caller
    // has to know which kind of file it is.
    KernelFileLength request = {mebibytes << mebibyteShift, isThin ? lengthThin : lengthAllocated};
    return Kernel_Ioctl(descriptor, IOCTLCMD_GARN_SET_FILE_LENGTH, &request) == 0
               ? DULSE_SUCCESS
               : Failed("Unable to set file length");
}

// The answer is written only on success. The reason for a failure goes to the log, not into the
// result.
DulseStatus AskWhetherThin(const FileIODescriptor* file, bool* isThin) {
    KernelUnmapGranularity answer = {};
    if (Kernel_Ioctl(file->descriptor, IOCTLCMD_GARN_GET_UNMAP_GRANULARITY, &answer) != 0) {
        Failed("Unable to check if cache file is thin provisioned");
        return DULSE_FAILURE;
    }
    *isThin = answer.thinProvisioned != 0;
    return DULSE_SUCCESS;
}

DulseStatus FLCacheFileCreate(const DULSE_CacheFileCreateParams* params) {
    const std::string path = PathOf(params->name);
    if (path.empty()) {
        Log("FiltLib: Unable to construct cache file path.\n");
        return DULSE_FAILURE;
    }
    // O_EXCL makes this fail for a file that exists. So the removal below can only hit a file that
    // this call has made, never an older cache.
    const int descriptor =
        Posix_Open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (descriptor == -1) {
        return Failed("Unable to create cache file " + path);
    }
    const DulseStatus status = SetLength(descriptor, params->size, params->allocate == 0);
    close(descriptor);
    // A file without its length is of no use and would block the name for the next attempt. If it
    // can't be removed, that is logged, and the caller still gets the first error.
    if (status != DULSE_SUCCESS && Posix_Unlink(path.c_str()) != 0) {
        Failed("Unable to cleanup file");
    }
    return status;
}

DulseStatus FLCacheFileDelete(const char* name) {
    const std::string path = PathOf(name);
    if (path.empty()) {
        return DULSE_NOT_FOUND;
    }
    return Posix_Unlink(path.c_str()) == 0 ? DULSE_SUCCESS
                                           : Failed("Unable to delete file " + path);
}

// Has to name the same size as the allocation in FLCacheFileOpen.
uint64_t FLCacheFileHandleSize(void) {
    return FiltLibAllocationSize(sizeof(FLCacheFile), 0);
}

void FLCacheFileClose(FLCacheFile* file) {
    // The descriptor lies in the memory that is freed next, so it is closed first.
    CloseFile(&file->file);
    FiltLibFree(file->heap, file);
}

DulseStatus FLCacheFileOpen(const char* name, Heap* heap, FLCacheFile** result,
                            int32_t* descriptor) {
    auto* file = static_cast<FLCacheFile*>(FiltLibAllocate(heap, sizeof(FLCacheFile), 0));
    if (file == nullptr) {
        return DULSE_NO_MEMORY;
    }
    // Set at once, because FLCacheFileClose reads it, also on the error path below.
    file->heap = heap;
    const DulseStatus status = OpenFile(name, &file->file);
    if (status != DULSE_SUCCESS) {
        FiltLibFree(heap, file);
        return status;
    }
    // Zero forbids changes of length for the file that is now open. If the kernel doesn't agree,
    // the open fails as a whole, and closing the handle undoes both the open and the allocation.
    uint8_t allow = 0;
    if (Kernel_Ioctl(file->file.descriptor, IOCTLCMD_GARN_ALLOW_LENGTH_CHANGE, &allow) != 0) {
        Failed(std::string("Unable to disallow length change ") + FileIO_Filename(&file->file));
        FLCacheFileClose(file);
        return DULSE_FAILURE;
    }
    // The number is only lent: it stays valid until FLCacheFileClose, which closes it.
    if (descriptor != nullptr) {
        *descriptor = file->file.descriptor;
    }
    *result = file;
    return DULSE_SUCCESS;
}

// Does what one call can do; the caller goes on from there.
DulseStatus FLCacheFileUnmap(FLCacheFile* file, uint64_t offset, uint64_t length,
                             uint64_t* unmapped) {
    // The most that one call covers, however long the range is.
    constexpr uint64_t mostBlocks = 32;
    const int64_t size = FileIO_GetSize(&file->file);
    if (size < 0) {
        Failed("Unable to get file length");
        return DULSE_FAILURE;
    }
    // The end of the file itself is refused too. It also keeps the subtraction below from
    // wrapping.
    if (offset >= static_cast<uint64_t>(size)) {
        Log("FiltLib: Unable to unmap given range: given byteOffset is not within the file.\n");
        return DULSE_BAD_PARAM;
    }
    // Only thin files can give up blocks; the answer is asked anew each time and not kept in the
    // handle.
    bool isThin;
    if (AskWhetherThin(&file->file, &isThin) != DULSE_SUCCESS) {
        return DULSE_FAILURE;
    }
    if (!isThin) {
        Log("FiltLib: Unable to unmap given range: operation not supported on contiguos files.\n");
        return DULSE_NOT_SUPPORTED;
    }
    GarnAttributes* found;
    if (File_GetGarnAttributes(FileIO_Filename(&file->file), &found) != 0) {
        return DULSE_FAILURE;
    }
    const Owned<GarnAttributes> attributes(found);
    const uint64_t block = attributes->fileBlockSize;
    const uint32_t unit = attributes->physicalSectorSize;
    // Both are divisors below.
    if (block == 0 || unit == 0) {
        return DULSE_FAILURE;
    }
    if (offset % block != 0 || length % block != 0) {
        Log("FiltLib: Unable to unmap given range: one or more of the parameters are not aligned "
            "to file block size %lu.\n",
            block);
        return DULSE_MISALIGNED;
    }
    // The smallest of what was asked, 32 blocks and the rest of the file. With blocks of 1 MiB, a
    // file of 100 MiB and a range of 64 MiB from 80 MiB on, these are 64, 32 and 20, so 20 MiB are
    // unmapped. In units of 512 bytes that is 40960 from unit 163840 on.
    length = std::min({length, mostBlocks * block, static_cast<uint64_t>(size) - offset});
    KernelUnmapRequest request = {
        .firstUnit = offset / unit,
        .numUnits = static_cast<uint32_t>(length / unit),
        .unitSize = unit,
    };
    if (Kernel_Ioctl(file->file.descriptor, IOCTLCMD_GARN_BLOCK_UNMAP, &request) != 0) {
        Failed("Unable to unmap " + std::to_string(length) + " bytes from offset " +
               std::to_string(offset));
        return DULSE_FAILURE;
    }
    // Comes from the request after the call, not from the length that was asked, as the two may
    // differ. The caller moves its offset on by this much.
    if (unmapped != nullptr) {
        *unmapped = uint64_t{request.numUnmapped} * unit;
    }
    return DULSE_SUCCESS;
}

// Doesn't use FLCacheFileOpen, which forbids other lengths.
DulseStatus FLCacheFileResize(const char* name, uint64_t size) {
    FileIODescriptor file;
    DulseStatus status = OpenFile(name, &file);
    if (status != DULSE_SUCCESS) {
        return status;
    }
    // The file stays of the kind it is: the new length is set with the flags for thin or for
    // allocated files, according to what the kernel says.
    bool isThin;
    status = AskWhetherThin(&file, &isThin);
    if (status == DULSE_SUCCESS) {
        status = SetLength(file.descriptor, size, isThin);
    }
    // Reached on failure as well, since the file is open by now.
    CloseFile(&file);
    return status;
}

// Asks the volume and not a file, so it works before there is a cache file.
DulseStatus FLCacheFileVolumeGetBlockSize(uint32_t* size) {
    const std::string volume = FindVolume();
    if (volume.empty()) {
        return DULSE_NOT_FOUND;
    }
    return File_GetGarnBlockSize(volume.c_str(), size) == 0 ? DULSE_SUCCESS : DULSE_FAILURE;
}

DulseStatus FLCacheFileVolumeFreeSpace(uint64_t* size) {
    const std::string volume = FindVolume();
    // No volume and a volume that can't be opened both end up as -1, and the caller's variable is
    // then left alone.
    const int descriptor =
        volume.empty() ? -1 : Posix_Open(volume.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor == -1) {
        return DULSE_FAILURE;
    }
    uint64_t bytes = 0;
    const int result = Kernel_Ioctl(descriptor, IOCTLCMD_GARN_GET_FREE_SPACE, &bytes);
    if (result != 0) {
        // Before the close, which could replace errno.
        Failed("Unable to get free space for " + volume);
    }
    // The size below is rounded down, so less than one mebibyte reads as zero. It is also zero
    // when the kernel gave no answer, and the status tells the two apart.
    close(descriptor);
    *size = bytes >> mebibyteShift;
    return result == 0 ? DULSE_SUCCESS : DULSE_FAILURE;
}

bool FLCacheFileVolumePresent(void) {
    return !FindVolume().empty();
}

}  // namespace

// Create, Delete and Resize go by name; Unmap and Close need the handle that Open gave.
const DULSE_CacheFileApiV1 dulseCacheFileApiV1 = {
    .Create = FLCacheFileCreate,
    .Delete = FLCacheFileDelete,
    .GetHandleSize = FLCacheFileHandleSize,
    .Open = FLCacheFileOpen,
    .Close = FLCacheFileClose,
    .Unmap = FLCacheFileUnmap,
    .Resize = FLCacheFileResize,
    .GetBlockSize = FLCacheFileVolumeGetBlockSize,
    .GetFreeSpace = FLCacheFileVolumeFreeSpace,
    .IsVolumePresent = FLCacheFileVolumePresent,
};
