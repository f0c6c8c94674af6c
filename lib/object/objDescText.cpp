#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/owned.h"
#include "io/fileIO.h"
#include "object/objDescInt.h"
#include "object/objLibInt.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/posix.h"
#include "system/stdIO.h"

namespace {

constexpr size_t longestLine = 8192;
constexpr int currentVersion = 1;
constexpr char blanks[] = " \t";

struct FileCloser {
    void operator()(FILE* file) const {
        fclose(file);
    }
};

// The text between quotes at the start of `text`, which then begins behind them.
bool TakeQuoted(std::string_view* text, std::string_view* value) {
    const size_t end = text->starts_with('"') ? text->find('"', 1) : std::string_view::npos;
    if (end == std::string_view::npos || end == 1) {
        return false;
    }
    *value = text->substr(1, end - 1);
    text->remove_prefix(end + 1);
    return true;
}

void SkipBlanks(std::string_view* text) {
    text->remove_prefix(std::min(text->find_first_not_of(blanks), text->size()));
}

// A name, "=" and a quoted value; the version may stand without quotes.
bool SplitLine(std::string_view line, std::string_view* key, std::string_view* value) {
    if (!TakeQuoted(&line, key)) {
        *key = line.substr(0, line.find_first_of(" \t="));
        line.remove_prefix(key->size());
    }
    SkipBlanks(&line);
    if (key->empty() || !line.starts_with('=')) {
        return false;
    }
    line.remove_prefix(1);
    SkipBlanks(&line);
    if (*key == "version" && !line.starts_with('"')) {
        *value = line;
        return !line.empty();
    }
    return TakeQuoted(&line, value);
}

ObjLibError TakeLine(const char* line, ObjDescriptor* descriptor) {
    std::string_view key;
    std::string_view value;
    if (!SplitLine(line, &key, &value)) {
        Log("OBJDESC-LIB :  Invalid content in descriptor %s.\n", line);
        return OBJLIB_INVALID;
    }
    const std::string text(value);
    if (key == "version") {
        if (strtol(text.c_str(), nullptr, 10) != currentVersion) {
            Log("OBJDESC-LIB :  Invalid version in descriptor %s.\n", text.c_str());
            return OBJLIB_INVALID;
        }
    } else if (key == "objectID" || key == "object.class") {
        std::string* field = key == "objectID" ? &descriptor->objectID : &descriptor->className;
        if (field->empty()) {
            *field = text;
        }
    } else {
        DDBSet(descriptor->keys.get(), std::string(key).c_str(), "%s", text.c_str());
    }
    return OBJLIB_SUCCESS;
}

// Ids of an older form are replaced in the file, too.
ObjLibError ReplaceLegacyID(const char* path, ObjDescriptor* descriptor) {
    bool legacy = false;
    const ObjLibError error = ObjLib_IsLegacyUri(descriptor->objectID.c_str(), &legacy);
    if (error != OBJLIB_SUCCESS || !legacy) {
        return error;
    }
    Log("OBJDESC-LIB :  Legacy object uri found %s.\n", descriptor->objectID.c_str());
    char* text = nullptr;
    if (ObjLib_LegacyUri2New(path, descriptor->objectID.c_str(), &text) == OBJLIB_SUCCESS) {
        descriptor->objectID = Owned<char>(text).get();
        Log("OBJDESC-LIB :  Update descriptor with new object uri %s.\n",
            descriptor->objectID.c_str());
        const ObjLibError updateError = ObjDescLibUpdateDescriptor(path, *descriptor);
        if (updateError != OBJLIB_SUCCESS) {
            Log("OBJDESC-LIB :  Failed to upgrade legacy uri for %s:%s.\n", path,
                ObjLib_Err2String(updateError));
        }
    }
    return OBJLIB_SUCCESS;
}

bool IsStorable(const std::string& value) {
    return !value.empty() && value.find_first_of("\"\r\n") == std::string::npos;
}

ObjLibError Replace(FileIODescriptor* file, const std::string& text) {
    FileIODescriptor temporary;
    FileIO_Invalidate(&temporary);
    FileIOResult result = FileIO_AtomicTempFile(file, &temporary);
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Write(&temporary, text.data(), text.size(), nullptr);
    }
    if (result == FILEIO_SUCCESS) {
        result = FileIO_Sync(&temporary);
    }
    if (result == FILEIO_SUCCESS && !FileIO_AtomicUpdate(&temporary, file)) {
        result = FILEIO_ERROR;
    }
    const ObjLibError error = ObjLibFromFileIO(result);
    if (FileIO_IsValid(&temporary)) {
        FileIO_CloseAndUnlink(&temporary);
    }
    return error;
}

}  // namespace

