#include "system/featureState.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(FeatureState, SwitchesAnswerByPositionAndByName) {
    EXPECT_EQ(std::ranges::count_if(FeatureList, [](const uint8_t* state) { return *state != 0; }),
              152);
    for (const FeaturePosition position :
         {FEATURE_DIGEST_VERSION_3, FEATURE_4K_NATIVE_DISKS, FEATURE_CATALOG_RECONCILE,
          FEATURE_SE_SPARSE_REDO, FEATURE_DISTRIBUTED_CONVERSION, FEATURE_DISTRIBUTED_PROTECTION}) {
        EXPECT_FALSE(FeatureState_IsOn(position)) << position;
    }
    EXPECT_EQ(GetFeatureState_Slow("feature456"), FeatureList[456]);
    EXPECT_EQ(GetFeatureState_Slow("feature457"), nullptr);
    EXPECT_EQ(FeatureState_Init(), 2);
}

}  // namespace
