// What the hypervisor kernel knows of virtual volumes and of this host.
#include <string.h>

#include "base/owned.h"
#include "base/str.h"
#include "io/fileIO.h"
#include "kso/kso.h"
#include "kso/ksoInt.h"
#include "plox/ploxLibChecks.h"
#include "plox/ploxLibDeviceInt.h"
#include "plox/ploxLibIds.h"
#include "plox/ploxLibLogInt.h"

namespace {

// The sizes that tell the forms of a namespace apart, in MiB.
constexpr uint64_t secondFormFrom = 255 * 1024;

constexpr char optionGroup[] = "PLOX";
// What PloxLib_GetConfigOpt gives for an option that can't be read. An option with this very value
// looks the same.
constexpr uint32_t noOption = 0xFFFFFFFF;

// Used both ways: the id goes in and the version comes back in the same record.
struct [[gnu::packed]] NamespaceVersion {
    // Has room for 63 characters and the end; the longest form of a volume id takes 44.
    char ploxId[64];
    uint32_t version;
};
static_assert(sizeof(NamespaceVersion) == 68);

// The first 6 bytes of a larger buffer of PLOX_CONFIG_BINDING_SIZE. Packing and the unused byte
// keep the last field at offset 5.
struct [[gnu::packed]] ConfigBinding {
    uint32_t state;
    uint8_t unused;
    uint8_t isIntact;
};
constexpr uint32_t brokenBinding = 2;

// One question to a device. The errors are those of the I/O managers.
AIOMgrError Ask(const std::string& path, const char* managerName, PloxLibCommand command,
                void* data, uint32_t length, AIOMgrError* asked) {
    AIOHandle* device;
    // There are two results: the return value is about opening the device, and the one behind the
    // pointer is about the command. The second is set only after a successful open, so callers
    // have to test the first before they look at it.
    const AIOMgrError opened = AIOMgr_OpenWithRetry(&device, path.c_str(), FILEIO_OPEN_ACCESS_READ,
                                                    FILEIO_OPEN, managerName, 0);
    if (!PloxLibIsOk(opened)) {
        return opened;
    }
    *asked = PloxLibDeviceIoctl(device, command, data, length);
    // The answer is there by now, so a failure to close is logged and doesn't change the result.
    const AIOMgrError closed = AIOMgr_Close(device);
    if (!PloxLibIsOk(closed)) {
        PLOX_WARN("Could not close handle for %s: %s", path.c_str(), AIOMgr_Err2String(closed));
    }
    return AIOMGR_SUCCESS;
}

bool AskKernelForVersion(const char* ploxId, uint32_t* version) {
    NamespaceVersion record = {};
    Str_Snprintf(record.ploxId, sizeof record.ploxId, "%s", ploxId);
    AIOMgrError asked;
    const AIOMgrError opened =
        Ask(ploxControlNode, "Simple", PLOX_GET_NAMESPACE_VERSION, &record, sizeof record, &asked);
    if (!PloxLibIsOk(opened)) {
        PLOX_REPORT("AIOMgr_OpenWithRetry (%s) failed: %s", ploxControlNode,
                    AIOMgr_Err2String(opened));
        return false;
    }
    if (!PloxLibIsOk(asked)) {
        PLOX_REPORT("%s: PLOX_GET_NAMESPACE_VERSION failed: %s", "PloxLib_GetNSVersion",
                    AIOMgr_Err2String(asked));
        return false;
    }
    *version = record.version;
    return true;
}

// The value is meaningful only after TRUE; each caller has its own substitute for a failure.
bool ReadOption(const char* name, uint32_t* value) {
    if (KSO_GetIntOption(optionGroup, name, value) != MLB_OK) {
        PLOX_REPORT("Cannot check config option: Failed to fetch");
        return false;
    }
    return true;
}

// FALSE for an instance that can't be a process.
bool AddProcess(const KSO_Param* process, KSO_ParamList* arguments) {
    // The instance is handed on with the type it was listed with, number or text.
    switch (process->type) {
        case KSO_PARAM_INT:
            return KSO_ParamListAddInt(arguments, KSO_ParamGetInt(process)) == MLB_OK;
        case KSO_PARAM_STRING:
            return KSO_ParamListAddString(arguments, KSO_ParamGetString(process)) == MLB_OK;
        default:
            return false;
    }
}

}  // namespace

PloxLibError PloxLib_GetNSVersion(const char* ploxId, const char* path, uint32_t* version) {
    // The path isn't needed when the kernel answers. If it doesn't, its failure is reported and
    // the size decides.
    if (AskKernelForVersion(ploxId, version)) {
        return PLOXLIB_SUCCESS;
    }
    // NULL for a path outside the volumes' root, and handed on like that.
    const Owned<char> containerId(PloxLib_GetContainerIDByPath(path));
    uint64_t sizeMB;
    const PloxLibError error = PloxLibGetLogicalSize(containerId.get(), ploxId, &sizeMB);
    if (error != PLOXLIB_SUCCESS) {
        PLOX_REPORT("%s: Failed to get logical size, %s", __func__, PloxLib_Err2String(error));
        return error;
    }
    *version = sizeMB < secondFormFrom ? 1 : 2;
    return PLOXLIB_SUCCESS;
}

