#include "system/hostinfoProcess.h"

#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>

#include "support/logCapture.h"
#include "support/tempDir.h"

namespace {

// Runs a shell script by one of the functions under test.
struct Script {
    explicit Script(const std::string& text) : command(text) {}

    std::string command;
    char* arguments[4] = {const_cast<char*>("sh"), const_cast<char*>("-c"), command.data(),
                          nullptr};
};

std::string AwaitFile(const std::string& path) {
    for (int i = 0; i < 500 && ReadFile(path).empty(); i++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return ReadFile(path);
}

TEST(HostinfoExecute, GivesTheWaitStatus) {
    Script script("exit 3");
    int status = Hostinfo_Execute("sh", script.arguments, true, nullptr, 0);
    EXPECT_TRUE(WIFEXITED(status));
    EXPECT_EQ(WEXITSTATUS(status), 3);

    Script killed("kill -9 $$");
    status = Hostinfo_Execute("sh", killed.arguments, true, nullptr, 0);
    EXPECT_TRUE(WIFSIGNALED(status));

    status = Hostinfo_Execute("/no/such/program", script.arguments, true, nullptr, 0);
    EXPECT_EQ(WEXITSTATUS(status), 127);
    EXPECT_EQ(Hostinfo_Execute(nullptr, script.arguments, true, nullptr, 0), 1);
}

// The shell finds only what it was meant to inherit. `refuse` makes the system refuse
// close_range(), as old ones do.
void ExpectOnlyKeptDescriptors(bool refuse) {
    const TempDir dir;
    const int kept = open("/dev/zero", O_RDONLY);
    const int keptToo = fcntl(kept, F_DUPFD, 200);
    const int dropped = fcntl(kept, F_DUPFD, 100);
    const int droppedToo = fcntl(kept, F_DUPFD, 300);
    signal(SIGUSR1, SIG_IGN);
    Script script("for i in " + std::to_string(kept) + " 100 200 300; do [ -e /proc/$$/fd/$i ] " +
                  "&& printf 'open '; done >" + dir / "fds; " + "grep SigIgn /proc/$$/status >" +
                  dir / "signals");
    const int keep[] = {keptToo, kept};
    const pid_t child = fork();
    if (child == 0) {
        sock_filter code[] = {
            BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_close_range, 0, 1),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
        };
        const sock_fprog filter = {std::size(code), code};
        if (refuse && (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) != 0 ||
                       prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) != 0)) {
            _exit(1);
        }
        _exit(Hostinfo_Execute("sh", script.arguments, true, keep, 2) == -1);
    }
    int status;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(ReadFile(dir / "fds"), "open open ");
    EXPECT_EQ(ReadFile(dir / "signals"), "SigIgn:\t0000000000000000\n");
    for (const int fd : {kept, keptToo, dropped, droppedToo}) {
        close(fd);
    }
}

TEST(HostinfoExecute, PassesOnOnlyWhatIsKept) {
    ExpectOnlyKeptDescriptors(false);
}

TEST(HostinfoExecute, PassesOnOnlyWhatIsKeptOnOldSystems) {
    ExpectOnlyKeptDescriptors(true);
}

TEST(HostinfoDaemonize, RunsApartAndHoldsItsPidFile) {
    const TempDir dir;
    const std::string pidPath = dir / "pid";
    WriteFile(pidPath, "a longer text than any process id");
    Script script("echo $$ $(pwd) $(cut -d' ' -f4,6 /proc/$$/stat) >" + dir / "facts" + "; mv " +
                  dir / "facts " + dir / "ready; exec sleep 60");
    ASSERT_TRUE(Hostinfo_Daemonize("/bin/sh", script.arguments, HOSTINFO_DAEMONIZE_LOCK_PID_FILE,
                                   pidPath.c_str(), nullptr, 0));
    const std::string written = ReadFile(pidPath);
    const pid_t daemon = std::stoi(written);
    EXPECT_EQ(written, std::to_string(daemon) + "\n");

    const std::string facts = AwaitFile(dir / "ready");
    pid_t shell, parent, session;
    char folder[16];
    ASSERT_EQ(sscanf(facts.c_str(), "%d %15s %d %d", &shell, folder, &parent, &session), 4);
    EXPECT_EQ(shell, daemon);
    EXPECT_STREQ(folder, "/");
    EXPECT_NE(parent, getpid());
    EXPECT_NE(session, getsid(0));

    {
        const LogCapture log;
        EXPECT_FALSE(Hostinfo_Daemonize("/bin/sh", script.arguments,
                                        HOSTINFO_DAEMONIZE_LOCK_PID_FILE, pidPath.c_str(), nullptr,
                                        0));
        EXPECT_EQ(errno, EWOULDBLOCK);
        EXPECT_TRUE(log.has("Lock held on PID path"));
        EXPECT_EQ(ReadFile(pidPath), written);
    }
    kill(daemon, SIGKILL);
}

TEST(HostinfoDaemonize, AMissingProgramIsReportedAndLeavesNoPidFile) {
    const TempDir dir;
    const LogCapture log;
    char* arguments[] = {nullptr};
    // A host without standard input must not mix up the descriptors.
    for (const bool closed : {false, true}) {
        if (closed) {
            close(STDIN_FILENO);
        }
        EXPECT_FALSE(Hostinfo_Daemonize("/no/such/program", arguments, 0, (dir / "pid").c_str(),
                                        nullptr, 0));
        EXPECT_EQ(errno, ENOENT);
        EXPECT_NE(access((dir / "pid").c_str(), F_OK), 0);
    }
    EXPECT_TRUE(log.has("Child could not exec /no/such/program, read 4, error 2."));
}

TEST(HostinfoDaemonizeDeathTest, TheCallerMayEnd) {
    Script script("exit 0");
    EXPECT_EXIT(Hostinfo_Daemonize("/bin/sh", script.arguments, HOSTINFO_DAEMONIZE_EXIT, nullptr,
                                   nullptr, 0),
                testing::ExitedWithCode(0), "");
}

}  // namespace
