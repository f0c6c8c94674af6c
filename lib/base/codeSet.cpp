#include "base/codeSet.h"

#include <sys/stat.h>
#include <unicode/putil.h>
#include <unicode/ucnv.h>
#include <unicode/udata.h>

#include <atomic>
#include <iterator>
#include <memory>
#include <string>

#include "base/codeSetInt.h"
#include "base/codeSetOld.h"
#include "base/verify.h"

namespace {

constexpr char defaultDataDirectory[] = "/etc/zandor/icu";

std::atomic<bool> isIcuReady = false;
std::atomic<bool> isIcuUnwanted = false;

bool UsesIcu() {
    return isIcuReady.load(std::memory_order_acquire) &&
           !isIcuUnwanted.load(std::memory_order_relaxed);
}

struct ConverterDeleter {
    void operator()(UConverter* converter) const {
        ucnv_close(converter);
    }
};
using Converter = std::unique_ptr<UConverter, ConverterDeleter>;

// NULL when ICU doesn't know the character set or lacks its table.
Converter OpenConverter(const char* name) {
    UErrorCode error = U_ZERO_ERROR;
    return Converter(ucnv_open(name, &error));
}

struct Callbacks {
    UConverterToUCallback toUnicode;
    UConverterFromUCallback fromUnicode;
};

// By the mode of a conversion.
constexpr Callbacks callbacks[] = {
    {UCNV_TO_U_CALLBACK_STOP, UCNV_FROM_U_CALLBACK_STOP},
    {UCNV_TO_U_CALLBACK_SUBSTITUTE, UCNV_FROM_U_CALLBACK_SUBSTITUTE},
    {UCNV_TO_U_CALLBACK_SKIP, UCNV_FROM_U_CALLBACK_SKIP},
};

bool SetToUnicode(UConverter* converter, uint32_t mode) {
    UErrorCode error = U_ZERO_ERROR;
    ucnv_setToUCallBack(converter, callbacks[mode].toUnicode, nullptr, nullptr, nullptr, &error);
    return U_SUCCESS(error);
}

bool SetFromUnicode(UConverter* converter, uint32_t mode) {
    UErrorCode error = U_ZERO_ERROR;
    ucnv_setFromUCallBack(converter, callbacks[mode].fromUnicode, nullptr, nullptr, nullptr,
                          &error);
    return U_SUCCESS(error);
}

bool ConvertWithIcu(UConverter* from, const char* buffer, size_t size, UConverter* to,
                    DynBuf* out) {
    const size_t sizeBefore = out->data == nullptr ? 0 : out->size;
    size_t room = size + 4;
    UChar pivot[1024];
    UChar* pivotSource = pivot;
    UChar* pivotTarget = pivot;
    const char* source = buffer;
    UErrorCode error;
    do {
        if (!Reserve(out, room)) {
            break;
        }
        char* target = out->data + out->size;
        error = U_ZERO_ERROR;
        ucnv_convertEx(to, from, &target, out->data + out->allocated, &source, buffer + size, pivot,
                       &pivotSource, &pivotTarget, std::end(pivot), false, true, &error);
        out->size = static_cast<size_t>(target - out->data);
        if (U_SUCCESS(error)) {
            return true;
        }
        room = out->allocated;
    } while (error == U_BUFFER_OVERFLOW_ERROR);
    out->size = sizeBefore;
    return false;
}

}  // namespace

bool CodeSet_Init(const char* dataDirectory) {
    const std::string dataFile =
        std::string(dataDirectory == nullptr ? defaultDataDirectory : dataDirectory) +
        "/" U_ICUDATA_NAME ".dat";
    struct stat status;
    if (stat(dataFile.c_str(), &status) == 0 && !S_ISDIR(status.st_mode)) {
        u_setDataDirectory(dataFile.c_str());
    }
    // One that ICU has a table for, unlike the Unicode encodings.
    isIcuReady.store(OpenConverter("windows-1252") != nullptr, std::memory_order_release);
    return true;
}

