// Facts about the host and its processes.
#pragma once

#include <cstdint>

enum HostinfoProcessQuery : uint32_t {
    HOSTINFO_PROCESS_GONE = 0,
    HOSTINFO_PROCESS_EXISTS = 1,
    HOSTINFO_PROCESS_UNKNOWN = 2,
};

extern "C" {

// The name of this machine, as the network knows it if it does: a new text, or NULL.
char* Hostinfo_HostName();

// Two numbers that tell this machine from others: a hash of its name, and its hardware address,
// which is 0 when it has none.
void Hostinfo_MachineID(uint32_t* hostNameHash, uint64_t* hardwareID);

HostinfoProcessQuery Hostinfo_QueryProcessExistence(int pid);
}
