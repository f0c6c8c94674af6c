// What tells this machine from others: its name and its hardware address.
#include <net/if.h>
#include <netdb.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "base/owned.h"
#include "platform/log.h"
#include "system/err.h"
#include "system/hostinfo.h"
#include "system/posixInt.h"

namespace {

uint32_t HostNameHash() {
    const Owned<char> name(Hostinfo_HostName());
    if (name == nullptr) {
        Warning("%s Hostinfo_HostName failure; providing default.\n", "Hostinfo_MachineID");
        return 0;
    }
    uint32_t hash = 5381;
    for (const char* c = name.get(); *c != '\0'; c++) {
        hash = hash * 33 + static_cast<unsigned char>(*c);
    }
    return hash;
}

// In the order in which they are asked for their address. "eth0" to "eth7" come first, so that the
// identity stays what it always was on machines that have them. Then come those with a device
// behind them, since addresses of others may change at every start.
std::vector<std::string> Interfaces() {
    std::vector<std::string> names;
    std::vector<std::string> withoutDevice;
    if (struct if_nameindex* list = if_nameindex()) {
        for (const auto* entry = list; entry->if_name != nullptr; entry++) {
            const std::string name = entry->if_name;
            const std::string device = "/sys/class/net/" + name + "/device";
            (access(device.c_str(), F_OK) == 0 ? names : withoutDevice).push_back(name);
        }
        if_freenameindex(list);
    }
    std::sort(names.begin(), names.end());
    std::sort(withoutDevice.begin(), withoutDevice.end());
    names.insert(names.end(), withoutDevice.begin(), withoutDevice.end());
    for (char number = '7'; number >= '0'; number--) {
        names.insert(names.begin(), std::string("eth") + number);
    }
    return names;
}

// 0, or an errno value. The identity stays 0 on a machine where no interface has an address.
int ObtainHardwareID(uint64_t* id) {
    const int socketFd = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    if (socketFd == -1) {
        return errno;
    }
    int error = 0;
    for (const std::string& name : Interfaces()) {
        ifreq request = {};
        name.copy(request.ifr_name, IFNAMSIZ - 1);
        if (ioctl(socketFd, SIOCGIFHWADDR, &request) == 0) {
            memcpy(id, request.ifr_hwaddr.sa_data, 6);
        } else if (errno != ENODEV) {
            error = errno;
        }
        if (*id != 0 || error != 0) {
            break;
        }
    }
    close(socketFd);
    return error;
}

uint64_t HardwareID() {
    uint64_t id = 0;
    if (const int error = ObtainHardwareID(&id)) {
        Warning("%s unexpected failure: %d.\n", "ObtainHardwareID", error);
        Warning("%s ObtainHardwareID failure (%s); providing default.\n", "Hostinfo_MachineID",
                Err_Errno2String(error));
    }
    return id;
}

}  // namespace

char* Hostinfo_HostName() {
    utsname system;
    if (uname(&system) != 0 || system.nodename[0] == '\0') {
        return nullptr;
    }
    char buffer[1024];
    hostent entry;
    hostent* found = nullptr;
    int error;
    const bool known =
        gethostbyname_r(system.nodename, &entry, buffer, sizeof buffer, &found, &error) == 0 &&
        found != nullptr;
    return TextFromSystem(known ? found->h_name : system.nodename);
}

void Hostinfo_MachineID(uint32_t* hostNameHash, uint64_t* hardwareID) {
    if (hostNameHash != nullptr) {
        static const uint32_t hash = HostNameHash();
        *hostNameHash = hash;
    }
    if (hardwareID != nullptr) {
        static const uint64_t hardware = HardwareID();
        *hardwareID = hardware;
    }
}
