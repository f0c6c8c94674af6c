// What the small hosts share.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "disk/diskLib.h"

// Gives the examples a way to stop at the first failed disk call, with a message and exit code 1,
// and a temporary folder that is deleted with its contents when the object goes out of scope.
inline void Check(DiskLibError error, const char* what) {
    if (!DiskLibOk(error)) {
        std::fprintf(stderr, "Could not %s: %s\n", what, DiskLib_Err2String(error));
        std::exit(1);
    }
}

// A folder that goes with all that is in it.
class ExampleFolder {
public:
    explicit ExampleFolder(
        const std::filesystem::path& parent = std::filesystem::temp_directory_path())
        : mPath(parent / "quellixer-XXXXXX") {
        // Replaces the six X in mPath with a unique ending, so mPath is the real path from here
        // on.
        if (mkdtemp(mPath.data()) == nullptr) {
            std::perror("Could not make a folder");
            std::exit(1);
        }
    }
    ~ExampleFolder() {
        std::filesystem::remove_all(mPath);
    }
    std::string operator/(const char* name) const {
        return mPath + "/" + name;
    }

private:
    std::string mPath;
};
