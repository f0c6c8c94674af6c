#include "system/panic.h"

#include <gtest/gtest.h>
#include <stdio.h>

#include "system/config.h"
#include "system/msg.h"
#include "system/preference.h"

// Takes the place of the default, which would leave a file behind.
extern "C" void Sig_CoreDump() {
    fputs("core written\n", stderr);
}

namespace {

using testing::ExitedWithCode;

[[noreturn]] void CallPanic(const char* format, ...) QUELLIXER_PRINTF(1, 2);
[[noreturn]] void CallPanic(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Panic_Panic(format, arguments);
}

TEST(PanicDeathTest, LogsDumpsTellsTheUserAndEnds) {
    const MsgCallback callbacks = {
        .msgPost = [](MsgSeverity severity, const char*, const char* text) {
            fprintf(stderr, "posted %u: %s", severity, text);
        }};
    Msg_SetCallback(&callbacks);
    EXPECT_EXIT(CallPanic("disk is %s", "100%s full\n"), ExitedWithCode(255),
                "PANIC: disk is 100%s full\nBacktrace:\n.*SymBacktrace.*core written\n.*"
                "posted 3: .* unrecoverable error: .*\ndisk is 100%s full\n.*Exiting\n");
    Msg_Exit();
}

TEST(PanicDeathTest, SettingsSteerIt) {
    Preference_Init();
    Preference_SetFromString("coreDumpOnPanic=FALSE", true);
    Preference_SetFromString("panic.breakOnPanic=2", true);
    Panic_Init();
    EXPECT_FALSE(Panic_GetCoreDumpOnPanic());
    EXPECT_TRUE(Panic_GetBreakOnPanic());
    EXPECT_EXIT(Panic_BreakOnPanic(), testing::KilledBySignal(SIGTRAP), "breaking into debugger");
    Panic_SetBreakAction(1);
    Panic_BreakOnPanic();
    Preference_Exit();
}

TEST(PanicDeathTest, APanicOnTheWayEndsTheProcessAtOnce) {
    EXPECT_EXIT(
        {
            Log_SetSink([](uint32_t, const char*, size_t) { CallPanic("again\n"); });
            CallPanic("first\n");
        },
        ExitedWithCode(1), "first\nagain\nagain\nPanic loop\n");
}

}  // namespace
