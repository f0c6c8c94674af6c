#include "hrb/identities.h"

#include <string.h>

#include "base/owned.h"

namespace HrbLib {

namespace {

constexpr char voidText[] = "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00";
constexpr char whiteSpace[] = " \r\n\t";
constexpr size_t maximumName = 128;

ECode Refuse(const char* why, const char* text) {
    tse::SetError(ECode::InvalidData, why);
    if (text != nullptr) {
        tse::gErr->message << ": str = " << text;
    }
    return ECode::InvalidData;
}

}  // namespace

std::string Identity::AsString() const {
    const Owned<char> text(UUID_ConvertToText(&mUuid));
    return text != nullptr ? text.get() : "";
}

std::string Identity::AsHexString() const {
    constexpr char digits[] = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : mUuid.bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

ECode Identity::Parse(const char* text, UUID& uuid) {
    if (text == nullptr || *text == '\0') {
        return Refuse("Uuid is empty", nullptr);
    }
    if (!UUID_ConvertToBin(&uuid, text)) {
        return Refuse("It is not a valid uuid", text);
    }
    return strlen(text) == strlen(voidText) ? ECode::Success : Refuse("Invalid uuid", text);
}

ECode Identity::Random(UUID& uuid) {
    if (UUID_CreateRandomRFC4122V4(&uuid)) {
        return ECode::Success;
    }
    tse::SetError(ECode::NoUuid, "Fail to generate uuid");
    return ECode::NoUuid;
}

bool DiskUuid::IsVoid(const char* text) {
    return strcmp(text, voidText) == 0;
}

ECode DiskUuid::FromString(const char* text, std::shared_ptr<DiskUuid>& uuid) {
    if (text != nullptr && IsVoid(text)) {
        return Refuse("Uuid is void, ignored", text);
    }
    UUID parsed;
    const ECode result = Parse(text, parsed);
    if (result == ECode::Success) {
        uuid = Create(parsed);
    }
    return result;
}

ECode DiskUuid::GenerateRandom(std::shared_ptr<DiskUuid>& uuid) {
    UUID random;
    const ECode result = Random(random);
    uuid = result == ECode::Success ? Create(random) : nullptr;
    return result;
}

std::shared_ptr<DiskUuid> DiskUuid::Create(const UUID& uuid) {
    return std::shared_ptr<DiskUuid>(new DiskUuid(uuid));
}

CatalogKey DiskUuid::AsCatalogKey() const {
    return {CatalogKey::kDisk, mUuid};
}

ECode SnapshotUuid::FromString(const char* text, std::shared_ptr<SnapshotUuid>& uuid) {
    UUID parsed;
    const ECode result = Parse(text, parsed);
    if (result == ECode::Success) {
        uuid = Create(parsed);
    }
    return result;
}

ECode SnapshotUuid::GenerateRandom(std::shared_ptr<SnapshotUuid>& uuid) {
    UUID random;
    const ECode result = Random(random);
    uuid = result == ECode::Success ? Create(random) : nullptr;
    return result;
}

std::shared_ptr<SnapshotUuid> SnapshotUuid::Create(const UUID& uuid) {
    return std::shared_ptr<SnapshotUuid>(new SnapshotUuid(uuid));
}

ECode ConsumerId::FromStringUuid(const char* text, std::shared_ptr<ConsumerId>& id) {
    UUID parsed;
    const ECode result = Parse(text, parsed);
    if (result == ECode::Success) {
        id.reset(new ConsumerId(parsed));
    }
    return result;
}

ECode ConsumerId::Create(uint64_t first, uint64_t second, std::shared_ptr<ConsumerId>& id) {
    const uint64_t words[2] = {first, second};
    UUID uuid;
    memcpy(&uuid, words, sizeof uuid);
    id.reset(new ConsumerId(uuid));
    return ECode::Success;
}

std::string ObjectName::Normalize(const std::string& text) {
    const size_t first = text.find_first_not_of(whiteSpace);
    if (first == std::string::npos) {
        return "";
    }
    const std::string trimmed = text.substr(first, text.find_last_not_of(whiteSpace) + 1 - first);
    if (trimmed.size() <= maximumName) {
        return trimmed;
    }
    size_t end = maximumName - 3;
    while (end > 0 && (trimmed[end] & 0xC0) == 0x80) {  // within a character
        end--;
    }
    return trimmed.substr(0, end) + "...";
}

bool ObjectName::Validate(const std::string& text) {
    return !text.empty() && text.size() <= maximumName &&
           strchr(whiteSpace, text.front()) == nullptr &&
           strchr(whiteSpace, text.back()) == nullptr;
}

ECode ObjectName::Create(const std::string& text, std::shared_ptr<ObjectName>& name) {
    const std::string normalized = Normalize(text);
    if (!Validate(normalized)) {
        tse::SetError(ECode::InvalidArgument);
        return ECode::InvalidArgument;
    }
    name.reset(new ObjectName(normalized));
    return ECode::Success;
}

}  // namespace HrbLib
