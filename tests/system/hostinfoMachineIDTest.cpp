#include <gtest/gtest.h>
#include <linux/sockios.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "system/hostinfo.h"

namespace {

enum Outcome { identified, unidentified, notPossibleHere };

// What a process learns that sees this network interface alone, or none.
Outcome IdentityWith(const char* interface) {
    const pid_t child = fork();
    if (child == 0) {
        if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0 ||
            (interface != nullptr &&
             ioctl(socket(AF_INET, SOCK_DGRAM, 0), SIOCBRADDBR, interface) != 0)) {
            _exit(notPossibleHere);
        }
        uint32_t name;
        uint64_t hardware;
        Hostinfo_MachineID(&name, &hardware);
        _exit(hardware != 0 ? identified : unidentified);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return static_cast<Outcome>(WEXITSTATUS(status));
}

TEST(Hostinfo, AnyInterfaceTellsAMachineFromOthers) {
    if (IdentityWith(nullptr) == notPossibleHere || IdentityWith("eth1") == notPossibleHere) {
        GTEST_SKIP() << "no network of its own";
    }
    EXPECT_EQ(IdentityWith(nullptr), unidentified);
    EXPECT_EQ(IdentityWith("eth1"), identified);
    EXPECT_EQ(IdentityWith("enp3s0"), identified);
}

}  // namespace
