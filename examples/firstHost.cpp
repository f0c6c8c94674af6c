// The smallest host there is: links the library and calls it.
#include <cstdio>

#include "base/util.h"

int main() {
    std::printf("fe80::1%%eth0 is %s address\n",
                Util_IPAddrValid("fe80::1%eth0") ? "an" : "not an");
    return 0;
}
