#include "system/guestStats.h"

#include <gtest/gtest.h>
#include <stdio.h>

#include <string>

namespace {

std::string said;

void Say(uint32_t level, const char* format, va_list arguments) {
    char text[300];
    vsnprintf(text, sizeof text, format, arguments);
    said += std::to_string(level) + " " + text;
}

std::string Datum(const std::string& data) {
    return std::string(1, static_cast<char>(data.size())) + '\0' + data;
}

// A stat whose flags fit into one byte.
std::string Stat(int flags, const std::string& data) {
    return std::string(1, static_cast<char>(flags)) + std::string(3, '\0') + data;
}

std::string Zeros(size_t count) {
    return std::string(count, '\0');
}

constexpr int hasNamespace = 0x2;
constexpr int hasID = 0x4;
constexpr int hasType = 0x8;
constexpr int hasUnits = 0x20;
constexpr int hasValue = 0x80;

class GuestStats : public testing::Test {
protected:
    GuestStats() {
        said.clear();
        GuestStats_InitTransport(Say);
    }
    ~GuestStats() override {
        GuestStats_InitTransport(nullptr);
    }
};

TEST_F(GuestStats, AcceptsWellFormedBlobs) {
    const std::string name =
        Stat(hasNamespace | hasID, Datum(std::string("disk\0", 5)) + Datum("\2"));
    const std::string value =
        Stat(hasID | hasType | hasUnits | hasValue | 0x1,
             Datum("ignored") + Datum("\3") + Datum("\7") + Datum("\1") + Datum("\1\2\3\4"));
    EXPECT_TRUE(GuestStats_ValidateData(nullptr, 0));
    const std::string blob = name + value;
    EXPECT_TRUE(GuestStats_ValidateData(blob.data(), blob.size())) << said;
}

TEST_F(GuestStats, SaysWhatIsWrong) {
    const struct {
        std::string blob;
        const char* complaint;
    } cases[] = {
        {Stat(1, "x"), "8 GuestStats: Datum header too small, found 1 bytes"},
        {Stat(1, "\5" + Zeros(1) + "1234"), "Datum entry too small, found 6 bytes, expected min 7"},
        {Stat(0, ""), "No datum flags set in stat header? offset=0"},
        {Stat(1, Datum("")) + "abc", "Guest stat dataSize (3 bytes) smaller"},
        {Stat(hasID, Datum("\3")), "Id without namespace for stat, offset=4"},
        {Stat(hasNamespace, Datum("")), "9 GuestStats: Illegal empty string for type=namespace"},
        {Stat(hasNamespace, Datum("disk")), "Missing NUL terminator for namespace, len=4"},
        {Stat(hasNamespace, Datum("\xff" + Zeros(1))), "Invalid UTF8 string value"},
        {Stat(hasNamespace, Datum(Zeros(2))), "Starting NUL"},
        {Stat(hasNamespace | hasID, Datum("a" + Zeros(1)) + Datum("\1")), "Invalid id, found=1"},
        {Stat(hasUnits, Datum("123")), "Invalid dataSize for UInt datum, found=3"},
        {Stat(hasUnits, Datum(Zeros(4) + "\1" + Zeros(3))), "Invalid unit, found=4294967296"},
        {Stat(hasType, Datum("")), "Invalid type for stat."},
    };
    for (const auto& row : cases) {
        said.clear();
        EXPECT_FALSE(GuestStats_ValidateData(row.blob.data(), row.blob.size())) << row.complaint;
        EXPECT_NE(said.find(row.complaint), std::string::npos) << said;
    }
}

TEST_F(GuestStats, ValuesFitTheirTypes) {
    const struct {
        char type;
        size_t size;
        bool fits;
    } cases[] = {
        {1, 0, true},  {1, 1, false},  {2, 1, true},  {3, 2, false},  {4, 2, true},  {6, 4, true},
        {7, 3, false}, {8, 4, true},   {9, 8, true},  {9, 16, false}, {10, 4, true}, {10, 8, false},
        {11, 8, true}, {11, 2, false}, {12, 1, true}, {12, 2, false}, {13, 9, true}, {14, 0, false},
    };
    for (const auto& [type, size, fits] : cases) {
        EXPECT_EQ(GuestStats_ValidateTypeDatum(Datum({type}).data(), Datum(Zeros(size)).data(), 0),
                  fits)
            << int{type} << " with " << size << " bytes";
    }
    EXPECT_TRUE(GuestStats_ValidateTypeDatum(Datum("\14").data(), nullptr, 0));
}

TEST_F(GuestStats, ReadsNumbers) {
    int64_t number = 0;
    EXPECT_TRUE(GuestStats_ReadIntDatum("\xFE\xFF", 2, 0, &number));
    EXPECT_EQ(number, -2);
    EXPECT_TRUE(GuestStats_ReadIntDatum("", 0, 0, &number));
    EXPECT_EQ(number, 0);
    double real = 0;
    const float single = 1.5;
    EXPECT_TRUE(GuestStats_ReadFloatDatum(&single, sizeof single, 0, &real));
    EXPECT_EQ(real, 1.5);
    EXPECT_FALSE(GuestStats_ReadFloatDatum(&single, 2, 0, &real));
}

}  // namespace
