#include "system/productState.h"

#include <gtest/gtest.h>

#include "base/owned.h"

namespace {

TEST(ProductState, TheFirstValueStays) {
    EXPECT_EQ(ProductState_GetProduct(), 2);
    EXPECT_STREQ(ProductState_GetName(), "Zandor Qlxi");
    EXPECT_STREQ(ProductState_GetBuildNumberString(), "build-00000");
    const char* early = ProductState_GetFullVersion();

    ProductState_SetProduct(0x100000000);
    ProductState_SetName("First");
    ProductState_SetName("Second");
    ProductState_Set(0x4, "Third", "2.5", 77, 0x10, nullptr);
    ProductState_Set(0x8, "Fourth", "3.0", 78, 0x20, "com.example");

    EXPECT_EQ(ProductState_GetProduct(), 2);
    EXPECT_TRUE(ProductState_IsProduct(0x3));
    EXPECT_FALSE(ProductState_IsProduct(0x4));
    EXPECT_STREQ(ProductState_GetName(), "First");
    EXPECT_STREQ(ProductState_GetConfigName(), "First");
    EXPECT_STREQ(ProductState_GetRegistryPath(), "SOFTWARE\\Zandor, Inc.\\First");
    EXPECT_EQ(ProductState_GetCapabilities(), 0x10);
    EXPECT_STREQ(ProductState_GetBundleIdentifier(), "");

    // A text asked for too early neither changes nor stays for ever.
    EXPECT_STREQ(ProductState_GetFullVersion(), "2.5 build-77");
    EXPECT_EQ(ProductState_GetFullVersion(), ProductState_GetFullVersion());
    EXPECT_STREQ(early, "1.0.0 build-00000");

    uint32_t minor = 9;
    uint32_t patch = 9;
    ProductState_GetVersionNumber(nullptr, &minor, &patch);
    EXPECT_EQ(minor, 5);
    EXPECT_EQ(patch, 0);
}

TEST(ProductState, HelpMayShowAnotherVersionOrHideTheProduct) {
    uint32_t product = 9;
    const char* version;
    ProductState_GetHelp(&product, &version);
    EXPECT_EQ(product, 2);
    EXPECT_STREQ(version, ProductState_GetVersion());
    ProductState_SetHelp(0, "7");
    ProductState_GetHelp(&product, &version);
    EXPECT_EQ(product, 0);
    EXPECT_STREQ(version, "7");
}

TEST(ProductState, AnIdentityTravelsAsText) {
    EXPECT_EQ(ProductState_Deserialize("x;;=1;name=;buildnumber=7;product=4;name=a#3Bb;"
                                       "capabilities=18446744073709551615;bundleidentifier=#23"),
              PRODUCTSTATE_PRODUCT | PRODUCTSTATE_NAME | PRODUCTSTATE_CAPABILITIES |
                  PRODUCTSTATE_BUNDLEIDENTIFIER);
    EXPECT_STREQ(ProductState_GetName(), "a;b");
    EXPECT_STREQ(Owned<char>(ProductState_Serialize(0xFFFFFFFF)).get(),
                 "product=4;name=a#3Bb;version=1.0.0;buildnumber=0;"
                 "capabilities=18446744073709551615;bundleidentifier=#23;");
    EXPECT_STREQ(Owned<char>(ProductState_Serialize(PRODUCTSTATE_PRODUCT)).get(), "product=4;");

    // The identity is set; what the next text says is still reported.
    EXPECT_EQ(ProductState_Deserialize("product=8"), PRODUCTSTATE_PRODUCT);
    EXPECT_EQ(ProductState_GetProduct(), 4);
}

TEST(ProductState, DamagedNumbersAreNotTaken) {
    EXPECT_EQ(ProductState_Deserialize("product=4x;capabilities=y;version=1"),
              PRODUCTSTATE_VERSION);
    EXPECT_EQ(ProductState_GetProduct(), 2);
    EXPECT_EQ(ProductState_GetCapabilities(), 0);
}

}  // namespace
