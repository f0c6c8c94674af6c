#include "system/panic.h"

#include <signal.h>
#include <stdio.h>
#include <unistd.h>

#include <atomic>

#include "base/str.h"
#include "base/util.h"
#include "system/config.h"
#include "system/coreDump.h"
#include "system/msg.h"
#include "system/productState.h"
#include "system/utilBacktrace.h"
#include "system/utilSleep.h"
#include "system/vThreadBase.h"
#include "thread/mxUser.h"

namespace {

std::atomic<bool> postPanicMsg = true;
std::atomic<bool> coreDumpOnPanic = true;
std::atomic<bool> loopOnPanic = false;
std::atomic<uint32_t> breakAction = 0;
std::atomic<uint32_t> coreDumpFlags = 0;

void HandleFirstPanic(const char* message) {
    Log_DisableThrottling();
    Log_Level(logPanic, "PANIC: %s", message);
    Util_Backtrace(0);
    Panic_DumpGuiResources();
    if (coreDumpOnPanic) {
        CoreDump_CoreDump();
    }
    Panic_LoopOnPanic();
    Panic_PostPanicMsg("%s", message);
    Log("Exiting\n");
}

}  // namespace

void Panic_Init() {
    coreDumpOnPanic = Config_GetBool(true, "coreDumpOnPanic");
    loopOnPanic = Config_GetBool(false, "panic.loopOnPanic");
    breakAction = static_cast<uint32_t>(Config_GetLong(0, "panic.breakOnPanic"));
    coreDumpFlags = static_cast<uint32_t>(Config_GetLong(0, "coreDumpFlags"));
}

void Panic_Panic(const char* format, va_list arguments) {
    static std::atomic<uint32_t> panics;

    // Locks that are found in disorder must not make it panic again.
    MXUser_SetInPanic();
    char message[1024];
    Str_Vsnprintf(message, sizeof message, format, arguments);
    fputs(message, stderr);

    const uint32_t earlier = panics++;
    if (earlier == 0) {
        HandleFirstPanic(message);
        Util_ExitProcessAbruptly(-1);
    }
    if (earlier == 1) {
        Log_Level(logPanic, "PANIC: %s", message);
        Log_Level(logPanic, "Panic loop\n");
    }
    fputs("Panic loop\n", stderr);
    Util_ExitProcessAbruptly(1);
}

void Panic_PostPanicMsg(const char* format, ...) {
    if (!postPanicMsg) {
        return;
    }
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    Str_Vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    Msg_Append("@&!*@*@(msg.log.error.unrecoverable)%s%s unrecoverable error: (%s)\n%s",
               Msg_Present() ? "\n" : "", ProductState_GetName(), VThreadBase_CurName(), text);
    if (const char* file = Log_GetFileName()) {
        Msg_Append("@&!*@*@(msg.panic.haveLog)A log file is available in \"%s\".  ", file);
    }
    Msg_Append("@&!*@*@(msg.panic.requestSupport.withoutLog)You can request support.  ");
    Msg_Append(
        "@&!*@*@(msg.panic.requestSupport.collectData)To collect data for your request, run the "
        "support script that came with %s.\n",
        ProductState_GetName());
    Msg_ForceUnblock();
    Msg_Post(MSG_ERROR,
             "@&!*@*@(msg.panic.response)We will respond on the basis of your support "
             "entitlement.\n");
}

void Panic_SetPanicMsgPost(bool post) {
    postPanicMsg = post;
}

bool Panic_GetPanicMsgPost() {
    return postPanicMsg;
}

void Panic_SetCoreDumpOnPanic(bool dump) {
    coreDumpOnPanic = dump;
}

bool Panic_GetCoreDumpOnPanic() {
    return coreDumpOnPanic;
}

void Panic_SetCoreDumpFlags(uint32_t flags) {
    coreDumpFlags = flags;
}

uint32_t Panic_GetCoreDumpFlags() {
    return coreDumpFlags;
}

void Panic_LoopOnPanic() {
    if (loopOnPanic) {
        fprintf(stderr, "Looping pid=%d\n", getpid());
    }
    while (loopOnPanic) {
        Util_Sleep(1);
    }
}

void Panic_SetBreakAction(uint32_t action) {
    breakAction = action;
}

uint32_t Panic_GetBreakAction() {
    return breakAction;
}

void Panic_BreakOnPanic() {
    const uint32_t action = breakAction;
    if (action == 0) {
        return;
    }
    if (action == 1) {
        // Ignored signals still reach a debugger.
        struct sigaction ignore = {};
        struct sigaction previous;
        ignore.sa_handler = SIG_IGN;
        sigaction(SIGTRAP, &ignore, &previous);
        kill(getpid(), SIGTRAP);
        sigaction(SIGTRAP, &previous, nullptr);
        return;
    }
    Warning("Panic: breaking into debugger\n");
    asm volatile("int3");
}

bool Panic_GetBreakOnPanic() {
    return breakAction > 1;
}

void Panic_DumpGuiResources() {}
