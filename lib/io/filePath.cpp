#include "io/filePath.h"

#include <algorithm>
#include <cstdarg>
#include <string>
#include <string_view>

#include "base/util.h"

namespace {

char* NewText(std::string_view text) {
    return UtilSafeStrndup0(text.data(), text.size());
}

void Give(char** out, std::string_view text) {
    if (out != nullptr) {
        *out = NewText(text);
    }
}

std::string_view WithoutSlashesAtEnd(std::string_view path) {
    return path.substr(0, path.find_last_not_of('/') + 1);
}

// Where the last name of the path begins.
size_t BaseStart(std::string_view path) {
    return path.rfind('/') + 1;
}

// Where the extension begins; the end of the path when there is none.
size_t ExtensionStart(std::string_view path) {
    const size_t dot = path.rfind('.');
    return dot == std::string_view::npos || dot < BaseStart(path) ? path.size() : dot;
}

}  // namespace

bool File_IsFullPath(const char* path) {
    return path != nullptr && path[0] == '/';
}

void File_SplitName(const char* path, char** volume, char** dir, char** base) {
    const std::string_view whole = path;
    const size_t start = BaseStart(whole);
    Give(volume, "");
    Give(dir, whole.substr(0, start));
    Give(base, whole.substr(start));
}

void File_GetPathName(const char* path, char** dir, char** base) {
    const std::string_view whole = path;
    const size_t start = BaseStart(whole);
    Give(dir, WithoutSlashesAtEnd(whole.substr(0, start)));
    Give(base, whole.substr(start));
}

char* File_StripSlashes(const char* path) {
    return NewText(WithoutSlashesAtEnd(path));
}

char* File_StripFwdSlashes(const char* path) {
    std::string stripped = path;
    const auto repeated = [](char a, char b) { return a == '/' && b == '/'; };
    stripped.erase(std::unique(stripped.begin(), stripped.end(), repeated), stripped.end());
    return NewText(stripped);
}

char* File_PathJoin(const char* dir, const char* name) {
    while (*name == '/') {
        name++;
    }
    return NewText(std::string(WithoutSlashesAtEnd(dir)) + '/' + name);
}

char* File_MapPathPrefix(const char* path, const char** oldPrefixes, const char** newPrefixes,
                         size_t count) {
    const std::string_view whole = path;
    for (size_t i = 0; i < count; i++) {
        const std::string_view prefix = WithoutSlashesAtEnd(oldPrefixes[i]);
        if (!whole.starts_with(prefix)) {
            continue;
        }
        const std::string_view rest = whole.substr(prefix.size());
        if (rest.empty() || rest[0] == '/') {
            return NewText(std::string(WithoutSlashesAtEnd(newPrefixes[i])).append(rest));
        }
    }
    return nullptr;
}

char* File_PrependToPath(const char* searchPath, const char* elem) {
    const std::string list = std::string(";").append(searchPath) + ';';
    const std::string wanted = std::string(";").append(elem) + ';';
    std::string joined = elem + list.substr(0, list.size() - 1);
    const size_t present = list.find(wanted);
    if (present != std::string::npos) {
        joined.erase(wanted.size() - 2 + present, wanted.size() - 1);
    }
    return NewText(joined);
}

char* File_ReplaceExtension(const char* path, const char* newExtension, uint32_t numExtensions,
                            ...) {
    const std::string_view whole = path;
    const size_t start = ExtensionStart(whole);
    bool replace = numExtensions == 0;
    va_list extensions;
    va_start(extensions, numExtensions);
    for (uint32_t i = 0; i < numExtensions && !replace; i++) {
        replace = whole.substr(start) == va_arg(extensions, const char*);
    }
    va_end(extensions);
    return NewText(std::string(whole.substr(0, replace ? start : whole.size())) + newExtension);
}

char* File_RemoveExtension(const char* path) {
    return NewText(std::string_view(path).substr(0, ExtensionStart(path)));
}
