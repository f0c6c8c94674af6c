// A started library and a folder for disks.
#pragma once

#include <stdlib.h>

#include <filesystem>
#include <string>

#include "disk/diskLib.h"
#include "io/genericAIOMgr.h"
#include "io/kernelAIOMgr.h"
#include "platform/hostRuntime.h"
#include "platform/log.h"

// Sets up the disk library, host runtime and I/O managers for a benchmark and gives it a fresh
// temporary folder, whose paths come from the / operator. The destructor stops the runtime before
// the library and deletes the folder last.
class DiskFolder {
public:
    DiskFolder() {
        char path[] = "/tmp/quellixer-bench-XXXXXX";
        mPath = mkdtemp(path);
        Log_SetMaximumLevel(logError);
        DiskLib_Init();
        HostRuntime_Start();
        AIOGeneric_InitEx(4);
        AioKernel_PowerOn();
    }
    ~DiskFolder() {
        HostRuntime_Stop();
        DiskLib_Exit();
        std::filesystem::remove_all(mPath);
    }
    // A copy would shut everything down and delete the folder a second time.
    DiskFolder(const DiskFolder&) = delete;
    DiskFolder& operator=(const DiskFolder&) = delete;

    std::string operator/(const std::string& name) const {
        return mPath + "/" + name;
    }

private:
    std::string mPath;
};