void CodeSet_DontUseIcu() {
    isIcuUnwanted = true;
}

const char* CodeSet_GetCurrentCodeSet() {
    return CodeSetOld_GetCurrentCodeSet();
}

char* CodeSet_GetAltPathName(const void*) {
    return nullptr;
}

bool CodeSet_GenericToGenericDb(const char* codeIn, const char* buffer, size_t size,
                                const char* codeOut, uint32_t mode, DynBuf* out) {
    if (buffer == nullptr || size == 0) {
        return true;
    }
    if (!UsesIcu()) {
        return CodeSetOld_GenericToGenericDb(codeIn, buffer, size, codeOut, mode, out);
    }
    if (mode >= std::size(callbacks)) {
        NOT_IMPLEMENTED();
    }
    const Converter from = OpenConverter(codeIn);
    const Converter to = OpenConverter(codeOut);
    return from && to && SetToUnicode(from.get(), mode) && SetFromUnicode(to.get(), mode) &&
           ConvertWithIcu(from.get(), buffer, size, to.get(), out);
}

bool CodeSet_GenericToGeneric(const char* codeIn, const char* buffer, size_t size,
                              const char* codeOut, uint32_t mode, char** out, size_t* outSize) {
    return ConvertToNewBuffer(out, outSize, [=](DynBuf* to) {
        return CodeSet_GenericToGenericDb(codeIn, buffer, size, codeOut, mode, to);
    });
}

// Between the forms of Unicode, ICU does nothing that the library's own conversions don't.

bool CodeSet_Utf8ToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf8ToCurrent(buffer, size, out, outSize);
}

bool CodeSet_CurrentToUtf8(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_CurrentToUtf8(buffer, size, out, outSize);
}

bool CodeSet_Utf16leToUtf8Db(const char* buffer, size_t size, DynBuf* out) {
    return CodeSetOld_Utf16leToUtf8Db(buffer, size, out);
}

bool CodeSet_Utf16leToUtf8(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf16leToUtf8(buffer, size, out, outSize);
}

bool CodeSet_Utf8ToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf8ToUtf16le(buffer, size, out, outSize);
}

bool CodeSet_CurrentToUtf16le(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_CurrentToUtf16le(buffer, size, out, outSize);
}

bool CodeSet_Utf16leToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf16leToCurrent(buffer, size, out, outSize);
}

bool CodeSet_Utf16beToCurrent(const char* buffer, size_t size, char** out, size_t* outSize) {
    return CodeSetOld_Utf16beToCurrent(buffer, size, out, outSize);
}

bool CodeSet_Utf8FormDToUtf8FormC(const char*, size_t, char**, size_t*) {
    NOT_IMPLEMENTED();
}

bool CodeSet_Utf8FormCToUtf8FormD(const char*, size_t, char**, size_t*) {
    NOT_IMPLEMENTED();
}

bool CodeSet_IsEncodingSupported(const char* name) {
    return UsesIcu() ? OpenConverter(name) != nullptr : CodeSetOld_IsEncodingSupported(name);
}

bool CodeSet_Validate(const char* buffer, size_t size, const char* code) {
    if (size == 0) {
        return true;
    }
    if (!UsesIcu()) {
        return CodeSetOld_Validate(buffer, size, code);
    }
    VERIFY(size <= INT32_MAX);
    const Converter converter = OpenConverter(code);
    VERIFY(converter && SetToUnicode(converter.get(), CODESET_STOP));
    // Measures the text; that there is no room for it is then the only complaint.
    UErrorCode error = U_ZERO_ERROR;
    ucnv_toUChars(converter.get(), nullptr, 0, buffer, static_cast<int32_t>(size), &error);
    return U_SUCCESS(error) || error == U_BUFFER_OVERFLOW_ERROR;
}
