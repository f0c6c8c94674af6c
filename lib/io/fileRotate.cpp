// Keeping numbered old versions of a file.
#include <errno.h>

#include <algorithm>
#include <charconv>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "io/file.h"
#include "io/fileInt.h"
#include "platform/log.h"
#include "system/err.h"

namespace {

// What the names of the old versions are made of: "app" and ".log" make "app-7.log".
struct Versions {
    std::string stem;
    std::string extension;

    std::string Name(uint32_t number) const {
        return stem + "-" + std::to_string(number) + extension;
    }
    // 0 for the name of anything else.
    uint32_t Number(std::string_view name) const;
};

uint32_t Versions::Number(std::string_view name) const {
    const std::string start = stem + "-";
    if (name.size() <= start.size() + extension.size() || !name.starts_with(start) ||
        !name.ends_with(extension) || name[start.size()] == '0') {
        return 0;
    }
    const char* end = name.data() + name.size() - extension.size();
    uint32_t number = 0;
    const auto parsed = std::from_chars(name.data() + start.size(), end, number);
    return parsed.ec == std::errc() && parsed.ptr == end ? number : 0;
}

// A missing file is no reason to complain.
bool Rename(const char* caller, const std::string& from, const std::string& to) {
    const int error = File_Rename(from.c_str(), to.c_str());
    if (error != 0 && error != ENOENT) {
        Log("FILE: %s: rename of %s -> %s failed: %s\n", caller, from.c_str(), to.c_str(),
            Err_Errno2String(error));
    }
    return error == 0;
}

void Remove(const char* caller, const std::string& path) {
    const int error = FileDeletion(path.c_str(), false);
    if (error != 0 && error != ENOENT) {
        Log("FILE: %s: failed to remove %s: %s\n", caller, path.c_str(), Err_Errno2String(error));
    }
}

// Both forms return the file's new name, or an empty text when it has none.

std::string RotateByRename(const std::string& path, const Versions& versions, uint32_t keep) {
    constexpr char caller[] = "FileRotateByRename";
    std::string older = keep == 0 ? path : versions.Name(keep - 1);
    Remove(caller, older);
    for (uint32_t i = keep; i > 1; i--) {
        const std::string younger = versions.Name(i - 2);
        Rename(caller, younger, older);
        older = younger;
    }
    return keep > 0 && Rename(caller, path, older) ? older : "";
}

std::string RotateByRenumber(const std::string& path, const Versions& versions, size_t keep) {
    constexpr char caller[] = "FileRotateByRenumber";
    const size_t nameStart = path.rfind('/') + 1;
    const Versions names = {versions.stem.substr(nameStart), versions.extension};
    if (names.stem.empty()) {
        Log("FILE: %s: failed to get base name for path '%s'.\n", caller, path.c_str());
        return "";
    }
    const Owned<char> fullFolder(File_FullPath(path.substr(0, nameStart).c_str()));
    if (fullFolder == nullptr) {
        Log("FILE: %s: failed to get full path for '%s'.\n", caller, path.c_str());
        return "";
    }
    std::vector<Owned<char>> entries;
    if (!FileReadNames(fullFolder.get(), &entries)) {
        Log("FILE: %s: failed to read the directory '%s'.\n", caller, fullFolder.get());
        return "";
    }
    std::vector<uint32_t> numbers;
    for (const auto& entry : entries) {
        const uint32_t number = names.Number(entry.get());
        if (number != 0) {
            numbers.push_back(number);
        }
    }
    std::sort(numbers.begin(), numbers.end());

    const std::string folder = Owned<char>(File_PathJoin(fullFolder.get(), "")).get();
    const Versions full = {folder + names.stem, names.extension};
    if (!numbers.empty() && numbers.back() == UINT32_MAX) {
        for (size_t i = 0; i < numbers.size(); i++) {
            Rename(caller, full.Name(numbers[i]), full.Name(i + 1));
            numbers[i] = i + 1;
        }
    }
    const std::string newName = full.Name(numbers.empty() ? 1 : numbers.back() + 1);
    const bool renamed = Rename(caller, path, newName);
    const size_t count = numbers.size() + renamed;
    const size_t excess = count - std::min(count, keep);
    for (size_t i = 0; i < std::min(excess, numbers.size()); i++) {
        Remove(caller, full.Name(numbers[i]));
    }
    return renamed ? newName : "";
}

}  // namespace

void File_Rotate(const char* path, int n, bool noRename, char** newFileName) {
    if (newFileName != nullptr) {
        *newFileName = nullptr;
    }
    if (n < 0) {
        return;
    }
    const std::string stem = Owned<char>(File_RemoveExtension(path)).get();
    const Versions versions = {stem, path + stem.size()};
    const std::string newName =
        noRename ? RotateByRenumber(path, versions, n) : RotateByRename(path, versions, n);
    if (newFileName != nullptr && !newName.empty()) {
        *newFileName = UtilSafeStrdup0(newName.c_str());
    }
}
