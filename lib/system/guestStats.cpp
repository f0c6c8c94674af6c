/*
 * Walks a blob of statistics from start to end and refuses it at the first check that fails.
 * GuestStats_ValidateData hands the blob to a Reader, which takes a 32-bit header for each stat
 * and then one datum for each bit set in it, lowest bit first. A datum is measured against the
 * bytes left before the functions that take a datum look into it, since they rely on its size
 * field. The type is matched with the value once the whole stat has been taken. Messages go
 * through one process-wide function, the only state that calls share.
 */
#include "system/guestStats.h"

#include <string.h>

#include <atomic>
#include <bit>

#include "base/codeSet.h"
#include "platform/log.h"

namespace {

constexpr uint32_t levelFault = 8;
constexpr uint32_t levelDetail = 9;

// What the set bits of a stat stand for, each with its datum. The data of others are passed over.
enum StatBit {
    // Positions counted from the lowest bit, not masks: bitNamespace is the flag 0x2, bitValue
    // 0x80. The data of a stat lie in the blob in this order.
    bitNamespace = 1,
    bitID = 2,
    bitType = 3,
    bitUnits = 5,
    bitValue = 7,
};

enum ValueType : uint32_t {
    typeNil = 1,
    typeInt8 = 2,  // followed by its unsigned twin, and so on up to 64 bits
    typeUint64 = 9,
    typeFloat = 10,
    typeDouble = 11,
    typeString = 12,
    typeAny = 13,
};

std::atomic<GuestStatsLogFunction> transport;

void Say(uint32_t level, const char* format, ...) QUELLIXER_PRINTF(2, 3);
void Say(uint32_t level, const char* format, ...) {
    // Loaded once, so that the function tested is also the one called, even if another thread
    // replaces it in between.
    if (const GuestStatsLogFunction log = transport) {
        va_list arguments;
        va_start(arguments, format);
        log(level, format, arguments);
        va_end(arguments);
    }
}

struct Datum {
    // The size is copied out because a datum can start at an odd address. `data` points into the
    // caller's bytes and is valid no longer than they are.
    explicit Datum(const void* start) : data(static_cast<const char*>(start) + sizeof size) {
        memcpy(&size, start, sizeof size);
    }

    uint16_t size;
    const char* data;
};

// Zero isn't a power of two, so it is let in by itself. With `longest` 4, the sizes 0, 1, 2 and 4
// pass; 3 and 8 don't.
bool IsIntegerSize(size_t size, size_t longest) {
    return size == 0 || (std::has_single_bit(size) && size <= longest);
}

// A number from 1 to 32 bits.
bool ReadCode(const char* name, const void* start, size_t offset, uint32_t* code) {
    const Datum datum(start);
    uint64_t value;
    if (!GuestStats_ReadUintDatum(datum.data, datum.size, offset, &value)) {
        return false;
    }
    // The limit is on the number, not on its width: 8 bytes that hold 5 pass. A datum of size 0
    // reads as 0 and is refused here.
    if (value < 1 || value > UINT32_MAX) {
        Say(levelFault, "GuestStats: Invalid %s, found=%lu, offset=%zu\n", name, value, offset);
        return false;
    }
    *code = static_cast<uint32_t>(value);
    return true;
}

bool ValidateValue(uint32_t type, const void* value, size_t offset) {
    // A missing value counts as size 0, so a stat may name a known type and give no value.
    const uint32_t size = value == nullptr ? 0 : Datum(value).size;
    if (type == typeNil) {
        if (size != 0) {
            Say(levelFault,
                "GuestStats: Unexpected value present for NIL stat, valueSize=%u, offset=%zu\n",
                size, offset);
        }
        return size == 0;
    }
    if (type >= typeInt8 && type <= typeUint64) {
        // A signed type and its unsigned twin share a width, hence the halving: types 6 and 7 both
        // give 1 << 2, so up to 4 bytes. Narrower values pass too.
        const bool fits = IsIntegerSize(size, size_t{1} << (type - typeInt8) / 2);
        if (!fits) {
            Say(levelFault, "GuestStats: Invalid valueSize for int stat, found=%u, offset=%zu\n",
                size, offset);
        }
        return fits;
    }
    if (type == typeFloat || type == typeDouble) {
        const bool fits = size == 0 || size == 4 || (size == 8 && type == typeDouble);
        if (!fits) {
            Say(levelFault,
                "GuestStats: Invalid valueSize for floating point stat, found=%u, offset=%zu\n",
                size, offset);
        }
        return fits;
    }
    if (type == typeString) {
        return value == nullptr || GuestStats_ValidateStringDatum("stat", true, value, offset);
    }
    if (type != typeAny) {
        Say(levelDetail, "GuestStats: Unknown value type for stat, found=%u, offset=%zu\n", type,
            offset);
    }
    return type == typeAny;
}

// Goes through the blob and remembers what later data depend on.
class Reader {
public:
    Reader(const void* blob, size_t size) : mNext(static_cast<const char*>(blob)), mLeft(size) {}