ObjLibError ObjDescLibReadDescriptor(const char* path, ObjDescriptor* descriptor) {
    const std::unique_ptr<FILE, FileCloser> file(Posix_Fopen(path, "re"));
    if (file == nullptr) {
        return ObjLibFromErrno(errno);
    }
    for (;;) {
        char* text = nullptr;
        errno = 0;
        const StdIOStatus status = StdIO_ReadNextLine(file.get(), &text, longestLine, nullptr);
        const Owned<char> line(text);
        if (status == StdIO_Error && errno != E2BIG) {
            return ObjLibFromErrno(errno != 0 ? errno : EIO);
        }
        if (status != StdIO_Success) {
            break;
        }
        if (*text == '#' || text[strspn(text, blanks)] == '\0') {
            continue;
        }
        const ObjLibError error = TakeLine(text, descriptor);
        if (error != OBJLIB_SUCCESS) {
            return error;
        }
    }
    if (descriptor->objectID.empty()) {
        Log("OBJDESC-LIB :  Invalid descriptor, no Object ID \n");
        return OBJLIB_INVALID;
    }
    return ReplaceLegacyID(path, descriptor);
}

ObjLibError ObjDescLibComposeDescriptor(const ObjDescriptor& descriptor, std::string* text) {
    if (!IsStorable(descriptor.objectID) || !IsStorable(descriptor.className)) {
        return OBJLIB_INVALID;
    }
    *text = "# Object DescriptorFile\nversion = \"1\"\n\nobjectID = \"" + descriptor.objectID +
            "\"\nobject.class = \"" + descriptor.className + "\"\n\n";
    const DDB* keys = descriptor.keys.get();
    for (const DDBEntry* entry = keys->entries; entry != nullptr; entry = entry->next) {
        const std::string line = std::string(entry->key) + " = \"" + entry->value + "\"\n";
        if (!IsStorable(entry->key) || !IsStorable(entry->value) ||
            strpbrk(entry->key, " \t=") != nullptr) {
            Log("OBJDESC-LIB :  '%s' can't be kept in a descriptor.\n", entry->key);
            return OBJLIB_INVALID;
        }
        if (line.size() > longestLine) {
            Log("OBJDESC-LIB :  Descriptor maximum line limit exceeded %s:%zd (%zu).\n",
                line.c_str(), line.size(), longestLine);
            return ObjLibFromErrno(E2BIG);
        }
        *text += line;
    }
    return OBJLIB_SUCCESS;
}

ObjLibError ObjDescLibUpdateDescriptor(const char* path, const ObjDescriptor& descriptor) {
    std::string text;
    ObjLibError error = ObjDescLibComposeDescriptor(descriptor, &text);
    FileIODescriptor file;
    FileIO_Invalidate(&file);
    if (error == OBJLIB_SUCCESS) {
        error = ObjLibFromFileIO(FileIO_Open(
            &file, path,
            FILEIO_OPEN_ACCESS_READ | FILEIO_OPEN_ACCESS_WRITE | FILEIO_OPEN_ACCESS_LOCK,
            FILEIO_OPEN));
    }
    if (error == OBJLIB_SUCCESS) {
        error = Replace(&file, text);
        const ObjLibError closeError = ObjLibFromFileIO(FileIO_Close(&file));
        error = error != OBJLIB_SUCCESS ? error : closeError;
    }
    if (error != OBJLIB_SUCCESS) {
        Log("OBJDESC-LIB :  %s: Failed to write to descriptor '%s': %s (%lu).\n", __func__, path,
            ObjLib_Err2String(error), error);
    }
    return error;
}
