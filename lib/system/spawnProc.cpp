#include "system/spawnProc.h"

#include <fcntl.h>
#include <unistd.h>

#include "platform/kernelCalls.h"

int SpawnProc_CreatePipe(int descriptors[2]) {
    return pipe2(descriptors, O_CLOEXEC);
}

uint32_t SpawnProc_Spawn(char* const* argv, char* const* envp, int32_t argument3, void* argument4,
                         uint32_t argument5, uint32_t argument6, uint32_t argument7, uint32_t,
                         int32_t* pid) {
    int32_t newProcess = 0;
    struct [[gnu::packed]] {
        uint32_t words[3];
        bool withoutPid;
        int32_t* pid;
    } more = {{argument5, argument6, argument7}, pid == nullptr, &newProcess};
    static_assert(sizeof more == 21);

    const uint32_t status =
        Kernel_Syscall(SYSCALL_START_PROGRAM, argv[0], argv, envp == nullptr ? environ : envp,
                       argument3, argument4, static_cast<void*>(&more));
    if (status == 0 && pid != nullptr) {
        *pid = newProcess;
    }
    return status;
}
