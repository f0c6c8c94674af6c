// Disks with parents, for tests.
#pragma once

#include <string>

#include "support/diskFixture.h"

// Builds a chain of disks in the test's folder: a base from scratch, then children from an open
// parent, and opens a child together with its parents. Once a base has been encrypted, the
// fixture's ring exists, and later children and opens use it too.
class ChainTest : public DiskTest {
protected:
    static constexpr uint64_t capacity = 20000;

    std::string Path(const std::string& name) {
        return folder / name + ".qld";
    }

    void CreateBase(const std::string& name, DiskLibCreateType type, bool encrypted = false) {
        DiskLibCreateParam param = Param(type, Path(name), capacity);
        if (encrypted) {
            Encrypt(&param);
        }
        ASSERT_DISK_OK(DiskLib_Create(&param, nullptr, nullptr));
    }

    DiskLibError CreateChild(DiskLibHandle parent, const std::string& name,
                             void (*adjust)(DiskLibCreateParam* param) = nullptr) {
        const std::string path = Path(name);
        DiskLibCreateParam param = {};
        EXPECT_DISK_OK(DiskLib_CreateChildCreateParam(parent, path.c_str(), &param));
        if (ring != nullptr) {
            Encrypt(&param);
        }
        // Runs last, so a test can override what the parent and the encryption put in the
        // parameter.
        if (adjust != nullptr) {
            adjust(&param);
        }
        return DiskLib_CreateChild(parent, &param, nullptr, nullptr);
    }

    DiskLibHandle OpenChain(const std::string& name, DiskLibOpenFlags flags = OPEN_LOCK) {
        return Open(Path(name), flags | OPEN_PARENT, ring);
    }
};
