#include <cstring>

#include "hrb/draftsInt.h"
#include "hrb/jptClientInt.h"
#include "platform/jpt.h"

#define CLIENT_LOG(format, ...) Log("HRBLIB-JptClient:" format "\n" __VA_OPT__(, ) __VA_ARGS__)

namespace HrbLib {

namespace {

constexpr uint64_t largestGarnSparse = 0x20000000000;

ECode Failure(const char* text) {
    tse::SetError(ECode::Jpt, text);
    return ECode::Jpt;
}

// Devices are named without their folder.
std::string DeviceNameOf(const DiskRelocateParam& param) {
    constexpr std::string_view folder = "/garn/devices/disks/";
    return param.deviceName.starts_with(folder) ? param.deviceName.substr(folder.size())
                                                : param.deviceName;
}

const char* OrNull(const std::string& text) {
    return text.empty() ? nullptr : text.c_str();
}

}  // namespace

JptClient::~JptClient() {
    if (mSession != nullptr) {
        Jpt_CloseSession(mSession);
    }
}

ECode JptClient::InitLocalSession() {
    if (Jpt_AllocateSession(&mSession) != 0) {
        mSession = nullptr;
        return Failure("Failed to allocate session");
    }
    JptParams params;
    Jpt_InitParams(&params);
    params.isLocal = 1;
    if (Jpt_NewClient(&params, mSession) == 0) {
        return ECode::Success;
    }
    Failure("Failed to allocate session");
    tse::gErr->message << ": Jpt_GetLastError(_session) = " << Jpt_GetLastError(mSession);
    return ECode::Jpt;
}

ECode JptClient::CopyFile(const std::shared_ptr<DiskPath>& source, const DiskRelocateParam& param,
                          const std::shared_ptr<DiskPath>& destination) {
    std::shared_ptr<DiskPath> top = source;
    std::shared_ptr<DiskPath> parent;
    ECode result = InitLocalSession();
    if (result == ECode::Success && param.skipTopLink) {
        result = Util::GetParentPath(source, parent);
        top = parent != nullptr ? parent : source;
    }
    if (result == ECode::Success) {
        result = OpenDisk(top->Value(), OPEN_PARENT | OPEN_RDONLY | OPEN_LOCK, mSource);
    }
    std::vector<std::string> links = {top->Value()};
    if (result == ECode::Success && !param.consolidate) {
        result = WalkDiskChain(top, links, [](const DiskLink&) { return ECode::Success; });
    }
    std::vector<TransferFileInfo> files;
    for (size_t i = links.size(); i-- > 0 && result == ECode::Success;) {
        TransferFileInfo file = {};
        file.source = links[i];
        file.destination = destination;
        file.parent = files.empty() ? nullptr : files.back().destination;
        if (i > 0) {
            result = NameDraftLink(destination, i, file.destination);
        }
        if (result == ECode::Success) {
            result = Describe(param, file);
        }
        files.push_back(file);
    }
    for (size_t i = 0; i < files.size() && result == ECode::Success; i++) {
        result = TransferFile(param, files[i]);
    }
    return result;
}

ECode JptClient::Describe(const DiskRelocateParam& param, TransferFileInfo& file) {
    uint64_t size = 0;
    file.flags = JPT_COPY_ALWAYS | (mIsClone ? 0U : JPT_COPY_MOVE);
    if (file.parent != nullptr) {
        file.fileType = JPT_FILE_DELTA;
        const ECode result = GetFileSize(file.source, file.fileType, size);
        const uint32_t format = param.datastore->GetDeltaDiskFormat();
        if (format == 1) {
            file.flags |= JPT_COPY_VIRTUAL_VOLUME;
        } else if (format == 2 || size >= largestGarnSparse) {
            file.flags |= JPT_COPY_SE_SPARSE;
        }
        return result;
    }
    file.fileType = JPT_FILE_BASE;
    switch (param.diskType) {
        case DiskType::kThin:
            file.flags |= JPT_COPY_THIN;
            break;
        case DiskType::kEagerZeroedThick:
            file.flags |= JPT_COPY_EAGER_ZEROED;
            break;
        case DiskType::kLazyZeroedThick:
            file.flags |= JPT_COPY_LAZY_ZEROED;
            break;
        case DiskType::kRawDeviceMap:
        case DiskType::kPassThroughDeviceMap:
            if (param.deviceName.empty()) {
                return Refuse("Device name is NULL for RDM disk.");
            }
            file.fileType = JPT_FILE_DEVICE_MAP;
            file.flags |= JPT_COPY_DEVICE_MAP;
            break;
        default:
            return Refuse("Invalid disk type.");
    }
    return GetFileSize(file.source, file.fileType, size);
}

ECode JptClient::GetFileSize(const std::string& path, uint32_t fileType, uint64_t& size) {
    JptFileInfo info = {};
    info.fileType = fileType;
    info.path = path.c_str();
    info.pathSize = static_cast<uint32_t>(path.size() + 1);
    if (Jpt_GetLocalFileInfo(mSession, &info) != 0 || info.status != 0) {
        Failure("Failed to get jpt file info");
        tse::gErr->message << ": fileInfo.srcPath = " << path;
        return ECode::Jpt;
    }
    memcpy(&size, info.reply + JptSizeOffset(fileType), sizeof size);
    return ECode::Success;
}

ECode JptClient::TransferFile(const DiskRelocateParam& param, const TransferFileInfo& file) {
    const DiskPath& destination = *file.destination;
    const std::string device = DeviceNameOf(param);
    const bool isObject = destination.IsDiskOnBrel() || destination.IsDiskOnPlox();
    JptCloneSpec spec = {};
    spec.fileType = file.fileType;
    spec.flags = file.flags;
    spec.policy = isObject ? OrNull(param.policy) : param.policy.c_str();
    spec.keyId = OrNull(param.crypto.keyId);
    spec.keyProviderId = OrNull(param.crypto.keyProviderId);
    if (file.fileType == JPT_FILE_DELTA) {
        spec.parent = file.parent->CValue();
    } else if (file.fileType == JPT_FILE_DEVICE_MAP) {
        spec.isPhysical = param.diskType == DiskType::kPassThroughDeviceMap;
        spec.deviceName = device.c_str();
    }
    const JptProgress progress = {{}, param.progressData, param.progress};
    CLIENT_LOG("Transfer file %s -> %s (parent: %s, flags: %u, policy: '%s')", file.source.c_str(),
               destination.CValue(), file.parent != nullptr ? file.parent->CValue() : "",
               spec.flags, param.policy.c_str());
    if (Jpt_CloneFileExt(mSession, file.source.c_str(), destination.CValue(), &spec, 1,
                         &progress) == 0) {
        return ECode::Success;
    }
    Failure("File transfer failed");
    tse::gErr->message << ": srcFilePath = " << file.source
                       << ", dstFilePath = " << destination.Value()
                       << ", Jpt_GetLastError(_session) = " << Jpt_GetLastError(mSession);
    return ECode::Jpt;
}

}  // namespace HrbLib