    bool ReadAll() {
        // Each successful turn takes at least the 4 bytes of a header, so the loop ends. An empty
        // blob passes without a turn; 1 to 3 bytes left over fail.
        while (mLeft >= sizeof(uint32_t)) {
            if (!ReadStat()) {
                return false;
            }
        }
        if (mLeft != 0) {
            Say(levelFault,
                "GuestStats: Guest stat dataSize (%zu bytes) smaller than stat header size (%zu "
                "bytes)?\n",
                mLeft, sizeof(uint32_t));
        }
        return mLeft == 0;
    }

private:
    struct Place {
        const char* datum = nullptr;
        size_t offset = 0;
    };

    bool ReadStat() {
        uint32_t flags;
        memcpy(&flags, mNext, sizeof flags);
        if (flags == 0) {
            Say(levelFault, "GuestStats: No datum flags set in stat header? offset=%zu\n", mOffset);
            return false;
        }
        Advance(sizeof flags);
        Place type;
        Place value;
        // Each turn clears the lowest set bit: 0x8A gives 1, 3 and 7, so namespace, type and
        // value. A bit without a name has a datum too, which must be stepped over to reach the
        // next.
        for (; flags != 0; flags &= flags - 1) {
            const int bit = std::countr_zero(flags);
            const Place place = {mNext, mOffset};
            if (!TakeDatum() || !Check(bit, place)) {
                return false;
            }
            if (bit == bitType) {
                type = place;
            } else if (bit == bitValue) {
                value = place;
            }
        }
        // Left until now because the value comes after the type. Without a type the value isn't
        // looked at. Messages about the value bear the offset of the type.
        return type.datum == nullptr ||
               GuestStats_ValidateTypeDatum(type.datum, value.datum, type.offset);
    }

    bool TakeDatum() {
        if (mLeft < sizeof(uint16_t)) {
            Say(levelFault,
                "GuestStats: Datum header too small, found %zu bytes, expected min %zu bytes\n",
                mLeft, sizeof(uint16_t));
            return false;
        }
        const size_t needed = sizeof(uint16_t) + Datum(mNext).size;
        if (mLeft < needed) {
            Say(levelFault,
                "GuestStats: Datum entry too small, found %zu bytes, expected min %zu bytes\n",
                mLeft, needed);
            return false;
        }
        Advance(needed);
        return true;
    }

    bool Check(int bit, const Place& place) {
        uint64_t id;
        uint32_t units;
        switch (bit) {
            case bitNamespace:
                mHasNamespace =
                    GuestStats_ValidateStringDatum("namespace", false, place.datum, place.offset);
                return mHasNamespace;
            case bitID:
                // A namespace stays in force for later stats of the blob, so they may give an id
                // alone. Within one stat it is read first, as its bit is lower.
                if (!mHasNamespace) {
                    Say(levelFault, "GuestStats: Id without namespace for stat, offset=%zu\n",
                        place.offset);
                    return false;
                }
                return GuestStats_ReadIdDatum(place.datum, place.offset, &id);
            case bitUnits:
                return GuestStats_ReadUnitsDatum(place.datum, place.offset, &units);
            default:
                return true;
        }
    }

    // Callers compare `bytes` with mLeft first; being unsigned, it would wrap around otherwise.
    void Advance(size_t bytes) {
        mNext += bytes;
        mOffset += bytes;
        mLeft -= bytes;
    }

    const char* mNext;
    size_t mOffset = 0;
    size_t mLeft;
    bool mHasNamespace = false;
};

}  // namespace

void GuestStats_InitTransport(GuestStatsLogFunction log) {
    transport = log;
}

bool GuestStats_ValidateData(const void* blob, size_t size) {
    return Reader(blob, size).ReadAll();
}

