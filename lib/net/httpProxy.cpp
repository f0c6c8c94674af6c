/*
 * Finds out which host and port to connect to for a URL. HttpCheckUrl parses the URL and asks
 * HttpGetProxyLocation for a proxy, which takes the first text that the settings or the
 * environment yield and parses it in turn. A NULL proxy host together with TRUE means a direct
 * connection. Texts handed out belong to the caller, and on failure the hosts are freed and set to
 * NULL.
 */
#include "net/httpProxy.h"

#include <cstring>
#include <utility>

#include "base/owned.h"
#include "base/str.h"
#include "base/util.h"
#include "net/httpInt.h"
#include "platform/log.h"
#include "system/config.h"
#include "system/posix.h"
#include "system/preference.h"
#include "system/productState.h"

namespace {

constexpr uint32_t productsWithDownloadProxy = 5;

}  // namespace

void HttpGetProxySettingsFromPref(char** proxyUrl) {
    *proxyUrl = nullptr;
    if (!Preference_GetBool(true, "pref.http.useProxy")) {
        return;
    }
    *proxyUrl = Preference_GetString(nullptr, "pref.http.proxy");
    // The older pair of settings counts only when this one is missing, and only when both its
    // halves are there.
    if (*proxyUrl != nullptr) {
        return;
    }
    const Owned<char> server(Preference_GetString(nullptr, "webUpdate.proxy.server"));
    const Owned<char> port(Preference_GetString(nullptr, "webUpdate.proxy.port"));
    if (server != nullptr && port != nullptr) {
        *proxyUrl = Str_SafeAsprintf(nullptr, "http://%s:%s/", server.get(), port.get());
    }
}

void HttpGetHostProxySettings(const char*, bool secure, char** proxyUrl) {
    if (!Config_GetBool(true, "http.useProxy")) {
        return;
    }
    const char* value = Posix_Getenv(secure ? "https_proxy" : "http_proxy");
    if (value != nullptr && *value != '\0') {
        // Frees what was there before, so the caller must pass in NULL or an allocated text.
        free(std::exchange(*proxyUrl, UtilSafeStrdup0(value)));
    }
}

bool HttpGetProxyLocation(const char* url, bool secure, char** host, uint16_t* port) {
    *host = nullptr;
    *port = 0;
    char* found = nullptr;
    if (ProductState_IsProduct(productsWithDownloadProxy)) {
        const Owned<char> source(Preference_GetString("host", "pref.downloadProxy.source"));
        // This fails the whole lookup, and HttpCheckUrl with it; it doesn't mean a direct
        // connection.
        if (strcmp(source.get(), "none") == 0) {
            return false;
        }
        if (strcmp(source.get(), "url") == 0) {
            found = Preference_GetString(nullptr, "pref.downloadProxy");
        } else if (strcmp(source.get(), "host") == 0) {
            HttpGetHostProxySettings(url, secure, &found);
        }
    }
    // Reached for other products too, and when the chosen source gave nothing.
    if (found == nullptr) {
        HttpGetProxySettingsFromPref(&found);
    }
    if (found == nullptr) {
        HttpGetHostProxySettings(url, secure, &found);
    }
    if (found == nullptr) {
        return true;
    }
    const Owned<char> proxyUrl(found);
    char* path = nullptr;
    const bool isUrl = Http_ParseUrl(proxyUrl.get(), nullptr, host, port, &path, nullptr);
    const Owned<char> ownedPath(path);
    // A proxy is only a host and a port, so a URL with a longer path is refused. The path is read
    // only if parsing succeeded.
    if (isUrl && strcmp(path, "/") == 0) {
        return true;
    }
    Log("HTTP: Invalid HTTP proxy URL '%s'.\n", HttpUrlForLog(proxyUrl.get()).c_str());
    // Parsing may have filled in the host before the path was refused.
    free(std::exchange(*host, nullptr));
    *port = 0;
    return false;
}

bool HttpCheckUrl(const char* url, char** connectHost, char** host, uint16_t* port, bool* secure,
                  bool* throughProxy) {
    *connectHost = nullptr;
    if (!Http_ParseUrl(url, nullptr, host, port, nullptr, secure)) {
        Log("HTTP: Invalid URL '%s'.\n", HttpUrlForLog(url).c_str());
        return false;
    }
    uint16_t proxyPort;
    if (!HttpGetProxyLocation(url, *secure, connectHost, &proxyPort)) {
        free(std::exchange(*host, nullptr));
        return false;
    }
    *throughProxy = *connectHost != nullptr;
    // The proxy's port replaces the URL's, while `host` keeps naming the URL's own host.
    if (*throughProxy) {
        *port = proxyPort;
    } else {
        *connectHost = UtilSafeStrdup0(*host);
    }
    return true;
}
