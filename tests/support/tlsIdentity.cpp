#include "support/tlsIdentity.h"

#include <cstdlib>
#include <stdexcept>

TlsIdentity::TlsIdentity() : mCertificate(mFolder / "certificate.pem"), mKey(mFolder / "key.pem") {
    const std::string command =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 "
        "-subj /CN=localhost -addext subjectAltName=DNS:localhost,IP:127.0.0.1,IP:::1 "
        "-out " +
        mCertificate + " -keyout " + mKey + " 2>/dev/null";
    if (system(command.c_str()) != 0) {
        throw std::runtime_error("no certificate could be made");
    }
}
