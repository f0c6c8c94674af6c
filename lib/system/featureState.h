// Switches for features that are built in but may be off. They are fixed when the library is built.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

constexpr size_t featureCount = 457;

// Positions of the switches that the library itself reads.
enum FeaturePosition : size_t {
    FEATURE_DIGEST_VERSION_3 = 13,         // version 3 of the content digest format
    FEATURE_4K_NATIVE_DISKS = 40,          // disks with native sectors of 4 KiB
    FEATURE_CATALOG_RECONCILE = 59,        // thorough reconciliation of the first-class disks
    FEATURE_SE_SPARSE_REDO = 169,          // every redo disk is space-efficient sparse
    FEATURE_DISTRIBUTED_CONVERSION = 187,  // converting disks on distributed storage
    FEATURE_DISTRIBUTED_PROTECTION = 223,  // protected disks on distributed storage
};

extern "C" {

// Each entry points to 0 (off) or 1 (on).
extern const std::array<const uint8_t*, featureCount> FeatureList;

// The entry of the switch with exactly this name, or NULL.
const uint8_t* GetFeatureState_Slow(const char* name);

// Make the switches ready, in any of four manners that hosts know. All return 2, for "done".
int32_t FeatureState_Init();
int32_t FeatureState_InitNoisyMode();
int32_t FeatureState_InitDeltaMode();
int32_t FeatureState_InitSilentMode();
}

inline bool FeatureState_IsOn(FeaturePosition position) {
    return *FeatureList[position] != 0;
}
