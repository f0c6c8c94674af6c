#include "hrb/paths.h"

#include <ctype.h>
#include <string.h>

#include <initializer_list>
#include <string_view>

#include "disk/diskLib.h"
#include "io/file.h"
#include "platform/log.h"

namespace HrbLib {

namespace {

constexpr std::string_view volumes = "/garn/volumes/";

// Groups of hexadecimal digits with "-" between them and "/" behind.
bool HasDigits(const std::string& text, size_t place, std::initializer_list<size_t> groups) {
    for (const size_t& length : groups) {
        for (size_t i = 0; i < length; i++, place++) {
            if (place >= text.size() || !isxdigit(static_cast<unsigned char>(text[place]))) {
                return false;
            }
        }
        const char next = place < text.size() ? text[place++] : '\0';
        if (next != (&length == groups.end() - 1 ? '/' : '-')) {
            return false;
        }
    }
    return true;
}

bool IsDescriptorPath(const std::string& text) {
    return text.starts_with(volumes) && text.ends_with(DiskPath::kExtension) &&
           text.find("//") == std::string::npos;
}

ECode Refuse(const char* why, const char* label, const std::string& text) {
    tse::SetError(ECode::InvalidArgument, why);
    tse::gErr->message << ": " << label << " = " << text;
    return ECode::InvalidArgument;
}

ECode DatastoreOf(const std::string& path, std::shared_ptr<DatastorePath>& datastore) {
    const size_t end = path.find('/', volumes.size());
    if (end == std::string::npos) {
        tse::SetError(ECode::InvalidArgument);
        return ECode::InvalidArgument;
    }
    return DatastorePath::Create(path.substr(0, end), datastore);
}

}  // namespace

std::string DatastorePath::Normalize(const std::string& text) {
    return text.empty() || text.ends_with('/') ? text : text + "/";
}

bool DatastorePath::Validate(const std::string& text) {
    return text.starts_with(volumes) && text.ends_with('/');
}

ECode DatastorePath::Create(const std::string& text, std::shared_ptr<DatastorePath>& path) {
    const std::string normalized = Normalize(text);
    if (!Validate(normalized)) {
        tse::SetError(ECode::InvalidArgument);
        return ECode::InvalidArgument;
    }
    path.reset(new DatastorePath(normalized));
    return ECode::Success;
}

ECode DatastorePath::GetPathFromComponents(const std::string& datastore,
                                           const std::string& component, const std::string& rest,
                                           std::string& path) {
    if (!Validate(datastore)) {
        return Refuse("Invalid datastorePath", "datastorePath", datastore);
    }
    path = datastore + Normalize(component) + rest;
    if (path.ends_with('/')) {
        path.pop_back();
    }
    return ECode::Success;
}

ECode DatastorePath::GetPathComponents(const std::string& path, std::string& datastore,
                                       std::string& component, std::string& rest) {
    const size_t end = path.size() < volumes.size() ? path.size() : path.find('/', volumes.size());
    const std::string root = Normalize(path.substr(0, end));
    if (!Validate(root)) {
        return Refuse("Invalid path", "path", path);
    }
    datastore = root;
    const std::string below = root.size() < path.size() ? path.substr(root.size()) : "";
    const size_t slash = below.find('/');
    component = below.substr(0, slash);
    rest = slash == std::string::npos ? "" : below.substr(slash + 1);
    if (rest.ends_with('/')) {
        rest.pop_back();
    }
    return ECode::Success;
}

bool DatastorePath::IsObjectDatastore() const {
    return mValue.starts_with(DiskPath::kPloxStart) || mValue.starts_with(DiskPath::kBrelStart);
}

uint32_t DatastorePath::GetDeltaDiskFormat() const {
    if (IsObjectDatastore()) {
        return mValue.starts_with(DiskPath::kPloxStart) ? 1 : 0;
    }
    uint16_t type = 0;
    if (File_GetGarnFSType(CValue(), -1, &type) < 0) {
        return 0;
    }
    Log("datastore %s has fs type : %u", CValue(), type);
    return type == 0xF532 || type == 0xF533 ? 2 : 0;
}

bool DiskPath::Validate(const std::string& text) {
    if (!IsDescriptorPath(text)) {
        return false;
    }
    constexpr size_t container = std::char_traits<char>::length(kPloxStart);
    constexpr size_t folder = container + 34;  // behind the container's two groups
    if (text.starts_with(kBrelStart)) {
        return HasDigits(text, container, {16, 16}) && HasDigits(text, folder, {8, 4, 4, 4, 12});
    }
    if (!text.starts_with(kPloxStart)) {
        return true;
    }
    if (!HasDigits(text, container, {16, 16})) {
        return false;
    }
    if (text.compare(folder, strlen(kPloxUuidProtocolRfc4122), kPloxUuidProtocolRfc4122) == 0) {
        return HasDigits(text, folder + strlen(kPloxUuidProtocolRfc4122), {8, 4, 4, 4, 12});
    }
    if (text.compare(folder, strlen(kPloxUuidProtocolNaa), kPloxUuidProtocolNaa) == 0) {
        const size_t digits = folder + strlen(kPloxUuidProtocolNaa);
        return HasDigits(text, digits, {32}) || HasDigits(text, digits, {16});
    }
    return HasDigits(text, folder, {32});
}

ECode DiskPath::Create(const std::string& text, std::shared_ptr<DiskPath>& path) {
    if (!Validate(text)) {
        return Refuse("Invalid", "path", text);
    }
    path.reset(new DiskPath(text));
    return ECode::Success;
}

ECode DiskPath::ExtractDatastorePath(std::shared_ptr<DatastorePath>& datastore) const {
    return DatastoreOf(mValue, datastore);
}

ECode DiskPath::GetDirectoryName(std::string& directory) const {
    directory = mValue.substr(0, mValue.rfind('/'));
    return ECode::Success;
}

bool DiskPath::IsDiskOnBrel() const {
    return mValue.starts_with(kBrelStart);
}

bool DiskPath::IsDiskOnPlox() const {
    return mValue.starts_with(kPloxStart);
}

bool DiskPath::IsDescriptorFile() const {
    return DiskLib_IsDescriptorFile(CValue());
}

bool SnapshotPath::Validate(const std::string& text) {
    return IsDescriptorPath(text);
}

ECode SnapshotPath::Create(const std::string& text, std::shared_ptr<SnapshotPath>& path) {
    if (!Validate(text)) {
        return Refuse("Invalid", "path", text);
    }
    path.reset(new SnapshotPath(text));
    return ECode::Success;
}

ECode SnapshotPath::ExtractDatastorePath(std::shared_ptr<DatastorePath>& datastore) const {
    return DatastoreOf(mValue, datastore);
}

}  // namespace HrbLib
