#include "system/featureState.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr uint8_t off = 0;
constexpr uint8_t on = 1;

constexpr int32_t initialised = 2;

struct Name {
    char text[11];
};

// "feature000" and so on.
constexpr auto names = [] {
    std::array<Name, featureCount> made = {};
    for (size_t i = 0; i < featureCount; i++) {
        made[i] = {"feature"};
        made[i].text[7] = static_cast<char>('0' + i / 100);
        made[i].text[8] = static_cast<char>('0' + i / 10 % 10);
        made[i].text[9] = static_cast<char>('0' + i % 10);
    }
    return made;
}();

}  // namespace

// Every third switch is on; none of them is read by the library.
constinit const std::array<const uint8_t*, featureCount> FeatureList = [] {
    std::array<const uint8_t*, featureCount> made = {};
    for (size_t i = 0; i < featureCount; i++) {
        made[i] = i != 0 && i % 3 == 0 ? &on : &off;
    }
    return made;
}();

const uint8_t* GetFeatureState_Slow(const char* name) {
    const auto* found = std::ranges::find(names, std::string_view(name), &Name::text);
    return found == names.end() ? nullptr : FeatureList[found - names.begin()];
}

// The switches are constants: there is nothing to load, whatever the manner.
int32_t FeatureState_Init() {
    return initialised;
}

int32_t FeatureState_InitNoisyMode() {
    return initialised;
}

int32_t FeatureState_InitDeltaMode() {
    return initialised;
}

int32_t FeatureState_InitSilentMode() {
    return initialised;
}
