// A small volume of its own over a folder, for the calling thread and those that it starts.
#pragma once

#include <sched.h>
#include <sys/mount.h>

#include <fstream>
#include <string>

class OwnVolume {
public:
    OwnVolume(const std::string& folder, const char* size) : mPath(folder) {
        const std::string options = std::string("size=") + size;
        mMounted = unshare(CLONE_NEWNS) == 0 &&
                   mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                   mount("none", mPath.c_str(), "tmpfs", 0, options.c_str()) == 0;
    }
    ~OwnVolume() {
        if (mMounted) {
            umount2(mPath.c_str(), MNT_DETACH);
        }
    }
    OwnVolume(const OwnVolume&) = delete;
    OwnVolume& operator=(const OwnVolume&) = delete;

    // Not where the process may not mount: tests skip.
    bool IsThere() const {
        return mMounted;
    }
    // Leaves no room, until the file of this name is removed.
    void Fill(const std::string& name) const {
        std::ofstream file(mPath + "/" + name);
        const std::string piece(4096, 'x');
        while (file << piece << std::flush) {
        }
    }

private:
    std::string mPath;
    bool mMounted;
};
