/*
 * Makes a self-signed certificate and its key with the openssl program, and on request adds the
 * certificate to what the process's default client context trusts.
 */
#include "support/tlsIdentity.h"

#include <openssl/ssl.h>

#include <cstdlib>
#include <stdexcept>

#include "platform/ssl.h"

TlsIdentity::TlsIdentity() : mCertificate(mFolder / "certificate.pem"), mKey(mFolder / "key.pem") {
    // Certificates of one name would be taken for each other by who trusts several.
    const std::string name = mFolder.path().substr(mFolder.path().rfind('/') + 1);
    // -nodes leaves the key without a passphrase, so a server can load it unattended.
    const std::string command =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 "
        "-subj /CN=" +
        name +
        " -addext subjectAltName=DNS:localhost,IP:127.0.0.1,IP:::1 "
        "-out " +
        mCertificate + " -keyout " + mKey + " 2>/dev/null";
    if (system(command.c_str()) != 0) {
        throw std::runtime_error("no certificate could be made");
    }
}

void TlsIdentity::Trust() const {
    if (SSL_CTX_load_verify_file(SSL_DefaultClientContext(), mCertificate.c_str()) != 1) {
        throw std::runtime_error("can't trust the certificate");
    }
}
