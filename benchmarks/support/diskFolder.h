// A started library and a folder for disks.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "disk/diskLib.h"

class DiskFolder {
public:
    DiskFolder() {
        char path[] = "/tmp/quellixer-bench-XXXXXX";
        mPath = mkdtemp(path);
        DiskLib_Init();
    }
    ~DiskFolder() {
        DiskLib_Exit();
        std::filesystem::remove_all(mPath);
    }
    DiskFolder(const DiskFolder&) = delete;
    DiskFolder& operator=(const DiskFolder&) = delete;

    std::string operator/(const std::string& name) const {
        return mPath + "/" + name;
    }

private:
    std::string mPath;
};
