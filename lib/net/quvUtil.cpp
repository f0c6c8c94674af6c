#include "net/quvUtil.h"

#include <string.h>

#include <cstdarg>
#include <vector>

#include "base/base64.h"
#include "base/owned.h"
#include "base/str.h"
#include "base/unicode.h"
#include "net/quvTranslate.h"
#include "platform/cryptoHash.h"

uint32_t quvDebugGlobalSpewLevel = 0;
uint32_t quvApiTraceGlobalSpewLevel = 0;
uint8_t quvDebugGlobalPanicOnQuvAssert = 0;

namespace {

struct OptionName {
    int bits;  // all of them must be set
    const char* name;
};

constexpr OptionName hostOptions[] = {
    {0x1, "DONT_CREATE_POLL_THREAD"}, {0x2, "NEVER_MOUNT_VMS"},
    {0x4, "START_AS_DAEMON"},         {0x40, "DONT_INIT_LOGGING"},
    {0x80, "DONT_INIT_COM"},          {0x400, "VMS_ALWAYS_OPEN_ONCE"},
    {0x800, "NEVER_USE_SYMLINKS"},    {0x1000, "HOT_DEVICE_OPS_DONT_UPDATE_STATE"},
};

constexpr OptionName vmOpenOptions[] = {
    {0x1, "DONT_MOUNT_IN_VMSTORE"},        {0x2, "HEADLESS"},
    {0x8, "ENABLE_MSG_AUTOANSWER"},        {0x10, "CONNECT_EXISTING_VMSTORE"},
    {0x40, "ADD_XML_FILE_TO_EXISTING_VM"}, {0x80, "FAIL_ON_EXISTING_VM"},
    {0x200, "DISABLE_MSG_AUTOANSWER"},     {0x400, "MOUNT_VM_IN_VMSTORE"},
    {0x800, "TEMP_VMSTORE_MOUNT"},         {0x1000, "DONT_CHECK_LOCKS"},
    {0x2000, "REQUIRES_VMSTORE"},
};

constexpr OptionName vmPowerOpOptions[] = {
    {0x1, "RUN_SCRIPTS"},
    {0x2, "DONT_RUN_SCRIPTS"},
    {0x4, "REQUIRE_SCRIPTS"},
    {0x8, "DONT_WAIT_FOR_SCRIPTS"},
    {0x20, "USE_POWERTYPE_CONFIG"},
    {0x40, "DELETE_SUSPEND_STATE"},
    {0x80, "SUPPRESS_SNAPSHOT_POWERON"},
    {0x100, "CONNECT_TO_RUNNING_VM"},
    {0x600, "LAUNCH_SEPARATE_GUI"},
    {0x200, "LAUNCH_GUI"},
    {0x800, "VERBOSE"},
    {0x1000, "START_VM_PAUSED"},
};

template <size_t count>
char* Names(const OptionName (&names)[count], char* buffer, int size, int options) {
    if (size <= 0) {
        return buffer;
    }
    int used = 0;
    buffer[0] = '\0';
    for (const OptionName& option : names) {
        if ((options & option.bits) != option.bits) {
            continue;
        }
        const int length =
            Str_Snprintf(buffer + used, size - used, "%s%s", used == 0 ? "" : " | ", option.name);
        if (length < 0) {
            buffer[used] = '\0';  // no part of a name
        } else {
            used += length;
        }
    }
    return buffer;
}

}  // namespace

bool Quv_IsValidString(const char* text) {
    return Unicode_IsBufferValid(text, -1, STRING_ENCODING_UTF8);
}

QuvError QuvCrypto_ComputeHash(int algorithm, const void* data, size_t length, char** digest) {
    if (data == nullptr || length == 0 || digest == nullptr) {
        return QUV_E_INVALID_ARG;
    }
    *digest = nullptr;
    if (algorithm != QUV_HASH_SHA1 && algorithm != QUV_HASH_SHA256) {
        return QUV_E_CRYPTO_UNKNOWN_ALGORITHM;
    }
    const CryptoHash* hash;
    CryptoError error =
        CryptoHash_FromString(algorithm == QUV_HASH_SHA1 ? "SHA-1" : "SHA-256", &hash);
    if (error != CRYPTO_ERROR_SUCCESS) {
        return Quv_TranslateCryptoError(error);
    }
    std::vector<uint8_t> bytes(CryptoHash_GetOutputSize(hash));
    error = CryptoHash_Compute(hash, data, length, bytes.data(), bytes.size());
    if (error != CRYPTO_ERROR_SUCCESS) {
        return Quv_TranslateCryptoError(error);
    }
    return Base64_EasyEncode(bytes.data(), bytes.size(), digest) ? QUV_OK : QUV_E_OUT_OF_MEMORY;
}

char* QuvHostOptionName(char* buffer, int size, int options) {
    return Names(hostOptions, buffer, size, options);
}

char* QuvVmOpenOptionName(char* buffer, int size, int options) {
    return Names(vmOpenOptions, buffer, size, options);
}

char* QuvVmPowerOpOptionName(char* buffer, int size, int options) {
    return Names(vmPowerOpOptions, buffer, size, options);
}

const char* QuvServiceProviderName(int provider) {
    switch (provider) {
        case 1:
            return "DEFAULT";
        case 2:
            return "SERVER";
        case 3:
            return "DESKTOP";
        case 10:
            return "OMBRIX_SERVER";
        default:
            return "UNKNOWN";
    }
}

QuvError QuvLogError(QuvError error, const char* function, unsigned line, const char* file,
                     const char* format, ...) {
    const char* name = error == QUV_OK ? "" : Quv_GetErrorName(error);
    const char* text = error == QUV_OK ? "" : Quv_GetErrorText(error, nullptr);
    Owned<char> message;
    if (format != nullptr && *format != '\0') {
        va_list arguments;
        va_start(arguments, format);
        message.reset(Str_SafeVasprintf(nullptr, format, arguments));
        va_end(arguments);
        text = message.get();
    }
    Log("Quv: [%s:%d]: Error %s in %s(): %s\n", file, line, name, function, text);
    return error;
}

void QuvDebugInit(uint32_t spewLevel, uint32_t apiTraceLevel, bool panicOnAssert) {
    quvDebugGlobalSpewLevel = spewLevel;
    quvApiTraceGlobalSpewLevel = apiTraceLevel;
    quvDebugGlobalPanicOnQuvAssert = panicOnAssert;
}

void QuvAssert(...) {}

const char* QuvDebug_GetFileBaseName(const char* path) {
    if (path == nullptr) {
        return "";
    }
    const char* slash = strrchr(path, '/');
    return slash == nullptr ? path : slash + 1;
}

char* QuvAllocDebugString(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    char* text = Str_Vasprintf(nullptr, format, arguments);
    va_end(arguments);
    return text;
}