// The buffer must have PLOX_CONFIG_BINDING_SIZE bytes. The caller gets the whole binding in it,
// also when the result is PLOXLIB_STORAGE_FAULT.
PloxLibError PloxLib_ConfigPloxBindingIoctl(const char* ploxId, void* binding) {
    AIOMgrError asked;
    const AIOMgrError opened = Ask(PloxLibDevicePath(ploxId), nullptr, PLOX_GET_CONFIG_BINDING,
                                   binding, PLOX_CONFIG_BINDING_SIZE, &asked);
    if (!PloxLibIsOk(opened)) {
        PLOX_WARN("Unable to open device to get binding - %s", AIOMgr_Err2String(opened));
        return PLOXLIB_SYSTEM;
    }
    if (!PloxLibIsOk(asked)) {
        PLOX_WARN("Unable to get binding - %s (%d)", AIOMgr_Err2String(asked),
                  AIOMgr_ErrorCode(asked));
        return PLOXLIB_SYSTEM;
    }
    ConfigBinding record;
    // Copied because nothing is known of how the caller's buffer is aligned.
    memcpy(&record, binding, sizeof record);
    // Both signs are needed for a fault: state 2 with isIntact 1 is a success, and so is any other
    // state with isIntact 0.
    return record.isIntact != 1 && record.state == brokenBinding ? PLOXLIB_STORAGE_FAULT
                                                                 : PLOXLIB_SUCCESS;
}

PloxLibError PloxLib_IsUnmapSupported(const char* ploxId, bool* isSupported) {
    *isSupported = false;
    // The device answers with a single byte, and any value but 0 counts as support. After a
    // failure the caller still finds FALSE, set at the start.
    uint8_t answer = 0;
    AIOMgrError asked;
    const AIOMgrError opened = Ask(PloxLibDevicePath(ploxId), nullptr, PLOX_GET_UNMAP_SUPPORT,
                                   &answer, sizeof answer, &asked);
    if (!PloxLibIsOk(opened)) {
        PLOX_WARN("Device open failed to get unmap support %s(%s)", ploxId,
                  AIOMgr_Err2String(opened));
        return PLOXLIB_SYSTEM;
    }
    if (!PloxLibIsOk(asked)) {
        PLOX_WARN("Unable to get unmap support status %s(%s) (%d)", ploxId,
                  AIOMgr_Err2String(asked), AIOMgr_ErrorCode(asked));
        return PLOXLIB_SYSTEM;
    }
    *isSupported = answer != 0;
    return PLOXLIB_SUCCESS;
}

uint32_t PloxLib_IsVectoredSnapSupported(void) {
    uint32_t value;
    if (!ReadOption("ploxVectoredSnapEnabled", &value)) {
        // An option that can't be read counts as switched off.
        return 0;
    }
    PLOX_LOG_AT(10, "%s: ploxVectoredSnapEnabled: %d \n", __func__, value);
    return value;
}

uint32_t PloxLib_GetConfigOpt(const char* name) {
    uint32_t value;
    if (!ReadOption(name, &value)) {
        return noOption;
    }
    PLOX_LOG_AT(10, "%s: Config option: %s, current value: %d\n", __func__, name, value);
    return value;
}

// Goes through the kernel's list of instances and asks for the name of each until one matches.
uint32_t PloxLib_ProcessLookup(const char* name) {
    KSO_ParamList* found;
    const MLB_ReturnStatus status =
        KSO_GetInstanceListAlloc(KSO_NODE_userworld_cartel, nullptr, &found);
    if (status != MLB_OK) {
        PLOX_REPORT("Process look up failed: error fetching cartel list (0x%x)", status);
        // Passed on as it is, so the result can be a status of the kernel interface as well as a
        // PLOXLIB error.
        return status;
    }
    const OwnedParamList processes(found);
    for (uint32_t i = 0; i < KSO_ParamListUsedCount(processes.get()); i++) {
        // Made anew for each instance, since it has room for one parameter. Its owner frees it at
        // the end of each round.
        const OwnedParamList arguments(KSO_ParamListCreate(KSO_PARAM_LIST_INSTANCES, 1));
        if (arguments == nullptr) {
            PLOX_REPORT("Process look up failed: Not enough memory");
            return PLOXLIB_NO_MEMORY;
        }
        if (!AddProcess(KSO_ParamListGetParam(processes.get(), i), arguments.get())) {
            // Ends the whole search, with PLOXLIB_NOT_FOUND, and not just this round.
            break;
        }
        char running[128];
        // An instance whose name can't be read is passed over. The names must agree up to their
        // ends, so "abc" doesn't find "abcd", and the comparison stays within the 128 bytes.
        if (KSO_Get(KSO_NODE_world_name, arguments.get(), running, sizeof running) == MLB_OK &&
            strncmp(running, name, sizeof running) == 0) {
            PLOX_LOG_AT(10, "Found process %s", name);
            return PLOXLIB_SUCCESS;
        }
    }
    return PLOXLIB_NOT_FOUND;
}
