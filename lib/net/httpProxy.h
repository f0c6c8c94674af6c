// Which proxy stands between this host and a URL: by the settings, or else by the environment.
#pragma once

#include <cstdint>

extern "C" {

// New texts, or NULL without a proxy. FALSE when the settings name something that is none, or say
// that there is none to be used.
bool HttpGetProxyLocation(const char* url, bool secure, char** host, uint16_t* port);
void HttpGetProxySettingsFromPref(char** proxyUrl);
// Leaves the output alone when the environment names none.
void HttpGetHostProxySettings(const char* url, bool secure, char** proxyUrl);

// Where to connect to for a URL, which may be the proxy, and the URL's own host. Both hosts are new
// texts.
bool HttpCheckUrl(const char* url, char** connectHost, char** host, uint16_t* port, bool* secure,
                  bool* throughProxy);
}
