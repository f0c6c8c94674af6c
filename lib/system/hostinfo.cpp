#include "system/hostinfo.h"

#include <errno.h>
#include <signal.h>

HostinfoProcessQuery Hostinfo_QueryProcessExistence(int pid) {
    if (kill(pid, 0) == 0 || errno == EPERM) {
        return HOSTINFO_PROCESS_EXISTS;
    }
    return errno == ESRCH ? HOSTINFO_PROCESS_GONE : HOSTINFO_PROCESS_UNKNOWN;
}
