// Starting and ending the use of first-class disks.
#include <cstdlib>
#include <mutex>
#include <string>
#include <vector>

#include "catalog/catalog.h"
#include "disk/diskLib.h"
#include "hrb/disk.h"
#include "platform/jpt.h"
#include "platform/log.h"
#include "platform/ssl.h"
#include "system/featureState.h"
#include "system/preference.h"

uint8_t gUseFeatureSwitch = 1;

bool CppPreference_Init(void) {
    return Preference_Init();
}

bool CppJptLib_Init(void) {
    SSL_Init(nullptr, nullptr, nullptr);
    return Jpt_Init(4, 0, 1, 0, {{-1, -1, 0}, 0});
}

namespace HrbLib {

namespace {

// Errors that nobody looked at end up in the log.
class LogErrorHandler : public tse::ErrorHandler {
public:
    void Log(tse::TSError* error) override {
        Write(error, "");
    }
    void Unhandled(tse::TSError* error) override {
        Write(error, "Unhandled: ");
    }

private:
    static void Write(const tse::TSError* error, const char* prefix) {
        if (error != nullptr) {
            ::Log("%s", (std::string(prefix) + CodeName(error->code) + "(" +
                         std::to_string(static_cast<uint32_t>(error->code)) + ")\n" +
                         error->message.str())
                            .c_str());
        }
    }
};

bool InitLog() {
    static std::once_flag once;
    std::call_once(once,
                   [] { tse::gErrorHandlers.push_back(std::make_shared<LogErrorHandler>()); });
    return true;
}

bool InitFeatures() {
    if (gUseFeatureSwitch != 0) {
        FeatureState_Init();
    }
    return true;
}

struct Step {
    const char* name;
    bool (*start)();
    void (*end)();  // may be NULL
};
constexpr Step steps[] = {
    {"FeatureSwitch_Init", InitFeatures, nullptr},
    {"DiskLib_Init", DiskLib_Init, DiskLib_Exit},
    {"LogErrorHandler_Init", InitLog, nullptr},
    {"Catalog_Init", HrbCatalog_Init, HrbCatalog_Reset},
};
std::vector<const Step*> started;  // what is to be ended, the last one first

void Report(const std::string& text) {
    Log("HRBLIB-DiskImpl:%s\n", text.c_str());
}

void EndWithProcess() {
    if (!started.empty()) {
        HrbLib_Exit();
    }
}

}  // namespace

void HrbLib_Init() {
    static const int registered = atexit(EndWithProcess);  // before what the library has goes
    (void)registered;
    std::string report = "Registered global object(s): " + std::to_string(std::size(steps)) + "\n";
    for (size_t i = 0; i < std::size(steps); i++) {
        if (steps[i].start()) {
            report += std::to_string(i) + ". " + steps[i].name + "\n";
            if (steps[i].end != nullptr) {
                started.push_back(&steps[i]);
            }
        }
    }
    Report(report);
}

void HrbLib_Exit() {
    std::string report = "Unitilize global object(s): " + std::to_string(started.size()) + "\n";
    for (size_t i = started.size(); i-- > 0;) {
        report += std::string(started[i]->name) + "\n";
    }
    Report(report);
    while (!started.empty()) {
        started.back()->end();
        started.pop_back();
    }
}

}  // namespace HrbLib
