#include <stdlib.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "base/util.h"

int Util_GetOpt(int argc, char* const* argv, const struct option* options, int32_t mode,
                bool colon) {
    std::vector<struct option> longOptions;
    std::string shortOptions = mode == GETOPT_STOP ? "+" : mode == GETOPT_RETURN ? "-" : "";
    if (colon) {
        shortOptions += ':';
    }
    for (; options->name != nullptr || options->val != 0; options++) {
        if (options->name != nullptr) {
            longOptions.push_back(*options);
        }
        if (options->val > 0 && options->val <= 255) {
            shortOptions += static_cast<char>(options->val);
            // One colon for an argument, two for an optional one.
            shortOptions.append(options->has_arg, ':');
        }
    }
    longOptions.push_back({});
    return getopt_long(argc, argv, shortOptions.c_str(), longOptions.data(), nullptr);
}

bool Util_Init() {
    return true;
}

bool Util_HasAdminPriv() {
    return geteuid() == 0;
}

void Util_ExitProcessAbruptly(int32_t status) {
    _exit(status);
}

void Util_ExitThread(int32_t status) {
    exit(status);
}
