// A certificate for "localhost" and the loopback addresses, signed by itself, with its key.
#pragma once

#include <string>

#include "support/tempDir.h"

class TlsIdentity {
public:
    TlsIdentity();

    const std::string& certificate() const {  // a path, as the key's
        return mCertificate;
    }
    const std::string& key() const {
        return mKey;
    }
    // From here on every client of this process trusts it.
    void Trust() const;
    std::string certificateText() const {
        return ReadFile(mCertificate);
    }

private:
    TempDir mFolder;
    std::string mCertificate;
    std::string mKey;
};
