// The names that first-class disks go by: identifiers and the name that users see.
//
// These values never change once they are made, and are handed around as shared pointers. Functions
// that make one from a text set it only when they succeed.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "catalog/catalogKey.h"
#include "system/tse.h"
#include "system/uuid.h"

namespace HrbLib {

// An identifier of 16 bytes. Texts have the spaced form of system/uuid.h.
class Identity {
public:
    std::string AsString() const;
    std::string AsHexString() const;  // 32 digits

protected:
    explicit Identity(const UUID& uuid) : mUuid(uuid) {}
    // InvalidData for anything but the spaced form.
    static ECode Parse(const char* text, UUID& uuid);
    static ECode Random(UUID& uuid);

    UUID mUuid;
};

class DiskUuid : public Identity {
public:
    // Whether the text is all zeros, which disks carry that have no identity of their own.
    static bool IsVoid(const char* text);
    static ECode FromString(const char* text, std::shared_ptr<DiskUuid>& uuid);
    static ECode GenerateRandom(std::shared_ptr<DiskUuid>& uuid);
    static std::shared_ptr<DiskUuid> Create(const UUID& uuid);

    CatalogKey AsCatalogKey() const;

private:
    using Identity::Identity;
};

class SnapshotUuid : public Identity {
public:
    static ECode FromString(const char* text, std::shared_ptr<SnapshotUuid>& uuid);
    static ECode GenerateRandom(std::shared_ptr<SnapshotUuid>& uuid);
    static std::shared_ptr<SnapshotUuid> Create(const UUID& uuid);

private:
    using Identity::Identity;
};

class ConsumerId : public Identity {
public:
    static ECode FromStringUuid(const char* text, std::shared_ptr<ConsumerId>& id);
    // The first and the last 8 bytes, little-endian.
    static ECode Create(uint64_t first, uint64_t second, std::shared_ptr<ConsumerId>& id);

private:
    using Identity::Identity;
};

// 1 to 128 bytes without white space at either end.
class ObjectName {
public:
    // Drops such white space, and shortens what is too long to a text that ends in "...".
    static std::string Normalize(const std::string& text);
    static bool Validate(const std::string& text);
    static ECode Create(const std::string& text, std::shared_ptr<ObjectName>& name);

    const std::string& Value() const {
        return mValue;
    }
    const char* CValue() const {
        return mValue.c_str();
    }

private:
    explicit ObjectName(const std::string& value) : mValue(value) {}

    const std::string mValue;
};

}  // namespace HrbLib
