#include "system/preference.h"

#include <unistd.h>

#include <atomic>
#include <string>

#include "base/owned.h"
#include "base/util.h"
#include "system/dictionary.h"
#include "system/utilPath.h"
#include "thread/mxUser.h"

namespace {

constexpr const char* hostDefaultsFile = "/etc/zandor/config";

// In the order in which they are asked. Two more that the order once had never hold anything.
enum Layer { globalSettings, runTime, remembered, hostDefaults, layerCount };

struct PreferenceState {
    MXUserRecLock* lock = MXUser_CreateRecLock("preferenceLock", 0xF0007100);
    Dictionary* layers[layerCount] = {Dictionary_Create(), Dictionary_Create(), Dictionary_Create(),
                                      Dictionary_Create()};
    std::string settingsFile;

    PreferenceState() = default;
    PreferenceState(const PreferenceState&) = delete;
    PreferenceState& operator=(const PreferenceState&) = delete;
    ~PreferenceState() {
        for (Dictionary* layer : layers) {
            Dictionary_Free(layer);
        }
        MXUser_DestroyRecLock(lock);
    }
};

std::atomic<PreferenceState*> installed;

void Load(bool userPreferences) {
    if (installed != nullptr) {
        return;
    }
    auto state = std::make_unique<PreferenceState>();
    Dictionary* defaults = state->layers[hostDefaults];
    Dictionary_LoadEx(defaults, hostDefaultsFile, nullptr);
    if (Dict_GetBool(defaults, false, "disableUserPreferences")) {
        Log("PREF Disabling user preferences because disableUserPreferences is set.\n");
    } else if (userPreferences && getuid() != geteuid()) {
        Log("setuid: ignoring user's config and preferences\n");
    }
    const Owned<char> directory(Dict_GetString(defaults, "/usr/lib/zandor", "libdir"));
    state->settingsFile = std::string(directory.get()) + "/settings";
    Dictionary_LoadEx(state->layers[globalSettings], state->settingsFile.c_str(), nullptr);

    PreferenceState* none = nullptr;
    if (installed.compare_exchange_strong(none, state.get())) {
        state.release();
    }
}

// Calls `use` with the value, or with the default when the preferences aren't loaded.
template <typename T, typename Use>
auto Lookup(T defaultValue, DictValueType type, const char* name, const Use& use) {
    PreferenceState* state = installed;
    if (state == nullptr) {
        Log("PREF early PreferenceGet(%s), using default\n", name);
        return use(defaultValue);
    }
    const MXUserRecGuard locked(state->lock);
    Dictionary* found = state->layers[remembered];
    for (Dictionary* layer : state->layers) {
        if (Dictionary_IsDefined(layer, name)) {
            found = layer;
            break;
        }
    }
    return use(*static_cast<const T*>(Dictionary_Get(found, &defaultValue, type, name)));
}

template <typename T>
T Same(T value) {
    return value;
}

}  // namespace

bool Preference_Init(void) {
    Load(true);
    return true;
}

void Preference_DisableUserPreferences(void) {
    Load(false);
}

void Preference_Exit(void) {
    delete installed.exchange(nullptr);
}

bool Preference_GetBool(bool defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_BOOL, name, Same<bool>);
}

int32_t Preference_GetTriState(int32_t defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_TRISTATE, name, Same<int32_t>);
}

int32_t Preference_GetLong(int32_t defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_LONG, name, Same<int32_t>);
}

int64_t Preference_GetInt64(int64_t defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_INT64, name, Same<int64_t>);
}

double Preference_GetDouble(double defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_DOUBLE, name, Same<double>);
}

char* Preference_GetString(const char* defaultValue, const char* name) {
    return Lookup(defaultValue, DICT_STRING, name, UtilSafeStrdup0);
}

char* Preference_GetPathName(const char* defaultValue, const char* name) {
    const Owned<char> path(Preference_GetString(defaultValue, name));
    return path == nullptr ? nullptr : Util_ExpandString(path.get());
}

bool Preference_NotSet(const char* name) {
    PreferenceState* state = installed;
    if (state == nullptr) {
        return true;
    }
    const MXUserRecGuard locked(state->lock);
    for (Dictionary* layer : state->layers) {
        if (!Dictionary_NotSet(layer, name)) {
            return false;
        }
    }
    return true;
}

void Preference_SetFromString(const char* text, bool restore) {
    if (PreferenceState* state = installed) {
        const MXUserRecGuard locked(state->lock);
        (restore ? Dictionary_RestoreFromString : Dictionary_SetFromString)(state->layers[runTime],
                                                                            text, nullptr);
    }
}

void Preference_Log(void) {
    PreferenceState* state = installed;
    if (state == nullptr) {
        return;
    }
    const MXUserRecGuard locked(state->lock);
    Log("DICT --- GLOBAL SETTINGS %s\n", state->settingsFile.c_str());
    Dictionary_LogNotDefault(state->layers[globalSettings]);
    Log("DICT --- NON PERSISTENT %s\n", "");
    Dictionary_LogNotDefault(state->layers[runTime]);
    Log("DICT --- HOST DEFAULTS %s\n", hostDefaultsFile);
    Dictionary_LogNotDefault(state->layers[hostDefaults]);
}