bool GuestStats_ValidateTypeDatum(const void* typeDatum, const void* valueDatum, size_t offset) {
    uint32_t type;
    if (!GuestStats_ReadTypeDatum(typeDatum, offset, &type)) {
        Say(levelFault, "GuestStats: Invalid type for stat.\n");
        return false;
    }
    Say(levelDetail, "GuestStats: Obtained stat type %u, typeSize=%d, offset=%zu\n", type,
        valueDatum == nullptr ? 0 : Datum(valueDatum).size, offset);
    return ValidateValue(type, valueDatum, offset);
}

bool GuestStats_ValidateStringDatum(const char* name, bool emptyAllowed, const void* datum,
                                    size_t offset) {
    const Datum text(datum);
    const uint32_t size = text.size;
    // Has to come first: with size 0 there is no first byte to look at, and `size - 1` below would
    // wrap around.
    if (size == 0 || (size == 1 && text.data[0] == '\0')) {
        if (!emptyAllowed) {
            Say(levelDetail, "GuestStats: Illegal empty string for type=%s, len=%u, offset=%zu\n",
                name, size, offset);
        }
        return emptyAllowed;
    }
    if (text.data[0] == '\0') {
        Say(levelFault, "GuestStats: Starting NUL for %s, len=%u, offset=%zu\n", name, size,
            offset);
        return false;
    }
    if (text.data[size - 1] != '\0') {
        Say(levelFault, "GuestStats: Missing NUL terminator for %s, len=%u, offset=%zu\n", name,
            size, offset);
        return false;
    }
    // The size counts the terminator, which is left out here: "cpu" has size 4, and 3 bytes are
    // checked.
    if (!CodeSet_IsValidUTF8(text.data, size - 1)) {
        Say(levelFault, "GuestStats: Invalid UTF8 string value for %s, len=%u, offset=%zu\n", name,
            size, offset);
        return false;
    }
    return true;
}

bool GuestStats_ReadUintDatum(const void* data, size_t size, size_t offset, uint64_t* value) {
    if (!IsIntegerSize(size, sizeof *value)) {
        Say(levelFault, "GuestStats: Invalid dataSize for UInt datum, found=%zu, offset=%zu\n",
            size, offset);
        return false;
    }
    *value = 0;
    // The bytes fill the low end and the rest stays 0: 34 12 becomes 0x1234.
    memcpy(value, data, size);
    return true;
}

bool GuestStats_ReadIntDatum(const void* data, size_t size, size_t offset, int64_t* value) {
    if (!IsIntegerSize(size, sizeof *value)) {
        Say(levelFault, "GuestStats: Invalid dataSize for Int datum, found=%zu, offset=%zu\n", size,
            offset);
        return false;
    }
    *value = 0;
    // With size 0 the shift would be by all 64 bits, which the language leaves undefined.
    if (size != 0) {
        // Into the upper end, so that shifting it down again spreads the sign.
        const size_t missing = sizeof *value - size;
        // A single byte FE lands 7 bytes up as 0xFE00000000000000, and the shift by 56 makes it
        // -2.
        memcpy(reinterpret_cast<char*>(value) + missing, data, size);
        *value >>= missing * 8;
    }
    return true;
}

bool GuestStats_ReadFloatDatum(const void* data, size_t size, size_t offset, double* value) {
    // The bits of a float mean another number in a double, so they are read as a float and then
    // converted.
    if (size == sizeof(float)) {
        float single;
        memcpy(&single, data, size);
        *value = single;
        return true;
    }
    if (size != 0 && size != sizeof *value) {
        Say(levelFault, "GuestStats: Invalid dataSize for Float datum, found=%zu, offset=%zu\n",
            size, offset);
        return false;
    }
    *value = 0;
    memcpy(value, data, size);
    return true;
}

bool GuestStats_ReadIdDatum(const void* datum, size_t offset, uint64_t* id) {
    constexpr uint64_t lowestID = 2;
    const Datum number(datum);
    if (!GuestStats_ReadUintDatum(number.data, number.size, offset, id)) {
        return false;
    }
    // `*id` is already written by now, so callers may use it only when the result is true.
    if (*id < lowestID) {
        Say(levelFault, "GuestStats: Invalid id, found=%lX, offset=%zu\n", *id, offset);
        return false;
    }
    return true;
}

bool GuestStats_ReadUnitsDatum(const void* datum, size_t offset, uint32_t* units) {
    return ReadCode("unit", datum, offset, units);
}

bool GuestStats_ReadTypeDatum(const void* datum, size_t offset, uint32_t* type) {
    return ReadCode("value type", datum, offset, type);
}
